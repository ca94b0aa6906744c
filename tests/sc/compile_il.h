// Compiles an IL program as a client that gives memory for 1024 elements of user data.
#pragma once

#include "sc/core/retry.h"
#include "sc/switch_names.h"
#include "sc/test_client.h"
#include "sc/watched_steps.h"

namespace sctest {

// With room for user data in registers and in tables.
inline void DescribeStage(SCShaderDescription& stage, std::vector<UserDataElement>& elements, uint32_t mode) {
  stage.waveSize = 64;
  stage.numVGPRsAvailable = 256;
  stage.numSGPRsAvailable = 102;
  stage.numUserDataAvailable = 16;
  stage.hwStageMode = mode;
  stage.launchModeFlags = SCLaunchImmediateSupport | SCLaunchSrdTableSupport;
  stage.constantsBufferId = 20;  // registers c0, c1, …
  stage.intConstBufferId = 21;   // … i0, i1, …
  stage.bufferIds[0] = 16;
  stage.bufferIds[5] = 18;         // sizes of grid and group
  stage.bufferIds[6] = 17;         // functions that the client chooses, from byte 64 on; objects, from byte 512 on
  stage.word(57) = 64, stage.word(58) = 512;
  stage.userElementCapacity = elements.size();
  stage.userElements = elements.data();
}

struct IlCompile {
  Client client;
  std::vector<SCShaderDescription> description = std::vector<SCShaderDescription>(1);
  std::vector<UserDataElement> elements = std::vector<UserDataElement>(1024);
  SC_SRCSHADER source = {};
  SCShaderOutputCS output = {};
  std::string step;                  // where it ended
  uint32_t restarts = 0;
  WatchedSteps steps;
  NamedSwitches named;               // on for the whole compile
  const sc::PipelineStep* pipeline = nullptr;  // in place of the usual one

  IlCompile() {
    DescribeStage(description[0], elements, 6);
    source.description = description.data();
  }

  void SetOption(SCOption option) { source.u32SCOptions[option / 32] |= 1u << option % 32; }

  uint32_t Run(uint32_t family, const std::vector<uint32_t>& il, uint32_t level) {
    source.il = il.data();
    source.ilSize = 4 * il.size();
    for (size_t i = 0; i < std::size(named.options); ++i)
      source.u32SCOptions[i] = (source.u32SCOptions[i] & ~named.unset[i]) | named.options[i];
    if (named.namesRegisters) description[0].stageFlags |= SCStageFlagDebugInfo;
    source.u32SCOptions[0] = (source.u32SCOptions[0] & ~0x1Fu) | 1u << level;
    const SCCreateInfo info = client.Info();
    sc::Compiler compiler(info, family);
    if (!compiler.errorCode) compiler.CreateChip();
    if (compiler.errorCode) return compiler.errorCode;
    compiler.verifySteps = verifies;
    compiler.switches.always = named.switches;
    compiler.watcher = &steps;
    if (pipeline) compiler.pipeline = pipeline;
    const uint32_t error = compiler.Compile(&output, &source);
    restarts = compiler.retry->changeCount;
    step = compiler.step ? compiler.step : "";
    elements.resize(output.userElementCount);
    return error;
  }
  bool verifies = true;
};

}  // namespace sctest
