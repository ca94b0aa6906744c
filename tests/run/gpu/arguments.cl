// RUN: %run -o -Dcl_khr_fp64=1 -t gpus -k args %s i8:-5 f64x3:1,2,3 i32x5:10,20,30,40,50 i8x4:-1,2,3,4 i32:77 i32[14]:0 \
// RUN:   | FileCheck --check-prefix ARGS %s
// ARGS: i32[]:-5,1,2,3,10,20,30,40,50,-1,2,3,4,77
struct S { int a, b, c, d, e; };
kernel void args(char c, double3 d, struct S s, char4 v, int i, global int* out) {
  out[0] = c; out[1] = d.x; out[2] = d.y; out[3] = d.z;
  out[4] = s.a; out[5] = s.b; out[6] = s.c; out[7] = s.d; out[8] = s.e;
  out[9] = v.x; out[10] = v.y; out[11] = v.z; out[12] = v.w; out[13] = i;
}

// RUN: %run -o -Dcl_khr_fp64=1 -t gpus -k print -g 2 -l 2 %s i32[2]:0 | FileCheck --check-prefix PRINT %s
// RUN: %run -o -Dcl_khr_fp64=1 -t gpus -w -k print -g 2 -l 2 %s i32[2]:0 | FileCheck --check-prefix PRINT %s
// PRINT: i32[]:21,21
kernel void print(global int* y) {
  int i = get_global_id(0);
  y[i] = printf("x=%d %f: %s\n", i, 2.5f, "abc");
}

// RUN: %run -o -Dcl_khr_fp64=1 -t gpus -k privateArray -g 4 -l 4 %s i32[4]:0 i32:5 | FileCheck --check-prefix ARRAY %s
// ARRAY: i32[]:0,6,14,24
kernel void privateArray(global int* y, int n) {
  int t[16];
  int i = get_global_id(0);
  for (int k = 0; k < 16; ++k) t[k] = k * i;
  y[i] = t[n + i];
}

// RUN: %run -o -Dcl_khr_fp64=1 -t gpus -k vectors -g 2 -l 2 %s i8[]:1,2,3,4,5,6,7,8 i16[]:1,2,3,4,5,6,7,8 \
// RUN:   f64[]:1,2,3,4 u8[]:1,2,3,4,5,6,7,8 | FileCheck --check-prefix VECTORS %s
// VECTORS: i8[]:2,4,6,4,6,8,10,8
// VECTORS-NEXT: i16[]:4,3,2,1,8,7,6,5
// VECTORS-NEXT: f64[]:2,4,6,8
// VECTORS-NEXT: u8[]:1,2,5,4,5,6,7,8
kernel void vectors(global char3* a, global short4* b, global double2* d, global uchar* e) {
  int i = get_global_id(0);
  a[i] += (char3)(1,2,3);
  b[i] = b[i].wzyx;
  d[i] = d[i] * 2.0;
  e[i+1] = vload3(i, e).y;
}

// RUN: for t in host gpus; do %run -o -Dcl_khr_fp64=1 -t $t -k group -g 8,2 -l 4,2 %s i32[1]:0; done | FileCheck --check-prefix GROUP %s
// GROUP-COUNT-2: i32[]:421
__attribute__((reqd_work_group_size(4, 2, 1))) kernel void group(global int* y) {
  y[0] = get_local_size(0) * 100 + get_local_size(1) * 10 + get_local_size(y[0] + 2);
}

// RUN: for t in host gpus; do %run -o -Dcl_khr_fp64=1 -t $t -k narrow %s i16x8:1,2,3,4,5,6,7,8 i8x16:1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,-16 i32[4]:0; \
// RUN: done | FileCheck --check-prefix NARROW %s
// NARROW-COUNT-2: i32[]:4,8,6,-16
kernel void narrow(short8 v, char16 c, global int* out) {
  out[0] = v.s3; out[1] = v.s7; out[2] = c.s5; out[3] = c.sf;
}
