// Which values are spilled, and the instructions that store and load them.
#include "sc/core/build.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/regalloc/constraints.h"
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
      bases_(arena()),
      spilled_(arena()),
      pressed_(arena()),
      alive_(arena()),
      overwritten_(c->overwritten->Count()),
      steps_(arena()),
      blocks_(arena()),
      loops_(arena()),
      readsAt_(arena()),
      readsOf_(arena()),
      behind_(arena()),
      copyOf_(arena()),
      read_(arena()),
      copiesBehind_(arena()),
      waysOut_(arena()),
      spareLists_(arena()),
      ahead_(arena()),
      isLoaded_(arena()),
      accesses_(arena()),
      lives_(arena()),
      places_(arena()),
      transfers_(arena()),
      transferTo_(arena()),
      awaited_(arena()),
      parameters_(arena()) {
  const uint32_t count = c_.values.size();
  values_.Resize(count);
  for (RegisterSet* set : {&spilled_, &pressed_, &alive_, &behind_}) set->SetUniverse(count);
  readsOf_.Resize(count);
  copyOf_.Resize(count);
  isLoaded_.Resize(count);
  transferTo_.Resize(count);
  awaited_.Resize(count);
  lives_.Resize(count);
  places_.Resize(count);
  const uint32_t blocks = allocator_->function_->blocks.size();
  blocks_.Resize(blocks);
  loops_.Resize(blocks);
  copiesBehind_.Resize(blocks);
  waysOut_.Resize(blocks);
}

void SCRegisterAllocator::Spiller::Run() {
  CountCosts();
  for (SCBlock* block : allocator_->function_->order) VisitBackward(block);
  pressed_.ForEach([this](uint32_t reg) {
    const SCOperand* value = c_.values[reg].value;
    if (!ValueOf(value).stays && !value->def->IsPhi()) SpillValue(value);
  });
  measures_ = true;
  FindReads();
  MeasureLoops();
  const Vector<SCBlock*>& order = allocator_->function_->order;
  for (uint32_t i = order.size(); i-- > 0;) Rewrite(order[i]);
  for (SCBlock* block : allocator_->function_->blocks)
    if (!copiesBehind_[PlaceOf(block)]) Rewrite(block);  // it never runs
  DropLoads();
  StoreSpilledValues();
  ChoosePlaces();
  for (SCBlock* join : allocator_->function_->joins)
    for (SCInst* phi : join->insts)
      if (phi->IsPhi() && IsSpilled(phi->GetDst())) phi->Remove();
  // Parameters that stay in memory: nothing defines them.
  for (SCOperand* parameter : parameters_) SCInst::Create(compiler_, UNDEFINED)->SetDst(0, parameter);
}

// ---- Who goes

namespace {

bool IsConstant(const SCInst* inst) {
  if (inst->opcode != MERGE && inst->opcode != V_MOV_B32 && inst->opcode != S_MOV_B32 && inst->opcode != S_MOV_B64)
    return false;
  if (inst->ModifiesResult() || inst->ModifiesSources() || inst->dstByte || inst->dstWidth != 4) return false;
  for (const SCSource& source : inst->srcs())
    if (!source.opnd->IsImm() || source.size % 4) return false;
  return true;
}

}  // namespace

void SCRegisterAllocator::Spiller::CountCosts() {
  for (SCBlock* block : allocator_->function_->blocks) {
    float cost = 1;
    for (uint32_t depth = block->GetLoopValue(); depth > 0 && cost < 1e9f; --depth) cost *= 8;
    for (SCInst* inst : block->insts) {
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (const SCOperand* dst = inst->GetDst(i); IsValue(dst)) {
          Value& v = ValueOf(dst);
          v.cost += cost;
          v.stays |= inst->flags & kSpillCode;
          v.isConstant = IsConstant(inst);
        }
      constexpr float kForAllLanes = 2;  // as much as another load
      const bool readsAll = c_.vector && ReadsAllLanes(inst);
      for (const SCSource& source : inst->srcs())
        if (IsValue(source.opnd)) {
          ValueOf(source.opnd).cost += readsAll ? kForAllLanes * cost : cost;
          ValueOf(source.opnd).stays |= readsAll && !allocator_->forAllLanes_.dwords;
        }
      if ((inst->opcode == BREAK || inst->opcode == CONTINUE) && IsValue(inst->GetSrc(1))) {
        ValueOf(inst->GetSrc(1)).changes = true;
        ValueOf(inst->GetSrc(1)).stays |= inst->GetSrcCount() != 3;
      }
    }
  }
  for (Value& v : values_) v.isConstant &= !v.changes;
  FindLoads();
  for (uint32_t reg : c_.kept) ValueOf(c_.values[reg].value).stays = true;
  // Before it is known where private memory is, nothing can go there.
  const SCInst* setUp = c_.vector && allocator_->inMain_ ? cfg_->known.scratchResource : nullptr;
  for (SCInst* inst = setUp ? setUp->block->GetFirstInst() : nullptr; inst && inst != setUp; inst = inst->GetNextInst())
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (IsValue(inst->GetDst(i))) ValueOf(inst->GetDst(i)).stays = true;
}

void SCRegisterAllocator::Spiller::Add(uint32_t reg) {
  if (spilled_.Contains(reg) || alive_.Contains(reg)) return;
  alive_.Insert(reg);
  ++count_;
}

void SCRegisterAllocator::Spiller::Drop(uint32_t reg) {
  count_ -= alive_.Contains(reg);
  alive_.Remove(reg);
}

void SCRegisterAllocator::Spiller::SpillValue(const SCOperand* value) {
  for (uint32_t reg = value->reg, end = reg + Dwords(value); reg < end; ++reg) {
    Drop(reg);
    spilled_.Insert(reg);
  }
}

// `more` registers are needed besides those of the values that are alive.
void SCRegisterAllocator::Spiller::MakeRoom(uint32_t more) {
  if (measures_) {
    room_ = std::min(room_, limit_ - int32_t(count_ + more));
    return;
  }
  if (int32_t(count_ + more) > limit_) pressed_.InsertAll(alive_);
  while (int32_t(count_ + more) > limit_) {
    const SCOperand* best = nullptr;
    float bestCost = 0;
    alive_.ForEach([&](uint32_t reg) {
      const SCOperand* value = c_.values[reg].value;
      const Value& v = ValueOf(value);
      if (v.stays || v.usedAt == now_) return;
      const uint32_t size = Dwords(value), alive = size == 1 ? 1 : alive_.CountIn(value->reg, value->reg + size);
      const float cost = v.cost / alive * (v.isConstant || v.isLoad ? 0.25f : 1);
      if (!best || cost < bestCost || (cost == bestCost && value->reg < best->reg)) best = value, bestCost = cost;
    });
    if (!best) {  // the next attempt will say whether that was too much. When it is by far, none will do
      if (count_ > 2 * c_.budget) allocator_->Fail();
      return;
    }
    SpillValue(best);
  }
}

void SCRegisterAllocator::Spiller::VisitBackward(const SCBlock* block) {
  ++now_;
  room_ = limit_;
  steps_.Clear();
  uint32_t loads = 0, passing = 0;
  auto leave = [this](const SCBlock* to) { count_ += alive_.InsertAll(c_.aliveAtStart[to->id], spilled_); };
  for (const SCBlock* to : block->succs) {
    leave(to);
    for (const SCInst* phi : to->insts) {
      if (!phi->IsPhi()) break;
      const SCSource& source = phi->src(to->GetPredIndex(block));
      const bool isLoaded = IsSpilled(source.opnd) && !IsSpilled(phi->GetDst());
      if (isLoaded && PassesOn(phi)) passing = std::max(passing, Dwords(source));
      else if (isLoaded) loads += Dwords(source);
      ForEachRegister(source, [this](uint32_t reg) { Add(reg); });
    }
  }
  if (!c_.vector)
    for (const SCBlock* to : block->extraSuccs) leave(to);
  for (uint32_t reg : c_.kept) Add(reg);
  MakeRoom(loads + passing);
  auto addStep = [this](const SCInst* inst, int32_t roomBehind, uint32_t sources) {
    if (measures_) steps_.PushBack({inst, room_, roomBehind, int32_t(sources)});
    room_ = limit_;
  };
  addStep(nullptr, room_, 0);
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
        results += Dwords(dst) - alive_.CountIn(dst->reg, dst->reg + Dwords(dst));
      }
    for (const SCSource& source : inst->srcs())
      if (IsValue(source.opnd)) ValueOf(source.opnd).usedAt = now_;
    MakeRoom(results);
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (const SCOperand* dst = inst->GetDst(i); IsValue(dst))
        for (uint32_t d = 0; d < Dwords(dst); ++d) Drop(dst->reg + d);
    if (inst->opcode == CALL) {
      ++now_;                                                // parameters that are needed behind it may be spilled, too
      MakeRoom(overwritten_);
    }
    const int32_t roomBehind = room_;
    room_ = limit_;
    loads = passing = 0;
    for (const SCSource& source : inst->srcs()) {
      if (IsSpilled(source.opnd) && PassesOn(inst)) passing = std::max(passing, Dwords(source));
      else if (IsSpilled(source.opnd)) loads += Dwords(source);
      ForEachRegister(source, [this](uint32_t reg) { Add(reg); });
    }
    MakeRoom(loads + passing);
    addStep(inst, roomBehind, loads + passing);
  }
  ++now_;
  MakeRoom(0);
  alive_.Clear();
  count_ = 0;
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

// Into a new register.
SCInst* SCRegisterAllocator::LoadSpilled(const Class& c, SCBlock* block, SCInst* before) {
  const uint32_t opcode = c.vector ? compiler_->targetInfo->GetScratchLoadOpcode(4, false) : V_READLANE_B32;
  SCInst* load = SCInst::Create(compiler_, opcode);
  c.vector ? build::Add(load, VectorTemp()) : build::Add(load, ScalarTemp());
  return InsertSpillCode(block, before, load);
}

SCInst* SCRegisterAllocator::StoreSpilled(const Class& c, SCBlock* block, SCInst* before, const SCSource& value) {
  SCInst* store =
      SCInst::Create(compiler_, c.vector ? compiler_->targetInfo->GetScratchStoreOpcode(4) : V_WRITELANE_B32);
  store->SetSrcFull(c.vector ? 2 : 0, value.opnd, value.subloc, 4);
  return InsertSpillCode(block, before, store);
}

void SCRegisterAllocator::SetSpillPlace(SCInst* access, uint32_t place) {
  if (access->opcode == V_READLANE_B32) {
    access->SetSrc(0, LanesForSpills(place / kLanes));
    access->SetSrcImm(1, place % kLanes);
    return;
  }
  if (access->opcode == V_WRITELANE_B32) {
    access->SetDstRegSized(0, kind::FixedVector, LanesForSpills(place / kLanes)->reg, 4);
    access->SetSrcImm(1, place % kLanes);
    fixedVectors_.PushBack(access->GetDst());
    return;
  }
  const bool isForAllLanes = access->IsLoad() && access->GetDst()->kind == kind::FixedVector;
  spillAccesses_.PushBack({access, place, isForAllLanes});
  const uint32_t offset = 4 * (firstSpillDword_ + place);
  if (access->CanEncodeOffset(offset)) {
    access->SetImmediateOffset(offset);
    access->SetSrcImm(0, 0);
  } else {
    Register at = VectorTemp();
    if (const SCOperand* result = access->GetDst(); access->IsLoad() && result->kind == kind::FixedVector) {
      const bool mustStay = compiler_->IsSwitchOn(Switch::Xnack);
      at = {kind::FixedVector, 4, mustStay ? int32_t(forAllLanes_.first + forAllLanes_.dwords) : result->reg};
    }
    SCInst* address = Build(compiler_, V_MOV_B32, at, offset);
    if (at.kind == kind::FixedVector) fixedVectors_.PushBack(address->GetDst());
    access->SetSrc(0, InsertSpillCode(access->block, access, address)->GetDst());
  }
  if (access->IsStore()) compiler_->targetInfo->SetupScratchStore(access);
  else compiler_->targetInfo->SetupScratchLoad(access);
}

// A vector register for scalar values. Whoever reads its lanes doesn't care who wrote the others last.
SCOperand* SCRegisterAllocator::LanesForSpills(uint32_t i) {
  SCInst*& marker = spillLanes_.At(i);
  if (!marker) {
    marker = Build(compiler_, UNDEFINED, Register{kind::FixedVector, 4, int32_t(fixedCount_++)});
    cfg_->GetMainEntryBlock()->InsertAfterPhisAndMarkers(marker);
    fixedVectors_.PushBack(marker->GetDst());
    if (!vector_.budget--) Fail();
  }
  return marker->GetDst();
}

void SCRegisterAllocator::Spill(Class& c, uint32_t limit) { Spiller(this, &c, limit).Run(); }

}  // namespace sc
