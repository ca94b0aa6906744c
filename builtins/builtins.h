// Code that compiled kernels are linked with, embedded in this library as LLVM bitcode.
#pragma once

#include <string_view>

namespace builtins {

using Bitcode = std::string_view;  // a whole module; lives as long as the library

// The OpenCL functions of a target family: modules in the order in which they are linked, the most specific
// first. `count` is 0 for a family that has none.
struct LibrarySet {
  const Bitcode* modules;
  unsigned count;
};
LibrarySet librarySetOf(unsigned targetFamilyId);

// What x86 code calls without being asked to, for programs that run in this process ...
extern const Bitcode x86Runtime;
// ... and for DLLs: an i386 COFF object.
extern const std::string_view x86RuntimeObject;

}  // namespace builtins
