#include "frontend/opencl/vector_selector.h"

#include <cstring>
#include <string_view>

namespace fe {
namespace {

// Halves: where they begin and how far apart their components are.
struct half_row { const char *name, *short_name; bool begins_behind_half; uint8_t first, step; };
constexpr half_row kHalves[] = {
    {"lo", "", false, 0, 1}, {"hi", "", true, 0, 1}, {"even", "e", false, 0, 2}, {"odd", "o", false, 1, 2}};

constexpr std::string_view kLetters = "xyzw", kDigits = "0123456789abcdefghijklmnopqrstuv";

bool is_allowed(uint32_t count) { return count == 3 || (count && !(count & (count - 1)) && count <= 32); }

} // namespace

bool decode_vector_selector(uint32_t element_count, const std::string& text, vector_selector& result) {
  result = {};
  for (char c : text) result.text += c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c;
  for (const half_row& half : kHalves) {
    if (result.text != half.name && result.text != half.short_name) continue;
    result.count = (element_count + 1) / 2;
    for (uint32_t i = 0; i < result.count; ++i)
      result.indices[i] = uint8_t((half.begins_behind_half ? result.count : half.first) + i * half.step);
    return true;
  }
  bool is_numeric = result.text[0] == 's';
  std::string_view names = is_numeric ? kDigits : kLetters;
  names = element_count <= names.size() ? names.substr(0, element_count) : "";
  uint32_t seen = 0;
  for (size_t i = is_numeric; i < result.text.size(); ++i) {
    size_t index = names.find(result.text[i]);
    if (index == names.npos) {
      result.bad_at = i;
      return false;
    }
    result.repeats |= seen >> index & 1;
    seen |= 1u << index;
    if (result.count < 32) result.indices[result.count] = uint8_t(index);
    ++result.count;
  }
  return is_allowed(result.count);
}

} // namespace fe
