#include "sc/opt/order/dag.h"

#include <algorithm>

#include "sc/analysis/movement.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

bool IsFence(const SCInst* inst) { return inst->opcode == op::FENCE; }

// An atomic access may order all others, too.
bool OrdersMemory(const SCInst* inst) {
  const SCInstHsaMem* access = inst->As<SCInstHsaMem>();
  return IsFence(inst) || (access && access->memoryOrder > 1 && access->memoryScope);
}

// Accesses that name no state are those of spilled values, and loads of constants.
bool NamesState(const SCInst* inst) {
  for (const SCSource& source : inst->srcs())
    if (source.opnd && source.opnd->IsSpecialRegKind()) return true;
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (inst->GetDst(i) && inst->GetDst(i)->IsSpecialRegKind()) return true;
  return false;
}

// Whether what it does could be seen in memory, or changed by what others do there.
bool TouchesMemory(const SCInst* inst) {
  if (inst->IsStore() || inst->IsAtomic()) return true;
  for (const SCSource& source : inst->srcs())
    if (source.opnd && source.opnd->IsSpecialRegKind()) return true;
  return false;
}

// Nothing passes these: control flow, program control, modes, what belongs to the instructions beside it.
bool IsFixed(const SCInst* inst) {
  if (inst->IsTerminatorLike()) return true;
  switch (inst->kind) {
    case SCInstKind::MemBufOther:
    case SCInstKind::ScalarMemOther:
    case SCInstKind::ScalarOpp:
    case SCInstKind::ScalarOppMisc:
    case SCInstKind::DataShareGlobalWaveSync: return true;
    case SCInstKind::InternalMisc: return !IsFence(inst) && !inst->IsKill();
    case SCInstKind::InternalNote: {
      const uint32_t kind = inst->As<SCInstInternalNote>()->noteKind;
      return kind != NoteLoads && kind != NoteLoadsEnd;  // those go with their loads
    }
    default: break;
  }
  switch (inst->opcode) {
    case op::S_SETREG_B32:
    case op::S_SETREG_IMM32_B32:
    case op::S_GETREG_B32:
    case op::S_SETVSKIP:
    case op::S_GETPC_B64:
    case op::S_SET_GPR_IDX_ON:
    case op::S_SET_GPR_IDX_IDX:
    case op::CALLEE_SAVE:
    case op::CALLEE_RESTORE:
    case op::EXEC_INIT_PLACEHOLDER:
    case op::LABEL:
    case op::LITERAL_WORD: return true;
  }
  return false;
}

// Others see its effect in the lanes that run before a kill.
bool MustPrecedeKill(const SCInst* inst) {
  return inst->IsStore() || inst->IsAtomic() || inst->IsExport() || inst->flags & SCFlagCrossLane || inst->IsSample() ||
         inst->IsDpp() || inst->IsDataShare();
}

// Elements of arrays in registers. On some chips their number goes through M0, which is kept only for later readers.
bool IsIndexed(const SCInst* inst) {
  switch (inst->opcode) {
    case op::INDEXED_READ_DIVERGENT:
    case op::INDEXED_READ_UNIFORM:
    case op::INDEXED_WRITE_DIVERGENT:
    case op::INDEXED_WRITE_UNIFORM: return true;
    default: return false;
  }
}

// What several instructions of the machine do.
bool IsSequence(const SCInst* inst) {
  return inst->IsInternal() && !inst->IsPhiOrMarker() && inst->opcode != op::MERGE &&
         inst->opcode != op::MEMORY_MERGE && !IsFence(inst) && inst->row().latency;
}
// They may use the flags in between.
bool MayClobberFlags(const SCInst* inst) {
  return IsSequence(inst) && inst->opcode != op::LANE_ID && inst->opcode != op::ACTIVE_LANE_INDEX;
}
bool WritesScc(const SCInst* inst) {
  if (inst->row().setsScc) return true;
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (inst->GetDst(i) && inst->GetDst(i)->kind == kind::Scc) return true;
  return false;
}
bool ChangesScc(const SCInst* inst) {
  return WritesScc(inst) || MayClobberFlags(inst) || HidesChangesOfScc(inst);
}
bool ChangesVcc(const SCInst* inst) { return inst->WritesVcc() || (MayClobberFlags(inst) && !IsIndexed(inst)); }

enum Flag : uint8_t { LiveScc = 1, LiveVcc = 2 };

uint8_t WrittenBy(const SCInst* inst) {
  if (inst->IsExport()) return SCSchedPauses::Exported;
  uint8_t wrote = SCSchedPauses::Nothing;
  for (uint32_t i = 0; inst->IsVectorAlu() && i < inst->GetNumDsts(); ++i) {
    const SCOperand* to = inst->GetDst(i);
    if (to && to->kind == kind::Exec) return SCSchedPauses::Lanes;
    if (to && to->IsScalarRegister()) wrote = SCSchedPauses::ScalarRegister;
  }
  return wrote;
}

uint8_t UnitOf(const SCInst* inst) {
  if (inst->IsScalar() && (inst->IsAlu() || inst->IsMemory())) return SCSchedPauses::Scalar;
  if (inst->IsVccBranch()) return SCSchedPauses::Branch;
  if (!inst->IsVector()) return SCSchedPauses::Others;
  const bool returns = inst->GetDst() && inst->GetDst()->kind == kind::VectorTemp;
  if (inst->IsAlu()) return returns ? SCSchedPauses::Vector : SCSchedPauses::Others;
  return returns ? SCSchedPauses::Load : SCSchedPauses::Store;
}

}  // namespace

// ---- The graph

SCBlockDAGInfo::SCBlockDAGInfo(SCScheduler* s)
    : scheduler(s), compiler(s->compiler), nodes(compiler->passArena()), groups(compiler->passArena()),
      members(compiler->passArena()), nodeOf_(compiler->passArena()),
      liveFlags_(compiler->passArena()), places_(compiler->passArena()), accesses_(compiler->passArena()),
      edges_(compiler->passArena()), preds_(compiler->passArena()), succs_(compiler->passArena()),
      lastTo_(compiler->passArena()), lastKinds_(compiler->passArena()), ends_(compiler->passArena()),
      scalarLoads_(compiler->passArena()), positions_(compiler->passArena()), hasRegisters_(compiler->hasRegisters),
      readsLdsLimit_(compiler->targetInfo->NeedsLdsLimitInit()),
      vcczWorkaround_(compiler->IsSwitchOn(Switch::VcczWorkaround)) {
  places_.Resize(PlaceCount);
  nodeOf_.Resize(compiler->nextInstId);
}

void SCBlockDAGInfo::BuildDAG(SCBlock* of) {
  block = of;
  ++stamp_;
  nodes.Clear();
  accesses_.Clear();
  edges_.Clear();
  ends_.Clear();
  scalarLoads_.Clear();
  positions_.Clear();
  fixed_ = nullptr;
  SCInst* first = block->GetFirstInst();
  while (first && first->IsPhiOrMarker()) first = first->GetNextInst();
  uint32_t count = 0;
  for (const SCInst* inst = first; inst; inst = inst->GetNextInst()) ++count;
  nodes.Reserve(count);   // nodes are referred to by address
  lastTo_.Clear();
  lastTo_.Resize(count);
  lastKinds_.Clear();
  lastKinds_.Resize(count);
  for (SCInst* inst = first; inst; inst = inst->GetNextInst()) {
    SCInstDAGNode node = {};
    node.inst = inst;
    node.index = nodes.size();
    node.emitsNoCode = inst->EmitsNoCode();
    node.wrote = WrittenBy(inst);
    node.waits = UnitOf(inst);
    node.issueCycles = node.emitsNoCode ? 0 : inst->row().latency;
    nodes.PushBack(node);
    nodeOf_.At(inst->id) = nodes.size();
  }
  FindLiveFlags();
  for (SCInstDAGNode& node : nodes) Connect(&node);
  LinkSuccessors();
}

// Only what somebody reads is worth a place in the order. What merely may write a flag doesn't count where the flag is
// read behind: then whoever wrote it before has that reader.
void SCBlockDAGInfo::FindLiveFlags() {
  liveFlags_.Clear();
  liveFlags_.Resize(nodes.size());
  uint8_t live = hasRegisters_ ? LiveScc | LiveVcc : 0;   // perhaps another block reads them
  for (uint32_t i = nodes.size(); i--;) {
    const SCInst* inst = nodes[i].inst;
    if (ChangesScc(inst)) liveFlags_[i] |= live & LiveScc;
    if (ChangesVcc(inst)) liveFlags_[i] |= live & LiveVcc;
    if (WritesScc(inst)) live &= ~LiveScc;
    if (inst->WritesVcc()) live &= ~LiveVcc;
    if (inst->ReadsScc()) live |= LiveScc;
    if (inst->ReadsVcc()) live |= LiveVcc;
  }
}

SCBlockDAGInfo::Place& SCBlockDAGInfo::At(uint32_t i) {
  Place& place = places_[i];
  if (place.stamp != stamp_) place = {stamp_};
  return place;
}

// Where an operand lies, when that is a place. Values in single-assignment form have none.
SCBlockDAGInfo::Places SCBlockDAGInfo::PlacesOf(const SCOperand* operand, uint32_t subloc, uint32_t size) const {
  const uint32_t first = std::max(operand->reg, 0) + subloc / 4, count = (subloc % 4 + size + 3) / 4;
  switch (operand->kind) {
    case kind::Vgpr: return {Vgprs + std::min(first, 511u - count), count};
    case kind::Sgpr: return {Sgprs + std::min(first, 127u - count), count};
    case kind::M0: return {M0, 1};
    case kind::Exec: return {Exec, 1};
    case kind::SpecialSgprs:
    case kind::Mask64: return {Special, 1};
    case kind::FixedVector: return {Fixed, 1};
    case kind::ScratchGlobalState: return {States + 8 + uint32_t(operand->reg) % 32, 1};   // arrays lie apart
    case kind::WaveState: return {States + 7, 1};
    default: break;
  }
  if (operand->kind >= kind::StateFirst && operand->kind < kind::AnyState)
    return {States + operand->kind - kind::StateFirst, 1};
  return {};
}

void SCBlockDAGInfo::AddEdge(SCInstDAGNode* from, SCInstDAGNode* to, uint32_t operandKind, SCDAGEdgeKind k) {
  if (!from || from == to) return;
  if (from->inst->IsVectorMemory() && from->inst->GetDst() && from->inst->GetDst()->IsVectorRegister())
    to->waitsOnVectorMemory = true;
  const uint8_t bit = 1 << uint32_t(k);
  if (lastTo_[from->index] == to->index + 1) {
    if (lastKinds_[from->index] & bit) return;
    lastKinds_[from->index] |= bit;
  } else {
    lastTo_[from->index] = to->index + 1;
    lastKinds_[from->index] = bit;
  }
  const bool counts = k != SCDAGEdgeKind::Anti && k != SCDAGEdgeKind::Control;
  const uint32_t latency = counts ? GetEdgeLatency(from->inst, to->inst, operandKind) : 0;
  edges_.PushBack({from->index, to->index, uint16_t(std::min(latency, 0xFFFFu)), k});
}

void SCBlockDAGInfo::AddReader(Place& place, SCInstDAGNode* node) {
  if (place.readers >= 0 && accesses_[place.readers].node == node) return;
  accesses_.PushBack({node, place.readers});
  place.readers = accesses_.size() - 1;
}

void SCBlockDAGInfo::Read(uint32_t i, SCInstDAGNode* node, uint32_t operandKind, SCDAGEdgeKind k) {
  Place& place = At(i);
  AddEdge(place.writer, node, operandKind, k);
  AddReader(place, node);
}

void SCBlockDAGInfo::Write(uint32_t i, SCInstDAGNode* node, uint32_t operandKind) {
  Place& place = At(i);
  AddEdge(place.writer, node, operandKind, SCDAGEdgeKind::Output);
  for (int32_t r = place.readers; r >= 0; r = accesses_[r].next)
    AddEdge(accesses_[r].node, node, operandKind, SCDAGEdgeKind::Anti);
  for (int32_t r = place.clobbers; r >= 0; r = accesses_[r].next)
    AddEdge(accesses_[r].node, node, operandKind, SCDAGEdgeKind::Output);
  place.writer = node;
  place.readers = place.clobbers = -1;
  place.gate = nullptr;
}

// It spoils a flag that nobody reads any more: not before those that have read it have, and not behind the next writer.
// Behind many readers, many such come behind the first one.
void SCBlockDAGInfo::Clobber(uint32_t i, SCInstDAGNode* node, uint32_t operandKind) {
  Place& place = At(i);
  if (place.gate || place.readers < 0) {
    AddEdge(place.gate ? place.gate : place.writer, node, operandKind, SCDAGEdgeKind::Output);
  } else {
    for (int32_t r = place.readers; r >= 0; r = accesses_[r].next)
      AddEdge(accesses_[r].node, node, operandKind, SCDAGEdgeKind::Anti);
    place.gate = node;
  }
  accesses_.PushBack({node, place.clobbers});
  place.clobbers = accesses_.size() - 1;
}

void SCBlockDAGInfo::WriteFlag(uint32_t i, SCInstDAGNode* node, uint32_t operandKind, bool isRead) {
  if (isRead) Write(i, node, operandKind); else Clobber(i, node, operandKind);
}

// Everything before comes before it, everything behind it stays there.
void SCBlockDAGInfo::Fix(SCInstDAGNode* node) {
  const SCDAGEdgeKind k = node->inst->IsControlFlow() ? SCDAGEdgeKind::Control : SCDAGEdgeKind::Order;
  for (uint32_t i : ends_)
    if (!lastTo_[i]) AddEdge(&nodes[i], node, kind::Any, k);
  ends_.Clear();
  AddEdge(fixed_, node, kind::Any, k);
  fixed_ = node;
}

// Lanes end here: who acts for them, or for their neighbours, has done so.
void SCBlockDAGInfo::Kill(SCInstDAGNode* node) {
  Place& exec = At(Exec);
  AddEdge(exec.writer, node, kind::Exec, SCDAGEdgeKind::Data);
  for (int32_t* r = &exec.readers; *r >= 0;) {
    const Access& access = accesses_[*r];
    if (MustPrecedeKill(access.node->inst)) {
      AddEdge(access.node, node, kind::Exec, SCDAGEdgeKind::Anti);
      *r = access.next;
    } else {
      r = &accesses_[*r].next;
    }
  }
  exec.writer = node;
}

// Outputs may go in any order, but for those that come when the hardware knows where a vertex is.
void SCBlockDAGInfo::Export(SCInstDAGNode* node) {
  Read(Outputs, node, kind::Any, SCDAGEdgeKind::Order);
  const SCOperand* target = node->inst->GetDst();
  const bool dropsPixels = node->inst->srcs().size() > 4;        // for all exports behind it
  if (dropsPixels || (target && target->kind == kind::PositionTarget)) positions_.PushBack(node);
  else if (target)
    for (SCInstDAGNode* position : positions_) AddEdge(position, node, kind::Any, SCDAGEdgeKind::Order);
}

void SCBlockDAGInfo::Connect(SCInstDAGNode* node) {
  SCInst* inst = node->inst;
  // What it reads
  for (const SCSource& source : inst->srcs()) {
    const SCOperand* operand = source.opnd;
    if (!operand || operand->IsConstant()) continue;
    if (operand->kind >= kind::VectorTemp && operand->kind <= kind::M0Temp) {
      if (operand->def) AddEdge(NodeOf(operand->def), node, operand->kind, SCDAGEdgeKind::Data);
      continue;
    }
    const Places places = PlacesOf(operand, source.subloc, source.size);
    for (uint32_t i = 0; i < places.count; ++i) Read(places.first + i, node, operand->kind);
  }
  if (inst->ReadsScc()) Read(Scc, node, kind::Scc);
  if (inst->ReadsVcc()) Read(Vcc, node, kind::Vcc);
  if (inst->IsDataShare() && readsLdsLimit_ && !inst->As<SCInstDataShare>()->gds) Read(M0, node, kind::M0);
  if (inst->IsKill()) {
    Kill(node);
  } else if (inst->IsVector() || inst->opcode == op::S_SENDMSG || IsSequence(inst)) {
    Read(Exec, node, kind::Exec, SCDAGEdgeKind::ExecUse);
  }
  // Memory as a whole: fences part its accesses.
  if (OrdersMemory(inst)) Write(Memory, node, kind::AnyState);
  else if (TouchesMemory(inst)) Read(Memory, node, kind::AnyState, SCDAGEdgeKind::Order);
  if (inst->IsMemory() && !NamesState(inst)) {
    if (inst->IsStore()) Write(Spilled, node, kind::AnyState);
    else if (inst->IsLoad()) Read(Spilled, node, kind::AnyState, SCDAGEdgeKind::Order);
  }
  if (inst->IsKill()) Write(Outputs, node, kind::Any);
  else if (inst->IsExport()) Export(node);
  // What it writes
  for (uint32_t d = 0; d < inst->GetNumDsts(); ++d) {
    const SCOperand* operand = inst->GetDst(d);
    if (!operand) continue;
    const Places places = PlacesOf(operand, 0, operand->size);
    for (uint32_t i = 0; i < places.count; ++i) Write(places.first + i, node, operand->kind);
  }
  if (IsIndexed(inst)) Write(M0, node, kind::M0);
  if (ChangesScc(inst)) WriteFlag(Scc, node, kind::Scc, liveFlags_[node->index] & LiveScc);
  if (ChangesVcc(inst)) {
    WriteFlag(Vcc, node, kind::Vcc, liveFlags_[node->index] & LiveVcc);
    for (SCInstDAGNode* load : scalarLoads_) AddEdge(load, node, kind::Any, SCDAGEdgeKind::Output);
    scalarLoads_.Clear();
  }
  if (vcczWorkaround_ && hasRegisters_ && inst->IsScalar() && inst->IsMemory()) scalarLoads_.PushBack(node);
  if (IsFixed(inst)) Fix(node); else AddEdge(fixed_, node, kind::Any, SCDAGEdgeKind::Order);
  ends_.PushBack(node->index);
}

// The edges of a node lie in a row, those to it as they were made.
void SCBlockDAGInfo::LinkSuccessors() {
  preds_.Clear();
  preds_.Resize(edges_.size());
  succs_.Clear();
  succs_.Resize(edges_.size());
  for (const NewEdge& edge : edges_) {
    ++nodes[edge.from].succs.count;
    ++nodes[edge.to].preds.count;
  }
  SCDAGEdge *pred = preds_.begin(), *succ = succs_.begin();
  for (SCInstDAGNode& node : nodes) {
    node.preds.first = pred, node.succs.first = succ;
    pred += node.preds.count, succ += node.succs.count;
    node.preds.count = node.succs.count = 0;
  }
  for (const NewEdge& edge : edges_) {
    SCInstDAGNode &from = nodes[edge.from], &to = nodes[edge.to];
    from.succs.first[from.succs.count++] = {&to, edge.latency, edge.kind};
    to.preds.first[to.preds.count++] = {&from, edge.latency, edge.kind};
  }
}

void SCBlockDAGInfo::ApplyOrder(const Vector<SCInstDAGNode*>& order) {
  assert(order.size() == nodes.size());
  for (SCInstDAGNode& node : nodes) node.inst->Unlink();
  for (SCInstDAGNode* node : order) block->insts.Append(node->inst);
}

// ---- Latencies

namespace {

// Cycles beyond those of the producer, by the classes of producer and consumer (the column `dep` of opcodes.def) and
// the file of the register between them. Negative ones are rules of their own.
enum Rule : int16_t {
  Dpp = -1,          // more for who reads other lanes
  Forward = -2,      // one more step, on chips that forget to forward a second source
  ToMemory = -3,
  ToExport = -4,
  ScalarLoad = -5,   // by its size, and nothing else
  Other = -7,
};
struct Extra {
  int16_t vector, scalar;
};
constexpr Extra kNone = {Other, Other};
constexpr uint32_t kClasses = 12;  // vector ALU, slow vector ALU, vector memory, scalar ALU, scalar memory, local data
    // share, global data share, branches, exports, internal, internal without code, other
constexpr Extra kExtra[kClasses][kClasses] = {
    {{Dpp, 0}, {Dpp, 0}, {ToMemory, 20}, {Other, 16}, {Other, 16}, {ToMemory, Other}, {ToMemory, Other}, kNone,
     {ToExport, Other}, {0, 0}, kNone, kNone},
    {{Dpp, 0}, {Dpp, 0}, {ToMemory, 20}, {Other, 16}, {Other, 16}, {ToMemory, Other}, {ToMemory, Other}, kNone,
     {ToExport, Other}, {0, 0}, kNone, kNone},
    {{316, Other}, {316, Other}, {316, Other}, {Other, 4}, kNone, {316, Other}, {316, Other}, {316, Other},
     {316, Other}, kNone, kNone, kNone},
    {{Other, 0}, {Other, 0}, {Other, 4}, {Other, Forward}, {Other, 0}, kNone, kNone, kNone, kNone, kNone, kNone, kNone},
    {{Other, ScalarLoad}, {Other, ScalarLoad}, {Other, ScalarLoad}, {Other, ScalarLoad}, {Other, ScalarLoad}, kNone,
     kNone, {Other, ScalarLoad}, kNone, {Other, ScalarLoad}, kNone, kNone},
    {{20, Other}, {20, Other}, {20, Other}, kNone, kNone, {20, Other}, {20, Other}, kNone, {20, Other}, kNone, kNone,
     kNone},
    {{48, Other}, {48, Other}, {48, Other}, kNone, kNone, {48, Other}, {48, Other}, kNone, {48, Other}, kNone, kNone,
     kNone},
    {kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone},
    {kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone},
    {kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone},
    {{0, 0}, {0, 0}, {0, 0}, {Other, 0}, {Other, 0}, {0, Other}, {0, Other}, {0, 0}, {0, Other}, {0, 0}, kNone, {0, 0}},
    {kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone},
};

bool IsGds(const SCInst* inst) {
  const SCInstDataShare* access = inst->As<SCInstDataShare>();
  return access && access->gds;
}

uint32_t ClassOf(const SCInst* inst) {
  const uint32_t given = inst->row().depClass;
  return given < kClasses ? given : IsGds(inst) ? 6 : 5;
}

// A merge takes the values together that its readers want: it waits for them like one of these.
uint32_t ReaderClassOf(const SCInst* inst) { return inst->opcode == op::MERGE || inst->IsPhi() ? 0 : ClassOf(inst); }

bool Touches(const SCInst* inst, bool reads, uint32_t k1, uint32_t k2) {
  for (uint32_t i = 0; i < (reads ? inst->GetSrcCount() : inst->GetNumDsts()); ++i)
    if (const SCOperand* operand = reads ? inst->GetSrc(i) : inst->GetDst(i))
      if (operand->kind == k1 || operand->kind == k2) return true;
  return false;
}

}  // namespace

uint32_t GetEdgeLatency(const SCInst* from, const SCInst* to, uint32_t operandKind) {
  if (from->EmitsNoCode()) return 0;
  const SCTargetInfo* target = from->compiler()->targetInfo;
  const uint32_t base = from->row().latency;
  const bool isVector = operandKind == kind::Vgpr || operandKind == kind::VectorTemp;
  if (isVector || operandKind == kind::Sgpr || operandKind == kind::ScalarTemp) {
    const Extra& extra = kExtra[ClassOf(from)][ReaderClassOf(to)];
    switch (const int32_t e = isVector ? extra.vector : extra.scalar) {
      case Dpp: {
        if (!to->IsDpp()) return base;
        const bool writesExec = Touches(from, false, kind::Exec, kind::Exec);
        return base + std::max(target->GetVectorHazardWindow(), writesExec ? target->GetExecHazardWindow() : 0);
      }
      case Forward: {
        const bool late = from->compiler()->IsSwitchOn(Switch::Src1ForwardingWorkaround) && to->GetSrcCount() == 2 &&
                          to->GetSrcDefInst(1) == from;
        return base + (late ? target->GetBaseCost() : 0);
      }
      case ToMemory: return base + target->GetMemoryLatencyExtra();
      case ToExport: return base + target->GetExportLatencyExtra();
      case ScalarLoad: return std::max(from->GetDst()->Dwords() - 4, 0) + 20;
      default:
        if (e >= 0) return base + e;
    }
  }
  if (from->IsVectorAlu() && from->WritesVcc()) {
    if (to->IsVccBranch()) return base + target->GetVccBranchLatency();
    const bool isLate = to->kind == SCInstKind::VectorOp3ReadsVcc;
    return base + (isLate ? target->GetVccHazardWindow() : 0);
  }
  if (from->IsScalarAlu() && target->NeedsGdsM0WaitStates() && Touches(from, false, kind::M0, kind::M0Temp)) {
    const bool reads = Touches(to, true, kind::M0, kind::M0Temp) && (to->opcode == op::S_SENDMSG || IsGds(to));
    return base + (reads || (to->IsInterp() && target->NeedsInterpM0WaitStates()) ? 8 : 0);
  }
  if (from->IsExport() && to->IsExport() && from->GetDst() && to->GetDst() &&
      from->GetDst()->kind == kind::PositionTarget && to->GetDst()->kind == kind::ParamTarget)
    return 100;
  return base;
}

}  // namespace sc
