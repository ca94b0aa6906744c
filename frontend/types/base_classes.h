// Questions about the bases of a class (classes/base_class.h makes their records).
#pragma once
#include "frontend/il/entity.h"
#include "frontend/il/type.h"

namespace fe {

// The record of a base in the list of a class; null: it's none.
const il_base_class* find_base_class(const il_type* class_type, const il_type* base);

// The way that conversions take. A virtual base can have several.
const il_derivation_step* preferred_path(const il_base_class* base);

// Is `far` part of `near`'s object? Both are bases of one class.
bool is_reached_from(const il_base_class* near, const il_base_class* far);

access_kind combine_access(access_kind member, access_kind derivation);   // through a base inherited so
// How the class of `near` inherits `base`, which it names itself. `near` null: the class that has the list.
access_kind access_of_step(const il_base_class* near, const il_base_class* base);
access_kind access_on_way(const il_derivation_step* path);

} // namespace fe
