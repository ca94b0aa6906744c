// Fixed words are found through a table that the compiler fills: open addressing, at most half full.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace sc::il {

constexpr uint32_t hashStart = 2166136261u;
constexpr uint32_t hashStep(uint32_t hash, char c) { return (hash ^ uint8_t(c)) * 16777619u; }
constexpr uint32_t hashFold(uint32_t hash) { return hash ^ (hash >> 15); }
constexpr uint32_t hashOf(std::string_view text) {
  uint32_t hash = hashStart;
  for (char c : text) hash = hashStep(hash, c);
  return hashFold(hash);
}

// Maps names to rows of a constant table. N: a power of two, at least twice the number of rows.
template <size_t N>
struct NameIndex {
  uint16_t slots[N] = {};          // row + 1, 0 = free

  template <class Row, size_t Rows>
  constexpr explicit NameIndex(const Row (&table)[Rows]) {
    static_assert(Rows * 2 <= N && (N & (N - 1)) == 0);
    for (size_t row = 0; row < Rows; ++row) {
      uint32_t at = hashOf(table[row].name) % N;
      while (slots[at]) at = (at + 1) % N;
      slots[at] = uint16_t(row + 1);
    }
  }

  // The row of a name whose hash is known, or -1.
  template <class Row>
  int find(const Row* table, std::string_view name, uint32_t hash) const {
    for (uint32_t at = hash % N; slots[at]; at = (at + 1) % N)
      if (table[slots[at] - 1].name == name) return slots[at] - 1;
    return -1;
  }
};

}  // namespace sc::il
