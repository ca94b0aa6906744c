// shuffle and shuffle2: each element of the result is picked by the lowest bits of the mask's element. With a
// constant mask, which is the usual case, nothing but one permutation remains.
#include "opencl/opencl.h"

// Pick element i of x, or of x and y together. Three elements count as four, of which nobody may ask the last.
#define PICK_(x, y, i) x
#define PICK_2(x, y, i) x[(i) & 1]
#define PICK_3(x, y, i) x.xyzz[(i) & 3]
#define PICK_4(x, y, i) x[(i) & 3]
#define PICK_8(x, y, i) x[(i) & 7]
#define PICK_16(x, y, i) x[(i) & 15]
#define PICK2_(x, y, i) ((i) & 1 ? y : x)
#define PICK2_2(x, y, i) ((i) & 2 ? y : x)[(i) & 1]
#define PICK2_3(x, y, i) ((i) & 4 ? y : x).xyzz[(i) & 3]
#define PICK2_4(x, y, i) ((i) & 4 ? y : x)[(i) & 3]
#define PICK2_8(x, y, i) ((i) & 8 ? y : x)[(i) & 7]
#define PICK2_16(x, y, i) ((i) & 16 ? y : x)[(i) & 15]

#define EACH_2(P, x, y, m) P(x, y, m.s0), P(x, y, m.s1)
#define EACH_3(P, x, y, m) EACH_2(P, x, y, m), P(x, y, m.s2)
#define EACH_4(P, x, y, m) EACH_3(P, x, y, m), P(x, y, m.s3)
#define EACH_8(P, x, y, m) EACH_4(P, x, y, m), P(x, y, m.s4), P(x, y, m.s5), P(x, y, m.s6), P(x, y, m.s7)
#define EACH_16(P, x, y, m)                                                                              \
  EACH_8(P, x, y, m), P(x, y, m.s8), P(x, y, m.s9), P(x, y, m.sa), P(x, y, m.sb), P(x, y, m.sc), P(x, y, m.sd), \
      P(x, y, m.se), P(x, y, m.sf)

// A result of width n from arguments of width w. The mask's elements have the size of the arguments', for scalar
// arguments 32 bits.
#define NAME_(function, w, c, n, m) __##function##_##w##c##_##n##m
#define NAME(function, w, c, n, m) NAME_(function, w, c, n, m)
#define SHUFFLE(t, c, w, mask, m, n)                                                                            \
  CONST t##n NAME(shuffle, w, c, n, m)(t##w x, JOIN(mask, n) i) { return (t##n)(EACH_##n(PICK_##w, x, x, i)); } \
  CONST t##n NAME(shuffle2, w, c, n, m)(t##w x, t##w y, JOIN(mask, n) i) {                                      \
    return (t##n)(EACH_##n(PICK2_##w, x, y, i));                                                                \
  }

#define MASK_char u8
#define MASK_uchar u8
#define MASK_short u16
#define MASK_ushort u16
#define MASK_int u32
#define MASK_uint u32
#define MASK_float u32
#define MASK_long u64
#define MASK_ulong u64
#define MASK_double u64
#define SHUFFLES_OF(t, c, w) VECTOR_WIDTHS(SHUFFLE, t, c, w, UNSIGNED(t), MASK_##t)
#define SHUFFLES(t, c)                     \
  VECTOR_WIDTHS(SHUFFLE, t, c, , uint, u32) \
  SHUFFLES_OF(t, c, 2) SHUFFLES_OF(t, c, 3) SHUFFLES_OF(t, c, 4) SHUFFLES_OF(t, c, 8) SHUFFLES_OF(t, c, 16)
SCALAR_TYPES(SHUFFLES)
