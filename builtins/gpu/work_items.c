// Work-items, barriers and fences on GPUs: the code generator knows the functions that begin with "__zoril_". The
// queries give all dimensions at once, with 0 behind the third.

typedef unsigned uint;
typedef __SIZE_TYPE__ size_t;
typedef uint uint4 __attribute__((ext_vector_type(4)));
#define CONST __attribute__((const))

#define QUERY(name, beyond)                                                           \
  CONST uint4 __zoril_##name##_int(void);                                             \
  CONST size_t name(uint d) {                                                         \
    const uint4 all = __zoril_##name##_int();                                         \
    return d == 0 ? all.x : d == 1 ? all.y : d == 2 ? all.z : beyond;                 \
  }
QUERY(get_global_size, 1)
QUERY(get_global_id, 0)
QUERY(get_local_size, 1)
QUERY(get_local_id, 0)
QUERY(get_num_groups, 1)
QUERY(get_group_id, 0)
QUERY(get_global_offset, 0)

CONST uint __zoril_get_work_dim_int(void);
CONST uint get_work_dim(void) { return __zoril_get_work_dim_int(); }

unsigned long __zoril_get_cycle_count(void);
unsigned long __zor_get_gpu_cycle_count(void) { return __zoril_get_cycle_count(); }

QUERY(get_region_size, 1)
QUERY(get_region_id, 0)
QUERY(get_region_local_id, 0)
QUERY(get_num_regions, 1)

enum { LOCAL = 1, GLOBAL = 2 };

void __zoril_barrier_local(void);
void __zoril_barrier_global(void);
void __zoril_barrier_global_local(void);
void barrier(uint flags) {
  if (flags == LOCAL) __zoril_barrier_local();
  else if (flags == GLOBAL) __zoril_barrier_global();
  else __zoril_barrier_global_local();
}

// A fence tells the memories by its name; its argument has no meaning.
#define FENCE(kind)                                                 \
  void __zoril_##kind##_local(uint);                                \
  void __zoril_##kind##_global(uint);                               \
  void __zoril_##kind##_global_local(uint);                         \
  void kind(uint flags) {                                           \
    if (flags == LOCAL) __zoril_##kind##_local(0);                  \
    else if (flags == GLOBAL) __zoril_##kind##_global(0);           \
    else __zoril_##kind##_global_local(0);                          \
  }
FENCE(mem_fence)
FENCE(read_mem_fence)
FENCE(write_mem_fence)

// All groups of a region wait for each other. The last one to come starts the next turn;
// region memory begins with zeros.
#define REGION __attribute__((address_space(4)))
static volatile uint REGION comeGroups, regionTurn;
uint __atomic_inc_ru32(volatile uint REGION* p);
CONST uint4 __zoril_get_region_num_groups_int(void);
void __zoril_mem_fence_region(uint);
void __zoril_barrier_region_local(void);
void region_barrier(int flags) {
  __zoril_barrier_region_local();
  if (!(get_local_id(0) | get_local_id(1) | get_local_id(2))) {
    const uint4 groups = __zoril_get_region_num_groups_int();
    const uint turn = regionTurn;
    if (__atomic_inc_ru32(&comeGroups) + 1 == groups.x * groups.y * groups.z) {
      comeGroups = 0;
      __zoril_mem_fence_region(0);
      regionTurn = turn + 1;
    } else {
      while (regionTurn == turn) {}
    }
  }
  __zoril_barrier_region_local();
}
