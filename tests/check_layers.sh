#!/bin/sh
# usage: check_layers.sh SOURCE-FOLDER
# A folder includes the public headers, its own and those of the folders above it in the list of its CMakeLists.txt.
cd "$1" || exit
allowed=hevcin
for folder in $(sed -n 's/^add_subdirectory(\(.*\))/\1/p' CMakeLists.txt); do
    allowed="$allowed|$folder/"
    grep -rn '^ *# *include *"' "$folder" | grep -vE "\"($allowed)"
done | grep . && exit 1
exit 0
