/*
 * Builds the machine words of one instruction at a time and stores them. Begin finds the
 * instruction's number on this chip and opens a code, the caller puts the operands into its
 * fields, and Emit splits it into words, appends the pending literal and updates the counters. A
 * literal therefore has to be set before the Emit that it belongs to. Words go either to the
 * stream, where the listener hears of them, or to the raw output. The functions at the end only
 * compute values for fields.
 */
#include "sc/emit/emitter.h"

#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"
#include "sc/target/target_constants.h"

namespace sc {

HwCode SCEmitter::Begin(hw::Inst inst, HwFormat format) const {
  const HwInstRow& row = kHwInsts[inst];
  int32_t number = row.Number(family());
  if (number < 0) compiler->FatalError(SCFatalUnsupportedInst);
  if (format == HwFormat::VOP3) {
    number = HwLongNumber(family(), row.format, number);
  } else if (format == HwFormat::VOP2) {
    assert(HasShortVop2(family(), inst));
    number &= 63;
  } else {
    assert(format == row.format);
  }
  HwCode code(family(), inst, format);
  // A format without a field for the number yields fld::Count, and the number is then left out.
  if (fld::Field field = HwFieldAt(format, Op); field != fld::Count) code.Put(field, number);
  // Bits from 7 up have a field of their own: number 130 puts 1 here.
  if (format == HwFormat::MIMG) code.Put(fld::MIMG_op_hi, number >> 7);
  return code;
}

void SCEmitter::Emit(const HwCode& code) {
  uint32_t count = HwBytes(family(), code.format_) / 4;
  // Two words of code and a literal are the most there can be. In a one-word format the literal
  // takes the place of the empty upper half.
  uint32_t out[3] = {uint32_t(code.words_), uint32_t(code.words_ >> 32)};
  if (literalPending_) out[count++] = literal_;
  literalPending_ = false;
  if (counting) Count(code.inst_, code.format_, out[0], 1);

  // Raw words have been counted by now, but startIndex and endIndex stay as they were.
  if (rawOutput) {
    for (uint32_t i = 0; i < count; ++i) *rawOutput++ = out[i];
    return;
  }
  for (uint32_t i = 0; i < count; ++i) words->PushBack(out[i]);
  startIndex = endIndex;
  endIndex = words->size();
  if (!listener) return;
  // S_NOP with n stands for n + 1 instructions: EncodeNops(3) puts 2 into the field, and the
  // history moves on by 1 + 2.
  uint32_t waits = code.inst_ == hw::s_nop ? HwGet(family(), fld::SOPP_simm16, code.words_) : 0;
  listener->AdvanceHazardHistory(1 + waits);
}

// Needs the first word of an instruction, as that is what Emit hands to Count.
void SCEmitter::Uncount(uint32_t word) const {
  const HwDecoded code = DecodeHwInst(family(), word);
  Count(code.inst, code.format, word, -1);
}

// Clients compare these numbers, so what each counter takes stays as it has always been: constants of 16 bits count
// as moves by their number in the format, whatever they do.
void SCEmitter::Count(hw::Inst inst, HwFormat format, uint32_t word, int32_t times) const {
  ShaderStats* stats = compiler->shaderInfo ? compiler->shaderInfo->stats : nullptr;
  if (!stats) return;
  const HwInstRow& row = kHwInsts[inst];
  bool scalarMove = false;
  stats->NumInst += times;
  switch (format) {
    case HwFormat::SOPK: {
      constexpr uint32_t kFirstMove[3] = {3, 0, 64};       // of four
      // The subtraction is unsigned, so numbers below the first move wrap around and fail as well:
      // where the first is 3, 3 to 6 pass and 2 doesn't.
      scalarMove = HwGet(family(), fld::SOPK_op, word) - kFirstMove[kHwColumns[IsaOf(family())].fields] < 4;
      [[fallthrough]];
    }
    case HwFormat::SOP1: case HwFormat::SOP2: case HwFormat::SOPC:
      scalarMove |= row.move;
      if (row.controlFlow) stats->uNumBranchInst += times, stats->uNumCFlowInst += times;
      else stats->uNumSALUInst += times;
      if (scalarMove) stats->uNumSMovInst += times, stats->uNumMovInst += times;
      break;
    case HwFormat::SOPP:
      // The whole format counts as control flow, S_NOP included.
      stats->uNumCFlowInst += times;
      if (row.branch) stats->uNumBranchInst += times;
      break;
    case HwFormat::SMEM: stats->uNumSMemInst += times; break;
    case HwFormat::DS: stats->uNumDSInst += times; break;
    case HwFormat::EXP: stats->uNumExportInst += times; break;
    case HwFormat::MUBUF: case HwFormat::MTBUF: case HwFormat::MIMG:
    case HwFormat::FLAT: case HwFormat::GLOBAL: case HwFormat::SCRATCH: stats->uNumVMemInst += times; break;
    default:
      stats->uNumVALUInst += times;
      // A vector move in its long form is counted above, but not as a move.
      if (row.move && format == HwFormat::VOP1) stats->uNumVMovInst += times, stats->uNumMovInst += times;
  }
}

// ---- Immediates

uint32_t SCEmitter::GetWaitcntImmediate(uint32_t vectorMemory, uint32_t exports, uint32_t scalarAndLds) const {
  // The vector count is split at bit 4: 37 gives 5 below and 2 above.
  return HwPut(family(), fld::WAITS_vmcnt, vectorMemory) | HwPut(family(), fld::WAITS_vmcnt_hi, vectorMemory >> 4) |
         HwPut(family(), fld::WAITS_expcnt, exports) | HwPut(family(), fld::WAITS_lgkmcnt, scalarAndLds);
}

uint32_t SCEmitter::GetSendMsgImmediate(const SCInstScalarOppMisc* message) const {
  auto toStream = [&](uint32_t operation) -> uint32_t {   // message 2: to the geometry stage's ring
    return HwPut(family(), fld::MESSAGE_id, 2) | HwPut(family(), fld::MESSAGE_gs_op, operation) |
           HwPut(family(), fld::MESSAGE_stream, message->stream);
  };
  switch (message->mode) {
    case msg::GeometryDone: return 3;
    case msg::Emit: return toStream(2);
    case msg::Cut: return toStream(1);
    case msg::EmitThenCut: return toStream(3);
    case msg::Interrupt: return 1;
    case msg::OrderedDone: case msg::GroupCounts: case msg::GroupRoom:
      // These messages are derived from the mode, so the order of the msg enumerators matters
      // here.
      return SCTargetConstants(family()).HasGroupMessages() ? message->mode + 1 : 0;
  }
  return 0;
}

int32_t SCEmitter::GetDPPControl(const SCInstVectorAluDPP* inst, uint32_t amount) {
  switch (inst->controlKind) {
    case 0: return amount;
    case 1: {                                             // the whole wave, by one lane: left, right, and around
      constexpr int32_t kWave[4] = {0x130, 0x138, 0x134, 0x13C};
      return inst->direction < 4 ? kWave[inst->direction] : 0;
    }
    case 2:                                               // rows of 16 lanes
      switch (inst->direction) {
        case 0: return 0x100 + amount;
        case 1: return 0x110 + amount;
        // For n = 3 this is 0x12D, the same as 0x120 + 13. Amounts of 1 to 15 stay within their
        // group of codes.
        case 2: return 0x130 - amount;                    // around to the left is 16 - n to the right
        case 3: return 0x120 + amount;
      }
      return 0;
    case 3: case 4: case 5: case 6: return 0x140 + inst->controlKind - 3;
  }
  return -1;
}

uint32_t SCEmitter::GetBufferDataFormat(uint32_t format, uint32_t opcode) {
  if (format) return format;
  constexpr uint8_t kByChannels[4] = {4, 11, 13, 14};     // 32, 32_32, 32_32_32, 32_32_32_32
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
  // Without a format the size accessed decides: 12 bytes give index 2 and so 13. The sum has to be
  // 4, 8, 12 or 16 to index the table.
  return kByChannels[(row.memReadBytes + row.memWriteBytes) / 4 - 1];
}

}  // namespace sc
