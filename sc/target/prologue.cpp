// The scalar registers that a hardware stage starts with, behind those of the user data.
//
// The hardware fills a fixed sequence of registers: ids, and the wave's offsets in memories. Values that the program
// may need are defined at its top and kept among the graph's well-known values. When all user data has its place,
// the live-in list numbers the definitions in the hardware's order.
#include "sc/core/cfg.h"
#include "sc/core/retry.h"
#include "sc/target/hw_limits.h"
#include "sc/target/live_ins.h"
#include "sc/target/target_info.h"

namespace sc {

SCInst* SCTargetInfo::EmitLdsLimitInit() {
  SCInst* limit = SCInst::Create(compiler_, op::S_MOV_B32);
  limit->SetDstReg(0, kind::M0Temp, compiler_->NewRegister(kind::M0Temp));
  limit->SetSrcImm(0, GetLdsBytesPerCU());
  limit->flags |= SCFlagSetUp;
  compiler_->cfg->GetMainEntryBlock()->Append(limit);
  return compiler_->cfg->known.fromHardware[HwLdsLimit] = limit;
}

void SCTargetInfo::CollectLiveIns(uint32_t mode, SCLiveInList& liveIns) {
  const SCWellKnownValues& known = compiler_->cfg->known;
  SCInst* const* from = known.fromHardware;
  const bool isDomain = stage() == SCStageDS;
  const uint32_t offChip = isDomain || mode == SCModeHull ? compiler_->limits->GetStageModeBits() : 0;
  auto append = [&liveIns](std::initializer_list<SCInst*> inputs) {
    for (SCInst* input : inputs)
      if (input) liveIns.Append(input);
  };
  if (GetHalf() != Half::Whole || compiler_->shaderInfo->UsesMergedStage()) {  // each has its place, used or not
    const bool hasRing = mode == SCModeExport || mode == SCModeGeometry || compiler_->shaderInfo->UsesMergedStage();
    const std::pair<SCInst*, int32_t> places[] = {
        {from[HwFurtherUserData], 0}, {from[hasRing ? HwRingDescriptor : HwOffChip], 2}, {from[HwMergedWaveInfo], 3},
        {from[hasRing ? HwOffChip : HwTessFactors], 4}, {known.scratchOffset, 5}, {from[HwSecondHalf], 6}};
    for (const auto& [input, reg] : places)
      if (input) input->GetDst()->reg = reg;
    return append({from[HwParameterRegion]});      // behind the user data, which these stand in front of
  }
  switch (mode) {
    case SCModeVertex: {
      const SCVertexCopy* copied = compiler_->copied;
      const bool hasStreams = compiler_->shaderInfo->HasStreamOut() || (copied && copied->hasSeveral());
      if ((hasStreams || (isDomain && offChip)) && !from[HwStreamOutInfo]) liveIns.Skip();
      append({from[HwStreamOutInfo]});
      if (hasStreams && !from[HwStreamOutIndex]) liveIns.Skip();
      append({from[HwStreamOutIndex], from[HwStreamOutOffset], from[HwStreamOutOffset + 1], from[HwStreamOutOffset + 2],
              from[HwStreamOutOffset + 3], from[HwOffChip]});
      if (isDomain && offChip && !from[HwOffChip]) liveIns.Skip();
      return append({from[HwWaveCount], from[HwParameterRegion], known.scratchOffset});
    }
    case SCModePixel:
      if (!from[HwParameters]) liveIns.Skip();
      append({from[HwParameters], from[HwWaveCount]});
      if (from[HwOverlaps] && !from[HwOrdering]) liveIns.Skip();
      append({from[HwOrdering]});
      if (from[HwOrdering] && !from[HwOverlaps]) liveIns.Skip();
      return append({from[HwOverlaps], known.scratchOffset});
    case SCModeCompute: return append({from[HwGroupIds], from[HwGroupSize], known.scratchOffset});
    case SCModeExport:
      if (isDomain && offChip) {
        for (SCHwValue which : {HwOffChip, SCHwValue(HwStreamOutInfo)})
          if (from[which]) liveIns.Append(from[which]);
          else liveIns.Skip();
      }
      if (!from[HwRingDescriptor]) liveIns.Skip();
      return append({from[HwRingDescriptor], known.scratchOffset});
    case SCModeGeometry:
      if (!from[HwRingDescriptor]) liveIns.Skip();
      append({from[HwRingDescriptor]});
      if (from[HwMessageWave]) liveIns.Append(from[HwMessageWave]->GetSrcDefInst(0));
      else liveIns.Skip();
      return append({known.scratchOffset});
    case SCModeLocal: return append({known.scratchOffset});
    case SCModeHull:
      if (offChip && !from[HwOffChip]) liveIns.Skip();
      append({from[HwOffChip]});
      if (!from[HwTessFactors]) liveIns.Skip();
      return append({from[HwTessFactors], known.scratchOffset});
  }
}

}  // namespace sc
