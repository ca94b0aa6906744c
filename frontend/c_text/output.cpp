// Text and source keep step: what stood up to five lines further down follows after as many newlines, everything else
// after a #line directive. So a compiler's messages about the text name lines of the source.
#include <cerrno>

#include "frontend/base/printable.h"
#include "frontend/base/settings.h"
#include "frontend/c_text/state.h"
#include "frontend/diagnostics/file_errors.h"
#include "frontend/il/needed.h"
#include "frontend/il/source_file.h"

namespace fe {

// Collects the generated text in a buffer and tracks two places at once: the column in the output,
// and the source line that a compiler assigns to the line being written. set_output_position
// brings the second into step before a piece of code, put_str adds words and breaks long lines,
// and flush empties the buffer into the file. A newline put into code in another way than
// end_output_line or write_line_directive would make the line count wrong.
constexpr uint32_t kLongestLine = 300, kMostBlankLines = 5;
constexpr size_t kBufferSize = 1 << 16;

void c_gen_state::put_char(char c) { put_str({&c, 1}); }

void c_gen_state::put_str(std::string_view word) {
  // At column 290 a word of ten characters still fits, and one of eleven goes to a new line.
  if (column && column + word.size() > kLongestLine && !no_break_depth) break_output_line();
  text += word;
  column += uint32_t(word.size());
}

void c_gen_state::end_output_line() {
  text += '\n';
  column = 0;
  if (line_directive_active) ++directive_line;
}

// The rest of the line still counts as the line that it belongs to.
void c_gen_state::break_output_line() {
  if (line_directive_active) write_line_directive(directive_line, directive_file);
  else write_line_directive(default_line, default_file);
}

void c_gen_state::write_line_directive(uint32_t line, const il_source_file* file) {
  if (column) text += '\n';
  column = 0;
  text += "#line " + std::to_string(line);
  if (file != directive_file && file)
    text += " \"" + printable_string(file->file_name, opt.old_line_commands ? escape_unprintable
                                                                          : escape_unprintable | escape_quotes) + '"';
  text += '\n';
  directive_line = line;
  directive_file = file;
  line_directive_active = true;
}

void c_gen_state::put_directive(std::string_view line) {
  if (column) end_output_line();
  text += line;
  end_output_line();
}

void c_gen_state::set_output_position(const source_position& at) {
  error_position = at;
  if (annotates && column) end_output_line();
  if (at.seq) {
    const source_line source = source_file_for_seq(at.seq);
    const uint32_t line = source.line ? source.line : 1;
    if (line_directive_active && source.file == directive_file && line >= directive_line &&
        line <= directive_line + kMostBlankLines) {
      while (directive_line < line) end_output_line();
    } else {
      write_line_directive(line, source.file);
    }
    default_file = directive_file;
    default_line = directive_line;
  } else if (!line_directive_active) {
    // After #if 0 or #endif the count is void, so the last known position is stated anew.
    break_output_line();
  }
  if (column) put_char(' ');
  if (annotates) put_str(std::string(indent, ' '));
}

void c_gen_state::put_note(const std::string& note) {
  if (!annotates) return;
  // A break in here would put the #line inside the comment, where it has no effect.
  ++no_break_depth;
  put_str(" /* " + note + " */ ");
  --no_break_depth;
}

// What nobody needs is there only when the front end was told to leave it.
bool c_gen_state::keeps(const void* entity) const {
  return opt.remove_unneeded_entities || is_marked_as_needed(entity);
}

// Tells the caller whether to write the entity. Call end_entity only after true, and with the same
// is_needed, or an #endif lacks its #if.
bool c_gen_state::begin_entity(bool is_needed) {
  if (is_needed || !annotates) return is_needed;
  put_directive("#if 0");
  line_directive_active = false;
  directive_file = nullptr;
  return true;
}

void c_gen_state::end_entity(bool is_needed) {
  if (is_needed) return;
  put_directive("#endif");
  // The compiler skipped any #line since the #if 0, so the next one must name the file again.
  line_directive_active = false;
  directive_file = nullptr;
}

void c_gen_state::put_source_files(const il_source_file* first) {
  for (const il_source_file* file = first; file; file = file->next) {
    text += std::string(indent, ' ') + printable_string(file->file_name, escape_unprintable) + " (from line number " +
            std::to_string(file->first_line_number) + ", sequence numbers " + std::to_string(file->first_seq) + "-" +
            std::to_string(file->last_seq) + (file->is_precompiled ? ", top level file from PCH" : "") + ")\n";
    indent += 2;
    put_source_files(file->included_files);
    indent -= 2;
  }
}

void c_gen_state::flush() {
  if (fwrite(text.data(), 1, text.size(), output_file) != text.size()) file_write_error(msg_file_generated_c, errno);
  text.clear();
}

void c_gen_state::flush_when_large() {
  // put_str doesn't flush, so the text may grow well beyond this size between two calls.
  if (text.size() >= kBufferSize) flush();
}

} // namespace fe
