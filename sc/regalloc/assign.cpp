// The walk that gives registers out.
//
// Each block is read twice: backward, to see who reads a register last; then forward, with the set of registers that
// are taken. A value tries to get, in this order: the register of a source that it replaces; the place that a merge or
// a phi wants it in; the first free one.
#include "sc/core/build.h"
#include "sc/core/inst_classes.h"
#include "sc/regalloc/allocator.h"
#include "sc/regalloc/constraints.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

// Results of the class are written before all sources are read.
bool WritesEarly(const SCInst* inst, bool vectors) {
  switch (inst->opcode) {
    case DIV_STEP:
    case S_ADD_U64:
    case S_SUB_U64:
    case V_QSAD_PK_U16_U8:
    case V_MQSAD_PK_U16_U8:
    case V_MQSAD_U32_U8:
    case INDEXED_READ_DIVERGENT:
    case INDEXED_READ_UNIFORM:
    case INDEXED_WRITE_DIVERGENT:
    case INDEXED_WRITE_UNIFORM:
    case LANE_ID:
    case ACTIVE_LANE_INDEX: return true;
    default: return !vectors && inst->IsVectorAlu() && inst->GetNumDsts() > 1;  // its lane mask
  }
}

}  // namespace

class SCRegisterAllocator::Walk {
 public:
  Walk(SCRegisterAllocator* allocator, Class* c, bool spreads)
      : allocator_(allocator),
        c_(*c),
        cfg_(allocator->cfg_),
        spreads_(spreads),
        alive_(arena()),
        ends_(arena()),
        taken_(BitVector::Create(kMostRegisters, arena())),
        always_(BitVector::Create(kMostRegisters, arena())),
        takenByCalls_(BitVector::Create(kMostRegisters, arena())),
        held_(arena()),
        notes_(arena()) {
    alive_.SetUniverse(c_.values.size());
    const Compiler* compiler = allocator->compiler_;
    followsClauses_ = compiler->IsSwitchOn(Switch::Xnack) && (!c->vector || compiler->targetInfo->GetExtraRegisterLevel() == 1);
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
    if (allocator_->inMain_) TakeInputs();
    for (uint32_t reg : c_.always) {
      if (c_.values[reg].assigned == kNone && !Give(c_.values[reg].value, nullptr)) return false;
      always_->SetBit(c_.values[reg].assigned);
    }
    const Vector<SCBlock*>& order = allocator_->order_;
    for (uint32_t i = order.size(); i-- > 0;)
      if (!VisitBlock(order[i])) return false;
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
  void FindEnds(SCBlock* block) {
    alive_.Clear();
    auto leave = [this](const SCBlock* to) { alive_.InsertAll(c_.aliveAtStart[to->id]); };
    for (const SCBlock* to : block->succs) {
      leave(to);
      const int32_t from = to->GetPredIndex(block);
      for (const SCInst* phi : to->insts) {
        if (!phi->IsPhi()) break;
        ForEachRegister(phi->src(from), [this](uint32_t reg) { alive_.Insert(reg); });
      }
    }
    if (!c_.vector)
      for (const SCBlock* to : block->extraSuccs) leave(to);
    for (const Vector<uint32_t>* registers : {&c_.always, &c_.kept})
      for (uint32_t reg : *registers) alive_.Insert(reg);

    ends_.Clear();
    for (SCInst* inst = block->GetLastInst(); inst && !inst->IsPhi(); inst = inst->GetPrevInst()) {
      const uint32_t before = ends_.size();
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (allocator_->ClassOf(inst->GetDst(i)) == &c_)
          for (uint32_t d = 0; d < Dwords(inst->GetDst(i)); ++d) {
            const uint32_t reg = inst->GetDst(i)->reg + d;
            if (alive_.Contains(reg)) alive_.Remove(reg);
            else ends_.PushBack({reg, true});
          }
      const bool early = WritesEarly(inst, c_.vector) || ClauseOf(inst) != Clause::None;
      const int32_t shared = GetSharedSrcIndex(inst);
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
        ForEachRegister(inst->src(i), [&](uint32_t reg) {
          if (alive_.Contains(reg)) return;
          alive_.Insert(reg);
          ends_.PushBack({reg, early && int32_t(i) != shared});
        });
      ends_.PushBack({ends_.size() - before, false});
    }
  }

  template <class F>
  void ForEachRegister(const SCSource& source, F visit) const {
    if (allocator_->ClassOf(source.opnd) != &c_) return;
    for (uint32_t reg = source.opnd->reg + source.subloc / 4, end = reg + Dwords(source); reg < end; ++reg) visit(reg);
  }

  bool VisitBlock(SCBlock* block) {
    FindEnds(block);
    taken_->Assign(*always_);
    c_.aliveAtStart[block->id].ForEach([this](uint32_t reg) {
      if (c_.values[reg].assigned != kNone) taken_->SetBit(c_.values[reg].assigned);
    });
    if (block == cfg_->GetMainEntryBlock()) TakeInputs();

    for (SCInst* phi : block->insts) {
      if (!phi->IsPhi()) break;
      SCOperand* value = phi->GetDst();
      if (allocator_->ClassOf(value) != &c_) continue;
      bool read = false;
      for (uint32_t d = 0; d < Dwords(value); ++d) read |= alive_.Contains(value->reg + d);
      if (read && !Give(value, phi)) return false;
    }
    for (SCInst* inst : block->insts) {
      if (inst->IsPhi()) continue;
      const uint32_t count = ends_.PopBack().reg, first = ends_.size() - count;
      if (followsClauses_) FollowClause(inst);
      for (uint32_t i = first; i < ends_.size(); ++i)
        if (!ends_[i].late) Release(ends_[i].reg);
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (allocator_->ClassOf(inst->GetDst(i)) == &c_ && !Give(inst->GetDst(i), inst)) {
          if (held_.empty()) return false;
          EndClause(inst);  // a new one begins here
          BeginClause(inst, ClauseOf(inst));
          if (!Give(inst->GetDst(i), inst)) return false;
        }
      for (uint32_t i = first; i < ends_.size(); ++i)
        if (ends_[i].late) clause_ == Clause::None ? Release(ends_[i].reg) : held_.PushBack(ends_[i].reg);
      ends_.Truncate(first);
    }
    EndClause(nullptr, block);
    return true;
  }

  // ---- Clauses of memory accesses: notes tell where they begin and end

  Clause ClauseOf(const SCInst* inst) const {
    const Clause clause = followsClauses_ ? GetClause(inst) : Clause::None;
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
    if (clause != Clause::None) notes_.PushBack({c_.vector ? 2u : 4u, inst->block, inst});
  }
  void EndClause(SCInst* before, SCBlock* block = nullptr) {
    if (clause_ != Clause::None) notes_.PushBack({c_.vector ? 3u : 5u, before ? before->block : block, before});
    clause_ = Clause::None;
    for (uint32_t reg : held_) Release(reg);
    held_.Clear();
  }

  void Take(uint32_t first, uint32_t count) {
    taken_->SetBitOrRange(first, count);
    c_.used->SetBitOrRange(first, count);
  }
  void TakeInputs() {
    for (const Input& input : allocator_->inputs_)
      if (allocator_->ClassOf(input.value) == &c_) Take(input.reg, Dwords(input.value));
  }
  void Release(uint32_t reg) {
    const int32_t assigned = c_.values[reg].assigned;
    if (assigned != kNone && !always_->TestBit(assigned)) taken_->ClearBit(assigned);
  }

  // ---- One value

  bool Give(SCOperand* value, const SCInst* def) {
    VirtualRegister& v = c_.values[value->reg];
    if (v.assigned != kNone) return true;  // an input, or one that always has its register
    const uint32_t count = Dwords(value);
    const int32_t first = Choose(value, def, count);
    if (first < 0) return false;
    Take(first, count);
    for (uint32_t d = 0; d < count; ++d) c_.values[value->reg + d].assigned = first + d;
    if (def && (def->IsPhi() || def->opcode == MERGE)) WantSources(def, first);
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

  int32_t Choose(const SCOperand* value, const SCInst* def, uint32_t count) {
    if (def && value == def->GetDst())
      if (const int32_t shared = GetSharedSrcIndex(def); shared >= 0)
        return c_.values[def->GetSrc(shared)->reg].assigned;
    VirtualRegister& v = c_.values[value->reg];
    const BitVector* barred = Barred(v);
    if (Suits(barred, v.wanted, count)) return v.wanted;
    if (def && IsCopy(def)) {
      int32_t offset = 0;
      for (const SCSource& source : def->srcs()) {
        if (allocator_->ClassOf(source.opnd) == &c_ && !(spreads_ && c_.values[source.opnd->reg].isInput)) {
          const int32_t from = c_.values[source.opnd->reg + source.subloc / 4].assigned;
          if (from != kNone && Suits(barred, from - offset, count)) return from - offset;
        }
        if (def->opcode == MERGE) offset += Dwords(source);
      }
    }
    if (const int32_t preferred = def ? GetPreferredSrcIndex(def) : -1; preferred >= 0) {
      const SCSource& source = def->src(preferred);
      if (allocator_->ClassOf(source.opnd) == &c_) {
        const int32_t from = c_.values[source.opnd->reg + source.subloc / 4].assigned;
        if (Suits(barred, from, count)) return from;
      }
    }
    if (v.partOf) {  // all parts of a merge in a row, from the first one on
      VirtualRegister& whole = c_.values[v.partOf->reg];
      const uint32_t size = Dwords(v.partOf);
      if (whole.assigned == kNone && whole.wanted == kNone && size > count) {
        whole.wanted = Find(Barred(whole), size);
        barred = Barred(v);
      }
      const int32_t place = whole.assigned != kNone ? whole.assigned : whole.wanted;
      if (place != kNone && Suits(barred, place + v.offset, count)) return place + v.offset;
    }
    return Find(barred, count);
  }

  int32_t Find(const BitVector* barred, uint32_t count) const {
    const uint32_t alignment = RegisterAlignment(c_.vector, count);
    if (!spreads_ || count > 1) return barred->FindClearRange(0, count, alignment);
    for (int32_t reg = c_.budget; reg-- > 0;)  // leaves room in a row for wide values
      if (!barred->TestBit(reg)) return reg;
    return kNone;
  }

  static bool IsCopy(const SCInst* inst) {
    return inst->IsPhi() || inst->opcode == MERGE || inst->opcode == V_MOV_B32 || inst->opcode == S_MOV_B32 ||
           inst->opcode == S_MOV_B64;
  }

  void WantSources(const SCInst* inst, int32_t first) {
    for (const SCSource& source : inst->srcs()) {
      if (allocator_->ClassOf(source.opnd) != &c_) continue;
      VirtualRegister& v = c_.values[source.opnd->reg];
      if (v.partOf == inst->GetDst() && v.assigned == kNone) v.wanted = first + v.offset;
    }
  }

  SCRegisterAllocator* allocator_;
  Class& c_;
  SCCFG* cfg_;
  bool spreads_;
  RegisterSet alive_;  // at the place that the walk backward has reached
  Vector<End> ends_;  // of the block, last instruction first
  BitVector *taken_, *always_;
  BitVector* takenByCalls_;  // those, too: what a value that crosses one can't have
  bool followsClauses_;
  Clause clause_ = Clause::None;  // that the instruction is in
  Vector<uint32_t> held_;         // what its accesses have read for the last time
  struct Note {
    uint32_t kind;
    SCBlock* block;
    SCInst* before;  // or null: at the end
  };
  Vector<Note> notes_;
};

bool SCRegisterAllocator::Assign(Class& c) { return Walk(this, &c, false).Run() || Walk(this, &c, true).Run(); }

}  // namespace sc
