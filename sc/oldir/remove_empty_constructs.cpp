// Removes ifs that do nothing any more: both parts are empty, and no value depends on which way control took. An if
// that has only an else part is turned round: lanes that run neither part then skip it at once. Functions of which
// nothing is left aren't called. In graphics stages, loops that do nothing go as well: some would never end.
#include <utility>

#include "sc/core/switch_list.h"
#include "sc/oldir/passes.h"

namespace sc {
namespace {

bool IsEmptyPart(const Block* block, const Block* footer) {
  while (block != footer) {
    if (!block->IsSimple() || !block->insts.IsEmpty() || block->succs.size() != 1) return false;
    block = block->succs[0];
  }
  return true;
}

// The layout stays in order: the new then part comes first.
void SwapParts(IfHeader* header) {
  Block *first = header->thenBlock, *second = header->elseBlock, *last = PrevInList(second);
  first->MoveRangeAfter(last, PrevInList(static_cast<Block*>(header->footer)));
  std::swap(header->thenBlock, header->elseBlock);
  std::swap(header->succs[0], header->succs[1]);
  header->condition->InvertCompare();
}

bool DoesNothing(const SubrEntryBlock* function) {
  if (!function->exit || !function->exit->insts.IsEmpty()) return false;
  for (const CallBlock* call : function->callSites)
    if (!call->insts.IsEmpty()) return false;        // somebody reads what it returns
  for (const IRInst* inst : function->insts)
    if (inst->opcode() != IrPhi) return false;       // parameters, which nobody reads then
  return function->succs.size() == 1 && IsEmptyPart(function->succs[0], function->exit);
}

// Whether there were any.
bool RemoveEmptyFunctions(IRCFG* cfg) {
  bool any = false;
  for (uint32_t i = cfg->subroutines.size(); i-- > 0;) {
    SubrEntryBlock* function = cfg->subroutines[i];
    if (function->removed || !DoesNothing(function)) continue;
    for (CallBlock* call : function->callSites) call->BecomePlain();
    function->callSites.Clear();
    cfg->subroutines.RemoveAt(i);
    any = true;
  }
  if (any) cfg->RemoveUnreachableBlocks();
  return any;
}

bool RemoveEmptyIfs(IRCFG* cfg) {
  Compiler* compiler = cfg->compiler;
  Vector<IfHeader*> headers(compiler->passArena());
  for (Block* block : cfg->blocks)
    if (IfHeader* header = block->As<IfHeader>()) headers.PushBack(header);
  bool changed = false;
  while (!headers.empty()) {                         // inner ones first
    IfHeader* header = headers.PopBack();
    IfFooter* footer = header->footer;
    if (!IsEmptyPart(header->thenBlock, footer)) continue;
    if (!IsEmptyPart(header->elseBlock, footer)) {
      if (compiler->IsSwitchOn(Switch::FlipEmptyIfs) && header->condition->ComparesWithZero()) SwapParts(header);
      continue;
    }
    if (footer->GetFirstInst() && footer->GetFirstInst()->opcode() == IrPhi) continue;
    // The else part goes; the then part is what lies between two plain blocks.
    Block* block = header->elseBlock;
    Block::RemoveEdge(header, block);
    while (block != footer) {
      Block* next = block->succs[0];
      Block::RemoveEdge(block, next);
      block->RemoveAndUnlink();
      block = next;
    }
    header->condition->Remove();
    header->BecomePlain();
    footer->BecomePlain();
    changed = true;
  }
  return changed;
}

// It may ask which way to go, but of values that it doesn't change.
bool DoesNothing(const LoopHeader* loop) {
  if (!loop->postFooter->insts.IsEmpty() || loop->succs.size() != 2) return false;
  for (const Block* block = loop; block != loop->postFooter; block = NextInList(block)) {
    const bool decides = block->IsIfHeader() || block->IsLoopHeader();
    if (decides ? block->insts.First() != block->insts.Last() : !block->insts.IsEmpty()) return false;
    if (block->IsCall() || block->IsInlineFuncEnd()) return false;
  }
  return true;
}

// Whether there were any.
bool RemoveEmptyLoops(IRCFG* cfg) {
  bool any = false;
  if (cfg->compiler->stage() == SCStageCS) return any;
  for (LoopHeader* loop : cfg->loops) {
    if (loop->removed || !loop->IsLoopHeader() || !DoesNothing(loop)) continue;
    Block::RemoveEdge(loop, loop->succs[0]);
    loop->start->Remove();
    loop->BecomePlain();
    loop->postFooter->BecomePlain();
    any = true;
  }
  if (any) cfg->RemoveUnreachableBlocks();
  return any;
}

}  // namespace

void RemoveEmptyConstructs(Compiler* compiler) {
  IRCFG* cfg = compiler->oldIr;
  while (RemoveEmptyIfs(cfg) || RemoveEmptyFunctions(cfg) || RemoveEmptyLoops(cfg)) {
    cfg->CleanUpBlocks();
    if (compiler->IsSwitchOn(Switch::RemoveDeadCode)) DropUnread(compiler);
  }
}

}  // namespace sc
