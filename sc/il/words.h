// All words of the IL text in one index: opcode words, fixed words, register prefixes, and the words
// that only an argument in parentheses knows. A word belongs to a mode of the scanner.
#pragma once
#include "sc/il/tables.h"

namespace sc::il {

enum class Mode : uint8_t {
  Initial,
  Numbered,                                   // no mode of the scanner: register prefixes before a number
  Header, Fence, ImportA, ImportDefault, ImportB,
  // Arguments in parentheses.
  Integer, Number, Offsets, TexelOffset, CompareValue, Precise,
  Negate, DivideComponent, SharingMode, CoordMode, Usage, Interpolation, Filter,
  ElementFormat, BufferDataFormat, BufferNumberFormat, ImageDataFormat, DataSize, Access, WaveFlag, CounterOp,
  View, Comparison, ZeroOp, CoordType, Component, ResourceType, ExtResourceType,
};

enum WordEffect : uint16_t {
  CHECKED      = 1 << 0,    // must be allowed on the current opcode
  ENTERS       = 1 << 1,    // the next mode begins behind the word
  ARGUMENT     = 1 << 2,    // the next mode begins behind the next "("
  OPENS        = 1 << 3,    // "(" belongs to the word, which is no token itself; the value is a shift
  NAMED        = 1 << 4,    // a register; the value is its type
  NUMBERED     = 1 << 5,    // ... whose digits count
  BEFORE_BAR   = 1 << 6,    // only before "_"
  SKIPS_NUMBER = 1 << 7,    // skipped with the number behind it
  EXACT        = 1 << 8,    // lower case only
  DECLARES     = 1 << 9,    // these set a flag of the translation, or of the statement
  KIND         = 1 << 10,
  FOG          = 1 << 11,
  USAGE        = 1 << 12,
};

struct Word {
  std::string_view text;    // lower case
  TokenClass  cls;
  uint16_t    effects;
  uint32_t    value;
  Mode        mode, next;
  ModifierSet modifier;     // 0: no modifier that opcodes know
  uint32_t    hash;
};

// Hash of a word, letter by letter: HashStart(mode), then a step for each lower-case letter, and for
// "(" when it belongs to the word.
constexpr uint32_t HashStart(Mode mode) { return 2166136261u ^ uint32_t(mode) << 24; }
constexpr uint32_t HashStep(uint32_t hash, char c) { return (hash ^ uint8_t(c)) * 16777619u; }

// The first word with this text (any letter case) and hash whose effects under `mask` are `wanted`, or null.
const Word* FindWord(std::string_view text, uint32_t hash, uint32_t mask = OPENS, uint32_t wanted = 0);

constexpr size_t kLongestWord = 40;

}  // namespace sc::il
