/*
 * Writes one decoded instruction as text: its name, its operands separated by commas, then its
 * modifiers. Print stores the instruction in members and hands over to the method for its format,
 * which reads fields and picks operands by the table row in inst_. Nearly all operands go through
 * Operand, which decides by the row's entry and the field's kind how a value is written. Some
 * state passes between these steps: channel_ must be set before an attribute is printed, and
 * scalarSource_ tells LongVector what Source has just met. The line is left open at the end.
 */
#include "sc/isa_asm/print_inst.h"

#include <algorithm>

#include "sc/core/opcode_table.h"

namespace sc {

namespace {

// Indexed by the omod field; 0 leaves the result unscaled and prints nothing.
constexpr const char* kScales[] = {"", " mul:2", " mul:4", " div:2"};

}  // namespace

void tk4_inst_printer::Print(const HwDecoded& code, uint64_t words, uint32_t next) {
  code_ = code;
  words_ = words;
  // Behind a format of four bytes the upper half of words is what follows the instruction, a
  // literal if there is one. Formats of eight bytes fill words themselves, so they get 0.
  literal_ = HwBytes(family_, code.format) == 4 ? words >> 32 : 0;
  // Branch offsets count from the instruction that follows, so HwLabel adds them to this.
  next_ = next;
  operands_ = 0;
  scalarSource_ = false;

  if (code.inst != hw::none) {
    inst_ = &kHwInsts[code.inst];
    out_ << "  " << inst_->name << ' ';
  } else {
    // The made-up row is kept in a member, since inst_ has to stay valid while the operands are
    // printed.
    unknown_ = UnknownInst();
    inst_ = &unknown_;
    out_ << "  " << FormatName() << "_invalid_" << code.number << ' ';
  }
  // Operands begin at column 16 of the line; behind a longer name there is still a gap.
  out_.Pad(16);

  switch (code.format) {
    case HwFormat::SOP1: case HwFormat::SOP2: case HwFormat::SOPC: case HwFormat::SOPP: return InOrder();
    case HwFormat::SOPK: return ScalarConstant();
    case HwFormat::SMEM: return ScalarMemory();
    case HwFormat::VOP1: case HwFormat::VOP2: case HwFormat::VOPC: return ShortVector();
    case HwFormat::VOP3: return LongVector();
    case HwFormat::VOP3P: return PackedVector();
    // The attribute operand prints its channel from channel_, so this has to come before InOrder.
    case HwFormat::VINTRP: channel_ = Get(fld::VINTRP_attrchan); return InOrder();
    case HwFormat::DS: return DataShare();
    case HwFormat::MUBUF: case HwFormat::MTBUF: return Buffer();
    case HwFormat::MIMG: return Image();
    case HwFormat::EXP: return Export();
    case HwFormat::FLAT: case HwFormat::GLOBAL: case HwFormat::SCRATCH: return Flat();
    case HwFormat::Count: break;
  }
}

// Decided by the kind of the opcode the instruction stands for. One without such an opcode is
// taken to have no sampler, and the table isn't asked for it.
bool tk4_takes_sampler(const HwInstRow& inst) {
  if (inst.opcode == op::NONE) return false;
  const SCInstKind kind = SCOpcodeTable::Get(inst.opcode).kind;
  return kind == SCInstKind::ImageSample || kind == SCInstKind::ImageGather4 || kind == SCInstKind::ImageGather8;
}

// An instruction that no chip has: all that its format has places for, as single registers.
HwInstRow tk4_inst_printer::UnknownInst() const {
  // Starts from the row for no instruction and fills in operands by format. It goes by ownFormat,
  // which can differ from format when a short instruction is written in the long form.
  HwInstRow inst = kHwInsts[hw::none];
  const HwFormat format = code_.ownFormat;
  // True becomes 1, which as a source means a single register.
  for (uint32_t i = 0; i < 3; ++i) inst.sources[i] = HwFieldAt(format, HwPlace(S0 + i)) != fld::Count;
  inst.result = format != HwFormat::SOPC && format != HwFormat::SOPP;
  // Comparisons write a mask of lanes instead of a register, so this replaces the 1 set just
  // before.
  if (format == HwFormat::VOPC) inst.result = HwLaneMask;
  // These formats hold a constant in the place of their first source; it would otherwise be
  // printed as a register.
  if (format == HwFormat::SOPK || format == HwFormat::SOPP) inst.sources[0] = HwConstant16;
  if (format == HwFormat::VINTRP) inst.sources[1] = HwAttribute;
  return inst;
}

const char* tk4_inst_printer::FormatName() const {
  switch (code_.format) {
    // The same format has two names, depending on whether the family encodes it in four bytes or
    // eight.
    case HwFormat::SMEM: return HwBytes(family_, HwFormat::SMEM) == 4 ? "SMRD" : "SMEM";
    case HwFormat::GLOBAL: case HwFormat::SCRATCH: return "FLAT";
    default: return kHwFormats[uint32_t(code_.format)].name;
  }
}

// ---- Operands

void tk4_inst_printer::Operand(fld::Field field, uint32_t what, SourceModifiers modifiers) {
  Operand(kHwFields[field].kind, Get(field), what, modifiers);
}

// The value of what is either one of the special meanings, handled first, or the number of
// registers. In the latter case the field's kind tells which registers the value counts.
void tk4_inst_printer::Operand(HwFieldKind kind, uint32_t value, uint32_t what, SourceModifiers modifiers) {
  Separate();
  switch (what) {
    case HwLiteral: {
      // Where the chip has it so, a literal for a result of size 2 gets four digits. That is a
      // minimum: a larger value is still written in full.
      const bool half = asic_.Has(tk4_asic::LiteralsBySize) && inst_->opcode != op::NONE &&
                        SCOpcodeTable::Get(inst_->opcode).dstSize == 2;
      out_ << "0x" << hex{literal_, half ? 4u : 8u};
      return;
    }
    case HwConstant4: out_ << "0x" << hex{value, 1}; return;
    case HwConstant16: out_ << "0x" << hex{value, 4}; return;
    case HwRegisterPart: return RegisterPart(value);
    case HwLabel: {
      // The offset is signed: with next_ at 0x10, 0xFFFC is −4 and gives label_000C.
      uint32_t target = next_ + int16_t(value);
      out_ << "label_" << HEX{asic_.Has(tk4_asic::ShortAddresses) ? target : target & 0xFFFF, 4};
      return;
    }
    case HwWaits: return Waits(value);
    case HwMessage: return Message(value);
    case HwParameter:
      if (value < 3) out_ << (value == 0 ? "p10" : value == 1 ? "p20" : "p0");
      else out_ << "invalid_param_" << value;
      return;
    // The low six bits are the attribute's number. Its channel isn't part of the value and comes
    // from channel_.
    case HwAttribute:
      if (modifiers.negate) out_ << '-';
      if (modifiers.absolute) out_ << "abs(";
      out_ << "attr" << (value & 63) << '.' << "xyzw"[channel_];
      if (modifiers.absolute) out_ << ')';
      return;
    // Restoring the flag keeps this operand from counting as a scalar source, which LongVector
    // would take as a reason for the long form.
    case HwScalar: {
      const bool seen = scalarSource_;   // the short form has it as well
      Source(value, 1, modifiers);
      scalarSource_ = seen;
      return;
    }
    // A mask has one bit per lane and takes two scalar registers.
    case HwLaneMask: return Scalar(value, 2);
  }
  switch (kind) {
    // The field holds only the number of a vector register; adding HwFirstVector gives the code by
    // which Source tells it from a scalar one.
    case HwFieldKind::vgpr: return Source(HwFirstVector + value, what, modifiers);
    case HwFieldKind::src: case HwFieldKind::ssrc: return Source(value, what, modifiers);
    case HwFieldKind::sdst: return Scalar(value, what);
    // The field counts in pairs, so 2 means s4; quads likewise count in fours, so 3 means s12.
    case HwFieldKind::pair: return Scalar(2 * value, what);
    case HwFieldKind::quad: return Scalar(4 * value, what);
    case HwFieldKind::number: out_ << value; return;
  }
}

// Of a vector instruction: vector registers, or a scalar one.
void tk4_inst_printer::Result(fld::Field field) {
  // The result's field is then read as the code of a scalar register, whatever kind the field has
  // otherwise.
  if (inst_->result == HwScalar) Operand(HwFieldKind::sdst, Get(field), 1);
  else Operand(field, inst_->result);
}

// The end is included: 2 registers from 4 are v[4:5].
void tk4_inst_printer::Registers(char letter, uint32_t first, uint32_t count) {
  if (count < 2) out_ << letter << first;
  else out_ << letter << '[' << first << ':' << first + count - 1 << ']';
}

// Scalar registers, by name where they have one: s[4:5], vcc, [m0,invalid_125].
void tk4_inst_printer::Scalar(uint32_t code, uint32_t count) {
  // A pair may have a name of its own, which goes before naming its two halves.
  if (count == 2)
    if (const char* pair = HwName(family_, HwNameKind::RegisterPair, code)) {
      out_ << pair;
      return;
    }
  // The first register decides for the group: if it has no name, the group is written as a range
  // of s registers. Otherwise each one is named, and those without a name are marked.
  if (!HwName(family_, HwNameKind::Register, code)) return Registers('s', code, count);
  for (uint32_t i = 0; i < count; ++i) {
    if (count > 1) out_ << (i ? ',' : '[');
    if (const char* name = HwName(family_, HwNameKind::Register, code + i)) out_ << name;
    else out_ << "invalid_" << code + i;
  }
  if (count > 1) out_ << ']';
}

// Constants share the range of codes with the scalar registers, so their names are tried first.
void tk4_inst_printer::ScalarOrConstant(uint32_t code, uint32_t count) {
  if (const char* constant = HwName(family_, HwNameKind::Constant, code)) out_ << constant;
  else Scalar(code, count);
}

// The modifiers nest in a fixed order, as in sext(-abs(v1)), and the parentheses are closed below
// in reverse.
void tk4_inst_printer::Source(uint32_t code, uint32_t count, SourceModifiers modifiers) {
  if (modifiers.signExtend) out_ << "sext(";
  if (modifiers.negate) out_ << '-';
  if (modifiers.absolute) out_ << "abs(";
  if (code >= HwFirstVector) {
    Registers('v', code - HwFirstVector, count);
  } else if (code == HwLiteralFollows) {
    out_ << "0x" << hex{literal_, 8};
  } else {
    ScalarOrConstant(code, count);
    // Set for inline constants as well as for registers, but not for vector registers or literals.
    scalarSource_ = true;
  }
  if (modifiers.absolute) out_ << ')';
  if (modifiers.signExtend) out_ << ')';
}

void tk4_inst_printer::NameOrNumber(HwNameKind kind, uint32_t code) {
  if (const char* name = HwName(family_, kind, code)) out_ << name;
  else out_ << code;
}

// hwreg(mode, 4, 8): 8 bits from bit 4.
void tk4_inst_printer::RegisterPart(uint32_t value) {
  out_ << "hwreg(";
  NameOrNumber(HwNameKind::HwRegister, HwGet(family_, fld::HWREG_id, value));
  // The size is stored less one, so 31 means 32 bits. Offset and size are left out when they cover
  // the whole register.
  uint32_t offset = HwGet(family_, fld::HWREG_offset, value), size = HwGet(family_, fld::HWREG_size, value) + 1;
  if (offset || size != 32) out_ << ", " << offset << ", " << size;
  out_ << ')';
}

void tk4_inst_printer::Message(uint32_t value) {
  const uint32_t id = HwGet(family_, fld::MESSAGE_id, value), operation = HwGet(family_, fld::MESSAGE_gs_op, value);
  const uint32_t stream = HwGet(family_, fld::MESSAGE_stream, value);
  constexpr uint32_t kSignal = 1, kRing = 2, kRingDone = 3;
  // Putting the three fields together again must give the value back. If it has bits outside of
  // them, names would hide these, so the number is printed instead.
  if (value != (HwPut(family_, fld::MESSAGE_id, id) | HwPut(family_, fld::MESSAGE_gs_op, operation) |
                HwPut(family_, fld::MESSAGE_stream, stream))) {
    out_ << "0x" << hex{value, 4};
    return;
  }
  out_ << "sendmsg(";
  NameOrNumber(HwNameKind::Message, id);
  // The operation is left out for kSignal if it and the stream are 0. With an operation of 0, the
  // two ring messages print it but no stream; any other combination prints all three.
  if (operation || stream || id != kSignal) {
    out_ << ", ";
    NameOrNumber(HwNameKind::GsOperation, operation);
    if (operation || stream || (id != kRing && id != kRingDone)) out_ << ", " << stream;
  }
  out_ << ')';
}

// vmcnt(0) & lgkmcnt(0): only those that are waited for, not those that may have any number outstanding.
void tk4_inst_printer::Waits(uint32_t value) {
  // Putting in all ones gives the mask of a field on this family, which is also the count that
  // stands for no waiting.
  auto all = [&](fld::Field field) { return uint32_t(HwPut(family_, field, ~0u)); };
  const uint32_t vector = all(fld::WAITS_vmcnt) | all(fld::WAITS_vmcnt_hi);
  const uint32_t exports = all(fld::WAITS_expcnt), scalar = all(fld::WAITS_lgkmcnt), any = vector | exports | scalar;
  // If every counter is at its maximum nothing would be printed below, so the number is given.
  // Zero and values with bits outside the counters are written as numbers too.
  if (!value || value & ~any || value == any) {
    out_ << "0x" << hex{value, 4};
    return;
  }
  const char* separator = "";
  auto print = [&](uint32_t mask, const char* name, uint32_t count) {
    // A counter at its maximum waits for nothing and is passed over.
    if ((value & mask) == mask) return;
    out_ << separator << name << '(' << count << ')';
    separator = " & ";
  };
  // The count may be split in two fields, the second holding the bits from 4 on: 5 and 1 make 21.
  print(vector, "vmcnt", HwGet(family_, fld::WAITS_vmcnt, value) | HwGet(family_, fld::WAITS_vmcnt_hi, value) << 4);
  print(exports, "expcnt", HwGet(family_, fld::WAITS_expcnt, value));
  print(scalar, "lgkmcnt", HwGet(family_, fld::WAITS_lgkmcnt, value));
}

// The ranges have gaps: 10, 11 and 16 to 31 are no targets. 14 is pos2 and 33 is param1.
void tk4_inst_printer::ExportTarget(uint32_t target) {
  if (target < 8) out_ << "mrt" << target;
  else if (target == 8) out_ << "mrtz";
  else if (target == 9) out_ << "null";
  else if (target >= 12 && target < 16) out_ << "pos" << target - 12;
  else if (target >= 32) out_ << "param" << target - 32;
  else out_ << "invalid_target_" << target;
}

// ---- Modifiers

void tk4_inst_printer::Flags(std::initializer_list<Flag> flags) {
  for (const Flag& flag : flags)
    if (Get(flag.field)) out_ << flag.text;
}

// " op_sel:[0,1]"
template <class... T>
void tk4_inst_printer::List(const char* name, T... values) {
  // The opening bracket serves as the first separator and is replaced by a comma after the first
  // value.
  out_ << name;
  char separator = '[';
  ((out_ << separator << uint32_t(values), separator = ','), ...);
  out_ << ']';
}

// ---- Scalar formats

void tk4_inst_printer::InOrder() {
  // Each operand is read from the field that the format has for its place; places the row leaves
  // at 0 are skipped, even between others.
  if (inst_->result) Operand(HwFieldAt(code_.format, D0), inst_->result);
  for (uint32_t i = 0; i < 3; ++i)
    if (inst_->sources[i]) Operand(HwFieldAt(code_.format, HwPlace(S0 + i)), inst_->sources[i]);
}

// One register, read or written, and a constant.
void tk4_inst_printer::ScalarConstant() {
  // The register is the result if there is one, otherwise the first source, and the other operand
  // moves up accordingly. The flag immediateFirst swaps the two fields, so that each operand is
  // still read from its own.
  const uint32_t first = inst_->result ? inst_->result : inst_->sources[0];
  const uint32_t second = inst_->sources[inst_->result ? 0 : 1];
  if (first) Operand(inst_->immediateFirst ? fld::SOPK_simm16 : fld::SOPK_sdst, first);
  if (second) Operand(inst_->immediateFirst ? fld::SOPK_sdst : fld::SOPK_simm16, second);
}

void tk4_inst_printer::ScalarMemory() {
  // Loads have their data as the result, stores as the second source. The one that is absent is 0,
  // so the larger is the number of registers.
  const uint32_t data = std::max(inst_->result, inst_->sources[1]), offset = Get(fld::SMEM_offset);
  const bool immediate = Get(fld::SMEM_imm), both = Get(fld::SMEM_soe);
  if (data) Operand(fld::SMEM_sdata, data);
  if (inst_->sources[0]) {
    Operand(fld::SMEM_sbase, inst_->sources[0]);
    Separate();
    // With both offsets the register stands here and the constant follows at the end as a
    // modifier.
    if (both) ScalarOrConstant(Get(fld::SMEM_soffset), 1);
    else if (immediate) out_ << "0x" << hex{offset, 2};
    else if (target_.CountsScalarOffsetsInDwords() && offset == HwLiteralFollows) out_ << "0x" << hex{literal_, 8};
    else Scalar(offset, 1);
  }
  Flags({{fld::SMEM_glc, " glc"}, {fld::SMEM_nv, " nv"}});
  if (both && immediate) out_ << " offset:0x" << hex{offset, 1};
}

// ---- Vector formats

// The first source may be a sign that another word follows, which says where it is and what happens to the operands.
void tk4_inst_printer::ShortVector() {
  // These two codes in the first source announce a second word, SDWA or DPP. The real first source
  // is then in that word.
  constexpr uint32_t kParts = 249, kLanes = 250;
  const uint32_t source = Get(HwFieldAt(code_.format, S0));
  // Targets without the feature have no such word, so there the code is treated as an ordinary
  // source.
  const bool parts = target_.GetSubDwordFeatures() && source == kParts,
             lanes = target_.GetDppFeatures() && source == kLanes;

  // These are the defaults of the plain short form: a comparison writes vcc, and only the first
  // source can be something other than a vector register.
  uint32_t first = source, lanesTo = HwVcc;
  HwFieldKind firstKind = HwFieldKind::src, secondKind = HwFieldKind::vgpr;
  SourceModifiers firstModifiers, secondModifiers;
  if (parts) {
    first = GetSecond(fld::SDWA_src0);
    // The field is the same for both register files; the flag s0 says that it names a scalar one.
    // Without it the number would be read as a vector register.
    firstKind = HasSecond(fld::SDWA_s0) ? HwFieldKind::src : HwFieldKind::vgpr;
    if (HasSecond(fld::SDWA_s1)) secondKind = HwFieldKind::src;
    // With sd set, a comparison names the registers for its mask instead of using vcc.
    if (HasSecond(fld::SDWA_sd)) lanesTo = GetSecond(fld::SDWA_sdst);
    firstModifiers = {HasSecond(fld::SDWA_src0_neg), HasSecond(fld::SDWA_src0_abs), HasSecond(fld::SDWA_src0_sext)};
    secondModifiers = {HasSecond(fld::SDWA_src1_neg), HasSecond(fld::SDWA_src1_abs), HasSecond(fld::SDWA_src1_sext)};
  } else if (lanes) {
    first = GetSecond(fld::DPP_src0);
    firstKind = HwFieldKind::vgpr;
    firstModifiers = {HasSecond(fld::DPP_src0_neg), HasSecond(fld::DPP_src0_abs)};
    secondModifiers = {HasSecond(fld::DPP_src1_neg), HasSecond(fld::DPP_src1_abs)};
  }

  if (inst_->result == HwLaneMask) Operand(HwFieldKind::sdst, lanesTo, HwLaneMask);
  else if (inst_->result) Result(HwFieldAt(code_.format, D0));
  // The short form has no field for the carry, so vcc is written both here and for the incoming
  // carry, which comes after the sources.
  if (inst_->carryOut) Operand(HwFieldKind::sdst, HwVcc, HwLaneMask);
  if (inst_->sources[0]) Operand(firstKind, first, inst_->sources[0], firstModifiers);
  for (uint32_t i = 1; i < 3; ++i)   // with a literal there are three, and two share the field
    if (inst_->sources[i]) Operand(secondKind, Get(HwFieldAt(code_.format, S1)), inst_->sources[i], secondModifiers);
  if (inst_->carryIn) Operand(HwFieldKind::sdst, HwVcc, HwLaneMask);

  // Modifiers from the second word come last, when every operand has been written.
  if (parts) PartsOfRegisters();
  if (lanes) OtherLanes();
}

void tk4_inst_printer::PartsOfRegisters() {
  constexpr const char* kParts[] = {"BYTE_0", "BYTE_1", "BYTE_2", "BYTE_3", "WORD_0", "WORD_1"};
  constexpr const char* kRest[] = {"", "UNUSED_SEXT", "UNUSED_PRESERVE"};
  const bool compares = code_.format == HwFormat::VOPC;
  // The spelling depends on the chip and, where it has a space, also on the format.
  const char* colon = asic_.Has(tk4_asic::SpacedSelectors) && code_.format != HwFormat::VOP2 ? ": " : ":";
  auto part = [&](const char* name, uint32_t selector) {
    // Only bytes and halves are named; a selector of 6 or more prints nothing.
    if (selector < 6) out_ << name << colon << kParts[selector];
  };
  // On families where comparisons have the sd field, they have no modifiers of the result to show
  // in that word.
  if (!compares || !HwWidth(family_, fld::SDWA_sd)) {
    if (GetSecond(fld::SDWA_clamp)) out_ << " clamp";
    out_ << kScales[GetSecond(fld::SDWA_omod)];
    part(" dst_sel", GetSecond(fld::SDWA_dst_sel));
    uint32_t rest = GetSecond(fld::SDWA_dst_unused);
    // A value of 0 isn't printed, and the test also keeps the index within kRest.
    if (rest == 1 || rest == 2) out_ << " dst_unused" << colon << kRest[rest];
  }
  part(" src0_sel", GetSecond(fld::SDWA_src0_sel));
  if (code_.format != HwFormat::VOP1) part(" src1_sel", GetSecond(fld::SDWA_src1_sel));
}

void tk4_inst_printer::OtherLanes() {
  const uint32_t control = GetSecond(fld::DPP_dpp_ctrl), amount = control & 15;
  // Two bits for each of four lanes, the lowest first: 0x1B gives [3,2,1,0].
  if (control < 0x100) {
    List(" quad_perm:", control & 3, control >> 2 & 3, control >> 4 & 3, control >> 6);
  } else if (control < 0x130 && amount) {
    out_ << (control < 0x110 ? " row_shl:" : control < 0x120 ? " row_shr:" : " row_ror:") << amount;
  } else {
    switch (control) {
      case 0x130: out_ << " wave_shl:1"; break;
      case 0x134: out_ << " wave_rol:1"; break;
      case 0x138: out_ << " wave_shr:1"; break;
      case 0x13C: out_ << " wave_ror:1"; break;
      case 0x140: out_ << " row_mirror"; break;
      case 0x141: out_ << " row_half_mirror"; break;
      case 0x142: out_ << " row_bcast:15"; break;
      case 0x143: out_ << " row_bcast:31"; break;
      default: if (control < 0x143) out_ << " invalid sel:" << control;
    }
  }
  // Both masks have four bits, and 15 enables everything, so only other values are worth printing.
  const uint32_t banks = GetSecond(fld::DPP_bank_mask), rows = GetSecond(fld::DPP_row_mask);
  if (banks != 15) out_ << " bank_mask:0x" << hex{banks, 1};
  if (rows != 15) out_ << " row_mask:0x" << hex{rows, 1};
  // The same bit is written as 1 or 0 depending on the chip; if it isn't set nothing is printed.
  if (GetSecond(fld::DPP_bound_ctrl)) out_ << (asic_.Has(tk4_asic::BoundControlOn) ? " bound_ctrl:1" : " bound_ctrl:0");
}

// Short instructions can also be written in the long format. A line says so, unless something in it shows that the
// short one wouldn't have done; halves of registers don't count.
void tk4_inst_printer::LongVector() {
  // The name is already written by now. Exchanging the row leaves the instruction without
  // operands, while its modifiers are still printed.
  if (inst_->noLongForm) {
    unknown_ = kHwInsts[hw::none];
    inst_ = &unknown_;
  }
  const bool interpolates = inst_->interpolation || code_.ownFormat == HwFormat::VINTRP;
  // An instruction with a carry out has its second result in place of the absolute bits, so these
  // count as 0. Clamp and op_sel are left out for the same instructions.
  const uint32_t negate = Get(fld::VOP3_neg), absolute = inst_->carryOut ? 0 : Get(fld::VOP3_abs);
  bool needed = code_.ownFormat == HwFormat::VOP3;
  // The short form can only use vcc for a mask, so any other register proves that the long form
  // was needed.
  auto mask = [&](fld::Field field) {
    Operand(field, HwLaneMask);
    if (Get(field) != HwVcc) needed = true;
  };

  if (inst_->result == HwLaneMask) mask(fld::VOP3_vdst);
  else if (inst_->result) Result(fld::VOP3_vdst);
  if (inst_->carryOut) mask(fld::VOP3_sdst);

  constexpr fld::Field kSources[3] = {fld::VOP3_src0, fld::VOP3_src1, fld::VOP3_src2};
  const uint32_t attribute = Get(fld::VOP3_src0);
  // An interpolating instruction packs its attribute into src0: the number in the low six bits,
  // the channel in the next two, and the choice of the upper half above them.
  const bool upperHalf = interpolates && attribute >> 8;
  if (interpolates) channel_ = attribute >> 6 & 3;
  uint32_t count = 0;
  for (; count < 3 && inst_->sources[count]; ++count) {
    // The attribute is in src0 but comes second in the row, so the first two fields are exchanged.
    // The modifier bits belong to the fields and are looked up by at, not by count.
    const uint32_t at = interpolates && count < 2 ? 1 - count : count;
    Operand(kSources[at], inst_->sources[count], {(negate >> at & 1) != 0, (absolute >> at & 1) != 0});
    // The short form takes scalars and constants only as its first source. The flag is cleared
    // after each one, so that the first doesn't count for the second.
    if (count && scalarSource_) needed = true;
    scalarSource_ = false;
  }
  // The incoming carry uses the next source field, and counts as a source for the modifiers below.
  if (inst_->carryIn) mask(kSources[count++]);

  // One bit per source in use: 2 sources give 3. Negation bits of unused sources count only where
  // the chip's listings show them.
  const uint32_t shown = asic_.Has(tk4_asic::ListsAllModifiers) ? 7 : (1u << count) - 1;
  if (negate & shown || absolute) needed = true;
  if (const uint32_t halves = inst_->carryOut ? 0 : Get(fld::VOP3_op_sel)) {
    // Bit 3 is for the result and comes last. With two sources bit 2 is skipped: 9 gives [1,0,1].
    if (count == 2) List(" op_sel:", halves & 1, halves >> 1 & 1, halves >> 3);
    else List(" op_sel:", halves & 1, halves >> 1 & 1, halves >> 2 & 1, halves >> 3);
  }
  if (upperHalf) out_ << " high", needed = true;
  if (const uint32_t scale = Get(fld::VOP3_omod)) out_ << kScales[scale], needed = true;
  if (!inst_->carryOut && Get(fld::VOP3_clamp)) out_ << " clamp", needed = true;
  // Modifiers on places without a source have no operand to stand at, so they are added by name.
  for (uint32_t i = count; i < 3 && asic_.Has(tk4_asic::ListsAllModifiers); ++i) {
    if (negate >> i & 1) out_ << " neg" << i;
    if (absolute >> i & 1) out_ << " abs" << i;
  }
  if (!needed) out_ << " vop3";
}

void tk4_inst_printer::PackedVector() {
  InOrder();
  // What follows depends on the number of sources, which isn't known for an instruction that no
  // chip has.
  if (code_.inst == hw::none) return;
  const bool three = inst_->sources[2];
  auto list = [&](const char* name, uint32_t bits) {
    if (three) List(name, bits & 1, bits >> 1 & 1, bits >> 2);
    else List(name, bits & 1, bits >> 1 & 1);
  };
  // The third source's bit is in a field of its own and is moved to bit 2, so that list can treat
  // both masks alike.
  const uint32_t low = Get(fld::VOP3P_op_sel), high = Get(fld::VOP3P_op_sel_hi) | Get(fld::VOP3P_op_sel_hi2) << 2;
  if (low) list(" op_sel:", low);
  // All ones are the usual case, where the upper halves are used for the upper result; for op_sel
  // above it is 0.
  if (high != 7) list(" op_sel_hi:", high);
  if (const uint32_t negate = Get(fld::VOP3P_neg_lo)) list(" neg_lo:", negate);
  if (const uint32_t negate = Get(fld::VOP3P_neg_hi)) list(" neg_hi:", negate);
  Flags({{fld::VOP3P_clamp, " clamp"}});
}

// ---- Memory and exports

void tk4_inst_printer::DataShare() {
  InOrder();
  // Such an instruction reads two separate offsets, the others a single one. Zeros aren't printed.
  if (inst_->twoOffsets) {
    if (const uint32_t offset = Get(fld::DS_offset0)) out_ << " offset0:" << offset;
    if (const uint32_t offset = Get(fld::DS_offset1)) out_ << " offset1:" << offset;
  } else if (const uint32_t offset = Get(fld::DS_offset)) {
    out_ << " offset:" << offset;
  }
  Flags({{fld::DS_gds, " gds"}});
}

void tk4_inst_printer::Buffer() {
  const bool typed = code_.format == HwFormat::MTBUF;
// The two formats have fields of the same names but at different places; this chooses between them
// by name.
#define FIELD(name) (typed ? fld::MTBUF_##name : fld::MUBUF_##name)
  // As for scalar memory, only one of result and stored data is there, and the larger is its size.
  const uint32_t data = std::max(inst_->result, inst_->sources[0]);
  if (data) {
    // Offset and index take a register each, a 64-bit address two: with both offen and idxen set,
    // v[0:1] is shown.
    const uint32_t address = Get(FIELD(offen)) + Get(FIELD(idxen)) + 2 * Get(FIELD(addr64));
    // With tfe one more register is written, behind the data.
    Operand(FIELD(vdata), data + Get(FIELD(tfe)));
    // The field is shown as one register even if no address is used.
    Operand(FIELD(vaddr), std::max(address, 1u));
  }
  if (data || inst_->noData) {   // others work on caches
    Operand(FIELD(srsrc), 4);
    Operand(FIELD(soffset), 1);
  }

  Flags({{FIELD(offen), " offen"}, {FIELD(idxen), " idxen"}});
  if (const uint32_t offset = Get(FIELD(offset))) out_ << " offset:" << offset;
  Flags({{FIELD(glc), " glc"}, {FIELD(slc), " slc"}, {FIELD(addr64), " addr64"}});
  if (!typed) Flags({{fld::MUBUF_lds, " lds"}});
  Flags({{FIELD(tfe), " tfe"}});
#undef FIELD
  if (!typed) return;

  // Bytes between 0 and 1 are what a format is if nothing is said.
  const uint32_t format = Get(fld::MTBUF_dfmt), number = Get(fld::MTBUF_nfmt);
  // Codes that the family has no name for are marked instead of being left out.
  auto name = [&](HwNameKind kind, uint32_t code) {
    const char* text = HwName(family_, kind, code);
    out_ << (text ? text : "invalid");
  };
  if (format == 1 && !number) return;
  out_ << " format:[";
  if (format != 1) name(HwNameKind::DataFormat, format);
  // The comma is needed only between two names; either can stand alone.
  if (format != 1 && number) out_ << ',';
  if (number) name(HwNameKind::NumberFormat, number);
  out_ << ']';
}

void tk4_inst_printer::Image() {
  const uint32_t channels = Get(fld::MIMG_dmask);
  // One register for each channel in the mask: 0xB has three. An empty mask still takes one, and
  // tfe adds another.
  Operand(fld::MIMG_vdata, std::max(__builtin_popcount(channels), 1) + Get(fld::MIMG_tfe));
  Operand(fld::MIMG_vaddr, 4);
  // The descriptor takes eight scalar registers, or four with r128.
  Operand(fld::MIMG_srsrc, Get(fld::MIMG_r128) ? 4 : 8);
  if (tk4_takes_sampler(*inst_)) Operand(fld::MIMG_ssamp, 4);

  // A mask of 1 is the default and isn't mentioned.
  if (channels != 1) out_ << " dmask:0x" << hex{channels, 1};
  Flags({{fld::MIMG_unorm, " unorm"}, {fld::MIMG_glc, " glc"}, {fld::MIMG_slc, " slc"}, {fld::MIMG_r128, " r128"},
         {fld::MIMG_a16, " a16"}, {fld::MIMG_tfe, " tfe"}, {fld::MIMG_lwe, " lwe"}, {fld::MIMG_da, " da"},
         {fld::MIMG_d16, " d16"}});
}

void tk4_inst_printer::Export() {
  // Compressed exports put two channels into one register, so channels 0 and 1 come from vsrc0 and
  // 2 and 3 from vsrc1.
  constexpr fld::Field kSources[2][4] = {{fld::EXP_vsrc0, fld::EXP_vsrc1, fld::EXP_vsrc2, fld::EXP_vsrc3},
                                         {fld::EXP_vsrc0, fld::EXP_vsrc0, fld::EXP_vsrc1, fld::EXP_vsrc1}};
  const bool packed = Get(fld::EXP_compr);
  // The target is written directly and not through Operand, so it has to ask for its separator
  // itself.
  Separate();
  ExportTarget(Get(fld::EXP_target));
  for (uint32_t i = 0; i < 4; ++i) {
    // Channels that aren't enabled keep their place in the list as off.
    if (Get(fld::EXP_en) >> i & 1) Operand(kSources[packed][i], 1);
    else out_ << ", off";
  }
  Flags({{fld::EXP_done, " done"}, {fld::EXP_compr, " compr"}, {fld::EXP_vm, " vm"}});
}

// Memory by address. The newest chips can add a base in scalar registers, for global and for scratch memory, and a
// constant.
void tk4_inst_printer::Flat() {
  const bool scratch = code_.format == HwFormat::SCRATCH, global = code_.format == HwFormat::GLOBAL;
  const uint32_t base = Get(fld::FLAT_saddr);
  // A base is looked for only in the two formats that can have one; HwNoBase in its field means
  // that there is none.
  const bool based = (scratch || global) && base != HwNoBase;
  auto off = [&] { Separate(), out_ << "off"; };

  // The value 3 is no segment, so the operands can't be told and are replaced by a note.
  if (Get(fld::FLAT_segment) == 3) {
    out_ << "flat_illegal_seg";
  } else {
    // Atomics give the old value only if asked.
    if (inst_->result && (!inst_->atomic || Get(fld::FLAT_glc)))
      Operand(fld::FLAT_vdst, inst_->result + Get(fld::FLAT_tfe));
    // Scratch memory takes either a scalar base or a vector address. With the base, off stands
    // where the address would.
    if (scratch && based) off();
    else Operand(fld::FLAT_addr, scratch || based ? 1 : 2);
    if (inst_->sources[0]) Operand(fld::FLAT_data, inst_->sources[0]);
    // The base is a single register for scratch and a pair for global memory. Without one, off is
    // written, except for plain flat instructions, which have no such operand.
    if (based) Operand(fld::FLAT_saddr, scratch ? 1 : 2);
    else if (scratch || global) off();

    int32_t offset = Get(fld::FLAT_offset);
    // These formats have a signed offset of 13 bits. Shifting it up by 19 and back copies its
    // sign: 0x1FFC becomes −4.
    if (scratch || global) offset = int32_t(Get(fld::FLAT_offset13) << 19) >> 19;
    if (offset) out_ << " inst_offset:" << offset;
  }
  Flags({{fld::FLAT_glc, " glc"},
         {fld::FLAT_slc, " slc"},
         {fld::FLAT_tfe, " tfe"},
         {fld::FLAT_lds, " lds"},
         {fld::FLAT_nv, " nv"}});
}

}  // namespace sc
