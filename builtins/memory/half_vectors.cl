// Halves in memory. vload_half and vstore_half take any address that suits a half and three elements for a vector of
// three; the forms with an "a" take aligned vectors, of which one of three has the room of four.
#include "opencl/half.h"
#include "opencl/memory.h"

#define EACH_2(F) F(0), F(1)
#define EACH_3(F) EACH_2(F), F(2)
#define EACH_4(F) EACH_3(F), F(3)
#define EACH_8(F) EACH_4(F), F(4), F(5), F(6), F(7)
#define EACH_16(F) EACH_8(F), F(8), F(9), F(10), F(11), F(12), F(13), F(14), F(15)
#define LOAD(k) __half_to_f32(h[k])

#define LOAD_HALVES(s, space, name, w, step)                                  \
  float##w __##name##w##_##s##f16(size_t i, const space half* p) {            \
    const space ushort* h = (const space ushort*)p + step * i;                \
    return (float##w)(EACH_##w(LOAD));                                        \
  }
#define LOAD_HALF(s, space, name) \
  float __##name##_##s##f16(size_t i, const space half* p) { return __half_to_f32(((const space ushort*)p)[i]); }
READABLE_SPACES(LOAD_HALF, vload_half)
READABLE_SPACES(LOAD_HALF, vloada_half)
#define LOADS(w, aligned) \
  READABLE_SPACES(LOAD_HALVES, vload_half, w, w) READABLE_SPACES(LOAD_HALVES, vloada_half, w, aligned)
LOADS(2, 2) LOADS(3, 4) LOADS(4, 4) LOADS(8, 8) LOADS(16, 16)

#define STORE_HALF(s, space, name, suffix, mode, t, c)                   \
  void __##name##suffix##_##s##f16_##c(t x, size_t i, space half* p) {   \
    ((space ushort*)p)[i] = __half##mode##_##c(x);                       \
  }
#define STORE_HALVES(s, space, name, suffix, mode, t, c, w, step)                  \
  void __##name##w##suffix##_##s##f16_##w##c(t##w x, size_t i, space half* p) {    \
    space ushort* h = (space ushort*)p + step * i;                                 \
    _Pragma("unroll") for (int k = 0; k < w; ++k) h[k] = __half##mode##_##c(x[k]); \
  }
#define STORES(suffix, mode, t, c)                                                                                 \
  SPACES(STORE_HALF, vstore_half, suffix, mode, t, c)                                                              \
  SPACES(STORE_HALF, vstorea_half, suffix, mode, t, c)                                                             \
  WIDE_STORES(suffix, mode, t, c, 2, 2) WIDE_STORES(suffix, mode, t, c, 3, 4) WIDE_STORES(suffix, mode, t, c, 4, 4) \
  WIDE_STORES(suffix, mode, t, c, 8, 8) WIDE_STORES(suffix, mode, t, c, 16, 16)
#define WIDE_STORES(suffix, mode, t, c, w, aligned)                   \
  SPACES(STORE_HALVES, vstore_half, suffix, mode, t, c, w, w)         \
  SPACES(STORE_HALVES, vstorea_half, suffix, mode, t, c, w, aligned)
#define ROUNDINGS(t, c)                                                                                 \
  STORES(, _rte, t, c) STORES(_rte, _rte, t, c) STORES(_rtz, _rtz, t, c) STORES(_rtp, _rtp, t, c)       \
  STORES(_rtn, _rtn, t, c)
FLOAT_TYPES(ROUNDINGS)
