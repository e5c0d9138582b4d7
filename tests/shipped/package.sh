#!/usr/bin/env bash
# package.sh BUILD_FOLDER
# Installs the library into an empty folder and builds the examples there against it both ways that a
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

docs=$(dirname "$(find "$prefix" -name driver.md)")
examples=$docs/../examples
cmake -S "$examples" -B "$prefix/build" -G Ninja -DCMAKE_PREFIX_PATH="$prefix"
cmake --build "$prefix/build"

pc=$(dirname "$(find "$prefix" -name tzc.pc)")
export PKG_CONFIG_PATH=$pc LD_LIBRARY_PATH=$pc/..
for source in "$examples"/*.c; do
    name=$(basename "$source" .c)
    # shellcheck disable=SC2046
    cc -std=c11 -Wall -Wextra -Werror "$source" -o "$prefix/$name" $(pkg-config --cflags --libs tzc hep)
    diff <("$prefix/$name") <("$prefix/build/$name")
    "$prefix/$name"
done

# What a driver has kept serves the next run, and nothing but what it has kept: not for another
# library or other settings, nor with a changed byte.
for name in draw opengl; do
    kept=$prefix/$name.kept
    "$prefix/$name" "$kept" >"$prefix/first"
    written=$(stat -c %i "$kept")
    "$prefix/$name" "$kept" | diff "$prefix/first" -
    [ "$(stat -c %i "$kept")" = "$written" ] || { echo "$name compiles what it has kept"; exit 1; }
    expectAnew() {
        "$prefix/$name" "$kept" | diff "$prefix/first" -
        [ "$(stat -c %i "$kept")" != "$written" ] || { echo "$name takes $1 program"; exit 1; }
        written=$(stat -c %i "$kept")
    }
    size=$(stat -c %s "$kept")
    printf 'damaged!' | dd of="$kept" bs=1 seek=$((size / 2)) conv=notrunc status=none
    expectAnew "a damaged"
    truncate -s $((size - 1)) "$kept"
    expectAnew "a cut"
    touch "$pc/../libTZC.so"
    expectAnew "another library's"
    KD_OPTION=' ' expectAnew "a differently set"
    TZC_OPTION=' ' expectAnew "a differently set"
done

# Links at each level
for level in 0 1 2; do KD_OPTION=-NURCG:$level "$prefix/opengl"; done

# showsOutput PROGRAM FROM TO: the page for a driver's author shows lines that the program prints.
showsOutput() {
    "$prefix/$1" >"$prefix/printed"
    sed -n "/$2/,/$3/s/^    \+//p" "$docs/driver.md" | grep -v '^\.\.\.$' | while IFS= read -r line; do
        grep -qF -- "$line" "$prefix/printed" || { echo "$1 does not print: $line"; exit 1; }
    done
}
showsOutput draw 'what a driver needs to draw:' 'It does this:'
showsOutput kernel '`kernel` prints' 'The ids'

# Nobody is sent to what the package does not have.
! grep -nE '\./dev|\b(src|tests|frontend|bench)/' "$docs"/*.md "$examples"/* || exit 1
cd "$docs"
grep -oE '\]\([^)#]+' ./*.md | sed 's/:](/ /' | while read -r page target; do
    [ -e "$target" ] || { echo "$page leads to $target, which is not installed"; exit 1; }
done
