// A chip family as the expansion of IL and the old IR see it: limits, the numbers of internal buffers, where
// system values arrive, and what the client leaves free.
//
// One object a Compiler, kept from compile to compile. The answers here are constants, or words of the
// stage's description.
#pragma once

#include "sc/core/compiler.h"
#include "sc/target/target_constants.h"

namespace sc {

class HwLimits : public SCTargetConstants {
 public:
  HwLimits(Compiler* owner, uint32_t chipFamily) : SCTargetConstants(chipFamily), compiler(owner) {}

  Compiler* compiler;

  // ---- Limits. A number at or above one is a fatal error: 7, 9, 8 and 5.
  static constexpr uint32_t boolConstLimit = 32;
  static constexpr uint32_t intConstLimit = 32;
  static constexpr uint32_t floatConstLimit = 256;
  static constexpr uint32_t resourceIdLimit = 178;
  static constexpr int32_t minResultScaleShift = -1, maxResultScaleShift = 2;   // results halved … quadrupled
  uint32_t GetLdsDwords() const { return GetLdsBytesPerCU() / 4; }

  // Between vertices and pixels. Without them, and in memory, parameters are floats.
  bool HasHalfParameters() const { return !Lacks16BitSupport() && !(desc()->stageFlags & SCStageFlagParamSlots); }

  // ---- Constant buffers. From 4096 up, the driver fills them.
  static constexpr uint32_t FirstInternalBufferId = 4096;
  bool UsesFixedInternalBuffers() const {
    return desc()->launchModeFlags & SCLaunchExternalLogicalBinding;
  }
  struct BufferPlace {
    int32_t id;
    uint32_t offset;
  };
  BufferPlace GetSamplePositionTable() const {
    return UsesFixedInternalBuffers() ? BufferPlace{4100, 0} : BufferPlace{int32_t(word(53)), 128};
  }
  uint32_t GetSamplePositionBuffer() const { return UsesFixedInternalBuffers() ? 4101 : word(54); }
  uint32_t GetSamplePositionScale() const { return word(63); }
  uint32_t GetConstantsBufferId() const { return desc()->constantsBufferId; }
  static constexpr uint32_t GetInternalConstBufferId = 4104;
  static constexpr uint32_t GetInterfaceConstBufferId = 4098;
  static constexpr uint32_t GetThisConstBufferId = 4099;
  static constexpr uint32_t GetDriverConstantsBufferId = 4103;
  uint32_t GetIntConstBufferId() const { return desc()->intConstBufferId; }

  // ---- How the stage runs
  uint32_t GetHwStageMode() const { return desc()->hwStageMode; }
  bool IsExportVertexStage() const { return stage() == SCStageVS && desc()->RunsOnExportStage(); }
  bool IsLocalVertexStage() const { return stage() == SCStageVS && GetHwStageMode() == SCModeLocal; }
  bool IsExportDomainStage() const { return stage() == SCStageDS && desc()->RunsOnExportStage(); }
  // A vertex program that kernels call. The first chips have none.
  bool IsTransformStage() const;
  // Where a hull shader's outputs go: 0 local memory, 1 and 2 memory off the chip, too.
  uint32_t GetStageModeBits() const {
    if (SupportsMergedStages()) return 2;
    return desc()->stageFlags & SCStageFlagOffChipLds ? 1 : desc()->stageFlags & SCStageFlagOffChipLds2 ? 2 : 0;
  }
  // Whether vertices go to and from a geometry shader in local memory. The first chips have no such way; merged stages
  // know no other to it.
  bool KeepsRingsOnChip() const { return HasTransformStage() && desc()->stageFlags & SCStageFlagGsOnChip; }
  bool TakesVerticesOnChip() const { return SupportsMergedStages() || KeepsRingsOnChip(); }
  bool UsesStreamSelection() const { return desc()->stageFlags & SCStageFlagStreamOut; }
  bool IsStreamMaskMode() const { return desc()->streamOutMode == 2; }
  bool HasStreamSelection() const { return desc()->streamOutMode != 0; }
  uint32_t GetSelectedStreamWord() const { return desc()->selectedStream; }
  // The stream whose vertices are drawn, -1: none; in mask mode a bit for each.
  int32_t GetDrawnStreams() const {
    if (IsStreamMaskMode()) return GetSelectedStreamWord();
    return !UsesStreamSelection() ? 0 : HasStreamSelection() ? GetSelectedStreamWord() : -1;
  }
  bool IsDrawnStream(uint32_t stream) const {
    return IsStreamMaskMode() ? GetDrawnStreams() >> stream & 1 : GetDrawnStreams() == int32_t(stream);
  }

  // ---- Float constant registers that the client leaves free
  struct FreeIndexMap {
    uint32_t bits[8] = {};
    int32_t cursor = 0;            // all below are taken
  };
  FreeIndexMap freeConstants;

  // Before a program is expanded: no declarations, and the constant registers that the client leaves free.
  void ResetForCompile();

  // ---- Of each geometry stream: its last output that the client stores, -1: none
  int32_t streamMaxIndex[4] = {-1, -1, -1, -1};

 private:
  const SCShaderDescription* desc() const { return compiler->description(); }
  uint32_t word(uint32_t n) const { return desc()->word(n); }
  uint32_t stage() const { return compiler->stage(); }
};

}  // namespace sc
