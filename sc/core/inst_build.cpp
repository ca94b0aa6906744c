// Small pieces of code that several passes put around an instruction.
#include "sc/core/cfg.h"
#include "sc/core/switch_list.h"

namespace sc {

void SCInst::PatchSourceDword(uint32_t k, uint32_t d, uint32_t shift, uint32_t mask, uint32_t value,
                              SCOperand* field) {
  Compiler* c = compiler();
  auto place = [this, c](uint32_t newOpcode, uint32_t size) {
    SCInst* inst = Create(c, newOpcode);
    inst->SetDstRegSized(0, kind::ScalarTemp, c->NewRegister(kind::ScalarTemp), size);
    block->InsertBefore(this, inst);
    return inst;
  };
  const SCSource whole = srcs_[k];
  const uint32_t dwords = whole.Dwords();
  SCSource dword = {whole.opnd, 4, uint16_t(whole.subloc + 4 * d)};
  auto change = [&](uint32_t newOpcode, SCOperand* by, uint32_t constant) {
    SCInst* inst = place(newOpcode, 4);
    inst->SetSrcSubloc(0, dword.opnd, dword.subloc, 4, 0);
    if (by) inst->SetSrc(1, by); else inst->SetSrcImm(1, constant);
    dword = {inst->GetDst(), 4, 0};
  };
  if (field || value << shift != mask) change(op::S_ANDN2_B32, nullptr, mask);   // else all of them get set
  if (field || value) change(op::S_OR_B32, field, value << shift);

  SCInst* merge = place(op::MERGE, whole.size);
  uint32_t i = 0;
  if (d > 0) merge->SetSrcSubloc(i++, whole.opnd, whole.subloc, 4 * d, 0);
  merge->SetSrcSubloc(i++, dword.opnd, dword.subloc, 4, 0);
  if (d + 1 < dwords) merge->SetSrcSubloc(i, whole.opnd, whole.subloc + 4 * d + 4, 4 * (dwords - d - 1), 0);
  SetSrc(k, merge->GetDst());
}

void SCInst::SplitThreeDwordScalarLoad() {
  Compiler* c = compiler();
  if (!c->IsSwitchOn(Switch::SplitScalarLoads)) {
    GetDst()->size = 16;
    return;
  }
  SCInst* merge = Create(c, op::MERGE);
  merge->SetDst(0, GetDst());
  SCInst* low = CloneWithNewRegisters(arena);
  low->SetDstRegSized(0, kind::ScalarTemp, c->NewRegister(kind::ScalarTemp), 8);
  SetDstRegSized(0, kind::ScalarTemp, c->NewRegister(kind::ScalarTemp), 4);
  merge->SetSrc(0, low->GetDst());
  merge->SetSrc(1, GetDst());
  block->InsertBefore(this, low);
  block->InsertAfter(this, merge);

  if (GetSrc(1)->IsImm()) {
    SetSrcImm(1, GetSrc(1)->immLow + 8);
    return;
  }
  SCInst* add = Create(c, op::S_ADD_U32);
  add->SetDstReg(0, kind::ScalarTemp, c->NewRegister(kind::ScalarTemp));
  add->CopySrcFrom(0, 1, this);
  add->SetSrcImm(1, 8);
  SetSrc(1, add->GetDst());
  block->InsertBefore(this, add);
}

}  // namespace sc
