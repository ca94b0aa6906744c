// Values get registers: the allocator's code does what the same code does when each value has a register of its own.
#include "random_cases.h"
#include "sc/compute_shader.h"
#include "sc/core/pipeline.h"
#include "sc/core/retry.h"
#include "sc/core/switch_list.h"
#include "sc/executor.h"
#include "sc/families.h"
#include "sc/judge.h"
#include "sc/own_registers.h"
#include "sc/random_graph.h"
#include "sc/regalloc/allocator.h"
#include "sc/target/hw_tables.h"
#include "sc/transform/passes.h"
#include "sc/value_checker.h"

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

// The loop body runs ten times, and each pass turns the pair (v1, v2) into (v2, v1 + v2), starting
// from 0 and the lane's input. So after ten passes the outputs are 55 and 89 times that input. The
// first seven rounds give each value its own register, the other seven use the allocator, and both
// must print the same numbers.
TEST(Registers, CodeRunsBeforeAllocationAndAfterIt) {
  for (uint32_t i = 0; i < 14; ++i) {
    // Families 1 to 7 in turn, twice: round 7 is family 1 again, this time with the allocator.
    const uint32_t family = i % 7 + 1;
    ComputeShader shader(family);
    ASSERT_TRUE(shader.Read(kFibonacci));
    if (i < 7) sctest::GiveOwnRegisters(&shader.compiler);
    else AllocateRegisters(&shader.compiler);
    ASSERT_TRUE(shader.Assemble()) << family << PrintCFG(shader.compiler.cfg);
    Executor run(family, shader.client.code);
    // Each lane starts with its own number, so that a mix-up of lanes shows too: lane 3 must end
    // with 165 and 267. This `i` hides the one of the outer loop, which isn't needed any more.
    for (uint32_t i = 0; i < 64; ++i) run.waves[0].vector[0][i] = i;
    EXPECT_EQ("", run.Run()) << family;
    for (uint32_t i = 0; i < 64; ++i) {
      ASSERT_EQ(55 * i, run.waves[0].vector[1][i]) << family;
      ASSERT_EQ(89 * i, run.waves[0].vector[2][i]) << family;
    }
  }
}

// Every fourth program also gets no more registers than it needs: then none is free where values change places.
TEST(Registers, RandomProgramsFindTheirValues) {
  // The pipeline is copied step by step so that the checker can stand right behind the allocation,
  // under the same gate. Steps may have no name, hence the test before `strcmp`. The assertion
  // inside the lambda leaves only the lambda, so the compile itself goes on after a failed check.
  sctest::Steps steps;
  for (const PipelineStep& step : sctest::StepsWith({})) {
    steps.push_back(step);
    if (step.name && !strcmp(step.name, "allocate registers"))
      steps.push_back({"check values", step.gate, false,
                       [](Compiler* c) { ASSERT_EQ("", sctest::ValueChecker(c->cfg).Run()) << PrintCFG(c->cfg); }});
  }
  uint32_t restarts = 0;
  const RandomCases cases(400);
  for (uint32_t seed : cases) {
    uint32_t vectors = 0, scalars = 0;  // that are needed; 0: all are there
    // Everything is captured by reference: the first compile finds both numbers at 0 and leaves
    // the budgets alone, the second one finds what the first one used.
    auto make = [&](Compiler* c) {
      sctest::RandomGraph(c, seed, {1 + seed % 8});
      // The budget is asked for again after each step down. Scalars go down by one until the
      // budget is what was needed; vectors go down by four while at least as many as needed
      // remain. If 10 were needed and the budget follows the description, it stops at 12.
      const SCTargetInfo* target = c->targetInfo;
      while (scalars && target->GetSgprBudget() > scalars) --c->description()->numSGPRsAvailable;
      while (scalars && target->GetVgprBudget() >= vectors + 4) c->description()->numVGPRsAvailable -= 4;
    };
    const sctest::Judged code(1 + seed % 7, make, steps);
    const sctest::Outcome outcome = code.Run();
    ASSERT_EQ("", outcome.problem) << seed;
    if (seed % 4) continue;
    // This assignment must stand between the two compiles, because it is what makes `make` tighten
    // the budgets when `again` is constructed.
    vectors = code.shader.compiler.shaderInfo->numVgprs, scalars = code.shader.compiler.shaderInfo->numSgprs;
    // The same seed gives the same program, so whatever differs from `outcome` comes from the
    // smaller number of registers. The compile is over when the constructor returns, which is why
    // the retry state can be asked before anything runs.
    const sctest::Judged again(1 + seed % 7, make, steps);
    // Now and then a wide value finds no gap, and the compile would start again with private memory.
    if (again.shader.compiler.retry->Has(CompileRetryState::ScratchPrepared)) ++restarts;
    else ASSERT_EQ("", again.Run().DifferenceTo(outcome)) << seed;
  }
  // With 400 cases up to 14 may restart. Without this bound the test could pass although hardly
  // any tight program was compared.
  EXPECT_LE(restarts, 4 + cases.count() / 40);   // usually one in a hundred cases
}

// Wide scalars that wait for their readers are loaded again in place of being saved in lanes.
TEST(Registers, RandomProgramsLoadScalarsAgain) {
  constexpr uint32_t kDescriptorAt = 240;  // no lane stores there
  size_t savesAgain = 0, saves = 0;
  const RandomCases cases(180);
  for (uint32_t seed : cases) {
    sctest::Outcome outcomes[2];
    // Both levels compile the same program from the same seed; the outcomes are kept under `level
    // / 2`, that is 0 and 1.
    for (const uint32_t level : {0, 2}) {
      auto make = [&](Compiler* c) {
        sctest::RandomGraph(c, seed, {1 + seed % 8, true, 10 + seed % 40});
        SCOperand* descriptor = nullptr;  // that memory holds: it serves one load, or several
        // New loads go in front of the current one, so this walk never meets them. Since it stays
        // in one block and goes forward, a descriptor that was loaded earlier is there for all
        // loads that follow.
        for (SCInst* load = c->cfg->GetMainEntryBlock()->GetFirstInst(); load; load = load->GetNextInst()) {
          // Only loads of four dwords or more are changed, and of these about a third keep their
          // own descriptor. The opcode is tested first, as only then is the destination looked at.
          if (load->opcode != op::S_BUFFER_LOAD_DWORD || load->GetDst()->size < 16 || (load->id + seed) % 3 == 0)
            continue;
          // A load with an odd number gets a fresh descriptor; one with an even number reads the
          // last one again, which therefore stays alive across everything in between.
          if (!descriptor || load->id % 2) {
            // The descriptor is fetched through the buffer that the load would have used itself,
            // so this has to come before that source is replaced.
            SCInst* first = Build(c, op::S_BUFFER_LOAD_DWORD, ScalarTemp(4), load->GetSrc(0), kDescriptorAt, 0);
            load->block->InsertBefore(load, first);
            descriptor = first->GetDst();
          }
          load->ReplaceSrcOperand(0, descriptor);
        }
        while (c->targetInfo->GetSgprBudget() > 40 + seed % 40) --c->description()->numSGPRsAvailable;
      };
      sctest::Judged code(1 + seed % 7, make, sctest::StepsWith({}), level);
      // What lies in memory describes the judged memory itself: a load through the fetched
      // descriptor reads from the same place as one through the original.
      const uint32_t descriptor[] = {sctest::kJudgedAddress, 0, sctest::kJudgedBytes,
                                     SCTargetInfo::GetRawBufferFormatWord(true)};
      // The subtraction is unsigned, so one comparison checks both ends: for 239 it wraps to a
      // huge number, for 244 it gives 4 and thus word 1 of the descriptor. All other offsets get a
      // value that depends on the offset alone, the same at both levels.
      code.fill = [&](uint32_t i) {
        return i - kDescriptorAt < 16 ? descriptor[(i - kDescriptorAt) / 4] : i * 0x9E3779B1;
      };
      outcomes[level / 2] = code.Run();
      ASSERT_EQ("", outcomes[level / 2].problem) << seed;
      const std::string text = PrintCFG(code.shader.compiler.cfg);
      // The printed code is searched for lane writes; `++at` moves past the start of the last hit,
      // otherwise the search would find it forever.
      for (size_t at = 0; (at = text.find("V_WRITELANE", at)) != text.npos; ++at) ++(level ? savesAgain : saves);
    }

    ASSERT_EQ("", outcomes[1].DifferenceTo(outcomes[0])) << seed;
  }
  // Sums over few programs say little, so the comparison waits for a large run. At level 2 fewer
  // than a quarter of the lane writes may be left.
  if (cases.areMany()) { EXPECT_GT(saves, 4 * savesAgain); }
}

// The client can ask for the solver, and a switch has parts of wide values read where they were made.
TEST(Registers, OtherWaysToGiveThemDoTheSame) {
  const sctest::Steps steps = sctest::StepsWith({});
  const RandomCases cases(200);
  uint32_t others = 0;
  for (const char* name : {"SCOption_PBQP_REGISTER_ALLOCATION", "ScanCompositions"}) {
    // A fresh set for each name, so the two ways are tried one at a time. A name that isn't known
    // fails here and can't pass for a way that changes nothing.
    sctest::NamedSwitches named;
    ASSERT_TRUE(named.TurnOn(name));
    for (uint32_t seed : cases) {
      auto make = [seed](Compiler* c) { sctest::RandomGraph(c, seed, {1 + seed % 8}); };
      const sctest::Judged plain(1 + seed % 7, make, steps), code(1 + seed % 7, make, steps, 2, named);
      ASSERT_EQ("", code.Run().DifferenceTo(plain.Run())) << name << " " << seed;
      // Equal outcomes prove nothing if the switch has no effect, so programs whose machine code
      // differs are counted.
      others += code.shader.client.code != plain.shader.client.code;
    }
  }
  // The count runs over both names: with 200 cases at least 50 of the 400 pairs must have
  // different code.
  EXPECT_LE(cases.count() / 4, others);
}

// … or say what counts most: few registers, or few moves.
TEST(Registers, ClientsSayWhatCountsMost) {
  // These go straight into the description and also index the arrays below, which have four places
  // so that 3 fits. Place 1 stays 0.
  enum { Usual, FewRegisters = 2, FewMoves = 3 };
  size_t registers[4] = {}, moves[4] = {};
  const RandomCases cases(200);
  for (uint32_t seed : cases) {
    sctest::Outcome usual;
    for (uint32_t strategy : {Usual, FewRegisters, FewMoves}) {
      auto make = [&](Compiler* c) {
        sctest::RandomGraph(c, seed, {1 + seed % 8});
        c->description()->regAllocStrategy = strategy;
      };
      const sctest::Judged code(1 + seed % 7, make, sctest::StepsWith({}), 2);
      const sctest::Outcome outcome = code.Run();
      ASSERT_EQ("", outcome.problem) << seed;
      // `Usual` is 0 and comes first in the list, so the outcome to compare with is there before
      // the other two strategies need it.
      if (!strategy) usual = outcome;
      ASSERT_EQ("", outcome.DifferenceTo(usual)) << seed << " " << strategy;
      const SCShaderInfo* info = code.shader.compiler.shaderInfo;
      // Vector and scalar registers are added up over all seeds, because a strategy may lose on
      // one program and still win on the whole.
      registers[strategy] += info->numVgprs + info->numSgprs;
      const std::string text = PrintCFG(code.shader.compiler.cfg);
      // Without the first letter the pattern finds scalar and vector moves alike.
      for (size_t at = 0; (at = text.find("_MOV_B32", at)) != text.npos; ++at) ++moves[strategy];
    }
  }
  // Every outcome has been compared by now; only the sums need many programs to mean something.
  if (!cases.areMany()) return;
  EXPECT_LT(registers[FewRegisters], registers[Usual]);
  EXPECT_LT(moves[FewMoves], moves[Usual]);
}

// … or how many registers they would like to see, if that goes.
TEST(Registers, ClientsWantFewerRegisters) {
  uint32_t fewer = 0;
  const RandomCases cases(100);
  for (uint32_t seed : cases) {
    // Captured by reference: 0 while the usual program is compiled, then one register fewer than
    // that program took.
    uint32_t wanted = 0;
    auto make = [&](Compiler* c) {
      sctest::RandomGraph(c, seed, {1 + seed % 8});
      c->description()->scheduleVgprLimit = wanted;
    };
    const sctest::Judged usual(1 + seed % 7, make, sctest::StepsWith({}), 2);
    // Has to stand between the two constructors, since each of them calls `make`. If the usual
    // program takes 12 vector registers, the second one is asked for 11.
    wanted = usual.shader.compiler.shaderInfo->numVgprs - 1;
    const sctest::Judged code(1 + seed % 7, make, sctest::StepsWith({}), 2);
    ASSERT_EQ("", code.Run().DifferenceTo(usual.Run())) << seed;
    // The limit is a wish. A program that misses it must still do the same, but doesn't count
    // here.
    fewer += code.shader.compiler.shaderInfo->numVgprs <= wanted;
  }
  // Of 100 programs at least 20 must get by with one register fewer.
  EXPECT_LE(cases.count() / 5, fewer);
}

// Behind one that is taken, the first scalar register where a value of so many dwords may begin.
TEST(Registers, WideScalarsBeginWhereTheyMay) {
  // Register 0 is taken by s0, which is read after the merge and so can't be given away. Two
  // dwords then begin at 2, four and more at 4, while three dwords may begin at 1 like a single
  // one.
  for (const auto& [dwords, first] : {std::pair(1, 1), {2, 2}, {3, 1}, {4, 4}, {8, 4}, {16, 4}}) {
    ComputeShader shader(4);
    // For three dwords the text becomes `s1:12 = MERGE 0, 1, 2`: the size behind the colon is in
    // bytes.
    std::string parts = "0";
    for (int i = 1; i < dwords; ++i) parts += ", " + std::to_string(i);
    ASSERT_TRUE(shader.Read("s0 = S_MOV_B32 9\ns1:" + std::to_string(4 * dwords) + " = MERGE " + parts +
                            "\nv[1] = V_MOV_B32 s0\nv[2] = V_MOV_B32 s1[0:4]\nS_ENDPGM"));
    // The operand is looked up before the allocation, while the merge is still the second
    // instruction, and asked for its register afterwards.
    const SCOperand* value = shader.compiler.cfg->GetMainEntryBlock()->GetFirstInst()->GetNextInst()->GetDst();
    AllocateRegisters(&shader.compiler);
    EXPECT_EQ(first, value->reg) << dwords;
  }
}

// A shorter encoding wants the result where a source was: scalars with a constant of 16 bits, and sums of products.
// Register 0 is free, too. Some chips interpolate in two steps, and write the first one's result before they have read
// all.
TEST(Registers, ResultsAndSourcesShareWhatTheyShould) {
  // The input fills registers 0 and 1 and isn't read again, so the result may take either. Where 1
  // is expected, the result has to land on the source at byte 4; 0 is simply the lowest free one.
  // 1000 and -1000 fit into 16 bits, 0x12345 doesn't, and so it gains nothing from sharing.
  const struct {
    const char* code;
    int32_t reg;
    uint32_t stageFlags;
  } cases[] = {{"s1 = S_ADD_I32 s[0][4:4], 1000", 1},
               {"s1 = S_MUL_I32 s[0][4:4], -1000", 1},
               {"s1 = S_ADD_I32 s[0][4:4], 5", 0},
               {"s1 = S_ADD_I32 s[0][4:4], 0x12345", 0},
               {"s1 = S_CMPSEL_U32_B32 s[0][4:4], 3, 1000, s[0][4:4] {condition=1}", 1},
               {"v1 = V_MAD_F32 v[0][0:4], v[0][0:4], v[0][4:4]", 1},
               {"v1 = V_INTERP_P1_F32 %41.5, v[0][0:4]", 0},
               {"v1 = V_INTERP_P1_F32 %41.5, v[0][0:4]", 1, SCStageFlagHalvesFromCorner}};
  for (const auto& [code, reg, flags] : cases) {
    ComputeShader shader(4);
    shader.description[0].stageFlags = flags;
    // The first letter of the code is `s` or `v`. It names the input and the value that is read at
    // the end, so one template serves both kinds of registers.
    const std::string kind(code, 1);
    ASSERT_TRUE(shader.Read(kind + "[0]:8 = INPUT_REGISTER\n" + code + "\nv[9] = V_MOV_B32 " + kind + "1\nS_ENDPGM"));
    const SCOperand* value = shader.compiler.cfg->GetMainEntryBlock()->GetFirstInst()->GetNextInst()->GetDst();
    AllocateRegisters(&shader.compiler);
    EXPECT_EQ(reg, value->reg) << code;
  }
}

// Where a register chooses the resource, or the client wants it for all that are written, the chip skips loads whose
// descriptor isn't one of their kind: they give zero.
TEST(Registers, SkippedLoadsGiveZero) {
  for (uint32_t i = 0; i < 28; ++i) {
    const uint32_t family = i % 7 + 1;
    // 28 rounds are 7 families times both values of each flag. Round 23, for example, is family 3
    // with a descriptor of the wrong kind and a resource that a register chooses.
    const bool skips = i / 7 % 2, isChosen = i / 14;
    ComputeShader shader(family);
    if (!isChosen) shader.compiler.switches.SetSwitch(Switch::ResourceTypeCheck);
    ASSERT_TRUE(shader.Read(R"(s[0]:16 = INPUT_REGISTER
v[0] = INPUT_REGISTER
%21.0 = INPUT_VALUE
v1 = BUFFER_LOAD_DWORD v[0], 0, s[0], %21.0 {offen=1}
v[1] = V_MOV_B32 v1
S_ENDPGM)"));
    // The flag is put on the load by hand, after reading and before allocation, in the rounds
    // where the switch of the client stays off.
    for (SCInst* inst : shader.compiler.cfg->GetMainEntryBlock()->insts)
      if (inst->IsLoad() && isChosen) inst->flags |= SCFlagMaySkip;
    AllocateRegisters(&shader.compiler);
    ASSERT_TRUE(shader.Assemble()) << PrintCFG(shader.compiler.cfg);
    Executor run(family, shader.client.code);
    run.memory.Map(0x10000, 256);
    run.memory.Word(0x10004) = 7;
    // The two descriptors differ only in the topmost bit of the last word. All lanes read offset
    // 4, where 7 stands, so the result is 7 if the load happens and 0 if it is skipped.
    const uint32_t resource[] = {0x10000, 0, 256, SCTargetInfo::GetRawBufferFormatWord(true) | uint32_t(skips) << 31};
    std::copy(resource, resource + 4, run.waves[0].scalar);
    for (uint32_t& lane : run.waves[0].vector[0]) lane = 4;
    ASSERT_EQ("", run.Run()) << PrintCFG(shader.compiler.cfg);
    EXPECT_EQ(skips ? 0u : 7u, run.waves[0].vector[1][5]) << family << PrintCFG(shader.compiler.cfg);
  }
}

// Some chips touch four registers from the data on, whatever its size: none may lie behind those of the program.
TEST(Registers, StoresOfHalvesKeepRegistersBehindThem) {
  for (const bool touches : {false, true}) {
    ComputeShader shader(6);
    // v[0]:40 takes ten registers and is kept alive beyond the store, so just 10 and 11 are left
    // for v1. One register is enough for it, but four from there on would reach past the twelfth.
    shader.description[0].numVGPRsAvailable = 12;
    if (touches) shader.compiler.switches.SetSwitch(Switch::ImageStoreD16Workaround);
    ASSERT_TRUE(shader.Read(R"(v[0]:40 = INPUT_REGISTER
s[0]:32 = INPUT_REGISTER
v1 = V_ADD_U32 v[0][0:4], 7
IMAGE_STORE v[0][0:8], 0, v1, s[0] {channels=1/1/0/0 dimension=2 imageFlags=8}
KEEP_ALIVE v[0]
S_ENDPGM)"));
    // With the switch no place is left for v1. The allocator then gives up with an exception and
    // notes in the retry state that the next attempt needs private memory.
    if (touches) EXPECT_THROW(AllocateRegisters(&shader.compiler), CompileAborted);
    else AllocateRegisters(&shader.compiler);
    EXPECT_EQ(touches, shader.compiler.retry->Has(CompileRetryState::ScratchPrepared));
  }
}

// ---- Copies that form a cycle

// In a loop that runs five times.
TEST(Registers, ValuesChangePlaces) {
  // The phis exchange v1 and v2 on each way back to b1. Five exchanges are an odd number, so the
  // inputs 10 and 11 come out as 11 and 10.
  const std::string vectors = R"(func main b0 b3
loop r1 b1 b3 latch b2 in main

b0 in main:
  v[0]:8 = INPUT_REGISTER
  -> b1
b1 in r1 from b0, b2:
  s1 = PHI 5, s2
  v1 = PHI v[0][0:4], v2
  v2 = PHI v[0][4:4], v1
  S_CMP_U32 s1, 0 {condition=1}
  S_CBRANCH_SCC1 b3
  -> b3, b2
b2 in r1 from b1:
  s2 = S_SUB_U32 s1, 1
  S_BRANCH b1
  -> b1
b3 in main from b1:
  v[2] = V_MOV_B32 v1
  v[3] = V_MOV_B32 v2
  S_ENDPGM
)";
  std::string scalars = vectors;  // the condition lives where the values are exchanged
  // Turns the vector text into one that exchanges scalars. The new names are s4 and s5 because s1
  // and s2 already count the passes. Each replacement runs until its pattern is gone, which ends
  // because no new text contains the old one.
  for (const auto& [from, to] : std::vector<std::pair<std::string, std::string>>{{"v[0]:8 = IN", "s[0]:8 = IN"},
                                                                                 {"v1 = PHI v", "s4 = PHI s"},
                                                                                 {"v2 = PHI v", "s5 = PHI s"},
                                                                                 {"v2\n", "s5\n"},
                                                                                 {"v1\n", "s4\n"},
                                                                                 {"V_MOV_B32 v1", "V_MOV_B32 s4"},
                                                                                 {"V_MOV_B32 v2", "V_MOV_B32 s5"}})
    for (size_t at; (at = scalars.find(from)) != std::string::npos;) scalars.replace(at, from.size(), to);

  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const char* hasSpare : {"yes", "no vectors", "wants few"})
      for (const std::string& text : {vectors, scalars}) {
        ComputeShader shader(family);
        // Only the first letter of the word is looked at: `y` changes nothing, `n` leaves four
        // vector registers, `w` asks for few registers.
        if (*hasSpare == 'n') shader.description[0].numVGPRsAvailable = 4;
        if (*hasSpare == 'w') shader.description[0].regAllocStrategy = 2;
        ASSERT_TRUE(shader.Read(text));
        AllocateRegisters(&shader.compiler);
        std::string made;
        // The third block is b2, at whose end the values change places. Its instruction names are
        // collected in order for the comparison below.
        for (SCInst* inst : (*shader.compiler.cfg->blocks.begin())->GetNextBlock()->GetNextBlock()->insts)
          made += std::string(inst->row().name) + " ";
        ASSERT_TRUE(shader.Assemble()) << PrintCFG(shader.compiler.cfg);
        Executor run(family, shader.client.code);
        // Scalar and vector registers get the same inputs, so the same setup serves both texts.
        for (uint32_t i : {0, 1}) {
          run.waves[0].scalar[i] = 10 + i;
          for (uint32_t& lane : run.waves[0].vector[i]) lane = 10 + i;
        }
        ASSERT_EQ("", run.Run()) << PrintCFG(shader.compiler.cfg);
        EXPECT_EQ(11u, run.waves[0].vector[2][5]) << family << PrintCFG(shader.compiler.cfg);
        EXPECT_EQ(10u, run.waves[0].vector[3][5]) << family;
        // An exchange is one swap where the instruction set has it, three moves through a spare
        // register, or three XORs without one: 10 and 11 become 1 and 11, then 1 and 10, then 11
        // and 10. The limit on vector registers doesn't touch scalars, so these are moved unless
        // few registers are wanted.
        const std::string exchange = text == scalars    ? *hasSpare == 'w' ? "S_XOR_B32 S_XOR_B32 S_XOR_B32"
                                                                           : "S_MOV_B32 S_MOV_B32 S_MOV_B32"
                                     : IsaOf(family) == isa::Hestel ? "V_SWAP_B32"
                                     : *hasSpare == 'y' ? "V_MOV_B32 V_MOV_B32 V_MOV_B32"
                                                        : "V_XOR_B32 V_XOR_B32 V_XOR_B32";
        // The whole block is compared, so one needless copy in the loop fails the test as well.
        EXPECT_EQ("S_SUB_U32 " + exchange + " S_BRANCH ", made) << family << " " << hasSpare;
      }
}

// No scalar register is free, and the condition is still to be read. One more vector register may cost a wave then.
TEST(Registers, ScalarsChangePlacesBesideACondition) {
  std::string takesMany;
  // Writes v4 to v83, so that the second variant already uses many vector registers before one
  // more is needed for the exchange.
  for (uint32_t reg = 4; reg < 84; ++reg) takesMany += "v[" + std::to_string(reg) + "] = V_MOV_B32 0\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const std::string& before : {std::string(), takesMany}) {
      ComputeShader shader(family);
      // The merge wants s1 and s0 in exchanged order while the condition still waits for
      // S_CSELECT_B32. Scalar XORs would overwrite that condition, and there is no third scalar
      // register for moves.
      ASSERT_TRUE(shader.Read("s[0]:8 = INPUT_REGISTER\nv[0] = V_MOV_B32 0\n" + before + R"(
s0 = S_ADD_U32 s[0][0:4], 0
s1 = S_ADD_U32 s[0][4:4], 0
S_CMP_U32 s0, 10 {condition=1}
s2:8 = MERGE s1, s0
v[1] = V_MOV_B32 s2[0:4]
v[2] = V_MOV_B32 s2[4:4]
s3 = S_CSELECT_B32 5, 6
v[3] = V_MOV_B32 s3
S_ENDPGM)"));
      SCShaderDescription& description = shader.description[0];
      // Takes away all but two of the budget: from 102, for example, 100 are subtracted. The two
      // inputs fill what is left.
      description.numSGPRsAvailable -= shader.compiler.targetInfo->GetSgprBudget() - 2;
      AllocateRegisters(&shader.compiler);
      // Shows that the exchange went through a lane of a vector register and didn't find some
      // other way.
      EXPECT_NE(std::string::npos, PrintCFG(shader.compiler.cfg).find("V_READLANE"));
      ASSERT_TRUE(shader.Assemble()) << PrintCFG(shader.compiler.cfg);
      Executor run(family, shader.client.code);
      run.waves[0].scalar[0] = 10, run.waves[0].scalar[1] = 11;
      ASSERT_EQ("", run.Run()) << PrintCFG(shader.compiler.cfg);
      EXPECT_EQ(11u, run.waves[0].vector[1][5]) << family << PrintCFG(shader.compiler.cfg);
      EXPECT_EQ(10u, run.waves[0].vector[2][5]) << family;
      // s0 is 10, so the condition holds and 5 is selected; a 6 would mean that the exchange
      // destroyed it.
      EXPECT_EQ(5u, run.waves[0].vector[3][5]) << family;
    }
}

// … and when all vector registers are taken, a value must leave one.
TEST(Registers, ScalarsThatChangePlacesKeepALane) {
  ComputeShader shader(1);
  ASSERT_TRUE(shader.Read(R"(s[0]:8 = INPUT_REGISTER
v[0]:16 = INPUT_REGISTER
s0 = S_ADD_U32 s[0][0:4], 0
s1 = S_ADD_U32 s[0][4:4], 0
S_CMP_U32 s0, 10 {condition=1}
s2:8 = MERGE s1, s0
s3 = S_CSELECT_B32 s2[0:4], s2[4:4]
v1 = V_XOR_B32 s3, v[0][0:4]
v2 = V_XOR_B32 v1, v[0][4:4]
v3 = V_XOR_B32 v2, v[0][8:4]
v[0] = V_XOR_B32 v3, v[0][12:4]
S_ENDPGM)"));
  SCShaderDescription& description = shader.description[0];
  description.numSGPRsAvailable -= shader.compiler.targetInfo->GetSgprBudget() - 2;
  // v[0]:16 fills all four and is read up to the last XOR, so no vector register has a lane to
  // lend.
  description.numVGPRsAvailable = 4;
  EXPECT_THROW(AllocateRegisters(&shader.compiler), CompileAborted);
  EXPECT_TRUE(shader.compiler.retry->Has(CompileRetryState::ScratchPrepared));
}

// ---- Too many values

// `count` values of one dword that are all alive at once, then their sum.
void BuildMany(Compiler* c, bool vector, uint32_t count) {
  c->CreateTargetObjects();
  c->CreateShaderInfo();
  const std::string name = vector ? "v" : "s", one = vector ? "V_MOV_B32 " : "S_MOV_B32 ";
  const std::string add = vector ? " = V_ADD_CO_U32 " : " = S_ADD_U32 ";
  // The registers s8 to s12 are inputs that tell where private memory is. They are declared in
  // every program, whether or not it spills.
  std::string text = "func main b0 b0\n\nb0 in main:\n  s[8]:16 = INPUT_REGISTER\n  s[12] = INPUT_REGISTER\n", error;
  for (uint32_t i = 0; i < count; ++i) text += name + std::to_string(i) + " = " + one + std::to_string(i % 60) + "\n";
  std::string sum = name + "0";
  // Value i is first read by the i-th addition, and all values are made before the first one, so
  // all are alive at once. The sums are numbered from `count + 1` on to stay clear of the values:
  // with 3 values, v4 = v1 + v0 and then v5 = v2 + v4.
  for (uint32_t i = 1; i < count; ++i) {
    const std::string next = name + std::to_string(count + i);
    text += next + add + name + std::to_string(i) + ", " + sum + "\n";
    sum = next;
  }
  text += "v[1] = V_MOV_B32 " + sum + "\nS_ENDPGM\n\nknown scratchResource = s[8]\nknown scratchOffset = s[12]\n";
  ASSERT_TRUE(ReadCFG(c, text, &error)) << error;
}

// Compiles such a program.
struct ManyValues {
  sctest::Client client;
  SCShaderDescription description = {};
  SC_SRCSHADER source = {};
  SCShaderOutputCS output = {};
  uint32_t il[2] = {0, 0x30200};
  // These are static because the build step is a lambda without captures. `attempts` counts how
  // often the pipeline begins, including the restart after values didn't fit.
  static uint32_t attempts, count;
  static bool vector;

  // `source` points at members of this very object, so an object must stay where it was
  // constructed.
  ManyValues() {
    description.waveSize = 64, description.numVGPRsAvailable = 256, description.numSGPRsAvailable = 104;
    source.description = &description, source.il = il, source.ilSize = sizeof il;
  }
  uint32_t Compile(Compiler& compiler, bool vectors, uint32_t values) {
    static const PipelineStep steps[] = {
        {"build", [](Compiler*) { return true; }, true, [](Compiler* c) { ++attempts, BuildMany(c, vector, count); }},
        *FindStep("allocate registers"),
        *FindStep("assemble"),
        {}};
    // Set before the compile, as the build step reads them, and again for each program, so that
    // attempts don't add up.
    attempts = 0, vector = vectors, count = values;
    compiler.pipeline = steps;
    return compiler.Compile(&output, &source);
  }
};
uint32_t ManyValues::attempts, ManyValues::count;
bool ManyValues::vector;

TEST(Registers, ValuesWithoutRegistersGoToMemory) {
  constexpr uint32_t kPrivate = 0x10000;
  ManyValues program;
  // One compiler serves all cases in turn. The last case therefore also shows that it still works
  // after two compiles that failed.
  Compiler compiler(program.client.Info(), 4);
  compiler.CreateChip();
  // 256 vector registers hold 250 values but not 300, which takes a second attempt. Scalars that
  // don't fit need no restart. With 4 or no vector registers even the second attempt fails, and
  // the error is reported.
  const struct {
    bool vector;
    uint32_t count, available, attempts, error;
  } cases[] = {
      {true, 250, 256, 1, 0},
      {true, 300, 256, 2, 0},
      {true, 300, 16, 2, 0},
      {true, 2000, 256, 2, 0},
      {false, 90, 104, 1, 0},
      {false, 120, 104, 1, 0},
      {false, 200, 104, 1, 0},
      {true, 300, 4, 2, SCFatalRegisters},
      {true, 300, 0, 2, SCFatalRegisters},
      {false, 120, 104, 1, 0},
  };
  for (const auto& c : cases) {
    if (c.vector) program.description.numVGPRsAvailable = c.available;
    EXPECT_EQ(c.error, program.Compile(compiler, c.vector, c.count)) << program.client.printed;
    // Put back at once, so that the scalar cases behind this one have all vector registers.
    program.description.numVGPRsAvailable = 256;
    EXPECT_EQ(c.attempts, program.attempts);
    if (c.error) continue;
    Executor run(4, program.client.code);
    run.privateMemory = kPrivate;
    // One dword for each of 64 lanes and 2000 values, the most that a case has: 512000 bytes.
    run.memory.Map(kPrivate, 4 * 64 * 2000);
    const uint32_t resource[] = {kPrivate, 0, ~0u, 0, 0};
    // Four words of resource go to s8 to s11 and the offset, 0, to s12, where the program expects
    // them.
    std::copy(resource, resource + 5, run.waves[0].scalar + 8);
    ASSERT_EQ("", run.Run()) << c.count;
    uint32_t sum = 0;
    // For 250 values these are four full rounds of 1770 and the numbers 0 to 9, together 7125.
    for (uint32_t i = 0; i < c.count; ++i) sum += i % 60;
    EXPECT_EQ(sum, run.waves[0].vector[1][33]) << c.count;
  }
}

// Also while values are spilled, scalar and vector ones.
TEST(Registers, MemoryRunsOutAnywhere) {
  // Vectors that fit, vectors that need private memory and a second attempt, and scalars that
  // outnumber their registers.
  const std::pair<bool, uint32_t> programs[] = {{true, 200}, {true, 300}, {false, 200}};
  for (const auto& [vectors, count] : programs)
    for (int failAt = 0, left = -1; left < 0; failAt += 3) {
      ManyValues program;
      {
        // The compiler lives in a block of its own, so its memory has been returned before `live`
        // is checked.
        Compiler compiler(program.client.Info(), 4);
        compiler.CreateChip();
        // Set after the chip is created, so only allocations of the compile itself can fail.
        program.client.failAt = failAt;
        const uint32_t error = program.Compile(compiler, vectors, count);
        // Below zero means that an allocation did fail; then the error must be the one for memory.
        // Otherwise the compile got through, and the loop ends after this round.
        left = program.client.failAt;  // what hasn't failed yet
        EXPECT_EQ(left < 0 ? uint32_t(SCFatalMemory) : 0u, error);
      }
      EXPECT_EQ(0, program.client.live);
    }
}

}  // namespace
