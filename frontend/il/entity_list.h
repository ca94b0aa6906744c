// The lists of an IL scope: every declared entity is appended to its scope's list, in order of
// declaration. The translator finds entities only there. A depth is an index into the scope stack.
#pragma once
#include "frontend/il/entity.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"

namespace fe {

il_scope* il_scope_for_scope_stack_entry(int32_t depth); // made on demand; null: this kind has none
il_scope* il_scope_for_depth(int32_t depth, const source_corresp* entity); // depth -1: from the entity itself
il_scope* new_il_scope_in_region(il_routine* routine);   // of its body
void add_nested_scope(il_scope* scope, int32_t depth);

void add_to_type_list(il_type* type, int32_t depth);
void add_to_variable_list(il_variable* variable, int32_t depth);
void add_unnamed_variable_to_scope(il_variable* variable, il_scope* scope);  // before the named ones
void add_to_routine_list(il_routine* routine, int32_t depth);
void add_to_namespace_list(il_namespace* entity);
void add_to_asm_entry_list(il_asm_entry* entry);
void add_to_label_list(il_label* label);
void add_to_function_variable_list(il_variable* variable); // parameters
void add_to_file_scope_dynamic_init_list(il_dynamic_init* init);
void add_to_pragma_list(il_pragma* pragma, int32_t depth);
void add_to_orphaned_list(void* entry, il_entry_kind kind); // entries that no scope owns

void set_parent_scope(source_corresp* entity, il_entry_kind kind, il_scope* scope);
void turn_class_definition_into_declaration(il_type* class_type);

// Entities made directly in a scope.
il_variable* make_variable(il_type* type, storage_class storage, int32_t depth); // depth -1: in no list
il_variable* make_unnamed_variable(il_type* type, bool static_wanted);
il_local_static_variable_init* make_local_static_variable_init(il_variable* variable, il_scope* scope,
                                                               il_constant* constant, il_dynamic_init* dynamic_init);
il_scope* local_scope_of(const source_corresp* entity);  // the scope in a body that a static local belongs to
il_vla_dimension* make_vla_dimension(il_type* array, il_expr_node* size_expr, bool is_evaluated,
                                     const source_position& position);
void copy_vla_dimension(const il_type* from, il_type* to);

} // namespace fe
