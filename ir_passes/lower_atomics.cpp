// atomic_add(global int*, int) is called as __atomic_add_gi32: operation, address space, kind of number, width. "atom"
// begins the older names. Names that tell nothing of this kind stay calls.
#include "ir_passes/lower_atomics.h"

#include <llvm/ADT/Triple.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Module.h>

using namespace llvm;

namespace {

using Op = AtomicRMWInst::BinOp;
constexpr Op kCompareExchange = Op::BAD_BINOP;
constexpr AtomicOrdering kOrdering = AtomicOrdering::Acquire;

const struct Operation {
  StringRef word;
  Op operation, unsignedOperation;
  unsigned operands;
} kOperations[] = {
    {"add", Op::Add, Op::Add, 2},
    {"sub", Op::Sub, Op::Sub, 2},
    {"xchg", Op::Xchg, Op::Xchg, 2},
    {"inc", Op::Add, Op::Add, 1},
    {"dec", Op::Sub, Op::Sub, 1},
    {"min", Op::Min, Op::UMin, 2},
    {"max", Op::Max, Op::UMax, 2},
    {"and", Op::And, Op::And, 2},
    {"or", Op::Or, Op::Or, 2},
    {"xor", Op::Xor, Op::Xor, 2},
    {"cmpxchg", kCompareExchange, kCompareExchange, 3},
};

// "__atomic_add_gi32" or "__atom_add_gi32". Null: another name.
const Operation* operationOf(StringRef name, bool& isUnsigned) {
  if (!name.consume_front("__atomic_") && !name.consume_front("__atom_")) return nullptr;
  const auto [word, type] = name.split('_');
  for (const Operation& operation : kOperations) {
    if (word != operation.word) continue;
    const bool isSpace = type.size() == 4 && (type[0] == 'g' || type[0] == 'l');
    if (!isSpace || (type.substr(2) != "32" && type.substr(2) != "64")) return nullptr;
    isUnsigned = type[1] == 'u';
    return isUnsigned || type[1] == 'i' || (type[1] == 'f' && word == "xchg") ? &operation : nullptr;
  }
  return nullptr;
}

Value* lower(CallInst& call, const Operation& operation, bool isUnsigned) {
  IRBuilder<> builder(&call);
  Value* pointer = call.getArgOperand(0);
  if (operation.operation == kCompareExchange)
    return builder.CreateExtractValue(builder.CreateAtomicCmpXchg(pointer, call.getArgOperand(1), call.getArgOperand(2),
                                                                  MaybeAlign(), kOrdering, kOrdering),
                                      0);
  Value* value = operation.operands == 1 ? ConstantInt::get(call.getType(), 1) : call.getArgOperand(1);
  if (!value->getType()->isIntegerTy()) {  // a float is exchanged as an integer of its size
    Type* integer = builder.getIntNTy(value->getType()->getPrimitiveSizeInBits());
    value = builder.CreateBitCast(value, integer);
    pointer = builder.CreateBitCast(pointer, integer->getPointerTo(pointer->getType()->getPointerAddressSpace()));
  }
  const Op op = isUnsigned ? operation.unsignedOperation : operation.operation;
  return builder.CreateBitCast(builder.CreateAtomicRMW(op, pointer, value, MaybeAlign(), kOrdering), call.getType());
}

}  // namespace

bool lowerAtomics(Module& module) {
  if (StringRef(module.getTargetTriple()).startswith("zoril")) return false;
  bool changed = false;
  for (Function& function : module)
    for (Instruction& instruction : make_early_inc_range(instructions(function))) {
      auto* call = dyn_cast<CallInst>(&instruction);
      const Function* callee = call ? call->getCalledFunction() : nullptr;
      bool isUnsigned = false;
      const Operation* operation = callee ? operationOf(callee->getName(), isUnsigned) : nullptr;
      if (!operation || call->arg_size() != operation->operands) continue;
      call->replaceAllUsesWith(lower(*call, *operation, isUnsigned));
      call->eraseFromParent();
      changed = true;
    }
  return changed;
}
