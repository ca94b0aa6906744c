// An atomic in local memory, at a place that all lanes share, works on one after the other. If nobody wants the old
// value, a wave adds up its own values first, and one lane brings the sum.
//
//     DS_ATOMIC_U32 0, v1 {add}      →     s0 = V_WAVE_REDUCE_U32 v1 {add}
//                                          DS_ATOMIC_U32 0, s0 {add singleLane}
//
// A group of one wave gains nothing by that.
#include "sc/core/build.h"
#include "sc/core/shader_info.h"
#include "sc/opt/accesses/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

uint32_t ReductionOf(uint32_t opcode) {
  switch (opcode) {
    case op::DS_ATOMIC_F32: return op::V_WAVE_REDUCE_F32;
    case op::DS_ATOMIC_I32: return op::V_WAVE_REDUCE_I32;
    case op::DS_ATOMIC_U32: return op::V_WAVE_REDUCE_U32;
  }
  return op::NONE;
}

int32_t WaveOperationOf(uint32_t atomicKind) {
  switch (atomicKind) {
    case atomic::Max: return 1;
    case atomic::Min: return 0;
    case atomic::Add: return 2;
    case atomic::And: return 4;
    case atomic::Or: return 5;
    case atomic::Xor: return 6;
  }
  return -1;
}

}  // namespace

void ReduceBeforeLocalAtomics(Compiler* compiler) {
  if (compiler->stage() != SCStageCS || !compiler->targetInfo->IsOpcodeAvailable(op::V_DPP_OP2_B32)) return;
  if (compiler->shaderInfo->GetThreadsPerGroup() <= compiler->targetInfo->GetWaveSize()) return;
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) {
      SCInstDataShareAtomic* atomic = inst->As<SCInstDataShareAtomic>();
      if (!atomic || atomic->singleLane || !inst->GetSrc(0)->IsImm()) continue;
      if (inst->GetDst() && inst->GetDst()->kind != kind::LdsState && inst->GetDst()->kind != kind::GdsState) continue;
      const uint32_t opcode = ReductionOf(inst->opcode);
      const int32_t operation = WaveOperationOf(atomic->atomicKind);
      if (opcode == op::NONE || operation < 0) continue;
      SCInst* own = Build(compiler, op::V_MOV_B32, VectorTemp(), SrcOf(inst, 1));
      SCInst* all =
          Build(compiler, opcode, ScalarTemp(), own, Set(&SCInstVectorWaveReduction::waveOperation, operation));
      own->origin = all->origin = inst->origin;
      block->InsertBefore(inst, own);
      block->InsertBefore(inst, all);
      inst->SetSrc(1, all->GetDst());
      atomic->singleLane = 1;
    }
}

}  // namespace sc
