// What a chip is like, as machine-level passes see it. No pass tests the family itself: it asks here.
//
// Answers that are a value alone stand in target_constants.def, one row a question. What takes arguments or
// looks at the stage being compiled is an operation of SCTargetInfo; where chips differ, a later family's class
// overrides an earlier one's. The number behind a question is the one that the team knows it by.
#ifndef SC_TARGET_TARGET_INFO_H
#define SC_TARGET_TARGET_INFO_H

#include "sc/core/compiler.h"
#include "sc/core/inst.h"

namespace sc {

class InstList;
class SCAssembler;
class SCCleanCFExec;
class SCEmitter;
class SCHandleLargeBranch;
class SCLegalizer;
class SCLiveInList;
class SCWaveCFGen;

// The constant answers, for whoever has no target object at hand.
class SCTargetConstants {
 public:
  explicit SCTargetConstants(uint32_t family) : column_(family - 1) { assert(column_ < 7); }

#define SC_VALUE(slot, name, ...) \
  int32_t name() const { static constexpr int32_t v[7] = {__VA_ARGS__}; return v[column_]; }
#define SC_FLAG(slot, name, ...) \
  bool name() const { static constexpr bool v[7] = {__VA_ARGS__}; return v[column_]; }
#include "sc/target/target_constants.def"
#undef SC_VALUE
#undef SC_FLAG

 protected:
  uint32_t family() const { return column_ + 1; }

 private:
  uint32_t column_;
};

class SCTargetInfo : public SCTargetConstants {
 public:
  // The object of the compiler's family, in its compile arena, ready for use. Family 0 is a fatal error.
  static SCTargetInfo* Create(Compiler* compiler);

  // ---- Registers. The client's limits and reservations are part of the stage's description.
  uint32_t GetWaveSize() const { return compiler_->description()->waveSize; }                      // 1
  uint32_t GetDescWord1() const { return compiler_->description()->setupValue; }                   // 2
  uint32_t GetVgprBudget() const;                                                                  // 6
  virtual uint32_t GetSgprBudget() const = 0;             // 7: too few is a fatal error
  virtual uint32_t GetReservedSgprCount() const = 0;      // 8: by the hardware
  uint32_t GetClientReservedVgprs() const { return compiler_->description()->numVGPRsReserved; }   // 9
  uint32_t GetTotalReservedSgprs() const {                                                         // 10
    return GetReservedSgprCount() + compiler_->description()->numSGPRsReserved;
  }
  uint32_t GetUserDataLimit() const { return compiler_->description()->numUserDataAvailable; }     // 11
  uint32_t WavesForVgprs(uint32_t count) const;           // 12: waves that fit a vector unit
  uint32_t WavesForSgprs(uint32_t count) const;           // 13
  uint32_t WavesForRegisters(uint32_t sgprs, uint32_t vgprs) const;   // 14
  uint32_t VgprBudgetForWaves(uint32_t waves) const;      // 15
  uint32_t SgprBudgetForWaves(uint32_t waves) const;      // 16
  uint32_t WavesForLds() const;                           // 202
  uint32_t RoundDownRegs(uint32_t count, bool vector) const { return count & ~(vector ? 3u : 7u); }     // 204
  uint32_t RoundUpRegs(uint32_t count, bool vector) const { return RoundDownRegs(count + (vector ? 3 : 7), vector); }  // 205
  virtual uint32_t GetSpecialSgprCount() const = 0;       // 49
  virtual uint32_t GetInputVgprCount() const = 0;         // 114: that the hardware fills
  virtual uint32_t GetMergedStageOffset() const = 0;      // 113: first user register of a merged stage
  static uint32_t GetTypeSize(uint32_t k) { return RegisterKindSize(k); }                          // 249

  // ---- Opcodes
  bool IsOpcodeAvailable(uint32_t opcode) const {                                                  // 63
    return !(SCOpcodeTable::Get(opcode).unavailableOn & SCOpcodeTable::kGenerationBit[family()]);
  }
  // Whether the opcode is one hardware instruction; longForm: one of the three-operand encoding.
  bool HasHardwareOpcode(uint32_t opcode, bool longForm) const;                                    // 64
  uint32_t GetOpcodeLatency(uint32_t opcode) const { return SCOpcodeTable::Get(opcode).latency; }  // 253

  struct CompareEntry {
    uint16_t opcode;             // 0xFFFF: no such compare
    uint16_t swappedOpcode;      // the same with its sources exchanged
    const char* name;
  };
  const CompareEntry* GetCompareEntry(uint32_t hwOpcode) const { return &compares_[hwOpcode]; }    // 57
  // The hardware opcode of a compare opcode with a condition, or -1.
  virtual int32_t GetCompareOpcode(uint32_t opcode, uint32_t condition) const = 0;                 // 58

  struct Signature {             // what the 32- and 64-bit forms of an operation share, and what not
    uint32_t operation, group, size, type;
  };
  Signature GetOpcodeSignature(uint32_t opcode) const;                                             // 59
  uint32_t FindOpcodeBySignature(const Signature& signature) const;   // 60: op::NONE when there is none
  uint32_t FindSignatureVariant(uint32_t opcode) const;   // 61: the 64-bit form of a lane-mask operation
  virtual uint32_t GetVariantOpcode(uint32_t opcode) const = 0;   // 83: flat form of a buffer access. These
  virtual uint32_t Get32BitOpcode(uint32_t opcode, bool check) const = 0;   // 254: packed form of a 16-bit one
  virtual uint32_t Get16BitOpcode(uint32_t opcode) const = 0;               // 255: … give op::Absent for none
  bool IsSpecialFlagOpcode(uint32_t opcode) const;        // the denormal mode matters
  bool HonoursDenormMode(uint32_t opcode) const;          // … or minimum and maximum follow it
  virtual bool Slot138(uint32_t opcode) const = 0;
  struct FloatModeClasses {
    uint32_t src, dst;           // 0 none, 1 the 32-bit setting, 2 the other
  };
  FloatModeClasses GetFloatModeClasses(uint32_t opcode) const;                                     // 145

  // ---- Features by bit mask
  virtual bool HasDppFeature(uint32_t mask) const = 0;        // 71
  virtual bool HasSubDwordFeature(uint32_t mask) const = 0;   // 72
  virtual bool HasDsSwizzleFeature(uint32_t mask) const = 0;  // 73
  virtual bool ScalarLoadHasFeature(uint32_t mask) const = 0; // 99
  virtual bool ScalarMemHasFeature(uint32_t mask) const = 0;  // 100

  // ---- Immediates and offsets
  bool IsInlineConstant16(uint32_t bits) const { return InlineConstantCode16(bits) != 255; }       // 104
  bool IsInlineConstant32(uint32_t bits) const { return InlineConstantCode32(bits) != 255; }       // 105
  bool IsInlineConstant64(uint32_t low, uint32_t high) const { return InlineConstantCode64(low, high) != 255; }  // 106
  virtual uint32_t InlineConstantCode16(uint32_t bits) const = 0;                                  // 107
  virtual uint32_t InlineConstantCode32(uint32_t bits) const = 0;                                  // 108
  virtual uint32_t InlineConstantCode64(uint32_t low, uint32_t high) const = 0;                    // 109
  uint32_t GetLiteral32Of64(uint32_t type, uint32_t low, uint32_t high) const;   // 110: 0 when there is none
  virtual bool AllowsDsOffsetFold(uint32_t opcode, bool flag) const = 0;                           // 88
  virtual bool IsLegalFlatOffset(int32_t offset) const = 0;                                        // 91
  virtual bool IsLegalGlobalOffset(int32_t offset) const = 0;                                      // 94
  virtual bool IsLegalScratchOffset(int32_t offset) const = 0;                                     // 97
  virtual bool IsLegalScalarMemOffset(int32_t offset) const = 0;                                   // 98
  static bool IsLegalBufferOffset(int32_t offset) { return offset >= 0 && offset < 4096; }
  int32_t EncodeOutputModifier(int32_t modifier) const;                                            // 112

  // ---- Operands of instructions that name a hardware register's field
  uint32_t EncodeHwIdField(uint32_t size, uint32_t offset) const { return EncodeHwField(4, size, offset); }   // 33, 34
  uint32_t EncodeModeField(uint32_t size, uint32_t offset) const { return EncodeHwField(1, size, offset); }   // 37
  virtual uint32_t GetHwIdFieldWidth(uint32_t field) const = 0;                                    // 35
  uint32_t GetHwIdFieldOffset(uint32_t field) const;                                               // 36
  // Puts the change to a new floating-point mode in front of an instruction; whether it wrote one.
  struct FloatMode {
    uint32_t low, high;
  };
  virtual bool EmitFloatModeChange(SCInst* before, FloatMode now, FloatMode old, bool skipEqual, bool half) = 0;  // 38

  // ---- Fixed words
  uint32_t GetEndProgramEncoding() const { return 0xBF810000; }                                    // 134
  uint32_t GetRawBufferFormatWord(bool fourChannels) const { return fourChannels ? 0x74FAC : 0x24FAC; }   // 158
  virtual void BuildBufferResource(uint32_t words[4], uint32_t baseLow, uint32_t baseHigh, bool flag,
                                   uint32_t bufferKind) const = 0;                                 // 111
  virtual uint32_t GetMaxWaitCount(uint32_t counter) const = 0;   // 159: 0 vector memory, 1 scalar and LDS, 2 exports

  // ---- Values that the hardware leaves in registers: the register, or -1, and the bits in it
  struct Place {
    int32_t reg = -1;
    uint32_t offset = 0, width = 32;
  };
  virtual Place LocateSystemValue(uint32_t index) const = 0;                                       // 226
  virtual Place LocateWaveValue(uint32_t index) const = 0;                                         // 227
  int32_t GetSystemValueRegisters(uint32_t index) const;                                           // 228
  struct SampleInfoField {
    uint32_t dword, offset, width;
  };
  virtual SampleInfoField GetSampleInfoField() const = 0;                                          // 116
  int32_t GetImmedConstBufferId() const;                                                           // 115

  // ---- Register values of the stages
  virtual uint32_t PackVsOutControl(const SCShaderInfo* info) const = 0;                           // 117
  virtual uint32_t PackVsResources(bool scratch, uint32_t userSgprs, bool a1, bool a2, bool streamOut,
                                   uint32_t buffers, bool domain, bool a8) const = 0;              // 118
  virtual uint32_t PackGsResources(bool scratch, uint32_t userSgprs, uint32_t vgprs, bool domain) const = 0;   // 119
  virtual uint32_t PackHsResources(bool scratch, uint32_t userSgprs, bool offChip, bool a3) const = 0;         // 120
  virtual uint32_t PackPsResources(bool scratch, bool a1, uint32_t userSgprs, uint32_t ldsSize) const = 0;     // 121
  uint32_t PackCsResources(bool groupX, bool groupY, bool groupZ, uint32_t threadIds, bool scratch,
                           uint32_t userSgprs, uint32_t ldsSize, bool groupSize) const;            // 122
  uint32_t PackPsInputEnables(const SCShaderInfo* info) const;                                     // 123
  uint32_t PackPsInputControl(bool paramGen, bool hasOffset, int32_t offset, int32_t count) const; // 124
  uint32_t PackZFormat(uint32_t format) const { return format & 15; }                              // 125
  uint32_t PackPositionFormat(uint32_t exports) const;                                             // 126
  uint32_t PackGsOutPrimType(const SCShaderInfo* info, bool uniqueTypes) const;                    // 127
  uint32_t PackGsInstanceCount(int32_t count) const;                                               // 128
  uint32_t PackVsOutConfig(uint32_t exports) const { return (exports & 31) << 1; }                 // 129
  uint32_t PackColorMask(const uint32_t masks[8]) const;                                           // 130
  uint32_t PackStreamOutConfig(const bool enable[4], uint32_t mask, uint32_t stream, bool maskMode) const;   // 131
  virtual uint32_t PackDepthControl(const bool flags[10]) const = 0;                               // 132

  // ---- What the stage is
  virtual bool Slot161() const = 0;
  virtual bool Slot165() const = 0;
  virtual bool AllowsParamMemoryStage() const = 0;                                                 // 229
  virtual bool IsDescFlag9Set() const = 0;                // 230: geometry outputs lie on the chip
  virtual SCInst* GetRingDescriptorInst() = 0;                                                     // 231
  virtual bool Slot233() const = 0;
  virtual bool IsSystemValueOutput(uint32_t usage) const = 0;                                      // 234
  virtual bool IsMiscVectorOutput(uint32_t usage) const = 0;                                       // 235
  bool IsExtraPositionOutput(uint32_t usage) const { return usage == 7 || usage == 8; }            // 236

  // ---- The inputs of a hardware stage, by mode 0 to 7 (2 and 7 are alike). Create puts their definitions at
  // the top of the program; Collect numbers their registers in the hardware's order.
  virtual void CreatePrologue(uint32_t mode, InstList& definitions) = 0;   // 211 to 223, odd
  virtual void CollectLiveIns(uint32_t mode, SCLiveInList& liveIns) = 0;   // 212 to 224, even
  virtual uint32_t AdjustLiveInCount(uint32_t count) const = 0;                                    // 225

  // ---- Access to private memory
  virtual void PrepareScratchSetup() = 0;                                                          // 239
  virtual void FinishScratchSetup() = 0;                                                           // 240
  virtual bool UsesFlatScratch() const = 0;                                                        // 241
  virtual void SetupScratchLoad(SCInst* load) = 0;                                                 // 242
  virtual void SetupScratchStore(SCInst* store) = 0;                                               // 243
  virtual uint32_t GetScratchLoadOpcode(uint32_t dataKind, bool flag) const = 0;   // 244: 1 byte, 2 half, else dword
  virtual uint32_t GetScratchStoreOpcode(uint32_t dataKind) const = 0;                             // 245

  // ---- The chip's pass objects, in the pass arena
  SCEmitter* CreateEmitter();                                                                      // 50
  SCAssembler* CreateAssembler();                                                                  // 51
  SCLegalizer* CreateLegalizer();                                                                  // 52
  SCWaveCFGen* CreateWaveCFGen();                                                                  // 53
  SCCleanCFExec* CreateCleanCFExec(bool late);                                                     // 54
  SCHandleLargeBranch* CreateHandleLargeBranch();                                                  // 55
  SCScheduler* CreateRegisterLimits(bool postAllocation);                                          // 56

 protected:
  explicit SCTargetInfo(Compiler* compiler);
  virtual void FillCompareTable() = 0;                                                             // 103

  Compiler* compiler_;
  CompareEntry compares_[256];   // by hardware opcode

 private:
  static uint32_t EncodeHwField(uint32_t id, uint32_t size, uint32_t offset) {
    return ((size - 1) & 31) << 11 | (offset & 31) << 6 | id;
  }
  void BuildSignatureMap();                                                                        // 62

  struct SignatureMap* signatures_ = nullptr;   // opcodes by signature
};

}  // namespace sc

#endif
