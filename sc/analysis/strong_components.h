// A walk over the loops of a graph whose nodes are blocks or instructions.
//
// Nodes that reach each other form a component: a loop, or what a loop carries from round to round. The walk hands each
// one to its subclass as soon as it is complete, after all that its edges lead to. The subclass says what an edge is:
// predecessors bring blocks in the order in which they run, definitions of sources bring values before their readers.
//
//     struct Loops : SCC_BASE<SCBlock> {
//       Loops(SCCFG* cfg) : SCC_BASE(cfg->compiler), cfg_(cfg) {}
//       void Prepare() override { SetNodeCount(cfg_->blockCount); }
//       void VisitAll() override { for (SCBlock* block : cfg_->blocks) Visit(block); }
//       int32_t LastEdgeIndex(SCBlock* block) const override { return int32_t(block->preds.size()) - 1; }
//       SCBlock* EdgeTarget(SCBlock* block, int32_t i) const override { return block->preds[i]; }
//       void ProcessSCC() override { … members … }
//     };
//
// One depth-first path is followed at a time. An edge back into it joins all from there on into one component, so the
// boundaries between components on the path are a stack, too, from which such an edge takes the upper ones.
#pragma once

#include "sc/core/compiler.h"

namespace sc {

template <class Node>
class SCC_BASE {
 public:
  void Run() {
    Prepare();
    VisitAll();
  }

  // All components that the root reaches and that no walk has reported yet.
  void Visit(Node* root) {
    if (!dfsNumber[root->id]) Enter(root);
    while (!path_.empty()) {
      Step& step = path_.back();
      if (step.edge < 0) {
        Node* node = path_.PopBack().node;
        if (rootStack_.back() == dfsNumber[node->id]) Complete();
        continue;
      }
      const int32_t edge = step.edge--;
      if (!FollowEdge(step.node, edge)) continue;
      Node* target = EdgeTarget(step.node, edge);
      const int32_t number = dfsNumber[target->id];
      if (!number) Enter(target);
      else
        while (number < rootStack_.back()) rootStack_.PopBack();
    }
  }

 protected:
  explicit SCC_BASE(Compiler* compiler)
      : members(compiler->passArena()), dfsNumber(compiler->passArena()), nodeStack_(compiler->passArena()),
        rootStack_(compiler->passArena()), path_(compiler->passArena()) {}

  // ---- The graph
  virtual void Prepare() = 0;                                 // calls SetNodeCount
  virtual void VisitAll() = 0;                                // calls Visit for each root
  virtual int32_t LastEdgeIndex(Node* node) const = 0;        // -1: none
  virtual Node* EdgeTarget(Node* node, int32_t i) const = 0;
  virtual bool FollowEdge(Node*, int32_t) const { return true; }

  // ---- What becomes of a component
  virtual void ProcessSCC() = 0;
  // The member that was found first comes last. A subclass may place them otherwise.
  virtual void AddToSCC(Node* node, uint32_t /*index*/, uint32_t /*size*/) { members.PushBack(node); }

  // All ids lie below it; no node has been visited.
  void SetNodeCount(uint32_t count) {
    dfsNumber.Clear();
    dfsNumber.Resize(count);
    componentCounter = count + 1;
  }

  Vector<Node*> members;          // of the component that is being processed
  Vector<int32_t> dfsNumber;      // by id: 0 not visited; its place on the path, from 1; or its component, above these
  int32_t componentCounter = 0;   // the last component's number

 private:
  struct Step {
    Node* node;
    int32_t edge;   // to follow next; from the last one down
  };

  void Enter(Node* node) {
    nodeStack_.PushBack(node);
    dfsNumber[node->id] = nodeStack_.size();
    rootStack_.PushBack(nodeStack_.size());
    path_.PushBack({node, LastEdgeIndex(node)});
  }

  void Complete() {
    const uint32_t first = rootStack_.PopBack() - 1, size = nodeStack_.size() - first;
    members.Clear();
    ++componentCounter;
    for (uint32_t i = 0; i < size; ++i) {
      Node* member = nodeStack_.PopBack();
      dfsNumber[member->id] = componentCounter;
      AddToSCC(member, i, size);
    }
    ProcessSCC();
  }

  Vector<Node*> nodeStack_;       // on the path, and not in a component yet
  Vector<int32_t> rootStack_;     // where the components that are still open begin in it
  Vector<Step> path_;
};

}  // namespace sc
