// Wide values that are put together one right behind the other, of the same parts:
//
//     v4:16 = MERGE a, b, c, d          v4:16 = MERGE a, b, c, d
//     v5:8 = MERGE b, c            →    v5:8 = MERGE b, c               nobody reads it any more
//     … v5                              … v4[4:8]
//
// Where only some parts are the same, and are made for such values alone,
// the later one takes them from the earlier one.
#include "sc/core/inst_classes.h"
#include "sc/opt/order/trial.h"

namespace sc {
namespace {

constexpr uint32_t kMostParts = 16;

bool IsDefinition(const SCInst* inst) {
  return inst->opcode == op::MERGE && inst->GetNumDsts() == 1 && inst->GetDst()->kind == kind::VectorTemp &&
         inst->GetSrcCount() <= kMostParts;
}

bool HasSameShape(const SCInst* a, const SCInst* b) {
  if (a->GetSrcCount() != b->GetSrcCount() || a->GetDst()->size != b->GetDst()->size) return false;
  for (uint32_t i = 0; i < a->GetSrcCount(); ++i)
    if (a->src(i).size != b->src(i).size) return false;
  return true;
}

bool IsSame(const SCSource& a, const SCSource& b) {
  return a.opnd == b.opnd && !a.opnd->IsConstant() && a.subloc == b.subloc && a.size == b.size;
}

uint32_t BytesBefore(const SCInst* merge, uint32_t part) {
  uint32_t bytes = 0;
  for (uint32_t i = 0; i < part; ++i) bytes += merge->src(i).size;
  return bytes;
}

// All of `later`, or none of it, is a row of parts of `earlier`.
bool ReadAsSlice(const SCInst* earlier, SCInst* later) {
  const uint32_t count = later->GetSrcCount();
  if (count < 2 || count >= earlier->GetSrcCount()) return false;
  uint32_t first = 0;
  while (first + count <= earlier->GetSrcCount() && !IsSame(earlier->src(first), later->src(0))) ++first;
  if (first + count > earlier->GetSrcCount()) return false;
  for (uint32_t i = 0; i < count; ++i)
    if (!IsSame(earlier->src(first + i), later->src(i))) return false;
  const uint32_t offset = BytesBefore(earlier, first);
  if (offset % 4) return false;
  for (uint32_t i = later->GetDst()->uses.size(); i--;) {
    const SCUse use = later->GetDst()->uses[i];
    const SCSource source = use.inst->src(use.srcIndex);
    if (use.inst->IsPhi() || use.inst->block != later->block) continue;
    use.inst->SetSrcFull(use.srcIndex, earlier->GetDst(), source.subloc + offset, source.size,
                         use.inst->GetSrcExtend(use.srcIndex));
  }
  return true;
}

// What the part was, if the earlier value has it from one in front of it.
SCSource PartOf(const SCInst* earlier, uint32_t part) {
  constexpr uint32_t kMostInARow = 16;
  SCSource source = earlier->src(part);
  for (uint32_t i = 0; i < kMostInARow; ++i) {
    const SCInst* from = source.opnd->GetDefInst();
    if (!from || !IsDefinition(from) || !HasSameShape(from, earlier) || source.subloc != BytesBefore(from, part)) break;
    source = from->src(part);
  }
  return source;
}

// The value is read only as that part of wide ones.
bool ServesMergesAlone(const SCOperand* value, uint32_t part) {
  constexpr uint32_t kMostReaders = 16;
  if (value->uses.size() > kMostReaders) return false;
  for (const SCUse& use : value->uses)
    if (use.inst->opcode != op::MERGE || use.srcIndex != part) return false;
  return true;
}

void ShareParts(const SCInst* earlier, SCInst* later) {
  if (!HasSameShape(earlier, later)) return;
  uint32_t shared = 0;
  for (uint32_t i = 0; i < later->GetSrcCount(); ++i)
    for (uint32_t j = 0; j < earlier->GetSrcCount(); ++j) {
      if (!IsSame(PartOf(earlier, j), later->src(i))) continue;
      if (i != j || !ServesMergesAlone(later->GetSrc(i), i) || later->src(i).size % 4) return;
      shared |= 1u << i;
    }
  if (__builtin_popcount(shared) < 2) return;
  for (uint32_t i = 0; i < later->GetSrcCount(); ++i)
    if (shared >> i & 1) later->SetSrcFull(i, earlier->GetDst(), BytesBefore(earlier, i), later->src(i).size);
}

}  // namespace

void MergeDefinitions(SCBlock* block) {
  const SCInst* earlier = nullptr;
  for (SCInst* inst : block->insts) {
    const bool isDefinition = IsDefinition(inst);
    if (isDefinition && earlier && !ReadAsSlice(earlier, inst)) ShareParts(earlier, inst);
    earlier = isDefinition ? inst : nullptr;
  }
}

}  // namespace sc
