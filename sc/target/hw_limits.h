// A chip family as the expansion of IL and the old IR see it: limits, the numbers of internal buffers, where
// system values arrive, and what one function's declarations have said so far.
//
// One object a Compiler, kept from compile to compile. The answers here are constants, or words of the
// stage's description. The hooks that expand a stage's inputs and outputs are added with the old IR that they
// write.
#pragma once

#include "sc/core/compiler.h"

namespace sc {

class IRInst;

class HwLimits {
 public:
  HwLimits(Compiler* owner, uint32_t chipFamily) : compiler(owner), family(chipFamily) {}

  Compiler* compiler;
  uint32_t family;

  // ---- Limits. A number at or above one is a fatal error: 7, 9, 8 and 5.
  static constexpr uint32_t boolConstLimit = 32;
  static constexpr uint32_t intConstLimit = 32;
  static constexpr uint32_t floatConstLimit = 256;
  static constexpr uint32_t resourceIdLimit = 178;
  static constexpr int32_t minResultScaleShift = -1, maxResultScaleShift = 2;   // results halved … quadrupled
  static constexpr uint32_t cfgTableSize = 1024;
  uint32_t GetLdsDwords() const { return family >= 2 ? 16384 : 8192; }

  // Between vertices and pixels. Without them, and in memory, parameters are floats.
  bool HasHalfParameters() const { return family >= 4 && !(desc()->stageFlags & SCStageFlagParamSlots); }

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
  uint32_t GetImmedConstBufferId() const { return UsesFixedInternalBuffers() ? 4102 : word(50); }

  // ---- How the stage runs
  uint32_t GetWaveSize() const { return desc()->waveSize; }
  uint32_t GetHwStageMode() const { return desc()->hwStageMode; }
  bool IsExportVertexStage() const { return stage() == SCStageVS && RunsOnExportStage(); }
  bool IsLocalVertexStage() const { return stage() == SCStageVS && GetHwStageMode() == 0; }
  bool IsExportDomainStage() const { return stage() == SCStageDS && RunsOnExportStage(); }
  // A vertex program that kernels call. The first chips have none.
  bool IsTransformStage() const;
  // Where a hull shader's outputs go: 0 local memory, 1 and 2 memory off the chip, too.
  uint32_t GetStageModeBits() const {
    if (family == 7) return 2;
    return desc()->stageFlags & SCStageFlagOffChipLds ? 1 : desc()->stageFlags & SCStageFlagOffChipLds2 ? 2 : 0;
  }
  // Whether vertices go to and from a geometry shader in local memory. The first chips have no such way; the last ones
  // know no other to it.
  bool KeepsRingsOnChip() const { return family > 1 && desc()->stageFlags & SCStageFlagGsOnChip; }
  bool TakesVerticesOnChip() const { return family == 7 || KeepsRingsOnChip(); }
  bool UsesStreamSelection() const { return desc()->stageFlags & SCStageFlagStreamOut; }
  bool IsStreamMaskMode() const { return desc()->streamOutMode == 2; }
  bool HasStreamSelection() const { return desc()->streamOutMode != 0; }
  uint32_t GetSelectedStreamWord() const { return desc()->selectedStream; }
  // The stream whose vertices are drawn, -1: none; in mask mode a bit for each.
  int32_t GetDrawnStreams() const {
    return IsStreamMaskMode() || (UsesStreamSelection() && HasStreamSelection()) ? GetSelectedStreamWord() : 0;
  }
  bool IsDrawnStream(uint32_t stream) const {
    return IsStreamMaskMode() ? GetDrawnStreams() >> stream & 1 : GetDrawnStreams() == int32_t(stream);
  }

  // ---- Free numbers of constant registers, 256 bits each: float, integer, boolean, and the pool of the
  // compiler's own literals. A cursor is -1 when its map is used up.
  struct FreeIndexMap {
    uint32_t bits[8] = {};
    int32_t cursor = 0;
  };
  FreeIndexMap freeIndexMaps[4];

  // Before a program is expanded: no declarations, and the constant registers that the client leaves free.
  void ResetForCompile();

  // ---- What the program has declared so far
  struct OutputRecord {
    uint32_t usage, index, thirdIndex, mask, valid;
    uint8_t pixelFlags[4];
    uint32_t swizzleClass;
    uint8_t pixelByte;
    uint8_t channels[4];
    uint8_t attributes[2];
    uint32_t lastWord;
  };
  OutputRecord outputDecls[48] = {};
  uint32_t outputCount = 0;
  OutputRecord psOutputDecls[64] = {};
  uint32_t psOutputCount = 0;
  int32_t maxOutputIndex = -1;
  uint32_t slotMask = 0;
  IRInst* interpolantSlots[8] = {};
  IRInst* memInitInst = nullptr;
  bool usesSystemValue2 = false, usesGsInstanceId = false, usesPrimitiveId = false;
  bool expansionFlag = false, flagA = false, flagB = false;
  uint32_t depthExportKind = 0;
  uint32_t domainPrimitiveReg = 0;
  uint32_t ldsStride = 0;        // bytes of an output slot in local memory

  // Geometry streams
  struct StreamOutputRecord {
    uint32_t usage, index, indexAgain, mask;
    uint8_t channels[4];
    uint8_t attribute;
  };
  int32_t selectedStream = -1;   // -1: none; or a mask
  uint32_t usedStreamMask = 0;
  int32_t streamMaxIndex[4] = {-1, -1, -1, -1};
  uint64_t streamMask[4] = {};
  uint32_t streamOutputCount[4] = {};
  StreamOutputRecord streamOutputs[4][48] = {};

 private:
  const SCShaderDescription* desc() const { return compiler->description(); }
  uint32_t word(uint32_t n) const { return desc()->word(n); }
  uint32_t stage() const { return compiler->stage(); }
  bool RunsOnExportStage() const { return GetHwStageMode() == 2 || GetHwStageMode() == 7; }
};

}  // namespace sc
