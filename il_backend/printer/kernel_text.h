// What stands around a function's instructions: the wrapper that starts a kernel, declarations, and metadata.
//
//     func 1024 ; __OpenCL_k_kernel      the wrapper: work-item ids, then a call of the kernel's stub
//     endfunc
//     ;ARGSTART:…                        its metadata: arguments, memory, resources
//     mdef(1026)_out(0)_in(1)_outline ; k
//     …                                  the kernel's code
#pragma once

#include "il_backend/function_info.h"

namespace llvm {

class ZORILKernelText {
 public:
  ZORILKernelText(ZORILMachineFunctionInfo&, raw_ostream&);

  void writeWrapper();             // with its metadata; kernels only
  void writeOpening();             // of the body
  void declareResources();
  void writeLiteralDeclarations();
  void writeClosing();             // with the body's metadata

 private:
  bool isMacro() const { return (info.isKernel() || info.subtarget.MacroCall) && !isStubName(fullName); }
  void writeKernelHeader();
  void writeKernelPrologue();
  void collectArgumentMetadata();
  void collectPointerMetadata(const Argument&, unsigned row);
  void declareConstantBuffers();
  void declarePrivateMemory();
  void writeMetadataBlock(bool isWrapper);
  void writePrintfLines();
  void writeReflection();

  ZORILMachineFunctionInfo& info;
  const ZORILSubtarget& subtarget;
  ZORILModuleInfo& module;
  raw_ostream& out;
  const std::string fullName, name;  // __OpenCL_k_kernel, k
  const uint32_t id;                 // the body's
};

// Where debug information finds a variable: ".global@k_cllocal_a:16".
void writeGlobalVariable(const GlobalVariable&, const ZORILModuleInfo&, raw_ostream&);

// A kernel argument's type in metadata: "i32", "float", "struct".
StringRef metadataTypeName(const Type*, ZORILMachineFunctionInfo*, bool isSigned);

}  // namespace llvm
