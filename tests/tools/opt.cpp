// opt [-t CHIP] [-w] [-o 'OPTIONS'] [-L LIBRARY]... [-l | -p PASS,...] FILE...
//
// Prints the LLVM IR of the program that the files make together, as the optimiser leaves it; with -l as the linker
// does, with -p after these passes alone, named by their pass arguments. -L gives modules that take the built-in
// library's place. It is the driver that compiles: what prints stands in one of its phases.
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Verifier.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/InitializePasses.h>
#include <llvm/Support/SourceMgr.h>
#include <llvm/Support/raw_ostream.h>
#include <unistd.h>

#include <fstream>
#include <iterator>

#include "api/phases/linker.h"
#include "ir_passes/passes.h"
#include "spir/passes.h"

namespace {

constexpr const char* kUsage =
    "usage: opt [-t CHIP] [-w] [-o 'OPTIONS'] [-L LIBRARY]... [-l | -p PASS,...] FILE...\n"
    "  -t  the chip: host (the default) or one of vtcGetChipInfo\n"
    "  -w  on a GPU, pointers have 64 bits\n";

struct State {
  std::vector<std::string> files, libraries;
  std::string passes;
  bool isPrinted = false;
  LinkerLoader linker;
  OptimizerLoader optimizer;
} state;

std::unique_ptr<llvm::Module> read(const std::string& file, void* context) {
  llvm::SMDiagnostic error;
  auto module = llvm::parseIRFile(file, error, *static_cast<llvm::LLVMContext*>(context));
  if (!module) error.print("opt", llvm::errs()), exit(1);
  return module;
}

void* link(void* phase, void* module, uint32_t, void**, void* context, VtcError* err) {
  std::vector<void*> others;
  for (size_t i = 1; i < state.files.size(); ++i) others.push_back(read(state.files[i], context).release());
  auto* linker = phaseAs<LinkerPhase>(phase);
  linker->replacesLibrary = !state.libraries.empty();
  for (const std::string& file : state.libraries) linker->libraryReplacement.push_back(read(file, context));
  return state.linker.link(phase, module, others.size(), others.data(), context, err);
}

void* print(void*, void* module, void*, VtcError*) {
  const auto& program = *static_cast<llvm::Module*>(module);
  llvm::outs() << program;
  state.isPrinted = !llvm::verifyModule(program, &llvm::errs());
  return module;
}

void* optimize(void* phase, void* module, void* context, VtcError* err) {
  module = state.optimizer.optimize(phase, module, context, err);
  return module ? print(phase, module, context, err) : nullptr;
}

void* runPasses(void* phase, void* module, void* context, VtcError* err) {
  if (!phaseAs<LlvmCompilerPhase>(phase)->parseLlvmOptions()) return nullptr;
  llvm::PassRegistry& registry = *llvm::PassRegistry::getPassRegistry();
  for (auto* initialize :
       {llvm::initializeCore, llvm::initializeTransformUtils, llvm::initializeScalarOpts, llvm::initializeInstCombine,
        llvm::initializeIPO, llvm::initializeAnalysis, initializeSpirPasses})
    initialize(registry);
  llvm::legacy::PassManager passes;
  llvm::SmallVector<llvm::StringRef, 8> names;
  llvm::StringRef(state.passes).split(names, ',');
  for (const llvm::StringRef name : names) {
    const llvm::PassInfo* info = registry.getPassInfo(name);
    if (!info || !info->getNormalCtor()) llvm::errs() << "opt: no pass " << name << '\n', exit(1);
    passes.add(info->createPass());
  }
  passes.run(*static_cast<llvm::Module*>(module));
  return print(nullptr, module, context, err);
}

}  // namespace

int main(int argc, char** argv) {
  std::string chip = "host", options;
  bool linksOnly = false, widePointers = false;
  for (int option; (option = getopt(argc, argv, "t:wo:L:lp:")) != -1;) switch (option) {
      case 't': chip = optarg; break;
      case 'w': widePointers = true; break;
      case 'o': options = optarg; break;
      case 'L': state.libraries.push_back(optarg); break;
      case 'l': linksOnly = true; break;
      case 'p': state.passes = optarg; break;
      default: fputs(kUsage, stderr); return 2;
    }
  state.files.assign(argv + optind, argv + argc);
  if (state.files.empty()) return fputs(kUsage, stderr), 2;

  CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  const char* hostArch = sizeof(void*) == 8 ? "x86-64" : "x86";
  VtcError error = VTC_SUCCESS;
  const TargetInfo target =
      chip == "host" ? vtcGetTargetInfo(hostArch, "Generic", &error)
                     : vtcGetTargetInfo(widePointers ? "zoril64" : "zoril", chip.c_str(), &error);
  if (error) return fprintf(stderr, "opt: no chip %s\n", chip.c_str()), 2;
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
  compiler->clLoader.setupPhaseDefaults(compiler);
  state.linker = compiler->linkerLoader;
  state.optimizer = compiler->optimizerLoader;
  compiler->linkerLoader.link = link;
  compiler->optimizerLoader.optimize = linksOnly ? print : state.passes.empty() ? optimize : runPasses;
  compiler->codeGenLoader.codegen = [](void*, void*, void*, VtcError*) -> void* { return nullptr; };
  compiler->backEndLoader.assemble = [](void*, const char*, size_t) -> VtcError { return VTC_SUCCESS; };

  std::ifstream file(state.files[0], std::ios::binary);
  if (!file) return fprintf(stderr, "opt: can't read %s\n", state.files[0].c_str()), 2;
  const std::string text{std::istreambuf_iterator<char>(file), {}};
  vtcInsertSection(compiler, binary, text.data(), text.size(), VTC_SEC_LLVMIR);
  vtcCompile(compiler, binary, options.c_str(), VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA, nullptr);
  fputs(vtcGetCompilerLog(compiler), stderr);
  vtcBinaryFini(binary);
  vtcCompilerFini(compiler);
  return !state.isPrinted;
}
