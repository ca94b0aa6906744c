#include "sc/core/switches.h"

#include <limits.h>
#include <string.h>

#include <initializer_list>

#include "sc/interface/export_table.h"

namespace sc {
namespace {

// Switches that come on from a level upward. All others are for options only.
constexpr uint8_t kFromLevel0[] = {19, 40, 43, 44, 46, 63, 65,  67,  68, 74,
                                   75, 79, 94, 103, 104, 106, 176};   // 176: not on Deverel
constexpr uint8_t kFromLevel1[] = {66, 72, 73};
constexpr uint8_t kFromLevel2[] = {2,  3,  10, 12, 13, 14, 17, 18, 24, 26,  27,  28,  29,  30,
                                   31, 32, 33, 34, 35, 36, 38, 39, 41, 42,  45,  51,  61,  69,
                                   71, 76, 126, 132, 133, 144, 153, 155, 157, 161, 162, 163, 191};

// What each family's chips don't allow.
const std::initializer_list<uint8_t> kDisabled[8] = {
    {},
    {103, 124, 133, 134, 135, 143, 144, 145, 146, 148, 149, 153, 155, 156, 168, 195, 199, 200},
    {103, 124, 133, 134, 143, 144, 145, 146, 148, 149, 153, 155, 156, 168, 195, 199, 200},
    {103, 124, 133, 134, 143, 144, 145, 146, 148, 149, 153, 155, 156, 168, 184, 195, 199, 200},
    {103, 143, 144, 146, 148, 149, 153, 155, 156, 168, 184, 195, 199, 200},
    {103, 134, 143, 144, 146, 148, 149, 153, 155, 156, 168, 184, 195, 199, 200},
    {103, 134, 143, 144, 146, 148, 149, 153, 155, 156, 168, 184, 195, 199},
    {103, 111, 134, 153, 155, 156, 168, 184, 200},
};

// The last column of options.def.
struct Effect {
  uint8_t on[2], onCount;
  uint8_t off[3], offCount;
  int8_t mode;

  constexpr Effect ifConversion(int8_t m) const {
    Effect e = *this;
    e.mode = m;
    return e;
  }
};
constexpr Effect none = {{}, 0, {}, 0, -1};
constexpr Effect on(uint8_t a) { return {{a}, 1, {}, 0, -1}; }
constexpr Effect on(uint8_t a, uint8_t b) { return {{a, b}, 2, {}, 0, -1}; }
constexpr Effect off(uint8_t a) { return {{}, 0, {a}, 1, -1}; }
constexpr Effect off(uint8_t a, uint8_t b, uint8_t c) { return {{}, 0, {a, b, c}, 3, -1}; }

constexpr Effect kEffects[] = {
#define SC_OPTION(number, name, effect) effect,
#include "sc/interface/options.def"
#undef SC_OPTION
};
static_assert(sizeof kEffects / sizeof kEffects[0] == SCOptionCount, "a row for every option");

// One level option alone counts; none, or several, mean the highest level.
uint32_t LevelOf(uint32_t options) {
  switch (options & 0x1F) {
    case 1 << SCOption_C0: return 0;
    case 1 << SCOption_C1: return 1;
    default: return 2;
  }
}

}  // namespace

CompilerSwitches::CompilerSwitches(uint32_t family) : currentStage(SCStageCS), family_(family) {
  for (uint32_t level = 0; level < 3; ++level) {
    for (uint8_t n : kFromLevel0)
      if (n != 176 || family != 1) atLevel_[level].Set(n);
    if (level >= 1)
      for (uint8_t n : kFromLevel1) atLevel_[level].Set(n);
    if (level >= 2)
      for (uint8_t n : kFromLevel2) atLevel_[level].Set(n);
  }
  for (SwitchSet& set : stage_) {
    set.Set(104);
    set.Set(106);
  }

  for (int32_t& word : tuning) word = INT_MAX;
  tuning[0] = 9000;
  tuning[1] = 2;
  tuning[15] = 64;
  const int32_t last[] = {32, 30, 8, 0, 4, INT_MAX, INT_MAX, 4, 5};
  memcpy(tuning + kTuningCount - 9, last, sizeof last);
}

void CompilerSwitches::SetupDefaultSwitches() {
  enabled_ = SwitchSet();
  if (family_ < 1 || family_ > 7) return;
  for (uint32_t n = 0; n < kSwitchCount; ++n) enabled_.Set(n);
  for (uint8_t n : kDisabled[family_]) enabled_.Clear(n);
}

void CompilerSwitches::SetupStageSwitches(const uint32_t* options) {
  optimisationLevel = LevelOf(options[0]);
  ifConversionMode = 1;
  ifConversionWord = 0;

  SwitchSet& set = stage_[currentStage];
  set = atLevel_[optimisationLevel];
  for (uint32_t n = 0; n < SCOptionCount; ++n) {   // upward: later options win
    if (!(options[n / 32] >> (n % 32) & 1)) continue;
    const Effect& e = kEffects[n];
    for (int i = 0; i < e.onCount; ++i) set.Set(e.on[i]);
    for (int i = 0; i < e.offCount; ++i) set.Clear(e.off[i]);
    if (e.mode >= 0) ifConversionMode = e.mode;
  }
}

}  // namespace sc
