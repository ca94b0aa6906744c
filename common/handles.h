// Compiler and binary handles: their checks, callbacks and build log.
#pragma once

#include <cstdlib>
#include <string_view>

#include "vtc.h"

enum class ResetLog : bool { No, Yes };

// True when the handle's size and the sizes of its seven loaders are exact. With ResetLog::Yes a valid
// handle's build log is emptied: that is how each exported call begins.
bool checkCompiler(CompilerHandle* compiler, ResetLog reset = ResetLog::Yes);
bool checkBinary(const BinaryHandle* binary);

VtcAllocFunc allocFuncOf(const CompilerHandle* compiler);
VtcFreeFunc freeFuncOf(const CompilerHandle* compiler);
VtcAllocFunc allocFuncOf(const BinaryHandle* binary);
VtcFreeFunc freeFuncOf(const BinaryHandle* binary);

// Records that hold the host's two memory functions have an older form without them, told by its size.
constexpr uint32_t kCallbacksSize = sizeof(VtcAllocFunc) + sizeof(VtcFreeFunc);
template <class Record>
constexpr uint32_t kSizeWithoutCallbacks = sizeof(Record) - kCallbacksSize;

// The options in a short handle have no callbacks, so its flags stand that much earlier.
constexpr uint32_t kFullBinaryHandle = sizeof(BinaryHandle),
                   kShortBinaryHandle = kSizeWithoutCallbacks<BinaryHandle>;
BifFlags& flagsOf(BinaryHandle* binary);
inline bool hasFlag(BinaryHandle* b, unsigned bit) { return flagsOf(b).bits[bit / 32] >> bit % 32 & 1; }
void setFlag(BinaryHandle* binary, unsigned bit, bool on);

// Adds the text and, when it lacks one, a line end. An empty text changes nothing.
void appendBuildLog(CompilerHandle* compiler, std::string_view text);

// Unique in the process; stamped on every BuildOptions record.
uint32_t nextBuildId();

inline void setError(VtcError* err, VtcError value) {
  if (err) *err = value;
}
