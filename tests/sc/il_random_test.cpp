// Random IL programs, run in the old IR after each of its steps, and as machine code.
#include "random_cases.h"
#include "sc/core/switch_list.h"
#include "sc/judge.h"
#include "sc/old_ir.h"
#include "sc/core/inst_classes.h"
#include "sc/core/pipeline.h"
#include "sc/old_ir_runner.h"
#include "sc/oldir/text.h"
#include "sc/oldir/verify.h"
#include "sc/random_il.h"
#include "sc/compile_il.h"
#include "sc/core/text.h"
#include "sc/il/layout.h"
#include "sc/il_translation.h"
#include "sc/mixed_order.h"
#include "sc/uniform_reads.h"
#include "tools/gpu_kernel.h"

#include <unistd.h>

#include <map>
#include <set>
#include <sstream>

using namespace sc;

namespace {

std::vector<uint32_t> RunOldIr(IRCFG* cfg, std::string* error) {
  sctest::OldIrRunner runner(cfg);
  runner.memory.resize(4 * random_il::kResult);
  runner.lds.resize(4 * random_il::kWords);
  const uint32_t* v = random_il::kValues;
  runner.buffers[1] = {{{0, 0, 0, 0}}, {{v[0], v[1], v[2], v[3]}}};
  *error = runner.Run();
  std::vector<uint32_t> words(random_il::kResult);
  memcpy(words.data(), runner.memory.data(), runner.memory.size());
  return words;
}

}  // namespace

// Every second program takes its registers' first values from a buffer: of the others, simplification can compute a lot.
TEST(IlPrograms, Random) {
  for (uint32_t seed : RandomCases(400)) {
    random_il::Program program(seed);
    bool ends;
    const std::vector<uint32_t> expected = program.Compute(&ends);
    if (!ends) continue;
    const std::string text = program.Text(seed % 2);
    for (uint32_t variant = 0; variant < 4; ++variant) {
      const uint32_t level = variant & 2;
      const bool keepsCalls = variant & 1;
      const std::string name = "seed " + std::to_string(seed) + " level " + std::to_string(level) + (keepsCalls ? " calls" : "");
      sctest::OldIr ir(1 + seed % 7);
      ir.SetLevel(level);
      if (keepsCalls) ir.compiler.switches.ClearSwitch(Switch::InlineCalls);
      else ir.compiler.switches.SetSwitch(Switch::InlineCalls);
      if (keepsCalls) ir.compiler.switches.SetSwitch(Switch::SelectiveInline);
      ir.Expand(text);
      for (const PipelineStep& step : ir.Steps()) {
        step.run(&ir.compiler);
        std::string error;
        ASSERT_EQ("", VerifyOldIr(ir.cfg)) << name << " " << step.name;
        ASSERT_EQ(expected, RunOldIr(ir.cfg, &error)) << name << " " << step.name << " " << error << "\n"
                                                      << text << PrintOldIr(ir.cfg);
      }
    }
  }
}

namespace {

struct Case {
  std::string text;
  uint32_t workItems;
  std::vector<uint32_t> expected;                      // in the buffer
  bool leavesUnwritten;
};

// Compiled for a GPU and run by one group or two: nothing, or what is wrong first.
std::string ProblemOnGpu(uint32_t family, const Case& program, const std::string& options, const sctest::Steps& steps,
                         const sctest::NamedSwitches& route = {}, uint32_t spillDwords = 0) {
  const auto& [text, workItems, expected, leavesUnwritten] = program;
  std::vector<Argument> arguments = {Argument("u32[" + std::to_string(expected.size()) + "]:0"),
                                     Argument("u32x4:16,5,2654435769,64")};
  try {
    GpuKernel kernel(family, text, options, route, steps.data(), spillDwords);
    kernel.layout.readsUnwritten = leavesUnwritten;
    kernel.run(arguments, {workItems, 1, 1}, {(workItems + 1) / 2, 1, 1});
  } catch (const std::exception& problem) {
    return problem.what();
  }
  const uint32_t* words = reinterpret_cast<const uint32_t*>(arguments[0].data.get());
  const size_t i = std::mismatch(expected.begin(), expected.end(), words).first - expected.begin();
  if (i == expected.size()) return "";
  const size_t stride = expected.size() / workItems;
  return "work-item " + std::to_string(i / stride) + ", word " + std::to_string(i % stride) + " is " +
         std::to_string(words[i]) + ", not " + std::to_string(expected[i]);
}

// Fails with the name of the step that is to blame.
void ExpectOnGpu(uint32_t seed, const Case& program, const std::string& options, uint32_t spillDwords = 0) {
  sctest::NamedSwitches route;
  sctest::ChooseRoute(route, seed);
  if (seed % 5 == 1) route.switches.Set(Switch::SolverAllocation);  // registers are given out in other ways
  if (seed % 5 == 3) route.switches.Set(Switch::ScanCompositions);
  if (seed % 4 == 2) route.switches.Set(Switch::EmbedConstantArrays);
  auto problemWith = [&](const sctest::Steps& steps) {
    return ProblemOnGpu(1 + seed % 7, program, options, steps, route, spillDwords);
  };
  const std::string problem = problemWith(sctest::StepsWithout({}));
  if (problem.empty()) return;
  ADD_FAILURE() << "seed " << seed << " " << options << ": " << problem << "\nbroken by "
                << sctest::FindBreakingStep([&](const sctest::Steps& steps) { return problemWith(steps).empty(); });
}

}  // namespace

TEST(IlPrograms, RandomOnGpus) {
  constexpr uint32_t kFirstBuffer = 0x1000;
  for (uint32_t seed : RandomCases(70)) {
    const bool leavesUnwritten = seed / 2 % 4 == 1;
    random_il::Program program(seed, random_il::kRegisters, false, true, false, leavesUnwritten);
    bool ends;
    const std::vector<uint32_t> expected = program.Compute(&ends);
    if (!ends) continue;
    for (const char* level : {"-O0", "-O2", "-O2 -limit-vector-registers=24 -limit-scalar-registers=48",
                              "-O0 -fsc-keep-calls", "-O2 -fsc-keep-calls",
                              "-O2 -fsc-keep-calls -limit-vector-registers=24 -limit-scalar-registers=48",
                              "-O2 -sc-xnack-iommu", "-O2 -sc-xnack-iommu -limit-vector-registers=24"})
      ExpectOnGpu(seed, {program.Text(seed / 7 % 2, kFirstBuffer), 1, expected, leavesUnwritten}, level);
  }
}

namespace {

// A program for two groups of up to four waves, the last not always full. Lanes part in ifs, loops and switches, and return
// at different times; in every second program they ask each other. Many have more values than registers.
struct ManyLanes : Case {
  const bool asksLanes;
  bool ends = true;

  explicit ManyLanes(uint32_t seed) : asksLanes(seed / 5 % 2) {
    constexpr uint32_t kFirstBuffer = 0x1000, kGroups[] = {100, 64, 256, 100, 34},
                       kRegisters[] = {random_il::kRegisters, 20, random_il::kRegisters, 50};
    leavesUnwritten = seed / 2 % 4 == 1;
    random_il::Program program(seed, kRegisters[seed % 4], asksLanes, true, seed / 3 % 2, leavesUnwritten);
    const uint32_t group = kGroups[seed % 5], stride = program.result() + 1;
    workItems = 2 * group;
    for (uint32_t i = 0, lanes; i < workItems && ends; i += lanes) {
      lanes = std::min(64u, group - i % group);
      const std::vector<uint32_t> own = program.Compute(&ends, i, lanes);
      for (auto at = own.begin(); at != own.end(); at += program.result()) {
        expected.insert(expected.end(), at, at + program.result());
        expected.push_back(0);
      }
    }
    if (!ends) return;
    for (uint32_t i = 0; i < workItems; ++i)
      expected[i * stride + program.result()] = expected[(i ^ 1) * stride + random_il::kWords];
    text = program.Text(seed / 7 % 2, kFirstBuffer, group);
  }
};

}  // namespace

TEST(IlPrograms, RandomOnManyLanes) {
  for (uint32_t seed : RandomCases(120)) {
    const ManyLanes program(seed);
    if (!program.ends) continue;
    constexpr const char *kLevels[] = {"-O0", "-O2"}, *kCalls[] = {" -fsc-keep-calls", " -fno-sc-selective-inline", ""};
    constexpr const char* kLimits[] = {"", " -limit-vector-registers=64 -limit-scalar-registers=48",
                                       " -limit-vector-registers=24",
                                       " -limit-vector-registers=16 -limit-scalar-registers=24"};
    constexpr const char *kOrders[] = {"", " -fsc-post-ra-sched", " -fsc-live-sched"},
                         *kRegisters[] = {"", " -scras=2", " -scras=3"};
    const uint32_t mix = seed * 2654435761u >> 8;
    const std::string options = std::string(kLevels[mix % 2]) + kCalls[mix / 2 % 3] +
                                kLimits[mix / 6 % (program.asksLanes ? 2 : 4)] +  // what all lanes do takes registers, too
                                kOrders[mix / 24 % 3] + kRegisters[mix / 216 % 3];
    const uint32_t spillDwords = mix / 72 % 3 * 3000;  // of local memory
    ExpectOnGpu(seed, program, options, spillDwords);
  }
}

// Whoever reads a value that counts as uniform gets that of the first lane.
TEST(IlPrograms, RandomWithUniformReads) {
  sctest::uniformReads = 0;
  const RandomCases cases(60);
  for (uint32_t seed : cases) {
    const ManyLanes program(seed);
    if (!program.ends) continue;
    const char* before = seed % 2 ? "expand early" : "control lanes by masks";
    const char* calls = seed / 2 % 2 ? " -fsc-keep-calls" : "";
    const sctest::Steps steps = sctest::WithOwnStep(sctest::StepsWithout({}), before, sctest::ReadUniformValuesOnce);
    ASSERT_EQ("", ProblemOnGpu(1 + seed % 7, program, std::string("-O2") + calls, steps))
        << "seed " << seed << ", before \"" << before << '"' << calls;
  }
  EXPECT_GT(sctest::uniformReads, 10 * cases.count());
}

// Before and after register allocation, instructions stand in any order that their graph allows.
TEST(IlPrograms, RandomInMixedOrder) {
  for (uint32_t seed : RandomCases(60)) {
    const ManyLanes program(seed);
    if (!program.ends) continue;
    const char* before = seed % 2 ? "control lanes by masks" : "assemble";
    const char* options = seed / 2 % 2 ? "-O0 -fsc-keep-calls" : "-O2";
    sctest::orderSeed = seed;
    const sctest::Steps steps = sctest::WithOwnStep(sctest::StepsWithout({}), before, sctest::MixInstructions);
    EXPECT_EQ("", ProblemOnGpu(1 + seed % 7, program, options, steps))
        << "seed " << seed << ", before \"" << before << "\" " << options;
  }
}

// One step stands elsewhere, where the rules of order allow it.
TEST(IlPrograms, RandomWithMovedSteps) {
  for (uint32_t seed : RandomCases(60)) {
    const ManyLanes program(seed);
    if (!program.ends) continue;
    const sctest::MovedStep moved(seed);
    sctest::NamedSwitches route;
    sctest::ChooseRoute(route, seed);
    for (Switch s : {Switch::EmbedConstantArrays, Switch::BoundsCheckStores, Switch::BoundsCheckScratch,
                     Switch::RematerialiseAggressively, Switch::ScheduleAgain})
      if ((seed * 2654435761u >> 8) % 31 & 1u << (uint32_t(s) % 5)) route.switches.Set(s);
    EXPECT_EQ("", ProblemOnGpu(seed % 2 ? 7 : 1 + seed % 7, program, seed % 3 ? "-O2" : "-O2 -fsc-keep-calls",
                               moved.steps, route))
        << "seed " << seed << ", MOVE=\"" << moved.what << '"';
  }
}

// Any switches together: of whole numbers, they all leave the results.
TEST(IlPrograms, RandomWithSwitches) {
  for (uint32_t seed : RandomCases(60)) {
    const ManyLanes program(seed);
    if (!program.ends) continue;
    sctest::NamedSwitches chosen;
    const std::string numbers = sctest::ChooseSwitches(chosen, seed);
    EXPECT_EQ("", ProblemOnGpu(1 + seed % 7, program, seed / 7 % 3 ? "-O2" : "-O2 -fsc-keep-calls",
                               sctest::StepsWithout({}), chosen))
        << "seed " << seed << ", switches" << numbers;
  }
}

// Each program gets one of the steps that may be left out, and none of the others.
TEST(IlPrograms, RandomWithSingleSteps) {
  const std::vector<std::string> all = sctest::OptionalSteps(), judged = sctest::JudgedSteps(all);
  if (judged.empty()) return;
  for (uint32_t seed : RandomCases(60)) {
    const ManyLanes program(seed);
    if (!program.ends) continue;
    const std::string& name = judged[seed % judged.size()];
    sctest::StepNames leftOut(all.begin(), all.end());
    leftOut.erase(name);
    const std::string options = seed / judged.size() % 3 ? "-O2" : "-O2 -fsc-keep-calls";
    EXPECT_EQ("", ProblemOnGpu(1 + seed / judged.size() % 7, program, options, sctest::StepsWithout(leftOut)))
        << "seed " << seed << ", \"" << name << '"';
  }
}

// The steps that no program can do without, each with one that shows it: with these steps alone it is right; without that
// one it isn't, or doesn't even compile.
TEST(IlPrograms, NeedTheStepsThatAreMarked) {
  const auto store = [](const std::string& computed, uint32_t result) {
    return Case{"il_cs_2_0\ndcl_num_thread_per_group 1\ndcl_raw_uav_id(0)\ndcl_cb cb1[2]\ndcl_literal l0, 6.0, 0.5, 0, 0\n"
                "dcl_literal l1, 0x400000, 0, 0, 0\n" + computed +
                "uav_raw_store_id(0) mem0.x, cb1[0].x, r0.x\nendmain\nend\n", 1, {result}, false};
  };
  const std::pair<const char*, Case> shown[] = {
      {"expand IL", ManyLanes(0)},
      {"take jumps out of ifs", ManyLanes(2)},
      {"find registers of whole waves", ManyLanes(6)},
      {"link values to their definitions", ManyLanes(0)},
      {"translate", ManyLanes(0)},
      {"expand early", store("div_precise r0.x, l0.x, l0.y\n", 0x41400000)},
      {"clean up after packing", ManyLanes(36)},                        // lanes leave a loop with a scalar of its own
      {"expand late", ManyLanes(0)},
      {"legalise operands", ManyLanes(0)},
      {"control lanes by masks", ManyLanes(0)},
      {"expand lane operations", ManyLanes(5)},
      {"set float modes", store("mul_ieee_fnone r0.x, l1.x, l0.y\n", 0x200000)},
      {"allocate registers", ManyLanes(0)},
      {"assemble", ManyLanes(0)},
      {"fill the output record", ManyLanes(0)},
  };
  const std::vector<std::string> optional = sctest::OptionalSteps();
  std::set<std::string> marked;
  sctest::ChosenSteps([&marked](const PipelineStep& step) { return step.traits & Needed && marked.insert(step.name).second; });
  for (const auto& [name, program] : shown) {
    sctest::StepNames leftOut(optional.begin(), optional.end());
    EXPECT_EQ("", ProblemOnGpu(2, program, "-O0", sctest::StepsWithout(leftOut))) << name;
    leftOut.insert(name);
    EXPECT_EXIT(_exit(!ProblemOnGpu(2, program, "-O0", sctest::StepsWithout(leftOut)).empty()),
                [](int status) { return status != 0; }, "") << name;
    EXPECT_EQ(1u, marked.erase(name)) << name;
  }
  // Two are for graphics: pipelines_test.cpp and rejection_test.cpp show them.
  EXPECT_EQ((std::set<std::string>{"go on to the second half", "set up the threads of merged stages"}), marked);
}

namespace {

// The lines of an IL program, each an instruction, and where these begin, in words from the first one on.
struct IlLines {
  std::vector<std::string> text;
  std::vector<uint32_t> at;
  std::vector<uint32_t> depth;                         // behind the line: of ifs, loops and switches
  std::vector<uint32_t> words;

  explicit IlLines(const std::string& program) {
    std::istringstream lines(program);
    for (std::string line; std::getline(lines, line);) {
      const auto begins = [&line](const char* word) { return !line.compare(0, strlen(word), word); };
      const uint32_t before = depth.empty() ? 0 : depth.back();
      text.push_back(line);
      depth.push_back(before + (begins("if_") || begins("whileloop") || begins("switch")) -
                      (begins("endif") || begins("endloop") || begins("endswitch")));
    }
    words = IlTranslation(program).words;
    const uint32_t* const end = words.data() + words.size();
    const uint32_t* const first = words.data() + 2;
    at = {~0u};                                        // the version
    for (const uint32_t* word = first; word && word < end; word = il::SkipInstruction(word, end)) at.push_back(word - first);
  }
};

// What the chip's registers hold once they have the results that a listing names: for each place of these, by lane.
class NamedRegisters {
 public:
  struct Value {
    uint64_t lanes = 0;                                // that have one
    uint32_t of[64];
  };
  std::vector<Value> values;

  explicit NamedRegisters(const std::vector<DbgMap::Place>& places) : values(places.size()), places_(places) {}

  void After(const sctest::Executor::Wave& wave, uint32_t at) {
    const uint64_t exec = wave.scalar[126] | uint64_t(wave.scalar[127]) << 32;
    for (size_t i = 0; i < places_.size(); ++i)
      if (places_[i].location.offset == 4 * at) under_.push_back({i, exec});
    for (size_t n = 0; n < under_.size();) {
      const auto [i, lanes] = under_[n];
      const DbgCodeLocation& place = places_[i].location;
      const bool isVector = place.regFile == kind::Vgpr;
      if (wave.owed[place.reg + (isVector ? 0 : 256)]) {
        ++n;
        continue;
      }
      values[i].lanes |= lanes;
      for (uint32_t lane = 0; lane < 64; ++lane)
        if (lanes >> lane & 1) values[i].of[lane] = isVector ? wave.vector[place.reg][lane] : wave.scalar[place.reg];
      under_.erase(under_.begin() + n);
    }
  }

 private:
  const std::vector<DbgMap::Place>& places_;
  std::vector<std::pair<size_t, uint64_t>> under_;     // way: with the lanes for which it was asked
};

}  // namespace

// Where a listing names a register of the IL, the program that ends behind that instruction and stores the register stores
// what the chip's register held.
TEST(IlPrograms, RegistersLieWhereListingsSay) {
  constexpr uint32_t kFirstBuffer = 0x1000, kLanes = 34;
  uint32_t named = 0;
  const RandomCases cases(40);
  for (uint32_t seed : cases) {
    random_il::Program program(seed, random_il::kRegisters, false, true, seed / 2 % 2);
    bool ends;
    program.Compute(&ends, 0, kLanes);
    if (!ends) continue;
    // Behind the line that computes where a lane has its part of the buffer, a load gives four channels at once.
    std::string text = program.Text(seed / 7 % 2, kFirstBuffer, kLanes);
    text.insert(text.find('\n', text.find("\nimad r24.x") + 1) + 1,
                "uav_raw_store_id(0) mem0, r24.x, r0\nuav_raw_load_id(0) r7, r24.x\nuav_raw_store_id(0) mem0, r24.x, r7\n");
    const std::string options = seed / 3 % 3 ? "-O2" : "-O0";
    const uint32_t family = 1 + seed % 7, stride = program.result() + 1;
    const IlLines lines(text);
    ASSERT_EQ(lines.text.size(), lines.at.size());
    sctest::NamedSwitches switches;
    sctest::ChooseRoute(switches, seed);
    const auto run = [&](GpuKernel& kernel) {
      std::vector<Argument> arguments = {Argument("u32[" + std::to_string(stride * kLanes) + "]:0"),
                                         Argument("u32x4:16,5,2654435769,64")};
      kernel.run(arguments, {kLanes, 1, 1}, {kLanes, 1, 1});
      const uint32_t* words = reinterpret_cast<const uint32_t*>(arguments[0].data.get());
      return std::vector<uint32_t>(words, words + stride * kLanes);
    };
    const std::vector<uint32_t> code = GpuKernel(family, text, options, switches).code();
    switches.namesRegisters = true;
    GpuKernel kernel(family, text, options, switches);
    ASSERT_EQ(code, kernel.code()) << "seed " << seed;
    NamedRegisters held(kernel.registers());
    kernel.watch = [&held](const sctest::Executor::Wave& wave, uint32_t at) { held.After(wave, at); };
    run(kernel);

    // Of the main program's own lines from there on.
    std::map<uint32_t, std::vector<uint32_t>> places;
    const auto find = [&lines](const char* begin) {
      const auto isIt = [begin](const std::string& line) { return !line.compare(0, strlen(begin), begin); };
      return size_t(std::find_if(lines.text.begin(), lines.text.end(), isIt) - lines.text.begin());
    };
    const size_t start = find("imad r24.x"), end = find("endmain");
    for (uint32_t i = 0; i < kernel.registers().size(); ++i) {
      const uint32_t word = kernel.registers()[i].input.location / 4;
      const size_t line = std::find(lines.at.begin(), lines.at.end(), word) - lines.at.begin();
      ASSERT_LT(line, lines.at.size()) << "seed " << seed << ", word " << word;
      if (line > start && line < end && !lines.depth[line]) places[line].push_back(i);
    }
    uint32_t next = 0;
    for (const auto& [line, which] : places) {
      if (next++ % (1 + places.size() / 8)) continue;  // the first one, and some others
      const int32_t reg = kernel.registers()[which[0]].input.reg;
      std::string shorter;
      for (size_t i = 0; i < lines.text.size(); ++i) {
        if (i <= line || i >= end) shorter += lines.text[i] + "\n";
        if (i == line) shorter += "uav_raw_store_id(0) mem0, r24.x, r" + std::to_string(reg) + "\n";
      }
      GpuKernel ended(family, shorter, options);
      ended.layout.readsUnwritten = true;              // the register's other channels
      const std::vector<uint32_t> stored = run(ended);
      for (uint32_t i : which) {
        const DbgMap::Place& place = kernel.registers()[i];
        ++named;
        for (uint32_t lane = 0; lane < kLanes; ++lane) {
          if (!(held.values[i].lanes >> lane & 1)) continue;
          ASSERT_EQ(stored[lane * stride + place.input.channel], held.values[i].of[lane])
              << "seed " << seed << ", lane " << lane << ", " << lines.text[line] << ": r" << reg << '.'
              << "xyzw"[place.input.channel] << " at " << place.location.offset << "\n" << kernel.listing();
        }
      }
    }
  }
  EXPECT_GT(named, cases.count());
}

namespace {

uint32_t clauses, longClauses;  // with several accesses

// Between the notes that begin and end a clause, no access writes a register that one of them reads, but for what it changes.
void CheckClauses(Compiler* c) {
  for (SCBlock* block : c->cfg->blocks)
    for (uint32_t begin : {2, 4}) {
      bool open = false;
      std::set<std::pair<uint32_t, int32_t>> read;
      uint32_t accesses = 0;
      for (const SCInst* inst : block->insts) {
        if (const SCInstInternalNote* note = inst->As<SCInstInternalNote>()) {
          if (note->noteKind / 2 * 2 != begin) continue;
          EXPECT_NE(open, note->noteKind == begin);
          open = note->noteKind == begin;
          clauses += open, longClauses += !open && accesses > 1;
          read.clear(), accesses = 0;
        }
        const bool isMember = begin == 2 ? inst->IsVectorMemory() : inst->Is<SCInstScalarMem>();
        if (!isMember || inst->IsAtomic()) continue;
        EXPECT_TRUE(open) << PrintInst(inst);
        ++accesses;
        const uint32_t kind = begin == 2 ? kind::Vgpr : kind::Sgpr;
        auto each = [&](const SCOperand* operand, uint32_t subloc, uint32_t size, auto visit) {
          for (uint32_t i = 0; operand && operand->kind == kind && i < size; i += 4) visit({kind, operand->reg + (subloc + i) / 4});
        };
        for (const SCSource& source : inst->srcs())
          each(source.opnd, source.subloc, source.size, [&](std::pair<uint32_t, int32_t> reg) { read.insert(reg); });
        for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
          each(inst->GetDst(i), 0, inst->GetDst(i) ? inst->GetDst(i)->size : 0,
               [&](std::pair<uint32_t, int32_t> reg) { EXPECT_FALSE(read.count(reg)) << PrintInst(inst); });
      }
      EXPECT_FALSE(open);
    }
}

}  // namespace

// Where loads may be tried again, what they read must still be there.
TEST(IlPrograms, ClausesKeepWhatTheyRead) {
  std::vector<PipelineStep> steps;
  for (const PipelineStep* step = kPipeline; step->name; ++step) {
    steps.push_back(*step);
    if (!strcmp(step->name, "allocate registers") || !strcmp(step->name, "keep private memory in registers"))
      steps.push_back({"check clauses", [](Compiler*) { return true; }, false, CheckClauses});
  }
  steps.push_back({});
  for (uint32_t family = 4; family <= 6; ++family)
    for (uint32_t seed = 0; seed < 20; ++seed) {
      sctest::IlCompile compile;
      compile.SetOption(SCOption_GALVOR_ENABLE_XNACK);
      compile.pipeline = steps.data();
      if (seed % 2) compile.description[0].numVGPRsAvailable = 20;
      const IlTranslation il(random_il::Program(seed, 20, false, true, seed / 2 % 2).Text(true));
      EXPECT_EQ(0u, compile.Run(family, il.words, 2)) << compile.client.printed;
    }
  EXPECT_GT(clauses, 1000u);
  EXPECT_GT(longClauses, 100u);
}
