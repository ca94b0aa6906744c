/*
 * Rewrites memory accesses, counters, exchanges between lanes and reads of hardware ids into steps
 * that the target can run. An entry point gathers its steps in e.list; e.Insert then puts them
 * ahead of the instruction, which stays, while e.Replace puts them in its place. Loads and stores
 * of 12 bytes become two accesses: a clone takes the first 8 bytes, and the instruction itself is
 * left with the last 4. Its address must therefore be moved by 8 after the clone is made, so that
 * the clone keeps the old one. ExpandAppend and ExpandReceiveLane may also add blocks, which they
 * report in e.changedGraph.
 */
#include "sc/expand/memory.h"

#include "sc/core/switch_list.h"
#include "sc/expand/images.h"
#include "sc/expand/steps.h"

namespace sc {

using namespace op;

namespace {

// The access `bytes` further on. Only small offsets stand in the instruction: else the address itself moves.
void MoveAddress(Expander& e, SCInst* inst, uint32_t bytes) {
  // An immOffset of 4092 that may not grow to 4100 stays 4092, and the 8 goes into the address
  // register, since the chip sums both. Source 0 has a different shape for each setting of addr64,
  // offen and idxen, hence the four cases below.
  SCInstMemBuf* access = inst->As<SCInstMemBuf>();
  if (e.target->IsLegalBufferOffset(access->immOffset + bytes)) {
    access->immOffset += bytes;
    return;
  }
  SCInst* moved = nullptr;
  // A 64-bit address spans two registers, so the sum has to carry from the lower into the upper.
  if (access->addr64) {
    moved = e.list.Append(V_ADD_CO_U64, VectorTemp(2), SrcOf(inst, 0), uint64_t(bytes));
  } else if (!access->offen && !access->idxen) {
    // Without offen and idxen no register is read as an address. A new one holds just the
    // distance, and offen makes the access read it.
    moved = e.list.Append(V_MOV_B32, VectorTemp(), bytes);
    access->offen = 1;
  } else if (access->idxen) {                                // the index, then the offset
    // The pair is built anew, as the index counts records and can't take a distance in bytes. If
    // only idxen was set there is no offset to add to, so the distance itself becomes the second
    // register and offen is turned on.
    const SCSource address = inst->src(0);
    SCInst* offset = access->offen
                         ? e.list.Append(V_ADD_U32, VectorTemp(), Part(address.opnd, address.subloc + 4, 4), bytes)
                         : e.list.Append(V_MOV_B32, VectorTemp(), bytes);
    moved = e.list.Append(MERGE, VectorTemp(2), Part(address.opnd, address.subloc, 4), offset);
    access->offen = 1;
  } else {
    moved = e.list.Append(V_ADD_U32, VectorTemp(), SrcOf(inst, 0), bytes);
  }
  inst->SetSrc(0, moved->GetDst());
  e.Insert(inst);
}

// The block ends up with first, inst, missing and whole, in this order. The last two are both
// inserted right behind inst, so the one inserted later stands earlier, and `missing` is there
// before the merge reads it. The caller still has to move the address of inst by 8 bytes.
void SplitLoad(Expander& e, SCInst* inst, uint32_t two, uint32_t one, uint32_t registers) {
  const SCInstMemBuf* access = inst->As<SCInstMemBuf>();
  // A scalar load isn't an SCInstMemBuf, so access is null and there is no status. With tfe the
  // first load writes 8 + 4 bytes and the second 4 + 4, which puts their status at offsets 8 and
  // 4.
  const uint32_t status = access && access->tfe ? 4 : 0;     // bytes behind the data: whether any of it is missing
  SCInst* first = inst->CloneWithNewRegisters(inst->arena);
  first->SetOpcode(two);
  SCOperand* low = first->SetDstRegSized(0, registers, e.compiler->NewRegister(registers), 8 + status);
  inst->block->InsertBefore(inst, first);
  // The merge takes over the destination of inst, so it must be built before inst gets a register
  // of its own below.
  SCInst* whole = Build(e.compiler, MERGE, To(inst), Part(low, 0, 8));
  inst->SetOpcode(one);
  SCOperand* high = inst->SetDstRegSized(0, registers, e.compiler->NewRegister(registers), 4 + status);
  build::Add(whole, Part(high, 0, 4));
  inst->block->InsertAfter(inst, whole);
  if (!status) return;
  // Each load reports for itself. The OR is nonzero if either of them missed something, and it
  // goes behind the 12 bytes of data, where readers of the whole expect the status.
  SCInst* missing = Build(e.compiler, V_OR_B32, VectorTemp(), Part(low, 8, 4), Part(high, 4, 4));
  inst->block->InsertAfter(inst, missing);
  build::Add(whole, missing);
}

// Both stores read the same data register: the clone its first 8 bytes, inst the 4 bytes that
// begin at 8. Nothing has to be merged, but the order of the two must be kept through the memory
// state.
void SplitStore(Expander& e, SCInst* inst) {
  constexpr uint32_t kData = 2;
  SCInst* first = inst->CloneWithNewRegisters(inst->arena);
  first->SetOpcode(BUFFER_STORE_DWORDX2);
  first->SetSrcSize(kData, 8);
  inst->block->InsertBefore(inst, first);
  inst->SetOpcode(BUFFER_STORE_DWORD);
  inst->SetSrcSize(kData, 4);
  inst->SetSrcSublocField(kData, inst->src(kData).subloc + 8);
  // The clone still reads the old state, and inst now reads the one that the clone leaves. Without
  // this link nothing would tell later passes that the stores follow each other.
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {       // the second one follows the first
    SCOperand* state = inst->GetSrc(i);
    if (!state || !state->IsSpecialRegKind() || !first->GetDst()) continue;
    inst->SetSrc(i, first->GetDst());
    break;
  }
}

}  // namespace

// The descriptor is loaded before the opcode is tested, because accesses that the chip has need it
// too. Doing it before a split also lets the clone share it.
void ExpandBufferAccess(Expander& e, SCInst* inst) {
  LoadDescriptor(e, inst, inst->GetResourceSrcIndex(), inst->GetResourceTableSrcIndex(), 16);
  if (e.target->HasHardwareOpcode(inst->opcode, false)) return;
  if (inst->opcode == BUFFER_LOAD_DWORDX3) SplitLoad(e, inst, BUFFER_LOAD_DWORDX2, BUFFER_LOAD_DWORD, kind::VectorTemp);
  else if (inst->opcode == BUFFER_STORE_DWORDX3) SplitStore(e, inst);
  else return;
  MoveAddress(e, inst, 8);
}

// Scalars are loaded in powers of two.
void ExpandScalarLoad(Expander& e, SCInst* inst) {
  // Accesses that count bytes take the stride for more than it is.
  if (inst->opcode != S_LOAD_DWORD && e.target->UsesByteRecordCount() &&
      e.compiler->IsSwitchOn(Switch::ScalarMemRangeCheck))
    inst->PatchSourceDword(0, 1, 16, 0x3FFF0000, 0, nullptr);
  // Both halves keep the opcode, since the size of a scalar load follows from its destination,
  // which SplitLoad sets to 8 and 4 bytes.
  if (!inst->GetDst() || inst->GetDst()->Dwords() != 3) return;
  SplitLoad(e, inst, inst->opcode, inst->opcode, kind::ScalarTemp);
  constexpr uint32_t kOffset = 1;
  // An immediate offset of 16 just becomes 24. One in a register needs an addition, which e.Insert
  // places between the two loads, ahead of the second.
  if (inst->GetSrc(kOffset)->IsImm()) inst->SetSrcImm(kOffset, inst->GetSrc(kOffset)->immLow + 8);
  else inst->SetSrc(kOffset, e.list.Append(S_ADD_U32, ScalarTemp(), SrcOf(inst, kOffset), 8)->GetDst());
  e.Insert(inst);
}

// The first lane adds for all; each lane's result is what it would have found, had they come one by one.
void ExpandAppend(Expander& e, SCInst* inst) {
  // With four running lanes that add 1 each to a counter of 10, `before` is 0 to 3 and `all` is 4.
  // The atomic finds 10, and the lanes get 10 to 13. BUFFER_CONSUME takes `all` off again, so they
  // get 6 to 9.
  SCCFG* cfg = e.compiler->cfg;
  const bool consumes = inst->opcode == BUFFER_CONSUME, returns = inst->GetDst() && inst->GetDst()->IsVectorRegister();
  SCInst* before = e.list.Append(ACTIVE_LANE_INDEX, VectorTemp());
  SCInst* count = e.list.Append(ACTIVE_LANE_COUNT, ScalarTemp());
  Part each(inst->GetSrc(2), inst->src(2).subloc, 4);  // the same for all lanes
  // The scalar multiplication can't read a vector register, and any running lane will do as the
  // lanes agree.
  if (each.operand->IsVectorRegister())
    each = Part(e.list.Append(V_READFIRSTLANE_B32, ScalarTemp(), each), 0, 4);
  SCInst* all = e.list.Append(S_MUL_I32, ScalarTemp(), count, each);
  SCInst* mine = e.list.Append(V_MUL_LO_U32, VectorTemp(), before, each);
  SCInst* first = Build(e.compiler, V_CMP_I32, MaskTemp(), before, 0, CondEqual);
  // These steps must stand in the block before it is split at inst, as both the condition and the
  // code behind the branch read them.
  e.Insert(inst);
  IfThenElse* once = cfg->CreateIfThenElse(inst->block, inst);
  once->entry->Append(first);
  once->entry->Append(Build(e.compiler, IF_TRUE, first));
  e.changedGraph = true;

  SCInst* atomic = inst->CloneWithNewRegisters(inst->arena);
  atomic->SetOpcode(BUFFER_ATOMIC_U32);
  atomic->As<SCInstMemBuf>()->atomicKind = consumes ? atomic::Sub : atomic::Add;
  atomic->SetSrc(2, all->GetDst());
  once->entry->GetSuccessor(0)->Append(atomic);
  // On the path around the atomic the state is still the old one, so a PHI joins the two. The old
  // one is found as the source of the same register kind as the destination; if there is none, no
  // PHI is made.
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {        // its memory state, seen from either side
    if (inst->GetDst(i) && inst->GetDst(i)->IsVectorRegister()) continue;
    SCOperand* old = nullptr;
    for (const SCSource& source : inst->srcs())
      if (source.opnd && inst->GetDst(i) && source.opnd->kind == inst->GetDst(i)->kind) old = source.opnd;
    if (!old) continue;
    SCInst* state = Build(e.compiler, PHI, To(inst->GetDst(i)), atomic->GetDst(i), old);
    once->exit->Append(state);
  }
  if (returns) {
    // Lanes that skipped the atomic hold 0 here. The first running lane is the one whose `before`
    // was 0, so V_READFIRSTLANE_B32 picks the value that the atomic found.
    SCInst* found = Build(e.compiler, PHI, VectorTemp(), atomic, 0);
    once->exit->Append(found);
    SCInst* base = e.list.Append(V_READFIRSTLANE_B32, ScalarTemp(), found);
    if (consumes) base = e.list.Append(S_SUB_U32, ScalarTemp(), base, all);
    e.list.Append(V_ADD_U32, To(inst), base, mine);
  }
  e.Replace(inst);
}

// Lanes of each four read each other: a pattern has two bits for each lane, the one that it reads.
void ExpandQuadOperation(Expander& e, SCInst* inst) {
  // Lane k has bits 2k and 2k + 1. In 0xF5 lanes 0 and 1 read lane 1 while 2 and 3 read lane 3;
  // with 0xA0 they read lanes 0 and 2. Their difference is the fine derivative along x.
  constexpr uint32_t kWithinFour = 0x8000;
  auto read = [&](uint32_t pattern) {
    return e.list.Append(DS_SWIZZLE_B32, VectorTemp(), SrcOf(inst, 0),
                         Set(&SCInstDataShare::offset0, kWithinFour | pattern));
  };
  // Derivatives along x and y, each coarse (one for all four) and fine. From 5 on, those of halves.
  constexpr uint8_t kMinuends[] = {0x55, 0xF5, 0xAA, 0xEE}, kSubtrahends[] = {0, 0xA0, 0, 0x44};
  constexpr uint8_t kNeighbours[] = {0xB1, 0x4E, 0x1B};      // along x, along y, across
  const uint32_t mode = inst->GetSrc(1)->immLow;
  // Modes 5 to 8 use the same patterns as 1 to 4: mode 6 takes entry 1, like mode 2, but subtracts
  // halves.
  if (mode >= 1 && mode <= 8) {
    SCInst *a = read(kMinuends[(mode - 1) % 4]), *b = read(kSubtrahends[(mode - 1) % 4]);
    e.list.Append(mode < 5 ? V_SUB_F32 : V_SUB_F16, To(inst), a, b);
  } else if (mode >= 9 && mode <= 11) {
    read(kNeighbours[mode - 9])->SetDst(0, inst->GetDst());
  } else if (mode == 12) {                                   // the lane that source 2 names
    // A pattern is fixed in the instruction, while each lane may name another lane here. So all
    // four values are read, and two bits choose. For 2 the lower bit leaves lanes 0 and 2 in the
    // pairs, and the upper bit takes the second pair.
    SCInst *lanes[4], *pairs[2];
    for (uint32_t i = 0; i < 4; ++i) lanes[i] = read(0x55 * i);
    auto bit = [&](uint32_t which) {
      SCInst* set = e.list.Append(V_AND_B32, VectorTemp(), which, SrcOf(inst, 2));
      return e.list.Append(V_CMP_I32, MaskTemp(), set, 0, CondNotEqual);
    };
    SCInst* odd = bit(1);
    for (uint32_t i : {0, 1})
      pairs[i] = e.list.Append(V_CNDMASK_B32, VectorTemp(), lanes[2 * i], lanes[2 * i + 1], odd);
    SCInst* upper = bit(2);
    e.list.Append(V_CNDMASK_B32, To(inst), pairs[0], pairs[1], upper);
  } else {
    e.compiler->FatalError(SCFatalInternal);
  }
  e.Replace(inst);
}

// Fields of a register that says where a wave runs. An id is made of several, from the lowest.
void ExpandHardwareId(Expander& e, SCInst* inst) {
  // A run of bits in the register. The lists below give the lowest part of the id first, which
  // needn't be the order in the register: S_GET_WAVE_ID_IN_CU puts simd below wave.
  struct Field {
    uint8_t offset, width;
  };
  const uint8_t engine = e.target->GetShaderEngineBits();
  const Field wave = {0, 4}, simd = {4, 2}, unit = {8, 4}, array = {12, 1}, shader = {13, engine}, group = {16, 4},
              queue = {24, 3}, state = {27, 3};
  Vector<Field> fields(e.compiler->passArena());
  auto are = [&fields](std::initializer_list<Field> list) { for (Field field : list) fields.PushBack(field); };
  switch (inst->opcode) {
    case S_GET_CU_ID: are({unit, array, shader}); break;
    case S_GET_QUEUE_ID: are({queue}); break;
    case S_GET_SE_ID: are({shader}); break;
    case S_GET_SH_ID: are({array, shader}); break;
    case S_GET_SIMD_ID: are({simd, unit, array, shader}); break;
    case S_GET_STATE_ID: are({state}); break;
    case S_GET_TG_ID: are({group}); break;
    case S_GET_WAVE_ID: are({wave, simd, unit, array, shader}); break;
    case S_GET_WAVE_ID_IN_CU: are({simd, wave}); break;
  }
  constexpr uint32_t kWaveRegister = 4;
  SCInst* id = nullptr;
  uint32_t width = 0;
  // For S_GET_WAVE_ID, wave and simd are read as 6 bits at offset 0. Then unit, array and shader
  // follow as one run at offset 8. As bits starts at 0, the inner loop takes at least one field
  // each time.
  for (uint32_t i = 0; i < fields.size();) {
    uint32_t bits = 0;                                       // neighbours are read at once
    const uint32_t offset = fields[i].offset;
    for (; i < fields.size() && fields[i].offset == offset + bits; ++i) bits += fields[i].width;
    // The operand holds the number of bits less one from bit 11, the offset from bit 6, and the
    // register below. Six bits at offset 0 give 5 << 11 | 4, which is 0x2804.
    SCInst* part = e.list.Append(S_GETREG_B32, ScalarTemp(), (bits - 1) << 11 | offset << 6 | kWaveRegister);
    if (!id) id = part;
    else if (width <= 4 && e.target->HasHardwareOpcode(S_LSHL1_ADD_U32, false))
      id = e.list.Append(S_LSHL1_ADD_U32 + width - 1, ScalarTemp(), part, id);
    else
      id = e.list.Append(S_OR_B32, ScalarTemp(), e.list.Append(S_LSHL_B32, ScalarTemp(), part, width), id);
    width += bits;
  }
  // A new opcode needs a case in the switch above: with no fields id would still be null here.
  id->SetDst(0, inst->GetDst());
  e.Replace(inst);
}

// Lane `source 1` of source 0. Where that lane doesn't run, and in the lanes of source 3, it is source 2.
void ExpandReceiveLane(Expander& e, SCInst* inst) {
  // Works in two stages. First the choice between the received value and source 2 moves into a
  // V_CNDMASK_B32 behind inst, and inst writes a temporary instead. Then inst itself is replaced
  // by a plain exchange, for which To(inst) is that temporary. `done` keeps the first stage from
  // being applied twice.
  SCInstVectorOp3ReceiveLane* receive = inst->As<SCInstVectorOp3ReceiveLane>();
  // An immediate 0 as source 3 names no lanes, so it counts as absent.
  const bool keeps = inst->GetSrcCount() > 3 && !(inst->GetSrc(3)->IsImm() && !inst->GetSrc(3)->imm);
  if (!receive->done && (keeps || !receive->noLaneTest)) {
    receive->done = 1;
    SCOperand* result = inst->GetDst();
    SCInst* taken =
        receive->noLaneTest ? nullptr : Build(e.compiler, LANE_ACTIVE, MaskTemp(), VectorTemp(2), SrcOf(inst, 1));
    if (taken) inst->block->InsertBefore(inst, taken);
    SCInst* select = Build(e.compiler, V_CNDMASK_B32, To(result));
    SCOperand* received = inst->SetDstRegSized(0, kind::VectorTemp, e.compiler->NewRegister(kind::VectorTemp), 4);
    select->CopySrcFrom(0, 2, inst);
    select->SetSrc(1, received);
    if (keeps) {
      SCInst* takes = taken ? Build(e.compiler, LANEMASK_ANDN2, MaskTemp(), taken, SrcOf(inst, 3))
                            : Build(e.compiler, LANEMASK_NOT, MaskTemp(), SrcOf(inst, 3));
      inst->block->InsertBefore(inst, takes);
      taken = takes;
    }
    // `taken` can't be null here: without a lane test this branch is entered only if `keeps`
    // holds, and then the mask was just made from source 3.
    select->SetSrc(2, taken->GetDst());
    inst->block->InsertAfter(inst, select);
  }
  const SCOperand *value = inst->GetSrc(0), *lane = inst->GetSrc(1);
  if (!value->IsVectorRegister()) {                          // the same in all lanes
    e.list.Append(V_MOV_B32, To(inst), SrcOf(inst, 0));
  } else if (lane->IsVectorRegister() && e.target->HasHardwareOpcode(DS_BPERMUTE_B32, false)) {
    // DS_BPERMUTE_B32 addresses lanes in bytes, so lane 3 becomes 12.
    SCInst* address = e.list.Append(V_LSHLREV_B32, VectorTemp(), 2, SrcOf(inst, 1));
    e.list.Append(DS_BPERMUTE_B32, To(inst), address, SrcOf(inst, 0),
                  Set(&SCInstDataShareAtomic::fromAll, receive->noLaneTest));
  } else {
    // V_READLANE_B32 takes one lane number for the whole wave. If the number differs between
    // lanes, a loop runs the read once for each distinct number.
    if (lane->IsVectorRegister()) e.changedGraph |= e.compiler->cfg->CreateWaterfallLoop(inst, inst, 1);
    SCInst* read = e.list.Append(V_READLANE_B32, ScalarTemp(), SrcOf(inst, 0), SrcOf(inst, 1));
    e.list.Append(V_MOV_B32, To(inst), read)->flags |= SCFlagCrossLane;
  }
  e.Replace(inst);
}

}  // namespace sc
