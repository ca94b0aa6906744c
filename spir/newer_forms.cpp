// Today's clang writes another SPIR than the standard has:
//
//     define spir_kernel void @k(...) !kernel_arg_type !4      !opencl.kernels = !{...}, with a node for each kernel
//     %opencl.image2d_ro_t, %opencl.image2d_wo_t               %opencl.image2d_t
//     %opencl.sampler_t addrspace(2)*                          i32
//     ptr __translate_sampler_initializer(i32 20)              i32, and reencodeSamplers() takes the call away
//     %opencl.event_t* addrspace(4)*                           %opencl.event_t**
//     i32 __read_pipe_2(pipe, ptr, i32 size, i32 alignment)    __read_pipe_internal_user, the library's for structures
//
// After this step it is as on the right. Programs only hand images, samplers and events on, so it's enough to change
// the types of what holds them. A module that does more with them stays as it is.
#include <llvm/ADT/STLExtras.h>
#include <llvm/ADT/StringMap.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>

#include "common/object_types.h"
#include "spir/steps.h"

using namespace llvm;

namespace {

// ---- Images, samplers and events

class ObjectTypes {
 public:
  explicit ObjectTypes(Module& module) : number(Type::getInt32Ty(module.getContext())) {
    StringMap<StructType*> plainTypes;  // this module's own: others of the context aren't translated with it
    const auto types = module.getIdentifiedStructTypes();
    for (StructType* type : types)
      if (type->isOpaque()) plainTypes[nameOf(type)] = type;
    for (StructType* type : types) {
      StringRef name = nameOf(type);
      if (!type->isOpaque() || !name.consume_front("opencl.")) continue;
      if (name == "sampler_t") sampler = type;
      if (name == "event_t") event = type;
      for (const StringRef access : {"_ro_t", "_wo_t", "_rw_t"}) {
        const std::string plain = ("opencl." + name.drop_back(std::min(name.size(), access.size())) + "_t").str();
        if (!name.endswith(access) || objectTypeName(plain).empty()) continue;
        StructType*& known = plainTypes[plain];
        if (!known) known = StructType::create(module.getContext(), plain);
        images[type] = known;
      }
    }
  }
  bool empty() const { return !sampler && !event && images.empty(); }
  Type* of(Type* type) const;  // the same for most
  bool changes(const Value* value) const { return of(value->getType()) != value->getType(); }

 private:
  // A second type of a name has a number behind it: "opencl.sampler_t.5".
  static StringRef nameOf(const StructType* type) {
    const StringRef name = type->getName(), stem = name.rtrim("0123456789");
    return stem.size() < name.size() && stem.endswith(".") ? stem.drop_back() : name;
  }

  IntegerType* const number;
  const Type *sampler = nullptr, *event = nullptr;
  DenseMap<const Type*, StructType*> images;
};

Type* ObjectTypes::of(Type* type) const {
  constexpr unsigned kGeneric = 4;
  if (auto* function = dyn_cast<FunctionType>(type)) {
    SmallVector<Type*, 8> parameters;
    for (Type* parameter : function->params()) parameters.push_back(of(parameter));
    return FunctionType::get(of(function->getReturnType()), parameters, function->isVarArg());
  }
  const auto* pointer = dyn_cast<PointerType>(type);
  if (!pointer || pointer->isOpaque()) return type;
  Type* pointee = pointer->getNonOpaquePointerElementType();
  if (pointee == sampler) return number;
  if (StructType* image = images.lookup(pointee)) return image->getPointerTo(pointer->getAddressSpace());
  const auto* inner = dyn_cast<PointerType>(pointee);
  const bool isEvents = event && inner && !inner->isOpaque() && inner->getNonOpaquePointerElementType() == event;
  return of(pointee)->getPointerTo(isEvents && pointer->getAddressSpace() == kGeneric ? 0 : pointer->getAddressSpace());
}

// Whether the function stays sound when the types change.
bool onlyHandsOn(Function& function, const ObjectTypes& types) {
  const auto isPlain = [&](const Value* value) {
    return !types.changes(value) || !isa<Constant>(value) || isa<UndefValue, ConstantPointerNull>(value);
  };
  return all_of(instructions(function), [&](const Instruction& instruction) {
    if (!types.changes(&instruction) && none_of(instruction.operands(), [&](const Use& use) { return types.changes(use); }))
      return true;
    if (const auto* call = dyn_cast<CallInst>(&instruction)) return call->getCalledFunction() && all_of(call->args(), isPlain);
    if (!all_of(instruction.operands(), isPlain)) return false;
    if (const auto* cast = dyn_cast<CastInst>(&instruction)) {
      Type *from = types.of(cast->getSrcTy()), *to = types.of(cast->getDestTy());
      return from == to || CastInst::castIsValid(cast->getOpcode(), from, to);
    }
    return isa<AllocaInst, LoadInst, StoreInst, PHINode, SelectInst, ReturnInst>(instruction);
  });
}

// Without what only pointers can have, where a sampler was.
AttributeList attributesFor(AttributeList attributes, const FunctionType& type) {
  LLVMContext& context = type.getContext();
  attributes = attributes.removeRetAttributes(context, AttributeFuncs::typeIncompatible(type.getReturnType()));
  for (unsigned i = 0; i < type.getNumParams(); ++i)
    attributes = attributes.removeParamAttributes(context, i, AttributeFuncs::typeIncompatible(type.getParamType(i)));
  return attributes;
}

Function* withType(Function& function, FunctionType* type) {
  Function* changed = Function::Create(type, function.getLinkage(), function.getAddressSpace(), "", function.getParent());
  changed->copyAttributesFrom(&function);
  changed->setAttributes(attributesFor(function.getAttributes(), *type));
  changed->copyMetadata(&function, 0);
  changed->takeName(&function);
  changed->getBasicBlockList().splice(changed->begin(), function.getBasicBlockList());
  for (Argument& argument : function.args()) {
    Argument* other = changed->getArg(argument.getArgNo());
    other->takeName(&argument);
    argument.mutateType(other->getType());
    argument.replaceAllUsesWith(other);
  }
  return changed;
}

void changeTypes(Function& function, const ObjectTypes& types, const DenseMap<Function*, Function*>& functions) {
  for (Instruction& instruction : instructions(function)) {
    auto* call = dyn_cast<CallInst>(&instruction);
    if (Function* callee = call ? functions.lookup(call->getCalledFunction()) : nullptr) {
      call->mutateFunctionType(callee->getFunctionType());
      call->setCalledOperand(callee);
      call->setAttributes(attributesFor(call->getAttributes(), *callee->getFunctionType()));
    }
    for (Use& operand : instruction.operands())
      if (isa<UndefValue, ConstantPointerNull>(operand) && types.changes(operand)) {
        Type* type = types.of(operand->getType());
        operand = isa<UndefValue>(operand) ? UndefValue::get(type) : Constant::getNullValue(type);
      }
    if (auto* slot = dyn_cast<AllocaInst>(&instruction)) slot->setAllocatedType(types.of(slot->getAllocatedType()));
    if (types.changes(&instruction)) instruction.mutateType(types.of(instruction.getType()));
  }
}

// Casts that change nothing now.
void dropNeedless(Function& function) {
  for (Instruction& instruction : make_early_inc_range(instructions(function))) {
    if (!isa<AddrSpaceCastInst>(instruction) || instruction.getOperand(0)->getType() != instruction.getType()) continue;
    instruction.replaceAllUsesWith(instruction.getOperand(0));
    instruction.eraseFromParent();
  }
}

void adoptObjects(Module& module) {
  const ObjectTypes types(module);
  if (types.empty() || !all_of(module, [&](Function& function) { return onlyHandsOn(function, types); })) return;
  DenseMap<Function*, Function*> functions;
  for (Function& function : make_early_inc_range(module))
    if (auto* type = cast<FunctionType>(types.of(function.getFunctionType())); type != function.getFunctionType())
      functions[&function] = withType(function, type);
  if (functions.empty()) return;
  for (Function& function : module) changeTypes(function, types, functions);
  for (Function& function : module) dropNeedless(function);
  for (const auto& [old, changed] : functions) {
    old->replaceAllUsesWith(ConstantExpr::getBitCast(changed, old->getType()));
    old->eraseFromParent();
  }
}

// ---- Pipes, whose functions the standard doesn't have

void adoptPipes(Module& module) {
  for (Function& function : make_early_inc_range(module)) {
    StringRef stem = function.getName();
    const bool isOfId = stem.startswith("_Z19is_valid_reserve_id");
    const bool isOfPipe = stem.startswith("__") && stem.contains("_pipe") && !stem.contains("_internal_");
    if (!function.isDeclaration() || !(isOfId || isOfPipe)) continue;
    const bool copies = stem.consume_back("_2"), copiesReserved = stem.consume_back("_4");   // the number of arguments
    if (!stem.consume_back("_ro")) stem.consume_back("_wo");
    const std::string name = isOfId ? "is_valid_reserve_id" : (stem + (copiesReserved ? "_reserved" : "") + "_internal_user").str();
    // Only those that copy a packet are told its alignment.
    const unsigned count = function.arg_size() - (isOfPipe && !copies && !copiesReserved);
    auto* type = FunctionType::get(function.getReturnType(), function.getFunctionType()->params().take_front(count), false);
    const FunctionCallee callee = module.getOrInsertFunction(name, type);
    for (User* user : make_early_inc_range(function.users()))
      if (auto* call = dyn_cast<CallInst>(user)) {
        const SmallVector<Value*, 6> arguments(call->arg_begin(), call->arg_begin() + count);
        call->replaceAllUsesWith(CallInst::Create(callee, arguments, "", call));
        call->eraseFromParent();
      }
  }
}

// ---- What is known of kernels

void listKernels(Module& module) {
  if (module.getNamedMetadata("opencl.kernels")) return;
  LLVMContext& context = module.getContext();
  SmallVector<StringRef, 64> names;
  context.getMDKindNames(names);
  for (Function& function : module) {
    if (!spir::isKernel(function)) continue;
    SmallVector<std::pair<unsigned, MDNode*>, 8> attached;
    function.getAllMetadata(attached);
    SmallVector<Metadata*, 8> notes = {ValueAsMetadata::get(&function)};
    for (const auto& [kind, node] : attached) {
      if (kind == LLVMContext::MD_dbg) continue;
      SmallVector<Metadata*, 8> note = {MDString::get(context, names[kind])};
      note.append(node->op_begin(), node->op_end());
      notes.push_back(MDNode::get(context, note));
    }
    module.getOrInsertNamedMetadata("opencl.kernels")->addOperand(MDNode::get(context, notes));
  }
}

}  // namespace

void spir::adoptNewerForms(Module& module) {
  adoptObjects(module);
  adoptPipes(module);
  listKernels(module);
}
