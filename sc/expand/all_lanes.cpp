#include "sc/expand/all_lanes.h"

namespace sc {

AllLanes::AllLanes(Expander& e)
    : running(e.list.Append(op::S_MOV_B64, MaskTemp(), e.RunningLanes())),
      e_(e),
      first_(e.list.size()),
      dwords_(e.compiler->passArena()) {
  e.list.Append(op::S_MOV_B64, Exec(), ~uint64_t(0));
}

void AllLanes::End() {
  end_ = e_.list.size();
  e_.list.Append(op::S_MOV_B64, Exec(), running);
}

namespace {

// Until registers are given, a value's `reg` is the complement of its first dword's place in the list.
bool IsOwn(const SCOperand* operand) { return operand && operand->kind == kind::FixedVector && operand->reg < 0; }
uint32_t FirstOf(const SCOperand* value) { return ~value->reg; }

}  // namespace

uint32_t AllLanes::PlaceOf(uint32_t dword) const {
  while (dwords_[dword].in != dword) dword = dwords_[dword].in;
  return dword;
}

// A merge takes the places of its parts, if these have no other neighbours: then it costs nothing.
bool AllLanes::LiesInParts(const SCInst* merge, uint32_t* low, uint32_t* high) const {
  if (merge->opcode != op::MERGE || merge->GetSrcCount() != 2) return false;
  for (const SCSource& part : merge->srcs())
    if (!IsOwn(part.opnd) || part.size != 4) return false;
  *low = PlaceOf(FirstOf(merge->GetSrc(0)) + merge->src(0).subloc / 4);
  *high = PlaceOf(FirstOf(merge->GetSrc(1)) + merge->src(1).subloc / 4);
  const Dword &l = dwords_[*low], &h = dwords_[*high];
  return l.behind == *high || (*low != *high && !l.isPaired() && !h.isPaired());
}

void AllLanes::FindDwords() {
  for (uint32_t i = first_; i < e_.list.size(); ++i) {
    SCInst* inst = e_.list[i];
    for (const SCSource& source : inst->srcs())
      for (uint32_t d = source.subloc / 4; IsOwn(source.opnd) && 4 * d < uint32_t(source.subloc + source.size); ++d)
        dwords_[PlaceOf(FirstOf(source.opnd) + d)].lastRead = i;
    SCOperand* const result = inst->GetDst();
    if (i >= end_ || !result || result->kind != kind::VectorTemp) continue;
    const uint32_t own = dwords_.size(), count = result->size > 4 ? 2 : 1;
    assert(result->size <= 8);
    for (uint32_t d = 0; d < count; ++d) dwords_.PushBack({own + d, i, i});
    uint32_t low = own, high = own + 1;
    if (LiesInParts(inst, &low, &high)) dwords_[own].in = low, dwords_[own + 1].in = high;
    if (count == 2) dwords_[low].behind = high, dwords_[high].before = low;
    const SCInstVectorAluDPP* moved = inst->As<SCInstVectorAluDPP>();
    if (moved && moved->keepOld && IsOwn(inst->GetSrc(4))) dwords_[own].in = PlaceOf(FirstOf(inst->GetSrc(4)));
    result->kind = kind::FixedVector;
    result->reg = ~own;
  }
}

// In the order in which they are written. One can take the register of another where that is read for the last time.
void AllLanes::GiveRegisters() {
  FindDwords();
  Vector<uint32_t> free(e_.compiler->passArena());    // from which instruction on each register is
  const auto isFree = [&free](uint32_t reg, const Dword& dword) {
    while (reg >= free.size()) free.PushBack(0);
    return free[reg] <= dword.written;
  };
  const auto take = [&free](uint32_t reg, Dword* dword) { dword->reg = reg, free[reg] = dword->lastRead; };
  for (uint32_t i = 0; i < dwords_.size(); ++i) {
    Dword& dword = dwords_[i];
    if (dword.in != i || dword.reg >= 0) continue;
    uint32_t reg = 0;
    if (!dword.isPaired()) {
      while (!isFree(reg, dword)) ++reg;
      take(reg, &dword);
      continue;
    }
    Dword &low = dwords_[dword.before == kNone ? i : dword.before], &high = dwords_[low.behind];
    while (!isFree(reg, low) || !isFree(reg + 1, high)) reg += 2;
    take(reg, &low), take(reg + 1, &high);
  }
  for (uint32_t i = first_; i < end_; ++i)   // the first ones are the program's own
    if (SCOperand* result = e_.list[i]->GetDst(); IsOwn(result))
      result->reg = dwords_[PlaceOf(FirstOf(result))].reg + e_.compiler->cfg->waveRegisters;
}

}  // namespace sc
