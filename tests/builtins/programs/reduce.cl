// Work-groups that reduce numbers in local memory. The same numbers as by clang's front end.
// RUN: %cc %s > %t.ll
// RUN: %run -o -O0 -g 16 -l 8 %s \
// RUN:   i32[]:0,10,34,72,124,190,270,364,472,594,730,880,35,213,405,611 'i32[2]:0' local:32 > %t.out
// RUN: %run -o -O0 -g 16 -l 8 %t.ll \
// RUN:   i32[]:0,10,34,72,124,190,270,364,472,594,730,880,35,213,405,611 'i32[2]:0' local:32 | diff %t.out -
// RUN: %run -o -O3 -g 16 -l 8 %s \
// RUN:   i32[]:0,10,34,72,124,190,270,364,472,594,730,880,35,213,405,611 'i32[2]:0' local:32 > %t.out
// RUN: %run -o -O3 -g 16 -l 8 %t.ll \
// RUN:   i32[]:0,10,34,72,124,190,270,364,472,594,730,880,35,213,405,611 'i32[2]:0' local:32 | diff %t.out -
kernel void k(global const int* in, global int* out, local int* tmp) {
  size_t l = get_local_id(0), n = get_local_size(0);
  tmp[l] = in[get_global_id(0)];
  barrier(CLK_LOCAL_MEM_FENCE);
  for (size_t s = n / 2; s > 0; s >>= 1) {
    if (l < s) tmp[l] = max(tmp[l], tmp[l + s]) + 1;
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  if (l == 0) out[get_group_id(0)] = tmp[0];
}
