// The target's types: sizes, alignments and the kinds behind wchar_t, size_t and their like. Defaults
// are those of a 32-bit GPU; the options march, opencl and signed_chars change them, and
// derive_target_configuration completes what follows from them.
#pragma once
#include "frontend/il/type.h"

namespace fe {

struct size_and_alignment { uint32_t size, alignment; };       // bytes

struct target_description {
  uint32_t bits_per_char = 8;
  bool plain_char_is_signed = true;
  size_and_alignment short_type{2, 2}, int_type{4, 4}, long_type{8, 8}, long_long_type{8, 8};
  size_and_alignment pointer{4, 4}, far_pointer{4, 4}, near_pointer{2, 2};
  size_and_alignment half_type{2, 2}, float_type{4, 4}, double_type{8, 8}, long_double_type{8, 8};
  size_and_alignment ptr_to_data_member{4, 4}, ptr_to_member_function{8, 4};
  uint32_t largest_default_alignment = 16;                     // of "aligned" without a value
  uint64_t largest_object = ~uint64_t(0);                      // bytes
  integer_kind wchar_t_int_kind = ik_unsigned_short;
  integer_kind char16_t_int_kind = ik_unsigned_short;
  integer_kind char32_t_int_kind = ik_unsigned_int;
  integer_kind size_t_int_kind = ik_unsigned_int;
  integer_kind ptrdiff_t_int_kind = ik_int;
  integer_kind bool_int_kind = ik_unsigned_char;
  integer_kind intmax_int_kind = ik_long_long;
  bool signed_right_shift_is_arithmetic = true;
  bool shift_count_is_modulo = false;                          // of the width; else larger counts shift everything out
  // Derived:
  integer_kind plain_char_text_kind = ik_none;                 // kind of a character literal's char
  integer_kind int_kind_of_bits[4][2] = {{ik_none, ik_none},
                                         {ik_none, ik_none},
                                         {ik_none, ik_none},
                                         {ik_none, ik_none}};  // 8, 16, 32, 64; signed, unsigned
  bool size_t_is_64_bits = false;
};
extern thread_local target_description& target;

void derive_target_configuration();
uint64_t pointer_size_and_alignment(const il_type* type, uint32_t& alignment); // of a pointer to `type`

} // namespace fe
