// First version: number and text, without inserts, source line, filters or limits.
#include "frontend/diagnostics/report.h"

#include <cstring>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/driver/exit.h"

namespace fe {

static const char* message_text(message_id m) {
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
  if (mode > rm_first_line) return;
  if (sev >= sev_soft_error) ++diag.error_count;
  fprintf(diag.error_output_file, "%d: %s", m, message_text(m));
  for (const diag_insert& insert : inserts)
    if (insert.kind == diag_insert::string) fprintf(diag.error_output_file, " [%s]", static_cast<const char*>(insert.value));
  fputc('\n', diag.error_output_file);
  if (sev >= sev_catastrophe) exit_front_end(sev);
}

void unreachable_after_fatal() { exit_front_end(sev_catastrophe); }

void not_supported(const char* what) { error_here_str(msg_not_supported, what); }

void internal_error(const char* what) {
  fprintf(diag.error_output_file, "internal error: %s\n", what);
  exit_front_end(sev_internal);
}

} // namespace fe
