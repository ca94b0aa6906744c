/*
 * Gathers facts about one stage while it is compiled. Create picks the class for the stage, and
 * passes then fill fixed tables and bit sets through the recording methods; a full table or a view
 * out of range ends the compile instead of returning an error. RequestCode finds the place for the
 * machine code in the client's records and joins the halves of a merged stage. For pixel programs,
 * ClearInputUsage drops inputs and AssignInputSlots numbers the registers of those that remain.
 */
#include "sc/core/shader_info.h"

#include "sc/core/inst_classes.h"
#include "sc/core/retry.h"
#include "sc/core/switch_list.h"
#include "sc/target/hw_limits.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

template <uint32_t capacity>
InterfaceEntry* NewEntry(Compiler* compiler, InterfaceEntry (&table)[capacity], uint32_t& count, uint32_t mask) {
  if (count == capacity) compiler->FatalError(SCFatalProgram);
  InterfaceEntry* entry = &table[count++];
  *entry = {};
  entry->valid = true;
  entry->mask = mask;
  // Counts the channels rather than looking for the highest: mask 0b1011 gives 2.
  entry->channelsMinusOne = __builtin_popcount(mask) - 1;
  return entry;
}

}  // namespace

SCShaderInfo* SCShaderInfo::Create(Compiler* compiler) {
  Arena* arena = compiler->compileArena();
  switch (compiler->stage()) {
    case SCStageVS: return new (arena) SCShaderInfoVS(compiler);
    case SCStagePS: return new (arena) SCShaderInfoPS(compiler);
    case SCStageGS: return new (arena) SCShaderInfoGS(compiler);
    case SCStageCS: return new (arena) SCShaderInfoCS(compiler);
    case SCStageHS: return new (arena) SCShaderInfoHS(compiler);
    case SCStageDS: return new (arena) SCShaderInfoDS(compiler);
  }
  compiler->FatalError(SCFatalInternal);
}

SCShaderInfo::SCShaderInfo(Compiler* c)
    : compiler(c),
      userElements(c->compileArena()),
      scratchRecords(c->compileArena()) {
  constexpr uint32_t kClamp = 1 << 8;
  // With both denormal switches on, this is 0x100 | 0x30 | 0xC0 = 0x1F0; the rounding bits stay 0.
  floatMode = kClamp | (c->IsSwitchOn(Switch::KeepF32Denorms) ? 3 << 4 : 0) |
              (c->IsSwitchOn(Switch::KeepF64Denorms) ? 3 << 6 : 0);
  modeFlags = c->IsSwitchOn(Switch::ClampF16Overflow) ? 1 << 13 : 0;
  output = c->GetStageOutputRecord();
  if (output) {
    stats = &output->stats;
    *stats = {};
  }
}

bool SCShaderInfo::AllowsInstInCurrentMode(const SCInst* inst) const {
  if (compiler->IsSwitchOn(Switch::NonIeee)) return false;
  // In reduced mode the mark is read from vector ALU instructions alone, so the answer for others
  // is no.
  return !inReducedMode || (inst->IsVectorAlu() && inst->AsVectorAlu()->precise);
}

// ---- Recording

void SCShaderInfo::AddInterfaceEntry(uint32_t exportIndex, uint32_t usage, uint32_t usageIndex, uint32_t mask,
                                     bool d16, bool d16Pair, uint32_t paramSlot) {
  InterfaceEntry* entry = NewEntry(compiler, outputs, outputCount, mask);
  entry->exportIndex = exportIndex;
  entry->usage = usage;
  entry->usageIndex = usageIndex;
  entry->d16 = d16;
  entry->d16Pair = d16Pair;
  entry->paramSlot = paramSlot;
}

void SCShaderInfo::AddPixelInput(uint32_t attribute, uint32_t usage, uint32_t usageIndex, bool flat, bool custom,
                                 uint32_t mask, uint32_t defaultValue, bool d16, bool d16Pair, uint32_t paramSlot) {
  InterfaceEntry* entry = NewEntry(compiler, inputs, inputCount, mask);
  entry->reg = attribute;
  entry->usage = usage;
  entry->usageIndex = usageIndex;
  entry->flat = flat;
  entry->custom = custom;
  entry->defaultValue = defaultValue;
  entry->d16 = d16;
  entry->d16Pair = d16Pair;
  entry->paramSlot = paramSlot;
}

void SCShaderInfo::AddVertexInput(uint32_t usage, uint32_t usageIndex, uint32_t reg, uint32_t channelsMinusOne,
                                  uint32_t mask, bool fetchManaged) {
  InterfaceEntry* entry = NewEntry(compiler, inputs, inputCount, mask);
  entry->usage = usage;
  entry->usageIndex = usageIndex;
  entry->reg = reg;
  // Replaces the count that NewEntry took from the mask, so the two may differ.
  entry->channelsMinusOne = channelsMinusOne;
  entry->fetchManaged = fetchManaged;
}

void SCShaderInfo::MarkUavUse(uint32_t view, bool written) {
  if (view >= 32 * 32) compiler->FatalError(SCFatalProgram);
  // View 37 is bit 5 of word 1. A written view counts as used, too.
  uavUsed[view / 32] |= 1u << view % 32;
  if (written) uavWritten[view / 32] |= 1u << view % 32;
}

bool SCShaderInfo::IsSharedInput(const SCInst* input) const {
  // Holds on either side of the call: the kernel is known by its switch and stage, the vertex
  // program by a batch size other than 0.
  const bool calls = compiler->IsSwitchOn(Switch::BatchOfVertices) && compiler->stage() == SCStageCS;
  return input->opcode == op::INPUT_VALUE && input->flags & SCFlagKeep && input->GetDst()->kind == kind::Sgpr &&
         (calls || GetBatchSize());
}

void SCShaderInfo::MarkModifiedRegisters(uint32_t first, uint32_t count, bool scalar) {
  assert(first + count <= (scalar ? 128 : 256));
  uint32_t* words = scalar ? sgprMod : vgprMod;
  for (uint32_t reg = first; reg < first + count; ++reg) words[reg / 32] |= 1u << reg % 32;
}

void SCShaderInfo::AddUserElement(const UserDataElement& element, bool flag, bool emit) {
  userElements.PushBack(new (compiler->compileArena()) UserElementRecord{element, flag, emit});
}

uint32_t* SCShaderInfo::RequestCode(uint32_t bytes) {
  if (!output) compiler->FatalError(SCFatalMemory);
  // The client knows its buffers by their places in its own records.
  SCWidePointer<uint32_t>* slot = &output->code;
  if (compiler->groupCompile && compiler->targetInfo->SupportsMergedStages()) {
    SCShaderOutput* const* records = compiler->stageOutputs;
    // Both halves of a merged stage share one slot in the merged record. The program that copies
    // vertices has a slot of its own there, so it is asked about before output is compared.
    if (compiler->copied) slot = &static_cast<SCShaderOutputEsGs*>(records[HwExportGeometry])->geometry.copyShader.code;
    else if (output == records[HwLocal] || output == records[HwHull]) slot = &records[HwLocalHull]->code;
    else if (output == records[HwExport] || output == records[HwGeometry]) slot = &records[HwExportGeometry]->code;
  }
  // One buffer a place: the second half's goes back before both programs get theirs.
  SCShaderOutput* second = compiler->GetSecondHalf();
  const uint32_t behind = second ? second->codeLenInByte : 0;
  Vector<uint8_t> copy(compiler->passArena());
  copy.Resize(behind);
  if (second) {
    // Must come before ReturnCode, after which the old buffer is no longer ours to read.
    std::copy_n(reinterpret_cast<const uint8_t*>(second->code.ptr), behind, copy.begin());
    compiler->retry->ReturnCode(compiler, second->code.ptr);
  }
  // With 0x200 bytes here and 0x300 of the second half, this asks for 0x500 and the second half
  // goes to offset 0x200. The caller writes its own code from the start.
  void* buffer = compiler->retry->RequestCode(compiler, bytes + behind, slot);
  std::copy_n(copy.begin(), behind, static_cast<uint8_t*>(buffer) + bytes);
  return static_cast<uint32_t*>(buffer);
}

void SCShaderInfoGS::MarkStreamExport(uint32_t stream, uint32_t index) {
  streamExportMask[stream] |= 1u << index;
  // The cast matters: compared as unsigned, the initial -1 would be the largest number, and no
  // index would exceed it.
  if (int32_t(index) > streamMaxExportIndex[stream]) streamMaxExportIndex[stream] = index;
}

// ---- Questions about the stage

bool SCShaderInfo::UsesParamSlots() const {
  return description()->stageFlags & SCStageFlagParamSlots && compiler->targetInfo->AllowsParamMemoryStage();
}

bool SCShaderInfo::UsesMergedStage() const {
  return compiler->targetInfo->HasMergedStageFields() && description()->RejectsTriangles();
}

uint32_t SCShaderInfo::GetThreadsPerGroup() const {
  constexpr uint32_t kWaves = 4;                 // at most
  return description()->waveSize * (UsesMergedStage() ? kWaves : 1);
}

uint32_t SCShaderInfoCS::GetThreadsPerGroup() const {
  // X has no substitute: undeclared, it makes the product 0, which stands for unknown. Sizes 8, 0,
  // 0 give 8.
  return numThreadX * (numThreadY ? numThreadY : 1) * (numThreadZ ? numThreadZ : 1);
}

// ---- Constructors of the stages

SCShaderInfoPS::SCShaderInfoPS(Compiler* c) : SCShaderInfo(c) {
  for (SCExportPatch(&patches)[8] : exportPatch)
    for (SCExportPatch& patch : patches) {
      // The array has no initial values in the class, so they are set here; words that no pass
      // fills in stay no-ops.
      patch.position = ~0u;
      for (uint32_t(&words)[10] : patch.words)
        for (uint32_t& word : words) word = SCTargetConstants(c->family).GetNopEncoding();
    }
}

uint32_t SCShaderInfoPS::AssignInputSlots(int32_t registers[15]) {
  // The hardware wants to deliver some weights; for w of the position, some in perspective.
  constexpr uint32_t kCenter = 1 << 1, kPerspective = 0x47, kW = 1 << 3;
  // The perspective bits are slots 8, 9, 10 and 14. If w is in use with linear weights only,
  // center joins the mask for good and takes two registers of its own.
  if (!interpolationMask || (positionMask & kW && !(interpolationMask & kPerspective))) interpolationMask |= kCenter;
  for (uint32_t i = 0; i < 15; ++i) registers[i] = -1;
  uint32_t next = 0;
  auto take = [&](bool used, uint32_t slot, uint32_t width) {
    if (used) registers[slot] = next, next += width;
  };
  // Slot 14 goes before the linear weights and takes three registers, the others two. With
  // interpolationMask 2 and x, w and front face in use, slot 9 gets register 0, slot 0 gets 2,
  // slot 3 gets 3, slot 6 gets 4, and the answer is 5.
  for (uint32_t slot : {8, 9, 10, 14, 11, 12, 13}) take(interpolationMask >> (slot - 8) & 1, slot, slot == 14 ? 3 : 2);
  take(lineStipple, 4, 1);
  for (uint32_t slot = 0; slot < 4; ++slot) take(positionMask >> slot & 1, slot, 1);
  take(frontFace, 6, 1);
  take(ancillary, 7, 1);
  take(sampleCoverage, 5, 1);
  return next;
}

// Changes only the record of use: registers move when AssignInputSlots runs again, which puts
// center back if no weight is left.
void SCShaderInfoPS::ClearInputUsage(uint32_t slot) {
  switch (slot) {
    case 0: case 1: case 2: case 3: positionMask &= ~(1u << slot); break;
    case 4: lineStipple = false; break;
    case 5: sampleCoverage = false; break;
    case 6: frontFace = false; break;
    case 7: ancillary = sampleIndexRate = false; break;
    case 8: case 9: case 10: case 11: case 12: case 13: case 14:
      interpolationMask &= ~(1u << (slot - 8));
      // 0x9 is the two sample weights, perspective and linear; the flag stays while either is in
      // use.
      if (!(interpolationMask & 0x9)) sampleInterpolation = false;
      break;
  }
}

// Makes no exception for precise instructions: in reduced mode this says no, while
// AllowsInstInCurrentMode may still say yes to one of them.
bool SCShaderInfo::AllowsEveryInst() const { return !inReducedMode && !compiler->IsSwitchOn(Switch::NonIeee); }

bool SCShaderInfo::IsDispatchDrawVertexShader() const {
  return HwLimits(compiler, compiler->family).IsTransformStage();
}

}  // namespace sc
