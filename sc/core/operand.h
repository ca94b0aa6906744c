// The values that instructions read and write.
//
// A register operand belongs to the instruction that defines it, and every reader holds the very same
// object: the operands are the data-flow graph.
//
//     v1 = V_ADD_U32 v0, 5        v1's operand: {VectorTemp 1, def → this add}
//     v2 = V_MOV_B32 v1           source 0 is that operand: from a read to its definition in one step
//
// And back: the operand knows who reads it. Instructions keep that right with each source that they set and each block
// that they enter or leave; one that stands in no block reads nothing.
//
//     for (const SCUse& use : v1->uses) …   {the move, 0}
//
// Constants (immediates, blocks) have neither, and are copied into each instruction that uses them.
#pragma once

#include "sc/core/arena.h"

namespace sc {

class SCInst;
class SCBlock;

// What an operand is. Registers below VectorTemp are the hardware's.
namespace kind {
enum : uint8_t {
  Any = 0,             // rules of the peephole library only
  Vgpr = 1,
  Sgpr = 2,            // the number counts registers; a source's sub-location adds to it
  M0 = 3,
  Exec = 4,            // lanes that run
  Vcc = 5,             // compare and carry mask
  Scc = 6,             // scalar condition
  SpecialSgprs = 7,    // 8 bytes, at a place that the emitter knows
  HwRegister = 8,

  // Numbered values; register allocation turns them into the ones above.
  VectorTemp = 9,
  ScalarTemp = 10,
  MaskTemp = 11,       // a lane mask
  M0Temp = 12,         // a scalar that set-up code in the entry block defines, or that must pass through M0

  Attribute = 13,      // of a pixel: number · 4 + channel. Interpolation reads it where the hardware has it

  PositionTarget = 15, // where an export goes
  DepthTarget = 16,
  ColorTarget = 17,
  ParamTarget = 18,

  // Memory states: a store defines one, and what must come after reads it. They take no register.
  LdsState = 19,
  GdsState = 20,
  StateFirst = 19,
  UavState = 21,             // the number: the UAV's
  BufferState = 22,          // of a stage's own buffers
  GlobalState = 23,          // of IL's register g, and of buffers that a stage streams out to
  ScratchGlobalState = 24,   // the number: the array's index in SCCFG::scratchGlobals
  OutputState = 25,          // of stores whose data are a stage's outputs
  AnyState = 26,             // of several memories: behind a fence
  StateLast = 26,

  Mask64 = 29,
  Imm = 31,
  Block = 32,
  Object = 33,

  // Sources that only some chips have: where flat addresses mean local and private memory.
  FirstTargetSource = 34,
  WaveExitId = 34,
  SharedBase = 35,
  SharedLimit = 36,
  PrivateBase = 37,
  PrivateLimit = 38,
  LastTargetSource = 38,

  WaveState = 40,      // of the vector register below with this number, in which lanes write each other's parts
  FixedVector = 41,    // one 4-byte register that all lanes share by number
  Count = 42
};
}  // namespace kind

// Bytes of a register of that kind.
constexpr uint32_t RegisterKindSize(uint32_t k) {
  return k == kind::Exec || k == kind::Vcc || k == kind::SpecialSgprs || k == kind::MaskTemp || k == kind::Mask64 ? 8
                                                                                                                  : 4;
}

struct __attribute__((packed, aligned(4))) SCUse {   // a source that reads a value
  SCInst* inst;
  uint32_t srcIndex;
  bool operator==(const SCUse& other) const { return inst == other.inst && srcIndex == other.srcIndex; }
};

// The readers of a value. Each source knows its place here, so one of 100,000 goes as fast as an only one: the last one
// takes its place. Their order tells nothing, but it is the same in each run. A loop that changes sources takes one
// after the other from the front, or walks a copy.
class SCUses {
 public:
  uint32_t size() const { return count_; }
  bool empty() const { return !count_; }
  const SCUse* begin() const { return logCapacity_ ? many_ : &one_; }
  const SCUse* end() const { return begin() + count_; }
  const SCUse& operator[](uint32_t i) const { return assert(i < count_), begin()[i]; }

 private:
  friend class SCInst;
  SCUse* data() { return const_cast<SCUse*>(begin()); }
  uint32_t Add(SCUse use, Arena* arena) {   // its place
    if (count_ == 1u << logCapacity_) Grow(arena);
    data()[count_] = use;
    return count_++;
  }
  void Grow(Arena* arena);

  uint32_t count_ : 27, logCapacity_ : 5;
  union {
    SCUse one_;
    SCUse* many_ __attribute__((packed, aligned(4)));   // with room for more than one
  };
};

struct SCOperand {
  uint8_t kind = kind::Any;
  bool isVariable = false;                // some SCSymbolTable may know it
  uint16_t size = 0;                      // bytes
  int32_t reg = -1;                       // register number; -1: none. For a reference, the id of what it names
  union {
    uint64_t imm;                         // Imm
    struct {
      uint32_t immLow, immHigh;
    };
    SCInst* def;                          // registers: the instruction that defines this value
    SCBlock* block;                       // Block
    void* data;                           // Object
  };
  SCUses uses = {};                       // who reads this value

  SCOperand() : imm(0) {}

  bool IsImm() const { return kind == kind::Imm; }
  // Constants are no values, so nobody counts as their reader.
  bool IsConstant() const {
    return kind == kind::Imm || kind == kind::Block || kind == kind::Object;
  }
  SCInst* GetDefInst() const { return IsConstant() ? nullptr : def; }   // null also for a value from outside
  bool IsVectorRegister() const { return kind == kind::Vgpr || kind == kind::VectorTemp; }
  bool IsScalarRegister() const {
    return kind == kind::Sgpr || kind == kind::SpecialSgprs || kind == kind::ScalarTemp || kind == kind::MaskTemp;
  }
  bool IsTemp() const { return kind == kind::VectorTemp || kind == kind::ScalarTemp || kind == kind::MaskTemp; }
  bool IsSpecialRegKind() const {
    return (kind >= kind::StateFirst && kind <= kind::StateLast) || kind == kind::WaveState;
  }
  bool IsHardwareRegKind() const {
    return (kind >= kind::Vgpr && kind <= kind::SpecialSgprs) || kind == kind::Mask64 ||
           (kind >= kind::FirstTargetSource && kind <= kind::LastTargetSource);
  }
  int32_t Dwords() const { return (size + 3) / 4; }
  // Whether more than n sources read some byte of [offset, offset + length).
  bool HasMoreOverlappingUsesThan(uint32_t offset, uint32_t length, uint32_t n) const;
};

// One source of an instruction: an operand, or some bytes of it. Three of them lie in each instruction, so they are
// kept as small as on a 32-bit host.
struct __attribute__((packed, aligned(4))) SCSource {
  SCOperand* opnd;
  uint16_t size;      // bytes read
  uint16_t subloc;    // first byte
  uint32_t place;     // among the operand's uses, while the instruction stands in a block

  int32_t Dwords() const { return (size + 3) / 4; }
  uint32_t RegistersRead() const { return (subloc % 4 + size + 3) / 4; }   // a part may reach into one more
};

}  // namespace sc
