/*
 * Creates the blocks of the control-flow graph and keeps their edges, instructions and partner
 * links in step. An edge is held twice, in the successors of one block and the predecessors of the
 * other, so edits here change both lists. Phi sources go by position among the predecessors, which
 * is why several edits overwrite a slot instead of removing and adding. Edges have to go before a
 * block is unlinked.
 */
#include "sc/oldir/block.h"

#include "sc/oldir/ircfg.h"

namespace sc {

Block::Block(Compiler* owner, BlockKind blockKind)
    : kind(blockKind), id(owner->oldIr->nextBlockId++), cfg(owner->oldIr) {
  cfg->hasJumps |= IsBreak() || IsContinue() || IsInlineFuncEnd();
}

Arena* Block::arena() const { return cfg->blockArena; }

const char* Block::GetKindName() const {
  // Expanded from the same list as BlockKind, so a kind's value is its index here.
  static constexpr const char* kNames[] = {
#define IR_BLOCK_KIND(name, text) text,
#include "sc/oldir/block_kinds.def"
#undef IR_BLOCK_KIND
  };
  return kNames[uint32_t(kind)];
}

void Block::SetNestingLevel(uint32_t level) {
  nestingLevel = level;
  if (const IfHeader* header = As<IfHeader>()) {
    header->thenBlock->nestingLevel = header->footer->nestingLevel = level;
    if (header->elseBlock) header->elseBlock->nestingLevel = level;
  }
}

// ---- Instructions

void Block::Append(IRInst* inst) {
  insts.Append(inst);
  inst->block = this;
  // A line of -1 means that no position is set; one set earlier is kept.
  if (inst->line == -1 && !IsEntry() && !(cfg->flags & IRCFG::NoPositions)) inst->SetDebugLoc(cfg->curLine, cfg->curColumn);
}

void Block::Prepend(IRInst* inst) {
  insts.Prepend(inst);
  inst->block = this;
}

void Block::InsertAfter(IRInst* anchor, IRInst* inst) {
  inst->LinkAfter(anchor);
  inst->block = this;
  if (inst->line == -1) inst->SetDebugLoc(anchor->line, anchor->column);
}

void Block::InsertBefore(IRInst* anchor, IRInst* inst) {
  inst->LinkBefore(anchor);
  inst->block = this;
  if (inst->line == -1) inst->SetDebugLoc(anchor->line, anchor->column);
}

void EntryBlock::AddEntryInst(IRInst* inst) {
  if (lastDeclaration) InsertAfter(lastDeclaration, inst);
  else Prepend(inst);
  // Only instructions without sources move the mark. Adding declaration A, then X with sources,
  // then declaration B gives A, B, X.
  if (!inst->srcCount) lastDeclaration = inst;
}

// ---- Edges

void Block::AddEdge(Block* from, Block* to) {
  // A block occurs at most once among the predecessors, so an index identifies its edge.
  if (to->HasPredecessor(from)) return;
  from->succs.PushBack(to);
  to->preds.PushBack(from);
}

void Block::RemoveEdge(Block* from, Block* to) {
  const int32_t succ = from->GetSuccIndex(to), pred = to->GetPredIndex(from);
  if (succ >= 0) from->succs.RemoveAt(succ);
  if (pred < 0) return;
  to->preds.RemoveAt(pred);
  // Phis stand first, so the first other instruction ends the search. Their sources count from 1:
  // losing predecessor 1 removes operand 2.
  for (IRInst* inst : to->insts) {
    if (inst->opcode() != IrPhi) break;
    inst->RemoveSrcOperand(pred + 1);
  }
}

void Block::ReplaceSuccessor(Block* old, Block* fresh) {
  const int32_t place = GetSuccIndex(old), pred = old->GetPredIndex(this);
  assert(place >= 0);
  if (pred >= 0) old->preds.RemoveAt(pred);
  // With an edge to the new block already there, the slot is dropped instead of doubled: replacing
  // A by B in [A, B] leaves [B].
  if (fresh->HasPredecessor(this)) {
    succs.RemoveAt(place);
  } else {
    succs[place] = fresh;
    fresh->preds.PushBack(this);
  }
}

void Block::ReplacePredecessor(Block* old, Block* fresh) {
  const int32_t place = GetPredIndex(old), succ = old->GetSuccIndex(this);
  assert(place >= 0);
  if (succ >= 0) old->succs.RemoveAt(succ);
  if (fresh->GetSuccIndex(this) >= 0) {
    preds.RemoveAt(place);
  } else {
    preds[place] = fresh;
    fresh->succs.PushBack(this);
  }
}

void Block::SplitEdge(Block* succ, Block* middle) {
  const int32_t place = GetSuccIndex(succ), pred = succ->GetPredIndex(this);
  assert(place >= 0 && pred >= 0);
  // Both slots are overwritten in place, so branch order and the phi sources of the successor
  // still match.
  succs[place] = middle;
  succ->preds[pred] = middle;
  middle->preds.PushBack(this);
  middle->succs.PushBack(succ);
}

void Block::Bypass() {
  assert(preds.size() == 1 && succs.size() == 1);
  Block *pred = preds[0], *succ = succs[0];
  // Redirecting would double an existing edge here, so both edges go, and phis in the successor
  // lose this block's source.
  if (succ->HasPredecessor(pred)) {
    RemoveEdge(pred, this);
    RemoveEdge(this, succ);
    return;
  }
  pred->succs[pred->GetSuccIndex(this)] = succ;
  succ->preds[succ->GetPredIndex(this)] = pred;
  preds.Clear();
  succs.Clear();
}

void Block::RemoveAndUnlink() {
  assert(preds.empty() && succs.empty());
  removed = true;
  ++cfg->removedBlocks;
  // Phis at the callee's start have a source for each call site, in the order of callSites: site 0
  // is operand 1. The index is taken before the removal that shifts later sites.
  if (CallBlock* call = As<CallBlock>()) {
    const int32_t place = call->callee->callSites.IndexOf(call);
    if (place >= 0) call->callee->callSites.RemoveAt(place);
    for (IRInst* phi : call->callee->insts)
      if (place >= 0 && phi->opcode() == IrPhi) phi->RemoveSrcOperand(place + 1);
  }
  Unlink();
}

// ---- The kinds

IfHeader::IfHeader(Compiler* owner, IRInst* conditionInst)
    : Block(owner, kKind), condition(conditionInst), thenBlock(new (cfg->blockArena) Block(owner)),
      footer(new (cfg->blockArena) IfFooter(owner, this)) {
  AddEdge(this, thenBlock);
  Append(condition);
}

namespace {

// The last block of the part of an if that begins at `block`: what lies inside is passed from head to foot.
Block* FindPartEnd(Block* block, const IfFooter* footer) {
  // Breaks and continues are tested first, as their edges leave the part. A nested if or loop is
  // skipped by going on from its footer; following a loop's body would lead back to its header.
  for (;;) {
    if (block->IsBreak() || block->IsContinue()) return block;
    if (IfHeader* inner = block->As<IfHeader>()) block = inner->footer;
    else if (LoopHeader* loop = block->As<LoopHeader>()) block = loop->postFooter;
    else if (block->succs.empty() || block->succs[0] == footer) return block;
    else block = block->succs[0];
  }
}

}  // namespace

Block* IfHeader::GetThenEnd() { return FindPartEnd(thenBlock, footer); }
Block* IfHeader::GetElseEnd() { return elseBlock ? FindPartEnd(elseBlock, footer) : this; }

LoopHeader::LoopHeader(Compiler* owner)
    : Block(owner, kKind), start(cfg->NewInst(IrWhileStart)), footer(new (cfg->blockArena) LoopFooter(owner, this)),
      postFooter(new (cfg->blockArena) PostLoopFooter(owner, this)) {
  cfg->loops.PushBack(this);
  start->SetOperandRegNumType(0, 0, regtype::LOOP);
  start->SetSrcIntConst(1, ~0u);
  Append(start);
}

CallBlock::CallBlock(Compiler* owner, SubrEntryBlock* called) : Block(owner, kKind), callee(called) {
  // The position gained here is the one that RemoveAndUnlink looks up to drop the matching phi
  // sources.
  callee->callSites.PushBack(this);
}

SubrEntryBlock::SubrEntryBlock(Compiler* owner) : Block(owner, kKind), callSites(cfg->arena) {
  cfg->subroutines.PushBack(this);
}

}  // namespace sc
