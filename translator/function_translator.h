// One routine while its body is translated: its frame, the slots of its variables, the blocks of its labels.
//
//   entry     every slot, wherever its variable was declared; then the body
//   return    loads the value from "retval" and returns it; every return statement branches here
#pragma once
#include "frontend/il/stmt.h"
#include "translator/builder.h"
#include "translator/translator.h"

class T2lFunctionTranslator {
 public:
  T2lFunctionTranslator(T2lTranslator& translator, fe::il_routine* routine, llvm::Function* function)
      : translator(translator), builder(translator, function), routine(routine), function(function) {}

  T2lTranslator& translator;
  T2lBuilder builder;
  fe::il_routine* const routine;
  llvm::Function* const function;
  fe::il_scope* bodyScope = nullptr;
  llvm::Instruction* allocaInsertPoint = nullptr;  // behind the slots
  llvm::AllocaInst* returnValue = nullptr;         // null for a void routine
  llvm::BasicBlock* returnBlock = nullptr;

  void translateRoutineBody();

  llvm::BasicBlock* labelBlock(const fe::il_label* label);
  void emitLabel(const fe::il_label* label);
  // goto *address: the address of a label is its number, and the jump chooses among those whose address is taken.
  void emitComputedJump(llvm::Value* address);
  void emitReturn(llvm::Value* value, AggregateSource source);

  // A variable's address; its slot is made at its declaration or its first use, whichever comes first.
  llvm::Value* slotForVariable(fe::il_variable* variable);
  llvm::AllocaInst* createAlloca(const fe::il_type* type, const llvm::Twine& name = "tmp");
  llvm::AllocaInst* createAlloca(llvm::Type* type, unsigned alignment, const llvm::Twine& name);

  // Temporaries of the source, which later expressions may use again.
  struct Temporary { llvm::Value* value; bool isSlot; };
  llvm::DenseMap<const fe::il_dynamic_init*, Temporary> temporaries;

 private:
  void reflectParameters(const std::string& kernelName);
  void beginBody();
  void translateParameters(bool isKernel);
  void translateParameter(fe::il_variable* parameter, llvm::Argument* argument, unsigned number, bool isKernel);
  void finishBody();

  llvm::DenseMap<const fe::il_variable*, llvm::Value*> variableSlots;
  llvm::DenseMap<const fe::il_label*, llvm::BasicBlock*> labelBlocks;
  std::vector<const fe::il_label*> computedTargets;
  std::vector<llvm::SwitchInst*> computedJumps;    // without cases until all targets are known
};

// "this", the variable's name, or `unnamed`.
llvm::StringRef variableName(const fe::il_variable* variable, llvm::StringRef unnamed = "");
