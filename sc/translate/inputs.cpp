// What a program needs from outside: ids from the hardware, user data from the driver, scratch memory.
#include "sc/core/object_descriptor.h"
#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/oldir/images.h"
#include "sc/target/live_ins.h"
#include "sc/translate/translator.h"

namespace sc {

namespace {

// The driver's own constant buffers, by their numbers in IL. The client names others that hold their contents, and from
// which byte on; or it lays out ranges of descriptors, and has these in a table of its own.
struct OwnBuffer {
  uint32_t number, rowBytes;
  uint32_t nameWord, offsetWord;  // of the stage's description; 0: from the start
  SCElementKind table;
  uint32_t dword;  // of the descriptor there
};
constexpr uint32_t kSampleTable = 4100, kSamplePositions = 4101;  // only with ranges
constexpr OwnBuffer kOwnBuffers[] = {
    {HwLimits::GetInterfaceConstBufferId, 4, 56, 57, SCElementKind::PsoInternalTable, 16},
    {HwLimits::GetThisConstBufferId, 16, 56, 58, SCElementKind::PsoInternalTable, 20},
    {HwLimits::GetDriverConstantsBufferId, 16, 51, 0, SCElementKind::PsoInternalTable, 4},
    {HwLimits::GetInternalConstBufferId, 16, 55, 0, SCElementKind::PsoInternalTable, 24},
    {kSampleTable, 16, 0, 0, SCElementKind::PsoInternalTable, 8},
    {kSamplePositions, 16, 0, 0, SCElementKind::InternalGlobalTable, 48},
};

}  // namespace

IRTranslator::ConstantBuffer IRTranslator::FindConstantBuffer(uint32_t number) const {
  const SCShaderDescription* stage = compiler->description();
  for (const OwnBuffer& own : kOwnBuffers) {
    if (own.number != number) continue;
    if (compiler->limits->UsesFixedInternalBuffers()) return {own.table, own.dword, true, 0, own.rowBytes};
    if (!own.nameWord) break;
    constexpr uint32_t kAreUavs = 59;
    return {stage->word(kAreUavs) ? SCElementKind::Uav : SCElementKind::ConstBuffer, stage->word(own.nameWord), false,
            own.offsetWord ? stage->word(own.offsetWord) : 0, own.rowBytes};
  }
  return {SCElementKind::ConstBuffer, number};
}

// From some number on, resources are the driver's own, and lie in another table.
IRTranslator::Element IRTranslator::ResourceOf(uint32_t id) const {
  const uint32_t end = compiler->limits->UsesFixedInternalBuffers() ? 0 : compiler->description()->tableSlots[0];
  if (!end || id < end) return {SCElementKind::Resource, id};
  return {SCElementKind::InternalResource, id - end};
}

// One that the client binds.
void IRTranslator::NeedClientBuffer(uint32_t id) {
  interface->Need(SCElementKind::ConstBuffer, id, 4);
  SCShaderInfo::Reads& reads = compiler->shaderInfo->reads;
  if (id < 128) reads.Mark(reads.constBuffers, id);
}

void IRTranslator::NeedConstantBuffer(uint32_t number) {
  const ConstantBuffer buffer = FindConstantBuffer(number);
  if (buffer.isOwn) return;
  if (buffer.kind == SCElementKind::ConstBuffer) NeedClientBuffer(buffer.id);
  else interface->Need(buffer.kind, buffer.id, 4);
}

SCInst* IRTranslator::LoadConstantBuffer(const ConstantBuffer& buffer) {
  return buffer.isOwn ? interface->LoadOwn(buffer.kind, buffer.id, block)
                      : interface->Load(buffer.kind, buffer.id, 4, block);
}

bool IRTranslator::IsCounter(const IRInst* inst) {
  return inst->opcode() == IrGdsAlloc || inst->opcode() == IrGdsConsume;
}
bool IRTranslator::IsLocalCounter(const IRInst* inst) {
  return inst->opcode() == IrLdsAlloc || inst->opcode() == IrLdsConsume;
}
SCElementKind IRTranslator::GdsRangeKind(const IRInst* inst) const {
  const bool own = IsCounter(inst) && !compiler->IsSwitchOn(Switch::GdsUnifiedRange);
  return own ? SCElementKind::GdsCounterRange : SCElementKind::GdsMemoryRange;
}

// What the client puts into registers: the dwords that an instruction with such a destination reads.
IRTranslator::Element IRTranslator::UserDataOf(const IRInst* inst) const {
  const uint32_t number = inst->input();
  if (number < IRCFG::kBoolConstants) return {SCElementKind::GenericUserData, number};
  if (number == IRCFG::kPointCount) return {SCElementKind::InputControlPointCount, 0};
  return {SCElementKind::BoolConst, number - IRCFG::kBoolConstants};
}

// Constants that the program defines itself are noted for the client, as far as it has room for them.
void IRTranslator::RecordConstants(IRInst* inst) {
  enum Kind { kFloat, kInteger, kBoolean };
  Kind kind;
  switch (inst->DstType()) {
    case regtype::C: case regtype::K: kind = kFloat; break;
    case regtype::I: case regtype::KI: kind = kInteger; break;
    case regtype::B: kind = kBoolean; break;
    default: return;
  }
  const bool inCode = inst->DstType() == regtype::K || inst->DstType() == regtype::KI;
  const uint32_t number = inst->dst().regNum();
  SCShaderOutput* output = compiler->GetStageOutputRecord();
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->TestChannelBit(c)) continue;
    uint32_t value = inst->GetLiteral(c).value;
    if (kind == kBoolean) value = value == 1;
    uint32_t& count = inCode ? output->internalConstCount[kind] : output->definedConstCount[kind];
    if (inCode) {
      if (count >= output->internalConstCapacity[kind]) return;
      SCInternalConst& entry = output->internalConsts[kind].ptr[count++];
      entry.index = number;
      entry.component = c;
      entry.sourceKind = kind == kFloat;
      entry.words6[0] = value;
      continue;
    }
    SCDefinedConst* const table = output->definedConsts[kind];
    if (!table) return;
    uint32_t row = 0;
    while (row < count && table[row].index != number) ++row;
    if (row == count) {
      if (count >= output->definedConstCapacity[kind]) return;
      table[count++].index = number;
    }
    table[row].values[c] = value;
  }
}

// For the client's driver: which ones must be there. Where a register chooses, those from its summand on.
void IRTranslator::MarkFloatConstant(const IRInst* load) {
  uint32_t number = 0;
  if (load->GetSrcLiteral(2, 0, &number)) return compiler->MarkOutputUsageA(number);
  const IRInst* index = load->GetParm(2);
  const uint32_t channel = ChannelOf(load->GetOperand(2)->swizzle, 0);
  if (index && index->opcode() == IrAddInt && !index->GetSrcLiteral(1, channel, &number))
    index->GetSrcLiteral(2, channel, &number);
  compiler->MarkOutputUsageB(number);
}

// Every element of user data that the code will load. Few instructions can, so we ask only these.
void IRTranslator::FindNeeds() {
  for (IRInst* inst : ir->accesses) {
    if (!inst->IsValid() || !inst->block || !BlockOf(inst->block)) continue;
    if (inst->opcode() == IrLoadTemp && inst->resultFlags & IrResultUserData)
      interface->Need(UserDataOf(inst).kind, UserDataOf(inst).id, inst->CountDstChannels());
    uint32_t number;
    if (inst->opcode() == IrCbLoad && !IsConstBuffer(inst->GetParm(1))) {
      constexpr uint32_t kChosen = (1 << 15) - 1;  // the buffers from which registers choose
      if (inst->GetSrcLiteral(1, 0, &number)) NeedClientBuffer(number);
      else interface->NeedTable(SCElementKind::ConstBuffer), compiler->shaderInfo->reads.constBuffers[0] |= kChosen;
    } else if (inst->opcode() == IrCbLoad) {
      const int32_t buffer = inst->GetParm(1)->dst().regNum();
      uint32_t row = 0;
      if (buffer >= kDescriptorHalves) {
        const SCElementKind kind = KindOfHalf(buffer);
        if (!inst->GetSrcLiteral(2, 0, &row)) interface->NeedTable(kind);
        else if (HasNumber(inst) && kind == SCElementKind::Resource) NeedResource(row, 8);
        else interface->Need(kind, row, kind == SCElementKind::Sampler ? 4 : 8);
      } else if (buffer != kResourceTable && buffer != kSamplerTable) {
        NeedConstantBuffer(buffer);
        if (uint32_t(buffer) == compiler->limits->GetConstantsBufferId()) MarkFloatConstant(inst);
      } else if (!inst->GetSrcLiteral(2, 0, &row)) {
        compiler->FatalError(SCFatalProgram);
      } else if (buffer == kSamplerTable) {
        interface->Need(SCElementKind::Sampler, row, 4);
      } else {
        NeedResource(row, ResourceDwords(row));
      }
    }
    if (inst->IsUavOp() && inst->memFlags() & IrUavIndexed) interface->NeedTable(SCElementKind::Uav);
    else if (inst->IsUavOp() && !IsPrivateUav(inst))
      interface->Need(SCElementKind::Uav, inst->uav(), IsImageUav(inst) ? 8 : 4);
    if (inst->opcode() == IrGetResource && inst->srcCount == 1) interface->Need(SCElementKind::Uav, inst->image(), 8);
    if (inst->opcode() == IrLdBuffer) NeedResource(inst->fetchedBuffer(), 4);
    if (inst->opInfo->isExtTextureOp() || inst->opInfo->isFetchExt() || inst->opcode() == IrGetResourceEXT)
      interface->NeedTable(inst->imageOptions() & ImageOfUav && inst->opcode() == IrGetResourceEXT
                               ? SCElementKind::Uav
                               : SCElementKind::Resource);
    if (inst->opInfo->isExtTextureOp()) interface->NeedTable(SCElementKind::Sampler);
    if (inst->opInfo->isGds() && inst->opcode() != IrGdsOrderedCount && !compiler->description()->gdsSize)
      interface->Need(GdsRangeKind(inst), 0, 1);
  }
}

void IRTranslator::DescribeProgram() {
  SCShaderInfo* info = compiler->shaderInfo;
  info->inReducedMode = ir->allowsRefactoring;
  if (compiler->stage() == SCStageCS) {
    SCShaderInfoCS* kernel = static_cast<SCShaderInfoCS*>(info);
    kernel->numThreadX = ir->groupSize[0] ? ir->groupSize[0] : ir->threadsPerGroup;
    kernel->numThreadY = ir->groupSize[0] ? ir->groupSize[1] : 0;
    kernel->numThreadZ = ir->groupSize[0] ? ir->groupSize[2] : 0;
  } else {
    DescribeStage();
  }
  cfg->waveRegisters = ir->waveRegisters;
  info->ldsByteSize = ir->ldsBytes;
  info->gdsByteSize = ir->gdsBytes;
  for (uint32_t size : ir->tempIndexSizes) cfg->CreateScratchGlobalDescriptorSized(size, 4);
  for (uint32_t i = 0; i < ir->uavs.size(); ++i)
    if (ir->uavs[i].mode == ILResource::kPrivate) {
      privateUavs_.At(i) = cfg->scratchGlobals.size();
      cfg->CreateScratchGlobalDescriptorSized((ir->uavs[i].size + 3) / 4, 1);
    }

  FindNeeds();
  PrepareScratch();
  SCLiveInList liveIns(interface->LayOut(cfg->GetMainEntryBlock()));
  info->userSgprCount = liveIns.next - compiler->targetInfo->GetMergedStageOffset();
  firstLiveIn_ = liveIns.next;
  // The assembler calls the client's code with these, and knows whether it may miss them.
  if (compiler->stage() == SCStageVS && static_cast<const SCShaderInfoVS*>(info)->usesFetchShader)
    for (SCElementKind kind : {SCElementKind::FetchShader, SCElementKind::VertexBuffer})
      if (SCInst* value = interface->GetKindDescriptor(kind)->value) value->flags |= SCFlagKeep;
}

// The scratch buffer's descriptor lies in the driver's table. The hardware adds where the wave's part begins.
void IRTranslator::PrepareScratch() {
  // Functions may have to keep values there.
  mayStoreValues_ = compiler->retry->Has(CompileRetryState::ScratchPrepared) || cfg->pipelineFlags & SCCFG::HasCalls;
  needsScratch_ = cfg->GetScratchDwords() || mayStoreValues_;
  if (needsScratch_) interface->NeedTable(SCElementKind::InternalGlobalTable);
  if (NeedsFlatThreadId() && compiler->stage() == SCStageCS && !KnowsGroupSize())
    NeedConstantBuffer(HwLimits::GetInternalConstBufferId);
}

void IRTranslator::DefineScratch() {
  if (!needsScratch_) return;
  constexpr uint32_t kScratchDescriptor = 4;
  SCBlock* entry = cfg->GetMainEntryBlock();
  cfg->known.scratchOffset = Build(compiler, op::INPUT_REGISTER, Register{kind::Sgpr, 4, 0});
  entry->Append(cfg->known.scratchOffset);
  cfg->known.scratchResource = interface->LoadGlobalDescriptor(kScratchDescriptor, entry);
  if (mayStoreValues_)  // register allocation will read them
    for (SCInst* value : {cfg->known.scratchOffset, cfg->known.scratchResource}) value->flags |= SCFlagKeep;
}

// Vector registers 0, 1 and 2, as far as anybody asks for them.
SCInst* IRTranslator::ThreadIds(uint32_t last) {
  if (!threadIds_) {
    threadIds_ = Build(compiler, op::INPUT_REGISTER, Register{kind::Vgpr, 4, 0});
    cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(threadIds_);
  }
  uint32_t& components = static_cast<SCShaderInfoCS*>(compiler->shaderInfo)->threadIdComponents;
  components = std::max(components, last);
  threadIds_->SetDstRegSized(0, kind::Vgpr, 0, 4 * (components + 1));
  return threadIds_;
}

// Where the client lets spilled values have local memory, each thread finds its own by its number. Each wave of pixels
// has its own memory, where chips don't need M0 for it: that belongs to the interpolation of inputs.
bool IRTranslator::NeedsFlatThreadId() const {
  const bool ofPixels = compiler->stage() == SCStagePS && !compiler->targetInfo->NeedsLdsLimitInit();
  return mayStoreValues_ && (compiler->stage() == SCStageCS || ofPixels) && compiler->IsSwitchOn(Switch::SpillToLds) &&
         compiler->description()->ldsSpillDwords;
}
bool IRTranslator::KnowsGroupSize() const { return ir->groupSize[0] && ir->groupSize[1] && ir->groupSize[2]; }

// The thread's number in its group: ((z · Y) + y) · X + x.
void IRTranslator::DefineFlatThreadId() {
  if (!NeedsFlatThreadId()) return;
  block = cfg->GetMainEntryBlock();
  if (compiler->stage() == SCStagePS) {
    cfg->known.flatThreadId = Emit(op::LANE_ID, VectorTemp());
    cfg->known.groupSize = compiler->description()->waveSize;
    return;
  }
  const uint32_t(&size)[3] = ir->groupSize;
  const bool isKnown = KnowsGroupSize();
  const uint32_t last = !isKnown || size[2] > 1 ? 2 : size[1] > 1;
  SCInst *ids = ThreadIds(last), *sizes = nullptr;
  if (!isKnown) {
    constexpr uint32_t kGroupSize = 16;  // in the driver's constants
    SCInst* constants = LoadConstantBuffer(FindConstantBuffer(HwLimits::GetInternalConstBufferId));
    sizes = Emit(op::S_BUFFER_LOAD_DWORD, ScalarTemp(2), constants, kGroupSize, 0);
  }
  SCInst* id = Emit(op::V_MOV_B32, VectorTemp(), Part(ids, 4 * last, 4));
  for (uint32_t c = last; c-- > 0;)
    id = isKnown ? Emit(op::V_MAD_U32_U24, VectorTemp(), id, size[c], Part(ids, 4 * c, 4))
                 : Emit(op::V_MAD_U32_U24, VectorTemp(), id, Part(sizes, 4 * c, 4), Part(ids, 4 * c, 4));
  cfg->known.flatThreadId = id;
  cfg->known.groupSize = ir->threadsPerGroup;
  if (SCInst* limit = LdsLimit()) limit->flags |= SCFlagKeep;
}

// Behind the user data, the hardware fills what the program asks for. It writes all these registers, read or not, and
// ids into three vector registers: they must be the program's own.
void IRTranslator::NumberLiveIns() {
  constexpr uint32_t kIdVgprs = 3;
  SCLiveInList liveIns(firstLiveIn_);
  const uint32_t stage = compiler->stage();
  compiler->targetInfo->CollectLiveIns(stage == SCStageCS   ? SCModeCompute
                                       : stage == SCStagePS ? SCModePixel
                                                            : compiler->shaderInfo->GetHwStageMode(),
                                       liveIns);
  SCShaderInfo* info = compiler->shaderInfo;
  if (info->IsDispatchDrawVertexShader()) PlaceReturnAddress(liveIns.next);
  info->numSgprs = std::max(info->numSgprs, liveIns.next);
  if (stage == SCStageCS) info->numVgprs = std::max(info->numVgprs, kIdVgprs);
  if (stage != SCStageCS && stage != SCStagePS)
    info->numVgprs = std::max(info->numVgprs, compiler->targetInfo->GetInputVgprCount());
  if (!needsScratch_) return;
  info->scratchWaveOffsetSgpr = cfg->known.scratchOffset->GetDst()->reg;
  info->scratchRecords.PushBack(&info->scratchWaveOffsetSgpr);
}

void IRTranslator::Input(IRInst* inst) {
  if (inst->resultFlags & IrResultUserData) {
    const Element element = UserDataOf(inst);
    SCInst* data = interface->Load(element.kind, element.id, inst->CountDstChannels(), block);
    uint32_t place = 0;
    for (uint32_t c = 0; c < 4; ++c)
      if (inst->WritesChannel(c)) SetResult(inst, c, data->GetDst(), 4 * place++);
    return;
  }
  if (compiler->stage() != SCStageCS) return StageInput(inst);
  SCShaderInfoCS* info = static_cast<SCShaderInfoCS*>(compiler->shaderInfo);
  SCBlock* entry = cfg->GetMainEntryBlock();
  uint32_t used = 0;                         // dimensions
  for (uint32_t c = 0; c < 3; ++c)
    if (inst->WritesChannel(c)) used |= 1u << c;
  if (inst->resultFlags & IrResultLocalId) {
    const uint32_t last = used ? 31 - __builtin_clz(used) : 0;
    SCInst* ids = ThreadIds(last);
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, ids->GetDst(), 4 * std::min(c, last));
  } else {
    // Scalar registers, one for each dimension that is asked for.
    info->usesGroupIdX = used & 1, info->usesGroupIdY = used & 2, info->usesGroupIdZ = used & 4;
    SCInst* ids = New(op::INPUT_REGISTER, inst);
    build::Add(ids, Register{kind::Sgpr, int32_t(4 * __builtin_popcount(used)), 0});
    entry->InsertAfterPhisAndMarkers(ids);
    cfg->known.fromHardware[HwGroupIds] = ids;
    for (uint32_t c = 0; c < 3; ++c)
      if (inst->WritesChannel(c)) SetResult(inst, c, ids->GetDst(), 4 * __builtin_popcount(used & ((1u << c) - 1)));
    SetResult(inst, 3, ids->GetDst());
  }
}

// The first state of a memory.
void IRTranslator::MemoryInit(IRInst* inst) {
  if (inst->DstType() == regtype::cb) return;
  SCInst* state = New(op::INPUT_VALUE, inst);
  NewState(state, inst);
  cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(state);
}

void IRTranslator::HardwareId(IRInst* inst) {
  SCInst* id = New(inst->opInfo->machineOpcode(), inst);
  const bool perLane = inst->opcode() == IrLaneId;
  build::Add(id, perLane ? VectorTemp() : ScalarTemp());
  Place(id);
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, id->GetDst());
}

void IRTranslator::WaveSize(IRInst* inst) {
  SCInst* size = Emit(op::S_MOV_B32, ScalarTemp(), compiler->description()->waveSize);
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, size->GetDst());
}

}  // namespace sc
