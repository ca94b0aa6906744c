// Each channel of a register holds a value: a number that remembers the channel it was made in, its home. A copy gives
// its channels the numbers of its source. So whoever reads a register can read the homes of its values instead, as long
// as these still hold them and lie side by side; a copy of a copy leads to the first source by itself.
//
//     r34 = ...            xyzw hold 1 2 3 4, at home in r34
//     r35.x = r34.y        r35.x holds 2
//     ... = r35.x          r34.y holds 2, too, and is its home
//
// The walk goes along extended basic blocks: from a block to those that only it leads to, which begin with its values.
#include "il_backend/ebb/optimizer.h"

#include <llvm/CodeGen/MachineFunctionPass.h>
#include <llvm/CodeGen/MachineInstrBuilder.h>
#include <llvm/CodeGen/MachineRegisterInfo.h>
#include <llvm/CodeGen/TargetSubtargetInfo.h>

#include "il_backend/target/instruction_info.h"

namespace llvm {
namespace {

constexpr unsigned kMostInstructions = 5000;
constexpr int64_t kShiftMask = 31;   // a shift of 32 bits looks at no other bits of its amount

using Registers = SmallVector<MCPhysReg, 4>;

struct Value {
  MCPhysReg home;                            // a single channel
  const MachineBasicBlock* block;            // where it was made, or first read
  MachineInstr* mask = nullptr;              // made it of another value, of which it has the lowest five bits
  unsigned unmasked = 0;                     // that value
};

class EBBOptimizer {
 public:
  explicit EBBOptimizer(MachineFunction& function)
      : function_(function), instructions_(*function.getSubtarget().getInstrInfo()),
        registers_(*function.getSubtarget().getRegisterInfo()), values_(1), current_(registers_.getNumRegs()) {}

  bool run() {
    if (countInstructions() > kMostInstructions) return false;
    BitVector isVisited(function_.getNumBlockIDs());
    struct Entry { MachineBasicBlock* block; size_t known; };
    SmallVector<Entry, 16> open;
    for (MachineBasicBlock& root : function_) {
      if (isVisited[root.getNumber()]) continue;
      open.push_back({&root, 0});
      while (!open.empty()) {
        const auto [block, known] = open.pop_back_val();
        forget(known);
        isVisited.set(block->getNumber());
        processBlock(*block);
        for (MachineBasicBlock* next : reverse(block->successors()))
          if (next->pred_size() == 1 && !isVisited[next->getNumber()]) open.push_back({next, changes_.size()});
      }
    }
    if (!isChanged_) return false;
    for (MachineBasicBlock& block : function_)
      for (MachineInstr& instruction : block) instruction.clearKillInfo();   // sources live longer now
    eliminateDeadInstructions(function_);
    return true;
  }

 private:
  unsigned countInstructions() const {
    unsigned count = 0;
    for (const MachineBasicBlock& block : function_) count += block.size();
    return count;
  }

  // ---- Values

  // The channels of a register, x first.
  Registers channels(MCRegister reg) const {
    const ZORIL::Channels own = ZORIL::channelsOf(reg);
    if (own.count == 1 || ZORIL::isSpecial(reg)) return {MCPhysReg(reg)};
    constexpr unsigned kIndices[] = {ZORIL::sub_x, ZORIL::sub_y, ZORIL::sub_z, ZORIL::sub_w};
    Registers result;
    for (unsigned i = 0; i < own.count; ++i) result.push_back(registers_.getSubReg(reg, kIndices[own.first + i]));
    return result;
  }
  // The register that these channels are; 0: they are none.
  MCRegister whole(const Registers& parts) const {
    if (parts.size() == 1) return parts[0];
    const struct { const TargetRegisterClass& kind; unsigned first; } kinds[] = {
        {ZORIL::GPR_XY_64RegClass, ZORIL::sub_x}, {ZORIL::GPR_ZW_64RegClass, ZORIL::sub_z},
        {ZORIL::GPRV4I32RegClass, ZORIL::sub_x}};
    for (const auto& [kind, first] : kinds) {
      const MCRegister reg = registers_.getMatchingSuperReg(parts[0], first, &kind);
      if (reg && channels(reg) == parts) return reg;
    }
    return {};
  }

  void set(MCPhysReg channel, unsigned value) {
    changes_.push_back({channel, current_[channel]});
    current_[channel] = value;
  }
  void forget(size_t known) {
    for (; changes_.size() > known; changes_.pop_back()) current_[changes_.back().first] = changes_.back().second;
  }
  unsigned make(MCPhysReg channel, const MachineBasicBlock& block) {
    values_.push_back({channel, &block});
    set(channel, values_.size() - 1);
    return values_.size() - 1;
  }
  unsigned read(MCPhysReg channel, const MachineBasicBlock& block) {
    return current_[channel] ? current_[channel] : make(channel, block);
  }
  bool isAtHome(unsigned value) const { return current_[values_[value].home] == value; }

  // ---- Instructions

  void processBlock(MachineBasicBlock& block) {
    for (auto i = block.begin(); i != block.end();) {
      MachineInstr* instruction = &*i++;
      if (instruction->isDebugInstr()) continue;
      if (MachineInstr* copy = rewriteExtract(*instruction)) {
        instruction->eraseFromParent();
        instruction = copy;
      }
      const bool isCopy = isSameSizeCopy(*instruction);
      if (isCopy && instruction->getOperand(0).getReg() == instruction->getOperand(1).getReg()) {
        instruction->eraseFromParent();
        continue;
      }
      if (!instruction->isCall() && !instruction->isReturn() && !isCopy) replaceSources(*instruction);
      if (isShift(*instruction)) foldShiftAmountMask(*instruction);
      if (isCopy) copyValues(*instruction);
      else writeValues(*instruction);
    }
  }

  bool isSameSizeCopy(const MachineInstr& instruction) const {
    if (!instruction.isCopy()) return false;
    const MCRegister to = instruction.getOperand(0).getReg(), from = instruction.getOperand(1).getReg();
    return !ZORIL::isSpecial(to) && !ZORIL::isSpecial(from) &&
           ZORIL::channelsOf(to).count == ZORIL::channelsOf(from).count;
  }

  // A part of a register is a register, too.
  MachineInstr* rewriteExtract(MachineInstr& extract) {
    if (ZORIL::lanesOf(extract) != ZORIL::Lanes::Extract) return nullptr;
    const MCRegister to = extract.getOperand(0).getReg();
    const Registers from = channels(extract.getOperand(1).getReg());
    const unsigned count = ZORIL::channelsOf(to).count, first = extract.getOperand(2).getImm() * count;
    if (first + count > from.size()) return nullptr;
    const MCRegister part = whole(Registers(from.begin() + first, from.begin() + first + count));
    return BuildMI(*extract.getParent(), extract, extract.getDebugLoc(), instructions_.get(TargetOpcode::COPY), to)
        .addReg(part);
  }

  void replaceSources(MachineInstr& instruction) {
    const MachineBasicBlock& block = *instruction.getParent();
    for (unsigned i = 0; i < instruction.getNumExplicitOperands(); ++i) {
      MachineOperand& operand = instruction.getOperand(i);
      if (!operand.isReg() || !operand.isUse() || operand.isTied() || !operand.getReg() ||
          ZORIL::isSpecial(operand.getReg()))
        continue;
      Registers homes;
      for (const MCPhysReg channel : channels(operand.getReg())) {
        const unsigned value = read(channel, block);
        if (isAtHome(value) && values_[value].block == &block) homes.push_back(values_[value].home);
      }
      replace(instruction, i, homes);
    }
  }
  bool replace(MachineInstr& instruction, unsigned index, const Registers& parts) {
    MachineOperand& operand = instruction.getOperand(index);
    if (parts.size() != channels(operand.getReg()).size()) return false;
    const MCRegister source = whole(parts);
    const TargetRegisterClass* possible =
        instructions_.getRegClass(instruction.getDesc(), index, &registers_, function_);
    if (!source || source == operand.getReg().asMCReg() || !possible || !possible->contains(source)) return false;
    operand.setReg(source);
    return isChanged_ = true;
  }

  void copyValues(const MachineInstr& copy) {
    const Registers to = channels(copy.getOperand(0).getReg()), from = channels(copy.getOperand(1).getReg());
    SmallVector<unsigned, 4> values;   // all are read before one is written
    for (const MCPhysReg channel : from) values.push_back(read(channel, *copy.getParent()));
    for (unsigned i = 0; i < to.size(); ++i) {
      if (isAtHome(values[i])) set(to[i], values[i]);
      else make(to[i], *copy.getParent());
    }
  }

  void writeValues(MachineInstr& instruction) {
    const MachineBasicBlock& block = *instruction.getParent();
    const SmallVector<unsigned, 4> unmasked = unmaskedValues(instruction);
    for (const MachineOperand& operand : instruction.operands()) {
      if (operand.isRegMask())
        for (MCPhysReg channel = 1; channel < current_.size(); ++channel)
          if (current_[channel] && operand.clobbersPhysReg(channel)) make(channel, block);
      if (!operand.isReg() || !operand.isDef() || !operand.getReg()) continue;
      const Registers written = channels(operand.getReg());
      for (unsigned i = 0; i < written.size(); ++i) {
        Value& value = values_[make(written[i], block)];
        if (i < unmasked.size()) value.mask = &instruction, value.unmasked = unmasked[i];
      }
    }
  }

  // ---- Shifts

  static StringRef familyOf(StringRef name) { return name.take_until([](char c) { return islower(c); }); }
  bool isShift(const MachineInstr& instruction) const {
    if (instruction.isPseudo()) return false;
    const StringRef name = instructions_.getName(instruction.getOpcode()), family = familyOf(name);
    return (family == "SHL" || family == "SHR") && !name.contains("i64") && instruction.getOperand(2).isReg();
  }
  // What an AND with 31 has the lowest bits of, channel by channel; empty: the instruction is none. Of 64 bits it
  // clears the upper half, which so has none of them: 0.
  SmallVector<unsigned, 4> unmaskedValues(const MachineInstr& instruction) {
    const StringRef name = instructions_.getName(instruction.getOpcode());
    if (instruction.isPseudo() || familyOf(name) != "AND") return {};
    const MachineOperand *source = &instruction.getOperand(1), *mask = &instruction.getOperand(2);
    if (source->isImm()) std::swap(source, mask);
    if (!source->isReg() || !mask->isImm() || mask->getImm() != kShiftMask) return {};
    SmallVector<unsigned, 4> values;
    for (const MCPhysReg channel : channels(source->getReg()))
      values.push_back(name.contains("i64") && values.size() % 2 ? 0 : read(channel, *instruction.getParent()));
    return values;
  }

  void foldShiftAmountMask(MachineInstr& shift) {
    MachineOperand& amount = shift.getOperand(2);
    Registers homes;
    MachineInstr* mask = nullptr;
    for (const MCPhysReg channel : channels(amount.getReg())) {
      const Value& value = values_[read(channel, *shift.getParent())];
      if (!value.unmasked || (mask && value.mask != mask)) return;
      mask = value.mask;
      if (isAtHome(value.unmasked)) homes.push_back(values_[value.unmasked].home);
    }
    if (replace(shift, 2, homes)) return;

    // The mask lies over what it was made of: when nobody else reads it, there needn't be one.
    const Register reg = amount.getReg();
    if (mask->getParent() != shift.getParent() || !amount.isKill() ||
        mask->getOperand(0).getReg() != reg || !mask->readsRegister(reg) ||
        registers_.regsOverlap(shift.getOperand(1).isReg() ? shift.getOperand(1).getReg() : Register(), reg) ||
        isValueUsedBetween(reg, *mask, shift))
      return;
    mask->eraseFromParent();
    for (const MCPhysReg channel : channels(reg)) make(channel, *shift.getParent());
  }
  bool isValueUsedBetween(Register reg, const MachineInstr& first, const MachineInstr& last) const {
    return any_of(make_range(std::next(first.getIterator()), last.getIterator()),
                  [&](const MachineInstr& between) { return between.readsRegister(reg, &registers_); });
  }

  MachineFunction& function_;
  const TargetInstrInfo& instructions_;
  const TargetRegisterInfo& registers_;
  std::vector<Value> values_;                             // the first stands for an unknown one
  std::vector<unsigned> current_;                         // the value of each channel
  std::vector<std::pair<MCPhysReg, unsigned>> changes_;   // channels and what they held before
  bool isChanged_ = false;                                // something reads another register than before
};

class ZORILMachineEBB final : public MachineFunctionPass {
 public:
  static char ID;
  ZORILMachineEBB() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZOR Extended Basic Block Optimization Pass"; }
  bool runOnMachineFunction(MachineFunction& function) override { return EBBOptimizer(function).run(); }
};
char ZORILMachineEBB::ID = 0;

}  // namespace

FunctionPass* createZORILMachineEBB() { return new ZORILMachineEBB; }

}  // namespace llvm
