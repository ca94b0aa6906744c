// Long blocks become several that follow each other, for the processors' code generator: it looks for what depends on
// what in a whole block at once, which takes time by the square of its length.
//
// This happens around LLVM's last pass over IR. That one copies addresses into each block that uses them, where they
// cost nothing, but it would join the parts again if it didn't take them for targets of jumps.
#include <llvm/IR/Constants.h>
#include <llvm/IR/Function.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

constexpr size_t kLongest = 2000;  // instructions

class SplitBlocks final : public FunctionPass {
 public:
  static char ID;
  SplitBlocks() : FunctionPass(ID) { initializeSplitBlocksPass(*PassRegistry::getPassRegistry()); }
  bool runOnFunction(Function& function) override {
    bool changed = false;
    for (BasicBlock& block : make_early_inc_range(function)) changed |= split(&block);
    return changed;
  }

 private:
  // Into parts of equal length. Variables stay in the function's first block, for those elsewhere are made at run time.
  static bool split(BasicBlock* block) {
    const size_t length = block->size(), parts = length / kLongest;
    size_t place = 0, part = 1;
    for (auto i = block->begin(); part < parts && !i->isTerminator(); ++place) {
      Instruction& instruction = *i++;
      if (place < part * length / parts || isa<PHINode, AllocaInst>(instruction)) continue;
      block = SplitBlock(block, &instruction);
      BlockAddress::get(block);
      ++part;
    }
    return parts > 1;
  }
};

class ForgetTargets final : public FunctionPass {
 public:
  static char ID;
  ForgetTargets() : FunctionPass(ID) { initializeForgetTargetsPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesAll(); }
  bool runOnFunction(Function& function) override {
    for (BasicBlock& block : function)
      if (block.hasAddressTaken())
        if (BlockAddress* address = BlockAddress::lookup(&block); address->use_empty()) address->destroyConstant();
    return false;
  }
};

}  // namespace

char SplitBlocks::ID = 0;
INITIALIZE_PASS(SplitBlocks, "split-blocks", "Split long blocks", false, false)
char ForgetTargets::ID = 0;
INITIALIZE_PASS(ForgetTargets, "forget-targets", "Forget parts of blocks as targets of jumps", false, false)
std::pair<FunctionPass*, FunctionPass*> createSplitBlocksPasses() { return {new SplitBlocks, new ForgetTargets}; }
