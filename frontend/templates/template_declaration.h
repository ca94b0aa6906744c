// Templates: their headers, and the declarations behind them.
#pragma once
#include "frontend/lexer/token.h"

namespace fe {

void template_declaration();           // template <class T> ..., template <> ..., template class S<int>;

// Does the scope that declarations stand in hold the template, or lie around it?
bool may_declare_here(const symbol* of);

bool begins_class(token_kind token);   // class, struct, union
void skip_attributes();
bool match_class_key();                // takes "struct __attribute__((...))"; false: no class begins here
bool is_bad_class_template_specifier(token_kind token);  // template <class T> static struct A { };

} // namespace fe
