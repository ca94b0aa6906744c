// Sorts whose order of ties the generated code depends on. `compare` is positive when its first argument belongs
// behind the second.
#pragma once

#include <stdint.h>

#include <algorithm>

namespace sc {

inline int CompareU32(uint32_t a, uint32_t b) { return a < b ? -1 : a > b; }

// Ties end in the reverse of their old order. `compare` may say only whether its first argument belongs behind the
// second: a tie is what it answers with 0 both ways.
template <class Compare>
void SortBubbleReverseTies(uint32_t* array, uint32_t count, Compare compare) {
  std::stable_sort(array, array + count, [&](uint32_t a, uint32_t b) { return compare(b, a) > 0; });
  auto tie = [&](uint32_t a, uint32_t b) { return !compare(a, b) && !compare(b, a); };
  for (uint32_t start = 0, end; start < count; start = end) {
    for (end = start + 1; end < count && tie(array[end - 1], array[end]);) ++end;
    std::reverse(array + start, array + end);
  }
}

template <class Compare>
void SortShell(uint32_t* array, uint32_t count, Compare compare) {
  uint32_t gap = 1;
  while (gap < count) gap = 3 * gap + 1;
  while (gap /= 3)
    for (uint32_t i = gap; i < count; ++i) {
      const uint32_t moved = array[i];
      uint32_t to = i;
      for (; to >= gap && compare(array[to - gap], moved) > 0; to -= gap) array[to] = array[to - gap];
      array[to] = moved;
    }
}

} // namespace sc
