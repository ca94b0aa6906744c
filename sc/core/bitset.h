// Sets of small numbers (registers, blocks, instructions) for the passes that compute over a whole graph.
//
//     BitVector       one bit a number; combining two sets works a word at a time
//     SCSparseSet     members in a list with constant-time test and clearing: for work lists
//     SparseBitSet    a sorted list while small, a BitVector once it has grown: for liveness
#pragma once

#include "sc/core/arena.h"

namespace sc {

class BitVector {
 public:
  static BitVector* Create(uint32_t bitCount, Arena* arena);   // all clear

  uint32_t bitCount() const { return bitCount_; }
  uint32_t wordCount() const { return (bitCount_ + 31) / 32; }

  bool TestBit(uint32_t i) const { return assert(i < bitCount_), words_[i / 32] >> (i % 32) & 1; }
  BitVector& SetBit(uint32_t i) { return assert(i < bitCount_), words_[i / 32] |= 1u << (i % 32), *this; }
  void ClearBit(uint32_t i) { assert(i < bitCount_), words_[i / 32] &= ~(1u << (i % 32)); }
  void ClearAll() { memset(words_, 0, 4 * wordCount()); }

  void SetRange(uint32_t first, uint32_t count);
  void SetBitOrRange(uint32_t first, uint32_t count) { count <= 1 ? void(SetBit(first)) : SetRange(first, count); }
  void ClearRange(uint32_t first, uint32_t count);
  bool IsRangeClear(uint32_t first, uint32_t count) const;

  // Copies what fits; bits that the other vector lacks become clear.
  void Assign(const BitVector& other);
  // Where the sizes differ, these work on the words that both have.
  void OrWith(const BitVector& other);
  void AndNot(const BitVector& other);
  // destination |= this & ~other, and |= this & other. Whether the destination changed.
  bool OrAndNotInto(BitVector& destination, const BitVector& other) const;
  bool OrAndInto(BitVector& destination, const BitVector& other) const;

  uint32_t Count() const;
  int32_t FindNext(uint32_t start) const;   // the first set bit at or after start, or -1

  // Start of the first clear run of `count` bits at a multiple of `alignment`, at or after start; or -1.
  int32_t FindClearRange(uint32_t start, uint32_t count, uint32_t alignment = 1) const;

 private:
  explicit BitVector(uint32_t bitCount) : bitCount_(bitCount) {}
  uint32_t LastMask() const { return bitCount_ % 32 ? (1u << (bitCount_ % 32)) - 1 : ~0u; }

  uint32_t bitCount_;
  uint32_t words_[1];   // as many as needed; bits past the last one stay clear
};

class SCSparseSet {
 public:
  SCSparseSet(uint32_t universe, Arena* arena);   // members lie below `universe`

  bool Contains(uint32_t x) const {
    assert(x < universe_);
    if (bits_) return bits_->TestBit(x);
    return position_[x] < count_ && members_[position_[x]] == x;
  }
  bool Insert(uint32_t x) {   // whether x is new
    if (Contains(x)) return false;
    if (bits_) return bits_->SetBit(x), ++count_, true;
    position_[x] = count_;
    members_[count_++] = x;
    return true;
  }
  void Clear() {
    if (bits_) bits_->ClearAll();
    count_ = 0;
  }

 private:
  static constexpr uint32_t kMaxListed = 0x80000;   // from this universe on, a BitVector takes less memory

  uint32_t universe_;
  uint32_t count_ = 0;
  uint32_t* position_ = nullptr;   // of each member in members_; stale for others
  uint32_t* members_ = nullptr;
  BitVector* bits_ = nullptr;
};

class SparseBitSet {
 public:
  SparseBitSet(uint32_t universe, Arena* arena, bool forceDense = false, bool forceSparse = false);

  bool Contains(uint32_t x) const;
  void Insert(uint32_t x);
  void InsertRange(uint32_t first, uint32_t count);
  bool Remove(uint32_t x);   // whether x was a member
  uint32_t Count() const { return dense_ ? dense_->Count() : sparse_->size(); }
  void Clear();

  void Assign(const SparseBitSet& other);   // members at or above this set's universe are left out
  void InsertAll(const SparseBitSet& other);

  // The following build their result in a scratch list that the caller reuses from call to call.
  void UnionWithScratch(const SparseBitSet& other, Vector<uint32_t>* scratch);
  // out |= this - kill, and out |= this & other. Whether out gained members. `scratchBits` must be clear, and stays so.
  bool Transfer(SparseBitSet& out, const SparseBitSet& kill, BitVector* scratchBits,
                Vector<uint32_t>* scratch) const;
  bool AddIntersection(SparseBitSet& out, const SparseBitSet& other, Vector<uint32_t>* scratch) const;

  // Walks the members upward. The set may change during the walk: members before the last one returned,
  // new or gone, don't disturb it.
  class Iterator {
   public:
    explicit Iterator(const SparseBitSet& set) : set_(set) {}
    int32_t Next();   // or -1

   private:
    const SparseBitSet& set_;
    uint32_t index_ = 0;
    int32_t last_ = -1;
  };

 private:
  void ConvertToDense(const Vector<uint32_t>* members);   // null: this set's own
  void TakeSparse(const Vector<uint32_t>& members);       // a merged list, which may be long enough to turn
  uint32_t LowerBound(uint32_t x) const;                  // index of the first listed member >= x

  // Exactly one form is in use; the other's storage waits for the next change of form.
  BitVector* dense_ = nullptr;
  Vector<uint32_t>* sparse_ = nullptr;     // ascending
  BitVector* spareDense_ = nullptr;
  Vector<uint32_t>* spareSparse_ = nullptr;
  Arena* arena_;
  uint32_t universe_;
  uint32_t threshold_ = 0;   // the list's length at which the set turns dense
};

}  // namespace sc
