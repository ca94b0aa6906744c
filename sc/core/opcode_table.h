// What every machine-level opcode is: a constant table, indexed by the opcode.
//
// The rows stand in opcodes.def, which is where to look an opcode up and where to add one. Opcodes have
// names here (op::V_ADD_U32); where code or text gives a number, it is the row's.
#pragma once

#include <assert.h>
#include <stdint.h>

namespace sc {

namespace op {
enum : uint32_t {
#define SC_OPCODE(number, name, ...) name = number,
#include "sc/core/opcodes.def"
#undef SC_OPCODE
  // 310, op::NONE, is the empty value of the table's columns that name an opcode. Where a question to the
  // target has no answer, it is this one, which lies past the table:
  Absent
};
}  // namespace op

constexpr uint32_t kOpcodeCount = op::Absent;

// The hardware instructions. sc/target/hw_tables.h names them and tells all about them.
namespace hw {
enum Inst : uint16_t;
}  // namespace hw

// The class of an instruction, in the order of inst_kinds.def. None has no objects.
enum class SCInstKind : uint8_t {
  None,
#define SC_INST_KIND(number, name, ...) name = number,
#include "sc/core/inst_kinds.def"
#undef SC_INST_KIND
  Count
};

enum SCDataType : uint8_t {
  SCTypeNone = 0,
  SCTypeFloat = 2,
  SCTypeMask = 3,       // one boolean a lane
  SCTypeUnsigned = 4,
  SCTypeSigned = 5,
};

class SCOpcodeTable {
 public:
  static constexpr uint8_t kMaskSize = 0xFF;   // a size that the target gives: its lane mask's

  struct Row {
    const char* name;
    SCInstKind kind;
    uint8_t dstSize;            // bytes, or kMaskSize
    SCDataType dstType;
    SCDataType srcType;
    uint8_t srcSize[8];         // bytes that each position reads; 0: not fixed; or kMaskSize
    uint8_t sizedSources;       // how many sizes there are
    uint16_t latency;           // cycles
    uint8_t depClass;           // row of the scheduler's latency table; 12, data share, is split further
    hw::Inst hwInst;            // hw::none: no code, or an instruction chosen by fields

    uint16_t scalarEquivalent;  // the scalar twin of a vector opcode; op::NONE: none
    uint8_t scalarOperation;    // 1 to 16: the same for the 32- and the 64-bit form; 0: none
    uint8_t scalarGroup;        // 1 ordinary, 2 lane masks of the target's size
    uint8_t memReadBytes;
    uint8_t memWriteBytes;
    uint8_t unavailableOn;      // one bit a kind of machine code: 1 << isa::…
    uint8_t clampedOn;          // likewise: which chips clamp integer results themselves

    bool commutative : 1;       // sources 0 and 1 may change places
    bool anyOrder : 1;          // … and source 2 with them
    bool usesDenormMode : 1;    // the result depends on the instruction's denormal mode
    bool usesRoundMode : 1;
    bool usesIeeeMode : 1;      // minimum and maximum
    bool canClamp : 1;          // integer results can be clamped
    bool subDword : 1;          // moves 8 or 16 bits to or from memory
    bool longOnly : 1;          // exists in the three-operand encoding alone
    bool writesCarry : 1;       // a lane mask, as second destination or in VCC
    bool readsCarry : 1;
    bool setsScc : 1;
    bool accumulates : 1;       // what its result's register held is one more source
    bool keepsHalf : 1;         // newer chips leave the upper half of the result's register as it is
    bool writesExec : 1;        // compares: the lanes that go on are those in which it holds
    bool descriptor : 1;        // scalar memory: source 0 is a buffer's descriptor, not an address
    bool packed16 : 1;          // elements of half the size that dstSize gives
    bool packed8 : 1;           // … of a quarter
  };

  static const Row& Get(uint32_t opcode) { return assert(opcode < kOpcodeCount), kRows[opcode]; }

  // Bytes of one float element of the result, or of source 0; 0 when it isn't float.
  static uint32_t GetElementSize(uint32_t opcode);
  static uint32_t GetSrcElementSize(uint32_t opcode);

  // The opcode of that name, or op::Absent.
  static uint32_t Find(const char* name, uint32_t length);

 private:
  static const Row kRows[kOpcodeCount];
};

}  // namespace sc
