/*
 * Rewrites operations of LLVM's selection DAG that the target can't do in one step into ones that
 * it can. The constructor fills LLVM's tables: which types have registers, and what becomes of an
 * operation on a type. While LLVM legalises a function, it hands custom nodes to LowerOperation,
 * which picks a helper by opcode, and those with results of types without registers to
 * ReplaceNodeResults. A helper that returns its own node keeps it for instruction selection, an
 * empty value leaves the work to LLVM, and another value takes the node's place and is legalised
 * in turn.
 */
#include "il_backend/selection/lowering.h"

#include <llvm/Support/KnownBits.h>

#include "il_backend/function_info.h"
#include "il_backend/target/intrinsic_info.h"
#include "il_backend/target/subtarget.h"

using namespace llvm;

namespace {

const MVT kInts[] = {MVT::i32, MVT::v2i32, MVT::v4i32};
const MVT kFloats[] = {MVT::f32, MVT::v2f32, MVT::v4f32};
// These types get a register class in the constructor, which is what makes a type legal for LLVM.
// Vectors of bytes and shorts aren't among them, so bitcasts and memory accesses have to rewrite
// those.
const MVT kAll[] = {MVT::i32,   MVT::f32,   MVT::i64,   MVT::f64,   MVT::v2i32,
                    MVT::v2f32, MVT::v4i32, MVT::v4f32, MVT::v2i64, MVT::v2f64};
const MVT kVectors[] = {MVT::v2i32, MVT::v2f32, MVT::v4i32, MVT::v4f32, MVT::v2i64, MVT::v2f64};

// The intrinsic's number has to be the first operand, ahead of the sources. Without a chain the
// node has no order among memory accesses, so LLVM may merge equal calls or drop unused ones.
SDValue callIntrinsic(SelectionDAG& dag, const SDLoc& at, EVT type, const char* name, ArrayRef<SDValue> sources) {
  SmallVector<SDValue, 4> operands = {dag.getTargetConstant(ZORILIntrinsicInfo::idOf(name), at, MVT::i32)};
  operands.append(sources.begin(), sources.end());
  return dag.getNode(ISD::INTRINSIC_WO_CHAIN, at, type, operands);
}

// Takes 0 for the lower word and 1 for the upper one: of 0x0000000500000007, 7 and 5.
SDValue half(SelectionDAG& dag, const SDLoc& at, SDValue value, unsigned which) {
  return dag.getNode(ISD::EXTRACT_ELEMENT, at, MVT::i32, value, dag.getIntPtrConstant(which, at));
}
SDValue pair(SelectionDAG& dag, const SDLoc& at, SDValue low, SDValue high) {
  return dag.getNode(ISD::BUILD_PAIR, at, MVT::i64, low, high);
}

// The quotient is a product with the divisor's reciprocal, which has no place for those of huge numbers.
SDValue lowerDivision(SDValue op, SelectionDAG& dag) {
  const SDLoc at(op);
  const EVT type = op.getValueType();
  const SDValue dividend = op.getOperand(0), divisor = op.getOperand(1);
  if (dag.getTarget().Options.UnsafeFPMath) return callIntrinsic(dag, at, type, "div", {dividend, divisor});
  const EVT truth =
      dag.getTargetLoweringInfo().getSetCCResultType(dag.getDataLayout(), *dag.getContext(), type);
  // Written as 2^96 < |divisor|, since the constructor has greater-than expanded for floats. The
  // absolute value lets negative divisors go the same way.
  const SDValue isHuge = dag.getSetCC(at, truth, dag.getConstantFP(0x1p96, at, type),
                                      dag.getNode(ISD::FABS, at, type, divisor), ISD::SETLT);
  // A divisor of 2^127 has the reciprocal 2^-127, below the smallest normal float, 2^-126. Times
  // 2^-32 it becomes 2^95, whose reciprocal 2^-95 is normal. Other divisors are multiplied by 1,
  // and vectors choose lane by lane.
  const SDValue scale =
      dag.getSelect(at, type, isHuge, dag.getConstantFP(0x1p-32, at, type), dag.getConstantFP(1, at, type));
  const SDValue quotient =
      callIntrinsic(dag, at, type, "div", {dividend, dag.getNode(ISD::FMUL, at, type, divisor, scale)});
  // a / (b * s) * s is a / b again, so the same factor has to be used twice. As a power of two it
  // leaves the digits of a huge divisor as they are.
  return dag.getNode(ISD::FMUL, at, type, quotient, scale);
}

// Numbers of 16 bits divide as floats. With half a unit more, a quotient without a rest can't end just below itself,
// and all others stay further from the next number than floats err.
SDValue lowerShortDivision(SDValue op, SelectionDAG& dag) {
  const SDLoc at(op);
  const EVT type = op.getValueType();
  const SDValue a = op.getOperand(0), b = op.getOperand(1);
  const bool isRest = op.getOpcode() == ISD::SREM || op.getOpcode() == ISD::UREM;
  const bool isSigned = op.getOpcode() == ISD::SREM || op.getOpcode() == ISD::SDIV;
  // More than 16 equal bits at the top of 32 leave a signed number between -32768 and 32767; 16
  // leading zeros leave an unsigned one of at most 65535.
  const auto isShort = [&](SDValue x) {
    return isSigned ? dag.ComputeNumSignBits(x) > 16 : dag.computeKnownBits(x).countMinLeadingZeros() >= 16;
  };
  // One operand that may be wider is enough to keep the node as it is, since the 24 digits of a
  // float don't hold every 32-bit number.
  if (!isShort(a) || !isShort(b)) return op;
  const EVT floats = type.isVector() ? type.changeVectorElementType(MVT::f32) : EVT(MVT::f32);
  const auto toFloat = [&](SDValue x) {
    return dag.getNode(isSigned ? ISD::SINT_TO_FP : ISD::UINT_TO_FP, at, floats, x);
  };
  // The bits of 0.5f, kept as an integer so that a sign can be put in with OR. From here on the
  // name hides the function half.
  SDValue half = dag.getConstant(0x3F000000, at, type);
  // The conversion back cuts towards zero, so the half needs the dividend's sign: -6 / 3 is
  // computed as -6.5 / 3 = -2.17 and cut to -2, where +0.5 would give -5.5 / 3 = -1.83 and so -1.
  if (isSigned)  // away from zero
    half =
        dag.getNode(ISD::OR, at, type, dag.getNode(ISD::AND, at, type, a, dag.getConstant(0x80000000, at, type)), half);
  // The sum is exact, since 65535.5 needs 17 of a float's 24 binary digits. 5 / 3 becomes 5.5 / 3
  // = 1.83, still cut to 1: the greatest rest is b - 1, which leaves half a unit to the next
  // multiple of b.
  const SDValue dividend = dag.getNode(ISD::FADD, at, floats, toFloat(a), dag.getBitcast(floats, half));
  const SDValue quotient = dag.getNode(isSigned ? ISD::FP_TO_SINT : ISD::FP_TO_UINT, at, type,
                                       callIntrinsic(dag, at, floats, "div", {dividend, toFloat(b)}));
  if (!isRest) return quotient;
  // The rest is a - quotient * b, for -7 and 2: -7 - (-3 * 2) = -1, with the dividend's sign.
  // Quotient and divisor fit in 17 bits even for -32768 / -1, so 24 are enough for them.
  const SDValue product = callIntrinsic(dag, at, type, isSigned ? "mul24.i32" : "mul24.u32", {quotient, b});
  return dag.getNode(ISD::SUB, at, type, a, product);
}

// The upper half of a product of 64 bits, from products of 32 bits:
//     a.high * b.high + ((a.high * b.low + a.low * b.high + (a.low * b.low >> 32)) >> 32)
SDValue lowerHighProduct(SDValue op, SelectionDAG& dag) {
  const SDLoc at(op);
  const auto node = [&](unsigned opcode, SDValue x, SDValue y) { return dag.getNode(opcode, at, MVT::i64, x, y); };
  const SDValue a = op.getOperand(0), b = op.getOperand(1);
  const SDValue a0 = half(dag, at, a, 0), a1 = half(dag, at, a, 1), b0 = half(dag, at, b, 0), b1 = half(dag, at, b, 1);
  // The full 64 bits of a product of two words: MUL gives the lower word, MULHU the upper one.
  const auto product = [&](SDValue x, SDValue y) {
    return pair(dag, at, dag.getNode(ISD::MUL, at, MVT::i32, x, y), dag.getNode(ISD::MULHU, at, MVT::i32, x, y));
  };
  const SDValue zero = dag.getConstant(0, at, MVT::i32);
  // upper is a shift right by 32 and lower a mask of the lower 32 bits, both done by choosing
  // halves instead of by 64-bit operations.
  const auto upper = [&](SDValue x) { return pair(dag, at, half(dag, at, x, 1), zero); };
  const auto lower = [&](SDValue x) { return pair(dag, at, half(dag, at, x, 0), zero); };
  // The greatest product of two words is (2^32 - 1)^2. Another 2^32 - 1 makes it 2^64 - 2^32,
  // which still fits.
  const SDValue middle = node(ISD::ADD, product(a1, b0), upper(product(a0, b0)));   // no carry
  // Adding the whole of middle could overflow, so its lower word goes in here and its upper word
  // straight into the result.
  const SDValue other = node(ISD::ADD, product(a0, b1), lower(middle));
  // For a = b = 2^64 - 1, middle is 0xFFFFFFFEFFFFFFFF and other 0xFFFFFFFF00000000. The three
  // terms add up to 0xFFFFFFFFFFFFFFFE, the upper half of 2^128 - 2^65 + 1.
  SDValue high = node(ISD::ADD, node(ISD::ADD, product(a1, b1), upper(middle)), upper(other));
  if (op.getOpcode() == ISD::MULHU) return high;
  // Read as unsigned, a negative a is too great by 2^64, which makes the upper half too great by
  // b, and the other way round. The shift by 63 gives all ones for a negative number, so AND picks
  // what to subtract. For -1 * 2 the unsigned upper half is 1, and 1 - 2 = -1 is the upper half of
  // -2.
  const SDValue shift = dag.getConstant(63, at, MVT::i32);
  high = node(ISD::SUB, high, node(ISD::AND, node(ISD::SRA, a, shift), b));
  return node(ISD::SUB, high, node(ISD::AND, node(ISD::SRA, b, shift), a));
}

// A long has more digits than a double. So that the second rounding, to a float, sees what the first one would drop,
// the digits that don't fit leave a mark in the last one that does.
SDValue lowerLongToFloat(SDValue op, SelectionDAG& dag) {
  // A double as the result is rounded once, so it needs no mark.
  if (op.getValueType() != MVT::f32) return op;
  const SDLoc at(op);
  const bool isSigned = op.getOpcode() == ISD::SINT_TO_FP;
  const SDValue x = op.getOperand(0);
  const auto constant = [&](uint64_t value) { return dag.getConstant(value, at, MVT::i64); };
  const auto node = [&](unsigned opcode, SDValue a, SDValue b) { return dag.getNode(opcode, at, MVT::i64, a, b); };
  // x & 2047 is the 11 digits beyond a double's 53. Adding 2047 carries into bit 11 if one of them
  // is set: 0 + 2047 stays below 2048, 1 + 2047 reaches it. OR puts that mark into x, and the
  // outer AND clears the 11 digits. 2^60 + 2^36 + 1 becomes 2^60 + 2^36 + 2048, so the float is
  // rounded up; without the mark the double would drop the 1 and leave a tie that goes down to
  // 2^60.
  const SDValue marked = node(ISD::AND, node(ISD::OR, x, node(ISD::ADD, node(ISD::AND, x, constant(2047)), constant(2047))),
                              constant(~uint64_t(2047)));
  // Numbers that fit a double exactly must not be marked: 1 would become 2048. For signed ones,
  // adding 2^53 moves the range from -2^53 to 2^53 - 1 up to 0 to 2^54 - 1, so that one unsigned
  // comparison finds what lies outside.
  const SDValue isLong = dag.getSetCC(at, MVT::i32, node(ISD::ADD, x, constant(isSigned ? uint64_t(1) << 53 : 0)),
                                      constant(uint64_t(1) << (isSigned ? 54 : 53)), ISD::SETUGE);
  const SDValue rounded = dag.getSelect(at, MVT::i64, isLong, marked, x);
  // The 0 tells LLVM that this rounding may change the value.
  return dag.getNode(ISD::FP_ROUND, at, MVT::f32, dag.getNode(op.getOpcode(), at, MVT::f64, rounded),
                     dag.getIntPtrConstant(0, at));
}

SDValue lowerExtension(SDValue op, SelectionDAG& dag) {
  const SDLoc at(op);
  const SDValue low = op.getOperand(0);
  if (low.getValueType() != MVT::i32) return SDValue();
  // The upper word is copies of the sign bit, zero, or left open: 0xFFFFFFFE, which is -2, gets
  // 0xFFFFFFFF if it's signed.
  const SDValue high = op.getOpcode() == ISD::SIGN_EXTEND
                           ? dag.getNode(ISD::SRA, at, MVT::i32, low, dag.getConstant(31, at, MVT::i32))
                       : op.getOpcode() == ISD::ZERO_EXTEND ? dag.getConstant(0, at, MVT::i32)
                                                            : dag.getUNDEF(MVT::i32);
  return pair(dag, at, low, high);
}

SDValue lowerExtensionInPlace(SDValue op, SelectionDAG& dag) {
  // LLVM looks up this operation's action by the narrow type, so results of 32 bits get here too
  // and stay as they are.
  if (op.getValueType() != MVT::i64) return op;
  const SDLoc at(op);
  // The operand's upper word isn't read, as the sign of the lower one replaces it. From i32 the
  // lower word is right already; from i8, 0x80 first becomes 0xFFFFFF80 and then gets 0xFFFFFFFF
  // above it.
  SDValue low = half(dag, at, op.getOperand(0), 0);
  if (cast<VTSDNode>(op.getOperand(1))->getVT() != MVT::i32)
    low = dag.getNode(ISD::SIGN_EXTEND_INREG, at, MVT::i32, low, op.getOperand(1));
  return pair(dag, at, low, dag.getNode(ISD::SRA, at, MVT::i32, low, dag.getConstant(31, at, MVT::i32)));
}

// Counts of 64 bits from those of the halves.
SDValue lowerBitCount(SDValue op, SelectionDAG& dag) {
  const SDLoc at(op);
  const unsigned opcode = op.getOpcode();
  const SDValue low = half(dag, at, op.getOperand(0), 0), high = half(dag, at, op.getOperand(0), 1);
  const auto count = [&](SDValue x) { return dag.getNode(opcode, at, MVT::i32, x); };
  SDValue sum;
  if (opcode == ISD::CTPOP) {
    sum = dag.getNode(ISD::ADD, at, MVT::i32, count(low), count(high));
  } else {
    // Leading zeros start in the upper word, trailing ones in the lower. The second word counts if
    // the first is zero: 1 has 32 + 31 = 63 leading zeros. Both operations give 32 for a word of
    // zero, so 0 gives 64.
    const auto [first, second] = opcode == ISD::CTLZ ? std::make_pair(high, low) : std::make_pair(low, high);
    const SDValue zero = dag.getConstant(0, at, MVT::i32), bits = dag.getConstant(32, at, MVT::i32);
    sum = dag.getSelect(at, MVT::i32, dag.getSetCC(at, MVT::i32, first, zero, ISD::SETEQ),
                        dag.getNode(ISD::ADD, at, MVT::i32, count(second), bits), count(first));
  }
  return pair(dag, at, sum, dag.getConstant(0, at, MVT::i32));
}

// An index that is only known at run time is compared with each lane's.
SDValue lowerElement(SDValue op, SelectionDAG& dag) {
  const bool isInsertion = op.getOpcode() == ISD::INSERT_VECTOR_ELT;
  // An insertion has the new value ahead of the index.
  const SDValue vector = op.getOperand(0), index = op.getOperand(isInsertion ? 2 : 1);
  // This also ends the work: the nodes made below have constant indexes and stay as they are when
  // they come back here.
  if (isa<ConstantSDNode>(index)) return op;
  const SDLoc at(op);
  const EVT type = op.getValueType();
  SDValue result;
  // Lane 0 is the start and has no comparison, so an index outside of the vector ends up with its
  // result. With index 2 of four lanes, the choice changes to lane 2 in the third pass and then
  // stays.
  for (unsigned lane = 0; lane < vector.getValueType().getVectorNumElements(); ++lane) {
    const SDValue number = dag.getConstant(lane, at, MVT::i32);
    const SDValue candidate = isInsertion ? dag.getNode(op.getOpcode(), at, type, vector, op.getOperand(1), number)
                                          : dag.getNode(op.getOpcode(), at, type, vector, number);
    if (!lane) {
      result = candidate;
      continue;
    }
    const SDValue isLane =
        dag.getSetCC(at, MVT::i32, index, dag.getConstant(lane, at, index.getValueType()), ISD::SETEQ);
    result = dag.getSelect(at, type, isLane, candidate, result);
  }
  return result;
}

// Of 64-bit integers, lane by lane. Where LLVM finds out later that one is always true, it takes 1 for that, not -1: so
// it's found out here.
SDValue lowerLongComparison(SDValue op, SelectionDAG& dag) {
  const SDLoc at(op);
  const ISD::CondCode code = cast<CondCodeSDNode>(op.getOperand(2))->get();
  // None where the known bits don't settle the comparison, or for a condition that isn't listed;
  // it's then left to run time. If a is known to be positive and b to be negative, a < b is
  // settled as false.
  const auto known = [&](SDValue a, SDValue b) -> Optional<bool> {
    const KnownBits x = dag.computeKnownBits(a), y = dag.computeKnownBits(b);
    switch (code) {
      case ISD::SETEQ: return KnownBits::eq(x, y);
      case ISD::SETNE: return KnownBits::ne(x, y);
      case ISD::SETULT: return KnownBits::ult(x, y);
      case ISD::SETULE: return KnownBits::ule(x, y);
      case ISD::SETUGT: return KnownBits::ugt(x, y);
      case ISD::SETUGE: return KnownBits::uge(x, y);
      case ISD::SETLT: return KnownBits::slt(x, y);
      case ISD::SETLE: return KnownBits::sle(x, y);
      case ISD::SETGT: return KnownBits::sgt(x, y);
      case ISD::SETGE: return KnownBits::sge(x, y);
      default: return None;
    }
  };
  SmallVector<SDValue, 2> lanes;
  for (unsigned i = 0; i < op.getValueType().getVectorNumElements(); ++i) {
    const auto lane = [&](SDValue vector) {
      return dag.getNode(ISD::EXTRACT_VECTOR_ELT, at, MVT::i64, vector, dag.getConstant(i, at, MVT::i32));
    };
    const SDValue a = lane(op.getOperand(0)), b = lane(op.getOperand(1));
    const Optional<bool> result = known(a, b);
    // A settled lane becomes -1 or 0, to match what setBooleanVectorContents declares and what a
    // comparison at run time gives.
    lanes.push_back(result ? dag.getConstant(-int64_t(*result), at, MVT::i32) : dag.getSetCC(at, MVT::i32, a, b, code));
  }
  return dag.getBuildVector(op.getValueType(), at, lanes);
}

SDValue lowerSubvectorInsertion(SDValue op, SelectionDAG& dag) {
  const SDLoc at(op);
  SDValue result = op.getOperand(0);
  const SDValue part = op.getOperand(1);
  const EVT element = op.getValueType().getVectorElementType();
  // Operand 2 is the constant first lane: a v2i32 put into a v4i32 at 2 fills lanes 2 and 3, while
  // lanes 0 and 1 stay those of operand 0. The indexes are constant, so lowerElement leaves these
  // nodes alone.
  for (unsigned i = 0; i < part.getValueType().getVectorNumElements(); ++i)
    result = dag.getNode(ISD::INSERT_VECTOR_ELT, at, op.getValueType(), result,
                         dag.getNode(ISD::EXTRACT_VECTOR_ELT, at, element, part, dag.getConstant(i, at, MVT::i32)),
                         dag.getConstant(op.getConstantOperandVal(2) + i, at, MVT::i32));
  return result;
}

}  // namespace

// The order matters: register classes first, then the properties that LLVM derives from them, then
// the actions, where several entries are exceptions to wider ones set before.
ZORILTargetLowering::ZORILTargetLowering(const TargetMachine& machine, const ZORILSubtarget& subtarget)
    : TargetLowering(machine), subtarget(subtarget) {
  for (const MVT type : kAll) {
    const unsigned bits = type.getSizeInBits();
    // The size alone decides, so integers, floats and vectors of one size share a class: i64, f64,
    // v2i32 and v2f32 live in GPR_64.
    addRegisterClass(type, bits == 32   ? &ZORIL::GPR_32RegClass
                           : bits == 64 ? &ZORIL::GPR_64RegClass
                                        : &ZORIL::GPRV4I32RegClass);
  }
  // Needs the register classes from above: from them it works out which types are legal and how
  // the others are promoted or split.
  computeRegisterProperties(subtarget.getRegisterInfo());

  // True is all ones, in scalars as in vectors. LLVM relies on this when it uses comparisons as
  // masks, and lowerLongComparison builds its constants to match.
  setBooleanContents(ZeroOrNegativeOneBooleanContent);
  setBooleanVectorContents(ZeroOrNegativeOneBooleanContent);
  setSchedulingPreference(Sched::RegPressure);
  setStackPointerRegisterToSaveRestore(ZORIL::SP);
  // Keeps LLVM from turning a condition such as a && b into two branches.
  setJumpIsExpensive(true);
  // Without a name there is no function to call, so LLVM writes the test for overflow out in
  // place.
  for (const RTLIB::Libcall product : {RTLIB::MULO_I32, RTLIB::MULO_I64, RTLIB::MULO_I128}) setLibcallName(product, nullptr);
  // Up to this many stores, LLVM writes the operation out as single accesses instead of calling a
  // library function.
  MaxStoresPerMemset = MaxStoresPerMemcpy = MaxStoresPerMemmove = 4096;
  MaxStoresPerMemsetOptSize = MaxStoresPerMemcpyOptSize = MaxStoresPerMemmoveOptSize = 4096;

  // The last write for an operation and a type wins: SHL_PARTS is first expanded for kAll and then
  // made custom for i64. A custom entry needs a case in LowerOperation, or else LLVM expands it
  // after all. The type is the one that LLVM looks up: for SETCC and conversions from integers the
  // operand's, for conversions to integers the result's.
  const auto set = [&](LegalizeAction action, ArrayRef<unsigned> operations, ArrayRef<MVT> types) {
    for (const unsigned operation : operations)
      for (const MVT type : types) setOperationAction(operation, type, action);
  };

  // Nowhere.
  set(Expand,
      {ISD::SELECT_CC,    ISD::BR_CC,        ISD::BR_JT,      ISD::BRIND,     ISD::SMUL_LOHI, ISD::UMUL_LOHI,
       ISD::SDIVREM,      ISD::UDIVREM,      ISD::ROTL,       ISD::BSWAP,     ISD::SHL_PARTS, ISD::SRA_PARTS,
       ISD::SRL_PARTS,    ISD::ADDC,         ISD::ADDE,       ISD::SUBC,      ISD::SUBE,      ISD::FCOPYSIGN,
       ISD::FSIN,         ISD::FCOS,         ISD::FSINCOS,    ISD::FPOW,      ISD::FPOWI,     ISD::FLOG,
       ISD::FLOG2,        ISD::FLOG10,       ISD::FEXP,       ISD::FEXP2,     ISD::VECTOR_SHUFFLE,
       ISD::VAARG,        ISD::VACOPY,       ISD::VAEND,      ISD::VASTART,   ISD::STACKSAVE, ISD::STACKRESTORE},
      kAll);
  set(Expand, {ISD::BR_CC, ISD::BR_JT, ISD::BRIND, ISD::VAARG, ISD::VACOPY, ISD::VAEND, ISD::VASTART, ISD::STACKSAVE,
               ISD::STACKRESTORE},
      {MVT::Other});
  set(Legal, {ISD::TRAP, ISD::DEBUGTRAP}, {MVT::Other});
  set(Custom, {ISD::ADDRSPACECAST}, {MVT::i32, MVT::i64});

  // Integers of 32 bits.
  set(Legal,
      {ISD::SMIN, ISD::SMAX, ISD::UMIN, ISD::UMAX, ISD::FSHR, ISD::CTLZ_ZERO_UNDEF, ISD::CTTZ_ZERO_UNDEF,
       ISD::BITREVERSE},
      kInts);
  set(Expand, {ISD::CTLZ, ISD::CTTZ}, kInts);
  set(Custom, {ISD::SDIV, ISD::UDIV, ISD::SREM, ISD::UREM}, kInts);

  // Integers of 64 bits.
  set(Legal, {ISD::SMIN, ISD::SMAX, ISD::UMIN, ISD::UMAX}, {MVT::i64});
  set(Custom, {ISD::MULHU, ISD::MULHS, ISD::CTLZ, ISD::CTTZ, ISD::CTPOP, ISD::SINT_TO_FP, ISD::UINT_TO_FP,
               ISD::FP_TO_SINT, ISD::FP_TO_UINT, ISD::SIGN_EXTEND, ISD::ZERO_EXTEND, ISD::ANY_EXTEND},
      {MVT::i64});
  set(Expand, {ISD::ROTR}, {MVT::i64});
  set(Custom, {ISD::SHL_PARTS, ISD::SRA_PARTS, ISD::SRL_PARTS}, {MVT::i64});   // shifts of wider integers
  set(Custom, {ISD::SIGN_EXTEND_INREG}, {MVT::i1, MVT::i8, MVT::i16, MVT::i32});
  set(Expand,
      {ISD::ADD, ISD::SUB, ISD::MUL, ISD::MULHU, ISD::MULHS, ISD::SDIV, ISD::UDIV, ISD::SREM, ISD::UREM, ISD::SHL, ISD::SRA, ISD::SRL,
       ISD::ROTR, ISD::CTLZ, ISD::CTTZ, ISD::CTPOP, ISD::VSELECT, ISD::SIGN_EXTEND, ISD::ZERO_EXTEND,
       ISD::ANY_EXTEND, ISD::SINT_TO_FP, ISD::UINT_TO_FP, ISD::FP_TO_SINT, ISD::FP_TO_UINT},
      {MVT::v2i64});
  set(Expand, {ISD::TRUNCATE}, {MVT::v2i32, MVT::v4i32});

  // Floats.
  set(Legal,
      {ISD::FCEIL, ISD::FFLOOR, ISD::FTRUNC, ISD::FNEARBYINT, ISD::FRINT, ISD::FROUNDEVEN, ISD::FMINNUM, ISD::FMAXNUM},
      {MVT::f32, MVT::v2f32, MVT::v4f32, MVT::f64});
  set(Legal, {ISD::ConstantFP}, {MVT::f32, MVT::f64});
  set(Legal, {ISD::FMAD}, kFloats);
  set(Custom, {ISD::FDIV}, kFloats);
  set(Expand, {ISD::FNEG}, {MVT::f64});
  set(Expand, {ISD::FREM}, {MVT::f64});
  set(Expand,
      {ISD::FADD, ISD::FSUB, ISD::FMUL, ISD::FDIV, ISD::FREM, ISD::FNEG, ISD::FABS, ISD::FMA, ISD::FSQRT, ISD::VSELECT, ISD::FP_EXTEND,
       ISD::FP_ROUND, ISD::SINT_TO_FP, ISD::UINT_TO_FP, ISD::FCEIL, ISD::FFLOOR, ISD::FTRUNC, ISD::FNEARBYINT, ISD::FRINT,
       ISD::FROUNDEVEN, ISD::FMINNUM, ISD::FMAXNUM},
      {MVT::v2f64});
  set(Expand, {ISD::FP_ROUND}, {MVT::v2f32, MVT::v4f32});
  set(Custom, {ISD::SINT_TO_FP, ISD::UINT_TO_FP, ISD::FP_TO_SINT, ISD::FP_TO_UINT}, {MVT::v2i32});
  set(Custom, {ISD::SETCC}, {MVT::v2i64, MVT::v2f64});
  set(Legal, {ISD::FP16_TO_FP}, {MVT::f32});
  set(Legal, {ISD::FP_TO_FP16}, {MVT::i32});
  set(Expand, {ISD::FP16_TO_FP}, {MVT::f64});

  using CC = ISD::CondCode;
  // LLVM replaces an expanded condition by others, such as a > b by b < a. Integers keep equality,
  // less-than and greater-or-equal, signed and unsigned, so one of these must remain for each that
  // is expanded.
  for (const MVT type : kAll) {
    if (type.isFloatingPoint())
      for (const CC code : {CC::SETOGT, CC::SETOLE, CC::SETONE, CC::SETO, CC::SETUO, CC::SETUEQ, CC::SETUGT, CC::SETUGE,
                            CC::SETULT, CC::SETULE, CC::SETGT, CC::SETLE})
        setCondCodeAction(code, type, Expand);
    else
      for (const CC code : {CC::SETGT, CC::SETLE, CC::SETUGT, CC::SETULE}) setCondCodeAction(code, type, Expand);
  }

  // Lanes.
  set(Custom, {ISD::INSERT_VECTOR_ELT, ISD::EXTRACT_VECTOR_ELT, ISD::INSERT_SUBVECTOR}, kVectors);
  set(Legal, {ISD::CONCAT_VECTORS}, {MVT::v4i32, MVT::v4f32});   // LLVM would join by way of parts, for ever

  // Memory holds bytes, shorts and words; a float is loaded like an integer.
  set(Custom, {ISD::LOAD, ISD::STORE}, kAll);
  const auto setNarrowAccess = [&](auto memoryTypes) {
    for (const MVT memory : memoryTypes)
      for (const MVT value : kAll) {
        // Skips pairs that make no extending load: a vector with a scalar, or lanes in memory that
        // are at least as wide as those in the register.
        if (value.isVector() != memory.isVector() || memory.getScalarSizeInBits() >= value.getScalarSizeInBits()) continue;
        // Bytes and shorts for an i32 go to lowerMemoryAccess. An i1 is loaded by way of a wider
        // type, and LLVM takes the rest apart.
        const bool isKnown = value == MVT::i32 && (memory == MVT::i8 || memory == MVT::i16);
        for (const unsigned kind : {ISD::EXTLOAD, ISD::SEXTLOAD, ISD::ZEXTLOAD})
          setLoadExtAction(kind, value, memory, isKnown ? Custom : memory == MVT::i1 ? Promote : Expand);
        setTruncStoreAction(value, memory, isKnown ? Custom : Expand);
      }
  };
  setNarrowAccess(MVT::integer_valuetypes());
  setNarrowAccess(MVT::fp_valuetypes());
  setNarrowAccess(MVT::integer_fixedlen_vector_valuetypes());
  setNarrowAccess(MVT::fp_fixedlen_vector_valuetypes());
  // Has to follow setNarrowAccess, which sets these to Expand. Truncating stores of i64 stay
  // expanded.
  for (const unsigned kind : {ISD::EXTLOAD, ISD::SEXTLOAD, ISD::ZEXTLOAD})
    for (const MVT memory : {MVT::i8, MVT::i16, MVT::i32}) setLoadExtAction(kind, MVT::i64, memory, Custom);
  const std::pair<MVT, MVT> packed[] = {  // of bytes and shorts, with their lanes in registers
      {MVT::v2i8, MVT::v2i32}, {MVT::v4i8, MVT::v4i32}, {MVT::v2i16, MVT::v2i32}, {MVT::v4i16, MVT::v4i32}};
  // Replaces what setNarrowAccess has set for these pairs, so it must come later, too.
  for (const auto& [memory, value] : packed) {
    for (const unsigned kind : {ISD::EXTLOAD, ISD::SEXTLOAD, ISD::ZEXTLOAD})
      setLoadExtAction(kind, value, memory, Custom);
    setTruncStoreAction(value, memory, Custom);
  }
  set(Custom, {ISD::BITCAST, ISD::ANY_EXTEND_VECTOR_INREG},
      {MVT::v2i8, MVT::v4i8, MVT::v8i8, MVT::v16i8, MVT::v2i16, MVT::v4i16, MVT::v8i16});
  set(Custom, {ISD::GlobalAddress}, {MVT::i32, MVT::i64});
}

EVT ZORILTargetLowering::getSetCCResultType(const DataLayout&, LLVMContext& context, EVT type) const {
  if (type.isVector() && type.getScalarType() == MVT::i1) return type;  // LLVM would widen it again and again
  // A lane of 32 bits whatever is compared: two doubles give v2i32, a single long gives i32.
  return type.isVector() ? EVT::getVectorVT(context, MVT::i32, type.getVectorElementCount()) : EVT(MVT::i32);
}
bool ZORILTargetLowering::isTruncateFree(EVT from, EVT to) const {
  // Dropping whole words is a choice of register parts, as from i64 to i32. From i32 to i16 isn't
  // free, since 16 is no multiple of 32.
  return to.getSizeInBits() < from.getSizeInBits() && to.getSizeInBits() % 32 == 0;
}
bool ZORILTargetLowering::isZExtFree(EVT from, EVT to) const {
  // The upper word is just a constant zero, as lowerExtension makes it.
  return from.getScalarSizeInBits() == 32 && to.getScalarSizeInBits() == 64;
}
// -cl-mad-enable, or an option that includes it.
static bool allowsLessPreciseMad(const TargetMachine& machine) {
  return machine.Options.UnsafeFPMath || machine.Options.AllowFPOpFusion == FPOpFusion::Fast;
}
// Floats that may use MAD are turned away first, which leaves them to isFMADLegal. Doubles go on
// to the second test, since the constructor makes FMAD legal for lanes of 32 bits only.
bool ZORILTargetLowering::isFMAFasterThanFMulAndFAdd(const MachineFunction&, EVT type) const {
  const TargetMachine& machine = getTargetMachine();
  if (allowsLessPreciseMad(machine) && type.getScalarSizeInBits() == 32) return false;  // MAD is faster still
  return machine.getOptLevel() != CodeGenOpt::None && subtarget.Fp64;
}
bool ZORILTargetLowering::isFMADLegal(const SelectionDAG& dag, const SDNode* sum) const {
  const TargetMachine& machine = dag.getTarget();
  return machine.getOptLevel() != CodeGenOpt::None && allowsLessPreciseMad(machine) &&
         isOperationLegal(ISD::FMAD, sum->getValueType(0));
}
bool ZORILTargetLowering::isLegalAddressingMode(const DataLayout&, const AddrMode& mode, Type*, unsigned,
                                                Instruction*) const {
  if (mode.BaseGV) return !mode.BaseOffs && !mode.HasBaseReg && !mode.Scale;
  // Allows one register and a constant offset. An index with scale 1 and no base counts as that
  // register: r + 12 passes, r + s and 4 * r don't, so LLVM computes those beforehand.
  return !mode.Scale || (mode.Scale == 1 && !mode.HasBaseReg);
}

// For printing DAGs: an opcode added to ZORILISD shows up as unknown until it has a line here.
const char* ZORILTargetLowering::getTargetNodeName(unsigned opcode) const {
  switch (opcode) {
    case ZORILISD::CALL: return "ZORILISD::CALL";
    case ZORILISD::RET_FLAG: return "ZORILISD::RET_FLAG";
    case ZORILISD::CONST_ROW: return "ZORILISD::CONST_ROW";
    default: return nullptr;
  }
}

// Results are legalised again, so a case must not make a node that it would rewrite in the same
// way for ever.
SDValue ZORILTargetLowering::LowerOperation(SDValue op, SelectionDAG& dag) const {
  switch (op.getOpcode()) {
    case ISD::FDIV: return lowerDivision(op, dag);
    case ISD::SDIV:
    case ISD::UDIV:
    case ISD::SREM:
    case ISD::UREM: return lowerShortDivision(op, dag);
    case ISD::SETCC:
      // The operands' type brought the node here. Two doubles are compared one by one.
      return op.getOperand(0).getValueType() == MVT::v2i64 ? lowerLongComparison(op, dag)
                                                           : dag.UnrollVectorOp(op.getNode());
    case ISD::MULHU:
    case ISD::MULHS: return lowerHighProduct(op, dag);
    case ISD::CTLZ:
    case ISD::CTTZ:
    case ISD::CTPOP: return lowerBitCount(op, dag);
    case ISD::SIGN_EXTEND:
    case ISD::ZERO_EXTEND:
    case ISD::ANY_EXTEND: return lowerExtension(op, dag);
    case ISD::SIGN_EXTEND_INREG: return lowerExtensionInPlace(op, dag);
    case ISD::SINT_TO_FP:
    case ISD::UINT_TO_FP:
      // It's the integer operand's type that brought the node here, so i64 and v2i32 both arrive.
      // Two integers become doubles one by one, but floats together.
      if (op.getOperand(0).getValueType() == MVT::i64) return lowerLongToFloat(op, dag);
      return op.getValueType() == MVT::v2f64 ? dag.UnrollVectorOp(op.getNode()) : op;
    case ISD::FP_TO_SINT:
    case ISD::FP_TO_UINT: {
      const EVT from = op.getOperand(0).getValueType();
      if (from == MVT::v2f64) return dag.UnrollVectorOp(op.getNode());
      // A float goes to i64 by way of a double, which holds it exactly, so the result doesn't
      // change. The new node converts from f64 and is kept when it comes back here.
      if (op.getValueType() != MVT::i64 || from == MVT::f64) return op;
      const SDLoc at(op);
      return dag.getNode(op.getOpcode(), at, MVT::i64, dag.getNode(ISD::FP_EXTEND, at, MVT::f64, op.getOperand(0)));
    }
    case ISD::INSERT_VECTOR_ELT:
    case ISD::EXTRACT_VECTOR_ELT: return lowerElement(op, dag);
    case ISD::INSERT_SUBVECTOR: return lowerSubvectorInsertion(op, dag);
    case ISD::SHL_PARTS:
    case ISD::SRA_PARTS:
    case ISD::SRL_PARTS: {
      SDValue low, high;
      // The node has two results, the lower and the upper half, and they must come back in that
      // order.
      expandShiftParts(op.getNode(), low, high, dag);
      return dag.getMergeValues({low, high}, SDLoc(op));
    }
    case ISD::BITCAST: return lowerBitcast(op, dag);
    case ISD::ANY_EXTEND_VECTOR_INREG: {  // LLVM can't promote its operand
      const SDLoc at(op);
      SmallVector<SDValue, 4> lanes;
      // Takes the first lanes, as many as the result has. An extraction to a wider type leaves the
      // upper bits open, which is all that this extension promises.
      for (unsigned i = 0; i < op.getValueType().getVectorNumElements(); ++i)
        lanes.push_back(
            dag.getNode(ISD::EXTRACT_VECTOR_ELT, at, MVT::i32, op.getOperand(0), dag.getIntPtrConstant(i, at)));
      return dag.getBuildVector(op.getValueType(), at, lanes);
    }
    case ISD::LOAD:
    case ISD::STORE: return lowerMemoryAccess(op, dag);
    case ISD::GlobalAddress: return lowerGlobalAddress(op, dag);
    case ISD::ADDRSPACECAST:   // a pointer doesn't tell which memory it means
      // The message is noted with the function, and the pointer passes unchanged so that lowering
      // can go on.
      ZORILMachineFunctionInfo::of(dag.getMachineFunction()).addMessage(message::E028);
      return op.getOperand(0);
    default: return SDValue();
  }
}

// Of types that registers don't have. Without a result LLVM goes on by itself.
void ZORILTargetLowering::ReplaceNodeResults(SDNode* node, SmallVectorImpl<SDValue>& results, SelectionDAG& dag) const {
  if (node->getOpcode() != ISD::BITCAST) return;
  if (const SDValue value = lowerBitcast(SDValue(node, 0), dag)) results.push_back(value);
}
