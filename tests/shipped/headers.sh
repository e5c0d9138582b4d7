#!/usr/bin/env bash
# headers.sh INCLUDE_FOLDER
# Compiles every public header by itself, as C11 and as C++20, and looks whether tzc.h has them all.
set -euo pipefail
cd "$1"

compileAlone() {
    local strict=(-fsyntax-only -I. -Wall -Wextra -Werror)
    gcc -x c -std=c11 -Wpedantic "${strict[@]}" - <<<"#include \"$1\"" &&
        g++ -x c++ -std=c++20 "${strict[@]}" - <<<"#include \"$1\""
}
export -f compileAlone

headers=$(find tzc -name '*.h' | LC_ALL=C sort)
xargs -P "$(nproc)" -I{} bash -c 'compileAlone {}' <<<"$headers"

included=$(gcc -I. -M tzc/tzc.h | grep -o 'tzc/[^ ]*\.h' | LC_ALL=C sort -u)
diff <(echo "$headers") <(echo "$included") || { echo "tzc.h lacks these"; exit 1; }
