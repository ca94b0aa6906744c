#include "frontend/types/int_value.h"

#include "frontend/base/settings.h"
#include "frontend/types/target.h"
#include "frontend/types/type_size.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

constexpr int64_t kMin = INT64_MIN;

uint32_t width_of(integer_kind kind) {
  uint64_t size;
  uint32_t alignment;
  integer_kind_size_and_alignment(kind, size, alignment);
  return uint32_t(size) * target.bits_per_char;
}

template <class Compute> bool checked(int64_t& a, int64_t b, bool is_signed, Compute compute) {
  if (is_signed) return compute(a, b, &a);
  uint64_t result;
  bool overflow = compute(uint64_t(a), uint64_t(b), &result);
  a = int64_t(result);
  return overflow;
}

} // namespace

bool int64_add(int64_t& a, int64_t b, bool is_signed) {
  return checked(a, b, is_signed, [](auto x, auto y, auto* result) { return __builtin_add_overflow(x, y, result); });
}
bool int64_sub(int64_t& a, int64_t b, bool is_signed) {
  return checked(a, b, is_signed, [](auto x, auto y, auto* result) { return __builtin_sub_overflow(x, y, result); });
}
bool int64_mul(int64_t& a, int64_t b, bool is_signed) {
  return checked(a, b, is_signed, [](auto x, auto y, auto* result) { return __builtin_mul_overflow(x, y, result); });
}

bool int64_div(int64_t& a, int64_t b, bool is_signed) {
  if (b == 0) {
    a = 0;
    return true;
  }
  if (is_signed && a == kMin && b == -1) return true;
  a = is_signed ? a / b : int64_t(uint64_t(a) / uint64_t(b));
  return false;
}

bool int64_rem(int64_t& a, int64_t b, bool is_signed) {
  if (b == 0) {
    a = 0;
    return true;
  }
  if (is_signed) a = b == -1 ? 0 : a % b;
  else a = int64_t(uint64_t(a) % uint64_t(b));
  return false;
}

bool int64_negate(int64_t& a) {
  int64_t negated = 0;
  bool overflow = int64_sub(negated, a, true);
  a = negated;
  return overflow;
}

// Operands of different signedness, as in pointer arithmetic: the result has the signedness of `a`, and a
// negative operand may take an unsigned one below zero, but nothing may pass the top.
bool int64_add_mixed(int64_t& a, bool a_signed, int64_t b, bool b_signed) {
  int64_t signed_operand = a_signed ? a : b;
  bool overflow = int64_add(a, b, a_signed);
  return a_signed == b_signed ? overflow : compare_int64_values(signed_operand, true, a, a_signed) > 0;
}

bool int64_sub_mixed(int64_t& a, bool a_signed, int64_t b, bool b_signed) {
  int64_t before = a;
  bool overflow = int64_sub(a, b, a_signed);
  if (a_signed == b_signed) return overflow;
  int order = compare_int64_values(before, a_signed, a, a_signed);
  return b_signed && b < 0 ? order > 0 : order < 0;
}

bool int64_shift_left(int64_t& a, uint32_t count) {
  if (count == 0) return false;
  uint64_t value = uint64_t(a);
  bool lost = count >= 64 ? value != 0 : value >> (64 - count) != 0;
  a = count >= 64 ? 0 : int64_t(value << count);
  return lost;
}

void int64_shift_right(int64_t& a, uint32_t count, bool is_signed, bool arithmetic) {
  bool fill = is_signed && arithmetic && a < 0;
  if (count >= 64) a = fill ? -1 : 0;
  else a = fill ? a >> count : int64_t(uint64_t(a) >> count);
}

uint64_t low_bits_mask(uint32_t count) { return count == 0 ? 0 : ~uint64_t(0) >> (64 - count); }

int compare_int64_values(int64_t a, bool a_signed, int64_t b, bool b_signed) {
  bool a_negative = a_signed && a < 0, b_negative = b_signed && b < 0;
  if (a_negative != b_negative) return a_negative ? -1 : 1;
  return uint64_t(a) < uint64_t(b) ? -1 : uint64_t(a) > uint64_t(b);
}

// --- Kinds ---

bool int_kind_is_signed(integer_kind kind) {
  switch (kind) {
    case ik_char: return target.plain_char_is_signed;
    case ik_signed_char: case ik_short: case ik_int: case ik_long: case ik_long_long: return true;
    default: return false;
  }
}

int64_t integer_kind_max_value(integer_kind kind) {
  return int64_t(low_bits_mask(width_of(kind) - int_kind_is_signed(kind)));
}
int64_t integer_kind_min_value(integer_kind kind) {
  return int_kind_is_signed(kind) ? ~integer_kind_max_value(kind) : 0;
}

bool int64_value_fits_kind(int64_t value, bool is_signed, integer_kind kind) {
  return compare_int64_values(value, is_signed, integer_kind_max_value(kind), int_kind_is_signed(kind)) <= 0;
}

integer_kind integer_kind_for_size(uint32_t bits, bool is_signed) {
  if (bits % target.bits_per_char) return ik_none;
  bool skip_char = opt.gnu_c_mode || opt.gnu_cplusplus_mode;
  for (int kind = skip_char ? ik_signed_char : ik_char; kind < ik_none; ++kind)
    if (width_of(integer_kind(kind)) == bits && int_kind_is_signed(integer_kind(kind)) == is_signed)
      return integer_kind(kind);
  return ik_none;
}

// --- Constants ---

bool is_signed_integer_constant(const il_constant* constant) {
  const il_type* type = skip_typerefs(constant->type);
  return type->kind == tk_integer && int_kind_is_signed(type->integer_kind);
}

int compare_integer_constants(const il_constant* a, const il_constant* b) {
  return compare_int64_values(a->integer_value, is_signed_integer_constant(a), b->integer_value,
                              is_signed_integer_constant(b));
}
int compare_integer_constant_to_int64(const il_constant* constant, int64_t value) {
  return compare_int64_values(constant->integer_value, is_signed_integer_constant(constant), value, true);
}

int64_t integer_constant_value_as_signed(const il_constant* constant, bool& is_too_large) {
  is_too_large = !is_signed_integer_constant(constant) && constant->integer_value < 0;
  return constant->integer_value;
}

bool integer_range_fits_kind(const il_constant* low, const il_constant* high, integer_kind kind) {
  bool is_signed = int_kind_is_signed(kind);
  return compare_int64_values(low->integer_value, is_signed_integer_constant(low), integer_kind_min_value(kind),
                              is_signed) >= 0 &&
         compare_int64_values(high->integer_value, is_signed_integer_constant(high), integer_kind_max_value(kind),
                              is_signed) <= 0;
}

bool integer_constant_is_kind_max(const il_constant* constant, integer_kind kind) {
  return compare_int64_values(constant->integer_value, is_signed_integer_constant(constant),
                              integer_kind_max_value(kind), int_kind_is_signed(kind)) == 0;
}

} // namespace fe
