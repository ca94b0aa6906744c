// RUN: %cc %s > %t.ll && %run %t.ll 'u32[14]:0' u32[]:16909060,4278255360,65536 f32[]:300,1.5,-1,127.4 | FileCheck %s
// The words are 01020304, FF00FF00 and 00010000.
// CHECK: u32[]:83820799,83820799,2147582210,66048,66042,33683962,33554944,2,4294967295,65280,3,16909060,2130707199,3
kernel void k(global uint* out, global uint* in, global float* f) {
  const uint x = in[0], y = in[1], z = in[2];
  out[0] = zor_bitalign(x, y, 8u);
  out[1] = zor_bytealign(x, y, 1u);
  out[2] = zor_lerp(x, y, z);
  out[3] = zor_sad(x, y, z);
  out[4] = zor_msad(x, y, z);
  out[5] = zor_sadhi(x, y, 0u) + zor_sadw(x, y, 0u);
  out[6] = (uint)zor_qsad((ulong)x, y, 0ul);
  out[7] = zor_bfe(x, 16u, 8u);
  out[8] = zor_bfe((int)y, 24u, 8u);
  out[9] = zor_bfm(8u, 8u);
  out[10] = (uint)zor_unpack1(x);
  out[11] = zor_median3(x, y, z);
  out[12] = zor_pack(vload4(0, f));
  out[13] = zor_max3(1, -5, 3);
}
