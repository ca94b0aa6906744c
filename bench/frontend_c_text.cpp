// Programs as C text: time and memory for a function, in programs of 100 to 10,000 of them. Both should stay flat.
#include <cstdio>
#include <fstream>
#include <string>

#include "frontend/c_text/c_gen.h"
#include "frontend/driver/run.h"
#include "process_cost.h"

// Generates C programs of growing size and compiles each twice, with a back end that does nothing
// and with the one that writes C text. The first run gives the cost of reading, the difference
// between the two what the text adds. A program of one function, measured both ways beforehand,
// supplies the fixed cost to subtract. The runs share one source path, so a program must be
// written before the measurements that read it.
static std::string makeProgram(int functions) {
  std::string text = "struct item { int key; struct item *next; };\n";
  for (int f = 0; f < functions; ++f) {
    const std::string n = std::to_string(f);
    text += "struct s" + n + " { int a[4]; struct item i; };\nint count" + n + " = " + n + ";\n";
    text += "int f" + n + "(struct s" + n + " *s, int x) {\n  int sum = 0;\n  for (int i = 0; i < 4; ++i) {\n";
    text += "    struct item *p = s->i.next;\n    while (p && p->key != x + i) p = p->next;\n";
    text += "    sum += p ? s->a[i] * x : count" + n + "++;\n  }\n";
    // Each function calls the one before it, which is already defined, so no prototypes are
    // needed; f0 ends the chain.
    text += f ? "  return sum + f" + std::to_string(f - 1) + "(0, x - 1);\n}\n" : "  return sum;\n}\n";
  }
  return text;
}

int main() {
  const std::string source = "/tmp/bench_c_text_" + std::to_string(getpid()) + ".c";
  const std::string output = source + ".text";
  const auto run = [&](void (*backEnd)(void*)) {
    return measure([&] {
      const char* arguments[] = {"fe", "--opencl=0", "--march=x86-64", "--no_warnings",
                                 "-o", output.c_str(),  source.c_str()};
      fe::run_request request;
      request.back_end = backEnd;
      return fe::fe_run_compilation_guarded(7, arguments, request);
    });
  };
  std::ofstream(source) << makeProgram(1);
  const Cost emptyRead = run([](void*) {}), emptyText = run(fe::c_gen_back_end);
  for (int functions : {100, 1000, 10000}) {
    std::ofstream(source) << makeProgram(functions);
    const Cost read = run([](void*) {}), text = run(fe::c_gen_back_end);
    // If reading grows by 20 ms over its baseline and the text run by 30 ms over its own, 10 ms
    // are the text's: 100 us each for 100 functions.
    printf("%6d functions: reading %6.2f us %6.2f KB, text %6.2f us %6.2f KB more each\n", functions,
           (read.seconds - emptyRead.seconds) / functions * 1e6,
           double(read.kilobytes - emptyRead.kilobytes) / functions,
           (text.seconds - emptyText.seconds - read.seconds + emptyRead.seconds) / functions * 1e6,
           double(text.kilobytes - emptyText.kilobytes - read.kilobytes + emptyRead.kilobytes) / functions);
  }
  unlink(source.c_str());
  unlink(output.c_str());
}
