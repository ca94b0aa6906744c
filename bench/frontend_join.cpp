// Several files as one program: time and memory for a function, in programs of 100 to 10,000 of them from two files.
// Both should stay flat.
#include <cstdio>
#include <fstream>
#include <string>

#include "frontend/driver/run.h"
#include "process_cost.h"

// Each function is in one file, and the other one calls it.
static std::string makeFile(int functions, int own, bool isClass) {
  std::string text;
  for (int f = 0; f < functions; ++f) {
    // Function 0 has none before it, so struct s0 points to itself.
    const std::string n = std::to_string(f), before = std::to_string(f ? f - 1 : 0);
    // Both files get every struct in full, with get() in the C++ form; only the bodies of the
    // functions are divided between them.
    text += "struct s" + n + " { int a[4]; struct s" + before + " *next; " +
            (isClass ? "int get() { return a[1]; } " : "") + "};\nint f" + n + "(struct s" + n + " *s, int x)";
    // own is the remainder that a file defines: 1 for odd functions, 0 for even ones. So f3 has
    // its body in the first file and calls f2, which is only declared there and defined in the
    // second.
    if (f % 2 != own) text += ";\n";
    else if (!f) text += " { return x; }\n";
    else
      text += " {\n  for (int i = 0; i < 4; ++i) x += s->a[i];\n  return " +
              std::string(isClass ? "s->get()" : "s->a[1]") + " + f" + before + "(s->next, x);\n}\n";
  }
  return text;
}

int main() {
  const std::string first = "/tmp/bench_join_" + std::to_string(getpid()) + ".c", second = first + ".other";
  for (const bool isClass : {false, true}) {
    // Both files are rewritten for each run, but without joins only the first is read, so half the
    // bodies are missing from the one-file figures.
    const auto run = [&](int functions, bool joins) {
      std::ofstream(first) << makeFile(functions, 1, isClass);
      std::ofstream(second) << makeFile(functions, 0, isClass);
      return measure([&] {
        const char* arguments[] = {"fe", "--opencl=0", "--march=x86-64", "--no_warnings", isClass ? "--c++" : "--c99",
                                   first.c_str()};
        fe::run_request request;
        request.back_end = [](void*) {};
        // The second file goes in through the request, so the argument count stays 6.
        if (joins) request.other_sources = {second};
        return fe::fe_run_compilation_guarded(6, arguments, request);
      });
    };
    // One file and two have baselines of their own, taken again for each language, because the
    // fixed cost may differ.
    const Cost empty = run(1, false), emptyPair = run(1, true);
    for (int functions : {100, 1000, 10000}) {
      const Cost one = run(functions, false), two = run(functions, true);
      printf("%s, %6d functions: one file %6.2f us %6.2f KB each, two files %6.2f us %6.2f KB\n",
             isClass ? "C++" : "C  ", functions, (one.seconds - empty.seconds) / functions * 1e6,
             double(one.kilobytes - empty.kilobytes) / functions, (two.seconds - emptyPair.seconds) / functions * 1e6,
             double(two.kilobytes - emptyPair.kilobytes) / functions);
    }
  }
  unlink(first.c_str());
  unlink(second.c_str());
}
