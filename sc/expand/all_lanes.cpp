#include "sc/expand/all_lanes.h"

namespace sc {

AllLanes::AllLanes(Expander& e)
    : running(e.list.Append(op::S_MOV_B64, MaskTemp(), e.RunningLanes())),
      e_(e),
      first_(e.list.size()),
      places_(e.compiler->passArena(), 16),
      starts_(e.compiler->passArena()) {
  e.list.Append(op::S_MOV_B64, Exec(), ~uint64_t(0));
}

void AllLanes::End() {
  end_ = e_.list.size();
  e_.list.Append(op::S_MOV_B64, Exec(), running);
}

namespace {

bool IsOwn(const SCOperand* operand) { return operand && operand->kind == kind::FixedVector; }
uint32_t Dwords(const SCOperand* value) { return value->size / 4; }

}  // namespace

void AllLanes::FindWholes() {
  starts_.Resize(end_ - first_);
  for (uint32_t i = first_; i < end_; ++i) {
    starts_[i - first_] = -1;
    const SCInst* merge = e_.list[i];
    if (merge->opcode != op::MERGE || !IsOwn(merge->GetDst())) continue;
    const uint32_t whole = i - first_ + 1;
    places_.SetPair(merge->GetDst(), {whole, 0});
    uint32_t offset = 0;
    for (const SCSource& source : merge->srcs()) {
      if (IsOwn(source.opnd) && source.opnd->size == source.size && !places_.Lookup(source.opnd).whole)
        places_.SetPair(source.opnd, {whole, offset});
      offset += source.size / 4;
    }
  }
}

// Where the parts lie that a whole is made of, it can lie, too.
bool AllLanes::IsFree(const SCOperand* value, int32_t reg) const {
  if (reg < 0 || reg + Dwords(value) > kMost) return false;
  const auto isInWhole = [this](const Place& place, int32_t at) {
    return place.whole && starts_[place.whole - 1] >= 0 && starts_[place.whole - 1] + int32_t(place.offset) == at;
  };
  const Place own = places_.Lookup(value);
  for (uint32_t d = 0; d < Dwords(value); ++d) {
    const SCOperand* owner = owners_[reg + d];
    if (!owner) continue;
    const Place other = places_.Lookup(owner);
    if (other.whole != own.whole || !isInWhole(own, reg) || !isInWhole(other, owner->reg)) return false;
  }
  return true;
}

// The place among its neighbours, the wanted one, or the first where they have room, too.
int32_t AllLanes::Find(const SCOperand* value, int32_t wanted) {
  const Place place = places_.Lookup(value);
  int32_t* start = place.whole ? &starts_[place.whole - 1] : nullptr;
  if (start && *start >= 0 && IsFree(value, *start + place.offset)) return *start + place.offset;
  int32_t reg = wanted;
  if (!IsFree(value, reg) || (start && reg < int32_t(place.offset))) {
    const uint32_t together = start ? Dwords(e_.list[first_ + place.whole - 1]->GetDst()) : Dwords(value);
    const auto hasRoom = [&](uint32_t first) {
      for (uint32_t d = 0; d < together; ++d)
        if (first + d >= kMost || owners_[first + d]) return false;
      return true;
    };
    uint32_t first = 0;
    while (!hasRoom(first)) ++first;
    reg = first + place.offset;
  }
  if (start) *start = reg - place.offset;
  return reg;
}

void AllLanes::Take(const SCOperand* value, const SCOperand* owner) {
  for (uint32_t d = 0; d < Dwords(value); ++d) owners_[value->reg + d] = owner;
}

// Backwards, so that the first read that we meet is the last one. Where a value is merged with others or changed in
// place, it already lies there.
void AllLanes::GiveRegisters() {
  for (uint32_t i = first_; i < end_; ++i)
    if (SCOperand* result = e_.list[i]->GetDst(); result && result->kind == kind::VectorTemp)
      result->kind = kind::FixedVector, result->reg = -1;
  FindWholes();
  for (uint32_t i = e_.list.size(); i-- > first_;) {
    SCInst* inst = e_.list[i];
    int32_t place = -1;
    if (SCOperand* result = inst->GetDst(); IsOwn(result)) {
      if (result->reg < 0) result->reg = Find(result, -1);
      Take(result, nullptr);
      place = result->reg;
    }
    auto read = [&](uint32_t source, int32_t wanted) {
      SCOperand* value = inst->GetSrc(source);
      if (!IsOwn(value)) return;
      if (value->reg < 0) value->reg = Find(value, wanted);
      Take(value, value);
    };
    const SCInstVectorAluDPP* moved = inst->As<SCInstVectorAluDPP>();
    if (moved && moved->keepOld) {
      if (SCOperand* old = inst->GetSrc(4); IsOwn(old) && old->reg < 0) old->reg = place;
      read(4, place), assert(inst->GetSrc(4)->reg == place);
    }
    int32_t offset = 0;
    for (uint32_t source = 0; source < inst->GetSrcCount(); ++source) {
      read(source, place < 0 ? -1 : place + offset - inst->src(source).subloc / 4);
      if (inst->opcode == op::MERGE) offset += inst->src(source).size / 4;
    }
  }
  for (uint32_t i = first_; i < end_; ++i)   // the first ones are the program's own
    if (IsOwn(e_.list[i]->GetDst())) e_.list[i]->GetDst()->reg += e_.compiler->cfg->waveRegisters;
}

}  // namespace sc
