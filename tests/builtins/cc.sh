#!/bin/sh
# cc [clang's options] FILE.cl: prints the LLVM IR of an OpenCL C file that calls the built-in library. Without a
# triple and clang's calling conventions it is a program for any target.
set -e
target=spir; [ @VTC_BITS@ = 32 ] || target=spir64
ir=$(@LLVM_BIN@/clang -x cl -cl-std=CL1.2 -cl-no-stdinc -include @opencl_header@ --target=$target -O1 -S -emit-llvm -o - "$@")
printf '%s\n' "$ir" | sed '/^target/d; /^source_filename/d; s/spir_kernel //; s/spir_func //'
