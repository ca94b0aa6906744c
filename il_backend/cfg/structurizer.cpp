#include "il_backend/cfg/structurizer.h"

#include <llvm/CodeGen/MachineFunctionPass.h>

using namespace llvm;

namespace {

class ZORILCFGPrepare final : public MachineFunctionPass {
 public:
  static char ID;
  ZORILCFGPrepare() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZOR IL Control Flow Graph Preparation Pass"; }
  bool runOnMachineFunction(MachineFunction&) override { return false; }
};
char ZORILCFGPrepare::ID;

class ZORILCFGPerform final : public MachineFunctionPass {
 public:
  static char ID;
  ZORILCFGPerform() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZOR IL Control Flow Graph structurizer Pass"; }
  bool runOnMachineFunction(MachineFunction& function) override {
    if (function.size() > 1)
      report_fatal_error("Functions with branches can't be translated yet.", /*gen_crash_diag=*/false);
    return false;
  }
};
char ZORILCFGPerform::ID;

}  // namespace

FunctionPass* llvm::createZORILCFGPrepare() { return new ZORILCFGPrepare; }
FunctionPass* llvm::createZORILCFGPerform() { return new ZORILCFGPerform; }
