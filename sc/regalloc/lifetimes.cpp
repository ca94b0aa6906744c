// Which virtual registers are alive where blocks begin.
//
// From each reader we go up to the definition and mark the blocks on the way; a block that is marked already ends the
// way. So the cost is what there is to mark, and no sets are joined again and again.
#include "sc/regalloc/allocator.h"

namespace sc {

void SCRegisterAllocator::FindLifetimes(Class& c) {
  struct Use {
    uint32_t reg;
    SCBlock* block;
  };
  Arena* arena = compiler_->passArena();
  Vector<Use> uses(arena);  // in blocks other than the definition's
  Vector<uint32_t> lastBlock(arena);
  lastBlock.Resize(c.values.size());
  auto use = [&](const SCSource& source, SCBlock* block) {
    if (ClassOf(source.opnd) != &c) return;
    for (uint32_t reg = source.opnd->reg + source.subloc / 4, end = reg + Dwords(source); reg < end; ++reg) {
      if (c.values[reg].block == block->id || lastBlock[reg] == block->id + 1) continue;
      lastBlock[reg] = block->id + 1;
      uses.PushBack({reg, block});
    }
  };
  for (SCBlock* block : cfg_->blocks)
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) use(inst->src(i), inst->IsPhi() ? block->preds[i] : block);

  // By register, so that one stamp a block tells where each has been.
  Vector<uint32_t> first(arena);
  first.Resize(c.values.size() + 1);
  for (const Use& u : uses) ++first[u.reg + 1];
  for (uint32_t reg = 0; reg < c.values.size(); ++reg) first[reg + 1] += first[reg];
  Vector<SCBlock*> readers(arena);
  readers.Resize(uses.size());
  for (const Use& u : uses) readers[first[u.reg]++] = u.block;

  Vector<uint32_t> marked(arena);  // by block id: the last register, from 1
  marked.Resize(cfg_->blockCount);
  Vector<SCBlock*> way(arena);
  c.aliveAtStart.Resize(cfg_->blockCount);
  for (uint32_t reg = 0, next = 0; reg < c.values.size(); ++reg) {
    auto mark = [&](SCBlock* block) {
      if (c.values[reg].block == block->id || marked[block->id] == reg + 1) return;
      marked[block->id] = reg + 1;
      Vector<uint32_t>*& alive = c.aliveAtStart[block->id];
      if (!alive) alive = new (arena) Vector<uint32_t>(arena);
      alive->PushBack(reg);
      way.PushBack(block);
    };
    bool undefined = false;
    for (; next < first[reg]; ++next) {
      mark(readers[next]);
      while (!way.empty()) {
        SCBlock* block = way.PopBack();
        undefined |= block->preds.empty() && (c.vector || block->extraPreds.empty());
        for (SCBlock* from : block->preds) mark(from);
        if (!c.vector)
          for (SCBlock* from : block->extraPreds) mark(from);
      }
    }
    if (undefined) c.always.PushBack(reg);
  }
}

}  // namespace sc
