#include "il_backend/target/instruction_info.h"

#include <llvm/CodeGen/LiveIntervals.h>
#include <llvm/CodeGen/LiveRegMatrix.h>
#include <llvm/CodeGen/MachineFrameInfo.h>
#include <llvm/CodeGen/MachineFunction.h>
#include <llvm/CodeGen/MachineInstrBuilder.h>
#include <llvm/CodeGen/MachineRegisterInfo.h>

#include "il_backend/function_info.h"
#include "il_backend/target/subtarget.h"

#define GET_REGINFO_TARGET_DESC
#include "il_backend/tables/registers.inc"
#define GET_INSTRINFO_CTOR_DTOR
#include "il_backend/tables/instructions.inc"

using namespace llvm;

// ---- Registers

ZORIL::Channels ZORIL::channelsOf(MCRegister reg) {
  const auto isIn = [&](unsigned classId) { return ZORILMCRegisterClasses[classId].contains(reg); };
  if (isIn(GPR_X_32RegClassID)) return {0, 1};
  if (isIn(GPR_Y_32RegClassID)) return {1, 1};
  if (isIn(GPR_Z_32RegClassID)) return {2, 1};
  if (isIn(GPR_W_32RegClassID)) return {3, 1};
  if (isIn(GPR_XY_64RegClassID)) return {0, 2};
  if (isIn(GPR_ZW_64RegClassID)) return {2, 2};
  return {};
}
bool ZORIL::isSpecial(MCRegister reg) { return ZORILMCRegisterClasses[SpecialRegClassID].contains(reg); }

// Calls leave r9 and all above as they are.
ZORILRegisterInfo::ZORILRegisterInfo(const ZORILSubtarget& subtarget)
    : ZORILGenRegisterInfo(0), subtarget(subtarget), preserved((ZORIL::NUM_TARGET_REGS + 31) / 32) {
  const auto preserve = [&](unsigned reg) { preserved[reg / 32] |= 1u << reg % 32; };
  for (const unsigned first : {ZORIL::R1, ZORIL::Rx1, ZORIL::Ry1, ZORIL::Rz1, ZORIL::Rw1, ZORIL::Rxy1, ZORIL::Rzw1})
    for (unsigned i = 8; i < 301; ++i) preserve(first + i);
  for (const MCPhysReg reg : ZORIL::SpecialRegClass) preserve(reg);
}

const MCPhysReg* ZORILRegisterInfo::getCalleeSavedRegs(const MachineFunction*) const {
  static const MCPhysReg none[] = {0};
  return none;
}
const uint32_t* ZORILRegisterInfo::getCallPreservedMask(const MachineFunction&, CallingConv::ID) const {
  return preserved.data();
}
BitVector ZORILRegisterInfo::getReservedRegs(const MachineFunction&) const {
  BitVector reserved(getNumRegs());
  for (const MCPhysReg reg : ZORIL::SpecialRegClass) reserved.set(reg);
  return reserved;
}
const TargetRegisterClass* ZORILRegisterInfo::getPointerRegClass(const MachineFunction&, unsigned) const {
  return subtarget.Is64BitPtr ? &ZORIL::GPR_64RegClass : &ZORIL::GPR_32RegClass;
}

// An instruction works on a slot through a register that holds its address.
void ZORILRegisterInfo::eliminateFrameIndex(MachineBasicBlock::iterator at, int, unsigned operand,
                                            RegScavenger*) const {
  MachineInstr& instruction = *at;
  MachineBasicBlock& block = *instruction.getParent();
  const MachineFunction& function = *block.getParent();
  const TargetInstrInfo& instructions = *subtarget.getInstrInfo();
  const unsigned loadAddress = subtarget.Is64BitPtr ? ZORIL::LOADFIi64 : ZORIL::LOADFIi32;
  MachineOperand& slot = instruction.getOperand(operand);
  Register base;
  const int64_t offset =
      subtarget.getFrameLowering()->getFrameIndexReference(function, slot.getIndex(), base).getFixed();
  if (instruction.getOpcode() == loadAddress) return slot.ChangeToImmediate(offset);

  const MCPhysReg address = instruction.readsRegister(ZORIL::DFP) ? ZORIL::T5 : ZORIL::DFP;
  BuildMI(block, at, instruction.getDebugLoc(), instructions.get(loadAddress), address).addImm(offset);
  slot.ChangeToRegister(address, /*isDef=*/false);
}

// The basic allocator takes the first free register, or else the first whose values are all cheaper to spill than this
// one. For that it gathers all values of each register, in quadratic time: 2,000 values at once took it half a minute.
// Here the first value that is dearer rules a register out, and the allocator sees only the one to take.
bool ZORILRegisterInfo::getRegAllocationHints(Register value, ArrayRef<MCPhysReg> order,
                                              SmallVectorImpl<MCPhysReg>& hints, const MachineFunction& function,
                                              const VirtRegMap* map, const LiveRegMatrix* matrix) const {
  ZORILGenRegisterInfo::getRegAllocationHints(value, order, hints, function, map, matrix);  // sources of copies
  LiveInterval& interval = matrix->getAnalysis<LiveIntervals>().getInterval(value);
  LiveRegMatrix& occupied = const_cast<LiveRegMatrix&>(*matrix);  // it only remembers what it was asked
  const auto isCheaper = [&](MCPhysReg reg) {
    for (MCRegUnitIterator unit(reg, this); unit.isValid(); ++unit) {
      LiveIntervalUnion::Query& query = occupied.query(interval, *unit);
      for (unsigned seen = 0, limit = 1;; limit *= 2) {
        const auto& others = query.interferingVRegs(limit);
        for (; seen < others.size(); ++seen)
          if (!others[seen]->isSpillable() || others[seen]->weight() > interval.weight()) return false;
        if (seen < limit) break;
      }
    }
    return true;
  };

  SmallVector<MCPhysReg, 16> preferred(hints.begin(), hints.end());
  hints.clear();
  for (const ArrayRef<MCPhysReg> regs : {ArrayRef<MCPhysReg>(preferred), order})
    for (const MCPhysReg reg : regs) switch (occupied.checkInterference(interval, reg)) {
        case LiveRegMatrix::IK_Free: hints.assign(1, reg); return true;
        case LiveRegMatrix::IK_VirtReg:
          if (hints.empty() && isCheaper(reg)) hints.assign(1, reg);
          break;
        default: break;
      }
  return true;
}

// ---- Instructions

ZORILInstrInfo::ZORILInstrInfo(const ZORILSubtarget& subtarget)
    : ZORILGenInstrInfo(ZORIL::ADJCALLSTACKDOWN, ZORIL::ADJCALLSTACKUP), registers(subtarget), subtarget(subtarget) {}

// The generated table has them in the order of their names, behind LLVM's own.
unsigned ZORILInstrInfo::find(StringRef name) const {
  unsigned low = TargetOpcode::GENERIC_OP_END + 1, high = ZORIL::INSTRUCTION_LIST_END;
  while (low < high) {
    const unsigned middle = (low + high) / 2;
    if (getName(middle) < name) low = middle + 1;
    else high = middle;
  }
  return low < ZORIL::INSTRUCTION_LIST_END && getName(low) == name ? low : 0;
}

void ZORILInstrInfo::copyPhysReg(MachineBasicBlock& block, MachineBasicBlock::iterator at, const DebugLoc& location,
                                 MCRegister to, MCRegister from, bool isKilled) const {
  BuildMI(block, at, location, get(TargetOpcode::COPY), to).addReg(from, getKillRegState(isKilled));
}

static MachineMemOperand* slotAccess(MachineFunction& function, int slot, MachineMemOperand::Flags flags) {
  const MachineFrameInfo& frame = function.getFrameInfo();
  return function.getMachineMemOperand(MachinePointerInfo::getFixedStack(function, slot), flags,
                                       frame.getObjectSize(slot), frame.getObjectAlign(slot));
}

void ZORILInstrInfo::storeRegToStackSlot(MachineBasicBlock& block, MachineBasicBlock::iterator at, Register reg,
                                         bool isKilled, int slot, const TargetRegisterClass* registerClass,
                                         const TargetRegisterInfo* info) const {
  static const unsigned opcodes[2][3] = {
      {ZORIL::UAVRAW32STOREi32, ZORIL::UAVRAW32STOREv2i32, ZORIL::UAVRAW32STOREv4i32},
      {ZORIL::UAVRAW64STOREi32, ZORIL::UAVRAW64STOREv2i32, ZORIL::UAVRAW64STOREv4i32}};
  const unsigned opcode = opcodes[subtarget.Is64BitPtr][info->getSpillSize(*registerClass) / 8];
  BuildMI(block, at, at == block.end() ? DebugLoc() : at->getDebugLoc(), get(opcode))
      .addReg(reg, getKillRegState(isKilled))
      .addFrameIndex(slot)
      .addImm(ResourceId::Private)
      .addMemOperand(slotAccess(*block.getParent(), slot, MachineMemOperand::MOStore));
}

void ZORILInstrInfo::loadRegFromStackSlot(MachineBasicBlock& block, MachineBasicBlock::iterator at, Register reg,
                                          int slot, const TargetRegisterClass* registerClass,
                                          const TargetRegisterInfo* info) const {
  static const unsigned opcodes[2][3] = {
      {ZORIL::UAVRAW32LOADi32, ZORIL::UAVRAW32LOADv2i32, ZORIL::UAVRAW32LOADv4i32},
      {ZORIL::UAVRAW64LOADi32, ZORIL::UAVRAW64LOADv2i32, ZORIL::UAVRAW64LOADv4i32}};
  const unsigned opcode = opcodes[subtarget.Is64BitPtr][info->getSpillSize(*registerClass) / 8];
  BuildMI(block, at, at == block.end() ? DebugLoc() : at->getDebugLoc(), get(opcode), reg)
      .addFrameIndex(slot)
      .addImm(ResourceId::Private)
      .addMemOperand(slotAccess(*block.getParent(), slot, MachineMemOperand::MOLoad));
}

// A block ends with a conditional branch, an unconditional one, both, or neither.
bool ZORILInstrInfo::analyzeBranch(MachineBasicBlock& block, MachineBasicBlock*& taken, MachineBasicBlock*& other,
                                   SmallVectorImpl<MachineOperand>& condition, bool allowModify) const {
  MachineBasicBlock::iterator last = block.getLastNonDebugInstr();
  if (last == block.end() || !last->isTerminator()) return false;
  MachineInstr* before = nullptr;
  if (last != block.begin()) {
    const auto previous = std::prev(last);
    if (previous->isTerminator()) before = &*previous;
  }
  if (before && before != &block.front() && std::prev(before->getIterator())->isTerminator()) return true;
  if (before && before->getOpcode() == ZORIL::BRANCHb && last->getOpcode() == ZORIL::BRANCHb) {
    taken = before->getOperand(0).getMBB();
    if (allowModify) last->eraseFromParent();
    return false;
  }
  MachineInstr* conditional = before ? before : &*last;
  if (conditional->getOpcode() == ZORIL::BRANCHi32br) {
    if (before && last->getOpcode() != ZORIL::BRANCHb) return true;
    taken = conditional->getOperand(0).getMBB();
    condition.push_back(conditional->getOperand(1));
    if (before) other = last->getOperand(0).getMBB();
    return false;
  }
  if (before || last->getOpcode() != ZORIL::BRANCHb) return true;
  taken = last->getOperand(0).getMBB();
  return false;
}

unsigned ZORILInstrInfo::removeBranch(MachineBasicBlock& block, int* bytesRemoved) const {
  unsigned count = 0;
  for (;; ++count) {
    const auto last = block.getLastNonDebugInstr();
    if (last == block.end() || !last->isBranch() || (count && last->getOpcode() == ZORIL::BRANCHb)) break;
    last->eraseFromParent();
  }
  if (bytesRemoved) *bytesRemoved = 0;
  return count;
}

unsigned ZORILInstrInfo::insertBranch(MachineBasicBlock& block, MachineBasicBlock* taken, MachineBasicBlock* other,
                                      ArrayRef<MachineOperand> condition, const DebugLoc& location,
                                      int* bytesAdded) const {
  if (bytesAdded) *bytesAdded = 0;
  if (condition.empty()) {
    BuildMI(&block, location, get(ZORIL::BRANCHb)).addMBB(taken);
    return 1;
  }
  BuildMI(&block, location, get(ZORIL::BRANCHi32br)).addMBB(taken).addReg(condition[0].getReg());
  if (!other) return 1;
  BuildMI(&block, location, get(ZORIL::BRANCHb)).addMBB(other);
  return 2;
}

// ---- Frames

void ZORILFrameLowering::moveStackPointer(MachineBasicBlock& block, MachineBasicBlock::iterator at,
                                          int64_t bytes) const {
  if (!bytes) return;
  BuildMI(block, at, DebugLoc(), subtarget.getInstrInfo()->get(subtarget.Is64BitPtr ? ZORIL::ADDi64ri : ZORIL::ADDi32ri),
          ZORIL::SP)
      .addReg(ZORIL::SP)
      .addImm(bytes);
}
// What is called begins its frame behind this one, which must end where the largest alignment over there wants it.
void ZORILFrameLowering::emitPrologue(MachineFunction& function, MachineBasicBlock& block) const {
  MachineFrameInfo& frame = function.getFrameInfo();
  auto& alignments = ZORILMachineFunctionInfo::of(function).moduleInfo.privateAlignments;
  uint32_t called = 16;
  if (frame.hasCalls())
    for (const MachineBasicBlock& each : function)
      for (const MachineInstr& instruction : each)
        if (instruction.getOpcode() == ZORIL::CALL)
          called = std::max(called, alignments.lookup(instruction.getOperand(0).getGlobal()));
  const uint32_t own = std::max<uint64_t>(called, frame.getMaxAlign().value());
  if (own > 16) alignments[&function.getFunction()] = own;
  frame.setStackSize(alignTo(frame.getStackSize() + frame.getMaxCallFrameSize(), called));
  moveStackPointer(block, block.begin(), frame.getStackSize());
}
void ZORILFrameLowering::emitEpilogue(MachineFunction& function, MachineBasicBlock& block) const {
  moveStackPointer(block, block.getFirstTerminator(), -int64_t(function.getFrameInfo().getStackSize()));
}
StackOffset ZORILFrameLowering::getFrameIndexReference(const MachineFunction& function, int slot,
                                                       Register& base) const {
  base = ZORIL::SP;
  const MachineFrameInfo& frame = function.getFrameInfo();
  return StackOffset::getFixed(frame.getObjectOffset(slot) - int64_t(frame.getStackSize()));
}
MachineBasicBlock::iterator ZORILFrameLowering::eliminateCallFramePseudoInstr(MachineFunction&,
                                                                              MachineBasicBlock& block,
                                                                              MachineBasicBlock::iterator at) const {
  return block.erase(at);  // the frame has room for the arguments of every call
}
