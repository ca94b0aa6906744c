// The shader compiler's only doors: two C functions, and the table of operations that the second one fills.
//
//     SCExportTable sc;
//     if (SCCheckCompatibility(kSCVersion, sizeof sc) == 0 && SCGetExportFunctions(&sc) == 0) {
//       SCCreateInfo info = …;                         // chip id from sc.SCMapChipId, and callbacks
//       void* compiler = sc.SCCreate(&info, &word, 0);
//       uint32_t error = sc.SCCompile(compiler, &source, &output);
//       if (error) puts(sc.SCGetErrorString(error));
//       sc.SCDestroy(compiler);
//     }
//
// An external library that exports the same two functions can take the built-in one's place, so clients
// call through the table alone, and leave out slots that are null.
#pragma once

#include "sc/interface/records.h"

constexpr uint32_t kSCVersion = 0x4001E;   // the version that clients pass; its upper half must match

// The options of SC_SRCSHADER::u32SCOptions.
enum SCOption : uint32_t {
#define SC_OPTION(number, name, effect) name = number,
#include "sc/interface/options.def"
#undef SC_OPTION
  SCOptionCount
};
static_assert(SCOptionCount <= 8 * sizeof(SC_SRCSHADER::u32SCOptions), "clients have no more bits");

enum SCErrorCode : uint32_t {
  SCErrorNone = 0,
  SCErrorUnknown = 1,
  SCErrorMemory = 2,
  SCErrorNotCreated = 3,
  SCErrorProgramOrCompiler = 5,
  SCErrorUnknownChip = 12,
};

// The text that SCTranslateIlText reads.
struct xlt_source {
  const char* text;         // ends with a NUL
  uint32_t size;            // with the NUL; not read
};

// All that the IL text translator needs of its caller. Callbacks may be null.
struct xlt_client_callbacks {
  uint32_t reserved0;       // 0
  void* client;             // first argument of every callback
  void* (*allocate)(void* client, uint32_t size);
  void (*free)(void* client, void* block);
  int (*print)(void* client, const char* format, ...);
  int (*deliver_output)(void* client, const void* data, uint32_t size);   // all tokens, once, at the end
  uint32_t reserved6;       // 0
};

// What SCExpandIlMacros gives back.
struct SCExpandResult {
  int32_t status;           // 0 or 1: expanded
  int32_t detail;           // for some codes, the macro's id
  uint32_t* il;             // from the allocation callback; the caller's
  uint32_t size;            // bytes
};

struct SCExportTable {
  // 0: the handle of a new compiler for one chip, or null. The last two arguments aren't read, but the
  // second must not be null.
  void* (*SCCreate)(const SCCreateInfo* info, void* second, uint32_t third);
  // 1
  uint32_t (*SCDestroy)(void* compiler);
  // 2: compiles one stage program. The output record is the one of the program's stage.
  uint32_t (*SCCompile)(void* compiler, SC_SRCSHADER* source, SCShaderOutput* output);
  // 3, 4: null in the built-in table. An external shader compiler may compile with a second source record.
  uint32_t (*SCCompileSecond)(void* compiler, void* source, SCShaderOutput* output);
  void* unused4;
  // 5: prints a token stream as IL text.
  void (*SCDisassembleIl)(void* printHandle, const uint32_t* il, uint32_t size, SCPrintCallback print);
  // 6: 0 for a handle, 3 for null
  uint32_t (*SCValidateHandle)(void* compiler, uint32_t, uint32_t, uint32_t, uint32_t);
  // 7: the chip id that SCCreateInfo takes, or 0
  uint32_t (*SCMapChipId)(uint32_t hwFamily, uint32_t revision, uint32_t deviceId);
  // 8, 9: read and write bit i of an array of words, as for u32SCOptions; 9 answers the new word
  uint32_t (*SCTestOptionBit)(const uint32_t* words, uint32_t bit);
  uint32_t (*SCSetOptionBit)(uint32_t* words, uint32_t bit, uint32_t value);
  // 10 to 13: listings
  void (*SCDumpSourceShader)(void* printHandle, const SC_SRCSHADER* source, SCPrintCallback print);
  void (*SCDumpHwState)(void* printHandle, const SCShaderOutput* output, const void* state,
                        const void* secondState, SCPrintCallback print);
  void (*SCDumpShaderData)(void* printHandle, const SCShaderOutput* output, SCPrintCallback print);
  void (*SCDisassembleIsa)(void* printHandle, const void* code, uint32_t size, uint32_t chipId,
                           SCPrintCallback print);
  // 14: replaces the macro calls of a token stream of `count` words.
  void (*SCExpandIlMacros)(void* client, const uint32_t* il, uint32_t count,
                           void* (*allocate)(void* client, uint32_t size), uint32_t value,
                           SCExpandResult* result);
  // 15: never null
  const char* (*SCGetErrorString)(uint32_t code);
  // 16: drops what the compiler keeps from one compile to the next
  uint32_t (*SCReleaseCompileState)(void* compiler);
  // 17: turns IL text into tokens; true when the text had no error
  bool (*SCTranslateIlText)(const xlt_source* source, const xlt_client_callbacks* callbacks, uint8_t* flagA,
                            uint8_t* flagB);
  // 18: what the client provides; the value says which part
  void (*SCDumpConstants)(void* printHandle, const SCShaderDescription* description, uint32_t value,
                          SCPrintCallback print);
};
SC_RECORD_SIZE(SCExportTable, 19 * sizeof(void*));

extern "C" {
// 0 when a client of this version and table size can use this shader compiler, else 4.
uint32_t SCCheckCompatibility(uint32_t version, uint32_t tableSize);
// Fills the table; 3 when it is null.
uint32_t SCGetExportFunctions(SCExportTable* table);
}
