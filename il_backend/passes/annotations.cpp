// The translator tells about kernels in global variables. llvm.global.annotations has a row a kernel: the kernel, its
// attributes as text, a list that nobody reads, and its arrays in local and region memory.
#include <llvm/IR/Constants.h>
#include <llvm/IR/Module.h>

#include "il_backend/module_info.h"
#include "il_backend/target/subtarget.h"

using namespace llvm;

const GlobalValue* llvm::annotatedGlobal(const Value* value) {
  while (const auto* expression = dyn_cast<ConstantExpr>(value)) value = expression->getOperand(0);
  return dyn_cast<GlobalValue>(value);
}

namespace {

StringRef textOf(const GlobalVariable* global) {
  const auto* data = global && global->hasInitializer() ? dyn_cast<ConstantDataArray>(global->getInitializer()) : nullptr;
  return data && data->isCString() ? data->getAsCString() : "";
}

// "16,16,1…": as many numbers as there are.
void readTriple(StringRef text, ZORILKernelAttributes::Triple& triple) {
  for (uint32_t& value : triple) {
    text.consumeInteger(10, value);
    if (!text.consume_front(",")) return;
  }
}

ZORILKernelAttributes readAttributes(StringRef text, const ZORILSubtarget& subtarget) {
  ZORILKernelAttributes attributes;
  attributes.reqdGroupSize = attributes.reqdRegionSize = attributes.groupSizeHint = subtarget.maxGroupSize;
  const auto has = [&](StringRef word, ZORILKernelAttributes::Triple& triple) {
    const size_t at = text.find(word);
    if (at != StringRef::npos) readTriple(text.drop_front(at + word.size()), triple);
    return at != StringRef::npos;
  };
  attributes.hasReqdGroupSize = has("RWG", attributes.reqdGroupSize);
  attributes.hasReqdRegionSize = has("RWR", attributes.reqdRegionSize);
  attributes.hasGroupSizeHint = has("WGH", attributes.groupSizeHint) || has("HWG", attributes.groupSizeHint);
  if (const size_t at = text.find("VTH"); at != StringRef::npos) {
    attributes.vecTypeHint = text.drop_front(at + 3).str();
    attributes.hasVecTypeHint = true;
  }
  return attributes;
}

}  // namespace

void ZORILModuleInfo::readAnnotations(const Module& module) {
  const GlobalVariable* list = module.getGlobalVariable("llvm.global.annotations");
  const auto* rows = list && list->hasInitializer() ? dyn_cast<ConstantArray>(list->getInitializer()) : nullptr;
  if (!rows) return;
  for (const Value* element : rows->operands()) {
    const auto* row = dyn_cast<ConstantStruct>(element);
    if (!row || row->getNumOperands() < 2) continue;
    const auto* kernel = dyn_cast_or_null<Function>(annotatedGlobal(row->getOperand(0)));
    if (!kernel) continue;
    std::unique_ptr<ZORILKernelRecord>& record = kernels[kernel->getName().str()];
    if (!record) record = std::make_unique<ZORILKernelRecord>();
    record->name = kernel->getName().str();
    record->isKernel = true;
    if (const auto* text = dyn_cast_or_null<GlobalVariable>(annotatedGlobal(row->getOperand(1)))) {
      const auto [place, isNew] = attributeRecords.try_emplace(text->getName().str());
      if (isNew) place->second = readAttributes(textOf(text), *subtarget);
      record->attributes = &place->second;
    }
  }
}
