#!/bin/sh
# Starts the installed application, from wherever its folder lies and through links to this file.
program=$0
while [ -L "$program" ]; do
  target=$(readlink "$program")
  case $target in
    /*) program=$target ;;
    *) program=$(dirname "$program")/$target ;;
  esac
done
folder=$(cd "$(dirname "$program")" && pwd) || exit 1
exec "$folder/runtime/node" "$folder/dist/main/index.js" "$@"
