// An instruction names an image by its number and a sampler by its own, so both must be known: images are arguments of
// the kernel, samplers are that or constants.
// Here their numbers take their places in the calls of the image intrinsics:
//
//     __zoril_image2d_read_norm(%picture, 22, %place)    ->    __zoril_image2d_read_norm(0, 0, %place)
//
// What a program asks about an image stands in the two rows that the argument has in constant buffer 1. There a call
// gets the row. Counters, which all groups share, are numbered like images.
//
// Before that, functions with images among their parameters become part of the kernels, whatever their size, and
// variables that hold images or samplers become values.
#include <llvm/ADT/SetVector.h>
#include <llvm/Analysis/InstructionSimplify.h>
#include <llvm/CodeGen/MachineModuleInfo.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>
#include <llvm/Pass.h>
#include <llvm/Transforms/Utils/CallPromotionUtils.h>
#include <llvm/Transforms/Utils/Cloning.h>
#include <llvm/Transforms/Utils/PromoteMemToReg.h>

#include "il_backend/function_info.h"
#include "il_backend/passes/passes.h"
#include "il_backend/target/intrinsic_info.h"

using namespace llvm;

namespace {

constexpr unsigned kMostInstructions = 1000000;  // of a function that others become part of
constexpr unsigned kMostRead = 128, kMostWritten = 64, kMostCounters = 8;

[[noreturn]] void refuse(const Twine& problem) { report_fatal_error(problem, /*gen_crash_diag=*/false); }

bool isCounterType(const Type* type) { return objectNameOf(type).startswith("counter"); }
bool isResourceType(const Type* type) { return isImageType(type) || isCounterType(type); }
bool isResource(const Value& value) {
  return value.getType()->isPointerTy() && isResourceType(value.getType()->getPointerElementType());
}

// Null if the function has nothing to do with images.
const ZORILIntrinsicInfo::Row* imageOperation(const Function* function) {
  if (!function || !function->isDeclaration()) return nullptr;
  const auto* row = ZORILIntrinsicInfo::rowOf(ZORILIntrinsicInfo().getIntrinsicID(function));
  for (const char* kind : {"image", "fetch4", "append."})
    if (row && row->name.startswith(kind)) return row;
  return nullptr;
}

bool isKernel(const Function& function, const ZORILModuleInfo& info) {
  const ZORILKernelRecord* kernel = info.getKernel(function.getName());
  return kernel && kernel->isKernel;
}

// ---- Functions and variables that images and samplers pass through

template <class Use>
void forEachCall(Function& callee, Use use) {
  const SmallVector<User*, 16> users(callee.user_begin(), callee.user_end());
  for (User* user : users)
    if (auto* call = dyn_cast<CallBase>(user); call && call->getCalledOperand() == &callee) use(*call);
}

// The library knows one type of image where programs have six, so the linker leaves calls of functions that are cast.
void callDirectly(Function& callee) {
  const SmallVector<User*, 16> users(callee.user_begin(), callee.user_end());
  for (User* user : users) {
    auto* cast = dyn_cast<ConstantExpr>(user);
    if (!cast || !cast->isCast()) continue;
    const SmallVector<User*, 16> castUsers(cast->user_begin(), cast->user_end());
    for (User* castUser : castUsers)
      if (auto* call = dyn_cast<CallBase>(castUser);
          call && call->getCalledOperand() == cast && isLegalToPromote(*call, &callee))
        promoteCall(*call, &callee);
    cast->removeDeadConstantUsers();
    if (cast->use_empty()) cast->destroyConstant();
  }
}

// A function that asks for images becomes part of its callers, and those of theirs, up to the kernels. So does a kernel
// that another one calls.
void inlineFunctionsWithImages(Module& module, const ZORILModuleInfo& info) {
  for (Function& function : module) callDirectly(function);
  SetVector<Function*> functions;
  const auto add = [&](CallBase& call) {
    functions.insert(call.getFunction());
  };
  for (Function& function : module)
    if (imageOperation(&function)) forEachCall(function, add);

  while (!functions.empty()) {
    Function& callee = *functions.pop_back_val();
    const unsigned size = callee.getInstructionCount();
    forEachCall(callee, [&](CallBase& call) {
      Function& caller = *call.getFunction();
      if (isKernel(callee, info) && !isKernel(caller, info)) return;  // the wrapper that starts it
      if (&caller == &callee) refuse("The function " + callee.getName() + " has images and calls itself.");
      if (caller.getInstructionCount() + size > kMostInstructions)
        refuse("The kernel's calls with images make it too large.");
      add(call);
      InlineFunctionInfo inlined;
      if (!InlineFunction(call, inlined).isSuccess()) refuse("A call with images can't become part of its kernel.");
    });
    if (callee.use_empty() && !isKernel(callee, info)) callee.eraseFromParent();
  }
}

void promoteVariables(Function& function) {
  SmallVector<AllocaInst*, 16> variables;
  for (Instruction& instruction : function.getEntryBlock()) {
    auto* variable = dyn_cast<AllocaInst>(&instruction);
    if (variable && isAllocaPromotable(variable)) variables.push_back(variable);
  }
  DominatorTree dominators(function);
  if (!variables.empty()) PromoteMemToReg(variables, dominators);
}

// ---- Numbers

class ZORILImagePass final : public ModulePass {
 public:
  static char ID;
  ZORILImagePass() : ModulePass(ID) {}
  StringRef getPassName() const override { return "ZORIL Image Pass"; }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<MachineModuleInfoWrapperPass>();
    usage.setPreservesAll();
  }
  bool runOnModule(Module&) override;
};
char ZORILImagePass::ID;

struct Image {
  unsigned number, row;
  bool isRead, isCounter;
};

// Images that are read have numbers of their own, and so have the others.
DenseMap<const Value*, Image> imagesOf(const Function& kernel, ZORILMachineFunctionInfo& info) {
  DenseMap<const Value*, Image> images;
  unsigned row = 0, read = 0, written = 0, counters = 0;
  for (const Argument& argument : kernel.args()) {
    const Type* type = isResource(argument) ? argument.getType()->getPointerElementType() : nullptr;
    if (type && isCounterType(type)) {
      images[&argument] = {counters++, row, false, true};
    } else if (type) {
      const bool isRead = info.moduleInfo.isReadOnlyImage(kernel.getName(), read + written);
      images[&argument] = {isRead ? read++ : ZORILSubtarget::writtenImageId(written++), row, isRead, false};
    }
    row += argumentSlots(argument, kernel.getParent()->getDataLayout());
  }
  if (read > kMostRead || written > kMostWritten) info.addMessage(message::E014);
  if (counters > kMostCounters) info.addMessage(message::E018);
  return images;
}

unsigned samplerNumber(Value* sampler, ZORILMachineFunctionInfo& info) {
  // Without optimisation a constant may stand behind the sum of itself and 0.
  while (auto* instruction = dyn_cast<Instruction>(sampler)) {
    Value* simple = SimplifyInstruction(instruction, SimplifyQuery(info.function.getDataLayout()));
    if (!simple) break;
    sampler = simple;
  }
  if (auto* load = dyn_cast<LoadInst>(sampler))
    if (auto* global = dyn_cast<GlobalVariable>(load->getPointerOperand()->stripPointerCasts());
        global && global->hasInitializer() && global->getAddressSpace() == ZORIL::Constant)
      sampler = global->getInitializer();
  if (const auto* constant = dyn_cast<ConstantInt>(sampler)) {
    const auto value = int32_t(constant->getZExtValue());
    return info.addSampler("unknown_" + std::to_string(value), value);
  }
  if (isa<Argument>(sampler)) return info.addSampler(sampler->getName(), -1);
  refuse("A GPU reads images with samplers that are constants or arguments of the kernel.");
}

void numberImages(Function& kernel, ZORILMachineFunctionInfo& info) {
  const DenseMap<const Value*, Image> images = imagesOf(kernel, info);
  std::set<std::pair<unsigned, bool>> counted;  // a counter's number, and whether it goes down
  for (Instruction& instruction : instructions(kernel)) {
    auto* call = dyn_cast<CallBase>(&instruction);
    const auto* row = call ? imageOperation(call->getCalledFunction()) : nullptr;
    if (!row || call->arg_empty()) continue;

    const auto found = images.find(call->getArgOperand(0)->stripPointerCasts());
    if (found == images.end()) refuse("A GPU knows no images and counters but a kernel's arguments.");
    const Image& image = found->second;
    const bool isQuestion = row->name.contains(".info"), isWrite = row->name.endswith(".write");
    const bool isCount = row->name.startswith("append.");
    if (isCount != image.isCounter) refuse("The kernel takes a counter for an image, or an image for a counter.");
    if (!isCount && !isQuestion && isWrite == image.isRead)
      refuse("The kernel " + Twine(isWrite ? "writes to an image that it may only read." : "reads an image that it may only write to."));
    const auto replace = [&](unsigned index, unsigned number) {
      Type* type = call->getArgOperand(index)->getType();
      Constant* value = ConstantInt::get(Type::getInt32Ty(kernel.getContext()), number);
      call->setArgOperand(index, type->isPointerTy() ? ConstantExpr::getIntToPtr(value, type) : value);
    };
    replace(0, isQuestion ? image.row : image.number);
    if (isCount) {
      const bool isDown = row->name.contains("consume");
      counted.insert({image.number, isDown});
      if (counted.count({image.number, !isDown})) info.addMessage(message::E023);
    }
    if (call->arg_size() == 3 && !isWrite) replace(1, samplerNumber(call->getArgOperand(1), info));
  }
}

bool ZORILImagePass::runOnModule(Module& module) {
  MachineModuleInfo& owner = getAnalysis<MachineModuleInfoWrapperPass>().getMMI();
  const ZORILModuleInfo& moduleInfo = ZORILModuleInfo::of(owner);
  const bool hasImages =
      any_of(module.getIdentifiedStructTypes(), [](const StructType* type) { return isResourceType(type); });
  if (!hasImages && moduleInfo.samplerNameSets.empty()) return false;
  inlineFunctionsWithImages(module, moduleInfo);
  for (Function& function : module) {
    if (function.isDeclaration() || !isKernel(function, moduleInfo)) continue;
    auto& info = ZORILMachineFunctionInfo::of(owner.getOrCreateMachineFunction(function));
    const auto names = moduleInfo.samplerNameSets.find("llvm.sampler.annotations." + function.getName().str());
    if (names != moduleInfo.samplerNameSets.end())
      for (const std::string& name : names->second) info.addSampler(name, -1);
    if (none_of(function.args(), [](const Argument& a) { return isResource(a); })) continue;
    promoteVariables(function);
    numberImages(function, info);
  }
  return true;
}

}  // namespace

ModulePass* llvm::createZORILImagePass() { return new ZORILImagePass; }
