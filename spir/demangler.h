// Names by Itanium's rules as text: "_Z3maxDv4_iS_" is "max(int vector[4], int vector[4])".
//
// Two things differ from other tools. Our own front end's codes for OpenCL's types are known: "u2v4f" is float4. And a
// pointer with one of SPIR's address spaces prints as two items, "AS1*" and what it points to: who looks for the type
// of a parameter passes over items that contain both "*" and "AS".
#pragma once

#include <cstddef>
#include <string>

#include "llvm/ADT/StringRef.h"

// The interface of C++'s own __cxa_demangle. Null: `status` says why.
//
//     0 done   -1 out of memory, or too large   -2 not a mangled name   -3 wrong arguments   1 can't be told in words
//
// Who calls it releases the text with free(). `buffer`, when given, comes from malloc(), and *length tells its size.
char* spirDemangle(const char* mangled, char* buffer, size_t* length, int* status);

std::string spirDemangle(llvm::StringRef name);  // empty: not a mangled name
