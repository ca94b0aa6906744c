// Expressions of one routine. An expression is asked for its value (rvalueOf) or for its object (lvalueOf).
#pragma once
#include <llvm/Support/SaveAndRestore.h>

#include "translator/function_translator.h"

// Translates the expression trees of one routine into LLVM values. The two entry points call each
// other: the value of a member or a variable is loaded from its object, and an object without
// storage is made from a value. The instance holds only references, to the function's translator
// and to the builder and translator found through it, so it must not outlive them.
class T2lExprTranslator {
 public:
  explicit T2lExprTranslator(T2lFunctionTranslator& function)
      : function(function), builder(function.builder), translator(function.translator) {}

  // Null for null and for void. Structures and arrays: see builder.h.
  llvm::Value* rvalueOf(const fe::il_expr_node* node);
  // An expression that designates no object gets one of its own.
  ExprValue lvalueOf(const fe::il_expr_node* node);
  // Makes a new slot at each call and stores the value there, so two calls for one value give two
  // objects.
  ExprValue materializeTemporary(llvm::Value* value, const fe::il_type* type);
  llvm::Value* conditionValue(const fe::il_expr_node* node);  // i1
  // Emits no code: it reads alignment and volatility off the expression, and gives an empty
  // description for types that are not passed indirectly.
  static AggregateSource sourceOf(const fe::il_expr_node* node);

  // Stores the initial value into a new object.
  void initialize(const ExprValue& object, const fe::il_type* type, const fe::il_dynamic_init* init);
  void initialize(const ExprValue& object, const fe::il_type* type, const fe::il_constant* constant);

 private:
  // expressions.cpp
  llvm::Value* finishOperation(const fe::il_expr_node* node, llvm::Value* first);
  llvm::Value* leafValue(const fe::il_expr_node* node);
  llvm::Value* routineAddress(const fe::il_expr_node* node);
  // As long as the result lives, messages point at the node.
  llvm::SaveAndRestore<fe::source_position> at(const fe::il_expr_node* node) {
    // The result must be kept in a named variable: a discarded one would restore the old position
    // at once. A node without a position leaves the current one in force.
    return {translator.position, node->start_position ? node->start_position : translator.position};
  }
  llvm::Value* compoundAssignment(const fe::il_expr_node* node);
  llvm::Value* increment(const fe::il_expr_node* node);
  llvm::Value* statementExpression(const fe::il_expr_node* node);
  llvm::Value* variableArguments(const fe::il_expr_node* node);
  // Advances the list as well as giving the address, so it is called once per argument.
  llvm::Value* nextOfOwnList(llvm::Value* list, bool isFloat);
  ExprValue variableObject(fe::il_variable* variable);
  ExprValue objectBehind(const fe::il_expr_node* node, llvm::Value* base);
  ExprValue vectorPart(const fe::il_expr_node* node);

  // calls.cpp
  struct BuiltinResult {             // not done: an ordinary call
    BuiltinResult() = default;
    // Implicit, so that a builtin can simply return its value. A null value given here still
    // counts as done, which suits a call without a result; only the default constructor says that
    // nothing was translated.
    BuiltinResult(llvm::Value* value) : value(value), isDone(true) {}
    llvm::Value* value = nullptr;
    bool isDone = false;
  };
  llvm::Value* call(const fe::il_expr_node* node);
  llvm::CallInst* callFunction(llvm::Value* callee, llvm::FunctionType* type, llvm::ArrayRef<llvm::Value*> values,
                               const fe::il_type* routineType);
  llvm::Value* argumentValue(const fe::il_expr_node* argument);
  BuiltinResult builtinCall(const fe::il_routine* routine, const fe::il_expr_node* arguments);
  bool plainConversionSuffices(const fe::il_routine* routine, const fe::il_type* source);
  llvm::Value* asType(llvm::Value* value, const fe::il_type* from, const fe::il_type* to);
  llvm::Value* shuffleVector(const fe::il_expr_node* arguments);
  BuiltinResult pipeCall(const fe::il_routine* routine, const fe::il_expr_node* arguments);  // pipes.cpp
  llvm::Value* cpuPrintf(const fe::il_routine* routine, const fe::il_expr_node* arguments);  // cpu_printf.cpp
  BuiltinResult gnuBuiltin(const fe::il_routine* routine, const fe::il_expr_node* arguments);  // gnu_builtins.cpp
  llvm::Value* textLength(llvm::Value* text, llvm::Type* type);
  BuiltinResult x86Builtin(const fe::il_routine* routine, const fe::il_expr_node* arguments);  // x86_builtins.cpp

  // conditions.cpp
  llvm::Value* logical(const fe::il_expr_node* node, llvm::Value* first);
  llvm::Value* vectorLogical(const fe::il_expr_node* node, llvm::Value* first);
  // Takes the condition already turned into a truth value, whereas logical gets the first operand
  // as it was computed.
  llvm::Value* conditional(const fe::il_expr_node* node, llvm::Value* condition);

  // initializers.cpp
  T2lFunctionTranslator::Temporary temporary(const fe::il_expr_node* node);
  llvm::Value* dynamicInitValue(const fe::il_dynamic_init* init, const fe::il_type* type);
  llvm::Value* vectorValue(const fe::il_constant* constant, const fe::il_type* type);
  void storeDynamicParts(const ExprValue& object, const fe::il_type* type, const fe::il_constant* constant);
  llvm::Value* elementAddress(const ExprValue& array, const fe::il_type* type, llvm::Value* index);
  void repeatElement(const ExprValue& array, const fe::il_type* type, const ExprValue& first, uint64_t from,
                     uint64_t end);

  T2lFunctionTranslator& function;
  T2lBuilder& builder;
  T2lTranslator& translator;
};
