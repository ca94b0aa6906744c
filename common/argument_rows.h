// How the rows of __OpenCL_k_metadata (include/vtc.h) tell the type of an argument. Hosts place arguments by them alone,
// and look for the members of a struct where C has them, so rows tell each gap that doesn't follow from these:
//
//     struct { char c; int i; }                               40, 1, 3, 0
//     struct { char c; int i; char d; }                       40, 1, 3, 1, 42, 1, 1, 1, 0, 0
//
// Where a host would still find a member elsewhere, or the struct is more aligned than its members, its rows are numbers
// or vectors that have its size and alignment:
//
//     struct { char c; int i; } __attribute__((packed))       40, 1, 1, 1, 1, 1, 0
//     struct { int i; } __attribute__((aligned(16)))          40, 20, 0
#pragma once

#include <llvm/IR/DataLayout.h>
#include <llvm/IR/DerivedTypes.h>

#include <vector>

namespace argument_rows {

enum TypeCode : uint32_t { Nothing = 0, Char = 1, Float = 5, Double = 6, Pointer = 7, FirstVector = 8, Int4 = 20,
                           Sampler = 38, Structure = 40, Gap = 42 };

constexpr uint64_t kMostAlignment = 16;  // of an argument

// Of a number, vector or pointer. Nothing: there is none.
inline uint32_t typeCode(const llvm::Type* type) {
  if (type->isFloatTy()) return Float;
  if (type->isDoubleTy()) return Double;
  if (type->isPointerTy()) return Pointer;
  if (const auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(type)) {
    const uint32_t element = typeCode(vector->getElementType()), count = vector->getNumElements();
    const uint32_t width = count == 3 ? 1 : count == 4 ? 2 : count == 8 ? 3 : count == 16 ? 4 : 0;
    return element && element < Pointer ? FirstVector + 5 * (element - 1) + width : Nothing;
  }
  const unsigned bits = type->isHalfTy() ? 16 : type->isIntegerTy() ? type->getIntegerBitWidth() : 0;
  return bits == 8 ? Char : bits == 16 ? Char + 1 : bits == 32 ? Char + 2 : bits == 64 ? Char + 3 : Nothing;
}

// A type as hosts see it.
struct Description {
  std::vector<uint32_t> rows;
  uint64_t size = 0, alignment = 1;

  // False: a host wouldn't look there.
  bool add(const Description& member, uint64_t offset) {
    if (llvm::alignTo(size, member.alignment) != offset) {
      if (offset < size || offset % member.alignment) return false;
      rows.push_back(Gap);
      rows.insert(rows.end(), offset - size, Char);
      rows.push_back(Nothing);
    }
    rows.insert(rows.end(), member.rows.begin(), member.rows.end());
    size = offset + member.size;
    alignment = std::max(alignment, member.alignment);
    return true;
  }
};

inline Description describeStructure(llvm::StructType* type, const llvm::DataLayout& layout, uint64_t size,
                                     uint64_t alignment);

inline bool addMember(Description& all, llvm::Type* type, uint64_t offset, const llvm::DataLayout& layout) {
  const uint64_t size = layout.getTypeAllocSize(type);
  if (auto* structure = llvm::dyn_cast<llvm::StructType>(type))
    return all.add(describeStructure(structure, layout, size, layout.getABITypeAlignment(type)), offset);
  if (auto* array = llvm::dyn_cast<llvm::ArrayType>(type)) {
    const uint64_t step = layout.getTypeAllocSize(array->getElementType());
    for (uint64_t at = 0; at < size; at += step)
      if (!addMember(all, array->getElementType(), offset + at, layout)) return false;
    return true;
  }
  const auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(type);
  const unsigned lanes = vector ? vector->getNumElements() : 2;
  const bool isKnown = lanes == 3 || (lanes >= 2 && lanes <= 16 && llvm::isPowerOf2_32(lanes));
  const uint32_t code = typeCode(type);
  return code && isKnown && all.add({{code}, size, llvm::PowerOf2Ceil(size)}, offset);
}

// The type alone doesn't tell what a program asked for by "packed" and "aligned".
inline Description describeStructure(llvm::StructType* type, const llvm::DataLayout& layout, uint64_t size,
                                     uint64_t alignment) {
  alignment = std::min(alignment, kMostAlignment);
  Description result;
  result.rows.push_back(Structure);
  const llvm::StructLayout* places = layout.getStructLayout(type);
  bool isRight = true;
  for (unsigned i = 0; i < type->getNumElements() && isRight; ++i) {
    auto* member = llvm::dyn_cast<llvm::StructType>(type->getElementType(i));
    const bool isGap = member && member->hasName() && member->getName().startswith("__paddingField");
    isRight = isGap || addMember(result, type->getElementType(i), places->getElementOffset(i), layout);
  }
  isRight = isRight && result.add({}, size) && std::min(result.alignment, kMostAlignment) == alignment;
  if (!isRight) {
    static constexpr uint32_t kPlain[] = {Char, Char + 1, Char + 2, Char + 3, Int4};
    result = {{Structure}, size, alignment};
    result.rows.insert(result.rows.end(), size / alignment, kPlain[llvm::Log2_64(alignment)]);
  }
  result.rows.push_back(Nothing);
  return result;
}

}  // namespace argument_rows
