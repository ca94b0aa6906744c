// Vectors that the host's processor computes at once. The linker takes them instead of those that it would put together
// from scalars.
#include "opencl/per_element.h"

// On the host's processor the exact ones are fast.
#define FAST(prefix, t, c)                                          \
  CONST t __##prefix##_sqrt_##c(t x) { return __sqrt_##c(x); }      \
  CONST t __##prefix##_rsqrt_##c(t x) { return 1 / __sqrt_##c(x); } \
  CONST t __##prefix##_recip_##c(t x) { return 1 / x; }             \
  CONST t __##prefix##_divide_##c(t x, t y) { return x / y; }

#define ROOTS(t, c)                                      \
  CONST t __llvm_sqrt_##c(t x) __asm("llvm.sqrt.v" #c);  \
  CONST t __sqrt_##c(t x) { return __llvm_sqrt_##c(x); } \
  CONST t __rsqrt_##c(t x) { return 1 / __sqrt_##c(x); } \
  FAST(native, t, c)

#define FLOATS(t, u, c, n)             \
  FLOATS_PER_ELEMENT(t##n, u##n, n##c) \
  ROOTS(t##n, n##c)
VECTOR_WIDTHS(FLOATS, float, uint, f32)
VECTOR_WIDTHS(FLOATS, double, ulong, f64)

#define HALF(n) FAST(half, float##n, n##f32)
HALF(2) HALF(3) HALF(4) HALF(8) HALF(16)

#define INTEGERS(t, c, n) INTEGERS_PER_ELEMENT(t##n, n##c)
#define INTEGER_VECTORS(t, c) VECTOR_WIDTHS(INTEGERS, t, c)
INTEGER_TYPES(INTEGER_VECTORS)
