// Every operation that a program's instructions can become, on every family: what is left of it when it has been expanded
// and made legal computes what it should, for random numbers and with all modifiers.
//
// The judge is the evaluator, which knows no chip. What it has no answer for, the tables below compute.
#include <math.h>
#include <string.h>

#include <map>
#include <random>

#include "random_cases.h"
#include "sc/eval/evaluate.h"
#include "sc/families.h"
#include "sc/old_ir.h"
#include "sc/oldir/opcode_info.h"
#include "sc/one_operation.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"

using namespace sc;
using namespace sc::op;

namespace {

// ---- What there is to test

struct Range {
  // Both ends belong to a range, so a single opcode is written twice. Ranges go by the numbers of
  // the opcodes: whatever is numbered between the two names is covered too.
  uint32_t first, last;
};
constexpr Range kElsewhere[] = {
    {V_DIV_I16, V_DIV_I64},
    {V_DIV_U16, V_DIV_U64},
    {V_MOD_I16, V_MOD_U64},  // divisions_test.cpp
    {V_READFIRSTLANE_B32, V_READFIRSTLANE_B32},
    {V_MBCNT_LO_B32, V_MBCNT_LO_B32},  // they aren't done lane by lane
    {V_CUBE_F32, V_CUBE_F32},
    {V_QREADLANE_B32, V_QREADLANE_B32},  // translated to others
    {V_DOT2_F16, V_DOT4_F16},
    {V_PK_DOT2_F16, V_PK_DOT4_F16},  // below
    {V_PK_ABS_I16, V_PK_ABS_I8},     // no program comes to these
    {V_PK_FRACT_IZ_F16, V_PK_FRACT_IZ_F16},
    {V_PK_MAD_MIX_F16, V_PK_MAD_MIX_F16},
};
// What isn't run here: four results at once, and what has an encoding, and that is all we know.
constexpr Range kNotRun[] = {
    {V_CUBEID_F32, V_CUBETC_F32},  {V_MOV_POISON_B32, V_MOV_POISON_B32}, {V_MQSAD_U32_U8, V_MQSAD_U32_U8},
    {V_GET_WV_B32, V_INIT_WV_B32}, {V_SET_WV_B32, V_SET_WV_B32},
};
// Multiply-adds of 16 bits: chips that compute them in 32 round the product less.
constexpr Range kRoundTwice[] = {
    {V_FMA_F16, V_FMA_F16},
    {V_FMA_LEGACY_F16, V_FMA_LEGACY_F16},
    {V_MAD_F16, V_MAD_F16},
    {V_MAD_LEGACY_F16, V_MAD_LEGACY_F16},
};
// The size of the table is deduced from the argument, so rows can be added without a count to
// keep.
template <size_t count>
bool IsIn(const Range (&ranges)[count], uint32_t opcode) {
  for (const Range& range : ranges)
    if (opcode >= range.first && opcode <= range.last) return true;
  return false;
}

// What chips can't do, and nothing does in their place: a program that asks for it ends with "Shader uses an IL
// instruction not supported on this target".
struct Lacking {
  // Families from 1 up to and including lastFamily lack the opcode. With 3 for V_PERM_B32,
  // families 1 to 3 must refuse it and family 4 must assemble it.
  uint32_t opcode, lastFamily;
};
constexpr Lacking kLacking[] = {
    {V_PERM_B32, 3},
    {V_MQSAD_U32_U8, 1},
};
// Check asks this to decide which outcome is right: for a lacking opcode, the error itself is what
// the test demands.
bool IsLacking(uint32_t family, uint32_t opcode) {
  for (const Lacking& row : kLacking)
    if (row.opcode == opcode && family <= row.lastFamily) return true;
  return false;
}

// Goes by the kind in the opcode table. OpcodesOf drops what has another kind, so a new kind of
// vector instruction isn't tested until it is listed here.
bool IsArithmetic(uint32_t opcode) {
  switch (SCOpcodeTable::Get(opcode).kind) {
    case SCInstKind::VectorOp1:
    case SCInstKind::VectorOp2:
    case SCInstKind::VectorOp3:
    case SCInstKind::VectorOpc:
    case SCInstKind::VectorOp2Cndmask:
    case SCInstKind::VectorOp3WithTwoOperands:
    case SCInstKind::VectorOp3Packed:
    case SCInstKind::VectorMove:
    case SCInstKind::VectorOp3WritesBool:
    case SCInstKind::VectorOp3ReadsVcc: return true;
    default: return false;
  }
}

// By opcode: whether its result can be clamped and scaled. Programs have what the old IR becomes, and what steps make of
// two such instructions.
std::map<uint32_t, bool> OpcodesOf(uint32_t family) {
  // Two sources are merged: what the rows of the old IR choose for this family, and the packed
  // opcodes, which are found by their names.
  sctest::OldIr ir(family);
  std::map<uint32_t, bool> opcodes;
  auto add = [&](uint32_t opcode, bool clamps) {
    // The bound is checked first because the lookups after it need an opcode that has a row.
    // Several old operations may lead to one opcode; with |= it counts as clamping as soon as one
    // of them does, and an entry that starts as false is still tested.
    if (opcode < kOpcodeCount && IsArithmetic(opcode) && !IsIn(kElsewhere, opcode)) opcodes[opcode] |= clamps;
  };
  // Not every number has a row, so a null pointer is skipped. Operations on integers, or with
  // integer results, are noted as not clamping.
  for (uint32_t i = 0; i < kIrOpcodeCount; ++i)
    if (const OpcodeInfo* info = GetOpcodeInfo(&ir.compiler, i))
      add(info->ChosenOpcode(), !info->HasHw(IrHwInteger | IrHwIntegerResult));
  // Packed opcodes are noted as clamping without a look at their type. FormsOf still asks canClamp
  // for those whose result is no float.
  for (uint32_t opcode = 0; opcode < kOpcodeCount; ++opcode)
    if (!strncmp(SCOpcodeTable::Get(opcode).name, "V_PK_", 5))
      add(opcode, true);
  return opcodes;
}

// ---- Numbers

template <class To, class From>
To As(From from) {
  // Copies the bytes that both types have and leaves the rest of a wider target zero: the bits of
  // a float land in the low half of a uint64_t, with zeros above.
  To to = 0;
  memcpy(&to, &from, std::min(sizeof to, sizeof from));
  return to;
}
// Widens a number of 2, 4 or 8 bytes to double, so that one set of reference functions serves all
// sizes. Bits above the size are ignored.
double Value(uint64_t bits, uint32_t bytes) {
  if (bytes == 2) {
    const FloatRules rules;
    return As<double>(ConvertFloat<Float64, Float16>(bits & 0xFFFF, rules, rules));
  }
  return bytes == 8 ? As<double>(bits) : As<float>(uint32_t(bits));
}
// The way back from Value. Expected results are computed in double and rounded to the size of the
// result here, at the very end.
uint64_t Bits(double x, uint32_t bytes) {
  const FloatRules rules;
  return bytes == 8   ? As<uint64_t>(x)
         : bytes == 4 ? As<uint32_t>(float(x))
                      : ConvertFloat<Float16, Float64>(As<uint64_t>(x), rules, rules);
}

// Functions that chips approximate, or that are made of such.
struct Function {
  uint32_t opcode;
  // IsSame multiplies this by the larger of 1 and the expected size. With 1e-2, a result of 500
  // may be off by 5, and one of 0.1 by 0.01. With 0, the bits have to match, apart from NaN and
  // scaled zeros.
  double tolerance;  // relative to the result, or to 1 if that is less
  // Functions of one source get a second argument all the same and ignore it, so that one pointer
  // type fits the whole table.
  double (*compute)(double x, double y);
  // Bounds for the random sources. They also decide about special numbers: AnyFloat mixes in
  // zeros, infinities and NaN only if from is negative and to is at least 3.
  double from = -100, to = 100;  // what sources they are good for
};
// Sources of V_SIN_F32 and V_COS_F32 count whole turns: 0.25 becomes a quarter of a circle, whose
// sine is 1. The RAD opcodes take radians and use Sin and Cos.
constexpr double kTurn = 2 * M_PI;
double Acos(double x, double) { return acos(x); }
double Asin(double x, double) { return asin(x); }
double Atan(double x, double) { return atan(x); }
// The first source is y and the second is x, as in the C function.
double Atan2(double y, double x) { return atan2(y, x); }
double Cosh(double x, double) { return cosh(x); }
double Sinh(double x, double) { return sinh(x); }
double Tanh(double x, double) { return tanh(x); }
double Sin(double x, double) { return sin(x); }
double Cos(double x, double) { return cos(x); }
double SinOfTurns(double x, double) { return sin(kTurn * x); }
double CosOfTurns(double x, double) { return cos(kTurn * x); }
double Exp(double x, double) { return exp(x); }
double Exp2(double x, double) { return exp2(x); }
// Takes the size first, so a source that a form negates still has a logarithm. Log2 gives NaN for
// it.
double LogOfSize(double x, double) { return log(fabs(x)); }
double Log2(double x, double) { return log2(x); }
double Inverse(double x, double) { return 1 / x; }
double InverseRoot(double x, double) { return 1 / sqrt(x); }
double Root(double x, double) { return sqrt(x); }
double Quotient(double x, double y) { return x / y; }
// Rows that start at 1 or 0.01 never draw zero, infinity, NaN or a negative number, though the neg
// of a form can still turn a source negative. Expect looks here before it asks the evaluator, so a
// row here also decides how far a result may be off.
const Function kFunctions[] = {
    {V_ACOS_F32, 1e-4, Acos, -1.1, 1.1},
    {V_ACOS_F16, 1e-2, Acos, -1.1, 1.1},
    {V_ASIN_F32, 1e-4, Asin, -1.1, 1.1},
    {V_ASIN_F16, 1e-2, Asin, -1.1, 1.1},
    {V_ATAN_F32, 1e-5, Atan},
    {V_ATAN_F16, 1e-2, Atan},
    {V_ATAN2_F32, 1e-5, Atan2},
    {V_ATAN2_F16, 1e-2, Atan2},
    {V_COSH_F32, 1e-5, Cosh, -20, 20},
    {V_COSH_F16, 1e-2, Cosh, -10, 10},
    {V_SINH_F32, 1e-5, Sinh, -20, 20},
    {V_SINH_F16, 1e-2, Sinh, -10, 10},
    {V_TANH_F32, 1e-5, Tanh},
    {V_TANH_F16, 1e-2, Tanh},
    {V_SIN_RAD_F32, 1e-4, Sin},
    {V_SIN_RAD_F16, 2e-2, Sin, -3, 3},
    {V_COS_RAD_F32, 1e-4, Cos},
    {V_COS_RAD_F16, 2e-2, Cos, -3, 3},
    {V_SIN_F32, 1e-4, SinOfTurns},
    {V_SIN_F16, 1e-2, SinOfTurns, -2, 2},
    {V_COS_F32, 1e-4, CosOfTurns},
    {V_COS_F16, 1e-2, CosOfTurns, -2, 2},
    {V_EXP_F32, 1e-6, Exp2},
    {V_EXP_F16, 1e-2, Exp2, -10, 10},
    {V_EXP_LEGACY_F32, 1e-6, Exp2},
    {V_EXPE_F16, 1e-2, Exp, -5, 5},
    {V_LOG_F32, 1e-6, Log2, 0.01, 1000},
    {V_LOG_F16, 1e-2, Log2, 0.01, 1000},
    {V_LOG_CLAMP_F32, 1e-6, Log2, 0.01, 1000},
    {V_LOG_LEGACY_F32, 1e-6, Log2, 0.01, 1000},
    {V_LN_F16, 1e-2, LogOfSize, 0.1, 1000},
    {V_RCP_F32, 1e-6, Inverse},
    {V_RCP_F16, 1e-2, Inverse},
    {V_RCP_F64, 1e-6, Inverse},
    {V_RCP_CLAMP_F32, 1e-6, Inverse, 1},
    {V_RCP_LEGACY_F32, 1e-6, Inverse, 1},
    {V_RCP_CLAMP_F64, 1e-6, Inverse, 1},
    {V_RSQ_F32, 1e-6, InverseRoot},
    {V_RSQ_F16, 1e-2, InverseRoot},
    {V_RSQ_F64, 1e-6, InverseRoot},
    {V_RSQ_CLAMP_F32, 1e-6, InverseRoot, 1},
    {V_RSQ_LEGACY_F32, 1e-6, InverseRoot, 1},
    {V_RSQ_CLAMP_F64, 1e-6, InverseRoot, 1},
    {V_SQRT_F32, 1e-6, Root},
    {V_SQRT_F16, 1e-2, Root},
    {V_SQRT_F64, 1e-6, Root},
    {V_DIV_F32, 1e-6, Quotient},
    {V_DIV_F16, 1e-2, Quotient, 1},
    {V_DIV_CLAMP_F32, 1e-6, Quotient, 1},
    {V_DIV_FF_F32, 1e-6, Quotient, 1},
    {V_DIV_SCALED_F32, 1e-6, Quotient},
    {V_DIV_PRECISE_F32, 0, Quotient, -1e30, 1e30},
    {V_DIV_PRECISE_F16, 0, Quotient, -1e4, 1e4},
    {V_DIV_F64, 0, Quotient, -1e200, 1e200},
};

// Others that only exist as several steps.
struct Exact {
  uint32_t opcode;
  // Gets the raw bits of the sources, with the modifiers of a float already applied to the first,
  // and returns raw bits. Clamping and scaling of a float result come afterwards, in Expect.
  uint64_t (*compute)(uint64_t a, uint64_t b, uint64_t c);
};
// Moves the field to the top of 32 bits and shifts it back with its sign: for 4 bits, 15 becomes
// 0xF0000000 and then -1. It needs bits from 1 to 32.
int32_t Field(uint64_t x, uint32_t bits) { return int32_t(uint32_t(x) << (32 - bits)) >> (32 - bits); }
// Bit i goes to place bits - 1 - i, so 1 in 16 bits becomes 0x8000. Whatever lies above the given
// bits is ignored.
uint64_t Reversed(uint64_t x, uint32_t bits) {
  uint64_t result = 0;
  for (uint32_t i = 0; i < bits; ++i) result |= (x >> i & 1) << (bits - 1 - i);
  return result;
}
// Counts places from the top: in 16 bits, 0x8000 gives 0 and 1 gives 15. With no bit set the
// result is all ones, which the rows for 16 bits cut to 0xFFFF.
uint64_t FirstFromTop(uint64_t x, uint32_t bits) {  // bits: none
  for (uint32_t i = 0; i < bits; ++i)
    if (x >> (bits - 1 - i) & 1) return i;
  return ~uint64_t(0);
}
// Makes a row from an expression over a, b and c. The lambda captures nothing, so it converts to a
// plain function pointer; the casts to void keep unused parameters quiet.
#define EXACT(opcode, result)                                    \
  {                                                              \
    opcode, [](uint64_t a, uint64_t b, uint64_t c) -> uint64_t { \
      (void)a, (void)b, (void)c;                                 \
      return result;                                             \
    }                                                            \
  }
// Sources may have stray bits above their size, so rows mask or cast them. A carry shows as a sum
// below its first part: 0xFFFFFFFF + 1 wraps to 0. V_CVT_U64_F64 tests its bounds before the cast,
// which C++ leaves undefined outside them; NaN fails both tests and gives 0. V_FFBH_I16 inverts
// negative numbers to find the first bit unlike the sign: 0xFFFE becomes 1 in its low half, and
// the answer is 15.
const Exact kExact[] = {
    EXACT(V_BCNT_B16, __builtin_popcount(a & 0xFFFF)),
    EXACT(V_BCNT_B32, __builtin_popcount(a)),
    EXACT(V_BCNT_B64, __builtin_popcountll(a)),
    EXACT(V_BFREV_B16, Reversed(a, 16)),
    EXACT(V_BFREV_B64, Reversed(a, 64)),
    EXACT(V_BORROW_U32, uint32_t(a) < uint32_t(b)),
    EXACT(V_CARRY_U32, uint32_t(a + b) < uint32_t(a)),
    EXACT(V_CVT_F64_I64, As<uint64_t>(double(int64_t(a)))),
    EXACT(V_CVT_F64_U64, As<uint64_t>(double(a))),
    EXACT(V_CVT_I64_F64, Float64::ToInteger(a, INT64_MIN, INT64_MAX)),
    EXACT(V_CVT_U64_F64, As<double>(a) >= 0x1p64 ? ~uint64_t(0)
                         : As<double>(a) >= 1    ? uint64_t(As<double>(a))
                                                 : 0),
    EXACT(V_CVT_PK_U8_F32, InsertPart(c, Float32::ToInteger(uint32_t(a), 0, 255), b & 3, 1)),
    EXACT(V_FFBH_I16, FirstFromTop(int16_t(a) < 0 ? ~a : a, 16) & 0xFFFF),
    EXACT(V_FFBH_U16, FirstFromTop(a, 16) & 0xFFFF),
    EXACT(V_FFBL_B16, a & 0xFFFF ? __builtin_ctz(a) : 0xFFFF),
    EXACT(V_MAD_I32_I4, uint32_t(Field(a, 4) * Field(b, 4) + c)),
    EXACT(V_MAD_I32_I8, uint32_t(Field(a, 8) * Field(b, 8) + c)),
    EXACT(V_MAD_U32_U4, uint32_t((a & 15) * (b & 15) + c)),
    EXACT(V_MAD_U32_U8, uint32_t((a & 255) * (b & 255) + c)),
    EXACT(V_MUL_LO_U64, a* b),
};
#undef EXACT

// ---- One operation in one form

struct Form {
  // FormsOf fills these fields by position, so a new one belongs at the end.
  uint32_t opcode;
  // Zero stands for no compare, and TextOf then leaves it out.
  uint32_t condition = 0;    // of compares
  uint8_t neg = 0, abs = 0;  // one bit a source
  bool clamp = false;
  // An exponent of two: 1 doubles the result and -1 halves it, before any clamping.
  int8_t outputModifier = 0;
  // Holds the index of that source, or -1 if all of them are registers.
  int32_t constant = -1;     // a source that is no register
  bool whole = false;        // sources of 16 bits are whole registers, whose upper half counts for nothing
};

struct Source {
  uint32_t bytes;  // 0: a lane mask
  // SCTypeNone makes Check draw integers for the source, and keeps FormsOf from negating it.
  SCDataType type;
};

// Reads the row of the opcode up to the first size of zero. Sources of 1 or 3 bytes are given a
// whole register of 4, and a lane mask becomes size 0.
std::vector<Source> SourcesOf(uint32_t opcode) {
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
  std::vector<Source> sources;
  for (uint32_t i = 0; i < 8 && row.srcSize[i]; ++i) {
    const uint32_t bytes = row.srcSize[i] == SCOpcodeTable::kMaskSize   ? 0
                           : row.srcSize[i] == 1 || row.srcSize[i] == 3 ? 4
                                                                        : row.srcSize[i];
    // The row has one type for all its sources, which doesn't fit these opcodes. Without the
    // exceptions, an exponent or a set of classes would be drawn as a float and could be negated.
    SCDataType type = row.srcType;
    if (i == 1) switch (opcode) {  // beside a float
        case V_LDEXP_F16:
        case V_LDEXP_F32:
        case V_LDEXP_F64:
        case V_TRIG_PREOP_F64:
        case V_CVT_PK_U8_F32:
        case V_CMP_CLASS_F16:
        case V_CMP_CLASS_F32:
        case V_CMP_CLASS_F64: type = SCTypeNone;
      }
    // The third source is the word into which the converted byte is inserted, so it is plain bits
    // as well.
    if (i == 2 && opcode == V_CVT_PK_U8_F32) type = SCTypeNone;
    sources.push_back({bytes, type});
  }
  return sources;
}

// Null means that no approximation is known, and then the evaluator or kExact has to answer.
const Function* FunctionOf(uint32_t opcode) {
  for (const Function& f : kFunctions)
    if (f.opcode == opcode) return &f;
  return nullptr;
}

// Numbers of all kinds, those that make trouble more often than others.
uint64_t AnyInteger(std::mt19937_64& random) {
  // The random shift spreads the numbers over all lengths; without it, nearly all would have close
  // to 64 bits.
  const uint64_t some = random() >> random() % 64;
  // Besides small numbers of both signs, this draws powers of two and the numbers just below them,
  // where carries and signs change. The value isn't cut to the size of the source.
  switch (random() % 6) {
    case 0: return random() % 4;
    case 1: return -(random() % 4);
    case 2: return (uint64_t(1) << random() % 64) - random() % 2;
    case 3: return -some;
    default: return some;
  }
}
uint64_t AnyFloat(std::mt19937_64& random, uint32_t bytes, double from, double to) {
  constexpr double kSpecial[] = {0, -0.0, 1, -1, 0.5, -2.5, 3, INFINITY, -INFINITY, NAN};
  // Numbers 0 to 9 of 40 pick a special value, so where the range admits them they are a quarter
  // of what is drawn.
  const uint32_t which = random() % 40;
  // Ten random mantissa bits under an exponent of zero, with the sign in bit 15. The bound lets in
  // the usual range of 3000 and keeps out the narrower ones of approximated functions and of
  // kRoundTwice.
  if (which == 10 && bytes == 2 && from < -2000) return random() % 1024 | random() % 2 << 15;  // a denormal
  if (which < 10 && from < 0 && to >= 3) return Bits(kSpecial[which], bytes);
  return Bits(std::uniform_real_distribution<double>(from, to)(random), bytes);
}

struct Expected {
  bool known = false;
  uint64_t bits = 0;
  double tolerance = 0;
};

// A float result with what the instruction does to it at the end.
double Finished(const Form& form, double x) {
  // Scaling comes before clamping: 0.75 doubled is 1.5 and ends as 1. NaN isn't above 0, so
  // clamping turns it into 0.
  x = ldexp(x, form.outputModifier);
  return !form.clamp ? x : x > 0 ? std::min(x, 1.0) : 0;
}

// Tries the judges in order: compares, approximated functions, the evaluator, then kExact. If none
// has an answer, the result is not known.
Expected Expect(uint32_t family, const Form& form, const SCFloatModes& modes, const std::vector<Source>& sources,
                const uint64_t* values) {
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(form.opcode);
  SCOperation o = {form.opcode};
  uint32_t count = 0;
  // A lane mask goes to a place of its own, so the sources after it move down, and their modifiers
  // with them: if source 0 is a mask, bit 1 of neg becomes bit 0.
  for (uint32_t i = 0; i < sources.size() && i < 4; ++i) {
    if (!sources[i].bytes) o.lane = values[i];
    else if (count < 3) {
      o.src[count] = values[i];
      o.neg |= (form.neg >> i & 1) << count, o.abs |= (form.abs >> i & 1) << count, ++count;
    }
  }
  o.clamp = form.clamp, o.outputModifier = form.outputModifier, o.modes = modes;
  SCValue value;
  if (row.kind == SCInstKind::VectorOpc) {
    // V_CMPSEL_F32 is judged in two parts. Its first two sources are compared like those of
    // V_CMP_F32, and the outcome then picks one of the other two.
    if (form.opcode == V_CMPSEL_F32) o.opcode = V_CMP_F32;
    // The form of the hardware's compare is a set of bits for the outcomes that it accepts. The
    // compare holds if the outcome of these values is among them.
    const bool holds = kHwInsts[SCTargetInfo::GetCompareInst(o.opcode, form.condition)].form & CompareValues(o);
    if (form.opcode != V_CMPSEL_F32) return {true, holds};
    // Source 3 is taken if the compare holds, otherwise source 2. The compare doesn't touch their
    // modifiers, so they are applied here by hand: first the sign is cleared for abs, then flipped
    // for neg.
    const uint32_t chosen = holds ? 3 : 2, size = form.abs >> chosen & 1 ? values[chosen] & 0x7FFFFFFF : values[chosen];
    return {true, size ^ uint32_t(form.neg >> chosen & 1) << 31};
  }
  if (const Function* f = FunctionOf(form.opcode)) {
    double x[2] = {};
    for (uint32_t i = 0; i < count && i < 2; ++i) {
      x[i] = Value(o.src[i], sources[i].bytes);
      // The absolute value comes before the negation, so that both together give -|x|.
      if (o.abs >> i & 1) x[i] = fabs(x[i]);
      if (o.neg >> i & 1) x[i] = -x[i];
    }
    return {true, Bits(Finished(form, f->compute(x[0], x[1])), row.dstSize), f->tolerance};
  }
  if (EvaluateVector(o, &value)) {
    if (form.opcode == V_CVT_PKRTZ_F16_F32 && form.clamp) {  // a pair
      // The result is two halves in one word, so each is clamped by itself: 2 and -2, or
      // 0xC0004000, become 1 and 0, or 0x00003C00.
      auto half = [&](uint32_t shift) { return Bits(Finished(form, Value(value.bits >> shift, 2)), 2) << shift; };
      return {true, half(0) | half(16)};
    }
    if (!IsIn(kRoundTwice, form.opcode) || family > 3) return {true, value.bits};
    // The error comes from the product and the addend, not from their sum, which may be small when
    // they cancel. For a product of 1000 and an addend of -999 this allows 1999 / 1024, about
    // 1.95, around a sum of 1. The division undoes the factor by which IsSame multiplies.
    const double product = Value(o.src[0], 2) * Value(o.src[1], 2), sum = Value(value.bits, 2);
    return {true, value.bits, ldexp(fabs(product) + fabs(Value(o.src[2], 2)), -10) / std::max(1.0, fabs(sum))};
  }
  for (const Exact& exact : kExact)
    if (exact.opcode == form.opcode) {
      uint64_t x = o.src[0];
      // The functions in kExact know no modifiers, so the sign bit of the first source is cleared
      // or flipped beforehand. Integers have no modifiers to apply.
      if (row.srcType == SCTypeFloat) {
        const uint64_t sign = uint64_t(1) << (8 * sources[0].bytes - 1);
        if (o.abs & 1) x &= ~sign;
        if (o.neg & 1) x ^= sign;
      }
      const uint64_t bits = exact.compute(x, o.src[1], o.src[2]);
      if (row.dstType != SCTypeFloat) return {true, bits};
      return {true, Bits(Finished(form, Value(bits, row.dstSize)), row.dstSize)};
    }
  return {};
}

// Equal bits settle it for every type. What follows is leniency for floats; integers and masks
// have none.
bool IsSame(const Form& form, uint64_t result, const Expected& expected) {
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(form.opcode);
  if (result == expected.bits) return true;
  if (row.dstType != SCTypeFloat) return false;
  const double x = Value(result, row.dstSize), y = Value(expected.bits, row.dstSize);
  // Any NaN will do for another, whatever its bits.
  if (isnan(y))
    return isnan(x) || (form.opcode == V_RSQ_CLAMP_F32 && result == 0xFF7FFFFF);  // the nearest to no number
  if (form.outputModifier && x == 0 && y == 0) return true;  // a zero that is scaled may lose its sign
  // An infinite expectation must be met by its bits: its tolerance would be infinite too and would
  // let every finite number pass.
  return expected.tolerance && !isinf(y) && fabs(x - y) <= expected.tolerance * std::max(1.0, fabs(y));
}

// ---- Packed ones

struct Packing {
  // operands is 0 for an opcode that isn't packed, and the callers test that. bytes is the size of
  // one element.
  uint32_t element = Absent, bytes = 0, operands = 0;  // by opcode; the opcode of one element, if it has one
};
Packing PackingOf(uint32_t opcode) {
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
  Packing packing;
  if (row.kind != SCInstKind::VectorOp3Packed) return packing;
  // Takes PK_ out of the name, so V_PK_ABS_I8 leads to V_ABS_I8. If there is no such opcode, the
  // element isn't a valid one; bytes are judged by Byte, which doesn't need it.
  const std::string element = "V_" + std::string(row.name + strlen("V_PK_"));
  packing.element = SCOpcodeTable::Find(element.c_str(), element.size());
  packing.bytes = row.srcSize[0];
  uint32_t count = 0;
  while (count < 8 && row.srcSize[count]) ++count;
  // The row lists a source for each element, not for each register: four sources of 2 bytes, or
  // eight of 1 byte, make two registers.
  packing.operands = count * packing.bytes / 4;
  return packing;
}

// Integers of 8 bits.
uint64_t Byte(const Form& form, uint64_t a, uint64_t b) {
  // Computes in 32 bits, so that nothing is lost before clamping: 200 + 100 unsigned is 300, which
  // clamps to 255 and otherwise wraps to 44. The operation is read from the name, and a name that
  // matches none of the four is taken for a minimum.
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(form.opcode);
  const bool isSigned = row.srcType == SCTypeSigned;
  const int32_t x = isSigned ? int8_t(a) : uint8_t(a), y = isSigned ? int8_t(b) : uint8_t(b);
  const std::string name = row.name;
  auto is = [&name](const char* what) { return name.find(what) != std::string::npos; };
  const int32_t result = is("_ADD_")   ? x + y
                         : is("_SUB_") ? x - y
                         : is("_MUL_") ? x * y
                         : is("_MAX_") ? std::max(x, y)
                                       : std::min(x, y);
  return uint8_t(!form.clamp ? result : std::min(std::max(result, isSigned ? -128 : 0), isSigned ? 127 : 255));
}

// Writes the line that OneOperation assembles, such as "V_MAD_F16 -%0, |%1|, 15360:2 {clamp=1}". A
// packed operand is written as one part per element, v0[0:2] and v0[2:2].
std::string TextOf(const Form& form, const std::vector<Source>& sources, const Packing& packing, uint64_t constant) {
  std::string code = SCOpcodeTable::Get(form.opcode).name, fields;
  for (uint32_t i = 0; i < sources.size(); ++i)
    for (uint32_t byte = 0; byte < 4; byte += packing.operands ? packing.bytes : 4) {
      const std::string number = std::to_string(i);
      std::string source = "%" + number;
      if (packing.operands)
        source = "v" + number + "[" + std::to_string(byte) + ":" + std::to_string(packing.bytes) + "]";
      if (int32_t(i) == form.constant) {
        const uint32_t bytes = packing.operands ? packing.bytes : sources[i].bytes;
        // Cuts out the bytes of this element. The size must be from 1 to 8, for a lane mask with
        // size 0 would shift by 64; FormsOf never makes a mask constant.
        source = std::to_string(constant >> 8 * byte & ~uint64_t(0) >> (64 - 8 * bytes));
        if (bytes != 4) source += ":" + std::to_string(bytes);
      }
      if (form.abs >> i & 1) source = "|" + source + "|";
      if (form.neg >> i & 1) source = "-" + source;
      code += (i + byte ? ", " : " ") + source;
    }
  if (form.condition) fields += " condition=" + std::to_string(form.condition);
  if (form.clamp) fields += " clamp=1";
  if (form.outputModifier) fields += " outputModifier=" + std::to_string(form.outputModifier);
  return fields.empty() ? code : code + " {" + fields.substr(1) + "}";
}

// All lanes at once.
void Check(uint32_t family, const Form& form, std::mt19937_64& random) {
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(form.opcode);
  const Packing packing = PackingOf(form.opcode);
  std::vector<Source> sources;
  // Packed operands are drawn and passed as whole registers, and split into elements again when
  // results are compared.
  if (packing.operands) sources.assign(packing.operands, {4, row.srcType});
  else sources = SourcesOf(form.opcode);
  const Function* function = FunctionOf(packing.element < kOpcodeCount ? packing.element : form.opcode);
  // Keeps the multiply-adds of halves finite: 200 * 200 + 200 is 40200, below the largest half,
  // 65504. With 3000 most products would overflow.
  const double most = IsIn(kRoundTwice, packing.element < kOpcodeCount ? packing.element : form.opcode) ? 200 : 3000;
  const double from = function ? function->from : -most, to = function ? function->to : most;
  std::vector<uint32_t> sizes;
  std::vector<std::vector<uint64_t>> values;
  for (const Source& source : sources) {
    sizes.push_back(form.whole && source.bytes == 2 ? 4 : source.bytes);
    values.emplace_back();
    for (uint32_t lane = 0; lane < 64; ++lane)
      values.back().push_back(!source.bytes                ? random() % 2
                              : source.type != SCTypeFloat ? AnyInteger(random)
                              : packing.operands ? AnyFloat(random, 2, from, to) | AnyFloat(random, 2, from, to) << 16
                              : form.whole       ? AnyFloat(random, 2, from, to) | (random() & 0xFFFF0000)
                                                 : AnyFloat(random, source.bytes, from, to));
  }
  // A constant is the same in all lanes, so the value of lane 0 replaces the others before the
  // text and the expectations are made.
  if (form.constant >= 0) std::fill(values[form.constant].begin(), values[form.constant].end(), values[form.constant][0]);
  const std::string code = TextOf(form, sources, packing, form.constant < 0 ? 0 : values[form.constant][0]);
  // A result size of 0 asks for a lane mask, as it does among the sources.
  sctest::OneOperation operation(family, code, sizes, row.dstType == SCTypeMask ? 0 : row.dstSize);
  // Expect is given operation.modes(), so the evaluator works under the same modes as the code
  // that runs.
  if (form.outputModifier) operation.mode = 0;  // it works only where denormals are flushed
  // An abort isn't a verdict yet. The error code, read next, tells whether it was the one that a
  // lacking opcode must give.
  try {
    operation.Assemble();
  } catch (const CompileAborted&) {
  }
  const uint32_t error = operation.compiler()->errorCode;
  if (IsLacking(family, form.opcode)) {
    EXPECT_EQ(uint32_t(SCFatalUnsupportedInst), error) << family << " " << code;
    return;
  }
  // A failure here leaves this form alone; the caller goes on with the next.
  ASSERT_TRUE(operation.assembled()) << family << " " << code << " ends with error " << error;
  if (IsIn(kNotRun, form.opcode)) return;

  const std::vector<uint64_t> results = operation.Run(values);
  for (uint32_t lane = 0; lane < results.size(); ++lane) {
    uint64_t x[4] = {};
    for (uint32_t i = 0; i < values.size(); ++i) x[i] = values[i][lane];
    // Reports the first wrong lane and ends the check of this form, since its callers return with
    // it.
    auto tell = [&](uint64_t result, const Expected& expected) {
      ADD_FAILURE() << family << " " << code << std::hex << " of " << x[0] << ", " << x[1] << ", " << x[2] << ": "
                    << result << ", not " << expected.bits << (expected.known ? "" : " (unknown)");
    };
    if (!packing.operands) {
      const Expected expected = Expect(family, form, operation.modes(), sources, x);
      if (!IsSame(form, results[lane], expected)) return tell(results[lane], expected);
      continue;
    }
    const uint32_t bits = 8 * packing.bytes;
    for (uint32_t shift = 0; shift < 32; shift += bits) {
      uint64_t parts[4];
      for (uint32_t i = 0; i < 4; ++i) parts[i] = x[i] >> shift & ((1u << bits) - 1);
      // The elements share the modifiers of their operands, so the form is copied and only its
      // opcode exchanged.
      Form element = form;
      element.opcode = packing.element;
      const Expected expected = packing.bytes == 1
                                    ? Expected{true, Byte(form, parts[0], parts[1])}
                                    : Expect(family, element, operation.modes(), SourcesOf(packing.element), parts);
      const uint64_t result = results[lane] >> shift & ((1u << bits) - 1);
      if (packing.bytes == 1 ? result != expected.bits : !IsSame(element, result, expected))
        return tell(result, expected);
    }
  }
}

std::vector<Form> FormsOf(uint32_t opcode, bool clamps, std::mt19937_64& random) {
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
  const Packing packing = PackingOf(opcode);
  // Results that are lane masks, or that come with a carry, get no form that clamps or scales.
  const bool holdsMask = row.kind == SCInstKind::VectorOpc || row.writesCarry, isFloat = row.dstType == SCTypeFloat;
  const std::vector<Source> sources = SourcesOf(opcode);
  uint32_t floats = 0;  // those that can be negated
  for (uint32_t i = 0; i < (packing.operands ? packing.operands : sources.size()); ++i)
    floats |= (sources[i].type == SCTypeFloat && sources[i].bytes) << i;
  // May turn out empty, so a form with modifiers can be the same as the plain one.
  auto some = [&] { return uint8_t(random() & floats); };
  std::vector<Form> forms = {{opcode}};
  if (floats) forms.push_back({opcode, 0, some(), some()});
  if (clamps && !holdsMask && (isFloat || row.canClamp)) forms.push_back({opcode, 0, some(), 0, true});
  // Scaling is tried on floats of 4 bytes or more, and not on packed ones.
  if (clamps && !holdsMask && isFloat && row.dstSize >= 4 && !packing.operands)
    forms.push_back({opcode, 0, 0, 0, false, int8_t(random() % 2 ? 1 : -1)});
  if (!packing.operands && SCOpcodeTable::Get(opcode).srcSize[0] == 2) forms.push_back({opcode, 0, 0, 0, false, 0, -1, true});
  // One form for each operand that can be a constant, so a constant is never beside another.
  for (uint32_t i = 0; i < (packing.operands ? packing.operands : sources.size()); ++i)
    if (packing.operands || (sources[i].bytes && sources[i].bytes <= 8)) forms.push_back({opcode, 0, 0, 0, false, 0, int32_t(i)});
  for (Form& form : forms) {
    const bool tests = opcode == V_CMP_CLASS_F16 || opcode == V_CMP_CLASS_F32 || opcode == V_CMP_CLASS_F64;
    // A condition has to be above 0 to be written at all. Floats have 12 to choose from, integers
    // 6, and the class tests take their single one.
    if (row.kind == SCInstKind::VectorOpc)
      form.condition = tests ? uint32_t(CondClass) : 1 + random() % (floats ? 12 : 6);
  }
  return forms;
}

TEST(Operations, AllOnAllFamilies) {
  for (uint32_t seed : RandomCases(7)) {
    // Seven seeds in a row visit the seven families once each, and seed / 7 tells the round.
    const uint32_t family = 1 + seed % 7;
    for (const auto& [opcode, clamps] : OpcodesOf(family)) {
      // Each opcode has a generator of its own, so its numbers stay the same when other opcodes
      // come or go.
      std::mt19937_64 random(seed / 7 << 16 | opcode);
      for (const Form& form : FormsOf(opcode, clamps, random)) Check(family, form, random);
    }
  }
}

// Vectors of halves, each in a register of its own. The first two of these numbers repeat.
TEST(Operations, SumsOfProducts) {
  // The second half starts at bit 32, the next register, since one value of 64 bits covers two
  // registers.
  auto halves = [](double first, double second) { return Bits(first, 2) | Bits(second, 2) << 32; };
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t count : {2, 3, 4}) {
      const std::string name = "V_DOT" + std::to_string(count) + "_F16 %0, %1";
      sctest::OneOperation dot(family, name, {4 * count, 4 * count}, 2);
      // The sums are 15 - 14 = 1 for two halves, 1 + 15 = 16 for three, and 2 * 1 = 2 for four.
      const double expected[] = {3 * 5 + 7 * -2, 3 * 5 + 7 * -2 + 3 * 5, 2 * (3 * 5 + 7 * -2)};
      EXPECT_EQ(std::vector<uint64_t>{Bits(expected[count - 2], 2)}, dot.Run({{halves(3, 7)}, {halves(5, -2)}}))
          << family << name;
      // The product that counts is 0.25 * 2 = 0.5, or 0x3800; for four halves it is 0.125 * 2,
      // twice. If either the negation or the absolute value were lost, the sum would be -0.5 and
      // clamp to 0.
      sctest::OneOperation other(family, "V_DOT" + std::to_string(count) + "_F16 -%0, |%1| {clamp=1}", {4 * count, 4 * count}, 2);
      EXPECT_EQ(std::vector<uint64_t>{0x3800}, other.Run({{halves(0, -0.25 / (count / 2))}, {halves(5, -2)}})) << family << name;
    }
}

}  // namespace
