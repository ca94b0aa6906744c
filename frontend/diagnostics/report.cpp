// First version: number and text, without inserts, source line, filters or limits.
#include "frontend/diagnostics/report.h"

#include <cstring>
#include <string>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/driver/exit.h"
#include "frontend/lexer/macro.h"

namespace fe {

const char* message_text(message_id m) {
  switch (m) {
#define FE_MESSAGE(number, name, tag, text) case number: return text;
#include "frontend/diagnostics/messages.def"
#undef FE_MESSAGE
  }
  return "";
}

bool message_has_inserts(message_id m) {
  for (const char* p = message_text(m); (p = strchr(p, '%')); p += 2)
    if (p[1] != '%') return true;
  return false;
}

bool diag_would_be_error(message_id, int sev) { return sev >= sev_soft_error; }

void report(int sev, message_id m, const source_position*, int mode, std::initializer_list<diag_insert> inserts) {
  static constexpr const char* kWords[] = {"", "", "", "Remark", "Warning", "Error", "Error", "Catastrophic error", "Command-line error", "Internal error"};
  FILE* out = diag.error_output_file;
  if (mode != rm_supplement && mode != rm_end) {
    diag.last_diagnostic_severity = sev;
    if (sev < diag.min_reported_severity) return;
    if (macros.command_line_text) command_line_error_text(msg_invalid_macro_definition_995, macros.command_line_text);
    (sev >= sev_catastrophe ? diag.catastrophe_count : sev >= sev_soft_error ? diag.error_count
     : sev == sev_warning ? diag.warning_count : diag.remark_count) += 1;
    fprintf(out, "%s: ", kWords[sev]);
  }
  if (mode == rm_supplement) fprintf(out, "%12s", "");
  if (mode != rm_end) {
    auto insert = inserts.begin();
    for (const char* p = message_text(m); *p; ++p) {
      if (p[0] != '%' || p[1] != 's' || insert == inserts.end()) {
        fputc(*p, out);
        continue;
      }
      const char* quote = p[2] == 'q' ? "\"" : "";
      fprintf(out, "%s%s%s", quote, static_cast<const char*>(insert++->value), quote);
      p += 1 + (p[2] == 'q');
      if (p[1] >= '1' && p[1] <= '3') ++p;
    }
    fputc('\n', out);
  }
  if (mode != rm_complete && mode != rm_end) return;
  fputc('\n', out);
  if (diag.last_diagnostic_severity >= sev_catastrophe) exit_front_end_with_summary(diag.last_diagnostic_severity);
}

static void write_command_line_message(message_id m, const char* text, int sev) {
  error_position = command_line_position;
  (sev == sev_warning ? diag.warning_count : diag.catastrophe_count) += 1;
  std::string message = *message_text(m) ? message_text(m) : std::to_string(m);
  fprintf(diag.error_output_file, "%s: %s%s\n\n", sev == sev_warning ? "Warning" : "Command-line error", message.c_str(), text);
  if (sev == sev_command_line) exit_front_end_with_summary(sev);
}

void command_line_error_text(message_id m, const char* text) {
  write_command_line_message(m, text, sev_command_line);
  unreachable_after_fatal();
}

void command_line_error(message_id m) { command_line_error_text(m, ""); }

void command_line_warning_text(message_id m, const char* text) { write_command_line_message(m, text, sev_warning); }

void unreachable_after_fatal() { exit_front_end(sev_catastrophe); }

void not_supported(const char* what) { error_here_str(msg_not_supported, what); }

void internal_error(const char* what) {
  fprintf(diag.error_output_file, "internal error: %s\n", what);
  exit_front_end(sev_internal);
}

} // namespace fe
