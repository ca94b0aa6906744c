// Debug locations, from instruction to instruction and into the code.
#include "sc/compute_shader.h"
#include "sc/core/dbg_map.h"

using namespace sc;

namespace {

// The order of the members matters: the map lives in the compiler's arena and the compiler draws
// on the client, so they are destroyed in reverse.
struct DbgMapTest : ::testing::Test {
  sctest::Client client;
  Compiler compiler{client.Info(), 4};
  DbgMap map{compiler.compileArena(), true};

  // The entries of an id: kind, register, part.
  std::string Entries(int32_t id) {
    std::string text;
    auto range = map.entries().equal_range(id);
    for (auto i = range.first; i != range.second; ++i)
      text += (text.empty() ? "" : " ") + std::to_string(i->second.kind) + ":" + std::to_string(i->second.reg) + "." +
              std::to_string(i->second.part);
    return text;
  }
};

TEST_F(DbgMapTest, CopiesGoBehindWhatIsThereLastOneFirst) {
  for (int reg : {1, 2, 3}) map.AddEntry(10, 4, reg, reg, 100);
  map.AddEntry(20, 4, 9, 0, 100);
  EXPECT_TRUE(map.CopyEntries(10, 20, false));
  EXPECT_EQ("4:9.0 4:3.0 4:2.0 4:1.0", Entries(20));
  EXPECT_EQ("4:1.0 4:2.0 4:3.0", Entries(10));
  // With true the entries move instead of being copied, so id 10 is empty afterwards and a further
  // copy from it reports false.
  EXPECT_TRUE(map.CopyEntries(10, -5, true));
  EXPECT_EQ("4:3.0 4:2.0 4:1.0", Entries(-5));
  EXPECT_FALSE(map.HasEntries(10));
  EXPECT_FALSE(map.CopyEntries(10, 20, true));

  DbgMap other(compiler.compileArena(), true);
  // The last argument picks entries by channel: 2 lets one through, 7 none, and -1 all four, which
  // makes five with the first.
  EXPECT_TRUE(other.CopyEntriesFrom(map, 20, 1, 2));
  EXPECT_FALSE(other.CopyEntriesFrom(map, 20, 2, 7));
  EXPECT_EQ(1u, other.entries().size());
  EXPECT_TRUE(other.CopyEntriesFrom(map, 20, 2, -1));
  EXPECT_EQ(5u, other.entries().size());
}

TEST_F(DbgMapTest, PartsOfValues) {
  // One entry of each kind under the same id. Part 1 exists for kinds 2 and 3, part 3 for kind 3
  // alone, and kind 4 is never copied by part.
  for (int kind = 0; kind <= 4; ++kind) map.AddEntry(1, kind, 10 + kind, 0, 0);
  const struct {
    int32_t part;
    const char* copied;
  } cases[] = {{0, "3:13.0 2:12.0 1:11.0 0:10.0"}, {1, "3:13.1 2:12.1"}, {3, "3:13.3"}, {4, ""}};
  for (const auto& c : cases) {
    EXPECT_EQ(*c.copied != 0, map.CopyEntriesForPart(1, 100 + c.part, c.part));
    EXPECT_EQ(c.copied, Entries(100 + c.part));
  }

  // Only kind 2 falls into two halves, part 0 for id 2 and part 1 for id 3; the other entries of
  // id 1 are dropped. If nothing can be split, as with id 4 below, the entry stays and the result
  // is false.
  EXPECT_TRUE(map.SplitEntries(1, 2, 3));
  EXPECT_EQ("", Entries(1));
  EXPECT_EQ("2:12.0", Entries(2));
  EXPECT_EQ("2:12.1", Entries(3));
  map.AddEntry(4, 4, 7, 0, 0);
  EXPECT_FALSE(map.SplitEntries(4, 5, 6));
  EXPECT_EQ("4:7.0", Entries(4));
}

TEST_F(DbgMapTest, ChannelsThatAreNoLongerWritten) {
  for (int channel = 0; channel < 4; ++channel) map.AddEntry(1, 4, channel, channel, 0);
  // Channels 1 and 3 hold 0x44, the value given as masked, and lose their entries. A second call
  // finds nothing more to remove.
  EXPECT_TRUE(map.RemoveMaskedEntries(1, {0x77, 0x44, 0x77, 0x44}, 0x44));
  EXPECT_EQ("4:0.0 4:2.0", Entries(1));
  EXPECT_FALSE(map.RemoveMaskedEntries(1, {0x77, 0x44, 0x77, 0x44}, 0x44));
}

TEST_F(DbgMapTest, EntriesFollowNewNumbers) {
  for (int id = 1; id < 4; ++id) map.AddEntry(id, 4, id, 0, 0);
  Vector<int32_t> newIds(compiler.compileArena());
  // Indexed by the old id: 1 becomes 2, 2 is dropped and 3 becomes 1. The entry that moves to 2
  // must not be taken for the old 2 and dropped with it.
  for (int32_t id : {0, 2, -1, 1}) newIds.PushBack(id);
  map.Renumber(newIds);
  EXPECT_EQ("4:3.0", Entries(1));
  EXPECT_EQ("4:1.0", Entries(2));
  EXPECT_EQ("", Entries(3));
}

TEST_F(DbgMapTest, SwitchedOffItDoesNothing) {
  // Kind 2 can be copied, taken by part and split, so the refusals below come from the switch
  // alone.
  map.AddEntry(1, 2, 0, 0, 0);
  DbgMap off(compiler.compileArena(), false);
  EXPECT_FALSE(off.AddEntry(1, 4, 0, 0, 0) || off.CopyEntriesFrom(map, 1, 1, -1) || off.CopyEntries(1, 2, false) ||
               off.CopyEntriesForPart(1, 2, 0) || off.SplitEntries(1, 2, 3) || off.HasEntries(1) ||
               off.AddCodeLocations(1, {}, 1));
  EXPECT_TRUE(off.entries().empty());
}

TEST(DebugLocations, TheAssemblerTellsWhereValuesStand) {
  for (bool wanted : {false, true}) {
    sctest::ComputeShader shader(4);
    shader.description[0].stageFlags = wanted * SCStageFlagDebugInfo;
    // The constructor made its shader info before the flag was set, so it is made again for the
    // map to be switched on.
    shader.compiler.shaderInfo = SCShaderInfo::Create(&shader.compiler);
    // 32768 needs a literal behind the move, which makes it 8 bytes long, so the load starts at
    // offset 8. Its 8 bytes of result fill v6 and v7.
    SCCFG* cfg = shader.Read("  s[5] = S_MOV_B32 32768\n  v[6]:8 = BUFFER_LOAD_DWORDX2 v[0], 0, s[8]:16\n  S_ENDPGM");
    DbgMap& map = shader.compiler.shaderInfo->debugMap;
    SCInst* load = nullptr;
    for (SCInst* inst : cfg->GetMainEntryBlock()->insts)
      if (inst->IsVectorMemory()) load = inst;
    ASSERT_TRUE(load);
    EXPECT_EQ(wanted, map.AddEntry(load->id, 2, 3, 0, 44));
    ASSERT_TRUE(shader.Assemble());
    std::string places;
    for (const auto& [location, place] : map.codeLocations())
      places += std::to_string(location) + ": part " + std::to_string(place.first.part) + " in v" +
                std::to_string(place.second.reg) + " at " + std::to_string(place.second.offset) + "\n";
    // The single entry of kind 2 yields a place for each half. The registers are those of the
    // load, not the 3 passed to AddEntry.
    EXPECT_EQ(wanted ? "44: part 0 in v6 at 8\n44: part 1 in v7 at 8\n" : "", places);
  }
}

}  // namespace
