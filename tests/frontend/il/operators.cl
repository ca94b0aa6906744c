// Each operator with the conversions that were inserted around it.
// RUN: %fe --il %s | FileCheck %s

struct inner { int x, y; };
struct outer { char c; struct inner in; struct { short s, t; }; float4 v; };

// CHECK-LABEL: kernel void (__global float4 *, __global struct outer *, short)
kernel void k(global float4 *p, global struct outer *o, short n) {
  // CHECK: expr (p[n].xy = p[0].hi)
  p[n].xy = p[0].hi;
  // CHECK: expr (o->in.y = (o->c ? ((int)n) : 7))
  o->in.y = o->c ? n : 7;
  // CHECK: expr (o-><unnamed>.t = n)
  o->t = n;
  // CHECK: expr ((* p) = (((float4)((float)n)) * o->v))
  *p = (float4)n * o->v;
  // CHECK: expr (o->in.x = <expression>)
  // CHECK-NEXT: ({ block
  // CHECK: expr (i * 2)
  o->in.x = ({ int i = n; i * 2; });
  // CHECK: expr (o->in.x = 16)
  o->in.x = __builtin_offsetof(struct outer, in.y) + sizeof(struct inner);
  // CHECK: expr (pre ++ (& o->in)->x)
  ++(&o->in)->x;
  // CHECK: expr (twice = (((int)n) * 2))
  __typeof__(n * 2) twice;
  twice = n * 2;
  o->in.x = twice;
  // CHECK: expr (p[1] = {{[{][{]}}float4((1.0F), (2.0F), (3.0F), (4.0F)){{[}][}]}})
  p[1] = (float4)(1, 2, 3, 4);
  // CHECK: expr (p[2] = temp(float4):({{[{][{]}}float4(dynamic-init: ((float)n), dynamic-init: p[0].xy.s0,
  p[2] = (float4)(n, p[0].xy, 4);
  // CHECK: temp(int [3]):
  o->in.x = ((int[]){n, 2, 3})[n];
}
