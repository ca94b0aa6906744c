// The graph of machine-level code: a block for each of the old IR's, and regions for its ifs and loops.
#include "sc/translate/translator.h"

namespace sc {

namespace {

// Gives the blocks of the old IR their machine-level counterparts and nests these in regions for
// functions, ifs and loops. MakeBlocks comes first: with a stack it pairs headers and footers and
// stores one region in both. Enter then takes the blocks in turn, adds their edges and keeps the
// stack regions_, from which headers get their parent and plain blocks their region. Both passes
// rest on Opens and Closes, so a kind of block added to one needs its partner in the other. Branch
// ends an if's header, and DropFakeExits works on edges that Enter has added.
bool Opens(const Block* block) {
  return block->IsEntry() || block->IsSubrEntry() || block->IsIfHeader() || block->IsLoopHeader();
}
bool Closes(const Block* block) {
  return block->IsExit() || block->IsSubrExit() || block->IsIfFooter() || block->IsPostLoopFooter();
}

}  // namespace

void IRTranslator::MakeBlocks() {
  Arena* arena = compiler->compileArena();
  struct Open {
    Block* header;
    bool leavesLoop;         // an if with a break or continue inside
  };
  Vector<Open> open(compiler->passArena());
  blocks_.Resize(ir->nextBlockId);
  for (Block* old : ir->blocks) {
    SCBlock* fresh = cfg->NewBlock();
    blocks_[old->id] = fresh;
    // Marks the ifs from the innermost outwards and stops at the nearest loop. With loop, if A, if
    // B and then a break, B and A are marked; ifs around the loop are not, as control stays inside
    // them.
    if (old->IsBreak() || old->IsContinue())
      for (uint32_t i = open.size(); i-- > 0 && !open[i].header->IsLoopHeader();) open[i].leavesLoop = true;
    if (Opens(old)) open.PushBack({old, false});
    if (!Closes(old)) continue;
    if (open.empty()) compiler->FatalError(SCFatalProgram);
    const Open top = open.PopBack();
    SCBlock* header = BlockOf(top.header);
    const auto partners = [&](bool fit) { if (!fit) compiler->FatalError(SCFatalProgram); };
    CFRegion* region;
    if (old->IsIfFooter()) {
      partners(top.header->IsIfHeader());
      if (top.leavesLoop) region = new (arena) IfWithBreak(header, fresh);
      else region = new (arena) IfThenElse(header, fresh);
    } else if (old->IsPostLoopFooter()) {
      partners(top.header->IsLoopHeader());
      // The latch is looked up here, so a loop's footer has to precede its post-loop footer in
      // ir->blocks.
      SCBlock* latch = BlockOf(top.header->As<LoopHeader>()->footer);
      WhileLoop* loop = new (arena) WhileLoop(header, fresh, latch);
      const int32_t unroll = top.header->As<LoopHeader>()->controlValue;
      // 0 leaves the setting that the loop was constructed with, 0x1FFF becomes 1, and other
      // values go through unchanged.
      if (unroll) loop->unrollSetting = unroll == 0x1FFF ? 1 : unroll;
      latch->region = region = loop;
    } else {
      partners(top.header->IsEntry() || top.header->IsSubrEntry());
      FuncRegion* function = new (arena) FuncRegion(cfg, header, fresh);
      function->isMain = old->IsExit();
      cfg->functions.Append(function);
      region = function;
    }
    header->region = fresh->region = region;
  }
  if (!open.empty()) compiler->FatalError(SCFatalProgram);
}

// Goes on to the next block, and joins it to those before it.
void IRTranslator::Enter(const Block* old) {
  block = BlockOf(old);
  // A loop's header has its footer among the preds, which Enter reaches later. That works because
  // MakeBlocks has already made all blocks.
  for (const Block* pred : old->preds) BlockOf(pred)->AddEdge(block);
  if (Opens(old)) {
    if (!regions_.empty()) block->region->parent = regions_.back();
    if (block->region->IsWhileLoop()) {
      WhileLoop* loop = static_cast<WhileLoop*>(block->region);
      loop->depth = loop->parent->GetLoopValue() + 1;
    }
    regions_.PushBack(block->region);
  } else if (Closes(old)) {
    // The footer keeps the region it closes, but what follows it belongs to the region around.
    regions_.PopBack();
  } else if (!block->region) {
    block->region = regions_.back();
  }
}

// The old IR leads from an endless loop's header to what follows the loop, so that it is reached at all. If there is a
// real way out, that edge goes.
void IRTranslator::DropFakeExits() {
  for (const LoopHeader* loop : ir->loops) {
    SCBlock* block = BlockOf(loop);
    if (!block || !block->IsLoopHeader() || block->GetBranchInst() || block->succs.size() < 2) continue;
    SCBlock* way = block->succs[1];
    SCBlock* exit = block->region->exit;
    // With a single predecessor, the fake edge is the only thing that keeps the exit reachable, so
    // it stays. The block between must be empty and lead to the exit alone, or unlinking it would
    // lose code.
    if (exit->preds.size() < 2 || way->HasInsts() || way->succs.size() != 1 || way->succs[0] != exit) continue;
    // Phi sources go by predecessor index, which can be asked for only while the edge still
    // exists.
    exit->RemovePhiSources(exit->GetPredIndex(way));
    way->RemoveEdge(exit);
    block->RemoveEdge(way);
    way->Unlink();
  }
}

// ---- The branch behind an if's header. The then part runs where the condition holds.

namespace {

bool IsUniform(const IRInst* definition) {
  if (!definition) return false;
  if (definition->IsLiteralDefinition()) return true;
  uint32_t row;
  return definition->opcode() == IrCbLoad && definition->GetParm(1) && definition->GetParm(1)->DstType() == regtype::cb &&
         definition->GetSrcLiteral(2, 0, &row);
}

}  // namespace

void IRTranslator::Branch(IfHeader* header) {
  const IRInst* condition = header->condition;
  if (condition->opcode() != IrCmp1D || !condition->ComparesWithZero())
    compiler->Unsupported(condition->opInfo->name());
  const bool whenZero = condition->GetCompareCode() == IRInst::IsZero;
  const SCCondition relation = whenZero ? CondEqual : CondNotEqual;
  // A value that is the same for all lanes needs no mask: one scalar compare and branch decides
  // for them together.
  if (IsUniform(WriterOf(condition, 1)) && !header->ilFlags[0]) {
    SCInst* branch = New(op::SIF_CMP_U32, condition);
    SetSource(branch, 0, condition, 1, 0);
    branch->SetSrcImm(1, 0);
    build::Add(branch, relation);
    Place(branch);
  } else {
    const Definition definition = FindDefinition(condition, 1, 0);
    SCOperand* mask = definition.inst && !definition.inst->IsLiteralDefinition() ? ResultOf(definition).opnd : nullptr;
    const bool isMask = mask && mask->kind == kind::MaskTemp;
    if (!isMask) {
      SCInst* compare = New(op::V_CMP_U32, condition);
      compare->SetSrcImm(0, 0);
      SetSource(compare, 1, condition, 1, 0);
      build::Add(compare, MaskTemp());
      build::Add(compare, relation);
      mask = Place(compare)->GetDst();
    }
    // A value that is a mask already is tested as it is, so "equal to zero" turns into IF_FALSE. A
    // compare made above has the relation in it, and its mask is right for IF_TRUE in both cases.
    SCInst* branch = New(isMask && whenZero ? op::IF_FALSE : op::IF_TRUE, condition);
    branch->SetSrc(0, mask);
    Place(branch);
  }
  block->region->keepBranch = header->ilFlags[1];
}

}  // namespace sc
