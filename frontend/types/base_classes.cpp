#include "frontend/types/base_classes.h"

#include <algorithm>

namespace fe {

const il_base_class* find_base_class(const il_type* class_type, const il_type* base) {
  const il_base_class* b = class_type->class_supplement->base_classes;
  while (b && b->type != base) b = b->next;
  return b;
}

const il_derivation_step* preferred_path(const il_base_class* base) {
  const il_base_class_derivation* d = base->derivations;
  while (!d->is_preferred && d->next) d = d->next;
  return d->path;
}

bool is_reached_from(const il_base_class* near, const il_base_class* far) {
  if (near == far) return true;
  for (const il_base_class_derivation* d = far ? far->derivations : nullptr; d; d = d->next)
    for (const il_derivation_step* step = d->path; step; step = step->next)
      if (step->base_class == near || (step->base_class != far && step->base_class->is_virtual &&
                                       is_reached_from(near, step->base_class)))
        return true;
  return false;
}

access_kind combine_access(access_kind member, access_kind derivation) {
  if (derivation == ak_inaccessible || member >= ak_private) return ak_inaccessible;
  return std::max(member, derivation);
}

access_kind access_of_step(const il_base_class* near, const il_base_class* base) {
  for (const il_base_class_derivation* d = base->derivations; d; d = d->next) {
    const il_base_class* before = nullptr;
    for (const il_derivation_step* step = d->path; step->next; step = step->next) before = step->base_class;
    if (before == near) return d->access;
  }
  return base->derivations->access;
}

access_kind access_on_way(const il_derivation_step* path) {
  access_kind access = ak_public;
  const il_base_class* near = nullptr;
  // From the class outwards: what it may not use of its own base stays out of reach.
  for (; path; near = path->base_class, path = path->next)
    access = near ? combine_access(access_of_step(near, path->base_class), access) : access_of_step(near, path->base_class);
  return access;
}

} // namespace fe
