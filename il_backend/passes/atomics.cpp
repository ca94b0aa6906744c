// Atomic accesses. The IL has no atomic loads and stores: those of the built-in library become volatile ones, which
// nothing else passes. What LLVM itself calls atomic nobody turns into IL, so it is refused by its name.
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Pass.h>

#include "il_backend/passes/passes.h"
#include "il_backend/target/intrinsic_info.h"

using namespace llvm;

namespace {

class ZORILAtomics final : public FunctionPass {
 public:
  static char ID;
  ZORILAtomics() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower atomic loads and stores"; }
  bool runOnFunction(Function&) override;
};
char ZORILAtomics::ID;

// "__atomic_load_explicit_gi32" and "__atomic_store_explicit_gi32"
bool lowerAccess(CallInst& call) {
  const Function* callee = call.getCalledFunction();
  if (!callee || !callee->isDeclaration()) return false;
  const auto* row = ZORILIntrinsicInfo::rowOf(ZORILIntrinsicInfo().getIntrinsicID(callee));
  const bool isLoad = row && row->name.startswith("atomic.load.");
  if (!isLoad && !(row && row->name.startswith("atomic.store."))) return false;
  if (call.arg_size() < (isLoad ? 1u : 2u) || !call.getArgOperand(0)->getType()->isPointerTy()) return false;
  IRBuilder<> builder(&call);
  Type* const type = isLoad ? call.getType() : call.getArgOperand(1)->getType();
  Value* const place = call.getArgOperand(0);
  Value* const pointer = builder.CreateBitCast(place, type->getPointerTo(place->getType()->getPointerAddressSpace()));
  if (isLoad) call.replaceAllUsesWith(builder.CreateLoad(type, pointer, /*isVolatile=*/true));
  else builder.CreateStore(call.getArgOperand(1), pointer, /*isVolatile=*/true);
  call.eraseFromParent();
  return true;
}

bool ZORILAtomics::runOnFunction(Function& function) {
  bool changed = false;
  for (Instruction& instruction : make_early_inc_range(instructions(function))) {
    if (instruction.isAtomic())
      report_fatal_error(Twine("GPUs don't know LLVM's own atomic operations: ") + instruction.getOpcodeName() + " in " +
                             function.getName() + ".",
                         /*gen_crash_diag=*/false);
    if (auto* call = dyn_cast<CallInst>(&instruction)) changed |= lowerAccess(*call);
  }
  return changed;
}

}  // namespace

FunctionPass* llvm::createZORILAtomics() { return new ZORILAtomics; }
