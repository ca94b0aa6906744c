// Compiler and binary handles: what makes one valid, whose memory it uses, and the build log.
#include "common/handles.h"

#include <atomic>
#include <cstddef>
#include <cstring>

#include "common/targets.h"

namespace {

std::atomic<uint32_t> buildIds{0};

}  // namespace

bool checkCompiler(CompilerHandle* c, ResetLog reset) {
  if (!c || c->structSize != sizeof(CompilerHandle)) return false;
  if (c->clLoader.header.structSize != sizeof(CompilerLibraryLoader) ||
      c->frontEndLoader.header.structSize != sizeof(FrontEndLoader) ||
      c->optimizerLoader.header.structSize != sizeof(OptimizerLoader) ||
      c->linkerLoader.header.structSize != sizeof(LinkerLoader) ||
      c->codeGenLoader.header.structSize != sizeof(CodeGenLoader) ||
      c->backEndLoader.header.structSize != sizeof(BackEndLoader) ||
      c->scLoader.header.structSize != sizeof(ShaderCompilerLoader))
    return false;
  if (reset == ResetLog::Yes && c->buildLog) {
    freeFuncOf(c)(c->buildLog);
    c->buildLog = nullptr;
    c->buildLogLength = 0;
  }
  return true;
}

bool checkBinary(const BinaryHandle* binary) {
  return binary && binary->container && isValidTarget(binary->target);
}

VtcAllocFunc allocFuncOf(const CompilerHandle* c) {
  return c->structSize && c->structSize != kSizeWithoutCallbacks<CompilerHandle> && c->allocFunc ? c->allocFunc : malloc;
}

VtcFreeFunc freeFuncOf(const CompilerHandle* c) {
  return c->structSize && c->structSize != kSizeWithoutCallbacks<CompilerHandle> && c->freeFunc ? c->freeFunc : free;
}

VtcAllocFunc allocFuncOf(const BinaryHandle* b) {
  return b->structSize == kFullBinaryHandle && b->options.allocFunc ? b->options.allocFunc : malloc;
}

VtcFreeFunc freeFuncOf(const BinaryHandle* b) {
  return b->structSize == kFullBinaryHandle && b->options.freeFunc ? b->options.freeFunc : free;
}

BifFlags& flagsOf(BinaryHandle* b) {
  size_t offset = offsetof(BinaryHandle, flags) - (b->structSize == kShortBinaryHandle ? kCallbacksSize : 0);
  return *reinterpret_cast<BifFlags*>(reinterpret_cast<char*>(b) + offset);
}

void setFlag(BinaryHandle* binary, unsigned bit, bool on) {
  uint32_t& word = flagsOf(binary).bits[bit / 32];
  uint32_t mask = 1u << bit % 32;
  word = on ? word | mask : word & ~mask;
}

void appendBuildLog(CompilerHandle* c, std::string_view text) {
  if (text.empty()) return;
  char* log = static_cast<char*>(allocFuncOf(c)(c->buildLogLength + text.size() + 2));
  if (!log) return;  // better to miss a message than to lose the log
  char* end = log;
  if (c->buildLog) end = static_cast<char*>(mempcpy(end, c->buildLog, c->buildLogLength));
  end = static_cast<char*>(mempcpy(end, text.data(), text.size()));
  if (end[-1] != '\n') *end++ = '\n';
  *end = 0;
  if (c->buildLog) freeFuncOf(c)(c->buildLog);
  c->buildLog = log;
  c->buildLogLength = end - log;
}

uint32_t nextBuildId() { return buildIds++; }
