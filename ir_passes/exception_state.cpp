//     load @__eh_curr_region          state = call @__zor_exception_state();  load state.region
//
//     __OpenCL_k_stub(block): ...     __OpenCL_k_run(block): ...
//                                     __OpenCL_k_stub(block): __zor_run_work_item(__OpenCL_k_run, block)
#include "ir_passes/exception_state.h"

#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>

#include <map>

#include "ir_passes/opencl_module.h"

using namespace llvm;

namespace {

void replaceByField(GlobalVariable& variable, Type* record, unsigned field, FunctionCallee stateOf) {
  std::map<Function*, Value*> places;  // of the field, for each function
  while (!variable.use_empty()) {
    auto* user = cast<Instruction>(*variable.user_begin());
    Value*& place = places[user->getFunction()];
    if (!place) {
      IRBuilder<> builder(&*user->getFunction()->getEntryBlock().getFirstInsertionPt());
      place = builder.CreateStructGEP(record, builder.CreateCall(stateOf), field);
      place = builder.CreatePointerCast(place, variable.getType());
    }
    user->replaceUsesOfWith(&variable, place);
  }
  variable.eraseFromParent();
}

// Where `setjmp` returns for the second time, variables are to hold what they held last. So their addresses go to a
// function of which LLVM never sees what it does to them.
void keepVariablesInMemory(Function& setjmp) {
  Module& program = *setjmp.getParent();
  setjmp.addFnAttr(Attribute::ReturnsTwice);
  Type* bytes = Type::getInt8PtrTy(program.getContext());
  auto* type = FunctionType::get(Type::getVoidTy(program.getContext()), {bytes}, /*isVarArg=*/true);
  const FunctionCallee keep = program.getOrInsertFunction("__suppress_optim_on_vars_in_try", type);
  for (User* user : setjmp.users()) {
    auto* call = dyn_cast<CallInst>(user);
    if (!call || call->getCalledFunction() != &setjmp) continue;
    SmallVector<Value*, 16> places;
    for (Instruction& instruction : call->getFunction()->getEntryBlock())
      if (auto* variable = dyn_cast<AllocaInst>(&instruction); variable)
        places.push_back(variable);
    IRBuilder<> builder(call);
    for (Value*& place : places) place = builder.CreatePointerCast(place, bytes);
    if (!places.empty()) builder.CreateCall(keep, places);
  }
}

void runThroughLibrary(Function& stub, FunctionCallee run) {
  const std::string name = stub.getName().str();
  auto* entry = Function::Create(stub.getFunctionType(), stub.getLinkage(), "", stub.getParent());
  entry->copyAttributesFrom(&stub);
  entry->takeName(&stub);
  stub.replaceAllUsesWith(entry);
  stub.setName(StringRef(name).drop_back(StringRef("stub").size()) + "run");
  stub.setLinkage(GlobalValue::InternalLinkage);
  IRBuilder<> builder(BasicBlock::Create(stub.getContext(), "entry", entry));
  builder.CreateCall(run, {&stub, entry->getArg(0)});
  builder.CreateRetVoid();
}

}  // namespace

void lowerExceptionState(Module& program) {
  static constexpr const char* kFields[] = {"__curr_eh_stack_entry", "__caught_object_address", "__catch_clause_number",
                                            "__eh_curr_region"};
  LLVMContext& context = program.getContext();
  Type *bytes = Type::getInt8PtrTy(context), *none = Type::getVoidTy(context);
  auto* record = StructType::get(bytes, bytes, Type::getInt32Ty(context), Type::getInt16Ty(context));
  bool hasExceptions = false;
  for (unsigned field = 0; field < std::size(kFields); ++field)
    if (GlobalVariable* variable = program.getNamedGlobal(kFields[field]);
        variable && variable->isDeclaration() &&
        all_of(variable->users(), [](auto* u) { return isa<Instruction>(u); })) {
      replaceByField(*variable, record, field,
                     program.getOrInsertFunction("__zor_exception_state", record->getPointerTo()));
      hasExceptions = true;
    }
  if (!hasExceptions) return;
  if (Function* setjmp = program.getFunction("setjmp")) keepVariablesInMemory(*setjmp);
  std::vector<Function*> stubs;
  for (Function& function : program)
    if (isKernelStub(function) && !function.isDeclaration()) stubs.push_back(&function);
  for (Function* stub : stubs)
    runThroughLibrary(*stub, program.getOrInsertFunction("__zor_run_work_item", none, stub->getType(), bytes));
}
