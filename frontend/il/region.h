// Memory of the front end: numbered regions, recorded general allocations.
//
// A region hands out memory by moving a pointer; nothing in it is freed alone, the region goes as a
// whole. A finished region gives the unused tail of its last block back, so a thousand small function
// bodies don't hold a thousand 64 KB blocks.
#pragma once
#include <memory>
#include <unordered_map>
#include <vector>
#include "frontend/fe.h"

namespace fe {

struct memory_block;

// Regions. All results are aligned to 8 bytes and not cleared.
int32_t new_memory_region();
void new_trans_unit_file_scope_region();                 // sets il.file_scope_region_number
void* alloc_in_region(int32_t region, size_t size);
void* alloc_in_region_or_general(int32_t region, size_t size); // region -1: general
void check_for_done_with_memory_region(int32_t region);  // gives back the unused tail
void free_memory_region(int32_t region);
void free_all_memory_regions();

// General allocations, freed at the end of the run at the latest.
void* alloc_general(size_t size);
void free_general(void* pointer, size_t size);
void* malloc_with_check(size_t size);                    // a catastrophe instead of null

// The region in which IL entries are allocated. The two switches store the region to go back to, 0 when
// nothing changed; switch_to_il_region(0) does nothing.
void switch_to_il_region(int32_t region);
void set_curr_il_region(int32_t region);
void switch_to_file_scope_il_region(int32_t& saved);
void switch_to_scope_il_region(int32_t depth, int32_t& saved);

// The function body whose memory a region is; null: none. One that still lies in a precompiled header is read now.
il_scope* body_in_region(int32_t region);
void read_all_bodies();

struct body_reader {                     // of a precompiled header (pch/)
  virtual ~body_reader() = default;
  virtual il_scope* read(uint32_t body) = 0;
};

void init_memory_management();           // regions 0 and 1, empty
void fini_memory_management();
void print_memory_management_table_use(uint32_t total_of_other_tables);

struct region_state {
  struct region {
    memory_block* blocks = nullptr;      // the first one is current
    il_scope* scope = nullptr;           // of a body that is read
    uint32_t size = 0;
    uint32_t unread_body = 0;            // what its reader calls it; 0: none
  };
  std::vector<region> table;             // by region number
  std::unique_ptr<body_reader> unread_bodies;
  memory_block* reusable_blocks_list = nullptr;
  std::unordered_map<void*, size_t> general;     // live general allocations
  uint32_t total_mem_used = 0;           // handed out by regions, rounding included
  uint32_t num_alignment_bytes_allocated = 0;
  uint32_t general_bytes = 0;
  struct { uint32_t count, bytes; } records[64] = {};        // by table_record (table_use.h)
  uint32_t system_bytes = 0, max_system_bytes = 0;

  region_state() = default;
  region_state(const region_state&) = delete;
  ~region_state();                       // gives everything back
};
extern thread_local region_state& regions;

} // namespace fe
