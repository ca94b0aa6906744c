// steps [-c CHIP] [-l LEVEL] [-x NAME]... [-s STEP]... FILE
//
// Reads machine-level code, runs these steps of the shader compiler's pipeline on it (by the names that they have in
// sc/driver/pipeline.cpp), whatever switches say, and prints the code that they leave. -x turns on an option of
// sc/interface/options.def or a switch of sc/core/switches.def. A `;` begins a comment:
//
//     ; RUN: %steps -c deverel -s "turn short ifs to selects" %s | FileCheck %s
#include <string.h>

#include <fstream>
#include <iostream>
#include <sstream>

#include "sc/compute_shader.h"
#include "sc/switch_names.h"
#include "sc/core/pipeline.h"

int main(int argc, char** argv) {
  static const char* const kChips[] = {"deverel", "ilkmar", "jandrel", "orbeck", "pellow", "galvor1", "hestel"};
  uint32_t family = 7, level = 2;
  std::vector<sc::PipelineStep> steps;
  sctest::NamedSwitches switches;
  const char* file = nullptr;
  auto fail = [](const std::string& what) {
    std::cerr << "steps: " << what << "\n";
    exit(1);
  };
  for (int i = 1; i < argc; ++i) {
    const std::string option = argv[i];
    if (option[0] != '-') {
      file = argv[i];
      continue;
    }
    if (++i == argc) fail(option + " needs a value");
    if (option == "-c") {
      for (family = 0; family < 7 && strcmp(kChips[family], argv[i]); ++family) continue;
      if (++family > 7) fail("no such chip: " + std::string(argv[i]));
    } else if (option == "-l") {
      level = atoi(argv[i]);
    } else if (option == "-x") {
      if (!switches.TurnOn(argv[i])) fail("no such option or switch: " + std::string(argv[i]));
    } else if (option == "-s") {
      const sc::PipelineStep* step = sc::FindStep(argv[i]);
      if (!step) fail("no such step: " + std::string(argv[i]));
      steps.push_back(*step);
      steps.back().gate = [](sc::Compiler*) { return true; };
    } else {
      fail("no such option: " + option);
    }
  }
  steps.push_back({});
  std::ifstream in(file ? file : "");
  if (!in) fail(file ? "can't read " + std::string(file) : "no file");
  std::stringstream text;
  text << in.rdbuf();

  sctest::ComputeShader shader(family);
  std::copy(std::begin(switches.options), std::end(switches.options), shader.input.u32SCOptions);
  shader.input.u32SCOptions[0] |= 1u << level;
  shader.compiler.switches.always = switches.switches;
  shader.compiler.switches.SetupStageSwitches(shader.input.u32SCOptions);
  std::string error;
  sc::SCCFG* cfg = sc::ReadCFG(&shader.compiler, text.str(), &error);
  if (!cfg) fail(error);
  cfg->RebuildDominatorsAndLoops();
  try {
    sc::RunSteps(&shader.compiler, steps.data());
  } catch (const sc::CompileAborted&) {
    fail(shader.client.printed + "error " + std::to_string(shader.compiler.errorCode));
  }
  std::cout << sc::PrintCFG(cfg);
}
