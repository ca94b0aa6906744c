// LLVM's optimiser of global variables. Its old form works out how often each block runs, for every function that it
// looks at and each time anew, without ever asking for it: most of the time that a large program takes.
#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/Passes/PassBuilder.h>
#include <llvm/Transforms/IPO/GlobalDCE.h>
#include <llvm/Transforms/IPO/GlobalOpt.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

struct GlobalOptimizer : ModulePass {
  static char ID;
  GlobalOptimizer() : ModulePass(ID) { initializeGlobalOptimizerPass(*PassRegistry::getPassRegistry()); }

  bool runOnModule(Module& program) override {
    LoopAnalysisManager loops;
    FunctionAnalysisManager functions;
    CGSCCAnalysisManager components;
    ModuleAnalysisManager modules;
    // As in the pipeline: a kernel's functions only share their names with those of the C library.
    functions.registerPass([] {
      TargetLibraryInfoImpl names;
      names.disableAllFunctions();
      return TargetLibraryAnalysis(names);
    });
    PassBuilder builder;
    builder.registerModuleAnalyses(modules);
    builder.registerCGSCCAnalyses(components);
    builder.registerFunctionAnalyses(functions);
    builder.registerLoopAnalyses(loops);
    builder.crossRegisterProxies(loops, functions, components, modules);
    const PreservedAnalyses rest = GlobalDCEPass().run(program, modules);   // most functions are never called
    return !GlobalOptPass().run(program, modules).areAllPreserved() || !rest.areAllPreserved();
  }
};

char GlobalOptimizer::ID;

}  // namespace

INITIALIZE_PASS(GlobalOptimizer, "global-optimizer", "Global Variable Optimizer", false, false)

ModulePass* createZORGlobalOptimizerPass() { return new GlobalOptimizer; }
