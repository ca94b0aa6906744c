// The two targets, and the way of a function through their passes.
#include <llvm/CodeGen/Passes.h>
#include <llvm/CodeGen/TargetLoweringObjectFileImpl.h>
#include <llvm/CodeGen/TargetPassConfig.h>
#include <llvm/MC/MCAsmInfo.h>
#include <llvm/MC/MCInstrInfo.h>
#include <llvm/MC/MCRegisterInfo.h>
#include <llvm/MC/MCSubtargetInfo.h>
#include <llvm/MC/TargetRegistry.h>
#include <llvm/Transforms/Utils.h>

#include "il_backend/cfg/structurizer.h"
#include "il_backend/ebb/optimizer.h"
#include "il_backend/passes/passes.h"
#include "il_backend/printer/asm_printer.h"
#include "il_backend/selection/selector.h"
#include "il_backend/target/intrinsic_info.h"
#include "il_backend/target/subtarget.h"
#include "il_backend/zoril_target.h"

#define GET_REGINFO_MC_DESC
#include "il_backend/tables/registers.inc"
#define GET_INSTRINFO_MC_DESC
#include "il_backend/tables/instructions.inc"
#define GET_SUBTARGETINFO_MC_DESC
#include "il_backend/tables/processors.inc"

using namespace llvm;

namespace {

class ZORILTargetMachine final : public LLVMTargetMachine {
 public:
  ZORILTargetMachine(const Target& target, const Triple& triple, StringRef processor, StringRef features,
                     const TargetOptions& options, Optional<Reloc::Model>, Optional<CodeModel::Model>,
                     CodeGenOpt::Level level, bool)
      : LLVMTargetMachine(target, ZORILSubtarget::dataLayout(features.contains("+64bitptr")), triple, processor, features,
                          options, Reloc::Static, CodeModel::Small, level),
        subtarget(triple, processor, features, *this) {
    setRequiresStructuredCFG(true);
    initAsmInfo();
  }

  // Asked at the beginning of each function, whose attributes tell how exact its floats must be.
  const ZORILSubtarget* getSubtargetImpl(const Function& function) const override {
    resetTargetOptions(function);
    return &subtarget;
  }
  TargetLoweringObjectFile* getObjFileLowering() const override { return &objectFile; }
  const TargetIntrinsicInfo* getIntrinsicInfo() const override { return &intrinsics; }
  // So that accesses through flat pointers get as far as their message.
  bool isNoopAddrSpaceCast(unsigned from, unsigned to) const override {
    return from == ZORIL::Flat || to == ZORIL::Flat;
  }
  TargetPassConfig* createPassConfig(PassManagerBase&) override;

  const ZORILSubtarget subtarget;

 private:
  const ZORILIntrinsicInfo intrinsics;
  mutable TargetLoweringObjectFileELF objectFile;
};

class ZORILPassConfig final : public TargetPassConfig {
 public:
  ZORILPassConfig(LLVMTargetMachine& machine, PassManagerBase& passes) : TargetPassConfig(machine, passes) {
    setEnableTailMerge(false);
    setRequiresCodeGenSCCOrder();   // a caller's private memory holds what it calls, too
    // Equal instructions become one in the shader compiler, whose time doesn't grow with the function. It also moves
    // them out of loops, as many as there are registers for. A duplicated tail can join a loop's header with that of the
    // loop inside it: each inner round would wait for the outer one's lanes.
    for (AnalysisID pass : {&MachineBlockPlacementID, &TailDuplicateID, &EarlyTailDuplicateID, &BranchFolderPassID,
                            &MachineCSEID, &EarlyMachineLICMID, &MachineLICMID})
      disablePass(pass);
  }

 private:
  bool addPreISel() override {
    addPass(createZORILCreateKernelStub());
    addPass(createZORILReadModule());
    addPass(createZORILImagePass());
    addPass(createZORILPrivateArrays());
    addPass(createZORILInlinePass());
    addPass(createZORILPrintfConvert());   // after the calls, whose formats come with them
    addPass(createZORILInlinePass());      // the library's functions that it calls
    addPass(createZORILByValueCopies());
    addPass(createZORILLowerAggrCopies());
    addPass(createZORILPeepholeOpt());
    addPass(createZORILAtomics());
    addPass(createZORILTables());
    addPass(createZORILOddTypes());
    addPass(createZORILDebugValues());
    // Without optimisation a switch would be a row of tests, each inside the last one's else: lanes that go different
    // ways need a mask for each.
    if (getOptLevel() == CodeGenOpt::None) addPass(createLowerSwitchPass());
    return false;
  }
  bool addInstSelector() override {
    addPass(createZORILDAGToDAGISel(getTM<TargetMachine>(), getOptLevel()));
    return false;
  }
  // With 512 registers to choose from, the greedy allocator's search for a better place takes minutes.
  FunctionPass* createTargetRegisterAllocator(bool isOptimized) override {
    return isOptimized ? createBasicRegisterAllocator() : createFastRegisterAllocator();
  }
  void addPreEmitPass() override {
    if (getOptLevel() != CodeGenOpt::None && getTM<ZORILTargetMachine>().subtarget.EnableEBB)
      addPass(createZORILMachineEBB());
    addPass(createZORILCFGPerform());
  }
};

TargetPassConfig* ZORILTargetMachine::createPassConfig(PassManagerBase& passes) {
  return new ZORILPassConfig(*this, passes);
}

class ZORILMCAsmInfo final : public MCAsmInfo {
 public:
  explicit ZORILMCAsmInfo(const Triple& triple) {
    CodePointerSize = triple.getArchName() == "zoril" ? 4 : 8;
    CommentString = ";";
    PrivateGlobalPrefix = PrivateLabelPrefix = ";.";
    SeparatorString = "\n";
    InlineAsmStart = "#ASMSTART";   // behind the sign of a comment
    InlineAsmEnd = "#ASMEND";
    UseIntegratedAssembler = ParseInlineAsmUsingAsmParser = false;  // assembly passes as it stands
    ZeroDirective = ".zero";
    AsciiDirective = ".ascii\t";
    AscizDirective = ".asciz\t";
    Data8bitsDirective = ".byte\t";
    Data16bitsDirective = ".short\t";
    Data32bitsDirective = ".long\t";
    Data64bitsDirective = ".quad\t";
    GlobalDirective = ".global";
    WeakRefDirective = ".weakref\t";
    HasDotTypeDotSizeDirective = false;
    HasSingleParameterDotFile = false;
    HasIdentDirective = false;
    HasFunctionAlignment = false;    // readers of the debug text refuse ".p2align", and ".hidden"
    HasVisibilityOnlyWithLinkage = true;     // which isn't written
    SupportsDebugInformation = true;
    UsesDwarfFileAndLocDirectives = false;   // they would stand among the instructions
    MaxInstLength = 16;
  }
  bool isAcceptableChar(char c) const override { return c == ';' || MCAsmInfo::isAcceptableChar(c); }
};

void registerTarget(Target& target, const char* name, const char* description) {
  using Registry = TargetRegistry;
  Registry::RegisterTarget(target, name, description, "ZORIL", [](Triple::ArchType) { return false; }, /*HasJIT=*/false);
  Registry::RegisterMCAsmInfo(target,
                              [](const MCRegisterInfo&, const Triple& triple, const MCTargetOptions&) -> MCAsmInfo* {
                                return new ZORILMCAsmInfo(triple);
                              });
  Registry::RegisterMCRegInfo(target, [](const Triple&) {
    auto* info = new MCRegisterInfo;
    InitZORILMCRegisterInfo(info, 0);
    return info;
  });
  Registry::RegisterMCInstrInfo(target, [] {
    auto* info = new MCInstrInfo;
    InitZORILMCInstrInfo(info);
    return info;
  });
  Registry::RegisterMCSubtargetInfo(target, [](const Triple& triple, StringRef processor, StringRef features) {
    const StringRef known = processor == "generic" ? "" : processor;
    return createZORILMCSubtargetInfoImpl(triple, known, known,
                                          ZORILSubtarget::filterFeatures(features, nullptr, nullptr));
  });
  registerZorilPrinter(target);
  RegisterTargetMachine<ZORILTargetMachine> machine(target);
}

Target narrow, wide;

}  // namespace

const Target& zorilTarget(bool has64BitPointers) { return has64BitPointers ? wide : narrow; }

void registerZorilTarget() {
  if (narrow.getName()) return;
  registerTarget(narrow, "zoril", "Kov graphics cards");
  registerTarget(wide, "zoril64", "Kov graphics cards using 64bit ptr");
}
