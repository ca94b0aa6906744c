// A parser goes once over the name and makes a tree of nodes, which then prints itself.
//
//     _Z3maxDv4_iS_     Function( Text "max", List( Vector(Text "int", "4"), Substitution -> the same vector ) )
//
// Names come from outside: how deep they nest, how many nodes they need and how long a text they make is limited.
#include "spir/demangler.h"

#include <llvm/ADT/SmallString.h>
#include <llvm/ADT/SmallVector.h>
#include <llvm/ADT/StringExtras.h>
#include <llvm/Support/MathExtras.h>
#include <llvm/Support/SaveAndRestore.h>

#include <cstdio>
#include <cstring>
#include <limits>

using namespace llvm;

namespace {

constexpr unsigned kMaxDepth = 1000;        // of nested types and of the text's parts
constexpr size_t kMaxText = 1 << 20;        // substitutions of substitutions double the text each time
constexpr size_t kMaxSteps = 1 << 21;

enum class Kind : uint8_t {
#define MANGLED_NODE(kind, first, second) kind,
#include "spir/demangler_nodes.def"
#undef MANGLED_NODE
};

// How each kind prints; null: by a function.
constexpr struct {
  const char *first, *second;
} kForms[] = {
#define MANGLED_NODE(kind, first, second) {first, second},
#include "spir/demangler_nodes.def"
#undef MANGLED_NODE
};

struct Node {
  Kind kind;
  uint32_t bits = 0;  // qualifiers, a flag or the number of a template's argument
  StringRef text;
  Node *left = nullptr, *right = nullptr, *third = nullptr;
};

// In the order in which they print. A function's own qualifiers stand 16 bits higher, behind its parameters.
constexpr struct {
  uint32_t bit;
  StringLiteral code, text;
} kQualifiers[] = {
    {1, "K", " const"},
    {2, "V", " volatile"},
    {4, "r", " restrict"},
    {8, "R", " &"},
    {16, "O", " &&"},
    {32, "U1R", " read_only"},
    {64, "U1W", " write_only"},
    {128, "U1B", " read_write"},
    {0x100, "U2A0", " addrspace(0)"},
    {0x200, "U2A1", " addrspace(1)"},
    {0x400, "U2A2", " addrspace(2)"},
    {0x800, "U2A3", " addrspace(3)"},
    {0x1000, "U2A4", " addrspace(4)"},
    {0x2000, "U2A5", " addrspace(5)"},
};
constexpr uint32_t kReferenceQualifiers = 8 | 16;

// ---- Questions about nodes

// The first node on the way down that is no qualifier of it.
const Node* unqualified(const Node* n) {
  for (unsigned i = 0; n && i < kMaxDepth; ++i) {
    if (n->kind != Kind::Qualified && n->kind != Kind::VendorQualified && n->kind != Kind::Substitution) return n;
    n = n->left;
  }
  return n;
}
bool isA(const Node* n, Kind kind) { return (n = unqualified(n)) && n->kind == kind; }

bool isPointerToFunctionOrArray(const Node* n) {
  for (unsigned i = 0; i < kMaxDepth && (n = unqualified(n)); ++i) {
    if (n->kind == Kind::MemberPointer) return isA(n->right, Kind::Function);
    if (n->kind != Kind::Pointer) return false;
    if (isA(n->left, Kind::Function)) return true;
    if (n->text != "*") return false;
    n = n->left;
  }
  return false;
}

// The last component of a name, without template arguments.
Node* lastComponent(Node* n, bool throughArguments) {
  for (unsigned i = 0; n && i < kMaxDepth; ++i) switch (n->kind) {
      case Kind::Nested: n = n->right; break;
      case Kind::Qualified:
      case Kind::VendorQualified:
      case Kind::Substitution: n = n->left; break;
      case Kind::TemplateArgs:
        if (!throughArguments) return n;
        n = n->left;
        break;
      default: return n;
    }
  return n;
}

bool endsWithTemplateArgs(Node* name) { return lastComponent(name, false)->kind == Kind::TemplateArgs; }

bool isConstructorOrConversion(Node* name) {
  const Kind kind = lastComponent(name, true)->kind;
  return kind == Kind::Constructor || kind == Kind::Destructor || kind == Kind::ConversionName;
}

// ---- Printing

constexpr struct {
  char code;
  StringLiteral before, behind;
} kLiterals[] = {
#define MANGLED_LITERAL(code, before, behind) {code, before, behind},
#include "spir/demangler_codes.def"
};
constexpr unsigned kSignedLiterals = 7;  // they stand first

class Printer {
 public:
  explicit Printer(ArrayRef<Node*> templateArguments) : arguments(templateArguments) {}
  void print(Node* n) { printFirst(n), printSecond(n); }

  SmallString<256> text;
  bool failed = false;                      // the text would be too long, or the name makes no sense

 private:
  bool enter(Node* n);
  void printFirst(Node* n);
  void printSecond(Node* n);
  void printForm(const char* form, const Node& n);
  void printList(const Node* list);
  void printPack(Node& expansion);
  void add(StringRef s) {
    if (text.size() + s.size() > kMaxText) failed = true;
    else text += s;
  }
  bool endsIn(char c) const { return !text.empty() && text.back() == c; }

  ArrayRef<Node*> arguments;
  unsigned depth = 0;
  size_t steps = 0;
};

// Counts, and finds the template's argument that a node was too early to know.
bool Printer::enter(Node* n) {
  if (!n || failed) return false;
  if (++steps > kMaxSteps || depth > kMaxDepth) return failed = true, false;
  if (n->kind == Kind::Substitution && !n->left) {
    if (n->bits >= arguments.size()) return failed = true, false;
    n->left = arguments[n->bits];
  }
  return true;
}

void Printer::printForm(const char* form, const Node& n) {
  for (; *form; ++form) {
    if (*form != '%') {
      const char* end = strchr(form, '%');
      const size_t length = end ? end - form : strlen(form);
      add({form, length});
      form += length - 1;
      continue;
    }
    switch (*++form) {
      case 'n': add(n.text); break;
      case 'l': printFirst(n.left); break;
      case 'm': printSecond(n.left); break;
      case 'r': printFirst(n.right); break;
      case 's': printSecond(n.right); break;
      case 'L': print(n.left); break;
      case 'R': print(n.right); break;
      case 'T': print(n.third); break;
    }
  }
}

// What prints nothing gets no comma.
void Printer::printList(const Node* list) {
  bool isFirst = true;
  for (; list && !failed; list = list->right) {
    const size_t before = text.size();
    if (!isFirst) add(", ");
    const size_t start = text.size();
    print(list->left);
    if (text.size() == start) text.resize(before);
    else isFirst = false;
  }
}

// A pattern with a pack in it prints once for each element of the pack.
void Printer::printPack(Node& expansion) {
  Node* holder = expansion.left;
  if (holder->kind == Kind::Substitution) return print(holder);
  while (holder && (!holder->left || holder->left->kind != Kind::Substitution)) holder = holder->left;
  Node* place = holder ? holder->left : nullptr;
  if (place && !enter(place)) return;
  Node* pack = place ? place->left : nullptr;
  if (!pack || pack->kind != Kind::List || !pack->right) return print(expansion.left);
  for (Node* element = pack; element && !failed; element = element->right) {
    if (element != pack) add(", ");
    holder->left = element->left;
    print(expansion.left);
  }
  holder->left = place;
}

void Printer::printFirst(Node* n) {
  if (!enter(n)) return;
  SaveAndRestore<unsigned> level(depth, depth + 1);
  if (const char* form = kForms[unsigned(n->kind)].first) return printForm(form, *n);
  switch (n->kind) {
    case Kind::List: return printList(n);
    case Kind::PackExpansion: return printPack(*n);
    case Kind::Pointer:
      printFirst(n->left);
      if (isA(n->left, Kind::Array)) add(" (");
      return add(n->text);
    case Kind::Qualified:
      printFirst(n->left);
      for (const auto& q : kQualifiers)
        if (n->bits & q.bit) add(q.text);
      return;
    case Kind::VendorQualified:
      printFirst(n->left);
      if (!n->bits) add(" "), print(n->right);
      return;
    case Kind::TemplateArgs:
      print(n->left);
      add("<");
      print(n->right);
      return add(endsIn('>') ? " >" : ">");
    case Kind::Constructor:
    case Kind::Destructor: {  // by the class's own name: "std::string::basic_string()"
      if (n->kind == Kind::Destructor) add("~");
      if (n->left->kind != Kind::Std) return print(n->left);
      StringRef name = n->left->text.split('<').first;
      name.consume_front("std::");
      return add(name);
    }
    case Kind::Literal: {
      StringRef digits = n->text;
      add(kLiterals[n->bits].before);
      if (n->bits < kSignedLiterals && digits.consume_front("n")) add("-");
      add(digits);
      return add(kLiterals[n->bits].behind);
    }
    case Kind::FloatLiteral: {  // the bits of a float or a double
      char digits[40];
      uint64_t bits = 0;
      n->text.getAsInteger(16, bits);
      const bool isFloat = n->text.size() == 8;
      snprintf(digits, sizeof digits, "%a", isFloat ? double(BitsToFloat(uint32_t(bits))) : BitsToDouble(bits));
      add(digits);
      return add(isFloat ? "f" : "");
    }
    case Kind::New:
      if (n->bits & 1) add("::");
      add(n->bits & 2 ? "new[]" : "new");
      if (n->left) add("("), print(n->left), add(")");
      add(" ");
      print(n->right);
      if (n->bits & 4) add("("), print(n->third), add(")");
      return;
    case Kind::Function: {  // left: the name, right: the parameters, third: the type of the result
      if (n->bits) {
        add("auto ");
      } else {
        const size_t start = text.size();
        printFirst(n->third);
        if (text.size() != start && !(n->left && isPointerToFunctionOrArray(n->third))) add(" ");
      }
      return n->left ? printFirst(n->left) : add("(");
    }
    default: return;
  }
}

void Printer::printSecond(Node* n) {
  if (!enter(n)) return;
  SaveAndRestore<unsigned> level(depth, depth + 1);
  if (const char* form = kForms[unsigned(n->kind)].second) return printForm(form, *n);
  switch (n->kind) {
    case Kind::Pointer:
      if (isA(n->left, Kind::Array)) add(")");
      return printSecond(n->left);
    case Kind::Array: {  // "int [2][3]": each further dimension takes the place of the blank
      add(" [");
      print(n->right);
      add("]");
      const size_t start = text.size();
      printSecond(n->left);
      if (text.size() > start && text[start] == ' ') text.erase(text.begin() + start);
      return;
    }
    case Kind::Qualified:
      printSecond(n->left);
      for (const auto& q : kQualifiers)
        if (n->bits >> 16 & q.bit) add(q.text);
      return;
    case Kind::VendorQualified:
      printSecond(n->left);
      if (n->bits) add(" "), print(n->right);
      return;
    case Kind::Function:
      if (n->left) printSecond(n->left);
      else add(")");
      add("(");
      print(n->right);
      add(")");
      if (n->bits) add("->"), print(n->third);
      else printSecond(n->third);
      return;
    default: return;
  }
}

// ---- Parsing

// Functions that find nothing, or nothing right, return null. Then the whole name is wrong, for its first characters
// always tell which construct is meant.
class Parser {
 public:
  explicit Parser(StringRef name) : rest(name), capacity(2 * name.size()) { nodes.reserve(capacity); }
  Node* parseName();

  SmallVector<Node*, 8> arguments;  // of the outermost template

 private:
  // Where a call nests too deep, it finds nothing.
  struct Level {
    explicit Level(Parser& parser) : parser(parser) { ++parser.depth; }
    ~Level() { --parser.depth; }
    explicit operator bool() const { return parser.depth < kMaxDepth; }
    Parser& parser;
  };

  Node* make(Kind kind, StringRef text = {}, Node* left = nullptr, Node* right = nullptr, Node* third = nullptr) {
    if (nodes.size() == capacity) return nullptr;
    nodes.push_back({kind, 0, text, left, right, third});
    return &nodes.back();
  }
  Node* withBits(Node* n, uint32_t bits) {
    if (n) n->bits = bits;
    return n;
  }
  Node* remember(Node* n) {
    if (n) known.push_back(n);
    return n;
  }
  bool next(char c) const { return !rest.empty() && rest[0] == c; }
  bool take(StringRef code) { return rest.consume_front(code); }
  StringRef takeDigits() {
    const StringRef digits = rest.take_while(isDigit);
    rest = rest.drop_front(digits.size());
    return digits;
  }

  Node* encoding();
  Node* specialName();
  Node* name();
  Node* nestedName();
  Node* localName();
  Node* unqualifiedName();
  Node* sourceName();
  Node* operatorName();
  Node* substitution();
  Node* templateParameter();
  Node* withTemplateArgs(Node* templateName);
  Node* templateArgument();
  Node* unresolvedName();

  Node* type(bool readsReferenceQualifiers = false);
  Node* vendorType();
  Node* vectorType();
  Node* arrayType();
  Node* functionType();
  Node* decltypeNode();
  uint32_t qualifiers(bool ofName, bool& any);
  Node* qualified(Node* type, uint32_t bits);

  Node* expression();
  Node* newExpression(bool isGlobal);
  Node* literal();
  template <class Parse>
  bool list(Parse parse, function_ref<bool()> atEnd, Node*& first);

  StringRef rest;
  SmallVector<Node, 64> nodes;
  const size_t capacity;
  SmallVector<Node*, 16> known;  // what "S_" and its kin stand for
  unsigned depth = 0;
  bool recordsArguments = true;
  bool ownsArguments = true;  // what follows a template's parameter; after "operator T" it is the operator's
};

// Elements up to the end, which stays. False: one of them is wrong.
template <class Parse>
bool Parser::list(Parse parse, function_ref<bool()> atEnd, Node*& first) {
  first = nullptr;
  for (Node* last = nullptr; !atEnd();) {
    Node* element = parse();
    Node* link = element ? make(Kind::List, {}, element) : nullptr;
    if (!link) return false;
    (last ? last->right : first) = link;
    last = link;
  }
  return true;
}

Node* Parser::parseName() {
  const bool isFunction = take("_Z");
  Node* root = isFunction ? encoding() : type();
  if (root && isFunction && next('.')) root = make(Kind::DotSuffix, std::exchange(rest, {}), root);
  return rest.empty() ? root : nullptr;
}

// --- Names

Node* Parser::encoding() {
  const Level level(*this);
  if (!level) return nullptr;
  if (next('T') || rest.startswith("GV") || rest.startswith("GR")) return specialName();
  Node* function = name();
  const auto atEnd = [&] { return rest.empty() || next('E') || next('.'); };
  if (!function || atEnd()) return function;

  uint32_t ownQualifiers = 0;
  if (function->kind == Kind::Qualified) {  // of a member function: they stand behind its parameters
    ownQualifiers = function->bits;
    function = function->left;
  }
  SaveAndRestore<bool> recorded(recordsArguments, false);
  Node *result = nullptr, *parameters = nullptr;
  bool isLate = false;
  if (endsWithTemplateArgs(function) && !isConstructorOrConversion(function)) {
    isLate = rest.startswith("DT") || rest.startswith("Dt");
    if (!(result = type())) return nullptr;
  }
  if (!list([&] { return type(); }, atEnd, parameters)) return nullptr;
  if (parameters && !parameters->right && parameters->left->text == "void") parameters = nullptr;
  Node* node = withBits(make(Kind::Function, {}, function, parameters, result), isLate);
  return ownQualifiers && node ? qualified(node, ownQualifiers) : node;
}

Node* Parser::specialName() {
  static constexpr struct {
    StringLiteral code, text;
  } kTables[] = {{"TV", "vtable for "},
                 {"TT", "VTT for "},
                 {"TI", "typeinfo for "},
                 {"TS", "typeinfo name for "}};
  for (const auto& row : kTables)
    if (take(row.code)) {
      Node* of = type();
      return of ? make(Kind::SpecialName, row.text, of) : nullptr;
    }
  const auto number = [&] { return take("n"), !takeDigits().empty(); };
  const auto offset = [&] {
    if (take("h")) return number() && take("_");
    return take("v") && number() && take("_") && number() && take("_");
  };
  StringRef text;
  if (take("TC")) {
    Node* derived = type();
    if (!derived || !number() || !take("_")) return nullptr;
    Node* base = type();
    return base ? make(Kind::ConstructionTable, "construction vtable for ", base, derived) : nullptr;
  }
  if (take("GV") || take("GR")) {
    const bool isGuard = rest.data()[-1] == 'V';
    Node* of = name();
    return of ? make(Kind::SpecialName, isGuard ? "guard variable for " : "reference temporary for ", of) : nullptr;
  }
  if (take("Tc")) {
    if (!offset() || !offset()) return nullptr;
    text = "covariant return thunk to ";
  } else if (take("T")) {
    text = next('v') ? "virtual thunk to " : "non-virtual thunk to ";
    if (!offset()) return nullptr;
  }
  Node* of = encoding();
  return of ? make(Kind::SpecialName, text, of) : nullptr;
}

Node* Parser::name() {
  const Level level(*this);
  if (!level) return nullptr;
  if (next('N')) return nestedName();
  if (next('Z')) return localName();
  Node* n;
  if (next('S') && !rest.startswith("St")) {
    n = substitution();
    return n && next('I') ? withTemplateArgs(n) : nullptr;
  }
  const bool isStd = take("St");
  n = unqualifiedName();
  if (n && isStd) {
    Node* scope = make(Kind::Text, "std");
    n = scope ? make(Kind::Nested, {}, scope, n) : nullptr;
  }
  return n && next('I') ? withTemplateArgs(remember(n)) : n;
}

Node* Parser::nestedName() {
  take("N");
  bool any = false;
  const uint32_t bits = qualifiers(true, any);
  Node* n = nullptr;
  bool isRemembered = false;
  while (!take("E")) {
    Node* member = nullptr;
    isRemembered = true;
    if (next('S') && !rest.startswith("St")) {
      if (n) return nullptr;
      member = substitution();
      isRemembered = false;
    } else if (take("St")) {
      if (n) return nullptr;
      member = make(Kind::Text, "std");
      isRemembered = false;
    } else if (next('T')) {
      if (n) return nullptr;
      member = templateParameter();
    } else if (rest.startswith("DT") || rest.startswith("Dt")) {
      if (n) return nullptr;
      member = decltypeNode();
    } else if (next('I')) {
      if (!n || !(n = withTemplateArgs(n))) return nullptr;
      remember(n);
      continue;
    } else if (next('C') || next('D')) {
      static constexpr StringLiteral kCodes[] = {"C1", "C2", "C3", "D0", "D1", "D2"};
      const bool isDestructor = next('D');
      Node* owner = n ? lastComponent(n, true) : nullptr;
      if (!owner || !any_of(kCodes, [&](StringRef code) { return take(code); })) return nullptr;
      member = make(isDestructor ? Kind::Destructor : Kind::Constructor, {}, owner);
    } else {
      member = unqualifiedName();
    }
    if (!member || (n && !(member = make(Kind::Nested, {}, n, member)))) return nullptr;
    n = member;
    if (isRemembered) remember(n);
  }
  if (!n) return nullptr;
  if (isRemembered) known.pop_back();  // the whole isn't a part of itself
  return any ? qualified(n, bits) : n;
}

// A name in a function: Z function E name.
Node* Parser::localName() {
  take("Z");
  Node* function = encoding();
  if (!function || !take("E")) return nullptr;
  Node* entity;
  if (take("s")) {
    entity = make(Kind::Text, "string literal");
  } else if (next('d')) {
    return nullptr;
  } else {
    entity = name();
  }
  if (take("__")) {
    if (takeDigits().empty() || !take("_")) return nullptr;
  } else if (take("_") && takeDigits().empty()) {
    return nullptr;
  }
  if (!entity) return nullptr;
  if (entity->kind != Kind::Qualified) return make(Kind::Nested, {}, function, entity);
  Node* inner = make(Kind::Nested, {}, function, entity->left);  // the qualifiers belong to the function as a whole
  return inner ? (entity->left = inner, entity) : nullptr;
}

Node* Parser::unqualifiedName() {
  if (next('U')) {
    const bool isLambda = rest.startswith("Ul");
    if (!isLambda && !rest.startswith("Ut")) return nullptr;
    rest = rest.drop_front(2);
    Node* parameters = nullptr;
    if (isLambda) {
      if (!list([&] { return type(); }, [&] { return rest.empty() || next('E'); }, parameters) || !take("E"))
        return nullptr;
      if (parameters && parameters->left->text == "void") parameters = nullptr;
    }
    const StringRef number = takeDigits();
    return take("_") ? make(isLambda ? Kind::Lambda : Kind::Unnamed, number, nullptr, parameters) : nullptr;
  }
  return !rest.empty() && isDigit(rest[0]) ? sourceName() : operatorName();
}

Node* Parser::sourceName() {
  unsigned length = 0;
  if (rest.empty() || !isDigit(rest[0]) || rest.consumeInteger(10, length) || !length || length > rest.size())
    return nullptr;
  const StringRef identifier = rest.take_front(length);
  rest = rest.drop_front(length);
  return make(Kind::Text, identifier.startswith("_GLOBAL__N") ? "(anonymous namespace)" : identifier);
}

enum class Form {
  Binary, Greater, Unary, Step, Conditional, Name, Arrow, OfType, NamedCast, Member, Throw, Rethrow,
};
constexpr struct {
  StringLiteral code;
  Form form;
  StringLiteral text;
} kOperators[] = {
#define MANGLED_OPERATOR(code, form, text) {code, Form::form, text},
#include "spir/demangler_codes.def"
};

Node* Parser::operatorName() {
  if (take("cv")) {
    SaveAndRestore<bool> recorded(recordsArguments, false), own(ownsArguments, false);
    Node* to = type(true);
    return to ? make(Kind::ConversionName, {}, to) : nullptr;
  }
  for (const auto& row : kOperators)
    if (row.form < Form::NamedCast && take(row.code)) {
      return make(isAlpha(row.text[0]) ? Kind::OperatorWord : Kind::OperatorName, row.text.rtrim());
    }
  return nullptr;
}

Node* Parser::substitution() {
  static constexpr struct {
    char code;
    StringLiteral text;
  } kStandard[] = {{'a', "std::allocator"},
                   {'b', "std::basic_string"},
                   {'s', "std::string"},
                   {'i', "std::istream"},
                   {'o', "std::ostream"},
                   {'d', "std::iostream"}};
  if (!take("S") || rest.empty()) return nullptr;
  for (const auto& row : kStandard)
    if (rest[0] == row.code) {
      rest = rest.drop_front();
      const bool hasMember = row.code == 's' && (next('C') || next('D'));  // then the class needs its full name
      return make(Kind::Std,
                  hasMember ? "std::basic_string<char, std::char_traits<char>, std::allocator<char> >" : row.text);
    }
  size_t index = 0;
  if (!next('_')) {
    for (; !rest.empty() && (isDigit(rest[0]) || (rest[0] >= 'A' && rest[0] <= 'Z')); rest = rest.drop_front()) {
      index = index * 36 + (isDigit(rest[0]) ? rest[0] - '0' : rest[0] - 'A' + 10);
      if (index > known.size()) return nullptr;
    }
    ++index;
  }
  if (!take("_") || index >= known.size()) return nullptr;
  return make(Kind::Substitution, {}, known[index]);
}

Node* Parser::templateParameter() {
  if (!take("T")) return nullptr;
  unsigned index = 0;
  if (!next('_')) {
    if (rest.empty() || !isDigit(rest[0]) || rest.consumeInteger(10, index) ||
        index == std::numeric_limits<unsigned>::max())
      return nullptr;
    ++index;
  }
  if (!take("_")) return nullptr;
  return withBits(make(Kind::Substitution, {}, index < arguments.size() ? arguments[index] : nullptr), index);
}

Node* Parser::withTemplateArgs(Node* templateName) {
  const Level level(*this);
  if (!level || !templateName || !take("I")) return nullptr;
  const bool records = recordsArguments;
  if (records) arguments.clear();
  Node* first = nullptr;
  const auto argument = [&] {
    SmallVector<Node*, 8> saved(arguments);
    Node* n = templateArgument();
    if (records) {
      arguments = std::move(saved);
      if (n) arguments.push_back(n);
    }
    return n;
  };
  if (!list(argument, [&] { return rest.empty() || next('E'); }, first) || !take("E")) return nullptr;
  return make(Kind::TemplateArgs, {}, templateName, first);
}

Node* Parser::templateArgument() {
  const Level level(*this);
  if (!level) return nullptr;
  if (next('L')) return literal();
  if (take("X")) {
    Node* n = expression();
    return n && take("E") ? n : nullptr;
  }
  if (take("J")) {
    Node* pack = nullptr;
    if (!list([&] { return templateArgument(); }, [&] { return rest.empty() || next('E'); }, pack) || !take("E"))
      return nullptr;
    return pack ? pack : make(Kind::List);
  }
  return type();
}

// --- Types

// The bits of the qualifiers that stand here. A "U" that begins none of ours counts alone: what follows is then read as
// a type of that name, as in PU3AS1f.
uint32_t Parser::qualifiers(bool ofName, bool& any) {
  uint32_t bits = 0;
  for (bool found = true; found;) {
    found = false;
    for (const auto& q : kQualifiers)
      if (((q.bit & kReferenceQualifiers) ? ofName : !ofName || q.bit < 8) && take(q.code)) {
        bits |= q.bit;
        found = any = true;
        break;
      }
    if (!found && !ofName && take("U")) found = any = true;
  }
  return bits;
}

Node* Parser::qualified(Node* type, uint32_t bits) {
  const bool isFunction = isA(type, Kind::Function);
  return withBits(make(Kind::Qualified, {}, type), isFunction ? bits << 16 : bits);
}

constexpr struct {
  StringLiteral code, text;
} kTypes[] = {
#define MANGLED_TYPE(code, text) {code, text},
#include "spir/demangler_codes.def"
};

Node* Parser::type(bool readsReferenceQualifiers) {
  const Level level(*this);
  if (!level || rest.empty()) return nullptr;
  bool any = false;
  if (const uint32_t bits = qualifiers(readsReferenceQualifiers, any); any) {
    Node* n = type(readsReferenceQualifiers);
    return n ? remember(qualified(n, bits)) : nullptr;
  }
  for (const auto& row : kTypes)
    if (take(row.code)) return make(Kind::Text, row.text);

  const auto around = [&](Kind kind, StringRef text) {
    rest = rest.drop_front();
    Node* inner = type();
    return inner ? remember(make(kind, text, inner)) : nullptr;
  };
  switch (rest[0]) {
    case 'P': return around(Kind::Pointer, "*");
    case 'R': return around(Kind::Pointer, "&");
    case 'O': return around(Kind::Pointer, "&&");
    case 'C': return around(Kind::Complex, " complex");
    case 'G': return around(Kind::Complex, " imaginary");
    case 'A': return remember(arrayType());
    case 'F': return remember(functionType());
    case 'u': return vendorType();
    case 'M': {
      take("M");
      Node* owner = type();
      Node* member = owner ? type(true) : nullptr;
      return member ? remember(make(Kind::MemberPointer, {}, owner, member)) : nullptr;
    }
    case 'U': {
      take("U");
      Node* qualifier = sourceName();
      Node* inner = qualifier ? type() : nullptr;
      return inner ? remember(withBits(make(Kind::VendorQualified, {}, inner, qualifier), isA(inner, Kind::Function)))
                   : nullptr;
    }
    case 'T': {
      Node* n = remember(templateParameter());
      return n && next('I') && ownsArguments ? remember(withTemplateArgs(n)) : n;
    }
    case 'D':
      if (rest.startswith("Dv")) return remember(vectorType());
      if (rest.startswith("DT") || rest.startswith("Dt")) return remember(decltypeNode());
      if (take("Dp")) {
        Node* pattern = type();
        return pattern ? remember(make(Kind::PackExpansion, {}, pattern)) : nullptr;
      }
      return nullptr;
    case 'S':
      if (!rest.startswith("St")) {
        Node* n = substitution();
        return n && next('I') ? remember(withTemplateArgs(n)) : n;
      }
      [[fallthrough]];
    default: return next('N') || next('Z') || next('S') || isDigit(rest[0]) ? remember(name()) : nullptr;
  }
}

// Our own front end's vectors, u2v4f and u3v16h, or another system's type by its name.
Node* Parser::vendorType() {
  // Their texts live as long as the process.
  static constexpr struct {
    StringLiteral code;
    StringLiteral texts[5];
  } kVectors[] = {
#define VECTORS(code, name) {code, {name "2", name "3", name "4", name "8", name "16"}}
      VECTORS("b", "bool"), VECTORS("c", "char"), VECTORS("a", "char"),   VECTORS("h", "uchar"), VECTORS("s", "short"),
      VECTORS("t", "ushort"), VECTORS("i", "int"), VECTORS("j", "uint"),  VECTORS("l", "long"),  VECTORS("m", "ulong"),
      VECTORS("f", "float"), VECTORS("d", "double"), VECTORS("Dh", "half"),
#undef VECTORS
  };
  take("u");
  if (!rest.startswith("2v") && !rest.startswith("3v")) return sourceName();
  const size_t digits = rest[0] - '1';
  const StringRef count = rest.drop_front(2).take_front(digits);
  rest = rest.drop_front(std::min(rest.size(), 2 + digits));
  const StringRef counts[] = {"2", "3", "4", "8", "16"};
  const auto* width = find(counts, count);
  if (width == std::end(counts)) return nullptr;
  for (const auto& row : kVectors)
    if (take(row.code)) return make(Kind::Text, row.texts[width - counts]);
  return nullptr;
}

// Dv4_f, or Dv_ with an expression for the number.
Node* Parser::vectorType() {
  take("Dv");
  const StringRef digits = takeDigits();
  Node* count = digits.empty() ? take("_") ? expression() : nullptr : make(Kind::Text, digits);
  if (!count || !take("_")) return nullptr;
  Node* element = !digits.empty() && take("p") ? make(Kind::Text, "pixel") : type();
  return element ? make(Kind::Vector, {}, element, count) : nullptr;
}

Node* Parser::arrayType() {
  take("A");
  StringRef digits = takeDigits();
  Node* count = nullptr;
  if (!digits.empty()) {
    digits = digits.ltrim('0');
    if (!digits.empty() && !(count = make(Kind::Text, digits))) return nullptr;
  } else if (!next('_') && !(count = expression())) {
    return nullptr;
  }
  if (!take("_")) return nullptr;
  Node* element = type();
  return element ? make(Kind::Array, {}, element, count) : nullptr;
}

Node* Parser::functionType() {
  take("F");
  take("Y");  // extern "C"
  Node* result = type();
  Node* parameters = nullptr;
  const auto atEnd = [&] { return rest.empty() || next('E') || rest.startswith("RE") || rest.startswith("OE"); };
  if (!result || !list([&] { return type(); }, atEnd, parameters)) return nullptr;
  const uint32_t reference = take("R") ? 8 : take("O") ? 16 : 0;
  if (!take("E")) return nullptr;
  if (parameters && !parameters->right && parameters->left->text == "void") parameters = nullptr;
  Node* function = make(Kind::Function, {}, nullptr, parameters, result);
  return function && reference ? qualified(function, reference) : function;
}

Node* Parser::decltypeNode() {
  rest = rest.drop_front(2);
  Node* of = expression();
  return of && take("E") ? make(Kind::Unary, "decltype", of) : nullptr;
}

// --- Expressions

Node* Parser::newExpression(bool isGlobal) {
  const bool isArray = rest[1] == 'a';
  rest = rest.drop_front(2);
  Node *placement = nullptr, *initializer = nullptr;
  if (!list([&] { return expression(); }, [&] { return rest.empty() || next('_'); }, placement) || !take("_"))
    return nullptr;
  Node* of = type();
  if (!of) return nullptr;
  const bool initializes = take("pi");
  if (initializes && !list([&] { return expression(); }, [&] { return rest.empty() || next('E'); }, initializer))
    return nullptr;
  return take("E") ? withBits(make(Kind::New, {}, placement, of, initializer),
                              isGlobal | isArray << 1 | initializes << 2)
                   : nullptr;
}

Node* Parser::unresolvedName() {
  const auto simple = [&]() -> Node* {
    Node* n;
    if (take("dn")) {
      Node* of = !rest.empty() && isDigit(rest[0]) ? sourceName() : type();
      n = of ? make(Kind::Prefixed, "~", of) : nullptr;
    } else {
      n = take("on") ? operatorName() : sourceName();
    }
    return n && next('I') ? withTemplateArgs(n) : n;
  };
  Node* scope = nullptr;
  if (take("sr")) {
    const bool hasLevels = take("N");
    if (!(scope = type())) return nullptr;
    while (hasLevels && !take("E")) {
      Node* level = simple();
      if (!level || !(scope = make(Kind::Nested, {}, scope, level))) return nullptr;
    }
  }
  Node* n = simple();
  return n && scope ? make(Kind::Nested, {}, scope, n) : n;
}

Node* Parser::expression() {
  const Level level(*this);
  if (!level || rest.empty()) return nullptr;
  if (next('L')) return literal();
  if (next('T')) return templateParameter();
  if (rest.startswith("fp") || rest.startswith("fL")) return nullptr;
  if (next('s') && rest.startswith("sr")) return unresolvedName();
  if (isDigit(rest[0]) || rest.startswith("on") || rest.startswith("dn")) return unresolvedName();

  const auto atEnd = [&] { return rest.empty() || next('E'); };
  const bool isGlobal = take("gs");
  if (rest.startswith("nw") || rest.startswith("na")) return newExpression(isGlobal);
  if (rest.startswith("dl") || rest.startswith("da")) {
    const bool isArray = rest[1] == 'a';
    rest = rest.drop_front(2);
    Node* of = expression();
    const StringRef words = isArray ? "::delete[] " : "::delete ";
    return of ? make(Kind::Prefixed, isGlobal ? words : words.drop_front(2), of) : nullptr;
  }
  if (isGlobal) {
    Node* n = unresolvedName();
    return n ? make(Kind::Prefixed, "::", n) : nullptr;
  }
  if (take("sZ")) {
    if (!next('T')) return nullptr;
    Node* pack = templateParameter();
    return pack ? make(Kind::Unary, "sizeof...", pack) : nullptr;
  }
  if (take("cl")) {
    Node* callee = expression();
    Node* passed = nullptr;
    if (!callee || !list([&] { return expression(); }, atEnd, passed) || !take("E")) return nullptr;
    return make(Kind::Call, {}, callee, passed);
  }
  if (take("cv")) {
    Node* to = type();
    Node* value = nullptr;
    if (!to) return nullptr;
    if (!take("_")) value = expression();
    else if (!list([&] { return expression(); }, atEnd, value) || !take("E")) return nullptr;
    else return make(Kind::Cast, {}, to, value);
    return value ? make(Kind::Cast, {}, to, value) : nullptr;
  }
  for (const auto& row : kOperators) {
    if (!take(row.code)) continue;
    if (row.form == Form::Rethrow) return make(Kind::Text, row.text);
    if (row.form == Form::Name && row.code != "ix") return nullptr;
    const bool isPrefix = row.form == Form::Step && take("_");
    const bool hasType = row.form == Form::OfType || row.form == Form::NamedCast;
    Node* a = hasType ? type() : expression();
    if (!a) return nullptr;
    switch (row.form) {
      case Form::OfType:
      case Form::Unary: return make(Kind::Unary, row.text, a);
      case Form::Step: return make(isPrefix ? Kind::Unary : Kind::Postfix, row.text, a);
      case Form::Throw: return make(Kind::Prefixed, row.text, a);
      default: break;
    }
    Node* b = expression();
    if (!b) return nullptr;
    switch (row.form) {
      case Form::Arrow:
      case Form::Member: return make(Kind::Member, row.text, a, b);
      case Form::NamedCast: return make(Kind::NamedCast, row.text, a, b);
      case Form::Greater: return make(Kind::Greater, {}, a, b);
      case Form::Conditional: {
        Node* c = expression();
        return c ? make(Kind::Conditional, {}, a, b, c) : nullptr;
      }
      default: return make(Kind::Binary, row.text, a, b);
    }
  }
  return nullptr;
}

Node* Parser::literal() {
  take("L");
  const auto ended = [&](Node* n) { return n && take("E") ? n : nullptr; };
  if (take("_Z")) return ended(encoding());
  if (take("b1E")) return make(Kind::Text, "true");
  if (take("b0E")) return make(Kind::Text, "false");
  if (next('f') || next('d')) {
    const size_t size = next('f') ? 8 : 16;
    const StringRef digits = rest.substr(1, size);
    if (digits.size() != size || !all_of(digits, isHexDigit)) return nullptr;
    rest = rest.drop_front(1 + size);
    return ended(make(Kind::FloatLiteral, digits));
  }
  if (next('b') || next('e')) return nullptr;
  const auto number = [&] {
    const char* start = rest.data();
    take("n");
    return takeDigits().empty() ? StringRef() : StringRef(start, rest.data() - start);
  };
  for (const auto& row : kLiterals)
    if (next(row.code)) {
      rest = rest.drop_front();
      const StringRef digits = number();
      if (digits.empty()) return nullptr;
      return ended(withBits(make(Kind::Literal, digits), &row - kLiterals));
    }
  Node* of = type();
  const StringRef digits = of ? number() : StringRef();
  return digits.empty() ? nullptr : ended(make(Kind::CastLiteral, digits, of));
}

}  // namespace

std::string spirDemangle(StringRef name) {
  Parser parser(name);
  Node* root = name.empty() ? nullptr : parser.parseName();
  if (!root) return {};
  Printer printer(parser.arguments);
  printer.print(root);
  return printer.failed ? std::string() : printer.text.str().str();
}
