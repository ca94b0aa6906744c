// What the client wants to know about the values that a vertex program exports: how many bytes are loaded for them, and
// whether all vertices of an instance or patch choose the same viewport. Then it can still use a vertex again for the
// next triangle.
#include <algorithm>

#include "sc/analysis/uniformity.h"
#include "sc/core/bitset.h"
#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"
#include "sc/stages/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// Of all loads that the exports depend on, each counted once.
uint32_t SumLoads(Compiler* compiler, Vector<SCInst*>& queue) {
  BitVector* seen = BitVector::Create(compiler->nextInstId, compiler->passArena());
  uint32_t bytes = 0;
  while (!queue.empty()) {
    const SCInst* inst = queue.PopBack();
    if (seen->TestBit(inst->id)) continue;
    seen->SetBit(inst->id);
    if (inst->IsVectorMemory() && inst->IsLoad() && inst->GetDst()) bytes += inst->GetDst()->size;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (SCInst* source = inst->GetSrcDefInst(i)) queue.PushBack(source);
  }
  return bytes;
}

// What all vertices have in common that may be used again for each other: the number of their instance or patch.
const BitVector* FindCommonInputs(Compiler* compiler) {
  constexpr uint32_t kInstance = 6, kPatch = 18, kPatchInGroup = 1;
  const SCTargetInfo* target = compiler->targetInfo;
  const bool isDomain = compiler->stage() == SCStageDS;
  const int32_t batch = compiler->shaderInfo->GetBatchSize();   // their numbers stand in front
  const int32_t first = std::max(target->LocateSystemValue(isDomain ? kPatch : kInstance).reg, batch),
                second = isDomain ? target->LocateSystemValue(kPatchInGroup).reg : first;
  BitVector* common = BitVector::Create(compiler->nextInstId, compiler->passArena());
  for (const SCInst* inst : compiler->cfg->GetMainEntryBlock()->insts) {
    const SCOperand* input = inst->opcode == op::INPUT_VALUE ? inst->GetDst() : nullptr;
    if (input && input->kind == kind::Vgpr && input->size == 4 && (input->reg == first || input->reg == second))
      common->SetBit(inst->id);
  }
  return common;
}

}  // namespace

void CountExportLoadBytes(Compiler* compiler) {
  if (!compiler->shaderInfo->IsVertexOrDomainStage()) return;
  Vector<SCInst*> positions(compiler->passArena()), others(compiler->passArena());
  for (SCInst* inst : compiler->cfg->GetMainExitBlock()->insts) {
    if (!inst->IsExport()) continue;
    const SCOperand* target = inst->GetDst();
    const bool isPosition = target && target->kind == kind::PositionTarget && !target->reg;
    (isPosition ? positions : others).PushBack(inst);
  }
  ShaderStats* stats = compiler->shaderInfo->stats;
  stats->uNumPosFetchBytes += SumLoads(compiler, positions);
  stats->uNumParamFetchBytes += SumLoads(compiler, others);
}

void FindUniformExports(Compiler* compiler) {
  if (!compiler->shaderInfo->IsHardwareVertexStage()) return;
  SCShaderInfoVS* info = static_cast<SCShaderInfoVS*>(compiler->shaderInfo);
  if (!info->writesViewportIndex) return;
  constexpr int32_t kMisc = 1;                         // the export that has the viewport
  const uint32_t channel = compiler->targetInfo->UsesPackedMiscExport() ? 2 : 3;
  for (SCInst* inst : compiler->cfg->GetMainExitBlock()->insts) {
    const SCOperand* target = inst->opcode == op::EXPORT ? inst->GetDst() : nullptr;
    if (!target || target->kind != kind::PositionTarget || target->reg != kMisc) continue;
    SCDivergenceAnalysis uniform(compiler, FindCommonInputs(compiler));
    uniform.Compute();
    info->keepReuseWithVPAI = uniform.IsSrcUniform(inst, channel);
  }
}

}  // namespace sc
