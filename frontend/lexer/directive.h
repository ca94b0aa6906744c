// Directives: what stands on a line that begins with "#".
#pragma once
#include <string>
#include <unordered_map>
#include <vector>
#include "frontend/lexer/lexer.h"

namespace fe {

enum directive_kind : uint8_t {
  dk_if,
  dk_ifdef,
  dk_ifndef,
  dk_elif,
  dk_else,
  dk_endif,
  dk_include,
  dk_define,
  dk_undef,
  dk_line,
  dk_error,
  dk_pragma,
  dk_null,
  dk_line_marker,
  dk_ident,
  dk_assert,
  dk_unassert,
  dk_import,
  dk_using,
  dk_include_next,
  dk_warning,
  dk_not_valid
};

struct directive_state {               // of a translation unit
  struct open_group { source_position position; bool else_seen; };
  std::vector<open_group> if_stack;    // a file closes only what it opened
  std::unordered_map<std::string, std::string> include_aliases; // names with their delimiters
  std::unordered_map<std::string, std::vector<std::string>> assertions; // #assert: answers by predicate
  bool rest_was_reported = false;      // say nothing of extra text
  bool in_map_region = false;          // between "#pragma start_map_region" and its end
  // For precompiled headers (pch/). While there is a recorder, directives aren't run: it gets their kinds, and reads
  // the rest of their lines.
  void (*recorder)(directive_kind kind, const source_position& at) = nullptr;
  void (*before_line)() = nullptr;     // of the source or a header, or its end
  bool cannot_create_pch_file = false; // something was read that the next run would read otherwise
};
extern thread_local directive_state& directives;

void pp_directive(const source_position& at);            // the "#" was read; leaves the cursor at the line's end
std::string rest_of_directive();                         // the text of its line, a blank for a comment
void skip_rest_of_directive();                           // after an error
void report_extra_text(const pp_token& t);               // behind a directive that is complete
void report_unclosed_conditionals();                     // of the file on top
std::string rest_of_directive_text();                    // tokens, with single blanks where there was white space

bool evaluate_pp_condition();                            // of #if; pp_condition.cpp

void preprocess_only_output_loop();

} // namespace fe
