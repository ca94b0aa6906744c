// What stands behind the dot of a vector: v.x, v.s3, v.wzyx, v.hi.
#pragma once
#include <cstdint>
#include <string>

namespace fe {

struct vector_selector {
  std::string text;                    // as the IL keeps it: upper-case letters lowered
  uint32_t count = 0;                  // of components: 1, 2, 3, 4, 8 or 16
  uint8_t indices[32] = {};
  bool repeats = false;                // some component stands twice: it can't be assigned
  size_t bad_at = 0;                   // when it is no selector of this vector: the offending character, or 0
};

// False: not for a vector of so many elements.
bool decode_vector_selector(uint32_t element_count, const std::string& text, vector_selector& result);
inline bool vector_selector_repeats(const char* text) {
  vector_selector selector;
  return decode_vector_selector(*text == 's' ? 32 : 4, text, selector) && selector.repeats;
}

} // namespace fe
