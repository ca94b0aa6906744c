// Ifs, loops, switches and functions: from IL's brackets to blocks and edges.
//
// The layout grows at prevBlock. A construct's record waits on its stack until it is closed. Switches are ifs: each
// case tests the selector, and the rest of the switch stands in its else part.
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

void ExpansionInfo::LinkBlock(Block* block) {
  block->SetNestingLevel(nestDepth_);
  cfg->InsertBlockAfter(prevBlock, block);
  Block::AddEdge(prevBlock, block);
  prevBlock = block;
}

void ExpansionInfo::OpenBodyBlock() { LinkBlock(curBlock = new (cfg->blockArena) Block(compiler)); }

void ExpansionInfo::EmitAlone(IRInst* made) {
  OpenBodyBlock();
  EmitInst(made);
  OpenBodyBlock();
}

// ---- Ifs

void ExpansionInfo::OpenIf(const IRSource& condition, bool whenZero, uint32_t token) {
  IRInst* compare = cfg->NewInst(IrCmp1D);
  SetSource(compare, 1, condition[0]);
  compare->SetCompareCode(whenZero ? IRInst::IsZero : IRInst::IsNotZero);
  IfHeader* header = new (cfg->blockArena) IfHeader(compiler, compare);
  header->ilFlags[0] = token >> 19 & 1;
  header->ilFlags[1] = token >> 20 & 1;
  cfg->ResolveOperands(compare);
  ifStack_.PushBack(header);
  if (!loopStack_.empty()) ++loopStack_.back().openIfs;

  LinkBlock(header);
  cfg->InsertBlockAfter(header, header->thenBlock);
  curBlock = prevBlock = header->thenBlock;
}

void ExpansionInfo::ExpandElse() {
  IfHeader* header = ifStack_.back();
  Block* block = header->elseBlock = new (cfg->blockArena) Block(compiler);
  block->SetNestingLevel(nestDepth_);
  Block::AddEdge(header, block);
  cfg->InsertBlockAfter(prevBlock, block);
  curBlock = prevBlock = block;
}

namespace {

bool Jumps(const Block* block) { return block->IsBreak() || block->IsContinue(); }

}  // namespace

// A jump that ends a part of an if leaves it; the part's new end.
Block* ExpansionInfo::TakeJump(Block* jump) {
  Block* end = jump->preds[0];
  Block::RemoveEdge(end, jump);
  jump->Unlink();
  if (prevBlock == jump) prevBlock = end;
  return end;
}

// When both parts end by leaving the loop, one jump behind the if is enough. When one breaks and the other continues,
// one of them moves there as well: so what follows an if is always reached from it. What leaves a switch comes there,
// too, and mustn't meet a jump.
void ExpansionInfo::CloseIf() {
  IfHeader* header = ifStack_.back();
  if (!header->elseBlock) ExpandElse();
  Block *thenEnd = header->GetThenEnd(), *elseEnd = header->GetElseEnd(), *moved = nullptr;
  if (Jumps(thenEnd) && Jumps(elseEnd) && !(header->isCase && switchStack_.back().isLeft)) {
    if (thenEnd->kind == elseEnd->kind) {
      Block* extra = elseEnd;
      elseEnd = TakeJump(extra);
      ForgetJump(extra);
    }
    Block*& end = elseEnd->IsContinue() ? elseEnd : thenEnd;
    moved = end;
    end = TakeJump(moved);
  }

  IfFooter* footer = header->footer;
  footer->SetNestingLevel(nestDepth_);
  cfg->InsertBlockAfter(prevBlock, footer);
  if (!Jumps(thenEnd)) Block::AddEdge(thenEnd, footer);
  if (!Jumps(elseEnd)) Block::AddEdge(elseEnd, footer);
  prevBlock = footer;
  OpenBodyBlock();
  ifStack_.PopBack();
  if (!loopStack_.empty()) --loopStack_.back().openIfs;
  if (moved) LinkBlock(curBlock = moved);
}

// ---- Loops

void ExpansionInfo::OpenLoop(uint32_t control) {
  LoopHeader* header = new (cfg->blockArena) LoopHeader(compiler);
  header->controlValue = control;
  cfg->ResolveOperands(header->start);
  LinkBlock(header);
  loopStack_.PushBack({header});
  ++nestDepth_;
  OpenBodyBlock();
}

// An integer constant says how often it runs, where aL begins and by how much it grows. A repeat loop leaves aL alone.
// All is done where each turn begins, so that a continue needs no more.
void ExpansionInfo::OpenCountedLoop() {
  const bool countsIndex = !(inst.token >> 16 & 1);
  const IRSource constant = ExpandSourceOperand(0);
  FlushQueuedInsts(false);
  VRegInfo *count = NewTemp(), *index = GetILRegister(regtype::R, kLoopIndexRegister), *outer = nullptr;
  Emit(IrMovFloat, count, kWriteAll, {constant});
  if (countsIndex) {
    Emit(IrMovFloat, outer = NewTemp(), kWriteX, {IRSource(index)});
    Emit(IrSubInt, count, kWriteW, {IRSource(count, kSwizzleY), IRSource(count, kSwizzleZ)});
  }
  OpenLoop();
  loopStack_.back().outerIndex = outer;
  loopStack_.back().count = count;
  VRegInfo* runs = NewTemp();
  Emit(IrSetGTInt, runs, kWriteX, {IRSource(count, kSwizzleX), IRSource::Int(0)});
  OpenIf(IRSource(runs), true);
  ExpandBreak();
  CloseIf();
  Emit(IrSubInt, count, kWriteX, {IRSource(count, kSwizzleX), IRSource::Int(1)});
  if (!countsIndex) return;
  Emit(IrAddInt, count, kWriteW, {IRSource(count, kSwizzleW), IRSource(count, kSwizzleZ)});
  Emit(IrMovFloat, index, kWriteX, {IRSource(count, kSwizzleW)});
}

// Behind a call: the function may have returned from inside a loop of its own.
void ExpansionInfo::ResumeLoopIndex() {
  uint32_t i = loopStack_.size();
  while (i && !loopStack_[i - 1].outerIndex) --i;
  if (!i) return;
  Emit(IrMovFloat, GetILRegister(regtype::R, kLoopIndexRegister), kWriteX,
       {IRSource(loopStack_[i - 1].count, kSwizzleW)});
}

void ExpansionInfo::CloseLoop() {
  const LoopRecord loop = loopStack_.PopBack();
  LoopHeader* header = loop.header;
  LoopFooter* footer = header->footer;
  PostLoopFooter* exit = header->postFooter;
  if (prevBlock->IsContinue()) ForgetJump(prevBlock), TakeJump(prevBlock);     // it would lead there anyway
  footer->SetNestingLevel(nestDepth_--);
  cfg->InsertBlockAfter(prevBlock, footer);
  if (!prevBlock->IsBreak()) Block::AddEdge(prevBlock, footer);
  if (footer->NumPredecessors()) Block::AddEdge(footer, header);

  prevBlock = footer;
  Block* last = new (cfg->blockArena) Block(compiler);
  last->SetNestingLevel(nestDepth_);
  cfg->InsertBlockAfter(footer, last);
  Block::AddEdge(header, last);
  prevBlock = last;
  LinkBlock(exit);
  OpenBodyBlock();
  if (loop.outerIndex)
    Emit(IrMovFloat, GetILRegister(regtype::R, kLoopIndexRegister), kWriteX, {IRSource(loop.outerIndex)});
}

void ExpansionInfo::ExpandBreak() {
  const LoopRecord& loop = loopStack_.back();
  BreakBlock* jump = new (cfg->blockArena) BreakBlock(compiler, loop.header);
  LinkBlock(curBlock = jump);
  Block::AddEdge(jump, loop.header->postFooter);
}

void ExpansionInfo::ExpandContinue() {
  const LoopRecord& loop = loopStack_.back();
  if (!loop.openIfs) return;                         // the decoder goes on at the loop's end
  ContinueBlock* jump = new (cfg->blockArena) ContinueBlock(compiler, loop.header);
  LinkBlock(curBlock = jump);
  Block::AddEdge(jump, loop.header->footer);
  cfg->continues.PushBack(jump);
}

void ExpansionInfo::ForgetJump(Block* block) {
  if (ContinueBlock* next = block->As<ContinueBlock>()) cfg->continues.RemoveAt(cfg->continues.IndexOf(next));
  Block::RemoveEdge(block, block->succs[0]);
}

// ---- Functions that keep their calls. Their blocks stand behind the program's exit.

SubrEntryBlock* ExpansionInfo::FunctionOf(uint32_t label) {
  if (SubrEntryBlock* known = functions_.Lookup(label)) return known;
  SubrEntryBlock* entry = new (cfg->blockArena) SubrEntryBlock(compiler);
  functions_.SetPair(label, entry);
  return entry;
}

bool ExpansionInfo::ExpandControlFlow() {
  switch (inst.opcode) {
    case IL_ifc: {
      static constexpr struct { uint16_t opcode; bool swaps; } kRelations[8] = {
          {IrSetNE_Dx10, false}, {IrSetE_Dx10, false}, {IrSetGE_Dx10, false}, {IrSetGTDx10, false},
          {IrSetGE_Dx10, true},  {IrSetGTDx10, true}};
      const auto& relation = kRelations[inst.token >> 16 & 7];
      if (!relation.opcode) compiler->FatalError(SCFatalProgram);
      const IRSource a = ExpandSourceOperand(0)[0], b = ExpandSourceOperand(1)[0];
      FlushQueuedInsts(false);
      VRegInfo* holds = NewTemp();
      Emit(relation.opcode, holds, kWriteX, {relation.swaps ? b : a, relation.swaps ? a : b});
      return OpenIf(IRSource(holds), false, inst.token), true;
    }
    case IL_ifnz:
    case IL_if_logicalz:
    case IL_if_logicalnz: {
      const IRSource condition = ExpandSourceOperand(0);
      FlushQueuedInsts(false);
      return OpenIf(condition, inst.opcode == IL_if_logicalz, inst.token), true;
    }
    case IL_else: return ExpandElse(), true;
    case IL_endif: return CloseIf(), true;

    case IL_whileloop: {
      const uint32_t unroll = inst.token >> 16;   // 12 bits; a 13th one says that it isn't to be unrolled
      return OpenLoop(unroll == 0x1FFF ? unroll : unroll & 0xFFF), true;
    }
    case IL_loop: return OpenCountedLoop(), true;
    case IL_endloop: return CloseLoop(), true;
    case IL_break: return ExpandBreak(), true;
    case IL_continue: return ExpandContinue(), true;

    case IL_switch: {
      const IRSource value = decoder->hasOnlyDefault ? IRSource::Int(0) : ExpandSourceOperand(0);
      FlushQueuedInsts(false);
      VRegInfo* selector = NewTemp();
      Emit(IrMovFloat, selector, kWriteAll, {value});
      return switchStack_.PushBack({selector, 0, nullptr, false}), true;
    }
    case IL_case: {
      SwitchRecord& s = switchStack_.back();
      VRegInfo* holds = NewTemp();
      Emit(IrSetEInt, holds, kWriteX, {IRSource(s.selector, kSwizzleX), IRSource::Int(inst.data[0])});
      OpenIf(IRSource(holds), false);
      ifStack_.back()->SetCaseLink(s.lastCase);
      return s.lastCase = ifStack_.back(), true;
    }
    case kEndCase: return ++switchStack_.back().openCount, ExpandElse(), true;
    case kLeaveSwitch:
      switchStack_.back().isLeft = true;
      return EmitInst(cfg->NewInst(IrDynamicReturnSwitch)), true;
    case IL_endswitch:
      for (uint32_t i = switchStack_.back().openCount; i; --i) CloseIf();
      return switchStack_.PopBack(), true;

    case IL_endmain:
      if (compiler->stage() == SCStageHS) FinishHull();
      CloseBatch();
      Block::AddEdge(curBlock, cfg->exitBlock);
      ExportOutputs();
      return prevBlock = cfg->exitBlock, true;
    case IL_ret_dyn: {
      IRInst* leave = cfg->NewInst(IrDynamicReturn);
      leave->leftBody() = inst.data[0];
      return EmitInst(leave), true;
    }
    case IL_endfunc:                                 // of a body that stands in place of its call
      LinkBlock(new (cfg->blockArena) InlineFuncEndBlock(compiler, inst.data[0]));
      return OpenBodyBlock(), ResumeLoopIndex(), true;
    case IL_call:
      LinkBlock(new (cfg->blockArena) CallBlock(compiler, FunctionOf(inst.data[0])));
      return OpenBodyBlock(), ResumeLoopIndex(), true;
    case IL_func:
      funcEntryBlock_ = FunctionOf(inst.data[0]);
      cfg->InsertBlockAfter(prevBlock, funcEntryBlock_);
      prevBlock = funcEntryBlock_;
      return OpenBodyBlock(), true;
    case IL_ret: return LinkBlock(curBlock = new (cfg->blockArena) SubrExitBlock(compiler, funcEntryBlock_)), true;

    case IL_label: return true;                      // that no one jumps to: see branches.cpp
    case IL_branch:                                  // others are ifs and loops by now
    case IL_branch_logicalz:
    case IL_branch_logicalnz: compiler->FatalError(SCFatalProgram);   // its function has no end
    case IL_fcall: compiler->FatalError(SCFatalInternal);
    case IL_dcl_function_table:
    case IL_dcl_interface_ptr:
    case IL_dcl_function_body: case IL_nop: return true;
  }
  return false;
}

}  // namespace sc
