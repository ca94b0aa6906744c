// Two programs that run as one stage, compiled together. Each fills a record of its own, the second one first; then the
// client's record says of both what the driver must know. Their code is one already: see SCShaderInfo::RequestCode.
#include <algorithm>
#include <iterator>
#include <type_traits>

#include "sc/core/shader_info.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// The record must last until JoinHalves, and CompileFunctions empties the compile and pass arenas
// after each program, so it lies in the copy arena. Only the part common to all records is taken
// from the client; what a derived record adds has to be copied by the caller.
template <class Record>
Record* NewRecord(Compiler* compiler, const SCShaderOutput* client) {
  Record* record = new (compiler->EnsureArena(Compiler::kCopyArena)) Record();
  static_cast<SCShaderOutput&>(*record) = *client;
  return record;
}

// Goes down through arrays of arrays until it reaches plain words, and joins those bit by bit.
template <class T, size_t N>
void Unite(T (&to)[N], const T (&more)[N]) {
  if constexpr (std::is_array_v<T>) for (size_t i = 0; i < N; ++i) Unite(to[i], more[i]);
  else for (size_t i = 0; i < N; ++i) to[i] |= more[i];
}

// Each counted its own instructions.
void AddCounts(ShaderStats* to, const ShaderStats& more) {
  // Kept because the loop below adds up every word outside the scores, the register counts too.
  // These are then replaced by the larger of the two: 10 and 14 vector registers first become 24,
  // then 14.
  const ShaderStats first = *to;
  // The statistics are taken as a row of 32-bit words that begins at NumInst. A field of another
  // size, or one in front of NumInst, would break the sum.
  uint32_t* const words = &to->NumInst;
  // Words from scheduleScores up to spare18 are not added: they stay those of the first half.
  constexpr uint32_t kScores = offsetof(ShaderStats, scheduleScores) / 4, kBehind = offsetof(ShaderStats, spare18) / 4;
  for (uint32_t i = 0; i < sizeof *to / 4; ++i)
    if (i < kScores || i >= kBehind) words[i] += (&more.NumInst)[i];
  for (uint32_t ShaderStats::*field :
       {&ShaderStats::vectorRegisters, &ShaderStats::scalarRegisters, &ShaderStats::MemSizePerThread})
    to->*field = std::max(first.*field, more.*field);
}

// Layouts of the client name the same data at the same place, but each half may know only a part of it: the list gets
// what both need. Its generic elements stand for whatever registers no other one names. Answers how many are left.
uint32_t UniteLayouts(UserDataElement* to, uint32_t count, const UserDataElement* more, uint32_t moreCount) {
  // The upper eight bits of countAndTable name the table and must survive a change of the count
  // below them.
  constexpr uint32_t kGeneric = 32, kTable = 0xFF000000;
  auto end = [](const UserDataElement& element) { return element.start + element.count(); };
  // The number of registers that both name, zero if they lie in different tables or apart.
  // Registers 4 to 7 and 6 to 9 have two in common.
  auto overlap = [end](const UserDataElement& a, const UserDataElement& b) {
    const uint32_t from = std::max(a.start, b.start), behind = std::min(end(a), end(b));
    return a.table() == b.table() && from < behind ? behind - from : 0;
  };
  for (UserDataElement* element = to; element != to + count; ++element)
    for (const UserDataElement* other = more; other != more + moreCount; ++other) {
      // Only elements of the same class that touch the same registers are taken for the same data.
      // An element that only the other half names is not added to the list.
      if (element->dataClass == kGeneric || element->dataClass != other->dataClass || !overlap(*element, *other))
        continue;
      // The end must be found before start moves, as it is counted from start. Start 4 with count
      // 2 and start 5 with count 3 end at 6 and 8, so the element becomes start 4 with count 4.
      const uint32_t behind = std::max(end(*element), end(*other));
      element->start = std::min(element->start, other->start);
      element->countAndTable = (element->countAndTable & kTable) | (behind - element->start);
    }
  // Comes after the loop above, since elements that grew there may now reach into registers that a
  // generic one still claims.
  for (UserDataElement* generic = to; generic != to + count; ++generic)
    for (const UserDataElement* other = to; other != to + count; ++other) {
      if (generic->dataClass != kGeneric || other->dataClass == kGeneric) continue;
      const uint32_t common = overlap(*generic, *other);
      // An element that starts in front takes the generic one's first registers. With 4 to 7
      // against a generic 6 to 9, two are common, and the generic one is left with 8 and 9.
      if (other->start < generic->start) generic->start += common;
      generic->countAndTable -= common;
    }
  // Only generic elements can vanish; a named one stays even with a count of zero. The others keep
  // their order, and what lies behind the new count has no meaning.
  auto isEmpty = [](const UserDataElement& element) { return element.dataClass == kGeneric && !element.count(); };
  return std::remove_if(to, to + count, isEmpty) - to;
}

// What both ask for, or the one that is there.
void JoinCommon(Compiler* compiler, SCShaderOutput* to, const SCShaderOutput* first, const SCShaderOutput* second,
                const SC_SRCSHADER* firstInput, const SC_SRCSHADER* secondInput) {
  // The next line overwrites the client's record, but the starts and capacities of its constant
  // lists are needed further down.
  const SCShaderOutput client = *to;
  *to = first ? *first : *second;
  // With one half alone its record is the answer as it stands. The inputs may be null up to here,
  // and are used only below.
  if (!first || !second) return;
  // The record already holds the first half's values, so comparing with the second gives the
  // larger of both. Both halves run in the same registers, one after the other, and don't need the
  // sum.
  auto most = [to, second](uint32_t SCShaderOutput::*field) { to->*field = std::max(to->*field, second->*field); };
  for (uint32_t SCShaderOutput::*field :
       {&SCShaderOutput::NumVgprs, &SCShaderOutput::NumSgprs, &SCShaderOutput::numVgprsReserved,
        &SCShaderOutput::numSgprsReserved, &SCShaderOutput::FirstReservedVgpr, &SCShaderOutput::FirstReservedSgpr,
        &SCShaderOutput::ScratchSize, &SCShaderOutput::LDSByteSize, &SCShaderOutput::auxFlag1,
        &SCShaderOutput::FlatPtr32, &SCShaderOutput::auxFlag2})
    most(field);
  // The joined stage is the one that the second half runs as: the hull or the geometry stage.
  to->hwStageMode = second->hwStageMode;
  // The size is already the larger one. Where both use scratch memory, the second half's registers
  // for it are named; if only the first does, its own stay from the copy above.
  if (second->ScratchSize) {
    to->ScratchWaveOffsetReg = second->ScratchWaveOffsetReg;
    to->scratchName = second->scratchName, to->scratchRegs = second->scratchRegs;
    to->scratchRegsSize = second->scratchRegsSize;
  }
  // The lengths add up because the code of both lies in one piece.
  to->codeLenInByte += second->codeLenInByte;
  SCShaderInfo::AddChecksum(to);
  AddCounts(&to->stats, second->stats);
  for (uint32_t i = 0; i < 32; ++i) {
    // A resource stays read-only if a half says so and neither uses it in another way. If the
    // first only reads slots 0 and 1 while the second uses slot 1 without the read-only bit, slot
    // 0 keeps the bit and slot 1 loses it.
    to->uavReadOnlyUsage[i] = (first->uavReadOnlyUsage[i] | second->uavReadOnlyUsage[i]) &
                              ~(first->uavResourceUsage[i] & ~first->uavReadOnlyUsage[i]) &
                              ~(second->uavResourceUsage[i] & ~second->uavReadOnlyUsage[i]);
    to->uavResourceUsage[i] |= second->uavResourceUsage[i];
  }
  to->texSamplerUsage |= second->texSamplerUsage;
  Unite(to->texResourceUsage, second->texResourceUsage), Unite(to->fetch4ResourceUsage, second->fetch4ResourceUsage);
  Unite(to->resourceKindUsage, second->resourceKindUsage), Unite(to->constBufUsage, second->constBufUsage);
  Unite(to->channelResourceUsage, second->channelResourceUsage), Unite(to->bindingUsage, second->bindingUsage);
  Unite(to->fConstantUsage, second->fConstantUsage), Unite(to->iConstantUsage, second->iConstantUsage);
  Unite(to->bConstantUsage, second->bConstantUsage), Unite(to->fArrayConstantUsage, second->fArrayConstantUsage);
  // These are numbers of uses, not sets of bits, and so are added.
  for (uint32_t i = 0; i < std::size(to->resourceUseCounts); ++i) to->resourceUseCounts[i] += second->resourceUseCounts[i];
  // The second half's constants come first in the client's lists: see Compiler::BeginConstantLists.
  for (uint32_t i = 0; i < 3; ++i) {
    // The copy of the first half brought its own view of the lists. Both together start where the
    // client's lists start: with 3 constants of the second and 2 of the first, the count is 5 from
    // there.
    to->internalConsts[i] = client.internalConsts[i], to->definedConsts[i] = client.definedConsts[i];
    to->internalConstCapacity[i] = client.internalConstCapacity[i];
    to->definedConstCapacity[i] = client.definedConstCapacity[i];
    to->internalConstCount[i] += second->internalConstCount[i], to->definedConstCount[i] += second->definedConstCount[i];
  }
  // With an external layout the registers are fixed beforehand, so nothing is appended: the second
  // half's list is united in place with the first's.
  if (first->launchModeFlags & (SCLaunchExternalInterface | SCLaunchExternalLogicalBinding)) {
    to->userElements = second->userElements, to->extUserElements = second->extUserElements;
    to->userElementCount = UniteLayouts(second->userElements, second->userElementCount, first->userElements,
                                        first->userElementCount);
    to->extUserElementCount = UniteLayouts(second->extUserElements, second->extUserElementCount, first->extUserElements,
                                           first->extUserElementCount);
    // Uniting may have dropped elements. A description that points to the same list must learn the
    // new count, or its owner would go on to read what lies behind the end.
    for (SCShaderDescription* owner : {firstInput->description.ptr, secondInput->description.ptr}) {
      if (owner->userElements == to->userElements) owner->userElementCapacity = to->userElementCount;
      if (owner->extUserElements == to->extUserElements) owner->extUserElementCount = to->extUserElementCount;
    }
    return;
  }
  // Otherwise each half made a list of its own, and the second's is appended to the first's. The
  // test comes before the first write; the list must have room for both.
  if (first->userElementCount + second->userElementCount > firstInput->description->userElementCapacity)
    compiler->FatalError(SCFatalUserDataLayout);
  for (uint32_t i = 0; i < second->userElementCount; ++i) {
    UserDataElement& element = to->userElements.ptr[to->userElementCount++] = second->userElements.ptr[i];
    // Starts count from each half's own first user register, and the joined list counts from the
    // first half's. If the halves begin at 8 and 12, start 2 of the second becomes 6.
    element.start += second->firstUserSgpr - first->firstUserSgpr;
  }
}

// The register that starts both programs: private memory if one of them has any, and user data up to the last one's end.
uint32_t JoinResources(uint32_t own, const SCShaderOutput* second, uint32_t ofFirst, const SCShaderOutputVS* first) {
  // The number of user registers has six bits in two places: the lower five from bit 1 on, the
  // sixth in bit 28. So 35 is stored as 3 in the lower field with bit 28 set.
  constexpr uint32_t kScratch = 1, kUserData = 31 << 1 | 1 << 28;
  auto count = [](uint32_t resources) { return (resources >> 1 & 31) | (resources >> 28 & 1) << 5; };
  // If the second half's data lies in memory and both begin at the same register, it adds no
  // registers, and the first half's count decides.
  const bool isInMemory = second->launchModeFlags & SCLaunchHsGsDataInMemory && second->firstUserSgpr == first->firstUserSgpr;
  // Counted from the first half's start: if that is 8, and the second has 10 registers from 12 on,
  // the end is at 14, which wins over 6 of the first half's own.
  const uint32_t behind = isInMemory ? 0 : second->firstUserSgpr - first->firstUserSgpr + count(own),
                 users = std::max(count(ofFirst), behind);
  return (own & ~kUserData) | (ofFirst & kScratch) | (users & 31) << 1 | (users >> 5) << 28;
}

// Local memory that one vertex needs, in the register's units.
uint32_t RoomOfVertex(uint32_t family, const SCShaderOutputVS* first) {
  // Serves both pairs, so it takes the larger of two sizes, of which one is for the local and one
  // for the export program. The result is rounded up: with a granule of 128 bytes, 40 dwords are
  // 160 bytes and take 2 units.
  const uint32_t granule = SCTargetConstants(family).GetLdsGranuleLog2();
  const uint32_t dwords = std::max(first->exportVertexSize, first->esGsRingItemSize);
  return (4 * dwords + (1u << granule) - 1) >> granule;
}

// The record of the program in front, with the inputs that the client has mapped.
template <class Record>
SCShaderOutputVS* NewVertexRecord(Compiler* compiler, const Record* client) {
  // NewRecord copies only the common part, and the mapping isn't in it. Without this the front
  // program would not see what the client has set.
  SCShaderOutputVS* record = NewRecord<SCShaderOutputVS>(compiler, client);
  std::copy(std::begin(client->inputMapping), std::end(client->inputMapping), record->inputMapping);
  return record;
}

template <class Record>
void TakeVertexPart(Record* to, const SCShaderOutputVS* first) {
  // The way back from NewVertexRecord, with what the program has found out about its inputs added.
  to->inputCount = first->inputCount;
  std::copy(std::begin(first->inputMapping), std::end(first->inputMapping), to->inputMapping);
  to->exportVertexSize = first->exportVertexSize, to->vsFlagA = first->vsFlagA;
}

// A program that rejects triangles is both halves: it fills the client's record itself.
bool HasBothHalves(Compiler* compiler) {
  // SeparateHalves and JoinHalves both ask this, and must get the same answer: if the client's
  // record was not separated, joining would read it as two records and overwrite it with itself.
  for (const SCStage stage : {SCStageVS, SCStageDS}) {
    const SC_SRCSHADER* input = compiler->stageInputs[stage];
    if (!input || !input->description->RunsOnExportStage() || !input->description->RejectsTriangles()) continue;
    // Such a program takes the place of the geometry half too, so a geometry program beside it has
    // nowhere to go.
    if (compiler->stageInputs[SCStageGS]) compiler->FatalError(SCFatalProgram);
    return true;
  }
  return false;
}

}  // namespace

// Runs at the start of each attempt. The client's records stay in the slots of the merged stages,
// and only those of the single stages are replaced, so another attempt gets fresh records from the
// same source.
void Compiler::SeparateHalves() {
  if (!groupCompile || !SCTargetConstants(family).SupportsMergedStages()) return;
  if (const SCShaderOutputLsHs* client = static_cast<SCShaderOutputLsHs*>(stageOutputs[HwLocalHull])) {
    stageOutputs[HwLocal] = NewVertexRecord(this, client);
    stageOutputs[HwHull] = NewRecord<SCShaderOutputHS>(this, client);
  }
  const SCShaderOutputEsGs* client = static_cast<SCShaderOutputEsGs*>(stageOutputs[HwExportGeometry]);
  if (client && !HasBothHalves(this)) {
    stageOutputs[HwExport] = NewVertexRecord(this, client);
    stageOutputs[HwGeometry] = NewRecord<SCShaderOutputGS>(this, client);
  }
}

// Runs only when all programs are through: an attempt that ends early leaves the client's merged
// records without a joined result.
void Compiler::JoinHalves() {
  const SCTargetConstants target(family);
  if (!groupCompile || !target.SupportsMergedStages()) return;
  // The vertex and domain programs can run in several places, so the stage alone doesn't tell
  // whether one is the front half here; its mode does.
  auto inMode = [this](SCStage stage, uint32_t mode) {
    return stageInputs[stage] && stageInputs[stage]->description->hwStageMode == mode ? stageInputs[stage] : nullptr;
  };
  const SC_SRCSHADER *local = inMode(SCStageVS, SCModeLocal), *hull = stageInputs[SCStageHS],
                     *geometry = stageInputs[SCStageGS], *before = inMode(SCStageVS, SCModeExport);
  // The half in front of the geometry program is the vertex program, or the domain program if the
  // vertex program doesn't run in export mode.
  if (!before) before = inMode(SCStageDS, SCModeExport);
  if (local || hull) {
    SCShaderOutputLsHs* to = static_cast<SCShaderOutputLsHs*>(stageOutputs[HwLocalHull]);
    const SCShaderOutputVS* first = local ? static_cast<SCShaderOutputVS*>(stageOutputs[HwLocal]) : nullptr;
    const SCShaderOutputHS* second = hull ? static_cast<SCShaderOutputHS*>(stageOutputs[HwHull]) : nullptr;
    JoinCommon(this, to, first, second, local, hull);
    // The size must be that of the merged record, whatever the common part of a half's record
    // said.
    to->size = sizeof *to;
    if (first) {
      TakeVertexPart(to, first);
      to->vgprCompCnt = first->vgprCompCnt, to->lsStride = first->lsStride;
    }
    if (second) to->hull = second->hull;
    // Must follow the copy of the hull part, which would overwrite the joined register. With one
    // half alone there is nothing to join, and the register stays as that half set it.
    if (first && second)
      to->hull.SPI_SHADER_PGM_RSRC2_HS =
          JoinResources(second->hull.SPI_SHADER_PGM_RSRC2_HS, second, first->SPI_SHADER_PGM_RSRC2_VS, first) |
          RoomOfVertex(family, first) << target.GetLdsSizeShiftMergedLocalHull();
  }
  // A program that is both halves has filled the client's record directly, and there is nothing to
  // bring together.
  if ((before || geometry) && !HasBothHalves(this)) {
    SCShaderOutputEsGs* to = static_cast<SCShaderOutputEsGs*>(stageOutputs[HwExportGeometry]);
    const SCShaderOutputVS* first = before ? static_cast<SCShaderOutputVS*>(stageOutputs[HwExport]) : nullptr;
    const SCShaderOutputGS* second = geometry ? static_cast<SCShaderOutputGS*>(stageOutputs[HwGeometry]) : nullptr;
    JoinCommon(this, to, first, second, before, geometry);
    to->size = sizeof *to;
    if (first) {
      TakeVertexPart(to, first);
      to->esGsRingItemSize = first->esGsRingItemSize;
      to->patchConstants = first->patchConstants, to->controlPoints = first->controlPoints;
      std::copy(std::begin(first->sgpr_mod), std::end(first->sgpr_mod), to->sgpr_mod);
      std::copy(std::begin(first->vgpr_mod), std::end(first->vgpr_mod), to->vgpr_mod);
    }
    if (second) {
      to->geometry = second->geometry;
      // The copy program was compiled right after the geometry program, into the record inside
      // this one. It is what feeds the rasterizer, so the registers for positions and outputs come
      // from it.
      const SCShaderOutputVS& copy = second->geometry.copyShader;
      to->PA_CL_VS_OUT_CNTL = copy.PA_CL_VS_OUT_CNTL, to->SPI_VS_OUT_CONFIG = copy.SPI_VS_OUT_CONFIG;
      to->SPI_SHADER_POS_FORMAT = copy.SPI_SHADER_POS_FORMAT, to->VGT_STRMOUT_CONFIG = copy.VGT_STRMOUT_CONFIG;
    }
    if (first && second) {
      // The first half's input count goes to bit 16 and up, and its off-chip bit moves from 7 to
      // 18. A count of 3 with that bit set gives 0x70000. The values are joined by or, so the
      // count must stay below 4.
      constexpr uint32_t kInputs = 16, kOffChip = 18, kOffChipOfDomain = 7;
      const uint32_t ofFirst = first->SPI_SHADER_PGM_RSRC2_VS;
      to->geometry.SPI_SHADER_PGM_RSRC2_GS =
          JoinResources(second->geometry.SPI_SHADER_PGM_RSRC2_GS, second, ofFirst, first) |
          first->vgprCompCnt << kInputs | (ofFirst >> kOffChipOfDomain & 1) << kOffChip |
          RoomOfVertex(family, first) << target.GetLdsSizeShiftMergedExportGeometry();
    }
  }
}

}  // namespace sc
