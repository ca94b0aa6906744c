#include "tools/printf_buffer.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <stdexcept>

namespace {

// The words that a work-item wrote.
struct Words {
  const char* next;
  const char* const end;

  // A value fills whole words.
  const char* take(size_t bytes) {
    const char* const value = next;
    next += (bytes + 3) / 4 * 4;
    if (next > end) throw std::runtime_error("the printf buffer ends within a value");
    return value;
  }
};

// Metadata has the format as source text.
std::string withoutEscapes(const std::string& text) {
  static const char kLetters[] = "nrabfv\\", kCharacters[] = "\n\r\a\b\f\v\\";
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    const char* const letter = text[i] == '\\' && i + 1 < text.size() ? strchr(kLetters, text[i + 1]) : nullptr;
    result += letter ? kCharacters[letter - kLetters] : text[i];
    i += letter != nullptr;
  }
  return result;
}

template <class T>
std::string print(const std::string& conversion, T value) {
  std::string text(snprintf(nullptr, 0, conversion.c_str(), value), '\0');
  snprintf(text.data(), text.size() + 1, conversion.c_str(), value);
  return text;
}

// One element, by "%5.2" and 'f'.
std::string element(const std::string& start, char letter, const char* value, size_t bytes) {
  if (strchr("aAeEfFgG", letter)) {
    float single;
    double number;
    memcpy(bytes == 4 ? static_cast<void*>(&single) : &number, value, bytes);
    return print(start + letter, bytes == 4 ? single : number);
  }
  int64_t number = 0;
  if (bytes > sizeof number) throw std::runtime_error("no format prints a value of so many bytes");
  memcpy(&number, value, bytes);
  if (letter == 'c') return print(start + letter, int(number));
  const int unused = 64 - 8 * int(bytes);
  if (letter == 'd' || letter == 'i') number = int64_t(uint64_t(number) << unused) >> unused;
  return print(start + "ll" + (letter == 'p' ? 'x' : letter), static_cast<long long>(number));
}

std::string printed(const PrintfRecord& record, Words& words) {
  const std::string format = withoutEscapes({record.format, record.formatLength});
  std::string text;
  std::vector<uint32_t> argSizes(record.argSizeCount);
  if (!argSizes.empty()) memcpy(argSizes.data(), record.argSizes, 4 * argSizes.size());
  const size_t arguments = std::max<size_t>(argSizes.size(), 1) - 1;   // the last size is the format's
  size_t argument = 0;
  for (size_t i = 0; i < format.size(); ++i) {
    if (format[i] != '%' || format[i + 1] == '%') {
      text += format[i];
      i += format[i] == '%';
      continue;
    }
    size_t end = format.find_first_not_of("%+- #0123456789.", i);
    const std::string start = format.substr(i, end - i);
    size_t count = 1;
    if (format[end] == 'v') {
      count = strtoul(&format[end + 1], nullptr, 10);
      end = format.find_first_not_of("0123456789", end + 1);
    }
    const size_t lengths = end;
    end = format.find_first_not_of("hl", end);
    if (end == format.npos || !count || argument >= arguments) throw std::runtime_error("wrong format " + format);
    i = end;
    const uint32_t bytes = argSizes[argument++];
    if (format[end] == 's') {
      const size_t length = strnlen(words.next, words.end - words.next);
      text += print(start + 's', words.take(length + 1));
      continue;
    }
    const size_t elementBytes = bytes / (count == 3 ? 4 : count);
    // "%hhd" of an int prints its lowest byte.
    const size_t hs = std::count(&format[lengths], &format[end], 'h');
    const char* const value = words.take(bytes);
    for (size_t k = 0; k < count; ++k)
      text += (k ? "," : "") + element(start, format[end], value + k * elementBytes,
                                       hs && !strchr("aAeEfFgG", format[end]) && format[end - 1] != 'l'
                                           ? std::min(elementBytes, 2 / hs)
                                           : elementBytes);
  }
  while (argument < arguments) words.take(argSizes[argument++]);   // that the format doesn't print
  return text;
}

}  // namespace

std::string textOfPrintfBuffer(const std::string& buffer, size_t partBytes, const std::vector<PrintfRecord>& formats) {
  std::string text;
  for (size_t part = 0; part < buffer.size(); part += partBytes) {
    uint32_t used, id;
    memcpy(&used, &buffer[part], 4);
    const char* const first = &buffer[part + 4];
    for (Words words{first, first + 4 * std::min<size_t>(used, partBytes / 4 - 1)}; words.next < words.end;) {
      memcpy(&id, words.take(4), 4);
      const auto isIt = [id](const PrintfRecord& format) { return format.printfId == id; };
      const auto format = std::find_if(formats.begin(), formats.end(), isIt);
      if (format == formats.end()) throw std::runtime_error("there is no printf format " + std::to_string(id));
      text += printed(*format, words);
    }
  }
  return text;
}
