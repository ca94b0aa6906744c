// Sets of virtual registers.
//
// A program has many, few are alive at once, and those that live long were mostly made together. So a set is made of
// words of 64 bits, and knows which ones have members: 500 values from a kernel's beginning take 8 words at each block
// that they pass, and to join two sets takes as many steps.
#pragma once

#include "sc/core/arena.h"

namespace sc {

struct __attribute__((packed, aligned(4))) RegisterWord {
  uint32_t index;  // of the register 64 * index, the first bit's
  uint64_t bits;

  template <class F>
  void ForEach(F visit) const {
    for (uint64_t left = bits; left; left &= left - 1) visit(64 * index + __builtin_ctzll(left));
  }
};

// A set that stays as it is.
struct RegisterList {
  RegisterWord* words;
  uint32_t count;

  const RegisterWord* begin() const { return words; }
  const RegisterWord* end() const { return words + count; }
  template <class F>
  void ForEach(F visit) const {
    for (const RegisterWord& word : *this) word.ForEach(visit);
  }
};

class RegisterSet {
 public:
  explicit RegisterSet(Arena* arena) : bits_(arena), isListed_(arena), listed_(arena) {}
  void SetUniverse(uint32_t registers) {
    bits_.Resize(registers / 64 + 1);
    isListed_.Resize(registers / 64 + 1);
  }

  bool Contains(uint32_t reg) const { return bits_[reg / 64] >> (reg % 64) & 1; }
  void Insert(uint32_t reg) { WordAt(reg / 64) |= uint64_t(1) << (reg % 64); }
  void Remove(uint32_t reg) { bits_[reg / 64] &= ~(uint64_t(1) << (reg % 64)); }
  uint32_t CountIn(uint32_t first, uint32_t end) const {
    uint32_t count = 0;
    for (; first < end; ++first) count += Contains(first);
    return count;
  }
  void RemoveRange(uint32_t first, uint32_t end) {
    for (uint32_t word = first / 64, start = 64 * word; start < end; ++word, start += 64) {
      uint64_t removed = ~uint64_t(0);
      if (first > start) removed &= ~uint64_t(0) << (first - start);
      if (end < start + 64) removed &= ~(~uint64_t(0) << (end - start));
      bits_[word] &= ~removed;
    }
  }

  void InsertAll(const RegisterList& others) {
    for (const RegisterWord& word : others) WordAt(word.index) |= word.bits;
  }
  // Without those that `except` has. How many are new.
  uint32_t InsertAll(const RegisterList& others, const RegisterSet& except) {
    uint32_t count = 0;
    for (const RegisterWord& word : others)
      if (const uint64_t more = word.bits & ~except.bits_[word.index] & ~bits_[word.index]) {
        WordAt(word.index) |= more;
        count += __builtin_popcountll(more);
      }
    return count;
  }
  // All of them, and visits those that are new.
  template <class F>
  void InsertNew(const RegisterList& others, F visit) {
    for (const RegisterWord& word : others)
      if (const uint64_t more = word.bits & ~bits_[word.index]) {
        WordAt(word.index) |= more;
        RegisterWord{word.index, more}.ForEach(visit);
      }
  }
  // Takes out all that the others haven't, and visits it; then puts in what this set lacks, if `come` says so.
  template <class Go, class Come>
  void Become(const RegisterList& others, Go go, Come come) {
    constexpr uint8_t kStays = 2;
    auto keep = [&](uint32_t word, uint64_t bits) {
      if (const uint64_t gone = bits_[word] & ~bits) RegisterWord{word, gone}.ForEach(go);
      bits_[word] &= bits;
    };
    for (const RegisterWord& word : others) {
      WordAt(word.index);
      keep(word.index, word.bits);
      isListed_[word.index] = kStays;
    }
    uint32_t left = 0;
    for (uint32_t word : listed_) {
      if (isListed_[word] == kStays) listed_[left++] = word;
      else keep(word, 0);
      isListed_[word] = isListed_[word] == kStays;
    }
    listed_.Truncate(left);
    for (const RegisterWord& word : others)
      if (const uint64_t more = word.bits & ~bits_[word.index])
        RegisterWord{word.index, more}.ForEach([&](uint32_t reg) {
          if (come(reg)) Insert(reg);
        });
  }
  void InsertAll(const RegisterSet& others) {
    for (uint32_t word : others.listed_)
      if (others.bits_[word]) WordAt(word) |= others.bits_[word];
  }
  void Clear() {
    for (uint32_t word : listed_) bits_[word] = 0, isListed_[word] = 0;
    listed_.Clear();
  }

  // Words that have lost their members leave the list, or walks along a long block would meet ever more of them.
  template <class F>
  void ForEach(F visit) {
    uint32_t left = 0;
    for (uint32_t word : listed_) {
      isListed_[word] = bits_[word] != 0;
      if (!bits_[word]) continue;
      listed_[left++] = word;
      RegisterWord{word, bits_[word]}.ForEach(visit);
    }
    listed_.Truncate(left);
  }

  // Makes the list equal to this set; whether it wasn't. It had no other members.
  bool StoreTo(RegisterList* list, Arena* arena) const {
    uint32_t count = 0;
    for (uint32_t word : listed_) count += bits_[word] != 0;
    bool same = count == list->count;
    for (const RegisterWord& word : *list) same &= bits_[word.index] == word.bits;
    if (same) return false;
    if (count != list->count) *list = {arena->MallocArray<RegisterWord>(count), count};
    RegisterWord* to = list->words;
    for (uint32_t word : listed_)
      if (bits_[word]) *to++ = {word, bits_[word]};
    return true;
  }

 private:
  uint64_t& WordAt(uint32_t word) {
    if (!isListed_[word]) isListed_[word] = 1, listed_.PushBack(word);
    return bits_[word];
  }

  Vector<uint64_t> bits_;
  Vector<uint8_t> isListed_;
  Vector<uint32_t> listed_;  // words that may have members
};

}  // namespace sc
