#include <llvm/IR/Module.h>
#include <llvm/Pass.h>

#include "ir_passes/lib_func.h"
#include "spir/passes.h"

using namespace llvm;

namespace {

class ZORTAVToIA64Translator : public ModulePass {
 public:
  static char ID;
  ZORTAVToIA64Translator() : ModulePass(ID) {
    initializeZORTAVToIA64TranslatorPass(*PassRegistry::getPassRegistry());
  }
  bool runOnModule(Module& module) override;
};

}  // namespace

char ZORTAVToIA64Translator::ID = 0;
INITIALIZE_PASS(ZORTAVToIA64Translator, "tavtoia64translator", "ZOR TAV To IA64 Translator", false, false)

bool ZORTAVToIA64Translator::runOnModule(Module& module) {
  LibFuncMangleOptions options = getLibFuncMangleOptions(module);
  options.hasAddressSpaces = true;
  bool changed = false;
  for (Function& function : module) {
    LibFuncDescriptor builtin;
    const bool isKnown = builtin.describe(function.getName(), {}) || builtin.parse(function.getName());
    if (!isKnown || builtin.encoding != LibFuncDescriptor::Underscore) continue;
    builtin.encoding = LibFuncDescriptor::Itanium;
    const std::string name = builtin.mangle(options);
    if (name.empty()) continue;
    function.setName(name);
    changed = true;
  }
  return changed;
}
