// steps [-r] [-g STAGE] [-c CHIP] [-l LEVEL] [-x NAME]... [-d WORD=VALUE]... [-s STEP]... [-p RULE] FILE
//
// Reads machine-level code, runs these steps of the shader compiler's pipeline on it (by the names that they have in
// sc/driver/pipeline.cpp), whatever switches say, and prints the code that they leave. -x turns on an option of
// sc/interface/options.def or a switch of sc/core/switches.def. A `;` begins a comment:
//
//     ; RUN: %steps -c deverel -s "turn short ifs to selects" %s | FileCheck %s
//
// -g says that the code is that of another stage than cs: vs, ps, gs, hs or ds. -d changes a word of the program's
// description.
//
// -p applies one of the rules of sc/peephole/rules.txt, by its name.
//
// With -r the code runs instead, on 64 lanes of each chip family or of the named one, with these steps and without.
// Both must do the same; what differs is printed, and steps ends with 1. v[0] holds the lane's number, s[8]:16 a buffer
// of 16384 bytes. In the end that buffer counts, and the registers that the code writes by name:
//
//     deverel, lane 1: v[1] is 1, not 2
#include <string.h>

#include <algorithm>

#include <fstream>
#include <iostream>
#include <map>
#include <sstream>

#include "sc/core/text.h"
#include "sc/families.h"
#include "sc/judge.h"
#include "sc/peephole/rule.h"

namespace {

void fail(const std::string& what) {
  std::cerr << "steps: " << what << "\n";
  exit(1);
}

uint32_t findRule(const char* name) {
  for (uint32_t id = 0; id < sc::kPeepholePatternCount; ++id)
    if (!strcmp(sc::kPeepholePatterns[id].name, name)) return id;
  fail("no such rule: " + std::string(name));
  return 0;
}

// With these steps and without them, from the first of them on. 1: it makes a difference.
int judge(uint32_t onlyFamily, const std::function<void(sc::Compiler*)>& read, const sctest::StepNames& names,
          const std::string& first, uint32_t level, const sctest::NamedSwitches& switches) {
  int result = 0;
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    if (onlyFamily && family != onlyFamily) continue;
    const auto run = [&](const sctest::StepNames& with) {
      return sctest::Judged(family, read, sctest::StepsWith(with, first), level, switches).Run();
    };
    const sctest::Outcome without = run({});
    std::vector<std::string> lines = {without.problem};
    if (without.problem.empty()) lines = run(names).DifferencesTo(without);
    for (const std::string& line : lines) std::cout << kFamilies[family - 1] << ", " << line << "\n";
    result |= !lines.empty();
  }
  return result;
}

}  // namespace

int main(int argc, char** argv) {
  uint32_t family = 0, level = 2, stage = SCStageCS;
  bool runs = false;
  sctest::Steps steps;
  sctest::StepNames names;
  sctest::NamedSwitches switches;
  std::map<uint32_t, uint32_t> words;  // of the program's description
  const char* file = nullptr;
  for (int i = 1; i < argc; ++i) {
    const std::string option = argv[i];
    if (option[0] != '-') {
      file = argv[i];
      continue;
    }
    if (option == "-r") {
      runs = true;
      continue;
    }
    if (++i == argc) fail(option + " needs a value");
    if (option == "-c") {
      family = std::find(kFamilies.begin(), kFamilies.end(), argv[i]) - kFamilies.begin() + 1;
      if (family > kFamilyCount) fail("no such chip: " + std::string(argv[i]));
    } else if (option == "-g") {
      static const char* const kStages[] = {"vs", "ps", "gs", "cs", "hs", "ds"};
      for (stage = 0; stage < 6 && strcmp(kStages[stage], argv[i]); ++stage) continue;
      if (stage == 6) fail("no such stage: " + std::string(argv[i]));
    } else if (option == "-l") {
      level = atoi(argv[i]);
    } else if (option == "-x") {
      if (!switches.TurnOn(argv[i])) fail("no such option or switch: " + std::string(argv[i]));
    } else if (option == "-d") {
      unsigned word, value;
      if (sscanf(argv[i], "%u=%u", &word, &value) != 2 || 4 * word >= sizeof(SCShaderDescription)) fail("no such word");
      words[word] = value;
    } else if (option == "-s" || option == "-p") {
      if (option == "-p") switches.rule = findRule(argv[i]);
      const sc::PipelineStep* step = sc::FindStep(option == "-p" ? "apply peephole rules" : argv[i]);
      if (!step) fail("no such step: " + std::string(argv[i]));
      names.insert(step->name);
      steps.push_back(*step);
      steps.back().gate = [](sc::Compiler*) { return true; };
    } else {
      fail("no such option: " + option);
    }
  }
  std::string first;  // of them, in the pipeline
  bool allocated = false, hasRegisters = false;
  sctest::ChosenSteps([&](const sc::PipelineStep& step) {
    if (first.empty() && names.count(step.name)) first = step.name, hasRegisters = allocated;
    allocated |= !strcmp(step.name, "allocate registers");
    return false;
  });
  steps.push_back({});
  std::ifstream in(file ? file : "");
  if (!in) fail(file ? "can't read " + std::string(file) : "no file");
  std::stringstream text;
  text << in.rdbuf();

  auto read = [&](sc::Compiler* compiler) {
    std::string error;
    sc::SCCFG* cfg = sc::ReadCFG(compiler, text.str(), &error);
    if (!cfg) fail(error);
    cfg->RebuildDominatorsAndLoops();
    compiler->hasRegisters = hasRegisters;
    for (const auto& [word, value] : words) reinterpret_cast<uint32_t*>(compiler->description())[word] = value;
  };
  if (runs) {
    const auto isNeeded = [](const sc::PipelineStep& step) { return step.traits & sc::Needed; };
    if (std::all_of(steps.begin(), steps.end() - 1, isNeeded)) fail("no program can do without these steps");
    return judge(family, read, names, first, level, switches);
  }
  sctest::ComputeShader shader(family ? family : 7, stage);
  sctest::WatchedSteps watched;
  shader.compiler.watcher = &watched;
  shader.SetLevel(level, switches);
  read(&shader.compiler);
  try {
    sc::RunSteps(&shader.compiler, steps.data());
  } catch (const sc::CompileAborted&) {
    fail(shader.client.printed + "error " + std::to_string(shader.compiler.errorCode));
  }
  std::cerr << shader.client.printed;
  std::cout << sc::PrintCFG(shader.compiler.cfg);
}
