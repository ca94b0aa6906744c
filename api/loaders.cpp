// Loaders, and the protocol by which a phase library takes over some of them.
//
// A phase library is a shared library that exports
//
//     uint32_t vtcLoader_OnLoad(void* loader, VtcLoaderKind kind);    // 0: accepted
//     uint32_t vtcLoader_OnUnload(void* loader, VtcLoaderKind kind);  // optional
//
// OnLoad gets a record with its size filled in and stores its own functions in the slots that it serves.
// Slots of the five phases that are still null are filled with the built-in phases before every compile.
// This library exports the two functions as well: it can serve another one.
#include "api/loaders.h"

#include <cstddef>
#include <cstring>

#include "api/compile.h"
#include "api/guard.h"
#include "api/slots.h"
#include "platform/fork.h"
#include "platform/host.h"
#include "sc/interface/export_table.h"

namespace {

using LoaderFunction = uint32_t (*)(void* loader, VtcLoaderKind kind);

struct LoaderRow {
  VtcLoaderKind kind;
  size_t offset, size;  // in the compiler handle
  const char* CompilerOptions::*library;
};

// In the order in which they stand in the handle and are filled.
constexpr LoaderRow kPhaseLoaders[] = {
#define ROW(kind, field, library) \
  {kind, offsetof(CompilerHandle, field), sizeof(CompilerHandle::field), &CompilerOptions::library}
    ROW(VTC_LOADER_COMPILER_LIBRARY, clLoader, clLibrary),
    ROW(VTC_LOADER_FRONT_END, frontEndLoader, frontEndLibrary),
    ROW(VTC_LOADER_OPTIMIZER, optimizerLoader, optimizerLibrary),
    ROW(VTC_LOADER_LINKER, linkerLoader, linkerLibrary),
    ROW(VTC_LOADER_CODE_GEN, codeGenLoader, codeGenLibrary),
    ROW(VTC_LOADER_BACK_END, backEndLoader, backEndLibrary),
#undef ROW
};

constexpr const char* kDefaultShaderCompiler = "dodirori";
constexpr size_t kExportTableRoom = 2 * sizeof(SCExportTable);  // an external shader compiler may fill more slots than we know

// What the last record given to vtcLoader_OnLoad held before, for vtcLoader_OnUnload. Guarded by the driver
// lock.
CompilerLibraryLoader savedLibraryLoader;

PhaseLoaderHeader& headerAt(CompilerHandle& compiler, const LoaderRow& row) {
  return *reinterpret_cast<PhaseLoaderHeader*>(reinterpret_cast<char*>(&compiler) + row.offset);
}

void storeLibrarySlots(CompilerLibraryLoader& loader) {
  using namespace builtin;
  loader = {loader.header, init, fini, compile, link, getLog, retrieveType, setType, convertType, disassemble,
            getDeviceBinary, insertSection, extractSection, removeSection, insertSymbol, extractSymbol,
            removeSymbol, queryInfo, dbgAddArgument, dbgRemoveArgument, setupPhaseDefaults, jitCreate, jitCopy,
            jitDestroy, jitSize, jitData, jitFinalize, jitGlobalsSize, jitIterateSymbols, jitDisassembleKernel};
}

template <class Loader>
void storePhaseSlots(void* record, void (*fill)(Loader&)) {
  Loader& loader = *static_cast<Loader*>(record);
  PhaseLoaderHeader header = loader.header;
  loader = {};
  loader.header = header;
  fill(loader);
}

char* copyName(CompilerHandle& compiler, const char* name) {
  size_t size = strlen(name) + 1;
  void* copy = allocFuncOf(&compiler)(size);
  return copy ? static_cast<char*>(memcpy(copy, name, size)) : nullptr;
}

// A library that isn't there leaves the built-in functions in place; one that refuses is an error.
bool loadPhaseLibrary(CompilerHandle& compiler, PhaseLoaderHeader& header, const char* name, VtcLoaderKind kind) {
  void* module = name ? host::loadModule(name) : nullptr;
  if (!module) return true;
  header.module = module;
  auto onLoad = reinterpret_cast<LoaderFunction>(host::findSymbol(module, "vtcLoader_OnLoad"));
  if (onLoad && onLoad(&header, kind) == 0) {
    header.module = module;
    header.libraryName = copyName(compiler, name);
    header.isBuiltin = 0;
    return true;
  }
  header.module = nullptr;
  host::unloadModule(module);
  return false;
}

void unloadPhaseLibrary(CompilerHandle& compiler, PhaseLoaderHeader& header, VtcLoaderKind kind) {
  if (header.isBuiltin || !header.module) return;
  void* module = header.module;  // the library may rewrite the record
  void* name = const_cast<char*>(header.libraryName);
  if (auto onUnload = reinterpret_cast<LoaderFunction>(host::findSymbol(module, "vtcLoader_OnUnload")))
    onUnload(&header, kind);
  host::unloadModule(module);
  if (name) freeFuncOf(&compiler)(name);
}

// An external shader compiler stays loaded for as long as the process lives.
bool fillShaderCompiler(CompilerHandle& compiler, const char* name) {
  ShaderCompilerLoader& loader = compiler.scLoader;
  loader = {{sizeof loader, 1}};

  auto checkCompatibility = SCCheckCompatibility;
  auto getExportFunctions = SCGetExportFunctions;
  void* module = host::loadModule(name ? name : kDefaultShaderCompiler);
  if (module) {
    checkCompatibility =
        reinterpret_cast<decltype(checkCompatibility)>(host::findSymbol(module, "SCCheckCompatibility"));
    getExportFunctions =
        reinterpret_cast<decltype(getExportFunctions)>(host::findSymbol(module, "SCGetExportFunctions"));
  }
  void* room = nullptr;
  if (checkCompatibility && getExportFunctions && checkCompatibility(kSCVersion, sizeof(SCExportTable)) == 0 &&
      (room = allocFuncOf(&compiler)(kExportTableRoom))) {
    loader.exports = static_cast<SCExportTable*>(memset(room, 0, kExportTableRoom));
    getExportFunctions(loader.exports);
    return true;
  }
  host::unloadModule(module);
  return false;
}

}  // namespace

bool fillLoaders(CompilerHandle& compiler, const CompilerOptions* options) {
  for (const LoaderRow& row : kPhaseLoaders) {
    PhaseLoaderHeader& header = headerAt(compiler, row);
    header = {uint32_t(row.size), 1};
    if (row.kind == VTC_LOADER_COMPILER_LIBRARY) storeLibrarySlots(compiler.clLoader);
    const char* library = !options ? nullptr : options->*row.library ? options->*row.library : options->clLibrary;
    if (!loadPhaseLibrary(compiler, header, library, row.kind)) return false;
  }
  return fillShaderCompiler(compiler, options ? options->scLibrary : nullptr);
}

void emptyLoaders(CompilerHandle& compiler) {
  for (const LoaderRow& row : kPhaseLoaders)
    if (row.kind != VTC_LOADER_COMPILER_LIBRARY) unloadPhaseLibrary(compiler, headerAt(compiler, row), row.kind);
  if (compiler.scLoader.exports) freeFuncOf(&compiler)(compiler.scLoader.exports);
  unloadPhaseLibrary(compiler, compiler.clLoader.header, VTC_LOADER_COMPILER_LIBRARY);
}

VtcError builtin::setupPhaseDefaults(CompilerHandle* compiler) {
  fillFrontEnd(compiler->frontEndLoader);
  fillLinker(compiler->linkerLoader);
  fillOptimizer(compiler->optimizerLoader);
  fillCodeGen(compiler->codeGenLoader);
  fillBackEnd(compiler->backEndLoader);
  return VTC_SUCCESS;
}

uint32_t vtcLoader_OnLoad(void* record, VtcLoaderKind kind) {
  constexpr uint32_t kSizes[] = {sizeof(CompilerLibraryLoader), sizeof(FrontEndLoader), sizeof(LinkerLoader),
                                 sizeof(OptimizerLoader),       sizeof(CodeGenLoader),  sizeof(BackEndLoader),
                                 sizeof(ShaderCompilerLoader)};
  if (!record || kind >= VTC_LOADER_COUNT) return 2;
  if (static_cast<PhaseLoaderHeader*>(record)->structSize != kSizes[kind]) return 1;
  switch (kind) {
    case VTC_LOADER_COMPILER_LIBRARY: {
      auto& loader = *static_cast<CompilerLibraryLoader*>(record);
      const host::Sharing lock;
      savedLibraryLoader = loader;
      storeLibrarySlots(loader);
      break;
    }
    case VTC_LOADER_FRONT_END: storePhaseSlots(record, builtin::fillFrontEnd); break;
    case VTC_LOADER_LINKER: storePhaseSlots(record, builtin::fillLinker); break;
    case VTC_LOADER_OPTIMIZER: storePhaseSlots(record, builtin::fillOptimizer); break;
    case VTC_LOADER_CODE_GEN: storePhaseSlots(record, builtin::fillCodeGen); break;
    case VTC_LOADER_BACK_END: storePhaseSlots(record, builtin::fillBackEnd); break;
    case VTC_LOADER_SHADER_COMPILER: {
      void* table = malloc(sizeof(SCExportTable));
      if (!table) return 3;
      if (SCCheckCompatibility(kSCVersion, sizeof(SCExportTable)) != 0) return free(table), 4;
      auto& loader = *static_cast<ShaderCompilerLoader*>(record);
      loader.exports = static_cast<SCExportTable*>(table);
      SCGetExportFunctions(loader.exports);
    }
  }
  return 0;
}

uint32_t vtcLoader_OnUnload(void* record, VtcLoaderKind kind) {
  if (!record) return 2;
  if (kind != VTC_LOADER_COMPILER_LIBRARY) return 1;
  const host::Sharing lock;
  *static_cast<CompilerLibraryLoader*>(record) = savedLibraryLoader;
  return 0;
}
