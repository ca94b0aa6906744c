// The preprocessed text. Lines go out as they were read, with macros replaced and comments gone:
//
//     int a = MAX(x, 2); // big          copied up to MAX
//             ^^^^^^^^^                  its tokens, as they are read
//                      ^                copied again from here
//
// The raw listing (--list) shows what a line was and, where macros were expanded, what it became:
//
//     Nint a = MAX(x, 2); // big          S: the line was skipped
//     Xint a = ((x) > (2) ? (x) : (2));
#pragma once
#include <string>
#include "frontend/lexer/lexer.h"

namespace fe {

struct pp_output_state {
  std::string buffer;
  const char* copied = nullptr;        // the line's text up to here is written; null: what is read isn't copied
  char last = '\n', before_last = '\n'; // characters written
  bool is_open = false;
  bool shows_directive = false;        // the directive being read is a part of the text
  bool on_hold = false;                // arguments are being collected: they come out with their macro
  uint32_t next_seq = 1;               // line that a reader of the output takes the next line for

  // The raw listing.
  bool lists = false;
  const char* listed_line = nullptr;   // in its file; null: it's written
  const char* listed_line_end = nullptr;
  char listed_kind = 'N';
  bool was_expanded = false;           // `expanded` differs from the line by more than comments
  std::string expanded;
};
extern thread_local pp_output_state& pp_output;

// The scanner tells where it is. All do nothing while no text is wanted.
void begin_output_line(const char* file_line, const char* file_line_end);
void end_output_line();
void discard_output_line();                              // it is a directive
void output_directive();                                 // it is a directive for whoever reads the output
void output_until(const char* p, bool to_line_end);      // what follows is replaced, or dropped to the line's end
void resume_output(bool after_comment);                  // from the cursor on
void resume_output_at(const char* p);
void hold_output(bool hold);
void output_between(const std::string& line);            // a directive among a macro's arguments: before the expansion
void output_instead(const std::string& text);            // of the rest of the line

void output_token(const pp_token& t);                    // of a macro
void write_preprocessed_text(const std::string& text);   // whole lines
void write_line_marker(bool file_changed);               // #line
void flush_preprocessed_text();
void list_file_change(const char* flag);  // "" at the start and for #line, " 1" into an include, " 2" out of it
void end_listed_line();

void note_dependency(const char* file_name);             // for --dependencies

} // namespace fe
