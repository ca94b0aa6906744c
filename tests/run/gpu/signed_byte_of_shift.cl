// A shifted value's lowest byte keeps its sign on the way into a loop.
// RUN: for t in host gpus; do %run -t $t %s u32[]:2063,4,3 | FileCheck %s || exit 1; done
// CHECK: u32[]:4294967104,4,3
kernel void k(global uint* v) {
  uint x = (uint)(char)(v[0] >> v[1]);
  for (uint i = 0; i < v[2]; ++i) x ^= x >> 3 << 31 ^ i << 6;
  v[0] = x;
}
