// Arrays of wide vectors in local memory fall apart into arrays as wide as a memory bank:
//
//     local float4 buf[64]        ->        <2 x float> buf0[64], buf1[64]
//
// Lanes that read one component of neighbouring elements then meet at fewer banks. An array stays whole when its
// elements are always read whole: there, two accesses would take the place of one. Structures fall apart into their
// fields, and a double, on chips with banks of four bytes, into halves. -stress-SRAE takes apart whatever it can.
#include <llvm/ADT/SetVector.h>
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
  bool fitsBanks(Type* element, const DataLayout& layout) const;
  const unsigned bankWidth, most;  // bytes, of an element
};

// How values fall apart into pieces as wide as a bank, or as a narrower field; and how they are put together again.
class Pieces {
 public:
  explicit Pieces(unsigned bankWidth) : bank(bankWidth * 8) {}

  void list(Type* type, SmallVectorImpl<Type*>& pieces) const {
    if (type->isAggregateType()) {
      for (unsigned i = 0, n = partsOf(type); i < n; ++i) list(GetElementPtrInst::getTypeAtIndex(type, i), pieces);
      return;
    }
    pieces.append(std::max(widthOf(type) / bank, 1u), pieceOf(type));
  }

  void cut(IRBuilder<>& builder, Value* whole, SmallVectorImpl<Value*>& pieces) const {
    Type* const type = whole->getType();
    if (type->isAggregateType()) {
      for (unsigned i = 0, n = partsOf(type); i < n; ++i) cut(builder, builder.CreateExtractValue(whole, i), pieces);
      return;
    }
    if (widthOf(type) <= bank) return pieces.push_back(whole);
    if (type->getScalarSizeInBits() > bank) whole = builder.CreateBitCast(whole, lanesOf(type));
    const auto* piece = dyn_cast<FixedVectorType>(pieceOf(type));
    const unsigned lanes = piece ? piece->getNumElements() : 1;
    for (unsigned lane = 0; lane < cast<FixedVectorType>(whole->getType())->getNumElements(); lane += lanes) {
      Value* part = piece ? UndefValue::get(pieceOf(type)) : builder.CreateExtractElement(whole, lane);
      for (unsigned i = 0; piece && i < lanes; ++i)
        part = builder.CreateInsertElement(part, builder.CreateExtractElement(whole, lane + i), i);
      pieces.push_back(part);
    }
  }

  // Takes what it needs from the front of the pieces.
  Value* join(IRBuilder<>& builder, Type* type, ArrayRef<Value*>& pieces) const {
    Value* whole = UndefValue::get(type);
    if (type->isAggregateType()) {
      for (unsigned i = 0, n = partsOf(type); i < n; ++i)
        whole = builder.CreateInsertValue(whole, join(builder, GetElementPtrInst::getTypeAtIndex(type, i), pieces), i);
      return whole;
    }
    const auto next = [&] {
      Value* const piece = pieces.front();
      pieces = pieces.drop_front();
      return piece;
    };
    if (widthOf(type) <= bank) return next();
    if (type->getScalarSizeInBits() > bank) whole = UndefValue::get(lanesOf(type));
    for (unsigned lane = 0; lane < cast<FixedVectorType>(whole->getType())->getNumElements();) {
      Value* const piece = next();
      const auto* lanes = dyn_cast<FixedVectorType>(piece->getType());
      for (unsigned i = 0; i < (lanes ? lanes->getNumElements() : 1); ++i)
        whole = builder.CreateInsertElement(whole, lanes ? builder.CreateExtractElement(piece, i) : piece, lane++);
    }
    return builder.CreateBitCast(whole, type);
  }

  // Marks the pieces that this instruction reads of an element; false: it may read them all.
  bool markRead(const User& user, Type* element, SmallSet<unsigned, 8>& read) const {
    unsigned first = 0, count = 0;
    if (const auto* field = dyn_cast<ExtractValueInst>(&user)) {
      SmallVector<Type*, 8> pieces;
      for (unsigned i = 0; i <= field->getIndices()[0]; ++i) {
        first = pieces.size();
        list(GetElementPtrInst::getTypeAtIndex(element, i), pieces);
      }
      count = pieces.size() - first;
    } else {
      const auto* part = dyn_cast<ExtractElementInst>(&user);
      const auto* lane = part ? dyn_cast<ConstantInt>(part->getIndexOperand()) : nullptr;
      if (!lane) return false;
      const unsigned width = element->getScalarSizeInBits();
      first = lane->getZExtValue() * width / bank;
      count = std::max(width / bank, 1u);
    }
    while (count--) read.insert(first + count);
    return true;
  }

 private:
  static unsigned partsOf(Type* type) {
    return type->isArrayTy() ? type->getArrayNumElements() : type->getStructNumElements();
  }
  static unsigned widthOf(Type* type) { return type->getPrimitiveSizeInBits(); }
  // A value of wide numbers as numbers as wide as a bank.
  FixedVectorType* lanesOf(Type* type) const {
    return FixedVectorType::get(IntegerType::get(type->getContext(), bank), widthOf(type) / bank);
  }
  Type* pieceOf(Type* type) const {
    const unsigned lane = type->getScalarSizeInBits();
    if (widthOf(type) <= bank) return type;
    if (lane > bank) return lanesOf(type)->getElementType();
    return lane == bank ? type->getScalarType() : FixedVectorType::get(type->getScalarType(), bank / lane);
  }

  const unsigned bank;  // bits
};

// They tell the code generator which kernel has which local arrays.
SmallSetVector<GlobalVariable*, 8> arrayLists(const Module& module) {
  constexpr unsigned kLocalArrays = 3;  // of a kernel's row
  SmallSetVector<GlobalVariable*, 8> lists;
  const GlobalVariable* kernels = module.getGlobalVariable("llvm.global.annotations", /*AllowInternal=*/true);
  if (!kernels || !kernels->hasInitializer()) return lists;
  for (const Use& row : kernels->getInitializer()->operands()) {
    const auto* fields = dyn_cast<ConstantStruct>(row);
    auto* list = fields && fields->getNumOperands() > kLocalArrays
                     ? dyn_cast<GlobalVariable>(fields->getOperand(kLocalArrays)->stripPointerCasts())
                     : nullptr;
    if (list && list->hasInitializer()) lists.insert(list);
  }
  return lists;
}

// An array, what it becomes, and everything that reaches it.
class LocalArray {
 public:
  LocalArray(GlobalVariable& array, unsigned bankWidth)
      : array(array),
        element(array.getValueType()->getArrayElementType()),
        how(bankWidth),
        lists(arrayLists(*array.getParent())) {
    how.list(element, types);
  }
  bool collectUses();  // false: something else than loads and stores of whole elements may reach it
  bool isReadInParts() const;
  void replace();

 private:
  bool isOnlyListed(const Constant& user) const;
  void replaceInLists();
  Value* pieceOf(Value* pointer, unsigned k) const { return pieces.find(pointer)->second[k]; }

  GlobalVariable& array;
  Type* const element;
  const Pieces how;
  const SmallSetVector<GlobalVariable*, 8> lists;
  SmallVector<Type*, 4> types;             // of an element's pieces
  SmallVector<Instruction*, 16> pointers;  // each behind those that it is computed from, but for phis
  SmallVector<Instruction*, 16> accesses;
  DenseMap<Value*, SmallVector<Value*, 4>> pieces;
};

bool LocalArray::isOnlyListed(const Constant& user) const {
  if (const auto* variable = dyn_cast<GlobalVariable>(&user)) return is_contained(lists, variable);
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
    SmallSet<unsigned, 8> read;
    return all_of(access->users(), [&](const User* user) { return how.markRead(*user, element, read); }) &&
           !read.empty() && read.size() < types.size();
  });
}

void LocalArray::replaceInLists() {
  Module& module = *array.getParent();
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
  const unsigned count = types.size(), space = array.getAddressSpace();
  const uint64_t size = array.getValueType()->getArrayNumElements();
  for (unsigned k = 0; k < count; ++k) {
    auto* const type = ArrayType::get(types[k], size);
    auto* const own = new GlobalVariable(*array.getParent(), type, array.isConstant(), array.getLinkage(),
                                         Constant::getNullValue(type), array.getName() + Twine(k), &array,
                                         array.getThreadLocalMode(), space);
    own->setAlignment(array.getAlign());
    pieces[&array].push_back(own);
  }
  replaceInLists();
  for (Instruction* pointer : pointers)
    if (auto* phi = dyn_cast<PHINode>(pointer))
      for (Type* type : types)
        pieces[phi].push_back(PHINode::Create(type->getPointerTo(space), phi->getNumIncomingValues(), "", phi));
  for (Instruction* pointer : pointers)
    if (auto* address = dyn_cast<GetElementPtrInst>(pointer)) {
      const SmallVector<Value*, 2> indices(address->idx_begin(), address->idx_end());
      SmallVector<Value*, 4> own;
      for (unsigned k = 0; k < count; ++k)
        own.push_back(GetElementPtrInst::Create(indices.size() == 2 ? ArrayType::get(types[k], size) : types[k],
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
    const auto alignmentOf = [&](unsigned k) {
      return std::min(getLoadStoreAlignment(access), Align(types[k]->getPrimitiveSizeInBits() / 8));
    };
    SmallVector<Value*, 8> parts;
    if (isa<LoadInst>(access)) {
      for (unsigned k = 0; k < count; ++k)
        parts.push_back(builder.CreateAlignedLoad(types[k], pieceOf(pointer, k), alignmentOf(k)));
      ArrayRef<Value*> rest = parts;
      access->replaceAllUsesWith(how.join(builder, element, rest));
    } else {
      how.cut(builder, access->getOperand(0), parts);
      for (unsigned k = 0; k < count; ++k) builder.CreateAlignedStore(parts[k], pieceOf(pointer, k), alignmentOf(k));
    }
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
  const auto* type = dyn_cast<ArrayType>(array.getValueType());
  if (!type || !array.hasLocalLinkage() || !array.hasInitializer() || !array.getInitializer()->isNullValue() ||
      !fitsBanks(type->getElementType(), layout))
    return false;
  if (pass_options::stressElements) return true;
  const unsigned halfWavefront = std::max<int>(pass_options::halfWavefront, 1);
  return array.getAddressSpace() == kLocalSpace && layout.getTypeStoreSize(type->getElementType()) <= most &&
         type->getNumElements() > 0 && type->getNumElements() % halfWavefront == 0;
}

// Whether elements fall apart without a rest: their numbers fill banks, or banks are filled by them.
bool ScalarReplArrayElem::fitsBanks(Type* element, const DataLayout& layout) const {
  const unsigned bank = bankWidth * 8;
  const auto isNumber = [](const Type* type) { return type->isIntegerTy() || type->isFloatingPointTy(); };
  const auto fills = [&](Type* type) {
    const uint64_t width = type->getPrimitiveSizeInBits();
    return width % 8 == 0 && width == layout.getTypeAllocSizeInBits(type) &&
           (width >= bank ? width % bank == 0 : bank % width == 0);
  };
  if (!isPowerOf2_32(bankWidth) || bankWidth > 8 || !element->isSized()) return false;
  const uint64_t whole = layout.getTypeSizeInBits(element);
  if (whole <= bank || whole % bank) return false;
  if (const auto* structure = dyn_cast<StructType>(element))
    return all_of(structure->elements(), [&](Type* field) {
      return isNumber(field) && fills(field) &&
             (field->getPrimitiveSizeInBits() >= bank || pass_options::stressElements);
    });
  if (element->isArrayTy())
    return isNumber(element->getArrayElementType()) && element->getArrayElementType()->getPrimitiveSizeInBits() == bank;
  return isNumber(element->getScalarType()) && fills(element->getScalarType()) &&
         element->getPrimitiveSizeInBits() == whole;
}

bool ScalarReplArrayElem::runOnModule(Module& module) {
  if (!most) return false;
  SmallVector<GlobalVariable*, 8> candidates;
  for (GlobalVariable& variable : module.globals())
    if (isCandidate(variable, module.getDataLayout())) candidates.push_back(&variable);
  bool changed = false;
  for (GlobalVariable* variable : candidates) {
    LocalArray array(*variable, bankWidth);
    if (!array.collectUses() || !(array.isReadInParts() || pass_options::stressElements)) continue;
    array.replace();
    changed = true;
  }
  return changed;
}
