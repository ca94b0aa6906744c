#include "frontend/classes/friend.h"

#include "frontend/base/trace.h"
#include "frontend/classes/member_function.h"
#include "frontend/classes/open_class.h"
#include "frontend/declarations/decl_checks.h"
#include "frontend/declarations/declaration.h"
#include "frontend/il/alloc.h"
#include "frontend/names/qualified_name.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/reference.h"
#include "frontend/templates/function_template.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// N::f, S::f, f<>: declared before, and this very function.
symbol* qualified_friend(const locator& name, il_type* type) {
  symbol* declared = name.symbol ? underlying_symbol(name.symbol) : nullptr;
  symbol* s = declared ? function_with_params(declared, type) : nullptr;
  if (declared && !s) s = function_instance_in_set(declared, type);
  if (!declared) report_missing_member(name);
  else if (!s) error_at(msg_not_compatible_with_previous_decl, name.position, declared);
  return s;
}

// The function belongs to the namespace around the class.
symbol* friend_of_namespace(decl_parse_state& state, locator& name) {
  const int32_t saved = scopes.decl_scope_index;
  scopes.decl_scope_index = scopes.namespace_scope_index;
  decl_routine(state, name, nullptr);
  scopes.decl_scope_index = saved;
  return state.symbol;
}

} // namespace

bool declare_friend_function(open_class& in, decl_parse_state& state, locator& name, declarator_params& params) {
  traced t(3, "decl_friend_function");
  if (name.is_error) return false;
  if (!is_function_type(state.declared_type)) {
    error_at(msg_bad_friend_decl, name.position);
    return false;
  }
  bool has_body = lex.curr_token == tok_lbrace || lex.curr_token == tok_try;
  if (has_body && name.is_qualified) error_at(msg_qualified_friend_definition, name.position);
  symbol* s = name.is_qualified ? qualified_friend(name, state.declared_type) : friend_of_namespace(state, name);
  if (s && s->routine) {
    il_routine_list_entry* entry = alloc_routine_list_entry();
    entry->routine = s->routine;
    entry->next = in.class_type->class_supplement->friend_routines;
    in.class_type->class_supplement->friend_routines = entry;
  }
  if (!has_body) return false;
  if (!s || name.is_qualified) skip_declaration();
  else keep_function_body(in, s->routine, name.position, params);
  return true;
}

void declare_friend_class(open_class& in, const decl_parse_state& state) {
  il_type* type = skip_typerefs(state.specifier_type);
  if (is_error_type(type)) return;
  if (!is_class_type(type)) return error_at(msg_bad_friend_decl, state.start);
  if (type == in.class_type) return warning_at(msg_useless_friend_decl, state.start);
  il_class_list_entry *of_class = alloc_class_list_entry(), *of_friend = alloc_class_list_entry();
  of_class->class_type = type;
  of_class->next = in.class_type->class_supplement->friend_classes;
  in.class_type->class_supplement->friend_classes = of_class;
  of_friend->class_type = in.class_type;
  of_friend->next = type->class_supplement->befriending_classes;
  type->class_supplement->befriending_classes = of_friend;
}

} // namespace fe
