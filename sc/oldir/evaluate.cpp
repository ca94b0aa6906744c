/*
 * Computes an instruction's result from known source values by running the machine operation that
 * stands for it. Evaluate decides how the channels are laid out: integers of 8 bits are worked out
 * here, 64-bit values once for the whole register, everything else channel by channel.
 * EvaluateChannel then builds one operation with its modifiers and float modes, and hands it to
 * CompareValues or to evaluateVector. A failure at any step comes back as false, and the result
 * may by then be partly written, so it counts only after true.
 */
#include "sc/oldir/evaluate.h"

#include <algorithm>

#include "sc/eval/constant_evaluator.h"
#include "sc/oldir/ircfg.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"

namespace sc {

IrComparison ComparisonOf(uint32_t opcode) {
  using namespace form;
  // Unordered is part of "not equal" alone, so with a NaN that comparison holds and the others
  // fail.
  constexpr uint32_t kNotEqual = Less | Greater | Unordered, kAtLeast = Greater | Equal;
  switch (opcode) {
    case IrSetEFloat: case IrSetE_Dx10: return {op::V_CMP_F32, Equal};
    case IrSetNEFloat: case IrSetNE_Dx10: return {op::V_CMP_F32, kNotEqual};
    case IrSetGTFloat: case IrSetGTDx10: return {op::V_CMP_F32, Greater};
    case IrSetGEFloat: case IrSetGE_Dx10: return {op::V_CMP_F32, kAtLeast};
    case IrSetE_F16: return {op::V_CMP_F16, Equal};
    case IrSetNE_F16: return {op::V_CMP_F16, kNotEqual};
    case IrSetGT_F16: return {op::V_CMP_F16, Greater};
    case IrSetGE_F16: return {op::V_CMP_F16, kAtLeast};
    case IrSetE64: return {op::V_CMP_F64, Equal};
    case IrSetNE64: return {op::V_CMP_F64, kNotEqual};
    case IrSetGT64: return {op::V_CMP_F64, Greater};
    case IrSetGE64: return {op::V_CMP_F64, kAtLeast};
    case IrSetEInt: return {op::V_CMP_I32, Equal};
    case IrSetNEInt: return {op::V_CMP_I32, kNotEqual};
    case IrSetGTInt: return {op::V_CMP_I32, Greater};
    case IrSetGEInt: return {op::V_CMP_I32, kAtLeast};
    case IrSetGTUint: return {op::V_CMP_U32, Greater};
    case IrSetGEUint: return {op::V_CMP_U32, kAtLeast};
    case IrSetE_I16: return {op::V_CMP_I16, Equal};
    case IrSetNE_I16: return {op::V_CMP_I16, kNotEqual};
    case IrSetGT_I16: return {op::V_CMP_I16, Greater};
    case IrSetGE_I16: return {op::V_CMP_I16, kAtLeast};
    case IrSetGT_U16: return {op::V_CMP_U16, Greater};
    case IrSetGE_U16: return {op::V_CMP_U16, kAtLeast};
    case IrI64EqInt: return {op::V_CMP_I64, Equal};
    case IrI64NeInt: return {op::V_CMP_I64, kNotEqual};
    case IrI64GeInt: return {op::V_CMP_I64, kAtLeast};
    case IrI64LtInt: return {op::V_CMP_I64, Less};
    case IrU64GeInt: return {op::V_CMP_U64, kAtLeast};
    case IrU64LtInt: return {op::V_CMP_U64, Less};
    // These compare source 1 with zero and give source 2 if that holds, else source 3.
    case IrCndEFloat: return {op::V_CMP_F32, Equal, true, true};
    case IrCndGEFloat: return {op::V_CMP_F32, kAtLeast, true, true};
    case IrCndGTFloat: return {op::V_CMP_F32, Greater, true, true};
    case IrCndEInt: return {op::V_CMP_I32, Equal, true, true};
    case IrCndGEInt: return {op::V_CMP_I32, kAtLeast, true, true};
    case IrCndGTInt: return {op::V_CMP_I32, Greater, true, true};
    // These compare sources 1 and 2, and the order of the choice is reversed: source 4 if it
    // holds, else source 3.
    case IrCmpSelEQ: return {op::V_CMP_F32, Equal, false, true};
    case IrCmpSelNE: return {op::V_CMP_F32, kNotEqual, false, true};
    case IrCmpSelGT: return {op::V_CMP_F32, Greater, false, true};
    case IrCmpSelGE: return {op::V_CMP_F32, kAtLeast, false, true};
    default: return {};
  }
}

namespace {

// Narrow integers are pairs of halves or quarters to the chip; here one of them counts.
uint32_t ByteOperation(uint32_t opcode, uint32_t a, uint32_t b, bool clamps) {
  const bool isSigned = opcode == IrMaxInt8 || opcode == IrMinInt8 || opcode == IrAddInt8 || opcode == IrSubInt8 ||
                        opcode == IrMulLowI8;
  const int32_t x = isSigned ? int8_t(a) : uint8_t(a), y = isSigned ? int8_t(b) : uint8_t(b);
  // Additions have no case below; they keep this sum. An int32_t has room for each exact result,
  // the largest being 255 * 255.
  int32_t result = x + y;
  switch (opcode) {
    case IrMaxInt8: case IrMaxUInt8: result = std::max(x, y); break;
    case IrMinInt8: case IrMinUInt8: result = std::min(x, y); break;
    case IrSubInt8: case IrSubUInt8: result = x - y; break;
    case IrMulLowI8: case IrMulLowU8: result = x * y; break;
  }
  // Unsigned 200 + 100 is 300: clamped it gives 255, otherwise the low byte, 44. Unsigned 3 - 5
  // clamps to 0.
  if (clamps) result = std::min(std::max(result, isSigned ? -128 : 0), isSigned ? 127 : 255);
  // Negative results leave with their upper bits zero, -1 as 255. A signed operation that reads
  // them extends the sign again.
  return uint8_t(result);
}

bool IsWide(uint32_t machineOpcode) { return SCOpcodeTable::Get(machineOpcode).dstSize == 8; }

}  // namespace

IrEvaluator::IrEvaluator(Compiler* compiler) : compiler_(compiler), modes_(compiler->passArena()) {}

// As an instruction made now would have them. IL can ask for others.
SCFloatModes IrEvaluator::ModesOf(uint32_t machineOpcode, const IRInst* inst) {
  const uint8_t* asked = inst->resultModifiers;
  // Conversions that carry their rounding in the opcode. It can't be told from the machine opcode,
  // so these stay out of the table.
  const uint32_t own = inst->opcode() == IrFlt32ToFlt16Near      ? RoundNearestEven
                       : inst->opcode() == IrFlt32ToFlt16NegInf  ? RoundDown
                       : inst->opcode() == IrFlt32ToFlt16PlusInf ? RoundUp
                                                                 : RoundNone;
  // Only an instruction that asks for nothing special has modes that depend on the machine opcode
  // alone, and only those may be kept in modes_.
  const bool ordinary = !asked[0] && !asked[1] && !asked[2] && !inst->outputShift && !own;
  SCFloatModes*& known = modes_.At(machineOpcode);
  if (ordinary && known) return *known;
  SCFloatModes modes;
  // An instruction made just to be asked for its modes; it joins no program. If the opcode isn't a
  // vector ALU one, the modes stay as constructed.
  if (SCInstVectorAlu* alu = SCInst::CreateWithId(compiler_->passArena(), machineOpcode, 0)->AsVectorAlu()) {
    if (asked[0]) alu->roundMode = asked[0];
    if (asked[1]) alu->denormMode = asked[1];
    if (asked[2]) alu->highHalfMode = asked[2];
    alu->outputModifier = inst->outputShift;
    modes = FloatModesOf(alu);
  }
  if (ordinary) known = new (compiler_->passArena()) SCFloatModes(modes);
  if (own) modes.f16.round = own;
  return modes;
}

bool IrEvaluator::EvaluateChannel(const IRInst* inst, uint32_t machine, const uint64_t* sources, uint32_t count,
                                  uint64_t* result) {
  const IrComparison comparison = ComparisonOf(inst->opcode());
  SCOperation operation = {comparison.machine ? comparison.machine : FusedOpcode(compiler_, machine)};
  operation.modes = ModesOf(operation.opcode, inst);
  // Counts the sources that go into the operation. What a selection chooses between isn't among
  // them, so IrCmpSelEQ with its four sources passes the limit of three below.
  const uint32_t compared = comparison.withZero ? 1 : comparison.machine ? 2 : count;
  if (compared > 3) return false;
  for (uint32_t i = 0; i < compared; ++i) {
    operation.src[i] = sources[i];
    // Operand 0 is the destination, so sources[i] belongs to operand i + 1.
    const uint32_t modifiers = inst->GetOperand(i + 1)->flags;
    if (modifiers & IRInstOperand::Negate) operation.neg |= 1 << i;
    if (modifiers & IRInstOperand::Absolute) operation.abs |= 1 << i;
  }
  if (comparison.machine) {
    const int32_t outcome = CompareValues(operation);
    // Negative means that the outcome isn't known; it has to be caught before the bit test, where
    // a negative number would match.
    if (outcome < 0) return false;
    const bool holds = outcome & comparison.holds;
    // IrSetEFloat and IrSetE_Dx10 share one machine comparison; what they write for true comes
    // from the opcode's own CompareResult.
    if (!comparison.selects) return *result = inst->opInfo->CompareResult(holds), true;
    // IrCndEInt with 0 in source 1 holds, so Chosen gives 2 and the value is sources[1].
    const uint32_t chosen = comparison.Chosen(holds);
    *result = inst->ApplySrcModifiers(chosen, sources[chosen - 1]);
    if (!inst->HasResultModifier()) return true;
    // Clamp and output shift still have to be applied, which a move does. It starts as a fresh
    // operation, because the chosen value already has its source modifiers and would otherwise be
    // negated twice.
    operation = {op::V_MOV_B32, {*result}};
    operation.modes = ModesOf(op::V_MOV_B32, inst);
  }
  // Set only now, since the move above replaces the whole operation.
  operation.clamp = inst->resultFlags & IrResultClamp;
  operation.outputModifier = inst->outputShift;
  SCValue value;
  if (!evaluateVector(operation, &value)) return false;
  *result = value.bits;
  return true;
}

bool IrEvaluator::Evaluate(const IRInst* inst, const uint32_t (*sources)[4], uint32_t (&result)[4]) {
  const OpcodeInfo* info = inst->opInfo;
  const uint32_t count = info->NumSrcOperands(inst);
  if (!info->isAlu() || info->isLds() || info->isKill() || info->isExport() || count > 4) return false;
  const uint32_t opcode = inst->opcode(), machine = info->ChosenOpcode();
  // A comparison may lack a machine opcode in its table entry, as ComparisonOf supplies one.
  if (machine == op::NONE && !ComparisonOf(opcode).machine) return false;

  if (machine == op::Absent) {                       // integers of 8 bits
    for (uint32_t c = 0; c < 4; ++c)
      if (inst->WritesChannel(c)) result[c] = ByteOperation(opcode, sources[0][c], sources[1][c], inst->resultFlags & IrResultClamp);
    return true;
  }

  // Values of 64 bits: channels x and y of the sources, and the result's first two.
  const bool wide = info->work() == IrWork::Wide;
  if (wide) {
    uint64_t values[4] = {}, value;
    // Sizes are in bytes and come from the operation that will really run. A source that isn't 8
    // bytes wide takes channel x only, so that y doesn't leak into its upper half.
    const uint8_t* sizes = SCOpcodeTable::Get(ComparisonOf(opcode).machine ? ComparisonOf(opcode).machine : machine).srcSize;
    for (uint32_t i = 0; i < count; ++i)
      values[i] = sources[i][0] | (i > 3 || sizes[i] == 8 ? uint64_t(sources[i][1]) << 32 : 0);
    if (!EvaluateChannel(inst, machine, values, count, &value)) return false;
    // The first channel written gets the lower half. Moves leave each half in its place.
    const int32_t first = opcode == IrMov64 ? 0 : FirstUsedChannel(inst->GetDstMask());
    // A comparison's answer isn't split: each written channel gets the same low word.
    const bool pair = !ComparisonOf(opcode).machine && IsWide(machine);
    // With z and w written, first is 2: z gets the lower half and w the upper. An IrMov64 that
    // writes y alone counts from 0, so y gets the upper half.
    for (uint32_t c = 0; c < 4; ++c)
      if (inst->WritesChannel(c)) result[c] = pair && (int32_t(c) - first) & 1 ? value >> 32 : value;
    return true;
  }

  // Channels that aren't written are neither evaluated nor touched in result, so they can't make
  // the evaluation fail.
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    uint64_t values[4] = {}, value;
    for (uint32_t i = 0; i < count; ++i) values[i] = sources[i][c];
    if (!EvaluateChannel(inst, machine, values, count, &value)) return false;
    result[c] = uint32_t(value);
  }
  return true;
}

}  // namespace sc
