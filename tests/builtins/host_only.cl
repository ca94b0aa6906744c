// What GPUs don't have: the functions of OpenCL 2.0, and a stop for debuggers.
// RUN: %run -k k -o '-cl-std=CL2.0' %s i32[]:0,8,-2147483648 u8[]:0,128,6,1 | FileCheck %s
// CHECK: i32[]:32,3,31
// CHECK-NEXT: u8[]:8,7,1,0
kernel void k(global int* i, global uchar4* b) {
  for (int n = 0; n < 3; ++n) i[n] = ctz(i[n]);
  *b = ctz(*b);
  if (i[0] != 32) debug_break();
}

// Work-items by one number.
// RUN: %run -k ids -o '-cl-std=CL2.0' -g 4,2 -l 2,2 %s i32[8]:0 | FileCheck --check-prefix IDS %s
// IDS: i32[]:20,121,22,123,224,325,226,327
kernel void ids(global int* o) {
  int i = get_global_id(1) * get_global_size(0) + get_global_id(0);
  o[i] = get_local_linear_id() * 100 + get_enqueued_local_size(0) * 10 + get_global_linear_id();
}

// Images of depths have one number a texel.
// RUN: for spir in "" ZOR_OPENCL_SPIR=1; do env $spir %run -k depths -o '-cl-std=CL2.0' %s r-f32image2d[2,2]:1,2,3,4 \
// RUN:   r-f32image2da[2,2,2]:0 f32[4]:0; done | FileCheck --check-prefix DEPTHS %s
// DEPTHS-COUNT-2: f32[]:2,2.5,0,2
kernel void depths(read_only image2d_depth_t i, write_only image2d_array_depth_t a, global float* o) {
  o[0] = read_imagef(i, (int2)(1, 0));
  o[1] = read_imagef(i, CLK_FILTER_LINEAR | CLK_ADDRESS_CLAMP_TO_EDGE, (float2)(1, 1));
  o[2] = read_imagef(i, CLK_ADDRESS_CLAMP, (int2)(2, 0));
  write_imagef(a, (int4)(1, 0, 1, 0), 5.0f);
  o[3] = get_image_array_size(a);
}
