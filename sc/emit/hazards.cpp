#include "sc/emit/hazards.h"

namespace sc {
namespace {

bool Concerns(Hazard hazard, const SCOperand* operand) {
  switch (hazard) {
    case Hazard::LaneRead: case Hazard::Interpolated: case Hazard::StoreData: return operand->kind == kind::Vgpr;
    case Hazard::ScalarAddress: case Hazard::ScalarLoad: return operand->kind == kind::Sgpr;
    case Hazard::LaneReadExec: return operand->kind == kind::Exec;
    case Hazard::M0: return operand->kind == kind::M0;
    case Hazard::Vcc: return operand->kind == kind::Vcc;
    default: return false;
  }
}

bool IsNumbered(const SCOperand* operand) { return operand->kind == kind::Vgpr || operand->kind == kind::Sgpr; }

}  // namespace

SCHazards::SCHazards(const SCTargetInfo* target, Arena* arena) : writes_(arena) {
  auto set = [&](Hazard hazard, int32_t cycles) {
    depths_[uint32_t(hazard)] = cycles / target->GetCyclesPerWaitState();
  };
  set(Hazard::LaneRead, target->GetVectorHazardWindow());
  set(Hazard::LaneReadExec, target->GetExecHazardWindow());
  set(Hazard::Interpolated, 4);
  set(Hazard::StoreData, target->GetStoreDataHazardDepth());
  set(Hazard::ScalarAddress, target->GetScalarVmemHazardWindow());
  set(Hazard::ScalarLoad, 16);
  set(Hazard::M0, target->NeedsGdsM0WaitStates() || target->NeedsInterpM0WaitStates() ? 4 : 0);
  set(Hazard::Vcc, target->GetVccHazardWindow());
}

void SCHazards::Open(Hazard hazard, uint32_t first, uint32_t count) {
  uint32_t depth = depths_[uint32_t(hazard)];
  if (!depth) return;
  if (writes_.size() >= 64) DropClosed();
  writes_.PushBack({hazard, uint16_t(first), uint16_t(count), now_ + depth});
}

void SCHazards::DropClosed() {
  uint32_t kept = 0;
  for (const Record& write : writes_)
    if (write.until > now_) writes_[kept++] = write;
  writes_.Truncate(kept);
}

void SCHazards::Write(Hazard hazard, const SCOperand* result) {
  if (!result || !Concerns(hazard, result)) return;
  if (IsNumbered(result)) Open(hazard, result->reg, (result->size + 3) / 4);
  else Open(hazard, 0, 1);
}

uint32_t SCHazards::Missing(Hazard hazard, const SCOperand* operand, uint32_t firstDword, uint32_t size) const {
  if (!operand || !depths_[uint32_t(hazard)] || !Concerns(hazard, operand)) return 0;
  return IsNumbered(operand) ? Longest(hazard, operand->reg + firstDword, (size + 3) / 4) : Longest(hazard, 0, 1);
}

uint32_t SCHazards::Longest(Hazard hazard, uint32_t first, uint32_t count) const {
  uint32_t until = now_;
  for (const Record& write : writes_)
    if (write.hazard == hazard && write.until > until && write.first < first + count && first < write.first + write.count)
      until = write.until;
  return until - now_;
}

void SCHazards::Save(Vector<OpenHazard>& to) {
  DropClosed();
  to.Clear();
  for (const Record& write : writes_)
    if (write.hazard != Hazard::Vcc) to.PushBack({write.hazard, uint8_t(write.until - now_), write.first, write.count});
}

void SCHazards::Take(const Vector<OpenHazard>& from) {
  for (const OpenHazard& open : from)
    writes_.PushBack({open.hazard, open.first, open.count, now_ + open.missing});
}

}  // namespace sc
