/*
 * Expands a trace format and its inserts like a message at the current token and writes the joined
 * pieces as one line to the debug output.
 */
#include "frontend/diagnostics/trace_line.h"

#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/message_text.h"

namespace fe {

void write_trace_line(const char* format, std::initializer_list<diag_insert> inserts) {
  std::string line;
  for (const message_piece& piece : expand_message(format, inserts, error_position)) line += piece.text;
  fprintf(diag.debug_output_file, "%s\n", line.c_str());
}

}  // namespace fe
