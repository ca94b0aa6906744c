// Which virtual registers are alive where blocks begin: those that the block reads before it writes them, and those
// that are alive behind it and not its own. We go from the last blocks to the first, and again while loops have news for
// blocks further down.
#include <initializer_list>

#include "sc/core/retry.h"
#include "sc/regalloc/allocator.h"

namespace sc {

void SCRegisterAllocator::FindLifetimes(Class& c) {
  Arena* arena = workArena();
  Vector<uint32_t> seen(arena);  // by virtual register: the last walk over a block that met it
  seen.Resize(c.values.size());
  uint32_t walk = 0;
  auto forEach = [this, &c](const SCSource& source, auto visit) {
    if (ClassOf(source.opnd) != &c) return;
    for (uint32_t reg = source.opnd->reg + source.subloc / 4, end = reg + Dwords(source); reg < end; ++reg) visit(reg);
  };

  Vector<uint32_t> reads(arena), firstRead(arena), endOfReads(arena);  // of others' values; by block id
  firstRead.Resize(cfg_->blockCount);
  endOfReads.Resize(cfg_->blockCount);
  for (SCBlock* block : *blocks_) {
    ++walk;
    firstRead[block->id] = reads.size();
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; !inst->IsPhi() && i < inst->GetSrcCount(); ++i)
        forEach(inst->src(i), [&](uint32_t reg) {
          if (c.values[reg].block != block->id && seen[reg] != walk) seen[reg] = walk, reads.PushBack(reg);
        });
    endOfReads[block->id] = reads.size();
  }

  c.always.Clear();
  c.aliveAtStart.Clear();
  c.aliveAtStart.Resize(cfg_->blockCount);
  Vector<uint32_t> alive(arena);
  Vector<uint8_t> done(arena);
  done.Resize(cfg_->blockCount);
  for (bool first = true, again = true; again; first = false) {
    again = false;
    for (SCBlock* block : order_) {
      ++walk;
      alive.Clear();
      auto add = [&](uint32_t reg) {
        if (c.values[reg].block != block->id && seen[reg] != walk) seen[reg] = walk, alive.PushBack(reg);
      };
      for (uint32_t i = firstRead[block->id]; i < endOfReads[block->id]; ++i) add(reads[i]);
      auto leave = [&](const SCBlock* to) {
        again |= first && !done[to->id];
        if (const Vector<uint32_t>* behind = c.aliveAtStart[to->id])
          for (uint32_t reg : *behind) add(reg);
      };
      for (const SCBlock* to : block->succs) {
        leave(to);
        for (const SCInst* phi : to->insts) {
          if (!phi->IsPhi()) break;
          forEach(phi->src(to->GetPredIndex(block)), add);
        }
      }
      if (!c.vector)
        for (const SCBlock* to : block->extraSuccs) leave(to);
      Vector<uint32_t>*& known = c.aliveAtStart[block->id];
      const uint32_t before = known ? known->size() : 0;
      if (alive.size() != before) {  // it only grows
        again |= !first;
        if (!known) known = new (arena) Vector<uint32_t>(arena);
        known->Resize(alive.size());
        memcpy(known->begin(), alive.begin(), alive.size() * sizeof(uint32_t));
      }
      done[block->id] = 1;
    }
  }
  for (const SCBlock* block : order_)
    if (block->preds.empty() && (c.vector || block->extraPreds.empty()) && c.aliveAtStart[block->id])
      for (uint32_t reg : *c.aliveAtStart[block->id]) c.always.PushBack(reg);
  if (c.overwritten->FindNext(0) >= 0) FindCrossings(c);
  // Vector values may be spilled later, with these.
  if (c.vector || !compiler_->retry->Has(CompileRetryState::ScratchPrepared)) return;
  for (const SCInst* setUp : {cfg_->known.scratchResource, cfg_->known.scratchOffset})
    if (setUp && ClassOf(setUp->GetDst()) == &c)
      for (uint32_t d = 0; d < Dwords(setUp->GetDst()); ++d) c.always.PushBack(setUp->GetDst()->reg + d);
}

}  // namespace sc
