// Tokens as the parser gets them: constants, look-ahead, caches, pragmas.
#include <functional>

#include "fixture.h"
#include "frontend/base/settings.h"
#include "frontend/declarations/pack_alignment.h"
#include "frontend/declarations/pending_attributes.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/lexer.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pragma_handlers.h"
#include "frontend/opencl/extension.h"
#include "frontend/types/float_value.h"
#include "frontend/types/int_value.h"

using namespace fe;

namespace {

struct Tokens : FrontEnd {
  source_text text;

  // The order matters: start() comes first, then the defaults for these tests, then settings,
  // which may override them, and after that the initialization of lexer and keywords, which runs
  // with the final options. before_source runs once the file is on the input stack but before
  // anything is read from it.
  void read(const char* source, void (*settings)() = nullptr, const std::function<void()>& before_source = nullptr) {
    start();
    opt.opencl_level = 0;
    opt.wrap_diagnostics = false;
    opt.gnu_c_mode = opt.c99_mode = opt.extended_variadic_macros = opt.variadic_macros = true;
    if (settings) settings();
    lexical_analysis_init();
    keyword_init();
    // The stack entry points into this text for as long as tokens are read, so it is a member and
    // not a local. The added newline ends the last line of the source.
    text = {std::string(source) + "\n", false, false};
    input_stack_entry entry{};
    entry.text = &text;
    entry.next_line = text.content.data();
    entry.source_file = entry.current_source_file = record_start_of_source_file(nullptr, 1, 1, "t.c", "t.c", "t.c", {});
    entry.history = &input_stack.histories["t.c"];
    input_stack.files.push_back(entry);
    if (before_source) before_source();
    // The capture surrounds just the first get_token, so messages holds nothing written during the
    // setup or by before_source.
    testing::internal::CaptureStderr();
    get_token();
    messages = testing::internal::GetCapturedStderr();
  }
  // Uses up the tokens from the current one to the end of the source and joins their spellings,
  // with a blank after each. The end may also be that of a cache being replayed.
  std::string kinds() {
    std::string all;
    for (; lex.curr_token != tok_end_of_source; get_token()) all += curr_token_text() + " ";
    return all;
  }
  std::string messages;
};

TEST_F(Tokens, IntegerConstants) {
  // A decimal constant without a suffix goes from int straight to long, while a hexadecimal one
  // may become unsigned int: hence 2147483648 and 0x80000000 differ in kind though equal in value.
  // 2^64 wraps to 0. Characters are signed, so '\377' is -1, and 'ab' is 97 * 256 + 98 = 24930.
  // Wide characters have 16 bits, which cuts 0x1F600 down to 0xf600.
  const struct { const char* text; integer_kind kind; uint64_t value; const char* message; } cases[] = {
    {"0", ik_int, 0, ""}, {"2147483647", ik_int, 2147483647, ""}, {"2147483648", ik_long, 2147483648, ""}, {"0x80000000", ik_unsigned_int, 0x80000000, ""},
    {"017", ik_int, 15, ""}, {"1u", ik_unsigned_int, 1, ""}, {"1L", ik_long, 1, ""}, {"1llU", ik_unsigned_long_long, 1, ""}, {"1lu", ik_unsigned_long, 1, ""},
    {"0xffffffffffffffff", ik_unsigned_long, ~0ull, ""}, {"18446744073709551615", ik_unsigned_long_long, ~0ull, "too large for long long"},
    {"18446744073709551616", ik_unsigned_long_long, 0, "integer constant is too large"},
    {"'a'", ik_int, 97, ""}, {"'\\377'", ik_int, ~0ull, ""}, {"'ab'", ik_int, 24930, "multicharacter"}, {"L'\\x1234'", ik_unsigned_short, 0x1234, ""},
    {"L'\\U0001F600'", ik_unsigned_short, 0xf600, "out of range"},
    {"'\\n'", ik_int, 10, ""}, {"'\\q'", ik_int, 'q', "unrecognized character escape"}, {"'\\400'", ik_int, 0, "out of range"},
  };
  for (const auto& c : cases) {
    read(c.text);
    const il_constant& constant = lex.curr_token_constant;
    ASSERT_EQ(constant.kind, ck_integer) << c.text;
    EXPECT_EQ(constant.type->integer_kind, c.kind) << c.text;
    EXPECT_EQ(uint64_t(constant.integer_value), c.value) << c.text;
    // An empty message is found in any string, so this passes for the clean cases; the next line
    // is what demands silence from them.
    EXPECT_NE(messages.find(c.message), std::string::npos) << c.text << messages;
    EXPECT_TRUE(*c.message || messages.empty()) << c.text << messages;
  }
  // The old dialect reads 0xffffffff as an int with all bits set. A decimal value too large for
  // int still becomes a long, and 2^64 + 1 wraps to 1 with a message.
  const struct { const char* text; integer_kind kind; int64_t value; bool is_too_large; } old[] = {
    {"0xffffffff", ik_int, -1, false}, {"3000000000", ik_long, 3000000000, false}, {"18446744073709551617", ik_long_long, 1, true}};
  for (const auto& c : old) {
    read(c.text, [] { opt.source_dialect = dialect_old_c; });
    EXPECT_EQ(lex.curr_token_constant.type->integer_kind, c.kind) << c.text;
    EXPECT_EQ(lex.curr_token_constant.integer_value, c.value) << c.text;
    EXPECT_EQ(messages.find("too large") != std::string::npos, c.is_too_large) << c.text << messages;
  }
  // In strict mode a malformed number is one error constant with exactly one error, and does not
  // fall apart into several tokens. "0xe+1" belongs here because a sign after an e continues a
  // preprocessing number.
  for (const char* wrong : {"08", "0x", "1lL", "1lll", "1abc", "''", "1e", "0x1.5p", "1.0q", "0xe+1", "1..2"}) {
    read(wrong, [] { opt.strict_mode = true; });
    EXPECT_EQ(lex.curr_token_constant.kind, ck_error) << wrong;
    EXPECT_EQ(diag.error_count, 1u) << wrong;
  }
}

TEST_F(Tokens, NumbersEndWhereTheirSyntaxDoes) {
  // Without strict mode the same kind of text is split where the number's syntax ends: "1lll"
  // gives "1ll" and "l". A split inside a macro definition stays with the macro, so each use of M
  // yields both pieces.
  const struct { const char *text, *tokens; } cases[] = {
    {"0xe+1", "0xe + 1 "}, {"1abc", "1 abc "}, {"1lll", "1ll l "}, {"1..2", "1. .2 "}, {"1.5q", "1.5 q "}, {"#define M 0x1Fz\nM M", "0x1F z 0x1F z "}, {"0x1fu+07ul", "0x1fu + 07ul "}};
  for (const auto& c : cases) {
    read(c.text);
    EXPECT_EQ(kinds(), c.tokens) << c.text;
  }
  // The split also holds in a directive: 0xe + 1 is 14 + 1, so the condition is true and "yes" is
  // kept.
  read("#if 0xe+1 == 15\nyes\n#endif");
  EXPECT_EQ(kinds(), "yes ");
}

TEST_F(Tokens, UniversalCharacterNames) {
  // The first two words spell one identifier in different ways, with four or eight digits and with
  // either case. Both must lead to the same symbol header, whose name has the short form in lower
  // case.
  read("\\u00e9t\\U000000e9 \\u00E9t\\u00e9 a\\u0660 \\u4e00");
  symbol_header* first = lex.curr_token_locator.header;
  EXPECT_STREQ(first->name, "\\u00e9t\\u00e9");
  get_token();
  EXPECT_EQ(lex.curr_token_locator.header, first);
  EXPECT_EQ(messages, "");
  const struct { const char *text, *message; } cases[] = {
    {"\\u0660", "cannot begin an identifier"}, {"a\\u0041", "basic character set"}, {"a\\u20ac", "not allowed in an identifier"}, {"a\\ud800", "surrogate"},
    {"a\\Uffffffff", "valid code point"}, {"a\\u12", "incorrectly formed"}, {"'\\u0041'", "basic character set"}, {"\"\\u20ac\"", ""}};
  for (const auto& c : cases) {
    read(c.text);
    EXPECT_NE(messages.find(c.message), std::string::npos) << c.text << messages;
    EXPECT_TRUE(*c.message || messages.empty()) << c.text << messages;
  }
}

TEST_F(Tokens, FloatingConstants) {
  // Values are compared exactly. 0x1.8p1 is 1.5 * 2 = 3, and 0x1.fffffep127f is the largest float,
  // which must not be rounded up on the way.
  const struct { const char* text; float_kind kind; double value; } cases[] = {
    {"1.5", fk_double, 1.5}, {".5f", fk_float, 0.5}, {"1e3L", fk_long_double, 1000}, {"0x1.8p1", fk_double, 3}, {"0x1.fffffep127f", fk_float, 3.4028234663852886e38}, {"1.", fk_double, 1},
  };
  for (const auto& c : cases) {
    read(c.text);
    ASSERT_EQ(lex.curr_token_constant.kind, ck_float) << c.text;
    EXPECT_EQ(lex.curr_token_constant.type->float_kind, c.kind) << c.text;
    EXPECT_EQ(lex.curr_token_constant.float_value, c.value) << c.text;
  }
  // Both options turn 1.0 into a float. At this OpenCL level it happens with a message because
  // double is not enabled, while single_precision_constant asks for it and so stays silent.
  read("1.0", [] { opt.opencl_level = 3; });
  EXPECT_EQ(lex.curr_token_constant.type->float_kind, fk_float);
  EXPECT_NE(messages.find("double is not enabled"), std::string::npos);
  read("1.0", [] { opt.single_precision_constant = true; });
  EXPECT_EQ(lex.curr_token_constant.type->float_kind, fk_float);
  EXPECT_EQ(messages, "");
}

TEST_F(Tokens, Strings) {
  // Takes the length from the constant, so embedded nulls and the terminator are part of the
  // comparison.
  auto bytes = [] { return std::string(lex.curr_token_constant.string_text, lex.curr_token_constant.string_length); };
  // Adjacent strings are joined across a comment, a directive and a macro expansion. The three
  // characters, with a null between a and b, and the terminator make 5 bytes. The semicolon must
  // come next, which shows that the joining took M and nothing beyond it.
  read("\"a\\0b\" /* c */\n#define M \"c\"\n M ;");
  EXPECT_EQ(bytes(), std::string("a\0bc", 5));
  get_token();
  EXPECT_EQ(lex.curr_token, tok_semicolon);
  // One wide piece makes the whole string wide. With two bytes per character, a, b and the
  // terminator are 6 bytes, while the array bound counts 3 elements.
  read("\"a\" L\"b\"");
  EXPECT_EQ(bytes(), std::string("a\0b\0\0", 6));
  EXPECT_EQ(lex.curr_token_constant.type->array_bound, 3u);
  // A narrow string holds the character as UTF-8, two bytes here, plus the terminator.
  read("\"\\u00e9\"");
  EXPECT_EQ(bytes(), std::string("\xc3\xa9", 3));
  // Pieces with different wide prefixes can't be joined, so the result is an error constant.
  read("U\"\\U0001F600\" u\"x\"", [] { opt.uliterals = true; });
  EXPECT_EQ(lex.curr_token_constant.kind, ck_error);
  // 0x1F600 does not fit 16 bits and becomes a surrogate pair. 0xF600 is left after taking off
  // 0x10000; its upper ten bits give 0xD83D and its lower ten 0xDE00, each stored low byte first.
  // The numeric escape in a wide string is split the same way.
  for (const char* text : {"u\"\\U0001F600\"", "L\"\\x1F600\""}) {
    read(text, [] { opt.uliterals = true; });
    EXPECT_EQ(bytes(), std::string("\x3d\xd8\x00\xde\0\0", 6)) << text;
  }
  read("L\"a\" \"\\u00e9\"");                          // wide are the bytes, as in "\u00e9" L"a"
  EXPECT_EQ(bytes(), std::string("a\0\xc3\0\xa9\0\0", 8));
}

TEST_F(Tokens, PositionsAndSequenceNumbers) {
  read("a  bc\\\nd\n#define M x y\n  M e");
  EXPECT_EQ(lex.curr_token_position, (source_position{1, 1}));
  uint32_t first = lex.curr_token_sequence_number;
  get_token();
  EXPECT_EQ(lex.curr_token_position, (source_position{1, 4}));
  // The number grows by two from a to bcd, which leaves one number free between them.
  EXPECT_EQ(lex.curr_token_sequence_number, first + 2);
  EXPECT_STREQ(lex.curr_token_locator.header->name, "bcd");
  get_token();
  get_token();
  EXPECT_STREQ(lex.curr_token_locator.header->name, "y");
  EXPECT_EQ(lex.curr_token_position, (source_position{4, 3}));
  get_token();
  EXPECT_EQ(lex.curr_token_position, (source_position{4, 5}));
}

TEST_F(Tokens, LookAheadAndCaches) {
  read("a ( b , ( c ) ) \"s\" 1 ; d");
  symbol_header* name;
  token_kind second;
  EXPECT_EQ(next_token(), tok_lparen);
  // Looking further ahead must give the same first token as before and leave a as the current one.
  EXPECT_EQ(next_two_tokens(tok_lparen, second), tok_lparen);
  EXPECT_EQ(second, tok_identifier);
  EXPECT_EQ(curr_token_text(), "a");
  get_token();
  EXPECT_EQ(next_token(name), tok_identifier);
  EXPECT_STREQ(name->name, "b");

  token_cache cache{};
  // Reading stops at a token whose count here is not zero. The cache starts with the current
  // token, the opening parenthesis, and the semicolon that ends it becomes current without being
  // stored.
  stop_token_set stop{};
  stop.counts[tok_semicolon] = 1;
  cache_token_stream(cache, stop);
  EXPECT_EQ(token_cache_text(cache), "( b, ( c ) ) \"s\" 1");
  EXPECT_EQ(lex.curr_token, tok_semicolon);
  terminate_token_cache(cache);
  // Two passes show that replaying does not use up the cache. A token_replay makes the first
  // cached token current and lets kinds() stop at the end of the cache; when it goes out of scope,
  // the semicolon is current again.
  for (int pass = 0; pass < 2; ++pass) {
    token_replay replay(cache);
    EXPECT_EQ(lex.curr_token, tok_lparen);
    EXPECT_EQ(kinds(), "( b , ( c ) ) \"s\" 1 ");
  }
  EXPECT_EQ(kinds(), "; d ");
  // Unlike a replay, this is not tied to a scope: the cached tokens become the input again, even
  // though the source itself has been read to its end.
  rescan_cached_tokens(cache);
  EXPECT_EQ(lex.curr_token, tok_lparen);
}

TEST_F(Tokens, LookingAheadChangesNothing) {
  // The tokens cover what look-ahead could disturb: spellings that differ from the value, such as
  // 1.50f, an argument that is expanded twice, and a line joined by a backslash.
  read("#define TWICE(x) x x\n1.50f 'b' TWICE(0x10 c)\n+\\\n 2.0");
  for (const char* text : {"1.50f", "'b'", "0x10", "c", "0x10", "c", "+", "2.0"}) {
    source_position position = lex.curr_token_position, end = lex.curr_token_end_position;
    bool blank = lex.blank_before_token;
    // The first call may have to read a new token, while the second finds it already waiting.
    // Neither may touch the current token's spelling, positions or blank flag, all of which are
    // compared below.
    next_token();
    next_token();
    EXPECT_EQ(curr_token_text(), text);
    EXPECT_EQ(std::string(lex.curr_token_start, lex.curr_token_length), text);
    EXPECT_EQ(lex.curr_token_position, position);
    EXPECT_EQ(lex.curr_token_end_position, end);
    EXPECT_EQ(lex.blank_before_token, blank);
    get_token();
  }
}

TEST_F(Tokens, APragmasTokensEndWithIt) {
  read("a b c");
  next_token();  // b waits to be read again
  pending_pragma pragma{nullptr, pk_unroll, false, {1, 1}, {1, 9}, "x", 0};
  pragma_tokens tokens;
  tokens.begin(pragma);
  EXPECT_EQ(curr_token_text(), "x");
  EXPECT_EQ(next_token(), tok_end_of_source);
  get_token();
  EXPECT_EQ(lex.curr_token, tok_end_of_source);
  tokens.end();
  EXPECT_EQ(curr_token_text(), "a");
  EXPECT_EQ(kinds(), "a b c ");
}

TEST_F(Tokens, CachedConstantsKeepTheirType) {
  // The text of a cache is made from the stored constants and not from the source. Value and type
  // therefore survive but the spelling does not: 'b' has type int and is written 98, and the wide
  // a becomes an escape.
  read("L\"a\" 'b' 2u 1.5f \"\" ;");
  token_cache cache{};
  stop_token_set stop{};
  stop.counts[tok_semicolon] = 1;
  cache_token_stream(cache, stop);
  EXPECT_EQ(token_cache_text(cache), "L\"\\x61\" 98 2U (1.5F) \"\"");
}

TEST_F(Tokens, ReservedWordsAreNamed) {
  // With namespaces off the word is no keyword, and the lexer says that it is reserved. That is
  // just a remark, so the reporting threshold has to be lowered for it to appear.
  read("namespace", [] {
    opt.source_dialect = dialect_cplusplus;
    opt.namespaces = false;
    diag.min_reported_severity = sev_remark;
  });
  EXPECT_NE(messages.find("remark: \"namespace\" is reserved"), std::string::npos) << messages;
}

TEST_F(Tokens, RecoveryStopsAtAwaitedTokens) {
  read("a b ( ; ) c ] d");
  testing::internal::CaptureStderr();
  // The count marks the bracket as a token that some caller waits for. Recovery starts at a and
  // passes the semicolon inside the parentheses, since that pair is closed again, then stops at
  // the bracket and leaves it current.
  ++stop_count(tok_rbracket);
  EXPECT_FALSE(required_token(tok_semicolon, msg_exp_semicolon));
  EXPECT_EQ(lex.curr_token, tok_rbracket);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "\"t.c\", line 1 (col. 1): error: expected a \";\"\n\n");
}

TEST_F(Tokens, RecoveryFromAnOpenBracketStopsAtAwaitedTokens) {
  // Here the parenthesis is never closed. Skipping to its partner would lose the rest of the
  // source, so the flush must stop at the awaited semicolon four lines further down.
  read("( a\n\n\n\n; b");
  ++stop_count(tok_semicolon);
  flush_tokens(false);
  EXPECT_EQ(lex.curr_token, tok_semicolon);
}

TEST_F(Tokens, PragmasStayWithTheirToken) {
  read("#pragma unroll 2\na\n#pragma unroll 3\nb\n#pragma unroll 4\nc d");
  EXPECT_EQ(next_token(), tok_identifier);
  for (const char* factor : {" 2", " 3"}) {
    ASSERT_TRUE(select_curr_construct_pragmas(false));
    const pending_pragma* pragma = scopes.top().construct_pragmas;
    EXPECT_STREQ(pragma->text, factor);
    EXPECT_EQ(pragma->next, nullptr);
    discard_curr_construct_pragmas();
    get_token();
  }
  unget_token();
  get_token();
  testing::internal::CaptureStderr();
  get_token();                         // nothing took the last one
  EXPECT_NE(testing::internal::GetCapturedStderr().find("must immediately precede a statement"), std::string::npos);
}

TEST_F(Tokens, LintCommentsMarkTheRoutineType) {
  read("/*ARGSUSED*/ /*VARARGS2*/ f");
  il_routine* routine = open_function("f");
  il_routine_type_supplement& type = *routine->type->routine_supplement;
  // The routine type is made unprototyped before the comments are applied. The number at the end
  // of VARARGS2 then becomes the count of fixed arguments.
  type.is_prototyped = false;
  symbol* s = alloc_symbol(sk_routine, lex.curr_token_locator.header, lex.curr_token_position);
  s->routine = routine;
  ASSERT_TRUE(select_curr_construct_pragmas(false));
  apply_lint_pragmas(s);
  EXPECT_TRUE(type.args_are_used);
  EXPECT_EQ(type.fixed_arg_count, 2);
}

TEST_F(Tokens, IdentGoesIntoTheIl) {
  read("#ident \"v1\"\nx");
  // Although a function is open, the string is expected in the primary scope of the IL and not in
  // the function's.
  open_function("f");
  process_curr_token_pragmas();
  const il_pragma* pragma = il.header.primary_scope->pragmas;
  ASSERT_NE(pragma, nullptr);
  EXPECT_STREQ(pragma->constant->string_text, "v1");
}

TEST_F(Tokens, PragmasWaitForTheirConstruct) {
  read("#define N 4\n#pragma unroll N\nx");
  il_statement loop{}, other{};
  il_for_loop info{};
  loop.kind = stmk_for;
  // The loop is made by hand and points at info, so the factor can be read there directly.
  loop.for_loop = &info;
  other.kind = stmk_while;
  ASSERT_TRUE(select_curr_construct_pragmas(false));
  process_curr_construct_pragmas(nullptr, iek_none, &loop);
  EXPECT_EQ(info.unroll_factor, 4);
  const struct { const char* factor; const char* message; } wrong[] = {
    {"0", "invalid unroll factor"}, {"2147483647", "invalid unroll factor"}, {"x", "invalid unroll factor"}, {"1 2", "extra text"}};
  for (const auto& c : wrong) {
    // The string is a temporary, which is enough because read() copies it into text before
    // returning.
    read(("#pragma unroll " + std::string(c.factor) + "\nx").c_str());
    testing::internal::CaptureStderr();
    select_curr_construct_pragmas(false);
    process_curr_construct_pragmas(nullptr, iek_none, &loop);
    EXPECT_NE(testing::internal::GetCapturedStderr().find(c.message), std::string::npos) << c.factor;
  }
  read("#pragma unroll\nx");
  testing::internal::CaptureStderr();
  select_curr_construct_pragmas(false);
  process_curr_construct_pragmas(nullptr, iek_none, &other);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("must immediately precede a for loop"), std::string::npos);
  read("#pragma unroll\nx");
  testing::internal::CaptureStderr();
  process_curr_token_pragmas();
  EXPECT_NE(testing::internal::GetCapturedStderr().find("must immediately"), std::string::npos);
}

TEST_F(Tokens, Packing) {
  // A bar separates directives, and an alignment of 0 means that none is in force. "(pop, a)" goes
  // back past the entry named b to the 2 that was in force when a was pushed, and a number after
  // the name then replaces it. An unknown name still pops one entry in GNU mode, giving 2, but
  // changes nothing otherwise, leaving 4.
  const struct { const char* pragmas; bool gnu; int alignment; const char* message; } cases[] = {
    {"(4)", true, 4, ""}, {"(push, 1)", true, 1, ""}, {"(8)|(push, 1)|(pop)", true, 8, ""}, {"(8)|(push)|()", true, 0, ""}, {"(2)|(0)", true, 0, ""},
    {"(2)|(0)", false, 0, "invalid packing alignment"}, {"(2)|(3)", true, 0, "invalid packing alignment"},
    {"(2)|(push, a, 4)|(push, b, 8)|(pop, a)", true, 2, ""}, {"(2)|(push, a, 4)|(push, 8)|(pop, a, 16)", true, 16, ""},
    {"(2)|(push, 4)|(pop, c)", true, 2, "\"c\" not found"}, {"(2)|(push, 4)|(pop, c)", false, 4, "\"c\" not found"},
    {"(pop)", true, 0, "empty pack alignment stack"}, {"(show)", true, 0, "is not set"}, {"(4)|(show)", true, 4, "is 4"},
    {"(4)|(show, 2)", true, 4, "expected a \")\""},
    {"4", true, 4, "expected a \"(\""}, {"4", false, 0, "expected a \"(\""}, {"(x)", true, 0, "expected an integer constant"}, {"(4) x", true, 4, "extra text"},
  };
  for (const auto& c : cases) {
    std::string source = "#pragma pack ";
    for (const char* p = c.pragmas; *p; ++p) source += *p == '|' ? "\n#pragma pack " : std::string(1, *p);
    read((source + "\nx").c_str());
    opt.gnu_c_mode = c.gnu;
    testing::internal::CaptureStderr();
    process_curr_token_pragmas();
    std::string said = testing::internal::GetCapturedStderr();
    EXPECT_EQ(effective_pack_alignment(), c.alignment) << c.pragmas;
    EXPECT_NE(said.find(c.message), std::string::npos) << c.pragmas << said;
    EXPECT_TRUE(*c.message || said.empty()) << c.pragmas << said;
  }
  read("#pragma pack(4)\nx");
  process_curr_token_pragmas();
  {
    // The object puts its own alignment in force and restores the outer one at the end of the
    // block, even though the value was changed directly in between.
    local_packing inner(2);
    EXPECT_EQ(effective_pack_alignment(), 2);
    packing.alignment = 1;
  }
  EXPECT_EQ(effective_pack_alignment(), 4);
}

TEST_F(Tokens, Visibility) {
  // After two pushes and one pop the first push is in force again, so the default becomes hidden.
  read("#pragma GCC visibility push(hidden)\n#pragma GCC visibility push(default)\n#pragma GCC visibility pop\nx");
  process_curr_token_pragmas();
  uint8_t visibility = 0;
  set_default_visibility(visibility, false);
  EXPECT_EQ(visibility, visibility_of_name("hidden"));
  // read() starts afresh, so the push left over from the source above is gone and the pop finds
  // nothing.
  read("#pragma GCC visibility pop\nx");
  testing::internal::CaptureStderr();
  process_curr_token_pragmas();
  EXPECT_NE(testing::internal::GetCapturedStderr().find("no matching visibility push"), std::string::npos);
}

TEST_F(Tokens, OpenclExtensions) {
  auto run = [&](const char* pragma, uint32_t level, bool supported) {
    // The directive takes effect while the first token is read, so the extension state has to be
    // ready before that. A macro named after the extension marks it as supported; it must be
    // defined before the supported ones are recorded, and the defaults are set last.
    read((std::string("#pragma OPENCL EXTENSION ") + pragma + "\nx").c_str(), nullptr, [&] {
      opt.opencl_level = level;
      extensions = {};
      if (supported) define_predefined_macro("1", "cl_khr_fp64", false);
      opencl_record_supported_extension();
      opencl_pragma_enable_default();
    });
    return messages;
  };
  EXPECT_EQ(run("cl_khr_fp64 : enable", 2, true), "");
  EXPECT_TRUE(double_is_enabled());
  EXPECT_NE(run("cl_khr_fp64 : enable", 2, false).find("can't enable all OpenCL extensions"), std::string::npos);
  EXPECT_NE(run("cl_khr_fp64 : enable", 3, true).find("now part of core"), std::string::npos);
  EXPECT_NE(run("all : enable", 3, true).find("can't enable all OpenCL extensions"), std::string::npos);
  // "all" goes back to how a program begins: 1.0 is a double in OpenCL 1.2, and bytes can be written since 1.1.
  const char* kDisableAll = "cl_khr_fp64 : enable\n#pragma OPENCL EXTENSION all : disable";
  run(kDisableAll, 3, true);
  EXPECT_TRUE(extension_is_enabled(ext_cl_khr_fp64));
  run(kDisableAll, 2, true);
  EXPECT_FALSE(extension_is_enabled(ext_cl_khr_fp64));
  EXPECT_TRUE(extension_is_enabled(ext_cl_khr_byte_addressable_store));
  run("cl_khr_byte_addressable_store : disable\n#pragma OPENCL EXTENSION all : disable", 2, true);
  EXPECT_TRUE(extension_is_enabled(ext_cl_khr_byte_addressable_store));
}

} // namespace
