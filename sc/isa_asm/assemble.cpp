/*
 * Turns one parsed assembler line into machine words and appends them to the current clause.
 * tk4_gen_opcode finds the instruction by name, keeps count of the preamble and the fillers, and
 * runs a tk4_assembler. That checks the operand count and hands over to a method for the format,
 * which starts the words with Begin and then fills in modifiers and operands. Later steps rely on
 * earlier ones: Begin sets all of words_, and many operand widths depend on modifiers already read
 * back from the fields. Literal and second word are gathered on the side until Append writes
 * everything. Errors go to tk4_error, and the code behind such a call counts on it not returning.
 */
#include "sc/isa_asm/assemble.h"

#include <algorithm>

#include "sc/isa_asm/print_inst.h"

namespace sc {

namespace {

// The first two are whole instruction words that are pushed as they are, without an assembler run.
// kFillers is the length of the run of fillers that the code has to end with.
constexpr uint32_t kPreamble = 0xB0800000, kFiller = 0xBF9F0000, kFillers = 5;

// Both the opcode and the epilogue function ask this, so a chip gets the preamble and the closing
// fillers together or neither.
bool HasPreamble(const tk4_language& tk) { return tk.context.asic->Has(tk4_asic::MixedWords); }

}  // namespace

// Needs an open clause, since the words go to the last one in the list. Operands and modifiers are
// passed as pointers but dereferenced without a test, so neither may be null.
void tk4_gen_opcode(tk4_language& tk, const char* name, const tk4_node* operands, const tk4_node* modifiers) {
  if (!tk.code.open) tk4_error(tk, "CLAUSE", "It is not possible to emit opcodes outside a clause.");
  const auto found = tk.instructions.find(name);
  const tk4_asic& asic = *tk.context.asic;
  // On a chip with KnowsOthers, a known opcode that the family lacks passes here; Run then refuses
  // it with a message that names the ASIC.
  if (found == tk.instructions.end() ||
      (!asic.Has(tk4_asic::KnowsOthers) && kHwInsts[found->second].Number(asic.family) < 0))
    tk4_error(tk, "OPTYPE", "Opcode not valid for this clause type.");
  const hw::Inst inst = found->second;
  if (HasPreamble(tk)) {
    // A leading s_branch goes out without the preamble and leaves it pending, so the preamble
    // lands before the first instruction that is not a branch. An s_preamble written in the source
    // counts as the preamble and is not doubled.
    if (!tk.code.preambleDone && inst != hw::s_branch) {
      if (inst != hw::s_preamble) tk.code.clauses.back().words.push_back(kPreamble);
      tk.code.preambleDone = true;
    }
    // Counts the fillers at the very end of the code: two s_filler give 2, and whatever else
    // follows sets it back to 0.
    tk.code.fillers = inst == hw::s_filler ? tk.code.fillers + 1 : 0;
  }
  tk4_assembler(tk, kHwInsts[inst], *operands, *modifiers).Run();
}

void tk4_gen_epilogue(tk4_language& tk) {
  if (!HasPreamble(tk)) return;
  // Tops up the trailing run: code that ends with two fillers gets three more, code that ends with
  // five or more gets none. There must be at least one clause by now.
  for (; tk.code.fillers < kFillers; ++tk.code.fillers) tk.code.clauses.back().words.push_back(kFiller);
}

// ---- The frame

void tk4_assembler::Run() {
  format_ = inst_.format;
  // Sets results_ and sources_ and settles the operand count first, because the format methods
  // fetch operands by index and rely on them being there.
  CheckCount();
  // A negative number means that the family lacks the instruction. Begin reads the number as
  // unsigned, so it has to be stopped here.
  const int32_t number = inst_.Number(family_);
  if (number < 0)
    tk4_error(tk_, "OPASIC", "Opcode '%s' is not valid for ASIC '%s'.", inst_.name, tk_.context.asic->name);

  switch (inst_.format) {
    case HwFormat::SOP1: case HwFormat::SOP2: case HwFormat::SOPC: case HwFormat::SOPP:
      // These formats have no modifiers, and their operands stand in table order, so the generic
      // walk is enough.
      Begin(inst_.format), AcceptNoModifiers(), InOrder();
      break;
    case HwFormat::SOPK: ScalarConstant(); break;
    case HwFormat::SMEM: ScalarMemory(); break;
    case HwFormat::VOP1: case HwFormat::VOP2: case HwFormat::VOPC: case HwFormat::VOP3: VectorInst(); break;
    case HwFormat::VINTRP: Interpolation(); break;
    case HwFormat::VOP3P: PackedVector(); break;
    case HwFormat::DS: DataShare(); break;
    case HwFormat::MUBUF: case HwFormat::MTBUF: Buffer(); break;
    case HwFormat::MIMG: Image(); break;
    case HwFormat::EXP: Export(); break;
    case HwFormat::FLAT: case HwFormat::GLOBAL: case HwFormat::SCRATCH: Flat(); break;
    case HwFormat::Count: break;
  }
  Append();
}

// How many operands a line of the instruction has.
void tk4_assembler::CheckCount() {
  const uint32_t listed = (inst_.sources[0] != 0) + (inst_.sources[1] != 0) + (inst_.sources[2] != 0);
  results_ = inst_.result != 0;
  sources_ = listed;
  switch (inst_.format) {
    case HwFormat::SMEM:                                // what is stored comes first, then address and offset
      // A load has its data as the result, so address and offset make two sources. A store has no
      // result, and its data adds a third.
      sources_ = (inst_.sources[0] ? 2 : 0) + (!results_ && inst_.sources[1]);
      break;
    case HwFormat::VOP1: case HwFormat::VOP2: case HwFormat::VOPC: case HwFormat::VOP3:
      // The carries are operands of their own in the text: an addition with two sources, carry in
      // and carry out has two results and three sources, five operands in all.
      results_ += inst_.carryOut;
      sources_ += inst_.carryIn;
      break;
    case HwFormat::MUBUF: case HwFormat::MTBUF: {
      const bool data = results_ || listed;
      // Address, resource and offset make three, and data that is stored adds one, so loads and
      // stores both have four operands. Without data only resource and offset remain, or nothing
      // at all for instructions not marked noData.
      sources_ = data ? 3 + !results_ : inst_.noData ? 2 : 0;
      break;
    }
    // The data is operand 0 whether it is read or written. That keeps address, resource and
    // sampler at 1, 2 and 3, the fixed places that Image uses.
    case HwFormat::MIMG: sources_ = 2 + !results_ + tk4_takes_sampler(inst_); break;
    // The export target is counted as the result, followed by four channels, each of which may be
    // `off`.
    case HwFormat::EXP: results_ = 1, sources_ = 4; break;
    case HwFormat::FLAT: case HwFormat::GLOBAL: case HwFormat::SCRATCH:
      if (inst_.atomic) {                               // they give the old value only if asked
        bool asked = false;
        for (uint32_t i = 0; i < modifiers_.count; ++i)
          if (Matches(ModifierAt(i), "glc")) asked = Flag(ModifierAt(i), "glc");
        results_ = asked;
      }
      // Address, then the data if there is some, then the base, which plain FLAT does not have.
      sources_ = 1 + listed + (inst_.format != HwFormat::FLAT);
      break;
    default: break;
  }
  if (operands_.count != results_ + sources_)
    tk4_error(tk_, "OPPARM", "Incorrect number of operands for '%s':  expected %u (%u dst + %u src), got %u.",
              inst_.name, results_ + sources_, results_, sources_, operands_.count);
}

void tk4_assembler::Begin(HwFormat format) {
  format_ = format;
  // Replaces all bits of words_, so a Put made before Begin would be lost.
  words_ = HwMatch(family_, format);
  uint32_t number = inst_.Number(family_);
  // In the long format, instructions from the shorter formats have other numbers, hence the
  // mapping from their own format.
  if (format == HwFormat::VOP3) number = HwLongNumber(family_, inst_.format, number);
  // ShortVector also comes here with instructions that the table lists as VOP3. The low six bits
  // are their short number: 0x125 would become 0x25.
  if (format == HwFormat::VOP2) number &= 63;
  if (fld::Field field = HwFieldAt(format, Op); field != fld::Count) Put(field, number);
  // The opcode is split in this format: the part above the low seven bits has its own field, so
  // number 130 puts 1 here.
  if (format == HwFormat::MIMG) Put(fld::MIMG_op_hi, number >> 7);
}

void tk4_assembler::Append() {
  std::vector<uint32_t>& words = tk_.code.clauses.back().words;
  // The low half goes first, then the high half if the format has eight bytes, then the words that
  // follow the instruction. A flag tells whether there is a literal, because a literal of 0 needs
  // its word, too.
  words.push_back(uint32_t(words_));
  if (HwBytes(family_, format_) == 8) words.push_back(uint32_t(words_ >> 32));
  if (hasLiteral_) words.push_back(literal_);
  if (secondKind_) words.push_back(second_);
}

// ---- Modifiers

int tk4_assembler::Matches(const tk4_node& modifier, const char* name) {
  // Gives 1 for the name, -1 for the name with "no" in front and 0 for others: "noglc" against
  // "glc" gives -1. Both matches count as true, so callers that don't take the negated form have
  // to test for > 0.
  const char* its = modifier.text();
  if (!strcmp(its, name)) return 1;
  return !strncmp(its, "no", 2) && !strcmp(its + 2, name) ? -1 : 0;
}

bool tk4_assembler::Flag(const tk4_node& modifier, const char* name) {
  // The count of a modifier includes its name. So "glc" alone is true, "glc" with 1 or 0 takes
  // that value, and "noglc" is false and may have no argument.
  if (Matches(modifier, name) < 0) {
    if (modifier.count > 1)
      tk4_error(tk_, "OPMODS", "negated modifier '%s' does not accept an argument", modifier.text());
    return false;
  }
  if (modifier.count > 2) tk4_error(tk_, "OPMODS", "modifier '%s' takes exactly one operand", modifier.text());
  return modifier.count == 1 || Int(modifier, 0, 1);
}

int32_t tk4_assembler::Int(const tk4_node& modifier, int32_t low, int32_t high) {
  // Both limits are included. There must be exactly one argument, and it must be a single integer;
  // a list is refused even if its first number would fit.
  if (modifier.count != 2) tk4_error(tk_, "OPMODS", "mod '%s' needs an operand", modifier.text());
  const tk4_node* value = modifier.Get(1).node;
  const bool isInteger = value && value->kind == tk4::Integer && value->count == 1;
  if (!isInteger || value->items()[0].integer() < low || value->items()[0].integer() > high)
    tk4_error(tk_, "OPMODS", "operand of mod '%s' has to be %d..%d", modifier.text(), low, high);
  return value->items()[0].integer();
}

uint32_t tk4_assembler::List(const tk4_node& modifier, uint32_t count, uint32_t most, uint32_t width) {
  // Packs the numbers with the first one in the lowest bits: three numbers 1, 0, 1 of one bit each
  // give 5. A lone integer has the same node kind as a list of integers, so both kinds are let in
  // and the count decides.
  const tk4_node* list = modifier.Get(1).node;
  bool fits = modifier.count == 2 && list && (list->kind == tk4::List || list->kind == tk4::Integer) &&
              list->count == count;
  uint32_t bits = 0;
  for (uint32_t i = 0; fits && i < count; ++i) {
    fits = list->items()[i].a <= most;
    bits |= list->items()[i].a << i * width;
  }
  if (!fits) tk4_error(tk_, "OPMODS", "mod '%s' needs a list of %u numbers from 0 to %u", modifier.text(), count, most);
  return bits;
}

// Fields that the chip lacks have no modifier there.
template <size_t N>
bool tk4_assembler::Apply(const Setting (&settings)[N], const tk4_node& modifier) {
  for (const Setting& setting : settings) {
    const int match = Matches(modifier, setting.name);
    // A setting with a high limit of 0 is a flag and may be negated; the others take a number, and
    // "no" before them is no match. A field that the chip lacks is passed over, so the modifier
    // ends up refused like an unknown one.
    if (!match || !HasField(setting.field) || (setting.high && match < 0)) continue;
    Put(setting.field, setting.high ? Int(modifier, setting.low, setting.high) : Flag(modifier, setting.name));
    return true;
  }
  return false;
}

// Every modifier must be in the table. One that is repeated overwrites the earlier value.
template <size_t N>
void tk4_assembler::ApplyAll(const Setting (&settings)[N], const char* format) {
  for (uint32_t i = 0; i < modifiers_.count; ++i)
    if (!Apply(settings, ModifierAt(i))) RefuseModifier(ModifierAt(i), format);
}

void tk4_assembler::AcceptNoModifiers() {
  if (modifiers_.count) RefuseModifier(ModifierAt(0));
}

void tk4_assembler::RefuseModifier(const tk4_node& modifier, const char* format) {
  // The format is put before the message on chips with NamesFormats and when the caller gave one.
  // It is dereferenced, so it may be empty but not null.
  const bool named = asic_.Has(tk4_asic::NamesFormats) && *format;
  tk4_error(tk_, "BADMOD", "%s%sInstruction '%s' does not accept modifier '%s'.", named ? format : "", named ? " " : "",
            inst_.name, modifier.text());
}

uint32_t tk4_assembler::Scale(const tk4_node& modifier) {
  // The result is the code of the output scale: mul 1 and div 1 give 0, mul 2 gives 1, mul 4 gives
  // 2 and div 2 gives 3. A factor of 3 lies within the range of Int and has to be refused
  // separately.
  const bool multiplies = Matches(modifier, "mul");
  const int32_t factor = Int(modifier, 1, multiplies ? 4 : 2);
  if (factor == 3)
    tk4_error(tk_, "BADMOD", "Instruction '%s' modifier '%s' does not accept value %d.", inst_.name, modifier.text(),
              factor);
  return factor == 1 ? 0 : !multiplies ? 3 : factor / 2;
}

// ---- Scalar formats

// What the tables say of an operand: so many registers, or something else.
uint32_t tk4_assembler::Field(uint32_t i, HwFieldKind kind, uint32_t what) {
  // The special values are sorted out first; what is left is a register count, and the kind of the
  // field then decides which registers may be named and how they are written.
  switch (what) {
    case HwLiteral: return AlwaysLiteral(i);
    case HwConstant4: return Constant(i, 4);
    case HwConstant16: case HwRegisterPart: case HwWaits: case HwMessage: return Constant(i, 16);
    case HwLabel: return Label(i);
    case HwParameter: return Parameter(i);
    case HwAttribute: return Attribute(i);
    // In a field for results this has to be a register. In a source field it goes through Source
    // without flags, which allows neither a literal nor a vector register.
    case HwScalar: return kind == HwFieldKind::vgpr || kind == HwFieldKind::sdst ? Scalar(i, 1) : Source(i, 1, 0);
    case HwLaneMask: return Scalar(i, 2);
  }
  switch (kind) {
    case HwFieldKind::vgpr: return Vector(i, what);
    case HwFieldKind::sdst: return Scalar(i, what);
    case HwFieldKind::ssrc: return Source(i, what, Literal);
    case HwFieldKind::src: return Source(i, what, Literal | Vectors | LdsDirect);
    // Pair and quad fields count in steps of two and four registers: s[6:7] is written as 3, and
    // s[8:11] in a quad field as 2.
    case HwFieldKind::pair: return Scalar(i, what, NoExecM0 | NoVcc) / 2;
    case HwFieldKind::quad: return Scalar(i, what, NoExecM0 | NoVcc) / 4;
    case HwFieldKind::number: break;
  }
  return Constant(i, 16);
}

void tk4_assembler::InOrder() {
  // Operands are counted apart from places: without a result, the first operand goes straight to
  // the first source place.
  uint32_t next = 0;
  auto take = [&](HwPlace place, uint32_t what) {
    const fld::Field field = HwFieldAt(format_, place);
    if (what) Put(field, Field(next++, kHwFields[field].kind, what));
  };
  take(D0, inst_.result);
  for (uint32_t i = 0; i < 3; ++i) take(HwPlace(S0 + i), inst_.sources[i]);
}

// One register, read or written, and a constant; in the order in which they are named.
void tk4_assembler::ScalarConstant() {
  Begin(HwFormat::SOPK);
  AcceptNoModifiers();
  // The first operand is the result, or the first source if there is none; the second is the
  // source that comes after it.
  const uint32_t whats[2] = {inst_.result ? inst_.result : inst_.sources[0], inst_.sources[inst_.result ? 0 : 1]};
  for (uint32_t i = 0; i < 2; ++i) {
    if (!whats[i]) continue;
    // Operand 0 goes to the constant field if immediateFirst is set and to the register field
    // otherwise, and operand 1 to the other one.
    const fld::Field field = (i == 0) == inst_.immediateFirst ? fld::SOPK_simm16 : fld::SOPK_sdst;
    const uint32_t value = Field(i, kHwFields[field].kind, whats[i]);
    // A literal has its own word behind the instruction, and AlwaysLiteral has already put it
    // aside, so no field is written.
    if (whats[i] != HwLiteral) Put(field, value);
  }
}

void tk4_assembler::ScalarMemory() {
  Begin(HwFormat::SMEM);
  const bool newest = HasField(fld::SMEM_soe);
  bool offset = false;                                  // as a modifier: besides a register
  constexpr Setting kSettings[] = {{"glc", fld::SMEM_glc}, {"nv", fld::SMEM_nv}};
  for (uint32_t i = 0; i < modifiers_.count; ++i) {
    const tk4_node& modifier = ModifierAt(i);
    if (newest && Matches(modifier, "offset") > 0) {
      // The compiler makes negative ones, too.
      constexpr int32_t kLimit = 1 << 20;
      const tk4_node* value = modifier.Get(1).node;
      const int32_t back = value && value->kind == tk4::Integer ? value->Get(0).integer() : 0;
      // Offsets from -2^20 to -1 are written directly. All others go through Int, which takes 0 to
      // 2^20 - 1 and reports the rest, among them -2^20 - 1.
      Put(fld::SMEM_offset, back < 0 && back >= -kLimit ? back : Int(modifier, 0, kLimit - 1));
      Put(fld::SMEM_imm, 1), Put(fld::SMEM_soe, 1);
      offset = true;
    } else if (!Apply(kSettings, modifier)) {
      RefuseModifier(modifier, "SMEM");
    }
  }

  uint32_t next = 0;
  // One operand holds the data, as the result of a load or the source of a store, so the count
  // that is not 0 is the one to use.
  if (const uint32_t data = std::max(inst_.result, inst_.sources[1]))
    Put(fld::SMEM_sdata, Scalar(next++, data, NoExecM0));
  // Instructions without an address are complete here.
  if (!inst_.sources[0]) return;
  Put(fld::SMEM_sbase, Field(next++, HwFieldKind::pair, inst_.sources[0]));
  if (offset) {
    // With the offset given as a modifier, the operand behind the address is added to it and has a
    // field of its own.
    Put(fld::SMEM_soffset, Source(next, 1, 0));
  } else if (!IsNumber(next)) {
    const uint32_t reg = Scalar(next, 1);
    // Before the chips with the separate register offset, a store can take its offset from M0 and
    // from no other register.
    if (inst_.store && !newest && reg != HwM0) Refuse("BADSPC", next, "must be M0.");
    Put(fld::SMEM_offset, reg);
  } else if (const tk4_item number = OperandAt(next)->Get(0);
             target_.CountsScalarOffsetsInDwords() && (number.a > 255 || number.b)) {
    // The field holds up to 255 there: 255 is still written directly below, 256 becomes a literal
    // and leaves the imm bit at 0.
    Put(fld::SMEM_offset, AlwaysLiteral(next));         // the oldest chips have little room
  } else if (OperandAt(next)->kind != tk4::Integer || OperandAt(next)->count != 1) {
    TakeLiteral(next, 1, 0);                            // refuses it
  } else {
    Put(fld::SMEM_imm, 1);
    Put(fld::SMEM_offset, Constant(next, HwWidth(family_, fld::SMEM_offset)));
  }
}

// ---- Vector formats: as short as they can be
//
// An instruction with a short form is written in the long one for what only that has: a scalar second source, another
// lane mask than VCC, signs and scales. Parts of registers and other lanes have a word of their own behind the short
// form, which has most of these as well.

namespace {

// A name from these lists makes NeedsLongForm ask for a second word. ReadSecondWord and
// LaneModifier read the values, so a new name needs a branch there, too, or it is refused.
constexpr const char* kPartModifiers[] = {"dst_sel", "dst_unused", "src0_sel", "src1_sel"};
constexpr const char* kLaneModifiers[] = {"bank_mask", "row_mask", "bound_ctrl", "quad_perm", "row_shr",
                                          "row_shl", "row_ror", "wave_shl", "wave_rol", "wave_shr",
                                          "wave_ror", "row_mirror", "row_half_mirror", "row_bcast"};

template <size_t N>
bool IsOneOf(const char* const (&names)[N], const char* name) {
  return std::any_of(names, names + N, [name](const char* its) { return !strcmp(its, name); });
}

}  // namespace

void tk4_assembler::VectorInst() {
  CheckBroadcast();
  // The index comes from the address, so inst_ must refer to the entry in kHwInsts and not to a
  // copy.
  const hw::Inst inst = hw::Inst(&inst_ - kHwInsts);
  const bool isShort = inst_.format == HwFormat::VOP1 || inst_.format == HwFormat::VOPC || HasShortVop2(family_, inst);
  // NeedsLongForm also chooses the second word. For an instruction without a short form it is not
  // called, and LongVector then refuses modifiers such as dst_sel.
  if (!isShort || NeedsLongForm()) LongVector();
  else ShortVector();
}

void tk4_assembler::Interpolation() {
  if (target_.HasLongInterpolation() && NeedsLongForm()) return LongVector();
  Begin(HwFormat::VINTRP);
  AcceptNoModifiers();
  InOrder();
  // Attribute and channel are both part of operand 2; InOrder has written the attribute number,
  // and the channel is missing until here.
  Put(fld::VINTRP_attrchan, AttributeChannel(2));
}

// The sources may name one scalar register or literal.
void tk4_assembler::CheckBroadcast() {
  // The kind stands above bit 32, so a literal 5 and register 5 differ.
  constexpr uint64_t kNothing = ~uint64_t(0), kLiteral = uint64_t(1) << 32, kRegister = uint64_t(2) << 32;
  uint64_t seen = kNothing;
  // Repeating the same value is fine: s3 twice passes, s3 with s4 does not. Constants that need no
  // literal are not counted, nor is M0. A carry in is among the operands, so VCC there and s5 as a
  // source are two.
  for (uint32_t i = results_; i < operands_.count; ++i) {
    const tk4_node* value = OperandAt(i);
    uint64_t its = kNothing;
    if (IsNumber(i) && value->count) {
      if (ConstantCode(value) == HwLiteralFollows) its = kLiteral | value->items()[0].a;
    } else if (const tk4_node* reg = RegisterAt(i)) {
      const tk4_reg first(reg->items()[0].a);
      const bool special = first.itsClass() == tk4_reg::Named && first.number() != HwM0 &&
                           HwName(family_, HwNameKind::Register, first.number());
      // The class keeps a role and a scalar register with the same number apart. Of a range, the
      // first register is compared.
      if (special || first.itsClass() == tk4_reg::Scalar || first.itsClass() == tk4_reg::Role)
        its = kRegister | first.itsClass() << 10 | first.number();
    }
    if (its == kNothing) continue;
    if (seen != kNothing && seen != its)
      tk4_error(tk_, "BCASTK",
                "Instruction '%s' uses multiple scalar broadcast constants; at most 1 distinct broadcast constant is "
                "allowed.", inst_.name);
    seen = its;
  }
}

bool tk4_assembler::NeedsLongForm() {
  bool impossible = inst_.noLongForm, needed = false, clamps = false, scales = false;
  for (uint32_t i = 0; i < modifiers_.count; ++i) {
    const tk4_node& modifier = ModifierAt(i);
    // Parts overwrite lanes, and lanes are set only if nothing is chosen yet, so the order of the
    // modifiers does not matter.
    if (target_.GetSubDwordFeatures() && IsOneOf(kPartModifiers, modifier.text())) secondKind_ = Parts;
    if (target_.GetDppFeatures() && IsOneOf(kLaneModifiers, modifier.text()) && !secondKind_) secondKind_ = Lanes;
    if (Matches(modifier, "vop3")) needed |= Flag(modifier, "vop3");
    if (!target_.Lacks16BitSupport() && Matches(modifier, "high")) needed |= Flag(modifier, "high");
    if (Matches(modifier, "clamp")) clamps |= Flag(modifier, "clamp");
    // A factor of 1 changes nothing and leaves the short form possible.
    if (Matches(modifier, "mul") > 0) scales |= Int(modifier, 1, 4) != 1;
    if (Matches(modifier, "div") > 0) scales |= Int(modifier, 1, 2) != 1;
  }
  const bool scalarParts = HasScalarParts();
  // The word for parts has its own clamp bit, except for compares on chips with scalar parts.
  // Scales need such a chip as well, so that in the other cases both ask for the long form.
  const bool clampsParts = secondKind_ == Parts && !(scalarParts && inst_.format == HwFormat::VOPC);
  needed |= (clamps && !clampsParts) || (scales && !(scalarParts && secondKind_ == Parts));

  // Operands that the short form has no place for; the newest chips' parts of registers can be of scalar ones.
  if (!(scalarParts && secondKind_)) {
    // The short form does not name its lane masks and means VCC, so another register for the
    // result, the carry out or the carry in has no place.
    if (inst_.result == HwLaneMask && !IsVcc(0)) needed = true;
    if (inst_.carryOut && !IsVcc(1)) needed = true;
    if (inst_.carryIn && !IsVcc(operands_.count - 1)) needed = true;
    // Starts at the second source, because the first field of the short form also takes scalars
    // and constants.
    for (uint32_t i = 1; i < 3; ++i)
      if (inst_.sources[i] && inst_.sources[i] < HwLiteral && !IsOfClass(results_ + i, tk4_reg::Vector)) needed = true;
  }
  // With a second word the signs have bits there and don't call for the long form.
  for (uint32_t i = results_; !secondKind_ && i < operands_.count; ++i)
    if (const tk4_node* reg = RegisterAt(i))
      if (reg->items()[0].a & (tk4_reg::Negate | tk4_reg::Absolute | tk4_reg::SignExtend)) needed = true;

  // The long form cannot be combined with a second word, and some instructions have none, so there
  // is no way left to write this.
  if (needed && (impossible || secondKind_))
    tk4_error(tk_, "OP3PRM", "Cannot represent opcode in any VOPC/VOP1/VOP2/VOP3 encoding.");
  return needed;
}

void tk4_assembler::ShortVector() {
  Begin(inst_.format == HwFormat::VOP3 ? HwFormat::VOP2 : inst_.format);
  const bool compares = format_ == HwFormat::VOPC, scalarParts = HasScalarParts();
  if (secondKind_ == Parts) {
    constexpr uint32_t kWhole = 6;
    // Defaults come before ReadSecondWord, so that modifiers can overwrite them. Compares on chips
    // with scalar parts have no part to choose for the result; they name a scalar register
    // instead.
    if (!compares || !scalarParts) PutSecond(fld::SDWA_dst_sel, kWhole);
    PutSecond(fld::SDWA_src0_sel, kWhole);
    if (format_ != HwFormat::VOP1) PutSecond(fld::SDWA_src1_sel, kWhole);
  } else if (secondKind_ == Lanes) {
    // All four banks and all four rows take part unless a mask says otherwise.
    PutSecond(fld::DPP_bank_mask, 15), PutSecond(fld::DPP_row_mask, 15);
  }
  ReadSecondWord();

  uint32_t next = 0;
  if (compares) {
    // With scalar parts, a compare can write to another mask than VCC, which then has to be named
    // in the second word.
    if (scalarParts && secondKind_ == Parts && !IsVcc(0))
      PutSecond(fld::SDWA_sd, 1), PutSecond(fld::SDWA_sdst, Scalar(0, 2));
    else Vcc(0);
    ++next;
  } else if (inst_.result) {
    Put(HwFieldAt(format_, D0), Field(next++, HwFieldKind::vgpr, inst_.result));
  }
  if (inst_.carryOut) Vcc(next++);

  // With parts or lanes, sources are vector registers; their signs stand in the second word.
  const uint32_t more = secondKind_ == Parts ? Modifiers | SignExtension : secondKind_ ? uint32_t(Modifiers) : 0;
  const bool scalars = secondKind_ == Parts && scalarParts;
  auto source = [&](uint32_t registers, fld::Field isScalar) {
    if (!scalars && IsNumber(next)) Number(next, registers, 0);       // a literal has no room
    if (!scalars) return Vector(next++, registers, more);
    const uint32_t code = Source(next++, registers, more | Vectors | LdsDirect);
    PutSecond(isScalar, code < HwFirstVector);
    // Vector registers start at 256 in source codes. The second word keeps eight bits and a flag:
    // v5 is code 261 and gives 5 with the flag 0, s5 gives 5 with the flag 1.
    return code & 255;
  };
  const uint32_t first = inst_.sources[0];
  const fld::Field firstField = HwFieldAt(format_, S0);
  if (first && secondKind_) {
    // The usual field of the first source now says which kind of second word follows; the source
    // itself moves to that word.
    Put(firstField, secondKind_ == Parts ? 249 : 250);
    const uint32_t code = source(first, fld::SDWA_s0);
    if (secondKind_ == Parts) {
      // The sign flags belong to the source read last, so they are stored before the next one is
      // read.
      PutSecond(fld::SDWA_src0, code), PutSecond(fld::SDWA_src0_neg, negated_);
      PutSecond(fld::SDWA_src0_abs, absolute_), PutSecond(fld::SDWA_src0_sext, signExtended_);
    } else {
      PutSecond(fld::DPP_src0, code), PutSecond(fld::DPP_src0_neg, negated_), PutSecond(fld::DPP_src0_abs, absolute_);
    }
  } else if (first) {
    Put(firstField, Field(next++, HwFieldKind::src, first));
  }
  for (uint32_t i = 1; i < 3; ++i) {
    const uint32_t what = inst_.sources[i];
    if (!what) continue;
    if (what == HwLiteral) {
      // Called for what it puts aside; there is no field to fill. If the literal is the second
      // source, the third one takes the S1 place, which is why both turns of the loop write to S1.
      AlwaysLiteral(next++);
    } else if (what == HwScalar) {
      Put(HwFieldAt(format_, S1), Source(next++, 1, 0));
    } else {
      Put(HwFieldAt(format_, S1), source(what, fld::SDWA_s1));
      if (secondKind_ == Parts) {
        PutSecond(fld::SDWA_src1_neg, negated_), PutSecond(fld::SDWA_src1_abs, absolute_);
        PutSecond(fld::SDWA_src1_sext, signExtended_);
      } else if (secondKind_) {
        PutSecond(fld::DPP_src1_neg, negated_), PutSecond(fld::DPP_src1_abs, absolute_);
      }
    }
  }
  if (inst_.carryIn) Vcc(next++);
}

void tk4_assembler::ReadSecondWord() {
  const char* format = kHwFormats[uint32_t(format_)].name;
  const bool compares = format_ == HwFormat::VOPC, scalarParts = HasScalarParts();
  // Runs for all short forms, also without a second word. Values are checked in any case but
  // stored only in the word that they belong to, so "noclamp" on a plain instruction is accepted
  // and changes nothing.
  for (uint32_t i = 0; i < modifiers_.count; ++i) {
    const tk4_node& modifier = ModifierAt(i);
    const char* name = modifier.text();
    const bool results = !compares || !scalarParts;
    if (!target_.GetSubDwordFeatures()) RefuseModifier(modifier);
    if (!strcmp(name, "dst_sel") && results) PutSecond(fld::SDWA_dst_sel, Int(modifier, 0, 6));
    else if (!strcmp(name, "dst_unused") && results) PutSecond(fld::SDWA_dst_unused, Int(modifier, 0, 2));
    else if (!strcmp(name, "src0_sel")) PutSecond(fld::SDWA_src0_sel, Int(modifier, 0, 6));
    else if (!strcmp(name, "src1_sel") && format_ != HwFormat::VOP1) PutSecond(fld::SDWA_src1_sel, Int(modifier, 0, 6));
    else if (Matches(modifier, "clamp") && results) {
      if (const bool clamps = Flag(modifier, "clamp"); secondKind_ == Parts) PutSecond(fld::SDWA_clamp, clamps);
    } else if ((!strcmp(name, "mul") || !strcmp(name, "div")) && scalarParts && !compares) {
      if (const uint32_t scale = Scale(modifier); secondKind_ == Parts) PutSecond(fld::SDWA_omod, scale);
    } else if (!LaneModifier(modifier)) {
      RefuseModifier(modifier, format);
    }
  }
}

// Parts of registers come first: with both, lanes are left out.
bool tk4_assembler::LaneModifier(const tk4_node& modifier) {
  const char* name = modifier.text();
  // Gives true even if nothing is stored: a lane modifier beside parts is checked and dropped, not
  // refused.
  auto put = [&](fld::Field field, uint32_t value) {
    if (secondKind_ == Lanes) PutSecond(field, value);
    return true;
  };
  if (!strcmp(name, "bank_mask")) return put(fld::DPP_bank_mask, Int(modifier, 0, 15));
  if (!strcmp(name, "row_mask")) return put(fld::DPP_row_mask, Int(modifier, 0, 15));
  if (!strcmp(name, "bound_ctrl"))
    return put(fld::DPP_bound_ctrl, !asic_.Has(tk4_asic::BoundControlOn) || Flag(modifier, "bound_ctrl"));
  // All the controls share one field, so the last one that is named counts.
  auto control = [&](uint32_t value) { return put(fld::DPP_dpp_ctrl, value); };
  // Two bits for each of four lanes, the first lane lowest: 0, 1, 2, 3 gives 0xE4, which leaves
  // the lanes where they are.
  if (!strcmp(name, "quad_perm")) return control(List(modifier, 4, 3, 2));
  // The distance is added to the base of the group: a shift by 3 is 0x103. A distance of 0 is
  // refused.
  if (!strcmp(name, "row_shl")) return control(0x100 + Int(modifier, 1, 15));
  if (!strcmp(name, "row_shr")) return control(0x110 + Int(modifier, 1, 15));
  if (!strcmp(name, "row_ror")) return control(0x120 + Int(modifier, 1, 15));
  // There are two codes for all numbers: 15 has its own, and the others up to 63 share the second.
  if (!strcmp(name, "row_bcast")) return control(Int(modifier, 0, 63) == 15 ? 0x142 : 0x143);
  constexpr struct {
    const char* name;
    uint32_t control;
  } kOthers[] = {{"wave_shl", 0x130}, {"wave_rol", 0x134}, {"wave_shr", 0x138}, {"wave_ror", 0x13C},
                 {"row_mirror", 0x140}, {"row_half_mirror", 0x141}};
  for (const auto& other : kOthers)
    if (!strcmp(name, other.name)) return control(other.control);
  return false;
}

void tk4_assembler::LongVector() {
  Begin(HwFormat::VOP3);
  const bool interpolates = inst_.interpolation || inst_.format == HwFormat::VINTRP;
  uint32_t high = 0;
  for (uint32_t i = 0; i < modifiers_.count; ++i) {
    const tk4_node& modifier = ModifierAt(i);
    if (Matches(modifier, "vop3")) {
      // Called to check the argument. The form is already decided, so a value of 0 does not undo
      // it.
      Flag(modifier, "vop3");
    } else if (Matches(modifier, "mul") > 0 || Matches(modifier, "div") > 0) {
      Put(fld::VOP3_omod, Scale(modifier));
    } else if (Matches(modifier, "op_sel") > 0 && HasField(fld::VOP3_op_sel)) {
      // The last one is the result's. Only instructions with two sources have a shorter list.
      const uint32_t sources = sources_ == 2 ? 2 : 3, bits = List(modifier, sources + 1);
      // The bit of the result has to be at 3, also when there are two sources: 1, 0, 1 is read as
      // 5 and written as 1 + 8 = 9.
      Put(fld::VOP3_op_sel, (bits & ((1 << sources) - 1)) | (bits >> sources) << 3);
    } else if (Matches(modifier, "clamp")) {
      if (inst_.carryOut)
        tk4_error(tk_, "BADMOD", "Instruction '%s' modifier '%s' not allowed for instructions in the SDST encoding.",
                  inst_.name, modifier.text());
      Put(fld::VOP3_clamp, Flag(modifier, "clamp"));
    } else if (Matches(modifier, "high") && !target_.Lacks16BitSupport()) {
      high = Flag(modifier, "high");
    } else {
      RefuseModifier(modifier, "VOP3");
    }
  }

  uint32_t next = 0, absolute = 0, negate = 0;
  // Kept until the layout is settled at the end, where the field is written again or cleared.
  const uint32_t halves = Get(fld::VOP3_op_sel);
  if (inst_.result) Put(fld::VOP3_vdst, Field(next++, HwFieldKind::vgpr, inst_.result));
  const uint32_t carry = inst_.carryOut ? Scalar(next++, 2) : 0;
  constexpr fld::Field kSources[3] = {fld::VOP3_src0, fld::VOP3_src1, fld::VOP3_src2};
  uint32_t count = 0;
  for (; count < 3 && inst_.sources[count]; ++count) {
    // Interpolation names the register before the attribute, while the fields have them the other
    // way round, so the first two change places. The signs follow the field and not the order in
    // the text.
    const uint32_t what = inst_.sources[count], at = interpolates && count < 2 ? 1 - count : count;
    uint32_t code;
    // Attribute 2 with channel 1 and high set gives 2 + 64 + 256 = 322.
    if (what == HwAttribute) code = Attribute(next, Modifiers) | AttributeChannel(next) << 6 | high << 8;
    else if (what == HwParameter) code = Parameter(next), negated_ = absolute_ = false;
    else code = Source(next, what == HwScalar ? 1 : what, what == HwScalar ? 0 : Vectors | Modifiers | LdsDirect);
    ++next;
    Put(kSources[at], code);
    negate |= negated_ << at, absolute |= absolute_ << at;
  }
  // The carry in takes the first free source field: behind two sources, that is src2.
  if (inst_.carryIn) Put(kSources[count], Scalar(next++, 2));
  Put(fld::VOP3_neg, negate);
  if (inst_.carryOut) {
    if (absolute)
      tk4_error(tk_, "BADMOD", "Instruction '%s' in VOP3 encoding cannot accept absolute value modifiers.", inst_.name);
    // The scalar result of a carry takes the bits that the other layout uses for absolute values
    // and op_sel. These are cleared before it is written, and absolute values are refused above.
    if (HasField(fld::VOP3_op_sel)) Put(fld::VOP3_op_sel, 0);
    Put(fld::VOP3_sdst, carry);
  } else {
    Put(fld::VOP3_abs, absolute);
    if (HasField(fld::VOP3_op_sel)) Put(fld::VOP3_op_sel, halves);
  }
}

void tk4_assembler::PackedVector() {
  Begin(HwFormat::VOP3P);
  // By default the high half of the result is made from the high halves of the sources. The third
  // source has its bit in another field.
  Put(fld::VOP3P_op_sel_hi, 3), Put(fld::VOP3P_op_sel_hi2, 1);
  const uint32_t count = inst_.sources[2] ? 3 : 2;
  for (uint32_t i = 0; i < modifiers_.count; ++i) {
    const tk4_node& modifier = ModifierAt(i);
    const char* name = modifier.text();
    if (!strcmp(name, "op_sel")) {
      Put(fld::VOP3P_op_sel, List(modifier, count));
    } else if (!strcmp(name, "op_sel_hi")) {
      // The first two bits and the third go to different fields: 1, 0, 1 is 5 and gives 1 in
      // op_sel_hi2. With two sources the list has no third bit, so op_sel_hi2 becomes 0.
      const uint32_t bits = List(modifier, count);
      Put(fld::VOP3P_op_sel_hi, bits);
      Put(fld::VOP3P_op_sel_hi2, bits >> 2);
    } else if (!strcmp(name, "neg_lo")) {
      Put(fld::VOP3P_neg_lo, List(modifier, count));
    } else if (!strcmp(name, "neg_hi")) {
      Put(fld::VOP3P_neg_hi, List(modifier, count));
    } else if (Matches(modifier, "clamp")) {
      Put(fld::VOP3P_clamp, Flag(modifier, "clamp"));
    } else {
      RefuseModifier(modifier, "VOP3P");
    }
  }
  Put(fld::VOP3P_vdst, Vector(0, inst_.result));
  constexpr fld::Field kSources[3] = {fld::VOP3P_src0, fld::VOP3P_src1, fld::VOP3P_src2};
  // Signs on registers are not asked for here; negation comes from neg_lo and neg_hi, for each
  // half separately.
  for (uint32_t i = 0; i < count; ++i) Put(kSources[i], Source(1 + i, inst_.sources[i], Vectors));
}

// ---- Memory and exports

void tk4_assembler::DataShare() {
  Begin(HwFormat::DS);
  // The one 16-bit offset covers the same bits as the two short ones: 0x0104 equals offset0 4 and
  // offset1 1. If both ways are used, the later modifier wins.
  ApplyAll({{"offset0", fld::DS_offset0, 0, 255}, {"offset1", fld::DS_offset1, 0, 255},
            {"offset", fld::DS_offset, 0, 65535}, {"gds", fld::DS_gds}}, "DS");
  // Needs the field that the modifiers have just set, so it cannot come earlier.
  if (inst_.gdsOnly && !Get(fld::DS_gds))
    tk4_error(tk_, "BADMOD", "Instruction '%s' must use modifier 'gds'.", inst_.name);
  InOrder();
}

void tk4_assembler::Buffer() {
  const bool typed = inst_.format == HwFormat::MTBUF;
#define FIELD(name) (typed ? fld::MTBUF_##name : fld::MUBUF_##name)
  Begin(inst_.format);
  const Setting settings[] = {{"offset", FIELD(offset), 0, 4095}, {"offen", FIELD(offen)}, {"idxen", FIELD(idxen)},
                              {"glc", FIELD(glc)}, {"addr64", FIELD(addr64)}, {"slc", FIELD(slc)}, {"tfe", FIELD(tfe)}};
  constexpr Setting kUntyped[] = {{"lds", fld::MUBUF_lds}};
  // The data format if no modifier names one.
  if (typed) Put(fld::MTBUF_dfmt, 1);
  for (uint32_t i = 0; i < modifiers_.count; ++i) {
    const tk4_node& modifier = ModifierAt(i);
    if (Apply(settings, modifier) || (!typed && Apply(kUntyped, modifier))) continue;
    if (!typed || strcmp(modifier.text(), "format")) RefuseModifier(modifier, typed ? "" : "MUBUF");
    const tk4_node* formats = modifier.Get(1).node;
    if (modifier.count != 2 || !formats || formats->kind != tk4::List)
      tk4_error(tk_, "BADMOD", "Instruction '%s' format modifier requires an list for data/number formats.",
                inst_.name);
    for (uint32_t k = 0; k < formats->count; ++k) {
      // Each entry has its kind in the upper half and the value in the lower: kind 0 is the data
      // format, kind 3 the number format. 0x00030007 sets the number format to 7.
      const uint32_t which = formats->items()[k].a >> 16, format = formats->items()[k].a & 0xFFFF;
      if (which != 0 && which != 3)
        tk4_error(tk_, "BADMOD", "Intruction '%s' format argument unknown.", inst_.name);
      const fld::Field field = which ? fld::MTBUF_nfmt : fld::MTBUF_dfmt;
      // The value comes straight from the list, so its size is checked before it is stored.
      if (!HwFits(family_, field, format))
        tk4_error(tk_, "BADFMT",
                  "Instruction '%s' %s format modifier may not be specified directly in the instruction.", inst_.name,
                  which ? "number" : "data");
      Put(field, format);
    }
  }
  // Read back after the loop, so the order of the modifiers does not matter. A 64-bit address
  // excludes the other two ways of addressing.
  const uint32_t offen = Get(FIELD(offen)), idxen = Get(FIELD(idxen)), addr64 = Get(FIELD(addr64));
  if (addr64 && (offen || idxen))
    tk4_error(tk_, "NOADDR", "Instruction '%s' sets %saddr64, %sidxen, %soffen; this combination is illegal.",
              inst_.name, addr64 ? "" : "no", idxen ? "" : "no", offen ? "" : "no");

  const uint32_t data = std::max(inst_.result, inst_.sources[0]);
  uint32_t next = 0;
  if (data) {
    // With tfe, one more register follows the data.
    Put(FIELD(vdata), Vector(next++, data + Get(FIELD(tfe))));
    // One register each for offset and index, two for a 64-bit address. The operand is present
    // even if none is used, so at least one register is expected.
    Put(FIELD(vaddr), Vector(next++, std::max(offen + idxen + 2 * addr64, 1u)));
  }
  if (!data && !inst_.noData) return;                   // others work on caches
  Put(FIELD(srsrc), Field(next++, HwFieldKind::quad, 4));
  Put(FIELD(soffset), Source(next, 1, 0));
#undef FIELD
}

void tk4_assembler::Image() {
  Begin(HwFormat::MIMG);
  // One channel unless dmask says more; its modifier starts at 1, so the mask is never 0.
  Put(fld::MIMG_dmask, 1);
  ApplyAll({{"dmask", fld::MIMG_dmask, 1, 15}, {"unorm", fld::MIMG_unorm}, {"glc", fld::MIMG_glc},
            {"slc", fld::MIMG_slc}, {"r128", fld::MIMG_r128}, {"a16", fld::MIMG_a16}, {"tfe", fld::MIMG_tfe},
            {"lwe", fld::MIMG_lwe}, {"da", fld::MIMG_da}, {"d16", fld::MIMG_d16}}, "MIMG");
  // One register for each channel in the mask and one more for tfe: a mask of 1011 in binary with
  // tfe needs four. The modifiers must be read before this.
  Put(fld::MIMG_vdata, Vector(0, __builtin_popcount(Get(fld::MIMG_dmask)) + Get(fld::MIMG_tfe)));
  Put(fld::MIMG_vaddr, Vector(1, 4));
  // A short descriptor has four registers instead of eight.
  Put(fld::MIMG_srsrc, Field(2, HwFieldKind::quad, Get(fld::MIMG_r128) ? 4 : 8));
  // Operand 3 exists under this same condition, which CheckCount uses for the number of sources.
  if (tk4_takes_sampler(inst_)) Put(fld::MIMG_ssamp, Field(3, HwFieldKind::quad, 4));
}

void tk4_assembler::Export() {
  Begin(HwFormat::EXP);
  ApplyAll({{"done", fld::EXP_done}, {"compr", fld::EXP_compr}, {"vm", fld::EXP_vm}}, "EXP");
  uint32_t enabled = 0, codes[4] = {};
  for (uint32_t i = 0; i < 4; ++i) {
    // A channel that is `off` keeps code 0 and stays out of the mask.
    if (IsOfClass(i + 1, tk4_reg::Off)) continue;
    enabled |= 1 << i;
    codes[i] = Vector(i + 1, 1);
  }
  // Comes after the loop, because the target is checked together with the finished mask.
  Put(fld::EXP_target, ExportTarget(0, enabled));
  Put(fld::EXP_en, enabled);
  if (Get(fld::EXP_compr)) {                            // two channels a register
    for (uint32_t i = 0; i < 4; i += 2) {
      const uint32_t pair = enabled >> i & 3;
      if (pair == 3 && codes[i] != codes[i + 1])
        tk4_error(tk_, "BADCMP", "Instruction '%s' must have same operands for paired compr exports.", inst_.name);
    }
    // Channels go in twos, so each half of the mask must be full or empty; a mask of 1 passes the
    // loop above and is stopped here.
    if (enabled != 0 && enabled != 3 && enabled != 12 && enabled != 15)
      tk4_error(tk_, "BADCMP", "Export compr instruction has invalid enable mask 0x%x", enabled);
    // The second pair moves up to the second field: v4, v4, v7, v7 is written as 4, 7, 0, 0.
    codes[1] = codes[2], codes[2] = codes[3] = 0;
  }
  constexpr fld::Field kSources[4] = {fld::EXP_vsrc0, fld::EXP_vsrc1, fld::EXP_vsrc2, fld::EXP_vsrc3};
  for (uint32_t i = 0; i < 4; ++i) Put(kSources[i], codes[i]);
}

// Memory by address; for global and scratch memory with a base in scalar registers, or `off`.
void tk4_assembler::Flat() {
  const bool scratch = inst_.format == HwFormat::SCRATCH, global = inst_.format == HwFormat::GLOBAL;
  Begin(inst_.format);
  const char* format = kHwFormats[uint32_t(inst_.format)].name;
  constexpr Setting kSettings[] = {{"glc", fld::FLAT_glc}, {"slc", fld::FLAT_slc}, {"tfe", fld::FLAT_tfe},
                                   {"lds", fld::FLAT_lds}, {"nv", fld::FLAT_nv}};
  // Plain FLAT has an unsigned offset; global and scratch memory have a signed one in a wider
  // field.
  constexpr Setting kOffset[] = {{"inst_offset", fld::FLAT_offset, 0, 4095}},
                    kSignedOffset[] = {{"inst_offset", fld::FLAT_offset13, -4096, 4095}};
  for (uint32_t i = 0; i < modifiers_.count; ++i) {
    const tk4_node& modifier = ModifierAt(i);
    if (!Apply(kSettings, modifier) && !(scratch || global ? Apply(kSignedOffset, modifier) : Apply(kOffset, modifier)))
      RefuseModifier(modifier, format);
  }

  // The base is the last operand. Plain FLAT has none, and its last operand is data or address, so
  // the format is tested before `off`.
  const uint32_t last = operands_.count - 1;
  const bool based = (scratch || global) && !IsOfClass(last, tk4_reg::Off);
  uint32_t next = 0;
  if (results_) Put(fld::FLAT_vdst, Vector(next++, inst_.result + Get(fld::FLAT_tfe)));
  // Scratch memory can do without an address register; the operand is skipped and the field stays
  // as Begin left it.
  if (scratch && IsOfClass(next, tk4_reg::Off)) ++next;
  else Put(fld::FLAT_addr, Vector(next++, scratch || based ? 1 : 2));
  if (inst_.sources[0]) Put(fld::FLAT_data, Vector(next++, inst_.sources[0]));
  // The base is one register for scratch and two for global memory. HwNoBase stands for `off` and
  // is also what plain FLAT gets.
  Put(fld::FLAT_saddr, based ? Scalar(next, scratch ? 1 : 2, NoExecM0) : HwNoBase);
}

}  // namespace sc
