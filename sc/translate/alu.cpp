// Arithmetic: one machine instruction for each channel, or one for the whole when a value has 64 bits.
#include "sc/core/shader_info.h"
#include "sc/translate/translator.h"

namespace sc {

namespace {

// Logic on the outcomes of compares needs no values.
uint32_t MaskLogicOf(uint32_t opcode) {
  switch (opcode) {
    case IrAndInt: return op::LANEMASK_AND;
    case IrOrInt: return op::LANEMASK_OR;
    case IrXorInt: return op::LANEMASK_XOR;
    case IrNotInt: return op::LANEMASK_NOT;
  }
  // Arithmetic takes this as the sign that the operation has no form on masks.
  return op::NONE;
}

}  // namespace

void IRTranslator::Arithmetic(IRInst* inst) {
  const OpcodeInfo* info = inst->opInfo;
  const uint32_t opcode = inst->opcode(), count = info->NumSrcOperands(inst);
  // The order of these tests matters: operations that need their own treatment leave first, and
  // those without a machine opcode go to Bytes, which asks for the alternate one instead.
  if (info->work() >= IrWork::Own) return Wide(inst);
  if (info->isLds()) return DataShare(inst);
  if (info->machineOpcode() == op::NONE || info->machineOpcode() == op::Absent) return Bytes(inst);
  const uint32_t machine = info->ChosenOpcode();
  const uint32_t logic = MaskLogicOf(opcode);

  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    // Decided for each channel by itself: the operation works on masks if all of its operands are
    // results of compares, without modifiers. The AND of two compares becomes LANEMASK_AND; the
    // AND of a compare and a literal stays an operation on values.
    bool masks = logic != op::NONE;
    for (uint32_t i = 1; i <= count && masks; ++i) {
      const Definition definition = FindDefinition(inst, i, c);
      masks = definition.inst && !definition.inst->IsLiteralDefinition() && !inst->GetOperand(i)->flags &&
              ResultOf(definition).opnd->kind == kind::MaskTemp;
    }
    SCInst* made = New(masks ? logic : machine, inst);
    if (machine == op::V_CNDMASK_B32) {      // the old IR names the condition first
      SetSource(made, 0, inst, 2, c);
      SetSource(made, 1, inst, 3, c);
      SetSource(made, 2, inst, 1, c);
    } else {
      for (uint32_t i = 1; i <= count; ++i) SetSource(made, i - 1, inst, i, c);
    }
    // The machine instruction has one source more than the old IR names, and zero fills it. The
    // operands from the IR take 0 to count - 1, so it goes to index count.
    if (opcode == IrFlt32ToFlt16) made->SetSrcImm(count, 0);
    // A mask is as wide as its register kind says and not one dword, so the result is recorded
    // with the operand's own size.
    if (masks) {
      build::Add(made, MaskTemp());
      SetResult(inst, c, made->GetDst(), 0, made->GetDst()->size);
    } else {
      NewResult(made, inst, c);
    }
    if (opcode == IrFlt32ToFlt16Near) made->AsVectorAlu()->roundMode = 1;
    if (opcode == IrFlt32ToFlt16PlusInf) made->AsVectorAlu()->roundMode = 2;
    if (opcode == IrFlt32ToFlt16NegInf) made->AsVectorAlu()->roundMode = 3;
    if (SCInstVectorOp3ReceiveLane* receive = made->As<SCInstVectorOp3ReceiveLane>()) receive->noLaneTest = inst->noLaneTest();
    Place(made);
  }
}

// Four numbers of 8 bits: a channel becomes a byte of the register.
void IRTranslator::Bytes(IRInst* inst) {
  SCInst* made = New(inst->opInfo->alternateOpcode(), inst);
  for (uint32_t i = 1, count = inst->opInfo->NumSrcOperands(inst); i <= count; ++i)
    for (uint32_t c = 0; c < 4; ++c) {
      // Four places belong to each source: channel z of source 2 lands in 4 * 1 + 2 = 6. A channel
      // that isn't written gets a zero, so that the later ones keep their places.
      const uint32_t place = 4 * (i - 1) + c;
      if (!inst->WritesChannel(c)) {
        made->SetSrcImm(place, 0);
        continue;
      }
      SetSource(made, place, inst, i, c);
      // Of a register just one byte is read; an immediate keeps its size.
      if (!made->GetSrc(place)->IsImm()) made->SetSrcSize(place, 1);
    }
  build::Add(made, VectorTemp());
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, made->GetDst(), c, 1);
  Place(made);
}

// The place on a cube's face, twice the major axis, and the face. Source 1 holds z, z, x, y.
void IRTranslator::Cube(IRInst* inst) {
  if (compiler->shaderInfo->GetMinVgprStrategyBit(SCSavePlainCubes)) return CubeByArithmetic(inst);
  // In the order of the channels x to w. CubeByArithmetic has to give its results in the same
  // order, since either may serve the same instruction.
  constexpr uint16_t kOpcodes[] = {op::V_CUBETC_F32, op::V_CUBESC_F32, op::V_CUBEMA_F32, op::V_CUBEID_F32};
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* made = New(kOpcodes[c], inst);
    // The machine wants x, y, z, which stand in channels 2, 3 and 0 of the source.
    SetSource(made, 0, inst, 1, 2);
    SetSource(made, 1, inst, 1, 3);
    SetSource(made, 2, inst, 1, 0);
    NewResult(made, inst, c);
    Place(made);
  }
}

// A place on a cube without the chip's own instructions: of the axis where it lies farthest out, which is the last of
// several, twice the distance; the places along the others; and the face, two for each axis.
void IRTranslator::CubeByArithmetic(IRInst* inst) {
  SCInst* axes[3];
  for (uint32_t i = 0; i < 3; ++i) {
    // Where x, y and z stand in the source. Each is copied once, since several of the instructions
    // below read it.
    constexpr uint32_t kChannels[3] = {2, 3, 0};
    axes[i] = Build(compiler, op::V_MOV_B32, VectorTemp());
    SetSource(axes[i], 0, inst, 1, kChannels[i]);
    Place(axes[i]);
  }
  const auto isFarther = [&](SCInst* a, SCCondition condition, SCInst* b) {
    SCInst* compare = Build(compiler, op::V_CMP_F32, MaskTemp(), a, b, condition);
    // Distances count without their signs, so both sides are compared as absolute values.
    compare->SetSrcAbs(0, true), compare->SetSrcAbs(1, true);
    return Place(compare);
  };
  // V_CNDMASK takes its second source where the mask is set, hence the exchanged order.
  const auto choose = [&](SCInst* mask, const auto& yes, const auto& no) {
    return Emit(op::V_CNDMASK_B32, VectorTemp(), no, yes, mask);
  };
  const auto masks = [&](uint32_t opcode, SCInst* a, SCInst* b) { return Emit(opcode, MaskTemp(), a, b); };
  SCInst *x = axes[0], *y = axes[1], *z = axes[2];
  // The strict compare here and the one with equality below settle ties: z wins over y, and both
  // win over x. For (1, 1, 1) yBeforeZ is false and notX is true, so z is the major axis.
  SCInst* yBeforeZ = isFarther(y, CondGreater, z);
  SCInst* outer = choose(yBeforeZ, y, z);
  SCInst* notX = isFarther(outer, CondGreaterEqual, x);
  SCInst* isY = masks(op::LANEMASK_AND, yBeforeZ, notX);
  SCInst* major = choose(notX, outer, x);
  SCInst* negative = Emit(op::V_CMP_F32, MaskTemp(), major, 0, CondLess);
  // The two axes that are left: across is z for an x face and x otherwise, along is z for a y face
  // and y otherwise.
  SCInst *across = choose(notX, x, z), *along = choose(isY, z, y);
  // Which way s runs: on y faces it is x as it stands; on z faces x is negated when the axis is
  // negative; on x faces z is negated when the axis is positive.
  SCInst* keepsX = masks(op::LANEMASK_OR, masks(op::LANEMASK_XOR, negative, notX), isY);
  SCInst* s = choose(keepsX, across, Negated{across});
  // The mask is set where the axis is negative or isn't y, and there t is negated. So it is z for
  // the positive y face, -z for the negative one, and -y for the other four.
  SCInst* t = choose(masks(op::LANEMASK_ORN2, negative, isY), Negated{along}, along);
  SCInst* axis = choose(notX, choose(isY, 1, 2), 0);
  // Twice the axis, plus one if it is negative. The point (0.2, -0.9, 0.5) has axis 1 and gives
  // face 3, with s = 0.2, t = -0.5 and -1.8 as twice the distance.
  SCInst* face = Emit(op::V_ADD_U32, VectorTemp(), Emit(op::V_LSHL_B32, VectorTemp(), axis, 1), choose(negative, 1, 0));
  SCInst* const results[4] = {t, s, Emit(op::V_ADD_F32, VectorTemp(), major, major),
                              Emit(op::V_CVT_F32_U32, VectorTemp(), face)};
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, results[c]->GetDst());
}

// Two or three or four products of halves, summed up.
void IRTranslator::HalfDotProduct(IRInst* inst) {
  const uint32_t opcode = inst->opcode();
  const uint32_t count = opcode == IrDot4F16 ? 4 : opcode == IrDot3F16 ? 3 : 2;
  SCInst* dot = New(opcode == IrDot4F16 ? op::V_DOT4_F16 : opcode == IrDot3F16 ? op::V_DOT3_F16 : op::V_DOT2_F16, inst);
  // Both sources take as many channels as there are products, from x on.
  for (uint32_t i : {0, 1}) SetSources(dot, i, inst, i + 1, 0, count);
  build::Add(dot, VectorTemp());
  // There is a single sum, and each of the four channels refers to it.
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, dot->GetDst());
  Place(dot);
}

// Values of 64 or 128 bits: as many channels in a row, of sources from x on.
void IRTranslator::Wide(IRInst* inst) {
  SCInst* made = New(inst->opInfo->machineOpcode(), inst);
  // The size that the machine allows decides how many channels are read: 8 bytes take x and y,
  // while 4 bytes or fewer take x alone. A lane mask is one channel, however wide its register is.
  for (uint32_t i = 1, count = inst->opInfo->NumSrcOperands(inst); i <= count; ++i)
    SetSources(made, i - 1, inst, i, 0, made->IsSrcLaneMask(i - 1) ? 1 : std::max(1u, made->GetSrcSizeLimit(i - 1) / 4));
  const int32_t first = FirstUsedChannel(inst->GetDstMask());
  // Nothing is written, so the instruction is dropped before Place.
  if (first < 0) return;
  if (made->HasMaskDst()) {
    NewResult(made, inst, first);
    for (uint32_t c = first + 1; c < 4; ++c) SetResult(inst, c, made->GetDst(), 0, made->GetDst()->size);
  } else {
    const uint32_t dwords = std::max(1u, made->row().dstSize / 4u);
    build::Add(made, VectorTemp(dwords));
    // The dwords repeat over the channels from the first one used. With two dwords and y as the
    // first, y gets bytes 0 to 3, z gets 4 to 7, and w starts again at 0.
    for (uint32_t c = first; c < 4; ++c) SetResult(inst, c, made->GetDst(), 4 * ((c - first) % dwords));
  }
  // The carry is a second result, so it has to be added behind the value.
  if (made->row().writesCarry) build::Add(made, MaskTemp());
  Place(made);
}

// The value stands in places x and y, whatever is written.
// Modifiers are those of the whole: the high word has its sign.
void IRTranslator::Move64(IRInst* inst) {
  if (inst->resultFlags & IrResultClamp) {                   // of the whole value, too
    // Clamping needs both words at once, so a pair is moved whole as soon as one of its halves is
    // written. Both pairs read x and y of the source.
    for (uint32_t c : {0, 2}) {
      if (!inst->WritesChannel(c) && !inst->WritesChannel(c + 1)) continue;
      SCInst* move = New(op::V_MOV_B64, inst);
      SetSources(move, 0, inst, 1, 0, 2);
      build::Add(move, VectorTemp(2));
      for (uint32_t half : {0, 1}) SetResult(inst, c + half, move->GetDst(), 4 * half);
      Place(move);
    }
    return;
  }
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* move = New(op::V_MOV_B32, inst);
    const Definition definition = FindDefinition(inst, 1, c & 1);
    // Channels x and z take the low word, y and w the high one. A low word that is a literal goes
    // in as plain bits, without the modifiers of the operand.
    if (!(c & 1) && definition.inst && definition.inst->TestChannelBit(definition.channel)) {
      move->SetSrcImm(0, definition.inst->GetLiteral(definition.channel).value);
    } else {
      SetSource(move, 0, inst, 1, c & 1);
      // The sign of the whole is the top bit of the high word. Negating the low word too would
      // flip its bit 31: for 1.0 it would turn 0 into 0x80000000 and change the number.
      if (!(c & 1)) move->SetSrcNeg(0, false), move->SetSrcAbs(0, false);
    }
    NewResult(move, inst, c);
    Place(move);
  }
}

// ---- Compares that choose or give numbers

// x compared with 0 chooses source 2 or 3; two values compared choose source 4 or 3.
void IRTranslator::CompareSelect(IRInst* inst) {
  const uint32_t opcode = inst->opcode();
  const bool withZero = opcode == IrCndEFloat || opcode == IrCndGEFloat || opcode == IrCndGTFloat;
  const SCCondition condition = opcode == IrCndEFloat || opcode == IrCmpSelEQ   ? CondEqual
                                : opcode == IrCndGEFloat || opcode == IrCmpSelGE ? CondGreaterEqual
                                : opcode == IrCmpSelNE                           ? CondNotEqual
                                                                                 : CondGreater;
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* compare = New(op::V_CMP_F32, inst);
    SetSource(compare, 0, inst, 1, c);
    if (withZero) compare->SetSrcImm(1, 0); else SetSource(compare, 1, inst, 2, c);
    build::Add(compare, MaskTemp());
    build::Add(compare, condition);
    // Clamp and output modifier are meant for the number that is chosen. The compare gives a mask,
    // so they are left to the select.
    compare->AsVectorAlu()->clamp = compare->AsVectorAlu()->outputModifier = 0;
    Place(compare);
    SCInst* select = New(op::V_CNDMASK_B32, inst);
    // Source 0 is taken where the compare fails, source 1 where it holds. For IrCndGEFloat with x
    // = -1 the compare fails, and the result is source 3.
    SetSource(select, 0, inst, 3, c);
    SetSource(select, 1, inst, withZero ? 2 : 4, c);
    select->SetSrc(2, compare->GetDst());
    NewResult(select, inst, c);
    Place(select);
  }
}

// 1.0 where the comparison holds.
void IRTranslator::CompareToFloat(IRInst* inst) {
  const uint32_t opcode = inst->opcode();
  const SCCondition condition = opcode == IrSetEFloat    ? CondEqual
                                : opcode == IrSetNEFloat ? CondNotEqual
                                : opcode == IrSetGTFloat ? CondGreater
                                                         : CondGreaterEqual;
  constexpr uint32_t kOne = 0x3F800000;
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* compare = New(op::V_CMP_F32, inst);
    SetSource(compare, 0, inst, 1, c);
    SetSource(compare, 1, inst, 2, c);
    build::Add(compare, MaskTemp());
    build::Add(compare, condition);
    Place(compare);
    SCInst* select = New(op::V_CNDMASK_B32, inst);
    // The mask picks between the bits of 0.0 and 1.0; a lane where the compare fails gets 0.0.
    select->SetSrcImm(0, 0);
    select->SetSrcImm(1, kOne);
    select->SetSrc(2, compare->GetDst());
    NewResult(select, inst, c);
    Place(select);
  }
}

// ---- Phis. Of a loop's header, sources come from later blocks: they are set at the end.

void IRTranslator::Phi(IRInst* inst) {
  if (inst->block->IsSubrEntry()) return;    // a parameter: BeginFunction
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* phi = New(op::PHI, inst);
    // Phis must stand together at the start of the block, so this one isn't placed at the current
    // end like other instructions.
    block->InsertAfterPhis(phi);
    if (inst->HasValueDst()) {
      NewResult(phi, inst, c);
    } else {
      NewState(phi, inst);
      // A state isn't split into channels: one phi stands for all of them, and FinishPhi relies on
      // that.
      break;
    }
  }
  if (inst->block->IsLoopHeader()) loopPhis_.PushBack(inst);
  else FinishPhi(inst);
}

// Must run when the blocks that the sources come from are translated; for a loop's header that is
// after the loop's body.
void IRTranslator::FinishPhi(IRInst* inst) {
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* phi = ResultOf({inst, c}).opnd->def;
    // A phi of values is still empty when its channel comes up. One that has sources already is
    // the state that an earlier channel filled, and a second round would set them again.
    if (phi->GetSrcCount()) break;           // one state for all channels
    for (uint32_t i = 1; i <= uint32_t(inst->srcCount); ++i) SetSource(phi, i - 1, inst, i, c);
  }
}

// ---- Lanes

// Behind the value, in front of what the register held before.
static bool HasLiveLanes(const IRInst& inst) { return inst.srcCount > (inst.HasPrevValueOperand() ? 2 : 1); }

// Discarded pixels run on. The first lane is one of the others, as long as there are any.
void IRTranslator::ReadFirstLane(IRInst* inst) {
  SCInst* lane = nullptr;
  if (HasLiveLanes(*inst)) {
    // The mask becomes 64 bits in scalar registers, and the lowest bit that is set names the lane:
    // lanes 2 and 3 alive give 0b1100 and so lane 2. With no bit set the search gives -1.
    SCInst* lanes = Emit(op::S_BALLOT, ScalarTemp(2), LiveLanes(inst));
    lanes->flags |= SCFlagCrossLane;
    lane = Emit(op::S_FF1_I32_B64, ScalarTemp(), lanes);
  }
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* read = New(op::V_READFIRSTLANE_B32, inst);
    SetSource(read, 0, inst, 1, c);
    build::Add(read, ScalarTemp());
    Place(read);
    if (lane) {
      SCInst* live = Emit(op::V_READLANE_B32, ScalarTemp(), SrcOf(read, 0), lane);
      // With lane -1 no lane is alive, and the plain read of the first running lane counts;
      // otherwise the value of the live lane does.
      read = Emit(op::S_CMPSEL_U32_B32, ScalarTemp(), lane, -1, read, live, CondEqual);
    }
    SetResult(inst, c, read->GetDst());
  }
}

// Four lanes in a row are a square: 0 and 1, 2 and 3 lie side by side. Differences along x or y are those of the first
// two lanes or, when fine, of the lane's own row or column.
void IRTranslator::OfQuad(IRInst* inst) {
  // Two bits for each lane of the square tell whose value it gets. lanes(1, 1, 3, 3) is 0xF5:
  // lanes 0 and 1 read lane 1, lanes 2 and 3 read lane 3.
  const auto lanes = [](uint32_t a, uint32_t b, uint32_t c, uint32_t d) { return a | b << 2 | c << 4 | d << 6; };
  const uint32_t opcode = inst->opcode();
  const bool fine = inst->isFine(), isHalf = opcode == IrFlt16Dsx || opcode == IrFlt16Dsy;
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    // The swizzle takes its data from a vector register, and one copy serves all the swizzles of
    // this channel.
    SCInst* own = Build(compiler, op::V_MOV_B32, VectorTemp());
    SetSource(own, 0, inst, 1, c);
    Place(own);
    const auto from = [&](uint32_t places) {
      constexpr uint32_t kQuads = 0x8000;
      SCInst* moved =
          Build(compiler, op::DS_SWIZZLE_B32, VectorTemp(), own, Set(&SCInstDataShare::offset0, kQuads | places));
      if (SCInst* limit = LdsLimit()) build::Add(moved, limit);
      moved->flags |= SCFlagCrossLane;
      return Place(moved);
    };
    const auto difference = [&](uint32_t far, uint32_t near) {
      SCInst *a = from(far), *b = from(near);
      // Only the subtraction is made from the old instruction; the swizzles just carry values
      // between lanes.
      SCInst* made = New(isHalf ? op::V_SUB_F16 : op::V_SUB_F32, inst);
      build::Add(made, VectorTemp()), build::Add(made, a), build::Add(made, b);
      return Place(made);
    };
    SCInst* result;
    switch (opcode) {
      case IrDsx:
      case IrFlt16Dsx:
        // Lane 2 gets lane 3 minus lane 2 when fine, and lane 1 minus lane 0 when not. The plain 0
        // is lanes(0, 0, 0, 0).
        result = fine ? difference(lanes(1, 1, 3, 3), lanes(0, 0, 2, 2)) : difference(lanes(1, 1, 1, 1), 0);
        break;
      case IrDsy:
      case IrFlt16Dsy:
        result = fine ? difference(lanes(2, 3, 2, 3), lanes(0, 1, 0, 1)) : difference(lanes(2, 2, 2, 2), 0);
        break;
      case IrQsx: result = from(lanes(1, 0, 3, 2)); break;
      case IrQsy: result = from(lanes(2, 3, 0, 1)); break;
      case IrQsxy: result = from(lanes(3, 2, 1, 0)); break;
      default: {  // the lane that source 2 names
        uint32_t lane;
        if (inst->GetSrcLiteral(2, c, &lane)) {
          // Multiplying by 0x55 repeats the number in all four places: lane 2 gives 0xAA. Only the
          // two low bits count, so 6 names lane 2 as well.
          result = from(0x55 * (lane & 3));
          break;
        }
        SCInst* wanted = Build(compiler, op::V_AND_B32, VectorTemp(), 3);
        SetSource(wanted, 1, inst, 2, c);
        Place(wanted);
        // A swizzle can't take its lanes from a register, so all four values are fetched. Lane 0
        // is the start, and a match with 1, 2 or 3 replaces it; the AND above leaves no other
        // numbers.
        result = from(0);
        for (uint32_t i = 1; i < 4; ++i) {
          SCInst* other = from(0x55 * i);
          SCInst* isIt = Emit(op::V_CMP_U32, MaskTemp(), i, wanted, CondEqual);
          result = Emit(op::V_CNDMASK_B32, VectorTemp(), result, other, isIt);
        }
      }
    }
    SetResult(inst, c, result->GetDst());
  }
}

void IRTranslator::ReadLane(IRInst* inst) {
  SCInst* read = New(op::V_READLANE_B32, inst);
  SetSource(read, 0, inst, 1, 0);
  SetSource(read, 1, inst, 2, 0);
  // The lane number has to be scalar: one number serves the whole wave.
  if (read->GetSrc(1)->IsVectorRegister()) read->SetSrc(1, Scalar(read->GetSrc(1)));
  build::Add(read, ScalarTemp());
  Place(read);
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, read->GetDst());
}

// Accesses to a register of the whole wave: a lane is written, all are, or the own one is written or read.
void IRTranslator::WaveRegister(IRInst* inst) {
  SCInst* made = New(inst->opInfo->machineOpcode(), inst);
  // Writing a lane takes two operands in front of the state, the others one. For IrGetWV that one
  // is the state itself.
  const uint32_t count = inst->opcode() == IrWriteLane ? 2 : 1;
  for (uint32_t i = 0; i < count; ++i) SetSource(made, i, inst, i + 1, 0);
  made->flags |= SCFlagCrossLane;
  if (inst->opcode() == IrGetWV) {
    if (made->GetSrc(0)->kind != kind::WaveState) compiler->FatalError(SCFatalProgram);
    build::Add(made, VectorTemp());
    for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, made->GetDst());
  } else {
    // A write takes the old state as a source and gives a new one, which keeps accesses to the
    // register in order.
    AddState(made, inst, count + 1);
    NewState(made, inst);
  }
  Place(made);
}

void IRTranslator::ScalarMove(IRInst* inst) {
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    // The copy brings literals and modifiers into a vector register first, so Scalar has a plain
    // register to start from.
    SCInst* value = Build(compiler, op::V_MOV_B32, VectorTemp());
    SetSource(value, 0, inst, 1, c);
    SCInst* move = New(inst->opInfo->machineOpcode(), inst);
    build::Add(move, ScalarTemp());
    build::Add(move, Scalar(Place(value)->GetDst()));
    SetResult(inst, c, Place(move)->GetDst());
  }
}

void IRTranslator::Ballot(IRInst* inst) {
  SCInst* holds = New(op::V_CMP_U32, inst);
  // The constant goes first, which leaves the second source to the value, where a vector register
  // fits the short form.
  holds->SetSrcImm(0, 0);
  SetSource(holds, 1, inst, 1, 0);
  build::Add(holds, MaskTemp());
  build::Add(holds, CondNotEqual);
  Place(holds);
  // Lanes that no longer live must not vote, even if their value isn't zero.
  if (HasLiveLanes(*inst)) holds = Emit(op::S_AND_B64, MaskTemp(), holds, LiveLanes(inst));
  SCInst* lanes = Build(compiler, op::S_BALLOT, ScalarTemp(2), holds);
  lanes->flags |= SCFlagCrossLane;
  SetResults(inst, Place(lanes)->GetDst());
}

void IRTranslator::CountBelow(IRInst* inst) {
  SCInst* count = New(op::V_MBCNT_B64, inst);
  count->AsVectorAlu()->clamp = 0;                      // an integer, and no chip holds it: there are few lanes
  // The mask of lanes has 64 bits and comes from x and y.
  SetSources(count, 0, inst, 1, 0, 2);
  build::Add(count, VectorTemp());
  Place(count);
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, count->GetDst());
}

void IRTranslator::WaveOperation(IRInst* inst) {
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* made = New(inst->opInfo->machineOpcode(), inst);
    const uint32_t dwords = made->row().dstSize == 8 ? 2 : 1;
    // If y alone is written, c goes back from 1 to 0, so that the operation reads the whole pair
    // and not y and z.
    if (dwords == 2) c &= ~1u;  // x and y are a value, z and w another one
    SetSources(made, 0, inst, 1, c, dwords);
    if (HasLiveLanes(*inst)) made->SetSrc(1, LiveLanes(inst));
    if (SCInstVectorWaveReduction* reduction = made->As<SCInstVectorWaveReduction>()) {
      reduction->waveOperation = inst->opInfo->waveOperation();
    } else {
      SCInstVectorWaveScan* scan = made->As<SCInstVectorWaveScan>();
      scan->waveOperation = inst->opInfo->waveOperation();
      scan->inclusive = inst->inclusive();
    }
    // A reduction has one result for the whole wave, so it is scalar; a scan differs from lane to
    // lane.
    build::Add(made, made->IsWaveReduction() ? ScalarTemp(dwords) : VectorTemp(dwords));
    Place(made);
    for (uint32_t d = 0; d < dwords; ++d) SetResult(inst, c + d, made->GetDst(), 4 * d);
    // Steps over the second half of the pair: after x and y, c is 1 and the loop goes on with z.
    // For one dword nothing is skipped.
    c += dwords - 1;
  }
}

}  // namespace sc
