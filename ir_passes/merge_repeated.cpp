// Large functions compute the same addresses and sums thousands of times, most of all those into which others went:
//
//     %size.1 = getelementptr inbounds %V, %V* %v, i64 0, i32 1      %size.2 = the same      %size.3 = the same ...
//
// LLVM's pass for common values would merge them, too. But wherever the result of an overflow is undefined, it looks
// through all users that the first one has by then, to find out whether it matters.
#include <llvm/ADT/DepthFirstIterator.h>
#include <llvm/ADT/Hashing.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Operator.h>
#include <llvm/InitializePasses.h>

#include <unordered_set>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

constexpr unsigned kLarge = 2000;  // instructions

struct Hash {
  size_t operator()(const Instruction* i) const {
    return hash_combine(i->getOpcode(), hash_combine_range(i->value_op_begin(), i->value_op_end()));
  }
};
struct AreEqual {
  bool operator()(const Instruction* a, const Instruction* b) const { return a->isIdenticalTo(b); }
};

class MergeRepeated final : public FunctionPass {
 public:
  static char ID;
  MergeRepeated() : FunctionPass(ID) { initializeMergeRepeatedPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<DominatorTreeWrapperPass>();
    usage.setPreservesCFG();
  }
  bool runOnFunction(Function& function) override;
};

}  // namespace

char MergeRepeated::ID = 0;
INITIALIZE_PASS_BEGIN(MergeRepeated, "merge-repeated", "Merge repeated addresses and sums", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_END(MergeRepeated, "merge-repeated", "Merge repeated addresses and sums", false, false)
FunctionPass* createMergeRepeatedPass() { return new MergeRepeated; }

bool MergeRepeated::runOnFunction(Function& function) {
  if (function.getInstructionCount() < kLarge) return false;
  std::unordered_set<Instruction*, Hash, AreEqual> known;  // in the blocks on the way from the function's start
  std::vector<Instruction*> inOrder;
  std::vector<std::pair<const DomTreeNode*, size_t>> way;  // and how many were known before
  bool changed = false;
  for (const DomTreeNode* node : depth_first(&getAnalysis<DominatorTreeWrapperPass>().getDomTree())) {
    for (; !way.empty() && way.back().first != node->getIDom(); way.pop_back())
      for (; inOrder.size() > way.back().second; inOrder.pop_back()) known.erase(inOrder.back());
    way.push_back({node, inOrder.size()});
    for (Instruction& instruction : make_early_inc_range(*node->getBlock())) {
      if (isa<FPMathOperator>(instruction) || !cast<Operator>(instruction).hasPoisonGeneratingFlags()) continue;
      const auto [first, isNew] = known.insert(&instruction);
      if (isNew) {
        inOrder.push_back(&instruction);
        continue;
      }
      instruction.replaceAllUsesWith(*first);
      instruction.eraseFromParent();
      changed = true;
    }
  }
  return changed;
}
