#include "ir_passes/loop_pragmas.h"

#include <llvm/Analysis/LoopInfo.h>
#include <llvm/Analysis/LoopPass.h>
#include <llvm/Analysis/ScalarEvolution.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/Dominators.h>
#include <llvm/Transforms/Utils/LoopUtils.h>

#include <memory>

#include "common/llvm_compile_options.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

constexpr const char* kNote = "zor.loop.pragma";  // in a loop's metadata: !{!"zor.loop.pragma", i32 line, i32 count}

enum PragmaFlag { kPresent = 1, kApplied = 2 };

struct LoopPragmaRecord {
  unsigned line, count;
};

Optional<unsigned> numberAt(const MDNode& node, unsigned index) {
  const auto* number =
      index < node.getNumOperands() ? mdconst::dyn_extract_or_null<ConstantInt>(node.getOperand(index)) : nullptr;
  return number ? Optional<unsigned>(number->getValue().trunc(32).getZExtValue()) : None;
}

Optional<LoopPragmaRecord> pragmaOf(const Loop& loop) {
  const MDNode* note = findOptionMDForLoop(&loop, kNote);
  const Optional<unsigned> line = note ? numberAt(*note, 1) : None, count = note ? numberAt(*note, 2) : None;
  return line && count ? Optional<LoopPragmaRecord>({*line, *count}) : None;
}

// How many rounds a loop has unless it is left earlier; 0: unknown. The unroller counts in the same way.
unsigned lengthOf(const Loop& loop, ScalarEvolution& evolution) {
  // -1 is the greatest unsigned number, and an unknown count, 0, becomes the same by the
  // subtraction, so it never wins the minimum. Exits with 8 and with unknown rounds give min(7,
  // 4294967295) + 1 = 8. If none is known, the sum wraps round to 0.
  unsigned last = -1;
  SmallVector<BasicBlock*, 4> exiting;
  loop.getExitingBlocks(exiting);
  for (const BasicBlock* block : exiting) last = std::min(last, evolution.getSmallConstantTripCount(&loop, block) - 1);
  return last + 1;
}

void addToLoop(Loop& loop, StringRef name, ArrayRef<unsigned> numbers) {
  LLVMContext& context = loop.getHeader()->getContext();
  SmallVector<Metadata*, 3> note = {MDString::get(context, name)};
  for (const unsigned number : numbers)
    note.push_back(ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(context), number)));
  // This makes a new loop ID with the old attributes and the note. The empty list means that no
  // old attribute is dropped.
  loop.setLoopID(makePostTransformationMetadata(context, loop.getLoopID(), {}, {MDNode::get(context, note)}));
}

class ReadLoopPragmas : public FunctionPass {
 public:
  static char ID;
  ReadLoopPragmas() : FunctionPass(ID) { initializeReadLoopPragmasPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesAll(); }

  bool runOnFunction(Function& function) override {
    const unsigned kind = function.getContext().getMDKindID("LoopPragmaInfo");
    const auto hasPragma = [&](const BasicBlock& block) { return block.getTerminator()->getMetadata(kind); };
    if (none_of(function, hasPragma)) return false;
    DominatorTree dominators(function);
    LoopInfo loops(dominators);
    for (Loop* loop : loops.getLoopsInPreorder()) {
      Instruction* end = loop->getHeader()->getTerminator();
      const MDNode* pragma = isa<BranchInst>(end) ? end->getMetadata(kind) : nullptr;
      if (!pragma) continue;
      const Optional<unsigned> line = numberAt(*pragma, 1), flags = numberAt(*pragma, 2), count = numberAt(*pragma, 3);
      if (line && flags && count && (*flags & (kPresent | kApplied)) == kPresent)
        addToLoop(*loop, kNote, {*line, *count});
      end->setMetadata(kind, nullptr);
    }
    return true;
  }
};
char ReadLoopPragmas::ID = 0;

class LoopPragmaPass : public LoopPass {
 public:
  using Line = std::shared_ptr<Optional<unsigned>>;  // of the loop with a pragma that may be deleted now
  LoopPragmaPass(char& id, Line line) : LoopPass(id), line(std::move(line)) {}
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    // Requires what loop passes share, scalar evolution included, which AfterLoopDeletion fetches
    // without asking for it itself.
    getLoopAnalysisUsage(usage);
    usage.setPreservesAll();
  }

 protected:
  const Line line;
};

// Whatever loop comes next, or the end of the function: a line that still stands there belongs to a deleted loop.
class BeforeLoopDeletion : public LoopPragmaPass {
 public:
  static char ID;
  // The default is for INITIALIZE_PASS, which needs a constructor without arguments. A pass made
  // so has a line of its own that no partner empties.
  explicit BeforeLoopDeletion(Line line = std::make_shared<Optional<unsigned>>())
      : LoopPragmaPass(ID, std::move(line)) {
    initializeBeforeLoopDeletionPass(*PassRegistry::getPassRegistry());
  }

  bool runOnLoop(Loop* loop, LPPassManager&) override {
    // Has to come first: log and header still belong to the previous loop here and are overwritten
    // below.
    report();
    const LlvmCompileOptions* options = compileOptionsOf(loop->getHeader()->getContext());
    log = options ? options->logText : nullptr;
    header = loop->getHeader();
    if (const auto pragma = pragmaOf(*loop)) *line = pragma->line;
    return false;
  }
  bool doFinalization() override {
    report();
    return false;
  }

 private:
  void report() {
    if (*line && log && !header)  // with a single round it's no loop any more, but its code stays
      *log += "LOOP UNROLL: pragma unroll (line " + std::to_string(**line) +
              ") ignored because this loop is dead and deleted.\n";
    line->reset();
  }
  std::string* log = nullptr;
  // Becomes null when the block is deleted, which is how report() knows that the code is gone too.
  WeakVH header;
};
char BeforeLoopDeletion::ID = 0;

// Unrolling for a pragma knows no limit, so only loops whose length is known are unrolled.
class AfterLoopDeletion : public LoopPragmaPass {
 public:
  static char ID;
  explicit AfterLoopDeletion(Line line = std::make_shared<Optional<unsigned>>()) : LoopPragmaPass(ID, std::move(line)) {
    initializeAfterLoopDeletionPass(*PassRegistry::getPassRegistry());
  }

  bool runOnLoop(Loop* loop, LPPassManager&) override {
    // Stands before every return, for a loop that gets here is alive, whatever is done with it.
    line->reset();
    const auto pragma = pragmaOf(*loop);
    const TransformationMode mode = hasUnrollTransformation(loop);
    const bool isForced = mode == TM_ForcedByUser;       // by a pragma that another compiler has read
    if (!isForced && (!pragma || mode != TM_Unspecified)) return false;
    const unsigned length = lengthOf(*loop, getAnalysis<ScalarEvolutionWrapperPass>().getSE());
    if (isForced && length) return false;
    if (!length || pragma->count == 1) addToLoop(*loop, "llvm.loop.unroll.disable", {});
    else if (!pragma->count || pragma->count >= length) addToLoop(*loop, "llvm.loop.unroll.full", {});
    else addToLoop(*loop, "llvm.loop.unroll.count", {pragma->count});
    return true;
  }
};
char AfterLoopDeletion::ID = 0;

}  // namespace

INITIALIZE_PASS(ReadLoopPragmas, "read-loop-pragmas", "Read pragmas of loops", false, false)
INITIALIZE_PASS(BeforeLoopDeletion, "before-loop-deletion", "Report deleted loops with pragmas", false, false)
INITIALIZE_PASS(AfterLoopDeletion, "after-loop-deletion", "Apply pragmas to loops", false, false)

FunctionPass* createReadLoopPragmasPass() { return new ReadLoopPragmas; }

std::pair<Pass*, Pass*> createLoopPragmaPasses() {
  // Both passes own the line together, so it lasts until the later of them is destroyed. The first
  // of the pair goes ahead of loop deletion, the second behind it.
  const auto line = std::make_shared<Optional<unsigned>>();
  return {new BeforeLoopDeletion(line), new AfterLoopDeletion(line)};
}
