#include "sc/target/shader_interface.h"

namespace sc {

const SCElementKindRow kElementKinds[] = {
#define SC_INTERFACE_KIND(number, name, ...) {__VA_ARGS__},
#include "sc/target/interface_kinds.def"
#undef SC_INTERFACE_KIND
};

namespace {

// The place of a key in a sorted list: where it is, or where it belongs.
template <class T>
uint32_t PlaceOf(const Vector<T*>& list, uint32_t key) {
  uint32_t low = 0, high = list.size();
  while (low < high) {
    uint32_t middle = (low + high) / 2;
    if (list[middle]->key < key) low = middle + 1; else high = middle;
  }
  return low;
}

template <class T>
T* FindKey(const Vector<T*>& list, uint32_t key) {
  uint32_t i = PlaceOf(list, key);
  return i < list.size() && list[i]->key == key ? list[i] : nullptr;
}

}  // namespace

int32_t UserDataClass(uint32_t code) {
  constexpr int32_t kNotUserData = -1, kUnknown = -2;
  if (code >= 1 && code <= 10) return code - 1;
  if (code >= 11 && code <= 19) return code + 5;
  if (code >= 29 && code <= 32) return code - 4;
  if (code == 33) return 30;
  if (code >= 35 && code <= 37) return code - 3;
  if (code >= 44 && code <= 46) return code - 8;
  return code == 0 || (code >= 38 && code <= 43) || code == 47 ? kNotUserData : kUnknown;
}

SCInterfaceKindDescriptor* SCInterface::GetOrCreateKindDescriptor(SCElementKind kind) {
  SCInterfaceKindDescriptor*& slot = kinds[uint32_t(kind)];
  if (!slot) slot = new (compiler->compileArena()) SCInterfaceKindDescriptor(compiler->compileArena(), kind);
  return slot;
}

SCInterfaceIdDescriptor* SCInterface::GetIdDescriptor(SCElementKind kind, uint32_t id) const {
  SCInterfaceKindDescriptor* owner = GetKindDescriptor(kind);
  return owner ? FindKey(owner->ids, id) : nullptr;
}

SCInterfaceIdDescriptor* SCInterface::GetOrCreateIdDescriptor(SCElementKind kind, uint32_t id) {
  SCInterfaceKindDescriptor* owner = GetOrCreateKindDescriptor(kind);
  if (SCInterfaceIdDescriptor* found = FindKey(owner->ids, id)) return found;
  Arena* arena = compiler->compileArena();
  return owner->ids.Insert(PlaceOf(owner->ids, id)) = new (arena) SCInterfaceIdDescriptor(arena, owner, id);
}

SCInterfaceOffsetDescriptor* SCInterface::GetOffsetDescriptor(SCElementKind kind, uint32_t id,
                                                              uint32_t offset) const {
  SCInterfaceIdDescriptor* owner = GetIdDescriptor(kind, id);
  return owner ? FindKey(owner->offsets, offset) : nullptr;
}

SCInterfaceOffsetDescriptor* SCInterface::GetOrCreateOffsetDescriptor(SCElementKind kind, uint32_t id,
                                                                      uint32_t offset) {
  SCInterfaceIdDescriptor* owner = GetOrCreateIdDescriptor(kind, id);
  if (SCInterfaceOffsetDescriptor* found = FindKey(owner->offsets, offset)) return found;
  return owner->offsets.Insert(PlaceOf(owner->offsets, offset)) =
             new (compiler->compileArena()) SCInterfaceOffsetDescriptor(owner, offset);
}

}  // namespace sc
