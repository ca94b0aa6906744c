// A `restrict` pointer is LLVM's `noalias`: what the function doesn't write through it stays as it is, whatever else is
// called. That is wrong for memory through which work-items talk:
//
//     p[id] = 1;  barrier(CLK_GLOBAL_MEM_FENCE);  x = p[other];     x isn't what p[other] was before the barrier
//
// So parameters lose the attribute when their function executes a fence for their memory and someone writes there. One
// that is only read keeps it: by `restrict`, nobody else changes that memory.
#include <llvm/ADT/SCCIterator.h>
#include <llvm/ADT/SmallPtrSet.h>
#include <llvm/Analysis/CallGraph.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>

#include "ir_passes/fence_info.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ZORRemoveNoalias : public ModulePass {
 public:
  static char ID;
  ZORRemoveNoalias() : ModulePass(ID) { initializeZORRemoveNoaliasPass(*PassRegistry::getPassRegistry()); }
  bool runOnModule(Module& module) override;
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<ZORFenceInfoAnalysis>();
    usage.setPreservesAll();
  }
};

// What a function does with the memory behind a parameter. A parameter that nobody looked at yet, as in a recursion,
// counts as written.
struct Use {
  bool written = true;
  bool returned = true;  // the function's result may point there
};
using Uses = DenseMap<const Argument*, Use>;

unsigned fenceOf(unsigned addressSpace) {
  switch (addressSpace) {
    case 1: return kFenceGlobal;
    case 3: return kFenceLocal;
    case 4: return kFenceRegion;
    default: return ~0u;  // may lie anywhere
  }
}

// What `call` does with the memory behind its operand.
Use useByCall(const CallBase& call, const llvm::Use& operand, const Uses& known) {
  if (!call.isArgOperand(&operand)) return {};
  const unsigned index = call.getArgOperandNo(&operand);
  const Function* callee = call.getCalledFunction();
  if (callee && !callee->isDeclaration())
    return index < callee->arg_size() ? known.lookup(callee->getArg(index)) : Use();
  if (call.onlyReadsMemory()) return {false, true};
  return {!call.onlyReadsMemory(index) || !call.doesNotCapture(index), false};
}

// The variable that the pointer is kept in: code that nobody optimised yet stores each parameter in one. Null: others
// may get the pointer from where it is stored.
const AllocaInst* variableOf(const llvm::Use& use) {
  const auto* store = dyn_cast<StoreInst>(use.getUser());
  const auto* variable = store && use.getOperandNo() == 0 ? dyn_cast<AllocaInst>(store->getPointerOperand()) : nullptr;
  const auto isPlain = [&](const User* user) {
    const auto* other = dyn_cast<StoreInst>(user);
    return isa<LoadInst>(user) || (other && other->getValueOperand() != variable);
  };
  return variable && all_of(variable->users(), isPlain) ? variable : nullptr;
}

Use useOf(const Argument& argument, const Uses& known) {
  Use result{false, false};
  SmallPtrSet<const Value*, 16> seen = {&argument};  // pointers to that memory
  SmallVector<const Value*, 16> pending = {&argument};
  while (!pending.empty())
    for (const llvm::Use& use : pending.pop_back_val()->uses()) {
      const User* user = use.getUser();
      if (isa<ReturnInst>(user)) {
        result.returned = true;
        continue;
      }
      if (isa<LoadInst, CmpInst, SwitchInst, BranchInst>(user)) continue;
      if (const AllocaInst* variable = variableOf(use)) {
        for (const User* load : variable->users())
          if (isa<LoadInst>(load) && seen.insert(load).second) pending.push_back(load);
        continue;
      }
      if (isa<StoreInst, AtomicRMWInst, AtomicCmpXchgInst>(user)) return {};
      if (auto* call = dyn_cast<CallBase>(user)) {
        const Use inCall = useByCall(*call, use, known);
        if (inCall.written) return {};
        if (!inCall.returned) continue;
      }
      if (seen.insert(user).second) pending.push_back(user);
    }
  return result;
}

}  // namespace

char ZORRemoveNoalias::ID = 0;
INITIALIZE_PASS_BEGIN(ZORRemoveNoalias, "zor-remove-noalias", "Remove Noalias Attr If Needed", false, false)
INITIALIZE_PASS_DEPENDENCY(ZORFenceInfoAnalysis)
INITIALIZE_PASS_END(ZORRemoveNoalias, "zor-remove-noalias", "Remove Noalias Attr If Needed", false, false)
ModulePass* createZORRemoveNoaliasPass() { return new ZORRemoveNoalias; }

bool ZORRemoveNoalias::runOnModule(Module& module) {
  const auto& fences = getAnalysis<ZORFenceInfoAnalysis>();
  if (!fences.found()) return false;

  Uses uses;  // filled from the callees up to the kernels
  CallGraph calls(module);
  for (auto group = scc_begin(&calls); !group.isAtEnd(); ++group)
    for (const CallGraphNode* node : *group)
      if (const Function* function = node->getFunction())
        for (const Argument& argument : function->args())
          if (argument.getType()->isPtrOrPtrVectorTy()) uses[&argument] = useOf(argument, uses);

  bool changed = false;
  for (Function& function : module)
    for (Argument& argument : function.args()) {
      if (!argument.hasNoAliasAttr() ||
          !(fences.getFenceFlags(&function) & fenceOf(argument.getType()->getPointerAddressSpace())))
        continue;
      if (!uses.lookup(&argument).written) continue;
      argument.removeAttr(Attribute::NoAlias);
      changed = true;
    }
  return changed;
}
