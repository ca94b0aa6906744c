#include "il_backend/selection/pointers.h"

#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/GlobalVariable.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>

#include "common/llvm_compile_options.h"

using namespace llvm;

namespace {

constexpr uint32_t kLastUav = 63;
constexpr size_t kMostLocalIds = 1000;

// What is computed from an argument, and what happens to it.
struct Trace {
  SmallPtrSet<const Value*, 16> values;
  SmallVector<const Use*, 4> passed;        // to functions that stay
  bool isWritten = false, isMixed = false;  // mixed: code knows the pointer by other ways, too
};

// The parameter that a call hands a pointer to; null: what happens to it there isn't followed.
const Argument* parameterOf(const Use& use) {
  const auto* call = dyn_cast<CallInst>(use.getUser());
  const Function* callee = call && call->isArgOperand(&use) ? call->getCalledFunction() : nullptr;
  if (!callee || callee->isDeclaration() || isKernelOrStubName(callee->getName())) return nullptr;
  const unsigned number = call->getArgOperandNo(&use);
  return number < callee->arg_size() ? callee->getArg(number) : nullptr;
}

Trace trace(const Argument& argument) {
  Trace result;
  SmallVector<const Value*, 16> open = {&argument};
  result.values.insert(&argument);
  while (!open.empty() && !result.isMixed) {
    const Value* value = open.pop_back_val();
    for (const Use& use : value->uses()) {
      const User* user = use.getUser();
      if (isa<GetElementPtrInst, BitCastInst, PHINode, SelectInst>(user)) {
        if (result.values.insert(user).second) open.push_back(user);
      } else if (const auto* store = dyn_cast<StoreInst>(user); store && store->getValueOperand() != value) {
        result.isWritten = true;
      } else if (const auto* load = dyn_cast<LoadInst>(user)) {
        result.isWritten |= load->isVolatile();  // by others, while the kernel runs
      } else if (parameterOf(use)) {
        result.passed.push_back(&use);
      } else if (!isa<ICmpInst>(user)) {
        result.isMixed = true;
      }
    }
  }
  // Where ways meet, all must come from the argument.
  for (const Value* value : result.values) {
    const auto isOwn = [&](const Value* v) { return result.values.count(v) || isa<UndefValue>(v); };
    if (const auto* phi = dyn_cast<PHINode>(value)) result.isMixed |= !all_of(phi->incoming_values(), isOwn);
    if (const auto* choice = dyn_cast<SelectInst>(value))
      result.isMixed |= !isOwn(choice->getTrueValue()) || !isOwn(choice->getFalseValue());
  }
  return result;
}

bool holdsPointer(const Type* type, SmallPtrSetImpl<const Type*>& seen) {
  if (type->isPointerTy() || !seen.insert(type).second) return type->isPointerTy();
  return any_of(type->subtypes(), [&](const Type* part) { return holdsPointer(part, seen); });
}
// Whether memory that arguments point to has pointers to more, which may be what others point to.
bool leadsFurther(const Function& kernel) {
  SmallPtrSet<const Type*, 16> seen;
  return any_of(kernel.args(), [&](const Argument& argument) {
    const auto* type = dyn_cast<PointerType>(argument.getType());
    return type && holdsPointer(type->getNonOpaquePointerElementType(), seen);
  });
}

bool hasCalledFunctions(const Module& module) {
  return any_of(module, [](const Function& function) {
    return !function.isDeclaration() && !isKernelOrStubName(function.getName()) && !function.use_empty();
  });
}

bool isInUav(const Argument& argument) {
  const auto* type = dyn_cast<PointerType>(argument.getType());
  return type && (type->getAddressSpace() == ZORIL::Global || type->getAddressSpace() == ZORIL::Constant);
}

// A function that stays is compiled once for all who call it. So what they hand to one of its parameters shares a UAV
// with it, in the whole module: one of its own, if all of them come from arguments that may have one.
void findPointerClasses(const Module& module, ZORILModuleInfo& info, bool noAlias) {
  MapVector<const Argument*, const Argument*> classes;  // each member leads to another one, at the end to itself
  SmallPtrSet<const Argument*, 16> shared;              // among them, those that must not have a UAV of their own
  DenseMap<const Argument*, unsigned> known;            // calls that hand it something that was followed
  const auto classOf = [&](const Argument* argument) {
    while (classes.insert({argument, argument}).first->second != argument) argument = classes[argument];
    return argument;
  };
  for (const Function& function : module) {
    if (function.isDeclaration() || isStubName(function.getName())) continue;
    const bool isKernel = isKernelOrStubName(function.getName()), noneAlias = noAlias && !leadsFurther(function);
    for (const Argument& argument : function.args()) {
      if (!isInUav(argument)) continue;
      const Trace traced = trace(argument);
      for (const Use* use : traced.passed) {
        const Argument* parameter = parameterOf(*use);
        ++known[parameter];
        classes[classOf(parameter)] = classOf(&argument);
      }
      if (traced.isMixed || (isKernel && !noneAlias && !argument.hasNoAliasAttr())) shared.insert(&argument);
    }
  }
  for (const auto& member : classes) {
    const Function& function = *member.first->getParent();
    if (!isKernelOrStubName(function.getName()) && known.lookup(member.first) != function.getNumUses())
      shared.insert(member.first);
  }
  SmallPtrSet<const Argument*, 16> sharedClasses;
  for (const Argument* argument : shared) sharedClasses.insert(classOf(argument));
  DenseMap<const Argument*, uint32_t> ids;
  for (const auto& member : classes) {
    const Argument* first = classOf(member.first);
    if (sharedClasses.count(first) || (!ids.count(first) && info.lastClassUavId == kLastUav)) continue;
    const auto [id, isNew] = ids.try_emplace(first, info.lastClassUavId + 1);
    info.lastClassUavId += isNew;
    info.classUavIds[member.first] = id->second;
  }
}

}  // namespace

void llvm::assignUavIds(ZORILMachineFunctionInfo& info) {
  const Function& kernel = info.function.getFunction();
  ZORILModuleInfo& module = info.moduleInfo;
  const LlvmCompileOptions* options = compileOptionsOf(kernel.getContext());
  const bool allShared = options && options->defaultResourceId && hasCalledFunctions(*kernel.getParent());
  if (!module.lastClassUavId) {
    module.lastClassUavId = ResourceId::Global;
    if (!allShared && hasCalledFunctions(*kernel.getParent()))
      findPointerClasses(*kernel.getParent(), module, info.subtarget.NoAlias);
  }
  const bool noneAlias = info.subtarget.NoAlias && !leadsFurther(kernel);
  uint32_t last = module.lastClassUavId;
  const uint32_t shared = ResourceId::Global;
  for (const Argument& argument : kernel.args()) {
    if (!isInUav(argument)) continue;
    const uint32_t classId = module.classUavIds.lookup(&argument);
    if (!info.isKernel() && !classId) continue;
    const Trace traced = trace(argument);
    const unsigned space = argument.getType()->getPointerAddressSpace();
    const bool isTraced = !argument.use_empty() && !traced.isMixed && traced.passed.empty();
    // What isn't written through one pointer may be through another, unless the program promises that it isn't.
    const bool isPromised = space == ZORIL::Constant || info.isReadOnlyPointer(argument);
    if (!traced.isWritten && (isPromised || (noneAlias && isTraced))) info.readOnlyPointers.insert(&argument);
    const bool hasOwn = isTraced && !allShared && last != kLastUav && (noneAlias || argument.hasNoAliasAttr());
    const uint32_t id = classId ? classId : hasOwn ? ++last : shared;
    for (const Value* value : traced.values) info.pointerUavIds[value] = id;
  }
}

// Others list arrays for the module.
static bool isInCode(const User& user) {
  return isa<Instruction>(user) || (!isa<GlobalValue>(user) && any_of(user.users(), [](auto* u) { return isInCode(*u); }));
}

// Pointers that may meet share a resource. Number 0 is the one of all that isn't followed: atomic operations, calls,
// comparisons, addresses that are stored.
void llvm::assignLocalIds(ZORILMachineFunctionInfo& info) {
  if (!info.isKernel()) return;
  const Function& kernel = info.function.getFunction();
  SmallVector<ZORILArrayInfo*, 8> arrays;
  for (ZORILArrayInfo* array : info.kernel->arrays)
    if (!array->isRegion) arrays.push_back(array);
  const bool hasArgument = any_of(kernel.args(), [](const Argument& argument) {
    return argument.getType()->isPointerTy() && argument.getType()->getPointerAddressSpace() == ZORIL::Local;
  });
  const bool isShared = any_of(arrays, [](const ZORILArrayInfo* array) { return array->kernelCount != 1; });
  uint32_t& size = info.kernel->localSize;
  if (arrays.empty() || arrays.size() > kMostLocalIds || hasArgument || isShared || size > info.subtarget.localSize)
    return;

  SmallVector<unsigned, 8> joined = {0};  // by resource: itself, or one before it
  const auto resourceOf = [&](unsigned i) {
    while (joined[i] != i) i = joined[i];
    return i;
  };
  MapVector<const Value*, unsigned> pointers;
  const auto reach = [&](const Value* pointer, unsigned resource) {
    const unsigned a = resourceOf(pointers.insert({pointer, resource}).first->second), b = resourceOf(resource);
    joined[std::max(a, b)] = std::min(a, b);
  };
  for (const ZORILArrayInfo* array : arrays) {
    joined.push_back(joined.size());
    reach(array->value, joined.size() - 1);
  }
  for (size_t i = 0; i < pointers.size(); ++i) {
    const auto [pointer, resource] = pointers.begin()[i];
    for (const User* user : pointer->users()) {
      const auto* instruction = dyn_cast<Instruction>(user);
      if (instruction && instruction->getFunction() != &kernel) return;  // its code knows where the array lies
      const auto* store = dyn_cast<StoreInst>(user);
      const bool isCast = isa<BitCastOperator, AddrSpaceCastOperator>(user);  // annotations list arrays as i8*
      if (isCast || isa<GEPOperator, PHINode, SelectInst>(user)) reach(user, resource);
      else if (!isa<LoadInst, GlobalVariable>(user) && !(store && store->getValueOperand() != pointer) &&
               !(isa<ConstantAggregate>(user) && !isInCode(*user)))
        reach(pointer, 0);
    }
  }
  // Where ways meet, each must come from an array.
  for (const auto& [pointer, resource] : pointers) {
    if (!isa<PHINode, SelectInst>(pointer)) continue;
    const auto sources = drop_begin(cast<User>(pointer)->operands(), isa<SelectInst>(pointer));
    if (!all_of(sources, [&](const Value* v) { return pointers.count(v) || isa<UndefValue>(v); })) reach(pointer, 0);
  }

  std::map<unsigned, uint32_t> ids = {{0, ResourceId::Local}};
  SmallVector<uint32_t, 8> sizes = {0};
  const uint32_t first = arrays[0]->offset;  // null may lie before it
  for (unsigned i = 0; i < arrays.size(); ++i) {
    ZORILArrayInfo& array = *arrays[i];
    array.resourceId = ids.try_emplace(resourceOf(i + 1), ResourceId::Local + ids.size()).first->second;
    sizes.resize(ids.size());
    uint32_t& end = sizes[array.resourceId - ResourceId::Local];
    array.offset = alignTo(array.resourceId == ResourceId::Local ? std::max(end, first) : end, array.alignment);
    end = array.offset + array.size;
  }
  size = sizes[0];
  for (const uint32_t own : drop_begin(sizes)) {
    info.kernel->ownLocalSizes.push_back(alignTo(own, 8));
    size += info.kernel->ownLocalSizes.back();
  }
  for (const auto& [pointer, resource] : pointers)
    if (const uint32_t id = ids[resourceOf(resource)]; id != ResourceId::Local) info.pointerLocalIds[pointer] = id;
}

unsigned llvm::uavIdOf(const ZORILMachineFunctionInfo& info, const Value* pointer, unsigned space) {
  const auto found = info.pointerUavIds.find(pointer);
  if (found != info.pointerUavIds.end()) return found->second;
  if (space == ZORIL::Constant) return ResourceId::Constant;
  return space == ZORIL::Private ? ResourceId::Private : ResourceId::Global;
}
