// Local arrays of vectors of which single components are read fall apart into arrays as wide as a memory bank.
// RUN: %ir --march=gpu %s > k.ll; %opt -t Deverel k.ll | FileCheck %s
// RUN: %run -t gpus -g 32 -l 32 %s 'i32[32]:0' i32:5 | FileCheck --check-prefix=RESULT %s
// RUN: %run -w -t gpus -g 32 -l 32 %s 'i32[32]:0' i32:5 | FileCheck --check-prefix=RESULT %s

// CHECK-DAG: buf0 = internal addrspace(3) global [64 x <2 x i32>]
// CHECK-DAG: buf1 = internal addrspace(3) global [64 x <2 x i32>]
// CHECK-DAG: whole = internal addrspace(3) global [32 x <4 x i32>]
// CHECK-DAG: written = internal addrspace(3) global [32 x <4 x i32>]
// CHECK-DAG: few = internal addrspace(3) global [33 x <4 x i32>]
// Lane 0 reads 0 + 2 + 4 + 6 + 8 through its pointer, then 34, then 35 from the arrays that stay whole.
// RESULT: i32[]:{{20340035,25330035,}}
kernel void k(global int *o, int n) {
  local int4 buf[64], whole[32], written[32], few[33];
  int l = get_local_id(0), sum = 0;
  for (int i = l; i < 64; i += 32) buf[i] = (int4)(i, i + 1, i + 2, i + 3);
  whole[l] = (int4)(l, 2, 3, 4);
  written[l] = 7;
  written[l].y = 8;
  few[l] = 9;
  barrier(CLK_LOCAL_MEM_FENCE);
  local int4 *p = buf + (l & 1);
  for (int i = 0; i < n; ++i, p += 2) sum += p->x;
  int4 all = whole[31 - l] + whole[l];
  o[l] = sum * 1000000 + buf[31 - l].w * 10000 + (all.x + all.y + all.z + all.w - 31) + written[l].y + few[31 - l].z;
}
