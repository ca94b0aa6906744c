// The program in short form.
//
// Instructions lie scattered in memory, and whoever walks through a large program waits for them. Allocation asks the
// same of them again and again, so one walk writes it down for both classes, block by block, in the order in which
// definitions come before uses:
//
//     v7 = V_MAD_U32_U24 s3, v5, 1000      →      vector: {v7, v5}, scalar: {s3}
//
// In the same walk, values get their virtual registers.
#include <initializer_list>

#include "sc/core/switch_list.h"
#include "sc/regalloc/allocator.h"
#include "sc/regalloc/constraints.h"

namespace sc {

using namespace op;

namespace {

// Results of the class are written before all sources are read.
bool WritesEarly(const SCInst* inst, bool vectors) {
  switch (inst->opcode) {
    case DIV_STEP:
    case S_ADD_U64:
    case S_SUB_U64:
    case V_QSAD_PK_U16_U8:
    case V_MQSAD_PK_U16_U8:
    case V_MQSAD_U32_U8:
    case INDEXED_READ_DIVERGENT:
    case INDEXED_READ_UNIFORM:
    case INDEXED_WRITE_DIVERGENT:
    case INDEXED_WRITE_UNIFORM:
    case LANE_ID:
    case ACTIVE_LANE_INDEX: return true;
    // The chips that interpolate halves in another way.
    case V_INTERP_P1_F32: return inst->compiler()->description()->stageFlags & SCStageFlagHalvesFromCorner;
    default: return !vectors && inst->IsVectorAlu() && inst->GetNumDsts() > 1;  // its lane mask
  }
}

// A sum of 64 bits writes its lower half when the upper ones are still to be read. In the place of a source, that is
// all right, and pairs that begin at even registers lie in the same place or don't touch.
bool IsPairOfSum(const SCInst* inst, const SCSource& source) {
  return (inst->opcode == S_ADD_U64 || inst->opcode == S_SUB_U64) && source.size == 8 && source.subloc % 8 == 0 &&
         source.opnd->size % 8 == 0 && source.opnd->def && source.opnd->def->GetSrcCount();
}

bool IsCopy(const SCInst* inst) {
  return inst->opcode == MERGE || inst->opcode == V_MOV_B32 || inst->opcode == S_MOV_B32 || inst->opcode == S_MOV_B64;
}

}  // namespace

void SCRegisterAllocator::CountOperands(const SCInst* inst) {
  uint32_t operands[2] = {};
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (Class* c = ClassOf(inst->GetDst(i))) c->expected.values += Dwords(inst->GetDst(i)), ++operands[c->vector];
  for (const SCSource& source : inst->srcs())
    if (const Class* c = ClassOf(source.opnd)) ++operands[c->vector];
  for (Class* c : {&scalar_, &vector_}) {
    c->expected.instructions += operands[c->vector] > 0;
    c->expected.operands += operands[c->vector];
  }
}

void SCRegisterAllocator::ReadCode() {
  constexpr uint32_t kInputs = 128;  // that have become values since they were counted: dwords, at most
  for (Class* c : {&scalar_, &vector_}) {
    c->values.Clear();
    c->values.Reserve(c->expected.values + kInputs);
    c->instructions.Clear();
    c->instructions.Reserve(c->expected.instructions + kInputs);
    c->operands.Clear();
    c->operands.Reserve(c->expected.operands + 2 * kInputs);
    c->blocks.Resize(cfg_->blockCount);
  }
  order_.Clear();
  function_->copies.Clear();
  function_->joins.Clear();
  phis_.Clear();
  for (uint32_t i = function_->order.size(); i-- > 0;) {
    SCBlock* block = function_->order[i];
    order_.PushBack(block->id);
    ReadBlock(block);
  }
  if (order_.size() < function_->blocks.size())  // some never run
    for (SCBlock* block : function_->blocks)
      if (PlaceOf(block) >= order_.size()) ReadBlock(block);
  for (const Phi& phi : phis_) ReadSources(phi);
  for (const Input& input : inputs_)
    for (uint32_t d = 0; inMain_ && ClassOf(input.value) && d < Dwords(input.value); ++d) {
      VirtualRegister& v = ClassOf(input.value)->values[input.value->reg + d];
      v.assigned = input.reg + d;
      v.isInput = true;
    }
  codeIsRead_ = true;
}

void SCRegisterAllocator::ReadBlock(SCBlock* block) {
  for (Class* c : {&scalar_, &vector_}) {
    Block& own = c->blocks[block->id];
    own.phis = own.code = c->instructions.size();
    own.firstMade = c->values.size();
  }
  if (const SCInst* first = block->GetFirstInst(); first && first->IsPhi()) function_->joins.PushBack(block);
  for (SCInst* inst : block->insts) inst->IsPhi() ? ReadPhi(inst) : ReadInstruction(inst);
  for (Class* c : {&scalar_, &vector_}) {
    c->blocks[block->id].end = c->instructions.size();
    c->blocks[block->id].endMade = c->values.size();
  }
}

void SCRegisterAllocator::AddResult(Class& c, SCOperand* value) {
  value->reg = c.values.size();
  c.operands.PushBack({uint32_t(value->reg), uint16_t(Dwords(value)), Operand::Apart});
  for (uint32_t d = 0; d < Dwords(value); ++d) c.values.PushBack({value, uint16_t(Dwords(value))});
}

// A copy that reads all of a value. Of several, the first one says where the value should be.
void SCRegisterAllocator::NotePart(Class& c, const SCSource& source, const SCOperand* whole, uint32_t offset) {
  if (ClassOf(whole) != &c || source.subloc || Dwords(source) != Dwords(source.opnd)) return;
  VirtualRegister& value = c.values[source.opnd->reg];
  if (uint32_t(whole->reg) < value.partOf) value.partOf = whole->reg, value.offset = offset;
}

void SCRegisterAllocator::ReadInstruction(SCInst* inst) {
  const uint32_t first[2] = {scalar_.operands.size(), vector_.operands.size()};
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (Class* c = ClassOf(inst->GetDst(i))) AddResult(*c, inst->GetDst(i));
  const uint32_t sources[2] = {scalar_.operands.size(), vector_.operands.size()};
  const bool isCopy = IsCopy(inst), isMerge = inst->opcode == MERGE;
  const bool returnsValues = inst->opcode == RETURN && inst->GetSrcCount() > 1;
  if (isMerge || inst->opcode == CALL || returnsValues) function_->copies.PushBack(inst);
  const bool writesEarly[2] = {WritesEarly(inst, false), WritesEarly(inst, true)};
  const int32_t shared = GetSharedSrcIndex(inst), preferred = GetPreferredSrcIndex(inst);
  // A sample may be repeated even where other accesses aren't, and then reads its address again.
  const bool repeats = inst->IsImage() && inst->IsLaneSpecial() && compiler_->IsSwitchOn(Switch::Xnack);
  int32_t i = 0, offset = 0;
  for (const SCSource& source : inst->srcs()) {
    if (Class* c = ClassOf(source.opnd)) {
      const int32_t place = i == shared              ? Operand::Same
                            : IsPairOfSum(inst, source) ? 0
                            : writesEarly[c->vector] || (repeats && c->vector) ? Operand::Held
                            : isCopy                 ? offset
                            : i == preferred         ? 0
                                                     : Operand::Apart;
      c->operands.PushBack({source.opnd->reg + source.subloc / 4u, uint16_t(Dwords(source)), int16_t(place)});
      if (isMerge && IsRead(*c, source.opnd)) NotePart(*c, source, inst->GetDst(), offset);
    }
    if (isMerge) offset += Dwords(source);
    ++i;
  }
  for (Class* c : {&scalar_, &vector_}) {
    const uint32_t begin = first[c->vector], end = c->operands.size();
    if (begin == end && !c->followsClauses) continue;
    c->instructions.PushBack({inst, begin, uint16_t(end - sources[c->vector]), uint16_t(sources[c->vector] - begin)});
  }
}

void SCRegisterAllocator::ReadPhi(SCInst* phi) {
  bool isIn[2] = {};
  if (const Class* c = ClassOf(phi->GetDst())) isIn[c->vector] = true;
  for (const SCSource& source : phi->srcs())
    if (const Class* c = ClassOf(source.opnd)) isIn[c->vector] = true;
  for (Class* c : {&scalar_, &vector_}) {
    if (!isIn[c->vector]) continue;
    const uint32_t first = c->operands.size();
    if (ClassOf(phi->GetDst()) == c) AddResult(*c, phi->GetDst());
    const uint32_t sources = c->operands.size();
    c->operands.Resize(sources + phi->GetSrcCount());
    if (!ReadSources({phi, c, sources})) phis_.PushBack({phi, c, sources});
    c->instructions.PushBack({phi, first, uint16_t(phi->GetSrcCount()), uint16_t(sources - first)});
    c->blocks[phi->block->id].code = c->instructions.size();
  }
}

// Whether all are known: in loops, some are defined further down.
bool SCRegisterAllocator::ReadSources(const Phi& phi) {
  bool isComplete = true;
  uint32_t i = phi.sources;
  for (const SCSource& source : phi.inst->srcs()) {
    Operand& read = phi.c->operands[i++];
    if (ClassOf(source.opnd) != phi.c) continue;
    if (IsRead(*phi.c, source.opnd)) {
      read = {source.opnd->reg + source.subloc / 4u, uint16_t(Dwords(source)), 0};
      NotePart(*phi.c, source, phi.inst->GetDst(), 0);
    } else {
      isComplete = false;
    }
  }
  return isComplete;
}

}  // namespace sc
