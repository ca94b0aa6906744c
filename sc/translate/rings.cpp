// Rings: memory through which a geometry program gets vertices, and hands on those that it emits. The lanes of a wave
// have their dwords side by side, so that they write and read whole lines:
//
//     vertices → geometry program     channel c of register r of lane l: 256 · (4r + c) + 4l bytes into the wave's part
//     geometry program → copy program the n-th vertex of lane l: 64 · ((4r + c) · most vertices + n) + 4l, 16 lanes a part
//
// The driver's descriptors say so; a program counts bytes of its own lane. Rings may also lie in local memory. There
// each vertex has its registers side by side, and those that a lane emits follow each other:
//
//     vertices → geometry program     16r + 4c bytes into the vertex, the wave's vertices in a row
//     geometry program → copy program likewise, behind all of the above
#include <algorithm>
#include <iterator>

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/oldir/ircfg.h"
#include "sc/translate/translator.h"

namespace sc {
namespace {

// Emits the memory accesses that pass vertices into a geometry program and on to its copy program,
// and those for patch data and tessellation factors. FetchVertex, StoreToRing and CopyVertex ask
// the compiler's limits whether the data lies in a ring buffer or in local memory, and leave the
// latter case to ReadVertexOnChip and StoreVertexOnChip. Places that hold for a whole program are
// computed once in the entry block and kept in members. DescribeGeometry must have filled the
// record before a geometry program stores in local memory, since item size and registers of each
// stream are read from there.
enum RingDescriptor : uint32_t { FromVertices = 8, IntoGeometry = 12, FromGeometry = 16, Copied = 32 };   // of four dwords; the third ones: for each stream

// What of an offset a buffer access has no room for.
uint32_t FarPart(const Compiler* compiler, uint32_t offset) {
  // The negated limit is a mask that clears the low bits, which needs a limit that is a power of
  // two. Were it 4096, an offset of 5000 would have the far part 4096, and the remaining 904 would
  // go into the instruction.
  return offset & -uint32_t(compiler->targetInfo->GetBufferOffsetLimit());
}

}  // namespace

// A value that shares its register with others is cut out right behind the input in the entry
// block, so that it is there for each block that reads it. Nothing is kept: two calls make two
// inputs.
SCOperand* IRTranslator::GeometryInput(uint32_t index) {
  const SCTargetInfo::Place place = compiler->targetInfo->LocateSystemValue(index);
  SCInst* input = VectorInput(place.reg, 1, 0, 0);
  if (place.width == 32) return input->GetDst();
  SCInst* part = Build(compiler, op::V_BFE_U32, VectorTemp(), input, place.offset, place.width);
  cfg->GetMainEntryBlock()->InsertAfter(input, part);
  return part->GetDst();
}

// What a lane has in a ring: dwords. In local memory, an odd number spreads the lanes over its banks, if the client wants
// that.
uint32_t IRTranslator::SpreadItem(uint32_t dwords, bool isOnChip) const {
  // Setting the lowest bit makes 25 of 24 dwords and leaves 25 as they are. Zero stays zero, so
  // that a program without data doesn't get an item of one dword.
  return isOnChip && dwords && compiler->IsSwitchOn(Switch::SpreadLdsBanksGs) ? dwords | 1 : dwords;
}

// Source 1 says where the vertex lies, whichever memory is read. Domain programs leave at once,
// and their reads are noted by AccessOffChip instead.
void IRTranslator::FetchVertex(IRInst* inst) {
  if (compiler->stage() == SCStageDS) return AccessOffChip(inst, op::BUFFER_LOAD_DWORDX4);
  if (compiler->limits->TakesVerticesOnChip()) {
    // The place is copied into one vector register first, since the loads of all channels share it
    // as their address.
    SCInst* place = Build(compiler, op::V_MOV_B32, VectorTemp());
    SetSource(place, 0, inst, 1, 0);
    ReadVertexOnChip(inst, Place(place), inst->input());
    return NoteRead(inst, InputUsage::Vertices, inst->vertex(), inst->input());
  }
  SCInst* ring = interface->LoadGlobalDescriptor(IntoGeometry, block);
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* load = New(op::BUFFER_LOAD_DWORD, inst);
    NewResult(load, inst, c);
    SetSource(load, 0, inst, 1, 0);
    // The distance to register and channel goes through a scalar register, so the room for an
    // offset in the instruction doesn't matter. Channel 1 of register 2 lies 256 · (4 · 2 + 1) =
    // 2304 bytes on.
    load->SetSrc(1, Emit(op::S_MOV_B32, ScalarTemp(), 256 * (4 * inst->input() + c))->GetDst());
    load->SetSrc(2, ring->GetDst());
    SCInstMemBuf* access = load->As<SCInstMemBuf>();
    access->idxen = 0, access->offen = access->glc = 1;
    // Bits 2 and 3 of the policy make a number from 0 to 3; only 2 leaves slc off. StoreToRing
    // tests the same two bits of its own flags when vertices are written.
    access->slc = (compiler->description()->cachePolicy & 12) != 8;
    Place(load);
  }
  NoteRead(inst, InputUsage::Vertices, inst->vertex(), inst->input());
}

// The mask has a bit for each channel that is read: x and z give 1 + 4 = 5. An instruction that
// writes no channel leaves no note, so it doesn't make the element count as used.
void IRTranslator::NoteRead(const IRInst* inst, uint32_t kind, uint32_t vertex, uint32_t element) {
  uint32_t mask = 0;
  for (uint32_t c = 0; c < 4; ++c) mask |= inst->WritesChannel(c) << c;
  if (mask) compiler->shaderInfo->inputUsage[kind].Note(vertex, element, mask);
}

// The first word is the kind plus one, so that zero can mean that there is nothing to note. Vertex
// and element follow it.
void IRTranslator::NotePatchRead(IRInst* inst) {
  const uint32_t* read = inst->patchRead();
  if (read[0] && compiler->stage() != SCStageCS) NoteRead(inst, read[0] - 1, read[1], read[2]);
}

// ---- In local memory

void IRTranslator::ReadVertexOnChip(IRInst* inst, SCInst* place, uint32_t reg) {
  // Each channel that is used gets a load of its own; channel 2 of register 3 lies 16 · 3 + 4 · 2
  // = 56 bytes behind the place. The limit is an operand only where LdsLimit gives one.
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* load = New(op::DS_READ_B32, inst);
    build::Add(load, place);
    if (SCInst* limit = LdsLimit()) build::Add(load, limit);
    load->As<SCInstDataShare>()->offset0 = 16 * reg + 4 * c;
    NewResult(load, inst, c);
    Place(load);
  }
}

// Where the lane's vertices begin: the same all through the program.
SCInst* IRTranslator::OwnVerticesOnChip() {
  // The first store that needs the place may lie in a branch. It is therefore computed in the
  // entry block, from where it reaches all later stores, and the current block is put back
  // afterwards.
  if (ownVertices_) return ownVertices_;
  SCBlock* const current = block;
  block = cfg->GetMainEntryBlock();
  const bool fromGeometry = compiler->stage() == SCStageGS;
  SCInst* wave = nullptr;
  uint32_t bytes;
  if (fromGeometry) {
    // What a geometry program emits begins behind the vertices that went in, so their size is
    // added to the wave's own offset. CopyVertex adds the same size, and both must agree.
    bytes = 4 * static_cast<const SCShaderInfoGS*>(compiler->shaderInfo)->gsVsRingItemSize;
    wave = Emit(op::S_ADD_U32, ScalarTemp(), interface->Load(SCElementKind::LdsEsGsSize, 0, 1, block),
                HardwareInput(HwRingDescriptor));
  } else {
    bytes = 4 * static_cast<const SCShaderInfoVS*>(compiler->shaderInfo)->esGsRingItemSize;
    // These calls are made for their effect: they put the hardware's register into the entry block
    // before the target is asked for the wave's place.
    if (compiler->targetInfo->SupportsMergedStages()) HardwareInput(HwMergedWaveInfo);
    else HardwareInput(HwRingDescriptor);
    wave = compiler->targetInfo->GetRingDescriptorInst(block);
  }
  // Item sizes are in dwords, addresses in bytes: with items of 25 dwords, lane 3 begins 300 bytes
  // behind the wave's place.
  SCInst* lane = Emit(op::V_MUL_LO_U32, VectorTemp(), Emit(op::LANE_ID, VectorTemp()), bytes);
  ownVertices_ = Emit(op::V_ADD_U32, VectorTemp(), lane, wave);
  block = current;
  return ownVertices_;
}

void IRTranslator::StoreVertexOnChip(IRInst* inst, const StageOutput& output) {
  SCInst* address = OwnVerticesOnChip();
  uint32_t offset = 16 * output.number;
  if (compiler->stage() == SCStageGS) {
    const SCShaderInfoGS* info = static_cast<const SCShaderInfoGS*>(compiler->shaderInfo);
    const uint32_t most = ir->geometry.mostVertices, registers = info->streamMaxExportIndex[output.stream] + 1;
    // The streams of a lane lie one behind the other, each with room for the most vertices. With 4
    // vertices and 3 registers in stream 0, stream 1 begins 16 · 4 · 3 = 192 bytes on.
    for (uint32_t stream = 0; stream < output.stream; ++stream)
      offset += 16 * most * (info->streamMaxExportIndex[stream] + 1);
    SCInst* vertex = Build(compiler, op::V_MUL_LO_U32, VectorTemp());     // its place is four times its number
    // Source 2 has four times the vertex's number, so four times the registers makes bytes of it:
    // vertex 2 with 3 registers gives 8 · 12 = 96. The first used channel is asked because the
    // others may have no value.
    SetSource(vertex, 0, inst, 2, FirstUsedChannel(inst->GetDstMask()));
    vertex->SetSrcImm(1, 4 * registers);
    address = Emit(op::V_ADD_U32, VectorTemp(), Place(vertex), address);
  }
  constexpr uint32_t kOffsetLimit = 1 << 16;
  // All four channels must fit behind the offset. 65520 still does, its last dword being at 65532;
  // from there on the whole offset moves into the address, and the instruction counts from zero.
  if (offset + 16 > kOffsetLimit) address = Emit(op::V_ADD_U32, VectorTemp(), address, offset), offset = 0;
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* store = New(op::DS_WRITE_B32, inst);
    build::Add(store, address);
    SetSource(store, 1, inst, 1, c);
    if (SCInst* limit = LdsLimit()) build::Add(store, limit);
    store->As<SCInstDataShare>()->offset0 = offset + 4 * c;
    store->SetDstRegSized(0, kind::LdsState, 0, 4);
    Place(store);
  }
}

// The copy program's data. Register 0 has the vertex's place: in local memory, behind the vertices that went in.
void IRTranslator::CopyVertex(IRInst* inst) {
  const SCVertexCopy* copied = compiler->copied;
  const bool isOnChip = compiler->limits->KeepsRingsOnChip();
  // Built at the first read and shared by all later ones. Everything goes into the entry block, in
  // this order, because the sum needs the shifted value.
  if (!copiedPlace_) {
    SCBlock* entry = cfg->GetMainEntryBlock();
    copiedPlace_ = Build(compiler, op::V_LSHL_B32, VectorTemp(), VectorInput(0, 1, 0, 0), 2);
    entry->Append(copiedPlace_);
    if (isOnChip) {
      SCInst* before = interface->Load(SCElementKind::LdsEsGsSize, 0, 1, entry);
      copiedPlace_ = Build(compiler, op::V_ADD_U32, VectorTemp(), before, copiedPlace_);
      entry->Append(copiedPlace_);
    } else {
      copiedRing_ = interface->LoadGlobalDescriptor(Copied, entry);
    }
  }
  // The number of an input also tells its stream, which StreamOut gets with StreamOf. The
  // remainder is the register within the vertex.
  const uint32_t slot = ir->inputs[inst->input()].number % SCVertexCopy::kRegisters;
  if (isOnChip) return ReadVertexOnChip(inst, copiedPlace_, slot);
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    // With at most 4 vertices, channel 2 of register 1 lies at 64 · 4 · 6 = 1536. What the
    // instruction has no room for goes into the scalar offset, and the rest into immOffset.
    const uint32_t offset = 64 * copied->mostVertices * (4 * slot + c), far = FarPart(compiler, offset);
    SCInst* load = New(op::BUFFER_LOAD_DWORD, inst);
    NewResult(load, inst, c);
    load->SetSrc(0, copiedPlace_->GetDst());
    if (far) load->SetSrc(1, Emit(op::S_MOV_B32, ScalarTemp(), far)->GetDst());
    else load->SetSrcImm(1, 0);
    load->SetSrc(2, copiedRing_->GetDst());
    SCInstMemBuf* access = load->As<SCInstMemBuf>();
    access->idxen = 0, access->offen = access->glc = 1;
    access->slc = (compiler->description()->cachePolicy & 0x30) != 0x20;
    access->immOffset = offset - far;
    Place(load);
  }
}

// The client may keep the stride and the place of each stream's vertices in a buffer: two dwords for each.
SCInst* IRTranslator::StreamRing(uint32_t stream) {
  // Descriptors have four dwords, so streams 0 to 3 find theirs at 16, 20, 24 and 28. Without the
  // flag the driver's descriptor is used as it is.
  SCInst* ring = interface->LoadGlobalDescriptor(FromGeometry + 4 * stream, block);
  if (!(compiler->description()->stageFlags & SCStageFlagGsRingDescriptors)) return ring;
  SCInst* buffer = interface->Load(SCElementKind::ConstBuffer, compiler->description()->word(52), 4, block);
  SCOperand *row = Emit(op::S_BUFFER_LOAD_DWORD, ScalarTemp(2), buffer, 8 * stream, 0)->GetDst(), *whole = ring->GetDst();
  // The offset is widened with a zero, so that a carry out of the low address word reaches the
  // high one.
  SCInst* offset = Emit(op::MERGE, ScalarTemp(2), Part{row, 4, 4}, 0);
  SCOperand* base = Emit(op::S_ADD_U64, ScalarTemp(2), Part{whole, 0, 8}, offset)->GetDst();
  SCInst* stride = Emit(op::S_LSHL_B32, ScalarTemp(), Part{row, 0, 4}, 16);
  // The stride lies in bits 16 to 29 of the second word. The old one is cleared before the new one
  // is put in: 64 becomes 0x00400000. Nothing trims the client's value, so it must be below 16384
  // to leave the two bits above alone.
  constexpr uint32_t kStride = 0x3FFF0000;
  SCInst* high = Emit(op::S_OR_B32, ScalarTemp(), Emit(op::S_AND_B32, ScalarTemp(), Part{base, 4, 4}, ~kStride), stride);
  return Emit(op::MERGE, ScalarTemp(4), Part{base, 0, 4}, high, Part{whole, 8, 4}, Part{whole, 12, 4});
}

// Used on both sides: by programs that feed a geometry program, with one vertex a lane, and by the
// geometry program itself, with many. An export without channels ends here before any descriptor
// is loaded for it.
void IRTranslator::StoreToRing(IRInst* inst) {
  const StageOutput& output = ir->outputs[inst->exported()];
  const bool fromGeometry = compiler->stage() == SCStageGS;
  if (!inst->CountDstChannels()) return;
  if (fromGeometry ? compiler->limits->KeepsRingsOnChip() : compiler->limits->TakesVerticesOnChip())
    return StoreVertexOnChip(inst, output);
  const uint32_t vertices = fromGeometry ? ir->geometry.mostVertices : 1;
  SCInst* ring = fromGeometry ? StreamRing(output.stream) : interface->LoadGlobalDescriptor(FromVertices, block);
  uint32_t known = 0;
  // A vertex's place that is a constant is added to the offset now, which saves a register.
  // Constants from kOutsideRing on are not, and take the way through the address register like
  // unknown ones.
  const bool isKnown = !fromGeometry || (GetMovedLiteral(inst, 2, &known, FirstUsedChannel(inst->GetDstMask())) && known < kOutsideRing);
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    // Counts the bytes of one lane, a sixteenth of what CopyVertex counts: with 4 vertices,
    // channel 2 of register 1 lies at 4 · 4 · 6 = 96 here and at 1536 there. The lane's number is
    // added by the hardware, through addTid.
    const uint32_t offset = 4 * vertices * (4 * output.number + c) + (isKnown ? known : 0),
                   far = FarPart(compiler, offset);
    SCInst* store = New(op::BUFFER_STORE_DWORD, inst);
    SCInstMemBuf* access = store->As<SCInstMemBuf>();
    access->idxen = 0, access->addTid = access->glc = access->offen = 1;
    access->slc = (compiler->description()->outputRingFlags & (fromGeometry ? 0x30 : 12)) != (fromGeometry ? 0x20 : 8);
    access->immOffset = offset - far;
    if (isKnown) {
      // A known place needs an address register only for a far part; otherwise the whole offset
      // stands in the instruction.
      access->offen = far != 0;
      if (far) store->SetSrc(0, Emit(op::V_MOV_B32, VectorTemp(), far)->GetDst());
      else store->SetSrcImm(0, 0);
    } else {
      SetSource(store, 0, inst, 2, c);
      if (far) store->SetSrc(0, Emit(op::V_ADD_U32, VectorTemp(), SrcOf(store, 0), far)->GetDst());
    }
    store->SetSrc(1, HardwareInput(HwRingDescriptor)->GetDst());
    SetSource(store, 2, inst, 1, c);
    store->SetSrc(3, ring->GetDst());
    store->SetDstRegSized(0, kind::BufferState, 0, 4);
    Place(store);
  }
}

// A whole register of a patch. The hardware tells where the data of its group begins.
void IRTranslator::AccessOffChip(IRInst* inst, uint32_t opcode) {
  constexpr uint32_t kBuffer = 40;
  const bool isLoad = compiler->stage() == SCStageDS;
  SCInst* access = New(opcode, inst);
  uint32_t next = 0;
  // Loads have their address in source 1. Stores have their data there and the address in source
  // 2, and one operand more in the middle, which is why the operands are counted in next.
  SetSource(access, next++, inst, isLoad ? 1 : 2, 0);
  access->SetSrc(next++, HardwareInput(HwOffChip)->GetDst());
  if (!isLoad) SetSources(access, next++, inst, 1, 0, 4);
  access->SetSrc(next++, interface->LoadGlobalDescriptor(kBuffer, block)->GetDst());
  SCInstMemBuf* fields = access->As<SCInstMemBuf>();
  fields->idxen = 0, fields->offen = fields->glc = 1;
  if (isLoad) {
    // All four channels are loaded whatever is used, and each result is a dword of the same
    // register group. The note holds only the channels that are used.
    NotePatchRead(inst);
    build::Add(access, VectorTemp(4));
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, access->GetDst(), 4 * c);
  } else {
    access->SetDstRegSized(0, kind::BufferState, 0, 4);
  }
  Place(access);
}

void IRTranslator::StoreFactor(IRInst* inst) {
  constexpr uint32_t kFactors = 36;
  SCInst* store = New(op::BUFFER_STORE_DWORD, inst);
  // One dword for each instruction: channel 0 of source 1, at the address in source 2.
  SetSource(store, 0, inst, 2, 0);
  store->SetSrc(1, HardwareInput(HwTessFactors)->GetDst());
  SetSource(store, 2, inst, 1, 0);
  store->SetSrc(3, interface->LoadGlobalDescriptor(kFactors, block)->GetDst());
  store->As<SCInstMemBuf>()->idxen = 0, store->As<SCInstMemBuf>()->offen = store->As<SCInstMemBuf>()->glc = 1;
  store->SetDstRegSized(0, kind::BufferState, 0, 4);
  Place(store);
}

void IRTranslator::DescribeHull() {
  SCShaderInfoHS* info = static_cast<SCShaderInfoHS*>(compiler->shaderInfo);
  const IRCFG::Hull& hull = ir->hull;
  interface->NeedTable(SCElementKind::InternalGlobalTable);
  if (hull.passesPoints) info->inputUsage[InputUsage::Vertices].isUnknown = true;   // domain programs read them
  // These numbers are copied from the hull as they are. As many threads run for a patch as it puts
  // out points.
  info->numInputCP = hull.inputPoints;
  info->numOutputCP = hull.outputPoints;
  info->numPatchConst = hull.constantRegisters;
  info->cpStride = ir->PointBytes();
  info->numThreadsPerPatch = hull.outputPoints;
  info->tsDomain = hull.domain;
  const uint32_t settings[4] = {hull.partition, hull.primitive, hull.mostFactor, hull.markRegister};
  std::copy(std::begin(settings), std::end(settings), info->tessSetting);
}

// M0 tells the hardware which wave sends it.
void IRTranslator::SendMessage(uint32_t kind, uint32_t stream) {
  // M0 is written once, in the entry block, and each later message takes it from there.
  SCInst*& wave = cfg->known.fromHardware[HwMessageWave];
  if (!wave) {
    SCBlock* entry = cfg->GetMainEntryBlock();
    SCInst* id;
    // In the second half of a merged wave the number is a field of the wave's word: 0x80010 takes
    // 8 bits from bit 16 on. Otherwise the hardware has a register of its own for it.
    if (compiler->targetInfo->GetHalf() == SCTargetInfo::Half::Second) {
      id = Build(compiler, op::S_BFE_U32, ScalarTemp(), HardwareInput(HwMergedWaveInfo), 0x80010);
      entry->InsertAfter(HardwareInput(HwMergedWaveInfo), id);
    } else {
      id = Build(compiler, op::INPUT_REGISTER, Register{kind::Sgpr, 4, 0});
      entry->InsertAfterPhisAndMarkers(id);
    }
    wave = Build(compiler, op::S_MOV_B32, Register{kind::M0Temp}, id);
    wave->flags |= SCFlagSetUp;
    entry->InsertAfter(id, wave);
  }
  SCInst* message = Emit(op::S_SENDMSG, Register{kind::BufferState, 4, 0}, wave);
  message->As<SCInstScalarOppMisc>()->mode = kind;
  message->As<SCInstScalarOppMisc>()->stream = stream;
}

// Whether all vertices are sent to the same one.
bool IRTranslator::HasOneViewport() const {
  const IRInst* first = nullptr;
  uint32_t channel = 0;
  for (Block* block : ir->blocks)
    for (IRInst* inst : block->insts) {
      // Only exports into the ring count, and among them only those of the viewport's index. A
      // program without any gets false at the end.
      if (!inst->IsValid() || inst->opcode() != IrExportFloat || ExportTo(inst->exportKind()) != ExportTo::Ring) continue;
      if (ir->outputs[inst->exported()].usage != Usage::ViewportIndex) continue;
      if (inst->GetOperand(1)->variable()) return false;        // it may change between vertices
      if (!first) first = inst, channel = std::max(FirstUsedChannel(inst->GetDstMask()), 0);
      uint32_t a, b;
      const bool isKnown = first->GetSrcLiteral(1, channel, &a);
      // The first write is the measure for all others. Two constants must be equal, 2 and 2 but
      // not 2 and 3; a constant and a computed value count as different.
      if (isKnown != inst->GetSrcLiteral(1, channel, &b) || (isKnown && a != b)) return false;
      if (isKnown) continue;
      if (block->nestingLevel) return false;                    // or between rounds
      // Computed values are equal for certain only if both writes get the same channel of the same
      // instruction.
      const Definition one = FindDefinition(first, 1, channel), other = FindDefinition(inst, 1, channel);
      if (one.inst != other.inst || one.channel != other.channel) return false;
    }
  return first != nullptr;
}

void IRTranslator::DescribeGeometry() {
  SCShaderInfoGS* info = static_cast<SCShaderInfoGS*>(compiler->shaderInfo);
  const IRCFG::Geometry& geometry = ir->geometry;
  info->maxOutputVertexCount = geometry.mostVertices;
  info->instanceCount = geometry.instances;
  info->gsUseInstanceID = ir->inputLoads[15] && ir->inputLoads[15]->IsValid();
  info->gsVgprCompCnt = compiler->targetInfo->GetInputVgprCount() - 1;
  info->takesTriangles = geometry.primitive == 2 || geometry.primitive == 4;
  info->takesAdjacency = geometry.primitive == 3 || geometry.primitive == 4;
  info->streamMask = geometry.streams;
  std::copy(std::begin(geometry.topology), std::end(geometry.topology), info->streamPrimType);
  for (const StageOutput& output : ir->outputs) {
    // Outputs that nothing writes, or whose stream is off, take no entry, but their numbers still
    // leave gaps below the highest one.
    if (!output.written || !(geometry.streams >> output.stream & 1)) continue;
    info->MarkStreamExport(output.stream, output.number);
    info->maxExportIndex = std::max(info->maxExportIndex, output.number);
    uint32_t& count = info->streamOutputCount[output.stream];
    // Checked before the entry is taken, so the table is never written past its end.
    if (count == std::size(info->streamOutputs[0])) compiler->FatalError(SCFatalProgram);
    InterfaceEntry& entry = info->streamOutputs[output.stream][count++];
    entry.usage = uint32_t(output.usage), entry.usageIndex = output.index, entry.exportIndex = output.number;
    entry.mask = output.written, entry.valid = true, entry.d16 = output.isHalf;
  }
  info->keepReuseWithVPAI = HasOneViewport();
  uint32_t dwords = 0;
  // The highest index plus one counts registers, gaps included, of four dwords each. Streams with
  // 3 and 2 registers make 20 dwords a vertex and 80 for 4 vertices, or 81 when SpreadItem rounds
  // them up.
  for (uint32_t stream = 0; stream < 4; ++stream) dwords += 4 * (info->streamMaxExportIndex[stream] + 1);
  info->gsVsRingItemSize = SpreadItem(dwords * geometry.mostVertices, compiler->limits->KeepsRingsOnChip());
}

}  // namespace sc
