// Each arithmetic instruction of IL gives the same of literals, which the compiler may compute, as of values that it
// finds in memory, and as of both side by side. Among them are NaNs, infinities, denormals and the like, of all sizes.
#include "random_cases.h"
#include "sc/decode/expansion.h"
#include "sc/il_translation.h"
#include "sc/switch_names.h"
#include "tools/gpu_kernel.h"

using namespace sc;

namespace {

constexpr uint32_t kRows = 8, kFirstBuffer = 0x1000, kMostSources = 4, kInputBytes = 16 * kMostSources * kRows;
using Row = std::array<uint32_t, 4>;

uint32_t AnyWord(std::mt19937& random) {
  constexpr uint32_t kSpecial[] = {
      0,          0x80000000, 0x3F800000, 0xBF800000, 0x40000000, 0x7F800000, 0xFF800000,  // floats
      0x7FC00000, 0xFFC00001, 0x7F800001, 0x7F7FFFFF, 0xFF7FFFFF, 0x00800000, 0x807FFFFF,
      1,          0x80000001, 0x00400000, 0x4F000000, 0xCF000000, 0x4F800000, 0x3EFFFFFF,
      0x3C00,     0xBC00,     0x7C00,     0xFC00,     0x7E00,     0x7C01,     0x1F,  // halves
      0x83FF,     0x0400,     0x7BFF,     0x8000,     0x3800,     0xFFFF,     0x7FFF,
      0x3FF00000, 0xBFF00000, 0x7FF00000, 0xFFF00000, 0x7FF80000, 0x000FFFFF, 0x00100000,  // doubles
      0x7FEFFFFF, 2,          3,          24,         31,         32,         63,
      255,        0xFFFFFF,   0x1000000,  0x7FFFFFFF, 0xFFFFFFFF, 0xFFFFFFFE};
  const uint32_t any = random();
  switch (random() % 8) {
    case 0: return any;
    case 1: return 0x3F000000 + (any & 0x81FFFFFF);  // floats about 1
    case 2: return 0x3400 + (any & 0x8FFF);          // halves
    default: return kSpecial[any % std::size(kSpecial)];
  }
}

// Nobody looks at the bits of a NaN, or above a half. Of two denormals, which equal 0, either may be the maximum.
bool AreTheSame(uint32_t a, uint32_t b, std::string_view name) {
  const bool isHalf = name.find("16") != name.npos;
  const auto areNaNs = [=](uint32_t sign, uint32_t infinity) {
    return (a & (sign - 1)) > infinity && (b & (sign - 1)) > infinity;
  };
  if (isHalf) a &= 0xFFFF, b &= 0xFFFF;
  const bool isMaximum = name == "lit" || name.find("max") != name.npos || name.find("min") != name.npos;
  if (isMaximum && ((a | b) & 0x7FFFFFFF) < 0x800000) return true;
  return a == b || areNaNs(0x80000000, 0x7F800000) || (isHalf && areNaNs(0x8000, 0x7C00));
}

// How sources are given. Among mixed ones, who has the value of the one before may be that register again.
enum Way : uint32_t { Loaded, Literals, Mixed, WayCount };

// Results stand behind the inputs, a row for each way.
std::vector<uint32_t> Program(uint32_t token, uint32_t modifiers, uint32_t sources, const std::vector<Row>& inputs,
                              uint32_t literals, const std::array<uint32_t, kMostSources>& changes) {
  const uint32_t r = il::RegisterTypeBits(reg::r), l = il::RegisterTypeBits(reg::l);
  const auto address = [l](uint32_t i) { return l | (100 + i); };
  std::vector<uint32_t> words = {0, 0x30200, il::IL_dcl_raw_uav, il::IL_dcl_wavesize | 64 << 16};
  const auto add = [&words](std::initializer_list<uint32_t> more) { words.insert(words.end(), more); };
  for (uint32_t i = 0; i < kMostSources * kRows + WayCount * kRows; ++i)
    add({il::IL_dcl_literal, address(i), kFirstBuffer + 16 * i, 0, 0, 0});
  for (uint32_t i = 0; i < inputs.size(); ++i)
    add({il::IL_dcl_literal, l | i, inputs[i][0], inputs[i][1], inputs[i][2], inputs[i][3]});
  for (uint32_t row = 0; row < kRows; ++row)
    for (const uint32_t way : {Loaded, Literals, Mixed}) {
      const uint32_t known = way == Loaded ? 0 : way == Literals ? ~0u : literals >> row;
      for (uint32_t i = 0; i < sources; ++i)
        if (~known >> i & 1) add({il::IL_uav_raw_load, r | (1 + i), address(kMostSources * row + i)});
      add({il::IL_mov, r | 20, address(0), token, r | il::kHasModifiers | 20, 0x55 | modifiers});
      for (uint32_t i = 0; i < sources; ++i) {
        const uint32_t place = kMostSources * row + i;
        const bool isRepeated = way == Mixed && i && inputs[place] == inputs[place - 1] && ~known >> (i - 1) & 1;
        add({(known >> i & 1 ? l | place : r | (1 + i - isRepeated)) | il::kHasModifiers, 0x3210 | changes[i]});
      }
      const uint32_t place = kMostSources * kRows + WayCount * row + way;
      add({il::IL_uav_raw_store, il::RegisterTypeBits(47), address(place), r | 20});
    }
  words.push_back(il::IL_end);
  return words;
}

}  // namespace

TEST(IlPrograms, LiteralsGiveWhatLoadedValuesDo) {
  std::vector<uint32_t> opcodes;
  for (uint32_t opcode = 1; opcode < il::kOpcodeCount; ++opcode) {
    const il::OpcodeRow& row = il::GetOpcodeRow(opcode);
    // Others count something, leave channels open, or read lanes that aren't there.
    const bool isOther = row.name == "ballot" || row.name == "gds_append" || row.name == "gds_consume" ||
                         row.name == "readlane" || row.name == "writelane";
    if (row.dsts == 1 && row.srcs && row.srcs <= kMostSources && !row.data && !isOther) opcodes.push_back(opcode);
  }
  uint32_t compared = 0;
  const RandomCases cases(3000);
  for (uint32_t seed : cases) {
    std::mt19937 random(seed);
    const uint32_t opcode = opcodes[random() % opcodes.size()], control = random() % 2 ? random() % 4 : 0;
    // How results are rounded, and what becomes of halves that are too large.
    const uint32_t modifiers = random() % 2 ? 0 : random() % 5 << 13 | random() % 3 << 22;
    const il::OpcodeRow& row = il::GetOpcodeRow(opcode);
    std::vector<Row> inputs(kMostSources * kRows);
    for (Row& input : inputs)
      for (uint32_t& word : input) word = AnyWord(random);
    // Dot products are computed in another way when a source has the same in all channels.
    if (row.name.find("dp") != row.name.npos)
      for (Row& input : inputs) input[1] ^= input[0] == input[1];
    for (uint32_t i = 0; i < inputs.size(); ++i)
      if (i % kMostSources && random() % 4 == 0) inputs[i] = inputs[i - 1];
    constexpr uint32_t kNegated = 0x8888, kAbsolute = 1 << 20;
    std::array<uint32_t, kMostSources> changes = {};
    for (uint32_t& change : changes)
      if (random() % 4 == 0) change = random() % 2 * kNegated | random() % 2 * kAbsolute;
    const uint32_t literals = random();
    // No other lane is there to ask.
    if (row.name == "receivelane")
      for (uint32_t i = 1; i < inputs.size(); i += kMostSources)
        for (uint32_t& word : inputs[i]) word &= ~63;
    std::string words = "u32[" + std::to_string(4 * inputs.size() + 4 * WayCount * kRows) + "]:";
    for (const Row& input : inputs)
      for (uint32_t word : input) words += std::to_string(word) + ",";
    words += "0";
    std::vector<Argument> memory = {Argument(words)};
    const uint32_t family = 1 + seed % 7;
    sctest::NamedSwitches switches;
    sctest::ChooseRoute(switches, seed);
    try {
      GpuKernel kernel(family, Program(opcode | control << 16, modifiers, row.srcs, inputs, literals, changes),
                       seed / 7 % 2 ? "-O0" : "-O2", switches);
      kernel.run(memory, {1, 1, 1}, {1, 1, 1});
    } catch (const std::exception& problem) {
      // Some instructions are of other stages or chips, or access memory; the compiler itself makes no mistake.
      const std::string what = problem.what();
      if (what.find("internal error 1 ") != what.npos) ADD_FAILURE() << "seed " << seed << ", family " << family << ": " << row.name << ": " << what;
      continue;
    }
    ++compared;
    const uint32_t* results = reinterpret_cast<const uint32_t*>(memory[0].data.get()) + kInputBytes / 4;
    for (uint32_t k = 0; k < kRows; ++k)
      for (uint32_t c = 0; c < 8; ++c) {
        const uint32_t way = c < 4 ? Literals : Mixed;
        const uint32_t loaded = results[4 * WayCount * k + c % 4], known = results[4 * (WayCount * k + way) + c % 4];
        if (AreTheSame(loaded, known, row.name)) continue;
        std::string sources;
        for (uint32_t i = 0; i < row.srcs; ++i) {
          char text[80];
          const Row& input = inputs[kMostSources * k + i];
          snprintf(text, sizeof text, " (%x %x %x %x%s%s%s)", input[0], input[1], input[2], input[3],
                   changes[i] & kNegated ? " negated" : "", changes[i] & kAbsolute ? " absolute" : "",
                   way == Mixed && ~literals >> (k + i) & 1 ? "" : " literal");
          sources += text;
        }
        ADD_FAILURE() << "seed " << seed << ", family " << family << ": " << row.name << " control " << control
                      << std::hex << " modifiers " << modifiers << sources << ", channel " << c % 4 << ": " << loaded
                      << " of loaded values, " << known << (way == Mixed ? " of some literals" : " of literals");
        k = kRows;
        break;
      }
  }
  EXPECT_GT(compared, cases.count() / 2);
}
