#!/bin/sh
# Compiles the precompiled header without the compiler cache. The cache ignores changes in comments, but the compiler rejects a
# precompiled header after any change in the headers that it contains. For the files that use the precompiled header, the cache
# compares the checksum that this script writes beside it.
former=
for word; do
    [ "$former" = -MF ] && read=$word
    [ "$former" = -o ] && made=$word
    former=$word
done
"$@" || exit
case $made in
    *.gch) sed "1s/^[^:]*://; s/\\\\$//; s/['\"]/\\\\&/g" "$read" | xargs cat | sha256sum >"$made.sum" ;;
esac
