// The vector functions of x86 that C compilers share: __builtin_ia32_addsubpd256 and hundreds more.
#include <llvm/ADT/StringSwitch.h>
#include <llvm/IR/Intrinsics.h>
#include <llvm/IR/IntrinsicsX86.h>

#include "frontend/types/type_test.h"
#include "translator/expr_translator.h"

using namespace fe;

namespace {

// Turns calls of __builtin_ia32_ functions into LLVM instructions. x86Builtin evaluates the
// arguments, treats a few functions itself and then asks PlainOperation: build covers what
// ordinary instructions can express, chosen by plainKind, and compare reads the predicate out of
// the name. A null from one step passes the call on to the next; the last one, intrinsicFor, looks
// for a function of LLVM. Results may come as another vector type of the same size, so x86Builtin
// casts them at the end.
enum class Plain {
  None, Add, Sub, Mul, Div, And, AndNot, Or, Xor, AddSigned, SubSigned, AddUnsigned, SubUnsigned, MulEven, Equal, Greater,
  HighHalves, LowHalves, FirstOfSecond, HighToLow, LowToHigh, OddTwice, EvenTwice, Swap, Shuffle, Align, FirstAlone,
  LoadHigh, LoadLow, Load, LoadOne, LoadTwice, Store, StoreOne, StorePast, Insert, Extract, ExtractUnsigned,
  Elements, HighestBit, RotateLeft, RotateRight
};

// Takes the name without its prefix. The .def file is included here for its T2L_X86_PLAIN rows and
// again in intrinsicFor for the T2L_X86_BUILTIN ones.
Plain plainKind(llvm::StringRef operation) {
  return llvm::StringSwitch<Plain>(operation)
#define T2L_X86_PLAIN(name, kind) .Case(#name, Plain::kind)
#include "translator/x86_builtins.def"
      .Default(Plain::None);
}

// One function, with the values of its arguments. The result has the bits of the wanted type, not always the type.
class PlainOperation {
 public:
  PlainOperation(llvm::IRBuilder<>& ir, llvm::ArrayRef<llvm::Value*> values, llvm::Type* result)
      : ir(ir), values(values), result(result) {}

  llvm::Value* build(Plain kind);
  llvm::Value* compare(llvm::StringRef operation);  // "cmpltps"; null: it isn't one

 private:
  llvm::Value* bits(llvm::Value* value) const {  // as integers of the same width
    llvm::Type* type = value->getType();
    // LLVM's and, or and xor don't take floating-point operands. Such a value has to be a vector
    // here, as the cast assumes it.
    return type->isFPOrFPVectorTy()
               ? ir.CreateBitCast(value, llvm::VectorType::getInteger(llvm::cast<llvm::VectorType>(type)))
               : value;
  }
  // The first operand's type decides, so a kind such as Add serves integers and floating-point
  // numbers alike.
  llvm::Value* arithmetic(llvm::Instruction::BinaryOps whole, llvm::Instruction::BinaryOps floating) const {
    return ir.CreateBinOp(values[0]->getType()->isFPOrFPVectorTy() ? floating : whole, values[0], values[1]);
  }
  llvm::Value* intrinsic(llvm::Intrinsic::ID id) const { return ir.CreateBinaryIntrinsic(id, values[0], values[1]); }
  int count(const llvm::Value* vector) const {
    return int(llvm::cast<llvm::FixedVectorType>(vector->getType())->getNumElements());
  }
  // The elements of both operands by a rule: those of the second one count on.
  template <class Rule> llvm::Value* shuffle(Rule rule) const {
    const int n = count(values[0]);
    llvm::SmallVector<int, 32> mask;
    for (int i = 0; i < n; ++i) mask.push_back(rule(i, n));
    // LLVM wants two operands of one type. Where there is no such second one, the first stands in
    // for it; rules like OddTwice stay below n and don't reach it.
    llvm::Value* second = values.size() > 1 && values[1]->getType() == values[0]->getType() ? values[1] : values[0];
    return ir.CreateShuffleVector(values[0], second, mask);
  }
  llvm::Value* pointer(llvm::Value* address, llvm::Type* type) const {
    return ir.CreateBitCast(address, type->getPointerTo(address->getType()->getPointerAddressSpace()));
  }
  // Without a promise from the kind, no alignment of the address is assumed.
  llvm::Value* load(llvm::Value* address, llvm::Type* type, unsigned alignment = 1) const {
    return ir.CreateAlignedLoad(type, pointer(address, type), llvm::Align(alignment), "tmp");
  }
  llvm::StoreInst* store(llvm::Value* value, unsigned alignment) const {
    return ir.CreateAlignedStore(value, pointer(values[0], value->getType()), llvm::Align(alignment));
  }
  // The cast demands a constant; x86Builtin makes sure of it for Shuffle and Align before it calls
  // build.
  uint64_t number(size_t argument) const {       // one that the instruction holds
    return llvm::cast<llvm::ConstantInt>(values[argument])->getZExtValue();
  }
  // Keeps the low bits: with 8 elements, 9 & 7 = 1. This needs a count that is a power of two.
  llvm::Value* index(size_t argument) const {    // of an element, however large the number is
    return ir.CreateAnd(values[argument], uint64_t(count(values[0]) - 1));
  }
  // Replaces one 64-bit half, 0 being the low one, and keeps the other.
  llvm::Value* half(unsigned which) const {      // of the first operand, from memory
    llvm::Type* word = ir.getInt64Ty();
    llvm::Value* halves = ir.CreateBitCast(values[0], llvm::FixedVectorType::get(word, 2));
    return ir.CreateInsertElement(halves, load(values[1], word), which);
  }
  // A funnel shift with the same value on both sides is a rotation: 0x81 turned left by 1 in 8
  // bits gives 0x03. LLVM takes the distance modulo the width.
  llvm::Value* rotate(llvm::Intrinsic::ID id) const {
    llvm::Value* value = ir.CreateZExtOrTrunc(values[0], result);
    return ir.CreateIntrinsic(id, {result}, {value, value, ir.CreateZExtOrTrunc(values[1], result)});
  }
  llvm::Value* align() const;

  llvm::IRBuilder<>& ir;
  // A view of the caller's values, which have to outlive this object.
  llvm::ArrayRef<llvm::Value*> values;
  llvm::Type* result;
};

// Null means that nothing was emitted and the caller should try another way. Stores return the
// instruction itself, whose void type tells x86Builtin that the call is done and has no value.
llvm::Value* PlainOperation::build(Plain kind) {
  using Op = llvm::Instruction;
  switch (kind) {
    case Plain::None: return nullptr;
    case Plain::Add: return arithmetic(Op::Add, Op::FAdd);
    case Plain::Sub: return arithmetic(Op::Sub, Op::FSub);
    case Plain::Mul: return arithmetic(Op::Mul, Op::FMul);
    case Plain::Div: return arithmetic(Op::SDiv, Op::FDiv);
    case Plain::And: return ir.CreateAnd(bits(values[0]), bits(values[1]));
    // The first operand is the one that is inverted.
    case Plain::AndNot: return ir.CreateAnd(ir.CreateNot(bits(values[0])), bits(values[1]));
    case Plain::Or: return ir.CreateOr(bits(values[0]), bits(values[1]));
    case Plain::Xor: return ir.CreateXor(bits(values[0]), bits(values[1]));
    // These four stop at the ends of the range instead of wrapping: signed bytes 100 + 100 give
    // 127, unsigned 5 - 10 gives 0.
    case Plain::AddSigned: return intrinsic(llvm::Intrinsic::sadd_sat);
    case Plain::SubSigned: return intrinsic(llvm::Intrinsic::ssub_sat);
    case Plain::AddUnsigned: return intrinsic(llvm::Intrinsic::uadd_sat);
    case Plain::SubUnsigned: return intrinsic(llvm::Intrinsic::usub_sat);
    case Plain::MulEven: {
      // Of four 32-bit elements, 0 and 2 are the low halves of two 64-bit ones. With the upper
      // bits masked off, the 64-bit product is exact: even 0xffffffff squared fits.
      llvm::Type* wide = llvm::FixedVectorType::get(ir.getInt64Ty(), 2);
      const auto low = [&](llvm::Value* value) { return ir.CreateAnd(ir.CreateBitCast(value, wide), 0xffffffff); };
      return ir.CreateMul(low(values[0]), low(values[1]));
    }
    // Sign extension turns a true bit into an element full of ones and a false one into 0.
    case Plain::Equal: return ir.CreateSExt(ir.CreateICmpEQ(values[0], values[1]), values[0]->getType());
    // Signed: as a byte, 0x80 is less than 1.
    case Plain::Greater: return ir.CreateSExt(ir.CreateICmpSGT(values[0], values[1]), values[0]->getType());
    // Interleaves the upper halves. Four elements give 2, 6, 3, 7, where 4 and up mean the second
    // operand.
    case Plain::HighHalves: return shuffle([](int i, int n) { return n / 2 + i / 2 + i % 2 * n; });
    // Four elements give 0, 4, 1, 5.
    case Plain::LowHalves: return shuffle([](int i, int n) { return i / 2 + i % 2 * n; });
    case Plain::FirstOfSecond: return shuffle([](int i, int n) { return i ? i : n; });
    // Four elements give 6, 7, 2, 3: the upper half of the second operand lands below that of the
    // first.
    case Plain::HighToLow: return shuffle([](int i, int n) { return i < n / 2 ? n + n / 2 + i : i; });
    // Four elements give 0, 1, 4, 5.
    case Plain::LowToHigh: return shuffle([](int i, int n) { return i < n / 2 ? i : n / 2 + i; });
    // Four elements give 1, 1, 3, 3, and 0, 0, 2, 2 for the next kind.
    case Plain::OddTwice: return shuffle([](int i, int) { return i | 1; });
    case Plain::EvenTwice: return shuffle([](int i, int) { return i & ~1; });
    case Plain::Swap: return shuffle([](int i, int n) { return n - 1 - i; });
    case Plain::Shuffle: {
      // Four elements take two bits each, two elements one bit. The lower half of the result comes
      // from the first operand, the upper from the second. With four elements 0x1B gives 3, 2,
      // then 1 + 4 = 5 and 0 + 4 = 4; with two elements 2 gives 0 and 1 + 2 = 3.
      const uint64_t selection = number(2);
      return shuffle([&](int i, int n) {
        const int from = n == 4 ? selection >> 2 * i & 3 : selection >> i & 1;
        return from + (i < n / 2 ? 0 : n);
      });
    }
    case Plain::Align: return align();
    // Expects 64-bit integers as elements, since the zero that goes in is one.
    case Plain::FirstAlone: return ir.CreateInsertElement(values[0], ir.getInt64(0), 1);
    case Plain::LoadHigh: return half(1);
    case Plain::LoadLow: return half(0);
    // The address has to be a multiple of 16; LLVM may choose an instruction that faults
    // otherwise.
    case Plain::Load: return load(values[0], result, 16);
    case Plain::LoadOne:
      // The elements behind the first become 0.
      return ir.CreateInsertElement(llvm::Constant::getNullValue(result), load(values[0], result->getScalarType()),
                                    uint64_t(0));
    case Plain::LoadTwice: return ir.CreateVectorSplat(2, load(values[0], result->getScalarType()));
    case Plain::Store: return store(values[1], 16);
    // Memory behind the first element isn't touched.
    case Plain::StoreOne: return store(ir.CreateExtractElement(values[1], uint64_t(0)), 1);
    case Plain::StorePast: {
      // Needs an address aligned to the full size of the value: 16 bytes for 128 bits.
      llvm::StoreInst* past = store(values[1], unsigned(values[1]->getType()->getPrimitiveSizeInBits() / 8));
      // LLVM marks a store that should bypass the caches with a node that holds the number 1 as
      // i32.
      llvm::Metadata* one = llvm::ConstantAsMetadata::get(ir.getInt32(1));
      past->setMetadata(llvm::LLVMContext::MD_nontemporal, llvm::MDNode::get(ir.getContext(), one));
      return past;
    }
    case Plain::Insert: {
      llvm::Type* element = values[0]->getType()->getScalarType();
      // An integer may arrive wider than the element, as C passes a short as int, and is cut to
      // fit.
      llvm::Value* value = element->isIntegerTy() ? ir.CreateZExtOrTrunc(values[1], element) : values[1];
      return ir.CreateInsertElement(values[0], value, index(2));
    }
    case Plain::Extract: {
      llvm::Value* value = ir.CreateExtractElement(values[0], index(1));
      // A 16-bit 0xffff becomes -1 here and 65535 in ExtractUnsigned.
      return value->getType()->isIntegerTy() ? ir.CreateSExtOrTrunc(value, result) : value;
    }
    case Plain::ExtractUnsigned: return ir.CreateZExt(ir.CreateExtractElement(values[0], index(1)), result);
    case Plain::Elements: {
      llvm::Value* vector = llvm::Constant::getNullValue(result);
      // The first argument becomes element 0; elements without an argument stay 0.
      for (size_t i = 0; i < values.size(); ++i) vector = ir.CreateInsertElement(vector, values[i], i);
      return vector;
    }
    case Plain::HighestBit: {
      llvm::Type* type = values[0]->getType();
      // The true flag leaves the result undefined for an operand of 0. For 8 in 32 bits there are
      // 28 leading zeros, and 28 ^ 31 = 3.
      llvm::Value* zeros = ir.CreateBinaryIntrinsic(llvm::Intrinsic::ctlz, values[0], ir.getTrue());
      return ir.CreateXor(zeros, llvm::ConstantInt::get(type, type->getIntegerBitWidth() - 1));
    }
    case Plain::RotateLeft: return rotate(llvm::Intrinsic::fshl);
    case Plain::RotateRight: return rotate(llvm::Intrinsic::fshr);
  }
  return nullptr;
}

// The bytes of both operands in a row, the second one below, moved down by so many bits.
llvm::Value* PlainOperation::align() const {
  // The limit of 2 * n keeps the mask within the two operands of the shuffle; at that distance the
  // result is already 0.
  const int n = int(values[0]->getType()->getPrimitiveSizeInBits() / 8),
            distance = int(std::min<uint64_t>(number(2) / 8, 2 * n));
  llvm::Type* bytes = llvm::FixedVectorType::get(ir.getInt8Ty(), n);
  llvm::SmallVector<int, 16> low, mask;
  llvm::Value *upper = ir.CreateBitCast(values[0], bytes), *lower = ir.CreateBitCast(values[1], bytes);
  // Nothing of the second operand is left from n bytes on, so the first takes its place and zeros
  // follow. For 160 bits with n = 16 the distance is 20 and the mask starts at 4: twelve bytes of
  // the first operand, then four zeros.
  if (distance >= n) {
    lower = upper;
    upper = llvm::Constant::getNullValue(bytes);
  }
  // For 32 bits with n = 16 the places are 4 to 19: twelve bytes of the second operand, then the
  // lowest four of the first.
  for (int i = 0; i < n; ++i) mask.push_back(i + (distance >= n ? distance - n : distance));
  return ir.CreateShuffleVector(lower, upper, mask);
}

// Splits "cmpltps" into "lt" and "ps". A name that doesn't fit gives null before anything is
// emitted, so the caller can go on to intrinsicFor.
llvm::Value* PlainOperation::compare(llvm::StringRef operation) {
  using P = llvm::CmpInst;
  // Four letters are the least, two for the predicate and two for the suffix; "cmpps" stops here.
  if (!operation.consume_front("cmp") || operation.size() < 4) return nullptr;
  const llvm::StringRef kind = operation.take_back(2);
  if (kind != "ps" && kind != "pd" && kind != "ss" && kind != "sd") return nullptr;
  // The negated forms are true wherever the plain ones are false, also when an operand is NaN: nlt
  // is therefore the unordered FCMP_UGE, not FCMP_OGE.
  const auto predicate = llvm::StringSwitch<P::Predicate>(operation.drop_back(2))
                             .Case("eq", P::FCMP_OEQ).Case("lt", P::FCMP_OLT).Case("le", P::FCMP_OLE)
                             .Case("gt", P::FCMP_OGT).Case("ge", P::FCMP_OGE).Case("unord", P::FCMP_UNO)
                             .Case("neq", P::FCMP_UNE).Case("nlt", P::FCMP_UGE).Case("nle", P::FCMP_UGT)
                             .Case("ngt", P::FCMP_ULE).Case("nge", P::FCMP_ULT).Case("ord", P::FCMP_ORD)
                             .Default(P::BAD_FCMP_PREDICATE);
  if (predicate == P::BAD_FCMP_PREDICATE) return nullptr;
  llvm::Value* first = bits(values[0]);
  llvm::Value* all = ir.CreateSExt(ir.CreateFCmp(predicate, values[0], values[1]), first->getType());
  if (kind[0] == 'p') return all;
  // The forms with ss and sd change the first element alone; the others keep the bits of the first
  // operand.
  return ir.CreateInsertElement(first, ir.CreateExtractElement(all, uint64_t(0)), uint64_t(0));
}

}  // namespace

// LLVM's function for a built-in, or null.
static llvm::Function* intrinsicFor(llvm::Module& module, llvm::StringRef name, llvm::FunctionType* type) {
  // LLVM's own list goes first: its declarations bring exact parameter types and mark the
  // arguments that must be constants.
  if (const auto id = llvm::Intrinsic::getIntrinsicForGCCBuiltin("x86", name))
    return llvm::Intrinsic::getDeclaration(&module, id);
  static const struct { const char *name, *function; } kRows[] = {
#define T2L_X86_BUILTIN(name, function) {"__builtin_ia32_" #name, "llvm.x86." #function},
#include "translator/x86_builtins.def"
  };
  // Functions from the rows are declared by name, with the type that the front end gives them.
  for (const auto& row : kRows)
    if (name == row.name) return llvm::cast<llvm::Function>(module.getOrInsertFunction(row.function, type).getCallee());
  return nullptr;
}

// An empty result says that the name lacks the prefix and isn't meant for this method. A null
// value in the result says that the call was translated but yields nothing.
T2lExprTranslator::BuiltinResult T2lExprTranslator::x86Builtin(const il_routine* routine,
                                                               const il_expr_node* arguments) {
  llvm::IRBuilder<>& ir = builder.irBuilder;
  const llvm::StringRef name = routine->name;
  if (!name.startswith("__builtin_ia32_")) return {};
  const llvm::StringRef operation = name.substr(15);
  const il_type* returnType = skip_typerefs(routine->type)->return_type;
  llvm::SmallVector<llvm::Value*, 8> values;
  // Evaluated once and in order before a way is chosen, so side effects of the arguments don't
  // depend on which way that is.
  for (const il_expr_node* a = arguments; a; a = a->next) values.push_back(rvalueOf(a));

  // Control register of the floating-point unit: through memory.
  if (operation == "stmxcsr" || operation == "ldmxcsr") {
    // Both instructions take an address, hence the slot: ldmxcsr needs its value stored before the
    // call, and stmxcsr has it loaded afterwards.
    const bool reads = operation == "stmxcsr";
    llvm::AllocaInst* slot = function.createAlloca(ir.getInt32Ty(), 4, "tmp");
    if (!reads) ir.CreateStore(values[0], slot);
    const auto id = reads ? llvm::Intrinsic::x86_sse_stmxcsr : llvm::Intrinsic::x86_sse_ldmxcsr;
    llvm::Function* access = llvm::Intrinsic::getDeclaration(&translator.module, id);
    llvm::CallInst* call = ir.CreateCall(access, {builder.bytePointer(slot, 0)});
    return reads ? static_cast<llvm::Value*>(ir.CreateLoad(ir.getInt32Ty(), slot, "stmxcsr")) : call;
  }
  // One half of a vector.
  if (operation == "storehps" || operation == "storelps") {
    // Seen as two 64-bit integers, element 1 is the upper half. The store below promises an
    // alignment of 4, that of a float, though it writes 8 bytes.
    llvm::Value* halves = ir.CreateBitCast(values[1], llvm::FixedVectorType::get(ir.getInt64Ty(), 2), "cast");
    llvm::Value* half = ir.CreateExtractElement(halves, operation == "storehps" ? 1 : 0, "extract");
    return ir.CreateAlignedStore(half, builder.pointerTo(ir.getInt64Ty(), values[0]), llvm::Align(4));
  }
  if (operation == "loadups256" || operation == "loadupd256" || operation == "loaddqu256")
    return builder.loadScalar(values[0], translator.typeConverter.getLLVMType(returnType), 1, false);

  if (operation == "rdtscp") {         // the processor's number goes to memory
    // The pair holds the counter at 0 and the processor's number at 1.
    llvm::Value* both = ir.CreateCall(llvm::Intrinsic::getDeclaration(&translator.module, llvm::Intrinsic::x86_rdtscp));
    ir.CreateAlignedStore(ir.CreateExtractValue(both, 1), builder.pointerTo(ir.getInt32Ty(), values[0]), llvm::Align(4));
    return ir.CreateExtractValue(both, 0);
  }
  const auto refuse = [&] { translator.refuse(msg_not_on_this_device, routine->name); };
  // Pointers and integers come first because a bit cast can't change an address space or an
  // integer's width. For the rest sizes have to agree: four floats may become two 64-bit integers,
  // but not one.
  const auto sameBits = [&](llvm::Value* value, llvm::Type* type) -> llvm::Value* {
    if (value->getType() == type) return value;
    if (value->getType()->isPointerTy() && type->isPointerTy()) return builder.castPointer(value, type);
    if (value->getType()->isIntegerTy() && type->isIntegerTy()) return builder.createIntCast(value, type, false);
    if (!llvm::CastInst::castIsValid(llvm::Instruction::BitCast, value, type))
      refuse();
    return ir.CreateBitCast(value, type, "conv");
  };
  const auto requireNumber = [&](llvm::Value* value) {   // instructions hold it
    if (!llvm::isa<llvm::ConstantInt>(value)) translator.refuse(msg_expr_not_constant);
  };
  llvm::Type* wanted = translator.typeConverter.getLLVMType(returnType);
  const Plain kind = plainKind(operation);
  // Has to come before build, whose number() casts these arguments to constants.
  if (kind == Plain::Shuffle || kind == Plain::Align) requireNumber(values[2]);
  PlainOperation plain(ir, values, wanted);
  llvm::Value* computed = plain.build(kind);
  if (!computed) computed = plain.compare(operation);
  if (computed) return computed->getType()->isVoidTy() ? static_cast<llvm::Value*>(nullptr) : sameBits(computed, wanted);

  llvm::Function* intrinsic =
      intrinsicFor(translator.module, name, translator.typeConverter.functionType(routine->type));
  if (!intrinsic) refuse();
  llvm::FunctionType* type = intrinsic->getFunctionType();
  // Checked ahead of the loop, which asks for a parameter type for each value.
  if (type->getNumParams() != values.size()) refuse();
  // The functions that LLVM rewrites don't say which argument is such a number: the last one, where it's an integer.
  const bool isRewritten = intrinsic->getIntrinsicID() == llvm::Intrinsic::not_intrinsic && !operation.startswith("cvt");
  for (unsigned i = 0; i < values.size(); ++i) {
    const bool isLast = i + 1 == values.size();
    // Tested before the casts below. Functions whose names start with "cvt" are exempt from the
    // rule about the last integer, so that one may be computed at run time.
    if (intrinsic->hasParamAttribute(i, llvm::Attribute::ImmArg) ||
        (isRewritten && isLast && values[i]->getType()->isIntegerTy()))
      requireNumber(values[i]);
    values[i] = sameBits(values[i], type->getParamType(i));
  }
  llvm::CallInst* result = ir.CreateCall(intrinsic, values);
  // Tells LLVM that no exception leaves the call, so it needs no path for unwinding.
  result->addFnAttr(llvm::Attribute::NoUnwind);
  if (type->getReturnType()->isVoidTy()) return static_cast<llvm::Value*>(nullptr);
  return sameBits(result, wanted);
}
