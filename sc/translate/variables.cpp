// Temporaries of the direct route. There the old IR has made no values of them: a source names a register, and which
// write it reads depends on the program's way.
//
//     R1.x = IrAddInt R1.x, 5          v7 = V_ADD_I32 V, 5        V: R1.x as another block has left it
//     R2.x = IrNotInt R1.x             v8 = V_NOT_B32 v7          within a block, the value itself
//
// The last value that a block gives to V stands for V if nobody else reads it directly; else a copy does. At the end
// SCSSABuilder makes values of the variables, with phis where several of their writes meet.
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

// Whether the instruction reads the channel of its own destination for another one: perhaps it has written it by then.
bool Exchanges(const IRInst* inst, uint32_t channel) {
  for (int32_t i = 1; i <= inst->srcCount; ++i) {
    const IRInstOperand* source = inst->GetOperand(i);
    if (source->variable() != inst->dst().variable()) continue;
    for (uint32_t c = 0; c < 4; ++c)
      if (c != channel && ChannelOf(source->swizzle, c) == channel) return true;
  }
  return false;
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
}

}  // namespace sc
