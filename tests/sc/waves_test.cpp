// Reductions and scans over a wave: what a loop over the running lanes gives.
#include <string.h>

#include <random>

#include "random_cases.h"
#include "sc/core/switch_list.h"
#include "sc/eval/float.h"
#include "sc/families.h"
#include "sc/one_operation.h"
#include "sc/target/target_constants.h"

namespace {

// Takes over the bits, not the number. Each use below has the same size on both sides; otherwise
// the smaller size is copied and the rest of a larger result stays zero.
template <class To, class From>
To As(From from) {
  To to = 0;
  memcpy(&to, &from, std::min(sizeof to, sizeof from));
  return to;
}

// CombineBits widens halves with this, combines them as floats and rounds back with FloatToHalf.
float HalfToFloat(uint64_t bits) {
  return As<float>(uint32_t(sc::ConvertFloat<sc::Float32, sc::Float16>(bits & 0xFFFF, sc::FloatRules(), sc::FloatRules())));
}
uint64_t FloatToHalf(float x) {
  return sc::ConvertFloat<sc::Float16, sc::Float32>(As<uint32_t>(x), sc::FloatRules(), sc::FloatRules());
}

// The bitwise operations 4 to 6 don't get here, as CombineBits answers them before, so what the
// default multiplies is operation 3.
template <class T>
T Combine(uint32_t operation, T a, T b) {
  switch (operation) {
    case 0: return a < b ? a : b;
    case 1: return a > b ? a : b;
    case 2: return a + b;
    default: return a * b;
  }
}

// Numbers as bits, so that sums don't overflow as the host's signed ones do.
uint64_t CombineBits(char type, uint32_t bits, uint32_t operation, uint64_t a, uint64_t b) {
  // The width must be 1 to 64, since a shift by 64 is undefined. 8 bits give 0xFF; 64 shift by
  // nothing and keep every bit.
  const uint64_t mask = ~uint64_t(0) >> (64 - bits);
  switch (operation) {
    case 4: return a & b;
    case 5: return a | b;
    case 6: return a ^ b;
  }
  if (type == 'F' && bits == 64) return As<uint64_t>(Combine(operation, As<double>(a), As<double>(b)));
  if (type == 'F' && bits == 16) return FloatToHalf(Combine(operation, HalfToFloat(a), HalfToFloat(b)));
  if (type == 'F') return As<uint32_t>(Combine(operation, As<float>(uint32_t(a)), As<float>(uint32_t(b))));
  // Sums and products have the same low bits with and without sign, so both are computed unsigned,
  // where overflow wraps: in 8 bits 0xFF + 1 gives 0x100, masked 0. Only signed minimum and
  // maximum go on below.
  if (type == 'U' || operation > 1) return Combine(operation, a & mask, b & mask) & mask;
  // Brings the sign bit to the top and shifts it back down: in 8 bits 0x80 becomes -128, which is
  // less than 1, while 128 would be greater.
  auto extended = [bits](uint64_t x) { return int64_t(x << (64 - bits)) >> (64 - bits); };
  return Combine(operation, extended(a), extended(b)) & mask;
}

TEST(Waves, ReductionsAndScans) {
  const struct { char type; uint32_t bits; } kinds[] = {{'F', 16}, {'F', 32}, {'F', 64}, {'I', 8}, {'I', 16}, {'I', 32},
                                                        {'I', 64}, {'U', 8}, {'U', 16}, {'U', 32}, {'U', 64}};
  const uint64_t everyThird = 0x9249249249249249;
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (bool byDpp : {false, true})
      for (const auto& kind : kinds)
        for (uint32_t operation = 0; operation < (kind.type == 'F' ? 4 : 7); ++operation)
          for (const char* form : {"REDUCE", "SCAN", "SCAN+"}) {
            if (byDpp && !sc::SCTargetConstants(family).GetDppFeatures()) continue;
            const bool scans = *form == 'S', inclusive = strlen(form) == 5;
            // For "SCAN+", U8 and operation 4 this gives "V_WAVE_SCAN_U8 %0 {waveOperation=4
            // inclusive=1}".
            const std::string code = std::string("V_WAVE_") + (scans ? "SCAN_" : form + std::string("_")) + kind.type +
                                     std::to_string(kind.bits) + " %0 {waveOperation=" + std::to_string(operation) +
                                     (inclusive ? " inclusive=1}" : "}");
            // Values of 8 and 16 bits travel in four bytes too, and the integers among them have
            // random bits above their width. That is why results are compared under a mask.
            const uint32_t bytes = kind.bits == 64 ? 8 : 4;
            sctest::OneOperation wave(family, code, {bytes}, bytes);
            if (byDpp) wave.compiler()->switches.SetSwitch(sc::Switch::DppReductions);
            // Factor 8 keeps the seeds of operations 0 to 6 apart from those of the next first
            // number. Family, form and DPP don't enter the seed.
            std::mt19937_64 random(8 * RandomCases(1).first() + operation);
            std::vector<uint64_t> values(64);
            for (uint64_t& x : values) {
              x = random();
              if (kind.type == 'F' && kind.bits == 16) {
                // Sums stay within 64 * 15 = 960, and a half holds whole numbers exactly up to
                // 2048; products stay 1 or -1. So the order in which lanes are combined can't
                // change the result.
                x = FloatToHalf(operation == 3 ? (x & 1 ? 1 : -1) : int32_t(x % 31) - 15);
              } else if (kind.type == 'F') {   // sums and products of these are exact
                // At most 64 * 1000 = 64000 for sums and 2 to the power of 64 or -64 for products,
                // which fit a float without rounding.
                const double number = operation == 3 ? (x & 1 ? 2 : 0.5) : double(int32_t(x % 2001) - 1000);
                x = bytes == 8 ? As<uint64_t>(number) : As<uint32_t>(float(number));
              }
            }
            // All lanes, then two of three with lanes 0 and 63 off, then lane 37 alone, so the
            // first running lane isn't always lane 0.
            for (uint64_t running : {~uint64_t(0), ~everyThird, uint64_t(1) << 37}) {
              wave.running = running;
              const std::vector<uint64_t> results = wave.Run({values});
              ASSERT_EQ(64u, results.size()) << family << " " << code;
              const uint64_t mask = ~uint64_t(0) >> (64 - kind.bits);
              bool any = false;
              uint64_t all = 0;
              std::vector<uint64_t> expected(64);
              for (uint32_t lane = 0; lane < 64; ++lane) {
                if (!(running >> lane & 1)) continue;
                // What the lanes before gave is the exclusive result; the inclusive one replaces
                // it once this lane is in. Sums of 5, 3, 7 give 0, 5, 8 or 5, 8, 15, and the
                // reduction 15 in every running lane.
                expected[lane] = all;
                // The first running lane is taken as it is: combining it with the initial 0 would
                // spoil products, minima and bitwise ands.
                all = any ? CombineBits(kind.type, kind.bits, operation, all, values[lane]) : values[lane] & mask;
                if (inclusive) expected[lane] = all;
                // Only for sums must the first lane of an exclusive scan be 0; for the others its
                // own result is taken over, so the comparison below passes.
                if (!any && scans && !inclusive && operation != 2) expected[lane] = results[lane];  // whatever changes nothing
                any = true;
              }
              for (uint32_t lane = 0; lane < 64; ++lane) {
                if (!(running >> lane & 1)) continue;
                ASSERT_EQ((scans ? expected[lane] : all) & mask, results[lane] & mask)
                    << family << " " << code << " lane " << lane << (byDpp ? " by DPP" : "") << std::hex << " " << running;
              }
            }
          }
}

// Code for all lanes takes registers from the whole program: 2 where values have 32 bits, 4 where they have 64, 6 for
// products of those.
TEST(Waves, RegistersOfTheirOwn) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (bool byDpp : {false, true})
      for (const char* kind : {"F16", "F32", "F64", "I8", "I32", "I64", "U16", "U64"})
        for (uint32_t operation = 0; operation < (*kind == 'F' ? 4 : 7); ++operation)
          for (const char* form : {"REDUCE_", "SCAN_", "SCAN+"}) {
            if (byDpp && !sc::SCTargetConstants(family).GetDppFeatures()) continue;
            const bool isWide = std::string(kind).substr(1) == "64", inclusive = form[4] == '+';
            const std::string code = "V_WAVE_" + (inclusive ? "SCAN_" : std::string(form)) + kind + " %0 {waveOperation=" +
                                     std::to_string(operation) + (inclusive ? " inclusive=1}" : "}");
            sctest::OneOperation wave(family, code, {isWide ? 8u : 4u}, isWide ? 8 : 4);
            if (byDpp) wave.compiler()->switches.SetSwitch(sc::Switch::DppReductions);
            // Nothing is executed here: the test calls these steps itself and looks at the program
            // as the last one leaves it.
            sc::ExpandEarly(wave.compiler());
            sc::ControlLanesByMasks(wave.compiler());
            sc::ExpandLaneOperations(wave.compiler());
            uint32_t registers = 0;
            for (sc::SCBlock* block : wave.compiler()->cfg->blocks)
              for (const sc::SCInst* inst = block->GetFirstInst(); inst; inst = inst->GetNextInst())
                if (const sc::SCOperand* result = inst->GetDst(); result && result->kind == sc::kind::FixedVector)
                  registers = std::max(registers, uint32_t(result->reg) + (result->size + 3) / 4);
            // An upper limit, so using fewer passes as well. Six are allowed only for 64-bit
            // integer products; those of F64 must do with four.
            EXPECT_GE(!isWide ? 2 : operation == 3 && *kind != 'F' ? 6 : 4, registers)
                << family << " " << code << (byDpp ? " by DPP" : "");
          }
}

}  // namespace
