// What a number is a multiple of: for a pointer, the alignment of the address in bytes.
//
// 0: not known yet; 1: of nothing; 2^63: the number is 0, or a multiple of all that counts.
#pragma once

#include <llvm/ADT/DenseMap.h>

#include <cstdint>

namespace llvm {
class DataLayout;
class Function;
class GEPOperator;
class Instruction;
class Value;

using AlignmentValue = uint64_t;

class ZORAlignmentAnalysis {
 public:
  explicit ZORAlignmentAnalysis(const Function& function);
  AlignmentValue getAlignment(const Value* value);  // never 0

 private:
  AlignmentValue transfer(const Value* value) const;
  AlignmentValue addressOf(const GEPOperator& address) const;
  AlignmentValue baseAlignment(const Value* value) const;

  const DataLayout& layout;
  const bool isKernel, isStub;
  DenseMap<const Value*, AlignmentValue> known;
};

}  // namespace llvm
