// Loads, stores and atomics on UAVs. Each is one instruction on the register that stands for the UAV's memory, with the
// UAV's description on it.
//
//     uav_raw_load_id(11) r0.xy, r1.x        r0.xy = IrUavLoad UAV11, r1.x
//     uav_raw_store_id(11) mem.x, r1.x, r2   T = r2; UAV11 = IrUavStore T.x, r1.x
//     uav_read_add_id(11) r0.x, r1.x, r2.x   T.x = r2.x; UAV11 = IrUavAtomic T.x, r1.x; T.x = IrProjection UAV11; r0.x = T.x
#include "sc/decode/expansion.h"
#include "sc/target/hw_tables.h"

namespace sc {

using namespace il;

namespace {

struct Access {
  uint16_t opcode;             // 0: no UAV instruction
  uint32_t flags;              // IrUavFlag
};

Access AccessOf(uint32_t opcode) {
  auto atomic = [](uint32_t operation, uint32_t flags = 0) {
    return Access{IrUavAtomic, operation << 22 | flags};
  };
  switch (opcode) {
    case IL_uav_load: return {IrUavLoad, 0};
    case IL_uav_load_mip: return {IrUavLoad, IrUavDwords | IrUavMip};
    case IL_uav_raw_load: return {IrUavLoad, IrUavDwords};
    case IL_uav_struct_load: return {IrUavLoad, IrUavDwords | IrUavStructured};
    case IL_uav_byte_load: return {IrUavLoad, IrUavBytes | IrUavSigned};
    case IL_uav_ubyte_load: return {IrUavLoad, IrUavBytes};
    case IL_uav_short_load: return {IrUavLoad, IrUavShorts | IrUavSigned};
    case IL_uav_ushort_load: return {IrUavLoad, IrUavShorts};

    case IL_uav_store: return {IrUavStore, 0};
    case IL_uav_store_mask: return {IrUavStore, IrUavMasked};
    case IL_uav_store_mip: return {IrUavStore, IrUavMasked | IrUavMip};
    case IL_uav_raw_store: return {IrUavStore, IrUavDwords};
    case IL_uav_struct_store: return {IrUavStore, IrUavDwords | IrUavStructured};
    case IL_uav_byte_store: return {IrUavStore, IrUavBytes};
    case IL_uav_short_store: return {IrUavStore, IrUavShorts};

    case IL_uav_max: case IL_uav_read_max: return atomic(1, IrUavSigned);
    case IL_uav_umax: case IL_uav_read_umax: return atomic(1);
    case IL_uav_min: case IL_uav_read_min: return atomic(2, IrUavSigned);
    case IL_uav_umin: case IL_uav_read_umin: return atomic(2);
    case IL_uav_add: case IL_uav_read_add: return atomic(3);
    case IL_uav_udec: case IL_uav_read_udec: return atomic(4);
    case IL_uav_uinc: case IL_uav_read_uinc: return atomic(5);
    case IL_uav_rsub: case IL_uav_read_rsub: return atomic(6);
    case IL_uav_sub: case IL_uav_read_sub: return atomic(7);
    case IL_uav_and: case IL_uav_read_and: return atomic(9);
    case IL_uav_or: case IL_uav_read_or: return atomic(10);
    case IL_uav_xor: case IL_uav_read_xor: return atomic(11);
    case IL_uav_read_xchg: return {IrUavReadXchg, 0};
    case IL_uav_cmp: case IL_uav_read_cmp_xchg: return {IrUavCmpSt, 0};
    case IL_uav_read_fcmp_xchg: return {IrUavFcmpSt, 0};
    case IL_uav_fmin: case IL_uav_read_fmin: return {IrUavFmin, 0};
    case IL_uav_fmax: case IL_uav_read_fmax: return {IrUavFmax, 0};
  }
  return {};
}

constexpr uint32_t kBufferDimension = 7, kArrayOfCubes = 13, kReverseSubtract = 6;

bool HasUavAtomic(uint32_t family, uint32_t opcode, uint32_t flags) {
  const auto has = [family](hw::Inst inst) { return kHwInsts[inst].Number(family) >= 0; };
  switch (opcode) {
    case IrUavFmin:
    case IrUavFmax: return has(hw::buffer_atomic_fmin);
    case IrUavFcmpSt: return has(hw::buffer_atomic_fcmpswap);
    case IrUavAtomic:
      return flags / (IrUavOperation & -IrUavOperation) % 16 != kReverseSubtract || has(hw::buffer_atomic_rsub);
  }
  return true;
}

constexpr uint32_t kXYXY = 0x01000100, kZWZW = 0x03020302;

}  // namespace

// The flags that the instruction's own words give, beside the opcode's.
uint32_t ExpansionInfo::ReadUavControlFlags(const ILResource& uav) {
  const uint32_t token = inst.token, extended = inst.extended();
  uint32_t flags = 0;
  if (const uint32_t caching = token >> 26 & 3; caching && !(token & kIndexed)) flags |= IrUavCoherent1 << (caching - 1);
  if (token & kHasOffsets) flags |= IrUavWideAddress;
  if (extended & 1 << 13) flags |= IrUavUncached;
  if (extended & 1 << 17) flags |= IrUavHalfData;
  if (extended & 1 << 18) flags |= IrUavHalfAddress;
  if (extended & 1 << 21) flags |= IrUavConstant;

  const bool typed = uav.kind == ILResource::Typed;
  const bool formatted = extended >> 4 & 0x7F;
  if (flags & IrUavHalfData && !typed && !formatted) compiler->FatalError(SCFatalProgram);
  if (flags & IrUavHalfAddress && (!typed || uav.dimension == kBufferDimension)) compiler->FatalError(SCFatalProgram);
  return flags;
}

// An access that chooses its UAV by a register says itself what kind it is.
ILResource ExpansionInfo::DescribedUav(uint32_t accessFlags) const {
  const uint32_t extended = inst.extended(), word = inst.words.resourceType ? *inst.words.resourceType : 0;
  const uint32_t kind = extended >> 15 & 3;
  ILResource uav = {};
  if (kind == 2 || accessFlags & IrUavStructured) uav.kind = ILResource::Structured, uav.stride = word / 4;
  else if (kind == 1 || accessFlags & (IrUavDwords & IrUavBytes & IrUavShorts)) uav.kind = ILResource::Raw;
  else uav.kind = ILResource::Typed, uav.dimension = word & 63, uav.format = word >> 6 & 15;
  if (uav.kind != ILResource::Typed) uav.mode = extended >> 2 & 3;
  return uav;
}

void ExpansionInfo::ChooseUav(IRInst* access, uint32_t flags) {
  if (!(flags & IrUavIndexed)) return;
  SetSource(access, 3, IRSource(uavChoice_, kSwizzleX));
  access->srcCount = 3;
}

IRInst* ExpansionInfo::BuildUavAccess(uint32_t opcode, uint32_t flags, uint32_t id, const ILResource& uav) {
  IRInst* access = cfg->NewInst(opcode);
  access->opData[0] = inst.extended() >> 4 & 15;     // data format
  access->opData[1] = inst.extended() >> 8 & 7;      // number format
  access->opData[2] = id;
  access->memDimension() = uav.dimension;
  access->memKind() = uav.kind;
  access->memStride() = uav.stride;
  access->memMode() = uav.mode;
  access->memFlags() |= flags;
  if (preciseMask) access->resultFlags |= IrResultPrecise;
  return access;
}

// Structured accesses take an element and an offset in it; where the UAV can't, they become a byte's address.
IRSource ExpansionInfo::PrepareUavAddress(const ILResource& uav, bool structured) {
  const IRSource source = ExpandSourceOperand(0);
  FlushQueuedInsts(false);
  if (structured && uav.mode == 1) {
    VRegInfo* address = NewTemp();
    Emit(IrMulLowInt, address, kWriteX, {source[0], IRSource::Int(uav.stride * 4)});
    Emit(IrAddInt, address, kWriteX, {IRSource(address, kSwizzleX), source[1]});
    return IRSource(address, kSwizzleX);
  }
  const bool isCubeArray = uav.kind == ILResource::Typed && uav.dimension == kArrayOfCubes;
  const bool hasMip = inst.opcode == IL_uav_load_mip || inst.opcode == IL_uav_store_mip;
  if (!source.literal && !source.negate && !source.absolute && !isCubeArray && !hasMip) return source;
  VRegInfo* address = NewTemp();
  Emit(IrMovFloat, address, kWriteAll, {source});
  if (isCubeArray) EmitScaledCounterUpdate(address);
  if (hasMip) {
    const IRSource mip = ExpandSourceOperand(inst.opcode == IL_uav_load_mip ? 1 : 2);
    FlushQueuedInsts(false);
    Emit(IrMovFloat, address, kWriteW, {mip[0]});
  }
  return IRSource(address);
}

bool ExpansionInfo::ExpandUavAccess() {
  const Access access = AccessOf(inst.opcode);
  if (!access.opcode) return false;
  const bool isChosen = inst.token & kIndexed;
  const uint32_t id = isChosen ? 0 : inst.words.resourceId ? *inst.words.resourceId : inst.token >> 16 & 1023;
  if (id >= IRCFG::kMostUavs) compiler->FatalError(SCFatalProgram);
  const ILResource uav = isChosen ? DescribedUav(access.flags) : cfg->uavs.At(id);
  const bool isLoad = access.opcode == IrUavLoad, isStore = access.opcode == IrUavStore;
  const bool returns = isLoad || (!isStore && inst.words.dsts);
  const uint32_t flags = access.flags | ReadUavControlFlags(uav) | (isChosen ? uint32_t(IrUavIndexed) : 0);

  if (returns) PrepareILDestination(inst.dst[0], 0);
  if (uav.kind == ILResource::None && compiler->IsSwitchOn(Switch::IgnoreUnboundResource) &&
      inst.opcode != IL_uav_store) {
    if (returns) WriteResult(IRSource::Float(0)), FlushQueuedInsts(true);
    return true;
  }
  const IRSource address = PrepareUavAddress(uav, flags & IrUavStructured || uav.kind == ILResource::Structured);
  VRegInfo* memory = GetILRegister(regtype::UAV, id);
  if (isChosen) {
    uavChoice_ = CopySource(inst.words.srcs - 1);
    OpenFence(false, false, false, true, false);  // it may be any of them: none may pass another one's accesses
  }

  if (isLoad) {
    IRInst* load = BuildUavAccess(access.opcode, flags, id, uav);
    ApplyIlDst(load, inst.dst[0]);
    SetSource(load, 1, IRSource(memory));
    SetSource(load, 2, address);
    ChooseUav(load, flags);
    EmitInst(load);
  } else if (isStore) {
    const IRSource data = ExpandSourceOperand(1);
    FlushQueuedInsts(false);
    StoreToUav(flags, id, uav, address, data);
  } else {
    ExpandUavAtomic(access.opcode, flags, id, uav, address);
  }
  if (isChosen) OpenFence(false, false, false, true, false);
  FlushQueuedInsts(true);
  return true;
}

// What lies side by side in memory goes into one instruction. A mask with gaps makes several.
void ExpansionInfo::StoreToUav(uint32_t flags, uint32_t id, const ILResource& uav, const IRSource& address,
                               const IRSource& data) {
  const bool isImage = uav.kind == ILResource::Typed;
  const uint32_t mask = inst.words.dsts ? MaskOf(inst.dst[0]) : kWriteAll;
  VRegInfo* memory = GetILRegister(regtype::UAV, id);
  VRegInfo* values = NewTemp();
  Emit(IrMovFloat, values, kWriteAll, {data});
  for (uint32_t first = 0; first < 4; ++first) {
    if (!IsWritten(mask, first)) continue;
    uint32_t last = first, swizzle = kUnusedSwizzle;
    while (last < 4 && (isImage || IsWritten(mask, last))) ++last;
    for (uint32_t c = first; c < last; ++c)
      if (IsWritten(mask, c)) swizzle = WithChannel(swizzle, isImage ? c : c - first, uint8_t(c));
    IRSource at = address;
    if (first && !isImage) {
      const bool structured = flags & IrUavStructured && uav.mode != 1;
      VRegInfo* moved = NewTemp();
      Emit(IrMovFloat, moved, kWriteAll, {address});
      const uint32_t offset = structured ? 1 : 0;
      Emit(IrAddInt, moved, SingleChannelMask(offset), {IRSource(moved, Replicate(uint8_t(offset))), IRSource::Int(4 * first)});
      at = IRSource(moved);
    }
    IRInst* store = BuildUavAccess(IrUavStore, flags, id, uav);
    store->SetDst(memory, kWriteAll);
    SetSource(store, 1, IRSource(values, swizzle));
    SetSource(store, 2, at);
    ChooseUav(store, flags);
    EmitInst(store);
    first = last;
  }
}

void ExpansionInfo::ExpandUavAtomic(uint32_t opcode, uint32_t flags, uint32_t id, const ILResource& uav,
                                    const IRSource& address) {
  const bool wide = inst.extended() >> 12 & 1;       // 64 bits
  const bool compares = opcode == IrUavCmpSt || opcode == IrUavFcmpSt;
  VRegInfo* value = NewTemp();
  const IRSource data = ExpandSourceOperand(1), compared = compares ? ExpandSourceOperand(2) : IRSource();
  FlushQueuedInsts(false);
  Emit(IrMovFloat, value, wide ? kWriteXY : kWriteX, {data});
  if (compares && wide) Emit(IrMovFloat, value, kWriteZW, {compared.Swizzled(0x01000100)});
  if (compares && !wide) Emit(IrMovFloat, value, kWriteY, {compared[0]});

  const bool isPrivate = uav.mode == ILResource::kPrivate;
  if (isPrivate || !HasUavAtomic(compiler->family, opcode, flags)) {
    const auto exchange = isPrivate ? &ExpansionInfo::ChangePrivateUav : &ExpansionInfo::RepeatUavExchange;
    const IRSource found = (this->*exchange)(opcode, flags | (wide ? uint32_t(IrUav64) : 0), id, uav, address, value);
    if (inst.words.dsts) WriteResult(found);
    return;
  }

  uint32_t swizzle = kUnusedSwizzle;
  for (uint32_t c = 0; c < (wide ? 2u : 1u) << compares; ++c) swizzle = WithChannel(swizzle, c, uint8_t(c));
  IRInst* atomic = BuildUavAccess(opcode, flags | (wide ? uint32_t(IrUav64) : 0), id, uav);
  VRegInfo* memory = GetILRegister(regtype::UAV, id);
  atomic->SetDst(memory, kWriteAll);
  SetSource(atomic, 1, IRSource(value, swizzle));
  SetSource(atomic, 2, address);
  ChooseUav(atomic, flags);
  EmitInst(atomic);
  if (!inst.words.dsts) return;
  Emit(IrProjection, value, wide ? kWriteXY : kWriteX, {IRSource(memory)});
  WriteResult(IRSource(value, wide ? 0x01000100 : kSwizzleX));
}

// Memory that a lane has for itself: nobody comes between a load and a store.
IRSource ExpansionInfo::ChangePrivateUav(uint32_t opcode, uint32_t flags, uint32_t id, const ILResource& uav,
                                         const IRSource& address, VRegInfo* data) {
  const bool wide = flags & IrUav64, isSigned = flags & IrUavSigned;
  const uint32_t mask = wide ? kWriteXY : kWriteX;
  VRegInfo *memory = GetILRegister(regtype::UAV, id), *found = NewTemp(), *changed = NewTemp(), *test = NewTemp();
  const IRSource value(data, wide ? kXYXY : kSwizzleX), second(data, wide ? kZWZW : kSwizzleY),
      old(found, wide ? kXYXY : kSwizzleX), next(changed, wide ? kXYXY : kSwizzleX), minusOne = IRSource::Int(~0u);
  const uint32_t access = (flags & ~uint32_t(IrUavOperation | IrUavSigned | IrUav64)) | IrUavDwords;
  IRInst* load = BuildUavAccess(IrUavLoad, access, id, uav);
  load->SetDst(found, mask);
  SetSource(load, 1, IRSource(memory));
  SetSource(load, 2, address);
  EmitInst(load);

  const uint32_t add = wide ? IrI64AddInt : IrAddInt, subtract = wide ? IrI64SubInt : IrSubInt;
  const uint32_t notBelow = wide ? IrU64GeInt : IrSetGEUint;
  // Where `condition` holds, the first one; else the second one.
  auto select = [&](uint32_t condition, const IRSource& a, const IRSource& b, const IRSource& first, const IRSource& otherwise) {
    Emit(condition, test, kWriteX, {a, b});
    Emit(IrCndEInt, changed, mask, {IRSource(test, kSwizzleX), otherwise, first});
  };
  switch (opcode) {
    case IrUavFmin: Emit(wide ? IrMinFlt64 : IrMinDx10, changed, mask, {old, value}); break;
    case IrUavFmax: Emit(wide ? IrMaxFlt64 : IrMaxDx10, changed, mask, {old, value}); break;
    case IrUavFcmpSt: select(wide ? IrSetE64 : IrSetE_Dx10, old, second, value, old); break;
    case IrUavCmpSt: select(wide ? IrI64EqInt : IrSetEInt, old, second, value, old); break;
    case IrUavReadXchg: Emit(IrMovFloat, changed, mask, {value}); break;
    default:
      switch (flags / (IrUavOperation & -IrUavOperation) & 15) {
        case 1: select(wide ? (isSigned ? IrI64GeInt : IrU64GeInt) : isSigned ? IrSetGEInt : IrSetGEUint, old, value, old, value); break;
        case 2: select(wide ? (isSigned ? IrI64GeInt : IrU64GeInt) : isSigned ? IrSetGEInt : IrSetGEUint, old, value, value, old); break;
        case 3: Emit(add, changed, mask, {old, value}); break;
        case 4:                        // down to 0, then from the given value again
          Emit(add, changed, mask, {old, minusOne});
          select(notBelow, next, value, value, next);
          break;
        case 5:                        // up to the given value, then from 0 again
          Emit(subtract, changed, mask, {old, minusOne});
          select(notBelow, old, value, IRSource::Int(0), next);
          break;
        case 6: Emit(subtract, changed, mask, {value, old}); break;
        case 7: Emit(subtract, changed, mask, {old, value}); break;
        case 9: Emit(IrAndInt, changed, mask, {old, value}); break;
        case 10: Emit(IrOrInt, changed, mask, {old, value}); break;
        case 11: Emit(IrXorInt, changed, mask, {old, value}); break;
      }
  }
  IRInst* store = BuildUavAccess(IrUavStore, access, id, uav);
  store->SetDst(memory, kWriteAll);
  SetSource(store, 1, IRSource(changed, wide ? WithChannel(WithChannel(kUnusedSwizzle, 0, 0), 1, 1)
                                             : WithChannel(kUnusedSwizzle, 0, 0)));
  SetSource(store, 2, address);
  EmitInst(store);
  return old;
}

// What a chip has no operation for is computed and exchanged, again until nobody else came between:
//
//     old = 0
//     whileloop
//       found = compare and exchange: old → operation of old and the data
//       leave when found is old; old = found
//     endloop
IRSource ExpansionInfo::RepeatUavExchange(uint32_t opcode, uint32_t flags, uint32_t id, const ILResource& uav,
                                          const IRSource& address, VRegInfo* data) {
  const bool wide = flags & IrUav64;
  const uint32_t first = wide ? kXYXY : kSwizzleX, second = wide ? kZWZW : kSwizzleY;
  const uint32_t firstMask = wide ? kWriteXY : kWriteX, secondMask = wide ? kWriteZW : kWriteY;
  VRegInfo *pair = NewTemp(), *found = NewTemp(), *test = NewTemp();  // pair: the new value, the old one
  const IRSource value(data, first), old(pair, second);
  Emit(IrMovFloat, pair, secondMask, {IRSource::Int(0)});
  OpenLoop();
  switch (opcode) {
    case IrUavFmin: Emit(wide ? IrMinFlt64 : IrMinDx10, pair, firstMask, {old, value}); break;
    case IrUavFmax: Emit(wide ? IrMaxFlt64 : IrMaxDx10, pair, firstMask, {old, value}); break;
    case IrUavFcmpSt:  // where it doesn't equal, the old value goes back
      Emit(wide ? IrSetE64 : IrSetE_Dx10, test, kWriteX, {old, IRSource(data, second)});
      Emit(IrCndEInt, pair, firstMask, {IRSource(test, kSwizzleX), old, value});
      break;
    default: Emit(wide ? IrI64SubInt : IrSubInt, pair, firstMask, {value, old}); break;
  }
  const uint32_t kept = flags & ~uint32_t(IrUavOperation | IrUavSigned);
  IRInst* exchange = BuildUavAccess(IrUavCmpSt, kept, id, uav);
  VRegInfo* memory = GetILRegister(regtype::UAV, id);
  exchange->SetDst(memory, kWriteAll);
  SetSource(exchange, 1,
            IRSource(pair, wide ? kIdentitySwizzle : WithChannel(WithChannel(kUnusedSwizzle, 0, 0), 1, 1)));
  SetSource(exchange, 2, address);
  ChooseUav(exchange, flags);
  EmitInst(exchange);
  Emit(IrProjection, found, firstMask, {IRSource(memory)});
  Emit(wide ? IrI64NeInt : IrSetNEInt, test, kWriteX, {IRSource(found, first), old});
  Emit(IrMovFloat, pair, secondMask, {IRSource(found, first)});
  OpenIf(IRSource(test), true);
  ExpandBreak();
  CloseIf();
  CloseLoop();
  return old;
}

}  // namespace sc
