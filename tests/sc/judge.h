// The judge of machine-level code: what it does on 64 lanes of the tests' executor.
//
// A step of the shader compiler may not change that. So what it leaves is finished by the steps that no program can do
// without, and runs; and so does the same code without that step:
//
//     auto make = [](sc::Compiler* c) { RandomGraph(c, 5, {}); };          // the same code each time
//     Outcome with = Judged(family, make, StepsWith({"merge blocks in a row"})).Run();
//     Outcome without = Judged(family, make, StepsWith({})).Run();
//     EXPECT_EQ("", with.DifferenceTo(without));
//
// v[0] holds the lane's number, s[8]:16 a buffer of kJudgedBytes. At the end, that buffer counts, and the registers
// that the code writes by name.
#pragma once

#include <functional>
#include <random>
#include <set>

#include "sc/compute_shader.h"
#include "sc/core/cfg.h"
#include "sc/core/pipeline.h"
#include "sc/executor.h"
#include "sc/watched_steps.h"

namespace sctest {

// ---- Pipelines of a test's own, for RunSteps or Compiler::pipeline

using Steps = std::vector<sc::PipelineStep>;  // the last one has no name
using StepNames = std::set<std::string>;

// Steps that consist of others are replaced by these. `change` may change a step, or leave it out by saying no.
inline Steps ChosenSteps(const std::function<bool(sc::PipelineStep&)>& change) {
  Steps steps;
  const std::function<void(const sc::PipelineStep*)> add = [&](const sc::PipelineStep* list) {
    for (; list->name; ++list) {
      sc::PipelineStep step = *list;
      if (step.inner) add(step.inner);
      else if (change(step)) steps.push_back(step);
    }
  };
  add(sc::kPipeline);
  steps.push_back({});
  return steps;
}

// For whole compiles: all but these.
inline Steps StepsWithout(const StepNames& names) {
  return ChosenSteps([&](const sc::PipelineStep& step) { return !names.count(step.name); });
}

// All of them, one at another place. That is as right as the usual one, unless a rule of order forbids it: a fault is
// mended there, or by a new rule (kStepOrder in sc/driver/pipeline.cpp).
//
//     MOVE="hoist scalar loads/schedule" build/tests/test_sc --gtest_filter='*MovedSteps'     in front of that one
struct MovedStep {
  Steps steps;
  std::string what;

  explicit MovedStep(uint32_t seed) {
    std::mt19937 random(seed);
    const char* only = getenv("MOVE");
    uint32_t count = 0;
    while (sc::kPipeline[count].name) ++count;
    for (uint32_t tried = 0; tried < 100000; ++tried) {
      const uint32_t from = random() % count, to = random() % count;
      steps.assign(sc::kPipeline, sc::kPipeline + count + 1);
      steps.erase(steps.begin() + from);
      steps.insert(steps.begin() + to, sc::kPipeline[from]);
      what = std::string(steps[to].name) + "/" + (steps[to + 1].name ? steps[to + 1].name : "");
      if (only ? what == only : from != to && !sc::FindBrokenOrder(steps.data())) return;
    }
    ADD_FAILURE() << "there are no such steps: " << only;
  }
};

// From the step `first` on, here that of a program's first machine-level code: what no program can do without and,
// whatever switches say, these.
inline Steps StepsWith(const StepNames& names, const std::string& first = "add the spill address") {
  bool begun = false;
  return ChosenSteps([&](sc::PipelineStep& step) {
    begun |= first == step.name;
    if (names.count(step.name)) step.gate = [](sc::Compiler*) { return true; };
    else if (!(step.traits & sc::Needed)) return false;
    return begun;
  });
}

// Steps that are built and may be left out, from `first` on.
inline std::vector<std::string> OptionalSteps(const std::string& first = "expand IL") {
  std::vector<std::string> names;
  StepNames known;
  bool begun = false;
  ChosenSteps([&](const sc::PipelineStep& step) {
    begun |= first == step.name;
    if (begun && !(step.traits & sc::Needed) && known.insert(step.name).second) names.push_back(step.name);
    return false;
  });
  return names;
}

// Those of them that a random test tries, all or the one that the environment names:
//
//     STEP="merge blocks in a row" N=5000 build/tests/test_sc --gtest_filter='Steps.*:*SingleSteps'
//
// What stands in several rows is tried as the last of them.
inline std::vector<std::string> JudgedSteps(const std::vector<std::string>& all) {
  std::vector<std::string> names;
  if (const char* only = getenv("STEP")) {
    const std::vector<std::string> optional = OptionalSteps();
    EXPECT_TRUE(std::count(optional.begin(), optional.end(), only)) << "there is no such step, or it can't be left out";
    if (std::count(all.begin(), all.end(), only)) names.push_back(only);
    return names;
  }
  for (const std::string& name : all) {
    const auto again = std::find_if(names.begin(), names.end(), [&](const std::string& other) {
      return sc::FindStep(other.c_str())->run == sc::FindStep(name.c_str())->run;
    });
    if (again != names.end()) names.erase(again);
    names.push_back(name);
  }
  return names;
}

// Names the first step that breaks a program. `isRight` compiles it with the steps that it gets, and tries it.
inline std::string FindBreakingStep(const std::function<bool(const Steps&)>& isRight) {
  const std::vector<std::string> names = OptionalSteps();
  StepNames leftOut(names.begin(), names.end());
  if (!isRight(StepsWithout(leftOut))) return "a step that no program can do without";
  for (const std::string& name : names) {
    leftOut.erase(name);
    if (!isRight(StepsWithout(leftOut))) return '"' + name + '"';
  }
  return "no step";
}

// ---- What code does

constexpr uint32_t kJudgedAddress = 0x1000, kJudgedBytes = 64 * 256, kLocalCopy = 0x100000;

struct Outcome {
  std::string problem;                                  // why it couldn't run
  std::map<uint32_t, std::vector<uint32_t>> registers;  // vectors; 256 + scalars, with a single value
  GpuMemory memory;

  // A line each: for a register, the first lane in which it differs; the first word of memory.
  std::vector<std::string> DifferencesTo(const Outcome& other) const {
    if (problem != other.problem) return {problem.empty() ? "it runs, but shouldn't: " + other.problem : problem};
    std::vector<std::string> lines;
    for (const auto& [reg, values] : registers) {
      const std::vector<uint32_t>& expected = other.registers.at(reg);
      const size_t lane = std::mismatch(values.begin(), values.end(), expected.begin()).first - values.begin();
      if (lane == values.size()) continue;
      const std::string place = reg < 256 ? "lane " + std::to_string(lane) + ": v[" : "s[";
      lines.push_back(place + std::to_string(reg % 256) + "] is " + std::to_string(values[lane]) + ", not " +
                      std::to_string(expected[lane]));
    }
    if (const std::string difference = memory.DifferenceTo(other.memory); !difference.empty())
      lines.push_back(difference);
    return lines;
  }
  std::string DifferenceTo(const Outcome& other) const {
    const std::vector<std::string> lines = DifferencesTo(other);
    return lines.empty() ? "" : lines[0];
  }
};

// Machine code of what `make` builds.
class Judged {
 public:
  Judged(uint32_t family, const std::function<void(sc::Compiler*)>& make, const Steps& steps, uint32_t level = 2,
         const NamedSwitches& named = {})
      : shader(family) {
    shader.SetLevel(level, named);
    const auto keepsMasks = [](const sc::PipelineStep& s) { return s.name && !strcmp(s.name, "keep masks in VCC"); };
    if (std::none_of(steps.begin(), steps.end(), keepsMasks)) KeepNoMasksInVcc(shader.compiler.switches);
    shader.compiler.watcher = &steps_;
    try {
      make(&shader.compiler);
      KeepNamedRegisters();
      sc::RunSteps(&shader.compiler, steps.data());
      fputs(shader.client.printed.c_str(), stderr);
    } catch (const sc::CompileAborted&) {
      problem_ = shader.client.printed + "error " + std::to_string(shader.compiler.errorCode) + " in \"" +
                 shader.compiler.step + "\"";
    }
  }

  Outcome Run(uint64_t lanes = ~uint64_t(0)) const {
    Outcome outcome;
    outcome.problem = problem_;
    if (!problem_.empty()) return outcome;
    Executor run(shader.compiler.family, shader.client.code);
    run.memory.Map(kJudgedAddress, kJudgedBytes);
    for (uint32_t i = 0; i < kJudgedBytes; i += 4) run.memory.Word(kJudgedAddress + i) = fill(i);
    Executor::Wave& wave = run.waves[0];
    const uint32_t buffer[4] = {kJudgedAddress, 0, kJudgedBytes, sc::SCTargetInfo::GetRawBufferFormatWord(true)};
    std::copy(std::begin(buffer), std::end(buffer), wave.scalar + 8);
    wave.scalar[126] = uint32_t(lanes), wave.scalar[127] = lanes >> 32;  // EXEC
    for (uint32_t lane = 0; lane < Executor::kLanes; ++lane) wave.vector[0][lane] = lane;
    wave.mode = shader.compiler.shaderInfo->floatMode | shader.compiler.shaderInfo->modeFlags >> 13 << 23;
    outcome.problem = run.Prepare(shader.compiler.shaderInfo);
    if (fillsLocalMemory) {
      for (uint32_t i = 0; i < run.lds.size(); i += 4) *reinterpret_cast<uint32_t*>(&run.lds[i]) = fill(i);
      run.AllowUnwrittenLocalMemory();
    }
    if (outcome.problem.empty()) outcome.problem = run.Run();
    if (fillsLocalMemory && !run.lds.empty()) {
      run.memory.Map(kLocalCopy, run.lds.size());
      memcpy(run.memory.At(kLocalCopy, run.lds.size()), run.lds.data(), run.lds.size());
    }
    for (uint32_t reg : written_) {
      if (reg < 256) outcome.registers[reg].assign(wave.vector[reg], wave.vector[reg] + Executor::kLanes);
      else outcome.registers[reg] = {wave.scalar[reg - 256]};
    }
    outcome.memory = std::move(run.memory);
    return outcome;
  }

  ComputeShader shader;
  std::function<uint32_t(uint32_t)> fill = [](uint32_t i) { return i * 0x9E3779B1; };   // the buffer's word at byte i
  bool fillsLocalMemory = false;   // with the same words; it then counts, too, and is seen from kLocalCopy on

 private:
  WatchedSteps steps_;

  // What the code writes there is a result, whoever reads it.
  void KeepNamedRegisters() {
    using namespace sc;
    for (SCBlock* block : shader.compiler.cfg->blocks)
      for (SCInst* inst : block->insts)
        for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
          const SCOperand* dst = inst->GetDst(i);
          if (!dst || (dst->kind != kind::Vgpr && dst->kind != kind::Sgpr) || !inst->GetSrcCount()) continue;
          for (uint32_t d = 0; d < (dst->size + 3u) / 4; ++d)
            written_.insert(dst->reg + d + (dst->kind == kind::Vgpr ? 0 : 256));
          inst->flags |= SCFlagKeep;
        }
  }

  std::string problem_;
  std::set<uint32_t> written_;
};

}  // namespace sctest
