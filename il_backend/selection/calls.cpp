// Calls. Values travel in channels, halves and whole registers, in order, each in the first that is free:
//
//     f(i32, <2 x i32>, i32)      r1.x, r1.zw, r1.y
//
// Where functions are macros, what the caller has in r1, r2, … the macro finds in in0, in1, …, and what it leaves in
// out0, … the caller finds in r1, …. A kernel's stub calls it with what the host has put into constant buffer 1.
//
// A macro has at most 255 registers of arguments. The others lie at the end of the caller's frame, in 16 bytes each,
// where the frame of what it calls begins.
#include <llvm/CodeGen/CallingConvLower.h>
#include <llvm/CodeGen/MachineFrameInfo.h>

#include "il_backend/function_info.h"
#include "il_backend/selection/lowering.h"
#include "il_backend/target/instruction_info.h"
#include "il_backend/target/macros.h"

using namespace llvm;

namespace {

// The registers of one family by size.
struct Registers {
  // Each list is in order of preference, since AllocateReg takes the first entry that is still
  // free: x, y, z and w of one register come before x of the next.
  std::vector<MCPhysReg> channels, halves, whole;
  // Counts on the register enumeration numbering the same channel of successive registers
  // consecutively, so that Rx1 + 1 is the x channel of the second register. If the target
  // description ordered them otherwise, the lists would name wrong registers without any error.
  Registers(std::initializer_list<MCPhysReg> first, std::initializer_list<MCPhysReg> firstHalves, MCPhysReg firstWhole,
            unsigned count) {
    for (unsigned i = 0; i < count; ++i) {
      for (const MCPhysReg reg : first) channels.push_back(reg + i);
      for (const MCPhysReg reg : firstHalves) halves.push_back(reg + i);
      whole.push_back(firstWhole + i);
    }
  }
};
// This family and the next must have equal length and order. Callers assign from this one and
// macros from the other, and the two agree only because the same position in both lists stands for
// the same argument.
const Registers general({ZORIL::Rx1, ZORIL::Ry1, ZORIL::Rz1, ZORIL::Rw1}, {ZORIL::Rxy1, ZORIL::Rzw1}, ZORIL::R1, 255);
const Registers in({ZORIL::INx0, ZORIL::INy0, ZORIL::INz0, ZORIL::INw0}, {ZORIL::INxy0, ZORIL::INzw0}, ZORIL::IN0, 255);
// The length of this list limits results to eight whole registers, also where functions aren't
// macros, because CanLowerReturn asks with this family in both cases.
const Registers out({ZORIL::OUTx0, ZORIL::OUTy0, ZORIL::OUTz0, ZORIL::OUTw0}, {ZORIL::OUTxy0, ZORIL::OUTzw0},
                    ZORIL::OUT0, 8);

// Follows LLVM's convention for such functions: false means the value has its place, true that it
// has none. Types arrive here already legal, so a value is located in its own type, without
// extension.
template <const Registers& all>
bool assign(unsigned number, MVT type, MVT, CCValAssign::LocInfo, ISD::ArgFlagsTy, CCState& state) {
  const unsigned bits = type.getSizeInBits();
  // AllocateReg also marks whatever overlaps the register it hands out. After an i32 in x of r1,
  // both r1.xy and r1 count as taken, so a pair gets r1.zw, a following i32 still finds r1.y, and
  // four lanes need r2.
  const MCRegister reg = state.AllocateReg(bits <= 32 ? all.channels : bits <= 64 ? all.halves : all.whole);
  if (reg) state.addLoc(CCValAssign::getReg(number, type, reg, type, CCValAssign::Full));
  else if (&all != &out)
    state.addLoc(CCValAssign::getMem(number, type, state.AllocateStack(16, Align(16)), type, CCValAssign::Full));
  return !reg && &all == &out;  // too many results: LLVM returns them in memory
}
// Of an argument in memory, behind the stack's top as the function finds it.
int64_t offsetFromTop(const CCValAssign& place, const CCState& state) {
  // Depends on the total size, so it may be asked only after all arguments have been analyzed.
  // With three arguments in memory the total is 48, and they lie at -48, -32 and -16, plus
  // kFirstPrivateByte. Caller and callee both compute places here and must see the same argument
  // list to agree.
  return kFirstPrivateByte + int64_t(place.getLocMemOffset()) - int64_t(state.getNextStackOffset());
}
CCAssignFn* argumentsOf(const ZORILMachineFunctionInfo& info) {
  return info.subtarget.MacroCall || info.isKernel() ? assign<in> : assign<general>;
}
// General registers have no limit of eight here, but results that don't fit into eight never get
// this far: CanLowerReturn has refused them.
CCAssignFn* resultsOf(const ZORILSubtarget& subtarget) {
  return subtarget.MacroCall ? assign<out> : assign<general>;
}

// How many registers hold these values.
unsigned countRegisters(ArrayRef<CCValAssign> places, const TargetRegisterInfo& info) {
  // A set, because several values may share a register: r1.x, r1.zw and r1.y count once. Arguments
  // in memory don't count at all.
  std::set<MCPhysReg> whole;
  for (const CCValAssign& place : places) {
    if (!place.isRegLoc()) continue;
    MCPhysReg reg = place.getLocReg();
    // Climbs from a channel or half to the register that contains it. The last one visited is
    // kept, so the whole register must come last among the super-registers; a whole register has
    // none and stays as it is.
    for (MCSuperRegIterator super(reg, &info); super.isValid(); ++super) reg = *super;
    whole.insert(reg);
  }
  return whole.size();
}

// A kernel's arguments as the host has laid them out: each begins a new row of constant buffer 1.
class ArgumentRows {
 public:
  ArgumentRows(SelectionDAG& dag, const SDLoc& at) : dag(dag), at(at) {}

  // The part of the argument that begins with this element.
  SDValue read(unsigned row, Type* argument, unsigned element, MVT part, bool isSigned) {
    // The width in the host's layout, not in registers: for a vector of bytes it is 8, although
    // each lane of the part has 32.
    Type* scalar = argument->getScalarType();
    const unsigned bits = dag.getDataLayout().getTypeSizeInBits(scalar);
    const MVT scalarPart = part.isVector() ? part.getVectorElementType() : part;
    if (!part.isVector()) return this->element(row, element, bits, scalarPart, isSigned);
    // Such a part fills exactly one row, so it is taken at once. The second half of an <8 x i32>
    // begins with element 4, and 4 * 32 / 128 leads to the next row; for 64-bit elements, element
    // 2 does.
    if (part.getSizeInBits() == 128 && bits >= 32) return dag.getBitcast(part, load(row + element * bits / 128));
    SmallVector<SDValue, 4> lanes;
    for (unsigned i = 0; i < part.getVectorNumElements(); ++i)
      lanes.push_back(this->element(row, element + i, bits, scalarPart, isSigned));
    return dag.getBuildVector(part, at, lanes);
  }
  // The node has no chain, as nothing writes the rows while the kernel runs. Equal nodes are
  // merged by the DAG, so asking for the same row once per lane doesn't multiply the reads.
  SDValue load(unsigned row) {
    return dag.getNode(ZORILISD::CONST_ROW, at, MVT::v4i32, dag.getTargetConstant(row, at, MVT::i32),
                       dag.getTargetConstant(1, at, MVT::i32));
  }
  // Stores 16, 4 or 1 of the bytes that begin in this row.
  SDValue copy(SDValue chain, unsigned row, uint64_t offset, unsigned bytes, SDValue to) {
    // The address uses the offset within the whole argument, while the row and lane below are
    // derived from it. A single byte at offset 22 comes from the next row, word 1, shifted right
    // by 16.
    const SDValue address = dag.getMemBasePlusOffset(to, TypeSize::Fixed(offset), at);
    row += offset / 16;
    if (bytes == 16) return dag.getStore(chain, at, load(row), address, MachinePointerInfo(), Align(16));
    const SDValue data = word(row, offset % 16 / 4);
    if (bytes == 4) return dag.getStore(chain, at, data, address, MachinePointerInfo(), Align(4));
    const SDValue byte = dag.getNode(ISD::SRL, at, MVT::i32, data, dag.getConstant(offset % 4 * 8, at, MVT::i32));
    return dag.getTruncStore(chain, at, byte, address, MachinePointerInfo(), MVT::i8, Align(1));
  }

 private:
  SDValue word(unsigned row, unsigned lane) {
    return dag.getNode(ISD::EXTRACT_VECTOR_ELT, at, MVT::i32, load(row), dag.getConstant(lane, at, MVT::i32));
  }
  // Narrow elements lie side by side, four to a row.
  SDValue element(unsigned row, unsigned i, unsigned bits, MVT type, bool isSigned) {
    // Two 64-bit elements fill a row, low word first: element 3 is in lanes 2 and 3 of the next
    // row.
    if (bits == 64) {
      const unsigned lane = i % 2 * 2;
      return dag.getBitcast(type, dag.getNode(ISD::BUILD_PAIR, at, MVT::i64, word(row + i / 2, lane),
                                              word(row + i / 2, lane + 1)));
    }
    if (bits >= 32) return dag.getBitcast(type, word(row + i / 4, i % 4));
    // Elements below a byte, such as i1, still take a whole byte each. Element 6 of a byte vector
    // is in the next row, at bit 16 of lane 0; element 3 of a vector of shorts is at bit 48, which
    // is the upper half of lane 1.
    const unsigned offset = i % 4 * std::max(bits, 8u);
    const SDValue moved = dag.getNode(ISD::SRL, at, MVT::i32, word(row + i / 4, offset / 32),
                                      dag.getConstant(offset % 32, at, MVT::i32));
    if (type.isFloatingPoint()) return dag.getNode(ISD::FP16_TO_FP, at, type, moved);  // registers have floats for halves
    const EVT narrow = EVT::getIntegerVT(*dag.getContext(), bits);
    // The word also holds the neighbouring elements, so the upper bits have to be cleared or
    // filled with the sign before the lane is used.
    return isSigned ? dag.getNode(ISD::SIGN_EXTEND_INREG, at, MVT::i32, moved, dag.getValueType(narrow))
                    : dag.getZeroExtendInReg(moved, at, narrow);
  }

  SelectionDAG& dag;
  const SDLoc& at;
};

// What a stub passes to its kernel isn't its own: the host has put it into the rows.
void readArguments(TargetLowering::CallLoweringInfo& call, const Function& kernel, ArrayRef<CCValAssign> places,
                   std::vector<SDValue>& values) {
  SelectionDAG& dag = call.DAG;
  const SDLoc& at = call.DL;
  const bool isRelative = ZORILMachineFunctionInfo::of(dag.getMachineFunction()).moduleInfo.hasRelativeConstants;
  ArgumentRows rows(dag, at);
  SmallVector<std::pair<const Argument*, unsigned>, 16> arguments;   // and their rows. Empty ones aren't passed
  unsigned nextRow = 0, element = 0;
  for (const Argument& a : kernel.args()) {
    // The list must match OrigArgIndex, which counts passed arguments only, whereas nextRow
    // advances for empty ones too, by whatever argumentSlots says.
    if (!a.getType()->isEmptyTy()) arguments.push_back({&a, nextRow});
    nextRow += argumentSlots(a, dag.getDataLayout());
  }
  for (unsigned i = 0; i < values.size(); ++i) {
    // LLVM may split one argument into several parts that share an OrigArgIndex. The count of
    // elements read so far runs on across them and starts anew with the next argument: two parts
    // of four lanes read from elements 0 and 4.
    if (i && call.Outs[i].OrigArgIndex != call.Outs[i - 1].OrigArgIndex) element = 0;
    const unsigned row = arguments[call.Outs[i].OrigArgIndex].second;
    const Argument& a = *arguments[call.Outs[i].OrigArgIndex].first;
    if (a.hasStructRetAttr()) continue;   // the stub's own place
    const MVT part = places[i].getLocVT();
    Type* type = a.getType()->isPointerTy() ? dag.getDataLayout().getIntPtrType(a.getType()) : a.getType();
    if (isPassedByValue(a)) {
      // The stub's own copy, which the argument points to.
      const uint64_t size = dag.getDataLayout().getTypeAllocSize(a.getType()->getPointerElementType());
      SmallVector<SDValue, 4> stores;
      for (uint64_t offset = 0; offset < size;) {
        // Large steps come first, which keeps each offset a multiple of its step, as copy needs
        // for words and rows. A struct of 23 bytes is copied in steps of 16, 4, 1, 1 and 1.
        const unsigned step = size - offset >= 16 ? 16 : size - offset >= 4 ? 4 : 1;
        stores.push_back(rows.copy(call.Chain, row, offset, step, values[i]));
        offset += step;
      }
      // The stores are independent of each other, but the call has to wait for all of them, so
      // they replace the chain on which LowerCall then builds. values[i] remains the pointer to
      // the copy.
      if (!stores.empty()) call.Chain = dag.getTokenFactor(at, stores);
    } else if (a.getType()->isPointerTy() && isImageType(a.getType()->getPointerElementType())) {
      // What the kernel receives for an image is the number of the argument's row, not anything
      // read from it.
      values[i] = dag.getConstant(row, at, part);
    } else {
      values[i] = rows.read(row, type, element, part, call.Outs[i].Flags.isSExt());
      element += part.isVector() ? part.getVectorNumElements() : 1;
      const unsigned space = a.getType()->isPointerTy() ? a.getType()->getPointerAddressSpace() : ZORIL::Private;
      if (space == ZORIL::Local || space == ZORIL::Region)  // the host gives 32 bits, an offset
        values[i] = dag.getZeroExtendInReg(values[i], at, MVT::i32);
      // Constant pointers are kept relative to the base here. Null is excepted, since subtracting
      // the base would turn it into something that no longer compares equal to zero.
      if (isRelative && space == ZORIL::Constant) {
        const SDValue null = dag.getConstant(0, at, part), base = ZORILTargetLowering::getConstantBase(dag, at);
        values[i] = dag.getSelect(at, part, dag.getSetCC(at, MVT::i32, values[i], null, ISD::SETEQ), null,
                                  dag.getNode(ISD::SUB, at, part, values[i], base));
      }
    }
  }
}

}  // namespace

// Mirrors the argument half of LowerCall: the same values in the same order yield the same places,
// only under the names of the in registers where the function is a macro or kernel. One value must
// be pushed for each incoming argument, in order.
SDValue ZORILTargetLowering::LowerFormalArguments(SDValue chain, CallingConv::ID convention, bool isVarArg,
                                                  const SmallVectorImpl<ISD::InputArg>& arguments, const SDLoc& at,
                                                  SelectionDAG& dag, SmallVectorImpl<SDValue>& values) const {
  MachineFunction& function = dag.getMachineFunction();
  ZORILMachineFunctionInfo& info = ZORILMachineFunctionInfo::of(function);
  SmallVector<CCValAssign, 16> places;
  CCState state(convention, isVarArg, function, places, *dag.getContext());
  state.AnalyzeFormalArguments(arguments, argumentsOf(info));
  for (const CCValAssign& place : places) {
    if (place.isMemLoc()) {
      // A fixed object, since the caller has already written it at this offset. It is immutable,
      // so LLVM may assume that the body doesn't store to it.
      const int slot = function.getFrameInfo().CreateFixedObject(place.getLocVT().getStoreSize(),
                                                                 offsetFromTop(place, state), /*IsImmutable=*/true);
      const SDValue address = dag.getFrameIndex(slot, getPointerTy(dag.getDataLayout()));
      values.push_back(
          dag.getLoad(place.getLocVT(), at, chain, address, MachinePointerInfo::getFixedStack(function, slot)));
      continue;
    }
    const Register reg = function.addLiveIn(place.getLocReg(), getRegClassFor(place.getLocVT()));
    values.push_back(dag.getCopyFromReg(chain, at, reg, place.getLocVT()));
  }
  info.inputCount = countRegisters(places, *subtarget.getRegisterInfo());

  // Callers count on the results of a function that never returns, too.
  SmallVector<ISD::OutputArg, 4> results;
  GetReturnInfo(convention, function.getFunction().getReturnType(), function.getFunction().getAttributes(), results,
                *this, dag.getDataLayout());
  SmallVector<CCValAssign, 4> resultPlaces;
  CCState resultState(convention, isVarArg, function, resultPlaces, *dag.getContext());
  // Results that don't fit are returned through memory and leave outputCount untouched.
  if (resultState.CheckReturn(results, assign<out>))
    info.outputCount = countRegisters(resultPlaces, *subtarget.getRegisterInfo());
  return chain;
}

// If this says no, LLVM passes a hidden pointer for the result instead. LowerReturn and LowerCall
// rely on that: they ask for the register of each result without checking for a place in memory.
bool ZORILTargetLowering::CanLowerReturn(CallingConv::ID convention, MachineFunction& function, bool isVarArg,
                                         const SmallVectorImpl<ISD::OutputArg>& results, LLVMContext& context) const {
  SmallVector<CCValAssign, 16> places;
  CCState state(convention, isVarArg, function, places, context);
  return state.CheckReturn(results, assign<out>);
}

SDValue ZORILTargetLowering::LowerReturn(SDValue chain, CallingConv::ID convention, bool isVarArg,
                                         const SmallVectorImpl<ISD::OutputArg>& results,
                                         const SmallVectorImpl<SDValue>& values, const SDLoc& at,
                                         SelectionDAG& dag) const {
  SmallVector<CCValAssign, 16> places;
  CCState state(convention, isVarArg, dag.getMachineFunction(), places, *dag.getContext());
  state.AnalyzeReturn(results, resultsOf(subtarget));
  SDValue glue;
  SmallVector<SDValue, 8> operands = {chain};
  // The glue keeps the copies together and directly before the return, so that nothing can
  // overwrite a result register in between. Listing the registers as operands keeps the copies
  // from being removed as dead.
  for (unsigned i = 0; i < places.size(); ++i) {
    chain = dag.getCopyToReg(chain, at, places[i].getLocReg(), values[i], glue);
    glue = chain.getValue(1);
    operands.push_back(dag.getRegister(places[i].getLocReg(), places[i].getLocVT()));
  }
  operands[0] = chain;
  if (glue) operands.push_back(glue);
  return dag.getNode(ZORILISD::RET_FLAG, at, MVT::Other, operands);
}

// The order matters: arguments in memory are stored first, then registers are filled, glued to the
// call, and results are read back glued behind it. Direct calls are the only ones accepted, of a
// defined function or a known macro.
SDValue ZORILTargetLowering::LowerCall(CallLoweringInfo& call, SmallVectorImpl<SDValue>& results) const {
  SelectionDAG& dag = call.DAG;
  const SDLoc& at = call.DL;
  MachineFunction& function = dag.getMachineFunction();
  ZORILMachineFunctionInfo& info = ZORILMachineFunctionInfo::of(function);
  call.IsTailCall = false;

  const auto* callee = dyn_cast<GlobalAddressSDNode>(call.Callee);
  if (!callee)
    report_fatal_error(isa<ExternalSymbolSDNode>(call.Callee)
                           ? Twine("GPUs have no function ") + cast<ExternalSymbolSDNode>(call.Callee)->getSymbol()
                           : Twine("GPUs can't call a function through a pointer."),
                       /*gen_crash_diag=*/false);
  const StringRef name = callee->getGlobal()->getName();
  const bool isMacro = callee->getGlobal()->isDeclaration() && macroNumber(name) >= 0;
  if (callee->getGlobal()->isDeclaration() && !isMacro)
    report_fatal_error(name + " is called but not defined.", /*gen_crash_diag=*/false);
  if (isMacro) call.RetSExt = call.RetZExt = false;  // upper bits of a byte or short are left as they come
  // A kernel is a macro, whose registers nobody else sees.
  if (info.isKernel() && !isMacro && !subtarget.MacroCall) {
    // A recursive callee can't be expanded into the kernel, so its call is expected to remain: it
    // is recorded as a message and lowering goes on. Any other remaining call ends compilation.
    if (!info.moduleInfo.recursiveFunctions.count(callee->getGlobal()))
      report_fatal_error("The call of " + name + " stays, but functions aren't macros.", /*gen_crash_diag=*/false);
    info.addMessage(message::E022);
  }

  SmallVector<CCValAssign, 16> places;
  CCState state(call.CallConv, call.IsVarArg, function, places, *dag.getContext());
  state.AnalyzeCallOperands(call.Outs, assign<general>);

  std::vector<SDValue> values(call.OutVals.begin(), call.OutVals.end());
  // Has to happen before the call sequence starts, because copying structs replaces call.Chain.
  if (isStubName(function.getName()) && isKernelOrStubName(name))
    readArguments(call, *cast<Function>(callee->getGlobal()), places, values);

  const MVT pointer = getPointerTy(dag.getDataLayout());
  const unsigned inMemory = state.getNextStackOffset();  // bytes
  SDValue chain = dag.getCALLSEQ_START(call.Chain, inMemory, 0, at), glue;
  // The stores hang on the read of the stack pointer rather than on one another, and the token
  // factor below makes the register copies wait for all of them.
  if (inMemory) {
    const SDValue top = dag.getCopyFromReg(chain, at, ZORIL::SP, pointer);
    SmallVector<SDValue, 16> stores;
    for (unsigned i = 0; i < places.size(); ++i) {
      if (!places[i].isMemLoc()) continue;
      const SDValue offset = dag.getConstant(offsetFromTop(places[i], state), at, pointer);
      // Each has a row of its own: LLVM needn't look for others to join it with, among all of them.
      stores.push_back(dag.getStore(top.getValue(1), at, values[i], dag.getNode(ISD::ADD, at, pointer, top, offset),
                                    MachinePointerInfo::getStack(function, places[i].getLocMemOffset()), Align(16),
                                    MachineMemOperand::MOVolatile));
    }
    chain = dag.getTokenFactor(at, stores);
  }
  SmallVector<SDValue, 16> operands = {SDValue(), dag.getTargetGlobalAddress(callee->getGlobal(), at, pointer)};
  for (unsigned i = 0; i < places.size(); ++i) {
    if (places[i].isMemLoc()) continue;
    chain = dag.getCopyToReg(chain, at, places[i].getLocReg(), values[i], glue);
    glue = chain.getValue(1);
    operands.push_back(dag.getRegister(places[i].getLocReg(), places[i].getLocVT()));
  }
  operands[0] = chain;
  // Tells the register allocator which registers survive the call; the others count as
  // overwritten.
  operands.push_back(dag.getRegisterMask(subtarget.getRegisterInfo()->getCallPreservedMask(function, call.CallConv)));
  if (glue) operands.push_back(glue);
  chain = dag.getNode(ZORILISD::CALL, at, dag.getVTList(MVT::Other, MVT::Glue), operands);
  chain = dag.getCALLSEQ_END(chain, dag.getIntPtrConstant(inMemory, at, /*isTarget=*/true),
                             dag.getIntPtrConstant(0, at, /*isTarget=*/true), chain.getValue(1), at);
  glue = chain.getValue(1);

  SmallVector<CCValAssign, 16> resultPlaces;
  CCState resultState(call.CallConv, call.IsVarArg, function, resultPlaces, *dag.getContext());
  // Results are read from general registers even if the callee is a macro that writes out
  // registers, as both families are assigned in the same order.
  resultState.AnalyzeCallResult(call.Ins, assign<general>);
  for (const CCValAssign& place : resultPlaces) {
    const SDValue value = dag.getCopyFromReg(chain, at, place.getLocReg(), place.getLocVT(), glue);
    results.push_back(value);
    chain = value.getValue(1);
    // Passing the glue on ties each read to the one before and so to the call, before the
    // registers are used for something else.
    glue = value.getValue(2);
  }
  return chain;
}
