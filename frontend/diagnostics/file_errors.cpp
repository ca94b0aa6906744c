/*
 * Opens and closes files for the front end and turns failures into diagnostics. The open functions
 * pass the result of the host layer through check_open, which decides from the caller's flags
 * whether the failure is reported or left to the caller. Closing goes through file_write_error,
 * which does not return.
 */
#include "frontend/diagnostics/file_errors.h"

#include <cstring>
#include <utility>

namespace fe {

void report_file_error(int sev, message_id kind, const char* name, const file_open_status& status,
                       const source_position& at) {
  // Later tests overwrite earlier ones, so with several bits set the invalid name wins over the
  // directory, and that over the system's own reason.
  const char* reason = nullptr;
  if (status.problems & file_open_status::other_error) reason = strerror(status.error_number);
  if (status.problems & file_open_status::not_regular) reason = message_text(msg_not_a_regular_file);
  if (status.problems & file_open_status::directory) reason = message_text(msg_is_a_directory);
  if (status.problems & file_open_status::invalid_name) reason = message_text(msg_bad_file_name);
  source_position position = sev == sev_command_line ? command_line_position : at;
  if (reason) report(sev, msg_cannot_open_file_reason, &position, rm_complete, {message_text(kind), name, reason});
  else report(sev, msg_cannot_open_file, &position, rm_complete, {message_text(kind), name});
}

static FILE* check_open(FILE* file, const char* name, int flags, message_id kind, const file_open_status& status) {
  // ~flags drops the problems that the caller handles itself, and invalid_name is put back into
  // the mask even if the flags contain it.
  if (!file && (status.problems & (~flags | file_open_status::invalid_name)))
    report_file_error(flags & as_command_line_error ? sev_command_line : sev_catastrophe, kind, name, status,
                      error_position);
  return file;
}

FILE* open_output_file_or_report(const char* name, bool binary, int flags, message_id kind) {
  file_open_status status;
  FILE* file = open_output_file(name, binary, status);
  return check_open(file, name, flags, kind, status);
}

FILE* open_source_file_or_report(const char* name, int flags, file_open_status& status) {
  FILE* file = open_source_file(name, status);
  return check_open(file, name, flags, msg_file_source, status);
}

void file_write_error(message_id kind, int error_number) {
  // With 0 there is no system reason to show. The function is noreturn and relies on
  // catastrophe_here not coming back.
  if (error_number == 0) catastrophe_here(msg_cannot_write_file, message_text(kind));
  catastrophe_here(msg_cannot_write_file_reason, message_text(kind), strerror(error_number));
}

void close_output_file(FILE*& holder, message_id kind) {
  // The holder is emptied before the close, so whatever runs during a catastrophe no longer finds
  // this file in it.
  FILE* file = std::exchange(holder, nullptr);
  int error_number;
  if (file && close_file_with_status(file, error_number)) file_write_error(kind, error_number);
}

} // namespace fe
