/*
 * Produces the preprocessed text and the raw listing. Source text is copied in stretches:
 * pp_output.copied marks where the part of the line not yet written begins, and is null while
 * nothing is to be copied. A line is opened by begin_output_line(), interrupted by output_until(),
 * continued by resume_output() and closed by end_output_line(); output_token() fills in what
 * macros expand to. The last two characters written decide where blanks and newlines are needed,
 * and next_seq, compared with the lexer's line number, decides when the output must catch up.
 */
#include "frontend/lexer/pp_output.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "frontend/base/job.h"
#include "frontend/base/printable.h"
#include "frontend/base/settings.h"
#include "frontend/diagnostics/file_errors.h"
#include "frontend/il/source_file.h"
#include "frontend/lexer/input_stack.h"

namespace fe {
namespace {

// A gap of up to this many lines is filled with newlines; a longer one gets a line marker.
constexpr uint32_t kMaxBlankLines = 5;

void write(const char* start, const char* end) {
  pp_output.buffer.append(start, end);
  if (pp_output.buffer.size() > 1 << 16) flush_preprocessed_text();
}

// Keeps the last two characters for would_join(). After "e", writing "+" moves the "e" to
// before_last. They are tracked even if no text is written, because the blanks they call for also
// go to the listing.
void put(const char* start, const char* end) {
  if (start == end) return;
  pp_output.before_last = end - start > 1 ? end[-2] : pp_output.last;
  pp_output.last = end[-1];
  if (opt.write_preprocessed_text) write(start, end);
}

void put(const std::string& text) { put(text.data(), text.data() + text.size()); }

// Text of the current line, no matter which line the output is at.
void put_text(const char* start, const char* end) {
  put(start, end);
  if (pp_output.lists) pp_output.expanded.append(start, end);
}

void put_blank() {
  static constexpr char blank = ' ';
  put_text(&blank, &blank + 1);
}

// Brings the output to the current line, so that a reader counts as we do.
void synchronize() {
  // In the middle of a line nothing can be inserted, so the output waits for the next line start.
  if (pp_output.last != '\n' || !opt.write_line_commands || pp_output.next_seq == lex.curr_seq_number) return;
  uint32_t gap = lex.curr_seq_number - pp_output.next_seq; // wraps when we are behind
  if (gap > kMaxBlankLines) return write_line_marker(false);
  pp_output.next_seq = lex.curr_seq_number;
  put(std::string(gap, '\n'));
}

// Would what follows make one token with what was written?
bool would_join(char next) {
  // Class 2 makes up names and numbers, 1 never joins with anything, 3 is the other operator
  // characters. Two of the same class count as joining, so "+" and "-" get a blank although no
  // token needs it.
  auto character_class = [](char c) {
    if (is_identifier_char(c) || c == '.') return 2;
    for (const char* p = " \t\v\f\n(),;?[]{}~"; *p; ++p)
      if (c == *p) return 1;
    return c == ':' && !is_cplusplus() && !opt.alternative_tokens ? 1 : 3;       // else "<:" is "["
  };
  auto is_sign = [](char c) { return c == '+' || c == '-'; };
  auto is_exponent = [](char c) { return c == 'e' || c == 'E' || c == 'p' || c == 'P'; };
  char last = pp_output.last;
  int x = character_class(last), y = character_class(next);
  if (x == 1 || y == 1 || opt.no_token_separators_in_pp_output) return false;
  if (x == y) return true;
  if (is_sign(next) && is_exponent(last)) return true;                                   // 1e and +
  if (y == 2 && is_sign(last) && is_exponent(pp_output.before_last)) return true;        // 1e+ and 5
  // L in front of a quote would turn a plain literal into a wide one.
  const bool is_prefix = last == 'L' || (opt.uliterals && (last == 'u' || last == 'U'));
  return is_prefix && (next == '"' || next == '\'');
}

} // namespace

void begin_output_line(const char* file_line, const char* file_line_end) {
  if (pp_output.lists) {
    pp_output.listed_line = file_line;
    pp_output.listed_line_end = file_line_end;
    pp_output.listed_kind = scan.skipping_conditional_group ? 'S' : 'N';
  }
  // Null keeps the line out of the output: nothing is open, an invocation is held, or the group is
  // skipped.
  pp_output.copied =
      pp_output.is_open && !pp_output.on_hold && !scan.skipping_conditional_group ? scan.line_start : nullptr;
}

void end_output_line() {
  if (!pp_output.is_open || !scan.line_end) return;
  // Remembered because copied is cleared below. A pointer at the line's end counts as text too, so
  // the newline still comes.
  bool had_text = pp_output.copied;
  if (had_text) {
    synchronize();
    put_text(pp_output.copied, scan.line_end);
    pp_output.copied = nullptr;
  }
  if (pp_output.lists) end_listed_line();
  // A line that wrote nothing adds no newline; synchronize() makes up for it once text follows.
  if (pp_output.on_hold || (!had_text && pp_output.last == '\n')) return;
  put("\n");
  ++pp_output.next_seq;                                   // however many lines became this one
}

void discard_output_line() {
  // The cursor stands right behind the "#" or "%:", so this steps back over one or two characters.
  const char* hash = scan.cursor - (scan.cursor[-1] == '#' ? 1 : 2);  // or "%:"
  // Only blanks and comments can precede the "#", so anything but a blank or tab means a comment
  // worth keeping.
  bool has_comment = opt.comments && pp_output.copied &&
                     std::any_of(pp_output.copied, hash, [](char c) { return c != ' ' && c != '\t'; });
  if (has_comment) output_until(hash, false);  // it may have begun in a line that is written
  pp_output.copied = nullptr;
  pp_output.shows_directive = false;
}

void output_directive() {
  // Lets resume_output() go on inside the directive, where it would otherwise return.
  pp_output.shows_directive = true;
  resume_output_at(scan.line_start);
}

void output_until(const char* p, bool to_line_end) {
  if (!pp_output.copied) return;
  if (pp_output.copied < p) {
    synchronize();
    put_text(pp_output.copied, p);
  }
  // At the line's end there is nothing left to copy, but end_output_line() still sees a line with
  // text and ends it.
  pp_output.copied = to_line_end ? scan.line_end : nullptr;
}

void resume_output(bool after_comment) {
  if (!pp_output.is_open || pp_output.on_hold || scan.skipping_conditional_group) return;
  if (scan.newline_is_token && !pp_output.shows_directive) return;
  pp_output.copied = scan.cursor;
  // A comment counts as one blank, unless a blank or newline was just written. Without a comment,
  // a blank is added only where tokens would join.
  if (after_comment && pp_output.last != '\n' && pp_output.last != ' ' && !opt.old_style_preprocessing) put_blank();
  else if (!after_comment && would_join(*scan.cursor)) put_blank();
}

void resume_output_at(const char* p) {
  if (pp_output.is_open && !pp_output.on_hold) pp_output.copied = p;
}

// While held, lines are neither copied nor ended, and the listing keeps collecting the expansion,
// so an invocation over several lines comes out as one.
void hold_output(bool hold) { pp_output.on_hold = hold; }

void output_instead(const std::string& text) {
  put_text(text.data(), text.data() + text.size());
  // Drops the rest of the source line but keeps its newline.
  pp_output.copied = scan.line_end;
}

void output_between(const std::string& line) {
  if (pp_output.last != '\n') put("\n");
  put(line + '\n');
  // A gap of 1000 is beyond kMaxBlankLines, so synchronize() writes a marker.
  pp_output.next_seq = lex.curr_seq_number - 1000;         // what follows says where it stands
}

void output_token(const pp_token& t) {
  if (pp_output.on_hold || scan.argument_depth || scan.newline_is_token) return;
  // Has to come first: it may write newlines, and the blank below depends on the last character.
  synchronize();
  char last = pp_output.last;
  if (t.blank_before ? last != ' ' && last != '\n' && last != '\t' : would_join(*t.start)) put_blank();
  put_text(t.start, t.end);
  pp_output.was_expanded = true;
}

// Goes past put(), so it works even when opt.write_preprocessed_text is off, and leaves the last
// characters and next_seq alone.
void write_preprocessed_text(const std::string& text) { write(text.data(), text.data() + text.size()); }

void write_line_marker(bool file_changed) {
  if (!pp_output.is_open || !opt.write_line_commands || input_stack.files.empty()) return;
  if (pp_output.last != '\n') put("\n");
  // At a change of file the marker describes the line about to be read, not the current one.
  uint32_t seq = file_changed ? scan.seq_number_last_read + 1 : lex.curr_seq_number;
  const char *file, *full_name;
  uint32_t line;
  bool at_end;
  conv_seq_to_file_and_line(seq, file, full_name, line, at_end);
  // The marker has brought the output to this line, so synchronize() must find no gap.
  pp_output.next_seq = seq;
  put(std::string(opt.old_line_commands ? "# " : "#line ") + std::to_string(line) + " \"" +
      printable_string(file ? file : input_stack.top().full_name,
                        opt.old_style_preprocessing ? 0 : escape_unprintable | escape_quotes) + "\"\n");
}

void list_file_change(const char* flag) {
  if (!pp_output.lists) return;
  // The pending line belongs in front of the "L" record.
  end_listed_line();
  const input_stack_entry& file = input_stack.top();
  fprintf(job.raw_listing_file, "L %u \"%s\"%s\n", file.line_number + 1,
          printable_string(file.current_source_file->file_name, escape_unprintable | escape_quotes).c_str(), flag);
}

void end_listed_line() {
  FILE* file = job.raw_listing_file;
  if (!pp_output.lists || !pp_output.listed_line) return;
  errno = 0;
  for (const char* p = pp_output.listed_line; p < pp_output.listed_line_end;) {
    // Lines spliced into one are listed separately, each with its own letter. The listed text has
    // to end in a newline, as the result of memchr is used directly.
    auto* next = static_cast<const char*>(memchr(p, '\n', pp_output.listed_line_end - p)) + 1;
    fputc(pp_output.listed_kind, file);
    fwrite(p, 1, next - p, file);
    p = next;
  }
  // Keeps a second call, as after list_file_change(), from listing the line twice.
  pp_output.listed_line = nullptr;
  if (!pp_output.on_hold) {                               // else the invocation goes on in the next line
    if (pp_output.was_expanded) fprintf(file, "X%s\n", pp_output.expanded.c_str());
    pp_output.was_expanded = false;
    pp_output.expanded.clear();
  }
  if (ferror(file)) file_write_error(msg_file_raw_listing, errno);
}

void flush_preprocessed_text() {
  std::string& buffer = pp_output.buffer;
  if (buffer.empty()) return;
  errno = 0;
  bool written = fwrite(buffer.data(), 1, buffer.size(), job.pp_output_file) == buffer.size();
  // Emptied before the error is reported, so the same text isn't written again by a later flush.
  buffer.clear();
  if (!written) file_write_error(msg_file_preprocessing_output, errno);
}

void note_dependency(const char* file_name) {
  if (!opt.list_dependencies) return;
  // One rule for each call, of the form "a.obj: b.h", sent through the same buffer as the text.
  write_preprocessed_text(derive_file_name(opt.primary_source_file_name, ".obj") + ": " + file_name + "\n");
}

} // namespace fe
