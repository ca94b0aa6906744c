// What SPIR has in another form than our own LLVM IR. Each case gives the same from SPIR of clang and from our own, on
// hosts and on GPUs, with pointers of either size.
// RUN: own="%ir --spir --emit=spir -D__IMAGE_SUPPORT__=1"; $own --march=x86-64 %s > %t.own.64.ll && \
// RUN: $own --march=x86 %s > %t.own.32.ll && %spircc -m32 %s > %t.clang.32.ll && %spircc -m64 %s > %t.clang.64.ll && \
// RUN: %spircc --today -m32 %s > %t.today.32.ll && %spircc --today -m64 %s > %t.today.64.ll
//
// Where OpenCL takes scalars beside vectors, SPIR has them.
// RUN: $(dirname %s)/everywhere.sh "%run" %host %t -k mixed -- 'f32[16]:0' | FileCheck --check-prefix MIXED %s
// MIXED-COUNT-9: f32[]:0,0.15625,0.5,1,8,16,24,32,1,1,0,1,2,2,3,3
kernel void mixed(global float4* y) {
  y[0] = smoothstep(0.0f, 2.0f, (float4)(0, 0.5f, 1, 2));
  y[1] = ldexp((float4)(1, 2, 3, 4), 3);
  y[2] = step(1.0f, (float4)(1, 2, 0, 3));
  y[3] = mix((float4)(1, 1, 2, 2), max((float4)(3, 3, 4, 4), 2.0f), 0.5f);
}

// RUN: $(dirname %s)/everywhere.sh "%run" %host %t -k atomics -g 256 -l 64 -- i32[4]:0,0,100,7 \
// RUN:   | FileCheck --check-prefix ATOMICS %s
// ATOMICS-COUNT-9: i32[]:32640,256,-156,0
kernel void atomics(volatile global int* y) {
  atomic_add(y, (int)get_global_id(0));
  for (int old = y[1], seen; (seen = atomic_cmpxchg(y + 1, old, old + 1)) != old; old = seen) {}
  atomic_dec(y + 2);
  atomic_min((volatile global uint*)y + 3, get_global_id(0));
}

// RUN: $(dirname %s)/everywhere.sh "%run" %host %t -k arguments -- i8:-5 f32x4:1,2,3,4 i32:6 \
// RUN:   i32[4]:0 | FileCheck --check-prefix ARGUMENTS %s
// ARGUMENTS-COUNT-9: i32[]:-5,4,6,0
kernel void arguments(char c, float4 v, int i, global int* y) { y[0] = c, y[1] = v.w, y[2] = i; }

// RUN: $(dirname %s)/everywhere.sh "%run" %host %t -k locals -g 4 -l 4 -- f32[]:1,2,3,4 local:16 \
// RUN:   | FileCheck --check-prefix LOCALS %s
// LOCALS-COUNT-9: f32[]:9,12,7,6
kernel void locals(global float* y, local float* own) {
  local char one;
  local float4 four;
  int i = get_local_id(0);
  if (!i) one = 1;
  ((local float*)&four)[i] = y[i];
  own[i] = 2 * y[i];
  barrier(CLK_LOCAL_MEM_FENCE);
  y[i] = ((local float*)&four)[(i + 1) % 4] + own[(i + 2) % 4] + one;
}

// Hosts learn the names of types as from source.
// RUN: %opt -l %t.own.$([ %host = x86 ] && echo 32 || echo 64).ll | FileCheck --check-prefix NAMES %s
// NAMES: c"image2d\00"

// An access is no more aligned than its type, wherever it lies.
// RUN: FileCheck --check-prefix MEMBERS %s < %t.own.64.ll
// MEMBERS: store i32 7, i32 addrspace(1)* %{{.*}}, align 4
struct wide { int first; float4 rest; };
kernel void members(global struct wide* p) { p->first = 7; }

// Constants that are numbers of SPIR's own: clamp, and clamp to edge; from a function's parameter, too.
// RUN: $(dirname %s)/everywhere.sh "%run" %host %t -k samplers -- f32image2d[2,1]:1,2,3,4,5,6,7,8 \
// RUN:   i32:1 'f32[20]:0' | FileCheck --check-prefix SAMPLERS %s
// SAMPLERS-COUNT-9: f32[]:0,0,0,0,1,2,3,4,0,0,0,0,1,2,3,4,5,6,7,8
constant sampler_t border = CLK_ADDRESS_CLAMP;
float4 __attribute__((noinline)) at(read_only image2d_t image, sampler_t s, int x) {
  return read_imagef(image, s, (int2)(x, 0));
}
kernel void samplers(read_only image2d_t image, int one, global float4* y) {
  y[0] = read_imagef(image, border, (int2)(-1, 0));
  y[1] = read_imagef(image, CLK_ADDRESS_CLAMP_TO_EDGE, (int2)(-1, 0));
  y[2] = at(image, CLK_ADDRESS_CLAMP, -one);
  y[3] = at(image, CLK_ADDRESS_CLAMP_TO_EDGE, -one);
  y[4] = at(image, CLK_ADDRESS_CLAMP, one);
}

// RUN: $(dirname %s)/everywhere.sh "%run" %host %t -k print -- i32:7 | FileCheck --check-prefix PRINT %s
// PRINT-COUNT-9: 7 1,2,3,4 x
kernel void print(int i) { printf("%d %v4d %s\n", i, (int4)(1, 2, 3, 4), "x"); }

// A type without a name has the same one in all functions' names.
// RUN: FileCheck --check-prefix UNNAMED %s < %t.own.64.ll
// UNNAMED: @_Z5firstP4__C1P4__E2(
// UNNAMED: @_Z6secondP4__E2P4__C3P4__C1(
typedef struct { int i; } unnamed;
typedef struct { int i; } other;
typedef enum { ZERO } numbers;
void first(unnamed* a, numbers* b) {}
void second(numbers* a, other* b, unnamed* c) {}

// Who gives a kernel its arguments must know samplers, whatever the program calls them.
// RUN: %opt -t Deverel -l %t.own.32.ll | FileCheck --check-prefix FILTER %s
// FILTER-DAG: @llvm.sampler.annotations.__OpenCL_filtered_kernel = global [1 x i8*]
// FILTER-DAG: @llvm.signedOrSignedpointee.annotations.__OpenCL_filtered_kernel = global [1 x i8*]
typedef sampler_t filter;
typedef short small;
kernel void filtered(filter f, small s) {}

// What a function may do with an image is part of its name.
// RUN: grep "@_Z8lastRowsU1Ru3i2dS_U1Wu3i2d(" %t.own.64.ll
int lastRows(read_only image2d_t a, image2d_t b, write_only image2d_t c) {
  return get_image_height(a) + get_image_height(b) + get_image_height(c);
}

// A function whose name reads like a kernel's, though nothing stands between its beginning and its end.
// RUN: $(dirname %s)/everywhere.sh "%run" %host %t -k calls -- i32[1]:5 | FileCheck --check-prefix NAMED %s
// NAMED-COUNT-9: i32[]:6
void __OpenCL_kernel(global int* x) { ++*x; }
kernel void calls(global int* y) { __OpenCL_kernel(y); }
