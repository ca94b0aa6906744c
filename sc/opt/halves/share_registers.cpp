// Two values of 16 bits that come from memory share a register: the second one is loaded into the upper half of the
// first one's.
//
//     v1 = BUFFER_LOAD_USHORT …                    v1 = BUFFER_LOAD_USHORT …
//     v2 = BUFFER_LOAD_USHORT …             →      v2 = BUFFER_LOAD_SHORT_D16_HI …, v1
//     v3 = V_MAD_I16 v1, v2, v0                    v3 = V_MAD_I16 v2[0:2], v2[2:2], v0
//
// That costs nothing where all readers of the second value can choose a half of a source: instructions of 16 bits with
// three sources, and stores. Readers of the first one take the lower half anyway.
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
      : compiler_(compiler), places_(compiler->passArena()), open_(compiler->passArena()) {}

  void Run() {
    places_.Resize(compiler_->nextInstId);
    for (SCBlock* block : compiler_->cfg->blocks) {
      uint32_t place = 0;
      bool hasLoads = false;
      for (const SCInst* inst : block->insts) {
        places_[inst->id] = ++place;
        hasLoads |= UpperHalfForm(inst->opcode) != op::NONE;
      }
      open_.Clear();
      if (!hasLoads) continue;
      for (SCInst* inst : block->insts) {
        if (UpperHalfForm(inst->opcode) != op::NONE) Visit(inst);
        else if (inst->IsVectorAlu()) FreeUpperHalf(inst);
      }
    }
  }

 private:
  // A store of 16 bits that has a twin for upper halves.
  bool StoresHalf(const SCUse& use) const {
    const SCInst* inst = use.inst;
    const uint32_t form = inst->IsStore() ? UpperHalfForm(inst->opcode) : op::NONE;
    return form != op::NONE && compiler_->targetInfo->IsOpcodeAvailable(form) && !inst->src(use.srcIndex).subloc &&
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
    return ReadsHalf(use) && inst->Is<SCInstVectorOp3>() && !inst->IsMix() && !inst->Is<SCInstVectorOp3Packed>() &&
           inst->GetNumSrcOperands() == 3 && !inst->row().accumulates;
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

  void Visit(SCInst* load) {
    if (!IsPlain(load)) return;
    const uint32_t form = UpperHalfForm(load->opcode), place = places_[load->id];
    bool isUpper = compiler_->targetInfo->IsOpcodeAvailable(form);
    for (const SCUse& use : load->GetDst()->uses) isUpper &= CanChooseHalf(use);
    while (!open_.empty() && places_[open_[0]->id] + kNear < place) open_.RemoveAt(0);
    for (uint32_t i = 0; isUpper && i < open_.size(); ++i) {
      SCInst* lower = open_[i];
      if (UpperHalfForm(lower->opcode) != form || !IsReadBehind(lower, place)) continue;
      Share(lower, load, form);
      open_.RemoveAt(i);
      return;
    }
    if (IsLower(load)) open_.PushBack(load);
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

  void Share(SCInst* lower, SCInst* upper, uint32_t form) {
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
    upper->SetOpcode(form);
    upper->dstByte = upper->dstWidth = 2;
    upper->SetSrc(upper->GetSrcCount(), old);
  }

  Compiler* compiler_;
  Vector<uint32_t> places_;  // in its block, by instruction
  Vector<SCInst*> open_;     // loads whose registers have room, in order
};

}  // namespace

void ShareRegisters(Compiler* compiler) {
  if (compiler->targetInfo->HasSubDwordFeature(16) && !compiler->IsSwitchOn(Switch::NoD16Hi))
    SCRegPacking(compiler).Run();
}

}  // namespace sc
