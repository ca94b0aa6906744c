#include "sc/target/hw_limits.h"

#include "sc/core/switch_list.h"

#include <string.h>

namespace sc {

void HwLimits::ResetForCompile() {
  *this = HwLimits(compiler, family);

  if (UsesStreamSelection())
    for (uint32_t i = 0; i < desc()->streamOutDeclCount && i < 512; ++i) {
      const SCStreamOutDecl& output = desc()->streamOutDecls[i];
      const int32_t index = output.outputIndex;
      if (index < 0 || output.stream > 3) continue;
      if (index > streamMaxIndex[output.stream]) streamMaxIndex[output.stream] = index;
      if (index < 64) streamMask[output.stream] |= uint64_t(1) << index;
    }
  if (UsesStreamSelection()) selectedStream = HasStreamSelection() ? GetSelectedStreamWord() : -1;
  else selectedStream = IsStreamMaskMode() ? GetSelectedStreamWord() : 0;

  const SC_SRCSHADER* input = compiler->GetStageInput();
  memcpy(freeIndexMaps[0].bits, input->fConstantsAvailable, sizeof freeIndexMaps[0].bits);
  memcpy(freeIndexMaps[1].bits, input->iConstantsAvailable, sizeof freeIndexMaps[1].bits);
  memcpy(freeIndexMaps[2].bits, input->bConstantsAvailable, sizeof freeIndexMaps[2].bits);
  if (const SCShaderOutput* second = compiler->GetSecondHalf())        // which takes some of the same buffer
    for (uint32_t i = 0; i < 8; ++i) freeIndexMaps[0].bits[i] &= ~second->fConstantUsage[i];
  freeIndexMaps[3] = {{0xFFFFFFFC, ~0u, ~0u, ~0u}, 2};
}

bool HwLimits::IsTransformStage() const {
  return family > 1 && compiler->IsSwitchOn(Switch::BatchOfVertices) && stage() == SCStageVS && !RunsOnExportStage() &&
         GetHwStageMode() != 0;
}

}  // namespace sc
