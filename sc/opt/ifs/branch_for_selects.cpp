// A select between two long computations, on a condition that all lanes share, becomes an if: only one of them runs.
//
//     v2 = (what takes many instructions)             SIF_CMP_U32 s0, 3 → computes v2, or v3
//     v3 = (and something else)                →      v4 = PHI v2, v3
//     p0 = V_CMP_U32 s0, 3
//     v4 = V_CNDMASK_B32 v3, v2, p0
#include "sc/analysis/movement.h"
#include "sc/core/bitset.h"
#include "sc/core/build.h"
#include "sc/eval/float.h"
#include "sc/opt/ifs/passes.h"

namespace sc {
namespace {

class SCSelectToBranch {
 public:
  explicit SCSelectToBranch(SCCFG* cfg) : cfg_(cfg), compiler_(cfg->compiler), dominators_(cfg) {}

  void Run() {
    cfg_->RebuildDominatorsAndLoops();
    dominators_.Build();
    Vector<SCInst*> selects(compiler_->passArena());  // blocks are split on the way
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        if (inst->opcode == op::V_CNDMASK_B32) selects.PushBack(inst);
    if (selects.empty()) return;
    mayMove_ = BitVector::Create(compiler_->nextInstId, compiler_->passArena());   // as the index knows the blocks now
    for (SCBlock* block : cfg_->blocks)
      for (const SCInst* inst : block->insts)
        if (inst->IsVectorAlu() && !IsPinned(inst, dominators_)) mayMove_->SetBit(inst->id);
    while (!selects.empty()) {
      SCInst* select = selects.PopBack();
      if (select->IsLive()) Visit(select);
    }
  }

 private:
  static constexpr uint32_t kFew = 2;  // instructions that aren't worth a branch

  static uint32_t BranchFor(uint32_t compare) {
    switch (compare) {
      case op::V_CMP_F32: return op::SIF_CMP_F32;
      case op::V_CMP_F64: return op::SIF_CMP_F64;
      case op::V_CMP_I32: return op::SIF_CMP_I32;
      case op::V_CMP_I64: return op::SIF_CMP_I64;
      case op::V_CMP_U32: return op::SIF_CMP_U32;
      case op::V_CMP_U64: return op::SIF_CMP_U64;
    }
    return op::NONE;
  }

  static bool IsUniform(const SCInst* compare) {
    const SCInstVectorAlu* alu = compare->AsVectorAlu();
    if (alu->srcAbs | alu->srcSignExtend | alu->srcZeroExtend || compare->GetCondition() == CondClass) return false;
    for (uint32_t i = 0; i < 2; ++i) {
      if (!compare->GetSrc(i)->IsImm() && compare->GetSrc(i)->kind != kind::ScalarTemp) return false;
      if (compare->GetSrcNeg(i) && (compare->row().srcType != SCTypeFloat || !compare->GetSrc(1 - i)->IsImm()))
        return false;
    }
    return true;
  }

  // Branches have no modifiers: -a < 3 is a > -3.
  static void TakeNegation(SCInst* branch, const SCInst* compare) {
    for (uint32_t i = 0; i < 2; ++i) {
      if (!compare->GetSrcNeg(i)) continue;
      branch->SetSrcNeg(i, false);
      const uint64_t value = branch->GetSrc(1 - i)->imm;
      if (compare->opcode == op::V_CMP_F64) branch->SetSrcImm64(1 - i, value ^ Float64::kSign);
      else branch->SetSrcImm(1 - i, uint32_t(value) ^ uint32_t(Float32::kSign));
      branch->AsInternalCF()->condition = MirrorCondition(branch->GetCondition());
    }
  }

  // What computes source i of the select, for it alone; in the order of the block, the last one first.
  void CollectPrivateChain(const SCInst* select, uint32_t i, Vector<SCInst*>& list) const {
    const auto take = [&](const SCInst* reader, uint32_t source) {
      SCInst* def = reader->GetSrcDefInst(source);
      if (!def || def->block != select->block || def->GetNumDsts() != 1 || def->IsPhi() ||
          !mayMove_->TestBit(def->id) || ReachesOtherLanes(def))
        return;
      if (def->GetDst()->kind != kind::VectorTemp || list.IndexOf(def) >= 0) return;
      for (const SCUse& use : def->GetDst()->uses)
        if (use.inst != reader) return;
      list.PushBack(def);
    };
    if (select->GetSrc(0) == select->GetSrc(1)) return;
    take(select, i);
    for (uint32_t at = 0; at < list.size() && list.size() < 64; ++at)
      for (uint32_t s = 0; s < list[at]->GetSrcCount(); ++s) take(list[at], s);
  }

  static void MoveTo(SCBlock* side, const Vector<SCInst*>& list, SCInst* value) {
    for (uint32_t i = list.size(); i-- > 0;) {  // a reader comes before what it reads
      list[i]->TakeOut();
      side->Append(list[i]);
    }
    side->Append(value);
  }

  void Visit(SCInst* select) {
    const SCInst* compare = select->GetSrcDefInst(2);
    if (!compare || !compare->IsCompare() || !compare->IsVectorAlu() || select->GetDst()->size != 4) return;
    const uint32_t opcode = BranchFor(compare->opcode);
    const SCInstVectorAlu* alu = select->AsVectorAlu();
    if (opcode == op::NONE || !IsUniform(compare) || alu->srcNeg | alu->srcAbs | alu->resultExtend ||
        alu->dstWidth != 4)
      return;
    Vector<SCInst*> thenList(compiler_->passArena()), elseList(compiler_->passArena());
    CollectPrivateChain(select, 1, thenList);
    CollectPrivateChain(select, 0, elseList);
    if (thenList.size() <= kFew && elseList.size() <= kFew) return;

    IfThenElse* region = cfg_->CreateIfThenElse(select->block, select);
    SCInst* branch =
        Build(compiler_, opcode, SrcOf(compare, 0), SrcOf(compare, 1), SCCondition(compare->GetCondition()));
    TakeNegation(branch, compare);
    branch->origin = select->origin;
    region->entry->Append(branch);
    SCInst* chosen = Build(compiler_, op::V_MOV_B32, VectorTemp(), SrcOf(select, 1));
    SCInst* other = Build(compiler_, op::V_MOV_B32, VectorTemp(), SrcOf(select, 0));
    MoveTo(region->entry->succs[0], thenList, chosen);
    MoveTo(region->entry->succs[1], elseList, other);
    region->exit->Prepend(Build(compiler_, op::PHI, To(select), chosen, other));
    select->Remove();
  }

  SCCFG* cfg_;
  Compiler* compiler_;
  SCLoopNest dominators_;
  BitVector* mayMove_ = nullptr;  // by instruction
};

}  // namespace

void BranchForSelects(Compiler* compiler) { SCSelectToBranch(compiler->cfg).Run(); }

}  // namespace sc
