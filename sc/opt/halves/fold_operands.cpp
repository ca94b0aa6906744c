// Small rewrites of single instructions, after the rules: what a neighbour does already isn't done again.
//
//   - a byte that all readers extend by its sign is loaded so
//   - an operation on two halves of which one is read works on that one
//   - a sum or product of halves reads what others have packed for it
//   - floats that are rounded to halves together, and taken apart again by one reader, are rounded for themselves
//   - two reads of the same value's first lane are one
//   - four products of the same factors, each added to something, are one (for clients that save registers)
#include <initializer_list>

#include "sc/core/build.h"
#include "sc/core/shader_info.h"
#include "sc/opt/halves/passes.h"

namespace sc {
namespace {

class SCOperandFolding {
 public:
  explicit SCOperandFolding(Compiler* compiler)
      : compiler_(compiler), sharesProducts_(compiler->shaderInfo && compiler->shaderInfo->GetMinVgprStrategyBit(SCSaveSharedProducts)) {}

  void Run() {
    for (SCBlock* block : compiler_->cfg->blocks)
      for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
        next = inst->GetNextInst();
        if (!inst->IsLive() || !inst->GetDst()) continue;
        if (SCInst* half = inst->Is<SCInstVectorOp3Packed>() ? SplitHalfUsedPacked(inst) : nullptr) inst = half;
        Visit(inst);
      }
  }

 private:
  void Visit(SCInst* inst) {
    switch (inst->opcode) {
      case op::BUFFER_LOAD_UBYTE: FoldSignExtendIntoLoad(inst, op::BUFFER_LOAD_SBYTE); break;
      case op::FLAT_LOAD_UBYTE: FoldSignExtendIntoLoad(inst, op::FLAT_LOAD_SBYTE); break;
      case op::GLOBAL_LOAD_UBYTE: FoldSignExtendIntoLoad(inst, op::GLOBAL_LOAD_SBYTE); break;
      case op::SCRATCH_LOAD_UBYTE: FoldSignExtendIntoLoad(inst, op::SCRATCH_LOAD_SBYTE); break;
      case op::V_PK_ADD_F16:
      case op::V_PK_MUL_F16: FoldPackedSources(inst); break;
      case op::V_CVT_PKRTZ_F16_F32: RoundAlone(inst); break;
      case op::V_READFIRSTLANE_B32: RemoveDuplicateLaneRead(inst); break;
      case op::V_MAD_F32:
        if (sharesProducts_) ShareMadProduct(inst);
        break;
    }
  }

  static void FoldSignExtendIntoLoad(SCInst* load, uint32_t signedOpcode) {
    const SCUses& uses = load->GetDst()->uses;
    for (const SCUse& use : uses) {
      const SCSource& source = use.inst->src(use.srcIndex);
      if (!use.inst->IsVectorAlu() || source.size != 1 || source.subloc || use.inst->GetSrcExtend(use.srcIndex) != 2)
        return;
      if (use.inst->GetSrcSizeLimit(use.srcIndex) > 4) return;
    }
    if (uses.empty()) return;
    load->SetOpcode(signedOpcode);
    for (const SCUse& use : uses) {
      const uint32_t limit = use.inst->GetSrcSizeLimit(use.srcIndex);
      use.inst->SetSrcSize(use.srcIndex, limit ? limit : 4);
      use.inst->SetSrcExtend(use.srcIndex, 0);
    }
  }

  // Where an instruction that puts two halves together has one of them from. Size 0: it is none.
  static SCSource HalfOf(const SCInst* pack, uint32_t half) {
    uint32_t i = half, byte = 0;
    switch (pack->opcode) {
      case op::V_PACK_B32_F16: break;
      case op::S_PACK_LL_B32_B16: break;
      case op::S_PACK_LH_B32_B16: byte = 2 * half; break;
      case op::S_PACK_HH_B32_B16: byte = 2; break;
      case op::V_PERM_B32: {                     // bytes 0 to 3 are those of source 1, 4 to 7 those of source 0
        if (!pack->GetSrc(2)->IsImm()) return {};
        const uint32_t chosen = pack->GetSrc(2)->immLow >> 16 * half & 0xFFFF, first = chosen & 0xFF;
        if (first > 7 || first % 2 || chosen >> 8 != first + 1) return {};
        i = first < 4, byte = first % 4;
        break;
      }
      default: return {};
    }
    SCSource source = pack->src(i);
    if (source.opnd->IsConstant() || source.subloc % 4u + source.size < byte + 2) return {};
    source.subloc += byte, source.size = 2;
    return source;
  }

  // Each source is one half of a register.
  static void FoldPackedSources(SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      const SCInst* pack = inst->GetSrcDefInst(i);
      const SCSource& source = inst->src(i);
      const uint32_t half = source.subloc / 2;
      if (!pack || source.size != 2 || half > 1 || inst->GetSrcAbs(i)) continue;
      const SCInstVectorAlu* alu = pack->AsVectorAlu();
      if (alu && (alu->srcAbs || alu->clamp || alu->resultExtend || alu->dstWidth != 4 || alu->GetSrcExtend(half)))
        continue;
      const SCSource from = HalfOf(pack, half);
      if (!from.size || (!from.opnd->IsVectorRegister() && pack->block != inst->block))
        continue;  // it may change there
      const bool negates = inst->GetSrcNeg(i) != (pack->opcode == op::V_PACK_B32_F16 && pack->GetSrcNeg(half));
      inst->SetSrcFull(i, from.opnd, from.subloc, 2);
      inst->SetSrcNeg(i, negates);
    }
  }

  // Two conversions then take the place of one and two moves.
  void RoundAlone(SCInst* both) {
    const SCUses& uses = both->GetDst()->uses;
    if (uses.size() != 2 || both->GetSrc(1)->IsImm() || both->flags & SCFlagKeep || both->AsVectorAlu()->resultExtend)
      return;
    SCInst* moves[2] = {};
    for (const SCUse& use : uses) {
      SCInst* move = use.inst;
      const SCSource& half = move->src(0);
      if (move->opcode != op::V_MOV_B32 || half.size != 2 || half.subloc % 2 || half.subloc > 2) return;
      const SCInstVectorAlu* alu = move->AsVectorAlu();
      if (alu->srcNeg | alu->srcAbs | alu->srcSignExtend || alu->clamp || alu->outputModifier || alu->resultExtend ||
          move->dstWidth != 4 || move->flags & SCFlagKeep || move->GetDst()->uses.size() != 1)
        return;
      moves[half.subloc / 2] = move;
    }
    if (!moves[0] || !moves[1] || moves[0]->GetDst()->uses[0].inst != moves[1]->GetDst()->uses[0].inst) return;
    for (uint32_t i : {0, 1}) {
      SCInst* one = Build(compiler_, op::V_CVT_PKRTZ_F16_F32, To(moves[i]), SrcOf(both, i), 0);
      one->CopyModifiers(both->AsVectorAlu());
      one->origin = both->origin;
      moves[i]->block->InsertBefore(moves[i], one);
      moves[i]->Remove();
    }
    both->Remove();
  }

  void RemoveDuplicateLaneRead(SCInst* read) {
    const SCSource source = read->src(0);
    if (!source.opnd->IsVectorRegister() || read->GetDst()->kind != kind::ScalarTemp) return;
    uint32_t tried = 0;
    for (uint32_t i = 0; i < source.opnd->uses.size() && tried < 16; ++i, ++tried) {
      SCInst* other = source.opnd->uses[i].inst;
      if (other == read || other->opcode != read->opcode || other->block != read->block || !StandsBehind(other, read))
        continue;
      const SCSource& same = other->src(0);
      if (same.subloc != source.subloc || same.size != source.size || other->GetSrcExtend(0) != read->GetSrcExtend(0))
        continue;
      if (other->GetDst()->kind != kind::ScalarTemp || other->flags & SCFlagKeep) continue;
      SCInst* copy = Build(compiler_, op::S_MOV_B32, To(other), read);
      other->block->InsertBefore(other, copy);
      other->Remove();
      --i;
    }
  }
  static bool StandsBehind(const SCInst* inst, const SCInst* first) {
    uint32_t steps = 0;
    for (const SCInst* at = first->GetNextInst(); at && ++steps < 100; at = at->GetNextInst())
      if (at == inst) return true;
    return false;
  }

  // ---- Products of the same factors

  static bool HasSameFactors(const SCInst* a, const SCInst* b, bool swapped) {
    for (uint32_t i : {0, 1}) {
      const SCSource &x = a->src(i), &y = b->src(i ^ uint32_t(swapped));
      if (x.opnd != y.opnd || x.subloc != y.subloc || x.size != y.size) return false;
      if (a->GetSrcNeg(i) != b->GetSrcNeg(i ^ uint32_t(swapped)) ||
          a->GetSrcAbs(i) != b->GetSrcAbs(i ^ uint32_t(swapped)))
        return false;
    }
    return true;
  }
  static bool IsPlainSum(const SCInst* mad) {
    const SCInstVectorAlu* alu = mad->AsVectorAlu();
    return !(alu->precise | alu->srcSignExtend | alu->srcZeroExtend) && alu->dstWidth == 4 && alu->roundMode == 1 &&
           !(mad->flags & SCFlagReplacement);
  }

  void ShareMadProduct(SCInst* first) {
    constexpr uint32_t kEnough = 4;
    const SCOperand *a = first->GetSrc(0), *b = first->GetSrc(1);
    if (a->kind != kind::VectorTemp || b->kind != kind::VectorTemp || a == b || !IsPlainSum(first)) return;
    if (a->uses.size() < kEnough || b->uses.size() < kEnough || a->uses.size() > 64) return;
    Vector<SCInst*> sums(compiler_->passArena());
    for (const SCUse& use : a->uses) {
      SCInst* other = use.inst;
      if (other->opcode != op::V_MAD_F32 || use.srcIndex > 1 || !IsPlainSum(other)) continue;
      if (other->block != first->block) return;
      if (HasSameFactors(first, other, false) || HasSameFactors(first, other, true)) sums.PushBack(other);
    }
    SCInst* product = Build(compiler_, op::V_MUL_F32, VectorTemp(), SrcOf(first, 0), SrcOf(first, 1));
    // The multiply-add flushes denormals; the others do so only where the program lets them.
    if (sums.size() < kEnough || product->AsVectorAlu()->denormMode != DenormFlushAll) return;
    first->block->InsertBefore(first, product);
    for (SCInst* mad : sums) {
      SCInst* sum = Build(compiler_, op::V_ADD_F32, To(mad), product, SrcOf(mad, 2));
      SCInstVectorAlu *to = sum->AsVectorAlu(), *from = mad->AsVectorAlu();
      to->clamp = from->clamp, to->outputModifier = from->outputModifier, to->resultExtend = from->resultExtend;
      mad->block->InsertBefore(mad, sum);
      mad->Remove();
    }
  }

  Compiler* compiler_;
  const bool sharesProducts_;
};

}  // namespace

void FoldOperands(Compiler* compiler) { SCOperandFolding(compiler).Run(); }

}  // namespace sc
