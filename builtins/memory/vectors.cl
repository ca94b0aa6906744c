// vload and vstore: vectors at any address that suits an element. Vectors of three take three elements of memory.
#include "opencl/memory.h"

#define WIDE_LOAD(s, space, t, c, w)                                       \
  t##w __vload##w##_##s##c(size_t i, const space t* p) {                   \
    typedef t##w __attribute__((aligned(sizeof(t)))) unaligned;            \
    return *(const space unaligned*)(p + w * i);                           \
  }
#define LOADS(s, space, t, c)                                                        \
  t __vload_##s##c(size_t i, const space t* p) { return p[i]; }                      \
  t##3 __vload3_##s##c(size_t i, const space t* p) {                                 \
    p += 3 * i;                                                                      \
    return (t##3)(p[0], p[1], p[2]);                                                 \
  }                                                                                  \
  WIDE_LOAD(s, space, t, c, 2) WIDE_LOAD(s, space, t, c, 4)                          \
  WIDE_LOAD(s, space, t, c, 8) WIDE_LOAD(s, space, t, c, 16)

#define WIDE_STORE(s, space, t, c, w)                                      \
  void __vstore##w##_##s##c(t##w x, size_t i, space t* p) {                \
    typedef t##w __attribute__((aligned(sizeof(t)))) unaligned;            \
    *(space unaligned*)(p + w * i) = x;                                    \
  }
#define STORES(s, space, t, c)                                                       \
  void __vstore_##s##c(t x, size_t i, space t* p) { p[i] = x; }                      \
  void __vstore3_##s##c(t##3 x, size_t i, space t* p) {                              \
    p += 3 * i;                                                                      \
    p[0] = x.s0, p[1] = x.s1, p[2] = x.s2;                                           \
  }                                                                                  \
  WIDE_STORE(s, space, t, c, 2) WIDE_STORE(s, space, t, c, 4)                        \
  WIDE_STORE(s, space, t, c, 8) WIDE_STORE(s, space, t, c, 16)

#define VECTOR_MEMORY(t, c) READABLE_SPACES(LOADS, t, c) SPACES(STORES, t, c)
SCALAR_TYPES(VECTOR_MEMORY)
