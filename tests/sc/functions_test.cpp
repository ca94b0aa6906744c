// Functions of floats, and of bits, that chips compute in several steps: as the host computes them.
#include <math.h>
#include <string.h>

#include <random>

#include "random_cases.h"
#include "sc/families.h"
#include "sc/one_operation.h"

namespace {

// One row for OfFloats. Sizes are in bytes; the host computes in double whatever they are, and a
// function of one source gets 0 as y.
struct Function {
  const char* code;
  std::vector<uint32_t> sources;
  uint32_t result;
  double tolerance;                          // relative, or absolute near 0; 0: the same bits
  double (*compute)(double x, double y);
  // The lower end is also a switch: at -100 the first ten lanes get special numbers instead, so a
  // row with another limit, even -99, keeps infinities and NaN out of its sources.
  std::vector<double> from = {-100, 100};    // the range of random sources
};

// Copies bits, not the number: 1.0f becomes 0x3F800000 as a uint32_t. The smaller size decides how
// much is copied, and the rest stays 0.
template <class To, class From>
To As(From from) {
  To to = 0;
  memcpy(&to, &from, std::min(sizeof to, sizeof from));
  return to;
}
// A normal half is its fraction plus 1024, scaled by the exponent less 25: 0x4200 has exponent 16
// and fraction 512, and 1536 * 2^-9 is 3. With exponent 0 there is no 1024, and the fraction
// counts steps of 2^-24.
double HalfToDouble(uint16_t h) {
  const int exponent = h >> 10 & 31, fraction = h & 1023;
  double value = exponent == 31 ? (fraction ? NAN : INFINITY) : exponent ? ldexp(1024 + fraction, exponent - 25) : ldexp(fraction, -24);
  return h >> 15 ? -value : value;
}
uint16_t DoubleToHalf(double x) {            // of numbers that a half can hold, nearest even
  if (isnan(x)) return 0x7E00;
  const uint16_t sign = signbit(x) ? 0x8000 : 0;
  x = fabs(x);
  if (x == 0) return sign;
  // The largest finite half is 65504 and the next step would be 65536; from the middle, 65520,
  // rounding to even goes up to infinity.
  if (x >= 65520) return sign | 0x7C00;
  int exponent;
  frexp(x, &exponent);
  // frexp gives a mantissa from 0.5 up to 1, so the smallest normal half, 2^-14, has exponent -13.
  // Smaller numbers are held there and become subnormal, in steps of 2^-24.
  exponent = std::max(exponent, -13);
  const int fraction = nearbyint(ldexp(x, 11 - exponent));
  // This must add, not combine bits: the fraction of a normal number still has its leading 1024,
  // which raises the exponent field by one. 1.0 gives (14 << 10) + 1024, or 0x3C00. A fraction
  // rounded up to 2048 carries on in the same way.
  return sign | (((exponent + 13) << 10) + fraction);
}
// Rounds to the given size and returns the bits with zeros above. What isn't 8 or 4 bytes is taken
// as a half, made from the double directly because a step through float would round twice.
uint64_t Bits(double x, uint32_t bytes) {
  return bytes == 8 ? As<uint64_t>(x) : bytes == 4 ? As<uint32_t>(float(x)) : DoubleToHalf(x);
}
double Value(uint64_t bits, uint32_t bytes) {
  return bytes == 8 ? As<double>(bits) : bytes == 4 ? As<float>(uint32_t(bits)) : HalfToDouble(bits);
}

// A tolerance of 0 asks for the correctly rounded result. The host has it even after rounding from
// double to a smaller size: sums and products of halves are exact in double, and for quotients and
// roots of floats it has digits enough. V_ACOS and V_ASIN go to 1.1 to meet NaN, too.
const Function kFunctions[] = {
    {"V_ACOS_F32 %0", {4}, 4, 1e-4, [](double x, double) { return acos(x); }, {-1.1, 1.1}},
    {"V_ASIN_F32 %0", {4}, 4, 1e-4, [](double x, double) { return asin(x); }, {-1.1, 1.1}},
    {"V_ATAN_F32 %0", {4}, 4, 1e-5, [](double x, double) { return atan(x); }},
    {"V_ATAN2_F32 %0, %1", {4, 4}, 4, 1e-5, [](double y, double x) { return atan2(y, x); }, {-99, 99}},
    {"V_COSH_F32 %0", {4}, 4, 1e-5, [](double x, double) { return cosh(x); }, {-20, 20}},
    {"V_SINH_F32 %0", {4}, 4, 1e-5, [](double x, double) { return sinh(x); }, {-20, 20}},
    {"V_TANH_F32 %0", {4}, 4, 1e-5, [](double x, double) { return tanh(x); }},
    {"V_SIN_RAD_F32 %0", {4}, 4, 1e-4, [](double x, double) { return sin(x); }},
    {"V_COS_RAD_F32 %0", {4}, 4, 1e-4, [](double x, double) { return cos(x); }},
    {"V_SIN_RAD_F16 %0", {2}, 2, 2e-2, [](double x, double) { return sin(x); }, {-3, 3}},
    {"V_EXPE_F16 %0", {2}, 2, 1e-2, [](double x, double) { return exp(x); }, {-5, 5}},
    {"V_LN_F16 %0", {2}, 2, 1e-2, [](double x, double) { return log(x); }, {0.1, 1000}},
    {"V_ATAN_F16 %0", {2}, 2, 1e-2, [](double x, double) { return atan(x); }},
    {"V_FLOOR_F16 %0", {2}, 2, 0, [](double x, double) { return floor(x); }},
    {"V_ADD_F16 %0, %1", {2, 2}, 2, 0, [](double x, double y) { return x + y; }},
    {"V_MUL_F16 -%0, %1", {2, 2}, 2, 0, [](double x, double y) { return -x * y; }},
    {"V_FLOOR_F64 %0", {8}, 8, 0, [](double x, double) { return floor(x); }},
    {"V_CEIL_F64 %0", {8}, 8, 0, [](double x, double) { return ceil(x); }},
    {"V_TRUNC_F64 %0", {8}, 8, 0, [](double x, double) { return trunc(x); }},
    {"V_RNDNE_F64 %0", {8}, 8, 0, [](double x, double) { return nearbyint(x); }},
    {"V_FRACT_F32 %0", {4}, 4, 1e-5, [](double x, double) { return x - floor(x); }},
    {"V_FRACT_F64 %0", {8}, 8, 1e-12, [](double x, double) { return x - floor(x); }},
    {"V_DIV_PRECISE_F32 %0, %1", {4, 4}, 4, 0, [](double x, double y) { return x / y; }},
    {"V_DIV_F32 %0, %1", {4, 4}, 4, 1e-6, [](double x, double y) { return x / y; }},
    {"V_DIV_SCALED_F32 %0, %1", {4, 4}, 4, 1e-6, [](double x, double y) { return x / y; }},
    {"V_DIV_F64 %0, %1", {8, 8}, 8, 0, [](double x, double y) { return x / y; }},
    {"V_DIV_PRECISE_F16 %0, %1", {2, 2}, 2, 0, [](double x, double y) { return x / y; }},
    {"V_SQRT_PRECISE_F32 %0", {4}, 4, 0, [](double x, double) { return sqrt(x); }},
    {"V_SQRT_PRECISE_F64 %0", {8}, 8, 0, [](double x, double) { return sqrt(x); }},
};

TEST(Functions, OfFloats) {
  for (uint32_t seed : RandomCases(7))
    for (const Function& f : kFunctions) {
      const uint32_t family = 1 + seed % 7;
      // A new generator for each function keeps its sources the same when other rows of the table
      // change.
      std::mt19937 random(seed);
      std::vector<std::vector<uint64_t>> values(f.sources.size(), std::vector<uint64_t>(64));
      for (uint32_t i = 0; i < f.sources.size(); ++i)
        for (uint32_t lane = 0; lane < 64; ++lane) {
          constexpr double kSpecial[] = {0, -0.0, 1, -1, 0.5, -2.5, 3, INFINITY, -INFINITY, NAN};
          const double x = std::uniform_real_distribution<double>(f.from[0], f.from[1])(random);
          // The first source goes through the ten special numbers in order; a second one draws
          // from the first nine, so it's never NaN. The other lanes take x.
          values[i][lane] = Bits(lane < 10 && f.from[0] == -100 ? kSpecial[i ? random() % 9 : lane] : x, f.sources[i]);
        }
      sctest::OneOperation operation(family, f.code, f.sources, f.result);
      const std::vector<uint64_t> results = operation.Run(values);
      for (uint32_t lane = 0; lane < results.size(); ++lane) {
        // The sources are read back from their bits, so that the host starts from the rounded
        // numbers that the chip got.
        const double x = Value(values[0][lane], f.sources[0]), y = values.size() > 1 ? Value(values[1][lane], f.sources[1]) : 0;
        const double expected = Value(Bits(f.compute(x, y), f.result), f.result), result = Value(results[lane], f.result);
        // NaN equals nothing and the difference of infinities is NaN, so neither may reach the
        // tolerance. That is relative above 1 and absolute below: 1e-5 allows 0.01 at 1000, but
        // 1e-5 at 0.001.
        const bool same = isnan(expected) ? isnan(result)
                          : f.tolerance && !isinf(expected)
                              ? fabs(result - expected) <= f.tolerance * std::max(1.0, fabs(expected))
                              : result == expected && signbit(result) == signbit(expected);
        EXPECT_TRUE(same) << family << " " << f.code << " of " << x << ", " << y << ": " << result << ", not " << expected;
      }
    }
}

struct Conversion {
  const char* code;
  uint32_t source, result;
  uint64_t x, expected;
};

TEST(Functions, OfBitsAndWideNumbers) {
  // 2^53 + 1 lies between two doubles and rounds to the even one, 2^53. Numbers beyond an
  // integer's range give its nearest end. FFBH counts from the top, so 0x100 in 64 bits gives 63 -
  // 8 = 55, and FFBL from the bottom; both give all ones if they find nothing. The signed kind
  // seeks the first bit unlike the sign.
  const Conversion cases[] = {
      {"V_CVT_F64_U64 %0", 8, 8, ~uint64_t(0), 0x43F0000000000000},
      {"V_CVT_F64_U64 %0", 8, 8, 0x20000000000001, 0x4340000000000000},
      {"V_CVT_F64_I64 %0", 8, 8, -uint64_t(3) << 40, 0xC288000000000000},
      {"V_CVT_F64_I64 %0 {clamp=1}", 8, 8, 5, 0x3FF0000000000000},
      {"V_CVT_I64_F64 %0", 8, 8, 0xC288000000000000, -uint64_t(3) << 40},
      {"V_CVT_I64_F64 %0", 8, 8, 0xBFE0000000000000, 0},                                  // -0.5
      {"V_CVT_I64_F64 %0", 8, 8, 0xC3E0000000000000, uint64_t(1) << 63},                  // -2^63
      {"V_CVT_I64_F64 %0", 8, 8, 0x43E0000000000000, ~uint64_t(0) >> 1},                  // 2^63
      {"V_CVT_I64_F64 %0", 8, 8, 0xFFF0000000000000, uint64_t(1) << 63},
      {"V_CVT_U64_F64 %0", 8, 8, 0x43EFFFFFFFFFFFFF, 0xFFFFFFFFFFFFF800},
      {"V_CVT_U64_F64 %0", 8, 8, 0x43F0000000000000, ~uint64_t(0)},
      {"V_CVT_U64_F64 %0", 8, 8, 0xC000000000000000, 0},
      {"V_BCNT_B64 %0", 8, 4, 0xF0000000000F0F, 12},
      {"V_BCNT_B16 %0", 2, 4, 0xFFFF0011, 2},
      {"V_BFREV_B64 %0", 8, 8, 0x13, 0xC800000000000000},
      {"V_BFREV_B16 %0", 2, 2, 0x13, 0xC800},
      {"V_FFBH_U64 %0", 8, 4, 0x0000000100000000, 31},
      {"V_FFBH_U64 %0", 8, 4, 0x100, 55},
      {"V_FFBH_U64 %0", 8, 4, 0, 0xFFFFFFFF},
      {"V_FFBH_I64 %0", 8, 4, ~uint64_t(0), 0xFFFFFFFF},
      {"V_FFBH_I64 %0", 8, 4, 1, 63},
      {"V_FFBH_I64 %0", 8, 4, ~uint64_t(0x10), 59},
      {"V_FFBL_B64 %0", 8, 4, uint64_t(1) << 32, 32},
      {"V_FFBL_B64 %0", 8, 4, 0, 0xFFFFFFFF},
      {"V_FFBH_U16 %0", 2, 2, 0x100, 7},
      {"V_FFBH_U16 %0", 2, 2, 0, 0xFFFF},
      {"V_FFBH_I16 %0", 2, 2, 0xFF00, 8},
      {"V_FFBH_I16 %0", 2, 2, 0xFFFF, 0xFFFF},
      {"V_FFBL_B16 %0", 2, 2, 0x100, 8},
      {"V_FFBL_B16 %0", 2, 2, 0, 0xFFFF},
      {"V_LN_F16 %0", 2, 2, 0x8000, 0xFBFF},                                              // no infinity
      {"V_LN_F16 %0", 2, 2, 0xBC00, 0},                                                   // of the size
      {"V_PK_LN_F16 v0[0:2], v0[2:2]", 4, 4, 0x00003C00, 0xFBFF0000},
      {"V_MOV_B16 %0 {clamp=1}", 2, 2, 0x4200, 0x3C00},
      {"V_MOV_B16 -%0 {clamp=1}", 2, 2, 0xB800, 0x3800},
      {"V_WAVE_REDUCE_F16 -|%0| {waveOperation=0}", 2, 2, 0x4200, 0xC200},
      {"V_WAVE_REDUCE_F32 -|%0| {waveOperation=0}", 4, 4, 0x40000000, 0xC0000000},
      {"V_WAVE_SCAN_F64 -%0 {waveOperation=1 inclusive=1}", 8, 8, 0xC000000000000000, 0x4000000000000000},
      {"V_CVT_I16_F16 %0", 2, 2, 0xFC00, 0x8000},
      {"V_CVT_U16_F16 %0", 2, 2, 0x5640, 100},
      {"V_CVT_F16_I16 %0", 2, 2, 0xFF9C, 0xD640},
      {"V_DIV_PRECISE_F32 1065353216, %0", 4, 4, 0x40400000, 0x3EAAAAAB},                  // 1 / 3
      {"V_DIV_PRECISE_F32 1065353216, %0", 4, 4, 0, 0x7F800000},
      {"V_DIV_PRECISE_F32 %0, %0", 4, 4, 0, 0xFFC00000},
      {"V_DIV_F32 -1082130432, %0", 4, 4, 0xC0000000, 0x3F000000},                         // -1 / -2
      {"V_DIV_FF_F32 -1082130432, %0", 4, 4, 0, 0},
      {"V_RCP_LEGACY_F32 %0", 4, 4, 0, 0},
      {"V_RCP_CLAMP_F32 %0", 4, 4, 0x80000000, 0xFF7FFFFF},
      {"V_RSQ_CLAMP_F64 %0", 8, 8, 0, 0x7FEFFFFFFFFFFFFF},
      {"V_LOG_CLAMP_F32 %0", 4, 4, 0, 0xFF7FFFFF},
      {"V_FRACT_IZ_F32 %0", 4, 4, 0xFF800000, 0x80000000},
  };
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const Conversion& c : cases) {
      sctest::OneOperation operation(family, c.code, {c.source}, c.result);
      EXPECT_EQ(std::vector<uint64_t>{c.expected}, operation.Run({{c.x}})) << family << " " << c.code << std::hex << " " << c.x;
    }
}

// Near 0 an angle is its own sine.
TEST(Functions, SineOfSmallAngles) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t bytes : {2, 4}) {
      sctest::OneOperation sine(family, bytes == 2 ? "V_SIN_RAD_F16 %0" : "V_SIN_RAD_F32 %0", {bytes}, bytes);
      // The last angle depends on the size because 1e-9 would round to 0 as a half, whose smallest
      // step is about 6e-8. At 0.004 sine and angle differ by about 2.7e-6 of the angle, still
      // within 1e-5.
      for (double x : {-0.0, -0.004, 0.004, bytes == 2 ? -0.001 : -1e-9}) {
        const double result = Value(sine.Run({{Bits(x, bytes)}})[0], bytes);
        // This tolerance shrinks with the angle, where that of OfFloats would accept 0 as the sine
        // of 1e-9. For -0.0 it is 0, so the result must be a zero.
        EXPECT_NEAR(x, result, fabs(x) * (bytes == 2 ? 1e-2 : 1e-5)) << family;
        EXPECT_EQ(signbit(x), signbit(result)) << family << " " << x;
      }
    }
}

struct ClampedInteger {
  const char* code;
  uint32_t firstFamily;                      // earlier ones never get it
  std::vector<uint32_t> sources;             // bytes
  uint32_t bits;                             // of the result
  bool isSigned;
  int64_t (*compute)(const int64_t* x);     // of sources that were extended
};

// What doesn't fit becomes the nearest number that does, and the rest of the register is clear.
TEST(Functions, ClampedIntegers) {
  using Numbers = const int64_t*;
  // In 64 bits none of these overflows: the largest, a product of two 24-bit numbers plus a 32-bit
  // one, stays below 2^49.
  auto sum = [](Numbers x) { return x[0] + x[1]; };
  auto difference = [](Numbers x) { return x[0] - x[1]; };
  auto product = [](Numbers x) { return x[0] * x[1]; };
  auto more = [](Numbers x) { return x[0] * x[1] + x[2]; };
  const ClampedInteger cases[] = {
      {"V_ADD_I32 %0, %1", 1, {4, 4}, 32, true, sum},
      {"V_ADD_U32 %0, %1", 1, {4, 4}, 32, false, sum},
      {"V_SUB_I32 %0, %1", 1, {4, 4}, 32, true, difference},
      {"V_SUB_U32 %0, %1", 1, {4, 4}, 32, false, difference},
      {"V_MUL_I32_I24 %0, %1", 1, {3, 3}, 32, true, product},
      {"V_MUL_U32_U24 %0, %1", 1, {3, 3}, 32, false, product},
      {"V_MAD_I32_I24 %0, %1, %2", 1, {3, 3, 4}, 32, true, more},
      {"V_MAD_U32_U24 %0, %1, %2", 1, {3, 3, 4}, 32, false, more},
      {"V_ADD_I16 %0, %1", 4, {2, 2}, 16, true, sum},
      {"V_ADD_U16 %0, %1", 4, {2, 2}, 16, false, sum},
      {"V_SUB_I16 %0, %1", 4, {2, 2}, 16, true, difference},
      {"V_SUB_U16 %0, %1", 4, {2, 2}, 16, false, difference},
      {"V_MUL_LO_I16 %0, %1", 4, {2, 2}, 16, true, product},
      {"V_MUL_LO_U16 %0, %1", 4, {2, 2}, 16, false, product},
      {"V_MAD_LEGACY_I16 %0, %1, %2", 4, {2, 2, 2}, 16, true, more},
      {"V_MAD_LEGACY_U16 %0, %1, %2", 4, {2, 2, 2}, 16, false, more},
      {"V_MAD_I32_I16 %0, %1, %2", 7, {2, 2, 4}, 32, true, more},
      {"V_MAD_U32_U16 %0, %1, %2", 7, {2, 2, 4}, 32, false, more},
      {"V_MAD_I32_I8 %0, %1, %2", 7, {1, 1, 4}, 32, true, more},
      {"V_MAD_U32_U8 %0, %1, %2", 7, {1, 1, 4}, 32, false, more},
  };
  for (uint32_t seed : RandomCases(7))
    for (const ClampedInteger& c : cases) {
      const uint32_t family = 1 + seed % 7;
      if (family < c.firstFamily) continue;
      // It takes the 64-bit generator: the sources are the top 8 to 32 bits of 64, which a 32-bit
      // one would leave 0.
      std::mt19937_64 random(seed);
      std::vector<std::vector<uint64_t>> values(c.sources.size(), std::vector<uint64_t>(64));
      std::vector<uint64_t> expected;
      for (uint32_t lane = 0; lane < 64; ++lane) {
        int64_t x[3] = {};
        for (uint32_t i = 0; i < c.sources.size(); ++i) {
          const uint32_t unused = 64 - 8 * c.sources[i];
          // For 3 bytes these are 0, 0xFFFFFF, 0x7FFFFF and 0x800000, the ends of the unsigned and
          // signed ranges.
          const uint64_t ones = ~uint64_t(0) >> unused, limits[] = {0, ones, ones >> 1, ones ^ ones >> 1};
          // The shifts come before the ^. Up to 15 more places make the random number small, and a
          // small number flips just the low bits of a limit, which gives sources close to where
          // clamping begins.
          const uint64_t bits = random() >> unused >> random() % 16 ^ limits[random() % 4];
          values[i][lane] = bits;
          // The source's top bit moves to bit 63; shifting back copies it down if signed and
          // brings in zeros if not. So 0xFFFF of 2 bytes is -1 or 65535.
          x[i] = c.isSigned ? int64_t(bits << unused) >> unused : int64_t(bits << unused >> unused);
        }
        const int64_t most = (int64_t(1) << (c.bits - c.isSigned)) - 1, least = c.isSigned ? -most - 1 : 0;
        // An unsigned 3 - 5 is -2 here and becomes 0. The mask cuts off the copies of the sign, so
        // -32768 is expected as 0x8000.
        expected.push_back(uint64_t(std::min(std::max(c.compute(x), least), most)) & ((uint64_t(1) << c.bits) - 1));
      }
      // Sources go in as whole registers with zeros above them, even negative ones: -1 in 24 bits
      // is 0x00FFFFFF.
      const std::vector<uint32_t> registers(c.sources.size(), 4);
      sctest::OneOperation operation(family, std::string(c.code) + " {clamp=1}", registers, c.bits / 8);
      EXPECT_EQ(expected, operation.Run(values)) << family << " " << c.code;
    }
}

}  // namespace
