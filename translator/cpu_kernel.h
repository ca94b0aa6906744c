// What the host's run time needs to call a kernel (common/kernel_companions.h), from the program's source.
#pragma once
#include "frontend/opencl/kernel_info.h"
#include "translator/translator.h"

// `noted`: null, if nothing was.
void writeCpuKernelMetadata(T2lTranslator& t, const llvm::Function& kernel, const fe::KernelInfo* noted,
                            const fe::il_variable* firstParameter);
void writeKernelStub(T2lTranslator& t, const fe::il_routine* routine, llvm::Function& kernel,
                     const fe::il_variable* firstParameter);
