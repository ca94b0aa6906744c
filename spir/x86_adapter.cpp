#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Module.h>
#include <llvm/Pass.h>

#include "spir/demangler.h"
#include "spir/passes.h"

using namespace llvm;

namespace {

class ZORX86Adapter : public ModulePass {
 public:
  static char ID;
  ZORX86Adapter() : ModulePass(ID) { initializeZORX86AdapterPass(*PassRegistry::getPassRegistry()); }
  bool runOnModule(Module& module) override;
};

// A pointer with an address space, but to an image or another thing that the program can't look into.
bool needsCast(Type* type) {
  auto* pointer = dyn_cast<PointerType>(type);
  auto* structure = pointer ? dyn_cast<StructType>(pointer->getNonOpaquePointerElementType()) : nullptr;
  return pointer && pointer->getAddressSpace() && !(structure && structure->isOpaque());
}

Type* withoutSpace(Type* type) {
  return needsCast(type) ? type->getNonOpaquePointerElementType()->getPointerTo() : type;
}

// The name without address spaces. Copies between local and global memory have functions by the size of an element.
std::string targetName(const Function& function) {
  StringRef rest = function.getName().drop_front(2);
  unsigned length = 0;
  if (rest.consumeInteger(10, length) || length > rest.size()) return {};
  const StringRef identifier = rest.take_front(length);
  if (identifier == "async_work_group_strided_copy") {
    const FunctionType& type = *function.getFunctionType();
    auto* to = type.getNumParams() > 1 ? dyn_cast<PointerType>(type.getParamType(0)) : nullptr;
    auto* from = to ? dyn_cast<PointerType>(type.getParamType(1)) : nullptr;
    if (!from || !to->getNonOpaquePointerElementType()->isSized()) return {};
    const uint64_t size = function.getParent()->getDataLayout().getTypeAllocSize(to->getNonOpaquePointerElementType());
    const std::pair spaces(to->getAddressSpace(), from->getAddressSpace());
    if (spaces == std::pair(3u, 1u)) return ("__" + identifier + "_l2g_" + Twine(size)).str();
    if (spaces == std::pair(1u, 3u)) return ("__" + identifier + "_g2l_" + Twine(size)).str();
    return function.getName().str();
  }
  std::string types = rest.drop_front(length).str();
  for (size_t at; (at = types.find("U3AS")) != types.npos;) types.erase(at, 5);
  return function.getName().drop_back(rest.size() - length).str() + types;
}

bool adapt(Function& function) {
  if (!function.isDeclaration() || function.use_empty() || function.isIntrinsic() || function.isVarArg() ||
      !function.getName().startswith("_Z") || none_of(function.getFunctionType()->params(), needsCast) ||
      spirDemangle(function.getName()).empty())
    return false;
  const std::string name = targetName(function);
  if (name.empty() || name == function.getName()) return false;
  SmallVector<Type*, 8> types;
  for (Type* type : function.getFunctionType()->params()) types.push_back(withoutSpace(type));
  auto* type = FunctionType::get(function.getReturnType(), types, false);
  FunctionCallee target = function.getParent()->getOrInsertFunction(name, type);
  if (auto* created = dyn_cast<Function>(target.getCallee()); created && created->isDeclaration()) {
    created->setCallingConv(function.getCallingConv());
    created->setLinkage(function.getLinkage());
  }

  function.addFnAttr(Attribute::AlwaysInline);
  function.addFnAttr(Attribute::NoUnwind);
  IRBuilder<> builder(BasicBlock::Create(function.getContext(), "entry", &function));
  SmallVector<Value*, 8> arguments;
  for (Argument& argument : function.args())
    arguments.push_back(builder.CreatePointerBitCastOrAddrSpaceCast(&argument, types[argument.getArgNo()], "bitcast"));
  CallInst* call = builder.CreateCall(target, arguments);
  call->setCallingConv(function.getCallingConv());
  if (call->getType()->isVoidTy()) builder.CreateRetVoid();
  else builder.CreateRet(call);
  return true;
}

constexpr StringLiteral kCasts[] = {"_Z9to_global", "_Z8to_local", "_Z10to_private",
                                   "__to_global",  "__to_local",  "__to_private"};  // clang's

class ZORX86AddrSpaceCast : public FunctionPass {
 public:
  static char ID;
  ZORX86AddrSpaceCast() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower Generic Address Builtins"; }
  bool runOnFunction(Function& function) override;
};

}  // namespace

char ZORX86Adapter::ID = 0;
INITIALIZE_PASS(ZORX86Adapter, "zor-opencl-x86-adapter", " Fix name mangling for x86 builtins", false, false)

bool ZORX86Adapter::runOnModule(Module& module) {
  SmallVector<Function*, 64> functions;
  for (Function& function : module) functions.push_back(&function);
  bool changed = false;
  for (Function* function : functions) changed |= adapt(*function);
  return changed;
}

char ZORX86AddrSpaceCast::ID = 0;
FunctionPass* createZORX86AddrSpaceCastPass() { return new ZORX86AddrSpaceCast; }

bool ZORX86AddrSpaceCast::runOnFunction(Function& function) {
  bool changed = false;
  for (Instruction& instruction : make_early_inc_range(instructions(function))) {
    auto* call = dyn_cast<CallInst>(&instruction);
    const Function* callee = call ? call->getCalledFunction() : nullptr;
    if (!callee || !callee->isDeclaration()) continue;
    const StringRef name = callee->getName();
    Value* value = nullptr;
    if (name.startswith("_Z9get_fence") && call->getType()->isIntegerTy()) {
      value = ConstantInt::get(call->getType(), 1);
    } else if (any_of(kCasts, [&](StringRef cast) { return name.startswith(cast); }) && call->arg_size() &&
               call->getType()->isPointerTy() && call->getArgOperand(0)->getType()->isPointerTy()) {
      value = IRBuilder<>(call).CreatePointerBitCastOrAddrSpaceCast(call->getArgOperand(0), call->getType());
    }
    if (!value) continue;
    call->replaceAllUsesWith(value);
    call->eraseFromParent();
    changed = true;
  }
  return changed;
}
