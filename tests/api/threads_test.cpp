#include <thread>
#include <vector>

#include "api/fixture.h"

namespace {

std::string kernelAdding(int constant) {
  return "define void @kernel(i64* %p) {\n  %v = load i64, i64* %p\n  %q = sdiv i64 %v, " +
         std::to_string(constant + 3) + "\n  %r = add i64 %q, %v\n  store i64 %r, i64* %p\n  ret void\n}\n";
}

// What a host sees of one compile: the object and the log.
std::string compileAlone(const std::string& text, const char* options) {
  Compiler compiler;
  Binary binary("x86", "Generic");
  vtcInsertSection(compiler, binary, text.data(), text.size(), VTC_SEC_LLVMIR);
  LogCapture log;
  VtcError error = vtcCompile(compiler, binary, options, VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA, log.callback);
  return std::to_string(error) + log.text() + compiler.log() + binary.section(compiler, VTC_SEC_ISA);
}

// Each thread has its own compiler and binary; one of them always fails.
TEST(Threads, CompileAtOnceAsAlone) {
  const char* options[] = {"-O0", "-O3 -Wb,-enable-tail-merge=0", "-O2 -Wb,-no-such-option", "-licm=2"};
  std::vector<std::string> alone, together(std::size(options));
  for (size_t i = 0; i < std::size(options); ++i) alone.push_back(compileAlone(kernelAdding(i), options[i]));
  EXPECT_EQ(alone[0][0], '0') << alone[0];
  EXPECT_NE(alone[0].find("ELF"), std::string::npos);
  EXPECT_NE(alone[2].find("no-such-option"), std::string::npos) << alone[2];

  std::vector<std::thread> threads;
  for (size_t i = 0; i < std::size(options); ++i)
    threads.emplace_back([&, i] {
      for (int round = 0; round < 10; ++round) {
        together[i] = compileAlone(kernelAdding(i), options[i]);
        if (together[i] != alone[i]) break;
      }
    });
  for (std::thread& thread : threads) thread.join();
  for (size_t i = 0; i < std::size(options); ++i) EXPECT_EQ(together[i] == alone[i], true) << options[i];
}

}  // namespace
