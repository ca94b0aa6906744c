// Registers that were written too shortly ago for some readers.
//
// The hardware doesn't hold back every reader of a register until its value is there: some kinds of instructions
// must come a number of instructions later. Who encodes a writer records its result here; who encodes such a
// reader asks how many instructions are missing, and puts no-operations there.
//
//     v5 = V_ADD_U32 …      Write(Hazard::LaneRead, v5)         on family 4, closes after 2 instructions
//     v6 = V_DPP_OP1 v5     Missing(Hazard::LaneRead, v5) = 2   S_NOP 1 comes in between
#pragma once

#include "sc/target/target_info.h"

namespace sc {

enum class Hazard : uint8_t {
  LaneRead,          // vector register, read from another lane
  LaneReadExec,      // EXEC, before such a read
  Interpolated,      // vector register written by an interpolation, read by one lane's read
  StoreData,         // vector registers that a wide store may still read: not to be written
  ScalarAddress,     // scalar register written by a vector instruction, read by a buffer or image access
  ScalarLoad,        // … by a scalar memory access
  M0,                // read by messages, global data share, relative moves and interpolations
  Vcc,               // read by the last step of a division
  Count              // all of them
};

// What the blocks around one must know of it: places in one list of all blocks.
struct HazardsAtEdges {
  uint32_t readers, writes, end;     // its first readers; the writes that are open behind it
};

class SCHazards {
 public:
  SCHazards(const SCTargetInfo* target, Arena* arena);

  void Advance(uint32_t instructions) { now_ += instructions; }

  // The kinds of operands that a hazard is about are the only ones that count.
  void Write(Hazard hazard, const SCOperand* result);
  void Store(const SCSource& data) { Open(Hazard::StoreData, data.opnd->reg + data.subloc / 4, data.Dwords()); }
  void WriteM0() { Open(Hazard::M0, 0, 1); }
  void WriteVcc() { Open(Hazard::Vcc, 0, 1); }
  uint32_t Missing(Hazard hazard, const SCOperand* operand, uint32_t firstDword, uint32_t size);
  uint32_t Missing(Hazard hazard, const SCSource& source) {
    return Missing(hazard, source.opnd, source.subloc / 4, source.size);
  }
  uint32_t MissingForExec() { return Read(Hazard::LaneReadExec, 0, 1); }
  uint32_t MissingForVcc() { return Read(Hazard::Vcc, 0, 1); }

  // From block to block. A jump to a block that is encoded already must itself wait for that block's first readers.
  void BeginBlock(HazardsAtEdges* block);
  void TakeWrites(const HazardsAtEdges& before, uint32_t passed = 0);      // instructions on the way from there
  uint32_t MissingForReaders(const HazardsAtEdges& target) const;
  uint32_t MissingForAll() const { return Longest(Hazard::Count, 0, 0); }
  void EndBlock();

 private:
  struct Record {
    Hazard hazard;
    uint16_t first, count;
    uint32_t until;
  };
  struct AtEdge {
    Hazard hazard;
    uint8_t distance;          // of a reader: the instructions before it; of a write: those missing until it closes
    uint16_t first, count;     // registers
  };
  void Open(Hazard hazard, uint32_t first, uint32_t count);
  void DropClosed();
  void AddReader(AtEdge reader);
  uint32_t Longest(Hazard hazard, uint32_t first, uint32_t count) const;
  uint32_t Read(Hazard hazard, uint32_t first, uint32_t count);

  uint8_t depths_[uint32_t(Hazard::Count)];
  uint32_t now_ = 0, begin_ = 0;
  HazardsAtEdges* block_ = nullptr;
  Vector<AtEdge> atEdges_;
  Vector<Record> writes_;     // mostly closed ones; swept now and then
};

}  // namespace sc
