#include "frontend/symbols/predeclared.h"

#include <cstring>

#include "frontend/base/trace.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/scopes/lookup.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/type_test.h"

namespace fe {

symbol* declare_predeclared_typedef(il_type* type, const char* name) {
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  il_type* named = alloc_type(tk_typeref);
  named->referenced_type = type;
  switch_to_il_region(saved);
  locator where = null_locator;
  find_symbol(name, strlen(name), where.header);
  symbol* s = enter_typedef_symbol(named, where, 0);
  link_entity_to_symbol(named, s);
  add_to_type_list(named, file_scope_index);
  return s;
}

il_type* declare_predeclared_class(type_kind kind, const char* name) {
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  il_type* type = alloc_type(kind);
  type->is_incomplete = true;
  switch_to_il_region(saved);
  locator where = null_locator;
  find_symbol(name, strlen(name), where.header);
  symbol* s = enter_symbol(sk_class_or_struct, where, file_scope_index);
  s->type = type;
  link_entity_to_symbol(type, s);
  add_to_type_list(type, file_scope_index);
  return type;
}

void declare_va_list_type() {
  locator name = null_locator;
  find_symbol("va_list", 7, name.header);
  if (!file_scope_id_lookup(name)) declare_predeclared_typedef(make_pointer_type(void_type()), "va_list");
}

static symbol* make_symbol_in_declaration_scope(symbol_kind kind, symbol_header* header,
                                                const source_position& position) {
  symbol* s = alloc_symbol(kind, header, position);
  s->scope_number = scopes.stack[scopes.decl_scope_index].number;
  return s;
}

symbol* make_unnamed_tag_symbol(symbol_kind kind, const source_position& position) {
  traced t(4, "make_unnamed_tag_symbol");
  return make_symbol_in_declaration_scope(kind, unnamed_tag_symbol_header(), position);
}

symbol* make_anonymous_parent_object_symbol(symbol_kind kind, const source_position& position, int32_t scope_number) {
  traced t(4, "make_anonymous_parent_object_symbol");
  symbol* s = alloc_symbol(kind, anonymous_parent_object_symbol_header(), position);
  s->scope_number = scope_number;
  return s;
}

} // namespace fe
