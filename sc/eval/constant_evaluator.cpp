/*
 * Folds one instruction by collecting its sources as plain bits and running the opcode on them.
 * EvaluateConstant sends vector instructions through an SCOperation that also holds modifiers and
 * float modes, and scalar ones straight to EvaluateScalar; compares of both kinds meet in
 * EvaluateCompare. A source that can't be read ends the attempt with false, so a caller may use
 * the result only after true.
 */
#include "sc/eval/constant_evaluator.h"

#include <stdlib.h>

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// The sources of an instruction, as far as they are known.
struct Sources {
  const SCInst* inst;
  // May be null; then only immediates can be read.
  const SCKnownValues* known;

  bool Read(uint32_t i, uint64_t* value) const {
    const SCOperand* operand = inst->GetSrc(i);
    if (!operand) return false;
    const SCSource& source = inst->src(i);
    uint32_t extend = source.size < 4 ? inst->GetSrcExtend(i) : 0;
    if (source.size < 4 && !extend && !operand->IsImm()) extend = inst->SrcNeedsExtension(i);
    const bool extends = extend != 0;
    if (operand->IsImm()) {
      *value = source.size == 8 ? operand->imm : source.subloc >= 4 ? operand->immHigh : operand->immLow;
    } else {
      uint32_t words[4];
      const uint32_t word = source.subloc / 4;
      // GetValue gives four words, so a source of 8 bytes may start at word 2 at the latest: at
      // word 3 the sum is 4 and it is refused.
      if (operand->IsConstant() || !known || word + (source.size > 4) > 3 || source.size > 8) return false;
      if ((source.subloc % 4 && !extends) || !known->GetValue(operand, words)) return false;
      *value = source.size > 4 ? words[word] | uint64_t(words[word + 1]) << 32 : words[word];
    }
    // A signed source of 2 bytes at subloc 6 takes word 1, bytes 2 and 3: 0x8001ABCD there gives
    // 0xFFFF8001.
    if (extends) *value = ExtractPart(*value, source.subloc % 4, source.size, extend == 2);
    return true;
  }
};

bool EvaluateCompare(const SCInst* inst, const SCOperation& operation, SCValue* result) {
  hw::Inst compare = SCTargetInfo::GetCompareInst(operation.opcode, inst->GetCondition());
  int32_t outcome = CompareValues(operation);
  if (compare == hw::none || outcome < 0) return false;
  // The form is a set of accepted outcomes, one bit each. An outcome of 0, a class test that
  // fails, is still a known answer: false.
  result->cond = kHwInsts[compare].form & outcome;
  return true;
}

bool EvaluateVectorAlu(const SCInstVectorAlu* inst, const Sources& from, SCValue* result) {
  SCOperation operation = {FusedOpcode(inst->compiler(), inst->opcode)};
  uint32_t sources = inst->GetNumSrcOperands() + inst->row().accumulates, values = 0;
  for (uint32_t i = 0; i < sources; ++i) {
    uint64_t value;
    if (!from.Read(i, &value)) return false;
    if (inst->IsSrcLaneMask(i)) {
      if (value != 0 && value != ~uint64_t(0)) return false;   // another bit in each lane
      operation.lane = value;
    } else {
      if (values == 3) return false;
      operation.src[values] = value;
      // Modifiers move with their value, since a lane mask takes no slot in src. With a mask as
      // source 0, source 1 lands in src[0] and its bit 1 of srcNeg becomes bit 0 of neg.
      operation.neg |= (inst->srcNeg >> i & 1) << values;
      operation.abs |= (inst->srcAbs >> i & 1) << values++;
    }
  }
  operation.clamp = inst->clamp;
  operation.outputModifier = inst->outputModifier;
  operation.modes = FloatModesOf(inst);
  if (inst->IsCompare()) return EvaluateCompare(inst, operation, result);
  if (!EvaluateVector(operation, result)) return false;

  if (inst->dstWidth < 4) {
    uint64_t old = 0;
    // A narrow result leaves the register's other bytes as they were, so they must be known too.
    // On failure here, result already holds the bits without them.
    if (!from.Read(inst->GetTiedSrcIndex(), &old)) return false;
    result->bits = InsertPart(old, result->bits, inst->dstByte, inst->dstWidth);
  } else if (inst->resultExtend) {
    result->bits = ExtractPart(result->bits, 0, abs(inst->resultExtend) / 8, inst->resultExtend < 0);
  }
  return true;
}

}  // namespace

uint32_t FusedOpcode(const Compiler* compiler, uint32_t opcode) {
  const bool all = compiler->IsSwitchOn(Switch::FmaForMad);
  if (all && (opcode == op::V_MAD_F32 || opcode == op::V_MAD_LEGACY_F32)) return op::V_FMA_F32;
  // V_MAD_F16 follows either switch, the 32-bit opcodes only FmaForMad.
  if ((all || compiler->IsSwitchOn(Switch::F16FmaForMad)) && opcode == op::V_MAD_F16) return op::V_FMA_F16;
  return opcode;
}

SCFloatModes FloatModesOf(const SCInstVectorAlu* inst) {
  const Compiler* compiler = inst->compiler();
  constexpr uint8_t kKept[10] = {0, 0, 1, 2, 3, 0, 0, 2, 0, 1};   // 1 denormal inputs, 2 results
  // Mode 4 gives 3, which keeps both inputs and results; modes from 10 on keep neither.
  uint32_t kept = inst->denormMode < 10 ? kKept[inst->denormMode] : 0;
  bool ieee = compiler->shaderInfo && compiler->shaderInfo->floatMode >> 9 & 1;
  SCFloatModes modes;
  modes.SetDenormals(kept, kept);
  for (FloatRules* rules : {&modes.f16, &modes.f32, &modes.f64}) rules->round = inst->roundMode, rules->ieee = ieee;
  modes.f16.overflowToMax = inst->highHalfMode == 1 && inst->UsesF16Mode();
  modes.AdaptTo(compiler->targetInfo);
  // Comes after AdaptTo and only adds to what that has set.
  modes.minMaxFlushes |= compiler->IsSwitchOn(Switch::FlushMinMaxDenorms);   // a step does what the chip doesn't
  if (inst->outputModifier) modes.f32.denormOut = modes.f64.denormOut = false;   // chips scale nothing else
  if (inst->opcode == op::V_FRACT_RAW_F32 || inst->opcode == op::V_FRACT_RAW_F64)
    if (compiler->targetInfo->FractRoundsTowardZero()) modes.f32.round = modes.f64.round = RoundToZero;
  return modes;
}

bool EvaluateConstant(const SCInst* inst, SCValue* result, const SCKnownValues* known) {
  *result = {};
  const Sources from = {inst, known};
  if (const SCInstVectorAlu* alu = inst->AsVectorAlu()) return EvaluateVectorAlu(alu, from, result);
  uint32_t sources = inst->GetNumSrcOperands();
  uint64_t a = 0, b = 0, carry = 0;
  if (!inst->IsScalarAlu() || sources < 1 || sources > 2 || !from.Read(0, &a)) return false;
  if (sources == 2 && !from.Read(1, &b)) return false;
  if (inst->IsCompare()) return EvaluateCompare(inst, {inst->opcode, {a, b}}, result);
  bool carries = inst->opcode == op::S_ADDC_U32 || inst->opcode == op::S_SUBB_U32;
  // The carry is read as source 2, although the count checked above is at most 2.
  if (carries && !from.Read(2, &carry)) return false;
  return EvaluateScalar(inst->opcode, a, b, carry, result);
}

}  // namespace sc
