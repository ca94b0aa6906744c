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
#include <algorithm>
#include <charconv>
#include <cstring>
#include "sc/il/layout.h"
#include "sc/il/scanner.h"
#include "sc/il/word_buffer.h"

namespace sc::il {

namespace {

// Modifiers without a word that opcodes know.
constexpr ModifierSet kCoherent = ModifierSet(1) << 62;
// Both share Instruction::given with the bits from modifiers.def, so that list must leave 62 and
// 63 free.
constexpr ModifierSet kSint     = ModifierSet(1) << 63;

constexpr char kMismatch[] = "These modifiers don't go together on this opcode";

// An opcode with its modifiers, until its words are written.
struct Instruction {
  uint32_t    token = 0;             // the opcode token so far
  // Only the upper half of this gets into the token. A low half may come along with a CONTROLOP
  // value, and InputOrOutput looks at it.
  uint32_t    control = 0;           // bits that modifiers add to it
  ModifierSet missing = 0;           // modifiers that the opcode still expects
  ModifierSet given = 0;

  // The words that may follow the token. The flags below decide whether a word is written, not its
  // value, so a word of 0 can be present.
  uint32_t extended = 0, second = 0, resourceType = 0, offsets = 0, resourceId = 0, samplerId = 0;
  bool hasExtended = false, hasSecond = false, hasResourceType = false, hasOffsets = false;
  bool hasResourceId = false, hasSamplerId = false;

  uint32_t precise = 0;              // components, x = bit 0
  uint32_t type = 0;                 // arguments of the modifiers of the same name
  uint32_t format = 0;
  uint32_t dataFormat = 0, numberFormat = 0, imageFormat = 0;
  uint32_t access = 0, view = 0, stride = 0, length = 0, apiSlot = 0;
  // The number of "_id" as it was read. Declaration needs it for the UAV declarations whose token
  // it builds itself; elsewhere ResourceId has already placed it.
  uint32_t id = 0;

  // Extending by 0 still makes the word present, and FinishOpcode makes use of that.
  void Extend(uint32_t bits) { extended |= bits; hasExtended = true; }
  bool Has(ModifierSet modifier) const { return (given & modifier) != 0; }
};

// One index in brackets: a number, a component of an address register plus a number, or a component of
// any register plus a number.
struct Index {
  // 0: a plain number, 1: an address register or the loop counter, 2: any other register.
  // EmitOperand puts it at bit 23.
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

// Packs four components, four bits each, with x lowest. A short swizzle repeats its last
// component: "xy" gives 0, 1, 1, 1 and so 0x1110. Setting bit 0x20 lowers letters and leaves the
// digits as they are. Letters without a case, x and r among them, give 0; what follows the fourth
// character is ignored.
uint32_t SwizzleOf(std::string_view text) {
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

// A recursive descent with one token of lookahead and no way back: a construct that fails has
// consumed what fitted, and its words stay written. Each statement starts with an empty now_.
// Specifiers or ImageControls fill it, FinishOpcode turns it into token bits and extra words,
// EmitOpcode writes these, and the operand functions write theirs behind them. What the scanner
// must know, such as opcodeRow or floatLiterals, has to be set before the token that depends on it
// is peeked at.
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
  TokenClass Peek() {
    if (!peeked_) next_ = scanner_.yylex();
    peeked_ = true;
    return next_;
  }
  const Token& Take() {                                 // valid until the next peek
    Peek();
    peeked_ = false;
    // Counts down only for accepted tokens; xlt_parse drops tokens without coming here.
    if (quiet_) --quiet_;
    return scanner_.token;
  }
  // Takes an int so that a character such as '(' can be asked for like a class.
  bool At(int cls) { return Peek() == cls; }
  // Consumes the token only where it matches. Otherwise it stays the next one, which is how an
  // error message finds its place.
  bool Skip(int cls) { return At(cls) && (Take(), true); }
  // On a mismatch value keeps what it held, so a caller can set a default first.
  bool Read(int cls, uint32_t& value) {
    if (!At(cls)) return false;
    value = Take().value;
    return true;
  }
  bool Argument(int cls, uint32_t& value) { return Skip('(') && Read(cls, value) && Skip(')'); }

  template <class... Arguments>
  void Report(const char* format, Arguments... arguments) {
    messages_.xlt_report(scanner_.GetPlace(), format, arguments...);
  }
  template <class... Arguments>
  bool Fatal(const char* format, Arguments... arguments) {
    // The result is false in every case, so that callers can return it directly and the failure
    // travels up to xlt_parse, which sees fatal_ and stops without adding a syntax error.
    Report(format, arguments...);
    fatal_ = true;
    return false;
  }

  // "(eq)", "(2d,unnorm)": ORs the second argument into its place.
  bool OneOrTwo(uint32_t& first, uint32_t& second) {
    uint32_t bits = 0;
    if (!Skip('(') || !Read(CONTROLOP, first) || (Skip(',') && !Read(CONTROLOP, bits)) || !Skip(')')) return false;
    second |= bits;
    return true;
  }

  // A number that its field must hold.
  bool Within(uint32_t value, uint32_t most, const char* what = "number") {
    // The comparison is unsigned: 0xffffffff is above every limit here, though the message prints
    // it as -1.
    return value <= most || Fatal("The %s (%d) is not in range [0 - %d].\n", what, int(value), int(most));
  }

  // Statements.
  static bool StartsStatement(int cls);
  bool Statement();
  void xlt_begin_instruction(uint32_t row);
  bool ShaderVersion(uint32_t type);
  bool AnyInstruction(TokenClass cls, uint32_t row);
  bool FixedInstruction(uint32_t word);
  bool Declaration(TokenClass cls, uint32_t word);
  bool InputOrOutput(uint32_t word);
  bool LiteralInstruction(uint32_t word);
  bool ImmediateBuffer(uint32_t word);
  bool MacroDefinition();
  bool MacroCall();
  bool List();
  void xlt_emit_comment(std::string_view text);

  // Modifiers.
  bool PrecisePrefix();
  bool Specifiers();
  bool ImageControls();
  bool ImageControl(int cls, bool& known);
  bool ResourceId(uint32_t id);
  bool ElementFormat(uint32_t& bits);
  bool FinishOpcode();
  bool AddResourceType(uint32_t opcode);
  void EmitOpcode();

  // Operands.
  bool Operands(const OperandCounts& counts);
  bool Destination(uint32_t* type = nullptr);
  bool Source();
  bool Label();
  bool Literal();
  bool Literals(uint32_t count);
  bool RegisterText(Operand& operand);
  bool Bracket(Index& index);
  bool WriteMask(uint32_t& mask);
  void EmitOperand(const Operand& operand, bool modified, uint32_t modifiers);

  void xlt_emit_word(uint32_t word) { out_.put_word(word); }

  // Must stay in front of scanner_, which keeps a reference to it from its constructor on.
  Messages        messages_;
  Scanner         scanner_;
  tk4_word_buffer out_;
  TokenClass      next_ = END_OF_TEXT;
  bool            peeked_ = false;
  bool            fatal_ = false;
  bool            writesFloats_ = false;   // numbers behind the destination are its literals, not registers
  int             quiet_ = 0;          // syntax errors are silent until so many tokens have been accepted
  int             syntaxErrors_ = 0;
  uint32_t        leadingWords_ = 0;   // of comments in front of the program
  Instruction     now_;
};

// ---- Statements ----

bool Translation::xlt_parse() {
  do {                                                  // a text has one statement at least
    // From the second statement on, the loop's condition has already scanned the first token, so
    // these resets take effect from the token after it. declarationMode isn't among them: once a
    // macro definition has set it, it holds to the end of the text.
    now_ = {};
    scanner_.opcodeRow = 0;
    scanner_.floatLiterals = false;
    scanner_.usageGiven = false;
    writesFloats_ = false;
    const bool fits = Statement();
    // Writers don't report a full buffer themselves. It is noticed here, once a statement, before
    // the result of the statement is looked at.
    if (out_.failed()) Fatal("out of memory");
    if (fatal_) return false;
    if (fits) continue;

    if (!quiet_) {
      ++syntaxErrors_;
      // The failing function may have stopped right after taking a token. This makes sure that the
      // next one has been scanned before its place is asked for.
      Peek();
      Report("syntax error");
    }
    // Dropped tokens don't lower the count, so a message needs three accepted tokens since the
    // last error. If the next statement is "mov r0 r1", it accepts "mov" and "r0" and stops at
    // "r1" with one still to go: it stays silent, and the count starts again at 3. Silent errors
    // aren't counted either, but the one that started the silence was, so the result is false
    // anyway.
    quiet_ = 3;
    scanner_.opcodeRow = 0;
    while (!At(END_OF_TEXT) && !StartsStatement(Peek())) peeked_ = false;
  } while (!At(END_OF_TEXT));
  // Messages that go through Report alone, like that of a modifier refused in FinishOpcode, leave
  // the result true.
  return syntaxErrors_ == 0;
}

// Leans on the order of TokenClass: a class that begins a statement has to stand between OPCODE00
// and MP, and one in that range that doesn't must be excluded here. Characters and the end of the
// text lie below the range.
bool Translation::StartsStatement(int cls) {
  return (cls >= OPCODE00 && cls <= MP && cls != OPCODE10L && cls != RT && cls != MP) || cls == COMMENT_STRING;
}

bool Translation::Statement() {
  if (!StartsStatement(Peek())) return false;
  const TokenClass cls = next_;
  const uint32_t word = Take().value;                   // a row of xlt_opcode_table, or an opcode token
  switch (cls) {
  case COMMENT_STRING:            xlt_emit_comment(scanner_.token.text); return true;
  case SHADER_TYPE_VS:            return ShaderVersion(0);
  case SHADER_TYPE_PS:            return ShaderVersion(1);
  case SHADER_TYPE_GS:            return ShaderVersion(2);
  case SHADER_TYPE_CS:            return ShaderVersion(3);
  case SHADER_TYPE_HS:            return ShaderVersion(4);
  case SHADER_TYPE_DS:            return ShaderVersion(5);
  case Kw_defmacro:               xlt_begin_instruction(word); return MacroDefinition();
  case Kw_mcall:                  xlt_begin_instruction(word); return MacroCall();
  case OPCODE:                    return FixedInstruction(word);
  case OPCODE_DCL_TS:             xlt_emit_word(word); return true;
  case OPCODE_DCL_IOPUT:          return InputOrOutput(word);
  case OPCODE_SPECIAL_DEF: case DCL_LITERAL: return LiteralInstruction(word);
  case DCL_IMMED_CONST:           return ImmediateBuffer(word);
  // The classes up to IOOPCODE17 carry a row of xlt_opcode_table, the later ones an opcode token,
  // so the order of the enumeration decides how word is read. The two macro classes carry rows as
  // well, but have been handled above.
  default:                        return cls <= IOOPCODE17 ? AnyInstruction(cls, word) : Declaration(cls, word);
  }
}

// Has to come before the first modifier is scanned, since opcodeRow is what the scanner checks
// modifiers against. The token may already hold control bits that the word fixes.
void Translation::xlt_begin_instruction(uint32_t row) {
  scanner_.opcodeRow = int(row);
  now_.token = xlt_opcode_table[row].il_token;
  now_.missing = xlt_opcode_table[row].required;
}

// "il_ps_3_0_rt"
bool Translation::ShaderVersion(uint32_t type) {
  // The version is optional as a whole: without "_" it is 2.2, but after "_" both numbers must
  // follow.
  uint32_t major = 2, minor = 2, flags = 0;
  if (Skip('_') && !(Read(INTEGER_LITERAL, major) && Skip('_') && Read(INTEGER_LITERAL, minor))) return false;
  for (;;) {
    if (Skip(MP)) flags |= 1u << 24;
    else if (Skip(RT)) flags |= 1u << 25;
    else break;
  }
  // Readers want these words first, whatever stands before the line.
  const bool isFirst = out_.wordCount() == leadingWords_;
  xlt_emit_word(0);
  // "il_ps_3_0_rt" gives 1 << 25 for "_rt", 1 << 16 for the type and 3 << 8 for the major number:
  // 0x2010300.
  xlt_emit_word(flags | type << 16 | (major & 0xff) << 8 | (minor & 0xff));
  // Moves the two new words in front of the comments. After a comment "abc", which takes three
  // words, words 3 and 4 become 0 and 1 and the comment starts at 2. This happens at most once:
  // afterwards the output is longer than leadingWords_, and a later version statement stays where
  // it was written.
  if (isFirst && !out_.failed()) std::rotate(out_.words(), out_.words() + leadingWords_, out_.words() + out_.wordCount());
  return true;
}

// An instruction of opcode_words.def.
bool Translation::AnyInstruction(TokenClass cls, uint32_t row) {
  if (cls == OPCODE00INT) {                             // its modifiers mean nothing, its integer is one
    uint32_t value;
    if (!Specifiers() || !Read(INTEGER_LITERAL, value)) return false;
    if (!Within(value, 0x3fff)) return false;
    // Drops what Specifiers has collected, so that the integer alone fills the control field. The
    // limit of 0x3fff keeps it in bits 16-29, clear of the two highest bits. The row is set only
    // now, so the ignored modifiers were scanned against row 0.
    now_ = {};
    xlt_begin_instruction(row);
    now_.control = value << 16;
    return PrecisePrefix() && FinishOpcode();
  }

  xlt_begin_instruction(row);
  // With these classes "precise" stands behind the modifiers, with the others in front.
  // PrecisePrefix also succeeds where there is none, so only its position matters.
  const bool modifiersFirst = cls == OPCODE00L || cls == OPCODE01L || cls == OPCODE00FMT4;
  if (!modifiersFirst && !PrecisePrefix()) return false;
  if (!(cls >= IOOPCODE10 ? ImageControls() : Specifiers())) return false;
  if (modifiersFirst && !PrecisePrefix()) return false;
  if (!FinishOpcode()) return false;

  // Must follow FinishOpcode: the token then has the bits that the modifiers added, and the count
  // is taken from that token.
  const OperandCounts counts = CountOperands(now_.token);
  switch (cls) {
  case OPCODE00FMT4: {
    uint32_t formats = 0;
    // Each format brings its own shift, so the four are ORed into one word, which goes behind the
    // words of the opcode.
    for (int i = 0; i < 4; ++i)
      if (!ElementFormat(formats)) return false;
    xlt_emit_word(formats);
    return true;
  }
  case OPCODE1X: {                                      // image descriptors are set from two halves
    uint32_t type;
    if (!Destination(&type) || !Skip(',') || !Source()) return false;
    return (type != reg::imgDesc && type != reg::imgUavDesc) || (Skip(',') && Source());
  }
  case OPCODEXY:
    // Two separate calls, because each starts without a comma; the one between the lists is read
    // here, outside the parentheses.
    if (!Skip('(') || !Operands({counts.dsts, 0, 0})) return false;
    return Skip(')') && Skip(',') && Skip('(') && Operands({0, counts.srcs, 0}) && Skip(')');
  default:
    return Operands(counts);
  }
}

// An instruction whose words hold the extended words like those above, but know no checked modifiers.
bool Translation::FixedInstruction(uint32_t word) {
  now_.token = word;
  if (!Specifiers()) return false;
  // Without FinishOpcode, a modifier that does no more than set a bit in now_.given adds nothing
  // to the token. What counts is the control bits and the extra words. EmitOpcode still checks
  // that they fit the opcode.
  now_.token |= now_.control & 0xffff0000;
  EmitOpcode();
  return !fatal_ && Operands(CountOperands(word));
}

// Declarations and the like: the opcode and its control bits, then what only this one has.
bool Translation::Declaration(TokenClass cls, uint32_t word) {
  if (cls == OPCODE_DCL_1TO3_INT) {
    uint32_t values[3], count = 0;
    do {
      // Tests the count before it reads, so a comma behind the third number is an error and
      // nothing is stored past the array. The numbers 7, 8 give three words: the opcode with 2 <<
      // 16, then 7 and 8.
      if (count == 3 || !Read(INTEGER_LITERAL, values[count])) return false;
      ++count;
    } while (Skip(','));
    xlt_emit_word(word | count << 16);
    for (uint32_t i = 0; i < count; ++i) xlt_emit_word(values[i]);
    return true;
  }

  now_.token = word;
  if (!Specifiers()) return false;
  const uint32_t opcode = OpcodeOf(word);
  if (cls == OPCODE_NO_OPS && At(Kw_fmt) && !ElementFormat(now_.control)) return false;
  if (opcode == IL_dcl_typed_uav || opcode == IL_dcl_typeless_uav) {
    // Built from the opcode and single fields, not from now_.control, where "_id" and "_type" may
    // have left bits already. With access 1 and id 5 the upper half is 0x0405. Type and format
    // have a word of their own.
    xlt_emit_word((now_.access & 3) << 26 | (now_.id & 0x3ff) << 16 | opcode);
    if (opcode == IL_dcl_typed_uav) {
      xlt_emit_word((now_.type & 0x3f) << 4 | (now_.format & 0xf));
    } else {
      // 4 stands in only where no stride was given; an explicit "_stride(0)" stays 0.
      xlt_emit_word(now_.Has(mod::_stride) ? now_.stride : 4);
      xlt_emit_word(now_.length);
    }
    return true;
  }

  xlt_emit_word((now_.control & 0xffff0000) | opcode);
  switch (cls) {
  case OPCODE_DCL_FUNCTION_TABLE:
    return Skip('=') && List();
  case OPCODE_DCL_INTERFACE_PTR:
    return Skip('[') && Label() && Skip(']') && Skip('[') && Label() && Skip(']') && Skip('=') && List();
  default:                                              // the rest has operands or nothing
    return Operands(CountOperands(opcode));
  }
}

// "dcl_input", "dcl_output"
bool Translation::InputOrOutput(uint32_t word) {
  if (!Specifiers()) return false;
  uint32_t token = now_.control;
  if (!scanner_.usageGiven) token |= 0x60000;
  // The low half of the control bits may itself name an opcode. If that is dcl_custom_input it
  // stays; in all other cases the opcode of the statement takes its place, and only the upper half
  // is kept.
  if (OpcodeOf(token) != IL_dcl_custom_input) token = (token & 0xffff0000) | word;
  if (word == IL_dcl_output)
    token |=
        (now_.Has(mod::_d16) ? 1u << 21 : 0) | (now_.Has(mod::_uint) ? 1u << 22 : 0) | (now_.Has(kSint) ? 1u << 23 : 0);
  else
    token |= now_.Has(mod::_d16) ? 1u << 24 : 0;
  xlt_emit_word(token);
  return Destination();
}

// "def", "mov_lit", "dcl_literal" and the declarations of one number
bool Translation::LiteralInstruction(uint32_t word) {
  const OperandCounts counts = CountOperands(word);
  xlt_emit_word(word);
  if (counts.dsts && !Destination()) return false;
  // Destination has looked no further than the comma, so the flag is in place before the first
  // number is scanned. It is false for boolean and integer constants, for buffers, and where there
  // is no destination.
  scanner_.floatLiterals = writesFloats_;
  if (counts.srcs && !Source()) return false;
  return (counts.dsts + counts.srcs == 0 || Skip(',')) && Literals(counts.data);
}

// "dcl_immed_cbcount = 2 7 8": the number of words, then the words
bool Translation::ImmediateBuffer(uint32_t word) {
  if (!Skip('=')) return false;
  xlt_emit_word(word | kHasExtended);
  if (!At(INTEGER_LITERAL) && !At(UINTEGER_LITERAL)) return false;
  // Read while the count is only peeked at; Literal then takes it and writes it like any other
  // word. "= 2 7 8" writes 2, 7 and 8. There are no commas between the numbers.
  uint32_t count = scanner_.token.value;
  Literal();
  for (; count; --count)
    if (!Literal()) return false;
  return true;
}

// "mdef(3)_out(1)_in(2)_outline"
bool Translation::MacroDefinition() {
  uint32_t id, outputs, inputs;
  if (!Argument(INTEGER_LITERAL, id) || !Skip(Kw_out) || !Argument(INTEGER_LITERAL, outputs) || !Skip(Kw_in) ||
      !Argument(INTEGER_LITERAL, inputs))
    return false;
  const bool outline = Skip(Kw_outline);
  if (!Within(id, 0x3fff, "id") || !Within(outputs, 0xff) || !Within(inputs, 0xff)) return false;
  // Stays set for the rest of the text and is also what SCTranslateIlText hands out in flagA.
  scanner_.declarationMode = true;
  xlt_emit_word(now_.token | id << 16);
  // "_out(1)_in(2)_outline" gives 2 | 1 << 8 | 1 << 16 = 0x10102. Each count has eight bits, hence
  // the limits above.
  xlt_emit_word(inputs | outputs << 8 | (outline ? 1u << 16 : 0));
  return true;
}

// "mcall(3)(r0),(r1, r2)"
bool Translation::MacroCall() {
  uint32_t id;
  if (!Argument(INTEGER_LITERAL, id) || !Within(id, 0x3fff, "id")) return false;
  xlt_emit_word(now_.token | id << 16);
  // The counts stand in front of the operands but are known only after them, so a 0 holds their
  // place. "(r0),(r1, r2)" puts 1 << 16 | 2 = 0x10002 there.
  const uint32_t countsAt = out_.wordCount();
  xlt_emit_word(0);
  uint32_t counts[2] = {0, 0};
  for (int side = 0; side < 2; ++side) {
    if ((side && !Skip(',')) || !Skip('(')) return false;
    // An empty list "()" is allowed and counts 0. After a comma, though, an operand must follow.
    if (!At(')')) do {
      if (!(side ? Source() : Destination())) return false;
      ++counts[side];
    } while (Skip(','));
    if (!Skip(')')) return false;
  }
  if (!Within(counts[0], 0x3fff) || !Within(counts[1], 0xffff)) return false;
  if (!out_.failed()) out_.words()[countsAt] = counts[0] << 16 | counts[1];
  return true;
}

// "{1, 2} {3}": the number of integers, then all of them
bool Translation::List() {
  const uint32_t countAt = out_.wordCount();
  xlt_emit_word(0);
  if (!At('{')) return false;
  while (Skip('{')) {
    do {
      if (!Label()) return false;
    } while (Skip(','));
    if (!Skip('}')) return false;
  }
  // Everything written since the placeholder counts, less the placeholder itself: "{1, 2} {3}"
  // becomes 3, 1, 2, 3, and where a group ended isn't recorded. A group must hold one number at
  // least.
  if (!out_.failed()) out_.words()[countAt] = out_.wordCount() - countAt - 1;
  return true;
}

// A record holds 65535 words of text with the NUL; a longer comment becomes several.
void Translation::xlt_emit_comment(std::string_view text) {
  constexpr size_t kMost = 0xffff * 4 - 1;
  const bool leads = out_.wordCount() == leadingWords_;
  do {
    const std::string_view part = text.substr(0, kMost);
    // The division always leaves room for a NUL: 3 characters take one word with 1 byte of
    // padding, 4 take two words with 4. The padding is thus 1 to 4 bytes and never more than the
    // variable holds. The longest part, 262139 characters, takes exactly 65535 words. An empty
    // comment still gets a record with one word of 0.
    const uint32_t words = uint32_t(part.size()) / 4 + 1;
    const uint32_t padding = 0;
    xlt_emit_word(IL_comment);
    xlt_emit_word(words);
    out_.put_bytes(part.data(), uint32_t(part.size()));
    out_.put_bytes(&padding, words * 4 - uint32_t(part.size()));
    text.remove_prefix(part.size());
  } while (!text.empty());
  // Comments count as leading while nothing else has been written. ShaderVersion needs the length
  // to put its words in front of them.
  if (leads) leadingWords_ = out_.wordCount();
}

// ---- Modifiers ----

bool Translation::PrecisePrefix() {
  if (At(PRECISE_OP)) now_.precise = Take().value;
  return true;
}

// "_fmtx(float)": ORs the format into the bits of its component
bool Translation::ElementFormat(uint32_t& bits) {
  uint32_t shift;
  // The value of Kw_fmt is the position of the component's field. now_.format keeps the last
  // format read.
  if (!Read(Kw_fmt, shift) || !Argument(ELEM_FMT, now_.format)) return false;
  bits |= now_.format << shift;
  return true;
}

// The modifiers between an opcode and its operands.
bool Translation::Specifiers() {
  using namespace mod;
  // Ends with success at the first token that is no case here, so having no modifiers at all is
  // fine. Words such as "_sat" are left for Destination, which puts them into the operand's
  // modifiers.
  for (;;) {
    uint32_t value = 0;
    auto flag = [&](ModifierSet modifier) { Take(); now_.given |= modifier; return true; };
    // For a word with an argument in parentheses. A modifier of 0 leaves both sets as they are and
    // just stores the argument.
    auto valued = [&](ModifierSet modifier, int cls, uint32_t& place) {
      Take();
      now_.given |= modifier;
      now_.missing &= ~modifier;
      return Argument(cls, place);
    };
    bool fits = true;
    switch (Peek()) {
    case CONTROLOP:        now_.control |= Take().value; break;
    case PRIMOD:           now_.Extend(Take().value); break;
    case SECMOD:           now_.second |= Take().value; now_.hasSecond = true; break;
    case CONTROL_BIT_FLAG:
      do {
        if (!Read(CONTROL_BIT_FLAG, value)) return false;
        now_.control |= value;
      } while (Skip('|'));
      break;
    case CMPVALUE: {
      constexpr uint32_t kValues[] = {0x3f000000, 0x3f800000, 0xbf000000, 0xbf800000};     // 0.5, 1, -0.5, -1
      const uint32_t bits = Take().value;
      // The literal is compared by its float bits and becomes a code from 1 to 4 at bit 22: 1.0 is
      // the second entry, so it adds 2 << 22 = 0x800000. With other values the field stays 0.
      for (uint32_t i = 0; i < 4; ++i)
        if (bits == kValues[i]) now_.control |= (i + 1) << 22;
      break;
    }
    case Kw_relop: case Kw_zeroop:
      now_.missing &= ~(At(Kw_relop) ? _relop : _zeroop);
      Take();
      fits = OneOrTwo(value, value);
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
    case Kw_id:            fits = valued(_id, INTEGER_LITERAL, value) && ResourceId(value); break;
    case Kw_size:          fits = valued(_size, DATA_SIZE, value); now_.control |= value << 26; break;
    case Kw_wvflag:        fits = valued(_wvflag, WVFLAG, value); now_.control |= value << 24; break;
    case Kw_cntop:         fits = valued(_cntop, CNTOP, value); now_.control |= value << 26; break;
    case Kw_offset:        fits = valued(_offset, INTEGER_LITERAL, value) && Within(value, 0xff); now_.control |= value << 16; break;
    case Kw_num:           fits = valued(_num, INTEGER_LITERAL, value) && Within(value, 0x3fff); now_.control |= value << 16; break;
    case Kw_addr_mode:
      fits = valued(0, INTEGER_LITERAL, value);
      // Other numbers are read and have no effect. For 64, FinishOpcode sets bit 29 of the token.
      if (value == 64) now_.given |= _addr;
      break;
    case Kw_unroll:
      if (!valued(_unroll, INTEGER_LITERAL, value)) return false;
      if (value > 4095) return Fatal("unroll factor %d not in range [0 - 4095]\n", int(value));
      // 8191 lies above the highest factor allowed, so it can't be taken for one.
      now_.control |= (value ? value : 8191) << 16;     // 0: don't unroll
      break;
    case Kw_type: {                                     // "_type(2d)", "_type(2d,unnorm)"
      uint32_t unnormalized = 0;
      Take();
      if (!OneOrTwo(value, unnormalized)) return false;
      now_.given |= _type;
      // The argument has the type in its top byte, ready for a token: 0x2000000 is type 2. For a
      // UAV access the number alone is kept, and AddResourceType packs it into the resource type
      // word. For other opcodes the bits go straight into the token.
      now_.type = value >> 24;
      if (!IsUavOpcode(now_.token)) now_.control |= value | unnormalized;
      else if (unnormalized) return Fatal(kMismatch);   // UAVs have no place for it
      break;
    }
    default:
      return true;
    }
    if (!fits) return false;
  }
}

// The modifiers of an image opcode: one at least.
bool Translation::ImageControls() {
  bool known;
  // A false result is an error; known says whether the token was an image modifier at all. An
  // unknown token is not consumed, so it ends the loop below and becomes the first operand, but as
  // the first token it is an error.
  if (!ImageControl(Peek(), known) || !known) return false;
  do {
    if (!ImageControl(Peek(), known)) return false;
  } while (known);
  return true;
}

bool Translation::ImageControl(int cls, bool& known) {
  known = true;
  // Flags in the table of access modifiers are handled in one go. These two are kept out of that
  // path: "_clamp" must first be checked against the opcode, and "_img_dfmt" has an argument.
  const int bit = cls == Kw_clamp || cls == Kw_img_dfmt ? -1 : FirstBit(TokenClass(cls), AccessForm::Image);
  if (bit >= 0) {
    Take();
    now_.Extend(1u << bit);
    return true;
  }

  const uint32_t opcode = OpcodeOf(now_.token);
  uint32_t value = 0;
  switch (cls) {
  case Kw_id:       Take(); return Argument(INTEGER_LITERAL, value) && ResourceId(value);
  case Kw_sampler:
    Take();
    if (!Argument(INTEGER_LITERAL, value)) return false;
    // Ids up to 15 fit into bits 24-27 of the token. A larger one, say 20, needs an indexed
    // opcode: it gets a word of its own, which bit 18 of the extended word announces.
    if (value <= 15) {
      now_.control |= value << 24;
    } else if (now_.token & kIndexed) {
      now_.Extend(1u << 18);
      now_.samplerId = value;
      now_.hasSamplerId = true;
    } else {
      // Fails in every case, since the number is above 15 here; the call is made for its message.
      return Within(value, 15, "id");
    }
    return true;
  case Kw_restype:
    Take();
    now_.hasResourceType = true;
    return Argument(EXTRESTYPE, now_.resourceType);
  case Kw_coordtype: case Kw_comp:
    Take();
    if (!Argument(PRIMOD, value)) return false;
    now_.Extend(value);
    return true;
  case Kw_aoff: {
    uint32_t x, y, z;
    Take();
    if (!Skip('(') || !Read(INTEGER_LITERAL, x) || !Skip(',') || !Read(INTEGER_LITERAL, y) || !Skip(',') ||
        !Read(INTEGER_LITERAL, z) || !Skip(')'))
      return false;
    // One byte for each offset, of which the low eight bits are kept: (1, 2, 3) gives 0x030201.
    now_.offsets = (x & 0xff) | (y & 0xff) << 8 | (z & 0xff) << 16;
    now_.hasOffsets = true;
    return true;
  }
  case Kw_size:
    Take();
    if (!Argument(DATA_SIZE, value)) return false;
    // Clears the field first, so that a size already in the token gives way instead of being mixed
    // with the new one.
    now_.token = (now_.token & ~(3u << 26)) | value << 26;
    return true;
  case Kw_img_dfmt: Take(); now_.given |= mod::_img_dfmt; return Argument(IMG_DFMT, now_.imageFormat);
  case Kw_ras:      Take(); now_.control |= 1u << 24; return true;
  case Kw_uint:     Take(); now_.control |= opcode == IL_sampleinfo ? 1u << 25 : 1u << 24; return true;
  case Kw_cached:   Take(); now_.given |= mod::_cached; return true;
  case Kw_uncached: Take(); now_.given |= mod::_uncached; return true;
  case Kw_volatile: Take(); now_.given |= mod::_volatile; return true;
  case Kw_aligned:  Take(); now_.given |= mod::_aligned; return true;
  case Kw_clamp:
    // The same class is accepted behind a source register, so whether this opcode takes it is
    // decided here. The name ends with a NUL and can be printed with %s.
    if (!(xlt_opcode_table[scanner_.opcodeRow].allowed & mod::_clamp))
      return Fatal("modifier %s is not valid for %s\n", "_clamp", xlt_opcode_table[scanner_.opcodeRow].name.data());
    Take();
    now_.Extend(FlagOf(Kw_clamp, AccessForm::Image));
    return true;
  default:
    known = false;
    return true;
  }
}

bool Translation::ResourceId(uint32_t id) {
  const uint32_t opcode = OpcodeOf(now_.token);
  const Layout layout = GetOpcodeRow(opcode).layout;
  const bool image = layout == Layout::Image || layout == Layout::SampleInfo || layout == Layout::BufferInfo;
  const bool srv = layout == Layout::Srv;
  const bool narrow =
      image || srv || opcode == IL_dcl_raw_srv || opcode == IL_dcl_struct_srv || opcode == IL_dcl_resource;
  // The field starts at bit 16 and its width depends on the opcode. Id 300 fits a UAV access but
  // not an SRV. There it needs an indexed opcode and then goes into a word of its own, with bit 10
  // of the extended word as its sign. Without indexing it ends the translation.
  const uint32_t most = opcode == IL_dcl_uav ? 15 : narrow ? 255 : 1023;     // what the id's field holds
  now_.id = id;
  if (id <= most) {
    now_.control |= id << 16;
  } else if (now_.token & (opcode == IL_sampleinfo ? kIndexedSampleInfo : kIndexed)) {
    now_.Extend(image ? 1u << 17 : srv ? 1u << 10 : 1u << 19);
    now_.resourceId = id;
    now_.hasResourceId = true;
  } else {
    return Within(id, most, "id");
  }
  return true;
}

// All modifiers are known: checks them, places what is left of them, and writes the opcode's words.
bool Translation::FinishOpcode() {
  using namespace mod;
  static constexpr struct { ModifierSet modifier; const char* message; bool fatal; } kExpected[] = {
      {_zeroop, "Opcode requires zeroop", false}, {_api_slot, "Opcode requires api_slot", false},
      {_offset, "Opcode requires offset", true},  {_wvflag, "Opcode requires wvflag", true},
      {_cntop, "Opcode requires cntop", true},    {_num, "Opcode requires num", true}};
  for (const auto& row : kExpected)
    if (now_.missing & row.modifier) {
      if (row.fatal) return Fatal("%s", row.message);
      Report("%s", row.message);
    }

  // Only the upper half is merged, so a control value can't change the opcode. This comes before
  // the modifiers below, because some of them replace bits instead of adding them.
  now_.token |= now_.control & 0xffff0000;
  const uint32_t opcode = OpcodeOf(now_.token);
  const OpcodeRow& row = GetOpcodeRow(opcode);
  const bool srv = row.layout == Layout::Srv;

  // Whether a modifier was given to an opcode that takes it.
  auto fits = [&](ModifierSet modifier, bool takes, const char* word) {
    // A modifier that the opcode doesn't take is reported and left out, and the translation goes
    // on. One that wasn't given passes silently.
    if (!now_.Has(modifier)) return false;
    if (!takes) Report("%s modifier not allowed on this opcode", word);
    return takes;
  };
  auto can = [&](uint32_t properties) { return (row.properties & properties) != 0; };
  // The three cache modes share bits 26-27, and setting one clears the others. If several are
  // given, the order of the checks decides and not that of the text: "_volatile" beats
  // "_uncached", which beats "_cached".
  auto cache = [&](uint32_t code) { now_.token = (now_.token & ~(3u << 26)) | code << 26; };
  if (fits(_cached, can(CACHE), "_cached")) cache(1);
  if (fits(_uncached, can(CACHE), "_uncached")) cache(2);
  if (fits(_volatile, can(CACHE), "_volatile")) cache(3);
  if (fits(_aligned, can(ALIGN), "_aligned")) now_.token |= 1u << 30;
  if (fits(_arena, can(ATOMIC), "_arena")) now_.token |= 1u << 31;

  // The extended word is present as soon as one of these is given, even if the modifier is then
  // refused. "_inclusive" needs it too, although its own bit goes into the token: alone, it leaves
  // an extended word of 0.
  if (now_.Has(_prt | _g16 | _d16 | _a16 | _inclusive)) now_.hasExtended = true;
  const AccessForm access = srv ? AccessForm::Srv : AccessForm::Uav;
  if (fits(_prt, can(ALIGN) || srv, "_prt")) now_.Extend(FlagOf(Kw_prt, access));
  if (fits(_g16, can(G16), "_g16")) now_.Extend(FlagOf(Kw_g16, AccessForm::Image));
  if (fits(_d16, can(D16) || srv, "_d16")) now_.Extend(FlagOf(Kw_d16, access));
  if (fits(_a16, can(A16), "_a16")) now_.Extend(FlagOf(Kw_a16, AccessForm::Uav));
  if (fits(_inclusive, can(SCAN), "_inclusive")) now_.token |= 1u << 16;

  if (!AddResourceType(opcode)) return false;

  if (opcode == IL_load_descriptor && now_.Has(_non_uniform_res_idx)) now_.token |= 1u << 16;
  if (fits(kCoherent, opcode == IL_uav_raw_load, "_coherent")) now_.Extend(FlagOf(Kw_coherent, AccessForm::Uav));
  if (now_.Has(_buf_dfmt | _buf_nfmt))
    now_.Extend(srv || (can(D16) && can(RAW | STRUCT)) ? now_.numberFormat << FirstBit(Kw_buf_nfmt, access) |
                                                             now_.dataFormat << FirstBit(Kw_buf_dfmt, access)
                                                       : 0);
  if (now_.Has(_img_dfmt)) now_.Extend(can(PACKED) ? now_.imageFormat << FirstBit(Kw_img_dfmt, AccessForm::Image) : 0);
  if (fits(_wave, opcode == IL_receivelane, "_wave")) now_.token |= 1u << 16;
  if (now_.Has(_api_slot)) now_.Extend(now_.apiSlot);
  if (now_.Has(_addr)) now_.token |= 1u << 29;
  if (now_.Has(_b64)) now_.hasExtended = true;
  if (fits(_b64, can(ATOMIC | FATOMIC), "_b64")) now_.Extend(FlagOf(Kw_inst64, AccessForm::Uav));
  if (now_.Has(_rov)) now_.Extend(FlagOf(Kw_rov, AccessForm::Uav));

  // A separate instruction in front of the one it applies to, so it is written before EmitOpcode
  // notes where the checked words begin. Components x and z are 5, which gives 5 << 16 beside the
  // opcode.
  if (now_.precise) xlt_emit_word((now_.precise & 0x3fff) << 16 | IL_precise);
  EmitOpcode();
  return !fatal_;
}

// What an access through a resource operand says about the resource.
bool Translation::AddResourceType(uint32_t opcode) {
  using namespace mod;
  const OpcodeRow& row = GetOpcodeRow(opcode);
  const bool uav = row.layout == Layout::Uav, srv = row.layout == Layout::Srv;
  const bool indexed = (uav || srv) && now_.token & kIndexed;
  const bool plain = IsUavLoadStoreOpcode(opcode);
  const bool append = opcode == IL_append_buf_alloc || opcode == IL_append_buf_consume;
  const bool viewed = now_.Has(_view);
  // The order matters: these are compared with the view codes 0, 1 and 2 that the scanner
  // delivers.
  enum { Typed, Raw, Struct };

  // An indexed image opcode has this word even without "_restype"; it is then 0.
  if (row.layout == Layout::Image && now_.token & kIndexed) now_.hasResourceType = true;
  if (row.layout == Layout::SampleInfo && now_.token & kIndexedSampleInfo) now_.hasResourceType = true;

  if (uav && indexed && !plain && !append && !viewed)
    return Fatal("indexed UAV operations, except loads, stores, append and consume, must specify view type");
  if (viewed) {
    if (now_.view == Struct && row.properties & (TYPED | RAW))
      return Fatal("typed or raw UAV load or store should not specify as structured view");
    if (now_.view == Raw && row.properties & (TYPED | STRUCT))
      return Fatal("typed or struct UAV load or store should not specify as raw view");
    now_.Extend(now_.view << FirstBit(Kw_view, AccessForm::Uav));
  } else if (append && indexed) {
    // Indexed append and consume may leave the view out and then count as raw.
    now_.Extend(Raw << FirstBit(Kw_view, AccessForm::Uav));
  }

  // Without an index, and with neither way of extension asked for, there is no resource type word.
  // Type, stride, access and the non-uniform flag are then neither checked nor placed by this
  // function.
  if (!indexed && !now_.Has(_indirect | _direct)) return true;
  // The word has two meanings. For typed accesses it holds the format above the type: type 2 with
  // format 3 gives 3 << 6 | 2 = 0xc2. For all others it is the stride, 0 if none was given. An
  // opcode other than a load or store counts as typed only by its view.
  if (row.properties & TYPED || (!plain && viewed && now_.view == Typed)) {
    if (!now_.type || now_.Has(_stride))
      return Fatal("typed UAV access must specify \"_type(%d)\" but not \"_stride(%d)\"", int(now_.type),
                   int(now_.stride));
    now_.resourceType = (now_.format & 0xf) << 6 | (now_.type & 0x3f);
  } else {
    if (now_.Has(_stride) && (opcode == IL_uav_raw_load || opcode == IL_uav_raw_store || opcode == IL_srv_raw_load))
      return Fatal("raw UAV or SRV should not specify stride modifier");
    if (uav && (now_.Has(_type) || now_.format))
      return Fatal("typeless UAV access must not specify either \"_type(%d)\" or \"_fmt(%d)\" instruction modifier",
                   int(now_.type), int(now_.format));
    now_.resourceType = now_.stride;
  }
  now_.hasResourceType = true;
  const AccessForm access = srv ? AccessForm::Srv : AccessForm::Uav;
  if (now_.Has(_indirect)) now_.Extend(FlagOf(Kw_ext_indirect, access));
  else if (now_.Has(_direct)) now_.Extend(FlagOf(Kw_ext_direct, access));
  if (now_.access) now_.Extend((now_.access & 3) << FirstBit(Kw_access, access));
  if (now_.Has(_non_uniform_res_idx)) now_.Extend(FlagOf(Kw_non_uniform_res_idx, access));
  return true;
}

void Translation::EmitOpcode() {
  const uint32_t begin = out_.wordCount();
  const bool arena = now_.Has(mod::_arena);
  // The order of the words is fixed: token, extended, second, resource type, offsets, resource id,
  // sampler id. Three of them have a flag in the token. The others follow from the opcode and its
  // bits, which is why the words are read back below.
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
  // The reading must end exactly where the writing did; a word too many or too few means that the
  // modifiers contradict each other. arena is passed along because that modifier sets bit 31,
  // which in plain tokens announces an extended word.
  if (!ReadLayout(out_.words() + begin, end, arena, layout) || layout.operands != end)
    Fatal(kMismatch);
}

// ---- Operands ----

bool Translation::Operands(const OperandCounts& counts) {
  bool first = true;
  auto next = [&] {
    // The first call succeeds without a comma and clears first; each later one requires a comma.
    // The state runs on through all three loops, so a comma also separates the last destination
    // from the first source.
    if (first) return !(first = false);
    return Skip(',');
  };
  for (uint32_t i = 0; i < counts.dsts; ++i)
    if (!next() || !Destination()) return false;
  for (uint32_t i = 0; i < counts.srcs; ++i)
    if (!next() || !Source()) return false;
  for (uint32_t i = 0; i < counts.data; ++i)
    if (!next() || !Label()) return false;
  return true;
}

bool Translation::Label() {
  uint32_t value;
  if (!Read(INTEGER_LITERAL, value)) return false;
  xlt_emit_word(value);
  return true;
}

bool Translation::Literal() {
  switch (Peek()) {
  case INTEGER_LITERAL: case UINTEGER_LITERAL: case FLOAT_LITERAL:
    xlt_emit_word(Take().value);
    return true;
  case MASK_SWIZZLE: {                                  // ".01" is a float after all
    const std::string_view digits = scanner_.token.text;
    float value = 0;
    // The token's text points into the source, so the "." is the character just before it and the
    // number is read from there. All digits must be used up: ".0x" stops at the "x" and is no
    // literal. Nothing is taken in that case.
    if (std::from_chars(digits.data() - 1, digits.data() + digits.size(), value).ptr != digits.data() + digits.size())
      return false;
    Take();
    uint32_t bits;
    memcpy(&bits, &value, sizeof bits);
    xlt_emit_word(bits);
    return true;
  }
  default:
    return false;
  }
}

bool Translation::Literals(uint32_t count) {
  for (uint32_t i = 0; i < count; ++i)
    if ((i && !Skip(',')) || !Literal()) return false;
  return true;
}

// A register or buffer with its indexes.
bool Translation::RegisterText(Operand& operand) {
  const TokenClass cls = Peek();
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
    const uint32_t type = cls == GTEMP        ? reg::g
                          : cls == ITEMP      ? reg::x
                          : cls == CONSTBUFF  ? reg::cb
                          : cls == ICONSTBUFF ? reg::icb
                                              : reg::cbr;
    // A number above 0xffff is split: 70000 is 0x11170, so 0x1170 stays in the token and 1 goes
    // into the extension, with kLongNumber to announce it.
    operand.token = RegisterTypeBits(type) | (value & 0xffff) | (value > 0xffff ? kLongNumber : 0);
    operand.extension = value >> 16;
    operand.buffer = true;
    brackets = cls == CONSTBUFF_RANGE ? 2 : 1;
    break;
  }
  default:
    return false;
  }
  Take();
  const bool open = cls == INDIRECTREG || cls == CONSTBUFF_RANGE;      // the first "[" is part of the word
  for (int i = 0; i < brackets; ++i) {
    if (!(i == 0 && open)) {
      // The loop has a second round for INDIRECTREG and CONSTBUFF_RANGE, but only the former may
      // end after one index.
      if (cls == INDIRECTREG && !At('[')) break;  // its second index is optional
      if (!Skip('[')) return false;
    }
    if (!Bracket(operand.index[operand.indexes++]) || !Skip(']')) return false;
  }
  return true;
}

// "3", "a0.y+3", "aL", "r1.x+3"
bool Translation::Bracket(Index& index) {
  if (Read(INTEGER_LITERAL, index.offset)) return true;
  if (Skip(REG_LOOPADDR)) {
    index.relative = 1;
    index.address = 0x10000;
  } else if (Skip(REG_BASEADDR)) {
    index.relative = 1;
    // Only the first component counts: "a0.y" gives 1 << 17 = 0x20000. Without a component it is
    // x.
    if (At(MASK_SWIZZLE)) index.address = (SwizzleOf(Take().text) & 7) << 17;
  } else if (At(REG)) {
    index.relative = 2;
    index.reg = Take().value;
    // Has to be read before the next token is looked at, because the scanner puts that into the
    // same place.
    index.extension = scanner_.token.extension;
    if (!At(MASK_SWIZZLE)) return false;
    index.swizzle = SwizzleOf(Take().text);
  } else {
    return false;
  }
  // The number behind "+" is optional, and the offset stays 0 without it. A bracket that begins
  // with a number has already returned, so "3+1" isn't accepted.
  return !Skip('+') || Read(INTEGER_LITERAL, index.offset);
}

void Translation::EmitOperand(const Operand& operand, bool modified, uint32_t modifiers) {
  if (!operand.indexes) {
    xlt_emit_word(operand.token | (modified ? kHasModifiers : 0));
    if (operand.token & kLongNumber) xlt_emit_word(operand.extension);
    if (modified) xlt_emit_word(modifiers);
    return;
  }
  // The operand token is repeated for each index. The first one carries the modifiers and says
  // that a second follows.
  for (int i = 0; i < operand.indexes; ++i) {
    const Index& index = operand.index[i];
    // A buffer needs its register number in the token, so its index gets a word of its own, as
    // does the offset beside a register of mode 2. For "[a0.y+3]" on a buffer the words are the
    // token, 0x20000 and 3. On an INDIRECTREG the 3 goes into the token, whose number bits must be
    // 0 until then.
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
      // The swizzle word follows in every case, so the register is always marked as having
      // modifiers.
      xlt_emit_word(index.reg | kHasModifiers);
      if (index.reg & kLongNumber) xlt_emit_word(index.extension);
      xlt_emit_word(index.swizzle);
    }
    if (immediate) xlt_emit_word(index.offset);
  }
}

// A source: a register with its modifiers, or a number where a register's number is meant.
bool Translation::Source() {
  // A bare number is accepted only if the destination doesn't take floats, and up to 0xffff, so
  // that it can't run into the bits above the register number.
  if (At(INTEGER_LITERAL)) return !writesFloats_ && scanner_.token.value <= 0xffff && Label();
  Operand operand;
  if (!RegisterText(operand)) return false;
  // 0x3210 selects x, y, z, w in order. The word is written only if something modified the source.
  uint32_t modifiers = 0x3210;
  bool modified = false;
  for (;; modified = true) {
    switch (Peek()) {
    case SRC_MOD:      modifiers |= Take().value; continue;
    // Replaces the selectors but keeps the top bit of each group of four, and everything above, so
    // modifiers read before the swizzle survive it.
    case MASK_SWIZZLE: modifiers = (modifiers & ~0x7777u) | SwizzleOf(Take().text); continue;
    case SHIFT_SCALE:  Take(); modifiers |= 0x40000; continue;
    case Kw_clamp:     Take(); modifiers |= 0x1000000; continue;
    default: break;
    }
    break;
  }
  EmitOperand(operand, modified, modifiers);
  return true;
}

// A destination: instruction modifiers such as "_sat" stand before it in the text, its write mask behind.
bool Translation::Destination(uint32_t* type) {
  uint32_t modifiers = 0;
  bool modified = false;
  for (;; modified = true) {
    switch (Peek()) {
    case CLAMP:           modifiers |= Take().value << 8; continue;
    case SHIFT_SCALE:     modifiers |= Take().value << 9; continue;
    case ROUND_MODIFIER:  modifiers |= Take().value << 13; continue;
    case DENORM_MODIFIER: modifiers |= Take().value << 16; continue;
    case FP16_OVFL:       modifiers |= Take().value << 22; continue;
    default: break;
    }
    break;
  }
  Operand operand;
  // Constant buffer ranges can't be written to. Buffers take no instruction modifiers, but a write
  // mask may still follow, as it is read only after this test.
  if (At(CONSTBUFF_RANGE) || !RegisterText(operand) || (operand.buffer && modified)) return false;
  // Code 1 for each of the four components, which is the mask when none is written. With "_sat"
  // and ".xy" the word is 0x100 | 0x5.
  uint32_t mask = 0x55;
  if (At(MASK_SWIZZLE)) {
    if (!WriteMask(mask)) return false;
    modified = true;
  }
  const uint32_t itsType = RegisterTypeOf(operand.token);
  if (type) *type = itsType;
  writesFloats_ = !operand.buffer && itsType != reg::b && itsType != reg::i;   // but for boolean and integer constants
  EmitOperand(operand, modified, modifiers | mask);
  return true;
}

// ".xy_1": two bits a component. A letter names its component, the others take the next one.
bool Translation::WriteMask(uint32_t& mask) {
  // Room for four characters, three of the tail and the NUL. Each part is copied at once, as the
  // next peek replaces the token. A longer tail is cut, but more than four characters in all are
  // refused anyway.
  char text[8];
  size_t length = Take().text.copy(text, 4);
  if (At(MASK_TAIL)) length += Take().text.copy(text + length, 3);
  text[length] = 0;
  if (length > 4) return Fatal("Error: invalid mask: %s (length = %d)", text, int(length));
  mask = 0;
  int largest = -1;
  // ".xy_1" sets 1 for x and 1 << 2 for y. "_" takes component 2 with code 0, and "1" takes
  // component 3 with code 3, so the mask is 0xc5. Components must rise: ".yx" fails at "x",
  // because 0 isn't above 1. Components that aren't reached keep code 0.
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
      return Fatal("Error: invalid mask index(%d) largest(%d)\n", component, largest);
    mask |= code << (2 * component);
    largest = component;
  }
  return true;
}

}  // namespace

bool SCTranslateIlText(const xlt_source* source, const xlt_client_callbacks* callbacks, uint8_t* flagA,
                       uint8_t* flagB) {
  // When this or open() fails, neither flag is set and no output is delivered. Otherwise both
  // flags are written, so their pointers must not be null.
  if (!source || !source->text || !callbacks) return false;
  Translation translation(source->text, *callbacks);
  if (!translation.open()) return false;
  const bool good = translation.xlt_parse();
  const Scanner& scanner = translation.scanner();
  *flagA = scanner.declarationMode || scanner.shaderKindFlag;
  *flagB = scanner.fogUsed;
  // Called even if the translation failed, with the words written up to then, so the client must
  // go by the result. It happens here while translation still holds the buffer.
  if (callbacks->deliver_output)
    callbacks->deliver_output(callbacks->client, translation.output().data(), translation.output().size());
  return good;
}

}  // namespace sc::il
