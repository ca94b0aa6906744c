// What is known only here: in a kernel that asks for a group size, get_local_size is a constant. And where null points,
// a GPU has nothing: what is read there is 0, what is written is gone. Four floats become the bytes of a word at once.
#include <llvm/Analysis/InstructionSimplify.h>
#include <llvm/CodeGen/MachineModuleInfo.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/PatternMatch.h>
#include <llvm/Pass.h>

#include "il_backend/module_info.h"
#include "il_backend/passes/passes.h"

using namespace llvm;

namespace {

class ZORILPeepholeOpt final : public FunctionPass {
 public:
  static char ID;
  ZORILPeepholeOpt() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "ZORIL PeepHole Optimization Pass"; }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<MachineModuleInfoWrapperPass>();
    usage.setPreservesAll();
  }
  bool runOnFunction(Function&) override;
};
char ZORILPeepholeOpt::ID;

bool removeNullAccesses(Function& function) {
  bool isChanged = false;
  for (Instruction& access : make_early_inc_range(instructions(function))) {
    const Value* address = getLoadStorePointerOperand(&access);
    const bool hasZero = !access.getType()->isX86_MMXTy();  // the one type in memory that LLVM knows no constant of
    if (!address || !isa<ConstantPointerNull>(address) || !hasZero) continue;
    if (isa<LoadInst>(access)) access.replaceAllUsesWith(Constant::getNullValue(access.getType()));
    access.eraseFromParent();
    isChanged = true;
  }
  return isChanged;
}

// (uint)(uchar)a | (uint)(uchar)b << 8 | ... Floats that don't fit into a byte make no defined one.
bool combineFloatsToBytes(Instruction& word) {
  using namespace PatternMatch;
  if (word.getOpcode() != Instruction::Or || !word.getType()->isIntegerTy(32)) return false;
  std::array<Value*, 4> floats{};
  SmallVector<Value*, 8> open = {&word};
  while (!open.empty()) {
    if (open.size() > 4) return false;
    Value* part = open.pop_back_val();
    Value *left, *right, *value;
    if (match(part, m_Or(m_Value(left), m_Value(right))) && (part == &word || part->hasOneUse())) {
      open.append({left, right});
      continue;
    }
    uint64_t shift = 0;
    if (match(part, m_Shl(m_Value(value), m_ConstantInt(shift)))) part = value;
    const bool isByte = match(part, m_ZExt(m_FPToUI(m_Value(value)))) && value->getType()->isFloatTy() &&
                        cast<Instruction>(part)->getOperand(0)->getType()->isIntegerTy(8);
    if (!isByte || shift % 8 || shift > 24 || floats[shift / 8]) return false;
    floats[shift / 8] = value;
  }
  if (is_contained(floats, nullptr)) return false;
  IRBuilder<> builder(&word);
  auto* type = FixedVectorType::get(builder.getFloatTy(), 4);
  Value* vector = UndefValue::get(type);
  for (unsigned i = 0; i < 4; ++i) vector = builder.CreateInsertElement(vector, floats[i], i);
  FunctionCallee convert = word.getModule()->getOrInsertFunction("__zoril_f_2_u4", builder.getInt32Ty(), type);
  cast<Function>(convert.getCallee())->setDoesNotAccessMemory();
  replaceAndRecursivelySimplify(&word, builder.CreateCall(convert, vector));
  return true;
}

bool ZORILPeepholeOpt::runOnFunction(Function& function) {
  bool isChanged = removeNullAccesses(function);
  SmallVector<WeakTrackingVH, 8> words;  // the last one of several ors comes first
  for (BasicBlock& block : function)
    for (Instruction& instruction : reverse(block))
      if (instruction.getOpcode() == Instruction::Or) words.push_back(&instruction);
  for (const WeakTrackingVH& word : words)
    if (auto* instruction = dyn_cast_or_null<Instruction>(word)) isChanged |= combineFloatsToBytes(*instruction);
  const auto& module = ZORILModuleInfo::of(getAnalysis<MachineModuleInfoWrapperPass>().getMMI());
  const ZORILKernelRecord* kernel = module.getKernel(function.getName());
  if (!kernel || !kernel->attributes || !kernel->attributes->hasReqdGroupSize) return isChanged;
  const auto& size = kernel->attributes->reqdGroupSize;
  SmallVector<CallInst*, 8> calls;
  for (Instruction& instruction : instructions(function)) {
    auto* call = dyn_cast<CallInst>(&instruction);
    const Function* callee = call ? call->getCalledFunction() : nullptr;
    if (callee && callee->getName() == "__zoril_get_local_size_int") calls.push_back(call);
  }
  for (CallInst* call : calls) {
    Constant* known = ConstantDataVector::get(function.getContext(), ArrayRef<uint32_t>{size[0], size[1], size[2], 0});
    if (known->getType() == call->getType()) replaceAndRecursivelySimplify(call, known);
  }
  return isChanged || !calls.empty();
}

}  // namespace

FunctionPass* llvm::createZORILPeepholeOpt() { return new ZORILPeepholeOpt; }
