// Records as a precompiled header has them, in groups that are read alone:
//
//     all that the file scope leads to     at once
//     each function body                   when somebody asks for it: most of a header's are never called
//
// A body leads to records of its own and of the file scope; only its memory region leads into it. In a group, records
// of one kind lie in a row, so a pointer is their number in it, those of the file scope first:
//
//     file scope: symbols 1 to 40, types 1 to 25        its symbol 3: {header: 3, kind: sk_type, type: 7}
//     a body:     symbols 41 to 43, types 26            its symbol 42: {header: 9, kind: sk_variable, variable: 1}
//
// The file's check sum was right when we get here. What is wrong all the same shows when a group is read, and ends the
// run.
//
// A group in the file:
//     its size; kinds of records, and how many; a kind of 0
//     the records as in memory, with numbers for pointers. Two thirds of the words are zero, and left out: see pack()
#pragma once
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>
#include "frontend/il/region.h"
#include "frontend/pch/byte_reader.h"
#include "frontend/pch/record.h"

namespace fe {

class record_writer {
 public:
  std::string texts;
  bool names_unknown_record = false;

  // `ends`: behind the last entry of each group.
  record_writer(const record_set& records, const std::vector<uint32_t>& ends);
  bool is_in_body(const void* record) const { return records_.number_of(record) > ends_[0]; }
  uintptr_t number_of(const void* pointer, uint8_t kind, uint64_t count);
  uintptr_t place_of_text(const char* text);             // from 1 on; 0: null
  uintptr_t place_of_bytes(const char* text, uint64_t count);

  // False: one can't be kept; `reason` tells why.
  bool append_groups(const record_set& of_new_unit, std::string& bytes, std::string& reason);

 private:
  bool append_group(std::string& bytes, std::string& reason);
  bool append_record(const record_set::entry& e, std::string& bytes, std::string& reason);
  bool has_unlisted_pointer(const char* bytes, uint64_t size) const;

  const record_set& records_;
  const std::vector<uint32_t>& ends_;
  uint32_t first_ = 0, end_ = 0;                         // of the group that is being written
  std::vector<uint32_t> numbers_;                        // of the entries, among their kind
  std::unordered_map<const char*, uint64_t> known_texts_;      // texts that end with a zero byte: their places
  std::unordered_map<std::string_view, uint64_t> known_bytes_; // and others: a token's text comes again and again
};

class record_reader : public body_reader {
 public:
  // False: the unit didn't begin with the same records, and nothing was changed.
  bool begin(byte_reader& in, const record_set& of_new_unit);
  void set_texts(byte_reader texts);
  void read_file_scope();
  il_scope* read(uint32_t body) override;                // from 1 on
  void check_regions() const;            // all functions name one that there is

  const std::vector<void*>& known(uint8_t kind) const { return known_[kind]; }   // of an object's kind: all
  void* find(uintptr_t number, uint8_t kind, uint64_t count) const {
    const row& of = file_scope_[kind];
    const uint64_t before = uint64_t(number) - 1;
    if (before >= of.known && before < of.count && count <= of.count - before) return of.record(before, kind);
    return find_elsewhere(before, kind, count);
  }
  const char* text_at(uintptr_t place, uint64_t count) const { // all texts end with a zero byte
    if (!place) return nullptr;
    if (place > texts_.left() || count > texts_.left() - place) throw_damaged();
    return texts_.at() + place - 1;
  }

 private:
  struct row {                           // of the records of a kind
    char* start = nullptr;
    uint32_t count = 0;
    uint32_t known = 0;                  // the first ones lie elsewhere
    char* record(uint64_t before, uint8_t kind) const { return start + before * layout_of(kind).stride; }
  };
  struct group {
    row rows[rk_last];
    byte_reader packed;
    char* unpacked = nullptr;
    uint64_t size = 0;                   // there

    void begin(byte_reader in);          // gives them their places
    row& operator[](uint8_t kind) { return rows[kind]; }
    const row& operator[](uint8_t kind) const { return rows[kind]; }
  };
  void load(const group& records);
  void* find_elsewhere(uint64_t before, uint8_t kind, uint64_t count) const;

  group file_scope_, body_;              // the body that is being read
  std::vector<void*> known_[rk_last];    // records that a new unit has
  std::vector<byte_reader> bodies_;      // as the file has them
  byte_reader texts_;
  uint32_t last_body_region_ = 0;
};

} // namespace fe
