// Leaving a run early: an exception that only the run's guard catches, so that everything on the way out
// is destroyed.
#pragma once

namespace fe {

struct front_end_exit {
  int code;                            // 0 fine, 2 errors, 4 ended early
};

// By the worst severity met: says why the run ends when it ends early, and throws front_end_exit.
[[noreturn]] void exit_front_end(int severity);
[[noreturn]] void exit_front_end_with_summary(int severity);
void write_error_summary();            // "2 errors detected in the compilation of "k.cl"."; nothing without errors

} // namespace fe
