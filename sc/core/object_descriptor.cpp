/*
 * Keeps a tree of memory objects linked both ways and sums offsets along it; a call frame takes
 * its lists and register sets from the compile arena.
 */
#include "sc/core/object_descriptor.h"

#include "sc/core/cfg.h"
#include "sc/target/target_info.h"

namespace sc {

uint64_t ObjectDescriptor::GetAbsoluteOffset() const {
  uint64_t sum = 0;
  // The loop ends at the object without a parent, so the root's own offset doesn't count.
  for (const ObjectDescriptor* object = this; object->parent; object = object->parent) sum += object->offset;
  return sum;
}

void ObjectDescriptor::AddChild(ObjectDescriptor* child, uint64_t childOffset) {
  child->offset = childOffset;
  child->parent = this;
  // Goes from the back, so a child stands behind those with an equal offset.
  uint32_t at = children.size();
  while (at > 0 && children[at - 1]->offset > childOffset) --at;
  children.Insert(at) = child;
}

void ObjectDescriptor::Detach() {
  int32_t i = parent ? parent->children.IndexOf(this) : -1;
  if (i >= 0) parent->children.RemoveAt(i);
  parent = nullptr;
  offset = 0;
}

SCCallFrame::SCCallFrame(SCCFG* cfg, uint32_t frameId)
    : id(frameId), parameters(cfg->compiler->compileArena()), results(cfg->compiler->compileArena()) {
  SCTargetConstants target(cfg->compiler->family);
  used = {BitVector::Create(target.GetMaxSgprs(), cfg->compiler->compileArena()),
          BitVector::Create(target.GetMaxVgprs(), cfg->compiler->compileArena())};
}

}  // namespace sc
