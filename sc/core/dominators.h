// Which block must be passed to reach another: two trees, stored in the blocks.
//
//     SCDominator(cfg).Compute();        Dom       along successors, from each function's entry
//     SCPostDominator(cfg).Compute();    PostDom   along predecessors, from each function's exit
//
// A diamond h → t, f → j is numbered h 1, t 2, j 3, f 4, and h's children are t, j, f: children follow the
// order of the depth-first walk. Compute clears the tree's old links first.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

class SCDominatorBase {
 public:
  void Compute();

 protected:
  SCDominatorBase(SCCFG* cfg, SCBlock::Tree tree);

 private:
  const BlockList<SCBlock>& Out(const SCBlock* block) const {
    return tree_ == SCBlock::PostDom ? block->preds : block->succs;
  }
  const BlockList<SCBlock>& In(const SCBlock* block) const {
    return tree_ == SCBlock::PostDom ? block->succs : block->preds;
  }
  SCBlock::TreeLinks& Links(SCBlock* block) const { return block->Links(tree_); }
  void Number(Vector<uint32_t>& parent);

  SCCFG* cfg_;
  SCBlock::Tree tree_;
  Vector<uint32_t> numbers_;      // by block id
  Vector<SCBlock*> vertex_;       // by number; entry 0 is null
};

class SCDominator : public SCDominatorBase {
 public:
  explicit SCDominator(SCCFG* cfg) : SCDominatorBase(cfg, SCBlock::Dom) {}
};
class SCPostDominator : public SCDominatorBase {
 public:
  explicit SCPostDominator(SCCFG* cfg) : SCDominatorBase(cfg, SCBlock::PostDom) {}
};

// All that `root` dominates, itself first: `enter` where the walk comes to a block, `leave` behind all that this one
// dominates. So what `enter` notes and `leave` takes back is there for exactly the blocks below.
template <class Enter, class Leave>
void WalkDominated(SCBlock* root, Enter enter, Leave leave) {
  for (SCBlock* block = root;; block = block->dom.sibling) {
    for (enter(block); block->dom.child; enter(block)) block = block->dom.child;
    for (leave(block); block != root && !block->dom.sibling; leave(block)) block = block->dom.parent;
    if (block == root) return;
  }
}

// Answers in constant time what the links answer by walking. Built over the (post-)dominator tree as it
// stands; stale after any edit. A block outside the tree dominates itself alone.
class SCLoopNest {
 public:
  explicit SCLoopNest(SCCFG* cfg, bool post = false);

  void Build();
  void BuildRangeMinimum();   // after Build; NearestCommonDominator needs it

  bool IsDfsAncestor(const SCBlock* a, const SCBlock* b) const {   // a is b or (post-)dominates it
    int32_t first = number_[a->id], n = number_[b->id];
    return a == b || (first <= n && n <= first + descendants_[a->id]);
  }
  // b when a is null; null between the trees of two functions.
  SCBlock* NearestCommonDominator(SCBlock* a, SCBlock* b) const;

 private:
  const SCBlock::TreeLinks& Links(SCBlock* block) const { return block->Links(post_ ? SCBlock::PostDom : SCBlock::Dom); }
  uint32_t Shallower(uint32_t a, uint32_t b) const {
    return depth_[order_[b]->id] < depth_[order_[a]->id] ? b : a;
  }

  SCCFG* cfg_;
  bool post_;
  // By block id; -1: not in the tree
  Vector<int32_t> number_;          // in the tree's pre-order, from 0
  Vector<int32_t> descendants_;
  Vector<int32_t> depth_;
  Vector<SCBlock*> order_;          // by number
  Vector<uint32_t*> shallowest_;    // level k, by number: the one nearest the root of the next 2^k
};

}  // namespace sc
