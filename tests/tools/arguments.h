// Kernel arguments as words of a command line, and buffers as lines of output:
//
//     i32:5    f32:1.5         a number
//     f32x4:1,2,3,4            a vector
//     i32[]:1,2,3              a buffer
//     i32[100]:0               a buffer of 100 elements; the last value fills what is left
//     late:i32[]:1,2,3         a buffer that the host fills while a GPU's kernel runs, one word after the other. On hosts
//                              it is full from the start
//     local:256                local memory, in bytes
//     pipe:12,100              a pipe for 100 packets of 12 bytes; only hosts have them
//     f32image2d[4,3]:0,1      an image of 4 x 3 texels, each with four channels; 1d, 1da, 1db, 2d, 2da, 3d
//     f32imagecube[2,2,6]:0    a cube of six faces; cubea: several
//     bgra-unorm8image2d[4,3]:0,1      one with channels of another order and type, and its numbers as they are stored
//
// Types are i and u for whole numbers of 8 to 64 bits, f for 16 to 64.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <charconv>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <string>

struct Argument {
  enum { Number, Buffer, Local, Image, Pipe } kind;
  char type = 'u';     // i, u or f
  unsigned width = 1;  // bytes of a value
  unsigned lanes = 1;  // of a vector; three take the room of four
  size_t size = 0;     // bytes altogether
  std::shared_ptr<char> data;
  size_t extent[3] = {1, 1, 1};  // of an image: texels, and the last one layers of an array
  unsigned axes = 0;             // 0: a buffer
  uint32_t order = 0, channelType = 0;   // OpenCL's numbers
  unsigned texelNumbers = 4;
  bool isArray = false, isCube = false;
  bool isLate = false;

  explicit Argument(std::string word) {
    if (isLate = word.compare(0, 5, "late:") == 0; isLate) word.erase(0, 5);
    const size_t colon = word.find(':');
    if (colon == word.npos) throw wrong(word, "has no value");
    const std::string values = word.substr(colon + 1);
    if (word.compare(0, colon, "local") == 0) {
      kind = Local;
      allocate(number(word, values, false));
      return;
    }
    if (word.compare(0, colon, "pipe") == 0) {
      kind = Pipe;
      const size_t comma = std::min(values.find(','), values.size());
      const uint32_t packets = number(word, values.substr(std::min(comma + 1, values.size())), false);
      constexpr size_t kRecord = 128;  // VtcHostPipe
      allocate(kRecord + (packets * number(word, values.substr(0, comma), false) + 3) / 4 * 4 + 4 * packets);
      memcpy(data.get(), &packets, sizeof packets);
      return;
    }
    const size_t bracket = word.find('[');
    std::string name = word.substr(0, std::min(bracket, colon));
    const size_t image = name.find("image");
    const std::string imageKind = name.substr(std::min(image, name.size()));
    name.resize(std::min(image, name.size()));
    if (!imageKind.empty()) name = storedTypeOf(word, name);
    if (const size_t x = name.find('x'); x != name.npos && bracket > colon) {
      lanes = number(word, name.substr(x + 1), false);
      name.resize(x);
    }
    for (unsigned bits = 8; bits <= 64; bits *= 2)
      for (char letter : {'i', 'u', 'f'})
        if (name == letter + std::to_string(bits) && (letter != 'f' || bits > 8)) type = letter, width = bits / 8;
    if (name[0] != type) throw wrong(word, "has an unknown type");

    kind = bracket > colon ? Number : imageKind.empty() ? Buffer : Image;
    size_t count = values.empty() ? 0 : 1 + std::count(values.begin(), values.end(), ',');
    if (kind == Image)
      count = texelsOf(word, imageKind.substr(5), word.substr(bracket + 1, colon - bracket - 2)) * texelNumbers;
    else if (kind == Buffer && word[bracket + 1] != ']')
      count = number(word, word.substr(bracket + 1, word.find(']') - bracket - 1), false);
    if (kind == Number && count != lanes) throw wrong(word, "needs as many values as it has lanes");
    allocate((lanes == 3 ? 4 : count) * width);

    size_t at = 0;
    for (size_t i = 0; i < count; ++i) {
      if (at > values.size() || values.empty()) {
        if (i) memcpy(data.get() + i * width, data.get() + (i - 1) * width, width);
        continue;
      }
      const size_t end = std::min(values.find(',', at), values.size());
      store(i, word, values.substr(at, end - at));
      at = end + 1;
    }
  }

  // "i32[]:1,2,3"
  std::string text() const {
    std::string result = type + std::to_string(8 * width) + "[]:";
    for (size_t i = 0; i < size / width; ++i) {
      char digits[32];
      result.append(digits, format(i, digits, std::end(digits))).push_back(',');
    }
    if (size) result.pop_back();
    return result;
  }

  // A number as an integer register holds it: extended to its width.
  int64_t bits() const {
    return visit(0, [](auto value) -> int64_t { return integerOf(value); });
  }

 private:
  static std::runtime_error wrong(const std::string& word, const char* what) {
    return std::runtime_error("argument " + word + " " + what);
  }

  // "bgra-unorm8" or "f32": notes how an image stores its texels, and gives the type of its numbers.
  std::string storedTypeOf(const std::string& word, const std::string& format) {
    static const char* const kOrders[] = {"r",    "a", "rg", "ra", "rgb", "rgba", "bgra",
                                          "argb", "i", "l",  "rx", "rgx", "rgbx"};
    static const char* const kTypes[][2] = {{"snorm8", "i8"}, {"snorm16", "i16"}, {"unorm8", "u8"}, {"unorm16", "u16"},
                                            {"565", "u16"},   {"555", "u16"},     {"101010", "u32"}, {"i8", "i8"},
                                            {"i16", "i16"},   {"i32", "i32"},     {"u8", "u8"},      {"u16", "u16"},
                                            {"u32", "u32"},   {"f16", "f16"},     {"f32", "f32"}};
    const size_t dash = format.find('-');
    const std::string orderName = dash == format.npos ? "rgba" : format.substr(0, dash),
                      typeName = dash == format.npos ? format : format.substr(dash + 1);
    const auto* const orderRow = std::find(kOrders, std::end(kOrders), orderName);
    const auto* const typeRow =
        std::find_if(kTypes, std::end(kTypes), [&](const auto& row) { return row[0] == typeName; });
    if (orderRow == std::end(kOrders) || typeRow == std::end(kTypes)) throw wrong(word, "has an unknown format");
    order = 0x10B0 + (orderRow - kOrders);
    channelType = 0x10D0 + (typeRow - kTypes);
    const bool isPacked = isdigit(typeName[0]);
    texelNumbers = isPacked ? 1 : orderName.find('x') == orderName.npos ? orderName.size() : orderName.size() - 1;
    return (*typeRow)[1];
  }

  size_t texelsOf(const std::string& word, const std::string& imageKind, std::string sizes) {
    static const char* const kKinds[] = {"1db", "1d", "2d", "3d", "1da", "2da", "cube", "cubea"};
    const size_t which = std::find(kKinds, std::end(kKinds), imageKind) - kKinds;
    if (which == std::size(kKinds)) throw wrong(word, "has an unknown type");
    isCube = which > 5;
    isArray = which > 3 && which != 6;
    axes = isCube ? 2 : isArray ? which - 3 : which;
    for (size_t i = 0; i < std::max<size_t>(axes + (isArray || isCube), 1); ++i) {
      const size_t comma = std::min(sizes.find(','), sizes.size());
      extent[isArray && i == axes ? 2 : i] = number(word, sizes.substr(0, comma), false);
      sizes.erase(0, comma + 1);
    }
    return extent[0] * extent[1] * extent[2];
  }

  // The data ends where a page begins that nobody may touch, so it is aligned as elements are that fill it.
  void allocate(size_t bytes) {
    size = bytes;
    const size_t page = sysconf(_SC_PAGESIZE), room = (bytes + page - 1) / page * page, all = room + 2 * page;
    void* const block = mmap(nullptr, all, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (block == MAP_FAILED) throw std::bad_alloc();
    char* const end = static_cast<char*>(block) + page + room;
    data.reset(end - bytes, [=](char*) { munmap(block, all); });
    if (room && mprotect(end - room, room, PROT_READ | PROT_WRITE)) throw std::bad_alloc();
  }

  static uint64_t number(const std::string& word, const std::string& text, bool isSigned) {
    char* end;
    errno = 0;
    const uint64_t value = isSigned ? strtoll(text.c_str(), &end, 0) : strtoull(text.c_str(), &end, 0);
    if (text.empty() || *end || errno) throw wrong(word, ("has the wrong value '" + text + "'").c_str());
    return value;
  }

  void store(size_t i, const std::string& word, const std::string& text) {
    char* place = data.get() + i * width;
    if (type != 'f') {
      const uint64_t value = number(word, text, text[0] == '-');
      memcpy(place, &value, width);
      const int64_t stored = visit(i, [](auto v) -> int64_t { return integerOf(v); });
      const uint64_t mask = width == 8 ? ~0ull : (1ull << 8 * width) - 1;
      if (uint64_t(stored) != value && (stored & mask) != value) throw wrong(word, "has a value that doesn't fit");
      return;
    }
    char* end;
    const double value = strtod(text.c_str(), &end);
    if (text.empty() || *end) throw wrong(word, ("has the wrong value '" + text + "'").c_str());
    visit(i, [&](auto typed) {
      typed = decltype(typed)(value);
      memcpy(place, &typed, sizeof typed);
      return 0;
    });
  }

  template <class T>
  static int64_t integerOf(T value) {
    int64_t result = 0;
    if constexpr (std::is_integral_v<T>) result = value;
    else memcpy(&result, &value, sizeof value);
    return result;
  }

  size_t format(size_t i, char* to, char* end) const {
    return visit(i, [&](auto value) -> size_t {
      if constexpr (sizeof value == 1) return std::to_chars(to, end, int(value)).ptr - to;
      else if constexpr (std::is_same_v<decltype(value), _Float16>)
        return std::to_chars(to, end, float(value)).ptr - to;
      else return std::to_chars(to, end, value).ptr - to;
    });
  }

  // Calls use(value) with element i in its own type.
  template <class Use>
  int64_t visit(size_t i, Use use) const {
    char element[8];  // On 32 bits GCC reads four bytes to pass on a half, also from the last two of a buffer.
    memcpy(element, data.get() + i * width, width);
    const auto as = [&](auto value) -> int64_t {
      memcpy(&value, element, sizeof value);
      return use(value);
    };
    switch (type << 8 | width) {
      case 'i' << 8 | 1: return as(int8_t());
      case 'i' << 8 | 2: return as(int16_t());
      case 'i' << 8 | 4: return as(int32_t());
      case 'i' << 8 | 8: return as(int64_t());
      case 'u' << 8 | 2: return as(uint16_t());
      case 'u' << 8 | 4: return as(uint32_t());
      case 'u' << 8 | 8: return as(uint64_t());
      case 'f' << 8 | 2: return as(_Float16());
      case 'f' << 8 | 4: return as(float());
      case 'f' << 8 | 8: return as(double());
      default: return as(uint8_t());
    }
  }
};
