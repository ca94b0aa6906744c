// A loop in a loop stays one: an inner round waits for nothing that only the outer one does. Each value moves here as far
// as it can.
// RUN: %run -c -t hestel -x SCOption_DISABLE_SCRATCH_TO_ARRAY %s f32[]:0 f32[]:16,15,14,13,12,11,10,9,8,7,6,5,4,3,2,1 | FileCheck %s
// CHECK: waves: 1, {{[0-9]+}} at once
// CHECK-NEXT: instructions: {{[1-3]?[0-9]{1,3}$}}
// CHECK-NEXT: accesses: memory {{[0-9]+}}, local 0, scalar {{[0-9]+}}, private {{[0-9]+}}
// CHECK: f32[]:9
kernel void sort(global float* out, global const float* in) {
  float v[16];
  uint i = get_global_id(0);
  for (uint k = 0; k < 16; ++k) v[k] = in[i * 16 + k];
  for (uint k = 1; k < 16; ++k) {
    float x = v[k];
    uint j = k;
    for (; j > 0 && v[j - 1] > x; --j) v[j] = v[j - 1];
    v[j] = x;
  }
  out[i] = v[8];
}
