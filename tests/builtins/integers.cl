// RUN: %cc %s > %t.ll && %run %t.ll 'i32[6]:0' f32[]:2.5,300 u32[]:4294967295,129,7,8,65535 \
// RUN:   | FileCheck --check-prefix=CLANG %s
// CLANG: i32[]:2,255,-2,3,7,16
// RUN: for t in host gpus; do %run -t $t %s 'i32[6]:0' f32[]:2.5,300 u32[]:4294967295,129,7,8,65535; done | FileCheck %s
// CHECK-COUNT-2: i32[]:2,255,-2,3,7,16
kernel void k(global int* result, global float* f, global uint* u) {
  result[0] = convert_int_rte(f[0]);
  result[1] = convert_uchar_sat(f[1]);
  result[2] = mul_hi(u[0], u[0]);
  result[3] = rotate((uchar)u[1], (uchar)1);
  result[4] = hadd(u[2], u[3]);
  result[5] = popcount((short)u[4]);
}
