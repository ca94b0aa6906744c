// The last step of a compile: what the driver must know to start the program goes into the client's output record.
#include <algorithm>
#include <array>

#include "sc/core/cfg.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// ---- The code's checksum: CRC-64/XZ, up to the end of the program or 16 KB

constexpr uint32_t kMostCheckedBytes = 16384;

constexpr std::array<uint64_t, 256> kCrcTable = [] {
  std::array<uint64_t, 256> table = {};
  for (uint32_t i = 0; i < 256; ++i) {
    uint64_t crc = i;
    for (uint32_t bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xC96C5795D7870F42 : 0);
    table[i] = crc;
  }
  return table;
}();

void AddChecksum(SCShaderOutput* output, uint32_t endOfProgram) {
  const uint32_t* code = output->code;
  const uint32_t words = std::min(output->codeLenInByte, kMostCheckedBytes) / 4;
  uint32_t checked = std::find(code, code + words, endOfProgram) - code;
  if (checked < words) ++checked;
  uint64_t crc = ~uint64_t(0);
  for (uint32_t i = 0; i < checked; ++i)
    for (uint32_t byte = 0; byte < 4; ++byte) crc = crc >> 8 ^ kCrcTable[(crc ^ code[i] >> 8 * byte) & 0xFF];
  output->pm4CrcCodeLength = 4 * checked;
  output->pm4Crc = ~crc;
}

// ---- User data

// By first register, then by size.
void SortElements(Vector<UserElementRecord*>& elements) {
  std::stable_sort(elements.begin(), elements.end(), [](const UserElementRecord* a, const UserElementRecord* b) {
    return a->element.start != b->element.start ? a->element.start < b->element.start
                                                : a->element.count() < b->element.count();
  });
}

}  // namespace

uint32_t SCShaderInfo::FillOutput(SCShaderOutput* record) {
  if (compiler->stage() != SCStageCS || mergeIntoOutput) compiler->MissingStep("output record of graphics stages");
  const SCShaderDescription* stage = description();
  const SCWellKnownValues& known = compiler->cfg->known;

  record->code = code;
  record->codeLenInByte = codeLength;
  record->objectHeaderByteSize = 0;
  AddChecksum(record, compiler->targetInfo->GetEndProgramEncoding());
  record->FloatMode = floatMode & 0xFF;
  record->clampMode = floatMode >> 8 & 1;
  record->IeeeMode = floatMode >> 9 & 1;
  record->modeFlag13 = modeFlags >> 13 & 1;
  record->launchModeFlags = stage->launchModeFlags;
  record->hwStageMode = stage->hwStageMode;
  record->firstUserSgpr = compiler->targetInfo->GetMergedStageOffset();

  uint32_t scratch = (compiler->cfg->GetScratchDwords() + 3) & ~3u;
  if (compiler->IsSwitchOn(Switch::FlatScratchWorkaround) && known.flatScratchSetup) scratch += 4;
  record->ScratchSize = stats->MemSizePerThread = scratch;
  record->LDSByteSize = ldsByteSize;
  record->ScratchWaveOffsetReg = scratch ? scratchWaveOffsetSgpr : -1;
  record->secondSpecialReg = secondSpecialSgpr;

  record->userElements = stage->userElements;
  record->extUserElements = stage->extUserElements;
  record->extUserElementCount = known.extUserElementCount;
  if (known.userElementCount) {   // the client's own layout
    record->userElementCount = known.userElementCount;
    for (uint32_t i = 0; i < known.userElementCount; ++i) {
      const UserDataElement& element = record->userElements.ptr[i];
      if (!element.table()) userSgprCount = std::max(userSgprCount, element.start + element.count());
    }
  } else {
    SortElements(userElements);
    uint32_t count = 0;
    for (const UserElementRecord* recorded : userElements) {
      const UserDataElement& element = recorded->element;
      userSgprCount = std::max(userSgprCount, element.start + element.count());
      if (!recorded->emit) continue;
      if (count == stage->userElementCapacity) return SCFatalUserDataLayout;
      record->userElements.ptr[count++] = element;
    }
    record->userElementCount = count;
  }

  record->NumVgprs = numVgprs;
  record->NumSgprs = numSgprs;
  record->FirstReservedVgpr = firstReservedVgpr;
  record->FirstReservedSgpr = firstReservedSgpr;
  record->numVgprsReserved = stage->numVGPRsReserved;
  record->numSgprsReserved = stage->numSGPRsReserved;
  record->auxFlag1 = auxFlag1;
  record->FlatPtr32 = flatPtr32;
  record->auxFlag2 = auxFlag2;

  if (compiler->IsDebugInfoRequested()) {
    record->debugSize = debugSize;
    if (!scratchRecords.empty()) {
      const uint32_t bytes = 4 * scratchRecords.size();
      record->scratchName = "scratch_offset";
      record->scratchRegs = static_cast<uint32_t*>(compiler->AllocZeroed(bytes));
      if (!record->scratchRegs) return SCFatalMemory;
      for (uint32_t i = 0; i < scratchRecords.size(); ++i) record->scratchRegs.ptr[i] = *scratchRecords[i];
      record->scratchRegsSize = bytes;
    }
  }
  for (uint32_t i = 0; i < 32; ++i) {
    record->uavResourceUsage[i] = uavUsed[i];
    record->uavReadOnlyUsage[i] = uavUsed[i] & ~uavWritten[i];
  }
  std::copy(std::begin(reads.constBuffers), std::end(reads.constBuffers), record->constBufUsage);
  if (!(stage->launchModeFlags & (SCLaunchExternalInterface | SCLaunchExternalLogicalBinding))) {
    record->texSamplerUsage = reads.samplers;
    std::copy(std::begin(reads.resources), std::end(reads.resources), record->texResourceUsage);
    std::copy(std::begin(reads.gathered), std::end(reads.gathered), record->fetch4ResourceUsage);
    memcpy(record->resourceKindUsage, reads.kinds, sizeof reads.kinds);
    memcpy(record->channelResourceUsage, reads.channels, sizeof reads.channels);
    std::copy(std::begin(reads.counts), std::end(reads.counts), record->resourceUseCounts);
  }
  return SCFatalNone;
}

uint32_t SCShaderInfoCS::FillOutput(SCShaderOutput* record) {
  if (uint32_t error = SCShaderInfo::FillOutput(record)) return error;
  SCShaderOutputCS* compute = static_cast<SCShaderOutputCS*>(record);
  const uint32_t granule = compiler->targetInfo->GetLdsGranuleLog2();
  compute->size = sizeof *compute;
  SCTargetInfo::CsResources resources = {};
  resources.groupIdX = usesGroupIdX;
  resources.groupIdY = usesGroupIdY;
  resources.groupIdZ = usesGroupIdZ;
  resources.threadIds = threadIdComponents;
  resources.scratch = compute->ScratchSize != 0;
  resources.userSgprs = userSgprCount;
  resources.ldsGranules = (ldsByteSize + (1u << granule) - 1) >> granule;
  resources.groupSize = compiler->cfg->known.fromHardware[HwGroupSize] != nullptr;
  compute->COMPUTE_PGM_RSRC2 = SCTargetInfo::PackCsResources(resources);
  compute->NumGDSBytes = gdsByteSize;
  compute->NumThreadX = numThreadX;
  compute->NumThreadY = numThreadY;
  compute->NumThreadZ = numThreadZ;
  return SCFatalNone;
}

// ---- Graphics stages

uint32_t SCShaderInfoVS::FillOutput(SCShaderOutput* record) { return SCShaderInfo::FillOutput(record); }
uint32_t SCShaderInfoGS::FillOutput(SCShaderOutput* record) { return SCShaderInfo::FillOutput(record); }
uint32_t SCShaderInfoHS::FillOutput(SCShaderOutput* record) { return SCShaderInfo::FillOutput(record); }
uint32_t SCShaderInfoPS::FillOutput(SCShaderOutput* record) { return SCShaderInfo::FillOutput(record); }
void SCShaderInfoVS::WriteInterfaceMappings() { compiler->MissingStep("interface mappings"); }
void SCShaderInfoGS::WriteInterfaceMappings() { compiler->MissingStep("interface mappings"); }
void SCShaderInfoHS::WriteInterfaceMappings() { compiler->MissingStep("interface mappings"); }
void SCShaderInfoPS::WriteInterfaceMappings() { compiler->MissingStep("interface mappings"); }

}  // namespace sc
