// What the caller must know about a compiled stage besides its code. Passes record it here; at the end of the
// compile FillOutput writes it, in hardware terms, into the caller's output record.
//
// The object also answers what the client's description says about the stage: all of that is one word or one
// bit, named in sc/interface/records.h.
#pragma once

#include <algorithm>

#include "sc/core/compiler.h"

namespace sc {

class SCInst;

// One declared input or output.
struct InterfaceEntry {
  uint32_t usage;             // 0 position … 26 object id
  uint32_t usageIndex;        // of a 16-bit pair: 0-7 low half, 16-23 high half
  uint32_t reg;               // first vector register; pixel inputs: attribute
  uint32_t channelsMinusOne;
  uint32_t exportIndex;       // outputs
  uint32_t defaultValue;      // pixel inputs, 0 to 3
  uint32_t mask;              // channels
  bool valid;
  bool flat;                  // pixel inputs
  bool custom;
  bool d16;
  bool d16Pair;
  uint32_t paramSlot;
  bool fetchManaged;          // vertex inputs that the mapping leaves out
};

// What a program reads of the stage in front: channels, by vertex and register.
struct InputUsage {
  enum Kind : uint32_t { Vertices, Points, Constants, Kinds };   // the latter two: of a patch that a hull program made
  static constexpr uint32_t kAny = 32;   // a register chooses

  void Note(uint32_t vertex, uint32_t element, uint32_t mask) {
    if (vertex < kAny && element < kAny) channels[vertex][element] |= mask;
    else isUnknown = true;
  }

  uint8_t channels[32][32];
  bool isUnknown;
};

struct UserElementRecord {
  UserDataElement element;
  bool flag;
  bool emit;                  // goes into the output record
};

class SCShaderInfo {
 public:
  // The object of the current stage's class, in the compile arena.
  static SCShaderInfo* Create(Compiler* compiler);
  explicit SCShaderInfo(Compiler* compiler);
  virtual uint32_t FillOutput(SCShaderOutput* output);   // 0, or an error
  virtual uint32_t GetThreadsPerGroup() const;   // 0: unknown, may exceed a wave
  virtual void WriteInterfaceMappings() = 0;
  static void AddChecksum(SCShaderOutput* output);       // of the code, as far as one is wanted
  // Whether floats must be computed just as the program says: everywhere …
  bool AllowsEveryInst() const;
  bool AllowsInstInCurrentMode(const SCInst* inst) const;   // … or in this instruction

  Compiler* compiler;
  SCShaderOutput* output = nullptr;      // the record that this stage fills, and
  ShaderStats* stats = nullptr;          // … its counters

  // ---- Memory
  uint32_t ldsByteSize = 0;
  uint32_t gdsByteSize = 0;

  // ---- Inputs and outputs
  uint32_t inputCount = 0;
  InterfaceEntry inputs[32] = {};
  uint32_t outputCount = 0;
  InterfaceEntry outputs[33] = {};
  int32_t maxExportIndex = 0;
  int32_t rasterStream = 0;              // -1: none; with stream-out mode 2, a mask
  bool execOnHierFail = false;
  InputUsage inputUsage[InputUsage::Kinds] = {};

  // ---- Registers and code
  uint32_t numVgprs = 0, numSgprs = 0;
  uint32_t userSgprCount = 0;            // registers that user data fills
  uint32_t firstReservedVgpr = 0, firstReservedSgpr = 0;
  int32_t scratchWaveOffsetSgpr = -1;
  int32_t secondSpecialSgpr = -1;
  uint32_t codeLength = 0;               // bytes
  uint32_t* code = nullptr;              // the client's buffer
  uint32_t floatMode;                    // 0-3 rounding, 4-5 and 6-7 denormals of 32 bits and others, 8 clamp, 9 IEEE
  uint32_t modeFlags = 0;                // bit 13: 16-bit overflow is clamped
  bool inReducedMode = false;            // only what is marked precise must be computed as the program says
  bool flatPtr32 = false;
  bool auxFlag1 = false;                 // the program reads primitives' numbers: the hardware is to count them
  bool emulateD16 = true;                // 16-bit data of memory accesses is converted where a chip lacks them
  bool dualRegisterFlag = false;         // colours of 16 bits: what converts them takes more room
  Vector<UserElementRecord*> userElements;

  // ---- Use of resources
  uint32_t uavUsed[32] = {};
  uint32_t uavWritten[32] = {};
  struct Reads {                         // one bit a number, as the output record lists them
    uint32_t resources[8], gathered[8], samplers, constBuffers[4];
    uint32_t kinds[2][8], channels[4][8];
    uint16_t counts[256];
    static void Mark(uint32_t* set, uint32_t number) { set[number / 32] |= 1u << number % 32; }
  };
  Reads reads = {};

  // ---- A vertex shader that is called with a batch
  uint16_t transformReturnAddress = 0;
  uint16_t transformDataIn = 0, transformDataInCount = 0;
  uint16_t transformDataOut = 0, transformDataOutCount = 0;
  uint32_t sgprMod[4] = {};
  uint32_t vgprMod[8] = {};

  // ---- Debug output
  void* debugObject = nullptr;           // the client's copy, of debugSize bytes
  uint32_t debugSize = 0;
  Vector<int32_t*> scratchRecords;       // registers that hold the scratch offset

  // ---- Recording
  void AddInterfaceEntry(uint32_t exportIndex, uint32_t usage, uint32_t usageIndex, uint32_t mask, bool d16,
                         bool d16Pair, uint32_t paramSlot);
  void AddPixelInput(uint32_t attribute, uint32_t usage, uint32_t usageIndex, bool flat, bool custom,
                     uint32_t mask, uint32_t defaultValue, bool d16, bool d16Pair, uint32_t paramSlot);
  void AddVertexInput(uint32_t usage, uint32_t usageIndex, uint32_t reg, uint32_t channelsMinusOne,
                      uint32_t mask, bool fetchManaged);
  void MarkUavUse(uint32_t view, bool written);
  void MarkModifiedRegisters(uint32_t first, uint32_t count, bool scalar);
  // The client's buffer for machine code. Having none ends the compile. Behind the first half of a merged stage stands
  // the second one, if it was compiled with it; its own buffer goes back.
  uint32_t* RequestCode(uint32_t bytes);
  void AddUserElement(const UserDataElement& element, bool flag, bool emit);

  // ---- The stage's description
  const SCShaderDescription* description() const { return compiler->description(); }
  uint32_t GetHwStageMode() const { return description()->hwStageMode; }
  bool IsExportVertexShader() const { return compiler->stage() == SCStageVS && description()->RunsOnExportStage(); }
  bool IsExportDomainShader() const { return compiler->stage() == SCStageDS && description()->RunsOnExportStage(); }
  bool IsLocalVertexShader() const { return compiler->stage() == SCStageVS && GetHwStageMode() == SCModeLocal; }
  bool IsVertexOrDomainStage() const {
    return compiler->stage() == SCStageVS || compiler->stage() == SCStageDS;
  }
  bool IsHardwareVertexStage() const {
    return IsVertexOrDomainStage() && !description()->RunsOnExportStage() && !IsLocalVertexShader();
  }
  // A vertex program that kernels call: for so many vertices; others: 0.
  uint32_t GetBatchSize() const {
    return IsDispatchDrawVertexShader() ? std::max(description()->vertexBatchCount & 0xFFFF, 1u) : 0;
  }
  // User data that such a program and the kernel have in common: it stays in its registers.
  bool IsSharedInput(const SCInst* input) const;
  bool IsDispatchDrawVertexShader() const;
  bool HasStreamOut() const { return description()->stageFlags & SCStageFlagStreamOut; }
  bool UsesParamSlots() const;
  bool UsesMergedStage() const;
  bool GetMinVgprStrategyBit(SCSaveVgprs n) const { return description()->minVgprStrategy >> n & 1; }
  bool GetMiscFlag(uint32_t n) const { return description()->miscFlags >> n & 1; }
};

class SCShaderInfoVS : public SCShaderInfo {
 public:
  using SCShaderInfo::SCShaderInfo;
  uint32_t FillOutput(SCShaderOutput* output) override;
  void WriteInterfaceMappings() override;

  bool usesFetchShader = false;
  bool fetchesNumbers = false;   // of vertex and instance, too
  uint32_t vgprCompCnt = 0;              // registers that the hardware fills
  uint32_t lsStride = 0;                 // bytes of a vertex in local memory
  uint32_t paramExportCount = 0;
  bool writesRenderTargetIndex = false, writesViewportIndex = false;
  bool keepReuseWithVPAI = false;
  bool writesEdgeFlag = false, writesPointSize = false;
  bool vsFlagA = false;                  // … and vertices' numbers
  uint32_t clipDistanceMask = 0, cullDistanceMask = 0;
  uint32_t usesMiscVector = 0;
  bool writesObjPrimId = false;
  uint32_t streamOutBufferMask[4] = {};  // by stream
  uint32_t esGsRingItemSize = 0;

 private:
  uint32_t CountPositionExports() const;
};

class SCShaderInfoDS : public SCShaderInfoVS {
 public:
  using SCShaderInfoVS::SCShaderInfoVS;
  uint32_t GetThreadsPerGroup() const override { return 0; }
};

class SCShaderInfoGS : public SCShaderInfoVS {
 public:
  using SCShaderInfoVS::SCShaderInfoVS;
  uint32_t FillOutput(SCShaderOutput* output) override;
  void WriteInterfaceMappings() override;

  uint32_t maxOutputVertexCount = 0;
  uint32_t instanceCount = 0;
  bool takesTriangles = false;           // the primitives that come in: triangles, …
  bool takesAdjacency = false;           // … and with the vertices next to them (these may be lines, too)
  bool gsUseInstanceID = false;
  uint32_t gsVgprCompCnt = 0;
  uint32_t gsVsRingItemSize = 0;
  // By stream
  uint32_t streamMask = 0;               // streams that have outputs
  uint32_t streamPrimType[4] = {};
  int32_t streamMaxExportIndex[4] = {-1, -1, -1, -1};
  uint32_t streamExportMask[4] = {};
  uint32_t streamOutputCount[4] = {};
  InterfaceEntry streamOutputs[4][33] = {};
  void MarkStreamExport(uint32_t stream, uint32_t index);
};

class SCShaderInfoHS : public SCShaderInfo {
 public:
  using SCShaderInfo::SCShaderInfo;
  uint32_t FillOutput(SCShaderOutput* output) override;
  uint32_t GetThreadsPerGroup() const override { return 0; }
  void WriteInterfaceMappings() override;

  uint32_t numInputCP = 0, numOutputCP = 0, numPatchConst = 0;
  uint32_t cpStride = 0;
  uint32_t numThreadsPerPatch = 0;
  uint32_t tsDomain = 1;                 // 0 isoline, 1 triangle, 2 quad
  uint32_t tessSetting[4] = {1, 0, 0, 0};
};

class SCShaderInfoPS : public SCShaderInfo {
 public:
  explicit SCShaderInfoPS(Compiler* compiler);
  uint32_t FillOutput(SCShaderOutput* output) override;
  void WriteInterfaceMappings() override;
  // The hardware delivers the inputs in use packed, from register 0 on; -1 for the others. Slots are the
  // markers' values: 0 to 3 position, 4 line stipple, 5 coverage, 6 front face, 7 ancillary, 8 to 14 as in
  // interpolationMask. Answers the register behind the last one.
  uint32_t AssignInputSlots(int32_t registers[15]);
  void ClearInputUsage(uint32_t slot);   // of an input that nothing reads any longer

  bool needsWholeQuads = false;           // lanes that only help their neighbours go on behind a kill
  int32_t maxInputIndex = -1;
  uint32_t positionMask = 0;             // x, y, z, w
  uint32_t posFloatLocation = 0;         // 2: at the sample
  uint32_t paramGen = 0;
  uint32_t killUsed = 0;
  int32_t inputControl = -1;
  uint32_t colorExportMask = 0;          // by the client's targets
  uint32_t colorCount = 0;               // exports are numbered without gaps …
  uint8_t colorTarget[8] = {};           // … each goes to this target
  bool earlyDepthStencil = false;
  bool depthExport = false, maskExport = false, stencilTestExport = false, stencilOpExport = false;
  bool depthExportSuppressed = false, alphaExport = false;
  bool sampleIndexRate = false, positionAtSample = false, sampleInterpolation = false;
  bool lineStipple = false, sampleCoverage = false, frontFace = false, ancillary = false;
  uint32_t interpolationMask = 2;        // perspective sample, center, centroid, linear ditto, pull model
  uint32_t dx9TexCubeMask = 0;
  uint32_t conservativeDepth = 0;        // 1 less, 2 greater
  bool popsFlag = false;
  uint32_t exportPatchCount[2] = {};
  SCExportPatch exportPatch[2][8];
};

class SCShaderInfoCS : public SCShaderInfo {
 public:
  using SCShaderInfo::SCShaderInfo;
  uint32_t FillOutput(SCShaderOutput* output) override;
  uint32_t GetThreadsPerGroup() const override;
  void WriteInterfaceMappings() override {}

  uint32_t numThreadX = 0, numThreadY = 0, numThreadZ = 0;   // 0: not declared
  bool usesGroupIdX = false, usesGroupIdY = false, usesGroupIdZ = false;
  uint32_t threadIdComponents = 0;       // ids that the hardware delivers, beyond the first
};

}  // namespace sc
