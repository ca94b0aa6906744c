// What a running program knows of its types: an object for each that "typeid", a cast or an exception asks for.
//
//     struct { { __vptr } base; const char *name; char *id; const base_class_entry *bc; }
//
// `id` is the same address in all units that know the type, null for what one unit alone can name. `bc` names the
// bases: {type, offset, flags}.
#include <string>
#include <utility>
#include <vector>

#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/il/text.h"
#include "frontend/lowering/body_lowering.h"
#include "frontend/lowering/generated.h"
#include "frontend/lowering/linkage.h"
#include "frontend/lowering/state.h"
#include "frontend/types/base_classes.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

enum base_class_flag { bcf_virtual = 1, bcf_last = 2, bcf_public = 4, bcf_ambiguous = 8, bcf_direct = 16 };

il_type* record_type() {
  il_type*& type = lowering.type_info_type;
  if (type) return type;
  il_type *pointer = make_pointer_type(void_type()),
          *text = make_pointer_type(make_qualified_type(integer_type(ik_char), tq_const));
  type = make_generated_class(
      {{"__vptr", pointer}, {"name", text}, {"id", make_pointer_type(integer_type(ik_char))}, {"bc", pointer}});
  return type;
}

il_type* base_entry_type() {
  il_type*& type = lowering.base_entry_type;
  if (!type)
    type = make_generated_class({{"tinfo", make_pointer_type(record_type())},
                                 {"offset", integer_type(ik_int)},
                                 {"flags", integer_type(ik_unsigned_char)}});
  return type;
}

il_constant* text_constant(const std::string& text, il_type* pointer) {
  il_constant* literal = alloc_file_scope_constant(ck_string);
  literal->string_length = text.size() + 1;
  literal->string_text = copy_counted_string_to_il(true, text.c_str(), text.size() + 1);
  literal->type = string_literal_type(text.size() + 1);
  il_constant* constant = alloc_file_scope_constant(ck_integer);
  make_constant_address_constant(literal, constant);
  constant->type = pointer;
  return constant;
}

il_variable* base_class_table(const il_type* class_type, const std::string& name) {
  std::vector<il_constant*> rows;
  il_constant* flags = nullptr;
  for (il_base_class* b = class_type->class_supplement->base_classes; b; b = b->next) {
    if (!b->is_direct && !b->is_virtual && !b->is_ambiguous) continue;
    flags = integer_value((b->is_virtual ? bcf_virtual : 0) | (b->is_direct ? bcf_direct : 0) |
                              (b->is_ambiguous ? bcf_ambiguous : 0) |
                              (access_on_way(preferred_path(b)) == ak_public ? bcf_public : 0),
                          ik_unsigned_char);
    rows.push_back(aggregate_value(
        base_entry_type(),
        {address_value(type_info_variable(b->type), base_entry_type()->first_field->type),
         integer_value(int64_t(b->is_virtual ? b->vbase_pointer_offset : b->offset), ik_int), flags}));
  }
  if (rows.empty()) return nullptr;
  flags->integer_value |= bcf_last;
  return make_generated_table(name, base_entry_type(), rows);
}

} // namespace

il_variable* type_info_variable(il_type* type) {
  type = skip_typerefs(type);
  const std::string code = type_code(type);
  il_variable*& info = lowering.type_infos[code];
  if (info) return info;
  const file_scope_region there;
  il_variable* made = info = make_generated_variable("__T_" + code, record_type(), sc_static);
  il_variable* id = nullptr;
  if (!is_type_of_one_unit(type)) {
    id = make_generated_variable("__TID_" + code, integer_type(ik_char), sc_unspecified);
    id->is_weak = true;
    id->visibility = most_restrictive_class_visibility(type);
  }
  text_output_control name;
  name.expand_typedefs = true;                             // whoever asks first
  type_to_text(type, name);
  il_variable* bases =
      is_class_type(type) && type->class_supplement->base_classes ? base_class_table(type, "__BC_" + code) : nullptr;
  const il_field* field = record_type()->first_field;
  const auto next = [&] { return std::exchange(field, field->next)->type; };
  il_type *vptr = next(), *text = next(), *id_type = next(), *bc = next();
  made->init_kind = initk_static;
  made->initializer = aggregate_value(made->type, {integer_value(0, ik_int), text_constant(name.text, text),
                                                   address_value(id, id_type), address_value(bases, bc)});
  made->initializer->first_element->type = vptr;
  return made;
}

// The address that "typeid" of a type stands for.
void lower_type_info_address(il_constant* constant) {
  il_type* type = constant->type;
  make_variable_address_constant(type_info_variable(constant->address_type), constant, true);
  constant->type = type;
}

static il_expr_node* info_operand(il_type* type) {
  return make_cast_operation(make_variable_address_operand(type_info_variable(type)), make_pointer_type(void_type()));
}

il_expr_node* body_lowering::lower_typeid(il_expr_node* node) {
  if (!node->expr_operand)
    return make_indirection_operation(
        make_cast_operation(info_operand(node->type_operand), make_pointer_type(node->type)));
  // *__get_typeid(object ? its table : 0)
  il_expr_node *before = nullptr, *object = keep(address_of(lower(node->expr_operand)), before);
  const il_type* class_type = skip_typerefs(node->type_operand);
  il_expr_node* table = table_pointer(again(object), class_type->class_supplement->vtbl_pointer_offset);
  table->is_lvalue = false;
  il_type* pointer = make_pointer_type(void_type());
  il_expr_node* condition = object;
  condition->next = make_cast_operation(table, pointer);
  condition->next->next = make_cast_operation(make_integer_operand(0, ik_int), pointer);
  il_expr_node* call =
      call_of(runtime_routine("__get_typeid", pointer, {pointer}), {make_operation(eok_question, pointer, condition)});
  call->type = pointer;
  return sequence(before, make_indirection_operation(make_cast_operation(call, make_pointer_type(node->type))));
}

// __dynamic_cast(object, its table, the type wanted, object, its type)
il_expr_node* body_lowering::lower_dynamic_cast(il_expr_node* node) {
  const bool is_reference = node->op == eok_ref_dynamic_cast;
  il_expr_node *object = node->operands, *before = nullptr;
  if (is_reference) object = address_of(object);
  il_type* result = is_reference ? make_pointer_type(node->type) : node->type;
  il_type* target = skip_typerefs(skip_typerefs(result)->pointed_type);
  il_type* source = skip_typerefs(skip_typerefs(object->type)->pointed_type);
  object = keep(object, before);
  il_type* pointer = make_pointer_type(void_type());
  il_routine* routine = runtime_routine(is_reference ? "__dynamic_cast_ref" : "__dynamic_cast", pointer,
                                        {pointer, pointer, pointer, pointer, pointer});
  il_expr_node* table = table_pointer(again(object), source->class_supplement->vtbl_pointer_offset);
  table->is_lvalue = false;
  const auto as_pointer = [&](il_expr_node* e) { return make_cast_operation(e, pointer); };
  il_expr_node* wanted = is_void_type(target) ? as_pointer(make_integer_operand(0, ik_int)) : info_operand(target);
  il_expr_node* call = call_of(
      routine, {as_pointer(again(object)), as_pointer(table), wanted, as_pointer(again(object)), info_operand(source)});
  call->type = pointer;
  il_expr_node* condition = again(object);
  condition->next = make_cast_operation(call, result);
  condition->next->next = make_cast_operation(make_integer_operand(0, ik_int), result);
  il_expr_node* value = sequence(before, make_operation(eok_question, result, condition));
  if (!is_reference) return value;
  value = make_indirection_operation(value);
  value->is_lvalue = node->is_lvalue;
  return value;
}

} // namespace fe
