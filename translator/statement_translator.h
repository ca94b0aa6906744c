// Statements of one routine body. Blocks stand in the function in the order in which they are made, whatever order
// they are entered in.
#pragma once
#include "translator/expr_translator.h"

class T2lStatementTranslator {
 public:
  explicit T2lStatementTranslator(T2lFunctionTranslator& function)
      : function(function), builder(function.builder), translator(function.translator), expressions(function) {}

  void translateStatement(const fe::il_statement* statement);  // null: none
  llvm::Value* lastValue = nullptr;  // of the last statement, when it was an expression

 private:
  // A switch whose cases are being collected.
  struct CaseRange { llvm::APInt low, high; llvm::BasicBlock* block; };
  struct Switch {
    llvm::SwitchInst* instruction;
    llvm::Value* value;
    std::vector<CaseRange> ranges;     // too wide to list all values
  };

  void translateReturn(const fe::il_statement* statement);
  void translateBlock(const fe::il_statement* statement);
  void translateIf(const fe::il_statement* statement);
  void translateWhile(const fe::il_statement* statement);
  void translateDo(const fe::il_statement* statement);
  void translateFor(const fe::il_statement* statement);
  void translateSwitch(const fe::il_statement* statement);
  void translateAsm(const fe::il_statement* statement);  // assembly.cpp
  void translateCase(const fe::il_statement* statement);
  void testCaseRanges(const Switch& descriptor);
  void translateLocalVariable(fe::il_variable* variable, const fe::il_dynamic_init* init);
  // Leaves out a block that only jumps to the target.
  void foldAway(llvm::BasicBlock* block, llvm::BasicBlock* target);

  T2lFunctionTranslator& function;
  T2lBuilder& builder;
  T2lTranslator& translator;
  T2lExprTranslator expressions;
  Switch* currentSwitch = nullptr;  // the innermost one
};
