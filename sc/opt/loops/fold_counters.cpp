// What each copy of a loop's body knows of the loop's counters.
//
// With four copies in a row, a counter that begins at 0 and grows by 1 is a multiple of 4 where the first one begins.
// So `i & 3` is 0, 1, 2 and 3 in them, `i % 4` as well, and an if on `i & 1` goes one way in each copy. Where no loop
// is left, every counter is a constant.
//
//     a = PHI 0, …           0 modulo 4; at most 396 after 100 rounds
//     b = V_ADD_U32 a, 1     1 modulo 4; at most 397
//     c = V_AND_B32 b, 3     1
//
// The chip's sums wrap: of a counter that may have done so, only the powers of two in its modulus hold.
#include <stdlib.h>

#include "sc/analysis/movement.h"
#include "sc/core/bitset.h"
#include "sc/core/build.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/opt/loops/loops.h"

namespace sc {
namespace {

constexpr uint64_t kTop = 0x7FFFFFFF, kAll = uint64_t(1) << 32, kWrapped = ~uint64_t(0);

class Folder : public SCKnownValues {
 public:
  explicit Folder(Compiler* compiler) : compiler_(compiler), facts_(compiler->passArena(), 64) {}

  struct Fact {
    uint64_t value;
    uint64_t modulus;  // 0: it is that value
    uint64_t most;     // it lies between 0 and this; kWrapped: anywhere
  };

  void Know(SCOperand* operand, Fact fact) {
    if (fact.modulus && fact.most > kTop) {
      const uint64_t power = fact.modulus & -fact.modulus;
      fact.modulus = power < kAll ? power : kAll, fact.most = kWrapped;
    }
    if (fact.modulus == 1) return;
    facts_.SetPair(operand, new (compiler_->passArena()) Fact(fact));
  }

  bool GetValue(const SCOperand* operand, uint32_t (&words)[4]) const override {
    const Fact* fact = facts_.Lookup(const_cast<SCOperand*>(operand));
    if (!fact || fact->modulus) return false;
    words[0] = fact->value, words[1] = fact->value >> 32, words[2] = words[3] = 0;
    return true;
  }

  void Visit(SCInst* inst) {
    if (IsMade(inst)) return;
    if (!inst->GetDst() || !GivesOnly(inst, inst->GetDst()) || !inst->GetSrcCount() || inst->GetDst()->size > 8) return;
    if (inst->flags & (SCFlagCrossLane | SCFlagKeep) || inst->GetDst()->kind < kind::VectorTemp) return;
    if (inst->IsPhi()) {
      const Fact* fact = inst->GetSrcCount() == 1 ? FactOf(inst, 0) : nullptr;
      if (fact) Know(inst->GetDst(), *fact);
      return;
    }
    if (inst->opcode == op::MERGE) return VisitMerge(inst);
    if (!inst->IsAlu() || inst->GetDst()->kind > kind::MaskTemp) return;
    SCValue result;
    const Fact* fact;
    if (EvaluateConstant(inst, &result, this)) {
      const uint64_t bits = !inst->IsCompare() ? result.bits : result.cond ? ~uint64_t(0) : 0;
      // Lanes that are off have no bit in a mask. That matters where somebody counts them.
      if (!bits || inst->GetDst()->kind != kind::MaskTemp || !DependsOnActiveLanes(inst)) Replace(inst, bits);
    } else if (Fact found; inst->GetSrcCount() <= 2 && (fact = Combine(inst, &found))) {
      if (fact->modulus) Know(inst->GetDst(), *fact);
      else Replace(inst, fact->value);
    }
  }

  // Which way an if goes in all lanes: its successor, or -1.
  int32_t WayOf(const SCInst* branch) const {
    if (branch->opcode != op::IF_TRUE && branch->opcode != op::IF_FALSE) return -1;
    uint32_t words[4];
    const SCOperand* mask = branch->GetSrc(0);
    if (!mask || mask->IsConstant() || !GetValue(mask, words)) return -1;
    return (words[0] != 0) == (branch->opcode == op::IF_FALSE);
  }

 private:
  // Whether the value, or what a round makes of it, decides about another round. Other values of 64 bits are pointers
  // that run along: refining private memory finds their places, with fewer copies than constants take.
  static bool IsTested(const SCOperand* value, bool changes = true) {
    for (const SCUse& use : value->uses) {
      const SCInst* reader = use.inst;
      if (reader->IsCompare() || reader->Is<SCInstInternalCF>()) return true;
      if (changes && reader->IsAlu() && GivesOnly(reader, reader->GetDst()) && IsTested(reader->GetDst(), false))
        return true;
    }
    return false;
  }

  // The halves of a counter of 64 bits.
  void VisitMerge(const SCInst* merge) {
    if (merge->GetDst()->size != 8 || !IsTested(merge->GetDst())) return;
    uint64_t value = 0;
    uint32_t place = 0;
    for (uint32_t i = 0; i < merge->GetSrcCount(); ++i) {
      const Fact* part = FactOf(merge, i);
      if (!part || part->modulus || merge->src(i).size != 4) return;
      value |= uint64_t(uint32_t(part->value)) << 8 * place;
      place += 4;
    }
    Know(merge->GetDst(), {value, 0, 0});
  }

  // A constant becomes one, too.
  const Fact* FactOf(const SCInst* inst, uint32_t i) {
    const SCSource& source = inst->src(i);
    if (!source.opnd || inst->GetSrcNeg(i) || inst->GetSrcAbs(i) || inst->GetSrcExtend(i)) return nullptr;
    if (source.opnd->size == 8 && source.size == 4 && !source.opnd->IsConstant()) {
      const Fact* whole = facts_.Lookup(source.opnd);
      if (!whole || whole->modulus) return nullptr;
      constants_[i & 1] = {uint32_t(whole->value >> 8 * source.subloc), 0, 0};
      return &constants_[i & 1];
    }
    if (source.subloc) return nullptr;
    if (source.opnd->IsImm()) {
      constants_[i & 1] = {source.size == 8 ? source.opnd->imm : source.opnd->immLow, 0, 0};
      return &constants_[i & 1];
    }
    return source.size == source.opnd->size ? facts_.Lookup(source.opnd) : nullptr;
  }

  // From a value known by its modulus and a constant. Null: nothing follows.
  const Fact* Combine(const SCInst* inst, Fact* found) {
    if (inst->ModifiesResult() || inst->dstWidth != 4) return nullptr;
    const Fact *a = FactOf(inst, 0), *b = inst->GetSrcCount() > 1 ? FactOf(inst, 1) : nullptr;
    if (inst->GetSrcCount() == 1) return inst->opcode == op::V_MOV_B32 || inst->opcode == op::S_MOV_B32 ? a : nullptr;
    if (!a || !b) return nullptr;
    const bool swapped = !a->modulus;
    const Fact &known = swapped ? *b : *a, &constant = swapped ? *a : *b;
    if (constant.modulus || !known.modulus) return nullptr;
    const uint32_t c = constant.value;
    const uint64_t wraps = known.modulus & -known.modulus;  // what holds modulo this holds for wrapped values, too
    *found = {0, 0, 0};
    switch (inst->opcode) {
      case op::V_AND_B32:
      case op::S_AND_B32:
        if (c >= wraps) return nullptr;
        found->value = known.value & c;
        return found;
      case op::V_ADD_U32:
      case op::V_ADD_I32:
      case op::S_ADD_U32:
      case op::S_ADD_I32:
        *found = {uint32_t(known.value + c), known.modulus,
                  known.most == kWrapped || c > kTop ? kWrapped : known.most + c};
        return found;
      case op::V_LSHL_B32:
      case op::S_LSHL_B32:
        if (swapped || c > 31) return nullptr;
        *found = {uint32_t(known.value << c), known.modulus << c, known.most > kTop ? kWrapped : known.most << c};
        return found;
      case op::V_MOD_U32:
      case op::V_MOD_I32:
        if (swapped || !c || c > kTop || known.modulus % c || (known.most > kTop && (c & (c - 1)))) return nullptr;
        if (known.most > kTop && inst->opcode == op::V_MOD_I32) return nullptr;  // it may be negative
        found->value = known.value % c;
        return found;
    }
    return nullptr;
  }

  // What Replace leaves, and the walk meets next.
  bool IsMade(const SCInst* inst) const {
    uint32_t words[4];
    return inst->GetSrcCount() == 1 && inst->GetSrc(0)->IsImm() && inst->GetDst() && GetValue(inst->GetDst(), words);
  }

  void Replace(SCInst* inst, uint64_t value) {
    SCOperand* result = inst->GetDst();
    Know(result, {value, 0, 0});
    const bool isVector = result->IsVectorRegister();
    if (result->size == 8) {
      const uint32_t move = result->kind == kind::MaskTemp ? op::LANEMASK_MOV
                            : isVector                     ? op::V_MOV_B64
                                                           : op::S_MOV_B64;
      inst->block->InsertAfter(inst, Build(compiler_, move, To(result), value));
    } else {
      inst->block->InsertAfter(inst,
                               Build(compiler_, isVector ? op::V_MOV_B32 : op::S_MOV_B32, To(result), uint32_t(value)));
    }
    inst->Remove();
  }

  Compiler* compiler_;
  HashMap<SCOperand*, Fact*, IdTraits> facts_;
  Fact constants_[2];
};

}  // namespace

bool GivesOnly(const SCInst* inst, const SCOperand* value) {
  if (inst->GetDst() != value) return false;
  for (uint32_t i = 1; i < inst->GetNumDsts(); ++i)
    if (inst->GetDst(i) && !inst->GetDst(i)->uses.empty()) return false;
  return true;
}

SCIDVPhiAttr FindStep(const SCInst* phi, const SCSource& back) {
  SCIDVPhiAttr attr;
  if (phi->GetDst()->size != 4) return attr;
  SCSource at = back;
  for (uint32_t links = 0; links < 16 && !at.opnd->IsConstant() && !at.subloc && at.size == 4; ++links) {
    const SCInst* inst = at.opnd->def;
    if (inst == phi) {
      attr.elementSize = 4;
      return attr;
    }
    if (!inst || inst->GetNumDsts() != 1) return attr;
    if (inst->ModifiesResult() || inst->ModifiesSources() || inst->dstWidth != 4) return attr;
    int32_t sign = 1;
    switch (inst->opcode) {
      case op::V_MOV_B32:
      case op::S_MOV_B32: at = inst->src(0); continue;
      case op::V_ADD_U32:
      case op::V_ADD_I32:
      case op::S_ADD_U32:
      case op::S_ADD_I32: break;
      case op::V_SUB_U32:
      case op::V_SUB_I32:
      case op::S_SUB_U32:
      case op::S_SUB_I32: sign = -1; break;
      default: return attr;
    }
    const bool second = inst->GetSrc(1)->IsImm();
    if (!second && (sign < 0 || !inst->GetSrc(0)->IsImm())) return attr;
    attr.step += sign * int32_t(inst->GetSrc(second)->immLow);
    at = inst->src(!second);
  }
  return attr;
}

void SCUnroller::FoldCounters(SCBlock* first, const SCBlock* end, const Vector<Counter>& counters) {
  Folder folder(compiler_);
  for (const Counter& counter : counters) {
    const uint64_t step = llabs(counter.step), start = counter.start, way = step * counter.rounds;
    const bool wraps = start > kTop || (counter.step < 0 ? way > start : start + way > kTop);
    folder.Know(counter.value, {start, step, wraps ? kWrapped : counter.step < 0 ? start : start + way});
  }
  for (SCBlock* block = first; block != end; block = block->GetNextBlock()) {
    for (SCInst* inst : block->insts) folder.Visit(inst);
    const SCInst* branch = block->GetBranchInst();
    if (branch && block->IsIfHeader() && folder.WayOf(branch) >= 0) oneWay_.PushBack({block, folder.WayOf(branch)});
  }
}

void SCUnroller::CutOneWayIfs() {
  if (oneWay_.empty()) return;
  Vector<int32_t> ways(compiler_->passArena());  // by block: 1 more than the only successor that is reached
  ways.Resize(cfg_->blockCount);
  for (const OneWay& branch : oneWay_) ways[branch.block->id] = branch.way + 1;
  BitVector* reachable = BitVector::Create(cfg_->blockCount, compiler_->passArena());
  Vector<SCBlock*> open(compiler_->passArena());
  const auto reach = [&](SCBlock* block) {
    if (reachable->TestBit(block->id)) return;
    reachable->SetBit(block->id);
    open.PushBack(block);
  };
  for (FuncRegion* function : cfg_->functions) reach(function->entry);
  while (!open.empty()) {
    SCBlock* block = open.PopBack();
    for (uint32_t i = 0; i < block->succs.size(); ++i)
      if (!ways[block->id] || ways[block->id] == int32_t(i + 1)) reach(block->succs[i]);
  }
  cfg_->RemoveUnreachableBlocks(reachable);
}

}  // namespace sc
