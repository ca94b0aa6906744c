/*
 * Walks a graph and collects a line of text for each broken rule it meets. Layout, edges and
 * partners come first, and a problem there ends the run, since dominators and phi sources rely on
 * sound edges. Then the instructions are checked, in value form also for whether a definition is
 * reached before it is read. The graph isn't left untouched: in value form its dominators are
 * built anew.
 */
#include "sc/oldir/verify.h"

#include <unordered_set>
#include <vector>

#include "sc/oldir/text.h"

namespace sc {
namespace {

class Verifier {
 public:
  explicit Verifier(IRCFG* cfg) : cfg_(cfg) {}

  std::string Run() {
    for (const Block* block : cfg_->blocks)
      if (!inLayout_.insert(block).second) Report(block, "stands in the layout twice");
    for (const Block* block : cfg_->blocks) Edges(block), Partners(block);
    std::unordered_set<const Block*> passed;
    // In layout order control moves forward, and only a loop's footer may lead back. The block
    // joins the set before its successors are looked up, so one that leads to itself is reported
    // too.
    for (const Block* block : cfg_->blocks) {
      passed.insert(block);
      for (const Block* succ : block->succs)
        if (passed.count(succ) && !block->IsLoopFooter()) Report(block, "leads back to b" + std::to_string(succ->id));
    }
    if (!problems_.empty()) return problems_;        // the rest walks along them
    if (cfg_->IsValueForm()) FindDominated();
    for (const Block* block : cfg_->blocks) Instructions(block);
    return problems_;
  }

 private:
  void Report(const Block* block, const std::string& what, const IRInst* inst = nullptr) {
    // Keeps the text short for a badly broken graph. The length is tested before a line is added,
    // so the last one may pass 4000 characters.
    if (problems_.size() > 4000) return;
    problems_ += "b" + std::to_string(block->id) + " " + block->GetKindName() + ": " + what;
    if (inst) problems_ += ": " + PrintInst(inst);
    problems_ += "\n";
  }

  // Blocks get numbers so that those which a block dominates follow it.
  void FindDominated() {
    cfg_->BuildDominators();
    number_.resize(cfg_->nextBlockId);
    dominated_.assign(cfg_->nextBlockId, 1);
    std::vector<uint32_t> next(cfg_->nextBlockId);
    // Walking backwards, a block's count is complete before it is added to its dominator's,
    // provided that what it dominates stands later in the layout.
    for (const Block* block = cfg_->blocks.Last(); block; block = PrevInList(block))
      if (block->idom) dominated_[block->idom->id] += dominated_[block->id];
    uint32_t count = 0;
    // Each block takes the next free number in its dominator's range and reserves as many as it
    // dominates. Say b0 dominates b1 and b3, and b1 dominates b2: b1 gets 1 and reserves 1 and 2,
    // b2 gets 2, b3 gets 3. Blocks without a dominator take their ranges from count.
    for (const Block* block : cfg_->blocks) {
      uint32_t& number = block->idom ? next[block->idom->id] : count;
      number_[block->id] = number;
      next[block->id] = number + 1;
      number += dominated_[block->id];
    }
  }
  bool Dominates(const Block* a, const Block* b) const {
    // The subtraction is unsigned, so for a block numbered before a it wraps to a huge value and
    // fails. With a at 1 dominating 2 blocks, number 2 passes (1 < 2) and number 3 doesn't (2 <
    // 2). A block dominates itself.
    return number_[b->id] - number_[a->id] < dominated_[a->id];
  }

  void Edges(const Block* block) {
    if (block->removed) Report(block, "was removed");
    for (const BlockList<Block>* list : {&block->succs, &block->preds})
      for (uint32_t i = 0; i < list->size(); ++i) {
        const Block* other = (*list)[i];
        const bool forth = list == &block->succs;
        if (!inLayout_.count(other)) Report(block, "an edge to a block that isn't there");
        else if ((forth ? other->preds : other->succs).IndexOf(block) < 0)
          Report(block, (forth ? "isn't a predecessor of its successor b" : "isn't a successor of its predecessor b") +
                            std::to_string(other->id));
        // IndexOf finds the first place, so a second b3 at place 1 yields 0 and is reported. Phis
        // pair their sources with predecessors by place.
        if (list->IndexOf((*list)[i]) != int32_t(i)) Report(block, "an edge twice");
      }
  }

  void Partner(const Block* block, const Block* partner, const char* name) {
    if (!partner || !inLayout_.count(partner)) Report(block, std::string("no ") + name);
  }
  void Partners(const Block* block) {
    uint32_t succs = 1;
    if (const IfHeader* header = block->As<IfHeader>()) {
      Partner(block, header->thenBlock, "then part");
      Partner(block, header->elseBlock, "else part");
      Partner(block, header->footer, "footer");
      if (header->footer && header->footer->header != header) Report(block, "its footer has another header");
      if (header->succs.size() == 2 && (header->succs[0] != header->thenBlock || header->succs[1] != header->elseBlock))
        Report(block, "its successors aren't its parts");
      if (!header->condition || header->condition != header->GetLastInst()) Report(block, "doesn't end with its condition");
      succs = 2;
    } else if (const LoopHeader* loop = block->As<LoopHeader>()) {
      Partner(block, loop->footer, "footer");
      Partner(block, loop->postFooter, "second footer");
      succs = loop->succs.size();                    // the exit may be missing
      if (!succs || succs > 2) Report(block, "has no body");
    } else if (const BreakBlock* jump = block->As<BreakBlock>()) {
      if (jump->succs.size() != 1 || jump->succs[0] != jump->loop->postFooter) Report(block, "doesn't leave its loop");
    } else if (const ContinueBlock* next = block->As<ContinueBlock>()) {
      if (next->succs.size() != 1 || next->succs[0] != next->loop->footer) Report(block, "doesn't repeat its loop");
    }
    // A block that ends the program or a function, or that nothing leads to, may have no
    // successors at all. Any other count must still match.
    const bool mayEnd = block->IsExit() || block->IsSubrExit() || block->preds.empty();
    if (block->succs.size() != succs && !(mayEnd && block->succs.empty()))
      Report(block, std::to_string(block->succs.size()) + " successors");
    if (block->preds.size() > 1 && (block->IsSimple() || block->IsIfHeader() || block->IsBreak() || block->IsContinue()))
      Report(block, "several predecessors");
  }

  void Instructions(const Block* block) {
    std::unordered_set<const IRInst*> seen;          // of this block, as far as the walk has come
    bool phis = true;
    for (const IRInst* inst : block->insts) {
      if (!inst->IsValid()) Report(block, "holds a removed instruction", inst);
      if (inst->block != block) Report(block, "an instruction believes to be elsewhere", inst);
      const bool isPhi = inst->opcode() == IrPhi;
      if (isPhi && !phis) Report(block, "a phi behind another instruction", inst);
      phis = isPhi;
      const SubrEntryBlock* function = block->As<SubrEntryBlock>();
      // A function's entry merges values from its callers, so a phi there has one source for each
      // call site, not for each predecessor.
      if (isPhi && uint32_t(inst->srcCount) != (function ? function->callSites.size() : block->preds.size())) Report(block, "a phi with other sources", inst);
      if (inst->WritesDst() && inst->DstType() >= regtype::Count) Report(block, "no destination", inst);
      for (int32_t i = 1; i <= inst->srcCount; ++i) {
        const IRInstOperand* source = inst->GetOperand(i);
        if (!source) Report(block, "a source is missing", inst);
        else if (cfg_->IsValueForm()) Value(block, inst, i, source->parm(), seen);
        else if (source->reg() && inst->WritesDst() && inst->dst().reg() == source->reg() &&
                 source->reg()->defs.IndexOf(const_cast<IRInst*>(inst)) < 0)
          Report(block, "isn't among its register's definitions", inst);
      }
      // Added only after its sources were checked, so that an instruction other than a phi is
      // reported when it reads its own result.
      seen.insert(inst);
    }
  }

  void Value(const Block* block, const IRInst* inst, uint32_t i, const IRInst* definition,
             const std::unordered_set<const IRInst*>& seen) {
    const std::string name = "source " + std::to_string(i) + " ";
    if (!definition) {
      if (cfg_->flags & IRCFG::Variables && inst->GetOperand(i)->variable()) return;
      if (inst->GetOperand(i)->regType() != kUnsetRegType) Report(block, name + "has no definition", inst);
      return;
    }
    if (!definition->IsValid() || !definition->block || !inLayout_.count(definition->block))
      return Report(block, name + "is defined by a removed instruction", inst);
    if (!definition->WritesDst()) return Report(block, name + "is defined by an instruction without a result", inst);
    const Block* place = block;
    // A phi reads source i at the end of the i-th way in, so the definition must hold there rather
    // than in the phi's block: source 2 is checked against preds[1].
    if (inst->opcode() == IrPhi) place = block->IsSubrEntry() ? block->As<SubrEntryBlock>()->callSites[i - 1] : block->preds[i - 1];
    if (inst->opcode() == IrCalleeDef) place = block->As<CallBlock>()->callee->exit;
    if (!place->order || definition->block == cfg_->entryBlock) return;   // never runs; of the whole program
    // Within one block the order decides, unless the value is read at that block's end: from
    // another block, or by a phi whose block leads back to itself. Across blocks, the definition's
    // block must dominate.
    const bool before = definition->block == place ? place != block || inst->opcode() == IrPhi || seen.count(definition)
                                                   : Dominates(definition->block, place);
    if (!before) Report(block, name + "isn't defined on every way there", inst);
  }

  IRCFG* cfg_;
  std::unordered_set<const Block*> inLayout_;
  std::vector<uint32_t> number_, dominated_;         // by block id; how many it dominates, itself included
  std::string problems_;
};

}  // namespace

std::string VerifyOldIr(IRCFG* cfg) { return Verifier(cfg).Run(); }

}  // namespace sc
