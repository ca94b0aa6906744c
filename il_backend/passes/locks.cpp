// Locks that work-items of a wave take from each other. Whoever leaves a loop waits behind it for the others, and they
// would wait for the lock that it still has:
//
//     while (atomic_cmpxchg(lock, 0, 1)) {}      loop: if (!atomic_cmpxchg(lock, 0, 1)) {
//     ...                                                ...
//     atomic_xchg(lock, 0);                              atomic_xchg(lock, 0);
//                                                        break; }
//
// So what stands up to the lock's release belongs to the loop. That is no matter of blocks that jump to each other, but
// of the ifs and loops that they become: cfg/structure.h. Here the block of a release ends with it, and is noted.
#include <llvm/Analysis/AssumptionCache.h>
#include <llvm/Analysis/LoopInfo.h>
#include <llvm/Analysis/ScalarEvolution.h>
#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Pass.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>

#include "il_backend/module_info.h"
#include "il_backend/passes/passes.h"
#include "il_backend/target/intrinsic_info.h"

using namespace llvm;

namespace {

class ZORILLocks final : public FunctionPass {
 public:
  static char ID;
  ZORILLocks() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Find locks"; }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.addRequired<MachineModuleInfoWrapperPass>(); }
  bool runOnFunction(Function&) override;
};
char ZORILLocks::ID;

// Without optimisation, lock + i % 2 is computed for each access.
bool areSame(const Value* a, const Value* b, unsigned depth = 4) {
  a = a->stripPointerCasts(), b = b->stripPointerCasts();
  if (a == b) return true;
  const auto *first = dyn_cast<Instruction>(a), *second = dyn_cast<Instruction>(b);
  return depth && first && second && isa<GetElementPtrInst, CastInst, BinaryOperator>(first) &&
         first->isSameOperationAs(second) &&
         std::equal(first->op_begin(), first->op_end(), second->op_begin(),
                    [=](const Value* x, const Value* y) { return areSame(x, y, depth - 1); });
}

bool ZORILLocks::runOnFunction(Function& function) {
  SmallVector<Instruction*, 4> exchanges;
  SmallVector<std::pair<Instruction*, Value*>, 16> writes;
  const ZORILIntrinsicInfo intrinsics;
  for (Instruction& instruction : instructions(function)) {
    if (auto* store = dyn_cast<StoreInst>(&instruction)) writes.push_back({store, store->getPointerOperand()});
    auto* call = dyn_cast<CallInst>(&instruction);
    const Function* callee = call ? call->getCalledFunction() : nullptr;
    const auto* row = callee && callee->isDeclaration() ? intrinsics.rowOf(intrinsics.getIntrinsicID(callee)) : nullptr;
    if (!row || !row->name.startswith("atomic.") || !call->arg_size()) continue;
    writes.push_back({call, call->getArgOperand(0)});
    if (row->name.contains("xchg.")) exchanges.push_back(call);
  }
  if (exchanges.empty()) return false;

  DominatorTree dominators(function);
  LoopInfo loops(dominators);
  AssumptionCache assumptions(function);
  const TargetLibraryInfoImpl names;
  TargetLibraryInfo library(names);
  ScalarEvolution evolution(function, library, assumptions, dominators, loops);   // knows lock + 1 in any form
  SmallVector<std::pair<const Instruction*, Instruction*>, 4> found;
  for (Instruction* exchange : exchanges) {
    const Loop* const loop = loops.getLoopFor(exchange->getParent());
    const size_t begin = found.size();
    for (const auto& [write, place] : writes)
      if (loop && !loop->contains(write) && dominators.dominates(exchange, write) &&
          (areSame(place, exchange->getOperand(0)) ||
           evolution.getSCEV(place) == evolution.getSCEV(exchange->getOperand(0))) &&
          none_of(drop_begin(found, begin), [&](const auto& pair) { return dominators.dominates(pair.second, write); }))
        found.push_back({exchange, write});
  }
  for (const auto& [exchange, release] : found) SplitBlock(release->getParent(), release->getNextNode());
  auto& module = ZORILModuleInfo::of(getAnalysis<MachineModuleInfoWrapperPass>().getMMI());
  for (const auto& [exchange, release] : found) module.releases[release->getParent()] = exchange->getParent();
  return !found.empty();
}

}  // namespace

FunctionPass* llvm::createZORILLocks() { return new ZORILLocks; }
