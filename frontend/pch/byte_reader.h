// Bytes that come from a file: each read is checked.
#pragma once
#include <cstdint>
#include <cstring>
#include <string>
#include <utility>

namespace fe {

struct damaged_precompiled_header {};
[[noreturn]] inline void throw_damaged() { throw damaged_precompiled_header{}; }

class byte_reader {
 public:
  byte_reader() = default;
  byte_reader(const char* start, uint64_t size) : at_(start), end_(start + size) {}

  const char* take(uint64_t count) {
    if (count > left()) throw_damaged();
    return std::exchange(at_, at_ + count);
  }
  byte_reader part(uint64_t size) { return {take(size), size}; }
  template <class T> T number() {
    T value;
    memcpy(&value, take(sizeof value), sizeof value);
    return value;
  }
  uint32_t count() {                     // of things that take a byte each at least
    const uint32_t value = number<uint32_t>();
    if (value > left()) throw_damaged();
    return value;
  }
  const char* at() const { return at_; }
  uint64_t left() const { return uint64_t(end_ - at_); }

 private:
  const char *at_ = nullptr, *end_ = nullptr;
};

template <class T> void append_number(std::string& bytes, T value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

} // namespace fe
