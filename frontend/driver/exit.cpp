#include "frontend/driver/exit.h"

#include "frontend/diagnostics/diag_state.h"

namespace fe {

void exit_front_end(int severity) {
  if (severity == sev_catastrophe || severity == sev_command_line) fprintf(diag.error_output_file, "Compilation terminated.\n");
  if (severity == sev_internal) fprintf(diag.error_output_file, "Compilation aborted.\n");
  throw front_end_exit{severity <= sev_warning ? 0 : severity == sev_error ? 2 : 4};
}

} // namespace fe
