// The types that kernels take, as a table for hosts: LLVM's tools read the stream, too.
// RUN: %ir --march=x86-64 --types %t %s | FileCheck %s
// RUN: llvm-bcanalyzer-14 -dump %t | FileCheck %s --check-prefix=STREAM
// RUN: %ir --march=x86-64 -Dsmall --types %t %s | FileCheck %s --check-prefix=SMALL && test $(wc -c < %t) = 164
// SMALL: 1 int$G*: pointer of 2, 64 bits
// SMALL-NEXT: 2 int$G: typedef of 3 $G, 32 bits
// SMALL-NEXT: 3 int: int, 32 bits
// SMALL-NEXT: 4 float: float, 32 bits
// SMALL-NEXT: k: 1 4
// STREAM: <UnknownBlock16
#ifdef small
kernel void k(global int *p, float x) {}
#else
struct node { enum { less = -1, more = 2 } way; short pair[3]; uchar3 low; };
typedef struct { float4 at; } place;
kernel void k(global struct node *list, const place where, global const half *h, constant place *fixed) {}
kernel void none() {}
kernel void again(global struct node *list, long3 v, int n, local uchar *l) { n = sizeof v; }
#endif

// CHECK: {{^}}1 node$G*: pointer of 3, 64 bits aligned to 64
// CHECK: {{^}}3 node$G: typedef of [[#NODE:]] $G, 128 bits aligned to 32
// CHECK: {{^}}9 place$c: typedef of 2 $c, 128 bits aligned to 128
// CHECK: half$G$c*: pointer of
// CHECK: half: half, 16 bits
// CHECK: long3: long3, 256 bits
// CHECK: {{^}}[[#UNNAMED:]] __unnamedtype_0: struct, 128 bits aligned to 128
// CHECK-NEXT: at at 0: 11
// CHECK-NEXT: {{^}}[[#UNNAMED+1]] short[]: array of 7, 48 bits
// CHECK-NEXT: __unnamedtype_1: enum, 32 bits
// CHECK-NEXT: less = 4294967295
// CHECK-NEXT: more = 2
// CHECK-NEXT: {{^}}[[#NODE]] node: struct, 128 bits
// CHECK-NEXT: way at 0:
// CHECK-NEXT: pair at 4: [[#UNNAMED+1]]
// CHECK-NEXT: low at 12: 8
// CHECK-NEXT: k: 1 9 12 15
// CHECK-NEXT: none:
// CHECK-NEXT: again: 1 17 19 10
