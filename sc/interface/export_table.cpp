// Fills the export table with the built-in shader compiler.
//
// Slots that belong to a larger subsystem (the IL translator, the macro expander, the listings) are defined
// there; here stands what the table itself decides: chip ids, option bits, error texts, handles.
#include "sc/interface/export_table.h"

#include <cstring>

#include "sc/core/compiler.h"
#include "sc/il/disassembler.h"
#include "sc/il/macro_expander.h"
#include "sc/il/translate.h"
#include "sc/interface/chip_ids.h"
#include "sc/interface/dumps.h"
#include "sc/interface/stage_dumps.h"
#include "sc/isa_asm/listing.h"
#include "sc/target/target_info.h"

namespace {

struct ErrorRow {
  int32_t internal;
  const char* text;
};

constexpr ErrorRow kErrors[] = {
#define SC_ERROR(code, internal, text) {internal, text},
#include "sc/interface/error_codes.def"
#undef SC_ERROR
};

uint32_t Destroy(void* handle) {
  if (!handle) return SCErrorNotCreated;
  sc::Compiler* compiler = static_cast<sc::Compiler*>(handle);
  const SCCreateInfo client = compiler->info;
  compiler->~Compiler();
  client.free(client.client, compiler);
  return SCErrorNone;
}

// A chip that no family has still gets a handle: its compiles say what is wrong.
void* Create(const SCCreateInfo* info, void* second, uint32_t) {
  if (!info || !second || !info->allocate || !info->free || !info->notify || !info->openFile || !info->closeFile ||
      !info->writeFile || !info->readFile)
    return nullptr;
  if (info->zero) {
    info->free(info->client, nullptr);
    return nullptr;
  }
  void* memory = info->allocate(info->client, sizeof(sc::Compiler));
  if (!memory) return nullptr;
  sc::Compiler* compiler = new (memory) sc::Compiler(*info, sc::mapChipIdToFamily(info->chipId));
  if (!compiler->errorCode && compiler->family) compiler->CreateChip();
  if (!compiler->errorCode) return compiler;
  Destroy(compiler);
  return nullptr;
}

// Of the record that a program's compile fills: that of its stage, or of the pair of stages in whose place it runs.
uint32_t SizeOfOutput(uint32_t family, const SC_SRCSHADER* source) {
  switch (SC_SRCSHADER::GetShaderStage(source)) {
    case SCStagePS: return sizeof(SCShaderOutputPS);
    case SCStageCS: return sizeof(SCShaderOutputCS);
    case SCStageGS: return sizeof(SCShaderOutputGS);
    case SCStageHS: return sizeof(SCShaderOutputHS);
    case SCStageCount: return 0;
  }
  const bool isPair = sc::SCTargetConstants(family).HasMergedStageFields() &&
                      source->description->RejectsTriangles();
  return isPair ? sizeof(SCShaderOutputEsGs) : sizeof(SCShaderOutputVS);
}

uint32_t Compile(void* handle, SC_SRCSHADER* source, SCShaderOutput* output) {
  if (!handle) return SCErrorNotCreated;
  sc::Compiler* compiler = static_cast<sc::Compiler*>(handle);
  const bool complete = source && output && source->il && source->description &&
                        (!source->ilSize || source->ilSize >= 8);   // the stage stands in the second token
  const uint32_t size = complete && compiler->family ? SizeOfOutput(compiler->family, source) : 0;
  const uint32_t error = !complete ? uint32_t(sc::SCFatalProgram)
                         : output->size && output->size < size
                             ? uint32_t(sc::SCFatalTypeTooSmall)  // the client counted on another stage
                             : compiler->Compile(output, source);
  return sc::mapInternalErrorCode(error);
}

uint32_t ReleaseCompileState(void* handle) {
  return handle ? SCErrorNone : SCErrorNotCreated;   // nothing is kept that a client could miss
}

uint32_t ValidateHandle(void* compiler, uint32_t, uint32_t, uint32_t, uint32_t) {
  return compiler ? SCErrorNone : SCErrorNotCreated;
}

uint32_t MapChipId(uint32_t hwFamily, uint32_t revision, uint32_t deviceId) {
  auto within = [revision](uint32_t first, uint32_t last) { return revision >= first && revision <= last; };
  switch (hwFamily) {
    case 110: return 11;
    case 120: return within(40, 59) && (deviceId == 0x67A0 || deviceId == 0x67A1) ? 13 : 12;
    case 125: return 12;
    case 130:
      return within(20, 39) && (deviceId == 0x6929 || deviceId == 0x692B || deviceId == 0x692F) ? 15 : 14;
    case 135: return within(1, 32) ? 14 : within(33, 254) ? 17 : 0;
    case 141:
    case 142: return 16;
    default: return 0;
  }
}

uint32_t TestOptionBit(const uint32_t* words, uint32_t bit) { return words[bit / 32] >> (bit % 32) & 1; }

uint32_t SetOptionBit(uint32_t* words, uint32_t bit, uint32_t value) {
  uint32_t mask = 1u << (bit % 32);
  uint32_t& word = words[bit / 32];
  return word = value ? word | mask : word & ~mask;
}

const char* GetErrorString(uint32_t code) {
  return kErrors[code < sizeof kErrors / sizeof kErrors[0] ? code : SCErrorUnknown].text;
}

void DisassembleIsa(void* printHandle, const void* code, uint32_t size, uint32_t chipId, SCPrintCallback print) {
  if (print) sc::ListFetchShader(printHandle, code, size, sc::mapChipIdToFamily(chipId), &print);
}

void DisassembleIl(void* printHandle, const uint32_t* il, uint32_t size, SCPrintCallback print) {
  if (print) sc::il::DisassembleIlTokens(printHandle, il, size, &print);
}

void ExpandIlMacros(void* client, const uint32_t* il, uint32_t count, void* (*allocate)(void*, uint32_t), uint32_t,
                    SCExpandResult* result) {
  const sc::il::ExpandedProgram program = sc::il::ExpandMacroProgram(il, count);
  const uint32_t size = 4 * program.tokens.size();
  *result = {int32_t(program.result), int32_t(program.detail), nullptr, 0};
  if (!size) return;
  result->il = static_cast<uint32_t*>(allocate(client, size));
  if (!result->il) {
    result->status = int32_t(sc::il::Expansion::OutOfMemory);
    return;
  }
  result->size = size;
  memcpy(result->il, program.tokens.data(), size);
}

}  // namespace

uint32_t SCCheckCompatibility(uint32_t version, uint32_t tableSize) {
  return version >> 16 <= kSCVersion >> 16 && tableSize == sizeof(SCExportTable) ? 0 : 4;
}

uint32_t SCGetExportFunctions(SCExportTable* table) {
  if (!table) return SCErrorNotCreated;
  *table = {Create,           Destroy,     Compile,        nullptr,        nullptr,
            DisassembleIl,    ValidateHandle, MapChipId,   TestOptionBit,  SetOptionBit,
            sc::SCDumpSourceShader, sc::SCDumpHwState, sc::SCDumpShaderData, DisassembleIsa, ExpandIlMacros,
            GetErrorString,   ReleaseCompileState, sc::il::SCTranslateIlText, sc::SCDumpConstants};
  return 0;
}

namespace sc {

uint32_t mapChipIdToFamily(uint32_t chipId) {
  for (uint32_t family = 1; family < chip::End; ++family)
    if (kChipFamilies[family].chipId == chipId) return family;
  return chip::Unknown;
}

uint32_t getChipGeneration(uint32_t family) { return chip::IsKnown(family) ? kChipFamilies[family].generation : 0; }

uint32_t mapInternalErrorCode(uint32_t internal) {
  for (const ErrorRow& row : kErrors)
    if (uint32_t(row.internal) == internal) return &row - kErrors;
  return SCErrorProgramOrCompiler;
}

}  // namespace sc
