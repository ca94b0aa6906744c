#include <unordered_set>
#include <vector>

#include "frontend/il/alloc.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/il/tree_walk.h"
#include "frontend/lowering/cplusplus.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

void lower_routine_type(il_type* type, bool is_destructor) {
  il_routine_type_supplement& supplement = *type->routine_supplement;
  for (il_param_type* p = supplement.param_types; p; p = p->next) {
    p->type = lowered_parameter_type(p->type);
    p->default_arg = nullptr;
    p->has_default_arg = false;
  }
  const auto add = [&](il_type* parameter) {
    il_param_type* added = alloc_param_type(parameter);
    added->next = supplement.param_types;
    supplement.param_types = added;
  };
  if (is_destructor) add(integer_type(ik_int));
  if (is_passed_by_address(type->return_type)) {
    add(make_pointer_type(type->return_type));
    type->return_type = void_type();
  }
  if (supplement.this_class) add(this_parameter_type(supplement));
  supplement.this_class = nullptr;
  supplement.this_qualifiers = 0;
  supplement.exception_spec = nullptr;
  uint32_t number = 0;
  for (il_param_type* p = supplement.param_types; p; p = p->next) p->number = ++number;
}

void lower_type(il_type* type) {
  switch (type->kind) {
    case tk_pointer: type->is_reference = type->is_rvalue_reference = false; break;
    case tk_class: case tk_struct: case tk_union:
      if (type->kind == tk_class) type->kind = tk_struct;
      type->class_supplement->base_classes = nullptr;
      type->class_supplement->primary_base = nullptr;
      break;
    default: break;
  }
}

} // namespace

il_type* this_parameter_type(const il_routine_type_supplement& type) {
  il_type* object = type.this_class;
  return make_pointer_type(type.this_qualifiers ? make_qualified_type(object, type.this_qualifiers) : object);
}

il_type* lowered_parameter_type(il_type* type) { return is_passed_by_address(type) ? make_pointer_type(type) : type; }

void lower_types(il_scope* file_scope) {
  std::vector<il_type*> types;
  std::unordered_set<const il_type*> of_destructors;
  il_walk_control control;
  control.post_callback = [&](void* entry, il_entry_kind kind) {
    if (kind == iek_type) types.push_back(static_cast<il_type*>(entry));
    if (kind != iek_routine) return;
    const auto* routine = static_cast<il_routine*>(entry);
    if (routine->special_kind == sfk_destructor) of_destructors.insert(skip_typerefs(routine->type));
  };
  walk_file_scope_il(control);
  for (size_t region = 2; region < regions.table.size(); ++region)
    if (regions.table[region].scope) walk_routine_scope_il(int32_t(region), control);
  for (il_type* type : types)
    if (is_class_kind(type->kind) && !type->is_incomplete) make_class_generated_fields(type);
  for (il_type* type : types)
    if (type->kind == tk_routine) lower_routine_type(type, of_destructors.count(type));
  for (il_type* type : types) lower_type(type);
}

} // namespace fe
