// Structures and arrays become values, as far as that ends.
//
// Where a program chooses between addresses, LLVM's pass computes what follows for either:
//
//     p = c ? &a[1] : &a[2];  q = p + 1;    ->    q = c ? &a[2] : &a[3];
//
// So a whole array may become values. But each further choice doubles the work, and a loop that steps a pointer by one
// or two may be unrolled thirty times. So addresses with many possible places are hidden while the pass runs.
#include <llvm/ADT/DenseMap.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Transforms/Scalar.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

constexpr unsigned kMostPlaces = 32;

class HideChoices final : public FunctionPass {
 public:
  static char ID;
  HideChoices() : FunctionPass(ID) { initializeHideChoicesPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesCFG(); }

  bool runOnFunction(Function& function) override {
    DenseMap<const Value*, unsigned> places;  // of addresses that have more than one
    const auto placesOf = [&](const Value* address) {
      const auto known = places.find(address->stripPointerCasts());
      return known == places.end() ? 1 : known->second;
    };
    SmallVector<SelectInst*, 4> hidden;
    for (Instruction& instruction : instructions(function)) {
      if (!instruction.getType()->isPointerTy()) continue;
      if (auto* step = dyn_cast<GetElementPtrInst>(&instruction)) {
        const unsigned count = placesOf(step->getPointerOperand());
        if (count > 1 && step->hasAllConstantIndices()) places[step] = count;
      } else if (auto* choice = dyn_cast<SelectInst>(&instruction)) {
        const unsigned count = placesOf(choice->getTrueValue()) + placesOf(choice->getFalseValue());
        if (count > kMostPlaces) hidden.push_back(choice);
        else places[choice] = count;
      }
    }
    for (SelectInst* choice : hidden) {
      auto* hides = new FreezeInst(choice, "", choice->getNextNode());
      hides->setMetadata(kHiddenMark, MDNode::get(function.getContext(), {}));
      choice->replaceUsesWithIf(hides, [&](const Use& use) { return use.getUser() != hides; });
    }
    return !hidden.empty();
  }
};
char HideChoices::ID;

}  // namespace

INITIALIZE_PASS(HideChoices, "hide-choices", "Hide addresses with many places", false, false)

std::array<FunctionPass*, 3> createSplitObjectsPasses() {
  return {new HideChoices, createSROAPass(), createShowHiddenPass()};
}
