#!/bin/sh
# Compiles the precompiled header without the compiler cache. The compiler accepts it only if the texts of all its headers are
# unchanged, but the cache ignores their comments. For the files that use the header, the cache compares the checksum that this
# script writes beside it.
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
