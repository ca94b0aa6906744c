#include "sc/core/build.h"
#include "sc/opt/loops/loops.h"

namespace sc {
namespace {

// As sources may change that own their constants.
SCSource Kept(const SCSource& source, Arena* arena) {
  SCSource kept = source;
  if (source.opnd->IsConstant()) {
    kept.opnd = new (arena) SCOperand();
    kept.opnd->kind = source.opnd->kind, kept.opnd->size = source.opnd->size, kept.opnd->reg = source.opnd->reg;
    kept.opnd->imm = source.opnd->imm;
  }
  return kept;
}

void Read(SCInst* inst, uint32_t i, const SCSource& source) {
  inst->SetSrcFull(i, source.opnd, source.subloc, source.size);
}

// Blocks in a row, up to `last`, and regions that begin there: what was in `from` is in `to` afterwards.
void MoveToRegion(SCBlock* first, const SCBlock* last, const CFRegion* from, CFRegion* to) {
  for (SCBlock* block = first;; block = block->GetNextBlock()) {
    if (block->region == from) block->region = to;
    else if (block->region && block->region->entry == block && block->region->parent == from)
      block->region->parent = to;
    if (block == last) return;
  }
}

}  // namespace

SCUnroller::Body SCUnroller::Open(const SCIDVLoopAttr& attr, bool copies) {
  Arena* arena = compiler_->passArena();
  WhileLoop* loop = attr.loop;
  SCBlock *header = loop->entry, *latch = loop->latch, *test = attr.exitBranch->block;
  Body body = {loop,
               header,
               latch,
               test,
               test->region,
               nullptr,
               Vector<SCBlock*>(arena),
               Vector<SCSource>(arena),
               Vector<SCSource>(arena)};
  const int32_t back = header->GetPredIndex(latch);
  for (const SCInst* phi : header->insts) {
    if (!phi->IsPhi()) break;
    body.carried.PushBack(Kept(phi->src(1 - back), arena));
    body.next.PushBack(Kept(phi->src(back), arena));
  }
  if (copies) {
    cfg_->NewStamp();  // on the way out
    for (SCBlock* way = test->succs[attr.exitSuccessor]; way != loop->exit; way = way->succs[0]) cfg_->Visit(way);
    for (SCBlock* block = header;; block = block->GetNextBlock()) {
      if (!cfg_->IsVisited(block)) body.blocks.PushBack(block);
      if (block == latch) break;
    }
  }
  latch->RemoveEdge(header);
  header->RemovePhiSources(back);
  body.first = SCBlock::SplitEdge(header->preds[0], header, false);
  body.first->region = loop;
  loop->entry = body.first;
  cfg_->hasDominators = false;
  return body;
}

SCBlock* SCUnroller::Copy(Body& body, SCBlock* at, uint32_t count) {
  for (; count; --count) {
    SCBlockMap blocks(compiler_->passArena(), body.blocks.size());
    SCOperandMap operands(compiler_->passArena(), 4 * body.blocks.size());
    cfg_->CloneBlocks(body.blocks, at, body.header, body.latch, blocks, operands);
    SCBlock *header = blocks.Lookup(body.header), *test = blocks.Lookup(body.test);
    uint32_t i = 0;
    for (SCInst* phi : header->insts) {
      if (!phi->IsPhi()) break;
      Read(phi, 0, body.carried[i]);
      SCSource next = body.next[i];
      if (SCOperand* own = next.opnd->IsConstant() ? nullptr : operands.Lookup(next.opnd)) next.opnd = own;
      body.carried[i++] = next;
    }
    at = blocks.Lookup(body.latch);
    test->GetBranchInst()->Remove();
    MoveToRegion(header, at, test->region, body.loop);
  }
  return at;
}

void SCUnroller::Continue(Body& body) {
  uint32_t i = 0;
  for (SCInst* phi : body.header->insts) {
    if (!phi->IsPhi()) break;
    Read(phi, 0, body.carried[i]);
    body.carried[i] = body.next[i];
    ++i;
  }
}

void SCUnroller::Unroll(const SCIDVLoopAttr& attr, uint32_t copies) {
  Body body = Open(attr, copies > 1);
  const uint32_t before = attr.rounds % copies;
  Vector<SCInst*> phis(compiler_->passArena());
  Vector<Counter> counters(compiler_->passArena());
  uint32_t i = 0;
  for (const SCInst* phi : body.header->insts) {
    if (!phi->IsPhi()) break;
    const SCOperand *old = phi->GetDst(), *start = body.carried[i].opnd;
    const bool isNumbered = old->kind >= kind::VectorTemp && old->kind <= kind::M0Temp;
    SCInst* own = Build(compiler_, op::PHI, Register{old->kind, old->size, isNumbered ? -1 : old->reg});
    Read(own, 0, body.carried[i]);
    body.first->Append(own);
    phis.PushBack(own);
    const SCIDVPhiAttr counter = start->IsImm() ? FindStep(phi, body.next[i]) : SCIDVPhiAttr();
    if (counter.elementSize)
      counters.PushBack({own->GetDst(), start->immLow, counter.step * copies, attr.rounds / copies});
    body.carried[i++] = {own->GetDst(), old->size, 0, 0};
  }
  Copy(body, body.first, before);
  Continue(body);
  SCBlock* last = cfg_->NewBlockAfter(body.latch);
  last->region = body.loop;
  last->origin = body.latch->origin;
  body.latch->AddEdge(last);
  body.loop->latch = last;
  Copy(body, body.latch, copies - 1 - before);
  last->AddEdge(body.first);
  for (i = 0; i < phis.size(); ++i) Read(phis[i], 1, body.carried[i]);

  SCInst* rounds = Build(compiler_, op::PHI, ScalarTemp(), attr.rounds - before);
  body.first->InsertAfterPhis(rounds);
  SCInst* less = Build(compiler_, op::S_SUB_I32, ScalarTemp(), rounds, copies);
  last->Append(less);
  rounds->SetSrc(1, less->GetDst());
  SCInst* branch = Build(compiler_, op::SIF_CMP_U32, rounds, 0, attr.exitSuccessor ? CondNotEqual : CondEqual);
  branch->origin = attr.exitBranch->origin;
  body.test->InsertAfter(attr.exitBranch, branch);
  attr.exitBranch->Remove();
  if (copies > 1) FoldCounters(body.first, last->GetNextBlock(), counters);
}

void SCUnroller::UnrollFully(const SCIDVLoopAttr& attr) {
  Body body = Open(attr, true);
  Copy(body, body.first, attr.rounds);
  Continue(body);
  // The original is left by its test: what follows in the loop never runs.
  attr.exitBranch->Remove();
  body.test->RemoveEdge(body.test->succs[!attr.exitSuccessor]);
  MoveToRegion(body.first, body.latch, body.leaving, body.loop->parent);
  MoveToRegion(body.first, body.latch, body.loop, body.loop->parent);
  if (body.loop->exit->region == body.loop) body.loop->exit->region = body.loop->parent;
  const SCBlock* end = body.latch->GetNextBlock();
  RemoveDead(body);
  FoldCounters(body.first, end, Vector<Counter>(compiler_->passArena()));
}

void SCUnroller::RemoveDead(const Body& body) {
  cfg_->NewStamp();  // on what still runs
  Vector<SCBlock*> open(compiler_->passArena());
  for (open.PushBack(body.header), cfg_->Visit(body.header); !open.empty();)
    for (SCBlock* succ : open.PopBack()->succs)
      if (succ != body.loop->exit && cfg_->Visit(succ)) open.PushBack(succ);
  for (SCBlock *block = body.header, *next; block; block = next) {
    next = block == body.latch ? nullptr : block->GetNextBlock();
    if (cfg_->IsVisited(block)) continue;
    const CFRegion* region = block->region;
    const bool isEnd = region->exit == block || block->IsLoopLatch();
    if (isEnd && cfg_->IsVisited(region->entry)) continue;  // of a loop that goes round once
    block->RemoveAllEdges();
    if (block->callee) block->ClearCalleeRegion();
    for (SCInst* inst : block->insts) inst->Remove();
    block->Unlink();
  }
}

}  // namespace sc
