// A list whose first N elements lie inside it; longer ones move to the arena.
#pragma once

#include "sc/core/arena.h"

namespace sc {

[[noreturn]] void ListTooLong(Arena* arena);   // ends the compile

template <class T, uint16_t N>
class InlineVector {
  static_assert(std::is_trivially_copyable<T>::value, "elements are moved as bytes");

 public:
  InlineVector() : inline_() {}
  InlineVector(const InlineVector&) = delete;
  InlineVector& operator=(const InlineVector&) = delete;

  uint32_t size() const { return size_; }
  uint32_t capacity() const { return capacity_; }
  // The capacity tells where the elements lie: above N they are in the arena, and data_ is the
  // live member of the union. Growing moves them, so pointers and references into the list go
  // stale.
  T* begin() { return capacity_ > N ? data_ : inline_; }
  T* end() { return begin() + size_; }
  const T* begin() const { return capacity_ > N ? data_ : inline_; }
  const T* end() const { return begin() + size_; }
  T& operator[](uint32_t i) { return assert(i < size_), begin()[i]; }
  const T& operator[](uint32_t i) const { return assert(i < size_), begin()[i]; }

  // New elements are zero.
  void Resize(uint32_t size, Arena* arena) {
    if (size > capacity_) Grow(size, arena);
    if (size == size_ + 1u) begin()[size_] = T();   // nearly always, and no call
    else if (size > size_) memset(static_cast<void*>(begin() + size_), 0, (size - size_) * sizeof(T));
    // Shrinking keeps the storage and the old bytes; a later Resize upwards clears them again.
    size_ = size;
  }
  void RemoveAt(uint32_t i) {
    assert(i < size_);
    memmove(static_cast<void*>(begin() + i), begin() + i + 1, (--size_ - i) * sizeof(T));
  }

 private:
  void Grow(uint32_t size, Arena* arena) {
    if (size > UINT16_MAX) ListTooLong(arena);
    // Doubles, or takes the size asked for if that is more: from 1, a size of 2 gives 2, and then
    // a size of 3 gives 4.
    uint32_t capacity = 2u * capacity_ > size ? 2u * capacity_ : size;
    if (capacity > UINT16_MAX) capacity = UINT16_MAX;
    T* data = arena->MallocArray<T>(capacity);
    // The copy comes before the two assignments, because data_ overlays inline_ and begin() goes
    // by capacity_.
    memcpy(static_cast<void*>(data), begin(), size_ * sizeof(T));
    data_ = data;
    capacity_ = capacity;
  }

  uint16_t size_ = 0;
  uint16_t capacity_ = N;
  union {
    T inline_[N];
    T* data_ __attribute__((packed, aligned(4)));   // with a capacity above N
  };
};

}  // namespace sc
