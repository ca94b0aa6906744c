// The built-in functions behind the loaders' slots, by the file that holds them. Their contracts are those
// of the slots in vtc.h; the exported functions check handles and arguments before they call a slot.
#pragma once

#include <string>
#include <string_view>

#include "vtc.h"

namespace builtin {

// life_cycle.cpp
void* init(CompilerHandle*, uint32_t, uint32_t, VtcError*);
VtcError fini(void* initResult);
const char* getLog(CompilerHandle*);
VtcError setupPhaseDefaults(CompilerHandle*);

// compile.cpp
VtcError compile(CompilerHandle*, BinaryHandle*, const char* options, VtcBinaryType from, VtcBinaryType to,
                 VtcLogFunc);

// link.cpp
VtcError link(CompilerHandle*, BinaryHandle*, uint32_t count, BinaryHandle**, VtcBinaryType,
              const char* options, VtcLogFunc);

// operations.cpp
const void* retrieveType(CompilerHandle*, BinaryHandle*, const char* kernel, size_t* size, VtcBinaryType,
                         VtcError*);
VtcError setType(CompilerHandle*, BinaryHandle*, const char* kernel, VtcBinaryType, const void* data,
                 size_t size);
VtcError convertType(CompilerHandle*, BinaryHandle*, const char* kernel, VtcBinaryType);
const void* getDeviceBinary(CompilerHandle*, BinaryHandle*, const char* kernel, size_t* size, VtcError*);
VtcError insertSection(CompilerHandle*, BinaryHandle*, const void* data, size_t size, VtcSectionKind);
const void* extractSection(CompilerHandle*, BinaryHandle*, size_t* size, VtcSectionKind, VtcError*);
VtcError removeSection(CompilerHandle*, BinaryHandle*, VtcSectionKind);
VtcError insertSymbol(CompilerHandle*, BinaryHandle*, const void* data, size_t size, VtcSectionKind,
                      const char* name);
const void* extractSymbol(CompilerHandle*, BinaryHandle*, size_t* size, VtcSectionKind, const char* name,
                          VtcError*);
VtcError removeSymbol(CompilerHandle*, BinaryHandle*, VtcSectionKind, const char* name);

// query.cpp
VtcError queryInfo(CompilerHandle*, BinaryHandle*, VtcQueryType, const char* kernel, void* out, size_t* size);
VtcError disassemble(CompilerHandle*, BinaryHandle*, const char* kernel, VtcLogFunc);

// debug_arguments.cpp
VtcError dbgAddArgument(CompilerHandle*, BinaryHandle*, const char* kernel, const char* name, uint8_t flag);
VtcError dbgRemoveArgument(CompilerHandle*, BinaryHandle*, const char* kernel, const char* name);

// jit_image.cpp
void* jitCreate(const void* object, size_t size, BinaryHandle*, VtcError*);
void* jitCopy(const void* object, size_t size, VtcError*);
std::string missingInObject(std::string_view object);  // why it doesn't load, for the build log: no slot of its own
VtcError jitDestroy(void* image);
size_t jitSize(void* image, VtcError*);
const void* jitData(void* image, VtcError*);
VtcError jitFinalize(void* image);
size_t jitGlobalsSize(void* image, VtcError*);
VtcError jitIterateSymbols(void* image, VtcSymbolFunc, void* user);
char* jitDisassembleKernel(void* image, const char* kernel, VtcError*);

// phases/: each file fills the null slots of its loader.
void fillFrontEnd(FrontEndLoader&);    // front_end.cpp
void fillLinker(LinkerLoader&);        // linker.cpp
void fillOptimizer(OptimizerLoader&);  // optimizer.cpp
void fillCodeGen(CodeGenLoader&);      // code_gen.cpp
void fillBackEnd(BackEndLoader&);      // back_end.cpp

}  // namespace builtin
