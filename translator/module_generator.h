// The finished program of a front-end run as a module: called inside the run, while its records exist.
#pragma once
#include <string>

// Appends the module's text or bitcode. `sourceName`: see tav2llvmCompile.
void tav2llvmGenerateModule(std::string& output, const std::string& sourceName = "");

std::string targetTripleFor(int targetKind, bool forceTargetTriple);
std::string dataLayoutFor();  // of the front end's current target
