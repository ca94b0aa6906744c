#include "sc/il/client_print.h"
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>

namespace sc {

uint32_t ClientPrintf(void* printHandle, const SCPrintCallback* printRecord, const char* tag, const char* format, ...) {
  if (!printRecord) return 0;
  va_list arguments;
  va_start(arguments, format);
  const uint32_t result = (*printRecord)(printHandle, tag, format, arguments);
  va_end(arguments);
  return result;
}

char* FloatToText(float value, int digits, char* out) {
  char text[64];
  snprintf(text, sizeof text, "%.*e", digits - 1, double(value));      // "-d.ddde+xx"
  if (!std::isfinite(value)) {
    snprintf(out, sizeof text, "%s", text);
    return out;
  }
  const char* at = text;
  std::string result;
  if (*at == '-') result += *at++;
  std::string figures(1, *at);
  for (at += digits > 1 ? 2 : 1; *at != 'e'; ++at) figures += *at;
  const int exponent = atoi(at + 1), point = exponent + 1;             // the value is 0.FIGURES x 10^point

  if (point < 1 - digits || point > digits) {
    result += figures.substr(0, 1) + "." + figures.substr(1) + "e" + std::to_string(exponent);
  } else {
    if (point < 1) result += "0." + std::string(size_t(-point), '0') + figures;
    else if (point == digits) result += figures;
    else result += figures.substr(0, size_t(point)) + "." + figures.substr(size_t(point));
    if (result.find('.') != std::string::npos)
      while (result.back() == '0' && result[result.size() - 2] != '.') result.pop_back();
  }
  snprintf(out, 128, "%s", result.c_str());
  return out;
}

}  // namespace sc
