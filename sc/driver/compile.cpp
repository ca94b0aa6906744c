// From a client's call to finished programs.
//
//     Compile, CompileGroup      what is to be compiled, and for whom
//       RunAttempts              inside the guard; again when a step asked for other decisions (retry.h)
//         CompileFunctions       one program after the other
//           RunSteps             what happens to each: the list in pipeline.cpp
//
// Whoever can't go on throws CompileAborted. The guard needs to repair nothing: all that an attempt built lies in its
// arenas, and they go with it.
#include <algorithm>
#include <exception>

#include "sc/core/dbg_map.h"
#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/core/pipeline.h"
#include "sc/core/switch_list.h"
#include "sc/interface/chip_ids.h"
#include "sc/target/hw_limits.h"
#include "sc/target/target_info.h"

namespace sc {

uint32_t Compiler::Compile(SCShaderOutput* output, SC_SRCSHADER* input) {
  if (!family) return SCFatalChip;
  const uint32_t stage = SC_SRCSHADER::GetShaderStage(input);
  if (stage == SCStageCount) return SCFatalProgram;

  for (SC_SRCSHADER*& other : stageInputs) other = nullptr;
  stageInputs[stage] = input;
  for (SCShaderOutput*& slot : stageOutputs) slot = output;
  output->shaderKind = stage;
  output->chipId = info.chipId;
  programs[0] = input;
  programCount = 1;
  return RunAttempts();
}

uint32_t Compiler::CompileGroup(SCShaderOutput* const* outputs, SC_SRCSHADER* const* inputs, uint32_t count) {
  if (!family) return SCFatalChip;
  for (SC_SRCSHADER*& input : stageInputs) input = nullptr;
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t stage = SC_SRCSHADER::GetShaderStage(inputs[i]);
    if (stage == SCStageCount || stageInputs[stage]) return SCFatalProgram;
    stageInputs[stage] = inputs[i];
  }

  // Programs go by stage, but a domain shader that runs merged with the geometry shader comes before it.
  const bool merged = SCTargetConstants(family).SupportsMergedStages();
  programCount = 0;
  for (SC_SRCSHADER* input : stageInputs)
    if (input) programs[programCount++] = input;
  const SC_SRCSHADER* domain = stageInputs[SCStageDS];
  if (domain && stageInputs[SCStageGS] && domain->description->hwStageMode == SCModeExport &&
      (merged || programCount == 2))
    std::rotate(programs, programs + programCount - 1, programs + programCount);

  static constexpr HwStage kSeparate[] = {HwLocal, HwHull, HwExport, HwGeometry, HwVertex, HwPixel};
  static constexpr HwStage kMerged[] = {HwLocalHull, HwExportGeometry, HwVertex, HwPixel};
  for (SCShaderOutput*& slot : stageOutputs) slot = nullptr;
  for (uint32_t i = 0; i < (merged ? 4 : 6); ++i) {
    if (outputs[i]) outputs[i]->chipId = info.chipId;
    stageOutputs[merged ? kMerged[i] : kSeparate[i]] = outputs[i];
  }
  if (merged) {
    stageOutputs[HwLocal] = stageOutputs[HwHull] = stageOutputs[HwLocalHull];
    stageOutputs[HwExport] = stageOutputs[HwGeometry] = stageOutputs[HwExportGeometry];
  }

  groupCompile = true;
  bool complete = true;
  for (uint32_t i = 0; i < programCount; ++i) {
    switches.currentStage = SC_SRCSHADER::GetShaderStage(programs[i]);
    complete &= GetStageOutputRecord() != nullptr;
  }
  const uint32_t error = complete ? RunAttempts() : uint32_t(SCFatalProgram);
  groupCompile = false;
  return error;
}

uint32_t Compiler::RunAttempts() {
  for (uint32_t i = programCount; i-- > 0;) {
    switches.currentStage = SC_SRCSHADER::GetShaderStage(programs[i]);
    switches.SetupStageSwitches(programs[i]->u32SCOptions);
  }
  retry->Init(this);
  do {
    retry->requested = false;
    bool complete = false;
    try {
      ResetForCompile();
      CompileFunctions();
      complete = true;
    } catch (const CompileAborted&) {
    } catch (const std::bad_alloc&) {      // of a standard container that works outside the arenas
      SetError(SCFatalMemory, -1);
    } catch (const std::exception&) {
      SetError(SCFatalInternal, -1);
    }
    while (!complete && retry->codePieceCount) retry->ReturnCode(this, retry->codePieces[0].code);
    Release(false);
    if (retry->requested && retry->changeCount > CompileRetryState::kMostChanges) return SCFatalProgram;
  } while (retry->requested);
  return errorCode;
}

void Compiler::CompileFunctions() {
  SeparateHalves();
  for (uint32_t i = programCount; i-- > 0;) {
    ResetState();
    switches.currentStage = SC_SRCSHADER::GetShaderStage(programs[i]);
    AdjustStageDescription();
    if (!description()->waveSize) FatalError(SCFatalProgram);   // much is counted in waves
    limits->ResetForCompile();
    RunSteps(this, pipeline);
    if (stage() == SCStageGS && shaderInfo) CompileCopyProgram();
    compileArena()->ReleaseAll();
    passArena()->ReleaseAll();
  }
  JoinHalves();
}

// The client asks for measures against high register use by options; the description says which.
void Compiler::AdjustStageDescription() {
  SCShaderDescription* stage = description();
  if (!IsSwitchOn(Switch::MinimiseVgprs)) stage->minVgprStrategy = 0;
  else if (!stage->minVgprStrategy)
    stage->minVgprStrategy =
        1 << SCSaveGroupImages | 1 << SCSaveBySchedule | 1 << SCSaveInParts | 1 << SCSavePlainProducts;
  if (stage->minVgprStrategy & 1 << SCSaveKeepVectors) switches.ClearSwitch(Switch::Optimise);
  if (IsSwitchOn(Switch::MoreD16) && !stage->miscFlags) stage->miscFlags = 7;
}

void Compiler::CreateTargetObjects() { targetInfo = SCTargetInfo::Create(this); }
void Compiler::CreateShaderInfo() {
  shaderInfo = SCShaderInfo::Create(this);
  if (IsDebugInfoRequested()) debugMap = new (compileArena()) DbgMap(compileArena());
}

// ---- What a restart takes along

void CompileRetryState::Init(Compiler* compiler) {
  *this = CompileRetryState();
  if (compiler->IsSwitchOn(Switch::InlineCalls) && !compiler->IsSwitchOn(Switch::SelectiveInline))
    flags |= 1u << InlineCalls;
  if (!compiler->IsSwitchOn(Switch::DirectRoute)) flags |= 1u << OldIrRoute;
}

void CompileRetryState::LeaveDirectRoute(Compiler* compiler, const char* instruction) {
  compiler->Print("The direct route ends at %s\n", instruction);
  compiler->retry->SetFlagAndRestart(OldIrRoute, true);
  throw CompileAborted();
}

void CompileRetryState::SetFlagAndRestart(uint32_t flag, bool value) {
  if (Has(flag) == value) return;
  flags ^= 1u << flag;
  ++changeCount;
  requested = true;
  throw CompileAborted();
}

}  // namespace sc
