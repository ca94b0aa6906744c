// Halves of vectors whose lanes are stored one by one, or joined anew.
// RUN: for k in i8:char i16:short i32:int f32:float; do \
// RUN:   %run -t gpus -k ${k#*:}s %s "${k%%:*}[]:1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16" "${k%%:*}[16]:0" | tail -1; \
// RUN: done | FileCheck %s
// CHECK-COUNT-4: []:5,6,9,10,5,6,10,9,9,10,8,7,0,0,0,0
#define KERNEL(T)                                              \
  kernel void T##s(global T##4* in, global T* out) {           \
    T##4 x = in[1], y = in[2];                                 \
    T##2 a = x.xy, b = y.xy;                                   \
    out[0] = a.x, out[1] = a.y, out[2] = b.x, out[3] = b.y;    \
    *(global T##8*)(out + 4) = (T##8)(a, b.yx, b, x.wz);       \
  }
KERNEL(char)
KERNEL(short)
KERNEL(int)
KERNEL(float)

// Two vectors become one, and one becomes two.
// RUN: for t in host gpus; do %run -t $t -o -w -k joined %s i32[]:1,2,3,4; done | FileCheck --check-prefix JOINED %s
// JOINED-COUNT-2: i32[]:2,0,4,0
kernel void joined(global int* p) {
  long2 x = (long2)(p[0], p[1]);
  x += x;
  p[0] = x.x;
  p[1] = x.x >> 32;
  p[2] = x.y;
  p[3] = x.y >> 32;
}

// Shorts become a vector of another length.
// RUN: for t in host gpus; do %run -t $t -o -w -k threes %s i32[]:1,2,3,4,1,6 i32[3]:0; done | grep -v ,6 \
// RUN:   | FileCheck --check-prefix THREES %s
// THREES-COUNT-2: i32[]:4,3,2
kernel void threes(global int2* r, global int* o) {
  ushort3 a = 7;
  if (r[2].x) {
    a.yz = convert_ushort2(r[0]);
    a.yx = convert_ushort2(r[1]);
  }
  o[0] = a.x, o[1] = a.y, o[2] = a.z;
}
