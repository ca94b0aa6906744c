// Questions about declared entities.
#pragma once
#include <string>

#include "frontend/il/entity.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"

namespace fe {

source_corresp* source_corresp_of_entry(void* entry, il_entry_kind kind); // null: this kind has no name
il_routine* curr_function_scope_routine();               // null: no function is open
std::string name_for_linker(const il_routine* routine);  // (lowering/) with its types in it
il_namespace* resolve_namespace_alias(il_namespace* entity);
il_namespace* enclosing_namespace_of_class(const il_type* class_type);
bool is_in_unnamed_namespace(const source_corresp* entity);
il_scope* function_scope_of_routine(const il_routine* routine);   // null: no body

init_kind get_variable_initializer(il_variable* variable, il_scope* scope, il_constant*& constant,
                                   il_dynamic_init*& dynamic_init);
il_local_static_variable_init* find_local_static_variable_init(const il_variable* variable, il_scope* scope);
il_vla_dimension* vla_dimension_of_type(const il_type* type);

bool is_builtin_routine(const il_routine* routine);
bool is_asked_for(const il_routine* routine);                 // whether the program calls it or not
bool is_main_function(const il_routine* routine);             // where the program begins: no N::main
bool routine_can_be_called_without_args(const il_routine* routine);
bool is_copy_constructor(const il_routine* routine, const il_type* class_type, type_qualifier_set* qualifiers,
                         bool rvalue_allowed, bool ignore_defaults);
void set_routine_inline_flag(il_routine* routine, bool is_inline);
void mark_routine_defined(il_routine* routine);
il_field* skip_unnamed_fields(il_field* field);

void record_decl_positions(source_corresp* entity, const il_decl_position_supplement& ranges);
void record_value_range(source_corresp* entity, const source_range& range);
void warn_if_deprecated(const source_corresp* entity, const source_position& position); // of its use

// Where a class's tables of virtual functions are defined: with its first virtual function that is neither inline nor
// pure. Who defines that function defines them for all units. A class without one has its own in each unit, unless
// --force_vtbl or --suppress_vtbl say otherwise.
enum table_place : uint8_t { tables_here, tables_for_all, tables_elsewhere };
table_place place_of_tables_of(const il_type* class_type);

int compare_positions(const source_position& a, const source_position& b);   // -1, 0, 1

} // namespace fe
