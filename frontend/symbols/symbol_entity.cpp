// Which IL entity a symbol stands for, and how the two are linked.
#include <cstring>

#include "frontend/diagnostics/trace_line.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/il_state.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/type_test.h"

namespace fe {

symbol* underlying_symbol(symbol* s) {
  for (;;) {
    if (s->kind == sk_projection) s = s->projection->projected;
    else if (s->kind == sk_namespace_projection) s = s->projected_symbol;
    else return s;
  }
}

il_scope* home_of_symbol(const symbol* s) {
  if (s->kind == sk_overloaded_function) s = underlying_symbol(s->overloads);
  if (const source_corresp* entity = symbol_il_source_corresp(s); entity && entity->parent_scope)
    return entity->parent_scope;
  return s->is_class_member    ? s->parent_class->class_supplement->class_scope
         : s->parent_namespace ? s->parent_namespace->scope
                               : il.header.primary_scope;
}

void* symbol_il_entity(const symbol* s, il_entry_kind& kind) {
  switch (s->kind) {
    case sk_constant: kind = iek_constant; return s->constant;
    case sk_type: case sk_class_or_struct: case sk_union: case sk_enum: kind = iek_type; return s->type;
    case sk_variable: case sk_static_data_member: kind = iek_variable; return s->variable;
    case sk_field: kind = iek_field; return s->field;
    case sk_member_function: case sk_routine: kind = iek_routine; return s->routine;
    case sk_label: kind = iek_label; return s->label;
    case sk_namespace: kind = iek_namespace; return s->assoc_namespace;
    default: kind = iek_none; return nullptr;
  }
}

source_corresp* symbol_il_source_corresp(const symbol* s) {
  il_entry_kind kind;
  void* entity = symbol_il_entity(s, kind);
  return entity ? source_corresp_of_entry(entity, kind) : nullptr;
}

void link_entity_name_to_symbol(source_corresp* entity, symbol* s) {
  if (!entity->has_external_name) entity->name = s->header->name;
}

void link_entity_to_symbol(source_corresp* entity, symbol* s) {
  entity->symbol = s;
  if (s->header != symbols.unnamed_tag_header) link_entity_name_to_symbol(entity, s);
  if (!entity->decl_position) {
    entity->decl_position = s->position;
    if (s->position) {
      il_decl_position_supplement*& supplement = entity->decl_position_supplement;
      if (!supplement) supplement = alloc_decl_position_supplement(prefix_of(entity).is_file_scope);
      supplement->declarator = {s->position, s->position};
    }
  }
  entity->is_referenced = false;
  entity->is_local = is_function_or_block_scope_symbol(s);
}

void set_parent_class_of_symbol(symbol* s, source_corresp* entity, il_type* class_type) {
  s->is_class_member = true;
  s->parent_class = class_type;
  entity->is_class_member = true;
  entity->parent_scope = class_type->class_supplement->class_scope;
}

void set_parent_namespace_of_symbol(symbol* s, source_corresp* entity, il_namespace* space) {
  if (!space && scopes.decl_scope_index == scopes.namespace_scope_index && scopes.scope_depth >= 0)
    space = scopes.stack[scopes.namespace_scope_index].assoc_namespace;
  if (space) space = resolve_namespace_alias(space);
  s->is_class_member = false;
  s->parent_namespace = space;
  entity->is_class_member = false;
  if (space) entity->parent_scope = space->scope;
}

void set_routine_link_name(const char* name, il_routine* routine) {
  routine->linkage = lk_c;
  if (routine->name && !strcmp(name, routine->name)) return;
  if (!routine->has_external_name) routine->alt_name = routine->name;
  routine->name = copy_string_to_il(true, name);
  routine->has_external_name = true;
}

uint8_t symbol_special_function_kind(const symbol* s) {
  if (s->kind == sk_overloaded_function) s = s->overloads;
  return s->kind == sk_routine || s->kind == sk_member_function ? s->routine->special_kind : sfk_none;
}

il_type* routine_type_of_symbol(const symbol* s) {
  s = underlying_symbol(const_cast<symbol*>(s));
  return s->kind == sk_routine || s->kind == sk_member_function ? skip_typerefs(s->routine->type) : nullptr;
}

bool is_function_or_block_scope_symbol(const symbol* s) {
  if (s->is_class_member || s->parent_namespace || s->scope_number == symbols.file_scope_number ||
      s->is_synthesized_projection)
    return false;
  const scope_stack_entry* scope = scope_stack_entry_of_number(s->scope_number);
  return scope && (scope->kind == sck_block || scope->kind == sck_function);
}

void need_instance(symbol* s, const source_position& at) {
  const bool is_function = s->kind == sk_routine || s->kind == sk_member_function;
  const bool is_instance = is_function ? s->routine->is_template_instance
                                       : s->kind == sk_static_data_member && s->variable->is_template_instance;
  if (!is_instance || s->is_needed_instance) return;
  s->is_needed_instance = true;
  trace_entity("instantiations", 4, is_function && s->routine->is_defined
               ? "Setting instantiation_required flag to TRUE for %nfd  defined=1"
               : "Setting instantiation_required flag to TRUE for %nfd  defined=0", s);
  symbols.needed_instances.push_back({s, at, symbols.next_instance_depth});
}

int32_t alloc_scope_number() {
  if (symbols.next_scope_number == 0x7fffffff) catastrophe_here(msg_program_too_complicated);
  return symbols.next_scope_number++;
}

} // namespace fe
