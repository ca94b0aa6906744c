// Reading images: samples, gathers and loads (images.def), and questions about them.
//
// An IL instruction names an image and a sampler by number, or by registers that hold them. Its sources are copied, since
// coordinates are often rewritten: those of cubes to a face and a place on it, layers of arrays to whole numbers. Then one
// instruction of the old IR does the work:
//
//     sample_resource(3)_sampler(1) r0, r1     D = descriptor 3; S = descriptor 1; r0 = IrFetchTextureMap r1, D, S
#include "sc/decode/expansion.h"
#include "sc/oldir/images.h"

namespace sc {

using namespace il;

namespace {

struct ImageOp {
  uint16_t ilOpcode, flags;
  uint16_t opcode[2], separate[2];       // [1]: the resource comes from a register
};
constexpr ImageOp kImageOps[] = {
#define IL_IMAGE(name, flags, byNumber, byRegister, separate, separateByRegister) \
  {IL_##name, flags, {byNumber, byRegister}, {separate, separateByRegister}},
#include "sc/oldir/images.def"
#undef IL_IMAGE
};

const ImageOp* FindImageOp(uint32_t opcode) {
  for (const ImageOp& op : kImageOps)
    if (op.ilOpcode == opcode) return &op;
  return nullptr;
}

enum : uint32_t { FormatSint = 3, FormatUint = 4 };

// Bits of the extended word
enum : uint32_t {
  ExtResidency = 1 << 5, ExtClamp = 1 << 6, ExtWarning = 1 << 7, ExtIndirect = 1 << 10, ExtD16 = 1 << 11,
  ExtLodNotZero = 1 << 12, ExtNoMerge = 1 << 13, ExtDirect = 1 << 14, ExtA16 = 1 << 15, ExtGa = 1 << 16,
  ExtNonUniformResource = 1 << 19, ExtNonUniformSampler = 1 << 20, ExtG16 = 1 << 21,
};

constexpr uint32_t kXYYY = 0x01010100;   // a descriptor's index, and what follows it

}  // namespace

void ExpansionInfo::ExpandResourceDeclaration() {
  const uint32_t token = inst.token;
  const bool isBuffer = inst.opcode == IL_dcl_raw_srv || inst.opcode == IL_dcl_struct_srv;
  const uint32_t id = isBuffer ? inst.control() : token >> 16 & 255;
  if (id >= HwLimits::resourceIdLimit) compiler->FatalError(SCFatalResource);
  ILResource& image = cfg->images.At(id);
  image.kind = 1;
  if (isBuffer) {
    image.dimension = DimBuffer;
    image.mode = inst.opcode == IL_dcl_raw_srv ? ILResource::Raw : ILResource::Structured;
    if (inst.opcode == IL_dcl_struct_srv) image.stride = inst.data[0] / 4;
    return;
  }
  image.mode = ILResource::Typed;
  if (inst.opcode == IL_dclpt) {
    image.kind = token >> 27 & 3;
    if (token >> 24 & 7) image.dimension = token >> 24 & 7;
    return;
  }
  if (token & kHasExtended) image.kind = 2;          // coordinates aren't normalised
  if (token >> 24 & 15) image.dimension = token >> 24 & 15;
  image.format = inst.data[0] >> 20 & 7;
}

// The tables of descriptors are memory that the driver fills: one load a descriptor.
VRegInfo* ExpansionInfo::LoadDescriptor(uint32_t id, bool sampler) {
  VRegInfo* descriptor = NewTemp();
  Emit(IrCbLoad, descriptor, kWriteAll, {IRSource(GetILRegister(regtype::cb, sampler ? kSamplerTable : kResourceTable)), IRSource::Int(id)});
  return descriptor;
}

VRegInfo* ExpansionInfo::CopySource(uint32_t i) {
  const IRSource source = ExpandSourceOperand(i);
  FlushQueuedInsts(false);
  const uint32_t type = source.reg ? source.reg->regType : regtype::R;
  if (type == regtype::IMG_DESC || type == regtype::SAMPLER_DESC) return source.reg;
  VRegInfo* copy = NewTemp();
  Emit(IrMovFloat, copy, kWriteAll, {source});
  return copy;
}

// (x, y, z) becomes a place on one of six faces: x, y from 1 to 2, z the face.
void ExpansionInfo::ExpandCubeCoordinates(VRegInfo* place, bool half) {
  VRegInfo* t = NewTemp();
  if (half) Emit(IrFlt16ToFlt32, t, kWriteXYZ, {IRSource(place)});
  constexpr uint32_t kZZXY = 0x01000202, kYXWX = 0x00030001;
  Emit(IrCube, t, kWriteAll, {IRSource(half ? t : place, kZZXY)});
  Emit(IrRecipIEEE, t, kWriteZ, {IRSource(t, kSwizzleZ).Abs()});
  Emit(IrMulAddIEEE, t, kWriteXY, {IRSource(t), IRSource(t, kSwizzleZ), IRSource::Float(1.5f)});
  Emit(IrMovFloat, place, kWriteXYZ, {IRSource(t, kYXWX)});
}

void ExpansionInfo::EmitScaledCounterUpdate(VRegInfo* place) {
  Emit(IrMulAddUint24, place, kWriteZ, {IRSource(place, kSwizzleW), IRSource::Int(6), IRSource(place, kSwizzleZ)});
  Emit(IrMovFloat, place, kWriteW, {IRSource::Int(0)});
}

bool ExpansionInfo::ExpandImageAccess() {
  const ImageOp* op = FindImageOp(inst.opcode);
  if (!op) return false;
  if (compiler->IsSwitchOn(Switch::Dx9Fetch4) && op->opcode[0] == IrFetch4) compiler->MissingStep("gathers of old programs");
  if (compiler->IsSwitchOn(Switch::CubeGradients) && op->flags & Gradients) compiler->MissingStep("gradients on cubes");
  if (compiler->IsSwitchOn(Switch::ArraySampleFixup) && op->flags & Load) compiler->MissingStep("layers out of range");

  const uint32_t token = inst.token, extended = inst.extended();
  const bool byRegister = token & kIndexed;
  const uint32_t id = inst.words.resourceId ? *inst.words.resourceId : token >> 16 & 255;
  const uint32_t sampler = inst.words.samplerId ? *inst.words.samplerId : token >> 24 & 15;
  if (!byRegister && id >= HwLimits::resourceIdLimit) compiler->FatalError(SCFatalResource);
  ILResource image = {};
  if (byRegister) {
    const uint32_t type = inst.words.resourceType ? *inst.words.resourceType : 0;
    image.kind = 1, image.dimension = type & 63, image.format = type >> 6 & 15;
  } else {
    image = cfg->images.At(id);
  }

  PrepareILDestination(inst.dst[0], 0);
  if (!image.kind && compiler->IsSwitchOn(Switch::AllowUndeclaredResources)) {
    WriteResult(IRSource::Float(0));
    return FlushQueuedInsts(true), true;
  }

  // Sources by role
  VRegInfo* place = CopySource(0);
  uint32_t next = 1;
  auto take = [&](bool present) { return present ? CopySource(next++) : nullptr; };
  VRegInfo* reference = take(op->flags & Compare);
  VRegInfo* lod = take(op->flags & (Lod | Bias));
  VRegInfo* gradientX = take(op->flags & Gradients);
  VRegInfo* gradientY = take(op->flags & Gradients);
  VRegInfo* offset = take(op->flags & Offset);
  VRegInfo* resourceReg = take(byRegister);
  VRegInfo* samplerReg = take(byRegister);

  // Coordinates
  const bool isLoad = op->flags & Load;
  const bool isCube = image.dimension == DimCube || image.dimension == DimCubeArray || image.dimension == DimCubePlusW;
  bool half = extended & ExtA16;
  const bool halfCube = isCube && half && !isLoad;
  if (isCube && !isLoad) ExpandCubeCoordinates(place, half), half = false;
  if (image.dimension == DimCubeArray) {
    if (isLoad) {
      EmitScaledCounterUpdate(place);
    } else {
      VRegInfo* layer = extended & ExtClamp && arraySlice_ ? arraySlice_ : place;
      arraySlice_ = nullptr;
      if (halfCube) Emit(IrFlt16ToFlt32, layer, kWriteW, {IRSource(layer, kSwizzleW)});
      Emit(IrRoundNearestEven, layer, kWriteW, {IRSource(layer, kSwizzleW)});
      Emit(IrMulAddIEEE, place, kWriteZ, {IRSource(layer, kSwizzleW), IRSource::Float(8), IRSource(place, kSwizzleZ)});
    }
  }
  const bool isArray =
      image.dimension == Dim1DArray || image.dimension == Dim2DArray || image.dimension == Dim2DMsaaArray;
  if (isArray && !isLoad && inst.opcode != IL_getlod) {
    const uint32_t c = image.dimension == Dim1DArray ? 1 : 2;
    Emit(half ? IrRoundNear_F16 : IrRoundNearestEven, place, SingleChannelMask(c), {IRSource(place)});
  }

  bool separate = op->separate[byRegister];
  const uint32_t opcode = separate ? op->separate[byRegister] : op->opcode[byRegister];
  separate |= op->flags & Offset && !(op->flags & Gather);
  if (!separate) {
    const uint32_t move = halfCube ? IrFlt16ToFlt32 : IrMovFloat;
    if (reference && op->flags & RefInZ) Emit(move, place, kWriteZ, {IRSource(reference, kSwizzleX)});
    if (reference && op->flags & RefInW) Emit(move, place, kWriteW, {IRSource(reference, kSwizzleX)});
    if (lod && op->flags & LodInW) Emit(move, place, kWriteW, {IRSource(lod, kSwizzleX)});
  }
  const uint32_t coordinates = extended >> 2 & 3 ? extended >> 2 & 3 : image.kind;     // 1 normalised, 2 in texels
  if (op->flags & Gather && compiler->family != 7) ShiftIntegerGather(place, id, image, coordinates, resourceReg);

  // The instruction
  const bool fromBuffer = isLoad && image.dimension == DimBuffer && inst.opcode == IL_load;
  IRInst* access = cfg->NewInst(fromBuffer ? uint32_t(byRegister ? IrLdBufferExt : IrLdBuffer) : opcode);
  uint32_t source = 0;
  auto add = [&](const IRSource& s) { SetSource(access, ++source, s); };
  uint32_t placeSwizzle = kIdentitySwizzle;
  if (image.dimension == Dim1DArray) placeSwizzle = WithChannel(placeSwizzle, 2, 1);
  add(IRSource(place, placeSwizzle));
  if (fromBuffer) {
    access->opData[3] = id;
  } else {
    access->SetMemIndexAndClearValid(id);
    access->opData[1] = image.dimension;
    access->opData[2] = image.format;
    if (separate && lod) add(IRSource(lod, kSwizzleX));
    if (separate && reference) add(IRSource(reference, kSwizzleX));
    if (gradientX) add(IRSource(gradientX)), add(IRSource(gradientY));
    if (offset) add(IRSource(offset));
  }
  if (byRegister) {
    add(IRSource(resourceReg, kXYYY));
    if (!isLoad) add(IRSource(samplerReg, kXYYY));
    access->resultFlags |= (extended & ExtIndirect ? 1 << 20 : 0) | (extended & ExtDirect ? 1 << 21 : 0) |
                           (extended & ExtNonUniformResource ? 1 << 22 : 0) |
                           (extended & ExtNonUniformSampler ? 1 << 23 : 0);
  } else if (!fromBuffer) {
    add(IRSource(LoadDescriptor(id, false)));
    if (!isLoad) add(IRSource(LoadDescriptor(sampler, true)));
  }
  access->srcCount = std::max<int32_t>(access->srcCount, source);
  SetImageFlags(access, extended, fromBuffer);
  if (!fromBuffer) {
    access->opData[3] = coordinates == 2 || isLoad;
    access->opData[5] = op->flags & Gather && !(op->flags & Packed) ? extended & 3 : 0;
    access->opData[9] = op->flags & Packed ? extended >> 22 & 7 : 0;
    if (const uint32_t* texels = inst.words.offsets)
      for (uint32_t c = 0; c < 3; ++c) SetSamplerField(access, 4 + c, *texels >> 8 * c & 255);
    access->sampler[4] = sampler;
  }

  // All channels of a temporary: what IL doesn't write stays.
  VRegInfo* result = NewTemp();
  access->SetDst(result, kWriteAll);
  EmitInst(access);
  if (extended & (ExtResidency | ExtWarning)) {
    IRInst* code = BuildInst(IrProjection, GetILRegister(regtype::SAMPLE_RETURN_CODE, 0), kWriteAll, {IRSource(result, kSwizzleW)});
    code->opData[0] = 1;
    EmitInst(code);
  }
  WriteResult(IRSource(result));
  return FlushQueuedInsts(true), true;
}

// Gathers from integer images choose their texels as if they were between two: half a texel is too much.
void ExpansionInfo::ShiftIntegerGather(VRegInfo* place, uint32_t id, const ILResource& image, uint32_t coordinates,
                                       VRegInfo* resourceReg) {
  const bool isFlat = image.dimension == Dim2D || image.dimension == Dim2DArray || image.dimension == DimCube ||
                      image.dimension == DimCubeArray;
  if (!isFlat || (image.format != FormatSint && image.format != FormatUint)) return;
  if (coordinates == 2) {
    Emit(IrAddFloat, place, kWriteXY, {IRSource(place), IRSource::Float(-0.5f)});
  } else if (coordinates == 1) {
    VRegInfo* size = QueryImage(id, image, IRSource::Int(0), resourceReg, false);
    for (uint32_t opcode : {uint32_t(IrInt2F), uint32_t(IrRecipIEEE)})
      for (uint32_t c = 0; c < 2; ++c) Emit(opcode, size, SingleChannelMask(c), {IRSource(size, Replicate(uint8_t(c)))});
    Emit(IrMulAddFloat, place, kWriteXY, {IRSource(size), IRSource::Float(-0.5f), IRSource(place)});
  }
}

void ExpansionInfo::SetSamplerField(IRInst* access, uint32_t field, uint32_t value) {
  uint32_t& word = access->sampler[field / 2];
  word = (word & ~(0xFFFFu << 16 * (field % 2))) | value << 16 * (field % 2);
}

void ExpansionInfo::SetImageFlags(IRInst* access, uint32_t extended, bool isBuffer) {
  if (isBuffer) {
    access->opData[10] |= (extended & ExtResidency ? 2 : 0) | (extended & ExtD16 ? 4 : 0);
    return;
  }
  static constexpr struct { uint32_t extended, flag; } kFlags[] = {
      {ExtResidency, 1 << 1}, {ExtClamp, 1 << 2}, {ExtWarning, 1 << 3}, {ExtD16, 1 << 4},
      {ExtA16, 1 << 5},       {ExtGa, 1 << 6},    {ExtG16, 1u << 31},
  };
  for (const auto& f : kFlags)
    if (extended & f.extended) access->opData[7] |= f.flag;
  if (extended & ExtLodNotZero) SetSamplerField(access, 3, 1);
  if (extended & ExtNoMerge) SetSamplerField(access, 7, 1);
}

// ---- Questions

// Width, height, depth or layers, levels
VRegInfo* ExpansionInfo::QueryImage(uint32_t id, const ILResource& image, const IRSource& level, VRegInfo* resourceReg,
                                    bool isUav) {
  VRegInfo* result = NewTemp();
  IRInst* query = BuildInst(resourceReg ? IrGetResourceEXT : IrGetResource, result, kWriteAll, {level});
  query->SetMemIndexAndClearValid(id);
  query->opData[1] = image.dimension;
  query->opData[2] = image.format;
  const bool readsDescriptor = resourceReg || !isUav;          // translation finds a UAV's by its number
  if (readsDescriptor) SetSource(query, 2, resourceReg ? IRSource(resourceReg, kXYYY) : IRSource(LoadDescriptor(id, false)));
  query->srcCount = 1 + readsDescriptor;
  EmitInst(query);
  return result;
}

bool ExpansionInfo::ExpandResourceInfo() {
  const bool byRegister = inst.token & kIndexed, isUav = inst.extended() >> 4 & 1;
  const uint32_t id = inst.words.resourceId ? *inst.words.resourceId : inst.token >> 16 & 255;
  ILResource image = {};
  if (byRegister) image.kind = 1, image.dimension = inst.words.resourceType ? *inst.words.resourceType & 63 : 0;
  else if (id < (isUav ? uint32_t(IRCFG::kMostUavs) : HwLimits::resourceIdLimit)) image = (isUav ? cfg->uavs : cfg->images).At(id);
  PrepareILDestination(inst.dst[0], 0);
  if (!image.kind) {
    WriteResult(IRSource::Float(0));
    return FlushQueuedInsts(true), true;
  }
  VRegInfo *level = CopySource(0), *resourceReg = byRegister ? CopySource(1) : nullptr;
  VRegInfo* result = QueryImage(id, image, IRSource(level), resourceReg, isUav);

  const uint32_t dimension = image.dimension;
  const bool hasOneSize = dimension == 1, hasTwoSizes = dimension == Dim2D || dimension == Dim2DMsaa;
  if (hasOneSize) Emit(IrMovFloat, result, kWriteY, {IRSource::Int(0)});
  if (hasTwoSizes) Emit(IrMovFloat, result, kWriteZ, {IRSource::Int(0)});
  if (dimension == DimCubeArray) Emit(IrDivU32, result, kWriteZ, {IRSource(result), IRSource::Int(6)});
  const bool staysInteger = (inst.token >> 24 & 15) == 1;
  if (!staysInteger)
    for (uint32_t c = 0; c < 4; ++c)
      if (!(hasOneSize && (c == 1 || c == 2)) && !((hasTwoSizes || dimension == Dim1DArray) && c == 2))
        Emit(IrInt2F, result, SingleChannelMask(c), {IRSource(result)});
  WriteResult(IRSource(result));
  return FlushQueuedInsts(true), true;
}

// ---- Buffers that are only read

bool ExpansionInfo::ExpandSrvLoad() {
  const bool isStruct = inst.opcode == IL_srv_struct_load, byRegister = inst.token & kIndexed;
  const uint32_t extended = inst.extended();
  const uint32_t id = inst.words.resourceId ? *inst.words.resourceId : inst.token >> 16 & 255;
  if (!byRegister && id >= HwLimits::resourceIdLimit) compiler->FatalError(SCFatalResource);
  PrepareILDestination(inst.dst[0], 0);
  if (!byRegister && !cfg->images.At(id).kind) {
    WriteResult(IRSource::Float(0));
    return FlushQueuedInsts(true), true;
  }
  static constexpr uint16_t kOpcodes[2][2] = {{IrLdSrvBufferEK, IrLdSrvBufferEKExt},
                                              {IrLdSrvStructBufferEK, IrLdSrvStructBufferEKExt}};
  VRegInfo *place = CopySource(0), *resourceReg = byRegister ? CopySource(1) : nullptr;
  IRInst* load = cfg->NewInst(kOpcodes[isStruct][byRegister]);
  ApplyIlDst(load, inst.dst[0]);
  SetSource(load, 1, IRSource(place, isStruct ? kXYYY : kSwizzleX));
  SetSource(load, 2, resourceReg ? IRSource(resourceReg, kXYYY) : IRSource(LoadDescriptor(id, false)));
  load->srcCount = std::max(load->srcCount, 2);
  load->opData[0] = extended & 15;
  load->opData[1] = extended >> 4 & 7;
  load->opData[3] = id;
  load->opData[8] = byRegister && inst.words.resourceType ? *inst.words.resourceType / 4 : cfg->images.At(id).stride;
  load->opData[10] |= (extended >> 7 & 1) << 1 | (extended >> 9 & 1) << 2;
  load->resultFlags |= (extended >> 8 & 1) << 21 | (extended >> 11 & 1) << 22;
  EmitInst(load);
  return FlushQueuedInsts(true), true;
}

}  // namespace sc
