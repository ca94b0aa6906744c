// The compile driver, for the exported functions and the other operations that run phases.
#pragma once

#include <mutex>
#include <string>

#include "vtc.h"

// Held around every pipeline run and every change of what LLVM keeps for the whole process: options,
// targets, passes.
std::recursive_mutex& driverLock();

// What vtcCompile does before its slot: parses the text into the binary's build options, sets the flags
// that say what the binary keeps, and fills the compiler's empty phase slots.
VtcError prepareCompileOptions(CompilerHandle* compiler, const char* text, BinaryHandle* binary);

// Keeps the text as the binary's symbol `name`; one that is there already is replaced.
void recordBuildOptions(CompilerHandle* compiler, BinaryHandle* binary, const std::string& text,
                        const std::string& name);
VtcError insertVersionString(CompilerHandle* compiler, BinaryHandle* binary);
