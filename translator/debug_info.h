// Debug information (-g): the source's files, routines, blocks, variables and types, and the line of each instruction.
// Without -g every function returns at once.
#pragma once
#include <vector>

#include <llvm/ADT/DenseMap.h>
#include <llvm/IR/DIBuilder.h>
#include <llvm/IR/IRBuilder.h>

#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"

struct T2lTranslator;

// As the program calls it, not the linker: "f", not "f__1NFi".
inline const char* sourceNameOf(const fe::source_corresp& entity) {
  const char* name = entity.alt_name ? entity.alt_name : entity.name;
  return name && !entity.prints_as_unnamed ? name : "";
}
inline const char* sourceNameOf(const fe::il_type& type) {
  const char* instance = fe::is_class_kind(type.kind) ? type.class_supplement->source_name : nullptr;
  return instance ? instance : sourceNameOf(static_cast<const fe::source_corresp&>(type));
}

// Where an expression begins. Conversions that nobody wrote have no place of their own.
inline fe::source_position startOf(const fe::il_expr_node* expr) {
  while (!expr->start_position && expr->kind == fe::enk_operation && expr->operands) expr = expr->operands;
  return expr->start_position;
}

class T2lDebugInfo {
 public:
  explicit T2lDebugInfo(llvm::Module& module);

  // The line of the instructions that follow. A new column of the same line changes nothing.
  void setLocation(llvm::IRBuilder<>& builder, const fe::source_position& position) {
    if (enabled) changeLocation(builder, position);
  }
  void setLocationFromExpr(llvm::IRBuilder<>& builder, const fe::il_expr_node* expr) {
    if (enabled && expr) changeLocation(builder, startOf(expr));
  }
  void resetLocation() { lastLine = 0; }

  void beginFunction(const fe::il_routine* routine, llvm::Function* function, const fe::source_position& start);
  // Behind the parameters: here debuggers stop. Whatever follows has a line.
  void beginBody(const fe::source_position& start, llvm::IRBuilder<>& builder);
  void endFunction(llvm::IRBuilder<>& builder, const fe::source_position& end);
  void openLexicalBlock(const fe::il_statement* block);
  void closeLexicalBlock(llvm::IRBuilder<>& builder, const fe::il_statement* block);
  // `argument`: a parameter's number from 1, 0 for other variables.
  void declareVariable(const fe::il_variable* variable, unsigned argument, llvm::Value* storage,
                       llvm::IRBuilder<>& builder);
  void declareGlobal(const fe::il_variable* variable, llvm::GlobalVariable* global);
  void finish();

 private:
  struct Place { llvm::DIFile* file; unsigned line; };

  void changeLocation(llvm::IRBuilder<>& builder, const fe::source_position& position);
  Place placeOf(const fe::source_position& position);
  llvm::DIFile* fileNamed(const char* name);
  static llvm::DINode::DIFlags accessOf(const fe::source_corresp* entity, const llvm::DIScope* home);
  static llvm::StringRef linkageNameOf(const fe::source_corresp& entity);
  llvm::DIType* debugType(const fe::il_type* type);
  llvm::DIType* makeDebugType(const fe::il_type* type);
  llvm::DIType* debugClassType(const fe::il_type* type);
  llvm::DIType* debugVectorType(const fe::il_type* type);
  llvm::DIType* debugEnumeration(const fe::il_type* type);
  llvm::DISubroutineType* debugRoutineType(const fe::il_type* type);
  llvm::DINodeArray debugTemplateArguments(const fe::il_type* type);
  llvm::DIScope* innermostScope() { return scopes.empty() ? unit : scopes.back(); }
  // The class or namespace that the source has it in; `outside`: none.
  llvm::DIScope* homeOf(const fe::source_corresp* entity, llvm::DIScope* outside);
  llvm::DIScope* namespaceOf(const fe::il_namespace* space);

  const bool enabled;
  llvm::DIBuilder builder;
  llvm::DICompileUnit* unit = nullptr;
  std::vector<llvm::DIScope*> scopes;          // subprogram and blocks, innermost last
  llvm::DIFile* lastFile = nullptr;            // the builder's current location
  unsigned lastLine = 0;
  llvm::DenseMap<const char*, llvm::DIFile*> files;
  llvm::DenseMap<const fe::il_type*, llvm::TrackingMDNodeRef> types;
  llvm::DenseMap<const fe::il_namespace*, llvm::DINamespace*> namespaces;
};
