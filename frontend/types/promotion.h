// Promotions, and taking derived types apart.
#pragma once
#include "frontend/il/type.h"

namespace fe {

il_type* type_after_integral_promotion(il_type* type);
il_type* type_after_default_argument_promotion(il_type* type);
il_type* make_pointer_to_pointee_type(
    il_type* type);  // what an array decays to; of a pointer: without its own qualifiers
il_type* base_type_of_derived(il_type* type);            // null: not derived
// The qualifiers of what a pointer to either can point to; the one whose memory includes the other's comes first.
// False: no pointer reaches both memories.
bool merge_pointee_qualifiers(il_type*& wide, il_type*& narrow, type_qualifier_set& both);
il_type* composite_pointer_type(il_type* a, il_type* b); // C++, of types that point alike; null: none

} // namespace fe
