#include "sc/emit/merged_halves.h"

#include <algorithm>

#include "sc/core/build.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/emit/waits.h"
#include "sc/target/target_info.h"

namespace sc {

void GoOnToSecondHalf(Compiler* compiler) {
  SCBlock* exit = compiler->cfg->GetMainExitBlock();
  SCInst* end = exit->GetLastInst();
  assert(end && end->opcode == op::S_ENDPGM);
  SCInst* barrier = Build(compiler, op::FENCE, Register{kind::AnyState, 4, 0}, Set(&SCInstInternalMisc::waits, 1));
  barrier->emitMarks |= MarkWaitAll;             // nor may anything still write registers
  exit->InsertBefore(end, barrier);
  SCCFG* cfg = compiler->cfg;
  if (!compiler->GetSecondHalf()) {
    exit->InsertBefore(end, Build(compiler, op::S_SETPC_B64, cfg->known.fromHardware[HwSecondHalf]));
  } else if (exit->GetNextBlock()) {             // constants lie between
    SCBlock* behind = cfg->NewBlock();
    behind->region = exit->region;
    exit->AddExtraEdge(behind);
    exit->InsertBefore(end, Build(compiler, op::S_BRANCH, behind));
  }
  end->Remove();
}

// User data that has no registers of its own when the wave starts lies in memory, in the same order.
static void LoadUserData(Compiler* compiler, InstList& start) {
  constexpr uint32_t kMostDwords = 32, kMostLoaded = 16;
  SCShaderInfo* info = compiler->shaderInfo;
  const uint32_t first = compiler->targetInfo->GetMergedStageOffset();
  const bool isInMemory = compiler->description()->launchModeFlags & SCLaunchHsGsDataInMemory;
  if (!isInMemory || compiler->IsSwitchOn(Switch::SplitUserData)) return;
  bool isRead = false;
  for (const SCInst* inst : compiler->cfg->GetMainEntryBlock()->insts)
    isRead |= inst->opcode == op::INPUT_VALUE && inst->GetDst()->kind == kind::Sgpr;
  if (!isRead) info->userSgprCount = 0;
  if (info->userSgprCount > kMostDwords) compiler->FatalError(SCFatalUserDataLayout);
  SCInst* address = start.Append(op::INPUT_REGISTER, Register{kind::Sgpr, 8, 0});
  for (uint32_t at = 0; at < info->userSgprCount; at += kMostLoaded) {
    uint32_t dwords = 1;
    while (dwords < std::min(info->userSgprCount - at, kMostLoaded)) dwords *= 2;
    start.Append(op::S_LOAD_DWORD, Register{kind::Sgpr, int32_t(4 * dwords), int32_t(first + at)}, address, 4 * at, 0);
    info->numSgprs = std::max(info->numSgprs, first + at + dwords);
  }
}

// Some chips start waves that have no lanes for the second half with the first half's values where those of the second
// one would be.
static void MoveVertexInputs(Compiler* compiler, InstList& start, SCInst* counts) {
  constexpr uint32_t kInputs = 4, kPlace = 2, kSecondCount = 8 | 8 << 16;
  SCInst* hasSecond =
      start.Append(op::S_BFE_U32, Register{kind::Exec, 4, 0}, Register{kind::Scc, 4, 0}, counts, kSecondCount);
  SCInst* lanes = start.Append(op::S_CSELECT_B64, Register{kind::Exec, 8, 0}, 0, ~uint64_t(0));
  build::Add(lanes, hasSecond->GetDst(1));
  for (uint32_t i = kInputs; i--;) {
    SCInst* input = start.Append(op::INPUT_REGISTER, Register{kind::Vgpr, 4, int32_t(i)});
    start.Append(op::V_MOV_B32, Register{kind::Vgpr, 4, int32_t(kPlace + i)}, input);
  }
}

void BeginHalf(Compiler* compiler) {
  const SCTargetInfo::Half half = compiler->targetInfo->GetHalf();
  if (half == SCTargetInfo::Half::Whole) return;
  const uint32_t place = half == SCTargetInfo::Half::Second ? 8 : 0;
  InstList start(compiler->passArena());
  // The count in six bits gives all but 64, which has a bit of its own.
  constexpr uint32_t kAll = 6;
  const Register exec = {kind::Exec, 8, 0};
  SCInst* counts = start.Append(op::INPUT_REGISTER, Register{kind::Sgpr, 4, 3});
  if (compiler->shaderInfo->IsLocalVertexShader() && compiler->IsSwitchOn(Switch::LsVgprWorkaround))
    MoveVertexInputs(compiler, start, counts);
  SCInst* count = start.Append(op::S_BFE_U32, Register{kind::Exec, 4, 0}, counts, place | kAll << 16);
  SCInst* some = start.Append(op::S_BFM_B64, exec, count, 0);
  SCInst* isAll = start.Append(op::S_BITCMP1_B32, Register{kind::Scc, 4, 0}, counts, place + kAll);
  start.Append(op::S_CSELECT_B64, exec, ~uint64_t(0), some, isAll);
  if (half == SCTargetInfo::Half::Second) {
    LoadUserData(compiler, start);
    // The wave still has the float modes that the first half ended with.
    start.Append(op::S_SETREG_IMM32_B32,
                 Register{kind::HwRegister, 4, int32_t(compiler->targetInfo->GetModeRegisterId())},
                 compiler->targetInfo->EncodeModeField(10, 0), compiler->shaderInfo->floatMode & 0x3FF);
  }
  SCBlock* entry = compiler->cfg->GetMainEntryBlock();
  for (uint32_t i = start.size(); i--;) entry->Prepend(start[i]);
}

}  // namespace sc
