/*
 * Brings the limits object back to a fresh state before each compile, then fills in what depends
 * on the shader: the highest stored output of each stream and the constants left free.
 */
#include "sc/target/hw_limits.h"

#include "sc/core/switch_list.h"

#include <string.h>

namespace sc {

// The assignment also resets cursor and streamMaxIndex, so it must come before anything is filled
// in.
void HwLimits::ResetForCompile() {
  *this = HwLimits(compiler, family());

  if (UsesStreamSelection())
    for (uint32_t i = 0; i < desc()->streamOutDeclCount && i < 512; ++i) {
      const SCStreamOutDecl& output = desc()->streamOutDecls[i];
      const int32_t index = output.outputIndex;
      // Skips outputs without an index, and streams that would overrun the four entries.
      if (index < 0 || output.stream > 3) continue;
      if (index > streamMaxIndex[output.stream]) streamMaxIndex[output.stream] = index;
    }

  const SC_SRCSHADER* input = compiler->GetStageInput();
  memcpy(freeConstants.bits, input->fConstantsAvailable, sizeof freeConstants.bits);
  if (const SCShaderOutput* second = compiler->GetSecondHalf())        // which takes some of the same buffer
    for (uint32_t i = 0; i < 8; ++i) freeConstants.bits[i] &= ~second->fConstantUsage[i];
}

bool HwLimits::IsTransformStage() const {
  return HasTransformStage() && compiler->IsSwitchOn(Switch::BatchOfVertices) && stage() == SCStageVS &&
         !desc()->RunsOnExportStage() && GetHwStageMode() != SCModeLocal && !compiler->copied;
}

}  // namespace sc
