// Types that an initialiser gives:
//
//     auto x = 1.5f;                  float
//     const auto *p = &x, &r = *p;    const float *, const float &
//
// Until then "auto" is the unknown type, and the declarator's type is built on it.
#pragma once
#include "frontend/operands/operand.h"

namespace fe {

bool contains_auto(const il_type* type);

// Of a declaration that nothing initialises: "auto (*)(int) -> char" says what it is, all others are refused.
void refuse_unknown_auto(decl_parse_state& state);

// The type of a variable that the operand initialises; the error type when it says nothing, which is reported.
// `deduced`: what "auto" stands for; if it's given, another declarator of the declaration said so.
il_type* deduce_auto_type(il_type* declared, operand& initializer, il_type*& deduced);

} // namespace fe
