// Kernels as C++ text leave what they leave on the host. Behind them, tables tell what they take.
// RUN: $(dirname %s)/run_kernel.sh "%fe" "%run" %host %s swap 1 f32[]:1,2,3,4 i32:3
// RUN: $(dirname %s)/run_kernel.sh "%fe" "%run" %host %s count 3 i32[9]:0 i32:33
// RUN: $(dirname %s)/run_kernel.sh "%fe" "%run" %host %s places 1 i32[]:1,2,3,4,5,6,7,8 i32[]:1,2,3,4,5,0,0,0,0,0,0,0,0,0,0,0
// RUN: while read file arguments; do $(dirname %s)/run_kernel.sh "%fe" "%run" %host \
// RUN:   $(dirname %s)/../../run/$file.cl k 1 $arguments || exit 1; done <<<"$(sed -n 's/^LIKE //p' %s)"
// RUN: while read file arguments; do LANGUAGE=c++ $(dirname %s)/run_kernel.sh "%fe" "%run" %host \
// RUN:   $(dirname %s)/../../run/cplusplus/$file.cl $arguments || exit 1; done <<<"$(sed -n 's/^CPP //p' %s)"
/*
CPP objects k 1 i32[1]:0 i32[3]:0
CPP templates k 1 i32[]:0,0 i32[]:1,2,3,4 f32[]:1,2,3,4
CPP lifetimes k 1 i32[3]:0
CPP expressions k 1 i32[18]:0 i32:1
LIKE operators i32[31]:0
LIKE initializers i32[39]:0 i32:6
LIKE casts_to_unions i32[7]:0 f32:1
LIKE cleanup i32[32]:0
LIKE complex f32[26]:0 f32:3 i32:2
LIKE aligned_locals i64[2]:9
*/
// RUN: %fe --march=%host --c-text %s | FileCheck %s
kernel void swap(global float4 *x, int n) {
  int i = get_global_id(0);
  volatile float4 old = x[i];
  x[i] = old.wzyx * 2 + n;
  x[i].e += x[i].o * 3;
}
// CHECK: __CL_EXPORT clk::parameter_descriptor __OpenCL_swap_metadata[] = {
// CHECK-NEXT: {clk::T_POINTER, clk::A_GLOBAL, "x"}, {clk::T_VOID, clk::A_PRIVATE, NULL},
// CHECK-NEXT: {clk::T_INT, clk::A_GLOBAL, "n"}, {clk::T_VOID, clk::A_PRIVATE, NULL},
// CHECK-NEXT: {clk::T_VOID, clk::A_PRIVATE, NULL}
// CHECK-NEXT: };

struct item { int class, new; };         // names that C++ reserves
int sum(a, b) int a; char b; { return a + b; }   // C++ lists the types
kernel void count(global int *x, int n) {
  bool this = n;
  struct item item = {this, 5 << n};
  int i = get_global_id(0) * 3;
  x[i] = item.new;
  bool first = this--;
  first += 2 * ++this;
  x[i + 1] = item.class + first-- * 2;
  x[i + 1] += this * 4 + first * 8;
  x[i + 2] = sum(max(i, n), get_global_size(0));
}

// C++ copies no volatile structure or vector, and counts no bytes behind a void *.
struct pair { int4 v; int n; };
kernel void places(volatile global int4 *x, volatile global struct pair *p) {
  volatile struct pair own = *p, pairs[2] = {own};
  int4 y = x[0];
  p->v.x += y.y;
  x[1] = p->v * y;
  p[1] = pairs[0];
  global void *end = (global void *)x + 20, *at = end;
  at -= 7;
  --at;
  *(global int *)at += end - at;
}
