// The texts in a program's constant data: what a format may be that the program chooses while it runs.
#pragma once

#include <llvm/ADT/STLExtras.h>
#include <llvm/Analysis/ConstantFolding.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/GlobalVariable.h>
#include <llvm/IR/Module.h>

#include <string>

inline bool isKnownData(const llvm::GlobalVariable* variable) {
  constexpr unsigned kConstantMemory = 2;
  return variable && variable->hasDefinitiveInitializer() &&
         (variable->isConstant() || variable->getAddressSpace() == kConstantMemory);
}

// With the final zero; empty: not known.
inline std::string textAt(const llvm::Constant* pointer, const llvm::DataLayout& layout) {
  llvm::APInt place(layout.getIndexTypeSizeInBits(pointer->getType()), 0);
  auto* variable = llvm::dyn_cast<llvm::GlobalVariable>(
      pointer->stripAndAccumulateConstantOffsets(layout, place, /*AllowNonInbounds=*/true));
  if (!isKnownData(variable)) return "";
  auto* const data = const_cast<llvm::Constant*>(variable->getInitializer());
  std::string text;
  for (const uint64_t size = layout.getTypeAllocSize(data->getType()); place.ult(size); ++place) {
    auto* byte = llvm::dyn_cast_or_null<llvm::ConstantInt>(
        llvm::ConstantFoldLoadFromConst(data, llvm::Type::getInt8Ty(variable->getContext()), place, layout));
    if (!byte) return "";
    text += char(byte->getZExtValue());
    if (byte->isZero()) return text;
  }
  return "";
}

// Calls `found(offset, text)` for each array of characters that ends in zeros, in all that the data consists of.
template <class Found>
void forEachText(const llvm::Constant& data, const llvm::DataLayout& layout, const Found& found, uint64_t offset = 0) {
  const auto lookInto = [&](uint64_t i, uint64_t place) {
    if (const llvm::Constant* part = data.getAggregateElement(i)) forEachText(*part, layout, found, offset + place);
  };
  if (auto* record = llvm::dyn_cast<llvm::StructType>(data.getType()))
    for (unsigned i = 0; i < record->getNumElements(); ++i) lookInto(i, layout.getStructLayout(record)->getElementOffset(i));
  if (!data.getType()->isArrayTy()) return;
  llvm::Type* const element = data.getType()->getArrayElementType();
  if (element->isAggregateType())
    for (uint64_t i = 0; i < data.getType()->getArrayNumElements(); ++i) lookInto(i, i * layout.getTypeAllocSize(element));
  if (!element->isIntegerTy(8)) return;
  const auto* bytes = llvm::dyn_cast<llvm::ConstantDataSequential>(&data);
  const llvm::StringRef text = bytes ? bytes->getAsString() : llvm::StringRef("", data.isNullValue());
  // Numbers may look like text, but not for long.
  const size_t end = text.find_if([](char c) { return c >= 0 && c < '\a'; });
  if (end != text.npos && !text[end]) found(offset, text.take_front(end + 1).str());
}
