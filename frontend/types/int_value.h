// Integer values of the target: 64 bits, signed or not, with overflow reported. An operation leaves its
// wrapped result in the first operand and answers whether it overflowed.
#pragma once
#include "frontend/il/expr.h"
#include "frontend/il/type.h"

namespace fe {

bool int64_add(int64_t& a, int64_t b, bool is_signed);
bool int64_sub(int64_t& a, int64_t b, bool is_signed);
bool int64_mul(int64_t& a, int64_t b, bool is_signed);
bool int64_div(int64_t& a, int64_t b, bool is_signed);   // by 0: overflow, result 0
bool int64_rem(int64_t& a, int64_t b, bool is_signed);
bool int64_add_mixed(int64_t& a, bool a_signed, int64_t b, bool b_signed);
bool int64_sub_mixed(int64_t& a, bool a_signed, int64_t b, bool b_signed);
bool int64_negate(int64_t& a);
bool int64_shift_left(int64_t& a, uint32_t count);
void int64_shift_right(int64_t& a, uint32_t count, bool is_signed, bool arithmetic);
uint64_t low_bits_mask(uint32_t count);
int compare_int64_values(int64_t a, bool a_signed, int64_t b, bool b_signed); // -1, 0, 1

bool int_kind_is_signed(integer_kind kind);
int64_t integer_kind_max_value(integer_kind kind);       // bits of the value; unsigned kinds: read as uint64_t
int64_t integer_kind_min_value(integer_kind kind);
bool int64_value_fits_kind(int64_t value, bool is_signed, integer_kind kind);
integer_kind integer_kind_for_size(uint32_t bits, bool is_signed); // ik_none: there is none

// Integer constants.
bool is_signed_integer_constant(const il_constant* constant);
int compare_integer_constants(const il_constant* a, const il_constant* b);
int compare_integer_constant_to_int64(const il_constant* constant, int64_t value);
int64_t integer_constant_value_as_signed(const il_constant* constant, bool& is_too_large);
bool integer_range_fits_kind(const il_constant* low, const il_constant* high, integer_kind kind);
bool integer_constant_is_kind_max(const il_constant* constant, integer_kind kind);

} // namespace fe
