// Built-in functions and operators whose value is known while the source is read.
#include <cmath>
#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/folding/fold_status.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity.h"
#include "frontend/types/base_classes.h"
#include "frontend/types/float_value.h"
#include "frontend/types/int_value.h"
#include "frontend/types/target.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// GNU C takes a program's own declarations of "strlen" and "abs" for its functions, while nothing defines them.
bool declares_builtin(const il_routine* routine) {
  if (!opt.gnu_c_mode || routine->is_defined || routine->builtin_function_kind || routine->storage_class == sc_static)
    return false;
  const il_type* type = skip_typerefs(routine->type);
  if (type->kind != tk_routine) return false;
  const il_param_type* param = type->routine_supplement->param_types;
  if (!param || param->next) return false;
  const il_type *result = skip_typerefs(type->return_type), *taken = skip_typerefs(param->type);
  if (result->kind != tk_integer) return false;
  if (!strcmp(routine->name, "abs"))
    return result->integer_kind == ik_int && taken->kind == tk_integer && taken->integer_kind == ik_int;
  return !strcmp(routine->name, "strlen") && result->integer_kind == target.size_t_int_kind && is_pointer_type(taken) &&
         is_char_type(taken->pointed_type);
}

// "clz" for __builtin_clz, __builtin_clzl and __builtin_clzll.
bool is_builtin(const il_routine* routine, const char* family) {
  const char* name = gnu_builtin_name(routine);
  size_t length = strlen(family);
  if (strncmp(name, family, length)) return false;
  name += length;
  return !*name || !strcmp(name, "l") || !strcmp(name, "ll");
}

void begin_int_result(const il_routine* routine, int64_t value, il_constant* result) {
  init_constant(result, ck_integer);
  result->type = skip_typerefs(routine->type)->return_type;
  result->integer_value = value;
}

const il_constant* constant_of(const il_expr_node* node, constant_kind kind) {
  return node->kind == enk_constant && node->constant->kind == kind ? node->constant : nullptr;
}

} // namespace

const char* gnu_builtin_name(const il_routine* routine) {
  constexpr size_t kPrefix = sizeof "__builtin_" - 1;
  if (!routine || !routine->name) return nullptr;
  if (!strncmp(routine->name, "__builtin_", kPrefix)) return routine->name + kPrefix;
  return declares_builtin(routine) ? routine->name : nullptr;
}

static bool fold_bit_count_builtin(const il_routine* routine, const il_expr_node* argument, il_constant* result) {
  const il_constant* constant = constant_of(argument, ck_integer);
  if (!constant || compare_integer_constant_to_int64(constant, 0) < 0) return false;
  uint64_t bits = uint64_t(constant->integer_value);
  int width = int(skip_typerefs(constant->type)->size * target.bits_per_char);
  int count;
  if (is_builtin(routine, "clz")) count = bits ? __builtin_clzll(bits) - (64 - width) : width;
  else if (is_builtin(routine, "ctz")) count = bits ? __builtin_ctzll(bits) : width;
  else if (is_builtin(routine, "ffs")) count = __builtin_ffsll(int64_t(bits));
  else if (is_builtin(routine, "parity")) count = __builtin_parityll(bits);
  else if (is_builtin(routine, "popcount")) count = __builtin_popcountll(bits);
  else return false;
  begin_int_result(routine, count, result);
  return true;
}

static bool fold_fp_classify_builtin(const il_routine* routine, const il_expr_node* argument, il_constant* result) {
  const il_constant* constant = constant_of(argument, ck_float);
  if (!constant) return false;
  double value = constant->float_value;
  bool answer;
  if (is_builtin(routine, "isnan")) answer = fp_is_nan(value);
  else if (is_builtin(routine, "isinf")) answer = fp_is_not_finite(value) && !fp_is_nan(value);
  else if (is_builtin(routine, "isfinite")) answer = !fp_is_not_finite(value);
  else if (is_builtin(routine, "isnormal")) answer = fp_is_normal(value, skip_typerefs(constant->type)->float_kind);
  else return false;
  begin_int_result(routine, answer, result);
  return true;
}

static bool fold_pow_builtin(const il_constant* base, const il_constant* exponent, il_type* result_type,
                             il_constant* result) {
  if (!opt.gnu_c_mode || opt.gnu_version < 30400 || base->kind != ck_float || exponent->kind != ck_float) return false;
  int64_t n;
  if (!fp_to_signed_int64(exponent->float_value, n) || n < 0 || n > 255 || double(n) != exponent->float_value)
    return false;
  fp_status status;
  bool overflow = false;
  double power = base->float_value, value = 1;
  for (;; power = fp_multiply(fk_long_double, power, power, status)) {
    overflow |= status.overflow;
    if (n & 1) value = fp_multiply(fk_long_double, value, power, status);
    overflow |= status.overflow;
    if (!(n >>= 1)) break;
  }
  value = fp_convert(value, skip_typerefs(result_type)->float_kind, status);
  if (overflow || status.overflow) return false;
  init_constant(result, ck_float);
  result->type = result_type;
  result->float_value = value;
  return true;
}

static const il_constant* floating_argument(const il_expr_node* node) { return constant_of(node, ck_float); }

bool fold_builtin_call(const il_routine* routine, const il_expr_node* arguments, il_constant* result) {
  if (!gnu_builtin_name(routine)) return false;
  const il_expr_node* second = arguments ? arguments->next : nullptr;
  il_type* type = skip_typerefs(routine->type)->return_type;
  auto floating = [&](double value) {
    init_constant(result, ck_float);
    result->type = type;
    result->float_value = value;
    return true;
  };
  if (!arguments) {
    bool is_infinite = is_builtin(routine, "inf") || is_builtin(routine, "inff") || is_builtin(routine, "huge_val") ||
                       is_builtin(routine, "huge_valf");
    return is_infinite && floating(fp_make_infinity());
  }
  if (second) {
    bool is_power = is_builtin(routine, "pow") || is_builtin(routine, "powf");
    const il_constant *base = floating_argument(arguments), *exponent = floating_argument(second);
    return is_power && !second->next && base && exponent && fold_pow_builtin(base, exponent, type, result);
  }
  il_constant* string;
  bool has_text = string_literal_of_pointer_expr(arguments, string) && string->char_kind == chk_plain;
  if (has_text && (is_builtin(routine, "nan") || is_builtin(routine, "nanf")))
    return string->string_length == 1 && floating(fp_make_nan());
  if (has_text && !is_cplusplus() && is_builtin(routine, "strlen")) {
    begin_int_result(routine, int64_t(strnlen(string->string_text, string->string_length)), result);
    return true;
  }
  const il_constant* number = constant_of(arguments, ck_integer);
  if (number && !is_cplusplus() && is_builtin(routine, "abs")) {
    if (number->integer_value == INT32_MIN) return false;
    begin_int_result(routine, number->integer_value < 0 ? -number->integer_value : number->integer_value, result);
    return true;
  }
  return fold_bit_count_builtin(routine, arguments, result) || fold_fp_classify_builtin(routine, arguments, result);
}

// --- __builtin_offsetof ---

namespace {

enum offset_problem { op_none, op_not_constant, op_overflow };

// The designator is a selection from a dummy object: (object.a[2]).f. Its parts add up.
offset_problem compute_offsetof(const il_expr_node* node, int64_t& offset) {
  const auto class_of = [](const il_expr_node* object) {
    const il_type* type = skip_typerefs(object->type);
    return type->kind == tk_pointer ? skip_typerefs(type->pointed_type) : type;
  };
  while (node->kind == enk_operation) {
    const il_expr_node *first = node->operands, *second = first->next;
    int64_t step = 0;
    switch (node->op) {
      case eok_dot_field: case eok_points_to_field: {
        const il_type* object = skip_typerefs(first->type);
        if (node->op == eok_points_to_field) object = object->pointed_type;
        step = field_offset(object, second->field);
        break;
      }
      case eok_subscript: case eok_padd: {
        if (!is_pointer_type(first->type)) std::swap(first, second);
        const il_constant* index = constant_of(second, ck_integer);
        if (!index) return op_not_constant;
        step = index->integer_value;
        if (int64_mul(step, int64_t(element_size_for_pointer_arithmetic(first->type)),
                      is_signed_integer_constant(index)))
          return op_overflow;
        break;
      }
      case eok_base_class_cast: step = int64_t(find_base_class(class_of(first), class_of(node))->offset); break;
      default: break;                    // decay, indirection, parentheses: the same place
    }
    if (int64_add(offset, step, true)) return op_overflow;
    node = first;
  }
  return op_none;
}

} // namespace

void fold_builtin_operation(il_expr_node* operation, il_constant* result, const source_position& position,
                            bool& not_folded) {
  not_folded = false;
  init_constant(result, ck_integer);
  result->type = operation->type;
  il_expr_node* operands = operation->builtin_operands;
  switch (operation->builtin_operation_kind) {
    case bok_builtin_offsetof: {
      int64_t offset = 0;
      offset_problem problem = compute_offsetof(operands->next, offset);
      if (problem == op_not_constant) {
        not_folded = true;
        if (opt.gnu_cplusplus_mode) soft_error_at(msg_offset_not_constant, position);
        return;
      }
      if (problem == op_overflow) {
        error_at(msg_internal_overflow, position);
        return set_error_constant(result);
      }
      result->integer_value = offset;
      break;
    }
    case bok_builtin_types_compatible_p:
      result->integer_value =
          f_types_are_compatible(operands->type_operand, operands->next->type_operand, cf_ignore_qualifiers);
      break;
    default: assert(!"other operations have a value as soon as they are read");
  }
}

} // namespace fe
