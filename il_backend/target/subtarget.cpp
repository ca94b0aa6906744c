#include "il_backend/target/subtarget.h"

#include <llvm/ADT/StringSwitch.h>

#include "il_backend/selection/lowering.h"

#define DEBUG_TYPE "zoril-subtarget"
#define GET_SUBTARGETINFO_TARGET_DESC
#define GET_SUBTARGETINFO_CTOR
#include "il_backend/tables/processors.inc"

using namespace llvm;

namespace {

struct Device {
  const char* name;
  unsigned bit, generation;
};
constexpr Device kDevices[] = {
    {"nethery", 0, 1},  {"marrack", 1, 1},   {"lorrimer", 2, 1}, {"kelderm", 3, 1},  {"ystrel", 4, 2},
    {"wendal", 5, 2},   {"vessick", 6, 2},   {"tobberly", 7, 2}, {"deverel", 8, 3},  {"generic", 8, 3},
    {"emberly", 9, 3},  {"fosset", 10, 3},   {"zenvik", 11, 2},  {"garrant", 12, 3}, {"ilkmar", 13, 4},
    {"brisca", 14, 4},  {"wrenlow", 14, 4},  {"lunden", 15, 4},  {"mervale", 16, 4}, {"kessock", 17, 4},
    {"hobard", 18, 3},  {"jandrel", 19, 4},  {"velmar", 20, 4},  {"orbeck", 21, 5},  {"pellow", 22, 5},
    {"norling", 23, 4}, {"uskarn", 24, 5},   {"rendle", 25, 5},  {"quessel", 26, 5}, {"torvane", 27, 5},
    {"hestel00", 28, 7}, {"stavel", 29, 5},  {"galvor04", 30, 5},
};

}  // namespace

const char* ZORILSubtarget::dataLayout(bool wide) {
#define REST                                                                                                        \
  "-i1:8:8-i8:8:8-i16:16:16-i32:32:32-i64:64:64-f32:32:32-f64:64:64-f80:32:32-v16:16:16-v24:32:32-v32:32:32-v48:64:" \
  "64-v64:64:64-v96:128:128-v128:128:128-v192:256:256-v256:256:256-v512:512:512-v1024:1024:1024-v2048:2048:2048-a0:0:" \
  "64-n32:64"
  return wide ? "e-p:64:64:64" REST : "e-p:32:32:32" REST;
#undef REST
}

// "+mwgs-3-256-1-1": the number of sizes, then the sizes.
std::string ZORILSubtarget::filterFeatures(StringRef features, std::array<uint32_t, 3>* groupSize, bool* isTest) {
  std::string rest;
  SmallVector<StringRef, 24> pieces;
  features.split(pieces, ',', -1, /*KeepEmpty=*/false);
  for (const StringRef piece : pieces) {
    if (piece.startswith("+mwgs")) {
      SmallVector<StringRef, 6> parts;
      piece.split(parts, '-');
      unsigned count = 3;
      if (parts.size() < 2 || parts[1].getAsInteger(10, count) || count > 3) count = 3;
      for (unsigned i = 0; i < count && 2 + i < parts.size() && groupSize; ++i) {
        uint32_t size;
        if (!parts[2 + i].getAsInteger(10, size)) (*groupSize)[i] = std::max(size, 1u);
      }
    } else if (piece == "test") {
      if (isTest) *isTest = true;
    } else if (!piece.startswith("+qal")) {
      if (!rest.empty()) rest += ',';
      rest += piece;
    }
  }
  return rest;
}

ZORILSubtarget::ZORILSubtarget(const Triple& triple, StringRef name, StringRef features, const TargetMachine& machine)
    : ZORILGenSubtargetInfo(triple, name == "generic" ? "" : name, name == "generic" ? "" : name,
                            filterFeatures(features, nullptr, nullptr)),
      processor(name.empty() ? "generic" : name),
      instructions(*this),
      frames(*this) {
  for (const Device& device : kDevices)
    if (processor == device.name) deviceBit = 1u << device.bit, generation = device.generation;
  bool isTest = false;
  const std::string rest = filterFeatures(features, &maxGroupSize, &isTest);
  const StringRef known = isTest ? "ulverin" : name == "generic" ? "" : name;
  ParseSubtargetFeatures(known, known, rest);
  findCapabilities();
  lowering = std::make_unique<ZORILTargetLowering>(machine, *this);
}
ZORILSubtarget::~ZORILSubtarget() = default;

const TargetLowering* ZORILSubtarget::getTargetLowering() const { return lowering.get(); }

// Each generation begins with what the ones before it can do.
void ZORILSubtarget::findCapabilities() {
  using C = Capability;
  const auto set = [&](Support support, std::initializer_list<C> list) {
    for (const C c : list) {
      const unsigned i = static_cast<unsigned>(c);
      native[i] = support == Support::Native;
      emulated[i] = support == Support::Emulated;
    }
  };
  const Support memory = Debug ? Support::Emulated : Support::Native;
  if (NoInline) set(Support::Emulated, {C::NoInline});
  if (MacroDB) set(Support::Emulated, {C::OwnMacros});
  if (NoAlias) set(Support::Emulated, {C::NoAliasing});
  if (BarrierDetect) set(Support::Emulated, {C::BarrierDetection});
  set(memory, {C::ConstantBuffers, C::PrivateMemory});
  set(Support::Emulated, {C::LocalBytes, C::RegionBytes, C::LongIntegers, C::LongDivision});
  if (!generation) return;

  set(Support::Native, {C::RegionBytes, C::ArenaUav, C::Semaphores, C::LongDivision, C::ReadOnlyPointers,
                        C::LocalBytes, C::ArenaVectors, C::LongIntegers, C::Timer});
  set(Support::Emulated, {C::ArenaUavIds, C::Multiply24});
  set(memory, {C::LocalMemory, C::RegionMemory});
  if (ByteStore) set(Support::Native, {C::ByteStores});
  if (Images) set(Support::Native, {C::Images});
  if (MultiUAV) set(Support::Native, {C::UavPerPointer});
  if (processor == "nethery" || processor == "marrack") {
    set(Support::Emulated, {C::FusedMultiplyAdd});
    waveSize = processor == "nethery" ? 16 : 32;
  }
  const bool isLateDovrin = processor == "tobberly" || processor == "zenvik";
  if (Fp64 && (generation > 2 || processor == "kelderm" || isLateDovrin))
    set(Support::Native, {C::DoublePrecision, C::FusedMultiplyAdd});
  if (isLateDovrin) set(Support::Native, {C::Multiply24});
  if (hasNativeCapability(C::ConstantBuffers)) constantBufferCount = 8, constantBufferSize = 65536;

  if (generation > 2) {
    set(Support::None, {C::ArenaUav, C::ArenaUavIds});
    set(Support::Native, {C::Multiply24, C::PrivateUav, C::ByteStores, C::LocalMemory, C::PrivateMemory,
                          C::RegionMemory, C::WaveOperations});
    set(Support::Emulated, {C::ConstantBuffers});
    if (StackUAV) set(Support::Native, {C::StackUav});
    if (MacroCall) set(Support::Native, {C::MacroCalls});
  }
  if (generation > 3) set(Support::Native, {C::FlatMemory});
  if (hasNativeCapability(C::LocalMemory)) localSize = 32768;
  if (hasNativeCapability(C::RegionMemory)) regionSize = 32768;
}

unsigned ZORILSubtarget::resourceIdFor(ResourceKind kind) const {
  const bool isOld = generation == 1 || generation == 2;
  const auto choose = [&](Capability c, unsigned ifNative, unsigned otherwise) {
    return hasNativeCapability(c) ? ifNative : otherwise;
  };
  switch (kind) {
    case ResourceKind::RawUav: return 11;
    case ResourceKind::ArenaUav: return 8;
    case ResourceKind::Local: return choose(Capability::LocalMemory, 1, isOld ? 8 : 11);
    case ResourceKind::Region: return choose(Capability::RegionMemory, 1, isOld ? 8 : 11);
    case ResourceKind::Private: return choose(Capability::PrivateMemory, isOld ? 1 : 8, isOld ? 8 : 11);
    case ResourceKind::Constant: return choose(Capability::ConstantBuffers, isOld ? 11 : 9, isOld ? 8 : 10);
    case ResourceKind::Global: return isOld ? 8 : 11;
    default: return 9;
  }
}
