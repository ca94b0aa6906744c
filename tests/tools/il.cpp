// il [-c PROCESSOR] [-f FEATURES]... [-O LEVEL] FILE
//
// Prints the IL text of a module in LLVM IR, kernels and functions as they stand: il -c deverel -f +macro-call k.ll
// The triple, zoril or zoril64, tells how wide pointers are.
#include <llvm/ADT/Triple.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/InitializePasses.h>
#include <llvm/MC/MCSubtargetInfo.h>
#include <llvm/MC/TargetRegistry.h>
#include <llvm/Support/SourceMgr.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Target/TargetMachine.h>
#include <unistd.h>

#include "il_backend/zoril_target.h"

int main(int argc, char** argv) {
  std::string processor = "deverel", features;
  int level = 2;
  for (int option; (option = getopt(argc, argv, "c:f:O:")) != -1;) switch (option) {
      case 'c': processor = optarg; break;
      case 'f': features += (features.empty() ? "" : ",") + std::string(optarg); break;
      case 'O': level = atoi(optarg); break;
      default: return 2;
    }
  if (optind + 1 != argc) {
    llvm::errs() << "usage: il [-c PROCESSOR] [-f FEATURES]... [-O LEVEL] FILE\n";
    return 2;
  }

  llvm::LLVMContext context;
  llvm::SMDiagnostic error;
  const std::unique_ptr<llvm::Module> module = llvm::parseIRFile(argv[optind], error, context);
  if (!module) return error.print("il", llvm::errs()), 1;

  registerZorilTarget();
  llvm::initializeCodeGen(*llvm::PassRegistry::getPassRegistry());
  llvm::Triple triple(module->getTargetTriple());
  const bool isWide = triple.getArchName() == "zoril64";
  if (isWide) features += features.empty() ? "+64bitptr" : ",+64bitptr";
  triple = llvm::Triple(isWide ? "zoril64-pc-unknown-zoropencl" : "zoril-pc-unknown-zoropencl");
  for (const llvm::Target& target : llvm::TargetRegistry::targets()) {
    if (target.getName() != triple.getArchName()) continue;
    const std::unique_ptr<llvm::MCSubtargetInfo> processors(target.createMCSubtargetInfo(triple.str(), "", ""));
    if (processor != "generic" && processor != "brisca" && !processors->isCPUStringValid(processor)) {
      llvm::errs() << "il: no such processor: " << processor << "\n";
      return 1;
    }
    const std::unique_ptr<llvm::TargetMachine> machine(
        target.createTargetMachine(triple.str(), processor, features, llvm::TargetOptions(), llvm::None, llvm::None,
                                   static_cast<llvm::CodeGenOpt::Level>(level)));
    module->setTargetTriple(triple.str());
    module->setDataLayout(machine->createDataLayout());
    llvm::SmallString<0> text;
    llvm::raw_svector_ostream stream(text);
    llvm::legacy::PassManager passes;
    if (machine->addPassesToEmitFile(passes, stream, nullptr, llvm::CGFT_AssemblyFile)) return 1;
    passes.run(*module);
    llvm::outs() << text;
    return 0;
  }
  return 1;
}
