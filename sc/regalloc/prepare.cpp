// Code on its way into allocation: all that must have a register becomes a virtual one.
#include "sc/core/build.h"
#include "sc/core/dbg_map.h"
#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/regalloc/allocator.h"
#include "sc/regalloc/constraints.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

// Values that are put together lie where their parts are made, if all goes well. At least they are there, too.
void SCRegisterAllocator::NameParts() {
  DbgMap* map = compiler_->debugMap;
  for (SCBlock* block = cfg_->blocks.Last(); block; block = PrevInList(block))
    for (SCInst* inst = block->GetLastInst(); inst; inst = inst->GetPrevInst()) {
      if (inst->opcode != MERGE || !map->HasEntries(inst->id)) continue;
      int32_t part = 0;
      for (const SCSource& source : inst->srcs()) {
        const SCInst* made = source.opnd->GetDefInst();
        const bool isWhole = source.subloc % 4 == 0 && source.size % 4 == 0 && made && source.opnd == made->GetDst();
        for (int32_t i = 0; i < source.Dwords(); ++i, ++part)
          if (isWhole) map->CopyEntriesForPart(inst->id, made->id, part, source.subloc / 4 + i);
      }
    }
}

// Some chips touch registers behind the halves that these store or gather, which must be the program's, too.
static bool TouchesMore(const SCInst* inst) {
  const Compiler* compiler = inst->compiler();
  if (inst->opcode == IMAGE_GATHER4H_PCK || inst->opcode == IMAGE_GATHER8H_PCK)
    return compiler->IsSwitchOn(Switch::Gather4Workaround);
  const SCInstImage* image = inst->IsStore() ? inst->As<SCInstImage>() : nullptr;
  return image && image->imageFlags & SCInstImage::D16 && compiler->IsSwitchOn(Switch::ImageStoreD16Workaround);
}

void SCRegisterAllocator::Prepare() {
  constexpr uint32_t kBehind = 5;  // at most
  bool touchesMore = false;
  if (compiler_->debugMap) NameParts();
  bool usesM0 = false;
  Vector<SCInst*> branches(compiler_->passArena());
  for (SCBlock* block : cfg_->blocks) {
    // The moves to a phi stand at the end of the block that the value comes from.
    if (const SCInst* first = block->GetFirstInst(); first && first->IsPhi())
      for ([[maybe_unused]] const SCBlock* from : block->preds) assert(from->succs.size() == 1);
    for (SCInst* inst : block->insts) {
      ++instructions_;
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (SCOperand* dst = inst->GetDst(i)) {
          if (dst->kind == kind::MaskTemp) dst->kind = kind::ScalarTemp, dst->size = RegisterKindSize(kind::MaskTemp);
          usesM0 |= dst->kind == kind::M0Temp;
          if (dst->kind == kind::FixedVector) {
            fixedVectors_.PushBack(dst);
            fixedCount_ = std::max(fixedCount_, dst->reg + Dwords(dst));
          }
        }
      CountOperands(inst);
      if (inst->opcode == CALL) calls_.PushBack(inst);
      callsClient_ |= CallsClient(inst);
      touchesMore |= TouchesMore(inst);
      if (inst->IsPhi() || inst->opcode == MERGE) continue;
      // A value that nobody has defined needs a register only while it is read.
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
        SCInst* def = inst->GetSrcDefInst(i);
        if (!def || def->opcode != UNDEFINED || def->GetNextInst() == inst) continue;
        SCInst* own = def->CloneWithNewRegisters(compiler_->compileArena());
        inst->block->InsertBefore(inst, own);
        const SCOperand* old = inst->GetSrc(i);
        for (uint32_t k = i; k < inst->GetSrcCount(); ++k)  // a pair of halves lies in one
          if (inst->GetSrc(k) == old) inst->ReplaceSrcOperand(k, own->GetDst());
      }
      ShareRegister(inst);
      if (ReadsAllLanes(inst)) KeepForAllLanes(inst);
      KeepNamedRegisters(inst);
    }
    if (SCInst* branch = block->GetBranchInst(); branch && branch->opcode != CALL) branches.PushBack(branch);
    AddBlock(block);
  }
  if (usesM0) PlaceM0();
  SetUpScratchFirst();
  PlaceSpillAddress();
  KeepRegistersForAllLanes();
  vector_.budget -= std::min(vector_.budget, fixedCount_ + (touchesMore ? kBehind : 0));
  KeepBranchPair(branches);
  FindInputs();
}

// A source that the instruction overwrites gets a copy that nobody else reads.
void SCRegisterAllocator::ShareRegister(SCInst* inst) {
  const SCOperand* result = inst->GetDst();
  const bool isFixed = result && result->kind == kind::FixedVector;
  const int32_t place = isFixed ? result->reg : -1;
  if (MayLackResult(inst)) {
    SCInst* zeros = Build(compiler_, MERGE, Register{result->kind, result->size, place});
    for (uint32_t d = 0; d < Dwords(inst->GetDst()); ++d) zeros->SetSrcImm(d, 0);
    zeros->flags |= kSpillCode;
    inst->block->InsertBefore(inst, zeros);
    inst->SetSrc(inst->GetSrcCount(), zeros->GetDst());
    if (isFixed) fixedVectors_.PushBack(zeros->GetDst());
    return CountOperands(zeros);
  }
  const int32_t i = GetSharedSrcIndex(inst);
  if (i < 0 || !(ClassOf(result) || isFixed)) return;
  const SCSource source = inst->src(i);
  if (isFixed && source.opnd->kind == result->kind && source.opnd->reg + source.subloc / 4 == place) return;
  const Register copy = {result->kind, int32_t(source.size + 3) & ~3, place};
  SCInst* whole = Build(compiler_, MERGE, copy);
  whole->SetSrcSubloc(0, source.opnd, source.subloc, copy.size, 0);
  whole->flags |= kSpillCode;
  inst->block->InsertBefore(inst, whole);
  inst->SetSrc(i, whole->GetDst());
  inst->SetSrcSize(i, source.size);
  if (isFixed) fixedVectors_.PushBack(whole->GetDst());
  CountOperands(whole);
}

// In an if or a loop, other lanes may be on another way, or have left already. What is read there, too, was made before
// they parted, and mustn't be overwritten before they meet.
void SCRegisterAllocator::KeepForAllLanes(const SCInst* inst) {
  uint32_t dwords = 0;
  for (const SCSource& source : inst->srcs()) {
    const bool isVector = ClassOf(source.opnd) == &vector_ || ClassOfNamed(source.opnd) == &vector_;   // an input
    if (!isVector || !source.opnd->def) continue;
    dwords += Dwords(source);
    const SCBlock* made = source.opnd->def->block;
    SCBlock* together = nullptr;
    for (const CFRegion* region = inst->block->region; region && !region->IsFunc(); region = region->parent) {
      const bool isIf = !region->IsWhileLoop();
      if (inst->block == region->exit || (isIf && inst->block == region->entry)) continue;
      if (!made->IsInRegion(region) || (isIf && made == region->entry)) together = region->exit;
    }
    if (together) together->InsertAfterPhis(Build(compiler_, KEEP_ALIVE, source.opnd));
  }
  forAllLanes_.dwords = std::max(forAllLanes_.dwords, dwords);
}

// Vector values. Programs with a single function begin again when they do.
bool SCRegisterAllocator::MaySpill() const {
  return compiler_->retry->Has(CompileRetryState::ScratchPrepared) ||
         !(cfg_->functions.IsEmpty() || cfg_->functions.HasExactlyOne());
}

void SCRegisterAllocator::KeepRegistersForAllLanes() {
  if (!MaySpill()) forAllLanes_.dwords = 0;
  if (!forAllLanes_.dwords) return;
  forAllLanes_.first = fixedCount_;
  // Where loads may be tried again, their addresses must stay.
  fixedCount_ += forAllLanes_.dwords + compiler_->IsSwitchOn(Switch::Xnack);
  scalar_.budget -= std::min(scalar_.budget, 3u);
}

// ---- M0
//
// One register for all that must pass through it. With a single value, that stays there for the whole program. Of
// several, each is kept in a scalar register, or is a constant, and goes to M0 where it is read.

void SCRegisterAllocator::PlaceM0() {
  SCInst* only = nullptr;
  uint32_t count = 0;
  for (SCBlock* block : cfg_->blocks)
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (inst->GetDst(i) && inst->GetDst(i)->kind == kind::M0Temp) only = inst, ++count;
  if (count == 1 && !callsClient_) {
    for (uint32_t i = 0; i < only->GetNumDsts(); ++i)
      if (only->GetDst(i)->kind == kind::M0Temp) only->SetDstRegSized(i, kind::M0, 0, 4);
    return;
  }
  if (!count) return;
  SCInst* limit = cfg_->known.fromHardware[HwLdsLimit];  // local memory reads it without naming it
  for (SCBlock* block : cfg_->blocks) {
    SCOperand *current = nullptr, *inM0 = nullptr;  // the value that M0 holds, and M0 as its operand
    for (SCInst* inst : block->insts) {
      auto load = [&](SCOperand* value) {
        if (current == value) return;
        const bool isConstant = value->def->opcode == S_MOV_B32 && value->def->GetSrc(0)->IsImm();
        SCInst* move = isConstant ? Build(compiler_, S_MOV_B32, Register{kind::M0, 4, 0}, value->def->GetSrc(0))
                                  : Build(compiler_, S_MOV_B32, Register{kind::M0, 4, 0}, value);
        inst->block->InsertBefore(inst, move);
        current = value, inM0 = move->GetDst();
      };
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
        SCOperand* source = inst->GetSrc(i);
        if (!source || source->IsConstant() || !source->def || source->kind != kind::M0Temp) continue;
        load(source);
        inst->ReplaceSrcOperand(i, inM0);
      }
      if (limit && inst->IsDataShare() && !inst->As<SCInstDataShare>()->gds) load(limit->GetDst());
      if (inst->opcode == CALL || inst->opcode == INDEXED_READ_DIVERGENT || inst->opcode == INDEXED_WRITE_DIVERGENT ||
          inst->opcode == INDEXED_READ_UNIFORM || inst->opcode == INDEXED_WRITE_UNIFORM)
        current = nullptr;
    }
  }
  for (SCBlock* block : cfg_->blocks)
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (inst->GetDst(i) && inst->GetDst(i)->kind == kind::M0Temp) inst->GetDst(i)->kind = kind::ScalarTemp;
}

// Writes down where it leads: blocks lie far apart in memory, too.
void SCRegisterAllocator::AddBlock(SCBlock* block) {
  blocks_.PushBack(block);
  Ways& ways = ways_.At(block->id);
  ways.first = edges_.size();
  for (const SCBlock* to : block->succs) edges_.PushBack({to->id, uint32_t(to->GetPredIndex(block))});
  ways.extra = edges_.size();
  for (const SCBlock* to : block->extraSuccs) edges_.PushBack({to->id, 0});
  ways.end = edges_.size();
  ways.place = kNoPlace;
  ways.block = block;
}

// A branch whose target may be out of reach computes its address in a pair of registers. Nobody reads them behind it,
// so one pair serves all branches; with many instructions, all of them, since spilling makes the program longer.
void SCRegisterAllocator::KeepBranchPair(const Vector<SCInst*>& branches) {
  constexpr uint32_t kShort = 1000;  // so few instructions stay in reach, whatever is spilled
  for (SCInst* branch : branches) {
    if (!branch->GetDst() && instructions_ <= kShort) continue;
    bool jumps = false;
    for (const SCSource& source : branch->srcs()) jumps |= source.opnd && source.opnd->kind == kind::Block;
    if (jumps) branchPairs_.PushBack(branch->SetDstRegSized(0, kind::Sgpr, 0, 8));
  }
  if (!branchPairs_.empty()) scalar_.budget -= std::min(scalar_.budget, 3u);  // wherever it ends, a pair fits behind it
}

// ---- Registers that the code names itself
//
// Inputs are there when the program starts, and free again when nobody needs them any more. All others are left to
// the code.

SCRegisterAllocator::Class* SCRegisterAllocator::ClassOfNamed(const SCOperand* operand) {
  if (!operand) return nullptr;
  return operand->kind == kind::Vgpr ? &vector_ : operand->kind == kind::Sgpr ? &scalar_ : nullptr;
}

bool SCRegisterAllocator::IsInput(const SCInst* inst) const {
  return inst->GetSrcCount() == 0 && inst->block->IsMainEntry();
}

void SCRegisterAllocator::Keep(const SCOperand* operand) {
  if (Class* c = ClassOfNamed(operand)) c->fixed->SetBitOrRange(operand->reg, Dwords(operand));
}

void SCRegisterAllocator::KeepNamedRegisters(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (ClassOfNamed(inst->GetDst(i)) && !IsInput(inst)) Keep(inst->GetDst(i));
  for (const SCSource& source : inst->srcs())
    if (source.opnd && !source.opnd->IsConstant() && !source.opnd->def) Keep(source.opnd);
}

void SCRegisterAllocator::FindInputs() {
  SCBlock* entry = cfg_->GetMainEntryBlock();
  if (!entry) return;
  BitVector* taken[2] = {BitVector::Create(kMostRegisters, compiler_->passArena()),
                         BitVector::Create(kMostRegisters, compiler_->passArena())};
  for (SCInst* inst : entry->insts)
    for (uint32_t i = 0; inst->GetSrcCount() == 0 && i < inst->GetNumDsts(); ++i) {
      SCOperand* input = inst->GetDst(i);
      Class* c = ClassOfNamed(input);
      if (!c) continue;
      if (compiler_->shaderInfo->IsSharedInput(inst) || !c->fixed->IsRangeClear(input->reg, Dwords(input)) ||
          !taken[c->vector]->IsRangeClear(input->reg, Dwords(input))) {
        Keep(input);
        continue;
      }
      taken[c->vector]->SetBitOrRange(input->reg, Dwords(input));
      inputs_.PushBack({input, input->reg});
      input->kind = c->vector ? kind::VectorTemp : kind::ScalarTemp;
    }
}

// Inputs lie where the hardware puts them, and leave gaps that wide values don't fit into. Their copies needn't.
void SCRegisterAllocator::CopyInputs(Class& c) {
  Vector<SCInst*> copies(workArena());  // by virtual register
  copies.Resize(c.values.size());
  auto copyOf = [&](SCOperand* input) {
    SCInst*& copy = copies[input->reg];
    if (!copy) {
      copy = Build(compiler_, MERGE, ScalarTemp(Dwords(input)), input);
      cfg_->GetMainEntryBlock()->InsertAfterPhisAndMarkers(copy);
    }
    return copy;
  };
  for (SCBlock* block : function_->blocks)
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
        if (SCOperand* source = inst->GetSrc(i); ClassOf(source) == &c && source->def && c.values[source->reg].isInput)
          if (SCInst* copy = copyOf(source); copy != inst) inst->ReplaceSrcOperand(i, copy->GetDst());
  SCInst*& offset = cfg_->known.scratchOffset;
  if (offset && ClassOf(offset->GetDst()) == &c && c.values[offset->GetDst()->reg].isInput)
    offset = copyOf(offset->GetDst());
}

// Before private memory is set up, no value can go there. Copies behind that can, when a call wants all registers.
void SCRegisterAllocator::CopyEarlyValues() {
  SCInst* setUp = cfg_->known.scratchResource;
  Vector<uint8_t> isEarly(workArena());  // by instruction
  Vector<SCOperand*> values(workArena());
  isEarly.Resize(compiler_->nextInstId);
  for (SCInst* inst = setUp->block->GetFirstInst(); inst != setUp; inst = inst->GetNextInst()) {
    isEarly[inst->id] = 1;
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (ClassOf(inst->GetDst(i)) == &vector_) values.PushBack(inst->GetDst(i));
  }
  Vector<SCUse> uses(workArena());
  for (SCOperand* value : values) {
    uses.Clear();
    for (const SCUse& use : value->uses)
      if (!isEarly[use.inst->id]) uses.PushBack(use);
    if (uses.empty()) continue;
    SCInst* copy = Build(compiler_, MERGE, VectorTemp(Dwords(value)), value);
    setUp->block->InsertAfter(setUp, copy);
    for (const SCUse& use : uses) use.inst->ReplaceSrcOperand(use.srcIndex, copy->GetDst());
  }
}

}  // namespace sc
