// State of the diagnostics of a run.
#pragma once
#include <cstdio>
#include "frontend/diagnostics/report.h"

namespace fe {

struct diag_state {
  source_position error_position{};    // of the current token; reached as fe::error_position
  FILE* error_output_file = stderr;
  FILE* debug_output_file = stderr;
  int min_reported_severity = sev_warning;
  uint32_t error_limit = 100;
  uint32_t context_limit = 10;
  int strict_mode_severity = sev_warning;                // of strict-mode violations
  int strict_mode_discretionary_severity = sev_warning;
  int anachronism_severity = sev_error;
  int last_diagnostic_severity = 0;
  uint32_t remark_count = 0, warning_count = 0, error_count = 0, catastrophe_count = 0;
};

} // namespace fe
