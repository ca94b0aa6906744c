// Values get registers: the allocator's code does what the same code does when each value has a register of its own.
#include "sc/compute_shader.h"
#include "sc/executor.h"
#include "sc/own_registers.h"
#include "sc/random_program.h"
#include "sc/regalloc/allocator.h"
#include "sc/transform/passes.h"

using namespace sc;
using sctest::ComputeShader;
using sctest::Executor;

namespace {

// Phis that exchange two values, parts and wholes, a scalar loop.
const char* const kFibonacci = R"(func main b0 b3
loop r1 b1 b3 latch b2 in main

b0 in main:
  v[0] = INPUT_REGISTER
  s0 = S_MOV_B32 10
  -> b1
b1 in r1 from b0, b2:
  s1 = PHI s0, s2
  v1 = PHI 0, v2
  v2 = PHI v[0], v3
  S_CMP_U32 s1, 0 {condition=1}
  S_CBRANCH_SCC1 b3
  -> b3, b2
b2 in r1 from b1:
  v4:8 = MERGE v1, v2
  v3 = V_ADD_CO_U32 v4[0:4], v4[4:4]
  s2 = S_SUB_U32 s1, 1
  S_BRANCH b1
  -> b1
b3 in main from b1:
  v[1] = V_MOV_B32 v1
  v[2] = V_MOV_B32 v2
  S_ENDPGM
)";

TEST(Registers, CodeRunsBeforeAllocationAndAfterIt) {
  for (uint32_t i = 0; i < 14; ++i) {
    const uint32_t family = i % 7 + 1;
    ComputeShader shader(family);
    ASSERT_TRUE(shader.Read(kFibonacci));
    if (i < 7) sctest::GiveOwnRegisters(&shader.compiler);
    else AllocateRegisters(&shader.compiler);
    ASSERT_TRUE(shader.Assemble()) << family << PrintCFG(shader.compiler.cfg);
    Executor run(family, shader.client.code);
    for (uint32_t i = 0; i < 64; ++i) run.waves[0].vector[0][i] = i;
    EXPECT_EQ("", run.Run()) << family;
    for (uint32_t i = 0; i < 64; ++i) {
      ASSERT_EQ(55 * i, run.waves[0].vector[1][i]) << family;
      ASSERT_EQ(89 * i, run.waves[0].vector[2][i]) << family;
    }
  }
}

TEST(Registers, RandomProgramsGiveTheSameAsBefore) {
  for (uint32_t seed = 0; seed < 400; ++seed) {
    const uint32_t family = 1 + seed % 7;
    ComputeShader shader(family);
    sctest::RandomProgram program(&shader.compiler, seed, 1 + seed % 8, true);
    std::vector<sctest::Lane> expected;
    for (uint32_t lane = 0; lane < 64; ++lane) expected.emplace_back(program.cfg, lane);
    LegalizeOperands(&shader.compiler);
    ControlLanesByMasks(&shader.compiler);
    std::string text = PrintCFG(program.cfg);
    AllocateRegisters(&shader.compiler);
    text += "\n----\n" + PrintCFG(program.cfg);
    ASSERT_TRUE(shader.Assemble()) << text;
    Executor run(family, shader.client.code);
    for (uint32_t lane = 0; lane < 64; ++lane) run.waves[0].vector[0][lane] = lane;
    ASSERT_EQ("", run.Run()) << seed << "\n" << text;
    for (uint32_t lane = 0; lane < 64; ++lane)
      for (int32_t v = 1; v <= sctest::kVariables; ++v)
        ASSERT_EQ(expected[lane].results[v], run.waves[0].vector[v][lane])
            << "seed " << seed << ", lane " << lane << ", variable " << v << "\n"
            << text;
  }
}

}  // namespace
