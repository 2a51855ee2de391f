#!/bin/sh
# Compiles the common headers by way of the compiler cache. The former result goes first: where it lies, the cache would
# look at it in place of the headers, and hand out what was made from others. The sum beside the new one spares the cache
# reading its 120 MB for each file that uses it.
for word; do
    [ "$former" = -o ] && made=$word && rm -f "$word" "$word.sum"
    former=$word
done
"$@" || exit
case $made in *.gch) sha256sum <"$made" >"$made.sum" ;; esac
