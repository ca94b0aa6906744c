// Choosing bits, and bytes as floats: instructions of their own on GPUs.
// RUN: for t in host gpus; do %run -t $t %s u32[]:305419896,2596069104,267448563 u32[4]:0 f32[4]:0; done | FileCheck %s
// CHECK-COUNT-2: u32[]:2453429872,305420016,2453460600,3168727160
kernel void k(global uint* in, global uint* out, global float* f) {
  uint a = in[0], b = in[1], m = in[2];
  out[0] = (a & m) | (b & ~m);
  out[1] = ((a ^ b) & ~0xFFu) ^ b;
  out[2] = bitselect(a, b, ~0x0FF00FFFu);
  out[3] = (a & 0xFF) | (b << 8);
  for (int i = 0; i < 4; ++i) f[i] = (uchar)(a >> 8 * i);
  f[3] += convert_float4(as_uchar4(b)).y;
}
