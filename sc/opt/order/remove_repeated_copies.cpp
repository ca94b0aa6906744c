// One copy for several readers.
//
// Where an instruction can't encode an operand, the legaliser copies that to a register in front of it, each time anew:
//
//     v1 = V_MOV_B32 1.5              v1 = V_MOV_B32 1.5
//     v2 = V_DIV a, v1                v2 = V_DIV a, v1
//     v3 = V_MOV_B32 1.5        →
//     v4 = V_DIV b, v3                v4 = V_DIV b, v1
//
// In each block, the last few such values are known. More would keep registers busy for a long time.
#include <algorithm>

#include "sc/core/inst_classes.h"
#include "sc/opt/order/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// Moves of one kind, the last one first.
struct RecentMoves {
  uint32_t capacity;
  SCInst* moves[3] = {};

  void Add(SCInst* move) {
    for (uint32_t i = capacity - 1; i > 0; --i) moves[i] = moves[i - 1];
    moves[0] = move;
  }
  void Forget(const SCInst* move) {
    SCInst** const end = moves + capacity;
    std::fill(std::remove(moves, end, move), end, nullptr);   // a gap would push out others too early
  }
};

bool SameSource(const SCInst* a, const SCInst* b) {
  const SCSource &x = a->src(0), &y = b->src(0);
  if (x.opnd->IsImm() != y.opnd->IsImm() || x.size != y.size) return false;
  if (x.opnd->IsImm()) return x.opnd->imm == y.opnd->imm && a->GetDst()->size == b->GetDst()->size;
  return x.opnd == y.opnd && x.subloc == y.subloc && a->GetSrcNeg(0) == b->GetSrcNeg(0) &&
         a->GetSrcAbs(0) == b->GetSrcAbs(0) && a->GetSrcExtend(0) == b->GetSrcExtend(0);
}

class CopyRemover {
 public:
  explicit CopyRemover(Compiler* c) : compiler_(c), readers_(c->passArena()) {}

  void Run() {
    for (SCBlock* block : compiler_->cfg->blocks) {
      scalars_ = {2}, specials_ = {2}, vectors_ = {3};
      for (SCInst* inst : block->insts) {
        if (RecentMoves* list = ListOf(inst)) Visit(inst, list);
        else if (SCInstMemBuf* access = inst->As<SCInstMemBuf>()) ShareAddress(access);
      }
    }
  }

 private:
  RecentMoves* ListOf(const SCInst* inst) {
    if (inst->GetNumDsts() != 1 || !inst->GetSrc(0)) return nullptr;
    const uint32_t to = inst->GetDst()->kind;
    const bool isConstant = inst->GetSrc(0)->IsImm(), isScalar = inst->GetSrc(0)->kind == kind::ScalarTemp;
    switch (inst->opcode) {
      case op::S_MOV_B32:
        if (inst->GetDst()->size != 4) return nullptr;
        if (to == kind::ScalarTemp && isConstant) return &scalars_;
        return to == kind::M0Temp && (isConstant || isScalar) ? &specials_ : nullptr;
      case op::V_MOV_B32: return to == kind::VectorTemp && (isConstant || isScalar) && IsPlain(inst) ? &vectors_ : nullptr;
      case op::V_MOV_B64: return to == kind::VectorTemp && isConstant && IsPlain(inst) ? &vectors_ : nullptr;
    }
    return nullptr;
  }
  static bool IsPlain(const SCInst* inst) {
    const SCInstVectorAlu* move = inst->AsVectorAlu();
    return inst->dstWidth == 4 && !move->clamp && !move->outputModifier && !move->resultExtend &&
           !(inst->flags & SCFlagCrossLane);
  }

  void Visit(SCInst* move, RecentMoves* list) {
    if (move->flags & SCFlagLegaliserCopy)
      for (uint32_t i = 0; i < list->capacity; ++i) {
        SCInst* earlier = list->moves[i];
        if (!earlier || earlier->opcode != move->opcode || !SameSource(earlier, move)) continue;
        ReadInstead(move->GetDst(), earlier);
        move->Remove();
        std::swap(list->moves[0], list->moves[i]);
        return;
      }
    list->Add(move);
  }

  void ReadInstead(const SCOperand* copy, SCInst* earlier) {
    readers_.Clear();
    for (const SCUse& use : copy->uses) readers_.PushBack(use);
    for (const SCUse& use : readers_) use.inst->ReplaceSrcOperand(use.srcIndex, earlier->GetDst());
    earlier->flags &= ~SCFlagLegaliserCopy;   // it belongs to several now
  }

  // An address that is constant but for the offset in the instruction may start from another constant that is there.
  void ShareAddress(SCInstMemBuf* access) {
    SCInst* address = access->GetSrcDefInst(0);
    if (!access->offen || access->idxen || access->addr64) return;
    if (!address || address->opcode != op::V_MOV_B32 || !address->GetSrc(0)->IsImm()) return;
    if (ListOf(address) != &vectors_) return;
    const int64_t place = int64_t(access->immOffset) + address->GetSrc(0)->immLow;
    for (SCInst* other : vectors_.moves) {
      if (!other || other == address || other->opcode != op::V_MOV_B32 || !other->GetSrc(0)->IsImm()) continue;
      const int64_t offset = place - other->GetSrc(0)->immLow;
      if (offset != int32_t(offset) || !compiler_->targetInfo->IsLegalBufferOffset(offset)) continue;
      access->ReplaceSrcOperand(0, other->GetDst());
      access->SetImmediateOffset(offset);
      other->flags &= ~SCFlagLegaliserCopy;
      if (address->flags & SCFlagLegaliserCopy && address->GetDst()->uses.empty()) {
        vectors_.Forget(address);
        address->Remove();
      }
      return;
    }
  }

  Compiler* compiler_;
  RecentMoves scalars_{2}, specials_{2}, vectors_{3};
  Vector<SCUse> readers_;
};

}  // namespace

void RemoveRepeatedCopies(Compiler* compiler) { CopyRemover(compiler).Run(); }

}  // namespace sc
