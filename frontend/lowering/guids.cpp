// __uuidof(S) is the address of 16 bytes:
//
//     struct __declspec(uuid("12345678-9abc-def0-1234-56789abcdef0")) S;
//     static const struct _GUID __uuid__1 = {0x12345678, 0x9abc, 0xdef0, {0x12, 0x34, 0x56, 0x78, ...}};
#include <cstring>
#include <string>
#include <vector>

#include "frontend/il/constant.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/lowering/cplusplus.h"
#include "frontend/lowering/generated.h"
#include "frontend/lowering/state.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// Of a text that the "uuid" attribute has checked.
il_constant* next_number(const char*& text, int digits, integer_kind kind) {
  if (*text == '-') ++text;
  const std::string number(text, size_t(digits));
  text += digits;
  return integer_value(int64_t(std::stoull(number, nullptr, 16)), kind);
}

// Programs that declare _GUID give it an unsigned long, which can have 8 bytes: they read what they declared.
integer_kind first_kind() {
  const il_type* declared = il.header.primary_scope->types;
  while (declared && !(is_class_kind(declared->kind) && declared->name && !strcmp(declared->name, "_GUID")))
    declared = declared->next;
  const il_field* first = declared ? declared->first_field : nullptr;
  return first && is_integral_type(first->type) && skip_typerefs(first->type)->size == 8 ? ik_unsigned_long_long
                                                                                         : ik_unsigned_int;
}

il_type* guid_type() {
  il_type*& type = lowering.guid_type;
  il_type* number = integer_type(ik_unsigned_short);
  if (!type)
    type = make_generated_class({{"Data1", integer_type(first_kind())}, {"Data2", number}, {"Data3", number},
                                 {"Data4", make_array_type(integer_type(ik_unsigned_char), 8)}});
  return type;
}

il_variable* guid_variable(const std::string& guid) {
  il_variable*& variable = lowering.guids[guid];
  if (variable) return variable;
  const file_scope_region there;
  const char* text = guid.c_str();
  il_constant* first = next_number(text, 8, skip_typerefs(guid_type()->first_field->type)->integer_kind);
  il_constant* second = next_number(text, 4, ik_unsigned_short);
  il_constant* third = next_number(text, 4, ik_unsigned_short);
  std::vector<il_constant*> bytes;
  for (int i = 0; i < 8; ++i) bytes.push_back(next_number(text, 2, ik_unsigned_char));
  il_constant* last = aggregate_value(make_array_type(integer_type(ik_unsigned_char), 8), bytes);
  return variable = make_generated_variable("__uuid__" + std::to_string(lowering.guids.size()), guid_type(), sc_static,
                                            aggregate_value(guid_type(), {first, second, third, last}));
}

} // namespace

void lower_uuidof_constant(il_constant* constant) {
  il_type* named = skip_typerefs(constant->address_type);
  const char* guid = is_void_type(named) ? nullptr : guid_of(named);
  il_type* type = constant->type;
  make_variable_address_constant(guid_variable(guid ? guid : "00000000-0000-0000-0000-000000000000"), constant, true);
  constant->type = type;
}

} // namespace fe
