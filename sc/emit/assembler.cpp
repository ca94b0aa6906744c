#include "sc/emit/assembler.h"

#include "sc/core/dbg_map.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/emit/debug_object.h"
#include "sc/emit/merged_halves.h"
#include "sc/emit/waits.h"
#include "sc/target/shader_interface.h"

namespace sc {

using namespace op;

SCAssembler::SCAssembler(Compiler* c)
    : compiler(c), target(c->targetInfo), info(c->shaderInfo), emitter_(c->targetInfo->CreateEmitter(this)),
      hazards_(c->targetInfo, c->passArena()), words_(c->passArena()), jumps_(c->passArena()), marks_(c->passArena()),
      results_(c->passArena()), blockData_(c->passArena()) {}

bool SCAssembler::Run() {
  DList<SCBlock>& blocks = compiler->cfg->blocks;
  const SCInst* fetch = CallFetchShader();
  ReadVertexIndices(compiler);
  BeginHalf(compiler);
  if (fetch) TellRegistersInUse(fetch);
  InsertExportMask();
  InsertWaits(compiler);
  if (compiler->IsSwitchOn(Switch::RangeCheckVectorMemory))
    for (SCBlock* block : blocks) CheckRanges(block);
  blockData_.Resize(compiler->cfg->blockCount);
  emitter_->SetWords(&words_);
  // A pixel shader may begin with a branch to its last instruction, for waves without lanes.
  const bool skips = compiler->IsSwitchOn(Switch::BranchAtStart) && compiler->stage() == SCStagePS;
  if (skips) emitter_->EncodeSOPP(hw::s_cbranch_execz, 0);
  for (SCBlock* block : blocks) EncodeBlock(block);
  if (compiler->IsSwitchOn(Switch::CountPaths) && info->stats) CountPaths();
  Layout();
  if (compiler->IsDebugInfoRequested()) MakeDebugObject();
  if (compiler->debugMap) PlaceResults();
  if (skips) SkipProgram();
  FinishExports(info->code);
  RecordRegisterCounts();
  return failed;
}

// For clients that keep memory of their own: a copy is theirs.
void SCAssembler::MakeDebugObject() {
  Vector<SCDebugRow> rows(compiler->passArena());
  OffsetWalk offsets(jumps_);
  for (const LineMark& mark : marks_) rows.PushBack({offsets.Of(mark.at), 4 * mark.il});
  const Vector<uint8_t> object = WriteDebugObject(compiler->passArena(), rows, info->codeLength);
  info->debugObject = compiler->AllocZeroed(object.size());
  if (info->debugObject) memcpy(info->debugObject, object.begin(), info->debugSize = object.size());
}

// Tells the map which of the chip's registers has what. Of a part of a register, it knows nothing.
void SCAssembler::PlaceResults() {
  OffsetWalk offsets(jumps_);
  for (const Result& result : results_) {
    const SCOperand* to = result.inst->GetDst();
    compiler->debugMap->AddCodeLocations(
        result.inst->id, {to->kind, uint32_t(to->reg), result.inst->block->id, offsets.Of(result.at)}, to->size / 4);
  }
}

// A vertex shader may have its vertices fetched by the client's own code: it is called first, by the address that user
// data delivers, and finds its buffers in the table behind it.
SCInst* SCAssembler::CallFetchShader() {
  if (compiler->stage() != SCStageVS || info->GetBatchSize() || !static_cast<SCShaderInfoVS*>(info)->usesFetchShader)
    return nullptr;
  if (!info->inputCount && !static_cast<SCShaderInfoVS*>(info)->fetchesNumbers)
    return nullptr;                              // steps have found no need
  SCBlock* entry = compiler->cfg->GetMainEntryBlock();
  SCInst *address = nullptr, *buffers = nullptr;
  for (SCInst* inst : entry->insts)
    if (const SCInstInternalOp0* input = inst->opcode == INPUT_VALUE ? inst->As<SCInstInternalOp0>() : nullptr) {
      if (input->markerKind == FetchShaderCode) address = inst;
      if (input->markerKind == VertexBufferTableCode) buffers = inst;
    }
  if (!address || !buffers) compiler->FatalError(SCFatalUserDataElement);
  for (SCInst* inst : {buffers, address}) {
    inst->Remove();
    entry->Prepend(inst);
  }
  SCInst* call = SCInst::Create(compiler, S_SWAPPC_B64);
  call->SetDstRegSized(0, kind::Sgpr, address->GetDst()->reg, 8);
  call->SetSrc(0, address->GetDst());
  entry->InsertAfter(buffers, call);
  if (!info->UsesMergedStage()) return call;
  SCInst* allLanes = SCInst::Create(compiler, S_MOV_B64);
  allLanes->SetDstRegSized(0, kind::Exec, 0, 8);
  allLanes->SetSrcImmSized(0, ~uint64_t(0), 8);
  entry->InsertAfter(call, allLanes);
  return call;
}

// Waves of two programs have values already when the client's code is called, which must leave them alone.
void SCAssembler::TellRegistersInUse(const SCInst* call) {
  if (target->GetHalf() != SCTargetInfo::Half::First && !info->UsesMergedStage()) return;
  for (bool vector : {false, true}) info->MarkModifiedRegisters(0, target->GetKeptRegisterCount(vector), !vector);
  if (compiler->IsSwitchOn(Switch::SplitUserData))
    info->MarkModifiedRegisters(SCTargetInfo::kSecondUserSgpr, SCTargetInfo::kSplitUserSgprs, true);
  bool isBehind = false;
  for (const SCInst* inst : call->block->insts) {
    isBehind |= inst == call;
    const SCInstInternalOp0* value = inst->opcode == INPUT_VALUE ? inst->As<SCInstInternalOp0>() : nullptr;
    if ((isBehind && !value && inst->opcode != INPUT_REGISTER) || inst->opcode == MERGE) continue;
    if (value && (value->markerKind == FetchShaderCode || value->markerKind == VertexBufferTableCode ||
                  value->markerKind == SCInstInternalOp0::Fetched))
      continue;
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      const SCOperand* written = inst->GetDst(i);
      if (written && (written->kind == kind::Sgpr || written->kind == kind::Vgpr))
        info->MarkModifiedRegisters(written->reg, written->Dwords(), written->kind == kind::Sgpr);
    }
  }
}

// ---- Estimates

// Some chips touch registers behind the 16-bit data of these.
void SCAssembler::KeepSpareRegisters(const SCInstImage* image) {
  if (!(image->imageFlags & SCInstImage::D16)) return;
  const bool stores = (image->opcode == IMAGE_STORE || image->opcode == IMAGE_STORE_MIP) &&
                      compiler->IsSwitchOn(Switch::ImageStoreD16Workaround);
  const bool gathers = (image->opcode == IMAGE_GATHER4H_PCK || image->opcode == IMAGE_GATHER8H_PCK) &&
                       compiler->IsSwitchOn(Switch::Gather4Workaround);
  const SCOperand* data = stores ? image->GetSrc(2) : gathers ? image->GetDst() : nullptr;
  if (!data) return;
  uint32_t flags = ((image->imageFlags & SCInstImage::Tfe) != 0) + ((image->imageFlags & SCInstImage::Lwe) != 0);
  info->numVgprs = std::max(info->numVgprs, data->reg + (stores ? 4 : 3) + flags);
}

bool SCAssembler::TakesTwoWords(const SCInst* inst) const {
  if (inst->IsMemory() || inst->IsDataShare() || inst->IsExport())
    return !inst->IsScalar() || HwBytes(compiler->family, HwFormat::SMEM) == 8;
  const SCInstVectorAlu* alu = inst->AsVectorAlu();
  if (!alu) return false;
  if (inst->IsVectorOp3()) return !HasShortVop2(compiler->family, Select(inst));
  return IsPartial(alu) || inst->NeedsVop3() || inst->CarryNotVcc() || inst->Src1NotVectorReg() || inst->IsDpp() ||
         inst->TestSrcOperand(0);
}

uint32_t SCAssembler::EstimateWords(const SCBlock* block) const {
  uint32_t words = 0;
  for (const SCInst* inst : block->insts)
    if (IsEncoded(inst)) words += TakesTwoWords(inst) ? 2 : 1;
  return words;
}

// Markers, and moves of a register to itself, have no code.
bool SCAssembler::IsEncoded(const SCInst* inst) const {
  if (inst->opcode == FENCE) return inst->As<SCInstInternalMisc>()->waits;
  return !inst->IsPhi() && inst->opcode != MERGE && inst->opcode != MEMORY_MERGE && !(inst->flags & SCFlagSelfMove);
}

// Instructions of two words are fetched faster from even addresses.
void SCAssembler::MarkLongRuns(SCBlock* block) {
  constexpr uint32_t kLongRun = 8;
  SCInst* first = nullptr;
  uint32_t length = 0;
  for (SCInst* inst : block->insts) {
    if (!IsEncoded(inst)) continue;
    if (!TakesTwoWords(inst)) length = 0;
    else if (++length == 1) first = inst;
    else if (length == kLongRun + 1) first->emitMarks |= MarkAlign;
  }
}

// ---- Encoding

// Short loops begin with a fetched line, long ones not at its very end. As if all branches so far were short. Of loops
// in each other, only the innermost counts.
void SCAssembler::AlignLoop(SCBlock* header) {
  constexpr uint32_t kLine = 8;
  for (SCBlock* block = header->GetNextBlock(); block && block != header->region->exit; block = block->GetNextBlock())
    if (block->IsLoopHeader()) return;
  uint32_t body = 0;
  for (SCBlock* block = header->GetSuccessor(0); block && !body; block = block->GetNextBlock())
    body = EstimateWords(block);
  uint32_t past = (emitter_->endIndex + longWords_) % kLine;
  if (past == 0 || (body >= 32 && past <= 4)) return;
  for (; past < kLine; ++past) emitter_->EncodeNops(1);
}

// A debugger can stop in front of each instruction of the IL, and at the end: a word that does nothing makes room for
// that. `line` is the last one in this block, for others may jump here.
void SCAssembler::BeginLine(const SCInst* inst, int32_t* line) {
  const int32_t il = inst->origin.il;
  const bool isNew = il >= 0 && il != *line && inst->opcode != S_NOP && inst->opcode != LITERAL_WORD;
  if (!isNew && inst->opcode != S_ENDPGM) return;
  if (isNew) marks_.PushBack({emitter_->endIndex, *line = il});
  Pause(1);
  if (isNew && IsEncoded(inst)) marks_.PushBack({emitter_->endIndex, il});
}

namespace {

// Memory clauses: from a note to the next, memory instructions stand together. The notes have no code. So where a
// clause begins or ends, some instruction must part it from other clauses, and from what isn't in it but would join it.
class ClauseWalk {
 public:
  bool edge = false, scalarEdge = false;           // of a clause, in front of the next instruction

  // Goes on by one instruction. True: another one must stand in front of it.
  bool MustPart(const SCInst* inst) {
    const uint32_t note = inst->opcode == NOTE ? inst->As<SCInstInternalNote>()->noteKind : 0;
    const bool opens = note == NoteVectorClause || note == NoteLoads;
    const bool isEdge = opens || note == NoteVectorClauseEnd || note == NoteLoadsEnd;
    const bool isScalarEdge = note == NoteScalarClause || note == NoteScalarClauseEnd;
    if (isEdge) open_ = opens;
    if (isScalarEdge) scalarOpen_ = note == NoteScalarClause;
    const bool isAlone = !open_ && inst->IsVectorMemory(), isScalarAlone = !scalarOpen_ && inst->Is<SCInstScalarMem>();

    const bool clauses = (edge || scalarEdge) && (isEdge || isScalarEdge);
    const bool vector = (edge && isAlone) || (alone_ && isEdge);
    const bool scalar = (scalarEdge && isScalarAlone) || (scalarAlone_ && isScalarEdge);
    if (inst->opcode != UNDEFINED)
      edge = isEdge, scalarEdge = isScalarEdge, alone_ = isAlone, scalarAlone_ = isScalarAlone;
    return clauses || vector || scalar;
  }

 private:
  bool open_ = false, scalarOpen_ = false;
  bool alone_ = false, scalarAlone_ = false;       // an access outside of clauses, likewise
};

}  // namespace

void SCAssembler::EncodeBlock(SCBlock* block) {
  BlockData& data = DataOf(block);
  block_ = block;
  const uint32_t beforeAlignment = emitter_->endIndex;
  if (block->IsLoopHeader() && emitter_->endIndex) AlignLoop(block);
  data.first = data.address = emitter_->endIndex;
  auto count = [this, &data](int32_t sign) {      // moves count as two
    const ShaderStats* n = info->stats;
    if (!n) return;
    data.arithmetic += sign * (n->uNumVALUInst + n->uNumSALUInst + n->uNumMovInst);
    data.memory += sign * (n->uNumVMemInst + n->uNumSMemInst);
  };
  count(-1);
  if (target->AlignsLongInstructionRuns()) MarkLongRuns(block);

  ClauseWalk clauses;
  bool afterBarrier = false;
  hazards_.BeginBlock(&data.hazards);
  for (SCBlock* from : block->extraPreds) hazards_.TakeWrites(DataOf(from).hazards);
  for (SCBlock* from : block->preds) {
    const BlockData& end = DataOf(from);
    // Who comes from the block above runs what aligns this one; who jumps here doesn't.
    const bool falls = from->GetNextBlock() == block && (jumps_.empty() || jumps_.back().target != block->id);
    hazards_.TakeWrites(end.hazards, falls ? data.first - beforeAlignment : 0);
    afterBarrier |= end.endsWithBarrier;
    if (!clauses.edge && !clauses.scalarEdge)
      clauses.edge = end.endsInClause, clauses.scalarEdge = end.endsInScalarClause;
  }

  int32_t line = -1;
  for (SCInst* inst : block->insts) {
    if (!IsEncoded(inst)) {
      if (compiler->IsLineInfoRequested() && inst->opcode == FENCE) BeginLine(inst, &line);
      continue;
    }
    if (compiler->IsLineInfoRequested()) BeginLine(inst, &line);
    uint32_t missing = 0;
    bool barrier = inst->opcode == S_BARRIER || inst->opcode == FENCE;
    if (barrier && afterBarrier && compiler->IsSwitchOn(Switch::BarrierWorkaround)) missing = 1;
    if (!inst->EmitsNoCode()) afterBarrier = barrier;
    if (clauses.MustPart(inst)) missing = 1;

    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (const SCOperand* result = inst->GetDst(i))
        missing = std::max(missing, hazards_.Missing(Hazard::StoreData, result, 0, result->size));
    SCBlock* to = GetJumpTarget(inst);
    if (inst->opcode == CALL || inst->opcode == RETURN) missing = std::max(missing, hazards_.MissingForAll());
    else if (to) missing = std::max(missing, hazards_.MissingForReaders(DataOf(to).hazards));
    Pause(missing);
    if (!target->IsOpcodeAvailable(inst->opcode)) compiler->FatalError(SCFatalUnsupportedInst);
    if ((inst->emitMarks & MarkAlign) && (emitter_->endIndex + longWords_) % 2) Pause(1);

    assert(!emitter_->IsLiteralPending());
    if (to) {
      AddJump(inst, to);
      if (inst->IsControlFlow() && inst->opcode != CALL) break;
    } else {
      inst->Accept(this);
      if (compiler->debugMap && inst->GetDst() && inst->dstWidth == 4) results_.PushBack({emitter_->startIndex, inst});
    }
    Check(!emitter_->IsLiteralPending());
    emitter_->ClearLiteral();
  }
  count(1);
  hazards_.EndBlock();
  data.endsInClause = clauses.edge;
  data.endsInScalarClause = clauses.scalarEdge;
  data.endsWithBarrier = afterBarrier;
}

void SCAssembler::SkipProgram() {
  constexpr uint32_t kTooFar = 39;
  const SCBlock* next = compiler->cfg->GetMainExitBlock()->GetNextBlock();
  uint32_t end = next ? DataOf(next).address : info->codeLength / 4;
  if (end - 1 > 32767) compiler->FatalError(kTooFar);
  info->code[0] |= end - 2;                      // counted from the word behind the branch
}

// ---- Register counts: with what the hardware and the client keep for themselves

void SCAssembler::RecordRegisterCounts() {
  if (compiler->stage() == SCStageGS) {          // the hardware fills registers for its vertices and its instance
    const SCShaderInfoGS* geometry = static_cast<SCShaderInfoGS*>(info);
    const uint32_t filled = geometry->instanceCount     ? 8
                            : !geometry->takesTriangles ? 0
                            : geometry->takesAdjacency  ? 7
                                                        : 5;
    info->numVgprs = std::max(info->numVgprs, filled);
  }
  info->firstReservedVgpr = info->numVgprs;
  info->firstReservedSgpr = info->numSgprs;
  uint32_t vgprs = info->numVgprs + target->GetClientReservedVgprs(),
           sgprs = info->numSgprs + target->GetTotalReservedSgprs();
  uint32_t threads = info->GetThreadsPerGroup();
  if (compiler->IsSwitchOn(Switch::FillWithVgprs) && threads > 256)
    vgprs = target->RoundDownRegs(target->GetMaxVgprs() / (threads <= 512 ? 2 : threads <= 768 ? 3 : 4), true);
  info->numVgprs = std::max(info->numVgprs, vgprs);
  info->numSgprs = std::max(info->numSgprs, sgprs);
  if (info->stats) info->stats->vectorRegisters = info->numVgprs, info->stats->scalarRegisters = info->numSgprs;
}

}  // namespace sc
