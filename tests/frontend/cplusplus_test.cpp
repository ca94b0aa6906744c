// C++ programs.
#include "frontend/compiled.h"

namespace {

// Each construct that isn't built yet is named once, and nothing else is said of the program.
TEST(CPlusPlus, MarksOfWhatIsToBeBuilt) {
  static const struct { const char *source, *what; std::vector<const char*> options = {"--opencl=0", "--c++"}; } cases[] = {
      {"template <class T> T f(T x) { if (x) return x; return x; }", "templates"},
      {"namespace N { int a; void f() { a = 1; } }", "namespaces"},
      {"using namespace N;", "using-declarations"},
      {"int f() { return N::x + 1; }", "qualified names"},
      {"int i, &r = i; int f() { r = 2; return r; }", "references"},
      {"struct B { int b; }; struct D : B { int d; };", "base classes"},
      {"struct S { int get() const { return x; } int x; }; int f(struct S s) { return s.get() + s.x; }", "member functions"},
      {"struct S { S(int y) : x(y) { x = 2; } int x; };", "constructors"},
      {"struct S { ~S() {} };", "destructors"},
      {"struct S { virtual int f(); int x; };", "virtual"},
      {"struct S { static int x; };", "static data members"},
      {"class C { int x; public: int y; }; int f(C c) { return c.x + c.y; }", "members that aren't public"},
      {"struct S { int x; }; S operator+(S a, S b) { a.x += b.x; return a; }", "operator functions"},
      {"int f(int); int f(float);", "overloaded functions"},
      {"int f(int a, int b = 3) { return a + b; }", "default arguments"},
      {"int *f() { return new int; }", "new"},
      {"void f() { throw 1; }", "throw"},
      {"void f() throw (int);", "exception specifications"},
      {"int f(int x) { try { x = 1; } catch (int y) { x = y; } catch (...) { } int z = x; return z; }", "try"},
      {"int f(float x) { return static_cast<int>(x) + 1; }", "static_cast"},
      {"int f(float x) { return int(x) + 1; }", "functional casts"},
      {"int f(int x) { if (int y = x) return 1; return 0; }", "declarations in conditions"},
      {"int f() { auto g = [](int x) { return x + 1; }; return 1; }", "closures", {"--opencl=0", "--c++11"}},
      {"int f() { auto x = 1; return x; }", "auto", {"--opencl=0", "--c++11"}},
      {"extern \"C\" { int f(int x); }", "linkage specifications"},
  };
  for (const auto& c : cases) {
    std::vector<const char*> options = c.options;
    options.push_back("--no_wrap_diagnostics");
    Outcome outcome = compile(c.source, options);
    EXPECT_EQ(outcome.messages, "1:2364") << c.source << "\n" << outcome.text;
    EXPECT_NE(outcome.text.find("not supported: " + std::string(c.what) + "\n"), std::string::npos) << outcome.text;
  }
}

TEST(CPlusPlus, NamesOfTypes) {
  std::vector<Case> cases = {
      {"struct S { int a; enum { n = 3 }; int b[n]; S *next; }; S s; enum E { e }; E g(S x) { x.next = &s; return e; }", ""},
      {"typedef struct S { int a; } S; S s;", ""},
      {"struct stat { int x; }; int stat(struct stat *s) { return s->x; } int f(struct stat *s) { return stat(s); }", ""},
      {"int stat(int); struct stat { int x; }; int f() { struct stat s = {1}; return stat(s.x); }", ""},
      {"struct S {};\ntypedef int S;\nunion S { int a; };", "2:259 3:472"},
      {"int f() { int x = 1; x = 2; for (int i = 0; i < 3; i++) x += i; bool b = true; int y = b; return x + y; }", ""},
      {"int f() { return 1; }\nint g() { return f(1); }", "2:142"},
  };
  for (Case& c : cases) c.options = {"--opencl=0", "--c++"};
  check(cases);
}

} // namespace
