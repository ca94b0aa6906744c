// The limit of nesting. Whoever calls himself as deeply as the source is nested begins with
//
//     nesting_level guard;
//
// and a program that would need too much of the caller's stack ends with a message: "program too large or
// complicated to compile". Brackets, blocks, structures and types may all nest in one another, so it's the stack that
// counts, not the levels.
#pragma once
#include "frontend/diagnostics/report.h"

namespace fe {

struct nesting_state { const char* stack_start = nullptr; };           // of a run
extern thread_local nesting_state& nesting;

class nesting_level {
 public:
  nesting_level() {
    const char* here = static_cast<const char*>(__builtin_frame_address(0));
    if (nesting.stack_start - here > kStackBytes) catastrophe_here(msg_program_too_complicated);
  }

 private:
#ifdef __SANITIZE_ADDRESS__
  static constexpr ptrdiff_t kStackBytes = 5 << 20;        // its frames are much larger, and so is the stack
#else
  static constexpr ptrdiff_t kStackBytes = 1 << 20;        // of 2 MB that a thread has at least
#endif
};

} // namespace fe
