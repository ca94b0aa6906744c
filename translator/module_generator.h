// The finished program of a front-end run as a module: called inside the run, while its records exist.
#pragma once
#include <string>

void tav2llvmGenerateModule(std::string& output);  // appends the module's text or bitcode

std::string targetTripleFor(int targetKind, bool forceTargetTriple);
std::string dataLayoutFor();  // of the front end's current target
