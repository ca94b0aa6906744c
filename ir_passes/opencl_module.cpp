#include "ir_passes/opencl_module.h"

#include <llvm/IR/Constants.h>
#include <llvm/IR/Module.h>

using namespace llvm;

namespace {

bool isNamed(const GlobalValue& value, StringRef end) {
  return value.getName().startswith("__OpenCL_") && value.getName().endswith(end);
}

StringRef architectureOf(StringRef triple) { return triple.split('-').first; }

}  // namespace

bool isOpenCLKernel(const Function& function) {
  return function.getCallingConv() == CallingConv::SPIR_KERNEL || isNamed(function, "_kernel");
}

bool isKernelStub(const GlobalValue& value) { return isa<Function>(value) && isNamed(value, "_stub"); }

bool isReservedSymbol(const GlobalValue& value) {
  const StringRef name = value.getName();
  if (name.startswith("llvm.") || name.startswith("___")) return true;
  if (isa<Function>(value)) return name.startswith("__zorrt_");
  return isNamed(value, "_metadata") || isNamed(value, "_nature");
}

bool isPreservedSymbol(const GlobalValue& value) {
  const auto* function = dyn_cast<Function>(&value);
  return (function && isOpenCLKernel(*function)) || isKernelStub(value) || isReservedSymbol(value);
}

bool hasKernels(const Module& module) {
  return any_of(module, [](const Function& f) { return !f.isDeclaration() && (isOpenCLKernel(f) || isKernelStub(f)); });
}

bool isHSAILTriple(StringRef triple) {
  return architectureOf(triple) == "hsail" || architectureOf(triple) == "hsail64";
}

bool isGPUTriple(StringRef triple) {
  return architectureOf(triple) == "zoril" || architectureOf(triple) == "zoril64" || isHSAILTriple(triple);
}

unsigned getOpenCLVersion(const Module& module) {
  unsigned newest = 0;
  if (const NamedMDNode* versions = module.getNamedMetadata("opencl.ocl.version"))
    for (const MDNode* version : versions->operands()) {
      if (version->getNumOperands() < 2) continue;
      const auto* major = mdconst::dyn_extract_or_null<ConstantInt>(version->getOperand(0));
      const auto* minor = mdconst::dyn_extract_or_null<ConstantInt>(version->getOperand(1));
      if (major && minor) newest = std::max(newest, unsigned(major->getZExtValue() * 10 + minor->getZExtValue()) * 10);
    }
  return newest;
}
