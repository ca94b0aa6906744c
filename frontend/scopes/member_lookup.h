// Names inside classes and namespaces: s.x, N::x.
//
// A class has the names of its bases, too, unless it declares them itself:
//
//     struct A { int x, y; };  struct B { int y; };  struct C : A, B { };       C::x is A's, C::y is ambiguous
//
// What is found in a base stands from then on among the class's own symbols, as a projection: the member, the way to
// the base that has it, and how far the class lets others use it.
#pragma once
#include "frontend/base/settings.h"
#include "frontend/scopes/lookup.h"
#include "frontend/types/base_classes.h"
#include "frontend/types/type_test.h"

namespace fe {

inline bool names_own_class(const symbol* s) { return s->kind == sk_type && s->is_injected_class_name; }
// struct stat, by a function stat. Not what "typedef struct S { } S;" declares.
inline bool may_be_hidden(const symbol* s) { return is_tag_kind(s->kind) && !s->is_typedef_too; }
// `struct A<x>`, and x is an error.
inline bool names_unknown_type(const symbol* s) { return s->kind == sk_type && s->type->kind == tk_error; }
inline bool is_mere_name(const symbol* s) { return s->kind == sk_undefined && is_cplusplus(); }

access_kind get_symbol_access(const symbol* s);          // in the class that has it among its own

// Which symbols of a name count.
struct lookup_state {
  explicit lookup_state(uint32_t options)
      : options(options), name_space(options & lo_tag && !is_cplusplus() ? kTags : kOrdinary) {}

  bool accepts(const symbol* s) const {
    if (options & (lo_tag | lo_type | lo_qualifier | lo_no_member | lo_namespace | lo_scope)) {
      if (options & lo_no_member && s->is_class_member) return false;
      const symbol* named = underlying_symbol(const_cast<symbol*>(s));
      const symbol_kind kind = named->kind;
      if (options & lo_scope && kind != sk_namespace && !(is_type_name_kind(kind) && is_class_type(named->type)))
        return false;
      if (options & lo_namespace && kind != sk_namespace) return false;
      if (options & lo_tag && !is_tag_kind(kind) && !names_own_class(s) && !names_unknown_type(s)) return false;
      const bool is_type = is_type_name_kind(kind) || kind == sk_class_template;
      if ((options & lo_type && !is_type) || (options & lo_qualifier && !is_type && kind != sk_namespace)) return false;
    }
    // What declares a name goes past the mark that a call left which found its function by the arguments.
    if (options & lo_invisible) return symbol_kind_name_space(s->kind) == name_space && !is_mere_name(s);
    return symbol_kind_name_space(s->kind) == name_space && !s->is_invisible;
  }

  static constexpr uint8_t kTags = 1, kOrdinary = 2;     // of symbol_kind_name_space
  uint32_t options;
  uint8_t name_space;                  // C++ has its tags among the ordinary names
  source_position last = last_source_position;  // what a namespace declares behind it isn't seen: by a template
};

// A template's names mean what they mean where it's defined. But what it declares may be declared behind it, too.
void look_from_template(lookup_state& state);

// Is the symbol first declared behind the position?
inline bool is_behind(const symbol* s, const source_position& last) {
  return source_position{s->first_seq, s->first_column, 0} > last;
}

// (templates/) Are bases or members of a template's instance read here, and not what waits until the class is complete?
bool declares_members_of_instance();
// Declared behind a text that doesn't see all members of the classes around it:
//
//     struct A { template <class T> struct I : iterator<T> { }; typedef I<int> iterator; };
inline bool is_later_member(const symbol* s, const lookup_state& state) {
  return s->is_class_member && is_behind(s, state.last) && (s->kind != sk_projection || s->is_using_decl) &&
         declares_members_of_instance();
}

bool template_takes_objects(const symbol* member_template);            // (templates/) it's no static function's
access_kind access_of_template(const symbol* member_template);         // (templates/)
// (classes/) S::operator= of a class that is copied bit by bit: nobody asks for it but by name. Null: there is none.
symbol* declare_named_assignment(il_type* class_type);

bool is_member_at_any_depth(const il_type* class_type, const il_type* outer);
symbol* own_class_member(const il_type* class_type, const symbol_header* name);      // declared in it, or by "using"
symbol* find_class_member(il_type* class_type, const symbol_header* name, const lookup_state& state);
// For a name that stands alone: not what comes from a base that depends on a template's parameters.
symbol* find_own_class_member(il_type* class_type, const symbol_header* name, const lookup_state& state);
// `space` null: of the file scope.
symbol* find_namespace_member(const il_namespace* space, const symbol_header* name, const lookup_state& state);

// For a name that was written. The result is also in name.symbol.
symbol* class_qualified_id_lookup(locator& name, il_type* class_type, uint32_t options = 0);
symbol* namespace_qualified_id_lookup(locator& name, il_namespace* space, uint32_t options = 0);

} // namespace fe
