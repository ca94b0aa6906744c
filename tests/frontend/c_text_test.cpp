// C text of what isn't quite a program.
#include "frontend/c_text/c_gen.h"

#include <random>

#include "compiled.h"
#include "random_cases.h"

namespace {

const char kProgram[] =
    "struct pair { int a : 5, b : 12; struct { char c; int d[3]; }; union { int *p; float f; }; } pairs[3] = {{1, 2}, "
    "{.d[1] = 3}};\n"
    "enum color { red, green = 5 }; typedef struct pair *link; extern int g(int, ...); static const char text[] = "
    "\"a\\n\";\n"
    "int f(int n, link p) { static int k = 3; int a[4] = {n, [2] = k}; enum color c = green; link q = &(struct "
    "pair){n};\n"
    "  again: switch (n) { case 1 ... 3: k = ({ int s = n; s * 2; }); default: break; }\n"
    "  for (int i = 0; i < n; ++i) { struct pair s = *p; a[i & 3] += s.d[1] ? s.a : g(i, s, 2.5f, \"x\"); if (i == 2) "
    "continue; }\n"
    "  do { n -= p->b; if (n == c) goto again; } while (n > 0 && !(q == p)); return a[1] + (n ?: k) + "
    "(int)(long)&text[1]; }\n";

// Pieces are lost, doubled or exchanged. What still compiles is written down; nothing crashes.
TEST(CText, DamagedPrograms) {
  const std::string output = "/tmp/c_text_" + std::to_string(getpid()) + ".c";
  int written = 0;
  const RandomCases cases(300);
  for (uint32_t seed : cases) {
    std::mt19937 random(seed);
    const auto pick = [&](size_t n) { return size_t(random() % n); };
    std::string source = kProgram;
    for (size_t n = pick(3) + 1; n; --n) {
      const size_t at = pick(source.size()), length = 1 + pick(3), from = pick(source.size());
      switch (pick(3)) {
        case 0: source.erase(at, length); break;
        case 1: source.insert(at, source.substr(at, length)); break;
        default: source.replace(at, length, source.substr(from, length));
      }
    }
    fe::run_request request;
    request.back_end = fe::c_gen_back_end;
    const Outcome outcome =
        compile(source, {"--no_warnings", "--opencl=0", "--march=x86-64", "-o", output.c_str()}, request);
    EXPECT_TRUE(outcome.code == 0 || outcome.code == 2) << source << outcome.text;
    written += !outcome.code;
  }
  unlink(output.c_str());
  if (cases.areMany()) { EXPECT_GT(written, 20); }
}

TEST(CText, TheFileMustBeWritable) {
  fe::run_request request;
  request.back_end = fe::c_gen_back_end;
  const Outcome outcome = compile("int x;", {"--opencl=0", "-o", "/no/such/folder/x"}, request);
  EXPECT_EQ(outcome.code, 4);
  EXPECT_NE(outcome.text.find("#1699"), std::string::npos) << outcome.text;
}

} // namespace
