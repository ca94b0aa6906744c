// The exported functions that work with a compiler: each checks its arguments, then calls its slot of the
// compiler-library loader, which a phase library may have replaced.
//
// The order of the checks is part of the interface. Checking a compiler empties its build log, so an
// argument that is refused before leaves the log of the last call in place.
//
// Targets are in targets_api.cpp, program binaries in binaries.cpp, the life of a compiler in life_cycle.cpp.
#include "api/compile.h"
#include "api/guard.h"
#include "api/slots.h"
#include "binary/kernel_statistics.h"
#include "binary/kinds.h"
#include "common/build_options.h"
#include "common/targets.h"
#include "platform/fork.h"

namespace {

using Slots = CompilerLibraryLoader;

constexpr const char* kErrorTexts[] = {
    "Success.\n",
    "Unknown error occured.\n",
    "An argument is invalid.\n",
    "Memory allocation failure.\n",
    "A system error occurred.\n",
    "An unsupported object was encountered.\n",
    "An error with the ELF object was encountered.\n",
    "An invalid file was specified.\n",
    "Compiler is invalid.\n",
    "Target is invalid.\n",
    "An invalid binary was detected.\n",
    "An invalid option was specified.\n",
    "An invalid type was specified.\n",
    "Specified section is invalid.\n",
    "Specified symbol is invalid.\n",
    "Specified query is invalid.\n",
    "Frontend phase failed compilation.\n",
    "LLVMIR that was generated is invalid.\n",
    "Linker phase failed compilation.\n",
    "Optimization phase failed compilation.\n",
    "Codegen phase failed compilation.\n",
    "ISA generation phase failed.\n",
    "Source passed in is invalid.\n",
    "The loaded library produced an error.\n",
    "The SPIR binary is invalid for this target.\n",
    "The SPIR LW verification pass failed.\n",
    "The SPIR HW verification pass failed.\n",
    "Failed to load SPIR-V.\n",
    "Failed to save SPIR-V.\n",
    "Unknown error occured.\n",
};
static_assert(std::size(kErrorTexts) == VTC_ERROR_LAST + 1);

// Types that a compile can start or end with, and those whose content belongs to one kernel.
bool isCompileType(VtcBinaryType type) { return type < VTC_TYPE_COUNT && type != 15; }
bool isItemType(VtcBinaryType type) { return type >= VTC_TYPE_LLVMIR_TEXT && type <= VTC_TYPE_X86_BINARY; }

VtcError checkHandles(CompilerHandle* compiler, const BinaryHandle* binary) {
  if (!checkCompiler(compiler)) return VTC_INVALID_COMPILER;
  return checkBinary(binary) ? VTC_SUCCESS : VTC_INVALID_BINARY;
}

// Calls a slot that answers with an error code.
template <class... Parameters, class... Arguments>
VtcError callSlot(VtcError (*Slots::*slot)(CompilerHandle*, BinaryHandle*, Parameters...),
                  CompilerHandle* compiler, BinaryHandle* binary, Arguments... arguments) {
  if (VtcError error = checkHandles(compiler, binary)) return error;
  return guarded([&] { return (compiler->clLoader.*slot)(compiler, binary, arguments...); });
}

// Calls a slot that answers with data.
template <class... Parameters, class... Arguments>
const void* callSlot(VtcError* err,
                     const void* (*Slots::*slot)(CompilerHandle*, BinaryHandle*, Parameters...),
                     CompilerHandle* compiler, BinaryHandle* binary, Arguments... arguments) {
  if (VtcError error = checkHandles(compiler, binary)) {
    setError(err, error);
    return nullptr;
  }
  return guarded(err, [&] { return (compiler->clLoader.*slot)(compiler, binary, arguments..., err); });
}

std::nullptr_t fail(VtcError* err, VtcError error) {
  setError(err, error);
  return nullptr;
}

}  // namespace

VtcError reportError(CompilerHandle* compiler, VtcError error, VtcLogFunc log) {
  std::string_view text = vtcGetErrorString(error);
  if (checkCompiler(compiler, ResetLog::No)) {
    appendBuildLog(compiler, text);
    if (compiler->buildLog) text = {compiler->buildLog, compiler->buildLogLength};
  }
  if (log) log(text.data(), text.size());
  return error;
}

// ---- Compilers

// Version 2 had no callbacks.
constexpr uint32_t kVersion3 = sizeof(CompilerHandle), kVersion2 = kSizeWithoutCallbacks<CompilerHandle>;

uint32_t vtcCompilerVersion(const CompilerHandle* compiler, VtcError* err) {
  const uint32_t size = compiler ? compiler->structSize : 0;
  uint32_t version = size == kVersion3 ? 3 : size == kVersion2 ? 2 : 0;
  setError(err, version ? VTC_SUCCESS : compiler ? VTC_UNSUPPORTED : VTC_INVALID_ARG);
  return version;
}

uint32_t vtcVersionSize(uint32_t version, VtcError* err) {
  uint32_t size = version == 3 ? kVersion3 : version == 2 ? kVersion2 : 0;
  setError(err, size ? VTC_SUCCESS : VTC_INVALID_ARG);
  return size;
}

const char* vtcGetErrorString(VtcError error) {
  return error < std::size(kErrorTexts) ? kErrorTexts[error] : "Invalid error code.\n";
}

// ---- Compile, link, read the log

VtcError vtcCompile(CompilerHandle* compiler, BinaryHandle* binary, const char* options, VtcBinaryType from,
                    VtcBinaryType to, VtcLogFunc log) {
  const Uncancelled thread;
  VtcError error = guarded([&]() -> VtcError {
    if (!isCompileType(from) || !isCompileType(to)) return VTC_INVALID_ARG;
    if (VtcError error = checkHandles(compiler, binary)) return error;
    if (VtcError error = prepareOptions(compiler, options, binary, OptionsFor::Compile)) return error;
    if (from == to) return VTC_SUCCESS;
    static std::atomic<bool> wasDone[VTC_ARCH_COUNT][VTC_TYPE_COUNT];
    const host::FirstTime first(wasDone[binary->target.arch][from]);
    return compiler->clLoader.compile(compiler, binary, options, from, to, log);
  });
  return error && from != to ? reportError(compiler, error, log) : error;
}

VtcError vtcLink(CompilerHandle* compiler, BinaryHandle* binary, uint32_t count, BinaryHandle** binaries,
                 VtcBinaryType type, const char* options, VtcLogFunc log) {
  const Uncancelled thread;
  VtcError error = guarded([&]() -> VtcError {
    if (type != VTC_TYPE_LLVMIR_BINARY && type != VTC_TYPE_SPIR_BINARY && type != VTC_TYPE_HSAIL_BINARY &&
        type != VTC_TYPE_RSLLVMIR_BINARY)
      return VTC_INVALID_ARG;
    if (count && !binaries) return VTC_INVALID_ARG;
    if (VtcError error = checkHandles(compiler, binary)) return error;
    for (uint32_t i = 0; i < count; ++i)
      if (!checkBinary(binaries[i])) return binaries[i] ? VTC_INVALID_BINARY : VTC_INVALID_ARG;
    return prepareOptions(compiler, options, binary, OptionsFor::Link);
  });
  if (error) return reportError(compiler, error, log);
  return guarded(
      [&] { return compiler->clLoader.link(compiler, binary, count, binaries, type, options, log); });
}

VtcError vtcConvertType(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel,
                        VtcBinaryType type) {
  if (!isItemType(type)) return VTC_INVALID_ARG;
  return callSlot(&Slots::convertType, compiler, binary, kernel, type);
}

const char* vtcGetCompilerLog(CompilerHandle* compiler) {
  return checkCompiler(compiler, ResetLog::No) ? compiler->clLoader.getLog(compiler) : "";
}

VtcError vtcDisassemble(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel, VtcLogFunc log) {
  if (!kernel) return VTC_INVALID_ARG;
  if (VtcError error = checkHandles(compiler, binary)) return error;
  return guarded([&] {
    if (VtcError error = prepareOptions(compiler, "", binary, OptionsFor::Compile)) return error;
    return compiler->clLoader.disassemble(compiler, binary, kernel, log);
  });
}

// ---- Sections and symbols

VtcError vtcInsertSection(CompilerHandle* compiler, BinaryHandle* binary, const void* data, size_t size,
                          VtcSectionKind kind) {
  if (!data || !size) return VTC_INVALID_ARG;
  if (kind >= VTC_SEC_COUNT) return VTC_INVALID_SECTION;
  return callSlot(&Slots::insertSection, compiler, binary, data, size, kind);
}

const void* vtcExtractSection(CompilerHandle* compiler, BinaryHandle* binary, size_t* size,
                              VtcSectionKind kind, VtcError* err) {
  if (kind >= VTC_SEC_COUNT) return fail(err, VTC_INVALID_SECTION);
  if (!size) return fail(err, VTC_INVALID_ARG);
  return callSlot(err, &Slots::extractSection, compiler, binary, size, kind);
}

VtcError vtcRemoveSection(CompilerHandle* compiler, BinaryHandle* binary, VtcSectionKind kind) {
  if (kind >= VTC_SEC_COUNT) return VTC_INVALID_SECTION;
  return callSlot(&Slots::removeSection, compiler, binary, kind);
}

VtcError vtcInsertSymbol(CompilerHandle* compiler, BinaryHandle* binary, const void* data, size_t size,
                         VtcSectionKind kind, const char* name) {
  if (!size || !data || !name) return VTC_INVALID_ARG;
  if (kind >= VTC_SEC_COUNT) return VTC_INVALID_SECTION;
  return callSlot(&Slots::insertSymbol, compiler, binary, data, size, kind, name);
}

const void* vtcExtractSymbol(CompilerHandle* compiler, BinaryHandle* binary, size_t* size,
                             VtcSectionKind kind, const char* name, VtcError* err) {
  if (kind >= VTC_SEC_COUNT) return fail(err, VTC_INVALID_SECTION);
  if (!size || !name) return fail(err, VTC_INVALID_ARG);
  return callSlot(err, &Slots::extractSymbol, compiler, binary, size, kind, name);
}

VtcError vtcRemoveSymbol(CompilerHandle* compiler, BinaryHandle* binary, VtcSectionKind kind,
                         const char* name) {
  if (!name) return VTC_INVALID_ARG;
  if (kind >= VTC_SEC_COUNT) return VTC_INVALID_SECTION;
  return callSlot(&Slots::removeSymbol, compiler, binary, kind, name);
}

const void* vtcGetDeviceBinary(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel,
                               size_t* size, VtcError* err) {
  if (!kernel || !size) return fail(err, VTC_INVALID_ARG);
  return callSlot(err, &Slots::getDeviceBinary, compiler, binary, kernel, size);
}

const void* vtcRetrieveType(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel, size_t* size,
                            VtcBinaryType type, VtcError* err) {
  if (!size || !kernel || !isItemType(type)) return fail(err, VTC_INVALID_ARG);
  return callSlot(err, &Slots::retrieveType, compiler, binary, kernel, size, type);
}

VtcError vtcSetType(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel, VtcBinaryType type,
                    const void* data, size_t size) {
  if (!kernel || !size || !isItemType(type)) return VTC_INVALID_ARG;
  return callSlot(&Slots::setType, compiler, binary, kernel, type, data, size);
}

VtcError vtcInsertKernelStatistics(CompilerHandle* compiler, BinaryHandle* binary) {
  if (VtcError error = checkHandles(compiler, binary)) return error;
  return guarded([&]() -> VtcError {
    size_t size;
    VtcError error;
    const void* isa = vtcExtractSection(compiler, binary, &size, VTC_SEC_ISA, &error);
    if (error || !hasKernelStatistics(binary->target)) return error;
    KernelStatistics statistics;
    if (!readKernelStatistics({static_cast<const char*>(isa), size}, binary->target, statistics))
      return VTC_ELF_ERROR;
    return vtcInsertSymbol(compiler, binary, &statistics, sizeof statistics, VTC_SEC_KERNEL_STATS,
                           symbolName(VTC_SYM_KERNEL_STATISTICS).c_str());
  });
}

VtcError vtcDbgAddArgument(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel,
                           const char* name, uint8_t flag) {
  if (!kernel || !name) return VTC_INVALID_ARG;
  return callSlot(&Slots::dbgAddArgument, compiler, binary, kernel, name, flag);
}

VtcError vtcDbgRemoveArgument(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel,
                              const char* name) {
  if (!kernel || !name) return VTC_INVALID_ARG;
  return callSlot(&Slots::dbgRemoveArgument, compiler, binary, kernel, name);
}

VtcError vtcQueryInfo(CompilerHandle* compiler, BinaryHandle* binary, VtcQueryType query, const char* kernel,
                      void* out, size_t* size) {
  if (!out && !size) return VTC_INVALID_ARG;
  if (query >= VTC_QUERY_COUNT) return VTC_INVALID_QUERY;
  return callSlot(&Slots::queryInfo, compiler, binary, query, kernel, out, size);
}

// ---- x86 kernels in this process. The slots know nothing of compilers: an image outlives its own.

namespace {

template <class... Parameters, class... Arguments>
VtcError callJit(VtcError (*Slots::*slot)(Parameters...), CompilerHandle* compiler, Arguments... arguments) {
  if (!checkCompiler(compiler)) return VTC_INVALID_COMPILER;
  return guarded([&] { return (compiler->clLoader.*slot)(arguments...); });
}

template <class Result, class... Parameters, class... Arguments>
Result callJit(VtcError* err, Result (*Slots::*slot)(Parameters...), CompilerHandle* compiler,
               Arguments... arguments) {
  if (!checkCompiler(compiler)) {
    setError(err, VTC_INVALID_COMPILER);
    return {};
  }
  return guarded(err, [&] { return (compiler->clLoader.*slot)(arguments..., err); });
}

void* explained(void* image, CompilerHandle* compiler, const void* object, size_t size) {
  if (!image && object)
    guarded([&] {
      appendBuildLog(compiler, builtin::missingInObject({static_cast<const char*>(object), size}));
      return VtcError(VTC_SUCCESS);
    });
  return image;
}

}  // namespace

void* vtcJITObjectImageCreate(CompilerHandle* compiler, const void* object, size_t size, BinaryHandle* binary,
                              VtcError* err) {
  if (VtcError error = checkHandles(compiler, binary)) return fail(err, error);
  void* image = guarded(err, [&] { return compiler->clLoader.jitCreate(object, size, binary, err); });
  return explained(image, compiler, object, size);
}

void* vtcJITObjectImageCopy(CompilerHandle* compiler, const void* object, size_t size, VtcError* err) {
  if (!checkCompiler(compiler)) return fail(err, VTC_INVALID_COMPILER);
  return explained(callJit(err, &Slots::jitCopy, compiler, object, size), compiler, object, size);
}

VtcError vtcJITObjectImageDestroy(CompilerHandle* compiler, void* image) {
  return callJit(&Slots::jitDestroy, compiler, image);
}

size_t vtcJITObjectImageSize(CompilerHandle* compiler, void* image, VtcError* err) {
  return callJit(err, &Slots::jitSize, compiler, image);
}

const void* vtcJITObjectImageData(CompilerHandle* compiler, void* image, VtcError* err) {
  return callJit(err, &Slots::jitData, compiler, image);
}

VtcError vtcJITObjectImageFinalize(CompilerHandle* compiler, void* image) {
  return callJit(&Slots::jitFinalize, compiler, image);
}

size_t vtcJITObjectImageGetGlobalsSize(CompilerHandle* compiler, void* image, VtcError* err) {
  return callJit(err, &Slots::jitGlobalsSize, compiler, image);
}

VtcError vtcJITObjectImageIterateSymbols(CompilerHandle* compiler, void* image, VtcSymbolFunc callback,
                                         void* user) {
  return callJit(&Slots::jitIterateSymbols, compiler, image, callback, user);
}

char* vtcJITObjectImageDisassembleKernel(CompilerHandle* compiler, void* image, const char* kernel,
                                         VtcError* err) {
  return callJit(err, &Slots::jitDisassembleKernel, compiler, image, kernel);
}
