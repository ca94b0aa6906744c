// The trace for the front end's own developers: functions announce entry and exit, nested, and named
// flags switch dumps on. The options db_ocl and db_ocl_name drive it:
//
//     --db_ocl=3                                  everything up to level 3
//     --db_ocl=get_token,pp_directive+=2!,-tokens 2 levels more inside these two, whose entry and exit are
//                                                 not announced; and the flag "tokens"
//     --db_ocl=#tokens                            the flag off again
//
// A traced function begins with
//
//     traced t(4, "scan_expr");
//
// and prints more with `if (trace.debug_level >= 5) fprintf(diag.debug_output_file, ...)`.
#pragma once
#include <cstdint>
#include <string>
#include <vector>
#include "frontend/fe.h"

namespace fe {

struct debug_request {
  enum action_kind : int { set_level = 1, raise_level, lower_level, flag, entity_name } action;
  std::string name;
  int32_t level;                       // of the first three
  bool quiet;                          // don't print entry and exit
};

struct trace_state {
  int32_t debug_level = 0;
  bool debug_tracing = false;          // anything was requested
  std::vector<debug_request> debug_requests;             // the newest last; it counts first
  struct entry { const char* name; int32_t saved_level; bool printed; };
  std::vector<entry> debug_trace_stack;
};
extern thread_local trace_state& trace;

void debug_enter(int32_t level, const char* name);
void debug_exit();

class traced {
 public:
  traced(int32_t level, const char* name) : on_(trace.debug_tracing) { if (on_) debug_enter(level, name); }
  ~traced() { if (on_) debug_exit(); }
  traced(const traced&) = delete;

 private:
  bool on_;
};

bool debug_flag_is_set(const char* name);
// Is the flag on, or the level reached? Without a level only the flag counts.
inline bool is_traced(const char* flag, int32_t level = INT32_MAX) {
  return trace.debug_tracing && (trace.debug_level >= level || debug_flag_is_set(flag));
}
bool debug_entity_requested(const void* entity, uint8_t entity_kind);
bool debug_flag_is_set_for_entity(const char* flag, const void* entity, uint8_t entity_kind);
bool debug_flag_is_set_for_symbol(const char* flag, const symbol* s);
void add_debug_entity_request(const char* name);
bool proc_debug_option(const char* text);                // true: a syntax error; what came before it counts

} // namespace fe
