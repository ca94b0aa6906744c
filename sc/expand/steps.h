// The steps of one expansion, in a shorthand: each makes an instruction whose result is a new register.
//
//     struct Steps32 : Steps {
//       SCInst* sum = Do(V_ADD_F32, a, 1.5f);
//       SCInst* large = Compare(V_CMP_F32, sum, CondGreater, 2.0f);
//       Finish(Select(large, sum, a));
//
// All sources but lane masks are read as registers of the size that their opcode wants.
#pragma once

#include <string.h>

#include "sc/expand/expander.h"
#include "sc/target/target_info.h"

namespace sc {

constexpr FieldValue<SCInstVectorAlu, uint8_t, int> KeepDenorms() {
  return {&SCInstVectorAlu::denormMode, DenormKeepAll};
}

class Steps {
 public:
  Steps(Expander& expander, SCInst* inst) : e(expander), inst_(inst) {}

 protected:
  template <class... Parts>
  SCInst* Do(uint32_t opcode, const Parts&... parts) {
    const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
    return e.list.Append(opcode, VectorTemp(row.dstSize == 8 ? 2 : 1), Plain(parts)...);
  }
  template <class A, class B, class... Fields>
  SCInst* Compare(uint32_t opcode, const A& a, SCCondition condition, const B& b, const Fields&... fields) {
    return e.list.Append(opcode, MaskTemp(), Plain(a), Plain(b), condition, fields...);
  }
  template <class A, class B>
  SCInst* Select(const SCInst* mask, const A& yes, const B& no) {
    return e.list.Append(op::V_CNDMASK_B32, VectorTemp(), Plain(no), Plain(yes), mask);
  }
  SCInst* Join(const SCInst* low, const SCInst* high) { return e.list.Append(op::MERGE, VectorTemp(2), low, high); }

  // A dword of the first source, or of a result.
  Part SourceHalf(uint32_t half) const {
    const SCSource& source = inst_->src(0);
    return Part(source.opnd, source.subloc + 4 * half, 4);
  }
  static Part Half(const SCInst* inst, uint32_t half) { return Part(inst, 4 * half, 4); }

  SrcOf Source(uint32_t i) const { return SrcOf(inst_, i); }
  // The lower bytes of an integer source, as 32 bits: whatever stands above them isn't part of the number.
  SCInst* Extended(uint32_t i, uint32_t bytes, bool isSigned) {
    SCInst* number = Do(op::V_MOV_B32, Source(i));
    number->SetSrcNeg(0, false), number->SetSrcAbs(0, false);
    const uint32_t unused = 32 - 8 * bytes;
    if (number->GetSrc(0)->IsImm()) {
      const uint32_t value = number->GetSrc(0)->immLow << unused;
      number->SetSrcImm(0, isSigned ? uint32_t(int32_t(value) >> unused) : value >> unused);
    } else if (number->src(0).size < bytes) {                // it has been extended itself
      if (number->GetSrcExtend(0) == 2 && !isSigned) return Do(op::V_MOV_B32, Part(number, 0, bytes));
    } else {
      if (number->src(0).size > bytes) number->SetSrcSize(0, bytes);
      number->SetSrcExtend(0, isSigned ? 2 : 0);
    }
    return number;
  }
  bool Native(uint32_t opcode) const { return e.target->HasHardwareOpcode(opcode, false); }

  // The last step's result takes the place of the instruction's.
  void Finish(SCInst* last) {
    last->SetDst(0, inst_->GetDst());
    e.Replace(inst_);
  }

  Expander& e;
  SCInst* const inst_;

 private:
  template <class T>
  static const T& Plain(const T& part) { return part; }
  static uint32_t Plain(float value) {
    uint32_t bits;
    memcpy(&bits, &value, 4);
    return bits;
  }
};

}  // namespace sc
