// A step that is right if the analysis of uniform values is: whoever reads one gets that of the first lane.
#pragma once

#include "sc/analysis/uniformity.h"
#include "sc/core/build.h"
#include "sc/core/text.h"
#include "sc/judge.h"

namespace sctest {

using namespace sc;

inline uint32_t uniformReads;   // that the step has changed

// Source i of the instruction as the first lane has it, and all others that read the same value: instructions on pairs
// want both halves in one register. A phi's sources come from blocks of their own.
inline void ReadFirstLane(SCInst* inst, uint32_t i) {
  Compiler* c = inst->compiler();
  SCBlock* block = inst->IsPhi() ? inst->block->preds[i] : inst->block;
  const auto place = [&](SCInst* made) {
    if (inst->IsPhi()) block->InsertBeforeBranch(made); else block->InsertBefore(inst, made);
    return made;
  };
  SCOperand* value = inst->GetSrc(i);
  const SCOperand* const old = value;
  const bool isMask = value->kind == kind::MaskTemp;
  if (isMask) value = place(Build(c, op::V_CNDMASK_B32, VectorTemp(), 0, 1, value))->GetDst();
  SCInst* merge = Build(c, op::MERGE, VectorTemp((value->size + 3) / 4));
  for (uint32_t d = 0; d < value->size; d += 4) {
    SCInst* first = place(Build(c, op::V_READFIRSTLANE_B32, ScalarTemp(), Part(value, d, 4)));
    build::Add(merge, place(Build(c, op::V_MOV_B32, VectorTemp(), first)));
  }
  place(merge);
  if (isMask) merge = place(Build(c, op::V_CMP_U32, MaskTemp(), 0, merge, CondNotEqual));
  for (uint32_t other = i + 1; other < inst->GetSrcCount() && !inst->IsPhi(); ++other)
    if (inst->GetSrc(other) == old) inst->ReplaceSrcOperand(other, merge->GetDst());
  inst->ReplaceSrcOperand(i, merge->GetDst());
  ++uniformReads;
}

inline void ReadUniformValuesOnce(Compiler* compiler) {
  SCDivergenceAnalysis uniform(compiler);
  uniform.Compute();
  std::vector<SCUse> reads;
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
        const SCOperand* value = inst->GetSrc(i);
        if (!value || (value->kind != kind::VectorTemp && value->kind != kind::MaskTemp)) continue;
        if (value->def && value->def->opcode == op::UNDEFINED) continue;
        if (uniform.IsSrcUniform(inst, i)) reads.push_back({inst, i});
        else EXPECT_FALSE(uniform.IsOperandUniform(value)) << PrintInst(inst);
      }
  const uint32_t known = compiler->nextInstId;
  for (const SCUse& read : reads) {
    const SCInst* made = read.inst->GetSrc(read.srcIndex)->def;
    if (!made || made->id < known) ReadFirstLane(read.inst, read.srcIndex);
  }
}

// The steps, and one of a test's own in front of the one that is named.
inline Steps WithOwnStep(Steps steps, const char* before, void (*own)(Compiler*)) {
  const auto place =
      std::find_if(steps.begin(), steps.end(), [&](const PipelineStep& s) { return !strcmp(s.name, before); });
  steps.insert(place, {"the test's own", [](Compiler*) { return true; }, false, own});
  return steps;
}

}  // namespace sctest
