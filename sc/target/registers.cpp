// How many registers a program may use, and how many waves then run side by side on a vector unit.
//
// Registers are given out in granules: vector registers by 4, scalar ones by 8. Waves share the unit's register
// files, so a program of 24 vector registers runs in 256 / 24 = 10 waves, one of 100 in 2.
#include "sc/core/cfg.h"
#include "sc/core/switch_list.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

uint32_t Min(uint32_t a, uint32_t b) { return a < b ? a : b; }
uint32_t DivideUp(uint32_t a, uint32_t b) { return (a + b - 1) / b; }

}  // namespace

uint32_t SCTargetInfo::GetVgprBudget() const {
  uint32_t limit = Min(desc()->numVGPRsAvailable, GetMaxVgprs());
  if (stage() == SCStageCS) {   // all waves of a work-group must fit at once
    uint32_t threads = compiler_->shaderInfo->GetThreadsPerGroup();
    if (int32_t(threads) > 0) limit /= DivideUp(DivideUp(threads, GetWaveSize()), GetSimdsPerCU());
  }
  return limit > GetClientReservedVgprs() ? RoundDownRegs(limit - GetClientReservedVgprs(), true) : 0;
}

uint32_t SCTargetInfo::GetSgprBudget() const {
  int32_t limit = desc()->numSGPRsAvailable;
  if (limit < 0 && TakesAnySgprLimit()) limit = GetMaxSgprs();
  int32_t fixedLimit = compiler_->IsSwitchOn(Switch::TrapSgprs) ? 80 : 96;   // where every wave has the same number
  if (limit < 0 || (compiler_->IsSwitchOn(Switch::SgprWrapWorkaround) && limit > fixedLimit))
    compiler_->FatalError(SCFatalRegisters);

  const int32_t budget = std::min(limit - int32_t(GetReservedSgprCount()), 102) - int32_t(desc()->numSGPRsReserved);
  if (budget < 0) compiler_->FatalError(SCFatalRegisters);
  return budget;
}

uint32_t SCTargetInfo::GetReservedSgprCount() const {
  return GetExtraRegisterLevel() && compiler_->IsSwitchOn(Switch::Xnack) ? 4 : 2;
}

uint32_t SCTargetInfo::GetSpecialSgprCount() const {
  bool dual = DoublesExportsOfSharedHalves() && compiler_->shaderInfo->dualRegisterFlag;
  const bool shares = ExportsSharedHalves() && compiler_->shaderInfo->dualRegisterFlag;
  return GetExportSgprCount() + (dual ? 4 : shares ? 2 : 0);
}

bool SCTargetInfo::ExportsSharedHalves() const {
  return compiler_->IsSwitchOn(Switch::ExportD16) && HasHardwareOpcode(op::V_CVT_PKNORM_I16_F16, false);
}

uint32_t SCTargetInfo::WavesForVgprs(uint32_t count) const {
  uint32_t used = Min(count + GetClientReservedVgprs(), desc()->numVGPRsAvailable);
  return used ? Min(GetVgprFileSize() / RoundUpRegs(used, true), GetMaxWavesPerSimd()) : GetMaxWavesPerSimd();
}

uint32_t SCTargetInfo::WavesForSgprs(uint32_t count) const {
  uint32_t used = Min(count + GetTotalReservedSgprs(), desc()->numSGPRsAvailable);
  if (!used) return GetMaxWavesPerSimd();
  uint32_t perWave = 96;
  if (!compiler_->IsSwitchOn(Switch::SgprWrapWorkaround))
    perWave = RoundUpRegs(used, false) + (compiler_->IsSwitchOn(Switch::TrapSgprs) ? 16 : 0);
  return Min(GetSgprFileSize() / perWave, GetMaxWavesPerSimd());
}

// A reservation that takes all that so many waves leave each other makes the differences below wrap around: then
// the number of waves is out of reach, and the whole budget is the answer.
uint32_t SCTargetInfo::VgprBudgetForWaves(uint32_t waves) const {
  uint32_t budget = GetVgprBudget();
  if (!waves) return budget;
  uint32_t share = RoundDownRegs(GetVgprFileSize() / Min(waves, GetMaxWavesPerSimd()), true);
  return Min(share - GetClientReservedVgprs(), budget);
}

uint32_t SCTargetInfo::SgprBudgetForWaves(uint32_t waves) const {
  uint32_t budget = GetSgprBudget();
  if (!waves) return budget;
  uint32_t share = RoundDownRegs(GetSgprFileSize() / Min(waves, GetMaxWavesPerSimd()), false);
  return Min(share - GetTotalReservedSgprs(), budget);
}

uint32_t SCTargetInfo::WavesForLds() const {
  int32_t used = compiler_->shaderInfo->ldsByteSize;
  if (used <= 0 || used >= GetLdsBytesPerCU()) return GetMaxWavesPerSimd();
  uint32_t groups = GetLdsBytesPerCU() / used;
  uint32_t threads = stage() == SCStageCS ? compiler_->shaderInfo->GetThreadsPerGroup() : 0;
  uint32_t waves = threads ? DivideUp(threads, GetWaveSize()) : 1;
  return Min(DivideUp(waves * groups, GetSimdsPerCU()), GetMaxWavesPerSimd());
}

}  // namespace sc
