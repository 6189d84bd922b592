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

# macOS refuses the parts of what a browser has downloaded, one by one.
if [ "$(uname)" = Darwin ]; then xattr -dr com.apple.quarantine "$folder" 2>/dev/null; fi

if [ -f "$folder/runtime/glibc" ] && found=$(getconf GNU_LIBC_VERSION 2>/dev/null); then
  needed=$(cat "$folder/runtime/glibc")
  found=${found#glibc }
  if [ "$(printf '%s\n' "$needed" "$found" | sort -V | head -n 1)" != "$needed" ]; then
    echo "This build of Orvane needs glibc $needed or later, and this system has $found." >&2
    exit 1
  fi
fi

# Where Orvane was started may be deleted, also by its own update, and no program could be started from there any more.
case $ORVANE_BROWSER in [!/]*/*) export ORVANE_BROWSER="$PWD/$ORVANE_BROWSER" ;; esac
cd ~ 2>/dev/null || cd /
exec "$folder/runtime/node" "$folder/dist/main/index.js" "$@"
