// Takes returns, continues and breaks out of the ifs that they stand in. Later steps know ifs and loops as closed
// boxes, which control leaves at one place; only a break may stand in an if, directly in its loop's body.
//
//     loop                          stop = 0
//       if a                        loop
//         if b                        if a
//           break                       if b
//         endif                           stop = 1
//         x                             endif
//       endif                           if stop == 0
//       y                                 x
//     endloop                           endif
//                                     endif
//                                     if stop != 0
//                                       break
//                                     endif
//                                     y
//                                   endloop
//
// One walk over the blocks in layout order, with a stack of the constructs that are open. A jump sets its flag; behind
// each construct that it leaves, what follows on that level comes under a test of the flag, or, in a loop's body, the
// loop is left. At the jump's target the flag is cleared: the code may run again.
#include <initializer_list>

#include "sc/core/switch_list.h"
#include "sc/oldir/passes.h"

namespace sc {
namespace {

class JumpLowering {
 public:
  JumpLowering(IRCFG* cfg, Block* entry, Block* exit)   // of one function
      : cfg_(cfg), arena_(cfg->compiler->passArena()), entry_(entry), exit_(exit), order_(arena_), levels_(arena_),
        jumps_(arena_) {}

  void Run() {
    FindTargets();
    Push(Level::Function, nullptr);
    for (Block* block : order_)
      if (!block->removed) Walk(block);
  }

 private:
  // A place that jumps lead to, from inside of constructs that stand before it.
  struct Target {
    Block* block;
    uint32_t depth;                  // constructs of the program around it
    VRegInfo* flag;
  };
  struct Level {
    enum Kind { Function, Part, LoopBody, Guard } kind;
    Block* owner;                    // the header
    uint32_t depth;                  // as Target::depth, of what stands in it
    Vector<Target*>* taken;          // jumps that may have been taken when control comes here …
    Vector<Target*>* fresh;          // … and those of them that what follows must still be guarded from
    Target* jump = nullptr;          // that a guard tests
  };

  // ---- Where jumps lead

  // A dynamic return goes to the next end of a function with its number.
  void FindTargets() {
    struct Place {
      Block* block;
      uint32_t depth;
    };
    Vector<Place> places(arena_);                    // with returns or the end of a function
    uint32_t depth = 0;
    for (Block* block = entry_;; block = NextInList(block)) {
      ReadAhead(block);
      order_.PushBack(block);
      if (block->IsIfFooter() || block->IsPostLoopFooter()) --depth;
      if (block->IsInlineFuncEnd() || block->firstReturn) places.PushBack({block, depth});
      if (block->IsIfHeader() || block->IsLoopHeader()) ++depth;
      if (block == exit_) break;
    }
    returns_ = new (arena_) HashMap<uint32_t, Target*, IntTraits>(arena_, 16);
    Vector<Target*> ends(arena_);                    // by number
    Target* exit = NewTarget(exit_, 0);
    while (!places.empty()) {
      const auto [block, depth] = places.PopBack();
      if (const InlineFuncEndBlock* end = block->As<InlineFuncEndBlock>())
        ends.At(end->number) = NewTarget(block, depth);
      for (const IRInst* inst = block->firstReturn; inst; inst = NextInList(inst))
        if (inst->opcode() == IrDynamicReturn) {
          const uint32_t number = inst->leftBody();
          Target* end = number < ends.size() ? ends[number] : nullptr;
          returns_->SetPair(inst->id, end ? end : exit);
        }
    }
  }

  Target* NewTarget(Block* block, uint32_t depth) {
    Target* target = arena_->MallocArray<Target>(1);
    *target = {block, depth, nullptr};
    return target;
  }

  Target* TargetOf(Block* block, uint32_t depth) {   // of breaks and continues
    for (Target* target : jumps_)
      if (target->block == block) return target;
    jumps_.PushBack(NewTarget(block, depth));
    return jumps_.back();
  }

  // ---- Code

  void SetFlag(Target* target, uint32_t value, Block* block) {
    if (!target->flag) {
      target->flag = cfg_->NewTemp();
      SetFlag(target, 0, entry_);
    }
    IRInst* move = cfg_->NewInst(IrMovFloat, target->flag, kWriteX);
    move->SetSrcIntConst(1, value);
    move->line = -2;
    cfg_->AppendInst(move, block);
  }

  Block* Place(Block* block, Block* before, uint32_t level) {
    block->nestingLevel = level;
    cfg_->InsertBlockBefore(before, block);
    return block;
  }

  // On the edge from `from` to its successor: an if that runs its then part when the flag is clear (IRInst::IsZero) or
  // set (IRInst::IsNotZero).
  IfHeader* InsertIf(Block* from, const Target* target, uint32_t code) {
    IRInst* condition = cfg_->NewInst(IrCmp1D);
    condition->SetSrc(1, target->flag, kSwizzleX);
    condition->SetCompareCode(code);
    condition->line = -2;
    IfHeader* header = new (cfg_->blockArena) IfHeader(cfg_->compiler, condition);
    cfg_->ResolveOperands(condition);
    header->elseBlock = new (cfg_->blockArena) Block(cfg_->compiler);
    Block::AddEdge(header, header->elseBlock);
    Block::AddEdge(header->elseBlock, header->footer);
    header->SetNestingLevel(from->nestingLevel);
    return header;
  }

  // ---- Levels

  Level& Top() { return levels_.back(); }
  void Push(typename Level::Kind kind, Block* owner) {
    const uint32_t depth = levels_.empty() ? 0 : Top().depth + (kind != Level::Guard);
    levels_.PushBack({kind, owner, depth, new (arena_) Vector<Target*>(arena_), new (arena_) Vector<Target*>(arena_)});
  }
  static void AddTo(Vector<Target*>* list, Target* target) {
    if (list->IndexOf(target) < 0) list->PushBack(target);
  }
  void Taken(Target* target) {
    AddTo(Top().taken, target);
    AddTo(Top().fresh, target);
  }

  // The end of a part: what doesn't jump goes on at `next`.
  void ConnectEnd(Block* end, Block* next) {
    if (end->succs.empty()) Block::AddEdge(end, next);
  }

  // Closes the guards of the current level, whose last block stands before `next` and leads to `target`.
  void CloseGuards(Block* next, Block* target) {
    while (Top().kind == Level::Guard) {
      LeaveLoop(next);
      const Level guard = levels_.PopBack();
      IfHeader* header = static_cast<IfHeader*>(guard.owner);
      Block* end = PrevInList(next);
      ConnectEnd(end, target);
      Block* behind = new (cfg_->blockArena) Block(cfg_->compiler);
      if (end->GetSuccIndex(target) >= 0) end->SplitEdge(target, behind);
      else Block::AddEdge(behind, target);
      if (behind->preds.empty()) Block::AddEdge(header->footer, behind);
      else end->SplitEdge(behind, header->footer);
      Place(header->elseBlock, next, header->nestingLevel);
      Place(header->footer, next, header->nestingLevel);
      Place(behind, next, header->nestingLevel);
      for (Target* jump : *guard.taken) Taken(jump);
      // The end of an inlined function closes the guards of the code around it, too.
      AddTo(Top().fresh, guard.jump);
      for (Target* jump : *guard.fresh) AddTo(Top().fresh, jump);
    }
    LeaveLoop(next);
  }

  // In a loop's body, jumps that lead out of the loop leave it at once.
  void LeaveLoop(Block* next) {
    Level& level = Top();
    if (level.kind != Level::LoopBody) return;
    LoopHeader* loop = static_cast<LoopHeader*>(level.owner);
    for (uint32_t i = 0; i < level.fresh->size();) {
      Target* jump = (*level.fresh)[i];
      if (jump->depth >= level.depth) {
        ++i;
        continue;
      }
      level.fresh->RemoveAt(i);
      Block* from = PrevInList(next);
      ConnectEnd(from, next);
      Block* succ = from->succs[0];
      IfHeader* test = InsertIf(from, jump, IRInst::IsNotZero);
      from->SplitEdge(succ, test->footer);           // from → footer → succ …
      from->ReplaceSuccessor(test->footer, test);    // … becomes from → test … footer → succ
      BreakBlock* jumpOut = new (cfg_->blockArena) BreakBlock(cfg_->compiler, loop);
      Block::AddEdge(test->thenBlock, jumpOut);
      Block::AddEdge(jumpOut, loop->postFooter);
      Block* behind = new (cfg_->blockArena) Block(cfg_->compiler);
      test->footer->SplitEdge(succ, behind);
      for (Block* block : {static_cast<Block*>(test), test->thenBlock, static_cast<Block*>(jumpOut), test->elseBlock,
                           static_cast<Block*>(test->footer), behind})
        Place(block, next, from->nestingLevel);
    }
  }

  // What follows on this level doesn't run once a jump was taken.
  void OpenGuards(Block* next) {
    LeaveLoop(next);
    while (!Top().fresh->empty()) {
      Target* jump = Top().fresh->PopBack();
      Block* from = PrevInList(next);
      if (from->GetSuccIndex(next) < 0) return;      // nothing leads there
      IfHeader* guard = InsertIf(from, jump, IRInst::IsZero);
      from->SplitEdge(next, guard->thenBlock);
      // from → then → next becomes from → guard → then → next
      from->succs[from->GetSuccIndex(guard->thenBlock)] = guard;
      guard->thenBlock->preds.RemoveAt(guard->thenBlock->GetPredIndex(from));
      guard->preds.PushBack(from);
      Place(guard, next, from->nestingLevel);
      Place(guard->thenBlock, next, from->nestingLevel);
      // Other jumps that wait on this level are tested inside.
      Vector<Target*>* waiting = Top().fresh;
      Top().fresh = new (arena_) Vector<Target*>(arena_);
      Push(Level::Guard, guard);
      Top().jump = jump;
      Top().fresh = waiting;
    }
  }

  // Jumps to this block end here.
  void Arrive(Block* block) {
    Level& level = Top();
    for (uint32_t i = 0; i < level.taken->size();) {
      Target* jump = (*level.taken)[i];
      if (jump->block != block) {
        ++i;
        continue;
      }
      level.taken->RemoveAt(i);
      const int32_t place = level.fresh->IndexOf(jump);
      if (place >= 0) level.fresh->RemoveAt(place);
      if (block == exit_) continue;
      IRInst* last = block->GetLastInst();
      SetFlag(jump, 0, block);
      if (IRInst* clear = block->GetLastInst(); clear != last && last) {   // in front of what stands there
        clear->Unlink();
        block->Prepend(clear);
      }
    }
  }

  // ---- The walk

  void Walk(Block* block) {
    if (const IfFooter* footer = block->As<IfFooter>()) return EndIf(block, footer->header);
    if (const LoopFooter* footer = block->As<LoopFooter>(); footer && IsOpen(footer->header)) {
      CloseGuards(block, block);
      ConnectEnd(PrevInList(block), block);
      Arrive(block);
      return;
    }
    if (const PostLoopFooter* footer = block->As<PostLoopFooter>()) {
      if (!IsOpen(footer->header)) return;
      const Level loop = levels_.PopBack();
      for (Target* jump : *loop.taken) Taken(jump);
      Arrive(block);
      return;
    }
    if (const IfHeader* header = EnclosingIf(); header && header->elseBlock == block) {
      CloseGuards(block, header->footer);
      ConnectEnd(PrevInList(block), header->footer);
      Top().fresh->Clear();                          // the other part didn't run
    }
    if (block->IsInlineFuncEnd() || block == exit_) {
      CloseGuards(block, block);
      ConnectEnd(PrevInList(block), block);
      Arrive(block);
      if (block == exit_) return;
      // The level goes on, and the guards that were closed stood there for jumps to farther places, too.
      for (Target* jump : *Top().taken)
        if (Top().kind != Level::LoopBody || jump->depth >= Top().depth) AddTo(Top().fresh, jump);
      block->BecomePlain();
      return;
    }
    if (!block->insts.IsEmpty() || !block->IsSimple()) OpenGuards(block);

    if (block->IsIfHeader()) return Push(Level::Part, block);
    if (block->IsLoopHeader()) return Push(Level::LoopBody, block);
    if (ContinueBlock* jump = block->As<ContinueBlock>()) {
      return ReplaceJump(block, TargetOf(jump->loop->footer, LoopDepth(jump->loop)));
    }
    if (BreakBlock* jump = block->As<BreakBlock>()) {
      const uint32_t last = levels_.size() - 1;
      if (levels_[last].owner == jump->loop || (last && levels_[last - 1].owner == jump->loop)) return;
      return ReplaceJump(block, TargetOf(jump->loop->postFooter, LoopDepth(jump->loop) - 1));
    }
    Returns(block);
  }

  // A switch is a chain of ifs, one in the other's else part. Leaving it is leaving the first one.
  Target* EndOfSwitch() {
    for (uint32_t i = levels_.size(); i-- > 0;) {
      const IfHeader* header = levels_[i].kind == Level::Part ? levels_[i].owner->As<IfHeader>() : nullptr;
      if (!header || !header->isCase) continue;
      while (header->previousCase) header = header->previousCase;
      while (levels_[i].owner != header) --i;
      return TargetOf(header->footer, levels_[i].depth - 1);
    }
    cfg_->compiler->FatalError(SCFatalProgram);
  }

  bool IsOpen(const Block* header) {
    for (uint32_t i = levels_.size(); i-- > 0;)
      if (levels_[i].kind != Level::Guard) return levels_[i].owner == header;
    return false;
  }
  const IfHeader* EnclosingIf() {
    for (uint32_t i = levels_.size(); i-- > 0;)
      if (levels_[i].kind != Level::Guard) return levels_[i].kind == Level::Part ? levels_[i].owner->As<IfHeader>() : nullptr;
    return nullptr;
  }
  uint32_t LoopDepth(const LoopHeader* loop) {
    uint32_t i = levels_.size() - 1;
    while (levels_[i].owner != loop) --i;
    return levels_[i].depth;
  }

  void EndIf(Block* block, const IfHeader* header) {
    if (!IsOpen(header)) return;
    CloseGuards(block, block);
    ConnectEnd(PrevInList(block), block);
    const Level part = levels_.PopBack();
    for (Target* jump : *part.taken) Taken(jump);
    Arrive(block);
  }

  // The jump's block becomes a plain one that sets the flag and goes on.
  void ReplaceJump(Block* block, Target* target) {
    block->BecomePlain();
    while (!block->succs.empty()) Block::RemoveEdge(block, block->succs[0]);
    Block* next = NextInList(block);
    if (next && next->preds.empty() && next->IsSimple()) Block::AddEdge(block, next);   // code behind a jump
    SetFlag(target, 1, block);
    Taken(target);
  }

  void Returns(Block* block) {
    IRInst* inst = block->firstReturn;
    if (!inst) return;
    Target* target = inst->opcode() == IrDynamicReturn ? returns_->Lookup(inst->id) : EndOfSwitch();
    Block* rest = nullptr;
    if (IRInst* next = NextInList(inst)) {
      rest = cfg_->NewBlockAfter(block);
      rest->nestingLevel = block->nestingLevel;
      while (next) {
        IRInst* following = NextInList(next);
        next->Unlink();
        rest->insts.Append(next);
        next->block = rest;
        if (next->IsDynamicReturn() && !rest->firstReturn) rest->firstReturn = next;
        next = following;
      }
      while (!block->succs.empty()) block->succs[0]->ReplacePredecessor(block, rest);
      Block::AddEdge(block, rest);
    }
    inst->Remove();
    SetFlag(target, 1, block);
    Taken(target);
    if (rest) Walk(rest);
  }

  IRCFG* cfg_;
  Arena* arena_;
  Block *entry_, *exit_;
  Vector<Block*> order_;             // the layout as it was
  Vector<Level> levels_;
  Vector<Target*> jumps_;            // of breaks and continues
  HashMap<uint32_t, Target*, IntTraits>* returns_ = nullptr;   // by instruction
};

// Who leaves a switch from inside an if has no edge to its end. With one, the end counts as reached.
class SwitchExits {
 public:
  explicit SwitchExits(IRCFG* cfg) : edges_(cfg->compiler->passArena()) {
    if (!cfg->leavesSwitches) return;
    Vector<const IfHeader*> open(cfg->compiler->passArena());
    for (Block* block : cfg->blocks) {
      if (const IfHeader* header = block->As<IfHeader>()) open.PushBack(header);
      if (block->IsIfFooter()) open.PopBack();
      for (const IRInst* inst = block->firstReturn; inst; inst = NextInList(inst)) {
        if (inst->opcode() != IrDynamicReturnSwitch) continue;
        uint32_t i = open.size();
        while (i && !open[i - 1]->isCase) --i;
        if (!i) cfg->compiler->FatalError(SCFatalProgram);
        const IfHeader* first = open[i - 1];
        while (first->previousCase) first = first->previousCase;
        Block::AddEdge(block, first->footer);
        edges_.PushBack({block, first->footer});
      }
    }
  }
  void Remove() {
    for (const Edge& edge : edges_)
      if (!edge.from->removed) Block::RemoveEdge(edge.from, edge.to);
  }

 private:
  struct Edge {
    Block *from, *to;
  };
  Vector<Edge> edges_;
};

// A loop that nothing repeats, left by one break at its body's end, is its body.
bool RemoveOneTripLoops(IRCFG* cfg) {
  bool removed = false;
  for (LoopHeader* loop : cfg->loops) {
    if (loop->removed || !loop->footer->preds.empty() || loop->succs.size() != 2) continue;
    Block *exit = loop->succs[1], *end = nullptr;
    uint32_t breaks = 0;
    for (Block* pred : loop->postFooter->preds)
      if (pred->IsBreak()) end = pred, ++breaks;
    if (breaks != 1) continue;
    Block::RemoveEdge(loop, exit);
    loop->start->dst().reg()->RemoveDef(loop->start);
    loop->start->Remove();
    for (Block* part : {static_cast<Block*>(loop), end, static_cast<Block*>(loop->postFooter)}) part->BecomePlain();
    removed = true;
  }
  return removed;
}

}  // namespace

void LowerJumps(Compiler* compiler) {
  IRCFG* cfg = compiler->oldIr;
  if (!cfg->loops.empty())
    for (Block* block : cfg->blocks) {                 // what stands behind a jump in the text isn't reached from there
      if (!block->IsContinue() && !block->IsBreak()) continue;
      const LoopHeader* loop = block->IsBreak() ? block->As<BreakBlock>()->loop : block->As<ContinueBlock>()->loop;
      const Block* target = block->IsBreak() ? static_cast<Block*>(loop->postFooter) : loop->footer;
      for (uint32_t i = block->succs.size(); i-- > 0;)
        if (block->succs[i] != target) Block::RemoveEdge(block, block->succs[i]);
    }
  SwitchExits exits(cfg);
  cfg->RemoveUnreachableBlocks();
  exits.Remove();
  if (cfg->hasJumps || cfg->hasReturns) {
    JumpLowering(cfg, cfg->entryBlock, cfg->exitBlock).Run();
    for (SubrEntryBlock* function : cfg->subroutines)
      if (!function->removed) JumpLowering(cfg, function, function->exit).Run();
    cfg->RemoveUnreachableBlocks();
  }
  if (compiler->IsSwitchOn(Switch::RemoveOneTripLoops) && RemoveOneTripLoops(cfg)) cfg->RemoveUnreachableBlocks();
  cfg->CleanUpBlocks();
}

}  // namespace sc
