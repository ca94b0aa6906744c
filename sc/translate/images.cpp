// Images: samples, gathers, loads, stores, atomics and sizes; and buffers whose descriptor has a format.
//
// An image instruction takes all that says where in one vector, in this order:
//
//     texel offsets · bias · compare value · gradients · coordinates · level
#include <iterator>

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/oldir/images.h"
#include "sc/translate/translator.h"

namespace sc {

namespace {

struct ImageForm {
  uint16_t opcode, flags;
  bool separate;             // bias, level and compare value are sources of their own
};
// Each line of images.def gives four rows: by number and by register, each once with packed and
// once with separate sources. The plain rows count as separate too if they have Offset without
// Gather.
constexpr ImageForm kImageForms[] = {
#define IL_IMAGE(name, flags, byNumber, byRegister, separate, separateByRegister)              \
  {byNumber, flags, ((flags) & (Offset | Gather)) == Offset}, {separate, flags, true},        \
  {byRegister, flags, ((flags) & (Offset | Gather)) == Offset}, {separateByRegister, flags, true},
#include "sc/oldir/images.def"
#undef IL_IMAGE
};

// Gives null for an opcode without a row. ImageRead uses the result unchecked, so it may be called
// only for opcodes in the table.
const ImageForm* FormOf(uint32_t opcode) {
  for (const ImageForm& form : kImageForms)
    if (form.opcode == opcode) return &form;
  return nullptr;
}

uint32_t CoordinateCount(uint32_t dimension) {     // layers and faces are coordinates, too
  switch (dimension) {
    case Dim1D: case DimBuffer: return 1;
    case Dim2D: case Dim2DMsaa: case Dim1DArray: return 2;
    case Dim3D: case DimCube: case Dim2DArray: case Dim2DMsaaArray: case DimCubeArray: return 3;
  }
  return 4;
}

}  // namespace

// A list of dwords that becomes one source.
class IRTranslator::AddressVector {
 public:
  // The MERGE is built here but placed only in Finish. Instructions that compute a part can thus
  // be placed between two calls of Add and still stand before the MERGE that reads them.
  AddressVector(IRTranslator* translator, const IRInst* inst)
      : t_(translator), inst_(inst), merge_(Build(translator->compiler, op::MERGE)) {}
  void Add(uint32_t i, uint32_t c) { t_->SetSource(merge_, count_++, inst_, i, c); }
  void Add(SCOperand* operand) { merge_->SetSrc(count_++, operand); }
  void Add(uint32_t value) { merge_->SetSrcImm(count_++, value); }
  SCOperand* Finish() {
    // The size of the destination is the number of parts, which is known only now. Nothing may be
    // added after this.
    build::Add(merge_, VectorTemp(count_));
    return t_->Place(merge_)->GetDst();
  }

 private:
  IRTranslator* t_;
  const IRInst* inst_;
  SCInst* merge_;
  uint32_t count_ = 0;
};

// ---- Descriptors

uint32_t IRTranslator::DescriptorDwords(uint32_t dimension) const {
  // Four dwords need all three: a plain 1D or 2D image, a client that asks for short descriptors
  // and a target that has them. Otherwise it is eight.
  const bool isFlat = dimension == Dim1D || dimension == Dim2D,
             isWanted = compiler->description()->stageFlags & SCStageFlagShortImages;
  return isFlat && isWanted && compiler->targetInfo->HasShortImageDescriptors() ? 4 : 8;
}

// Source i is a row of a table, which ConstantLoad has loaded, or a register with the row's number, or the descriptor.
void IRTranslator::SetDescriptor(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, SCElementKind kind,
                                 uint32_t dwords) {
  const uint32_t flag = kind == SCElementKind::Sampler ? IrResultSamplerDescriptor : IrResultDescriptor;
  IRInst* definition = WriterOf(inst, i);
  SCOperand* descriptor;
  if (definition && definition->opcode() == IrCbLoad && definition->GetParm(1) &&
      definition->GetParm(1)->dst().regNum() >= kResourceTable) {
    // DescriptorLoad binds the channels of a row to places within one operand. Taking the operand
    // without the place gives the whole descriptor, whichever half the row stands for.
    descriptor = ResultOf({definition, 0}).opnd;
  } else if (inst->resultFlags & flag) {
    descriptor = DescriptorValue(inst, i, dwords);
  } else {
    const uint32_t range = kind == SCElementKind::Sampler ? inst->sampler[4]
                           : inst->opInfo->isBufferFetch() ? inst->fetchedBuffer()
                                                           : inst->image();
    const uint32_t stride = inst->opcode() == IrLdSrvStructBufferEKExt ? 4 * inst->memStride() : 0;
    descriptor = interface->LoadIndexed(kind, range, NumberIn(inst, i), dwords, block, stride)->GetDst();
  }
  // The descriptor found may be shorter than the one asked for: if 8 dwords are wanted and 16
  // bytes are there, the source covers 16 bytes and not 32.
  made->SetSrcFull(k, descriptor, 0, std::min<uint32_t>(4 * dwords, descriptor->size));
}

// From one or two sources with four dwords each.
SCOperand* IRTranslator::DescriptorValue(const IRInst* inst, uint32_t i, uint32_t dwords) {
  SCInst* whole = Build(compiler, op::MERGE);
  // Dword 5, for example, is channel 1 of source i + 1.
  for (uint32_t d = 0; d < dwords; ++d) build::Add(whole, ScalarSource(inst, i + d / 4, d % 4));
  build::Add(whole, ScalarTemp(dwords));
  return Place(whole)->GetDst();
}

// Questions read no more than a field of a descriptor, but the client must have bound it.
void IRTranslator::MarkAsked(const IRInst* load, SCElementKind kind) {
  uint32_t id = 0;
  // Without a literal number the question may concern any resource or UAV, so all of them are
  // marked. Samplers are not marked here.
  const bool isOne = HasNumber(load) && load->GetSrcLiteral(2, 0, &id);
  uint32_t(&resources)[8] = compiler->shaderInfo->reads.resources;
  if (kind == SCElementKind::Uav && isOne) compiler->shaderInfo->MarkUavUse(id, false);
  else if (kind == SCElementKind::Uav) MarkAllUavs(false);
  else if (kind == SCElementKind::Resource && !isOne) std::fill(std::begin(resources), std::end(resources), ~0u);
  else if (kind == SCElementKind::Resource && id < 256) SCShaderInfo::Reads::Mark(resources, id);
}

// Returns false if the table holds no descriptors, and has then bound nothing. Otherwise the four
// channels of the row become places in a descriptor in scalar registers, and nothing is copied.
bool IRTranslator::DescriptorLoad(IRInst* inst) {
  const int32_t table = inst->GetParm(1)->dst().regNum();
  uint32_t id = 0;
  if (table >= kDescriptorHalves) {
    const SCElementKind kind = KindOfHalf(table);
    MarkAsked(inst, kind);
    // Tables from kDescriptorHalves on come in pairs, one for each half. The sixth of them, at
    // distance 5, is the upper half of a UAV: 5 / 2 is 2 and 5 % 2 is 1.
    const uint32_t dwords = kind == SCElementKind::Sampler ? 4 : 8, half = (table - kDescriptorHalves) % 2;
    SCInst* whole = HasNumber(inst) && kind == SCElementKind::Resource && inst->GetSrcLiteral(2, 0, &id)
                        ? LoadResource(id, dwords)
                        : interface->LoadIndexed(kind, RangeOf(inst), NumberIn(inst, 2), dwords, block);
    // A descriptor of 16 bytes passes for half 0, as 16 > 0, and fails for half 1, where its
    // channels would begin behind its end.
    if (whole->GetDst()->size <= 16 * half) compiler->FatalError(SCFatalProgram);  // a buffer's has one half
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, whole->GetDst(), 16 * half + 4 * c);
    return true;
  }
  if (table != kResourceTable && table != kSamplerTable) return false;
  // Rows of these two tables must have a literal number. Those chosen by a register come by the
  // halves above.
  if (!inst->GetSrcLiteral(2, 0, &id)) compiler->FatalError(SCFatalProgram);
  SCInst* descriptor =
      table == kSamplerTable ? interface->Load(SCElementKind::Sampler, id, 4, block)
                              : LoadResource(id, ResourceDwords(id));
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, descriptor->GetDst(), 4 * c);
  return true;
}

// ---- Reads

SCElementKind IRTranslator::KindOfHalf(int32_t table) {
  constexpr SCElementKind kKinds[] = {SCElementKind::Resource, SCElementKind::Sampler, SCElementKind::Uav};
  return kKinds[(table - kDescriptorHalves) / 2 % 3];
}

// A status may follow the result: Projection finds it in the last dword.
void IRTranslator::ImageResult(SCInstImage* image, const IRInst* inst) {
  // The image returns only the channels asked for, without gaps. If x and z are written, two
  // dwords come, and z is found at byte 4. HasStatus looks at the image, so callers set imageFlags
  // before they come here.
  uint32_t count = 0, place[4] = {};
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) image->channels[c] = 1, place[c] = 4 * count++;
  // Even if no channel is wanted one is read, so that the destination is not empty.
  if (!count) image->channels[0] = count = 1;
  build::Add(image, VectorTemp(count + HasStatus(image)));
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, image->GetDst(), place[c]);
}

// For the client. What registers choose may be any resource and any sampler.
void IRTranslator::MarkReads(const IRInst* inst, uint32_t flags) {
  constexpr auto mark = SCShaderInfo::Reads::Mark;
  SCShaderInfo::Reads& reads = compiler->shaderInfo->reads;
  const OpcodeInfo* info = inst->opInfo;
  const uint32_t id = info->isBufferFetch() ? inst->fetchedBuffer() : inst->image();
  const bool isSampled = info->isTexture() && !(flags & Load);
  if (info->isFetchExt() || info->isExtTextureOp()) {
    std::fill(std::begin(reads.resources), std::end(reads.resources), ~0u);
    constexpr uint32_t kSamplerSlots = 2;
    // A register may choose any sampler the client has room for: all 32 bits are set if its table
    // has 32 slots, else the lower 16.
    if (isSampled) reads.samplers |= compiler->description()->tableSlots[kSamplerSlots] == 32 ? ~0u : 0xFFFF;
  } else if (id < 256) {
    mark(reads.resources, id);
    if (flags & Gather) mark(reads.gathered, id);
    if (isSampled) mark(&reads.samplers, inst->sampler[4] % 32);
    const bool isQuestion = inst->opcode() == IrGetResource;
    if (IsCube(inst->imageDimension()) && !isQuestion && id < 32 && compiler->stage() == SCStagePS)
      mark(&static_cast<SCShaderInfoPS*>(compiler->shaderInfo)->dx9TexCubeMask, id);
  }
  // What follows is a tally for opcodes that ask for it. The bounds check is repeated because
  // reads through registers get here with ids that were not checked above.
  if (!info->recordsResourceUse() || id >= 256) return;
  if (!(flags & Load)) mark(reads.kinds[inst->sampler[0] & 1], id);
  ++reads.counts[id];
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) mark(reads.channels[c], id);
}

// Four texels' values of one channel.
void IRTranslator::GatherResult(SCInstImage* image, const IRInst* inst, uint32_t flags) {
  if (flags & Packed) {           // how many dwords come: by the format
    // The first row is for the other packed gathers, the second for IMAGE_GATHER8H_PCK. Format 2
    // gives 2 dwords in the first and 4 in the second. A 0, also where the second row has no
    // entry, means that the format cannot be gathered this way.
    constexpr uint8_t kDwords[2][8] = {{0, 1, 2, 2, 4, 4, 4, 4}, {0, 2, 4, 4}};
    const uint32_t count = kDwords[image->opcode == op::IMAGE_GATHER8H_PCK][inst->packedFormat() & 7];
    if (!count) compiler->FatalError(SCFatalProgram);
    for (uint32_t c = 0; c < count; ++c) image->channels[c] = 1;
  } else {
    image->channels[inst->gatheredChannel() & 3] = 1;
  }
  // The destination has room for four dwords whatever the format fills, since all four channels
  // are bound to it below.
  build::Add(image, VectorTemp(4 + HasStatus(image)));
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, image->GetDst(), 4 * c);
}

// A byte each.
SCOperand* IRTranslator::PackTexelOffsets(const IRInst* inst, uint32_t source) {
  SCOperand* all = nullptr;
  // Only six bits of each offset are kept, so that a negative one does not spill into its
  // neighbour's byte. Offsets of -1 and 2 become 0x3F and 0x200, together 0x23F.
  for (uint32_t c = 0; c < GradientCount(inst->imageDimension()); ++c) {
    SCInst* part = Build(compiler, op::V_AND_B32, VectorTemp(), 0x3F);
    SetSource(part, 1, inst, source, c);
    SCOperand* bits = Place(part)->GetDst();
    if (c) bits = Emit(op::V_LSHL_B32, VectorTemp(), bits, 8 * c)->GetDst();
    all = all ? Emit(op::V_OR_B32, VectorTemp(), all, bits)->GetDst() : bits;
  }
  return all;
}

// Collects the address in the order given at the top, then sets the descriptors, binds the results
// and places the instruction. The form's flags decide both which sources of the old instruction
// exist and which parts the address gets, so the two have to agree.
void IRTranslator::ImageRead(IRInst* inst) {
  const ImageForm& form = *FormOf(inst->opcode());
  MarkReads(inst, form.flags);
  const uint32_t dimension = inst->imageDimension(), flags = form.flags, imageFlags = inst->imageOptions();
  // Eight halves: 3 keeps the level, 4 to 6 are texel offsets, 7 keeps the read apart from equal ones.
  const uint32_t* words = inst->sampler;
  // Even fields are the lower halves of a word and odd ones the upper: field(3) is the upper half
  // of words[1]. An instruction without these words reads as all zeros.
  const auto field = [&](uint32_t i) { return words ? words[i / 2] >> 16 * (i % 2) & 0xFFFF : 0; };

  uint32_t opcode = inst->opInfo->machineOpcode();
  // Multisampled images have no levels to choose from. The last part of the address, which is
  // still added below, is the sample's number then.
  if (opcode == op::IMAGE_LOAD_MIP && IsMultisampled(dimension)) opcode = op::IMAGE_LOAD;
  // A gather that has no level, bias or clamp of its own can use the form that reads level zero.
  if (opcode == op::IMAGE_GATHER4 && !field(3) && !(imageFlags & (ImageClampsLod | ImageAnyLod)) && !(flags & Bias))
    opcode = op::IMAGE_GATHER4_LZ;
  SCInst* made = New(opcode, inst);
  SCInstImage* image = static_cast<SCInstImage*>(made);
  image->dimension = dimension;
  image->unnormalized = inst->countsTexels();
  image->staysApart = field(7);
  image->extraDword1 = flags & Bias ? 1 : 0;
  image->extraDword2 = flags & Compare ? 1 : 0;
  image->extraValue = imageFlags & ImageClampsLod ? 1 : 0;
  if (imageFlags & (ImageStatus | ImageWarns)) image->imageFlags |= SCInstImage::Tfe;
  if (imageFlags & ImageWarns) image->imageFlags |= SCInstImage::Lwe;
  if (inst->opInfo->isFetchExt()) made->flags |= SCFlagMaySkip;

  // Sources in the order in which IL's expansion puts them.
  uint32_t next = 2;
  // Hands out source numbers from 2 on, since 1 holds the coordinates; 0 means absent. The order
  // of the calls is the order of the sources, and those whose result is dropped skip the second
  // gradient and the second half of a descriptor. A separate level with an offset gives level 2,
  // offset 3, resource 4 and sampler 5.
  const auto take = [&](bool present) { return present ? next++ : 0; };
  const uint32_t level = take(form.separate && flags & (Lod | Bias)), reference = take(form.separate && flags & Compare);
  const uint32_t gradients = take(flags & Gradients);
  take(flags & Gradients);
  const uint32_t offset = take(flags & Offset), resource = take(true);
  take(inst->resultFlags & IrResultDescriptor);
  const uint32_t sampler = take(!(flags & Load));

  AddressVector address(this, inst);
  const bool isLoad = flags & Load;
  const bool moves = opcode != op::IMAGE_GET_LOD;   // the level is the same for all texels
  // The lowest bit of each field is not part of the offset. Fields of 2, 0xFFFE and 0 mean 1, -1
  // and 0 and are packed as 0xFF01.
  const uint32_t texels =
      moves ? (field(4) >> 1 & 255) | (field(5) >> 1 & 255) << 8 | (field(6) >> 1 & 255) << 16 : 0;
  const bool isFixed = texels && !isLoad;          // what the instruction itself says comes first
  if (isFixed) {
    address.Add(texels);
  } else if (offset) {
    address.Add(PackTexelOffsets(inst, offset));
  }
  image->hasOffsets = offset || isFixed;
  constexpr uint32_t kX = 0, kZ = 2, kW = 3;
  // A bias without a source of its own travels in w of the coordinates. The compare value below
  // does too, unless the form says that it is in z.
  if (flags & Bias) address.Add(level ? level : 1, level ? kX : kW);
  if (flags & Compare) address.Add(reference ? reference : 1, reference ? kX : flags & RefInZ ? kZ : kW);
  for (uint32_t i = 0; i < 2 && gradients; ++i)
    for (uint32_t c = 0; c < GradientCount(dimension); ++c) address.Add(gradients + i, c);
  for (uint32_t c = 0; c < CoordinateCount(dimension); ++c) {
    // A load gets no dword for fixed offsets, so they are added to the coordinates instead. The
    // cast keeps the sign: 0xFFFE becomes -2 and then -1. Coordinates from GradientCount on, such
    // as a layer, are not moved.
    const int32_t moved = isLoad && c < GradientCount(dimension) ? int8_t(field(4 + c)) >> 1 : 0;
    if (!moved) {
      address.Add(1, c);
      continue;
    }
    SCInst* sum = Build(compiler, op::V_ADD_U32, VectorTemp(), moved);
    SetSource(sum, 1, inst, 1, c);
    address.Add(Place(sum)->GetDst());
  }
  if (image->extraValue) address.Add(1, kW);   // the lowest level
  if (flags & Lod) address.Add(level ? level : 1, level ? kX : kW);
  if (isLoad) address.Add(1, kW);              // the level, or the sample
  made->SetSrc(0, address.Finish());
  made->SetSrcImm(1, 0);
  // The sources for descriptors depend on the opcode, so the instruction is asked for their index.
  SetDescriptor(made, made->GetResourceSrcIndex(), inst, resource, SCElementKind::Resource,
                DescriptorDwords(dimension));
  if (sampler) SetDescriptor(made, made->GetSamplerSrcIndex(), inst, sampler, SCElementKind::Sampler, 4);

  image->signedTexels = inst->imageFormat() == FormatSint;
  image->unsignedTexels = inst->imageFormat() == FormatUint;
  if (flags & (Gather | Packed)) {
    GatherResult(image, inst, flags);
  } else if (flags & Compare && !compiler->IsSwitchOn(Switch::SampleCompareFullMask)) {  // one value in all channels
    image->channels[0] = 1;
    build::Add(made, VectorTemp(1 + HasStatus(image)));
    // The result of the comparison is read once, and all four channels refer to the same dword.
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, made->GetDst());
  } else {
    ImageResult(image, inst);
  }
  Place(made);
  // Has to follow Place, because it emits instructions that read what the load returns.
  if (inst->opcode() == IrFetchLoadFptr || inst->opcode() == IrFetchLoadFptrExt) MarkNullResource(made, inst);
}

// What a pointer's resource gives shows that there is none: its format is 0 then.
void IRTranslator::MarkNullResource(SCInst* load, const IRInst* inst) {
  constexpr uint32_t kSigns[2] = {0x76543210, 0xFEDCBA98};
  SCInst* format = Emit(op::DESCRIPTOR_BFE, ScalarTemp(), load->GetSrc(load->GetResourceSrcIndex()),
                        Set(&SCInstDescriptorInfo::descriptorSize, 32u), Set(&SCInstDescriptorInfo::dwordIndex, 1u),
                        Set(&SCInstDescriptorInfo::bitOffset, 20u), Set(&SCInstDescriptorInfo::bitWidth, 6u));
  // The mask is set in all lanes if the field is 0. The selects below then give the constant, and
  // otherwise the value that was loaded.
  SCInst* isNull = Emit(op::V_CMP_U32, MaskTemp(), format, 0, CondEqual);
  for (uint32_t c : {0, 1}) {
    if (!inst->WritesChannel(c)) continue;
    // The loaded value is fetched before SetResult replaces it. Later readers of the channel get
    // the selected value; z and w stay as they were loaded.
    const SCSource value = ResultOf({const_cast<IRInst*>(inst), c});
    SetResult(inst, c, Emit(op::V_CNDMASK_B32, VectorTemp(), Part(value), kSigns[c], isNull)->GetDst());
  }
}

void IRTranslator::ImageSize(IRInst* inst) {
  SCInst* made = New(op::IMAGE_GET_RESINFO, inst);
  SCInstImage* image = static_cast<SCInstImage*>(made);
  image->dimension = inst->imageDimension();
  ImageResult(image, inst);
  AddressVector level(this, inst);
  level.Add(1, 0);
  made->SetSrc(0, level.Finish());
  made->SetSrcImm(1, 0);
  // With a second source the descriptor comes from there and may be a resource's or a UAV's.
  // Without it the instruction names a UAV by number, and just that one is marked.
  if (inst->srcCount > 1) {
    const bool ofUav = inst->imageOptions() & ImageOfUav;
    if (ofUav) MarkAllUavs(false);
    else MarkReads(inst, Load);
    SetDescriptor(made, made->GetResourceSrcIndex(), inst, 2, ofUav ? SCElementKind::Uav : SCElementKind::Resource,
                  ofUav ? 8 : DescriptorDwords(inst->imageDimension()));
  } else {
    const uint32_t uav = inst->image();
    made->SetSrc(made->GetResourceSrcIndex(), interface->Load(SCElementKind::Uav, uav, 8, block)->GetDst());
    compiler->shaderInfo->MarkUavUse(uav, false);
  }
  Place(made);
}

// ---- UAVs that are images

// Sources 1 and 2 of the old instruction: data and address; of a load, memory and address.
void IRTranslator::ImageUav(IRInst* inst, uint32_t opcode, uint32_t atomicKind) {
  const uint32_t flags = inst->memFlags(), dimension = inst->memDimension();
  SCInst* made = New(opcode, inst);
  SCInstImage* image = static_cast<SCInstImage*>(made);
  image->dimension = dimension;
  image->signedTexels = inst->memFormat() == FormatSint;
  image->unsignedTexels = inst->memFormat() == FormatUint;
  image->atomicKind = atomicKind;
  image->unnormalized = 1;
  // With this switch on, image stores get Glc even if the instruction does not ask for coherence.
  const bool writesPast = opcode == op::IMAGE_STORE && compiler->IsSwitchOn(Switch::ByteStoreWorkaround);
  image->imageFlags = (flags & IrUavCoherent2 || writesPast ? SCInstImage::Glc : 0) |
                      (flags & IrUavCoherent3 ? SCInstImage::Slc : 0) | (flags & IrUavWideResult ? SCInstImage::Tfe : 0);
  const bool load = inst->opInfo->isUavLoad();
  // A load yields values. The others yield a new state of the memory, which keeps later accesses
  // behind them.
  if (load) ImageResult(image, inst);
  else NewState(made, inst);

  AddressVector address(this, inst);
  for (uint32_t c = 0; c < CoordinateCount(dimension); ++c) address.Add(2, c);
  // The image may be the first layer of several.
  const bool hasLayer = compiler->IsSwitchOn(Switch::UavNonArrayFixup) && (dimension == Dim1D || dimension == Dim2D);
  // With the switch on, a 2D address becomes x, y, 0. If the instruction names a level, that takes
  // this place instead.
  if (hasLayer && !(flags & IrUavMip)) address.Add(0u);
  if (flags & IrUavMip) address.Add(2, 3);
  made->SetSrc(0, address.Finish());
  made->SetSrcImm(1, 0);
  if (!load) {
    AddressVector data(this, inst);
    // Channels that the swizzle leaves out are not stored. The others are packed without gaps, and
    // image->channels says where each belongs.
    for (uint32_t c = 0; c < 4; ++c)
      if (ChannelOf(inst->GetOperand(1)->swizzle, c) < 4) data.Add(1, c), image->channels[c] = 1;
    made->SetSrc(2, data.Finish());
  }
  made->SetSrc(made->GetResourceSrcIndex(), UavDescriptor(inst, 8)->GetDst());
  // The state to start from is source 1 of a load and the last source of the others.
  AddState(made, inst, load ? 1 : inst->srcCount);
  Place(made);
  MarkUavUse(inst, true);            // clients get a list of buffers that are only read, not of images
}

// ---- Buffers that are only read

void IRTranslator::BufferRead(IRInst* inst) {
  const uint32_t opcode = inst->opcode();
  const bool formatted = opcode == IrLdBuffer || opcode == IrLdBufferExt;
  const bool structured = opcode == IrLdSrvStructBufferEK || opcode == IrLdSrvStructBufferEKExt;
  const int32_t last = LastWrittenChannel(inst->GetDstMask());
  // No channel is wanted, so neither an instruction nor a mark for the client is made.
  if (last < 0) return;
  uint32_t id;
  const bool isNumbered =
      opcode == IrLdSrvBufferEKExt && !(inst->resultFlags & IrResultDescriptor) && GetMovedLiteral(inst, 2, &id);
  const SCInterfaceIdDescriptor* constants = isNumbered ? interface->ConstantsOf(id) : nullptr;
  // The numbered buffer is also known as constants of its own, so its words can be loaded into
  // scalar registers and picked there. Constants with a parent take the ordinary load below and
  // only get their descriptor from the interface.
  if (constants && !constants->parent) {
    if (HasFormat(inst)) compiler->FatalError(SCFatalProgram);
    SCInst* place = Build(compiler, op::V_MOV_B32, VectorTemp());
    SetSource(place, 0, inst, 1, 0);
    Place(place);
    // The loaded words begin at dword constants->first, so the byte address is counted from there.
    if (constants->first) place = Emit(op::V_SUB_U32, VectorTemp(), place, 4 * constants->first);
    return ReadConstants(inst, interface->LoadConstants(constants, block), place);
  }
  MarkReads(inst, Load);
  const bool hasStatus = inst->memFlags() & IrBufferStatus, hasFormat = !formatted && HasFormat(inst);
  const bool hasDwords = !formatted && BytesOfChannel(inst->dataFormat()) == 4;
  // With whole dwords, unused channels in front need not be read. If y and w are wanted, first is
  // 1 and count 3: the load starts at byte 4, with y at 0 and w at 8 of the result. Other formats
  // must be read from x on.
  const uint32_t first = hasDwords ? FirstUsedChannel(inst->GetDstMask()) : 0, count = last + 1 - first;
  // Relies on the opcodes for one to four channels having consecutive numbers.
  SCInst* load = New((formatted ? uint32_t(op::BUFFER_LOAD_FORMAT_X) : RawLoad(hasFormat)) + count - 1, inst);
  if (inst->opInfo->isFetchExt()) load->flags |= SCFlagMaySkip;
  if (hasFormat) SetFormat(load, inst, count);
  build::Add(load, VectorTemp(count + hasStatus));
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, load->GetDst(), 4 * (c - first));
  SCInstMemBuf* access = load->As<SCInstMemBuf>();
  access->immOffset = 4 * first;
  access->idxen = formatted || structured ? 1 : 0;
  access->offen = formatted ? 0 : 1;
  access->integerData = formatted && (opcode != IrLdBuffer || HoldsIntegers(ir->images, inst->fetchedBuffer()));
  access->tfe = hasStatus;
  if (structured) access->knownStride = 4 * inst->memStride();
  // A structured buffer is addressed by an index and a byte offset, hence two channels; the others
  // need one.
  SetSources(load, 0, inst, 1, 0, structured ? 2 : 1);
  load->SetSrcImm(1, 0);
  if (opcode == IrLdBuffer) load->SetSrc(2, LoadResource(inst->fetchedBuffer(), 4)->GetDst());
  else if (constants) load->SetSrc(2, interface->LoadConstants(constants, block)->GetDst());
  else SetDescriptor(load, 2, inst, 2, SCElementKind::Resource, 4);
  Place(load);
}

// From a buffer that lies in scalar registers, at a byte. Each lane reads its own words; behind the last one are zeros.
void IRTranslator::ReadConstants(IRInst* inst, SCInst* words, SCInst* place) {
  const uint32_t size = words->GetDst()->size / 4, count = LastWrittenChannel(inst->GetDstMask()) + 1;
  SCInst* result = Build(compiler, op::MERGE, VectorTemp(count + 1));
  // Zeros everywhere first: words behind the end of the buffer are then never filled in and keep
  // them.
  for (uint32_t c = 0; c <= count; ++c) result->SetSrcImm(c, 0);         // the last one is the status
  const SCOperand* known = place->GetSrc(0);
  // The address is known, so words are taken directly. Byte 8 gives first = 2, and channel c takes
  // word 2 + c as long as the buffer has it.
  if (place->opcode == op::V_MOV_B32 && known->IsImm()) {
    const uint32_t first = known->immLow / 4;
    for (uint32_t c = 0; c < count && first + c < size; ++c)
      result->SetSrcSubloc(c, words->GetDst(), 4 * (first + c), 4, 0);
  } else {
    SCInst* index = Emit(op::V_LSHR_B32, VectorTemp(), place, 2);
    // The address may differ between lanes, so each word is compared with the index, and a lane
    // takes the words from the one that matches. With 4 words and 2 channels, a lane with index 3
    // gets word 3 in x and keeps 0 in y. An index that matches no word leaves zeros.
    for (uint32_t i = 0; i < size; ++i) {
      SCInst* isIt = Emit(op::V_CMP_U32, MaskTemp(), i, index, CondEqual);
      for (uint32_t c = 0; c < count && i + c < size; ++c)
        result->SetSrc(
            c, Emit(op::V_CNDMASK_B32, VectorTemp(), SrcOf(result, c), Part(words, 4 * (i + c), 4), isIt)->GetDst());
    }
  }
  // Placed only now, so that the MERGE stands behind the selects it reads.
  Place(result);
  for (uint32_t c = 0; c < count; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, result->GetDst(), 4 * c);
}

}  // namespace sc
