// Members lie where the front end put them, in types and in constants.
// RUN: %run -k tables -g 2 %s f32[2]:0 | FileCheck --check-prefix=TABLES %s
// RUN: %run -k members %s i32[16]:0 | FileCheck --check-prefix=MEMBERS %s
// RUN: %run -o -O3 -k members %s i32[16]:0 | FileCheck --check-prefix=MEMBERS %s
// RUN: %ir --march=gpu %s | FileCheck --check-prefix=TYPE32 %s
// RUN: %ir --march=gpu-64 %s | FileCheck --check-prefix=TYPE64 %s
// TYPE32: %struct.S = type { %struct.S*, i32 }
// TYPE64: %struct.S = type { %struct.S*, i32, %__paddingField
// TYPE64: %__paddingField{{.*}} = type { [4 x i8] }

struct __attribute__((aligned(16))) P { float x, y, z; };
struct Q { int id; struct P p; short s; };
constant struct Q c[2] = {{1, {2, 3, 4}, 5}, {6, {7, 8, 9}, 10}};
// TABLES: f32[]:9,19
kernel void tables(global float* out) {
  int i = get_global_id(0);
  out[i] = c[i].p.z + c[i].s;
}

struct S { struct S* next; int v; };
struct __attribute__((packed)) Packed { char c; float4 v[2]; short s; };
union U { char c[5]; int i; short s; };
struct Nested { union U u; struct Packed p; char end; };
constant struct Nested n = {{"abc"}, {1, {(float4)(1, 2, 3, 4), (float4)(5, 6, 7, 8)}, 9}, 10};

struct Nested change(struct Nested a, int i) {
  a.p.v[1].y += i;
  a.u.c[1] = 'x';
  return a;
}

// MEMBERS: i32[]:98,6,9,10,120,106,98,7,40,40,8,1,100,5,0,0
kernel void members(global int* out) {
  struct Nested a = n, b;
  b = change(a, 100);
  struct S second = {0, 7}, first = {&second, 8}, *p = &first;
  out[0] = n.u.c[1];
  out[1] = n.p.v[1].y;
  out[2] = n.p.s;
  out[3] = n.end;
  out[4] = b.u.c[1];
  out[5] = b.p.v[1].y;
  out[6] = a.u.c[1];
  out[7] = p->next->v;
  out[8] = sizeof(struct Packed) + 5;
  out[9] = (char*)&a.end - (char*)&a - 3;
  union U u = {.i = 0x01020304};
  out[10] = sizeof u;
  out[11] = u.c[3];
  struct Nested* q = a.end > 5 ? &b : &a;
  out[12] = (q->end > 50 ? a : *q).p.v[1].y - 6;
  int list[3] = {[1] = p->v, 5};
  out[13] = list[2];
  out[14] = list[0];
}

// Copies of members go by the place that they come from: whatever its alignment is, and each time when it is volatile.
// RUN: %run -o -O3 -k copies %s i32[2]:0 | FileCheck --check-prefix=COPIES %s
// RUN: %ir --march=gpu %s | sed -n '/^define.*@polled/,/^}/p' | grep -c 'memcpy.*i1 true' | grep -x 3
// COPIES: i32[]:5,14
struct Pair { float4 v, w; };
struct __attribute__((packed)) Holder { char c; struct Pair pair; };
__attribute__((noinline)) struct Pair held(private struct Holder* h, int i) { return h[i].pair; }
__attribute__((noinline)) float4 sum(private struct Holder* h) { return ({ h[1].pair; }).v + ({ h[1].pair; }).w; }
kernel void copies(global int* out) {
  struct Holder h[2] = {{0}};
  h[1].pair.v = 9;
  h[1].pair.w = 5;
  out[0] = held(h, 1).w.y;
  out[1] = sum(h).x;
}
// RUN: %ir --march=gpu %s | sed -n '/^define.*@last/,/^}/p' | grep '^ *%tmp.*load <4 x float>.*align 1$'
float4 last(struct Packed* p) { return *(p->v + 1); }
// RUN: %run -t gpus -k constants %s i32[1]:1 | FileCheck --check-prefix=CONSTANTS %s
// CONSTANTS: i32[]:7
constant struct __attribute__((packed)) { char c; struct Pair pairs[2]; } row = {1, {{2, 3}, {4, 7}}};
kernel void constants(global int* out) {
  struct Pair pairs[1] = {row.pairs[out[0]]};
  out[0] = pairs[0].w.z;
}
struct S polled(volatile struct S* p) {
  struct S first = *p, second;
  second = p[1];
  return first.v ? second : *p;
}
