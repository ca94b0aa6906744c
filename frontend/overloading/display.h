// What overload resolution tells its developers, with --db_ocl=4 or --db_ocl=-overload. An argument may need a conversion,
// and that is one function of several, too. So lines begin with how many resolutions are open:
//
//     [1] Entering select_overloaded_function with length, at line 7
//     [2] Entering conversion_to_class_possible, dest_type = "Meter"
#pragma once
#include "frontend/diagnostics/trace_line.h"
#include "frontend/overloading/overload.h"
#include "frontend/overloading/state.h"

namespace fe {

class traced_resolution {              // one that is open
 public:
  explicit traced_resolution(const char* function) : traced_(4, function) { ++overloading.nesting_depth; }
  ~traced_resolution() { --overloading.nesting_depth; }
  traced_resolution(const traced_resolution&) = delete;

 private:
  traced traced_;
};

inline bool traces_overloads() { return is_traced("overload", 4); }

void write_overload_trace(const char* format, std::initializer_list<diag_insert> inserts);

template <class... Inserts> void trace_overload(const char* format, const Inserts&... inserts) {
  if (traces_overloads()) write_overload_trace(format, {diag_insert(inserts)...});
}

const char* match_level_name(match_level level);
void trace_candidate(const char* what, const candidate_function& candidate);
void trace_candidates(const char* what, const std::vector<candidate_function>& candidates);

}  // namespace fe
