// Room in a group's memory for what its work-items exchange: builtins/host/groups.c.
#pragma once

namespace llvm {
class Module;
}

// For hosts, when the program is whole: only then is it known whether any of its functions exchanges something.
void placeGroupSlot(llvm::Module& program);
