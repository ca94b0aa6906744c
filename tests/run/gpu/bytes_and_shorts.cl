// Shorts divide as floats, four floats become the bytes of a word at once.
// RUN: %run -t gpus -g 6 -l 6 %s i32[8]:0 i16[]:-32768,-1,32767,181,-7,2,7,-2,6,-2,0,5 u16[]:65535,1,65535,65535,65534,65535,65534,32767,49,7,48,7 f32[]:1.9,2.5,254.9,255 | FileCheck %s
// RUN: %run -t deverel -v -g 6 -l 6 %s i32[8]:0 i16[12]:1 u16[12]:1 f32[4]:1 | FileCheck --check-prefix=CODE %s
// CHECK:      i32[]:-130559,-130559,0,0,0,0,0,0
// CHECK-NEXT: i16[]:-32768,0,181,6,-3,-1,-3,1,-3,0,0,0
// CHECK-NEXT: u16[]:65535,0,1,0,0,65534,2,0,7,0,6,6
// CODE-NOT: v_mul_lo_u32
// CODE: v_cvt_pk_u8_f32
kernel void k(global uint* words, global short2* s, global ushort2* u, global const float4* f) {
  int i = get_global_id(0);
  s[i] = (short2)(s[i].x / s[i].y, s[i].x % s[i].y);
  u[i] = (ushort2)(u[i].x / u[i].y, u[i].x % u[i].y);
  if (i) return;
  vstore4(convert_uchar4(*f), 0, (global uchar*)words);
  uchar a = f->x, b = f->y, c = f->z, d = f->w;
  words[1] = a | b << 8 | c << 16 | d << 24;
}
