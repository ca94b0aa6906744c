// A value of 64 bits that each round makes from the one before: no half is copied, and each constant is made once.
// RUN: %run -t gpus -w -g 4 -l 4 %s u32[4]:0 u64[]:5,6,7,99999999999 i32:10 | FileCheck %s
// RUN: for t in deverel jandrel orbeck hestel; do \
// RUN:   %run -t $t -w -v -g 4 -l 4 %s u32[4]:0 u64[4]:5 i32:10 | FileCheck --check-prefix=CODE %s || exit 1; done
// CHECK: u32[]:4013506671,1872200428,4026738427,920405745
// CODE: s_cbranch
// CODE-NOT: v_mov_b32 {{.*}}, v
// CODE: label_
// CODE-NOT: v_mov_b32 {{.*}}, v
// CODE: 0x4c957f2d
// CODE-NOT: {{v_mov_b32 .*, v|v_swap|0x4c957f2d}}
// CODE: s_cbranch_{{vccz|scc0}}
kernel void sum(global uint* out, global const ulong* in, int n) {
  int i = get_global_id(0);
  ulong x = in[i];
  uint s = 0;
  for (int k = 0; k < n; ++k) {
    x = x * 6364136223846793005 + 1;
    s += (uint)(x >> 27) ^ (uint)(x >> 45);
  }
  out[i] = s;
}
