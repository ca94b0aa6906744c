// Moves between registers that turn out to be needless once registers are known.
//
//     v1 = V_MOV_B32 v0            nobody needs v1 any more: the sum reads v0,
//     v2 = V_ADD_U32 v1, v3        and v1 gets another value before it is read
//     v1 = V_MOV_B32 5
//     v4 = V_MOV_B32 v0
//     v0 = V_MOV_B32 v4            v0 holds that already
//
// The walk goes along stretches of code that are entered at their start alone, and knows for each register what it is a
// copy of. At their end, every register counts as read.
//
// Stores of undefined values go, too. A product that is added to what its own register holds takes the form for that,
// which is half as long.
//
// Lanes that are off keep what a vector register held, so all that is known of these ends with a change of EXEC.
#include <initializer_list>

#include "sc/analysis/movement.h"
#include "sc/core/build.h"
#include "sc/core/switch_list.h"
#include "sc/opt/values/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr uint32_t kVectors = 256, kScalars = 128, kM0 = kVectors + kScalars, kSlots = kM0 + 1;

class SCRegisterTracking {
 public:
  explicit SCRegisterTracking(Compiler* compiler) : compiler_(compiler) {}

  void Run() {
    const SCBlock* before = nullptr;
    for (SCBlock* block : compiler_->cfg->blocks) {
      if (!before || !Continues(before, block)) ForgetAll();
      for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
        next = inst->GetNextInst();
        Visit(inst);
      }
      before = block;
    }
  }

 private:
  struct RegisterSlot {
    uint32_t era = 0;           // what follows holds in this one only
    uint32_t value = 0;         // another one after each write
    SCInst* move = nullptr;     // that wrote it
    SCInst* unread = nullptr;   // likewise, until somebody reads the register
    SCOperand* from = nullptr;  // another register that held the same then: that was moved, or has the same constant;
    uint32_t subloc = 0, held = 0;  // … its part and its value
    bool isConstant = false;
    uint32_t constant = 0;
  };

  static bool Continues(const SCBlock* before, const SCBlock* block) {
    return before->succs.size() == 1 && before->succs[0] == block && before->extraSuccs.empty() &&
           block->preds.size() == 1 && block->extraPreds.empty() && !block->IsFuncEntry();
  }

  // -1: not a register that is watched.
  static int32_t SlotOf(const SCOperand* operand, uint32_t subloc = 0) {
    if (!operand) return -1;
    const uint32_t reg = operand->reg + subloc / 4;
    if (operand->kind == kind::Vgpr) return reg < kVectors ? int32_t(reg) : -1;
    if (operand->kind == kind::M0) return kM0;
    return operand->kind == kind::Sgpr && reg < kScalars ? int32_t(kVectors + reg) : -1;
  }

  RegisterSlot& At(uint32_t i) {
    RegisterSlot& slot = slots_[i];
    const uint32_t era = eras_[i >= kVectors];
    if (slot.era != era) slot = {era, ++values_};
    return slot;
  }
  void ForgetVectors() { ++eras_[0]; }
  void ForgetAll() { ++eras_[0], ++eras_[1]; }

  void Read(const SCInst* inst, uint32_t i) {
    const int32_t slot = SlotOf(inst->GetSrc(i), inst->src(i).subloc);
    for (uint32_t d = 0; slot >= 0 && d < inst->src(i).RegistersRead() && slot + d < kSlots; ++d)
      At(slot + d).unread = nullptr;
  }
  void Write(uint32_t slot) {
    if (SCInst* needless = At(slot).unread) needless->Remove();
    At(slot) = {eras_[slot >= kVectors], ++values_};
  }

  bool IsIntact(const RegisterSlot& slot) { return slot.from && At(SlotOf(slot.from, slot.subloc)).value == slot.held; }

  // Phis and merges whose parts lie where they are to be make no code.
  static bool IsInPlace(const SCInst* inst) {
    if (inst->IsPhi()) return true;
    if (inst->opcode != op::MERGE || inst->GetNumDsts() != 1) return false;
    uint32_t place = 0;
    for (const SCSource& source : inst->srcs()) {
      if (SlotOf(source.opnd, source.subloc) < 0 || source.subloc % 4 || place % 4) return false;
      if (SlotOf(source.opnd, source.subloc) != SlotOf(inst->GetDst(), place)) return false;
      place += source.size;
    }
    return true;
  }

  // A store of what nobody has defined: memory may as well keep what it has.
  static bool StoresNothing(const SCInst* inst) {
    const SCInst* data = inst->kind == SCInstKind::UbufStore ? inst->GetSrcDefInst(2) : nullptr;
    return data && data->opcode == op::UNDEFINED && !(inst->flags & SCFlagKeep);
  }

  static bool IsPlainMove(const SCInst* inst) {
    if (inst->opcode != op::V_MOV_B32 && inst->opcode != op::S_MOV_B32) return false;
    if (inst->flags & (SCFlagSelfMove | SCFlagCrossLane | SCFlagKeep) || inst->GetNumDsts() != 1) return false;
    if (inst->GetDst()->size != 4 || SlotOf(inst->GetDst()) < 0 || inst->src(0).size != 4 || inst->src(0).subloc % 4)
      return false;
    return inst->dstWidth == 4 && !inst->ModifiesResult() && !inst->ModifiesSources();
  }

  // Whether it writes that register, and may do so before it has read all sources, or read them again afterwards.
  bool Overwrites(const SCInst* inst, int32_t slot) const {
    const bool isPlain = inst->kind != SCInstKind::VectorInterp && inst->GetNumDsts() == 1 && inst->GetDst() &&
                         inst->GetDst()->size <= 4;
    if (inst->IsAlu() ? isPlain : !compiler_->IsSwitchOn(Switch::Xnack)) return false;
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      const SCOperand* dst = inst->GetDst(i);
      const int32_t first = SlotOf(dst);
      if (first >= 0 && slot >= first && slot < first + dst->Dwords()) return true;
    }
    return false;
  }

  // Reads what the register was copied from, instead of the copy.
  void Forward(SCInst* inst, uint32_t i) {
    const SCSource& source = inst->src(i);
    const int32_t slot = SlotOf(source.opnd, source.subloc);
    if (slot < 0 || source.size != 4 || source.subloc % 4 || !IsIntact(At(slot))) return;
    // An instruction may have to overwrite what it reads, or be shorter then.
    for (uint32_t d = 0; d < inst->GetNumDsts() && !HasFreeRegisters(inst); ++d)
      if (slot == SlotOf(inst->GetDst(d))) return;
    const RegisterSlot& copy = At(slot);
    if (Overwrites(inst, SlotOf(copy.from, copy.subloc))) return;
    if (copy.from->kind == source.opnd->kind) inst->SetSrcFull(i, copy.from, copy.subloc, 4, inst->GetSrcExtend(i));
  }

  void Visit(SCInst* inst) {
    if (IsInPlace(inst)) return;
    if (StoresNothing(inst)) {
      inst->Remove();
      return;
    }
    const bool isOpaque = inst->IsControlFlow() || inst->opcode == op::MERGE || inst->opcode == op::CALL ||
                          inst->opcode == op::NOTE || inst->IsInternal() || IsIndexed(inst);
    if (isOpaque) {  // what it reads and writes isn't all among its operands
      ForgetAll();
      return;
    }
    if (ReachesOtherLanes(inst)) {
      ForgetVectors();  // they may be read
    } else {
      const int32_t tied = inst->GetTiedSrcIndex();
      if (!inst->IsDpp())
        for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
          if (int32_t(i) != tied) Forward(inst, i);
    }
    if (IsPlainMove(inst)) {
      VisitMove(inst);
      return;
    }
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) Read(inst, i);
    bool changesLanes = inst->row().writesExec;
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      const SCOperand* dst = inst->GetDst(i);
      if (!dst) continue;
      changesLanes |= dst->kind == kind::Exec;
      const int32_t slot = SlotOf(dst);
      for (uint32_t d = 0; slot >= 0 && d < (dst->size + 3u) / 4 && slot + d < kSlots; ++d) {
        if (inst->dstWidth != 4) At(slot + d).unread = nullptr;  // the rest stays
        Write(slot + d);
      }
    }
    if (changesLanes) ForgetVectors();
    AccumulateInPlace(inst);
  }

  void AccumulateInPlace(SCInst* inst) const {
    uint32_t form;
    switch (inst->opcode) {
      case op::V_MAD_F32: form = op::V_MAC_F32; break;
      case op::V_MAD_LEGACY_F32: form = op::V_MAC_LEGACY_F32; break;
      case op::V_MAD_F16: form = op::V_MAC_F16; break;
      default: return;
    }
    if (form == op::V_MAC_F16 && compiler_->IsSwitchOn(Switch::F16FmaForMad)) return;
    const SCInstVectorAlu* alu = inst->AsVectorAlu();
    const SCTargetInfo* target = compiler_->targetInfo;
    if (form == op::V_MAC_LEGACY_F32 && !target->HasHardwareOpcode(form, false) &&
        compiler_->IsSwitchOn(Switch::RelaxedMultiplyZero))
      form = op::V_MAC_F32;
    if (!target->HasHardwareOpcode(form, false) || compiler_->IsSwitchOn(Switch::FmaForMad)) return;
    if (alu->ModifiesResult() || alu->ModifiesSources() || inst->dstWidth != 4 || inst->flags & SCFlagKeep) return;
    if (inst->src(0).subloc % 4 || inst->src(1).subloc % 4) return;   // the short form knows no upper halves
    if (inst->GetSrcCount() != 3 || inst->src(2).subloc || SlotOf(inst->GetDst()) != SlotOf(inst->GetSrc(2))) return;
    const bool exchange = !inst->GetSrc(1)->IsVectorRegister();
    if (exchange && !inst->GetSrc(0)->IsVectorRegister()) return;
    SCInst* sum = Build(compiler_, form, To(inst), SrcOf(inst, exchange), SrcOf(inst, !exchange), SrcOf(inst, 2));
    SCInstVectorAlu* to = sum->AsVectorAlu();
    to->denormMode = alu->denormMode, to->roundMode = alu->roundMode, to->precise = alu->precise;
    to->highHalfMode = alu->highHalfMode;
    inst->block->InsertAfter(inst, sum);
    inst->Remove();
  }

  static bool IsIndexed(const SCInst* inst) {
    return (inst->opcode >= op::V_MOVRELD_B32 && inst->opcode <= op::V_MOVRELS_B32) ||
           (inst->opcode >= op::S_MOVRELD_B32 && inst->opcode <= op::S_MOVRELS_B64);
  }

  void VisitMove(SCInst* move) {
    const SCSource source = move->src(0);
    const bool isConstant = source.opnd->IsImm();
    const uint32_t to = SlotOf(move->GetDst()), constant = isConstant ? source.opnd->immLow : 0;
    const int32_t from = SlotOf(source.opnd, source.subloc);
    RegisterSlot& slot = At(to);
    if (from == int32_t(to)) {
      ReadInstead(move, source.opnd, source.subloc);
      return;
    }
    if (isConstant ? slot.isConstant && slot.constant == constant
                   : from >= 0 && IsIntact(slot) && SlotOf(slot.from, slot.subloc) == from) {
      ReadInstead(move, slot.move->GetDst(), 0);
      return;
    }
    Read(move, 0);
    Write(to);
    slot.move = move;
    if (to != kM0) slot.unread = move;           // not all that read M0 say so
    if (from >= 0) {
      slot.from = source.opnd, slot.subloc = source.subloc, slot.held = At(from).value;
    } else if (isConstant) {
      slot.isConstant = true, slot.constant = constant;
      if (to == kM0) return;
      uint32_t& holder = holders_[to >= kVectors][constant % 64];  // a register that may have it
      const RegisterSlot& other = At(holder);
      if (holder != to && other.isConstant && other.constant == constant && (holder >= kVectors) == (to >= kVectors))
        slot.from = other.move->GetDst(), slot.held = other.value;
      else holder = to;
    }
  }

  // The register holds that already.
  static void ReadInstead(SCInst* move, SCOperand* holder, uint32_t subloc) {
    while (!move->GetDst()->uses.empty()) {
      const SCUse use = move->GetDst()->uses[0];
      const SCSource reads = use.inst->src(use.srcIndex);
      use.inst->SetSrcFull(use.srcIndex, holder, subloc + reads.subloc, reads.size,
                           use.inst->GetSrcExtend(use.srcIndex));
    }
    move->Remove();
  }

  Compiler* compiler_;
  RegisterSlot slots_[kSlots];    // vector registers, then scalar ones and M0
  uint32_t holders_[2][64] = {};  // by file and constant: the last register that got it
  uint32_t eras_[2] = {1, 1};     // of vector and of scalar registers
  uint32_t values_ = 0;
};

}  // namespace

void RemoveMoves(Compiler* compiler) {
  if (compiler->IsSwitchOn(Switch::Xnack)) return;  // groups of loads must not write what others of them read
  SCRegisterTracking* tracking = new (compiler->passArena()) SCRegisterTracking(compiler);
  tracking->Run();
}

}  // namespace sc
