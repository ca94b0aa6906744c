// Programs with branches to labels: random ones, on 64 lanes that go different ways, do what a walk along the branches does.
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "random_cases.h"
#include "sc/compile_il.h"
#include "sc/il_translation.h"
#include "tools/gpu_kernel.h"

namespace {

// Leaves the lane's address, 4 * lane + cb1[0].x, in r0, its value in r1 and a step count of 0 in
// r2. Say counts r2 up to l1.x, so that 40 must equal kMostSteps.
const char kHead[] = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 3, 4
dcl_literal l1, 40, 7, 8, 5
imad r0.x___, vAbsTidFlat.x, l0.w, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
mov r2.x___, l0.x
)";
const char kTail[] = "uav_raw_store_id(11) mem0.x___, r0.x, r1.x\nendmain\nend\n";

// kLanes must agree with the thread group in kHead and the array size in RunProgram.
constexpr uint32_t kLanes = 64, kMostSteps = 40;

struct Block {
  uint32_t add, bit;                 // r1 = r1 * 3 + add; then the bit of r1 chooses
  // Block numbers: the first is taken if the bit is 0, the second if it is 1. The number of blocks
  // itself means the end.
  uint32_t ways[2];
};

// Ways lead forward, or back to a block that stands close in front.
std::vector<Block> MakeProgram(std::mt19937& random) {
  const uint32_t count = 2 + random() % 9;
  std::vector<Block> blocks(count);
  for (uint32_t i = 0; i < count; ++i) {
    Block& b = blocks[i];
    b.add = random() % 100;
    b.bit = random() % 4;
    // One way in four goes back by 0 to 2 blocks, but not past the first. With 5 blocks, block 3
    // can go back to 3, 2 or 1, or forward to 4 or to 5, the end. Loops may have no exit of their
    // own, hence the limit on steps.
    for (uint32_t& way : b.ways)
      way = random() % 4 == 0 ? i - random() % std::min(i + 1, 3u) : i + 1 + random() % std::min(count - i, 4u);
  }
  return blocks;
}

std::string Say(const std::vector<Block>& blocks) {
  // Labels count from 1, so block 0 is label 1 and the end is one more than the number of blocks.
  const auto label = [](uint32_t i) { return std::to_string(i + 1) + "\n"; };
  std::string text = kHead;
  for (uint32_t i = 0; i < blocks.size(); ++i) {
    const Block& b = blocks[i];
    // Each block has a literal with its add and the mask of its bit: add 17 and bit 2 in block 0
    // give l10 = 17, 4. The value 3 becomes 3 * 3 + 17 = 26, whose bit 2 is 0, so the first way is
    // taken. The step limit is tested after the new value is made, as in Walk. A second way to the
    // next block needs no branch.
    text += "label " + label(i) + "dcl_literal l" + std::to_string(10 + i) + ", " + std::to_string(b.add) + ", " +
            std::to_string(1 << b.bit) + ", 0, 0\n" + "imad r1.x___, r1.x, l0.z, l" + std::to_string(10 + i) + ".x\n" +
            "iadd r2.x___, r2.x, l0.y\nige r3.x___, r2.x, l1.x\nbranch_logicalnz r3.x, " + label(blocks.size()) +
            "iand r3.x___, r1.x, l" + std::to_string(10 + i) + ".y\nbranch_logicalz r3.x, " + label(b.ways[0]) +
            (b.ways[1] == i + 1 ? "" : "branch " + label(b.ways[1]));
  }
  return text + "label " + label(blocks.size()) + kTail;
}

uint32_t Walk(const std::vector<Block>& blocks, uint32_t value) {
  for (uint32_t i = 0, steps = 0; i < blocks.size();) {
    const Block& b = blocks[i];
    value = 3 * value + b.add;
    // The 40th step still changes the value and then leaves, whatever the bit says. Sums wrap at
    // 32 bits like those of the program.
    i = ++steps >= kMostSteps ? blocks.size() : b.ways[value >> b.bit & 1];
  }
  return value;
}

std::string RunProgram(uint32_t family, const std::string& text, const std::vector<uint32_t>& values) {
  std::vector<Argument> memory = {Argument("u32[64]:0")};
  // Replaces the zeros from the line above; the kernel then writes its results over these values,
  // and they are returned as text.
  memcpy(memory[0].data.get(), values.data(), 4 * kLanes);
  GpuKernel kernel(family, text, "-O0");
  kernel.run(memory, {kLanes, 1, 1}, {kLanes, 1, 1});
  return memory[0].text();
}

}  // namespace

TEST(Branches, BecomeConstructs) {
  uint32_t right = 0, tangled = 0;
  const RandomCases programs(150);
  for (uint32_t seed : programs) {
    std::mt19937 random(seed);
    const std::vector<Block> blocks = MakeProgram(random);
    const std::string text = Say(blocks);
    std::vector<uint32_t> values;
    std::string expected = "u32[]:";
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
      values.push_back(random());
      expected += (lane ? "," : "") + std::to_string(Walk(blocks, values.back()));
    }
    try {
      EXPECT_EQ(expected, RunProgram(1 + seed % 7, text, values)) << text;
      ++right;
    } catch (const std::exception& problem) {
      // One reason for not compiling is accepted, and its text must match exactly.
      EXPECT_EQ(std::string("Can't recognize type of region\n"
                            "the program doesn't compile: internal error 13 in \"expand IL\""), problem.what()) << text;
      ++tangled;
    }
    // Stops at the first failing program, whose text has been printed by then.
    if (HasFailure()) return;
  }
  if (programs.areMany()) { EXPECT_GT(right, 2 * tangled); }     // a loop with two ways in can't be said with ifs and loops
}

// A function may end with the program, but not one with branches.
TEST(Branches, StandInFunctionsWithAnEnd) {
  for (const char* end : {"endfunc\nend\n", "end\n"}) {
    // Index 3 is the f of endfunc, or the line break after end.
    const bool isRight = end[3] == 'f';
    try {
      // Making the kernel already compiles it, so nothing needs to run.
      GpuKernel(7, std::string("il_cs_2_0\ndcl_num_thread_per_group 4\ndcl_raw_uav_id(0)\ncall 1\n"
                               "uav_raw_store_id(0) mem0, r0.x, r0\nendmain\nfunc 1\nbranch_logicalnz r0.x, 7\n"
                               "iadd r0.x, r0.x, r0.y\nlabel 7\nret\n") + end, "-O0");
      EXPECT_TRUE(isRight);
    } catch (const std::exception& problem) {
      EXPECT_FALSE(isRight);
      EXPECT_EQ(std::string("the program doesn't compile: internal error 13 in \"expand IL\""), problem.what());
    }
  }
}

// Debuggers look for places in the program that the client has.
TEST(Branches, KeepThePlacesOfInstructions) {
  const IlTranslation il(std::string(kHead) + "label 1\niadd r1.x___, r1.x, l0.y\niadd r5.x___, r1.x, l0.z\n"
                         "ilt r3.x___, r5.x, l1.x\nbranch_logicalnz r3.x, 1\nimul r6.x___, r5.x, r1.x\n"
                         "uav_raw_store_id(11) mem0.x___, r0.x, r6.x\nendmain\nend\n");
  ASSERT_TRUE(il.good) << il.messages;
  sctest::IlCompile compile;
  compile.description[0].stageFlags |= SCStageFlagDebugInfo;
  ASSERT_EQ(0u, compile.Run(7, il.words, 0)) << compile.step;
  std::set<int32_t> found;
  for (const sc::DbgMap::Place& place : compile.steps.registers) {
    const int32_t reg = place.input.reg;
    if (reg > 6) continue;                                     // not the client's
    // The location counts bytes behind the two front words, and one more word skips the opcode:
    // location 40 is word 10, its opcode stands at 12 and its destination at 13. Checked before
    // the read below.
    ASSERT_LT(place.input.location / 4 + 3u, il.words.size());
    // What the instruction there writes; two words stand in front of all.
    EXPECT_EQ(reg, int32_t(il.words[place.input.location / 4 + 3] & 0xFFFF));
    found.insert(reg);
  }
  // Without this, an empty map would pass.
  EXPECT_TRUE(found.count(5) && found.count(6));
}
