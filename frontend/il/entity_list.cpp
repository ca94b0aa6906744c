#include "frontend/il/entity_list.h"

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/message_text.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/alloc.h"
#include "frontend/il/display.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/il_state.h"
#include "frontend/il/region.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

scope_stack_entry* entry_at(int32_t depth) {
  return depth >= 0 && depth <= scopes.scope_depth ? &scopes.stack[depth] : nullptr;
}

il_scope* scope_of_declarations() { return il_scope_for_scope_stack_entry(scopes.decl_scope_index); }

bool is_outermost(int32_t depth) { return depth <= 0 || depth == scopes.namespace_scope_index; }

bool is_static_storage(const il_variable* v) {
  return v->storage_class == sc_static || v->storage_class == sc_extern || v->storage_class == sc_unspecified;
}

void set_missing_parent(source_corresp* entity, il_entry_kind kind, il_scope* scope) {
  if (!entity->parent_scope && !entity->is_in_local_scope_ref) set_parent_scope(entity, kind, scope);
}

// What a function's scope lists must go with its body, whatever region is current.
template <class T> T* alloc_with_body(const il_scope* function, T* (*alloc)()) {
  int32_t saved = il.curr_il_region;
  set_curr_il_region(function->assoc_routine->body_region);
  T* record = alloc();
  set_curr_il_region(saved);
  return record;
}

} // namespace

// --- Scopes ---

void add_nested_scope(il_scope* scope, int32_t depth) { scopes.stack[depth].pending_child_scopes.append(scope); }

il_scope* il_scope_for_scope_stack_entry(int32_t depth) {
  scope_stack_entry* entry = entry_at(depth);
  if (!entry || entry->il_scope) return entry ? entry->il_scope : nullptr;
  il_scope* scope;
  if (entry->kind == sck_function_prototype) {
    int32_t saved;
    switch_to_file_scope_il_region(saved);
    scope = alloc_scope(sck_function_prototype, entry->number, nullptr);
    switch_to_il_region(saved);
    if (depth > 0 && scopes.stack[depth - 1].kind == sck_function_prototype) {
      add_nested_scope(scope, depth - 1);
      scope->parent = scopes.stack[depth - 1].il_scope;
    }
    if (entry->assoc_type) {
      scope->assoc_type = skip_typerefs(entry->assoc_type);
      scope->assoc_type->routine_supplement->param_scope = scope;
    }
  } else if (entry->kind == sck_block) {
    int32_t saved;
    switch_to_scope_il_region(depth, saved);
    scope = alloc_scope(sck_block, entry->number, nullptr);
    switch_to_il_region(saved);
    add_nested_scope(scope, depth - 1);
    scope->parent = il_scope_for_scope_stack_entry(depth - 1);
  } else {
    return nullptr;
  }
  scope->scope_stack_index = depth;
  scopes.stack[depth].il_scope = scope;
  return scope;
}

il_scope* il_scope_for_depth(int32_t depth, const source_corresp* entity) {
  if (depth > 0) return il_scope_for_scope_stack_entry(depth);
  if (depth < 0 && entity && entity->parent_scope) {
    const il_scope* parent = entity->parent_scope;
    if (entity->is_class_member || (parent->kind == sck_namespace && !(is_cplusplus() && entity->linkage == lk_c)))
      return entity->parent_scope;
  }
  return il.header.primary_scope;
}

il_scope* new_il_scope_in_region(il_routine* routine) {
  set_curr_il_region(new_memory_region());
  il_scope* scope = alloc_scope(sck_function, -1, routine);
  regions.table[il.curr_il_region].scope = scope;
  return scope;
}

// --- Parents ---

void set_parent_scope(source_corresp* entity, il_entry_kind kind, il_scope* scope) {
  // Not the current function: a local class that names another one for the first time stands in none.
  il_scope* function = scope && !prefix_of(scope).is_file_scope ? scope : nullptr;
  while (function && function->kind != sck_function) function = function->parent;
  if (function) entity->enclosing_routine = function->assoc_routine;
  if (!function || !prefix_of(entity).is_file_scope) {
    entity->parent_scope = scope;
    return;
  }
  // The entity outlives the body, so the body must refer to it.
  il_local_scope_ref* ref = alloc_with_body(function, alloc_local_scope_ref);
  ref->scope = scope;
  ref->entity = entity;
  ref->entity_kind = kind;
  function->local_scope_refs.push_front(ref);
  entity->parent_scope = nullptr;
  entity->is_in_local_scope_ref = true;
}

il_scope* local_scope_of(const source_corresp* entity) {
  if (!entity->is_in_local_scope_ref) return entity->parent_scope;
  il_scope* body = function_scope_of_routine(entity->enclosing_routine);
  for (il_local_scope_ref* ref = body ? body->local_scope_refs.first : nullptr; ref; ref = ref->next)
    if (ref->entity == entity) return ref->scope;
  return nullptr;
}

// --- Appending ---

void add_to_type_list(il_type* type, int32_t depth) {
  il_scope* scope = il_scope_for_depth(depth, type);
  if (!scope) return;
  set_missing_parent(type, iek_type, scope);
  scope->types.append(type);
  if (is_traced("dump_type_lists")) {
    il_display line;
    line.text = "Added to types list:  ";
    line.type(type, true);
    line.text += "\n";
    db_write(line);
  }
}

void add_to_variable_list(il_variable* variable, int32_t depth) {
  il_scope* scope = il_scope_for_depth(depth, variable);
  if (!scope || scope->kind == sck_function_prototype) return;
  if (is_static_storage(variable) || is_outermost(depth)) {
    set_missing_parent(variable, iek_variable, scope);
    scope->variables.append(variable);
  } else {
    set_parent_scope(variable, iek_variable, scope);
    scope->variables_2.append(variable);
  }
}

void add_unnamed_variable_to_scope(il_variable* variable, il_scope* scope) {
  set_parent_scope(variable, iek_variable, scope);
  il_list<il_variable>& list = variable->storage_class == sc_static ? scope->variables : scope->variables_2;
  il_variable* place = nullptr;
  for (il_variable* v = list; v && !v->name; v = v->next) place = v;
  list.insert_after(place, variable);
}

void add_to_routine_list(il_routine* routine, int32_t depth) {
  il_scope* scope = il_scope_for_depth(depth, routine);
  if (!scope) return;
  set_missing_parent(routine, iek_routine, scope);
  scope->routines.append(routine);
}

void add_to_namespace_list(il_namespace* entity) {
  il_scope* scope = il_scope_for_scope_stack_entry(scopes.scope_depth);
  set_missing_parent(entity, iek_namespace, scope);
  scope->namespaces.append(entity);
}

void add_to_asm_entry_list(il_asm_entry* entry) {
  il_scope* scope = scope_of_declarations();
  set_missing_parent(entry, iek_asm_entry, scope);
  scope->asm_entries.append(entry);
}

void add_to_label_list(il_label* label) {
  il_scope* scope = label->is_block_local ? scope_of_declarations() : scopes.curr_function_il_scope;
  if (!scope) return;
  set_parent_scope(label, iek_label, scope);
  scope->labels.append(label);
}

void add_to_function_variable_list(il_variable* variable) {
  il_scope* scope = scope_of_declarations();
  set_parent_scope(variable, iek_variable, scope);
  scope->parameters.append(variable);
}

void add_to_file_scope_dynamic_init_list(il_dynamic_init* init) { il.header.primary_scope->dynamic_inits.append(init); }

void add_to_pragma_list(il_pragma* pragma, int32_t depth) {
  if (il_scope* scope = il_scope_for_depth(depth, nullptr)) scope->pragmas.append(pragma);
}

// File-scope entries without a scope are kept by kind, linked through their hidden words.
void add_to_orphaned_list(void* entry, il_entry_kind kind) {
  il_entry_prefix& prefix = prefix_of(entry);
  orphaned_list& list = il.orphaned_file_scope_il_entries[kind];
  if (!prefix.is_file_scope || prefix.fs_orphan_ptr || list.last == entry) return;
  auto has_no_scope = [&] {
    auto* header = static_cast<source_corresp*>(entry);
    return !header->name && !header->is_class_member &&
           !(header->parent_scope && header->parent_scope->kind == sck_namespace);
  };
  switch (kind) {
    case iek_constant:
      if (static_cast<il_constant*>(entry)->kind != ck_template_param && !has_no_scope()) return;
      break;
    case iek_type: {
      auto* type = static_cast<il_type*>(entry);
      if (is_class_kind(type->kind) || (type->kind == tk_integer && type->is_enum)) return;
      if (type->kind != tk_template_param && !has_no_scope()) return;
      break;
    }
    case iek_base_class:
      if (!static_cast<il_base_class*>(entry)->derived_class->is_nonreal) return;
      break;
    case iek_internal_complex_value: case iek_template_arg: case iek_attribute:
      break;
    default:
      return;
  }
  (list.last ? prefix_of(list.last).fs_orphan_ptr : list.first) = entry;
  list.last = entry;
}

void turn_class_definition_into_declaration(il_type* class_type) {
  if (trace.debug_level >= 3 || debug_flag_is_set_for_entity("dump_elim", class_type, iek_type))
    fprintf(diag.debug_output_file, "Removing definition of %s\n", type_to_diagnostic_string(class_type).c_str());
  reset_class_type_to_declaration(class_type);
}

// --- Entities made directly in a scope ---

il_variable* make_variable(il_type* type, storage_class storage, int32_t depth) {
  il_variable* variable = alloc_variable(storage);
  variable->type = type;
  if (depth != -1) add_to_variable_list(variable, depth);
  return variable;
}

il_variable* make_unnamed_variable(il_type* type, bool static_wanted) {
  bool in_file_scope = il.curr_il_region == il.file_scope_region_number;
  il_variable* variable = make_variable(type, in_file_scope || static_wanted ? sc_static : sc_auto, -1);
  add_unnamed_variable_to_scope(variable, in_file_scope ? il.header.primary_scope : scope_of_declarations());
  return variable;
}

il_local_static_variable_init* make_local_static_variable_init(il_variable* variable, il_scope* scope,
                                                               il_constant* constant, il_dynamic_init* dynamic_init) {
  traced t(5, "make_local_static_variable_init");
  il_local_static_variable_init* init = alloc_local_static_variable_init();
  init->variable = variable;
  init->is_dynamic = dynamic_init;
  if (dynamic_init) init->dynamic_init = dynamic_init;
  else init->constant = constant;
  variable->init_kind = initk_local_static;
  (scope ? scope : scope_of_declarations())->local_static_variable_inits.push_front(init);
  return init;
}

il_vla_dimension* make_vla_dimension(il_type* array, il_expr_node* size_expr, bool is_evaluated,
                                     const source_position& position) {
  traced t(5, "make_vla_dimension");
  il_vla_dimension* dimension = alloc_with_body(scopes.curr_function_il_scope, alloc_vla_dimension);
  dimension->position = position;
  dimension->type = array;
  dimension->size_expr = size_expr;
  dimension->is_evaluated = is_evaluated;
  array->has_vla_dimension = true;
  scopes.curr_function_il_scope->vla_dimensions.append(dimension);
  return dimension;
}

// The copy has the bound that was evaluated for the original.
void copy_vla_dimension(const il_type* from, il_type* to) {
  il_vla_dimension* original = vla_dimension_of_type(from);
  if (original) make_vla_dimension(to, nullptr, original->is_evaluated, original->position)->original = original;
}

} // namespace fe
