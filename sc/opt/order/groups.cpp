// Groups: loads that should be issued in a row, behind what only they read.
//
//     v4 = a + 16              v4 = a + 16
//     v5 = load v4             v6 = a + 32
//     v7 = v5 * 3        →     v5 = load v4           loads of similar images go together, others stand alone with the
//     v6 = a + 32              v8 = load v6           computation of their addresses
//     v8 = load v6             v7 = v5 * 3
//
// Before a load, the value comes first that takes the most registers on its way: then only its result is kept while the
// others are computed.
//
// A group binds nothing: strategies that go by groups begin one when all that it needs from outside is there, and then
// take its instructions first.
#include <algorithm>

#include "sc/core/inst_classes.h"
#include "sc/opt/order/trial.h"

namespace sc {
namespace {

constexpr uint32_t kMostMembers = 32, kMostImages = 8, kMostImageDwords = 24, kMostReaders = 16;

uint32_t DwordsOf(const SCInst* inst) { return inst->GetDst() ? inst->GetDst()->Dwords() : 0; }
bool IsImageLoad(const SCInst* inst) { return inst->IsImage() && inst->IsLoad(); }

struct Need {
  uint32_t vector, scalar;          // dwords while the value is computed
  uint32_t vectorKept, scalarKept;  // and behind that
  bool operator>(const Need& other) const {
    return vector != other.vector ? vector > other.vector : scalar > other.scalar;
  }
};

void ComputeRegisterNeed(SCBlockDAGInfo* dag, SCInstDAGNode* node) {
  constexpr uint32_t kMostSources = 32;
  Need needs[kMostSources];
  uint32_t count = 0;
  for (const SCSource& source : node->inst->srcs()) {
    if (!source.opnd || source.opnd->IsConstant() || count == kMostSources) continue;
    const uint32_t dwords = source.Dwords();
    Need need = {source.opnd->IsVectorRegister() ? dwords : 0, source.opnd->IsScalarRegister() ? dwords : 0, 0, 0};
    need.vectorKept = need.vector, need.scalarKept = need.scalar;
    if (const SCInst* definition = source.opnd->GetDefInst())
      if (const SCInstDAGNode* producer = dag->NodeOf(definition); producer && producer->succs.count == 1)
        need.vector = std::max<uint32_t>(need.vector, producer->vectorNeed),
        need.scalar = std::max<uint32_t>(need.scalar, producer->scalarNeed);
    needs[count++] = need;
  }
  std::sort(needs, needs + count, [](const Need& a, const Need& b) { return a > b; });
  const SCOperand* result = node->inst->GetDst();
  const uint32_t dwords = DwordsOf(node->inst);
  uint32_t vector = result && result->IsVectorRegister() ? dwords : 0, vectorHeld = 0,
           scalar = result && result->IsScalarRegister() ? dwords : 0, scalarHeld = 0;
  for (uint32_t i = 0; i < count; ++i) {
    vector = std::max(vector, needs[i].vector + vectorHeld), vectorHeld += needs[i].vectorKept;
    scalar = std::max(scalar, needs[i].scalar + scalarHeld), scalarHeld += needs[i].scalarKept;
  }
  node->vectorNeed = std::min(vector, 0xFFFFu), node->scalarNeed = std::min(scalar, 0xFFFFu);
}

class Grouping {
 public:
  explicit Grouping(SCBlockDAGInfo* dag) : dag_(*dag), images_(dag->members.arena()) {}

  void Run() {
    dag_.groups.Clear();
    dag_.members.Clear();
    for (SCInstDAGNode& node : dag_.nodes) {
      node.group = 0;
      ComputeRegisterNeed(&dag_, &node);
      if (IsImageLoad(node.inst)) images_.PushBack(&node);
    }
    for (uint32_t i = dag_.nodes.size(); i--;) {
      SCInstDAGNode& node = dag_.nodes[i];
      if (node.group) continue;
      const bool isLocal = node.inst->IsDataShare() && !node.inst->As<SCInstDataShare>()->gds;
      if (!node.inst->IsKill() && !(node.inst->IsLoad() && (node.inst->IsVectorMemory() || isLocal))) continue;
      first_ = dag_.members.size();
      Join(&node);
      if (IsImageLoad(node.inst)) AddImages(&node);
      for (uint32_t m = first_; m < dag_.members.size(); ++m) AddProducers(dag_.members[m]);
      Finish();
    }
  }

 private:
  uint32_t count() const { return dag_.members.size() - first_; }
  void Join(SCInstDAGNode* node) {
    node->group = dag_.groups.size() + 1;
    dag_.members.PushBack(node);
  }

  // Earlier ones that may be issued at about the same time.
  void AddImages(const SCInstDAGNode* last) {
    constexpr uint32_t kApart = 160;  // cycles
    uint32_t dwords = DwordsOf(last->inst);
    while (!images_.empty() && images_.back()->index >= last->index) images_.PopBack();
    for (uint32_t i = images_.size(), tried = 0; i-- && tried < kMostMembers; ++tried) {
      SCInstDAGNode* image = images_[i];
      const uint32_t apart = std::max(image->height, last->height) - std::min(image->height, last->height);
      if (image->group || apart > kApart || !SCSchedSimilarImageLoads(image->inst, last->inst)) continue;
      if (count() == kMostImages || dwords >= kMostImageDwords) return;
      dwords += DwordsOf(image->inst);
      Join(image);
    }
  }

  // What is computed for the group alone.
  void AddProducers(const SCInstDAGNode* member) {
    for (const SCDAGEdge& edge : member->preds) {
      SCInstDAGNode* producer = edge.node;
      if (edge.kind != SCDAGEdgeKind::Data || producer->group || count() == kMostMembers) continue;
      if (!producer->inst->IsAluOrCopy() && producer->inst->opcode != op::S_LOAD_DWORD) continue;
      bool isOwn = producer->succs.count <= kMostReaders;
      for (const SCDAGEdge& reader : producer->succs) isOwn = isOwn && reader.node->group == member->group;
      if (isOwn) Join(producer);
    }
  }

  void Finish() {
    if (count() == 1) {
      dag_.members.PopBack()->group = 0;
      return;
    }
    SCInstDAGNode** members = dag_.members.begin() + first_;
    std::sort(members, members + count(),
              [](const SCInstDAGNode* a, const SCInstDAGNode* b) { return a->index < b->index; });
    SCInstDAGNode* order[kMostMembers];
    uint32_t placed = 0;
    for (uint32_t i = 0; i < count(); ++i) members[i]->listed = false;
    for (uint32_t i = 0; i < count(); ++i)
      if (members[i]->inst->IsLoad() || members[i]->inst->IsKill()) Place(members[i], order, &placed);
    for (uint32_t i = 0; i < count(); ++i) Place(members[i], order, &placed);
    for (uint32_t i = 0; i < count(); ++i) members[i] = order[i], order[i]->listed = false;
    dag_.groups.PushBack({first_, count(), 0, false});
  }

  // Behind what it needs of the group.
  static void Place(SCInstDAGNode* node, SCInstDAGNode** order, uint32_t* placed) {
    if (node->listed) return;
    node->listed = true;
    for (;;) {
      SCInstDAGNode* next = nullptr;
      for (const SCDAGEdge& edge : node->preds)
        if (edge.node->group == node->group && !edge.node->listed &&
            (!next || edge.node->vectorNeed > next->vectorNeed ||
             (edge.node->vectorNeed == next->vectorNeed && edge.node->scalarNeed > next->scalarNeed)))
          next = edge.node;
      if (!next) break;
      Place(next, order, placed);
    }
    order[(*placed)++] = node;
  }

  SCBlockDAGInfo& dag_;
  Vector<SCInstDAGNode*> images_;  // loads, in the block's order
  uint32_t first_ = 0;             // member of the group at hand
};

}  // namespace

void FormGroups(SCBlockDAGInfo* dag) {
  if (dag->compiler->hasRegisters) FormMarkerGroups(dag);
  else Grouping(dag).Run();
  for (const SCInstDAGNode& node : dag->nodes)
    for (const SCDAGEdge& edge : node.succs)
      if (edge.node->group && edge.node->group != node.group) ++dag->groups[edge.node->group - 1].open;
}

// ---- While an order is made

void SCScheduleTrial::OpenGroups() {
  if (dag->groups.empty()) return;
  for (const SCDAGEdge& edge : current->succs)
    if (edge.node->group && edge.node->group != current->group) --dag->groups[edge.node->group - 1].open;
}

SCInstDAGNode* SCScheduleTrial::NextOfClause() const {
  if (!current || !current->group || dag->groups.empty()) return nullptr;
  const SCSchedGroup& group = dag->groups[current->group - 1];
  if (!group.isClause || current == dag->members[group.first + group.count - 1]) return nullptr;
  return &dag->nodes[current->index + 1];
}

SCInstDAGNode* SCScheduleTrial::NextOfGroup(const SCInstDAGNode* node) const {
  if (!node || !node->group || dag->groups.empty()) return nullptr;
  const SCSchedGroup& group = dag->groups[node->group - 1];
  for (uint32_t i = group.first; i < group.first + group.count; ++i)
    if (dag->members[i]->listed) return dag->members[i];
  return nullptr;
}

}  // namespace sc
