// Code that compiled kernels are linked with, embedded in this library as LLVM bitcode.
#pragma once

#include <string_view>

namespace builtins {

using Bitcode = std::string_view;  // a whole module; lives as long as the library

// The OpenCL functions of a target family: an index from names to small modules, so that linking opens only
// what a program needs. The modules name no target; the program's is the set's.
struct LibrarySet {
  const char* triple;
  const char* dataLayout;
  const std::string_view* archives;  // ended by an empty one; the more specific stand in front
};
const LibrarySet* librarySetOf(unsigned targetFamilyId);  // null for a family that has none

// The module that defines the function or variable `name`. Empty: none does.
Bitcode findModule(const LibrarySet& set, std::string_view name);

// What x86 and x86-64 code calls without being asked to, for programs that run in this process ...
extern const Bitcode x86Runtime, x86_64Runtime;
// ... and for DLLs: a COFF object for the 32-bit ones.
extern const std::string_view x86RuntimeObject;
extern const Bitcode x86_64DllRuntime;

}  // namespace builtins
