#include <llvm/IR/InstrTypes.h>
#include <llvm/IR/Module.h>
#include <llvm/Pass.h>

#include "ir_passes/lib_func.h"
#include "spir/passes.h"

using namespace llvm;

namespace {

class ZORTAVToIA64Translator : public ModulePass {
 public:
  static char ID;
  explicit ZORTAVToIA64Translator(bool setsConventions = false) : ModulePass(ID), setsConventions(setsConventions) {
    initializeZORTAVToIA64TranslatorPass(*PassRegistry::getPassRegistry());
  }
  bool runOnModule(Module& module) override;

 private:
  const bool setsConventions;
};

// Kernels are called as they were: by nobody, or as functions.
void setConvention(Function& function) {
  const bool isKernel = function.getName().startswith("__OpenCL_") && function.getName().endswith("_kernel");
  function.setCallingConv(isKernel ? CallingConv::SPIR_KERNEL : CallingConv::SPIR_FUNC);
  for (User* user : function.users())
    if (auto* call = dyn_cast<CallBase>(user); call && call->getCalledFunction() == &function && !isKernel)
      call->setCallingConv(CallingConv::SPIR_FUNC);
}

}  // namespace

char ZORTAVToIA64Translator::ID = 0;
INITIALIZE_PASS(ZORTAVToIA64Translator, "tavtoia64translator", "ZOR TAV To IA64 Translator", false, false)
ModulePass* createZORTAVToIA64TranslatorPass(bool setsConventions) { return new ZORTAVToIA64Translator(setsConventions); }

bool ZORTAVToIA64Translator::runOnModule(Module& module) {
  LibFuncMangleOptions options = getLibFuncMangleOptions(module);
  options.hasAddressSpaces = true;
  bool changed = false;
  for (Function& function : module) {
    if (setsConventions && !function.isIntrinsic()) setConvention(function);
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
