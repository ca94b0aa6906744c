/*
 * Turns the machine code of a shader into a text listing and hands it to the client's print
 * callback. PrintStageCode steps over a program's header and calls PrintMachineCode, which gets
 * the text from ListMachineCode. That walks the code twice: FindOutline collects the branch
 * targets and finds the end without trailing zeros, then InstPrinter writes a line per
 * instruction, with labels in between. InstPrinter::Print first decodes the instruction into
 * members, which the printers of the formats and operands read, so these work only from within it.
 * Text gathers the output and pads its last line to a column.
 */
#include "sc/listing/machine_code.h"

#include <stdarg.h>
#include <string.h>

#include <set>

#include "sc/il/client_print.h"
#include "sc/target/hw_tables.h"

namespace sc {
namespace {

const char* ChipName(uint32_t family) {
  switch (family) {
    case 2: case 3: return "FN";
    case 4: case 5: return "GV";
    case 6: return "GALVOR1";
    case 7: case 8: case 9: return "HESTEL";
  }
  return "EK";
}

class Text {
 public:
  std::string all;

  void Add(const char* format, ...) __attribute__((format(printf, 2, 3))) {
    // Whatever one call prints beyond 255 characters is cut off; long text, such as a shader's
    // name, goes straight into all.
    char buffer[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(buffer, sizeof buffer, format, arguments);
    va_end(arguments);
    all += buffer;
  }
  // With spaces, one at least.
  void PadTo(uint32_t column) {
    uint32_t now = all.size() - (all.rfind('\n') + 1);     // rfind gives -1 when there is none
    // For example, "  v_cmp_gt_u32 " has 15 characters, so padding to 16 adds one space; a line
    // already at 20 also gets one.
    all.append(now < column ? column - now : 1, ' ');
  }
};

// ---- One instruction

class InstPrinter {
 public:
  InstPrinter(Text* text, uint32_t family, const uint32_t* code, uint32_t words)
      : text_(text), family_(family), code_(code), count_(words) {}

  // Returns how many words it has.
  uint32_t Print(uint32_t at);

 private:
  // words_ has the first code word in its low half and the second in its high half. Extra reads
  // the second word alone, for SDWA and DPP, whose fields are counted from that word's own start.
  uint32_t Field(fld::Field field) const { return HwGet(family_, field, words_); }
  uint32_t Extra(fld::Field field) const { return HwGet(family_, field, literal_); }
  void Flag(fld::Field field, const char* name) { if (Field(field)) text_->Add(" %s", name); }
  // Puts the comma before each operand but the first, so an operand has to call it exactly once.
  // Modifiers bring a space of their own instead.
  void Next() { if (operands_++) text_->Add(", "); }

  // ---- Operands
  void Registers(const char* prefix, uint32_t first, uint32_t count) {
    if (count < 2) text_->Add("%s%u", prefix, first);
    else text_->Add("%s[%u:%u]", prefix, first, first + count - 1);
  }
  void Vector(uint32_t reg, uint32_t count) { Next(), Registers("v", reg, count); }
  void Scalar(uint32_t code, uint32_t count) { Next(), ScalarName(code, count, false); }
  void ScalarName(uint32_t code, uint32_t count, bool constants);
  struct Modifiers {
    bool neg, abs, sext;
  };
  void Source(uint32_t code, uint32_t count, Modifiers m = {});
  // Branches count words from the one behind them: at word 5 a distance of -5 goes to 5 + 1 - 5 =
  // 1, label_0001. FindOutline calculates the targets in the same way; the two must agree.
  void Label(int16_t distance) { text_->Add("label_%04X", (at_ + 1 + distance) & 0xFFFF); }
  void HardwareRegister(uint32_t simm16);
  void Waits(uint32_t simm16);
  void Message(uint32_t simm16);
  void Constant(uint8_t kind, uint32_t simm16);
  void Attribute(uint32_t attribute, uint32_t channel) { Next(), text_->Add("attr%u.%c", attribute & 63, "xyzw"[channel & 3]); }
  void Parameter(uint32_t value) {
    Next();
    if (value < 3) text_->Add("%s", value == 0 ? "p10" : value == 1 ? "p20" : "p0");
    else text_->Add("invalid_param_%u", value);
  }

  // ---- Formats
  void PrintScalar();
  void PrintScalarConstant();
  void PrintScalarMemory();
  void PrintVector();
  void PrintLong();
  void PrintPacked();
  void PrintInterpolation();
  void PrintParts();
  void PrintLanes();
  void PrintDataShare();
  void PrintBuffer();
  void PrintImage();
  void PrintExport();
  void PrintFlat();

  Text* text_;
  const uint32_t family_;
  const uint32_t* code_;
  const uint32_t count_;

  HwDecoded decoded_;
  const HwInstRow* row_ = nullptr;
  uint32_t at_ = 0, operands_ = 0, literal_ = 0;
  uint64_t words_ = 0;
  bool scalarSeen_ = false;
};

// Tries names in order: a constant if allowed, then a pair such as vcc, then a plain scalar
// register if the first code has no name. What remains is listed one by one, in brackets if there
// are several.
void InstPrinter::ScalarName(uint32_t code, uint32_t count, bool constants) {
  if (const char* name = constants ? HwName(family_, HwNameKind::Constant, code) : nullptr) {
    text_->Add("%s", name);
  } else if (const char* pair = count == 2 ? HwName(family_, HwNameKind::RegisterPair, code) : nullptr) {
    text_->Add("%s", pair);
  } else if (!HwName(family_, HwNameKind::Register, code)) {
    Registers("s", code, count);
  } else {
    for (uint32_t i = 0; i < count; ++i) {
      const char* name = HwName(family_, HwNameKind::Register, code + i);
      text_->Add("%s", count == 1 ? "" : i ? "," : "[");
      if (name) text_->Add("%s", name);
      else text_->Add("invalid_%u", code + i);
    }
    if (count > 1) text_->Add("]");
  }
}

void InstPrinter::Source(uint32_t code, uint32_t count, Modifiers m) {
  Next();
  // The signs nest as sext(-abs(v1)): the minus lies outside abs and inside sext. The closing
  // brackets below depend on the same two flags.
  text_->Add("%s%s%s", m.sext ? "sext(" : "", m.neg ? "-" : "", m.abs ? "abs(" : "");
  // 255 stands for the literal behind the instruction, 256 and up for vector registers, so 261 is
  // v5, and the codes below for scalar registers and built-in constants.
  if (code == 255) {
    text_->Add("0x%08x", literal_);
  } else if (code >= 256) {
    Registers("v", code - 256, count);
  } else {
    ScalarName(code, count, true);
    scalarSeen_ = true;
  }
  text_->Add("%s%s", m.abs ? ")" : "", m.sext ? ")" : "");
}

// ---- Constants in a scalar instruction

void InstPrinter::HardwareRegister(uint32_t simm16) {
  uint32_t id = HwGet(family_, fld::HWREG_id, simm16), offset = HwGet(family_, fld::HWREG_offset, simm16);
  // The field holds the size minus one. All 32 bits from bit 0 is the usual case and isn't listed;
  // offset 8 with a size field of 7 gives ", 8, 8".
  uint32_t size = HwGet(family_, fld::HWREG_size, simm16) + 1;
  const char* name = HwName(family_, HwNameKind::HwRegister, id);
  text_->Add("hwreg(");
  if (name) text_->Add("%s", name);
  else text_->Add("%u", id);
  if (offset || size != 32) text_->Add(", %u, %u", offset, size);
  text_->Add(")");
}

void InstPrinter::Waits(uint32_t simm16) {
  // The bits in use; family 7 has two more, the high part of vmcnt. With all of them set, each
  // item below would be left out and the operand would be empty, so the plain number is printed,
  // as it is for 0 and for other bits.
  uint32_t all = family_ == 7 ? 0xCF7F : 0xF7F;
  if (simm16 == 0 || simm16 == all || (simm16 & ~all)) {
    text_->Add("0x%04x", simm16);
    return;
  }
  uint32_t vector = HwGet(family_, fld::WAITS_vmcnt, simm16) | HwGet(family_, fld::WAITS_vmcnt_hi, simm16) << 4;
  uint32_t exports = HwGet(family_, fld::WAITS_expcnt, simm16), scalar = HwGet(family_, fld::WAITS_lgkmcnt, simm16);
  const char* joint = "";
  // A counter at its maximum doesn't wait and is left out. 0x007F gives lgkmcnt(0) alone below
  // family 7, but vmcnt(15) & lgkmcnt(0) in family 7, where the maximum of vmcnt is 63.
  auto item = [&](const char* name, uint32_t value, uint32_t any) {
    if (value == any) return;
    text_->Add("%s%s(%u)", joint, name, value);
    joint = " & ";
  };
  item("vmcnt", vector, family_ == 7 ? 63 : 15);
  item("expcnt", exports, 7);
  item("lgkmcnt", scalar, 15);
}

void InstPrinter::Message(uint32_t simm16) {
  if (simm16 & ~0x33F) {
    text_->Add("0x%04x", simm16);
    return;
  }
  uint32_t id = HwGet(family_, fld::MESSAGE_id, simm16), operation = HwGet(family_, fld::MESSAGE_gs_op, simm16);
  uint32_t stream = HwGet(family_, fld::MESSAGE_stream, simm16);
  auto named = [this](HwNameKind kind, uint32_t code) {
    if (const char* name = HwName(family_, kind, code)) text_->Add("%s", name);
    else text_->Add("%u", code);
  };
  text_->Add("sendmsg(");
  named(HwNameKind::Message, id);
  // Message 1 with operation and stream 0 is only its name; 2 and 3 with both 0 show the operation
  // but no stream; other combinations show all three.
  if (id != 1 || operation || stream) {
    text_->Add(", ");
    named(HwNameKind::GsOperation, operation);
    if ((id != 2 && id != 3) || operation || stream) text_->Add(", %u", stream);
  }
  text_->Add(")");
}

void InstPrinter::Constant(uint8_t kind, uint32_t simm16) {
  Next();
  switch (kind) {
    case HwLabel: return Label(simm16);
    case HwWaits: return Waits(simm16);
    case HwMessage: return Message(simm16);
    case HwRegisterPart: return HardwareRegister(simm16);
    case HwLiteral: return text_->Add("0x%08x", literal_);
    case HwConstant4: return text_->Add("0x%01x", simm16);
    default: return text_->Add("0x%04x", simm16);
  }
}

// ---- Scalar formats

void InstPrinter::PrintScalar() {
  if (row_->result) Scalar(Field(HwFieldAt(decoded_.format, D0)), row_->result);
  for (uint32_t i = 0; i < 2 && row_->sources[i]; ++i) {
    uint32_t code = Field(HwFieldAt(decoded_.format, HwPlace(S0 + i)));
    if (row_->sources[i] == HwConstant4) Constant(HwConstant4, code);
    else Source(code, row_->sources[i]);
  }
}

void InstPrinter::PrintScalarConstant() {
  bool program = decoded_.format == HwFormat::SOPP;
  uint32_t simm16 = Field(program ? fld::SOPP_simm16 : fld::SOPK_simm16);
  if (row_->result) Scalar(Field(fld::SOPK_sdst), row_->result);
  for (uint8_t source : row_->sources) {
    if (!source) break;
    // Values below HwLiteral are register counts, those from it on are kinds of constants. A
    // register that is read stands in the sdst field too, as these formats have no other for it.
    if (source < HwLiteral) Scalar(Field(fld::SOPK_sdst), source);
    else Constant(source, simm16);
  }
}

void InstPrinter::PrintScalarMemory() {
  uint32_t data = row_->store ? row_->sources[1] : row_->result;
  if (data) Scalar(Field(fld::SMEM_sdata), data);
  if (!row_->sources[0]) return;
  Scalar(2 * Field(fld::SMEM_sbase), row_->sources[0]);
  uint32_t offset = Field(fld::SMEM_offset);
  // The order matters: with soe a register is the offset, and a constant, if imm is set too,
  // follows at the end as a modifier. Only below family 4 does a second word mean a literal
  // offset.
  if (Field(fld::SMEM_soe)) Source(Field(fld::SMEM_soffset), 1);
  else if (Field(fld::SMEM_imm)) Next(), text_->Add("0x%02x", offset);
  else if (decoded_.words == 2 && family_ < 4) Source(255, 1);
  else Scalar(offset & 127, 1);
  Flag(fld::SMEM_glc, "glc");
  Flag(fld::SMEM_nv, "nv");
  if (Field(fld::SMEM_soe) && Field(fld::SMEM_imm)) text_->Add(" offset:0x%x", offset);
}

// ---- Vector arithmetic

void InstPrinter::PrintVector() {
  // The short forms imply vcc: no field names it, so its number is given here for the results of
  // compares and for carries in and out.
  constexpr uint32_t kVcc = 106;
  const HwFormat format = decoded_.format;
  const bool compares = format == HwFormat::VOPC;
  uint32_t code0 = Field(HwFieldAt(format, S0));
  // These two codes aren't sources. They say that the second word holds SDWA or DPP fields, among
  // them the real first source, which replaces code0 below.
  const bool parts = family_ >= 4 && code0 == 249, lanes = family_ >= 4 && code0 == 250;

  if (compares) {
    bool elsewhere = parts && Extra(fld::SDWA_sd);
    Scalar(elsewhere ? Extra(fld::SDWA_sdst) : kVcc, 2);
  } else {
    uint32_t vdst = Field(HwFieldAt(format, D0));
    if (row_->result == HwScalar) Scalar(vdst, 1);
    else if (row_->result) Vector(vdst, row_->result);
    if (row_->carryOut) Scalar(kVcc, 2);
  }

  Modifiers modifiers[2] = {};
  if (parts) {
    modifiers[0] = {Extra(fld::SDWA_src0_neg) != 0, Extra(fld::SDWA_src0_abs) != 0, Extra(fld::SDWA_src0_sext) != 0};
    modifiers[1] = {Extra(fld::SDWA_src1_neg) != 0, Extra(fld::SDWA_src1_abs) != 0, Extra(fld::SDWA_src1_sext) != 0};
    // Source takes vector registers from 256 up, so 256 is added unless s0 marks a scalar: src0 5
    // becomes 261, which is v5.
    code0 = Extra(fld::SDWA_src0) + (Extra(fld::SDWA_s0) ? 0 : 256);
  } else if (lanes) {
    modifiers[0] = {Extra(fld::DPP_src0_neg) != 0, Extra(fld::DPP_src0_abs) != 0, false};
    modifiers[1] = {Extra(fld::DPP_src1_neg) != 0, Extra(fld::DPP_src1_abs) != 0, false};
    code0 = Extra(fld::DPP_src0) + 256;
  }
  bool second = false;                           // the field of the second vector register is used
  // i counts operands, not fields, and a literal uses up no register field: with the sources 1,
  // HwLiteral, 1 the operands come from the first source field, the second word and the second
  // source field.
  for (uint32_t i = 0; i < 3 && row_->sources[i]; ++i) {
    uint8_t source = row_->sources[i];
    if (source == HwLiteral) {
      Constant(HwLiteral, 0);
    } else if (!second && i == 0) {
      Source(code0, source == HwScalar ? 1 : source, modifiers[0]);
    } else {
      uint32_t code = Field(HwFieldAt(format, S1));
      bool scalar = source == HwScalar || (parts && Extra(fld::SDWA_s1));
      Source(scalar ? code : code + 256, source == HwScalar ? 1 : source, modifiers[1]);
      second = true;
    }
  }
  if (row_->carryIn) Scalar(kVcc, 2);
  if (parts) PrintParts();
  if (lanes) PrintLanes();
}

void InstPrinter::PrintParts() {
  constexpr const char* kParts[] = {"BYTE_0", "BYTE_1", "BYTE_2", "BYTE_3", "WORD_0", "WORD_1"};
  constexpr const char* kUnused[] = {"", "UNUSED_SEXT", "UNUSED_PRESERVE"};
  const bool compares = decoded_.format == HwFormat::VOPC;
  const char* space = family_ >= 6 && decoded_.format != HwFormat::VOP2 ? " " : "";
  auto part = [&](const char* name, uint32_t value) {
    if (value < 6) text_->Add(" %s:%s%s", name, space, kParts[value]);
  };
  if (!compares || family_ < 7) {
    if (Extra(fld::SDWA_clamp)) text_->Add(" clamp");
    uint32_t omod = Extra(fld::SDWA_omod), unused = Extra(fld::SDWA_dst_unused);
    if (omod) text_->Add("%s", omod == 1 ? " mul:2" : omod == 2 ? " mul:4" : " div:2");
    part("dst_sel", Extra(fld::SDWA_dst_sel));
    if (unused == 1 || unused == 2) text_->Add(" dst_unused:%s%s", space, kUnused[unused]);
  }
  part("src0_sel", Extra(fld::SDWA_src0_sel));
  if (decoded_.format != HwFormat::VOP1) part("src1_sel", Extra(fld::SDWA_src1_sel));
}

void InstPrinter::PrintLanes() {
  // Below 0x100 these are four numbers of 2 bits each: 0x1B gives [3,2,1,0]. From 0x101 to 0x12F
  // the low 4 bits are the distance, 0x113 being row_shr:3. A distance of 0 falls through to the
  // list and is printed as invalid; above 0x143 no control is printed.
  uint32_t control = Extra(fld::DPP_dpp_ctrl), n = control & 15;
  if (control < 0x100)
    text_->Add(" quad_perm:[%u,%u,%u,%u]", control & 3, control >> 2 & 3, control >> 4 & 3, control >> 6 & 3);
  else if (n && control < 0x130)
    text_->Add(" row_%s:%u", control < 0x110 ? "shl" : control < 0x120 ? "shr" : "ror", n);
  else if (control <= 0x143) switch (control) {
    case 0x130: text_->Add(" wave_shl:1"); break;
    case 0x134: text_->Add(" wave_rol:1"); break;
    case 0x138: text_->Add(" wave_shr:1"); break;
    case 0x13C: text_->Add(" wave_ror:1"); break;
    case 0x140: text_->Add(" row_mirror"); break;
    case 0x141: text_->Add(" row_half_mirror"); break;
    case 0x142: text_->Add(" row_bcast:15"); break;
    case 0x143: text_->Add(" row_bcast:31"); break;
    default: text_->Add(" invalid sel:%u", control);
  }
  if (Extra(fld::DPP_bank_mask) != 15) text_->Add(" bank_mask:0x%x", Extra(fld::DPP_bank_mask));
  if (Extra(fld::DPP_row_mask) != 15) text_->Add(" row_mask:0x%x", Extra(fld::DPP_row_mask));
  // The same set bit is written as 1 in family 7 and as 0 in the others.
  if (Extra(fld::DPP_bound_ctrl)) text_->Add(" bound_ctrl:%u", family_ == 7);
}

// The long form. " vop3" says that the short one would have done.
void InstPrinter::PrintLong() {
  constexpr uint32_t kVcc = 106;
  constexpr fld::Field kSources[3] = {fld::VOP3_src0, fld::VOP3_src1, fld::VOP3_src2};
  const uint32_t neg = Field(fld::VOP3_neg), abs = row_->carryOut ? 0 : Field(fld::VOP3_abs);
  const uint32_t omod = Field(fld::VOP3_omod), vdst = Field(fld::VOP3_vdst);
  const bool clamp = !row_->carryOut && Field(fld::VOP3_clamp);
  // Collects the reasons for the long form: no short one exists, a modifier is set, a mask isn't
  // in vcc, or a source after the first is a scalar or a constant. Operands v1, v2, v3 without
  // modifiers leave it false; s5 in place of v3 makes it true.
  bool needed = decoded_.ownFormat == HwFormat::VOP3 || neg || abs || omod || clamp;

  if (row_->result == HwLaneMask) Scalar(vdst, 2), needed |= vdst != kVcc;
  else if (row_->result == HwScalar) Scalar(vdst, 1);
  else if (row_->result) Vector(vdst, row_->result);
  if (row_->carryOut) Scalar(Field(fld::VOP3_sdst), 2), needed |= Field(fld::VOP3_sdst) != kVcc;

  auto modifiers = [&](uint32_t i) { return Modifiers{(neg >> i & 1) != 0, (abs >> i & 1) != 0, false}; };
  uint32_t sources = 0;
  if (row_->interpolation) {
    uint32_t attribute = Field(fld::VOP3_src0);
    if (row_->sources[0] == HwParameter) Parameter(Field(fld::VOP3_src1));
    else Source(Field(fld::VOP3_src1), 1, modifiers(1));
    // src0 holds the attribute in bits 0 to 5, the channel in 6 and 7 and the half from 8 on:
    // 0x145 is attr5.y with high.
    Attribute(attribute, attribute >> 6);
    if (row_->sources[2]) Source(Field(fld::VOP3_src2), 1, modifiers(2));
    if (attribute >> 8) text_->Add(" high");
    sources = 3;
  }
  for (; sources < 3 && row_->sources[sources]; ++sources) {
    uint8_t source = row_->sources[sources];
    scalarSeen_ = false;
    Source(Field(kSources[sources]), source == HwScalar ? 1 : source, modifiers(sources));
    needed |= scalarSeen_ && sources > 0;
  }
  if (row_->carryIn) {
    // The mask coming in lies in the first source field that the row leaves free, so a row with
    // carryIn may have two sources at most. It then counts as a source for the modifiers below.
    Scalar(Field(kSources[sources]), 2);
    needed |= Field(kSources[sources++]) != kVcc;
  }
  // Bit 3 is for the result and comes last; with fewer than three sources bit 2 is skipped. For
  // two sources 8 gives op_sel:[0,0,1].
  if (uint32_t halves = Field(fld::VOP3_op_sel)) {
    if (sources < 3) text_->Add(" op_sel:[%u,%u,%u]", halves & 1, halves >> 1 & 1, halves >> 3);
    else text_->Add(" op_sel:[%u,%u,%u,%u]", halves & 1, halves >> 1 & 1, halves >> 2 & 1, halves >> 3);
    needed = true;
  }
  if (omod) text_->Add("%s", omod == 1 ? " mul:2" : omod == 2 ? " mul:4" : " div:2");
  if (clamp) text_->Add(" clamp");
  for (uint32_t i = sources; i < 3 && family_ >= 4; ++i) {   // modifiers of sources that aren't there
    if (neg >> i & 1) text_->Add(" neg%u", i);
    if (abs >> i & 1) text_->Add(" abs%u", i);
  }
  if (!needed) text_->Add(" vop3");
}

void InstPrinter::PrintPacked() {
  constexpr fld::Field kSources[3] = {fld::VOP3P_src0, fld::VOP3P_src1, fld::VOP3P_src2};
  Vector(Field(fld::VOP3P_vdst), row_->result);
  uint32_t sources = 0;
  for (; sources < 3 && row_->sources[sources]; ++sources) Source(Field(kSources[sources]), row_->sources[sources]);
  auto bits = [&](const char* name, uint32_t value) {
    text_->Add(" %s:[%u,%u", name, value & 1, value >> 1 & 1);
    if (sources > 2) text_->Add(",%u", value >> 2 & 1);
    text_->Add("]");
  };
  uint32_t high = Field(fld::VOP3P_op_sel_hi) | Field(fld::VOP3P_op_sel_hi2) << 2;
  if (Field(fld::VOP3P_op_sel)) bits("op_sel", Field(fld::VOP3P_op_sel));
  if (high != 7) bits("op_sel_hi", high);
  if (Field(fld::VOP3P_neg_lo)) bits("neg_lo", Field(fld::VOP3P_neg_lo));
  if (Field(fld::VOP3P_neg_hi)) bits("neg_hi", Field(fld::VOP3P_neg_hi));
  Flag(fld::VOP3P_clamp, "clamp");
}

void InstPrinter::PrintInterpolation() {
  Vector(Field(fld::VINTRP_vdst), 1);
  if (row_->sources[0] == HwParameter) Parameter(Field(fld::VINTRP_vsrc));
  else Vector(Field(fld::VINTRP_vsrc), 1);
  Attribute(Field(fld::VINTRP_attr), Field(fld::VINTRP_attrchan));
}

// ---- Memory

void InstPrinter::PrintDataShare() {
  constexpr fld::Field kSources[3] = {fld::DS_addr, fld::DS_data0, fld::DS_data1};
  if (row_->result) Vector(Field(fld::DS_vdst), row_->result);
  // A 0 among these sources doesn't end the list, since each has a field of its own: data0 is
  // listed even when the row has no addr.
  for (uint32_t i = 0; i < 3; ++i)
    if (row_->sources[i]) Vector(Field(kSources[i]), row_->sources[i]);
  if (row_->twoOffsets) {
    if (Field(fld::DS_offset0)) text_->Add(" offset0:%u", Field(fld::DS_offset0));
    if (Field(fld::DS_offset1)) text_->Add(" offset1:%u", Field(fld::DS_offset1));
  } else if (Field(fld::DS_offset)) {
    text_->Add(" offset:%u", Field(fld::DS_offset));
  }
  Flag(fld::DS_gds, "gds");
}

void InstPrinter::PrintBuffer() {
  const bool typed = decoded_.format == HwFormat::MTBUF;
#define FIELD(name) Field(typed ? fld::MTBUF_##name : fld::MUBUF_##name)
  uint32_t data = row_->sources[0] ? row_->sources[0] : row_->result;
  if (!data && !row_->noData) return;                        // caches
  if (!row_->noData) {
    // offen and idxen take one address register each, addr64 two. With none of them vaddr is still
    // listed, as one register. tfe adds a register to the data.
    uint32_t address = FIELD(offen) + FIELD(idxen) + 2 * FIELD(addr64);
    Vector(FIELD(vdata), data + FIELD(tfe));
    Vector(FIELD(vaddr), address ? address : 1);
  }
  Scalar(4 * FIELD(srsrc), 4);
  Source(FIELD(soffset), 1);
  if (FIELD(offen)) text_->Add(" offen");
  if (FIELD(idxen)) text_->Add(" idxen");
  if (FIELD(offset)) text_->Add(" offset:%u", FIELD(offset));
  if (FIELD(glc)) text_->Add(" glc");
  if (FIELD(slc)) text_->Add(" slc");
  if (FIELD(addr64)) text_->Add(" addr64");
  if (!typed) Flag(fld::MUBUF_lds, "lds");
  if (FIELD(tfe)) text_->Add(" tfe");
#undef FIELD
  if (!typed) return;
  uint32_t dfmt = Field(fld::MTBUF_dfmt), nfmt = Field(fld::MTBUF_nfmt);
  if (dfmt == 1 && nfmt == 0) return;
  auto named = [this](HwNameKind kind, uint32_t code) {
    if (const char* name = HwName(family_, kind, code)) text_->Add("%s", name);
    else text_->Add("%u", code);
  };
  text_->Add(" format:[");
  if (dfmt != 1) named(HwNameKind::DataFormat, dfmt);
  if (dfmt != 1 && nfmt) text_->Add(",");
  if (nfmt) named(HwNameKind::NumberFormat, nfmt);
  text_->Add("]");
}

void InstPrinter::PrintImage() {
  // Each channel takes one register: mask 0xB gives three, and one more with tfe. An empty mask
  // still lists one.
  uint32_t channels = Field(fld::MIMG_dmask), data = __builtin_popcount(channels);
  bool small = Field(fld::MIMG_r128);
  Vector(Field(fld::MIMG_vdata), (data ? data : 1) + Field(fld::MIMG_tfe));
  Vector(Field(fld::MIMG_vaddr), 4);
  Scalar(4 * Field(fld::MIMG_srsrc), small ? 4 : 8);
  // No field of the row is asked about a sampler; the name decides. Comparing just the first
  // letters covers the variants too: image_load_mip is seen as a load.
  if (!row_->store && !row_->atomic && strncmp(row_->name, "image_load", 10) && strncmp(row_->name, "image_get_res", 13))
    Scalar(4 * Field(fld::MIMG_ssamp), 4);
  if (channels != 1) text_->Add(" dmask:0x%x", channels);
  Flag(fld::MIMG_unorm, "unorm");
  Flag(fld::MIMG_glc, "glc");
  Flag(fld::MIMG_slc, "slc");
  if (small) text_->Add(" r128");
  Flag(fld::MIMG_a16, "a16");
  Flag(fld::MIMG_tfe, "tfe");
  Flag(fld::MIMG_lwe, "lwe");
  Flag(fld::MIMG_da, "da");
  Flag(fld::MIMG_d16, "d16");
}

void InstPrinter::PrintExport() {
  uint32_t target = Field(fld::EXP_target), enabled = Field(fld::EXP_en);
  constexpr fld::Field kSources[4] = {fld::EXP_vsrc0, fld::EXP_vsrc1, fld::EXP_vsrc2, fld::EXP_vsrc3};
  Next();
  if (target < 8) text_->Add("mrt%u", target);
  else if (target == 8) text_->Add("mrtz");
  else if (target == 9) text_->Add("null");
  else if (target >= 12 && target < 16) text_->Add("pos%u", target - 12);
  else if (target >= 32) text_->Add("param%u", target - 32);
  else text_->Add("invalid_target_%u", target);
  // Four places are listed, those not enabled as off. Compressed exports have two channels in a
  // register, so places 0 and 1 show vsrc0, 2 and 3 vsrc1.
  for (uint32_t i = 0; i < 4; ++i)
    if (enabled >> i & 1) Vector(Field(kSources[Field(fld::EXP_compr) ? i / 2 : i]), 1);
    else Next(), text_->Add("off");
  Flag(fld::EXP_done, "done");
  Flag(fld::EXP_compr, "compr");
  Flag(fld::EXP_vm, "vm");
}

void InstPrinter::PrintFlat() {
  const bool flat = decoded_.format == HwFormat::FLAT, scratch = decoded_.format == HwFormat::SCRATCH;
  const uint32_t data = row_->sources[0], saddr = Field(fld::FLAT_saddr);
  // 127 in saddr means no scalar address. Atomics give back a value only with glc.
  const bool based = !flat && saddr != 127, returns = row_->result && (!row_->atomic || Field(fld::FLAT_glc));
  if (returns) Vector(Field(fld::FLAT_vdst), row_->result + Field(fld::FLAT_tfe));
  // Global instructions list one vector register with a scalar pair, or a vector pair alone: "v2,
  // s[4:5]" or "v[2:3], off". Scratch uses one of the two: "off, s4" or "v2, off". Flat lists just
  // the vector pair.
  if (scratch && based) Next(), text_->Add("off");
  else Vector(Field(fld::FLAT_addr), based || scratch ? 1 : 2);
  if (data) Vector(Field(fld::FLAT_data), data);
  if (!flat) {
    if (based) Scalar(saddr, scratch ? 1 : 2);
    else Next(), text_->Add("off");
  }
  int32_t offset = Field(fld::FLAT_offset);
  // Shifting up and back down extends the sign of 13 bits: 0x1FFF becomes -1. Plain flat
  // instructions keep the unsigned field above.
  if (!flat) offset = int32_t(Field(fld::FLAT_offset13) << 19) >> 19;
  if (offset) text_->Add(" inst_offset:%d", offset);
  Flag(fld::FLAT_glc, "glc");
  Flag(fld::FLAT_slc, "slc");
  Flag(fld::FLAT_lds, "lds");
  Flag(fld::FLAT_nv, "nv");
  Flag(fld::FLAT_tfe, "tfe");
}

uint32_t InstPrinter::Print(uint32_t at) {
  at_ = at;
  operands_ = 0;
  scalarSeen_ = false;
  decoded_ = DecodeHwInst(family_, code_[at]);
  row_ = &kHwInsts[decoded_.inst];
  literal_ = at + 1 < count_ ? code_[at + 1] : 0;
  words_ = code_[at] | uint64_t(literal_) << 32;
  if (decoded_.format == HwFormat::Count) {
    text_->Add("  invalid_%08x ", code_[at]);
  } else if (decoded_.inst == hw::none) {
    text_->Add("  %s_invalid_%u ", kHwFormats[uint32_t(decoded_.format)].name, decoded_.number);
    text_->PadTo(16);
  } else {
    text_->Add("  %s ", row_->name);
    text_->PadTo(16);
    switch (decoded_.format) {
      case HwFormat::SOP1: case HwFormat::SOP2: case HwFormat::SOPC: PrintScalar(); break;
      case HwFormat::SOPK: case HwFormat::SOPP: PrintScalarConstant(); break;
      case HwFormat::SMEM: PrintScalarMemory(); break;
      case HwFormat::VOP1: case HwFormat::VOP2: case HwFormat::VOPC: PrintVector(); break;
      case HwFormat::VOP3: PrintLong(); break;
      case HwFormat::VOP3P: PrintPacked(); break;
      case HwFormat::VINTRP: PrintInterpolation(); break;
      case HwFormat::DS: PrintDataShare(); break;
      case HwFormat::MUBUF: case HwFormat::MTBUF: PrintBuffer(); break;
      case HwFormat::MIMG: PrintImage(); break;
      case HwFormat::EXP: PrintExport(); break;
      case HwFormat::FLAT: case HwFormat::GLOBAL: case HwFormat::SCRATCH: PrintFlat(); break;
      case HwFormat::Count: break;
    }
  }
  uint64_t address = uint64_t(at) * 4;
  if (family_ == 1) text_->PadTo(60), text_->Add("// %08X: %08X", uint32_t(address), code_[at]);
  else text_->PadTo(56), text_->Add("// %04X%08X: %08X", uint32_t(address >> 32), uint32_t(address), code_[at]);
  // When the code ends in the middle of an instruction, just the first word is printed and
  // counted, so the caller's loop stops at the end.
  bool second = decoded_.words > 1 && at + 1 < count_;
  if (second) text_->Add(" %08X", code_[at + 1]);
  text_->Add("\n");
  return second ? 2 : 1;
}

// ---- A program

struct Outline {
  std::set<uint64_t> labels;         // words that branches go to; those before the program come last
  uint32_t end = 0;                  // without the zeros that fill its last line
};
Outline FindOutline(uint32_t family, const uint32_t* code, uint32_t words) {
  Outline outline;
  for (uint32_t at = 0; at < words;) {
    HwDecoded inst = DecodeHwInst(family, code[at]);
    if (kHwInsts[inst.inst].branch) outline.labels.insert(uint64_t(at) + 1 + int64_t(int16_t(code[at])));
    at += inst.words;
    // end moves behind each instruction whose first word isn't 0. Zeros in between stay, those at
    // the end go: one instruction of one word and then two zeros gives 1. The limit is for a last
    // instruction whose second word would lie beyond the code.
    if (code[at - inst.words]) outline.end = at < words ? at : words;
  }
  return outline;
}

}  // namespace

std::string ListMachineCode(uint32_t family, const uint32_t* code, uint32_t words, const char* name, ListedKind kind) {
  if (!words) return "";
  if (family < 1 || family > 7) family = family > 7 ? 7 : 1;
  Text text;
  text.Add("shader ");
  text.all += name;
  text.Add("\n  asic(%s)\n  type(%cS)\n", ChipName(family), "PVGEHLC"[kind]);
  if (kind == ListedPixel) text.PadTo(60), text.Add("// s_ps_state in s0\n");
  if (kind == ListedHull) text.PadTo(60), text.Add("// s_tf_base in s0\n");
  text.Add("\n");

  const Outline outline = FindOutline(family, code, words);
  auto label = outline.labels.begin();
  auto labelsTo = [&](uint64_t at) {
    // The set is sorted and label only moves on, so each is printed once. A target inside an
    // instruction of two words, say 5 in one that begins at 4, appears before the next line.
    for (; label != outline.labels.end() && *label <= at; ++label) text.Add("label_%04llX:\n", (unsigned long long)*label);
  };
  InstPrinter printer(&text, family, code, outline.end);
  for (uint32_t at = 0; at < outline.end;) {
    labelsTo(at);
    at += printer.Print(at);
  }
  // What is left are targets at or behind the end and those before the program.
  labelsTo(~uint64_t(0));
  text.Add("end\n");
  return text.all;
}

bool PrintMachineCode(void* printHandle, const SCPrintCallback* print, uint32_t family, const uint32_t* code,
                      uint32_t bytes, const char* title, ListedKind kind) {
  if (!code || !bytes) return false;
  if (title) ClientPrintf(printHandle, print, "", "; -------- Disassembly of %s --------------------\n", title);
  else ClientPrintf(printHandle, print, "", "; -------- Disassembly --------------------\n");
  ClientPrintf(printHandle, print, "", "%s", ListMachineCode(family, code, bytes / 4, title ? title : "main", kind).c_str());
  return true;
}

void PrintStageCode(void* printHandle, const SCPrintCallback* print, uint32_t family, const SCShaderOutput* output,
                    const uint32_t* code, const uint32_t* copyShader) {
  const uint32_t header = output->objectHeaderByteSize;
  auto list = [&](const uint32_t* program, uint32_t bytes, const char* title, const char* tag, ListedKind kind) {
    // The length includes the header, which lies in front of the code: 96 bytes with a header of
    // 32 leave 64, from word 8 on. A program that is null or shorter than its header is skipped;
    // one of a header alone prints nothing either.
    if (!program || bytes < header) return;
    if (PrintMachineCode(printHandle, print, family, program + header / 4, bytes - header, title, kind))
      ClientPrintf(printHandle, print, tag, "\n");
  };
  constexpr ListedKind kKinds[] = {ListedVertex, ListedPixel, ListedGeometry, ListedCompute, ListedHull, ListedVertex};
  ListedKind kind = output->shaderKind < 6 ? kKinds[output->shaderKind] : ListedGeometry;
  list(code, output->codeLenInByte, nullptr, "", kind);
  // The cast checks nothing: whoever passes a copy shader with a kind listed as geometry must pass
  // an SCShaderOutputGS as output.
  if (kind == ListedGeometry && copyShader)
    list(copyShader, static_cast<const SCShaderOutputGS*>(output)->geometry.copyShader.codeLenInByte, "Copy_Shader", "cs",
         ListedVertex);
}

}  // namespace sc
