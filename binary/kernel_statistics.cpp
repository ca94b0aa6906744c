#include "binary/kernel_statistics.h"

#include <algorithm>
#include <cstring>

#include "common/targets.h"

namespace {

constexpr uint32_t kFirstFamily = 70, kFirstQelFamily = 110, kLastFamily = 135;

// A word of the record that is a word of the ISA image.
struct Copied {
  uint8_t word;
  uint16_t offset;
};
constexpr Copied kOlder[] = {{0, 2648}, {7, 2896}, {9, 2889}, {12, 2908}, {13, 2912}, {14, 2916}, {15, 2920}};
constexpr Copied kQel[] = {{1, 2724}, {4, 2672}, {5, 2676}, {7, 2912}, {13, 2920}, {14, 2924}, {15, 2928}};
constexpr size_t kImageBytesRead = 2932;

constexpr std::string_view kSmallWaveChips[] = {"Pennow", "Wendal", "Marrack", "Quenby",
                                                "Ossary", "Ystrel", "Nethery"};

}  // namespace

bool hasKernelStatistics(const TargetInfo& target) {
  const uint32_t family = chipHardwareFamily(target);
  return family >= kFirstFamily && family <= kLastFamily;
}

bool readKernelStatistics(std::string_view isa, const TargetInfo& target, KernelStatistics& statistics) {
  if (isa.size() < kImageBytesRead) return false;
  statistics = {};
  uint32_t* words = statistics.words;
  auto copy = [&](const auto& rows) {
    for (const Copied& row : rows) memcpy(&words[row.word], isa.data() + row.offset, sizeof(uint32_t));
  };
  words[6] = 32768;
  words[11] = 1;
  if (chipHardwareFamily(target) >= kFirstQelFamily) {
    copy(kQel);
    words[2] = 256;
    words[3] = 102;
    words[7] = (words[7] >> 15 & 0x1FF) * 256;
  } else {
    copy(kOlder);
    const char* chip = chipInfoOf(target).chip;
    words[7] &= 0x3FFF;
    words[8] =
        std::find(std::begin(kSmallWaveChips), std::end(kSmallWaveChips), chip) != std::end(kSmallWaveChips)
            ? 256
            : 512;
    words[9] &= 0xFF;
  }
  return true;
}
