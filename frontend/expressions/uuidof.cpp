// __uuidof(x): the GUID that "uuid" gives to a class, as an object of the type _GUID.
#include "frontend/classes/class_layout.h"
#include "frontend/classes/state.h"
#include "frontend/declarations/declaration.h"
#include "frontend/declarations/type_name.h"
#include "frontend/diagnostics/trace_line.h"
#include "frontend/expressions/scan_helpers.h"
#include "frontend/folding/fold.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/operands/conversion.h"
#include "frontend/symbols/symbol.h"
#include "frontend/templates/class_template.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// struct _GUID { unsigned Data1; unsigned short Data2, Data3; unsigned char Data4[8]; };, unless a header says it first
il_type* type_of_guid() {
  il_type* type = skip_typerefs(classes.guid_type);
  if (!type->is_incomplete) return classes.guid_type;
  int32_t region;
  switch_to_file_scope_il_region(region);
  const struct { const char* name; il_type* type; } members[] = {
      {"Data1", integer_type(ik_unsigned_int)}, {"Data2", integer_type(ik_unsigned_short)}, {"Data3", integer_type(ik_unsigned_short)},
      {"Data4", make_array_type(integer_type(ik_unsigned_char), 8)}};
  il_field** link = &type->first_field;
  for (const auto& member : members) {
    il_field* field = *link = alloc_field();
    field->name = member.name;
    field->type = member.type;
    link = &field->next;
  }
  type->is_incomplete = false;
  do_class_layout(type);
  switch_to_il_region(region);
  return classes.guid_type;
}

// The class itself, or the only one of its bases that has one.
il_type* class_with_uuid(il_type* type) {
  type = skip_typerefs(innermost_array_element_type(type));
  if (type->kind == tk_pointer) type = skip_typerefs(type->pointed_type);
  const bool is_class = is_class_kind(type->kind);
  if (is_class && type->is_incomplete) complete_class_instance(type);    // which brings the template's GUID, and bases
  if (is_class && type->is_incomplete && !guid_of(type)) read_attributes_of_declaration(type);
  if ((is_class || is_enum_type(type)) && guid_of(type)) return type;
  if (!is_class) return nullptr;
  il_type* found = nullptr;
  for (const il_base_class* base = type->class_supplement->base_classes; base; base = base->next) {
    il_type* own = base->is_direct ? class_with_uuid(base->type) : nullptr;
    if (own && found) return nullptr;
    if (own) found = own;
  }
  return found;
}

// named-class: '__uuidof' '(' (type-name | expression) ')'
// At "__uuidof". False: reported. Null, of a null pointer: the GUID of zeros.
bool scan_named_class(il_type*& named, source_position& end) {
  const source_position start = lex.curr_token_position;
  get_token();
  if (lex.curr_token != tok_lparen) return error_here_and_flush_tokens(msg_exp_lparen), false;
  il_type* type;
  bool is_null = false;
  {
    expr_context context{ek_unevaluated};
    context.unevaluated_cleanup_deferred = true;
    open_bracket bracket(tok_rparen);
    if (token_starts_declaration(dp_operand)) {
      type = type_name();
    } else {
      operand value;
      scan_expr(value);
      type = value.type;
      is_null = value.kind == ok_constant && is_null_pointer_constant(&value.constant);
    }
    end = bracket.close(msg_exp_rparen);
  }
  if (is_reference_type(type)) type = skip_typerefs(type)->pointed_type;
  named = is_null || is_error_type(type) ? nullptr : class_with_uuid(type);
  if (!named && !is_null && !is_error_type(type)) error_in_expr_at(msg_uuidof_without_uuid, start);
  trace_line("uuidof", 3, "uuid_str = %s", named ? guid_of(named) : is_null ? "" : "<null>");
  return named || is_null;
}

} // namespace

// guid-of-class: named-class
const char* scan_guid_of_class() {
  full_expr_context context(ek_normal);
  il_type* named;
  source_position end;
  if (!scan_named_class(named, end)) return nullptr;
  return named ? guid_of(named) : "00000000-0000-0000-0000-000000000000";
}

// uuidof-operator: named-class
void scan_uuidof_operator(operand& op, uint32_t) {
  const source_position start = lex.curr_token_position;
  if (in_expression_of(ek_integral_constant)) error_in_expr_at(msg_bad_integral_constant_operator, start);
  il_type* named;
  source_position end;
  if (!scan_named_class(named, end)) return init_error_operand(op);
  il_constant address{};
  init_constant(&address, ck_address);
  address.address_base_kind = abk_uuidof;
  address.address_type = named ? named : void_type();    // void: the GUID of zeros
  address.type = make_pointer_type(type_of_guid());
  make_operand_from_constant(&address, op);
  dereference_operand(op);
  set_operand_positions(op, start, end, &start);
}

} // namespace fe
