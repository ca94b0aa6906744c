// Values that registers have no room for.
//
//     v9 = …                          v9 = …
//     …                     →         store v9          to the value's own place, right behind its definition
//     … v9                            v10 = load
//                                     … v10             in front of each reader
//
// We go through all blocks with the set of values that are alive, and where it is too large, what costs least to load
// again loses its register: for the whole program. A phi that loses its own becomes stores at the ends of the blocks
// that it gets its values from.
//
// Vector values go to private memory. Scalar ones go to lanes of vector registers that nothing else uses; those lanes
// are written and read whichever lanes run.
#include "sc/core/build.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/regalloc/allocator.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

class SCRegisterAllocator::Spiller {
 public:
  Spiller(SCRegisterAllocator* allocator, Class* c, uint32_t limit)
      : allocator_(allocator),
        c_(*c),
        cfg_(allocator->cfg_),
        compiler_(allocator->compiler_),
        limit_(limit),
        firstNew_(allocator->compiler_->nextInstId),
        values_(arena()),
        isAlive_(arena()),
        alive_(arena()),
        copies_(arena()),
        atHand_(arena()),
        nextAtHand_(arena()),
        parameters_(arena()),
        overwritten_(c->overwritten->Count()) {
    values_.Resize(c_.values.size());
    isAlive_.Resize(c_.values.size());
  }

  void Run() {
    CountCosts();
    for (SCBlock* block : allocator_->order_) Choose(block);
    for (SCBlock* block : *allocator_->blocks_) Rewrite(block);
    for (SCBlock* block : *allocator_->blocks_)
      for (SCInst* phi : block->insts)
        if (phi->IsPhi() && IsSpilled(phi->GetDst())) phi->Remove();
    // Parameters that stay in memory: nothing defines them.
    for (SCOperand* parameter : parameters_) SCInst::Create(compiler_, UNDEFINED)->SetDst(0, parameter);
  }

 private:
  // By a value's first virtual register.
  struct Value {
    float cost;  // of loading it in front of each reader
    bool stays;  // in its registers
    bool spilled;
    uint32_t alive;   // dwords that are, at the place that we look at
    uint32_t index;   // among those that are alive
    uint32_t usedAt;  // the last instruction that we met as one that has it as an operand
    uint32_t place;   // where it is stored: a dword of private memory, or a lane
  };

  Arena* arena() const { return allocator_->workArena(); }
  Value& ValueOf(const SCOperand* operand) { return values_[operand->reg]; }
  // What was made here has no number yet.
  bool IsValue(const SCOperand* operand) const {
    return allocator_->ClassOf(operand) == &c_ && operand->def && operand->def->id < firstNew_;
  }
  bool IsSpilled(const SCOperand* operand) { return IsValue(operand) && ValueOf(operand).spilled; }

  // ---- Who goes

  void CountCosts() {
    for (SCBlock* block : *allocator_->blocks_) {
      float cost = 1;
      for (uint32_t depth = block->GetLoopValue(); depth > 0 && cost < 1e9f; --depth) cost *= 8;
      for (SCInst* inst : block->insts) {
        for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
          if (const SCOperand* dst = inst->GetDst(i); IsValue(dst)) {
            ValueOf(dst).cost += cost;
            ValueOf(dst).stays |= inst->flags & kSpillCode;
          }
        for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
          if (!IsValue(inst->GetSrc(i))) continue;
          ValueOf(inst->GetSrc(i)).cost += cost;
          // These change it in its register.
          ValueOf(inst->GetSrc(i)).stays |= inst->opcode == BREAK || inst->opcode == CONTINUE;
        }
      }
    }
    for (uint32_t reg : c_.always) ValueOf(c_.values[reg].value).stays = true;
    // Before it is known where private memory is, nothing can go there.
    const SCInst* setUp = c_.vector && allocator_->inMain_ ? cfg_->known.scratchResource : nullptr;
    for (SCInst* inst = setUp ? setUp->block->GetFirstInst() : nullptr; inst && inst != setUp;
         inst = inst->GetNextInst())
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (IsValue(inst->GetDst(i))) ValueOf(inst->GetDst(i)).stays = true;
  }

  void Add(uint32_t reg) {
    Value& v = ValueOf(c_.values[reg].value);
    if (v.spilled || isAlive_[reg]) return;
    isAlive_[reg] = true;
    ++count_;
    if (v.alive++) return;
    v.index = alive_.size();
    alive_.PushBack(c_.values[reg].value->reg);
  }
  void Drop(uint32_t reg) {
    if (!isAlive_[reg]) return;
    isAlive_[reg] = false;
    --count_;
    Value& v = ValueOf(c_.values[reg].value);
    if (--v.alive) return;
    values_[alive_.back()].index = v.index;
    alive_[v.index] = alive_.back();
    alive_.PopBack();
  }
  template <class F>
  void ForEachRegister(const SCSource& source, F visit) const {
    if (!IsValue(source.opnd)) return;
    for (uint32_t reg = source.opnd->reg + source.subloc / 4, end = reg + Dwords(source); reg < end; ++reg) visit(reg);
  }

  // `more` registers are needed besides those of the values that are alive.
  void MakeRoom(uint32_t more) {
    while (count_ + more > limit_) {
      int32_t best = -1;
      float bestCost = 0;
      for (uint32_t first : alive_) {
        const Value& v = values_[first];
        if (v.stays || v.usedAt == now_) continue;
        const float cost = v.cost / v.alive;
        if (best < 0 || cost < bestCost || (cost == bestCost && first < uint32_t(best))) best = first, bestCost = cost;
      }
      if (best < 0) return;  // the walk will say whether that was too much
      for (uint32_t reg = best, end = reg + Dwords(c_.values[best].value); reg < end; ++reg) Drop(reg);
      values_[best].spilled = true;
      values_[best].place = allocator_->NewSpillPlace(c_, Dwords(c_.values[best].value));
    }
  }

  void Choose(SCBlock* block) {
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
    MakeRoom(loads);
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
      loads = 0;
      for (const SCSource& source : inst->srcs()) {
        if (IsSpilled(source.opnd)) loads += Dwords(source);
        ForEachRegister(source, [this](uint32_t reg) { Add(reg); });
      }
      MakeRoom(loads);
    }
    ++now_;
    MakeRoom(0);
    while (!alive_.empty()) {
      const SCOperand* value = c_.values[alive_.back()].value;
      for (uint32_t d = 0; d < Dwords(value); ++d) Drop(value->reg + d);
    }
  }

  // ---- The program

  void Rewrite(SCBlock* block) {
    atHand_.Clear();
    nextAtHand_.Clear();
    for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
      next = inst->GetNextInst();
      if (inst->IsPhi() || inst->id >= firstNew_) continue;
      if (inst->opcode == FUNCTION_ENTRY || inst->opcode == FUNCTION_EXIT) {
        LeaveInMemory(inst, block->GetFuncRegion()->frame);
        continue;
      }
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
        if (IsSpilled(inst->GetSrc(i))) ReadSource(inst, i, block);
      std::swap(atHand_, nextAtHand_);
      nextAtHand_.Clear();
      if (inst->opcode == CALL) atHand_.Clear();
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
        SCOperand* dst = inst->GetDst(i);
        if (dst && dst->kind == kind::Exec) atHand_.Clear();  // other lanes
        if (!IsSpilled(dst)) continue;
        for (uint32_t d = 0; d < Dwords(dst); ++d) atHand_.PushBack({ValueOf(dst).place + d, dst, uint16_t(4 * d)});
        SCInst* behind = next;  // markers stand together
        while (inst->IsPhiOrMarker() && behind && behind->IsPhiOrMarker()) behind = behind->GetNextInst();
        for (uint32_t d = 0; d < Dwords(dst); ++d)
          Store(block, behind, ValueOf(dst).place + d, {dst, 4, uint16_t(4 * d)});
      }
    }
    for (SCBlock* to : block->succs) LeaveTo(to, block);
  }

  // Callers store parameters in their places, and load results from there.
  void LeaveInMemory(SCInst* inst, SCCallFrame* frame) {
    auto set = [&](SCCallValue* value, const SCOperand* operand, uint32_t dword) {
      value->state = SCCallValue::InMemory;
      value->firstRegister = ValueOf(operand).place + dword;
    };
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (SCOperand* dst = inst->GetDst(i); IsSpilled(dst)) set(frame->parameters[i], dst, 0), parameters_.PushBack(dst);
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (const SCSource source = inst->src(i); IsSpilled(source.opnd)) {
        set(frame->results[i], source.opnd, source.subloc / 4);
        inst->SetSrcImm(i, 0);
      }
  }

  // What the instruction in front has made or read is still in its register: that takes no more room than a load.
  void ReadSource(SCInst* inst, uint32_t i, SCBlock* block) {
    const SCSource source = inst->src(i);
    const uint32_t place = ValueOf(source.opnd).place + source.subloc / 4;
    if (Dwords(source) > 1) return LoadSource(inst, i, block, inst);
    auto find = [place](const Vector<AtHand>& list) {
      for (const AtHand& value : list)
        if (value.place == place) return &value;
      return static_cast<const AtHand*>(nullptr);
    };
    const AtHand* known = find(nextAtHand_);
    if (!known && (known = find(atHand_))) nextAtHand_.PushBack(AtHand(*known)), known = &nextAtHand_.back();
    if (known) {
      inst->SetSrcFull(i, known->value, known->subloc + source.subloc % 4, source.size, inst->GetSrcExtend(i));
      return;
    }
    LoadSource(inst, i, block, inst);
    nextAtHand_.PushBack({place, inst->GetSrc(i), 0});
  }

  void LoadSource(SCInst* inst, uint32_t i, SCBlock* block, SCInst* before) {
    const SCSource source = inst->src(i);
    const uint32_t count = Dwords(source), place = ValueOf(source.opnd).place + source.subloc / 4;
    SCOperand* loaded;
    if (count == 1) {
      loaded = Load(block, before, place);
    } else {
      SCInst* merge = Build(compiler_, MERGE, c_.vector ? VectorTemp(count) : ScalarTemp(count));
      for (uint32_t d = 0; d < count; ++d) merge->SetSrc(d, Load(block, before, place + d));
      loaded = allocator_->InsertSpillCode(block, before, merge)->GetDst();
    }
    inst->SetSrcFull(i, loaded, source.subloc % 4, source.size, inst->GetSrcExtend(i));
  }

  // Phis: what they read from places is loaded first, then their own places change, each when nobody reads it any more.
  void LeaveTo(SCBlock* to, SCBlock* from) {
    const int32_t edge = to->GetPredIndex(from);
    copies_.Clear();
    for (SCInst* phi : to->insts) {
      if (!phi->IsPhi()) break;
      const SCSource source = phi->src(edge);
      if (!IsValue(phi->GetDst())) continue;
      if (!IsSpilled(phi->GetDst())) {
        if (IsSpilled(source.opnd)) LoadSource(phi, edge, from, nullptr);
        continue;
      }
      if (source.opnd->GetDefInst() && source.opnd->def->opcode == UNDEFINED) continue;
      for (uint32_t d = 0; d < Dwords(phi->GetDst()); ++d) {
        Copy copy = {ValueOf(phi->GetDst()).place + d, -1, source, false};
        copy.source.size = 4, copy.source.subloc = source.subloc + 4 * d;
        if (IsSpilled(source.opnd)) copy.from = ValueOf(source.opnd).place + copy.source.subloc / 4;
        if (copy.from != int32_t(copy.to)) copies_.PushBack(copy);
      }
    }
    for (uint32_t left = copies_.size(); left;) {
      bool emitted = false;
      for (Copy& copy : copies_) {
        if (copy.done || IsRead(copy.to)) continue;
        CopyNow(copy, from);
        emitted = true, --left;
      }
      if (emitted) continue;
      for (Copy& copy : copies_)  // a cycle: one of them waits in a register
        if (!copy.done) {
          copy.source = {Load(from, nullptr, copy.from), 4, 0};
          copy.from = -1;
          break;
        }
    }
  }

  struct Copy {
    uint32_t to;
    int32_t from;  // a place; or -1: the source itself
    SCSource source;
    bool done;
  };
  bool IsRead(uint32_t place) const {
    for (const Copy& copy : copies_)
      if (!copy.done && copy.from == int32_t(place)) return true;
    return false;
  }
  void CopyNow(Copy& copy, SCBlock* from) {
    SCSource value = copy.source;
    if (copy.from >= 0) {
      value = {Load(from, nullptr, copy.from), 4, 0};
    } else if (value.opnd->IsImm() || !IsValue(value.opnd)) {
      const Part part(value.opnd, value.subloc, 4);
      value = {allocator_->InsertSpillCode(from, nullptr,
                      c_.vector ? Build(compiler_, V_MOV_B32, VectorTemp(), part)
                                : Build(compiler_, S_MOV_B32, ScalarTemp(), part))
                   ->GetDst(),
               4, 0};
    }
    Store(from, nullptr, copy.to, value);
    copy.done = true;
  }

  SCOperand* Load(SCBlock* block, SCInst* before, uint32_t place) {
    return allocator_->LoadSpilled(c_, block, before, place)->GetDst();
  }
  void Store(SCBlock* block, SCInst* before, uint32_t place, const SCSource& value) {
    allocator_->StoreSpilled(c_, block, before, place, value);
  }

  SCRegisterAllocator* allocator_;
  Class& c_;
  SCCFG* cfg_;
  Compiler* compiler_;
  uint32_t limit_;
  uint32_t firstNew_;  // instruction
  Vector<Value> values_;
  Vector<uint8_t> isAlive_;  // by virtual register
  Vector<uint32_t> alive_;   // the values
  uint32_t count_ = 0;       // dwords that are alive
  uint32_t now_ = 0;
  Vector<Copy> copies_;
  struct AtHand {
    uint32_t place;
    SCOperand* value;
    uint16_t subloc;
  };
  Vector<AtHand> atHand_, nextAtHand_;  // spilled dwords that are in registers in front of the instruction, and behind it
  Vector<SCOperand*> parameters_;  // that callers leave in memory
  uint32_t overwritten_;           // registers, by calls
};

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
