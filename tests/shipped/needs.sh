#!/usr/bin/env bash
# needs.sh LIBRARY    fails when the library needs more than the platform library, C and its math
set -euo pipefail
needed=$(readelf -d "$1" | sed -n 's/.*(NEEDED).*\[\(.*\)\]/\1/p')
echo "$needed"
grep -qx libHEP.so <<<"$needed"
! grep -vxE 'libHEP\.so|lib[cm]\.so\.6|ld-linux.*' <<<"$needed"
