// What the outside world doesn't need belongs to the program alone, so later passes may change or remove it.
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>

#include <set>
#include <string>

#include "ir_passes/opencl_module.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ZORSymbolLinkage : public ModulePass {
 public:
  static char ID;
  explicit ZORSymbolLinkage(bool linkedProgram = false, const std::set<std::string>* keepNames = nullptr)
      : ModulePass(ID), linkedProgram(linkedProgram), keepNames(keepNames) {
    initializeZORSymbolLinkagePass(*PassRegistry::getPassRegistry());
  }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesAll(); }
  bool runOnModule(Module& module) override;

 private:
  const bool linkedProgram;
  const std::set<std::string>* keepNames;
};

class ZORSimplifyCall : public ModulePass {
 public:
  static char ID;
  ZORSimplifyCall() : ModulePass(ID) { initializeZORSimplifyCallPass(*PassRegistry::getPassRegistry()); }
  bool runOnModule(Module& module) override;
};

}  // namespace

char ZORSymbolLinkage::ID = 0;
INITIALIZE_PASS(ZORSymbolLinkage, "zorfunctionlinkage", "Mark non-kernel functions with InternalLinkage", false, false)
ModulePass* createZORSymbolLinkagePass(bool linkedProgram, const std::set<std::string>* keepNames) {
  return new ZORSymbolLinkage(linkedProgram, keepNames);
}

bool ZORSymbolLinkage::runOnModule(Module& module) {
  if (!linkedProgram || !hasKernels(module)) return false;
  bool changed = false;
  for (GlobalValue& value : module.global_values()) {
    if (value.isDeclaration() || value.hasLocalLinkage()) continue;
    const bool isKept = isa<Function>(value)
                            ? isPreservedSymbol(value) || (keepNames && keepNames->count(value.getName().str()))
                            : isReservedSymbol(value);
    if (isKept) continue;
    if (auto* object = dyn_cast<GlobalObject>(&value)) object->setComdat(nullptr);
    value.setLinkage(GlobalValue::InternalLinkage);
    changed = true;
  }
  return changed;
}

char ZORSimplifyCall::ID = 0;
INITIALIZE_PASS(ZORSimplifyCall, "directcall", "Make calls direct by removing func alias, etc", false, false)
ModulePass* createZORSimplifyCallPass() { return new ZORSimplifyCall; }

bool ZORSimplifyCall::runOnModule(Module& module) {
  bool changed = false;
  for (GlobalAlias& alias : module.aliases()) {
    auto* function = dyn_cast<Function>(alias.getAliasee());
    if (!function || alias.isInterposable() || alias.isWeakForLinker() || alias.use_empty()) continue;
    alias.replaceAllUsesWith(ConstantExpr::getPointerCast(function, alias.getType()));
    changed = true;
  }
  return changed;
}
