#include "frontend/lexer/pp_output.h"

#include <cerrno>

#include "frontend/diagnostics/file_errors.h"
#include "frontend/driver/command_line.h"
#include "frontend/driver/printable.h"
#include "frontend/il/source_file.h"
#include "frontend/lexer/input_stack.h"

namespace fe {
namespace {

constexpr uint32_t kMaxBlankLines = 5;

void put(const char* start, const char* end) {
  if (start == end) return;
  pp_output.buffer.append(start, end);
  pp_output.last = end[-1];
  if (pp_output.buffer.size() > 1 << 16) flush_preprocessed_text();
}

void put(const std::string& text) { put(text.data(), text.data() + text.size()); }

// Brings the output to the current line, so that a reader counts as we do.
void synchronize() {
  if (pp_output.last != '\n' || !opt.write_line_commands || pp_output.next_seq == lex.curr_seq_number) return;
  uint32_t gap = lex.curr_seq_number - pp_output.next_seq; // wraps when we are behind
  if (gap > kMaxBlankLines) return write_line_marker(false);
  pp_output.next_seq = lex.curr_seq_number;
  put(std::string(gap, '\n'));
}

// Two characters that could make one token of what are two.
bool would_join(char a, char b) {
  auto character_class = [](char c) {
    if (is_identifier_char(c) || c == '.') return 2;
    for (const char* p = " \t\v\f\n(),;?[]{}~"; *p; ++p)
      if (c == *p) return 1;
    return c == ':' && !is_cplusplus() ? 1 : 3;
  };
  int x = character_class(a), y = character_class(b);
  if (x == 1 || y == 1 || opt.no_token_separators_in_pp_output) return false;
  return x == y || ((b == '+' || b == '-') && (a == 'e' || a == 'E' || a == 'p' || a == 'P')) || (a == 'L' && (b == '"' || b == '\''));
}

} // namespace

void begin_output_line() {
  pp_output.copied = pp_output.is_open && !pp_output.on_hold && !scan.skipping_conditional_group ? scan.line_start : nullptr;
}

void end_output_line() {
  if (!pp_output.is_open || pp_output.on_hold || !scan.line_end) return;
  if (pp_output.copied) {
    synchronize();
    put(pp_output.copied, scan.line_end);
  } else if (pp_output.last == '\n') {
    return;
  }
  put("\n");
  pp_output.next_seq = lex.curr_seq_number + 1;
  pp_output.copied = nullptr;
}

void discard_output_line() { pp_output.copied = nullptr; }

void output_until(const char* p, bool to_line_end) {
  if (!pp_output.copied) return;
  if (pp_output.copied < p) {
    synchronize();
    put(pp_output.copied, p);
  }
  pp_output.copied = to_line_end ? scan.line_end : nullptr;
}

void resume_output(bool after_comment) {
  if (!pp_output.is_open || pp_output.on_hold || scan.skipping_conditional_group || scan.newline_is_token) return;
  pp_output.copied = scan.cursor;
  if (after_comment && pp_output.last != '\n' && pp_output.last != ' ') put(" ");
  else if (!after_comment && would_join(pp_output.last, *scan.cursor)) put(" ");
}

void resume_output_at(const char* p) {
  if (pp_output.is_open && !pp_output.on_hold) pp_output.copied = p;
}

void hold_output(bool hold) { pp_output.on_hold = hold; }

void output_token(const pp_token& t) {
  synchronize();
  char last = pp_output.last;
  if (t.blank_before ? last != ' ' && last != '\n' && last != '\t' : would_join(last, *t.start)) put(" ");
  put(t.start, t.end);
}

void write_preprocessed_text(const std::string& text) { put(text); }

void write_line_marker(bool file_changed) {
  if (!pp_output.is_open || !opt.write_line_commands || input_stack.files.empty()) return;
  if (pp_output.last != '\n') put("\n");
  uint32_t seq = file_changed ? scan.seq_number_last_read + 1 : lex.curr_seq_number;
  const char *file, *full_name;
  uint32_t line;
  bool at_end;
  conv_seq_to_file_and_line(seq, file, full_name, line, at_end);
  pp_output.next_seq = seq;
  put(std::string(opt.old_line_commands ? "# " : "#line ") + std::to_string(line) + " \"" +
      printable_string(file ? file : input_stack.top().full_name, escape_unprintable | escape_quotes) + "\"\n");
}

void flush_preprocessed_text() {
  std::string& buffer = pp_output.buffer;
  if (buffer.empty()) return;
  errno = 0;
  if (fwrite(buffer.data(), 1, buffer.size(), command_line.pp_output_file) != buffer.size())
    file_write_error(msg_preprocessing_output, errno);
  buffer.clear();
}

void note_dependency(const char* file_name) {
  if (!opt.list_dependencies) return;
  put(derive_file_name(opt.primary_source_file_name, ".obj") + ": " + file_name + "\n");
}

} // namespace fe
