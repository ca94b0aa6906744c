// What the host's run time needs to call a kernel k:
//
//   __OpenCL_k_metadata   its parameters, work-group sizes and need of local memory
//   __OpenCL_k_stub       takes the arguments out of one block of memory and calls the kernel
//
// In the block, each argument lies behind the one before it, at the next multiple of its alignment or of 16, whichever
// is less.
#pragma once
#include "frontend/opencl/kernel_info.h"
#include "translator/translator.h"

void writeCpuKernelMetadata(T2lTranslator& t, const fe::il_routine* routine, const std::string& kernelName,
                            const fe::KernelInfo* info, const fe::il_variable* firstParameter);
void writeKernelStub(T2lTranslator& t, fe::il_routine* routine, llvm::Function* kernel,
                     const fe::il_variable* firstParameter);
