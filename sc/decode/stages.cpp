// Inputs and outputs of vertex and pixel programs, and pixels that end early.
//
//     dcl_input_generic_interp(linear) v1       noted in IRCFG::inputs
//     add o0, v1, o0                            T = IrInterpXY (input 1), weights     just before it is read
//                                               O0 = IrAddFloat T, O0                 outputs are temporaries
//     end                                       IrExportFloat O0                      in the exit block
//
// Lanes without a pixel, or whose pixel was discarded, must not be seen outside: they export nothing, and store
// nothing. But their neighbours may need what they compute, so they run on. A temporary tells who is who
// (IRCFG::liveLanes).
#include <algorithm>
#include <iterator>

#include "sc/core/switch_list.h"
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

namespace {

// Each stream has its own, and channels of a register may mean different things.
constexpr uint32_t kMostInputs = 4 * 32 * 4, kMostOutputs = 5 * SCVertexCopy::kRegisters;

// Only IsStageInput asks this, and it turns compute programs away first. A pixel program's
// vPrimIndex gets false here, because ExpandRegister has already sent it to OfPrimitive by the
// time it asks about inputs.
bool IsInput(uint32_t stage, uint32_t type) {
  switch (type) {
    case reg::v: case reg::vDim: return true;
    case reg::vPrimIndex: case reg::vInstance: return stage == SCStageGS || stage == SCStageHS || stage == SCStageDS;
    case reg::vicp: case reg::vocp: case reg::vpc: case reg::vDomain: case reg::vOutputControlPointId:
      return stage == SCStageHS || stage == SCStageDS;
    case reg::vPixIn: case reg::vInterp: case reg::vT: case reg::vPriColor: case reg::vSecColor: case reg::vFog:
      return stage == SCStagePS;
  }
  return false;
}

// vInterp, vT, the two colours and vFog are inputs of a pixel program and outputs of the other
// stages. In a program of SCStageHS vpc is both, so the order of the questions matters:
// ExpandRegister asks for inputs first, and a read of vpc goes to ReadInput there.
bool IsOutput(uint32_t stage, uint32_t type) {
  switch (type) {
    case reg::o: case reg::oPos: return true;
    case reg::vpc: return stage == SCStageHS;
    case reg::oC: case reg::oDepth: case reg::oStencil: case reg::oMask: case reg::oDepthLE: case reg::oDepthGE:
      return stage == SCStagePS;
    case reg::oVertex: case reg::oPointSize: case reg::oEdgeFlag: case reg::vInterp: case reg::vT: case reg::vPriColor:
    case reg::vSecColor: case reg::vFog: return stage != SCStagePS;
  }
  return false;
}

// The meaning an entry has from InputOf or OutputOf until a declaration says more. A program that
// writes oPos without declaring it gets Usage::Position this way, and Position() finds it.
Usage UsageOfType(uint32_t type) {
  switch (type) {
    case reg::oPos: return Usage::Position;
    case reg::oPointSize: return Usage::PointSize;
    case reg::vPriColor: case reg::vSecColor: return Usage::Color;
    case reg::vFog: return Usage::Fog;
    default: return Usage::Generic;
  }
}
// Primary and secondary colours take turns.
uint32_t IndexOfType(uint32_t type, int32_t number) {
  // Both kinds become Usage::Color, so the index must keep them apart: vPriColor 1 gets 2,
  // vSecColor 1 gets 3.
  return type == reg::vPriColor ? 2 * number : type == reg::vSecColor ? 2 * number + 1 : number;
}
// What IL declares a value to be. Several of its names mean nothing to the hardware, nor to the stage behind: such a
// value is an ordinary one.
Usage UsageOf(const ILInstruction& inst, bool isHandedOn) {
  // Each bit stands for a usage number that turns generic: 13 to 16, 19, and 21 to 24. The numbers
  // of vertex and instance join them for values handed from stage to stage, which are plain data
  // there. An input of a vertex program keeps them, because VertexInput loads those two in another
  // way.
  constexpr uint32_t kNames = 0xF << 13 | 1 << 19 | 0xF << 21,        // lod … normal; undefined; factors of patches
      kNumbers = 1 << uint32_t(Usage::VertexId) | 1 << uint32_t(Usage::InstanceId);
  const uint32_t usage = inst.token >> 16 & 31;
  return (kNames | (isHandedOn ? kNumbers : 0)) >> usage & 1 ? Usage::Generic : Usage(usage);
}
// One register has several names.
uint32_t TypeOfInput(uint32_t type) { return type == reg::vDim || type == reg::vPixIn ? uint32_t(reg::v) : type; }

// Stream and channels are left out of the comparison. Declare has checked the stream itself and
// joins the channels of equal entries; WholeInput compares entries of different streams and looks
// at the channels separately.
bool MeanTheSame(const StageInput& a, const StageInput& b) {
  return a.usage == b.usage && a.index == b.index && a.isFlat == b.isFlat && a.isLinear == b.isLinear && a.place == b.place &&
         a.isHalf == b.isHalf && a.isCustom == b.isCustom && a.weights == b.weights;
}

// Notes that channels of a register have a meaning, for vertices of a stream. Others may have another one, or may be read
// in another way. Channels that no declaration names stay with the first one.
//
//     dcl_output_generic o1.xy__            o1: generic xyzw
//     dcl_output_clipdistance o1.__z_       o1: generic xyw, a distance in z
template <class Entry, class Same>
Entry* Declare(Vector<Entry>& entries, Entry made, uint32_t most, Same meansTheSame) {
  // After the loop this is an entry of the same stream and meaning, or one that InputOf or
  // OutputOf made and no declaration has filled yet, or null if a new entry is needed.
  Entry* own = nullptr;
  bool isFirst = true;
  for (Entry& entry : entries) {
    if (entry.type != made.type || entry.number != made.number) continue;
    if (!entry.isDeclared) {                         // somebody has asked for the register before
      own = &entry;
      continue;
    }
    if (entry.stream != made.stream) continue;
    isFirst = false;
    // The latest declaration wins a channel, so that no two declared entries of one register and
    // stream claim it. In the example above the first declaration gives o1 the channels 15; the
    // second takes z away, 15 & ~4 = 11, and has 4 for itself.
    if (meansTheSame(entry)) own = &entry;
    else entry.channels &= ~made.channels;
  }
  if (own && own->isDeclared) {
    own->channels |= made.channels;
    return own;
  }
  // The first declaration in a stream takes the whole register, whatever it names. Later ones with
  // another meaning cut their channels out of it.
  if (isFirst) made.channels = 15;
  made.isDeclared = true;
  // An entry that was only asked for is filled where it stands. Its place in the list must not
  // change, because instructions name inputs and outputs by that place.
  if (own) return *own = made, own;
  // Null tells the caller that the list is full; both callers end the compilation then.
  if (entries.size() == most) return nullptr;
  entries.PushBack(made);
  return &entries.back();
}

// Whether lanes of the wave have a vertex, or a primitive.
bool IsValidity(Usage usage) { return usage == Usage::VertexValid || usage == Usage::PrimitiveValid; }

// ScanPixelProgram sets needsWholeQuads from this. An opcode that takes differences between lanes
// and is missing here would not make the program keep its dead neighbours running.
bool ReadsNeighbours(uint32_t opcode) {
  switch (opcode) {
    case IL_dsx: case IL_dsy: case IL_fwidth: case IL_f16dsx: case IL_f16dsy: case IL_qsx: case IL_qsy: case IL_qsxy:
    // The two evaluations belong here because WeightsAt takes IrDsx and IrDsy of the weights to
    // reach another point of the pixel.
    case IL_qreadlane: case IL_eval_snapped: case IL_eval_sample_index:
    // Samples that choose the level themselves, by how far the coordinates are apart
    case IL_sample: case IL_sample_b: case IL_sample_c: case IL_sample_c_b: case IL_sample_po: case IL_sample_b_po:
    case IL_sample_c_po: case IL_sample_c_b_po: case IL_getlod: case IL_fetch4: case IL_fetch4c: case IL_fetch4po:
    case IL_fetch4poc: case IL_fetch4_b: case IL_fetch4_po_b: case IL_fetch4h: case IL_fetch4hpck: return true;
  }
  return false;
}

}  // namespace

// What must be known before the first instruction: whether pixels end early, and whether lanes read their neighbours.
void ExpansionInfo::ScanPixelProgram() {
  // Walks the raw instructions once before they are expanded. The answer is needed that early
  // because stores and discards anywhere in the program rely on liveLanes, which has to be set at
  // the entry.
  if (compiler->stage() != SCStagePS) return;
  for (const uint32_t *at = decoder->begin(), *end = decoder->end(); at && at < end; at = SkipInstruction(at, end)) {
    const uint32_t opcode = OpcodeOf(*at);
    // An opcode outside the table ends the walk; what was found up to there still counts.
    if (opcode >= kOpcodeCount) break;
    cfg->killsPixels |= opcode == IL_kill || opcode == IL_discard_logicalz || opcode == IL_discard_logicalnz;
    cfg->needsWholeQuads |= ReadsNeighbours(opcode);
  }
  // liveLanes stays null if nothing ends early and nothing reads neighbours, and in stages other
  // than the pixel stage. OpenForLivePixels and ExportPixel take null to mean that no lane needs
  // to be told apart.
  if (!cfg->killsPixels && !cfg->needsWholeQuads) return;
  cfg->liveLanes = NewTemp();
  EmitAtEntry(BuildInst(IrMovFloat, cfg->liveLanes, kWriteX, {IRSource(cfg->LoadInput(SlotLiveLanes))}));
}

// Clears liveLanes.x for lanes whose condition says so; the lane itself runs on. IrCndEInt takes
// its second source if the first is 0, so with whenZero a condition of 0 gives 0 and a condition
// of 5 keeps the old value. Either the old value or 0 is written, so a discarded pixel can't come
// back.
void ExpansionInfo::KillPixels(const IRSource& condition, bool whenZero) {
  VRegInfo* live = cfg->liveLanes;
  if (!live) compiler->FatalError(SCFatalProgram);   // only pixels can be discarded
  const IRSource before(live), gone = IRSource::Int(0);
  Emit(IrCndEInt, live, kWriteX, {condition[0], whenZero ? gone : before, whenZero ? before : gone});
}

// Whether the instruction must only run for pixels that are there. The caller then closes the if that this opens.
bool ExpansionInfo::OpenForLivePixels() {
  // Only instructions with the property WRITES are guarded. The others must run in dead lanes too,
  // as living neighbours may read their results. On false no if was opened, and the caller must
  // not close one.
  if (!cfg->liveLanes || !HasProperty(inst.opcode, WRITES)) return false;
  OpenIf(IRSource(cfg->liveLanes), false);
  return true;
}

// ---- Declarations

bool ExpansionInfo::ExpandStageDeclaration() {
  // Notes in IRCFG what a declaration says and emits hardly any code for it. True means that the
  // instruction is dealt with, also where there was nothing to note; false leaves it to others.
  switch (inst.opcode) {
    case IL_dcl_input: case IL_dcl_custom_input: {
      // IsInput doesn't know vWinCoord, but its declaration has to go on from here: it may carry
      // the bits that ReadPositionBits keeps for WindowPosition.
      const bool isPosition = compiler->stage() == SCStagePS && inst.dst[0].type == reg::vWinCoord;
      if (!IsStageInput(inst.dst[0]) && !isPosition)     // vFace, …: there anyway
        return CheckRegisterType(inst.dst[0].type), true;
      if (inst.token >> 24 & 1 && compiler->stage() == SCStagePS) NeedHalves();      // others get what the client has
      if (compiler->stage() == SCStageGS) return DeclareElement(), true;
      // Mode 1 is flat; 4, 5 and 7 are linear; 3 and 5 are read at the centroid, 6 and up at the
      // sample, the rest at the centre. So mode 5 is linear at the centroid, and mode 6 in
      // perspective at the sample. A custom input counts as mode 0.
      const uint32_t mode = inst.opcode == IL_dcl_input ? inst.token >> 21 & 7 : 0;
      StageInput input = InputOf(inst.dst[0].type, inst.dst[0].number);
      input.stream = std::max(cfg->geometry.stream, 0), input.channels = inst.dst[0].writtenBits();
      input.usage = UsageOf(inst, compiler->stage() == SCStagePS);
      const bool isNumber = input.usage == Usage::PrimitiveId || input.usage == Usage::TargetIndex ||
                            input.usage == Usage::ViewportIndex;
      // Numbers of primitives, layers and viewports are flat whatever the mode says: they are
      // integers, and weighting them between corners would give nonsense.
      input.isFlat = mode == 1 || isNumber;
      input.isLinear = mode == 4 || mode == 5 || mode == 7;
      input.place = mode == 3 || mode == 5 ? StageInput::Centroid : mode >= 6 ? StageInput::Sample : StageInput::Center;
      input.isHalf = inst.token >> 24 & 1;
      input.isCustom = inst.opcode == IL_dcl_custom_input;
      // The copy taken from InputOf above carries over index and weights, so a dcl_vivj that came
      // earlier isn't lost when Declare writes the entry.
      if (!Declare(cfg->inputs, input, kMostInputs, [&](const StageInput& other) { return MeanTheSame(input, other); }))
        compiler->FatalError(SCFatalProgram);
      if (compiler->stage() == SCStagePS && input.usage == Usage::Position && inst.opcode == IL_dcl_input) ReadPositionBits();
      return true;
    }
    case IL_dcl_vivj_linear_centroid: case IL_dcl_vivj_linear_center: case IL_dcl_vivj_linear_sample:
    case IL_dcl_vivj_persp_centroid: case IL_dcl_vivj_persp_center: case IL_dcl_vivj_persp_sample:
    case IL_dcl_vivj_persp_pull_model: {
      // Indexed by the distance from the first opcode, so the seven opcodes must follow one
      // another in exactly this order. A change in their numbering has to be made here as well.
      constexpr uint8_t kSlots[] = {SlotWeights + 5, SlotWeights + 4, SlotWeights + 3, SlotWeights + 2,
                                    SlotWeights + 1, SlotWeights,     SlotPullModel};
      if (compiler->stage() != SCStagePS) compiler->FatalError(SCFatalProgram);
      // Once weights is set, ReadPixelInput hands out the register with the weights themselves and
      // interpolates nothing for this input.
      InputOf(inst.dst[0].type, inst.dst[0].number).weights = kSlots[inst.opcode - IL_dcl_vivj_linear_centroid];
      return true;
    }
    case IL_dcl_output: {
      const ILOperand& operand = inst.dst[0];
      if (!IsStageOutput(operand)) return CheckRegisterType(operand.type), true;
      // The channels that the operand names go in separately, because the entry may end up with
      // all four while clip and cull distances count just the named ones.
      StageOutput& output = DeclaredOutput(operand, UsageOf(inst, true), operand.writtenBits());
      output.isHalf = inst.token >> 21 & 1;
      if (output.isHalf && compiler->stage() != SCStagePS) NeedHalves();
      output.numericKind = inst.token >> 22 & 3;
      return true;
    }
    case IL_dclvout: {
      const ILOperand& operand = inst.dst[0];
      if (compiler->stage() == SCStagePS || !IsStageOutput(operand)) compiler->FatalError(SCFatalProgram);
      uint8_t declared = 0;
      // Two bits a channel in the extended word; a channel is declared if they aren't 0. With 0x11
      // the codes are 1, 0, 1, 0, which gives 5: x and z. Without that word all four are declared.
      for (uint32_t c = 0; c < 4; ++c) declared |= (!inst.words.extended || inst.extended() >> 2 * c & 3) << c;
      DeclaredOutput(operand, UsageOf(inst, true), declared).index = inst.token >> 21 & 255;
      return true;
    }
    case IL_dclpi: case IL_dclpp: case IL_dclpin: case IL_dclv: return DeclareOldInput(), true;
    case IL_dclarray: return DeclareRange(), true;
    case IL_dcl_stream:                              // what is declared from here on holds for vertices of this one
      if (compiler->stage() != SCStagePS || inst.control() > 3) compiler->FatalError(SCFatalProgram);
      return cfg->geometry.stream = inst.control(), true;
    // No entry is needed for oDepth here: OutputOf adds one when the program first writes it.
    case IL_dcl_odepth: case IL_dcl_vprim: return true;
  }
  return false;
}

// Programs with 16 bit values are refused on hardware that lacks them, unless convertsHalves_ is
// set.
void ExpansionInfo::NeedHalves() {
  if (compiler->limits->Lacks16BitSupport() && !convertsHalves_) compiler->FatalError(SCFatalUnsupportedInst);
}

// Takes the bits from the declaration being expanded, and a later one replaces them. They must be
// known before the position is first read, since WindowPosition builds its value once and keeps
// it.
void ExpansionInfo::ReadPositionBits() {
  movesPosition_ = inst.token >> 25 & 1, invertsPosition_ = inst.token >> 26 & 1, centersPosition_ = inst.token >> 27 & 1;
}

// Those of old programs tell of each channel whether it is interpolated, or a constant.
void ExpansionInfo::DeclareOldInput() {
  const ILOperand& operand = inst.dst[0];
  const uint32_t token = inst.token;
  const bool isNamed = inst.opcode == IL_dclpin, isVertex = inst.opcode == IL_dclv;
  // dclv belongs to the stages before the pixel stage, the other three to pixel programs. In the
  // wrong stage dclv and dclpin are errors, while dclpi and dclpp are passed over without effect.
  if (isVertex != (compiler->stage() != SCStagePS)) {
    if (isVertex || isNamed) compiler->FatalError(SCFatalProgram);
    return;
  }
  if (operand.type == reg::vWinCoord) ReadPositionBits();
  if (!IsStageInput(operand)) return;
  StageInput& input = InputOf(operand.type, operand.number);
  if (isVertex) {
    input.index = token >> 16 & 63;
    return;
  }
  // Two bits a channel: 1 means a constant 0, 2 a constant 1, anything else is interpolated. With
  // 0x9F x and y have code 3, z has 1 and w has 2, so zeros becomes 4 and ones 8. A dclpin without
  // its extended word gets 255: no constants.
  uint32_t codes = token >> 16 & 255;
  if (isNamed) {
    codes = inst.words.extended ? inst.extended() & 255 : 255;
    input.usage = UsageOf(inst, true), input.index = token >> 21 & 255;
    input.isFlat = inst.extended() >> 9 & 1, input.isLinear = inst.extended() >> 10 & 1;
  }
  // The two forms say it the other way round: dclpin has a bit that asks for the centroid, while
  // for dclpi and dclpp the centroid is what a clear bit 24 means.
  const bool isCentroid = isNamed ? inst.extended() >> 8 & 1 : !(token >> 24 & 1);
  input.place = isCentroid ? StageInput::Centroid : StageInput::Center;
  for (uint32_t c = 0; c < 4; ++c) {
    const uint32_t code = codes >> 2 * c & 3;
    input.zeros |= (code == 1) << c, input.ones |= (code == 2) << c;
  }
}

// Registers from the first operand's up to the second one's, that a register may choose from.
void ExpansionInfo::DeclareRange() {
  // Makes sure that every register of the range has an entry, because StoreIndexedOutput and
  // InputArray reach just those in the lists. The end is exclusive: from v2 to v5 the entries are
  // 2, 3 and 4. An end that isn't beyond the start adds nothing.
  constexpr int32_t kMost = 32;
  const ILOperand& first = inst.src[0];
  const int32_t end = inst.src[1].number;
  const bool isInput = IsStageInput(first);
  if (!isInput && !IsStageOutput(first)) return;
  if (end - first.number > kMost) compiler->FatalError(SCFatalProgram);
  for (int32_t number = first.number; number < end; ++number) {
    if (isInput) InputOf(first.type, number);
    else OutputOf(first.type, number);
  }
}

// Returns the first entry of the register, or adds one with default meaning that counts as
// undeclared, so that a later Declare may fill it. The comparison as unsigned also refuses
// negative numbers. The reference points into the list, so don't hold it while entries may be
// added.
StageInput& ExpansionInfo::InputOf(uint32_t type, int32_t number) {
  type = TypeOfInput(type);
  for (StageInput& input : cfg->inputs)
    if (input.type == type && input.number == number) return input;
  if (cfg->inputs.size() == kMostInputs || uint32_t(number) > 255) compiler->FatalError(SCFatalProgram);
  cfg->inputs.PushBack(
      {type, number, UsageOfType(type), IndexOfType(type, number), false, false, StageInput::Center, false, 0, 0, 0, 0, false});
  return cfg->inputs.back();
}

// Finds or adds an entry as InputOf does. A new one gets a temporary of its own, which holds the
// output until the exit block exports it. Colours of a pixel program are limited to the numbers 0
// to 7, other outputs to 0 to 255.
StageOutput& ExpansionInfo::OutputOf(uint32_t type, int32_t number) {
  constexpr uint32_t kColors = 8;
  for (StageOutput& output : cfg->outputs)
    if (output.type == type && output.number == number) return output;
  const bool isColor = compiler->stage() == SCStagePS && (type == reg::o || type == reg::oC);
  if (cfg->outputs.size() == kMostOutputs || uint32_t(number) >= (isColor ? kColors : 256))
    compiler->FatalError(SCFatalProgram);
  cfg->outputs.PushBack(
      {type, number, UsageOfType(type), IndexOfType(type, number), NewTemp(), 0, 0, 0, false, 0, false, 0});
  return cfg->outputs.back();
}

// Those of pixel programs go where their numbers say, whatever they are called.
StageOutput& ExpansionInfo::DeclaredOutput(const ILOperand& operand, Usage usage, uint8_t declared) {
  // The copy keeps the temporary of the register's first entry, so all entries of one register
  // share a value. OutputRegister and IsAgain depend on that. What belongs to a single meaning,
  // such as clips and written, starts again from 0.
  StageOutput made = OutputOf(operand.type, operand.number);
  made.usage = usage, made.clips = made.culls = made.written = 0;
  made.stream = std::max(cfg->geometry.stream, 0), made.channels = declared;
  const bool isPixel = compiler->stage() == SCStagePS;
  StageOutput* output = Declare(cfg->outputs, made, kMostOutputs,
                                [&](const StageOutput& other) { return isPixel || other.usage == usage; });
  if (!output) compiler->FatalError(SCFatalProgram);
  // Just the named channels become distances, even if Declare gave the entry all four. A lone clip
  // distance in o1.x has channels 15 but clips 1, and ExportDistances then counts one plane.
  if (usage == Usage::ClipDistance) output->clips |= declared;
  if (usage == Usage::CullDistance) output->culls |= declared;
  return *output;
}

// Whether another entry with the same value stands in front of it.
bool ExpansionInfo::IsAgain(const StageOutput& output) const {
  // True for all but the first entry of a register. Work that concerns the temporary and not its
  // meanings is done once with this, as in StoreIndexedOutput and for stream output.
  return &output != std::find_if(cfg->outputs.begin(), cfg->outputs.end(),
                                 [&](const StageOutput& other) { return other.value == output.value; });
}

// ---- Outputs while the program runs

bool ExpansionInfo::IsStageInput(const ILOperand& operand) const {
  return compiler->stage() != SCStageCS && IsInput(compiler->stage(), operand.type);
}
bool ExpansionInfo::IsStageOutput(const ILOperand& operand) const {
  return compiler->stage() != SCStageCS && IsOutput(compiler->stage(), operand.type);
}

// Gives the temporary to write to, and marks the written channels in each entry that shares it. If
// o1 is generic in xyw and a distance in z, a write to xz (5) marks 5 & 11 = 1 in the first and 5
// & 4 = 4 in the second. An entry with nothing marked is not exported.
VRegInfo* ExpansionInfo::OutputRegister(const ILOperand& operand) {
  VRegInfo* value = OutputOf(operand.type, operand.number).value;
  for (StageOutput& output : cfg->outputs)
    if (output.value == value) output.written |= operand.writtenBits() & output.channels;
  return value;
}

// o[r0.x + 1]: each output takes the result, or keeps what it has.
void ExpansionInfo::StoreIndexedOutput(const ILOperand& operand, uint32_t mask, VRegInfo* result) {
  // The index is computed behind the instruction, like the stores that use it; all of them are
  // queued, and the caller has to flush them.
  const IRSource index = ElementIndex(operand, 1, true);
  for (StageOutput& output : cfg->outputs) {
    if (output.type != operand.type) continue;
    // Which output is hit shows only at run time, so all of this type count as written. This
    // stands before the test for repeated entries, because each meaning needs its own mark while
    // the temporary is updated once.
    for (uint32_t c = 0; c < 4; ++c) output.written |= IsWritten(mask, c) << c & output.channels;
    if (IsAgain(output)) continue;
    // Perhaps nobody else writes it.
    if (!output.isDefined) EmitAtStart(BuildInst(IrMovFloat, output.value, kWriteAll, {IRSource::Int(0)}));
    output.isDefined = true;
    VRegInfo* other = NewTemp();
    // IrSetNEInt gives 0 where the index matches, and IrCndEInt takes the result on 0. With an
    // index of 2, o2 gets the result and o1 and o3 keep theirs. An index that no output has
    // changes nothing.
    QueuePostInst(BuildInst(IrSetNEInt, other, kWriteX, {index, IRSource::Int(output.number)}));
    QueuePostInst(BuildInst(IrCndEInt, output.value, mask,
                            {IRSource(other, kSwizzleX), IRSource(result), IRSource(output.value)}));
  }
}

// ---- Inputs

// Those of old programs have registers of their own.
IRSource ExpansionInfo::FixedInput(uint32_t slot) {
  // The position and the slots from SlotWeights on are whole vectors; the others hold one value in
  // x, which the swizzle spreads over all channels. The ancillary register is packed, so the
  // sample's number is cut out of it.
  VRegInfo* value = slot == SlotPosition ? WindowPosition() : cfg->LoadInput(slot);
  if (slot != SlotAncillary)
    return slot == SlotPosition || slot >= SlotWeights ? IRSource(value) : IRSource(value, kSwizzleX);
  cfg->readsSampleIndex = true;
  return IRSource(AncillaryField(8, 4), kSwizzleX);
}

// One register has the primitive's type in bits 0 and 1, the sample's number in bits 8 to 11, the layer from bit 16 on.
VRegInfo* ExpansionInfo::AncillaryField(uint32_t first, uint32_t width) {
  // Shifts the field down and masks the rest away. For 0x00050302 the type is 2, the sample 0x302
  // >> 8 & 15 = 3, and the layer 5. The code is queued before the instruction at hand.
  VRegInfo* field = NewTemp();
  const IRSource x(field, kSwizzleX), all(cfg->LoadInput(SlotAncillary), kSwizzleX);
  QueuePreInst(BuildInst(IrLshrInt, field, kWriteX, {all, IRSource::Int(first)}));
  QueuePreInst(BuildInst(IrAndInt, field, kWriteX, {x, IRSource::Int((1u << width) - 1)}));
  return field;
}

// What pixel programs may ask about the primitive without a declaration.
IRSource ExpansionInfo::OfPrimitive(uint32_t type) {
  constexpr uint32_t kSign = 1u << 31;
  if (type == reg::vObjIndex) return IRSource(AncillaryField(16, 11), kSwizzleX);
  if (type == reg::vPrimType) {                      // the sign of x tells points, that of y lines
    // Type 0 sets the sign in all channels first. Then y is overwritten with the number shifted
    // left by 31, which leaves only its lowest bit: 0 gives no sign in y, 1 gives one, 2 gives
    // none. So with type 2 neither sign is set.
    VRegInfo *own = AncillaryField(0, 2), *signs = NewTemp();
    const IRSource number(own, kSwizzleX);
    QueuePreInst(BuildInst(IrCndEInt, signs, kWriteAll, {number, IRSource::Int(kSign), IRSource::Int(0)}));
    QueuePreInst(BuildInst(IrLshlInt, signs, SingleChannelMask(1), {number, IRSource::Int(31)}));
    return IRSource(signs);
  }
  const bool isNumber = type == reg::vPrimIndex;
  // Number and coordinates come like any other input, so they need an entry in the list;
  // Interpolate refers to it by its place.
  StageInput& input = InputOf(type, 0);
  input.usage = isNumber ? Usage::PrimitiveId : Usage::PrimitiveCoordinates;
  input.isFlat = isNumber;
  // No declaration says how to interpolate the coordinates, so the client's mode decides: 2 and 3
  // are linear, 1 and 3 at the centroid. The coordinates arrive in z and w, which the swizzle
  // below moves to x and to the rest.
  const uint32_t mode = compiler->description()->interpolationMode;
  input.isLinear = mode == 2 || mode == 3;
  input.place = mode == 1 || mode == 3 ? StageInput::Centroid : StageInput::Center;
  IRInst* made = Interpolate(&input - cfg->inputs.begin());
  QueuePreInst(made);
  return IRSource(made->dst().reg(), isNumber ? kSwizzleX : WithChannel(kSwizzleW, 0, uint8_t(2)));
}

// Gives the hardware's register if no bit asks for a change, otherwise one adjusted copy, made at
// the entry and shared by all readers. The order counts: move, invert, then add a half. With all
// three bits, y = 10 and a distance of 100 give 110, -110 and -109.5.
VRegInfo* ExpansionInfo::WindowPosition() {
  VRegInfo* own = cfg->LoadInput(SlotPosition);
  if (!movesPosition_ && !invertsPosition_ && !centersPosition_) return own;
  if (position_) return position_;
  position_ = NewTemp();
  EmitAtEntry(BuildInst(IrMovFloat, position_, kWriteAll, {IRSource(own)}));
  if (movesPosition_) {
    const IRSource distance = DriverValues({DriverValue::WindowX, DriverValue::WindowY});
    EmitAtEntry(BuildInst(IrAddFloat, position_, kWriteXY, {IRSource(position_), distance}));
  }
  if (invertsPosition_) EmitAtEntry(BuildInst(IrMovFloat, position_, SingleChannelMask(1), {-IRSource(position_)}));
  if (centersPosition_)
    EmitAtEntry(BuildInst(IrAddFloat, position_, kWriteXY, {IRSource(position_), IRSource::Float(0.5f)}));
  return position_;
}

// Chooses the way by stage. Inputs of a geometry program need a second index, as they belong to
// one of several vertices. Validity in a domain program belongs to the lane and not to the patch,
// so it goes to VertexInput before ReadPatch is asked.
IRSource ExpansionInfo::ReadInput(const ILOperand& operand) {
  if (compiler->stage() == SCStageGS) {
    if (operand.type == reg::vPrimIndex) return IRSource(cfg->LoadInput(SlotPrimitive), kSwizzleX);
    if (operand.type == reg::vInstance) return IRSource(cfg->LoadInput(SlotInstance), kSwizzleX);
    if (!operand.second) compiler->FatalError(SCFatalProgram);
    return ReadVertex(operand);
  }
  if (compiler->stage() == SCStageDS && operand.type == reg::v && !operand.second) {
    if (IsValidity(InputOf(operand.type, operand.number).usage)) return VertexInput(operand.number);
  }
  if (compiler->stage() == SCStageHS || compiler->stage() == SCStageDS) return ReadPatch(operand);
  if (operand.second) compiler->FatalError(SCFatalProgram);
  if (operand.relative != Relative::None) {
    VRegInfo* value = NewTemp();
    // Indexed inputs are read from a private copy that InputArray fills at the start. It holds
    // what is in the list at that moment, so ranges have to be declared before.
    const IRSource array(InputArray(TypeOfInput(operand.type))), element = ElementIndex(operand, 1);
    QueuePreInst(BuildInst(IrScratchLoad, value, kWriteAll, {array, element}));
    return IRSource(value);
  }
  InputOf(operand.type, operand.number);             // perhaps nobody has declared it
  if (compiler->stage() != SCStagePS) return VertexInput(operand.number);
  return WholeInput(operand.type, operand.number, [this](uint32_t place) { return ReadPixelInput(place); });
}

// The pixel's register, whose channels may have several meanings, by stream, too: `read` gives the value of one.
template <class Read>
IRSource ExpansionInfo::WholeInput(uint32_t type, int32_t number, Read read) {
  // Goes over the entries twice: first those of the same stream as the first one, whose channels
  // are simply put together, then those of other streams, between which the pixel must choose at
  // run time. A register with a single meaning costs no extra copy, and one without usable entries
  // reads as 0.
  type = TypeOfInput(type);
  constexpr uint32_t kNone = ~0u;
  uint32_t first = kNone;
  IRSource value = IRSource::Int(0);
  VRegInfo* all = nullptr;
  for (const bool ofOtherStreams : {false, true})
    for (uint32_t i = 0; i < cfg->inputs.size(); ++i) {
      // A copy and not a reference, since StreamOfPixel may add an entry to the list while this
      // loop runs.
      const StageInput input = cfg->inputs[i];
      if (input.type != type || input.number != number || !input.channels || i == first) continue;
      if (first == kNone) {
        first = i, value = read(i);
        continue;
      }
      if ((input.stream != cfg->inputs[first].stream) != ofOtherStreams) continue;
      // If the first stream has an entry with the same meaning that covers these channels, the
      // value is the same whichever stream the pixel comes from, and the choice is saved.
      const bool isKnown = std::any_of(cfg->inputs.begin(), cfg->inputs.end(), [&](const StageInput& other) {
        return other.type == type && other.number == number && other.stream == cfg->inputs[first].stream &&
               MeanTheSame(input, other) && !(input.channels & ~other.channels);
      });
      if (ofOtherStreams && isKnown) continue;
      if (!all) QueuePreInst(BuildInst(IrMovFloat, all = NewTemp(), kWriteAll, {value}));
      const IRSource own = read(i);
      const uint32_t mask = MaskOfBits(input.channels);
      if (!ofOtherStreams) {
        QueuePreInst(BuildInst(IrMovFloat, all, mask, {own}));
        continue;
      }
      VRegInfo* isOther = NewTemp();
      // The comparison gives 0 if the pixel comes from this entry's stream, and IrCndEInt then
      // takes the value just read. Otherwise the channels keep what the earlier entries put there.
      QueuePreInst(BuildInst(IrSetNEInt, isOther, kWriteX, {StreamOfPixel(), IRSource::Int(input.stream)}));
      QueuePreInst(BuildInst(IrCndEInt, all, mask, {IRSource(isOther, kSwizzleX), own, IRSource(all)}));
    }
  return all ? IRSource(all) : value;
}

// The program that copies a geometry program's vertices hands on the number of their stream.
IRSource ExpansionInfo::StreamOfPixel() {
  constexpr int32_t kBeyond = 255;                   // registers of programs
  // InputOf accepts numbers up to 255, so this is the last one it allows. Later calls find the
  // same entry again. It is flat, as a stream's number can't be interpolated.
  StageInput& input = InputOf(reg::v, kBeyond);
  input.usage = Usage::StreamId, input.index = 0, input.isFlat = true;
  IRInst* made = Interpolate(&input - cfg->inputs.begin());
  QueuePreInst(made);
  return IRSource(made->dst().reg(), kSwizzleX);
}

// Weights and values that the hardware supplies come from fixed registers; the rest is
// interpolated. The code is queued before the current instruction, and callers such as InputArray
// may take it from the queue to put it elsewhere.
IRSource ExpansionInfo::ReadPixelInput(uint32_t place) {
  const StageInput input = cfg->inputs[place];
  if (input.weights) return FixedInput(input.weights);
  switch (input.usage) {
    case Usage::Position: return FixedInput(SlotPosition);
    case Usage::SampleCoverage: return FixedInput(SlotCoverage);
    case Usage::IsFrontFace: return FixedInput(SlotFrontFace);
    case Usage::SampleIndex: return FixedInput(SlotAncillary);
    default: break;
  }
  IRInst* made = Interpolate(place);
  VRegInfo* value = made->dst().reg();
  QueuePreInst(made);
  // Without half parameters the interpolated value has 32 bits and must be narrowed, because the
  // program goes on with it as a half.
  if (input.isHalf && !compiler->limits->HasHalfParameters())
    QueuePreInst(BuildInst(IrFlt32ToFlt16, value, kWriteAll, {IRSource(value)}));
  // Constant channels of old declarations are overwritten after the interpolation. With zeros = 4
  // and ones = 8, z becomes 0 and w becomes 1.0.
  for (uint32_t c = 0; c < 4; ++c)
    if ((input.zeros | input.ones) >> c & 1)
      QueuePreInst(BuildInst(IrMovFloat, value, SingleChannelMask(c), {IRSource::Float(input.ones >> c & 1)}));
  return IRSource(value, InputSwizzle(input));
}

// The primitive's number comes in x, if it isn't the program in front that hands it on.
uint32_t ExpansionInfo::InputSwizzle(const StageInput& input) const {
  // HandOnPrimitive writes nothing but x, so under the same flag x is spread over all channels and
  // the program may read the number from any of them.
  const bool isNumber = input.usage == Usage::PrimitiveId && compiler->description()->stageFlags & SCStageFlagPrimitiveId;
  return isNumber ? kSwizzleX : kIdentitySwizzle;
}

// A vertex's own data. They are in registers when the program starts.
IRSource ExpansionInfo::VertexInput(int32_t number) {
  // The register itself remembers whether it was loaded: as soon as it has a definition, later
  // reads reuse it.
  VRegInfo* value = GetILRegister(regtype::V, number);
  if (!value->defs.empty()) return IRSource(value);
  uint32_t meanings = 0;
  bool isOfBatch = true;                             // all that it has
  for (const StageInput& input : cfg->inputs)
    if (input.number == number && input.channels) ++meanings, isOfBatch &= input.usage == Usage::InstanceId;
  auto load = [&](VRegInfo* to, uint32_t vertex) {
    for (const StageInput& input : cfg->inputs) {
      if (input.number != number || !input.channels) continue;
      // input() has two readings: the usage for numbers that IrLoadTemp finds in registers, the
      // place in cfg->inputs for data that IrLoad fetches. With several meanings each is loaded
      // whole into a temporary, and then just its own channels are copied.
      const bool isId = input.usage == Usage::VertexId || input.usage == Usage::InstanceId || IsValidity(input.usage);
      VRegInfo* own = meanings > 1 ? NewTemp() : to;
      IRInst* made = BuildInst(isId ? IrLoadTemp : IrLoad, own, kWriteAll, {});
      made->input() = isId ? uint32_t(input.usage) : &input - cfg->inputs.begin();
      made->vertex() = input.usage == Usage::InstanceId ? 0 : vertex;       // in its batch
      EmitAtEntry(made);
      if (own != to) EmitAtEntry(BuildInst(IrMovFloat, to, MaskOfBits(input.channels), {IRSource(own)}));
    }
  };
  // A batch runs the program for several vertices in turn. If there is none, or if the register
  // holds only the instance's number, which the whole batch shares, one load is enough.
  if (!batch_.turn || isOfBatch) return load(value, 0), IRSource(value);
  // The data of all the batch's vertices are loaded at the entry. The register starts with those
  // of vertex 0, and TakeInTurn replaces them for the later ones.
  for (uint32_t vertex = 0; vertex < batch_.results.size(); ++vertex) {
    VRegInfo* own = NewTemp();
    load(own, vertex);
    if (vertex) TakeInTurn(vertex, value, own, batch_.start);
    else EmitAtStart(BuildInst(IrMovFloat, value, kWriteAll, {IRSource(own)}));
  }
  return IRSource(value);
}

// Builds the instruction but doesn't emit it, so the caller decides where it stands. A flat input
// ignores the given weights. Without any, the slot follows from the declaration: three slots for
// perspective, then three for linear, each chosen by place.
IRInst* ExpansionInfo::Interpolate(uint32_t place, const IRSource* weights) {
  const StageInput& input = cfg->inputs[place];
  IRInst* made;
  if (input.isFlat) made = BuildInst(IrInterpLoadP0, NewTemp(), kWriteAll, {});
  else if (weights) made = BuildInst(IrInterpXY, NewTemp(), kWriteAll, {*weights});
  else
    made = BuildInst(IrInterpXY, NewTemp(), kWriteAll,
                     {IRSource(cfg->LoadInput(SlotWeights + 3 * input.isLinear + input.place))});
  made->input() = place;
  return made;
}

// All inputs of a type side by side, by their numbers.
VRegInfo* ExpansionInfo::InputArray(uint32_t type) {
  // Made at the first indexed read of this type and kept. The row is the register's number, so the
  // array reaches up to the highest number in use, and numbers without an entry are not stored.
  VRegInfo*& array = inputArrays_[type];
  if (array) return array;
  int32_t last = 0;
  for (const StageInput& input : cfg->inputs)
    if (input.type == type) last = std::max(last, input.number);
  array = OwnArray(last + 1);
  // Reading an input queues code for the instruction at hand, but the array is filled once for the
  // whole program. What was queued from here on is therefore moved to the entry and taken out of
  // the queue; older entries of the queue stay where they are.
  const uint32_t before = preInsts.size();
  for (int32_t number = 0; number <= last; ++number) {
    const bool isThere = std::any_of(cfg->inputs.begin(), cfg->inputs.end(), [&](const StageInput& input) {
      return input.type == type && input.number == number;
    });
    if (!isThere) continue;
    const IRSource value =
        compiler->stage() != SCStagePS
            ? VertexInput(number)
            : WholeInput(type, number, [this](uint32_t place) { return ReadPixelInput(place); });
    for (uint32_t i = before; i < preInsts.size(); ++i) EmitAtEntry(preInsts[i]);
    preInsts.Resize(before);
    // The store goes to the start and not to the entry, where VertexInput also puts the first
    // vertex of a batch into its register.
    EmitAtStart(BuildInst(IrScratchStore, array, kWriteAll, {value, IRSource::Int(number)}));
  }
  return array;
}

// Inputs somewhere else than where they were declared to be read, and what the corners of the triangle have.
bool ExpansionInfo::ExpandInterpolation() {
  const uint32_t opcode = inst.opcode;
  const bool isCorner = opcode >= IL_interp_mov_p0 && opcode <= IL_interp_mov_p2;
  if (opcode != IL_eval_snapped && opcode != IL_eval_sample_index && opcode != IL_eval_centroid && !isCorner)
    return false;
  // Copied, because src[0] is turned into a temporary further down while the original operand is
  // still needed.
  const ILOperand operand = inst.src[0];
  if (compiler->stage() != SCStagePS || !IsStageInput(operand)) compiler->FatalError(SCFatalProgram);
  PrepareILDestination(inst.dst[0], 0);
  VRegInfo* offset = isCorner || opcode == IL_eval_centroid ? nullptr : CopySource(1);
  // Source 1 is a sample's number here, not an offset. Its position is looked up in the table of
  // the internal constant buffer, and from there on both evaluations go the same way.
  if (opcode == IL_eval_sample_index) {
    const HwLimits::BufferPlace table = compiler->limits->GetSamplePositionTable();
    VRegInfo* samples = NewTemp();
    Emit(IrCbLoad, samples, kWriteXY, {IRSource(GetILRegister(regtype::cb, table.id)), IRSource::Int(table.offset)});
    offset = LoadSamplePosition(samples, offset);
  }
  // This emits at once, while WholeInput queues the copies and selections that join the results.
  // The queue is flushed further down, so each value exists before it is read.
  const auto read = [&](uint32_t place) {
    const StageInput input = cfg->inputs[place];
    IRInst* made;
    if (isCorner) {
      made = BuildInst(IrInterpLoadP0, NewTemp(), kWriteAll, {});
      // Corner 0, 1 or 2 follows from the opcode, so the three opcodes must be numbered in that
      // order.
      made->input() = place, made->vertex() = opcode - IL_interp_mov_p0;
    } else {
      const IRSource weights =
          offset ? WeightsAt(input, IRSource(offset))
                 : IRSource(cfg->LoadInput(SlotWeights + 3 * input.isLinear + StageInput::Centroid));
      made = Interpolate(place, &weights);
    }
    EmitInst(made);
    if (input.isHalf && !compiler->limits->HasHalfParameters())
      Emit(IrFlt32ToFlt16, made->dst().reg(), kWriteAll, {IRSource(made->dst().reg())});
    return IRSource(made->dst().reg(), InputSwizzle(input));
  };
  IRSource value;
  if (operand.relative == Relative::None) {
    InputOf(operand.type, operand.number);           // perhaps nobody has declared it
    value = WholeInput(operand.type, operand.number, read);
  } else {                                           // all are evaluated there
    // A chain of comparisons picks the input, as in StoreIndexedOutput. It begins with 0, which is
    // what an index without an input gives. The numbers are collected first, since one register
    // may have several entries.
    const IRSource index = ElementIndex(operand, 1);
    VRegInfo *chosen = NewTemp(), *isOther = NewTemp();
    QueuePreInst(BuildInst(IrMovFloat, chosen, kWriteAll, {IRSource::Int(0)}));
    Vector<int32_t> numbers(cfg->arena);
    for (const StageInput& input : cfg->inputs)
      if (input.type == TypeOfInput(operand.type) && numbers.IndexOf(input.number) < 0) numbers.PushBack(input.number);
    for (int32_t number : numbers) {
      const IRSource own = WholeInput(operand.type, number, read);
      QueuePreInst(BuildInst(IrSetNEInt, isOther, kWriteX, {index, IRSource::Int(number)}));
      QueuePreInst(BuildInst(IrCndEInt, chosen, kWriteAll, {IRSource(isOther, kSwizzleX), own, IRSource(chosen)}));
    }
    value = IRSource(chosen);
  }
  // WholeInput may give a literal or a swizzled value. Copied into a temporary it can replace the
  // operand, and ExpandSourceOperand applies the swizzle, negation and so on as for any register.
  VRegInfo* whole = NewTemp();
  QueuePreInst(BuildInst(IrMovFloat, whole, kWriteAll, {value}));
  inst.src[0].BecomeTemporary(whole->regNum);        // its swizzle and modifiers remain
  const IRSource modified = ExpandSourceOperand(0);
  FlushQueuedInsts(false);
  WriteResult(modified);
  return FlushQueuedInsts(true), true;
}

// They change evenly over the picture, or what they come from in perspective does.
IRSource ExpansionInfo::WeightsAt(const StageInput& input, const IRSource& offset) {
  // Moves the weights from the pixel's centre to the offset by their slopes in x and y. With 0.25
  // at the centre, slopes of 0.125 and 0.0625 and an offset of (0.5, -0.5) the result is 0.25 +
  // 0.0625 - 0.03125 = 0.28125.
  const IRSource center(cfg->LoadInput(input.isLinear ? SlotWeights + 4 : SlotPullModel));
  const uint32_t mask = input.isLinear ? kWriteXY : kWriteXYZ;
  VRegInfo *weights = NewTemp(), *slope = NewTemp();
  Emit(IrDsx, slope, mask, {center});
  Emit(IrMulAddIEEE, weights, mask, {IRSource(slope), offset[0], center});
  Emit(IrDsy, slope, mask, {center});
  Emit(IrMulAddIEEE, weights, mask, {IRSource(slope), offset[1], IRSource(weights)});
  if (input.isLinear) return IRSource(weights);
  // In perspective x and y change evenly only before the division by z, so it comes after the
  // move. The reciprocal must replace z before the multiplication reads it: 0.28125 with z = 0.5
  // gives 0.5625.
  Emit(IrRecipIEEE, weights, kWriteZ, {IRSource(weights, kSwizzleZ)});
  Emit(IrMulIEEE, weights, kWriteXY, {IRSource(weights), IRSource(weights, kSwizzleZ)});
  return IRSource(weights);
}

// ---- The end

IRInst* ExpansionInfo::Export(ExportTo to, uint32_t number, VRegInfo* value, uint32_t written) {
  // An export has no destination register; its mask tells which channels go out. What number means
  // depends on the kind: the place in cfg->outputs for ring, parameter, colour and memory, the
  // place among the positions for Position, the vertex for the results of a batch.
  IRInst* made = BuildInst(IrExportFloat, nullptr, 0, {IRSource(value)});
  made->SetDstMask(MaskOfBits(written));
  made->exportKind() = uint32_t(to), made->exported() = number;
  return made;
}

void ExpansionInfo::ExportOutputs() {
  // Everything from here on goes to the exit block, which lanes that returned early reach as well.
  curBlock = cfg->exitBlock;
  HideMarkedPatch();
  const uint32_t stage = compiler->stage();
  const HwLimits* limits = compiler->limits;
  // Others on the same hardware stage reject triangles, and export their results themselves.
  const bool rejects = limits->SupportsMergedStages() && compiler->description()->RejectsTriangles(),
             feedsGeometry = (limits->IsExportVertexStage() || limits->IsExportDomainStage()) && !rejects;
  const bool hasPrimitive = !rejects || stage == SCStageDS;        // vertices of a group belong to several
  // Comes before the exports, because it may add an output that they have to send along.
  if (hasPrimitive && !feedsGeometry && !compiler->copied) HandOnPrimitive();
  if (stage == SCStageGS) FinishGeometry();
  else if (feedsGeometry) ExportToRing();
  else if (compiler->limits->IsLocalVertexStage()) ExportToLocalMemory();
  else if (stage == SCStageVS || stage == SCStageDS) ExportVertex();
  if (compiler->stage() == SCStagePS) {
    if (ordered_.endsWithProgram) {
      OpenFence(FenceMemory);           // lanes may have returned from inside
      // The turn is given up only behind the fence, so that the program's own accesses to memory
      // stand before those of the lanes that come next.
      EmitInst(Export(ExportTo::Turn, 0, ordered_.left, 1));
    }
    ExportPixel();
  }
}

// Pixel programs can't ask for the primitive's number. They find it behind the other outputs.
void ExpansionInfo::HandOnPrimitive() {
  // Only the last stage before the pixels hands the number on: a domain program, or a vertex
  // program that feeds neither local memory nor another program.
  const bool isLast = compiler->stage() == SCStageDS ||
                      (compiler->stage() == SCStageVS && !compiler->limits->IsLocalVertexStage() &&
                       !compiler->limits->IsTransformStage());
  if (!isLast || !(compiler->description()->stageFlags & SCStageFlagPrimitiveId)) return;
  // The first free number behind the program's own outputs: with o0 and o3 it is 4. written is set
  // by hand, because the value doesn't pass through OutputRegister and would otherwise not be
  // exported.
  int32_t next = 0;
  for (const StageOutput& output : cfg->outputs)
    if (output.type == reg::o) next = std::max(next, output.number + 1);
  StageOutput& output = OutputOf(reg::o, next);
  constexpr uint32_t kPatch = 18;
  const uint32_t slot = compiler->stage() == SCStageDS ? kPatch : uint32_t(Usage::PrimitiveId);
  output.usage = Usage::PrimitiveId, output.written = 1;
  Emit(IrMovFloat, output.value, kWriteX, {IRSource(cfg->LoadInput(slot), kSwizzleX)});
}

// A stage behind reads them by the numbers of their registers.
void ExpansionInfo::ExportToRing() {
  for (uint32_t i = 0; i < cfg->outputs.size(); ++i)
    if (cfg->outputs[i].written) EmitInst(Export(ExportTo::Ring, i, cfg->outputs[i].value, cfg->outputs[i].written));
}

// A copy program also has outputs of streams that aren't drawn.
bool ExpansionInfo::IsDrawn(const StageOutput& output) const {
  // Nothing written means nothing drawn. Callers also rely on this when they look for the lowest
  // bit of written, which must not be 0 there.
  return output.written && (!compiler->copied || compiler->copied->IsDrawn(output.number));
}

// Without one it is the view's middle; where some patches must not be seen, it is nowhere.
VRegInfo* ExpansionInfo::Position() {
  VRegInfo* position = NewTemp();
  const bool hasOwn = std::any_of(cfg->outputs.begin(), cfg->outputs.end(), [this](const StageOutput& output) {
    return output.usage == Usage::Position && IsDrawn(output);
  });
  const IRSource middle = IRSource::Literal(IRLiteral::Float, 0, 0, 0, 0x3F800000);
  // The default goes in first and the written channels over it. A program that writes only x and y
  // gets z = 0 and w = 1.
  Emit(IrMovFloat, position, kWriteAll, {mayBeSkipped_ && !hasOwn ? IRSource::Int(kNowhere) : middle});
  for (const StageOutput& output : cfg->outputs) {
    if (output.usage != Usage::Position || !IsDrawn(output)) continue;
    for (uint32_t c = 0; c < 4; ++c)
      if (output.written >> c & 1) Emit(IrMovFloat, position, SingleChannelMask(c), {IRSource(output.value)});
  }
  return position;
}

// The outputs that a pixel program may read. Position, point size and edge flag have their own way
// out; layer, viewport and distances go both ways.
bool ExpansionInfo::IsParameter(const StageOutput& output) const {
  return output.usage != Usage::Position && output.usage != Usage::PointSize && output.type != reg::oEdgeFlag &&
         IsDrawn(output);
}

// Two outputs that are halves share a parameter. The client tells which, by the mapping of the pixel program's inputs;
// otherwise they pair up as they come.
void ExpansionInfo::PairHalves(Vector<uint8_t>& isDone) {
  constexpr uint32_t kMostPairs = 32, kLowOfBoth = 0x01000504;
  const SCShaderDescription* stage = compiler->description();
  if (!compiler->limits->HasHalfParameters() || compiler->IsSwitchOn(Switch::NoInputOutputPacking)) return;
  auto isFree = [&](uint32_t i) { return !isDone[i] && cfg->outputs[i].isHalf; };
  auto pair = [&](uint32_t low, uint32_t high, uint32_t names) {
    // The number of outputs stands for a missing partner. The export is then named after the one
    // that exists, and the other half is filled with 0, as are channels that just one of the two
    // has.
    const uint32_t none = cfg->outputs.size(), own = low != none ? low : high;
    auto written = [&](uint32_t i) { return i != none ? cfg->outputs[i].written : 0; };
    auto value = [&](uint32_t i, uint32_t c) {
      return written(i) >> c & 1 ? IRSource(cfg->outputs[i].value) : IRSource::Int(0);
    };
    VRegInfo* both = NewTemp();
    for (uint32_t c = 0; c < 4; ++c)                     // channels that only one of them has
      if ((written(low) | written(high)) >> c & 1)
        Emit(IrPerm, both, SingleChannelMask(c), {value(low, c), value(high, c), IRSource::Int(kLowOfBoth)});
    IRInst* made = Export(ExportTo::Parameter, own, both, written(low) | written(high));
    made->exportPair() = names | ExportIsPair;
    EmitInst(made);
    // Marked so that ExportVertex doesn't export them a second time on their own.
    for (uint32_t i : {low, high})
      if (i != none) isDone[i] = true;
  };
  if (!stage->pairedOutputCount) {
    // Each half pairs with the next free one of the same usage; the inner loop ends as soon as low
    // is taken. Indices 1 and 2 are named 0x20001. A half that is left over goes out alone.
    for (uint32_t low = 0; low < cfg->outputs.size(); ++low)
      for (uint32_t high = low + 1; high < cfg->outputs.size() && isFree(low); ++high)
        if (isFree(high) && cfg->outputs[high].usage == cfg->outputs[low].usage)
          pair(low, high, cfg->outputs[low].index | cfg->outputs[high].index << 16);
    return;
  }
  if (stage->pairedOutputCount > kMostPairs || !stage->pairedOutputs) compiler->FatalError(SCFatalProgram);
  for (uint32_t k = 0; k < stage->pairedOutputCount; ++k) {
    // The first word has the usage in bits 0 to 7 and the low index from bit 8 on; the second has
    // the pair's mark in bit 2 and the high index from bit 3 on. With 0x305 and 0x24 usage 5 pairs
    // the indices 3 and 4.
    const uint32_t first = stage->pairedOutputs.ptr[2 * k], second = stage->pairedOutputs.ptr[2 * k + 1];
    constexpr uint32_t kIsPair = 4;
    if (!(second & kIsPair)) continue;
    auto find = [&](uint32_t index) {
      uint32_t i = 0;
      while (i < cfg->outputs.size() &&
             !(isFree(i) && uint32_t(cfg->outputs[i].usage) == (first & 255) && cfg->outputs[i].index == index))
        ++i;
      return i;
    };
    const uint32_t lowIndex = first >> 8 & 255, highIndex = second >> 3 & 255, low = find(lowIndex), high = find(highIndex);
    // One half is enough: the pixel program reads the shared parameter by its mapping, so the
    // layout must hold even if the other output was never written.
    if (low != cfg->outputs.size() || high != cfg->outputs.size()) pair(low, high, lowIndex | highIndex << 16);
  }
}

void ExpansionInfo::ExportVertex() {
  // The results of a batch go back to the caller. With a batch that is all, and a transform stage
  // gives just its position; neither exports parameters.
  for (uint32_t i = 0; i < batch_.results.size(); ++i) EmitInst(Export(ExportTo::Caller, i, batch_.results[i], 15));
  if (batch_.turn) return;
  VRegInfo* position = Position();
  if (compiler->limits->IsTransformStage()) return EmitInst(Export(ExportTo::Caller, 0, position, 15));
  VRegInfo *misc = NewTemp(), *viewport = nullptr;
  uint32_t miscWritten = 0;
  bool hasLayer = false;
  for (const StageOutput& output : cfg->outputs) {
    if (!IsDrawn(output)) continue;
    // These outputs are single values, but may be written to any channel. The lowest written one
    // counts: written = 6 gives y.
    const IRSource first = IRSource(output.value)[__builtin_ctz(output.written)];
    auto put = [&](uint32_t c) { Emit(IrMovFloat, misc, SingleChannelMask(c), {first}), miscWritten |= 1 << c; };
    // The edge flag is told by its type, because UsageOfType knows no usage for it and calls it
    // generic. In misc x is the point size, y the edge flag, z the layer, and w the viewport or
    // the object's number.
    if (output.type == reg::oEdgeFlag) put(1);
    else if (output.usage == Usage::PointSize) put(0);
    else if (output.usage == Usage::TargetIndex) put(2), hasLayer = true;
    else if (output.usage == Usage::ViewportIndex && !compiler->limits->UsesPackedMiscExport()) put(3);
    else if (output.usage == Usage::ObjectId && compiler->limits->ExportsObjectIds()) put(3);
    else if (output.usage == Usage::ObjectId) continue;
    else if (output.usage == Usage::ViewportIndex) Emit(IrMovFloat, viewport = NewTemp(), kWriteX, {first});
  }
  if (viewport) {                                    // it shares a channel with the layer: bits 16 to 19
    const IRSource shared(misc, kSwizzleZ), number(viewport, kSwizzleX);
    // With the switch a viewport beyond 15 becomes 0. The comparison is unsigned, so negative
    // numbers are beyond as well. Without the switch, and with a layer, the mask below cuts the
    // number instead: 17 becomes 1.
    if (compiler->IsSwitchOn(Switch::ViewportIndexZero)) {
      VRegInfo* isBeyond = NewTemp();
      Emit(IrSetGEUint, isBeyond, kWriteX, {number, IRSource::Int(16)});
      Emit(IrCndEInt, viewport, kWriteX, {IRSource(isBeyond, kSwizzleX), number, IRSource::Int(0)});
    }
    Emit(IrLshlInt, viewport, kWriteX, {number, IRSource::Int(16)});
    // Viewport 3 and layer 5 give 5 | 0x30000 = 0x30005. Without a layer nothing has been written
    // to z, so the old value must not be mixed in.
    if (hasLayer) {
      Emit(IrAndInt, misc, kWriteZ, {shared, IRSource::Int(~0xF0000u)});
      Emit(IrAndInt, viewport, kWriteX, {number, IRSource::Int(0xF0000)});
      Emit(IrOrInt, misc, kWriteZ, {shared, number});
    } else {
      Emit(IrMovFloat, misc, kWriteZ, {number});
    }
    miscWritten |= 4;
  }
  EmitInst(Export(ExportTo::Position, 0, position, 15));
  if (miscWritten) EmitInst(Export(ExportTo::Position, kMiscPosition, misc, miscWritten));
  ExportDistances(kMiscPosition + (miscWritten != 0));             // without gaps
  // Pixel programs may read what the hardware has taken, too: distances, layer and viewport.
  Vector<uint8_t> isDone(cfg->arena);
  // Starts with what is no parameter marked as done, so PairHalves and the loop behind it pass
  // over those.
  isDone.Resize(cfg->outputs.size());
  for (uint32_t i = 0; i < cfg->outputs.size(); ++i) isDone[i] = !IsParameter(cfg->outputs[i]);
  // Colours are whole: opaque, and without highlights.
  for (StageOutput& output : cfg->outputs) {
    const bool isPrimary = output.type == reg::vPriColor;
    if (!(isPrimary || output.type == reg::vSecColor) || !IsParameter(output)) continue;
    // Before the pairing, as the exports take their channels from written. If vPriColor has
    // written = 7, only w is missing and becomes 1.0; in vSecColor it becomes 0.
    const uint32_t missing = ~output.written & 15;
    if (missing) Emit(IrMovFloat, output.value, MaskOfBits(missing), {IRSource::Float(isPrimary)});
    output.written = 15;
  }
  PairHalves(isDone);
  for (uint32_t i = 0; i < cfg->outputs.size(); ++i)
    if (!isDone[i]) EmitInst(Export(ExportTo::Parameter, i, cfg->outputs[i].value, cfg->outputs[i].written));
  // What the client wants to have in memory
  const SCShaderDescription* stage = compiler->description();
  if (!(stage->stageFlags & SCStageFlagStreamOut)) return;
  const uint32_t count = stage->streamOutDeclCount;
  if (count > std::size(stage->streamOutDecls)) compiler->FatalError(SCFatalProgram);
  for (uint32_t i = 0; i < cfg->outputs.size(); ++i) {
    const StageOutput& output = cfg->outputs[i];
    const SCVertexCopy* copied = compiler->copied;
    if (copied && output.number >= int32_t(SCVertexCopy::kCommon)) continue;
    // In a copy program the outputs of several streams stand behind one another, kRegisters to
    // each, so the remainder is the register that the client's declarations speak of.
    const uint32_t stream = copied ? copied->StreamOf(output.number) : 0,
                   number = copied ? output.number % SCVertexCopy::kRegisters : output.number;
    // Several declarations may take parts of one register: masks of 1 and 12 make one export of
    // 13. IsAgain keeps a register with several meanings from going out twice.
    uint32_t wanted = 0;
    for (const SCStreamOutDecl* d = stage->streamOutDecls; d < stage->streamOutDecls + count; ++d)
      if (d->stream == stream && d->outputIndex == number) wanted |= d->componentMask & 15;
    if (output.type == reg::o && wanted && !IsAgain(output)) EmitInst(Export(ExportTo::Memory, i, output.value, wanted));
  }
}

// What the program doesn't write cuts nothing off.
void ExpansionInfo::ExportDistances(uint32_t number) {
  Vector<PlaneDistances>& all = cfg->distances;
  for (const StageOutput& output : cfg->outputs) {
    if (!(output.clips | output.culls) || !IsDrawn(output)) continue;
    // Entries that share a temporary are joined, since clip and cull distances may lie in one
    // register. There is room for two such registers; a third is an error.
    PlaneDistances* own = std::find_if(all.begin(), all.end(), [&](const PlaneDistances& d) { return d.value == output.value; });
    if (own == all.end()) {
      if (all.size() == 2) compiler->FatalError(SCFatalProgram);
      all.PushBack({output.value, 0, 0, 0});
      own = &all.back();
    }
    own->clips |= output.clips, own->culls |= output.culls, own->written |= output.written;
  }
  for (const PlaneDistances& own : all) {
    VRegInfo* value = own.value;
    // Declared but unwritten channels get harmless values in a new temporary, as the program's own
    // is also exported as a parameter. With clips 3, culls 4 and written 1, x is the program's, y
    // is 1 and z is 0. The written channels go in last, so they win.
    if ((own.clips | own.culls) & ~own.written) {
      Emit(IrMovFloat, value = NewTemp(), kWriteAll, {IRSource::Float(1)});
      Emit(IrMovFloat, value, MaskOfBits(own.culls & ~own.clips), {IRSource::Int(0)});
      Emit(IrMovFloat, value, MaskOfBits(own.written), {IRSource(own.value)});
    }
    EmitInst(Export(ExportTo::Position, number++, value, own.clips | own.culls));
  }
}

void ExpansionInfo::ExportPixel() {
  // Depth, stencil and coverage share one export: x, y and z of this temporary. depthWritten
  // collects which of them the program has really given.
  VRegInfo* depth = NewTemp();
  uint32_t depthWritten = 0;
  for (const StageOutput& output : cfg->outputs) {
    if (!output.written) continue;
    const IRSource value = IRSource(output.value)[__builtin_ctz(output.written)];
    auto put = [&](uint32_t c) { Emit(IrMovFloat, depth, SingleChannelMask(c), {value}), depthWritten |= 1 << c; };
    switch (output.type) {
      case reg::oDepth: put(0); break;
      case reg::oDepthLE: case reg::oDepthGE: {
        // The program has promised on which side of the triangle it lies: so it does.
        put(0);
        const IRSource own(cfg->LoadInput(SlotPosition), kSwizzleZ);
        // oDepthLE may not lie behind the triangle's own depth nor oDepthGE before it. With
        // oDepthLE, a written 0.7 on a triangle at 0.5 becomes 0.5.
        if (!compiler->IsSwitchOn(Switch::IgnoreConservativeDepth))
          Emit(output.type == reg::oDepthLE ? IrMinDx10 : IrMaxDx10, depth, kWriteX, {IRSource(depth, kSwizzleX), own});
        break;
      }
      case reg::oStencil: {
        // x is what the test compares, y the operation's value: bits 8 to 15.
        const IRSource own(output.value), stencil(depth, kSwizzleY);
        constexpr uint32_t kY = 2;
        const uint32_t mask = SingleChannelMask(1);
        // Without y there is only the value to compare, and it goes out as it is. With both, x = 3
        // and y = 1 give 1 << 8 | 3 = 0x103.
        if (!(output.written & kY)) { put(1); break; }
        Emit(IrLshlInt, depth, mask, {own[1], IRSource::Int(8)});
        if (output.written & 1) Emit(IrOrInt, depth, mask, {stencil, own[0]});
        depthWritten |= kY;
        break;
      }
      case reg::oMask: put(2); break;
    }
  }
  IRInst* first = depthWritten ? Export(ExportTo::Depth, 0, depth, depthWritten) : nullptr;
  Vector<IRInst*> colors(cfg->arena);
  // The outer loop sorts the colours by target, because cfg->outputs lists them in the order in
  // which they were first named.
  for (uint32_t number = 0; number < 8; ++number)
    for (uint32_t i = 0; i < cfg->outputs.size(); ++i) {
      // A client that has settled the formats also knows which targets there are.
      if (compiler->IsSwitchOn(Switch::UnpatchableExports) && !compiler->description()->interpolantUsed[number]) continue;
      const StageOutput& output = cfg->outputs[i];
      if ((output.type == reg::o || output.type == reg::oC) && output.number == int32_t(number) && output.written)
        colors.PushBack(Export(ExportTo::Color, i, output.value, output.written));
    }
  // One export must come first, whatever its kind: depth if there is any, otherwise the lowest
  // colour, which then leaves the list so as not to go out twice.
  if (!first && !colors.empty()) first = colors[0], colors.RemoveAt(0);
  if (!first) {                                      // the hardware waits for one, which tells what pixels are left
    Emit(IrMovFloat, depth, kWriteAll, {IRSource::Int(0)});
    first = Export(ExportTo::Nowhere, 0, depth, 1);
  }
  // Only the first export carries the living lanes, as the source behind its value. Whatever is
  // put in front of it later must take that source over, or discarded pixels would be kept.
  if (cfg->liveLanes) first->AppendSrcOperand(cfg->liveLanes), first->SetSrcSwizzle(2, kSwizzleX);
  EmitInst(first);
  for (IRInst* color : colors) EmitInst(color);
}

}  // namespace sc
