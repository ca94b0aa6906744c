// What opcodes do to values: against the host's arithmetic, and case by case.
#include <emmintrin.h>
#include <fenv.h>
#include <math.h>
#include <string.h>

#include <random>

#include "sc/core/text.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"
#include "sc/test_client.h"

using namespace sc;
using namespace sc::op;

namespace {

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
  uint64_t x = random(), sign = x & F::kSign;
  switch (random() % 8) {
    case 0: return sign | (x % 4 == 0 ? F::kInfinity : x % 4 == 1 ? F::kOne : x % 4 == 2 ? F::kMax : 0);
    case 1: return sign | (x & F::kFraction);
    case 2: return sign | F::kOne | (x & F::kFraction & ~(F::kFraction >> 8));
    default: return x & (F::kSign * 2 - 1);
  }
}

// Runs one operation of the host in a rounding mode. Not the x87's, which rounds twice.
float Sum(float a, float b) { return _mm_cvtss_f32(_mm_add_ss(_mm_set_ss(a), _mm_set_ss(b))); }
float Product(float a, float b) { return _mm_cvtss_f32(_mm_mul_ss(_mm_set_ss(a), _mm_set_ss(b))); }
double Sum(double a, double b) { return _mm_cvtsd_f64(_mm_add_sd(_mm_set_sd(a), _mm_set_sd(b))); }
double Product(double a, double b) { return _mm_cvtsd_f64(_mm_mul_sd(_mm_set_sd(a), _mm_set_sd(b))); }
float Root(float a) { return _mm_cvtss_f32(_mm_sqrt_ss(_mm_set_ss(a))); }
double Root(double a) { return _mm_cvtsd_f64(_mm_sqrt_sd(_mm_set_sd(a), _mm_set_sd(a))); }

template <class F, class Host, class HostBits>
void CompareWithHost(uint32_t pairs) {
  const int hostModes[] = {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};
  std::mt19937_64 random(7);
  uint32_t wrong = 0;
  for (uint32_t i = 0; i < pairs && wrong < 10; ++i) {
    uint64_t a = AnyFloat<F>(random), b = AnyFloat<F>(random), c = AnyFloat<F>(random);
    uint32_t mode = i % 4;
    FloatRules rules;
    rules.round = RoundNearestEven + mode;
    auto check = [&](const char* what, uint64_t result, Host expected) {
      uint64_t bits = Bits<HostBits>(expected);
      if (F::IsNaN(result) && F::IsNaN(bits)) return;
      if (result == bits) return;
      ++wrong;
      ADD_FAILURE() << what << " mode " << mode << std::hex << " " << a << " " << b << " " << c << ": " << result
                    << ", not " << bits;
    };
    Host x = Bits<Host>(HostBits(a)), y = Bits<Host>(HostBits(b)), z = Bits<Host>(HostBits(c));
    fesetround(hostModes[mode]);
    volatile Host sum = Sum(x, y), product = Product(x, y), root = Root(x);
    volatile Host fused = sizeof(Host) == 4 ? Host(fmaf(x, y, z)) : Host(fma(x, y, z));
    fesetround(FE_TONEAREST);
    check("add", F::Add(a, b, rules), sum);
    check("mul", F::Mul(a, b, rules), product);
    check("fma", F::Fma(a, b, c, rules), fused);
    if (!F::SignOf(a) && F::IsFinite(a) && !F::IsZero(a)) check("sqrt", F::Sqrt(a, rules), root);
  }
}

TEST(Evaluate, ArithmeticOfTheHost) {
  CompareWithHost<Float32, float, uint32_t>(500000);
  CompareWithHost<Float64, double, uint64_t>(500000);
}

double HalfToDouble(uint32_t h) {
  FloatRules rules;
  return Bits<double>(ConvertFloat<Float64, Float16>(h, rules, rules));
}

TEST(Evaluate, AllHalves) {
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
    ASSERT_NEAR(double(int16_t(h)), HalfToDouble(result(V_CVT_F16_I16)), abs(int16_t(h)) / 2048.0) << h;
    if (x != x || x - x != 0) {
      ASSERT_EQ(x != x ? 0u : h >> 15 ? 0x8000u : 0x7FFFu, result(V_CVT_I16_F16));
      ASSERT_EQ(0u, result(V_FREXP_EXP_I16_F16));
      continue;
    }
    ASSERT_EQ(uint16_t(int32_t(std::min(std::max(trunc(x), -32768.0), 32767.0))), result(V_CVT_I16_F16)) << h;
    ASSERT_EQ(uint16_t(int32_t(std::min(std::max(trunc(x), 0.0), 65535.0))), result(V_CVT_U16_F16)) << h;
    ASSERT_EQ(frexp(x, &exponent), HalfToDouble(result(V_FREXP_MANT_F16))) << h;
    ASSERT_EQ(uint16_t(exponent), result(V_FREXP_EXP_I16_F16)) << h;
    double rest = x - floor(x);
    ASSERT_NEAR(std::min(rest, 2047 / 2048.0), HalfToDouble(result(V_FRACT_F16)), rest / 2048) << h;
  }
  // Back from 32 bits: each half, and what lies between two of them.
  for (uint32_t h = 0; h < 0x7BFF; ++h) {
    float low = HalfToDouble(h), high = HalfToDouble(h + 1);
    SCValue result;
    EvaluateVector({V_CVT_F16_F32, {Bits<uint32_t>(low)}}, &result);
    ASSERT_EQ(h, result.bits);
    EvaluateVector({V_CVT_F16_F32, {Bits<uint32_t>((low + high) / 2)}}, &result);
    ASSERT_EQ(h + (h & 1), result.bits);
  }
}

TEST(Evaluate, Vector) {
  constexpr uint32_t kNaN = 0x7FC00000, kSignaling = 0x7F800001, kOne = 0x3F800000;
  const struct {
    SCOperation operation;
    uint64_t bits;
    int cond = -1;
  } cases[] = {
      {{V_ADD_CO_U32, {0xFFFFFFFF, 1}}, 0, 1},
      {{V_ADD_CO_U32, {0xFFFFFFFF, 1}, false, 0, 0, true}, 0xFFFFFFFF, 1},
      {{V_ADD_U32, {0xFFFFFFFF, 1}, false, 0, 0, true}, 0},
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
    SCValue result;
    EXPECT_FALSE(EvaluateVector({opcode, {0x3FC00001}}, &result)) << opcode;
  }
}

TEST(Evaluate, Modes) {
  SCOperation add = {V_ADD_F32, {0x3F800000, 0xBF800000}};
  SCValue result;
  add.modes.SetRounding(2, 0);
  EvaluateVector(add, &result);
  EXPECT_EQ(0x80000000, result.bits);                                  // 1 - 1, down
  SCOperation denormal = {V_MUL_F32, {0x00800000, 0x3F000000}};
  EvaluateVector(denormal, &result);
  EXPECT_EQ(0x00400000u, result.bits);
  denormal.modes.SetDenormals(1, 3);                                   // results are flushed
  EvaluateVector(denormal, &result);
  EXPECT_EQ(0u, result.bits);
  SCOperation half = {V_ADD_F16, {0x7BFF, 0x7BFF}};
  EvaluateVector(half, &result);
  EXPECT_EQ(0x7C00u, result.bits);
  half.modes.f16.overflowToMax = true;
  EvaluateVector(half, &result);
  EXPECT_EQ(0x7BFFu, result.bits);
}

TEST(Evaluate, Scalar) {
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
  SCFloatModes flush;
  flush.SetDenormals(0, 0);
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
  for (const auto& c : cases) EXPECT_EQ(c.outcome, CompareValues(c.operation)) << c.operation.opcode << " " << c.operation.src[0];
}

TEST(Evaluate, Instructions) {
  sctest::Client client;
  Compiler compiler(client.Info(), 7);
  compiler.targetInfo = SCTargetInfo::Create(&compiler);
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
    SCCFG* cfg = ReadCFG(&compiler, std::string("func main b0 b0\nb0 in main:\n") + c.text, &error);
    ASSERT_TRUE(cfg) << error << " " << c.text;
    SCValue result;
    EXPECT_EQ(c.known, EvaluateConstant(cfg->blocks.First()->GetFirstInst(), &result)) << c.text;
    if (!c.known) continue;
    EXPECT_EQ(c.bits, result.bits) << c.text;
    EXPECT_EQ(c.cond, result.cond) << c.text;
  }
}

}  // namespace
