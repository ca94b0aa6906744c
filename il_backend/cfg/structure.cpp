/*
 * Turns a graph of basic blocks into a list of structured steps. Run first learns the graph
 * (order, dominators, loops), then gives each block a place, inside the branch that leads to it or
 * behind a block or loop, and numbers the places in the order of writing. Tree, Loop, Block and Go
 * then emit the steps. A jump that is no break, continue or fall-through sets a selector to its
 * target's number, and guards on the way skip places with smaller numbers. A cycle with a second
 * entry can't be expressed and makes Run fail.
 */
#include "il_backend/cfg/structure.h"

#include <algorithm>

namespace vtc::il {
namespace {

constexpr int32_t kNone = FlowBlock::kNone;

// An object serves one Run: order_ and numbered_, for instance, are filled without being cleared
// first.
class Structurer {
 public:
  // exit_ is one past the real blocks, and count_ includes it. The fields must stay declared in
  // this order, as count_ is computed from exit_.
  Structurer(const std::vector<FlowBlock>& blocks, std::vector<FlowStep>* steps)
      : blocks_(blocks), exit_(int32_t(blocks.size())), count_(exit_ + 1), steps_(*steps) {}

  bool Run() {
    FindOrder();
    FindDominators();
    if (!FindLoops()) return false;
    LayOut();
    PlaceBlocks();
    NumberAgain();
    steps_.clear();
    Add(FlowStep::SetSelector, -1, 0);
    Tree(0, number_[exit_]);
    DropNeedlessResets();
    return true;
  }

 private:
  // All returns go to one block, which has no code.
  std::vector<int32_t> SuccessorsOf(int32_t block) const {
    if (block == exit_) return {};
    const FlowBlock& b = blocks_[block];
    if (b.next == kNone && b.taken == kNone) return {exit_};
    if (b.taken == kNone || b.taken == b.next) return {b.next};
    // The taken way has index 0 and the next block index 1; Block chooses between BreakIf and
    // BreakIfNot by that, and between If and IfNot.
    return {b.taken, b.next};
  }

  // ---- What the graph is like

  // Blocks that can be reached, each before what only it leads to: reverse postorder.
  void FindOrder() {
    rank_.assign(count_, -1);
    std::vector<std::pair<int32_t, uint32_t>> open = {{0, 0}};
    std::vector<char> seen(count_);
    seen[0] = true;
    while (!open.empty()) {
      auto& [block, next] = open.back();
      const std::vector<int32_t> successors = SuccessorsOf(block);
      if (next == successors.size()) {
        // A block is listed once all its successors are done. If 0 branches to 1 (taken) and 2,
        // and both go on to 3, they finish as 3, 1, 2, 0, which reversed is 0, 2, 1, 3.
        order_.push_back(block);
        open.pop_back();
        continue;
      }
      const int32_t successor = successors[next++];
      // push_back may move the stack and leave `block` and `next` dangling, so nothing uses them
      // after it.
      if (!seen[successor]) seen[successor] = true, open.push_back({successor, 0});
    }
    std::reverse(order_.begin(), order_.end());
    for (uint32_t i = 0; i < order_.size(); ++i) rank_[order_[i]] = i;
    predecessors_.resize(count_);
    for (int32_t block : order_)
      for (int32_t successor : SuccessorsOf(block)) predecessors_[successor].push_back(block);
  }

  // Repeats until nothing changes. A block's dominator is where the walks up from its predecessors
  // meet; the one with the higher rank steps up. In the example of FindOrder, 1 and 2 meet at 0,
  // so 0 dominates 3.
  void FindDominators() {
    dominator_.assign(count_, kNone);
    dominator_[0] = 0;
    for (bool changed = true; changed;) {
      changed = false;
      for (int32_t block : order_) {
        if (!block) continue;
        int32_t found = kNone;
        for (int32_t p : predecessors_[block]) {
          if (dominator_[p] == kNone) continue;
          for (int32_t other = p; found != kNone && other != found;) {
            while (rank_[other] > rank_[found]) other = dominator_[other];
            while (rank_[found] > rank_[other]) found = dominator_[found];
          }
          if (found == kNone) found = p;
        }
        if (dominator_[block] != found) dominator_[block] = found, changed = true;
      }
    }
    // A block dominates what lies between its two numbers in a walk over the tree.
    std::vector<std::vector<int32_t>> children(count_);
    for (int32_t block : order_)
      if (block) children[dominator_[block]].push_back(block);
    enter_.assign(count_, 0), leave_.assign(count_, 0);
    int32_t time = 0;
    std::vector<std::pair<int32_t, uint32_t>> open = {{0, 0}};
    while (!open.empty()) {
      auto& [block, next] = open.back();
      if (!next) enter_[block] = time++;
      if (next == children[block].size()) {
        leave_[block] = time;
        open.pop_back();
      } else {
        const int32_t child = children[block][next++];
        open.push_back({child, 0});
      }
    }
  }
  bool Dominates(int32_t a, int32_t b) const { return enter_[a] <= enter_[b] && enter_[b] < leave_[a]; }

  // A loop is named by its header. loop_[b]: the innermost one around b; a header's is its own, parent_[h] the next.
  bool FindLoops() {
    loop_.assign(count_, kNone), parent_.assign(count_, kNone), isHeader_.assign(count_, false);
    // Goes from the last block to the first, so inner loops are known before the loops around
    // them.
    for (auto header = order_.rbegin(); header != order_.rend(); ++header) {
      std::vector<int32_t> work;
      for (int32_t p : predecessors_[*header]) {
        if (rank_[p] < rank_[*header]) continue;
        // The edge goes back to a block that can be bypassed, so the cycle has a second entry and
        // no single header.
        if (!Dominates(*header, p)) return false;
        work.push_back(p);
        isHeader_[*header] = true;
      }
      if (!isHeader_[*header]) continue;
      while (!work.empty()) {
        int32_t block = work.back();
        work.pop_back();
        // A block that already belongs to an inner loop stands for that whole loop: the outermost
        // one found so far gets this header as parent, and the search goes on from that loop's own
        // header.
        int32_t outermost = loop_[block];
        while (outermost != kNone && parent_[outermost] != kNone && outermost != *header) outermost = parent_[outermost];
        if (outermost == *header) continue;
        if (outermost == kNone) loop_[block] = *header;
        else parent_[outermost] = *header, block = outermost;
        if (block == *header) continue;
        for (int32_t p : predecessors_[block])
          if (rank_[p] < rank_[block] || !Dominates(block, p)) work.push_back(p);
      }
      loop_[*header] = *header;
    }
    return true;
  }
  // The loop in which a block stands as a whole: around a header's own loop.
  int32_t Around(int32_t block) const { return isHeader_[block] ? parent_[block] : loop_[block]; }
  bool IsWithin(int32_t loop, int32_t outer) const {
    while (loop != kNone && loop != outer) loop = parent_[loop];
    return loop == outer;
  }

  // ---- Numbers

  // In each loop, its blocks and inner loops, each behind all that leads to it.
  void LayOut() {
    std::vector<std::vector<int32_t>> after(2 * count_);     // items: blocks, and count_ + header for loops
    // What stands for a block at the level of `outer`: the block itself, or the loop directly
    // inside `outer` that holds it.
    auto itemIn = [this](int32_t block, int32_t outer) {
      if (loop_[block] == outer) return block;
      int32_t loop = loop_[block];
      while (parent_[loop] != outer) loop = parent_[loop];
      return count_ + loop;
    };
    for (int32_t block : order_)
      for (int32_t successor : SuccessorsOf(block)) {
        if (rank_[successor] <= rank_[block] && Dominates(successor, block)) continue;
        // Each edge counts at the innermost level that holds both ends. With count_ = 10, an edge
        // from block 4 in loop 3 to block 7 outside all loops becomes 13 → 7, so 7 comes behind
        // the whole loop.
        int32_t common = loop_[block];
        while (!IsWithin(loop_[successor], common)) common = parent_[common];
        after[itemIn(block, common)].push_back(itemIn(successor, common));
      }
    number_.assign(count_, 0), end_.assign(count_, 0);
    Number(isHeader_[0] ? count_ : 0, after);
    number_[exit_] = ++last_;                                // behind everything, reached or not
  }

  // Numbers one level in reverse postorder and goes into a loop when its turn comes; the loop's
  // end gets its number after all of the contents.
  void Number(int32_t first, const std::vector<std::vector<int32_t>>& after) {
    std::vector<int32_t> items;
    std::vector<std::pair<int32_t, uint32_t>> open = {{first, 0}};
    if (numbered_.empty()) numbered_.assign(2 * count_, false);
    numbered_[first] = true;
    while (!open.empty()) {
      auto& [item, next] = open.back();
      if (next == after[item].size()) {
        items.push_back(item);
        open.pop_back();
        continue;
      }
      const int32_t successor = after[item][next++];
      if (!numbered_[successor]) numbered_[successor] = true, open.push_back({successor, 0});
    }
    for (auto item = items.rbegin(); item != items.rend(); ++item) {
      if (*item < count_) {
        number_[*item] = ++last_;
      } else {
        Number(*item - count_, after);
        end_[*item - count_] = ++last_;
      }
    }
  }

  // ---- Places

  void PlaceBlocks() {
    inside_.assign(count_, false), behind_.resize(count_), behindLoop_.resize(count_);
    for (int32_t block : order_) {
      if (!block || block == exit_) continue;                // the exit is the end of it all
      uint32_t forward = 0;
      int32_t from = kNone;
      for (int32_t p : predecessors_[block])
        if (!isHeader_[block] || !Dominates(block, p)) ++forward, from = p;
      const int32_t around = Around(block), dominator = dominator_[block];
      // One forward way in, from the same loop: the block can be written right in that branch. In
      // the example of FindOrder, 1 and 2 stand inside, and the join 3 goes behind 0.
      inside_[block] = forward == 1 && loop_[from] == around;
      if (inside_[block]) continue;
      if (loop_[dominator] == around) {
        behind_[dominator].push_back(block);
      } else {
        // The dominator is in a deeper loop, so the block goes behind the outermost loop that is
        // left on the way.
        int32_t left = loop_[dominator];
        while (parent_[left] != around) left = parent_[left];
        behindLoop_[left].push_back(block);
      }
    }
    auto byNumber = [this](int32_t a, int32_t b) { return number_[a] < number_[b]; };
    for (auto* lists : {&behind_, &behindLoop_})
      for (std::vector<int32_t>& list : *lists) std::sort(list.begin(), list.end(), byNumber);
  }

  // By the places: what stands further back has the larger number.
  void NumberAgain() {
    enum Task { Visit, Enter, End };
    // What is to come first is pushed last: a block, its arms, what is behind it; for a loop then
    // its end and what is behind the loop. The example of FindOrder gives 0, 1, 2, 3 the numbers 1
    // to 4. Numbers start at 1, so a selector of 0 lies before every place.
    std::vector<std::pair<Task, int32_t>> tasks = {{Visit, 0}};
    last_ = 0;
    while (!tasks.empty()) {
      const auto [task, block] = tasks.back();
      tasks.pop_back();
      auto push = [&tasks](const std::vector<int32_t>& list) {
        for (auto b = list.rbegin(); b != list.rend(); ++b) tasks.push_back({Visit, *b});
      };
      if (task == End) {
        end_[block] = ++last_;
      } else if (task == Visit && isHeader_[block]) {
        push(behindLoop_[block]);
        tasks.push_back({End, block}), tasks.push_back({Enter, block});
      } else {
        number_[block] = ++last_;
        push(behind_[block]);
        std::vector<int32_t> arms;
        for (int32_t successor : SuccessorsOf(block))
          if (successor && inside_[successor] && dominator_[successor] == block) arms.push_back(successor);
        push(arms);
      }
    }
    number_[exit_] = ++last_;
  }

  // ---- Steps

  void Add(FlowStep::Kind kind, int32_t block = -1, uint32_t value = 0) { steps_.push_back({kind, block, value}); }

  struct OpenLoop {
    int32_t header;
    uint32_t follow;          // the number of what comes behind it
    uint32_t furthest = 0;    // … of the furthest place that it is left for
  };

  // A block with all that it dominates. `follow` is the number of what comes next.
  void Tree(int32_t block, uint32_t follow) {
    uint32_t guards = 0;
    for (bool opened = false;;) {
      const bool opens = isHeader_[block] && !opened;
      const std::vector<int32_t>& rest = opens ? behindLoop_[block] : behind_[block];
      const uint32_t next = rest.empty() ? follow : number_[rest[0]];
      if (opens) {
        Loop(block, next);
      } else {
        const std::vector<int32_t> successors = SuccessorsOf(block);
        // Straight runs are written without recursion. The number test keeps out an edge back to
        // an open header.
        if (rest.empty() && successors.size() == 1 && inside_[successors[0]] && number_[successors[0]] > number_[block]) {
          Add(FlowStep::Code, block);
          block = successors[0], opened = false;
          continue;
        }
        Block(block, next);
      }
      if (rest.empty()) break;
      for (size_t i = 0; i + 1 < rest.size(); ++i) {
        const bool guarded = Guard(rest[i]);
        Tree(rest[i], number_[rest[i + 1]]);
        if (guarded) Add(FlowStep::EndIf);
      }
      // The last part takes another round instead of recursion. Its guard stays open until the
      // end, since all that is written later belongs under it.
      block = rest.back(), opened = false;
      guards += Guard(block);
    }
    for (; guards; --guards) Add(FlowStep::EndIf);
  }

  // Who jumped further doesn't come here.
  bool Guard(int32_t block) {
    // If no step so far jumps past this place, the selector can't hold a larger number and no test
    // is needed. furthest_ never shrinks, so a test may be superfluous but isn't left out.
    if (furthest_ <= number_[block]) return false;
    Add(FlowStep::IfReached, -1, number_[block]);
    return true;
  }

  void Loop(int32_t header, uint32_t follow) {
    open_.push_back({header, follow});
    Add(FlowStep::Loop);
    // Each round starts with a clear selector, or a number from the round before would skip
    // blocks. DropNeedlessResets counts on this step being right behind Loop.
    Add(FlowStep::SetSelector, -1, 0);
    // The header's own tree, as of any other block.
    const std::vector<int32_t>& rest = behind_[header];
    Block(header, rest.empty() ? end_[header] : number_[rest[0]]);
    for (size_t i = 0; i < rest.size(); ++i) {
      const bool guarded = Guard(rest[i]);
      Tree(rest[i], i + 1 < rest.size() ? number_[rest[i + 1]] : end_[header]);
      if (guarded) Add(FlowStep::EndIf);
    }
    Add(FlowStep::EndLoop);
    const OpenLoop left = open_.back();
    open_.pop_back();
    if (open_.empty()) return;
    OpenLoop& outer = open_.back();
    // Targets up to the outer loop's end are reached by guards within it. One further out has to
    // leave the outer loop as well, and is noted there so that the next loop out does the same.
    if (left.furthest <= end_[outer.header]) return;
    Add(FlowStep::BreakIfBeyond, -1, end_[outer.header]);
    outer.furthest = std::max(outer.furthest, left.furthest);
  }

  enum class Way { Nothing, Break, Continue, Other };
  Way WayTo(int32_t target, uint32_t follow) const {
    if (inside_[target] && !IsOpen(target)) return Way::Other;
    const uint32_t number = NumberOf(target);
    // At the end of a loop's body this also covers the way back to its header, as the loop's end
    // is what follows there.
    if (number == follow) return Way::Nothing;
    if (open_.empty()) return Way::Other;
    if (target == open_.back().header) return Way::Continue;
    return number > end_[open_.back().header] && number == open_.back().follow ? Way::Break : Way::Other;
  }
  bool IsOpen(int32_t header) const {
    return isHeader_[header] &&
           std::any_of(open_.begin(), open_.end(), [header](const OpenLoop& loop) { return loop.header == header; });
  }
  // To go on with an open loop is to go to its end.
  uint32_t NumberOf(int32_t target) const { return IsOpen(target) ? end_[target] : number_[target]; }

  void Block(int32_t block, uint32_t follow) {
    Add(FlowStep::Code, block);
    const std::vector<int32_t> successors = SuccessorsOf(block);
    if (successors.size() == 1) return Go(successors[0], follow);
    const Way ways[2] = {WayTo(successors[0], follow), WayTo(successors[1], follow)};
    for (uint32_t i : {0, 1}) {                              // leaves at once
      if (ways[i] != Way::Break && ways[i] != Way::Continue) continue;
      const FlowStep::Kind kinds[2][2] = {{FlowStep::BreakIf, FlowStep::BreakIfNot}, {FlowStep::ContinueIf, FlowStep::ContinueIfNot}};
      Add(kinds[ways[i] == Way::Continue][i], block);
      return Go(successors[1 - i], follow);
    }
    const bool first = ways[0] != Way::Nothing, second = ways[1] != Way::Nothing;
    if (!first && !second) return;
    Add(first ? FlowStep::If : FlowStep::IfNot, block);
    if (first) Go(successors[0], follow);
    if (first && second) Add(FlowStep::Else);
    if (second) Go(successors[1], follow);
    Add(FlowStep::EndIf);
  }

  void Go(int32_t target, uint32_t follow) {
    switch (WayTo(target, follow)) {
      case Way::Nothing: return;
      case Way::Break: return Add(FlowStep::Break);
      case Way::Continue: return Add(FlowStep::Continue);
      case Way::Other: break;
    }
    if (inside_[target] && !IsOpen(target)) return Tree(target, follow);
    // The target stands elsewhere. Within the innermost loop the selector alone is enough, as
    // guards skip up to it; beyond the loop's end a break is needed too, and Loop then passes the
    // jump on. An open outer header counts by its loop's end, so a continue of an outer loop also
    // goes this way.
    const uint32_t number = NumberOf(target);
    Add(FlowStep::SetSelector, -1, number);
    furthest_ = std::max(furthest_, number);
    if (open_.empty() || number <= end_[open_.back().header]) return;
    open_.back().furthest = std::max(open_.back().furthest, number);
    Add(FlowStep::Break);
  }

  // The selector starts at 0, in each round of a loop again, where anyone sets it.
  void DropNeedlessResets() {
    std::vector<size_t> resets = {0};                        // of the loops that are open
    std::vector<char> needed = {false}, drop(steps_.size());
    for (size_t i = 1; i < steps_.size(); ++i) {
      const FlowStep& step = steps_[i];
      if (step.kind == FlowStep::Loop) {
        // The increment steps over the loop's own reset, which would otherwise count as a use of
        // the selector.
        resets.push_back(++i), needed.push_back(false);
      } else if (step.kind == FlowStep::EndLoop) {
        drop[resets.back()] = !needed.back();
        const bool inner = needed.back();
        resets.pop_back(), needed.pop_back();
        // An inner loop may leave a number behind that the outer loop's next round must clear.
        needed.back() |= inner;
      } else if (step.kind == FlowStep::SetSelector) {
        needed.back() = true;
      }
    }
    drop[0] = !needed[0];
    size_t kept = 0;
    for (size_t i = 0; i < steps_.size(); ++i)
      if (!drop[i]) steps_[kept++] = steps_[i];
    steps_.resize(kept);
  }

  const std::vector<FlowBlock>& blocks_;
  const int32_t exit_, count_;
  std::vector<FlowStep>& steps_;

  std::vector<int32_t> order_, rank_, dominator_, enter_, leave_, loop_, parent_;
  std::vector<std::vector<int32_t>> predecessors_;
  std::vector<char> isHeader_, numbered_;
  std::vector<uint32_t> number_, end_;                       // of blocks, and of the ends of loops
  uint32_t last_ = 0;

  std::vector<char> inside_;                                 // stands in the branch that leads to it
  std::vector<std::vector<int32_t>> behind_, behindLoop_;    // the others: behind a block, or behind its loop
  std::vector<OpenLoop> open_;
  uint32_t furthest_ = 0;                                    // place that the selector was set to
};

}  // namespace

// Block 0 is the entry, so there must be at least one block. On false, `steps` is left as it was.
bool structureFlow(const std::vector<FlowBlock>& blocks, std::vector<FlowStep>* steps) {
  return Structurer(blocks, steps).Run();
}

}  // namespace vtc::il
