// What opcodes do to values: against the host's arithmetic, and case by case.
#include <emmintrin.h>
#include <fenv.h>
#include <math.h>
#include <string.h>

#include <algorithm>
#include <map>
#include <random>

#include "random_cases.h"
#include "sc/compute_shader.h"
#include "sc/core/text.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"
#include "sc/test_client.h"

using namespace sc;
using namespace sc::op;

namespace {

// Copies the bits as they are, where a cast would convert the number. Both types must have the
// same size.
template <class To, class From>
To Bits(From from) {
  To to;
  static_assert(sizeof to == sizeof from, "");
  memcpy(&to, &from, sizeof to);
  return to;
}

// Numbers that make trouble more often than others.
template <class F>
uint64_t AnyFloat(std::mt19937_64& random) {
  // x gives the bits, and a second draw says what is made of them: in one case of eight each a
  // special number, a number with exponent zero, or one with a short fraction; otherwise x itself,
  // cut to the width of the format.
  uint64_t x = random(), sign = x & F::kSign;
  switch (random() % 8) {
    case 0: return sign | (x % 4 == 0 ? F::kInfinity : x % 4 == 1 ? F::kOne : x % 4 == 2 ? F::kMax : 0);
    case 1: return sign | (x & F::kFraction);
    // Keeps the upper eight bits of the fraction, so these numbers lie from 1 to below 2 and their
    // sums and products are often exact. For 32 bits, a product of two 9-bit significands has 18
    // bits at most and fits.
    case 2: return sign | F::kOne | (x & F::kFraction & ~(F::kFraction >> 8));
    // Twice the sign bit less one is a mask of the whole format. For 64 bits the doubling wraps to
    // 0, and 0 - 1 is all ones, as it should be.
    default: return x & (F::kSign * 2 - 1);
  }
}

// Runs one operation of the host in a rounding mode. Not the x87's, which rounds twice.
float Sum(float a, float b) { return _mm_cvtss_f32(_mm_add_ss(_mm_set_ss(a), _mm_set_ss(b))); }
float Product(float a, float b) { return _mm_cvtss_f32(_mm_mul_ss(_mm_set_ss(a), _mm_set_ss(b))); }
double Sum(double a, double b) { return _mm_cvtsd_f64(_mm_add_sd(_mm_set_sd(a), _mm_set_sd(b))); }
double Product(double a, double b) { return _mm_cvtsd_f64(_mm_mul_sd(_mm_set_sd(a), _mm_set_sd(b))); }
float Root(float a) { return _mm_cvtss_f32(_mm_sqrt_ss(_mm_set_ss(a))); }
// _mm_sqrt_sd takes the root of its second argument and the upper half of its first, so a is given
// twice.
double Root(double a) { return _mm_cvtsd_f64(_mm_sqrt_sd(_mm_set_sd(a), _mm_set_sd(a))); }

// F is the evaluator's format, whose functions work on bit patterns; Host is the same format as a
// C++ type, and HostBits an integer of its size. Both sides compute from the same operands in the
// same rounding mode, and their results are compared bit by bit.
template <class F, class Host, class HostBits>
void CompareWithHost(uint32_t pairs) {
  // In the order of the evaluator's modes from RoundNearestEven on, because one index picks both:
  // nearest, up, down, toward zero.
  const int hostModes[] = {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};
  const RandomCases cases(pairs);
  std::mt19937_64 random(cases.first());
  uint32_t wrong = 0;
  // Ends after ten differences or soon after, as one round can add several.
  for (uint32_t i = 0; i < cases.count() && wrong < 10; ++i) {
    uint64_t a = AnyFloat<F>(random), b = AnyFloat<F>(random), c = AnyFloat<F>(random);
    uint32_t mode = i % 4;
    FloatRules rules;
    rules.round = RoundNearestEven + mode;
    auto check = [&](const char* what, uint64_t result, Host expected) {
      uint64_t bits = Bits<HostBits>(expected);
      // Two NaNs count as equal whatever their bits are. Everything else must have the same bits,
      // so 0 and -0 differ.
      if (F::IsNaN(result) && F::IsNaN(bits)) return;
      if (result == bits) return;
      ++wrong;
      ADD_FAILURE() << what << " mode " << mode << std::hex << " " << a << " " << b << " " << c << ": " << result
                    << ", not " << bits;
    };
    Host x = Bits<Host>(HostBits(a)), y = Bits<Host>(HostBits(b)), z = Bits<Host>(HostBits(c));
    // The host computes between these two calls of fesetround. The results are volatile, so that
    // they are really stored there and not worked out later in another mode. The checks come after
    // the return to the nearest mode.
    fesetround(hostModes[mode]);
    volatile Host sum = Sum(x, y), product = Product(x, y), root = Root(x);
    // sizeof chooses the function, since fma in double precision followed by a conversion would
    // round a float twice.
    volatile Host fused = sizeof(Host) == 4 ? Host(fmaf(x, y, z)) : Host(fma(x, y, z));
    fesetround(FE_TONEAREST);
    check("add", F::Add(a, b, rules), sum);
    check("mul", F::Mul(a, b, rules), product);
    check("fma", F::Fma(a, b, c, rules), fused);
    // Only positive finite numbers are compared; roots of zeros, negative numbers, infinities and
    // NaNs are left to the lists of cases further down.
    if (!F::SignOf(a) && F::IsFinite(a) && !F::IsZero(a)) check("sqrt", F::Sqrt(a, rules), root);
  }
}

TEST(Evaluate, ArithmeticOfTheHost) {
  CompareWithHost<Float32, float, uint32_t>(1000000);
  CompareWithHost<Float64, double, uint64_t>(1000000);
}

// Each half is also a double, so widening rounds nothing and the host can work with the result.
double HalfToDouble(uint32_t h) {
  FloatRules rules;
  return Bits<double>(ConvertFloat<Float64, Float16>(h, rules, rules));
}

TEST(Evaluate, AllHalves) {
  // An opcode without a host function is the conversion to 32 bits: its result is read as a float
  // and must be the number itself.
  const struct {
    uint32_t opcode;
    double (*host)(double);
  } cases[] = {{V_FLOOR_F16, floor}, {V_CEIL_F16, ceil}, {V_TRUNC_F16, trunc}, {V_RNDNE_F16, nearbyint},
               {V_CVT_F32_F16, nullptr}};
  for (const auto& c : cases)
    for (uint32_t h = 0; h < 0x10000; ++h) {
      SCValue result;
      ASSERT_TRUE(EvaluateVector({c.opcode, {h}}, &result));
      double x = HalfToDouble(h), y = c.host ? HalfToDouble(result.bits) : Bits<float>(uint32_t(result.bits));
      double expected = c.host ? c.host(x) : x;
      // For a NaN, y == y tells that the result is none, which is a failure. Otherwise bits are
      // compared and not numbers, so that the sign of a zero counts: the ceiling of -0.5 is -0.
      if (x != x ? y == y : Bits<uint64_t>(y) != Bits<uint64_t>(expected)) FAIL() << c.opcode << " " << h << " " << y;
    }
  // Parts of a number, and integers.
  for (uint32_t h = 0; h < 0x10000; ++h) {
    auto result = [h](uint32_t opcode) {
      SCValue value;
      EXPECT_TRUE(EvaluateVector({opcode, {h}}, &value));
      return uint32_t(value.bits);
    };
    double x = HalfToDouble(h);
    int exponent = 0;
    ASSERT_EQ(h, result(V_MOV_B16));
    // Here h is taken as an integer. A half has 11 significant bits, so rounding moves a number by
    // at most its 2048th part: 32767 becomes 32768.
    ASSERT_NEAR(double(int16_t(h)), HalfToDouble(result(V_CVT_F16_I16)), abs(int16_t(h)) / 2048.0) << h;
    // x - x is 0 for finite numbers only, so this finds infinities as well. They convert to the
    // ends of the range and a NaN to 0; the comparisons below need a finite number.
    if (x != x || x - x != 0) {
      ASSERT_EQ(x != x ? 0u : h >> 15 ? 0x8000u : 0x7FFFu, result(V_CVT_I16_F16));
      ASSERT_EQ(0u, result(V_FREXP_EXP_I16_F16));
      continue;
    }
    // Held in the range before the cast, which is undefined for numbers outside of it. Halves go
    // up to 65504, so 40000 has to become 32767 here.
    ASSERT_EQ(uint16_t(int32_t(std::min(std::max(trunc(x), -32768.0), 32767.0))), result(V_CVT_I16_F16)) << h;
    ASSERT_EQ(uint16_t(int32_t(std::min(std::max(trunc(x), 0.0), 65535.0))), result(V_CVT_U16_F16)) << h;
    // frexp also stores the exponent that the next line compares, so this one must come first. 6
    // is 0.75 times 2 to the 3rd.
    ASSERT_EQ(frexp(x, &exponent), HalfToDouble(result(V_FREXP_MANT_F16))) << h;
    ASSERT_EQ(uint16_t(exponent), result(V_FREXP_EXP_I16_F16)) << h;
    double rest = x - floor(x);
    // The rest of a tiny negative number would round up to 1; 2047 / 2048 is the largest half
    // below 1 and the bound of the result.
    ASSERT_NEAR(std::min(rest, 2047 / 2048.0), HalfToDouble(result(V_FRACT_F16)), rest / 2048) << h;
  }
  // Back from 32 bits: each half, and what lies between two of them.
  for (uint32_t h = 0; h < 0x7BFF; ++h) {
    float low = HalfToDouble(h), high = HalfToDouble(h + 1);
    SCValue result;
    EvaluateVector({V_CVT_F16_F32, {Bits<uint32_t>(low)}}, &result);
    ASSERT_EQ(h, result.bits);
    EvaluateVector({V_CVT_F16_F32, {Bits<uint32_t>((low + high) / 2)}}, &result);
    // A number right in the middle goes to the even neighbor: between 2 and 3 it is 2, between 3
    // and 4 it is 4. Both the sum and its half are exact in 32 bits.
    ASSERT_EQ(h + (h & 1), result.bits);
  }
}

// Integers: each operation as the number that it stands for, in 64 bits, and what becomes of numbers that don't fit.
using I = int64_t;

// Takes count bits from first on: Bits(0xF0, 4, 4) is 15. A count of 0 gives 0, and it must stay
// below 64, where the shift would be undefined.
I Bits(I x, I first, I count) { return count ? x >> first & ((I(1) << count) - 1) : 0; }
// Takes 2 to the power of bits off if the top bit is set: 0xF0 with 8 bits is 240 - 256 = -16.
// There must be at least one bit, which is why the row of V_BFE_I32 deals with a width of 0
// itself.
I SignExtend(I x, I bits) { return Bits(x, 0, bits) - (x >> (bits - 1) & 1 ? I(1) << bits : 0); }
// Shifts without a sign, so bits that leave at the top are lost and nothing overflows. Like Shr,
// it needs n below 64.
I Shl(I x, I n) { return uint64_t(x) << n; }
I Shr(I x, I n) { return uint64_t(x) >> n; }
I CountBits(I x, I bits, I value) {
  I n = 0;
  for (I i = 0; i < bits; ++i) n += (Shr(x, i) & 1) == value;
  return n;
}
I Find(I x, I bits, I value) {                     // from below; 0xFFFFFFFF: none
  for (I i = 0; i < bits; ++i)
    if ((Shr(x, i) & 1) == value) return i;
  return 0xFFFFFFFF;
}
// Turns the lowest bits around, so that Find, which starts below, can also search from the top.
// Bits above the given width are dropped.
I Mirror(I x, I bits) {
  I y = 0;
  for (I i = 0; i < bits; ++i) y |= Shl(Shr(x, i) & 1, bits - 1 - i);
  return y;
}
// Counts the bits at the top that equal the sign, by finding the first that differs: 16 for
// 0xFFFF0000. A word of equal bits has none, and gives 0xFFFFFFFF.
I LeadingEqual(I x, I bits) { return Find(Mirror(x, bits), bits, !(Shr(x, bits - 1) & 1)); }
// Adds up how far the parts are from each other, each taken as an unsigned number. 0x01020304 and
// 0x04030201 in bytes give 3 + 1 + 1 + 3 = 8. With skipsZeros a part counts only if b's isn't
// zero; a's may be.
I Distance(I a, I b, I unit, bool skipsZeros = false) {   // of the parts of two words
  I sum = 0;
  for (I i = 0; i < 32; i += unit) {
    I x = Bits(a, i, unit), y = Bits(b, i, unit);
    if (y || !skipsZeros) sum += x > y ? x - y : y - x;
  }
  return sum;
}
I Middle(I a, I b, I c) {
  I x[3] = {a, b, c};
  std::sort(x, x + 3);
  return x[1];
}
// Division by zero gives an end of the range by the sign of a, with 0 counted as positive. The one
// quotient that doesn't fit is -0x80000000 / -1: in 64 bits it is 1 << 31, and it becomes
// 0x7FFFFFFF.
I Quotient(I a, I b) { return b ? a / b == I(1) << 31 ? 0x7FFFFFFF : a / b : a < 0 ? -0x80000000ll : 0x7FFFFFFF; }
// By zero the result is that of Quotient, not a. For -0x80000000 and -1 the 64 bits hold every
// step, and the rest is 0.
I Remainder(I a, I b) { return b ? a - a / b * b : Quotient(a, b); }
// Each byte of c chooses one byte of the result from the eight of a and b, with b's below: 0 to 7
// a byte, 8 to 11 a sign repeated eight times, 12 zero, above that 255. With a = 0x44332211, b =
// 0x88776655 and c = 0x0C0D0804, 4 takes 0x11, 8 the clear bit 15, 0x0D gives 0xFF and 0x0C gives
// 0: 0x00FF0011.
I Permute(I a, I b, I c) {
  I result = 0, bytes = Shl(a, 32) | b;
  for (I i = 0; i < 32; i += 8) {
    I from = Bits(c, i, 8), sign = from >= 8 && from < 12 ? Shr(bytes, from * 16 - 113) & 1 : 0;   // 8: bit 15, 9: 31 …
    result |= (from < 8 ? Shr(bytes, 8 * from) & 255 : from < 12 ? 255 * sign : from == 12 ? 0 : 255) << i;
  }
  return result;
}

// Operands: s h signed and unsigned 16 bits, t m 24, i u 32, q 64. A result in capitals is held in its range by `clamp`.
// cond: n result not zero, o outside of the range, > < sources compared, - none.
#define F(...) [](I a, I b, I c) -> I { (void)a, (void)b, (void)c; return __VA_ARGS__; }
// A row says what its opcodes mean without regard to width; the test below narrows the result.
// V_ADD_U16 of 0xFFFF and 1 is exactly 0x10000, which becomes 0, or 0xFFFF with clamp, as its
// letter is a capital H. Opcodes share a row if result, sources and condition agree for all of
// them.
const struct {
  std::vector<uint32_t> opcodes;
  char result;
  const char* sources;
  char cond;
  I (*exact)(I, I, I);
} kIntegers[] = {
    {{V_ADD_CO_U32, V_ADD_U32, S_ADD_U32}, 'U', "uu", 'o', F(a + b)},
    {{V_SUB_CO_U32, V_SUB_U32, S_SUB_U32}, 'U', "uu", 'o', F(a - b)},
    {{V_SUBREV_CO_U32, V_SUBREV_U32}, 'U', "uu", 'o', F(b - a)},
    {{V_ADD_I32, S_ADD_I32}, 'I', "ii", 'o', F(a + b)},
    {{V_SUB_I32, S_SUB_I32}, 'I', "ii", 'o', F(a - b)},
    {{V_ADD_I16}, 'S', "ss", '-', F(a + b)},
    {{V_SUB_I16}, 'S', "ss", '-', F(a - b)},
    {{V_ADD_U16}, 'H', "hh", '-', F(a + b)},
    {{V_SUB_U16}, 'H', "hh", '-', F(a - b)},
    {{V_SUBREV_U16}, 'H', "hh", '-', F(b - a)},
    {{V_ADD3_U32}, 'u', "uuu", '-', F(a + b + c)},
    {{V_XAD_U32}, 'u', "uuu", '-', F((a ^ b) + c)},
    {{V_ADD_LSHL_U32}, 'u', "uuu", '-', F(Shl(a + b, c & 31))},
    {{V_LSHL_ADD_U32}, 'u', "uuu", '-', F(uint64_t(Shl(a, b & 31)) + c)},
    {{S_LSHL1_ADD_U32}, 'u', "uu", 'o', F(2 * a + b)},
    {{S_LSHL2_ADD_U32}, 'u', "uu", 'o', F(4 * a + b)},
    {{S_LSHL3_ADD_U32}, 'u', "uu", 'o', F(8 * a + b)},
    {{S_LSHL4_ADD_U32}, 'u', "uu", 'o', F(16 * a + b)},

    {{V_AND_B32, S_AND_B32}, 'u', "uu", 'n', F(a & b)},
    {{V_OR_B32, S_OR_B32}, 'u', "uu", 'n', F(a | b)},
    {{V_XOR_B32, S_XOR_B32}, 'u', "uu", 'n', F(a ^ b)},
    {{V_NOT_B32, S_NOT_B32}, 'u', "u", 'n', F(~a)},
    {{S_ANDN2_B32}, 'u', "uu", 'n', F(a & ~b)},
    {{S_ORN2_B32}, 'u', "uu", 'n', F(a | ~b)},
    {{S_NAND_B32}, 'u', "uu", 'n', F(~(a & b))},
    {{S_NOR_B32}, 'u', "uu", 'n', F(~(a | b))},
    {{S_XNOR_B32}, 'u', "uu", 'n', F(~(a ^ b))},
    {{S_AND_B64}, 'q', "qq", 'n', F(a & b)},
    {{S_OR_B64}, 'q', "qq", 'n', F(a | b)},
    {{S_XOR_B64}, 'q', "qq", 'n', F(a ^ b)},
    {{S_ANDN2_B64}, 'q', "qq", 'n', F(a & ~b)},
    {{S_ORN2_B64}, 'q', "qq", 'n', F(a | ~b)},
    {{S_NAND_B64}, 'q', "qq", 'n', F(~(a & b))},
    {{S_NOR_B64}, 'q', "qq", 'n', F(~(a | b))},
    {{S_XNOR_B64}, 'q', "qq", 'n', F(~(a ^ b))},
    {{V_AND_OR_B32}, 'u', "uuu", '-', F((a & b) | c)},
    {{V_OR3_B32}, 'u', "uuu", '-', F(a | b | c)},
    {{V_LSHL_OR_B32}, 'u', "uuu", '-', F(Shl(a, b & 31) | c)},
    {{V_BFI_B32}, 'u', "uuu", '-', F((a & b) | (~a & c))},

    {{V_LSHL_B32, S_LSHL_B32}, 'u', "uu", 'n', F(Shl(a, b & 31))},
    {{V_LSHR_B32, S_LSHR_B32}, 'u', "uu", 'n', F(a >> (b & 31))},
    {{V_ASHR_I32, S_ASHR_I32}, 'i', "iu", 'n', F(a >> (b & 31))},
    {{V_LSHL_B64, S_LSHL_B64}, 'q', "qu", 'n', F(Shl(a, b & 63))},
    {{V_LSHR_B64, S_LSHR_B64}, 'q', "qu", 'n', F(Shr(a, b & 63))},
    {{V_ASHR_I64, S_ASHR_I64}, 'q', "qu", 'n', F(a >> (b & 63))},
    {{V_LSHLREV_B32}, 'u', "uu", '-', F(Shl(b, a & 31))},
    {{V_LSHRREV_B32}, 'u', "uu", '-', F(b >> (a & 31))},
    {{V_ASHRREV_I32}, 'i', "ui", '-', F(b >> (a & 31))},
    {{V_LSHLREV_B64}, 'q', "uq", '-', F(Shl(b, a & 63))},
    {{V_LSHRREV_B64}, 'q', "uq", '-', F(Shr(b, a & 63))},
    {{V_ASHRREV_I64}, 'q', "uq", '-', F(b >> (a & 63))},
    {{V_LSHLREV_B16}, 'h', "uh", '-', F(Shl(b, a & 15))},
    {{V_LSHRREV_B16}, 'h', "uh", '-', F(b >> (a & 15))},
    {{V_ASHRREV_I16}, 's', "us", '-', F(b >> (a & 15))},
    {{V_ALIGNBIT_B32}, 'u', "uuu", '-', F(Shr(Shl(a, 32) | b, c & 31))},
    {{V_ALIGNBYTE_B32}, 'u', "uuu", '-', F(Shr(Shl(a, 32) | b, 8 * (c & 3)))},
    {{V_BFE_U32}, 'u', "uuu", '-', F(Bits(a, b & 31, c & 31))},
    {{V_BFE_I32}, 'i', "iuu", '-', F(c & 31 ? SignExtend(a >> (b & 31), c & 31) : 0)},
    {{S_BFE_U32}, 'u', "uu", 'n', F(Bits(a, b & 31, std::min<I>(Bits(b, 16, 7), 32)))},
    {{V_BFM_B32, S_BFM_B32}, 'u', "uu", '-', F(Shl(Shl(1, a & 31) - 1, b & 31))},
    {{V_BFREV_B32, S_BREV_B32}, 'u', "u", '-', F(Mirror(a, 32))},
    {{S_BREV_B64}, 'q', "q", '-', F(Mirror(a, 64))},
    {{V_BCNT_ADD_B32}, 'u', "uu", '-', F(CountBits(a, 32, 1) + b)},
    {{S_BCNT1_I32_B32}, 'u', "u", 'n', F(CountBits(a, 32, 1))},
    {{S_BCNT0_I32_B32}, 'u', "u", 'n', F(CountBits(a, 32, 0))},
    {{S_BCNT1_I32_B64}, 'u', "q", 'n', F(CountBits(a, 64, 1))},
    {{S_BCNT0_I32_B64}, 'u', "q", 'n', F(CountBits(a, 64, 0))},
    {{V_FFBL_B32, S_FF1_I32_B32}, 'u', "u", '-', F(Find(a, 32, 1))},
    {{V_FFBL_B64, S_FF1_I32_B64}, 'u', "q", '-', F(Find(a, 64, 1))},
    {{S_FF0_I32_B32}, 'u', "u", '-', F(Find(a, 32, 0))},
    {{S_FF0_I32_B64}, 'u', "q", '-', F(Find(a, 64, 0))},
    {{V_FFBH_U32, S_FLBIT_I32_B32}, 'u', "u", '-', F(Find(Mirror(a, 32), 32, 1))},
    {{V_FFBH_U64, S_FLBIT_I32_B64}, 'u', "q", '-', F(Find(Mirror(a, 64), 64, 1))},
    {{V_FFBH_I32, S_FLBIT_I32}, 'u', "u", '-', F(LeadingEqual(a, 32))},
    {{V_FFBH_I64, S_FLBIT_I32_I64}, 'u', "q", '-', F(LeadingEqual(a, 64))},
    {{S_SEXT_I32_I8}, 'i', "u", '-', F(SignExtend(a, 8))},
    {{S_SEXT_I32_I16}, 'i', "s", '-', F(a)},
    {{V_PERM_B32}, 'u', "uuu", '-', Permute},

    {{V_MUL_LO_U32, V_MUL_LO_I32, S_MUL_I32}, 'i', "ii", '-', F(a * b)},
    {{V_MUL_HI_I32, S_MUL_HI_I32}, 'i', "ii", '-', F(a * b >> 32)},
    {{V_MUL_HI_U32, S_MUL_HI_U32}, 'u', "uu", '-', F(Shr(uint64_t(a) * b, 32))},
    {{V_MUL_I32_I24}, 'I', "tt", '-', F(a * b)},
    {{V_MUL_U32_U24}, 'U', "mm", '-', F(a * b)},
    {{V_MUL_HI_I32_I24}, 'i', "tt", '-', F(a * b >> 32)},
    {{V_MUL_HI_U32_U24}, 'u', "mm", '-', F(a * b >> 32)},
    {{V_MUL_I32_I16}, 'i', "ss", '-', F(a * b)},
    {{V_MUL_U32_U16}, 'u', "hh", '-', F(a * b)},
    {{V_MUL_LO_I16}, 'S', "ss", '-', F(a * b)},
    {{V_MUL_LO_U16}, 'H', "hh", '-', F(a * b)},
    {{V_MAD_I16, V_MAD_LEGACY_I16}, 'S', "sss", '-', F(a * b + c)},
    {{V_MAD_U16, V_MAD_LEGACY_U16}, 'H', "hhh", '-', F(a * b + c)},
    {{V_MAD_I32_I16}, 'I', "ssi", '-', F(a * b + c)},
    {{V_MAD_U32_U16}, 'U', "hhu", '-', F(a * b + c)},
    {{V_MAD_I32_I24}, 'I', "tti", '-', F(a * b + c)},
    {{V_MAD_U32_U24}, 'U', "mmu", '-', F(a * b + c)},
    {{V_DIV_I32, S_DIV_I32}, 'i', "ii", '-', F(Quotient(a, b))},
    {{V_MOD_I32, S_MOD_I32}, 'i', "ii", '-', F(Remainder(a, b))},
    {{V_DIV_U32, S_DIV_U32}, 'u', "uu", '-', F(b ? a / b : -1)},
    {{V_MOD_U32, S_MOD_U32}, 'u', "uu", '-', F(b ? a % b : -1)},

    {{V_MAX_I32, S_MAX_I32}, 'i', "ii", '>', F(a > b ? a : b)},
    {{V_MAX_U32, S_MAX_U32}, 'u', "uu", '>', F(a > b ? a : b)},
    {{V_MIN_I32, S_MIN_I32}, 'i', "ii", '<', F(a < b ? a : b)},
    {{V_MIN_U32, S_MIN_U32}, 'u', "uu", '<', F(a < b ? a : b)},
    {{V_MAX_I16}, 's', "ss", '-', F(a > b ? a : b)},
    {{V_MAX_U16}, 'h', "hh", '-', F(a > b ? a : b)},
    {{V_MIN_I16}, 's', "ss", '-', F(a < b ? a : b)},
    {{V_MIN_U16}, 'h', "hh", '-', F(a < b ? a : b)},
    {{V_MAX3_I32}, 'i', "iii", '-', F(std::max({a, b, c}))},
    {{V_MAX3_U32}, 'u', "uuu", '-', F(std::max({a, b, c}))},
    {{V_MIN3_I32}, 'i', "iii", '-', F(std::min({a, b, c}))},
    {{V_MIN3_U32}, 'u', "uuu", '-', F(std::min({a, b, c}))},
    {{V_MAX3_I16}, 's', "sss", '-', F(std::max({a, b, c}))},
    {{V_MIN3_U16}, 'h', "hhh", '-', F(std::min({a, b, c}))},
    {{V_MED3_I32}, 'i', "iii", '-', Middle},
    {{V_MED3_U32}, 'u', "uuu", '-', Middle},
    {{V_MED3_I16}, 's', "sss", '-', Middle},
    {{V_MED3_U16}, 'h', "hhh", '-', Middle},

    {{V_SAD_U8}, 'U', "uuu", '-', F(c + Distance(a, b, 8))},
    {{V_MSAD_U8}, 'U', "uuu", '-', F(c + Distance(a, b, 8, true))},
    {{V_SAD_HI_U8}, 'U', "uuu", '-', F(c + (Distance(a, b, 8) << 16))},
    {{V_SAD_U16}, 'U', "uuu", '-', F(c + Distance(a, b, 16))},
    {{V_SAD_U32}, 'U', "uuu", '-', F(c + Distance(a, b, 32))},
};
#undef F

// Runs each opcode on random operands, works out result and condition from its row, and compares
// both with the evaluator's answer.
TEST(Evaluate, Integers) {
  // Reads an operand as its letter says and drops the bits above. The evaluator gets the whole 64
  // bits, so it has to ignore what lies above a narrow source by itself.
  auto read = [](uint64_t x, char type) -> I {
    switch (type) {
      case 's': return int16_t(x);
      case 'h': return uint16_t(x);
      case 't': return SignExtend(x, 24);
      case 'm': return x & 0xFFFFFF;
      case 'i': return int32_t(x);
      case 'u': return uint32_t(x);
      default: return x;
    }
  };
  const RandomCases cases(3000);
  std::mt19937_64 random(cases.first());
  const uint64_t edges[] = {0,
                            1,
                            2,
                            0x7FFF,
                            0x8000,
                            0xFFFF,
                            0x7FFFFF,
                            0x800000,
                            0xFFFFFF,
                            0x7FFFFFFF,
                            0x80000000,
                            0xFFFFFFFF,
                            0x7FFFFFFFFFFFFFFF,
                            0x8000000000000000,
                            ~0ull};
  auto any = [&]() -> uint64_t {
    uint64_t x = random();
    // A third each: one of the 15 edges, a number shifted right by 0 to 63 so that small ones turn
    // up, and plain random bits. The 15 has to follow the length of the list.
    return x % 3 == 0 ? edges[x / 3 % 15] : x % 3 == 1 ? x >> (x / 3 % 64) : x;
  };
  for (const auto& c : kIntegers)
    for (uint32_t opcode : c.opcodes)
      for (uint32_t i = 0; i < cases.count(); ++i) {
        // All three sources are filled even if the opcode reads fewer, so one that it shouldn't
        // read would show in the result.
        SCOperation o = {opcode, {any(), any(), any()}};
        const bool scalar = SCOpcodeTable::Get(opcode).name[0] == 'S';
        // Scalar operations are never clamped here; of the others, every second one is, also where
        // the row says that clamp changes nothing.
        o.clamp = !scalar && i % 2;
        I x[3] = {};
        for (uint32_t k = 0; c.sources[k]; ++k) x[k] = read(o.src[k], c.sources[k]);
        // A letter that tolower changes was a capital, and that is how the clamp below finds out
        // that it applies.
        const char type = tolower(c.result);
        const uint32_t bits = type == 's' || type == 'h' ? 16 : type == 'q' ? 64 : 32;
        const I exact = c.exact(x[0], x[1], x[2]);
        I expected = exact;
        if (o.clamp && type != c.result) {
          const bool isSigned = type == 's' || type == 'i';
          // With 16 signed bits that is 32767 and -32768, with 32 unsigned ones 0xFFFFFFFF and 0.
          // No row has a capital Q; 64 bits would shift too far here.
          const I most = (I(1) << (bits - isSigned)) - 1, least = isSigned ? -most - 1 : 0;
          expected = std::min(std::max(exact, least), most);
        }
        // Back to a bit pattern: -1 in 16 bits is 0xFFFF. All 64 bits are passed on as they are,
        // since Bits can't take so many.
        const uint64_t result = bits == 64 ? expected : Bits(expected, 0, bits);
        // Overflow means that the exact result changes when it is read back in its type:
        // 0xFFFFFFFF + 1 reads as 0. It is asked of the exact number and not of the clamped one,
        // so clamping doesn't hide a carry.
        const bool cond = c.cond == 'n' ? result != 0 : c.cond == 'o' ? read(exact, type) != exact
                          : c.cond == '>' ? x[0] > x[1] : c.cond == '<' && x[0] < x[1];
        SCValue value;
        ASSERT_TRUE(scalar ? EvaluateScalar(opcode, o.src[0], o.src[1], false, &value) : EvaluateVector(o, &value))
            << opcode;
        ASSERT_EQ(result, value.bits) << SCOpcodeTable::Get(opcode).name << std::hex << " " << o.src[0] << " "
                                      << o.src[1] << " " << o.src[2] << " " << o.clamp;
        // Vector operations without a carry have no condition to compare. For scalar rows marked
        // with - it must be false.
        if (scalar || SCOpcodeTable::Get(opcode).writesCarry) {
          ASSERT_EQ(cond, value.cond) << SCOpcodeTable::Get(opcode).name;
        }
      }
}

// Where halves are approximated, only what the chip gives exactly is known: it must be right, and the special numbers
// among it.
TEST(Evaluate, ApproximatedHalves) {
  const double infinity = HUGE_VAL;
  // known keeps an evaluator that declines too much from passing. Zeros, infinities and NaNs alone
  // make 2 + 2 + 2046 = 2050 halves. For roots and logarithms nearly all negative numbers are
  // added, about 32000 more, because their result is a NaN for certain.
  const struct {
    uint32_t opcode;
    double (*host)(double);
    uint32_t known;                 // at least
  } cases[] = {
      {V_RCP_F16, [](double x) { return 1 / x; }, 2100},
      {V_RSQ_F16, [](double x) { return 1 / sqrt(x); }, 33000},
      {V_SQRT_F16, [](double x) { return sqrt(x); }, 33000},
      {V_LOG_F16, [](double x) { return log2(x); }, 33000},
      {V_EXP_F16, [](double x) { return exp2(x); }, 2100},
      {V_SIN_F16, [](double x) { return sin(2 * M_PI * x); }, 2100},
      {V_COS_F16, [](double x) { return cos(2 * M_PI * x); }, 2100},
  };
  for (const auto& c : cases)
    for (bool widens : {false, true}) {
      uint32_t known = 0;
      for (uint32_t h = 0; h < 0x10000; ++h) {
        // Denormals have exponent zero and a fraction. Special are both zeros, and everything with
        // the highest exponent: infinities and NaNs.
        const bool denormal = !(h & 0x7C00) && (h & 0x3FF), special = !(h & 0x7FFF) || (h & 0x7C00) == 0x7C00;
        // Unless halves are widened, a denormal operand counts as a zero of its sign, so just the
        // sign bit goes to the host.
        double x = HalfToDouble(denormal && !widens ? h & 0x8000 : h), expected = c.host(x);
        if (c.opcode == V_RSQ_F16 && x == 0) expected = copysign(infinity, x);
        if (fabs(expected) < 1 / 16384.0 && !widens) expected = 0;            // denormals are flushed
        // 65504 is the largest half; what the host finds beyond it is an infinity of the same
        // sign.
        if (fabs(expected) > 65504) expected = copysign(infinity, expected);
        SCOperation operation = {c.opcode, {h}};
        operation.modes.widensHalves = widens;
        SCValue value;
        const bool answers = EvaluateVector(operation, &value);
        // The evaluator may decline a number, but not a special one. Those it declines are skipped
        // and not counted.
        ASSERT_TRUE(answers || !special) << c.opcode << " " << h;
        if (!answers) continue;
        ++known;
        const double result = HalfToDouble(value.bits);
        // NaNs and infinities come first, since a distance to them says nothing. The small
        // tolerance for the others also covers the host, whose sine of half a turn isn't quite 0.
        if (expected != expected) ASSERT_TRUE(result != result) << c.opcode << " " << h;
        else if (fabs(expected) == infinity) ASSERT_EQ(expected, result) << c.opcode << " " << h;
        else ASSERT_NEAR(expected, result, widens ? 3e-8 : 1e-9) << c.opcode << " " << h;   // half the least half
      }
      EXPECT_LE(c.known, known) << c.opcode;
    }
}

// Where minimum and maximum flush denormals, too, a signaling NaN is no number either.
TEST(Evaluate, MaximumOfASignalingNaN) {
  for (bool flushes : {false, true}) {
    // The first operand is a signaling NaN and the second 1. In IEEE mode the result is that NaN
    // made quiet, 0x7F800001 with bit 22 set, and not the 1; flushing must make no difference.
    SCOperation max = {V_MAX_F32, {0x7F800001, 0x3F800000}};
    max.modes.f32.ieee = true;
    max.modes.minMaxFlushes = flushes;
    SCValue value;
    ASSERT_TRUE(EvaluateVector(max, &value));
    EXPECT_EQ(0x7FC00001u, value.bits);
  }
}

TEST(Evaluate, Vector) {
  constexpr uint32_t kNaN = 0x7FC00000, kSignaling = 0x7F800001, kOne = 0x3F800000;
  // After the sources come, by position, the incoming condition, a bit per source for negation and
  // one for the absolute value, clamp, and the output modifier. A cond of -1 isn't compared.
  const struct {
    SCOperation operation;
    uint64_t bits;
    int cond = -1;
  } cases[] = {
      {{V_ADD_CO_U32, {0xFFFFFFFF, 1}}, 0, 1},
      {{V_ADD_CO_U32, {0xFFFFFFFF, 1}, false, 0, 0, true}, 0xFFFFFFFF, 1},
      {{V_ADD_I32, {0x7FFFFFFF, 1}, false, 0, 0, true}, 0x7FFFFFFF},
      {{V_ADD_I32, {0x7FFFFFFF, 1}}, 0x80000000},
      {{V_SUB_U16, {1, 2}, false, 0, 0, true}, 0},
      {{V_SUBREV_CO_U32, {2, 1}}, 0xFFFFFFFF, 1},
      {{V_ADDC_CO_U32, {0xFFFFFFFF, 0}, true}, 0, 1},
      {{V_BFE_I32, {0xF0, 4, 4}}, 0xFFFFFFFF},
      {{V_BFE_U32, {0xF0, 4, 0}}, 0},
      {{V_PERM_B32, {0x44332211, 0x88776655, 0x0C0D0804}}, 0x00FF0011},
      {{V_DIV_I32, {7, 0}}, 0x7FFFFFFF},
      {{V_DIV_I32, {0x80000000, 0xFFFFFFFF}}, 0x7FFFFFFF},
      {{V_MOD_U32, {7, 0}}, 0xFFFFFFFF},
      {{V_MAX3_I16, {1, 3, 2}}, 3},
      {{V_MED3_I32, {1, 0xFFFFFFFF, 2}}, 1},
      {{V_LSHLREV_B32, {4, 1}}, 16},
      {{V_LSHL_B32, {4, 1}}, 8},
      {{V_MAD_U64_U32, {0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFFFFFFFFFF}}, 0xFFFFFFFE00000000, 1},
      {{V_SAD_U8, {0x01020304, 0x04030201, 10}}, 18},
      {{V_CNDMASK_B32, {1, 2}, true}, 2},
      {{V_SUBREV_F16, {0x3C00, 0x4000}}, 0x3C00},
      {{V_SUB_F32, {kOne, 0x40000000}}, 0xBF800000},
      {{V_ADD_F32, {kOne, kOne}, false, 1, 1}, 0},                                   // -|1| + 1
      {{V_MUL_F32, {0xBF800000, 0}}, 0x80000000},
      {{V_MUL_LEGACY_F32, {0, 0x7F800000}}, 0},
      {{V_MUL_F32, {0, 0x7F800000}}, 0xFFC00000},
      {{V_MIN_F32, {kNaN, kOne}}, kOne},
      {{V_MAX_F32, {0x80000000, 0}}, 0},
      {{V_MED3_F32, {kOne, kNaN, 0x40400000}}, kOne},
      {{V_MAX_F32, {0x80000000, 0}, false, 0, 0, true}, 0},
      {{V_MOV_B32, {0x3F800001}, false, 0, 0, true}, kOne},
      {{V_MOV_B32, {kOne}, false, 0, 0, false, 1}, 0x40000000},
      {{V_MOV_B32, {kNaN}, false, 0, 0, true}, 0},
      {{V_FRACT_F32, {0xAEDBE6FF}}, 0x3F7FFFFF},                                     // -1e-10
      {{V_FREXP_EXP_I32_F32, {0x7F800000}}, 0xFFFFFFFF},
      {{V_FREXP_EXP_I32_F32, {kOne}}, 1},
      {{V_FREXP_MANT_F32, {0x7F800000}}, 0xFFC00000},
      {{V_FREXP_MANT_F32, {0x40C00000}}, 0x3F400000},
      {{V_LDEXP_F32, {kOne, 2000}}, 0x7F800000},
      {{V_RNDNE_F32, {0x40200000}}, 0x40000000},
      {{V_RNDNE_F32, {0xC0200000}}, 0xC0000000},
      {{V_DIV_SCALE_F32, {kOne, kOne, 0x71800000}}, 0x5F800000, 1},
      {{V_DIV_FIXUP_F32, {0, 0, kOne}}, 0x7F800000},
      {{V_DIV_FIXUP_F32, {0, 0, 0}}, 0xFFC00000},
      {{V_CVT_F16_F32, {0x477FF000}}, 0x7C00},
      {{V_CVT_F16_F32, {0x33000000}}, 0},
      {{V_CVT_F16_F32, {kSignaling}}, 0x7E00},
      {{V_CVT_I32_F32, {0x4F000000}}, 0x7FFFFFFF},
      {{V_CVT_I32_F32, {0xCF000000}}, 0x80000000},
      {{V_CVT_I32_F32, {kNaN}}, 0},
      {{V_CVT_U32_F32, {0xBF000000}}, 0},
      {{V_CVT_F32_I32, {0x80000000}}, 0xCF000000},
      {{V_CVT_F64_I32, {0x80000000}}, 0xC1E0000000000000},
      {{V_CVT_F32_U32, {0xFFFFFFFF}}, 0x4F800000},
      {{V_CVT_RPI_I32_F32, {0x40200000}}, 3},
      {{V_CVT_RPI_I32_F32, {0xC0200000}}, 0xFFFFFFFE},
      {{V_CVT_RPI_I32_F32, {0x3EFFFFFF}}, 0},
      {{V_CVT_OFF_F32_I4, {8}}, 0xBF000000},
      {{V_CVT_OFF_F32_I4, {7}}, 0x3EE00000},
      {{V_CVT_PKNORM_I16_F32, {0x3F000000, 0xC0000000}}, 0x80014000},
      {{V_CVT_PK_U16_U32, {70000, 5}}, 0x0005FFFF},
      {{V_RCP_CLAMP_F32, {0}}, 0x7F7FFFFF},
      {{V_RCP_F32, {0x80000000}}, 0xFF800000},
      {{V_RCP_LEGACY_F32, {0}}, 0},
      {{V_RCP_F32, {0x40000000}}, 0x3F000000},
      {{V_RCP_F32, {0x7F000000}}, 0},
      {{V_RSQ_F32, {0x40800000}}, 0x3F000000},
      {{V_RSQ_F32, {0xBF800000}}, 0xFFC00000},
      {{V_SQRT_PRECISE_F32, {0xBF800000}}, kNaN},
      {{V_SQRT_PRECISE_F32, {0x40000000}}, 0x3FB504F3},
      {{V_LOG_CLAMP_F32, {0}}, 0xFF7FFFFF},
      {{V_LOG_F32, {0x41000000}}, 0x40400000},
      {{V_EXP_F32, {0xFF800000}}, 0},
      {{V_EXP_F32, {0x40400000}}, 0x41000000},
      {{V_EXP_F32, {0x43000000}}, 0x7F800000},
      {{V_SIN_F32, {0x3E800000}}, kOne},
      {{V_COS_F32, {0x3F000000}}, 0xBF800000},
      {{V_COS_F32, {0x3E800000}}, 0},
      {{V_TRIG_PREOP_F64, {0x3FF0000000000000, 0}}, 0x3FE45F306DC9C882},
  };
  for (const auto& c : cases) {
    // A copy, as the table is constant. An output modifier is tried with denormal results flushed;
    // the modifier 1 doubles, so that 1.0 becomes 2.0.
    SCOperation operation = c.operation;
    if (operation.outputModifier) operation.modes.f32.denormOut = false;
    SCValue result;
    const char* name = SCOpcodeTable::Get(operation.opcode).name;
    EXPECT_TRUE(EvaluateVector(operation, &result)) << name;
    EXPECT_EQ(c.bits, result.bits) << name << std::hex << " " << operation.src[0];
    EXPECT_TRUE(c.cond < 0 || c.cond == result.cond) << name;
  }
  // What the chip approximates, and what depends on the lane.
  for (uint32_t opcode : {V_RCP_F32, V_SQRT_F32, V_LOG_F32, V_EXP_F32, V_SIN_F32, V_MBCNT_LO_B32}) {
    // 0x3FC00001 is the float right above 1.5, where these functions have no exact result. The
    // evaluator must decline and not answer with a guess of the host.
    SCValue result;
    EXPECT_FALSE(EvaluateVector({opcode, {0x3FC00001}}, &result)) << opcode;
  }
}

TEST(Evaluate, Modes) {
  SCOperation add = {V_ADD_F32, {0x3F800000, 0xBF800000}};
  SCValue result;
  // Mode 2 rounds down, and there the sum of 1 and -1 is -0 instead of 0.
  add.modes.SetRounding(2, 0);
  EvaluateVector(add, &result);
  EXPECT_EQ(0x80000000, result.bits);                                  // 1 - 1, down
  // The smallest normal number times 0.5 is the denormal 0x00400000. It is evaluated once as it is
  // and then with its results flushed to 0.
  SCOperation denormal = {V_MUL_F32, {0x00800000, 0x3F000000}};
  EvaluateVector(denormal, &result);
  EXPECT_EQ(0x00400000u, result.bits);
  denormal.modes.SetDenormals(1, 3);                                   // results are flushed
  EvaluateVector(denormal, &result);
  EXPECT_EQ(0u, result.bits);
  // 65504 + 65504 is too large for a half and becomes an infinity. With overflowToMax below, it
  // stays at the largest half, 0x7BFF.
  SCOperation half = {V_ADD_F16, {0x7BFF, 0x7BFF}};
  EvaluateVector(half, &result);
  EXPECT_EQ(0x7C00u, result.bits);
  for (const SCOperation& o : {half, SCOperation{V_EXP_F16, {0x4C00}}}) {   // 2 to the 16th
    SCOperation bounded = o;
    bounded.modes.f16.overflowToMax = true;
    EvaluateVector(bounded, &result);
    EXPECT_EQ(0x7BFFu, result.bits) << o.opcode;
  }
  // A bit less than the smallest normal number: only halves are rounded to it where denormals are flushed.
  SCOperation nearHalf = {V_MUL_F16, {0x07FF, 0x3800}}, nearFloat = {V_MUL_F32, {0x00FFFFFF, 0x3F000000}};
  // In units of the least half, 0x07FF is 2047 and its product with 0.5 is 1023.5. That rounds to
  // 1024, the smallest normal half 0x0400. The float is just as close to its smallest normal
  // number, but is flushed to 0.
  for (SCOperation* o : {&nearHalf, &nearFloat}) {
    o->modes.SetDenormals(0, 0);
    EvaluateVector(*o, &result);
    EXPECT_EQ(o == &nearHalf ? 0x0400u : 0, result.bits);
  }
  // What has several instructions on chips: exact roots hold denormals, and a bound makes a NaN the lowest number.
  SCOperation root = {V_SQRT_PRECISE_F32, {0x400}}, reciprocal = {V_RCP_CLAMP_F32, {0x7FC00000}};
  root.modes.SetDenormals(0, 0);
  EvaluateVector(root, &result);
  // The operand is 2 to the -139th, a denormal, and its root 2 to the -69.5th. If the operand were
  // flushed, this would be 0.
  EXPECT_EQ(0x1CB504F3u, result.bits);
  for (bool behind : {false, true}) {
    reciprocal.modes.boundsBehind = behind;
    EvaluateVector(reciprocal, &result);
    // With the bound as a step behind the reciprocal, a NaN comes out as the largest negative
    // number; otherwise it stays a NaN.
    EXPECT_EQ(behind ? 0xFF7FFFFF : 0x7FC00000, result.bits);
  }
}

TEST(Evaluate, Scalar) {
  // The bit field opcodes have both numbers in b: the first bit below and the width from bit 16
  // on. So 4 << 16 | 4 takes the F out of 0xF0 and, signed, extends it to 0xFFFFFFFF; a width of
  // 40 reaches past the top and still gives 0xF. A cond of -1 isn't compared.
  const struct {
    uint32_t opcode;
    uint64_t a, b;
    bool carry;
    uint64_t bits;
    int cond;
  } cases[] = {
      {S_DIV_I32, 5, 0, false, 0x7FFFFFFF, -1},
      {S_DIV_I32, 0xFFFFFFFB, 0, false, 0x80000000, -1},
      {S_BFE_I32, 0xF0, 4 << 16 | 4, false, 0xFFFFFFFF, 1},
      {S_BFE_U32, 0xF0, 40 << 16 | 4, false, 0xF, 1},
      {S_BFE_I64, 0xF000000000, uint64_t(4 << 16 | 36), false, ~0ull, 1},
      {S_FLBIT_I32, 0xFFFF0000, 0, false, 16, -1},
      {S_FLBIT_I32, 0xFFFFFFFF, 0, false, 0xFFFFFFFF, -1},
      {S_FLBIT_I32_B32, 1, 0, false, 31, -1},
      {S_ADDC_U32, 0xFFFFFFFF, 0, true, 0, 1},
      {S_SUBB_U32, 0, 0, true, 0xFFFFFFFF, 1},
      {S_ADD_I32, 0x7FFFFFFF, 1, false, 0x80000000, 1},
      {S_BREV_B32, 1, 0, false, 0x80000000, -1},
      {S_WQM_B32, 0x100, 0, false, 0xF00, 1},
      {S_LSHL4_ADD_U32, 0x10000000, 1, false, 1, 1},
      {S_MUL_HI_I32, 0xFFFFFFFF, 2, false, 0xFFFFFFFF, -1},
      {S_ANDN2_B64, ~0ull, ~0ull, false, 0, 0},
  };
  for (const auto& c : cases) {
    SCValue result;
    EXPECT_TRUE(EvaluateScalar(c.opcode, c.a, c.b, c.carry, &result));
    EXPECT_EQ(c.bits, result.bits) << c.opcode;
    EXPECT_TRUE(c.cond < 0 || c.cond == result.cond) << c.opcode;
  }
  SCValue result;
  EXPECT_FALSE(EvaluateScalar(S_BITSET0_B32, 0, 0, false, &result));   // changes what it doesn't read
}

TEST(Evaluate, Compares) {
  // With denormals flushed, the least denormal, 1, equals 0. The same operands are compared
  // without this too, and there it is greater.
  SCFloatModes flush;
  flush.SetDenormals(0, 0);
  // The outcome is which relation holds, not the answer to a condition. A class compare gives
  // form::Class or 0: a signaling NaN fits bit 0 of the mask but not bit 1, and a negative half
  // zero fits bit 5. An opcode that compares nothing gives -1.
  const struct {
    SCOperation operation;
    int32_t outcome;
  } cases[] = {
      {{V_CMP_I32, {0xFFFFFFFF, 1}}, form::Less},
      {{V_CMP_U32, {0xFFFFFFFF, 1}}, form::Greater},
      {{V_CMP_I64, {0x100000000, ~0ull}}, form::Greater},
      {{V_CMP_U64, {0x100000000, ~0ull}}, form::Less},
      {{V_CMP_F32, {1, 0}}, form::Greater},
      {{V_CMP_F32, {1, 0}, false, 0, 0, false, 0, flush}, form::Equal},
      {{V_CMP_F32, {0x80000000, 0}}, form::Equal},
      {{V_CMP_F32, {0x7FC00000, 0}}, form::Unordered},
      {{V_CMP_F32, {0x3F800000, 0x3F800000}, false, 1}, form::Less},
      {{V_CMP_CLASS_F32, {0x7F800001, 1}}, form::Class},
      {{V_CMP_CLASS_F32, {0x7F800001, 2}}, 0},
      {{V_CMP_CLASS_F16, {0x8000, 32}}, form::Class},
      {{V_ADD_F32, {0, 0}}, -1},
  };
  for (const auto& c : cases)
    EXPECT_EQ(c.outcome, CompareValues(c.operation)) << c.operation.opcode << " " << c.operation.src[0];
}

// Puts the constants that an instruction reads into registers, and knows what these hold.
struct KnownRegisters : SCKnownValues {
  explicit KnownRegisters(SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      if (!inst->GetSrc(i)->IsImm()) continue;
      // Made in the arena of the instruction, which refers to the operand from now on.
      SCOperand* value = new (inst->arena) SCOperand();
      value->kind = kind::VectorTemp, value->size = 8, value->reg = i;
      // The immediate has to be read before the next line takes its operand out of the
      // instruction.
      values[value] = inst->GetSrc(i)->imm;
      inst->ReplaceSrcOperand(i, value);
    }
  }
  // Fills the words from the lowest up: 64 bits in the first two, zeros behind. False means that
  // the operand isn't one of those that the constructor made.
  bool GetValue(const SCOperand* value, uint32_t (&words)[4]) const override {
    if (!values.count(value)) return false;
    words[0] = values.at(value), words[1] = values.at(value) >> 32, words[2] = words[3] = 0;
    return true;
  }
  std::map<const SCOperand*, uint64_t> values;
};

TEST(Evaluate, Instructions) {
  sctest::Client client;
  Compiler compiler(client.Info(), 7);
  compiler.targetInfo = SCTargetInfo::Create(&compiler);
  // Rows with known = false must be declined: they read a register or memory, or select by a mask
  // that is set for half of the lanes only. Some of the others check parts: 0x1F0 & 0xFFF with
  // resultExtend=-8 keeps 0xF0 and extends its sign to 0xFFFFFFF0, and an F16 sum written to the
  // upper half leaves 0x1234 below.
  const struct {
    const char* text;
    uint64_t bits;
    bool known = true, cond = false;
  } cases[] = {
      {"v1 = V_ADD_F32 -(0x3F800000), 0x40000000", 0x3F800000},
      {"v1 = V_ADD_CO_U32 sext(0xFFFF:2), 1", 0, true, true},
      {"v1 = V_CNDMASK_B32 1, 2, 0xFFFFFFFFFFFFFFFF:8", 2},
      {"v1 = V_CNDMASK_B32 1, 2, 0xFFFFFFFF:8", 0, false},
      {"p1 = V_CMP_U32 1, 2 {condition=5}", 0, true, true},
      {"p1 = V_CMP_F32 0x7FC00000, 0 {condition=2}", 0, true, true},
      {"p1 = V_CMP_F32 0x7FC00000, 0 {condition=7}", 0},
      {"p1 = V_CMP_I32 1, 2 {condition=7}", 0, false},
      {"v1 = V_ADD_F16 0x3C00:2, 0x3C00:2, 0x1234 {write=2/2}", 0x40001234},
      {"v1 = V_AND_B32 0x1F0, 0xFFF {resultExtend=-8}", 0xFFFFFFF0},
      {"s1 = S_ADDC_U32 0xFFFFFFFF, 0, 1:8", 0, true, true},
      {"S_CMP_I32 1, 2 {condition=2}", 0, true, true},
      {"v1 = V_ADD_F32 v0, 0", 0, false},
      {"v1 = BUFFER_LOAD_DWORD 0, 0, 0", 0, false},
  };
  for (const auto& c : cases) {
    std::string error;
    // Each line becomes the only instruction of a program with one block, so the first instruction
    // is the one to evaluate.
    SCCFG* cfg = ReadCFG(&compiler, std::string("func main b0 b0\nb0 in main:\n") + c.text, &error);
    ASSERT_TRUE(cfg) << error << " " << c.text;
    SCInst* inst = cfg->blocks.First()->GetFirstInst();
    SCValue result;
    EXPECT_EQ(c.known, EvaluateConstant(inst, &result)) << c.text;
    if (!c.known) continue;
    EXPECT_EQ(c.bits, result.bits) << c.text;
    EXPECT_EQ(c.cond, result.cond) << c.text;

    // Must come after the evaluation above, as it takes the constants out of the instruction. From
    // here on it can't be evaluated without known, and with it has to give the same result.
    const KnownRegisters known(inst);
    EXPECT_FALSE(EvaluateConstant(inst, &result)) << c.text;
    EXPECT_TRUE(EvaluateConstant(inst, &result, &known)) << c.text;
    EXPECT_EQ(c.bits, result.bits) << c.text;
    EXPECT_EQ(c.cond, result.cond) << c.text;
  }
}

// A part that no whole register holds is read only by instructions that extend it.
TEST(Evaluate, PartsOfKnownValues) {
  // Claims to know any operand and gives four words: 0x01020304, 0x02040608, 0x0306090C and
  // 0x04080C10. As all bytes in question differ, a result tells which part was read.
  struct Known : SCKnownValues {
    bool GetValue(const SCOperand*, uint32_t (&words)[4]) const override {
      for (uint32_t i = 0; i < 4; ++i) words[i] = 0x01020304 * (i + 1);
      return true;
    }
  } known;
  sctest::ComputeShader shader(7);
  // The brackets hold the first byte and the size. [12:4] is the last of the four words, [16:4]
  // lies behind them, and [2:4] is spread over two registers, so the last two are declined. Byte 9
  // is 0x09 in the third word, and its upper half is 0x0306.
  const struct {
    const char* source;
    int64_t value;   // -1: it isn't read
  } cases[] = {{"v0[4:4]", 0x02040608}, {"v0[12:4]", 0x04080C10}, {"v0[16:4]", -1}, {"v0[2:4]", -1},
               {"zext(v0[9:1])", 0x09}, {"zext(v0[10:2])", 0x0306}, {"s1", 0x01020304}};
  for (const auto& c : cases) {
    // v0 gets a definition of 32 bytes first, and GetNextInst steps over it to the addition.
    // Adding 0 makes the result the part itself.
    SCCFG* cfg = shader.Read(std::string("  v0:32 = UNDEFINED\n  v1 = V_ADD_U32 ") + c.source + ", 0\n  S_ENDPGM");
    SCValue result;
    ASSERT_EQ(c.value >= 0, EvaluateConstant(cfg->GetMainEntryBlock()->GetFirstInst()->GetNextInst(), &result, &known))
        << c.source;
    // Where nothing could be read, result holds no answer to compare.
    if (c.value >= 0) {
      EXPECT_EQ(uint64_t(c.value), result.bits) << c.source;
    }
  }
}

}  // namespace
