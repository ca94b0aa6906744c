// A debugger finds a variable in the register that holds its value. Some values are in none, and the debugger gets told
// what they are made of. A vector that is put together and taken apart again is never there as a whole:
//
//     int2 at = (int2)(x, 5);        ->    at.x is x, at.y is 5
//     out[at.x] = at.y;
//
// And a bool that only branches read is the result of its comparison, in which all bits are set.
#include <llvm/Analysis/VectorUtils.h>
#include <llvm/IR/DebugInfo.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/Pass.h>

#include "il_backend/passes/passes.h"

using namespace llvm;

namespace {

class ZORILDebugValues final : public FunctionPass {
 public:
  static char ID;
  ZORILDebugValues() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Tell debuggers of values that are in no register"; }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesAll(); }
  bool runOnFunction(Function&) override;
};
char ZORILDebugValues::ID;

template <class... OfParts>
bool isReadAsWhole(const Value* value) {
  return !isa<Constant>(value) && any_of(value->users(), [](const User* user) { return !isa<OfParts...>(user); });
}

void tellComponents(DbgValueInst& told, Value* vector) {
  const auto* type = cast<FixedVectorType>(vector->getType());
  const unsigned bits = type->getScalarSizeInBits();
  bool isKnown = false;
  for (unsigned i = 0; i < type->getNumElements(); ++i) {
    Value* const component = findScalarElement(vector, i);
    const auto place = DIExpression::createFragmentExpression(told.getExpression(), i * bits, bits);
    if (!component || !place) continue;
    auto* const one = cast<DbgValueInst>(told.clone());
    one->insertBefore(&told);
    one->replaceVariableLocationOp(vector, component);
    one->setExpression(*place);
    isKnown = true;
  }
  if (isKnown) told.eraseFromParent();
}

}  // namespace

FunctionPass* llvm::createZORILDebugValues() { return new ZORILDebugValues; }

bool ZORILDebugValues::runOnFunction(Function& function) {
  if (!function.getSubprogram()) return false;
  for (Instruction& instruction : make_early_inc_range(instructions(function))) {
    auto* const told = dyn_cast<DbgValueInst>(&instruction);
    Value* const value = told && !told->hasArgList() ? told->getValue() : nullptr;
    if (!value) continue;
    if (isa<FixedVectorType>(value->getType())) {
      if (!isReadAsWhole<ExtractElementInst, InsertElementInst>(value)) tellComponents(*told, value);
    } else if (auto* const widened = dyn_cast<ZExtInst>(value); widened && widened->getSrcTy()->isIntegerTy(1)) {
      if (isReadAsWhole<ICmpInst, CastInst>(value)) continue;
      SmallVector<uint64_t, 3> lowestBit = {dwarf::DW_OP_constu, 1, dwarf::DW_OP_and};
      told->replaceVariableLocationOp(widened, widened->getOperand(0));
      told->setExpression(DIExpression::prependOpcodes(told->getExpression(), lowestBit, /*StackValue=*/true));
    }
  }
  return true;
}
