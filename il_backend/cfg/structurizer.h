// The IL has no jumps: a function becomes one block with ifs and loops, after registers have been allocated.
#pragma once

namespace llvm {
class FunctionPass;

FunctionPass* createZORILCFGPrepare();  // brings the graph into the shape that the next one expects
FunctionPass* createZORILCFGPerform();  // makes one block of it
}  // namespace llvm
