// The rules of rules.txt, as compile_rules.py makes constant data of them.
#pragma once

#include "sc/core/inst.h"

namespace sc {

class PeepholeMatchContext;

// A source of an instruction in a rule.
struct PeepholeOperand {
  enum What : uint8_t {
    Variable,       // `index`: any operand, the same one wherever the number occurs
    AnyImmediate,   // likewise
    Immediate,      // `value`, a place in kPeepholeImmediates
    SourceResult,   // destination `position` of source instruction `index`
    TargetResult,   // … of target instruction `index`
    Matched,        // in targets: source `position` of source instruction `index`
  };
  What what;
  uint8_t index = 0, position = 0;
  bool optional = false, travels = false, negate = false, absolute = false;
  uint8_t extend = 0;
  bool exactPart = false;  // exactly the bytes below are read
  uint8_t subloc = 0, size = 0;
  uint16_t value = 0;
  uint8_t kinds[2] = {};   // operand kinds; none: all
};

struct PeepholeResult {
  uint8_t kind = 0, size = 0;   // of a new register
  uint8_t uses = 0;             // the rule's own
  bool optional = false;
  bool takesOver = false;       // in targets: destination `position` of source instruction `index`
  uint8_t index = 0, position = 0;
};

struct PeepholeField {
  uint16_t row;                 // of kInstFields
  int32_t value;
};

struct PeepholeInst {
  uint16_t opcodes;             // first in kPeepholeOpcodes
  uint8_t opcodeCount;
  bool exact, any;              // any: its list has nothing to do with the others
  uint16_t operands, results, fields;   // first in their tables
  uint8_t operandCount, resultCount, fieldCount;
  SCMatchMasks free;
};

struct PeepholePattern {
  static constexpr int16_t kComputed = -1;

  const char* name;
  uint16_t id;
  int16_t benefit;
  uint8_t phase;
  bool inexact, requeue, never;
  uint16_t first;               // instruction: the sources, then the targets
  uint8_t sourceCount, targetCount, variableCount;
  bool (*check)(const PeepholeMatchContext&);   // null: always
  bool (*exactIf)(const PeepholeMatchContext&); // of an inexact rule, whether it changes nothing there; null: never
  void (*fix)(const PeepholeMatchContext&);     // null: nothing to do

  const PeepholeInst& source(uint32_t i) const;
  const PeepholeInst& target(uint32_t i) const { return source(sourceCount + i); }
  const PeepholeInst& root() const { return source(sourceCount - 1); }
};

// No rule has more.
constexpr uint32_t kPeepholeMaxSources = 18, kPeepholeMaxTargets = 12, kPeepholeMaxVariables = 24;

extern const PeepholePattern kPeepholePatterns[];
extern const uint32_t kPeepholePatternCount;
extern const PeepholeInst kPeepholeInsts[];
extern const uint32_t kPeepholeInstCount;
extern const PeepholeOperand kPeepholeOperands[];
extern const PeepholeResult kPeepholeResults[];
extern const PeepholeField kPeepholeFields[];
extern const uint64_t kPeepholeImmediates[];
extern const uint16_t kPeepholeOpcodes[];

inline const PeepholeInst& PeepholePattern::source(uint32_t i) const { return kPeepholeInsts[first + i]; }

// A rule in the list of an opcode that its root can have, with what the root must read. Most rules fail at that, and so
// many are tried that it is seen here, before anything else of them is read.
struct PeepholeRootRule {
  uint16_t id;
  uint8_t constants;       // so many sources at least
  bool scalars;            // no vector registers
  uint32_t definitions;    // one of these bits at least, by opcode
};
constexpr uint32_t PeepholeDefinitionBit(uint32_t opcode) { return 1u << opcode % 31; }   // as in compile_rules.py
constexpr uint32_t kAnyPeepholeDefinition = 1u << 31;

struct PeepholePatternRange {
  const PeepholeRootRule *first, *last;
  const PeepholeRootRule* begin() const { return first; }
  const PeepholeRootRule* end() const { return last; }
};
PeepholePatternRange FindPeepholePatterns(uint32_t opcode);

}  // namespace sc
