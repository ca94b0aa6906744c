// What the front end and the built-in library make is for one whole program. Here it becomes a part of one:
//
//     static objects          begin with the program or shared library that the object is in, and end with it
//     operator delete         is the program's, wherever that lies, and the library's only when there is none
//     what the host fills in  is there once
#include "api/phases/linkable_object.h"

#include <llvm/ADT/Triple.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>
#include <llvm/Transforms/Utils/ModuleUtils.h>

#include "ir_passes/library_link.h"

namespace {

// Begins `function` with `if (name) { name(arguments);  return; }`, for a function that other objects may have.
void preferOthers(llvm::Function& function, llvm::StringRef name, llvm::FunctionType* type,
                  llvm::function_ref<std::vector<llvm::Value*>(llvm::IRBuilder<>&)> arguments) {
  llvm::Module& module = *function.getParent();
  const bool isKnown = module.getNamedValue(name);
  llvm::FunctionCallee other = module.getOrInsertFunction(name, type);
  auto* address = llvm::cast<llvm::Constant>(other.getCallee());
  if (!isKnown) {
    llvm::cast<llvm::Function>(address)->setLinkage(llvm::GlobalValue::ExternalWeakLinkage);
    llvm::cast<llvm::Function>(address)->addFnAttr(llvm::Attribute::NonLazyBind);  // a call of address 0 leads too far
  }
  llvm::BasicBlock* otherwise = &function.front();
  auto* test = llvm::BasicBlock::Create(module.getContext(), "", &function, otherwise);
  auto* call = llvm::BasicBlock::Create(module.getContext(), "", &function, otherwise);
  llvm::IRBuilder<> builder(test);
  builder.CreateCondBr(builder.CreateIsNotNull(address), call, otherwise);
  builder.SetInsertPoint(call);
  builder.CreateCall(other, arguments(builder));
  builder.CreateRetVoid();
}

// Has the C library end static objects, where there is one: in turn with what the program gives to atexit(), and those
// of a shared library before it goes.
//
//     void __record_needed_destruction(void **entry) {
//       if (__cxa_atexit) __cxa_atexit(entry[2], 0, &__dso_handle);
//       else ...
//     }
void recordAtExit(llvm::Function& record) {
  llvm::Module& module = *record.getParent();
  llvm::Type *pointer = llvm::Type::getInt8PtrTy(module.getContext()), *byte = pointer->getPointerElementType();
  auto* type = llvm::FunctionType::get(llvm::Type::getInt32Ty(module.getContext()), {pointer, pointer, pointer}, false);
  preferOthers(record, "__cxa_atexit", type, [&](llvm::IRBuilder<>& builder) -> std::vector<llvm::Value*> {
    llvm::Constant* self = module.getOrInsertGlobal("__dso_handle", byte, [&] {
      return new llvm::GlobalVariable(module, byte, false, llvm::GlobalValue::ExternalWeakLinkage, nullptr,
                                      "__dso_handle");
    });
    llvm::Value* end = builder.CreateLoad(pointer, builder.CreateConstGEP1_32(pointer, record.getArg(0), 2));
    return {end, llvm::Constant::getNullValue(pointer), self};
  });
  record.setLinkage(llvm::GlobalValue::InternalLinkage);
}

// The library's operator delete is for programs that have none. Theirs may lie in a shared library, and a linker would
// take ours in front of that; so ours asks for theirs by a weak name.
void giveWay(llvm::Function& function) {
  const std::string name = function.getName().str();
  function.setName(name + ".missing");
  function.setLinkage(llvm::GlobalValue::InternalLinkage);
  preferOthers(function, name, function.getFunctionType(), [&](llvm::IRBuilder<>&) {
    std::vector<llvm::Value*> arguments;
    for (llvm::Argument& argument : function.args()) arguments.push_back(&argument);
    return arguments;
  });
}

// For a weak name no linker takes an object out of an archive. But it does so for a variable that all who want it only
// declare (`char wanted;` in C), and that the object there gives a value. So each operator delete has such a variable.
void findInArchives(llvm::Function& function, bool isWanted) {
  llvm::Module& module = *function.getParent();
  llvm::Type* byte = llvm::Type::getInt8Ty(module.getContext());
  new llvm::GlobalVariable(module, byte, false, isWanted ? llvm::GlobalValue::CommonLinkage : function.getLinkage(),
                           llvm::ConstantInt::get(byte, !isWanted), function.getName() + ".wanted");
}

}  // namespace

// A linker may put several objects together to one program, unless they are kernels. Each has its own `_main`, of which
// one stays: so each object's part runs when the program starts. What the library names for the host is there once.
void prepareForLinker(llvm::Module& module) {
  constexpr int kUsualOrder = 65535;
  llvm::Function *start = module.getFunction("_main"), *record = module.getFunction("__record_needed_destruction");
  if (start && start->isWeakForLinker() && !llvm::isa<llvm::ReturnInst>(start->front().front())) {
    auto* own =
        llvm::Function::Create(start->getFunctionType(), llvm::GlobalValue::InternalLinkage, "_main.own", module);
    own->getBasicBlockList().splice(own->begin(), start->getBasicBlockList());
    llvm::IRBuilder<> builder(llvm::BasicBlock::Create(module.getContext(), "entry", start));
    builder.CreateCall(own);
    builder.CreateRetVoid();
    llvm::appendToGlobalCtors(module, own, kUsualOrder);
  }
  if (record && !record->isDeclaration()) recordAtExit(*record);
  for (const char* name : {"__dl__FPv", "__dla__FPv"}) {
    llvm::Function* function = module.getFunction(name);
    if (!function || function->isDeclaration()) continue;
    findInArchives(*function, isOfLibrary(*function));
    if (isOfLibrary(*function)) giveWay(*function);
  }
  for (llvm::GlobalVariable& variable : module.globals())
    if (variable.getName().startswith("___") && variable.hasExternalLinkage() && !variable.isDeclaration())
      variable.setLinkage(llvm::GlobalValue::WeakAnyLinkage);
  // What a shared library shares with the program may lie there, and 64-bit code looks it up. 32-bit code doesn't: the
  // linker writes all addresses into it, also those of functions, whose calls would else want a table's address in %ebx.
  const bool looksUp = llvm::Triple(module.getTargetTriple()).isArch64Bit();
  for (llvm::Function& function : module)
    if (function.hasExternalWeakLinkage()) function.addFnAttr(llvm::Attribute::NonLazyBind);  // see preferOthers
  for (llvm::GlobalValue& value : module.global_values())
    value.setDSOLocal(!looksUp || value.isImplicitDSOLocal());
}
