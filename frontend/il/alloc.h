// Making IL records. Each record has its alloc_ function, which knows the region (il/records.def) and
// the start values. Kinds can change later: set_*_kind clears the fields of the kind and makes the
// supplement that it needs.
#pragma once
#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"

namespace fe {

// il_field* alloc_field() and its like, for all records that take no argument.
#define FE_PLAIN(name) il_##name* alloc_##name();
#define FE_OWN(name)
#define FE_TEXT(name)
#define FE_RECORD(name, region, allocator, title) FE_##allocator(name)
#include "frontend/il/records.def"
#undef FE_RECORD
#undef FE_PLAIN
#undef FE_OWN
#undef FE_TEXT

il_constant* alloc_constant(constant_kind kind);
il_constant* alloc_file_scope_constant(constant_kind kind);
il_param_type* alloc_param_type(il_type* type);
il_based_type_list_member* alloc_based_type_list_member(derivation_kind kind, il_type* base); // in the base's region
il_template_arg* alloc_template_arg(template_arg_kind kind);
il_type* alloc_type(type_kind kind);
il_dynamic_init* alloc_dynamic_init(dynamic_init_kind kind);
il_variable* alloc_variable(storage_class storage);      // automatic ones in the current region
il_expr_node* alloc_expr_node(expr_node_kind kind);
il_statement* alloc_statement(statement_kind kind);
il_constructor_init* alloc_constructor_init(uint8_t kind);
il_pragma* alloc_pragma(uint8_t kind);
il_object_lifetime* alloc_object_lifetime(object_lifetime_kind kind);
il_namespace* alloc_namespace(bool is_alias);
il_scope* alloc_scope(scope_kind kind, int32_t number, void* assoc);
il_decl_position_supplement* alloc_decl_position_supplement(bool in_file_scope);

void set_type_kind(il_type* type, type_kind kind);
void set_constant_kind(il_constant* constant, constant_kind kind);
void set_expr_node_kind(il_expr_node* node, expr_node_kind kind);
void set_statement_kind(il_statement* statement, statement_kind kind);
void set_scope_kind(il_scope* scope, scope_kind kind, void* assoc);
void set_routine_special_kind(il_routine* routine, special_function_kind kind);
void set_dynamic_init_kind(il_dynamic_init* init, dynamic_init_kind kind);

// Start values for records that lie elsewhere, or begin anew.
void init_source_corresp(source_corresp* header);
void init_constant(il_constant* constant, constant_kind kind);
void init_type(il_type* type, type_kind kind);
void init_variable(il_variable* variable);
void reset_class_type_to_declaration(il_type* class_type);

// Raw entries with their hidden prefix, all zero: in the current region, the unit's file scope, the
// primary unit's, or where another entry lies.
void* alloc_il_entry(size_t size);
void* alloc_file_scope_il_entry(size_t size);
void* alloc_in_primary_file_scope_region(size_t size);
void* alloc_in_same_region_as(const void* entry, size_t size);

// Texts.
const char* copy_string_to_il(bool in_file_scope, const char* text); // else region 0
const char* copy_counted_string_to_il(bool in_file_scope, const char* bytes, size_t count);
char* alloc_string_literal_text(size_t size);

uint32_t print_il_table_use();         // returns the total
uint32_t print_il_statistics();

} // namespace fe
