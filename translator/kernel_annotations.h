// What the back end for GPUs is told of kernels, beyond their signature:
//
//   llvm.PROPERTY.annotations.KERNEL   which parameters are images, samplers, restrict pointers ...
//   llvm.global.annotations            work-group sizes, and the kernel's variables in local and region memory
//   llvm.coarse.annotations            texts of the attribute "coarse"
//   zor.opencl.waves_per_simd_hint     metadata
#pragma once
#include "frontend/opencl/kernel_info.h"
#include "translator/translator.h"

// `info` may be null.
void writeKernelAnnotations(T2lTranslator& t, const llvm::Function* kernel, const fe::KernelInfo* info,
                            const fe::il_variable* firstParameter);
void collectGlobalAnnotations(T2lTranslator& t, llvm::Function* kernel, const fe::KernelInfo* info);
void writeGlobalAnnotations(T2lTranslator& t);
void addWavesPerSimdHints(T2lTranslator& t);

// The OpenCL name of a parameter's type: "float4", "struct S", "int*".
std::string kernelArgTypeName(const fe::il_type* type);
