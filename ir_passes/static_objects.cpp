#include "ir_passes/static_objects.h"

#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>

using namespace llvm;

void defineMain(Module& program) {
  std::vector<Function*> starts;
  for (Function& function : program)
    if (function.getName().startswith("__sti__") && !function.isDeclaration() && function.arg_empty())
      starts.push_back(&function);
  LLVMContext& context = program.getContext();
  auto* type = FunctionType::get(Type::getVoidTy(context), false);
  Function* all = program.getFunction("_main");
  if (!all && starts.empty()) return;
  if (!all) all = Function::Create(type, GlobalValue::ExternalLinkage, "_main", program);
  // That of a program which was linked before knows only a part of them. One that isn't weak is the program's own.
  if (all->getFunctionType() != type || (!all->isDeclaration() && !all->isWeakForLinker())) return;
  all->deleteBody();
  all->setLinkage(GlobalValue::WeakAnyLinkage);

  IRBuilder<> builder(BasicBlock::Create(context, "entry", all));
  if (!starts.empty()) {
    Type* truth = builder.getInt1Ty();
    auto* isDone =
        new GlobalVariable(program, truth, false, GlobalValue::InternalLinkage, builder.getFalse(), "_main.isDone");
    Value* isFirst = builder.CreateNot(builder.CreateLoad(truth, isDone));
    Instruction* end = builder.CreateRetVoid();
    builder.SetInsertPoint(SplitBlockAndInsertIfThen(isFirst, end, /*Unreachable=*/false));
    builder.CreateStore(builder.getTrue(), isDone);
    for (Function* start : starts) {
      start->setLinkage(GlobalValue::InternalLinkage);
      start->setName("__sti__");  // it had the name of a temporary file in it: the same source gives the same bytes
      builder.CreateCall(start);
    }
  } else {
    builder.CreateRetVoid();
  }
}
