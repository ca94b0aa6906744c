// Kernels of IL text as the library prints it, for the tests' executor.
#pragma once

#include "gpu_backend/il_program.h"
#include "tools/gpu_kernel.h"

// A chip of a family, for the library. The code generator has none of the last one: its chips can do what those before
// it can.
const char* chipOf(uint32_t family);

bool isGpuModule(const std::string& text);

// With what its metadata says about its arguments, and the formats of what it prints. No name: the only kernel. Throws
// what is wrong.
GpuKernel kernelOf(uint32_t family, const std::string& text, const std::string& name, const std::string& options,
                   const sctest::NamedSwitches& switches = {}, const sc::PipelineStep* pipeline = nullptr,
                   std::vector<PrintfMetadata>* formats = nullptr);
