#include "sc/core/dominators.h"

#include <utility>

namespace sc {

// ---- The trees ----------------------------------------------------------------------------------------

SCDominatorBase::SCDominatorBase(SCCFG* cfg, SCBlock::Tree tree)
    : cfg_(cfg),
      tree_(tree),
      numbers_(cfg->compiler->passArena()),
      vertex_(cfg->compiler->passArena()) {}

// Numbers the blocks by a depth-first walk, function after function.
void SCDominatorBase::Number(Vector<uint32_t>& parent) {
  struct Step {
    SCBlock* block;
    uint32_t next;   // edge to try
  };
  Vector<Step> stack(cfg_->compiler->passArena());
  auto enter = [&](SCBlock* block, uint32_t from) {
    numbers_[block->id] = vertex_.size();
    vertex_.PushBack(block);
    parent.PushBack(from);
    stack.PushBack({block, 0});
  };
  numbers_.Resize(cfg_->blockCount);
  vertex_.PushBack(nullptr);
  parent.PushBack(0);
  for (FuncRegion* function : cfg_->functions) {
    SCBlock* root = tree_ == SCBlock::PostDom ? function->exit : function->entry;
    if (numbers_[root->id]) continue;
    enter(root, 0);
    while (!stack.empty()) {
      Step& top = stack.back();
      const BlockList<SCBlock>& edges = Out(top.block);
      while (top.next < edges.size() && numbers_[edges[top.next]->id]) ++top.next;
      if (top.next < edges.size()) enter(edges[top.next], numbers_[top.block->id]);
      else stack.PopBack();
    }
  }
}

// A block's semidominator is the lowest number from which a path leads to it through higher numbers only.
// From the last block to the first, it follows from the predecessors' and what `label` gathers along the
// paths to them, which are shortened on the way. The immediate dominator is then the first block up the tree
// that isn't behind the semidominator.
void SCDominatorBase::Compute() {
  for (SCBlock* block : cfg_->blocks) Links(block) = {};
  numbers_.Clear();
  vertex_.Clear();
  Arena* arena = cfg_->compiler->passArena();
  Vector<uint32_t> parent(arena);
  Number(parent);

  const uint32_t count = vertex_.size();
  uint32_t* semi = arena->MallocArray<uint32_t>(count);
  uint32_t* label = arena->MallocArray<uint32_t>(count);      // the least semidominator up to `ancestor`
  uint32_t* ancestor = arena->MallocArray<uint32_t>(count);   // 0: not linked yet
  for (uint32_t n = 0; n < count; ++n) semi[n] = label[n] = n;
  Vector<uint32_t> path(arena);
  for (uint32_t w = count; w-- > 1;) {
    const BlockList<SCBlock>& edges = In(vertex_[w]);
    for (uint32_t i = 0; i < edges.size(); ++i) {
      uint32_t v = numbers_[edges[i]->id];
      if (!v) continue;
      for (uint32_t x = v; ancestor[x] && ancestor[ancestor[x]]; x = ancestor[x]) path.PushBack(x);
      while (!path.empty()) {
        uint32_t x = path.PopBack(), up = ancestor[x];
        if (label[up] < label[x]) label[x] = label[up];
        ancestor[x] = ancestor[up];
      }
      if (label[v] < semi[w]) semi[w] = label[v];
    }
    label[w] = semi[w];
    ancestor[w] = parent[w];
  }

  uint32_t* dominator = ancestor;
  for (uint32_t w = 1; w < count; ++w) {
    uint32_t d = parent[w];
    while (d > semi[w]) d = dominator[d];
    dominator[w] = d;
  }
  for (uint32_t w = count; w-- > 1;) {   // backwards, so that each one becomes the first child
    SCBlock* up = vertex_[dominator[w]];
    SCBlock::TreeLinks& links = Links(vertex_[w]);
    links.parent = up;
    if (up) links.sibling = Links(up).child, Links(up).child = vertex_[w];
  }
}

// ---- The index ----------------------------------------------------------------------------------------

SCLoopNest::SCLoopNest(SCCFG* cfg, bool post)
    : cfg_(cfg),
      post_(post),
      number_(cfg->compiler->passArena()),
      descendants_(cfg->compiler->passArena()),
      depth_(cfg->compiler->passArena()),
      order_(cfg->compiler->passArena()),
      shallowest_(cfg->compiler->passArena()) {}

void SCLoopNest::Build() {
  for (Vector<int32_t>* list : {&number_, &descendants_, &depth_}) {
    list->Resize(cfg_->blockCount);
    for (int32_t& value : *list) value = -1;
  }
  order_.Clear();
  shallowest_.Clear();
  for (FuncRegion* function : cfg_->functions) {
    SCBlock* root = post_ ? function->exit : function->entry;
    if (descendants_[root->id] >= 0) continue;
    int32_t depth = 0;
    for (SCBlock* block = root; block;) {
      number_[block->id] = order_.size();
      depth_[block->id] = depth;
      descendants_[block->id] = 0;
      order_.PushBack(block);
      if (SCBlock* child = Links(block).child) {
        block = child, ++depth;
        continue;
      }
      // Up to the next block with a sibling, closing the subtrees on the way.
      for (;; block = Links(block).parent, --depth) {
        descendants_[block->id] = order_.size() - 1 - number_[block->id];
        if (block == root || Links(block).sibling) break;
      }
      block = block == root ? nullptr : Links(block).sibling;
    }
  }
}

void SCLoopNest::BuildRangeMinimum() {
  Arena* arena = cfg_->compiler->passArena();
  const uint32_t count = order_.size();
  shallowest_.Clear();
  for (uint32_t width = 1; width <= count; width *= 2) {   // of the level's ranges
    uint32_t* level = arena->MallocArray<uint32_t>(count);
    for (uint32_t i = 0; i + width <= count; ++i)
      level[i] = width == 1 ? i : Shallower(shallowest_.back()[i], shallowest_.back()[i + width / 2]);
    shallowest_.PushBack(level);
  }
}

// Of the blocks after the first up to the second, the shallowest is a child of the common dominator.
SCBlock* SCLoopNest::NearestCommonDominator(SCBlock* a, SCBlock* b) const {
  if (!a || a == b) return b;
  if (descendants_[a->id] < 0 || descendants_[b->id] < 0) return nullptr;
  uint32_t first = number_[a->id], last = number_[b->id];
  if (first > last) std::swap(first, last);
  uint32_t k = 31 - __builtin_clz(last - first);
  return Links(order_[Shallower(shallowest_[k][first + 1], shallowest_[k][last + 1 - (1u << k)])]).parent;
}

// ---- On the graph -------------------------------------------------------------------------------------

void SCCFG::RebuildDominatorsAndLoops() {
  if (!hasDominators) SCDominator(this).Compute();
  hasDominators = true;
}

SCBlock* SCCFG::FindCommonDominator(const SCBlock* block) const {
  SCBlock* common = nullptr;
  for (SCBlock* pred : block->preds) {
    if (!pred->dom.parent && !pred->IsFuncEntry()) continue;   // nothing leads there
    if (!common) common = pred;
    while (common && !common->Dominates(pred)) common = common->dom.parent;
  }
  return common;
}

void SCCFG::ComputeDominanceFrontiers(Vector<Vector<SCBlock*>*>& frontiers, bool keepSelf) {
  Arena* arena = compiler->passArena();
  frontiers.Resize(blockCount);
  for (SCBlock* block : blocks) {
    if (block->preds.size() < 2) continue;
    auto walk = [&](SCBlock* runner) {
      for (; runner && runner != block->dom.parent; runner = runner->dom.parent) {
        if (runner == block && !keepSelf) return;
        Vector<SCBlock*>*& frontier = frontiers[runner->id];
        if (!frontier) frontier = new (arena) Vector<SCBlock*>(arena);
        if (!frontier->empty() && frontier->back() == block) return;   // walked from here already
        frontier->PushBack(block);
      }
    };
    for (SCBlock* pred : block->preds) walk(pred);
  }
}

}  // namespace sc
