// Order of instructions: what the graph of a block allows, and what the scheduler makes of it.
#include "random_cases.h"
#include "sc/judge.h"
#include "sc/mixed_order.h"
#include "sc/opt/order/trial.h"
#include "sc/random_graph.h"
#include "sc/uniform_reads.h"

using namespace sctest;

TEST(Order, AnyThatTheGraphAllowsDoesTheSame) {
  for (uint32_t seed : RandomCases(300)) {
    const uint32_t family = 1 + seed % 7;
    auto make = [seed](sc::Compiler* c) { RandomGraph(c, seed, {1 + seed % 8}); };
    const Outcome plain = Judged(family, make, StepsWith({})).Run();
    ASSERT_EQ("", plain.problem) << "seed " << seed;
    for (const char* before : {"control lanes by masks", "assemble"}) {
      orderSeed = seed;
      const Outcome mixed = Judged(family, make, WithOwnStep(StepsWith({}), before, MixInstructions)).Run();
      ASSERT_EQ("", mixed.DifferenceTo(plain)) << "seed " << seed << ", before \"" << before << '"';
    }
  }
}

namespace {

uint32_t strategyToTry, declined, made;

// Each block gets the order that one strategy wants.
void ScheduleAsOneWants(sc::Compiler* c) {
  sc::SCScheduler scheduler(c);
  c->cfg->NumberDensely();
  sc::SCBlockDAGInfo dag(&scheduler);
  for (sc::FuncRegion* function : c->cfg->functions) {
    sc::SCRegisterLiveness scalar(function, true), vector(function, false);
    scalar.Compute(), vector.Compute();
    scalar.trackAll = vector.trackAll = true;
    sc::SCRegisterPressure pressure(c, scalar, vector);
    sc::SCScheduleTrial trial(&dag, &pressure);
    for (sc::SCBlock* block : scalar.blocks()) {
      dag.BuildDAG(block);
      if (dag.nodes.empty()) continue;
      pressure.BeginBlock(dag);
      const sc::SchedStrategyEntry& strategy = sc::kSchedStrategies[strategyToTry];
      for (uint32_t kind = 0; kind < 3; ++kind)
        trial.params.burst[kind] = strategy.windows[kind][0], trial.params.budget[kind] = strategy.windows[kind][1];
      trial.Start();
      if (strategy.run(&trial)) dag.ApplyOrder(trial.order), ++made; else ++declined;
    }
  }
}

}  // namespace

TEST(Order, EachStrategyDoesTheSame) {
  for (uint32_t seed : RandomCases(130)) {
    const uint32_t family = 1 + seed % 7;
    auto make = [seed](sc::Compiler* c) { RandomGraph(c, seed, {1 + seed % 8}); };
    strategyToTry = seed % sc::StrategyCount;
    const Outcome plain = Judged(family, make, StepsWith({})).Run();
    const Outcome ordered =
        Judged(family, make, WithOwnStep(StepsWith({}), "control lanes by masks", ScheduleAsOneWants)).Run();
    ASSERT_EQ("", ordered.DifferenceTo(plain)) << "seed " << seed << ", strategy " << strategyToTry;
  }
  EXPECT_GT(made, declined);
}
