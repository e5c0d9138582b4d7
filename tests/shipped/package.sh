#!/usr/bin/env bash
# package.sh BUILD_FOLDER EXAMPLES
# Installs the library into an empty folder and builds the examples against it both ways that a
# driver's build may take: as a CMake package and through pkg-config.
set -euo pipefail
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT

cmake --install "$1" --prefix "$prefix"
if [ -n "$(find "$prefix" -name 'libHEP*')" ]; then
    echo "the install would write over the driver's own platform library"
    exit 1
fi
cmake --install "$1" --prefix "$prefix" --component platform

cmake -S "$2" -B "$prefix/build" -G Ninja -DCMAKE_PREFIX_PATH="$prefix"
cmake --build "$prefix/build"

pc=$(dirname "$(find "$prefix" -name tzc.pc)")
export PKG_CONFIG_PATH=$pc LD_LIBRARY_PATH=$pc/..
for source in "$2"/*.c; do
    name=$(basename "$source" .c)
    # shellcheck disable=SC2046
    cc -std=c11 -Wall -Wextra -Werror "$source" -o "$prefix/$name" $(pkg-config --cflags --libs tzc)
    diff <("$prefix/$name") <("$prefix/build/$name")
    "$prefix/$name"
done

# The page for a driver's author shows the start of what draw prints.
"$prefix/draw" >"$prefix/drawn"
sed -n '/what a driver needs to draw:/,/It does this:/s/^    //p' "$2/../docs/driver.md" | grep -v '^ *\.\.\.$' |
    while IFS= read -r line; do
        grep -qF -- "$line" "$prefix/drawn" || { echo "draw does not print: $line"; exit 1; }
    done
