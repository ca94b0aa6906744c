// printf on a processor is the host's own, which knows no vectors: "%v2d" becomes "%d,%d".
#pragma once

namespace llvm {
class Module;
}

// Also those that the program chooses while it runs. Their vectors are separate arguments already.
void convertHostFormats(llvm::Module& module);
