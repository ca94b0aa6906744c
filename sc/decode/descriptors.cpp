// Descriptors as values: registers that hold them, and questions that their fields answer.
//
// A descriptor has four dwords, an image's eight. A register of the IL for them is one register of ours for each four.
//
//     load_descriptor imgdesc1, r0.x        D1a = resource r0.x, dwords 0 to 3; D1b = dwords 4 to 7
//     sample_ext r1, r2, imgdesc1, r3.x     r1 = IrFetchTextureMapExt r2, D1a, D1b, r3.x
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

namespace {

bool HoldsDescriptor(uint32_t type) { return type >= reg::imgDesc && type <= reg::bufUavDesc; }
bool HasTwoHalves(uint32_t type) { return type == reg::imgDesc || type == reg::imgUavDesc; }

// "_indirect". The same bit of other resources' word belongs to a format.
bool GivesAddress(const ILInstruction& inst) {
  if (inst.opcode == IL_srv_raw_load || inst.opcode == IL_srv_struct_load) return false;
  const bool isUav = IsUavOpcode(inst.opcode) || inst.opcode == IL_append_buf_alloc || inst.opcode == IL_append_buf_consume;
  return inst.extended() & FlagOf(Kw_ext_indirect, isUav ? AccessForm::Uav : AccessForm::Image);
}

}  // namespace

VRegInfo* ExpansionInfo::DescriptorHalf(const ILOperand& operand, uint32_t half) {
  return GetILRegister(regtype::Rt,
                       int32_t((operand.type - reg::imgDesc) << 20 | (operand.number & 0xFFFF) << 1 | half));
}

// The instruction's own number comes on top, unless it names a range of descriptors that the client binds.
ExpansionInfo::Choice ExpansionInfo::TakeChoice(uint32_t i, uint32_t id) {
  const ILOperand& operand = inst.src[i];
  if (!HoldsDescriptor(operand.type)) {
    VRegInfo* number = CopySource(i);
    if (GivesAddress(inst)) return {{number}, 0, 0, false, true};
    const bool isOfRange = compiler->limits->UsesFixedInternalBuffers();
    if (id && !isOfRange) Emit(IrAddInt, number, kWriteX, {IRSource(number, kSwizzleX), IRSource::Int(id)});
    return {{number}, 0, id, isOfRange, false, operand.type == reg::l};
  }
  if (!HasTwoHalves(operand.type)) return {{DescriptorHalf(operand, 0)}, 1};
  return {{DescriptorHalf(operand, 0), DescriptorHalf(operand, 1)}, 2};
}

VRegInfo* ExpansionInfo::LoadHalf(const Choice& choice, uint32_t half) {
  VRegInfo* dwords = NewTemp();
  Emit(IrLoadDwordAtAddr, dwords, kWriteAll, {IRSource(choice.reg[0]), IRSource::Int(16 * half)});
  return dwords;
}

// Behind `source`. Translation counts on as many halves as such instructions read.
void ExpansionInfo::AddChoice(IRInst* access, uint32_t& source, const Choice& choice, uint32_t halves, uint32_t flag) {
  if (choice.isAddress) {
    for (uint32_t half = 0; half < halves; ++half) SetSource(access, ++source, IRSource(LoadHalf(choice, half)));
    access->resultFlags |= flag;
    return;
  }
  if (!choice.halves) return SetSource(access, ++source, IRSource(choice.reg[0], kXYYY));
  if (choice.halves < halves) compiler->FatalError(SCFatalProgram);
  for (uint32_t half = 0; half < halves; ++half) SetSource(access, ++source, IRSource(choice.reg[half]));
  access->resultFlags |= flag;
}

// Four dwords of one that is known by its number, or that a source names.
IRSource ExpansionInfo::DescriptorDwords(DescriptorKind kind, uint32_t half, uint32_t id, const Choice* choice) {
  if (choice && choice->halves) return IRSource(choice->reg[half]);
  if (choice && choice->isAddress) return IRSource(LoadHalf(*choice, half));
  VRegInfo* dwords = NewTemp();
  IRInst* load = BuildInst(IrCbLoad, dwords, kWriteAll,
                           {IRSource(GetILRegister(regtype::cb, HalfTable(kind, half))),
                            choice ? IRSource(choice->reg[0], kSwizzleX) : IRSource::Int(id)});
  if (choice && choice->isOfRange) load->rangePlusOne() = choice->id + 1;
  load->isNamed() = !choice;
  EmitInst(load);
  return IRSource(dwords);
}

// The first dwords of what a question is about.
IRSource ExpansionInfo::AskedDescriptor(uint32_t id, const Choice* choice) {
  constexpr uint32_t kUav = 1 << 4, kMayDiffer = 1 << 19;
  const DescriptorKind kind =
      inst.opcode != IL_samplepos && inst.extended() & kUav ? UavDescriptor : ResourceDescriptor;
  const bool mayDiffer = choice && !choice->halves && inst.extended() & kMayDiffer;
  OpenTurns(mayDiffer, {choice});
  const IRSource descriptor = DescriptorDwords(kind, 0, id, choice);
  CloseTurns(mayDiffer);
  return descriptor;
}

bool ExpansionInfo::ExpandDescriptor() {
  const ILOperand& operand = inst.dst[0];
  if (!HoldsDescriptor(operand.type)) compiler->FatalError(SCFatalProgram);
  const uint32_t halves = HasTwoHalves(operand.type) ? 2 : 1;
  if (inst.opcode == IL_set_descriptor) {
    for (uint32_t half = 0; half < halves; ++half) {
      const IRSource value = ExpandSourceOperand(half);
      FlushQueuedInsts(false);
      Emit(IrMovFloat, DescriptorHalf(operand, half), MaskOf(operand), {value});
    }
    return true;
  }
  const Choice choice = {{CopySource(0)}};
  const DescriptorKind kind = operand.type == reg::samDesc                                         ? SamplerDescriptor
                              : operand.type == reg::imgUavDesc || operand.type == reg::bufUavDesc ? UavDescriptor
                                                                                                   : ResourceDescriptor;
  const bool isDivergent = inst.token >> 16 & 1;
  OpenTurns(isDivergent, {&choice});
  for (uint32_t half = 0; half < halves; ++half)
    Emit(IrMovFloat, DescriptorHalf(operand, half), kWriteAll, {DescriptorDwords(kind, half, 0, &choice)});
  CloseTurns(isDivergent);
  return true;
}

// ---- Lanes with different numbers
//
//     whileloop
//       if the lane's number is the first lane's
//         …
//         break
//       endif
//     endloop

void ExpansionInfo::OpenTurns(bool mayDiffer, std::initializer_list<const Choice*> choices) {
  if (!mayDiffer) return;
  OpenLoop();
  VRegInfo *first = NewTemp(), *same = NewTemp();
  Emit(IrMovFloat, same, kWriteX, {IRSource::Int(~0u)});
  const auto forEach = [&](auto&& use) {  // of all that tells descriptors apart
    for (const Choice* choice : choices) {
      const uint32_t count = choice->isConstant ? 0 : choice->halves ? 4 : choice->isAddress ? 2 : 1;
      for (VRegInfo* reg : choice->reg)
        for (uint32_t c = 0; reg && c < count; ++c) use(reg, c, IRSource(reg, Replicate(uint8_t(c))));
    }
  };
  forEach([&](VRegInfo*, uint32_t, const IRSource& number) {
    Emit(IrReadFirstLane, first, kWriteX, {number});
    Emit(IrSetEInt, first, kWriteX, {IRSource(first, kSwizzleX), number});
    Emit(IrAndInt, same, kWriteX, {IRSource(same, kSwizzleX), IRSource(first, kSwizzleX)});
  });
  OpenIf(IRSource(same), false);
  // What depends on the number stays in the turn.
  forEach([&](VRegInfo* reg, uint32_t c, const IRSource& number) {
    Emit(IrReadFirstLane, reg, SingleChannelMask(c), {number});
  });
}

void ExpansionInfo::CloseTurns(bool mayDiffer) {
  if (!mayDiffer) return;
  ExpandBreak();
  CloseIf();
  CloseLoop();
}

// ---- Questions

// How many elements a buffer has, or bytes if they are its elements. Some chips' descriptors always count bytes.
void ExpansionInfo::ExpandBufferInfo() {
  const bool isUav = inst.extended() >> 4 & 1, byRegister = inst.token & kIndexed;
  const uint32_t id = inst.words.resourceId ? *inst.words.resourceId : inst.token >> 16 & 255;
  PrepareILDestination(inst.dst[0], 0);
  const Choice choice = byRegister ? TakeChoice(0, id) : Choice();
  const IRSource descriptor = AskedDescriptor(id, byRegister ? &choice : nullptr);
  VRegInfo *count = NewTemp(), *stride = NewTemp();
  const IRSource records(count, kSwizzleX), size(stride, kSwizzleX);
  Emit(IrMovFloat, count, kWriteX, {descriptor[2]});
  const Vector<ILResource>& declared = isUav ? cfg->uavs : cfg->images;
  const bool isRaw =
      !byRegister && id < declared.size() && (isUav ? declared[id].kind : declared[id].mode) == ILResource::Raw;
  if (compiler->limits->UsesByteRecordCount() && !isRaw) {
    Emit(IrLshrInt, stride, kWriteX, {descriptor[1], IRSource::Int(16)});
    Emit(IrAndInt, stride, kWriteX, {size, IRSource::Int(0x3FFF)});
    Emit(IrMaxUInt, stride, kWriteX, {size, IRSource::Int(1)});  // without a stride, bytes are the elements
    Emit(IrDivU32, count, kWriteX, {records, size});
  }
  WriteResult(records);
  FlushQueuedInsts(true);
}

// Dword 3 has the count's logarithm. A descriptor without a format is that of no image.
IRSource ExpansionInfo::SampleCount(uint32_t id, const Choice* choice) {
  const IRSource descriptor = AskedDescriptor(id, choice);
  VRegInfo *count = NewTemp(), *format = NewTemp();
  const IRSource n(count, kSwizzleX), f(format, kSwizzleX);
  Emit(IrLshrInt, count, kWriteX, {descriptor[3], IRSource::Int(16)});
  Emit(IrAndInt, count, kWriteX, {n, IRSource::Int(15)});
  Emit(IrLshlInt, count, kWriteX, {IRSource::Int(1), n});
  Emit(IrLshrInt, format, kWriteX, {descriptor[1], IRSource::Int(20)});
  Emit(IrAndInt, format, kWriteX, {f, IRSource::Int(63)});
  Emit(IrCndEInt, count, kWriteX, {f, IRSource::Int(0), n});
  return n;
}

namespace {

constexpr uint32_t kRasterizer = 1 << 24, kUint = 1 << 25;

}  // namespace

// The image that `sampleinfo` and `samplepos` ask about has no samples, or isn't there: the answer is 0.
bool ExpansionInfo::AsksNoSamples(uint32_t id) const {
  if (inst.token & kRasterizer) return false;
  if (inst.token & kIndexedSampleInfo)
    return !IsMultisampled(inst.words.resourceType ? *inst.words.resourceType & 63 : 0);
  const Vector<ILResource>& declared = inst.extended() >> 4 & 1 ? cfg->uavs : cfg->images;
  return id >= declared.size() || !declared[id].kind || !IsMultisampled(declared[id].dimension);
}

void ExpansionInfo::ExpandSampleInfo() {
  const uint32_t id = inst.words.resourceId ? *inst.words.resourceId : inst.token >> 16 & 255;
  const bool byRegister = inst.token & kIndexedSampleInfo;
  PrepareILDestination(inst.dst[0], 0);
  VRegInfo* result = NewTemp();
  Emit(IrMovFloat, result, kWriteAll, {IRSource::Int(0)});
  if (inst.token & kRasterizer) {
    const HwLimits::BufferPlace table = compiler->limits->GetSamplePositionTable();
    Emit(IrCbLoad, result, kWriteX, {IRSource(GetILRegister(regtype::cb, table.id)), IRSource::Int(table.offset)});
  } else if (!AsksNoSamples(id)) {
    const Choice choice = byRegister ? TakeChoice(0, id) : Choice();
    Emit(IrMovFloat, result, kWriteX, {SampleCount(id, byRegister ? &choice : nullptr)});
  }
  if (!(inst.token & kUint)) Emit(IrInt2F, result, kWriteX, {IRSource(result, kSwizzleX)});
  WriteResult(IRSource(result));
  FlushQueuedInsts(true);
}

// `place` has the number of samples and where their positions begin.
// Without such a sample, it is the first position of all.
VRegInfo* ExpansionInfo::LoadSamplePosition(VRegInfo* place, VRegInfo* sample) {
  const IRSource x(place, kSwizzleX), y(place, kSwizzleY);
  VRegInfo *position = NewTemp(), *row = NewTemp();
  Emit(IrSetGTUint, place, kWriteX, {x, IRSource(sample, kSwizzleX)});
  Emit(IrAddInt, place, kWriteY, {y, IRSource(sample, kSwizzleX)});
  Emit(IrCndEInt, row, kWriteX, {x, IRSource::Int(0), y});
  const IRSource positions(GetILRegister(regtype::cb, compiler->limits->GetSamplePositionBuffer()));
  Emit(IrCbLoad, position, kWriteXY, {positions, IRSource(row, kSwizzleX)});
  return position;
}

// The client's table tells for each resource, and for the target, how many samples there are and where their positions
// begin in another buffer.
void ExpansionInfo::ExpandSamplePosition() {
  const uint32_t id = inst.words.resourceId ? *inst.words.resourceId : inst.token >> 16 & 255;
  const bool byRegister = inst.token & kIndexedSampleInfo, ofTarget = inst.token & kRasterizer;
  PrepareILDestination(inst.dst[0], 0);
  VRegInfo *sample = CopySource(0), *result = NewTemp(), *place = NewTemp();
  Emit(IrMovFloat, result, kWriteAll, {IRSource::Int(0)});
  if (!AsksNoSamples(id)) {
    const HwLimits::BufferPlace table = compiler->limits->GetSamplePositionTable();
    const Choice choice = byRegister ? TakeChoice(1, id) : Choice();
    const bool hasNumber = byRegister && !choice.halves && !choice.isAddress;
    const IRSource index = ofTarget    ? IRSource::Int(table.offset)
                           : hasNumber ? IRSource(choice.reg[0], kSwizzleX)
                                       : IRSource::Int(id);
    if (!ofTarget && compiler->limits->UsesFixedInternalBuffers()) {
      // There is no such table. The descriptor has a number, and positions for each number have as much room.
      const uint32_t bit = compiler->limits->GetSampleCountBit();
      const IRSource half = DescriptorDwords(ResourceDescriptor, 1, id, byRegister ? &choice : nullptr);
      const IRSource y(place, kSwizzleY);
      Emit(IrLshrInt, place, kWriteY, {half[bit / 32], IRSource::Int(bit % 32)});
      Emit(IrAndInt, place, kWriteY, {y, IRSource::Int(15)});
      Emit(IrMulLowInt, place, kWriteY, {y, IRSource::Int(compiler->limits->GetSamplePositionScale())});
    } else {
      Emit(IrCbLoad, place, kWriteXY, {IRSource(GetILRegister(regtype::cb, table.id)), index});
    }
    if (!ofTarget) Emit(IrMovFloat, place, kWriteX, {SampleCount(id, byRegister ? &choice : nullptr)});
    Emit(IrMovFloat, result, kWriteXY, {IRSource(LoadSamplePosition(place, sample))});
  }
  WriteResult(IRSource(result));
  FlushQueuedInsts(true);
}

}  // namespace sc
