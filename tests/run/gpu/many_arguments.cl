// More arguments than there are registers for them, to a kernel and to a function: the others lie in memory.
// RUN: for t in host chips; do %run -t $t -o -Dcl_khr_fp64=1 %s $(seq -f i32x4:%g,2,3,4 256) i64:1000 i32x2:5,7 \
// RUN:   f64:0.5 i8:-3 i32[7]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:32896,1024,1004,5,1012,7,-3
#define EACH4(f, n) f(n##0) f(n##1) f(n##2) f(n##3)
#define EACH16(f, n) EACH4(f, n##0) EACH4(f, n##1) EACH4(f, n##2) EACH4(f, n##3)
#define EACH64(f, n) EACH16(f, n##0) EACH16(f, n##1) EACH16(f, n##2) EACH16(f, n##3)
#define EACH(f) EACH64(f, 0) EACH64(f, 1) EACH64(f, 2) EACH64(f, 3)
#define PARAMETER(n) int4 a##n,
#define ARGUMENT(n) a##n,
#define SUM(n) + a##n

typedef struct { int x, y; } Two;
typedef struct { int4 sum; long number; Two two; int small; } Result;

__attribute__((noinline)) Result add(EACH(PARAMETER) long number, Two two, double real, char small) {
  const Result result = {(int4)(0) EACH(SUM), number + (long)(real * 8), two, small};
  two.x = 0;
  return result;
}
kernel void k(EACH(PARAMETER) long number, Two two, double real, char small, global int* out) {
  const Result r = add(EACH(ARGUMENT) number, two, real, small);
  const Result next = add(EACH(ARGUMENT) r.number, r.two, real * 2, r.small);
  out[0] = r.sum.x; out[1] = r.sum.w; out[2] = r.number; out[3] = two.x; out[4] = next.number; out[5] = next.two.y;
  out[6] = next.small;
}
