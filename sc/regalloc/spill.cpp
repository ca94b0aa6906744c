// Which values are spilled, and the instructions that store and load them.
#include "sc/core/build.h"
#include "sc/regalloc/spiller.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

SCRegisterAllocator::Spiller::Spiller(SCRegisterAllocator* allocator, Class* c, uint32_t limit)
    : allocator_(allocator),
      c_(*c),
      cfg_(allocator->cfg_),
      compiler_(allocator->compiler_),
      limit_(limit),
      firstNew_(allocator->compiler_->nextInstId),
      values_(arena()),
      isAlive_(arena()),
      alive_(arena()),
      overwritten_(c->overwritten->Count()),
      steps_(arena()),
      reads_(arena()),
      next_(arena()),
      seen_(arena()),
      readsAhead_(arena()),
      roomInLoop_(arena()),
      copies_(arena()),
      copyOf_(arena()),
      copiesBehind_(arena()),
      waysOut_(arena()),
      spareLists_(arena()),
      isLoaded_(arena()),
      transfers_(arena()),
      parameters_(arena()) {
  const uint32_t count = c_.values.size();
  values_.Resize(count);
  isAlive_.Resize(count);
  isLoaded_.Resize(count);
  next_.Resize(count);
  seen_.Resize(count);
  copyOf_.Resize(count);
  readsAhead_.Resize(cfg_->blockCount);
  roomInLoop_.Resize(cfg_->blockCount);
  copiesBehind_.Resize(cfg_->blockCount);
  waysOut_.Resize(cfg_->blockCount);
}

void SCRegisterAllocator::Spiller::Run() {
  CountCosts();
  for (SCBlock* block : allocator_->order_) VisitBackward(block);
  for (Value& v : values_) v.spilled |= v.isPressed && !v.stays && !c_.values[&v - values_.begin()].value->def->IsPhi();
  FindNextReads();
  const Vector<SCBlock*>& order = allocator_->order_;
  for (uint32_t i = order.size(); i-- > 0;) Rewrite(order[i]);
  for (SCBlock* block : *allocator_->blocks_)
    if (!copiesBehind_[block->id]) Rewrite(block);  // it never runs
  StoreSpilledValues();
  for (SCBlock* block : *allocator_->blocks_)
    for (SCInst* phi : block->insts)
      if (phi->IsPhi() && IsSpilled(phi->GetDst())) phi->Remove();
  // Parameters that stay in memory: nothing defines them.
  for (SCOperand* parameter : parameters_) SCInst::Create(compiler_, UNDEFINED)->SetDst(0, parameter);
}

// ---- Who goes

void SCRegisterAllocator::Spiller::CountCosts() {
  for (SCBlock* block : *allocator_->blocks_) {
    float cost = 1;
    for (uint32_t depth = block->GetLoopValue(); depth > 0 && cost < 1e9f; --depth) cost *= 8;
    for (SCInst* inst : block->insts) {
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (const SCOperand* dst = inst->GetDst(i); IsValue(dst)) {
          Value& v = ValueOf(dst);
          v.cost += cost;
          v.stays |= inst->flags & kSpillCode;
          v.isConstant = (inst->opcode == V_MOV_B32 || inst->opcode == S_MOV_B32) && inst->GetSrcCount() == 1 &&
                         inst->GetSrc(0)->IsImm() && Dwords(dst) == 1;
        }
      for (const SCSource& source : inst->srcs()) {
        if (!IsValue(source.opnd)) continue;
        Value& v = ValueOf(source.opnd);
        v.cost += cost;
        v.stays |= inst->opcode == BREAK || inst->opcode == CONTINUE;  // these change it in its register
      }
    }
  }
  for (uint32_t reg : c_.always) ValueOf(c_.values[reg].value).stays = true;
  // Before it is known where private memory is, nothing can go there.
  const SCInst* setUp = c_.vector && allocator_->inMain_ ? cfg_->known.scratchResource : nullptr;
  for (SCInst* inst = setUp ? setUp->block->GetFirstInst() : nullptr; inst && inst != setUp; inst = inst->GetNextInst())
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (IsValue(inst->GetDst(i))) ValueOf(inst->GetDst(i)).stays = true;
}

void SCRegisterAllocator::Spiller::Add(uint32_t reg) {
  Value& v = ValueOf(c_.values[reg].value);
  if (v.spilled || isAlive_[reg]) return;
  isAlive_[reg] = true;
  ++count_;
  if (v.alive++) return;
  v.index = alive_.size();
  alive_.PushBack(c_.values[reg].value->reg);
}

void SCRegisterAllocator::Spiller::Drop(uint32_t reg) {
  if (!isAlive_[reg]) return;
  isAlive_[reg] = false;
  --count_;
  Value& v = ValueOf(c_.values[reg].value);
  if (--v.alive) return;
  values_[alive_.back()].index = v.index;
  alive_[v.index] = alive_.back();
  alive_.PopBack();
}

// `more` registers are needed besides those of the values that are alive.
void SCRegisterAllocator::Spiller::MakeRoom(uint32_t more) {
  if (measures_) {
    room_ = std::min(room_, limit_ - int32_t(count_ + more));
    return;
  }
  if (int32_t(count_ + more) > limit_)
    for (uint32_t first : alive_) values_[first].isPressed = true;
  while (int32_t(count_ + more) > limit_) {
    int32_t best = -1;
    float bestCost = 0;
    for (uint32_t first : alive_) {
      const Value& v = values_[first];
      if (v.stays || v.usedAt == now_) continue;
      const float cost = v.cost / v.alive * (v.isConstant ? 0.25f : 1);
      if (best < 0 || cost < bestCost || (cost == bestCost && first < uint32_t(best))) best = first, bestCost = cost;
    }
    if (best < 0) return;  // the walk will say whether that was too much
    for (uint32_t reg = best, end = reg + Dwords(c_.values[best].value); reg < end; ++reg) Drop(reg);
    values_[best].spilled = true;
  }
}

void SCRegisterAllocator::Spiller::VisitBackward(SCBlock* block) {
  ++now_;
  uint32_t loads = 0;
  auto leave = [this](const SCBlock* to) {
    if (const Vector<uint32_t>* alive = c_.aliveAtStart[to->id])
      for (uint32_t reg : *alive) Add(reg);
  };
  for (const SCBlock* to : block->succs) {
    leave(to);
    for (const SCInst* phi : to->insts) {
      if (!phi->IsPhi()) break;
      const SCSource& source = phi->src(to->GetPredIndex(block));
      if (IsSpilled(source.opnd) && !IsSpilled(phi->GetDst())) loads += Dwords(source);
      ForEachRegister(source, [this](uint32_t reg) { Add(reg); });
    }
  }
  if (!c_.vector)
    for (const SCBlock* to : block->extraSuccs) leave(to);
  if (measures_) FindReadsBehind(block);
  MakeRoom(loads);
  if (measures_) AddStep(nullptr, room_);
  for (SCInst* inst = block->GetLastInst(); inst && !inst->IsPhi(); inst = inst->GetPrevInst()) {
    ++now_;
    if (inst->opcode == FUNCTION_EXIT) {  // takes its results from wherever they are
      for (const SCSource& source : inst->srcs()) ForEachRegister(source, [this](uint32_t reg) { Add(reg); });
      MakeRoom(0);
      continue;
    }
    if (inst->opcode == FUNCTION_ENTRY) break;
    uint32_t results = 0;
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (const SCOperand* dst = inst->GetDst(i); IsValue(dst)) {
        ValueOf(dst).usedAt = now_;
        results += Dwords(dst) - ValueOf(dst).alive;
      }
    for (const SCSource& source : inst->srcs())
      if (IsValue(source.opnd)) ValueOf(source.opnd).usedAt = now_;
    MakeRoom(results);
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (const SCOperand* dst = inst->GetDst(i); IsValue(dst))
        for (uint32_t d = 0; d < Dwords(dst); ++d) Drop(dst->reg + d);
    if (inst->opcode == CALL) MakeRoom(overwritten_);
    const int32_t roomBehind = room_;
    room_ = limit_;
    loads = 0;
    for (const SCSource& source : inst->srcs()) {
      if (IsSpilled(source.opnd)) loads += Dwords(source);
      ForEachRegister(source, [this](uint32_t reg) { Add(reg); });
    }
    MakeRoom(loads);
    if (measures_) AddStep(inst, roomBehind);
  }
  ++now_;
  MakeRoom(0);
  while (!alive_.empty()) {
    const SCOperand* value = c_.values[alive_.back()].value;
    for (uint32_t d = 0; d < Dwords(value); ++d) Drop(value->reg + d);
  }
}

// ---- Stores and loads

namespace {

constexpr uint32_t kLanes = 64;

}  // namespace

SCInst* SCRegisterAllocator::InsertSpillCode(SCBlock* block, SCInst* before, SCInst* inst) {
  inst->flags |= kSpillCode;
  before ? block->InsertBefore(before, inst) : block->InsertBeforeBranch(inst);
  if (before) inst->origin = before->origin;
  return inst;
}

// Into a new register: one dword of what is stored there.
SCInst* SCRegisterAllocator::LoadSpilled(const Class& c, SCBlock* block, SCInst* before, uint32_t place) {
  if (!c.vector) {
    SCOperand* lanes = LanesForSpills(place / kLanes);
    return InsertSpillCode(block, before, Build(compiler_, V_READLANE_B32, ScalarTemp(), lanes, place % kLanes));
  }
  SCInst* load = SCInst::Create(compiler_, compiler_->targetInfo->GetScratchLoadOpcode(4, false));
  build::Add(load, VectorTemp());
  SetSpillPlace(block, before, load, place);
  compiler_->targetInfo->SetupScratchLoad(load);
  return InsertSpillCode(block, before, load);
}

void SCRegisterAllocator::StoreSpilled(const Class& c, SCBlock* block, SCInst* before, uint32_t place,
                                       const SCSource& value) {
  if (!c.vector) {
    const SCOperand* lanes = LanesForSpills(place / kLanes);
    SCInst* write =
        Build(compiler_, V_WRITELANE_B32, Register{kind::FixedVector, 4, lanes->reg}, Part(value), place % kLanes);
    fixedVectors_.PushBack(write->GetDst());
    InsertSpillCode(block, before, write);
    return;
  }
  SCInst* store = SCInst::Create(compiler_, compiler_->targetInfo->GetScratchStoreOpcode(4));
  SetSpillPlace(block, before, store, place);
  store->SetSrcFull(2, value.opnd, value.subloc, 4);
  compiler_->targetInfo->SetupScratchStore(store);
  InsertSpillCode(block, before, store);
}

void SCRegisterAllocator::SetSpillPlace(SCBlock* block, SCInst* before, SCInst* access, uint32_t place) {
  const uint32_t offset = 4 * (firstSpillDword_ + place);
  if (access->CanEncodeOffset(offset)) {
    access->SetImmediateOffset(offset);
    access->SetSrcImm(0, 0);
  } else {
    access->SetSrc(0, InsertSpillCode(block, before, Build(compiler_, V_MOV_B32, VectorTemp(), offset))->GetDst());
  }
}

uint32_t SCRegisterAllocator::NewSpillPlace(const Class& c, uint32_t dwords) {
  uint32_t& next = spillPlaces_[c.vector];
  next += dwords;
  return next - dwords;
}

// A vector register for scalar values. Whoever reads its lanes doesn't care who wrote the others last.
SCOperand* SCRegisterAllocator::LanesForSpills(uint32_t i) {
  SCInst*& marker = spillLanes_.At(i);
  if (!marker) {
    marker = Build(compiler_, UNDEFINED, Register{kind::FixedVector, 4, int32_t(fixedNumbers_.size())});
    cfg_->GetMainEntryBlock()->InsertAfterPhisAndMarkers(marker);
    fixedVectors_.PushBack(marker->GetDst());
    fixedNumbers_.PushBack(1);
    --vector_.budget;
  }
  return marker->GetDst();
}

void SCRegisterAllocator::Spill(Class& c, uint32_t limit) { Spiller(this, &c, limit).Run(); }

}  // namespace sc
