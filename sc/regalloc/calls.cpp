// Functions and the calls between them.
//
// There is no recursion, so a function can have its registers before any of its callers has. It takes what it likes:
// its parameters arrive, and its results stay, where it wants them, and a caller keeps the values that it needs behind
// the call in other registers, or in memory:
//
//     v9 = …, v3 = …                  v[40] = …, v[6] = …            f overwrites v[0] to v[12]
//     v5 = CALL f, frame, v3   →      v[0] = V_MOV_B32 v[6]          where f has its parameter
//     … v9, v5                        CALL f
//                                     v[1] = V_MOV_B32 v[4]          where f leaves its result
//                                     … v[40], v[1]
//
// Parameters that find no register in f lie in its part of private memory, and likewise results: the caller stores them
// there, or loads them from there. That part begins behind those of all that f calls, so no stack is needed.
//
// Values of the main program that functions read, such as descriptors, have a register for themselves everywhere.
#include <algorithm>

#include "sc/core/build.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/regalloc/allocator.h"
#include "sc/regalloc/constraints.h"

namespace sc {

using namespace op;

namespace {

// What a function leaves to its callers when registers are scarce, for each call around it: scalars, vectors.
constexpr uint32_t kLeftToCallers[2] = {20, 12};

SCCallFrame* FrameOf(const SCInst* call) { return static_cast<SCCallFrame*>(call->GetSrc(1)->data); }

}  // namespace

// Callers with their calls expanded in place need less, unless the program would grow too large.
void SCRegisterAllocator::Fail() {
  if (functions_.size() > 1) compiler_->retry->SetFlagAndRestart(CompileRetryState::InlineCalls, true);
  compiler_->FatalError(SCFatalRegisters);
}

void SCRegisterAllocator::FindFunctions() {
  Arena* arena = compiler_->passArena();
  // So that what belongs behind a call can stand there.
  for (const SCInst* call : calls_)
    if (!call->GetNextInst()) call->block->Append(Build(compiler_, KEEP_ALIVE));
  if (cfg_->functions.IsEmpty() || cfg_->functions.HasExactlyOne()) {
    Function* all = new (arena) Function(cfg_->functions.First(), arena);
    all->blocks = blocks_;
    all->calls = calls_;
    FindOrder(all);
    functions_.PushBack(all);
    return;
  }
  Vector<Function*> at(arena), all(arena);  // by entry's id
  at.Resize(cfg_->blockCount);
  for (FuncRegion* region : cfg_->functions)
    all.PushBack(at[region->entry->id] = new (arena) Function(region, arena));
  for (SCBlock* block : cfg_->blocks) at[block->GetFuncRegion()->entry->id]->blocks.PushBack(block);
  for (SCInst* call : calls_) {
    Function* function = at[call->block->GetFuncRegion()->entry->id];
    function->calls.PushBack(call);
    if (CallsClient(call)) continue;
    if (Function* callee = at[call->GetSrc(0)->block->id]; function->callees.IndexOf(callee) < 0)
      function->callees.PushBack(callee);
  }

  for (Function* function : all) FindOrder(function);

  struct Step {
    Function* function;
    uint32_t next;
  };
  Vector<Step> path(arena);
  Vector<uint8_t> seen(arena);
  seen.Resize(cfg_->blockCount);
  auto enter = [&](Function* function) {
    if (seen[function->region->entry->id]) return;
    seen[function->region->entry->id] = 1;
    path.PushBack({function, 0});
  };
  for (Function* function : all)
    for (enter(function); !path.empty();) {
      Step& step = path.back();
      if (step.next < step.function->callees.size()) enter(step.function->callees[step.next++]);
      else functions_.PushBack(path.PopBack().function);
    }
  for (uint32_t i = functions_.size(); i-- > 0;)
    for (Function* callee : functions_[i]->callees) callee->depth = std::max(callee->depth, functions_[i]->depth + 1);
}

void SCRegisterAllocator::FindOrder(Function* function) {
  struct Step {
    uint32_t block, next;  // edge
  };
  Vector<Step> path(compiler_->passArena());
  auto enter = [&](uint32_t block) {
    if (ways_[block].place != kNoPlace) return;
    ways_[block].place = 0;
    path.PushBack({block, ways_[block].first});
  };
  if (function->region) enter(function->region->entry->id);
  while (!path.empty()) {
    Step& step = path.back();
    const Ways& ways = ways_[step.block];
    if (step.next < ways.end && ways.block != function->region->exit) enter(edges_[step.next++].to);
    else function->order.PushBack(ways.block), path.PopBack();
  }
  uint32_t place = 0;
  for (uint32_t i = function->order.size(); i-- > 0;) ways_[function->order[i]->id].place = place++;
  for (const SCBlock* block : function->blocks)
    if (PlaceOf(block) == kNoPlace) ways_[block->id].place = place++;
}

// ---- Values of the whole program

void SCRegisterAllocator::ShareValues() {
  Vector<const Function*> ownerOf(compiler_->passArena());  // by block id
  ownerOf.Resize(cfg_->blockCount);
  for (const Function* function : functions_)
    for (const SCBlock* block : function->blocks) ownerOf[block->id] = function;

  // A client's program overwrites its registers behind the allocator's back, so nothing can stay in them.
  for (const SCInst* call : calls_)
    if (CallsClient(call)) {
      scalar_.usedByAll->OrWith(*FrameOf(call)->used.scalar);
      vector_.usedByAll->OrWith(*FrameOf(call)->used.vector);
    }
  // Wherever values are spilled, these are read.
  for (const SCInst* setUp : {cfg_->known.scratchResource, cfg_->known.scratchOffset})
    if (setUp) Share(setUp->GetDst());
  for (const Function* function : functions_) {
    if (function->region->isMain) continue;
    for (SCBlock* block : function->blocks)
      for (SCInst* inst : block->insts)
        for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
          SCOperand* source = inst->GetSrc(i);
          const bool isOwn = !ClassOf(source) || !source->def || ownerOf[source->def->block->id] == function;
          if (inst->opcode == FUNCTION_EXIT && !source->IsSpecialRegKind() && (!isOwn || ClassOf(source) != &vector_)) {
            SCInst* copy = Build(compiler_, V_MOV_B32, VectorTemp(), Part(inst->src(i)));
            block->InsertBefore(inst, copy);
            inst->SetSrc(i, copy->GetDst());
          }
          if (isOwn) continue;
          if (source->def->opcode == UNDEFINED) {
            SCInst* own = source->def->CloneWithNewRegisters(compiler_->compileArena());
            function->region->entry->InsertAfterPhisAndMarkers(own);
            inst->ReplaceSrcOperand(i, own->GetDst());
          } else {
            Share(source);
          }
        }
  }
}

void SCRegisterAllocator::Share(SCOperand* value) {
  Class* c = ClassOf(value);
  if (!c) return;  // it has its register
  int32_t reg = -1;
  for (uint32_t i = 0; i < inputs_.size(); ++i)
    if (inputs_[i].value == value) {
      reg = inputs_[i].reg;
      inputs_.RemoveAt(i);
      if (!c->usedByAll->IsRangeClear(reg, Dwords(value))) Fail();
      break;
    }
  if (reg < 0) {
    BitVector* taken = BitVector::Create(kMostRegisters, compiler_->passArena());
    taken->Assign(*c->fixed);
    taken->OrWith(*c->usedByAll);
    for (const Input& input : inputs_)
      if (ClassOf(input.value) == c) taken->SetBitOrRange(input.reg, Dwords(input.value));
    reg = taken->FindClearRange(0, Dwords(value), RegisterAlignment(c->vector, Dwords(value)));
    if (reg < 0 || reg + Dwords(value) > c->budget) Fail();
  }
  value->kind = c->vector ? kind::Vgpr : kind::Sgpr;
  value->reg = reg;
  c->fixed->SetBitOrRange(reg, Dwords(value));
}

// ---- One function after the other

void SCRegisterAllocator::Enter(Function* function, Class& c) {
  function_ = function;
  inMain_ = !function->region || function->region->isMain;
  if (functions_.size() == 1 && !callsClient_) return;

  codeIsRead_ = false;
  left_ = std::min(c.budget / 2, function->depth * kLeftToCallers[c.vector]);
  c.budget -= left_;
  c.overwritten->ClearAll();
  spillPlaces_[c.vector] = 0;
  for (const Function* callee : function->callees) {
    c.overwritten->OrWith(*callee->overwrites[c.vector]);
    spillPlaces_[c.vector] = std::max(spillPlaces_[c.vector], callee->spillEnd[c.vector]);
  }
  for (SCInst* call : function->calls) {
    if (CallsClient(call)) {
      const BitVector* used = c.vector ? FrameOf(call)->used.vector : FrameOf(call)->used.scalar;
      c.overwritten->OrWith(*used);
      c.usedByAll->OrWith(*used);
    }
    if (c.vector) PassInMemory(call);
    else call->SetDstRegSized(0, kind::Sgpr, FrameOf(call)->returnAddress->firstRegister, 8);
  }
}

void SCRegisterAllocator::Leave(Function* function, Class& c) {
  Commit(c);
  c.usedByAll->OrWith(*c.used);
  if (c.vector) mostSpillPlaces_ = std::max(mostSpillPlaces_, spillPlaces_[1]);
  if (functions_.size() == 1) return;

  c.budget += left_;
  function->spillEnd[c.vector] = spillPlaces_[c.vector];
  BitVector* overwrites = function->overwrites[c.vector] = BitVector::Create(kMostRegisters, compiler_->passArena());
  overwrites->Assign(*c.used);
  overwrites->AndNot(*c.fixed);
  overwrites->OrWith(*c.overwritten);
  if (inMain_) return;
  const CFRegion::Markers markers = function->region->FindMarkers();
  SCCallFrame* frame = function->region->frame;
  if (!c.vector) {
    *frame->returnAddress = {SCCallValue::InScalar, uint32_t(markers.returnAddress->GetDst()->reg), 8};
    return;
  }
  auto set = [](SCCallValue* value, const SCOperand* operand, uint32_t dword) {
    if (!operand || operand->kind != kind::Vgpr) return;
    value->state = SCCallValue::InVector;
    value->firstRegister = operand->reg + dword;
  };
  for (uint32_t i = 0; i < frame->parameters.size(); ++i) set(frame->parameters[i], markers.entry->GetDst(i), 0);
  for (uint32_t i = 0; i < frame->results.size(); ++i)
    set(frame->results[i], markers.exit->GetSrc(i), markers.exit->src(i).subloc / 4);
}

// What the function wants in memory, or leaves there, is no operand of the call any more.
void SCRegisterAllocator::PassInMemory(SCInst* call) {
  const SCCallFrame* frame = FrameOf(call);
  for (uint32_t i = 0; i < frame->parameters.size(); ++i) {
    if (frame->parameters[i]->state != SCCallValue::InMemory) continue;
    SCSource value = call->src(2 + i);
    if (ClassOf(value.opnd) != &vector_) {
      SCInst* copy = Build(compiler_, V_MOV_B32, VectorTemp(), Part(value));
      call->block->InsertBefore(call, copy);
      value = {copy->GetDst(), 4, 0};
    }
    SetSpillPlace(StoreSpilled(vector_, call->block, call, value), frame->parameters[i]->firstRegister);
    call->SetSrcImm(2 + i, 0);
  }
  for (uint32_t i = 0; i < frame->results.size(); ++i) {
    SCOperand* result = call->GetDst(1 + i);
    if (frame->results[i]->state != SCCallValue::InMemory || !result) continue;
    SCInst* load = LoadSpilled(vector_, call->block, call->GetNextInst());
    SetSpillPlace(load, frame->results[i]->firstRegister);
    load->flags &= ~kSpillCode;  // a value like others
    load->SetDst(0, result);
  }
}

// ---- Values that are needed behind a call

void SCRegisterAllocator::FindCrossings(Class& c) {
  RegisterSet alive(workArena());
  alive.SetUniverse(c.values.size());
  auto read = [&](const SCSource& source) {
    if (ClassOf(source.opnd) != &c) return;
    for (uint32_t reg = source.opnd->reg + source.subloc / 4, end = reg + Dwords(source); reg < end; ++reg)
      alive.Insert(reg);
  };
  auto cross = [&](uint32_t reg) { c.values[c.values[reg].value->reg].crossesCall = true; };
  auto leave = [&](const SCBlock* to) { alive.InsertAll(c.aliveAtStart[to->id]); };
  const SCBlock* last = nullptr;
  for (const SCInst* call : function_->calls) {
    const SCBlock* block = call->block;
    if (block == last) continue;
    last = block;
    for (const SCBlock* to : block->succs) {
      leave(to);
      for (const SCInst* phi : to->insts) {
        if (!phi->IsPhi()) break;
        read(phi->src(to->GetPredIndex(block)));
      }
    }
    if (!c.vector)
      for (const SCBlock* to : block->extraSuccs) leave(to);
    for (const SCInst* inst = block->GetLastInst(); inst && !inst->IsPhi(); inst = inst->GetPrevInst()) {
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        for (uint32_t d = 0; ClassOf(inst->GetDst(i)) == &c && d < Dwords(inst->GetDst(i)); ++d)
          alive.Remove(inst->GetDst(i)->reg + d);
      if (inst->opcode == CALL) alive.ForEach(cross);
      for (const SCSource& source : inst->srcs()) read(source);
    }
    alive.Clear();
  }
  // What is changed in place already stands where the result will.
  for (const Instruction& inst : c.instructions)
    for (uint32_t i = 0; i < inst.sources && inst.results; ++i)
      if (const Operand& source = c.SourcesOf(inst)[i]; source.place == Operand::Same)
        if (c.values[c.ResultsOf(inst)->first].crossesCall) cross(source.first);
}

// ---- Behind

// Whose value this is a copy of. A lane keeps what was last written there.
static SCInst* OriginOf(const SCInst* copy) {
  if (copy->opcode == MERGE) return copy->GetSrcDefInst(0);
  if (copy->opcode != V_READLANE_B32) return nullptr;
  for (const SCInst* write = copy->GetPrevInst(); write; write = write->GetPrevInst())
    if (write->opcode == V_WRITELANE_B32 && write->GetDst()->reg == copy->GetSrc(0)->reg &&
        write->GetSrc(1)->immLow == copy->GetSrc(1)->immLow)
      return write->GetSrcDefInst(0);
  return nullptr;
}

// Functions may have had to store values, and didn't; or another program of the same compile had to. Then the hardware
// doesn't even tell where private memory is.
void SCRegisterAllocator::DropScratchSetUp() {
  SCInst* offset = cfg_->known.scratchOffset;
  if (!offset || callsClient_ || cfg_->GetScratchDwords() || mostSpillPlaces_) return;
  Vector<SCInst*> setUps(compiler_->passArena());
  setUps.PushBack(cfg_->known.scratchResource);
  for (SCInst* copy = offset; copy; copy = OriginOf(copy)) setUps.PushBack(copy);
  setUps.PushBack(offsetInput_);
  for (SCInst* setUp : setUps) {
    if (!setUp || !setUp->IsLive()) continue;
    for (SCInst* inst : cfg_->GetMainEntryBlock()->insts)
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
        if (inst->GetSrc(i) == setUp->GetDst()) {
          inst->Remove();
          break;
        }
    setUp->Remove();
  }
  cfg_->known.scratchResource = cfg_->known.scratchOffset = nullptr;
}

void SCRegisterAllocator::LowerCall(SCInst* call) {
  const SCCallFrame* frame = FrameOf(call);
  auto place = [this](const SCCallValue* value) {
    SCOperand* operand = new (compiler_->compileArena()) SCOperand();
    operand->kind = value->state == SCCallValue::InVector ? kind::Vgpr : kind::Sgpr;
    operand->reg = value->firstRegister;
    operand->size = value->size;
    return operand;
  };
  moves_.Clear();
  if (CallsClient(call)) AddMoves(call->GetDst(), 0, call->src(0));   // where it goes, and then where it came from
  for (uint32_t i = 0; i < frame->parameters.size(); ++i)
    if (const SCCallValue* value = frame->parameters[i];
        value->state == SCCallValue::InVector || value->state == SCCallValue::InScalar)
      AddMoves(place(value), 0, call->src(2 + i));
  EmitMoves(call->block, call);
  moves_.Clear();
  for (uint32_t i = 0; i < frame->results.size(); ++i)
    if (const SCOperand* result = call->GetDst(1 + i); result && frame->results[i]->state == SCCallValue::InVector)
      AddMoves(result, 0, {place(frame->results[i]), 4, 0});
  EmitMoves(call->block, call->GetNextInst());
}

// Positions of vertices that the program was called for: they return in a row of registers.
void SCRegisterAllocator::LowerReturn(SCInst* inst) {
  moves_.Clear();
  const uint32_t first = compiler_->shaderInfo->transformDataOut;
  for (uint32_t i = 1; i < inst->GetSrcCount(); ++i) {
    SCOperand* place = new (compiler_->compileArena()) SCOperand();
    place->kind = kind::Vgpr;
    place->reg = first + i - 1;
    place->size = 4;
    AddMoves(place, 0, inst->src(i));
    inst->SetSrc(i, place);
  }
  vector_.usedByAll->SetRange(first, inst->GetSrcCount() - 1);
  EmitMoves(inst->block, inst);
}

}  // namespace sc
