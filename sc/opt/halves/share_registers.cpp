// Two values of 16 bits share a register: the second one goes into the upper half of the first one's.
//
//     v1 = BUFFER_LOAD_USHORT …                    v1 = BUFFER_LOAD_USHORT …
//     v2 = BUFFER_LOAD_USHORT …             →      v2 = BUFFER_LOAD_SHORT_D16_HI …, v1
//     v3 = V_MAD_I16 v1, v2, v0                    v3 = V_MAD_I16 v2[0:2], v2[2:2], v0
//
// That costs nothing where all readers of the second value can choose a half of a source: short instructions, those of
// 16 bits in the long form of newer chips, and stores there. Readers of the first one take the lower half anyway.
//
// Results of arithmetic share registers only where so many are alive that fewer waves run at once.
#include "sc/analysis/register_liveness.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/opt/halves/op_packing.h"
#include "sc/opt/halves/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr uint32_t kNear = 32;  // instructions between the two loads

class SCRegPacking {
 public:
  explicit SCRegPacking(Compiler* compiler)
      : compiler_(compiler), target_(compiler->targetInfo), places_(compiler->passArena()),
        loads_(compiler->passArena()), results_(compiler->passArena()), isCrowded_(compiler->passArena()) {}

  void Run() {
    const bool hasUpperLoads = target_->HasSubDwordFeature(16) && !compiler_->IsSwitchOn(Switch::NoD16Hi);
    FindCrowdedBlocks();
    places_.Resize(compiler_->nextInstId);
    for (SCBlock* block : compiler_->cfg->blocks) {
      const bool isCrowded = !isCrowded_.empty() && isCrowded_[block->id];
      uint32_t place = 0;
      bool hasLoads = false;
      for (const SCInst* inst : block->insts) {
        places_[inst->id] = ++place;
        hasLoads |= hasUpperLoads && UpperHalfForm(inst->opcode) != op::NONE;
      }
      loads_.Clear();
      results_.Clear();
      if (!hasLoads && !isCrowded) continue;
      for (SCInst* inst : block->insts) {
        if (UpperHalfForm(inst->opcode) != op::NONE) {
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
    for (const FuncRegion* function : compiler_->cfg->functions) {
      SCRegisterLiveness live(function, false);
      live.Compute();
      live.trackAll = true;
      for (const SCBlock* block : live.blocks())
        isCrowded_[block->id] = int32_t(target_->WavesForVgprs(live.MostAlive(block))) < target_->GetMaxWavesPerSimd();
    }
  }

  // ---- Who reads a half

  // A store of 16 bits that has a twin for upper halves.
  bool StoresHalf(const SCUse& use) const {
    const SCInst* inst = use.inst;
    const uint32_t form = inst->IsStore() ? UpperHalfForm(inst->opcode) : op::NONE;
    return form != op::NONE && target_->IsOpcodeAvailable(form) && !inst->src(use.srcIndex).subloc &&
           use.srcIndex == (inst->IsDataShare() ? 1 : 2);
  }
  bool ReadsHalf(const SCUse& use) const {
    const SCInst* inst = use.inst;
    if (StoresHalf(use)) return true;
    return inst->IsVectorAlu() && !inst->IsDpp() && inst->GetSrcSizeLimit(use.srcIndex) == 2 &&
           int32_t(use.srcIndex) != inst->GetTiedSrcIndex() && !inst->src(use.srcIndex).subloc &&
           inst->GetSrcExtend(use.srcIndex) != 2;
  }
  bool CanChooseHalf(const SCUse& use) const {
    const SCInst* inst = use.inst;
    if (StoresHalf(use)) return true;
    return ReadsHalf(use) && !inst->IsMix() && !inst->Is<SCInstVectorOp3Packed>() && KnowsHalves(inst->AsVectorAlu());
  }
  // Whether the instruction can take halves of registers as they are. Short ones then have vector registers alone, on
  // newer chips also one scalar register, or constants without a literal.
  bool KnowsHalves(const SCInstVectorAlu* inst) const {
    if (!target_->HasShortForm(inst))
      return target_->HasSubDwordFeature(16) && inst->IsVectorOp3() && !inst->row().accumulates;
    if (!target_->CanSelectParts(inst) || inst->CarryNotVcc()) return false;
    uint32_t scalars = 0;
    for (uint32_t i = 0; i < 2 && i < inst->GetNumSrcOperands(); ++i) {
      const SCOperand* source = inst->GetSrc(i);
      if (!source || inst->TestSrcOperand(i)) return false;
      scalars += !source->IsVectorRegister() && !source->IsImm();
      if (!source->IsVectorRegister() && !target_->HasSubDwordFeature(2)) return false;
    }
    return scalars <= (inst->GetNumSrcOperands() < 3);   // a lane mask takes the place of one
  }

  bool IsPlain(const SCInst* load) const {
    const SCInstUbufLoad* buffer = load->As<SCInstUbufLoad>();
    return load->GetNumDsts() == 1 && load->GetDst()->kind == kind::VectorTemp && load->GetDst()->size == 4 &&
           load->dstWidth == 4 && !(load->flags & (SCFlagMasked | SCFlagKeep | SCFlagMaySkip)) &&
           !(buffer && (buffer->lds || buffer->tfe)) && !load->GetDst()->uses.empty();
  }

  // The register can take in another value: all that read this one are near, and some come later.
  bool IsLower(const SCInst* load) const {
    for (const SCUse& use : load->GetDst()->uses)
      if (use.inst->block != load->block || !ReadsHalf(use)) return false;
    return true;
  }

  void VisitLoad(SCInst* load) {
    if (!IsPlain(load)) return;
    const uint32_t form = UpperHalfForm(load->opcode), place = places_[load->id];
    const bool isUpper = target_->IsOpcodeAvailable(form) && AllCanChooseHalf(load);
    while (!loads_.empty() && places_[loads_[0]->id] + kNear < place) loads_.RemoveAt(0);
    for (uint32_t i = 0; isUpper && i < loads_.size(); ++i) {
      SCInst* lower = loads_[i];
      if (UpperHalfForm(lower->opcode) != form || !IsReadBehind(lower, place)) continue;
      Share(lower, load);
      load->SetOpcode(form);
      loads_.RemoveAt(i);
      return;
    }
    if (IsLower(load)) loads_.PushBack(load);
  }

  // The value that was computed last lives about as long.
  void VisitResult(SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (inst->GetDst(i) && inst->GetDst(i)->kind == kind::Exec) results_.Clear();   // other lanes run from here on
    const SCInstVectorAlu* alu = inst->AsVectorAlu();
    const bool isPlain = alu && !alu->IsDpp() && !alu->IsInterp() && !alu->IsMix() && !alu->resultExtend &&
                         alu->GetNumDsts() == 1 && alu->GetDst()->kind == kind::VectorTemp &&
                         alu->GetDst()->size == 4 && alu->dstWidth == 4 && alu->HasReaders() &&
                         alu->GetSrcCount() == alu->GetNumSrcOperands() &&
                         !(alu->flags & (SCFlagMasked | SCFlagKeep | SCFlagMaySkip | SCFlagCrossLane));
    if (!isPlain || !IsLower(inst)) return;
    const uint32_t place = places_[inst->id];
    while (!results_.empty() && !IsReadBehind(results_.back(), place)) results_.PopBack();
    const bool isHalf = inst->row().dstSize == 2 || target_->HasShortForm(inst);
    if (results_.empty() || !isHalf || !KnowsHalves(alu) || !AllCanChooseHalf(inst)) return results_.PushBack(inst);
    Share(results_.PopBack(), inst);
  }

  bool AllCanChooseHalf(const SCInst* inst) const {
    for (const SCUse& use : inst->GetDst()->uses)
      if (!CanChooseHalf(use)) return false;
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
    if (filler && filler->IsVectorAlu() && !filler->HasReaders() && !filler->MustStay()) filler->Remove();
  }

  bool IsReadBehind(const SCInst* load, uint32_t place) const {
    for (const SCUse& use : load->GetDst()->uses)
      if (places_[use.inst->id] > place) return true;
    return false;
  }

  void Share(SCInst* lower, SCInst* upper) {
    SCOperand *both = upper->GetDst(), *old = lower->GetDst();
    for (const SCUse& use : both->uses) {
      if (use.inst->IsStore()) {
        use.inst->SetOpcode(UpperHalfForm(use.inst->opcode));
        use.inst->SetSrcSize(use.srcIndex, 4);
      } else {
        use.inst->SetSrcSublocField(use.srcIndex, 2), use.inst->SetSrcSize(use.srcIndex, 2);
      }
    }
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
  Vector<uint8_t> isCrowded_;           // by block; empty: none is
};

}  // namespace

void ShareRegisters(Compiler* compiler) {
  if (compiler->targetInfo->HasSubDwordFeature(1)) SCRegPacking(compiler).Run();
}

}  // namespace sc
