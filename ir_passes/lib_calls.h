// Calls of built-in functions become cheaper: a constant, an instruction or two, or a faster function.
//
// What changes a result is done only when the program's options allow it. Three steps know of each other only by their
// order: constants, the pair of sin and cos, then what each function is in terms of others.
#pragma once

#include <llvm/ADT/StringSet.h>
#include <llvm/IR/IRBuilder.h>

#include "ir_passes/lib_func.h"

struct LlvmCompileOptions;

namespace llvm {
class AAResults;

class ZORLibCalls {
 public:
  explicit ZORLibCalls(const LlvmCompileOptions* options);

  // True: the call changed, or is gone.
  bool fold(CallInst& call, AAResults& aliases);
  bool useNative(CallInst& call);

  void setUseNativeList(StringRef list);  // "all", or names with commas

 private:
  using Function = llvm::Function;
  using Descriptor = LibFuncDescriptor;

  Function* getFunction(Module& module, const Descriptor& function) const;
  Function* getNativeFunction(Module& module, Descriptor function) const;

  // Each gives what the call's result is, or null when it knows nothing better. (lib_call_constants.cpp)
  Constant* foldByTable(const CallInst& call, const Descriptor& function) const;
  Constant* foldOperation(const CallInst& call, const Descriptor& function) const;
  Constant* evaluateCall(CallInst& call, const Descriptor& function) const;

  // (lib_call_rewrites.cpp)
  Value* rewrite(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const;
  Value* foldFMA(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const;
  Value* foldExponential(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const;
  Value* foldLogarithm(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const;
  Value* foldRootn(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const;
  Value* foldPow(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const;
  Value* powByExponential(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const;

  bool foldSinCos(CallInst& call, const Descriptor& function, AAResults& aliases) const;  // (lib_call_sincos.cpp)

  StringSet<> nativeNames;
  bool allNative = false;
  const LlvmCompileOptions* options;
  bool unsafeMath, finite, noSignedZeros;  // what a rewrite may assume
};

// A call of `callee` that passes its arguments as the function wants them.
CallInst* createCallEx(IRBuilder<>& builder, Function* callee, ArrayRef<Value*> arguments, const Twine& name = "");

}  // namespace llvm

// Before the built-in library is linked in: so it brings what the program still calls.
void simplifyLibraryCalls(llvm::Module& module, const LlvmCompileOptions& options);
