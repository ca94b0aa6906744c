// Loads and stores. The IL has one instruction for 1, 2, 4, 8 or 16 bytes of a UAV; words must lie at addresses that 4
// divides. Local and region memory give a word at a time, or two where 8 divides the address.
#include "il_backend/function_info.h"
#include "il_backend/passes/tables.h"
#include "il_backend/selection/lowering.h"
#include "il_backend/target/subtarget.h"

using namespace llvm;

// A load of v[i] alone would no longer know whose memory it reads, and so not its resource.
bool ZORILTargetLowering::shouldReduceLoadWidth(SDNode* load, ISD::LoadExtType, EVT) const {
  // Tells v[i], with i known at run time, from v[2]. One user of the first kind keeps the load at
  // its full width, except in private memory.
  const auto takesAny = [](const SDNode* user) {
    return user->getOpcode() == ISD::EXTRACT_VECTOR_ELT && !isa<ConstantSDNode>(user->getOperand(1));
  };
  return cast<LoadSDNode>(load)->getAddressSpace() == ZORIL::Private || none_of(load->uses(), takesAny);
}

bool ZORILTargetLowering::allowsMisalignedMemoryAccesses(EVT type, unsigned, Align alignment,
                                                         MachineMemOperand::Flags, bool* isFast) const {
  // What is wider than a word needs just a word's alignment: a v4i32 may lie at address 20. An i32
  // at 18 or a short at 3 is refused, and lowerMemoryAccess has it taken apart. The memory space
  // isn't looked at, as local memory gets its limits there.
  const bool isAllowed = type.isSimple() && type.getSizeInBits() > 32 && alignment >= 4;
  if (isFast) *isFast = isAllowed;
  return isAllowed;
}

// Where no object spans a boundary of 4 GB, an offset changes nothing but the lower word of a pointer.
static SDValue addToLowWord(SDValue address, SelectionDAG& dag) {
  if (address.getOpcode() != ISD::ADD) return address;
  const SDLoc at(address);
  SDValue pointer = address.getOperand(0), offset = address.getOperand(1);
  // Anything can stand in a pointer's upper bits, so LLVM knows less of them than of an offset's.
  if (dag.ComputeNumSignBits(pointer) > 1) std::swap(pointer, offset);
  // An offset shows by two or more equal bits at the top; an index extended from a signed i32 has
  // 33. If both sides look like offsets, or neither does, it isn't clear which is the pointer, and
  // the sum stays.
  if (dag.ComputeNumSignBits(pointer) > 1 || dag.ComputeNumSignBits(offset) == 1) return address;
  // Sums can be nested, as in (p + i) + 4, so the inner one is rewritten first.
  pointer = addToLowWord(pointer, dag);
  const auto half = [&](unsigned which) {
    return dag.getNode(ISD::EXTRACT_ELEMENT, at, MVT::i32, pointer, dag.getIntPtrConstant(which, at));
  };
  // The carry out of the lower word is dropped, which suits negative offsets too: for 0x100000010
  // - 16, 0x10 + 0xFFFFFFF0 gives 0, and the upper word stays 1.
  const SDValue low = dag.getNode(ISD::ADD, at, MVT::i32, half(0), dag.getNode(ISD::TRUNCATE, at, MVT::i32, offset));
  return dag.getNode(ISD::BUILD_PAIR, at, MVT::i64, low, half(1));
}

// Constant buffers have rows of 16 bytes.
static SDValue readBuffer(const LoadSDNode& load, SelectionDAG& dag) {
  const SDLoc at(&load);
  const EVT type = load.getValueType(0), memory = load.getMemoryVT();
  const unsigned bits = memory.getSizeInBits();
  const SDValue address = dag.getZExtOrTrunc(load.getBasePtr(), at, MVT::i32),
                buffer = dag.getTargetConstant(load.getAddressSpace() - ZORIL::Buffer0, at, MVT::i32);
  const auto node = [&](unsigned opcode, SDValue a, unsigned b) {
    return dag.getNode(opcode, at, MVT::i32, a, dag.getConstant(b, at, MVT::i32));
  };
  const auto rowOf = [&](SDValue place) {
    return dag.getNode(ZORILISD::CONST_ROW, at, MVT::v4i32, node(ISD::SRL, place, 4), buffer);
  };
  // Sixteen bytes at a multiple of 16 are one whole row.
  if (bits == 128 && load.getAlign() >= 16) return dag.getBitcast(type, rowOf(address));
  SmallVector<SDValue, 4> words;
  // Each word reads a row of its own, since a value can cross into the next: 8 bytes at address 12
  // are lane 3 of row 0 and lane 0 of row 1. Types below a word make one pass.
  for (unsigned offset = 0; offset * 8 < bits; offset += 4) {
    const SDValue place = node(ISD::ADD, address, offset), lane = node(ISD::AND, node(ISD::SRL, place, 2), 3);
    words.push_back(dag.getNode(ISD::EXTRACT_VECTOR_ELT, at, MVT::i32, rowOf(place), lane));
  }
  if (bits == 32) return dag.getBitcast(type, words[0]);
  if (bits > 32) return dag.getBitcast(type, dag.getBuildVector(MVT::getVectorVT(MVT::i32, words.size()), at, words));
  // Moves a byte or short to the bottom: a short at address 6 lies in lane 1, (6 & 3) * 8 = 16
  // bits up. It can't reach into the next word, since lowerMemoryAccess deals with unaligned loads
  // before it calls this.
  const SDValue part = dag.getNode(ISD::SRL, at, MVT::i32, words[0], node(ISD::SHL, node(ISD::AND, address, 3), 3));
  return load.getExtensionType() == ISD::SEXTLOAD
             ? dag.getNode(ISD::SIGN_EXTEND_INREG, at, MVT::i32, part, dag.getValueType(memory))
             : dag.getZeroExtendInReg(part, at, memory);
}

// The order of the cases counts, as later ones rely on what earlier ones have taken away. Accesses
// made here are legalised again and pass through the same cases, until one returns op itself.
SDValue ZORILTargetLowering::lowerMemoryAccess(SDValue op, SelectionDAG& dag) const {
  auto* access = cast<LSBaseSDNode>(op.getNode());
  // addToLowWord is right only if no object spans 4 GB, so it needs the subtarget's word for that,
  // and pointers of 64 bits.
  const bool hasSmallObjects = subtarget.Is64BitPtr && subtarget.SmallGlobalObjects &&
                               getTargetMachine().getOptLevel() != CodeGenOpt::None &&
                               (access->getAddressSpace() == ZORIL::Global || access->getAddressSpace() == ZORIL::Constant);
  if (hasSmallObjects && access->getBasePtr().getOpcode() == ISD::ADD) {
    SmallVector<SDValue, 4> operands(access->op_begin(), access->op_end());
    // A store has its value ahead of the pointer.
    operands[isa<StoreSDNode>(access) ? 2 : 1] = addToLowWord(access->getBasePtr(), dag);
    // LLVM may answer with an equal node that exists already, so access and op must be set anew
    // before load and store are taken from them.
    access = cast<LSBaseSDNode>(dag.UpdateNodeOperands(access, operands));
    op = SDValue(access, 0);
  }
  auto* load = dyn_cast<LoadSDNode>(access);
  auto* store = dyn_cast<StoreSDNode>(access);
  const SDLoc at(op);
  const EVT type = access->getMemoryVT();
  // A load has two results, value and chain, and both need a replacement.
  const auto both = [&](const std::pair<SDValue, SDValue>& value) {
    return dag.getMergeValues({value.first, value.second}, at);
  };

  // Loads an i32 first and extends it in the same manner. The new load comes back here, where its
  // alignment is tested.
  if (load && op.getValueType() == MVT::i64 && load->getExtensionType() != ISD::NON_EXTLOAD) {
    const SDValue low = dag.getExtLoad(load->getExtensionType(), at, MVT::i32, load->getChain(), load->getBasePtr(), type,
                                       load->getMemOperand());
    const unsigned extension = ISD::getExtForLoadExtType(/*IsFP=*/false, load->getExtensionType());
    return both({dag.getNode(extension, at, MVT::i64, low), low.getValue(1)});
  }
  if (!allowsMemoryAccessForAlignment(*dag.getContext(), dag.getDataLayout(), type, *access->getMemOperand())) {
    if (type.isVector()) return load ? both(scalarizeVectorLoad(load, dag)) : scalarizeVectorStore(store, dag);
    return load ? both(expandUnalignedLoad(load, dag)) : expandUnalignedStore(store, dag);
  }
  // Packed lanes travel as integers: v2i8 as 16 bits, v4i8 and v2i16 as one word, v4i16 as two.
  if (type.isVector() && type.getScalarSizeInBits() < 32) {
    const unsigned bits = type.getScalarSizeInBits(), total = type.getSizeInBits();
    const EVT word = total < 32 ? MVT::i16 : MVT::i32;
    if (store) {
      const SDValue value = packLanes(dag, at, store->getValue(), bits);
      if (total < 32)
        return dag.getTruncStore(store->getChain(), at, value, store->getBasePtr(), word, store->getMemOperand());
      return dag.getStore(store->getChain(), at, value, store->getBasePtr(), store->getMemOperand());
    }
    const SDValue value =
        total < 32 ? dag.getExtLoad(ISD::ZEXTLOAD, at, MVT::i32, load->getChain(), load->getBasePtr(), word,
                                    load->getMemOperand())
                   : dag.getLoad(total == 32 ? MVT::i32 : MVT::v2i32, at, load->getChain(), load->getBasePtr(),
                                 load->getMemOperand());
    return both({unpackLanes(dag, at, op.getValueType(), bits, value, load->getExtensionType()), value.getValue(1)});
  }
  const unsigned space = access->getAddressSpace(), words = type.getSizeInBits() / 32;
  // The read takes no part in the order of memory accesses, so the incoming chain is passed
  // through.
  if (load && space >= ZORIL::Buffer0 && space <= ZORIL::Buffer14)
    return both({readBuffer(*load, dag), load->getChain()});
  const unsigned step = access->getAlign() >= 8 ? 2 : 1;  // words at a time
  // A v4i32 in local memory becomes two i64 if 8 divides its address, otherwise four i32. Bytes
  // and shorts have 0 words and stay. So do the parts made below when they come back, which ends
  // the splitting.
  if ((space != ZORIL::Local && space != ZORIL::Region) || words <= step) return op;

  const MVT part = MVT::getIntegerVT(32 * step);
  const EVT partsType = EVT::getVectorVT(*dag.getContext(), part, words / step);
  const SDValue all = store ? dag.getBitcast(partsType, store->getValue()) : SDValue();
  SmallVector<SDValue, 4> values, chains;
  for (unsigned i = 0; i < words / step; ++i) {
    const unsigned offset = 4 * step * i;
    const SDValue address = dag.getMemBasePlusOffset(access->getBasePtr(), TypeSize::Fixed(offset), at);
    const MachinePointerInfo pointer = access->getPointerInfo().getWithOffset(offset);
    // The greatest alignment that still holds: 16 with an offset of 8 gives 8, so parts of two
    // words keep what they need.
    const Align alignment = commonAlignment(access->getAlign(), offset);
    const MachineMemOperand::Flags flags = access->getMemOperand()->getFlags();
    if (load) {
      values.push_back(dag.getLoad(part, at, access->getChain(), address, pointer, alignment, flags));
      chains.push_back(values.back().getValue(1));
    } else {
      const SDValue value = dag.getNode(ISD::EXTRACT_VECTOR_ELT, at, part, all, dag.getConstant(i, at, MVT::i32));
      chains.push_back(dag.getStore(access->getChain(), at, value, address, pointer, alignment, flags));
    }
  }
  // The parts hang on the same incoming chain, in no order among themselves. Joined here, they
  // make later accesses wait for all of them.
  const SDValue chain = dag.getTokenFactor(at, chains);
  if (store) return chain;
  return both({dag.getBitcast(op.getValueType(), dag.getBuildVector(partsType, at, values)), chain});
}

SDValue ZORILTargetLowering::getConstantBase(SelectionDAG& dag, const SDLoc& at) {
  // Noted in the same place as SDP is read, so a caller can't get the base without the metadata.
  ZORILMachineFunctionInfo::of(dag.getMachineFunction()).addMetadata(";memory:datareqd", /*wrapperOnly=*/false);
  const EVT type = dag.getTargetLoweringInfo().getPointerTy(dag.getDataLayout());
  return dag.getCopyFromReg(dag.getEntryNode(), at, ZORIL::SDP, type);
}

// Arrays in local memory lie at fixed places, constants behind the address that the kernel's start leaves in SDP.
SDValue ZORILTargetLowering::lowerGlobalAddress(SDValue op, SelectionDAG& dag) const {
  const auto* address = cast<GlobalAddressSDNode>(op);
  const SDLoc at(op);
  const EVT type = op.getValueType();
  ZORILMachineFunctionInfo& info = ZORILMachineFunctionInfo::of(dag.getMachineFunction());
  ZORILModuleInfo& module = info.moduleInfo;
  const StringRef name = address->getGlobal()->getName();
  if (const auto array = module.arrayInfos.find(name); array != module.arrayInfos.end()) {
    // A kernel must list the array itself; in other functions a kernelCount above zero is enough.
    const bool isListed = info.isKernel() ? info.kernel->arrays.count(&array->second) : array->second.kernelCount;
    if (!isListed) info.addMessage(message::E021);  // so there is no room for it
    // Arrays of several resources lie at the same offsets, but not at the same place.
    if (array->second.resourceId != ResourceId::Local) return op;
    // A plain number without a base: an array at 64 with an offset of 8 gives 72.
    return dag.getConstant(array->second.offset + address->getOffset(), at, type);
  }
  // A negative offset means that the name isn't a constant's either, which ends in the fatal error
  // below.
  if (const int32_t offset = module.getConstantOffset(name); offset >= 0) {
    const bool isRelative = module.hasRelativeConstants, isTable = address->getAddressSpace() == ZORIL::Private;
    // Relative tables in private memory count from kFirstTable, other constants from 0.
    const int64_t first = isRelative && isTable ? PointerOrigins::kFirstTable : 0;
    const SDValue place = dag.getConstant(first + offset + address->getOffset(), at, type);
    // A relative address leaves without the base; otherwise the base is added here.
    return isRelative ? place : dag.getNode(ISD::ADD, at, type, getConstantBase(dag, at), place);
  }
  report_fatal_error("The address of " + name + " isn't known.", /*gen_crash_diag=*/false);
}
