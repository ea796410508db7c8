#!/bin/sh
# usage: check_simd_functions.sh NM OBJECT...
# Of an inline function the linker keeps one copy for all files. Those of SIMD files have to carry the name of their
# instruction set, or a processor without it might meet theirs.
nm=$1
shift
shared=$("$nm" "$@" | awk '$2 == "W" && $3 !~ /avx2|sse/ { print $3 }')
[ -z "$shared" ] && exit
echo "shared with other files: $shared"
exit 1
