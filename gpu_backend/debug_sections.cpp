#include "gpu_backend/debug_sections.h"

#include <charconv>
#include <iostream>

#include "gpu_backend/il_program.h"

namespace {

constexpr struct {
  std::string_view name, beginMarker, endMarker;
} kSections[DebugSectionAssembler::kSectionCount] = {
    {".debug_info", ";.info_begin", ";.info_end"},
    {".debug_abbrev", ";.abbrev_begin", ";.abbrev_end"},
    {".debug_line", ";.line_begin", ";.line_end"},
    {".debug_pubnames", ";.pubnames_begin", ";.pubnames_end"},
    {".debug_pubtypes", ";.pubtypes_begin", ";.pubtypes_end"},
    {".debug_loc", ";.loc_begin", ";.loc_end"},
    {".debug_aranges", ";.aranges_begin", ";.aranges_end"},
    {".debug_ranges", ";.ranges_begin", ";.ranges_end"},
    {".debug_macinfo", ";.macinfo_begin", ";.macinfo_end"},
    {".debug_str", ";.str_begin", ";.str_end"},
    {".debug_frame", ";.debug_frame_common_begin", ";.debug_frame_common_end"},
    {".debug_static_func", ";.static_func_begin", ";.static_func_end"},
    {".debug_static_vars", ";.static_vars_begin", ";.static_vars_end"},
    {".debug_weaknames", ";.weaknames_begin", ";.weaknames_end"},
};

enum class Directive : uint8_t {
  Unknown,
  Ascii,
  Asciz,
  Section,
  Global,
  Byte,
  Short,
  Long,
  Quad,
  Sleb128,
  Uleb128,
  Offset,
  Ignored
};

constexpr struct {
  std::string_view word;
  Directive directive;
} kDirectives[] = {
    {".ascii", Directive::Ascii},         {".asciz", Directive::Asciz},
    {".section", Directive::Section},     {".byte", Directive::Byte},
    {".short", Directive::Short},         {".long", Directive::Long},
    {".quad", Directive::Quad},           {".sleb128", Directive::Sleb128},
    {".uleb128", Directive::Uleb128},     {".zero", Directive::Ignored},
    {".text", Directive::Ignored},        {".data", Directive::Ignored},
    {".loc", Directive::Ignored},         {".file", Directive::Ignored},
    {".debug_range", Directive::Ignored}, {";", Directive::Ignored},
    {".align", Directive::Ignored},       {".type", Directive::Ignored},
    {".size", Directive::Ignored},        {".weakref", Directive::Ignored},
    {".weakdef", Directive::Ignored},     {".weak_definition", Directive::Ignored},
};

// Written together with their operands: ".global@foo", ".offset;.Lfoo".
constexpr std::string_view kGlobal = ".global", kOffset = ".offset";

std::string_view from(std::string_view text, size_t at) { return text.substr(std::min(at, text.size())); }
std::string_view beforeColon(std::string_view text) { return text.substr(0, text.find(':')); }
std::string_view withoutLast(std::string_view text) { return text.substr(0, text.size() - !text.empty()); }

template <class Integer>
Integer numberOf(std::string_view text) {
  Integer value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

// All of it is one number: "-5" is, and isn't an expression.
bool isNumber(std::string_view text) {
  if (startsWith(text, "-")) text.remove_prefix(1);
  return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

uint32_t endOf(const ILFunction& function) { return function.codeStart + function.statements.size(); }

}  // namespace

// The first word of a line, and the rest.
struct DebugSectionAssembler::Line {
  std::string_view word, rest;

  explicit Line(std::string_view text) : rest(text) { word = next(); }

  std::string_view next() {
    constexpr const char* blanks = " \t\r\n";
    rest = from(rest, rest.find_first_not_of(blanks));
    const std::string_view result = rest.substr(0, rest.find_first_of(blanks));
    rest.remove_prefix(result.size());
    return result;
  }
  std::string_view operand() const { return Line(rest).word; }

  // What stands between the quotes, as written.
  std::string_view literal() const {
    const size_t open = rest.find('"');
    if (open == rest.npos) return operand();
    size_t close = open + 1;
    while (close < rest.size() && rest[close] != '"') close += rest[close] == '\\' ? 2 : 1;
    return from(rest, open + 1).substr(0, close - open - 1);
  }
};

DebugSectionAssembler::DebugSectionAssembler(const std::vector<DBGBlock*>& blocks,
                                             const std::vector<ILFunction*>& functions)
    : functions(functions) {
  for (size_t i = 0; i < functions.size(); i++) functionIndex.emplace(functions[i]->name, i);
  for (const auto& row : kSections) labels.emplace(row.name, 0);   // a section's name is where it begins
  bool reading = true;
  for (const DBGBlock* block : blocks)
    for (std::string_view statement : block->statements) reading = reading && assemble(Line(statement));
  resolve();
}

bool DebugSectionAssembler::assemble(const Line& line) {
  const std::string_view word = line.word;
  if (startsWith(word, ";.")) return defineLabel(line), true;
  if (startsWith(word, kGlobal)) return defineGlobal(from(word, kGlobal.size() + 1)), true;
  if (startsWith(word, kOffset)) {
    labelReferences[std::string(from(word, kOffset.size()))].push_back({currentSection, position()});
    return appendNumber(0, 4), true;
  }
  Directive directive = Directive::Unknown;
  for (const auto& row : kDirectives)
    if (word == row.word) directive = row.directive;
  switch (directive) {
    case Directive::Ascii:
      appendText(line.literal());
      break;
    case Directive::Asciz:
      appendText(line.literal()), appendNumber(0, 1);
      break;
    case Directive::Section:
      selectSection(line.operand());
      break;
    case Directive::Byte:
      appendNumber(numberOf<int64_t>(line.operand()), 1);
      break;
    case Directive::Short:
      appendNumber(numberOf<int64_t>(line.operand()), 2);
      break;
    case Directive::Long:
      appendValue(line.operand(), 4);
      break;
    case Directive::Quad:
      appendValue(line.operand(), 8);
      break;
    case Directive::Sleb128:
      appendLeb128(numberOf<int64_t>(line.operand()));
      break;
    case Directive::Uleb128:
      appendLeb128(numberOf<uint64_t>(line.operand()));
      break;
    case Directive::Ignored:
      break;
    default:
      if (word.empty())
        std::cerr << "Token:  Value: \n";
      else
        std::cerr << "Unknown Token: " << word << '\n';
      return false;
  }
  return true;
}

// ---- Sections and labels

void DebugSectionAssembler::selectSection(std::string_view operand) {
  if (!startsWith(operand, ".")) return;
  for (unsigned i = 0; i < kSectionCount; i++)
    if (operand.find(kSections[i].name) != operand.npos) {
      currentSection = i;
      return;
    }
}

// Markers of code get line numbers, in the current function's labels too; all others the place in the
// section.
void DebugSectionAssembler::defineLabel(const Line& line) {
  const std::string_view word = line.word, name = beforeColon(word);
  if (startsWith(word, ";.func_begin")) {  // ";.func_begin0: ; @foo"
    Line comment(line.rest);
    const std::string_view at = comment.next();
    if (auto found = functionIndex.find(from(at, at.find('@') + 1)); found != functionIndex.end()) {
      function = functions[found->second];
      const bool isWrapper = kernelNameFromFunctionName(function->name) != function->name;
      const size_t index = found->second + isWrapper;
      body = index < functions.size() ? functions[index] : function;
    }
    if (function) function->labels[std::string(withoutLast(name))] = body->codeStart;
    labels[std::string(name)] = function ? body->codeStart : position();
  } else if (startsWith(word, ";.func_end")) {
    if (function) function->labels[std::string(name)] = endOf(*body);
    labels[std::string(name)] = function ? endOf(*body) : position();
  } else if (startsWith(word, ";.text_begin") || startsWith(word, ";.text_end") ||
             startsWith(word, ";.data_begin") || startsWith(word, ";.data_end")) {
    if (function) function->labels[std::string(name)] = endOf(*body);
  } else if (startsWith(word, kSections[currentSection].beginMarker) ||
             startsWith(word, kSections[currentSection].endMarker)) {
    labels[std::string(name)] = position();
  } else {
    labels[std::string(withoutLast(word))] = position();
  }
}

void DebugSectionAssembler::defineGlobal(std::string_view operand) {
  if (!function) return;
  if (const size_t colon = operand.find(':'); colon != operand.npos)
    function->labels[std::string(operand.substr(0, colon))] = numberOf<uint32_t>(operand.substr(colon + 1));
  else if (auto found = functionIndex.find(kernelNameFromFunctionName(operand)); found != functionIndex.end())
    function->labels[std::string(operand)] = functions[found->second]->codeStart;
}

// ---- Data

void DebugSectionAssembler::appendNumber(uint64_t value, unsigned size) {
  for (; size--; value >>= 8) current() += char(value);
}

// A number, or room for a label's or an expression's value: its low four bytes are filled in at the end.
void DebugSectionAssembler::appendValue(std::string_view operand, unsigned size) {
  if (isNumber(operand)) {
    const bool isNegative = operand[0] == '-';
    return appendNumber(isNegative ? numberOf<int64_t>(operand) : numberOf<uint64_t>(operand), size);
  }
  References& references =
      operand.find_first_of("+-") == operand.npos ? labelReferences : expressionReferences;
  if (!operand.empty()) references[std::string(operand)].push_back({currentSection, position()});
  appendNumber(0, size);
}

void DebugSectionAssembler::appendText(std::string_view text) {
  constexpr std::string_view letters = "bfnrt", values = "\b\f\n\r\t";
  while (!text.empty()) {
    const char c = text[0];
    text.remove_prefix(1);
    if (c != '\\' || text.empty()) {
      current() += c;
      continue;
    }
    const char escaped = text[0];
    text.remove_prefix(1);
    if (const size_t letter = letters.find(escaped); letter != letters.npos) {
      current() += values[letter];
    } else if (escaped == 'x' || escaped == 'X') {
      uint64_t value = 0;
      const char* end = std::from_chars(text.data(), text.data() + text.size(), value, 16).ptr;
      const size_t digits = end - text.data();
      appendNumber(value, digits > 8 ? 8 : 4);
      text.remove_prefix(digits);
    } else if (escaped >= '0' && escaped <= '9') {
      uint32_t value = escaped - '0';
      for (int i = 0; i < 2 && !text.empty() && text[0] >= '0' && text[0] <= '7'; i++) {
        value = value * 8 + (text[0] - '0');
        text.remove_prefix(1);
      }
      appendNumber(value, value < 256 ? 1 : 4);
    } else {
      current() += escaped;
    }
  }
}

void DebugSectionAssembler::appendLeb128(uint64_t value) {
  do {
    const uint8_t byte = value & 0x7f;
    value >>= 7;
    current() += char(byte | (value ? 0x80 : 0));
  } while (value);
}

void DebugSectionAssembler::appendLeb128(int64_t value) {
  for (bool more = true; more;) {
    const uint8_t byte = value & 0x7f;
    value >>= 7;
    more = value != (byte & 0x40 ? -1 : 0);
    current() += char(byte | (more ? 0x80 : 0));
  }
}

// ---- Label values, at the end

const uint32_t* DebugSectionAssembler::findLabel(std::string_view label) const {
  if (auto found = labels.find(std::string(label)); found != labels.end()) return &found->second;
  return nullptr;
}

void DebugSectionAssembler::write(const std::vector<Site>& sites, uint32_t value) {
  for (const Site& site : sites)
    for (unsigned i = 0; i < 4; i++) sections[site.section][site.offset + i] = char(value >> 8 * i);
}

namespace {

// From left to right; parentheses make one number of what is in them. Stored sections may rely on it that a
// value of all ones counts as none: 1-2+5 is 5.
uint32_t evaluate(std::string_view text, unsigned depth = 0) {
  constexpr uint32_t none = ~0u;
  constexpr unsigned maxDepth = 64;
  uint32_t result = none;
  char sign = '+';
  while (!text.empty()) {
    const char c = text[0];
    size_t length = 1;
    if (c == '+' || c == '-') {
      sign = c;
    } else if (c == '(' || (c >= '0' && c <= '9')) {
      uint32_t number = 0;
      if (c == '(') {
        length = std::min(text.find(')'), text.size());
        if (depth < maxDepth) number = evaluate(text.substr(1, length - 1), depth + 1);
      } else {
        length = std::min(text.find_first_not_of("0123456789"), text.size());
        number = numberOf<uint32_t>(text);
      }
      result = result == none ? number : sign == '-' ? result - number : result + number;
    }
    text.remove_prefix(length);
  }
  return result;
}

}  // namespace

std::string DebugSectionAssembler::withValues(std::string_view expression) const {
  std::string result;
  while (!expression.empty()) {
    const size_t length = std::min(expression.find_first_of("+-()", 1), expression.size());
    const std::string_view piece = expression.substr(0, expression[0] == ';' ? length : 1);
    const uint32_t* value = piece[0] == ';' ? findLabel(piece) : nullptr;
    result += value ? std::to_string(*value) : piece[0] == ';' ? "-1" : std::string(piece);
    expression.remove_prefix(piece.size());
  }
  return result;
}

void DebugSectionAssembler::resolve() {
  // Labels of functions count where the sections have none; the first function's first.
  for (const ILFunction* f : functions)
    for (const auto& [label, value] : f->labels)
      if (value != ~0u) labels.emplace(label, value);
  for (const auto& [label, sites] : labelReferences) {
    if (const uint32_t* value = findLabel(label))
      write(sites, *value);
    else
      std::cerr << "Token: " << label << '\n';
  }
  for (const auto& [expression, sites] : expressionReferences) write(sites, evaluate(withValues(expression)));
}

DebugSectionAssembler& ILProgram::getDebugSectionAssembler() {
  if (!debugSections) debugSections = std::make_shared<DebugSectionAssembler>(debugBlocks, functions);
  return *debugSections;
}
