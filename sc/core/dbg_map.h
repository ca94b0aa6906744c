// Which register of the IL lies where: by instruction, the channels of IL registers that its result holds.
//
//     r5 := load 16 bytes        r5.x … r5.w in parts 0 to 3 of the result
//     r7.x := r5.y               also r7.x, in part 1
//
// The old IR has such a map, and the machine-level code another one. Who takes over an instruction's result takes over
// its entries, too: SCInst::SetDst sees to that, so steps need not know of the map. There is none unless the client wants
// debug information.
#pragma once

#include "sc/core/arena.h"

namespace sc {

struct DbgMapInput {
  int32_t reg;        // the IL's number
  int32_t part;       // which 32 bits of the result; in the old IR, which channel
  int32_t channel;    // 0 to 3
  int32_t location;   // where the IL writes it: four times its place in words, as in the line table
};

struct DbgCodeLocation {
  uint32_t regFile;   // kind of operand
  uint32_t reg;       // the chip's register
  uint32_t block;     // id
  uint32_t offset;    // of the instruction that writes it: bytes from the start of the code
};

class DbgMap {
 public:
  explicit DbgMap(Arena* arena) : entries_(arena), code(arena) {}

  void AddEntry(uint32_t id, const DbgMapInput& entry);
  bool HasEntries(uint32_t id) const { return id < entries_.size() && entries_[id]; }
  // With `move`, the source keeps nothing.
  void CopyEntries(uint32_t from, uint32_t to, bool move);
  // The old IR's instructions have results of four channels. One of them lies in that part now.
  void CopyEntriesFrom(const DbgMap& other, uint32_t from, uint32_t to, int32_t channel, int32_t part);
  // What lies in one part of a result was in `source` of another one before.
  void CopyEntriesForPart(uint32_t from, uint32_t to, int32_t part, int32_t source);
  // Instructions have new ids, by their old ones; -1: the instruction is gone.
  void Renumber(const Vector<int32_t>& newIds);

  // The instruction's result begins at location.reg, and has `count` registers.
  void AddCodeLocations(uint32_t id, const DbgCodeLocation& location, int32_t count);

 private:
  struct Node {
    DbgMapInput entry;
    Node* next;
  };
  Node* First(uint32_t id) const { return id < entries_.size() ? entries_[id] : nullptr; }
  Vector<Node*> entries_;        // by instruction

 public:
  struct Place {
    DbgMapInput input;
    DbgCodeLocation location;
  };
  Vector<Place> code;            // in the order of the code
};

}  // namespace sc
