// Variables on the stack are aligned as their type wants, however the host's stack stands.
// RUN: %run -o -O0 %s i64[2]:9 | FileCheck %s
// CHECK: i64[]:0,0
void callee(global long* out) {
  long8 vector;
  *out = (ulong)&vector & 63;
}
kernel void k(global long* out) {
  long8 vector;
  out[0] = (ulong)&vector & 63;
  callee(out + 1);
}
