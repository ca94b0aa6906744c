/*
 * Keeps a clock of emitted instructions and, for each write that matters, the time at which it
 * closes; what a reader misses is the difference. Blocks are handled one at a time: BeginBlock,
 * then TakeWrites for the blocks that lead here, then the code's own writes and reads, then
 * EndBlock. What crosses a block's edges goes into one shared list, first the block's early
 * readers and then its open writes, and the block keeps only indices into it.
 */
#include "sc/emit/hazards.h"

#include <algorithm>
#include <iterator>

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

// Other kinds, such as EXEC or VCC, are tracked as a single register 0.
bool IsNumbered(const SCOperand* operand) { return operand->kind == kind::Vgpr || operand->kind == kind::Sgpr; }

}  // namespace

SCHazards::SCHazards(const SCTargetInfo* target, Arena* arena) : atEdges_(arena), writes_(arena) {
  // Turns cycles into instructions, rounding down: 16 cycles at 4 per wait state are 4. A depth of
  // 0 switches the hazard off. Each kind needs its call below, because depths_ has no initial
  // values.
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

// The clock must have passed the writer already: with depth 2 at time 10 the write closes at 12,
// and the very next instruction misses 2.
void SCHazards::Open(Hazard hazard, uint32_t first, uint32_t count) {
  uint32_t depth = depths_[uint32_t(hazard)];
  if (!depth) return;
  // Sweeping only bounds the closed records; if all 64 are open, the list grows.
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
  if (IsNumbered(result)) Open(hazard, result->reg, result->Dwords());
  else Open(hazard, 0, 1);
}

// More than a query: Read may also note the operand as one of the block's first readers. Sizes are
// in bytes and round up, so 6 bytes cover two registers.
uint32_t SCHazards::Missing(Hazard hazard, const SCOperand* operand, uint32_t firstDword, uint32_t size) {
  if (!operand || !Concerns(hazard, operand)) return 0;
  return IsNumbered(operand) ? Read(hazard, operand->reg + firstDword, (size + 3) / 4) : Read(hazard, 0, 1);
}

uint32_t SCHazards::Longest(Hazard hazard, uint32_t first, uint32_t count) const {
  // Starting from now_ keeps closed writes from giving a negative difference.
  uint32_t until = now_;
  for (const Record& write : writes_) {
    bool same = write.hazard == hazard && write.first < first + count && first < write.first + write.count;
    if (same || hazard == Hazard::Count) until = std::max(until, write.until);
  }
  return until - now_;
}

uint32_t SCHazards::Read(Hazard hazard, uint32_t first, uint32_t count) {
  const uint32_t missing = Longest(hazard, first, count);
  // A reader this early may still meet a write from a block before. The distance includes the
  // missing instructions, so the caller has to insert them.
  if (uint32_t before = now_ - begin_ + missing; before < depths_[uint32_t(hazard)])      // its pause helps all who jump here
    AddReader({hazard, uint8_t(before), uint16_t(first), uint16_t(count)});
  return missing;
}

void SCHazards::AddReader(AtEdge reader) {
  atEdges_.PushBack(reader);
  // Readers must all be added before EndBlock appends the writes, or the two ranges would mix.
  block_->writes = block_->end = atEdges_.size();
}

void SCHazards::BeginBlock(HazardsAtEdges* block) {
  // The block encoded last need not lead here; TakeWrites brings back what does.
  writes_.Clear();
  begin_ = now_;
  block_ = block;
  block->readers = block->writes = block->end = atEdges_.size();
}

void SCHazards::TakeWrites(const HazardsAtEdges& before, uint32_t passed) {
  for (uint32_t i = before.writes; i < before.end; ++i) {
    const AtEdge& write = atEdges_[i];
    // With 4 missing at the edge and 1 instruction passed, 3 remain; with 4 passed the write has
    // closed.
    if (write.distance <= passed) continue;
    const uint32_t until = now_ + write.distance - passed;
    Record* same = std::find_if(writes_.begin(), writes_.end(), [&write](const Record& other) {   // from another block
      return other.hazard == write.hazard && other.first == write.first && other.count == write.count;
    });
    if (same == writes_.end()) writes_.PushBack({write.hazard, write.first, write.count, until});
    else same->until = std::max(same->until, until);
  }
}

// To be asked before the jump is emitted, as the jump itself is added below. A write with 5 to go
// and a reader at distance 1 leave 5 - 2 = 3 missing.
uint32_t SCHazards::MissingForReaders(const HazardsAtEdges& target) const {
  uint32_t missing = 0;
  for (uint32_t i = target.readers; i < target.writes; ++i) {
    const AtEdge& reader = atEdges_[i];
    uint32_t passed = reader.distance + 1, all = Longest(reader.hazard, reader.first, reader.count);    // 1: the jump
    if (all > passed) missing = std::max(missing, all - passed);
  }
  return missing;
}

void SCHazards::EndBlock() {
  // Of a short block, the readers in the blocks behind it count too: they may read anything.
  if (now_ - begin_ < *std::max_element(depths_, std::end(depths_)))
    AddReader({Hazard::Count, uint8_t(now_ - begin_), 0, 0});
  // Closed records have to go first, or until - now_ could wrap around below.
  DropClosed();
  for (const Record& write : writes_)
    atEdges_.PushBack({write.hazard, uint8_t(write.until - now_), write.first, write.count});
  block_->end = atEdges_.size();
}

}  // namespace sc
