// An instruction lives when it does something, or when one that lives may read what it computes. Which registers are
// still read is told backwards, block by block, and grows until nothing changes: so a value that only helps to compute
// its own next one, round by round, counts as unread.
#include <llvm/ADT/PostOrderIterator.h>
#include <llvm/CodeGen/MachineFunction.h>
#include <llvm/CodeGen/MachineRegisterInfo.h>
#include <llvm/CodeGen/TargetRegisterInfo.h>
#include <llvm/CodeGen/TargetSubtargetInfo.h>

#include "il_backend/ebb/optimizer.h"

namespace llvm {
namespace {

class EBBDeadCodeEliminator {
 public:
  explicit EBBDeadCodeEliminator(MachineFunction& function)
      : function_(function), registers_(*function.getSubtarget().getRegisterInfo()),
        reserved_(registers_.getReservedRegs(function)),
        readIn_(function.getNumBlockIDs(), BitVector(registers_.getNumRegUnits())) {}

  bool eliminateDeadInstructions() {
    for (bool isChanged = true; isChanged;) {
      isChanged = false;
      for (MachineBasicBlock* block : post_order(&function_)) {
        BitVector read = readBehind(*block);
        for (const MachineInstr& instruction : reverse(*block)) step(instruction, read);
        if (read == readIn_[block->getNumber()]) continue;
        readIn_[block->getNumber()] = std::move(read);
        isChanged = true;
      }
    }
    SmallVector<MachineInstr*, 32> dead;
    for (MachineBasicBlock* block : post_order(&function_)) {
      BitVector read = readBehind(*block);
      for (MachineInstr& instruction : reverse(*block))
        if (!step(instruction, read)) dead.push_back(&instruction);
    }
    for (MachineInstr* instruction : dead) instruction->eraseFromParent();
    return !dead.empty();
  }

 private:
  BitVector readBehind(const MachineBasicBlock& block) const {
    BitVector read(registers_.getNumRegUnits());
    for (const MachineBasicBlock* next : block.successors()) read |= readIn_[next->getNumber()];
    return read;
  }

  // From what is read behind an instruction to what is read in front of it. False: it computes nothing of it.
  bool step(const MachineInstr& instruction, BitVector& read) const {
    if (!doesSomething(instruction) && none_of(instruction.operands(), [&](const MachineOperand& operand) {
          return operand.isReg() && operand.isDef() && (reserved_[operand.getReg()] || isRead(operand.getReg(), read));
        }))
      return false;
    for (const MachineOperand& operand : instruction.operands())
      if (operand.isReg() && operand.isDef()) mark(operand.getReg(), read, false);
    for (const MachineOperand& operand : instruction.operands())
      if (operand.isReg() && operand.isUse()) mark(operand.getReg(), read, true);
    return true;
  }
  static bool doesSomething(const MachineInstr& instruction) {
    return instruction.isDebugInstr() || instruction.isPosition() || instruction.hasUnmodeledSideEffects() ||
           instruction.isCall() || instruction.isBarrier() || instruction.mayLoadOrStore() || instruction.isReturn() ||
           instruction.isTerminator();
  }
  bool isRead(MCRegister reg, const BitVector& read) const {
    for (MCRegUnitIterator unit(reg, &registers_); unit.isValid(); ++unit)
      if (read[*unit]) return true;
    return false;
  }
  void mark(MCRegister reg, BitVector& read, bool isRead) const {
    if (!reg) return;
    for (MCRegUnitIterator unit(reg, &registers_); unit.isValid(); ++unit) read[*unit] = isRead;
  }

  MachineFunction& function_;
  const TargetRegisterInfo& registers_;
  const BitVector reserved_;
  std::vector<BitVector> readIn_;   // by block: the parts of registers that are read from its beginning on
};

}  // namespace

bool eliminateDeadInstructions(MachineFunction& function) {
  return EBBDeadCodeEliminator(function).eliminateDeadInstructions();
}

}  // namespace llvm
