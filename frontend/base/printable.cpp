#include "frontend/base/printable.h"

#include <cstdio>

namespace fe {

std::string printable_string(const char* text, int modes) {
  std::string result;
  for (; *text; ++text) {
    uint8_t c = uint8_t(*text);
    char octal[8];
    if ((modes & escape_unprintable) && c == '\n') {
      result += "\\n";
    } else if ((modes & escape_unprintable) && (c < ' ' || c >= 127)) {
      snprintf(octal, sizeof octal, "\\%03o", c);
      result += octal;
    } else {
      if ((modes & escape_quotes) && (c == '"' || c == '\\')) result += '\\';
      result += char(c);
    }
  }
  return result;
}

int utf8_encode_code_point(uint32_t c, char bytes[4]) {
  if (c >= 0x110000) return 0;
  int count = c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
  for (int i = count - 1; i > 0; --i, c >>= 6) bytes[i] = char(0x80 | (c & 0x3f));
  static constexpr uint8_t kLeadBits[5] = {0, 0, 0xc0, 0xe0, 0xf0};
  bytes[0] = char(kLeadBits[count] | c);
  return count;
}

int utf16_encode_code_point(uint32_t c, uint16_t units[2]) {
  if (c >= 0x110000) return 0;
  if (c < 0x10000) {
    units[0] = uint16_t(c);
    return 1;
  }
  c -= 0x10000;
  units[0] = uint16_t(0xd800 + (c >> 10));
  units[1] = uint16_t(0xdc00 + (c & 0x3ff));
  return 2;
}

uint32_t bytes_to_target_int(const char* bytes, int count) {
  uint32_t value = 0;
  while (count--) value = value << 8 | uint8_t(bytes[count]);
  return value;
}

} // namespace fe
