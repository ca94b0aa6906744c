// What the library's functions in C know of the host. work_items.c defines it.
#pragma once

typedef unsigned char uchar;
typedef unsigned int uint;
typedef unsigned long long ulong;      // also for 32-bit hosts
typedef __SIZE_TYPE__ size_t;
#define GLOBAL __attribute__((address_space(1)))
#define LOCAL __attribute__((address_space(3)))
#define CONST __attribute__((const))

CONST size_t get_local_size(uint dimension);
CONST size_t get_local_id(uint dimension);
void barrier(uint flags);
CONST char LOCAL* __zor_get_local_mem_addr(size_t offset);

// What one work-item has for all others. Whether a program needs it is known when all of it is there: then
// ir_passes/group_slot.cpp defines these two.
CONST int __zor_group_slot(void);
CONST uint __zor_own_local_memory(void);
typedef union { void* address; uint number; char bytes[16]; } GroupSlot;
static inline GroupSlot LOCAL* groupSlot(void) { return (GroupSlot LOCAL*)__zor_get_local_mem_addr(__zor_group_slot()); }

static inline size_t groupSize(void) { return get_local_size(0) * get_local_size(1) * get_local_size(2); }
static inline size_t idInGroup(void) {
  return (get_local_id(2) * get_local_size(1) + get_local_id(1)) * get_local_size(0) + get_local_id(0);
}
