// Exports: what a pixel or vertex shader hands on.
//
// The client may choose a colour target's format only when it uses the shader. Then the export is a block of words of
// fixed size: instructions that bring the channels into the format, pauses, the export itself. Such blocks for all ten
// formats go into the output record, and the client puts the right one into the code.
#include <utility>

#include <algorithm>

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/emit/assembler.h"

namespace sc {

using namespace op;

namespace {

// Exports are encoded in two rounds. While instructions are visited, VisitExport emits each
// export, or a whole block for it, and notes in exports_ where the last ones of each kind stand.
// EncodeExportBlock writes either into the program or, through the emitter's rawOutput, into the
// patches for the client. Once jumps have their final length, FinishExports turns the noted
// indices into addresses, sets the done bits, and may let GroupExports move the blocks' exports
// together. InsertExportMask works on instructions instead, so it has to run before they are
// encoded.
constexpr uint32_t kNoTarget = 9, kNone = 0xFFFFFFFF;

enum Channels : uint8_t { X = 1, Y = 2, Z = 4, W = 8, All = 15 };

// What the formats carry, and the conversion of channels of 32 and of 16 bits.
// Those that pack make one register of two.
struct ExportFormat {
  // Channels that the format sends; the others get no place in the export at all.
  uint8_t channels;
  // NONE means that the registers go out as they are. V_LSHLREV_B32 stands for putting two halves
  // side by side, which PackChannels may do with other instructions.
  uint16_t convert, convert16;
  bool packs;
};
// The row number is the format code.
constexpr ExportFormat kFormats[10] = {
    {0,     NONE,                 NONE,                 false},
    {X,     NONE,                 V_CVT_F32_F16,        false},
    {X | Y, NONE,                 V_CVT_F32_F16,        false},
    {X | W, NONE,                 V_CVT_F32_F16,        false},
    {All,   V_CVT_PKRTZ_F16_F32,  V_LSHLREV_B32,        true},
    {All,   V_CVT_PKNORM_U16_F32, V_CVT_PKNORM_U16_F16, true},
    {All,   V_CVT_PKNORM_I16_F32, V_CVT_PKNORM_I16_F16, true},
    {All,   V_CVT_PK_U16_U32,     NONE,                 true},
    {All,   V_CVT_PK_I16_I32,     NONE,                 true},
    {All,   NONE,                 V_CVT_F32_F16,        false},
};

// Picks the smallest row of kFormats that has a place for every written channel: Y alone gives 2
// (X and Y), X with W gives 3, and anything with Z gives 9.
uint32_t DepthFormat(uint32_t channels) {
  if (!(channels & (Y | Z | W))) return channels;                    // 0 or 1
  if (!(channels & (Z | W))) return 2;
  return channels & (Y | Z) ? 9 : 3;
}

// Waits and KEEP_ALIVE may still follow, as they do not export. A block that ends without S_ENDPGM
// gives false.
bool EndsProgram(const SCInst* inst) {
  do inst = inst->GetNextInst();
  while (inst && (inst->opcode == S_WAITCNT || inst->opcode == KEEP_ALIVE));
  return inst && inst->opcode == S_ENDPGM;
}

}  // namespace

// Colours take 0 to 7, depth 8, positions 12 to 15, parameters 32 to 63. Without a known target it
// fails, yet still returns a number that can be encoded.
uint32_t SCAssembler::EncodeExportTarget(const SCInstExport* inst) {
  const SCOperand* target = inst->GetDst();
  switch (target ? target->kind : 0) {
    case kind::ColorTarget: return target->reg % 8;
    case kind::DepthTarget: return 8;
    case kind::PositionTarget: return 12 + target->reg % 4;
    case kind::ParamTarget: return 32 + target->reg % 32;
  }
  return Fail(), kNoTarget;
}

// The bits of `enabled` refer to places in `sources`, not to channels; callers that leave channels
// out must renumber them first.
void SCAssembler::Export(uint32_t enabled, uint32_t target, bool compressed, bool validMask, const uint32_t sources[4],
                         bool done) {
  emitter_->Emit(emitter_->Begin(hw::exp).Put(fld::EXP_en, enabled).Put(fld::EXP_target, target)
                     .Put(fld::EXP_compr, compressed).Put(fld::EXP_vm, validMask).Put(fld::EXP_done, done)
                     .Put(fld::EXP_vsrc0, sources[0]).Put(fld::EXP_vsrc1, sources[1])
                     .Put(fld::EXP_vsrc2, sources[2]).Put(fld::EXP_vsrc3, sources[3]));
}

// Four cases: colours whose format comes later get a block and ten patches, depth gets a block in
// a format chosen from its channels, positions and parameters go out directly, and colours of
// known format are only put in order, since their values are converted already.
void SCAssembler::VisitExport(SCInstExport* inst) {
  const SCOperand* target = inst->GetDst();
  const uint32_t to = EncodeExportTarget(inst), at = emitter_->endIndex;
  const bool color = target && target->kind == kind::ColorTarget, depth = target && target->kind == kind::DepthTarget;
  const bool pixels = compiler->stage() == SCStagePS, exits = block_->IsMainExit();
  uint32_t enabled = 0, registers[4] = {};
  for (uint32_t i = 0; i < 4; ++i)
    if (inst->channels[i]) enabled |= 1 << i, registers[i] = EncodeVectorSrc(inst, i);

  // The last colour or depth export visited wins; FinishExports relies on this to choose which one
  // gets the done bit.
  if (color || depth) exports_.lastIsColor = color;
  if (color) exports_.lastColor = to;
  if (color && inst->format == SCInstExport::kLaterFormat) {
    // The program itself holds the block for format 4 until the client replaces it; GroupExports
    // writes the same format back.
    EncodeExportBlock(inst, 4, exits && pixels);
    if (!pixels) return;
    exports_.colorAt[to] = at;
    SCExportPatch& patch = static_cast<SCShaderInfoPS*>(info)->exportPatch[0][to];
    for (uint32_t format = 0; format < 10; ++format) {
      uint32_t words[32] = {};
      // While this is set, words go into the array and the program does not grow. It must be reset
      // before the next instruction is encoded.
      emitter_->rawOutput = words;
      EncodeExportBlock(inst, format, exits);
      Check(emitter_->rawOutput - words <= 10);
      emitter_->rawOutput = nullptr;
      memcpy(patch.words[format], words, sizeof patch.words[format]);
    }
    return;
  }
  if (depth) {
    EncodeExportBlock(inst, DepthFormat(enabled), exits && pixels);
    exports_.depthAt = emitter_->startIndex;               // the export closes the block
    return;
  }
  if (!color) {
    if (target && target->kind == kind::PositionTarget) exports_.positionAt = at;
    // The done bit stays clear here, because only FinishExports knows which position export was
    // the last.
    Export(enabled, to, false, pixels && EndsProgram(inst), registers, false);
    return;
  }
  bool done = EndsProgram(inst), validMask = exits && inst->format;
  // This export carries the done bit itself, so no earlier depth export may be left for
  // FinishExports to mark.
  if (done) exports_.depthAt = kNone;
  const ExportFormat& format = kFormats[inst->format < 10 ? inst->format : 0];
  if (format.packs) {                                       // the channels come in pairs already
    // Registers 0 and 2 hold X with Y and Z with W; a compressed export reads them from its first
    // two places.
    const uint32_t pairs[4] = {registers[0], registers[2]};
    Export(enabled, to, true, validMask, pairs, done);
    return;
  }
  uint32_t sources[4] = {}, places = 0, count = 0;
  // Places are filled without gaps. For format 3 with X in v4 and W in v7, the sources become 4, 7
  // and the mask 0b11; if W isn't written, it keeps its place but the mask is 0b01.
  for (uint32_t i = 0; i < 4; ++i)
    if (format.channels >> i & 1) places |= (enabled >> i & 1) << count, sources[count++] = registers[i];
  Export(places, to, false, validMask, sources, done);
}

// Two channels in one register, which they may share before. Returns the register.
uint32_t SCAssembler::PackChannels(uint32_t opcode, uint32_t to, uint32_t first, uint32_t second, bool areHalves) {
  const uint32_t sixteen = target->InlineConstantCode32(16);
  auto emitLong = [this, to](hw::Inst hwInst, uint32_t src0, uint32_t src1, uint32_t src2, uint32_t upper = 0) {
    emitter_->Emit(emitter_->Begin(hwInst, HwFormat::VOP3).Put(fld::VOP3_vdst, to).Put(fld::VOP3_src0, src0)
                       .Put(fld::VOP3_src1, src1).Put(fld::VOP3_src2, src2).Put(fld::VOP3_op_sel, upper));
  };
  if (opcode == V_LSHLREV_B32) {                            // halves side by side, unless they are already
    if (areHalves) return first;
    // The pair of shift and or writes `to` before it reads `first`. If both are the same register,
    // the value would be lost, so one instruction that reads both at once takes over.
    if (to == first && !target->HasHardwareOpcode(V_LSHL_OR_B32, false)) {
      return PackChannels(V_CVT_PK_U16_U32, to, first, second, false);   // it must be read before it is written
    } else if (target->HasHardwareOpcode(V_LSHL_OR_B32, false)) {
      // `first` is or'ed in whole, so its upper half has to be zero.
      emitLong(hw::v_lshl_or_b32, 256 + second, sixteen, 256 + first);
    } else {
      emitter_->EncodeVOP2(hw::v_lshlrev_b32, to, sixteen, second);
      emitter_->EncodeVOP2(hw::v_or_b32, to, 256 + to, first);
    }
    return to;
  }
  // Bit 1 of op_sel makes the second source read the upper half of its register, while the first
  // still reads the lower one.
  constexpr uint32_t kSecondIsUpper = 2;
  hw::Inst pack = SelectHwInst(opcode);
  // The second source of the short form is a purely vector field and takes the plain number,
  // without 256.
  if (HasShortVop2(compiler->family, pack)) emitter_->EncodeVOP2(pack, to, 256 + first, second);
  else emitLong(pack, 256 + first, 256 + second, 0, areHalves ? kSecondIsUpper : 0);
  return to;
}

// Where the values of an export are while its block is encoded.
struct SCAssembler::ExportChannels {
  uint32_t enabled = 0, registers[4] = {};
  bool areHalves[2] = {};                       // of a register that both channels of a pair share
  // They come from the export's destinations behind the target.
  uint32_t scratch[4] = {}, scratchCount = 0;   // registers that are the export's now

  bool low() const { return enabled & (X | Y); }
  bool high() const { return enabled & (Z | W); }
  // A compressed export has one register for two channels, so a pair counts as a whole once either
  // is written: X alone gives X | Y.
  uint32_t pairs() const { return (low() ? X | Y : 0) | (high() ? Z | W : 0); }
};

// Halves become whole values: in their own registers if these are the export's now, for others may still read them.
// Where two share one, the upper half leaves it first.
void SCAssembler::WidenHalves(ExportChannels& from, uint32_t channels) {
  // Lists each different half once, gives it a register, converts it, and then points all channels
  // that used it at the result.
  struct Half {
    uint32_t reg;
    bool isUpper;
    bool operator==(const Half& other) const { return reg == other.reg && isUpper == other.isUpper; }
  } halves[4];
  uint32_t wide[4], count = 0, next = 0;
  auto halfOf = [&](uint32_t i) { return Half{from.registers[i], i % 2 && from.areHalves[i / 2]}; };
  auto find = [&](const Half& half) { return uint32_t(std::find(halves, halves + count, half) - halves); };
  auto isSource = [&](uint32_t reg) {
    return std::any_of(halves, halves + count, [reg](const Half& half) { return half.reg == reg; });
  };
  const uint32_t *scratch = from.scratch, *end = scratch + from.scratchCount;
  // A lower half widened in place overwrites the upper half of its register. With X and Y both in
  // v4 and v4, v5 free for use, Y goes to v5 first and X then stays in v4.
  for (bool isUpper : {true, false})
    for (uint32_t i = 0; i < 4; ++i)
      if (const Half own = halfOf(i); channels & from.pairs() & 1 << i && own.isUpper == isUpper && find(own) == count)
        halves[count++] = own;
  for (uint32_t k = 0; k < count; ++k) {
    wide[k] = halves[k].reg;
    if (halves[k].isUpper || std::find(scratch, end, wide[k]) == end) {
      while (next < from.scratchCount && isSource(scratch[next])) ++next;
      // The instruction must bring enough scratch registers for all halves that cannot stay in
      // place.
      if (next == from.scratchCount) return Check(false);
      wide[k] = scratch[next++];
    }
    if (halves[k].isUpper) WidenUpperHalf(wide[k], halves[k].reg);
    else emitter_->EncodeVOP1(hw::v_cvt_f32_f16, wide[k], 256 + halves[k].reg);
  }
  for (uint32_t i = 0; i < 4; ++i)
    if (const uint32_t k = find(halfOf(i)); k < count) from.registers[i] = wide[k];
}

void SCAssembler::PackPairs(uint32_t opcode, const ExportChannels& from, uint32_t (&pairs)[4]) {
  const uint32_t *registers = from.registers, *scratch = from.scratch;
  const bool* areHalves = from.areHalves;
  // If Z and W repeat X and Y, one packed register serves both places and an instruction is saved.
  const bool areSame =
      registers[0] == registers[2] && registers[1] == registers[3] && areHalves[0] == areHalves[1];
  if (from.enabled == All && areSame) {
    pairs[0] = pairs[1] = PackChannels(opcode, scratch[0], registers[0], registers[1], areHalves[0]);
  } else {
    // With Z in v4 and scratch registers v4 and v5, X and Y are packed into v5, and only then Z
    // and W into v4.
    uint32_t first = scratch[0];                          // not one that the other pair still needs
    if (from.low() && from.high())
      for (uint32_t i = 0; i < 3; ++i)
        if (scratch[i] != registers[2] && scratch[i] != registers[3]) {
          first = scratch[i];
          break;
        }
    if (from.low()) pairs[0] = PackChannels(opcode, first, registers[0], registers[1], areHalves[0]);
    // Takes the one of the first two scratch registers that the first pair has left.
    uint32_t second = from.low() && first == scratch[0] ? scratch[1] : scratch[0];
    if (from.high()) pairs[1] = PackChannels(opcode, second, registers[2], registers[3], areHalves[1]);
  }
}

// Conversions come first, then pauses, and the export in the last two words. GroupExports and the
// done bits depend on that place, and blocks of all formats can replace each other only because
// they are equally long.
void SCAssembler::EncodeExportBlock(const SCInstExport* inst, uint32_t formatCode, bool validMask) {
  const uint32_t budget = target->GetSpecialSgprCount();    // the block's size is this number, too
  const ExportFormat& format = kFormats[formatCode];
  uint32_t opcode = inst->src16 ? format.convert16 : format.convert;
  const uint32_t to = EncodeExportTarget(inst);
  uint32_t* const raw = emitter_->rawOutput;
  const uint32_t start = emitter_->endIndex;
  // Only the block in the program counts for the statistics; the ten for the patches are
  // alternatives to it. The old setting returns at the end.
  const bool counting = std::exchange(emitter_->counting, !raw);
  auto pause = [&] {                                        // never counted
    emitter_->counting = false;
    emitter_->EncodeNops(1);
    emitter_->counting = !raw;
  };
  auto fill = [&] {                                         // the export takes two words
    for (;;) {
      uint32_t used = raw ? emitter_->rawOutput - raw : emitter_->endIndex - start;
      // With a budget of 10 and 3 words of conversion, 5 pauses follow, so that the export takes
      // words 8 and 9. Conversions that are too long get no pause, and the block outgrows its
      // size.
      if (used + 2 >= budget) return;
      pause();
    }
  };

  ExportChannels from;
  uint32_t& enabled = from.enabled;
  for (uint32_t i = 0; i < 4; ++i)
    if (inst->channels[i]) enabled |= 1 << i, from.registers[i] = EncodeVectorSrc(inst, i);
  // Packing reads both channels of a pair, so both need a register; i ^ 1 swaps 0 with 1 and 2
  // with 3.
  for (uint32_t i = 0; i < 4; ++i)                          // a channel that isn't written takes its neighbour's value
    if (!(enabled >> i & 1)) from.registers[i] = from.registers[i ^ 1];
  for (uint32_t i : {0, 1}) from.areHalves[i] = inst->SharesRegister(2 * i);
  // X is added with v0 as its value. The format was chosen before from the other channels, but 2,
  // 3 and 9 all have a place for X.
  if (compiler->IsSwitchOn(Switch::ZExportWorkaround) && enabled && !(enabled & X) &&
      inst->GetDst()->kind == kind::DepthTarget)
    enabled |= X, from.registers[0] = 0;
  const uint32_t none[4] = {};

  // Destination 0 is the target, so scratch registers begin at 1; the first gap ends the list.
  for (uint32_t& count = from.scratchCount; count < 4 && inst->GetDst(count + 1); ++count)
    from.scratch[count] = EncodeVectorDst(inst, count + 1);
  if (formatCode == 0) {
    fill();
    // Nothing is to be sent, but at the end of the program an empty export still stands there to
    // carry the done bit. Elsewhere two pauses fill its two words.
    if (EndsProgram(inst)) Export(0, kNoTarget, false, true, none, false);
    else pause(), pause();
  } else if (!format.packs || opcode == NONE) {
    if (opcode != NONE) WidenHalves(from, format.channels);
    uint32_t sources[4] = {}, places = 0, count = 0;
    for (uint32_t i = 0; i < 4; ++i) {
      if (!(format.channels >> i & 1)) continue;
      places |= (enabled >> i & 1) << count;
      sources[count++] = from.registers[i];
    }
    fill();
    Export(places, to, false, validMask, sources, false);
  } else {
    uint32_t pairs[4] = {};
    // Chips without the 16-bit conversion first widen all halves to 32-bit floats and then use the
    // matching conversion for those.
    if (opcode != V_LSHLREV_B32 && !target->HasHardwareOpcode(opcode, false)) {
      Check(opcode == V_CVT_PKNORM_I16_F16 || opcode == V_CVT_PKNORM_U16_F16);
      opcode = opcode == V_CVT_PKNORM_I16_F16 ? V_CVT_PKNORM_I16_F32 : V_CVT_PKNORM_U16_F32;
      WidenHalves(from, All);
    }
    PackPairs(opcode, from, pairs);
    fill();
    Export(from.pairs(), to, true, validMask, pairs, false);
  }
  emitter_->counting = counting;
}

// Lanes that a pixel shader exports: a fifth source of its first export at the end is the mask.
void SCAssembler::InsertExportMask() {
  // Exec changes right in front of the first export with a fifth source, and everything behind it
  // in the block runs with that mask; so one move is enough.
  SCBlock* exit = compiler->cfg->GetMainExitBlock();
  if (!exit || compiler->stage() != SCStagePS) return;
  for (SCInst* inst : exit->insts) {
    if (inst->opcode == S_ENDPGM) return;
    if (!inst->IsExport() || inst->GetSrcCount() <= 4) continue;
    SCInst* mask = SCInst::Create(compiler, S_MOV_B64);
    mask->SetDstRegSized(0, kind::Exec, 0, 8);
    mask->SetSrc(0, inst->GetSrc(4));
    exit->InsertBefore(inst, mask);
    return;
  }
}

// When the program has its place: the last export of each kind says so, and the client learns where colours are.
void SCAssembler::FinishExports(uint32_t* code) {
  // The noted indices count each jump as one word. A jump that became 3 words long moves
  // everything behind it by 2, so index 40 becomes 42.
  auto address = [this](uint32_t index) {
    uint32_t more = 0;
    for (const Jump& jump : jumps_)
      if (jump.at < index) more += jump.words - 1;
    return index + more;
  };
  auto setDone = [this](uint32_t* word) {
    // The word may be a pause instead, where a block of format 0 exports nothing.
    if (DecodeHwInst(compiler->family, *word).format == HwFormat::EXP) SCEmitter::SetExportDone(word);
  };
  if (exports_.positionAt != kNone) setDone(&code[address(exports_.positionAt)]);
  if (compiler->stage() != SCStagePS) return;
  if (!exports_.lastIsColor && exports_.depthAt != kNone) setDone(&code[address(exports_.depthAt)]);

  SCShaderInfoPS* pixel = static_cast<SCShaderInfoPS*>(info);
  const uint32_t size = target->GetSpecialSgprCount();
  bool any = false;
  for (uint32_t i = 0; i < 8; ++i) {
    bool there = exports_.colorAt[i] != kNone;
    // Colours without a block get kNone, which GroupExports skips.
    pixel->exportPatch[0][i].position = there ? address(exports_.colorAt[i]) : kNone;
    any |= there;
  }
  if (!any) return;
  pixel->exportPatchCount[0] = size;
  // A last colour of known format was already marked in VisitExport, so only one with patches goes
  // on.
  if (!exports_.lastIsColor || exports_.colorAt[exports_.lastColor] == kNone) return;
  // All ten alternatives are marked, as any of them may end up in the program.
  for (uint32_t* words : pixel->exportPatch[0][exports_.lastColor].words) setDone(&words[size - 2]);
  // This comes after marking, so that the done bit moves along with its export.
  if (compiler->IsSwitchOn(Switch::ScheduleExports)) GroupExports(pixel, code, size);
}

// Blocks that stand in a row, of `size` words each: first all their conversions, then all exports.
void SCAssembler::GroupExports(SCShaderInfoPS* pixel, uint32_t* code, uint32_t size) {
  constexpr uint32_t kExportWords = 2, kCodeFormat = 4;
  uint32_t order[8], count = 0;
  for (uint32_t i = 0; i < 8; ++i) {
    uint32_t position = pixel->exportPatch[0][i].position, at = count;
    if (position == kNone) continue;
    // Insertion sort by position, as colours may be exported in any order.
    for (; at && pixel->exportPatch[0][order[at - 1]].position > position; --at) order[at] = order[at - 1];
    order[at] = i;
    ++count;
  }
  const uint32_t first = pixel->exportPatch[0][order[0]].position;
  // With anything between two blocks they stay whole, because the move below would overwrite it.
  for (uint32_t k = 0; k < count; ++k)
    if (pixel->exportPatch[0][order[k]].position != first + k * size) return;
  if (count < 2) return;
  // Two blocks of 10 words from 100 on become conversions at 100 and 108 and exports at 116 and
  // 118; together they still take 20 words.
  const uint32_t exports = first + count * (size - kExportWords);
  for (uint32_t k = 0; k < count; ++k) {
    SCExportPatch &conversion = pixel->exportPatch[0][order[k]], &itsExport = pixel->exportPatch[1][order[k]];
    conversion.position = first + k * (size - kExportWords);
    itsExport.position = exports + k * kExportWords;
    for (uint32_t format = 0; format < 10; ++format)
      for (uint32_t i = 0; i < kExportWords; ++i) {
        // The export moves to the second part of the patch, and pauses take its old place in the
        // first.
        uint32_t& word = conversion.words[format][size - kExportWords + i];
        itsExport.words[format][i] = word;
        word = target->GetNopEncoding();
      }
    memcpy(code + conversion.position, conversion.words[kCodeFormat], 4 * (size - kExportWords));
    memcpy(code + itsExport.position, itsExport.words[kCodeFormat], 4 * kExportWords);
  }
  // Each part now has its own length, so the client must copy both, each to its own position.
  pixel->exportPatchCount[0] = size - kExportWords;
  pixel->exportPatchCount[1] = kExportWords;
}

}  // namespace sc
