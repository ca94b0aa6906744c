// Two programs that run as one stage, compiled together. Each fills a record of its own, the second one first; then the
// client's record says of both what the driver must know. Their code is one already: see SCShaderInfo::RequestCode.
#include <algorithm>

#include "sc/core/shader_info.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

template <class Record>
Record* NewRecord(Compiler* compiler, const SCShaderOutput* client) {
  Record* record = new (compiler->EnsureArena(Compiler::kCopyArena)) Record();
  static_cast<SCShaderOutput&>(*record) = *client;
  return record;
}

// What both ask for, or the one that is there.
void JoinCommon(Compiler* compiler, SCShaderOutput* to, const SCShaderOutput* first, const SCShaderOutput* second,
                uint32_t capacity) {
  const uint32_t size = to->size;
  *to = first ? *first : *second;
  to->size = size;
  if (!first || !second) return;
  auto most = [to, second](uint32_t SCShaderOutput::*field) { to->*field = std::max(to->*field, second->*field); };
  for (uint32_t SCShaderOutput::*field :
       {&SCShaderOutput::NumVgprs, &SCShaderOutput::NumSgprs, &SCShaderOutput::numVgprsReserved,
        &SCShaderOutput::numSgprsReserved, &SCShaderOutput::FirstReservedVgpr, &SCShaderOutput::FirstReservedSgpr,
        &SCShaderOutput::ScratchSize, &SCShaderOutput::LDSByteSize, &SCShaderOutput::auxFlag1,
        &SCShaderOutput::FlatPtr32, &SCShaderOutput::auxFlag2})
    most(field);
  if (second->ScratchSize) to->ScratchWaveOffsetReg = second->ScratchWaveOffsetReg;
  to->codeLenInByte += second->codeLenInByte;
  for (uint32_t i = 0; i < 32; ++i) {
    to->uavReadOnlyUsage[i] = (first->uavReadOnlyUsage[i] | second->uavReadOnlyUsage[i]) &
                              ~(first->uavResourceUsage[i] & ~first->uavReadOnlyUsage[i]) &
                              ~(second->uavResourceUsage[i] & ~second->uavReadOnlyUsage[i]);
    to->uavResourceUsage[i] |= second->uavResourceUsage[i];
  }
  to->texSamplerUsage |= second->texSamplerUsage;
  for (uint32_t i = 0; i < 8; ++i) to->texResourceUsage[i] |= second->texResourceUsage[i];
  for (uint32_t i = 0; i < 4; ++i) to->constBufUsage[i] |= second->constBufUsage[i];
  if (first->launchModeFlags & (SCLaunchExternalInterface | SCLaunchExternalLogicalBinding)) return;   // both have the client's
  if (first->userElementCount + second->userElementCount > capacity) compiler->FatalError(SCFatalUserDataLayout);
  for (uint32_t i = 0; i < second->userElementCount; ++i) {
    UserDataElement& element = to->userElements.ptr[to->userElementCount++] = second->userElements.ptr[i];
    element.start += second->firstUserSgpr - first->firstUserSgpr;
  }
}

// The record of the program in front, with the inputs that the client has mapped.
template <class Record>
SCShaderOutputVS* NewVertexRecord(Compiler* compiler, const Record* client) {
  SCShaderOutputVS* record = NewRecord<SCShaderOutputVS>(compiler, client);
  std::copy(std::begin(client->inputMapping), std::end(client->inputMapping), record->inputMapping);
  return record;
}

template <class Record>
void TakeVertexPart(Record* to, const SCShaderOutputVS* first) {
  to->inputCount = first->inputCount;
  std::copy(std::begin(first->inputMapping), std::end(first->inputMapping), to->inputMapping);
  to->exportVertexSize = first->exportVertexSize, to->vsFlagA = first->vsFlagA;
}

}  // namespace

void Compiler::SeparateHalves() {
  if (!groupCompile || !SCTargetConstants(family).SupportsMergedStages()) return;
  if (const SCShaderOutputLsHs* client = static_cast<SCShaderOutputLsHs*>(stageOutputs[HwLocalHull])) {
    stageOutputs[HwLocal] = NewVertexRecord(this, client);
    stageOutputs[HwHull] = NewRecord<SCShaderOutputHS>(this, client);
  }
  if (const SCShaderOutputEsGs* client = static_cast<SCShaderOutputEsGs*>(stageOutputs[HwExportGeometry])) {
    stageOutputs[HwExport] = NewVertexRecord(this, client);
    stageOutputs[HwGeometry] = NewRecord<SCShaderOutputGS>(this, client);
  }
}

void Compiler::JoinHalves() {
  if (!groupCompile || !SCTargetConstants(family).SupportsMergedStages()) return;
  auto inMode = [this](SCStage stage, uint32_t mode) {
    return stageInputs[stage] && stageInputs[stage]->description->hwStageMode == mode ? stageInputs[stage] : nullptr;
  };
  const SC_SRCSHADER *local = inMode(SCStageVS, 0), *hull = stageInputs[SCStageHS], *geometry = stageInputs[SCStageGS],
                     *before = inMode(SCStageVS, 2) ? inMode(SCStageVS, 2) : inMode(SCStageDS, 2);
  if (local || hull) {
    SCShaderOutputLsHs* to = static_cast<SCShaderOutputLsHs*>(stageOutputs[HwLocalHull]);
    const SCShaderOutputVS* first = local ? static_cast<SCShaderOutputVS*>(stageOutputs[HwLocal]) : nullptr;
    const SCShaderOutputHS* second = hull ? static_cast<SCShaderOutputHS*>(stageOutputs[HwHull]) : nullptr;
    JoinCommon(this, to, first, second, local ? local->description->userElementCapacity : 0);
    if (first) {
      TakeVertexPart(to, first);
      to->vgprCompCnt = first->vgprCompCnt, to->lsStride = first->lsStride;
    }
    if (second) to->hull = second->hull;
  }
  if (before || geometry) {
    SCShaderOutputEsGs* to = static_cast<SCShaderOutputEsGs*>(stageOutputs[HwExportGeometry]);
    const SCShaderOutputVS* first = before ? static_cast<SCShaderOutputVS*>(stageOutputs[HwExport]) : nullptr;
    const SCShaderOutputGS* second = geometry ? static_cast<SCShaderOutputGS*>(stageOutputs[HwGeometry]) : nullptr;
    JoinCommon(this, to, first, second, before ? before->description->userElementCapacity : 0);
    if (first) {
      TakeVertexPart(to, first);
      to->esGsRingItemSize = first->esGsRingItemSize;
      std::copy(std::begin(first->sgpr_mod), std::end(first->sgpr_mod), to->sgpr_mod);
      std::copy(std::begin(first->vgpr_mod), std::end(first->vgpr_mod), to->vgpr_mod);
    }
    if (second) {
      to->geometry = second->geometry;
      const SCShaderOutputVS& copy = second->geometry.copyShader;
      to->PA_CL_VS_OUT_CNTL = copy.PA_CL_VS_OUT_CNTL, to->SPI_VS_OUT_CONFIG = copy.SPI_VS_OUT_CONFIG;
      to->SPI_SHADER_POS_FORMAT = copy.SPI_SHADER_POS_FORMAT, to->VGT_STRMOUT_CONFIG = copy.VGT_STRMOUT_CONFIG;
    }
  }
}

}  // namespace sc
