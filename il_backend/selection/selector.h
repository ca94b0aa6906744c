#pragma once

#include <llvm/Support/CodeGen.h>

namespace llvm {
class FunctionPass;
class TargetMachine;

FunctionPass* createZORILDAGToDAGISel(TargetMachine&, CodeGenOpt::Level);
}  // namespace llvm
