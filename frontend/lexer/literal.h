// Constants from their spelling. Problems are reported at the place in the token; what can't be read becomes
// an error constant.
#pragma once
#include <vector>
#include "frontend/lexer/lexer.h"

namespace fe {

token_kind make_number_constant(const pp_token& t, bool in_if_expression, il_constant& constant); // tok_int_constant or tok_float_constant
void make_character_constant(const pp_token& t, il_constant& constant);

// Adjacent literals are one. A token's text is gone when the next is read, so each is added at once.
class string_literal_builder {
 public:
  void add(const pp_token& t);
  void finish(il_constant& constant);

 private:
  char_kind kind_ = chk_plain;
  bool is_error_ = false;
  uint32_t literals_ = 0;
  std::string narrow_;                 // bytes of a plain literal
  std::vector<uint32_t> wide_;         // code points or units of the others, and what came before them
};

} // namespace fe
