// The kernels of ten.cl as clang's code, called like the stubs of our own: with a block that holds the arguments. They
// ask the host which work-item they are, too, or the comparison would be one of calls.
#include "vtc.h"

typedef unsigned uint;
typedef float float4 __attribute__((ext_vector_type(4)));
#define global
#define rsqrt(x) (1 / __builtin_sqrtf(x))
#define exp __builtin_expf
#define sin __builtin_sinf
#define pow __builtin_powf
#define abs __builtin_abs
static uint rotate(uint x, uint n) { return x << n | x >> (32 - n); }
static uint bitselect(uint a, uint b, uint mask) { return (a & ~mask) | (b & mask); }
static int clamp(int x, int low, int high) { return x < low ? low : x > high ? high : x; }

#define HOST_C
#include "kernels/ten.cl"

extern const VtcHost* host;
#define ID(d) host->workItem()->globalId[d]

// CHIP(name) is the function's name for the chip that this file is compiled for.
#define KERNEL_OF_BLOCK(name, x, y, members, ...) \
  void CHIP(name)(void* block) {                  \
    const struct { members } *a = block;          \
    name##_body(x, y, __VA_ARGS__);               \
  }
KERNEL_OF_BLOCK(saxpy, ID(0), 0, float* y; const float* x; float a;, a->y, a->x, a->a)
KERNEL_OF_BLOCK(product, ID(0), ID(1), float* c; const float* a; const float* b; uint n;, a->c, a->a, a->b, a->n)
KERNEL_OF_BLOCK(stencil, ID(0), ID(1), float* out; const float* in; uint w; uint h;, a->out, a->in, a->w, a->h)
KERNEL_OF_BLOCK(bodies, ID(0), 0, float4* out; const float4* in; uint n;, a->out, a->in, a->n)
KERNEL_OF_BLOCK(mandelbrot, ID(0), ID(1), uint* out; uint w; uint most;, a->out, a->w, a->most)
KERNEL_OF_BLOCK(hash, ID(0), 0, uint* out; const uint* in;, a->out, a->in)
KERNEL_OF_BLOCK(filter, ID(0), ID(1), float4* out; const float4* in; int w; int h;, a->out, a->in, a->w, a->h)
KERNEL_OF_BLOCK(curves, ID(0), 0, float* out; const float* in;, a->out, a->in)
KERNEL_OF_BLOCK(sort, ID(0), 0, float* out; const float* in;, a->out, a->in)
