// Branches of single lanes become masks: random programs, whose lanes part in ifs and loops and leave them at different
// times, must give each lane what it would get alone.
#include "sc/core/verify.h"
#include "sc/executor.h"
#include "sc/own_registers.h"
#include "sc/random_program.h"
#include "sc/transform/passes.h"

using namespace sc;
using sctest::kVariables;
using sctest::Lane;
using sctest::RandomProgram;

namespace {

// A program with `size` additions in front of what its first branch skips.
TEST(LaneMasks, OnlyBranchesThatMayNotReachGetARegisterPair) {
  for (uint32_t size : {4000, 4200}) {
    sctest::ComputeShader shader(4);
    std::string text = "func main b0 b3\n\nb0 in main:\n  S_CBRANCH_EXECZ b2\n  -> b1, b2\nb1 in main:\n";
    for (uint32_t i = 0; i < size; ++i) text += "  v[1] = V_MOV_B32 v[0]\n";
    shader.Read(text + "  -> b2\nb2 in main:\n  S_BRANCH b3\n  -> b3\nb3 in main:\n  S_ENDPGM\n");
    FindFarBranches(&shader.compiler);
    const SCBlock* entry = shader.compiler.cfg->GetMainEntryBlock();
    const SCOperand* pair = entry->GetBranchInst()->GetDst();
    EXPECT_EQ(size == 4200, pair && pair->size == 8);
    EXPECT_FALSE(entry->succs[1]->GetBranchInst()->GetDst());
  }
}

TEST(LaneMasks, EachLaneGetsWhatItWouldGetAlone) {
  for (uint32_t seed = 0; seed < 400; ++seed) {
    const uint32_t family = 1 + seed % 7;
    sctest::ComputeShader shader(family);
    RandomProgram program(&shader.compiler, seed, 1 + seed % 8);
    std::string text = PrintCFG(program.cfg);
    ASSERT_EQ("", VerifyCFG(program.cfg, CodeForm::Ssa)) << text;
    std::vector<Lane> expected;
    for (uint32_t lane = 0; lane < 64; ++lane) expected.emplace_back(program.cfg, lane);

    ControlLanesByMasks(&shader.compiler);
    text += "\n----\n" + PrintCFG(program.cfg);
    ASSERT_EQ("", VerifyCFG(program.cfg, CodeForm::Ssa)) << seed << "\n" << text;
    sctest::GiveOwnRegisters(&shader.compiler);
    ASSERT_TRUE(shader.Assemble()) << text;
    sctest::Executor run(family, shader.client.code);
    for (uint32_t lane = 0; lane < 64; ++lane) run.waves[0].vector[0][lane] = lane;
    ASSERT_EQ("", run.Run()) << seed << "\n" << text;
    for (uint32_t lane = 0; lane < 64; ++lane)
      for (int32_t v = 1; v <= kVariables; ++v)
        ASSERT_EQ(expected[lane].results[v], run.waves[0].vector[v][lane])
            << "seed " << seed << ", lane " << lane << ", variable " << v << "\n" << text;
  }
}

}  // namespace
