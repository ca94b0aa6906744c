#include "sc/oldir/ircfg.h"

#include "sc/core/switch_list.h"

#include <algorithm>

namespace sc {

IRCFG::IRCFG(Compiler* owner)
    : compiler(owner), arena(OldIrArena(owner)), blockArena(owner->EnsureArena(Compiler::kOldIrBlockArena)),
      uavs(arena), images(arena), inputs(arena), outputs(arena), distances(arena), subroutines(arena), loops(arena), continues(arena),
      accesses(arena), tempIndexUsed(arena), tempIndexSizes(arena), tempIndexChannels(arena),
      ilLiterals_(arena, 64), literals_(arena, 64) {
  owner->oldIr = this;
  vregs = new (arena) VRegTable(this);
  if (owner->IsDebugInfoRequested()) dbgMap = new (arena) DbgMap(arena);
  blocks.Append(entryBlock = new (blockArena) EntryBlock(owner));
  blocks.Append(exitBlock = new (blockArena) ExitBlock(owner));
}

// ---- Making code

IRInst* IRCFG::NewInst(uint32_t opcode, VRegInfo* dst, uint32_t mask, VRegInfo* src1, uint32_t swizzle1, VRegInfo* src2,
                       uint32_t swizzle2) {
  IRInst* inst = NewInst(opcode);
  if (dst) inst->SetDst(dst, mask);
  if (src1) inst->SetSrc(1, src1, swizzle1);
  if (src2) inst->SetSrc(2, src2, swizzle2);
  return inst;
}

VRegInfo* IRCFG::NewTemp() { return vregs->Create(regtype::R, NewTempNumber()); }

void IRCFG::AppendInst(IRInst* inst, Block* block) {
  if (block->IsBreak() || block->IsContinue()) return;
  block->Append(inst);
  if (inst->IsDynamicReturn()) {
    hasReturns = true;
    leavesSwitches |= inst->opcode() == IrDynamicReturnSwitch;
    if (!block->firstReturn) block->firstReturn = inst;
  }
  hasWaveRegisters |= inst->opcode() >= IrWriteLane && inst->opcode() <= IrSetWV;
  if (dbgMap && inst->DstType() == regtype::R && inst->dst().regNum() >= 0 && inst->column >= 0)
    for (int32_t c = 0; c < 4; ++c)
      if (inst->WritesChannel(c)) dbgMap->AddEntry(inst->id, {inst->dst().regNum(), c, c, 4 * inst->column});
  ResolveOperands(inst);
}

void IRCFG::ResolveOperands(IRInst* inst) {
  auto registerOf = [this](const IRInstOperand& operand) {
    return operand.reg() ? operand.reg() : vregs->FindOrCreate(operand.regType(), operand.regNum());
  };
  if (inst->WritesDst()) {
    VRegInfo* reg = registerOf(inst->dst());
    inst->SetOperandReg(0, reg);
    reg->defs.PushBack(inst);
  }
  for (int32_t i = 1; i <= inst->srcCount; ++i) {
    IRInstOperand& source = inst->operand(i);
    if (!source.reg() && source.regType() == kUnsetRegType) continue;   // takes up a place only
    if (source.regType() == regtype::K && source.regNum() >= 0) {
      uint32_t swizzle;
      inst->SetOperandReg(i, GetDeclaredLiteral(source.regNum(), &swizzle));
      source.swizzle = ComposeSwizzle(swizzle, source.swizzle);
    } else {
      inst->SetOperandReg(i, registerOf(source));
    }
    source.reg()->AddUse(i, inst);
  }
}

// ---- Blocks

void IRCFG::InsertBlockAfter(Block* anchor, Block* block) { block->LinkAfter(anchor); }
void IRCFG::InsertBlockBefore(Block* anchor, Block* block) { block->LinkBefore(anchor); }

Block* IRCFG::NewBlockAfter(Block* anchor) {
  Block* block = new (blockArena) Block(compiler);
  InsertBlockAfter(anchor, block);
  return block;
}

// ---- Literals

namespace {

// Symbolic values are of another world; of the others, only the bits count.
bool SameLiteral(const IRLiteral& a, const IRLiteral& b) {
  return a.value == b.value && (a.kind == IRLiteral::Symbolic) == (b.kind == IRLiteral::Symbolic);
}

// Floats by size, NaNs where they are; all others by their bits.
bool ComesFirst(const IRLiteral& a, const IRLiteral& b) {
  if (a.kind != b.kind) return a.kind > b.kind;
  if (a.kind != IRLiteral::Float) return a.value > b.value;
  auto ordered = [](uint32_t bits) { return bits >> 31 ? ~bits : bits | 0x80000000; };
  return ordered(a.value) > ordered(b.value);
}

}  // namespace

uint32_t IRCFG::SubsetTraits::Hash(const LiteralSubset& subset) {
  uint32_t sum = 0;                                  // the same for any order
  for (uint32_t c = 0; c < 4; ++c)
    if (subset.channels >> c & 1) sum += HashInt(subset.definition->GetLiteral(c).value);
  return sum;
}

bool IRCFG::SubsetTraits::Equal(const LiteralSubset& stored, const LiteralSubset& wanted) {
  if (__builtin_popcount(stored.channels) != __builtin_popcount(wanted.channels)) return false;
  for (uint32_t k = 0; k < 4; ++k) {
    if (!(wanted.channels >> k & 1)) continue;
    uint32_t c = 0;
    while (c < 4 && !(stored.channels >> c & 1 &&
                      SameLiteral(stored.definition->GetLiteral(c), wanted.definition->GetLiteral(k))))
      ++c;
    if (c == 4) return false;
  }
  return true;
}

IRInst* IRCFG::FindOrCreateLiteral(const IRLiteral* channels, uint32_t count, uint32_t* swizzle) {
  IRLiteral sorted[4];
  uint32_t distinct = 0;
  for (uint32_t c = 0; c < count; ++c) {
    if (std::any_of(sorted, sorted + distinct, [&](const IRLiteral& l) { return SameLiteral(l, channels[c]); }))
      continue;
    uint32_t place = distinct++;
    for (; place > 0 && ComesFirst(channels[c], sorted[place - 1]); --place) sorted[place] = sorted[place - 1];
    sorted[place] = channels[c];
  }

  if (!literalProbe_) literalProbe_ = NewInst(IrLoadConst);
  for (uint32_t c = 0; c < distinct; ++c) literalProbe_->SetLiteral(c, sorted[c]);
  IRInst* literal = literals_.Find({literalProbe_, (1u << distinct) - 1}).definition;
  if (literal && !literal->IsValid()) {              // nobody read it any more
    literal->flags |= IrFlagValid;
    entryBlock->AddEntryInst(literal);
  }
  if (!literal) {
    literal = NewInst(IrLoadConst);
    if (IsValueForm()) {
      literal->SetOperandRegNumType(0, nextLiteralNumber_--, regtype::K);
      entryBlock->AddEntryInst(literal);
    } else {
      VRegInfo* reg = vregs->Create(regtype::K, nextLiteralNumber_--);
      literal = reg->GetFirstDef();
    }
    for (uint32_t c = 0; c < distinct; ++c) literal->SetLiteral(c, sorted[c]);
    for (uint32_t subset = 1; subset < 1u << distinct; ++subset) literals_.Insert({literal, subset});
  }

  for (uint32_t c = 0; c < count; ++c)
    for (uint32_t k = 0; k < 4; ++k)
      if ((literal->TestChannelBit(k) || literal->GetLiteral(k).kind == IRLiteral::Symbolic) &&
          SameLiteral(literal->GetLiteral(k), channels[c])) {
        *swizzle = WithChannel(*swizzle, c, k);
        break;
      }
  return literal;
}

void IRCFG::DeclareLiteral(int32_t number, const IRLiteral (&channels)[4]) {
  uint32_t swizzle = kUnusedSwizzle;
  const IRInst* literal = FindOrCreateLiteral(channels, 4, &swizzle);
  ilLiterals_.SetPair(number, {literal->dst().reg(), swizzle});
}

VRegInfo* IRCFG::GetDeclaredLiteral(int32_t number, uint32_t* swizzle) const {
  const ILLiteral literal = ilLiterals_.Lookup(number);
  if (!literal.reg) compiler->FatalError(25, number);
  *swizzle = literal.swizzle;
  return literal.reg;
}

// ---- Private arrays

void IRCFG::MarkTempIndex(int32_t i) {
  tempIndexUsed.At(i) = 1;
  tempIndexSizes.At(i) = 0;
  tempIndexChannels.At(i) = 0;
}

int32_t IRCFG::AllocTempIndex() {
  const int32_t free = tempIndexUsed.IndexOf(0);
  const int32_t i = free < 0 ? int32_t(tempIndexUsed.size()) : free;
  MarkTempIndex(i);
  return i;
}

// ---- Inputs

VRegInfo* IRCFG::LoadInput(uint32_t slot) {
  if (IRInst* load = inputLoads[slot]) return load->dst().reg();
  VRegInfo* reg = vregs->FindOrCreate(regtype::P, slot);
  IRInst* load = inputLoads[slot] = NewInst(IrLoadTemp, reg, kWriteAll);
  load->input() = slot;
  entryBlock->AddEntryInst(load);
  reg->defs.PushBack(load);
  return reg;
}

uint32_t IRCFG::PointBytes() const {
  const bool spreads = hull.pointRegisters && compiler->IsSwitchOn(Switch::SpreadLdsBanksTess);
  return 16 * hull.pointRegisters + (spreads ? 4 : 0);
}

}  // namespace sc
