// Two values of 16 bits share a register: the second one goes into the upper half of the first one's.
//
//     v1 = BUFFER_LOAD_USHORT …                    v1 = BUFFER_LOAD_USHORT …
//     v2 = BUFFER_LOAD_USHORT …             →      v2 = BUFFER_LOAD_SHORT_D16_HI …, v1
//     v3 = V_MAD_I16 v1, v2, v0                    v3 = V_MAD_I16 v2[0:2], v2[2:2], v0
//
// That costs nothing where all readers of the second value can choose a half of a source: short instructions, those of
// 16 bits in the long form of newer chips, and stores there. Readers of the first one take the lower half anyway.
//
// Results of arithmetic share registers only where so many are alive that fewer waves run at once. Where not even two do,
// readers that can't choose a half get it from an instruction in front of them. Two results that are put together anyway
// share one everywhere, which then takes no instruction:
//
//     v1 = V_MUL_F16 v0, v0                        v1 = V_MUL_F16 v0, v0
//     v2 = V_ADD_F16 v0, v1                 →      v2 = V_ADD_F16 v0, v1, v1 {write=2/2}
//     v3 = V_PERM_B32 v2, v1, 0x05040100           v3 is v2
#include <algorithm>

#include "sc/analysis/register_liveness.h"
#include "sc/core/build.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/opt/halves/op_packing.h"
#include "sc/opt/halves/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr uint32_t kStep = 2;           // from one place to the next: what moves behind another goes between them
constexpr uint32_t kNear = 32 * kStep;  // between the two loads

class SCRegPacking {
 public:
  explicit SCRegPacking(Compiler* compiler)
      : compiler_(compiler),
        target_(compiler->targetInfo),
        places_(compiler->passArena()),
        loads_(compiler->passArena()),
        results_(compiler->passArena()),
        constants_(compiler->passArena()),
        uses_(compiler->passArena()),
        isCrowded_(compiler->passArena()) {}

  void Run() {
    const bool hasUpperLoads = target_->HasSubDwordFeature(SubDwordHalves) && !compiler_->IsSwitchOn(Switch::NoD16Hi);
    FindCrowdedBlocks();
    places_.Resize(compiler_->nextInstId);
    for (SCBlock* block : compiler_->cfg->blocks) {
      const bool isCrowded = !isCrowded_.empty() && isCrowded_[block->id];
      uint32_t place = 0;
      bool hasLoads = false;
      for (const SCInst* inst : block->insts) {
        places_[inst->id] = place += kStep;
        hasLoads |= hasUpperLoads && UpperHalfForm(inst) != op::NONE;
      }
      JoinPacked(block);
      loads_.Clear();
      results_.Clear();
      if (!hasLoads && !isCrowded) continue;
      mostExtracts_ = isCrowded && isCrowded_[block->id] == Full ? 2 : 0;
      if (isCrowded) ShareConstants(block);
      for (SCInst* inst : block->insts) {
        if (UpperHalfForm(inst) != op::NONE) {
          if (hasLoads) VisitLoad(inst);
          continue;
        }
        if (hasLoads && inst->IsVectorAlu()) FreeUpperHalf(inst);
        if (isCrowded) VisitResult(inst);
      }
    }
  }

 private:
  // Where more registers are alive than all waves together can have, and a few of them may be halves.
  void FindCrowdedBlocks() {
    constexpr uint32_t kFew = 8;
    uint32_t halves = 0;
    for (const SCBlock* block : compiler_->cfg->blocks)
      for (const SCInst* inst : block->insts) halves += inst->IsVectorAlu() && inst->row().dstSize == 2;
    if (halves < kFew) return;
    isCrowded_.Resize(compiler_->cfg->blockCount);
    SCRegisterLiveness live(compiler_, false);
    for (const FuncRegion* function : compiler_->cfg->functions) {
      live.Compute(function);
      live.trackAll = true;
      for (const SCBlock* block : live.blocks()) {
        const int32_t waves = target_->WavesForVgprs(live.MostAlive(block));
        isCrowded_[block->id] = waves < 2 ? Full : waves < target_->GetMaxWavesPerSimd() ? Crowded : HasRoom;
      }
    }
  }

  // ---- Constants
  //
  // An instruction that chooses halves has no room for some. Where several want the same one, a register holds it.

  void ShareConstants(SCBlock* block) {
    const bool takesScalars = target_->HasSubDwordFeature(SubDwordScalars);
    const uint32_t worth = takesScalars ? 2 : 4;  // readers, for a move that the scalar unit makes, or the vector unit
    constants_.Clear();
    for (SCInst* inst : block->insts)
      if (IsPlainResult(inst) && inst->GetSrc(0)->IsImm() && (!takesScalars || inst->TestSrcOperand(0)) &&
          FillsHalf(inst) && target_->CanSelectParts(inst->AsVectorAlu()) && AllCanChooseHalf(inst))
        constants_.PushBack(inst);
    std::sort(constants_.begin(), constants_.end(), [this](const SCInst* a, const SCInst* b) {
      const uint32_t x = a->GetSrc(0)->immLow, y = b->GetSrc(0)->immLow;
      return x != y ? x < y : places_[a->id] < places_[b->id];
    });
    for (uint32_t i = 0, end; i < constants_.size(); i = end) {
      SCInst* first = constants_[i];
      const uint32_t value = first->GetSrc(0)->immLow;
      for (end = i + 1; end < constants_.size(); ++end)
        if (constants_[end]->GetSrc(0)->immLow != value ||
            places_[constants_[end]->id] > places_[first->id] + kNear / 2)
          break;
      if (end - i < worth) continue;
      SCInst* move = takesScalars ? Build(compiler_, op::S_MOV_B32, ScalarTemp(), value)
                                  : Build(compiler_, op::V_MOV_B32, VectorTemp(), value);
      block->InsertBefore(first, move);
      places_.At(move->id) = places_[first->id] - 1;
      for (uint32_t k = i; k < end; ++k)
        constants_[k]->SetSrcFull(0, move->GetDst(), 0, std::min(4u, constants_[k]->GetSrcSizeLimit(0)));
    }
  }

  // ---- Halves that an instruction puts together

  void JoinPacked(SCBlock* block) {
    uint32_t sameFrom = 0;  // the place since which the same lanes run, in the same mode
    for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
      next = inst->GetNextInst();
      if (ChangesLanesOrMode(inst)) sameFrom = places_[inst->id];
      uint32_t low;
      if (!FindHalves(inst, &low)) continue;
      SCInst *lower = inst->GetSrcDefInst(low), *upper = inst->GetSrcDefInst(1 - low);
      if (!lower || !upper || lower == upper || lower->block != block || upper->block != block) continue;
      if (places_[lower->id] <= sameFrom || places_[upper->id] <= sameFrom) continue;
      if (!IsWhole(lower) || !CanFillUpper(upper) || upper->GetDst()->uses.size() != 1) continue;
      const bool moves = places_[upper->id] < places_[lower->id];
      const uint32_t place = moves ? places_[lower->id] + 1 : places_[upper->id];
      if ((moves && !CanMove(upper)) || !IsFreeFrom(place, lower, inst)) continue;
      if (moves) upper->MoveAfter(lower), places_[upper->id] = place;
      upper->SetDst(0, inst->GetDst());
      SCInst* selector = inst->GetSrcDefInst(2);
      inst->Remove();
      if (selector) RemoveUnread(selector);
      FillUpper(lower, upper);
    }
  }

  // Whether the instruction does nothing but put the lower halves of two sources together, and whose comes first.
  static bool FindHalves(const SCInst* inst, uint32_t* low) {
    const bool permutes = inst->opcode == op::V_PERM_B32;
    if ((!permutes && inst->opcode != op::V_PACK_B32_F16) || !IsWhole(inst) || !KeepsHalves(inst)) return false;
    const SCOperand* selector = permutes ? SelectorOf(inst) : nullptr;
    *low = selector && selector->immLow == 0x05040100;
    return !inst->src(0).subloc && !inst->src(1).subloc &&
           (!permutes || (selector && (*low || selector->immLow == 0x01000504)));
  }
  static bool ChangesLanesOrMode(const SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (inst->GetDst(i) && inst->GetDst(i)->kind == kind::Exec) return true;
    return inst->opcode == op::S_SETREG_B32 || inst->opcode == op::S_SETREG_IMM32_B32;
  }
  static bool CanMove(const SCInst* inst) {
    for (const SCSource& source : inst->srcs())
      if (!source.opnd->IsImm() && source.opnd->kind != kind::VectorTemp && source.opnd->kind != kind::ScalarTemp)
        return false;
    return true;
  }
  // Nobody needs the upper half of its result from that place on, but perhaps `pack`, which goes.
  bool IsFreeFrom(uint32_t place, const SCInst* inst, const SCInst* pack) const {
    for (const SCUse& use : inst->GetDst()->uses)
      if (use.inst != pack && (use.inst->block != inst->block || (places_[use.inst->id] > place && !ReadsHalf(use))))
        return false;
    return true;
  }

  // ---- Who reads a half

  // The bytes that a permutation takes, unless they are known at run time only.
  static const SCOperand* SelectorOf(const SCInst* permutation) {
    const SCInst* move = permutation->GetSrcDefInst(2);
    const SCOperand* selector = move && move->opcode == op::S_MOV_B32 ? move->GetSrc(0) : permutation->GetSrc(2);
    return selector && selector->IsImm() ? selector : nullptr;
  }
  // A store of 16 bits that has a twin for upper halves.
  bool StoresHalf(const SCUse& use) const {
    const SCInst* inst = use.inst;
    const uint32_t form = inst->IsStore() ? UpperHalfForm(inst) : op::NONE;
    return form != op::NONE && target_->IsOpcodeAvailable(form) && !inst->src(use.srcIndex).subloc &&
           use.srcIndex == (inst->IsDataShare() ? 1 : 2);
  }
  // A permutation that takes bytes of the lower half alone, or a field that lies there.
  static bool PicksFromHalf(const SCUse& use) {
    const SCInst* inst = use.inst;
    const SCSource& source = inst->src(use.srcIndex);
    if (source.subloc || source.size != 4 || inst->GetSrcExtend(use.srcIndex)) return false;
    if (inst->opcode == op::V_BFE_U32 || inst->opcode == op::V_BFE_I32)
      return !use.srcIndex && inst->GetSrc(1)->IsImm() && inst->GetSrc(2)->IsImm() &&
             inst->GetSrc(1)->immLow + uint64_t(inst->GetSrc(2)->immLow) <= 16;
    const SCOperand* selector = inst->opcode == op::V_PERM_B32 && use.srcIndex < 2 ? SelectorOf(inst) : nullptr;
    for (uint32_t shift = 0; selector && shift < 32; shift += 8) {
      const uint32_t byte = selector->immLow >> shift & 0xFF;
      if (byte / 4 == 1 - use.srcIndex ? byte & 2 : byte >= 8 && byte < 12) return false;
    }
    return selector;
  }
  bool ReadsHalf(const SCUse& use) const {
    const SCInst* inst = use.inst;
    if (StoresHalf(use) || PicksFromHalf(use)) return true;
    return inst->IsVectorAlu() && !inst->IsDpp() && inst->GetSrcSizeLimit(use.srcIndex) == 2 &&
           int32_t(use.srcIndex) != inst->GetTiedSrcIndex() && !inst->src(use.srcIndex).subloc &&
           inst->GetSrcExtend(use.srcIndex) != 2;
  }
  bool CanChooseHalf(const SCUse& use) const {
    const SCInst* inst = use.inst;
    if (StoresHalf(use) || PicksFromHalf(use)) return true;
    return ReadsHalf(use) && !inst->IsMix() && !inst->Is<SCInstVectorOp3Packed>() && KnowsHalves(inst->AsVectorAlu());
  }
  // Whether the instruction can take halves of registers as they are. Short ones then have vector registers alone, on
  // newer chips also one scalar register, or constants without a literal.
  bool KnowsHalves(const SCInstVectorAlu* inst) const {
    if (!target_->HasShortForm(inst) && inst->opcode != op::V_MOV_B16)
      return target_->HasSubDwordFeature(SubDwordHalves) && inst->IsVectorOp3() && !inst->row().accumulates;
    if (!target_->CanSelectParts(inst) || inst->CarryNotVcc()) return false;
    uint32_t scalars = 0;
    for (uint32_t i = 0; i < 2 && i < inst->GetNumSrcOperands(); ++i) {
      const SCOperand* source = inst->GetSrc(i);
      if (!source || inst->TestSrcOperand(i)) return false;
      scalars += !source->IsVectorRegister() && !source->IsImm();
      if (!source->IsVectorRegister() && !target_->HasSubDwordFeature(SubDwordScalars)) return false;
    }
    return scalars <= (inst->GetNumSrcOperands() < 3);   // a lane mask takes the place of one
  }

  // One register that all running lanes write, and somebody reads.
  static bool IsWhole(const SCInst* inst) {
    return inst->GetNumDsts() == 1 && inst->GetDst()->kind == kind::VectorTemp && inst->GetDst()->size == 4 &&
           inst->dstWidth == 4 && !(inst->flags & (SCFlagMasked | SCFlagKeep | SCFlagMaySkip)) && inst->HasReaders();
  }
  static bool IsPlainLoad(const SCInst* load) {
    const SCInstUbufLoad* buffer = load->As<SCInstUbufLoad>();
    return IsWhole(load) && !(buffer && (buffer->lds || buffer->tfe));
  }
  static bool IsPlainResult(const SCInst* inst) {
    const SCInstVectorAlu* alu = inst->AsVectorAlu();
    return alu && IsWhole(inst) && !alu->IsDpp() && !alu->IsInterp() && !alu->IsMix() && !alu->resultExtend &&
           alu->GetSrcCount() == alu->GetNumSrcOperands() && !(alu->flags & SCFlagCrossLane);
  }
  // … or its upper half alone.
  bool CanFillUpper(const SCInst* inst) const {
    return IsPlainResult(inst) && FillsHalf(inst) && KnowsHalves(inst->AsVectorAlu());
  }
  bool FillsHalf(const SCInst* inst) const { return inst->row().dstSize == 2 || target_->HasShortForm(inst); }

  // The register can take in another value: all that read this one are near, and some come later.
  bool IsLower(const SCInst* load) const {
    for (const SCUse& use : load->GetDst()->uses)
      if (use.inst->block != load->block || !ReadsHalf(use)) return false;
    return true;
  }

  void VisitLoad(SCInst* load) {
    if (!IsPlainLoad(load)) return;
    const uint32_t form = UpperHalfForm(load), place = places_[load->id];
    const bool isUpper = target_->IsOpcodeAvailable(form) && AllCanChooseHalf(load);
    while (!loads_.empty() && places_[loads_[0]->id] + kNear < place) loads_.RemoveAt(0);
    for (uint32_t i = 0; isUpper && i < loads_.size(); ++i) {
      SCInst* lower = loads_[i];
      if (lower->kind != load->kind || !IsReadBehind(lower, place)) continue;
      Share(lower, load);
      load->SetOpcode(form);
      loads_.RemoveAt(i);
      return;
    }
    if (IsLower(load)) loads_.PushBack(load);
  }

  // The value that was computed last lives about as long.
  void VisitResult(SCInst* inst) {
    if (ChangesLanesOrMode(inst)) results_.Clear();
    if (!IsPlainResult(inst) || !IsLower(inst)) return;
    const uint32_t place = places_[inst->id];
    while (!results_.empty() && !IsReadBehind(results_.back(), place)) results_.PopBack();
    if (results_.empty() || !CanFillUpper(inst) || !AllCanChooseHalf(inst)) return results_.PushBack(inst);
    Share(results_.PopBack(), inst);
  }

  // For some that can't, an instruction in front of them takes it out.
  bool AllCanChooseHalf(const SCInst* inst) const {
    uint32_t extracts = 0;
    for (const SCUse& use : inst->GetDst()->uses)
      if (!CanChooseHalf(use) && (!ReadsHalf(use) || ++extracts > mostExtracts_)) return false;
    return true;
  }

  // Where nobody reads the upper half of a result, it needn't keep what it was given.
  void FreeUpperHalf(SCInst* inst) const {
    const int32_t kept = inst->GetTiedSrcIndex();
    if (kept < 0 || inst->dstByte || inst->dstWidth != 2 || !inst->row().keepsHalf || inst->GetNumDsts() != 1) return;
    for (const SCUse& use : inst->GetDst()->uses)
      if (!ReadsHalf(use)) return;
    SCInst* filler = inst->GetSrcDefInst(kept);
    inst->RemoveSrc(kept);
    inst->dstWidth = 4;
    if (filler && filler->IsVectorAlu()) RemoveUnread(filler);
  }
  static void RemoveUnread(SCInst* inst) {
    if (!inst->HasReaders() && !inst->MustStay()) inst->Remove();
  }

  bool IsReadBehind(const SCInst* load, uint32_t place) const {
    for (const SCUse& use : load->GetDst()->uses)
      if (places_[use.inst->id] > place) return true;
    return false;
  }

  void Share(SCInst* lower, SCInst* upper) {
    SCOperand* both = upper->GetDst();
    uses_.Clear();
    for (const SCUse& use : both->uses) uses_.PushBack(use);
    for (const SCUse& use : uses_) ReadUpper(use);
    FillUpper(lower, upper);
    for (uint32_t i = 0; i < both->uses.size();) i = RemovePack(both->uses[i].inst) ? 0 : i + 1;
    MergeHalves(lower, upper);
  }

  void ReadUpper(const SCUse& use) {
    SCInst* inst = use.inst;
    if (inst->IsStore()) {
      inst->SetOpcode(UpperHalfForm(inst));
      inst->SetSrcSize(use.srcIndex, 4);
    } else if (inst->opcode == op::V_PERM_B32) {
      uint32_t selector = SelectorOf(inst)->immLow;
      for (uint32_t shift = 0; shift < 32; shift += 8)
        if ((selector >> shift & 0xFF) / 4 == 1 - use.srcIndex) selector += 2u << shift;
      SetSelector(inst, selector);
    } else if (PicksFromHalf(use)) {
      inst->SetSrcImm(1, inst->GetSrc(1)->immLow + 16);
    } else if (CanChooseHalf(use)) {
      inst->SetSrcSublocField(use.srcIndex, 2), inst->SetSrcSize(use.srcIndex, 2);
    } else {
      SCInst* extract = Build(compiler_, op::V_LSHRREV_B32, VectorTemp(), 16, inst->GetSrc(use.srcIndex));
      inst->block->InsertBefore(inst, extract);
      places_.At(extract->id) = places_[inst->id] - 1;
      inst->ReplaceSrcOperand(use.srcIndex, extract->GetDst());
    }
  }
  void SetSelector(SCInst* permutation, uint32_t selector) {
    SCInst* old = permutation->GetSrcDefInst(2);
    SCInst* move = Build(compiler_, op::S_MOV_B32, ScalarTemp(), selector);
    permutation->block->InsertBefore(permutation, move);
    places_.At(move->id) = places_[permutation->id] - 1;
    permutation->SetSrc(2, move->GetDst());
    if (old) RemoveUnread(old);
  }

  // A permutation that gives what its source is.
  bool RemovePack(SCInst* inst) {
    const SCOperand* selector = inst->opcode == op::V_PERM_B32 ? SelectorOf(inst) : nullptr;
    if (!selector || (selector->immLow & 0xFBFBFBFB) != 0x03020100 || !IsWhole(inst) || !KeepsHalves(inst))
      return false;
    const SCSource a = inst->src(0), b = inst->src(1);
    if (a.opnd != b.opnd || a.subloc || b.subloc || a.opnd->size != 4) return false;
    while (inst->HasReaders()) {
      const SCUse use = inst->GetDst()->uses[0];
      use.inst->ReplaceSrcOperand(use.srcIndex, a.opnd);
    }
    SCInst* move = inst->GetSrcDefInst(2);
    inst->Remove();
    if (move) RemoveUnread(move);
    return true;
  }

  // Both halves of the same registers, by the same operation: one instruction does that.
  void MergeHalves(SCInst* lower, SCInst* upper) {
    const SCInstVectorAlu *a = lower->AsVectorAlu(), *b = upper->AsVectorAlu();
    if (!a || !b || a->opcode != b->opcode || target_->Get32BitOpcode(a->opcode, true) == op::Absent) return;
    // One mode holds for both halves.
    if (a->clamp != b->clamp || a->denormMode != b->denormMode || a->roundMode != b->roundMode) return;
    if (a->ieeeMode != b->ieeeMode || a->highHalfMode != b->highHalfMode) return;
    // What the packed form can't say.
    if (a->outputModifier || b->outputModifier || a->srcAbs || b->srcAbs) return;
    if (a->dstWidth != 4 || a->resultExtend) return;
    for (uint32_t i = 0; i < a->GetNumSrcOperands(); ++i) {
      const SCSource &x = a->src(i), &y = b->src(i);
      const bool areEqual = x.opnd->IsImm() && y.opnd->IsImm() && x.opnd->immLow == y.opnd->immLow &&
                            target_->IsInlineConstant16(x.opnd->immLow);
      if (!areEqual && (x.opnd->IsImm() || !LieTogether(x, y))) return;
    }
    SCInst* both = CreatePackedInst(lower, upper);
    lower->block->InsertAfter(lower, both);
    places_.At(both->id) = places_[lower->id];
    both->SetDst(0, upper->GetDst());
    upper->Remove();
    while (lower->HasReaders()) {
      const SCUse use = lower->GetDst()->uses[0];
      use.inst->ReplaceSrcOperand(use.srcIndex, both->GetDst());
    }
    lower->Remove();
  }

  // Later readers of the lower half find it in the new value, too.
  void FillUpper(SCInst* lower, SCInst* upper) {
    SCOperand *both = upper->GetDst(), *old = lower->GetDst();
    for (uint32_t i = 0; i < old->uses.size();) {
      const SCUse use = old->uses[i];
      if (places_[use.inst->id] > places_[upper->id]) use.inst->ReplaceSrcOperand(use.srcIndex, both);
      else ++i;
    }
    upper->dstByte = upper->dstWidth = 2;
    upper->SetSrc(upper->GetSrcCount(), old);
  }

  Compiler* compiler_;
  const SCTargetInfo* target_;
  Vector<uint32_t> places_;             // in its block, by instruction
  Vector<SCInst*> loads_, results_;     // whose registers have room, in order
  Vector<SCInst*> constants_;           // readers of one that no register holds
  Vector<SCUse> uses_;
  enum : uint8_t { HasRoom, Crowded, Full };  // Full: a second wave won't run
  Vector<uint8_t> isCrowded_;           // by block; empty: none is
  uint32_t mostExtracts_ = 0;           // that a value is worth in the block at hand
};

}  // namespace

void ShareRegisters(Compiler* compiler) {
  if (compiler->targetInfo->HasSubDwordFeature(SubDwordVectors)) SCRegPacking(compiler).Run();
}

}  // namespace sc
