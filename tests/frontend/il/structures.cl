// Where members lie, and what initialisers become.
// RUN: %fe --il --no_remove_unneeded_entities %s | FileCheck %s

// CHECK: type struct plain {
// CHECK: "l", type = long, offset = 8
// CHECK: "s", type = short, offset = 16
// CHECK-NEXT: } : size = 24, alignment = 8
struct plain { char c; long l; short s; };
// CHECK: type struct with_vectors {
// CHECK: "v",{{.*}} offset = 16
// CHECK: "s", type = short, offset = 32
// CHECK-NEXT: } : size = 48, alignment = 16
struct with_vectors { char c; float3 v; short s; };
// CHECK: type struct tight {
// CHECK: "p", type = struct plain, offset = 1
// CHECK: "i", type = int, offset = 28
// CHECK-NEXT: } : size = 32, alignment = 4
struct __attribute__((packed)) tight { char c; struct plain p; int i __attribute__((aligned(4))); };
// CHECK: type struct wide {
// CHECK: } : size = 64, alignment = 64
struct wide { char c; } __attribute__((aligned(64)));
#pragma pack(push, 2)
// CHECK: type struct by_twos {
// CHECK: "i", type = int, offset = 2
// CHECK-NEXT: } : size = 6, alignment = 2
struct by_twos { char c; int i; };
#pragma pack(pop)
// CHECK: type union either {
// CHECK: } : size = 8, alignment = 4
union either { int a; char b[7]; };

// CHECK: variable five: __constant int [5]{{.*}}{<3 repetitions of 0>, 1, 2}
constant int five[] = {[3] = 1, 2};
// CHECK: variable text: __constant char [4]{{.*}}"abc"
constant char text[] = {"abc"};
struct point { int x, y; };
// CHECK: variable points:{{.*}}: {{[{]+}}1, 2}}}, {{[{]+}}7}}}, {{[{]+}}3, 9}
constant struct point points[3] = {1, 2, 0, [2].y = 9, [2].x = 3, [1] = {7}};
// CHECK: variable rows:{{.*}}<2 repetitions of {{.*}}{<2 repetitions of 0>, 6}
constant int rows[4][3] = {[0 ... 1] = {5}, [2][2] = 6};
// CHECK: variable filled:{{.*}}<4 repetitions of (2.5F)>
constant float4 filled = 2.5f;

// CHECK: function __OpenCL_k_kernel
kernel void k(global float4 *p, float2 a, int n) {
  // CHECK: (p[0] = temp(float4):({{.*}}dynamic-init: a.s0, dynamic-init: a.s1, (1.0F), dynamic-init: ((float)n)
  p[0] = (float4)(a, 1, n);
  // CHECK: (p[1] = temp(float4):({{.*}}<4 repetitions of dynamic-init: ((float)n)>
  p[1] = (float4)(n);
}
