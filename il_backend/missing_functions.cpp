#include <llvm/ADT/Triple.h>
#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/IR/InstrTypes.h>
#include <llvm/IR/Module.h>

#include "il_backend/target/intrinsic_info.h"
#include "il_backend/target/macros.h"
#include "il_backend/target/zoril.h"
#include "il_backend/zoril_target.h"

using namespace llvm;

// Whether the code generator has something for a call of the declared function.
static bool isKnown(const Function& function, const TargetLibraryInfo& library) {
  LibFunc ofC;
  return function.isIntrinsic() || macroNumber(function.getName()) >= 0 || function.getName() == "printf" ||
         ZORILIntrinsicInfo().getIntrinsicID(&function) ||
         (library.getLibFunc(function, ofC) && library.hasOptimizedCodeGen(ofC));
}

std::vector<std::string> missingFunctions(const Module& module) {
  const TargetLibraryInfoImpl implementation{Triple(module.getTargetTriple())};
  const TargetLibraryInfo library(implementation);
  std::vector<std::string> names;
  for (const Function& function : module) {
    const auto isCall = [&](const User* user) {
      const auto* call = dyn_cast<CallBase>(user);
      return call && call->getCalledOperand() == &function;
    };
    if (function.isDeclaration() && any_of(function.users(), isCall) && !isKnown(function, library))
      names.push_back(function.getName().str());
  }
  for (const GlobalVariable& variable : module.globals()) {  // arrays of groups have no values to begin with
    const unsigned space = variable.getAddressSpace();
    if (variable.isDeclaration() && !variable.use_empty() && space != ZORIL::Local && space != ZORIL::Region)
      names.push_back(variable.getName().str());
  }
  return names;
}
