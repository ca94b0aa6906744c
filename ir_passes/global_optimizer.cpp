// LLVM's optimiser of global variables. Its old form works out how often each block runs, for every function that it
// looks at and each time anew, without ever asking for it: most of the time that a large program takes.
#include <llvm/Analysis/BlockFrequencyInfo.h>
#include <llvm/Analysis/BranchProbabilityInfo.h>
#include <llvm/Analysis/LoopInfo.h>
#include <llvm/Analysis/PostDominators.h>
#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/Analysis/TargetTransformInfo.h>
#include <llvm/IR/Dominators.h>
#include <llvm/Transforms/IPO/GlobalDCE.h>
#include <llvm/Transforms/IPO/GlobalOpt.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

template <class... Analyses, class Manager>
void offer(Manager& manager) {
  (manager.registerPass([] { return Analyses(); }), ...);
}

struct GlobalOptimizer : ModulePass {
  static char ID;
  GlobalOptimizer() : ModulePass(ID) { initializeGlobalOptimizerPass(*PassRegistry::getPassRegistry()); }

  bool runOnModule(Module& program) override {
    FunctionAnalysisManager functions;
    ModuleAnalysisManager modules;
    // As in the pipeline: a kernel's functions only share their names with those of the C library.
    functions.registerPass([] {
      TargetLibraryInfoImpl names;
      names.disableAllFunctions();
      return TargetLibraryAnalysis(names);
    });
    // What the two ask for. LLVM's own list of analyses would bring every pass that it has.
    offer<PassInstrumentationAnalysis, TargetIRAnalysis, DominatorTreeAnalysis, PostDominatorTreeAnalysis, LoopAnalysis,
          BranchProbabilityAnalysis, BlockFrequencyAnalysis>(functions);
    offer<PassInstrumentationAnalysis>(modules);
    modules.registerPass([&] { return FunctionAnalysisManagerModuleProxy(functions); });
    const PreservedAnalyses rest = GlobalDCEPass().run(program, modules);  // most functions are never called
    return !GlobalOptPass().run(program, modules).areAllPreserved() || !rest.areAllPreserved();
  }
};

char GlobalOptimizer::ID;

}  // namespace

INITIALIZE_PASS(GlobalOptimizer, "global-optimizer", "Global Variable Optimizer", false, false)

ModulePass* createZORGlobalOptimizerPass() { return new GlobalOptimizer; }
