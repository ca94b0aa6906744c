// Geometry programs: they see whole primitives, and emit vertices of new ones.
//
//     mov r0, v[1][0]      T = IrFetchVertex (place of vertex 1), register 0      from the ring that the stage before fills
//     mov o0, r0           O0 = IrMovFloat T                                      outputs are temporaries …
//     emit                 IrExportFloat O0, place                                … that each emit stores to the next ring
//                          message: a vertex; place += 4
//
// There is room for as many vertices as the program has declared. One more gets a place that lies outside, where
// nothing is stored, and the hardware doesn't count it.
#include <algorithm>

#include "sc/core/switch_list.h"
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

namespace {

constexpr uint32_t kStreams = 4;
constexpr uint32_t kMostVertices = 1024, kMostInstances = 127;
constexpr uint32_t kFirstPatch = 5;              // of one point, among the kinds of primitives; then of two, …

uint32_t MessageOf(uint32_t opcode) {
  return opcode == IL_emit || opcode == IL_emit_stream ? msg::Emit
         : opcode == IL_cut || opcode == IL_cut_stream ? msg::Cut
                                                       : msg::EmitThenCut;
}
bool HasStream(uint32_t opcode) {
  return opcode == IL_emit_stream || opcode == IL_cut_stream || opcode == IL_emit_cut_sream;
}
bool IsEmit(uint32_t opcode) {
  return HasStream(opcode) || opcode == IL_emit || opcode == IL_cut || opcode == IL_emitcut;
}

}  // namespace

bool ExpansionInfo::ExpandGeometryDeclaration() {
  switch (inst.opcode) {
    case IL_dcl_input_primitive: case IL_dcl_max_output_vertex_count: case IL_dcl_output_topology:
    case IL_dcl_num_instances: case IL_dcl_stream: break;
    default: return false;
  }
  if (compiler->stage() == SCStagePS && inst.opcode == IL_dcl_stream) return false;
  if (compiler->stage() != SCStageGS) compiler->FatalError(SCFatalProgram);
  IRCFG::Geometry& geometry = cfg->geometry;
  const uint32_t control = inst.control();
  switch (inst.opcode) {
    case IL_dcl_input_primitive:
      if (control > kFirstPatch + 31) compiler->FatalError(SCFatalProgram);
      geometry.primitive = control;
      return true;
    case IL_dcl_max_output_vertex_count:
      if (control > kMostVertices) compiler->FatalError(SCFatalProgram);
      geometry.mostVertices = control;
      return true;
    case IL_dcl_output_topology:
      for (uint32_t stream = 0; stream < kStreams; ++stream)
        if (geometry.stream < 0 || uint32_t(geometry.stream) == stream) geometry.topology[stream] = control;
      return true;
    case IL_dcl_num_instances:
      geometry.instances = inst.words.data ? inst.data[0] : control;
      if (geometry.instances > kMostInstances) compiler->FatalError(SCFatalProgram);
      return true;
    case IL_dcl_stream:
      if (control >= kStreams || (geometry.stream < 0 && !cfg->outputs.empty())) compiler->FatalError(SCFatalStream);
      geometry.stream = control;
      return true;
  }
  return false;
}

// ---- What comes in

// The instance's number can be an element of all vertices. The others are known by their numbers.
void ExpansionInfo::DeclareElement() {
  const ILOperand& operand = inst.dst[0];
  if (Usage(inst.token >> 16 & 31) != Usage::InstanceId || !operand.second) return;
  instanceElement_ = operand.second->number, instanceChannels_ = operand.writtenBits();
}

// Where the vertex lies in the ring: dwords.
IRSource ExpansionInfo::VertexPlace(const ILOperand& vertex) {
  constexpr uint32_t kVertices[kFirstPatch] = {1, 2, 3, 4, 6}, kFirst = 9;
  const uint32_t primitive = cfg->geometry.primitive;
  const bool isPatch = primitive >= kFirstPatch;
  const uint32_t count = isPatch ? primitive - kFirstPatch + 1 : kVertices[primitive];
  auto place = [&](uint32_t i) { return IRSource(cfg->LoadInput(kFirst + i), kSwizzleX); };
  if (isPatch) {
    if (vertex.relative == Relative::None && uint32_t(vertex.number) >= count) compiler->FatalError(SCFatalProgram);
    return PlaceInPatch(place(0), vertex.relative == Relative::None ? IRSource::Int(vertex.number) : ElementIndex(vertex, 1));
  }
  if (vertex.relative == Relative::None) {
    if (uint32_t(vertex.number) >= count) compiler->FatalError(SCFatalProgram);
    return place(vertex.number);
  }
  const IRSource index = ElementIndex(vertex, 1);
  VRegInfo *chosen = NewTemp(), *other = NewTemp();
  QueuePreInst(BuildInst(IrMovFloat, chosen, kWriteX, {place(0)}));
  for (uint32_t i = 1; i < count; ++i) {
    QueuePreInst(BuildInst(IrSetNEInt, other, kWriteX, {index, IRSource::Int(i)}));
    QueuePreInst(
        BuildInst(IrCndEInt, chosen, kWriteX, {IRSource(other, kSwizzleX), place(i), IRSource(chosen, kSwizzleX)}));
  }
  return IRSource(chosen, kSwizzleX);
}

// The hardware tells where a patch's first point lies; the others are its neighbours. In memory, those of a wave lie
// side by side, one dword each, and the next wave's begin where all registers of this one end.
IRSource ExpansionInfo::PlaceInPatch(const IRSource& first, const IRSource& point) {
  constexpr uint32_t kVertexStride = 0, kWaveLog2 = 6;      // bytes, as for hull programs
  VRegInfo *place = NewTemp(), *step = NewTemp();
  const IRSource at(place, kSwizzleX), own(step, kSwizzleX), stride = PatchConstantOf(kVertexStride);
  if (compiler->limits->TakesVerticesOnChip()) {
    QueuePreInst(BuildInst(IrLshrInt, step, kWriteX, {stride, IRSource::Int(2)}));
    QueuePreInst(BuildInst(IrMulLowInt, place, kWriteX, {point, own}));
    QueuePreInst(BuildInst(IrAddInt, place, kWriteX, {at, first}));
    return at;
  }
  VRegInfo *wave = NewTemp(), *next = NewTemp();
  QueuePreInst(BuildInst(IrAddInt, place, kWriteX, {point, first}));
  QueuePreInst(BuildInst(IrAddInt, step, kWriteX, {stride, IRSource::Int(uint32_t(-4))}));
  QueuePreInst(BuildInst(IrLshlInt, step, kWriteX, {own, IRSource::Int(kWaveLog2 - 2)}));
  QueuePreInst(BuildInst(IrAddInt, next, kWriteX, {at, own}));
  QueuePreInst(BuildInst(IrXorInt, wave, kWriteX, {at, first}));
  QueuePreInst(BuildInst(IrLshrInt, wave, kWriteX, {IRSource(wave, kSwizzleX), IRSource::Int(kWaveLog2)}));
  QueuePreInst(BuildInst(IrCndEInt, place, kWriteX, {IRSource(wave, kSwizzleX), at, IRSource(next, kSwizzleX)}));
  return at;
}

IRSource ExpansionInfo::ReadVertex(const ILOperand& operand) {
  constexpr uint32_t kMostRegisters = 32;
  const uint32_t registerBits = compiler->limits->TakesVerticesOnChip() ? 4 : 10;   // 16 bytes, or as many for each of 64 lanes
  const ILOperand& element = *operand.second;
  VRegInfo *place = NewTemp(), *value = NewTemp();
  const IRSource x(place, kSwizzleX);
  QueuePreInst(BuildInst(IrLshlInt, place, kWriteX, {VertexPlace(operand), IRSource::Int(2)}));
  uint32_t number = 0;
  if (element.relative == Relative::None) {
    number = element.number;
    if (number >= kMostRegisters) compiler->FatalError(SCFatalProgram);
  } else {
    VRegInfo* offset = NewTemp();
    QueuePreInst(BuildInst(IrLshlInt, offset, kWriteX, {ElementIndex(element, 1), IRSource::Int(registerBits)}));
    QueuePreInst(BuildInst(IrAddInt, place, kWriteX, {x, IRSource(offset, kSwizzleX)}));
  }
  IRInst* fetch = BuildInst(IrFetchVertex, value, kWriteAll, {x});
  fetch->input() = number;
  fetch->vertex() = operand.relative == Relative::None && element.relative == Relative::None ? operand.number : ~0u;
  QueuePreInst(fetch);
  if (element.relative == Relative::None && element.number == instanceElement_)
    QueuePreInst(BuildInst(IrMovFloat, value, MaskOfBits(instanceChannels_), {IRSource(cfg->LoadInput(SlotInstance), kSwizzleX)}));
  return IRSource(value);
}

// ---- What goes out

void ExpansionInfo::ScanGeometryProgram() {
  if (compiler->stage() != SCStageGS) return;
  for (const uint32_t *at = decoder->begin(), *end = decoder->end(); at && at < end; at = SkipInstruction(at, end)) {
    const uint32_t opcode = OpcodeOf(*at);
    if (opcode >= kOpcodeCount) break;
    const uint32_t stream = HasStream(opcode) ? ControlOf(*at) : 0;
    if (stream >= kStreams) compiler->FatalError(SCFatalProgram);
    if (IsEmit(opcode) && WantsStream(stream)) cfg->geometry.streams |= 1 << stream;
  }
  for (uint32_t stream = 0; stream < kStreams; ++stream) {
    if (!(cfg->geometry.streams >> stream & 1)) continue;
    emitted_[stream] = NewTemp();
    EmitAtEntry(BuildInst(IrMovFloat, emitted_[stream], kWriteX, {IRSource::Int(0)}));
  }
}

// Others are neither drawn nor written to memory.
bool ExpansionInfo::WantsStream(uint32_t stream) const {
  const HwLimits* limits = compiler->limits;
  if (limits->IsDrawnStream(stream) || (limits->UsesStreamSelection() && limits->streamMaxIndex[stream] >= 0)) return true;
  return !stream && !limits->IsStreamMaskMode();
}

bool ExpansionInfo::ExpandEmit() {
  if (!IsEmit(inst.opcode)) return false;
  if (compiler->stage() != SCStageGS) compiler->FatalError(SCFatalProgram);
  const uint32_t stream = HasStream(inst.opcode) ? inst.control() : 0;
  if (!WantsStream(stream)) return true;
  const uint32_t kind = MessageOf(inst.opcode);
  VRegInfo* isInside = NewTemp();
  Emit(IrMovFloat, isInside, kWriteX, {IRSource::Int(~0u)});
  if (kind != msg::Cut) {
    const IRSource count(emitted_[stream], kSwizzleX), inside(isInside, kSwizzleX);
    VRegInfo *all = NewTemp(), *place = NewTemp();
    Emit(IrMovFloat, all, kWriteX, {count});
    for (uint32_t other = 0; other < kStreams; ++other)          // the limit is that of all streams together
      if (emitted_[other] && other != stream)
        Emit(IrAddInt, all, kWriteX, {IRSource(all, kSwizzleX), IRSource(emitted_[other], kSwizzleX)});
    Emit(IrSetGTUint, isInside, kWriteX, {IRSource::Int(cfg->geometry.mostVertices), IRSource(all, kSwizzleX)});
    if (compiler->IsSwitchOn(Switch::MaxEmitControl)) {   // a lane has nothing more to do behind its last vertex
      OpenIf(inside, true);
      EmitInst(cfg->NewInst(IrDynamicReturn));
      CloseIf();
    }
    Emit(IrLshlInt, place, kWriteX, {count, IRSource::Int(2)});
    Emit(IrCndEInt, place, kWriteX, {inside, IRSource::Int(kOutsideRing), IRSource(place, kSwizzleX)});
    const bool isGuarded = !compiler->limits->DropsStoresOutsideRings() && !compiler->limits->KeepsRingsOnChip();
    if (isGuarded) OpenIf(inside, false);
    for (uint32_t i = 0; i < cfg->outputs.size(); ++i) {
      if (cfg->outputs[i].stream != stream) continue;
      IRInst* store = Export(ExportTo::Ring, i, cfg->outputs[i].value, 15);
      SetSource(store, 2, IRSource(place, kSwizzleX));
      store->srcCount = 2;
      EmitInst(store);
      ringStores_.PushBack(store);
    }
    if (isGuarded) CloseIf();
    Emit(IrAddInt, emitted_[stream], kWriteX, {count, IRSource::Int(1)});
  }
  IRInst* sent = Export(ExportTo::Message, stream, isInside, 1);
  sent->message() = kind;
  EmitInst(sent);
  return true;
}

// Now it is known which channels the program writes.
void ExpansionInfo::FinishGeometry() {
  for (IRInst* store : ringStores_) store->SetDstMask(MaskOfBits(cfg->outputs[store->exported()].written));
}

}  // namespace sc
