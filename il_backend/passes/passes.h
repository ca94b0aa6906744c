// The passes between an optimised module and instruction selection.
#pragma once

namespace llvm {
class FunctionPass;
class ModulePass;

// Gives each kernel its stub: a function without parameters that calls it. The wrapper in the text starts the stub.
ModulePass* createZORILCreateKernelStub();
// Reads the module's annotations; from then on ZORILModuleInfo knows its kernels.
ModulePass* createZORILReadModule();
// Images and samplers become the numbers by which instructions name them.
ModulePass* createZORILImagePass();
// Large copies become loops.
FunctionPass* createZORILLowerAggrCopies();
// Private arrays get places in their functions' frames.
FunctionPass* createZORILPrivateArrays();
// Calls of the program's functions become their bodies.
FunctionPass* createZORILInlinePass();
// Calls of printf become calls of the library's functions that write what the host prints.
FunctionPass* createZORILPrintfConvert();
// Structs that remaining calls pass by value are copied.
FunctionPass* createZORILByValueCopies();
// What is known of a kernel's group size goes into its code.
FunctionPass* createZORILPeepholeOpt();
// Atomic loads and stores become volatile ones.
FunctionPass* createZORILAtomics();
// Accesses through pointers that may lead to private memory or to variables of the program (tables.h).
FunctionPass* createZORILTables();
// What LLVM's legaliser gets wrong.
FunctionPass* createZORILOddTypes();
// Debuggers know of values that are in no register.
FunctionPass* createZORILDebugValues();
}  // namespace llvm
