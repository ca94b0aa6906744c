// Arithmetic that is one operation in both languages (alu.def).
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

namespace {

struct AluRow {
  uint16_t opcode;             // 0: not such an instruction
  bool perChannel;
};
struct AluTable {
  AluRow rows[kOpcodeCount] = {};
};
constexpr AluTable MakeTable() {
  constexpr bool all = false, each = true;
  AluTable table;
#define IL_ALU(name, opcode, channels) table.rows[IL_##name] = {opcode, channels};
#include "sc/decode/alu.def"
#undef IL_ALU
  return table;
}
constexpr AluTable kTable = MakeTable();

}  // namespace

// "_ieee" asks for results that are exact for infinities and NaNs, too.
uint32_t ExpansionInfo::MapIEEEOpcode(uint32_t opcode) const {
  if (!UsesIEEEForms()) return opcode;
  switch (opcode) {
    case IrMulFloat: return IrMulIEEE;
    case IrMulAddFloat: return IrMulAddIEEE;
    case IrMaxFloat: return IrMaxDx10;
    case IrMinFloat: return IrMinDx10;
  }
  return opcode;
}

bool ExpansionInfo::ExpandAluInstruction() {
  const AluRow row = kTable.rows[inst.opcode < kOpcodeCount ? inst.opcode : 0];
  if (!row.opcode) return false;
  const bool hasIeeeForm = inst.opcode == IL_mul || inst.opcode == IL_mad || inst.opcode == IL_max || inst.opcode == IL_min;
  const uint32_t opcode = hasIeeeForm && inst.token >> 16 & 1 ? MapIEEEOpcode(row.opcode) : row.opcode;

  PrepareILDestination(inst.dst[0], opcode);
  IRInst* made = cfg->NewInst(opcode);
  ApplyIlDst(made, inst.dst[0]);
  const uint32_t mask = made->GetDstMask(), sources = inst.words.srcs;
  for (uint32_t i = 0; i < sources; ++i) SetSource(made, i + 1, ExpandSourceOperand(i));
  FlushQueuedInsts(false);
  if (mask == kWriteNone) return FlushQueuedInsts(true), true;

  // A channel alone: opcodes of one value read it from w of the first source and from x of the others.
  const bool scalar = made->opInfo->HasHw(IrHwScalar);
  if (row.perChannel || scalar) {
    const uint32_t count = made->CountDstChannels();
    VRegInfo* target = made->dst().reg();
    if (count > 1) made->SetDst(NewTemp(), mask);
    for (uint32_t left = mask; left != kWriteNone;) {
      const uint32_t c = FirstUsedChannel(left);
      left = WithChannel(left, c, 'D');
      IRInst* channel = left == kWriteNone ? made : made->Clone();
      channel->SetDstMask(SingleChannelMask(c));
      if (scalar)
        for (uint32_t i = 1; i <= sources; ++i)
          channel->SetSrcSwizzle(i, Replicate(ChannelOf(made->GetOperand(i)->swizzle, c)));
      EmitPrecise(channel);
    }
    if (count > 1) Emit(IrMovFloat, target, mask, {IRSource(made->dst().reg())});
  } else {
    EmitPrecise(made);
  }
  FlushQueuedInsts(true);
  return true;
}

}  // namespace sc
