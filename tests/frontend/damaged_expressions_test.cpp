// Whatever stands in a statement, the next one is read as it should be.
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <random>

#include "frontend/driver/run.h"
#include "random_cases.h"

namespace {

const char* const kTokens[] = {
    "i", "i", "u", "f", "p", "q", "v", "s", "a", "g", "h", "undeclared", "1", "0", "2.5f", "1L", "'c'", "\"text\"", "(", ")", "(", ")", "[", "]",
    "+", "-", "*", "/", "%", "&", "|", "^", "~", "!", "<<", ">>", "<", ">", "<=", ">=", "==", "!=", "&&", "||", "?", ":", ",", "=", "+=", "<<=",
    "++", "--", ".", "->", "x", "xy", "hi", "s0", "sizeof", "(int)", "(float4)", "(global int *)", "int", "float4", "struct", "if", "return", "for",
    "max(", "f(", "a[", "vec_step", "const", "global", "...", "#", "@"};
const char* const kStatements[] = {
    "i = p[i + 1] * (u >> 3) - sizeof(int)", "v.xy = (float2)(f, 1.0f) + v.hi", "q = i < 3 ? q + 1 : &s.m", "a[i++] += g(max(i, 2), f) & ~u",
    "s.m = *q--, f = -f", "return", "i = v.x == f || (!i && a[2] != 7)"};

std::string damaged(std::mt19937& random) {
  auto pick = [&](uint32_t n) { return uint32_t(random() % n); };
  std::string text;
  if (pick(2)) {                                         // noise
    for (uint32_t n = pick(12) + 1; n; --n) text += std::string(kTokens[pick(std::size(kTokens))]) + " ";
    return text;
  }
  text = kStatements[pick(std::size(kStatements))];
  for (uint32_t n = pick(3) + 1; n; --n) {               // a true statement with pieces lost, doubled or exchanged
    size_t at = pick(uint32_t(text.size())), length = 1 + pick(4);
    switch (pick(3)) {
      case 0: text.erase(at, length); break;
      case 1: text.insert(at, text.substr(at, length)); break;
      default: text.insert(at, std::string(" ") + kTokens[pick(std::size(kTokens))] + " ");
    }
    if (text.empty()) text = "i";
  }
  return text;
}

TEST(DamagedExpressions, NextStatementIsRead) {
  const RandomCases programs(75);                       // of 20 statements each
  std::string name = "/tmp/damaged_" + std::to_string(getpid()) + ".cl", file_option = "--error_output=" + name + ".txt";
  uint32_t missed = 0;
  std::string all;
  for (uint32_t seed : programs) {
    std::mt19937 random(seed);
    std::vector<std::string> texts;
    {
      std::ofstream source(name);
      source << "struct S { int m; float4 w; }; int g(int, float); float h(void);\n";
      for (int i = 0; i < 20; ++i) {
        texts.push_back(damaged(random));
        source << "void f" << i << "(int i, uint u, float f, global int *p, int *q, float4 v, struct S s) { int a[4];\n" << texts.back() << ";\nmarker" << i << " = 1; }\n";
      }
    }
    const char* arguments[] = {"fe", "--no_warnings", "--error_limit=10000", file_option.c_str(), name.c_str()};
    int code = fe::fe_run_compilation_guarded(5, arguments);
    EXPECT_EQ(code, 2);
    std::ifstream report(name + ".txt");
    std::string messages((std::istreambuf_iterator<char>(report)), {});
    for (int i = 0; i < 20; ++i) {
      if (messages.find("identifier \"marker" + std::to_string(i) + "\" is undefined") != std::string::npos) continue;
      ++missed;
      all += texts[i] + "\n";
    }
  }
  EXPECT_LE(missed, 1 + programs.count() / 5) << all;
  unlink(name.c_str());
  unlink((name + ".txt").c_str());
}

} // namespace
