#include "sc/core/compiler.h"

#include <stdarg.h>

#include "sc/core/retry.h"

namespace sc {

Compiler::Compiler(const SCCreateInfo& createInfo, uint32_t chipFamily)
    : info(createInfo), family(chipFamily), switches(chipFamily) {
  switches.SetupDefaultSwitches();
  if (void* memory = info.allocate(info.client, sizeof(CompileRetryState)))
    retry = new (memory) CompileRetryState();
  else
    SetError(SCFatalMemory, -1);
}

Compiler::~Compiler() { Release(true); }

void* Compiler::Alloc(uint32_t size) {
  void* block = info.allocate(info.client, size);
  if (!block) FatalError(SCFatalMemory);
  return block;
}

void* Compiler::AllocZeroed(uint32_t size) {
  if (!info.allocateZeroed) return nullptr;
  void* place = nullptr;
  void* block = info.allocateZeroed(info.client, size, &place);
  if (!block) FatalError(SCFatalMemory);
  return block;
}

void Compiler::Print(const char* format, ...) {
  if (!info.print) return;
  va_list arguments;
  va_start(arguments, format);
  info.print(info.client, "", format, arguments);
  va_end(arguments);
}

void Compiler::MissingStep(const char* name) {
  Print("Error: the shader compiler has no step \"%s\" yet\n", name);
  FatalError(SCFatalInternal);
}

void Compiler::ReleasePeepholeLibrary() {
  peepholeLibrary = nullptr;
  Arena::Destroy(this, peepholeArena);
}

void Compiler::Release(bool full) {
  for (Arena*& arena : arenas) Arena::Destroy(this, arena);
  ResetState();
  if (!full) return;
  ReleasePeepholeLibrary();
  if (retry) Free(retry);
  retry = nullptr;
}

void Compiler::ResetForCompile() {
  group = nullptr;
  SetError(SCFatalNone, 0);
  for (uint32_t slot = 0; slot < 5; ++slot) EnsureArena(slot);
}

void Compiler::ResetState() {
  cfg = nullptr;
  oldIr = nullptr;
  targetInfo = nullptr;
  targetTransform = nullptr;
  shaderInfo = nullptr;
  shaderInterface = nullptr;
  debugMap = nullptr;
  registerAllocation = nullptr;
  scheduler = nullptr;
  nextInstId = 0;
  for (int32_t& next : nextRegister) next = 0;
  nextMemoryToken = 0;
  nextDownwardId = -1;
  for (uint32_t i = 0; i < 8; ++i) interpolantMap[i] = i;
  colorTargetCount = 0;
}

}  // namespace sc
