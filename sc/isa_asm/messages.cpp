// What the toolkit reports: to the standard error stream, with a code, and with the place in the source if it has one.
//
//     *E,DIVZER (loop.tk4:12): integer division by zero
#include <stdarg.h>

#include <cstdio>

#include "sc/isa_asm/language.h"

namespace sc {

namespace {

void Report(const tk4_language& tk, char severity, const char* code, const char* format, va_list arguments) {
  const auto& source = tk.source;
  // What the program has printed so far comes out before the message when both streams go to one
  // place.
  fflush(stdout);
  fputs(tk.messagePrefix.c_str(), stderr);
  if (source.reading) {
    // While a source is read its lines count from 0, hence the + 1. The places noted for nodes
    // have it already, from tk4_note_position.
    fprintf(stderr, "*%c,%s (%s:%u): ", severity, code, source.file.c_str(), source.line + 1);
  } else if (source.current >= 0 && size_t(source.current) < source.places.size()) {
    const auto& [file, line] = source.places[source.current];
    fprintf(stderr, "*%c,%s (%s:%u): ", severity, code, source.files[file].c_str(), line);
  } else {
    fprintf(stderr, "*%c,%s: ", severity, code);
  }
  vfprintf(stderr, format, arguments);
  fputc('\n', stderr);
}

// Reports without throwing, for use where an exception must not leave. The attribute counts
// parameters from 1: the format is the third.
__attribute__((format(printf, 3, 4))) void ReportError(const tk4_language& tk, const char* code, const char* format,
                                                       ...) {
  va_list arguments;
  va_start(arguments, format);
  Report(tk, 'E', code, format, arguments);
  va_end(arguments);
}

bool ReportWarnings(const tk4_language& tk) {
  if (!tk.warningsAreErrors || !tk.warnings) return false;
  ReportError(tk, "WERROR", "%u warning%s encountered - treating warnings as errors.\n", tk.warnings,
              tk.warnings == 1 ? "" : "s");
  return true;
}

}  // namespace

// Doesn't return: the exception ends the run and is caught in Enter, which prints nothing more for
// it. Callers rely on this and go on without a check of their own.
void tk4_error(tk4_language& tk, const char* code, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Report(tk, 'E', code, format, arguments);
  va_end(arguments);
  throw tk4_failure();
}

void tk4_internal_error(tk4_language& tk, const char* code) { tk4_error(tk, code, "internal error"); }

void tk4_warning(tk4_language& tk, const char* code, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Report(tk, 'W', code, format, arguments);
  va_end(arguments);
  ++tk.warnings;
}

void tk4_check_warnings(tk4_language& tk) {
  if (ReportWarnings(tk)) throw tk4_failure();
}

// Nodes of one line share a position.
int32_t tk4_note_position(tk4_language& tk) {
  // Outside of reading, a new node takes the position that is current, or -1 if there is none.
  // While reading, only the last entry is compared: nodes made in files A, B and A again give
  // three file entries, and earlier indices stay valid.
  auto& source = tk.source;
  if (!source.reading) return source.current;
  if (source.files.empty() || source.files.back() != source.file) source.files.push_back(source.file);
  const std::pair<uint32_t, uint32_t> place(source.files.size() - 1, source.line + 1);
  if (source.places.empty() || source.places.back() != place) source.places.push_back(place);
  return int32_t(source.places.size() - 1);
}

void tk4_close_language::operator()(tk4_language* tk) const {
  // With no source and no current node, the message has no place. It is ReportWarnings and not
  // tk4_check_warnings, because an exception would skip the delete.
  tk->source.reading = false;
  tk->source.current = -1;
  ReportWarnings(*tk);
  delete tk;
}

}  // namespace sc
