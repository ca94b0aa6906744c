// Reads the IL text of a program into its blocks.
//
// What a character means depends on where it stands: inside a function "r0.x, r1" is one item, on the
// opening line "1024" and "foo" are words, in a metadata line ":" separates fields. So the scanner keeps a
// stack of modes, and the text itself switches them:
//
//     func 1024 ;foo        "func" enters Body, then Head for the rest of the line
//     mov r0, r1 ;note      Body: an item for the code, one for the comment
//     endfunc ;foo          leaves Body; Head for the rest of the line
//
// The parser is recursive descent over at most one token ahead. It asks for a token only when it needs one,
// because what it has read decides the mode.
#include <algorithm>
#include <charconv>
#include <cstring>
#include <iostream>

#include "gpu_backend/il_program.h"

namespace {

// ---- Characters

enum CharClass : uint8_t {
  // Each class is one bit, so a table byte holds all seven and a test can ask for several at once,
  // as in Blank | LineBreak.
  Blank = 1,
  LineBreak = 2,
  Word = 4,
  Statement = 8,
  LineText = 16,
  Digit = 32,
  Alnum = 64
};

// Filled at compile time, so a run of characters costs one lookup for each. A character without
// bits, such as any above 127, belongs to no class and ends every run.
struct CharTable {
  uint8_t classes[256] = {};
  constexpr CharTable() {
    for (int c = 0; c < 256; c++) {
      const bool digit = c >= '0' && c <= '9';
      const bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
      uint8_t bits = 0;
      if (c == ' ' || c == '\t') bits |= Blank;
      if (c == '\r' || c == '\n') bits |= LineBreak;
      // ":" and ";" are left out because they part the words of a line; scanWords hands them out
      // as punctuation.
      if (c >= '!' && c <= 'z' && !contains("':;<=>?^", c)) bits |= Word;
      // Without ";" in this class, "mov r0, r1 ;note" breaks in front of the comment. Blanks do
      // belong to it, so the first item is "mov r0, r1 " with its trailing blank.
      if (digit || letter || (c && contains("\t \"`#$()+,-./:@[\\]_~", c))) bits |= Statement;
      if (c == '\t' || c == '\f' || (c >= ' ' && c <= '~')) bits |= LineText;
      if (digit) bits |= Digit;
      if (digit || letter) bits |= Alnum;
      classes[c] = bits;
    }
  }
  static constexpr bool contains(const char* set, int c) {
    for (; *set; set++)
      if (*set == c) return true;
    return false;
  }
};
constexpr CharTable kChars;

// A char may be signed, and without the cast a byte above 127 would become a negative index.
bool is(char c, int classes) { return kChars.classes[uint8_t(c)] & classes; }

// The leading decimal digits, after blanks and a sign; saturated.
int32_t numberOf(std::string_view text) {
  while (!text.empty() && is(text[0], Blank | LineBreak)) text.remove_prefix(1);
  // std::from_chars accepts a minus, but neither a plus nor leading blanks.
  if (startsWith(text, "+")) text.remove_prefix(1);
  // Stays 0 when no digit follows, as std::from_chars leaves the value alone on failure.
  int32_t value = 0;
  // "4294967295" doesn't fit and yields 2147483647, also where the caller stores the result
  // unsigned.
  if (std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc::result_out_of_range)
    return text[0] == '-' ? INT32_MIN : INT32_MAX;
  return value;
}

// ---- Metadata lines: a row makes a keyword known.

template <class Entry>
std::unique_ptr<MDEntry> make(std::string_view keyword) {
  return std::make_unique<Entry>(keyword);
}

struct Keyword {
  std::string_view text;
  std::unique_ptr<MDEntry> (*make)(std::string_view keyword);  // null: the line is skipped
};

// The first match wins in findKeyword, so a new text that begins another one, or is begun by one,
// would make the order of rows matter.
constexpr Keyword kKeywords[] = {
    {";WavesPerSimdHint", make<MDInteger>},
    {";cbid", make<MDInteger>},
    {";constarg", make<MDConstArg>},
    {";counter", make<MDCounter>},
    {";crs", nullptr},  // a required region size; nothing reads it
    {";cws", make<MDIntegerList>},
    {";device", make<MDString>},
    {";enqueue_kernel", make<MDInteger>},
    {";error", make<MDString>},
    {";function", make<MDIntegerList>},
    {";image", make<MDImage>},
    {";intrinsic", make<MDIntegerList>},
    {";kernel_index", make<MDInteger>},
    {";limitgroupsize", make<MDFlag>},
    {";lws", make<MDInteger>},
    {";membound", make<MDInteger>},
    {";memory", make<MDMemory>},  // or a flag
    {";pointer", make<MDPointer>},
    {";printf_fmt", make<MDPrintf>},
    {";printfid", make<MDInteger>},
    {";privateid", make<MDInteger>},
    {";queue", make<MDQueue>},
    {";reflection", make<MDReflection>},
    {";sampler", make<MDSampler>},
    {";sema", make<MDSemaphore>},
    {";uavid", make<MDInteger>},
    {";uniqueid", make<MDInteger>},
    {";value", make<MDValue>},
    {";version", make<MDIntegerList>},
    {";vth", make<MDString>},
    {";warning", make<MDString>},
    {";wsh", make<MDIntegerList>},
};

const Keyword* findKeyword(std::string_view text) {  // no keyword begins another
  for (const Keyword& keyword : kKeywords)
    if (startsWith(text, keyword.text)) return &keyword;
  return nullptr;
}

// ---- Scanner

enum class Token : uint8_t {
  // From `next` this is the end of the text; from a scan function it only says that there is no
  // token to hand out yet.
  End,
  Word,
  Number,
  Colon,
  Semicolon,
  Hash,
  Main,
  Func,
  Macro,
  Debug,
  ArgStart,
  Data,  // what opens a block
  EndMain,
  EndFunc,
  EndMacro,
  EndDebug,
  ArgEnd,
  EndData,
  Keyword,
};

// Top, Body, DebugLines, Metadata and Data last for many lines. The others last until the end of
// one line and then uncover what lies beneath.
enum class Mode : uint8_t {
  Top,
  Body,
  DebugLines,
  Metadata,
  Head,
  HeadName,
  ArgLine,
  Fields,
  DebugHead,
  Data,
  DataEnd
};

// Modes in which a line is words and punctuation.
struct WordMode {
  uint8_t word;  // characters of a word
  uint8_t skipped;
  const char* punctuation;
  // With 0 a line break ends nothing and is skipped like a blank.
  uint8_t popsAtLineEnd;
};

constexpr WordMode wordMode(Mode mode) {
  switch (mode) {
    case Mode::Head:
      return {Word, Blank, ";", 1};
    case Mode::HeadName:
      // HeadName lies on top of Head, so the line end removes both: after "func 1024 ;foo" the
      // stack shrinks from Top, Body, Head, HeadName to Top, Body.
      return {Word, Blank, ";", 2};
    case Mode::ArgLine:
      return {Word, Blank, ":", 1};
    case Mode::Fields:
      return {Word, Blank, ":", 1};
    case Mode::DebugHead:
      return {LineText, 0, "", 1};
    case Mode::Data:
      return {Alnum, Blank | LineBreak, ";:#", 0};
    default:
      return {Digit, 0, ":", 1};  // DataEnd
  }
}

// Leaves the recursion from any depth and is caught in parseZorilProgram. Only the address of the
// message travels, so the message has to be a literal or another string that outlives the throw.
struct ParseError {
  const char* message;
};
constexpr uint64_t kMostData = 256 << 20;             // bytes that a program may announce
constexpr const char* kJammed = "flex scanner jammed";  // a character that has no meaning where it stands

class ILLexer {
 public:
  explicit ILLexer(std::string_view text) : rest(text) {}

  // The text of the token that `next` returned.
  std::string_view text;
  // Set by scanMetadata and meant to be read right after a Keyword token. The row it points to is
  // static and stays valid when the pointer moves on.
  const Keyword* keyword = nullptr;

  // Each round looks at the top mode afresh, because a skipped line break may have changed it.
  // Once the text is used up, every further call returns End.
  Token next() {
    while (!rest.empty()) {
      Token token;
      switch (modes.back()) {
        case Mode::Top:
          token = scanTop();
          break;
        case Mode::Body:
          token = scanBody();
          break;
        case Mode::DebugLines:
          token = scanDebugLine();
          break;
        case Mode::Metadata:
          token = scanMetadata();
          break;
        default:
          token = scanWords();
          break;
      }
      if (token != Token::End) return token;  // End: something was skipped
    }
    return Token::End;
  }

  // What stands between the last token and the end of its line.
  std::string_view takeLine() { return take(std::min(rest.find_first_of("\r\n"), rest.size())); }

  // "1:0:7:" of "1:0:7:3", so that long tables aren't read token by token.
  std::string_view takeNumbers() {
    // The end of the last complete "number:" so far. For "1:0:7:3" it grows 2, 4, 6, and the "3"
    // stays behind to be read as a normal token.
    size_t size = 0;
    for (size_t i = 0; i < rest.size() && (rest[i] == ':' || is(rest[i], Digit)); ++i)
      if (rest[i] == ':') {
        // A colon right behind another one, or at the very start, is an empty field; the parser is
        // left to judge it.
        if (i == size) break;
        size = i + 1;
      }
    return take(size);
  }

 private:
  // Results are views into the program's text, never copies. Whatever is taken also replaces
  // `text`, including skipped blanks and whole lines.
  std::string_view take(size_t size) {
    text = rest.substr(0, size);
    rest.remove_prefix(size);
    return text;
  }
  bool match(std::string_view literal) {
    if (!startsWith(rest, literal)) return false;
    take(literal.size());
    return true;
  }
  size_t run(int classes) const {
    size_t end = 0;
    while (end < rest.size() && is(rest[end], classes)) end++;
    return end;
  }
  size_t someOf(int classes) const {
    const size_t size = run(classes);
    // No progress is possible here, and returning would make `next` loop forever.
    if (!size) throw ParseError{kJammed};
    return size;
  }
  Token skip(int classes) {
    take(someOf(classes));
    return Token::End;
  }
  void push(Mode mode) { modes.push_back(mode); }
  void pop() { modes.pop_back(); }
  // The line's mode goes on top, so that the end of the opening line uncovers the block's mode.
  Token enter(Token token, Mode block, Mode line) {
    push(block);
    push(line);
    return token;
  }
  // Replaces the block's mode instead of popping it, since the rest of the closing line still has
  // to be read. The end of that line then leads back to Top.
  Token leave(Token token, Mode line) {
    modes.back() = line;
    return token;
  }

  Token scanTop() {
    if (match("il_cs_2_0")) return push(Mode::Body), Token::Main;
    if (match("func")) return enter(Token::Func, Mode::Body, Mode::Head);
    if (match("mdef")) return enter(Token::Macro, Mode::Body, Mode::Head);
    if (match(";DEBUGSTART")) return enter(Token::Debug, Mode::DebugLines, Mode::DebugHead);
    if (match(";ARGSTART")) return enter(Token::ArgStart, Mode::Metadata, Mode::ArgLine);
    if (match(";#DATASTART")) return push(Mode::Data), Token::Data;
    // The closing "end" of the text carries nothing and is dropped like a blank.
    if (match("end")) return Token::End;
    return skip(Blank | LineBreak);
  }

  Token scanBody() {
    if (is(rest[0], LineBreak)) return skip(LineBreak);
    // Blanks in front of a ";" go to the comment. Otherwise the Statement run below would turn an
    // indented comment's blanks into an item of their own.
    if (const size_t blanks = run(Blank); blanks < rest.size() && rest[blanks] == ';') {
      take(std::min(rest.find('\n'), rest.size()));
      return text == ";" ? Token::Semicolon : Token::Word;
    }
    take(someOf(Statement));
    if (text == "endmain") return pop(), Token::EndMain;
    // Compared by its beginning, because the run takes the blank of "endfunc ;foo" along.
    // "endmain" has to be the whole item.
    if (startsWith(text, "endfunc")) return leave(Token::EndFunc, Mode::Head);
    if (startsWith(text, "mend")) return leave(Token::EndMacro, Mode::Head);
    return text == "\t" ? Token::End : Token::Word;
  }

  Token scanDebugLine() {
    if (is(rest[0], LineBreak)) return skip(LineBreak);
    take(someOf(LineText));
    if (startsWith(text, ";DEBUGEND")) return pop(), Token::EndDebug;
    return text == " " || text == "\t" ? Token::End : Token::Word;
  }

  Token scanMetadata() {
    // Has to come before the keyword search: ";ARGEND" is not in the table and would jam the
    // scanner there.
    if (match(";ARGEND")) return leave(Token::ArgEnd, Mode::ArgLine);
    keyword = findKeyword(rest);
    if (!keyword) return skip(Blank | LineBreak);
    take(keyword->text.size());
    // Pushed for skipped keywords too, since the line break behind them pops one mode in any case.
    push(Mode::Fields);
    if (keyword->make) return Token::Keyword;
    takeLine();
    return Token::End;
  }

  Token scanWords() {
    const Mode mode = modes.back();
    const WordMode row = wordMode(mode);
    const char c = rest[0];
    if (const size_t size = run(row.word)) {
      take(size);
      if (mode == Mode::Data && startsWith(text, "DATAEND")) return leave(Token::EndData, Mode::DataEnd);
      // Only here do digits alone make a Number. Elsewhere "1024" is a Word, which is what
      // parseFunction and parseData expect.
      const bool numbers = mode == Mode::Fields || mode == Mode::DataEnd;
      return numbers && std::all_of(text.begin(), text.end(), [](char c) { return is(c, Digit); })
                 ? Token::Number
                 : Token::Word;
    }
    if (mode == Mode::Data && c == '<') return takeLine(), Token::End;  // "<uninitalized constant>": zeros
    // strchr also finds the terminator, so without the first test a zero byte would pass as
    // punctuation.
    if (c && strchr(row.punctuation, c)) {
      take(1);
      if (mode == Mode::Head) push(Mode::HeadName);
      return c == ':' ? Token::Colon : c == ';' ? Token::Semicolon : Token::Hash;
    }
    if (row.popsAtLineEnd) {
      // A semicolon that closes a line of fields is dropped, but only directly before the line
      // break.
      if (mode == Mode::Fields && c == ';' && rest.size() > 1 && is(rest[1], LineBreak)) take(1);
      if (is(rest[0], LineBreak)) {
        // One character is enough. Of "\r\n" the "\n" is left to the mode beneath, which skips
        // line breaks.
        take(1);
        for (int i = 0; i < row.popsAtLineEnd; i++) pop();
        return Token::End;
      }
    }
    // Where a mode skips nothing, as in DebugHead and DataEnd, this always throws.
    return skip(row.skipped);
  }

  std::string_view rest;
  std::vector<Mode> modes{Mode::Top};
};

// ---- Parser

class ILParser {
 public:
  // The blocks keep views into program.text, so that string must not change or move once parsing
  // has begun.
  explicit ILParser(ILProgram& program) : lexer(program.text), program(program) {}

  void parse() {
    Token previous = Token::End;
    for (bool empty = true;; empty = false) {
      const Token opener = take();
      // Blocks join the program when a run of one kind ends, so an error drops the run that it is in.
      if (opener != previous) addRun();
      previous = opener;
      switch (opener) {
        case Token::End:
          // A text without a single token is an error, not an empty program.
          if (empty) fail();
          return;
        case Token::Word:
          break;  // more words behind a closing name
        case Token::Main:
          program.main = parseMain();
          break;
        case Token::Func:
          blocks.push_back(parseFunction());
          break;
        case Token::Macro:
          blocks.push_back(parseMacro());
          break;
        case Token::Debug:
          blocks.push_back(parseDebug());
          break;
        case Token::ArgStart:
          blocks.push_back(parseMetadata());
          break;
        case Token::Data:
          blocks.push_back(parseData());
          break;
        default:
          fail();
      }
    }
  }

 private:
  [[noreturn]] static void fail() { throw ParseError{"syntax error"}; }

  // Reading ahead already replaces lexer.text and may switch modes. Take a copy of the text before
  // peeking, and call the lexer's takeLine and takeNumbers only while nothing is ahead.
  Token peek() {
    if (!ahead) token = lexer.next();
    ahead = true;
    return token;
  }
  Token take() {
    peek();
    ahead = false;
    return token;
  }
  std::string_view expect(Token wanted) {
    if (take() != wanted) fail();
    return lexer.text;
  }
  // On a mismatch the token stays ahead for the next call.
  bool accept(Token wanted) {
    if (peek() != wanted) return false;
    ahead = false;
    return true;
  }

  // The typed lists get plain pointers, while allBlocks takes ownership. Moving the unique_ptr
  // doesn't move the block, so the pointers stay valid.
  void addRun() {
    for (auto& block : blocks) {
      switch (block->kind) {
        case ILNodeKind::Function:
          program.functions.push_back(static_cast<ILFunction*>(block.get()));
          break;
        case ILNodeKind::Macro:
          program.macros.push_back(static_cast<ILMacro*>(block.get()));
          break;
        case ILNodeKind::ReservedMacro:
          // With several reserved macros the last one counts, though all of them stay in
          // allBlocks.
          program.reservedMacro = static_cast<ILReservedMacro*>(block.get());
          break;
        case ILNodeKind::DBGBlock:
          program.debugBlocks.push_back(static_cast<DBGBlock*>(block.get()));
          break;
        case ILNodeKind::MDBlock:
          program.metadataBlocks.push_back(static_cast<MDBlock*>(block.get()));
          break;
        case ILNodeKind::DataBlock:
          program.dataBlocks.push_back(static_cast<DataBlock*>(block.get()));
          break;
        case ILNodeKind::Main:
          break;
      }
      program.allBlocks.push_back(std::move(block));
    }
    blocks.clear();
  }

  // At least one item is required. The token that ended the list stays ahead, and the caller
  // checks whether it is the right closer.
  void parseStatements(ILCodeUnit& unit) {
    do unit.statements.push_back(expect(Token::Word));
    while (peek() == Token::Word);
  }

  std::unique_ptr<ILMain> parseMain() {
    auto main = std::make_unique<ILMain>();
    // Still the "il_cs_2_0" that scanTop matched, as nothing has been read since. It becomes the
    // first statement too, so that printing the statements gives the whole block.
    main->name = lexer.text;
    main->statements.push_back(lexer.text);
    parseStatements(*main);
    main->statements.push_back(expect(Token::EndMain));
    return main;
  }

  // From the first ";" of the opening line to the closing name.
  std::unique_ptr<ILFunction> parseNamedCode(std::string opening, uint32_t number, Token closer) {
    auto function = std::make_unique<ILFunction>();
    function->number = number;
    function->name = expect(Token::Word);
    // The opening line is rebuilt as two statements, "func 1024" and ";foo". These strings don't
    // stand in the source in this form, so the program has to keep them.
    function->statements = {program.keep(std::move(opening)), program.keep(";" + function->name)};
    // A second ";" and the word behind it are checked but not added to the statements.
    if (accept(Token::Semicolon)) expect(Token::Word);
    parseStatements(*function);
    function->statements.push_back(expect(closer));
    expect(Token::Semicolon);
    function->statements.push_back(program.keep(";" + std::string(expect(Token::Word))));
    return function;
  }

  std::unique_ptr<ILNode> parseFunction() {
    const std::string number(expect(Token::Word));
    expect(Token::Semicolon);
    return parseNamedCode("func " + number, numberOf(number), Token::EndFunc);
  }

  std::unique_ptr<ILNode> parseMacro() {
    // Saved now, since the next token overwrites lexer.text.
    const std::string_view opening = lexer.text;
    const std::string header(expect(Token::Word));
    if (accept(Token::Semicolon))
      return parseNamedCode("mdef" + header, numberOf(std::string_view(header).substr(1)), Token::EndMacro);
    // Tested only when no name follows: a header such as "(1024)" with ";foo" behind it has
    // already become a function, numbered from the digits after the parenthesis.
    const bool reserved = header.find("16383") != header.npos;
    auto macro = reserved ? std::make_unique<ILReservedMacro>() : std::make_unique<ILMacro>();
    macro->name = header;
    macro->opening = opening;
    parseStatements(*macro);
    macro->closing = expect(Token::EndMacro);
    return macro;
  }

  std::unique_ptr<ILNode> parseDebug() {
    auto block = std::make_unique<DBGBlock>();
    // A debug block may be empty, but parseStatements insists on an item.
    if (peek() == Token::Word) parseStatements(*block);
    expect(Token::EndDebug);
    return block;
  }

  std::unique_ptr<ILNode> parseMetadata() {
    auto block = std::make_unique<MDBlock>();
    expect(Token::Colon);
    block->name = expect(Token::Word);
    do {
      expect(Token::Keyword);
      block->entries.push_back(parseEntry(*lexer.keyword));
    } while (peek() == Token::Keyword);
    expect(Token::ArgEnd);
    expect(Token::Colon);
    // The name behind ";ARGEND" must be there, but it isn't compared with the opening one.
    expect(Token::Word);
    return block;
  }

  std::unique_ptr<MDEntry> parseEntry(const Keyword& keyword);

  std::unique_ptr<ILNode> parseData() {
    auto block = std::make_unique<DataBlock>();
    expect(Token::Colon);
    std::string_view number = expect(Token::Word);
    // Two forms: "3:1024" is block 3 with 1024 bytes, while "1024" alone is a size and gets the
    // name "Software".
    const bool named = accept(Token::Colon);
    block->name = named ? number : "Software";
    if (named) number = expect(Token::Word);
    block->number = numberOf(number);
    dataBytes += block->number;
    // getDataSegments allocates the announced sizes however few values follow, so the sum over all
    // blocks is limited here, before anything is allocated.
    if (dataBytes > kMostData) throw ParseError{"more constant data than a GPU can hold"};
    for (;;) {
      expect(Token::Semicolon);
      expect(Token::Hash);
      // The closing line counts only after at least one entry; a block without entries is a syntax
      // error.
      if (!block->entries.empty() && accept(Token::EndData)) break;
      DataEntry& entry = block->entries.emplace_back();
      // The words of a type are joined without the blanks between them.
      do entry.type += expect(Token::Word);
      while (peek() == Token::Word);
      expect(Token::Colon);
      entry.values = lexer.takeNumbers();
      const std::string_view last = expect(Token::Word);
      // Usually the last number touches the others, and the view just grows over it: "1:0:7:" and
      // "3" become "1:0:7:3" without a copy.
      if (entry.values.end() == last.begin()) entry.values = {entry.values.data(), entry.values.size() + last.size()};
      else entry.values = program.keep(std::string(entry.values) + std::string(last));
      if (peek() != Token::Colon) continue;
      // For "1:2 :3" the view holds "1:2", and the loop appends ":3" to a copy.
      std::string values(entry.values);  // that stand apart
      while (accept(Token::Colon)) (values += ':') += expect(Token::Word);
      entry.values = program.keep(std::move(values));
    }
    if (named) {
      expect(Token::Colon);
      expect(Token::Number);
    }
    return block;
  }

  struct FieldReader;

  ILLexer lexer;
  ILProgram& program;
  uint64_t dataBytes = 0;   // that all data blocks have announced
  Token token = Token::End;
  bool ahead = false;
  std::vector<std::unique_ptr<ILNode>> blocks;  // the current run
};

// Reads the fields of one metadata line in the order in which the entry's visit asks for them.
// Being nested, it may use the parser's private functions.
struct ILParser::FieldReader final : MDFields {
  explicit FieldReader(ILParser& parser) : parser(parser) {}

  void word(std::string& text) override {
    parser.expect(Token::Colon);
    text = parser.expect(Token::Word);
  }
  void compound(std::string& text) override { words(text, ""); }
  void spaced(std::string& text) override { words(text, " "); }
  // The name of a type may hold any character: "ns::A<int>*".
  void rest(std::string& text) override {
    parser.expect(Token::Colon);
    std::string_view line = takeLine();
    text.clear();
    while (!line.empty()) {
      const size_t size = std::min(line.find_first_of(" \t"), line.size());
      if (size && !text.empty()) text += ' ';
      text += line.substr(0, size);
      line.remove_prefix(std::min(size + 1, line.size()));
    }
  }
  // Only plain digits form a Number, so "-1" is a syntax error here.
  void number(uint32_t& value) override {
    parser.expect(Token::Colon);
    value = numberOf(parser.expect(Token::Number));
  }
  void numbers(std::vector<uint32_t>& values) override {
    do number(values.emplace_back());
    while (more());
  }
  bool more() override { return parser.peek() == Token::Colon; }

  // The second number says how many sizes follow; behind them and the length everything is format. The
  // length doesn't tell where it ends: it counts an escape such as "\n" as one character.
  void printfFormat(std::vector<uint32_t>& values, std::string& format) override {
    std::string_view line = takeLine();
    // The needed count is 3 plus the second number. In ":7:2:4:4:9:text" that makes five, so the
    // loop stops after 9 and digits at the start of a format aren't taken for values.
    auto complete = [&] { return values.size() >= 3 && values.size() - 3 >= values[1]; };
    while (startsWith(line, ":") && !complete()) {
      const size_t end = line.find_first_not_of("0123456789", 1);
      // An empty field, a number at the end of the line, or digits that run into other characters
      // already belong to the format.
      if (end == 1 || end == line.npos || line[end] != ':') break;
      values.push_back(numberOf(line.substr(1)));
      line.remove_prefix(end);
    }
    // An empty format is accepted only when all announced numbers were there.
    if (values.empty() || !startsWith(line, ":") || (line.size() == 1 && !complete())) fail();
    format = line.substr(1);
  }

 private:
  // A line of fields may end with a semicolon.
  std::string_view takeLine() {
    std::string_view line = parser.lexer.takeLine();
    if (!line.empty() && line.back() == ';') line.remove_suffix(1);
    return line;
  }

  void words(std::string& text, const char* separator) {
    parser.expect(Token::Colon);
    text.clear();
    // The second colon stays ahead and opens the next field.
    if (parser.peek() == Token::Colon) return;  // an argument without a name
    // Ends at a colon or at the next line's keyword. Numbers are written anew, so "007" becomes
    // "7".
    do {
      if (!text.empty()) text += separator;
      if (parser.accept(Token::Number))
        text += std::to_string(numberOf(parser.lexer.text));
      else
        text += parser.expect(Token::Word);
    } while (parser.peek() == Token::Word || parser.peek() == Token::Number);
  }

  ILParser& parser;
};

std::unique_ptr<MDEntry> ILParser::parseEntry(const Keyword& keyword) {
  // `make` can't be null here, as scanMetadata returns no token for the skipped keywords.
  std::unique_ptr<MDEntry> entry = keyword.make(keyword.text);
  FieldReader fields(*this);
  entry->visit(fields);
  // ";memory:compilerwrite" has no size: a flag.
  if (auto* memory = dynamic_cast<MDMemory*>(entry.get()); memory && !memory->hasSize) {
    auto flag = std::make_unique<MDFlag>(keyword.text);
    flag->name = memory->memoryKind;
    return flag;
  }
  return entry;
}

}  // namespace

std::unique_ptr<ILProgram> parseZorilProgram(std::string text) {
  // The text moves into the program first, because the parser's views have to point at its final
  // place.
  auto program = std::make_unique<ILProgram>(std::move(text));
  try {
    ILParser(*program).parse();
  } catch (const ParseError& error) {
    program->parseError = true;
    program->parseErrorMessage = error.message;
    // Compares addresses, not characters, so it holds only for errors thrown with kJammed itself.
    if (error.message == kJammed) std::cerr << kJammed << '\n';
  }
  // Linking also runs after an error, on the blocks that had joined by then.
  linkProgram(*program);
  return program;
}
