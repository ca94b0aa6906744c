// The IL has no jumps: a function's blocks become one, in which ifs and loops stand for the branches.
#pragma once

namespace llvm {
class FunctionPass;

FunctionPass* createZORILCFGPerform();   // behind register allocation and block placement

}  // namespace llvm
