// What the work-items of a group compute together. Each hands over its value, the first one computes in an array on its
// stack, whose address stands in the group's slot, and all fetch their results:
//
//     work_group_scan_inclusive_add        3 1 4 1   becomes   3 4 8 9
//     work_group_reduce_max                3 1 4 1   becomes   4 4 4 4
//
// On hosts a sub-group is the whole group.
#include "host/work_items.h"

enum Kind { inclusive, exclusive, reduce };

#define COLLECTIVE(name, t, code, first, combined)                                                       \
  static t name##_##code(t x, enum Kind kind) {                                                          \
    const size_t size = groupSize(), id = idInGroup();                                                   \
    if (!id) groupSlot()->address = __builtin_alloca(size * sizeof(t));                                  \
    barrier(1);                                                                                          \
    t volatile* const values = groupSlot()->address;                                                     \
    values[id] = x;                                                                                      \
    barrier(1);                                                                                          \
    if (!id) {                                                                                           \
      t a = first;                                                                                       \
      for (size_t i = 0; i < size; ++i) {                                                                \
        const t b = values[i];                                                                           \
        if (kind == exclusive) values[i] = a;                                                            \
        a = combined;                                                                                    \
        if (kind == inclusive) values[i] = a;                                                            \
      }                                                                                                  \
      if (kind == reduce) values[0] = a;                                                                 \
    }                                                                                                    \
    barrier(1);                                                                                          \
    const t result = values[kind == reduce ? 0 : id];                                                    \
    barrier(1);                                                                                          \
    return result;                                                                                       \
  }                                                                                                      \
  FUNCTIONS(work_group, name, t, code)                                                                   \
  FUNCTIONS(sub_group, name, t, code)
#define FUNCTIONS(group, name, t, code)                                                            \
  t __##group##_reduce_##name##_##code(t x) { return name##_##code(x, reduce); }                   \
  t __##group##_scan_inclusive_##name##_##code(t x) { return name##_##code(x, inclusive); }        \
  t __##group##_scan_exclusive_##name##_##code(t x) { return name##_##code(x, exclusive); }

// The item with these ids in the group gives its value to all.
#define BROADCAST(t, code, s)                                                              \
  static t broadcast_##code(t x, int isSource) {                                           \
    if (isSource) *(t LOCAL*)groupSlot() = x;                                              \
    barrier(1);                                                                            \
    const t result = *(t volatile LOCAL*)groupSlot();                                      \
    barrier(1);                                                                            \
    return result;                                                                         \
  }                                                                                        \
  t __work_group_broadcast_##code##_##s(t x, size_t a) { return broadcast_##code(x, get_local_id(0) == a); }   \
  t __work_group_broadcast_##code##_##s##_##s(t x, size_t a, size_t b) {                   \
    return broadcast_##code(x, get_local_id(0) == a && get_local_id(1) == b);              \
  }                                                                                        \
  t __work_group_broadcast_##code##_##s##_##s##_##s(t x, size_t a, size_t b, size_t c) {   \
    return broadcast_##code(x, get_local_id(0) == a && get_local_id(1) == b && get_local_id(2) == c); \
  }                                                                                        \
  t __sub_group_broadcast_##code(t x, uint id) { return broadcast_##code(x, idInGroup() == id); }
#if __SIZEOF_SIZE_T__ == 8
#define SIZE_CODE u64
#else
#define SIZE_CODE u32
#endif
#define EXPANDED(macro, ...) macro(__VA_ARGS__)

#define TYPE(t, code, least, most)                         \
  COLLECTIVE(add, t, code, 0, a + b)                       \
  COLLECTIVE(min, t, code, most, b < a ? b : a)            \
  COLLECTIVE(max, t, code, least, b > a ? b : a)           \
  EXPANDED(BROADCAST, t, code, SIZE_CODE)
TYPE(int, i32, -0x7fffffff - 1, 0x7fffffff)
TYPE(uint, u32, 0, ~0u)
TYPE(long long, i64, -0x7fffffffffffffffll - 1, 0x7fffffffffffffffll)
TYPE(ulong, u64, 0, ~0ull)
TYPE(float, f32, -__builtin_inff(), __builtin_inff())
TYPE(double, f64, -__builtin_inf(), __builtin_inf())

int work_group_all(int x) { return min_i32(x != 0, reduce); }
int work_group_any(int x) { return max_i32(x != 0, reduce); }
int sub_group_all(int x) { return work_group_all(x); }
int sub_group_any(int x) { return work_group_any(x); }

void __work_group_barrier_i32(uint flags) { barrier(flags); }
void __work_group_barrier_i32_i32(uint flags, int scope) { barrier(flags); }
void __sub_group_barrier_i32(uint flags) { barrier(flags); }
void __sub_group_barrier_i32_i32(uint flags, int scope) { barrier(flags); }

uint get_sub_group_size(void) { return groupSize(); }
uint get_max_sub_group_size(void) { return groupSize(); }
uint get_num_sub_groups(void) { return 1; }
uint get_enqueued_num_sub_groups(void) { return 1; }
uint get_sub_group_id(void) { return 0; }
uint get_sub_group_local_id(void) { return idInGroup(); }

void __atomic_work_item_fence(uint flags, int order, int scope) { __atomic_thread_fence(__ATOMIC_SEQ_CST); }
void atomic_work_item_fence(uint flags, int order, int scope) { __atomic_thread_fence(__ATOMIC_SEQ_CST); }  // from SPIR
