#!/bin/sh
# The library is built as a part of another project, in a folder below $1 and with the generator $2: one that has no build
# type, takes warnings for errors, and has a target and a header whose names are in use here. What it installs is whole.
set -eu
here=$(CDPATH='' cd "$(dirname "$0")" && pwd)
folder=$(mktemp -d "$1/subproject.XXXXXX")
trap 'rm -rf "$folder"' EXIT
mkdir -p "$folder/own/core"
echo '#error "This is not the header of the library"' >"$folder/own/core/types.h"
cat >"$folder/CMakeLists.txt" <<END
cmake_minimum_required(VERSION 3.25)
project(host C CXX)
set(benchmark_FOUND TRUE)
add_custom_target(bench)
include_directories(own)
add_compile_options(-Wshadow -Werror)
add_library(other INTERFACE)
link_libraries(other)
add_subdirectory("$here/.." ruvalis)
END
cmake -G "$2" -S "$folder" -B "$folder/build" -DRUV_LEVELS= >/dev/null
cmake --build "$folder/build" --parallel 8 >"$folder/log" || {
  tail -n 50 "$folder/log"
  exit 1
}
"$here/install.sh" "$folder/build" "$2"
