#include "frontend/overloading/operator_function.h"

#include <cstring>

#include "frontend/scopes/lookup.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// Without a class or an enumeration among them, the language decides.
bool operand_is_overload_candidate(const operand& op) {
  return op.kind != ok_error && (is_class_type(op.type) || is_enum_type(op.type));
}

const symbol_header* operator_function_name(token_kind op) {
  static constexpr const char* kNames[] = {
#define FE_OPERATOR_NAME(kind, text) text,
#include "frontend/symbols/operator_names.def"
#undef FE_OPERATOR_NAME
  };
  const char* text = op == tok_lbracket ? "[]" : token_kind_names[op];
  uint8_t kind = 1;
  for (const char* name : kNames) {
    if (!strcmp(name, text)) return opname_symbol_header(kind);
    ++kind;
  }
  return nullptr;
}

} // namespace

bool call_operator_function(const operator_use& use) {
  if (!operand_is_overload_candidate(use.left) && !(use.right && operand_is_overload_candidate(*use.right)))
    return false;
  const symbol_header* name = operator_function_name(use.op);
  if (!name || !visible_symbol(name)) return false;
  not_supported("calls of operator functions");
  convert_operand_to_error(use.left);
  return true;
}

} // namespace fe
