// Divisions of integers, expanded, made legal and run: what C gives, and where C says nothing, the nearest number.
#include <random>

#include "random_cases.h"
#include "sc/core/switch_list.h"
#include "sc/one_operation.h"

using sctest::OneOperation;

namespace {

// A row of the tables below: bits is the width of both operands. Where compute is set, it gives
// the expected result; otherwise Quotient works it out from isSigned and remainder.
struct Operation {
  const char* opcode;
  uint32_t bits;
  bool isSigned = false, remainder = false;
  uint64_t (*compute)(uint64_t x, uint64_t y) = nullptr;     // null: a division
};

// The expected result of a division or remainder, cut to the operation's width. Division by zero
// gives all ones without a sign; with one, it gives the smallest number for a negative x and the
// largest for others. Remainders follow the same rule.
uint64_t Quotient(const Operation& o, uint64_t x, uint64_t y) {
  const uint64_t mask = ~uint64_t(0) >> (64 - o.bits), smallest = uint64_t(1) << (o.bits - 1);
  x &= mask, y &= mask;
  if (!o.isSigned) return !y ? mask : o.remainder ? x % y : x / y;
  // Moves the number's sign bit to bit 63 and back with an arithmetic shift: 0x8000 of 16 bits
  // becomes -32768.
  auto extended = [&](uint64_t v) { return int64_t(v << (64 - o.bits)) >> (64 - o.bits); };
  const int64_t a = extended(x), b = extended(y);
  if (!b) return a < 0 ? smallest : smallest - 1;
  // C++ can't divide the smallest 64-bit number by -1, so this divisor is handled apart. Below 64
  // bits the quotient that doesn't fit becomes the largest number, 0x8000 / 0xFFFF = 0x7FFF for 16
  // bits; at 64 bits it wraps to the smallest.
  if (b == -1) return o.remainder ? 0 : x == smallest && o.bits < 64 ? smallest - 1 : -x & mask;
  return (o.remainder ? a % b : a / b) & mask;
}

// One operation on pairs of numbers; `divisor` as text, or the second number.
void Check(uint32_t family, const Operation& o, const std::vector<uint64_t>& x, const std::vector<uint64_t>& y,
           const std::string& divisor = "") {
  const uint32_t bytes = o.bits / 8;
  // A divisor given as text goes into the instruction in place of %1, while y is still passed and
  // used for the expected result. Operations on 16 bits that have a compute function give products
  // of 32 bits, so their results take 4 bytes.
  OneOperation operation(family, std::string(o.opcode) + " %0, " + (divisor.empty() ? "%1" : divisor), {bytes, bytes},
                         o.compute && bytes == 2 ? 4 : bytes);
  auto compare = [&](const std::vector<uint64_t>& a, const std::vector<uint64_t>& b) {
    const std::vector<uint64_t> results = operation.Run({a, b});
    ASSERT_EQ(a.size(), results.size());
    for (uint32_t i = 0; i < results.size(); ++i)
      ASSERT_EQ(o.compute ? o.compute(a[i], b[i]) : Quotient(o, a[i], b[i]), results[i])
          << family << " " << o.opcode << std::hex << " " << a[i] << ", " << b[i] << " " << divisor;
  };
  // Opcodes with a V run on all pairs at once, in one lane each. The others have one value for a
  // whole wave, so each pair needs a run of its own.
  if (*o.opcode == 'V') return compare(x, y);
  for (uint32_t i = 0; i < x.size(); ++i) compare({x[i]}, {y[i]});
}

// The unsigned product of 16-bit numbers is widened to uint32_t first: both factors would
// otherwise become int, and 0xFFFF * 0xFFFF overflows that.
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
  // The random shift makes numbers of 5 bits as likely as those of 60. Three of eight draws return
  // such a number as it is; the rest are tiny, negated, powers of two, or one less than a power.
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
  for (uint32_t seed : RandomCases(7)) {
    const uint32_t family = 1 + seed % 7;
    Numbers number(seed);
    auto check = [&](const Operation& o, uint32_t count) {
      std::vector<uint64_t> x(count), y(count);
      for (uint32_t i = 0; i < count; ++i) {
        x[i] = number(), y[i] = number();
        if (i % 4) continue;  // and a divisor that the largest numbers hold almost one time more
        // The largest number of the operation's width, with one bit less if there is a sign. For
        // 16 unsigned bits and a divisor of 65535 / 7 = 9362, x = 65533 gives 6 with remainder
        // 9361, but 65534 gives 7: an estimate that is off by one shows here.
        const uint64_t largest = ~uint64_t(0) >> (64 - o.bits + o.isSigned);
        x[i] = largest - number.random() % 4, y[i] = largest / (1 + number.random() % 1000);
      }
      Check(family, o, x, y);
    };
    for (const Operation& o : kVectors)
      for (uint32_t i = 0; i < 10; ++i) check(o, 64);
    for (const Operation& o : kScalars) check(o, 30);
  }
}

TEST(Divisions, ByConstants) {
  for (uint32_t seed : RandomCases(3)) {
    // Takes families 1, 4 and 7 only.
    const uint32_t family = 1 + seed % 3 * 3;
    Numbers number(seed);
    auto check = [&](const Operation& o, uint64_t d, uint32_t count) {
      // The numbers around the divisor and at the ends of the range come first and random ones
      // fill the rest. A count below 5 would leave x longer than y, so scalars use 7.
      std::vector<uint64_t> x = {0, d - 1, d, ~uint64_t(0), uint64_t(1) << (o.bits - 1)};
      while (x.size() < count) x.push_back(number());
      // The divisor is cut to the operation's width before it becomes text: -4 is written as
      // 65532:2 for 16 bits. The suffix tells the literal's bytes, and 32 bits need none.
      Check(family, o, x, std::vector<uint64_t>(count, d),
            std::to_string(d & ~uint64_t(0) >> (64 - o.bits)) + (o.bits == 64 ? ":8" : o.bits == 16 ? ":2" : ""));
    };
    for (uint64_t d : {uint64_t(0), uint64_t(1), ~uint64_t(0), uint64_t(2), uint64_t(3), uint64_t(7), uint64_t(8), uint64_t(14),
                       uint64_t(641), -uint64_t(4), -uint64_t(7), uint64_t(0x8000), uint64_t(0x80000000), uint64_t(5) << 32,
                       uint64_t(0x123456789ABCDEF)}) {
      for (const Operation& o : kVectors) check(o, d, 64);
      for (const Operation& o : kScalars) check(o, d, 7);
    }
  }
}

TEST(Divisions, BoundsNeedNoCheck) {
  for (bool checks : {true, false}) {
    sctest::OneOperation division(4, "S_DIV_I32 %0, %1", {4, 4}, 4);
    if (!checks) division.compiler()->switches.SetSwitch(sc::Switch::NoDivideBoundsCheck);
    // Without the check, -2^31 / -1 wraps to 0x80000000 instead of stopping at the largest number.
    // The next line divides -5 by zero, where only the result with the check is the smallest
    // number; -7 / 2 = -3 is the same either way.
    EXPECT_EQ(checks ? 0x7FFFFFFFu : 0x80000000u, division.Run({{0x80000000}, {0xFFFFFFFF}})[0]);
    EXPECT_EQ(checks ? 0x80000000u : 0x80000001u, division.Run({{0xFFFFFFFB}, {0}})[0]);
    EXPECT_EQ(0xFFFFFFFDu, division.Run({{0xFFFFFFF9}, {2}})[0]);
  }
}

}  // namespace
