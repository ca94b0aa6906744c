// Scalar arithmetic, program control and scalar memory.
#include "sc/analysis/movement.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/emit/assembler.h"

namespace sc {

using namespace op;

// Encodes scalar arithmetic, compares with their selects, program control and scalar memory. A
// visitor pauses where a recent write could be missed, takes a form with a 16-bit constant if the
// operands allow it, and emits. Arithmetic then ends in FinishScalar, which records the
// destination for later readers of M0 and counts signed operations. Scalar memory goes through
// EncodeScalarMemory instead and does its own counting. SCC ties instructions together: compares
// leave it for selects, and the low half of a 64-bit sum leaves its carry for the high half.
void SCAssembler::FinishScalar(const SCInst* inst) {
  if (inst->GetDst()) hazards_.Write(Hazard::M0, inst->GetDst());
  if (info->stats && inst->row().dstType == SCTypeSigned) ++info->stats->uNumInt32Inst, ++info->stats->uNumIntInst;
}

void SCAssembler::VisitScalarOp1(SCInstScalarOp1* inst) {
  // s_movk_i32 holds the constant in its own 16 bits, so no literal dword has to follow.
  if (inst->opcode == S_MOV_B32 && IsShortConstant(inst, 0)) {
    emitter_->EncodeSOPK(hw::s_movk_i32, EncodeScalarDst(inst), inst->GetSrc(0)->immLow);
  } else {
    // These moves add M0 to the register number. Source 1, when present, stands for M0, and a
    // write to it must have arrived before the move.
    if ((inst->opcode == S_MOVRELS_B32 || inst->opcode == S_MOVRELS_B64) && inst->GetSrcCount() > 1)
      Pause(hazards_.Missing(Hazard::M0, inst->src(1)));
    // Not all have a result and a source.
    uint32_t source = inst->GetSrcCount() ? EncodeScalarSrc(inst, 0) : 0;
    emitter_->EncodeSOP1(Select(inst), inst->GetNumDsts() ? EncodeScalarDst(inst) : 0, source);
  }
  FinishScalar(inst);
}

void SCAssembler::VisitScalarOp2(SCInstScalarOp2* inst) {
  const SCSource& second = inst->src(1);
  // The pause is needed only when the scalar instruction just before wrote a register that source
  // 1 reads.
  if (compiler->IsSwitchOn(Switch::Src1ForwardingWorkaround) && second.opnd && second.opnd->kind == kind::Sgpr) {
    const SCInst* before = inst->GetPrevNonPhiInCfg();
    const SCOperand* written = before && before->IsScalarAlu() ? before->GetDst() : nullptr;
    // Two ranges overlap when each starts before the other ends. With s4 and s5 written, a source
    // in s5 pauses (5 < 6 and 4 < 6), one in s6 doesn't.
    int32_t first = second.opnd->reg + second.subloc / 4;
    if (written && written->kind == kind::Sgpr && first < written->reg + written->Dwords() &&
        written->reg < first + second.Dwords())
      Pause(1);
  }
  switch (inst->opcode) {
    case S_ADD_I32: case S_MUL_I32:
      // The short forms have one register field for both source and destination, so they work only
      // when source 0 is overwritten. Otherwise the usual two-source form is taken.
      if (SameRegister(inst->GetDst(), inst->src(0)) && IsShortConstant(inst, 1)) {
        emitter_->EncodeSOPK(Select(inst, form::ShortConstant), EncodeScalarDst(inst), inst->GetSrc(1)->immLow);
        break;
      }
      [[fallthrough]];
    default:
      emitter_->EncodeSOP2(Select(inst), EncodeScalarDst(inst), EncodeScalarSrc(inst, 0), EncodeScalarSrc(inst, 1));
      break;
    case S_ADD_U64: EncodeScalarHalves(inst, hw::s_add_u32, hw::s_addc_u32); break;
    case S_SUB_U64: EncodeScalarHalves(inst, hw::s_sub_u32, hw::s_subb_u32); break;
  }
  FinishScalar(inst);
}

// Does a 64-bit operation in two 32-bit steps. The low half must come first and nothing that
// changes SCC may stand between them, because the high half takes the carry or borrow from there.
void SCAssembler::EncodeScalarHalves(const SCInst* inst, hw::Inst low, hw::Inst high) {
  // A constant has no register pair to take halves from, so it is split by value: 0x100000002
  // gives 2 for the low step and 1 for the high one.
  auto half = [this, inst](uint32_t i, uint32_t dword) {
    const SCOperand* operand = inst->GetSrc(i);
    if (!operand || !operand->IsImm()) return EncodeScalarSrc(inst, i, dword);
    return EncodeImm32(dword ? operand->immHigh : operand->immLow);
  };
  for (uint32_t dword : {0, 1})
    emitter_->EncodeSOP2(dword ? high : low, EncodeScalarDst(inst, 0, dword), half(0, dword), half(1, dword));
}

// Whether SCC still holds the result of this compare.
bool SCAssembler::RepeatsCompare(const SCInstScalarOpc* inst) const {
  // Only compares that also select can be left out. A plain compare is always encoded.
  if (inst->opcode < S_CMPSEL_I32_B32 || inst->opcode > S_CMPSEL_U64_B64) return false;
  const SCInst* before = inst->GetPrevInst();
  // Goes back within the block to the nearest instruction that changes SCC or may hide a change.
  // Reaching the start of the block means the state is unknown, and the compare is encoded.
  while (before && !before->row().setsScc && !before->Is<SCInstInternalCF>() && !HidesChangesOfScc(before))
    before = before->GetPrevInst();
  const SCInstScalarOpc* compare = before ? before->As<SCInstScalarOpc>() : nullptr;
  // Opcode, condition and both sources must agree. The selected values may differ, so two selects
  // in a row on the same test share one compare.
  return compare && compare->opcode == inst->opcode && compare->condition == inst->condition &&
         SameSource(inst, 0, compare, 0) && SameSource(inst, 1, compare, 1);
}

// A select becomes two instructions: a compare that sets SCC, left out when SCC already has the
// answer, and a move that picks source 2 for 1 and source 3 for 0.
void SCAssembler::VisitScalarOpc(SCInstScalarOpc* inst) {
  if (!RepeatsCompare(inst)) {
    bool compares = inst->opcode >= S_CMPSEL_I32_B32 && inst->opcode <= S_CMP_U64;
    hw::Inst code = compares ? target->GetCompareInst(inst->opcode, inst->condition) : Select(inst);
    emitter_->EncodeSOPC(code, EncodeScalarSrc(inst, 0), EncodeScalarSrc(inst, 1));
  }
  switch (inst->opcode) {
    case S_CMPSEL_I32_B32: case S_CMPSEL_U32_B32: case S_CMPSEL_U64_B32:
      // s_cmovk_i32 writes only when SCC is 1. The destination must therefore hold source 3
      // already, which stays there in the other case.
      if (SameRegister(inst->GetDst(), inst->src(3)) && IsShortConstant(inst, 2))
        emitter_->EncodeSOPK(hw::s_cmovk_i32, EncodeScalarDst(inst), inst->GetSrc(2)->immLow);
      else
        emitter_->EncodeSOP2(hw::s_cselect_b32, EncodeScalarDst(inst), EncodeScalarSrc(inst, 2),
                             EncodeScalarSrc(inst, 3));
      break;
    case S_CMPSEL_I32_B64: case S_CMPSEL_U32_B64: case S_CMPSEL_U64_B64:
      emitter_->EncodeSOP2(hw::s_cselect_b64, EncodeScalarDst(inst), EncodeScalarSrc(inst, 2),
                           EncodeScalarSrc(inst, 3));
      break;
    // The other compares leave their result in SCC alone, so no register write is recorded.
    default: return;
  }
  hazards_.Write(Hazard::M0, inst->GetDst());
}

void SCAssembler::VisitScalarOpk(SCInstScalarOpk* inst) {
  const SCOperand* constant = inst->GetSrc(0);
  // Source 0 goes into the instruction word itself and can't come from a register.
  if (!constant || !constant->IsImm()) {
    Fail();
    return;
  }
  uint32_t simm16 = constant->immLow;
  switch (inst->opcode) {
    // The register field that usually names the destination holds the value to be written here.
    case S_SETREG_B32: emitter_->EncodeSOPK(hw::s_setreg_b32, EncodeScalarSrc(inst, 1), simm16); break;
    case S_SETREG_IMM32_B32:
      Check(inst->GetSrc(1) && inst->GetSrc(1)->IsImm());
      // The literal is set before the instruction is encoded, as it is written right behind it.
      Literal(inst->GetSrc(1) ? inst->GetSrc(1)->immLow : 0);
      emitter_->EncodeSOPK(hw::s_setreg_imm32_b32, 0, simm16);
      break;
    default: emitter_->EncodeSOPK(Select(inst), EncodeScalarDst(inst), simm16);
  }
  FinishScalar(inst);
}

// Branches are written when the blocks have their places.
void SCAssembler::VisitScalarOpp(SCInstScalarOpp* inst) {
  // A branch that arrives here fails, because its distance isn't known yet.
  if (inst->opcode == S_BARRIER || inst->opcode == S_ENDPGM) emitter_->EncodeSOPP(Select(inst), 0);
  else Fail();
}

// Sleeps until enough waves are done: so many that, source 2 added, there are more than source 1 says.
void SCAssembler::EncodeTurn(const SCInst* inst) {
  // Five dwords back from behind the branch is the addition, so the wave count is read anew each
  // time. This holds only while the addition and the compare take no literals, which would make
  // the loop longer.
  constexpr uint32_t kBack = uint16_t(-5);
  const uint32_t done = EncodeScalarDst(inst);
  emitter_->EncodeSOP2(hw::s_add_u32, done, target->GetWaveExitIdCode(), EncodeScalarSrc(inst, 2));
  // With 5 in source 1 and 2 in source 2, four finished waves give 6 and the program goes on;
  // three give 5, and it sleeps again.
  emitter_->EncodeSOPC(hw::s_cmp_lt_u32, EncodeScalarSrc(inst, 1), done);
  // Jumps over two dwords, the sleep and the branch back.
  emitter_->EncodeSOPP(hw::s_cbranch_scc1, 2);
  emitter_->EncodeSOPP(hw::s_sleep, inst->GetSrc(0)->immLow);
  emitter_->EncodeSOPP(hw::s_branch, kBack);
}

void SCAssembler::VisitScalarOppMisc(SCInstScalarOppMisc* inst) {
  auto constant = [this, inst](uint32_t i) {
    const SCOperand* operand = inst->GetSrc(i);
    return operand && operand->IsImm() ? operand->immLow : Fail();
  };
  uint32_t simm16 = 0;
  switch (inst->opcode) {
    case S_SLEEP:
      // With more sources than the duration, the sleep is a wait for other waves. EncodeTurn emits
      // the whole loop, so nothing is left to do here.
      if (inst->GetSrcCount() > 1) return EncodeTurn(inst);
      simm16 = constant(0);
      break;
    case S_DECPERFLEVEL: case S_INCPERFLEVEL: case S_NOP: case S_SETPRIO: case S_TRAP:
      simm16 = constant(0);
      break;
    case S_SENDMSG:
      // The message reads M0, and on chips that need it a recent write must settle first.
      if (target->NeedsMessageM0WaitStates()) PauseForM0(inst);
      simm16 = emitter_->GetSendMsgImmediate(inst);
      break;
    case S_WAITCNT:
      // The sources are in another order than the parameters: source 2 is handed over before
      // source 1.
      simm16 = emitter_->GetWaitcntImmediate(constant(0), constant(2), constant(1));
      if (info->stats) ++info->stats->uNumWait;
      break;
    case S_WAKEUP: break;
    default: Fail();
  }
  emitter_->EncodeSOPP(Select(inst), simm16);
  FinishScalar(inst);
}

// ---- Memory: source 0 base address, 1 offset, 2 another offset, 3 data

void SCAssembler::EncodeScalarMemory(const SCInstScalarMem* inst, hw::Inst hwInst, uint32_t data, bool glc) {
  // With the workaround on, all operands of the access wait together for the longest outstanding
  // write, as in PauseForM0.
  if (compiler->IsSwitchOn(Switch::ReadlaneScalarLoadWorkaround)) {
    uint32_t missing = 0;
    for (const SCSource& source : inst->srcs())
      missing = std::max(missing, hazards_.Missing(Hazard::ScalarLoad, source));
    Pause(missing);
  }
  HwCode code = emitter_->Begin(hwInst);
  // The base is a pair of registers and is encoded in units of two: s6 and s7 become 3.
  code.Put(fld::SMEM_sdata, data).Put(fld::SMEM_sbase, EncodeScalarTuple(inst, 0, 2));
  if (inst->GetSrc(2)) {
    // A second offset of 0 changes nothing and is left out, so it also passes on chips without the
    // soffset field. Any other value needs that field.
    if (uint32_t more = EncodeScalarSrc(inst, 2); more != target->InlineConstantCode32(0)) {
      Check(HwWidth(compiler->family, fld::SMEM_soffset));
      code.Put(fld::SMEM_soe, 1).Put(fld::SMEM_soffset, more);
    }
  }
  const SCOperand* offset = inst->GetSrc(1);
  if (offset && offset->IsImm()) {
    bool inDwords = target->CountsScalarOffsetsInDwords();
    int32_t bytes = offset->immLow;
    // Offsets arrive in bytes. Where the chip counts dwords, 64 becomes 16.
    if (target->IsLegalScalarMemOffset(bytes)) {
      code.Put(fld::SMEM_imm, 1).Put(fld::SMEM_offset, inDwords ? bytes / 4 : bytes).Put(fld::SMEM_glc, glc);
    } else {
      // An offset too large for the field follows as a literal in dwords, with the imm bit left at
      // 0: 4096 bytes give the literal 1024.
      Check(inDwords && bytes >= 0);             // newer chips have no literals here
      code.Put(fld::SMEM_offset, Literal(bytes / 4));
    }
  } else {
    // With an offset in a register, loads go through the cache in any case.
    bool inRegister = offset && (offset->kind == kind::Sgpr || offset->kind == kind::M0);
    code.Put(fld::SMEM_offset, inRegister ? EncodeScalarSrc(inst, 1) : Fail())
        .Put(fld::SMEM_glc, glc && !inst->IsLoad());
  }
  emitter_->Emit(code);
}

// The number of dwords in the destination selects the opcode, as each width has its own.
void SCAssembler::VisitScalarMemLoad(SCInstScalarMemLoad* inst) {
  uint32_t dwords = inst->GetDst() ? inst->GetDst()->Dwords() : 0;
  EncodeScalarMemory(inst, Select(inst, dwords), EncodeScalarDst(inst), inst->glc);
  if (info->stats) ++info->stats->uNumGlobalLoads;
}

// A store has its data in source 3, whose width selects the opcode, and the field that names a
// load's destination names it here.
void SCAssembler::VisitScalarMemStore(SCInstScalarMemStore* inst) {
  uint32_t dwords = inst->GetSrc(3) ? inst->src(3).Dwords() : 0;
  EncodeScalarMemory(inst, Select(inst, dwords), EncodeScalarTuple(inst, 3, 1), false);
  if (info->stats) ++info->stats->uNumGlobalStores;
}

void SCAssembler::VisitScalarMemAtomic(SCInstScalarMemAtomic* inst) {
  // Only a scalar destination asks for the old value. It comes back through the same sdata field
  // that names the data.
  bool returns = inst->GetDst() && inst->GetDst()->kind == kind::Sgpr;
  EncodeScalarMemory(inst, Select(inst, inst->atomicKind), EncodeScalarTuple(inst, 3, 1), returns);
  if (info->stats) ++info->stats->uNumGlobalStores;
}

void SCAssembler::VisitScalarMemOther(SCInstScalarMemOther* inst) {
  // These have no operands to encode. In the statistics they count as global stores.
  emitter_->Emit(emitter_->Begin(Select(inst)).Put(fld::SMEM_imm, 1));
  if (info->stats) ++info->stats->uNumGlobalStores;
}

}  // namespace sc
