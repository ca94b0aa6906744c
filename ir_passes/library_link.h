// Linking with the built-in library.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace llvm {
class Function;
class Module;
class StringRef;
}  // namespace llvm

// Opens the library module that defines `name`. Null when there is none, or when it was opened before.
using LibraryOpener = std::function<std::unique_ptr<llvm::Module>(llvm::StringRef name)>;

// Brings into `program` what it reaches of the library through calls, pointers and initialisers, and nothing else.
// `modules` are further ones, whose replaceable definitions stand behind those of the library. False: see `error`.
bool linkWithLibraries(llvm::Module& program, std::vector<std::unique_ptr<llvm::Module>> modules,
                       const LibraryOpener& open, std::string& error);

// Takes the library out of a program that was linked before, so that it has it in common with others.
void unlinkLibrary(llvm::Module& program);

// Whether the function came in that way.
bool isOfLibrary(const llvm::Function& function);

// A function without parameters that returns `value`. A body that is already there stays.
void defineConstantFunction(llvm::StringRef name, uint32_t value, llvm::Module& module);
