// What steps share that change the graph, in small, and random programs that must do the same after many of them.
#include <map>
#include <random>

#include "random_cases.h"
#include "sc/core/bitset.h"
#include "sc/core/dominators.h"
#include "sc/core/verify.h"
#include "sc/judge.h"
#include "sc/opt/halves/passes.h"
#include "sc/opt/ifs/passes.h"
#include "sc/opt/loops/passes.h"
#include "sc/opt/values/passes.h"
#include "sc/random_graph.h"

using namespace sc;

namespace {

// What is wrong with a graph; also with the dominators that it has kept while it was edited.
std::string Problems(SCCFG* cfg) {
  // This runs before the rebuild below, so it judges the graph as the edit left it. An empty
  // result means that nothing is wrong.
  std::string problems = VerifyCFG(cfg, CodeForm::Ssa);
  std::map<SCBlock*, SCBlock*> kept;
  // The parents are copied first because RebuildDominatorsAndLoops overwrites dom.parent. The
  // rebuild also leaves the graph with fresh dominators, so the next edit starts from a right
  // tree.
  for (SCBlock* block : cfg->blocks) kept[block] = block->dom.parent;
  cfg->RebuildDominatorsAndLoops();
  for (SCBlock* block : cfg->blocks)
    if (kept[block] != block->dom.parent) problems += "b" + std::to_string(block->id) + " has another dominator\n";
  return problems;
}

// ---- Small graphs -------------------------------------------------------------------------------------

struct Case {
  const char* name;
  void (*run)(SCCFG*);
  // Both are whole graphs as text. The result has to match the second one exactly, down to the
  // order of blocks and the numbers given to new blocks and values.
  const char *before, *after;
};

// Source 2, counted from 0, is v0[4:12]: 12 bytes from byte 4. The loop reads them as three
// dwords, compares 8 and then 4 bytes with the lane's own, and runs the load with s0 where both
// agree.
void loopOverDescriptors(SCCFG* cfg) {
  SCInst* load = cfg->GetMainEntryBlock()->GetFirstInst()->GetNextInst();
  cfg->CreateWaterfallLoop(load, load, 2);
}
// Only the upper half of v1 is read, so its sources 1 and 3, v0[2:2] and v0[0:2], become the plain
// sum v5, and the reader takes v5[0:2] instead of v1[2:2]. Both halves of v2 are read, so it stays
// packed.
void splitHalves(SCCFG* cfg) {
  for (SCInst* inst : cfg->GetMainEntryBlock()->insts) SplitHalfUsedPacked(inst);
}
// The second patch works on the result of the first. Dword 0 gets 0xF << 4 = 240, which fills the
// whole mask 0xF0, so an OR is enough. In dword 3 the mask 0xFF0 (4080) is wider than the value,
// so its bits are cleared before the OR.
void patchDescriptors(SCCFG* cfg) {
  SCInst* load = cfg->GetMainEntryBlock()->GetLastInst();
  load->PatchSourceDword(2, 0, 4, 0xF0, 0xF, nullptr);
  load->PatchSourceDword(2, 3, 4, 0xFF0, 0xF, nullptr);
}
// The strategy bit has to be set before FoldOperands runs. v0 * -v1 occurs four times, once with
// its factors exchanged, and becomes v7. The product in v5 lacks the minus sign, so that one keeps
// its V_MAD_F32.
void shareProducts(SCCFG* cfg) {
  cfg->compiler->description()->minVgprStrategy = 1 << SCSaveSharedProducts;
  FoldOperands(cfg->compiler);
}

const Case kCases[] = {
{"a descriptor that differs between lanes", loopOverDescriptors,
 R"(func main b0 b1

b0 in main:
  v0:16 = INPUT_REGISTER
  v1 = BUFFER_LOAD_DWORD v0, 0, v0[4:12]
  KEEP_ALIVE v1
  -> b1

b1 in main:
)", R"(func main b0 b1
loop r1 b3 b6 latch b5 in main
break r2 b7 b9 in r1

b0 in main:
  v0:16 = INPUT_REGISTER
  -> b3

b3 in r1 from b0, b5:
  -> b4

b4 in r1 from b3:
  s1 = V_READFIRSTLANE_B32 v0[4:4]
  s2 = V_READFIRSTLANE_B32 v0[8:4]
  s3 = V_READFIRSTLANE_B32 v0[12:4]
  s0:12 = MERGE s1, s2, s3
  p0 = V_CMP_U64 s0[0:8], v0[4:8] {condition=1}
  p1 = V_CMP_U32 s0[8:4], v0[12:4] {condition=1}
  p2 = LANEMASK_AND p0, p1
  -> b7

b7 in r2 from b4:
  IF_TRUE p2
  -> b8, b9

b8 in r2 from b7:
  v1 = BUFFER_LOAD_DWORD v0, 0, s0 {flags=0x4000}
  -> b6

b9 in r2 from b7:
  -> b5

b5 in r1 from b9:
  -> b3

b6 in r1 from b8:
  -> b2

b2 in main from b6:
  KEEP_ALIVE v1
  -> b1

b1 in main from b2:
)"},
{"one half of a packed result", splitHalves,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  v1 = V_PK_ADD_F16 v0[0:2], v0[2:2], 3:2, v0[0:2]
  v2 = V_PK_ADD_F16 v0[0:2], v0[2:2], v0[2:2], v0[0:2]
  v3 = V_MUL_F16 v1[2:2], v2[0:2]
  v4 = V_MUL_F16 v3, v2[2:2]
  KEEP_ALIVE v4
)", R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  v5 = V_ADD_F16 v0[2:2], v0[0:2]
  v2 = V_PK_ADD_F16 v0[0:2], v0[2:2], v0[2:2], v0[0:2]
  v3 = V_MUL_F16 v5[0:2], v2[0:2]
  v4 = V_MUL_F16 v3, v2[2:2]
  KEEP_ALIVE v4
)"},
{"four sums of one product, in either order", shareProducts,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  v1 = INPUT_REGISTER
  v2 = V_MAD_F32 v0, -v1, v0
  v3 = V_MAD_F32 v0, -v1, v2
  v4 = V_MAD_F32 -v1, v0, v3
  v5 = V_MAD_F32 v0, v1, v4
  v6 = V_MAD_F32 v0, -v1, 5
  KEEP_ALIVE v5, v6
)", R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  v1 = INPUT_REGISTER
  v7 = V_MUL_F32 v0, -v1
  v2 = V_ADD_F32 v7, v0
  v3 = V_ADD_F32 v7, v2
  v4 = V_ADD_F32 v7, v3
  v5 = V_MAD_F32 v0, v1, v4
  v6 = V_ADD_F32 v7, 5
  KEEP_ALIVE v5, v6
)"},
{"fields of a descriptor", patchDescriptors,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  v1 = BUFFER_LOAD_DWORD v0, 0, s0
)", R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  s1 = S_OR_B32 s0[0:4], 240
  s2:16 = MERGE s1, s0[4:12]
  s3 = S_ANDN2_B32 s2[12:4], 4080
  s4 = S_OR_B32 s3, 240
  s5:16 = MERGE s2[0:12], s4
  v1 = BUFFER_LOAD_DWORD v0, 0, s5
)"},

};

TEST(GraphPasses, SmallGraphs) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    sctest::ComputeShader shader(7);
    SCCFG* cfg = shader.Read(c.before);
    ASSERT_TRUE(cfg);
    // Problems compares the kept dominators with new ones, so a graph that was just read needs
    // them computed first.
    cfg->RebuildDominatorsAndLoops();
    // Checked before the edit too, so that a problem found afterwards comes from the edit and not
    // from the text.
    ASSERT_EQ("", Problems(cfg));
    c.run(cfg);
    EXPECT_EQ("", Problems(cfg));
    EXPECT_EQ(c.after, PrintCFG(cfg));
  }
}

// A new pass that needs nothing beside the graph: add it here.
const struct {
  // Also the key under which changes are counted, so each pass needs a name of its own.
  const char* name;
  void (*run)(Compiler*);
} kPasses[] = {
    {"IfConvert", IfConvert},     {"MergeSameConditionIfs", MergeSameConditionIfs},
    {"MergeBlocks", MergeBlocks}, {"RemoveFakeLoopExits", RemoveFakeLoopExits},
    {"CleanupPhis", CleanupPhis},
};

// What is left when the sides that never run go.
void RemoveWhatNeverRuns(const sctest::RandomGraph& graph, SCCFG* cfg) {
  // One bit for each block id. The vector lies in the pass arena, which the caller empties after
  // the step.
  BitVector* reachable = BitVector::Create(cfg->blockCount, cfg->compiler->passArena());
  for (SCBlock* block : cfg->blocks) {
    // A block never runs if it or one of its dominators is in neverRun, so the walk climbs the
    // dominator tree. It ends at null, above the root, only when none of them was found. This
    // needs dominators that are up to date.
    const SCBlock* at = block;
    while (at && std::find(graph.neverRun.begin(), graph.neverRun.end(), at) == graph.neverRun.end()) at = at->dom.parent;
    if (!at) reachable->SetBit(block->id);
  }
  cfg->RemoveUnreachableBlocks(reachable);
}

// Each store has a chance of one in four, and a later hit replaces an earlier one, so a step makes
// one loop at most. The loop is made after the walk, so the lists aren't edited while they are
// walked. Without a hit the graph stays as it is.
void LoopOverAddresses(SCCFG* cfg, std::mt19937& random) {
  SCInst* store = nullptr;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      if (inst->opcode == op::BUFFER_STORE_DWORD && random() % 4 == 0) store = inst;
  if (store) cfg->CreateWaterfallLoop(store, store, 0);
}

// In any order, again and again.
TEST(GraphPasses, RandomProgramsDoTheSame) {
  constexpr uint32_t kRuns = 10;
  std::map<std::string, uint32_t> changes;
  const RandomCases cases(400);
  for (uint32_t seed : cases) {
    // Declared outside the lambdas so that the messages below can name the step that ran last.
    std::string last;
    // Builds the program anew from its seed and does the first so many steps. The generator starts
    // from the same seed, so outcomeOf(3) repeats the first three steps of outcomeOf(10).
    auto outcomeOf = [&](uint32_t runs) {
      auto make = [&](Compiler* c) {
        const sctest::RandomGraph graph(c, seed, {1 + seed % 8});
        ASSERT_EQ("", Problems(c->cfg)) << "program " << seed;
        std::mt19937 random(seed);
        for (uint32_t i = 0; i < runs; ++i) {
          const std::string before = PrintCFG(c->cfg);
          // With five passes the choice is 0 to 5, and 5 stands for the waterfall loop. The first
          // step draws a number too but doesn't use it.
          const uint32_t choice = random() % (std::size(kPasses) + 1);
          if (!i) RemoveWhatNeverRuns(graph, c->cfg), last = "RemoveUnreachableBlocks";   // later, passes have moved it
          else if (choice < std::size(kPasses)) kPasses[choice].run(c), last = kPasses[choice].name;
          else LoopOverAddresses(c->cfg, random), last = "CreateWaterfallLoop";
          const std::string after = PrintCFG(c->cfg);
          // Only full runs count, not the shorter repeats that look for a culprit. Adding 0 still
          // makes an entry, so a pass that ran but changed nothing is judged at the end as well.
          changes[last] += runs == kRuns && before != after;
          ASSERT_EQ("", Problems(c->cfg)) << "program " << seed << ", " << last << "\n" << before << "\n-----\n" << after;
          c->passArena()->ReleaseAll();
        }
      };
      return sctest::Judged(1 + seed % 7, make, sctest::StepsWith({})).Run();
    };
    // No steps at all: the program as it was generated sets the measure.
    const sctest::Outcome expected = outcomeOf(0);
    ASSERT_EQ("", expected.problem) << seed;
    // The full run is compared first, and the search below is only paid for when it differs.
    if (outcomeOf(kRuns).DifferenceTo(expected).empty()) continue;
    // The first count that differs names the culprit: if 3 steps agree and 4 don't, the fourth
    // step did it, and last holds its name.
    for (uint32_t runs = 1; runs <= kRuns; ++runs)
      ASSERT_EQ("", outcomeOf(runs).DifferenceTo(expected)) << "program " << seed << ", " << last;
  }
  // A few seeds can't bring more than 20 changes for each pass, so this is asked only when there
  // are many cases.
  for (auto& [pass, count] : changes) EXPECT_TRUE(!cases.areMany() || count > 20) << pass;
}

}  // namespace
