// Numbers in options and environment variables have 32 bits, whatever `long` has: what doesn't fit saturates
// and sets errno to ERANGE. For the rest, these are strtol and strtoul.
#pragma once

#include <cerrno>
#include <cstdint>
#include <cstdlib>

inline int32_t readInt32(const char* text, char** end, int base) {
  const long long value = strtoll(text, end, base);
  if (value == int32_t(value)) return int32_t(value);
  errno = ERANGE;
  return value < 0 ? INT32_MIN : INT32_MAX;
}

inline uint32_t readUint32(const char* text, char** end, int base) {
  const long long value = strtoll(text, end, base);
  if (value <= UINT32_MAX && value >= -(long long)UINT32_MAX) return uint32_t(value);  // "-1" is the largest
  errno = ERANGE;
  return UINT32_MAX;
}
