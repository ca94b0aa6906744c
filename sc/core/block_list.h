// Blocks that a block leads to or comes from. Two of them lie in the list itself, since most blocks have no more: a
// walk over a graph stays with the blocks.
#pragma once

#include "sc/core/arena.h"

namespace sc {

template <class Block>
class BlockList {
 public:
  BlockList() : near_() {}
  BlockList(const BlockList&) = delete;
  BlockList& operator=(const BlockList&) = delete;

  uint32_t size() const { return size_; }
  bool empty() const { return !size_; }
  Block** begin() { return capacity_ > kNear ? far_ : near_; }
  Block** end() { return begin() + size_; }
  Block* const* begin() const { return capacity_ > kNear ? far_ : near_; }
  Block* const* end() const { return begin() + size_; }
  Block*& operator[](uint32_t i) { return assert(i < size_), begin()[i]; }
  Block* operator[](uint32_t i) const { return assert(i < size_), begin()[i]; }
  Block* back() const { return (*this)[size_ - 1]; }

  int32_t IndexOf(const Block* block) const {         // -1: isn't there
    for (uint32_t i = 0; i < size_; ++i)
      if (begin()[i] == block) return i;
    return -1;
  }
  void PushBack(Block* block) {
    if (size_ == capacity_) Grow(block->arena());
    begin()[size_++] = block;
  }
  void RemoveAt(uint32_t i) {
    assert(i < size_);
    memmove(begin() + i, begin() + i + 1, (--size_ - i) * sizeof(Block*));
  }
  void Clear() { size_ = 0; }

 private:
  static constexpr uint32_t kNear = 2;

  void Grow(Arena* arena) {
    Block** blocks = arena->MallocArray<Block*>(2 * capacity_);
    memcpy(blocks, begin(), size_ * sizeof(Block*));
    far_ = blocks;
    capacity_ *= 2;
  }

  uint32_t size_ = 0, capacity_ = kNear;
  union {
    Block* near_[kNear];
    Block** far_;
  };
};

}  // namespace sc
