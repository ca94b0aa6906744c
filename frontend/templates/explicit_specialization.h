// What the program says of single instances: template <> struct A<int> { ... }; template struct A<int>;
#pragma once
#include "frontend/lexer/token.h"

namespace fe {

void explicit_specialization(token_cache tokens);        // behind "template <>"
void explicit_instantiation(token_kind first,
                            const source_position& at);  // at "template"; `first` stood there: "extern"
// "#pragma instantiate A<int>": `tokens` end with ";". Or do_not_instantiate: it's elsewhere.
void instantiation_pragma(bool is_elsewhere, token_cache tokens);

// void A<int>::f() { } or struct A<int> { }, without "template <>". False: it may not be specialised so.
bool specializes_without_header(symbol* s, const source_position& at);

} // namespace fe
