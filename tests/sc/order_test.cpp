// Order of instructions: what the graph of a block allows, and what the scheduler makes of it.
#include "random_cases.h"
#include "sc/judge.h"
#include "sc/mixed_order.h"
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
