#!/bin/sh
# Compiles the common headers, always anew: the compiler knows them by their whole texts, and its cache only by what is left
# without comments. The sum of those texts beside the result is what the cache looks at for each file that uses them.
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
