// Conversions of constants. An implicit one warns when the value changes; a cast means it.
#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/folding/fold_status.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/operation.h"
#include "frontend/il/text.h"
#include "frontend/types/float_value.h"
#include "frontend/types/int_value.h"
#include "frontend/types/target.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

constexpr uint32_t kSaturatingGnuVersion = 30400;

il_expr_node* cast_expression(il_expr_node* expr, il_type* type, bool implicit, bool reinterpret) {
  il_expr_node* cast = make_cast_operation(expr, type);
  cast->is_implicit = implicit;
  cast->is_reinterpret_cast = reinterpret;
  return cast;
}

void retype(il_constant* constant, il_type* new_type, il_expr_node* expr) {
  clear_constant_identity(constant);
  constant->next = nullptr;
  constant->expr = expr;
  constant->type = new_type;
  constant->show_type = true;
}

uint32_t bits_of(const il_type* type) { return uint32_t(skip_typerefs(type)->size) * target.bits_per_char; }

void convert_int_to_float(const il_constant* source, il_constant* result) {
  const il_type* type = skip_typerefs(result->type);
  double value = is_signed_integer_constant(source)
                     ? signed_int64_to_fp(type->float_kind, source->integer_value)
                     : unsigned_int64_to_fp(type->float_kind, uint64_t(source->integer_value));
  set_constant_kind(result, type->kind == tk_float ? ck_float : type->kind == tk_imaginary ? ck_imaginary : ck_complex);
  if (type->kind == tk_float) result->float_value = value;
  if (type->kind == tk_complex) result->complex_value->real = value;
}

// The two parts of any floating value.
il_internal_complex_value parts_of(const il_constant* constant) {
  if (constant->kind == ck_complex) return *constant->complex_value;
  return constant->kind == ck_imaginary ? il_internal_complex_value{0, constant->float_value}
                                        : il_internal_complex_value{constant->float_value, 0};
}

void convert_float_to_float(const il_constant* source, il_constant* result, fold_status& status) {
  const il_type* type = skip_typerefs(result->type);
  auto [real, imag] = parts_of(source);
  bool overflow = false, underflow = false;
  auto convert = [&](double value) {
    fp_status range;
    value = fp_convert(value, type->float_kind, range);
    overflow |= range.overflow;
    underflow |= range.underflow;
    return value;
  };
  switch (type->kind) {
    case tk_float:
      set_constant_kind(result, ck_float);
      result->float_value = convert(real);
      break;
    case tk_imaginary:
      set_constant_kind(result, ck_imaginary);
      result->float_value = convert(imag);
      break;
    default:
      set_constant_kind(result, ck_complex);
      *result->complex_value = {convert(real), convert(imag)};
      break;
  }
  if (overflow || underflow) status.fail(msg_float_does_not_fit_float, overflow ? sev_error : sev_warning);
}

void convert_float_to_int(const il_constant* source, il_constant* result, bool value_required, fold_status& status) {
  double value = parts_of(source).real;
  integer_kind kind = skip_typerefs(result->type)->integer_kind;
  bool is_signed = int_kind_is_signed(kind);
  int64_t converted = 0;
  bool fits;
  if (!is_signed && !fp_is_negative(value)) {
    uint64_t bits = 0;
    fits = fp_to_unsigned_int64(value, bits);
    converted = int64_t(bits);
  } else {
    fits = fp_to_signed_int64(value, converted) && (is_signed || converted >= 0);
  }
  bool saturate = opt.gnu_c_mode && opt.gnu_version >= kSaturatingGnuVersion;
  if (!fits && saturate) converted = fp_to_saturated_integer(value, kind);
  store_folded_integer(converted, result, fits, status, saturate);
  if (fits && !status.message) return;
  bool may_pass = value_required && (opt.gnu_c_mode || (opt.microsoft_mode && !is_cplusplus()));
  status.fail(msg_float_to_int_out_of_range, may_pass ? sev_warning : sev_error);
}

void convert_int_to_pointer(const il_constant* source, il_constant* result, bool implicit, fold_status& status) {
  il_type* type = result->type;
  bool is_difference = source->kind == ck_label_difference;
  if (implicit && (is_difference || source->integer_value)) status.fail(msg_nonzero_int_to_pointer, sev_warning);
  copy_constant_contents(source, result);
  retype_constant(result, type, implicit);
  if (!is_difference) result->integer_value &= int64_t(low_bits_mask(bits_of(type)));
}

void convert_by_kind(const il_constant* source, il_constant* result, uint32_t flags, fold_status& status, folding& f) {
  bool implicit = flags & ccv_implicit;
  il_type* type = result->type;
  type_kind to = skip_typerefs(type)->kind;
  bool to_float = to == tk_float || to == tk_imaginary || to == tk_complex;
  // No constant is cast to half: the cast stays, so that it is reported.
  if (!implicit && to == tk_float && skip_typerefs(type)->float_kind == fk_half) return void(f.not_folded = true);
  switch (skip_typerefs(source->type)->kind) {
    case tk_error: result->type = source->type; return;
    case tk_integer:
      if (to == tk_ptr_to_member) return make_zero_constant_of_type(type, result);
      if (to == tk_integer) return convert_int_to_int(source, result, implicit, status);
      if (source->kind == ck_label_difference && to != tk_pointer) break;
      if (to_float) return convert_int_to_float(source, result);
      if (to == tk_pointer) return convert_int_to_pointer(source, result, implicit, status);
      break;
    case tk_float: case tk_imaginary: case tk_complex:
      if (to == tk_integer) return convert_float_to_int(source, result, f.value_required, status);
      if (to_float) return convert_float_to_float(source, result, status);
      break;
    case tk_pointer: return convert_address_constant(source, result, flags, status, f);
    case tk_nullptr:
      if (to == tk_ptr_to_member) return make_zero_constant_of_type(type, result);
      if (to == tk_pointer) return convert_int_to_pointer(source, result, implicit, status);
      if (to == tk_integer && (flags & ccv_reinterpret)) return convert_int_to_int(source, result, false, status);
      break;
    case tk_ptr_to_member:
      if (to != tk_ptr_to_member) break;
      copy_constant_contents(source, result);
      return retype_constant(result, type, implicit);
    default: break;
  }
  f.not_folded = true;
}

void convert(const il_constant* source, il_constant* result, uint32_t flags, fold_status& status, folding& f) {
  il_type* type = result->type;
  if (source->type == type || f_identical_types(source->type, type)) {
    copy_constant_contents(source, result);
  } else if (is_bool_type(type)) {
    if (constant_truth_value_is_known(source)) set_truth_value(result, !is_zero_or_null_constant(source));
    else f.not_folded = true;
  } else if (is_nullptr_type(type)) {
    set_truth_value(result, false);
    result->show_type = true;
  } else if (is_vector_type(type) && !is_vector_type(source->type) && f.value_required) {
    fill_vector(source, result, flags, f);
  } else if (is_vector_type(type) || is_vector_type(source->type) ||
             (!(flags & ccv_implicit) && opt.vla_enabled && type_contains_vla(type))) {
    f.not_folded = true;
  } else if (source->kind == ck_address) {
    convert_address_constant(source, result, flags, status, f);
  } else {
    convert_by_kind(source, result, flags, status, f);
  }
}

bool stays_ice(const il_type* from, const il_type* to) {
  if (is_integral_type(to)) return is_arithmetic_type(from);
  return !is_cplusplus() && is_void_pointer_type(to) && is_integral_type(from);
}

} // namespace

void convert_int_to_int(const il_constant* source, il_constant* result, bool check_value, fold_status& status) {
  il_type* type = result->type;
  if (is_incomplete_type(type)) return status.fail(msg_incomplete_type_not_allowed);
  if (source->kind == ck_label_difference) {
    set_constant_kind(result, ck_label_difference);
    result->label_subtrahend = source->label_subtrahend;
    result->label_minuend = source->label_minuend;
    return;
  }
  store_folded_integer(source->integer_value, result, false, status);
  if (!check_value || is_ptr_or_ref_type(source->type) || compare_integer_constants(source, result) == 0) return;
  uint32_t width = bits_of(type);
  if (width < bits_of(source->type)) {
    // Did bits get lost that say more than the sign?
    bool is_negative = is_signed_integer_constant(source) && source->integer_value < 0;
    uint64_t value = uint64_t(source->integer_value);
    uint64_t kept = is_negative ? value | ~low_bits_mask(width - 1) : value & low_bits_mask(width);
    if (kept != value) return status.fail(msg_integer_truncated, sev_warning);
  }
  if (!source->wrap_expected) status.fail(msg_integer_sign_change, sev_warning);
}

void retype_constant(il_constant* constant, il_type* new_type, bool implicit) {
  il_expr_node* expr = constant->expr;
  bool keep = !expr || constant->type == new_type || (implicit && f_identical_types(constant->type, new_type));
  retype(constant, new_type, keep ? expr : cast_expression(expr, new_type, implicit, false));
  if (!implicit) constant->is_braced = true;             // for values: from an explicit cast
}

void change_constant_type(il_constant* constant, il_type* new_type) {
  il_expr_node* expr = constant->expr;
  bool keep = !expr || f_identical_types(constant->type, new_type);
  retype(constant, new_type, keep ? expr : cast_expression(expr, new_type, true, false));
}

void type_change_constant_full(il_constant* constant, il_type* new_type, uint32_t flags, folding& f) {
  traced t(5, "type_change_constant_full");
  f.not_folded = false;
  if (f.deferred_message) *f.deferred_message = {};
  bool implicit = flags & ccv_implicit;
  fold_status status;
  il_constant result{};
  init_constant(&result, ck_error);
  result.type = new_type;
  if (constant->kind == ck_error || is_error_type(new_type)) set_error_constant(&result);
  else convert(constant, &result, flags, status, f);
  result.not_ice = constant->not_ice || !stays_ice(constant->type, new_type);

  if (trace.debug_level >= 5) {
    text_output_control out;
    out.text = "type_change_constant of ";
    constant_to_text(constant, false, out);
    out.text += ", result = ";
    constant_to_text(&result, false, out);
    if (status.message)
      out.text += status.severity == sev_error ? " with error" : status.severity == sev_warning ? " with warning" : " with diagnostic";
    fprintf(diag.debug_output_file, "%s\n", out.text.c_str());
  }

  bool failed = status.message && status.severity == sev_error;
  dispose_folding_diagnostic(status, &result, f);
  if (status.inexact && !f.value_required) f.not_folded = true;
  if (f.not_folded) return;

  il_expr_node* expr = nullptr;
  if ((flags & ccv_keep_expression) && constant->expr && !failed) {
    bool is_same = implicit && f_identical_types(constant->type, new_type);
    expr = is_same ? constant->expr
                   : cast_expression(constant->expr, new_type, implicit, (flags & ccv_reinterpret) != 0);
  }
  result.expr = expr;
  *constant = result;
}

void type_change_constant(il_constant* constant, il_type* new_type, bool implicit, bool& not_folded,
                          const source_position& position) {
  folding f;
  f.position = position;
  f.value_required = true;
  type_change_constant_full(constant, new_type, implicit ? ccv_implicit : 0u, f);
  not_folded = f.not_folded;
}

bool is_null_pointer_constant(const il_constant* constant) {
  if (constant->kind != ck_integer) return false;
  const il_type* type = constant->type;
  if (is_nullptr_type(type)) return true;
  if (constant->integer_value || (is_pointer_type(type) && !is_void_pointer_type(type))) return false;      // T()
  if (constant->not_ice) {               // GNU C before 4.5 takes any constant expression that is 0
    bool fits = is_integral_type(type) ? !is_enum_type(type) : opt.gnu_c_mode && is_void_pointer_type(type);
    return is_gnu_mode() && opt.gnu_version < 40500 && fits;
  }
  return !is_enum_type(type) || !is_cplusplus() || opt.cfront_2_1_mode || opt.cfront_3_0_mode;
}

} // namespace fe
