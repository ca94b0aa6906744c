// Strategies: which of the instructions that are ready comes next.
//
//     Identical          as it was
//     List1 to List7     loads in bursts, as long as not too many of their results are on their way; between them, what was
//                        first in the program. The rows differ in how long bursts are and how much may be on its way
//     Group              likewise, but whole groups of loads and what they need (groups.cpp)
//     Latency1, 2        what has the longest way to the block's end; Latency2 fills waits with what is ready earlier
//     Iterative          likewise, with as many loads in flight as there are registers for; IterativeMin: with one
//
// All lists are in the order in which a strategy wants its instructions, so each pick looks at a few heads.
#include <algorithm>

#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/opt/order/trial.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr uint32_t kLook = 32;   // so many ready instructions are looked at for a better one

bool IsFirst(const SCInstDAGNode* node) { return node->inst->IsEntryMarker(); }

bool IsEarlier(const SCInstDAGNode* a, const SCInstDAGNode* b) {
  if (IsFirst(a) != IsFirst(b)) return IsFirst(a);
  return a->index < b->index;
}

bool IsHigher(const SCInstDAGNode* a, const SCInstDAGNode* b) {
  if (IsFirst(a) != IsFirst(b)) return IsFirst(a);
  if (a->height != b->height) return a->height > b->height;
  if (a->inst->IsKill() != b->inst->IsKill()) return a->inst->IsKill();
  if (a->inst->IsLoad() != b->inst->IsLoad()) return a->inst->IsLoad();
  return a->index < b->index;
}

bool ReturnsVector(const SCInst* inst) { return inst->GetDst() && inst->GetDst()->IsVectorRegister(); }

// Lists of the list strategies: those with lower numbers go first, but for loads, which come in bursts.
enum SchedClass : uint32_t {
  Exports = 1, VectorStores, LocalStores, VectorLoads, LocalLoads, ScalarLoads, Others
};
uint32_t GetSchedClass(const SCInst* inst) {
  if (inst->IsExport() || inst->IsKill()) return Exports;
  const bool isLocal = inst->IsDataShare();
  if (inst->IsVectorMemory() || isLocal) {
    if (inst->IsLoad() || (inst->IsAtomic() && ReturnsVector(inst))) return isLocal ? LocalLoads : VectorLoads;
    if (inst->IsStore() || inst->IsAtomic()) return isLocal ? LocalStores : VectorStores;
  }
  return inst->IsScalar() && inst->IsMemory() && inst->IsLoad() ? ScalarLoads : Others;
}

}  // namespace

void ComputeHeights(SCBlockDAGInfo* dag) {
  const uint32_t least = dag->compiler->targetInfo->GetBaseCost();
  for (uint32_t i = dag->nodes.size(); i--;) {
    SCInstDAGNode& node = dag->nodes[i];
    node.height = least;
    for (const SCDAGEdge& edge : node.succs) node.height = std::max(node.height, edge.node->height + edge.latency);
  }
}

// Of a clause, the first one stands for all.
void SCScheduleTrial::ListIfReady(SCInstDAGNode* node, bool byClass, SCSchedReadyList::Better better) {
  if (node->group && !dag->groups.empty() && dag->groups[node->group - 1].isClause) {
    const SCSchedGroup& clause = dag->groups[node->group - 1];
    node = dag->members[clause.first];
    if (clause.open || node->listed || node->scheduled) return;
  }
  if (!node->open) ready[byClass ? GetSchedClass(node->inst) : kAny].Insert(node, better);
}

void SCScheduleTrial::ReadyAtStart(bool byClass, SCSchedReadyList::Better better) {
  // From the last one on, so that each finds its place at the end.
  for (uint32_t i = dag->nodes.size(); i--;) ListIfReady(&dag->nodes[i], byClass, better);
}

void SCScheduleTrial::Release(bool byClass, SCSchedReadyList::Better better) {
  for (const SCDAGEdge& edge : current->succs) {
    --edge.node->open;
    ListIfReady(edge.node, byClass, better);
  }
}

// Who reads the carry of the last addition, if only one does: it then needs no register of its own.
SCInstDAGNode* SCScheduleTrial::PickPairedConsumer() const {
  if (!current || !current->inst->IsVectorAlu()) return nullptr;
  const SCInstDAGNode* from = current;
  if (from->inst->opcode == op::V_MOV_B32 && from->inst->flags & SCFlagLegaliserCopy && order.size() > 1) {
    const SCInstDAGNode* before = order[order.size() - 2];
    if (before->inst->IsVectorAlu() && before->inst->GetCarryDstIndex() >= 0) from = before;
  }
  const int32_t carry = from->inst->GetCarryDstIndex();
  if (carry < 0) return nullptr;
  SCInstDAGNode* found = nullptr;
  for (const SCDAGEdge& edge : from->succs) {
    if (edge.kind != SCDAGEdgeKind::Data || edge.node->scheduled) continue;
    bool reads = false;
    for (const SCSource& source : edge.node->inst->srcs()) reads |= source.opnd == from->inst->GetDst(carry);
    if (!reads) continue;
    if (found) return nullptr;
    found = edge.node;
  }
  if (!found) return nullptr;
  for (const SCDAGEdge& edge : found->preds)
    if (!edge.node->scheduled) {   // a copy that it still needs
      const SCInst* inst = edge.node->inst;
      return inst->opcode == op::V_MOV_B32 && edge.node->listed ? edge.node : nullptr;
    }
  return found->listed ? found : nullptr;
}

namespace {

// ---- As it was

bool IdenticalSchedulingStrategy(SCScheduleTrial* trial) {
  for (SCInstDAGNode& node : trial->dag->nodes) trial->Schedule(&node);
  return true;
}

// ---- Lists

class ListStrategy {
 public:
  explicit ListStrategy(SCScheduleTrial* trial) : t_(*trial), p_(trial->params) {}

  bool Run() {
    t_.ReadyAtStart(true, IsEarlier);
    while (SCInstDAGNode* node = Pick()) {
      t_.ready[GetSchedClass(node->inst)].Remove(node);
      t_.Schedule(node);
      CountLoads(node);
      t_.Release(true, IsEarlier);
    }
    return true;
  }

 private:
  using Kind = SCScheduleParams::Kind;
  static constexpr Kind kKinds[] = {SCScheduleParams::Vmem, SCScheduleParams::Lds, SCScheduleParams::Smem};
  static constexpr uint32_t kLists[] = {VectorLoads, ScalarLoads, LocalLoads};   // by kind

  SCInstDAGNode* Head(uint32_t list) const { return t_.ready[list].Head(); }
  bool HasRoom(Kind kind) const { return Head(kLists[kind]) && inFlight_[kind] < p_.budget[kind]; }

  void CountLoads(const SCInstDAGNode* node) {
    sinceVmemLoad_ = GetSchedClass(node->inst) == VectorLoads ? 0 : sinceVmemLoad_ + 1;
    for (const SCInstDAGNode* loaded : t_.pressure->consumed())
      if (int32_t* count = InFlight(loaded); count && *count) --*count;
    if (int32_t* count = InFlight(node)) *count += node->inst->GetDst()->Dwords();
  }
  int32_t* InFlight(const SCInstDAGNode* node) {
    const uint32_t list = GetSchedClass(node->inst);
    for (Kind kind : kKinds)
      if (list == kLists[kind] && node->inst->GetDst()) return &inFlight_[kind];
    return nullptr;
  }

  SCInstDAGNode* StartBurst(Kind kind) {
    StopBursts();
    left_[kind] = std::min<int32_t>(p_.burst[kind] - 1, t_.ready[kLists[kind]].size() - 1);
    return Head(kLists[kind]);
  }
  void StopBursts() { left_[0] = left_[1] = left_[2] = 0; }

  SCInstDAGNode* PickOldestHead() {
    StopBursts();
    uint32_t oldest = 0;
    for (uint32_t list : {Exports, VectorLoads, LocalLoads, ScalarLoads, Others})
      if (Head(list) && (!oldest || Head(list)->index < Head(oldest)->index)) oldest = list;
    for (Kind kind : kKinds)
      if (oldest == kLists[kind]) return StartBurst(kind);
    return oldest ? Head(oldest) : nullptr;
  }

  // Whether other work comes long before the loads of that list.
  bool IsFarBehind(uint32_t list) const {
    return !Head(Others) || int32_t(Head(Others)->index - Head(list)->index) < 100;
  }
  bool IsShort(Kind kind) const { return int32_t(t_.ready[kLists[kind]].size()) < p_.burst[kind]; }

  bool IsUnderPressure() const {
    const SCScheduler* scheduler = t_.dag->scheduler;
    if (t_.dag->compiler->IsSwitchOn(Switch::ScheduleByLiveness) || p_.overridden) return false;
    return t_.pressure->count[ScalarFile] + 8 >= scheduler->sgprLimit ||
           t_.pressure->count[VectorFile] + 8 >= scheduler->vgprLimit;
  }

  SCInstDAGNode* Pick() {
    if (Head(Others) && IsFirst(Head(Others))) return Head(Others);
    if (Head(Exports)) return Head(Exports);
    for (Kind kind : kKinds)
      if (HasRoom(kind) && left_[kind] > 0) return --left_[kind], Head(kLists[kind]);
    for (uint32_t list : {VectorStores, LocalStores})
      if (Head(list)) return Head(list);
    if (IsUnderPressure()) return PickOldestHead();
    constexpr Kind Vmem = SCScheduleParams::Vmem, Lds = SCScheduleParams::Lds, Smem = SCScheduleParams::Smem;
    if (HasRoom(Vmem)) {
      const bool competes = HasRoom(Lds) || HasRoom(Smem) || Head(Others);
      if (!competes || !((IsShort(Vmem) && IsFarBehind(VectorLoads)) || sinceVmemLoad_ < p_.vmemGap))
        return StartBurst(Vmem);
    }
    if (HasRoom(Lds) && !((HasRoom(Smem) || Head(Others)) && IsShort(Lds) && IsFarBehind(LocalLoads)))
      return StartBurst(Lds);
    if (HasRoom(Smem) && !(Head(Others) && IsShort(Smem) && IsFarBehind(ScalarLoads))) return StartBurst(Smem);
    if (!Head(Others)) return PickOldestHead();
    StopBursts();
    SCInstDAGNode* paired = t_.PickPairedConsumer();
    return paired && GetSchedClass(paired->inst) == Others ? paired : Head(Others);
  }

  SCScheduleTrial& t_;
  const SCScheduleParams& p_;
  int32_t left_[3] = {}, inFlight_[3] = {};   // by kind: loads of the burst; dwords that nobody has read yet
  int32_t sinceVmemLoad_ = 0;
};

bool ListSchedulingStrategy(SCScheduleTrial* trial) { return ListStrategy(trial).Run(); }

// ---- By latency

using Picker = SCInstDAGNode* (*)(SCScheduleTrial&);

void StartByHeight(SCScheduleTrial* trial, bool byGroups = false) {
  ComputeHeights(trial->dag);
  const Compiler* compiler = trial->dag->compiler;
  if (byGroups || compiler->hasRegisters || compiler->IsSwitchOn(Switch::ScheduleByGroups)) FormGroups(trial->dag);
  else trial->dag->groups.Clear();
}

bool RunByHeight(SCScheduleTrial* trial, Picker pick, bool byGroups = false) {
  StartByHeight(trial, byGroups);
  trial->ReadyAtStart(false, IsHigher);
  while (trial->order.size() < trial->dag->nodes.size()) {
    SCInstDAGNode* node = trial->NextOfClause();
    if (!node) node = pick(*trial);
    if (node->listed) trial->ready[SCScheduleTrial::kAny].Remove(node);
    trial->Schedule(node);
    trial->OpenGroups();
    trial->Release(false, IsHigher);
  }
  return true;
}

bool IsLocalAccess(const SCInst* inst) { return inst->IsDataShare() && !inst->As<SCInstDataShare>()->gds; }

bool AreOfOtherImages(const SCInst* a, const SCInst* b) {
  return a->IsImage() && b->IsImage() && a->IsLoad() && b->IsLoad() && !SCSchedSimilarImageLoads(a, b);
}

// Loads that share nothing but their unit.
bool AreStrangers(const SCInst* a, const SCInst* b) {
  return AreOfOtherImages(a, b) || (a->IsLoad() && b->IsLoad() && IsLocalAccess(a) && IsLocalAccess(b));
}

// Where the client wants groups: something else between two such, if it is ready as early.
SCInstDAGNode* PartStrangers(SCScheduleTrial& t, SCInstDAGNode* next) {
  if (!t.dag->compiler->IsSwitchOn(Switch::ScheduleByGroups) || !t.current) return next;
  if (!AreStrangers(t.current->inst, next->inst)) return next;
  const SCSchedReadyList& list = t.ready[SCScheduleTrial::kAny];
  for (uint32_t i = 0; i < list.size() && i < kLook; ++i)
    if (!AreStrangers(t.current->inst, list.At(i)->inst) && t.GetIssueCycle(list.At(i)) <= t.GetIssueCycle(next))
      return list.At(i);
  return next;
}

// The highest one; a scalar computation goes first while it would wait.
SCInstDAGNode* PickLatency1(SCScheduleTrial& t) {
  if (SCInstDAGNode* next = t.NextOfGroup(t.current)) return next;
  if (SCInstDAGNode* paired = t.PickPairedConsumer()) return paired;
  const SCSchedReadyList& list = t.ready[SCScheduleTrial::kAny];
  const uint32_t count = std::min(list.size(), kLook);
  SCInstDAGNode* head = list.Head();
  if (t.dag->compiler->IsSwitchOn(Switch::SeparateLds) && t.current && IsLocalAccess(t.current->inst) &&
      IsLocalAccess(head->inst))
    for (uint32_t i = 1; i < count; ++i)
      if (!IsLocalAccess(list.At(i)->inst)) {
        head = list.At(i);
        break;
      }
  const uint32_t at = t.GetIssueCycle(head);
  if (!head->inst->IsVector() || at <= t.cycle) return PartStrangers(t, head);
  for (uint32_t i = 1; i < count; ++i)
    if (list.At(i)->inst->IsScalarAlu() && list.At(i) != head)
      return t.GetIssueCycle(list.At(i)) < at ? list.At(i) : PartStrangers(t, head);
  return PartStrangers(t, head);
}

// Of a chain of computations that the last one belongs to, something that is ready.
SCInstDAGNode* PickStallFiller(SCScheduleTrial& t) {
  const SCSchedReadyList& list = t.ready[SCScheduleTrial::kAny];
  if (!list.Head()->inst->IsAlu() && t.GetIssueCycle(list.Head()) <= t.cycle) return nullptr;
  auto leadsOn = [](const SCInstDAGNode* node) {   // into one other instruction alone
    return node->inst->IsAlu() && node->succs.count == 1 && node->succs.first->kind == SCDAGEdgeKind::Data;
  };
  if (!t.current || !leadsOn(t.current)) return nullptr;
  SCInstDAGNode* queue[kLook] = {t.current->succs.first->node};
  for (uint32_t i = 0, count = 1; i < count; ++i) {
    if (queue[i]->scheduled) continue;
    if (queue[i]->listed) {
      if (t.GetIssueCycle(queue[i]) <= t.cycle) return queue[i];
      continue;
    }
    for (const SCDAGEdge& edge : queue[i]->preds)
      if (count < kLook && !edge.node->scheduled && edge.kind == SCDAGEdgeKind::Data && leadsOn(edge.node))
        queue[count++] = edge.node;
  }
  return nullptr;
}

// The highest one that is ready now, else the first one that will be.
SCInstDAGNode* PickEarliest(SCScheduleTrial& t) {
  const SCSchedReadyList& list = t.ready[SCScheduleTrial::kAny];
  SCInstDAGNode* best = nullptr;
  uint32_t bestCycle = ~0u;
  for (uint32_t i = 0; i < list.size() && i < kLook && bestCycle > t.cycle; ++i)
    if (const uint32_t at = t.GetIssueCycle(list.At(i)); at < bestCycle) best = list.At(i), bestCycle = at;
  return best;
}

SCInstDAGNode* PickLatency2(SCScheduleTrial& t) {
  if (SCInstDAGNode* next = t.NextOfGroup(t.current)) return next;
  if (SCInstDAGNode* paired = t.PickPairedConsumer()) return paired;
  if (SCInstDAGNode* filler = PickStallFiller(t)) return filler;
  return PartStrangers(t, PickEarliest(t));
}

// The highest one whose group has all that it needs from outside.
SCInstDAGNode* PickGroup(SCScheduleTrial& t) {
  if (SCInstDAGNode* next = t.NextOfGroup(t.current)) return next;
  const SCSchedReadyList& list = t.ready[SCScheduleTrial::kAny];
  for (uint32_t i = 0; i < list.size() && i < kLook; ++i)
    if (const uint32_t group = list.At(i)->group; !group || !t.dag->groups[group - 1].open) return list.At(i);
  return list.Head();
}

bool GroupSchedulingStrategy(SCScheduleTrial* trial) { return RunByHeight(trial, PickGroup, true); }
bool Latency1SchedulingStrategy(SCScheduleTrial* trial) { return RunByHeight(trial, PickLatency1); }
bool Latency2SchedulingStrategy(SCScheduleTrial* trial) { return RunByHeight(trial, PickLatency2); }

// ---- With a limited number of loads in flight

bool IsVectorLoad(const SCInst* inst) { return GetSchedClass(inst) == VectorLoads; }

class IterativeStrategy {
 public:
  explicit IterativeStrategy(SCScheduleTrial* trial)
      : t_(*trial), limit_(trial->dag->scheduler->vgprLimit),
        queueLimit_(trial->dag->compiler->targetInfo->GetMaxVectorMemoryCount()), issued_(trial->order.arena()) {
    for (const SCInstDAGNode& node : t_.dag->nodes) loads_ += IsVectorLoad(node.inst);
  }

  // As many as the registers allow, found by halving.
  bool Run() {
    if (!loads_) return false;
    StartByHeight(&t_);
    const uint32_t most = std::min(loads_, queueLimit_);
    if (Need(most) <= limit_) return true;
    if (most < 2 || Need(1) > limit_) return false;
    uint32_t fits = 1, fails = most;
    while (fits + 1 < fails) {
      const uint32_t middle = (fits + fails) / 2, need = Need(middle);
      if (need == limit_) return true;
      (need < limit_ ? fits : fails) = middle;
    }
    Need(fits);
    return true;
  }
  bool RunOneByOne() {
    if (!loads_) return false;
    StartByHeight(&t_);
    Need(1);
    return true;
  }

 private:
  // Registers of the order with so many loads in flight.
  uint32_t Need(uint32_t inFlight) {
    t_.Start();
    issued_.Clear();
    firstIssued_ = 0;
    t_.ReadyAtStart(false, IsHigher);
    while (!t_.ready[SCScheduleTrial::kAny].empty()) {
      SCInstDAGNode* node = Pick(inFlight);
      t_.ready[SCScheduleTrial::kAny].Remove(node);
      // Whoever waits for a load has waited for the older ones.
      if (node->waitsOnVectorMemory)
        for (const SCDAGEdge& edge : node->preds)
          for (uint32_t i = firstIssued_; edge.kind == SCDAGEdgeKind::Data && i < issued_.size(); ++i)
            if (issued_[i] == edge.node) firstIssued_ = i + 1;
      if (IsVectorLoad(node->inst)) issued_.PushBack(node);
      t_.Schedule(node);
      t_.Release(false, IsHigher);
    }
    return SCTargetInfo::RoundUpRegs(t_.pressure->peak[VectorFile], true);
  }

  SCInstDAGNode* Pick(uint32_t inFlight) {
    if (SCInstDAGNode* next = t_.NextOfGroup(t_.current)) return next;
    if (SCInstDAGNode* paired = t_.PickPairedConsumer()) return paired;
    const bool isFull = issued_.size() - firstIssued_ >= inFlight;
    const SCSchedReadyList& list = t_.ready[SCScheduleTrial::kAny];
    if (SCInstDAGNode* filler = PickStallFiller(t_)) return filler;
    // Of images, the same one stays in turn.
    for (uint32_t i = 0; i < list.size(); ++i) {
      const SCInst* inst = list.At(i)->inst;
      if (t_.current && AreOfOtherImages(t_.current->inst, inst)) continue;
      if (!isFull) return list.At(i);
      bool adds = IsVectorLoad(inst);
      if (inst->opcode == op::MERGE)   // of an address
        for (const SCDAGEdge& edge : list.At(i)->succs) adds |= edge.node->inst->IsVectorMemory();
      if (!adds) return list.At(i);
    }
    return list.At(list.size() - 1);
  }

  SCScheduleTrial& t_;
  const uint32_t limit_, queueLimit_;
  uint32_t loads_ = 0, firstIssued_ = 0;
  Vector<SCInstDAGNode*> issued_;   // loads; from firstIssued_ on nobody has waited for them
};

bool IterativeSchedulingStrategy(SCScheduleTrial* trial) { return IterativeStrategy(trial).Run(); }
bool IterativeMinSchedulingStrategy(SCScheduleTrial* trial) { return IterativeStrategy(trial).RunOneByOne(); }

}  // namespace

// Registers are given out, so only waits count.
bool ScheduleLatencyPostRA(SCScheduleTrial* trial) { return RunByHeight(trial, PickEarliest); }

const SchedStrategyEntry kSchedStrategies[StrategyCount] = {
    // in the order of SchedStrategy       vector memory  scalar   local: in a row, dwords on their way
    {IdenticalSchedulingStrategy},
    {GroupSchedulingStrategy},
    {Latency1SchedulingStrategy},
    {ListSchedulingStrategy,               {{4, 16}, {1, 48}, {4, 8}}},
    {ListSchedulingStrategy,               {{4, 16}, {4, 48}, {8, 32}}},
    {ListSchedulingStrategy,               {{8, 32}, {1, 48}, {4, 8}}},
    {ListSchedulingStrategy,               {{8, 32}, {4, 48}, {8, 32}}},
    {ListSchedulingStrategy,               {{6, 24}, {1, 48}, {6, 12}}},
    {ListSchedulingStrategy,               {{4, 32}, {1, 48}, {2, 4}}},
    {ListSchedulingStrategy,               {{2, 8},  {1, 24}, {8, 32}}},
    {Latency2SchedulingStrategy},
    {IterativeSchedulingStrategy},
    {IterativeMinSchedulingStrategy},
};

}  // namespace sc
