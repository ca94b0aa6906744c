// Which block must be passed to reach another: three trees, stored in the blocks.
//
//     SCDominator(cfg).Compute();        block->dom       along successors, from each function's entry
//     SCPostDominator(cfg).Compute();    block->postDom   along predecessors, from each function's exit
//     SCDominatorSeq(cfg).Compute();     block->seqDom    as dom, with the extra edges behind the ordinary ones
//
// A diamond h → t, f → j is numbered h 1, t 2, j 3, f 4, and h's children are t, j, f: children follow the
// order of the depth-first walk. Compute clears the tree's old links first.
#ifndef SC_CORE_DOMINATORS_H
#define SC_CORE_DOMINATORS_H

#include "sc/core/cfg.h"

namespace sc {

class SCDominatorBase {
 public:
  void Compute();

  uint32_t GetCount() const { return vertex_.size() - 1; }              // blocks that the walk reached
  uint32_t GetNumber(const SCBlock* block) const {                      // from 1; 0: not reached
    return block->id < numbers_.size() ? numbers_[block->id] : 0;
  }
  const Vector<SCBlock*>& GetPostOrder() const { return postOrder_; }   // in the order in which the walk left them

 protected:
  enum Tree { Dom, PostDom, SeqDom };
  SCDominatorBase(SCCFG* cfg, Tree tree);

 private:
  SCBlock::TreeLinks& Links(SCBlock* block) const {
    return tree_ == Dom ? block->dom : tree_ == PostDom ? block->postDom : block->seqDom;
  }

  SCCFG* cfg_;
  Tree tree_;
  Vector<uint32_t> numbers_;      // by block id
  Vector<SCBlock*> vertex_;       // by number; entry 0 is null
  Vector<SCBlock*> postOrder_;
};

class SCDominator : public SCDominatorBase {
 public:
  explicit SCDominator(SCCFG* cfg) : SCDominatorBase(cfg, Dom) {}
};
class SCPostDominator : public SCDominatorBase {
 public:
  explicit SCPostDominator(SCCFG* cfg) : SCDominatorBase(cfg, PostDom) {}
};
class SCDominatorSeq : public SCDominatorBase {
 public:
  explicit SCDominatorSeq(SCCFG* cfg) : SCDominatorBase(cfg, SeqDom) {}
};

// Answers in constant time what the links answer by walking. Built over the (post-)dominator tree as it
// stands; stale after any edit.
class SCLoopNest {
 public:
  explicit SCLoopNest(SCCFG* cfg, bool post = false);

  void Build();
  void BuildRangeMinimum();   // after Build; NearestCommonDominator needs it

  bool IsDfsAncestor(const SCBlock* a, const SCBlock* b) const {   // a is b or (post-)dominates it
    int32_t first = preOrder_[a->id], n = preOrder_[b->id];
    return first <= n && n <= first + descendants_[a->id];
  }
  int32_t GetDepth(const SCBlock* block) const { return depth_[block->id]; }   // 0: a root
  SCBlock* NearestCommonDominator(SCBlock* a, SCBlock* b) const;   // b when a is null

 private:
  int32_t RangeMinimum(int32_t i, int32_t j) const;   // the shallowest place of the tour from i to j

  SCCFG* cfg_;
  bool post_;
  // By block id
  Vector<int32_t> preOrder_;
  Vector<int32_t> descendants_;
  Vector<int32_t> firstPosition_;   // in the tour
  Vector<int32_t> depth_;
  // A walk along the tree that passes a parent between any two of its children
  Vector<SCBlock*> tour_;
  Vector<int32_t> tourDepth_;
  Vector<int32_t*> minimum_;        // level k: by place, the shallowest of the next 2^k
};

}  // namespace sc

#endif
