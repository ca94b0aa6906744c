// A signed byte, loaded as such, is multiplied by one that the product itself extends, for it is also read without sign.
// RUN: %run -t gpus %s i32[2]:0 u8[]:222,194 | FileCheck %s
// CHECK: i32[]:2108,222
kernel void k(global int* out, global const uchar* in) {
  char a = in[0], b = in[1];
  short2 product = convert_short2((char2)(a, a)) * convert_short2((char2)(b, b));
  out[0] = product.y;
  out[1] = in[0];
}
