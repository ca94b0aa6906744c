/*
 * Rewrites buffer and image accesses into forms that the target can execute. New instructions
 * gather in the expander's list; then the access is either altered in place, with the list put
 * before or after it, or replaced. Address forms, dimensions and 16-bit data are settled in
 * ExpandBufferForm and ExpandImage, while the descriptor functions first bring descriptors into
 * scalar registers and only then read or change their dwords. When a load's result changes form, a
 * MERGE takes over the old destination before the load gets a new one, so later users see no
 * difference.
 */
#include "sc/expand/images.h"

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/oldir/images.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

Part Dwords(SCOperand* operand, uint32_t first, uint32_t count = 1) { return Part(operand, 4 * first, 4 * count); }

// ---- Data of 16 bits

// Each number has a dword of its own: the access gets 32 bits, and they are converted.
// `status`: the last dword is none.
void ConvertData(Expander& e, SCInst* inst, bool status) {
  SCInst* whole = Build(e.compiler, MERGE);
  if (inst->IsLoad()) {
    const uint32_t dwords = inst->GetDst()->Dwords();
    build::Add(whole, To(inst));
    SCOperand* data = inst->SetDstRegSized(0, kind::VectorTemp, e.compiler->NewRegister(kind::VectorTemp), 4 * dwords);
    for (uint32_t i = 0; i < dwords; ++i) {
      if (status && i == dwords - 1) build::Add(whole, Dwords(data, i));
      else build::Add(whole, e.list.Append(V_CVT_F16_F32, VectorTemp(), Dwords(data, i)));
    }
    e.list.PushBack(whole);
    return e.InsertAfter(inst);
  }
  constexpr uint32_t kData = 2;
  const SCSource data = inst->src(kData);
  // A store goes the other way. Each half lies in the lower part of its own dword, so parts of 2
  // bytes are taken 4 bytes apart, and the conversions go in front of the access.
  const uint32_t dwords = data.Dwords();
  build::Add(whole, VectorTemp(dwords));
  for (uint32_t i = 0; i < dwords; ++i)
    build::Add(whole, e.list.Append(V_CVT_F32_F16, VectorTemp(), Part(data.opnd, data.subloc + 4 * i, 2)));
  e.list.PushBack(whole);
  inst->SetSrc(kData, whole->GetDst());
  e.Insert(inst);
}

void RequireConversions(Expander& e) {
  if (!e.compiler->shaderInfo->emulateD16) e.compiler->FatalError(SCFatalUnsupportedInst);
}

// A read that may be less exact gives halves: two in a register until they are used.
void ReadHalves(Expander& e, SCInst* inst) {
  SCInstImage* image = inst->As<SCInstImage>();
  if (!e.target->IsOpcodeAvailable(V_MAD_MIX_F32)) return;
  const uint32_t count = inst->GetDst()->Dwords();
  SCInst* whole = Build(e.compiler, MERGE, To(inst));
  // Two halves share a dword: three channels need (3 + 1) / 2 = 2 dwords, and the third half
  // starts at byte 4.
  SCOperand* halves = inst->SetDstRegSized(0, kind::VectorTemp, e.compiler->NewRegister(kind::VectorTemp), 4 * ((count + 1) / 2));
  image->imageFlags |= SCInstImage::D16;
  for (uint32_t i = 0; i < count; ++i)
    build::Add(whole, e.list.Append(V_CVT_F32_F16, VectorTemp(), Part(halves, 2 * i, 2)));
  e.list.PushBack(whole);
  e.InsertAfter(inst);
}

bool MayReadHalves(const Expander& e, const SCInst* inst) {
  constexpr uint32_t kSamples = 0, kLoads = 1;               // bits of the shader's description
  const bool loads = inst->Is<SCInstImageLoad>();
  if (!loads && !inst->Is<SCInstImageSample>() && !inst->IsGather4()) return false;
  const SCInstImage* image = inst->As<SCInstImage>();
  // A status dword isn't a half and would be spoiled by the conversion, and integer texels can't
  // be read as halves of floats.
  if (image->imageFlags & (SCInstImage::Tfe | SCInstImage::Lwe | SCInstImage::D16)) return false;
  if (image->signedTexels || image->unsignedTexels) return false;
  // A single channel takes one register either way, so it keeps its 32 bits unless the switch is
  // on.
  if (inst->GetDst()->size <= 4 && !e.compiler->IsSwitchOn(Switch::UnsafeF16)) return false;
  return e.compiler->IsSwitchOn(Switch::MoreD16) && e.compiler->shaderInfo->GetMiscFlag(loads ? kLoads : kSamples);
}

// ---- Images of one dimension that memory holds as two-dimensional ones, one texel high

class FlatImage {
 public:
  FlatImage(Expander& expander, SCInst* inst)
      : e(expander), inst_(inst), image_(inst->As<SCInstImage>()), isArray_(image_->dimension == Dim1DArray) {}

  void Run() {
    if (inst_->opcode == IMAGE_GET_RESINFO) Size();
    else if (image_->imageFlags & SCInstImage::A16) HalfAddress();
    else Address();
    image_->dimension = isArray_ ? Dim2DArray : Dim2D;
  }

 private:
  // The height isn't asked for: in its place there is a zero.
  void Size() {
    uint8_t* channels = image_->channels;
    // The program's channels are the width and, for arrays, the layers; the one after them reads
    // 0. If all four channels of an array are asked for, the access itself returns three dwords a,
    // b, c, and the merge makes a, b, 0, c of them.
    const bool drops = isArray_ ? channels[2] : channels[1];
    if (drops) {
      const uint32_t left = inst_->GetDst()->Dwords() - 1;
      if (left) {
        SCInst* whole = Build(e.compiler, MERGE, To(inst_));
        SCOperand* sizes = inst_->SetDstRegSized(0, kind::VectorTemp, e.compiler->NewRegister(kind::VectorTemp), 4 * left);
        uint32_t next = 0;
        if (channels[0]) build::Add(whole, Dwords(sizes, next++));
        if (isArray_ && channels[1]) build::Add(whole, Dwords(sizes, next++));
        build::Add(whole, 0);
        if (next < left) build::Add(whole, Dwords(sizes, next, left - next));
        e.list.PushBack(whole);
        e.InsertAfter(inst_);
      } else {
        // Only the zero was asked for, so no access remains.
        e.list.Append(V_MOV_B32, To(inst_), 0);
        return e.Replace(inst_);
      }
    }
    // The layers have to move before the next line clears their old channel.
    if (isArray_) channels[2] = channels[1];                 // the layers are counted one channel further on
    channels[1] = 0;
  }

  // What stands in front of the coordinates, in `address_` at `at_`.
  void Begin(SCInst* address) {
    const SCSource& old = inst_->src(0);
    address_ = old.opnd, at_ = old.subloc / 4, end_ = at_ + old.Dwords();
    if (image_->hasOffsets)                                  // none along the new dimension
      build::Add(address, e.list.Append(V_AND_B32, VectorTemp(), Dwords(address_, at_++), 0xFFFFC0FF));
    for (uint32_t i = image_->extraDword1 + image_->extraDword2; i; --i) build::Add(address, Dwords(address_, at_++));
  }
  void Finish(SCInst* address) {
    e.list.PushBack(address);
    inst_->SetSrc(0, address->GetDst());
    e.Insert(inst_);
  }
  bool HasGradients() const { return inst_->opcode == IMAGE_SAMPLE_D || inst_->opcode == IMAGE_SAMPLE_CD; }
  // Without a sampler, or with unnormalized coordinates, the added coordinate counts texels and
  // the only row is 0. Otherwise it runs from 0 to 1.
  bool CountsTexels() const { return inst_->GetSamplerSrcIndex() < 0 || image_->unnormalized; }

  void Address() {
    SCInst* address = Build(e.compiler, MERGE);
    Begin(address);
    // Each gradient gets a 0 for the second coordinate. For an array, d0, d1, x, layer becomes d0,
    // 0, d1, 0, x, 0.5, layer: three dwords more, as the size below counts them.
    if (HasGradients())
      for (uint32_t i : {0, 1}) build::Add(address, Dwords(address_, at_ + i)), build::Add(address, 0);
    if (HasGradients()) at_ += 2;
    build::Add(address, Dwords(address_, at_++));
    build::Add(address, CountsTexels() ? 0 : 0x3F000000);    // the texels' middle: 0.5
    if (at_ < end_) build::Add(address, Dwords(address_, at_, end_ - at_));
    build::Add(address, VectorTemp(inst_->src(0).Dwords() + 1 + (HasGradients() ? 2 : 0)));
    Finish(address);
  }

  // Two coordinates in a register: what follows x moves by a half.
  void HalfAddress() {
    SCInst* address = Build(e.compiler, MERGE);
    Begin(address);
    // Begin adds one dword for each one it reads, so the distance it moved is the new address's
    // size so far.
    uint32_t dwords = at_ - inst_->src(0).subloc / 4;
    // A gradient has a dword of its own, and clearing the upper half makes the second coordinate's
    // gradient 0.
    for (uint32_t i = 0; HasGradients() && i < 2; ++i, ++dwords)
      build::Add(address, e.list.Append(V_AND_B32, VectorTemp(), Dwords(address_, at_++), 0xFFFF));
    const uint32_t values = 1 + image_->extraValue + (inst_->opcode == IMAGE_SAMPLE_L) + isArray_, middle = CountsTexels() ? 0 : 0x3800;
    // V_PERM_B32 picks bytes, 0 to 3 from its second operand and 4 to 7 from its first. 0x05040100
    // puts x into the lower half and the middle above it.
    build::Add(address, e.list.Append(V_PERM_B32, VectorTemp(), middle, Dwords(address_, at_), 0x05040100));
    ++dwords;
    // With three values the old dwords (x, a), (b, -) become (x, middle), (a, b) in one round.
    // With two, the shift leaves a with 0 above it, and no dword behind the address is read.
    for (uint32_t done = 1; done < values; done += 2, ++at_, ++dwords) {
      if (done + 1 < values)                                 // the upper half of this one, the lower one of the next
        build::Add(address, e.list.Append(V_PERM_B32, VectorTemp(), Dwords(address_, at_), Dwords(address_, at_ + 1), 0x01000706));
      else
        build::Add(address, e.list.Append(V_LSHR_B32, VectorTemp(), Dwords(address_, at_), 16));
    }
    build::Add(address, VectorTemp(dwords));
    Finish(address);
  }

  Expander& e;
  SCInst* const inst_;
  SCInstImage* const image_;
  const bool isArray_;
  // Both positions count dwords of the old address, which is read from front to back while the new
  // one grows in a MERGE.
  SCOperand* address_ = nullptr;
  uint32_t at_ = 0, end_ = 0;
};

// ---- Buffers

SCInst* DescriptorField(Expander& e, SCInst* inst, uint32_t dword, uint32_t bits) {
  return e.list.Append(DESCRIPTOR_BFE, ScalarTemp(), SrcOf(inst, inst->GetResourceSrcIndex()),
                       Set(&SCInstDescriptorInfo::descriptorSize, 16), Set(&SCInstDescriptorInfo::dwordIndex, dword),
                       Set(&SCInstDescriptorInfo::bitWidth, bits));
}
SCInst* DescriptorBase(Expander& e, SCInst* inst) {
  // The base has 48 bits: dword 0 and the lower half of dword 1. The bits above belong to other
  // fields and must not reach the sum.
  SCInst *low = DescriptorField(e, inst, 0, 32), *high = DescriptorField(e, inst, 1, 16);
  return e.list.Append(MERGE, ScalarTemp(2), low, high);
}

// The descriptor's base, both offsets and each lane's address: the sum is what flat and global accesses want.
void ExpandWideAddress(Expander& e, SCInst* inst, uint32_t opcode) {
  SCInstMemBuf* old = inst->As<SCInstMemBuf>();
  SCInst* base = DescriptorBase(e, inst);
  auto add = [&](const auto& offset) { base = e.list.Append(S_ADD_U64, ScalarTemp(2), base, offset); };
  const SCOperand* offset = inst->GetSrc(1);
  // Added in 64 bits, so that two large offsets can't wrap. A sum of 0 needs no instruction.
  const uint64_t fixed = old->immOffset + uint64_t(offset->IsImm() ? offset->immLow : 0);
  if (!offset->IsImm()) add(e.list.Append(MERGE, ScalarTemp(2), SrcOf(inst, 1), 0));
  if (fixed) add(e.list.Append(S_MOV_B64, ScalarTemp(2), fixed));
  SCInst* address = e.list.Append(V_ADD_CO_U64, VectorTemp(2), SrcOf(inst, 0), base);

  SCInst* access = e.list.Append(opcode, address, 0);
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) access->SetDst(i, inst->GetDst(i));
  SCInstFlatBase* flat = access->As<SCInstFlatBase>();
  // Order, scope and cache bits have to go over, or the new access would promise less than the old
  // one.
  flat->atomicKind = old->atomicKind, flat->memoryOrder = old->memoryOrder, flat->memoryScope = old->memoryScope;
  flat->glc = old->glc, flat->slc = old->slc;
  if (inst->IsStore() || inst->IsAtomic()) build::Add(access, SrcOf(inst, 2));
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)         // the memory's state
    if (inst->GetSrc(i) && inst->GetSrc(i)->IsSpecialRegKind()) build::Add(access, SrcOf(inst, i));
  e.Replace(inst);
}

// These have no formats, and not all of them a status. Then the access gets a buffer that begins at the address's upper
// part; where lanes have several of these, they take turns (ExpandBufferAccess). The lower part has 31 bits: no element
// reaches beyond the buffer.
void ExpandWideBuffer(Expander& e, SCInst* inst) {
  constexpr uint32_t kLower = 0x7FFFFFFF;
  const SCSource address = inst->src(0);
  const Part low(address.opnd, address.subloc, 4), high(address.opnd, address.subloc + 4, 4);
  // Buffer and offset still add up to the same place: the address 0x180000010 puts 0x180000000
  // into the buffer's base and leaves 0x10 as the offset.
  SCInst* upper = e.list.Append(MERGE, VectorTemp(2), e.list.Append(V_AND_B32, VectorTemp(), ~kLower, low), high);
  SCInst* base = e.list.Append(V_ADD_CO_U64, VectorTemp(2), upper, DescriptorBase(e, inst));
  // Bits above the base's 48 are cleared, as they would land in the other fields of this dword.
  SCInst* second = e.list.Append(V_AND_B32, VectorTemp(), 0xFFFF, Dwords(base->GetDst(), 1));
  SCInst* buffer = e.list.Append(MERGE, VectorTemp(4), Dwords(base->GetDst(), 0), second, ~0u, DescriptorField(e, inst, 3, 32));
  SCInst* offset = e.list.Append(V_AND_B32, VectorTemp(), kLower, low);
  inst->As<SCInstMemBuf>()->addr64 = 0, inst->As<SCInstMemBuf>()->offen = 1;
  inst->SetSrc(0, offset->GetDst());
  // The fields above are read from the old descriptor, so it may be replaced only now.
  inst->SetSrc(inst->GetResourceSrcIndex(), buffer->GetDst());
  e.Insert(inst);
}

}  // namespace

void ExpandBufferForm(Expander& e, SCInst* inst) {
  SCInstMemBuf* access = inst->As<SCInstMemBuf>();
  if (!access) return;
  if (access->addTid && access->idxen && !e.target->SupportsBufferAddThreadId()) {
    // The lane's number is added to the index by hand, and the flag is cleared so that it isn't
    // added twice. An offset in the second dword moves along unchanged.
    SCInst* lane = e.list.Append(LANE_ID, VectorTemp());
    const SCSource index = inst->src(0);
    SCInst* sum = e.list.Append(V_ADD_U32, VectorTemp(), Part(index.opnd, index.subloc, 4), lane);
    if (access->offen) sum = e.list.Append(MERGE, VectorTemp(2), sum, Part(index.opnd, index.subloc + 4, 4));
    inst->SetSrc(0, sum->GetDst());
    access->addTid = 0;
    e.Insert(inst);
  }
  constexpr uint32_t kTo32Bits = 4;                          // from the opcode for a dword with a half
  constexpr uint16_t kUnpacked[] = {BUFFER_LOAD_FORMAT_UNPACKED_D16_X, BUFFER_STORE_FORMAT_UNPACKED_D16_X,
                                    TBUFFER_LOAD_FORMAT_UNPACKED_D16_X, TBUFFER_STORE_FORMAT_UNPACKED_D16_X};
  for (uint32_t first : kUnpacked) {
    // Each first opcode begins a group of four, and the 32-bit ones lie four further on: first + 2
    // becomes first + 6. Opcodes that the chip has stay.
    if (inst->opcode < first || inst->opcode >= first + kTo32Bits || e.target->HasHardwareOpcode(inst->opcode, false)) continue;
    RequireConversions(e);
    inst->SetOpcode(inst->opcode + kTo32Bits);
    ConvertData(e, inst, false);
    break;
  }
  if (!access->addr64) return;
  const uint32_t opcode = e.target->GetVariantOpcode(inst->opcode);
  const SCInstTbuf* typed = inst->As<SCInstTbuf>();
  if (opcode == Absent) return;
  if (access->tfe || (typed && (typed->dataFormat || typed->numFormat))) ExpandWideBuffer(e, inst);
  else ExpandWideAddress(e, inst, opcode);
}

void ExpandImage(Expander& e, SCInst* inst) {
  SCInstImage* image = inst->As<SCInstImage>();
  if (e.compiler->IsSwitchOn(Switch::DepthTextures1D) && (image->dimension == Dim1D || image->dimension == Dim1DArray)) {
    FlatImage(e, inst).Run();
    // A size query may have been replaced altogether; then nothing is left to convert.
    if (!inst->IsLive()) return;
  }
  if (image->imageFlags & SCInstImage::D16 && !e.target->HasD16ImageStore()) {
    RequireConversions(e);
    image->imageFlags &= ~SCInstImage::D16;
    ConvertData(e, inst, image->imageFlags & (SCInstImage::Tfe | SCInstImage::Lwe));
  }
  if (MayReadHalves(e, inst)) ReadHalves(e, inst);
}

// ---- Descriptors

void LoadDescriptor(Expander& e, SCInst* inst, int32_t i, int32_t table, uint32_t bytes) {
  if (i < 0 || uint32_t(i) >= inst->GetSrcCount()) return;
  SCCFG* cfg = e.compiler->cfg;
  // A scalar register holds one value for all lanes. Where their descriptors may differ, a loop
  // has to run the access for one descriptor at a time, and it must exist before the load. The
  // flag records that the graph has changed.
  if (cfg->CreateWaterfallLoop(inst, inst, i)) e.changedGraph = true;
  cfg->LoadSourceToScalar(inst, i, table, bytes);
}

void ExpandImageDescriptors(Expander& e, SCInst* inst) {
  SCInstImage* image = inst->As<SCInstImage>();
  const int32_t resource = inst->GetResourceSrcIndex(), sampler = inst->GetSamplerSrcIndex();
  LoadDescriptor(e, inst, resource, inst->GetResourceTableSrcIndex(), 32);
  LoadDescriptor(e, inst, sampler, inst->GetSamplerTableSrcIndex(), 16);
  // The source is looked up at each call, so this sees the registers that the loads above have put
  // there.
  auto dword = [inst](int32_t i, uint32_t d) { return Part(inst->src(i).opnd, inst->src(i).subloc + 4 * d, 4); };
  auto bits = [](uint32_t offset, uint32_t width) { return width << 16 | offset; };

  if (sampler >= 0 && e.compiler->IsSwitchOn(Switch::AnisoFiltering)) {
    // One level alone: no anisotropic filter.
    constexpr uint32_t kMaxAnisotropy = 0xE00;
    // If these eight bits are 0, the sampler's first dword is taken without bits 9 to 11,
    // otherwise as it is. Its other 12 bytes are kept.
    SCInst* levels = e.list.Append(S_BFE_U32, ScalarTemp(), dword(resource, 3), bits(12, 8));
    SCInst* without = e.list.Append(S_ANDN2_B32, ScalarTemp(), dword(sampler, 0), kMaxAnisotropy);
    SCInst* first = e.list.Append(S_CMPSEL_U32_B32, ScalarTemp(), levels, 0, without, dword(sampler, 0), CondEqual);
    const SCSource old = inst->src(sampler);
    SCInst* whole = e.list.Append(MERGE, ScalarTemp(4), first, Part(old.opnd, old.subloc + 4, 12));
    inst->SetSrc(sampler, whole->GetDst());
    e.Insert(inst);
  }
  if (sampler >= 0 && image->samplerWord3Code) {
    // Codes 1 to 4 become 0 to 3 in the two top bits of the fourth dword. Larger codes become 0,
    // and code 0 leaves the sampler alone.
    const uint32_t value = image->samplerWord3Code <= 4 ? image->samplerWord3Code - 1 : 0;
    inst->PatchSourceDword(sampler, 3, 30, 0xC0000000, value, nullptr);
  }
  const bool isCube = image->dimension == DimCube || image->dimension == DimCubeArray;
  if (sampler < 0 && isCube && !e.target->SupportsCubeImageAccess() && (inst->IsLoad() || inst->IsStore() || inst->IsAtomic())) {
    // An array with six layers a cube. The descriptor has the last one's number.
    constexpr uint32_t k2DArray = 13;
    // The last of n cubes has the number n - 1, and its last face is layer (n - 1) * 6 + 5: two
    // cubes end at layer 11.
    SCInst* last = e.list.Append(S_BFE_U32, ScalarTemp(), dword(resource, 4), bits(0, 13));
    SCInst* layer = e.list.Append(S_ADD_I32, ScalarTemp(), e.list.Append(S_MUL_I32, ScalarTemp(), last, 6), 5);
    // The layer's number has to be computed ahead of the access before the patch below can use it.
    e.Insert(inst);
    inst->PatchSourceDword(resource, 4, 0, 0x1FFF, 0, layer->GetDst());
    inst->PatchSourceDword(resource, 3, 28, 0xF0000000, k2DArray, nullptr);
    image->dimension = Dim2DArray;
  }
}

void ExpandDescriptorField(Expander& e, SCInst* inst) {
  const SCInstDescriptorInfo* info = inst->As<SCInstDescriptorInfo>();
  const int32_t resource = inst->GetResourceSrcIndex() < 0 ? 0 : inst->GetResourceSrcIndex();
  LoadDescriptor(e, inst, resource, inst->GetResourceTableSrcIndex(), info->descriptorSize);
  // Read only after LoadDescriptor, which may have given the instruction another source.
  const Part dword(inst->src(resource).opnd, inst->src(resource).subloc + 4 * info->dwordIndex, 4);
  // A full dword is moved: V_BFE_U32 looks at five bits of its width, so 32 would count as 0.
  const bool whole = info->bitWidth == 32, scalar = !inst->GetDst()->IsVectorRegister();
  SCInst* field = scalar  ? whole ? e.list.Append(S_MOV_B32, To(inst), dword)
                                  : e.list.Append(S_BFE_U32, To(inst), dword, info->bitWidth << 16 | info->bitOffset)
                  : whole ? e.list.Append(V_MOV_B32, To(inst), dword)
                          : e.list.Append(V_BFE_U32, To(inst), dword, info->bitOffset, info->bitWidth);
  if (!scalar) field->flags |= SCFlagCrossLane;
  e.Replace(inst);
}

}  // namespace sc
