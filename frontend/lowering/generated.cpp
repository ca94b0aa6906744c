#include "frontend/lowering/generated.h"

#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/lowering/state.h"

namespace fe {

il_variable* make_generated_variable(const std::string& name, il_type* type, storage_class storage, il_constant* value) {
  const file_scope_region there;
  il_variable* variable = alloc_variable(storage);
  variable->type = type;
  variable->name = copy_string_to_il(true, name.c_str());
  variable->parent_scope = il.header.primary_scope;
  variable->linkage = storage == sc_static ? lk_internal : lk_c;
  variable->init_kind = value ? initk_static : storage == sc_extern ? initk_none : initk_zero;
  if (value) variable->initializer = value;
  il.header.primary_scope->variables.append(variable);
  return variable;
}

il_variable* make_generated_table(const std::string& name, il_type* row, const std::vector<il_constant*>& rows) {
  const file_scope_region there;
  il_type* type = make_array_type(row, rows.size());
  il_variable* table = make_generated_variable(name, type, sc_static, aggregate_value(type, rows));
  table->is_table = true;
  return table;
}

// --- Values ---

il_constant* integer_value(int64_t value, integer_kind kind) {
  il_constant* constant = alloc_file_scope_constant(ck_integer);
  set_integer_constant(constant, value, kind);
  return constant;
}

il_constant* address_value(il_variable* variable, il_type* pointer) {
  il_constant* constant = alloc_file_scope_constant(ck_integer);
  if (variable) make_variable_address_constant(variable, constant, true);
  constant->type = pointer;
  return constant;
}

il_constant* address_value(il_routine* routine, il_type* pointer) {
  il_constant* constant = alloc_file_scope_constant(ck_integer);
  if (routine) make_routine_address_constant(routine, constant, true);
  constant->type = pointer;
  return constant;
}

il_constant* aggregate_value(il_type* type, const std::vector<il_constant*>& elements) {
  il_constant* constant = alloc_file_scope_constant(ck_aggregate);
  constant->type = type;
  il_list<il_constant> list{};
  for (il_constant* e : elements) list.append(e);
  constant->first_element = list.first;
  constant->last_element = list.last;
  return constant;
}

// --- The library ---

il_variable* runtime_variable(const char* name, il_type* type) {
  il_variable*& variable = lowering.runtime_variables[name];
  return variable ? variable : variable = make_generated_variable(name, type, sc_extern);
}

il_routine* runtime_routine(const char* name, il_type* result, const std::vector<il_type*>& params, bool returns) {
  il_routine*& routine = lowering.runtime_routines[name];
  if (routine) return routine;
  const file_scope_region there;
  routine = alloc_routine();
  routine->name = copy_string_to_il(true, name);
  routine->type = make_routine_type(result);
  for (il_type* type : params) append_param_type(routine->type, type);
  routine->type->routine_supplement->is_prototyped = true;
  routine->type->routine_supplement->is_noreturn = !returns;
  routine->storage_class = sc_extern;
  routine->linkage = lk_c;
  routine->parent_scope = il.header.primary_scope;
  il.header.primary_scope->routines.append(routine);
  return routine;
}

} // namespace fe
