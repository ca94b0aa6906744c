// Jumps as ifs and loops: a run visits the same blocks in the same order.
#include "il_backend/cfg/structure.h"
#include "random_cases.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

using namespace vtc::il;

namespace {

// The outcome of each visit's condition, as any program might compute it.
bool Condition(uint32_t seed, int32_t block, uint32_t visit) {
  std::minstd_rand random(seed * 7919 + block * 104729 + visit * 31 + 1);
  random.discard(3);
  return random() / 16 & 1;
}

std::vector<int32_t> RunBlocks(const std::vector<FlowBlock>& blocks, uint32_t seed, size_t most) {
  std::vector<int32_t> trace;
  for (int32_t block = 0; trace.size() < most;) {
    trace.push_back(block);
    const FlowBlock& b = blocks[block];
    const int32_t next = b.taken != FlowBlock::kNone && Condition(seed, block, trace.size()) ? b.taken : b.next;
    if (next == FlowBlock::kNone) break;
    block = next;
  }
  return trace;
}

std::vector<int32_t> RunSteps(const std::vector<FlowStep>& steps, uint32_t seed, size_t most) {
  std::vector<int32_t> trace;
  uint32_t selector = ~0u;                     // never read before it is set
  // From an opener to its Else or its end, from inside a loop to its end.
  auto skip = [&steps](size_t at, bool loop, bool stopsAtElse) {
    for (uint32_t ifs = 0, loops = 0;; ++at) {
      const FlowStep::Kind kind = steps.at(at).kind;
      if (kind == FlowStep::If || kind == FlowStep::IfNot || kind == FlowStep::IfReached) ++ifs;
      if (kind == FlowStep::Loop) ++loops;
      if (!loop && !ifs && (kind == FlowStep::EndIf || (stopsAtElse && kind == FlowStep::Else))) return at;
      if (loop && !loops && kind == FlowStep::EndLoop) return at;
      if (kind == FlowStep::EndIf && ifs) --ifs;
      if (kind == FlowStep::EndLoop && loops) --loops;
    }
  };
  std::vector<size_t> loops;
  bool condition = false;
  for (size_t i = 0; i < steps.size() && trace.size() < most; ++i) {
    const FlowStep& step = steps[i];
    auto leave = [&] { i = skip(i + 1, true, false), loops.pop_back(); };
    auto again = [&] { i = loops.back(); };
    switch (step.kind) {
      case FlowStep::Code:
        trace.push_back(step.block);
        condition = Condition(seed, step.block, trace.size());
        break;
      case FlowStep::If: if (!condition) i = skip(i + 1, false, true); break;
      case FlowStep::IfNot: if (condition) i = skip(i + 1, false, true); break;
      case FlowStep::Else: i = skip(i + 1, false, false); break;
      case FlowStep::EndIf: break;
      case FlowStep::Loop: loops.push_back(i); break;
      case FlowStep::EndLoop: again(); break;
      case FlowStep::Break: leave(); break;
      case FlowStep::Continue: again(); break;
      case FlowStep::BreakIf: if (condition) leave(); break;
      case FlowStep::BreakIfNot: if (!condition) leave(); break;
      case FlowStep::ContinueIf: if (condition) again(); break;
      case FlowStep::ContinueIfNot: if (!condition) again(); break;
      case FlowStep::SetSelector: selector = step.value; break;
      case FlowStep::IfReached:
        EXPECT_NE(~0u, selector);
        if (selector > step.value) i = skip(i + 1, false, false);
        break;
      case FlowStep::BreakIfBeyond:
        EXPECT_NE(~0u, selector);
        if (selector > step.value) leave();
        break;
    }
  }
  return trace;
}

TEST(StructureFlow, RandomGraphs) {
  uint32_t structured = 0;
  const RandomCases cases(20000);
  for (uint32_t seed : cases) {
    std::mt19937 random(seed);
    const int32_t count = 2 + random() % 12;
    std::vector<FlowBlock> blocks(count);
    for (int32_t i = 0; i < count; ++i) {
      auto target = [&]() -> int32_t {         // mostly forward
        if (random() % 4 || !i) return i + 1 < count ? i + 1 + random() % std::min(4, count - i - 1) : FlowBlock::kNone;
        return random() % (i + 1);
      };
      blocks[i].next = target();
      if (blocks[i].next != FlowBlock::kNone && random() % 3) blocks[i].taken = target();
    }
    std::vector<FlowStep> steps;
    if (!structureFlow(blocks, &steps)) continue;
    ++structured;
    for (uint32_t run = 0; run < 4; ++run)
      ASSERT_EQ(RunBlocks(blocks, run, 200), RunSteps(steps, run, 200)) << seed;
  }
  if (cases.areMany()) { EXPECT_LT(cases.count() / 2, structured); }
}

std::string Shape(const std::vector<FlowBlock>& blocks) {
  constexpr const char* kNames[] = {"", "if ", "ifnot ", "else ", "endif ", "loop ", "endloop ", "break ", "continue ",
                                    "breakif ", "breakifnot ", "continueif ", "continueifnot ", "select ", "reached ", "beyond "};
  std::vector<FlowStep> steps;
  if (!structureFlow(blocks, &steps)) return "none";
  std::string text;
  for (const FlowStep& step : steps) text += step.kind == FlowStep::Code ? std::to_string(step.block) + " " : kNames[step.kind];
  return text;
}

TEST(StructureFlow, Shapes) {
  EXPECT_EQ("0 if 1 else 2 endif 3 ", Shape({{2, 1}, {3}, {3}, {}}));
  EXPECT_EQ("0 ifnot 1 endif 2 ", Shape({{1, 2}, {2}, {}}));
  EXPECT_EQ("0 loop 1 breakifnot endloop 2 ", Shape({{1}, {2, 1}, {}}));                            // counted
  EXPECT_EQ("0 loop 1 breakif 2 endloop 3 ", Shape({{1}, {2, 3}, {1}, {}}));
  EXPECT_EQ("loop 0 endloop ", Shape({{0}}));
  EXPECT_EQ("none", Shape({{2, 1}, {2}, {1}}));                                                     // two entries
}

TEST(StructureFlow, LongPrograms) {
  std::vector<FlowBlock> blocks;               // 100,000 ifs in a row
  for (int32_t i = 0; i < 100000; ++i) blocks.push_back({2 * i + 1, 2 * i + 2}), blocks.push_back({2 * i + 2});
  blocks.push_back({});
  std::vector<FlowStep> steps;
  ASSERT_TRUE(structureFlow(blocks, &steps));
  EXPECT_EQ(400001u, steps.size());
}

}  // namespace
