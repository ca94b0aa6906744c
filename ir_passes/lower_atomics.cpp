// atomic_add(global int*, int) is called as __atomic_add_gi32: operation, address space, kind of number, width. "atom"
// begins the older names. OpenCL 2.0's functions have the names of C's, atomic_fetch_add, and say in arguments how they
// order memory and for whom: "mem.scope" keeps the latter. The front end calls them __atomic_fetch_add_explicit_gi32,
// and without a scope __atomic_fetch_add_explicit_no_mem_scope_gi32. Names that tell nothing of this kind stay calls.
#include "ir_passes/lower_atomics.h"

#include <llvm/ADT/Triple.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Module.h>

#include "ir_passes/pass_options.h"

using namespace llvm;

namespace {

using Op = AtomicRMWInst::BinOp;
// No atomicrmw has this operation, so it can mark the compare-exchange. lower() must branch off
// for it before it builds an atomicrmw.
constexpr Op kCompareExchange = Op::BAD_BINOP;

AtomicOrdering orderingOfOption() {
  const unsigned order = pass_options::zorOcl1xAtomicOrder;
  // The option counts as LLVM's enumeration does, which has no 3, and 0 and 1 are too weak for an
  // atomicrmw. So 2, 4, 5, 6 and 7 are taken, and anything else, such as 3 or 8, gives Acquire.
  const bool isKnown =
      order >= unsigned(AtomicOrdering::Monotonic) && order <= unsigned(AtomicOrdering::LAST) && order != 3;
  return isKnown ? AtomicOrdering(order) : AtomicOrdering::Acquire;
}

const struct Operation {
  StringRef word;
  // These differ for min and max alone: LLVM's integers have no sign, so the operation must know
  // it.
  Op operation, unsignedOperation;
  // Counts the pointer too. "inc" and "dec" have nothing else, and lower() supplies their 1.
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
  // Splits at the first underscore: "add_gi32" gives "add" and "gi32". From
  // "fetch_add_explicit_gi32" comes "fetch", which no row has, so AtomicBuilder gets that call.
  const auto [word, type] = name.split('_');
  for (const Operation& operation : kOperations) {
    if (word != operation.word) continue;
    // The length is tested first because the characters are read by index, here and below.
    const bool isSpace = type.size() == 4 && (type[0] == 'g' || type[0] == 'l' || type[0] == 'r');
    if (!isSpace || (type.substr(2) != "32" && type.substr(2) != "64")) return nullptr;
    isUnsigned = type[1] == 'u';
    // Floating-point numbers are only exchanged, as that moves bits and calculates nothing.
    return isUnsigned || type[1] == 'i' || (type[1] == 'f' && word == "xchg") ? &operation : nullptr;
  }
  return nullptr;
}

// Modules that we didn't make may declare the functions with any types.
bool canBeAtomic(const Type* type) {
  const unsigned bits = type->isIntegerTy() || type->isFloatingPointTy() ? type->getPrimitiveSizeInBits() : 0;
  // An i24 is within the range but no power of two, and an i1 is too small. Pointers, vectors and
  // structures count as 0 bits and fail as well.
  return bits >= 8 && bits <= 64 && isPowerOf2_32(bits);
}

// Null: the call stays.
Value* lower(CallInst& call, const Operation& operation, bool isUnsigned) {
  const auto isOfResultsType = [&](const Use& argument) { return argument->getType() == call.getType(); };
  // All checks stand before the first new instruction, so null leaves the function as it was.
  if (call.arg_size() != operation.operands || !canBeAtomic(call.getType()) ||
      !call.getArgOperand(0)->getType()->isPointerTy() || !all_of(drop_begin(call.args()), isOfResultsType))
    return nullptr;
  IRBuilder<> builder(&call);
  const AtomicOrdering ordering = orderingOfOption();
  Type* const type = builder.getIntNTy(call.getType()->getPrimitiveSizeInBits());  // a float is exchanged as an integer
  Value* pointer = call.getArgOperand(0);
  pointer = builder.CreateBitCast(pointer, type->getPointerTo(pointer->getType()->getPointerAddressSpace()));
  // Element 0 is the value found in memory, which these functions return whether or not it was
  // exchanged. A failed exchange stores nothing and may not have a releasing order, so its order
  // is derived: AcquireRelease gives Acquire.
  if (operation.operation == kCompareExchange)
    return builder.CreateExtractValue(
        builder.CreateAtomicCmpXchg(pointer, call.getArgOperand(1), call.getArgOperand(2), MaybeAlign(), ordering,
                                    AtomicCmpXchgInst::getStrongestFailureOrdering(ordering)),
        0);
  Value* value =
      operation.operands == 1 ? ConstantInt::get(type, 1) : builder.CreateBitCast(call.getArgOperand(1), type);
  const Op op = isUnsigned ? operation.unsignedOperation : operation.operation;
  return builder.CreateBitCast(builder.CreateAtomicRMW(op, pointer, value, MaybeAlign(), ordering), call.getType());
}

// ---- OpenCL 2.0

const struct {
  // Compared with the beginning of a name, so "_explicit" and a type may follow. No row's name
  // begins another's, so their order doesn't matter.
  StringRef name;
  Op operation;
} kFetches[] = {
    {"atomic_fetch_add", Op::Add}, {"atomic_fetch_sub", Op::Sub}, {"atomic_fetch_and", Op::And},
    {"atomic_fetch_or", Op::Or},   {"atomic_fetch_xor", Op::Xor}, {"atomic_fetch_max", Op::Max},
    {"atomic_fetch_min", Op::Min}, {"atomic_exchange", Op::Xchg}, {"atomic_flag_test_and_set", Op::Xchg},
};

// One call on its way. A floating-point number is handled as an integer of its size.
class AtomicBuilder {
 public:
  explicit AtomicBuilder(CallInst& call) : call(call), builder(&call) {}
  Value* build(StringRef name);  // null: stays a call

 private:
  Value* argument(unsigned index) const { return index < call.arg_size() ? call.getArgOperand(index) : nullptr; }

  // The order and the scope stand in these arguments, if at all.
  bool readOrder(unsigned index) {
    static constexpr AtomicOrdering kOrders[] = {AtomicOrdering::Monotonic, AtomicOrdering::Acquire,
                                                 AtomicOrdering::Release, AtomicOrdering::AcquireRelease,
                                                 AtomicOrdering::SequentiallyConsistent};
    // The first entry isn't read: a scope argument of 0 keeps what the address space gave.
    static constexpr unsigned kScopes[] = {0, 3, 4, 5, 2};
    scope = argument(0)->getType()->getPointerAddressSpace() == 3 ? 3 : 4;
    const auto* order = dyn_cast_or_null<ConstantInt>(argument(index));
    // The scope follows the order, except in a compare-exchange, where the order for failure
    // stands between them and build() has set scopeIndex.
    const auto* wanted = dyn_cast_or_null<ConstantInt>(argument(scopeIndex ? scopeIndex : index + 1));
    // The strongest will do for what only the running program knows, and for 5: so clang numbers seq_cst.
    if (argument(index) && !order && !isOfFrontEnd) return false;
    // The comparison is unsigned, so a negative number is out of range too and leaves the default.
    if (order && order->getValue().ult(std::size(kOrders))) ordering = kOrders[order->getZExtValue()];
    if (wanted && wanted->getValue().ult(std::size(kScopes)) && !wanted->isZero())
      scope = kScopes[wanted->getZExtValue()];
    return true;
  }

  Type* integerFor(Type* type) {
    return type->isFloatingPointTy() ? builder.getIntNTy(type->getPrimitiveSizeInBits()) : type;
  }
  Value* pointerFor(Type* type) {
    return builder.CreateBitCast(argument(0), type->getPointerTo(argument(0)->getType()->getPointerAddressSpace()));
  }
  template <class Atomic>
  Atomic* withScope(Atomic* instruction) {
    Metadata* code = ConstantAsMetadata::get(builder.getInt32(scope));
    instruction->setMetadata("mem.scope", MDNode::get(call.getContext(), code));
    return instruction;
  }
  Value* load();
  Value* store(Value* value);
  Value* compareExchange();
  Value* fetch(Op operation, Value* value);

  CallInst& call;
  IRBuilder<> builder;
  AtomicOrdering ordering = AtomicOrdering::SequentiallyConsistent;
  unsigned scope = 0, scopeIndex = 0;
  bool isOfFrontEnd = false;
};

Value* AtomicBuilder::load() {
  Type* type = integerFor(call.getType());
  // LLVM allows neither Release nor AcquireRelease for a load. The front end's calls get
  // SequentiallyConsistent instead, others stay calls. This is decided before anything is built,
  // so null leaves nothing behind.
  if (isReleaseOrStronger(ordering) && ordering != AtomicOrdering::SequentiallyConsistent && !isOfFrontEnd)
    return nullptr;
  if (isReleaseOrStronger(ordering)) ordering = AtomicOrdering::SequentiallyConsistent;
  // An atomic load needs its alignment spelled out, here its own size: 8 bytes for 64 bits.
  LoadInst* load = builder.CreateAlignedLoad(type, pointerFor(type), Align(type->getPrimitiveSizeInBits() / 8), true);
  load->setAtomic(ordering);
  return builder.CreateBitCast(withScope(load), call.getType());
}

Value* AtomicBuilder::store(Value* value) {
  Type* type = integerFor(value->getType());
  // The reverse of load(): a store can't have Acquire or AcquireRelease, while Release passes.
  if (isAcquireOrStronger(ordering) && ordering != AtomicOrdering::SequentiallyConsistent && !isOfFrontEnd)
    return nullptr;
  if (isAcquireOrStronger(ordering)) ordering = AtomicOrdering::SequentiallyConsistent;
  StoreInst* store = builder.CreateAlignedStore(builder.CreateBitCast(value, type), pointerFor(type),
                                                Align(type->getPrimitiveSizeInBits() / 8), true);
  store->setAtomic(ordering);
  // A store has no value to use, but not being null it tells lowerAtomics() that the call can go.
  return withScope(store);
}

// The value found goes where the expected one stood, whether or not it was the expected one.
Value* AtomicBuilder::compareExchange() {
  Value* wanted = argument(2);
  Type* type = integerFor(wanted->getType());
  const unsigned space = argument(1)->getType()->getPointerAddressSpace();
  Value* place = builder.CreateBitCast(argument(1), type->getPointerTo(space));
  Value* expected = builder.CreateLoad(type, place, /*isVolatile=*/true);
  // Weak and strong forms both become this strong exchange, which also does what a weak one
  // promises. The order for failure, argument 4, isn't read but derived from the other.
  AtomicCmpXchgInst* exchange =
      builder.CreateAtomicCmpXchg(pointerFor(type), expected, builder.CreateBitCast(wanted, type), MaybeAlign(),
                                  ordering, AtomicCmpXchgInst::getStrongestFailureOrdering(ordering));
  // Needs no branch: after a success this is the value loaded above, so only a failure changes
  // what stands there.
  builder.CreateStore(builder.CreateExtractValue(withScope(exchange), 0), place, /*isVolatile=*/true);
  return builder.CreateZExtOrTrunc(builder.CreateExtractValue(exchange, 1), call.getType());
}

Value* AtomicBuilder::fetch(Op operation, Value* value) {
  Type* type = integerFor(value->getType());
  Value* old = withScope(
      builder.CreateAtomicRMW(operation, pointerFor(type), builder.CreateBitCast(value, type), MaybeAlign(), ordering));
  // Integers are fitted to the result's width, as when a flag's i32 becomes an i1. A
  // floating-point result gets its bits back by a cast of equal size.
  return old->getType()->isIntegerTy() && call.getType()->isIntegerTy() ? builder.CreateZExtOrTrunc(old, call.getType())
                                                                        : builder.CreateBitCast(old, call.getType());
}

Value* AtomicBuilder::build(StringRef name) {
  isOfFrontEnd = name.consume_front("__");
  // The end of "__atomic_fetch_max_explicit_gu32" is "gu32", and its u turns Max into UMax below.
  // Names without the leading underscores count as signed.
  const bool isUnsigned = isOfFrontEnd && name.rsplit('_').second.contains('u');
  if (!name.startswith("atomic_") || !argument(0) || !argument(0)->getType()->isPointerTy()) return nullptr;
  const Type* const result = call.getType();
  const auto hasValue = [&](unsigned index) { return argument(index) && canBeAtomic(argument(index)->getType()); };
  if (name.startswith("atomic_load")) return canBeAtomic(result) && readOrder(1) ? load() : nullptr;
  if (name.startswith("atomic_store"))
    return result->isVoidTy() && hasValue(1) && readOrder(2) ? store(argument(1)) : nullptr;
  if (name.startswith("atomic_flag_clear"))
    return result->isVoidTy() && readOrder(1) ? store(builder.getInt32(0)) : nullptr;
  // Initialising isn't atomic in C either, so this is a volatile store without order or scope.
  if (name.startswith("atomic_init"))
    return result->isVoidTy() && hasValue(1)
               ? builder.CreateStore(argument(1), pointerFor(argument(1)->getType()), true)
               : nullptr;
  if (name.startswith("atomic_compare_exchange_")) {
    // Must be set before readOrder(3), which would otherwise look for the scope in argument 4.
    scopeIndex = 5;
    return result->isIntegerTy() && hasValue(2) && argument(1)->getType()->isPointerTy() && readOrder(3)
               ? compareExchange()
               : nullptr;
  }
  for (const auto& [fetchName, operation] : kFetches) {
    if (!name.startswith(fetchName)) continue;
    const bool isFlag = fetchName == "atomic_flag_test_and_set";
    // A flag is handled as 32 bits, 1 when set and 0 when cleared. There is no value argument, so
    // the order stands at 1 instead of 2.
    if (isFlag) return result->isIntegerTy() && readOrder(1) ? fetch(operation, builder.getInt32(1)) : nullptr;
    const Op op = !isUnsigned            ? operation
                  : operation == Op::Max ? Op::UMax
                  : operation == Op::Min ? Op::UMin
                                         : operation;
    // fetch() can resize an integer result but only casts others, so those must have the value's
    // own type.
    const bool isRight = hasValue(1) && (result->isIntegerTy() || result == argument(1)->getType());
    return isRight && readOrder(2) ? fetch(op, argument(1)) : nullptr;
  }
  return nullptr;
}

}  // namespace

bool lowerAtomics(Module& module) {
  const StringRef architecture = StringRef(module.getTargetTriple()).split('-').first;
  if (architecture.startswith("zoril")) return false;
  bool changed = false;
  for (Function& function : module)
    for (Instruction& instruction : make_early_inc_range(instructions(function))) {
      auto* call = dyn_cast<CallInst>(&instruction);
      // By way of SPIR, forms with and without a scope have one name, and one of them is called through a cast.
      const auto* callee = call ? dyn_cast<Function>(call->getCalledOperand()->stripPointerCasts()) : nullptr;
      // A function with a body in this module is the program's own, whatever its name, and
      // indirect calls have no callee here.
      if (!callee || !callee->isDeclaration()) continue;
      bool isUnsigned = false;
      const Operation* operation = operationOf(callee->getName(), isUnsigned);
      // The name alone chooses the way: if operationOf() knows it but lower() refuses the types,
      // AtomicBuilder isn't tried and the call stays.
      Value* value = operation ? lower(*call, *operation, isUnsigned) : AtomicBuilder(*call).build(callee->getName());
      if (!value) continue;
      // The value must have the call's type, which is why the builders above end with a conversion
      // to it.
      if (!call->getType()->isVoidTy()) call->replaceAllUsesWith(value);
      call->eraseFromParent();
      changed = true;
    }
  return changed;
}
