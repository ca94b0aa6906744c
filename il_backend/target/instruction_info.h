// What LLVM's register allocator and frame builder ask about the IL.
//
// Private memory is a stack that grows upwards: SP (x0[0]) is its top, a function adds its frame's size when it begins
// and takes it away when it ends. A slot's address is SP plus a literal.
#pragma once

#include <llvm/CodeGen/TargetFrameLowering.h>
#include <llvm/CodeGen/TargetInstrInfo.h>
#include <llvm/CodeGen/TargetRegisterInfo.h>

#include <vector>

#include "il_backend/target/zoril.h"

#define GET_REGINFO_HEADER
#include "il_backend/tables/registers.inc"
#define GET_INSTRINFO_HEADER
#include "il_backend/tables/instructions.inc"

namespace llvm {
class ZORILSubtarget;

class ZORILRegisterInfo final : public ZORILGenRegisterInfo {
 public:
  explicit ZORILRegisterInfo(const ZORILSubtarget&);

  const MCPhysReg* getCalleeSavedRegs(const MachineFunction*) const override;
  const uint32_t* getCallPreservedMask(const MachineFunction&, CallingConv::ID) const override;
  BitVector getReservedRegs(const MachineFunction&) const override;
  const TargetRegisterClass* getPointerRegClass(const MachineFunction&, unsigned kind) const override;
  void eliminateFrameIndex(MachineBasicBlock::iterator, int spAdjustment, unsigned operand,
                           RegScavenger*) const override;
  Register getFrameRegister(const MachineFunction&) const override { return ZORIL::SP; }
  bool getRegAllocationHints(Register, ArrayRef<MCPhysReg> order, SmallVectorImpl<MCPhysReg>& hints,
                             const MachineFunction&, const VirtRegMap*, const LiveRegMatrix*) const override;

 private:
  const ZORILSubtarget& subtarget;
  std::vector<uint32_t> preserved;  // by calls: a bit a register
};

class ZORILInstrInfo final : public ZORILGenInstrInfo {
 public:
  explicit ZORILInstrInfo(const ZORILSubtarget&);

  // The instruction of that name, "ADDi32ri"; 0: there is none.
  unsigned find(StringRef name) const;

  void copyPhysReg(MachineBasicBlock&, MachineBasicBlock::iterator, const DebugLoc&, MCRegister to, MCRegister from,
                   bool isKilled) const override;
  void storeRegToStackSlot(MachineBasicBlock&, MachineBasicBlock::iterator, Register, bool isKilled, int slot,
                           const TargetRegisterClass*, const TargetRegisterInfo*) const override;
  void loadRegFromStackSlot(MachineBasicBlock&, MachineBasicBlock::iterator, Register, int slot,
                            const TargetRegisterClass*, const TargetRegisterInfo*) const override;

  bool analyzeBranch(MachineBasicBlock&, MachineBasicBlock*& taken, MachineBasicBlock*& other,
                     SmallVectorImpl<MachineOperand>& condition, bool allowModify) const override;
  unsigned removeBranch(MachineBasicBlock&, int* bytesRemoved) const override;
  unsigned insertBranch(MachineBasicBlock&, MachineBasicBlock* taken, MachineBasicBlock* other,
                        ArrayRef<MachineOperand> condition, const DebugLoc&, int* bytesAdded) const override;

  const ZORILRegisterInfo registers;

 private:
  const ZORILSubtarget& subtarget;
};

// No variable lies at address 0: a pointer to it would count as null.
constexpr int kFirstPrivateByte = 16;

class ZORILFrameLowering final : public TargetFrameLowering {
 public:
  explicit ZORILFrameLowering(const ZORILSubtarget& subtarget)
      : TargetFrameLowering(StackGrowsUp, Align(16), kFirstPrivateByte, Align(1)), subtarget(subtarget) {}

  void emitPrologue(MachineFunction&, MachineBasicBlock&) const override;
  void emitEpilogue(MachineFunction&, MachineBasicBlock&) const override;
  bool hasFP(const MachineFunction&) const override { return false; }
  bool targetHandlesStackFrameRounding() const override { return true; }
  StackOffset getFrameIndexReference(const MachineFunction&, int slot, Register& base) const override;
  MachineBasicBlock::iterator eliminateCallFramePseudoInstr(MachineFunction&, MachineBasicBlock&,
                                                            MachineBasicBlock::iterator) const override;

 private:
  void moveStackPointer(MachineBasicBlock&, MachineBasicBlock::iterator, int64_t bytes) const;
  const ZORILSubtarget& subtarget;
};

}  // namespace llvm
