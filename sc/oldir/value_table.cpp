/*
 * Looks up an instruction that computes the same as a given one, and enters the given one if there
 * is none. The hash and the youngest source's id choose where to look, and a full comparison
 * decides. Entries leave in the reverse order of their coming, so no search for an older entry
 * ever meets a gap on its way.
 */
#include "sc/oldir/value_table.h"

#include "sc/core/hash_table.h"

namespace sc {
namespace {

struct Key {
  uint32_t hash, youngest;
};

// Reads of images may take different channels: one can take them all.
uint32_t MaskOf(const IRInst* inst) { return inst->opInfo->isTexture() ? 0 : inst->GetDstMask(); }

// Sources are hashed by position and compared so too: a + b and b + a count as different values.
Key KeyOf(const IRInst* inst) {
  Key key = {inst->opcode() * 31 + MaskOf(inst), 0};
  for (int32_t i = 1; i <= inst->srcCount; ++i) {
    const IRInstOperand* source = inst->GetOperand(i);
    const uint32_t id = source->parm() ? source->parm()->id : 0;
    key.hash = HashInt(key.hash ^ id) + source->swizzle + source->flags;
    if (id > key.youngest) key.youngest = id;
  }
  return key;
}

bool ComputesSame(const IRInst* a, const IRInst* b) {
  if (a->opInfo != b->opInfo || MaskOf(a) != MaskOf(b) || a->srcCount != b->srcCount ||
      a->resultFlags != b->resultFlags || a->outputShift != b->outputShift ||
      a->HasPrevValueOperand() != b->HasPrevValueOperand() || memcmp(a->opData, b->opData, sizeof a->opData) ||
      memcmp(a->resultModifiers, b->resultModifiers, sizeof a->resultModifiers))
    return false;
  if (!a->sampler != !b->sampler || (a->sampler && memcmp(a->sampler, b->sampler, 6 * sizeof *a->sampler))) return false;
  for (int32_t i = 1; i <= a->srcCount; ++i)
    if (!SameOperand(*a->GetOperand(i), *b->GetOperand(i))) return false;
  return true;
}

}  // namespace

IRInst* ValueTable::FindOrInsert(IRInst* inst) {
  // At least a quarter of the places stays free, so the search below ends.
  if (order_.size() >= count_ / 4 * 3) Grow();
  const Key key = KeyOf(inst);
  uint32_t hash = key.hash, window = 8;
  // With youngest 100 and 1000 places, the first try falls within 200 to 207, the second within
  // 200 to 231.
  auto choose = [&] { return (2 * key.youngest + (hash & (window - 1))) % count_; };
  for (uint32_t place = choose();;) {
    Entry& entry = entries_[place];
    if (!entry.inst) {
      entry = {inst, key.hash};
      order_.PushBack(place);
      return nullptr;
    }
    if (entry.hash == key.hash && ComputesSame(entry.inst, inst)) return entry.inst;
    if (window < count_) {
      window *= 4;
      hash = HashInt(hash);
      place = choose();
    } else {                                         // the last resort: all places in turn
      place = (place + 1) % count_;
    }
  }
}

// Entering them in their old order keeps sizes taken for Truncate valid. The doubled table is
// under half full, so this doesn't grow again.
void ValueTable::Grow() {
  const Entry* entries = entries_;
  const Vector<uint32_t> order = order_;
  Allocate(2 * count_);
  order_ = Vector<uint32_t>(arena_);
  for (uint32_t place : order) FindOrInsert(entries[place].inst);
}

}  // namespace sc
