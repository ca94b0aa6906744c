// What LLVM's legaliser has to know: which values live in registers, which operations the IL has for them, and what the
// others become. Everything that is left is an instruction of target/instructions.def: selector.cpp finds it.
//
// The IL's natural value is 32 bits a lane, up to four lanes. A comparison gives 0 or all ones. Values of 64 bits have
// operations of their own, but few for two lanes.
#pragma once

#include <llvm/CodeGen/TargetLowering.h>

#include "il_backend/target/zoril.h"

namespace llvm {
class ZORILSubtarget;

namespace ZORILISD {
enum NodeType : unsigned {
  FIRST = ISD::BUILTIN_OP_END,
  CALL,       // chain, function, registers of the arguments, mask, glue
  RET_FLAG,   // chain, registers of the results, glue
  CONST_ROW,  // row and number of a constant buffer -> v4i32
};
}

class ZORILTargetLowering final : public TargetLowering {
 public:
  ZORILTargetLowering(const TargetMachine&, const ZORILSubtarget&);

  MVT getScalarShiftAmountTy(const DataLayout&, EVT) const override { return MVT::i32; }
  EVT getSetCCResultType(const DataLayout&, LLVMContext&, EVT) const override;
  bool isFPImmLegal(const APFloat&, EVT, bool) const override { return true; }
  bool ShouldShrinkFPConstant(EVT) const override { return false; }
  bool isCheapToSpeculateCttz() const override { return true; }
  bool isCheapToSpeculateCtlz() const override { return true; }
  bool isTruncateFree(EVT from, EVT to) const override;
  bool isZExtFree(EVT from, EVT to) const override;
  // a * b + c in one step, where the program allows it: exact, or as the chip likes.
  bool shouldReduceLoadWidth(SDNode* load, ISD::LoadExtType, EVT) const override;
  bool isFMAFasterThanFMulAndFAdd(const MachineFunction&, EVT) const override;
  bool isFMADLegal(const SelectionDAG&, const SDNode*) const override;
  bool isLegalAddressingMode(const DataLayout&, const AddrMode&, Type*, unsigned space,
                             Instruction*) const override;
  bool allowsMisalignedMemoryAccesses(EVT, unsigned space, Align, MachineMemOperand::Flags,
                                      bool* isFast) const override;
  // Local memory takes a word at a time: what has been split for it must not be joined again.
  bool canMergeStoresTo(unsigned space, EVT type, const MachineFunction&) const override {
    return (space != ZORIL::Local && space != ZORIL::Region) || type.getSizeInBits() <= 32;
  }
  // Of shuffled bytes that go lane by lane, LLVM would make shuffles of bytes again, for ever; and so it would with
  // lanes of 32 bits if their shuffles weren't taken as they are.
  bool isShuffleMaskLegal(ArrayRef<int>, EVT type) const override { return type.getScalarSizeInBits() >= 32; }
  // What an access adds to pointers to constant memory (ZORILModuleInfo::hasRelativeConstants).
  static SDValue getConstantBase(SelectionDAG&, const SDLoc&);
  const char* getTargetNodeName(unsigned opcode) const override;

  SDValue LowerOperation(SDValue, SelectionDAG&) const override;
  void ReplaceNodeResults(SDNode*, SmallVectorImpl<SDValue>&, SelectionDAG&) const override;

  // calls.cpp
  SDValue LowerFormalArguments(SDValue chain, CallingConv::ID, bool isVarArg, const SmallVectorImpl<ISD::InputArg>&,
                               const SDLoc&, SelectionDAG&, SmallVectorImpl<SDValue>& values) const override;
  bool CanLowerReturn(CallingConv::ID, MachineFunction&, bool isVarArg, const SmallVectorImpl<ISD::OutputArg>&,
                      LLVMContext&) const override;
  SDValue LowerReturn(SDValue chain, CallingConv::ID, bool isVarArg, const SmallVectorImpl<ISD::OutputArg>&,
                      const SmallVectorImpl<SDValue>& values, const SDLoc&, SelectionDAG&) const override;
  SDValue LowerCall(CallLoweringInfo&, SmallVectorImpl<SDValue>& results) const override;

 private:
  SDValue lowerMemoryAccess(SDValue, SelectionDAG&) const;  // memory.cpp
  SDValue lowerGlobalAddress(SDValue, SelectionDAG&) const;

  // lanes.cpp
  static SDValue unpackLanes(SelectionDAG&, const SDLoc&, EVT type, unsigned bits, SDValue words, ISD::LoadExtType);
  static SDValue packLanes(SelectionDAG&, const SDLoc&, SDValue vector, unsigned bits);
  SDValue lowerBitcast(SDValue, SelectionDAG&) const;

  const ZORILSubtarget& subtarget;
};

}  // namespace llvm
