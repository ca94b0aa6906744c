// Stands in for the subsystems that aren't built yet: see seams.h.
#include "api/seams.h"

#include <llvm/ADT/Triple.h>
#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/IR/DiagnosticInfo.h>
#include <llvm/IR/DiagnosticPrinter.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/Linker/Linker.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Transforms/IPO.h>
#include <llvm/Transforms/IPO/PassManagerBuilder.h>

namespace {

bool isSpir(const llvm::Module& module) { return llvm::Triple(module.getTargetTriple()).isSPIR(); }

// LLVM's linker reports through its context, and a context without a handler ends the process on errors.
class CollectErrors final : public llvm::DiagnosticHandler {
 public:
  explicit CollectErrors(std::string& text) : text(text) {}
  bool handleDiagnostics(const llvm::DiagnosticInfo& info) override {
    if (info.getSeverity() == llvm::DS_Error) {
      llvm::raw_string_ostream stream(text);
      llvm::DiagnosticPrinterRawOStream printer(stream);
      info.print(printer);
    }
    return true;
  }
  std::string& text;
};

}  // namespace

// ---- Not there: the documented failure

int tav2llvmCompile(const std::string&, std::string&) { return 1; }

bool verifySpirModule(llvm::Module&, SpirCheck, std::string& message) {
  message = "SPIR modules can't be verified.\n";
  return false;
}

bool loadSpirModule(llvm::Module& module) { return !isSpir(module); }
bool transformForeignKernels(llvm::Module&) { return false; }
GpuBackEndPhase* makeGpuBackEndPhase(CompilerHandle*, BinaryHandle*, VtcLogFunc) { return nullptr; }
BinaryContainer* upgradeContainer(BinaryContainer&) { return nullptr; }
BinaryHandle* createFromBinary(BinaryHandle*, uint32_t) { return nullptr; }

// ---- Nothing to do for x86

void registerZorilTarget() {}
void convertSpirBuiltins(llvm::Module&) {}
llvm::Module* runPostLinkPasses(llvm::Module&, std::string&) { return nullptr; }
void controlFunctionCalls(const CallControl&, llvm::Module&) {}
bool checkLocalArrayUsage(llvm::Module&, std::string&) { return true; }
void runKernelNaturePass(llvm::Module&) {}

// ---- What x86 compiles pass through

bool prelinkModule(llvm::Module& module, const std::string& triple, const std::string& dataLayout) {
  if (isSpir(module)) return false;
  module.setTargetTriple(triple);
  module.setDataLayout(dataLayout);
  return true;
}

// Takes only what the program calls, and the runtime functions that its machine code will call. The linker
// consumes the libraries. A library that stands earlier wins.
bool linkLibraryModules(llvm::Module& module, std::vector<llvm::Module*>& libraries, std::string& error) {
  if (const LlvmCompileOptions* options = compileOptionsOf(module.getContext()); options && options->runtimeNames)
    for (const std::string& name : *options->runtimeNames)
      for (llvm::Module* library : libraries)
        if (llvm::Function* function = library->getFunction(name)) {
          module.getOrInsertFunction(name, function->getFunctionType(), function->getAttributes());
          break;
        }

  llvm::LLVMContext& context = module.getContext();
  std::unique_ptr<llvm::DiagnosticHandler> previous = context.getDiagnosticHandler();
  context.setDiagnosticHandler(std::make_unique<CollectErrors>(error));
  bool failed = false;
  for (llvm::Module*& library : libraries)
    failed |= llvm::Linker::linkModules(module, std::unique_ptr<llvm::Module>(library),
                                        llvm::Linker::Flags::LinkOnlyNeeded);
  libraries.clear();
  context.setDiagnosticHandler(std::move(previous));
  return !failed;
}

void populatePipelines(const PipelineRequest& request, llvm::legacy::FunctionPassManager& functionPasses,
                       llvm::legacy::PassManager& modulePasses) {
  llvm::PassManagerBuilder builder;
  builder.OptLevel = std::min(request.level, 3u);
  builder.DisableUnrollLoops = request.level == 0;
  // C library functions mean nothing special in a kernel.
  builder.LibraryInfo = new llvm::TargetLibraryInfoImpl;
  builder.LibraryInfo->disableAllFunctions();
  if (request.inlineFunctions && (request.gpuInliner || request.level >= 2))
    builder.Inliner = llvm::createFunctionInliningPass(request.gpuInliner ? 500 : request.level == 2 ? 225 : 275);
  builder.populateFunctionPassManager(functionPasses);
  builder.populateModulePassManager(modulePasses);
}
