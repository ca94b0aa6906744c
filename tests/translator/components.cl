// Only the named components of a vector in memory are written: the others belong to other work-items.
// RUN: %run -t gpus -g 4 -l 4 -o '-w -Wf,--vecsubscript' %s i32[4]:0 i32[]:1,2,3,4 | FileCheck %s
// CHECK:      i32[]:6,10,20,28
// CHECK-NEXT: i32[]:11,12,14,13
// RUN: %ir --vecsubscript %s | FileCheck --check-prefix=STORES %s
// STORES-LABEL: @swap(
// STORES-COUNT-2: store i32 %{{.*}}, i32 addrspace(1)*
// STORES-LABEL: @__OpenCL_k_kernel(
void swap(global int4* v) { v->yz = v->zy; }
kernel void k(global int4* out, global int2* counts) {
  const int i = get_local_id(0);
  local int4 sums;
  if (i == 0) sums = 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int j = 0; j < 5; ++j) {
    if (i & 1) counts[i / 2].y += j;
    else counts[i / 2].x += j;
  }
  for (int j = 0; j < 4; ++j) {
    if (i == 0) sums.x += j;
    if (i == 1) sums.y += j + 1;
    if (i == 2) sums.z += 5;
    if (i == 3) sums.w += 7;
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  if (i == 0) {
    *out = sums;
    swap(out);
    swap(out);
    int4 v = (int4)(0, 0, counts[1]);
    v.zw[v.x] = v.wz[v.x];
    v.yzw[2] = v.wzy[1] - 1;
    counts[1] = (int2)(v.z, v.w);
  }
}

// Local arrays have a memory of their own each: an element is read in its vector's.
// RUN: %run -t gpus -k element -o '-w -Wf,--vecsubscript -DELEMENT' %s i32[1]:0 i32:1 | FileCheck --check-prefix=ELEMENT %s
// ELEMENT: i32[]:8
#ifdef ELEMENT
kernel void element(global int* out, int n) {
  local int4 own;
  own = 3;
  own[n] = 8;
  own[n + 1] = own[n];
  *out = own.z;
}
#endif
