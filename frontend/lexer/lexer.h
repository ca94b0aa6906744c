// The preprocessor's reader: from source text to preprocessing tokens.
//
// Text is read where it lies. A file is in memory as a whole and its lines are scanned in place; only a
// line that was continued with a backslash is copied together first. An expanded macro is a layer of text on
// top of the line: reading goes on in it and comes back to the text below at its end.
//
//     line:     y = twice(x) ;
//                           ^ resume here
//     layer 1:  ( x + x )          of twice, which is not expanded again while the layer is there
//                   ^ cursor
//
// Inside inserted text a zero byte and a code are a mark:
//     sep    a place where two tokens must not grow together
//     inert  the identifier behind it was met while its macro was being expanded: it never is again
//     held   the identifier behind it isn't expanded here, but where the text goes
//     end    the end of the text
//
// Three ways to read, each on top of the one before:
//     next_raw_token    splits text into tokens; runs directives between lines
//     next_pp_token     expands macros
//     get_token         what the parser gets (token.h): keywords, constants, cached tokens
#pragma once
#include <deque>
#include <string>
#include <vector>
#include "frontend/lexer/token.h"

namespace fe {

enum text_mark : char { mark_end = 3, mark_sep = 4, mark_inert = 5, mark_held = 8 };

struct pp_token {
  token_kind kind;
  const char *start, *end;             // its text; `end` is one past the last character
  symbol_header* header;               // of an identifier
  bool blank_before, comment_before;
  bool is_inert, is_held;
  bool from_macro;                     // lies in inserted text
};

struct macro_def;

struct line_change {
  const char* at;
  uint32_t seq;
  uint16_t columns;
};  // from here on: line `seq`, this many columns behind

struct text_layer {
  const char* resume;                  // where reading goes on in the text below
  symbol* macro;                       // being expanded; null for arguments and other texts
  macro_def* definition;               // of the macro, when its expansion began
  bool stops;                          // reading ends at its end, until it is removed
  source_position origin;              // of its first character, when its tokens have places of their own
  std::string text;                    // of an expansion; keeps its memory for the next one
  std::vector<const char*> pastes;     // where ## joined two operands: a token that starts there wasn't joined
  size_t next_paste;
  std::vector<line_change> lines;      // of an argument: where the macros stood that it names
};

struct input_stack_entry;

struct scan_state {
  const char* cursor = "\n";           // next character
  std::deque<text_layer> layers;       // [0, depth) are in use
  uint32_t depth = 0;

  // The line.
  const char* line_start = nullptr;
  const char* line_end = nullptr;      // its newline
  std::string joined_line;             // holds a line that isn't read in place
  std::vector<line_change> line_changes;
  uint32_t seq_number_last_read = 0;   // of physical lines
  bool token_seen_on_line = false;
  bool after_end_of_all_source = false;

  bool has_unread = false;             // a token that was read too early
  pp_token unread;

  // How to read.
  bool newline_is_token = false;       // in directives
  bool macro_expansion_enabled = true;
  bool skipping_conditional_group = false;
  bool line_comments = true;           // "//"
  bool universal_characters = false;   // \u and \U in names
  symbol_header* va_args = nullptr;    // __VA_ARGS__, when only macro definitions may name it
  uint8_t char_class[256] = {};        // scanner.cpp
  bool is_identifier_char[256] = {};

  // The invocation in the source that is being expanded.
  source_position invocation_position{};
  uint32_t line_seq = 0;               // what __LINE__ is: the line of its last token, or of the macro in an argument
  bool recursion_reported = false;
  size_t produced_text = 0;            // bytes, nested invocations included
  uint32_t argument_depth = 0;         // arguments being expanded inside each other
};
extern thread_local scan_state& scan;

void lexical_analysis_init();                            // after the command line
bool get_token_from_caches();                            // for get_token; false: the source's comes next
bool next_line();                                        // false: no more source for whoever reads
void skip_block_comment();                               // the cursor is at "/*"; reads as many lines as it has
void next_raw_token(pp_token& t);
void next_pp_token(pp_token& t);
inline void unread_pp_token(const pp_token& t) { scan.unread = t; scan.has_unread = true; } // right after reading it

source_position position_of(const char* p);              // of a place in the current line
source_position position_of(const pp_token& t);
std::string spelling(const pp_token& t);
message_id problem_of(const pp_token& t);                // of a tok_error
void remark_bad_token(const pp_token& t);                // macros may hold one: it matters where the text is used
inline bool is_va_args(const pp_token& t) { return t.header && t.header == scan.va_args; }
inline bool is_identifier_char(char c) { return scan.is_identifier_char[uint8_t(c)]; }
inline bool starts_universal_character(const char* p) {
  return *p == '\\' && (p[1] | 0x20) == 'u' && scan.universal_characters;
}

// Inserted text. It ends with a mark_end.
text_layer& push_layer(symbol* macro);                   // fill its text, then start_layer
void start_layer(text_layer& layer, const char* text);
void pop_layer();
void insert_text(const std::string& text);               // to be read next
bool next_is_paren();                                    // the next token is "("; reads nothing

inline void append_mark(std::string& text, text_mark mark) { text += '\0'; text += mark; }

} // namespace fe
