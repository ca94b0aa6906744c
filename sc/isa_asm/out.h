// The text that a listing grows in. Listings consist of very short pieces: they gather in a small buffer first, and
// streaming them costs a fraction of printf.
#pragma once

#include <stdint.h>
#include <string.h>

#include <string>

namespace sc {

// Hexadecimal with leading zeros, in small or capital letters.
struct hex {
  uint64_t value;
  uint32_t digits;
};
struct HEX {
  uint64_t value;
  uint32_t digits;
};

class tk4_out {
 public:
  void Reserve(size_t size) { text_.reserve(size); }

  tk4_out& operator<<(const char* more) { return Add(more, strlen(more)); }
  tk4_out& operator<<(char c) { return Add(&c, 1); }
  tk4_out& operator<<(int32_t value) { return value < 0 ? *this << '-' << -uint32_t(value) : *this << uint32_t(value); }
  tk4_out& operator<<(uint32_t value) {
    char digits[10], *at = digits + 10;
    do *--at = '0' + value % 10; while (value /= 10);
    return Add(at, digits + 10 - at);
  }
  tk4_out& operator<<(const hex& number) { return Add(number.value, number.digits, "0123456789abcdef"); }
  tk4_out& operator<<(const HEX& number) { return Add(number.value, number.digits, "0123456789ABCDEF"); }

  // Spaces up to the column, and one at least.
  tk4_out& Pad(uint32_t column) {
    constexpr char kSpaces[] = "                                                                ";
    const size_t at = text_.size() + used_ - line_;
    return Add(kSpaces, at < column ? column - at : 1);
  }
  void EndLine() { *this << '\n', line_ = text_.size() + used_; }

  std::string Take() { return Flush(), std::move(text_); }

 private:
  std::string text_;
  char buffer_[512];             // what comes behind it
  uint32_t used_ = 0;
  size_t line_ = 0;              // where the current line begins

  void Flush() { text_.append(buffer_, used_), used_ = 0; }

  tk4_out& Add(const char* more, size_t size) {
    if (size > sizeof buffer_ - used_) Flush();
    if (size > sizeof buffer_) {
      text_.append(more, size);
    } else {
      memcpy(buffer_ + used_, more, size);
      used_ += size;
    }
    return *this;
  }
  tk4_out& Add(uint64_t value, uint32_t digits, const char* letters) {
    char out[16], *at = out + 16;
    do *--at = letters[value & 15]; while ((value >>= 4) || out + 16 - at < int(digits));
    return Add(at, out + 16 - at);
  }
};

}  // namespace sc
