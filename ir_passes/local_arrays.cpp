// Arrays of wide vectors in local memory fall apart into arrays as wide as a memory bank:
//
//     local float4 buf[64]        ->        <2 x float> buf0[64], buf1[64]
//
// Lanes that read one component of neighbouring elements then meet at fewer banks. An array stays whole when its
// elements are always read whole: there, two accesses would take the place of one.
#include <llvm/ADT/SmallSet.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>

#include "ir_passes/pass_options.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

constexpr unsigned kLocalSpace = 3;

class ScalarReplArrayElem : public ModulePass {
 public:
  static char ID;
  ScalarReplArrayElem(unsigned bankWidth = pass_options::bankWidth, unsigned most = pass_options::elementThreshold)
      : ModulePass(ID), bankWidth(bankWidth), most(most) {
    initializeScalarReplArrayElemPass(*PassRegistry::getPassRegistry());
  }
  bool runOnModule(Module& module) override;

 private:
  bool isCandidate(const GlobalVariable& array, const DataLayout& layout) const;
  const unsigned bankWidth, most;  // bytes, of an element
};

// An array, what it becomes, and everything that reaches it.
class LocalArray {
 public:
  LocalArray(GlobalVariable& array, unsigned bankWidth);
  bool collectUses();  // false: something else than loads and stores of whole elements may reach it
  bool isReadInParts() const;
  void replace();

 private:
  bool isOnlyListed(const Constant& user) const;
  void replaceInLists();
  Value* pieceOf(Value* pointer, unsigned k) const { return pieces.find(pointer)->second[k]; }

  GlobalVariable& array;
  FixedVectorType* const element;
  unsigned count, lanes;                 // pieces of an element, and lanes of a piece
  Type* piece;
  SmallVector<Instruction*, 16> pointers;  // each behind those that it is computed from, but for phis
  SmallVector<Instruction*, 16> accesses;
  DenseMap<Value*, SmallVector<Value*, 4>> pieces;
};

LocalArray::LocalArray(GlobalVariable& array, unsigned bankWidth)
    : array(array), element(cast<FixedVectorType>(array.getValueType()->getArrayElementType())) {
  Type* const number = element->getElementType();
  lanes = bankWidth * 8 / number->getPrimitiveSizeInBits();
  count = element->getNumElements() / lanes;
  piece = lanes == 1 ? number : FixedVectorType::get(number, lanes);
}

// Lists of local arrays tell the code generator which kernel has which.
bool LocalArray::isOnlyListed(const Constant& user) const {
  if (const auto* variable = dyn_cast<GlobalVariable>(&user)) return variable->getName().startswith("lvgv");
  return !isa<GlobalValue>(user) && all_of(user.users(), [this](const User* next) {
    const auto* constant = dyn_cast<Constant>(next);
    return constant && isOnlyListed(*constant);
  });
}

bool LocalArray::collectUses() {
  SmallPtrSet<const Value*, 32> known;
  const auto addUsers = [&](Value& pointer) {
    for (User* user : pointer.users()) {
      if (const auto* constant = dyn_cast<Constant>(user); constant && &pointer == &array) {
        if (!isOnlyListed(*constant)) return false;
        continue;
      }
      auto* const instruction = dyn_cast<Instruction>(user);
      if (!instruction) return false;
      if (isa<LoadInst, StoreInst>(instruction)) {
        if (getLoadStorePointerOperand(instruction) != &pointer || getLoadStoreType(instruction) != element ||
            instruction->isVolatile() || instruction->isAtomic())
          return false;
        accesses.push_back(instruction);
        continue;
      }
      const auto* address = dyn_cast<GetElementPtrInst>(instruction);
      const unsigned indices = &pointer == &array ? 2 : 1;
      if (!(address && address->getPointerOperand() == &pointer && address->getNumIndices() == indices) &&
          !(isa<PHINode>(instruction) && &pointer != &array))
        return false;
      if (known.insert(user).second) pointers.push_back(instruction);
    }
    return true;
  };
  if (!addUsers(array)) return false;
  for (size_t i = 0; i < pointers.size(); ++i)
    if (!addUsers(*pointers[i])) return false;
  return all_of(pointers, [&](Instruction* pointer) {
    const auto isOurs = [&](const Value* value) { return known.contains(value); };
    return !isa<PHINode>(pointer) || all_of(pointer->operands(), isOurs);
  });
}

bool LocalArray::isReadInParts() const {
  return any_of(accesses, [this](const Instruction* access) {
    SmallSet<uint64_t, 4> read;
    for (const User* user : access->users()) {
      const auto* part = dyn_cast<ExtractElementInst>(user);
      const auto* lane = part ? dyn_cast<ConstantInt>(part->getIndexOperand()) : nullptr;
      if (!lane) return false;
      read.insert(lane->getZExtValue() / lanes);
    }
    return !read.empty() && read.size() < count;
  });
}

void LocalArray::replaceInLists() {
  Module& module = *array.getParent();
  SmallVector<GlobalVariable*, 4> lists;
  for (GlobalVariable& variable : module.globals())
    if (variable.getName().startswith("lvgv") && variable.hasInitializer()) lists.push_back(&variable);
  for (GlobalVariable* list : lists) {
    SmallVector<Constant*, 8> entries;
    for (const Use& entry : list->getInitializer()->operands()) {
      auto* const constant = cast<Constant>(entry);
      if (constant->stripPointerCasts() != &array) entries.push_back(constant);
      else
        for (Value* own : pieces[&array])
          entries.push_back(ConstantExpr::getPointerBitCastOrAddrSpaceCast(cast<Constant>(own), constant->getType()));
    }
    if (entries.size() == list->getInitializer()->getNumOperands()) continue;
    auto* const type = ArrayType::get(entries[0]->getType(), entries.size());
    auto* const longer = new GlobalVariable(module, type, list->isConstant(), list->getLinkage(),
                                            ConstantArray::get(type, entries), "", list, list->getThreadLocalMode(),
                                            list->getAddressSpace());
    longer->takeName(list);
    list->replaceAllUsesWith(ConstantExpr::getBitCast(longer, list->getType()));
    list->eraseFromParent();
  }
}

void LocalArray::replace() {
  auto* const type = ArrayType::get(piece, array.getValueType()->getArrayNumElements());
  for (unsigned k = 0; k < count; ++k) {
    auto* const own = new GlobalVariable(*array.getParent(), type, array.isConstant(), array.getLinkage(),
                                         Constant::getNullValue(type), array.getName() + Twine(k), &array,
                                         array.getThreadLocalMode(), kLocalSpace);
    own->setAlignment(array.getAlign());
    pieces[&array].push_back(own);
  }
  replaceInLists();
  for (Instruction* pointer : pointers)
    if (auto* phi = dyn_cast<PHINode>(pointer))
      for (unsigned k = 0; k < count; ++k)
        pieces[phi].push_back(PHINode::Create(piece->getPointerTo(kLocalSpace), phi->getNumIncomingValues(), "", phi));
  for (Instruction* pointer : pointers)
    if (auto* address = dyn_cast<GetElementPtrInst>(pointer)) {
      const SmallVector<Value*, 2> indices(address->idx_begin(), address->idx_end());
      SmallVector<Value*, 4> own;
      for (unsigned k = 0; k < count; ++k)
        own.push_back(GetElementPtrInst::Create(indices.size() == 2 ? type : piece,
                                                pieceOf(address->getPointerOperand(), k), indices, "", address));
      pieces[address] = own;
    }
  for (Instruction* pointer : pointers)
    if (auto* phi = dyn_cast<PHINode>(pointer))
      for (unsigned i = 0; i < phi->getNumIncomingValues(); ++i)
        for (unsigned k = 0; k < count; ++k)
          cast<PHINode>(pieceOf(phi, k))->addIncoming(pieceOf(phi->getIncomingValue(i), k), phi->getIncomingBlock(i));

  for (Instruction* access : accesses) {
    IRBuilder<> builder(access);
    Value* const pointer = getLoadStorePointerOperand(access);
    const Align alignment = std::min(getLoadStoreAlignment(access), Align(piece->getPrimitiveSizeInBits() / 8));
    Value* whole = isa<LoadInst>(access) ? UndefValue::get(element) : access->getOperand(0);
    for (unsigned k = 0; k < count; ++k) {
      Value* const place = pieceOf(pointer, k);
      Value* part = isa<LoadInst>(access) ? builder.CreateAlignedLoad(piece, place, alignment) : nullptr;
      const auto laneOf = [&](Value* value, unsigned i) {
        return lanes == 1 ? value : builder.CreateExtractElement(value, i);
      };
      if (part) {
        for (unsigned i = 0; i < lanes; ++i) whole = builder.CreateInsertElement(whole, laneOf(part, i), k * lanes + i);
        continue;
      }
      part = UndefValue::get(piece);
      for (unsigned i = 0; i < lanes; ++i) {
        Value* const lane = builder.CreateExtractElement(whole, k * lanes + i);
        part = lanes == 1 ? lane : builder.CreateInsertElement(part, lane, i);
      }
      builder.CreateAlignedStore(part, place, alignment);
    }
    if (isa<LoadInst>(access)) access->replaceAllUsesWith(whole);
    access->eraseFromParent();
  }
  for (Instruction* pointer : pointers) pointer->replaceAllUsesWith(UndefValue::get(pointer->getType()));
  for (Instruction* pointer : pointers) pointer->eraseFromParent();
  array.removeDeadConstantUsers();
  array.eraseFromParent();
}

}  // namespace

char ScalarReplArrayElem::ID = 0;
INITIALIZE_PASS(ScalarReplArrayElem, "zor-scalar-repl-array-elem", "ZOR Scalar Replacement Of Array Elements", false,
                false)
ModulePass* createScalarReplArrayElemPass(unsigned bankWidth, unsigned most) {
  return new ScalarReplArrayElem(bankWidth, most);
}

bool ScalarReplArrayElem::isCandidate(const GlobalVariable& array, const DataLayout& layout) const {
  if (array.getAddressSpace() != kLocalSpace || !array.hasLocalLinkage() || !array.hasInitializer() ||
      !array.getInitializer()->isNullValue())
    return false;
  const auto* type = dyn_cast<ArrayType>(array.getValueType());
  const auto* element = type ? dyn_cast<FixedVectorType>(type->getElementType()) : nullptr;
  if (!element || element->getElementType()->isPointerTy()) return false;
  const unsigned bank = bankWidth * 8, lane = element->getScalarSizeInBits(), whole = lane * element->getNumElements();
  const unsigned halfWavefront = std::max<int>(pass_options::halfWavefront, 1);
  return lane >= 8 && lane <= bank && bank % lane == 0 && whole > bank && whole % bank == 0 && whole / 8 <= most &&
         layout.getTypeSizeInBits(const_cast<FixedVectorType*>(element)) == whole && type->getNumElements() > 0 &&
         type->getNumElements() % halfWavefront == 0;
}

bool ScalarReplArrayElem::runOnModule(Module& module) {
  SmallVector<GlobalVariable*, 8> candidates;
  for (GlobalVariable& variable : module.globals())
    if (isCandidate(variable, module.getDataLayout())) candidates.push_back(&variable);
  bool changed = false;
  for (GlobalVariable* variable : candidates) {
    LocalArray array(*variable, bankWidth);
    if (!array.collectUses() || !array.isReadInParts()) continue;
    array.replace();
    changed = true;
  }
  return changed;
}
