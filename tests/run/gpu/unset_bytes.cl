// A loop puts a byte into private memory that nobody has written before: its first round reads no register without a value.
// RUN: %run -t gpus -g 4 -l 4 %s u32[]:1,2,3,4 u32:3 u32[4]:0 | FileCheck %s
// CHECK: u32[]:63,63,63,63
kernel void k(global const uint* in, uint n, global uint* out) {
  union { uchar part; uint whole; } places[2];
  uint i = 0;
  uchar x = n;
  do {
    x = x * 5 + in[i];
    places[0].part = x;
    out[get_global_id(0)] = x;
  } while (i++ != n);
  const uint last = places[0].part;
  places[0].whole = last * in[0];
  places[1].whole = last * in[1];
  out[get_global_id(0)] = last + places[in[2] & 1].whole;
}
