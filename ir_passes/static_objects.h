// C++ programs make their objects at file scope in functions of their own, one for each source: "__sti__...".
#pragma once

namespace llvm {
class Module;
}

// `_main` calls them all, once. So it is made when all sources are linked.
void defineMain(llvm::Module& program);
