// Who wants sin(x) often wants cos(x) too, and both together cost little more than one:
//
//     s = sin(x); ... c = cos(x);    becomes    s = sincos(x, &slot); ... c = slot;
//
// The second call finds the first one, in the same block and not far above.
#include <llvm/Analysis/AliasAnalysis.h>
#include <llvm/Analysis/Loads.h>
#include <llvm/IR/Module.h>

#include "ir_passes/lib_calls.h"

using namespace llvm;

namespace {

constexpr unsigned kScanLimit = 30;  // instructions

// What a variable that is read twice holds is one value, so that both calls have the same argument. In code that nothing
// reaches, the load may be the next instruction, which stays.
Value* withoutSecondLoad(const CallInst& call, AAResults& aliases) {
  Value* argument = call.getArgOperand(0);
  auto* load = dyn_cast<LoadInst>(argument);
  if (!load || load->getParent() != call.getParent() || load == call.getNextNode()) return argument;
  BasicBlock::iterator from(load);
  Value* known = FindAvailableLoadedValue(load, load->getParent(), from, kScanLimit, &aliases);
  if (!known || known->getType() != load->getType()) return argument;
  load->replaceAllUsesWith(known);
  load->eraseFromParent();
  return known;
}

// The nearest call of `name` with that argument above `call`. What opens the block is never taken.
CallInst* findPartner(CallInst& call, StringRef name, const Value* argument) {
  Instruction* above = call.getPrevNode();
  for (unsigned i = 0; above && above->getPrevNode() && i < kScanLimit; ++i, above = above->getPrevNode()) {
    auto* partner = dyn_cast<CallInst>(above);
    const Function* callee = partner ? partner->getCalledFunction() : nullptr;
    if (callee && callee->getName() == name && partner->getFunctionType() == call.getFunctionType() &&
        partner->getArgOperand(0) == argument)
      return partner;
  }
  return nullptr;
}

}  // namespace

bool ZORLibCalls::foldSinCos(CallInst& call, const Descriptor& function, AAResults& aliases) const {
  Module& module = *call.getModule();
  const Value* loaded = call.getArgOperand(0);
  Value* argument = withoutSecondLoad(call, aliases);
  const bool changed = argument != loaded;
  const bool isSine = function.id == LibFunc::sin;
  const std::string name =
      Descriptor(isSine ? LibFunc::cos : LibFunc::sin, function).mangle(getLibFuncMangleOptions(module));
  CallInst* partner = findPartner(call, name, argument);
  if (!partner) return changed;

  Descriptor both(LibFunc::sincos, function);
  both.leads[0].qualifiers = 1 + (function.encoding == Descriptor::Itanium ? 4 : 0);
  Function* sincos = getFunction(module, both);
  if (!sincos || sincos->arg_size() != 2) return changed;

  Type* type = argument->getType();
  const DataLayout& layout = module.getDataLayout();
  IRBuilder<> builder(&*call.getFunction()->getEntryBlock().begin());
  AllocaInst* slot = builder.CreateAlloca(type, nullptr, "__sincos_" + partner->getName());
  slot->setAlignment(layout.getPrefTypeAlign(type));

  builder.SetInsertPoint(partner);
  Value* pointer = builder.CreatePointerBitCastOrAddrSpaceCast(slot, sincos->getArg(1)->getType());
  Value* sine = createCallEx(builder, sincos, {argument, pointer});
  if (!isSine) builder.SetInsertPoint(&call);
  Value* cosine = builder.CreateLoad(type, slot);
  call.replaceAllUsesWith(isSine ? sine : cosine);
  partner->replaceAllUsesWith(isSine ? cosine : sine);
  call.eraseFromParent();
  partner->eraseFromParent();
  return true;
}
