// The steps over LLVM modules that every compile passes through: see seams.h.
#include "api/llvm_steps.h"

#include <llvm/ADT/StringSet.h>
#include <llvm/ADT/Triple.h>
#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/Linker/Linker.h>
#include <llvm/Transforms/IPO.h>
#include <llvm/Transforms/IPO/Internalize.h>
#include <llvm/Transforms/IPO/PassManagerBuilder.h>

#include "api/seams.h"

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

bool prelinkModule(llvm::Module& module, const std::string& triple, const std::string& dataLayout) {
  if (llvm::Triple(module.getTargetTriple()).isSPIR() && !loadSpirModule(module)) return false;
  module.setTargetTriple(triple);
  module.setDataLayout(dataLayout);
  // Compilers note in each function which processor they had in mind. Here the binary's chip decides.
  for (llvm::Function& function : module)
    for (const char* attribute : {"target-cpu", "target-features", "tune-cpu"})
      function.removeFnAttr(attribute);
  return true;
}

// Takes only what the program calls, directly or not. What came from a library is internal afterwards, so
// nothing stays of a function whose calls were all inlined. Names that begin with three underscores are the
// host's or the code generator's to find, and stay. LLVM reports errors through the context.
bool linkLibraryModules(llvm::Module& module, std::vector<llvm::Module*>& libraries, std::string&) {
  llvm::StringSet<> linked;
  bool failed = false;
  for (llvm::Module*& library : libraries) {
    failed = llvm::Linker::linkModules(module, std::unique_ptr<llvm::Module>(library),
                                       llvm::Linker::Flags::LinkOnlyNeeded,
                                       [&](llvm::Module&, const llvm::StringSet<>& names) {
                                         for (const auto& name : names) linked.insert(name.getKey());
                                       });
    library = nullptr;
    if (failed) break;
  }
  if (!linked.empty())
    llvm::internalizeModule(module,
                            [&](const llvm::GlobalValue& v) {
                              return !linked.contains(v.getName()) || v.getName().startswith("___");
                            });
  return !failed;
}

void populatePipelines(const PipelineRequest& request, llvm::legacy::FunctionPassManager& functionPasses,
                       llvm::legacy::PassManager& modulePasses) {
  llvm::PassManagerBuilder builder;
  builder.OptLevel = std::min(request.level, 3u);
  builder.DisableUnrollLoops = request.level == 0;
  builder.LoopVectorize = builder.LoopsInterleaved = false;  // kernels are vectors already
  // A kernel's functions only share their names with those of the C library.
  builder.LibraryInfo = new llvm::TargetLibraryInfoImpl;
  builder.LibraryInfo->disableAllFunctions();
  if (request.inlineFunctions && (request.gpuInliner || request.level >= 2))
    builder.Inliner = llvm::createFunctionInliningPass(request.gpuInliner   ? 500
                                                       : request.level == 2 ? 225
                                                                            : 275);
  builder.populateFunctionPassManager(functionPasses);
  builder.populateModulePassManager(modulePasses);
}
