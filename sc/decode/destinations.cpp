// Destinations. Where an instruction can't do to its result what IL asks for, or can't write where IL wants it, it
// writes a temporary, and more instructions behind it carry the value on:
//
//     itof_x2 r0.x, r1           T.x = IrInt2F r1; r0.x = T * 2.0
//     mov r0.x01_, r1            T = r1; T.y = 0; T.z = 1.0; r0.xyz = T
//     mov x0[r1.x + 2].y, r2     T.y = r2; I = r1.x + 2; store T.y to array 0, I
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

namespace {

// Whether an instruction of the opcode can clamp its own result. Of integers those do that saturate on any chip.
bool IsNativeOpcode(Compiler* compiler, uint32_t opcode) {
  switch (opcode) {
    case IrAddInt: case IrAddUInt: case IrSubInt: case IrSubUInt: case IrMulInt24: case IrMulUint24:
    case IrMulAddInt24: case IrMulAddUint24: case IrAddUint16: case IrSubUint16: case IrMulLowU16: case IrMulLowI16:
    case IrMadU16: case IrMadI16: case IrAddInt16: case IrSubInt16: case IrAddInt8: case IrSubInt8: case IrMulLowI8:
    case IrAddUInt8: case IrSubUInt8: case IrMulLowU8: case IrMadU32U4UInt: case IrMadU32U8UInt: case IrMadU32U16UInt:
    case IrMadI32I4Int: case IrMadI32I8Int: case IrMadI32I16Int: case IrSad: case IrSadHi: case IrSadU16:
    case IrSadU32: case IrMsad: case IrQsad: case IrMqsad: case IrMQsadU32U8: case IrMadU64U32: case IrMadI64I32:
      return true;
    case IrFREXP64: case IrInterpXY: case IrInterpZW: case IrInterpLoadP0: return false;
  }
  return !GetOpcodeInfo(compiler, opcode)->GivesInteger();
}

constexpr int8_t kScaleShifts[16] = {0, 1, 2, 3, -1, -2, -3};      // of the IL's codes

}  // namespace

VRegInfo* ExpansionInfo::RegisterOf(const ILOperand& operand) {
  if (IsStageOutput(operand)) return OutputRegister(operand);
  return GetILRegister(CheckRegisterType(operand.type), operand.number);
}

uint32_t ExpansionInfo::MaskOf(const ILOperand& destination) {
  uint32_t mask = kWriteNone;
  for (uint32_t c = 0; c < 4; ++c)
    if (destination.writeCode(c)) mask = WithChannel(mask, c, 'w');
  return mask;
}

void ExpansionInfo::ApplyIlDst(IRInst* made, const ILOperand& operand, uint32_t allowed) {
  made->SetDst(RegisterOf(operand), MaskOffUnwritten(MaskOf(operand), allowed));
  if (operand.modifiers & ILOperand::Saturate) made->resultFlags |= IrResultClamp;
  made->outputShift = kScaleShifts[operand.scale()];
  made->resultModifiers[0] = operand.rounding();
  made->resultModifiers[1] = operand.denormals();
  made->resultModifiers[2] = operand.overflow();
}

void ExpansionInfo::PrepareILDestination(ILOperand& operand, uint32_t opcode) {
  const uint32_t mask = MaskOf(operand);
  uint32_t zeros = kWriteNone, ones = kWriteNone;
  for (uint32_t c = 0; c < 4; ++c) {
    if (operand.writeCode(c) == ILOperand::WrittenZero) zeros = WithChannel(zeros, c, 'w');
    if (operand.writeCode(c) == ILOperand::WrittenOne) ones = WithChannel(ones, c, 'w');
  }
  const int32_t shift = kScaleShifts[operand.scale()];
  const bool scales = shift && !(opcode && GetOpcodeInfo(compiler, opcode)->CanScaleResult(shift));
  const bool clamps = operand.modifiers & ILOperand::Saturate &&
                      (scales || !opcode || !IsNativeOpcode(compiler, opcode));
  // That a register chooses, or that other lanes read
  const bool isHull = compiler->stage() == SCStageHS, isOutput = IsStageOutput(operand) && (isHull || operand.relative != Relative::None);
  const bool inMemory = operand.type == reg::x || operand.type == reg::g || isOutput;
  if (operand.relative != Relative::None && !inMemory) compiler->FatalError(SCFatalProgram);
  if (!scales && !clamps && !inMemory && zeros == kWriteNone && ones == kWriteNone) return;

  const ILOperand wanted = operand;
  const bool isDouble = ResultOf(inst.opcode) == Value::Double, isHalf = ResultOf(inst.opcode) == Value::Half;
  const uint32_t computed = isDouble ? kWriteAll : mask;  // doubles are read from x and y
  VRegInfo* result = NewTemp();
  operand.BecomeTemporary(result->regNum);
  operand.modifiers &= ~0xFFu;
  for (uint32_t c = 0; c < 4; ++c)
    if (IsWritten(computed, c)) operand.modifiers |= ILOperand::Written << 2 * c;

  IRInst* last = nullptr;
  auto queue = [&](uint32_t move, uint32_t written, std::initializer_list<IRSource> sources) {
    QueuePostInst(last = BuildInst(move, result, written, sources));
  };
  if (scales) {
    operand.modifiers &= ~(15u << 9);
    const double factor = shift < 0 ? 1.0 / (1 << -shift) : 1 << shift;
    uint32_t bits[2];
    memcpy(bits, &factor, 8);
    if (isDouble)
      queue(IrMulFlt64, computed,
            {IRSource(result), IRSource::Literal(IRLiteral::Float, bits[0], bits[1], bits[0], bits[1])});
    else if (isHalf) queue(IrMulFlt16, computed, {IRSource(result), IRSource::Int(0x3C00 + shift * 0x400)});
    else queue(IrMulFloat, computed, {IRSource(result), IRSource::Float(float(factor))});
  }
  if (clamps) {
    operand.modifiers &= ~uint32_t(ILOperand::Saturate);
    queue(isDouble ? IrMov64 : isHalf ? IrMov16 : IrMovFloat, computed, {IRSource(result)});
    last->resultFlags |= IrResultClamp;
  }
  if (zeros != kWriteNone) queue(IrMovFloat, zeros, {IRSource::Float(0)});
  if (ones != kWriteNone) queue(IrMovFloat, ones, {IRSource::Float(1)});

  if (!inMemory) {
    // The last one can write the real destination, when it has all channels.
    if (!last || last->GetDstMask() != mask) queue(IrMovFloat, mask, {IRSource(result)});
    last->SetDst(RegisterOf(wanted), mask);
    return;
  }
  if (wanted.relative == Relative::Address && !wanted.byLoop()) compiler->FatalError(SCFatalProgram);
  if (mask == kWriteNone) return;
  if (isOutput) return isHull ? StoreHullOutput(wanted, mask, result) : StoreIndexedOutput(wanted, mask, result);
  VRegInfo* array = ArrayRegister(wanted);
  const IRSource element = ElementIndex(wanted.second ? *wanted.second : wanted, wanted.type == reg::g ? 4 : 1, true);
  if (wanted.type == reg::x) cfg->tempIndexChannels.At(wanted.number) |= FlagsFromMask(mask);
  IRInst* store = BuildInst(IrScratchStore, array, mask, {IRSource(result), element});
  if (wanted.type == reg::g) store->flags |= IrFlagKeep;
  QueuePostInst(store);
}

void ExpansionInfo::WriteResult(const IRSource& result) {
  IRInst* move = BuildInst(IrMovFloat, nullptr, kWriteAll, {result});
  ApplyIlDst(move, inst.dst[0]);
  EmitInst(move);
}

}  // namespace sc
