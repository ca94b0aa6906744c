// vtcLink: the LLVM IR of several binaries becomes one module in the first.
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/raw_ostream.h>

#include "api/compile.h"
#include "api/guard.h"
#include "api/pipeline.h"
#include "api/slots.h"
#include "binary/binary_container.h"

namespace {

struct Link {
  CompilerHandle* compiler;
  BinaryHandle* destination;
  VtcLogFunc log;
  PipelineRun& run;

  // A binary's LLVM IR, or else its SPIR. Null without an error: it has neither.
  void* load(void* frontEnd, BinaryHandle* binary, VtcError& error) {
    size_t size = 0;
    const CompilerLibraryLoader& slots = compiler->clLoader;
    const void* ir = slots.extractSection(compiler, binary, &size, VTC_SEC_LLVMIR, nullptr);
    if (!ir) ir = slots.extractSection(compiler, binary, &size, VTC_SEC_SPIR, nullptr);
    if (!ir) return nullptr;
    void* module = compiler->frontEndLoader.loadIR(frontEnd, ir, size, &run.context, &error);
    if (!module && !error) error = run.failure;
    return module;
  }

  // The destination's module comes first.
  VtcError loadAll(uint32_t count, BinaryHandle** libraries, std::vector<void*>& modules) {
    run.failure = VTC_FRONTEND_FAILURE;
    const FrontEndLoader& frontEnd = compiler->frontEndLoader;
    VtcError error = VTC_SUCCESS;
    void* phase = frontEnd.create(compiler, destination, log, &error);
    for (uint32_t i = 0; i <= count && !error; i++)
      modules.push_back(load(phase, i ? libraries[i - 1] : destination, error));
    if (phase) frontEnd.destroy(phase);
    return error || modules[0] ? error : VtcError(VTC_ELF_ERROR);
  }

  VtcError link(std::vector<void*>& modules, std::string& bitcode) {
    run.failure = VTC_LINKER_FAILURE;
    const LinkerLoader& linker = compiler->linkerLoader;
    VtcError error = VTC_SUCCESS;
    void* phase = linker.create(compiler, destination, log, &error);
    void* linked = nullptr;
    if (!error)
      linked = linker.link(phase, modules[0], modules.size() - 1, modules.data() + 1, &run.context, &error);
    if (phase) linker.destroy(phase);
    if (!linked) return error ? error : run.failure;
    llvm::raw_string_ostream stream(bitcode);
    llvm::WriteBitcodeToFile(*static_cast<llvm::Module*>(linked), stream);
    return error;
  }
};

}  // namespace

VtcError builtin::link(CompilerHandle* compiler, BinaryHandle* binary, uint32_t count,
                       BinaryHandle** libraries, VtcBinaryType type, const char*, VtcLogFunc log) {
  if (type != VTC_TYPE_LLVMIR_BINARY && type != VTC_TYPE_RSLLVMIR_BINARY)
    return reportError(compiler, VTC_UNSUPPORTED, log);

  std::string bitcode;
  VtcError error = runPipeline(compiler, [&](PipelineRun& run) {
    Link link{compiler, binary, log, run};
    std::vector<void*> modules;
    const VtcError error = link.loadAll(count, libraries, modules);
    return error ? error : link.link(modules, bitcode);
  });
  if (error) return reportError(compiler, error, log);

  // Replaces the module that was there.
  error = compiler->clLoader.insertSection(compiler, binary, bitcode.data(), bitcode.size(), VTC_SEC_LLVMIR);
  binary->container->setElfType(3);  // ET_DYN: linked
  return error ? error : insertVersionString(compiler, binary);
}
