// The GPU that code is made for: its generation, its limits, and what it can do.
#pragma once

#include <llvm/CodeGen/TargetSubtargetInfo.h>
#include <llvm/Target/TargetMachine.h>

#include <array>
#include <bitset>

#include "il_backend/target/instruction_info.h"

#define GET_SUBTARGETINFO_ENUM
#define GET_SUBTARGETINFO_HEADER
#include "il_backend/tables/processors.inc"

namespace llvm {

// Numbers as drivers know them; missing ones mean nothing to the code generator.
enum class Capability : unsigned {
  DoublePrecision = 2,
  LongIntegers = 5,
  Images = 6,
  ByteStores = 7,
  ConstantBuffers = 8,  // for constant memory; else it lies in a UAV
  LocalMemory = 9,
  PrivateMemory = 10,
  RegionMemory = 11,
  FusedMultiplyAdd = 12,
  ArenaUavIds = 13,      // ids from 12 up share one arena
  UavPerPointer = 14,
  NoAliasing = 16,       // the arguments of kernels don't overlap
  Multiply24 = 17,
  PrivateRoom = 18,      // 16 bytes more than the function asks for
  ReadOnlyPointers = 19,
  BarrierDetection = 20,
  Semaphores = 21,
  LocalBytes = 22,
  ArenaVectors = 23,
  Timer = 24,
  NoInline = 25,
  OwnMacros = 26,        // the text brings the macros that it calls
  LongDivision = 27,
  ArenaUav = 28,
  PrivateUav = 29,       // private memory is a UAV, else an indexed array
  StackUav = 30,
  RegionBytes = 31,
  FlatMemory = 32,
  WaveOperations = 38,
  MacroCalls = 39,       // functions are macros, which the shader compiler inlines
};
enum class Support : unsigned { None, Emulated, Native };

enum class ResourceKind : unsigned {
  RawUav, ArenaUav, Local, Region, Private, Constant, Global, Printf,
  Count = 9
};

class ZORILTargetLowering;

class ZORILSubtarget final : public ZORILGenSubtargetInfo {
 public:
  ZORILSubtarget(const Triple&, StringRef processor, StringRef features, const TargetMachine&);
  ~ZORILSubtarget() override;

  Support capabilityMode(Capability c) const {
    const unsigned i = static_cast<unsigned>(c);
    return native[i] ? Support::Native : emulated[i] ? Support::Emulated : Support::None;
  }
  bool hasNativeCapability(Capability c) const { return capabilityMode(c) == Support::Native; }
  bool has(Capability c) const { return capabilityMode(c) != Support::None; }
  unsigned resourceIdFor(ResourceKind) const;
  // Written images are UAVs, too; those of memory and pointers have the numbers 8 to 63.
  static unsigned writtenImageId(unsigned number) { return number < 8 ? number : number + 56; }

  // The feature text without what only this class understands: sizes of groups, "test", "+qal…".
  static std::string filterFeatures(StringRef features, std::array<uint32_t, 3>* groupSize, bool* isTest);
  static const char* dataLayout(bool wide);

  const ZORILInstrInfo* getInstrInfo() const override { return &instructions; }
  const ZORILRegisterInfo* getRegisterInfo() const override { return &instructions.registers; }
  const ZORILFrameLowering* getFrameLowering() const override { return &frames; }
  const TargetLowering* getTargetLowering() const override;

  std::string processor;                             // "generic" when none was given
  uint32_t deviceBit = ~0u, generation = 0;          // 1, 2, 3, 4, 5 or 7; 0: an unknown processor
  uint32_t waveSize = 64;
  std::array<uint32_t, 3> maxGroupSize = {64, 1, 1};
  uint32_t localSize = 0, regionSize = 0;            // bytes
  uint32_t constantBufferCount = 0, constantBufferSize = 0;

  // Features.
  bool Is64BitPtr = false, BarrierDetect = false, ByteStore = false, Debug = false, Fp64 = false, FlatAS = false,
       HalfOps = false, Images = false, MacroDB = false, Metadata30 = false, MultiUAV = false, NoAlias = false,
       NoInline = false, ShortOps = false, SmallGlobalObjects = false, StackUAV = false, MacroCall = false,
       GroupSizeGiven = false;

 private:
  void ParseSubtargetFeatures(StringRef processor, StringRef tuneFor, StringRef features);
  void findCapabilities();

  std::bitset<48> native, emulated;
  ZORILInstrInfo instructions;
  ZORILFrameLowering frames;
  std::unique_ptr<ZORILTargetLowering> lowering;
};

}  // namespace llvm
