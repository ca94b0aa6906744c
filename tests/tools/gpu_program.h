// A kernel of a program binary for GPUs, as the exported functions tell of it.
#pragma once

#include "tools/gpu_host.h"

class GpuProgramKernel {
 public:
  // No name: the only kernel. Throws what is wrong.
  GpuProgramKernel(CompilerHandle*, BinaryHandle*, std::string name);
  // The records point to texts in here.
  GpuProgramKernel(const GpuProgramKernel&) = delete;

  GpuHost::Kernel kernel;
  std::vector<PrintfRecord> formats;

 private:
  std::vector<char> arguments_, printfs_;
};
