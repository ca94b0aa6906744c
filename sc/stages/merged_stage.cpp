/*
 * Turns a vertex or domain program into one that also does the work on a group's triangles: it
 * finds those worth keeping, numbers the vertices they still need without gaps, and writes
 * positions, triangles and counts to memory. Run calls the steps in a fixed order, and they emit
 * code at block_, the place where the program grows. Results pass from step to step through
 * members and, between the waves of a group, through local memory, with fences between writing and
 * reading. The exports are taken out first and come back last, in lanes that stand close together.
 */
#include "sc/stages/merged_stage.h"

#include <algorithm>

#include "sc/analysis/movement.h"
#include "sc/core/switch_list.h"
#include "sc/stages/passes.h"
#include "sc/target/target_info.h"

namespace sc {

void SetUpMergedStage(Compiler* compiler) { SCMergedStageSetup(compiler).Run(); }

// The program's own local memory stays in front, rounded up to 16 bytes: 20 bytes give lds_ = 32.
// Places given to Load and Store count from there, so the 16-byte accesses can stay aligned.
SCMergedStageSetup::SCMergedStageSetup(Compiler* compiler)
    : compiler_(compiler),
      cfg_(compiler->cfg),
      info_(static_cast<SCShaderInfoVS*>(compiler->shaderInfo)),
      stage_(compiler->description()),
      streams_(stage_->setupValue),
      lds_((info_->ldsByteSize + 15) & ~15u),
      positions_(compiler->passArena()),
      outputs_(compiler->passArena()),
      inCopy_(compiler->passArena()),
      copy_(compiler->passArena()),
      position_(compiler->passArena()) {}

void SCMergedStageSetup::Run() {
  // This must come first: CheckDescription needs the number of positions, and the exports have to
  // be out of the exit block before the body is copied and moved.
  FindBody();
  CheckDescription();
  FindLanes();
  ClearAreas();
  FindOwners();
  StorePositions();
  // Positions and cleared masks of all waves must be there before a triangle is looked at. The
  // next fence does the same for mask bits and counts before they are added up.
  Barrier(kind::LdsState);
  RejectTriangles();
  Barrier(kind::LdsState);
  CountWhatIsLeft();
  ReserveRoom();
  StoreOutputIndices();
  RunOutputs();
  // Counts go out behind this fence, so that whoever sees them finds the positions and triangles
  // already written.
  Barrier(kind::BufferState);
  WriteCounts();
  // The size is known only now, since end_ grows in FindOwners, StorePositions and HandOver.
  // Blocks have been added and moved too, so dominators must be computed anew.
  info_->ldsByteSize = lds_ + end_;
  cfg_->hasDominators = false;
}

void SCMergedStageSetup::CheckDescription() const {
  constexpr uint32_t kMost = kWaves * kLanes;    // vertices and triangles of a group
  const uint32_t ring = stage_->positionRingBytes, triangleRing = stage_->triangleRingBytes, counterStride = stage_->triangleCountStep;
  // A group that needs more than a whole ring would wrap round onto its own data. For 256 vertices
  // with two positions each that is 256 * 2 * 16 = 8192 bytes, for 256 triangles 1024 bytes. Wrap
  // counts in whole elements, so the sizes must be multiples of them.
  const bool hasRoom = ring / 16 >= kMost * std::max(positions_.size(), 1u) && ring % 16 == 0 &&
                       triangleRing >= 4 * kMost && triangleRing % 4 == 0,
             countsApart = streams_ == 1 || (counterStride && counterStride % 4 == 0);
  // ReserveRoom shifts the sum of both counters left by 16, so it has to fit into 16 bits. Each is
  // also checked alone, as two large numbers could wrap round to a small sum.
  const bool isRight = stage_->waveSize == kLanes && (streams_ == 1 || streams_ == 2 || streams_ == 4) && hasRoom &&
                       countsApart && stage_->orderedCounters[0] < 1 << 16 && stage_->orderedCounters[1] < 1 << 16 &&
                       stage_->orderedCounters[0] + stage_->orderedCounters[1] < 1 << 16;
  const bool runsThere = info_->description()->RunsOnExportStage();
  if (!isRight || !runsThere || !info_->IsVertexOrDomainStage() || info_->HasStreamOut())
    compiler_->FatalError(SCFatalProgram);
  if (stage_->mergedEnable && (stage_->trianglesInStrip > 1 || compiler_->stage() != SCStageVS)) compiler_->FatalError(SCFatalProgram);
}

// ---- Code

IfThenElse* SCMergedStageSetup::Begin(SCInst* condition) {
  // What is emitted from here on runs only in lanes whose bit in the condition is set, until the
  // matching End. Regions may be nested and must be ended from the inside out.
  IfThenElse* region = cfg_->CreateIfThenElse(block_, nullptr);
  region->entry->Append(Build(compiler_, op::IF_TRUE, condition));
  block_ = region->entry->GetSuccessor(0);
  return region;
}

IfThenElse* SCMergedStageSetup::BeginFirstWave() {
  IfThenElse* region = cfg_->CreateIfThenElse(block_, nullptr);
  // A scalar comparison lets the whole wave jump. That matters for messages and scalar atomics,
  // which don't heed which lanes are active and would otherwise run in other waves too.
  region->entry->Append(Build(compiler_, op::SIF_CMP_U32, wave_, 0, CondEqual));
  block_ = region->entry->GetSuccessor(0);
  return region;
}

SCInst* SCMergedStageSetup::Join(IfThenElse* region, SCInst* value, SCInst* other) {
  // The sources stand in the order of the exit's predecessors: first the side where the condition
  // holds, then the other one.
  SCInst* phi = Build(compiler_, op::PHI, VectorTemp(), value, other);
  region->exit->Prepend(phi);
  return phi;
}

SCInst* SCMergedStageSetup::Out(IfThenElse* region, const Part& value) {
  // Makes a value from inside the region readable behind it. Lanes that didn't enter get an
  // undefined one, so readers must be under a condition that leaves those out. The copy goes to
  // the end of the inner side, where the value is there in any case.
  SCInst* nothing = Build(compiler_, op::UNDEFINED, VectorTemp());
  region->entry->GetSuccessor(1)->Append(nothing);
  SCInst* own = Build(compiler_, op::V_MOV_B32, VectorTemp(), value);
  region->exit->GetPredecessor(0)->InsertBeforeBranch(own);
  return Join(region, own, nothing);
}

SCInst* SCMergedStageSetup::Load(uint32_t opcode, SCInst* address, uint32_t place, uint32_t dwords) {
  // Taking state_ as a source ties the access to the latest fence. Without it, nothing would hold
  // a load behind the Barrier that makes other waves' data visible.
  return Emit(opcode, VectorTemp(dwords), address, state_, Set(&SCInstDataShare::offset0, lds_ + place));
}

void SCMergedStageSetup::Store(uint32_t opcode, SCInst* address, uint32_t place, const Part& value) {
  Emit(opcode, Register{kind::LdsState, 4, 0}, address, value, state_, Set(&SCInstDataShare::offset0, lds_ + place));
}

void SCMergedStageSetup::Barrier(uint32_t memory) {
  // Replaces state_, so that accesses emitted later depend on this fence and not on an earlier
  // one.
  SCInst* written = Build(compiler_, op::INPUT_VALUE, Register{memory, 4, 0});
  cfg_->GetMainEntryBlock()->InsertAfterPhisAndMarkers(written);
  state_ = Emit(op::FENCE, Register{kind::AnyState, 4, 0}, written, Set(&SCInstInternalMisc::waits, 1));
}

// Of the four tables that the client gives. They lie in a row, or behind four addresses.
SCInst* SCMergedStageSetup::Constant(uint32_t table, uint32_t offset) {
  constexpr uint32_t kPlaces[4] = {0, 52, 436, 564};
  // For table 2 and offset 4, the value lies at byte 440 in a row. Otherwise the 64-bit address at
  // byte 16 is loaded first, and the offset counts from there.
  SCInst* address = cfg_->known.fromHardware[HwSecondHalf];
  if (stage_->cullConstantsInRow) offset += kPlaces[table];
  else address = Emit(op::S_LOAD_DWORD, ScalarTemp(2), address, 8 * table, 0);
  return Emit(op::S_LOAD_DWORD, ScalarTemp(), address, offset, 0);
}

SCInst* SCMergedStageSetup::Wrap(SCInst* index, uint32_t size) {
  // A power of two needs no division: 1030 in a ring of 1024 gives 1030 & 1023 = 6. Other sizes
  // take the remainder. A size of 0 would pass for a power of two and not wrap at all;
  // CheckDescription rules it out for the rings.
  const bool isMask = !(size & (size - 1));
  return Emit(isMask ? op::V_AND_B32 : op::V_MOD_U32, VectorTemp(), index, isMask ? size - 1 : size);
}

// ---- What there is

// The exports leave their block; everything else becomes part of what runs for each vertex.
void SCMergedStageSetup::FindBody() {
  // The new block takes what stood beside the exports, so that the body has one last block of its
  // own, and StorePositions can move it as a whole.
  SCBlock *exit = cfg_->GetMainExitBlock(), *last = SCBlock::SplitEdge(exit->GetPredecessor(0), exit, true);
  last->region = exit->region;
  for (SCInst *inst = exit->GetFirstInst(), *next; inst; inst = next) {
    next = inst->GetNextInst();
    // A phi chooses by the edges into its own block, so it can't go along into another one.
    if (inst->IsPhi()) compiler_->FatalError(SCFatalInternal);
    inst->TakeOut();
    if (!inst->IsExport()) last->Append(inst);
    else (inst->GetDst()->kind == kind::PositionTarget ? positions_ : outputs_).PushBack(inst);
  }
}

void SCMergedStageSetup::FindLanes() {
  SCBlock* entry = cfg_->GetMainEntryBlock();
  // Emitted code gets a block between the inputs and the body. Inputs stay in the entry block,
  // from where they reach everything that follows.
  block_ = SCBlock::SplitEdge(entry, entry->GetSuccessor(0), true);
  block_->region = entry->region;
  for (uint32_t which : std::initializer_list<uint32_t>{HwMergedWaveInfo, HwRingDescriptor, HwSecondHalf,
                                                        HwGroupPositions, HwGroupTriangles, HwGroupCounts,
                                                        HwParameterRegion, HwGroupParameters})
    if (SCInst* value = cfg_->known.fromHardware[which]) value->flags &= ~SCFlagKeep;
  SCInst* counts = cfg_->known.fromHardware[HwMergedWaveInfo];
  // The field's first bit stands in the low bits, its width from bit 16 on. So 0x02002840 tells of
  // 64 vertices (bits 0 to 7), 40 triangles (bits 8 to 15) and wave 2 (bits 24 to 27).
  constexpr uint32_t kByte = 8 << 16, kWaveNumber = 24 | 4 << 16;
  vertexCount_ = Emit(op::S_BFE_U32, ScalarTemp(), counts, kByte);
  triangleCount_ = Emit(op::S_BFE_U32, ScalarTemp(), counts, 8 | kByte);
  wave_ = Emit(op::S_BFE_U32, ScalarTemp(), counts, kWaveNumber);
  lane_ = Emit(op::LANE_ID, VectorTemp());
  // Numbers a lane within the group: lane 5 of wave 2 is 2 * 64 + 5 = 133. Vertices and triangles
  // are both named by this number.
  inGroup_ = Emit(op::V_ADD_U32, VectorTemp(), lane_, Emit(op::S_LSHL_B32, ScalarTemp(), wave_, 6));
  zero_ = Emit(op::V_MOV_B32, VectorTemp(), 0);
  state_ = Build(compiler_, op::INPUT_VALUE, Register{kind::LdsState, 4, 0});
  entry->InsertAfterPhisAndMarkers(state_);
}

// Also the parts of waves that the group doesn't have. What lies behind is written later.
void SCMergedStageSetup::ClearAreas() {
  // The 64 lanes of the first wave clear 4 bytes each, 256 in all. Masks are filled by Or and the
  // counts of all four waves are summed, so anything left over from before would count.
  IfThenElse* first = Begin(Emit(op::V_CMP_U32, MaskTemp(), inGroup_, kLanes, CondLess));
  Store(op::DS_WRITE_B32, Emit(op::V_LSHL_B32, VectorTemp(), lane_, 2), Masks, Part(zero_, 0, 4));
  End(first);
}

// Indices may name a vertex several times; then one lane runs for all. Which one a table tells. A lane looks for its
// vertex from the place on that the index names, until it is there or the place is free.
void SCMergedStageSetup::FindOwners() {
  hasVertex_ = Emit(op::V_CMP_U32, MaskTemp(), lane_, vertexCount_, CondLess);
  if (!stage_->mergedEnable || !stage_->sharesVertices) return;
  // At most 256 vertices share 512 places, so one is always free and the search ends. The table
  // lies 4096 bytes behind Shared because StorePositions puts 256 positions of 16 bytes there.
  constexpr uint32_t kTable = Shared + 4096, kLog2Entries = 9, kEntries = 1 << kLog2Entries,
                     kIndices = kTable + 4 * kEntries, kVertex = 5;
  end_ = kIndices + 4 * (kWaves * kLanes + 1);
  SCInst* index = Build(compiler_, op::INPUT_VALUE, Register{kind::Vgpr, 4, kVertex});
  cfg_->GetMainEntryBlock()->InsertAfterPhisAndMarkers(index);
  IfThenElse* first = Begin(Emit(op::V_CMP_U32, MaskTemp(), inGroup_, kLanes, CondLess));
  SCInst* part = Emit(op::V_LSHL_B32, VectorTemp(), lane_, 4);
  SCInst* nobody = Emit(op::MERGE, VectorTemp(4), zero_, zero_, zero_, zero_);
  for (uint32_t at = 0; at < 4 * kEntries; at += 16 * kLanes)
    Store(op::DS_WRITE_B128, part, kTable + at, Part(nobody, 0, 16));
  End(first);
  SCInst* own = Emit(op::V_ADD_U32, VectorTemp(), inGroup_, 1);       // 0 says that the place is free
  // Every lane writes its index before the fence, since any lane may have to compare it later on.
  // The area has one entry more than there are lanes, as numbers begin at 1.
  Store(op::DS_WRITE_B32, Emit(op::V_LSHL_B32, VectorTemp(), own, 2), kIndices, Part(index, 0, 4));
  Barrier(kind::LdsState);

  SCInst* none = Emit(op::V_MOV_B32, VectorTemp(), -1);
  IfThenElse* ask = Begin(hasVertex_);
  // An odd step visits all 512 places before it comes back to the first. Index 1536 starts at
  // place 0 and goes on by 3: 0, 3, 6. Indices that start at the same place mostly part after it.
  SCInst* step = Emit(op::V_OR_B32, VectorTemp(), Emit(op::V_LSHR_B32, VectorTemp(), index, kLog2Entries), 1);
  WhileLoop* loop = cfg_->CreateWhileLoop(block_, nullptr, false);
  block_ = loop->entry;
  SCInst* place = Emit(op::PHI, VectorTemp(), index);
  block_ = loop->entry->GetSuccessor(0);
  IfWithBreak* found = cfg_->CreateIfWithBreak(loop, block_);
  SCInst* entry = Emit(op::V_LSHL_B32, VectorTemp(), Emit(op::V_AND_B32, VectorTemp(), place, kEntries - 1), 2);
  // Writes own only where 0 stands, and returns what was there before. Of several lanes with the
  // same index, the first to get here becomes the owner; the others read its number.
  SCInst* other = Emit(op::DS_CMPSWAP_RTN_B32, VectorTemp(), Register{kind::LdsState, 4, 0}, entry, 0, own, state_,
                       Set(&SCInstDataShare::offset0, lds_ + kTable));
  SCInst* isFree = Emit(op::V_CMP_U32, MaskTemp(), other, 0, CondEqual);
  SCInst* owner = Emit(op::V_CNDMASK_B32, VectorTemp(), other, own, isFree);
  // A taken place may belong to another index that merely fell on it, so the owner's index
  // decides. A lane that just took the place finds its own index and leaves the loop as well.
  SCInst* theirs = Load(op::DS_READ_B32, Emit(op::V_LSHL_B32, VectorTemp(), owner, 2), kIndices);
  found->entry->Append(Build(compiler_, op::IF_TRUE, Emit(op::V_CMP_U32, MaskTemp(), theirs, index, CondEqual)));
  block_ = found->exit;
  place->SetSrc(1, Emit(op::V_ADD_U32, VectorTemp(), place, step)->GetDst());
  block_ = loop->exit;
  // Back to numbers from 0, which fit into a byte: the last lane of a group is 255.
  owner = Emit(op::V_SUB_U32, VectorTemp(), owner, 1);
  Store(op::DS_WRITE_B8, inGroup_, Owners, Part(owner, 0, 1));
  End(ask);
  // Lanes without a vertex get -1, which is no lane's number, so the comparison below turns them
  // off.
  owner = Join(ask, owner, none);
  hasVertex_ = Emit(op::V_CMP_U32, MaskTemp(), owner, inGroup_, CondEqual);
}

void SCMergedStageSetup::StorePositions() {
  SCBlock *head = block_->GetSuccessor(0), *tail = cfg_->GetMainExitBlock()->GetPredecessor(0);
  Vector<SCBlock*> body(compiler_->passArena());
  // Goes by the order of the block list, so all blocks of the body must lie between head and tail
  // there.
  for (SCBlock* block = head; block != tail; block = block->GetNextBlock()) body.PushBack(block);
  body.PushBack(tail);
  // The copy has to be made while the body is still as the program had it, before positions and
  // stores are added to its last block.
  CopyBody(body);
  IfThenElse* run = Begin(hasVertex_);
  cfg_->MoveBlockChain(body, block_, head, tail);
  block_ = tail;
  // Four entries for each position export: channel c of export i is found at 4 * i + c, on which
  // WritePositions relies.
  for (const SCInst* position : positions_)
    for (uint32_t c = 0; c < 4; ++c) {
      SCInst* value = Emit(op::V_MOV_B32, VectorTemp(), SrcOf(position, c));
      position_.PushBack({value->GetDst(), 4, 0, 0});
    }
  // Only the first position export matters for the triangles. Its fourth channel is stored as what
  // Divisor makes of it, while position_ keeps the value itself for the ring.
  if (LooksAtTriangles()) {
    SCInst* all = Build(compiler_, op::MERGE, VectorTemp(4));
    for (uint32_t c = 0; c < 4; ++c)
      all->SetSrc(c, c < 3 ? position_[c].opnd : Divisor(position_[c].opnd->def)->GetDst());
    block_->Append(all);
    SCInst* address = Emit(op::V_LSHL_B32, VectorTemp(), inGroup_, 4);
    Store(op::DS_WRITE_B128, address, Shared, Part(all, 0, 16));
    end_ = std::max(end_, Shared + 16 * kWaves * kLanes);
  }
  End(run);
  for (SCSource& source : position_) source.opnd = Out(run, Part(source))->GetDst();
  // With a copy, the outputs read from that and are computed again later. Without one, their
  // values must be brought out of the region here.
  if (!copy_.empty()) return;
  for (SCInst* output : outputs_)
    for (uint32_t i = 0; i < output->GetSrcCount(); ++i) {
      const SCSource source = output->src(i);
      if (source.opnd->IsConstant()) continue;
      // Takes the whole dword and keeps the place within it: a 2-byte source at byte 6 becomes the
      // dword at byte 4, read at byte 2.
      SCInst* result = Out(run, Part(source.opnd, source.subloc & ~3, 4));
      output->SetSrcFull(i, result->GetDst(), source.subloc & 3, source.size);
    }
}

// ---- Triangles

// The hardware gives four times its place, or triangles follow each other in the list of indices. In a strip, every
// second one goes round the other way.
SCInst* SCMergedStageSetup::Corner(uint32_t i) {
  // In a list, triangle 5 has corners 15, 16 and 17. In a strip, lane 5 of the group has corners
  // 5, 6 and 7, or 5, 7 and 6 if its triangle number is odd. With shared vertices, the owner's
  // lane stands in for each corner.
  if (stage_->mergedEnable) {
    SCInst* corner = inGroup_;
    if (!stage_->trianglesInStrip) {
      corner = Emit(op::V_ADD_U32, VectorTemp(), Emit(op::V_LSHL_ADD_U32, VectorTemp(), inGroup_, 1, inGroup_), i);
    } else if (i) {
      SCInst* number = Emit(op::V_ADD_U32, VectorTemp(), triangleNumber_, lane_);
      SCInst* isOdd = Emit(op::V_AND_B32, VectorTemp(), number, 1);
      corner = Emit(op::V_ADD_U32, VectorTemp(), inGroup_, i);
      corner = Emit(i == 1 ? op::V_ADD_U32 : op::V_SUB_U32, VectorTemp(), corner, isOdd);
    }
    return stage_->sharesVertices ? Load(op::DS_READ_U8, corner, Owners) : corner;
  }
  // Two corners to a register, 14 bits each; starting at bit 2 or 18 divides by four. From
  // 0x00080004 come corners 1 and 2, and the third is in the low half of the other register.
  return Emit(op::V_BFE_U32, VectorTemp(), cornerInputs_[i / 2], i % 2 ? 18 : 2, 14);
}

void SCMergedStageSetup::RejectTriangles() {
  auto input = [this](int32_t reg) {
    SCInst* value = Build(compiler_, op::INPUT_VALUE, Register{kind::Vgpr, 4, reg});
    cfg_->GetMainEntryBlock()->InsertAfterPhisAndMarkers(value);
    return value;
  };
  if (stage_->mergedEnable) triangleNumber_ = input(2);
  else cornerInputs_[0] = input(0), cornerInputs_[1] = input(1);
  IfThenElse* each = Begin(Emit(op::V_CMP_U32, MaskTemp(), lane_, triangleCount_, CondLess));
  SCInst* streams = FindStreams();
  IfThenElse* kept = Begin(Emit(op::V_CMP_U32, MaskTemp(), streams, 0, CondNotEqual));
  for (uint32_t i = 0; i < 3; ++i) {
    SCInst* corner = Corner(i);
    // One bit for each vertex: corner 70 is bit 6 of the word at byte 8, as the shift uses just
    // the low five bits. Lanes share words, hence the atomic Or.
    SCInst* address = Emit(op::V_LSHL_B32, VectorTemp(), Emit(op::V_LSHR_B32, VectorTemp(), corner, 5), 2);
    Emit(op::DS_ATOMIC_U32, Register{kind::LdsState, 4, 0}, address, Emit(op::V_LSHL_B32, VectorTemp(), 1, corner),
         state_, Set(&SCInstDataShare::offset0, lds_ + Masks), Set(&SCInstDataShare::atomicKind, atomic::Or));
  }
  End(kept);
  End(each);
  // Lanes without a triangle get no stream, so the masks and counts below hold for the whole wave.
  streams = Join(each, streams, zero_);
  SCInst* place = Emit(op::V_MOV_B32, VectorTemp(), Emit(op::S_LSHL_B32, ScalarTemp(), wave_, 2));
  for (uint32_t j = 0; j < streams_; ++j) {
    inStream_[j] = Emit(op::V_CMP_U32, MaskTemp(), Emit(op::V_AND_B32, VectorTemp(), streams, 1 << j), 0, CondNotEqual);
    // Each wave stores how many triangles it keeps for stream j in a word of its own, at Counts +
    // 16 * j + 4 * wave. All its lanes write the same number there.
    SCInst* count = Emit(op::S_BCNT1_I32_B64, ScalarTemp(), Emit(op::S_BALLOT, ScalarTemp(2), inStream_[j]));
    Store(op::DS_WRITE_B32, place, Counts + 16 * j, Part(Emit(op::V_MOV_B32, VectorTemp(), count), 0, 4));
  }
}

// ---- What is left

// The sum of four numbers, and that of those that belong to waves below this one.
SCInst* SCMergedStageSetup::Sum(SCInst* const (&counts)[kWaves], SCInst** below) {
  SCInst* all = counts[0];
  *below = nullptr;
  // With counts 10, 20, 30 and 5, the sum is 65 and wave 2 finds 10 + 20 = 30 below it. The last
  // count is in no wave's lower part, so the loop stops before it.
  for (uint32_t w = 0; w < kWaves; ++w) {
    if (w) all = Emit(op::S_ADD_U32, ScalarTemp(), all, counts[w]);
    if (w == kWaves - 1) break;
    SCInst* own = Emit(op::S_CMPSEL_U32_B32, ScalarTemp(), wave_, w, counts[w], 0, CondGreater);
    *below = w ? Emit(op::S_ADD_U32, ScalarTemp(), *below, own) : own;
  }
  return all;
}

void SCMergedStageSetup::CountWhatIsLeft() {
  SCInst *masks[2], *counts[kWaves], *byStream[kMostStreams];
  // Every wave reads the same 256 bits and the same counts, so all arrive at the same sums without
  // asking each other again.
  for (uint32_t i : {0, 1}) masks[i] = Load(op::DS_READ_B128, zero_, Masks + 16 * i, 4);
  for (uint32_t j = 0; j < streams_; ++j) byStream[j] = Load(op::DS_READ_B128, zero_, Counts + 16 * j, 4);
  SCInst* place = Emit(op::V_MOV_B32, VectorTemp(), Emit(op::S_LSHL_B32, ScalarTemp(), wave_, 3));
  // The 64 bits of this wave alone, 8 bytes for each.
  SCInst* own = Load(op::DS_READ_B64, place, Masks, 2);
  auto pair = [this](SCInst* value, uint32_t at, const Register& to) {
    SCInst *low = Scalar(Part(value, at, 4)), *high = Scalar(Part(value, at + 4, 4));
    return Emit(op::MERGE, to, low, high);
  };
  for (uint32_t w = 0; w < kWaves; ++w)
    counts[w] = Emit(op::S_BCNT1_I32_B64, ScalarTemp(), pair(masks[w / 2], 8 * (w % 2), ScalarTemp(2)));
  left_ = Sum(counts, &before_);
  // At least one, even if no vertex is left: RunOutputs then exports an empty vertex for it.
  room_ = Emit(op::S_MAX_U32, ScalarTemp(), left_, 1);
  for (uint32_t j = 0; j < streams_; ++j) {
    for (uint32_t w = 0; w < kWaves; ++w) counts[w] = Scalar(Part(byStream[j], 4 * w, 4));
    triangles_[j] = Sum(counts, &trianglesBefore_[j]);
  }
  SCInst* mask = pair(own, 0, ScalarTemp(2));
  isLeft_ = Emit(op::S_BALLOT, MaskTemp(), mask);
  // Vertices left in earlier waves plus those in lower lanes of this one. If 10 are left before it
  // and the wave keeps lanes 0, 3 and 5, lane 5 gets 10 + 2 = 12.
  outputIndex_ = Emit(op::V_ADD_U32, VectorTemp(), Emit(op::V_MBCNT_B64, VectorTemp(), mask), before_);
}

// The first wave counts for the group: in the order of groups, whichever of them runs first.
void SCMergedStageSetup::ReserveRoom() {
  constexpr uint32_t kRelease = 13, kDone = 15;
  IfThenElse* first = BeginFirstWave();
  auto toM0 = [this](SCInst* value) { return Emit(op::S_MOV_B32, Register{kind::M0Temp}, value); };
  if (TakesRoom())
    Emit(op::S_SENDMSG, Register{kind::BufferState, 4, 0}, toM0(room_),
         Set(&SCInstScalarOppMisc::mode, msg::GroupRoom));

  SCInst* place = cfg_->known.fromHardware[HwRingDescriptor];
  // Bits 25 to 27 move to bit 13, the low 12 bits stay, and the counters' sum goes on top from bit
  // 16. With 0x02000005 and a sum of 12 this is 0xC2005.
  SCInst* further = Emit(op::S_LSHL_B32, ScalarTemp(), Emit(op::S_BFE_U32, ScalarTemp(), place, 25 | 3 << 16), 13);
  SCInst* turn = Emit(op::S_OR_B32, ScalarTemp(), further, Emit(op::S_AND_B32, ScalarTemp(), place, 0xFFF));
  turn = Emit(op::S_OR_B32, ScalarTemp(), turn, (stage_->orderedCounters[0] + stage_->orderedCounters[1]) << 16);
  // One lane speaks for the group, as each active lane would add its amount again.
  IfThenElse* one = Begin(Emit(op::V_CMP_U32, MaskTemp(), lane_, 1, CondLess));
  auto count = [&](SCInst* values, uint32_t dwords, uint32_t offset, uint32_t mode) {
    // The upper bits of offset1 hold the number of dwords less one: four streams with kDone give 3
    // << 6 | 15 = 207. The second call is the one with kDone, so the order of the two must stay.
    return Emit(op::DS_ORDERED_COUNT, VectorTemp(dwords), values, toM0(turn), Set(&SCInstDataShare::gds, 1),
                Set(&SCInstDataShare::offset0, offset), Set(&SCInstDataShare::offset1, (dwords - 1) << 6 | mode));
  };
  SCInst* vertices = Emit(op::S_MUL_I32, ScalarTemp(), room_, uint32_t(positions_.size()));
  SCInst* bases = count(Emit(op::V_MOV_B32, VectorTemp(), vertices), 1, 0, kRelease);
  // The base goes through local memory because other waves need it too. WritePositions wraps again
  // after adding to it, since a base near the end can still run over.
  Store(op::DS_WRITE_B32, zero_, Bases, Part(Wrap(bases, stage_->positionRingBytes / 16), 0, 4));
  SCInst* totals = Build(compiler_, op::MERGE, VectorTemp(streams_));
  for (uint32_t j = 0; j < streams_; ++j) totals->SetSrc(j, Emit(op::V_MOV_B32, VectorTemp(), triangles_[j])->GetDst());
  block_->Append(totals);
  bases = count(totals, streams_, 4, kDone);
  for (uint32_t j = 0; j < streams_; ++j) {
    SCInst* base = Emit(op::V_MOV_B32, VectorTemp(), Part(bases, 4 * j, 4));
    Store(op::DS_WRITE_B32, zero_, Bases + 4 + 4 * j, Part(Wrap(base, stage_->triangleRingBytes / 4), 0, 4));
  }
  End(one);

  // Built from the top down, so that stream 0 ends up in the low 12 bits, stream 1 above it and
  // the vertices on top. With four streams these begin at bit 48, which is why 64 bits are needed.
  SCInst* message = Emit(op::MERGE, ScalarTemp(2), room_, 0);
  for (uint32_t j = streams_; j--;) {
    SCInst* shifted = Emit(op::S_LSHL_B64, ScalarTemp(2), message, 12);
    message = Emit(op::S_OR_B64, ScalarTemp(2), Emit(op::MERGE, ScalarTemp(2), triangles_[j], 0), shifted);
  }
  Emit(op::S_SENDMSG, Register{kind::BufferState, 4, 0}, message, Set(&SCInstScalarOppMisc::mode, msg::GroupCounts));
  End(first);
}

void SCMergedStageSetup::StoreOutputIndices() {
  // Maps a vertex's old lane to its new number, for WriteTriangles. Lanes left out write nothing,
  // and no kept triangle asks for them, since RejectTriangles has set the bits of all its corners.
  IfThenElse* left = Begin(isLeft_);
  Store(op::DS_WRITE_B8, inGroup_, Indices, Part(outputIndex_, 0, 1));
  End(left);
}

// Moves values from the lanes that have them to the first left_ lanes of the group: each is
// written at outputIndex_ and read by the lane with that number. The entries of the list are
// replaced by what was read.
void SCMergedStageSetup::HandOver(Vector<SCSource>& values) {
  constexpr uint32_t kAll = 4 * kWaves * kLanes;
  uint32_t first = 0;
  do {
    // Each dword takes 1024 bytes for 256 lanes, so long lists go in portions through the same
    // area. Only the largest portion counts for end_.
    const uint32_t end = std::min(first + kSharedDwords, values.size());
    end_ = std::max(end_, Shared + kAll * (end - first));
    if (first) Barrier(kind::LdsState);          // the last ones have been read
    if (first < end) {
      IfThenElse* left = Begin(isLeft_);
      SCInst* address = Emit(op::V_LSHL_B32, VectorTemp(), outputIndex_, 2);
      for (uint32_t i = first; i < end; ++i)
        Store(op::DS_WRITE_B32, address, Shared + kAll * (i - first), Part(values[i]));
      End(left);
    }
    // An empty list still passes here once. WritePositions and WriteTriangles need this fence, as
    // they read Bases and Indices that were written before it.
    Barrier(kind::LdsState);
    if (first < end) {
      IfThenElse* taken = Begin(Emit(op::V_CMP_U32, MaskTemp(), inGroup_, left_, CondLess));
      SCInst* address = Emit(op::V_LSHL_B32, VectorTemp(), inGroup_, 2);
      for (uint32_t i = first; i < end; ++i)
        values[i] = {Load(op::DS_READ_B32, address, Shared + kAll * (i - first))->GetDst(), 4, 0, 0};
      End(taken);
      for (uint32_t i = first; i < end; ++i) values[i].opnd = Out(taken, Part(values[i]))->GetDst();
    }
    first = end;
  } while (first < values.size());
}

// ---- What leaves the program

void SCMergedStageSetup::WritePositions() {
  if (positions_.empty()) return;
  // Positions haven't been handed over, so the lane that computed them writes them, at the place
  // of its new number.
  IfThenElse* left = Begin(isLeft_);
  SCInst* base = Load(op::DS_READ_B32, zero_, Bases);
  // A vertex's positions lie next to each other: with two of them, base 100 and output index 12,
  // they go to 124 and 125.
  SCInst* first = Emit(op::V_ADD_U32, VectorTemp(), base,
                       Emit(op::V_MUL_LO_U32, VectorTemp(), outputIndex_, uint32_t(positions_.size())));
  for (uint32_t i = 0; i < positions_.size(); ++i) {
    SCInst* index = i ? Emit(op::V_ADD_U32, VectorTemp(), first, i) : first;
    SCInst* all = Build(compiler_, op::MERGE, VectorTemp(4));
    for (uint32_t c = 0; c < 4; ++c) all->SetSrc(c, position_[4 * i + c].opnd);
    block_->Append(all);
    Write(op::BUFFER_STORE_DWORDX4, Wrap(index, stage_->positionRingBytes / 16), 0, all, HwGroupPositions);
  }
  End(left);
}

void SCMergedStageSetup::Write(uint32_t opcode, SCInst* index, uint32_t offset, SCInst* data, uint32_t buffer) {
  SCInst* store =
      Emit(opcode, Register{kind::BufferState, 4, 0}, index, offset, data, cfg_->known.fromHardware[buffer]);
  SCInstMemBuf* access = store->As<SCInstMemBuf>();
  // The index counts elements, whose size the descriptor must give: callers wrap by 16 bytes for
  // positions and by 4 for triangles.
  access->idxen = access->glc = 1;
  access->offen = 0;
  access->slc = stage_->ringCachePolicy == 1;
}

// Each is a word: three vertices, 10 bits each.
void SCMergedStageSetup::WriteTriangles() {
  for (uint32_t j = 0; j < streams_; ++j) {
    IfThenElse* own = Begin(inStream_[j]);
    SCInst* word = nullptr;
    // Starts with the last corner, so that the first lands in the low bits: indices 3, 4 and 5
    // give 5 << 20 | 4 << 10 | 3.
    for (uint32_t i = 3; i--;) {
      SCInst* index = Load(op::DS_READ_U8, Corner(i), Indices);
      word = word ? Emit(op::V_LSHL_OR_B32, VectorTemp(), word, 10, index) : index;
    }
    SCInst* lanes = Emit(op::S_BALLOT, ScalarTemp(2), inStream_[j]);
    // Kept triangles of a stream lie without gaps: those in lower lanes, those of earlier waves
    // and the group's base are added. Each stream has a ring of its own, triangleRingBytes behind
    // the one before.
    SCInst* place = Emit(op::V_ADD_U32, VectorTemp(), Emit(op::V_MBCNT_B64, VectorTemp(), lanes), trianglesBefore_[j]);
    place = Emit(op::V_ADD_U32, VectorTemp(), place, Load(op::DS_READ_B32, zero_, Bases + 4 + 4 * j));
    Write(op::BUFFER_STORE_DWORD, Wrap(place, stage_->triangleRingBytes / 4), stage_->triangleRingBytes * j, word, HwGroupTriangles);
    End(own);
  }
}

// ---- The rest of the program

// Stores and the like happen once a vertex, and what lanes learn from each other changes when some are left out. Then
// results are handed over, not inputs.
void SCMergedStageSetup::CopyBody(Vector<SCBlock*>& body) {
  // If this returns early, copy_ stays empty, and that is how StorePositions and RunOutputs know
  // that results are to be handed over.
  if (outputs_.empty()) return;
  for (const SCBlock* block : body) {
    if (block->callee) return;
    for (const SCInst* inst : block->insts) {
      // The copy runs in other lanes than the original, so anything that depends on the lane's
      // number or on its neighbours would come out different.
      const bool isAlone = !DependsOnActiveLanes(inst) && !ReachesOtherLanes(inst) && inst->opcode != op::LANE_ID;
      const bool isFree = inst->IsControlFlow() || (isAlone && !inst->MustStay());
      const SCOperand* result = inst->GetDst();
      if (!isFree || (result && result->kind == kind::ScratchGlobalState)) return;
    }
  }
  SCBlockMap blocks(compiler_->passArena(), body.size());
  SCOperandMap operands(compiler_->passArena(), 64);
  cfg_->CloneBlocks(body, body.back(), body[0], body.back(), blocks, operands);
  // Sized only after cloning, which adds blocks. The outputs are then turned to the copied values,
  // so the original body serves the positions alone.
  inCopy_.Resize(cfg_->blockCount);
  for (SCBlock* block : body) {
    copy_.PushBack(blocks.Lookup(block));
    inCopy_.At(copy_.back()->id) = true;
  }
  for (SCInst* output : outputs_)
    for (uint32_t i = 0; i < output->GetSrcCount(); ++i)
      if (SCOperand* copied = output->GetSrc(i)->IsConstant() ? nullptr : operands.Lookup(output->GetSrc(i)))
        output->ReplaceSrcOperand(i, copied);
  DropUnread();
}

// Removes from the copy what neither an output nor a branch needs, such as work done just for
// positions, which the original has already done.
void SCMergedStageSetup::DropUnread() {
  Vector<uint8_t> isRead(compiler_->passArena());
  isRead.Resize(compiler_->nextInstId);
  Vector<const SCInst*> work(compiler_->passArena());
  auto read = [&](const SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (const SCInst* from = inst->GetSrcDefInst(i); from && !isRead.At(from->id))
        isRead.At(from->id) = 1, work.PushBack(from);
  };
  for (const SCInst* output : outputs_) read(output);
  // Branches are kept whether or not their results are read, along with what they read; otherwise
  // the copied blocks would lose their connections.
  for (const SCBlock* block : copy_)
    for (const SCInst* inst : block->insts)
      if (inst->IsControlFlow()) isRead.At(inst->id) = 1, read(inst);
  while (!work.empty()) read(work.PopBack());
  for (SCBlock* block : copy_)
    for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
      next = inst->GetNextInst();
      if (!isRead.At(inst->id)) inst->Remove();
    }
}

// What each lane has of its own when the program begins.
bool SCMergedStageSetup::TakesRoom() const {
  // The message is left out only if there are no parameter exports, no parameter slots, and dummy
  // exports are switched off.
  return info_->paramExportCount || info_->UsesParamSlots() || !compiler_->IsSwitchOn(Switch::NoDummyExports);
}

Vector<SCInst*> SCMergedStageSetup::InputsOfCopy() const {
  Vector<SCInst*> inputs(compiler_->passArena());
  for (SCInst* inst : cfg_->GetMainEntryBlock()->insts) {
    // Scalar registers hold no value of a single lane, so only vector registers have to follow a
    // vertex to its new lane.
    if (!inst->GetDst() || !inst->GetDst()->IsVectorRegister()) continue;
    bool isRead = false;
    for (const SCUse& use : inst->GetDst()->uses) isRead |= IsInCopy(use.inst->block);
    for (const SCInst* output : outputs_)
      for (const SCSource& source : output->srcs()) isRead |= source.opnd == inst->GetDst();
    if (isRead) inputs.PushBack(inst);
  }
  return inputs;
}

// In the copy and in the outputs, which stand nowhere yet.
void SCMergedStageSetup::Replace(SCOperand* old, SCOperand* now) {
  // Collected first, because replacing a source changes the very list of uses. The original body
  // goes on reading the old operand.
  Vector<SCUse> uses(compiler_->passArena());
  for (const SCUse& use : old->uses)
    if (IsInCopy(use.inst->block)) uses.PushBack(use);
  for (const SCUse& use : uses) use.inst->ReplaceSrcOperand(use.srcIndex, now);
  for (SCInst* output : outputs_)
    for (uint32_t i = 0; i < output->GetSrcCount(); ++i)
      if (output->GetSrc(i) == old) output->ReplaceSrcOperand(i, now);
}

void SCMergedStageSetup::RunOutputs() {
  Vector<SCSource> values(compiler_->passArena());
  Vector<SCInst*> inputs = InputsOfCopy();
  // Handed over are either finished results or the inputs from which the copy computes them. The
  // loops further down take the list apart in the same order, so both must skip the same constants
  // and walk the same sources.
  if (copy_.empty()) {
    for (const SCInst* output : outputs_)
      for (const SCSource& source : output->srcs())
        if (!source.opnd->IsConstant()) values.PushBack({source.opnd, 4, uint16_t(source.subloc & ~3), 0});
  } else {
    for (const SCInst* input : inputs)
      for (uint16_t at = 0; at < input->GetDst()->size; at += 4) values.PushBack({input->GetDst(), 4, at, 0});
  }
  HandOver(values);
  WritePositions();
  WriteTriangles();
  // From here on a lane's number in the group is the vertex's new number, and no longer that of
  // the vertex it started with.
  IfThenElse* left = Begin(Emit(op::V_CMP_U32, MaskTemp(), inGroup_, left_, CondLess));
  const SCSource* next = values.begin();
  if (copy_.empty()) {
    for (SCInst* output : outputs_)
      for (uint32_t i = 0; i < output->GetSrcCount(); ++i)
        if (!output->GetSrc(i)->IsConstant())
          output->SetSrcFull(i, next++->opnd, output->src(i).subloc & 3, output->src(i).size);
  } else {
    for (SCInst* input : inputs) {
      // An input of several dwords was handed over piece by piece and is put together again here,
      // so that its readers find it in the old layout.
      SCInst* taken = Build(compiler_, op::MERGE, VectorTemp(input->GetDst()->size / 4));
      for (uint32_t i = 0; i < input->GetDst()->size / 4u; ++i) taken->SetSrc(i, next++->opnd);
      block_->Append(taken);
      Replace(input->GetDst(), taken->GetDst());
    }
    cfg_->MoveBlockChain(copy_, block_, copy_[0], copy_.back());
    block_ = copy_.back();
  }
  // Parameters that go to memory need no exports, so the empty ones below are left out as well.
  if (info_->UsesParamSlots()) {
    StoreParameters();
    return End(left);
  }
  for (SCInst* output : outputs_) block_->Append(output);
  End(left);
  // The hardware also waits for a vertex of a group of which nothing is left.
  IfThenElse* nothing =
      Begin(Emit(op::V_CMP_U32, MaskTemp(), inGroup_, Emit(op::S_SUB_U32, ScalarTemp(), room_, left_), CondLess));
  // room_ less left_ is 1 if nothing is left and otherwise 0, so at most the very first lane of
  // the group gets here. It exports to targets 0 up to the number of outputs.
  for (uint32_t i = 0; i < outputs_.size(); ++i)
    Emit(op::EXPORT, Register{kind::ParamTarget, 16, int32_t(i)}, 0, 0, 0, 0);
  End(nothing);
}

// Each lane has a part of its wave's region.
void SCMergedStageSetup::StoreParameters() {
  // A lane has 512 bytes, enough for 32 parameters of 16 bytes. Channel 2 of parameter 3 in lane 5
  // lies at 5 * 512 + 3 * 16 + 2 * 4 = 2616 within the wave's region.
  constexpr uint32_t kLog2LaneBytes = 9, kBytes = 16;
  SCInst* place = Emit(op::V_LSHL_B32, VectorTemp(), lane_, kLog2LaneBytes);
  for (const SCInst* output : outputs_)
    for (uint32_t c = 0; c < 4; ++c) {
      const SCInstExport* exported = output->As<SCInstExport>();
      if (!exported->channels[c]) continue;
      // Memory takes whole floats, so 16-bit sources are widened first.
      SCInst* value = Emit(exported->src16 ? op::V_CVT_F32_F16 : op::V_MOV_B32, VectorTemp(), SrcOf(output, c));
      Emit(op::BUFFER_STORE_DWORD, Register{kind::BufferState, 4, 0}, place,
           cfg_->known.fromHardware[HwParameterRegion], value, cfg_->known.fromHardware[HwGroupParameters],
           Set(&SCInstMemBuf::offen, 1), Set(&SCInstMemBuf::glc, 1),
           Set(&SCInstMemBuf::immOffset, kBytes * output->GetDst()->reg + 4 * c));
    }
}

void SCMergedStageSetup::WriteCounts() {
  constexpr uint32_t kPlace = 14 | 10 << 16;
  // The atomic is scalar, so a single run in the first wave stands for the whole group.
  IfThenElse* first = BeginFirstWave();
  SCInst* place = Emit(op::S_BFE_U32, ScalarTemp(), cfg_->known.fromHardware[HwRingDescriptor], kPlace);
  for (uint32_t j = 0; j < streams_; ++j) {
    // 40 triangles and 30 vertices give (40 << 11 | 30) << 1 | 1 = 163901. The vertices are at
    // most 256 and stay clear of the triangles' bits. The lowest bit is set in any case, so even a
    // group without triangles leaves a mark. Or keeps what is there, so the word must be 0 before.
    SCInst* counts = Emit(op::S_OR_B32, ScalarTemp(), Emit(op::S_LSHL_B32, ScalarTemp(), triangles_[j], 11), room_);
    counts = Emit(op::S_OR_B32, ScalarTemp(), Emit(op::S_LSHL_B32, ScalarTemp(), counts, 1), 1);
    Emit(op::S_BUFFER_ATOMIC_U32, Register{kind::BufferState, 4, 0}, cfg_->known.fromHardware[HwGroupCounts],
         stage_->triangleCountStep * j, place, counts, Set(&SCInstScalarMemAtomic::atomicKind, atomic::Or));
  }
  End(first);
}

}  // namespace sc
