// Templates: their headers, and the declarations behind them.
#pragma once
#include "frontend/lexer/token.h"

namespace fe {

void template_declaration();           // template <class T> ..., template <> ..., template class S<int>;

bool begins_class(token_kind token);   // class, struct, union
bool match_class_key();                // takes "struct __attribute__((...))"; false: no class begins here

} // namespace fe
