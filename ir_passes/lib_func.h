// Names of built-in functions, taken apart and put together.
//
//     __sqrt_4f32          sqrt of float4
//     __sincos_pf32        sincos(float, private float*)
//     __native_sin_f32     with a prefix
//     _Z4sqrtDv4_f         the same as the first, as Itanium's rules name it
//
// A descriptor says which function that is. Change its id or prefix, and it names a related function:
//
//     LibFuncDescriptor function;
//     if (function.parse(callee->getName()) && function.id == LibFunc::sin) {
//       function.prefix = LibFuncPrefix::Native;
//       Function* native = getOrInsertLibFunction(module, function);
#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/StringRef.h>

#include <cstdint>
#include <string>

namespace llvm {
class Function;
class FunctionType;
class Module;
class Type;
}  // namespace llvm

#define class class_  // one of them has a keyword's name
enum struct LibFunc : uint32_t {
  none,
#define LIB_FUNC(name, ...) name,
#include "ir_passes/lib_func.def"
#undef LIB_FUNC
};
#undef class

// High digit: kind of number; low digit: 1 + log2 of its bytes.
enum LibFuncType : uint8_t {
  LF_NONE = 0,
  LF_F16 = 0x12,
  LF_F32,
  LF_F64,
  LF_I8 = 0x21,
  LF_I16,
  LF_I32,
  LF_I64,
  LF_U8 = 0x31,
  LF_U16,
  LF_U32,
  LF_U64,
  LF_IMAGE1D_ARRAY = 0x80,
  LF_IMAGE1D_BUFFER,
  LF_IMAGE2D_ARRAY,
  LF_IMAGE1D,
  LF_IMAGE2D,
  LF_IMAGE3D,
  LF_SAMPLER,
  LF_EVENT,
  LF_COUNTER32,  // counters that all work-items of a device share
  LF_COUNTER64,
  LF_IMAGE2D_DEPTH,
  LF_IMAGE2D_ARRAY_DEPTH,
};

enum LibFuncQualifier : uint8_t { LF_SPACE_MASK = 15, LF_CONST = 16, LF_VOLATILE = 32 };

struct LibFuncParam {
  LibFuncType type = LF_NONE;
  uint8_t vectorSize = 1;
  uint8_t qualifiers = 0;  // of a pointer: its address space + 1, and what it points to is const or volatile
  uint8_t reserved = 0;

  bool operator==(const LibFuncParam& p) const {
    return type == p.type && vectorSize == p.vectorSize && qualifiers == p.qualifiers;
  }
};

enum class LibFuncPrefix : uint32_t { None, Native, Half, Hsail, Zoril, Qel };

struct LibFuncMangleOptions {
  bool is64Bit = false;           // size_t
  bool hasAddressSpaces = false;  // they are part of Itanium names and of types
};

struct LibFuncDescriptor {
  enum Encoding : uint32_t { Underscore, Itanium };

  uint32_t encoding = Underscore;
  LibFunc id = LibFunc::none;
  LibFuncParam leads[2];
  LibFuncPrefix prefix = LibFuncPrefix::None;
  std::string nameText;  // "vload4", "convert_float4_rte": names that say more than their id

  LibFuncDescriptor() = default;
  LibFuncDescriptor(LibFunc id, const LibFuncDescriptor& like)
      : encoding(like.encoding), id(id), leads{like.leads[0], like.leads[1]}, prefix(like.prefix) {}

  bool parse(llvm::StringRef name);                        // false: not the name of a built-in function

  // By its plain name, "vload4", and the types of its parameters. Where OpenCL takes scalars beside vectors, a vector
  // tells which overload is meant: smoothstep(float, float, float4) is that of float4.
  bool describe(llvm::StringRef name, llvm::ArrayRef<LibFuncParam> parameters);
  bool takesVector(unsigned parameter) const;              // there, of the overload meant

  std::string getName() const;                             // "native_sin"
  std::string mangle(LibFuncMangleOptions options) const;  // empty when there is no such overload
  unsigned getNumArgs() const;
  llvm::FunctionType* getFunctionType(llvm::Module& module, LibFuncMangleOptions options) const;  // may be null

 private:
  bool parseName(llvm::StringRef& text);
  bool parseUnderscore(llvm::StringRef text);
  bool parseItanium(llvm::StringRef text);
};

// The parameter that a type stands for; type LF_NONE: no built-in function has such a one.
LibFuncParam libFuncParamOf(llvm::Type* type, bool isUnsigned);

LibFuncMangleOptions getLibFuncMangleOptions(const llvm::Module& module);

// The module's function of that name. Null: none, or none with a body and the right number of parameters.
llvm::Function* getLibFunction(llvm::Module& module, const LibFuncDescriptor& descriptor);

// Declares it when it isn't there. Null when the module has something else of that name.
llvm::Function* getOrInsertLibFunction(llvm::Module& module, const LibFuncDescriptor& descriptor);
