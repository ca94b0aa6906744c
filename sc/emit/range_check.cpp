// Chips that need RangeCheckVectorMemory let a buffer access pass whose scalar offset alone lies behind the end. Around
// such accesses, vector instructions are switched off where that is so; loads then give zeros.
//
//     scc = S_CMP_U32 offset, records {condition=4}        not below the end:
//     S_SETVSKIP scc, 0                                    … skip the load
//     v1 = BUFFER_LOAD_DWORD …
//     scc = S_CMP_U32 offset, records {condition=5}        below it:
//     S_SETVSKIP scc, 0                                    … skip the zeros
//     v1 = V_MOV_B32 0
//     S_SETVSKIP 0, 0
#include "sc/core/inst_classes.h"
#include "sc/emit/waits.h"

namespace sc {
namespace {

SCInst* Skip(SCInst* behind, SCOperand* condition) {
  SCInst* skip = SCInst::Create(behind->compiler(), op::S_SETVSKIP);
  if (condition) skip->SetSrc(0, condition);
  else skip->SetSrcImm(0, 0);
  skip->SetSrcImm(1, 0);
  behind->block->InsertAfter(behind, skip);
  return skip;
}

SCInst* SkipWhere(SCCondition condition, SCInst* behind, const SCInst* access) {
  const SCSource& resource = access->src(access->GetResourceSrcIndex());
  SCInst* compare = SCInst::Create(behind->compiler(), op::S_CMP_U32);
  compare->As<SCInstScalarOpc>()->condition = condition;
  SCOperand* scc = compare->SetDstRegSized(0, kind::Scc, 0, 4);
  compare->CopySrcFrom(0, 1, access);
  compare->SetSrcFull(1, resource.opnd, resource.subloc + 8, 4);   // the number of records
  behind->block->InsertAfter(behind, compare);
  return Skip(compare, scc);
}

bool SameBuffer(const SCInst* a, const SCInst* b) {
  return a->kind == b->kind && a->GetSrc(1) == b->GetSrc(1) &&
         a->GetSrc(a->GetResourceSrcIndex()) == b->GetSrc(b->GetResourceSrcIndex());
}

}  // namespace

void CheckRanges(SCBlock* block) {
  for (SCInst* inst = block->GetFirstInst(); inst; inst = inst->GetNextInst()) {
    const SCInstMemBuf* buffer = inst->As<SCInstMemBuf>();
    if (!buffer || !buffer->rangeCheck || (!inst->IsLoad() && !inst->IsStore())) continue;
    SCInst* last = inst;
    while (last->GetNextInst() && SameBuffer(inst, last->GetNextInst())) last = last->GetNextInst();

    SCInst* marker = SCInst::Create(inst->compiler(), op::S_NOP);    // where the first ones go
    block->InsertBefore(inst, marker);
    SkipWhere(CondGreaterEqual, marker, inst);
    marker->Remove();
    SCInst* end = last;
    if (inst->IsLoad()) {
      end = SkipWhere(CondLess, last, inst);
      for (SCInst* load = inst;; load = load->GetNextInst()) {
        const uint32_t dwords = load->GetDst() ? load->GetDst()->Dwords() : 0;
        for (uint32_t i = 0; i < dwords; ++i) {
          SCInst* zero = SCInst::Create(inst->compiler(), op::V_MOV_B32);
          zero->SetDstRegSized(0, kind::Vgpr, load->GetDst()->reg + i, 4);
          zero->SetSrcImm(0, 0);
          block->InsertAfter(end, zero);
          end = zero;
        }
        if (load == last) break;
      }
    }
    inst = Skip(end, nullptr);
  }
}

}  // namespace sc
