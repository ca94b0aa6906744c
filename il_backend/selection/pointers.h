// Which resource a pointer goes through. All UAVs show the same memory; accesses of different ones may change places.
#pragma once

#include "il_backend/function_info.h"

namespace llvm {

// Gives arguments of a kernel that nothing else points to a UAV of their own, from 12 on.
void assignUavIds(ZORILMachineFunctionInfo&);
// Gives local arrays that no unknown pointer reaches a resource of their own, from 2 on.
void assignLocalIds(ZORILMachineFunctionInfo&);
// That of an access through this pointer, which may be null.
unsigned uavIdOf(const ZORILMachineFunctionInfo&, const Value* pointer, unsigned space);

}  // namespace llvm
