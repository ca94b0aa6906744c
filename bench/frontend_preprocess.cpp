// The front end's speed beside clang-14's: preprocessing a source full of declarations, comments and macro
// calls; and generated programs, whose names differ in a few characters only.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "frontend/driver/run.h"

// Measures megabytes of source per second for the front end, called in this process, and for
// clang-14, started through a shell, whose start-up therefore counts in its time. Three texts take
// turns in one source file: mixed declarations and macro calls, many macros, and many enumerators.
// Each is written before the pair of measurements that reads it. The first two are preprocessed,
// the third goes through the front end without that option and through clang's syntax check.
static std::string makeSource() {
  std::string text = "#define SCALE(x, n) ((x) * FACTOR(n))\n#define FACTOR(n) (1 << (n))\n";
  for (int i = 0; text.size() < 10'000'000; ++i) {
    std::string n = std::to_string(i);
    text += "/* Step " + n + ": scales a row\n * and keeps its sum. */\n#if " + n + " % 3 == 0 && defined(SCALE)\n"
            "static float step" + n + "(float4 value, int index) {\n  float sum = value.x + value.y * 0.5f; // the first two\n"
            "  return SCALE(sum, " + n + ") + SCALE(index, SCALE(1, 2));\n}\n#else\nint unused" + n + " = " + n + ";\n#endif\n";
  }
  return text;
}

// 100,000 names of 12 characters, defined by lines that begin and end like the arguments say, and then used.
static std::string makeNames(const char* head, const char* define, const char* end, const char* foot) {
  std::string definitions = head, uses = foot;
  for (int i = 0; i < 100'000; ++i) {
    // Gives a digit of i in base 47 as a letter: 0 to 25 are A to Z, and from 26 on 6 more skips
    // the characters between Z and a, so 26 is a and 46 is u. Three digits tell 103,823 names
    // apart, enough for 100,000.
    auto letter = [&](int place) { return char('A' + i / place % 47 + (i / place % 47 > 25 ? 6 : 0)); };
    std::string name = std::string("abc") + letter(1) + letter(47) + "def" + letter(47 * 47) + "ghi";
    // A head means that an enum is open, whose entries need commas; macro definitions must not
    // have them.
    definitions += define + name + end + std::to_string(i) + (*head ? ",\n" : "\n");
    uses += name + ",\n";
  }
  // The foot, first in uses, closes the enum if there is one and opens the array that this brace
  // ends.
  return definitions + uses + "};\n";
}

template <class F> static void measure(const char* name, size_t size, F run) {
  double best = 1e9;
  for (int i = 0; i < 3; ++i) {
    auto start = std::chrono::steady_clock::now();
    // One failed run ends the measurement without a speed.
    if (run() != 0) return (void)printf("%-28s fails\n", name);
    best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
  printf("%-28s %6.1f MB/s\n", name, double(size) / best / 1e6);
}

int main() {
  std::string source = "/tmp/bench_preprocess_" + std::to_string(getpid()) + ".c", output = source + ".i";
  std::string text = makeSource();
  std::ofstream(source) << text;
  measure("front end: preprocess", text.size(), [&] {
    std::string option = "--output=" + output;
    const char* arguments[] = {"fe", "--preprocess", option.c_str(), source.c_str()};
    return fe::fe_run_compilation_guarded(4, arguments);
  });
  measure("clang-14 -E", text.size(), [&] { return system(("clang-14 -E -o " + output + " " + source).c_str()); });

  text = makeNames("", "#define ", " ", "int values[] = {\n");
  std::ofstream(source) << text;
  measure("front end: 100,000 macros", text.size(), [&] {
    std::string option = "--output=" + output;
    const char* arguments[] = {"fe", "--preprocess", option.c_str(), source.c_str()};
    return fe::fe_run_compilation_guarded(4, arguments);
  });
  measure("clang-14 -E", text.size(), [&] { return system(("clang-14 -E -o " + output + " " + source).c_str()); });

  text = makeNames("enum names {\n", "", " = ", "};\nconstant int values[] = {\n");
  std::ofstream(source) << text;
  measure("front end: 100,000 enumerators", text.size(), [&] {
    const char* arguments[] = {"fe", source.c_str()};
    return fe::fe_run_compilation_guarded(2, arguments);
  });
  // The file is named .c, so -xcl has to say that it is OpenCL, which the constant qualifier
  // needs.
  measure("clang-14 -fsyntax-only", text.size(), [&] { return system(("clang-14 -xcl -fsyntax-only " + source).c_str()); });
  unlink(source.c_str());
  unlink(output.c_str());
}
