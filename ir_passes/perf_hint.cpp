// How much of a kernel is access to memory, and how much of that goes to scattered places. From this follow two hints
// for the code generator, lists in the module:
//
//     zor.opencl.memory_bound_kernels     kernels that mostly wait for memory
//     zor.opencl.waves_per_simd_hint      kernels whose waves would throw each other's data out of the cache
//
// Functions are counted before those that call them, whose counts include theirs.
#include <llvm/ADT/MapVector.h>
#include <llvm/ADT/SCCIterator.h>
#include <llvm/Analysis/CallGraph.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Operator.h>

#include "ir_passes/opencl_module.h"
#include "ir_passes/pass_options.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

struct FuncInfo {
  uint32_t memory = 0, all = 0, indirect = 0, largeStride = 0;  // instructions
};

// An address: base + offset + the variables times their scales.
struct MemAccessInfo {
  const Value* base = nullptr;  // null: local memory, whose strides don't matter
  int64_t offset = 0;
  MapVector<Value*, APInt> variables;
};

class ZORKernelPerfHint : public ModulePass {
 public:
  static char ID;
  ZORKernelPerfHint() : ModulePass(ID) { initializeZORKernelPerfHintPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesAll(); }
  bool runOnModule(Module& module) override;

 private:
  FuncInfo analyze(const Function& function) const;
  DenseMap<const Function*, FuncInfo> known;
};

void add(uint32_t& sum, uint32_t more) { sum = SaturatingAdd(sum, more); }

MemAccessInfo decompose(Value* address, const DataLayout& layout) {
  MemAccessInfo access;
  if (address->getType()->getPointerAddressSpace() == 3) return access;
  const unsigned width = layout.getIndexTypeSizeInBits(address->getType());
  APInt offset(width, 0);
  while (true) {
    if (auto* gep = dyn_cast<GEPOperator>(address); gep && gep->collectOffset(layout, width, access.variables, offset))
      address = gep->getPointerOperand();
    else if (Operator::getOpcode(address) == Instruction::BitCast) address = cast<Operator>(address)->getOperand(0);
    else break;
  }
  access.base = address;
  access.offset = offset.getSExtValue();
  return access;
}

bool isLargeStride(const MemAccessInfo& access, const MemAccessInfo& last) {
  if (!access.base || access.base != last.base || access.variables.size() != last.variables.size()) return false;
  for (const auto& [variable, scale] : access.variables) {
    const auto other = last.variables.find(variable);
    if (other == last.variables.end() || other->second != scale) return false;
  }
  const uint64_t distance =
      access.offset > last.offset ? uint64_t(access.offset) - last.offset : uint64_t(last.offset) - access.offset;
  return distance > pass_options::largeStrideThresh;
}

// The address is computed from something that was loaded.
bool isIndirect(const Value* address) {
  if (address->getType()->getPointerAddressSpace() != 1) return false;
  SmallPtrSet<const Value*, 16> seen;
  SmallVector<const Value*, 16> pending = {address};
  while (!pending.empty()) {
    const Value* value = pending.pop_back_val();
    const auto* instruction = dyn_cast<Instruction>(value);
    if (!instruction || !seen.insert(value).second) continue;
    if (const auto* load = dyn_cast<LoadInst>(instruction)) {
      const unsigned space = load->getPointerAddressSpace();
      if (space >= 1 && space <= 3) return true;
    } else if (const auto* choice = dyn_cast<SelectInst>(instruction)) {
      pending.append({choice->getTrueValue(), choice->getFalseValue()});
    } else if (const auto* call = dyn_cast<CallInst>(instruction)) {
      const Function* callee = call->getCalledFunction();
      StringRef name = callee ? callee->getName() : "";
      const bool isMinimum =
          callee && (callee->getIntrinsicID() == Intrinsic::umin || callee->getIntrinsicID() == Intrinsic::umax ||
                     callee->getIntrinsicID() == Intrinsic::smin || callee->getIntrinsicID() == Intrinsic::smax);
      if (isMinimum ||
          (name.consume_front("__zoril_") && (name == "umin" || name == "umax" || name == "smin" || name == "smax")))
        pending.append(call->arg_begin(), call->arg_end());
    } else if (isa<GetElementPtrInst, BinaryOperator, PHINode>(instruction)) {
      pending.append(instruction->value_op_begin(), instruction->value_op_end());
    } else if (isa<CastInst, ExtractValueInst, ExtractElementInst, FreezeInst>(instruction)) {
      pending.push_back(instruction->getOperand(0));
    }
  }
  return false;
}

// Adds {kernel, more...} to a list unless the kernel is in it.
bool addToList(Module& module, StringRef name, Function& kernel, ArrayRef<Metadata*> more) {
  NamedMDNode* list = module.getOrInsertNamedMetadata(name);
  auto* key = ValueAsMetadata::get(&kernel);
  if (any_of(list->operands(),
             [&](const MDNode* node) { return node->getNumOperands() && node->getOperand(0) == key; }))
    return false;
  SmallVector<Metadata*, 2> operands = {key};
  operands.append(more.begin(), more.end());
  list->addOperand(MDNode::get(module.getContext(), operands));
  return true;
}

}  // namespace

char ZORKernelPerfHint::ID = 0;
INITIALIZE_PASS(ZORKernelPerfHint, "zorkernelperfhint", "Add performance hint attribute to kernel", false, false)
ModulePass* createZORKernelPerfHintPass() { return new ZORKernelPerfHint; }

FuncInfo ZORKernelPerfHint::analyze(const Function& function) const {
  FuncInfo info;
  const DataLayout& layout = function.getParent()->getDataLayout();
  for (const BasicBlock& block : function) {
    MemAccessInfo last;
    for (const Instruction& instruction : block) {
      const auto* call = dyn_cast<CallInst>(&instruction);
      const Function* callee = call ? call->getCalledFunction() : nullptr;
      if (callee && !callee->isDeclaration()) {
        const FuncInfo inCallee = known.lookup(callee);  // nothing for a recursion
        add(info.memory, inCallee.memory);
        add(info.all, inCallee.all);
        add(info.indirect, inCallee.indirect);
        add(info.largeStride, inCallee.largeStride);
        continue;
      }
      add(info.all, 1);
      if (!isa<LoadInst, StoreInst>(instruction)) continue;
      add(info.memory, 1);
      const Value* address = getLoadStorePointerOperand(&instruction);
      if (isIndirect(address)) add(info.indirect, 1);
      MemAccessInfo access = decompose(const_cast<Value*>(address), layout);
      if (isLargeStride(access, last)) add(info.largeStride, 1);
      if (access.base) last = std::move(access);
    }
  }
  return info;
}

bool ZORKernelPerfHint::runOnModule(Module& module) {
  known.clear();
  CallGraph calls(module);
  for (auto group = scc_begin(&calls); !group.isAtEnd(); ++group)
    for (const CallGraphNode* node : *group)
      if (const Function* function = node->getFunction(); function && !function->isDeclaration())
        known[function] = analyze(*function);

  bool changed = false;
  for (Function& kernel : module) {
    if (kernel.isDeclaration() || !isOpenCLKernel(kernel)) continue;
    const FuncInfo info = known.lookup(&kernel);
    if (double(info.memory) / info.all * 100 > pass_options::zorMemboundThresh)
      changed |= addToList(module, "zor.opencl.memory_bound_kernels", kernel, {});
    const float waves = float(info.indirect) * pass_options::indirectAccessWeight + float(info.memory) +
                        float(info.largeStride) * pass_options::largeStrideWeight;
    if (double(waves) / info.all * 100 > pass_options::limitWaveThresh)
      changed |= addToList(module, "zor.opencl.waves_per_simd_hint", kernel,
                           ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(module.getContext()), 0)));
  }
  return changed;
}
