// A module of that system names its kernels in metadata. What runs is a function beside each, which goes over a range
// of elements:
//
//     !#rs_export_foreach_name = !{!1}, !1 = !{!"root"}
//     void root.expand({float* in, float* out, ...}* p, i32 from, i32 to, ...)
//
// As a kernel it works on one element for each work-item, and all that it is given lies in global memory: its pointers,
// and those that it finds behind the first one.
#include "spir/foreign_kernels.h"

#include <llvm/ADT/STLExtras.h>
#include <llvm/ADT/SetVector.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/Pass.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Transforms/IPO/AlwaysInliner.h>
#include <llvm/Transforms/Scalar.h>

#include "spir/passes.h"

using namespace llvm;

namespace {

constexpr unsigned kGlobal = 1;

std::string typeName(Type* type) {
  if (auto* pointer = dyn_cast<PointerType>(type)) {
    const unsigned space = pointer->getAddressSpace();
    return typeName(pointer->getNonOpaquePointerElementType()) +
           (space ? "addrspace(" + std::to_string(space) + ")" : "") + "*";
  }
  if (auto* vector = dyn_cast<FixedVectorType>(type))
    return typeName(vector->getElementType()) + std::to_string(vector->getNumElements());
  if (type->isIntegerTy())
    switch (type->getIntegerBitWidth()) {
      case 1: return "bool";
      case 8: return "char";
      case 16: return "short";
      case 32: return "int";
      case 64: return "long";
      default: break;
    }
  std::string name;
  raw_string_ostream stream(name);
  type->print(stream, /*IsForDebug=*/false, /*NoDetails=*/true);
  stream.flush();
  erase_value(name, ' ');
  return name;
}

Type* globalPointer(Type* type) {
  return type->isPointerTy() ? type->getNonOpaquePointerElementType()->getPointerTo(kGlobal) : type;
}

// The function with pointers to global memory. Its body goes on with casts of them, which a pass follows afterwards.
Function* rebuild(Function& function) {
  SmallVector<Type*, 8> types;
  for (Type* type : function.getFunctionType()->params()) types.push_back(globalPointer(type));
  auto* type = FunctionType::get(function.getReturnType(), types, function.isVarArg());
  auto* kernel = Function::Create(type, function.getLinkage(), "", function.getParent());
  kernel->takeName(&function);
  kernel->copyAttributesFrom(&function);
  kernel->setCallingConv(CallingConv::SPIR_KERNEL);
  kernel->getBasicBlockList().splice(kernel->begin(), function.getBasicBlockList());
  IRBuilder<> builder(&*kernel->getEntryBlock().getFirstInsertionPt());
  for (Argument& old : function.args()) {
    Argument* argument = kernel->getArg(old.getArgNo());
    argument->takeName(&old);
    old.replaceAllUsesWith(builder.CreatePointerBitCastOrAddrSpaceCast(argument, old.getType()));
  }
  function.replaceAllUsesWith(ConstantExpr::getPointerBitCastOrAddrSpaceCast(kernel, function.getType()));
  function.eraseFromParent();
  return kernel;
}

void addMetadata(Function& kernel, const Function& original) {
  LLVMContext& context = kernel.getContext();
  const auto text = [&](StringRef s) -> Metadata* { return MDString::get(context, s); };
  const auto number = [&](uint32_t n) -> Metadata* {
    return ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(context), n));
  };
  using Operands = SmallVector<Metadata*, 8>;
  Operands spaces = {text("kernel_arg_addr_space")}, accesses = {text("kernel_arg_access_qual")},
           types = {text("kernel_arg_type")}, qualifiers = {text("kernel_arg_type_qual")},
           names = {text("kernel_arg_name")};
  for (const Argument& argument : original.args()) {
    std::string qualifier = argument.hasAttribute(Attribute::ReadOnly) ? "const" : "";
    if (argument.getType()->isPointerTy() && argument.hasAttribute(Attribute::NoAlias))
      qualifier += qualifier.empty() ? "restrict" : " restrict";
    spaces.push_back(number(argument.getType()->isPointerTy() ? kGlobal : 0));
    accesses.push_back(text("none"));
    types.push_back(text(typeName(argument.getType())));
    qualifiers.push_back(text(qualifier));
    names.push_back(text(argument.getName()));
  }
  Operands node = {ValueAsMetadata::get(&kernel)};
  for (const Operands* list : {&spaces, &accesses, &types, &qualifiers, &names})
    node.push_back(MDNode::get(context, *list));
  Module& module = *kernel.getParent();
  module.getOrInsertNamedMetadata("opencl.kernels")->addOperand(MDNode::get(context, node));
  module.getOrInsertNamedMetadata("opencl.spir.version")->addOperand(MDNode::get(context, {number(1), number(2)}));
}

// The range begins at the second argument. What is counted from there is counted from the work-item's own element.
void addWorkItemIndex(Function& kernel) {
  Module& module = *kernel.getParent();
  IRBuilder<> builder(&*kernel.getEntryBlock().getFirstInsertionPt());
  FunctionCallee query = module.getOrInsertFunction("_Z13get_global_idj", builder.getInt32Ty(), builder.getInt32Ty());
  if (auto* function = dyn_cast<Function>(query.getCallee())) function->addFnAttr(Attribute::NoUnwind);
  Value* index = builder.CreateCall(query, builder.getInt32(0));
  if (kernel.arg_size() < 2) return;
  for (User* user : kernel.getArg(1)->users()) {
    auto* difference = dyn_cast<BinaryOperator>(user);
    if (!difference || difference->getOpcode() != Instruction::Sub || difference->getType() != index->getType()) continue;
    builder.SetInsertPoint(difference->getNextNode());
    Value* sum = builder.CreateAdd(difference, index);
    difference->replaceUsesWithIf(sum, [&](Use& use) { return use.getUser() != sum; });
    return;
  }
}

// Input and output are the first two members of what the first argument points to.
void markGlobalMembers(Function& kernel) {
  SmallVector<LoadInst*, 8> loads;
  for (Instruction& instruction : instructions(kernel)) {
    auto* load = dyn_cast<LoadInst>(&instruction);
    auto* member = load ? dyn_cast<GetElementPtrInst>(load->getPointerOperand()) : nullptr;
    if (!member || !load->getType()->isPointerTy() || member->getNumIndices() != 2) continue;
    const auto* first = dyn_cast<ConstantInt>(member->getOperand(1));
    const auto* second = dyn_cast<ConstantInt>(member->getOperand(2));
    if (first && first->isZero() && second && second->getValue().ule(1) &&
        member->getPointerOperand()->stripPointerCasts() == kernel.getArg(0))
      loads.push_back(load);
  }
  for (LoadInst* load : loads) {
    IRBuilder<> builder(load);
    Type* type = globalPointer(load->getType());
    Value* address = builder.CreateBitCast(load->getPointerOperand(),
                                           type->getPointerTo(load->getPointerAddressSpace()));
    Value* pointer = builder.CreateAlignedLoad(type, address, load->getAlign());
    load->replaceAllUsesWith(builder.CreateAddrSpaceCast(pointer, load->getType()));
    load->eraseFromParent();
  }
}

bool isVersionOne(const NamedMDNode& pragmas) {
  return any_of(pragmas.operands(), [](const MDNode* node) {
    for (unsigned i = 0; i + 1 < node->getNumOperands(); ++i) {
      const auto* key = dyn_cast_or_null<MDString>(node->getOperand(i));
      const auto* value = dyn_cast_or_null<MDString>(node->getOperand(i + 1));
      if (key && value && key->getString() == "version" && value->getString() == "1") return true;
    }
    return false;
  });
}

}  // namespace

bool openclir::transform(Module& module) {
  SmallSetVector<Function*, 8> found;
  for (const NamedMDNode& node : module.named_metadata()) {
    if (node.getName().startswith("#pragma") && !isVersionOne(node)) return false;
    if (!node.getName().startswith("#rs_export_foreach_name")) continue;
    for (const MDNode* name : node.operands()) {
      const auto* text = name->getNumOperands() ? dyn_cast_or_null<MDString>(name->getOperand(0)) : nullptr;
      Function* function = text ? module.getFunction((text->getString() + ".expand").str()) : nullptr;
      if (function && !function->isDeclaration()) found.insert(function);
    }
  }
  if (found.empty()) return false;

  // Calls would lose sight of which memory a pointer leads to.
  for (Function& function : module) {
    if (function.isDeclaration()) continue;
    for (const auto kind : {Attribute::NoInline, Attribute::OptimizeNone}) function.removeFnAttr(kind);
    if (!found.count(&function)) function.addFnAttr(Attribute::AlwaysInline);
  }
  legacy::PassManager inliner;
  inliner.add(createAlwaysInlinerLegacyPass());
  inliner.run(module);

  for (Function* function : found) {
    const std::unique_ptr<Function, void (*)(Function*)> original(
        Function::Create(function->getFunctionType(), GlobalValue::InternalLinkage, "", module),
        [](Function* f) { f->eraseFromParent(); });
    original->setAttributes(function->getAttributes());
    for (Argument& argument : function->args()) original->getArg(argument.getArgNo())->setName(argument.getName());
    Function* kernel = rebuild(*function);
    addMetadata(*kernel, *original);
    addWorkItemIndex(*kernel);
    if (kernel->arg_size()) markGlobalMembers(*kernel);
  }
  for (Function& function : module) {
    if (function.getCallingConv() == CallingConv::SPIR_KERNEL || function.isIntrinsic()) continue;
    function.setCallingConv(CallingConv::SPIR_FUNC);
    for (User* user : function.users())
      if (auto* call = dyn_cast<CallBase>(user); call && call->getCalledFunction() == &function)
        call->setCallingConv(CallingConv::SPIR_FUNC);
  }
  legacy::PassManager spaces;
  spaces.add(createInferAddressSpacesPass(/*AddressSpace=*/0));
  spaces.run(module);
  module.setTargetTriple("spir-unknown-unknown");
  return true;
}

namespace {

class OpenCLIRTransform : public ModulePass {
 public:
  static char ID;
  OpenCLIRTransform() : ModulePass(ID) { initializeOpenCLIRTransformPass(*PassRegistry::getPassRegistry()); }
  bool runOnModule(Module& module) override { return openclir::transform(module); }
};

}  // namespace

char OpenCLIRTransform::ID = 0;
INITIALIZE_PASS(OpenCLIRTransform, "openclirtransform", "OpenCLIR Binary Transform", false, false)
