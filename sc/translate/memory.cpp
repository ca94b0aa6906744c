// Memory: constants, UAVs, local memory, private arrays, and the fences between them.
//
// A store defines a state of the memory that it changes, and whoever comes later names the state that it must see. So
// the order of accesses is a matter of values like all else. States take no registers.
#include "sc/core/object_descriptor.h"
#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/oldir/images.h"
#include "sc/translate/translator.h"

namespace sc {

namespace {

// An access of so many dwords, by the opcode for one. The opcodes of a group stand in a row.
uint32_t OfDwords(uint32_t opcode, uint32_t dwords) { return opcode + dwords - 1; }

// A run of neighbouring channels. A count of 0 stands for an instruction that writes nothing, and
// callers leave early on it.
struct Range {
  uint32_t first, count;
};
// Gaps are counted in, because one access reads neighbouring dwords: a mask of x and z gives {0,
// 3}, and y is read for nothing. Callers test WritesChannel again before they hand out results.
Range WrittenRange(const IRInst* inst) {
  const int32_t first = FirstUsedChannel(inst->GetDstMask());
  if (first < 0) return {0, 0};
  return {uint32_t(first), uint32_t(LastWrittenChannel(inst->GetDstMask()) - first + 1)};
}

// The number of channels up to the last one that is selected, gaps included: a swizzle that
// selects x and z gives 3. Selectors from 4 up name no channel of the source.
uint32_t SelectedCount(uint32_t swizzle) {
  uint32_t count = 0;
  for (uint32_t c = 0; c < 4; ++c)
    if (ChannelOf(swizzle, c) < 4) count = c + 1;
  return count;
}

// Both widths of a compare-and-swap end in the same image opcode, since there the size of the data
// tells the width (see GiveWhatItFound). What isn't an atomic falls through the switch and becomes
// a store.
uint32_t OfImage(uint32_t opcode, uint32_t flags) {
  switch (opcode) {
    case op::BUFFER_ATOMIC_CMPSWAP: case op::BUFFER_ATOMIC_CMPSWAP_X2: return op::IMAGE_ATOMIC_CMPSWAP;
    case op::BUFFER_ATOMIC_FCMPSWAP: case op::BUFFER_ATOMIC_FCMPSWAP_X2: return op::IMAGE_ATOMIC_FCMPSWAP;
    case op::BUFFER_ATOMIC_U32: return op::IMAGE_ATOMIC_U32;
    case op::BUFFER_ATOMIC_I32: return op::IMAGE_ATOMIC_I32;
    case op::BUFFER_ATOMIC_F32: return op::IMAGE_ATOMIC_F32;
    case op::BUFFER_ATOMIC_U64: return op::IMAGE_ATOMIC_U64;
    case op::BUFFER_ATOMIC_I64: return op::IMAGE_ATOMIC_I64;
    case op::BUFFER_ATOMIC_F64: return op::IMAGE_ATOMIC_F64;
  }
  return flags & IrUavMip ? op::IMAGE_STORE_MIP : op::IMAGE_STORE;
}

// Atomics of local memory that give back what they found, and the same ones when nobody wants it.
uint32_t ReturningForm(uint32_t opcode, bool returns) {
  constexpr struct { uint16_t plain, returning; } kForms[] = {
      {op::DS_CMPSWAP_B32, op::DS_CMPSWAP_RTN_B32}, {op::DS_CMPSWAP_B64, op::DS_CMPSWAP_RTN_B64},
      {op::DS_CMPSWAP_F32, op::DS_CMPSWAP_RTN_F32}, {op::DS_CMPSWAP_F64, op::DS_CMPSWAP_RTN_F64},
      {op::DS_MSKOR_B32, op::DS_MSKOR_RTN_B32},     {op::DS_MSKOR_B64, op::DS_MSKOR_RTN_B64}};
  // Either form is recognised, so asking twice does no harm. An opcode outside the table, such as
  // DS_ATOMIC_U32, comes back as it was.
  for (const auto& form : kForms)
    if (opcode == form.plain || opcode == form.returning) return returns ? form.returning : form.plain;
  return opcode;
}

}  // namespace

// ---- Constant buffers

// A client may put single constants into user data.
bool IRTranslator::ConstantFromRegisters(IRInst* inst, uint32_t buffer) {
  // Only a row that is known here can be looked up. False means that no result has been set, and
  // the caller must go on to another route.
  uint32_t row;
  if (!inst->GetSrcLiteral(2, 0, &row)) return false;
  uint32_t found = 0, missing = 0;
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    // Constants are numbered by dwords: channel y of row 2 is 4 * 2 + 1 = 9.
    ++(interface->GetOffsetDescriptor(SCElementKind::ConstBuffer, buffer, 4 * row + c) ? found : missing);
  }
  // The direct route doesn't know which channels are read, and there may be no buffer that has the others.
  if (found && missing && TakesDirectRoute(compiler))
    CompileRetryState::LeaveDirectRoute(compiler, "a constant in user data");
  // All channels or none. The lookup has a loop of its own in front of the one that loads, so a
  // row that is there in part leaves neither instructions nor half a result behind.
  if (missing) return false;
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, interface->LoadConstant(buffer, 4 * row + c, block)->GetDst());
  return true;
}

// Routes are tried from the cheapest on: a descriptor, constants in user data, a choice among
// those by a register, and at last the buffer itself. There a known row gives a scalar load, and a
// row in a register gives a vector load, as each lane may want another one.
void IRTranslator::ConstantLoad(IRInst* inst) {
  const bool isNamed = IsConstBuffer(inst->GetParm(1));
  if (isNamed && DescriptorLoad(inst)) return;
  Range range = WrittenRange(inst);
  if (!range.count) return;
  // The range must start at x again, not just grow: y to w is {1, 3} and becomes {0, 4}. The
  // offsets of the results below are taken from `range.first`, so they stay right. The vector load
  // gets the widened range, too.
  if (range.count == 3) range = {0, 4};      // scalars come in powers of two
  const ConstantBuffer buffer = isNamed ? FindConstantBuffer(inst->GetParm(1)->dst().regNum())
                                        : ConstantBuffer{SCElementKind::ConstBuffer, RangeOf(inst)};
  // Without a number of its own in the interface, the buffer can't have constants in user data, so
  // both routes through them are closed.
  const bool hasNumber = buffer.id != SCInterface::kNoRange && !buffer.isOwn;
  if (hasNumber && ConstantFromRegisters(inst, buffer.id)) return;
  uint32_t row;
  constexpr uint32_t kMostRows = 1 << 16;  // that a scalar load's offset reaches
  const bool isKnown = inst->GetSrcLiteral(2, 0, &row);
  if (hasNumber && !isKnown)
    if (const SCInterfaceIdDescriptor* constants = interface->RowOfConstants(buffer.id))
      return ChosenConstant(inst, constants);
  SCInst* descriptor = isNamed ? LoadConstantBuffer(buffer)
                               : interface->LoadIndexed(buffer.kind, buffer.id, NumberIn(inst, 1), 4, block);
  SCOperand* value;
  // `row` may be used only if `isKnown`. A known row from 65536 on takes the other branch, where
  // the place stands in a register.
  if (isKnown && row < kMostRows) {
    SCInst* load = New(op::S_BUFFER_LOAD_DWORD, inst);
    build::Add(load, ScalarTemp(range.count));
    build::Add(load, descriptor);
    // In bytes: with rows of 16 bytes, a start of 0, row 3 and y as the first channel, this is 0 +
    // 48 + 4 = 52.
    build::Add(load, buffer.start + buffer.rowBytes * row + 4 * range.first);
    build::Add(load, 0);
    value = Place(load)->GetDst();
  } else {
    // If the rows match those of the descriptor, the hardware can multiply the index itself.
    // Otherwise the place in bytes is worked out here and passed as an offset.
    const bool hasRows = buffer.rowBytes == 16 && !buffer.start;  // as in the descriptor
    SCInst* load = New(OfDwords(op::BUFFER_LOAD_DWORD, range.count), inst);
    build::Add(load, VectorTemp(range.count));
    SetSource(load, 0, inst, 2, 0);
    if (!hasRows) {
      // The row is read from source 0 before that source is replaced by the sum. The shift takes
      // the place of a multiplication, so `rowBytes` must be a power of two: 16 gives a shift by
      // 4. Both instructions are placed before the load, which has only been made so far.
      SCInst* place = Emit(op::V_LSHL_B32, VectorTemp(), SrcOf(load, 0), __builtin_ctz(buffer.rowBytes));
      load->SetSrc(0, Emit(op::V_ADD_U32, VectorTemp(), place, buffer.start)->GetDst());
    }
    load->SetSrcImm(1, 0);
    load->SetSrc(2, descriptor->GetDst());
    SCInstMemBuf* access = load->As<SCInstMemBuf>();
    access->idxen = hasRows, access->offen = !hasRows;
    access->immOffset = 4 * range.first;
    if (hasRows) access->knownStride = buffer.rowBytes;
    value = Place(load)->GetDst();
  }
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, value, 4 * (c - range.first));
}

// … and a register may choose among them.
void IRTranslator::ChosenConstant(IRInst* inst, const SCInterfaceIdDescriptor* constants) {
  // The place is in bytes from the first constant of the row: 16 times the index, less 4 times the
  // first key. With a first key of 8 and index 3, that is 48 - 32 = 16.
  SCInst* place = Build(compiler, op::V_LSHL_B32, VectorTemp());
  SetSource(place, 0, inst, 2, 0);
  place->SetSrcImm(1, 4);
  Place(place);
  if (const uint32_t first = constants->offsets[0]->key) place = Emit(op::V_SUB_U32, VectorTemp(), place, 4 * first);
  SCInst* words = interface->LoadRowOfConstants(constants, block);
  // With a parent, `words` serves as the descriptor of a buffer load. Without one, ReadConstants
  // picks the channels out of `words` by the same place.
  if (!constants->offsets[0]->parent) return ReadConstants(inst, words, place);
  // The place is that of channel x, so the load starts there even if x isn't written, and channel
  // c is found at byte 4 * c.
  const uint32_t count = LastWrittenChannel(inst->GetDstMask()) + 1;
  SCInst* load = Emit(OfDwords(op::BUFFER_LOAD_DWORD, count), VectorTemp(count), place, 0, words);
  load->As<SCInstMemBuf>()->offen = 1;
  for (uint32_t c = 0; c < count; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, load->GetDst(), 4 * c);
}

// From an address of 64 bits and an offset, the same for all lanes.
void IRTranslator::ScalarLoad(IRInst* inst) {
  const int32_t last = LastWrittenChannel(inst->GetDstMask());
  if (last < 0) return;
  // Rounded up to a power of two, as scalar loads want it: z as the last channel loads four
  // dwords. The load starts at x whatever the mask says, and each dword loaded is given as a
  // result, asked for or not.
  const uint32_t dwords = last == 0 ? 1 : last == 1 ? 2 : 4;
  SCOperand *low = ScalarSource(inst, 1, 0), *high = ScalarSource(inst, 1, 1), *offset = ScalarSource(inst, 2, 0);
  SCInst* address = Emit(op::MERGE, ScalarTemp(2), low, high);
  SCInst* load = New(op::S_LOAD_DWORD, inst);
  build::Add(load, ScalarTemp(dwords));
  build::Add(load, address);
  build::Add(load, offset);
  build::Add(load, 0);
  Place(load);
  for (uint32_t c = 0; c < dwords; ++c) SetResult(inst, c, load->GetDst(), 4 * c);
}

// ---- UAVs

SCInst* IRTranslator::UavDescriptor(const IRInst* inst, uint32_t dwords) {
  // The descriptor may come with the instruction itself, in source 3. This must be asked first,
  // for then the UAV's number and the flags below have no say in it.
  if (inst->resultFlags & IrResultDescriptor) return DescriptorValue(inst, 3, dwords)->def;
  const uint32_t flags = inst->memFlags();
  if (flags & IrUavCounter) {
    // LoadCounter gets a pointer to this local value, or null if no register chooses the counter.
    const SCInterface::Choice which = flags & IrUavIndexed ? NumberIn(inst, 3) : SCInterface::Choice();
    return interface->LoadCounter(inst->uav(), flags & IrUavIndexed ? &which : nullptr, block);
  }
  // The instruction counts its stride in dwords, the interface in bytes: 3 becomes 12. Memory that
  // isn't structured passes 0.
  const uint32_t stride = inst->memKind() == ILResource::Structured ? 4 * inst->memStride() : 0;
  if (flags & IrUavIndexed)
    return interface->LoadIndexed(SCElementKind::Uav, inst->uav(), NumberIn(inst, 3), dwords, block, stride);
  return interface->Load(SCElementKind::Uav, inst->uav(), dwords, block, stride);
}

// Called with each access to a UAV that goes through a descriptor or an address. If a register
// chooses the UAV, the use is noted for more than one, as the number isn't known before run time.
void IRTranslator::MarkUavUse(const IRInst* inst, bool written) {
  if (inst->memFlags() & IrUavIndexed) MarkAllUavs(written, inst->uav());
  else compiler->shaderInfo->MarkUavUse(inst->uav(), written);
}

// One that a register chooses may be any that is declared, from the instruction's own number on.
void IRTranslator::MarkAllUavs(bool written, uint32_t first) {
  // Numbers without a kind aren't declared and are passed over. With 1, 3 and 5 declared and
  // `first` at 2, this marks 3 and 5.
  for (uint32_t id = first; id < ir->uavs.size(); ++id)
    if (ir->uavs[id].kind) compiler->shaderInfo->MarkUavUse(id, written);
}

// The data format is chosen for the channels that this access moves, which may be fewer than the
// element has. The number format has three bits. A format number beyond the last one for buffers
// ends the compilation.
void IRTranslator::SetFormat(SCInst* made, const IRInst* inst, uint32_t channels) {
  if (inst->dataFormat() > kMostBufferFormats) compiler->FatalError(SCFatalProgram);
  SCInstTbuf* access = made->As<SCInstTbuf>();
  access->dataFormat = FormatOfChannels(inst->dataFormat(), channels);
  access->numFormat = inst->numberFormat() & 7;
}

// Perhaps, if it isn't declared.
bool IRTranslator::HoldsIntegers(const Vector<ILResource>& resources, uint32_t id) {
  if (id >= resources.size() || !resources[id].kind) return true;
  return resources[id].format == FormatSint || resources[id].format == FormatUint;
}

constexpr uint32_t kAddress = 2;  // the source that has it

// Sets sources 0 and 1 and the way in which they are read: an address of 64 bits, the index of a
// typed element, an index with an offset, or an offset alone. Data and descriptor are left to the
// caller, because their places differ between loads and stores.
void IRTranslator::AddressBuffer(SCInst* made, const IRInst* inst) {
  SCInstMemBuf* access = made->As<SCInstMemBuf>();
  const uint32_t flags = inst->memFlags();
  if (flags & IrUavWideAddress) {
    access->addr64 = 1, access->idxen = access->offen = 0;
    SetSources(made, 0, inst, kAddress, 0, 2);
  } else if (inst->memKind() == ILResource::Typed) {
    access->idxen = 1, access->offen = 0;
    // With an index in a register the UAV could be one of several, so the format of the one named
    // proves nothing, and integers are assumed.
    access->integerData = flags & IrUavIndexed || HoldsIntegers(ir->uavs, inst->uav());
    SetSource(made, 0, inst, kAddress, 0);
  } else if (flags & IrUavStructured && inst->memMode() != 1) {
    access->idxen = access->offen = 1;
    access->knownStride = 4 * inst->memStride();
    SetSources(made, 0, inst, kAddress, 0, 2);
  } else {
    SetSource(made, 0, inst, kAddress, 0);
  }
  // No further offset from a scalar register. AccessGlobal, which doesn't come through here, has
  // one in this place.
  made->SetSrcImm(1, 0);
  const bool isNarrowStore = made->opcode == op::BUFFER_STORE_BYTE || made->opcode == op::BUFFER_STORE_SHORT;
  // Pixels that take turns see what others have just written.
  const bool takesTurns =
      compiler->stage() == SCStagePS && static_cast<const SCShaderInfoPS*>(compiler->shaderInfo)->popsFlag;
  access->glc =
      flags & IrUavCoherent2 || takesTurns || (isNarrowStore && compiler->IsSwitchOn(Switch::ByteStoreWorkaround));
  access->slc = flags & IrUavCoherent3 ? 1 : 0;
}

// Buffers of later chips have no addresses of 64 bits: such accesses go to memory without a descriptor.
uint32_t IRTranslator::OpcodeByAddress(const IRInst* inst, uint32_t bufferOpcode) {
  // Absent means that the access stays with the buffer opcode and needs a descriptor. Callers must
  // compare with it before they choose between AddressBuffer and AddressMemory, which set the
  // fields of different kinds of instruction.
  return inst->memFlags() & IrUavWideAddress ? compiler->targetInfo->GetVariantOpcode(bufferOpcode)
                                             : uint32_t(op::Absent);
}
// The address takes two dwords from the same source that AddressBuffer reads. There is no
// immediate offset here, which is why UavLoad starts such loads at channel x.
void IRTranslator::AddressMemory(SCInst* made, const IRInst* inst) {
  const uint32_t flags = inst->memFlags();
  SetSources(made, 0, inst, kAddress, 0, 2);
  made->SetSrcImm(1, 0);
  made->As<SCInstFlatBase>()->glc = flags & IrUavCoherent2 ? 1 : 0;
  made->As<SCInstFlatBase>()->slc = flags & IrUavCoherent3 ? 1 : 0;
}

// Of one dword. Dwords without a format have that of their opcode, where chips want one.
uint32_t IRTranslator::RawLoad(bool hasFormat) const {
  return hasFormat || !compiler->IsSwitchOn(Switch::BufferOpsForRaw) ? op::TBUFFER_LOAD_FORMAT_X
                                                                     : op::BUFFER_LOAD_DWORD;
}

// What no one writes is the same for all lanes, and for the scalar cache. False: not at that place.
bool IRTranslator::ScalarUavLoad(IRInst* inst, uint32_t first, uint32_t count) {
  // Each test that fails returns before anything is made, so UavLoad can go on as if this had not
  // been tried. After true, the results are set and the use is marked, and nothing is left to do.
  const uint32_t flags = inst->memFlags();
  uint32_t place;
  if (inst->memMode() != ILResource::kReadOnly && !(flags & IrUavConstant)) return false;
  if (flags & IrUavStructured && inst->memMode() != ILResource::kReadOnly) return false;
  // A choice by a register and wide addresses are left to the general route, and so is everything
  // on chips where scalar loads would need a check of their range.
  if (flags & (IrUavIndexed | IrUavWideAddress) || compiler->IsSwitchOn(Switch::RangeCheckScalarLoads)) return false;
  if (!inst->GetSrcLiteral(2, 0, &place)) return false;
  // The written channels y to w come as {1, 3} and are loaded as {0, 4}. The place and the offsets
  // of the results are both counted from the new `first`.
  if (count == 3) first = 0, count = 4;      // scalars come in powers of two
  SCInst* load = New(op::S_BUFFER_LOAD_DWORD, inst);
  build::Add(load, ScalarTemp(count));
  build::Add(load, UavDescriptor(inst, 4));
  // In bytes: a place of 32 with z as the first channel loads from 40.
  build::Add(load, place + 4 * first);
  build::Add(load, 0);
  Place(load);
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, load->GetDst(), 4 * (c - first));
  MarkUavUse(inst, false);
  return true;
}

// Private UAVs and images leave first, as neither is read through a buffer. Then a scalar load is
// tried, and what remains becomes a buffer load or, for a wide address on chips that want it, a
// load without a descriptor.
void IRTranslator::UavLoad(IRInst* inst) {
  if (IsPrivateUav(inst)) return AccessPrivateUav(inst, true);
  if (IsImageUav(inst)) return ImageUav(inst, inst->memFlags() & IrUavMip ? op::IMAGE_LOAD_MIP : op::IMAGE_LOAD, 0);
  // IrUavShorts also serves as the mask of the field for the width. So the width must be compared
  // as a whole: testing single bits could not tell bytes from shorts.
  const uint32_t flags = inst->memFlags(), width = flags & IrUavShorts;
  const bool isSigned = flags & IrUavSigned, typed = inst->memKind() == ILResource::Typed,
             hasStatus = flags & IrUavWideResult;
  Range range = WrittenRange(inst);
  if (!range.count) return;
  const bool narrow = width == IrUavBytes || width == IrUavShorts, hasFormat = !typed && !narrow && HasFormat(inst);
  // The scalar load has no room for a status and converts no formats, so accesses that need either
  // don't try it.
  if (!typed && !narrow && !hasFormat && !hasStatus && ScalarUavLoad(inst, range.first, range.count)) return;
  // Loads with a format deliver an element from its first channel on. Asked for y and z, the range
  // {1, 2} becomes {0, 3}. Raw dwords can start at y, by the immediate offset below.
  if (typed || hasFormat) range = {0, range.first + range.count};
  uint32_t opcode = OfDwords(typed ? uint32_t(op::BUFFER_LOAD_FORMAT_X) : RawLoad(hasFormat), range.count);
  if (width == IrUavBytes) opcode = isSigned ? op::BUFFER_LOAD_SBYTE : op::BUFFER_LOAD_UBYTE;
  if (width == IrUavShorts) opcode = isSigned ? op::BUFFER_LOAD_SSHORT : op::BUFFER_LOAD_USHORT;
  const bool byAddress = !hasFormat && !hasStatus && OpcodeByAddress(inst, opcode) != op::Absent;
  // The range goes back to x since AddressMemory sets no offset for the first channel. The opcode
  // is set anew as well, so that the variant is looked up for plain dwords and their new count.
  if (byAddress && !narrow) {
    range = {0, range.first + range.count};
    opcode = OfDwords(op::BUFFER_LOAD_DWORD, range.count);
  }

  SCInst* load = New(byAddress ? OpcodeByAddress(inst, opcode) : opcode, inst);
  if (hasFormat) SetFormat(load, inst, range.count);
  // The status takes one more dword behind the data: three channels with a status make four
  // dwords. Projection finds it there as the last dword of the result.
  build::Add(load, VectorTemp((narrow ? 1 : range.count) + hasStatus));
  if (byAddress) {
    AddressMemory(load, inst);
  } else {
    AddressBuffer(load, inst);
    if (!narrow && !typed) load->As<SCInstMemBuf>()->immOffset = 4 * range.first;
    // The status is written only if asked for, and the register above must then have the extra
    // dword.
    load->As<SCInstMemBuf>()->tfe = hasStatus;
    load->SetSrc(2, UavDescriptor(inst, 4)->GetDst());
  }
  if (inst->memMode() != ILResource::kReadOnly) AddState(load, inst, 1);   // else nobody changes it
  Place(load);
  // A byte or a short fills one dword, and each written channel gets that same dword.
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, load->GetDst(), narrow ? 0 : 4 * (c - range.first));
  MarkUavUse(inst, false);
}

// Stores and atomics. What an atomic returns is asked for by a projection.
void IRTranslator::UavStore(IRInst* inst) {
  if (IsPrivateUav(inst)) return AccessPrivateUav(inst, false);
  if (inst->memMode() == ILResource::kReadOnly) compiler->FatalError(SCFatalProgram);   // loads count on it
  const uint32_t flags = inst->memFlags(), width = flags & IrUavShorts, wide = flags & IrUav64 ? 1 : 0;
  // A store's data is counted by the swizzle of source 1, not by the mask of its destination.
  const uint32_t dwords = SelectedCount(inst->GetOperand(1)->swizzle);
  const bool typed = inst->memKind() == ILResource::Typed, isNarrow = width == IrUavBytes || width == IrUavShorts;
  const bool hasFormat = inst->opcode() == IrUavStore && !typed && !isNarrow && HasFormat(inst);
  // First the buffer opcode is found for every kind of access. Images and wide addresses are then
  // derived from it, so this switch is the one place that knows the operations.
  uint32_t opcode, atomicKind = 0;
  switch (inst->opcode()) {
    case IrUavStore:
      opcode = OfDwords(typed                                                              ? op::BUFFER_STORE_FORMAT_X
                        : hasFormat || !compiler->IsSwitchOn(Switch::BufferOpsForRaw) ? op::TBUFFER_STORE_FORMAT_X
                                                                                      : op::BUFFER_STORE_DWORD,
                        dwords);
      if (width == IrUavBytes) opcode = op::BUFFER_STORE_BYTE;
      if (width == IrUavShorts) opcode = op::BUFFER_STORE_SHORT;
      break;
    // The form for 64 bits stands right behind that for 32 bits, here and in the cases below, so
    // `wide` is added to the opcode.
    case IrUavCmpSt: opcode = op::BUFFER_ATOMIC_CMPSWAP + wide; break;
    case IrUavFcmpSt: opcode = op::BUFFER_ATOMIC_FCMPSWAP + wide; break;
    case IrUavReadXchg: opcode = op::BUFFER_ATOMIC_U32 + wide, atomicKind = atomic::Swap; break;
    case IrUavFmin: opcode = op::BUFFER_ATOMIC_F32 + wide, atomicKind = atomic::Min; break;
    case IrUavFmax: opcode = op::BUFFER_ATOMIC_F32 + wide, atomicKind = atomic::Max; break;
    case IrUavAtomic:
      opcode = (flags & IrUavSigned ? op::BUFFER_ATOMIC_I32 : op::BUFFER_ATOMIC_U32) + wide;
      // Dividing by the lowest bit of the mask moves the field down to bit 0. Were the mask 0xF00,
      // its lowest bit would be 0x100, and flags of 0x300 would give 3.
      atomicKind = flags / (IrUavOperation & -IrUavOperation) & 15;
      if (flags & IrUavCounter) opcode = atomicKind == atomic::Add ? op::BUFFER_APPEND : op::BUFFER_CONSUME;
      break;
    default: compiler->Unsupported(inst->opInfo->name());
  }
  if (IsImageUav(inst)) return ImageUav(inst, OfImage(opcode, flags), atomicKind);
  const uint32_t byAddress = hasFormat ? uint32_t(op::Absent) : OpcodeByAddress(inst, opcode);
  SCInst* store = New(byAddress != op::Absent ? byAddress : opcode, inst);
  if (hasFormat) SetFormat(store, inst, dwords);
  // The new state is the first result for now. If a projection later asks for what an atomic
  // found, GiveWhatItFound moves the state to the second place.
  NewState(store, inst);
  if (byAddress != op::Absent) AddressMemory(store, inst);
  else AddressBuffer(store, inst);
  // Data is source 2, and so the descriptor is source 3 here, while it is source 2 in loads. Bytes
  // and shorts take one dword, however many channels the swizzle selects.
  SetSources(store, 2, inst, 1, 0, isNarrow ? 1 : dwords);
  if (byAddress != op::Absent) {
    store->As<SCInstFlatBase>()->atomicKind = atomicKind;
  } else {
    store->SetSrc(3, UavDescriptor(inst, 4)->GetDst());
    store->As<SCInstMemBuf>()->atomicKind = atomicKind;
  }
  // The last source of the instruction names the state of the memory before the store. It goes
  // behind the sources that the opcode itself has.
  AddState(store, inst, inst->srcCount);
  Place(store);
  MarkUavUse(inst, true);
}

// ---- Local memory. Most chips want its size in M0.

SCInst* IRTranslator::LdsLimit() {
  // Null means that this chip needs no limit, and callers then add no M0. A limit that is known
  // already is used again rather than set up twice.
  if (!compiler->targetInfo->NeedsLdsLimitInit()) return nullptr;
  SCInst* known = cfg->known.fromHardware[HwLdsLimit];
  return known ? known : compiler->targetInfo->EmitLdsLimitInit();
}

namespace {

// Whether the counter's place can stand in the instruction.
bool IsKnownCounter(const IRInst* inst, uint32_t* number) {
  // The place in bytes must fit into 16 bits, so numbers up to 16383 pass. The product has 64 bits
  // because 0x40000000 times 4 would be 0 in 32 bits and would pass as well.
  return inst->GetSrcLiteral(1, 0, number) && 4 * uint64_t(*number) < 1 << 16;
}

}  // namespace

// The part of the memory of all groups that is the program's: M0 has its first byte in the upper half, its size in the
// lower one. Counters may have a part of their own.
SCInst* IRTranslator::GdsRange(const IRInst* inst) {
  const SCShaderDescription* stage = compiler->description();
  SCInst* range = stage->gdsSize ? Emit(op::S_MOV_B32, ScalarTemp(), stage->gdsBase << 16 | stage->gdsSize)
                                 : interface->Load(GdsRangeKind(inst), 0, 1, block);
  uint32_t counter;
  if (IsCounter(inst) && !IsKnownCounter(inst, &counter)) {
    // The counter's place is known at run time only: the part begins there.
    SCInst* bytes = Emit(op::S_LSHL_B32, ScalarTemp(), ScalarSource(inst, 1, 0), 2);
    // Adding this raises the base in the upper half and lowers the size in the lower half by the
    // same number of bytes. Counter 3 lies at byte 12: base 0x100 and size 0x40, together
    // 0x01000040, become 0x010C0034.
    SCInst* moved = Emit(op::S_SUB_U32, ScalarTemp(), Emit(op::S_LSHL_B32, ScalarTemp(), bytes, 16), bytes);
    range = Emit(op::S_ADD_U32, ScalarTemp(), range, moved);
  }
  return Emit(op::S_MOV_B32, Register{kind::M0Temp}, range);
}

// The wave's turn at counters. Kernels have it beside the group's size; pixel programs, and vertex programs that stand
// for themselves, have the wave's number. Null: the hardware gives none.
SCInst* IRTranslator::Turn() {
  const SCShaderInfo* info = compiler->shaderInfo;
  switch (compiler->stage()) {
    // The operand of the bit field extract has the first bit in its lower half and the width in
    // its upper one: 12 bits from bit 6 on. An input of 0x1C5 gives 7.
    case SCStageCS: return Emit(op::S_BFE_U32, ScalarTemp(), HardwareInput(HwGroupSize), 6 | 12 << 16);
    case SCStagePS: return Emit(op::S_AND_B32, ScalarTemp(), HardwareInput(HwWaveCount), 0xFFF);
    case SCStageVS:
      if (info->GetHwStageMode() == SCModeVertex && !info->UsesMergedStage() && !info->GetBatchSize())
        return HardwareInput(HwWaveCount);
  }
  return nullptr;
}

// Waves add to a counter in the order in which they were started. M0 has the counter's place and the wave's turn; those
// without one come first.
void IRTranslator::OrderedCount(IRInst* inst) {
  SCInst* turn = Turn();
  // Without a turn the order can't be kept on the direct route, so the compilation leaves it here.
  if (!turn && TakesDirectRoute(compiler)) CompileRetryState::LeaveDirectRoute(compiler, "ordered_count");
  // The counter's place goes to the upper half of M0, the turn to the lower one. Place 0x20 and
  // turn 5 give 0x00200005.
  SCInst* place = Emit(op::S_LSHL_B32, ScalarTemp(), ScalarSource(inst, 2, 0), 16);
  if (turn) place = Emit(op::S_OR_B32, ScalarTemp(), place, turn);
  SCInst* m0 = Emit(op::S_MOV_B32, Register{kind::M0Temp}, place);

  SCInst* count = New(op::DS_ORDERED_COUNT, inst);
  SCInstDataShare* access = count->As<SCInstDataShare>();
  // Indexed by two bits: 0 sets neither flag, 1 releases, 2 releases and is done. The entry for 3
  // isn't listed and is therefore 0.
  constexpr uint32_t kModes[4] = {0, 1, 3};  // release, done
  const uint32_t counts = compiler->stage() == SCStageVS ? 8 : compiler->stage() == SCStagePS ? 4 : 0;   // whose turns
  access->gds = 1;
  access->offset0 = 4 * inst->counterPlace();
  // The end of the turn has the lowest two bits, the stage the next two, and the operation those
  // from bit 4 on. A pixel program with end 2 and operation 1 gives 3 | 4 | 16 = 23.
  access->offset1 = kModes[inst->turnEnd() & 3] | counts | inst->atomicKind() << 4;
  SCInst* value = Build(compiler, op::V_MOV_B32, VectorTemp());
  SetSource(value, 0, inst, 1, 0);
  build::Add(count, Place(value));
  // Sources from 3 on are states of memory. They must be added after the value and before M0.
  for (uint32_t i = 3; i <= uint32_t(inst->srcCount); ++i) AddState(count, inst, i);
  build::Add(count, m0);
  build::Add(count, VectorTemp());
  SetResult(inst, 0, Place(count)->GetDst());
}

// A counter whose place is known at run time only: one lane adds for all of them, and they get what it found.
void IRTranslator::CountLocally(IRInst* inst) {
  // Counters are dwords, so the number becomes a place in bytes. With five active lanes and a
  // counter at 10, memory is left at 15 and every lane gets 10.
  SCInst* place = Emit(op::S_LSHL_B32, ScalarTemp(), ScalarSource(inst, 1, 0), 2);
  SCInst* lanes = Emit(op::ACTIVE_LANE_COUNT, ScalarTemp());
  SCInst* made = New(op::DS_ATOMIC_U32, inst);
  SCInstDataShareAtomic* atomic = made->As<SCInstDataShareAtomic>();
  atomic->atomicKind = inst->opcode() == IrLdsConsume ? atomic::Sub : atomic::Add;
  atomic->singleLane = 1;
  build::Add(made, place), build::Add(made, lanes);
  for (uint32_t i = 2; i <= uint32_t(inst->srcCount); ++i) AddState(made, inst, i);
  if (SCInst* m0 = LdsLimit()) build::Add(made, m0);
  build::Add(made, VectorTemp());
  Place(made);
  // The one lane that did the work has the result in a vector register, and reading it into a
  // scalar register gives it to the others. Projection knows of this step and looks behind it for
  // the atomic.
  SetResult(inst, 0, Emit(op::V_READFIRSTLANE_B32, ScalarTemp(), made)->GetDst());
}

// In front of the memory's state that an atomic operation gives.
void IRTranslator::GiveWhatItFound(SCInst* made) {
  // The state must be copied to the second place before the first is overwritten with the register
  // for the value.
  made->SetDst(1, made->GetDst());
  uint32_t size = made->row().dstSize;
  if (made->IsImage()) {  // the channels tell how wide a texel is
    const bool compares = made->opcode == op::IMAGE_ATOMIC_CMPSWAP || made->opcode == op::IMAGE_ATOMIC_FCMPSWAP;
    // A compare-and-swap brings two values, the new one and the one to compare with, but gives
    // back one. So 8 bytes of data mean a texel of 4.
    size = made->src(2).size / (compares ? 2 : 1);
  }
  made->SetDstRegSized(0, kind::VectorTemp, compiler->NewRegister(kind::VectorTemp), size);
  // On a buffer atomic this bit asks for the old value. Data share operations say it by their
  // opcode instead.
  if (SCInstMemBuf* buffer = made->As<SCInstMemBuf>()) buffer->glc = 1;
  if (made->IsDataShare()) made->SetOpcode(ReturningForm(made->opcode, true));
}

void IRTranslator::DataShare(IRInst* inst) {
  const OpcodeInfo* info = inst->opInfo;
  const uint32_t opcode = inst->opcode();
  const bool returnsWhole =
      opcode == IrLDSReadXchg || opcode == IrLDSReadXchg64 || opcode == IrGDSReadXchg || opcode == IrGDSReadXchg64;
  const bool named = (opcode >= IrLDSAtomicU32 && opcode <= IrLDSAtomicF64) ||
                     (opcode >= IrLDSReadAtomicU32 && opcode <= IrLDSReadAtomicF64) ||
                     (opcode >= IrGDSAtomicU32 && opcode <= IrGDSReadAtomicF64);

  // Made here for the plain case. OrderedCount and CountLocally build their own instruction and
  // leave this one out of the block.
  SCInst* made = New(info->machineOpcode(), inst);
  SCInstDataShare* access = made->As<SCInstDataShare>();
  access->gds = info->isGds();
  access->atomicKind =
      returnsWhole ? uint32_t(atomic::Swap) : named ? inst->atomicKind() & 15 : 0;
  if (opcode == IrLDSWriteRel) access->offset1 = inst->secondDistance();
  if (opcode == IrGdsOrderedCount) return OrderedCount(inst);
  if (opcode == IrLDSRead) NotePatchRead(inst);
  // The first `count` sources are operands, and those behind them are states. `k` counts the
  // sources of the machine instruction.
  uint32_t count = info->NumSrcOperands(inst), k = 0, counter;
  if (IsCounter(inst) || IsLocalCounter(inst)) {
    // A known place goes into the offset, and no address is needed. If it isn't known, a counter
    // in global memory is reached through M0, whose range GdsRange moves, while one in local
    // memory needs CountLocally.
    if (IsKnownCounter(inst, &counter)) access->offset0 = 4 * counter;
    else if (IsLocalCounter(inst)) return CountLocally(inst);
  } else {
    for (uint32_t i = 1; i <= count; ++i) {
      // An operand of 8 bytes takes two neighbouring channels, and one of up to 4 bytes takes a
      // single channel.
      const uint32_t size = made->GetSrcSizeLimit(k);
      SetSources(made, k++, inst, i, 0, size > 4 ? size / 4 : 1);
    }
  }
  for (uint32_t i = count + 1; i <= uint32_t(inst->srcCount); ++i) AddState(made, inst, i);
  if (SCInst* m0 = info->isGds() ? GdsRange(inst) : LdsLimit()) build::Add(made, m0);

  if (!inst->HasValueDst()) {
    made->SetOpcode(ReturningForm(made->opcode, false));   // Projection asks for what it found
    NewState(made, inst);
    // These two have a result by their opcode even if nobody wants it, so the register for it is
    // made at once. Projection sees two results then and doesn't ask again.
    if (made->opcode == op::DS_WRAP_RTN_B32 || made->opcode == op::DS_CONDXCHG32_RTN_B64) GiveWhatItFound(made);
  } else {
    const uint32_t dwords = (made->row().dstSize + 3) / 4;
    build::Add(made, VectorTemp(dwords));
    const int32_t first = FirstUsedChannel(inst->GetDstMask());
    // If more channels are written than dwords come back, the dwords repeat: with two dwords and a
    // mask of xyzw, z gets byte 0 and w byte 4.
    for (uint32_t c = 0; c < 4; ++c)
      if (inst->WritesChannel(c)) SetResult(inst, c, made->GetDst(), 4 * ((c - first) % dwords));
  }
  Place(made);
}

// ---- Private memory: each lane's own dwords in the scratch buffer. Arrays have rows, private UAVs bytes.

void IRTranslator::PrivateLoad(IRInst* inst) {
  // Registers of type g lie in memory that a group of patches shares, and other arrays in the
  // lane's own scratch memory. A load names the array in source 1, a store in its destination.
  if (inst->GetParm(1)->DstType() == regtype::G) return AccessGlobal(inst, true);
  AccessArray(inst, inst->GetParm(1)->dst().regNum(), true);
}

void IRTranslator::PrivateStore(IRInst* inst) {
  if (inst->DstType() == regtype::G) return AccessGlobal(inst, false);
  if (inst->DstType() != regtype::SMB) compiler->FatalError(SCFatalProgram);
  AccessArray(inst, inst->dst().regNum(), false);
}

// g[…]: rows of the memory off the chip that a group of patches has. Its hull program fills them, domain programs read
// them, too.
void IRTranslator::AccessGlobal(IRInst* inst, bool load) {
  constexpr uint32_t kBuffer = 40;
  const bool isHull = compiler->stage() == SCStageHS, isDomain = compiler->stage() == SCStageDS;
  // Hull programs may load and store, domain programs may load. Other stages, or a stage mode
  // without this memory, end the compilation.
  if (!compiler->limits->GetStageModeBits() || !(isHull || (load && isDomain))) compiler->FatalError(SCFatalProgram);
  SCInst* address = Build(compiler, op::V_LSHL_B32, VectorTemp());     // the index counts dwords
  SetSource(address, 0, inst, 2, 0);
  address->SetSrcImm(1, 2);
  Place(address);
  SCInst* buffer = interface->LoadGlobalDescriptor(kBuffer, block);
  SCOperand* state = nullptr;
  // One access for each run of neighbouring written channels, so that a store doesn't touch the
  // gaps. A mask of x, z and w gives an access to x and one to z and w. A gap moves on by one
  // channel: `count` must not stay 0, or the loop would stand still.
  for (uint32_t first = 0, count; first < 4; first += count) {
    for (count = 0; first + count < 4 && inst->WritesChannel(first + count);) ++count;
    if (!count) { count = 1; continue; }
    SCInst* access = New(OfDwords(load ? op::BUFFER_LOAD_DWORD : op::BUFFER_STORE_DWORD, count), inst);
    // A store has its data between the offset and the descriptor, so the places are counted along.
    uint32_t next = 0;
    access->SetSrc(next++, address->GetDst());
    access->SetSrc(next++, HardwareInput(HwOffChip)->GetDst());
    if (!load) SetSources(access, next++, inst, 1, first, count);
    access->SetSrc(next, buffer->GetDst());
    SCInstMemBuf* fields = access->As<SCInstMemBuf>();
    fields->idxen = 0, fields->offen = fields->glc = 1;
    fields->immOffset = 4 * first;
    // The first access names the state that the instruction names, and a later store names the
    // state its forerunner left. Loads don't set `state`, so all of them see the same memory.
    if (state) build::Add(access, state);
    else AddState(access, inst, load ? 1 : inst->srcCount);
    if (load) {
      build::Add(access, VectorTemp(count));
      for (uint32_t c = 0; c < count; ++c) SetResult(inst, first + c, access->GetDst(), 4 * c);
    } else {
      state = NewState(access, inst);
    }
    Place(access);
  }
}

void IRTranslator::AccessArray(IRInst* inst, uint32_t array, bool load) {
  ScratchGlobalObjectDescriptor* object = cfg->GetScratchGlobalDescriptor(array);
  if (!object) compiler->FatalError(SCFatalProgram);
  const uint32_t base = uint32_t(object->GetAbsoluteOffset()), stride = 4 * object->stride;
  uint32_t row = 0;
  SCOperand* address = nullptr;
  // A known row is folded into the offset, and `address` stays null. With a row in a register,
  // `row` is 0 and the offset is that of the array alone.
  if (!inst->GetSrcLiteral(2, 0, &row)) {
    SCInst* scaled = Build(compiler, op::V_MUL_LO_U32, VectorTemp());
    SetSource(scaled, 0, inst, 2, 0);
    scaled->SetSrcImm(1, stride);
    // A stride of 16 bytes becomes a shift by 4. The multiplication then isn't placed, while a
    // stride of 12 keeps it.
    if (!(stride & (stride - 1))) {
      SCInst* shifted = Build(compiler, op::V_LSHL_B32, VectorTemp(), SrcOf(scaled, 0), __builtin_ctz(stride));
      scaled = shifted;
    }
    address = Place(scaled)->GetDst();
  }
  // With a base of 64, rows of 16 bytes and row 3, the offset is 64 + 48 = 112.
  AccessPrivate(inst, load, address, base + stride * row, 4);
}

void IRTranslator::AccessPrivateUav(IRInst* inst, bool load) {
  assert(load || inst->opcode() == IrUavStore);
  const uint32_t width = inst->memFlags() & IrUavShorts;
  const ObjectDescriptor* object = cfg->GetScratchGlobalDescriptor(privateUavs_.At(inst->uav()));
  const uint32_t base = uint32_t(object->GetAbsoluteOffset());
  uint32_t place = 0;
  SCOperand* address = nullptr;
  if (!inst->GetSrcLiteral(2, 0, &place)) {
    // The address counts bytes already, so it is just brought into a vector register.
    SCInst* copy = Build(compiler, op::V_MOV_B32, VectorTemp());
    SetSource(copy, 0, inst, 2, 0);
    address = Place(copy)->GetDst();
  }
  const bool narrow = width == IrUavBytes || width == IrUavShorts;
  // Channels that don't fill a dword need a conversion and thus a typed access. Bytes and shorts
  // are left out, because scratch memory has opcodes for them.
  if (!narrow && BytesOfChannel(inst->dataFormat()) != 4) return AccessPrivateFormat(inst, load, address, base + place);
  AccessPrivate(inst, load, address, base + place, width == IrUavBytes ? 1 : width == IrUavShorts ? 2 : 4);
}

// Neighbouring dwords of a lane lie apart, so each channel has an access of its own.
void IRTranslator::AccessPrivate(IRInst* inst, bool load, SCOperand* address, uint32_t first, uint32_t size) {
  if (!needsScratch_) compiler->FatalError(SCFatalProgram);  // an array without rows
  const SCTargetInfo* target = compiler->targetInfo;
  const bool isSigned = inst->IsUavOp() && inst->memFlags() & IrUavSigned;
  // The state is taken from the last source. It is handed to FinishPrivate, which replaces it
  // after each store, so that the stores of one instruction form a chain.
  SCOperand* state = load ? nullptr : ResultOf({inst->GetParm(inst->srcCount), 0}).opnd;
  for (uint32_t c = 0; c < 4; ++c) {
    // What a load moves is told by its mask, and what a store moves by the swizzle of its data.
    // For arrays the next line also asks for the mask of the store.
    if (load ? !inst->WritesChannel(c) : ChannelOf(inst->GetOperand(1)->swizzle, c) > 3) continue;
    if (!load && !inst->IsUavOp() && !inst->WritesChannel(c)) continue;
    SCInst* access =
        New(load ? target->GetScratchLoadOpcode(size, isSigned) : target->GetScratchStoreOpcode(size), inst);
    if (load) NewResult(access, inst, c);
    else NewState(access, inst);
    // With an offset of 112, channel z lies at 120. Bytes and shorts have one place, so every
    // written channel of such a load reads it, and a store ends after its first channel.
    AddressPrivate(access, address, size < 4 ? first : first + 4 * c);
    if (!load) SetSource(access, 2, inst, 1, c);
    FinishPrivate(access, inst, state);
    if (!load && size < 4) break;
  }
}

// … and so has each dword of an element with a format.
void IRTranslator::AccessPrivateFormat(IRInst* inst, bool load, SCOperand* address, uint32_t place) {
  if (!needsScratch_) compiler->FatalError(SCFatalProgram);
  // The number of channels in one dword: two of 16 bits, four of 8 bits. Formats that give no size
  // for a channel count as one dword for all four.
  const uint32_t bytes = BytesOfChannel(inst->dataFormat()), inDword = bytes ? 4 / bytes : 4;
  SCOperand* state = load ? nullptr : ResultOf({inst->GetParm(inst->srcCount), 0}).opnd;
  // The place moves on in the loop's head, so a dword that is skipped still counts. With channels
  // of 16 bits and w alone loaded, the first dword is passed over, and the second is read at
  // `place` + 4 with two channels.
  for (uint32_t first = 0; first < 4; first += inDword, place += 4) {
    uint32_t count = 0;
    for (uint32_t c = 0; c < inDword; ++c)
      if (load ? inst->WritesChannel(first + c) : ChannelOf(inst->GetOperand(1)->swizzle, first + c) < 4) count = c + 1;
    if (!count) continue;
    SCInst* access = New(OfDwords(load ? op::TBUFFER_LOAD_FORMAT_X : op::TBUFFER_STORE_FORMAT_X, count), inst);
    SetFormat(access, inst, count);
    if (load) {
      build::Add(access, VectorTemp(count));
      for (uint32_t c = 0; c < count; ++c)
        if (inst->WritesChannel(first + c)) SetResult(inst, first + c, access->GetDst(), 4 * c);
    } else {
      NewState(access, inst);
      SetSources(access, 2, inst, 1, first, count);
    }
    AddressPrivate(access, address, place);
    FinishPrivate(access, inst, state);
  }
}

// A place that the instruction can't encode has to go into the register: added to the address if
// there is one, or else as the whole address. It must not be given in both ways, or it would count
// twice.
void IRTranslator::AddressPrivate(SCInst* access, SCOperand* address, uint32_t place) {
  const bool encodable = access->CanEncodeOffset(place);
  if (encodable) access->SetImmediateOffset(place);
  if (address) access->SetSrc(0, encodable ? address : Emit(op::V_ADD_U32, VectorTemp(), place, address)->GetDst());
  else access->SetSrcImm(0, encodable ? 0 : place);
}

// `state`: that of the memory before a store, and then behind it; null for a load.
void IRTranslator::FinishPrivate(SCInst* access, const IRInst* inst, SCOperand*& state) {
  // `state` is a reference, so what a store leaves here is what the caller's next store finds. A
  // load names the state in source 1 and changes nothing.
  if (!state) {
    compiler->targetInfo->SetupScratchLoad(access);
    AddState(access, inst, 1);
  } else {
    compiler->targetInfo->SetupScratchStore(access);
    if (state->IsSpecialRegKind()) build::Add(access, state);
    state = access->GetDst();
  }
  Place(access);
}

// ---- Order

void IRTranslator::Fence(IRInst* inst) {
  SCInst* fence = New(op::FENCE, inst);
  SCInstInternalMisc* misc = fence->As<SCInstInternalMisc>();
  misc->waits = inst->waits() != 0;
  misc->secondWait = inst->isForGroup() != 0;
  // One state stands for all memories at this point, and each channel of the result names it. The
  // states before the fence are its sources, so the accesses that gave them stay in front of it.
  fence->SetDstRegSized(0, kind::AnyState, 0, 4);
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, fence->GetDst());
  for (uint32_t i = 1; i <= uint32_t(inst->srcCount); ++i) AddState(fence, inst, i);
  Place(fence);
}

// A further result of the instruction that source 1 names: a memory's state behind a fence, or what an atomic operation
// found in memory.
void IRTranslator::Projection(IRInst* inst) {
  IRInst* from = WriterOf(inst, 1);
  // The register has to be looked up by a channel that the writer set: its first written one, or 0
  // for an instruction without a value.
  const uint32_t known = from->HasValueDst() ? std::max(FirstUsedChannel(from->GetDstMask()), 0) : 0;
  SCOperand* operand = ResultOf({from, known}).opnd;
  SCInst* made = operand->def;
  if (from->opcode() == IrTransformVertices) {           // another vertex
    // The results of each vertex take four places behind the first one: channel y of vertex 1 is
    // result 1 + 4 + 1 = 6.
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, made->GetDst(1 + 4 * inst->resultNumber() + c));
    return;
  }
  if (from->opInfo->isFenceOrTimer()) {
    // Each projection adds one more result behind those that are there, so memories get states of
    // their own from the same fence.
    NewState(made, inst, made->GetNumDsts());
    return;
  }
  // For these, the state is what a projection asks for. It is added behind the value.
  if (IsCounter(from) || IsLocalCounter(from) || from->opcode() == IrGdsOrderedCount) {
    // Its value comes first already.
    if (made->opcode == op::V_READFIRSTLANE_B32) made = made->GetSrcDefInst(0);
    NewState(made, inst, made->GetNumDsts());
    return;
  }
  const bool isAtomic =
      from->opInfo->isUavStore() || from->opInfo->isLdsReturnAtomic() || from->opInfo->isGdsReturnAtomic();
  if (!isAtomic) {  // the status behind what was read
    // UavLoad puts the status behind the data: in a result of 16 bytes it starts at byte 12.
    SetResult(inst, 0, operand, operand->size - 4);
    return;
  }
  // An atomic starts with its state as the only result. The first projection makes room for the
  // value, and later ones find two results and share that register.
  if (made->GetNumDsts() == 1) GiveWhatItFound(made);
  SetResults(inst, made->GetDst(0));
}

void IRTranslator::Timer(IRInst* inst) {
  SCInst* timer = New(inst->opInfo->machineOpcode(), inst);
  // The time has 64 bits, hence two dwords.
  build::Add(timer, ScalarTemp(2));
  timer->flags |= SCFlagKeep;
  SetResults(inst, Place(timer)->GetDst());
}

// Where a debugger can stop in each round.
void IRTranslator::WhileStart(IRInst* inst) {
  // Wanted only with line information and without optimisation. The instruction does nothing and
  // gives no result, so it carries the flag that keeps it.
  if (!compiler->IsLineInfoRequested() || compiler->switches.optimisationLevel) return;
  SCInst* stop = New(op::S_NOP, inst);
  stop->SetSrcImm(0, 0);
  stop->flags |= SCFlagKeep;
  Place(stop);
}

void IRTranslator::WaveControl(IRInst* inst) {
  SCInst* made = New(inst->opInfo->machineOpcode(), inst);
  uint32_t value;
  // A known operand becomes an immediate. The result of such an instruction is its effect on the
  // wave, which no value shows, and hence the flag to keep it.
  if (inst->srcCount && inst->GetSrcLiteral(1, 0, &value)) made->SetSrcImm(0, value);
  made->flags |= SCFlagKeep;
  Place(made);
}

}  // namespace sc
