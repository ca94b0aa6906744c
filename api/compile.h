// The compile driver, for the exported functions and the other operations that run phases.
#pragma once

#include <mutex>

#include "vtc.h"

// Guards what all compilers of the process share: the registration of LLVM's targets and passes, and the loader
// that vtcLoader_OnLoad saved.
std::recursive_mutex& driverLock();

// What comes before a compile or link: parses the text into the binary's build options and fills the
// compiler's empty phase slots. For a compile it also sets the flags that say what the binary keeps.
enum class OptionsFor { Compile, Link };
VtcError prepareOptions(CompilerHandle* compiler, const char* text, BinaryHandle* binary, OptionsFor use);

// Notes in the binary which version of the library made its content.
VtcError insertVersionString(CompilerHandle* compiler, BinaryHandle* binary);
