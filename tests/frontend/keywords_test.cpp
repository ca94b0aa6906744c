// Which words are keywords in which dialect.
#include <sstream>

#include "fixture.h"
#include "frontend/driver/command_line.h"
#include "frontend/lexer/token.h"
#include "frontend/symbols/symbol_entry.h"

using namespace fe;

namespace {

TEST(Keywords, ByDialect) {
  const struct { const char *option, *keywords, *others; } cases[] = {
    {"--opencl=1.2", "half kernel __kernel vec_step __generic inline restrict typeof __typeof__ asm _Bool", "double pipe class bool __int32 wchar_t"},
    {"--opencl=2.0", "pipe vec_step", "double"},
    {"--opencl=1.0", "half", "vec_step pipe"},
    {"--opencl=0", "double", "kernel vec_step half"},
    {"--clang", "double", ""},
    {"--no_nonstd_gnu_keywords", "__typeof __typeof__ __const__", "typeof"},
    {"--strict", "inline __alignof__ _Complex __attribute__", "asm __typeof __const"},
    {"--microsoft", "__int64 _cdecl __asm __wchar_t", "__typeof asm wchar_t default"},
    {"--c++", "class new operator true and this __decltype", "decltype nullptr"},
    {"--c++11", "decltype nullptr static_assert", "__int32"},
    {"--old_c", "asm", "const volatile signed inline _Bool"},
  };
  for (const auto& c : cases) {
    reset_run_state();
    const char* arguments[] = {"fe", c.option, "k.cl"};
    process_command_line(3, arguments);
    derive_target_configuration();
    keyword_init();
    auto check = [&](const char* words, bool expected) {
      std::istringstream in(words);
      for (std::string word; in >> word;) {
        symbol_header* header;
        symbol* s = find_symbol(word.c_str(), word.size(), header);
        if (s && s->keyword == tok_unimplemented) s = nullptr;
        EXPECT_EQ(s != nullptr, expected) << word << " with " << c.option;
        EXPECT_TRUE(!s || !s->next_homonym) << word << " entered twice with " << c.option;
      }
    };
    check(c.keywords, true);
    check(c.others, false);
  }
  reset_run_state();
}

} // namespace
