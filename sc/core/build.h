// New instructions in one line: what an instruction writes, then what it reads.
//
//     SCInst* sum = Build(c, op::V_ADD_U32, VectorTemp(), a, 5);              a new register := a + 5
//     InstList list(c->passArena());
//     SCInst* less = list.Append(op::V_CMP_U32, MaskTemp(), sum, SrcOf(old, 1), CondLess);
//     list.Append(op::V_CNDMASK_B32, To(old), 0, sum, less);
//     list.InsertAllBefore(old);
//
// A destination is a new register (VectorTemp, ScalarTemp, MaskTemp, Register), Exec(), or that of another instruction
// (To), whose readers then read the new one. Several stand one behind the other. A source is an instruction (its first
// destination), an operand or some bytes of one (Part), a source of another instruction with its modifiers (SrcOf), or
// a number: one of 64 bits when it is a uint64_t. Sources come in order. Last stand fields: the condition of
// a compare, or Set(&SCInstVectorAlu::clamp, 1).
//
// Nothing is placed in a block here; a list does that for all of its instructions at once.
#pragma once

#include "sc/core/cfg.h"
#include "sc/core/inst_classes.h"
#include "sc/core/inst_list.h"

namespace sc {

// ---- Destinations

struct Register {
  uint32_t kind;
  int32_t size = -1;     // bytes; -1: what a register of the kind has
  int32_t number = -1;   // -1: a new one
};
inline Register VectorTemp(uint32_t dwords = 1) { return {kind::VectorTemp, int32_t(4 * dwords)}; }
inline Register ScalarTemp(uint32_t dwords = 1) { return {kind::ScalarTemp, int32_t(4 * dwords)}; }
inline Register MaskTemp() { return {kind::MaskTemp}; }
inline Register Exec() { return {kind::Exec, -1, 0}; }

struct To {
  SCOperand* operand;
  explicit To(SCOperand* o) : operand(o) {}
  explicit To(const SCInst* inst) : operand(inst->GetDst()) {}
};

// ---- Sources

struct SrcOf {
  const SCInst* inst;
  uint32_t i;
  SrcOf(const SCInst* from, uint32_t index) : inst(from), i(index) {}
};
struct Part {            // bytes of an operand; an immediate is narrowed to them
  SCOperand* operand;
  uint32_t subloc, size;
  Part(SCOperand* o, uint32_t first, uint32_t bytes) : operand(o), subloc(first), size(bytes) {}
  Part(const SCInst* inst, uint32_t first, uint32_t bytes) : Part(inst->GetDst(), first, bytes) {}
  explicit Part(const SCSource& source) : Part(source.opnd, source.subloc, source.size) {}
};
struct Negated {
  const SCInst* inst;
  bool on = true;
};
struct Lanes {           // a constant lane mask
  bool all;
};

// ---- Fields

template <class Class, class Field, class Value>
struct FieldValue {
  Field Class::*field;
  Value value;
};
template <class Class, class Field, class Value>
FieldValue<Class, Field, Value> Set(Field Class::*field, Value value) { return {field, value}; }

struct FlagsFrom {       // the passes' own, too, but for the highest five bits
  const SCInst* inst;
};

// ---- How each becomes part of an instruction

namespace build {

inline void Add(SCInst* inst, const Register& r) {
  inst->SetDstRegSized(inst->GetNumDsts(), r.kind, r.number < 0 ? inst->compiler()->NewRegister(r.kind) : r.number,
                       r.size < 0 ? RegisterKindSize(r.kind) : r.size);
}
inline void Add(SCInst* inst, const To& to) { inst->SetDst(inst->GetNumDsts(), to.operand); }

inline void Add(SCInst* inst, const SCInst* source) { inst->SetSrc(inst->GetSrcCount(), source->GetDst()); }
inline void Add(SCInst* inst, SCOperand* source) { inst->SetSrc(inst->GetSrcCount(), source); }
inline void Add(SCInst* inst, int32_t value) { inst->SetSrcImm(inst->GetSrcCount(), value); }
inline void Add(SCInst* inst, uint32_t value) { inst->SetSrcImm(inst->GetSrcCount(), value); }
inline void Add(SCInst* inst, uint64_t value) { inst->SetSrcImm64(inst->GetSrcCount(), value); }
inline void Add(SCInst* inst, const SrcOf& s) { inst->CopySrcFrom(inst->GetSrcCount(), s.i, s.inst); }
inline void Add(SCInst* inst, const Part& p) {
  inst->SetSrcFull(inst->GetSrcCount(), p.operand, p.subloc, p.size);
}
inline void Add(SCInst* inst, const Negated& s) {
  Add(inst, s.inst);
  inst->SetSrcNeg(inst->GetSrcCount() - 1, s.on);
}
inline void Add(SCInst* inst, Lanes lanes) { inst->SetSrcAllOnesOrZero(inst->GetSrcCount(), lanes.all); }
inline void Add(SCInst* inst, SCBlock* target) { inst->SetSrcBlock(inst->GetSrcCount(), target); }

template <class Class, class Field, class Value>
void Add(SCInst* inst, const FieldValue<Class, Field, Value>& f) {
  assert(inst->Is<Class>());
  static_cast<Class*>(inst)->*f.field = f.value;
}
inline void Add(SCInst* inst, SCCondition condition) {
  if (SCInstVectorOpc* vector = inst->As<SCInstVectorOpc>()) vector->condition = condition;
  else if (SCInstScalarOpc* scalar = inst->As<SCInstScalarOpc>()) scalar->condition = condition;
  else inst->AsInternalCF()->condition = condition;
}
inline void Add(SCInst* inst, const FlagsFrom& from) {
  constexpr uint32_t kCopied = (1u << 27) - 1;
  inst->flags = (inst->flags & ~kCopied) | (from.inst->flags & kCopied);
}

}  // namespace build

template <class... Parts>
SCInst* Build(Compiler* compiler, uint32_t opcode, const Parts&... parts) {
  SCInst* inst = SCInst::Create(compiler, opcode);
  (build::Add(inst, parts), ...);
  return inst;
}

template <class... Parts>
SCInst* InstList::Append(uint32_t opcode, const Parts&... parts) {
  PushBack(Build(arena()->owner(), opcode, parts...));
  return back();
}

}  // namespace sc
