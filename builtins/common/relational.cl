// Tests and choices. Where a result is true, scalars give 1 and elements of vectors -1; a vector is chosen from by
// the highest bit of each element, a scalar by being zero or not.
#include "opencl/opencl.h"

// F(type, code, width) -> __name_4f32(float4)
#define V(t, w) JOIN(t, w)
#define AS(t, x) __builtin_astype(x, t)

#define ANY_AND_ALL(t, c)                                                                                         \
  CONST int __any_##c(t x) { return x < 0; }                                                                      \
  CONST int __all_##c(t x) { return x < 0; }                                                                      \
  CONST int __any_2##c(t##2 x) { return (t)(x.s0 | x.s1) < 0; }                                                   \
  CONST int __all_2##c(t##2 x) { return (t)(x.s0 & x.s1) < 0; }                                                   \
  CONST int __any_3##c(t##3 x) { return (t)(x.s0 | x.s1 | x.s2) < 0; }                                            \
  CONST int __all_3##c(t##3 x) { return (t)(x.s0 & x.s1 & x.s2) < 0; }                                            \
  CONST int __any_4##c(t##4 x) { return __any_2##c(x.lo | x.hi); }                                                \
  CONST int __all_4##c(t##4 x) { return __all_2##c(x.lo & x.hi); }                                                \
  CONST int __any_8##c(t##8 x) { return __any_4##c(x.lo | x.hi); }                                                \
  CONST int __all_8##c(t##8 x) { return __all_4##c(x.lo & x.hi); }                                                \
  CONST int __any_16##c(t##16 x) { return __any_8##c(x.lo | x.hi); }                                              \
  CONST int __all_16##c(t##16 x) { return __all_8##c(x.lo & x.hi); }
SIGNED_TYPES(ANY_AND_ALL)

#define BITSELECT(t, c, w)                                                                             \
  CONST t##w __bitselect_##w##c(t##w x, t##w y, t##w bits) {                                           \
    const V(UNSIGNED(t), w) a = AS(V(UNSIGNED(t), w), x), b = AS(V(UNSIGNED(t), w), y);                \
    const V(UNSIGNED(t), w) chosen = a ^ ((a ^ b) & AS(V(UNSIGNED(t), w), bits));                      \
    return AS(t##w, chosen);                                                                           \
  }
#define BITSELECTS(t, c) ALL_WIDTHS(BITSELECT, t, c)
SCALAR_TYPES(BITSELECTS)

#define CODE_char i8
#define CODE_uchar u8
#define CODE_short i16
#define CODE_ushort u16
#define CODE_int i32
#define CODE_uint u32
#define CODE_long i64
#define CODE_ulong u64
#define CODE(t) JOIN(CODE_, t)
#define SELECT_NAME_(w, c, b) __select_##w##c##_##w##b
#define SELECT_NAME(w, c, b) SELECT_NAME_(w, c, b)
#define SCALAR_SELECT(t, c, chooser) \
  CONST t SELECT_NAME(, c, CODE(chooser))(t x, t y, chooser choice) { return choice ? y : x; }
#define SELECT(t, c, chooser, w)                                                                       \
  CONST t##w SELECT_NAME(w, c, CODE(chooser))(t##w x, t##w y, V(chooser, w) choice) {                  \
    return AS(V(SIGNED(t), w), choice) < (SIGNED(t))0 ? y : x;                                                  \
  }
#define SELECTS(t, c)                                                                        \
  SCALAR_SELECT(t, c, SIGNED(t)) SCALAR_SELECT(t, c, UNSIGNED(t))                            \
  VECTOR_WIDTHS(SELECT, t, c, SIGNED(t)) VECTOR_WIDTHS(SELECT, t, c, UNSIGNED(t))
SCALAR_TYPES(SELECTS)

// Kinds of floats, by their bits: the same under every setting of the arithmetic.
#define KIND(name, t, c, w, test)                                                                      \
  CONST V(SIGNED(t), w) JOIN(JOIN(__##name##_, w), c)(t##w x) {                                        \
    const V(SIGNED(t), w) bits = AS(V(SIGNED(t), w), x) & HIGHEST_##c;                                 \
    return test;                                                                                       \
  }
#define HIGHEST_f32 0x7FFFFFFF
#define INFINITY_f32 0x7F800000
#define NORMAL_f32 0x00800000
#define HIGHEST_f64 0x7FFFFFFFFFFFFFFFl
#define INFINITY_f64 0x7FF0000000000000l
#define NORMAL_f64 0x0010000000000000l
#define KINDS(t, c, w)                                                 \
  KIND(isnan, t, c, w, bits > INFINITY_##c)                            \
  KIND(isinf, t, c, w, bits == INFINITY_##c)                           \
  KIND(isfinite, t, c, w, bits < INFINITY_##c)                         \
  KIND(isnormal, t, c, w, (bits < INFINITY_##c) & (bits >= NORMAL_##c))
VECTOR_WIDTHS(KINDS, float, f32)
VECTOR_WIDTHS(KINDS, double, f64)
#undef KIND
#define KIND(name, t, c, w, test)                      \
  CONST int __##name##_##c(t x) {                      \
    const SIGNED(t) bits = AS(SIGNED(t), x) & HIGHEST_##c; \
    return test;                                       \
  }
KINDS(float, f32, )
KINDS(double, f64, )

#define VEC_STEP(t, c)                             \
  CONST int __vec_step_##c(t x) { return 1; }      \
  CONST int __vec_step_2##c(t##2 x) { return 2; }  \
  CONST int __vec_step_3##c(t##3 x) { return 4; }  \
  CONST int __vec_step_4##c(t##4 x) { return 4; }  \
  CONST int __vec_step_8##c(t##8 x) { return 8; }  \
  CONST int __vec_step_16##c(t##16 x) { return 16; }
SCALAR_TYPES(VEC_STEP)
