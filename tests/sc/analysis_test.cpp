// What the analyses say must hold when code runs: each test changes random programs as it may if they are right.
#include "sc/analysis/data_share.h"
#include "sc/analysis/movement.h"
#include "sc/analysis/register_liveness.h"
#include "sc/analysis/strong_components.h"
#include "sc/analysis/uniformity.h"
#include "random_cases.h"
#include "sc/judge.h"
#include "sc/random_graph.h"
#include "sc/uniform_reads.h"

using namespace sc;
using namespace sctest;

namespace {

// What no program can do without, and a step of the test's own in front of the one that is named.
Steps StepsWithOwn(const char* before, void (*own)(Compiler*)) { return WithOwnStep(StepsWith({}), before, own); }

uint32_t changes;   // made by the tests' steps

}  // namespace

// ---- The walk over loops

namespace {

struct Components : SCC_BASE<SCBlock> {
  explicit Components(SCCFG* cfg) : SCC_BASE(cfg->compiler), cfg_(cfg) {}
  void Prepare() override { SetNodeCount(cfg_->blockCount); }
  void VisitAll() override { for (SCBlock* block : cfg_->blocks) Visit(block); }
  int32_t LastEdgeIndex(SCBlock* block) const override { return int32_t(block->succs.size()) - 1; }
  SCBlock* EdgeTarget(SCBlock* block, int32_t i) const override { return block->succs[i]; }
  void ProcessSCC() override {
    found.emplace_back(members.begin(), members.end());
    for (const SCBlock* member : members) placeOf[member] = found.size();
  }

  std::vector<std::vector<SCBlock*>> found;
  std::map<const SCBlock*, size_t> placeOf;

 private:
  SCCFG* cfg_;
};

std::set<const SCBlock*> ReachedFrom(const SCBlock* start) {
  std::set<const SCBlock*> reached;
  std::vector<const SCBlock*> open = {start};
  while (!open.empty()) {
    const SCBlock* block = open.back();
    open.pop_back();
    for (const SCBlock* to : block->succs)
      if (reached.insert(to).second) open.push_back(to);
  }
  return reached;
}

}  // namespace

TEST(Analysis, ComponentsAreWhatReachesEachOther) {
  for (uint32_t seed : RandomCases(50)) {
    ComputeShader shader(7);
    RandomGraph(&shader.compiler, seed, {8});
    Components components(shader.compiler.cfg);
    components.Run();
    for (SCBlock* from : shader.compiler.cfg->blocks) {
      const std::set<const SCBlock*> reached = ReachedFrom(from);
      ASSERT_TRUE(components.placeOf.count(from)) << "seed " << seed;
      for (const SCBlock* to : reached) {
        // All that a component reaches has been reported before it.
        if (ReachedFrom(to).count(from)) ASSERT_EQ(components.placeOf[from], components.placeOf[to]) << "seed " << seed;
        else ASSERT_GT(components.placeOf[from], components.placeOf[to]) << "seed " << seed;
      }
    }
  }
}

// ---- Uniform values

TEST(Analysis, AllLanesReadTheSameUniformValue) {
  uniformReads = 0;
  const RandomCases cases(400);
  for (uint32_t seed : cases) {
    const uint32_t family = 1 + seed % 7;
    auto make = [seed](Compiler* c) { RandomGraph(c, seed, {1 + seed % 8}); };
    const Outcome plain = Judged(family, make, StepsWith({})).Run();
    for (const char* before : {"expand early", "control lanes by masks"})
      ASSERT_EQ("", Judged(family, make, StepsWithOwn(before, ReadUniformValuesOnce)).Run().DifferenceTo(plain))
          << "seed " << seed << ", before \"" << before << '"';
  }
  EXPECT_GT(uniformReads, 10 * cases.count());
}

// A counter that lanes leave with different values is the same for those that still count.
TEST(Analysis, UniformInALoopAndNotBehindIt) {
  ComputeShader shader(7);
  SCCFG* cfg = shader.Read(R"(func main b0 b5
loop r1 b1 b4 latch b3 in main
break r2 b2 b3 in r1

b0 in main:
  v0 = INPUT_REGISTER
  -> b1

b1 in r1 from b0, b3:
  v1 = PHI 0, v2
  -> b2

b2 in r2:
  v2 = V_ADD_U32 v1, 1
  v3 = V_ADD_U32 v2, v0
  p0 = V_CMP_U32 v1, v0 {condition=5}
  IF_TRUE p0
  -> b4, b3

b3 in r1:
  -> b1

b4 in r1:
  v4 = V_XOR_B32 v1, 1
  v5 = V_ADD_U32 5, 1
  -> b5

b5 in main:
  KEEP_ALIVE v3, v4, v5
)");
  SCDivergenceAnalysis uniform(&shader.compiler);
  uniform.Compute();
  std::map<int32_t, std::pair<bool, bool>> found;   // the value for all of its readers, and what it is made of
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts)
      if (inst->GetDst() && inst->GetDst()->kind == kind::VectorTemp)
        found[inst->GetDst()->reg] = {uniform.IsUniform(inst), uniform.IsSrcUniform(inst, 0)};
  const std::map<int32_t, std::pair<bool, bool>> expected = {{1, {false, true}}, {2, {true, true}}, {3, {false, true}},
                                                             {4, {false, false}}, {5, {true, true}}};
  found.erase(0);
  EXPECT_EQ(expected, found);
}

// ---- Registers that are alive

namespace {

// The first place where a block runs for its own lanes.
SCInst* BehindMaskChanges(SCBlock* block) {
  SCInst* inst = block->GetFirstNonPhi();
  while (inst && inst->GetDst() && inst->GetDst()->kind == kind::Exec) inst = inst->GetNextInst();
  return inst;
}

void SpoilDeadRegisters(Compiler* compiler) {
  using namespace sc;
  SCRegisterLiveness files[] = {{compiler, false}, {compiler, true}};
  for (FuncRegion* function : compiler->cfg->functions)
    for (const bool scalar : {false, true}) {
      SCRegisterLiveness& live = files[scalar];
      live.Compute(function);
      for (SCBlock* block : live.blocks()) {
        if (!scalar && block->preds.empty()) continue;   // a jump between others' turns: no lane has come there
        for (uint32_t reg = 0; reg <= live.highestPhysical() && !block->IsFuncEntry(); ++reg) {
          if (live.SetsOf(block).in->Contains(reg)) continue;
          SCInst* spoil = Build(compiler, scalar ? op::S_MOV_B32 : op::V_MOV_B32,
                                Register{scalar ? kind::Sgpr : kind::Vgpr, 4, int32_t(reg)}, 0xDEAD0000 + reg);
          spoil->flags |= SCFlagKeep;
          SCInst* first = BehindMaskChanges(block);
          if (first) block->InsertBefore(first, spoil); else block->Append(spoil);
          ++changes;
        }
      }
    }
}

// Random programs do the same with a step of the test's own in front of another one. It changes many places of each.
void ExpectSameResults(const char* before, void (*step)(Compiler*), uint32_t changesEach) {
  changes = 0;
  const RandomCases cases(300);
  for (uint32_t seed : cases) {
    const uint32_t family = 1 + seed % 7;
    auto make = [seed](Compiler* c) { RandomGraph(c, seed, {1 + seed % 8}); };
    const Outcome plain = Judged(family, make, StepsWith({})).Run();
    ASSERT_EQ("", Judged(family, make, StepsWithOwn(before, step)).Run().DifferenceTo(plain)) << "seed " << seed;
  }
  EXPECT_GT(changes, changesEach * cases.count());
}

}  // namespace

TEST(Analysis, DeadRegistersMayHoldAnything) {
  ExpectSameResults("assemble", SpoilDeadRegisters, 50);
}

// ---- What may move

namespace {

// To where the last of its sources is defined.
void ComputeEarly(Compiler* compiler) {
  compiler->cfg->RebuildDominatorsAndLoops();
  SCLoopNest dominators(compiler->cfg);
  dominators.Build();
  std::vector<SCInst*> movable;
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts)
      if (!IsPinned(inst, dominators)) movable.push_back(inst);
  for (SCInst* inst : movable) {
    std::set<const SCInst*> definitions;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (SCInst* definition = inst->GetSrcDefInst(i)) definitions.insert(definition);
    SCInst* last = nullptr;   // of them
    for (const SCBlock* block = inst->block; block && !last; block = block->dom.parent)
      for (SCInst* at : block->insts)
        if (definitions.count(at)) last = at;
    if (!last || last->GetNextInst() == inst) continue;
    inst->TakeOut();
    if (last->IsPhi()) last->block->InsertAfterPhis(inst); else last->block->InsertAfter(last, inst);
    ++changes;
  }
}

}  // namespace

TEST(Analysis, WhatIsNotPinnedMayMove) {
  ExpectSameResults("expand early", ComputeEarly, 10);
}

// ---- Local memory

TEST(Analysis, OffsetsOfLocalMemory) {
  EXPECT_TRUE(DsOffsetsFit(0, 255 * 4, DsElementSizeLog2(op::DS_READ_B32)));
  EXPECT_FALSE(DsOffsetsFit(0, 256 * 4, DsElementSizeLog2(op::DS_READ_B32)));
  EXPECT_TRUE(DsOffsetsFit(0, 256 * 4, DsElementSizeLog2(op::DS_READ2ST64_B32)));
  EXPECT_FALSE(DsOffsetsFit(4, 8, DsElementSizeLog2(op::DS_WRITE_B64)));
}
