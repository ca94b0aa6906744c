#include "sc/analysis/register_liveness.h"

#include <algorithm>

#include "sc/analysis/movement.h"

namespace sc {
namespace {

// Once registers are allocated, moves at the ends of the ways do what the phi says.
bool IsLoweredPhi(const SCInst* inst) { return inst->IsPhi() && inst->compiler()->hasRegisters; }

}  // namespace

SCRegisterLiveness::SCRegisterLiveness(Compiler* compiler, bool scalar)
    : compiler_(compiler), scalar_(scalar), orderWithExtra_(compiler->passArena()), numbers_(compiler->passArena()),
      sets_(compiler->passArena()) {}

void SCRegisterLiveness::Compute(const FuncRegion* function) {
  trackAll = false;
  ++turn_;
  for (const SCBlock* block : orderWithExtra_) sets_[block->id] = {};
  orderWithExtra_.Clear();
  compiler_->cfg->CollectPostOrder(true, function->entry, function->exit, orderWithExtra_);
  NumberRegisters();
  universe_ = (sizeToAll ? numberedDwords_ : highestPhysical_ + 1 + crossingDwords_) + 1;
  FindTouched();
  sets_.Resize(compiler_->cfg->blockCount);
  for (const SCBlock* block : orderWithExtra_) FindOwnSets(block);
  Solve();
}

// ---- Numbers

bool SCRegisterLiveness::IsTracked(const SCOperand* operand) const {
  if (!operand) return false;
  switch (operand->kind) {
    case kind::Vgpr:
    case kind::VectorTemp: return !scalar_;
    case kind::Sgpr:
    case kind::M0:
    case kind::ScalarTemp:
    case kind::MaskTemp:
    case kind::M0Temp: return scalar_;
  }
  return false;
}

void SCRegisterLiveness::NumberRegisters() {
  highestPhysical_ = crossingDwords_ = 0;
  numbers_.Resize(compiler_->nextInstId);
  auto see = [this](const SCOperand* operand) {
    if (IsTracked(operand) && IsPhysical(operand))
      highestPhysical_ = std::max(highestPhysical_, operand->reg + std::max(Dwords(operand), 1u) - 1);
  };
  for (const SCBlock* block : orderWithExtra_)
    for (const SCInst* inst : block->insts) {
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) see(inst->GetDst(i));
      for (const SCSource& source : inst->srcs()) {
        see(source.opnd);
        if (!IsTracked(source.opnd) || !source.opnd->def) continue;
        if (source.opnd->def->block != block || inst->IsPhi()) NumbersOf(source.opnd->def).crossesBlocks = true;
      }
    }
  uint32_t crossing = highestPhysical_ + 1, others = 0;
  for (const SCBlock* block : orderWithExtra_)
    for (const SCInst* inst : block->insts) {
      Numbered& own = NumbersOf(inst);
      uint32_t& next = own.crossesBlocks ? crossing : others;
      own.first = next;
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (IsTracked(inst->GetDst(i)) && !IsPhysical(inst->GetDst(i))) next += Dwords(inst->GetDst(i));
    }
  crossingDwords_ = crossing - highestPhysical_ - 1;
  numberedDwords_ = crossing + others;
}

SCLiveRange SCRegisterLiveness::RangeOf(const SCOperand* operand) const {
  if (!IsTracked(operand)) return {};
  if (IsPhysical(operand)) return {true, uint32_t(operand->reg), Dwords(operand)};
  const SCInst* definition = operand->def;
  if (!definition || definition->id >= numbers_.size()) return {};
  const Numbered& own = numbers_[definition->id];
  if (own.turn != turn_ || !(own.crossesBlocks || trackAll)) return {};
  uint32_t first = own.crossesBlocks ? own.first : highestPhysical_ + 1 + crossingDwords_ + own.first;
  for (uint32_t i = 0; definition->GetDst(i) != operand; ++i)
    if (IsTracked(definition->GetDst(i)) && !IsPhysical(definition->GetDst(i))) first += Dwords(definition->GetDst(i));
  return {true, first, Dwords(operand)};
}

SCLiveRange SCRegisterLiveness::GetDstRange(const SCInst* inst, uint32_t i) const { return RangeOf(inst->GetDst(i)); }

SCLiveRange SCRegisterLiveness::GetSrcRange(const SCInst* inst, uint32_t i) const {
  SCLiveRange range = RangeOf(inst->GetSrc(i));
  if (!range.valid) return range;
  const SCSource& source = inst->src(i);
  range.first += source.subloc / 4;
  range.count = source.RegistersRead();
  return range;
}

// ---- Sets

void SCRegisterLiveness::FindTouched() {
  touchedWhileOff_ = nullptr;
  if (scalar_) return;
  Arena* arena = compiler_->passArena();
  auto touch = [&](const SCLiveRange& range) {
    if (!range.valid) return;
    if (!touchedWhileOff_) touchedWhileOff_ = new (arena) SparseBitSet(universe_, arena);
    touchedWhileOff_->InsertRange(range.first, range.count);
  };
  for (const SCBlock* block : orderWithExtra_)
    for (const SCInst* inst : block->insts) {
      if (!ReachesOtherLanes(inst) && !(inst->block->flags & SCBlockDerivatives)) continue;
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) touch(GetSrcRange(inst, i));
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) touch(GetDstRange(inst, i));
    }
}

uint32_t SCRegisterLiveness::MostAlive(const SCBlock* block) const {
  SparseBitSet alive(numberedDwords_ + 1, compiler_->passArena(), false, true);
  alive.Assign(*SetsOf(block).out);
  uint32_t count = alive.Count(), most = count;
  for (const SCInst* inst = block->GetLastInst(); inst; inst = inst->GetPrevInst()) {
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      const SCLiveRange range = GetDstRange(inst, i);
      for (uint32_t d = 0; range.valid && d < range.count; ++d) count -= alive.Remove(range.first + d);
    }
    if (inst->IsPhi()) continue;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      const SCLiveRange range = GetSrcRange(inst, i);
      for (uint32_t d = 0; range.valid && d < range.count; ++d)
        if (!alive.Contains(range.first + d)) alive.Insert(range.first + d), ++count;
    }
    most = std::max(most, count);
  }
  return most;
}

// What the block reads before it writes it, and what it writes.
void SCRegisterLiveness::FindOwnSets(const SCBlock* block) {
  Arena* arena = compiler_->passArena();
  BlockLiveSets& own = sets_[block->id];
  for (SparseBitSet** set : {&own.in, &own.out, &own.def}) *set = new (arena) SparseBitSet(universe_, arena);
  if (block->IsMainEntry() && highestPhysical_) own.in->InsertRange(0, highestPhysical_);
  for (const SCInst* inst : block->insts) {
    if (IsLoweredPhi(inst)) continue;
    for (uint32_t i = 0; i < inst->GetSrcCount() && !inst->IsPhi(); ++i) {
      const SCLiveRange range = GetSrcRange(inst, i);
      for (uint32_t d = range.first; d < range.first + range.count; ++d)
        if (!own.def->Contains(d)) own.in->Insert(d);
    }
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      const SCLiveRange range = GetDstRange(inst, i);
      for (uint32_t d = range.first; d < range.first + range.count; ++d)
        if (!IsKept(d)) own.def->Insert(d);
    }
  }
}

void SCRegisterLiveness::Solve() {
  Arena* arena = compiler_->passArena();
  Vector<uint32_t> scratch(arena);
  BitVector* bits = BitVector::Create(universe_, arena);
  for (const SCBlock* block : orderWithExtra_)   // what phis read on the ways out
    for (const SCBlock* to : block->succs)
      for (const SCInst* phi : to->insts) {
        if (!phi->IsPhi()) break;
        if (IsLoweredPhi(phi)) continue;
        const uint32_t way = to->GetPredIndex(block);
        const SCLiveRange range = way < phi->GetSrcCount() ? GetSrcRange(phi, way) : SCLiveRange();
        if (range.valid) sets_[block->id].out->InsertRange(range.first, range.count);
      }
  // Only what has grown since is looked at again.
  for (bool first = true, again = true; again; first = false) {
    again = false;
    for (const SCBlock* block : orderWithExtra_) {
      BlockLiveSets& own = sets_[block->id];
      bool hasNews = first;
      for (const SCBlock* to : block->succs) {
        if (!sets_[to->id].in || !(first || sets_[to->id].grew)) continue;
        own.out->UnionWithScratch(*sets_[to->id].in, &scratch);
        hasNews = true;
      }
      for (const SCBlock* to : block->extraSuccs) {
        if (!sets_[to->id].in || !(first || sets_[to->id].grew) || !(scalar_ || touchedWhileOff_)) continue;
        if (scalar_) own.out->UnionWithScratch(*sets_[to->id].in, &scratch);
        else sets_[to->id].in->AddIntersection(*own.out, *touchedWhileOff_, &scratch);
        hasNews = true;
      }
      own.grew = hasNews && own.out->Transfer(*own.in, *own.def, bits, &scratch);
      again |= own.grew;
    }
  }
}

}  // namespace sc
