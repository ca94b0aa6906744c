// Programs of several files of which one is damaged.
#include <fstream>
#include <random>

#include "compiled.h"
#include "frontend/c_text/c_gen.h"
#include "random_cases.h"

namespace {

// Both files have the head. Each has what the other one needs.
struct Program { std::vector<const char*> options; const char *head, *first, *second; };
const Program kPrograms[] = {
    {{"--c99"},
     "struct node { struct node *next; union { int i; float f; } value; unsigned low : 3, : 2, high : 4; };\n"
     "typedef struct { int x, y; } point; enum colour { red, green = 5 }; extern point where; struct later;\n"
     "int sum(struct node *n, enum colour c); struct later *made(int); static int twice(int x) { return 2 * x; }\n",
     "int f(int x) { struct node n = {0, {x}, 1, 2}; where.x += green; return sum(&n, red) + twice(where.y) + "
     "!made(x); }",
     "struct later { double d; struct node n; } only; point where = {11, 3}; static int count = 2;\n"
     "int sum(struct node *n, enum colour c) { int s = c + ++count; for (; n; n = n->next) s += n->high; return s; }\n"
     "struct later *made(int x) { struct own { int a; } o = {x}; only.n.value.i = twice(o.a); return &only; }"},
    {{"--c++", "--exceptions"},
     "template <class T> struct Box { static int n; T v; Box(T x) : v(x) { ++n; } ~Box() { --n; } T get() { return v; "
     "} };\n"
     "template <class T> int Box<T>::n = 0; namespace N { struct P { int x; friend int two(P) { return 2; } }; }\n"
     "struct Shape { int a; Shape(int x) : a(x) {} virtual ~Shape() {} virtual int area() { return a; } };\n"
     "inline int local(int x) { struct L { int y; L(int z) : y(z) {} int g() { return y; } }; return L(x).g(); }\n"
     "namespace { int own(int x) { static int c; return x + ++c; } } Shape *make(int); enum { limit = 100 };\n",
     "static Box<int> all(1); int f(int x) { Box<int> b(x); N::P p = {x}; try { return make(x)->area() + two(p) + "
     "b.get(); }\n"
     "catch (int e) { return own(e) + limit; } }",
     "struct Cube : virtual Shape { Box<char> c; Cube(int x) : Shape(x), c('a') {} int area() { return Shape::area() * "
     "2; } };\n"
     "Shape *make(int x) { static Cube c(local(x)); if (own(x) > 3) throw x; c.a = Box<int>::n; return &c; }"}};

// Nothing crashes, and what still compiles is written down.
TEST(JoinedPrograms, Damaged) {
  const std::string output = "/tmp/joined_" + std::to_string(getpid()) + ".c", other = output + ".other";
  for (const Program& program : kPrograms) {
    int written = 0;
    const RandomCases cases(150);
    for (uint32_t seed : cases) {
      std::mt19937 random(seed);
      const auto pick = [&](size_t n) { return size_t(random() % n); };
      std::string texts[] = {program.head + std::string(program.first), program.head + std::string(program.second)};
      std::string& damaged = texts[pick(2)];
      for (size_t n = pick(3); n; --n) {
        const size_t at = pick(damaged.size()), length = 1 + pick(3), from = pick(damaged.size());
        switch (pick(3)) {
          case 0: damaged.erase(at, length); break;
          case 1: damaged.insert(at, damaged.substr(at, length)); break;
          default: damaged.replace(at, length, damaged.substr(from, length));
        }
      }
      std::ofstream(other) << texts[1];
      fe::run_request request;
      request.back_end = fe::c_gen_back_end;
      request.other_sources = {other};
      std::vector<const char*> options = program.options;
      options.insert(options.end(), {"--no_warnings", "--opencl=0", "--march=x86-64", "-o", output.c_str()});
      const Outcome outcome = compile(texts[0], options, request);
      EXPECT_TRUE(outcome.code == 0 || outcome.code == 2) << seed << texts[0] << "\n---\n" << texts[1] << outcome.text;
      written += !outcome.code;
    }
    EXPECT_GT(written, cases.areMany() ? 20 : 0);
  }
  unlink(output.c_str());
  unlink(other.c_str());
}

} // namespace
