// A compute shader, or one of another stage, in the middle of its compile: machine-level code as text goes in, machine code comes out.
#pragma once

#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"
#include "sc/core/text.h"
#include "sc/emit/assembler.h"
#include "sc/switch_names.h"
#include "sc/test_client.h"

namespace sctest {

struct ComputeShader {
  Client client;
  std::vector<SCShaderDescription> description{1};
  SC_SRCSHADER input = {};
  union Records {
    SCShaderOutputCS compute;
    SCShaderOutputVS vertex;
    SCShaderOutputPS pixel;
    SCShaderOutputGS geometry;
    Records() { memset(this, 0, sizeof *this); }
  } records;
  SCShaderOutputCS& output = records.compute;
  sc::Compiler compiler;

  explicit ComputeShader(uint32_t family, uint32_t stage = SCStageCS) : compiler(client.Info(), family) {
    using namespace sc;
    description[0].waveSize = 64;
    description[0].numVGPRsAvailable = 256;
    description[0].numSGPRsAvailable = 104;
    description[0].numUserDataAvailable = 16;
    input.description = description.data();
    if (stage == SCStageVS) description[0].hwStageMode = 4;
    if (stage == SCStagePS) description[0].hwStageMode = 5;
    compiler.stageInputs[stage] = &input;
    for (SCShaderOutput*& record : compiler.stageOutputs) record = &output;
    compiler.switches.SetupDefaultSwitches();
    compiler.switches.currentStage = stage;
    compiler.targetInfo = SCTargetInfo::Create(&compiler);
    compiler.shaderInfo = SCShaderInfo::Create(&compiler);
  }

  // Switches as a client's options set them.
  void SetLevel(uint32_t level, const NamedSwitches& named = {}) {
    std::copy(std::begin(named.options), std::end(named.options), input.u32SCOptions);
    input.u32SCOptions[0] |= 1u << level;
    compiler.switches.always = named.switches;
    compiler.onlyRule = named.rule;
    compiler.switches.SetupStageSwitches(input.u32SCOptions);
  }

  // A graph, or the instructions of its only block.
  sc::SCCFG* Read(std::string text) {
    if (text.find("func ") == std::string::npos) text = "func main b0 b0\n\nb0 in main:\n" + text + "\n";
    std::string error;
    sc::SCCFG* cfg = sc::ReadCFG(&compiler, text, &error);
    EXPECT_TRUE(cfg) << error << "\n" << text;
    return cfg;
  }

  // Into client.code. False: the code can't be encoded, or the compile ended; compiler.errorCode says why.
  bool Assemble() {
    compiler.ResetForCompile();
    try {
      return !compiler.targetInfo->CreateAssembler()->Run();
    } catch (const sc::CompileAborted&) {
      return false;
    }
  }
};

}  // namespace sctest
