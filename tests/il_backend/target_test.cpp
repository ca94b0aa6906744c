#include <gtest/gtest.h>
#include <llvm/CodeGen/MachineFunction.h>
#include <llvm/CodeGen/MachineInstrBuilder.h>
#include <llvm/CodeGen/MachineModuleInfo.h>
#include <llvm/IR/Intrinsics.h>
#include <llvm/IR/Module.h>
#include <llvm/MC/TargetRegistry.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Target/TargetMachine.h>

#include "il_backend/printer/instruction_text.h"
#include "il_backend/target/intrinsic_info.h"
#include "il_backend/zoril_target.h"
#include "sc/il_translation.h"

using namespace llvm;

namespace {

unsigned numberOf(StringRef name) {
  const unsigned id = ZORILIntrinsicInfo().lookupName(name.data(), name.size());
  return id ? id - Intrinsic::num_intrinsics + 1 : 0;
}

TEST(Intrinsics, NamesHaveNumbers) {
  const std::pair<const char*, unsigned> cases[] = {
      {"__zoril_abs", 1},
      {"__atomic_add_gi32", 20},
      {"__atom_add_gi32", 20},
      {"__zoril_ballot", 402},
      {"__zoril_write_mem_fence_region_local", 676},
      {"llvm.ZORIL.abs.f32", 1},
      {"llvm.ZORIL.abs", 0},
      {"llvm.ZORIL.add.rte.f16.f32", numberOf("__zoril_add_rte")},
      {"llvm.ZORIL.mad.i64.i32", numberOf("__zoril_mad")},
      {"__zoril_add_v4f16", numberOf("__zoril_add_f16")},
      {"__zoril_add_v3f16", 0},
      {"__zoril_count_bits_v4u32", numberOf("__zoril_count_bits")},
      {"__atomic_load", 0},
      {"sin", 0},
  };
  for (const auto& [name, number] : cases) EXPECT_EQ(numberOf(name), number) << name;
  for (unsigned id = Intrinsic::num_intrinsics; ZORILIntrinsicInfo::rowOf(id); ++id) {
    const StringRef name = ZORILIntrinsicInfo::rowOf(id)->builtin;
    EXPECT_EQ(numberOf(name), id - Intrinsic::num_intrinsics + 1) << name.str();
  }
}

// A register of each class in turn, and small numbers.
void addOperands(MachineInstrBuilder& instruction, const MCInstrDesc& description, const TargetRegisterInfo& registers,
                 MachineFunction& function) {
  for (unsigned i = 0; i < description.getNumOperands(); ++i) {
    const MCOperandInfo& operand = description.OpInfo[i];
    if (operand.RegClass >= 0) {
      const TargetRegisterClass& all = *registers.getRegClass(operand.RegClass);
      instruction.addReg(all.getRegister(40 + i), getDefRegState(i < description.getNumDefs()));
    } else {
      instruction.addImm(operand.OperandType == ZORIL::OPERAND_NUMBER ? 1 : 11);
    }
  }
}

// Each instruction of the table is a line that the shader compiler reads.
TEST(Instructions, TextIsIl) {
  registerZorilTarget();
  LLVMContext context;
  Module module("test", context);
  auto* f = Function::Create(FunctionType::get(Type::getVoidTy(context), false), Function::ExternalLinkage, "f", module);
  const Target* target = nullptr;
  for (const Target& t : TargetRegistry::targets())
    if (StringRef(t.getName()) == "zoril") target = &t;
  ASSERT_TRUE(target);
  const std::unique_ptr<TargetMachine> machine(
      target->createTargetMachine("zoril-pc-unknown-zoropencl", "ilkmar", "+macro-call", TargetOptions(), None));
  module.setDataLayout(machine->createDataLayout());
  MachineModuleInfo info(static_cast<LLVMTargetMachine*>(machine.get()));
  MachineFunction& function = info.getOrCreateMachineFunction(*f);
  MachineBasicBlock* block = function.CreateMachineBasicBlock();
  const TargetInstrInfo& instructions = *function.getSubtarget().getInstrInfo();
  ZORILInstPrinter printer(ZORILMachineFunctionInfo::of(function));

  const std::set<unsigned> withoutText = {ZORIL::ADJCALLSTACKDOWN, ZORIL::ADJCALLSTACKUP, ZORIL::BRANCHb,
                                          ZORIL::BRANCHi32br, ZORIL::CALL};
  const std::map<StringRef, const char*> before = {{"else", "if_logicalnz r1.x\n"},    {"endif", "if_logicalnz r1.x\n"},
                                                   {"endloop", "whileloop\n"},         {"break", "whileloop\n"},
                                                   {"continue", "whileloop\n"}},
                                         after = {{"if_", "endif\n"},   {"else", "endif\n"},    {"whileloop", "endloop\n"},
                                                  {"break", "endloop\n"}, {"continue", "endloop\n"}};
  unsigned count = 0;
  for (unsigned opcode = TargetOpcode::GENERIC_OP_END + 1; opcode < ZORIL::INSTRUCTION_LIST_END; ++opcode) {
    if (withoutText.count(opcode)) continue;
    MachineInstrBuilder instruction = BuildMI(block, DebugLoc(), instructions.get(opcode));
    addOperands(instruction, instructions.get(opcode), *function.getSubtarget().getRegisterInfo(), function);
    std::string line;
    raw_string_ostream out(line);
    printer.print(*instruction, out);
    const StringRef text = StringRef(out.str()).trim();
    std::string program = "il_cs_2_0\ndcl_cb cb0[15]\ndcl_cb cb1[15]\ndcl_literal l11, 1, 1, 1, 1\n";
    for (const auto& [word, lines] : before)
      if (text.startswith(word)) program += lines;
    program += text.str() + "\n";
    for (const auto& [word, lines] : after)
      if (text.startswith(word)) program += lines;
    const IlTranslation translation(program + "endmain\nend\n");
    EXPECT_TRUE(translation.good) << text.str() << "\n" << translation.messages;
    ++count;
  }
  EXPECT_GT(count, 1000u);
}

}  // namespace
