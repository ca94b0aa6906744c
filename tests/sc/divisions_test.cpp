// Divisions of integers, expanded, made legal and run: what C gives, and where C says nothing, the nearest number.
#include <random>

#include "sc/compute_shader.h"
#include "sc/executor.h"
#include "sc/expand/expander.h"
#include "sc/own_registers.h"
#include "sc/transform/passes.h"

using namespace sc;
using sctest::Executor;

namespace {

struct Operation {
  const char* opcode;
  uint32_t bits;
  bool isSigned = false, remainder = false;
  uint64_t (*compute)(uint64_t x, uint64_t y) = nullptr;     // null: a division
};

uint64_t Quotient(const Operation& o, uint64_t x, uint64_t y) {
  const uint64_t mask = ~uint64_t(0) >> (64 - o.bits), smallest = uint64_t(1) << (o.bits - 1);
  x &= mask, y &= mask;
  if (!o.isSigned) return !y ? mask : o.remainder ? x % y : x / y;
  auto extended = [&](uint64_t v) { return int64_t(v << (64 - o.bits)) >> (64 - o.bits); };
  const int64_t a = extended(x), b = extended(y);
  if (!b) return a < 0 ? smallest : smallest - 1;
  if (b == -1) return o.remainder ? 0 : x == smallest && o.bits < 64 ? smallest - 1 : -x & mask;
  return (o.remainder ? a % b : a / b) & mask;
}

// Machine code of one operation on the registers `in` [0:3], which become numbered ones of the kind. Empty: it can't be.
std::vector<uint32_t> Assemble(uint32_t family, const Operation& o, uint32_t registers, const std::string& divisor) {
  sctest::ComputeShader shader(family);
  const std::string size = o.bits == 64 ? ":8" : o.bits == 16 && !o.compute ? ":2" : "",
                    part = o.bits == 64 ? "[0:8]" : o.bits == 16 ? "[0:2]" : "";
  const bool scalar = registers == kind::Sgpr;
  const std::string file = scalar ? "s" : "v", move = " = " + std::string(scalar ? "S_MOV_B32 " : "V_MOV_B32 ") + file;
  SCCFG* cfg = shader.Read(file + "0:8 = INPUT_REGISTER\n" + file + "1:8 = INPUT_REGISTER\n" + file + "2" + size + " = " +
                           o.opcode + " " + file + "0" + part + ", " + (divisor.empty() ? file + "1" + part : divisor) + "\n" +
                           file + "[4]" + move + (o.bits == 64 ? "2[0:4]\n" + file + "[5]" + move + "2[4:4]" : "2") +
                           "\nS_ENDPGM");
  SCInst* input = cfg->GetMainEntryBlock()->GetFirstInst();
  for (uint32_t i : {0, 1}) {
    input->GetDst()->kind = registers, input->GetDst()->reg = 2 * i;
    input = input->GetNextInst();
  }
  ExpandLate(&shader.compiler);
  LegalizeOperands(&shader.compiler);
  ControlLanesByMasks(&shader.compiler);
  sctest::GiveOwnRegisters(&shader.compiler);
  EXPECT_TRUE(shader.Assemble()) << family << " " << o.opcode << " " << divisor;
  return shader.client.code;
}

void Compare(uint32_t family, const Operation& o, uint64_t x, uint64_t y, const std::string& divisor, uint32_t low,
             uint32_t high) {
  const uint64_t result = o.bits == 64 ? low | uint64_t(high) << 32 : o.bits == 16 && !o.compute ? uint16_t(low) : low;
  ASSERT_EQ(o.compute ? o.compute(x, y) : Quotient(o, x, y), result)
      << family << " " << o.opcode << std::hex << " " << x << ", " << y << " " << divisor;
}

// One operation on 64 pairs; `divisor` as text, or the second register.
void Check(uint32_t family, const Operation& o, const uint64_t (&x)[64], const uint64_t (&y)[64],
           const std::string& divisor = "") {
  Executor run(family, Assemble(family, o, kind::Vgpr, divisor));
  auto& v = run.waves[0].vector;
  for (uint32_t lane = 0; lane < 64; ++lane)
    v[0][lane] = x[lane], v[1][lane] = x[lane] >> 32, v[2][lane] = y[lane], v[3][lane] = y[lane] >> 32;
  ASSERT_EQ("", run.Run()) << family << " " << o.opcode << " " << divisor;
  for (uint32_t lane = 0; lane < 64; ++lane) Compare(family, o, x[lane], y[lane], divisor, v[4][lane], v[5][lane]);
}

void CheckScalar(uint32_t family, const Operation& o, uint64_t x, uint64_t y, const std::string& divisor,
                 const std::vector<uint32_t>& code) {
  Executor run(family, code);
  uint32_t(&s)[128] = run.waves[0].scalar;
  s[0] = x, s[1] = x >> 32, s[2] = y, s[3] = y >> 32;
  ASSERT_EQ("", run.Run()) << family << " " << o.opcode << " " << divisor;
  Compare(family, o, x, y, divisor, s[4], s[5]);
}

const Operation kVectors[] = {
    {"V_DIV_U16", 16, false, false}, {"V_MOD_U16", 16, false, true}, {"V_DIV_I16", 16, true, false},
    {"V_MOD_I16", 16, true, true},   {"V_DIV_U32", 32, false, false}, {"V_MOD_U32", 32, false, true},
    {"V_DIV_I32", 32, true, false},  {"V_MOD_I32", 32, true, true},  {"V_DIV_U64", 64, false, false},
    {"V_MOD_U64", 64, false, true},  {"V_DIV_I64", 64, true, false}, {"V_MOD_I64", 64, true, true},
    {"V_MUL_LO_U64", 64, false, false, [](uint64_t x, uint64_t y) { return x * y; }},
    {"V_ADD_CO_U64", 64, false, false, [](uint64_t x, uint64_t y) { return x + y; }},
    {"V_SUB_CO_U64", 64, false, false, [](uint64_t x, uint64_t y) { return x - y; }},
    {"V_MUL_U32_U16", 16, false, false, [](uint64_t x, uint64_t y) { return uint64_t(uint32_t(uint16_t(x)) * uint16_t(y)); }},
    {"V_MUL_I32_I16", 16, false, false, [](uint64_t x, uint64_t y) { return uint64_t(uint32_t(int16_t(x) * int16_t(y))); }},
};
const Operation kScalars[] = {
    {"S_DIV_U32", 32}, {"S_MOD_U32", 32, false, true}, {"S_DIV_I32", 32, true}, {"S_MOD_I32", 32, true, true},
    {"S_DIV_U64", 64}, {"S_DIV_I64", 64, true}, {"S_MUL_U64", 64, false, false, [](uint64_t x, uint64_t y) { return x * y; }},
};

// Numbers of all magnitudes, those at the ends of ranges among them.
struct Numbers {
  std::mt19937_64 random;
  explicit Numbers(uint32_t seed) : random(seed) {}
  uint64_t operator()() {
    const uint64_t some = random() >> random() % 64;
    switch (random() % 8) {
      case 0: return random() % 4;
      case 1: return -(random() % 4);
      case 2: return uint64_t(1) << random() % 64;
      case 3: return (uint64_t(1) << random() % 64) - 1;
      case 4: return -some;
      default: return some;
    }
  }
};

TEST(Divisions, ByVariables) {
  for (uint32_t family = 1; family <= 7; ++family)
    for (const Operation& o : kVectors) {
      Numbers number(family);
      for (uint32_t i = 0; i < 10; ++i) {
        uint64_t x[64], y[64];
        for (uint32_t lane = 0; lane < 64; ++lane) x[lane] = number(), y[lane] = number();
        Check(family, o, x, y);
      }
    }
}

const uint64_t kConstants[] = {0, 1, ~uint64_t(0), 2, 3, 7, 8, 14, 641, -uint64_t(4), -uint64_t(7), 0x8000, 0x80000000,
                               uint64_t(5) << 32, 0x123456789ABCDEF};

std::string Constant(const Operation& o, uint64_t d) {
  return std::to_string(d & ~uint64_t(0) >> (64 - o.bits)) + (o.bits == 64 ? ":8" : o.bits == 16 ? ":2" : "");
}

TEST(Divisions, ByConstants) {
  for (uint32_t family : {1, 4, 7})
    for (const Operation& o : kVectors) {
      Numbers number(family);
      for (uint64_t d : kConstants) {
        uint64_t x[64], y[64];
        for (uint32_t lane = 0; lane < 64; ++lane) x[lane] = number(), y[lane] = d;
        x[0] = 0, x[1] = d - 1, x[2] = d, x[3] = ~uint64_t(0), x[4] = uint64_t(1) << (o.bits - 1);
        Check(family, o, x, y, Constant(o, d));
      }
    }
}

TEST(Divisions, OfScalars) {
  for (uint32_t family = 1; family <= 7; ++family)
    for (const Operation& o : kScalars) {
      Numbers number(family);
      const std::vector<uint32_t> code = Assemble(family, o, kind::Sgpr, "");
      for (uint32_t i = 0; i < 30; ++i) CheckScalar(family, o, number(), number(), "", code);
      for (uint64_t d : kConstants) {
        const std::vector<uint32_t> byConstant = Assemble(family, o, kind::Sgpr, Constant(o, d));
        for (uint64_t x : {d - 1, d, ~uint64_t(0), uint64_t(1) << (o.bits - 1), number()})
          CheckScalar(family, o, x, d, Constant(o, d), byConstant);
      }
    }
}

}  // namespace
