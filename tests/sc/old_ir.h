// A compute shader at the start of its compile: an empty graph of the old IR.
#pragma once

#include <map>

#include "sc/core/shader_info.h"
#include "sc/oldir/ircfg.h"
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

  explicit OldIr(uint32_t family) : compiler(client.Info(), family) {
    using namespace sc;
    description[0].waveSize = 64;
    input.description = description.data();
    compiler.stageInputs[SCStageCS] = &input;
    compiler.stageOutputs[3] = &output;
    compiler.switches.SetupDefaultSwitches();
    compiler.switches.currentStage = SCStageCS;
    compiler.targetInfo = SCTargetInfo::Create(&compiler);
    compiler.shaderInfo = SCShaderInfo::Create(&compiler);
    cfg = new (OldIrArena(&compiler)) IRCFG(&compiler);
  }
};

}  // namespace sctest
