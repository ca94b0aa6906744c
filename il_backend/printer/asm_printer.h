#pragma once

namespace llvm {
class Target;
}
void registerZorilPrinter(llvm::Target&);
