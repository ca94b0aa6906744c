// The host puts a kernel's arguments into one block; printf is the host's own.
// RUN: %run -o -Dcl_khr_fp64=1 %s i8:-5 i32[5]:7 i32x3:1,2,3 i16:-300 f64x4:1.5,2,3,4 | FileCheck %s
// CHECK: 1.000000,2.000000,3.000000,4.000000|3
// CHECK-NEXT: -5,6|-7,8|5%|two|1.250000e+00|9000000000
// CHECK-NEXT: 1,2|x
// CHECK-NEXT: less 3,4
// CHECK-NEXT:    1,2|7.5,8.000000|9
// CHECK-NEXT: i32[]:-5,6,-300,10,7
// RUN: ZOR_OPENCL_SPIR=1 %run -o -Dcl_khr_fp64=1 %s i8:-5 i32[5]:7 i32x3:1,2,3 i16:-300 f64x4:1.5,2,3,4 | FileCheck %s
#pragma OPENCL EXTENSION cl_khr_fp64 : enable
constant char named[] = "%v2d|%s\n";
kernel void k(char a, global int* out, int3 b, short c, double4 d) {
  out[0] = a;
  out[1] = b.x + b.y + b.z;
  out[2] = c;
  out[3] = d.x + d.y + d.z + d.w;
  printf("%v4hlf|%d\n", (float4)(1, 2, 3, 4), 3);
  printf("%v2hhd|%v2ld|%d%%|%s|%e|%lu\n", (char2)(-5, 6), (long2)(-7, 8), 5, "two", 1.25f, 9000000000ul);
  printf(named, (int2)(1, 2), "x");
  printf(a > 0 ? "more %v2d\n" : "less %v2d\n", (int2)(3, 4));
  printf("%*v2d|%.*v2hlf|%d\n", 4, (int2)(1, 2), 1, (float2)(7.5f, 8), 9);      // a "*" counts for the first part
}
