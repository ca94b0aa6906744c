// Operands of the assembler: is it what the instruction wants, and what does its field hold then.
//
// Scalar registers begin at a multiple of their number, or of 4. An array of registers must be consecutive; a single
// one stands for as many as the instruction takes.
#include <stdarg.h>

#include <cstdio>

#include "sc/isa_asm/assemble.h"

namespace sc {

namespace {

const char* NameOf(tk4_reg::Class itsClass) { return itsClass == tk4_reg::Vector ? "vgpr" : "sgpr"; }

}  // namespace

// Doesn't return, since tk4_error throws; the checks below count on that and use a value right
// after the line that refuses it. A text longer than 159 characters is cut. Operands count from 0.
void tk4_assembler::Refuse(const char* code, uint32_t i, const char* format, ...) {
  char text[160];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  tk4_error(tk_, code, "Operand %u of instruction '%s' %s", i, inst_.name, text);
}

// A result that isn't null has at least one item, so callers may read items()[0] without a further
// test. Operands that are missing, of another kind or empty all give null.
const tk4_node* tk4_assembler::RegisterAt(uint32_t i) const {
  const tk4_node* value = OperandAt(i);
  return value && value->kind == tk4::Register && value->count ? value : nullptr;
}

// Looks at the first element alone; that the others agree is checked in Registers and Named. True
// also means that RegisterAt(i) isn't null.
bool tk4_assembler::IsOfClass(uint32_t i, tk4_reg::Class itsClass) const {
  const tk4_node* value = RegisterAt(i);
  return value && tk4_reg(value->items()[0].a).itsClass() == itsClass;
}

bool tk4_assembler::IsNumber(uint32_t i) const {
  const tk4_node* value = OperandAt(i);
  return value && (value->kind == tk4::Integer || value->kind == tk4::Float);
}

// ---- Sources

uint32_t tk4_assembler::Source(uint32_t i, uint32_t registers, uint32_t allowed) {
  // The flags describe the operand taken last, so whoever encodes them must read them before the
  // next one. They are cleared here because the way through Number doesn't set them.
  negated_ = absolute_ = signExtended_ = false;
  // An instruction with a scalar result that accepts vectors reads a single lane. It can take a
  // vector register or a named constant, and the rest is refused below.
  const bool readsLane = inst_.result == HwScalar && allowed & Vectors;    // scalar registers and numbers have none
  if (IsNumber(i) && !readsLane) return Number(i, registers, allowed);
  const tk4_node* value = RegisterAt(i);
  // In a source field vector registers follow all other codes, so v5 becomes HwFirstVector + 5.
  if (allowed & Vectors && IsOfClass(i, tk4_reg::Vector))
    return HwFirstVector + Registers(i, tk4_reg::Vector, registers, allowed);
  const uint32_t word = value ? value->items()[0].a : 0, code = tk4_reg(word).number();
  const char* constant = IsOfClass(i, tk4_reg::Named) ? HwName(family_, HwNameKind::Constant, code) : nullptr;
  if (!constant && readsLane) Refuse("NOTNUM", i, "not allowed.");
  // Takes special registers, numbered ones and roles. What is no register at all ends there as
  // well, with its NOTGPR message.
  if (!constant) return Scalar(i, registers, allowed);
  // Called for its checks; the code it returns is the one at hand.
  Named(i, value, registers);
  // The code for a literal promises a further word, which only TakeLiteral supplies, so it can't
  // be written by name.
  if (code == HwLiteralFollows || (code == HwLdsDirect && !(allowed & LdsDirect)))
    Refuse("BADSPC", i, "cannot be %s.", constant);
  TakeModifiers(i, word, allowed);
  return code;
}

// Gives the short code of a number if the chip has one, or else HwLiteralFollows. An integer whose
// second word is set asks for a word of its own, even if a short code exists.
uint32_t tk4_assembler::ConstantCode(const tk4_node* number) const {
  const tk4_item& item = number->items()[0];
  return number->kind == tk4::Integer && item.b ? HwLiteralFollows : HwConstantCode(family_, item.a);
}

uint32_t tk4_assembler::Number(uint32_t i, uint32_t registers, uint32_t allowed) {
  const tk4_node* value = OperandAt(i);
  // IsNumber doesn't look at the count, so empty arrays and longer ones are refused here.
  if (value->count != 1) Refuse("NOTNUM", i, "not a constant.");
  const uint32_t code = ConstantCode(value);
  return code != HwLiteralFollows ? code : TakeLiteral(i, registers, allowed);
}

// There is room for one.
uint32_t tk4_assembler::TakeLiteral(uint32_t i, uint32_t registers, uint32_t allowed) {
  const uint32_t value = OperandAt(i)->items()[0].a;
  if (!(allowed & Literal))
    Refuse("LITENC", i, "must be specified as a literal constant, however this encoding cannot accommodate a literal.");
  // Operands with the same value share the word: 1000 twice is accepted, 1000 and 2000 aren't.
  if (hasLiteral_ && value != literal_)
    Refuse("TWOLIT", i, "is the second distinct literal constant, however this encoding can only accept one literal.");
  if (hasLiteral_ && registers > 1 && asic_.Has(tk4_asic::ShortLiteralsOnly)) Refuse("BADLIT", i, "must be 32 bits");
  hasLiteral_ = true;
  literal_ = value;
  return HwLiteralFollows;
}

uint32_t tk4_assembler::AlwaysLiteral(uint32_t i) {
  if (!IsNumber(i) || OperandAt(i)->count != 1) Refuse("NOTNUM", i, "must be a number.");
  // Doesn't ask for a short code, as the value must be in the word that follows. With secondKind_
  // set no literal is allowed, and TakeLiteral refuses it.
  return TakeLiteral(i, 1, secondKind_ ? 0u : uint32_t(Literal));
}

// ---- Registers

uint32_t tk4_assembler::Scalar(uint32_t i, uint32_t registers, uint32_t allowed) {
  const tk4_node* value = RegisterAt(i);
  const uint32_t word = value ? value->items()[0].a : 0, code = tk4_reg(word).number();
  // Whatever isn't a special register goes on to Registers, which also resolves roles such as
  // s_tgid_x.
  if (!IsOfClass(i, tk4_reg::Named) || !HwName(family_, HwNameKind::Register, code))
    return Registers(i, tk4_reg::Scalar, registers, allowed);
  Named(i, value, registers);
  // The upper bound is open: besides m0, every code from HwExec on is refused, not exec alone.
  if (allowed & NoExecM0 && (code == HwM0 || code >= HwExec))
    Refuse("BADSPC", i, "cannot be { exec_hi, exec_lo, m0 }.");
  if (allowed & NoVcc && (code == HwVcc || code == HwVcc + 1)) Refuse("BADSPC", i, "cannot be { vcc_hi, vcc_lo }.");
  TakeModifiers(i, word, allowed);
  return code;
}

uint32_t tk4_assembler::Vector(uint32_t i, uint32_t registers, uint32_t allowed) {
  return Registers(i, tk4_reg::Vector, registers, allowed);
}

// Special registers and constants. One name stands for the pair or group that begins there.
uint32_t tk4_assembler::Named(uint32_t i, const tk4_node* value, uint32_t registers) {
  const uint32_t code = tk4_reg(value->items()[0].a).number(), count = value->count;
  // Codes below 128 are registers, the rest constants. A constant has no neighbours to line up
  // with, so alignment matters only for registers.
  const bool isRegister = code < 128;
  // With registers 0 the number of elements isn't checked. A single name always passes, as it
  // stands for the whole group.
  if (registers && count != 1 && count != registers) Refuse("BADVEC", i, "contains too many components.");
  // A pair begins at an even code, and m0 never begins one. A group of four begins at a multiple
  // of 4 between the first trap register and 120.
  const bool pairs = !isRegister || (code % 2 == 0 && code != HwM0);
  const bool groups =
      !isRegister || (code % 4 == 0 && code >= uint32_t(target_.GetTrapTempCode()) && code <= 120);
  if ((registers == 2 && !pairs) || (registers == 4 && !groups)) Refuse("BADVEC", i, "is not aligned properly.");
  // An array must name the registers in order, without a gap: the low half of a pair, then the
  // high half.
  for (uint32_t k = 1; k < count; ++k) {
    const tk4_reg next(value->items()[k].a);
    if (next.itsClass() != tk4_reg::Named || next.number() != code + k) Refuse("BADVEC", i, "has mismatched elements.");
  }
  return code;
}

uint32_t tk4_assembler::Registers(uint32_t i, tk4_reg::Class itsClass, uint32_t registers, uint32_t allowed) {
  const char* name = NameOf(itsClass);
  const tk4_node* value = RegisterAt(i);
  uint32_t word = value ? value->items()[0].a : 0;
  // A role becomes the scalar register that holds it and then passes the same checks as one
  // written by number. The low 17 bits are number, component and class; the modifiers above them
  // are kept.
  if (value && tk4_reg(word).itsClass() == tk4_reg::Role)
    word = tk4_reg(tk4_reg::Scalar, ResolveRole(i, tk4_reg(word).number())).word | (word & ~0x1FFFFu);
  const tk4_reg first(word);
  if (!value || first.itsClass() != itsClass) Refuse("NOTGPR", i, "not a %s source.", name);
  if (first.component() != tk4_reg::Whole) Refuse("NOTSWZ", i, "is a %s and cannot accept a swizzle.", name);

  const uint32_t number = first.number(), scalars = target_.GetNamedSgprs();
  if (itsClass == tk4_reg::Scalar) {
    // Needs registers above 0, as it divides by it. For two registers s6 is accepted and s5 isn't;
    // for eight, s4 is accepted, since a multiple of 4 is enough.
    if (number % registers && number % 4)
      Refuse("BADALI", i, "is a %s and must be aligned to a multiple of %u.", name, std::min(registers, 4u));
    // The last register must exist too, not only the first. In the same way v255 can't begin a
    // pair below, as 255 + 2 is more than 256.
    if (number + registers > scalars)
      Refuse("BADALI", i, "exceeds the total number of SGPRs available (%u total SGPRs).", scalars);
  } else if (number + registers > 256) {
    Refuse("BADALI", i, "exceeds the total number of VGPRs available (%u total VGPRs).", 256);
  }
  if (value->count > 1) {
    // Runs at least once, so an array of the wrong length is always caught. If it is too short,
    // Get gives an empty item instead of reading past the end.
    for (uint32_t k = 1; k < value->count || k < registers; ++k) {
      const tk4_reg next(value->Get(k).a);
      if (value->count != registers || next.itsClass() != itsClass || next.number() != number + k)
        Refuse("BADVEC", i, "must specify %u consecutive %s addresses.", registers, name);
      // An operand has one set of modifiers for all its registers. The exclusive or leaves a bit
      // only where an element differs from the first.
      const uint32_t different = next.word ^ word;
      if (different & tk4_reg::Negate) Refuse("BADVEC", i, "has components with inconsistent negation modifiers.");
      if (different & tk4_reg::Absolute)
        Refuse("BADVEC", i, "has components with inconsistent absolute value modifiers.");
      if (different & tk4_reg::SignExtend)
        Refuse("BADVEC", i, "has components with inconsistent sign extend modifiers.");
    }
  }
  // Counted only after the checks, and up to the last register: two registers from v6 on make it
  // 7.
  NoteUse(itsClass, number + registers - 1);
  TakeModifiers(i, word, allowed);
  return number;
}

void tk4_assembler::TakeModifiers(uint32_t i, uint32_t word, uint32_t allowed, const char* article) {
  // Sets all three flags before any is refused. Only the first element's word is passed in, which
  // is enough once Registers has compared the others.
  negated_ = word & tk4_reg::Negate;
  absolute_ = word & tk4_reg::Absolute;
  signExtended_ = word & tk4_reg::SignExtend;
  if (negated_ && !(allowed & Modifiers)) Refuse("BADMOD", i, "cannot accept a negation modifier.");
  if (absolute_ && !(allowed & Modifiers)) Refuse("BADMOD", i, "cannot accept an absolute value modifier.");
  if (signExtended_ && !(allowed & SignExtension))
    Refuse("BADMOD", i, "cannot accept %s sign extend modifier.", article);
}

void tk4_assembler::NoteUse(tk4_reg::Class itsClass, uint32_t last) {
  tk4_shader& shader = tk_.context.shader;
  const bool vector = itsClass == tk4_reg::Vector;
  uint32_t& count = vector ? shader.vgpr_count : shader.sgpr_count;
  // The count is one more than the highest register used, so v7 makes it 8. It only grows, and if
  // the program has set it itself, going beyond it is an error.
  if (last < count) return;
  if (vector ? shader.vgprs_given : shader.sgprs_given) {
    const char* file = vector ? "VGPR" : "SGPR";
    tk4_error(tk_, "OVERSZ", "Referenced %s %u which exceeds explicit allocation of %u %ss.", file, last, count, file);
  }
  count = last + 1;
}

// The register that holds a system value, if the shader has asked for it.
uint32_t tk4_assembler::ResolveRole(uint32_t i, uint32_t role) {
  // The order matters, as these are compared with the shader's type.
  enum Type : uint32_t { Pixel, Vertex, Geometry, Export, Hull };
  const tk4_shader& s = tk_.context.shader;
  const uint32_t type = s.type;
  // Since Refuse throws, the value after the comma in the returns below is reached only if the
  // condition holds.
  auto want = [&](bool there, const char* otherwise) {
    if (!there) Refuse("GPRNAM", i, "%s", otherwise);
  };
  switch (role) {
    case 1: return want(s.scratch_en, "requires scratch be enabled."), s.s_scratch;
    case 2:
      // A pixel shader has this register without any setting, a vertex shader only with stream
      // output or offchip LDS, and other types never.
      want(type == Pixel || (type == Vertex && (s.so_en || s.oc_lds_en)), "requires SO or offchip LDS be enabled.");
      return s.s_vs_state;
    case 3: return want(s.so_en, "requires SO be enabled."), s.s_so_write_index;
    case 4: case 5: case 6: case 7: {
      const uint32_t base = role - 4;
      if (!s.so_base_en[base]) Refuse("GPRNAM", i, "requires SO base %u be enabled.", base);
      return s.s_so_base_offset[base];
    }
    case 8: return want(s.oc_lds_en, "requires offchip LDS be enabled."), s.s_offchip_lds;
    case 9:
      want(s.oc_lds_en && type == Export, "requires offchip LDS be enabled.");
      return s.s_second_offchip_lds;
    case 10:
      want(type == Geometry || type == Export, "only available in GS and ES shaders.");
      return s.s_ring_offset;
    case 11: return want(type == Geometry, "only available in GS shaders."), s.s_gs_input;
    case 12: return want(s.tg_size_en, "requires threadgroup size be enabled."), s.s_tg_size;
    case 13: return want(type == Hull, "only available in HS shaders."), s.s_tf_base;
    case 14: case 15: case 16: {
      const uint32_t axis = role - 14;
      if (!s.tgid_en[axis]) Refuse("GPRNAM", i, "requires threadgroup ID %c be enabled.", "XYZ"[axis]);
      return s.s_tgid[axis];
    }
    case 17: return want(s.wave_cnt_en, "requires wave count be enabled."), s.s_wave_cnt;
    case 18:
      // On a chip without this feature the name is refused like an unknown one.
      if (!target_.HasDispatchDraw()) break;
      return want(s.dispatch_draw_en, "only available in VS shaders."), s.s_global_wave_id;
  }
  Refuse("GPRNAM", i, "not a named GPR.");
}

bool tk4_assembler::IsVcc(uint32_t i) {
  const tk4_node* value = RegisterAt(i);
  // IsOfClass comes first, as value may be null. Named then checks the pair: vcc alone and both
  // halves in order are accepted, but an array that begins with vcc and goes on wrongly is an
  // error, not false.
  return IsOfClass(i, tk4_reg::Named) && tk4_reg(value->items()[0].a).number() == HwVcc && Named(i, value, 2) == HwVcc;
}

uint32_t tk4_assembler::Vcc(uint32_t i) {
  if (!IsVcc(i)) Refuse("NOTVCC", i, "must be vcc.");
  return HwVcc;
}

// ---- Others

// Signed or not, it must fit.
uint32_t tk4_assembler::Constant(uint32_t i, uint32_t bits) {
  const tk4_node* value = OperandAt(i);
  if (!value || value->kind != tk4::Integer || value->count != 1) Refuse("NOTINT", i, "must be an integer.");
  const int32_t number = value->items()[0].integer();
  // Fits if it does as an unsigned or as a signed number. With 16 bits 65535 and -32768 pass,
  // while 65536 and -32769 don't. Bits must be from 1 to 31, or the shifts have no meaning.
  if (number >> bits && number >> (bits - 1) != -1)
    Refuse("LITENC", i, "must be specified as a literal constant, however this encoding cannot accommodate a literal.");
  // Cuts off the copies of the sign: -1 in 16 bits becomes 65535.
  return uint32_t(number) & ((1u << bits) - 1);
}

uint32_t tk4_assembler::Label(uint32_t i) {
  // The distance isn't worked out here: tk4_note_branch gets the target's node, and the field is
  // given as 0.
  if (!tk4_note_branch(tk_, operands_.Get(i).node)) Refuse("NOTLBL", i, "must be a number, a label or an instance.");
  return 0;
}

uint32_t tk4_assembler::Parameter(uint32_t i) {
  const tk4_node* value = RegisterAt(i);
  // The number has the kind in its upper bits: 0 is p10, 1 is p20 and 2 is p0. A missing operand
  // gives 0 as well, but IsOfClass refuses it.
  const uint32_t which = value ? tk4_reg(value->items()[0].a).target() : 0;
  if (!IsOfClass(i, tk4_reg::Parameter) || value->count != 1 || which > 2)
    Refuse("BADPRM", i, "is not a parameter { p0, p10, p20 }.");
  return which;
}

uint32_t tk4_assembler::Attribute(uint32_t i, uint32_t allowed) {
  const tk4_node* value = RegisterAt(i);
  const tk4_reg attribute(value ? value->items()[0].a : 0);
  if (!IsOfClass(i, tk4_reg::Target) || value->count != 1 || attribute.target() != tk4_reg::Attribute)
    Refuse("BADATT", i, "is not an attribute.");
  if (attribute.index() > 32) Refuse("BADATT", i, "is an out-of-bounds attribute %u.", attribute.index());
  TakeModifiers(i, attribute.word, allowed, "an");
  return attribute.index();
}

uint32_t tk4_assembler::AttributeChannel(uint32_t i) {
  // To be called after Attribute has accepted the operand, as nothing here tests for null. An
  // attribute without a channel has the component Whole, which is 4, and is refused.
  const uint32_t channel = tk4_reg(RegisterAt(i)->items()[0].a).component();
  if (channel > 3) Refuse("BADATT", i, "does not have a valid channel.");
  return channel;
}

// What is exported says what kind of shader it is, and which channels its colours have.
uint32_t tk4_assembler::ExportTarget(uint32_t i, uint32_t channels) {
  const tk4_node* value = RegisterAt(i);
  if (!IsOfClass(i, tk4_reg::Target) || value->count != 1) Refuse("BADTGT", i, "must be an export target.");
  const tk4_reg target(value->items()[0].a);
  const uint32_t index = target.index();
  tk4_shader& shader = tk_.context.shader;
  auto check = [&](uint32_t count, const char* name) {
    if (index >= count) Refuse("BADTGT", i, "is an out-of-bounds %s target %u.", name, index);
  };
  switch (target.target()) {
    case tk4_reg::Color:
      check(8, "MRT");
      // Counts up to the highest index, not the number of exports: mrt2 alone gives 3.
      shader.mrt_export_count = std::max(shader.mrt_export_count, index + 1);
      // Several exports can share a target, so masks add up: 3 and then 12 make 15.
      shader.mrt_channel_masks[index] |= channels;
      return index;
    // The comma expression sets the flag and then returns 8, not the flag.
    case tk4_reg::Depth: return check(1, "Z"), shader.z_export_en = 1, 8;
    case tk4_reg::Null: return check(1, "null"), 9;
    case tk4_reg::Position:
      check(4, "position");
      shader.pos_export_count = std::max(shader.pos_export_count, index + 1);
      return 12 + index;
    case tk4_reg::ExportedParameter:
      check(32, "parameter");
      shader.param_export_count = std::max(shader.param_export_count, index + 1);
      return 32 + index;
  }
  Refuse("BADTGT", i, "is an invalid target.");
}

}  // namespace sc
