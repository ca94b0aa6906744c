// What every opcode of the old IR is: a constant table, and for each compile the descriptors made from it.
//
// The rows stand in opcodes.def, which is where to look an opcode up and where to add one; opcode_bases.def and
// opcode_flags.def explain its words. An instruction points at its opcode's descriptor:
//
//     if (inst->opInfo->isUavStore()) …
//
// Descriptors belong to one function's compile, since making an instruction can change its opcode's descriptor.
#pragma once

#include <assert.h>
#include <stdint.h>

namespace sc {

class Compiler;
class IRInst;

enum IrOpcode : uint16_t {
#define IR_OPCODE(number, name, ...) name = number,
#include "sc/oldir/opcodes.def"
#undef IR_OPCODE
  IrOpcodeEnd   // behind the last row's number
};
constexpr uint32_t kIrOpcodeCount = IrOpcodeEnd;

enum class IrBase : uint8_t {
#define IR_BASE(name, flags) name,
#include "sc/oldir/opcode_bases.def"
#undef IR_BASE
};

namespace irflag {
enum Bit : uint8_t {
#define IR_FLAG(number, name) name = number,
#include "sc/oldir/opcode_flags.def"
#undef IR_FLAG
};
}  // namespace irflag

// The column "hardware".
enum IrHwAttribute : uint8_t {
  IrHwScalar = 1 << 0,               // one value, the same in all channels: of w of source 1, x of the others
  IrHwReduces = 1 << 1,              // several channels give one value
  IrHwInteger = 1 << 2,              // can't clamp or scale its result, …
  IrHwIntegerResult = 1 << 3,        // … nor can this
  IrHwNeverScales = 1 << 4,          // its result, by a power of 2
  IrHwScalesByMode = 1 << 5,         // only while denormals are flushed
  IrHwDataShare = 1 << 6,
  IrHwPrefersAlternate = 1 << 7,     // where the chip has it
};

enum class IrWork : uint8_t {
  Each,                              // an instruction computes each channel
  Composed,                          // several do
  Whole,                             // the channels belong together
  Own,                               // likewise, and not like others
  Wide,                              // values of 64 bits, in two channels each
};

// Categories that code names; the others only tell which channels are read.
enum IrCategory : uint8_t {
  IrCategoryOrdinary = 0,
  IrCategoryScalar = 1,              // never stored: what Ordinary reads as with IrHwScalar
  IrCategoryDouble = 15,
  IrCategoryHalf = 30,
  IrCategoryShort = 31,
};

class OpcodeInfo {
 public:
  struct Row;

  OpcodeInfo(uint32_t opcode, Compiler* compiler);

  const Row* row;
  Compiler* compiler;
  uint16_t opcode;
  uint8_t category;

#define IR_FLAG(number, name) \
  bool name() const { return flags_ >> number & 1; }
#include "sc/oldir/opcode_flags.def"
#undef IR_FLAG
  void Set(irflag::Bit flag) { flags_ |= 1u << flag; }

  // ---- The row's columns
  const char* name() const;          // "IrAddFloat"
  IrBase base() const;
  bool HasHw(uint32_t attributes) const { return hwAttributes_ & attributes; }
  IrWork work() const { return work_; }
  uint32_t machineOpcode() const { return machineOpcode_; }   // op::NONE: no one; op::Absent: only the alternate
  uint32_t alternateOpcode() const;
  uint32_t ChosenOpcode() const;     // the machine opcode, or on chips that have it the alternate that is preferred
  uint32_t waveOperation() const;    // of wave reductions and scans: 0 minimum … 6 exclusive or

  // ---- Questions that can depend on the instruction
  void InitInst(IRInst* inst);       // sources, flags and fields of a new one
  uint32_t NumSrcOperands(const IRInst* inst) const;      // without previous value and memory state
  uint32_t GetCategory() const { return category == 0 && HasHw(IrHwScalar) ? 1u : category; }
  int32_t ResourceOperandIndex(const IRInst* inst) const;     // which source holds the resource, or -1
  int32_t SamplerOperandIndex(const IRInst* inst) const;
  bool IsIntCompare() const;         // of integers, or of floats with an integer's result
  bool IsFloatCompare() const;
  uint32_t CompareResult(bool holds) const;   // 1.0 or 0.0, or all ones or 0
  bool GivesInteger() const;                  // which no chip clamps to 0 … 1, or scales
  bool CanScaleResult(int32_t shift) const;   // multiply it by 2 to this power

 private:
  // What is asked most of the row lies here, too.
  IrWork work_;
  uint8_t hwAttributes_;
  uint16_t machineOpcode_;
  uint32_t flags_;
};

// The current function's descriptor; null for a number that no opcode has.
OpcodeInfo* GetOpcodeInfo(Compiler* compiler, uint32_t opcode);

int32_t FindIrOpcode(const char* name);   // -1: none

}  // namespace sc
