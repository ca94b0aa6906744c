// Temporaries of the direct route. There the old IR has made no values of them: a source names a register, and which
// write it reads depends on the program's way.
//
//     R1.x = IrAddInt R1.x, 5          v7 = V_ADD_I32 V, 5        V: R1.x as another block has left it
//     R2.x = IrNotInt R1.x             v8 = V_NOT_B32 v7          within a block, the value itself
//
// The last value that a block gives to V stands for V if nobody else reads it directly; else a copy does. At the end
// SCSSABuilder makes values of the variables, with phis where several of their writes meet.
#include "sc/core/bitset.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/ssa.h"
#include "sc/translate/translator.h"

namespace sc {

IRTranslator::Definition IRTranslator::CurrentValue(uint32_t temporary, uint32_t channel) const {
  Temporary& t = temporaries_[temporary];
  if (t.block == block->id + 1 && t.definitions[channel]) return {t.definitions[channel], channel};
  SCOperand*& variable = t.variables[channel];
  if (!variable) variable = Build(compiler, op::UNDEFINED, VectorTemp())->GetDst();
  return {nullptr, channel, variable};
}

IRInst* IRTranslator::WriterOf(const IRInst* inst, uint32_t i) const {
  const int32_t temporary = inst->GetOperand(i) ? inst->GetOperand(i)->variable() : 0;
  if (!temporary) return inst->GetParm(i);
  return temporaries_[temporary].block == block->id + 1 ? temporaries_[temporary].last : nullptr;
}

void IRTranslator::NoteWrite(IRInst* inst) {
  const int32_t temporary = inst->WritesDst() ? inst->dst().variable() : 0;
  if (!temporary) return;
  Temporary& t = temporaries_[temporary];
  if (t.block != block->id + 1) {
    t.block = block->id + 1;
    for (IRInst*& definition : t.definitions) definition = nullptr;
    written_.PushBack(temporary);
  }
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) t.definitions[c] = inst;
  t.last = inst;
}

void IRTranslator::KeepWrites() {
  for (uint32_t temporary : written_)
    for (uint32_t c = 0; c < 4; ++c)
      if (IRInst* inst = temporaries_[temporary].definitions[c]) writes_.PushBack({block, inst, temporary, c});
  written_.Clear();
}

namespace {

// Whether the block alone has to do with the value. Then it may stand for the variable itself.
bool IsOnlyOf(const SCBlock* block, const SCSource& value) {
  const SCOperand* operand = value.opnd;
  if (operand->kind != kind::VectorTemp || operand->size != 4 || value.size != 4 || operand->def->block != block)
    return false;
  for (const SCUse& use : operand->uses)
    if (use.inst->block != block) return false;
  return true;
}

// Whether the instruction reads the channel of its own destination for another one: it may have written it by then.
bool Exchanges(const IRInst* inst, uint32_t channel) {
  const uint32_t places = inst->opcode() == IrMov64 ? 1 : 3;          // its two halves, again and again
  for (int32_t i = 1; i <= inst->srcCount; ++i) {
    const IRInstOperand* source = inst->GetOperand(i);
    if (source->variable() != inst->dst().variable()) continue;
    for (uint32_t c = 0; c < 4; ++c)
      if (c != channel && inst->WritesChannel(c) && ChannelOf(source->swizzle, c & places) == channel) return true;
  }
  return false;
}

// Phis, parameters and results of functions that only hand each other values which nobody reads.
class HandedOn {
 public:
  explicit HandedOn(SCCFG* cfg)
      : cfg_(cfg), read_(BitVector::Create(cfg->compiler->nextRegister[kind::VectorTemp], cfg->compiler->passArena())),
        placeOf_(cfg->compiler->passArena()), queue_(cfg->compiler->passArena()) {}

  void DropUnread() {
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        if (!inst->IsPhi()) break;
        MarkIfRead(inst);
      }
    for (FuncRegion* function : cfg_->functions) {
      if (!function->frame) continue;
      MarkIfRead(function->FindMarkers().entry);
      for (SCBlock* block : function->callingBlocks) MarkIfRead(block->GetLastInst());
    }
    while (!queue_.empty()) MarkSources(queue_.PopBack());

    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        if (!inst->IsPhi()) break;
        if (IsUnread(inst->GetDst())) inst->Remove();
      }
    for (FuncRegion* function : cfg_->functions)
      if (function->frame) Shorten(function);
  }

 private:
  static bool HandsOn(const SCInst* inst) {
    return inst->IsPhi() || inst->opcode == op::CALL || inst->opcode == op::FUNCTION_EXIT;
  }
  static bool IsPlain(const SCOperand* value) { return value && value->kind == kind::VectorTemp; }
  bool IsUnread(const SCOperand* value) const { return IsPlain(value) && !read_->TestBit(value->reg); }

  void MarkIfRead(const SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      SCOperand* value = inst->GetDst(i);
      if (!IsUnread(value)) continue;
      if (i) placeOf_.At(value->reg) = i;
      for (const SCUse& use : value->uses)
        if (!HandsOn(use.inst)) {
          Mark(value);
          break;
        }
    }
  }
  void Mark(SCOperand* value) {
    if (!IsUnread(value)) return;
    read_->SetBit(value->reg);
    queue_.PushBack(value);
  }

  void MarkSources(const SCOperand* value) {
    const SCInst* inst = value->def;
    const uint32_t i = uint32_t(value->reg) < placeOf_.size() ? placeOf_[value->reg] : 0;
    if (inst->IsPhi())
      for (const SCSource& source : inst->srcs()) Mark(source.opnd);
    if (inst->opcode == op::CALL) Mark(inst->block->callee->FindMarkers().exit->GetSrc(i - 1));
    if (inst->opcode == op::FUNCTION_ENTRY)
      for (const SCBlock* block : inst->block->GetFuncRegion()->callingBlocks)
        Mark(block->GetLastInst()->GetSrc(kFirstArgument + i));
  }

  // The function then passes only what is read.
  void Shorten(FuncRegion* function) {
    SCCallFrame* frame = function->frame;
    const CFRegion::Markers markers = function->FindMarkers();
    Vector<uint8_t> takes(queue_.arena()), gives(queue_.arena());
    takes.Resize(frame->parameters.size()), gives.Resize(frame->results.size());
    for (uint32_t i = 0; i < takes.size(); ++i) takes[i] = !IsUnread(markers.entry->GetDst(i));
    for (const SCBlock* block : function->callingBlocks)
      for (uint32_t i = 0; i < gives.size(); ++i)
        if (const SCOperand* result = block->GetLastInst()->GetDst(i + 1)) gives[i] |= !IsUnread(result);
    Shorten(markers.entry, takes, 0, gives, 0);
    Shorten(markers.exit, gives, 0, gives, 0);
    for (const SCBlock* block : function->callingBlocks)
      Shorten(block->GetLastInst(), gives, 1, takes, kFirstArgument);
    Shorten(frame->parameters, takes);
    Shorten(frame->results, gives);
  }
  static void Shorten(Vector<SCCallValue*>& values, const Vector<uint8_t>& stays) {
    uint32_t count = 0;
    for (uint32_t i = 0; i < stays.size(); ++i)
      if (stays[i]) values[count++] = values[i];
    values.Resize(count);
  }
  // Another one takes its place, with those of its operands from the given ones on that stay.
  void Shorten(SCInst* old, const Vector<uint8_t>& results, uint32_t firstResult, const Vector<uint8_t>& sources,
               uint32_t firstSource) {
    SCInst* fresh = SCInst::Create(cfg_->compiler, old->opcode);
    for (uint32_t i = 0, count = old->GetNumDsts(), n = 0; i < count; ++i) {
      if (i >= firstResult && !results[i - firstResult]) continue;
      if (SCOperand* dst = old->GetDst(i)) fresh->SetDst(n, dst);
      ++n;
    }
    for (uint32_t i = 0; i < old->GetSrcCount(); ++i)
      if (i < firstSource || sources[i - firstSource]) fresh->CopySrcFrom(fresh->GetSrcCount(), i, old);
    fresh->flags = old->flags;
    old->block->InsertAfter(old, fresh);
    old->Remove();
  }

  static constexpr uint32_t kFirstArgument = 2;   // of a call: function and frame come first

  SCCFG* cfg_;
  BitVector* read_;                  // by the number of the register
  Vector<uint32_t> placeOf_;         // likewise: which destination it is, should it be one of several
  Vector<SCOperand*> queue_;
};

// Behind a loop, each lane has the scalar's value of the round in which it left: nobody there may read the scalar.
void KeepMovesForLeavers(SCCFG* cfg) {
  for (SCBlock* block : cfg->blocks) {
    const WhileLoop* loop = block->GetInnermostLoop();
    if (!loop) continue;
    for (SCInst* move : block->insts) {
      if (move->opcode != op::V_MOV_B32) continue;
      move->PropagateSource(0);
      if (!move->GetSrc(0)->IsScalarRegister()) continue;
      for (const SCUse& use : move->GetDst()->uses)
        if (use.inst->block == loop->exit || use.inst->block->GetInnermostLoop() != loop)
          move->flags |= SCFlagCrossLane;
    }
  }
}

}  // namespace

void IRTranslator::MakeValues() {
  SCSymbolTable table(compiler);
  for (const Temporary& t : temporaries_)
    for (uint32_t c = 0; c < 4; ++c) {
      SCOperand* variable = t.variables[c];
      if (!variable) continue;
      table.Name(variable, table.FindOrCreate(variable->kind, variable->reg, 0));
      if (!ir->unwritten[c]) continue;
      SCInst* first = Build(compiler, op::V_MOV_B32, VectorTemp(), ir->unwritten[c] == 2 ? 0x3F800000 : 0);
      cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(first);
      table.Name(first->GetDst(), table.SymbolOf(variable));
    }
  for (const Write& write : writes_) {
    SCOperand* variable = temporaries_[write.temporary].variables[write.channel];
    if (!variable) continue;
    SCSource value = ResultOf({write.inst, write.channel});
    if (value.opnd->kind == kind::MaskTemp) value = {AsValue(value.opnd), 4, 0};
    if (IsOnlyOf(write.block, value) && !Exchanges(write.inst, write.channel) && !table.SymbolOf(value.opnd)) {
      table.Name(value.opnd, table.SymbolOf(variable));
      continue;
    }
    SCInst* copy = Build(compiler, op::V_MOV_B32, VectorTemp());
    copy->SetSrcFull(0, value.opnd, value.subloc, value.size, value.size < 4);
    write.block->InsertBeforeTerminators(copy);
    table.Name(copy->GetDst(), table.SymbolOf(variable));
  }
  SCSSABuilder(cfg).RunForSymbols(&table);
  HandedOn(cfg).DropUnread();
  KeepMovesForLeavers(cfg);

  // Channels that no way to here has written aren't exported.
  for (SCInst* inst : cfg->GetMainExitBlock()->insts)
    if (SCInstExport* exported = inst->As<SCInstExport>())
      for (uint32_t c = 0; c < 4; ++c) {
        inst->PropagateSource(c);
        const SCInst* value = inst->GetSrcDefInst(c);
        if (!value || value->opcode != op::UNDEFINED) continue;
        exported->channels[c] = false;
        inst->SetSrcImm(c, 0);
      }
}

}  // namespace sc
