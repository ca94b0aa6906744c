// What a program binary holds, piece by piece: sections, symbols, the items of one kernel, and the
// conversion of an item between its text and its binary form.
#include <cstring>

#include "api/phases/ir_reader_phase.h"
#include "api/pipeline.h"
#include "api/slots.h"
#include "binary/binary_container.h"
#include "common/targets.h"
#include "gpu_backend/gpu_back_end_phase.h"

namespace {

// Where the content of a type lies for one kernel.
struct Item {
  VtcSectionKind section;
  std::string name;
};

Item itemOf(VtcBinaryType type, const char* kernel) {
  auto symbol = [&](VtcSymbolKind kind) {
    return Item{findSymbolKind(kind)->gpuSection, symbolName(kind, kernel)};
  };
  switch (type) {
    case VTC_TYPE_LLVMIR_TEXT:
    case VTC_TYPE_LLVMIR_BINARY:
    case VTC_TYPE_RSLLVMIR_BINARY: return {VTC_SEC_LLVMIR, kernel};
    case VTC_TYPE_SPIR_TEXT:
    case VTC_TYPE_SPIR_BINARY: return {VTC_SEC_SPIR, kernel};
    case VTC_TYPE_ZORIL_TEXT: return symbol(VTC_SYM_ZORIL_TEXT);
    case VTC_TYPE_ZORIL_BINARY: return symbol(VTC_SYM_ZORIL_BINARY);
    case VTC_TYPE_HSAIL_TEXT: return symbol(VTC_SYM_HSAIL_TEXT);
    case VTC_TYPE_HSAIL_BINARY: return symbol(VTC_SYM_BRIG);
    case VTC_TYPE_X86_TEXT:
    case VTC_TYPE_X86_BINARY: return {VTC_SEC_CG, kernel};
    default: return {VTC_SEC_COUNT, {}};  // refused by the exported functions
  }
}

const void* found(const void* data, VtcError* err) {
  setError(err, data ? VTC_SUCCESS : VTC_ELF_ERROR);
  return data;
}

VtcError done(bool ok) { return ok ? VTC_SUCCESS : VTC_ELF_ERROR; }

// SPIR as bitcode or as LLVM assembly, in place.
VtcError convertSpir(CompilerHandle* compiler, BinaryHandle* binary, bool toText) {
  VtcError error;
  size_t size = 0;
  const void* spir = compiler->clLoader.extractSection(compiler, binary, &size, VTC_SEC_SPIR, &error);
  if (error) return error;

  std::string converted;
  error = runPipeline(compiler, binary, nullptr, [&](PipelineRun& run) -> VtcError {
    run.failure = VTC_INVALID_SPIR;
    IrReaderPhase reader(compiler, binary, nullptr);
    reader.attachContext(&run.context);
    const std::string_view text(static_cast<const char*>(spir), size);
    const bool read =
        toText ? reader.convertToText(text, converted) : reader.convertToBitcode(text, converted);
    reader.flushLog();
    return read ? VTC_SUCCESS : VTC_INVALID_SPIR;
  });
  if (error) return error;
  return compiler->clLoader.insertSection(compiler, binary, converted.data(), converted.size(), VTC_SEC_SPIR);
}

// The program's debug IL as text or as tokens; the other form stays.
VtcError convertDebugIl(CompilerHandle* compiler, BinaryHandle* binary, bool toText) {
  if (!isZorilTarget(binary->target)) return VTC_SYS_ERROR;
  const VtcSymbolKind text = VTC_SYM_DEBUGIL_TEXT, tokens = VTC_SYM_DEBUGIL_BINARY;
  const VtcSectionKind section = findSymbolKind(text)->gpuSection;
  VtcError error;
  size_t size = 0;
  const void* il = compiler->clLoader.extractSymbol(compiler, binary, &size, section,
                                                    symbolName(toText ? tokens : text).c_str(), &error);
  if (error) return error;

  GpuBackEndPhase phase(compiler, binary, nullptr);
  const std::string stored(static_cast<const char*>(il), size);
  std::string converted;
  bool done = false;
  if (toText) {
    IlTokens words(size / 4);
    if (!words.empty()) memcpy(words.data(), stored.data(), 4 * words.size());
    done = phase.ilBinaryToText(words, converted);
  } else {
    IlTokens words;
    done = phase.ilTextToBinary(stored, words);
    if (done) converted.assign(reinterpret_cast<const char*>(words.data()), 4 * words.size());
  }
  phase.flushLog();
  if (!done) return VTC_CODEGEN_FAILURE;
  return compiler->clLoader.insertSymbol(compiler, binary, converted.data(), converted.size(), section,
                                         symbolName(toText ? text : tokens).c_str());
}

}  // namespace

namespace builtin {

VtcError insertSection(CompilerHandle*, BinaryHandle* binary, const void* data, size_t size,
                       VtcSectionKind kind) {
  return done(binary->container && binary->container->insertSection(kind, data, size));
}

const void* extractSection(CompilerHandle*, BinaryHandle* binary, size_t* size, VtcSectionKind kind,
                           VtcError* err) {
  return found(binary->container ? binary->container->getSectionData(kind, *size) : nullptr, err);
}

VtcError removeSection(CompilerHandle*, BinaryHandle* binary, VtcSectionKind kind) {
  return done(binary->container && binary->container->removeSection(kind));
}

VtcError insertSymbol(CompilerHandle*, BinaryHandle* binary, const void* data, size_t size,
                      VtcSectionKind kind, const char* name) {
  return done(binary->container && binary->container->insertSymbol(kind, name, data, size));
}

const void* extractSymbol(CompilerHandle*, BinaryHandle* binary, size_t* size, VtcSectionKind kind,
                          const char* name, VtcError* err) {
  return found(binary->container ? binary->container->extractSymbol(kind, name, *size) : nullptr, err);
}

VtcError removeSymbol(CompilerHandle*, BinaryHandle* binary, VtcSectionKind kind, const char* name) {
  return done(binary->container && binary->container->removeSymbol(kind, name));
}

const void* getDeviceBinary(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel, size_t* size,
                            VtcError* err) {
  return compiler->clLoader.extractSymbol(compiler, binary, size, VTC_SEC_ISA,
                                          symbolName(VTC_SYM_ISA_BINARY, kernel).c_str(), err);
}

const void* retrieveType(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel, size_t* size,
                         VtcBinaryType type, VtcError* err) {
  Item item = itemOf(type, kernel);
  return compiler->clLoader.extractSymbol(compiler, binary, size, item.section, item.name.c_str(), err);
}

VtcError setType(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel, VtcBinaryType type,
                 const void* data, size_t size) {
  if (!data) return VTC_INVALID_ARG;
  Item item = itemOf(type, kernel);
  return compiler->clLoader.insertSymbol(compiler, binary, data, size, item.section, item.name.c_str());
}

// Only SPIR and the debug IL have two forms here; for the others it says whether there is anything at all.
VtcError convertType(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel, VtcBinaryType type) {
  buildOptionsOf(binary);  // phases read them; a binary that was read and never compiled has none yet

  const CompilerLibraryLoader& slots = compiler->clLoader;
  VtcError error = VTC_SUCCESS, refusal = VTC_UNSUPPORTED;
  size_t size = 0;
  switch (type) {
    case VTC_TYPE_SPIR_TEXT: return convertSpir(compiler, binary, false);
    case VTC_TYPE_SPIR_BINARY: return convertSpir(compiler, binary, true);
    case VTC_TYPE_ZORIL_TEXT: return convertDebugIl(compiler, binary, false);
    case VTC_TYPE_ZORIL_BINARY: return convertDebugIl(compiler, binary, true);
    case VTC_TYPE_HSAIL_BINARY: return VTC_SYS_ERROR;
    case VTC_TYPE_LLVMIR_TEXT:
    case VTC_TYPE_LLVMIR_BINARY: slots.extractSection(compiler, binary, &size, VTC_SEC_LLVMIR, &error); break;
    case VTC_TYPE_HSAIL_TEXT:
      slots.retrieveType(compiler, binary, "main", &size, type, &error);
      if (!error) slots.extractSection(compiler, binary, &size, VTC_SEC_SOURCE, &error);
      refusal = VTC_SYS_ERROR;
      break;
    default:
      if (!kernel) return VTC_INVALID_ARG;
      slots.retrieveType(compiler, binary, kernel, &size, type, &error);
  }
  return error ? error : refusal;
}

}  // namespace builtin
