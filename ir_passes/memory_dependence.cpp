// How far back LLVM looks for the store that a load reads: by default over 100 instructions in each block that leads
// there, for every load anew. In a function of thousands of blocks that takes nearly all of a compile, and finds little
// that 30 wouldn't. With a thousand loads, too, even 30 lead each of them through all blocks. Less than 10 would miss
// stores that matter. LLVM's own option for it belongs to the whole process.
#include <llvm/Analysis/AliasAnalysis.h>
#include <llvm/Analysis/AssumptionCache.h>
#include <llvm/Analysis/MemoryDependenceAnalysis.h>
#include <llvm/Analysis/PhiValues.h>
#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

// Stands in for LLVM's analysis wherever a later pass asks for that.
class ShortMemoryDependence : public MemoryDependenceWrapperPass {
 public:
  bool runOnFunction(Function& function) override {
    constexpr size_t kManyBlocks = 300;
    constexpr size_t kManySteps = 500000;  // from each load through each block
    const bool changed = MemoryDependenceWrapperPass::runOnFunction(function);
    if (function.size() <= kManyBlocks) return changed;
    const auto isLoad = [](const Instruction& instruction) { return isa<LoadInst>(instruction); };
    const auto loads = size_t(count_if(instructions(function), isLoad));
    const unsigned furthest = loads * function.size() > kManySteps ? 10 : 30;
    MemoryDependenceResults& results = getMemDep();
    results.~MemoryDependenceResults();
    new (&results) MemoryDependenceResults(
        getAnalysis<AAResultsWrapperPass>().getAAResults(),
        getAnalysis<AssumptionCacheTracker>().getAssumptionCache(function),
        getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(function),
        getAnalysis<DominatorTreeWrapperPass>().getDomTree(), getAnalysis<PhiValuesWrapperPass>().getResult(),
        furthest);
    return changed;
  }
};

}  // namespace

FunctionPass* createShortMemoryDependencePass() { return new ShortMemoryDependence; }
