// What `#pragma unroll` and its attribute say about a loop.
//
// The translator writes it at the branch that ends the loop's header: !LoopPragmaInfo !{!"k.cl", i32 12, i32 1, i32 4}
// is line 12, a pragma, unroll by 4 (0: completely, 1: not at all). The header may soon be another one, so the first
// pass moves the note to where LLVM keeps what it knows of a loop. The other two stand before and after loop deletion,
// ahead of unrolling.
#pragma once

#include <llvm/Pass.h>

llvm::FunctionPass* createReadLoopPragmasPass();
std::pair<llvm::Pass*, llvm::Pass*> createLoopPragmaPasses();
