#!/bin/sh
# everywhere.sh RUN HOST FILES OPTION... -- ARGUMENT...: runs a kernel of a program that stands in FILES.clang.64.ll and
# its like, as SPIR of clang in both its forms and of our own, with pointers of 64 and of 32 bits. On the host and on GPUs.
run=$1 host=$2 files=$3
shift 3
options=
while [ "$1" != -- ]; do options="$options $1"; shift; done
shift
case $host in x86) own=32 ;; *) own=64 ;; esac
for maker in clang today own; do
  $run $options $files.$maker.$own.ll "$@" &&
  $run -t gpus $options $files.$maker.32.ll "$@" &&
  $run -t gpus -w $options $files.$maker.64.ll "$@" || exit 1
done
