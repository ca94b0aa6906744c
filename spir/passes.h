// Passes over the names of built-in functions, each known to LLVM's registry by its argument. Compiles don't run them;
// those who prepare programs and libraries for others do.
#pragma once

namespace llvm {
class FunctionPass;
class ModulePass;
class PassRegistry;

void initializeOpenCLIRTransformPass(PassRegistry&);      // openclirtransform
void initializeSPIRLoaderPass(PassRegistry&);             // spirloader
void initializeSPIRVerifierPass(PassRegistry&);           // spirverify
void initializeZORTAVToIA64TranslatorPass(PassRegistry&); // tavtoia64translator
void initializeZORX86AdapterPass(PassRegistry&);          // zor-opencl-x86-adapter
}  // namespace llvm

void initializeSpirPasses(llvm::PassRegistry&);  // all of them

// On hosts all memory is one: to_global(p) is p. Every compile for hosts runs it.
llvm::FunctionPass* createZORX86AddrSpaceCastPass();
