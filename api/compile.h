// The compile driver, for the exported functions and the other operations that run phases.
#pragma once

#include "vtc.h"

// What comes before a compile or link: parses the text into the binary's build options and fills the
// compiler's empty phase slots. For a compile it also sets the flags that say what the binary keeps.
enum class OptionsFor { Compile, Link };
VtcError prepareOptions(CompilerHandle* compiler, const char* text, BinaryHandle* binary, OptionsFor use);

// Notes in the binary which version of the library made its content.
VtcError insertVersionString(CompilerHandle* compiler, BinaryHandle* binary);

// For what has just got new LLVM IR or later content, up to `type`: the code that earlier compiles left, and what
// they told of its kernels, is another program's, and a compile from VTC_TYPE_DEFAULT would start with it.
void removeCodeBehind(CompilerHandle* compiler, BinaryHandle* binary, VtcBinaryType type);
