#include "sc/decode/steps.h"

#include <string_view>

#include "sc/il/tables.h"
#include "sc/oldir/channels.h"
#include "sc/oldir/opcode_info.h"

namespace sc {

namespace {

struct NamedList {
  uint32_t opcode;             // 0: only other lists use it
  std::string_view name, text;
};
constexpr NamedList kTexts[] = {
#define IL_STEP_LIST(name, text) {0, #name, text},
#define IL_STEPS(name, text) {il::IL_##name, #name, text},
#include "sc/decode/steps.def"
#undef IL_STEPS
#undef IL_STEP_LIST
};

// ---- Names of opcodes: open addressing

constexpr std::string_view kOpcodeNames[kIrOpcodeCount] = {
#define IR_OPCODE(number, name, ...) #name,
#include "sc/oldir/opcodes.def"
#undef IR_OPCODE
};
constexpr uint16_t kOpcodeNumbers[kIrOpcodeCount] = {
#define IR_OPCODE(number, name, ...) number,
#include "sc/oldir/opcodes.def"
#undef IR_OPCODE
};

constexpr uint32_t HashName(std::string_view name) {
  uint32_t hash = 2166136261u;
  for (char c : name) hash = (hash ^ uint8_t(c)) * 16777619u;
  return hash ^ hash >> 12;
}

struct NameIndex {
  static constexpr uint32_t kSlots = 4096;
  uint16_t slots[kSlots] = {};           // row + 1
};
constexpr NameIndex MakeNameIndex() {
  NameIndex index;
  for (uint32_t i = 0; i < kIrOpcodeCount && !kOpcodeNames[i].empty(); ++i) {
    uint32_t slot = HashName(kOpcodeNames[i]) % NameIndex::kSlots;
    while (index.slots[slot]) slot = (slot + 1) % NameIndex::kSlots;
    index.slots[slot] = uint16_t(i + 1);
  }
  return index;
}
constexpr NameIndex kNameIndex = MakeNameIndex();

constexpr uint16_t OpcodeNumber(std::string_view name) {
  uint32_t slot = HashName(name) % NameIndex::kSlots;
  while (kNameIndex.slots[slot]) {
    const uint32_t row = kNameIndex.slots[slot] - 1u;
    if (kOpcodeNames[row] == name) return kOpcodeNumbers[row];
    slot = (slot + 1) % NameIndex::kSlots;
  }
  throw "no such opcode";
}

// ---- Lists

struct StepTable {
  Step steps[2048] = {};                 // a longer steps.def doesn't compile
  StepList lists[il::kOpcodeCount] = {};
  uint32_t size = 1;                     // step 0 is the end of no list
};

constexpr struct { std::string_view name; uint16_t mark; } kMarks[] = {
    {"rtz", StepRtz}, {"fnone", StepFnone}, {"fine", StepFine}, {"scan", StepScan}, {"invariant", StepInvariant},
    {"counter", StepCounter}, {"offset", StepOffset}, {"lane", StepLane},
};
constexpr std::string_view kAtomics[] = {"", "max", "min", "add", "dec", "inc", "rsub", "sub", "xchg", "and", "or", "xor"};

// With a field, the condition is its value, and alternatives follow.
constexpr struct { std::string_view name; StepCondition condition; uint32_t argument; } kConditions[] = {
    {"all", StepCondition::All, 0}, {"normalise", StepCondition::Normalise, 0}, {"mullit", StepCondition::MulLit, 0},
    {"nrm16", StepCondition::Nrm16, 0}, {"x", StepCondition::Writes, 0},
    {"y", StepCondition::Writes, 1}, {"z", StepCondition::Writes, 2}, {"w", StepCondition::Writes, 3},
    {"switch", StepCondition::Switch, ~0u}, {"same", StepCondition::Same, ~0u},      // a number follows
    {"control", StepCondition::Control, 0}, {"low2", StepCondition::Low2, 0}, {"relation", StepCondition::Relation, 0},
};

constexpr struct { std::string_view name; StepOperand::What what; } kOperands[] = {
    {"d", StepOperand::Destination}, {"s0", StepOperand::Source0}, {"s1", StepOperand::Source1},
    {"s2", StepOperand::Source2}, {"s3", StepOperand::Source3}, {"s0c", StepOperand::Compared},
    {"L", StepOperand::Lds}, {"G", StepOperand::Gds}, {"LB", StepOperand::LdsAddress}, {"GB", StepOperand::GdsAddress},
    {"K", StepOperand::LaneMask},
};

constexpr bool IsWordChar(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
}

class Parser {
 public:
  constexpr Parser(StepTable& table, std::string_view text) : table_(table), text_(text) {}

  constexpr StepList Run() {
    StepList list;
    list.first = uint16_t(table_.size);
    List();
    if (at_ != text_.size()) throw "text behind the list";
    Add(Step::End);
    list.writesEarly = readsLate_;
    list.readsOld = readsOld_;
    list.written = written_;
    return list;
  }

 private:
  constexpr Step& Add(Step::Kind kind) {
    Step& step = table_.steps[table_.size++];
    step.kind = kind;
    return step;
  }

  constexpr char Peek() {
    while (at_ < text_.size() && text_[at_] == ' ') ++at_;
    return at_ < text_.size() ? text_[at_] : '\0';
  }
  constexpr bool Take(char c) { return Peek() == c ? ++at_, true : false; }
  constexpr void Expect(char c) {
    if (!Take(c)) throw "another character expected";
  }
  constexpr std::string_view Word() {
    Peek();
    const size_t start = at_;
    while (at_ < text_.size() && IsWordChar(text_[at_])) ++at_;
    return text_.substr(start, at_ - start);
  }
  constexpr bool TakeWord(std::string_view word) {
    const size_t start = at_;
    if (Word() == word) return true;
    at_ = start;
    return false;
  }
  constexpr uint32_t Number() {
    const std::string_view word = Word();
    const bool hex = word.substr(0, 2) == "0x";
    uint32_t value = 0;
    for (char c : word.substr(hex ? 2 : 0)) value = value * (hex ? 16 : 10) + (c <= '9' ? c - '0' : c - 'A' + 10);
    return value;
  }
  constexpr float Float() {
    double value = 0, scale = 1;
    bool fraction = false;
    for (; at_ < text_.size() && (text_[at_] == '.' || (text_[at_] >= '0' && text_[at_] <= '9')); ++at_) {
      if (text_[at_] == '.') fraction = true;
      else value = value * 10 + (text_[at_] - '0'), scale *= fraction ? 10 : 1;
    }
    if (at_ < text_.size() && text_[at_] == 'e') {
      ++at_;
      const bool negative = Take('-');
      for (uint32_t i = Number(); i; --i) negative ? scale *= 10 : value *= 10;
    }
    return float(value / scale);
  }

  constexpr void List() {
    do {
      const size_t start = at_;
      if (TakeWord("else")) {                      // of the list around this one
        at_ = start;
        return;
      }
      Item();
    } while (Take(';'));
  }

  constexpr void Item() {
    if (Take('[')) return Choice();
    if (!TakeWord("use")) return Make();
    const std::string_view name = Word();
    if (name == "d0" || name == "d1") {
      Add(Step::UseDestination).target = name == "d1";
      return;
    }
    uint32_t first = 1;                            // lists without an opcode come first
    for (const NamedList& list : kTexts) {
      if (list.opcode) throw "no such list";
      if (list.name == name) break;
      while (table_.steps[first++].kind != Step::End) {}
    }
    Add(Step::Use).target = first;
  }

  // Whether the destination has been written is known for each branch, and afterwards when one of them wrote it.
  constexpr void Choice() {
    const bool isIf = TakeWord("if");
    const std::string_view name = Word();
    Step test;
    test.kind = Step::Unless;
    bool known = false;
    for (const auto& c : kConditions)
      if (c.name == name) test.condition = c.condition, test.argument = c.argument, known = true;
    if (!known) throw "no such condition";
    if (test.argument == ~0u) test.argument = Number();
    Expect(':');

    const bool wroteBefore = wrote_;
    bool wrote = wrote_;
    uint32_t ends[16] = {}, count = 0;
    for (;;) {
      const uint32_t branch = table_.size++;
      wrote_ = wroteBefore;
      List();
      wrote = wrote || wrote_;
      const bool more = isIf ? !count && TakeWord("else") : Take('|');
      if (more) {
        if (isIf) Expect(':');
        ends[count++] = table_.size;
        Add(Step::Goto);
      }
      // The last alternative of a field is for all other values.
      if (more || (isIf && !count)) {
        table_.steps[branch] = test;
        table_.steps[branch].target = table_.size;
      } else {
        table_.steps[branch].kind = Step::Goto;
        table_.steps[branch].target = branch + 1;
      }
      if (!more) break;
      if (!isIf) ++test.argument;
    }
    for (uint32_t i = 0; i < count; ++i) table_.steps[ends[i]].target = table_.size;
    wrote_ = wrote;
    Expect(']');
  }

  constexpr void Make() {
    const uint32_t place = table_.size;
    Add(Step::Make);
    Step& step = table_.steps[place];
    step.dst.what = Register();
    step.dst.swizzle = kWriteAll;
    if (Take('.')) {
      step.dst.swizzle = kWriteNone;
      for (char c : Word()) step.dst.swizzle = WithChannel(step.dst.swizzle, ChannelNamed(c), 'w');
    }
    Expect('=');
    step.opcode = OpcodeNumber(Word());
    Expect('(');
    while (!Take(')')) {
      step.src[step.sources++] = Operand();
      Take(',');
    }
    if (Take('{'))
      while (!Take('}')) {
        Mark(step, Word());
        Take(',');
      }
    if (step.dst.what != StepOperand::Destination) return;
    wrote_ = true;
    for (uint32_t c = 0; c < 4; ++c) written_ |= IsWritten(step.dst.swizzle, c) << c;
  }

  constexpr void Mark(Step& step, std::string_view name) {
    for (const auto& m : kMarks)
      if (m.name == name) {
        step.marks |= m.mark;
        return;
      }
    for (uint8_t i = 1; i < std::size(kAtomics); ++i)
      if (kAtomics[i] == name) {
        step.atomic = i;
        return;
      }
    throw "no such mark";
  }

  static constexpr uint32_t ChannelNamed(char c) { return c == 'w' ? 3 : c - 'x'; }

  constexpr StepOperand::What Register() {
    const std::string_view name = Word();
    if (name.size() == 2 && name[0] == 'T') return StepOperand::What(StepOperand::Temp0 + (name[1] - '0'));
    for (const auto& o : kOperands)
      if (o.name == name) return o.what;
    throw "no such operand";
  }

  constexpr StepOperand Operand() {
    StepOperand operand;
    operand.swizzle = kIdentitySwizzle;
    operand.negate = Take('-');
    if (TakeWord("int")) {
      operand.what = StepOperand::Integer;
      Peek();
      const bool negative = Take('-');
      operand.integer = negative ? 0u - Number() : Number();
      return operand;
    }
    if (Peek() >= '0' && Peek() <= '9') {
      operand.what = StepOperand::Float;
      operand.number = operand.negate ? -Float() : Float();
      operand.negate = false;
      return operand;
    }
    operand.absolute = TakeWord("abs");
    if (operand.absolute) Expect('(');
    operand.what = Register();
    if (operand.what >= StepOperand::Source0 && operand.what <= StepOperand::Compared) readsLate_ = readsLate_ || wrote_;
    if (operand.what == StepOperand::Destination) readsOld_ = true;
    if (Take('.')) {
      uint32_t channel = 0;
      for (char c : Word()) operand.swizzle = WithChannel(operand.swizzle, channel++, uint8_t(ChannelNamed(c)));
      if (channel != 4) throw "four channels expected";
    }
    if (operand.absolute) Expect(')');
    return operand;
  }

  StepTable& table_;
  std::string_view text_;
  size_t at_ = 0;
  bool wrote_ = false, readsLate_ = false, readsOld_ = false;
  uint8_t written_ = 0;
};

constexpr StepTable MakeTable() {
  StepTable table;
  for (const NamedList& list : kTexts) {
    const StepList made = Parser(table, list.text).Run();
    if (list.opcode) table.lists[list.opcode] = made;
  }
  return table;
}

constexpr StepTable kTable = MakeTable();

}  // namespace

StepList FindSteps(uint32_t ilOpcode) { return ilOpcode < il::kOpcodeCount ? kTable.lists[ilOpcode] : StepList(); }
const Step& GetStep(uint32_t i) { return kTable.steps[i]; }

}  // namespace sc
