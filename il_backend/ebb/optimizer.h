// Behind register allocation: what reads a copy reads its source, and then nobody needs the copy.
//
//     mov r35, r34.y                              VEXTRACT, or COPY
//     add r36, r35, r33      add r36, r34.y, r33
#pragma once

namespace llvm {
class FunctionPass;
class MachineFunction;

FunctionPass* createZORILMachineEBB();

// Deletes what computes values that nobody reads. True: there was something.
bool eliminateDeadInstructions(MachineFunction&);

}  // namespace llvm
