// What the files that rewrite C++ tell each other about classes, functions and names.
#pragma once
#include <string>
#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/region.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"

namespace fe {

// Every function body that is read. Others still lie in a precompiled header: nobody needs them, and there are no
// classes in them.
template <class Visit> void for_each_body(const Visit& visit) {
  for (size_t region = 2; region < regions.table.size(); ++region)
    if (il_scope* body = regions.table[region].scope) visit(body);
}

// --- Classes (class_fields.cpp) ---

// An object of a class that can't be copied bit by bit is passed by its address; who calls makes and destroys it.
bool is_passed_by_address(const il_type* type);

// The parts of an object that no source names become fields: "__b_A" for the base A.
void make_class_generated_fields(il_type* class_type);
struct generated_field { const char* name; il_type* type; };
il_type* make_generated_class(std::initializer_list<generated_field> fields, type_kind kind = tk_struct); // laid out as C does
il_field* base_field(const il_base_class* base);         // null: an empty base, which has no place of its own

// --- Virtual functions (virtual_functions.cpp) ---

// An entry of a table, and a pointer to a member function: {d, i, f}.
enum table_entry_part { entry_adjustment, entry_number, entry_function };
il_type* table_entry_type();
il_field* table_entry_field(table_entry_part part);
il_variable* virtual_table(il_type* class_type, const il_base_class* base);    // null: the class's own
void define_virtual_tables(const il_scope* scope);       // those that other units use, too
bool needs_own_table(const il_base_class* base);
bool is_behind_virtual_base(const il_base_class* base);                        // or one itself
void lower_member_pointer(il_constant* constant);

// --- Constructors and destructors that do nothing (idle_objects.cpp) ---

bool does_nothing(const il_statement* s);                // a list
void find_idle_routines();                               // before the first body is lowered
void prune_ctor_dtor_lifetimes(il_scope* body);          // what has nothing to do at its end doesn't end
void remove_idle_calls(il_dynamic_init* init, const char* kind = "");          // kind: "new ", for the trace
void remove_idle_destruction(il_dynamic_init* init, const char* kind);

// --- Types at run time (type_info.cpp) ---

il_variable* type_info_variable(il_type* type);
void lower_type_info_address(il_constant* constant);
void lower_uuidof_constant(il_constant* constant);       // guids.cpp

// --- Functions (types.cpp) ---

inline const il_routine_type_supplement& routine_supplement_of(const il_routine* routine) {
  const il_type* type = routine->type;
  while (type->kind == tk_typeref) type = type->referenced_type;
  return *type->routine_supplement;
}
il_type* this_parameter_type(const il_routine_type_supplement& type);
il_type* lowered_parameter_type(il_type* type);
void lower_types();                                      // behind the last body

// --- Names (names.cpp) ---

std::string type_code(const il_type* type);                                    // "PCi": const int *
const char* tag_name(const il_type* type);               // of a class or an enumeration; one without a name gets it here
// Of a table of virtual functions; `base`: whose objects in those of the class have it. Null: the class itself.
std::string table_name(const il_type* class_type, const il_base_class* base);
void name_entities(il_scope* file_scope);                // while classes and namespaces still hold their members

// --- Promotion (promotion.cpp) ---

void promote_members(il_scope* file_scope);

} // namespace fe
