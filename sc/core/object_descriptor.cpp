#include "sc/core/object_descriptor.h"

#include "sc/core/cfg.h"
#include "sc/target/target_info.h"

namespace sc {

void ObjectDescriptor::AddChild(ObjectDescriptor* child, uint64_t childOffset) {
  child->parent = this;
  child->offset = childOffset;
  child->fromEnd = false;
  uint32_t at = children.size();
  while (at > 0 && children[at - 1]->GetOffsetInParent() > childOffset) --at;
  children.Insert(at) = child;
}

SCCallFrame::SCCallFrame(SCCFG* cfg, uint32_t frameId)
    : id(frameId), parameters(cfg->compiler->compileArena()), results(cfg->compiler->compileArena()) {
  Arena* arena = cfg->compiler->compileArena();
  SCTargetConstants target(cfg->compiler->family);
  for (Sets* sets : {&used, &preserved, &third}) {
    sets->scalar = BitVector::Create(target.GetMaxSgprs(), arena);
    sets->vector = BitVector::Create(target.GetMaxVgprs(), arena);
  }
  argsInMemory = cfg->CreateObjectDescriptor();
  argsInMemory->objectKind = ObjectDescriptor::Passed;
  outgoing = cfg->CreateObjectDescriptor();
  outgoing->objectKind = ObjectDescriptor::Outgoing;
  locals = cfg->CreateObjectDescriptor();
  locals->objectKind = ObjectDescriptor::Locals;
}

}  // namespace sc
