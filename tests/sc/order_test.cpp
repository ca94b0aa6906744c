// Order of instructions: what the graph of a block allows, and what the scheduler makes of it.
#include "random_cases.h"
#include "sc/judge.h"
#include "sc/mixed_order.h"
#include "sc/opt/order/trial.h"
#include "sc/random_graph.h"
#include "sc/uniform_reads.h"

using namespace sctest;

// Each seed's program runs once as it comes and then twice with its instructions mixed, each time
// at another place among the steps. The unmixed run is the reference, so it must itself be without
// a problem before anything is compared with it.
TEST(Order, AnyThatTheGraphAllowsDoesTheSame) {
  for (uint32_t seed : RandomCases(300)) {
    // Seven families and eight graph arguments have no common divisor, so a pair returns only
    // after 56 seeds: seed 15 gives family 2 and argument 8, as seed 71 does.
    const uint32_t family = 1 + seed % 7;
    auto make = [seed](sc::Compiler* c) { RandomGraph(c, seed, {1 + seed % 8}); };
    const Outcome plain = Judged(family, make, StepsWith({})).Run();
    ASSERT_EQ("", plain.problem) << "seed " << seed;
    for (const char* before : {"control lanes by masks", "assemble"}) {
      // The seed reaches the step through a global, set anew for each place so that both runs
      // start from the same one.
      orderSeed = seed;
      const Outcome mixed = Judged(family, make, WithOwnStep(StepsWith({}), before, MixInstructions)).Run();
      ASSERT_EQ("", mixed.DifferenceTo(plain)) << "seed " << seed << ", before \"" << before << '"';
    }
  }
}

namespace {

// ScheduleAsOneWants gets nothing but the compiler, so its strategy comes in and its counts go out
// through these. The counts grow over all seeds and are never reset.
uint32_t strategyToTry, declined, made;

// Each block gets the order that one strategy wants.
void ScheduleAsOneWants(sc::Compiler* c) {
  sc::SCScheduler scheduler(c);
  c->cfg->NumberDensely();
  sc::SCBlockDAGInfo dag(&scheduler);
  sc::SCRegisterLiveness scalar(c, true), vector(c, false);
  for (sc::FuncRegion* function : c->cfg->functions) {
    scalar.Compute(function), vector.Compute(function);
    scalar.trackAll = vector.trackAll = true;
    sc::SCRegisterPressure pressure(c, scalar, vector);
    sc::SCScheduleTrial trial(&dag, &pressure);
    for (sc::SCBlock* block : scalar.blocks()) {
      dag.BuildDAG(block);
      // Such a block counts neither as made nor as declined.
      if (dag.nodes.empty()) continue;
      pressure.BeginBlock(dag);
      const sc::SchedStrategyEntry& strategy = sc::kSchedStrategies[strategyToTry];
      // The trial serves all blocks of a function, so its limits are set and Start is called again
      // for each block. Of each window, the first number is the burst and the second the budget.
      for (uint32_t kind = 0; kind < 3; ++kind)
        trial.params.burst[kind] = strategy.windows[kind][0], trial.params.budget[kind] = strategy.windows[kind][1];
      trial.Start();
      // A strategy may decline. ApplyOrder isn't called then, and the block stays as it was.
      if (strategy.run(&trial)) dag.ApplyOrder(trial.order), ++made; else ++declined;
    }
  }
}

}  // namespace

TEST(Order, EachStrategyDoesTheSame) {
  for (uint32_t seed : RandomCases(130)) {
    const uint32_t family = 1 + seed % 7;
    auto make = [seed](sc::Compiler* c) { RandomGraph(c, seed, {1 + seed % 8}); };
    // Keeps the index within kSchedStrategies.
    strategyToTry = seed % sc::StrategyCount;
    const Outcome plain = Judged(family, make, StepsWith({})).Run();
    const Outcome ordered =
        Judged(family, make, WithOwnStep(StepsWith({}), "control lanes by masks", ScheduleAsOneWants)).Run();
    ASSERT_EQ("", ordered.DifferenceTo(plain)) << "seed " << seed << ", strategy " << strategyToTry;
  }
  // If most blocks were declined, the comparisons above would hold without showing much about the
  // strategies.
  EXPECT_GT(made, declined);
}

// The second value is the middle of the first one; the fourth one takes from the third what both have, and the fifth
// from the fourth.
TEST(Order, WideValuesShareTheirParts) {
  ComputeShader shader(4);
  ASSERT_TRUE(shader.Read(R"(v[0]:16 = INPUT_REGISTER
v0 = V_ADD_U32 v[0][0:4], 1
v1 = V_ADD_U32 v[0][4:4], 2
v2 = V_ADD_U32 v[0][8:4], 3
v3 = V_ADD_U32 v[0][12:4], 4
v4:16 = MERGE v0, v1, v2, v3
v5:8 = MERGE v1, v2
v6 = V_XOR_B32 v5[4:4], v4[0:4]
v7 = V_ADD_U32 v6, 5
v8 = V_ADD_U32 v6, 6
v9:12 = MERGE v7, v0, v8
v10:12 = MERGE v7, v1, v8
v11:12 = MERGE v7, v2, v8
KEEP_ALIVE v9, v10, v11)"));
  sc::MergeDefinitions(shader.compiler.cfg->GetMainEntryBlock());
  const std::string code = PrintCFG(shader.compiler.cfg);
  // Numbers in brackets are byte offset and size. v5 begins at byte 4 of v4, so v5[4:4] is
  // v4[8:4].
  EXPECT_NE(std::string::npos, code.find("V_XOR_B32 v4[8:4], v4[0:4]")) << code;
  // v7 and v8 lie at bytes 0 and 8 of v9 already; only the middle dword is new.
  EXPECT_NE(std::string::npos, code.find("v10:12 = MERGE v9[0:4], v1, v9[8:4]")) << code;
  EXPECT_NE(std::string::npos, code.find("v11:12 = MERGE v10[0:4], v2, v10[8:4]")) << code;
}

// Of an address, the part that takes more registers on its way comes first.
TEST(Order, GroupsBeginWithWhatNeedsMost) {
  // v4 needs v2 and v3 at once, v1 stands alone. With v1 first, three values would be held while
  // v4 waits for its sources; with v4 first, there are never more than two.
  ComputeShader shader(4);
  ASSERT_TRUE(shader.Read(R"(v[0]:16 = INPUT_REGISTER
s[8]:16 = INPUT_REGISTER
v1 = V_ADD_U32 v[0][0:4], 1
v2 = V_ADD_U32 v[0][4:4], 2
v3 = V_ADD_U32 v[0][8:4], 3
v4 = V_XOR_B32 v2, v3
v5 = V_ADD_U32 v1, v4
v6 = BUFFER_LOAD_DWORD v5, 0, s[8]
KEEP_ALIVE v6)"));
  sc::Compiler& c = shader.compiler;
  sc::SCScheduler scheduler(&c);
  c.cfg->NumberDensely();
  sc::SCBlockDAGInfo dag(&scheduler);
  dag.BuildDAG(c.cfg->GetMainEntryBlock());
  sc::ComputeHeights(&dag);
  sc::FormGroups(&dag);
  ASSERT_EQ(1u, dag.groups.size());
  std::string order;
  // Each result has its own register number here, so the number identifies the instruction.
  for (const sc::SCInstDAGNode* node : dag.members) order += " v" + std::to_string(node->inst->GetDst()->reg);
  EXPECT_EQ(" v2 v3 v4 v1 v5 v6", order);
}

// What the client asks for: groups, and wide values that share their parts.
TEST(Order, GroupsDoTheSame) {
  for (uint32_t seed : RandomCases(60)) {
    auto make = [seed](sc::Compiler* c) { RandomGraph(c, seed, {1 + seed % 8}); };
    // Builds the same graph as make and then adds the client's wishes, so any difference comes
    // from these, the switch and the schedule step. The first wish is a bit mask; the second runs
    // from 2 to 5.
    auto ask = [seed](sc::Compiler* c) {
      RandomGraph(c, seed, {1 + seed % 8});
      c->description()->minVgprStrategy = 1 << SCSaveMergedDefinitions;
      c->description()->scheduleStrategy = 2 + seed % 4;
    };
    const Outcome plain = Judged(1 + seed % 7, make, StepsWith({})).Run();
    sctest::NamedSwitches groups;
    groups.TurnOn("ScheduleByGroups");
    const Outcome grouped = Judged(1 + seed % 7, ask, StepsWith({"schedule"}), 2, groups).Run();
    ASSERT_EQ("", grouped.DifferenceTo(plain)) << "seed " << seed;
  }
}

// What one unit has written for another holds up all who might read it, also those who don't.
TEST(Order, UnitsPauseForOthers) {
  // No second instruction reads what the first one writes. After a compare, which writes p1, a
  // scalar instruction still waits until cycle 16, while a vector one goes on at cycle 4.
  const struct {
    const char *first, *second;
    uint32_t cycle;  // in which the second one is issued
  } kCases[] = {
      {"V_ADD_U32 v[0], 1 > v1", "S_ADD_I32 s[0], 1 > s1", 4},
      {"V_CMP_U32 v[0], 1 > p1", "S_ADD_I32 s[0], 1 > s1", 16},
      {"V_CMP_U32 v[0], 1 > p1", "V_ADD_U32 v[0], 1 > v1", 4},
      {"EXPORT v[0], v[0], v[0], v[0] > %15.0", "V_ADD_U32 v[0], 1 > v1", 16},
  };
  for (const auto& c : kCases) {
    ComputeShader shader(4);
    std::string text = "v[0] = INPUT_REGISTER\ns[0] = INPUT_REGISTER\n";
    // Turns "V_ADD_U32 v[0], 1 > v1" into "v1 = V_ADD_U32 v[0], 1"; the 2 skips the sign and the
    // space behind it.
    for (const std::string line : {c.first, c.second})
      text += line.substr(line.find('>') + 2) + " = " + line.substr(0, line.find('>')) + "\n";
    ASSERT_TRUE(shader.Read(text));
    shader.compiler.cfg->NumberDensely();
    sc::SCScheduler scheduler(&shader.compiler);
    sc::SCBlockDAGInfo dag(&scheduler);
    dag.BuildDAG(shader.compiler.cfg->GetMainEntryBlock());
    sc::SCScheduleTrial trial(&dag, nullptr);
    trial.Start();
    // Takes the nodes in program order, so that only the waiting decides the cycle. The input
    // registers have no nodes ahead of these, which makes nodes[1] the second instruction.
    for (sc::SCInstDAGNode& node : dag.nodes) trial.Schedule(&node);
    EXPECT_EQ(c.cycle, dag.nodes[1].issueCycle) << c.first << ", " << c.second;
  }
}

// Four waves fill each other's waits; one has nobody to do so.
TEST(Order, WavesWorkWhileOthersWait) {
  ComputeShader shader(4);
  ASSERT_TRUE(shader.Read("v[0] = INPUT_REGISTER"));
  sc::SCScheduleStats program = {};
  program.vectorAluCycles = 1000, program.stallCycles = 320;
  // A single wave pays for its 320 stall cycles in full, and a tenth on top of the sum.
  EXPECT_EQ(1.1 * 1320, program.CostAtWaves(&shader.compiler, 1, 0, 0));
  EXPECT_EQ(1000, program.CostAtWaves(&shader.compiler, 4, 0, 0));
  program.vectorMemCycles = program.ldsCycles = program.exportCycles = 900, program.stallCycles = 0;
  // The ALU cycles are still 1000 from above: 1000 + 3 * 900 = 3700, of which half is 1850.
  EXPECT_EQ(1850, program.CostAtWaves(&shader.compiler, 2, 0, 0));  // half of all, for each is busy
  program.vectorMemCycles = program.ldsCycles = program.exportCycles = 0, program.stallCycles = 32000;
  // Stalls of 32 times the ALU work are too long for four waves to fill, so more waves must still
  // pay off: ten have to cost less than half as much.
  EXPECT_GT(program.CostAtWaves(&shader.compiler, 4, 0, 0), 2 * program.CostAtWaves(&shader.compiler, 10, 0, 0));
}
