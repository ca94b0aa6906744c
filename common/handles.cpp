// Compiler and binary handles: what makes one valid, whose memory it uses, and the build log.
#include "common/handles.h"

#include <algorithm>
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

// The log's memory doubles when it is full. How much there is, stands in the handle together with the log that it
// is said of: a phase library may have put another one in its place.
void appendBuildLog(CompilerHandle* c, std::string_view text) {
  if (text.empty()) return;
  uint32_t& capacity = c->buildLogCapacity;
  const auto mark = [&] { return uint32_t(reinterpret_cast<uintptr_t>(c->buildLog)); };
  const size_t needed = (c->buildLog ? c->buildLogLength : 0) + text.size() + 2;
  if (!c->buildLog || c->buildLogOfCapacity != mark() || capacity < needed) {
    const size_t size = std::max<size_t>(needed, c->buildLog ? 2 * size_t(c->buildLogLength) : 0);
    char* log = size <= UINT32_MAX ? static_cast<char*>(allocFuncOf(c)(size)) : nullptr;
    if (!log) return;  // better to miss a message than to lose the log
    if (c->buildLog) {
      memcpy(log, c->buildLog, c->buildLogLength);
      freeFuncOf(c)(c->buildLog);
    } else {
      c->buildLogLength = 0;
    }
    c->buildLog = log;
    c->buildLogOfCapacity = mark();
    capacity = size;
  }
  char* const begin = c->buildLog + c->buildLogLength;
  char* end = static_cast<char*>(mempcpy(begin, text.data(), text.size()));
  std::replace(begin, end, '\0', ' ');  // quoted from a damaged program: there readers would stop
  if (end[-1] != '\n') *end++ = '\n';
  *end = 0;
  c->buildLogLength = end - c->buildLog;
}

uint32_t nextBuildId() { return buildIds++; }
