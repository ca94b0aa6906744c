// Which functions of a GPU program stay functions.
#pragma once

#include <cstdint>

namespace llvm {
class Function;
class Module;
}  // namespace llvm

struct InlinerControls {
  bool userNoInline;             // all functions are candidates, not only those that the source marks
  uint32_t costThreshold;        // instructions that a function must save by not being copied
  uint32_t sizeThreshold;        // smaller ones are always inlined
  uint32_t kernelSizeThreshold;  // programs without a kernel of that size are inlined completely
  bool multiLevelCalls;          // a function that stays may call others that stay
};

void applyInlinerControls(const InlinerControls& controls, llvm::Module& program);

// Code generators handle images only where they can see which one it is, so these functions are always inlined.
bool hasImageArgument(const llvm::Function& function);
