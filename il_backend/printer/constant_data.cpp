#include "il_backend/printer/constant_data.h"

#include <llvm/Analysis/ConstantFolding.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/DataLayout.h>
#include <llvm/IR/GlobalVariable.h>
#include <llvm/Support/ErrorHandling.h>
#include <llvm/Support/raw_ostream.h>

#include "il_backend/passes/tables.h"
#include "il_backend/printer/kernel_text.h"
#include "il_backend/zoril_target.h"

using namespace llvm;

namespace {

// A constant as it lies in memory: gaps are zero.
class Image {
 public:
  Image(const GlobalVariable& global, const ZORILModuleInfo& module, const DataLayout& layout)
      : module(module), layout(layout), name(global.getName()), bytes(layout.getTypeAllocSize(global.getValueType())) {
    write(global.getInitializer(), 0);
  }
  uint64_t word(uint64_t at, unsigned size) const {
    uint64_t value = 0;
    for (unsigned i = 0; i < size; ++i) value |= uint64_t(bytes[at + i]) << 8 * i;
    return value;
  }
  size_t size() const { return bytes.size(); }

 private:
  void write(const Constant* constant, uint64_t at) {
    if (constant->isNullValue() || isa<UndefValue>(constant)) return;
    if (const auto* number = dyn_cast<ConstantInt>(constant)) return write(number->getValue(), at);
    if (const auto* number = dyn_cast<ConstantFP>(constant)) return write(number->getValueAPF().bitcastToAPInt(), at);
    if (const auto* data = dyn_cast<ConstantDataSequential>(constant)) {
      for (unsigned i = 0; i < data->getNumElements(); ++i)
        write(data->getElementAsConstant(i), at + i * data->getElementByteSize());
    } else if (const auto* record = dyn_cast<ConstantStruct>(constant)) {
      const StructLayout& fields = *layout.getStructLayout(record->getType());
      for (unsigned i = 0; i < record->getNumOperands(); ++i)
        write(record->getOperand(i), at + fields.getElementOffset(i));
    } else if (isa<ConstantVector>(constant) && constant->getType()->getScalarType()->isIntegerTy()) {
      write(packLanes(*constant), at);
    } else if (isa<ConstantAggregate>(constant)) {
      for (unsigned i = 0; i < constant->getNumOperands(); ++i) {
        const auto* element = cast<Constant>(constant->getOperand(i));
        write(element, at + i * layout.getTypeAllocSize(element->getType()));
      }
    } else if (const Optional<uint64_t> address = addressOf(constant)) {
      write(APInt(layout.getTypeSizeInBits(constant->getType()), *address), at);
    } else {
      report_fatal_error("The constant " + name + " holds an address, which isn't known before the program runs.",
                         /*gen_crash_diag=*/false);
    }
  }
  // Of other constant data, from the beginning of them all, also as a number; or one that is given as a number.
  Optional<uint64_t> addressOf(const Constant* constant) const {
    GlobalValue* global;
    APInt offset;
    if (const auto* cast = dyn_cast<ConstantExpr>(constant); cast && cast->getOpcode() == Instruction::IntToPtr)
      if (const auto* number = dyn_cast<ConstantInt>(cast->getOperand(0))) return number->getZExtValue();
    if (!IsConstantOffsetFromGlobal(const_cast<Constant*>(constant), global, offset, layout)) return None;
    const int32_t begin = module.getConstantOffset(global->getName());
    const bool isTable = global->getAddressSpace() == ZORIL::Private;
    if (begin < 0) return None;
    return begin + offset.getSExtValue() + (isTable ? PointerOrigins::kFirstTable : 0);
  }
  void write(const APInt& value, uint64_t at) {
    for (unsigned bit = 0; bit < value.getBitWidth(); bit += 8, ++at)
      bytes[at] = value.extractBitsAsZExtValue(std::min(8u, value.getBitWidth() - bit), bit);
  }

  const ZORILModuleInfo& module;
  const DataLayout& layout;
  const StringRef name;
  std::vector<uint8_t> bytes;
};

// Halves are written as floats.
uint32_t singleOf(uint64_t half) {
  APFloat value(APFloat::IEEEhalf(), APInt(16, half));
  bool losesInfo;
  value.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven, &losesInfo);
  return value.bitcastToAPInt().getZExtValue();
}

// An array that ends in zeros is a literal structure of two arrays.
Type* elementOf(Type* type) {
  while (type->isArrayTy() || type->isVectorTy()) type = type->getContainedType(0);
  const auto* parts = dyn_cast<StructType>(type);
  if (!parts || !parts->isLiteral() || !parts->isPacked() || !parts->getNumElements()) return type;
  Type* const first = elementOf(parts->getElementType(0));
  return all_of(parts->elements(), [&](Type* part) { return elementOf(part) == first; }) ? first : type;
}

// What the values of a constant are called, and their bytes: scalars, or the single bytes of structs.
std::pair<StringRef, unsigned> unitOf(Type* type, const DataLayout& layout) {
  type = elementOf(type);
  if (type->isPointerTy()) type = layout.getIntPtrType(type);
  const StringRef name = metadataTypeName(type, nullptr, /*isSigned=*/true);
  if (name == "struct" || name == "unknown") return {"struct", 1};
  return {name, layout.getTypeStoreSize(type)};
}

}  // namespace

void llvm::writeConstantData(const ZORILModuleInfo& module, const DataLayout& layout, std::string& text) {
  if (module.constants.empty()) return;
  uint64_t end = 0;
  for (const auto& [name, constant] : module.constants) end = std::max<uint64_t>(end, constant.offset + constant.size);
  text += ";#DATASTART:" + std::to_string(alignTo(end, 16)) + '\n';
  for (const auto& [name, constant] : module.constants) {
    const GlobalVariable& global = *constant.value;
    const auto [type, unit] = unitOf(global.getValueType(), layout);
    text += (";#" + type + ":" + Twine(constant.offset) + ":" + Twine(constant.size / unit)).str();
    if (!global.hasInitializer()) {
      text += " <uninitalized constant>\n";
      continue;
    }
    const Image image(global, module, layout);
    const bool isHalf = type == "half";
    text.reserve(text.size() + 2 * (image.size() / unit) + 1000);  // most of a large table is 0
    for (uint64_t at = 0; at + unit <= image.size(); at += unit) {
      const uint64_t value = image.word(at, unit);
      text += ':';
      if (value) text += std::to_string(isHalf ? singleOf(value) : value);
      else text += '0';
    }
    text += '\n';
  }
  text += ";#DATAEND\n";
}
