// The export table's own answers, and the switches that options and levels turn on.
#include <gtest/gtest.h>

#include <string>

#include "sc/core/switches.h"
#include "sc/interface/chip_ids.h"
#include "sc/interface/export_table.h"

namespace {

// Checks what the export table's functions answer without compiling a shader, and how options and
// chip family turn into switches. Table fetches a new table at each call, and most functions are
// reached through its members. The last test doesn't use the table: it drives CompilerSwitches
// directly, with defaults first and the option words after them.
SCExportTable Table() {
  SCExportTable table;
  EXPECT_EQ(0u, SCGetExportFunctions(&table));
  return table;
}

TEST(ExportTable, Compatibility) {
  // With 4 in the upper half of the version, a lower half of 0x1E passes as well as 0xFFFF. A 5
  // there gives error 4, and so does a table that is 4 bytes too short.
  EXPECT_EQ(0u, SCCheckCompatibility(0x4001E, sizeof(SCExportTable)));
  EXPECT_EQ(0u, SCCheckCompatibility(0x4FFFF, sizeof(SCExportTable)));
  EXPECT_EQ(4u, SCCheckCompatibility(0x50000, sizeof(SCExportTable)));
  EXPECT_EQ(4u, SCCheckCompatibility(0x4001E, sizeof(SCExportTable) - 4));
  EXPECT_EQ(3u, SCGetExportFunctions(nullptr));
  EXPECT_EQ(nullptr, Table().SCCompileSecond);
  EXPECT_EQ(nullptr, Table().unused4);
}

TEST(ExportTable, ChipIds) {
  // The revision can decide within a family: 135 gives chip 14 for 32 but 17 for 33. What isn't
  // recognised gives chip 0, which in turn maps to internal family 0.
  const struct { uint32_t family, revision, device, chip, internalFamily; } cases[] = {
      {135, 32, 0, 14, 4},      {135, 33, 0, 17, 6},      {135, 0, 0, 0, 0},        {135, 255, 0, 0, 0},
      {120, 45, 0x67A1, 13, 3}, {120, 60, 0x67A1, 12, 2}, {130, 20, 0x692B, 15, 5}, {142, 0, 0, 16, 7},
      {110, 0, 0, 11, 1},       {111, 0, 0, 0, 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.chip, Table().SCMapChipId(c.family, c.revision, c.device)) << c.family << " " << c.revision;
    EXPECT_EQ(c.internalFamily, sc::mapChipIdToFamily(c.chip));
  }
}

TEST(ExportTable, Errors) {
  SCExportTable table = Table();
  EXPECT_STREQ("", table.SCGetErrorString(0));
  EXPECT_STREQ("A user data element of shader interface does not exist", table.SCGetErrorString(34));
  EXPECT_STREQ("Unknown shader compiler error", table.SCGetErrorString(35));
  // The largest unsigned number; a signed comparison with the bound would take it for a valid
  // index.
  EXPECT_STREQ("Unknown shader compiler error", table.SCGetErrorString(uint32_t(-1)));
  // Pairs of internal and public code. Several may share a public one: 4, 30 and 41 all become 5.
  const uint32_t internalToPublic[][2] = {{0, 0}, {3, 20}, {4, 5}, {13, 4}, {22, 21}, {30, 5}, {40, 34}, {41, 5}};
  for (const auto& c : internalToPublic) EXPECT_EQ(c[1], sc::mapInternalErrorCode(c[0])) << c[0];
}

TEST(ExportTable, OptionBits) {
  uint32_t words[2] = {0, 1};
  // Option 37 is bit 5 of the second word, as 37 = 32 + 5. That word was 1, so it becomes 0x21,
  // which is also what the call returns.
  EXPECT_EQ(0x21u, Table().SCSetOptionBit(words, 37, 1));
  EXPECT_EQ(1u, Table().SCTestOptionBit(words, 37));
  EXPECT_EQ(1u, Table().SCSetOptionBit(words, 37, 0));
  EXPECT_EQ(0u, words[0]);
}

// Options set → switches on and off. An option number below 0 ends a list.
TEST(Switches, LevelsAndOptions) {
  // A list with all three places filled has no -1, which is why the loops below also stop at 3.
  // Options 0 and 1 alone give levels 0 and 1, but both together give 2, as none does.
  const struct { uint32_t family; int options[3], on[3], off[3]; uint32_t level, mode; } cases[] = {
      {4, {-1}, {43, 66, 36}, {180, -1}, 2, 1},
      {4, {0, -1}, {43, -1}, {66, 36, -1}, 0, 1},
      {4, {1, -1}, {66, -1}, {36, -1}, 1, 1},
      {4, {0, 1, -1}, {36, -1}, {-1}, 2, 1},
      {4, {30, 34, -1}, {36, -1}, {-1}, 2, 3},
      {4, {30, -1}, {36, -1}, {-1}, 2, 1},
      {4, {203, 147, -1}, {203, 204, 131}, {-1}, 2, 1},
      {1, {126, -1}, {176, -1}, {-1}, 2, 1},
      {1, {-1}, {-1}, {176, 133, -1}, 2, 1},
      {2, {0, -1}, {176, -1}, {-1}, 0, 1},
  };
  for (const auto& c : cases) {
    // A new object for each row, so that no switch is left over from the row before.
    sc::CompilerSwitches switches(c.family);
    switches.SetupDefaultSwitches();
    // Seven words hold options up to 223. Option 203, for example, is bit 11 of word 6.
    uint32_t options[7] = {};
    std::string name = "family " + std::to_string(c.family);
    for (int i = 0; i < 3 && c.options[i] >= 0; ++i) {
      options[c.options[i] / 32] |= 1u << (c.options[i] % 32);
      name += " option " + std::to_string(c.options[i]);
    }
    switches.SetupStageSwitches(options);
    for (int i = 0; i < 3 && c.on[i] >= 0; ++i)
      EXPECT_TRUE(switches.IsSwitchOn(sc::Switch(c.on[i]))) << name << ": " << c.on[i];
    for (int i = 0; i < 3 && c.off[i] >= 0; ++i)
      EXPECT_FALSE(switches.IsSwitchOn(sc::Switch(c.off[i]))) << name << ": " << c.off[i];
    EXPECT_EQ(c.level, switches.optimisationLevel) << name;
    EXPECT_EQ(c.mode, switches.ifConversionMode) << name;
  }
}

}  // namespace
