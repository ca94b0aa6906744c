// Which virtual registers are alive where blocks begin: those that the block reads before it writes them, and those
// that are alive behind it and not its own. We go from the last blocks to the first, and again while loops have news
// for blocks further down.
#include <initializer_list>

#include "sc/core/retry.h"
#include "sc/regalloc/allocator.h"

namespace sc {

void SCRegisterAllocator::FindLifetimes(Class& c) {
  Arena* arena = workArena();
  RegisterSet alive(arena);
  alive.SetUniverse(c.values.size());
  auto read = [&](const Operand& operand) {
    for (uint32_t d = 0; d < operand.count; ++d) alive.Insert(operand.first + d);
  };

  // Vector values may be spilled later.
  c.kept.Clear();
  const bool maySpill = !c.vector && compiler_->retry->Has(CompileRetryState::ScratchPrepared);
  for (const SCInst* setUp : {cfg_->known.scratchResource, cfg_->known.scratchOffset})
    if (maySpill && setUp && ClassOf(setUp->GetDst()) == &c)
      for (uint32_t d = 0; d < Dwords(setUp->GetDst()); ++d) c.kept.PushBack(setUp->GetDst()->reg + d);

  Vector<RegisterList> reads(arena);  // of others' values; by the block's place
  reads.Resize(order_.size());
  for (uint32_t place = 0; place < order_.size(); ++place) {
    const Block& own = c.blocks[order_[place]];
    for (uint32_t i = own.code; i < own.end; ++i) {
      const Operand* source = c.SourcesOf(c.instructions[i]);
      for (uint32_t left = c.instructions[i].sources; left > 0; --left, ++source)
        if (source->first < own.firstMade) read(*source);
    }
    for (uint32_t reg : c.kept) alive.Insert(reg);
    alive.RemoveRange(own.firstMade, own.endMade);
    alive.StoreTo(&reads[place], arena);
    alive.Clear();
  }

  c.aliveAtStart.Resize(cfg_->blockCount);
  for (uint32_t block : order_) c.aliveAtStart[block] = {};
  for (bool first = true, again = true; again; first = false) {
    again = false;
    for (uint32_t place = order_.size(); place-- > 0;) {
      const uint32_t block = order_[place];
      auto leave = [&](uint32_t to) {
        again |= first && ways_[to].place <= place;
        alive.InsertAll(c.aliveAtStart[to]);
      };
      ForEachWay(c, block, leave, read);
      alive.RemoveRange(c.blocks[block].firstMade, c.blocks[block].endMade);
      alive.InsertAll(reads[place]);
      if (alive.StoreTo(&c.aliveAtStart[block], arena)) again |= !first;
      alive.Clear();
    }
  }
  if (c.overwritten->FindNext(0) >= 0) FindCrossings(c);
}

}  // namespace sc
