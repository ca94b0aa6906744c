#include "frontend/base/exit.h"

#include <string>

#include "frontend/base/printable.h"
#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"

namespace fe {

void exit_front_end(int severity) {
  if (severity == sev_catastrophe || severity == sev_command_line)
    fprintf(diag.error_output_file, "Compilation terminated.\n");
  if (severity == sev_internal) fprintf(diag.error_output_file, "Compilation aborted.\n");
  throw front_end_exit{severity <= sev_warning ? 0 : severity == sev_error ? 2 : 4};
}

void exit_front_end_with_summary(int severity) {
  write_error_summary();
  exit_front_end(severity);
}

static std::string counted(uint32_t count, message_id one, message_id many) {
  return std::to_string(count) + " " + message_text(count == 1 ? one : many);
}

void write_error_summary() {
  if (!diag.error_count && !diag.catastrophe_count) return;
  std::string line;
  if (diag.error_count) line += counted(diag.error_count, msg_summary_error, msg_summary_errors);
  if (diag.error_count && diag.catastrophe_count) line += std::string(" ") + message_text(msg_summary_and) + " ";
  if (diag.catastrophe_count)
    line += counted(diag.catastrophe_count, msg_summary_catastrophic_error, msg_summary_catastrophic_errors);
  line += " ";
  const char* file = opt.primary_source_file_name;
  if (file && *file && std::string(file) != "-") {
    std::string place = message_text(msg_summary_in_compilation_of);
    line += place.replace(place.find("%sq"), 3, '"' + printable_string(file) + '"');
  } else {
    line += message_text(msg_summary_in_this_compilation);
  }
  fprintf(diag.error_output_file, "%s\n", line.c_str());
}

} // namespace fe
