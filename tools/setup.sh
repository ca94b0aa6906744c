#!/usr/bin/env bash
# Installs what the build and the tests need on Debian 12. Quick and silent when nothing is missing.
set -euo pipefail

packages=(
  make cmake ninja-build ccache python3 binutils
  g++ g++-multilib                        # the library is 32-bit code
  clang-14 llvm-14 llvm-14-dev llvm-14-tools   # builtins to bitcode, headers, table generator, FileCheck
  libllvm14:i386 libelf1:i386 libelf-dev
  libboost-dev googletest
  binutils-mingw-w64-i686                 # the x86 back end's external assembler and linker
)

installed=$(dpkg-query -W -f '${db:Status-Status} ${Package} ${Package}:${Architecture}\n' 2>/dev/null |
            sed -n 's/^installed //p' | tr ' ' '\n')
missing=()
for package in "${packages[@]}"; do
  grep -qxF "$package" <<<"$installed" || missing+=("$package")
done
[ ${#missing[@]} -eq 0 ] && exit 0

echo "Installing: ${missing[*]}"
log=$(mktemp)
run() { DEBIAN_FRONTEND=noninteractive "$@" >>"$log" 2>&1 || { cat "$log" >&2; rm -f "$log"; exit 1; }; }
sudo=(); [ "$(id -u)" = 0 ] || sudo=(sudo)
dpkg --print-foreign-architectures | grep -qx i386 || run "${sudo[@]}" dpkg --add-architecture i386
run "${sudo[@]}" apt-get update
run "${sudo[@]}" apt-get install -y --no-install-recommends "${missing[@]}"
rm -f "$log"
