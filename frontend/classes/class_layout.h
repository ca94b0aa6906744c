// Where the members of a structure or union lie.
//
// Members follow each other in order, each at the next multiple of its alignment; bit fields share units of their
// declared type. #pragma pack and the attributes "packed" and "aligned" change alignments:
//
//     struct { char c; int i; short s; }      c at 0, i at 4, s at 8: 12 bytes, aligned to 4
//     the same with #pragma pack(2)           c at 0, i at 2, s at 6: 8 bytes, aligned to 2
#pragma once
#include "frontend/il/entity.h"
#include "frontend/il/type.h"

namespace fe {

// Sets offsets, size and alignment of a class that has all its members. It is complete afterwards.
void do_class_layout(il_type* class_type);

// What a field gets after attributes and packing. `for_alignof`: __alignof__ asks.
uint32_t field_alignment(il_field* field, const il_type* class_type, bool for_alignof);

bool is_empty_class_type(const il_type* type);

} // namespace fe
