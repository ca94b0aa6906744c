// Merges and phis become moves.
//
// All moves of one merge, or of one edge, happen at once, so they are a set, not a list:
//
//     v1 := v2, v2 := v1        a cycle: one spare register, three moves
//     v3 := v1, v1 := v2        a chain: write v3 first
//
// We emit every move whose target nobody still reads. What remains are cycles: each is opened with a spare register;
// without one, two registers change places by an instruction that swaps them, or by three exclusive-ors. Those of
// scalar registers overwrite the condition SCC; while it is needed, a lane of a vector register helps out.
#include "sc/analysis/movement.h"
#include "sc/core/build.h"
#include "sc/core/shader_info.h"
#include "sc/regalloc/allocator.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

bool SameRegister(const SCOperand& a, const SCOperand* b, uint32_t dword) {
  return b->kind == a.kind && b->reg + int32_t(dword) == a.reg;
}

}  // namespace

void SCRegisterAllocator::LowerCopies() {
  for (SCInst* phi : unreadPhis_)
    if (phi->IsLive()) phi->Remove();
  for (const Function* function : functions_) {
    for (SCInst* inst : function->copies)
      if (inst->IsLive())
        inst->opcode == CALL ? LowerCall(inst) : inst->opcode == RETURN ? LowerReturn(inst) : LowerMerge(inst);
    for (SCBlock* join : function->joins) LowerPhis(join);
  }
}

void SCRegisterAllocator::AddMoves(const SCOperand* to, uint32_t dword, const SCSource& source) {
  SCOperand* from = source.opnd;
  for (uint32_t i = 0; from && i < Dwords(source); ++i) {
    Move move = {*to, from, source.subloc / 4 + i};
    move.to.reg += dword + i;
    move.to.size = 4;
    if (SameRegister(move.to, from, move.dword)) continue;
    if (!from->IsConstant() && from->def && from->def->opcode == UNDEFINED) return;
    moves_.PushBack(move);
  }
}

// The merge stays behind as a marker without code, which says what its registers hold.
void SCRegisterAllocator::LowerMerge(SCInst* merge) {
  moves_.Clear();
  uint32_t result = 0, dword = 0;
  for (const SCSource& source : merge->srcs()) {
    AddMoves(merge->GetDst(result), dword, source);
    dword += Dwords(source);
    if (dword >= Dwords(merge->GetDst(result)) && result + 1 < merge->GetNumDsts()) ++result, dword = 0;
  }
  EmitMoves(merge->block, merge);
}

void SCRegisterAllocator::LowerPhis(SCBlock* join) {
  for (uint32_t from = 0; from < join->preds.size(); ++from) {
    moves_.Clear();
    for (SCInst* phi : join->insts) {
      if (!phi->IsPhi()) break;
      const SCOperand* value = phi->GetDst();
      if (value && (value->kind == kind::Vgpr || value->kind == kind::Sgpr) && phi->src(from).opnd != value)
        AddMoves(value, 0, phi->src(from));
    }
    if (!moves_.empty()) EmitMoves(join->preds[from], join->preds[from]->GetBranchInst());
  }
}

SCInst* SCRegisterAllocator::Place(SCBlock* block, SCInst* before, SCInst* inst) {
  before ? block->InsertBefore(before, inst) : block->Append(inst);
  if (before) inst->origin = before->origin;
  return inst;
}

void SCRegisterAllocator::EmitMoves(SCBlock* block, SCInst* before) {
  for (;;) {
    uint16_t readers[2][kMostRegisters] = {};
    auto readersOf = [&](const SCOperand* operand, uint32_t dword) -> uint16_t* {
      if (operand->kind != kind::Vgpr && operand->kind != kind::Sgpr) return nullptr;
      return &readers[operand->kind == kind::Vgpr][operand->reg + dword];
    };
    for (Move& move : moves_) {
      move.done |= SameRegister(move.to, move.from, move.dword);
      if (uint16_t* count = move.done ? nullptr : readersOf(move.from, move.dword)) ++*count;
    }
    for (bool emitted = true; emitted;) {
      emitted = false;
      for (Move& move : moves_) {
        if (move.done || *readersOf(&move.to, 0)) continue;
        SCInst* inst = Build(compiler_, move.to.kind == kind::Vgpr ? V_MOV_B32 : S_MOV_B32,
                             Register{move.to.kind, 4, move.to.reg});
        if (move.from->IsImm()) inst->SetSrcImm(0, move.dword ? move.from->immHigh : move.from->immLow);
        else inst->SetSrcSubloc(0, move.from, 4 * move.dword, 4, 0);
        Place(block, before, inst);
        if (uint16_t* count = readersOf(move.from, move.dword)) --*count;
        move.done = emitted = true;
      }
    }
    Move* left = nullptr;
    for (Move& move : moves_)
      if (!move.done && !left) left = &move;
    if (!left) return;
    BreakCycle(block, before, *left);
  }
}

// A register that no value uses, or -1. One serves all cycles. Unless nothing else helps, it may cost no wave where many
// are in use, and isn't one more than the client wants.
int32_t SCRegisterAllocator::TakeSpare(Class& c, bool atAnyCost) {
  constexpr int32_t kMany = 64;
  if (c.spare >= 0) return c.spare;
  const int32_t spare = c.usedByAll->FindClearRange(0, 1);
  if (spare < 0 || uint32_t(spare) >= c.budget + (c.vector ? fixedCount_ : 0)) return -1;
  const SCTargetInfo* target = compiler_->targetInfo;
  const bool costsWave =
      c.vector && spare > kMany && target->WavesForVgprs(spare + 1) < target->WavesForVgprs(spare);
  const bool isUnwanted = AimOf(c) == Aim::FewRegisters || uint32_t(spare) >= WantedRegisters(c);
  if (!atAnyCost && c.usedByAll->FindNext(spare) < 0 && (costsWave || isUnwanted)) return -1;
  c.usedByAll->SetBit(spare);
  return c.spare = spare;
}

// Whether scalars change places where neither a free one nor exclusive-ors can help. Then a vector register must.
bool SCRegisterAllocator::NeedsLaneForCycles() const {
  const int32_t spare = scalar_.usedByAll->FindClearRange(0, 1);
  if (spare >= 0 && uint32_t(spare) < scalar_.budget) return false;
  for (const Function* function : functions_)
    for (const SCInst* merge : function->copies) {
      if (merge->opcode != MERGE || merge->GetDst()->kind != kind::Sgpr || !IsSccNeeded(merge)) continue;
      const int32_t first = merge->GetDst()->reg, end = first + Dwords(merge->GetDst());
      int32_t reg = first;
      for (const SCSource& source : merge->srcs()) {
        const int32_t from = source.opnd->kind == kind::Sgpr ? source.opnd->reg + source.subloc / 4 : reg;
        if (from != reg && from < end && from + int32_t(Dwords(source)) > first) return true;
        reg += Dwords(source);
      }
    }
  return false;
}

// Of a cycle, `first` is done, or reads a spare register.
void SCRegisterAllocator::BreakCycle(SCBlock* block, SCInst* before, Move& first) {
  const bool vector = first.to.kind == kind::Vgpr;
  Class& c = vector ? vector_ : scalar_;
  const Register target = {first.to.kind, 4, first.to.reg};
  const Register source = {first.from->kind, 4, first.from->reg + int32_t(first.dword)};
  const bool swaps = vector && compiler_->targetInfo->HasHardwareOpcode(V_SWAP_B32, false);
  const bool isScalarBesideCondition = !vector && IsSccNeeded(before);
  const int32_t spare = swaps ? -1 : TakeSpare(c, isScalarBesideCondition);
  if (spare >= 0) {
    SCInst* move = Build(compiler_, vector ? V_MOV_B32 : S_MOV_B32, Register{first.to.kind, 4, spare},
                         Part(first.from, 4 * first.dword, 4));
    Place(block, before, move);
    first.from = move->GetDst(), first.dword = 0;
    return;
  }
  // The registers change places: whoever still reads the target finds it in the source.
  const Part a(first.from, 4 * first.dword, 4);
  Move* reader = nullptr;
  for (Move& move : moves_)
    if (!move.done && SameRegister(first.to, move.from, move.dword)) reader = &move;
  const Part b(reader->from, 4 * reader->dword, 4);
  SCInst* last;
  if (isScalarBesideCondition) {  // nothing that computes: the way leads through a lane
    const int32_t lanes = TakeSpare(vector_, true);
    if (lanes < 0) Fail();
    SCInst* kept =
        Place(block, before, Build(compiler_, V_WRITELANE_B32, Register{kind::Vgpr, 4, lanes}, a, 0));
    last = Place(block, before, Build(compiler_, S_MOV_B32, source, b));
    Place(block, before, Build(compiler_, V_READLANE_B32, target, kept, 0));
  } else if (swaps) {
    last = Place(block, before, Build(compiler_, V_SWAP_B32, source, target, b, a));
  } else {
    const uint32_t exclusiveOr = vector ? V_XOR_B32 : S_XOR_B32;
    SCInst* both = Place(block, before, Build(compiler_, exclusiveOr, target, b, a));
    last = Place(block, before, Build(compiler_, exclusiveOr, source, both, a));
    Place(block, before, Build(compiler_, exclusiveOr, target, both, last));
  }
  first.done = true;
  reader->from = last->GetDst(), reader->dword = 0;
}

}  // namespace sc
