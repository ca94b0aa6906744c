/*
 * Plays an order of one block's instructions against a clock and counts what it costs in cycles,
 * stalls and live registers. Start puts the state back to the block's start; Schedule then asks
 * GetIssueCycle for the earliest cycle, moves the clock on and hands the node to the memory
 * queues, the pauses and the register count. These queues and pauses read node->issueCycle, so it
 * is set before they see the node. The register count may be null; otherwise its BeginBlock must
 * have run for the same graph before Start, since that numbers the dwords that Reset and Issue
 * work on.
 */
#include "sc/opt/order/trial.h"

#include <algorithm>

#include "sc/target/target_info.h"

namespace sc {

// ---- Registers

SCRegisterPressure::SCRegisterPressure(Compiler* c, const SCRegisterLiveness& scalar, const SCRegisterLiveness& vector)
    : live_{&scalar, &vector}, numbers_{Vector<Numbered>(c->passArena()), Vector<Numbered>(c->passArena())},
      slots_(c->passArena()), left_(c->passArena()), touched_(c->passArena()), reads_(c->passArena()),
      writes_(c->passArena()), consumed_(c->passArena()) {
  for (RegisterFile file : {ScalarFile, VectorFile}) numbers_[file].Resize(live_[file]->numberedDwords() + 1);
}

// Dwords that the block touches are numbered anew, so that a trial begins with a copy of a short list.
uint32_t SCRegisterPressure::SlotOf(RegisterFile file, uint32_t dword) {
  Numbered& number = numbers_[file].At(dword);
  if (number.stamp == stamp_) return number.slot;
  const SCRegisterLiveness& live = *live_[file];
  // Dwords numbered beyond this bound count as not needed behind the block, without asking the
  // set.
  const bool crosses = dword <= live.highestPhysical() + live.crossingDwords();
  number = {stamp_, slots_.size()};
  slots_.PushBack({0, nullptr, crosses && live.SetsOf(block_).out->Contains(dword)});
  return number.slot;
}

// A dword that a node reads twice is entered twice, so readers counts reads and not nodes. Issue
// takes them off in the same way.
void SCRegisterPressure::Touch(const SCLiveRange& range, RegisterFile file) {
  for (uint32_t i = 0; range.valid && i < range.count; ++i) touched_.PushBack({SlotOf(file, range.first + i), file});
}

void SCRegisterPressure::BeginBlock(const SCBlockDAGInfo& dag) {
  block_ = dag.block;
  ++stamp_;
  slots_.Clear();
  touched_.Clear();
  reads_.Clear();
  writes_.Clear();
  // Node n reads touched_ from reads_[n] up to writes_[n] and writes from there up to reads_[n +
  // 1]. This holds as long as the nodes come in the order of their index, from 0.
  for (const SCInstDAGNode& node : dag.nodes) {
    reads_.PushBack(touched_.size());
    for (RegisterFile file : {ScalarFile, VectorFile})
      for (uint32_t i = 0; i < node.inst->GetSrcCount(); ++i) Touch(live_[file]->GetSrcRange(node.inst, i), file);
    for (uint32_t i = reads_[node.index]; i < touched_.size(); ++i) ++slots_[touched_[i].slot].readers;
    writes_.PushBack(touched_.size());
    for (RegisterFile file : {ScalarFile, VectorFile})
      for (uint32_t i = 0; i < node.inst->GetNumDsts(); ++i) Touch(live_[file]->GetDstRange(node.inst, i), file);
    for (uint32_t i = writes_[node.index]; i < touched_.size(); ++i)
      slots_[touched_[i].slot].writer = const_cast<SCInstDAGNode*>(&node);
  }
  // Closes the last node's range, as Issue looks up reads_[index + 1].
  reads_.PushBack(touched_.size());
  // What phis and inputs define is there, too, if somebody wants it.
  for (RegisterFile file : {ScalarFile, VectorFile}) {
    atStart[file] = block_->IsMainEntry() ? 0 : live_[file]->SetsOf(block_).in->Count();
    for (const SCInst* inst = block_->GetFirstInst(); inst && inst->IsPhiOrMarker(); inst = inst->GetNextInst())
      for (uint32_t d = 0; d < inst->GetNumDsts(); ++d) {
        const SCLiveRange range = live_[file]->GetDstRange(inst, d);
        for (uint32_t i = 0; range.valid && i < range.count; ++i) {
          const Slot& slot = slots_[SlotOf(file, range.first + i)];
          atStart[file] += slot.readers || slot.isNeededBehind;
        }
      }
  }
}

void SCRegisterPressure::Reset() {
  left_.Clear();
  left_.Resize(slots_.size());
  for (uint32_t i = 0; i < slots_.size(); ++i) left_[i] = slots_[i].readers;
  for (RegisterFile file : {ScalarFile, VectorFile}) count[file] = peak[file] = atStart[file];
}

void SCRegisterPressure::Issue(const SCInstDAGNode* node) {
  consumed_.Clear();
  const uint32_t writes = writes_[node->index], end = reads_[node->index + 1];
  for (uint32_t i = reads_[node->index]; i < writes; ++i) {
    const Touched& read = touched_[i];
    const Slot& slot = slots_[read.slot];
    // With two reads left, the first leaves 1 and the dword stays alive; the second leaves 0 and
    // frees it.
    if (--left_[read.slot]) continue;
    if (slot.writer) consumed_.PushBack(slot.writer);
    // At the main entry atStart leaves out the live-in set, so a dword may end here that was never
    // counted. The test keeps the unsigned count from wrapping.
    if (!slot.isNeededBehind && count[read.file]) --count[read.file];
  }
  // Sources are freed before results are counted, so a result can take their place: from 10, two
  // freed and one written give 9. A result without readers, in the block or behind it, adds
  // nothing.
  for (uint32_t i = writes; i < end; ++i)
    count[touched_[i].file] += left_[touched_[i].slot] || slots_[touched_[i].slot].isNeededBehind;
  for (RegisterFile file : {ScalarFile, VectorFile}) peak[file] = std::max(peak[file], count[file]);
}

// ---- Memory

SCSchedWaitcntModel::SCSchedWaitcntModel(Compiler* c)
    : done_{Vector<uint32_t>(c->passArena()), Vector<uint32_t>(c->passArena()), Vector<uint32_t>(c->passArena())} {
  for (uint32_t queue = 0; queue < QueueCount; ++queue) limits_[queue] = c->targetInfo->GetMaxWaitCount(queue);
}

void SCSchedWaitcntModel::Reset() {
  for (Vector<uint32_t>& queue : done_) queue.Clear();
  scalarsDone_ = 0;
}

uint32_t SCSchedWaitcntModel::QueueOf(const SCInst* inst) {
  if (inst->IsVectorMemory()) return VectorMemory;
  if (inst->IsExport()) return Exports;
  if (inst->IsDataShare() || (inst->IsScalar() && inst->IsMemory()) || inst->opcode == op::S_SENDMSG) return ScalarAndLds;
  return QueueCount;
}

void SCSchedWaitcntModel::Issue(SCInstDAGNode* node) {
  const uint32_t queue = QueueOf(node->inst);
  if (queue == QueueCount) return;
  uint32_t latency = 0;
  // The longest edge to a successor stands for the duration of the access; without successors it
  // is 0.
  for (const SCDAGEdge& edge : node->succs) latency = std::max<uint32_t>(latency, edge.latency);
  Vector<uint32_t>& done = done_[queue];
  const uint32_t ends = node->issueCycle + latency;
  node->accessPlace = done.size();
  // A running maximum: if the older accesses end at 100 and this one at 40, 100 is stored.
  done.PushBack(done.empty() ? ends : std::max(done.back(), ends));
  if (!node->inst->IsDataShare() && queue == ScalarAndLds) scalarsDone_ = std::max(scalarsDone_, ends);
}

uint32_t SCSchedWaitcntModel::WaitFor(const SCInstDAGNode* node) const {
  const uint32_t queue = QueueOf(node->inst);
  if (queue == QueueCount) return 0;
  const Vector<uint32_t>& done = done_[queue];
  const uint32_t own = done[node->accessPlace];
  // If a data share access ends at 30 and a later scalar load at 50, the wait for the first lasts
  // until 50, the last entry. Had the scalar loads ended by 20, its own entry would do.
  return queue == ScalarAndLds && scalarsDone_ >= own ? done[done.size() - 1] : own;
}

uint32_t SCSchedWaitcntModel::GetFullQueueStall(const SCInstDAGNode* node) const {
  const uint32_t queue = QueueOf(node->inst);
  if (queue == QueueCount || done_[queue].size() < limits_[queue]) return 0;
  // With a limit of 4 and 6 accesses so far, entry 2 must be done: that leaves three on their way
  // and room for this one.
  return done_[queue][done_[queue].size() - limits_[queue]];
}

// ---- Pauses

void SCSchedPauses::Issue(const SCInstDAGNode* node) {
  static constexpr uint8_t kCycles[][Others + 1] = {
      // Scalar  Branch  Store  Load  Vector  Others
      {  0,      0,      0,     0,    0,      0 },   // Nothing
      {  16,     20,     0,     0,    0,      0 },   // ScalarRegister
      {  16,     0,      20,    20,   0,      0 },   // Lanes
      {  0,      0,      0,     16,   16,     0 },   // Exported
  };
  if (node->wrote == Nothing) return;
  // A node that wrote a ScalarRegister in cycle 8 holds up Scalar until 24 and Branch until 28.
  // The maximum keeps a longer pause from an earlier node.
  for (uint32_t unit = 0; unit < Others; ++unit)
    if (const uint32_t cycles = kCycles[node->wrote][unit])
      ends_[unit] = std::max(ends_[unit], node->issueCycle + cycles);
}

// ---- The order

void SCSchedReadyList::Insert(SCInstDAGNode* node, Better better) {
  node->listed = true;
  uint32_t low = 0, high = nodes_.size();
  while (low < high) {
    const uint32_t middle = (low + high) / 2;
    // Among equals the new node goes below the older ones, so the one listed first is picked
    // first.
    if (better(node, nodes_[middle])) low = middle + 1; else high = middle;
  }
  if (low == nodes_.size()) nodes_.PushBack(node); else nodes_.Insert(low) = node;
}

void SCSchedReadyList::Remove(SCInstDAGNode* node) {
  node->listed = false;
  for (uint32_t i = nodes_.size(); i--;)
    if (nodes_[i] == node) return nodes_.RemoveAt(i);
}

// The lists take their arena from order, so that member must stay declared before ready.
SCScheduleTrial::SCScheduleTrial(SCBlockDAGInfo* d, SCRegisterPressure* p)
    : dag(d), pressure(p), waits(d->compiler), order(d->compiler->passArena()),
      ready{SCSchedReadyList(order.arena()), SCSchedReadyList(order.arena()), SCSchedReadyList(order.arena()),
            SCSchedReadyList(order.arena()), SCSchedReadyList(order.arena()), SCSchedReadyList(order.arena()),
            SCSchedReadyList(order.arena()), SCSchedReadyList(order.arena())} {}

// Keeps params and floatModes, so the same trial can be run again with them.
void SCScheduleTrial::Start() {
  for (SCInstDAGNode& node : dag->nodes) {
    node.scheduled = node.listed = false;
    node.open = node.preds.count;
  }
  for (SCSchedReadyList& list : ready) list.Clear();
  order.Clear();
  waits.Reset();
  pauses.Reset();
  if (pressure) pressure->Reset();
  current = nullptr;
  cycle = stallCycles = lastVectorLoad = 0;
}

uint32_t SCScheduleTrial::GetIssueCycle(const SCInstDAGNode* node) const {
  if (node->emitsNoCode) return cycle;
  uint32_t at = std::max({cycle, waits.GetFullQueueStall(node), pauses.EndFor(node)});
  // Predecessors must have been scheduled in this trial, or their issueCycle is stale. A data edge
  // may also wait for the counter: a load issued at 4 with latency 30 gives 34, but 50 if an older
  // access of its queue ends then.
  for (const SCDAGEdge& edge : node->preds) {
    at = std::max(at, edge.node->issueCycle + edge.latency);
    if (edge.kind == SCDAGEdgeKind::Data) at = std::max(at, waits.WaitFor(edge.node));
  }
  return at;
}

void SCScheduleTrial::Schedule(SCInstDAGNode* node) {
  node->issueCycle = GetIssueCycle(node);
  node->scheduled = true;
  // Needs the old cycle: at 10, a node issued at 14 that takes 4 adds 4 stalls and moves the clock
  // to 18.
  stallCycles += node->issueCycle - cycle;
  cycle = node->issueCycle + node->issueCycles;
  order.PushBack(node);
  current = node;
  if (node->inst->IsLoad() && node->inst->IsVectorMemory()) lastVectorLoad = node->issueCycle;
  waits.Issue(node);
  pauses.Issue(node);
  if (pressure) pressure->Issue(node);
}

}  // namespace sc
