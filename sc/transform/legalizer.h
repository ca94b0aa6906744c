// Gives every instruction operands that its encoding on this chip can hold.
//
// A vector instruction has up to three forms (sc/emit/visit_vector.cpp): a short one, whose second source must be a
// vector register; a short one that picks bytes or halves of registers; a long one without literals. Each reads one
// scalar value at most, over the constant bus. Where an operand doesn't fit, a copy in front of the instruction takes
// its place:
//
//     v1 = V_ADD_U32 s0, 1000        →     v2 = V_MOV_B32 1000
//                                          v1 = V_ADD_U32 s0, v2
//
// An instruction that the chip lacks, or lacks with this modifier, becomes others that it has.
//
//     legalize_operands.cpp  the run over the blocks, copies of operands, limits that many classes share
//     legalize_vector.cpp    vector arithmetic
//     legalize_packed.cpp    … on both halves of registers
//     legalize_memory.cpp    all others
#pragma once

#include "sc/core/build.h"
#include "sc/core/inst_visitor.h"
#include "sc/target/target_info.h"

namespace sc {

class SCLegalizer : public SCInstVisitor {
 public:
  explicit SCLegalizer(Compiler* c) : compiler(c), target(c->targetInfo), lastUse_(c->passArena(), 16), pool_(c->passArena()) {}
  bool Run();  // true: some operand can't be made legal

  Compiler* const compiler;
  const SCTargetInfo* const target;

 private:
  // ---- New instructions, in front of the one that is being made legal; they are legal themselves, too
  template <class... Parts>
  SCInst* Insert(SCInst* before, uint32_t opcode, const Parts&... parts) {
    SCInst* made = Build(compiler, opcode, parts...);
    made->origin = before->origin;
    before->block->InsertBefore(before, made);
    const SCOperand* result = made->GetDst();
    made->Accept(this);
    return result->def;  // others may have taken its place
  }
  // The instruction goes; `last` has taken over what it writes.
  void Replace(SCInst* inst, SCInst* last);
  // By a new one that isn't in the block yet, and puts its result where the old one did.
  void ReplaceInPlace(SCInstVectorAlu* inst, SCInst* made);

  // ---- Copies: source i then reads the copy
  void CopySrcToVgpr(SCInst* inst, uint32_t i, bool moveAbs = false, bool moveNeg = false);
  void CopySrcToSgpr(SCInst* inst, uint32_t i) { CopySrcTo(inst, i, kind::ScalarTemp); }
  void CopySrcToM0(SCInst* inst, uint32_t i) { CopySrcTo(inst, i, kind::M0Temp); }
  void CopySrcTo(SCInst* inst, uint32_t i, uint32_t kind);
  void MaterializeImm64InSgprs(SCInst* inst, uint32_t i);
  void CopyMaskToSgprs(SCInst* inst, uint32_t i);  // unless it is in registers
  void NeedVectorSrc(SCInst* inst, uint32_t i) {
    if (!IsVector(inst, i)) CopySrcToVgpr(inst, i);
  }

  // ---- Bytes and halves of registers become whole values. Extend mode: 1 zero, 2 sign
  void WidenSubDwordSrc(SCInst* inst, uint32_t i, uint32_t extend);
  void WidenAllSubDwordSrcs(SCInst* inst);

  // ---- Limits of scalar values and literals
  void LegalizeVectorAluSrcs(SCInst* inst, bool longForm);
  void LegalizeScalarAluSrcs(SCInst* inst);
  bool ShareLiteral(SCInst* inst, uint32_t i);
  void PoolBlockLiterals(SCBlock* block);
  static void FoldModifiers(SCInst* inst, uint32_t i);
  SCOperand* GetLiteral(SCInst* user, uint64_t value);

  // ---- Questions
  static bool IsVector(const SCInst* inst, uint32_t i) {
    return inst->GetSrc(i) && inst->GetSrc(i)->IsVectorRegister();
  }
  static bool IsScalar(const SCInst* inst, uint32_t i) {
    return inst->GetSrc(i) && inst->GetSrc(i)->IsScalarRegister();
  }
  static bool IsImm(const SCInst* inst, uint32_t i) { return inst->GetSrc(i) && inst->GetSrc(i)->IsImm(); }
  static bool IsMask(const SCInst* inst, uint32_t i) {  // a lane mask that needs no copy
    const SCOperand* source = inst->GetSrc(i);
    return source && (source->IsScalarRegister() || source->kind == kind::Vcc || source->kind == kind::Exec);
  }

  // ---- Vector arithmetic (legalize_vector.cpp)
  void VisitVectorOp1(SCInstVectorOp1* inst) override;
  void VisitVectorOp2(SCInstVectorOp2* inst) override { LegalizeTwoSources(inst); }
  void VisitVectorOp2Cndmask(SCInstVectorOp2Cndmask* inst) override { LegalizeArithmetic(inst); }
  void VisitVectorOp2CarryIn(SCInstVectorOp2CarryIn* inst) override { LegalizeTwoSources(inst); }
  void VisitVectorOp2Readlane(SCInstVectorOp2Readlane* inst) override;
  void VisitVectorOp2Writelane(SCInstVectorOp2Writelane* inst) override;
  static void WrapLane(SCInst* inst);
  void VisitVectorOp2MadXk(SCInstVectorOp2MadXk* inst) override;
  void VisitVectorOp3(SCInstVectorOp3* inst) override;
  void VisitVectorOp3WithTwoOperands(SCInstVectorOp3WithTwoOperands* inst) override { LegalizeTwoSources(inst); }
  void VisitVectorOp3ReadsVcc(SCInstVectorOp3ReadsVcc* inst) override;
  void VisitVectorOp3WritesBool(SCInstVectorOp3WritesBool* inst) override;
  void VisitVectorOp3Mix(SCInstVectorOp3Mix* inst) override;
  void VisitVectorMove(SCInstVectorMove* inst) override;
  void VisitVectorOpc(SCInstVectorOpc* inst) override;
  void VisitVectorAluDPP(SCInstVectorAluDPP* inst) override;
  void VisitVectorWaveReduction(SCInstVectorWaveReduction* inst) override { WidenAllSubDwordSrcs(inst); }
  void VisitVectorWaveScan(SCInstVectorWaveScan* inst) override { WidenAllSubDwordSrcs(inst); }
  void VisitVectorInterp(SCInstVectorInterp* inst) override;
  void LegalizeTwoSources(SCInstVectorAlu* inst);
  void LegalizeArithmetic(SCInstVectorAlu* inst);
  void LegalizeParts(SCInstVectorAlu* inst);
  void LegalizeHalves(SCInstVectorAlu* inst);
  bool ExchangeSources(SCInstVectorAlu* inst) const;
  void ChangeOperation(SCInstVectorAlu* inst, uint32_t opcode, bool exchange);
  bool ReverseSubtraction(SCInstVectorAlu* inst);
  static void FoldSign(SCInstVectorAlu* inst);
  void ExtendResult(SCInstVectorAlu* inst);
  void PutResultInPart(SCInstVectorAlu* inst);
  void WriteWholeResult(SCInstVectorAlu* inst);
  bool ReplaceMissing(SCInstVectorAlu* inst);
  SCInst* SaturateSum(SCInstVectorAlu* inst, bool subtracts, bool isSigned);
  SCInst* SaturateProduct24(SCInstVectorAlu* inst, bool isSigned);
  bool SimplifyBytePermute(SCInstVectorOp3* inst);
  bool PackHalves(SCInstVectorOp3* inst);
  void WidenPermSrc(SCInstVectorOp3* inst, uint32_t i);
  bool SplitLegacyMad(SCInstVectorOp3* inst);
  bool MultiplyByLiteral(SCInstVectorOp3* inst);
  bool LowerMoveModifiers(SCInstVectorAlu* move);

  // ---- Both halves of registers (legalize_packed.cpp)
  void VisitVectorOp3Packed(SCInstVectorOp3Packed* inst) override;
  void PairHalves(SCInstVectorAlu* inst, uint32_t i);  // sources i and i + 1
  SCInst* JoinHalves(SCInstVectorAlu* inst, uint32_t i, bool* turned);

  // ---- Others (legalize_memory.cpp)
  void VisitDataShareLoad(SCInstDataShareLoad* inst) override;
  void VisitDataShareSrc2(SCInstDataShareSrc2* inst) override { NeedVectorSrc(inst, 0); }
  void VisitDataShareStore(SCInstDataShareStore* inst) override;
  void VisitDataShareAtomic(SCInstDataShareAtomic* inst) override;
  void VisitDataShareGlobalWaveSync(SCInstDataShareGlobalWaveSync* inst) override;
  void VisitMemBuf(SCInstMemBuf* inst) override;
  void VisitMemBufOther(SCInstMemBufOther*) override {}
  void VisitImage(SCInstImage* inst) override;
  void VisitExport(SCInstExport* inst) override;
  void VisitFlatBase(SCInstFlatBase* inst) override;
  void VisitGlobal(SCInstGlobal* inst) override;
  void VisitScratch(SCInstScratch* inst) override;
  void VisitInternalMisc(SCInstInternalMisc* inst) override;
  void VisitInternalOpn(SCInstInternalOpn* inst) override;
  void VisitInternalCF(SCInstInternalCF* inst) override;
  void VisitScalarOp1(SCInstScalarOp1* inst) override;
  void VisitScalarOp2(SCInstScalarOp2* inst) override { LegalizeScalarAluSrcs(inst); }
  void VisitScalarOpc(SCInstScalarOpc* inst) override { LegalizeScalarAluSrcs(inst); }
  void VisitScalarMemLoad(SCInstScalarMemLoad* inst) override;
  void VisitScalarMemStore(SCInstScalarMemStore* inst) override;
  void VisitScalarMemAtomic(SCInstScalarMemAtomic* inst) override;
  void VisitScalarMemOther(SCInstScalarMemOther*) override { illegal_ = true; }
  void VisitScalarMem(SCInstScalarMem* inst) override;
  void LegalizeStoreDataSrc(SCInst* inst, uint32_t i);
  void ComputeAddressAgain(SCInstDataShare* inst);
  void PhiOfMasks(SCInst* phi);
  SCOperand* MaskToVector(SCOperand* mask);
  SCOperand* ConstMaskToVector(uint64_t mask, SCBlock* block);

  bool illegal_ = false;
  uint32_t visited_ = 0;                             // instructions so far
  HashMap<uint32_t, uint32_t, IntTraits> lastUse_;   // of an address of local memory, by who computes it; kIsBase
  static constexpr uint32_t kIsBase = ~0u;           // other addresses are computed from it

  // Extracted bytes and halves that the next instructions may want, too: the two latest of each kind.
  struct Extract {
    SCInst* inst;
    uint32_t offset, width;
  };
  Extract shifts_[2] = {}, fields_[2] = {};

  // Constants of 64 bits that no instruction can hold, in registers of the block that is visited.
  struct PooledLiteral {
    uint64_t value;
    SCOperand* operand;
  };
  Vector<PooledLiteral> pool_;
};

}  // namespace sc
