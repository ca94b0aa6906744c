#include "sc/core/compiler.h"

#include <stdarg.h>

#include <algorithm>
#include <iterator>

#include "sc/core/retry.h"
#include "sc/core/pipeline.h"
#include "sc/core/switch_list.h"
#include "sc/target/hw_limits.h"
#include "sc/target/target_info.h"

namespace sc {

// Test programs define it, and so have every graph checked that the library makes in them.
extern "C" const char vtc_check_every_step __attribute__((weak, visibility("default")));

#if defined(__OPTIMIZE__) && !defined(__SANITIZE_ADDRESS__)
static constexpr bool kDebugBuild = false;
#else
static constexpr bool kDebugBuild = true;
#endif

Compiler::Compiler(const SCCreateInfo& createInfo, uint32_t chipFamily)
    : pipeline(kPipeline), verifySteps(kDebugBuild || &vtc_check_every_step), info(createInfo), family(chipFamily),
      switches(chipFamily) {
  assert(!FindBrokenOrder(kPipeline));
  switches.SetupDefaultSwitches();
  if (void* memory = info.allocate(info.client, sizeof(CompileRetryState)))
    retry = new (memory) CompileRetryState();
  else
    SetError(SCFatalMemory, -1);
}

Compiler::~Compiler() { Release(true); }

void Compiler::CreateChip() {
  if (void* memory = info.allocate(info.client, sizeof(HwLimits)))
    limits = new (memory) HwLimits(this, family);
  else
    SetError(SCFatalMemory, -1);
}

void* Compiler::Alloc(uint32_t size) {
  void* block = info.allocate(info.client, size);
  if (!block) FatalError(SCFatalMemory);
  return block;
}

void* Compiler::AllocZeroed(uint32_t size) {
  if (!info.allocateZeroed) return nullptr;
  void* place = nullptr;
  void* block = info.allocateZeroed(info.client, size, &place);
  if (!block) FatalError(SCFatalMemory);
  return block;
}

void Compiler::Print(const char* format, ...) {
  if (!info.print) return;
  va_list arguments;
  va_start(arguments, format);
  info.print(info.client, "", format, arguments);
  va_end(arguments);
}

void Compiler::Unsupported(const char* name) {
  Print("Error: this program can't have \"%s\"\n", name);
  FatalError(SCFatalUnsupportedInst);
}

// ---- Output records

SCShaderOutput* Compiler::GetStageOutputRecord() const {
  switch (stage()) {
    case SCStagePS: return stageOutputs[HwPixel];
    case SCStageCS: return stageOutputs[HwCompute];
    case SCStageGS: return stageOutputs[HwGeometry];
    case SCStageHS: return stageOutputs[HwHull];
  }
  const uint32_t mode = description()->hwStageMode;
  if (description()->RunsOnExportStage()) return stageOutputs[HwExport];
  if (mode == SCModeLocal && stage() == SCStageVS) return stageOutputs[HwLocal];
  return stageOutputs[HwVertex];
}

SCShaderOutput* Compiler::GetSecondHalf() const {
  if (!groupCompile || !SCTargetConstants(family).SupportsMergedStages()) return nullptr;
  const uint32_t mode = description()->hwStageMode;
  if (stage() == SCStageVS && mode == SCModeLocal) return stageInputs[SCStageHS] ? stageOutputs[HwHull] : nullptr;
  const bool isInFront = (stage() == SCStageVS || stage() == SCStageDS) && mode == SCModeExport;
  return isInFront && stageInputs[SCStageGS] ? stageOutputs[HwGeometry] : nullptr;
}

void Compiler::BeginConstantLists() {
  SCShaderOutput* const record = GetStageOutputRecord();
  record->userDataRequestCount = 0;
  std::fill(std::begin(record->userDataRequests), std::end(record->userDataRequests), 0);   // images hold them all
  std::fill(std::begin(record->fConstantUsage), std::end(record->fConstantUsage), 0);
  std::fill(std::begin(record->fArrayConstantUsage), std::end(record->fArrayConstantUsage), 0);
  const SCShaderOutput* const second = GetSecondHalf();
  auto begin = [](auto& list, uint32_t& capacity, uint32_t& count, const auto& other, uint32_t otherCapacity,
                  uint32_t otherCount) { list = other + otherCount, capacity = otherCapacity - otherCount, count = 0; };
  for (uint32_t i = 0; i < 3; ++i) {
    record->internalConstCount[i] = record->definedConstCount[i] = 0;
    if (!second) continue;
    begin(record->internalConsts[i], record->internalConstCapacity[i], record->internalConstCount[i],
          second->internalConsts[i].ptr, second->internalConstCapacity[i], second->internalConstCount[i]);
    begin(record->definedConsts[i], record->definedConstCapacity[i], record->definedConstCount[i],
          second->definedConsts[i].ptr, second->definedConstCapacity[i], second->definedConstCount[i]);
  }
}

uint32_t Compiler::GetSecondHalfUserSgprs() const {
  constexpr uint32_t kMost = 32;
  if (IsSwitchOn(Switch::SplitUserData)) return 0;
  uint32_t end = 0;
  const auto addAll = [&end](const UserDataElement* elements, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i)
      if (!elements[i].table()) end = std::max(end, elements[i].start + elements[i].count());
  };
  const SCShaderOutput* second = GetSecondHalf();
  if (second && !(second->launchModeFlags & SCLaunchHsGsDataInMemory))
    addAll(second->userElements.ptr, second->userElementCount);
  // A client's own layout holds for both halves, also when they are compiled apart.
  const SCShaderDescription* own = description();
  const uint32_t byClient = SCLaunchExternalInterface | SCLaunchExternalLogicalBinding;
  if (own->launchModeFlags & byClient && !(own->launchModeFlags & SCLaunchHsGsDataInMemory))
    addAll(own->userElements.ptr, own->userElementCapacity);
  return std::min(end, kMost);
}

void* CompileRetryState::RequestCode(Compiler* compiler, uint32_t bytes, SCWidePointer<uint32_t>* slot) {
  const SCCreateInfo& client = compiler->info;
  void* code = client.allocateCode ? client.allocateCode(client.client, bytes, slot) : nullptr;
  if (!code) compiler->FatalError(SCFatalMemory);
  assert(codePieceCount < std::size(codePieces));
  codePieces[codePieceCount++] = {code, slot};
  return code;
}

void CompileRetryState::ReturnCode(Compiler* compiler, void* code) {
  CodePiece* const end = codePieces + codePieceCount;
  CodePiece* piece = std::find_if(codePieces, end, [code](const CodePiece& p) { return p.code == code; });
  assert(piece != end);
  if (compiler->info.releaseCode) compiler->info.releaseCode(compiler->info.client, code, piece->slot);
  *piece = codePieces[--codePieceCount];
}

void Compiler::AddStageUserDataRequest(uint32_t requestKind, uint32_t id, uint32_t requestClass, uint32_t flag) {
  constexpr uint32_t kKey = 0xFFFFFF;
  SCShaderOutput* output = GetStageOutputRecord();
  const uint32_t request = (requestKind & 0xFF) | (id & 0x3FFF) << 8 | (requestClass & 3) << 22 | flag << 24;
  for (uint32_t i = 0; i < output->userDataRequestCount; ++i) {
    uint32_t& other = output->userDataRequests[i];
    if ((other & kKey) != (request & kKey)) continue;
    if (!(request & ~kKey)) other = request;
    return;
  }
  if (output->userDataRequestCount < 16) output->userDataRequests[output->userDataRequestCount++] = request;
}

static void MarkBit(uint32_t (&set)[8], uint32_t bit) {
  if (bit < 256) set[bit / 32] |= 1u << bit % 32;
}
void Compiler::MarkOutputUsageA(uint32_t constant) { MarkBit(GetStageOutputRecord()->fConstantUsage, constant); }
void Compiler::MarkOutputUsageB(uint32_t constant) {
  MarkBit(GetStageOutputRecord()->fArrayConstantUsage, constant);
}

// ---- The frame of a compile

void Compiler::Release(bool full) {
  for (Arena*& arena : arenas) Arena::Destroy(this, arena);
  ResetState();
  if (!full) return;
  if (retry) Free(retry);
  retry = nullptr;
  if (limits) Free(limits);
  limits = nullptr;
}

void Compiler::ForgetFacts() {
  if (facts) factsArena()->Recycle();
  facts = nullptr;
}

void Compiler::ResetForCompile() {
  SetError(SCFatalNone, 0);
  retry->codePieceCount = 0;
  for (uint32_t slot : {kCompileArena, kPassArena, kAllocationArena}) EnsureArena(slot);
}

void Compiler::ResetState() {
  cfg = nullptr;
  oldIr = nullptr;
  targetInfo = nullptr;
  shaderInfo = nullptr;
  debugMap = nullptr;
  copied = nullptr;
  hasRegisters = false;
  isClean = false;
  scheduler = nullptr;
  facts = nullptr;
  nextInstId = 0;
  for (int32_t& next : nextRegister) next = 0;
}

bool TakesDirectRoute(const Compiler* compiler) {
  return compiler->IsSwitchOn(Switch::DirectRoute) && !compiler->retry->Has(CompileRetryState::OldIrRoute);
}

}  // namespace sc
