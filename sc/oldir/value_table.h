// Instructions that compute a value, found by what they compute it from.
//
// A large program's values fit into no cache, so where one lies matters: near the youngest value that it reads, since
// code mostly reads what was computed just before. There the hash chooses one of a few places. While that one is taken,
// as where many read the same value, the next try chooses among four times as many.
#pragma once

#include "sc/oldir/inst.h"

namespace sc {

inline bool SameOperand(const IRInstOperand& a, const IRInstOperand& b) {
  return a.parm() == b.parm() && a.swizzle == b.swizzle && a.flags == b.flags;
}

class ValueTable {
 public:
  ValueTable(Arena* arena, uint32_t instCount) : arena_(arena), order_(arena) { Allocate(2 * instCount + 64); }

  // The one that computes the same. Null: there was none, now it is this one.
  IRInst* FindOrInsert(IRInst* inst);

  // Those that came last go first.
  uint32_t size() const { return order_.size(); }
  void Truncate(uint32_t size) {
    while (order_.size() > size) entries_[order_.PopBack()] = {};
  }

 private:
  struct Entry {
    IRInst* inst;                    // null: free
    uint32_t hash;
  };
  void Allocate(uint32_t count) { entries_ = arena_->MallocArray<Entry>(count_ = count); }
  void Grow();

  Arena* arena_;
  Entry* entries_;
  uint32_t count_;
  Vector<uint32_t> order_;           // where they lie, in the order in which they came
};

}  // namespace sc
