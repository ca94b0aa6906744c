// Sizes and alignments, from the target's description. The type constructors call set_type_size; class
// layout sizes classes, and vectors are sized where they are made.
#pragma once
#include "frontend/il/type.h"

namespace fe {

void set_type_size(il_type* type);                       // when its size is still 0
bool set_array_type_size(il_type* array, bool quiet);    // false: too large, now the error type
uint32_t type_alignment(const il_type* type);            // an explicit one on a typedef counts
void set_explicit_alignment(il_type* type, uint32_t alignment, const source_position& position);
void integer_kind_size_and_alignment(integer_kind kind, uint64_t& size, uint32_t& alignment);
uint64_t array_element_count(const il_type* array);      // of all dimensions
uint64_t array_size_in_elements(const il_type* array);
bool integer_types_same_size(const il_type* a, const il_type* b);
bool size_at_least(const il_type* a, const il_type* b);  // b is at least as large as a

} // namespace fe
