// One description of the machine code of all chips: instructions, formats, bit fields and names.
//
// The rows stand in hw_insts.def, hw_fields.def and hw_names.def. Whoever writes, prints or runs machine code
// asks here, so that nothing about an instruction is known in two places:
//
//     hw::Inst inst = SelectHwInst(op::V_CMP_U32, form::Less);               v_cmp_lt_u32
//     int32_t number = kHwInsts[inst].Number(family);                        201 on family 4
//     uint32_t word = HwMatch(family, HwFormat::VOPC) | HwPut(family, fld::VOPC_op, number) | …
//
//     HwDecoded code = DecodeHwInst(family, word);                           v_cmp_lt_u32, VOPC, 1 word
//     uint32_t source = HwGet(family, fld::VOPC_src0, word);
#pragma once

#include "sc/core/codes.h"
#include "sc/core/opcode_table.h"
#include "sc/interface/chip_ids.h"

namespace sc {

// The hardware instructions, by name: hw::s_add_u32.
namespace hw {
enum Inst : uint16_t {
  none,
#define SC_HW_INST(name, ...) name,
#include "sc/target/hw_insts.def"
#undef SC_HW_INST
  Count
};
}  // namespace hw

// ---- Formats and fields

enum class HwFormat : uint8_t {
#define SC_HW_FORMAT(name, ...) name,
#define SC_HW_FIELD(...)
#include "sc/target/hw_fields.def"
#undef SC_HW_FORMAT
#undef SC_HW_FIELD
  Count
};

struct HwFormatRow {
  const char* name;
  uint8_t firstIsa;
  uint8_t bytes[2];            // of the early kinds of machine code, and of the late ones
  uint32_t match[2], mask[2];
};
extern const HwFormatRow kHwFormats[uint32_t(HwFormat::Count)];

// Which columns of hw_fields.def a kind of machine code has, by isa::…
struct HwColumns {
  bool hasLateFormats;
  uint8_t fields;
};
inline constexpr HwColumns kHwColumns[] = {{false, 0}, {false, 0}, {true, 1}, {true, 1}, {true, 2}};
static_assert(sizeof kHwColumns / sizeof kHwColumns[0] == isa::Count);

constexpr bool HasLateFormats(uint32_t family) { return kHwColumns[IsaOf(family)].hasLateFormats; }
inline uint32_t HwMatch(uint32_t family, HwFormat format) {
  return kHwFormats[uint32_t(format)].match[HasLateFormats(family)];
}
inline uint32_t HwBytes(uint32_t family, HwFormat format) {
  return kHwFormats[uint32_t(format)].bytes[HasLateFormats(family)];
}

// The fields, by format and name: fld::VOP3_src0.
namespace fld {
enum Field : uint8_t {
#define SC_HW_FORMAT(...)
#define SC_HW_FIELD(format, name, ...) format##_##name,
#include "sc/target/hw_fields.def"
#undef SC_HW_FORMAT
#undef SC_HW_FIELD
  Count
};
}  // namespace fld

enum class HwFieldKind : uint8_t { number, sdst, ssrc, src, vgpr, pair, quad };

struct HwFieldRow {
  HwFieldKind kind;
  uint8_t first[3], width[3];  // by HwColumns::fields; width 0: no such field
};
extern const HwFieldRow kHwFields[fld::Count];

inline uint32_t HwFirstBit(uint32_t family, fld::Field field) {
  return kHwFields[field].first[kHwColumns[IsaOf(family)].fields];
}
inline uint32_t HwWidth(uint32_t family, fld::Field field) {
  return kHwFields[field].width[kHwColumns[IsaOf(family)].fields];
}

// Puts the low bits of a value at the field's place; nothing on chips without the field.
inline uint64_t HwPut(uint32_t family, fld::Field field, uint32_t value) {
  return (uint64_t(value) & ((uint64_t(1) << HwWidth(family, field)) - 1)) << HwFirstBit(family, field);
}
inline uint32_t HwGet(uint32_t family, fld::Field field, uint64_t words) {
  return words >> HwFirstBit(family, field) & ((uint64_t(1) << HwWidth(family, field)) - 1);
}
// Whether the field can hold the value.
inline bool HwFits(uint32_t family, fld::Field field, uint32_t value) {
  return !(uint64_t(value) >> HwWidth(family, field));
}

// Where a format has the instruction's number, results and sources; fld::Count: nowhere.
enum HwPlace : uint8_t { Op, D0, D1, S0, S1, S2, S3, HwPlaces };
fld::Field HwFieldAt(HwFormat format, HwPlace place);

// ---- Instructions

// What tells apart the instructions that one opcode can become.
namespace form {
using namespace atomic;
enum : uint8_t {
  Plain = 0,
  // Compares: the outcomes that make them true
  Never = 0, Less = 1, Equal = 2, Greater = 4, Unordered = 8, Ordered = Less | Equal | Greater, Always = 15, Class = 16,
  ShortConstant = 32,          // scalar: the last source is a 16-bit constant
  // Atomics: atomic::…
  Returns = 32,                // data share: the old value is returned
  // Image samples
  Offsets = 1, Bias = 2, Compare = 4, Clamp = 8, HighBank = 16,
  UpperHalf = 1,               // the result goes to the upper half of the register
  // Scalar memory: the number of dwords
};
}  // namespace form

// What a source, or the result, is when it isn't just registers. Smaller numbers count registers of 32 bits.
enum HwOperandKind : uint8_t {
  HwLiteral = 32, HwConstant4, HwConstant16, HwRegisterPart, HwLabel, HwWaits, HwMessage, HwAttribute, HwParameter,
  HwScalar,                    // a scalar register or constant in a vector instruction's field
  HwLaneMask,
};

// What an operand's field holds besides numbers of registers, where code must know it; hw_names.def has all the names.
enum HwOperandCode : uint32_t {
  HwVcc = 106, HwM0 = 124, HwExec = 126,
  HwNoBase = 127,              // an address has no part in scalar registers
  HwLdsDirect = 254,
  HwLiteralFollows = 255,      // in the next word
  HwFirstVector = 256,         // v0
};

struct HwInstRow {
  const char* name;
  HwFormat format;
  int16_t numbers[isa::Count]; // by kind of machine code; -1: it lacks the instruction
  uint8_t result;              // registers, or HwOperandKind; 0: none. Memory: registers that it loads
  uint8_t sources[3];          // likewise. Memory: only what it stores
  uint16_t opcode;             // what it does: this opcode …
  uint8_t form;                // … in this form; op::NONE: nothing is known

  bool branch : 1;             // goes to the label that is its last source
  bool endsWalk : 1;           // what follows is reached by branches alone
  bool controlFlow : 1;        // counted as such, though its format holds arithmetic
  bool move : 1;
  bool immediateFirst : 1;     // SOPK: the constant is named before the register
  bool twoOffsets : 1;         // data share: two 8-bit offsets
  bool gdsOnly : 1;
  bool carryIn : 1;            // one more source, a lane mask: VCC in the short form
  bool carryOut : 1;           // one more result, likewise
  bool interpolation : 1;      // long form: the attribute stands in src0, what it is weighted with in src1
  bool noLongForm : 1;
  bool noData : 1;             // buffers: neither data nor address
  bool store : 1;
  bool atomic : 1;
  bool hidden : 1;             // never written by the compiler

  // What memory instructions do with the data.
  uint8_t part : 2;            // 1 or 2 bytes of a register; 0: whole registers
  bool signedData : 1;         // parts are extended by their sign, atomics compare signed numbers
  bool floatData : 1;          // atomics of floats
  bool upperHalf : 1;          // the part stands in the upper half of the register …
  bool keepsHalf : 1;          // … or in the lower one, and a load leaves the other half as it is
  bool formatted : 1;          // a format says how elements become registers
  bool far : 1;                // offsets count 64 elements
  bool compareSwap : 1, maskOr : 1, wraps : 1;   // atomics with one more source

  int32_t Number(uint32_t family) const { return numbers[IsaOf(family)]; }
};
extern const HwInstRow kHwInsts[hw::Count];

// The instruction that an opcode becomes, or hw::none. Signed and float atomics whose sign doesn't matter are the
// unsigned ones.
hw::Inst SelectHwInst(uint32_t opcode, uint32_t form = form::Plain);

// Numbers of the short vector formats in the long one. VOP3 itself stays as it is.
uint32_t HwLongNumber(uint32_t family, HwFormat format, uint32_t number);

// Whether an instruction has a two-source short form on that chip, whatever its row's format is.
bool HasShortVop2(uint32_t family, hw::Inst inst);

struct HwDecoded {
  hw::Inst inst = hw::none;    // none: no instruction has the number
  HwFormat format = HwFormat::Count;   // as written. Count: no format has the word
  HwFormat ownFormat = HwFormat::Count;   // where the instruction belongs: its short format, if it has one …
  uint32_t number = 0;         // … and its number there
  uint32_t words = 1;          // with the literal or control word that follows
};
HwDecoded DecodeHwInst(uint32_t family, uint32_t word);

// The code of a constant of 32 bits that an operand's field can hold; 255: it needs a word of its own.
uint32_t HwConstantCode(uint32_t family, uint32_t bits);

// ---- Names

enum class HwNameKind : uint8_t {
  Register, RegisterPair, Constant, HwRegister, Message, GsOperation, DataFormat, NumberFormat, Count
};
// Null: the code has no name on that family.
const char* HwName(uint32_t family, HwNameKind kind, uint32_t code);

}  // namespace sc
