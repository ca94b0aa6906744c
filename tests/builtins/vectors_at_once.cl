// Vectors that are computed at once have the bits of their scalars, in each width and for all pairs of special numbers.
// What a work-item stores is the number of elements that differ.
// RUN: for k in floats doubles ints bytes; do %run -o -Dcl_khr_fp64=1 -k $k -g 16 %s 'u32[16]:9' \
// RUN:   f32[]:0,-0,1,-1,0.3,-2.5,1e-40,-1e-45,3e38,-3e38,inf,-inf,nan,1e-38,7,1e20 || exit; done | FileCheck %s
// CHECK-COUNT-4: u32[]:0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0
#define DIFFERENCES(t, n, vector, scalar)                                  \
  {                                                                        \
    t v[16];                                                               \
    vstore##n(vector, 0, v);                                               \
    for (int i = 0; i < n; ++i) differences += BITS(v[i]) != BITS(scalar); \
  }
#define F1(t, n, f) DIFFERENCES(t, n, f(vload##n(0, x)), f(x[i]))
#define F2(t, n, f) DIFFERENCES(t, n, f(vload##n(0, x), vload##n(0, y)), f(x[i], y[i]))
#define F3(t, n, f) DIFFERENCES(t, n, f(vload##n(0, x), vload##n(0, y), vload##n(0, z)), f(x[i], y[i], z[i]))

#define INTEGERS(t, n) F2(t, n, max) F2(t, n, min) F3(t, n, clamp)
#define REALS(t, n)                                                                                             \
  F1(t, n, fabs) F1(t, n, sqrt) F1(t, n, rsqrt) F2(t, n, copysign) F2(t, n, fmax) F2(t, n, fmin) F2(t, n, step) \
  F3(t, n, mix) F3(t, n, mad) F3(t, n, smoothstep) INTEGERS(t, n)
#define FLOATS(t, n) \
  F1(t, n, native_sqrt) F1(t, n, half_rsqrt) F1(t, n, native_recip) F2(t, n, half_divide) REALS(t, n)

// The second and third argument come from other places of the table in each work-item.
#define KERNEL(name, t, number, FUNCTIONS)                                                        \
  kernel void name(global uint* out, global const float* in) {                                    \
    const uint g = get_global_id(0);                                                              \
    t x[16], y[16], z[16];                                                                        \
    for (uint i = 0; i < 16; ++i)                                                                 \
      x[i] = number(in[i]), y[i] = number(in[i + g & 15]), z[i] = number(in[3 * i + 5 * g & 15]); \
    uint differences = 0;                                                                         \
    FUNCTIONS(t, 2) FUNCTIONS(t, 3) FUNCTIONS(t, 4) FUNCTIONS(t, 8) FUNCTIONS(t, 16)              \
    out[g] = differences;                                                                         \
  }
#define BITS as_uint
KERNEL(floats, float, , FLOATS)
#undef BITS
#define BITS as_ulong
KERNEL(doubles, double, , REALS)
#undef BITS
#define BITS
KERNEL(ints, int, as_int, INTEGERS)
KERNEL(bytes, uchar, 37 * as_uint, INTEGERS)
