// Neighbours in memory share the work of finding them. With pointers of 64 bits and an int i,
//
//     p[i], p[i + 1], p[i + 2]        extends, scales and adds i, i + 1 and i + 2
//
// becomes one address and what lies at a known distance from it, which accesses to memory add by themselves:
//
//     q = p + i;  q[0], q[1], q[2]
//
// An index is taken apart into values and a constant. Elements of the same array with the same values are neighbours.
// What they have in common is computed where the first of them needs it. A narrow sum is only taken apart where it
// can't overflow: then it is that of its extended parts.
#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/InitializePasses.h>

#include <map>

#include "common/llvm_compile_options.h"
#include "ir_passes/pass_options.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

constexpr size_t kMostTerms = 8;
constexpr unsigned kMostSteps = 32;  // operations of a sum that are taken apart: i + 1 + 1 + 1 ... has no end

class ZORShareAddresses : public FunctionPass {
 public:
  static char ID;
  ZORShareAddresses() : FunctionPass(ID) { initializeZORShareAddressesPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<DominatorTreeWrapperPass>();
    usage.setPreservesCFG();
  }
  bool runOnFunction(Function& function) override;
};

// How a narrow value becomes as wide as the sum.
enum Extension { Signed, Unsigned };

// Values stand for their sum; narrow ones are extended before they are added.
struct Term {
  Value* value;
  Extension extension;
};
struct Sum {
  SmallVector<Term, kMostTerms> terms;
  uint64_t constant = 0;
  unsigned steps = 0;
};

// `isExtended`: the value is narrower than the sum, so that it may only be taken apart where it can't overflow.
void add(Value* value, bool isExtended, Extension extension, const DataLayout& layout, Sum& sum) {
  if (const auto* number = dyn_cast<ConstantInt>(value)) {
    sum.constant += extension == Signed ? number->getSExtValue() : number->getZExtValue();
    return;
  }
  auto* operation = dyn_cast<Instruction>(value);
  if (operation && sum.terms.size() < kMostTerms && sum.steps++ < kMostSteps) {
    Value* const first = operation->getOperand(0);
    const auto* number = operation->getNumOperands() == 2 ? dyn_cast<ConstantInt>(operation->getOperand(1)) : nullptr;
    const auto overflows = [&] {
      return isExtended && !(extension == Signed ? operation->hasNoSignedWrap() : operation->hasNoUnsignedWrap());
    };
    switch (operation->getOpcode()) {
      case Instruction::SExt:
        if (isExtended && extension == Unsigned) break;
        return add(first, true, Signed, layout, sum);
      case Instruction::ZExt: return add(first, true, Unsigned, layout, sum);
      case Instruction::Add:
        if (overflows()) break;
        add(first, isExtended, extension, layout, sum);
        return add(operation->getOperand(1), isExtended, extension, layout, sum);
      case Instruction::Sub:
        if (!number || overflows()) break;
        sum.constant -= extension == Signed ? number->getSExtValue() : number->getZExtValue();
        return add(first, isExtended, extension, layout, sum);
      case Instruction::Or:  // what LLVM makes of i + 1 where i is even
        if (!number || number->isNegative() || !MaskedValueIsZero(first, number->getValue(), layout)) break;
        sum.constant += number->getSExtValue();
        return add(first, isExtended, extension, layout, sum);
    }
  }
  // Where the sign is known to be 0, both are the same.
  if (extension == Unsigned && isKnownNonNegative(value, layout)) extension = Signed;
  sum.terms.push_back({value, extension});
}

// The place of the first index that isn't constant, or 0.
unsigned placeOfIndex(const GetElementPtrInst& address) {
  for (unsigned i = 1; i < address.getNumOperands(); ++i)
    if (!isa<Constant>(address.getOperand(i))) return i;
  return 0;
}

struct Neighbour {
  GetElementPtrInst* address;
  int64_t distance;
};

// How many operands lead to the array, these, and the terms: p[g][i] isn't p[g + i], though g is a constant in both.
using Common = std::vector<unsigned>;

struct Group {
  unsigned place;  // of the index
  SmallVector<Term, 4> terms;
  std::vector<Neighbour> neighbours;
};

Instruction* placeBefore(ArrayRef<Neighbour> neighbours, const DominatorTree& dominators) {
  BasicBlock* block = neighbours[0].address->getParent();
  for (const Neighbour& n : neighbours) block = dominators.findNearestCommonDominator(block, n.address->getParent());
  Instruction* place = block->getTerminator();
  for (const Neighbour& n : neighbours)
    if (n.address->getParent() == block && n.address->comesBefore(place)) place = n.address;
  return place;
}

void share(const Group& group, Instruction* place, const DataLayout& layout) {
  const GetElementPtrInst& one = *group.neighbours[0].address;
  IRBuilder<> builder(place);
  Type* const indexType = layout.getIndexType(one.getType());
  Value* sum = nullptr;
  for (const Term& term : group.terms) {
    Value* const wide = builder.CreateIntCast(term.value, indexType, term.extension == Signed);
    sum = sum ? builder.CreateAdd(sum, wide) : wide;
  }
  SmallVector<Value*, 4> indices(one.idx_begin(), one.idx_begin() + group.place - 1);
  indices.push_back(sum);
  Type* const element = GetElementPtrInst::getIndexedType(one.getSourceElementType(), indices);
  Value* const common =
      builder.CreateGEP(one.getSourceElementType(), const_cast<Value*>(one.getPointerOperand()), indices);

  for (const auto& [address, distance] : group.neighbours) {
    indices = {ConstantInt::getSigned(indexType, distance)};
    indices.append(address->idx_begin() + group.place, address->idx_end());
    builder.SetInsertPoint(address);
    Value* const own = distance || indices.size() > 1 ? builder.CreateGEP(element, common, indices) : common;
    if (own != common) own->takeName(address);
    address->replaceAllUsesWith(own);
    address->eraseFromParent();
  }
}

}  // namespace

char ZORShareAddresses::ID = 0;
INITIALIZE_PASS_BEGIN(ZORShareAddresses, "share-addresses", "Addresses that share their work", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_END(ZORShareAddresses, "share-addresses", "Addresses that share their work", false, false)
FunctionPass* createZORShareAddressesPass() { return new ZORShareAddresses; }

bool ZORShareAddresses::runOnFunction(Function& function) {
  if (!pass_options::int32to64Promotion) return false;
  // A GPU's private arrays lie at constant places: there is nothing to add that could be shared.
  const LlvmCompileOptions* const options = compileOptionsOf(function.getContext());
  const bool hasPrivateMemory = options && options->gpuTarget;
  const DataLayout& layout = function.getParent()->getDataLayout();
  const DominatorTree& dominators = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  DenseMap<const Value*, unsigned> numbers;
  const auto numberOf = [&](const Value* value) {
    return numbers.try_emplace(value, unsigned(numbers.size())).first->second;
  };
  std::map<Common, Group> groups;
  for (Instruction& instruction : instructions(function)) {
    auto* address = dyn_cast<GetElementPtrInst>(&instruction);
    if (!address || address->getType()->isVectorTy()) continue;
    if (hasPrivateMemory && address->getPointerAddressSpace() == 0) continue;
    const unsigned place = placeOfIndex(*address);
    if (!place || !dominators.isReachableFromEntry(address->getParent())) continue;
    Value* const index = address->getOperand(place);
    const unsigned width = layout.getIndexTypeSizeInBits(address->getType()),
                   own = index->getType()->getIntegerBitWidth();
    if (own > width) continue;
    Sum sum;
    add(index, own < width, Signed, layout, sum);
    const auto keyOf = [&](const Term& term) { return 2 * numberOf(term.value) + term.extension; };
    sort(sum.terms, [&](const Term& a, const Term& b) { return keyOf(a) < keyOf(b); });
    Common common{place};
    for (unsigned i = 0; i < place; ++i) common.push_back(numberOf(address->getOperand(i)));
    for (const Term& term : sum.terms) common.push_back(keyOf(term));
    Group& group = groups[common];
    group.place = place;
    group.terms.assign(sum.terms.begin(), sum.terms.end());
    group.neighbours.push_back({address, int64_t(sum.constant)});
  }
  // All places first: LLVM numbers a block's instructions anew when it is asked for their order behind a change.
  std::vector<std::pair<const Group*, Instruction*>> shared;
  for (const auto& [common, group] : groups) {
    const int64_t first = group.neighbours[0].distance;
    if (any_of(group.neighbours, [&](const Neighbour& n) { return n.distance != first; }))
      shared.push_back({&group, placeBefore(group.neighbours, dominators)});
  }
  for (const auto& [group, place] : shared) share(*group, place, layout);
  return !shared.empty();
}
