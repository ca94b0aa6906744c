#include "il_backend/function_info.h"

#include <llvm/CodeGen/MachineFrameInfo.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/DerivedTypes.h>
#include <llvm/IR/Module.h>

#include "common/object_types.h"

using namespace llvm;

ZORILMachineFunctionInfo::ZORILMachineFunctionInfo(MachineFunction& function)
    : function(function),
      moduleInfo(ZORILModuleInfo::of(function.getMMI())),
      subtarget(function.getSubtarget<ZORILSubtarget>()),
      kernel(moduleInfo.getKernel(function.getName())) {}
ZORILMachineFunctionInfo::~ZORILMachineFunctionInfo() = default;

uint32_t ZORILMachineFunctionInfo::addLiteral(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
  const auto [entry, isNew] = literals.try_emplace({x, y, z, w}, moduleInfo.nextLiteralId);
  moduleInfo.nextLiteralId += isNew;
  return entry->second;
}

void ZORILMachineFunctionInfo::addMetadata(std::string line, bool wrapperOnly) {
  if (wrapperOnly) kernelMetadata.push_back(std::move(line));
  else functionMetadata.insert(std::move(line));
}

uint32_t ZORILMachineFunctionInfo::addPrintfFormat(StringRef text, const std::vector<uint32_t>& argSizes) {
  const auto known = printfs.lower_bound({text.str(), argSizes, 0});
  if (known != printfs.end() && known->text == text && known->argSizes == argSizes) return known->id;
  return printfs.insert({text.str(), argSizes, moduleInfo.nextPrintfId++}).first->id;
}
uint32_t ZORILMachineFunctionInfo::addSampler(StringRef name, int32_t value) {
  const uint32_t next = samplers.size();
  ZORILSamplerRecord& sampler = samplers.try_emplace(name.str(), ZORILSamplerRecord{value, next}).first->second;
  sampler.value = value;
  return sampler.index;
}

// Hosts give vectors of bytes and shorts a row more than they fill.
uint32_t ZORILMachineFunctionInfo::getArgumentBufferSize() {
  uint32_t rows = 0;
  for (const Argument& argument : function.getFunction().args()) {
    const auto* vector = dyn_cast<FixedVectorType>(argument.getType());
    rows += argumentSlots(argument, function.getDataLayout()) +
            (vector && vector->getScalarSizeInBits() < 32 && vector->getNumElements() > 2);
  }
  return rows * 16;
}
uint32_t ZORILMachineFunctionInfo::getPrivateSize() {
  const MachineFrameInfo& frame = function.getFrameInfo();
  return std::min<uint64_t>(alignTo(frame.getStackSize() + frame.getOffsetAdjustment(), 16), kMostPrivateSize);
}
uint32_t ZORILMachineFunctionInfo::getUavIdForPointer(const Value* pointer) const {
  const auto found = pointerUavIds.find(pointer);
  if (found != pointerUavIds.end()) return found->second;
  return ResourceId::Global;
}

// ---- Qualifiers: the annotation lists the names of the arguments that have one.

bool ZORILMachineFunctionInfo::hasQualifier(const char* annotation, const Argument& argument) const {
  const Function& f = function.getFunction();
  const GlobalVariable* list = f.getParent()->getGlobalVariable((annotation + f.getName()).str(), true);
  if (!list || !list->hasInitializer()) return false;
  const auto* names = dyn_cast<ConstantArray>(list->getInitializer());
  if (!names) return false;
  return any_of(names->operands(), [&](const Value* element) {
    const auto* string = dyn_cast_or_null<GlobalVariable>(annotatedGlobal(element));
    const auto* text =
        string && string->hasInitializer() ? dyn_cast<ConstantDataArray>(string->getInitializer()) : nullptr;
    return text && text->isCString() && text->getAsCString() == argument.getName();
  });
}
bool ZORILMachineFunctionInfo::isArgTypeConst(const Argument& a) const {
  return subtarget.Metadata30 && hasQualifier("llvm.argtypeconst.annotations.", a);
}
bool ZORILMachineFunctionInfo::isReadOnlyPointer(const Argument& a) const {
  return hasQualifier("llvm.readonlypointer.annotations.", a);
}
bool ZORILMachineFunctionInfo::isRestrictPointer(const Argument& a) const {
  return subtarget.Metadata30 && hasQualifier("llvm.restrictpointer.annotations.", a);
}
bool ZORILMachineFunctionInfo::isSignedOrSignedPointee(const Argument& a) const {
  return !subtarget.Metadata30 || hasQualifier("llvm.signedOrSignedpointee.annotations.", a);
}
bool ZORILMachineFunctionInfo::isVolatilePointer(const Argument& a) const {
  return subtarget.Metadata30 && hasQualifier("llvm.volatilepointer.annotations.", a);
}

// ---- Arguments

StringRef llvm::objectNameOf(const Type* pointee) {
  const auto* type = dyn_cast<StructType>(pointee);
  if (!type || !type->isOpaque() || !type->hasName()) return "";
  const std::string_view name = objectTypeName(type->getName());
  return {name.data(), name.size()};
}
bool llvm::isImageType(const Type* pointee) { return objectNameOf(pointee).startswith("image"); }

static const Type* pointeeOf(const Type* type) {
  const auto* pointer = dyn_cast<PointerType>(type);
  return pointer && !pointer->isOpaque() ? pointer->getNonOpaquePointerElementType() : nullptr;
}

bool llvm::isPassedByValue(const Argument& argument) {
  const auto* type = dyn_cast_or_null<StructType>(pointeeOf(argument.getType()));
  return type && !type->isOpaque() && !argument.getType()->getPointerAddressSpace();
}

// Four lanes to a row, two of 64 bits.
unsigned llvm::argumentSlots(const Argument& argument, const DataLayout& layout) {
  if (argument.hasStructRetAttr()) return 0;  // the kernel writes there what nobody reads
  if (isPassedByValue(argument))
    return std::max<uint64_t>(1, divideCeil(layout.getTypeAllocSize(const_cast<Type*>(pointeeOf(argument.getType()))), 16));
  if (const Type* pointee = pointeeOf(argument.getType())) return isImageType(pointee) ? 2 : 1;
  const auto* vector = dyn_cast<FixedVectorType>(argument.getType());
  return vector ? divideCeil(vector->getNumElements(), vector->getScalarSizeInBits() == 64 ? 2 : 4) : 1;
}
