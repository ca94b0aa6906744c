#include "il_backend/module_info.h"

#include "il_backend/passes/tables.h"
#include "il_backend/target/subtarget.h"

using namespace llvm;

ZORILModuleInfo::ZORILModuleInfo(const MachineModuleInfo& owner) : MachineModuleInfoELF(owner) {}
ZORILModuleInfo::~ZORILModuleInfo() = default;

ZORILModuleInfo& ZORILModuleInfo::of(const MachineModuleInfo& info) {
  return const_cast<MachineModuleInfo&>(info).getObjFileInfo<ZORILModuleInfo>();
}

void ZORILModuleInfo::processModule(const Module& module, const TargetMachine& machine) {
  if (module.empty() || subtarget) return;
  subtarget = static_cast<const ZORILSubtarget*>(machine.getSubtargetImpl(*module.begin()));
  if (!subtarget->isSupported)
    report_fatal_error("There is no code generator for " + Twine(subtarget->processor) + ".", /*gen_crash_diag=*/false);
  readAnnotations(module);
  for (const Function& function : module) {
    getFunctionId(function.getName());
    for (const Argument& argument : function.args())
      if (argument.hasByValAttr() && argument.getType()->getPointerAddressSpace())
        report_fatal_error("A struct that is passed by value must lie in private memory.", /*gen_crash_diag=*/false);
  }
}

template <class Map>
static auto* lookUp(Map& map, StringRef name) {
  const auto found = map.find(std::string_view(name));
  return found == map.end() ? nullptr : &found->second;
}

ZORILKernelRecord* ZORILModuleInfo::getKernel(StringRef function) const {
  const auto* record = lookUp(kernels, function);
  return record ? record->get() : nullptr;
}
uint32_t ZORILModuleInfo::getFunctionId(StringRef function) {
  return functionIds.try_emplace(function.str(), 1024 + functionIds.size()).first->second;
}
int32_t ZORILModuleInfo::getArrayOffset(StringRef global) const {
  const ZORILArrayInfo* array = lookUp(arrayInfos, global);
  return array ? array->offset : -1;
}
int32_t ZORILModuleInfo::getConstantOffset(StringRef global) const {
  const ZORILConstantInfo* constant = lookUp(constants, global);
  return constant ? constant->offset : -1;
}
void ZORILModuleInfo::addConstant(const GlobalVariable& global) {
  uint64_t end = 0;
  for (const auto& [name, constant] : constants) end = std::max(end, uint64_t(constant.offset) + constant.size);
  const uint64_t size = global.getParent()->getDataLayout().getTypeAllocSize(global.getValueType());
  constants[global.getName().str()] = {&global, uint32_t(size), uint32_t(alignTo(end, 16))};
}
bool ZORILModuleInfo::isReadOnlyImage(StringRef kernel, unsigned image) const {
  const ZORILKernelRecord* record = getKernel(kernel);
  return record && record->readOnlyImages.count(image);
}
bool ZORILModuleInfo::isWriteOnlyImage(StringRef kernel, unsigned image) const {
  const ZORILKernelRecord* record = getKernel(kernel);
  return record && record->writeOnlyImages.count(image);
}

// ---- Names

bool llvm::isStubName(StringRef name) { return name.startswith("__OpenCL_") && name.endswith("_stub"); }
bool llvm::isKernelOrStubName(StringRef name) {
  return name.startswith("__OpenCL_") && (name.endswith("_kernel") || name.endswith("_stub"));
}
StringRef llvm::kernelBaseName(StringRef name) {
  return name.size() < 16 ? name.drop_front(std::min<size_t>(9, name.size())) : name.slice(9, name.size() - 7);
}
std::string llvm::kernelStubName(StringRef base) { return ("__OpenCL_" + base + "_stub").str(); }
