#include "platform/printf_format.h"

#include <algorithm>

namespace {

// Takes the characters at the beginning that are among those.
std::string_view take(std::string_view& text, std::string_view among) {
  const std::string_view taken = text.substr(0, text.find_first_not_of(among));
  text.remove_prefix(taken.size());
  return taken;
}

}  // namespace

std::string host::printfFormat(std::string_view format) {
  std::string out;
  while (!format.empty()) {
    const size_t percent = format.find('%');
    out += format.substr(0, percent);
    if (percent == format.npos) break;
    format.remove_prefix(percent + 1);

    std::string_view rest = format;
    const std::string_view flags = take(rest, "-+ #0123456789.*");
    unsigned width = 1;
    if (!rest.empty() && rest[0] == 'v') {
      rest.remove_prefix(1);
      const std::string_view digits = take(rest, "0123456789");
      width = 0;
      for (const unsigned known : {2, 3, 4, 8, 16})
        if (digits == std::to_string(known)) width = known;
    }
    const std::string_view length = take(rest, "hljztL");
    const bool isConversion = !rest.empty() && std::string_view("diouxXfFeEgGaAcsp").find(rest[0]) != rest.npos;
    if (!isConversion || !width) {  // "%%", or nothing that printf knows
      out += '%';
      if (!format.empty() && format[0] == '%') {
        out += '%';
        format.remove_prefix(1);
      }
      continue;
    }
    std::string conversion(1, rest[0]);
    if (std::string_view("diouxX").find(rest[0]) != rest.npos)
      conversion.insert(0, length == "l" ? "ll" : length == "hl" ? "" : length);
    out += "%" + std::string(flags) + conversion;
    std::string later;                 // "%*v2d" gets its width once: the first part takes it
    for (const char c : flags) {
      if (c != '*') later += c;
      else if (!later.empty() && later.back() == '.') later.pop_back();
    }
    for (unsigned i = 1; i < width; ++i) out += ",%" + later + conversion;
    format = rest.substr(1);
  }
  return out;
}
