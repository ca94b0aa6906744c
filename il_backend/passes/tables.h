// Variables of the program that aren't declared as constant, and tables that LLVM makes, lie with the constant data. But
// their pointers have the type of those to private memory: which of both a pointer leads to, only its origin tells.
#pragma once

#include <llvm/ADT/DenseMap.h>

#include <cstdint>

namespace llvm {
class Argument;
class Constant;
class Instruction;
class Module;
class Value;

// Whether a constant consists of the address of such a variable, also in parts.
bool holdsTableAddress(const Constant*);

class PointerOrigins {
 public:
  enum : unsigned { Private = 1, Table = 2, Both = 3 };
  PointerOrigins(const Module&, bool dataHoldAddresses);
  unsigned of(const Value* pointer) const;

  // Whether an access may get to both, as only the run tells, or finds the address among the data: then addresses must
  // be relative. That of a table is its place in the data and this, which is above all private memory.
  bool areRelative = false;
  static constexpr uint32_t kFirstTable = 1 << 20;
  bool areTablesWritten = false;

 private:
  bool look(const Instruction&);

  DenseMap<const Argument*, unsigned> arguments;
  unsigned elsewhere = 0;  // of pointers that come from memory, from functions, from numbers
};

}  // namespace llvm
