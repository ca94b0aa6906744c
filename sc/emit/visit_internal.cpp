// Operations of the compiler's own that became instructions only now, and markers that have no code.
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/emit/assembler.h"
#include "sc/target/shader_interface.h"

namespace sc {

using namespace op;

void SCAssembler::VisitInternalCF(SCInstInternalCF* inst) {
  switch (inst->opcode) {
    case RETURN: emitter_->EncodeSOP1(hw::s_setpc_b64, 0, EncodeScalarSrc(inst, 0)); break;
    case CALL: emitter_->EncodeSOP1(hw::s_swappc_b64, EncodeScalarDst(inst), EncodeScalarDst(inst)); break;
    case INDEXED_READ_DIVERGENT: EncodeLaneLoop(inst, false); break;
    case INDEXED_WRITE_DIVERGENT: EncodeLaneLoop(inst, true); break;
  }
}

// ---- Registers by index: source 0 index, 1 data

// Moves the data, dword for dword, with the index in a scalar register or constant.
void SCAssembler::EncodeIndexedMoves(const SCInst* inst, bool write, uint32_t index, uint32_t dwords) {
  bool hasMode = kHwInsts[hw::s_set_gpr_idx_on].Number(compiler->family) >= 0;
  uint32_t to = EncodeVectorDst(inst), from = EncodeSrc(inst, 1), step = from >= 256;
  if (hasMode) emitter_->EncodeSOPC(hw::s_set_gpr_idx_on, index, write ? 8 : 1);
  hw::Inst move = hasMode ? hw::v_mov_b32 : write ? hw::v_movreld_b32 : hw::v_movrels_b32;
  for (uint32_t i = 0; i < dwords; ++i) emitter_->EncodeVOP1(move, to + i, from + i * step);
  hazards_.Write(Hazard::LaneRead, inst->GetDst());
  if (hasMode) emitter_->EncodeSOPP(hw::s_set_gpr_idx_off, 0);
}

// The same index in all lanes. Destination 1, when there is one, keeps M0.
void SCAssembler::EncodeIndexed(const SCInst* inst, bool write) {
  const uint32_t m0 = target->GetM0Code();
  bool keepsM0 = inst->GetNumDsts() > 1;
  if (keepsM0) emitter_->EncodeSOP1(hw::s_mov_b32, EncodeScalarDst(inst, 1), m0);
  uint32_t index = EncodeScalarSrc(inst, 0);
  if (kHwInsts[hw::s_set_gpr_idx_on].Number(compiler->family) < 0) emitter_->EncodeSOP1(hw::s_mov_b32, m0, index);
  EncodeIndexedMoves(inst, write, index, ((write ? inst->src(1).size : inst->GetDst()->size) + 3) / 4);
  if (!keepsM0) return;
  emitter_->EncodeSOP1(hw::s_mov_b32, m0, EncodeScalarDst(inst, 1));
  hazards_.WriteM0();
}

// An index a lane: for each of its values, the lanes that have it. Destinations behind the result: 1 that index,
// 2 lanes still to do, 3 lanes of this pass, 4 EXEC from before, 5 M0 from before, when it must be kept.
void SCAssembler::EncodeLaneLoop(const SCInst* inst, bool write) {
  const uint32_t m0 = target->GetM0Code(), exec = target->GetExecLoCode();
  Check(inst->GetNumDsts() >= 5);
  uint32_t index = EncodeScalarDst(inst, 1), left = EncodeScalarDst(inst, 2), pass = EncodeScalarDst(inst, 3);
  uint32_t before = EncodeScalarDst(inst, 4), lanes = EncodeSrc(inst, 0);
  bool keepsM0 = inst->GetNumDsts() > 5;
  uint32_t size = write ? inst->src(1).size : inst->GetDst()->size;

  uint32_t skip = emitter_->endIndex;
  emitter_->EncodeSOPP(hw::s_cbranch_execz, 0);
  if (keepsM0) emitter_->EncodeSOP1(hw::s_mov_b32, EncodeScalarDst(inst, 5), m0);
  emitter_->EncodeSOP1(hw::s_mov_b64, before, exec);
  uint32_t loop = emitter_->endIndex;
  emitter_->EncodeVOP1(hw::v_readfirstlane_b32, index, lanes);
  if (kHwInsts[hw::s_set_gpr_idx_on].Number(compiler->family) < 0) emitter_->EncodeSOP1(hw::s_mov_b32, m0, index);
  emitter_->EncodeSOP1(hw::s_mov_b64, left, exec);
  emitter_->Emit(emitter_->Begin(SelectHwInst(V_CMPX_I32, form::Equal), HwFormat::VOP3).Put(fld::VOP3_vdst, pass)
                     .Put(fld::VOP3_src0, index).Put(fld::VOP3_src1, lanes));
  emitter_->EncodeSOP2(hw::s_andn2_b64, left, left, pass);
  EncodeIndexedMoves(inst, write, index, (size + 3) / 4);
  emitter_->EncodeSOP1(hw::s_mov_b64, exec, left);
  emitter_->EncodeSOPP(hw::s_cbranch_execnz, loop - emitter_->endIndex - 1);
  emitter_->EncodeSOP1(hw::s_mov_b64, exec, before);
  if (keepsM0) {
    emitter_->EncodeSOP1(hw::s_mov_b32, m0, EncodeScalarDst(inst, 5));
    hazards_.WriteM0();
  }
  emitter_->PatchBranchOffset(skip, emitter_->endIndex);
}

// ---- Others

void SCAssembler::VisitInternalMisc(SCInstInternalMisc* inst) {
  switch (inst->opcode) {
    case FENCE:
      if (inst->waits) emitter_->EncodeSOPP(hw::s_barrier, 0);
      break;
    case S_MEMTIME: case S_MEMREALTIME:
      emitter_->Emit(emitter_->Begin(Select(inst)).Put(fld::SMEM_sdata, EncodeScalarDst(inst)));
      break;
    case KILL_NZ: EncodeKill(inst); break;
  }
}

// Takes the lanes of source 0 out of those of source 1. When none is left, the program ends early.
void SCAssembler::EncodeKill(const SCInst* inst) {
  uint32_t lanes = EncodeScalarDst(inst), exec = target->GetExecLoCode();
  emitter_->EncodeSOP2(hw::s_andn2_b64, lanes, EncodeScalarSrc(inst, 1), EncodeScalarSrc(inst, 0));
  SCBlock* exit = compiler->cfg->GetMainExitBlock();
  if (!inst->GetNextInst() && block_->GetSuccessor(0) == exit) return;
  AddShortCut(exit);
  const FuncRegion* function = block_->GetFuncRegion();
  if (!function || !function->isMain) return;
  emitter_->EncodeSOP2(hw::s_and_b64, exec, exec, lanes);
  if (compiler->stage() == SCStagePS && static_cast<const SCShaderInfoPS*>(info)->needsWholeQuads &&
      RunsAllLanes(block_->region))
    emitter_->EncodeSOP1(hw::s_wqm_b64, exec, exec);
}

// Whether no branch around a region has switched lanes off: an if or a loop that does gives EXEC its old value behind
// it, first of all.
bool SCAssembler::RunsAllLanes(const CFRegion* region) {
  if (region->GetLoopValue() && !region->IsWhileLoop()) return false;
  for (; region && !region->IsFunc(); region = region->parent) {
    if (!region->IsIf() && !region->IsWhileLoop()) return false;
    const SCInst* first = region->exit ? region->exit->GetFirstInst() : nullptr;
    while (first && first->IsPhi()) first = first->GetNextInst();
    if (first && first->GetDst() && first->GetDst()->kind == kind::Exec) return false;
  }
  return true;
}

void SCAssembler::VisitInternalOp1(SCInstInternalOp1* inst) {
  if (inst->opcode != LITERAL_WORD || !compiler->IsSwitchOn(Switch::EmbedConstantArrays)) return;
  Check(inst->GetSrc(0) && inst->GetSrc(0)->IsImm());
  words_.PushBack(inst->GetSrc(0) ? inst->GetSrc(0)->immLow : 0);
  emitter_->SetWords(&words_);
}

void SCAssembler::VisitInternalOpn(SCInstInternalOpn* inst) {
  const uint32_t exec = target->GetExecLoCode(), zero = target->InlineConstantCode32(0);
  const uint32_t allLanes = target->InlineConstantCode32(-1);
  switch (inst->opcode) {
    case DIV_STEP: {          // remainder and quotient bit of a division: what is left when source 2 goes into source 1
      uint32_t rest = EncodeScalarSrc(inst, 1), less = EncodeScalarDst(inst, 2), bit = EncodeScalarDst(inst, 3);
      emitter_->EncodeSOP2(hw::s_sub_u32, less, rest, EncodeScalarSrc(inst, 2));
      emitter_->EncodeSOP2(hw::s_cselect_b32, EncodeScalarDst(inst, 1), rest, less);
      emitter_->EncodeSOP2(hw::s_cselect_b32, bit, zero, target->InlineConstantCode32(1));
      emitter_->EncodeSOP2(hw::s_add_u32, EncodeScalarDst(inst, 0), EncodeScalarSrc(inst, 0), bit);
      break;
    }
    case LANE_ID: EncodeLaneIndex(inst, allLanes, allLanes); break;
    case ACTIVE_LANE_INDEX: EncodeLaneIndex(inst, exec, exec + 1); break;
    case ACTIVE_LANE_COUNT: emitter_->EncodeSOP1(hw::s_bcnt1_i32_b64, EncodeScalarDst(inst), exec); break;
    case INDEXED_READ_UNIFORM: EncodeIndexed(inst, false); break;
    case INDEXED_WRITE_UNIFORM: EncodeIndexed(inst, true); break;
  }
}

// How many lanes of a mask lie before the own one.
void SCAssembler::EncodeLaneIndex(const SCInst* inst, uint32_t lowMask, uint32_t highMask) {
  uint32_t to = EncodeVectorDst(inst);
  emitter_->Emit(emitter_->Begin(hw::v_mbcnt_lo_b32, HwFormat::VOP3)
                     .Put(fld::VOP3_vdst, to)
                     .Put(fld::VOP3_src0, lowMask)
                     .Put(fld::VOP3_src1, target->InlineConstantCode32(0)));
  if (HasShortVop2(compiler->family, hw::v_mbcnt_hi_b32))
    emitter_->EncodeVOP2(hw::v_mbcnt_hi_b32, to, highMask, to);
  else
    emitter_->Emit(emitter_->Begin(hw::v_mbcnt_hi_b32, HwFormat::VOP3).Put(fld::VOP3_vdst, to)
                       .Put(fld::VOP3_src0, highMask).Put(fld::VOP3_src1, 256 + to));
  hazards_.Write(Hazard::LaneRead, inst->GetDst());
}

// ---- Inputs: what the driver must put into scalar registers is recorded for it

// The hardware fills vector registers up to the last one that a stage asks for.
void SCAssembler::NoteHardwareInput(const SCOperand* place) {
  const uint32_t last = place->reg + place->Dwords() - 1;
  if (last >= target->GetInputVgprCount()) return;
  if (compiler->stage() == SCStageGS) {
    uint32_t& count = static_cast<SCShaderInfoGS*>(info)->gsVgprCompCnt;
    count = std::max(count, last);
  } else if (info->IsVertexOrDomainStage()) {
    uint32_t& count = static_cast<SCShaderInfoVS*>(info)->vgprCompCnt;
    count = std::max(count, last);
  }
}

void SCAssembler::VisitInternalOp0(SCInstInternalOp0* inst) {
  // Clients know what their own programs ask for. What copies emitted vertices isn't theirs: there the layout is wrong.
  if (inst->markerKind == SCInstInternalOp0::Missing)
    compiler->FatalError(compiler->copied ? SCFatalUserDataLayout : SCFatalUserDataElement);
  const SCOperand* place = inst->GetDst();
  int32_t dataClass = UserDataClass(inst->markerKind);
  constexpr int32_t kUnknown = -2;
  Check(dataClass != kUnknown);
  if (inst->markerKind == 0 && place && place->kind == kind::Vgpr) NoteHardwareInput(place);
  if (dataClass < 0 || compiler->cfg->userDataIsRecorded || !place || place->kind != kind::Sgpr) return;
  const bool isConstant = inst->markerKind == FloatConstantCode;
  uint32_t id = isConstant ? (inst->markerValue & 0x3FFFF) * 4 : inst->markerValue & 0xFFFFFF;
  uint32_t first = place->reg - target->GetMergedStageOffset(), count = place->Dwords();
  Check(first + count <= target->GetUserDataLimit());
  EncodeScalarDst(inst);                         // records the use
  info->AddUserElement({uint32_t(dataClass), id, first, count, 0}, true, true);
}

}  // namespace sc
