// A group of 256 adds to one word of local memory. From Orbeck on one lane of each wave brings the wave's sum. Who wants to
// know the old value brings his own.
// RUN: %run -t orbeck -v -g 256 -l 256 %s u32[]:0,0,0 | FileCheck --check-prefix=CODE %s
// RUN: %run -t gpus -g 256 -l 256 %s u32[]:0,0,0 | FileCheck %s
// CODE:      s_and_saveexec_b64 {{.*}}, s[
// CODE-NEXT: ds_add_u32
// CODE-NEXT: s_mov_b64 exec
// CODE:      s_and_saveexec_b64 {{.*}}, s[
// CODE-NEXT: ds_add_u32
// CODE-NOT:  s_and_saveexec_b64 {{.*}}, s[
// CODE:      ds_add_rtn_u32
// CHECK: u32[]:32640,128,256
kernel void sums(global uint* x) {
  local uint sum, odd, count;
  uint i = get_local_id(0);
  if (i == 0) sum = odd = count = 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  atomic_add(&sum, i);
  if (i & 1) atomic_add(&odd, 1);
  if (atomic_add(&count, 1) == 255) x[2] = 256;
  barrier(CLK_LOCAL_MEM_FENCE);
  if (i == 0) x[0] = sum, x[1] = odd;
}
