// The IL as a target of LLVM: an optimised module goes in, IL text comes out.
//
//     IR passes  ─▶  selection  ─▶  registers  ─▶  structured control flow  ─▶  text
//     passes/        selection/                    cfg/                         printer/
//
// target/ describes the IL to LLVM, module_info.h and function_info.h hold what the steps tell each other. ebb/ saves
// copies between registers, only when asked for: build/il -f +ebb.
#pragma once

#include <string>
#include <vector>

namespace llvm {
class APInt;
class Constant;
class Function;
class Module;
class Target;
}

// Makes the targets "zoril" and "zoril64" known to LLVM; a second call changes nothing. By name, somebody may find those
// of another copy of this library.
void registerZorilTarget();
const llvm::Target& zorilTarget(bool has64BitPointers);

// What the program calls or reads and nobody defines. The code generator would end with a fatal error at the first, which costs
// all memory of the compile for ever.
std::vector<std::string> missingFunctions(const llvm::Module& module);

// The bits of a constant vector of integers as they lie in memory: without gaps, also where lanes have odd widths.
llvm::APInt packLanes(const llvm::Constant& vector);

// Operations on integers of odd widths for which LLVM has wrong code, whatever the target, become others. Gives whether
// there were any.
bool lowerOddWidths(llvm::Function& function);
