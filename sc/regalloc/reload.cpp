// Where there is room, spilled values stay in registers.
#include <algorithm>
#include <utility>

#include "sc/core/build.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/shader_info.h"
#include "sc/regalloc/constraints.h"
#include "sc/regalloc/spiller.h"

namespace sc {

using namespace op;

// ---- How much room there is, and when values are read next

// Counts them for each register, then writes them down.
void SCRegisterAllocator::Spiller::FindReads() {
  // The order has the last block first, so it is walked from its end. The first round only counts
  // in `end`. Then each register gets its own stretch of `readsAt_`, and the second round fills
  // it. Positions only grow, so each stretch is sorted, which the binary search in NextRead relies
  // on.
  const Vector<SCBlock*>& order = allocator_->function_->order;
  for (const bool writes : {false, true}) {
    // Positions begin at 1, since Enter starts one before a block's first position, and that
    // mustn't wrap around.
    uint32_t position = 1;
    auto read = [&](const SCSource& source) {
      if (!IsSpilled(source.opnd)) return;
      ForEachRegister(source, [&](uint32_t reg) {
        if (writes) readsAt_[readsOf_[reg].end] = position;
        ++readsOf_[reg].end;
      });
    };
    for (uint32_t i = order.size(); i-- > 0;) {
      const SCBlock* block = order[i];
      const uint32_t begin = position;
      for (const SCInst* inst : block->insts) {
        // Phis take no position of their own. RewriteInstruction counts in the same way, and the
        // two must stay in step, or every next read would be wrong.
        if (inst->IsPhi()) continue;
        for (const SCSource& source : inst->srcs()) read(source);
        // Lives are measured in doubled positions, so that the odd numbers between them can stand
        // for moments between two instructions.
        for (uint32_t d = 0; !writes && d < inst->GetNumDsts(); ++d)
          if (const SCOperand* dst = inst->GetDst(d); IsSpilled(dst))
            for (uint32_t reg = dst->reg; reg < dst->reg + Dwords(dst); ++reg) lives_[reg].begin = 2 * position;
        ++position;
      }
      // What phis read counts at the end of the block that the value comes from, at one position
      // behind its last instruction.
      for (const SCBlock* to : block->succs)
        for (const SCInst* phi : to->insts) {
          if (!phi->IsPhi()) break;
          read(phi->src(to->GetPredIndex(block)));
        }
      // A block of three instructions that begins at 1 has them at 1, 2 and 3, the reads of phis
      // at 4, and its end at 5, where the next block begins.
      blocks_[PlaceOf(block)] = {begin, ++position};
      for (const WhileLoop* loop = InnermostLoop(block->region); loop && !writes; loop = InnermostLoop(loop->parent)) {
        Loop& l = loops_[PlaceOf(loop->entry)];
        // An end of 0 means that the loop hasn't been met yet. Its first block in program order
        // sets the beginning, and each later one moves the end. The room starts at the limit, for
        // MeasureLoops to lower.
        if (!l.end) l = {begin, 0, limit_, limit_};
        l.end = position;
      }
    }
    if (writes) break;
    uint32_t count = 0;
    for (Reads& reads : readsOf_) {
      const uint32_t own = reads.end;
      // All three start at the same index. `end` moves up again as the second round writes, and
      // `next` as the rewriting passes the reads.
      reads = {count, count, count};
      count += own;
    }
    readsAt_.Resize(count);
  }
}

// Finds the tightest spot of each loop, since what stays for a whole loop must fit everywhere in
// it. A block counts for all loops around it, so an outer loop never has more room than an inner
// one.
void SCRegisterAllocator::Spiller::MeasureLoops() {
  for (const SCBlock* block : allocator_->function_->order) {
    const WhileLoop* loop = InnermostLoop(block->region);
    if (!loop) continue;
    VisitBackward(block);
    int32_t room = limit_, forAll = limit_;
    for (const Step& step : steps_) {
      room = std::min(room, std::min(step.room, step.roomBehind));
      // If all that is read is in registers already, nothing has to be loaded in front of an
      // instruction, and the room set aside for its spilled sources is free for copies, too.
      forAll = std::min(forAll, std::min(step.room + step.sources, step.roomBehind));
    }
    for (; loop; loop = InnermostLoop(loop->parent)) {
      Loop& l = loops_[PlaceOf(loop->entry)];
      l.room = std::min(l.room, room);
      l.forAll = std::min(l.forAll, forAll);
    }
  }
}

// Behind the position that we have reached, whichever way leads there.
uint32_t SCRegisterAllocator::Spiller::NextInOrder(uint32_t reg) {
  // `next` only moves forward, so all calls for a register together pass each of its reads once.
  // This needs a `position_` that never goes back.
  Reads& reads = readsOf_[reg];
  while (reads.next < reads.end && readsAt_[reads.next] <= position_) ++reads.next;
  return reads.next < reads.end ? readsAt_[reads.next] : kNever;
}

// What a loop doesn't read any more in this round, it may read in the next one.
uint32_t SCRegisterAllocator::Spiller::NextRead(uint32_t reg) {
  const uint32_t next = NextInOrder(reg);
  if (next < blocks_[PlaceOf(block_)].end) return next;
  // `behind_` has what is alive at the start of the blocks that follow. A register that isn't
  // there has no reader left, on any way.
  if (!behind_.Contains(reg)) return kNever;
  uint32_t more = 0;
  const uint32_t madeAt = blocks_[PlaceOf(c_.values[reg].value->def->block)].begin;
  for (const WhileLoop* loop = InnermostLoop(block_->region); loop;
       loop = InnermostLoop(loop->parent), more = kLeavesLoop) {
    const Loop& l = loops_[PlaceOf(loop->entry)];
    if (next < l.end) break;
    // A value made inside the loop is made anew in each round, so its earlier reads don't come
    // again. Only an outer loop can matter then.
    if (madeAt >= l.begin && madeAt < l.end) continue;
    const Reads& reads = readsOf_[reg];
    const uint32_t* first = std::lower_bound(readsAt_.begin() + reads.first, readsAt_.begin() + reads.next, l.begin);
    // The next round is thought of as lying right behind this one. In a loop from 10 to 30, seen
    // from position 20, a read at 12 comes at 30 + 12 - 10 = 32. `more` puts it behind all that
    // happens before the inner loop is left.
    if (first != readsAt_.begin() + reads.next) return l.end + *first - l.begin + more;
  }
  // The value is still alive here, so the result must stay below kNever, or its copy would be
  // dropped as unneeded. The cap leaves room for `more`: the largest result is kNever - 1.
  return std::min(next, kNever - 1 - kLeavesLoop) + more;
}

// ---- Copies in registers

SCRegisterAllocator::Spiller::Copy* SCRegisterAllocator::Spiller::Find(uint32_t reg) {
  // `copyOf_` isn't cleaned up when copies go or lists change, so an entry may be stale. It counts
  // only if the copy at that index is for the same register.
  const uint32_t i = copyOf_[reg];
  return i < copies_->size() && (*copies_)[i].reg == reg ? &(*copies_)[i] : nullptr;
}

// Replaces the copy if there is one, and then also clears its `loop`. Callers that mustn't lose a
// copy held for a loop have to check that first. Adding may move the list, so pointers from Find
// shouldn't be used behind it.
void SCRegisterAllocator::Spiller::Keep(uint32_t reg, SCOperand* value, uint32_t subloc, uint32_t nextRead) {
  Copy* copy = Find(reg);
  if (!copy) {
    copyOf_[reg] = copies_->size();
    copies_->PushBack({});
    copy = &copies_->back();
  }
  *copy = {value, nullptr, reg, nextRead, now_, uint16_t(subloc), lacksLanes_};
}

// The last copy takes the place of the one that goes. Loops that forget while they walk therefore
// run from the end: what moves down has been looked at already.
void SCRegisterAllocator::Spiller::Forget(uint32_t reg) {
  Copy* copy = Find(reg);
  if (!copy) return;
  copyOf_[copies_->back().reg] = copyOf_[reg];
  *copy = copies_->back();
  copies_->PopBack();
}

void SCRegisterAllocator::Spiller::MarkUses(const SCSource& source) {
  if (!IsSpilled(source.opnd)) return;
  ForEachRegister(source, [this](uint32_t reg) {
    Copy* copy = Find(reg);
    // An instruction may read a register twice, but its copy takes room once. So `used_` counts it
    // only the first time.
    if (!copy || copy->usedAt == now_) return;
    // It lives long enough to be spilled itself, should that be needed.
    if (copy->usedAt + 1 < now_) copy->value->def->flags &= ~kSpillCode;
    copy->usedAt = now_;
    ++used_;
  });
}

// What is read last goes first.
void SCRegisterAllocator::Spiller::MakeRoomForCopies(int32_t room, bool usedOnesToo) {
  // Nothing is stored here: the value's place gets it where it is defined or changes, so a copy
  // can simply be dropped. Without `usedOnesToo`, `room` is what is left beside the copies that
  // the instruction reads.
  for (int32_t count = int32_t(copies_->size()) - (usedOnesToo ? 0 : used_); count > room; --count) {
    const Copy* last = nullptr;
    // Copies held for a loop stay, even if the room is exceeded. Among equal next reads the
    // highest register goes, so the choice doesn't depend on the order of the list, which Forget
    // changes.
    for (const Copy& copy : *copies_)
      if (!copy.loop && (usedOnesToo || copy.usedAt != now_) &&
          (!last || copy.nextRead > last->nextRead || (copy.nextRead == last->nextRead && copy.reg > last->reg)))
        last = &copy;
    if (!last) return;
    Forget(last->reg);
  }
}

// What is in the same register on all ways into the block.
// Ways that we don't know yet come from further down in a loop:
// there, only what stays for the whole loop counts.
void SCRegisterAllocator::Spiller::Enter(const SCBlock* block) {
  const SCBlock* before = std::exchange(block_, block);
  // One before the first instruction, as RewriteInstruction moves on before it does anything else.
  position_ = blocks_[PlaceOf(block)].begin - 1;

  const WhileLoop* loop = InnermostLoop(block->region);
  bool knowsAll = true, changesLoop = false;
  bool isBehind = true;  // the copies are those at the end of the block before …
  bool loses = false;    // … some of which aren't needed on this way
  copies_ = nullptr;
  uint32_t ways = 0;
  auto come = [&](const SCBlock* from) {
    CopyList* copies = copiesBehind_[PlaceOf(from)];
    if (!copies) {
      knowsAll = false;
      return;
    }
    // The last one to ask may take the list itself and change it. All others need their own, as it
    // will be read again.
    const bool isLast = !--waysOut_[PlaceOf(from)];  // nobody asks for its copies again
    changesLoop |= InnermostLoop(from->region) != loop;
    loses |= from != before || !isLast || changesLoop;
    if (!ways++) {
      isBehind = from == before;
      copies_ = isLast ? copies : NewList();
      if (!isLast) copies_->Resize(copies->size()), std::copy(copies->begin(), copies->end(), copies_->begin());
      // Behind the block just rewritten, `copyOf_` fits already, and a duplicate of its list has
      // the same indices. For a list from elsewhere it has to be set up again.
      for (uint32_t i = 0; i < copies_->size() && !isBehind; ++i) copyOf_[(*copies_)[i].reg] = i;
      return;
    }
    // With three ways, say the second one stamps its matches with 8. The third gives 9 only to
    // those that have 8, so in the end just the copies with the newest stamp are on all ways. The
    // same register isn't enough: value and offset must match, too, or the code behind would read
    // different registers depending on the way.
    ++now_;  // a copy that all ways so far have was used at the last one
    for (const Copy& copy : *copies)
      if (Copy* other = Find(copy.reg); other && other->value == copy.value && other->subloc == copy.subloc)
        if (ways == 2 || other->usedAt == now_ - 1) other->usedAt = now_;
    if (isLast) spareLists_.PushBack(copies);
  };
  // This way comes first, while `copyOf_` still describes its list.
  if (before && block->GetPredIndex(before) >= 0) come(before);
  for (const SCBlock* from : block->preds)
    if (from != before) come(from);
  // Scalar copies must also hold on the extra ways into a block. Rewrite counts those ways for
  // scalars in the same manner, and both must agree, or a list would be reused too early or never.
  if (!c_.vector)
    for (const SCBlock* from : block->extraPreds) come(from);
  if (!copies_) copies_ = NewList();

  // For now this is what is alive at the block's start, to drop the rest. Further down it is
  // filled again with what is alive behind the block, as NextRead expects.
  behind_.Clear();
  behind_.InsertAll(c_.aliveAtStart[block->id]);
  const uint32_t onAllWays = now_;
  for (uint32_t i = copies_->size(); (loses || !knowsAll) && i-- > 0;) {
    Copy& copy = (*copies_)[i];
    // The hold ends with the loop. This comes before the test below, so that behind the loop the
    // copy is treated like any other.
    if (copy.loop && !block->IsInRegion(copy.loop)) copy.loop = nullptr;
    if (!behind_.Contains(copy.reg) || (ways > 1 && copy.usedAt != onAllWays) || (!knowsAll && !copy.loop))
      Forget(copy.reg);
  }
  // A new stamp, so that no copy seems to be used by what comes next.
  ++now_;

  behind_.Clear();
  for (const SCBlock* to : block->succs) behind_.InsertAll(c_.aliveAtStart[to->id]);
  if (!c_.vector)
    for (const SCBlock* to : block->extraSuccs) behind_.InsertAll(c_.aliveAtStart[to->id]);
  // Copies that come straight from the block before, in the same loop, have their next reads
  // already. Another way or another loop can change the distance.
  for (uint32_t i = 0; (!isBehind || ways > 1 || changesLoop) && i < copies_->size(); ++i)
    if (Copy& copy = (*copies_)[i]; changesLoop || copy.nextRead <= position_) copy.nextRead = NextRead(copy.reg);
}

// Lists are reused once the last way out of a block has been taken, so their number follows the
// blocks that wait for successors, not all blocks.
SCRegisterAllocator::Spiller::CopyList* SCRegisterAllocator::Spiller::NewList() {
  CopyList* list = spareLists_.empty() ? new (arena()) CopyList(arena()) : spareLists_.PopBack();
  list->Clear();
  return list;
}

// Some blocks begin while lanes are off that belong to them, and end when some are off already. What is loaded there
// serves those lanes alone. Definitions themselves are no loads.
SCRegisterAllocator::Spiller::Lanes SCRegisterAllocator::Spiller::LanesBehind(const SCInst* inst) {
  bool writesExec = false;
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    writesExec |= inst->GetDst(i) && inst->GetDst(i)->kind == kind::Exec;
  if (!writesExec || inst->flags & kSpillCode) return Lanes::Same;  // a load for all lanes stands in between
  switch (inst->opcode) {
    case S_AND_B64:
    case S_AND_SAVEEXEC_B64: return Lanes::Fewer;
    case S_ANDN2_B64: return inst->GetSrc(1)->kind == kind::Exec ? Lanes::OfTheBlock : Lanes::Fewer;  // else; break
    case S_MOV_B64: return Lanes::OfTheBlock;
    default: return Lanes::All;
  }
}

// The steps run from the block's end to its beginning, so what is assigned last comes from the
// first instruction that changes the mask. If that one brings the block's lanes back, they are
// missing until then. Scalars don't depend on lanes.
void SCRegisterAllocator::Spiller::FindLanes() {
  lacksLanes_ = false;
  for (Step& step : steps_) {  // the first one decides
    if (!c_.vector || !step.inst) continue;
    step.lanes = LanesBehind(step.inst);
    if (step.lanes != Lanes::Same) lacksLanes_ = step.lanes == Lanes::OfTheBlock;
  }
}

// With fewer lanes from here on, older copies still have all that is needed. When lanes come back,
// copies loaded without them are wrong there; when all are switched on, every loaded copy is.
// Values in the registers of their own definition stay.
void SCRegisterAllocator::Spiller::FollowLanes(Lanes lanes) {
  if (lanes == Lanes::Same) return;
  lacksLanes_ = lanes == Lanes::Fewer;
  for (uint32_t i = copies_->size(); !lacksLanes_ && i-- > 0;)
    if (const Copy& copy = (*copies_)[i]; (copy.lacksLanes || lanes == Lanes::All) && !IsValue(copy.value))
      Forget(copy.reg);
}

// ---- The program

// The jump takes lanes out of the mask, in its register. Its place must know first; taking them out twice does no harm.
void SCRegisterAllocator::Spiller::ChangeMask(SCInst* jump, uint32_t reg) {
  // For a mask m and leaving lanes x, the place gets m & ~x. The jump then computes (m & ~x) & ~x,
  // which is the same.
  SCInst* left = SCInst::Create(compiler_, S_ANDN2_B64);
  build::Add(left, ScalarTemp(2));
  for (uint32_t i = 0; i < 2; ++i) left->SetSrcFull(i, jump->GetSrc(1 + i), jump->src(1 + i).subloc, 8);
  allocator_->InsertSpillCode(jump->block, jump, left);
  jump->SetSrc(1, left->GetDst());
  for (uint32_t d = 0; d < 2; ++d) {
    Store(jump->block, jump, reg + d, {left->GetDst(), 4, uint16_t(4 * d)});
    Keep(reg + d, left->GetDst(), 4 * d, NextRead(reg + d));
  }
}

// Finds the source of the definition that this dword comes from. With sources of two dwords and
// one, the value's dword 2 becomes 2 - 2 = 0 of the second source. `reg` must belong to a value
// that is marked as constant.
SCSource SCRegisterAllocator::Spiller::ConstantIn(uint32_t reg) const {
  const SCOperand* value = c_.values[reg].value;
  uint32_t dword = reg - value->reg, i = 0;
  for (; dword >= Dwords(value->def->src(i)); ++i) dword -= Dwords(value->def->src(i));
  const SCSource& source = value->def->src(i);
  return {source.opnd, 4, uint16_t(source.subloc + 4 * dword)};
}

SCOperand* SCRegisterAllocator::Spiller::Move(SCBlock* block, SCInst* before, const SCSource& value) {
  const Part part(value.opnd, value.subloc, 4);
  SCInst* move =
      c_.vector ? Build(compiler_, V_MOV_B32, VectorTemp(), part) : Build(compiler_, S_MOV_B32, ScalarTemp(), part);
  return allocator_->InsertSpillCode(block, before, move)->GetDst();
}

// Constants are made again, and repeatable loads are repeated. Only the last way reads a spill
// place, and only it sets `isLoaded_`, by which StoreSpilledValues knows what must be stored at
// all.
SCOperand* SCRegisterAllocator::Spiller::Load(SCBlock* block, SCInst* before, uint32_t reg) {
  SCOperand* value = c_.values[reg].value;
  if (ValueOf(value).isConstant) return Move(block, before, ConstantIn(reg));
  if (ValueOf(value).isLoad) return LoadAgain({value, 4, uint16_t(4 * (reg - value->reg))}, block, before).opnd;
  isLoaded_[reg] = true;
  accesses_.PushBack({allocator_->LoadSpilled(c_, block, before), reg});
  return accesses_.back().inst->GetDst();
}

// The access is only noted here; which place it uses is settled in ChoosePlaces, when all lives
// are known.
void SCRegisterAllocator::Spiller::Store(SCBlock* block, SCInst* before, uint32_t reg, const SCSource& value) {
  accesses_.PushBack({allocator_->StoreSpilled(c_, block, before, value), reg});
}

// A spilled source, in registers in front of the instruction.
SCSource SCRegisterAllocator::Spiller::Fetch(const SCSource& source, SCBlock* block, SCInst* before) {
  // A single dword is loaded and kept. A wide source is used where it is if its copies are
  // neighbouring parts of one value. If not, its parts are merged, and the result becomes the copy
  // of each of them.
  const uint32_t first = source.opnd->reg + source.subloc / 4, count = Dwords(source);
  if (count == 1 && !Find(first)) Keep(first, Load(block, before, first), 0, NextRead(first));
  const Copy* copy = Find(first);
  // Parts of a new wide value may begin where the hardware wants no scalar source to begin.
  bool together = copy && (count == 1 || c_.vector || !copy->subloc || IsValue(copy->value));
  for (uint32_t d = 1; together && d < count; ++d) {
    const Copy* next = Find(first + d);
    together = next && next->value == copy->value && next->subloc == copy->subloc + 4 * d;
  }
  // Only the offset within a dword is left over from the source: a half at byte 6 is at byte 2 of
  // its second dword.
  if (together) return {copy->value, source.size, uint16_t(copy->subloc + source.subloc % 4)};
  if (ValueOf(source.opnd).isLoad) return LoadAgain(source, block, before);

  SCInst* merge = Build(compiler_, MERGE, c_.vector ? VectorTemp(count) : ScalarTemp(count));
  for (uint32_t d = 0; d < count; ++d)
    if (const Copy* part = Find(first + d)) merge->SetSrcFull(d, part->value, part->subloc, 4);
    else merge->SetSrc(d, Load(block, before, first + d));
  allocator_->InsertSpillCode(block, before, merge);
  // New copies are noted only behind the merge, so the loop above still found the old parts. Those
  // held for a loop remain, since blocks further down in the loop count on them.
  for (uint32_t d = 0; d < count; ++d)
    if (const Copy* part = Find(first + d); !part || !part->loop)
      Keep(first + d, merge->GetDst(), 4 * d, NextRead(first + d));
  return {merge->GetDst(), source.size, uint16_t(source.subloc % 4)};
}

// A spilled source for an instruction that only passes it on, in vector registers. What it was loaded to is free again.
SCSource SCRegisterAllocator::Spiller::PassOn(const SCSource& source, SCBlock* block, SCInst* before) {
  const uint32_t copies = copies_->size();
  const SCSource fetched = Fetch(source, block, before);
  // No more copies than before: everything was in registers already, and nothing has to be freed.
  if (copies_->size() == copies) {
    fetched.opnd->def->flags &= ~kSpillCode;  // others may be loaded behind it
    return fetched;
  }
  const Part part(fetched.opnd, fetched.subloc, fetched.size);
  SCInst* copy = Build(compiler_, MERGE, VectorTemp(Dwords(source)), part);
  allocator_->InsertSpillCode(block, before, copy)->flags &= ~kSpillCode;
  while (copies_->size() > copies) Forget(copies_->back().reg);
  return {copy->GetDst(), source.size, 0};
}

// For an instruction that reads all lanes, of which it has `taken` so many dwords already. Lanes that are off keep what
// their registers hold, so no other value may have these.
SCSource SCRegisterAllocator::Spiller::LoadForAllLanes(const SCSource& source, SCInst* before, uint32_t* taken) {
  const uint32_t first = source.opnd->reg + source.subloc / 4, count = Dwords(source);
  // Sources lie side by side in the registers set aside. If those begin at 40 and two dwords are
  // taken, a source of three gets 42 to 44, and `taken` becomes 5.
  const int32_t place = allocator_->forAllLanes_.first + *taken;
  *taken += count;
  SCInst* last = nullptr;
  const auto insert = [&](SCInst* inst) {
    allocator_->InsertSpillCode(before->block, before, inst);
    SCOperand* result = inst->GetDst();
    if (result->kind == kind::FixedVector) allocator_->fixedVectors_.PushBack(result);
    return last = inst;
  };
  SCOperand* exec = new (compiler_->compileArena()) SCOperand();
  exec->kind = kind::Exec, exec->reg = 0, exec->size = 8;
  // The running lanes are saved before all are switched on, and come back behind the loads.
  // Without that, the code that follows would run for lanes that are off.
  const SCInst* running = insert(Build(compiler_, S_MOV_B64, Register{kind::Sgpr, 8, 0}, exec));
  allocator_->lanePairs_.PushBack(running->GetDst());
  insert(Build(compiler_, S_MOV_B64, Exec(), ~uint64_t(0)));
  SCInst* whole = Build(compiler_, MERGE, Register{kind::FixedVector, int32_t(4 * count), place});
  for (uint32_t d = 0; d < count; ++d) {
    const Register part = {kind::FixedVector, 4, int32_t(place + d)};
    if (ValueOf(source.opnd).isConstant) {
      insert(Build(compiler_, V_MOV_B32, part, Part(ConstantIn(first + d))));
    } else {
      // LoadSpilled has put the load into the block already, so it doesn't go through `insert`,
      // and its result must be noted as a fixed register here.
      SCInst* load = allocator_->LoadSpilled(c_, before->block, before);
      load->SetDstRegSized(0, part.kind, part.number, part.size);
      allocator_->fixedVectors_.PushBack(load->GetDst());
      isLoaded_[first + d] = true;
      accesses_.PushBack({load, first + d});
      last = load;
    }
    build::Add(whole, last);
  }
  insert(Build(compiler_, S_MOV_B64, Exec(), running));
  // The parts lie where the whole is wanted, so this merge has nothing to move, and may stand
  // behind the return to fewer lanes.
  return {insert(whole)->GetDst(), source.size, uint16_t(source.subloc % 4)};
}

// The order matters: make room beside the copies that are read, fetch the sources, drop what isn't
// read again, make room for what comes behind, follow the lanes, and only then note the results as
// copies.
void SCRegisterAllocator::Spiller::RewriteInstruction(SCInst* inst) {
  ++now_, ++position_;
  if (inst->opcode == FUNCTION_ENTRY || inst->opcode == FUNCTION_EXIT) {
    LeaveInMemory(inst, inst->block->GetFuncRegion()->frame);
    return;
  }
  Step step = {inst};
  // Steps were noted from the end, so the last one belongs to the next instruction. The one for
  // the block's end has no instruction; it is never taken here and stays for Rewrite.
  if (steps_.back().inst == inst) step = steps_.PopBack();
  used_ = 0;
  const bool passesOn = PassesOn(inst);
  for (const SCSource& source : inst->srcs())
    if (!passesOn) MarkUses(source);
  MakeRoomForCopies(roomHere_ = step.room, false);
  read_.Clear();
  // Taken before the sources are replaced, as its virtual register is needed for ChangeMask
  // afterwards.
  const SCOperand* mask = inst->opcode == BREAK || inst->opcode == CONTINUE ? inst->GetSrc(1) : nullptr;
  const bool readsAll = c_.vector && ReadsAllLanes(inst);
  uint32_t forAll = 0;                   // dwords of what all lanes load, also what an earlier round has spilled
  const uint32_t first = allocator_->forAllLanes_.first;
  // If the registers begin at 40 and a source already lies in 42 and 43, then 44 - 40 = 4 dwords
  // are taken, and the next load begins at 44.
  for (const SCSource& source : inst->srcs())
    if (readsAll && source.opnd->kind == kind::FixedVector && uint32_t(source.opnd->reg) >= first)
      forAll = std::max(forAll, source.opnd->reg + Dwords(source.opnd) - first);
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
    const SCSource source = inst->src(i);
    if (!IsSpilled(source.opnd)) continue;
    if (inst->opcode == KEEP_ALIVE && c_.vector) return inst->Remove();   // its place is as long-lived
    const SCSource fetched = readsAll   ? LoadForAllLanes(source, inst, &forAll)
                             : passesOn ? PassOn(source, inst->block, inst)
                                        : Fetch(source, inst->block, inst);
    inst->SetSrcFull(i, fetched.opnd, fetched.subloc, fetched.size, inst->GetSrcExtend(i));
    ForEachRegister(source, [this](uint32_t reg) { read_.PushBack(reg); });
  }
  if (mask && IsSpilled(mask)) ChangeMask(inst, mask->reg);
  // Done before room is made, so that copies are judged by their reads from here on, not by the
  // one that has just happened.
  for (uint32_t reg : read_)
    if (Copy* copy = Find(reg)) {
      copy->nextRead = NextRead(reg);
      if (copy->nextRead == kNever && !copy->loop) Forget(reg);
    }
  MakeRoomForCopies(step.roomBehind, true);
  FollowLanes(step.lanes);
  // A result is in its own register for now, so it serves as a copy without a load. If nobody
  // reads it again, it takes no room.
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
    SCOperand* dst = inst->GetDst(i);
    for (uint32_t d = 0; IsSpilled(dst) && d < Dwords(dst); ++d)
      if (const uint32_t next = NextRead(dst->reg + d); next != kNever) Keep(dst->reg + d, dst, 4 * d, next);
  }
}

void SCRegisterAllocator::Spiller::Rewrite(SCBlock* block) {
  VisitBackward(block);
  FindLanes();
  Enter(block);
  for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
    // Fetched first, since the instruction may be removed. Code that has been inserted has an id
    // from `firstNew_` on and is passed over, as it has no position.
    next = inst->GetNextInst();
    if (!inst->IsPhi() && inst->id < firstNew_) RewriteInstruction(inst);
  }

  // This is the position that FindReads gave to what the phis behind the block read. Their copies
  // are marked so that making room doesn't drop them just before LeaveTo wants them.
  ++now_, ++position_;
  used_ = 0;
  for (SCBlock* to : block->succs)
    for (const SCInst* phi : to->insts) {
      if (!phi->IsPhi()) break;
      MarkUses(phi->src(to->GetPredIndex(block)));
    }
  MakeRoomForCopies(roomHere_ = steps_.back().room, false);
  LoadForLoop(block);
  for (SCBlock* to : block->succs) LeaveTo(to, block);
  // The next block may run with lanes for which these were never loaded. Definitions may stay.
  for (uint32_t i = copies_->size(); lacksLanes_ && i-- > 0;)
    if (const Copy& copy = (*copies_)[i]; copy.lacksLanes && !IsValue(copy.value)) Forget(copy.reg);
  copiesBehind_[PlaceOf(block)] = copies_;
  waysOut_[PlaceOf(block)] = block->succs.size() + (c_.vector ? 0 : block->extraSuccs.size());
}

// What the loop behind the block reads, first reads first; then what is read behind it, if it is in registers now.
void SCRegisterAllocator::Spiller::LoadForLoop(SCBlock* block) {
  // Only for a block that leads into a loop from outside and nowhere else, so nothing is loaded in
  // vain on another way. With missing lanes, the copies would be wrong inside.
  SCBlock* header = block->succs.size() == 1 && !lacksLanes_ ? block->succs[0] : nullptr;
  if (!header || !header->IsLoopHeader() || block->IsInRegion(header->region)) return;
  // One way in and one way back. With more ways, Enter would keep only copies that all of them
  // have.
  if (header->preds.size() != 2 || (!c_.vector && !header->extraPreds.empty())) return;
  const Loop& loop = loops_[PlaceOf(header)];
  ahead_.Clear();
  int32_t inLoop = 0;
  c_.aliveAtStart[header->id].ForEach([&](uint32_t reg) {
    if (!spilled_.Contains(reg) || ValueOf(c_.values[reg].value).changes) return;
    const uint32_t next = NextInOrder(reg);
    if (next < loop.end) ++inLoop;
    if (next < loop.end || Find(reg)) ahead_.PushBack({reg, next});
  });
  std::sort(ahead_.begin(), ahead_.end(),
            [](const Ahead& a, const Ahead& b) { return a.readAt != b.readAt ? a.readAt < b.readAt : a.reg < b.reg; });
  // If the loop reads 4 dwords, with `forAll` 5 and `room` 3, all fit and 5 may be used. With 6
  // read, some are still loaded inside and need registers there, so only 3 are left. They must fit
  // at the end of this block, too.
  int32_t room = std::min(inLoop > loop.forAll ? loop.room : loop.forAll, steps_.back().room);
  for (const Copy& copy : *copies_) room -= copy.loop != nullptr;
  for (const Ahead& read : ahead_) {
    if (room <= 0) break;
    Copy* copy = Find(read.reg);
    if (copy && copy->loop) continue;
    if (!copy && read.readAt >= loop.end) continue;  // it had to go
    if (const SCOperand* value = c_.values[read.reg].value; !copy && ValueOf(value).isLoad) {
      // Such a load brings back the whole value, so all of it must fit. Its other dwords are found
      // as copies when their turn comes, and are counted then.
      if (room < int32_t(Dwords(value))) continue;
      MakeRoomForCopies(steps_.back().room - Dwords(value), true);
      LoadAgain({c_.values[read.reg].value, value->size, 0}, block, nullptr);
      copy = Find(read.reg);
    } else if (!copy) {
      MakeRoomForCopies(steps_.back().room - 1, true);
      Keep(read.reg, Load(block, nullptr, read.reg), 0, read.readAt);
      copy = Find(read.reg);
    }
    copy->value->def->flags &= ~kSpillCode;
    // From here on MakeRoomForCopies passes over it, and Enter may keep it in the header although
    // the way back isn't known yet.
    copy->loop = static_cast<const WhileLoop*>(header->region);
    --room;
  }
}

// Callers store parameters in their places, and load results from there.
void SCRegisterAllocator::Spiller::LeaveInMemory(SCInst* inst, SCCallFrame* frame) {
  // `places_` holds the place plus one, so 0 means none. A place given here isn't shared:
  // ChoosePlaces leaves registers alone that have one.
  auto set = [&](SCCallValue* value, uint32_t reg) {
    value->state = SCCallValue::InMemory;
    if (!places_[reg]) places_[reg] = 1 + allocator_->NewSpillPlace(c_);
    value->firstRegister = places_[reg] - 1;
    isLoaded_[reg] = true;
  };
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (SCOperand* dst = inst->GetDst(i); IsSpilled(dst))
      set(frame->parameters[i], dst->reg), parameters_.PushBack(dst);
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
    if (const SCSource source = inst->src(i); IsSpilled(source.opnd)) {
      set(frame->results[i], source.opnd->reg + source.subloc / 4);
      // The result travels in memory, so the instruction needs no register for it any more.
      inst->SetSrcImm(i, 0);
    }
}

// Phis: what they read from places is loaded first, then their own places change, each when nobody reads it any more.
void SCRegisterAllocator::Spiller::LeaveTo(SCBlock* to, SCBlock* from) {
  const int32_t edge = to->GetPredIndex(from);
  transfers_.Clear();
  for (SCInst* phi : to->insts) {
    if (!phi->IsPhi()) break;
    const SCSource source = phi->src(edge);
    if (!IsSpilled(phi->GetDst())) {
      if (!IsSpilled(source.opnd)) continue;
      const SCSource fetched = PassesOn(phi) ? PassOn(source, from, nullptr) : Fetch(source, from, nullptr);
      phi->SetSrcFull(edge, fetched.opnd, fetched.subloc, fetched.size);
      fetched.opnd->def->flags &= ~kSpillCode;  // others may be loaded behind it
      continue;
    }
    // Nothing is stored for an undefined value; whatever the place holds will do.
    if (source.opnd->GetDefInst() && source.opnd->def->opcode == UNDEFINED) continue;
    for (uint32_t d = 0; d < Dwords(phi->GetDst()); ++d) {
      Transfer transfer = {phi->GetDst()->reg + d, -1, source, false};
      transfer.source.size = 4, transfer.source.subloc = source.subloc + 4 * d;
      if (IsSpilled(source.opnd)) {
        const uint32_t reg = source.opnd->reg + transfer.source.subloc / 4;
        if (const Copy* copy = Find(reg)) {
          transfer.source = {copy->value, 4, uint16_t(copy->subloc)};
        } else if (ValueOf(source.opnd).isConstant) {
          transfer.source = ConstantIn(reg);
        } else {
          transfer.from = reg;
        }
      }
      // A phi that reads its own place on this way finds the value there already.
      if (transfer.from != int32_t(transfer.to)) transfers_.PushBack(transfer);
    }
  }
  // `awaited_` counts the transfers that still have to read a place. It is back at zero when all
  // are done, so it needs no clearing. `transferTo_` does keep old entries, which is why
  // TransferFrom checks them.
  for (uint32_t i = 0; i < transfers_.size(); ++i) {
    transferTo_[transfers_[i].to] = i;
    if (transfers_[i].from >= 0) ++awaited_[transfers_[i].from];
  }
  for (uint32_t i = 0; i < transfers_.size(); ++i)
    if (!transfers_[i].done && !awaited_[transfers_[i].to]) TransferFrom(i, from);
  for (Transfer& transfer : transfers_)  // cycles: one of each waits in a register
    if (!transfer.done) {
      // Take a swap, a from b and b from a. Loading b into a register frees its place, so a is
      // stored to b; that frees a, and the register goes there.
      const uint32_t place = transfer.from;
      transfer.source = {Load(from, nullptr, place), 4, 0};
      transfer.from = -1;
      --awaited_[place];
      TransferFrom(transferTo_[place], from);
    }
}

// That one, and those that waited for it, each for the one before.
void SCRegisterAllocator::Spiller::TransferFrom(uint32_t i, SCBlock* from) {
  for (;;) {
    Transfer& transfer = transfers_[i];
    SCSource value = transfer.source;
    if (transfer.from >= 0) value = {Load(from, nullptr, transfer.from), 4, 0};
    else if (allocator_->ClassOf(value.opnd) != &c_ || !value.opnd->def) value = {Move(from, nullptr, value), 4, 0};
    Store(from, nullptr, transfer.to, value);
    transfer.done = true;
    // While another transfer still reads this place, nobody may write it. The last reader goes on
    // with the transfer that waits for it.
    if (transfer.from < 0 || --awaited_[transfer.from]) return;
    i = transferTo_[transfer.from];
    if (i >= transfers_.size() || transfers_[i].to != uint32_t(transfer.from) || transfers_[i].done) return;
  }
}

// What is loaded somewhere, right behind its definition.
void SCRegisterAllocator::Spiller::StoreSpilledValues() {
  // Runs when all blocks are rewritten, as only then `isLoaded_` is complete, and before places
  // are chosen, as it adds accesses. Phis are left out because LeaveTo stores them on each way,
  // and parameters because callers do.
  for (uint32_t first = 0; first < c_.values.size(); first += c_.values[first].count) {
    if (!spilled_.Contains(first)) continue;
    SCOperand* value = c_.values[first].value;
    SCInst* def = value->def;
    if (def->IsPhi() || def->opcode == FUNCTION_ENTRY) continue;
    SCInst* behind = def->GetNextInst();  // markers stand together
    while (def->IsPhiOrMarker() && behind && behind->IsPhiOrMarker()) behind = behind->GetNextInst();
    for (uint32_t d = 0; d < Dwords(value); ++d)
      if (isLoaded_[first + d]) Store(def->block, behind, first + d, {value, 4, uint16_t(4 * d)});
  }
}

// Values that aren't needed at the same time share places. A value's time lasts from its definition to the last place,
// in the order of positions, where it is alive. That of a phi begins and ends with blocks that it gets its value from.
void SCRegisterAllocator::Spiller::ChoosePlaces() {
  for (uint32_t reg = 0; reg < lives_.size(); ++reg)
    if (const Reads& reads = readsOf_[reg]; reads.first < reads.end) lives_[reg].end = 2 * readsAt_[reads.end - 1];
  alive_.Clear();
  for (const SCBlock* block : allocator_->function_->order) {  // the last one first
    // For a block that ends at 5, phis read at position 4, doubled 8. This gives 9, behind those
    // reads.
    const uint32_t end = 2 * blocks_[PlaceOf(block)].end - 1;
    auto leave = [&](const SCBlock* to) {
      // Blocks come last one first, so the first time that a register is seen here is at the
      // latest block end that it passes. Hence `alive_` isn't cleared between blocks.
      alive_.InsertNew(c_.aliveAtStart[to->id],
                       [&](uint32_t reg) { lives_[reg].end = std::max(lives_[reg].end, end); });
    };
    for (const SCBlock* to : block->succs) leave(to);
    if (!c_.vector)
      for (const SCBlock* to : block->extraSuccs) leave(to);
    for (uint32_t i = c_.blocks[block->id].phis; i < c_.blocks[block->id].code; ++i) {
      const SCInst* phi = c_.instructions[i].inst;
      if (!IsSpilled(phi->GetDst())) continue;
      Span span = {kNever, 0};
      for (const SCBlock* from : block->preds) {
        // A phi's place is written while others are still read for the same transfer. With an end
        // of 5 it begins at 7, before those reads at 8, so it can't share a place with what is
        // read there. One last read at position 3, doubled 6, may share.
        span.begin = std::min(span.begin, 2 * blocks_[PlaceOf(from)].end - 3);
        span.end = std::max(span.end, 2 * blocks_[PlaceOf(from)].end - 1);
      }
      for (uint32_t reg = phi->GetDst()->reg, end = reg + Dwords(phi->GetDst()); reg < end; ++reg)
        lives_[reg] = {span.begin, std::max(lives_[reg].end, span.end)};
    }
  }

  Vector<uint32_t> registers(arena());
  for (const Access& access : accesses_)
    if (!places_[access.reg]) places_[access.reg] = kNever, registers.PushBack(access.reg);
  std::sort(registers.begin(), registers.end(), [this](uint32_t a, uint32_t b) {
    return lives_[a].begin != lives_[b].begin ? lives_[a].begin < lives_[b].begin : a < b;
  });
  struct Taken {
    uint32_t until, place;
    // The standard heap puts the greatest in front, so the comparison is turned round to get the
    // earliest end there.
    bool operator<(const Taken& other) const {
      return until != other.until ? until > other.until : place > other.place;
    }
  };
  Vector<Taken> taken(arena());  // a heap: the first one to be free stands in front
  for (uint32_t reg : registers) {
    uint32_t place;
    // For spans 4 to 10, 6 to 8 and 10 to 14, the first two get places of their own. The third
    // finds the one that ends at 8 in front, and takes its place. An equal end is enough: an
    // instruction's loads stand before it, and its results are stored behind it.
    if (!taken.empty() && taken[0].until <= lives_[reg].begin) {
      place = taken[0].place;
      std::pop_heap(taken.begin(), taken.end());
      taken.PopBack();
    } else {
      place = allocator_->NewSpillPlace(c_);
    }
    places_[reg] = 1 + place;
    taken.PushBack({lives_[reg].end, place});
    std::push_heap(taken.begin(), taken.end());
  }
  if (ShaderStats* stats = compiler_->shaderInfo->stats) {
    stats->uNumCompilerSpills += registers.size();
    (c_.vector ? stats->uNumCompilerVectorSpills : stats->uNumCompilerScalarSpills) += registers.size();
  }
  for (const Access& access : accesses_) allocator_->SetSpillPlace(access.inst, places_[access.reg] - 1);
}

}  // namespace sc
