// The grammar of the IL text, and the words that each construct becomes.
//
//     mov_sat r0.xy, r1        47 440000 105 40001
//
// Nothing is built in between: an opcode and its modifiers fill an Instruction, whose words are written
// when the first operand begins; each operand is written when it has been read. So the output of a
// statement with an error ends where the error stands, and the next statement begins behind it.
//
// Functions that read a construct return false when the text doesn't fit: a syntax error at the token
// that comes next, unless fatal_ says that the translation ends here.
#include "sc/il/translate.h"
#include <charconv>
#include <cstring>
#include "sc/il/layout.h"
#include "sc/il/scanner.h"
#include "sc/il/word_buffer.h"

namespace sc::il {

namespace {

// Modifiers without a word that opcodes know.
constexpr ModifierSet kCoherent = ModifierSet(1) << 62;
constexpr ModifierSet kSint     = ModifierSet(1) << 63;

constexpr char kMismatch[] = "These modifiers don't go together on this opcode";

// An opcode with its modifiers, until its words are written.
struct Instruction {
  uint32_t    token = 0;             // the opcode token so far
  uint32_t    control = 0;           // bits that modifiers add to it
  ModifierSet missing = 0;           // modifiers that the opcode still expects
  ModifierSet given = 0;

  uint32_t extended = 0, second = 0, resourceType = 0, offsets = 0, resourceId = 0, samplerId = 0;
  bool hasExtended = false, hasSecond = false, hasResourceType = false, hasOffsets = false;
  bool hasResourceId = false, hasSamplerId = false;

  uint32_t precise = 0;              // components, x = bit 0
  uint32_t type = 0;                 // arguments of the modifiers of the same name
  uint32_t format = 0;
  uint32_t dataFormat = 0, numberFormat = 0, imageFormat = 0;
  uint32_t access = 0, view = 0, stride = 0, length = 0, apiSlot = 0;
  uint32_t id = 0;

  void extend(uint32_t bits) { extended |= bits; hasExtended = true; }
  bool has(ModifierSet modifier) const { return (given & modifier) != 0; }
};

// One index in brackets: a number, a component of an address register plus a number, or a component of
// any register plus a number.
struct Index {
  uint32_t relative = 0;             // as in an operand token
  uint32_t address = 0;              // the address word of mode 1
  uint32_t reg = 0, extension = 0;   // the register of mode 2
  uint32_t swizzle = 0;
  uint32_t offset = 0;
};

struct Operand {
  uint32_t token = 0;                // register type and number
  uint32_t extension = 0;
  bool     buffer = false;           // indexed by a word of its own, not by its register number
  int      indexes = 0;
  Index    index[2];
};

uint32_t swizzleOf(std::string_view text) {
  uint32_t code = 0, component = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    if (i < text.size()) switch (text[i] | 0x20) {
      default:            component = 0; break;
      case 'y': case 'g': component = 1; break;
      case 'z': case 'b': component = 2; break;
      case 'w': case 'a': component = 3; break;
      case '0':           component = 4; break;
      case '1':           component = 5; break;
    }
    code |= component << (4 * i);
  }
  return code;
}

class Translation {
 public:
  Translation(const char* text, const xlt_client_callbacks& client)
      : messages_(client), scanner_(text, messages_), out_(client) {}

  bool open() { return out_.open(); }
  bool xlt_parse();
  const Scanner& scanner() const { return scanner_; }
  const tk4_word_buffer& output() const { return out_; }

 private:
  // Tokens. The next one is read only when somebody asks for it: what it is may depend on the words
  // before it.
  TokenClass peek() {
    if (!peeked_) next_ = scanner_.yylex();
    peeked_ = true;
    return next_;
  }
  const Token& take() {                                 // valid until the next peek
    peek();
    peeked_ = false;
    if (quiet_) --quiet_;
    return scanner_.token;
  }
  bool at(int cls) { return peek() == cls; }
  bool skip(int cls) { return at(cls) && (take(), true); }
  bool read(int cls, uint32_t& value) {
    if (!at(cls)) return false;
    value = take().value;
    return true;
  }
  bool argument(int cls, uint32_t& value) { return skip('(') && read(cls, value) && skip(')'); }

  template <class... Arguments>
  void report(const char* format, Arguments... arguments) {
    messages_.xlt_report(scanner_.place(), format, arguments...);
  }
  template <class... Arguments>
  bool fatal(const char* format, Arguments... arguments) {
    report(format, arguments...);
    fatal_ = true;
    return false;
  }

  // "(eq)", "(2d,unnorm)": ORs the second argument into its place.
  bool oneOrTwo(uint32_t& first, uint32_t& second) {
    uint32_t bits = 0;
    if (!skip('(') || !read(CONTROLOP, first) || (skip(',') && !read(CONTROLOP, bits)) || !skip(')')) return false;
    second |= bits;
    return true;
  }

  // A number that its field must hold.
  bool within(uint32_t value, uint32_t most, const char* what = "number") {
    return value <= most || fatal("The %s (%d) is not in range [0 - %d].\n", what, int(value), int(most));
  }

  // Statements.
  static bool startsStatement(int cls);
  bool statement();
  void xlt_begin_instruction(uint32_t row);
  bool shaderVersion(uint32_t type);
  bool instruction(TokenClass cls, uint32_t row);
  bool fixedInstruction(uint32_t word);
  bool declaration(TokenClass cls, uint32_t word);
  bool inputOrOutput(uint32_t word);
  bool literalInstruction(uint32_t word);
  bool immediateBuffer(uint32_t word);
  bool macroDefinition();
  bool macroCall();
  bool list();
  void xlt_emit_comment(std::string_view text);

  // Modifiers.
  bool precisePrefix();
  bool specifiers();
  bool imageControls();
  bool imageControl(int cls, bool& known);
  bool resourceId(uint32_t id);
  bool elementFormat(uint32_t& bits);
  bool finishOpcode();
  bool addResourceType(uint32_t opcode);
  void emitOpcode();

  // Operands.
  bool operands(const OperandCounts& counts);
  bool destination(uint32_t* type = nullptr);
  bool source();
  bool label();
  bool literal();
  bool literals(uint32_t count);
  bool registerText(Operand& operand);
  bool bracket(Index& index);
  bool writeMask(uint32_t& mask);
  void emitOperand(const Operand& operand, bool modified, uint32_t modifiers);

  void xlt_emit_word(uint32_t word) { out_.put_word(word); }

  Messages        messages_;
  Scanner         scanner_;
  tk4_word_buffer out_;
  TokenClass      next_ = END_OF_TEXT;
  bool            peeked_ = false;
  bool            fatal_ = false;
  int             quiet_ = 0;          // syntax errors are silent until so many tokens have been accepted
  int             syntaxErrors_ = 0;
  Instruction     now_;
};

// ---- Statements ----

bool Translation::xlt_parse() {
  do {                                                  // a text has one statement at least
    now_ = {};
    scanner_.opcodeRow = 0;
    scanner_.floatLiterals = false;
    scanner_.usageGiven = false;
    const bool fits = statement();
    if (out_.failed()) fatal("out of memory");
    if (fatal_) return false;
    if (fits) continue;

    if (!quiet_) {
      ++syntaxErrors_;
      peek();
      report("syntax error");
    }
    quiet_ = 3;
    scanner_.opcodeRow = 0;
    while (!at(END_OF_TEXT) && !startsStatement(peek())) peeked_ = false;
  } while (!at(END_OF_TEXT));
  return syntaxErrors_ == 0;
}

bool Translation::startsStatement(int cls) {
  return (cls >= OPCODE00 && cls <= MP && cls != OPCODE10L && cls != RT && cls != MP) || cls == COMMENT_STRING;
}

bool Translation::statement() {
  if (!startsStatement(peek())) return false;
  const TokenClass cls = next_;
  const uint32_t word = take().value;                   // a row of xlt_opcode_table, or an opcode token
  switch (cls) {
  case COMMENT_STRING:            xlt_emit_comment(scanner_.token.text); return true;
  case SHADER_TYPE_VS:            return shaderVersion(0);
  case SHADER_TYPE_PS:            return shaderVersion(1);
  case SHADER_TYPE_GS:            return shaderVersion(2);
  case SHADER_TYPE_CS:            return shaderVersion(3);
  case SHADER_TYPE_HS:            return shaderVersion(4);
  case SHADER_TYPE_DS:            return shaderVersion(5);
  case Kw_defmacro:               xlt_begin_instruction(word); return macroDefinition();
  case Kw_mcall:                  xlt_begin_instruction(word); return macroCall();
  case OPCODE:                    return fixedInstruction(word);
  case OPCODE_DCL_TS:             xlt_emit_word(word); return true;
  case OPCODE_DCL_IOPUT:          return inputOrOutput(word);
  case OPCODE_SPECIAL_DEF: case DCL_LITERAL: return literalInstruction(word);
  case DCL_IMMED_CONST:           return immediateBuffer(word);
  default:                        return cls <= IOOPCODE17 ? instruction(cls, word) : declaration(cls, word);
  }
}

void Translation::xlt_begin_instruction(uint32_t row) {
  scanner_.opcodeRow = int(row);
  now_.token = xlt_opcode_table[row].il_token;
  now_.missing = xlt_opcode_table[row].required;
}

// "il_ps_3_0_rt"
bool Translation::shaderVersion(uint32_t type) {
  uint32_t major = 2, minor = 2, flags = 0;
  if (skip('_') && !(read(INTEGER_LITERAL, major) && skip('_') && read(INTEGER_LITERAL, minor))) return false;
  for (;;) {
    if (skip(MP)) flags |= 1u << 24;
    else if (skip(RT)) flags |= 1u << 25;
    else break;
  }
  xlt_emit_word(0);
  xlt_emit_word(flags | type << 16 | (major & 0xff) << 8 | (minor & 0xff));
  return true;
}

// An instruction of opcode_words.def.
bool Translation::instruction(TokenClass cls, uint32_t row) {
  if (cls == OPCODE00INT) {                             // its modifiers mean nothing, its integer is one
    uint32_t value;
    if (!specifiers() || !read(INTEGER_LITERAL, value)) return false;
    if (!within(value, 0x3fff)) return false;
    now_ = {};
    xlt_begin_instruction(row);
    now_.control = value << 16;
    return precisePrefix() && finishOpcode();
  }

  xlt_begin_instruction(row);
  const bool modifiersFirst = cls == OPCODE00L || cls == OPCODE01L || cls == OPCODE00FMT4;
  if (!modifiersFirst && !precisePrefix()) return false;
  if (!(cls >= IOOPCODE10 ? imageControls() : specifiers())) return false;
  if (modifiersFirst && !precisePrefix()) return false;
  if (!finishOpcode()) return false;

  const OperandCounts counts = operandCounts(now_.token);
  switch (cls) {
  case OPCODE00FMT4: {
    uint32_t formats = 0;
    for (int i = 0; i < 4; ++i)
      if (!elementFormat(formats)) return false;
    xlt_emit_word(formats);
    return true;
  }
  case OPCODE1X: {                                      // image descriptors are set from two halves
    uint32_t type;
    if (!destination(&type) || !skip(',') || !source()) return false;
    return (type != 63 && type != 66) || (skip(',') && source());
  }
  case OPCODEXY:
    if (!skip('(') || !operands({counts.dsts, 0, 0})) return false;
    return skip(')') && skip(',') && skip('(') && operands({0, counts.srcs, 0}) && skip(')');
  default:
    return operands(counts);
  }
}

// An instruction whose words hold the extended words like those above, but know no checked modifiers.
bool Translation::fixedInstruction(uint32_t word) {
  now_.token = word;
  if (!specifiers()) return false;
  now_.token |= now_.control & 0xffff0000;
  emitOpcode();
  return !fatal_ && operands(operandCounts(word));
}

// Declarations and the like: the opcode and its control bits, then what only this one has.
bool Translation::declaration(TokenClass cls, uint32_t word) {
  if (cls == OPCODE_DCL_1TO3_INT) {
    uint32_t values[3], count = 0;
    do {
      if (count == 3 || !read(INTEGER_LITERAL, values[count])) return false;
      ++count;
    } while (skip(','));
    xlt_emit_word(word | count << 16);
    for (uint32_t i = 0; i < count; ++i) xlt_emit_word(values[i]);
    return true;
  }

  now_.token = word;
  if (!specifiers()) return false;
  const uint32_t opcode = opcodeOf(word);
  if (cls == OPCODE_NO_OPS && at(Kw_fmt) && !elementFormat(now_.control)) return false;
  if (opcode == IL_dcl_typed_uav || opcode == IL_dcl_typeless_uav) {
    xlt_emit_word((now_.access & 3) << 26 | (now_.id & 0x3ff) << 16 | opcode);
    if (opcode == IL_dcl_typed_uav) {
      xlt_emit_word((now_.type & 0x3f) << 4 | (now_.format & 0xf));
    } else {
      xlt_emit_word(now_.has(mod::_stride) ? now_.stride : 4);
      xlt_emit_word(now_.length);
    }
    return true;
  }

  xlt_emit_word((now_.control & 0xffff0000) | opcode);
  switch (cls) {
  case OPCODE_DCL_FUNCTION_TABLE:
    return skip('=') && list();
  case OPCODE_DCL_INTERFACE_PTR:
    return skip('[') && label() && skip(']') && skip('[') && label() && skip(']') && skip('=') && list();
  default:                                              // the rest has operands or nothing
    return operands(operandCounts(opcode));
  }
}

// "dcl_input", "dcl_output"
bool Translation::inputOrOutput(uint32_t word) {
  if (!specifiers()) return false;
  uint32_t token = now_.control;
  if (!scanner_.usageGiven) token |= 0x60000;
  if (opcodeOf(token) != IL_dcl_custom_input) token = (token & 0xffff0000) | word;
  if (word == IL_dcl_output)
    token |=
        (now_.has(mod::_d16) ? 1u << 21 : 0) | (now_.has(mod::_uint) ? 1u << 22 : 0) | (now_.has(kSint) ? 1u << 23 : 0);
  else
    token |= now_.has(mod::_d16) ? 1u << 24 : 0;
  xlt_emit_word(token);
  return destination();
}

// "def", "mov_lit", "dcl_literal" and the declarations of one number
bool Translation::literalInstruction(uint32_t word) {
  const OperandCounts counts = operandCounts(word);
  xlt_emit_word(word);
  uint32_t type;
  if (counts.dsts) {
    if (!destination(&type)) return false;
    // Floats but for boolean and integer constants, and buffers.
    scanner_.floatLiterals = type != 0 && type != 2 && type != 30 && type != 31 && type != 35 && type != 38;
  }
  if (counts.srcs && !source()) return false;
  return (counts.dsts + counts.srcs == 0 || skip(',')) && literals(counts.data);
}

// "dcl_immed_cbcount = 2 7 8": the number of words, then the words
bool Translation::immediateBuffer(uint32_t word) {
  if (!skip('=')) return false;
  xlt_emit_word(word | kHasExtended);
  if (!at(INTEGER_LITERAL) && !at(UINTEGER_LITERAL)) return false;
  uint32_t count = scanner_.token.value;
  literal();
  for (; count; --count)
    if (!literal()) return false;
  return true;
}

// "mdef(3)_out(1)_in(2)_outline"
bool Translation::macroDefinition() {
  uint32_t id, outputs, inputs;
  if (!argument(INTEGER_LITERAL, id) || !skip(Kw_out) || !argument(INTEGER_LITERAL, outputs) || !skip(Kw_in) ||
      !argument(INTEGER_LITERAL, inputs))
    return false;
  const bool outline = skip(Kw_outline);
  if (!within(id, 0x3fff, "id") || !within(outputs, 0xff) || !within(inputs, 0xff)) return false;
  scanner_.declarationMode = true;
  xlt_emit_word(now_.token | id << 16);
  xlt_emit_word(inputs | outputs << 8 | (outline ? 1u << 16 : 0));
  return true;
}

// "mcall(3)(r0),(r1, r2)"
bool Translation::macroCall() {
  uint32_t id;
  if (!argument(INTEGER_LITERAL, id) || !within(id, 0x3fff, "id")) return false;
  xlt_emit_word(now_.token | id << 16);
  const uint32_t countsAt = out_.wordCount();
  xlt_emit_word(0);
  uint32_t counts[2] = {0, 0};
  for (int side = 0; side < 2; ++side) {
    if ((side && !skip(',')) || !skip('(')) return false;
    if (!at(')')) do {
      if (!(side ? source() : destination())) return false;
      ++counts[side];
    } while (skip(','));
    if (!skip(')')) return false;
  }
  if (!within(counts[0], 0x3fff) || !within(counts[1], 0xffff)) return false;
  if (!out_.failed()) out_.words()[countsAt] = counts[0] << 16 | counts[1];
  return true;
}

// "{1, 2} {3}": the number of integers, then all of them
bool Translation::list() {
  const uint32_t countAt = out_.wordCount();
  xlt_emit_word(0);
  if (!at('{')) return false;
  while (skip('{')) {
    do {
      if (!label()) return false;
    } while (skip(','));
    if (!skip('}')) return false;
  }
  if (!out_.failed()) out_.words()[countAt] = out_.wordCount() - countAt - 1;
  return true;
}

// A record holds 65535 words of text with the NUL; a longer comment becomes several.
void Translation::xlt_emit_comment(std::string_view text) {
  constexpr size_t kMost = 0xffff * 4 - 1;
  do {
    const std::string_view part = text.substr(0, kMost);
    const uint32_t words = uint32_t(part.size()) / 4 + 1;
    const uint32_t padding = 0;
    xlt_emit_word(IL_comment);
    xlt_emit_word(words);
    out_.put_bytes(part.data(), uint32_t(part.size()));
    out_.put_bytes(&padding, words * 4 - uint32_t(part.size()));
    text.remove_prefix(part.size());
  } while (!text.empty());
}

// ---- Modifiers ----

bool Translation::precisePrefix() {
  if (at(PRECISE_OP)) now_.precise = take().value;
  return true;
}

// "_fmtx(float)": ORs the format into the bits of its component
bool Translation::elementFormat(uint32_t& bits) {
  uint32_t shift;
  if (!read(Kw_fmt, shift) || !argument(ELEM_FMT, now_.format)) return false;
  bits |= now_.format << shift;
  return true;
}

// The modifiers between an opcode and its operands.
bool Translation::specifiers() {
  using namespace mod;
  for (;;) {
    uint32_t value = 0;
    auto flag = [&](ModifierSet modifier) { take(); now_.given |= modifier; return true; };
    auto valued = [&](ModifierSet modifier, int cls, uint32_t& place) {
      take();
      now_.given |= modifier;
      now_.missing &= ~modifier;
      return argument(cls, place);
    };
    bool fits = true;
    switch (peek()) {
    case CONTROLOP:        now_.control |= take().value; break;
    case PRIMOD:           now_.extend(take().value); break;
    case SECMOD:           now_.second |= take().value; now_.hasSecond = true; break;
    case CONTROL_BIT_FLAG:
      do {
        if (!read(CONTROL_BIT_FLAG, value)) return false;
        now_.control |= value;
      } while (skip('|'));
      break;
    case CMPVALUE: {
      constexpr uint32_t kValues[] = {0x3f000000, 0x3f800000, 0xbf000000, 0xbf800000};     // 0.5, 1, -0.5, -1
      const uint32_t bits = take().value;
      for (uint32_t i = 0; i < 4; ++i)
        if (bits == kValues[i]) now_.control |= (i + 1) << 22;
      break;
    }
    case Kw_relop: case Kw_zeroop:
      now_.missing &= ~(at(Kw_relop) ? _relop : _zeroop);
      take();
      fits = oneOrTwo(value, value);
      now_.control |= value;
      break;
    case Kw_uint:          now_.control |= 0x1000000; fits = flag(_uint); break;
    case Kw_sint:          fits = flag(kSint); break;
    case Kw_coherent:      fits = flag(kCoherent); break;
    case Kw_cached:        fits = flag(_cached); break;
    case Kw_uncached:      fits = flag(_uncached); break;
    case Kw_volatile:      fits = flag(_volatile); break;
    case Kw_aligned:       fits = flag(_aligned); break;
    case Kw_arena:         fits = flag(_arena); break;
    case Kw_slc:           fits = flag(_slc); break;
    case Kw_glc:           fits = flag(_glc); break;
    case Kw_prt:           fits = flag(_prt); break;
    case Kw_d16:           fits = flag(_d16); break;
    case Kw_a16:           fits = flag(_a16); break;
    case Kw_g16:           fits = flag(_g16); break;
    case Kw_inclusive:     fits = flag(_inclusive); break;
    case Kw_ext_indirect:  fits = flag(_indirect); break;
    case Kw_ext_direct:    fits = flag(_direct); break;
    case Kw_wave:          fits = flag(_wave); break;
    case Kw_rov:           fits = flag(_rov); break;
    case Kw_inst64:        fits = flag(_b64); break;
    case Kw_non_uniform_res_idx: case Kw_non_uniform_sam_idx: fits = flag(_non_uniform_res_idx); break;

    case Kw_nfmt:          fits = valued(_fmt, ELEM_FMT, now_.format); break;
    case Kw_buf_dfmt:      fits = valued(_buf_dfmt, BUF_DFMT, now_.dataFormat); break;
    case Kw_buf_nfmt:      fits = valued(_buf_nfmt, BUF_NFMT, now_.numberFormat); break;
    case Kw_access:        fits = valued(_access, ACCESS_TYPE, now_.access); break;
    case Kw_length:        fits = valued(0, INTEGER_LITERAL, now_.length); break;
    case Kw_stride:        fits = valued(_stride, INTEGER_LITERAL, now_.stride); break;
    case Kw_view:          fits = valued(_view, VIEW_TYPE, now_.view); break;
    case Kw_api_slot:      fits = valued(_api_slot, INTEGER_LITERAL, now_.apiSlot); break;
    case Kw_id:            fits = valued(_id, INTEGER_LITERAL, value) && resourceId(value); break;
    case Kw_size:          fits = valued(_size, DATA_SIZE, value); now_.control |= value << 26; break;
    case Kw_wvflag:        fits = valued(_wvflag, WVFLAG, value); now_.control |= value << 24; break;
    case Kw_cntop:         fits = valued(_cntop, CNTOP, value); now_.control |= value << 26; break;
    case Kw_offset:        fits = valued(_offset, INTEGER_LITERAL, value) && within(value, 0xff); now_.control |= value << 16; break;
    case Kw_num:           fits = valued(_num, INTEGER_LITERAL, value) && within(value, 0x3fff); now_.control |= value << 16; break;
    case Kw_addr_mode:
      fits = valued(0, INTEGER_LITERAL, value);
      if (value == 64) now_.given |= _addr;
      break;
    case Kw_unroll:
      if (!valued(_unroll, INTEGER_LITERAL, value)) return false;
      if (value > 4095) return fatal("unroll factor %d not in range [0 - 4095]\n", int(value));
      now_.control |= (value ? value : 8191) << 16;     // 0: don't unroll
      break;
    case Kw_type: {                                     // "_type(2d)", "_type(2d,unnorm)"
      uint32_t unnormalized = 0;
      take();
      if (!oneOrTwo(value, unnormalized)) return false;
      now_.given |= _type;
      now_.type = value >> 24;
      if (!IsUavOpcode(now_.token)) now_.control |= value | unnormalized;
      else if (unnormalized) return fatal(kMismatch);   // UAVs have no place for it
      break;
    }
    default:
      return true;
    }
    if (!fits) return false;
  }
}

// The modifiers of an image opcode: one at least.
bool Translation::imageControls() {
  bool known;
  if (!imageControl(peek(), known) || !known) return false;
  do {
    if (!imageControl(peek(), known)) return false;
  } while (known);
  return true;
}

bool Translation::imageControl(int cls, bool& known) {
  static constexpr struct { TokenClass cls; uint32_t bit; } kExtendedBits[] = {
      {Kw_uav, 4}, {Kw_prt, 5}, {Kw_lwe, 7}, {Kw_slc, 8}, {Kw_glc, 9}, {Kw_ext_indirect, 10}, {Kw_d16, 11},
      {Kw_lodnz, 12}, {Kw_no_merge, 13}, {Kw_ext_direct, 14}, {Kw_a16, 15}, {Kw_grad_adjust, 16},
      {Kw_non_uniform_res_idx, 19}, {Kw_non_uniform_sam_idx, 20}, {Kw_g16, 21}};
  known = true;
  for (const auto& row : kExtendedBits)
    if (row.cls == cls) {
      take();
      now_.extend(1u << row.bit);
      return true;
    }

  const uint32_t opcode = opcodeOf(now_.token);
  uint32_t value = 0;
  switch (cls) {
  case Kw_id:       take(); return argument(INTEGER_LITERAL, value) && resourceId(value);
  case Kw_sampler:
    take();
    if (!argument(INTEGER_LITERAL, value)) return false;
    if (value <= 15) {
      now_.control |= value << 24;
    } else if (now_.token & kIndexed) {
      now_.extend(1u << 18);
      now_.samplerId = value;
      now_.hasSamplerId = true;
    } else {
      return within(value, 15, "id");
    }
    return true;
  case Kw_restype:
    take();
    now_.hasResourceType = true;
    return argument(EXTRESTYPE, now_.resourceType);
  case Kw_coordtype: case Kw_comp:
    take();
    if (!argument(PRIMOD, value)) return false;
    now_.extend(value);
    return true;
  case Kw_aoff: {
    uint32_t x, y, z;
    take();
    if (!skip('(') || !read(INTEGER_LITERAL, x) || !skip(',') || !read(INTEGER_LITERAL, y) || !skip(',') ||
        !read(INTEGER_LITERAL, z) || !skip(')'))
      return false;
    now_.offsets = (x & 0xff) | (y & 0xff) << 8 | (z & 0xff) << 16;
    now_.hasOffsets = true;
    return true;
  }
  case Kw_size:
    take();
    if (!argument(DATA_SIZE, value)) return false;
    now_.token = (now_.token & ~(3u << 26)) | value << 26;
    return true;
  case Kw_img_dfmt: take(); now_.given |= mod::_img_dfmt; return argument(IMG_DFMT, now_.imageFormat);
  case Kw_ras:      take(); now_.control |= 1u << 24; return true;
  case Kw_uint:     take(); now_.control |= opcode == IL_sampleinfo ? 1u << 25 : 1u << 24; return true;
  case Kw_cached:   take(); now_.given |= mod::_cached; return true;
  case Kw_uncached: take(); now_.given |= mod::_uncached; return true;
  case Kw_volatile: take(); now_.given |= mod::_volatile; return true;
  case Kw_aligned:  take(); now_.given |= mod::_aligned; return true;
  case Kw_clamp:
    if (!(xlt_opcode_table[scanner_.opcodeRow].allowed & mod::_clamp))
      return fatal("modifier %s is not valid for %s\n", "_clamp", xlt_opcode_table[scanner_.opcodeRow].name.data());
    take();
    now_.extend(1u << 6);
    return true;
  default:
    known = false;
    return true;
  }
}

bool Translation::resourceId(uint32_t id) {
  const uint32_t opcode = opcodeOf(now_.token);
  const Layout layout = opcodeRow(opcode).layout;
  const bool image = layout == Layout::Image || layout == Layout::SampleInfo || layout == Layout::BufferInfo;
  const bool srv = layout == Layout::Srv;
  const bool narrow =
      image || srv || opcode == IL_dcl_raw_srv || opcode == IL_dcl_struct_srv || opcode == IL_dcl_resource;
  const uint32_t most = opcode == IL_dcl_uav ? 15 : narrow ? 255 : 1023;     // what the id's field holds
  now_.id = id;
  if (id <= most) {
    now_.control |= id << 16;
  } else if (now_.token & (opcode == IL_sampleinfo ? kIndexedSampleInfo : kIndexed)) {
    now_.extend(image ? 1u << 17 : srv ? 1u << 10 : 1u << 19);
    now_.resourceId = id;
    now_.hasResourceId = true;
  } else {
    return within(id, most, "id");
  }
  return true;
}

// All modifiers are known: checks them, places what is left of them, and writes the opcode's words.
bool Translation::finishOpcode() {
  using namespace mod;
  static constexpr struct { ModifierSet modifier; const char* message; bool fatal; } kExpected[] = {
      {_zeroop, "Opcode requires zeroop", false}, {_api_slot, "Opcode requires api_slot", false},
      {_offset, "Opcode requires offset", true},  {_wvflag, "Opcode requires wvflag", true},
      {_cntop, "Opcode requires cntop", true},    {_num, "Opcode requires num", true}};
  for (const auto& row : kExpected)
    if (now_.missing & row.modifier) {
      if (row.fatal) return fatal("%s", row.message);
      report("%s", row.message);
    }

  now_.token |= now_.control & 0xffff0000;
  const uint32_t opcode = opcodeOf(now_.token);
  const OpcodeRow& row = opcodeRow(opcode);
  const bool srv = row.layout == Layout::Srv;

  // Whether a modifier was given to an opcode that takes it.
  auto fits = [&](ModifierSet modifier, bool takes, const char* word) {
    if (!now_.has(modifier)) return false;
    if (!takes) report("%s modifier not allowed on this opcode", word);
    return takes;
  };
  auto can = [&](uint32_t properties) { return (row.properties & properties) != 0; };
  auto cache = [&](uint32_t code) { now_.token = (now_.token & ~(3u << 26)) | code << 26; };
  if (fits(_cached, can(CACHE), "_cached")) cache(1);
  if (fits(_uncached, can(CACHE), "_uncached")) cache(2);
  if (fits(_volatile, can(CACHE), "_volatile")) cache(3);
  if (fits(_aligned, can(ALIGN), "_aligned")) now_.token |= 1u << 30;
  if (fits(_arena, can(ATOMIC), "_arena")) now_.token |= 1u << 31;

  if (now_.has(_prt | _g16 | _d16 | _a16 | _inclusive)) now_.hasExtended = true;
  if (fits(_prt, can(ALIGN) || srv, "_prt")) now_.extend(srv ? 1u << 7 : 1u << 11);
  if (fits(_g16, can(G16), "_g16")) now_.extend(1u << 21);
  if (fits(_d16, can(D16) || srv, "_d16")) now_.extend(srv ? 1u << 9 : 1u << 17);
  if (fits(_a16, can(A16), "_a16")) now_.extend(1u << 18);
  if (fits(_inclusive, can(SCAN), "_inclusive")) now_.token |= 1u << 16;

  if (!addResourceType(opcode)) return false;

  if (opcode == IL_load_descriptor && now_.has(_non_uniform_res_idx)) now_.token |= 1u << 16;
  if (fits(kCoherent, opcode == IL_uav_raw_load, "_coherent")) now_.extend(1u << 21);
  if (now_.has(_buf_dfmt | _buf_nfmt)) {
    const uint32_t formats = now_.numberFormat << 4 | now_.dataFormat;
    now_.extend(srv ? formats : can(D16) && can(RAW | STRUCT) ? formats << 4 : 0);
  }
  if (now_.has(_img_dfmt)) now_.extend(can(PACKED) ? now_.imageFormat << 22 : 0);
  if (fits(_wave, opcode == IL_receivelane, "_wave")) now_.token |= 1u << 16;
  if (now_.has(_api_slot)) now_.extend(now_.apiSlot);
  if (now_.has(_addr)) now_.token |= 1u << 29;
  if (now_.has(_b64)) now_.hasExtended = true;
  if (fits(_b64, can(ATOMIC | FATOMIC), "_b64")) now_.extend(1u << 12);
  if (now_.has(_rov)) now_.extend(1u << 13);

  if (now_.precise) xlt_emit_word((now_.precise & 0x3fff) << 16 | IL_precise);
  emitOpcode();
  return !fatal_;
}

// What an access through a resource operand says about the resource.
bool Translation::addResourceType(uint32_t opcode) {
  using namespace mod;
  const OpcodeRow& row = opcodeRow(opcode);
  const bool uav = row.layout == Layout::Uav, srv = row.layout == Layout::Srv;
  const bool indexed = (uav || srv) && now_.token & kIndexed;
  const bool plain = IsUavLoadStoreOpcode(opcode);
  const bool append = opcode == IL_append_buf_alloc || opcode == IL_append_buf_consume;
  const bool viewed = now_.has(_view);
  enum { Typed, Raw, Struct };

  if (row.layout == Layout::Image && now_.token & kIndexed) now_.hasResourceType = true;
  if (row.layout == Layout::SampleInfo && now_.token & kIndexedSampleInfo) now_.hasResourceType = true;

  if (uav && indexed && !plain && !append && !viewed)
    return fatal("indexed UAV operations, except loads, stores, append and consume, must specify view type");
  if (viewed) {
    if (now_.view == Struct && row.properties & (TYPED | RAW))
      return fatal("typed or raw UAV load or store should not specify as structured view");
    if (now_.view == Raw && row.properties & (TYPED | STRUCT))
      return fatal("typed or struct UAV load or store should not specify as raw view");
    now_.extend(now_.view << 15);
  } else if (append && indexed) {
    now_.extend(1u << 15);
  }

  if (!indexed && !now_.has(_indirect | _direct)) return true;
  if (row.properties & TYPED || (!plain && viewed && now_.view == Typed)) {
    if (!now_.type || now_.has(_stride))
      return fatal("typed UAV access must specify \"_type(%d)\" but not \"_stride(%d)\"", int(now_.type),
                   int(now_.stride));
    now_.resourceType = (now_.format & 0xf) << 6 | (now_.type & 0x3f);
  } else {
    if (now_.has(_stride) && (opcode == IL_uav_raw_load || opcode == IL_uav_raw_store || opcode == IL_srv_raw_load))
      return fatal("raw UAV or SRV should not specify stride modifier");
    if (uav && (now_.has(_type) || now_.format))
      return fatal("typeless UAV access must not specify either \"_type(%d)\" or \"_fmt(%d)\" instruction modifier",
                   int(now_.type), int(now_.format));
    now_.resourceType = now_.stride;
  }
  now_.hasResourceType = true;
  if (now_.has(_indirect)) now_.extend(1u << 0);
  else if (now_.has(_direct)) now_.extend(srv ? 1u << 8 : 1u << 14);
  if (now_.access) now_.extend((now_.access & 3) << 2);
  if (now_.has(_non_uniform_res_idx)) now_.extend(srv ? 1u << 11 : 1u << 20);
  return true;
}

void Translation::emitOpcode() {
  const uint32_t begin = out_.wordCount();
  const bool arena = now_.has(mod::_arena);
  xlt_emit_word(now_.token | (now_.hasExtended ? kHasExtended : 0) | (now_.hasSecond ? kHasSecond : 0) |
                (now_.hasOffsets ? kHasOffsets : 0));
  if (now_.hasExtended) xlt_emit_word(now_.extended);
  if (now_.hasSecond) xlt_emit_word(now_.second);
  if (now_.hasResourceType) xlt_emit_word(now_.resourceType);
  if (now_.hasOffsets) xlt_emit_word(now_.offsets);
  if (now_.hasResourceId) xlt_emit_word(now_.resourceId);
  if (now_.hasSamplerId) xlt_emit_word(now_.samplerId);

  // Some bits mean different things to different opcodes; modifiers that don't belong together could
  // leave words that nobody reads as they were meant.
  if (out_.failed() || (out_.wordCount() == begin + 1 && now_.token < kIndexedSampleInfo)) return;
  const uint32_t* end = out_.words() + out_.wordCount();
  InstructionLayout layout;
  if (!readLayout(out_.words() + begin, end, arena, layout) || layout.operands != end)
    fatal(kMismatch);
}

// ---- Operands ----

bool Translation::operands(const OperandCounts& counts) {
  bool first = true;
  auto next = [&] {
    if (first) return !(first = false);
    return skip(',');
  };
  for (uint32_t i = 0; i < counts.dsts; ++i)
    if (!next() || !destination()) return false;
  for (uint32_t i = 0; i < counts.srcs; ++i)
    if (!next() || !source()) return false;
  for (uint32_t i = 0; i < counts.data; ++i)
    if (!next() || !label()) return false;
  return true;
}

bool Translation::label() {
  uint32_t value;
  if (!read(INTEGER_LITERAL, value)) return false;
  xlt_emit_word(value);
  return true;
}

bool Translation::literal() {
  switch (peek()) {
  case INTEGER_LITERAL: case UINTEGER_LITERAL: case FLOAT_LITERAL:
    xlt_emit_word(take().value);
    return true;
  case MASK_SWIZZLE: {                                  // ".01" is a float after all
    const std::string_view digits = scanner_.token.text;
    float value = 0;
    if (std::from_chars(digits.data() - 1, digits.data() + digits.size(), value).ptr != digits.data() + digits.size())
      return false;
    take();
    uint32_t bits;
    memcpy(&bits, &value, sizeof bits);
    xlt_emit_word(bits);
    return true;
  }
  default:
    return false;
  }
}

bool Translation::literals(uint32_t count) {
  for (uint32_t i = 0; i < count; ++i)
    if ((i && !skip(',')) || !literal()) return false;
  return true;
}

// A register or buffer with its indexes.
bool Translation::registerText(Operand& operand) {
  const TokenClass cls = peek();
  const uint32_t value = scanner_.token.value;
  int brackets = 0;                                     // indexes in brackets that follow
  switch (cls) {
  case REG: case REG_BASEADDR:
    operand.token = value;
    operand.extension = scanner_.token.extension;
    break;
  case INDIRECTREG:
    operand.token = value;
    brackets = 2;
    break;
  case GTEMP: case ITEMP: case CONSTBUFF: case ICONSTBUFF: case CONSTBUFF_RANGE: {
    const uint32_t type = cls == GTEMP ? 38 : cls == ITEMP ? 30 : cls == CONSTBUFF ? 31 : cls == ICONSTBUFF ? 35 : 39;
    operand.token = registerTypeBits(type) | (value & 0xffff) | (value > 0xffff ? kLongNumber : 0);
    operand.extension = value >> 16;
    operand.buffer = true;
    brackets = cls == CONSTBUFF_RANGE ? 2 : 1;
    break;
  }
  default:
    return false;
  }
  take();
  const bool open = cls == INDIRECTREG || cls == CONSTBUFF_RANGE;      // the first "[" is part of the word
  for (int i = 0; i < brackets; ++i) {
    if (!(i == 0 && open)) {
      if (cls == INDIRECTREG && !at('[')) break;  // its second index is optional
      if (!skip('[')) return false;
    }
    if (!bracket(operand.index[operand.indexes++]) || !skip(']')) return false;
  }
  return true;
}

// "3", "a0.y+3", "aL", "r1.x+3"
bool Translation::bracket(Index& index) {
  if (read(INTEGER_LITERAL, index.offset)) return true;
  if (skip(REG_LOOPADDR)) {
    index.relative = 1;
    index.address = 0x10000;
  } else if (skip(REG_BASEADDR)) {
    index.relative = 1;
    if (at(MASK_SWIZZLE)) index.address = (swizzleOf(take().text) & 7) << 17;
  } else if (at(REG)) {
    index.relative = 2;
    index.reg = take().value;
    index.extension = scanner_.token.extension;
    if (!at(MASK_SWIZZLE)) return false;
    index.swizzle = swizzleOf(take().text);
  } else {
    return false;
  }
  return !skip('+') || read(INTEGER_LITERAL, index.offset);
}

void Translation::emitOperand(const Operand& operand, bool modified, uint32_t modifiers) {
  if (!operand.indexes) {
    xlt_emit_word(operand.token | (modified ? kHasModifiers : 0));
    if (operand.token & kLongNumber) xlt_emit_word(operand.extension);
    if (modified) xlt_emit_word(modifiers);
    return;
  }
  for (int i = 0; i < operand.indexes; ++i) {
    const Index& index = operand.index[i];
    const bool immediate = operand.buffer || index.relative == 2;
    uint32_t token = operand.token, extension = operand.extension;
    if (!immediate) {                                   // the offset takes the place of the number
      token |= (index.offset & 0xffff) | (index.offset > 0xffff ? kLongNumber : 0);
      extension = index.offset >> 16;
    }
    const bool modifiedHere = modified && i == 0;
    token |= index.relative << 23 | (immediate ? kHasImmediate : 0) | (modifiedHere ? kHasModifiers : 0) |
             (i + 1 < operand.indexes ? kSecondIndex : 0);
    xlt_emit_word(token);
    if (token & kLongNumber) xlt_emit_word(extension);
    if (modifiedHere) xlt_emit_word(modifiers);
    if (index.relative == 1) xlt_emit_word(index.address);
    if (index.relative == 2) {
      xlt_emit_word(index.reg | kHasModifiers);
      if (index.reg & kLongNumber) xlt_emit_word(index.extension);
      xlt_emit_word(index.swizzle);
    }
    if (immediate) xlt_emit_word(index.offset);
  }
}

// A source: a register with its modifiers, or a number where a register's number is meant.
bool Translation::source() {
  if (at(INTEGER_LITERAL)) return scanner_.token.value <= 0xffff && label();
  Operand operand;
  if (!registerText(operand)) return false;
  uint32_t modifiers = 0x3210;
  bool modified = false;
  for (;; modified = true) {
    switch (peek()) {
    case SRC_MOD:      modifiers |= take().value; continue;
    case MASK_SWIZZLE: modifiers = (modifiers & ~0x7777u) | swizzleOf(take().text); continue;
    case SHIFT_SCALE:  take(); modifiers |= 0x40000; continue;
    case Kw_clamp:     take(); modifiers |= 0x1000000; continue;
    default: break;
    }
    break;
  }
  emitOperand(operand, modified, modifiers);
  return true;
}

// A destination: instruction modifiers such as "_sat" stand before it in the text, its write mask behind.
bool Translation::destination(uint32_t* type) {
  uint32_t modifiers = 0;
  bool modified = false;
  for (;; modified = true) {
    switch (peek()) {
    case CLAMP:           modifiers |= take().value << 8; continue;
    case SHIFT_SCALE:     modifiers |= take().value << 9; continue;
    case ROUND_MODIFIER:  modifiers |= take().value << 13; continue;
    case DENORM_MODIFIER: modifiers |= take().value << 16; continue;
    case FP16_OVFL:       modifiers |= take().value << 22; continue;
    default: break;
    }
    break;
  }
  Operand operand;
  if (at(CONSTBUFF_RANGE) || !registerText(operand) || (operand.buffer && modified)) return false;
  uint32_t mask = 0x55;
  if (at(MASK_SWIZZLE)) {
    if (!writeMask(mask)) return false;
    modified = true;
  }
  if (type) *type = registerTypeOf(operand.token);
  emitOperand(operand, modified, modifiers | mask);
  return true;
}

// ".xy_1": two bits a component. A letter names its component, the others take the next one.
bool Translation::writeMask(uint32_t& mask) {
  char text[8];
  size_t length = take().text.copy(text, 4);
  if (at(MASK_TAIL)) length += take().text.copy(text + length, 3);
  text[length] = 0;
  if (length > 4) return fatal("Error: invalid mask: %s (length = %d)", text, int(length));
  mask = 0;
  int largest = -1;
  for (const char* c = text; *c; ++c) {
    int component = largest + 1;
    uint32_t code = 1;
    switch (*c | 0x20) {
    case 'x': case 'r': component = 0; break;
    case 'y': case 'g': component = 1; break;
    case 'z': case 'b': component = 2; break;
    case 'w': case 'a': component = 3; break;
    case '0': code = 2; break;
    case '1': code = 3; break;
    default:  code = 0; break;
    }
    if (component <= largest || component > 3)
      return fatal("Error: invalid mask index(%d) largest(%d)\n", component, largest);
    mask |= code << (2 * component);
    largest = component;
  }
  return true;
}

}  // namespace

bool SCTranslateIlText(const xlt_source* source, const xlt_client_callbacks* callbacks, uint8_t* flagA,
                       uint8_t* flagB) {
  if (!source || !source->text || !callbacks) return false;
  Translation translation(source->text, *callbacks);
  if (!translation.open()) return false;
  const bool good = translation.xlt_parse();
  const Scanner& scanner = translation.scanner();
  *flagA = scanner.declarationMode || scanner.shaderKindFlag;
  *flagB = scanner.fogUsed;
  if (callbacks->deliver_output)
    callbacks->deliver_output(callbacks->client, translation.output().data(), translation.output().size());
  return good;
}

}  // namespace sc::il
