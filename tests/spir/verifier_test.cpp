// What happens to broken modules. The rules themselves are tried through the exported functions.
#include "spir/verifier.h"

#include <gtest/gtest.h>
#include <llvm/AsmParser/Parser.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/PassInfo.h>
#include <llvm/PassRegistry.h>
#include <llvm/Support/SourceMgr.h>

#include "spir/passes.h"

namespace {

const std::string kSound =
    "target datalayout = \"p:32:32:32-i1:8:8-i8:8:8-i16:16:16-i32:32:32-i64:64:64-f32:32:32-f64:64:64-v16:16:16-"
    "v24:32:32-v32:32:32-v48:64:64-v64:64:64-v96:128:128-v128:128:128-v192:256:256-v256:256:256-v512:512:512-"
    "v1024:1024:1024\"\ntarget triple = \"spir-unknown-unknown\"\n"
    "!spir.used.optional.core.features = !{!0}\n!0 = !{!\"cl_images\"}\n"
    "!spir.used.extensions = !{!1}\n!1 = !{!\"cl_khr_fp16\"}\n";
// Built from kSound, which therefore has to stand above it: globals of one file are initialized in
// their order. The added named metadata node is all that makes the module broken.
const std::string kBroken = kSound + "!spir.other = !{}\n";

struct Verifier : testing::Test {
  // The caller owns the module, which has to go before the fixture's context does. Text that
  // doesn't parse gives null, with the reason in error.
  std::unique_ptr<llvm::Module> module(const std::string& text) { return llvm::parseAssemblyString(text, error, context); }
  void runPass(const std::string& text) {
    // Has to come first, since the pass is looked up below by its registered name. The pass
    // manager then owns the pass that it is given.
    initializeSpirPasses(*llvm::PassRegistry::getPassRegistry());
    llvm::legacy::PassManager passes;
    passes.add(llvm::PassRegistry::getPassRegistry()->getPassInfo(llvm::StringRef("spirverify"))->createPass());
    passes.run(*module(text));
  }
  llvm::LLVMContext context;
  llvm::SMDiagnostic error;
};

TEST_F(Verifier, PassEndsTheProcess) {
  runPass(kSound);
  // The statement runs in a child process, so the end of that one leaves the test alive. The sound
  // module before it runs in this process and must simply return.
  EXPECT_DEATH(runPass(kBroken), "Found an invalid named metadata node.\nspir.other\n"
                                 "Broken SPIR module found, compilation aborted!\n");
}

TEST_F(Verifier, GoesOn) {
  std::string messages = "before\n";
  testing::internal::CaptureStderr();
  // True stands for a broken module, also when the verifier goes on.
  EXPECT_TRUE(verifySPIRModule(*module(kBroken), SPIRVerifierFailureAction::Continue, {}, false, messages));
  const std::string reasons = "Found an invalid named metadata node.\nspir.other\n"
                              "Broken SPIR module found, verification continues.\n";
  EXPECT_EQ(testing::internal::GetCapturedStderr(), reasons);
  // The reasons are appended, so what the caller had in the string stays in front, and the same
  // text goes to stderr.
  EXPECT_EQ(messages, "before\n" + reasons);
}

}  // namespace
