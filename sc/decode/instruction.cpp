#include "sc/decode/instruction.h"

#include <iterator>

#include "sc/oldir/vreg.h"

namespace sc {

namespace {

// Registers with one value: read without modifiers they give it to all channels, and a write goes to x.
bool IsScalar(uint32_t type) {
  switch (type) {
    case reg::vObjIndex: case reg::oPointSize: case reg::vFog: case reg::vFace: case reg::oDepth: case reg::oStencil:
    case reg::oMask: case reg::vTidInGrpFlat: case reg::vAbsTidFlat: case reg::vThreadGrpIdFlat:
    case reg::vOutputControlPointId: case reg::vInstance: case reg::oEdgeFlag: case reg::oDepthLE: case reg::oDepthGE:
    case reg::vCoverageMask: return true;
  }
  return false;
}

// Register numbers have 16 bits, or 32 with a word of their own. Those of temporaries can be negative: they keep clear
// of the compiler's.
int32_t NumberOf(uint32_t token, uint32_t extension) {
  constexpr uint32_t kNegative = 1u << 27;
  if (token & il::kLongNumber) return int32_t(extension << 16 | (token & 0xFFFF));
  const int32_t number = token & 0xFFFF;
  const bool isNegative = il::RegisterTypeOf(token) == reg::r && token & kNegative && number >> 15;
  return isNegative ? int16_t(token) - VRegTable::kMostOwn : number;
}

struct Reader {
  Compiler* compiler;
  const uint32_t* at;
  ILOperand *freeIndex, *lastIndex;

  ILOperand* ReadIndex() {
    if (freeIndex == lastIndex) compiler->FatalError(SCFatalProgram);
    ILOperand* index = freeIndex++;
    Read(*index, false);
    return index;
  }

  void Read(ILOperand& operand, bool destination) {
    const uint32_t token = *at++;
    operand = {};
    operand.type = il::RegisterTypeOf(token);
    operand.number = NumberOf(token, token & il::kLongNumber ? *at++ : 0);
    if (operand.type == reg::r && operand.number < 0 && operand.number >= -VRegTable::kMostOwn)
      compiler->FatalError(SCFatalProgram);
    if (token & il::kHasModifiers) operand.modifiers = *at++;
    else if (destination) operand.modifiers = IsScalar(operand.type) ? ILOperand::Written : ILOperand::kAllWritten;
    else operand.modifiers = IsScalar(operand.type) ? 0 : ILOperand::kIdentity;
    if (il::RelativeModeOf(token) > uint32_t(Relative::Register)) compiler->FatalError(SCFatalProgram);
    operand.relative = Relative(il::RelativeModeOf(token));
    if (operand.relative == Relative::Address) operand.address = *at++;
    if (operand.relative == Relative::Register) operand.index = ReadIndex();
    operand.hasImmediate = token & il::kHasImmediate;
    if (operand.hasImmediate) operand.immediate = *at++;
    if (token & il::kSecondIndex) operand.second = ReadIndex();
  }
};

}  // namespace

void ReadInstruction(Compiler* compiler, const uint32_t* at, const uint32_t* end, ILInstruction& inst) {
  il::ReadLayout(at, end, false, inst.words);
  inst.token = *at;
  inst.opcode = il::OpcodeOf(*at);
  if (inst.words.dsts > std::size(inst.dst) || inst.words.srcs > std::size(inst.src))
    compiler->FatalError(SCFatalProgram);
  Reader reader = {compiler, inst.words.operands, inst.indices_, std::end(inst.indices_)};
  for (uint32_t i = 0; i < inst.words.dsts; ++i) reader.Read(inst.dst[i], true);
  for (uint32_t i = 0; i < inst.words.srcs; ++i) reader.Read(inst.src[i], false);
  inst.data = reader.at;
}

}  // namespace sc
