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

// The library's names become those by which SPIR calls its functions: __zor_sadw_4u32 is _Z8zor_sadwDv4_jS_S_.
llvm::ModulePass* createZORTAVToIA64TranslatorPass(bool setsConventions);

// Built-in functions that take pointers with address spaces get a body, which calls the one without:
// _Z6vload4mPU3AS1f calls _Z6vload4mPf.
llvm::ModulePass* createZORX86AdapterPass();

// On hosts all memory is one: to_global(p) is p. Every compile for hosts runs it.
llvm::FunctionPass* createZORX86AddrSpaceCastPass();
