// The members of an anonymous union in a function share their bytes.
// RUN: for t in host gpus; do for l in 0 3; do %run -k k -t $t -o "-x vuz++ -O$l" %s i32[3]:0; done; done | FileCheck %s
// CHECK-COUNT-4: i32[]:1065353216,16909066,3
int second_byte(int x) {
  union { int a; unsigned b; struct { char c, d; } s; };
  b = 0x01020304 + x;
  return a + s.c;
}
#ifdef __OPENCL_VERSION__
__kernel void k(__global int *p) {
  union { int a; float f; };
  f = 1.0f;
  p[0] = a;
  p[1] = second_byte(1);
  a = 3;
  p[2] = a;
}

// A union with a name can be one, too: others don't see its members there.
// RUN: for l in 0 3; do %run -k named -o "-w -x vuz++ -O$l" %s i32[9]:0; done | FileCheck %s --check-prefix=NAMED
// NAMED-COUNT-2: i32[]:5,3,2,131077,7,12,9,3,4
typedef union { int a; float b; struct { short low, high; }; } Parts;
struct Plain { Parts; int z; int sum() { return a + high; } };
struct Made { int q; Parts; int z; Made() : a(7), z(3) {} };
template <class T> struct Held { typedef union { T t; char bytes[8]; } Own; Own; T get() { return t; } };
__kernel void named(__global int *o) {
  Parts u; u.a = 5;
  Plain x; x.a = 0x20003;
  Made y; Held<int> h; h.t = 9;
  Plain e = {{4}, 5}, copy = e; int Plain::*member = &Plain::a;
  Parts; a = 0x10002;
  o[0] = u.a; o[1] = x.low; o[2] = x.high; o[3] = x.sum(); o[4] = y.a; o[5] = sizeof(Made); o[6] = h.get();
  o[7] = low + high; o[8] = copy.*member;
}
#else

// Several in one function, and static ones.
// RUN: for l in 0 3; do %run -k unions -o "-w -Wf,--opencl=0 -x vuz++ -O$l" %s i32[4]:0; done | FileCheck %s --check-prefix=STATIC
// STATIC-COUNT-2: i32[]:3,1065353216,4,9
static union { int first; float first_float; };
static union { int second; };
int count() {
  static union { int a; float x; };
  static union { int b; };
  { static union { int c; }; c += 2; a = c + 1; }
  return a + b++;
}
extern "C" void unions(int *o) { o[0] = count(); first_float = 1; o[1] = first; second = 9; o[2] = count() - 2; o[3] = second; }
#endif
