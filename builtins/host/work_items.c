// Work-items, barriers, local memory and printf on the host's processor: whoever runs a kernel answers.
//
// `___zor_host` is a program's one open end. A host finds the variable by its name and stores the address of
// its record there; include/vtc.h describes both.

#include "host/work_items.h"

// VtcWorkItem and VtcHost, for code of either word size.
typedef struct {
  size_t dimensions;
  size_t globalSize[3], localSize[3], groupCount[3], globalOffset[3], groupId[3], localId[3], globalId[3];
} WorkItem;

typedef struct {
  size_t structSize;
  const WorkItem* (*workItem)(void);
  void (*barrier)(uint flags);
  char LOCAL* (*localMemory)(void);
  void* printf;
} Host;

const Host* ___zor_host = 0;

CONST uint get_work_dim(void) { return ___zor_host->workItem()->dimensions; }

#define QUERY(name, field, beyond) \
  CONST size_t name(uint d) { return d < 3 ? ___zor_host->workItem()->field[d] : beyond; }
QUERY(get_global_size, globalSize, 1)
QUERY(get_global_id, globalId, 0)
QUERY(get_local_size, localSize, 1)
QUERY(get_local_id, localId, 0)
QUERY(get_num_groups, groupCount, 1)
QUERY(get_group_id, groupId, 0)
QUERY(get_global_offset, globalOffset, 0)

// The last group may be smaller than the others.
CONST size_t get_enqueued_local_size(uint d) {
  const WorkItem* w = ___zor_host->workItem();
  return d > 2 ? 1 : !w->groupId[d] ? w->localSize[d] : (w->globalId[d] - w->globalOffset[d] - w->localId[d]) / w->groupId[d];
}
CONST size_t get_global_linear_id(void) {
  const WorkItem* w = ___zor_host->workItem();
  size_t id = 0;
  for (int d = 2; d >= 0; --d) id = id * w->globalSize[d] + w->globalId[d] - w->globalOffset[d];
  return id;
}
CONST size_t get_local_linear_id(void) { return idInGroup(); }

void __zor_barrier(uint flags) { ___zor_host->barrier(flags); }

// Kernels whose work-items wait are known by their calls of this function: whatever waits calls it.
__attribute__((noinline)) void barrier(uint flags) { __zor_barrier(flags); }

CONST char LOCAL* __zor_get_local_mem_addr(size_t offset) {
  return ___zor_host->localMemory() + __zor_own_local_memory() + offset;
}

// A region is one group: its memory lies among the group's, and whoever waits for it waits for the group.
#define REGION __attribute__((address_space(4)))
CONST char REGION* __zor_get_region_mem_addr(size_t offset) {
  return (char REGION*)(char*)__zor_get_local_mem_addr(offset);
}
CONST size_t get_region_size(uint d) { return get_local_size(d); }
CONST size_t get_region_id(uint d) { return get_group_id(d); }
CONST size_t get_region_local_id(uint d) { return get_local_id(d); }
CONST size_t get_num_regions(uint d) { return get_num_groups(d); }
void region_barrier(int flags) { barrier(flags); }

CONST void* __zor_get_builtin_fptr(int function) { return function == 0 ? ___zor_host->printf : 0; }

// The processor keeps the order of loads and of stores; only the compiler must.
#define FENCE(name, order) \
  void name(uint flags) { __atomic_thread_fence(order); }
FENCE(mem_fence, __ATOMIC_ACQ_REL)
FENCE(read_mem_fence, __ATOMIC_ACQUIRE)
FENCE(write_mem_fence, __ATOMIC_RELEASE)

// Stops in the debugger.
void debug_break(void) { __builtin_debugtrap(); }
