// A program of 100 functions behind 1 MB of headers: read as text, and with a precompiled header, which should take at
// most half the time.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

#include "frontend/driver/run.h"
#include "process_cost.h"

// Writes a large header and a small program that includes it, then compiles the program with the
// header as text and with it precompiled. The precompiled file is made once, by a run on the same
// source, and has to exist before the runs that use it. Each way keeps its fastest time of ten,
// and the two are printed with their ratio. The files share a base name with the process id in it,
// by which they are deleted at the end.
static std::string makeHeader() {
  std::string text;
  // The shift binds tighter than the comparison, so parts are added until the text has at least
  // 1,048,576 bytes.
  for (int i = 0; text.size() < 1 << 20; ++i) {
    const std::string n = std::to_string(i);
    text += "/* Part " + n + ": what others need to know of it. */\n#define LIMIT_" + n + " (" + n + " * 4 + 1)\n"
            "#define CLAMP_" + n + "(x) ((x) > LIMIT_" + n + " ? LIMIT_" + n + " : (x))\n"
            "typedef struct part_" + n + " { int size; float4 at; struct part_" + n + " *next; } part_" + n + ";\n"
            "enum kind_" + n + " { FIRST_" + n + ", SECOND_" + n + " = 7 };\n"
            "int measure_" + n + "(const part_" + n + " *part, int count);\n"
            "float4 place_" + n + "(part_" + n + " part);\n";
    if (i % 4 == 0)
      text += "static inline int size_" + n + "(const part_" + n + " *part) {\n  int sum = 0;\n"
              "  for (; part; part = part->next) sum += CLAMP_" + n + "(part->size);\n  return sum;\n}\n";
  }
  return text;
}

int main() {
  const std::string base = "/tmp/bench_pch_" + std::to_string(getpid()), source = base + ".cl";
  std::ofstream(base + ".h") << makeHeader();
  std::string program = "#include \"" + base + ".h\"\n";
  // Function i uses the type, prototype and macro of part i, so the header must have at least 100
  // parts.
  for (int i = 0; i < 100; ++i) {
    const std::string n = std::to_string(i);
    program += "int step_" + n + "(part_" + n + " *p, int n) {\n  int r = 0;\n"
               "  for (int k = 0; k < n; ++k) r += measure_" + n + "(p, k) * CLAMP_" + n + "(k);\n  return r;\n}\n";
  }
  std::ofstream(source) << program;
  const auto run = [&](const std::string& option) {
    std::vector<const char*> arguments{"fe", "--no_warnings", "--no_pch_messages", source.c_str()};
    // The option goes right behind the program name; an empty one means plain text and adds no
    // argument.
    if (!option.empty()) arguments.insert(arguments.begin() + 1, option.c_str());
    return fe::fe_run_compilation_guarded(int(arguments.size()), arguments.data());
  };
  const Cost making = measure([&] { return run("--create_pch=" + base + ".pch"); });
  // The huge start value lets the first run replace it.
  Cost text{1e9, 0}, precompiled{1e9, 0};
  for (int i = 0; i < 10; ++i) {         // by turns, so that what else the machine does slows both
    text.seconds = std::min(text.seconds, measure([&] { return run(""); }).seconds);
    const Cost with_file = measure([&] { return run("--use_pch=" + base + ".pch"); });
    precompiled.seconds = std::min(precompiled.seconds, with_file.seconds);
  }
  printf("1 MB of headers: as text %.1f ms, precompiled %.1f ms (%.0f %%); making the file %.1f ms, %.1f MB\n",
         text.seconds * 1e3, precompiled.seconds * 1e3, precompiled.seconds / text.seconds * 100, making.seconds * 1e3,
         double(std::ifstream(base + ".pch", std::ios::ate).tellg()) / 1e6);
  for (const char* suffix : {".h", ".cl", ".pch"}) unlink((base + suffix).c_str());
}
