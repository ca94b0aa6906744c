// The walk that gives registers out.
//
// Each block is read twice: backward, to see who reads a register last; then forward, with the set of registers that
// are taken. A value tries to get, in this order: the register of a source that it replaces; the place that a merge or
// a phi wants it in; the first free one.
#include "sc/core/build.h"
#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/regalloc/allocator.h"
#include "sc/regalloc/constraints.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

class SCRegisterAllocator::Walk {
 public:
  // `loadsEnd`: registers below it are for loads, too, as long as no one had them before in the block; 0: any free one.
  Walk(SCRegisterAllocator* allocator, Class* c, bool spreads, uint32_t loadsEnd = 0)
      : allocator_(allocator),
        c_(*c),
        spreads_(spreads),
        loadsEnd_(loadsEnd),
        released_(loadsEnd ? BitVector::Create(kMostRegisters, allocator->workArena()) : nullptr),
        alive_(arena()),
        ends_(arena()),
        held_(arena()),
        taken_(BitVector::Create(kMostRegisters, arena())),
        always_(BitVector::Create(kMostRegisters, arena())),
        takenByCalls_(BitVector::Create(kMostRegisters, arena())),
        readByClause_(arena()),
        notes_(arena()) {
    alive_.SetUniverse(c_.values.size());
    held_.SetUniverse(c_.values.size());
    if (const SCBlock* entry = allocator->cfg_->GetMainEntryBlock()) entry_ = entry->id;
  }

  bool Run() {
    for (VirtualRegister& v : c_.values) {
      if (!v.isInput) v.assigned = kNone;
      v.wanted = kNone;
    }
    c_.used->Assign(*c_.fixed);
    always_->Assign(*c_.fixed);
    for (uint32_t reg = c_.budget; reg < kMostRegisters; ++reg) always_->SetBit(reg);
    taken_->Assign(*always_);
    c_.spans.Clear();
    if (allocator_->savesMoves_) c_.spans.Reserve(c_.values.size() + c_.values.size() / 4);
    if (allocator_->inMain_)
      for (const Input& input : allocator_->inputs_)
        if (allocator_->ClassOf(input.value) == &c_) c_.used->SetBitOrRange(input.reg, Dwords(input.value));
    for (uint32_t block : allocator_->order_)
      if (!VisitBlock(block)) return false;
    position_ = 2 * c_.instructions.size();
    held_.ForEach([this](uint32_t reg) { Free(reg); });
    for (const Note& note : notes_) {
      SCInst* inst = SCInst::Create(allocator_->compiler_, NOTE);
      inst->As<SCInstInternalNote>()->noteKind = note.kind;
      note.before ? note.block->InsertBefore(note.before, inst) : note.block->Append(inst);
    }
    return true;
  }

 private:
  // Registers that end at an instruction. Behind those of each stands their number.
  struct End {
    uint32_t reg;
    bool late;  // only when the instruction has its own registers
  };

  Arena* arena() const { return allocator_->workArena(); }
  template <class F>
  static void ForEachRegister(const Operand& operand, F visit) {
    for (uint32_t reg = operand.first, end = reg + operand.count; reg < end; ++reg) visit(reg);
  }

  void FindEnds(uint32_t block) {
    alive_.Clear();
    auto insert = [this](uint32_t reg) { alive_.Insert(reg); };
    allocator_->ForEachWay(
        c_, block, [this](uint32_t to) { alive_.InsertAll(c_.aliveAtStart[to]); },
        [&](const Operand& read) { ForEachRegister(read, insert); });
    for (uint32_t reg : c_.kept) alive_.Insert(reg);

    ends_.Clear();
    for (uint32_t i = c_.blocks[block].end; i-- > c_.blocks[block].code;) {
      const Instruction& inst = c_.instructions[i];
      const Operand* operand = c_.ResultsOf(inst);
      const uint32_t before = ends_.size();
      for (uint32_t left = inst.results; left > 0; --left, ++operand)
        ForEachRegister(*operand, [this](uint32_t reg) {
          if (alive_.Contains(reg)) alive_.Remove(reg);
          else ends_.PushBack({reg, true});
        });
      const bool inClause = ClauseOf(inst.inst) != Clause::None;
      for (uint32_t left = inst.sources; left > 0; --left, ++operand)
        ForEachRegister(*operand, [&](uint32_t reg) {
          if (alive_.Contains(reg)) return;
          alive_.Insert(reg);
          ends_.PushBack({reg, operand->place == Operand::Held || (inClause && operand->place != Operand::Same)});
        });
      ends_.PushBack({ends_.size() - before, false});
    }
  }

  bool VisitBlock(uint32_t block) {
    const Block& code = c_.blocks[block];
    if (code.phis == code.end) return true;
    FindEnds(block);
    if (released_) released_->ClearAll();
    // Most of them hold their registers already.
    position_ = 2 * code.phis;
    auto leave = [this](uint32_t reg) { Free(reg); };
    auto enter = [this](uint32_t reg) { return c_.values[reg].assigned != kNone && (Hold(reg), true); };
    held_.Become(c_.aliveAtStart[block], leave, enter);
    if (block == entry_)
      for (const Input& input : allocator_->inputs_)
        if (allocator_->ClassOf(input.value) == &c_) HoldAll(input.value->reg, Dwords(input.value));

    for (uint32_t i = code.phis; i < code.code; ++i) {
      position_ = 2 * i + 1;
      const Instruction& phi = c_.instructions[i];
      bool read = false;
      if (phi.results) ForEachRegister(*c_.ResultsOf(phi), [&](uint32_t reg) { read |= alive_.Contains(reg); });
      if (phi.results && !read) allocator_->unreadPhis_.PushBack(phi.inst);
      if (read && !Give(*c_.ResultsOf(phi), phi)) return false;
    }
    for (uint32_t i = code.code; i < code.end; ++i) {
      const Instruction& inst = c_.instructions[i];
      const uint32_t count = ends_.PopBack().reg, first = ends_.size() - count;
      position_ = 2 * i + 1;
      if (c_.followsClauses) FollowClause(inst.inst);
      for (uint32_t e = first; e < ends_.size(); ++e)
        if (!ends_[e].late) Release(ends_[e].reg);
      const Operand* results = c_.ResultsOf(inst);
      for (uint32_t r = 0; r < inst.results; ++r)
        if (!Give(results[r], inst)) {
          if (readByClause_.empty()) return false;
          EndClause(inst.inst);  // a new one begins here
          BeginClause(inst.inst, ClauseOf(inst.inst));
          if (!Give(results[r], inst)) return false;
        }
      position_ = 2 * i + 2;
      for (uint32_t e = first; e < ends_.size(); ++e)
        if (ends_[e].late) clause_ == Clause::None ? Release(ends_[e].reg) : readByClause_.PushBack(ends_[e].reg);
      ends_.Truncate(first);
    }
    EndClause(nullptr);
    return true;
  }

  // ---- Clauses of memory accesses: notes tell where they begin and end

  Clause ClauseOf(const SCInst* inst) const {
    const Clause clause = c_.followsClauses ? GetClause(inst) : Clause::None;
    return (clause == Clause::VectorAccess || clause == Clause::VectorAtomic) == c_.vector ? clause : Clause::None;
  }
  void FollowClause(SCInst* inst) {
    const Clause clause = ClauseOf(inst);
    if (clause == clause_ && clause != Clause::ScalarAtomic) return;
    EndClause(inst);
    BeginClause(inst, clause);
  }
  void BeginClause(SCInst* inst, Clause clause) {
    clause_ = clause;
    if (clause != Clause::None) notes_.PushBack({c_.vector ? NoteVectorClause : NoteScalarClause, inst->block, inst});
  }
  void EndClause(SCInst* before) {  // or behind the last one
    if (clause_ != Clause::None)
      notes_.PushBack({c_.vector ? NoteVectorClauseEnd : NoteScalarClauseEnd,
                       before ? before->block : notes_.back().block, before});
    clause_ = Clause::None;
    for (uint32_t reg : readByClause_) Release(reg);
    readByClause_.Clear();
  }

  void Hold(uint32_t reg) {
    taken_->SetBit(c_.values[reg].assigned);
    c_.values[reg].heldSince = position_;
  }
  void HoldAll(uint32_t reg, uint32_t count) {
    for (const uint32_t end = reg + count; reg < end; ++reg) Hold(reg), held_.Insert(reg);
  }
  void Free(uint32_t reg) {
    const VirtualRegister& v = c_.values[reg];
    if (always_->TestBit(v.assigned)) return;
    taken_->ClearBit(v.assigned);
    if (released_) released_->SetBit(v.assigned);
    if (allocator_->savesMoves_ && position_ > v.heldSince) c_.spans.PushBack({reg, v.heldSince, position_});
  }
  void Release(uint32_t reg) {
    if (!held_.Contains(reg)) return;
    held_.Remove(reg);
    Free(reg);
  }

  // ---- One value

  bool Give(const Operand& value, const Instruction& def) {
    if (c_.values[value.first].assigned != kNone) return true;  // an input
    const int32_t first = Choose(value, def);
    if (first < 0) return false;
    c_.used->SetBitOrRange(first, value.count);
    for (uint32_t d = 0; d < value.count; ++d) c_.values[value.first + d].assigned = first + d;
    HoldAll(value.first, value.count);
    return true;
  }

  // Registers that the value can't have.
  const BitVector* Barred(const VirtualRegister& v) {
    if (!v.crossesCall) return taken_;
    takenByCalls_->Assign(*taken_);
    takenByCalls_->OrWith(*c_.overwritten);
    return takenByCalls_;
  }
  bool Suits(const BitVector* barred, int32_t first, uint32_t count) const {
    return first >= 0 && first + count <= c_.budget && first % RegisterAlignment(c_.vector, count) == 0 &&
           barred->IsRangeClear(first, count);
  }

  // Where the value will be copied to, once that is known.
  int32_t Wanted(VirtualRegister& v) {
    if (v.partOf != kNoValue && c_.values[v.partOf].assigned != kNone)
      v.wanted = c_.values[v.partOf].assigned + v.offset;
    return v.wanted;
  }

  int32_t Choose(const Operand& value, const Instruction& def) {
    const Operand* sources = c_.SourcesOf(def);
    const uint32_t count = value.count;
    for (uint32_t i = 0; i < def.sources && &value == c_.ResultsOf(def); ++i)
      if (sources[i].place == Operand::Same) return c_.values[sources[i].first].assigned;

    VirtualRegister& v = c_.values[value.first];
    const BitVector* barred = Barred(v);
    if (Suits(barred, Wanted(v), count)) return v.wanted;
    for (uint32_t i = 0; i < def.sources; ++i) {
      if (sources[i].place < 0 || !sources[i].count) continue;
      const VirtualRegister& source = c_.values[sources[i].first];
      const int32_t place = source.assigned - sources[i].place;
      if (source.assigned != kNone && !(spreads_ && source.isInput) && Suits(barred, place, count)) return place;
    }
    if (v.partOf != kNoValue && c_.values[v.partOf].assigned == kNone) {
      VirtualRegister& whole = c_.values[v.partOf];  // all parts of a merge in a row, from the first one on
      if (Wanted(whole) == kNone && whole.count > count) {
        whole.wanted = Find(Barred(whole), whole.count);
        barred = Barred(v);
      }
      if (whole.wanted != kNone && Suits(barred, whole.wanted + v.offset, count)) return whole.wanted + v.offset;
    }
    if (released_ && def.inst->IsLoad() && v.partOf == kNoValue) {
      const int32_t place = FindForLoad(barred, count);
      if (place >= 0) return place;
    }
    return Find(barred, count);
  }

  // A load into a register that was read just before must wait for its reader. So it gets another one.
  int32_t FindForLoad(const BitVector* barred, uint32_t count) {
    const uint32_t alignment = RegisterAlignment(c_.vector, count);
    for (int32_t first = 0; uint32_t(first) + count <= loadsEnd_; first += alignment)
      if (barred->IsRangeClear(first, count) && released_->IsRangeClear(first, count)) return first;
    released_->ClearAll();
    return kNone;
  }

  int32_t Find(const BitVector* barred, uint32_t count) const {
    const uint32_t alignment = RegisterAlignment(c_.vector, count);
    if (!spreads_ || count > 1) return barred->FindClearRange(0, count, alignment);
    for (int32_t reg = c_.budget; reg-- > 0;)  // leaves room in a row for wide values
      if (!barred->TestBit(reg)) return reg;
    return kNone;
  }

  SCRegisterAllocator* allocator_;
  Class& c_;
  bool spreads_;
  uint32_t loadsEnd_;
  BitVector* released_;   // in this block
  uint32_t entry_ = ~0u;  // the main function's
  RegisterSet alive_;  // at the place that the walk backward has reached
  Vector<End> ends_;  // of the block, last instruction first
  RegisterSet held_;      // that have their registers at the place that the walk forward has reached
  BitVector *taken_, *always_;
  uint32_t position_ = 0;  // that place (Span)
  BitVector* takenByCalls_;       // those, too: what a value that crosses one can't have
  Clause clause_ = Clause::None;  // that the instruction is in
  Vector<uint32_t> readByClause_;  // for the last time
  struct Note {
    SCNoteKind kind;
    SCBlock* block;
    SCInst* before;  // or null: at the end
  };
  Vector<Note> notes_;
};

bool SCRegisterAllocator::Assign(Class& c) {
  const uint32_t budget = c.budget, unread = unreadPhis_.size();
  auto walk = [&](uint32_t registers, bool spreads, uint32_t loadsEnd = 0) {
    unreadPhis_.Truncate(unread);
    c.budget = registers;
    const bool fits = Walk(this, &c, spreads, loadsEnd).Run();
    c.budget = budget;
    return fits;
  };
  // The client may want fewer, as long as nothing is spilled for that.
  const uint32_t wanted = WantedRegisters(c);
  const bool hasWanted = c.vector && wanted < budget && (walk(wanted, false) || walk(wanted, true));
  if (!hasWanted && !walk(budget, false)) return walk(budget, true);
  if (SpreadsLoads(c)) return walk(budget, false, MostRegisters(c, EndOfUsed(c))) || walk(budget, false);
  if (AimOf(c) != Aim::FewRegisters || c.followsClauses) return true;
  // Values lie closer together when the walk has fewer registers to choose from.
  uint32_t fewest = budget;
  bool spreads = false;
  for (uint32_t end = EndOfUsed(c); end > 1; end = EndOfUsed(c)) {
    const uint32_t next = end - 1;
    const bool fits = walk(next, false);
    if ((!fits && !walk(next, true)) || EndOfUsed(c) > next) break;  // inputs may lie further up
    fewest = next, spreads = !fits;
  }
  return walk(fewest, spreads);
}

// ---- How many registers to use

SCRegisterAllocator::Aim SCRegisterAllocator::AimOf(const Class& c) const {
  constexpr uint32_t kFewRegisters = 2, kFewMoves = 3;
  const uint32_t strategy = compiler_->description()->regAllocStrategy;
  if (strategy == kFewRegisters || (c.vector && compiler_->shaderInfo->GetMinVgprStrategyBit(SCSaveInParts)))
    return Aim::FewRegisters;
  return strategy == kFewMoves ? Aim::FewMoves : Aim::Usual;
}

uint32_t SCRegisterAllocator::EndOfUsed(const Class& c) {
  uint32_t end = 0;
  for (int32_t reg = c.used->FindNext(0); reg >= 0; reg = c.used->FindNext(reg + 1)) end = reg + 1;
  return end;
}

uint32_t SCRegisterAllocator::WantedRegisters(const Class& c) const {
  const SCShaderDescription* description = compiler_->description();
  const uint32_t wanted = c.vector ? description->scheduleVgprLimit : description->scheduleSgprLimit;
  return wanted ? std::min(wanted, c.budget) : c.budget;
}

uint32_t SCRegisterAllocator::MostRegisters(const Class& c, uint32_t used) const {
  const uint32_t most = std::max(used, WantedRegisters(c));
  if (AimOf(c) == Aim::FewRegisters) return std::min(SCTargetInfo::RoundUpRegs(used, c.vector), most);
  const SCTargetInfo* target = compiler_->targetInfo;
  auto waves = [&](uint32_t count) { return c.vector ? target->WavesForVgprs(count) : target->WavesForSgprs(count); };
  // As many as cost no wave; or a few more, whatever they cost.
  constexpr uint32_t kMany = 130, kFewMore = 12;
  if (!compiler_->IsSwitchOn(Switch::CoalesceToWaveLimit))
    return std::min(used + (used < kMany ? kFewMore : used / 10), most);
  for (const uint32_t now = waves(used); used < most && waves(used + 1) == now;) ++used;
  return used;
}

// Where instructions are ordered once more behind allocation, it should leave them free to move. Vector loads lose more
// by it, since their results often have to stand side by side.
bool SCRegisterAllocator::SpreadsLoads(const Class& c) const {
  return !c.vector && compiler_->IsSwitchOn(Switch::ScheduleAfterAllocation) && !compiler_->IsSwitchOn(Switch::Xnack) &&
         AimOf(c) != Aim::FewRegisters;
}

}  // namespace sc
