/*
 * Turns IL text into tokens, one for each call of yylex. The mode on top of a stack picks the
 * function that reads on: the text at large, a header, an import declaration, or the arguments in
 * parentheses. These look up the longest word that fits, by a hash that starts from the mode, and
 * hand it to Accept. That applies the word's effects: it sets flags that later tokens depend on,
 * and enters the mode for what follows. A function that finds only text to skip returns kNoToken,
 * and yylex goes on.
 */
#include "sc/il/scanner.h"
#include <algorithm>
#include <charconv>
#include <cstring>
#include "sc/il/layout.h"

namespace sc::il {

namespace {

constexpr TokenClass kNoToken = TokenClass(0xffff);     // text that is no token: go on behind it

// ---- Characters ----

enum CharKind : uint8_t { OTHER, BLANK, LETTER, DIGIT, BAR };
enum CharMark : uint8_t { XYZW = 1, RGBA = 2, HEX = 4 };       // components and constants of a swizzle; hex digits

struct CharTable {
  CharKind kind[256] = {};
  char     lower[256] = {};
  uint8_t  marks[256] = {};
  constexpr void Mark(const char* set, uint8_t bit) {
    for (; *set; ++set) {
      marks[uint8_t(*set)] |= bit;
      if (*set >= 'a') marks[uint8_t(*set) - 32] |= bit;
    }
  }
  constexpr CharTable() {
    for (int c = 0; c < 256; ++c) lower[c] = char(c >= 'A' && c <= 'Z' ? c + 32 : c);
    for (char c : {' ', '\t', '\r', '\n'}) kind[uint8_t(c)] = BLANK;
    for (int c = 'a'; c <= 'z'; ++c) kind[c] = kind[c - 32] = LETTER;
    for (int c = '0'; c <= '9'; ++c) kind[c] = DIGIT;
    kind['_'] = BAR;
    Mark("xyzw01", XYZW);
    Mark("rgba01", RGBA);
    Mark("0123456789abcdef", HEX);
  }
};
constexpr CharTable kChars;

// A char may be signed; without the cast a byte above 127 would index before the table.
CharKind KindOf(char c) { return kChars.kind[uint8_t(c)]; }
char Lower(char c) { return kChars.lower[uint8_t(c)]; }
bool IsDigit(char c) { return KindOf(c) == DIGIT; }
// Relies on the order of CharKind: letters, digits and the bar come last.
bool IsWordChar(char c) { return KindOf(c) >= LETTER; }
bool Has(char c, uint8_t marks) { return (kChars.marks[uint8_t(c)] & marks) != 0; }
// strchr also finds the terminator, so the end of the text has to be ruled out first. The set must
// be in lower case.
bool IsOneOf(char c, const char* set) { return c && strchr(set, Lower(c)); }

const char* LineEnd(const char* text) {
  while (*text && *text != '\n') ++text;
  return text;
}

// ---- Words ----

// The letters, digits and underscores at the start of a text, with the hash of each beginning. A run
// longer than any word is cut: no word can end there.
struct Run {
  const char* text;
  size_t length = 0;
  size_t letters = 0;                                   // at its start
  // hash[n] belongs to the first n characters. The run can be one longer than the longest word,
  // and there is an entry for length 0, hence the 2.
  uint32_t hash[kLongestWord + 2];

  Run(const char* text, Mode mode) : text(text) {
    hash[0] = HashStart(mode);
    while (length <= kLongestWord && IsWordChar(text[length])) {
      if (letters == length && KindOf(text[length]) == LETTER) ++letters;
      hash[length + 1] = HashStep(hash[length], Lower(text[length]));
      ++length;
    }
  }

  const Word* Find(size_t length, uint32_t mask = OPENS, uint32_t wanted = 0) const {
    const Word* word = FindWord({text, length}, hash[length], mask, wanted);
    return word && Fits(*word, text + length) ? word : nullptr;
  }

  // The longest word that the text begins with, shorter than `below`, and longer than `above`.
  const Word* Longest(size_t below, size_t above, size_t& length) const {
    for (length = std::min(below - 1, kLongestWord); length > above; --length)
      if (const Word* word = Find(length)) return word;
    return nullptr;
  }

  // The whole run as a word that takes the "(" behind it.
  const Word* Opening() const {
    if (text[length] != '(' || length > kLongestWord) return nullptr;
    // The "(" is in the hash of such a word but not in its text.
    const Word* word = FindWord({text, length}, HashStep(hash[length], '('), OPENS, OPENS);
    return word && Fits(*word, text + length + 1) ? word : nullptr;
  }

 private:
  // Some words count only with the right text behind them; otherwise Longest goes on with a
  // shorter one.
  static bool Fits(const Word& word, const char* next) {
    if (word.effects & BEFORE_BAR) return *next == '_';
    if (word.effects & SKIPS_NUMBER) {
      while (KindOf(*next) == BLANK) ++next;
      return IsDigit(*next);
    }
    // Accept reads up to the ")" without testing for the end of the text, and depends on this
    // check.
    if (word.next == Mode::Precise) {
      while (KindOf(*next) == LETTER) ++next;
      return *next == ')';
    }
    return true;
  }
};

}  // namespace

// A register with a number behind its prefix, or with the "[" of an index.
struct RegisterText {
  const Word* word = nullptr;
  size_t length = 0;                                    // 0: no register here
  size_t letters = 0;

  explicit RegisterText(const char* text) {
    while (KindOf(text[letters]) == LETTER && letters <= kLongestWord) ++letters;
    const char* behind = text + letters;
    if (!letters || !(IsDigit(*behind) || *behind == '[')) return;
    uint32_t hash = HashStart(Mode::Numbered);
    for (size_t i = 0; i < letters; ++i) hash = HashStep(hash, Lower(text[i]));
    word = FindWord({text, letters}, hash);
    const TokenClass cls = word ? word->cls : END_OF_TEXT;
    if (*behind == '[') {
      // The bracket belongs to the token here: with a prefix of one letter the length is 2.
      if (cls == REG || cls == CONSTBUFF) length = letters + 1;
      if (cls == GTEMP) length = letters;               // its "[" is a token of its own
      return;
    }
    const char* end = behind;
    while (IsDigit(*end)) ++end;
    switch (cls) {
    case REG: case ITEMP: case CONSTBUFF: case CONTROLOP: break;
    // Only the number 0 is good here. Setting the end to the start of the text makes the length 0,
    // which means no register.
    case REG_BASEADDR: end = *behind == '0' ? behind + 1 : text; break;
    case CONSTBUFF_RANGE: end = *end == '[' ? end + 1 : text; break;
    default: {                                          // a register with a name of its own
      const Run run(text, Mode::Initial);
      word = run.letters == letters && letters <= kLongestWord ? run.Find(letters) : nullptr;
      if (!word || !(word->effects & NAMED)) end = text;
    }
    }
    length = size_t(end - text);
  }
};

namespace {

// ---- Numbers ----

struct Number {
  const char* end;                                      // null: no number here
  TokenClass cls;
  uint32_t bits;
};

uint32_t BitsOf(float value) {
  uint32_t bits;
  memcpy(&bits, &value, sizeof bits);
  return bits;
}

uint32_t FloatBits(const char* begin, const char* end) {
  float value = 0;
  // from_chars leaves the value alone when it fails. 1e39 is too large for a float but not for a
  // double, and narrowing gives infinity.
  if (std::from_chars(begin, end, value).ec == std::errc::result_out_of_range) {
    double wide = 0;                                    // too large becomes infinity, too small 0
    if (std::from_chars(begin, end, wide).ec == std::errc()) value = float(wide);
  }
  return BitsOf(value);
}

// Reads decimal digits and returns how many there are. The value wraps at 32 bits.
size_t ReadDigits(const char* text, uint32_t& value) {
  size_t length = 0;
  for (value = 0; IsDigit(text[length]); ++length) value = value * 10 + uint32_t(text[length] - '0');
  return length;
}

// Reads the longest number: hexadecimal, decimal or float. Integers wrap at 32 bits.
Number ReadNumber(const char* begin, bool asFloat) {
  const char* p = begin;
  const bool negative = *p == '-';
  if (negative) ++p;
  auto skipInteger = [](const char* p) {                // the suffix of an integer
    if (Lower(*p) == 'u') return p + (Lower(p[1]) == 'l' ? 2 : 1);
    if (Lower(*p) == 'l') return p + (Lower(p[1]) == 'u' ? 2 : 1);
    return p;
  };
  // Without a digit behind the x only the 0 is a number. A minus rules the form out: -0x10 ends
  // before the x.
  if (!negative && *p == '0' && Lower(p[1]) == 'x' && Has(p[2], HEX)) {
    uint32_t value = 0;
    for (p += 2; Has(*p, HEX); ++p) value = value << 4 | uint32_t(IsDigit(*p) ? *p - '0' : Lower(*p) - 'a' + 10);
    return {skipInteger(p), UINTEGER_LITERAL, value};
  }
  const char* digits = p;
  uint32_t value;
  p += ReadDigits(p, value);
  const char* integerEnd = p;
  // A point counts only with a digit behind it, and so does an exponent: "1." and "2e" end behind
  // their first character.
  if (*p == '.' && IsDigit(p[1]))
    for (++p; IsDigit(*p);) ++p;
  if (p == digits) return {nullptr, END_OF_TEXT, 0};
  if (Lower(*p) == 'e') {
    const char* exponent = p + (p[1] == '-' || p[1] == '+' ? 2 : 1);
    if (IsDigit(*exponent))
      for (p = exponent; IsDigit(*p);) ++p;
  }
  const char* floatEnd = p;
  if (Lower(*p) == 'f' || Lower(*p) == 'd') ++p;
  // A fraction, an exponent or a suffix f or d makes a float: 3f is read from "3" and gives 3.0.
  if (p != integerEnd) return {p, FLOAT_LITERAL, FloatBits(begin, floatEnd)};
  if (asFloat) return {skipInteger(p), FLOAT_LITERAL, FloatBits(begin, integerEnd)};
  // The negative wraps: -1 is 0xffffffff.
  return {skipInteger(p), INTEGER_LITERAL, negative ? 0 - value : value};
}

// A texel offset: a signed byte in half texels.
uint32_t HalfTexels(uint32_t bits) {
  float value;
  memcpy(&value, &bits, sizeof value);
  // The test is turned round so that NaN becomes -64 as well. 1.5 gives 3, and -0.5 gives -1,
  // which is 0xff.
  if (!(value > -64.0f)) value = -64.0f;
  return uint32_t(int32_t(std::min(value, 63.0f) * 2)) & 0xff;
}

// ---- Arguments in parentheses ----

struct ArgumentRule {
  bool skips;                                           // blanks and comments
  bool silent;                                          // its ")" is no token
};

ArgumentRule RuleOf(Mode mode) {
  switch (mode) {
  case Mode::Number: case Mode::SharingMode: case Mode::CoordMode: return {true, true};
  case Mode::Offsets: return {true, false};
  case Mode::TexelOffset: case Mode::CompareValue: case Mode::Negate: case Mode::DivideComponent: case Mode::Usage:
  case Mode::Interpolation: case Mode::Filter: return {false, true};
  default: return {false, false};
  }
}

}  // namespace

Place Scanner::GetPlace() {
  // Counts only the lines since the last call, so at_ must not go back behind counted_.
  line_ += int(std::count(counted_, at_, '\n'));
  counted_ = at_;
  return {line_, {start_, size_t(at_ - start_)}};
}

TokenClass Scanner::yylex() {
  for (;;) {
    start_ = at_;
    TokenClass cls;
    switch (const Mode mode = modes_[depth_]) {
    case Mode::Initial: cls = Initial(); break;
    case Mode::Header: case Mode::Fence: cls = Header(); break;
    case Mode::ImportA: case Mode::ImportDefault: case Mode::ImportB: cls = Import(mode); break;
    default: cls = Argument(mode); break;
    }
    if (cls != kNoToken) return cls;
  }
}

TokenClass Scanner::Initial() {
  while (KindOf(*at_) == BLANK) ++at_;
  start_ = at_;
  switch (KindOf(*at_)) {
  case LETTER: case BAR: return ScanWord();
  case DIGIT: return ScanNumber();
  default: break;
  }
  switch (*at_) {
  case '\0': return END_OF_TEXT;
  case '-': return ScanNumber();
  case '.': return AfterPoint();
  case ';':
    ++at_;
    return Take(COMMENT_STRING, 0, size_t(LineEnd(at_) - at_));
  case '(':
    // A word with ARGUMENT has left the mode for the next "(". The bracket itself is still a
    // token, and the mode is used once; Mode::Initial stands for none.
    if (pending_ != Mode::Initial) {
      Enter(pending_);
      pending_ = Mode::Initial;
    }
    break;
  }
  return Character();
}

TokenClass Scanner::Accept(const Word& word, size_t length) {
  Take(word.cls, word.value, length);
  // Equal, not masked: a word with EXACT and another effect has to go on to the tests below.
  if (word.effects == EXACT) return word.cls;           // most words: opcodes
  if (word.effects & CHECKED && !xlt_check_modifier(word, token.text)) return Kw_error;
  if (word.effects & DECLARES) declarationMode = true;
  if (word.effects & KIND) shaderKindFlag = true;
  if (word.effects & FOG) fogUsed = true;
  if (word.effects & USAGE) usageGiven = true;
  if (word.effects & NAMED) token.value = RegisterTypeBits(word.value);
  if (word.effects & ARGUMENT) pending_ = word.next;
  if (word.effects & ENTERS) Enter(word.next);
  if (word.effects & SKIPS_NUMBER) {
    while (KindOf(*at_) == BLANK) ++at_;
    while (IsDigit(*at_)) ++at_;
    return kNoToken;
  }
  if (word.effects & OPENS) {
    if (word.next == Mode::Precise) {
      // Collects components as bits, in either case: "xz" gives 1 | 4 = 5. Fits has let only
      // letters through; others add nothing.
      for (; *at_ != ')'; ++at_)
        token.value |= IsOneOf(*at_, "x")   ? 1
                       : IsOneOf(*at_, "y") ? 2
                       : IsOneOf(*at_, "z") ? 4
                       : IsOneOf(*at_, "w") ? 8
                                            : 0;
      ++at_;
      return word.cls;
    }
    // Lies under the argument's mode and takes over when the ")" leaves that one.
    if (word.next == Mode::Interpolation) Enter(Mode::ImportA);
    Enter(word.next);
    // The number in the parentheses will be shifted to its field by this. The word itself gives no
    // token; its argument does.
    shift_ = word.value;
    return kNoToken;
  }
  return word.cls;
}

// A word of the initial mode, or a register, or the rest of a write mask ("_" with z and w).
TokenClass Scanner::ScanWord() {
  // The order decides: first a register that no word character lengthens, then a word with its
  // "(", a mask or register that covers the run, the whole run as a word, an opcode before a "_",
  // and last the longest beginning.
  const RegisterText reg(at_);
  if (reg.length && !IsWordChar(at_[reg.length])) return TakeRegister(reg);
  const Run run(at_, Mode::Initial);
  if (const Word* word = run.Opening()) return Accept(*word, run.length + 1);

  size_t other = reg.length;                            // what a register or a mask takes of the text
  const bool mask = *at_ == '_';
  if (mask) {
    // b, a and their constants continue a color mask, otherwise z and w are expected. "_zw" takes
    // 3 characters, "_w" takes 2, and a bar with neither takes 1.
    const bool color = IsOneOf(at_[1], "ba") || (IsOneOf(at_[1], "01_") && IsOneOf(at_[2], "a"));
    const char* first = color ? "b01_" : "z01_";
    const char* second = color ? "a01_" : "w01_";
    other = IsOneOf(at_[1], first) ? (IsOneOf(at_[2], second) ? 3 : 2) : IsOneOf(at_[1], second) ? 2 : 1;
  }
  auto takeOther = [&] { return mask ? Take(MASK_TAIL, 0, other) : other ? TakeRegister(reg) : Character(); };
  if (other >= run.length) return takeOther();

  if (run.length <= kLongestWord)
    if (const Word* word = run.Find(run.length)) return Accept(*word, run.length);
  // An opcode with modifiers: it ends before a "_", and the rest of the run is scanned next. The
  // longest one wins.
  for (size_t length = std::min(run.length - 1, kLongestWord); length > 0; --length)
    if (at_[length] == '_')
      if (run.Find(length, EXACT, EXACT)) return Accept(*run.Find(length), length);   // "mov_lit" is another word, too
  size_t length;
  if (const Word* word = run.Longest(run.length, other, length)) return Accept(*word, length);
  return takeOther();
}

TokenClass Scanner::TakeRegister(const RegisterText& found) {
  const Word& word = *found.word;
  const char* digits = at_ + found.letters;
  if (word.effects & NAMED && !(word.effects & NUMBERED)) return Accept(word, found.length);
  uint32_t number;
  // With "[" there are no digits and the number is 0.
  ReadDigits(digits, number);

  uint32_t type = word.value;
  // In a declaration these two prefixes name other register types than in an operand.
  if (declarationMode) type = type == reg::v ? reg::vDim : type == reg::oVertex ? reg::o : type;
  const bool indexed = *digits == '[';
  Take(word.cls, number, found.length);
  switch (word.cls) {
  case REG:
    // Already an operand token: for r65537 the low bits hold 1, bit 31 is set and the extension is
    // 1.
    token.value = RegisterTypeBits(type) | (number & 0xffff) | (number > 0xffff ? kLongNumber : 0);
    token.extension = number >> 16;
    return indexed ? INDIRECTREG : REG;
  case CONSTBUFF:
    if (!indexed) return CONSTBUFF;
    token.value = RegisterTypeBits(type);
    return INDIRECTREG;
  case REG_BASEADDR:
    token.value = RegisterTypeBits(type);
    return REG_BASEADDR;
  case CONTROLOP:
    token.value = number << 16;
    return xlt_check_modifier(word, token.text) ? CONTROLOP : Kw_error;
  default:
    return word.cls;
  }
}

TokenClass Scanner::ScanNumber() {
  const Number number = ReadNumber(at_, floatLiterals);
  return number.end ? Take(number.cls, number.bits, size_t(number.end - at_)) : Character();
}

// A swizzle or write mask, or a float without digits before its point.
TokenClass Scanner::AfterPoint() {
  const char* text = at_ + 1;
  // In "._y" the bar holds the place of a component. A mask that starts with a letter ends before
  // a bar instead: ".xy_w" gives "xy", and ScanWord takes "_w" as the tail.
  const bool masked = *text == '_';
  auto lengthOf = [&](uint8_t set) {
    size_t length = masked ? 1 : 0;
    while (length < 4 && (Has(text[length], set) || (masked && text[length] == '_'))) ++length;
    return length;
  };
  const size_t length = std::max(lengthOf(XYZW), lengthOf(RGBA));
  if (IsDigit(*text)) {
    const Number number = ReadNumber(at_, true);
    // 0 and 1 are also constants of a swizzle. ".01" is a swizzle, as the number is no longer;
    // ".015" is a float.
    if (size_t(number.end - text) > length) return Take(number.cls, number.bits, size_t(number.end - at_));
  }
  if (!length) return Character();
  ++at_;
  return Take(MASK_SWIZZLE, 0, length);
}

// Behind "il_cs" stand the version and "_rt" or "_mp"; behind "fence" what it orders. A blank ends both.
TokenClass Scanner::Header() {
  const Mode mode = modes_[depth_];
  if (!*at_) return END_OF_TEXT;
  if (mode == Mode::Header && IsDigit(*at_)) {
    uint32_t value;
    const size_t length = ReadDigits(at_, value);
    return Take(INTEGER_LITERAL, value, length);
  }
  const Run run(at_, mode);
  size_t length;
  if (const Word* word = run.Longest(run.length + 1, 0, length)) return Accept(*word, length);
  if (mode == Mode::Header ? *at_ == '_' : KindOf(*at_) != BLANK) return Character();
  Leave();
  return Take(kNoToken, 0, 1);
}

// Behind the import declarations: "_x(*)_y(0)" tells the value of each component, 2 bits each.
TokenClass Scanner::Import(Mode mode) {
  if (!*at_) return END_OF_TEXT;
  const bool second = mode == Mode::ImportB;
  if (at_[0] == '_' && IsOneOf(at_[1], "xyzw") && at_[2] == '(' && IsOneOf(at_[3], "-01*") && at_[4] == ')') {
    const uint32_t component = Lower(at_[1]) == 'w' ? 3 : uint32_t(Lower(at_[1]) - 'x');
    // The code is 0 for "-", 1 for "0", 2 for "1" and 3 for "*", except in ImportDefault, where
    // "*" is 0 too. "_y(1)" gives 2 << 18 as a CONTROLOP and 2 << 2 as a PRIMOD.
    const uint32_t code = at_[3] == '-'                 ? 0
                          : at_[3] != '*'               ? uint32_t(at_[3] - '0') + 1
                          : mode == Mode::ImportDefault ? 0
                                                        : 3;
    return Take(second ? PRIMOD : CONTROLOP, code << (2 * component + (second ? 0 : 16)), 5);
  }
  const Run run(at_, second ? Mode::ImportB : Mode::ImportA);
  if (const Word* word = run.Opening()) return Accept(*word, run.length + 1);
  size_t length;
  if (const Word* word = run.Longest(run.length + 1, 0, length)) return Accept(*word, length);
  if (*at_ == '\n') return Character();
  Leave();
  return Take(kNoToken, 0, 1);
}

TokenClass Scanner::Argument(Mode mode) {
  const ArgumentRule rule = RuleOf(mode);
  while (rule.skips && (KindOf(*at_) == BLANK || *at_ == ';')) at_ = *at_ == ';' ? LineEnd(at_) : at_ + 1;
  start_ = at_;
  if (!*at_) return END_OF_TEXT;
  if (*at_ == ')') {
    Leave();
    return rule.silent ? Take(kNoToken, 0, 1) : Character();
  }

  switch (mode) {
  case Mode::Integer: case Mode::Number: case Mode::Usage: {
    uint32_t value;
    const size_t length = ReadDigits(at_, value);
    if (!length) break;
    // With a shift of 20, 3 becomes 0x300000.
    return mode == Mode::Integer ? Take(INTEGER_LITERAL, value, length) : Take(CONTROLOP, value << shift_, length);
  }
  case Mode::CompareValue: case Mode::TexelOffset: case Mode::Offsets: {
    const Number number = ReadNumber(at_, true);
    // Read as a float, 1 is good too; a hexadecimal number keeps its own class and isn't taken
    // here.
    if (!number.end || number.cls != FLOAT_LITERAL) break;
    const size_t length = size_t(number.end - at_);
    if (mode == Mode::CompareValue) return Take(CMPVALUE, number.bits, length);
    // For -1 that is -2 half texels, so 0xfe; a shift of 8 makes it 0xfe00.
    const uint32_t halves = HalfTexels(number.bits);
    return mode == Mode::Offsets ? Take(INTEGER_LITERAL, halves, length) : Take(SECMOD, halves << shift_, length);
  }
  default:
    break;
  }

  // The extended form uses the words of ResourceType and wants the top byte of their value as a
  // plain number: 0x05000000 becomes 5.
  const bool extended = mode == Mode::ExtResourceType;
  const Run run(at_, extended ? Mode::ResourceType : mode);
  size_t length;
  const Word* word = run.Longest(run.length + 1, 0, length);
  if (!word) return Character();
  const TokenClass cls = Accept(*word, length);
  if (mode == Mode::Filter) token.value <<= shift_;
  if (!extended || token.value >= 0x80000000) return cls;
  token.value >>= 24;
  return EXTRESTYPE;
}

bool Scanner::xlt_check_modifier(const Word& word, std::string_view text) {
  // Row 0 means that there is no opcode to check against.
  if (!opcodeRow) return true;
  const int length = int(text.size());
  // A word without modifier bits, or one whose spelling differs from the table's, is reported but
  // let through.
  if (!word.modifier || word.text != text) {
    messages_.xlt_report(GetPlace(), "modifier %.*s not in xlt_mod_keywords table\n", length, text.data());
    return true;
  }
  const OpcodeWord& opcode = xlt_opcode_table[opcodeRow];
  // All bits of the word have to be allowed: 6 against 2 fails. False makes the callers return
  // Kw_error.
  if ((opcode.allowed & word.modifier) == word.modifier) return true;
  messages_.xlt_report(GetPlace(), "modifier %.*s is not valid for %s\n", length, text.data(), opcode.name.data());
  return false;
}

}  // namespace sc::il
