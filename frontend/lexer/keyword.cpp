#include <string>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/lexer/token.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/target.h"

namespace fe {

const char* const token_kind_names[tok_last + 1] = {
#define FE_TOKEN(value, name, text) text,
#include "frontend/lexer/tokens.def"
#undef FE_TOKEN
  "last"
};

bool token_kind_is_word(token_kind kind) {
  char c = token_kind_names[kind][0];
  return kind >= tok_lbracket && ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_');
}

static void enter_gnu_keyword(const std::string& name, token_kind token) {
  if (name[0] == '_') {
    enter_keyword(name.c_str(), token);
    enter_keyword((name + "__").c_str(), token);
  } else {
    if (opt.nonstd_gnu_keywords) enter_keyword(name.c_str(), token);
    enter_keyword(("__" + name).c_str(), token);
    enter_keyword(("__" + name + "__").c_str(), token);
  }
}

void keyword_init() {
  traced t(5, "keyword_init");
  if (opt.x86_simd_level >= 1) opt.vecsubscript = true;
  lex.double_is_keyword = !opt.opencl_level || opt.clang;

  constexpr bool always = true;
  const bool gnu = is_gnu_mode(), cplusplus = is_cplusplus();
  auto microsoft = [](uint32_t version) { return opt.microsoft_mode && opt.microsoft_version >= version; };
  const bool type_traits = opt.type_traits_helpers || microsoft(1400);
#define FE_KEYWORD(text, token, condition) if (condition) enter_keyword(text, tok_##token);
#define FE_GNU_KEYWORD(text, token, condition) if (condition) enter_gnu_keyword(text, tok_##token);
#define FE_OPERATOR_WORD(text, token, condition) if (condition) enter_keyword(text, tok_##token)->is_operator_word = true;
#include "frontend/lexer/keywords.def"
#undef FE_KEYWORD
#undef FE_GNU_KEYWORD
#undef FE_OPERATOR_WORD
}

} // namespace fe
