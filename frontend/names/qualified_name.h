// Names made of several tokens: A::B::~B, ::f, operator+. They are joined to one identifier token, whose locator says
// everything, so that the parsers see only identifiers:
//
//     N::S::f       qualifier_class S, header "f", symbol: what S has of that name, or null
//     ::f           is_qualified, without a qualifier: the file scope's f
//     operator+     header "operator+"
//     int S::*p     no name: the tokens "S::*" become one tok_ptr_to_member with S as qualifier_class
#pragma once
#include "frontend/base/settings.h"
#include "frontend/symbols/symbol.h"

namespace fe {

void join_name_tokens();

// Where a name may begin. Other tokens stay as they are.
inline void join_name() {
  if (is_cplusplus()) join_name_tokens();
}

// Where only a base, or a member, can be named: also decltype(x).
void join_base_name();
void join_namespace_name();            // in `using namespace A::B;`: nothing but namespaces counts

// Behind "." and "->": what has arguments is a template of the class first. `class_type` null: an error.
void join_member_name(const il_type* class_type);

// Behind an object that has no class: i->N::I::~I(). The locator is a destructor's, its symbol the type I.
void join_name_of_value();

// At "operator". Its last token becomes the current one. Null: an error, or not built. `object`: what stands in front of
// the ".".
symbol_header* read_operator_name(locator& name, il_type* object);
void refuse_operator_name(locator& name);                // where only plain names can stand: class operator+ { };

// Where only types can stand: of "struct ::stat" and ": N::stat", not the function stat, which hides it elsewhere.
void prefer_tag(locator& name);
symbol* find_qualified_tag(const locator& name, uint32_t options);       // with lo_tag

// T::x or A<T>::x, where nobody knows T: no type without "typename".
bool needs_typename(const locator& name);

bool names_constructor(const locator& name);             // S::S

// What an error makes unknown may be a type or anything else: nobody complains about its use.
symbol* symbol_of_unknown(symbol_header* header, bool is_member, const source_position& at);

// Says that the qualifier has nothing of this name.
void report_missing_member(const locator& name);
void report_missing_declaration(const locator& name);     // void N::f(): it would be declared there first

} // namespace fe
