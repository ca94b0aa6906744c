// What a translation unit has so far, as bytes, and back. record.h tells how records are kept, state.def what else.
#pragma once
#include <string>
#include <utility>
#include "frontend/pch/record.h"

namespace fe {

// Bytes that come from a file: each read is checked.
struct damaged_precompiled_header {};
class byte_reader {
 public:
  byte_reader(const char* start, const char* end) : at_(start), end_(end) {}

  const char* take(uint64_t count) {
    if (count > uint64_t(end_ - at_)) throw damaged_precompiled_header{};
    return std::exchange(at_, at_ + count);
  }
  template <class T> T number() {
    T value;
    memcpy(&value, take(sizeof value), sizeof value);
    return value;
  }
  uint32_t count() {                     // of things that take a byte each at least
    const uint32_t value = number<uint32_t>();
    if (value > uint64_t(end_ - at_)) throw damaged_precompiled_header{};
    return value;
  }
  void align() { take(-reinterpret_cast<uintptr_t>(at_) % 8); }
  const char* at() const { return at_; }
  bool at_end() const { return at_ == end_; }

 private:
  const char *at_, *end_;
};

template <class T> void append_number(std::string& bytes, T value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// The records that a unit has before its source is read.
record_set records_of_new_unit();

// Appends it to `bytes`, which begin at a multiple of 8. False: something can't be kept; `reason` tells what.
bool save_unit(const record_set& of_new_unit, std::string& bytes, std::string& reason);

// False: the unit didn't begin with the same records, and nothing was changed. The bytes belong to the unit afterwards:
// most records stay in them.
bool load_unit(byte_reader bytes, const record_set& of_new_unit);

} // namespace fe
