#include "il_backend/printer/instruction_text.h"

#include <llvm/CodeGen/MachineInstrBuilder.h>
#include <llvm/CodeGen/TargetInstrInfo.h>
#include <llvm/IR/Function.h>
#include <llvm/Support/raw_ostream.h>

#include "il_backend/target/macros.h"

using namespace llvm;

#define MCInst MachineInstr  // the generated printer works on machine instructions
#include "il_backend/tables/text.inc"
#undef MCInst

// ---- Swizzles

namespace {
constexpr char kChannels[] = "xyzw";

ZORIL::Channels channelsOf(const MachineInstr& instruction, unsigned index) {
  const MachineOperand& operand = instruction.getOperand(index);
  if (operand.isReg()) return ZORIL::channelsOf(operand.getReg());
  return {0, instruction.getDesc().OpInfo[index].OperandType == ZORIL::OPERAND_LITERAL64 ? 2u : 1u};
}
}  // namespace

std::string llvm::swizzleOf(const MachineInstr& instruction, unsigned index) {
  const MachineOperand& operand = instruction.getOperand(index);
  const ZORIL::Lanes lanes = ZORIL::lanesOf(instruction);
  if (operand.isReg() && ZORIL::isSpecial(operand.getReg())) return {};
  if (!operand.isReg() && lanes != ZORIL::Lanes::Insert) return {};
  const ZORIL::Channels own = channelsOf(instruction, index);
  if (operand.isReg() && operand.isDef()) {
    if (own.count == 4) return {};
    std::string mask = ".____";
    for (unsigned i = own.first; i < own.first + own.count; ++i) mask[1 + i] = kChannels[i];
    return mask;
  }
  if (lanes == ZORIL::Lanes::Same) {
    if (own.count == 4) return {};
    if (own.count == 1) return {'.', kChannels[own.first]};
    return own.first ? ".zwzw" : ".xyxy";
  }

  // Lane by lane: what the source gives to each channel of the result.
  const ZORIL::Channels result = channelsOf(instruction, 0);
  std::string swizzle = ".0000";
  const auto give = [&](unsigned to, unsigned from, unsigned count) {
    for (unsigned i = 0; i < count; ++i) swizzle[1 + result.first + to + i] = kChannels[own.first + from + i];
  };
  const unsigned number = lanes == ZORIL::Lanes::Concat ? 0 : instruction.getOperand(instruction.getNumExplicitOperands() - 1).getImm();
  switch (lanes) {
    case ZORIL::Lanes::Extract: give(0, number * result.count, result.count); break;
    case ZORIL::Lanes::Insert: {
      const unsigned width = channelsOf(instruction, 2).count, at = number * width;
      if (index == 2) {
        give(at, 0, width);
      } else {
        give(0, 0, result.count);
        for (unsigned i = 0; i < width; ++i) swizzle[1 + result.first + at + i] = '0';
      }
      break;
    }
    default: give(index == 1 ? 0 : result.count / 2, 0, result.count / 2); break;
  }
  return swizzle;
}

// ---- Before the text

// Memory fills a register from its first channel on.
static void moveLoaded(MachineInstr& load) {
  MachineOperand& result = load.getOperand(0);
  const ZORIL::Channels channels = ZORIL::channelsOf(result.getReg());
  if (!channels.first) return;
  const MCPhysReg loaded = channels.count == 1 ? ZORIL::Rx1000 : ZORIL::Rxy1000;
  const TargetInstrInfo& instructions = *load.getMF()->getSubtarget().getInstrInfo();
  BuildMI(*load.getParent(), std::next(load.getIterator()), load.getDebugLoc(), instructions.get(TargetOpcode::COPY),
          result.getReg())
      .addReg(loaded);
  result.setReg(loaded);
}

void llvm::prepareInstructions(MachineFunction& function) {
  ZORILMachineFunctionInfo& info = ZORILMachineFunctionInfo::of(function);
  for (MachineBasicBlock& block : function)
    for (MachineInstr& instruction : block) {
      if (instruction.mayLoad() && instruction.getDesc().getNumDefs()) moveLoaded(instruction);
      for (unsigned i = 0; i < instruction.getNumOperands() && i < instruction.getDesc().getNumOperands(); ++i) {
        MachineOperand& operand = instruction.getOperand(i);
        if (!operand.isImm()) continue;
        const unsigned type = instruction.getDesc().OpInfo[i].OperandType;
        if (type == ZORIL::OPERAND_LITERAL32) operand.setImm(info.addI32Literal(operand.getImm()));
        if (type == ZORIL::OPERAND_LITERAL64) operand.setImm(info.addI64Literal(operand.getImm()));
      }
    }
}

// ---- Operands

void ZORILInstPrinter::printOperand(const MachineInstr* instruction, unsigned index, raw_ostream& out) {
  const MachineOperand& operand = instruction->getOperand(index);
  if (operand.isReg()) out << getRegisterName(operand.getReg()) << swizzleOf(*instruction, index);
  else if (operand.isImm()) out << 'l' << operand.getImm() << swizzleOf(*instruction, index);
  else report_fatal_error("An operand has no text.", /*gen_crash_diag=*/false);
}
void ZORILInstPrinter::printNumber(const MachineInstr* instruction, unsigned index, raw_ostream& out) {
  out << instruction->getOperand(index).getImm();
}

std::string llvm::nameForText(StringRef name) {
  std::string text = name.str();
  for (char& c : text)
    if (static_cast<unsigned char>(c) < ' ') c = '_';
  return text;
}

// ---- Calls: a macro is told which registers hold its arguments and which are to hold its results.

void ZORILInstPrinter::printCall(const MachineInstr& call, raw_ostream& out) {
  const StringRef callee = call.getOperand(0).getGlobal()->getName();
  if (const int macro = macroNumber(callee); macro >= 0 && call.getOperand(0).getGlobal()->isDeclaration()) {
    (info.subtarget.MacroDB ? info.moduleInfo.usedMacros : info.usedIntrinsicIds).insert(macro);
    return writeMacroCall(macro, out);
  }
  const bool isKernel = isKernelOrStubName(callee);
  const StringRef name = isKernel ? kernelBaseName(callee) : callee;
  const unsigned id = info.moduleInfo.getFunctionId(name);
  info.calledFunctionIds.insert(id);
  if (!isKernel && !info.subtarget.MacroCall) {
    out << "\tcall " << id << " ; " << nameForText(name);
    return;
  }
  const auto list = [&](unsigned first, unsigned end) {
    std::set<unsigned> numbers;
    for (unsigned i = first; i < end; ++i) {
      if (!call.getOperand(i).isReg()) continue;
      unsigned number;
      if (!StringRef(getRegisterName(call.getOperand(i).getReg())).drop_front().getAsInteger(10, number) && number < 256)
        numbers.insert(number);
    }
    out << '(';
    const char* separator = "";
    for (const unsigned number : numbers) out << separator << 'r' << number, separator = ", ";
    out << ')';
  };
  unsigned mask = 1;
  while (mask < call.getNumOperands() && !call.getOperand(mask).isRegMask()) ++mask;
  out << "\tmcall(" << id << ") ";
  list(mask + 1, call.getNumOperands());
  out << ", ";
  list(1, mask);
  out << " ; " << nameForText(name);
}

void ZORILInstPrinter::print(const MachineInstr& instruction, raw_ostream& out) {
  if (instruction.getOpcode() == ZORIL::CALL) return printCall(instruction, out);
  if (instruction.getOpcode() != TargetOpcode::COPY) return printInstruction(&instruction, 0, out);
  out << "\tmov ";
  printOperand(&instruction, 0, out);
  out << ", ";
  printOperand(&instruction, 1, out);
}
