// C++ beside `clang-14 -fsyntax-only`: time for a member, in classes of 10 to 10,000 of them, and for a call into a set
// of 1 to 1,000 functions, and for an instance of a template that has 100 to 100,000. Members and instances should stay
// flat; a call looks at each function of its set.
#include <cstdio>
#include <fstream>
#include <string>

#include "frontend/driver/run.h"
#include "process_cost.h"

static std::string makeClasses(int members, int all) {
  std::string text;
  for (int c = 0; c < all / members; ++c) {
    const std::string name = "C" + std::to_string(c);
    text += "struct " + name + " {\n";
    for (int m = 0; m < members / 2; ++m) {
      const std::string n = std::to_string(m);
      text += "  int a" + n + ";\n  int f" + n + "(int x) { return a" + n + " + x; }\n";
    }
    text += "};\nint use(" + name + " &c) { return c.f" + std::to_string(members / 2 - 1) + "(1); }\n";
  }
  return text;
}

// Each takes another class, the last one an int as well.
static std::string makeCalls(int functions, int calls) {
  std::string text;
  for (int f = 0; f < functions; ++f) {
    const std::string n = std::to_string(f);
    text += "struct S" + n + " { int x; };\nint f(const S" + n + " &, int);\n";
  }
  text += "int g(S0 &s, int r) {\n";
  for (int c = 0; c < calls; ++c) text += "  r = r + f(s, r);\n";
  return text + "  return r;\n}\n";
}

static std::string makeInstances(bool ofFunction, int count) {
  std::string text = ofFunction ? "template <int N> int f(int x) { return x + N; }\n"
                                : "template <int N> struct A { char c[N + 1]; int f() { return N; } };\n";
  text += "int use() {\n  int r = 0;\n";
  for (int i = 0; i < count; ++i) {
    const std::string n = std::to_string(i);
    text += ofFunction ? "  r += f<" + n + ">(r);\n" : "  r += sizeof(A<" + n + ">);\n";
  }
  return text + "  return r;\n}\n";
}

int main() {
  const std::string source = "/tmp/bench_cplusplus_" + std::to_string(getpid()) + ".cpp";
  auto frontEnd = [&] {
    const char* arguments[] = {"fe", "--opencl=0", "--c++", "--no_warnings", source.c_str()};
    return fe::fe_run_compilation_guarded(5, arguments);
  };
  auto clang = [&] {
    return execlp("clang-14", "clang-14", "-fsyntax-only", "-w", "-std=gnu++98", "-m32", source.c_str(), nullptr);
  };
  std::ofstream(source) << "";
  const Cost emptyFrontEnd = measure(frontEnd), emptyClang = measure(clang);
  auto compare = [&](const std::string& text, int count, const char* what) {
    std::ofstream(source) << text;
    const Cost own = measure(frontEnd), other = measure(clang);
    printf("%-32s front end %6.2f us, clang-14 %6.2f us\n", what, (own.seconds - emptyFrontEnd.seconds) / count * 1e6,
           (other.seconds - emptyClang.seconds) / count * 1e6);
  };
  constexpr int kMembers = 20000, kCalls = 2000;
  for (int members : {10, 100, 1000, 10000})
    compare(makeClasses(members, kMembers), kMembers, ("a member of " + std::to_string(members)).c_str());
  for (int functions : {1, 10, 100, 1000})
    compare(makeCalls(functions, kCalls), kCalls, ("a call, set of " + std::to_string(functions)).c_str());
  for (int count : {100, 1000, 10000, 100000}) {
    compare(makeInstances(false, count), count, ("a class of " + std::to_string(count)).c_str());
    compare(makeInstances(true, count), count, ("a function of " + std::to_string(count)).c_str());
  }
  unlink(source.c_str());
}
