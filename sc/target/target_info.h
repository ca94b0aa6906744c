// What a chip is like, as machine-level passes see it: they ask here, and seldom for the family itself.
//
// Answers that are a value alone stand in target_constants.def, one row a question. What takes arguments or
// looks at the stage being compiled is an operation of SCTargetInfo:
//
//     encodings.cpp        operands, immediates, offsets, fixed words
//     opcodes.cpp          which opcodes a chip has, compares, related opcodes
//     registers.cpp        register budgets and waves
//     stage_values.cpp     registers that a stage starts with, and the hardware registers that set it up
//     prologue.cpp         definitions of those registers
//     ../driver/factories.cpp   the objects of the chip's passes
#pragma once

#include "sc/core/hash_table.h"
#include "sc/core/inst.h"
#include "sc/core/shader_info.h"
#include "sc/target/target_constants.h"

namespace sc {

class InstList;
class SCAssembler;
class SCEmitListener;
class SCEmitter;
class SCLegalizer;
class SCLiveInList;

class SCTargetInfo : public SCTargetConstants {
 public:
  // The object of the compiler's family, in its compile arena, ready for use. An unknown family is a fatal error.
  static SCTargetInfo* Create(Compiler* compiler);

  // ---- Register budgets. The client's limits and reservations are part of the stage's description.
  uint32_t GetWaveSize() const { return desc()->waveSize; }   // lanes
  uint32_t GetVgprBudget() const;
  uint32_t GetSgprBudget() const;   // too few are a fatal error
  uint32_t GetReservedSgprCount() const;   // by the hardware
  uint32_t GetClientReservedVgprs() const { return desc()->numVGPRsReserved; }
  uint32_t GetTotalReservedSgprs() const { return GetReservedSgprCount() + desc()->numSGPRsReserved; }
  uint32_t GetMostUserSgprs() const;       // that the register which starts a wave can tell
  uint32_t GetUserDataLimit() const;
  uint32_t WavesForVgprs(uint32_t count) const;   // waves that fit a vector unit
  uint32_t WavesForSgprs(uint32_t count) const;
  uint32_t WavesForRegisters(uint32_t sgprs, uint32_t vgprs) const {
    uint32_t a = WavesForSgprs(sgprs), b = WavesForVgprs(vgprs);
    return a < b ? a : b;
  }
  uint32_t VgprBudgetForWaves(uint32_t waves) const;   // 0 waves: the whole budget
  uint32_t SgprBudgetForWaves(uint32_t waves) const;
  uint32_t WavesForLds() const;
  static uint32_t RoundDownRegs(uint32_t count, bool vector) { return count & ~(vector ? 3u : 7u); }
  static uint32_t RoundUpRegs(uint32_t count, bool vector) {
    return RoundDownRegs(count + (vector ? 3 : 7), vector);
  }
  uint32_t GetSpecialSgprCount() const;
  bool ExportsSharedHalves() const;   // two channels of a colour in one register, whatever format it gets later
  static uint32_t GetTypeSize(uint32_t k) { return RegisterKindSize(k); }

  // ---- Opcodes
  bool IsOpcodeAvailable(uint32_t opcode) const {
    return !(SCOpcodeTable::Get(opcode).unavailableOn >> IsaOf(family()) & 1);
  }
  // Whether the opcode is one hardware instruction; longForm: one of the three-operand encoding alone.
  bool HasHardwareOpcode(uint32_t opcode, bool longForm) const;
  static uint32_t GetOpcodeLatency(uint32_t opcode) { return SCOpcodeTable::Get(opcode).latency; }   // cycles

  bool HasShortForm(const SCInst* inst) const;                 // of a vector instruction: one of 32 bits
  // Whether the form that selects parts of registers can hold all but the sources. Its lane masks are in VCC.
  bool CanSelectParts(const SCInstVectorAlu* inst) const;

  struct CompareEntry {
    uint16_t opcode = 0xFFFF;         // of the hardware; 0xFFFF: no such compare
    uint16_t swappedOpcode = 0xFFFF;  // the compare that does the same with its sources exchanged
    const char* name = nullptr;
  };
  const CompareEntry* GetCompareEntry(uint32_t hwOpcode) const { return &compares_[hwOpcode]; }
  // What a compare opcode with an SCCondition becomes, and the compare that does the same with its sources
  // exchanged; hw::none: there is none.
  static hw::Inst GetCompareInst(uint32_t opcode, uint32_t condition);
  hw::Inst GetSwappedCompare(hw::Inst compare) const;
  // The first one's hardware opcode, or -1.
  int32_t GetCompareOpcode(uint32_t opcode, uint32_t condition) const;

  // What the 32- and 64-bit forms of a scalar operation share, and in what they differ.
  struct Signature {
    uint32_t operation, group, size, type;
  };
  static Signature GetOpcodeSignature(uint32_t opcode);
  uint32_t FindOpcodeBySignature(const Signature& signature) const;   // the lowest, or op::NONE
  uint32_t FindSignatureVariant(uint32_t opcode) const;   // the 64-bit form of a lane-mask operation
  // Related opcodes; op::Absent: none.
  uint32_t GetVariantOpcode(uint32_t opcode) const;   // the flat or global form of a buffer access
  uint32_t Get32BitOpcode(uint32_t opcode,
                          bool check) const;              // packed form of a 16-bit one; check: if it has code
  uint32_t Get16BitOpcode(uint32_t opcode) const;   // and back

  bool IsSpecialFlagOpcode(uint32_t opcode) const;        // the denormal mode matters
  bool HonoursDenormMode(uint32_t opcode) const;          // … also to minimum and maximum
  bool HonoursClamp(uint32_t opcode) const;                    // likewise, as far as this chip can
  struct FloatModeClasses {
    uint32_t src, dst;                // 0 none, 1 the 32-bit setting of the mode register, 2 the other
  };
  FloatModeClasses GetFloatModeClasses(uint32_t opcode) const;
  bool FractRoundsTowardZero() const;

  // ---- Features: whether the chip has one of those in the mask
  bool HasDppFeature(uint32_t mask) const { return GetDppFeatures() & mask; }
  bool HasSubDwordFeature(uint32_t mask) const { return GetSubDwordFeatures() & mask; }
  bool HasDsSwizzleFeature(uint32_t mask) const { return GetDsSwizzleFeatures() & mask; }
  bool ScalarLoadHasFeature(uint32_t mask) const { return GetScalarLoadFeatures() & mask; }
  bool ScalarMemHasFeature(uint32_t mask) const { return GetScalarMemFeatures() & mask; }

  // ---- Immediates: the code of a constant that needs no literal word, or 255
  bool IsInlineConstant16(uint32_t bits) const { return InlineConstantCode16(bits) != 255; }
  bool IsInlineConstant32(uint32_t bits) const { return InlineConstantCode32(bits) != 255; }
  bool IsInlineConstant64(uint32_t low, uint32_t high) const { return InlineConstantCode64(low, high) != 255; }
  uint32_t InlineConstantCode16(uint32_t bits) const;
  uint32_t InlineConstantCode32(uint32_t bits) const;
  uint32_t InlineConstantCode64(uint32_t low, uint32_t high) const;
  // The literal word that stands for a 64-bit constant of a data type; 0: none does.
  static uint32_t GetLiteral32Of64(uint32_t type, uint32_t low, uint32_t high);
  static uint32_t EncodeOutputModifier(int32_t modifier) {
    return modifier == -1 ? 3 : modifier == 1 || modifier == 2 ? modifier : 0;
  }

  // ---- Byte offsets that an instruction can hold
  bool AllowsDsOffsetFold(uint32_t opcode, bool flag) const;
  bool IsLegalFlatOffset(int32_t offset) const {
    return offset == 0 ? IsGeneration2OrLater() : offset > 0 && offset < GetFlatOffsetLimit();
  }
  bool IsLegalGlobalOffset(int32_t offset) const {
    return offset >= GetGlobalOffsetMin() && offset < GetGlobalOffsetLimit();
  }
  bool IsLegalScratchOffset(int32_t offset) const {
    return offset >= GetScratchOffsetMin() && offset < GetScratchOffsetLimit();
  }
  bool IsLegalScalarMemOffset(int32_t offset) const {
    return offset >= GetScalarMemOffsetMin() && offset < GetScalarMemOffsetLimit();
  }
  bool IsLegalBufferOffset(int32_t offset) const { return offset >= 0 && offset < GetBufferOffsetLimit(); }

  // ---- Operands that name a field of a hardware register
  static uint32_t EncodeModeField(uint32_t size, uint32_t offset) { return EncodeHwField(1, size, offset); }
  // Puts the change to another floating-point mode in front of an instruction; whether it wrote one.
  // skipEqual: the old mode is known; half: only the bits that rounding and denormals take.
  struct FloatMode {
    uint32_t low, high;               // SCShaderInfo's floatMode and modeFlags
  };
  bool EmitFloatModeChange(SCInst* before, FloatMode now, FloatMode old, bool skipEqual, bool half) const;

  // ---- Fixed words
  static constexpr uint32_t GetEndProgramEncoding() { return 0xBF810000; }
  static uint32_t GetRawBufferFormatWord(bool fourChannels) { return fourChannels ? 0x74FAC : 0x24FAC; }
  uint32_t GetMaxWaitCount(uint32_t counter) const {   // 0 vector memory, 1 scalar memory and LDS, 2 exports
    return counter == 0 ? GetMaxVectorMemoryCount() : counter == 1 ? 15 : counter == 2 ? 7 : 0;
  }

  // ---- Values that the hardware leaves in registers: the register, or -1, and the bits in it
  struct Place {
    int32_t reg = -1;
    uint32_t offset = 0, width = 32;
  };
  Place LocateSystemValue(uint32_t index) const;   // in the vector registers of the current stage
  uint32_t GetInputVgprCount() const;   // that the hardware fills
  uint32_t GetMergedStageOffset() const;   // first user register of a merged stage
  // With the switch SplitUserData each half has so many of its own, the second one's from there on.
  static constexpr uint32_t kSplitUserSgprs = 16, kSecondUserSgpr = 24;
  // The last family runs a vertex or domain program, and the hull or geometry program behind it, in the same waves.
  enum class Half : uint8_t { Whole, First, Second };
  Half GetHalf() const;
  // So many registers, from the first one on, belong to the second half while the first one runs.
  uint32_t GetKeptRegisterCount(bool vector) const;

  // ---- Values of the hardware registers that set a stage up
  uint32_t PackVsOutControl(const SCShaderInfoVS* info) const;
  struct VsResources {
    bool waveCount, streams, streamOut, scratch;
    uint32_t userSgprs, streamOutBuffers;
    bool offChip, paramSlots;
  };
  uint32_t PackVsResources(const VsResources& r) const;
  uint32_t PackGsResources(bool scratch, uint32_t userSgprs, uint32_t exportVgprs, bool offChip) const;
  uint32_t PackHsResources(bool scratch, uint32_t userSgprs, bool offChip, bool tessFactors) const;
  uint32_t PackPsResources(bool scratch, bool waveCount, uint32_t userSgprs, uint32_t ldsGranules) const;
  struct CsResources {
    bool groupIdX, groupIdY, groupIdZ;
    uint32_t threadIds;               // beyond the first
    bool scratch;
    uint32_t userSgprs, ldsGranules;
    bool groupSize;
  };
  static uint32_t PackCsResources(const CsResources& r);
  static uint32_t PackPsInputEnables(const SCShaderInfoPS* info);
  static uint32_t PackPsInputControl(bool paramGen, bool hasOffset, int32_t offset, int32_t count);
  static uint32_t PackZFormat(uint32_t format) { return format & 15; }
  static uint32_t PackPositionFormat(uint32_t exports) {
    return 0x4444 & ((1u << 4 * (exports < 4 ? exports : 4)) - 1);
  }
  static uint32_t PackGsOutPrimType(const SCShaderInfoGS* info, bool uniqueTypes);
  static uint32_t PackGsInstanceCount(int32_t count) { return count < 1 ? 0 : (count & 127) << 2 | 1; }
  static uint32_t PackVsOutConfig(uint32_t exports) { return (exports & 31) << 1; }
  static uint32_t PackColorMask(const uint32_t masks[8]);
  static uint32_t PackStreamOutConfig(const bool enable[4], uint32_t mask, uint32_t stream, bool maskMode);
  struct DepthControl {
    bool stencilTestExport, stencilOpExport, depthExport, maskExport, kill, earlyDepthStencil, execOnHierFail;
    bool depthLess, depthGreater;     // than the interpolated one, promised
    bool pops;
  };
  uint32_t PackDepthControl(const DepthControl& c) const;

  // ---- What the stage is
  bool AllowsParamMemoryStage() const;

  // ---- The inputs of a hardware stage, by its SCStageMode. Create adds definitions; Collect numbers their registers in the hardware's order.
  void CollectLiveIns(uint32_t mode, SCLiveInList& liveIns);
  SCInst* EmitLdsLimitInit();                             // M0 gets the size of local memory, see NeedsLdsLimitInit
  SCInst* GetRingDescriptorInst(SCBlock* block);

  // ---- Access to private memory
  void SetupScratchLoad(SCInst* load) { SetupScratchAccess(load, 2); }
  void SetupScratchStore(SCInst* store) { SetupScratchAccess(store, 3); }
  uint32_t GetScratchLoadOpcode(uint32_t dataKind, bool isSigned) const;   // 1 byte, 2 half, else dword
  uint32_t GetScratchStoreOpcode(uint32_t dataKind) const;

  // ---- The chip's pass objects
  SCEmitter* CreateEmitter(SCEmitListener* listener);
  SCAssembler* CreateAssembler();
  SCLegalizer* CreateLegalizer();
  SCScheduler* CreateRegisterLimits();

 private:
  explicit SCTargetInfo(Compiler* compiler);
  const SCShaderDescription* desc() const { return compiler_->description(); }
  uint32_t stage() const { return compiler_->stage(); }
  uint32_t mode() const { return desc()->hwStageMode; }
  bool RunsOnExportStage() const { return desc()->RunsOnExportStage(); }

  static uint32_t EncodeHwField(uint32_t id, uint32_t size, uint32_t offset) {
    return ((size - 1) & 31) << 11 | (offset & 31) << 6 | id;
  }
  void FillCompareTable();
  void BuildSignatureMap();
  void SetupScratchAccess(SCInst* access, uint32_t resourceSrc);

  Compiler* compiler_;
  CompareEntry compares_[256];        // by hardware opcode
  struct SignatureTraits {
    static uint32_t Hash(const Signature& s) {
      return HashInt(s.operation | s.group << 8 | s.size << 16 | s.type << 24);
    }
    static bool Equal(const Signature& a, const Signature& b) {
      return a.operation == b.operation && a.group == b.group && a.size == b.size && a.type == b.type;
    }
  };
  HashMap<Signature, uint32_t, SignatureTraits> signatures_;
};

}  // namespace sc
