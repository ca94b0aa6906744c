// The target's own intrinsics. A program calls them as functions: by the intrinsic's name with a type behind it,
// "llvm.ZORIL.fma.f32", or by the built-in function's, "__zoril_fma_f32". LLVM asks for the number of every function
// that is called but not defined, and makes an intrinsic node of the call if there is one.
#pragma once

#include <llvm/Target/TargetIntrinsicInfo.h>

#include "llvm/ADT/StringRef.h"

namespace llvm {

class ZORILIntrinsicInfo final : public TargetIntrinsicInfo {
 public:
  struct Row {
    StringRef name, builtin;
    bool isOverloaded;
    unsigned memory;         // 1: touches none, 2: any, 3: reads
    StringRef instructions;  // their family; empty: an atomic
  };
  static const Row* rowOf(unsigned id);       // null for LLVM's own
  static unsigned idOf(StringRef name);       // "bit.find.first.hi"

  std::string getName(unsigned id, Type** types = nullptr, unsigned count = 0) const override;
  unsigned lookupName(const char* name, unsigned length) const override;  // 0: no intrinsic
  bool isOverloaded(unsigned id) const override;
  Function* getDeclaration(Module*, unsigned id, Type** types, unsigned count) const override;
};

}  // namespace llvm
