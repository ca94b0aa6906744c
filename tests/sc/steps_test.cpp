// Each step that may be left out, alone: random programs must do the same with it.
#include "random_cases.h"
#include "sc/judge.h"
#include "sc/random_graph.h"

using namespace sctest;

TEST(Steps, ChangeNothingThatCodeDoes) {
  const std::vector<std::string> names = JudgedSteps(OptionalSteps("add the spill address"));
  for (uint32_t seed : RandomCases(500)) {
    const uint32_t family = 1 + seed % 7;
    const bool anyOperations = seed / 7 % 2;
    auto make = [&](sc::Compiler* c) { RandomGraph(c, seed, {1 + seed % 8, true, 0, anyOperations}); };
    const Judged plain(family, make, StepsWith({}));
    const Outcome without = plain.Run();
    ASSERT_EQ("", without.problem) << "seed " << seed << ", without any step that may be left out";
    for (const std::string& name : names) {
      if (anyOperations && name == "flush denormals of float results") continue;  // it changes floats on purpose
      const Judged changed(family, make, StepsWith({name}));
      if (changed.shader.client.code == plain.shader.client.code) continue;
      ASSERT_EQ("", changed.Run().DifferenceTo(without)) << "seed " << seed << ", \"" << name << '"';
    }
  }
}
