#include "api/llvm_steps.h"

#include <llvm/ADT/Triple.h>
#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/IR/Module.h>

#include "ir_passes/exception_state.h"
#include "ir_passes/lower_atomics.h"
#include "ir_passes/static_objects.h"
#include "spir/loader.h"

std::unique_ptr<llvm::Module> openLibraryModule(std::string_view bitcode, llvm::LLVMContext& context) {
  auto module = llvm::getLazyBitcodeModule({{bitcode.data(), bitcode.size()}, "library"}, context);
  if (!module) {
    llvm::consumeError(module.takeError());
    return nullptr;
  }
  // The flags of the program hold; those that the library was compiled with could contradict them.
  if (llvm::NamedMDNode* flags = (*module)->getModuleFlagsMetadata()) (*module)->eraseNamedMetadata(flags);
  return std::move(*module);
}

void prelinkModule(llvm::Module& module, const std::string& triple, const std::string& dataLayout,
                   bool hasImages) {
  const bool isSpir = llvm::Triple(module.getTargetTriple()).isSPIR();
  module.setTargetTriple(triple);
  module.setDataLayout(dataLayout);
  if (isSpir) spir::load(module, hasImages);
  // Compilers note in each function which processor they had in mind, and that it isn't to be optimised. Here the
  // binary's chip and options decide.
  for (llvm::Function& function : module) {
    for (const char* attribute : {"target-cpu", "target-features", "tune-cpu"}) function.removeFnAttr(attribute);
    if (!function.hasOptNone()) continue;
    function.removeFnAttr(llvm::Attribute::OptimizeNone);
    function.removeFnAttr(llvm::Attribute::NoInline);    // one demands the other
  }
  lowerAtomics(module);
  defineMain(module);
  lowerExceptionState(module);
}
