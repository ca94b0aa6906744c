#include <optional>

#include "frontend/il/entity_query.h"
#include "frontend/il/source_file.h"
#include "frontend/types/int_value.h"
#include "frontend/types/type_test.h"
#include "translator/statement_translator.h"

using namespace fe;

void T2lStatementTranslator::translateStatement(const il_statement* statement) {
  lastValue = nullptr;
  if (!statement) return;
  if (statement->position) translator.position = statement->position;
  switch (statement->kind) {
    case stmk_expr:
      translator.debugInfo.setLocation(builder.irBuilder, statement->end_position);
      lastValue = expressions.rvalueOf(statement->expr);
      return;
    case stmk_if: return translateIf(statement);
    case stmk_while: return translateWhile(statement);
    case stmk_end_test_while: return translateDo(statement);
    case stmk_for: return translateFor(statement);
    case stmk_switch: return translateSwitch(statement);
    case stmk_switch_case: return translateCase(statement);
    case stmk_block: return translateBlock(statement);
    case stmk_return: return translateReturn(statement);
    case stmk_label: return function.emitLabel(statement->label);
    case stmk_goto:
      translator.debugInfo.setLocation(builder.irBuilder, statement->end_position);
      builder.emitBranch(function.labelBlock(statement->label));
      return builder.startDeadBlock();
    case stmk_assigned_goto:
      translator.debugInfo.setLocation(builder.irBuilder, statement->end_position);
      return function.emitComputedJump(expressions.rvalueOf(statement->expr));
    case stmk_init:
      return translateLocalVariable(statement->dynamic_init->variable, statement->dynamic_init);
    case stmk_asm: return translateAsm(statement);
    case stmk_decl: case stmk_empty: return;
    default: translator.unexpected("this statement");
  }
}

void T2lStatementTranslator::translateReturn(const il_statement* statement) {
  const source_position start = statement->expr ? startOf(statement->expr) : source_position();
  translator.debugInfo.setLocation(builder.irBuilder, start ? start : statement->position);  // lowering makes some
  llvm::Value* value = expressions.rvalueOf(statement->expr);
  const il_type* type = skip_typerefs(function.routine->type)->return_type;
  if (!statement->expr && statement->dynamic_init && function.returnValue)
    expressions.initialize({function.returnValue, alignmentOf(type), false}, type, statement->dynamic_init);
  function.emitReturn(value, value ? expressions.sourceOf(statement->expr) : AggregateSource());
}

void T2lStatementTranslator::translateBlock(const il_statement* statement) {
  il_scope* scope = function.bodyScope->statement == statement ? function.bodyScope
                    : statement->block                        ? statement->block->scope
                                                              : nullptr;
  if (scope) {
    translator.debugInfo.openLexicalBlock(statement);
    for (il_variable* v = scope->variables_2; v; v = v->next) translateLocalVariable(v, nullptr);
    for (il_scope* nested = scope->nested_scopes; nested; nested = nested->next)
      if (nested->kind == sck_condition)                         // if (int n = f()): no statement opens it
        for (il_variable* v = nested->variables_2; v; v = v->next) translateLocalVariable(v, nullptr);
    for (il_variable* v = scope->variables; v; v = v->next)
      if (v->is_used) translator.translateGlobalVariable(v, false);
  }
  for (const il_statement* s = statement->body; s; s = s->next) translateStatement(s);
  if (scope) translator.debugInfo.closeLexicalBlock(builder.irBuilder, statement);
}

// --- Local variables

// At the start of its block, a variable gets its slot and a constant initial value; what must be computed is stored
// when its initialisation statement is reached.
void T2lStatementTranslator::translateLocalVariable(il_variable* variable, const il_dynamic_init* init) {
  const bool isAutomatic = variable->storage_class == sc_auto || variable->storage_class == sc_register;
  if (!isAutomatic) return;
  if (il_variable* result = variable->result_parameter)
    return translator.debugInfo.declareVariable(variable, 0, function.slotForVariable(result), builder.irBuilder);
  const ExprValue object(function.slotForVariable(variable), alignmentOf(variable->type),
                         is_volatile_or_has_volatile_class_type(variable->type));
  std::optional<llvm::IRBuilderBase::InsertPointGuard> bindingPlace;
  if (variable->is_group_reference) {  // jumps may pass the declaration: the object is there from the beginning
    bindingPlace.emplace(builder.irBuilder);
    builder.irBuilder.SetInsertPoint(function.allocaInsertPoint);
  } else {
    translator.debugInfo.setLocation(builder.irBuilder, init ? translator.position : variable->decl_position);
  }
  if (init) return expressions.initialize(object, variable->type, init);

  translator.debugInfo.declareVariable(variable, 0, object.value, builder.irBuilder);
  il_constant* constant = nullptr;
  if (variable->init_kind == initk_static) constant = variable->initializer;
  if (constant) expressions.initialize(object, variable->type, constant);
  if (variable->init_kind == initk_zero) {
    if (isPassedIndirectly(variable->type))
      builder.clearObject(object.value, object.alignment, skip_typerefs(variable->type)->size, object.isVolatile);
    else
      builder.storeAligned(llvm::Constant::getNullValue(translator.typeConverter.getLLVMType(variable->type)),
                           object.value, object.alignment, object.isVolatile);
  }
}

// --- Conditions and loops

void T2lStatementTranslator::translateIf(const il_statement* statement) {
  // A long chain of "else if" is walked in a loop.
  llvm::SmallVector<llvm::BasicBlock*, 4> ends;
  for (;;) {
    llvm::Value* condition = expressions.conditionValue(statement->expr);
    llvm::BasicBlock* end = builder.createBasicBlock("if.end");
    llvm::BasicBlock* thenBlock = builder.createBasicBlock("if.then");
    llvm::BasicBlock* elseBlock = statement->else_statement ? builder.createBasicBlock("if.else") : end;
    // What `if (0)` holds may call functions that nobody defines.
    const auto* known = llvm::dyn_cast<llvm::ConstantInt>(condition);
    if (known) builder.irBuilder.CreateBr(known->isZero() ? elseBlock : thenBlock);
    else builder.irBuilder.CreateCondBr(condition, thenBlock, elseBlock);
    ends.push_back(end);
    builder.setInsertPoint(thenBlock);
    translateStatement(statement->body);
    builder.emitBranch(end);
    builder.setInsertPoint(elseBlock);
    statement = statement->else_statement;
    if (!statement || statement->kind != stmk_if) break;
    translator.position = statement->position;
  }
  translateStatement(statement);
  while (!ends.empty()) {
    llvm::BasicBlock* end = ends.pop_back_val();
    if (builder.irBuilder.GetInsertBlock() != end) builder.emitBlock(end);
  }
  lastValue = nullptr;
}

void T2lStatementTranslator::foldAway(llvm::BasicBlock* block, llvm::BasicBlock* target) {
  const auto* branch = llvm::dyn_cast<llvm::BranchInst>(&block->front());
  if (!branch || branch->isConditional() || branch->getSuccessor(0) != target) return;  // ({ return; 1; })
  block->replaceAllUsesWith(target);
  block->eraseFromParent();
}

void T2lStatementTranslator::translateWhile(const il_statement* statement) {
  llvm::BasicBlock* conditionBlock = builder.createBasicBlock("while.cond");
  builder.emitBlock(conditionBlock);
  llvm::Value* condition = expressions.conditionValue(statement->expr);
  auto* constant = llvm::dyn_cast<llvm::ConstantInt>(condition);
  const bool isEndless = constant && constant->isOne();
  llvm::BasicBlock* exit = builder.createBasicBlock("while.exit");
  llvm::BasicBlock* body = builder.createBasicBlock("while.body");
  if (isEndless) builder.emitBranch(body);
  else builder.irBuilder.CreateCondBr(condition, body, exit);
  builder.setInsertPoint(body);
  translateStatement(statement->body);
  builder.emitBranch(conditionBlock);
  builder.setInsertPoint(exit);
  if (isEndless) foldAway(conditionBlock, body);
  lastValue = nullptr;
}

void T2lStatementTranslator::translateDo(const il_statement* statement) {
  llvm::BasicBlock* exit = builder.createBasicBlock("do.exit");
  llvm::BasicBlock* body = builder.createBasicBlock("do.body");
  llvm::BasicBlock* conditionBlock = builder.createBasicBlock("do.cond");
  builder.emitBlock(body);
  translateStatement(statement->body);
  builder.emitBlock(conditionBlock);
  llvm::Value* condition = expressions.conditionValue(statement->expr);
  auto* constant = llvm::dyn_cast<llvm::ConstantInt>(condition);
  const bool runsOnce = constant && constant->isZero();
  if (runsOnce) builder.emitBranch(exit);
  else builder.irBuilder.CreateCondBr(condition, body, exit);
  builder.setInsertPoint(exit);
  if (runsOnce) foldAway(conditionBlock, exit);
  lastValue = nullptr;
}

// What the optimiser reads of "#pragma unroll": file, line, 1 (report it when it must be dropped), factor.
static llvm::MDNode* loopPragmaInfo(const llvm::Module& module, const il_statement* loop) {
  llvm::LLVMContext& context = module.getContext();
  const source_line line = source_file_for_seq(loop->position.seq);
  const char* name = line.file ? line.file->file_name : "";
  if (line.file == primary_source_file()) name = module.getModuleIdentifier().c_str();  // may lie in a temporary file
  const auto number = [&](uint32_t value) {
    return llvm::ValueAsMetadata::get(llvm::ConstantInt::get(llvm::Type::getInt32Ty(context), value));
  };
  return llvm::MDNode::get(context, {llvm::MDString::get(context, name), number(line.line), number(1),
                                     number(loop->for_loop->unroll_factor)});
}

void T2lStatementTranslator::translateFor(const il_statement* statement) {
  const il_for_loop* loop = statement->for_loop;
  translateStatement(loop->init_statement);
  llvm::BasicBlock* conditionBlock = builder.createBasicBlock("for.cond");
  llvm::BasicBlock* exit = builder.createBasicBlock("for.exit");
  builder.emitBlock(conditionBlock);
  llvm::Value* condition = statement->expr ? expressions.conditionValue(statement->expr) : builder.irBuilder.getTrue();
  llvm::BasicBlock* body = builder.createBasicBlock("for.body");
  llvm::BranchInst* branch = builder.irBuilder.CreateCondBr(condition, body, exit);
  if (loop->unroll_factor >= 0) branch->setMetadata("LoopPragmaInfo", loopPragmaInfo(translator.module, statement));
  llvm::BasicBlock* increment = builder.createBasicBlock("for.inc");
  builder.setInsertPoint(body);
  translateStatement(statement->body);
  builder.emitBlock(increment);
  translator.debugInfo.setLocationFromExpr(builder.irBuilder, loop->increment ? loop->increment : statement->expr);
  expressions.rvalueOf(loop->increment);
  builder.emitBranch(conditionBlock);
  builder.setInsertPoint(exit);
  lastValue = nullptr;
}

// --- Switch

static bool beginsWithCase(const il_statement* body) {
  if (body && body->kind == stmk_block) {
    if (!body->body) return true;
    body = body->body;
  }
  return body && body->kind == stmk_switch_case;
}

void T2lStatementTranslator::translateSwitch(const il_statement* statement) {
  translator.debugInfo.setLocationFromExpr(builder.irBuilder, statement->expr);
  llvm::Value* value = expressions.rvalueOf(statement->expr);
  llvm::BasicBlock* behind = builder.createBasicBlock("switch.defaultdefault");
  Switch descriptor{builder.irBuilder.CreateSwitch(value, behind, 10), value, {}};
  Switch* outer = std::exchange(currentSwitch, &descriptor);
  // Code in front of the first case is never reached, but it may hold labels.
  if (!beginsWithCase(statement->body)) builder.emitBlock(builder.createBasicBlock("switch.body"));
  translateStatement(statement->body);
  currentSwitch = outer;

  if (!descriptor.ranges.empty()) testCaseRanges(descriptor);
  if (behind->use_empty()) behind->eraseFromParent();
  else builder.emitBlock(behind);
  lastValue = nullptr;
}

void T2lStatementTranslator::translateCase(const il_statement* statement) {
  const il_switch_case_entry* entry = statement->switch_case;
  translator.debugInfo.setLocation(builder.irBuilder, statement->position);
  llvm::BasicBlock* block = builder.createBasicBlock(entry->case_value ? "switch.case" : "switch.default");
  builder.emitBlock(block);
  if (!entry->case_value) return currentSwitch->instruction->setDefaultDest(block);

  const unsigned width = currentSwitch->value->getType()->getIntegerBitWidth();
  const auto valueOf = [&](const il_constant* constant) {
    return llvm::APInt(width, uint64_t(constant->integer_value), is_signed_integer_constant(constant));
  };
  const llvm::APInt low = valueOf(entry->case_value);
  const llvm::APInt high = entry->case_range_end ? valueOf(entry->case_range_end) : low;
  constexpr uint64_t kListed = 64;     // values; wider ranges are tested
  if ((high - low).uge(kListed)) return currentSwitch->ranges.push_back({low, high, block});
  for (llvm::APInt value = low;; ++value) {
    currentSwitch->instruction->addCase(llvm::ConstantInt::get(translator.context, value), block);
    if (value == high) break;
  }
}

// What is none of the listed values is tested for each range in turn, and at last goes to the default.
void T2lStatementTranslator::testCaseRanges(const Switch& descriptor) {
  llvm::IRBuilderBase::InsertPointGuard keepPlace(builder.irBuilder);
  llvm::BasicBlock* next = descriptor.instruction->getDefaultDest();
  for (const CaseRange& range : descriptor.ranges) {
    llvm::BasicBlock* test = builder.createBasicBlock("switch.range");
    builder.irBuilder.SetInsertPoint(test);
    const auto constant = [&](const llvm::APInt& value) { return llvm::ConstantInt::get(translator.context, value); };
    llvm::Value* distance = builder.irBuilder.CreateSub(descriptor.value, constant(range.low), "tmp");
    llvm::Value* inside = builder.irBuilder.CreateICmpULE(distance, constant(range.high - range.low), "cmp");
    builder.irBuilder.CreateCondBr(inside, range.block, next);
    next = test;
  }
  descriptor.instruction->setDefaultDest(next);
}
