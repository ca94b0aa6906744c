// Parsing beside `clang-14 -fsyntax-only`: the start-up, with the first overload of each built-in function and with
// all of them; then time and memory for a function, in programs of 100 to 10,000 of them. These should stay flat.
//
// Real programs, too: SOURCES=FILE names a list of them, one a line, options behind tabs.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "frontend/driver/run.h"
#include "process_cost.h"

// Times the front end and clang-14 on the same sources and subtracts what each needs for an empty
// file. The generated programs come in three sizes and yield a cost per function. With a list of
// real programs, the same two baselines serve to compute throughput instead. A negative time from
// a measurement marks a failed run, and the callers check for it before they use the figures.
static std::string makeSource(int functions) {
  std::string text;
  for (int i = 0; i < functions; ++i) {
    std::string n = std::to_string(i);
    text += "int step" + n + "(int a, int b) {\n  int r = 0;\n  for (int k = 0; k < b; k = k + 1) {\n"
            "    if (k < a) r = r + k * b; else r = r - 1;\n  }\n"
            "  switch (r) { case 1: return a; case 2: r = b; break; default: r = " + n + "; }\n  return r;\n}\n"
            "kernel void work" + n + "(global int *p, int n) {\n  int i = n;\n  while (i > 0) { i = i - 1; p[i] = step" + n +
            "(i, n); }\n}\n";
  }
  return text;
}

// Adds up times over all programs that both compilers accept, and keeps the highest memory use of
// each. Index 0 is the front end, 1 is clang-14, in each of the arrays.
static void measureSources(const char* list, const Cost& emptyFrontEnd, const Cost& emptyClang) {
  const std::string preprocessed = "/tmp/bench_parse_" + std::to_string(getpid()) + ".i";
  double megabytes = 0, seconds[2] = {};
  long kilobytes[2] = {};
  int programs = 0, failed = 0;
  std::ifstream lines(list);
  for (std::string line; std::getline(lines, line);) {
    // Starts with one empty word so that back() is valid from the first character on. The line
    // "a.cl", tab, "-DX=1" gives the file in words[0] and the option in words[1]; two tabs in a
    // row give an empty option.
    std::vector<std::string> words(1);
    for (char c : line) {
      if (c == '\t') words.emplace_back();
      else words.back() += c;
    }
    // Puts the line's options behind the fixed ones and the file last. The pointers lead into
    // words, which must stay unchanged until the runs are over.
    auto with = [&](std::vector<const char*> arguments) {
      for (size_t i = 1; i < words.size(); ++i) arguments.push_back(words[i].c_str());
      arguments.push_back(words[0].c_str());
      return arguments;
    };
    const std::string output = "--output=" + preprocessed;
    std::vector<const char*> own = with({"fe", "--no_warnings", "--march=gpu-64", "--support_all_extensions",
                                         "-DNULL=0"});
    std::vector<const char*> other = with({"clang-14", "-w", "-fsyntax-only", "-cl-std=CL1.2", "-target", "spir64",
                                           "-Xclang", "-finclude-default-header", "-DNULL=0"});
    std::vector<const char*> text = own;
    text.insert(text.begin() + 1, {"--preprocess", output.c_str()});
    // execvp finds the end of its list by a null pointer, while the front end is given a count.
    other.push_back(nullptr);
    const Cost costs[] = {measure([&] { return fe::fe_run_compilation_guarded(int(own.size()), own.data()); }),
                          measure([&] { return execvp("clang-14", const_cast<char**>(other.data())); })};
    // A program that either one refuses counts for neither, so both speeds refer to the same text.
    if (costs[0].seconds < 0 || costs[1].seconds < 0) { ++failed; continue; }
    // This run only makes the text whose size is wanted, and its time isn't counted.
    measure([&] { return fe::fe_run_compilation_guarded(int(text.size()), text.data()); });
    // Opened at its end, the file reports its size as the position.
    megabytes += double(std::ifstream(preprocessed, std::ios::ate).tellg()) / 1e6;
    ++programs;
    const Cost* empty[] = {&emptyFrontEnd, &emptyClang};
    for (int i : {0, 1}) {
      seconds[i] += costs[i].seconds - empty[i]->seconds;
      kilobytes[i] = std::max(kilobytes[i], costs[i].kilobytes);
    }
  }
  unlink(preprocessed.c_str());
  printf("%d real programs, %.1f MB preprocessed (%d others refused)\n", programs, megabytes, failed);
  for (int i : {0, 1})
    printf("%-10s %6.1f MB/s, at most %ld MB\n", i ? "clang-14" : "front end", megabytes / seconds[i],
           kilobytes[i] / 1024);
}

int main() {
  std::string source = "/tmp/bench_parse_" + std::to_string(getpid()) + ".cl";
  auto frontEnd = [&] {
    const char* arguments[] = {"fe", "--no_warnings", source.c_str()};
    return fe::fe_run_compilation_guarded(3, arguments);
  };
  auto clang = [&] {
    return execlp("clang-14", "clang-14", "-fsyntax-only", "-cl-std=CL1.2", "-target", "spir", source.c_str(), nullptr);
  };
  std::ofstream(source) << "";
  Cost emptyFrontEnd = measure(frontEnd), emptyClang = measure(clang);
  // Needs the source to be still empty, so it comes before the loop that overwrites it.
  Cost allTables = measure([&] {
    const char* arguments[] = {"fe", "--no_lazy_builtin", source.c_str()};
    return fe::fe_run_compilation_guarded(3, arguments);
  });
  printf("start-up   %.1f ms, with every overload %.1f ms; clang-14 %.1f ms\n", emptyFrontEnd.seconds * 1e3,
         allTables.seconds * 1e3, emptyClang.seconds * 1e3);
  for (int functions : {100, 1000, 10000}) {
    // Each round of makeSource writes two functions, a step and a kernel that calls it: 100
    // functions are 50 rounds.
    std::ofstream(source) << makeSource(functions / 2);
    Cost own = measure(frontEnd), other = measure(clang);
    auto print = [&](const char* name, const Cost& cost, const Cost& empty) {
      if (cost.seconds < 0) printf("%-10s %5d functions: fails\n", name, functions);
      else printf("%-10s %5d functions: %6.1f us, %5.1f KB each\n", name, functions,
                  (cost.seconds - empty.seconds) / functions * 1e6, double(cost.kilobytes - empty.kilobytes) / functions);
    };
    print("front end", own, emptyFrontEnd);
    print("clang-14", other, emptyClang);
  }
  unlink(source.c_str());
  if (const char* list = getenv("SOURCES")) measureSources(list, emptyFrontEnd, emptyClang);
}
