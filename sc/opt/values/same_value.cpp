/*
 * Decides whether the result of one instruction can stand for that of another. The hash narrows a
 * search to likely candidates, IsSameValue then matches the sources and leaves the rest to
 * IsSameOperation, and the last two functions tell whether an instruction qualifies at all and
 * whether its result still holds in another block. Hash and comparison must agree: what
 * IsSameValue calls equal has to hash alike, or a look-up by hash misses it. Unequal instructions
 * may share a hash. Nothing here keeps state or changes an instruction.
 */
#include "sc/opt/values/same_value.h"

#include <algorithm>

#include "sc/analysis/movement.h"
#include "sc/core/inst_fields.h"

namespace sc {
namespace {

// Instructions that differ in other flags than these still count as the same operation.
constexpr uint32_t kMeaningfulFlags = SCFlagSetUp | SCFlagMaySkip | SCFlagMasked;

uint32_t HashOfSource(const SCInst* inst, uint32_t i) {
  const SCSource& source = inst->src(i);
  if (!source.opnd) return 0;
  // All states of a memory have its number.
  const SCInst* def = source.opnd->IsSpecialRegKind() ? source.opnd->def : nullptr;
  // Immediates go in by value, since IsSameSource accepts separate operands that hold equal
  // constants. Neg, abs and extend stay out of the hash, which costs a collision at worst:
  // IsSameReading compares them.
  const uint32_t what = source.opnd->IsImm() ? source.opnd->immLow + 31 * source.opnd->immHigh
                                             : source.opnd->reg + (def ? 31 * def->id : 0);
  return HashInt(what + (source.opnd->kind << 24) + (source.size << 16) + source.subloc);
}

// Only a is asked which fields it has, so both must be of one kind. IsSameOperation checks that
// before it calls this.
bool HasSameFields(const SCInst* a, const SCInst* b) {
  for (uint32_t i = 0; i < kInstFieldCount; ++i)
    if (kInstFields[i].IsOf(a) && !kInstFields[i].Equal(a, b)) return false;
  return true;
}

// Other waves may have changed the memory since.
bool ReadsAnew(const SCInst* load) {
  if (const SCInstMemBuf* buffer = load->As<SCInstMemBuf>()) return buffer->glc;
  if (const SCInstScalarMem* scalar = load->As<SCInstScalarMem>()) return scalar->glc;
  if (const SCInstFlatBase* flat = load->As<SCInstFlatBase>()) return flat->glc;
  if (const SCInstImage* image = load->As<SCInstImage>()) return image->imageFlags & SCInstImage::Glc;
  // Memory instructions of any other class count as changing, so IsReusable turns them down.
  return true;
}

}  // namespace

bool IsSameReading(const SCInst* a, uint32_t i, const SCInst* b, uint32_t j) {
  const SCSource &x = a->src(i), &y = b->src(j);
  return x.size == y.size && x.subloc == y.subloc && a->GetSrcNeg(i) == b->GetSrcNeg(j) &&
         a->GetSrcAbs(i) == b->GetSrcAbs(j) && a->GetSrcExtend(i) == b->GetSrcExtend(j);
}

bool IsSameSource(const SCInst* a, uint32_t i, const SCInst* b, uint32_t j) {
  const SCOperand *x = a->GetSrc(i), *y = b->GetSrc(j);
  if (x != y) {
    // Distinct operands can match only as constants. Two missing sources are equal pointers and go
    // on to the comparison of modifiers.
    if (!x || !y || x->kind != y->kind || !x->IsConstant()) return false;
    if (x->imm != y->imm || x->size != y->size || x->reg != y->reg) return false;
  }
  return IsSameReading(a, i, b, j);
}

// So many sources, from the first on, may stand in any order.
static uint32_t CountFree(const SCInst* inst) {
  return std::min(inst->row().anyOrder ? 3u : inst->row().commutative ? 2u : 0u, inst->GetSrcCount());
}

uint32_t HashOfValue(const SCInst* inst) {
  const SCInstMemBuf* buffer = inst->As<SCInstMemBuf>();
  uint32_t hash = HashInt(inst->opcode + (buffer ? buffer->immOffset << 12 : 0));
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
    const uint32_t own = HashOfSource(inst, i);
    // Sums don't depend on order, so (p, q) and (q, p) both give hash + p + q. The remaining
    // sources are chained, and there the position counts.
    hash = i < CountFree(inst) ? hash + own : HashInt(hash ^ own);
  }
  return hash;
}

bool IsSameOperation(const SCInst* a, const SCInst* b) {
  if (a->opcode != b->opcode || a->kind != b->kind || (a->flags ^ b->flags) & kMeaningfulFlags) return false;
  if (a->dstByte != b->dstByte || a->dstWidth != b->dstWidth) return false;
  if (a->GetNumDsts() != b->GetNumDsts() || a->GetSrcCount() != b->GetSrcCount()) return false;
  for (uint32_t i = 0; i < a->GetNumDsts(); ++i) {
    const SCOperand *x = a->GetDst(i), *y = b->GetDst(i);
    if (!x != !y || (x && (x->kind != y->kind || x->size != y->size))) return false;
  }
  return HasSameFields(a, b);
}

bool IsSameValue(const SCInst* a, const SCInst* b) {
  if (a->opcode != b->opcode || a->GetSrcCount() != b->GetSrcCount()) return false;
  const uint32_t free = CountFree(a);
  // Each free source of a takes the first equal one of b that isn't taken yet, with a bit in taken
  // for each. For (x, x, y) against (x, y, x), the picks are 0, 2, 1 and taken goes 1, 5, 7.
  // Against (x, y, y) the second x finds none left, so repeated sources must occur equally often.
  for (uint32_t i = 0, taken = 0; i < free; ++i) {
    uint32_t j = 0;
    while (j < free && (taken >> j & 1 || !IsSameSource(a, i, b, j))) ++j;
    if (j == free) return false;
    taken |= 1 << j;
  }
  for (uint32_t i = free; i < a->GetSrcCount(); ++i)
    if (!IsSameSource(a, i, b, i)) return false;
  return IsSameOperation(a, b);
}

bool IsReusable(const SCInst* inst) {
  if (inst->opcode == op::LANE_ID) return !inst->MustStay();   // all others without sources are inputs or unique
  if (!inst->GetSrcCount() || !inst->GetNumDsts() || inst->MustStay()) return false;
  if (inst->IsStore() || inst->IsAtomic() || inst->IsDataShare()) return false;
  // What one lane has read for all may be in none of the lanes that run later.
  if (const SCInstImage* image = inst->As<SCInstImage>(); image && (image->staysApart || image->singleLane)) return false;
  if (inst->IsMemory() ? !inst->IsLoad() || ReadsAnew(inst) : !inst->IsAluOrCopy()) return false;
  // A result that isn't a temp does no harm as long as nobody reads it.
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (const SCOperand* dst = inst->GetDst(i); dst && !dst->IsTemp() && !dst->uses.empty()) return false;
  return !ReachesOtherLanes(inst) && !IsUnique(inst);
}

bool ReachesBlock(const SCInst* inst, const SCBlock* block) {
  if (inst->block == block) return true;
  if (inst->GetDst()->kind == kind::MaskTemp) return false;      // it has no bits for lanes that came another way
  if (block->flags & SCBlockDerivatives && inst->GetDst()->IsVectorRegister()) return false;   // all four lanes run there
  // A value computed outside of loops gets here without further limits; one from inside a loop
  // serves only blocks of its innermost loop.
  const WhileLoop* loop = inst->block->GetInnermostLoop();
  return !loop || block->IsInRegion(loop);
}

}  // namespace sc
