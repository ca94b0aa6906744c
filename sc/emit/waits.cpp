#include "sc/emit/waits.h"

#include "sc/analysis/movement.h"
#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

enum Counter : uint32_t { VectorMemory, ScalarAndLds, Exports, Counters };

// What is under way: events of several kinds, and the registers that they still write (or, for exports, read). Each
// has a place in one table of stamps. A counter's events are stamped in order, so that the newest one's stamp less an
// event's own is the count that can be left when that event is over.
enum Place : uint16_t {
  VectorAccess,
  LoadToLds,
  UnsureFlat,  // of VectorMemory. Unsure: may go to the LDS, and so be over early or late
  UnsureFlatLds,
  Lds,
  Gds,
  OrderedCount,
  Message,
  ScalarAccess,  // of ScalarAndLds
  ColorExport,
  GdsData,
  PositionExport,
  ParamExport,
  StoreData,
  MixedExports,  // of Exports
  Events,
  VectorRegisters = Events,  // for each counter
  ScalarRegisters = VectorRegisters + Counters * 256,
  Places = ScalarRegisters + 128
};

bool LoadsToLds(const SCInst* inst) {
  const SCInstUbufLoad* load = inst->As<SCInstUbufLoad>();
  return load && load->lds;
}

constexpr Counter CounterOf(uint32_t place) {
  if (place >= ScalarRegisters) return ScalarAndLds;
  if (place >= VectorRegisters) return Counter((place - VectorRegisters) / 256);
  return place < UnsureFlatLds ? VectorMemory : place < ColorExport ? ScalarAndLds : Exports;
}

// What is under way at a block's end: `age` newer events have followed on the same counter.
struct Pending {
  uint16_t place;
  uint16_t age;
};

struct List {                    // places in one list of all blocks
  uint32_t first, end;
};

struct BlockState {
  List atStart;                  // kept from the third visit on
  List atEnd;
  List atKills;                  // where lanes may leave for the program's end
  uint32_t visits;
  bool dirty;
};

class WaitPass {
 public:
  explicit WaitPass(Compiler* compiler)
      : compiler_(compiler), target_(compiler->targetInfo), cfg_(compiler->cfg), used_(compiler->passArena()),
        spare_(compiler->passArena()), lists_(compiler->passArena()), states_(compiler->passArena()) {}
  void Run();

 private:
  void MarkBranchConditions();
  bool MayLoseCondition(const SCInst* branch) const;
  BlockState& StateOf(const SCBlock* block) { return states_[block->id]; }
  void VisitBlock(SCBlock* block);
  void VisitAgain(const SCBlock* block) {
    again_ |= StateOf(block).visits > 0;
    StateOf(block).dirty = true;
  }
  void Enter(SCBlock* block);
  bool Leave(BlockState& state);

  // ---- The table
  void Stamp(uint32_t place, int32_t stamp) {
    if (!stamps_[place]) used_.PushBack(place);
    if (stamp > stamps_[place]) stamps_[place] = stamp;
  }
  bool IsPending(uint32_t place) const { return stamps_[place] > over_[CounterOf(place)]; }
  int32_t AgeOf(uint32_t place) const {
    int32_t age = newest_[CounterOf(place)] - stamps_[place];
    return age < kStart ? age : kStart - 1;
  }
  // Whether events may end in another order than they began in.
  bool IsMixed(Counter c) const {
    if (c == VectorMemory) return IsPending(UnsureFlat) || IsPending(UnsureFlatLds);
    if (c == Exports) return IsPending(MixedExports);
    return IsPending(ScalarAccess) || CountPending(Lds, ScalarAccess) > 1;
  }
  uint32_t CountPending(uint32_t first, uint32_t end) const {
    uint32_t n = 0;
    for (uint32_t place = first; place < end; ++place) n += IsPending(place);
    return n;
  }
  void Merge(List from, bool otherLanes = false);
  List NewList() const { return {lists_.size(), lists_.size()}; }
  void Save(List& newest);
  // Calls visit(place) for the registers of an operand.
  template <class F>
  void ForRegisters(Counter c, const SCOperand* operand, uint32_t subloc, uint32_t size, F visit) const;

  // ---- One instruction
  void WaitForAll(Counter c) {
    constexpr uint32_t kEvents[Counters + 1] = {VectorAccess, UnsureFlatLds, ColorExport, Events};
    if (CountPending(kEvents[c], kEvents[c + 1])) left_[c] = 0;
  }
  void WaitFor(uint32_t place) { if (IsPending(place)) WaitUntil(CounterOf(place), stamps_[place]); }
  void WaitUntil(Counter c, int32_t stamp) {
    int32_t left = IsMixed(c) ? 0 : newest_[c] - stamp;
    if (left < left_[c]) left_[c] = left;
  }
  void CollectWaits(const SCInst* inst);
  void CollectFenceWaits(const SCInst* fence);
  void CollectRegisterWaits(const SCInst* inst);
  void PlaceWait(SCInst* inst);
  void Record(const SCInst* inst);
  void Begin(Place event, const SCInst* inst);
  void SetOver(Counter c) { over_[c] = newest_[c]; }

  Compiler* compiler_;
  const SCTargetInfo* target_;
  SCCFG* cfg_;

  static constexpr int32_t kStart = 256, kNone = 0x7FFFFFFF;   // stamps of a block begin behind kStart
  int32_t stamps_[Places] = {};
  int32_t newest_[Counters], over_[Counters];      // the last stamp given, and the last one known to be over
  bool readsOtherLanes_ = false;                   // some instruction reads what lanes hold that may be off
  int32_t left_[Counters];                         // what the next wait may leave under way
  bool unknown_ = false;                           // a function begins: anything may be under way
  bool again_ = false;                             // a block has to be visited once more
  Vector<uint16_t> used_;                          // places with a stamp
  Vector<SCInst*> spare_;                          // waits taken out
  Vector<Pending> lists_;
  Vector<BlockState> states_;                      // by block id
};

// ---- Blocks

// On chips with VcczWorkaround, a branch on VCC may go wrong when scalar loads come back between the write of VCC and
// the branch. So none may be under way at the write …
void WaitPass::MarkBranchConditions() {
  for (SCBlock* block : cfg_->blocks) {
    SCInst* branch = block->GetBranchInst();
    if (!branch || !branch->IsVccBranch()) continue;
    for (const SCSource& source : branch->srcs()) {
      SCOperand* vcc = source.opnd;
      while (vcc && vcc->kind == kind::Vcc && vcc->def) {
        vcc->def->emitMarks |= MarkWaitScalarLoads;
        vcc = vcc->def->opcode == op::S_MOV_B64 ? vcc->def->GetSrc(0) : nullptr;
      }
    }
  }
}

// … and where one began since then, VCC is written again.
bool WaitPass::MayLoseCondition(const SCInst* branch) const {
  for (const SCInst* inst = branch->GetPrevInst(); inst && !inst->WritesVcc(); inst = inst->GetPrevInst())
    if (inst->Is<SCInstScalarMem>()) return true;
  return IsPending(ScalarAccess);
}

void WaitPass::Run() {
  if (compiler_->IsSwitchOn(Switch::VcczWorkaround)) MarkBranchConditions();
  states_.Resize(cfg_->blockCount);
  for (SCBlock* block : cfg_->blocks)
    for (const SCInst* inst : block->insts) readsOtherLanes_ |= ReachesOtherLanes(inst);
  // In layout order most blocks come behind their predecessors; loops bring a block up again when they change what is
  // under way at its start.
  do {
    again_ = false;
    for (SCBlock* block : cfg_->blocks)
      if (StateOf(block).dirty || !StateOf(block).visits) VisitBlock(block);
  } while (again_);
}

void WaitPass::VisitBlock(SCBlock* block) {
  BlockState& state = StateOf(block);
  state.dirty = false;
  ++state.visits;
  state.atKills = NewList();
  Enter(block);
  for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
    if (state.visits == 1) OrderMemory(inst);
    next = inst->GetNextInst();
    if (inst->opcode == op::S_WAITCNT) {
      inst->Remove();
      spare_.PushBack(inst);
      continue;
    }
    if (inst->IsPhi() || inst->opcode == op::MERGE || inst->opcode == op::KEEP_ALIVE || (inst->flags & SCFlagSelfMove))
      continue;
    const SCInstInternalMisc* misc = inst->As<SCInstInternalMisc>();
    if (target_->BarrierWaitsImplicitly() &&
        (inst->opcode == op::S_BARRIER || (inst->opcode == op::FENCE && misc->waits)))
      for (Counter c : {VectorMemory, ScalarAndLds, Exports}) SetOver(c);
    if (inst->IsKill()) {
      Save(state.atKills);
      if (SCBlock* exit = cfg_->GetMainExitBlock(); exit && exit != block) VisitAgain(exit);
    }
    if (inst->IsVccBranch() && compiler_->IsSwitchOn(Switch::VcczWorkaround) && MayLoseCondition(inst)) {
      SCInst* again = SCInst::Create(compiler_, op::S_MOV_B64);
      again->SetDstReg(0, kind::Vcc, 0);
      again->SetSrc(0, again->GetDst());
      again->emitMarks = MarkWaitScalarLoads;
      block->InsertBefore(inst, again);
      next = again;
      continue;
    }
    if (!used_.empty() || unknown_) {
      CollectWaits(inst);
      PlaceWait(inst);
    }
    Record(inst);
    if (SkipsByDescriptor(inst)) SetOver(VectorMemory);
    if (inst->IsGlobalWaveSync() && target_->NeedsGwsRetryLoop())
      for (Counter c : {VectorMemory, ScalarAndLds, Exports}) SetOver(c);
  }
  if (!Leave(state)) return;
  for (SCBlock* next : block->succs) VisitAgain(next);
  for (SCBlock* next : block->extraSuccs) VisitAgain(next);
}

void WaitPass::Enter(SCBlock* block) {
  for (uint16_t place : used_) stamps_[place] = 0;
  used_.Clear();
  for (Counter c : {VectorMemory, ScalarAndLds, Exports}) newest_[c] = kStart, over_[c] = 0;
  unknown_ = block->IsFuncEntry() && !block->IsMainEntry();
  if (unknown_) return;
  for (SCBlock* before : block->preds) Merge(StateOf(before).atEnd);
  for (SCBlock* before : block->extraPreds) Merge(StateOf(before).atEnd, true);
  if (block->IsMainExit())
    for (const BlockState& other : states_) Merge(other.atKills);
  // Nothing is taken back any more, so that the visits come to an end.
  BlockState& state = StateOf(block);
  if (state.visits < 3) return;
  Merge(state.atStart);
  state.atStart = NewList();
  Save(state.atStart);
}

// Whether something else is under way now than after the last visit.
bool WaitPass::Leave(BlockState& state) {
  uint32_t count = 0;
  for (uint16_t place : used_) count += IsPending(place);
  bool changed = count != state.atEnd.end - state.atEnd.first;
  for (uint32_t i = state.atEnd.first; i < state.atEnd.end; ++i)
    changed |= !IsPending(lists_[i].place) || AgeOf(lists_[i].place) != lists_[i].age;
  if (!changed) return false;
  state.atEnd = NewList();
  Save(state.atEnd);
  return true;
}

// Behind an extra edge, other lanes run: they have their own parts of vector registers, unless some lane reads these.
void WaitPass::Merge(List from, bool otherLanes) {
  for (uint32_t i = from.first; i < from.end; ++i) {
    const Pending& p = lists_[i];
    if (!otherLanes || readsOtherLanes_ || p.place == ColorExport || p.place == GdsData || p.place == ScalarAccess ||
        p.place >= ScalarRegisters)
      Stamp(p.place, kStart - p.age);
  }
}

void WaitPass::Save(List& newest) {
  for (uint16_t place : used_)
    if (IsPending(place)) lists_.PushBack({place, uint16_t(AgeOf(place))});
  newest.end = lists_.size();
}

// ---- Waits

template <class F>
void WaitPass::ForRegisters(Counter c, const SCOperand* operand, uint32_t subloc, uint32_t size, F visit) const {
  if (!operand) return;
  uint32_t base, limit = 128, first = operand->reg;
  switch (operand->kind) {
    case kind::Vgpr: base = VectorRegisters + c * 256, limit = 256; break;
    case kind::Sgpr: base = ScalarRegisters; break;
    case kind::Vcc: base = ScalarRegisters, first = target_->GetVccCode(); break;
    case kind::M0: base = ScalarRegisters, first = target_->GetM0Code(); break;
    case kind::Exec: base = ScalarRegisters, first = target_->GetExecLoCode(); break;
    case kind::SpecialSgprs: base = ScalarRegisters, first = target_->GetFlatScratchLoCode(); break;
    default: return;
  }
  if (base == ScalarRegisters && c != ScalarAndLds) return;
  first += subloc / 4;
  for (uint32_t i = first; i < first + (size + 3) / 4 && i < limit; ++i) visit(base + i);
}

void WaitPass::CollectWaits(const SCInst* inst) {
  for (int32_t& left : left_) left = kNone;
  if (unknown_) {
    for (int32_t& left : left_) left = 0;
    unknown_ = false;
    return;
  }
  if (inst->emitMarks & (MarkWaitAll | MarkWaitScalarAndLds)) WaitForAll(ScalarAndLds);
  if (inst->emitMarks & (MarkWaitAll | MarkWaitVector)) WaitForAll(VectorMemory);
  if (inst->emitMarks & MarkWaitAll) WaitForAll(Exports);

  if ((inst->emitMarks & MarkWaitScalarLoads) && IsPending(ScalarAccess)) WaitForAll(ScalarAndLds);

  const SCOperand* result = inst->GetDst();
  switch (inst->opcode) {
    case op::FENCE: return CollectFenceWaits(inst);
    case op::RETURN:
      for (Counter c : {VectorMemory, ScalarAndLds, Exports}) WaitForAll(c);
      return;
    case op::CALL: WaitForAll(Exports); break;
    case op::DS_ORDERED_COUNT:
      if (IsPending(OrderedCount)) WaitForAll(ScalarAndLds);
      break;
    case op::S_SENDMSG: {
      const uint32_t mode = inst->As<SCInstScalarOppMisc>()->mode;   // others go on with what was stored
      if (mode == msg::GeometryDone || mode == msg::OrderedDone) WaitForAll(VectorMemory);
      break;
    }
    case op::EXPORT:
      if (IsPending(Message)) WaitForAll(ScalarAndLds);
      if (result && result->kind == kind::ParamTarget && compiler_->stage() == SCStageVS &&
          compiler_->shaderInfo->UsesParamSlots())
        WaitForAll(VectorMemory);                // parameters lie in memory
      break;
  }
  if (inst->IsDataShare()) WaitFor(LoadToLds);
  if (LoadsToLds(inst)) WaitFor(Lds);            // which goes another way
  CollectRegisterWaits(inst);
}

void WaitPass::CollectFenceWaits(const SCInst* fence) {
  uint32_t threads = compiler_->shaderInfo->GetThreadsPerGroup();
  bool severalWaves = !threads || threads > target_->GetWaveSize();
  bool beyondGroup = !fence->As<SCInstInternalMisc>()->secondWait;
  for (const SCSource& source : fence->srcs()) {
    if (!source.opnd) continue;
    switch (source.opnd->kind) {
      case kind::LdsState:
        WaitFor(LoadToLds);
        if (!severalWaves && !compiler_->IsSwitchOn(Switch::LdsFenceWorkaround)) break;
        if (IsPending(UnsureFlat)) WaitForAll(VectorMemory);
        WaitForAll(ScalarAndLds);
        break;
      case kind::GdsState:
        if (!severalWaves && !beyondGroup) break;
        WaitForAll(Exports);
        WaitForAll(ScalarAndLds);
        break;
      case kind::UavState: case kind::BufferState: case kind::GlobalState: case kind::OutputState:
        if (!severalWaves && !beyondGroup) break;
        WaitForAll(Exports);
        WaitForAll(VectorMemory);
        break;
    }
  }
}

void WaitPass::CollectRegisterWaits(const SCInst* inst) {
  // The other half of a register that memory writes in part stays as it is, and needs no wait.
  int32_t kept = inst->IsVectorMemory() || inst->IsDataShare() ? inst->GetTiedSrcIndex() : -1;
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
    const SCSource& source = inst->src(i);
    if (int32_t(i) == kept) continue;
    for (Counter c : {VectorMemory, ScalarAndLds})
      ForRegisters(c, source.opnd, source.subloc, source.size, [this](uint32_t place) { WaitFor(place); });
  }
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
    const SCOperand* result = inst->GetDst(i);
    if (!result) continue;
    if (result->kind == kind::Exec)              // exports of lanes that are about to be switched off
      for (Place event : {ColorExport, GdsData, PositionExport, ParamExport}) WaitFor(event);
    for (Counter c : {VectorMemory, ScalarAndLds, Exports}) {
      if (i == 0 && kept >= 0 && c != Exports) continue;
      ForRegisters(c, result, 0, result->size, [this](uint32_t place) { WaitFor(place); });
    }
  }
}

void WaitPass::PlaceWait(SCInst* inst) {
  bool wait = false;
  for (Counter c : {VectorMemory, ScalarAndLds, Exports}) {
    // More than that many are never under way.
    if (left_[c] >= int32_t(target_->GetMaxWaitCount(c))) left_[c] = -1;
    wait |= left_[c] >= 0;
  }
  if (!wait) return;
  if (compiler_->description()->waitMode == 2)
    for (int32_t& left : left_) left = 0;
  SCInst* waiting = spare_.empty() ? SCInst::Create(compiler_, op::S_WAITCNT) : spare_.PopBack();
  for (Counter c : {VectorMemory, ScalarAndLds, Exports}) {
    waiting->SetSrcImm(c, left_[c]);
    if (left_[c] >= 0 && newest_[c] - left_[c] > over_[c]) over_[c] = newest_[c] - left_[c];
  }
  inst->block->InsertBefore(inst, waiting);
}

// ---- What an instruction starts

void WaitPass::Begin(Place event, const SCInst* inst) {
  Counter c = CounterOf(event);
  int32_t stamp = ++newest_[c];
  Stamp(event, stamp);
  auto mark = [this, stamp](uint32_t place) { Stamp(place, stamp); };
  if (c == Exports) {
    if (IsPending(MixedExports) || CountPending(ColorExport, MixedExports) > 1) Stamp(MixedExports, stamp);
    bool all = event != StoreData;               // a store's address is read at once
    for (uint32_t i = all ? 0 : 2; i < inst->GetSrcCount() && (all || i == 2); ++i)
      ForRegisters(c, inst->GetSrc(i), inst->src(i).subloc, inst->src(i).size, mark);
    if (!inst->IsExport()) return;
  }
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (const SCOperand* result = inst->GetDst(i)) ForRegisters(c, result, 0, result->size, mark);
  // Scalar stores read their data late.
  if (event == ScalarAccess && (inst->IsStore() || inst->IsAtomic()) && inst->GetSrcCount() > 3)
    ForRegisters(c, inst->GetSrc(3), inst->src(3).subloc, inst->src(3).size, mark);
}

void WaitPass::Record(const SCInst* inst) {
  if (const SCInstDataShare* access = inst->As<SCInstDataShare>()) {
    if (inst->opcode == op::DS_ORDERED_COUNT) Begin(OrderedCount, inst);
    Begin(access->gds ? Gds : Lds, inst);
    if (access->gds) Begin(GdsData, inst);
  } else if (inst->IsVectorMemory()) {
    Begin(VectorAccess, inst);
    if (LoadsToLds(inst)) Stamp(LoadToLds, newest_[VectorMemory]);
    if (inst->IsFlatBase() && !inst->IsGlobal() && !inst->IsScratch()) {
      Begin(Lds, inst);
      bool lds = false, memory = false;
      for (const SCSource& source : inst->srcs()) {
        if (!source.opnd) continue;
        lds |= source.opnd->kind == kind::LdsState;
        memory |= source.opnd->kind != kind::LdsState && source.opnd->IsSpecialRegKind();
      }
      if (lds && memory) {
        Stamp(UnsureFlat, newest_[VectorMemory]);
        Stamp(UnsureFlatLds, newest_[ScalarAndLds]);
      }
    } else if (!inst->IsFlatBase() && target_->StoresUseExportCounter() && (inst->IsStore() || inst->IsAtomic())) {
      Begin(StoreData, inst);
    }
  } else if (inst->IsExport()) {
    uint32_t to = inst->GetDst() ? inst->GetDst()->kind : 0;
    Begin(to == kind::ParamTarget ? ParamExport : to == kind::PositionTarget ? PositionExport : ColorExport, inst);
  } else if (inst->Is<SCInstScalarMem>() || inst->opcode == op::S_MEMTIME || inst->opcode == op::S_MEMREALTIME) {
    Begin(ScalarAccess, inst);
  } else if (inst->opcode == op::S_SENDMSG) {
    Begin(Message, inst);
  }
}

}  // namespace

void InsertWaits(Compiler* compiler) { WaitPass(compiler).Run(); }

}  // namespace sc
