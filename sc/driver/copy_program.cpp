// Vertices that a geometry program emits lie in memory. A vertex program fetches them for the hardware: it runs once
// for each and hands on what it finds, as any other one:
//
//     dclvout_usage(pos)_usageindex(0) o0      dclvout_usage(generic)_usageindex(1)_x(*)_y(*) o1
//     mov o0, v0                               mov o1.xy, v1
//
// Its inputs come from the ring (sc/translate/rings.cpp). The record lies inside that of the geometry program.
#include <utility>

#include "sc/core/shader_info.h"
#include "sc/il/layout.h"
#include "sc/il/tables.h"
#include "sc/core/pipeline.h"
#include "sc/target/hw_limits.h"

namespace sc {

using namespace il;

namespace {

struct CopyProgram {
  explicit CopyProgram(Arena* arena) : words(arena) {}
  SCVertexCopy copied;
  SC_SRCSHADER source;
  SCShaderDescription description;
  Vector<uint32_t> words;
};

void WriteCopies(const SCShaderInfoGS* info, const SCVertexCopy& copied, Vector<uint32_t>& words) {
  constexpr uint32_t kInput = 33, kOutput = 34, kMayLackHalves = 1 << 20, kIsHalf = 1 << 21;
  words.PushBack(IL_dcl_global_flags | kMayLackHalves);
  auto output = [&words](uint32_t reg, uint32_t mask) {
    uint32_t codes = 0;
    for (uint32_t c = 0; c < 4; ++c) codes |= (mask >> c & 1) << 2 * c;
    words.PushBack(RegisterTypeBits(kOutput) | reg | kHasModifiers);
    words.PushBack(codes);
    return codes;
  };
  for (uint32_t stream = 0; stream < 4; ++stream) {
    if (!(copied.streams >> stream & 1)) continue;
    const uint32_t first = (stream + 4 - copied.drawn) % 4 * SCVertexCopy::kRegisters;
    for (uint32_t i = 0; i < info->streamOutputCount[stream]; ++i) {
      const InterfaceEntry& entry = info->streamOutputs[stream][i];
      const uint32_t reg = first + entry.exportIndex;
      if (entry.d16) {                                   // has the number of its register
        words.PushBack(IL_dcl_output | entry.usage << 16 | kIsHalf);
        output(reg, entry.mask);
      } else {
        words.PushBack(IL_dclvout | entry.usage << 16 | (entry.usageIndex & 255) << 21 | 1u << 31);
        const uint32_t extended = words.size();
        words.PushBack(0);
        words[extended] = output(reg, entry.mask);
      }
      words.PushBack(IL_mov);
      output(reg, entry.mask);
      words.PushBack(RegisterTypeBits(kInput) | reg);
    }
  }
  words.PushBack(IL_end);
}

}  // namespace

void Compiler::CompileCopyProgram() {
  const SCShaderInfoGS* info = static_cast<SCShaderInfoGS*>(shaderInfo);
  const SC_SRCSHADER* geometry = GetStageInput();
  SCShaderOutputGS* record = static_cast<SCShaderOutputGS*>(GetStageOutputRecord());
  CopyProgram* program = new (EnsureArena(kCopyArena)) CopyProgram(EnsureArena(kCopyArena));
  program->copied = {info->maxOutputVertexCount, info->rasterStream < 0 ? 0u : info->rasterStream & 3u, info->streamMask};
  program->words.PushBack(geometry->il.ptr[0]);
  program->words.PushBack((geometry->il.ptr[1] & ~0xFF0000u) | SCStageVS << 16);
  WriteCopies(info, program->copied, program->words);
  program->description = *geometry->description;
  SCShaderDescription& stage = program->description;
  stage.hwStageMode = 4;
  if (!(stage.launchModeFlags & (SCLaunchExternalInterface | SCLaunchExternalLogicalBinding))) {
    stage.userElements.ptr += record->userElementCount;          // behind those of the geometry program
    stage.userElementCapacity -= record->userElementCount;
  }
  program->source = *geometry;
  program->source.description = &stage;
  program->source.il = program->words.begin();
  program->source.ilSize = 4 * program->words.size();
  SCShaderOutput* copyRecord = &record->geometry.copyShader;
  copyRecord->size = sizeof *copyRecord;
  copyRecord->shaderKind = SCStageVS, copyRecord->chipId = record->chipId;

  compileArena()->ReleaseAll();
  passArena()->ReleaseAll();
  ResetState();
  SC_SRCSHADER* const otherInput = std::exchange(stageInputs[SCStageVS], &program->source);
  SCShaderOutput* const otherRecord = std::exchange(stageOutputs[HwVertex], copyRecord);
  switches.currentStage = SCStageVS;
  switches.SetupStageSwitches(program->source.u32SCOptions);
  limits->ResetForCompile();
  copied = &program->copied;
  RunSteps(this, pipeline);
  copied = nullptr;
  stageInputs[SCStageVS] = otherInput, stageOutputs[HwVertex] = otherRecord;
  if (!otherInput) return;
  switches.SetupStageSwitches(otherInput->u32SCOptions);         // its turn comes
}

}  // namespace sc
