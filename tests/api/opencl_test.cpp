// OpenCL C through the exported functions.
#include <algorithm>
#include <atomic>
#include <future>
#include <thread>

#include "api/fixture.h"

static VtcError compile(Compiler& compiler, Binary& binary, const std::string& source) {
  vtcInsertSection(compiler, binary, source.data(), source.size(), VTC_SEC_SOURCE);
  return vtcCompile(compiler, binary, "", VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr);
}

TEST(Opencl, AnErrorIsInTheLogAndTheNextCompileIsRight) {
  Compiler compiler;
  Binary binary(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic");
  EXPECT_NE(compile(compiler, binary, "kernel void k(global int* p) {\n  p[0] = x;\n}\n"), VTC_SUCCESS);
  EXPECT_NE(compiler.log().find("line 2: error: identifier \"x\" is undefined"), std::string::npos) << compiler.log();
  EXPECT_EQ(compile(compiler, binary, "kernel void k(global int* p) {\n  p[0] = 1;\n}\n"), VTC_SUCCESS) << compiler.log();
  EXPECT_NE(binary.section(compiler, VTC_SEC_ISA), "");
}

// A thread that waits for input keeps its stream locked.
TEST(Opencl, LeavesTheStreamsOfItsHostAlone) {
  std::promise<void> isLocked, isCompiled;
  std::thread reader([&] {
    flockfile(stdin);
    isLocked.set_value();
    const bool isFree = isCompiled.get_future().wait_for(std::chrono::minutes(10)) == std::future_status::ready;
    funlockfile(stdin);
    EXPECT_TRUE(isFree);
  });
  isLocked.get_future().wait();
  Compiler compiler;
  Binary binary(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic");
  EXPECT_EQ(compile(compiler, binary, "kernel void k(global int* p) { *p = 1; }"), VTC_SUCCESS) << compiler.log();
  isCompiled.set_value();
  reader.join();
}

// Each program has its own macros, types, options and dialect, and every third one errors: they would show if threads
// got them mixed up.
TEST(Opencl, ThreadsGetWhatTheyGetAlone) {
  constexpr int kThreads = 8, kRounds = 6;
  const auto build = [](int thread) {
    const std::string n = std::to_string(thread + 1);
    std::string source = "#define N " + n + "\ntypedef struct { float" + (thread % 2 ? "4" : "2") + " v[N]; int i; } S;\n";
    for (int i = 0; i < 40; ++i) {
      const std::string k = std::to_string(i);
      source += "float f" + k + "(float x, S s) { return x * N + s.v[" + k + " % N].x" +
                (thread % 3 == 2 && i % 8 == 3 ? " + missing" + n : "") + "; }\n";
    }
    source += "kernel void k" + n + "(global float* p, S s) { *p = f" + n + "(sin(*p), s) + sizeof(S) + VALUE; }\n";
    Compiler compiler;
    const char* const host = sizeof(void*) == 8 ? "x86-64" : "x86";
    Binary binary(thread % 2 ? host : "zoril", thread % 2 ? "Generic" : "Deverel");
    vtcInsertSection(compiler, binary, source.data(), source.size(), VTC_SEC_SOURCE);
    const std::string options = "-DVALUE=" + n + (thread % 2 ? " -cl-std=CL1.1" : " -cl-single-precision-constant");
    const VtcError error = vtcCompile(compiler, binary, options.c_str(), VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr);
    std::string log = compiler.log();
    // But for the source's path, and for where it makes lines break.
    for (size_t path; (path = log.find("\"/")) != log.npos;) log.erase(path, log.find('"', path + 1) - path + 1);
    log.erase(std::remove_if(log.begin(), log.end(), isspace), log.end());
    return std::to_string(error) + log + binary.section(compiler, VTC_SEC_ISA);
  };

  std::string alone[kThreads];
  for (int i = 0; i < kThreads; ++i) {
    alone[i] = build(i);
    EXPECT_EQ(alone[i].find("\"missing" + std::to_string(i + 1) + "\"isundefined") != std::string::npos, i % 3 == 2)
        << alone[i].substr(0, 1000);
  }
  std::atomic<int> wrong{0};
  std::thread threads[kThreads];
  for (int i = 0; i < kThreads; ++i)
    threads[i] = std::thread([&, i] {
      for (int round = 0; round < kRounds; ++round) wrong += build(i) != alone[i];
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}
