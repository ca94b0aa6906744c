// Removes ifs that do nothing any more: both parts are empty, and no value depends on which way control took.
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

}  // namespace

void RemoveEmptyConstructs(Compiler* compiler) {
  IRCFG* cfg = compiler->oldIr;
  Vector<IfHeader*> headers(compiler->passArena());
  for (Block* block : cfg->blocks)
    if (IfHeader* header = block->As<IfHeader>()) headers.PushBack(header);
  bool changed = false;
  while (!headers.empty()) {                         // inner ones first
    IfHeader* header = headers.PopBack();
    IfFooter* footer = header->footer;
    if (!IsEmptyPart(header->thenBlock, footer) || !IsEmptyPart(header->elseBlock, footer)) continue;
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
    cfg->MakePlain(header);
    cfg->MakePlain(footer);
    changed = true;
  }
  if (changed) cfg->CleanUpBlocks();
}

}  // namespace sc
