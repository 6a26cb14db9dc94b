#!/bin/bash
# layers.sh [SUBSYSTEM LIBRARY ,BELOW,BELOW,]...
# Fails when a name is defined twice, or used by a subsystem that does not stand on its owner. The
# linker sees neither: it takes the first definition that it finds, wherever that is.
set -euo pipefail

while (($# > 0)); do
    echo "= $1 $3"
    nm --portability --extern-only --quiet "$2"
    shift 3
done | awk '
    function mistake(text) { print "error: " text; failed = 1 }
    $1 == "=" { subsystem = $2; below[subsystem] = $3 subsystem ","; next }
    $1 ~ /^__odr_asan/ { next }
    $2 == "U" { used[subsystem, $1] }
    $2 ~ /^[BDRT]$/ {
        if ($1 in owner) mistake($1 " is defined in " owner[$1] " and again in " subsystem)
        owner[$1] = subsystem
    }
    END {
        for (pair in used) {
            split(pair, part, SUBSEP)
            if (part[2] in owner && !index(below[part[1]], "," owner[part[2]] ","))
                mistake(part[1] " uses " part[2] " of " owner[part[2]] ", which is not below it")
        }
        exit failed
    }' | c++filt >&2
