// A loop that reads more values from outside than a lane has registers computes some of them in each round:
//
//     t = b * 3 + a;  for (...) s += t * x[i];        ->        for (...) s += (b * 3 + a) * x[i];
//
// What doesn't fit into registers goes to memory, and to read it back takes many times as long as a sum or a product.
// LLVM moves out of loops whatever doesn't change in them, and never back. The shader compiler does it as long as there
// are registers, so nothing is lost where this was too careful.
#include <llvm/ADT/SetVector.h>
#include <llvm/Analysis/LoopInfo.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>
#include <llvm/InitializePasses.h>

#include "common/llvm_compile_options.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ZORLoopRegisters : public FunctionPass {
 public:
  static char ID;
  ZORLoopRegisters() : FunctionPass(ID) { initializeZORLoopRegistersPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<DominatorTreeWrapperPass>();
    usage.addRequired<LoopInfoWrapperPass>();
    usage.setPreservesCFG();
  }
  bool runOnFunction(Function& function) override;

 private:
  bool relieve(Loop& loop);
  Instruction* placeInside(const Instruction& value, const Loop& loop) const;
  const DominatorTree* dominators = nullptr;
  const LoopInfo* loops = nullptr;
  DenseMap<const Instruction*, unsigned> numbers;  // in the order of a block
  unsigned most = 0;                               // registers
};

bool isCheap(const Instruction& instruction) {
  if (const auto* operation = dyn_cast<BinaryOperator>(&instruction))
    return !operation->isIntDivRem() && operation->getOpcode() != Instruction::FDiv &&
           operation->getOpcode() != Instruction::FRem;
  return isa<UnaryOperator, CastInst, GetElementPtrInst, CmpInst, SelectInst>(instruction);
}

// Where all that reads the value, inside the loop alone, still finds it. Null: there is no such place.
Instruction* ZORLoopRegisters::placeInside(const Instruction& value, const Loop& loop) const {
  const auto readerOf = [](const Use& use) {  // what a phi gets is read at the end of the way to it
    auto* const user = cast<Instruction>(use.getUser());
    const auto* phi = dyn_cast<PHINode>(user);
    return phi ? phi->getIncomingBlock(use)->getTerminator() : user;
  };
  BasicBlock* block = nullptr;
  for (const Use& use : value.uses()) {
    BasicBlock* const reader = readerOf(use)->getParent();
    if (!loop.contains(reader)) return nullptr;
    block = block ? dominators->findNearestCommonDominator(block, reader) : reader;
  }
  // Loops inside are asked themselves, later.
  for (const Loop* inner = loops->getLoopFor(block); inner != &loop; inner = inner->getParentLoop()) {
    block = inner->getLoopPreheader();
    if (!block) return nullptr;
  }
  Instruction* first = block->getTerminator();
  for (const Use& use : value.uses())
    if (Instruction* const reader = readerOf(use);
        reader->getParent() == block && numbers.lookup(reader) < numbers.lookup(first))
      first = reader;
  return first;
}

bool ZORLoopRegisters::relieve(Loop& loop) {
  BasicBlock* const before = loop.getLoopPreheader();
  if (!before) return false;
  const DataLayout& layout = before->getModule()->getDataLayout();
  const auto sizeOf = [&](const Value* value) -> unsigned {
    return value->getType()->isSized() ? divideCeil(layout.getTypeSizeInBits(value->getType()).getFixedSize(), 32) : 0;
  };
  SmallPtrSet<const Value*, 32> outside;
  unsigned needed = 0;
  const auto read = [&](const Value* value) {
    const auto* instruction = dyn_cast<Instruction>(value);  // arguments are the same for all lanes
    if (instruction && !loop.contains(instruction) && outside.insert(value).second) needed += sizeOf(value);
  };
  for (const BasicBlock* block : loop.blocks())
    for (const Instruction& instruction : *block) {
      const bool isCarried = block == loop.getHeader() && isa<PHINode>(instruction);
      if (isCarried) needed += sizeOf(&instruction);
      else for_each(instruction.operand_values(), read);
    }
  if (needed <= most) return false;

  // What moves to an instruction stands before all that has moved there already, for that may read it.
  std::vector<Instruction*> fronts;
  numbers.clear();
  for (BasicBlock* block : loop.blocks())
    for (Instruction& instruction : *block) {
      numbers[&instruction] = fronts.size();
      fronts.push_back(&instruction);
    }
  SmallVector<Instruction*, 32> values;
  for (Instruction& value : *before) values.push_back(&value);
  bool changed = false;
  while (needed > most && !values.empty()) {
    SmallVector<Instruction*, 8> next = {values.pop_back_val()};  // and what it alone is made of
    while (!next.empty()) {
      Instruction* const value = next.pop_back_val();
      if (value->getParent() != before || !isCheap(*value) || !outside.contains(value)) continue;
      Instruction* const place = placeInside(*value, loop);
      if (!place) continue;
      const unsigned number = numbers[place];
      value->moveBefore(fronts[number]);
      fronts[number] = value;
      numbers[value] = number;
      needed -= sizeOf(value);
      for (Value* operand : value->operand_values()) {
        read(operand);
        if (auto* instruction = dyn_cast<Instruction>(operand)) next.push_back(instruction);
      }
      changed = true;
    }
  }
  return changed;
}

}  // namespace

char ZORLoopRegisters::ID = 0;
INITIALIZE_PASS_BEGIN(ZORLoopRegisters, "loop-registers", "Loops keep within the registers", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(ZORLoopRegisters, "loop-registers", "Loops keep within the registers", false, false)
FunctionPass* createZORLoopRegistersPass() { return new ZORLoopRegisters; }

bool ZORLoopRegisters::runOnFunction(Function& function) {
  const LlvmCompileOptions defaults, *options = compileOptionsOf(function.getContext());
  if (!options) options = &defaults;
  if (!options->liveness) return false;
  most = options->livenessRegisterLimit;
  dominators = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  bool changed = false;
  for (Loop* loop : const_cast<LoopInfo*>(loops)->getLoopsInPreorder()) changed |= relieve(*loop);
  return changed;
}
