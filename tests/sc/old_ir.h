// A compute shader at the start of its compile: an empty graph of the old IR.
#pragma once

#include <map>

#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/core/pipeline.h"
#include "sc/il_translation.h"
#include "sc/oldir/passes.h"
#include "sc/target/target_info.h"
#include "sc/test_client.h"

namespace sctest {

struct OldIr {
  Client client;
  std::vector<SCShaderDescription> description{1};
  SC_SRCSHADER input = {};
  SCShaderOutputCS output = {};
  sc::Compiler compiler;
  sc::IRCFG* cfg;
  std::vector<uint32_t> il;

  explicit OldIr(uint32_t family) : compiler(client.Info(), family) {
    using namespace sc;
    description[0].waveSize = 64;
    input.description = description.data();
    compiler.stageInputs[SCStageCS] = &input;
    compiler.stageOutputs[3] = &output;
    compiler.switches.SetupDefaultSwitches();
    compiler.switches.currentStage = SCStageCS;
    compiler.CreateChip();
    compiler.targetInfo = SCTargetInfo::Create(&compiler);
    compiler.shaderInfo = SCShaderInfo::Create(&compiler);
    cfg = new (OldIrArena(&compiler)) IRCFG(&compiler);
  }

  // The program of an IL text, as it is after its expansion.
  void Expand(const std::string& text) {
    const IlTranslation translation(text);
    ASSERT_TRUE(translation.good) << translation.messages << text;
    il = translation.words;
    input.il = il.data();
    input.ilSize = uint32_t(4 * il.size());
    compiler.retry->Init(&compiler);
    sc::ExpandIL(&compiler);
    cfg = compiler.oldIr;
  }

  void SetLevel(uint32_t level) {
    input.u32SCOptions[0] = 1u << level;
    compiler.switches.SetupStageSwitches(input.u32SCOptions);
  }

  // The steps between expansion and translation that this level has, in order.
  std::vector<sc::PipelineStep> Steps() {
    std::vector<sc::PipelineStep> steps;
    for (const sc::PipelineStep* step = sc::kPipeline + 1; strcmp(step->name, "translate"); ++step)
      if (step->run && step->gate(&compiler)) steps.push_back(*step);
    return steps;
  }
};

}  // namespace sctest
