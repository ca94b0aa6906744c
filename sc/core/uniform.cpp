// Sources that must be the same for all lanes of a wave, such as a buffer's descriptor, and whose values are in
// vector registers all the same.
//
// When the lanes are known to agree, the first one's value is enough. When they may differ, a loop runs the code once
// for each value that there is:
//
//     loop:   s := v of the first active lane
//             if v == s:  the code, with s; leave the loop
//             (the other lanes go round again)
#include "sc/core/cfg.h"
#include "sc/core/inst_classes.h"

namespace sc {
namespace {

struct Placer {   // puts new instructions in front of one, or at a block's end
  SCBlock* block;
  SCInst* before;

  SCInst* Place(SCInst* inst) const {
    if (before) before->block->InsertBefore(before, inst);
    else block->Append(inst);
    return inst;
  }
};

SCInst* CreateWithTemp(Compiler* compiler, uint32_t opcode, uint32_t regKind, uint32_t size) {
  SCInst* inst = SCInst::Create(compiler, opcode);
  inst->SetDstRegSized(0, regKind, compiler->NewRegister(regKind), size);
  return inst;
}

}  // namespace

SCInst* SCCFG::MaterializeScalar(SCInst* inst, uint32_t i, SCBlock* block, SCInst* before) {
  const SCSource source = inst->src(i);
  const uint32_t dwords = source.Dwords();
  const Placer placer = {block, before};
  SCInst* merge = dwords > 1 ? CreateWithTemp(compiler, op::MERGE, kind::ScalarTemp, 4 * dwords) : nullptr;
  SCInst* last = nullptr;
  for (uint32_t d = 0; d < dwords; ++d) {
    last = placer.Place(CreateWithTemp(compiler, op::V_READFIRSTLANE_B32, kind::ScalarTemp, 4));
    last->SetSrcSubloc(0, source.opnd, source.subloc + 4 * d, 4, 0);
    if (merge) merge->SetSrc(d, last->GetDst());
  }
  if (merge) last = placer.Place(merge);
  inst->SetSrc(i, last->GetDst());
  return last;
}

void SCCFG::LoadSourceToScalar(SCInst* inst, uint32_t i, uint32_t j, uint32_t size) {
  const uint32_t dwords = inst->src(i).Dwords();
  if (dwords != 1 && dwords != 2) return;
  if (inst->GetSrc(i)->IsVectorRegister()) MaterializeScalar(inst, i, inst->block, inst);
  SCInst* load = CreateWithTemp(compiler, op::S_LOAD_DWORD, kind::ScalarTemp, size);
  if (dwords == 2) {
    load->CopySrcFrom(0, i, inst);
    load->SetSrcImm(1, 0);
  } else {
    load->CopySrcFrom(0, j, inst);
    load->CopySrcFrom(1, i, inst);
  }
  load->SetSrcImm(2, 0);
  inst->block->InsertBefore(inst, load);
  inst->SetSrc(i, load->GetDst());
}

SCInst* SCCFG::EmitLaneMatchMask(const SCSource& scalar, const SCSource& vector, uint32_t dwords, SCBlock* block) {
  const Placer placer = {block, nullptr};
  const uint32_t maskSize = RegisterKindSize(kind::MaskTemp);
  SCInst* mask = nullptr;
  for (uint32_t d = 0, step; d < dwords; d += step) {
    step = dwords - d >= 2 ? 2 : 1;
    SCInst* compare = CreateWithTemp(compiler, step == 2 ? op::V_CMP_U64 : op::V_CMP_U32, kind::MaskTemp, maskSize);
    compare->As<SCInstVectorOpc>()->condition = CondEqual;
    compare->SetSrcSubloc(0, scalar.opnd, scalar.subloc + 4 * d, 4 * step, 0);
    compare->SetSrcSubloc(1, vector.opnd, vector.subloc + 4 * d, 4 * step, 0);
    placer.Place(compare);
    if (!mask) {
      mask = compare;
      continue;
    }
    SCInst* both = CreateWithTemp(compiler, op::LANEMASK_AND, kind::MaskTemp, maskSize);
    both->SetSrc(0, mask->GetDst());
    both->SetSrc(1, compare->GetDst());
    mask = placer.Place(both);
  }
  return mask;
}

bool SCCFG::CreateWaterfallLoop(SCInst* first, SCInst* last, uint32_t i) {
  if (!first->GetSrc(i) || !first->GetSrc(i)->IsVectorRegister()) return false;
  WhileLoop* loop = CreateWhileLoop(first->block, first, false);
  SCBlock* body = loop->entry->GetSuccessor(0);
  IfWithBreak* match = CreateIfWithBreak(loop, body);
  SCBlock* leave = match->entry->GetSuccessor(0);

  // Whoever among them reads the same value reads the scalar. Another one's value may still differ between lanes, and
  // so does what they read of each other.
  const SCSource vector = first->src(i);
  MaterializeScalar(first, i, body, nullptr);
  const SCSource scalar = first->src(i);
  for (SCInst *inst = first, *next; inst; inst = next) {
    next = inst == last ? nullptr : inst->GetNextInst();
    for (uint32_t k = 0; k < inst->GetSrcCount(); ++k) {
      const SCSource& source = inst->src(k);
      if (inst->opcode == op::V_RECEIVELANE_B32 && k != i) continue;
      if (source.opnd == vector.opnd && source.subloc == vector.subloc && source.size == vector.size)
        inst->CopySrcFrom(k, i, first);
    }
    inst->Unlink();
    leave->InsertBeforeBranch(inst);
    inst->flags |= SCFlagCrossLane;
  }

  SCInst* mask = EmitLaneMatchMask(scalar, vector, vector.Dwords(), body);
  SCInst* branch = SCInst::Create(compiler, op::IF_TRUE);
  branch->SetSrc(0, mask->GetDst());
  match->entry->Append(branch);
  return true;
}

}  // namespace sc
