// Text for people and for the target: escaping what can't be printed, and encoding characters.
#pragma once
#include <string>
#include "frontend/fe.h"

namespace fe {

enum escape_mode : uint8_t {
  escape_unprintable = 1,
  escape_quotes = 2
};  // newline: \n, others \ooo; \" and two backslashes
std::string printable_string(const char* text, int modes = escape_unprintable);

int utf8_encode_code_point(uint32_t code_point, char bytes[4]);                // number of bytes, 0: no character
int utf16_encode_code_point(uint32_t code_point, uint16_t units[2]);           // number of units, 0: no character
uint32_t bytes_to_target_int(const char* bytes, int count);  // first byte lowest, as in the target's memory

} // namespace fe
