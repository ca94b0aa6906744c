// What the back end's steps learn about a function: its literals, the resources it uses, and the lines and messages
// that stand in its metadata. Made by the first who asks for it, gone with the machine function.
#pragma once

#include <llvm/CodeGen/MachineFunction.h>

#include <array>
#include <map>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "il_backend/module_info.h"
#include "il_backend/target/subtarget.h"

namespace llvm {

// The back end's messages. Each has 37 characters; the GPU back end reads their codes.
#define ZORIL_MESSAGES(M)                              \
  M(E002, "E002:Internal Compiler Error Message!")     \
  M(E006, "E006:Kernel Arg Type Name Is Invalid!")     \
  M(E007, "E007:Image Extension Unsupported!    ")     \
  M(E010, "E010:Irreducible ControlFlow Detected")     \
  M(E012, "E012:Insufficient Local Resources!   ")     \
  M(E013, "E013:Insufficient Private Resources! ")     \
  M(E014, "E014:Insufficient Image Resources!   ")     \
  M(E018, "E018:Max number of Counters reached! ")     \
  M(E019, "E019:Insufficient Region Resources!  ")     \
  M(E020, "E020:Region address space invalid!   ")     \
  M(E021, "E021:MemOp with no memory allocated! ")     \
  M(E022, "E022:Recursive Function detected!    ")     \
  M(E023, "E023:Illegal Inc+Dec to same counter!")     \
  M(E025, "E025:Insufficient Semaphore Resources")     \
  M(E026, "E026:Semaphores not supported!       ")     \
  M(E028, "E028:Flat address is not supported!  ")     \
  M(W002, "W002:Recoverable BE Error Detected!  ")
namespace message {
#define M(code, text) constexpr const char code[] = text;
ZORIL_MESSAGES(M)
#undef M
}  // namespace message

struct LiteralKey {
  uint32_t x, y, z, w;
  bool operator<(const LiteralKey& other) const {
    const auto words = [](const LiteralKey& k) {
      return std::make_pair(uint64_t(k.y) << 32 | k.x, uint64_t(k.w) << 32 | k.z);
    };
    return words(*this) < words(other);
  }
};

struct ZORILPrintfFormat {
  std::string text;                // with its final zero
  std::vector<uint32_t> argSizes;  // bits. "%f" prints floats and doubles
  uint32_t id;                     // functions that became one may have several for a format
  bool operator<(const ZORILPrintfFormat& other) const {
    return std::tie(text, argSizes, id) < std::tie(other.text, other.argSizes, other.id);
  }
};
struct ZORILSamplerRecord {
  int32_t value;                   // -1: not known
  uint32_t index;
};

// Bytes. Larger frames count as this one: no GPU has so much.
constexpr uint32_t kMostPrivateSize = 1u << 30;

class ZORILMachineFunctionInfo final : public MachineFunctionInfo {
 public:
  explicit ZORILMachineFunctionInfo(MachineFunction&);
  ~ZORILMachineFunctionInfo() override;
  static ZORILMachineFunctionInfo& of(const MachineFunction& function) {
    return *const_cast<MachineFunction&>(function).getInfo<ZORILMachineFunctionInfo>();
  }

  bool isKernel() const { return kernel && kernel->isKernel; }

  void addMessage(const char* text) { messages.insert(text); }
  // Literals are numbered through the module; a function has each but once.
  uint32_t addLiteral(uint32_t x, uint32_t y, uint32_t z, uint32_t w);
  uint32_t addI32Literal(uint32_t v) { return addLiteral(v, v, v, v); }
  uint32_t addI64Literal(uint64_t v) { return addLiteral(v, v >> 32, v, v >> 32); }
  // A line of the function's metadata; those of the kernel itself keep their order.
  void addMetadata(std::string line, bool wrapperOnly);
  uint32_t addPrintfFormat(StringRef text, const std::vector<uint32_t>& argSizes);  // numbered through the module
  uint32_t addSampler(StringRef name, int32_t value);

  uint32_t getArgumentBufferSize();  // bytes of cb1
  uint32_t getPrivateSize();         // bytes of the frame
  uint32_t getUavIdForPointer(const Value*) const;

  // What annotations say about an argument.
  bool isArgTypeConst(const Argument&) const;
  bool isReadOnlyPointer(const Argument&) const;
  bool isRestrictPointer(const Argument&) const;
  bool isSignedOrSignedPointee(const Argument&) const;
  bool isVolatilePointer(const Argument&) const;

  MachineFunction& function;
  ZORILModuleInfo& moduleInfo;
  const ZORILSubtarget& subtarget;
  ZORILKernelRecord* const kernel;                   // null: no kernel

  std::map<LiteralKey, uint32_t> literals;
  std::set<ZORILPrintfFormat> printfs;
  std::map<std::string, ZORILSamplerRecord, std::less<>> samplers;
  std::set<StringRef> messages;
  std::set<std::string> functionMetadata;            // lines of every block of metadata
  std::vector<std::string> kernelMetadata;           // lines of the kernel's own
  std::set<uint32_t> calledFunctionIds, usedIntrinsicIds, usedUavIds;
  std::set<const Value*> readOnlyPointers;           // only asked for single ones
  std::map<const Value*, uint32_t> pointerUavIds;
  std::map<const Value*, uint32_t> pointerLocalIds;  // of pointers into resources of their own

  unsigned inputCount = 0, outputCount = 0;  // whole registers

  // Memory that is used, and memory that an argument points to.
  bool usesLocal = false, localArgument = false, usesRegion = false, regionArgument = false;

 private:
  bool hasQualifier(const char* annotation, const Argument&) const;
};

// ---- Arguments of kernels. They lie in constant buffer 1, each from a row of 16 bytes on.

unsigned argumentSlots(const Argument&, const DataLayout&);  // rows
StringRef objectNameOf(const Type* pointee);                 // "image2d_t", "counter32_t" …; "": no such object
bool isImageType(const Type* pointee);
bool isPassedByValue(const Argument&);                       // a struct

}  // namespace llvm
