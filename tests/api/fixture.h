// For every test that goes through the exported functions: a compiler and a program binary that end by
// themselves, and what the log callback received.
//
//     Compiler compiler;
//     Binary binary("x86", "Generic");
//     LogCapture log;
//     ASSERT_EQ(vtcInsertSection(compiler, binary, ir.data(), ir.size(), VTC_SEC_LLVMIR), 0);
//     EXPECT_EQ(vtcCompile(compiler, binary, "-O2", 3, 14, LogCapture::callback), 0) << vtcGetCompilerLog(compiler);
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <string>
#include <utility>

#include "vtc.h"

// LLVM's frames are left without being taken apart when it meets a fatal error: what they held is lost, and
// the leak checker shouldn't count it.
#ifdef __SANITIZE_ADDRESS__
extern "C" void __lsan_disable();
extern "C" void __lsan_enable();
struct FatalErrorsLeak {
  FatalErrorsLeak() { __lsan_disable(); }
  ~FatalErrorsLeak() { __lsan_enable(); }
};
#else
struct FatalErrorsLeak {
  FatalErrorsLeak() {}
};
#endif

// Runs a test in a process of its own, which gives damaged bitcode to LLVM: where its reader follows that out of its
// tables, it writes over what other tests need.
template <class Test>
void inChild(Test test) {
  fflush(nullptr);
  const pid_t child = fork();
  if (!child) {
    test();
    fflush(nullptr);
    _exit(testing::Test::HasFailure());
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

class Compiler {
 public:
  explicit Compiler(const CompilerOptions* options = nullptr) : handle(vtcCompilerInit(options, &error)) {}
  ~Compiler() {
    if (handle) vtcCompilerFini(handle);
  }
  Compiler(const Compiler&) = delete;
  operator CompilerHandle*() const { return handle; }
  CompilerHandle* operator->() const { return handle; }
  std::string log() const { return vtcGetCompilerLog(handle); }

  VtcError error = ~0u;
  CompilerHandle* const handle;
};

class Binary {
 public:
  Binary(const char* arch, const char* chip) : Binary(vtcGetTargetInfo(arch, chip, nullptr)) {}
  explicit Binary(TargetInfo target) : handle(vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, &error)) {}
  explicit Binary(BinaryHandle* handle) : handle(handle) {}  // takes it over
  ~Binary() { vtcBinaryFini(handle); }
  Binary(const Binary&) = delete;
  operator BinaryHandle*() const { return handle; }
  BinaryHandle* operator->() const { return handle; }

  // A section's or symbol's bytes; empty when it isn't there.
  std::string section(CompilerHandle* compiler, VtcSectionKind kind) const {
    size_t size = 0;
    const void* data = vtcExtractSection(compiler, handle, &size, kind, nullptr);
    return data ? std::string(static_cast<const char*>(data), size) : std::string();
  }
  std::string symbol(CompilerHandle* compiler, VtcSectionKind kind, const char* name) const {
    size_t size = 0;
    const void* data = vtcExtractSymbol(compiler, handle, &size, kind, name, nullptr);
    return data ? std::string(static_cast<const char*>(data), size) : std::string();
  }
  std::string image() const {
    void* data = nullptr;
    size_t size = 0;
    if (vtcWriteToMem(handle, &data, &size)) return {};
    std::string copy(static_cast<const char*>(data), size);
    free(data);
    return copy;
  }

  VtcError error = ~0u;
  BinaryHandle* const handle;
};

// The interface's log callback has no user pointer, so each thread has one text.
class LogCapture {
 public:
  LogCapture() { text().clear(); }
  static void callback(const char* data, uint32_t length) { text().append(data, length); }
  operator const std::string&() const { return text(); }
  static std::string& text() {
    static thread_local std::string captured;
    return captured;
  }
};
