#!/bin/sh
# Compiles the common headers by way of the compiler cache. The former result goes first: where it lies, the cache would
# look at it in place of the headers, and hand out what was made from others.
for word; do
    [ "$former" = -o ] && rm -f "$word"
    former=$word
done
exec "$@"
