// Branches of single lanes become masks: random programs, whose lanes part in ifs and loops and leave them at different
// times, must give each lane what it would get alone.
#include "random_cases.h"
#include "sc/compile_il.h"
#include "sc/core/verify.h"
#include "sc/executor.h"
#include "sc/il_translation.h"
#include "sc/own_registers.h"
#include "sc/random_graph.h"
#include "sc/transform/passes.h"

using namespace sc;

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

// Loads that only some lanes may run: the others get zeros where the load writes, and keep the rest of its register.
TEST(LaneMasks, OtherLanesOfALoadGetZeros) {
  const struct { const char* load; uint32_t inside, outside; } cases[] = {
      {"BUFFER_LOAD_DWORD v0, 0, s[8]:16, p0 {offen=1 masked=1}", 0x55667788, 0},
      {"BUFFER_LOAD_SHORT_D16 v0, 0, s[8]:16, v1, p0 {offen=1 masked=1 write=0/2}", 0x11227788, 0x11220000},
      {"BUFFER_LOAD_SHORT_D16_HI v0, 0, s[8]:16, v1, p0 {offen=1 masked=1 write=2/2}", 0x77883344, 0x00003344},
  };
  for (const auto& c : cases) {
    sctest::ComputeShader shader(7);
    shader.Read(std::string("v0 = V_MOV_B32 v[0]\nv1 = V_MOV_B32 0x11223344\n"
                            "p0 = V_CMP_U32 64, v0 {condition=3}\nv2 = ") + c.load +
                "\nv[1] = V_MOV_B32 v2\nv[2] = V_MOV_B32 v1");
    ControlLanesByMasks(&shader.compiler);
    ASSERT_EQ("", VerifyCFG(shader.compiler.cfg, CodeForm::Ssa)) << PrintCFG(shader.compiler.cfg);
    sctest::GiveOwnRegisters(&shader.compiler);
    ASSERT_TRUE(shader.Assemble()) << c.load;
    sctest::Executor run(7, shader.client.code);
    run.memory.Map(0x1000, 64);             // no more than the mask allows
    sctest::Executor::Wave& w = run.waves[0];
    w.scalar[8] = 0x1000, w.scalar[9] = 0, w.scalar[10] = 4096, w.scalar[11] = 0;
    for (uint32_t lane = 0; lane < 64; ++lane) w.vector[0][lane] = 4 * lane;
    for (uint32_t lane = 0; lane < 16; ++lane) run.memory.Word(0x1000 + 4 * lane) = 0x55667788;
    EXPECT_EQ("", run.Run()) << c.load;
    for (uint32_t lane = 0; lane < 64; ++lane) {
      ASSERT_EQ(lane < 16 ? c.inside : c.outside, w.vector[1][lane]) << c.load << " " << lane;
      ASSERT_EQ(0x11223344u, w.vector[2][lane]) << c.load;
    }
  }
}

// An if that all lanes take alike is a compare and a branch. Where they part, EXEC is saved, narrowed and restored.
TEST(LaneMasks, OnlyIfsThatLanesTakeApartChangeThem) {
  const auto codeFor = [](const std::string& condition) {
    const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 4, 8, 0
imul r0.x, vAbsTidFlat.x, l0.y
mov r1.x, l0.z
if_logicalnz )" + condition + R"(
  uav_raw_load_id(0) r1.x, r0.x
endif
uav_raw_store_id(0) mem0.x, r0.x, r1.x
endmain
end
)");
    sctest::IlCompile compile;
    compile.steps.printAfter = "control lanes by masks";
    EXPECT_EQ(0u, compile.Run(4, il.words, 0)) << il.messages << compile.client.printed;
    return compile.client.printed;
  };
  const auto contains = [](const std::string& text, const char* part) { return text.find(part) != text.npos; };
  const std::string alike = codeFor("cb1[0].x"), apart = codeFor("r0.x");
  EXPECT_TRUE(contains(alike, "S_CMP_") && contains(alike, "S_CBRANCH_SCC")) << alike;
  EXPECT_FALSE(contains(alike, "exec'") || contains(alike, "EXECZ")) << alike;
  for (const char* part : {"p1 = S_MOV_B64 exec ", "exec'1 = S_AND_B64 p1, p0", "S_CBRANCH_EXECZ"})
    EXPECT_TRUE(contains(apart, part)) << apart;
  EXPECT_EQ(apart.find("EXECZ"), apart.rfind("EXECZ")) << "there is no else to skip\n" << apart;
  EXPECT_LT(apart.rfind(" = PHI"), apart.rfind("exec'3 = S_MOV_B64 p1")) << apart;
}

TEST(LaneMasks, EachLaneGetsWhatItWouldGetAlone) {
  using sctest::kJudgedAddress, sctest::RandomGraph;
  for (uint32_t seed : RandomCases(400)) {
    auto make = [seed](Compiler* c) { RandomGraph(c, seed, {1 + seed % 8, false}); };
    const sctest::Judged code(1 + seed % 7, make, sctest::StepsWith({}));
    sctest::Outcome together = code.Run();
    ASSERT_EQ("", together.problem) << seed;
    for (uint32_t lane = seed % 9; lane < 64; lane += 9) {
      sctest::Outcome alone = code.Run(uint64_t(1) << lane);
      ASSERT_EQ("", alone.problem) << "seed " << seed << ", lane " << lane;
      for (uint32_t i = 0; i < RandomGraph::kLaneBytes; i += 4) {
        const uint32_t address = kJudgedAddress + lane * RandomGraph::kLaneBytes + i;
        ASSERT_EQ(alone.memory.Word(address), together.memory.Word(address))
            << "seed " << seed << ", lane " << lane << ", byte " << i;
      }
    }
  }
}

}  // namespace
