// Chips that know halves in images take them as they are: data, if the image holds floats, and places.
// RUN: %ir --march=gpu %s > %t.ll; %opt -l -t Deverel %t.ll > %t2.ll; %opt -t Deverel %t2.ll > %t.ll
// RUN: %il %t.ll | sed 's/fmtx(uint)/fmtx(float)/' > %t.il
// RUN: set -- -g 4 -l 4 %t.il 'f32image1da[2,2]:0' f16[]:1,2,3,4,5,6,7,8,9,10,11,12,-0,6e-8,65504,inf i32[]:1,0,65537,65536; \
// RUN: %run -t gpus "$@" | FileCheck %s; \
// RUN: for t in pellow galvor1 hestel; do %run -v -t $t "$@" | FileCheck %s --check-prefix=$t; done
// CHECK: f32[]:5,6,7,8,1,2,3,4,-0,5.9604645e-08,65504,inf,9,10,11,12
// pellow: image_store {{.*}} d16
// galvor1: v_perm_b32
// galvor1: image_store {{.*}} d16
// hestel: image_store {{.*}} a16{{.*}} d16
kernel void put(write_only image1d_array_t to, global const half* from, global const uint* places) {
  int i = get_global_id(0);
  uint place = places[i];
  write_imagef(to, (int2)(place & 0xFFFF, place >> 16), vload_half4(i, from));
}
