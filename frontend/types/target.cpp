#include "frontend/types/target.h"

#include "frontend/base/settings.h"
#include "frontend/types/int_value.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_size.h"
#include "frontend/types/type_test.h"

namespace fe {

void derive_target_configuration() {
  target.plain_char_is_signed = opt.signed_chars || opt.opencl_level;      // OpenCL's functions count on it
  target.shift_count_is_modulo = opt.opencl_level > 0;   // as the language has it, at run time too
  target.plain_char_text_kind =
      opt.source_dialect != dialect_old_c ? ik_char : target.plain_char_is_signed ? ik_signed_char : ik_unsigned_char;

  // intN_t and uintN_t: the first kind of that width; the unsigned one only beside a signed one.
  if (target.bits_per_char == 8) {
    target.int_kind_of_bits[0][0] = target.plain_char_text_kind;
    target.int_kind_of_bits[0][1] = ik_unsigned_char;
  }
  for (int row = 1; row < 4; ++row) {
    uint32_t bits = 8u << row;
    integer_kind signed_kind = integer_kind_for_size(bits, true);
    if (signed_kind == ik_none) continue;
    target.int_kind_of_bits[row][0] = signed_kind;
    target.int_kind_of_bits[row][1] = integer_kind_for_size(bits, false);
  }
  uint64_t size;
  uint32_t alignment;
  integer_kind_size_and_alignment(target.size_t_int_kind, size, alignment);
  target.size_t_is_64_bits = size * target.bits_per_char == 64;
  target.largest_object = target.size_t_is_64_bits ? UINT64_MAX : UINT32_MAX; // sizeof has to tell its size
}

uint64_t pointer_size_and_alignment(const il_type* type, uint32_t& alignment) {
  size_and_alignment pointer = target.pointer;
  if (opt.microsoft_16_mode && !opt.opencl_level)        // kernels have the pointers of their device
    pointer = is_far_pointer_target(type) ? target.far_pointer : target.near_pointer;
  alignment = pointer.alignment;
  return pointer.size;
}

} // namespace fe
