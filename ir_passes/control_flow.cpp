// What LLVM does to control flow, as GPUs want it: where lanes go both ways, a call that stands at two places runs
// twice, and a few choices cost less than the branch that saves them. And what it would take long for.
#include <llvm/ADT/PostOrderIterator.h>
#include <llvm/Analysis/CFG.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

constexpr StringRef kMark = "zor-one-place";

// In front of a pass that copies blocks, calls get an attribute that keeps theirs whole; behind it they lose it.
class ZORKeepCalls final : public FunctionPass {
 public:
  static char ID;
  explicit ZORKeepCalls(bool marks = true) : FunctionPass(ID), marks(marks) {
    initializeZORKeepCallsPass(*PassRegistry::getPassRegistry());
  }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesAll(); }
  bool runOnFunction(Function& function) override {
    bool changed = false;
    for (Instruction& instruction : instructions(function)) {
      auto* call = dyn_cast<CallInst>(&instruction);
      if (!call || isa<IntrinsicInst>(call) || (marks ? call->cannotDuplicate() : !call->hasFnAttr(kMark))) continue;
      changed = true;
      if (marks) {
        call->addFnAttr(Attribute::NoDuplicate);
        call->addFnAttr(Attribute::get(call->getContext(), kMark));
      } else {
        call->removeFnAttr(Attribute::NoDuplicate);
        call->removeAttributeAtIndex(AttributeList::FunctionIndex, kMark);
      }
    }
    return changed;
  }

 private:
  const bool marks;
};
char ZORKeepCalls::ID;

// if (c) { a = b; b = d; d = e; e = a; } becomes four selects. LLVM stops at three.
class ZORSelectValues final : public FunctionPass {
 public:
  static char ID;
  ZORSelectValues() : FunctionPass(ID) { initializeZORSelectValuesPass(*PassRegistry::getPassRegistry()); }
  bool runOnFunction(Function& function) override {
    bool changed = false;
    for (BasicBlock& block : function) changed |= select(block);
    return changed;
  }

 private:
  static bool select(BasicBlock& end);
};
char ZORSelectValues::ID;

constexpr int kMostValues = 21;

// Where the way through `block` to `end` begins: one block earlier when nothing happens in this one.
BasicBlock* startOf(BasicBlock* block, const BasicBlock& end) {
  BasicBlock* const start = block->getSinglePredecessor();
  const bool isEmpty = block->getFirstNonPHIOrDbg() == block->getTerminator() && !isa<PHINode>(block->front());
  return start && isEmpty && block->getSingleSuccessor() == &end ? start : block;
}

bool ZORSelectValues::select(BasicBlock& end) {
  const auto phis = end.phis();
  const auto count = std::distance(phis.begin(), phis.end());
  if (count == 0 || count > kMostValues || phis.begin()->getNumIncomingValues() != 2) return false;
  BasicBlock *const first = phis.begin()->getIncomingBlock(0), *const second = phis.begin()->getIncomingBlock(1);
  BasicBlock* const start = startOf(first, end);
  auto* const branch = dyn_cast<BranchInst>(start->getTerminator());
  if (start != startOf(second, end) || !branch || !branch->isConditional() || start == &end ||
      branch->getSuccessor(0) == branch->getSuccessor(1))
    return false;
  // The way on which the condition holds
  BasicBlock* const taken = branch->getSuccessor(0) == &end ? start : branch->getSuccessor(0);
  IRBuilder<> builder(branch);
  for (PHINode& phi : make_early_inc_range(phis)) {
    const int index = phi.getBasicBlockIndex(taken);
    Value* const value = builder.CreateSelect(branch->getCondition(), phi.getIncomingValue(index),
                                              phi.getIncomingValue(1 - index));
    if (auto* choice = dyn_cast<SelectInst>(value)) choice->takeName(&phi);
    phi.replaceAllUsesWith(value);
    phi.eraseFromParent();
  }
  for (BasicBlock* side : successors(start))
    if (side != &end) side->removePredecessor(start);
  builder.CreateBr(&end);
  branch->eraseFromParent();
  return true;
}

// if (a && b && c): the branch behind a && b knows its condition where a is false:
//
//     end:  ab = phi [false, entry], [b, rhs]          entry goes to "no" at once
//           br ab, next, no
//
// LLVM does that, too, but its time grows with the cube of the chain's length. From the last one to the first, each way
// moves only once.
class ZORSkipKnownBranches final : public FunctionPass {
 public:
  static char ID;
  ZORSkipKnownBranches() : FunctionPass(ID) { initializeZORSkipKnownBranchesPass(*PassRegistry::getPassRegistry()); }
  bool runOnFunction(Function& function) override;

 private:
  static bool skip(BasicBlock& block);
};
char ZORSkipKnownBranches::ID;

bool ZORSkipKnownBranches::runOnFunction(Function& function) {
  SmallVector<std::pair<const BasicBlock*, const BasicBlock*>, 16> backEdges;
  FindFunctionBackedges(function, backEdges);
  SmallPtrSet<const BasicBlock*, 16> headers;  // a loop with two of them is none to LLVM
  for (const auto& [latch, header] : backEdges) headers.insert(header);
  bool changed = false;
  for (BasicBlock* block : SmallVector<BasicBlock*, 0>(post_order(&function)))
    if (!headers.count(block)) changed |= skip(*block);
  return changed;
}

bool ZORSkipKnownBranches::skip(BasicBlock& block) {
  auto* const branch = dyn_cast<BranchInst>(block.getTerminator());
  if (!branch || !branch->isConditional() || branch->hasMetadata(LLVMContext::MD_loop)) return false;
  auto* const condition = dyn_cast<PHINode>(branch->getCondition());
  if (!condition || condition->getParent() != &block || block.getFirstNonPHI() != branch) return false;
  for (PHINode& phi : block.phis())
    for (const Use& use : phi.uses()) {
      auto* const reader = dyn_cast<PHINode>(use.getUser());
      if (use.getUser() != branch && !(reader && reader->getIncomingBlock(use) == &block)) return false;
    }

  bool changed = false;
  for (BasicBlock* from : SmallVector<BasicBlock*, 4>(predecessors(&block))) {
    const auto* const known = dyn_cast<ConstantInt>(condition->getIncomingValueForBlock(from));
    if (!known || !isa<BranchInst>(from->getTerminator())) continue;
    BasicBlock* const to = branch->getSuccessor(known->isZero());
    if (to == &block || count(successors(from), &block) != 1 || is_contained(successors(from), to)) continue;
    for (PHINode& phi : to->phis()) {
      Value* const value = phi.getIncomingValueForBlock(&block);
      phi.addIncoming(value->DoPHITranslation(&block, from), from);
    }
    from->getTerminator()->replaceSuccessorWith(&block, to);
    block.removePredecessor(from, /*KeepOneInputPHIs=*/true);
    changed = true;
  }
  return changed;
}

}  // namespace

INITIALIZE_PASS(ZORKeepCalls, "keep-calls", "Keep calls at one place", false, false)
INITIALIZE_PASS(ZORSelectValues, "select-values", "Choose values without branches", false, false)
INITIALIZE_PASS(ZORSkipKnownBranches, "skip-known-branches", "Skip branches on known conditions", false, false)

std::pair<FunctionPass*, FunctionPass*> createKeepCallsPasses() {
  return {new ZORKeepCalls(/*marks=*/true), new ZORKeepCalls(/*marks=*/false)};
}
FunctionPass* createZORSelectValuesPass() { return new ZORSelectValues; }
FunctionPass* createZORSkipKnownBranchesPass() { return new ZORSkipKnownBranches; }
