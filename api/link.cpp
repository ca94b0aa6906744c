// vtcLink: the LLVM IR of several binaries becomes one module in the first.
#include <llvm/IR/Module.h>

#include "api/compile.h"
#include "api/guard.h"
#include "api/pipeline.h"
#include "api/read_module.h"
#include "api/slots.h"
#include "binary/binary_container.h"

namespace {

// A binary's LLVM IR, or else its SPIR. Null without an error: it has neither.
void* loadModule(PipelineRun& run, void* phase, BinaryHandle* binary, VtcError* err) {
  size_t size = 0;
  const CompilerLibraryLoader& slots = run.compiler->clLoader;
  const void* ir = slots.extractSection(run.compiler, binary, &size, VTC_SEC_LLVMIR, nullptr);
  if (!ir) ir = slots.extractSection(run.compiler, binary, &size, VTC_SEC_SPIR, nullptr);
  return ir ? run.compiler->frontEndLoader.loadIR(phase, ir, size, &run.context, err) : nullptr;
}

VtcError linkModules(PipelineRun& run, uint32_t count, BinaryHandle** libraries, std::string& bitcode) {
  void* module = nullptr;
  std::vector<void*> others(count);
  VtcError error =
      run.phase(run.compiler->frontEndLoader, VTC_FRONTEND_FAILURE, [&](void* phase, VtcError* err) {
        module = loadModule(run, phase, run.binary, err);
        if (!module && !*err) *err = VTC_ELF_ERROR;
        for (uint32_t i = 0; i < count && !*err; ++i) others[i] = loadModule(run, phase, libraries[i], err);
      });
  if (error) return error;

  const LinkerLoader& linker = run.compiler->linkerLoader;
  error = run.phase(linker, VTC_LINKER_FAILURE, [&](void* phase, VtcError* err) {
    module = linker.link(phase, module, count, others.data(), &run.context, err);
    if (!module && !*err) *err = VTC_LINKER_FAILURE;
  });
  if (error) return error;
  bitcode = writeModule(*static_cast<llvm::Module*>(module), /*asText=*/false);
  return VTC_SUCCESS;
}

}  // namespace

VtcError builtin::link(CompilerHandle* compiler, BinaryHandle* binary, uint32_t count,
                       BinaryHandle** libraries, VtcBinaryType type, const char*, VtcLogFunc log) {
  if (type != VTC_TYPE_LLVMIR_BINARY && type != VTC_TYPE_RSLLVMIR_BINARY)
    return reportError(compiler, VTC_UNSUPPORTED, log);

  std::string bitcode;
  VtcError error = runPipeline(compiler, binary, log,
                               [&](PipelineRun& run) { return linkModules(run, count, libraries, bitcode); });
  if (error) return reportError(compiler, error, log);

  // Replaces the module that was there.
  error = compiler->clLoader.insertSection(compiler, binary, bitcode.data(), bitcode.size(), VTC_SEC_LLVMIR);
  removeCodeBehind(compiler, binary, type);
  binary->container->setElfType(3);  // ET_DYN: linked
  return error ? error : insertVersionString(compiler, binary);
}
