// Groups: loads that should be issued in a row, behind what only they read.
//
//     v4 = a + 16              v4 = a + 16
//     v5 = load v4             v6 = a + 32
//     v7 = v5 * 3        →     v5 = load v4           loads of similar images go together, others stand alone with the
//     v6 = a + 32              v8 = load v6           computation of their addresses
//     v8 = load v6             v7 = v5 * 3
//
// A group binds nothing: strategies that go by groups begin one when all that it needs from outside is there, and then
// take its instructions first.
#include <algorithm>

#include "sc/core/inst_classes.h"
#include "sc/opt/order/trial.h"

namespace sc {
namespace {

constexpr uint32_t kMostMembers = 32, kMostImages = 8, kMostImageDwords = 24, kMostReaders = 16;

uint32_t DwordsOf(const SCInst* inst) { return inst->GetDst() ? (inst->GetDst()->size + 3) / 4 : 0; }
bool IsImageLoad(const SCInst* inst) { return inst->IsImage() && inst->IsLoad(); }

// Of the same image, read in the same way.
bool AreSimilar(const SCInst* a, const SCInst* b) {
  auto reads = [](const SCInst* inst, int32_t i) { return i < 0 ? nullptr : inst->GetSrc(i); };
  return a->opcode == b->opcode && a->GetSrcCount() == b->GetSrcCount() &&
         reads(a, a->GetResourceSrcIndex()) == reads(b, b->GetResourceSrcIndex()) &&
         reads(a, a->GetSamplerSrcIndex()) == reads(b, b->GetSamplerSrcIndex());
}

class Grouping {
 public:
  explicit Grouping(SCBlockDAGInfo* dag) : dag_(*dag), images_(dag->members.arena()) {}

  void Run() {
    dag_.groups.Clear();
    dag_.members.Clear();
    for (SCInstDAGNode& node : dag_.nodes) {
      node.group = 0;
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
      if (image->group || apart > kApart || !AreSimilar(image->inst, last->inst)) continue;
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
    std::sort(dag_.members.begin() + first_, dag_.members.end(),
              [](const SCInstDAGNode* a, const SCInstDAGNode* b) { return a->index < b->index; });
    dag_.groups.PushBack({first_, count(), 0});
  }

  SCBlockDAGInfo& dag_;
  Vector<SCInstDAGNode*> images_;  // loads, in the block's order
  uint32_t first_ = 0;             // member of the group at hand
};

}  // namespace

void FormGroups(SCBlockDAGInfo* dag) {
  Grouping(dag).Run();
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

SCInstDAGNode* SCScheduleTrial::NextOfGroup(const SCInstDAGNode* node) const {
  if (!node || !node->group || dag->groups.empty()) return nullptr;
  const SCSchedGroup& group = dag->groups[node->group - 1];
  for (uint32_t i = group.first; i < group.first + group.count; ++i)
    if (dag->members[i]->listed) return dag->members[i];
  return nullptr;
}

}  // namespace sc
