#!/bin/bash
# check_answers.sh DECODE: the example answers to whatever a newcomer gives it, and its exit status tells the truth.
set -eu
decode=$1 streams=$(cd "$(dirname "$0")/../streams" && pwd)
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
cp "$streams/landscape.hevc" "$streams/hash_crc.hevc" .
head -c 50000 landscape.hevc > cut.hevc
{ # the length of its sample looks like the start code of a VPS
    printf '\0\0\0\030ftypisom\0\0\2\0isomhvc1\0\0\1\114mdat\0\0\1\100'
    tail -c 320 landscape.hevc
} > clip.mp4
printf '\0\0\0\1\147\144\0\037\254\331\0\0\0\1\150\353\343\313\0\0\0\1\145\210\204\0\1' > clip.h264
printf 'Some text\n' > notes.txt
touch empty.hevc

failed=0
while read -r status files answer; do
    got=0
    "$decode" ${files/,/ } > answer 2>&1 || got=$?
    [ $got = "$status" ] && grep -qF "$answer" answer && continue
    echo "decode $files: $got, $(cat answer)"
    failed=1
done << "END"
0 landscape.hevc 75 pictures
1 cut.hevc A picture is damaged.
2 clip.mp4 a container such as .mp4 has to be unpacked first
2 clip.h264 No H.265 stream begins in clip.h264
2 notes.txt No H.265 stream begins in notes.txt
2 empty.hevc No H.265 stream begins in empty.hevc
2 missing.hevc cannot open missing.hevc: No such file
2 . cannot read .: Is a directory
2 landscape.hevc,./landscape.hevc ./landscape.hevc is the stream itself
2 landscape.hevc,nowhere/clip.y4m cannot open nowhere/clip.y4m: No such file
2 hash_crc.hevc,/dev/full cannot write /dev/full: No space left
END
exit $failed
