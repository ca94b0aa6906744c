// A message's text with its inserts filled in.
#pragma once
#include <initializer_list>
#include <string>
#include <vector>
#include "frontend/diagnostics/report.h"
#include "frontend/il/text.h"

namespace fe {

struct message_piece {
  std::string text;
  bool keep_together;                  // a quoted insert: not broken over two lines when it fits in one
};

// `at`: where the message is reported; other positions are told relative to it.
std::vector<message_piece> expand_message(const char* format, std::initializer_list<diag_insert> inserts,
                                          const source_position& at);

std::string type_to_diagnostic_string(const il_type* type); // as %t shows it, without the quotes

// From templates/:
il_type* pattern_of_function_template(const symbol* s);    // its type, in which parameters are themselves
message_id kind_word_of_class_template(const symbol* s);   // for a parameter and an alias is one, too
void template_params_to_text(const symbol* s, text_output_control& out);         // "<T,N>" of a function template

void template_signature_to_text(const symbol* s, text_output_control& out);      // " [with T=int, N=3]" of an instance

} // namespace fe
