// The last step of a compile: what the driver must know to start the program goes into the client's output record.
#include <algorithm>
#include <array>

#include "sc/core/cfg.h"
#include "sc/core/switch_list.h"
#include "sc/target/hw_limits.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// ---- The code's checksum: CRC-64/XZ, up to the end of the program or 16 KB

constexpr uint32_t kMostCheckedBytes = 16384;

// Entry i is what eight single-bit steps make of the byte i, so the checksum can advance a byte at
// a time. Entry 0 is 0. Entry 128 is the polynomial itself: seven shifts bring its one bit to the
// bottom, and the eighth step drops it and folds the polynomial in.
constexpr std::array<uint64_t, 256> kCrcTable = [] {
  std::array<uint64_t, 256> table = {};
  for (uint32_t i = 0; i < 256; ++i) {
    uint64_t crc = i;
    for (uint32_t bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xC96C5795D7870F42 : 0);
    table[i] = crc;
  }
  return table;
}();

// Rounds up to whole granules. With a log2 of 9, 512 bytes give (512 + 511) >> 9 = 1 and 513 give
// 2; 0 stays 0.
uint32_t LdsGranules(const Compiler* compiler, uint32_t bytes) {
  const uint32_t granule = compiler->targetInfo->GetLdsGranuleLog2();
  return (bytes + (1u << granule) - 1) >> granule;
}

// ---- User data

// By first register, then by size.
void SortElements(Vector<UserElementRecord*>& elements) {
  // The sort is stable, so elements that agree in start and size keep the order in which they were
  // recorded.
  std::stable_sort(elements.begin(), elements.end(), [](const UserElementRecord* a, const UserElementRecord* b) {
    return a->element.start != b->element.start ? a->element.start < b->element.start
                                                : a->element.count() < b->element.count();
  });
}

}  // namespace

// Reads the code as it stands at the time of the call. Whoever changes a word of it later must
// call this again, as the pixel stage does after its patches.
void SCShaderInfo::AddChecksum(SCShaderOutput* output) {
  const uint32_t* code = output->code;
  const uint32_t words = std::min(output->codeLenInByte, kMostCheckedBytes) / 4;
  // The end-of-program word itself is covered too: found at index 9, it makes 10 words, or 40
  // bytes. If none is found, the index equals the number of words and must not grow, or the loop
  // would read one word too many.
  uint32_t checked = std::find(code, code + words, SCTargetInfo::GetEndProgramEncoding()) - code;
  if (checked < words) ++checked;
  // The sum starts as all ones and is inverted at the end, as this kind of CRC requires. Each word
  // goes in from its lowest byte up by shifts, so the result doesn't depend on the host's byte
  // order.
  uint64_t crc = ~uint64_t(0);
  for (uint32_t i = 0; i < checked; ++i)
    for (uint32_t byte = 0; byte < 4; ++byte) crc = crc >> 8 ^ kCrcTable[(crc ^ code[i] >> 8 * byte) & 0xFF];
  output->pm4CrcCodeLength = 4 * checked;
  output->pm4Crc = ~crc;
}

namespace {

// With the client's own layout the elements are already there and only their registers are
// counted. Otherwise the elements recorded during the compile are sorted and written out. Both
// ways raise userSgprCount to one past the highest register in use, which the stages pack into
// their resource words afterwards; so this has to run before them.
uint32_t FillUserData(SCShaderInfo* info, SCShaderOutput* record) {
  const SCShaderDescription* stage = info->description();
  const SCWellKnownValues& known = info->compiler->cfg->known;
  record->userElements = stage->userElements;
  record->extUserElements = stage->extUserElements;
  record->extUserElementCount = known.extUserElementCount;
  if (known.userElementCount) {   // the client's own layout
    record->userElementCount = known.userElementCount;
    for (uint32_t i = 0; i < known.userElementCount; ++i) {
      const UserDataElement& element = record->userElements.ptr[i];
      // Elements in a table don't raise the count. One that starts at register 4 and takes 2
      // raises it to 6.
      if (!element.table()) info->userSgprCount = std::max(info->userSgprCount, element.start + element.count());
    }
  } else {
    SortElements(info->userElements);
    uint32_t count = 0;
    for (const UserElementRecord* recorded : info->userElements) {
      const UserDataElement& element = recorded->element;
      // Counted before emit is looked at: an element that isn't reported to the client still
      // occupies its registers.
      info->userSgprCount = std::max(info->userSgprCount, element.start + element.count());
      if (!recorded->emit) continue;
      // Asked before the write, so exactly userElementCapacity elements fit, and one more ends in
      // an error instead of a write past the array.
      if (count == stage->userElementCapacity) return SCFatalUserDataLayout;
      record->userElements.ptr[count++] = element;
    }
    record->userElementCount = count;
  }
  return SCFatalNone;
}

// Both parts are emptied first, so each early return leaves a record that says there is nothing.
// ScratchSize is read from the record, so it must have been set before the call.
void FillDebugInfo(SCShaderInfo* info, SCShaderOutput* record) {
  record->debugText = nullptr, record->debugSize = 0;
  record->scratchRegs = nullptr, record->scratchRegsSize = 0;
  if (!info->compiler->IsDebugInfoRequested()) return;
  if (info->debugObject) {
    record->debugName = ".sc_elf";
    record->debugText = info->debugObject;
    record->debugSize = info->debugSize;
  }
  if (!record->ScratchSize || info->scratchRecords.empty()) return;
  const uint32_t bytes = 4 * info->scratchRecords.size();
  record->scratchRegs = static_cast<uint32_t*>(info->compiler->AllocZeroed(bytes));
  // A failed allocation costs the client this list but doesn't fail the compile: the size is still
  // 0, as it is set only after the list is filled.
  if (!record->scratchRegs) return;
  record->scratchName = "scratch_offset";
  // The records are pointers, and the words behind them are read only here, so changes made since
  // they were recorded are seen.
  for (uint32_t i = 0; i < info->scratchRecords.size(); ++i) record->scratchRegs.ptr[i] = *info->scratchRecords[i];
  record->scratchRegsSize = bytes;
}

void FillResourceUse(const SCShaderInfo* info, SCShaderOutput* record) {
  for (uint32_t i = 0; i < 32; ++i) {
    record->uavResourceUsage[i] = info->uavUsed[i];
    // What is used but not written: used bits 0b0110 with written bits 0b0100 leave 0b0010.
    record->uavReadOnlyUsage[i] = info->uavUsed[i] & ~info->uavWritten[i];
  }
  // Constant buffers are reported in either case; only the numbers further down are withheld from
  // a client with its own layout.
  std::copy(std::begin(info->reads.constBuffers), std::end(info->reads.constBuffers), record->constBufUsage);
  // All zeros. The copies below run in both cases, so the record's fields are cleared rather than
  // left with what they held.
  static constexpr SCShaderInfo::Reads kNone = {};
  constexpr uint32_t kClients = SCLaunchExternalInterface | SCLaunchExternalLogicalBinding;
  const bool isClients = info->description()->launchModeFlags & kClients;
  const SCShaderInfo::Reads& numbers = isClients ? kNone : info->reads;   // in its own layout they would mean nothing
  record->texSamplerUsage = numbers.samplers;
  std::copy(std::begin(numbers.resources), std::end(numbers.resources), record->texResourceUsage);
  std::copy(std::begin(numbers.gathered), std::end(numbers.gathered), record->fetch4ResourceUsage);
  memcpy(record->resourceKindUsage, numbers.kinds, sizeof numbers.kinds);
  memcpy(record->channelResourceUsage, numbers.channels, sizeof numbers.channels);
  std::copy(std::begin(numbers.counts), std::end(numbers.counts), record->resourceUseCounts);
}

}  // namespace

// Fills what all stages have in common. Each stage's own FillOutput calls this first and stops if
// it returns an error, because it then relies on ScratchSize and userSgprCount. The order inside
// matters too: the code's address and length come before the checksum, the scratch size before the
// debug data, and the user data before the transform part that repeats them.
uint32_t SCShaderInfo::FillOutput(SCShaderOutput* record) {
  const SCShaderDescription* stage = description();

  record->code = code;
  record->codeLenInByte = codeLength;
  record->objectHeaderByteSize = 0;
  AddChecksum(record);
  // Bits 0 to 7 are the mode proper, bit 8 is the clamp flag and bit 9 the IEEE flag: 0x2C0 gives
  // FloatMode 0xC0, clampMode 0 and IeeeMode 1.
  record->FloatMode = floatMode & 0xFF;
  record->clampMode = floatMode >> 8 & 1;
  record->IeeeMode = floatMode >> 9 & 1;
  record->modeFlag13 = modeFlags >> 13 & 1;
  record->launchModeFlags = stage->launchModeFlags;
  record->hwStageMode = stage->hwStageMode;
  record->firstUserSgpr = compiler->targetInfo->GetMergedStageOffset();

  // Rounded up to a multiple of four dwords: 5 becomes 8, and 0 stays 0, which is what the later
  // tests for scratch rely on.
  uint32_t scratch = (compiler->cfg->GetScratchDwords() + 3) & ~3u;
  record->ScratchSize = stats->MemSizePerThread = scratch;
  record->LDSByteSize = ldsByteSize;
  // Without scratch memory no register holds an offset, and -1 says so.
  record->ScratchWaveOffsetReg = scratch ? scratchWaveOffsetSgpr : -1;
  record->secondSpecialReg = secondSpecialSgpr;

  if (uint32_t error = FillUserData(this, record)) return error;
  // The assignment yields the record's own part, so the reference writes into the record and not
  // into a copy. The part is cleared for each program, and stays empty for one without a batch
  // size.
  SCTransformShaderDesc& program = record->transform = {};
  if (GetBatchSize()) {
    program.returnAddressSgpr = transformReturnAddress;
    program.scratchOffsetSgpr = record->ScratchWaveOffsetReg;
    // Taken from the record and not from the stage's description, since FillUserData has just
    // settled the count.
    program.userElementCount = record->userElementCount;
    program.userElements = record->userElements;
    program.dataInVgpr = transformDataIn, program.dataInCount = transformDataInCount;
    program.dataOutVgpr = transformDataOut, program.dataOutCount = transformDataOutCount;
    program.scratchSize = scratch;
    std::copy(std::begin(sgprMod), std::end(sgprMod), program.sgprMod);
    std::copy(std::begin(vgprMod), std::end(vgprMod), program.vgprMod);
  }

  record->NumVgprs = numVgprs;
  record->NumSgprs = numSgprs;
  record->FirstReservedVgpr = firstReservedVgpr;
  record->FirstReservedSgpr = firstReservedSgpr;
  record->numVgprsReserved = stage->numVGPRsReserved;
  record->numSgprsReserved = stage->numSGPRsReserved;
  record->auxFlag1 = auxFlag1;
  record->FlatPtr32 = flatPtr32;
  record->auxFlag2 = false;

  FillDebugInfo(this, record);
  FillResourceUse(this, record);
  return SCFatalNone;
}

// The common part goes first: it sets the scratch size and completes the count of user registers,
// and both go into the packed word. The record must really be a compute record, as the cast
// doesn't check it.
uint32_t SCShaderInfoCS::FillOutput(SCShaderOutput* record) {
  if (uint32_t error = SCShaderInfo::FillOutput(record)) return error;
  SCShaderOutputCS* compute = static_cast<SCShaderOutputCS*>(record);
  compute->size = sizeof *compute;
  SCTargetInfo::CsResources resources = {};
  resources.groupIdX = usesGroupIdX;
  resources.groupIdY = usesGroupIdY;
  resources.groupIdZ = usesGroupIdZ;
  resources.threadIds = threadIdComponents;
  resources.scratch = compute->ScratchSize != 0;
  resources.userSgprs = userSgprCount;
  resources.ldsGranules = LdsGranules(compiler, ldsByteSize);
  // The bit is set only if the program has an entry for the group size among its values from the
  // hardware.
  resources.groupSize = compiler->cfg->known.fromHardware[HwGroupSize] != nullptr;
  compute->COMPUTE_PGM_RSRC2 = SCTargetInfo::PackCsResources(resources);
  compute->NumGDSBytes = gdsByteSize;
  compute->NumThreadX = numThreadX;
  compute->NumThreadY = numThreadY;
  compute->NumThreadZ = numThreadZ;
  return SCFatalNone;
}

// ---- Graphics stages

namespace {

// What the next stage, or the client, knows a value by.
uint32_t NameOf(const InterfaceEntry& entry) { return (entry.usage & 0xFF) | (entry.usageIndex & 0xFF) << 8; }

// Orders the pairs by usage, then by index. The name has the usage in its low byte, so the key
// swaps the two: usage 5 with index 2 is 0x0205 in the word and 0x0502 as a key. Bits above the
// name don't count, and pairs of the same name keep their order.
void SortMapping(uint32_t (*mapping)[2], uint32_t count) {
  struct Entry {
    uint32_t words[2];
  };
  // Plain arrays can't be assigned, which sorting needs. A struct of the same layout can, and it
  // keeps both words of a pair together.
  Entry* entries = reinterpret_cast<Entry*>(mapping);
  std::stable_sort(entries, entries + count, [](const Entry& a, const Entry& b) {
    auto key = [](const Entry& e) { return (e.words[0] & 0xFF) << 8 | (e.words[0] >> 8 & 0xFF); };
    return key(a) < key(b);
  });
}

// How many there are.
uint32_t WriteInputMapping(const SCShaderInfo* info, uint32_t (&mapping)[32]) {
  // The client's layout names what it fetches for each of the program's inputs.
  uint32_t count = 0, words[32] = {};
  // The mapping is input and output at once: until the loop ends it holds the client's names,
  // which a later input may still look up. So the new words gather in an array of their own.
  for (uint32_t i = 0; i < info->inputCount; ++i) {
    const InterfaceEntry& entry = info->inputs[i];
    // Skipped inputs leave no gap, so the count returned can be less than inputCount.
    if (!entry.valid || entry.fetchManaged) continue;
    // An index below 32 picks one of the client's words, of which the low 16 bits are the name.
    // Any other input is named by its own usage and index.
    const uint32_t name = entry.usageIndex < 32 ? mapping[entry.usageIndex] & 0xFFFF : NameOf(entry);
    // Name 0x0105, mask 0xF, register 3 and four channels give 0x303F0105. The register has eight
    // bits before the channels begin.
    words[count++] = name | entry.mask << 16 | entry.reg << 20 | entry.channelsMinusOne << 28;
  }
  // All 32 words are copied, so places past the count become 0 and none of the client's names
  // remain there.
  std::copy(std::begin(words), std::end(words), mapping);
  return count;
}

// Who drops outputs that nobody reads goes by these lists.
void WriteUsage(const InputUsage& usage, SCUsageList<1024>* list) {
  // The flag goes along with the entries and doesn't replace them: they are written either way.
  list->unknown = usage.isUnknown;
  list->count = 0;
  // At most 32 · 32 = 1024 entries arise, just as many as the list holds. An element without a
  // channel that is read gets none. Vertex 2, element 3 and mask 0b0011 give 0x00030302.
  for (uint32_t vertex = 0; vertex < 32; ++vertex)
    for (uint32_t element = 0; element < 32; ++element)
      if (const uint32_t mask = usage.channels[vertex][element])
        list->entries[list->count++] = vertex | element << 8 | mask << 16;
}

// Serves both the vertex record and the merged one, which have lists of the same names. For a
// stage other than SCStageDS the lists are left as they are.
template <class Record>
void WritePatchUsage(const SCShaderInfo* info, Record* record) {
  if (info->compiler->stage() != SCStageDS) return;
  WriteUsage(info->inputUsage[InputUsage::Points], &record->controlPoints);
  // Constants belong to the patch and not to a vertex, so row 0 alone is read and the mask moves
  // down to bit 8: element 3 with mask 0xF gives 0x0F03.
  const InputUsage& constants = info->inputUsage[InputUsage::Constants];
  record->patchConstants.unknown = constants.isUnknown;
  record->patchConstants.count = 0;
  for (uint32_t element = 0; element < 32; ++element)
    if (const uint32_t mask = constants.channels[0][element])
      record->patchConstants.entries[record->patchConstants.count++] = element | mask << 8;
}

void WriteOutputMapping(const SCShaderInfo* info, SCShaderOutputVS* vertex) {
  uint32_t count = 0;
  // Starts at 1, so a program with parameter slots reports at least one export even if no output
  // is valid.
  uint32_t slots = 1;
  for (const InterfaceEntry& entry : info->outputs) {
    if (!entry.valid) continue;
    uint32_t* words = vertex->outputMapping[count++];
    words[0] = NameOf(entry) | entry.exportIndex << 16 | uint32_t(entry.d16) << 24 | uint32_t(entry.d16Pair) << 25;
    words[1] = (entry.usageIndex >> 16 & 0xFF) | (info->UsesParamSlots() ? entry.paramSlot << 8 : 0);
    // Outputs may share a slot, so the highest slot counts and not the number of outputs: slots 0,
    // 1 and 1 make 2.
    slots = std::max(slots, entry.paramSlot + 1);
  }
  vertex->outputMappingCount = count;
  vertex->paramExportCount = info->UsesParamSlots() ? slots : count;
  SortMapping(vertex->outputMapping, count);
  // Needs the final export count. Without the switch the flag stays false even when nothing is
  // exported.
  vertex->noExports = !vertex->paramExportCount && info->compiler->IsSwitchOn(Switch::NoDummyExports);
}

// A program that rejects triangles runs where a geometry program would. What it hands on stands where that one's copy
// program has it.
uint32_t FillGroupOutput(const SCShaderInfoVS* info, uint32_t positions, SCShaderOutputEsGs* whole) {
  const Compiler* compiler = info->compiler;
  const SCTargetInfo* target = compiler->targetInfo;
  whole->size = sizeof *whole;
  whole->vsFlagA = info->vsFlagA;
  whole->PA_CL_VS_OUT_CNTL = target->PackVsOutControl(info);
  // The field holds one less than the count, so no export and one export both give 0; parameter
  // slots give a fixed 1.
  whole->SPI_VS_OUT_CONFIG = SCTargetInfo::PackVsOutConfig(
      !info->paramExportCount ? 0 : info->UsesParamSlots() ? 1 : info->paramExportCount - 1);
  whole->SPI_SHADER_POS_FORMAT = SCTargetInfo::PackPositionFormat(positions);
  whole->geometry.vgprCompCnt = 2, whole->geometry.maxOutputVertexCount = 1;
  whole->esGsRingItemSize = 4;
  // Four dwords for each export, with indices from 0: a highest index of 2 gives 4 · 2 + 4 = 12.
  whole->exportVertexSize = 4 * info->maxExportIndex + 4;
  constexpr uint32_t kOwnInputs = 5, kLeastCount = 2;
  // The count is raised to 5 before 5 is taken off, so the unsigned difference can't wrap. A
  // vgprCompCnt of 9 gives 4, and anything up to 7 gives the least value, 2.
  const uint32_t inputs = std::max(std::max(info->vgprCompCnt, kOwnInputs) - kOwnInputs, kLeastCount);
  const bool offChip = compiler->stage() == SCStageDS && compiler->limits->GetStageModeBits();
  whole->geometry.SPI_SHADER_PGM_RSRC2_GS =
      target->PackGsResources(whole->ScratchSize != 0, info->userSgprCount, inputs, offChip) |
      LdsGranules(compiler, info->ldsByteSize) << target->GetLdsSizeShiftMergedExportGeometry();
  std::copy(std::begin(info->sgprMod), std::end(info->sgprMod), whole->sgpr_mod);
  std::copy(std::begin(info->vgprMod), std::end(info->vgprMod), whole->vgpr_mod);
  whole->inputCount = WriteInputMapping(info, whole->inputMapping);
  WritePatchUsage(info, whole);
  SCShaderOutputVS* outputs = &whole->geometry.copyShader;
  WriteOutputMapping(info, outputs);
  // Repeated from the inner record, so it must follow WriteOutputMapping, which computes it.
  whole->noExports = outputs->noExports;
  return SCFatalNone;
}

}  // namespace

// One for the position, one for the miscellaneous vector if it is used, and one for each group of
// four distances with a member in use. Clip and cull distances share eight places, so their masks
// are joined first: clip 0x03 and cull 0x10 give 1 + 1 + 1 = 3 without the miscellaneous vector.
uint32_t SCShaderInfoVS::CountPositionExports() const {
  uint32_t count = 1 + (usesMiscVector != 0);
  const uint32_t distances = clipDistanceMask | cullDistanceMask;
  return count + ((distances & 0x0F) != 0) + ((distances & 0xF0) != 0);
}

uint32_t SCShaderInfoVS::FillOutput(SCShaderOutput* record) {
  if (uint32_t error = SCShaderInfo::FillOutput(record)) return error;
  // In a merged stage the record has another type, so this must branch off before the cast to a
  // vertex record.
  if (UsesMergedStage()) return FillGroupOutput(this, CountPositionExports(), static_cast<SCShaderOutputEsGs*>(record));
  SCShaderOutputVS* vertex = static_cast<SCShaderOutputVS*>(record);
  const SCTargetInfo* target = compiler->targetInfo;
  vertex->size = sizeof *vertex;
  vertex->vsFlagA = vsFlagA;
  vertex->PA_CL_VS_OUT_CNTL = target->PackVsOutControl(this);
  // The field holds one less than there are.
  vertex->SPI_VS_OUT_CONFIG =
      SCTargetInfo::PackVsOutConfig(UsesParamSlots() ? 1 : paramExportCount ? paramExportCount - 1 : 0);
  // The registers that the target keeps are taken off, but no more than there are, or the unsigned
  // difference would wrap: 3 with 1 kept gives 2, and 0 with 1 kept gives 0.
  vertex->vgprCompCnt = vgprCompCnt - std::min(vgprCompCnt, target->GetKeptRegisterCount(true));
  vertex->esGsRingItemSize = esGsRingItemSize;
  vertex->lsStride = lsStride;
  vertex->SPI_SHADER_POS_FORMAT = SCTargetInfo::PackPositionFormat(CountPositionExports());
  vertex->exportVertexSize = 4 * maxExportIndex + 4;
  vertex->keepReuseWithVPAI = keepReuseWithVPAI;
  const SCVertexCopy* copied = compiler->copied;
  const bool hasSeveral = copied && copied->hasSeveral();
  vertex->VGT_STRMOUT_CONFIG = 0;
  if (HasStreamOut() || copied) {
    const uint32_t streams = copied ? copied->streams : 1;
    // Stream 0 also needs the program to stream out, while the others follow the mask alone.
    // Without a copied program the mask is 1, so streams 1 to 3 are off.
    const bool enabled[4] = {HasStreamOut() && streams & 1, bool(streams & 2), bool(streams & 4), bool(streams & 8)};
    // Streams are numbered 0 to 3; a negative rasterStream, for none, is passed on as 4.
    vertex->VGT_STRMOUT_CONFIG = SCTargetInfo::PackStreamOutConfig(
        enabled, rasterStream, rasterStream < 0 ? 4 : rasterStream, copied && compiler->limits->IsStreamMaskMode());
  }
  SCTargetInfo::VsResources resources = {};
  resources.streams = hasSeveral;
  resources.waveCount = compiler->cfg->known.fromHardware[HwWaveCount] != nullptr;
  resources.streamOut = HasStreamOut();
  resources.scratch = vertex->ScratchSize != 0;
  resources.userSgprs = userSgprCount;
  resources.streamOutBuffers = streamOutBufferMask[0];
  resources.paramSlots = UsesParamSlots();
  resources.offChip = compiler->stage() == SCStageDS && compiler->limits->GetStageModeBits();
  vertex->SPI_SHADER_PGM_RSRC2_VS = target->PackVsResources(resources);
  // Room for what one vertex hands on: the driver knows how many a group has.
  const uint32_t room = LdsGranules(compiler, std::max(16 * (maxExportIndex + 1), 4 * int32_t(esGsRingItemSize)));
  // The room takes the larger of two measures: a highest export index of 2 and a ring item of 10
  // give max(16 · 3, 4 · 10) = 48 bytes, rounded up to granules. It goes into one field at most,
  // as the two kinds of stage have it at different places in the word.
  if (IsLocalVertexShader()) vertex->SPI_SHADER_PGM_RSRC2_VS |= room << target->GetLdsSizeShiftLocal();
  else if (!IsHardwareVertexStage() && compiler->limits->TakesVerticesOnChip())
    vertex->SPI_SHADER_PGM_RSRC2_VS |= room << target->GetLdsSizeShiftExport();
  std::copy(std::begin(sgprMod), std::end(sgprMod), vertex->sgpr_mod);
  std::copy(std::begin(vgprMod), std::end(vgprMod), vertex->vgpr_mod);
  WriteInterfaceMappings();
  return SCFatalNone;
}

// Writes through the member output and not through FillOutput's parameter, so the two have to name
// the same record.
void SCShaderInfoVS::WriteInterfaceMappings() {
  SCShaderOutputVS* vertex = static_cast<SCShaderOutputVS*>(output);
  vertex->inputCount = WriteInputMapping(this, vertex->inputMapping);
  WriteOutputMapping(this, vertex);
  WritePatchUsage(this, vertex);
}

uint32_t SCShaderInfoPS::FillOutput(SCShaderOutput* record) {
  if (uint32_t error = SCShaderInfo::FillOutput(record)) return error;
  SCShaderOutputPS* pixel = static_cast<SCShaderOutputPS*>(record);
  const SCShaderDescription* stage = description();
  pixel->size = sizeof *pixel;
  // Input indices start at 0, so a highest index of 3 means four inputs, and -1 means none.
  int32_t count = maxInputIndex + 1;
  if (UsesParamSlots() && !compiler->targetInfo->HasParameterRegion())
    count = std::min(count, 1);  // where all of them lie
  pixel->SPI_PS_INPUT_ADDR = SCTargetInfo::PackPsInputEnables(this);
  pixel->dx9TexCubeMask = dx9TexCubeMask;
  pixel->posFloatLocation = posFloatLocation;
  pixel->SPI_PS_IN_CONTROL = SCTargetInfo::PackPsInputControl(paramGen, false, inputControl, count);
  pixel->runAtSampleRate = sampleIndexRate || positionAtSample || sampleInterpolation;
  SCTargetInfo::DepthControl depth = {};
  depth.stencilTestExport = stencilTestExport;
  depth.stencilOpExport = stencilOpExport;
  depth.depthExport = depthExport && !depthExportSuppressed;
  depth.maskExport = maskExport;
  depth.kill = killUsed;
  depth.earlyDepthStencil = earlyDepthStencil;
  depth.execOnHierFail = execOnHierFail;
  // One number becomes two flags, of which at most one is set; values other than 1 and 2 set
  // neither.
  depth.depthLess = conservativeDepth == 1;
  depth.depthGreater = conservativeDepth == 2;
  depth.pops = popsFlag;
  pixel->DB_SHADER_CONTROL = compiler->targetInfo->PackDepthControl(depth);
  // The index is made of four bits: 8 for depth, 4 for either stencil export, 2 for the mask and 1
  // for alpha. Depth alone is index 8 and gives 1; depth with the mask is index 10 and gives 9.
  constexpr uint8_t kDepthFormats[16] = {0, 3, 9, 9, 2, 9, 9, 9, 1, 3, 9, 9, 2, 9, 9, 9};
  pixel->SPI_SHADER_Z_FORMAT = SCTargetInfo::PackZFormat(
      kDepthFormats[8 * depthExport + 4 * (stencilOpExport || stencilTestExport) + 2 * maskExport + alphaExport]);
  // The channels that each export format writes, as a mask: format 2 gives 3, the first two
  // channels, and format 3 gives 9, the first and the fourth. Formats past the table count as its
  // last entry, and targets that aren't exported keep 0.
  constexpr uint8_t kChannels[10] = {0, 1, 3, 9, 15, 15, 15, 15, 15, 15};
  uint32_t masks[8] = {};
  for (uint32_t t = 0; t < 8; ++t)
    if (colorExportMask >> t & 1) masks[t] = kChannels[std::min(stage->exportFormats[t], 9u)];
  pixel->CB_SHADER_MASK = SCTargetInfo::PackColorMask(masks);
  pixel->SPI_SHADER_PGM_RSRC2_PS =
      compiler->targetInfo->PackPsResources(pixel->ScratchSize, compiler->cfg->known.fromHardware[HwWaveCount],
                                            userSgprCount, LdsGranules(compiler, ldsByteSize));
  memcpy(pixel->exportPatch, exportPatch, sizeof exportPatch);
  memcpy(pixel->exportPatchCount, exportPatchCount, sizeof exportPatchCount);
  for (uint32_t table = 0; table < 2; ++table)
    for (uint32_t i = 0; i < colorCount; ++i) {
      // A patch has a set of words for each format. The set that fits the format of this colour's
      // target is written over the code in place, so the code's length doesn't change.
      const SCExportPatch& patch = exportPatch[table][i];
      const uint32_t words = exportPatchCount[table], format = std::min(stage->exportFormats[colorTarget[i]], 9u);
      // Skips a table without words, a patch whose position is the mark ~0u, and one that would
      // reach past the end of the code. The mark must be tested before the sum, which would wrap
      // and pass: ~0u + 2 is 1.
      if (!words || patch.position == ~0u || patch.position + words > codeLength / 4) continue;
      std::copy_n(patch.words[format], words, code + patch.position);
    }
  // The common part took the checksum before the patches went in, so it is taken again over the
  // final words. Nothing may change the code after this.
  AddChecksum(pixel);
  WriteInterfaceMappings();
  return SCFatalNone;
}

void SCShaderInfoPS::WriteInterfaceMappings() {
  SCShaderOutputPS* pixel = static_cast<SCShaderOutputPS*>(output);
  uint32_t count = 0;
  for (const InterfaceEntry& entry : inputs) {
    if (!entry.valid) continue;
    const bool isFlat = entry.flat || entry.usage == 2 || entry.usage == 3;   // the client decides about colours
    uint32_t* words = pixel->inputMapping[count++];
    // The default value has only bits 28 and 29, so one above 3 would run into the flat flag at
    // bit 30. Name 0x0105, mask 0xF, register 2, default value 1 and flat give 0x502F0105.
    words[0] = NameOf(entry) | entry.mask << 16 | entry.reg << 20 | entry.defaultValue << 28 | uint32_t(isFlat) << 30;
    // Three flags, then the third byte of usageIndex from bit 3 and the slot from bit 11: slot 2
    // with d16 alone gives 0x1002.
    words[1] = uint32_t(entry.custom) | uint32_t(entry.d16) << 1 | uint32_t(entry.d16Pair) << 2 |
               (entry.usageIndex >> 16 & 0xFF) << 3 | entry.paramSlot << 11;
  }
  pixel->inputCount = count;
  SortMapping(pixel->inputMapping, count);
}

// The program that copies its vertices has a record of its own inside, and fills it itself.
uint32_t SCShaderInfoGS::FillOutput(SCShaderOutput* record) {
  if (uint32_t error = SCShaderInfo::FillOutput(record)) return error;
  SCShaderOutputGS* whole = static_cast<SCShaderOutputGS*>(record);
  SCGeometryPart& part = whole->geometry;
  whole->size = sizeof *whole;
  // Set if a stream from 1 to 3 that is in use has another primitive type than stream 0. Types of
  // unused streams don't count.
  bool uniqueTypes = false;
  for (uint32_t stream = 1; stream < 4; ++stream)
    uniqueTypes |= streamMask >> stream & 1 && streamPrimType[stream] != streamPrimType[0];
  part.SPI_SHADER_PGM_RSRC2_GS =
      compiler->targetInfo->PackGsResources(whole->ScratchSize != 0, userSgprCount, 0, false);
  part.VGT_GS_OUT_PRIM_TYPE = SCTargetInfo::PackGsOutPrimType(this, uniqueTypes);
  part.VGT_GS_INSTANCE_CNT = SCTargetInfo::PackGsInstanceCount(instanceCount);
  constexpr uint32_t kAll = 3;                           // the last family's field has two bits
  // Merged stages cap the count at 3, so that 5 can't spill over the field; elsewhere it passes
  // unchanged.
  part.vgprCompCnt = compiler->targetInfo->SupportsMergedStages() ? std::min(gsVgprCompCnt, kAll) : gsVgprCompCnt;
  part.maxOutputVertexCount = maxOutputVertexCount;
  // A stream that isn't in the mask reports 0, whatever its highest index says. One in use with
  // highest index 1 reports 4 · 1 + 4 = 8 dwords.
  for (uint32_t stream = 0; stream < 4; ++stream)
    part.streamVertexSize[stream] = streamMask >> stream & 1 ? 4 * streamMaxExportIndex[stream] + 4 : 0;
  part.gsVsRingItemSize = gsVsRingItemSize;
  part.keepReuseWithVPAI = keepReuseWithVPAI;
  part.gsUseInstanceID = gsUseInstanceID;
  WriteInterfaceMappings();
  return SCFatalNone;
}

uint32_t SCShaderInfoHS::FillOutput(SCShaderOutput* record) {
  if (uint32_t error = SCShaderInfo::FillOutput(record)) return error;
  SCShaderOutputHS* whole = static_cast<SCShaderOutputHS*>(record);
  SCHullPart& part = whole->hull;
  whole->size = sizeof *whole;
  part.SPI_SHADER_PGM_RSRC2_HS = compiler->targetInfo->PackHsResources(whole->ScratchSize != 0, userSgprCount,
                                                                       compiler->limits->GetStageModeBits(), false);
  part.numInputCP = numInputCP, part.numOutputCP = numOutputCP, part.numPatchConst = numPatchConst;
  part.cpStride = cpStride;
  part.numThreadsPerPatch = numThreadsPerPatch;
  constexpr uint32_t kFactorBytes[3] = {8, 16, 24};
  // The domain is used as an index without a check, so it must be 0, 1 or 2; domain 1 gives 16
  // bytes.
  part.tessFactorStride = kFactorBytes[tsDomain];
  part.tsDomain = tsDomain;
  std::copy(std::begin(tessSetting), std::end(tessSetting), part.tessSetting);
  WriteInterfaceMappings();
  return SCFatalNone;
}

void SCShaderInfoGS::WriteInterfaceMappings() {
  // Only the vertices read are listed here; the outputs stand in the record of the program that
  // copies them.
  WriteUsage(inputUsage[InputUsage::Vertices], &static_cast<SCShaderOutputGS*>(output)->geometry.inputs);
}

// What the program reads of its input vertices and what it reads of control points are tracked
// apart and go into separate lists, as the same vertex and element numbers can occur in both.
void SCShaderInfoHS::WriteInterfaceMappings() {
  SCHullPart& part = static_cast<SCShaderOutputHS*>(output)->hull;
  WriteUsage(inputUsage[InputUsage::Vertices], &part.inputs);
  WriteUsage(inputUsage[InputUsage::Points], &part.controlPoints);
}

}  // namespace sc
