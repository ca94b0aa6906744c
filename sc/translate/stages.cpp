// What vertex and pixel programs take from the hardware, and what they hand on.
//
//     vertex    v0 … v3   numbers of vertex and instance       pixel    v0 …   weights, position, … as far as needed
//               v4 …      the vertex's data, four for each              s…     M0: where the triangle's parameters lie
//
// Before a vertex program begins, the client's own code fetches the data. Positions, parameters, colours and depths
// are exported in the program's last block.
#include <algorithm>
#include <utility>

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/oldir/images.h"
#include "sc/oldir/ircfg.h"
#include "sc/target/live_ins.h"
#include "sc/translate/translator.h"

namespace sc {

// Translates what programs read from the hardware and what they export, and fills in the record
// that tells the client about both. DescribeStage comes first, since it pairs inputs and sizes
// ring items that later steps rely on; FinishStage comes last, when all inputs in use are known.
// In between, inputs are made on demand in the entry block and kept, so that repeated reads share
// one register. Pixel inputs pass through PixelValue, Attribute and Interpolate; Export sends each
// output to a hardware target, a ring, a buffer or a message.
constexpr uint32_t kMostParameters = 32;

// Others on the same hardware stage reject triangles, and export their results themselves.
static bool FeedsGeometry(const SCShaderInfo* info) {
  // True for vertex and domain programs whose results a separate geometry program reads.
  // DescribeStage then sizes their ring items, and FinishStage makes no parameter export for them.
  return (info->IsExportVertexShader() || info->IsExportDomainShader()) && !info->UsesMergedStage();
}

static bool StoresOutside(IRInst* inst) {
  // Private views don't count, as their stores needn't be seen outside the program. Of the
  // accesses to global data share, those that only read are left out.
  return (inst->opInfo->isUavStore() && !IsPrivateUav(inst)) || (inst->opInfo->isGds() && !inst->opInfo->isGdsRead());
}

// ---- Inputs

void IRTranslator::DescribeStage() {
  if (compiler->shaderInfo->UsesParamSlots() || compiler->shaderInfo->UsesMergedStage())
    interface->NeedTable(SCElementKind::InternalGlobalTable);
  if (compiler->shaderInfo->UsesMergedStage() && compiler->description()->mergedEnable) {
    interface->Need(SCElementKind::IndexBufferFirst, 0, 1);
    interface->Need(SCElementKind::IndexBufferLog2Size, 0, 1);
    if (compiler->description()->word(3698)) interface->Need(SCElementKind::IndexBufferBase, 0, 2);
  }
  if (compiler->stage() == SCStagePS) {
    SCShaderInfoPS* info = static_cast<SCShaderInfoPS*>(compiler->shaderInfo);
    // Must come before the first call of Attribute, which numbers the parameters and names both
    // halves of a pair at once.
    PairInputs();
    info->interpolationMask = 0;
    // The program may have lost what it was written with.
    for (IRInst* inst : ir->accesses) {
      // Accesses that were removed since may still be in the list; they must not make the program
      // run for whole quads or hidden pixels.
      if (!inst->IsValid() || !inst->block) continue;
      info->needsWholeQuads |= inst->ReadsNeighbours();
      info->execOnHierFail |= StoresOutside(inst);         // hidden pixels store, too
    }
    info->earlyDepthStencil = ir->testsDepthFirst;
    return;
  }
  if (compiler->stage() == SCStageHS) return DescribeHull();
  SCShaderInfoVS* info = static_cast<SCShaderInfoVS*>(compiler->shaderInfo);
  info->rasterStream = compiler->limits->GetDrawnStreams();
  if (info->IsLocalVertexShader()) {
    // Computed with a sign, so that no registers at all give -1.
    info->maxExportIndex = int32_t(ir->hull.pointRegisters) - 1;
    info->lsStride = ir->PointBytes();
  }
  if (FeedsGeometry(info)) {
    for (const StageOutput& output : ir->outputs)
      if (output.written) info->maxExportIndex = std::max(info->maxExportIndex, output.number);
    // A highest index of 2 means three registers and 12 dwords, or 13 if they are spread in local
    // memory. OwnVerticesOnChip multiplies the lane's number by this size.
    info->esGsRingItemSize = SpreadItem(4 * info->maxExportIndex + 4, compiler->limits->TakesVerticesOnChip());
  }
  const bool readsOffChip = compiler->stage() == SCStageDS && compiler->limits->GetStageModeBits();
  if (compiler->stage() == SCStageGS || FeedsGeometry(info) || readsOffChip)
    interface->NeedTable(SCElementKind::InternalGlobalTable);
  if (compiler->stage() == SCStageGS) {
    // StreamRing reads stride and place of each stream from this buffer.
    if (compiler->description()->stageFlags & SCStageFlagGsRingDescriptors)
      NeedClientBuffer(compiler->description()->word(52));
    if (compiler->limits->KeepsRingsOnChip()) interface->Need(SCElementKind::LdsEsGsSize, 0, 1);
    return DescribeGeometry();
  }
  if (info->HasStreamOut() && !info->GetBatchSize()) interface->NeedTable(SCElementKind::StreamOutBuffer);
  // A copy program gets its data from the geometry program's ring, so it needs that or the size
  // which lies before it in local memory, and no client code that fetches vertices.
  if (compiler->copied)
    return compiler->limits->KeepsRingsOnChip() ? interface->Need(SCElementKind::LdsEsGsSize, 0, 1)
                                                : interface->NeedTable(SCElementKind::InternalGlobalTable);
  // The client's code may also have the last word on the numbers of vertex and instance: it leaves them where they were.
  const bool takesNumbers = info->IsLocalVertexShader() && compiler->IsSwitchOn(Switch::IdsFromFetchShader);
  for (const IRInst* inst : ir->entryBlock->insts) {
    // Only the entry block is searched, so reads of inputs count only if they lie there.
    const bool isNumber = inst->opcode() == IrLoadTemp && !(inst->resultFlags & IrResultUserData) &&
                          (inst->input() == uint32_t(Usage::VertexId) || inst->input() == uint32_t(Usage::InstanceId));
    info->fetchesNumbers |= takesNumbers && isNumber;
    info->usesFetchShader |= inst->opcode() == IrLoad || info->fetchesNumbers;
  }
  if (!info->usesFetchShader) {                          // nobody tells a called program the vertices' numbers either
    for (const IRInst* inst : ir->entryBlock->insts)
      if (info->GetBatchSize() && inst->opcode() == IrLoadTemp && !(inst->resultFlags & IrResultUserData))
        compiler->FatalError(SCFatalProgram);
    return;
  }
  // Needed together: the client's code that fetches, and the table of buffers it fetches from.
  interface->NeedTable(SCElementKind::FetchShader);
  interface->NeedTable(SCElementKind::VertexBuffer);
}

// A pixel program's registers get their numbers only in FinishStage, so the one given here is a
// stand-by; other stages know theirs now. The marker tells later steps what the input is. Each
// call makes a new input, so callers who want to share one have to keep it.
SCInst* IRTranslator::VectorInput(uint32_t reg, uint32_t dwords, uint32_t markerKind, uint32_t markerValue) {
  SCInst* input =
      Build(compiler, compiler->stage() == SCStagePS ? op::INPUT_REGISTER : op::INPUT_VALUE,
            Register{kind::Vgpr, int32_t(4 * dwords), int32_t(reg)}, Set(&SCInstInternalOp0::markerKind, markerKind),
            Set(&SCInstInternalOp0::markerValue, markerValue));
  cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(input);
  return input;
}

void IRTranslator::VertexInput(IRInst* inst) {
  if (compiler->copied) return CopyVertex(inst);
  // The data begins at the next multiple of four behind the hardware's own registers: 4 for 4 of
  // them, 8 for 5.
  const uint32_t first = (compiler->targetInfo->GetInputVgprCount() + 3) & ~3u;
  const sc::StageInput& input = ir->inputs[inst->input()];
  SCShaderInfo* info = compiler->shaderInfo;
  uint32_t& number = attributeOf_.At(inst->input());
  // Zero means not yet numbered, so numbers begin with 1. The second attribute then lies at first
  // + 4, and a later read of it finds the same number and adds no second entry to the record.
  if (!number) {
    info->AddVertexInput(uint32_t(Usage::Generic), input.index, first + 4 * info->inputCount, 3, 15, false);
    number = info->inputCount;
  }
  // Vertices of a batch get registers of their own when gaps are closed.
  SetResults(inst, VectorInput(first + 4 * (number - 1), 4, SCInstInternalOp0::Fetched, inst->vertex())->GetDst());
}

// Numbers of the vertex, or what the hardware knows of a pixel.
void IRTranslator::StageInput(IRInst* inst) {
  const uint32_t slot = inst->input();
  // The stage is asked as well, because the same slot numbers mean other things elsewhere.
  if (compiler->stage() == SCStagePS && (slot == SlotOrdering || slot == SlotOverlaps)) {
    static_cast<SCShaderInfoPS*>(compiler->shaderInfo)->popsFlag = true;
    SCInst* value = HardwareInput(slot == SlotOrdering ? HwOrdering : HwOverlaps);
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, value->GetDst());
    return;
  }
  if (slot == SlotPatchOffChip) {
    constexpr uint32_t kOffChip = 1 << 23;
    // The result is bit 23 where it lies, not moved down: programs get 0 or 1 << 23 and may only
    // compare it with zero.
    SCInst* isFar = Build(compiler, op::S_AND_B32, ScalarTemp(), HardwareInput(HwStreamOutInfo), kOffChip);
    cfg->GetMainEntryBlock()->InsertAfter(HardwareInput(HwStreamOutInfo), isFar);
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, isFar->GetDst());
    return;
  }
  constexpr uint32_t kPatchOfVertex = 18;
  // The slot that has the primitive's number differs between stages, and so does the one to look
  // for here.
  const uint32_t primitive = compiler->stage() == SCStageVS   ? uint32_t(Usage::PrimitiveId)
                             : compiler->stage() == SCStageDS ? kPatchOfVertex
                                                              : 0;
  compiler->shaderInfo->auxFlag1 |= compiler->stage() != SCStagePS && slot == primitive;
  if (slot == uint32_t(Usage::VertexValid) || slot == uint32_t(Usage::PrimitiveValid)) return Validity(inst);
  // The other stages find their values where the target says, and may have several packed into one
  // register.
  if (compiler->stage() != SCStagePS && compiler->stage() != SCStageVS) {
    SCOperand* value = GeometryInput(slot);
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, value);
    return;
  }
  if (compiler->stage() != SCStagePS) {
    constexpr uint32_t kPrimitive = 0, kVertex = 3, kInGroup = 4, kInstance = 6;
    // Translates the slot into the index by which the target knows it. Anything that isn't one of
    // the first three is taken for the instance.
    const uint32_t index = slot == uint32_t(Usage::VertexId)      ? kVertex
                           : slot == uint32_t(Usage::PrimitiveId) ? kPrimitive
                           : slot == kInGroup                     ? kInGroup
                                                                  : kInstance;
    const SCTargetInfo::Place place = compiler->targetInfo->LocateSystemValue(index);
    static_cast<SCShaderInfoVS*>(compiler->shaderInfo)->vsFlagA |= index == kVertex;
    // Of a batch, the numbers of all vertices come first.
    const int32_t batch = compiler->shaderInfo->GetBatchSize(), reg = place.reg + int32_t(inst->vertex());
    SCInst* id = VectorInput(index == kInstance ? std::max(reg, batch) : reg, 1, 0, 0);
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, id->GetDst());
    return;
  }
  if (slot == SlotLiveLanes) {
    // This is a mask with a bit for each lane, not a value for each, so its whole size is handed
    // on with it.
    SCInst* lanes = cfg->known.fromHardware[HwLiveLanes] = Build(compiler, op::INPUT_VALUE, MaskTemp());
    cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(lanes);
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, lanes->GetDst(), 0, lanes->GetDst()->size);
  } else if (slot == SlotPosition) {
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, PixelValue(slot + c, 1));
  } else {
    // The pull model has three values, weights have two, everything else one.
    SCOperand* value = PixelValue(slot, slot == SlotPullModel ? 3 : slot >= SlotWeights ? 2 : 1);
    // Weights come in two groups of three, and the last of each is for the centroid, with the
    // center's right before it. The choice between them is made only if the program still reads
    // that center.
    const bool isCentroid = slot == SlotWeights + 2 || slot == SlotWeights + 5;
    const IRInst* center = isCentroid ? ir->inputLoads[slot - 1] : nullptr;
    if (center && center->IsValid()) value = CentroidOrCenter(value, PixelValue(slot - 1, 2));
    SetResults(inst, value);
  }
}

// Waves of the last family that run two programs know how many lanes have a vertex, and how many a primitive. Elsewhere
// only lanes that have both run.
void IRTranslator::Validity(IRInst* inst) {
  // The result is all ones or zero in each lane, as programs expect of a condition. It is computed
  // in the entry block, whatever block is current.
  const bool isCounted = compiler->targetInfo->GetHalf() == SCTargetInfo::Half::First || compiler->shaderInfo->UsesMergedStage();
  SCBlock* const current = std::exchange(block, cfg->GetMainEntryBlock());
  SCOperand* value;
  if (isCounted) {
    // The field is 8 bits wide, from bit 8 on for primitives and from bit 0 on for vertices. With
    // a count of 5, lanes 0 to 4 get all ones.
    const uint32_t field = 8 << 16 | (inst->input() == uint32_t(Usage::PrimitiveValid) ? 8 : 0);
    SCInst* count = Emit(op::S_BFE_U32, ScalarTemp(), HardwareInput(HwMergedWaveInfo), field);
    SCInst* has = Emit(op::V_CMP_U32, MaskTemp(), Emit(op::LANE_ID, VectorTemp()), count, CondLess);
    value = Emit(op::V_CNDMASK_B32, VectorTemp(), 0, ~0u, has)->GetDst();
  } else {
    value = Emit(op::V_MOV_B32, VectorTemp(), ~0u)->GetDst();
  }
  block = current;
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, value);
}

// Which stream a vertex belongs to. Nobody tells programs that write none to memory: there is one.
void IRTranslator::StreamId(IRInst* inst) {
  // Only a vertex or domain stage that streams out, or copies several streams, has to ask the
  // hardware: two bits from bit 24 on. All others know the answer now, the drawn stream for a copy
  // program and 0 elsewhere.
  const SCVertexCopy* copied = compiler->copied;
  const bool isTold = compiler->shaderInfo->HasStreamOut() || (copied && copied->hasSeveral());
  const bool isKnown = !isTold || !compiler->shaderInfo->IsVertexOrDomainStage();
  SCInst* stream = isKnown ? Emit(op::S_MOV_B32, ScalarTemp(), copied ? copied->drawn : 0)
                           : Emit(op::S_BFE_U32, ScalarTemp(), HardwareInput(HwStreamOutInfo), 0x20018);
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, stream->GetDst());
}

// When a program reads both and all samples are covered, the hardware delivers the center alone: bit 31 of M0's word.
SCOperand* IRTranslator::CentroidOrCenter(SCOperand* centroid, SCOperand* center) {
  // The shift spreads bit 31 over the whole word, and two such words make a mask for all lanes. It
  // takes the word that M0 is loaded from, not M0 itself. Where the bit is set, the center is
  // chosen.
  SCInst* covered = Emit(op::S_ASHR_I32, ScalarTemp(), Parameters()->GetSrc(0), 31);
  SCInst* lanes = Emit(op::MERGE, MaskTemp(), covered, covered);
  SCInst* weights[2];
  for (uint32_t i : {0, 1})
    weights[i] = Emit(op::V_CNDMASK_B32, VectorTemp(), Part(centroid, 4 * i, 4), Part(center, 4 * i, 4), lanes);
  return Emit(op::MERGE, VectorTemp(2), weights[0], weights[1])->GetDst();
}

// Its register is known when all are.
SCOperand* IRTranslator::PixelValue(uint32_t slot, uint32_t dwords) {
  // The first caller settles the width, so all callers of a slot must ask for the same one.
  // Register 0 holds the place until FinishStage writes the real number.
  if (!slots_[slot]) slots_[slot] = VectorInput(0, dwords, SCInstInternalOp0::PixelInput, slot);
  return slots_[slot]->GetDst();
}

// ---- Interpolation

// The first word behind the user data is for M0.
SCInst* IRTranslator::Parameters() {
  // The word and its move into M0 are made together in the entry block, the move behind the word.
  // Callers get the move, so that they depend on M0 being set.
  SCInst*& word = cfg->known.fromHardware[HwParameters];
  if (!word) {
    SCBlock* entry = cfg->GetMainEntryBlock();
    word = Build(compiler, op::INPUT_REGISTER, Register{kind::Sgpr, 4, 0});
    entry->InsertAfterPhisAndMarkers(word);
    parameters_ = Build(compiler, op::S_MOV_B32, Register{kind::M0Temp}, word);
    parameters_->flags |= SCFlagSetUp;
    entry->InsertAfter(word, parameters_);
  }
  return parameters_;
}

// Two inputs that are halves share a parameter: each with the next one that is interpolated, too.
void IRTranslator::PairInputs() {
  if (!compiler->limits->HasHalfParameters() || compiler->IsSwitchOn(Switch::NoInputOutputPacking)) return;
  // Only inputs that are interpolated in the usual way may share, and only the first of those that
  // are one parameter. One that has a partner is out, which also ends the inner loop.
  auto mayShare = [this](uint32_t i) {
    const sc::StageInput& input = ir->inputs[i];
    return input.isHalf && !input.isFlat && !input.isCustom && !input.weights && !pairs_.At(i) && ParameterOf(i) == i;
  };
  if (ir->geometry.stream >= 0) return;                  // names then depend on the stream
  // Each takes the next one of its usage: of three halves, 0 and 1 become a pair and 2 stays
  // alone. Partners are stored plus one, since zero means none.
  for (uint32_t low = 0; low < ir->inputs.size(); ++low)
    for (uint32_t high = low + 1; high < ir->inputs.size() && mayShare(low); ++high)
      if (mayShare(high) && ir->inputs[low].usage == ir->inputs[high].usage)
        pairs_.At(low) = high + 1, pairs_.At(high) = low + 1;
}

// Inputs that only differ in the way they are read are one parameter: the first one's.
uint32_t IRTranslator::ParameterOf(uint32_t place) const {
  const sc::StageInput& own = ir->inputs[place];
  uint32_t first = 0;
  // Flat or not makes no difference here, nor does the place where an input is taken. The search
  // ends at the input itself at the latest.
  auto isSame = [&own](const sc::StageInput& input) {
    return input.usage == own.usage && input.index == own.index && input.isHalf == own.isHalf &&
           input.isCustom == own.isCustom && input.weights == own.weights;
  };
  while (!isSame(ir->inputs[first])) ++first;
  return first;
}

SCInst* IRTranslator::Attribute(uint32_t place, uint32_t channel) {
  // Read before the place is replaced by that of the shared parameter, because another reader of
  // it may not be flat.
  const bool isFlat = ir->inputs[place].isFlat;
  place = ParameterOf(place);
  const uint32_t pair = pairs_.At(place);
  // Both halves go by the lower one's place, so that they get one number and one entry.
  if (pair) place = std::min(place, pair - 1);
  const sc::StageInput& input = ir->inputs[place];
  SCShaderInfoPS* info = static_cast<SCShaderInfoPS*>(compiler->shaderInfo);
  if (input.usage == Usage::PrimitiveCoordinates) {      // it gets its number when all others have theirs
    SCInst*& attribute = attributes_.At(4 * place + channel);
    if (attribute) return attribute;
    attribute = Build(compiler, op::INPUT_REGISTER, Register{kind::Attribute, 4, int32_t(channel)},
                      Set(&SCInstInternalOp0::markerKind, SCInstInternalOp0::MadeByChip),
                      Set(&SCInstInternalOp0::markerValue, channel));
    cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(attribute);
    return attribute;
  }
  uint32_t& number = attributeOf_.At(place);
  if (!number) {
    number = info->inputCount + 1;
    // The entry's name has both indices, the partner's in the upper half: 3 and 5 make 0x50003.
    const uint32_t high = pair ? ir->inputs[pairs_[place] - 1].index << 16 : 0;
    info->AddPixelInput(number - 1, uint32_t(input.usage), input.index | high, isFlat, input.isCustom, 0, 0,
                        input.isHalf && compiler->limits->HasHalfParameters(), pair,
                        ParameterSlot(input.usage, input.index));
    info->maxInputIndex = number - 1;
    info->auxFlag1 |= input.usage == Usage::PrimitiveId;
  }
  // Collects over all reads: a channel counts if anybody reads it, and the parameter stays flat
  // only while all its readers are.
  info->inputs[number - 1].mask |= 1u << channel;
  info->inputs[number - 1].flat &= isFlat;
  // Only the place of those in memory is an attribute. Most chips have one place for all.
  const bool inMemory = info->UsesParamSlots(), isShared = inMemory && !compiler->targetInfo->HasParameterRegion();
  // With parameters in registers each channel is an attribute: channel 1 of the third input is 4 ·
  // 2 + 1 = 9. In memory an input needs one at most, and without regions all inputs share
  // attribute 0. The key below follows the same cases.
  const int32_t reg = isShared ? 0 : 4 * (number - 1) + (inMemory ? 0 : channel);
  SCInst*& attribute = attributes_.At(isShared ? 0 : 4 * place + (inMemory ? 0 : channel));
  if (!attribute) {
    attribute = Build(compiler, op::INPUT_REGISTER, Register{kind::Attribute, 4, reg},
                      Set(&SCInstInternalOp0::markerKind, SCInstInternalOp0::Attribute),
                      Set(&SCInstInternalOp0::markerValue, 4 * input.index + channel));
    cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(attribute);
  }
  return attribute;
}

// Parameters in memory are interpolated by plain arithmetic on what LoadParameter gets for each
// corner. Otherwise the hardware does it in two steps, one for each weight. Primitive coordinates
// come from the hardware in any case.
void IRTranslator::Interpolate(IRInst* inst) {
  constexpr uint32_t kVertices[3] = {2, 0, 1};           // as the hardware numbers them
  const bool isMade = ir->inputs[inst->input()].usage == Usage::PrimitiveCoordinates;
  if (compiler->shaderInfo->UsesParamSlots() && !isMade) {
    const bool isCorner = inst->opcode() == IrInterpLoadP0;
    SCInst* corners[3];
    // A program that asks for one corner needs one load only; interpolation needs all three.
    for (uint32_t i = 0; i < (isCorner ? 1 : 3); ++i)
      corners[i] = LoadParameter(inst, kVertices[isCorner ? inst->vertex() : i]);
    const uint32_t first = FirstUsedChannel(inst->GetDstMask());
    for (uint32_t c = first; c < 4; ++c) {
      if (!inst->WritesChannel(c)) continue;
      // LoadParameter begins with the first channel in use: if y and w are read, w lies 4 · (3 -
      // 1) = 8 bytes into the result.
      const uint32_t at = 4 * (c - first);
      if (isCorner) {
        SetResult(inst, c, corners[0]->GetDst(), at);
        continue;
      }
      SCOperand* sum = corners[0]->GetDst();
      uint32_t place = at;
      // Adds to the first corner each weight times the difference between another corner and the
      // first. Corners 1, 3 and 5 with weights 0.5 and 0.25 give 1 + 1 + 1 = 3.
      for (uint32_t i : {1, 2}) {
        SCInst* slope = Emit(op::V_SUB_F32, VectorTemp(), Part(corners[i], at, 4), Part(corners[0], at, 4));
        SCInst* step = New(op::V_MAD_F32, inst);
        build::Add(step, VectorTemp());
        build::Add(step, slope);
        SetSource(step, 1, inst, 1, i - 1);
        build::Add(step, Part(sum, place, 4));
        // From now on the sum is a register of its own and no longer a part of the loaded corner,
        // so the place within it becomes 0.
        sum = Place(step)->GetDst(), place = 0;
      }
      SetResult(inst, c, sum);
    }
    return;
  }
  const bool isHalf = ir->inputs[inst->input()].isHalf && compiler->limits->HasHalfParameters();
  const uint32_t place = ParameterOf(inst->input()), pair = pairs_.At(place);
  // A partner that comes earlier holds the lower half, so this input is the upper one.
  const bool isUpper = pair && pair - 1 < place,
             fromCorner = isHalf && compiler->description()->stageFlags & SCStageFlagHalvesFromCorner;
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst *attribute = Attribute(inst->input(), c), *made;
    if (inst->opcode() == IrInterpLoadP0) {
      made = New(op::V_INTERP_MOV_F32, inst);
      build::Add(made, attribute);
      build::Add(made, kVertices[inst->vertex()]);
      build::Add(made, Parameters());
      // A corner's value is moved as a whole dword with both halves in it. The one that belongs to
      // this input is cut out, from bit 16 or bit 0 on.
      if (pair) {
        build::Add(made, VectorTemp());
        made = Build(compiler, op::V_BFE_U32, VectorTemp(), Place(made), isUpper ? 16 : 0, 16);
        SetResult(inst, c, Place(made)->GetDst());
        continue;
      }
    } else {
      // In this mode the first step takes the value of the first corner as an operand of its own,
      // so it must be fetched beforehand.
      SCInst* corner = fromCorner ? Emit(op::V_INTERP_MOV_F32, VectorTemp(), attribute, kVertices[0], Parameters()) : nullptr;
      SCInst* first = New(!isHalf ? op::V_INTERP_P1_F32 : corner ? op::V_INTERP_P1V_F16 : op::V_INTERP_P1_F16, inst);
      build::Add(first, VectorTemp());
      build::Add(first, attribute);
      SetSource(first, 1, inst, 1, 0);
      if (corner) build::Add(first, corner);
      build::Add(first, Parameters());
      first->As<SCInstVectorInterp>()->upperAttribute = isUpper;
      Place(first);
      // The second step adds the other weight to the first step's result. The 16-bit form wants
      // that result before M0, the 32-bit form behind it.
      made = New(isHalf ? op::V_INTERP_P2_F16 : op::V_INTERP_P2_F32, inst);
      build::Add(made, attribute);
      SetSource(made, 1, inst, 1, 1);
      build::Add(made, isHalf ? first : Parameters());
      build::Add(made, isHalf ? Parameters() : first);
      made->As<SCInstVectorInterp>()->upperAttribute = isUpper;
    }
    NewResult(made, inst, c);
    Place(made);
  }
}

constexpr uint32_t kLiveSource = 2;  // says which pixels are there

SCOperand* IRTranslator::LiveLanes(const IRInst* inst) {
  const uint32_t channel = FirstUsedChannel(inst->GetDstMask());         // those that nobody uses read nothing
  uint32_t known;                                                        // when all pixels are discarded, say
  // A constant is the same in all lanes, and the comparison with zero turns it into a full or an
  // empty mask.
  if (GetMovedLiteral(inst, kLiveSource, &known, channel))
    return Emit(op::V_CMP_U32, MaskTemp(), 0, known, CondNotEqual)->GetDst();
  const SCSource live = ResultOf(FindDefinition(inst, kLiveSource, channel));
  // Already a mask for the lanes, so no comparison is needed.
  if (live.opnd->kind == kind::MaskTemp) return live.opnd;
  return Emit(op::V_CMP_U32, MaskTemp(), 0, Part(live), CondNotEqual)->GetDst();
}

// Whether these are the lanes that the wave began with.
bool IRTranslator::HasAllPixels(const IRInst* inst) const {
  // Otherwise the value is followed back through moves. Only if it ends at an input as the program
  // got it has nothing been taken away; a value without one definition counts as changed.
  if (!ir->killsPixels) return true;
  Definition live = FindDefinition(inst, kLiveSource, FirstUsedChannel(inst->GetDstMask()));
  while (live.inst && live.inst->opInfo->isMove()) live = FindDefinition(live.inst, 1, live.channel);
  return live.inst && live.inst->opcode() == IrLoadTemp;
}

// ---- Exports

void IRTranslator::Export(IRInst* inst) {
  // Exports that go to memory or are messages are done by others and end here. What remains
  // becomes an export instruction for position, depth, colour or parameter.
  const ExportTo to = ExportTo(inst->exportKind());
  const uint32_t number = inst->exported();
  if (to == ExportTo::Memory) return StreamOut(inst);
  if (to == ExportTo::Ring) return StoreToRing(inst);
  if (to == ExportTo::Caller) return ReturnPosition(inst);
  if (to == ExportTo::Factor) return StoreFactor(inst);
  // A number other than zero begins the wave's turn, and zero ends it.
  if (to == ExportTo::Turn) return number ? AwaitTurn() : EndTurn();
  if (to == ExportTo::OffChip) return AccessOffChip(inst, op::BUFFER_STORE_DWORDX4);
  if (to == ExportTo::Message) return SendMessage(inst->message(), number);
  const bool inMemory = to == ExportTo::Parameter && compiler->shaderInfo->UsesParamSlots();
  const uint32_t slot = inMemory ? ParameterSlot(ir->outputs[number].usage, ir->outputs[number].index) : 0;
  if (inMemory && !compiler->shaderInfo->UsesMergedStage()) {     // that one stores what is left
    const StageOutput& output = ir->outputs[number];
    SCShaderInfoVS* info = static_cast<SCShaderInfoVS*>(compiler->shaderInfo);
    // Places are given in the order in which parameters are met, and the slot follows from the
    // name. StoreParameter takes the one or the other, depending on whether the hardware has
    // regions.
    const uint32_t place = info->paramExportCount++;
    info->AddInterfaceEntry(place, uint32_t(output.usage), output.index, output.written, false, false, slot);
    return StoreParameter(inst, place, slot);
  }
  SCInst* made = New(op::EXPORT, inst);
  SCInstExport* exported = made->As<SCInstExport>();
  uint32_t mask = 0;
  for (uint32_t c = 0; c < 4; ++c) {
    // An export to nowhere has no channels, even if the instruction names some; unused ones get a
    // zero as operand.
    exported->channels[c] = to != ExportTo::Nowhere && inst->WritesChannel(c);
    mask |= uint32_t(exported->channels[c]) << c;
    if (exported->channels[c]) SetSource(made, c, inst, 1, c);
    else made->SetSrcImm(c, 0);
  }
  // Only the exports that tell which pixels are there have a second source. The mask is added if
  // pixels may have been discarded, or if the program runs for whole quads and so has lanes that
  // aren't pixels of the triangle.
  if (inst->srcCount > 1) {
    SCShaderInfoPS* info = static_cast<SCShaderInfoPS*>(compiler->shaderInfo);
    info->killUsed = !HasAllPixels(inst);
    if (info->killUsed || info->needsWholeQuads) build::Add(made, LiveLanes(inst));
  }
  Register target = {kind::PositionTarget, 16, int32_t(number)};
  // An export to nowhere still needs a target, and takes the depth's without any channel.
  if (to == ExportTo::Depth || to == ExportTo::Nowhere) {
    target = {kind::DepthTarget, 16, 0};
  } else if (to != ExportTo::Position) {
    const StageOutput& output = ir->outputs[number];
    exported->src16 = output.isHalf;
    exported->numericKind = output.numericKind;
    target.kind = to == ExportTo::Color ? kind::ColorTarget : kind::ParamTarget;
    if (to == ExportTo::Color) {
      SCShaderInfoPS* info = static_cast<SCShaderInfoPS*>(compiler->shaderInfo);
      if (compiler->IsSwitchOn(Switch::UnpatchableExports))
        exported->format = std::min(compiler->description()->exportFormats[output.number], 9u);
      // Colours are numbered without gaps and the record keeps where each belongs: outputs 0 and 3
      // go to targets 0 and 1, and the mask is 1 + 8 = 9.
      target.number = info->colorCount;
      info->colorTarget[info->colorCount++] = output.number;
      info->colorExportMask |= 1u << output.number;
      info->dualRegisterFlag |= output.isHalf;           // their conversions take more room
    } else {
      SCShaderInfoVS* info = static_cast<SCShaderInfoVS*>(compiler->shaderInfo);
      // Checked before the number is taken, so the last one is kMostParameters - 1.
      if (info->paramExportCount == kMostParameters) compiler->FatalError(SCFatalProgram);
      target.number = info->paramExportCount++;
      const bool isHalf = output.isHalf && compiler->limits->HasHalfParameters();
      if (isHalf) exported->src16 = 0;                   // nothing converts them
      // If the flag is set, the rest of the word is the name of both halves and replaces the
      // output's own index.
      const uint32_t pair = inst->exportPair();
      info->AddInterfaceEntry(target.number, uint32_t(output.usage), pair ? pair & ~ExportIsPair : output.index, mask, isHalf,
                              pair, slot);
      info->maxExportIndex = target.number;
    }
  }
  build::Add(made, target);
  Place(made);
}

// The hardware numbers the waves that write the same pixels, and counts those that are done: in one of two counters,
// which the mode register chooses.
//
//     the wave's word   bits 0 to 9 its number · 16 to 25 that of the last wave which it overlaps · 28 the counter
//                       31 whether it overlaps any
//
// Numbers start again, so all are compared as distances from the wave's own.
void IRTranslator::AwaitTurn() {
  constexpr uint32_t kField = 10 << 16, kForever = 0xFFFF;
  SCInst* word = HardwareInput(HwOrdering);
  // Bit 28 is 0 or 1, and the mode field wants 1 or 2, hence the addition. It must be set before
  // the wait, which looks at the counter chosen here.
  SCInst* counter = Emit(op::S_ADD_I32, ScalarTemp(), Emit(op::S_BFE_U32, ScalarTemp(), word, 28 | 1 << 16), 1);
  Emit(op::S_SETREG_B32, Register{kind::HwRegister, 4, int32_t(compiler->targetInfo->GetModeRegisterId())},
       compiler->targetInfo->EncodeModeField(2, 24), counter);
  SCInst *own = Emit(op::S_BFE_U32, ScalarTemp(), word, kField),
         *last = Emit(op::S_BFE_U32, ScalarTemp(), word, kField | 16);
  // The sign bit of the difference is 1 if the last wave has the higher number, which shows that
  // counting began again in between.
  SCInst* isBehind = Emit(op::S_LSHR_B32, ScalarTemp(), Emit(op::S_SUB_I32, ScalarTemp(), own, last), 31);
  SCInst* behindOwn = Emit(op::S_NOT_B32, ScalarTemp(), own);
  // Inverting the own number gives -own - 1, so all is measured from the number behind the own
  // one. Wave 5 that waits for 3 gets 3 + 0 - 6 = -3; wave 2 that waits for 1020 gets 1020 + 1 - 3
  // = 1018.
  SCInst* wanted = Emit(op::S_ADD_I32, ScalarTemp(), Emit(op::S_ADD_I32, ScalarTemp(), last, isBehind), behindOwn);
  SCInst* wait = Emit(op::S_SLEEP, ScalarTemp(), Register{kind::Scc, 4, 0}, kForever, wanted, behindOwn);
  wait->flags |= SCFlagKeep;
  Emit(op::KEEP_ALIVE, wanted);                          // it reads them again and again
  Emit(op::KEEP_ALIVE, behindOwn);
}

void IRTranslator::EndTurn() {
  // M0 must hold the word behind the user data when the message is sent, so Parameters is its
  // operand even if the program has no parameters.
  SCInst* message = Emit(op::S_SENDMSG, Register{kind::BufferState, 4, 0}, Parameters());
  message->As<SCInstScalarOppMisc>()->mode = msg::OrderedDone;
}

// Registers are numbered when all are known.
SCInst* IRTranslator::HardwareInput(uint32_t which) {
  // Made once and shared, which lets callers insert their own instructions behind it in the entry
  // block. The number 0 is filled in later.
  SCInst*& input = cfg->known.fromHardware[which];
  if (!input) {
    input = Build(compiler, op::INPUT_REGISTER, Register{kind::Sgpr, 4, 0});
    cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(input);
  }
  return input;
}

// Outputs of 16 bits, or values that have 16 bits in memory: two of those share a dword.
SCOperand* IRTranslator::HalvesForMemory(IRInst* inst, uint32_t channel, uint32_t count, bool areHalves, bool asHalves) {
  SCInst* values[4];
  for (uint32_t i = 0; i < count; ++i) {
    // If both sides have the same width the bits are moved as they are; otherwise they are
    // converted one way or the other.
    const uint32_t opcode = areHalves == asHalves ? op::V_MOV_B32 : asHalves ? op::V_CVT_F16_F32 : op::V_CVT_F32_F16;
    values[i] = Build(compiler, opcode, VectorTemp());
    SetSource(values[i], 0, inst, 1, channel + i);
    Place(values[i]);
  }
  // Packs in place: the first of two goes into the lower half, the second is shifted by 16 and
  // joined to it. Three values end in two dwords, the second with an empty upper half. A result's
  // index is never above that of the value being read, so nothing is overwritten too early.
  for (uint32_t i = 0; asHalves && i < count; ++i) {
    SCInst* own = Emit(op::V_AND_B32, VectorTemp(), 0xFFFF, values[i]);
    if (i % 2) own = Emit(op::V_OR_B32, VectorTemp(), Emit(op::V_LSHL_B32, VectorTemp(), own, 16), values[i / 2]);
    values[i / 2] = own;
  }
  const uint32_t dwords = asHalves ? (count + 1) / 2 : count;
  if (dwords == 1) return values[0]->GetDst();
  SCInst* all = Build(compiler, op::MERGE, VectorTemp(dwords));
  for (uint32_t i = 0; i < dwords; ++i) build::Add(all, values[i]);
  return Place(all)->GetDst();
}

// Each vertex has an element of its own in the client's buffers. Those for which there is no room get a place behind
// all buffers, where nothing is stored.
void IRTranslator::StreamOut(IRInst* inst) {
  const SCShaderDescription* stage = compiler->description();
  const SCVertexCopy* copied = compiler->copied;
  const uint32_t number = ir->outputs[inst->exported()].number;
  // In a copy program an output's number holds both stream and register, which are taken apart
  // here; elsewhere there is stream 0 only.
  const bool isHalf = ir->outputs[inst->exported()].isHalf;
  const uint32_t output = copied ? number % SCVertexCopy::kRegisters : number,
                 stream = copied ? copied->StreamOf(number) : 0;
  // What lies side by side in the output and in the buffer is one store.
  struct Run {
    uint32_t buffer, offset, channel, count;
    bool asHalves;                                       // in memory
  };
  Vector<Run> runs(compiler->passArena());
  for (uint32_t i = 0; i < stage->streamOutDeclCount; ++i) {
    const SCStreamOutDecl& declared = stage->streamOutDecls[i];
    if (declared.stream != stream || declared.outputIndex != output) continue;
    // Both are used below to choose a descriptor and an offset in the instruction, so a
    // declaration beyond these bounds ends the compilation.
    if (declared.buffer > 3 || declared.dwordOffset > 512) compiler->FatalError(SCFatalProgram);
    uint32_t offset = declared.dwordOffset;
    const bool asHalves = declared.flags & 0xFFFF;
    // Memory has no gaps for channels left out. With x, y and w declared from dword 4 on, x and y
    // make one run at 4, and w a second one at 6, since it isn't next to y in the output.
    for (uint32_t c = 0; c < 4; ++c) {
      if (!(declared.componentMask >> c & 1)) continue;
      const Run* last = runs.empty() ? nullptr : &runs.back();
      if (last && last->asHalves == asHalves && last->buffer == declared.buffer && last->offset + last->count == offset &&
          last->channel + last->count == c)
        ++runs.back().count;
      else runs.PushBack({declared.buffer, offset, c, 1, asHalves});
      ++offset;
    }
  }
  SCShaderInfoVS* info = static_cast<SCShaderInfoVS*>(compiler->shaderInfo);
  // Seven bits from bit 16 on tell how many lanes have room, and the lanes below that number
  // store.
  SCInst* room = Emit(op::S_BFE_U32, ScalarTemp(), HardwareInput(HwStreamOutInfo), 0x70010);
  SCInst* hasRoom = Emit(op::V_CMP_U32, MaskTemp(), Emit(op::LANE_ID, VectorTemp()), room, CondLess);
  if (copied && copied->hasSeveral()) {                  // a wave's vertices are of one stream
    SCInst* own = Emit(op::S_BFE_U32, ScalarTemp(), HardwareInput(HwStreamOutInfo), 0x20018);
    SCInst* isIt = Emit(op::V_CMP_U32, MaskTemp(), own, stream, CondEqual);
    hasRoom = Emit(op::S_AND_B64, MaskTemp(), hasRoom, isIt);
  }
  SCInst* first = Emit(op::V_MOV_B32, VectorTemp(), HardwareInput(HwStreamOutIndex));
  // The hardware adds the lane to the index. Beginning a whole wave below zero, even the last lane
  // stays outside: with 64 lanes, 0 - 64 + 63 is 0xFFFFFFFF and doesn't come round to element 0.
  SCInst* index = Emit(op::V_CNDMASK_B32, VectorTemp(), 0 - stage->waveSize, first, hasRoom);
  for (const Run& run : runs) {
    info->streamOutBufferMask[0] |= 1u << run.buffer;
    // The client's offset for the buffer counts dwords, the instruction wants bytes.
    SCInst* offset = Emit(op::S_LSHL_B32, ScalarTemp(), HardwareInput(HwStreamOutOffset + run.buffer), 2);
    const uint32_t dwords = run.asHalves ? (run.count + 1) / 2 : run.count;
    // The opcodes for one to four dwords follow each other, so a run of three takes the second
    // behind the first.
    SCInst* store = New(op::TBUFFER_STORE_FORMAT_X + dwords - 1, inst);
    store->SetSrc(0, index->GetDst());
    store->SetSrc(1, offset->GetDst());
    if (isHalf || run.asHalves) store->SetSrc(2, HalvesForMemory(inst, run.channel, run.count, isHalf, run.asHalves));
    else SetSources(store, 2, inst, 1, run.channel, run.count);
    store->SetSrc(3, interface->Load(SCElementKind::StreamOutBuffer, run.buffer, 4, block)->GetDst());
    SCInstMemBuf* access = store->As<SCInstMemBuf>();
    // Index plus lane gives the vertices of a wave successive elements.
    access->idxen = access->addTid = access->glc = access->slc = 1;
    access->rangeCheck = compiler->IsSwitchOn(Switch::RangeCheckVectorMemory);
    access->integerData = isHalf;                        // halves are widened here, whatever format the buffer has
    access->offen = 0;
    access->immOffset = 4 * run.offset;
    store->SetDstRegSized(0, kind::GlobalState, 0, 4);
    Place(store);
  }
}

// What the client must know about the outputs besides the numbers of their exports.
void IRTranslator::DescribeOutputs() {
  if (compiler->stage() == SCStagePS) {
    SCShaderInfoPS* info = static_cast<SCShaderInfoPS*>(compiler->shaderInfo);
    for (const StageOutput& output : ir->outputs) {
      if (!output.written) continue;
      const int32_t type = ILRegTypeTable::FromILType(output.type, SCStagePS);
      info->depthExport |= type == regtype::EZ || type == regtype::EZLE || type == regtype::EZGE;
      info->maskExport |= type == regtype::OMSK;
      // Both stencil values are channels of one output: the first is the test's, the second the
      // operation's.
      info->stencilTestExport |= type == regtype::EZS && output.written & 1;
      info->stencilOpExport |= type == regtype::EZS && output.written & 2;
      if (type == regtype::EZLE) info->conservativeDepth = 1;
      if (type == regtype::EZGE) info->conservativeDepth = 2;
    }
    return;
  }
  SCShaderInfoVS* info = static_cast<SCShaderInfoVS*>(compiler->shaderInfo);
  for (const StageOutput& output : ir->outputs) {
    // Of several streams only one is drawn, and what the others write must not show up in the
    // record.
    if (!output.written || (compiler->copied && !compiler->copied->IsDrawn(output.number))) continue;
    info->writesPointSize |= output.usage == Usage::PointSize;
    info->writesEdgeFlag |= ILRegTypeTable::FromILType(output.type, SCStageVS) == regtype::EF;
    info->writesRenderTargetIndex |= output.usage == Usage::TargetIndex;
    info->writesViewportIndex |= output.usage == Usage::ViewportIndex;
    info->writesObjPrimId |= output.usage == Usage::ObjectId && compiler->targetInfo->ExportsObjectIds();
  }
  for (uint32_t i = 0; i < ir->distances.size(); ++i) {
    // Each register has four distances and so four bits: channel 2 of register 1 is bit 6.
    info->clipDistanceMask |= uint32_t(ir->distances[i].clips) << 4 * i;
    info->cullDistanceMask |= uint32_t(ir->distances[i].culls) << 4 * i;
  }
  // These all travel in one export, which is needed as soon as one of them is written.
  info->usesMiscVector = info->writesPointSize || info->writesEdgeFlag || info->writesRenderTargetIndex ||
                         info->writesViewportIndex || info->writesObjPrimId;
}

// What a group that rejects triangles gets, and where it writes.
void IRTranslator::NeedGroup() {
  constexpr uint32_t kFirstBuffer = 52;
  SCBlock* entry = cfg->GetMainEntryBlock();
  // Called for their effect only: the registers must exist before they are marked below.
  HardwareInput(HwMergedWaveInfo), HardwareInput(HwRingDescriptor);
  SCInst*& constants = cfg->known.fromHardware[HwSecondHalf];
  constants = Build(compiler, op::INPUT_REGISTER, Register{kind::Sgpr, 8, 0});
  entry->InsertAfterPhisAndMarkers(constants);
  // The three buffers lie behind each other, four dwords each, and go into known places that
  // follow each other likewise.
  for (uint32_t i = 0; i < 3; ++i)
    cfg->known.fromHardware[HwGroupPositions + i] = interface->LoadGlobalDescriptor(kFirstBuffer + 4 * i, entry);
  if (compiler->shaderInfo->UsesParamSlots()) {
    HardwareInput(HwParameterRegion)->flags |= SCFlagKeep;
    cfg->known.fromHardware[HwGroupParameters] = interface->LoadGlobalDescriptor(kParameterRegion, entry);
    cfg->known.fromHardware[HwGroupParameters]->flags |= SCFlagKeep;
  }
  // Nobody reads them yet; where the client's indices lie, only the assembler.
  for (SCInst* inst : entry->insts)
    if (const SCInstInternalOp0* input = inst->opcode == op::INPUT_VALUE ? inst->As<SCInstInternalOp0>() : nullptr)
      if (input->markerKind >= IndexBufferBaseCode && input->markerKind <= IndexBufferLog2SizeCode)
        inst->flags |= SCFlagKeep;
  // Each of these is read through its pointer, so all must have been made by now.
  for (uint32_t which : std::initializer_list<uint32_t>{HwMergedWaveInfo, HwRingDescriptor, HwSecondHalf,
                                                        HwGroupPositions, HwGroupTriangles, HwGroupCounts})
    cfg->known.fromHardware[which]->flags |= SCFlagKeep;
}

// When all is translated, the hardware's inputs are known.
void IRTranslator::FinishStage() {
  // The message must be the last thing a geometry program does, so it goes into the exit block
  // after everything else.
  if (compiler->stage() == SCStageGS) {
    block = cfg->GetMainExitBlock();
    return SendMessage(msg::GeometryDone, 0);
  }
  // The first of two programs in a wave doesn't read these two registers, but has to leave them
  // untouched for the second one.
  if (compiler->targetInfo->GetHalf() == SCTargetInfo::Half::First) {
    SCInst* next = cfg->known.fromHardware[HwSecondHalf] =
        Build(compiler, op::INPUT_REGISTER, Register{kind::Sgpr, 8, 0});
    next->flags |= SCFlagKeep;
    cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(next);
  }
  const SCShaderInfo* stage = compiler->shaderInfo;
  if (stage->UsesMergedStage()) NeedGroup();
  // Their results go to another program through memory, so they have no exports to describe and
  // need no parameter.
  if (compiler->stage() == SCStageHS || FeedsGeometry(stage) ||
      stage->IsLocalVertexShader())
    return;
  if (stage->IsDispatchDrawVertexShader()) return FinishTransform();
  DescribeOutputs();
  if (compiler->stage() != SCStagePS) {
    SCShaderInfoVS* info = static_cast<SCShaderInfoVS*>(compiler->shaderInfo);
    block = cfg->GetMainExitBlock();
    if (parameterPlace_) {                               // behind all stores
      // Where each attribute has a region, the hardware hands on the places itself, and the export
      // only has to happen, with zeros. Otherwise it carries the vertex's place to the pixels.
      SCInst* place =
          compiler->targetInfo->HasParameterRegion() ? Emit(op::V_MOV_B32, VectorTemp(), 0) : parameterPlace_;
      SCInst* made = Emit(op::EXPORT, Register{kind::ParamTarget, 16, 0}, place, place, place, place);
      for (uint8_t& channel : made->As<SCInstExport>()->channels) channel = 1;
      return;
    }
    // The hardware waits for one, unless the record says that there is none. With parameters in memory it can't say so.
    if (info->paramExportCount || (compiler->IsSwitchOn(Switch::NoDummyExports) && !info->UsesParamSlots())) return;
    // The direct route gives it a value.
    constexpr uint32_t kOne = 0x3F800000;
    const bool isDirect = ir->flags & IRCFG::Variables;
    // The direct route exports four ones; other programs export a parameter with all channels off,
    // which only satisfies the hardware. Either way it is counted as one.
    const uint32_t value = isDirect ? kOne : 0;
    SCInst* made = Emit(op::EXPORT, Register{kind::ParamTarget, 16, 0}, value, value, value, value);
    for (uint8_t& channel : made->As<SCInstExport>()->channels) channel = isDirect;
    info->paramExportCount = 1;
    return;
  }
  SCShaderInfoPS* info = static_cast<SCShaderInfoPS*>(compiler->shaderInfo);
  // Slots that were never read have no input. The first four are the position's channels, and
  // those from SlotWeights on set the bit of their kind of weights.
  for (uint32_t slot = 0; slot < 15; ++slot) {
    if (!slots_[slot]) continue;
    if (slot < 4) info->positionMask |= 1u << slot;
    if (slot >= SlotWeights) info->interpolationMask |= 1u << (slot - SlotWeights);
  }
  info->lineStipple = slots_[SlotLineStipple], info->sampleCoverage = slots_[SlotCoverage];
  info->frontFace = slots_[SlotFrontFace], info->ancillary = slots_[SlotAncillary];
  // What differs by sample makes the program run for each of them.
  info->sampleInterpolation = info->interpolationMask & 0x9;
  info->sampleIndexRate = info->ancillary && ir->readsSampleIndex;
  for (const sc::StageInput& input : ir->inputs) {
    // Matters only if some channel of the position is read. The center needs no setting; if
    // several inputs ask for another place, the last one decides.
    if (!info->positionMask || input.usage != Usage::Position || input.place == sc::StageInput::Center) continue;
    info->positionAtSample = input.place == sc::StageInput::Sample;
    info->posFloatLocation = info->positionAtSample ? 2 : 1;
  }
  int32_t registers[15];
  // Registers follow from the masks and flags set above, so this has to come last. The numbers
  // then replace the zeros that PixelValue put in.
  info->AssignInputSlots(registers);
  for (uint32_t slot = 0; slot < 15; ++slot)
    if (slots_[slot]) slots_[slot]->GetDst()->reg = registers[slot];
}

}  // namespace sc
