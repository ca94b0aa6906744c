// Files that can't be opened or written, told to the user.
#pragma once
#include "frontend/base/host_file.h"
#include "frontend/diagnostics/report.h"

namespace fe {

// `kind` is the message that names the kind of file: msg_file_source, msg_file_preprocessing_output ...
void report_file_error(int sev, message_id kind, const char* name, const file_open_status& status,
                       const source_position& at);

// Opening a file, or null. Failures are catastrophes, except those that `flags` names: they are the
// caller's business (file_open_status), but an invalid name is always reported.
inline constexpr int as_command_line_error = 16;         // in `flags`
inline constexpr int only_invalid_names = 15;
FILE* open_output_file_or_report(const char* name, bool binary, int flags, message_id kind);
FILE* open_source_file_or_report(const char* name, int flags, file_open_status& status);

[[noreturn]] void file_write_error(message_id kind, int error_number);
void close_output_file(FILE*& file, message_id kind);    // a catastrophe when something wasn't written

} // namespace fe
