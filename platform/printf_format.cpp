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
    std::string one = "%" + std::string(flags);
    if (std::string_view("diouxX").find(rest[0]) != rest.npos) one += length == "l" ? "ll" : length == "hl" ? "" : length;
    one += rest[0];
    for (unsigned i = 0; i < width; ++i) out += (i ? "," : "") + one;
    format = rest.substr(1);
  }
  return out;
}
