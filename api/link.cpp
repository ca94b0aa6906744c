// vtcLink: the LLVM IR of several binaries becomes one module in the first.
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/raw_ostream.h>

#include "api/compile.h"
#include "api/guard.h"
#include "api/slots.h"
#include "binary/binary_container.h"

namespace {

struct Link {
  CompilerHandle* compiler;
  BinaryHandle* destination;
  VtcLogFunc log;
  llvm::LLVMContext context;  // owns the modules

  // A binary's LLVM IR, or else its SPIR. No error with a null module: it has neither.
  VtcError load(void* frontEnd, BinaryHandle* binary, void*& module) {
    size_t size = 0;
    VtcError error;
    const void* ir = compiler->clLoader.extractSection(compiler, binary, &size, VTC_SEC_LLVMIR, &error);
    if (!ir) ir = compiler->clLoader.extractSection(compiler, binary, &size, VTC_SEC_SPIR, &error);
    if (!ir) return VTC_SUCCESS;
    error = VTC_SUCCESS;
    module = compiler->frontEndLoader.loadIR(frontEnd, ir, size, &context, &error);
    return module || error ? error : VtcError(VTC_FRONTEND_FAILURE);
  }

  VtcError loadAll(std::vector<BinaryHandle*> binaries, std::vector<void*>& modules) {
    VtcError error = VTC_SUCCESS;
    const FrontEndLoader& frontEnd = compiler->frontEndLoader;
    void* phase = frontEnd.create(compiler, destination, log, &error);
    for (size_t i = 0; i < binaries.size() && !error; i++) error = load(phase, binaries[i], modules[i]);
    if (phase) frontEnd.destroy(phase);
    return error;
  }

  VtcError run(uint32_t count, BinaryHandle** libraries, llvm::Module*& result) {
    std::vector<BinaryHandle*> binaries(1, destination);
    binaries.insert(binaries.end(), libraries, libraries + count);
    std::vector<void*> modules(binaries.size());
    if (VtcError error = loadAll(binaries, modules)) return error;
    if (!modules[0]) return VTC_ELF_ERROR;

    VtcError error = VTC_SUCCESS;
    const LinkerLoader& linker = compiler->linkerLoader;
    void* phase = linker.create(compiler, destination, log, &error);
    if (!error) {
      void* linked = linker.link(phase, modules[0], count, modules.data() + 1, &context, &error);
      result = static_cast<llvm::Module*>(linked);
    }
    if (phase) linker.destroy(phase);
    return result || error ? error : VtcError(VTC_LINKER_FAILURE);
  }
};

}  // namespace

VtcError builtin::link(CompilerHandle* compiler, BinaryHandle* binary, uint32_t count,
                       BinaryHandle** libraries, VtcBinaryType type, const char*, VtcLogFunc log) {
  std::lock_guard lock(driverLock());
  if (type != VTC_TYPE_LLVMIR_BINARY && type != VTC_TYPE_RSLLVMIR_BINARY)
    return reportError(compiler, VTC_UNSUPPORTED, log);

  Link link{compiler, binary, log};
  llvm::Module* module = nullptr;
  if (VtcError error = link.run(count, libraries, module)) return reportError(compiler, error, log);

  llvm::SmallVector<char, 0> bitcode;
  llvm::raw_svector_ostream stream(bitcode);
  llvm::WriteBitcodeToFile(*module, stream);
  // Inserting replaces the section, and keeps the old one when there is no memory for the new.
  VtcError error =
      compiler->clLoader.insertSection(compiler, binary, bitcode.data(), bitcode.size(), VTC_SEC_LLVMIR);
  binary->container->setElfType(3);  // ET_DYN: linked
  return error ? error : insertVersionString(compiler, binary);
}
