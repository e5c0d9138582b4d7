#!/usr/bin/env bash
# exports.sh LIBRARY         prints the names that the library exports
# exports.sh LIBRARY LIST    fails when they differ from those in the file
set -euo pipefail
names() { nm -D --defined-only --format=just-symbols "$1" | LC_ALL=C sort; }
if [ $# = 1 ]; then
    names "$1"
else
    diff -u --label "in $2" "$2" --label exported <(names "$1") ||
        { echo "If the change is meant, run ./dev exports."; exit 1; }
fi
