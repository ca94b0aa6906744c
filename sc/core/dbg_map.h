// Where results come from: for each instruction id, the IL registers and source lines that its result carries.
//
// A step that replaces, copies or splits an instruction hands the entries on to the new ids, so that they last
// from the IL to the code:
//
//     map.CopyEntries(old->id, fresh->id, true);     // fresh takes old's place
//     map.SplitEntries(wide->id, low->id, high->id); // two halves of one value
//
// The old IR and the machine-level code each have a map. It is switched on when the client asks for debug
// information; otherwise every request does nothing and answers false.
#pragma once

#include <map>

#include "sc/core/arena.h"

namespace sc {

struct DbgMapInput {
  int32_t kind;       // 0, 1: a value of one part; 2, 3: of two, of four parts; 4: a channel of an IL register
  int32_t reg;        // number of the IL register or of the value
  int32_t part;       // which 32 bits of the value
  int32_t channel;    // 0 to 3
  int32_t location;   // four times the place in the IL, in words
};

struct DbgCodeLocation {
  uint32_t regFile;   // operand kind of the result
  uint32_t reg;       // hardware register
  uint32_t block;     // id
  uint32_t offset;    // bytes from the start of the code
  int32_t end = -1;
};

class DbgMap {
 public:
  DbgMap(Arena* arena, bool enabled) : enabled_(enabled), entries_(arena), code_(arena) {}

  bool AddEntry(int32_t id, int32_t kind, int32_t reg, int32_t channel, int32_t location);

  // These answer whether anything was copied. With `move`, the source keeps nothing.
  bool CopyEntries(int32_t from, int32_t to, bool move);
  bool CopyEntriesFrom(const DbgMap& other, int32_t from, int32_t to, int32_t channel);   // -1: all channels
  bool CopyEntriesForPart(int32_t from, int32_t to, int32_t part);
  // False, and nothing happens, when no entry is one of a two-part value.
  bool SplitEntries(int32_t from, int32_t low, int32_t high);

  // Instructions have new ids, by their old ones; -1: the instruction is gone, and so are its entries.
  void Renumber(const Vector<int32_t>& newIds);

  bool HasEntries(int32_t id) const { return enabled_ && entries_.count(id); }
  // Drops the entries of the channels whose byte in the mask is `marker`.
  bool RemoveMaskedEntries(int32_t id, const uint8_t (&mask)[4], uint8_t marker);

  // The instruction's first entry stands in `count` registers from location.reg on.
  bool AddCodeLocations(int32_t id, DbgCodeLocation location, int32_t count);

 private:
  template <class T>
  struct Allocator {
    using value_type = T;
    Allocator(Arena* a) : arena(a) {}
    template <class U>
    Allocator(const Allocator<U>& other) : arena(other.arena) {}
    T* allocate(size_t count) { return arena->MallocArray<T>(count); }
    void deallocate(T*, size_t) {}
    bool operator==(const Allocator& other) const { return arena == other.arena; }
    bool operator!=(const Allocator& other) const { return arena != other.arena; }
    Arena* arena;
  };
  // Equal keys keep the order in which they came.
  template <class T>
  using Multimap = std::multimap<int32_t, T, std::less<int32_t>, Allocator<std::pair<const int32_t, T>>>;

  bool enabled_;
  Multimap<DbgMapInput> entries_;                               // by instruction id
  Multimap<std::pair<DbgMapInput, DbgCodeLocation>> code_;      // by the entry's location

 public:
  const decltype(entries_)& entries() const { return entries_; }
  const decltype(code_)& codeLocations() const { return code_; }
};

}  // namespace sc
