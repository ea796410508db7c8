#!/bin/sh
# usage: check_exports.sh NM LIBRARY
exports=$("$1" -D --defined-only "$2" | awk '{ print $3 }' | LC_ALL=C sort | tr '\n' ' ')
[ "$exports" = "hevcin_Video_GetAPIExt open_hevcin_Video_stream open_hevcin_Video_stream_ex " ] && exit
echo "exported: $exports"
exit 1
