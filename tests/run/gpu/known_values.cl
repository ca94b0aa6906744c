// Quotient and remainder share a reciprocal; the whole product of two numbers is one instruction; bytes are multiplied
// in the time of a sum.
// RUN: %run -t gpus -k both -g 4 -l 4 %s u32[4]:0 u32[]:100,4294967295,7,0 u32:7 | FileCheck --check-prefix=BOTH %s
// RUN: for c in deverel hestel; do %run -t $c -v -k both -g 4 -l 4 %s u32[4]:0 u32[]:100,4294967295,7,0 u32:7; done \
// RUN:   | FileCheck --check-prefix=ONE %s
// BOTH: u32[]:16,613566759,1,0
// ONE-COUNT-2: v_rcp_
// ONE-NOT:     v_rcp_
kernel void both(global uint* out, global const uint* a, uint d) {
  int i = get_global_id(0);
  out[i] = a[i] / d + a[i] % d;
}

// RUN: %run -t gpus -k wide -g 2 -l 2 %s u32[4]:0 u32[]:4294967295,3 u32[]:4294967295,5 | FileCheck --check-prefix=WIDE %s
// RUN: %run -t hestel -v -k wide -g 2 -l 2 %s u32[4]:0 u32[]:4294967295,3 u32[]:4294967295,5 | FileCheck --check-prefix=WHOLE %s
// WIDE: u32[]:1,4294967294,15,0
// WHOLE:     v_mad_u64_u32
// WHOLE-NOT: v_m{{ul|ad}}_
kernel void wide(global ulong* out, global const uint* a, global const uint* b) {
  int i = get_global_id(0);
  out[i] = (ulong)a[i] * b[i];
}

// RUN: %run -t gpus -k small -g 2 -l 2 %s u32[2]:0 i32[]:-5,7 i32:-3 | FileCheck --check-prefix=SMALL %s
// RUN: for c in deverel hestel; do %run -t $c -v -k small -g 2 -l 2 %s u32[2]:0 i32[]:-5,7 i32:-3; done \
// RUN:   | FileCheck --implicit-check-not=v_mul_lo --check-prefix=SMALL %s
// SMALL: u32[]:768,0
kernel void small(global int* out, global const uchar* a, int n) {
  int i = get_global_id(0);
  out[i] = a[4 * i] * 3u + ((global char*)a)[4 * i] * (char)n;
}
