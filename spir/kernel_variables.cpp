#include "spir/kernel_variables.h"

#include <llvm/ADT/SetVector.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>

#include "spir/steps.h"

using namespace llvm;

namespace {

// The constants that a variable is part of, itself first, and the instructions that use them.
struct Uses {
  SmallSetVector<Constant*, 8> constants;
  SmallSetVector<Instruction*, 16> instructions;
  const GlobalVariable* table = nullptr;  // that holds one of them, and code reads it

  explicit Uses(GlobalVariable& variable) {
    constants.insert(&variable);
    for (size_t i = 0; i < constants.size(); ++i)
      for (User* user : constants[i]->users()) {
        if (auto* instruction = dyn_cast<Instruction>(user)) instructions.insert(instruction);
        else if (!isa<GlobalValue>(user)) constants.insert(cast<Constant>(user));
        else if (!user->use_empty() && !user->getName().startswith("llvm.")) table = dyn_cast<GlobalVariable>(user);
      }
  }
};

// `constant` with `address` in the place of the variable, as instructions before `place`.
Value* rebuilt(Constant* constant, const Uses& uses, Value* address, Instruction* place) {
  if (constant == uses.constants[0]) return address;
  if (!uses.constants.count(constant)) return constant;
  if (isa<ConstantAggregate>(constant)) {  // <2 x i32 addrspace(3)*>, where two pointers are stored at once
    IRBuilder<> builder(place);
    Value* whole = UndefValue::get(constant->getType());
    for (unsigned i = 0; i < constant->getNumOperands(); ++i) {
      Value* part = rebuilt(cast<Constant>(constant->getOperand(i)), uses, address, place);
      whole = isa<ConstantVector>(constant) ? builder.CreateInsertElement(whole, part, i)
                                            : builder.CreateInsertValue(whole, part, i);
    }
    return whole;
  }
  Instruction* instruction = cast<ConstantExpr>(constant)->getAsInstruction(place);
  instruction->setName("tmp");
  for (Use& operand : instruction->operands())
    operand = rebuilt(cast<Constant>(operand), uses, address, instruction);
  return instruction;
}

void replaceUses(GlobalVariable& variable, function_ref<Value*(Function&)> addressIn) {
  const Uses uses(variable);
  for (Instruction* instruction : uses.instructions) {
    Value* address = addressIn(*instruction->getFunction());
    auto* phi = dyn_cast<PHINode>(instruction);
    SmallDenseMap<std::pair<BasicBlock*, Value*>, Value*> known;  // a block that comes twice brings one value
    for (unsigned i = 0; i < instruction->getNumOperands(); ++i) {
      auto* constant = dyn_cast<Constant>(instruction->getOperand(i));
      if (!constant || !uses.constants.count(constant)) continue;
      BasicBlock* from = phi ? phi->getIncomingBlock(i) : nullptr;
      Value*& value = known[{from, constant}];
      if (!value) value = rebuilt(constant, uses, address, from ? from->getTerminator() : instruction);
      instruction->setOperand(i, value);
    }
  }
  variable.removeDeadConstantUsers();
}

}  // namespace

spir::VariablesOfKernels spir::collectKernelVariables(Module& module) {
  VariablesOfKernels kernels;
  StringMap<Function*> byName;
  for (Function& function : module)
    if (isKernel(function)) {
      kernels[&function];
      byName[function.getName()] = &function;
      byName[kernelBaseName(function)] = &function;
    }
  for (GlobalVariable& variable : module.globals()) {
    const unsigned space = variable.getAddressSpace();
    if (space != 3 && space != 4) continue;
    SmallSetVector<Function*, 4> functions;
    for (const Instruction* user : Uses(variable).instructions) functions.insert(const_cast<Function*>(user->getFunction()));
    const bool isShared = any_of(functions, [&](Function* f) { return !kernels.count(f); });
    if (functions.empty())
      if (Function* owner = byName.lookup(variable.getName().split('.').first)) functions.insert(owner);
    const auto add = [&](KernelVariables& of) { (space == 3 ? of.locals : of.regions).push_back(&variable); };
    if (isShared)
      for (auto& [kernel, variables] : kernels) add(variables);
    else
      for (Function* kernel : functions) add(kernels[kernel]);
  }
  return kernels;
}

void spir::placeLocalVariables(Module& module, VariablesOfKernels& kernels) {
  // Variables of several functions have one place for all, before the kernels' own.
  MapVector<GlobalVariable*, unsigned> owners;
  for (const auto& [kernel, variables] : kernels)
    for (GlobalVariable* variable : variables.locals) ++owners[variable];

  const DataLayout& layout = module.getDataLayout();
  DenseMap<GlobalVariable*, uint64_t> offsets;
  const auto place = [&](GlobalVariable* variable, uint64_t& size) {
    size = alignTo(size, std::max(layout.getABITypeAlign(variable->getValueType()), variable->getAlign().valueOrOne()));
    offsets[variable] = size;
    size += layout.getTypeAllocSize(variable->getValueType());
  };
  uint64_t shared = 0;
  for (const auto& [variable, count] : owners)
    if (count > 1) place(variable, shared);
  for (auto& [kernel, variables] : kernels) {
    variables.localSize = shared;
    for (GlobalVariable* variable : variables.locals)
      if (owners[variable] == 1) place(variable, variables.localSize);
  }

  LLVMContext& context = module.getContext();
  Type* address = Type::getInt8PtrTy(context, 3);
  Type* offsetType = layout.getIntPtrType(context);
  FunctionCallee query = module.getOrInsertFunction("__zor_get_local_mem_addr", address, offsetType);
  for (const auto& [variable, count] : owners) {
    DenseMap<Function*, Value*> addresses;
    replaceUses(*variable, [&, variable = variable](Function& function) {
      Value*& known = addresses[&function];
      if (known) return known;
      BasicBlock& entry = function.getEntryBlock();
      IRBuilder<> builder(&*find_if(entry, [](const Instruction& i) { return !isa<AllocaInst>(i); }));
      Value* call = builder.CreateCall(query, ConstantInt::get(offsetType, offsets[variable]), "call");
      return known = builder.CreateBitCast(call, variable->getType(), "conv");
    });
    if (variable->use_empty()) variable->eraseFromParent();
    else if (const GlobalVariable* table = Uses(*variable).table)
      report_fatal_error("The constant " + table->getName() + " holds an address, which isn't known before the program runs.",
                         /*gen_crash_diag=*/false);
  }
}
