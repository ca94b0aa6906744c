// Both halves of a product come from one instruction, signed or not, whichever is asked for first.
// RUN: %run -t gpus -g 2 -l 2 %s i32[]:-100007,65537 i32[]:77777,-65539 u32[8]:0 | FileCheck %s
// RUN: %run -v -t hestel -g 2 -l 2 %s i32[]:-100007,65537 i32[]:77777,-65539 u32[8]:0 | FileCheck --check-prefix=CODE %s
// CHECK: u32[]:811690153,4294967294,77782,811223456,4294705149,4294967294,65538,4293918672
// CODE-DAG: v_mad_i64_i32
// CODE-DAG: v_mad_u64_u32
// CODE-NOT: v_mul_
kernel void multiply(global int* x, global int* y, global uint* z) {
  int i = get_global_id(0), a = x[i], b = y[i];
  z[4 * i] = a * b;
  z[4 * i + 1] = mul_hi(a, b);
  uint c = a ^ 5, d = b ^ 9;
  z[4 * i + 2] = mul_hi(d, c);
  z[4 * i + 3] = c * d;
}
