// Vector arithmetic. One instruction has up to four forms:
//
//     short      one word; the second source is a vector register, lane masks are VCC
//     parts      the short form with a word behind it that selects bytes or halves of registers (SDWA)
//     lanes      … that takes the first source from other lanes (DPP)
//     long       two words: any operands, modifiers, no literal
#include <stdlib.h>

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/emit/assembler.h"
#include "sc/emit/waits.h"
#include "sc/eval/constant_evaluator.h"

namespace sc {

using namespace op;

namespace {

// Either value stands where the first source's number would go. EncodeSDWA and EncodeDPP return it
// after handing the extra word, which then holds the real first source, to Literal.
constexpr uint32_t kPartsFollow = 249, kLanesFollow = 250;   // in the first source's field

// The part of a register, as SDWA words name it. There is none of 24 bits: factors of that size take the whole.
uint32_t PartCode(uint32_t size, uint32_t byte) {
  // A half at byte 2 gives 4 + 1 = 5, a byte at 3 gives 3, and sizes above 2 give 6, whatever the
  // byte is.
  return size > 2 ? 6 : size == 1 ? byte % 4 : 4 + (byte >> 1 & 1);
}

// Offsets may run over several registers, so only bit 1 counts: 2 and 6 are upper halves, 0 and 4
// lower ones. A source beyond the count gives 0, so callers may ask for more sources than there
// are.
uint32_t UpperHalf(const SCInst* inst, uint32_t i) {
  return i < inst->GetSrcCount() ? inst->src(i).subloc >> 1 & 1 : 0;
}

}  // namespace

// Ends a visit by recording its writes, from which later instructions learn how long they must
// pause. It has to come after the instruction is emitted and after its own pauses, or the
// instruction would be held up by its own results.
void SCAssembler::FinishVector(const SCInstVectorAlu* inst) {
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
    const SCOperand* result = inst->GetDst(i);
    if (!result) continue;
    switch (result->kind) {
      case kind::Vgpr: hazards_.Write(Hazard::LaneRead, result); break;
      case kind::Exec: hazards_.Write(Hazard::LaneReadExec, result); break;
      case kind::M0: hazards_.Write(Hazard::M0, result); break;
      case kind::Sgpr:
        hazards_.Write(Hazard::ScalarAddress, result);
        hazards_.Write(Hazard::ScalarLoad, result);
        break;
    }
  }
  // The switch above has no case for VCC; its writes are recorded here alone.
  if (inst->WritesVcc()) hazards_.WriteVcc();
}

// By type, and by the size of the first source: 64 bits count as 32. Not all arithmetic is counted; each visit says
// what is, as clients know these numbers.
void SCAssembler::CountArithmetic(const SCInst* inst) {
  // Without statistics, or with a result of another type, nothing is counted. First sources of
  // other sizes than 2, 4 and 8 still enter the float or integer total, but neither of the counts
  // by size.
  ShaderStats* stats = info->stats;
  const uint32_t type = inst->row().dstType, size = inst->row().srcSize[0];
  if (!stats || (type != SCTypeFloat && type != SCTypeUnsigned && type != SCTypeSigned)) return;
  const bool isFloat = type == SCTypeFloat;
  ++(isFloat ? stats->uNumFpInst : stats->uNumIntInst);
  if (size == 2) ++(isFloat ? stats->uNumF16Inst : stats->uNumInt16Inst);
  else if (size == 4 || size == 8) ++(isFloat ? stats->uNumF32Inst : stats->uNumInt32Inst);
}

void SCAssembler::CountVectorMove() {
  if (info->stats) ++info->stats->uNumVMovInst, ++info->stats->uNumMovInst;
}

// ---- Forms

bool SCAssembler::IsPartial(const SCInstVectorAlu* inst) const {
  // A result narrower than a register is enough for this, even where all sources are whole: the
  // rest of the register may have to survive.
  if (inst->resultExtend || inst->dstWidth < 4 || inst->SrcNeedsExtension(0)) return true;
  return inst->GetNumSrcOperands() > 1 && inst->SrcNeedsExtension(1);
}

// Builds the word that describes the parts and leaves it with Literal, to go out behind the
// instruction that the caller encodes with the returned marker. The second source's number is not
// in it: the caller supplies that through EncodeSecondSource, while its part and modifiers are set
// here.
uint32_t SCAssembler::EncodeSDWA(const SCInstVectorAlu* inst) {
  uint32_t family = compiler->family;
  bool takesScalars = target->HasSubDwordFeature(SubDwordHalves);
  uint64_t word = 0;
  auto put = [&](fld::Field field, uint32_t value) { word |= HwPut(family, field, value); };
  Check(target->GetSubDwordFeatures());
  CheckTiedSource(inst);

  auto isVector = [inst](uint32_t i) { return inst->GetSrc(i) && inst->GetSrc(i)->kind == kind::Vgpr; };
  put(fld::SDWA_src0, isVector(0) || !takesScalars ? EncodeVectorSrc(inst, 0) : EncodeScalarSrc(inst, 0));
  // The field before holds a register number without saying which kind it is. This bit tells
  // scalar sources from vector registers.
  put(fld::SDWA_s0, !isVector(0));
  put(fld::SDWA_src0_sel, PartCode(inst->src(0).size, inst->src(0).subloc));
  put(fld::SDWA_src0_sext, inst->GetSrcExtend(0) == 2);
  put(fld::SDWA_src0_neg, inst->srcNeg & 1);
  put(fld::SDWA_src0_abs, inst->srcAbs & 1);
  if (inst->GetNumSrcOperands() > 1 && inst->GetSrcCount() > 1) {
    put(fld::SDWA_s1, !isVector(1));
    put(fld::SDWA_src1_sel, PartCode(inst->src(1).size, inst->src(1).subloc));
    put(fld::SDWA_src1_sext, inst->GetSrcExtend(1) == 2);
    put(fld::SDWA_src1_neg, inst->srcNeg >> 1 & 1);
    put(fld::SDWA_src1_abs, inst->srcAbs >> 1 & 1);
  }

  constexpr uint32_t kPadWithZero = 0, kPadWithSign = 1, kKeepRest = 2;
  // A compare yields a mask, so it has no part of a result to select and no clamp or scale. Its
  // result is named only where it is not VCC.
  if (inst->IsCompare()) {
    if (inst->GetDst() && inst->GetDst()->kind != kind::Vcc) {
      Check(target->HasSubDwordFeature(SubDwordScalars));
      put(fld::SDWA_sdst, EncodeCarryDst(inst, 0));
      put(fld::SDWA_sd, 1);
    }
  } else {
    if (inst->resultExtend) {
      // The size of resultExtend is the width that the operation yields, its sign the kind of
      // extension: -16 selects the lower half (4) and fills the rest with the sign; values other
      // than 16 and -16 select byte 0.
      put(fld::SDWA_dst_sel, abs(inst->resultExtend) == 16 ? 4 : 0);
      put(fld::SDWA_dst_unused, inst->resultExtend < 0 ? kPadWithSign : kPadWithZero);
    } else {
      put(fld::SDWA_dst_sel, PartCode(inst->dstWidth, inst->dstByte));
      // A narrow result must leave its neighbours in the register alone. That is why the tied
      // source is checked at the top: what is kept is the old content of the result's own
      // register.
      put(fld::SDWA_dst_unused, inst->dstWidth >= 4 ? kPadWithZero : kKeepRest);
    }
    put(fld::SDWA_clamp, inst->clamp);
    put(fld::SDWA_omod, target->EncodeOutputModifier(inst->outputModifier));
    Check(!inst->outputModifier || target->HasSubDwordFeature(SubDwordScale));
  }
  Literal(word);
  return kPartsFollow;
}

// From 16 bits to 32, as a float.
void SCAssembler::WidenUpperHalf(uint32_t to, uint32_t from) {
  const uint32_t family = compiler->family;
  // The selectors come out as 5, the upper half, for the source and 6, the whole register, for the
  // result. The word has to be handed over before the instruction that it follows is encoded.
  Literal(HwPut(family, fld::SDWA_src0, from) | HwPut(family, fld::SDWA_src0_sel, PartCode(2, 2)) |
          HwPut(family, fld::SDWA_dst_sel, PartCode(4, 0)));
  emitter_->EncodeVOP1(hw::v_cvt_f32_f16, to, kPartsFollow);
}

// Sources of these instructions have fixed places: 0 is the value from another lane, 1 the bank
// mask, 2 the row mask, 3 the control, and 5 the second operand, if there is one. Masks and
// control have to be constants.
uint32_t SCAssembler::EncodeDPP(const SCInstVectorAluDPP* inst) {
  uint32_t family = compiler->family;
  auto constant = [this, inst](uint32_t i) {
    return inst->GetSrc(i) && inst->GetSrc(i)->IsImm() ? inst->GetSrc(i)->immLow : Fail();
  };
  int32_t control = emitter_->GetDPPControl(inst, constant(3));
  // A negative control means that no encoding was found for the wanted lanes.
  Check(control >= 0 && target->GetDppFeatures());
  // The modifier bits are numbered like the sources, so the second operand's are found by shifting
  // by 5, not by 1.
  Literal(HwPut(family, fld::DPP_src0, EncodeVectorSrc(inst, 0)) | HwPut(family, fld::DPP_dpp_ctrl, control) |
          HwPut(family, fld::DPP_bound_ctrl, !inst->keepOld) | HwPut(family, fld::DPP_src0_neg, inst->srcNeg) |
          HwPut(family, fld::DPP_src0_abs, inst->srcAbs) | HwPut(family, fld::DPP_src1_neg, inst->srcNeg >> 5) |
          HwPut(family, fld::DPP_src1_abs, inst->srcAbs >> 5) | HwPut(family, fld::DPP_bank_mask, constant(1)) |
          HwPut(family, fld::DPP_row_mask, constant(2)));
  return kLanesFollow;
}

// In the short form, the second source of an instruction with parts.
uint32_t SCAssembler::EncodeSecondSource(const SCInst* inst) {
  // The number alone does not show that it is a scalar register's: EncodeSDWA sets a bit for that,
  // by the same test of the operand's kind. The two have to agree.
  bool scalar = target->HasSubDwordFeature(SubDwordHalves) && inst->GetSrc(1) && inst->GetSrc(1)->kind != kind::Vgpr;
  return scalar ? EncodeScalarSrc(inst, 1) : EncodeVectorSrc(inst, 1);
}

void SCAssembler::EncodeLong(hw::Inst hwInst, const SCInstVectorAlu* inst, uint32_t vdst, uint32_t sources,
                             uint32_t halves) {
  constexpr fld::Field kSources[3] = {fld::VOP3_src0, fld::VOP3_src1, fld::VOP3_src2};
  // Callers pass the instruction's own operand count, but the form has fields for three sources
  // only. A fourth, as the VCC operand in VisitVectorOp3ReadsVcc, is read implicitly.
  if (sources > 3) sources = 3;
  // Of registers' parts, this form knows halves alone, for operations of 16 bits.
  for (uint32_t i = 0; i < sources; ++i)
    Check(!inst->SrcNeedsExtension(i) ||
          (inst->GetSrcSizeLimit(i) == 2 && inst->src(i).size == 2 && inst->GetSrcExtend(i) != 2));
  Check(!inst->resultExtend);
  if (inst->dstWidth < 4) {
    // A 16-bit result may go to the upper half, or to the lower one if the operation is known to
    // leave the upper half as it is. Otherwise a narrow write would destroy what lies beside it.
    Check(inst->row().dstSize == 2 && inst->dstWidth == 2 && (inst->dstByte || inst->row().keepsHalf));
    CheckTiedSource(inst);
  }
  HwCode code = emitter_->Begin(hwInst, HwFormat::VOP3);
  code.Put(fld::VOP3_vdst, vdst);
  for (uint32_t i = 0; i < sources; ++i) code.Put(kSources[i], EncodeSrc(inst, i));
  // This can be asked only after all sources are encoded, since encoding one may leave a literal
  // pending. Clearing it keeps a stray word from following the instruction.
  Check(!emitter_->IsLiteralPending());
  emitter_->ClearLiteral();

  // Modifier bits of sources that are not encoded are dropped: with two sources the mask is 3.
  uint32_t mask = (1 << sources) - 1;
  code.Put(fld::VOP3_neg, inst->srcNeg & mask).Put(fld::VOP3_omod, target->EncodeOutputModifier(inst->outputModifier));
  if (kHwInsts[hwInst].carryOut) {               // takes the place of the absolute bits, and of old chips' clamp
    code.Put(fld::VOP3_sdst, EncodeCarryDst(inst, inst->GetCarryDstIndex()));
    Check(!(inst->srcAbs & mask));
    if (!HasLateFormats(compiler->family)) Check(!inst->clamp);
    else code.Put(fld::VOP3_clamp, inst->clamp);
  } else {
    code.Put(fld::VOP3_abs, inst->srcAbs & mask).Put(fld::VOP3_clamp, inst->clamp).Put(fld::VOP3_op_sel, halves);
    // A chip whose field is too narrow for the wanted halves has to fail here; otherwise the
    // operation would read or write the wrong half.
    Check(HwFits(compiler->family, fld::VOP3_op_sel, halves));
  }
  emitter_->Emit(code);
}

// Which sources, and whether the result, are the upper halves of registers.
static uint32_t HalvesOf(const SCInst* inst, uint32_t sources) {
  // Bits 0 to 2 stand for the sources and bit 3 for the result. With source 1 and the result in
  // upper halves this gives 2 + 8 = 10. The loop's limit of 3 keeps a fourth source from setting
  // the result's bit.
  uint32_t halves = inst->dstWidth < 4 ? (inst->dstByte >> 1 & 1) << 3 : 0;
  for (uint32_t i = 0; i < sources && i < 3; ++i) halves |= UpperHalf(inst, i) << i;
  return halves;
}

// ---- One source

void SCAssembler::VisitVectorOp1(SCInstVectorOp1* inst) {
  hw::Inst hwInst = Select(inst);
  bool toScalar = inst->opcode == V_READFIRSTLANE_B32;
  if (toScalar && compiler->IsSwitchOn(Switch::InterpReadlaneWorkaround))
    Pause(hazards_.Missing(Hazard::Interpolated, inst->src(0)));
  // A negative number means that the chip has no such opcode; the move is then made with an index
  // mode around a plain move. Moves made that way are not counted.
  if ((inst->opcode == V_MOVRELD_B32 || inst->opcode == V_MOVRELS_B32) &&
      kHwInsts[hwInst].Number(compiler->family) < 0) {
    EncodeRelativeMove(inst);
  } else {
    uint32_t vdst = toScalar ? EncodeScalarDst(inst) : EncodeVectorDst(inst);
    // Parts come first, as the long form cannot extend a result or select bytes. EncodeSDWA is
    // called within the encoding, so that its word directly follows this instruction.
    if (IsPartial(inst)) emitter_->EncodeVOP1(hwInst, vdst, EncodeSDWA(inst));
    else if (inst->NeedsVop3()) EncodeLong(hwInst, inst, vdst, 1);
    else emitter_->EncodeVOP1(hwInst, vdst, EncodeSrc(inst, 0));
    CountArithmetic(inst);
    if (inst->opcode == V_MOVRELD_B32 || inst->opcode == V_MOVRELS_B32) CountVectorMove();
  }
  FinishVector(inst);
}

// Newer chips have a mode for it: while it is on, an index is added to the numbers of sources or results.
bool SCAssembler::NeedsIndexMode(const SCInst* inst) const {
  // EncodeRelativeMove asks this of the neighbours, too. It must give the same answer as the test
  // in VisitVectorOp1, or one move would count on a mode that the other neither set nor left on.
  return (inst->opcode == V_MOVRELD_B32 || inst->opcode == V_MOVRELS_B32) &&
         !target->HasHardwareOpcode(inst->opcode, false);
}

// Moves in a row leave it on.
void SCAssembler::EncodeRelativeMove(const SCInst* inst) {
  const SCInst *before = inst->GetPrevInst(), *next = inst->GetNextInst();
  // The mode may be reused only if it was set for the same direction and the same index: the index
  // is taken when the mode is switched on.
  const bool isOn = before && NeedsIndexMode(before) && before->opcode == inst->opcode && SameSource(inst, 1, before, 1);
  // The next move may differ in direction or index. It then switches the mode on anew, which
  // replaces the setting, so switching it off in between is not needed.
  const bool stays = next && NeedsIndexMode(next);
  // With 1 the index is added to the number of source 0, with 8 to that of the result.
  uint32_t mode = inst->opcode == V_MOVRELS_B32 ? 1 : 8;
  if (!isOn) emitter_->EncodeSOPC(hw::s_set_gpr_idx_on, EncodeScalarSrc(inst, 1), mode);
  emitter_->EncodeVOP1(hw::v_mov_b32, EncodeVectorDst(inst), EncodeSrc(inst, 0));
  // The mode must not outlast the last move, as it would shift the register numbers of whatever
  // vector instruction follows.
  if (!stays) emitter_->EncodeSOPP(hw::s_set_gpr_idx_off, 0);
}

// ---- Two sources

void SCAssembler::EncodeTwoSources(const SCInstVectorAlu* inst) {
  // Picks the smallest form that can hold the operands: with parts if some are needed and a short
  // form exists, then the short one, else the long one, which also takes a carry outside VCC or a
  // second source that is no vector register.
  hw::Inst hwInst = Select(inst);
  bool hasShort = HasShortVop2(compiler->family, hwInst);
  bool vector1 = inst->GetSrc(1) && inst->GetSrc(1)->kind == kind::Vgpr;
  bool partial = IsPartial(inst);
  // An accumulating operation has no field for its addend: it adds to the result's register, so
  // source 2 has to be that same register.
  if (inst->row().accumulates) Check(inst->GetSrcCount() > 2 && SameRegister(inst->GetDst(), inst->src(2)));
  uint32_t vdst = EncodeVectorDst(inst);
  // Whether the short form and the one with parts are counted depends on the class; the long one always is.
  bool counts = inst->Is<SCInstVectorOp2Cndmask>();
  if (partial && hasShort) {
    // The form with parts has no field for a carry register, so the carry has to be in VCC.
    Check(!inst->CarryNotVcc());
    emitter_->EncodeVOP2(hwInst, vdst, EncodeSDWA(inst), EncodeSecondSource(inst));
  } else if (hasShort && vector1 && !inst->NeedsVop3() && !inst->CarryNotVcc() && !inst->Src1NotVectorReg()) {
    emitter_->EncodeVOP2(hwInst, vdst, EncodeSrc(inst, 0), EncodeVectorSrc(inst, 1));
    counts |= !inst->Is<SCInstVectorOp3WithTwoOperands>() || inst->row().writesCarry;
  } else {
    EncodeLong(hwInst, inst, vdst, inst->GetNumSrcOperands(), HalvesOf(inst, 2));
    counts = true;
  }
  if (counts) CountArithmetic(inst);
  FinishVector(inst);
}

void SCAssembler::VisitVectorOp2(SCInstVectorOp2* inst) {
  if (inst->opcode == V_SWAP_B32) {
    // The two registers to exchange are named by the result and the single source, hence the
    // format for one source.
    emitter_->EncodeVOP1(hw::v_swap_b32, EncodeVectorDst(inst), EncodeSrc(inst, 0));
    FinishVector(inst);
  } else {
    EncodeTwoSources(inst);
  }
}

// One lane, to or from a scalar register. Source 1 says which.
void SCAssembler::VisitVectorOp2Readlane(SCInstVectorOp2Readlane* inst) {
  if (compiler->IsSwitchOn(Switch::InterpReadlaneWorkaround))
    Pause(hazards_.Missing(Hazard::Interpolated, inst->src(0)));
  // The first source's field counts vector registers from 256, while EncodeVectorSrc gives the
  // bare number: register 5 becomes 261.
  EncodeLane(inst, EncodeScalarDst(inst), 256 + EncodeVectorSrc(inst, 0));
}

void SCAssembler::VisitVectorOp2Writelane(SCInstVectorOp2Writelane* inst) {
  // Here the value comes from a scalar source, and only the result is a vector register.
  EncodeLane(inst, EncodeVectorDst(inst), EncodeScalarSrc(inst, 0));
}

void SCAssembler::EncodeLane(const SCInstVectorAlu* inst, uint32_t vdst, uint32_t src0) {
  hw::Inst hwInst = Select(inst);
  Check(!inst->NeedsVop3());
  // The lane number is a scalar source even in the short form, whose second field otherwise names
  // a vector register.
  uint32_t lane = EncodeScalarSrc(inst, 1);
  if (HasShortVop2(compiler->family, hwInst)) {
    emitter_->EncodeVOP2(hwInst, vdst, src0, lane);
  } else {
    Check(!emitter_->IsLiteralPending());
    emitter_->ClearLiteral();
    emitter_->Emit(emitter_->Begin(hwInst, HwFormat::VOP3).Put(fld::VOP3_vdst, vdst).Put(fld::VOP3_src0, src0)
                       .Put(fld::VOP3_src1, lane));
  }
  FinishVector(inst);
}

// A multiplication and an addition, one with a constant that always follows.
void SCAssembler::VisitVectorOp2MadXk(SCInstVectorOp2MadXk* inst) {
  bool half = inst->opcode == V_MADAK_F16 || inst->opcode == V_MADMK_F16;
  // With V_MADAK the constant is the addend, source 2, and source 1 is the register; with V_MADMK
  // it is the factor, source 1, and source 2 is the register. So 3 - constant is the index of the
  // one that is left.
  uint32_t constant = inst->opcode == V_MADAK_F16 || inst->opcode == V_MADAK_F32 ? 2 : 1;
  const SCOperand* operand = inst->GetSrc(constant);
  Check(operand && operand->IsImm() && !IsPartial(inst) && !UpperHalf(inst, 3 - constant));
  Check(!inst->srcNeg && !inst->srcAbs && !inst->clamp && !inst->outputModifier);
  // The constant takes the place behind the instruction, so nothing else here may need a literal.
  // For 16 bits the upper half is masked off.
  Literal(operand ? operand->immLow & (half ? 0xFFFF : ~0u) : 0);
  emitter_->EncodeVOP2(Select(inst), EncodeVectorDst(inst), EncodeSrc(inst, 0), EncodeVectorSrc(inst, 3 - constant));
  FinishVector(inst);
}

// ---- Three sources

void SCAssembler::VisitVectorOp3(SCInstVectorOp3* inst) {
  // The hardware instruction is chosen by this opcode, while operands, modifiers and the count
  // still come from the instruction itself.
  const uint32_t opcode = FusedOpcode(compiler, inst->opcode);
  uint32_t sources = inst->GetNumSrcOperands();
  bool shifts = opcode == V_ALIGNBIT_B32 || opcode == V_ALIGNBYTE_B32;   // by a byte of source 2
  uint32_t halves = shifts ? inst->src(2).subloc & 3 : HalvesOf(inst, sources);
  EncodeLong(SelectHwInst(opcode), inst, EncodeVectorDst(inst), sources, halves);
  if (!inst->Is<SCInstVectorOp3WritesBool>()) CountArithmetic(inst);
  FinishVector(inst);
}

void SCAssembler::VisitVectorOp3ReadsVcc(SCInstVectorOp3ReadsVcc* inst) {
  uint32_t missing = 0;
  // The hardware reads the condition from VCC without naming it. If it lies elsewhere it is copied
  // there first, and the whole hazard window is taken as missing because that write has only just
  // happened.
  if (inst->GetSrc(3) && inst->GetSrc(3)->kind != kind::Vcc) {
    emitter_->EncodeSOP1(hw::s_mov_b64, target->GetVccCode(), EncodeScalarSrc(inst, 3));
    missing = target->GetVccHazardWindow();
  }
  // VCC may also have been written by an earlier instruction. The longer of both waits is taken,
  // not their sum, since they pass at the same time.
  if (inst->opcode == V_DIV_FMAS_F32 || inst->opcode == V_DIV_FMAS_F64)
    missing = std::max(missing, hazards_.MissingForVcc());
  // The pause has to lie between the copy and the operation that reads VCC.
  Pause(missing);
  VisitVectorOp3(inst);
}

// Sources 2k and 2k + 1 are the halves of operand k, both of one register or constant.
void SCAssembler::VisitVectorOp3Packed(SCInstVectorOp3Packed* inst) {
  // Index 0 of sel and neg describes the operation on the lower halves, index 1 the one on the
  // upper halves; bit k in each belongs to operand k.
  uint32_t operands = inst->GetNumSrcOperands() >= 6 ? 3 : 2, sel[2] = {}, neg[2] = {};
  if (inst->GetSrcCount() < 2 * operands) {
    Fail();
    return;
  }
  for (uint32_t k = 0; k < operands; ++k) {
    const SCSource &low = inst->src(2 * k), &high = inst->src(2 * k + 1);
    // An operand has one source field for both halves, so they may differ only in which half they
    // take. Registers are compared after adding whole registers from the offset: register 4 at
    // byte 6 and register 5 at byte 0 are both register 5.
    Check(low.opnd && high.opnd && low.opnd->kind == high.opnd->kind &&
          (low.opnd->IsImm() ? uint16_t(low.opnd->immLow) == uint16_t(high.opnd->immLow)
                             : low.opnd->reg + low.subloc / 4 == high.opnd->reg + high.subloc / 4));
    for (uint32_t half : {0, 1}) {
      // If both operations take upper halves of operand 1, bit 1 is set in both masks. In the
      // usual case, lower from lower and upper from upper, sel[0] is 0 and sel[1] is 3 for two
      // operands.
      sel[half] |= UpperHalf(inst, 2 * k + half) << k;
      neg[half] |= (inst->srcNeg >> (2 * k + half) & 1) << k;
    }
  }
  constexpr uint32_t kNoSource = 256;
  uint32_t third = operands == 3 || inst->GetSrcCount() == 5 ? EncodeSrc(inst, 4) : kNoSource;
  EncodePacked(Select(inst), inst, EncodeSrc(inst, 0), EncodeSrc(inst, 2), third, sel, neg);
}

// Each source may have 16 or 32 bits.
void SCAssembler::VisitVectorOp3Mix(SCInstVectorOp3Mix* inst) {
  // The packed format's fields have another meaning here: neg[0] holds the signs and neg[1] the
  // absolute bits, sel[1] tells which sources have 16 bits, and sel[0] which of them lie in upper
  // halves.
  uint32_t sel[2] = {}, neg[2] = {inst->srcNeg & 7u, inst->srcAbs & 7u};
  for (uint32_t i = 0; i < 3; ++i) {
    sel[0] |= UpperHalf(inst, i) << i;
    sel[1] |= uint32_t(inst->src(i).size == 2) << i;
  }
  // The half that is written is not a field but part of the opcode, so it is settled by the choice
  // of instruction.
  hw::Inst hwInst = Select(inst, inst->dstWidth < 4 && inst->dstByte >= 2 ? form::UpperHalf : form::Plain);
  EncodePacked(hwInst, inst, EncodeSrc(inst, 0), EncodeSrc(inst, 1), EncodeSrc(inst, 2), sel, neg);
}

void SCAssembler::EncodePacked(hw::Inst hwInst, const SCInstVectorAlu* inst, uint32_t src0, uint32_t src1,
                               uint32_t src2, const uint32_t sel[2], const uint32_t neg[2]) {
  // Callers have encoded the sources by now, so a literal that one of them needed shows up here.
  // This form cannot carry it.
  Check(!emitter_->IsLiteralPending());
  emitter_->ClearLiteral();
  // The third operand's bit of sel[1] has a field of its own: with sel[1] = 7, op_sel_hi2 gets 1.
  emitter_->Emit(emitter_->Begin(hwInst).Put(fld::VOP3P_vdst, EncodeVectorDst(inst)).Put(fld::VOP3P_src0, src0)
                     .Put(fld::VOP3P_src1, src1).Put(fld::VOP3P_src2, src2).Put(fld::VOP3P_op_sel, sel[0])
                     .Put(fld::VOP3P_op_sel_hi, sel[1]).Put(fld::VOP3P_op_sel_hi2, sel[1] >> 2)
                     .Put(fld::VOP3P_neg_lo, neg[0]).Put(fld::VOP3P_neg_hi, neg[1]).Put(fld::VOP3P_clamp, inst->clamp));
  CountArithmetic(inst);
  FinishVector(inst);
}

// ---- Moves of 16 and 64 bits

void SCAssembler::VisitVectorMove(SCInstVectorMove* inst) {
  const SCOperand* source = inst->GetSrc(0);
  uint32_t vdst = EncodeVectorDst(inst), zero = EncodeImm32(0);
  if (inst->opcode == V_MOV_B16) {
    bool lower = source && source->kind == kind::Vgpr && !UpperHalf(inst, 0);
    // Only the form with parts can keep the other half of the result or extend with the sign. The
    // ways below write a whole register.
    if (inst->dstWidth < 4 || inst->resultExtend) {
      emitter_->EncodeVOP1(hw::v_mov_b32, vdst, EncodeSDWA(inst));
    } else if (source && source->IsImm()) {
      emitter_->EncodeVOP1(hw::v_mov_b32, vdst, EncodeImm32(source->immLow & 0xFFFF));
    } else if (lower && HasShortVop2(compiler->family, hw::v_lshlrev_b16)) {
      // A shift by zero moves the lower half in one word, where the extraction below needs the
      // long form.
      emitter_->EncodeVOP2(hw::v_lshlrev_b16, vdst, zero, EncodeVectorSrc(inst, 0));
    } else {
      // Extracts 16 bits, starting at bit 16 for an upper half and at bit 0 otherwise, and fills
      // the rest with zeros. Offset and width are small enough to need no literal.
      emitter_->Emit(emitter_->Begin(hw::v_bfe_u32, HwFormat::VOP3)
                         .Put(fld::VOP3_vdst, vdst)
                         .Put(fld::VOP3_src0, EncodeSrc(inst, 0))
                         .Put(fld::VOP3_src1, UpperHalf(inst, 0) ? EncodeImm32(16) : zero)
                         .Put(fld::VOP3_src2, EncodeImm32(16)));
    }
    FinishVector(inst);
    return;
  }
  // A 64-bit move is made as one shift. A register is shifted by 0; a constant may be a short code
  // and an amount, as 1 shifted by 32 makes 0x100000000.
  ShiftedConstant value = {0, 0};
  if (source && source->IsImm()) value = EncodeImm64Shifted(source->imm);
  else value.code = EncodeSrc(inst, 0);
  // Code 255 stands for a literal, which the long form cannot take. The constant is then moved in
  // two halves, each with a literal of its own if it needs one.
  if (value.code == 255) {
    emitter_->EncodeVOP1(hw::v_mov_b32, vdst, EncodeImm32(source->immLow));
    emitter_->EncodeVOP1(hw::v_mov_b32, vdst + 1, EncodeImm32(source->immHigh));
  } else {
    // Old chips have the amount in the second source, new ones in the first.
    bool amountFirst = kHwInsts[hw::v_lshlrev_b64].Number(compiler->family) >= 0;
    uint32_t shift = EncodeImm32(value.shift);
    emitter_->Emit(emitter_->Begin(amountFirst ? hw::v_lshlrev_b64 : hw::v_lshl_b64, HwFormat::VOP3)
                       .Put(fld::VOP3_vdst, vdst)
                       .Put(amountFirst ? fld::VOP3_src1 : fld::VOP3_src0, value.code)
                       .Put(amountFirst ? fld::VOP3_src0 : fld::VOP3_src1, shift));
  }
  FinishVector(inst);
}

// ---- Compares

void SCAssembler::VisitVectorOpc(SCInstVectorOpc* inst) {
  hw::Inst compare = target->GetCompareInst(inst->opcode, inst->condition);
  if (inst->opcode == V_SCMP_MAD_U32) {          // a scalar compare, whose outcome is multiplied
    emitter_->EncodeSOPC(compare, EncodeScalarSrc(inst, 0), EncodeScalarSrc(inst, 1));
    // SCC reads as 0 or 1, so the result is source 3, plus source 2 if the compare holds: with 4
    // and 7 it is 11 or 7. The compare must come directly before, as SCC is easily overwritten.
    emitter_->Emit(emitter_->Begin(hw::v_mad_u32_u24, HwFormat::VOP3).Put(fld::VOP3_vdst, EncodeVectorDst(inst))
                       .Put(fld::VOP3_src0, EncodeSrc(inst, 2)).Put(fld::VOP3_src1, target->GetSccCode())
                       .Put(fld::VOP3_src2, EncodeSrc(inst, 3)).Put(fld::VOP3_clamp, inst->clamp));
    FinishVector(inst);
    return;
  }
  bool toVcc = inst->GetDst() && inst->GetDst()->kind == kind::Vcc;
  auto isVector = [inst](uint32_t i) { return inst->GetSrc(i) && inst->GetSrc(i)->kind == kind::Vgpr; };
  bool partial = inst->SrcNeedsExtension(0) || inst->SrcNeedsExtension(1);
  bool mayBeShort = !inst->CarryNotVcc() && !inst->NeedsVop3() && !inst->Src1NotVectorReg();
  // The compare with the same outcome when its sources change places, as a < b is b > a. It brings
  // a vector register from source 0 into the second field, the only kind the short form takes
  // there.
  hw::Inst swapped = target->GetSwappedCompare(compare);
  Check(inst->GetNumDsts() < 2 || inst->GetDst(1)->kind == kind::Exec);   // V_CMPX_*: the mask, and EXEC
  // Parts are not the only reason for this form: it can also name a result other than VCC, which
  // the short compare cannot.
  if (partial || (mayBeShort && !toVcc && isVector(1) && !inst->TestSrcOperand(0)))
    emitter_->EncodeVOPC(compare, EncodeSDWA(inst), EncodeSecondSource(inst));
  else if (mayBeShort && toVcc && isVector(1))
    emitter_->EncodeVOPC(compare, EncodeSrc(inst, 0), EncodeVectorSrc(inst, 1));
  else if (mayBeShort && toVcc && isVector(0) && swapped != hw::none)
    emitter_->EncodeVOPC(swapped, EncodeSrc(inst, 1), EncodeVectorSrc(inst, 0));
  else
    EncodeLong(compare, inst, EncodeCarryDst(inst, 0), 2);
  FinishVector(inst);
}

// ---- Sources from other lanes

void SCAssembler::VisitVectorAluDPP(SCInstVectorAluDPP* inst) {
  Check(!inst->clamp && !inst->outputModifier && inst->aluOpcode < kOpcodeCount);
  // The opcode indexes tables of that size, so the method leaves before it is used.
  if (inst->aluOpcode >= kOpcodeCount) return;
  // Both waits run at once, so the longer one is enough. The value is read from lanes other than
  // the running one, which is why a recent write of the register or of EXEC matters here.
  Pause(std::max(hazards_.Missing(Hazard::LaneRead, inst->src(0)), hazards_.MissingForExec()));
  hw::Inst hwInst = SelectHwInst(inst->aluOpcode);
  uint32_t vdst = EncodeVectorDst(inst);
  if (inst->opcode == V_DPP_OP2_B32 || inst->opcode == V_DPP_OP2_F32)
    emitter_->EncodeVOP2(hwInst, vdst, EncodeDPP(inst), EncodeVectorSrc(inst, 5));
  else
    emitter_->EncodeVOP1(hwInst, vdst, EncodeDPP(inst));
  CountArithmetic(inst);
  FinishVector(inst);
}

// ---- Interpolation: source 0 names an attribute and its channel

void SCAssembler::VisitVectorInterp(SCInstVectorInterp* inst) {
  if (target->NeedsInterpM0WaitStates()) PauseForM0(inst);
  bool moves = inst->opcode == V_INTERP_MOV_F32;
  bool hasShort = moves || inst->opcode == V_INTERP_P1_F32 || inst->opcode == V_INTERP_P2_F32;
  if (!inst->GetSrc(0) || !inst->GetSrc(1)) {
    Fail();
    return;
  }
  // The register number packs both: 13 is attribute 3, channel 1.
  uint32_t attribute = inst->GetSrc(0)->reg >> 2 & 63, channel = inst->GetSrc(0)->reg & 3;
  if (moves && inst->halving) attribute /= 2;
  // For a move, source 1 is a constant that goes into the field as it is; otherwise it is a vector
  // register.
  uint32_t weight = moves ? inst->GetSrc(1)->immLow : EncodeVectorSrc(inst, 1);
  // The second step adds to the result of the first, which the short format can name only as its
  // own result register.
  if (inst->opcode == V_INTERP_P2_F32) Check(inst->GetSrc(3) && SameRegister(inst->GetDst(), inst->src(3)));

  hw::Inst hwInst = Select(inst);
  // The short format has no room for clamp, scale or the modifiers of source 1, whose bit in the
  // masks is 2.
  if (hasShort && !inst->clamp && !inst->outputModifier && !((inst->srcNeg | inst->srcAbs) & 2)) {
    emitter_->Emit(emitter_->Begin(hwInst).Put(fld::VINTRP_vdst, EncodeVectorDst(inst)).Put(fld::VINTRP_vsrc, weight)
                       .Put(fld::VINTRP_attr, attribute).Put(fld::VINTRP_attrchan, channel));
  } else {
    Check(target->HasLongInterpolation());
    CheckTiedSource(inst);
    uint32_t third = hasShort ? 0 : inst->opcode == V_INTERP_P1_F16 ? 256 : EncodeSrc(inst, 2);
    // Bit 0 is dropped because source 0 is an attribute, not a register; its upper half is chosen
    // by the 256 added to the attribute's number below.
    uint32_t halves = hasShort ? 0 : HalvesOf(inst, 3) & ~1u;
    Check(HwFits(compiler->family, fld::VOP3_op_sel, halves));
    emitter_->Emit(emitter_->Begin(hwInst, HwFormat::VOP3).Put(fld::VOP3_vdst, EncodeVectorDst(inst))
                       .Put(fld::VOP3_src0, attribute | channel << 6 | (inst->upperAttribute ? 256 : 0))
                       .Put(fld::VOP3_src1, moves ? weight : 256 + weight).Put(fld::VOP3_src2, third)
                       .Put(fld::VOP3_abs, inst->srcAbs & 2).Put(fld::VOP3_neg, inst->srcNeg & 2)
                       .Put(fld::VOP3_omod, target->EncodeOutputModifier(inst->outputModifier))
                       .Put(fld::VOP3_clamp, inst->clamp).Put(fld::VOP3_op_sel, halves));
  }
  if (moves) CountVectorMove();
  // The readlane visits look for this record when their workaround is switched on. FinishVector
  // does not make it, as it cannot tell interpolation from other vector writes.
  hazards_.Write(Hazard::Interpolated, inst->GetDst());
  FinishVector(inst);
}

}  // namespace sc
