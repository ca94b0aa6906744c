// The files being read: the primary source at the bottom, the innermost include on top. A file is read into
// memory once in a run and closed at once.
//
// An include that would add nothing is skipped without touching the file: one that says "#pragma once", and
// one whose whole text lies in "#ifndef NAME ... #endif" while NAME is defined.
#pragma once
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>
#include "frontend/base/file_name.h"
#include "frontend/il/source_file.h"

namespace fe {

struct source_text {
  std::string content;                 // ends with a newline; carriage returns before newlines are gone
  bool may_have_trigraphs;
  bool has_nulls;

  const char* end() const { return content.data() + content.size(); }
};

enum include_guard_state : uint8_t {
  igs_nothing_yet,                     // only white space and comments so far
  igs_closed,                          // the guarding group has ended
  igs_not_guarded,
  igs_inside,                          // in the guarding group
  igs_once                             // #pragma once
};

struct include_history {               // what is known of a file that was read before
  bool is_guarded = false;             // its guard holds its whole text
  bool is_once = false;
  bool guard_is_ifndef = false;
  symbol_header* guard_macro = nullptr;
};

struct input_stack_entry {
  source_text* text;
  const char* next_line;
  const char* full_name;               // as it was found
  const char* directory;               // with its final slash
  include_dir_list::iterator found_in; // where #include_next goes on; end(): not found by searching
  uint32_t line_number;                // lines read
  il_source_file* source_file;
  il_source_file* current_source_file; // differs after #line
  int32_t conditional_depth;           // when the file was entered
  include_guard_state guard_state;
  include_history* history;
  bool is_include, is_system, is_preinclude;
  bool ends_source;                    // its end is the end of the source, until someone pops it
};

struct input_stack_state {
  std::vector<input_stack_entry> files;
  std::unordered_map<std::string, std::unique_ptr<source_text>> texts; // by name; null: no such file
  std::unordered_map<std::string, include_history> histories;
  bool has_unread_files = false;       // a precompiled header took the place of some (pch/)
  size_t next_preinclude = 0;
  bool warned_of_trigraphs = false;
  struct {
    const source_text* text;
    uint32_t line;
    const char* start;
  } last_shown_line{};  // the next one is usually behind it

  input_stack_entry& top() { return files.back(); }
  bool is_at_end_of_file() { return files.empty() || top().next_line == top().text->end(); }
  const char* end_of_current_text() { return files.empty() ? nullptr : top().text->end(); }

  input_stack_state() = default;
  input_stack_state(input_stack_state&&) = default;
  input_stack_state& operator=(input_stack_state&&) = default;
};
extern thread_local input_stack_state& input_stack;

void push_primary_source(const char* name);              // "-": standard input; a catastrophe when it can't be read
enum include_kind : uint8_t { include_quoted, include_angle, include_next };
void push_include(const std::string& name, include_kind kind, bool is_angle,
                  const source_position& at);            // an error when it isn't found
// With --implicit_include s.cpp may define the templates that s.h declares. Gives its name; null: there is none, or it
// adds nothing. The source may end with it, until it is popped.
const char* push_definitions_of(const char* header, bool ends_source);
bool pop_input_stack();                                  // at the end of a file; false: nothing is left
void open_next_preinclude_file();
bool input_stack_is_primary();
inline void note_text_outside_directives() {             // a guard that doesn't hold it is none
  include_guard_state& state = input_stack.top().guard_state;
  if (state == igs_nothing_yet || state == igs_closed) state = igs_not_guarded;
}

// The text of a line for messages; null: it can't be shown.
const char* source_line_text(uint32_t seq, uint32_t& length);

} // namespace fe
