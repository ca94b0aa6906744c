#!/usr/bin/env bash
# Two builds of different word size write the same program binaries, byte for byte, and read each other's:
# tests/same_binaries.sh build build-32
set -euo pipefail
cd "$(dirname "$0")/.."
scratch=$(mktemp -d)
trap 'rm -r "$scratch"' EXIT

emulated() { /lib/ld-linux.so.2 --version >/dev/null 2>&1 && "$@" || qemu-i386 "$@"; }
"$(llvm-config-14 --bindir)"/clang -x c -DKERNEL= --target=i686-pc-windows-gnu-elf -O1 -fno-math-errno -S -emit-llvm \
  -o "$scratch/kernels.ll" tests/api/kernels/kernels.inc
mkdir "$scratch"/{64,32}
"$1/binaries" write "$scratch/64" "$scratch/kernels.ll" > "$scratch/64.log"
emulated "$2/binaries" write "$scratch/32" "$scratch/kernels.ll" > "$scratch/32.log"
diff "$scratch/64.log" "$scratch/32.log"
diff -r "$scratch/64" "$scratch/32"
"$1/binaries" read "$scratch/32" > "$scratch/by64"
emulated "$2/binaries" read "$scratch/64" > "$scratch/by32"
diff "$scratch/by64" "$scratch/by32"
echo "$(ls "$scratch/64" | wc -l) program binaries are the same"
