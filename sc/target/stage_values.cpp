// What a hardware stage starts with: the values in its first registers, and the hardware registers that the
// driver writes to set it up.
//
// Chips with merged stages run two stages of the pipeline as one: vertex shaders together with the hull or geometry
// shader that they feed. The second stage's inputs then come first, two vector registers for a hull shader and
// five for a geometry shader, and those of the first stage follow.
#include "sc/core/cfg.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// A field of a register: the low bits of a value, at a place.
uint32_t Field(uint32_t value, uint32_t first, uint32_t width) { return (value & ((1u << width) - 1)) << first; }
uint32_t Flag(bool on, uint32_t bit) { return uint32_t(on) << bit; }

uint32_t UserSgprs(uint32_t count) { return Field(count, 1, 5); }
uint32_t UserSgprsBit5(uint32_t count) { return Field(count >> 5, 28, 1); }

}  // namespace

// ---- Inputs

uint32_t SCTargetInfo::GetInputVgprCount() const {
  if (!SupportsMergedStages()) return stage() == SCStageVS || stage() == SCStageDS ? 4 : 8;
  return mode() == SCModeLocal ? 6 : RunsOnExportStage() ? 9 : mode() == SCModeGeometry ? 5 : 4;
}

uint32_t SCTargetInfo::GetMergedStageOffset() const {
  if (!SupportsMergedStages()) return 0;
  switch (stage()) {
    case SCStageVS: return mode() == SCModeLocal || RunsOnExportStage() ? 8 : 0;
    case SCStageDS: return RunsOnExportStage() ? 8 : 0;
    case SCStageHS: case SCStageGS: return compiler_->IsSwitchOn(Switch::SplitUserData) ? kSecondUserSgpr : 8;
  }
  return 0;
}

uint32_t SCTargetInfo::GetMostUserSgprs() const {
  if (GetMergedStageOffset() && compiler_->IsSwitchOn(Switch::SplitUserData)) return kSplitUserSgprs;
  const bool hasSixthBit = SupportsMergedStages() && stage() != SCStageCS;
  return hasSixthBit ? 63 : 31;
}

uint32_t SCTargetInfo::GetUserDataLimit() const { return std::min(desc()->numUserDataAvailable, GetMostUserSgprs()); }

SCTargetInfo::Half SCTargetInfo::GetHalf() const {
  if (!SupportsMergedStages() || stage() == SCStageCS || stage() == SCStagePS) return Half::Whole;
  if (compiler_->shaderInfo->UsesMergedStage()) return Half::Whole;
  if (stage() == SCStageHS || stage() == SCStageGS) return Half::Second;
  const bool isFirst =
      (stage() == SCStageVS && mode() == SCModeLocal) || ((stage() == SCStageVS || stage() == SCStageDS) && RunsOnExportStage());
  return isFirst ? Half::First : Half::Whole;
}

uint32_t SCTargetInfo::GetKeptRegisterCount(bool vector) const {
  if (GetHalf() != Half::First) return 0;
  return !vector ? 8 + compiler_->GetSecondHalfUserSgprs() : mode() == SCModeLocal ? 2 : 5;
}

SCTargetInfo::Place SCTargetInfo::LocateSystemValue(uint32_t index) const {
  bool merges = SupportsMergedStages();
  switch (stage()) {
    case SCStageVS: {
      int32_t first = !merges ? 0 : mode() == SCModeLocal ? 2 : RunsOnExportStage() ? 5 : 0;
      if (index == 0) return {2};
      if (index == 3) return {first};
      if (index == 4) return {first + 1};
      if (index == 6) return {first + 3};
      break;
    }
    case SCStageDS: {
      int32_t first = merges && RunsOnExportStage() ? 5 : 0;
      if (index == 16) return {first};
      if (index == 17) return {first + 1};
      if (index == 1) return {first + 2};
      if (index == 18) return {first + 3};
      if (index == 0) return {3};
      break;
    }
    case SCStageHS:
      if (index == 0) return {merges && compiler_->shaderInfo->UsesMergedStage() ? 2 : 0};
      if (index == 1) return {1, 0, 8};
      if (index == 2) return {1, 8, 5};
      if (index == 18) return {0};
      break;
    case SCStageGS: {
      // 9 to 14: offsets of the primitive's vertices; 15: the instance
      constexpr int8_t kPlain[7] = {0, 1, 3, 4, 5, 6, 7}, kPairs[3] = {0, 1, 4};
      if (index == 0) return {2};
      if (index < 9 || index > 15) break;
      if (!merges) return {kPlain[index - 9]};
      if (index == 15) return {3};
      return {kPairs[(index - 9) / 2], index % 2 ? 0u : 16u, 16};
    }
  }
  return {};
}

// ---- What the stage is

bool SCTargetInfo::AllowsParamMemoryStage() const {
  return stage() == SCStageVS || stage() == SCStagePS ||
         (SupportsMergedStages() && (stage() == SCStageGS || stage() == SCStageDS));
}

// ---- Hardware registers

uint32_t SCTargetInfo::PackVsOutControl(const SCShaderInfoVS* info) const {
  uint32_t distances = info->clipDistanceMask | info->cullDistanceMask;
  return Field(info->clipDistanceMask, 0, 8) | Field(info->cullDistanceMask, 8, 8) | Flag(info->writesPointSize, 16) |
         Flag(info->writesEdgeFlag, 17) | Flag(info->writesRenderTargetIndex, 18) |
         Flag(info->writesViewportIndex, 19) | Flag(info->usesMiscVector, 21) | Flag(distances & 0x0F, 22) |
         Flag(distances & 0xF0, 23) | Flag(info->usesMiscVector, 24) |
         Flag(ExportsObjectIds() && info->writesObjPrimId, 27);
}

uint32_t SCTargetInfo::PackVsResources(const VsResources& r) const {
  uint32_t value = Flag(r.scratch, 0) | UserSgprs(r.userSgprs) | Flag(r.offChip, 7) | Flag(r.waveCount, 24) |
                   Flag(r.streamOut || r.streams, 12);
  if (r.streamOut) value |= Field(r.streamOutBuffers, 8, 4);
  return SupportsMergedStages() ? value | Flag(r.paramSlots, 22) | UserSgprsBit5(r.userSgprs) : value;
}

uint32_t SCTargetInfo::PackGsResources(bool scratch, uint32_t userSgprs, uint32_t exportVgprs, bool offChip) const {
  uint32_t value = Flag(scratch, 0) | UserSgprs(userSgprs);
  if (!SupportsMergedStages()) return value;
  value |= UserSgprsBit5(userSgprs);
  bool merged = mode() == SCModeExportGeometry || (mode() == SCModeExport && (compiler_->groupCompile || compiler_->shaderInfo->UsesMergedStage()));
  return merged ? value | Field(exportVgprs, 16, 2) | Flag(offChip, 18) : value;
}

uint32_t SCTargetInfo::PackHsResources(bool scratch, uint32_t userSgprs, bool offChip, bool tessFactors) const {
  uint32_t value = Flag(scratch, 0) | UserSgprs(userSgprs);
  return SupportsMergedStages() ? value | UserSgprsBit5(userSgprs) : value | Flag(offChip, 7) | Flag(tessFactors, 8);
}

uint32_t SCTargetInfo::PackPsResources(bool scratch, bool waveCount, uint32_t userSgprs, uint32_t ldsGranules) const {
  uint32_t value = Flag(scratch, 0) | UserSgprs(userSgprs) | Flag(waveCount, 7) | Field(ldsGranules, 8, 8);
  if (!SupportsMergedStages()) return value;
  bool pops = static_cast<const SCShaderInfoPS*>(compiler_->shaderInfo)->popsFlag;
  return value | Flag(pops, 25) | Flag(pops, 26) | UserSgprsBit5(userSgprs);
}

uint32_t SCTargetInfo::PackCsResources(const CsResources& r) {
  return Flag(r.scratch, 0) | UserSgprs(r.userSgprs) | Flag(r.groupIdX, 7) | Flag(r.groupIdY, 8) |
         Flag(r.groupIdZ, 9) | Flag(r.groupSize, 10) | Field(r.threadIds, 11, 2) | Field(r.ldsGranules, 15, 9);
}

uint32_t SCTargetInfo::PackPsInputEnables(const SCShaderInfoPS* info) {
  uint32_t interpolation = info->interpolationMask;   // bits 0 to 2 perspective, 3 to 5 linear, 6 pull model
  return Field(interpolation, 0, 3) | Field(interpolation >> 6, 3, 1) | Field(interpolation >> 3, 4, 3) |
         Flag(info->lineStipple, 7) | Field(info->positionMask, 8, 4) | Flag(info->frontFace, 12) |
         Flag(info->ancillary, 13) | Flag(info->sampleCoverage, 14);
}

uint32_t SCTargetInfo::PackPsInputControl(bool paramGen, bool hasOffset, int32_t offset, int32_t count) {
  uint32_t value = Flag(paramGen, 6);
  if (!hasOffset) return value | Field(count, 0, 6);
  return value | (offset >= 0 ? Field(offset, 7, 7) | Field(count, 0, 6) : Field(count, 7, 7) | Field(count + 1, 0, 6));
}

uint32_t SCTargetInfo::PackGsOutPrimType(const SCShaderInfoGS* info, bool uniqueTypes) {
  constexpr uint8_t kPlaces[4] = {0, 8, 16, 22};
  uint32_t value = Flag(uniqueTypes, 31);
  for (uint32_t stream = 0; stream < 4; ++stream) value |= Field(info->streamPrimType[stream], kPlaces[stream], 6);
  return value;
}

uint32_t SCTargetInfo::PackColorMask(const uint32_t masks[8]) {
  uint32_t value = 0;
  for (uint32_t target = 0; target < 8; ++target) value |= Field(masks[target], 4 * target, 4);
  return value;
}

uint32_t SCTargetInfo::PackStreamOutConfig(const bool enable[4], uint32_t mask, uint32_t stream, bool maskMode) {
  uint32_t value = maskMode ? Field(mask, 8, 4) | Flag(true, 31) : Field(stream, 4, 3);
  for (uint32_t i = 0; i < 4; ++i) value |= Flag(enable[i], i);
  return value;
}

uint32_t SCTargetInfo::PackDepthControl(const DepthControl& c) const {
  // When the depth test runs: 0 late, 1 early, then late; 3 early, then again late
  uint32_t order = c.earlyDepthStencil ? 1 : c.execOnHierFail ? 0 : compiler_->IsSwitchOn(Switch::AllowReZ) ? 3 : 1;
  uint32_t promise = !c.depthExport ? 0 : c.depthLess ? 1 : c.depthGreater ? 2 : 0;
  return Flag(c.depthExport, 0) | Flag(c.stencilTestExport, 1) | Flag(c.stencilOpExport, 2) | Field(order, 4, 2) |
         Flag(c.kill, 6) | Flag(c.maskExport, 8) | Flag(c.execOnHierFail && !c.earlyDepthStencil, 9) |
         Flag(c.execOnHierFail && c.earlyDepthStencil, 10) | Flag(c.maskExport, 11) | Flag(c.earlyDepthStencil, 12) |
         Field(promise, 13, 2) | Flag(SupportsPops() && c.pops, 16);
}

// ---- The stage's prologue

SCInst* SCTargetInfo::GetRingDescriptorInst(SCBlock* block) {
  const SCWellKnownValues& known = compiler_->cfg->known;
  if (!SupportsMergedStages()) return IsGeneration2OrLater() ? known.fromHardware[HwRingDescriptor] : nullptr;
  auto append = [&](uint32_t opcode, SCInst* source, uint32_t immediate) {
    SCInst* inst = SCInst::Create(compiler_, opcode);
    inst->SetDstReg(0, kind::ScalarTemp, compiler_->NewRegister(kind::ScalarTemp));
    inst->SetSrc(0, source->GetDst(0));
    inst->SetSrcImm(1, immediate);
    block->Append(inst);
    return inst;
  };
  SCInst* wave = append(op::S_BFE_U32, known.fromHardware[HwMergedWaveInfo], 0x40018);   // the wave's number in its group
  return append(op::S_MUL_I32, wave, static_cast<const SCShaderInfoVS*>(compiler_->shaderInfo)->esGsRingItemSize << 8);
}

}  // namespace sc
