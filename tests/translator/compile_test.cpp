// The way in: command lines, and compiles of several threads.
#include "translator/compile.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <thread>

// These tests drive the compiler through its command line and judge it by the text of the module
// that it returns. Most go through moduleOf, which compiles a source under a path of its own and
// gives the module, or the word "failed" for a nonzero status. With isInFile false the path is
// only named on the command line, and the source goes in by pointer.
static std::string moduleOf(const std::string& source, const std::string& options = "",
                            bool isInFile = true) {
  // Atomic, because one test calls this from eight threads, and two of them must not share a path.
  static std::atomic<int> number;
  const std::string path = "/tmp/translator-" + std::to_string(getpid()) + "-" + std::to_string(number++) + ".cl";
  if (isInFile) std::ofstream(path) << source;
  std::string text;
  const int status =
      tav2llvmCompile("vuz --emit=llvm --march=x86-64 --error_output " + path + ".log " + options + " " + path, text,
                      nullptr, isInFile ? nullptr : &source);
  unlink(path.c_str());
  unlink((path + ".log").c_str());
  return status ? "failed" : text;
}

TEST(Compile, CommandLinesAreSplitAsShellsDo) {
  const std::vector<std::string> expected = {"a", "-DX=\"1 2\"", "b\\c d", "", "e\\"};
  // A backslash with nothing after it stays, so the last word is e\, and a pair of empty quotes
  // still makes a word.
  EXPECT_EQ(splitCommandLine("a  -DX=\\\"\"1 2\"\\\"\t\"b\\\\c d\" \"\" e\\"), expected);
  EXPECT_TRUE(splitCommandLine(" \t").empty());
}

TEST(Compile, OptionsBetweenMarkersAreForReadersOfTheModule) {
  const tav2llvm::OclOption options("a --zor-options-begin -w -cl-mad-enable --zor-options-end b");
  EXPECT_EQ(options.frontEndCommandLine, "a  b");
  EXPECT_EQ(options.embeddedOptions, " -w -cl-mad-enable ");
  EXPECT_EQ(options.openclOptionList, (std::vector<std::string>{"-cl-mad-enable", "-w"}));
  // No marker, a begin without an end, and an end before its begin: each leaves the command line
  // as it was.
  for (const char* text : {"a b", "a --zor-options-begin -w", "a --zor-options-end -w --zor-options-begin"})
    EXPECT_EQ(tav2llvm::OclOption(text).frontEndCommandLine, text);
}

TEST(Compile, AllOptionsCount) {
  std::string options, sum = "0";
  for (int i = 0; i < 300; ++i) {
    options += "-DM" + std::to_string(i) + "=" + std::to_string(i) + " ";
    sum += " + M" + std::to_string(i);
  }
  // 0 + 1 + ... + 299 = 299 * 300 / 2 = 44850, so one lost or garbled macro changes the sum or
  // fails the compile.
  EXPECT_NE(moduleOf("int f(void) { return " + sum + "; }", options).find("store i32 44850"), std::string::npos);
}

TEST(Compile, ASourceInNoFileCanDoWhatFilesCan) {
  // The source includes itself: the first pass defines AGAIN, so the inner one takes the #else
  // branch and declares times before f uses it.
  const char* source = "#ifndef AGAIN\n#define AGAIN\n#include __FILE__\n"
                       "int f(int x) {\n#pragma unroll\n  for (int i = 0; i < times; ++i) x *= x;\n  return x;\n}\n"
                       "#else\nenum { times = sizeof __TIMESTAMP__ };\n#endif\n";
  const std::string text = moduleOf(source, "-g", false);
  EXPECT_EQ(moduleOf(source, "-g", false), text);  // whatever the command line calls it
  EXPECT_NE(text.find("!DIFile(filename: \"kernel.cl\""), std::string::npos) << text;
  // __TIMESTAMP__ is a string of 24 characters, and sizeof counts the terminating zero: 25.
  EXPECT_NE(text.find("icmp slt i32 %tmp, 25"), std::string::npos) << text;
}

// Its name is no place: anybody may have put files there.
TEST(Compile, ASourceInNoFileHasNoNeighbours) {
  // The header lies in /tmp, where moduleOf's paths are too, so a source in a file finds it beside
  // itself.
  const std::string name = "translator-" + std::to_string(getpid()) + ".h", source = "#include \"" + name + "\"\n";
  std::ofstream("/tmp/" + name) << "enum { one = 1 };\n";
  EXPECT_NE(moduleOf(source), "failed");
  EXPECT_EQ(moduleOf(source, "", false), "failed");
  EXPECT_NE(moduleOf(source, "-I/tmp", false), "failed");
  unlink(("/tmp/" + name).c_str());
}

TEST(Compile, ThreadsGetWhatEachGetsAlone) {
  const auto source = [](int i) {
    const std::string n = std::to_string(i);
    return "struct S" + n + " { int a[" + n + " + 1]; };\nint f" + n + "(struct S" + n + "* p) { return p->a[" + n +
           "]; }\n";
  };
  const auto body = [](const std::string& text) { return text.substr(text.find("target datalayout")); };
  std::vector<std::string> alone, together(8);
  for (int i = 0; i < 8; ++i) alone.push_back(body(moduleOf(source(i))));
  std::vector<std::thread> threads;
  // The vector has its eight elements already, so each thread writes one that doesn't move. The
  // loop goes on changing i, hence the copy.
  for (int i = 0; i < 8; ++i) threads.emplace_back([&, i] { together[i] = body(moduleOf(source(i))); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(together, alone);
}

// What the translator can't do fails the compile, and leaves nothing behind.
TEST(Compile, WhatCannotBeTranslatedIsAnError) {
  EXPECT_EQ(moduleOf("void f(void) { static void* p = &&here; here: ; }"), "failed");
  // A good source must still compile in the same process after the failure.
  EXPECT_NE(moduleOf("void f(void) {}").find("define void @f()"), std::string::npos);
}
