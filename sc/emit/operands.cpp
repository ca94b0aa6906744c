// Operands as the numbers that instruction fields hold.
//
// Scalar fields of 8 bits: scalar registers by number, special registers, constants (see hw_names.def). Source fields
// of vector instructions have one bit more: 256 and on are vector registers. Purely vector fields hold the number.
#include "sc/core/inst_classes.h"
#include "sc/emit/assembler.h"

namespace sc {

// Each operand is turned into its field number by its kind, and what has no encoding ends in
// Fail(). EncodeSrc splits sources between the vector and the scalar side. Constants first ask the
// target for a short code; if there is none, Literal leaves the value with the emitter as the word
// behind the instruction. Destinations of dispatch-draw vertex shaders are also noted in the
// shader info while they are encoded. The comparisons at the end encode nothing; they answer
// whether operands coincide or fit a shorter field.
uint32_t SCAssembler::EncodeSrc(const SCInst* inst, uint32_t i) {
  const SCOperand* operand = inst->GetSrc(i);
  return operand && operand->kind == kind::Vgpr ? 256 + EncodeVectorSrc(inst, i) : EncodeScalarSrc(inst, i);
}

// The offset in the operand counts bytes: register 10 with subloc 8 gives 12. An offset within a
// register is dropped by the division, so the caller has to encode which part is meant.
uint32_t SCAssembler::EncodeVectorSrc(const SCInst* inst, uint32_t i) {
  const SCOperand* operand = inst->GetSrc(i);
  if (!operand || operand->kind != kind::Vgpr) return Fail();
  uint32_t reg = operand->reg + inst->src(i).subloc / 4;
  return reg < 256 ? reg : Fail();
}

// `dword` picks one 32-bit part of a wide operand, on top of the source's own offset: s6 with
// subloc 4 and dword 0 gives 7. Registers that have a single code ignore it, and so do constants,
// which go by the size of the source.
uint32_t SCAssembler::EncodeScalarSrc(const SCInst* inst, uint32_t i, uint32_t dword) {
  const SCOperand* operand = inst->GetSrc(i);
  if (!operand) return Fail();
  const SCSource& source = inst->src(i);
  Check(source.subloc % 4 == 0 || inst->IsVectorAlu());    // only they can take parts of registers
  dword += source.subloc / 4;
  switch (operand->kind) {
    case kind::Sgpr: {
      uint32_t reg = operand->reg + dword;
      return reg < uint32_t(target->GetMaxSgprs()) ? reg : Fail();
    }
    case kind::M0: return target->GetM0Code();
    case kind::Exec: return target->GetExecLoCode() + dword;
    case kind::Vcc: return target->GetVccCode() + dword;
    case kind::Scc: return target->GetSccCode();
    case kind::SpecialSgprs: return target->GetFlatScratchLoCode() + dword;
    case kind::WaveExitId: return target->GetWaveExitIdCode();
    case kind::SharedBase: return target->GetSharedBaseCode();
    case kind::SharedLimit: return target->GetSharedLimitCode();
    case kind::PrivateBase: return target->GetPrivateBaseCode();
    case kind::PrivateLimit: return target->GetPrivateLimitCode();
    case kind::Imm: break;
    default: return Fail();
  }
  switch (source.size) {
    case 2: {
      if (!inst->IsVectorAlu()) return EncodeImm32(operand->immLow);  // they read 32 bits, and use the lower half
      uint32_t code = target->InlineConstantCode16(operand->immLow & 0xFFFF);
      // Only the lower half counts here, so 0xFFFF8000 and 0x8000 get the same code or the same
      // literal.
      return code == HwLiteralFollows ? Literal(operand->immLow & 0xFFFF) : code;
    }
    case 4: return EncodeImm32(operand->immLow);
    case 8: {
      uint32_t code = target->InlineConstantCode64(operand->immLow, operand->immHigh);
      if (code != HwLiteralFollows) return code;
      // A compare's result says nothing about the type of its operands, so the type comes from the
      // sources there.
      uint32_t type = inst->IsCompare() ? inst->row().srcType : inst->row().dstType;
      uint32_t literal = target->GetLiteral32Of64(type, operand->immLow, operand->immHigh);
      // 0 can mean "does not fit in 32 bits", since the constant 0 has a short code and has
      // returned above.
      return literal ? Literal(literal) : Fail();
    }
    default: return Fail();
  }
}

uint32_t SCAssembler::EncodeImm32(uint32_t value) {
  uint32_t code = target->InlineConstantCode32(value);
  return code == HwLiteralFollows ? Literal(value) : code;
}

// There is room for one word behind an instruction.
uint32_t SCAssembler::Literal(uint32_t value) {
  // Two sources may share the word if they need the same value; a second, different literal fails
  // the check.
  Check(!emitter_->IsLiteralPending() || emitter_->literal() == value);
  emitter_->SetLiteral(value);
  return HwLiteralFollows;
}

// The constant as a short one, shifted to the left.
SCAssembler::ShiftedConstant SCAssembler::EncodeImm64Shifted(uint64_t value) const {
  auto code = [this](uint64_t v) { return target->InlineConstantCode64(uint32_t(v), uint32_t(v >> 32)); };
  if (code(value) != HwLiteralFollows) return {code(value), 0};
  // The shift keeps the sign, so 0xFFFFFFFF00000000 is tried as -1 with a shift of 32.
  if (uint32_t high = code(int64_t(value) >> 32); !uint32_t(value) && high != HwLiteralFollows) return {high, 32};
  uint32_t shift = __builtin_ctzll(value);             // 0 has a code
  // 0x500 has 8 zero bits at its end and becomes 5 with a shift of 8. The code can still be
  // HwLiteralFollows when the remaining bits are too many, so callers must look at it.
  return {code(int64_t(value) >> shift), shift};
}

uint32_t SCAssembler::EncodeScalarDst(const SCInst* inst, uint32_t i, uint32_t dword) {
  const SCOperand* operand = inst->GetDst(i);
  if (!operand) return Fail();
  switch (operand->kind) {
    case kind::Sgpr:
      // The whole operand is noted, whichever dword is asked for.
      if (info->IsDispatchDrawVertexShader()) info->MarkModifiedRegisters(operand->reg, operand->Dwords(), true);
      return operand->reg + dword < uint32_t(target->GetMaxSgprs()) ? operand->reg + dword : Fail();
    case kind::M0: return target->GetM0Code();
    case kind::Exec: return target->GetExecLoCode() + dword;
    case kind::Vcc: return target->GetVccCode() + dword;
    case kind::SpecialSgprs: return target->GetFlatScratchLoCode() + dword;
    default: return Fail();
  }
}

// A negative index or an absent operand stands for the carry that goes to VCC implicitly.
// Otherwise the low register of the pair is returned.
uint32_t SCAssembler::EncodeCarryDst(const SCInst* inst, int32_t i) {
  const SCOperand* operand = i < 0 ? nullptr : inst->GetDst(i);
  if (!operand || operand->kind == kind::Vcc) return target->GetVccCode();
  return operand->kind == kind::Sgpr || operand->kind == kind::Exec ? EncodeScalarDst(inst, i) : Fail();
}

uint32_t SCAssembler::EncodeVectorDst(const SCInst* inst, uint32_t i) {
  const SCOperand* operand = inst->GetDst(i);
  // The whole tuple must fit: four registers from 254 on would end at 258, and fail.
  if (!operand || operand->kind != kind::Vgpr || operand->reg + operand->Dwords() > 256) return Fail();
  if (info->IsDispatchDrawVertexShader()) info->MarkModifiedRegisters(operand->reg, operand->Dwords(), false);
  return operand->reg;
}

// Fields that count registers in twos or fours.
uint32_t SCAssembler::EncodeScalarTuple(const SCInst* inst, int32_t i, uint32_t registers) {
  const SCOperand* operand = i < 0 ? nullptr : inst->GetSrc(i);
  if (!operand || operand->kind != kind::Sgpr) return Fail();
  // In units of 4, s8 becomes 2 while s6 fails; in units of 2, s6 becomes 3.
  uint32_t reg = operand->reg + inst->src(i).subloc / 4;
  return reg % registers ? Fail() : reg / registers;
}

// Registers match only as the same operand object, while constants also match by value. Two absent
// operands count as the same.
bool SCAssembler::SameSource(const SCInst* a, uint32_t i, const SCInst* b, uint32_t j) {
  const SCSource &x = a->src(i), &y = b->src(j);
  if (x.size != y.size || x.subloc != y.subloc) return false;
  return x.opnd == y.opnd || (x.opnd && y.opnd && x.opnd->IsImm() && y.opnd->IsImm() && x.opnd->imm == y.opnd->imm);
}

// Sizes are not compared, so this only says that both begin at the same register.
bool SCAssembler::SameRegister(const SCOperand* dst, const SCSource& source) {
  return dst && source.opnd && dst->kind == source.opnd->kind && dst->reg == source.opnd->reg && source.subloc == 0;
}

// True from -32768 to 32767 after sign extension: 0xFFFF8000 passes, 0x8000 does not. The upper 32
// bits are not looked at.
bool SCAssembler::IsShortConstant(const SCInst* inst, uint32_t i) {
  const SCOperand* operand = inst->GetSrc(i);
  return operand && operand->IsImm() && int32_t(operand->immLow) == int16_t(operand->immLow);
}

}  // namespace sc
