#!/usr/bin/env bash
# Installs what the build and the tests need on Debian 12. Quick and silent when nothing is missing.
# With the argument 32 it also installs what 32-bit programs need: the packages of another architecture, and
# an emulator where the kernel runs none. No -dev package of i386: apt would remove the 64-bit tools for it.
# With `bench` behind that, also the compiler as a library that benchmarks compare with.
set -euo pipefail

packages=(
  make cmake ninja-build ccache python3 binutils g++
  clang-14 llvm-14 llvm-14-dev llvm-14-tools   # builtins to bitcode, LLVM itself, table generator, FileCheck
  libelf-dev libboost-dev googletest
  libmpfr-dev                             # judges the built-in functions (make accuracy)
  binutils-mingw-w64-x86-64               # the x86 back end's external assembler
  csmith libcsmith-dev                    # random C programs
)
[ "${1:-64}" = 32 ] && packages+=(g++-multilib libllvm14:i386 libelf1:i386)
[ "${1:-64} ${2:-}" = "64 bench" ] && packages+=(libclang-14-dev)

missingOf() {
  local installed
  installed=$(dpkg-query -W -f '${db:Status-Status} ${Package} ${Package}:${Architecture}\n' 2>/dev/null |
              sed -n 's/^installed //p' | tr ' ' '\n')
  for package; do grep -qxF "$package" <<<"$installed" || echo "$package"; done
}
install() {
  mapfile -t missing < <(missingOf "$@")
  [ ${#missing[@]} -eq 0 ] && return
  echo "Installing: ${missing[*]}"
  log=$(mktemp)
  run() { DEBIAN_FRONTEND=noninteractive "$@" >>"$log" 2>&1 || { cat "$log" >&2; rm -f "$log"; exit 1; }; }
  local sudo=(); [ "$(id -u)" = 0 ] || sudo=(sudo)
  if [[ "${missing[*]}" == *:i386* ]] && ! dpkg --print-foreign-architectures | grep -qx i386; then
    run "${sudo[@]}" dpkg --add-architecture i386
  fi
  run "${sudo[@]}" apt-get update
  run "${sudo[@]}" apt-get install -y --no-install-recommends "${missing[@]}"
  rm -f "$log"
}

install "${packages[@]}"
if [ "${1:-64}" = 32 ] && ! /lib/ld-linux.so.2 --version >/dev/null 2>&1; then install qemu-user; fi
