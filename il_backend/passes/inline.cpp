// Calls of the program's own functions become their bodies, as far as the function doesn't grow out of all bounds: then
// the rest stay calls. Where functions aren't macros nothing can be called, so all bodies are taken.
#include <llvm/CodeGen/MachineModuleInfo.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Pass.h>
#include <llvm/Transforms/Utils/Cloning.h>

#include <map>
#include <set>

#include "il_backend/function_info.h"
#include "il_backend/passes/passes.h"
#include "il_backend/target/subtarget.h"

using namespace llvm;

namespace {

constexpr unsigned kMostInstructions = 20000;  // of a function that others are inlined into
constexpr unsigned kMostWithoutCalls = 1000000;

class ZORILInlinePass final : public FunctionPass {
 public:
  static char ID;
  ZORILInlinePass() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "ZORIL Inline Function Pass"; }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<MachineModuleInfoWrapperPass>();
    usage.setPreservesAll();
  }
  bool runOnFunction(Function&) override;
};
char ZORILInlinePass::ID;

using ArraysByType = std::map<Type*, SmallVector<AllocaInst*, 4>>;

// Calls follow each other, so what one of them keeps in an array the next may overwrite.
void shareArrays(const InlineFunctionInfo& inlined, ArraysByType& arrays) {
  std::set<AllocaInst*> taken;
  for (AllocaInst* own : inlined.StaticAllocas) {
    if (!own->getAllocatedType()->isArrayTy() || own->isArrayAllocation()) continue;
    auto& others = arrays[own->getAllocatedType()];
    const auto other =
        find_if(others, [&](AllocaInst* a) { return a->getParent() == own->getParent() && !taken.count(a); });
    if (other == others.end()) {
      others.push_back(own);
      taken.insert(own);
    } else {
      taken.insert(*other);
      (*other)->setAlignment(std::max((*other)->getAlign(), own->getAlign()));
      if (own->comesBefore(*other)) (*other)->moveBefore(own);
      own->replaceAllUsesWith(*other);
      own->eraseFromParent();
    }
  }
}

// A caller that doesn't know a function's parameters calls it as one of another type, and may give it more arguments.
// And a bool is i1 in SPIR, i8 from source.
bool callDirectly(Function& function) {
  const DataLayout& layout = function.getParent()->getDataLayout();
  SmallVector<std::pair<CallInst*, Function*>, 4> calls;
  for (Instruction& instruction : instructions(function))
    if (auto* call = dyn_cast<CallInst>(&instruction); call && !call->getCalledFunction())
      if (auto* callee = dyn_cast<Function>(call->getCalledOperand()->stripPointerCasts())) calls.push_back({call, callee});
  for (const auto& [call, callee] : calls) {
    IRBuilder<> builder(call);
    const auto as = [&](Value* value, Type* type, bool isSigned) -> Value* {
      if (value && value->getType()->isIntegerTy() && type->isIntegerTy())
        return builder.CreateIntCast(value, type, isSigned);
      const bool fits = value && CastInst::isBitOrNoopPointerCastable(value->getType(), type, layout);
      return fits ? builder.CreateBitOrPointerCast(value, type) : UndefValue::get(type);
    };
    SmallVector<Value*, 8> arguments;
    for (const Argument& parameter : callee->args()) {
      const unsigned i = parameter.getArgNo();
      Value* given = i < call->arg_size() ? call->getArgOperand(i) : nullptr;
      arguments.push_back(as(given, parameter.getType(), given && call->paramHasAttr(i, Attribute::SExt)));
    }
    CallInst* direct = builder.CreateCall(callee, arguments);
    direct->setAttributes(callee->getAttributes());
    direct->setCallingConv(callee->getCallingConv());
    if (!call->getType()->isVoidTy())
      call->replaceAllUsesWith(as(direct, call->getType(), callee->hasRetAttribute(Attribute::SExt)));
    call->eraseFromParent();
  }
  return !calls.empty();
}

bool ZORILInlinePass::runOnFunction(Function& function) {
  bool isChanged = callDirectly(function);
  SmallVector<CallBase*, 16> calls;
  MachineModuleInfo& module = getAnalysis<MachineModuleInfoWrapperPass>().getMMI();
  // The formats that it prints stand in its own metadata, since its calls of printf have been converted.
  const auto formatsOf = [&](const Function& callee) -> const auto* {
    const MachineFunction* known = module.getMachineFunction(callee);
    return known && !ZORILMachineFunctionInfo::of(*known).printfs.empty() ? &ZORILMachineFunctionInfo::of(*known).printfs
                                                                          : nullptr;
  };
  // A stub calls its kernel, which is a macro in any case.
  const bool mustInline = !module.getTarget().getSubtarget<ZORILSubtarget>(function).MacroCall && !isStubName(function.getName());
  for (Instruction& instruction : instructions(function)) {
    auto* call = dyn_cast<CallBase>(&instruction);
    const Function* callee = call ? call->getCalledFunction() : nullptr;
    if (!callee || callee->isDeclaration()) continue;
    const bool mayInline = !call->isNoInline() && !callee->hasFnAttribute(Attribute::NoInline) && !formatsOf(*callee);
    if (callee != &function && (mayInline || mustInline)) calls.push_back(call);
  }
  ArraysByType arrays;
  unsigned size = function.getInstructionCount();
  for (CallBase* call : calls) {
    const Function& callee = *call->getCalledFunction();
    const unsigned growth = callee.getInstructionCount();
    if (size + growth > kMostInstructions && !mustInline) continue;
    if (size + growth > kMostWithoutCalls)
      report_fatal_error("Without calls, " + function.getName() + " is too large.", /*gen_crash_diag=*/false);
    if (const auto* formats = formatsOf(callee))
      ZORILMachineFunctionInfo::of(module.getOrCreateMachineFunction(function)).printfs.insert(formats->begin(), formats->end());
    InlineFunctionInfo inlined;
    if (!InlineFunction(*call, inlined).isSuccess()) continue;
    size += growth;
    isChanged = true;
    shareArrays(inlined, arrays);
  }
  return isChanged;
}

}  // namespace

FunctionPass* llvm::createZORILInlinePass() { return new ZORILInlinePass; }
