// Prints which values are alive where, and the place with the most of them, the fat point: what a function is likely to
// need in registers.
//
// A value is alive from where it is computed to its last use. What a phi gets from one predecessor is alive at the end
// of that one alone. Small functions aren't worth a report.
#include <llvm/ADT/BitVector.h>
#include <llvm/ADT/DepthFirstIterator.h>
#include <llvm/IR/CFG.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>

#include "common/llvm_compile_options.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

struct BlockLiveSets {
  BitVector ins, outs, defs, uses;
};

class FunctionLiveness {
 public:
  explicit FunctionLiveness(Function& function);
  void compute();
  void print(raw_ostream& out) const;
  unsigned valueCount() const { return values.size(); }

 private:
  unsigned numberOf(const Value* value) const { return numbers.lookup(value); }  // 0: none
  BitVector maskOf(const BasicBlock& block, const BasicBlock& predecessor) const;
  unsigned fatPointOf(const BasicBlock& block) const;
  void printValues(raw_ostream& out, const BitVector& set, unsigned start) const;

  Function& function;
  std::vector<Value*> values{nullptr};
  DenseMap<const Value*, unsigned> numbers;
  DenseMap<const BasicBlock*, BlockLiveSets> sets;
};

class ZORLivenessPrinter : public FunctionPass {
 public:
  static char ID;
  ZORLivenessPrinter() : FunctionPass(ID) { initializeZORLivenessPrinterPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesAll(); }
  bool runOnFunction(Function& function) override {
    const LlvmCompileOptions defaults;
    const LlvmCompileOptions* options = compileOptionsOf(function.getContext());
    if (!options) options = &defaults;
    if (!options->liveness) return false;
    FunctionLiveness liveness(function);
    if (liveness.valueCount() <= options->livenessRegisterLimit) return false;
    liveness.compute();
    liveness.print(errs());
    return false;
  }
};

}  // namespace

char ZORLivenessPrinter::ID = 0;
INITIALIZE_PASS(ZORLivenessPrinter, "regest", "Register Usage Estimator", false, true)
FunctionPass* createZORLivenessPrinterPass() { return new ZORLivenessPrinter; }

// Arguments, then instructions that something uses.
FunctionLiveness::FunctionLiveness(Function& function) : function(function) {
  const auto number = [this](Value& value) {
    numbers[&value] = values.size();
    values.push_back(&value);
  };
  for (Argument& argument : function.args()) number(argument);
  for (Instruction& instruction : instructions(function))
    if (!instruction.use_empty()) number(instruction);
}

void FunctionLiveness::compute() {
  const BitVector none(valueCount());
  for (const BasicBlock& block : function) sets[&block] = {none, none, none, none};
  for (const BasicBlock& block : function) {
    BlockLiveSets& own = sets[&block];
    for (const Instruction& instruction : block) {
      for (const Value* operand : instruction.operands())
        if (const unsigned n = numberOf(operand)) {
          own.uses.set(n);
          if (!own.defs.test(n)) own.ins.set(n);  // computed elsewhere, or in the round before
          if (isa<ReturnInst>(instruction)) own.outs.set(n);
        }
      if (const unsigned n = numberOf(&instruction)) own.defs.set(n);
    }
  }
  for (const Argument& argument : function.args()) sets[&function.getEntryBlock()].ins.set(numberOf(&argument));

  std::vector<const BasicBlock*> blocks;  // from the function's ends backwards: what never ends keeps its own sets
  df_iterator_default_set<const BasicBlock*> seen;
  for (const BasicBlock& end : function)
    if (succ_empty(&end))
      for (const BasicBlock* block : inverse_depth_first_ext(&end, seen)) blocks.push_back(block);
  for (bool changed = true; changed;) {
    changed = false;
    for (const BasicBlock* block : blocks) {
      BlockLiveSets& own = sets[block];
      BitVector ins = own.outs;
      ins.reset(own.defs);
      own.ins |= ins;
      for (const BasicBlock* predecessor : predecessors(block)) {
        ins = own.ins;
        if (isa<PHINode>(block->front())) ins &= maskOf(*block, *predecessor);
        if (!ins.test(sets[predecessor].outs)) continue;  // nothing new
        sets[predecessor].outs |= ins;
        changed = true;
      }
    }
  }
}

// Without what the block's phis get only from others.
BitVector FunctionLiveness::maskOf(const BasicBlock& block, const BasicBlock& predecessor) const {
  BitVector mask(valueCount(), true);
  for (const PHINode& phi : block.phis())
    for (unsigned i = 0; i < phi.getNumIncomingValues(); ++i)
      if (phi.getIncomingBlock(i) != &predecessor && isa<Instruction>(phi.getIncomingValue(i)))
        mask.reset(numberOf(phi.getIncomingValue(i)));
  for (const PHINode& phi : block.phis())
    if (const unsigned n = numberOf(phi.getIncomingValueForBlock(&predecessor))) mask.set(n);
  return mask;
}

// The most that are alive at once in a block.
unsigned FunctionLiveness::fatPointOf(const BasicBlock& block) const {
  const BlockLiveSets& own = sets.find(&block)->second;
  BitVector live = own.outs;
  unsigned count = live.count(), most = own.ins.count();
  for (const Instruction& instruction : reverse(block)) {
    if (const unsigned n = numberOf(&instruction); n && live.test(n) && !own.ins.test(n)) live.reset(n), --count;
    for (const Value* operand : instruction.operands())
      if (const unsigned n = numberOf(operand); n && !live.test(n)) live.set(n), ++count;
    most = std::max(most, count);
  }
  return most;
}

void FunctionLiveness::printValues(raw_ostream& out, const BitVector& set, unsigned start) const {
  constexpr unsigned kWidth = 70;
  unsigned column = start;
  for (const unsigned n : set.set_bits()) {
    std::string name;
    raw_string_ostream stream(name);
    values[n]->printAsOperand(stream, /*PrintType=*/false);
    out << stream.str() << ", ";
    column += name.size() + 2;
    if (column <= kWidth) continue;
    out << '\n';
    out.indent(column = start);
  }
  if (set.none() || column != start) out << '\n';
}

void FunctionLiveness::print(raw_ostream& out) const {
  const BasicBlock* fattest = nullptr;
  unsigned most = 0;
  for (const BasicBlock& block : function)
    if (const unsigned count = fatPointOf(block); count > most) most = count, fattest = &block;
  out << "<liveness> Function: " << function.getName() << "\n  #Basic Blocks: " << function.size()
      << "\n  #Values: " << valueCount() << "\n  #Fat Point: BB (" << (fattest ? fattest->getName() : "") << ") "
      << most << '\n';
  for (const BasicBlock& block : function) {
    const BlockLiveSets& own = sets.find(&block)->second;
    out << "\n  BB " << block.getName() << '\n';
    const std::pair<const char*, const BitVector*> kinds[] = {
        {"Ins", &own.ins}, {"Defs", &own.defs}, {"Uses", &own.uses}, {"Outs", &own.outs}};
    for (const auto& [name, set] : kinds) {
      out << "    " << name << " (" << set->count() << ") : ";
      printValues(out, *set, 6);
    }
    if (!isa<PHINode>(block.front())) continue;
    for (const BasicBlock* predecessor : predecessors(&block)) {
      BitVector alive = own.ins;
      alive &= maskOf(block, *predecessor);
      out << "\n    PHI Nodes Mask Bit Vectors (reversed):\n      Pred : " << predecessor->getName() << "\n           ";
      printValues(out, alive, 8);
    }
  }
  out << "<liveness> End of Function: " << function.getName() << "\n\n";
}
