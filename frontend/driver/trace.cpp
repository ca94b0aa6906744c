#include "frontend/driver/trace.h"

#include "frontend/diagnostics/diag_state.h"

namespace fe {

// First version: levels only.
void debug_enter(int32_t level, const char* name) {
  bool printed = trace.debug_level >= level;
  trace.debug_trace_stack.push_back({name, trace.debug_level, printed});
  if (printed) fprintf(diag.debug_output_file, "==> %s\n", name);
}

void debug_exit() {
  trace_state::entry entry = trace.debug_trace_stack.back();
  trace.debug_trace_stack.pop_back();
  if (entry.printed) fprintf(diag.debug_output_file, "<== %s\n", entry.name);
  trace.debug_level = entry.saved_level;
}

bool debug_flag_is_set(const char*) { return false; }

} // namespace fe
