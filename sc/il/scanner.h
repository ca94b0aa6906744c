// Cuts IL text into tokens. Most values come back as the bits that the parser places in a word.
//
//     uav_raw_load_id(11)_cached r1, r0.x
//     OPCODE11  Kw_id ( 11 )  Kw_cached  REG ,  REG  MASK_SWIZZLE
//
// The longest word wins; an opcode word may end before any underscore, and what follows it are
// modifiers. A modifier is checked against the opcode that the parser works on, so the parser asks for
// the next token only when it has told the scanner where it stands. The text itself isn't copied.
#pragma once
#include "sc/il/messages.h"
#include "sc/il/words.h"

namespace sc::il {

struct Token {
  uint32_t         value = 0;
  uint32_t         extension = 0;             // REG: bits 16-31 of a register number that needs them
  std::string_view text;                      // MASK_SWIZZLE without its ".", COMMENT_STRING without its ";"
};

struct RegisterText;

class Scanner {
 public:
  Scanner(const char* text, Messages& messages) : messages_(messages), at_(text), start_(text), counted_(text) {}

  TokenClass yylex();
  Token token;                                // what yylex found, beside its class
  Place GetPlace();

  // Told by the parser.
  int  opcodeRow = 0;                         // row of xlt_opcode_table that modifiers are checked against
  bool floatLiterals = false;                 // decimal numbers are floats
  bool declarationMode = false;               // `v` and `o` are the registers of dcl_input and dcl_output

  // Told to the parser.
  bool usageGiven = false;                    // since the parser last cleared it
  bool shaderKindFlag = false;
  bool fogUsed = false;

 private:
  TokenClass Take(TokenClass cls, uint32_t value, size_t length) {
    token.value = value;
    token.text = {at_, length};
    at_ += length;
    return cls;
  }
  TokenClass Character() { return Take(TokenClass(uint8_t(*at_)), 0, 1); }
  TokenClass Accept(const Word& word, size_t length);
  TokenClass Initial();
  TokenClass ScanWord();
  TokenClass TakeRegister(const RegisterText& found);
  TokenClass ScanNumber();
  TokenClass AfterPoint();
  TokenClass Header();
  TokenClass Import(Mode mode);
  TokenClass Argument(Mode mode);
  bool xlt_check_modifier(const Word& word, std::string_view text);

  void Enter(Mode mode) { modes_[++depth_] = mode; }
  void Leave() { --depth_; }

  Messages&   messages_;
  const char* at_;                            // next character
  const char* start_;                         // of the token last scanned; it ends at at_
  const char* counted_;                       // lines are counted up to here
  int         line_ = 1;
  Mode        modes_[4] = {Mode::Initial};    // no mode is entered from inside more than two others
  int         depth_ = 0;
  Mode        pending_ = Mode::Initial;       // what the next "(" enters
  uint32_t    shift_ = 0;                     // of the values in the current argument
};

}  // namespace sc::il
