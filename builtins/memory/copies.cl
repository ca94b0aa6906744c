// Copies that a whole work-group makes: each work-item takes every n-th element, and waiting for the copy is a barrier.
#include "opencl/memory.h"

CONST size_t get_local_id(uint dimension);
CONST size_t get_local_size(uint dimension);
void barrier(uint flags);

INLINE size_t groupSize(void) { return get_local_size(0) * get_local_size(1) * get_local_size(2); }
INLINE size_t indexInGroup(void) {
  return (get_local_id(2) * get_local_size(1) + get_local_id(1)) * get_local_size(0) + get_local_id(0);
}

// Element by element, `step` elements apart in the memory that is farther away: first global, then region memory. Only an
// element's size counts.
#define REGION __attribute__((address_space(4)))
#define COPY_BETWEEN(near, NEAR, far, FAR, size, t)                                          \
  void __copy_##near##size(NEAR t* to, const FAR t* from, size_t count, size_t step) {       \
    for (size_t i = indexInGroup(); i < count; i += groupSize()) to[i] = from[i * step];     \
  }                                                                                          \
  void __copy_##far##size(FAR t* to, const NEAR t* from, size_t count, size_t step) {        \
    for (size_t i = indexInGroup(); i < count; i += groupSize()) to[i * step] = from[i];     \
  }
#define COPY(size, t)                              \
  COPY_BETWEEN(l, __local, g, __global, size, t)   \
  COPY_BETWEEN(rg, REGION, gr, __global, size, t)  \
  COPY_BETWEEN(lr, __local, rl, REGION, size, t)
COPY(1, uchar) COPY(2, ushort) COPY(4, uint) COPY(8, ulong)
COPY(16, ulong2) COPY(32, ulong4) COPY(64, ulong8) COPY(128, ulong16)

#define COPIES_TO(name, TO, FROM, t, c, w, size)                                                                    \
  event_t __async_work_group_copy_##name##w##c(TO t##w* to, const FROM t##w* from, size_t n, event_t e) {           \
    return __copy_##name##size((TO void*)to, (const FROM void*)from, n, 1), e;                                      \
  }                                                                                                                 \
  event_t __async_work_group_strided_copy_##name##w##c(TO t##w* to, const FROM t##w* from, size_t n, size_t step,   \
                                                       event_t e) {                                                 \
    return __copy_##name##size((TO void*)to, (const FROM void*)from, n, step), e;                                   \
  }
#define COPIES(t, c, w, size)                      \
  COPIES_TO(l, __local, __global, t, c, w, size)   \
  COPIES_TO(g, __global, __local, t, c, w, size)   \
  COPIES_TO(rg, REGION, __global, t, c, w, size)   \
  COPIES_TO(gr, __global, REGION, t, c, w, size)   \
  COPIES_TO(lr, __local, REGION, t, c, w, size)    \
  COPIES_TO(rl, REGION, __local, t, c, w, size)    \
  void __prefetch_g##w##c(const __global t##w* p, size_t n) {}
#define ALL_COPIES(t, c, s1, s2, s4, s8, s16)                                                         \
  COPIES(t, c, , s1) COPIES(t, c, 2, s2) COPIES(t, c, 3, s4) COPIES(t, c, 4, s4) COPIES(t, c, 8, s8)  \
  COPIES(t, c, 16, s16)
ALL_COPIES(char, i8, 1, 2, 4, 8, 16)
ALL_COPIES(uchar, u8, 1, 2, 4, 8, 16)
ALL_COPIES(short, i16, 2, 4, 8, 16, 32)
ALL_COPIES(ushort, u16, 2, 4, 8, 16, 32)
ALL_COPIES(int, i32, 4, 8, 16, 32, 64)
ALL_COPIES(uint, u32, 4, 8, 16, 32, 64)
ALL_COPIES(long, i64, 8, 16, 32, 64, 128)
ALL_COPIES(ulong, u64, 8, 16, 32, 64, 128)
ALL_COPIES(float, f32, 4, 8, 16, 32, 64)
ALL_COPIES(double, f64, 8, 16, 32, 64, 128)

void wait_group_events(int count, event_t* events) { barrier(3); }  // for local and global memory
