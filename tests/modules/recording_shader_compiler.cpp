// A shader compiler for the tests: its machine code is a note of what it was asked to compile. What it
// doesn't record comes from the built-in shader compiler.
#pragma GCC visibility push(default)
#include "sc/interface/export_table.h"
#pragma GCC visibility pop

#include <cstdio>
#include <cstring>
#include <string>

#include "vtc.h"

namespace {

SCCreateInfo client;

void* create(const SCCreateInfo* info, void*, uint32_t) {
  client = *info;
  return &client;
}

uint32_t destroy(void* handle) { return handle == &client ? 0 : 3; }

uint32_t compile(void* handle, SC_SRCSHADER* source, SCShaderOutput* output) {
  std::string note = "chip " + std::to_string(client.chipId) + " stage " +
                     std::to_string(SC_SRCSHADER::GetShaderStage(source)) + " options";
  for (uint32_t word : source->u32SCOptions) note += " " + std::to_string(word);
  note += " vector registers " + std::to_string(source->description->numVGPRsAvailable) + " il";
  for (uint32_t i = 0; i < source->ilSize / 4; i++) {
    char word[12];
    snprintf(word, sizeof word, " %x", source->il.ptr[i]);
    note += word;
  }
  void* code = client.allocateCode(client.client, note.size(), &output->code);
  if (handle != &client || !code) return 2;
  memcpy(code, note.data(), note.size());
  output->codeLenInByte = note.size();
  output->NumVgprs = 10;
  output->NumSgprs = 40;
  output->scratchName = "an address";
  void* elements = client.allocateZeroed(client.client, sizeof(UserDataElement),
                                         reinterpret_cast<void**>(&output->extUserElements));
  memset(elements, 7, sizeof(UserDataElement));
  output->extUserElementCount = 1;
  return 0;
}

void print(void* handle, SCPrintCallback callback, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  callback(handle, "", format, arguments);
  va_end(arguments);
}

void dumpHwState(void* handle, const SCShaderOutput* output, const void* code, const void*,
                 SCPrintCallback callback) {
  print(handle, callback, "%.*s\n", int(output->codeLenInByte), static_cast<const char*>(code));
}

void dumpShaderData(void* handle, const SCShaderOutput* output, SCPrintCallback callback) {
  print(handle, callback, "NumSgprs = %u;\n", output->NumSgprs);
}

}  // namespace

uint32_t SCCheckCompatibility(uint32_t, uint32_t) { return 0; }

uint32_t SCGetExportFunctions(SCExportTable* table) {
  ShaderCompilerLoader builtIn{{sizeof builtIn, 1}};
  if (vtcLoader_OnLoad(&builtIn, VTC_LOADER_SHADER_COMPILER)) return 3;
  *table = *builtIn.exports;
  free(builtIn.exports);
  table->SCCreate = create;
  table->SCDestroy = destroy;
  table->SCCompile = compile;
  table->SCDumpHwState = dumpHwState;
  table->SCDumpShaderData = dumpShaderData;
  return 0;
}
