// Control flow for a whole wave.
//
// Up to here, code branches as a single thread does. But a wave has one program counter for all of its lanes, so where
// lanes may part, both ways run one after the other, each with the lanes in EXEC that take it:
//
//     IF_TRUE c → then, else     header:  saved := EXEC
//                                         EXEC  := saved & c           nobody left: skip to `else`
//                                then:    …
//                                else:    EXEC  := saved & ~EXEC       nobody left: skip to `join`
//                                         …
//                                join:    EXEC  := saved
//
// A condition that all lanes share stays a compare and a branch. Loops run as long as some lane is in them:
//
//     before the loop:  entered := EXEC, inside := EXEC               only for loops that lanes leave by themselves
//     a break:          inside  &= ~EXEC                              nobody left: go to the exit
//     a continue:       running &= ~EXEC                              `running` holds EXEC from the header on
//     joins, else:      as above, but only lanes that are still in `inside` and `running`
//     latch:            EXEC    := inside                             and back to the header
//     exit:             EXEC    := entered
//
// Where a loop is left from its own level, not from inside of an if, EXEC has been `inside` before and is it again
// behind the break: there is nothing to save. And when that holds of all breaks, and none has something to do on its
// way, EXEC alone is enough:
//
//     a break:          EXEC    &= ~c                                 nobody left: go to the exit
//
// `inside` and `running` are changed in place, by BREAK and CONTINUE; the latch's branch names `inside`, so it lives as
// long as the loop. Ways that the code takes beside its own edges, from `then` to `else`, are extra edges of the graph.
//
// A lane mask, or another scalar, that is computed in a loop has the last iteration's value behind it, but a lane wants
// the value of its own last iteration. Such values leave the loop in a vector register.
#include "sc/core/build.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/target/target_info.h"
#include "sc/transform/passes.h"

namespace sc {
namespace {

bool IsDivergentIf(const SCInst* branch) {
  return branch && (branch->opcode == op::IF_TRUE || branch->opcode == op::IF_FALSE);
}

// The innermost region in which what a block does counts: a join and a loop's exit belong to what is around.
CFRegion* RegionAround(const SCBlock* block) {
  CFRegion* region = block->region;
  return region->exit == block && region->parent ? region->parent : region;
}

WhileLoop* LoopAround(const SCBlock* block) { return InnermostLoop(RegionAround(block)); }

// ---- Values that leave loops

class LoopResults {
 public:
  explicit LoopResults(Compiler* c) : compiler_(c), leavesApart_(c->passArena()), readers_(c->passArena()) {}

  void Run() {
    Vector<SCInst*> definitions(compiler_->passArena());
    for (SCBlock* block : compiler_->cfg->blocks)
      if (LoopAround(block))
        for (SCInst* inst : block->insts) definitions.PushBack(inst);
    if (definitions.empty()) return;
    for (SCInst* inst : definitions)
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
        SCOperand* value = inst->GetDst(i);
        if (value && (value->kind == kind::MaskTemp || value->kind == kind::ScalarTemp)) Leave(inst, value);
      }
  }

 private:
  void Leave(SCInst* definition, SCOperand* value) {
    WhileLoop* loop = LoopAround(definition->block);
    SCOperand* copy = nullptr;
    readers_.Clear();   // a copy: those that leave read something else then, and the copies read the value
    for (const SCUse& use : value->uses) readers_.PushBack(use);
    for (const SCUse& use : readers_) {
      SCInst* reader = use.inst;
      const SCBlock* place = reader->IsPhi() ? reader->block->GetPredecessor(use.srcIndex) : reader->block;
      if (RegionAround(place)->IsAncestorOf(loop) || !LeavesApart(loop)) continue;
      if (value->kind == kind::MaskTemp) {
        if (!copy) copy = Place(definition, Build(compiler_, op::V_CNDMASK_B32, VectorTemp(), 0, -1, value));
        SCInst* mask = Build(compiler_, op::V_CMP_U32, MaskTemp(), 0, copy, CondNotEqual);
        reader->block->InsertBefore(reader, mask);
        reader->ReplaceSrcOperand(use.srcIndex, mask->GetDst());
      } else if (reader->IsVectorAlu() ||
                 ((reader->IsPhi() || reader->opcode == op::MERGE) && !reader->GetDst()->IsScalarRegister())) {
        if (!copy) copy = CopyToVector(definition, value);
        reader->ReplaceSrcOperand(use.srcIndex, copy);
      }
    }
  }

  // Whether lanes can leave the loop in different iterations: some take an exit, or are at an exit that all who get there
  // take, while others have begun the next round.
  bool LeavesApart(const WhileLoop* loop) {
    uint8_t& known = leavesApart_.At(loop->entry->id);
    if (known) return known == 2;
    bool apart = IsDivergentIf(loop->entry->GetBranchInst());
    for (const SCBlock* from : loop->exit->preds) apart |= IsForSome(from->region, loop);
    bool continues = false;
    for (const SCBlock* block = loop->entry; block != loop->exit && !apart; block = block->GetNextBlock()) {
      apart = continues && SCBlock::HasEdge(block, loop->exit);
      continues |= SCBlock::HasEdge(block, loop->latch) && IsForSome(RegionAround(block), loop);
    }
    known = 1 + apart;
    return apart;
  }
  // Whether only some of the lanes that are in the loop may get into the region.
  static bool IsForSome(const CFRegion* region, const CFRegion* loop) {
    for (; region && region != loop; region = region->parent)
      if (region->IsIf() && IsDivergentIf(region->entry->GetBranchInst())) return true;
    return false;
  }

  SCOperand* Place(SCInst* after, SCInst* inst) {
    if (after->IsPhi()) after->block->InsertAfterPhis(inst); else after->block->InsertAfter(after, inst);
    inst->flags |= SCFlagCrossLane;
    return inst->GetDst();
  }

  SCOperand* CopyToVector(SCInst* definition, SCOperand* value) {
    const uint32_t dwords = value->Dwords();
    if (dwords == 1) return Place(definition, Build(compiler_, op::V_MOV_B32, VectorTemp(), value));
    SCInst* merge = Build(compiler_, op::MERGE, VectorTemp(dwords));
    Place(definition, merge);
    for (uint32_t i = 0; i < dwords; ++i) {
      SCInst* move = Build(compiler_, op::V_MOV_B32, VectorTemp(), Part(value, 4 * i, 4));
      merge->block->InsertBefore(merge, move);
      move->flags |= SCFlagCrossLane;
      merge->SetSrc(i, move->GetDst());
    }
    return merge->GetDst();
  }

  Compiler* compiler_;
  Vector<uint8_t> leavesApart_;   // by the header's id: 0 not known, 1 no, 2 yes
  Vector<SCUse> readers_;
};

// ---- Branches

class LaneControl {
 public:
  explicit LaneControl(Compiler* c)
      : compiler_(c), cfg_(c->cfg), waveRegisters_(c->passArena()), ifs_(c->passArena()), loops_(c->passArena()) {}

  void Run() {
    PrepareEntry();
    for (uint32_t i = 0; i < cfg_->waveRegisters; ++i) {
      waveRegisters_.PushBack(Build(compiler_, op::INPUT_VALUE, Register{kind::FixedVector, 4, int32_t(i)}));
      exec_->block->InsertAfter(exec_, waveRegisters_.back());
    }
    if (compiler_->targetInfo->GetHalf() != SCTargetInfo::Half::Whole) SkipWithoutLanes();
    for (SCBlock* block : cfg_->blocks) {
      for (SCInst* inst : block->insts) {
        if (inst->GetLaneMaskSrcIndex() >= 0) MaskMemoryAccess(inst);
        MakeConcrete(inst);
      }
      if (block->flags & SCBlockDerivatives) FillQuadsIn(block);
      Visit(block);
    }
    for (SCBlock* block : cfg_->blocks) JumpToSuccessor(block);
  }

 private:
  struct OpenRegion {
    CFRegion* region;
    SCInst* saved;        // EXEC from before a divergent if; null: all lanes go the same way
    SCBlock* elseBlock;   // where the other lanes get their turn; null: they have nothing to do, or it has begun
    bool isLoopsLevel = false;   // `saved` are the lanes inside of the loop: those that leave disappear from it
  };
  struct OpenLoop {
    WhileLoop* loop;
    bool leftDirectly;    // EXEC holds the lanes that are inside
    SCInst* entered;      // null until lanes leave by themselves
    SCInst* inside;       // likewise, and always when they leave directly
    SCInst* running;      // null until some continue by themselves
    uint32_t firstIf;     // in ifs_: those from there on are inside of the loop
    uint32_t divergentIfs;
  };

  // ---- Small pieces
  SCOperand* exec() const { return exec_->GetDst(); }
  SCInst* Save() { return Build(compiler_, op::S_MOV_B64, MaskTemp(), exec()); }
  SCInst* SetExec(const SCInst* lanes) { return Build(compiler_, op::S_MOV_B64, Exec(), lanes); }
  void SkipIfEmpty(SCBlock* from, SCBlock* to) {
    from->Append(Build(compiler_, op::S_CBRANCH_EXECZ, to, exec()));
    if (!SCBlock::HasEdge(from, to)) from->AddExtraEdge(to);
  }
  // The way from a header to a block that has phis needs a place for their copies.
  SCBlock* WayTo(SCBlock* header, SCBlock* to, CFRegion* region) {
    if (!to->HasInsts() || !to->GetFirstInst()->IsPhi() || to->preds.size() == 1) return to;
    SCBlock* way = SCBlock::SplitEdge(header, to, false);
    way->region = region;
    return way;
  }
  static bool HasScalarPhi(SCBlock* block) {
    for (SCInst* inst : block->insts) {
      if (!inst->IsPhi()) break;
      if (inst->GetDst()->IsScalarRegister()) return true;
    }
    return false;
  }
  // Code runs on from the block that is laid out in front.
  void FallInto(SCBlock* block) {
    SCBlock* before = PrevInList(block);
    if (before && !SCBlock::HasEdge(before, block)) before->AddExtraEdge(block);
  }

  // ---- The program's start: what the hardware gives comes first, and goes on in registers of our own. So the
  // hardware's are free from there on. Of vector registers, only functions need that: they take any.
  void PrepareEntry() {
    SCBlock* entry = cfg_->GetMainEntryBlock();
    SCInst* last = nullptr;
    Vector<SCInst*> inputs(compiler_->passArena());
    for (SCInst* inst : entry->insts)
      if (inst->opcode == op::INPUT_VALUE || inst->opcode == op::INPUT_REGISTER) inputs.PushBack(inst);
    for (SCInst* input : inputs) {
      SCInst* first = entry->GetFirstInst();
      if (last) input->MoveAfter(last); else if (input != first) input->MoveBefore(first);
      last = input;
      if (input->GetDst() && input->GetDst()->kind == kind::Exec) exec_ = input;
    }
    if (!exec_) {
      exec_ = Build(compiler_, op::INPUT_REGISTER, Exec());
      if (last) entry->InsertAfter(last, exec_); else entry->Prepend(exec_);
      last = exec_;
    }
    const SCInst* given = exec_;
    if (compiler_->stage() == SCStagePS) FillQuads();
    if (last == given) last = exec_;                     // whole quads take part in the copies
    for (SCInst* input : inputs) {
      SCOperand* value = input->GetDst();
      const bool isVector = value && value->kind == kind::Vgpr && cfg_->pipelineFlags & SCCFG::HasCalls;
      if (!value || (value->kind != kind::Sgpr && !isVector) || compiler_->shaderInfo->IsSharedInput(input)) continue;
      if (uint32_t(value->reg) < compiler_->targetInfo->GetKeptRegisterCount(false)) continue;  // they stay as they are
      const Register place = {value->kind, value->size, value->reg};
      SCInst* copy = Build(compiler_, op::MERGE, To(value));
      value->kind = isVector ? kind::VectorTemp : kind::ScalarTemp;
      value->reg = compiler_->NewRegister(value->kind);
      build::Add(input, place);
      build::Add(copy, input);
      entry->InsertAfter(last, copy);
      if (input == cfg_->known.scratchOffset) {          // who spills values finds them by it
        copy->flags |= input->flags & SCFlagKeep;
        cfg_->known.scratchOffset = copy;
      }
    }
  }

  // Waves that only the other half needs do nothing here but say that they are done. What lanes compute alike goes to
  // scalar registers: without lanes, these would have anything, as addresses and in loops' conditions.
  void SkipWithoutLanes() {
    SCBlock *entry = cfg_->GetMainEntryBlock(), *exit = cfg_->GetMainExitBlock();
    SCInst *first = nullptr, *done = nullptr;            // of the program itself, and of its end
    for (SCInst* inst : entry->insts)
      if (!first && inst->opcode != op::INPUT_VALUE && inst->opcode != op::INPUT_REGISTER && inst->opcode != op::MERGE)
        first = inst;
    if (SCInst* wave = cfg_->known.fromHardware[HwMessageWave]; wave && wave->IsLive() && first) {
      for (SCInst* inst : {wave->GetSrcDefInst(0), wave})
        if (inst == first) first = first->GetNextInst();
        else inst->MoveBefore(first);
    }
    for (SCInst* inst : exit->insts)
      if (inst->opcode == op::S_SENDMSG) done = inst;
    if (entry == exit && (!first || first == done)) return;
    SCBlock* end = done ? cfg_->SplitBlockAt(exit, done) : cfg_->SplitBlockAt(exit, nullptr);
    cfg_->SplitBlockAt(entry, first);                    // null: the block behind
    SkipIfEmpty(entry, end);
  }

  // The wave starts with the lanes that have a pixel. If some read their neighbours, all of their quads must run.
  void FillQuads() {
    SCInst* last = exec_;
    if (SCInst* live = cfg_->known.fromHardware[HwLiveLanes]; live && live->IsLive()) {
      SCInst* lanes = Build(compiler_, op::S_MOV_B64, To(live), exec());
      live->Remove();
      last->block->InsertAfter(last, lanes);
      last = lanes;
    }
    if (!static_cast<const SCShaderInfoPS*>(compiler_->shaderInfo)->needsWholeQuads) return;
    exec_ = Build(compiler_, op::S_WQM_B64, Exec(), exec());
    last->block->InsertAfter(last, exec_);
  }

  // Here lanes read their neighbours in an if that some of these haven't entered. They all run, and those others keep
  // what their registers hold: results have registers that are nobody else's, and are copied for the lanes of the if.
  void FillQuadsIn(SCBlock* block) {
    if (!block->HasInsts()) return;
    SCInst* saved = Save();
    SCInst* restore = SetExec(saved);
    block->InsertBeforeBranch(restore);
    uint32_t registers = cfg_->waveRegisters;
    for (SCInst* inst = block->GetFirstInst(); inst != restore; inst = inst->GetNextInst())
      if (SCOperand* result = inst->GetDst(); result && result->kind == kind::VectorTemp && !inst->IsPhi()) {
        KeepForLanes(restore, result);
        result->kind = kind::FixedVector;
        result->reg = registers;
        registers += result->Dwords();
      }
    SCInst* fill = Build(compiler_, op::S_WQM_B64, Exec(), saved);
    block->InsertAfterPhis(fill);
    block->InsertBefore(fill, saved);
  }

  // Who reads the value elsewhere gets a copy that is made behind `restore`.
  void KeepForLanes(SCInst* restore, SCOperand* value) {
    Vector<SCUse> readers(compiler_->passArena());
    for (const SCUse& use : value->uses)
      if (use.inst->block != restore->block) readers.PushBack(use);
    if (readers.empty()) return;
    SCInst* copy = Build(compiler_, op::MERGE, VectorTemp(value->Dwords()), value);
    restore->block->InsertAfter(restore, copy);
    for (const SCUse& use : readers) use.inst->ReplaceSrcOperand(use.srcIndex, copy->GetDst());
  }

  // ---- Accesses that only some lanes may run

  // Of a load into a part of a register: the rest, with zeros in that part. Null: it writes the whole register.
  SCInst* KeptPart(SCInst* load) {
    const int32_t old = load->IsLoad() ? load->GetTiedSrcIndex() : -1;
    if (old < 0) return nullptr;
    const uint32_t written = ((1u << 8 * load->dstWidth) - 1) << 8 * load->dstByte;
    SCInst* rest = Build(compiler_, op::V_AND_B32, VectorTemp(), ~written, SrcOf(load, old));
    load->block->InsertBefore(load, rest);
    return rest;
  }

  void MaskMemoryAccess(SCInst* inst) {
    SCBlock* block = inst->block;
    const int32_t mask = inst->GetLaneMaskSrcIndex();
    SCInst* kept = KeptPart(inst);
    SCInst* saved = Build(compiler_, op::S_AND_SAVEEXEC_B64, MaskTemp(), Exec(), SrcOf(inst, mask), exec());
    block->InsertBefore(inst, saved);
    SCInst* restore = SetExec(saved);
    block->InsertAfter(inst, restore);
    if (inst->IsLoad() && inst->GetDst()) {
      // The other lanes read zeros, and have what the load leaves of its register.
      const uint32_t dwords = inst->GetDst()->Dwords();
      SCInst* result = Build(compiler_, op::MERGE, To(inst));
      build::Add(inst, VectorTemp(dwords));
      block->InsertAfter(restore, result);
      for (uint32_t i = 0; i < dwords; ++i) {
        SCInst* select =
            Build(compiler_, op::V_CNDMASK_B32, VectorTemp(), 0, Part(inst, 4 * i, 4), SrcOf(inst, mask));
        if (kept) select->SetSrc(0, kept->GetDst());
        block->InsertBefore(result, select);
        result->SetSrc(i, select->GetDst());
      }
    }
    inst->RemoveSrc(mask);
    inst->flags &= ~SCFlagMasked;
  }

  // ---- Blocks in the order in which they are laid out
  void Visit(SCBlock* block) {
    CFRegion* region = block->region;
    const bool isMade = block->preds.empty() && !block->extraPreds.empty();
    if (isMade && region->exit != block) return;       // on the way; an end that no lane reaches closes its region
    if (!ifs_.empty() && ifs_.back().elseBlock == block) BeginElse(block);
    if (region->exit == block) {
      if (region->IsIf()) EndIf(block);
      if (region->IsWhileLoop()) EndLoop(block);
      if (region->IsFunc()) EndFunction(static_cast<FuncRegion*>(region), block);
    }
    if (region->entry == block) {
      if (region->IsIf()) BeginIf(region);
      if (region->IsWhileLoop()) BeginLoop(static_cast<WhileLoop*>(region));
    }
    if (!loops_.empty()) LeaveLoop(block);
  }

  void EndFunction(const FuncRegion* function, SCBlock* block) {
    if (function->isMain && !compiler_->shaderInfo->GetBatchSize()) block->Append(Build(compiler_, op::S_ENDPGM, 0));
  }

  // EXEC := those of `lanes` in which the branch's condition is as wanted. A compare for this branch alone then tests
  // the opposite, if need be: an AND has shorter forms.
  SCInst* Narrow(const SCInst* branch, SCOperand* lanes, bool wanted) {
    SCInst* compare = branch->GetSrcDefInst(0);
    const bool isOwn = compare && compare->As<SCInstVectorOpc>() && compare->row().srcType != SCTypeNone &&
                       compare->GetDst()->uses.size() == 1 && compare->GetCondition() != CondClass;
    if (!wanted && isOwn && InvertCompareCondition(compare) != compare->GetCondition()) {
      compare->As<SCInstVectorOpc>()->condition = InvertCompareCondition(compare);
      wanted = true;
    }
    SCInst* narrow = Build(compiler_, wanted ? op::S_AND_B64 : op::S_ANDN2_B64, Exec(), lanes, SrcOf(branch, 0));
    narrow->origin = branch->origin;
    return narrow;
  }

  // ---- Ifs
  void BeginIf(CFRegion* region) {
    SCBlock* header = region->entry;
    SCInst* branch = header->GetBranchInst();
    SCBlock* other = header->GetSuccessor(1);
    if (IsDivergentIf(branch) && IsDirectBreak(region)) return LeaveDirectly(region);
    if (!IsDivergentIf(branch)) {
      ifs_.PushBack({region, nullptr, nullptr});
      if (branch) LowerUniformBranch(branch, WayTo(header, other, region));
      return;
    }
    const bool isLoopsLevel = BreaksOnLoopsLevel(region);
    SCInst* saved;
    if (isLoopsLevel) {
      TrackLanes();
      saved = loops_.back().inside;
    } else {
      saved = Save();
      saved->origin = branch->origin;
      header->InsertBefore(branch, saved);
    }
    header->InsertBefore(branch,
                         Narrow(branch, isLoopsLevel ? exec() : saved->GetDst(), branch->opcode == op::IF_TRUE));
    branch->Remove();
    SCBlock* elseBlock = other == region->exit ? WayTo(header, other, region) : other;
    if (elseBlock == region->exit) {
      elseBlock = nullptr;
    } else if (elseBlock->HasInsts() || elseBlock->preds.size() > 1 || !SCBlock::HasEdge(elseBlock, region->exit) ||
               HasScalarPhi(region->exit)) {
      elseBlock = SCBlock::SplitEdge(header, elseBlock, false);
      elseBlock->region = region;
    }
    SkipIfEmpty(header, elseBlock ? elseBlock : region->exit);
    ifs_.PushBack({region, saved, elseBlock, isLoopsLevel});
    if (!loops_.empty()) ++loops_.back().divergentIfs;
  }

  void BeginElse(SCBlock* block) {
    OpenRegion& open = ifs_.back();
    open.elseBlock = nullptr;
    FallInto(block);
    block->Append(Build(compiler_, op::S_ANDN2_B64, Exec(), open.saved, exec()));
    if (!open.isLoopsLevel || loops_.back().running) KeepToLoopsLanes(open.region, block, block->GetLastInst());
    // Behind a block that leads to the join itself, only copies of the phis' values come: as short as a branch. Those
    // of scalars would act without any lane; they stand in a block of their own. Nor is there a loop without lanes: when
    // all others have left it, some are here.
    SCBlock* join = open.region->exit;
    const bool othersLeft = open.isLoopsLevel && !loops_.back().running && join->preds.size() == 1 &&
                            join->preds[0] == PrevInList(join) && join->preds[0] != PrevInList(block);
    if (!othersLeft && !SCBlock::HasEdge(block, join)) SkipIfEmpty(block, join);
  }

  void EndIf(SCBlock* join) {
    const OpenRegion open = ifs_.PopBack();
    if (!open.saved) return;
    FallInto(join);
    SCInst* restore = SetExec(open.saved);
    join->InsertAfterPhis(restore);
    if (loops_.empty()) return;
    OpenLoop& loop = loops_.back();
    --loop.divergentIfs;
    if (open.isLoopsLevel && !loop.running) return;
    // Perhaps all lanes of this part have left. Nothing may run without any: a loop would never end.
    if (KeepToLoopsLanes(open.region, join, restore) && (loop.divergentIfs || loop.running) && !join->GetBranchInst())
      SkipIfEmpty(join, loop.divergentIfs ? NextTurn() : loop.loop->latch);
  }

  // Where other lanes go on, when those that run now have left the loop.
  SCBlock* NextTurn() {
    uint32_t i = ifs_.size() - 1;
    while (!ifs_[i].saved) --i;
    return ifs_[i].elseBlock ? ifs_[i].elseBlock : ifs_[i].region->exit;
  }

  // Lanes that have left an iteration inside of the region don't come back in it. Whether there can be such.
  bool KeepToLoopsLanes(const CFRegion* region, SCBlock* block, SCInst* after) {
    if (!region->IsIfWithBreak() || loops_.empty()) return false;
    for (const SCInst* lanes : {loops_.back().inside, loops_.back().running}) {
      if (!lanes) continue;
      SCInst* narrow = Build(compiler_, op::S_AND_B64, Exec(), exec(), lanes);
      block->InsertAfter(after, narrow);
      after = narrow;
    }
    return loops_.back().inside;
  }

  // ---- Loops
  void BeginLoop(WhileLoop* loop) {
    loops_.PushBack({loop, IsLeftDirectly(loop), nullptr, nullptr, nullptr, ifs_.size(), 0});
    SCBlock* header = loop->entry;
    SCInst* branch = header->GetBranchInst();
    SCBlock* out = header->GetSuccessor(1) ? WayTo(header, header->GetSuccessor(1), loop) : nullptr;
    if (!branch) return;
    if (!IsDivergentIf(branch)) return LowerUniformBranch(branch, out);
    if (loops_.back().leftDirectly) {
      KeepEnteredLanes();
      header->InsertBefore(branch, Narrow(branch, exec(), branch->opcode == op::IF_TRUE));
      branch->Remove();
      return SkipIfEmpty(header, out);
    }
    TrackLanes();
    const bool onTrue = branch->opcode == op::IF_TRUE;
    SCInst* leaving = Build(compiler_, onTrue ? op::S_ANDN2_B64 : op::S_AND_B64, MaskTemp(), exec(), SrcOf(branch, 0));
    SCInst* staying = Build(compiler_, op::S_ANDN2_B64, Exec(), exec(), leaving);
    header->InsertBefore(branch, leaving);
    header->InsertBefore(branch, staying);
    branch->Remove();
    header->Append(Build(compiler_, op::BREAK, out, loops_.back().inside, leaving));
  }

  void KeepEnteredLanes() {
    OpenLoop& open = loops_.back();
    if (open.entered) return;
    open.entered = Save();
    open.loop->entry->GetPredecessor(0)->InsertBeforeBranch(open.entered);
    open.loop->exit->InsertAfterPhis(SetExec(open.entered));
  }

  // The loop's lanes are counted from its start on.
  void TrackLanes() {
    OpenLoop& open = loops_.back();
    if (open.inside) return;
    KeepEnteredLanes();
    open.inside = Save();
    open.loop->entry->GetPredecessor(0)->InsertBeforeBranch(open.inside);
  }

  // A way out of a loop that does nothing but lead there, from an if on the loop's own level. Null: there is none.
  static SCBlock* GetWayOut(const WhileLoop* loop, const CFRegion* region) {
    if (!region->IsIfWithBreak() || region->parent != loop) return nullptr;
    for (SCBlock* way : region->entry->succs)
      if (!way->HasInsts() && way->preds.size() == 1 && way->succs.size() == 1 && way->succs[0] == loop->exit)
        return way;
    return nullptr;
  }

  // Whether all lanes that leave do it from the loop's own level, none goes on to the next round by itself, and values
  // that are read behind the loop need no copies on their way: these would be made for the lanes that stay.
  bool IsLeftDirectly(const WhileLoop* loop) const {
    if (!compiler_->IsSwitchOn(Switch::RemoveBranches) || loop->latch->preds.size() > 1) return false;
    if (const SCInst* first = loop->exit->GetFirstInst(); first && first->IsPhi()) return false;
    for (const SCBlock* from : loop->exit->preds)
      if (from != loop->entry && GetWayOut(loop, from->region) != from) return false;
    return true;
  }

  // Whether an if with a break stands on the level of its loop, where EXEC holds all lanes that are inside.
  bool BreaksOnLoopsLevel(const CFRegion* region) {
    return compiler_->IsSwitchOn(Switch::RemoveBranches) && !loops_.empty() && !loops_.back().leftDirectly &&
           region->IsIfWithBreak() && region->parent == loops_.back().loop && !loops_.back().divergentIfs &&
           !loops_.back().running;
  }
  bool IsDirectBreak(const CFRegion* region) {
    return !loops_.empty() && loops_.back().leftDirectly && GetWayOut(loops_.back().loop, region);
  }
  void LeaveDirectly(CFRegion* region) {
    SCBlock *header = region->entry, *exit = loops_.back().loop->exit, *way = GetWayOut(loops_.back().loop, region);
    SCInst* branch = header->GetBranchInst();
    KeepEnteredLanes();
    const bool staysOnTrue = (branch->opcode == op::IF_TRUE) == (way != header->succs[0]);
    header->InsertBefore(branch, Narrow(branch, exec(), staysOnTrue));
    branch->Remove();
    header->ReplaceSucc(way, exit);
    exit->ReplacePred(way, header);
    way->Unlink();
    SkipIfEmpty(header, exit);
    ifs_.PushBack({region, nullptr, nullptr});
  }

  void EndLoop(SCBlock*) {
    const OpenLoop open = loops_.PopBack();
    SCBlock* latch = open.loop->latch;
    if (latch->succs.empty() || latch->GetBranchInst()) return;
    SCInst* back = Build(compiler_, op::S_BRANCH, open.loop->entry);
    if (open.inside) {
      latch->InsertAfterPhis(SetExec(open.inside));
      build::Add(back, open.inside);
    }
    latch->Append(back);
  }

  // Breaks and continues: edges from inside an if to the exit or the latch of the loop.
  void LeaveLoop(SCBlock* block) {
    OpenLoop& open = loops_.back();
    if (block == open.loop->entry || block == open.loop->latch || block->succs.size() != 1) return;
    const bool breaks = block->succs[0] == open.loop->exit;
    if (!breaks && (block->succs[0] != open.loop->latch || RegionAround(block) == open.loop)) return;
    if (open.leftDirectly) return;
    // When all lanes go together, a jump does it; unless others wait for the next round already.
    if (!open.divergentIfs && !(breaks && open.running)) return;
    TrackLanes();
    if (breaks) {
      block->Append(Build(compiler_, op::BREAK, open.loop->exit, open.inside, exec()));
    } else {
      if (!open.running) open.loop->entry->InsertAfterPhis(open.running = Save());
      block->Append(Build(compiler_, op::CONTINUE, open.loop->latch, open.running, exec()));
    }
    if (ifs_.size() > open.firstIf && ifs_.back().saved) return;   // what follows is the other lanes' turn
    SCBlock* next = cfg_->NewBlockAfter(block);
    next->region = block->region;
    SCBlock* turn = open.divergentIfs ? NextTurn() : open.loop->latch;
    next->Append(Build(compiler_, op::S_BRANCH, turn));
    block->AddExtraEdge(next);
    next->AddExtraEdge(turn);
  }

  // Of constants, scalar instructions take only short ones of 64 bits.
  bool ComparesScalars64(const SCInst* branch) const {
    const SCTargetInfo* target = compiler_->targetInfo;
    bool takes = target->AllowsScalarCompare64();
    for (uint32_t i : {0, 1})
      if (const SCOperand* source = branch->GetSrc(i); source->IsConstant())
        takes = takes && source->IsImm() && target->IsInlineConstant64(source->immLow, source->immHigh);
    return takes;
  }

  // ---- Branches that all lanes take alike. They go to `other` when the condition doesn't hold.
  void LowerUniformBranch(SCInst* branch, SCBlock* other) {
    SCBlock* block = branch->block;
    auto place = [&](SCInst* inst) {
      inst->origin = branch->origin;
      block->InsertBefore(branch, inst);
      return inst;
    };
    const Register scc = {kind::Scc, 4, 0}, vcc = {kind::Vcc, -1, 0};
    const SCCondition condition = SCCondition(branch->GetCondition());
    const bool isVector = (branch->GetSrc(0) && branch->GetSrc(0)->IsVectorRegister()) ||
                          (branch->GetSrc(1) && branch->GetSrc(1)->IsVectorRegister());
    auto compareVector = [&](uint32_t opcode, uint32_t size) {
      if (size == 4 && branch->GetSrc(0)->IsVectorRegister() && !branch->GetSrc(1)->IsVectorRegister())
        return place(Build(compiler_, opcode, vcc, SrcOf(branch, 1), SrcOf(branch, 0),
                           SCCondition(MirrorCondition(condition))));
      SCInst* compare = Build(compiler_, opcode, vcc, SrcOf(branch, 0), SrcOf(branch, 1), condition);
      if (!branch->GetSrc(1)->IsVectorRegister()) {
        SCInst* value = place(size > 4 ? Build(compiler_, op::V_MOV_B64, VectorTemp(2), SrcOf(branch, 1))
                                       : Build(compiler_, op::V_MOV_B32, VectorTemp(), SrcOf(branch, 1)));
        compare->SetSrc(1, value->GetDst());
      }
      return place(compare);
    };
    SCInst* test;
    uint32_t jump = op::S_CBRANCH_VCCZ;
    switch (branch->opcode) {
      case op::SIF_ZERO: case op::SIF_NONZERO: {
        const bool zero = branch->opcode == op::SIF_ZERO;
        jump = op::S_CBRANCH_SCC0;
        if (branch->GetSrcCount() > 1)
          test = place(Build(compiler_, zero ? op::S_BITCMP0_B32 : op::S_BITCMP1_B32, scc, SrcOf(branch, 0),
                             SrcOf(branch, 1)));
        else
          test = place(Build(compiler_, op::S_CMP_U32, scc, SrcOf(branch, 0), 0, zero ? CondEqual : CondNotEqual));
        break;
      }
      case op::SIF_CMP_F32: test = compareVector(op::V_CMP_F32, 4); break;
      case op::SIF_CMP_F64: test = compareVector(op::V_CMP_F64, 8); break;
      case op::SIF_CMP_I64: test = compareVector(op::V_CMP_I64, 8); break;
      case op::SIF_CMP_U64:
        if (!isVector && (condition == CondEqual || condition == CondNotEqual) && ComparesScalars64(branch)) {
          jump = op::S_CBRANCH_SCC0;
          test = place(Build(compiler_, op::S_CMP_U64, scc, SrcOf(branch, 0), SrcOf(branch, 1), condition));
        } else {
          test = compareVector(op::V_CMP_U64, 8);
        }
        break;
      case op::SIF_CMP_I32: case op::SIF_CMP_U32: {
        const bool isSigned = branch->opcode == op::SIF_CMP_I32;
        if (isVector) {
          test = compareVector(isSigned ? op::V_CMP_I32 : op::V_CMP_U32, 4);
        } else {
          jump = op::S_CBRANCH_SCC0;
          test = place(Build(compiler_, isSigned ? op::S_CMP_I32 : op::S_CMP_U32, scc, SrcOf(branch, 0),
                             SrcOf(branch, 1), condition));
        }
        break;
      }
      case op::SIF_TRUE: case op::SIF_FALSE:
        test = place(Build(compiler_, op::S_AND_B64, vcc, SrcOf(branch, 0), exec()));
        if (branch->opcode == op::SIF_FALSE) jump = op::S_CBRANCH_VCCNZ;
        break;
      default: return;   // one of the hardware's own
    }
    if (SCInstVectorAlu* vector = test->AsVectorAlu(); vector && branch->AsInternalCF()->denormMode)
      vector->denormMode = branch->AsInternalCF()->denormMode;
    place(Build(compiler_, jump, other, test));
    branch->Remove();
  }

  // ---- What is left
  void MakeConcrete(SCInst* inst) {
    if (inst->opcode == op::S_BALLOT) {
      SCInst* lanes = Build(compiler_, op::S_AND_B64, To(inst), SrcOf(inst, 0), exec());
      inst->block->InsertBefore(inst, lanes);
      inst->Remove();
    } else if (inst->IsVectorAlu()) {
      if (cfg_->waveRegisters) PlaceWaveRegister(inst);
    } else if (inst->IsScalarAlu()) {
      const uint32_t concrete = compiler_->targetInfo->FindSignatureVariant(inst->opcode);
      if (concrete != op::NONE) inst->SetOpcode(concrete);
    }
  }

  // What was a memory so far is a register now, the same one for all accesses.
  void PlaceWaveRegister(SCInst* inst) {
    if (inst->GetSrcCount() && inst->GetSrc(0)->kind == kind::WaveState)
      inst->SetSrc(0, waveRegisters_[inst->GetSrc(0)->reg]->GetDst());
    const SCOperand* state = inst->GetDst();
    const bool writes = state && state->kind == kind::WaveState;
    const bool writesLane = writes && inst->opcode == op::V_WRITELANE_B32;
    if (!writes && inst->opcode != op::V_GET_WV_B32) return;
    SCInst* made = Build(compiler_, writesLane ? op::V_WRITELANE_B32 : op::V_MOV_B32);
    if (writes) build::Add(made, Register{kind::FixedVector, 4, state->reg});
    build::Add(made, To(inst));
    for (uint32_t i = 0; i < 1u + writesLane; ++i) build::Add(made, SrcOf(inst, i));
    made->flags |= SCFlagCrossLane;
    inst->block->InsertBefore(inst, made);
    if (inst->opcode == op::V_INIT_WV_B32) {
      SCInst* saved = Build(compiler_, op::S_OR_SAVEEXEC_B64, ScalarTemp(2), Exec(), ~uint64_t(0), exec());
      inst->block->InsertBefore(made, saved);
      inst->block->InsertBefore(inst, SetExec(saved));
    }
    inst->Remove();
  }

  void JumpToSuccessor(SCBlock* block) {
    SCBlock* next = block->GetNextBlock();
    if (block->succs.empty() || SCBlock::HasEdge(block, next) || SCBlock::HasExtraEdge(block, next)) return;
    const SCInst* last = block->GetLastInst();
    if (last && (last->opcode == op::S_BRANCH || last->opcode == op::S_ENDPGM)) return;
    block->Append(Build(compiler_, op::S_BRANCH, block->succs[0]));
  }

  Compiler* compiler_;
  SCCFG* cfg_;
  SCInst* exec_ = nullptr;   // the definition of the lanes that the program starts with
  Vector<SCInst*> waveRegisters_;
  Vector<OpenRegion> ifs_;
  Vector<OpenLoop> loops_;
};

}  // namespace

void ControlLanesByMasks(Compiler* compiler) {
  LoopResults(compiler).Run();
  LaneControl(compiler).Run();
}

}  // namespace sc
