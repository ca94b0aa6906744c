// Lane masks in VCC.
//
// Compares, additions with carry and selects have a short encoding, in which the mask is VCC, and a long one that names
// any pair of scalar registers. A mask whose whole life lies between two writes of VCC can have it:
//
//     p1 = compare …              vcc = compare …
//     v2 = select …, p1     →     v2 = select …, vcc
//
// We look at stretches: blocks in a row without another way in or out. In each, one candidate at a time is followed
// from its definition to its last reader; a better one that begins meanwhile takes its place. Selects that read or
// write parts of registers have no long encoding: they get their mask in VCC by a copy, before all else. Carries that
// nobody reads go there, too, while it is free.
#include "sc/core/switch_list.h"
#include "sc/transform/passes.h"
#include "sc/core/inst_classes.h"

namespace sc {
namespace {

struct MaskData {
  uint32_t aluUses = 0;
  uint32_t shortForms = 0;        // instructions that could use the short encoding, the defining one among them
  uint32_t position = 0;          // of the definition, in its stretch
  uint32_t distance = 0;          // from there to the last reader
  uint32_t stretch = 0;
  SCInst* lastUser = nullptr;
  bool usedOutside = false;       // of its stretch
  bool forBranch = false;         // a branch reads it, which only VCC can serve
};

class VccAllocator {
 public:
  explicit VccAllocator(SCCFG* cfg)
      : cfg_(cfg), compiler_(cfg->compiler), order_(compiler_->passArena()), data_(compiler_->passArena(), 64),
        loads_(compiler_->passArena()) {}

  void Run() {
    cfg_->CountPostOrderBlocks(order_);
    ForEachBlock([this](SCBlock* block) { Collect(block); });
    if (!vccLeavesStretch_) ForEachBlock([this](SCBlock* block) { Choose(block); });
  }

 private:
  template <class F>
  void ForEachBlock(F visit) {
    const SCBlock* previous = nullptr;
    stretch_ = 0;
    for (uint32_t i = order_.size(); i-- > 0;) {
      SCBlock* block = order_[i];
      bool continues = previous && previous->succs.size() == 1 && previous->extraSuccs.empty() &&
                       block->preds.size() == 1 && block->extraPreds.empty() && previous->succs[0] == block;
      if (!continues) {
        ++stretch_;
        position_ = 0;
        candidate_ = {};
        loads_.Clear();
      }
      visit(block);
      previous = block;
    }
  }

  MaskData* DataOf(const SCOperand* operand) const {
    return operand && (operand->kind == kind::Vcc || operand->kind == kind::MaskTemp) ? data_.Lookup(operand) : nullptr;
  }

  // ---- What is known of each mask

  void Collect(SCBlock* block) {
    for (SCInst* inst : block->insts)
      if (inst->opcode == op::V_CNDMASK_B32 && NeedsVcc(inst)) CopyToVcc(inst);
    for (SCInst* inst : block->insts) {
      for (const SCSource& source : inst->srcs())
        if (MaskData* data = DataOf(source.opnd)) AddUse(inst, data, source.opnd);
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (SCOperand* dst = inst->GetDst(i)) AddDefinition(inst, dst);
      ++position_;
    }
  }

  static bool NeedsVcc(const SCInst* select) {
    return select->GetSrc(2) && select->GetSrc(2)->kind != kind::Vcc &&
           (select->SrcNeedsExtension(0) || select->SrcNeedsExtension(1) || select->dstWidth != 4 ||
            select->AsVectorAlu()->resultExtend);
  }

  void CopyToVcc(SCInst* select) {
    SCInst* copy = SCInst::Create(compiler_, op::S_MOV_B64);
    copy->SetDstRegSized(0, kind::Vcc, 0, RegisterKindSize(kind::MaskTemp));
    copy->CopySrcFrom(0, 2, select);
    select->SetSrc(2, copy->GetDst());
    select->block->InsertBefore(select, copy);
  }

  // Whether the short encoding would do, were the mask in VCC.
  static bool FitsShortForm(const SCInst* inst) {
    return !inst->NeedsVop3() && inst->GetSrc(1) && inst->GetSrc(1)->IsVectorRegister();
  }

  void AddUse(SCInst* inst, MaskData* data, const SCOperand* mask) {
    if (inst->IsPhi()) {   // reads it at the end of another block
      data->usedOutside = true;
      vccLeavesStretch_ |= mask->kind == kind::Vcc;
      return;
    }
    if (inst->IsVectorAlu()) {
      ++data->aluUses;
      const bool readsCarry = inst->opcode == op::V_ADDC_CO_U32 || inst->opcode == op::V_CNDMASK_B32 ||
                              inst->opcode == op::V_SUBBREV_CO_U32 || inst->opcode == op::V_SUBB_CO_U32;
      data->shortForms += readsCarry && FitsShortForm(inst);
    } else if (inst->IsVccBranch()) {
      data->forBranch = true;
      if (mask->kind == kind::Vcc && mask->def && mask->def->opcode == op::S_MOV_B64)
        if (MaskData* copied = DataOf(mask->def->GetSrc(0))) copied->forBranch = true;
    }
    data->distance = position_ - data->position;
    data->lastUser = inst;
    if (data->stretch != stretch_) {
      data->usedOutside = true;
      vccLeavesStretch_ |= mask->kind == kind::Vcc;
    }
  }

  void AddDefinition(SCInst* inst, SCOperand* dst) {
    if (dst->kind != kind::Vcc && dst->kind != kind::MaskTemp) return;
    MaskData* data = new (compiler_->passArena()) MaskData();
    data->position = position_;
    data->stretch = stretch_;
    data_.SetPair(dst, data);
    if (dst->kind == kind::MaskTemp && inst->IsVectorAlu()) {
      const bool writesCarry = inst->IsCompare() || inst->opcode == op::V_ADDC_CO_U32 ||
                               inst->opcode == op::V_ADD_CO_U32 || inst->opcode == op::V_SUBBREV_CO_U32 ||
                               inst->opcode == op::V_SUBREV_CO_U32 || inst->opcode == op::V_SUBB_CO_U32 ||
                               inst->opcode == op::V_SUB_CO_U32;
      data->shortForms += writesCarry && FitsShortForm(inst);
    }
  }

  // ---- Who gets VCC

  struct Candidate {
    SCOperand* mask = nullptr;
    uint32_t dst = 0;               // of its definition
    uint32_t score = 0;
  };

  static uint32_t Score(const MaskData* data) { return data->aluUses + data->shortForms; }

  void Choose(SCBlock* block) {
    for (SCInst* inst : block->insts) {
      for (const SCSource& source : inst->srcs())
        if (source.opnd && loads_.IndexOf(source.opnd) >= 0) loads_.Clear();   // it has waited for them
      const bool copiesCandidate =
          candidate_.mask && inst->opcode == op::S_MOV_B64 && inst->GetSrc(0) == candidate_.mask;
      if (candidate_.mask && DataOf(candidate_.mask)->lastUser == inst) Commit();
      if (inst->opcode == op::CALL) {
        candidate_ = {};
        continue;
      }
      if (inst->WritesVcc()) {
        if (!copiesCandidate || !candidate_.mask) TakeWritten(inst);
        continue;
      }
      if (inst->opcode == op::MERGE || inst->IsPhi() || IsTaken()) continue;
      if (inst->IsLoad() && inst->IsScalar() && inst->IsMemory() && compiler_->IsSwitchOn(Switch::VcczWorkaround)) {
        loads_.PushBack(inst->GetDst());
        candidate_ = {};
        continue;
      }
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
        if (!candidate_.mask && IsUnreadCarry(inst, i))
          inst->SetDstRegSized(i, kind::Vcc, 0, RegisterKindSize(kind::MaskTemp));
        else
          Consider(inst->GetDst(i), i);
      }
    }
  }

  // It needs no registers of its own.
  bool IsUnreadCarry(const SCInst* inst, uint32_t dst) const {
    if (int32_t(dst) != inst->GetCarryDstIndex()) return false;
    const MaskData* data = DataOf(inst->GetDst(dst));
    return data && !data->lastUser && !data->usedOutside;
  }

  // Something that must be in VCC is there, and still to be read.
  bool IsTaken() const { return candidate_.mask && candidate_.mask->kind == kind::Vcc; }

  void TakeWritten(SCInst* inst) {
    candidate_ = {};
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      SCOperand* dst = inst->GetDst(i);
      if (dst && dst->kind == kind::Vcc && DataOf(dst) && DataOf(dst)->lastUser) candidate_ = {dst, i, 0};
    }
  }

  void Consider(SCOperand* mask, uint32_t dst) {
    const MaskData* data = DataOf(mask);
    if (!data || !data->lastUser || data->usedOutside || (data->forBranch && !loads_.empty())) return;
    if (candidate_.mask) {
      const MaskData* best = DataOf(candidate_.mask);
      const bool forNext = !data->aluUses && data->shortForms && !data->distance;
      const uint32_t score = Score(data);
      if (!forNext && (score < candidate_.score || (score == candidate_.score && data->distance > best->distance)))
        return;
    }
    candidate_ = {mask, dst, Score(data)};
  }

  void Commit() {
    if (!IsTaken())
      candidate_.mask->def->SetDstRegSized(candidate_.dst, kind::Vcc, 0, RegisterKindSize(kind::MaskTemp));
    candidate_ = {};
  }

  SCCFG* cfg_;
  Compiler* compiler_;
  Vector<SCBlock*> order_;        // post order
  HashMap<const SCOperand*, MaskData*, IdTraits> data_;
  uint32_t stretch_ = 0;          // from 1
  uint32_t position_ = 0;         // in the stretch
  Candidate candidate_;
  Vector<SCOperand*> loads_;      // scalar loads that may be under way; a branch on VCC must not overtake them
  bool vccLeavesStretch_ = false;   // then nobody else may have it
};

}  // namespace

void AllocateVcc(Compiler* compiler) { VccAllocator(compiler->cfg).Run(); }

}  // namespace sc
