// The largest alignment that members of a class get: #pragma pack.
#pragma once
#include <vector>
#include "frontend/fe.h"

namespace fe {

struct pack_state {                    // of a translation unit
  struct entry { const symbol_header* name; uint8_t alignment; };
  uint8_t alignment = 0;               // bytes; 0: none set
  std::vector<entry> stack;            // push and pop
};
extern thread_local pack_state& packing;

bool is_valid_pack_alignment(int64_t value);             // a power of two up to 128
uint8_t effective_pack_alignment();                      // set by a pragma or on the command line; 0: natural alignment

// Around the members of a class and the body of a function: a pragma in there ends with them.
class local_packing {
 public:
  explicit local_packing(uint8_t alignment);
  ~local_packing();

 private:
  pack_state saved_;
};

} // namespace fe
