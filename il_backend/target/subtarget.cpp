#include "il_backend/target/subtarget.h"

#include <llvm/ADT/StringSwitch.h>

#include "il_backend/selection/lowering.h"

#define DEBUG_TYPE "zoril-subtarget"
#define GET_SUBTARGETINFO_TARGET_DESC
#define GET_SUBTARGETINFO_CTOR
#include "il_backend/tables/processors.inc"

using namespace llvm;

namespace {

// These have names, but no code generator. Two more have one, but no row of processors.td.
constexpr const char* kTooOld[] = {"lorrimer", "marrack", "nethery", "vessick",  "wendal",
                                   "ystrel",   "kelderm", "ulverin", "tobberly", "zenvik"};
constexpr const char* kUnlisted[] = {"generic", "brisca"};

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
      isSupported(is_contained(kUnlisted, processor) ||
                  (isCPUStringValid(processor) && !is_contained(kTooOld, processor))),
      instructions(*this),
      frames(*this) {
  bool isTest = false;
  const std::string rest = filterFeatures(features, &maxGroupSize, &isTest);
  const StringRef known = isTest ? "ulverin" : name == "generic" ? "" : name;
  ParseSubtargetFeatures(known, known, rest);
  lowering = std::make_unique<ZORILTargetLowering>(machine, *this);
}
ZORILSubtarget::~ZORILSubtarget() = default;

const TargetLowering* ZORILSubtarget::getTargetLowering() const { return lowering.get(); }
