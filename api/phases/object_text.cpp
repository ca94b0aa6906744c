#include "api/phases/object_text.h"

#include <algorithm>

namespace {
constexpr char kEscape = char(0xAA), kZero = 0x55;
}

std::string encodeObjectImage(std::string_view image) {
  const auto isEscaped = [](char c) { return c == 0 || c == kEscape; };
  std::string text;
  text.reserve(image.size() + std::count_if(image.begin(), image.end(), isEscaped));
  for (const char c : image) {
    if (isEscaped(c)) text += kEscape;
    text += c ? c : kZero;
  }
  return text;
}

std::string decodeObjectImage(std::string_view text) {
  std::string image;
  image.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != kEscape) {
      image += text[i];
    } else if (++i < text.size()) {
      if (text[i] == kZero) image += '\0';
      if (text[i] == kEscape) image += kEscape;
    }
  }
  return image;
}
