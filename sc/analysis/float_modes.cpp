#include "sc/analysis/float_modes.h"

#include "sc/core/cfg.h"
#include "sc/core/shader_info.h"

namespace sc {
namespace {

using Mode = SCTargetInfo::FloatMode;

// Bits of Mode::low for one class of floats: the second class has them further up.
constexpr uint32_t kRounding = 3, kKeepInputs = 1 << 4, kKeepResults = 1 << 5;
constexpr uint32_t kModeBits = 0x3FF, kOverflowBit = 1 << 13;

bool ScalesFloat(const SCInstVectorAlu* inst) {
  const uint32_t size = SCOpcodeTable::GetElementSize(inst->opcode);
  return inst->outputModifier && (size == 4 || size == 8);
}

void Put(uint32_t& low, uint32_t floatClass, uint32_t bits, bool on) {
  if (!floatClass) return;
  if (floatClass == 2) bits <<= 2;
  low = on ? low | bits : low & ~bits;
}

void PutFrom(uint32_t from, uint32_t& low, uint32_t floatClass, uint32_t bit) {
  Put(low, floatClass, bit, from & (floatClass == 2 ? bit << 2 : bit));
}

}  // namespace

FloatModeNeeds::FloatModeNeeds(Compiler* compiler)
    : program{compiler->shaderInfo->floatMode, compiler->shaderInfo->modeFlags},
      compiler_(compiler),
      target_(compiler->targetInfo) {}

bool FloatModeNeeds::Equal(Mode a, Mode b) {
  return !((a.low ^ b.low) & kModeBits) && !((a.high ^ b.high) & kOverflowBit);
}

bool FloatModeNeeds::AreMetByProgram() const {
  for (const SCBlock* block : compiler_->cfg->blocks)
    for (const SCInst* inst : block->insts) {
      const SCInstVectorAlu* alu = inst->AsVectorAlu();
      if (!alu || !IsSensitive(alu)) continue;
      Mode mode = program;
      Apply(alu, mode);
      if (!Equal(mode, program)) return false;
    }
  return true;
}

bool FloatModeNeeds::IsSensitive(const SCInstVectorAlu* inst) const {
  const SCOpcodeTable::Row& row = inst->row();
  return target_->IsSpecialFlagOpcode(inst->opcode) || row.usesRoundMode || row.usesIeeeMode || inst->UsesF16Mode() ||
         ScalesFloat(inst);
}

void FloatModeNeeds::Apply(const SCInstVectorAlu* inst, Mode& mode) const {
  const SCTargetInfo::FloatModeClasses classes = target_->GetFloatModeClasses(inst->opcode);
  const bool fraction = inst->opcode == op::V_FRACT_RAW_F32 || inst->opcode == op::V_FRACT_RAW_F64;
  if ((inst->row().usesRoundMode || ScalesFloat(inst)) && classes.dst &&
      !(fraction && inst->roundMode == 4 && target_->IsFennicGeneration())) {
    const uint32_t shift = classes.dst == 2 ? 2 : 0, own = program.low >> shift & kRounding;
    const uint32_t rounding = inst->roundMode ? inst->roundMode - 1 : own;
    mode.low = (mode.low & ~(kRounding << shift)) | rounding << shift;
  }

  // What each denormal mode says of sources and of results: 0 nothing, 1 flush, 2 keep.
  constexpr uint8_t kSources[10] = {0, 1, 2, 1, 2, 0, 0, 0, 1, 2}, kResults[10] = {0, 1, 1, 2, 2, 0, 1, 2, 0, 0};
  // … but for halves that are rounded up or down: the least float makes one of them, if it isn't flushed.
  const bool honours = target_->IsSpecialFlagOpcode(inst->opcode);
  const bool mayRoundUp = inst->opcode == op::V_CVT_F16_F32 && (inst->roundMode == 2 || inst->roundMode == 3);
  const uint32_t wanted = honours || mayRoundUp ? inst->denormMode : 5;
  if (!wanted) {
    PutFrom(program.low, mode.low, classes.src, kKeepInputs);
    PutFrom(program.low, mode.low, classes.dst, kKeepResults);
  }
  if (kSources[wanted]) Put(mode.low, classes.src, kKeepInputs, kSources[wanted] == 2);
  if (ScalesFloat(inst) && !inst->IsListedFloatOpcode()) Put(mode.low, classes.dst, kKeepResults, false);
  else if (kResults[wanted]) Put(mode.low, classes.dst, kKeepResults, kResults[wanted] == 2);
  if (const SCInstVectorOp3Mix* mix = honours ? inst->As<SCInstVectorOp3Mix>() : nullptr)
    for (uint32_t i = 0; i < 3; ++i)
      if (uint32_t source = mix->srcDenormMode[i]; source == DenormSourcesFlushed || source == DenormSourcesKept)
        Put(mode.low, mix->src(i).size == 2 ? 2 : 1, kKeepInputs, source == DenormSourcesKept);

  if (inst->UsesF16Mode() && inst->highHalfMode)
    mode.high = inst->highHalfMode == 1 ? mode.high | kOverflowBit : mode.high & ~kOverflowBit;
}

}  // namespace sc
