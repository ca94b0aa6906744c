/*
 * Checks that a graph is consistent and describes the first ten problems as text, which is empty
 * when there are none. The checks go in stages, and a stage that finds something ends the run,
 * because the next one follows pointers and indexes tables that it has vouched for. Block numbers
 * come first, then edges, regions and instructions, then the lists of readers. In SSA form a
 * dominator tree is computed from the edges alone, and each read of a temporary is held against
 * it.
 */
#include "sc/core/verify.h"

#include <unordered_set>
#include <vector>

#include "sc/core/text.h"

namespace sc {
namespace {

// Good for one run: the tables gather marks as the graph is walked, and a second walk would take
// them for duplicates.
class Verifier {
 public:
  Verifier(const SCCFG* cfg, CodeForm form) : cfg_(cfg), form_(form), blocks_(cfg->blockCount) {}

  std::string Run() {
    for (const SCBlock* block : cfg_->blocks) {
      if (block->cfg != cfg_) Report(block, "belongs to another graph");
      if (block->id >= cfg_->blockCount) Report(block, "has a number beyond the graph's count");
      else if (blocks_[block->id].block) Report(block, "isn't the only one of its number");
      else blocks_[block->id].block = block;
    }
    if (!problems_.empty()) return problems_;   // the rest counts on this
    uint32_t order = 0;
    for (const SCBlock* block : cfg_->blocks) {
      Edges(block);
      Branch(block);
      Regions(block);
      for (const SCInst* inst : block->insts) Instruction(block, inst, order++);
    }
    if (!problems_.empty()) return problems_;
    // A pass of its own, because an operand's list may name readers further down, and their
    // positions are known only after all instructions have been numbered.
    for (const SCBlock* block : cfg_->blocks)
      for (const SCInst* inst : block->insts) Readers(inst);
    if (!problems_.empty() || form_ != CodeForm::Ssa) return problems_;
    Dominators();
    for (const SCBlock* block : cfg_->blocks) {
      // Blocks that no function entry leads to have no place in the dominator tree, so nothing can
      // be said about their reads.
      if (!blocks_[block->id].number) continue;
      const CFRegion* region = block->region;
      if (region && region->entry == block && region->parent) region = region->parent;   // its own begins here
      // An entry always dominates itself, which is why a region's own entry is tested against the
      // region around it.
      if (region && !Dominates(region->entry, block)) Report(block, "is reached past the entry of its region");
      for (const SCInst* inst : block->insts) Uses(block, inst);
    }
    return problems_;
  }

 private:
  struct BlockInfo {
    const SCBlock* block = nullptr;
    uint32_t number = 0;          // in reverse post order, from 1; 0: not reached
    uint32_t dominator = 0;       // by number; a root's is its own
    uint32_t in = 0, out = 0;     // of a walk along the dominator tree
  };

  void Report(const SCBlock* block, const std::string& what) {
    // Problems past the tenth are counted but not described; the text is still not empty, which is
    // what Run goes by.
    if (++count_ <= 10) problems_ += "b" + std::to_string(block->id) + " " + what + "\n";
  }
  void Report(const SCInst* inst, const std::string& what) {
    if (++count_ <= 10)
      problems_ += "b" + std::to_string(inst->block ? inst->block->id : -1) + ": " + PrintInst(inst) + ": " +
                   what + "\n";
  }

  bool InGraph(const SCBlock* block) const {
    // The last comparison needs the table that Run fills first: a block may name this graph and
    // yet not be in its list.
    return block && block->cfg == cfg_ && block->id < blocks_.size() && blocks_[block->id].block == block;
  }

  void Edges(const SCBlock* block) {
    struct Pair { const BlockList<SCBlock>& mine; BlockList<SCBlock> SCBlock::*theirs; const char* name; };
    const Pair pairs[] = {{block->succs, &SCBlock::preds, "successor"},
                          {block->preds, &SCBlock::succs, "predecessor"},
                          {block->extraSuccs, &SCBlock::extraPreds, "extra successor"},
                          {block->extraPreds, &SCBlock::extraSuccs, "extra predecessor"}};
    // With all four lists of each block looked at, an edge that only one end knows of is found
    // from that end.
    for (const Pair& pair : pairs)
      for (uint32_t i = 0; i < pair.mine.size(); ++i) {
        SCBlock* other = pair.mine[i];
        std::string name = std::string(pair.name) + " " + std::to_string(i);
        if (!InGraph(other)) Report(block, name + " isn't in the graph");
        else if (uint32_t(pair.mine.IndexOf(other)) != i) Report(block, name + " is there twice");
        else if ((other->*pair.theirs).IndexOf(const_cast<SCBlock*>(block)) < 0)
          Report(block, name + ", b" + std::to_string(other->id) + ", doesn't know of the edge");
      }
  }

  void Branch(const SCBlock* block) {
    const SCInst* branch = block->GetBranchInst();
    if (form_ == CodeForm::Ssa && !branch && block->succs.size() > 1 && !block->IsLoopHeader())
      Report(block, "has several ways on and no branch");
    if (block->IsIfHeader() && block->succs.size() != 2) Report(block, "begins an if and has not two ways on");
    const SCOperand* target = branch && branch->IsBranch() ? branch->GetSrc(0) : nullptr;
    if (target && target->kind == kind::Block && block->GetSuccIndex(target->block) < 0 &&
        block->GetExtraSuccIndex(target->block) < 0)
      Report(branch, "leads to a block that isn't a successor");
  }

  void Regions(const SCBlock* block) {
    if (!block->region) return;
    for (const CFRegion* region = block->region; region; region = region->parent) {
      // Entered before it is checked, so each region is reported once, for the first block that
      // leads to it, and a chain of parents that runs in a circle ends too.
      if (!regions_.insert(region).second) return;   // that one and those around it are known
      if (!region->parent && !region->IsFunc()) Report(block, "is in no function");
      // The checks below follow both pointers, so this region can't be examined further.
      if (!InGraph(region->entry) || !InGraph(region->exit))
        return Report(block, "is in a region without ends");
      if (!region->entry->IsInRegion(region)) Report(block, "is in a region that doesn't hold its entry");
      if (!region->exit->IsInRegion(region)) Report(block, "is in a region that doesn't hold its exit");
      if (region->IsIf() && region->entry == region->exit) Report(block, "is in an if that ends where it begins");
      if (region->IsWhileLoop() && !InGraph(static_cast<const WhileLoop*>(region)->latch))
        Report(block, "is in a loop without a latch");
    }
  }

  // Of hardware registers: whether some chip has them.
  static bool Exists(const SCOperand* operand) {
    if (operand->kind != kind::Vgpr && operand->kind != kind::Sgpr) return true;
    const int32_t count = operand->kind == kind::Vgpr ? 256 : 128;
    // Sizes are in bytes, registers have 4: s[126] with 8 bytes fits, as 8 <= 4 * 2, while s[127]
    // with 8 doesn't.
    return operand->reg >= 0 && operand->reg < count && operand->size <= 4 * (count - operand->reg);
  }

  void Instruction(const SCBlock* block, const SCInst* inst, uint32_t order) {
    if (inst->block != block) Report(inst, "names another block than b" + std::to_string(block->id));
    if (!inst->IsLive()) Report(inst, "is marked as removed");
    // The opcode's range is tested first because row() depends on it. Leaving early gives the
    // instruction no position, which does no harm as the report ends the run before positions are
    // read.
    if (inst->opcode >= kOpcodeCount || inst->kind != inst->row().kind)
      return Report(inst, "has the wrong class");
    if (inst->IsPhi()) {
      const SCInst* before = inst->GetPrevInst();
      if (before && !before->IsPhi()) Report(inst, "stands behind other instructions");
      // A phi at a function's entry has one source for each calling block; elsewhere it has one
      // for each predecessor.
      uint32_t expected = block->IsFuncEntry()
                              ? static_cast<const FuncRegion*>(block->region)->callingBlocks.size()
                              : block->preds.size();
      if (inst->GetSrcCount() != expected)
        Report(inst, "should have " + std::to_string(expected) + " sources");
    }
    if (cfg_->hasLegalOperands)
      if (const char* why = WhyNotEncodable(inst)) Report(inst, why);
    for (const SCSource& source : inst->srcs())
      if (source.opnd && !Exists(source.opnd)) Report(inst, "reads a register that no chip has");
    if (!inst->GetNumDsts() && !inst->MustStay()) Report(inst, "defines nothing, and nothing says that it must stay");
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      const SCOperand* dst = inst->GetDst(i);
      if (!dst) continue;
      if (dst->def != inst) Report(inst, "destination " + std::to_string(i) + " has another definition");
      if (!Exists(dst)) Report(inst, "destination " + std::to_string(i) + " is a register that no chip has");
      // Only temporaries in SSA form have a single definition; hardware registers may be written
      // again and again.
      if (form_ != CodeForm::Ssa || dst->kind < kind::VectorTemp || dst->kind > kind::M0Temp) continue;
      if (dst->reg < 0) {
        Report(inst, "destination " + std::to_string(i) + " has no number");
        continue;
      }
      // Four tables for the kinds from VectorTemp to M0Temp, so these must stay four consecutive
      // values.
      std::vector<bool>& numbers = defined_[dst->kind - kind::VectorTemp];
      if (numbers.size() <= uint32_t(dst->reg)) numbers.resize(2 * dst->reg + 16);
      if (numbers[dst->reg]) Report(inst, "destination " + std::to_string(i) + " has the number of another value");
      numbers[dst->reg] = true;
    }
    position_.resize(inst->id >= position_.size() ? inst->id * 2 + 16 : position_.size());
    // Counted from 1, so that 0 means an instruction that the walk hasn't met.
    position_[inst->id] = order + 1;
  }

  // Each source is listed by its operand, and each list names sources that are there. A list is looked at where its
  // first reader stands, and at the definition.
  void Readers(const SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      const SCSource& source = inst->src(i);
      if (!source.opnd || source.opnd->IsConstant()) continue;
      // An operand's list and its readers refer to each other: the source holds its index in the
      // list, and the entry there names the instruction and the source.
      if (source.place >= source.opnd->uses.size() ||
          !(source.opnd->uses[source.place] == SCUse{const_cast<SCInst*>(inst), i}))
        Report(inst, "source " + std::to_string(i) + " isn't listed by its operand");
      else if (!source.place && !source.opnd->GetDefInst()) List(inst, source.opnd);
    }
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (inst->GetDst(i)) List(inst, inst->GetDst(i));
  }
  void List(const SCInst* inst, const SCOperand* operand) {
    // Entries must carry their own index: the third one has to belong to a source whose place is
    // 2.
    uint32_t place = 0;
    for (const SCUse& use : operand->uses) {
      if (use.inst->id >= position_.size() || !position_[use.inst->id] || !use.inst->IsLive())
        return Report(inst, "an operand lists a reader that is in no block: " + PrintInst(use.inst));
      if (use.inst->GetSrc(use.srcIndex) != operand || use.inst->src(use.srcIndex).place != place++)
        return Report(inst, "an operand lists a source that doesn't read it, of " + PrintInst(use.inst));
    }
  }

  // Immediate dominators by repeated intersection, until nothing changes.
  void Dominators() {
    // Slot 0 stays unused, since number 0 stands for a block not reached and dominator 0 for one
    // not yet known.
    std::vector<uint32_t> order(1);   // block ids by number
    std::vector<std::pair<const SCBlock*, uint32_t>> stack;
    std::vector<bool> seen(blocks_.size());
    std::vector<uint32_t> postOrder;
    for (const FuncRegion* function : cfg_->functions) {
      if (!InGraph(function->entry) || seen[function->entry->id]) continue;
      postOrder.clear();
      seen[function->entry->id] = true;
      stack.push_back({function->entry, 0});
      // Depth first with a stack of its own; each entry holds a block and the index of the
      // successor to visit next.
      while (!stack.empty()) {
        const SCBlock* block = stack.back().first;
        if (stack.back().second == block->succs.size()) {
          postOrder.push_back(block->id);
          stack.pop_back();
          continue;
        }
        const SCBlock* succ = block->succs[stack.back().second++];
        if (seen[succ->id]) continue;
        seen[succ->id] = true;
        stack.push_back({succ, 0});
      }
      uint32_t root = order.size();
      // Numbers the blocks backwards from the order in which they were finished. For b0 -> b1, b2
      // and both -> b3, that order is b3, b1, b2, b0, so b0 gets 1, b2 2, b1 3 and b3 4.
      for (uint32_t i = postOrder.size(); i-- > 0;) {
        blocks_[postOrder[i]].number = order.size();
        order.push_back(postOrder[i]);
      }
      blocks_[order[root]].dominator = root;
      for (bool changed = true; changed;) {
        changed = false;
        for (uint32_t n = root + 1; n < order.size(); ++n) {
          uint32_t dominator = 0;
          for (const SCBlock* pred : blocks_[order[n]].block->preds) {
            uint32_t p = blocks_[pred->id].number;
            // On the first round the source of a back edge has no dominator yet; later rounds take
            // it in.
            if (!p || !blocks_[pred->id].dominator) continue;
            if (!dominator) dominator = p;
            // The higher number climbs to its dominator until both are equal, at the root at the
            // latest. For b3 above, b1 with 3 and b2 with 2 both climb to 1, so b0 dominates b3.
            while (dominator != p) {
              while (p > dominator) p = blocks_[order[p]].dominator;
              while (dominator > p) dominator = blocks_[order[dominator]].dominator;
            }
          }
          if (blocks_[order[n]].dominator != dominator)
            blocks_[order[n]].dominator = dominator, changed = true;
        }
      }
    }
    // The graph's own links are compared only while it claims to have them; a root must have none.
    for (uint32_t n = 1; n < order.size() && cfg_->hasDominators; ++n) {
      const BlockInfo& info = blocks_[order[n]];
      const SCBlock* dominator = info.dominator == n ? nullptr : blocks_[order[info.dominator]].block;
      if (info.block->dom.parent != dominator) Report(info.block, "has a link to another dominator");
    }
    // Intervals of the tree, so that a test takes two comparisons. Children have higher numbers than parents.
    std::vector<uint32_t> size(order.size(), 1), next(order.size());
    // Going down from the highest number, a subtree's size is complete before it is added to its
    // parent's.
    for (uint32_t n = order.size(); n-- > 1;)
      if (blocks_[order[n]].dominator != n) size[blocks_[order[n]].dominator] += size[n];
    uint32_t start = 1;
    for (uint32_t n = 1; n < order.size(); ++n) {
      BlockInfo& info = blocks_[order[n]];
      // A reference, so that taking a place moves the start for the next sibling. In the example
      // b0 gets 1 to 5, end excluded, and b2, b1 and b3 get one place each from 2, 3 and 4.
      uint32_t& place = info.dominator == n ? start : next[info.dominator];
      info.in = place;
      place += size[n];
      info.out = info.in + size[n];
      next[n] = info.in + 1;
    }
  }

  bool Dominates(const SCBlock* a, const SCBlock* b) const {
    const BlockInfo &ia = blocks_[a->id], &ib = blocks_[b->id];
    // A block dominates itself. One that isn't reached has in 0, below every interval, so it
    // neither dominates nor is dominated.
    return ia.number && ia.in <= ib.in && ib.in < ia.out;
  }

  // Functions read what the program has defined before it calls them.
  static bool IsShared(const SCBlock* from, const SCBlock* block) {
    const FuncRegion *main = from->GetFuncRegion(), *function = block->GetFuncRegion();
    // Only from the main function to another one: between two others, or back into main, dominance
    // decides.
    return main && main->isMain && function && !function->isMain;
  }

  void Uses(const SCBlock* block, const SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      const SCOperand* operand = inst->GetSrc(i);
      if (!operand || operand->kind < kind::VectorTemp || operand->kind > kind::M0Temp) continue;
      std::string source = "source " + std::to_string(i);
      if (inst->src(i).subloc + inst->src(i).size > operand->size) Report(inst, source + " reads past the value's end");
      const SCInst* def = operand->def;
      if (!def) {
        Report(inst, source + " has no definition");
      } else if (!def->IsLive() || !InGraph(def->block)) {
        Report(inst, source + " has a definition that is gone: " + PrintInst(def));
      } else if (inst->IsPhi()) {
        // These sources belong to calling blocks, so preds can't be indexed with i.
        if (block->IsFuncEntry()) continue;
        // A phi reads source i at the end of predecessor i, so the definition must dominate that
        // block and not the phi's. This lets a loop's phi read a value defined further down in the
        // same loop.
        const SCBlock* pred = block->preds[i];
        if (blocks_[pred->id].number && !Dominates(def->block, pred) && !IsShared(def->block, pred))
          Report(inst, source + " isn't defined on every way through b" + std::to_string(pred->id));
      } else if (def->block == block ? position_[def->id] >= position_[inst->id]
                                     : !Dominates(def->block, block) && !IsShared(def->block, block)) {
        // Within one block the definition must stand strictly earlier, so an instruction that
        // reads its own result is reported too.
        Report(inst, source + " isn't defined on every way here");
      }
    }
  }

  const SCCFG* cfg_;
  CodeForm form_;
  std::vector<BlockInfo> blocks_;       // by id
  std::unordered_set<const CFRegion*> regions_;
  std::vector<uint32_t> position_;      // in the layout, by instruction id
  std::vector<bool> defined_[4];        // temporaries by kind and number
  std::string problems_;
  uint32_t count_ = 0;
};

}  // namespace

std::string VerifyCFG(const SCCFG* cfg, CodeForm form) { return Verifier(cfg, form).Run(); }

}  // namespace sc
