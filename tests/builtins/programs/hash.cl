// A hash with rotations, products and choices. The same numbers as by clang's front end.
// RUN: %cc %s > %t.ll
// RUN: %run -o -O0 %s \
// RUN:   u8[]:0,14,50,11,91,96,26,75,49,45,63,6,68,55,64,95,51,29,29,51,95,64,55,68 i32:24 'u32[4]:0' > %t.out
// RUN: %run -o -O0 %t.ll \
// RUN:   u8[]:0,14,50,11,91,96,26,75,49,45,63,6,68,55,64,95,51,29,29,51,95,64,55,68 i32:24 'u32[4]:0' | diff %t.out -
// RUN: %run -o -O3 %s \
// RUN:   u8[]:0,14,50,11,91,96,26,75,49,45,63,6,68,55,64,95,51,29,29,51,95,64,55,68 i32:24 'u32[4]:0' > %t.out
// RUN: %run -o -O3 %t.ll \
// RUN:   u8[]:0,14,50,11,91,96,26,75,49,45,63,6,68,55,64,95,51,29,29,51,95,64,55,68 i32:24 'u32[4]:0' | diff %t.out -
kernel void k(global const uchar* text, int n, global uint4* digest) {
  uint4 h = (uint4)(0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476);
  for (int i = 0; i < n; i += 4) {
    uint4 w = convert_uint4(vload4(0, text + i));
    h = rotate(h ^ w, (uint4)(7u, 12u, 17u, 22u)) + mul_hi(h.yzwx, (uint4)(0x9E3779B9)) + clz(w);
    h = select(h, ~h, h > h.wxyz);
  }
  digest[get_global_id(0)] = h;
}
