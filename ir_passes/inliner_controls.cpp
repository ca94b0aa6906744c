// Inlining every call is best for GPUs, until copies of large functions fill the code cache. So, if some kernel becomes
// large, the function that costs most stays out of line, where
//
//     cost = (copies - 1) * size         of the function, with everything inlined into it
//
// then, with the numbers that follow from that, the next one, until none costs more than the threshold. Many small
// copies are too much, too, if they make the program so long that compiling it would take minutes: then functions go on
// to stay out of line until it is shorter.
//
// The numbers come from the call graph, kept in plain arrays in which callees stand before their callers. So one pass
// over the arrays gives all sizes, one in the other direction all copies. Calls that close a recursion count as
// nothing.
#include "ir_passes/inliner_controls.h"

#include <llvm/ADT/DenseMap.h>
#include <llvm/ADT/SmallPtrSet.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/IR/Module.h>

#include "common/object_types.h"
#include "ir_passes/opencl_module.h"
#include "ir_passes/pass_options.h"

using namespace llvm;

namespace {

constexpr uint64_t kMost = 1u << 31;  // copies and sizes end here, so their product fits
constexpr uint64_t kLongProgram = 1000000;

uint64_t sum(uint64_t a, uint64_t b) { return std::min(a + b, kMost); }

// Instructions that become code, and those that hand arguments over.
unsigned costOf(const Instruction& instruction) {
  if (isa<PHINode, DbgInfoIntrinsic, BitCastInst>(instruction)) return 0;
  if (auto* address = dyn_cast<GetElementPtrInst>(&instruction)) return !address->hasAllConstantIndices();
  const auto* call = dyn_cast<CallBase>(&instruction);
  const Function* callee = call ? call->getCalledFunction() : nullptr;
  const bool isSmall = !call || (callee && (callee->isIntrinsic() || callee->getName().startswith("__zoril")));
  return isSmall ? 1 : 1 + call->arg_size();
}

struct Node {
  Function* function;
  unsigned ownSize = 0;
  std::vector<unsigned> callees;  // one for each call
  bool isKernel;                  // or any function of a program without kernels
  bool isImageFunction, mayStay = false, staysOut = false;
  uint64_t size = 0, copies = 0;
  bool hasOutOfLineCaller = false, reachesOutOfLineCallee = false;
};

class CallSizes {
 public:
  explicit CallSizes(Module& program);
  void measure();
  uint64_t largestKernel() const;
  uint64_t wholeProgram() const;
  std::vector<Node> nodes;  // callees first
  std::vector<Node*> inModuleOrder;
};

CallSizes::CallSizes(Module& program) {
  struct Visit {
    Function* function;
    std::vector<Function*> callees;
    size_t next = 0;
    unsigned size = 0;
  };
  DenseMap<const Function*, unsigned> places;
  SmallPtrSet<const Function*, 32> seen;
  std::vector<Visit> path;
  const auto enter = [&](Function* function) {
    if (function->isDeclaration() || !seen.insert(function).second) return;
    Visit visit{function, {}};
    for (Instruction& instruction : instructions(*function)) {
      visit.size += costOf(instruction);
      auto* call = dyn_cast<CallBase>(&instruction);
      if (call && call->getCalledFunction() && !call->getCalledFunction()->isDeclaration())
        visit.callees.push_back(call->getCalledFunction());
    }
    path.push_back(std::move(visit));
  };
  const bool isForKernels = hasKernels(program);
  for (Function& start : program) {
    enter(&start);
    while (!path.empty()) {
      Visit& visit = path.back();
      if (visit.next < visit.callees.size()) {
        enter(visit.callees[visit.next++]);
        continue;
      }
      Node node{visit.function, visit.size};
      for (const Function* callee : visit.callees)
        if (const auto place = places.find(callee); place != places.end()) node.callees.push_back(place->second);
      node.isKernel = !isForKernels || isOpenCLKernel(*visit.function);
      node.isImageFunction = hasImageArgument(*visit.function);
      places[visit.function] = nodes.size();
      nodes.push_back(std::move(node));
      path.pop_back();
    }
  }
  for (Function& function : program)
    if (!function.isDeclaration()) inModuleOrder.push_back(&nodes[places[&function]]);
}

void CallSizes::measure() {
  for (Node& node : nodes) {
    node.size = node.ownSize;
    node.copies = 0;
    node.hasOutOfLineCaller = node.reachesOutOfLineCallee = false;
    for (const unsigned place : node.callees) {
      const Node& callee = nodes[place];
      if (!callee.staysOut) node.size = sum(node.size, callee.size);
      node.reachesOutOfLineCallee |= callee.staysOut || callee.isImageFunction || callee.reachesOutOfLineCallee;
    }
  }
  for (auto node = nodes.rbegin(); node != nodes.rend(); ++node) {
    if (!node->copies) node->copies = node->isKernel;
    for (const unsigned place : node->callees) {
      Node& callee = nodes[place];
      callee.copies = sum(callee.copies, node->staysOut && node->copies ? 1 : node->copies);
      callee.hasOutOfLineCaller |= node->staysOut || node->hasOutOfLineCaller;
    }
  }
}

uint64_t CallSizes::largestKernel() const {
  uint64_t largest = 0;
  for (const Node& node : nodes)
    if (node.isKernel) largest = std::max(largest, node.size);
  return largest;
}

uint64_t CallSizes::wholeProgram() const {
  uint64_t size = 0;
  for (const Node& node : nodes)
    if (node.isKernel || (node.staysOut && node.copies)) size += node.size;
  return size;
}

void setNoInline(Function& function, bool wanted) {
  if (wanted) {
    function.removeFnAttr(Attribute::AlwaysInline);
    function.addFnAttr(Attribute::NoInline);
  } else {
    function.removeFnAttr(Attribute::OptimizeNone);  // LLVM has it only together with the other
    function.removeFnAttr(Attribute::NoInline);
  }
}

void selectOutOfLineFunctions(Module& program, const InlinerControls& controls) {
  if (!controls.costThreshold && !controls.sizeThreshold) return;
  CallSizes calls(program);
  for (Node& node : calls.nodes) {
    node.mayStay = node.function->hasFnAttribute(Attribute::NoInline);
    if (node.mayStay) setNoInline(*node.function, false);
  }
  calls.measure();
  if (calls.largestKernel() < controls.kernelSizeThreshold && calls.wholeProgram() <= kLongProgram) return;

  while (true) {
    Node* best = nullptr;
    uint64_t bestCost = 0;
    for (Node* node : calls.inModuleOrder) {
      if (!node->mayStay || !node->copies || node->size <= controls.sizeThreshold || node->isImageFunction) continue;
      if (node->function->hasFnAttribute(Attribute::AlwaysInline)) continue;
      if (!controls.multiLevelCalls && (node->reachesOutOfLineCallee || node->hasOutOfLineCaller)) continue;
      const uint64_t cost = (node->copies - 1) * node->size;
      if (best && cost <= bestCost) continue;
      best = node;
      bestCost = cost;
    }
    if (!best) return;
    if (bestCost < controls.costThreshold && (!bestCost || calls.wholeProgram() <= kLongProgram)) return;
    setNoInline(*best->function, true);
    best->staysOut = true;
    best->mayStay = false;
    calls.measure();
  }
}

// Names with colons between them.
void setNoInline(StringRef names, bool wanted, Module& program) {
  SmallVector<StringRef, 8> list;
  names.split(list, ':');
  for (StringRef name : list)
    if (Function* function = program.getFunction(name)) setNoInline(*function, wanted);
}

}  // namespace

bool hasImageArgument(const Function& function) {
  return any_of(function.args(), [](const Argument& argument) {
    const auto* pointer = dyn_cast<PointerType>(argument.getType());
    if (!pointer || pointer->getAddressSpace() != 1 || pointer->isOpaque()) return false;
    const auto* type = dyn_cast<StructType>(pointer->getPointerElementType());
    return type && type->isOpaque() && objectTypeName(type->getName()).substr(0, 5) == "image";
  });
}

void applyInlinerControls(const InlinerControls& controls, Module& program) {
  SmallVector<Function*, 16> marked;
  for (Function& function : program)
    if (function.hasFnAttribute(Attribute::NoInline)) marked.push_back(&function);
  if (controls.userNoInline)
    for (Function& function : program) {
      if (function.isDeclaration() || function.getName().startswith("__zoril") || isOpenCLKernel(function)) continue;
      if (!function.hasFnAttribute(Attribute::AlwaysInline)) function.addFnAttr(Attribute::NoInline);
    }
  selectOutOfLineFunctions(program, controls);
  if (!pass_options::ignoreNoinline)
    for (Function* function : marked) setNoInline(*function, true);
  setNoInline(pass_options::inlineFuncs, false, program);
  setNoInline(pass_options::noinlineFuncs, true, program);
}
