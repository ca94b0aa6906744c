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
inline std::string textAt(const llvm::GlobalVariable& variable, uint64_t offset) {
  const llvm::DataLayout& layout = variable.getParent()->getDataLayout();
  const uint64_t size = layout.getTypeAllocSize(variable.getValueType());
  auto* const data = isKnownData(&variable) ? const_cast<llvm::Constant*>(variable.getInitializer()) : nullptr;
  std::string text;
  for (; data && offset < size; ++offset) {
    const llvm::APInt place(layout.getIndexTypeSizeInBits(variable.getType()), offset);
    auto* byte = llvm::dyn_cast_or_null<llvm::ConstantInt>(
        llvm::ConstantFoldLoadFromConst(data, llvm::Type::getInt8Ty(variable.getContext()), place, layout));
    if (!byte) return "";
    text += char(byte->getZExtValue());
    if (byte->isZero()) return text;
  }
  return "";
}
inline std::string textAt(const llvm::Constant* pointer, const llvm::DataLayout& layout) {
  llvm::APInt offset(layout.getIndexTypeSizeInBits(pointer->getType()), 0);
  auto* variable = llvm::dyn_cast<llvm::GlobalVariable>(
      pointer->stripAndAccumulateConstantOffsets(layout, offset, /*AllowNonInbounds=*/true));
  return variable ? textAt(*variable, offset.getZExtValue()) : "";
}

// Calls `found(offset, text)` for each array of characters in a variable, or in what it consists of.
template <class Found>
void forEachText(const llvm::GlobalVariable& variable, const Found& found, llvm::Type* type = nullptr, uint64_t offset = 0) {
  const llvm::DataLayout& layout = variable.getParent()->getDataLayout();
  if (!type) type = variable.getValueType();
  if (auto* record = llvm::dyn_cast<llvm::StructType>(type))
    for (unsigned i = 0; i < record->getNumElements(); ++i)
      forEachText(variable, found, record->getElementType(i), offset + layout.getStructLayout(record)->getElementOffset(i));
  if (!type->isArrayTy()) return;
  llvm::Type* const element = type->getArrayElementType();
  if (element->isAggregateType())
    for (uint64_t i = 0; i < type->getArrayNumElements(); ++i)
      forEachText(variable, found, element, offset + i * layout.getTypeAllocSize(element));
  if (!element->isIntegerTy(8)) return;
  // Numbers may look like text, but not for long.
  const std::string text = textAt(variable, offset);
  if (!text.empty() && llvm::none_of(text.substr(0, text.size() - 1), [](char c) { return c > 0 && c < '\a'; }))
    found(offset, text);
}
