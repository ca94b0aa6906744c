// The GPU that code is made for: its limits and its features.
#pragma once

#include <llvm/CodeGen/SelectionDAGTargetInfo.h>
#include <llvm/CodeGen/TargetSubtargetInfo.h>
#include <llvm/Target/TargetMachine.h>

#include <array>

#include "il_backend/target/instruction_info.h"

#define GET_SUBTARGETINFO_ENUM
#define GET_SUBTARGETINFO_HEADER
#include "il_backend/tables/processors.inc"

namespace llvm {

// Resources by the numbers that accesses to memory name.
struct ResourceId {
  enum : unsigned { Local = 1, Region = 1, Private = 8, Printf = 9, Constant = 10, Global = 11 };
};

class ZORILTargetLowering;

class ZORILSubtarget final : public ZORILGenSubtargetInfo {
 public:
  ZORILSubtarget(const Triple&, StringRef processor, StringRef features, const TargetMachine&);
  ~ZORILSubtarget() override;

  // Written images are UAVs, too; those of memory and pointers have the numbers 8 to 63.
  static unsigned writtenImageId(unsigned number) { return number < 8 ? number : number + 56; }

  // The feature text without what only this class understands: sizes of groups, "test", "+qal…".
  static std::string filterFeatures(StringRef features, std::array<uint32_t, 3>* groupSize, bool* isTest);
  static const char* dataLayout(bool wide);

  const ZORILInstrInfo* getInstrInfo() const override { return &instructions; }
  const ZORILRegisterInfo* getRegisterInfo() const override { return &instructions.registers; }
  const ZORILFrameLowering* getFrameLowering() const override { return &frames; }
  const TargetLowering* getTargetLowering() const override;
  const SelectionDAGTargetInfo* getSelectionDAGInfo() const override { return &functionsOfC; }

  std::string processor;                             // "generic" when none was given
  bool isSupported;
  std::array<uint32_t, 3> maxGroupSize = {64, 1, 1};
  static constexpr uint32_t waveSize = 64, localSize = 32768, regionSize = 32768;  // work-items; bytes

  // Features.
  bool Is64BitPtr = false, BarrierDetect = false, ByteStore = false, Debug = false, EnableEBB = false, Fp64 = false,
       FlatAS = false, HalfOps = false, Images = false, MacroDB = false, Metadata30 = false, MultiUAV = false,
       NoAlias = false, NoInline = false, ShortOps = false, SmallGlobalObjects = false, StackUAV = false,
       MacroCall = false, GroupSizeGiven = false;

 private:
  void ParseSubtargetFeatures(StringRef processor, StringRef tuneFor, StringRef features);

  ZORILInstrInfo instructions;
  ZORILFrameLowering frames;
  SelectionDAGTargetInfo functionsOfC;   // no code of our own for any
  std::unique_ptr<ZORILTargetLowering> lowering;
};

}  // namespace llvm
