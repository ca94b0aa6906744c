// One instruction as text: its name, its operands and its modifiers.
//
//     v_add_f32     v2, s1, -abs(v0) clamp
//
// What an operand is stands in the instruction's row of the hardware tables, where it stands in the format's fields;
// what the numbers in them are called is a table as well. So there is one way to print an operand, and for each
// format only the order and what its flags are called.
#pragma once

#include "sc/isa_asm/out.h"
#include "sc/isa_asm/tk4.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_constants.h"

namespace sc {

// What an instruction does to a source before it reads it: sext(-abs(v0)).
struct SourceModifiers {
  bool negate = false, absolute = false, signExtend = false;
};

// Whether an image instruction has a sampler.
bool tk4_takes_sampler(const HwInstRow& inst);

class tk4_inst_printer {
 public:
  tk4_inst_printer(const tk4_asic& asic, tk4_out& out)
      : out_(out), asic_(asic), family_(asic.family), target_(asic.family) {}

  // `words`: the first is the low half. `next`: how many words from the listing's base the first ends; branches
  // count from there.
  void Print(const HwDecoded& code, uint64_t words, uint32_t next);

 private:
  struct Flag {
    fld::Field field;
    const char* text;
  };

  uint32_t Get(fld::Field field) const { return HwGet(family_, field, words_); }
  uint32_t GetSecond(fld::Field field) const { return HwGet(family_, field, words_ >> 32); }   // of SDWA and DPP
  bool HasSecond(fld::Field field) const { return GetSecond(field) != 0; }
  HwInstRow UnknownInst() const;
  const char* FormatName() const;

  // Operands. `what`: a number of registers or an HwOperandKind, as the tables have it.
  void Separate() { if (operands_++) out_ << ", "; }
  void Operand(fld::Field field, uint32_t what, SourceModifiers modifiers = {});
  void Operand(HwFieldKind kind, uint32_t value, uint32_t what, SourceModifiers modifiers = {});
  void Result(fld::Field field);
  void Registers(char letter, uint32_t first, uint32_t count);
  void Scalar(uint32_t code, uint32_t count);
  void ScalarOrConstant(uint32_t code, uint32_t count);
  void Source(uint32_t code, uint32_t count, SourceModifiers modifiers);
  void RegisterPart(uint32_t value);
  void Message(uint32_t value);
  void Waits(uint32_t value);
  void ExportTarget(uint32_t value);
  void NameOrNumber(HwNameKind kind, uint32_t code);

  // Formats
  void InOrder();
  void ScalarConstant();
  void ScalarMemory();
  void ShortVector();
  void PartsOfRegisters();
  void OtherLanes();
  void LongVector();
  void PackedVector();
  void DataShare();
  void Buffer();
  void Image();
  void Export();
  void Flat();

  void Flags(std::initializer_list<Flag> flags);
  template <class... T>
  void List(const char* name, T... values);

  tk4_out& out_;
  const tk4_asic& asic_;
  const uint32_t family_;
  const SCTargetConstants target_;

  // Of the current instruction
  HwDecoded code_;
  HwInstRow unknown_ = {};
  const HwInstRow* inst_ = nullptr;
  uint64_t words_ = 0;
  uint32_t literal_ = 0;
  uint32_t next_ = 0;
  uint32_t channel_ = 0;         // of an attribute
  uint32_t operands_ = 0;        // printed so far
  bool scalarSource_ = false;    // one of them was a scalar register or constant, read by a vector instruction
};

}  // namespace sc
