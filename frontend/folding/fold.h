// Folding: what can be worked out while the source is read, is.
//
//   int a[sizeof(int) * 2]        8, and no operation is built
//   x = 2147483647 + 1            -2147483648, with a warning
//   int b[1 / 0]                  an error: a constant is required here
//   x = 1 / 0                     a warning; the division stays for the running program
//
// Operands are constants that the caller holds. The result goes into another one that the caller holds
// (it is overwritten always, with an error constant when nothing came of it), or, for conversions, into
// the constant itself. shareable_constant makes an IL entry of it.
#pragma once
#include "frontend/diagnostics/report.h"
#include "frontend/il/expr.h"
#include "frontend/il/type.h"

namespace fe {

// One fold: what is wanted of it, and what came of it beside the value.
struct folding {
  source_position position{};            // where problems are reported
  bool value_required = false;           // a constant is needed: what prevents one is an error
  bool diagnose = true;
  message_id* deferred_message = nullptr; // gets the message of an error instead of its report; 0: none

  bool not_folded = false;               // the operation has to be built
};

// --- Operations ---

void binary_operation(expr_operator_kind op, const il_constant* left, const il_constant* right, il_type* result_type,
                      il_constant* result, folding& f);
void unary_operation(expr_operator_kind op, const il_constant* operand, il_type* result_type, il_constant* result,
                     folding& f);
message_id check_shift_count(const il_constant* count, const il_type* shifted_type); // 0: it's fine

// Is it known now whether the constant counts as true? (An external symbol may be at address 0.)
bool constant_truth_value_is_known(const il_constant* constant);
bool is_zero_or_null_constant(const il_constant* constant); // false of a pointer that was converted, too

// --- Conversions, in place: a constant that doesn't fold stays as it is ---

enum constant_conversion_flags : uint32_t {
  ccv_implicit = 1,                      // no cast stands in the source: changed values give warnings
  ccv_reinterpret = 2,
  ccv_keep_expression = 4                // the expression that the constant came from, in a cast
};
void type_change_constant_full(il_constant* constant, il_type* new_type, uint32_t flags, folding& f);
// The usual case: a value is required, problems are reported.
void type_change_constant(il_constant* constant, il_type* new_type, bool implicit, bool& not_folded,
                          const source_position& position);
void retype_constant(il_constant* constant, il_type* new_type, bool implicit); // the value stays as it is
void change_constant_type(il_constant* constant, il_type* new_type);

bool is_null_pointer_constant(const il_constant* constant);

// --- Addresses: of variables, functions, strings and labels, and bytes beyond them ---

bool fold_address_constant(const il_expr_node* pointer, il_constant* result);
bool fold_lvalue_address_constant(const il_expr_node* lvalue, il_constant* result);
bool variable_address_is_constant(const il_variable* variable);
uint64_t element_size_for_pointer_arithmetic(const il_type* pointer_type);
bool is_string_literal_address(const il_constant* constant, il_constant*& string);
bool string_literal_of_pointer_expr(const il_expr_node* pointer, il_constant*& string);

// --- Built-in functions and operators ---

// "clz" for __builtin_clz; null: its calls are no constants.
const char* gnu_builtin_name(const il_routine* routine);
// A call of one of GNU C's functions: __builtin_clz(8), __builtin_strlen("abc").
bool fold_builtin_call(const il_routine* routine, const il_expr_node* arguments, il_constant* result);
// The value of an enk_builtin_operation node.
void fold_builtin_operation(il_expr_node* operation, il_constant* result, const source_position& position,
                            bool& not_folded);

} // namespace fe
