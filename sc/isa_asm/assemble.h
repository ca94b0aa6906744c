// One instruction: its name, operands and modifiers become words.
//
//     v_add_f32  v2, -v0, s3 clamp        D1038002 20000700
//
// Fields, formats and numbers stand in the hardware tables, where the printer (print_inst.h) finds them, too: what it
// prints is what is accepted here. So a chip differs only by what its rows say, and in a few places by name.
#pragma once

#include "sc/isa_asm/language.h"
#include "sc/target/target_constants.h"

namespace sc {

class tk4_assembler {
 public:
  tk4_assembler(tk4_language& tk, const HwInstRow& inst, const tk4_node& operands, const tk4_node& modifiers)
      : tk_(tk), inst_(inst), operands_(operands), modifiers_(modifiers), asic_(*tk.context.asic),
        family_(asic_.family), target_(family_) {}

  // Appends the words to the open clause; branches are noted there.
  void Run();

 private:
  // ---- Operands (operands.cpp): each function takes the operand's place, and gives what its field holds

  // What more than scalar registers can stand there.
  enum Allowed : uint32_t {
    Literal = 1,               // a constant that needs a word of its own
    Vectors = 2,
    Modifiers = 4,             // - and abs
    SignExtension = 8,
    LdsDirect = 16,
    NoExecM0 = 32, NoVcc = 64,
  };
  uint32_t Source(uint32_t i, uint32_t registers, uint32_t allowed);
  uint32_t Scalar(uint32_t i, uint32_t registers, uint32_t allowed = 0);
  uint32_t Vector(uint32_t i, uint32_t registers, uint32_t allowed = 0);
  uint32_t AlwaysLiteral(uint32_t i);
  uint32_t Vcc(uint32_t i);
  uint32_t Constant(uint32_t i, uint32_t bits);
  uint32_t Label(uint32_t i);
  uint32_t Parameter(uint32_t i);
  uint32_t Attribute(uint32_t i, uint32_t allowed = 0);
  uint32_t AttributeChannel(uint32_t i);
  uint32_t ExportTarget(uint32_t i, uint32_t channels);

  const tk4_node* OperandAt(uint32_t i) const { return operands_.Get(i).node; }
  const tk4_node* RegisterAt(uint32_t i) const;      // null: something else
  bool IsOfClass(uint32_t i, tk4_reg::Class itsClass) const;
  bool IsNumber(uint32_t i) const;
  bool IsVcc(uint32_t i);
  uint32_t ConstantCode(const tk4_node* number) const;   // HwLiteralFollows: it needs a word of its own
  uint32_t Number(uint32_t i, uint32_t registers, uint32_t allowed);
  uint32_t TakeLiteral(uint32_t i, uint32_t registers, uint32_t allowed);
  uint32_t Registers(uint32_t i, tk4_reg::Class itsClass, uint32_t registers, uint32_t allowed);
  uint32_t Named(uint32_t i, const tk4_node* value, uint32_t registers);
  uint32_t ResolveRole(uint32_t i, uint32_t role);
  void TakeModifiers(uint32_t i, uint32_t word, uint32_t allowed, const char* article = "a");
  void NoteUse(tk4_reg::Class itsClass, uint32_t last);
  [[noreturn]] __attribute__((format(printf, 4, 5))) void Refuse(const char* code, uint32_t i, const char* format, ...);

  // ---- Modifiers
  struct Setting {
    const char* name;
    fld::Field field;
    int32_t low = 0, high = 0;                        // 0: on or off
  };
  const tk4_node& ModifierAt(uint32_t i) const { return *modifiers_.items()[i].node; }
  static int Matches(const tk4_node& modifier, const char* name);      // −1: it is switched off
  bool Flag(const tk4_node& modifier, const char* name);
  int32_t Int(const tk4_node& modifier, int32_t low, int32_t high);
  uint32_t List(const tk4_node& modifier, uint32_t count, uint32_t most = 1, uint32_t width = 1);
  template <size_t N>
  bool Apply(const Setting (&settings)[N], const tk4_node& modifier);
  template <size_t N>
  void ApplyAll(const Setting (&settings)[N], const char* format = "");
  void AcceptNoModifiers();
  [[noreturn]] void RefuseModifier(const tk4_node& modifier, const char* format = "");
  uint32_t Scale(const tk4_node& modifier);            // of the result, by mul or div

  // ---- Formats (assemble.cpp)
  bool HasField(fld::Field field) const { return HwWidth(family_, field); }
  bool HasScalarParts() const { return HasField(fld::SDWA_sd); }   // compares then write any lane mask, too
  uint32_t Get(fld::Field field) const { return HwGet(family_, field, words_); }
  void Put(fld::Field field, uint32_t value) {
    words_ = (words_ & ~HwPut(family_, field, ~0u)) | HwPut(family_, field, value);
  }
  void PutSecond(fld::Field field, uint32_t value) {    // in the word that follows a short vector instruction
    second_ = (second_ & ~uint32_t(HwPut(family_, field, ~0u))) | uint32_t(HwPut(family_, field, value));
  }
  void Begin(HwFormat format);
  void CheckCount();
  void Append();

  uint32_t Field(uint32_t i, HwFieldKind kind, uint32_t what);
  void InOrder();
  void ScalarConstant();
  void ScalarMemory();
  void VectorInst();
  bool NeedsLongForm();
  void CheckBroadcast();
  void ShortVector();
  void ReadSecondWord();
  bool LaneModifier(const tk4_node& modifier);
  void LongVector();
  void PackedVector();
  void Interpolation();
  void DataShare();
  void Buffer();
  void Image();
  void Export();
  void Flat();

  tk4_language& tk_;
  const HwInstRow& inst_;
  const tk4_node &operands_, &modifiers_;
  const tk4_asic& asic_;
  const uint32_t family_;
  const SCTargetConstants target_;

  HwFormat format_ = HwFormat::Count;
  uint64_t words_ = 0;
  uint32_t results_ = 0, sources_ = 0;                  // operands that the instruction wants
  enum : uint8_t { NoSecond, Parts, Lanes } secondKind_ = NoSecond;
  uint32_t second_ = 0;                                 // of SDWA or DPP
  bool hasLiteral_ = false;
  uint32_t literal_ = 0;
  // Of the last source that was read.
  bool negated_ = false, absolute_ = false, signExtended_ = false;
};

}  // namespace sc
