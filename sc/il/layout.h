// How the binary tokens of the IL are laid out. Everything that reads a token stream walks it with
// the two functions here: ReadLayout finds the parts of an instruction, SkipOperand the next operand.
//
//     uav_load_ext_id(1100)_view(...) r0, r1, r2
//
//     opcode token   bit 31: extended word, bit 28: indexed form, ...
//     extended word      the optional words, each present only when a bit says so,
//     resource type      always in this order: extended, second, resource type, offsets,
//     resource id        resource id, sampler id
//     r0 r1 r2           destinations, then sources; an operand is one word or more
//     data               labels, literals, lists
#pragma once
#include <cstdint>
#include "sc/il/tables.h"

// The register types that operand tokens name.
namespace sc::reg {
enum Type : uint32_t {
#define IL_REGISTER_TYPE(type, name, ...) name = type,
#include "sc/il/register_types.def"
#undef IL_REGISTER_TYPE
};
}  // namespace sc::reg

namespace sc::il {

// ---- Fields of an opcode token ----

constexpr uint32_t kHasExtended = 1u << 31;
constexpr uint32_t kHasSecond   = 1u << 30;
constexpr uint32_t kIsAligned   = 1u << 30;   // on loads from UAVs
constexpr uint32_t kHasOffsets  = 1u << 29;   // images; on a UAV opcode: 64-bit addressing
constexpr uint32_t kIndexed     = 1u << 28;   // the resource is an operand
constexpr uint32_t kIndexedSampleInfo = 1u << 26;

inline uint32_t OpcodeOf(uint32_t token)    { return token & 0xffff; }
inline uint32_t ControlOf(uint32_t token)   { return (token >> 16) & 0x3fff; }     // bits 16-29

// ---- Fields of an operand token ----
// Words that follow it, in this order: number extension (bit 31), modifiers (bit 22), then the index:
// an address word (relative 1) or a nested operand (relative 2), then the immediate offset (bit 26).
// With bit 25 another token of the same form follows for the second dimension.

constexpr uint32_t kHasModifiers = 1u << 22;
constexpr uint32_t kSecondIndex  = 1u << 25;
constexpr uint32_t kHasImmediate = 1u << 26;
constexpr uint32_t kLongNumber   = 1u << 31;

inline uint32_t RegisterTypeOf(uint32_t token) { return ((token >> 16) & 0x3f) | ((token >> 22) & 0x40); }
inline uint32_t RelativeModeOf(uint32_t token) { return (token >> 23) & 3; }       // 1 address, 2 register
constexpr uint32_t RegisterTypeBits(uint32_t type) { return (type & 0x3f) << 16 | (type & 0x40) << 22; }

// ---- Walking ----

// Operands that follow an opcode token, and data words behind them. Zero where other words tell.
struct OperandCounts { uint32_t dsts, srcs, data; };
OperandCounts CountOperands(uint32_t token);

struct InstructionLayout {
  const uint32_t* extended     = nullptr;     // the optional words; null when absent
  const uint32_t* second       = nullptr;
  const uint32_t* resourceType = nullptr;
  const uint32_t* offsets      = nullptr;
  const uint32_t* resourceId   = nullptr;
  const uint32_t* samplerId    = nullptr;
  const uint32_t* operands     = nullptr;     // the first destination, or source, or data word
  uint32_t dsts = 0, srcs = 0;
  uint32_t data = 0;                          // words after the last operand
};

// Reads the layout of the instruction at `at`. False: no such opcode, or the stream ends before its
// operands. On a UAV declared as arena (arenaUav) bit 31 of an atomic marks the arena and no word.
bool ReadLayout(const uint32_t* at, const uint32_t* end, bool arenaUav, InstructionLayout& layout);

// The word after the operand at `at`, or null when the stream ends inside it or it nests too deep.
const uint32_t* SkipOperand(const uint32_t* at, const uint32_t* end, int depth = 0);

// The word after the whole instruction, or null as above.
const uint32_t* SkipInstruction(const uint32_t* at, const uint32_t* end, bool arenaUav, InstructionLayout& layout);
inline const uint32_t* SkipInstruction(const uint32_t* at, const uint32_t* end, bool arenaUav = false) {
  InstructionLayout layout;
  return SkipInstruction(at, end, arenaUav, layout);
}

}  // namespace sc::il
