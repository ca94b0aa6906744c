#include "sc/expand/all_lanes.h"

namespace sc {

AllLanes::AllLanes(Expander& e)
    : running(e.list.Append(op::S_MOV_B64, MaskTemp(), e.RunningLanes())), e_(e), first_(e.list.size()) {
  e.list.Append(op::S_MOV_B64, Exec(), ~uint64_t(0));
}

void AllLanes::End() {
  end_ = e_.list.size();
  e_.list.Append(op::S_MOV_B64, Exec(), running);
}

// Backwards, so that the first read that we meet is the last one. Where a value is merged with others or changed in
// place, it already lies there.
void AllLanes::GiveRegisters() {
  for (uint32_t i = first_; i < end_; ++i)
    if (SCOperand* result = e_.list[i]->GetDst(); result && result->kind == kind::VectorTemp)
      result->kind = kind::FixedVector, result->reg = -1;
  auto isOwn = [](const SCOperand* operand) { return operand && operand->kind == kind::FixedVector; };
  auto registersOf = [](const SCOperand* value) { return ((uint64_t(1) << value->size / 4) - 1) << value->reg; };
  for (uint32_t i = e_.list.size(); i-- > first_;) {
    SCInst* inst = e_.list[i];
    int32_t place = -1;
    if (SCOperand* result = inst->GetDst(); isOwn(result)) {
      if (result->reg < 0) result->reg = Find(result->size / 4, -1);
      taken_ &= ~registersOf(result);
      place = result->reg;
    }
    auto read = [&](uint32_t source, int32_t wanted) {
      SCOperand* value = inst->GetSrc(source);
      if (!isOwn(value)) return;
      if (value->reg < 0) value->reg = Find(value->size / 4, wanted);
      taken_ |= registersOf(value);
    };
    const SCInstVectorAluDPP* moved = inst->As<SCInstVectorAluDPP>();
    if (moved && moved->keepOld) read(4, place), assert(inst->GetSrc(4)->reg == place);
    int32_t offset = 0;
    for (uint32_t source = 0; source < inst->GetSrcCount(); ++source) {
      read(source, place < 0 ? -1 : place + offset - inst->src(source).subloc / 4);
      if (inst->opcode == op::MERGE) offset += inst->src(source).size / 4;
    }
  }
  for (uint32_t i = first_; i < end_; ++i)   // the first ones are the program's own
    if (isOwn(e_.list[i]->GetDst())) e_.list[i]->GetDst()->reg += e_.compiler->cfg->waveRegisters;
}

// The wanted registers if they are free, else the first ones.
int32_t AllLanes::Find(uint32_t dwords, int32_t wanted) const {
  const uint64_t all = (uint64_t(1) << dwords) - 1;
  if (wanted >= 0 && !(taken_ >> wanted & all)) return wanted;
  int32_t reg = 0;
  while (taken_ >> reg & all) ++reg;
  return reg;
}

}  // namespace sc
