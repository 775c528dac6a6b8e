#!/bin/sh
# The shared library ($1) exports exactly the functions that the public header ($2) declares.
set -eu
nm -D --defined-only "$1" | awk '{ print $3 }' | LC_ALL=C sort > exported.txt
cc -E -P "$2" | tr '\n' ' ' | grep -oE '\b(RUV_|cblas_|[dz])[A-Za-z0-9_]+ *\(' | tr -d ' (' | LC_ALL=C sort > declared.txt
test -s declared.txt
diff declared.txt exported.txt
