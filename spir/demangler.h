// Names by Itanium's rules as text: "_Z3maxDv4_iS_" is "max(int vector[4], int vector[4])".
//
// Two things differ from other tools. Our own front end's codes for OpenCL's types are known: "u2v4f" is float4. And a
// pointer with one of SPIR's address spaces prints as two items, "AS1*" and what it points to: who looks for the type
// of a parameter passes over items that contain both "*" and "AS".
#pragma once

#include <string>

#include "llvm/ADT/StringRef.h"

std::string spirDemangle(llvm::StringRef name);  // empty: not a mangled name, or one that words can't tell
