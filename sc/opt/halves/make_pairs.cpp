// Pairs that stand side by side become code.
//
//     v3 = V_ADD_F16 v1, v5                       v7 = V_PACK_B32_F16 v5, v6
//     v4 = V_ADD_F16 v2, v6               →       v8 = V_PK_ADD_F16 v9[0:2], v9[2:2], v7[0:2], v7[2:2]
//
// where v1 and v2 were made by another pair, v9. Their readers take the halves of v8.
// One that needs 32 bits gets a copy.
#include "sc/core/build.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/opt/halves/op_packing.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

// RedirectUses moves the readers that pass here to either half, so a kind of reader let in here
// needs its own handling there.
bool ReadsHalf(const SCUse& use) {
  const SCInst* reader = use.inst;
  const uint32_t i = use.srcIndex;
  const SCSource& source = reader->src(i);
  if (source.subloc || source.size < 2 || source.size > 4) return false;
  // A store qualifies through its data, not through an address, and needs an opcode for upper
  // halves, because RedirectUses may have to switch to it.
  if (reader->IsStore() && UpperHalfForm(reader) != NONE)
    return i == (reader->IsDataShare() ? 1 : 2) && !reader->compiler()->IsSwitchOn(Switch::NoD16Hi);
  if (!reader->IsVectorAlu() || reader->IsDpp()) return false;
  // A tied source has to stay in the register of the result, and a source behind the real
  // operands, such as the one FillHighHalf appends, stands for a register that is partly kept.
  // Neither may move to another half.
  if (int32_t(i) == reader->GetTiedSrcIndex() || i >= reader->GetNumSrcOperands()) return false;
  if (reader->opcode != V_PERM_B32) return reader->GetSrcSizeLimit(i) == 2 || (reader->IsMix() && source.size == 2);
  if (i == 2 || source.size != 4 || !reader->GetSrc(2)->IsImm()) return false;
  // Selector bytes 0 to 3 pick from operand 1, 4 to 7 from operand 0, and 8 to 11 repeat a sign.
  // So 0x05040100 passes for both operands, while 0x07060100 fails for operand 0 at byte 06, which
  // lies in its upper half. Signs are refused, since adding to the selector wouldn't move them
  // correctly.
  for (uint32_t shift = 0, first = i ? 0 : 4; shift < 32; shift += 8) {
    const uint32_t byte = reader->GetSrc(2)->immLow >> shift & 0xFF;
    if ((byte & 0xFC) == first ? byte & 2 : byte >= 8 && byte < 12) return false;
  }
  return true;
}

bool HasOnlyHalfUses(const SCInst* inst) {
  for (const SCUse& use : inst->GetDst()->uses)
    if (!ReadsHalf(use)) return false;
  // A value that nobody reads gives false, so nothing is paired for its sake.
  return inst->HasReaders();
}

uint32_t UpperHalfForm(const SCInst* inst) {
  const SCInstDataShare* share = inst->As<SCInstDataShare>();
  if (share && share->gds) return NONE;
  switch (inst->opcode) {
    case BUFFER_LOAD_FORMAT_D16_X: return BUFFER_LOAD_FORMAT_D16_HI_X;
    case BUFFER_LOAD_SBYTE: return BUFFER_LOAD_SBYTE_D16_HI;
    case BUFFER_LOAD_UBYTE: return BUFFER_LOAD_UBYTE_D16_HI;
    // Signed and unsigned words share an opcode: 16 bits fill the half, and nothing is left to
    // extend. Bytes are still extended to 16 bits, so theirs stay apart.
    case BUFFER_LOAD_USHORT:
    case BUFFER_LOAD_SSHORT: return BUFFER_LOAD_SHORT_D16_HI;
    case DS_READ_I8: return DS_READ_I8_D16_HI;
    case DS_READ_U8: return DS_READ_U8_D16_HI;
    case DS_READ_U16:
    case DS_READ_I16: return DS_READ_U16_D16_HI;
    case FLAT_LOAD_SBYTE: return FLAT_LOAD_SBYTE_D16_HI;
    case FLAT_LOAD_UBYTE: return FLAT_LOAD_UBYTE_D16_HI;
    case FLAT_LOAD_USHORT:
    case FLAT_LOAD_SSHORT: return FLAT_LOAD_SHORT_D16_HI;
    case GLOBAL_LOAD_SBYTE: return GLOBAL_LOAD_SBYTE_D16_HI;
    case GLOBAL_LOAD_UBYTE: return GLOBAL_LOAD_UBYTE_D16_HI;
    case GLOBAL_LOAD_USHORT:
    case GLOBAL_LOAD_SSHORT: return GLOBAL_LOAD_SHORT_D16_HI;
    case SCRATCH_LOAD_SBYTE: return SCRATCH_LOAD_SBYTE_D16_HI;
    case SCRATCH_LOAD_UBYTE: return SCRATCH_LOAD_UBYTE_D16_HI;
    case SCRATCH_LOAD_USHORT:
    case SCRATCH_LOAD_SSHORT: return SCRATCH_LOAD_SHORT_D16_HI;
    case BUFFER_STORE_FORMAT_D16_X: return BUFFER_STORE_FORMAT_D16_HI_X;
    case BUFFER_STORE_BYTE: return BUFFER_STORE_BYTE_D16_HI;
    case DS_WRITE_B8: return DS_WRITE_B8_D16_HI;
    case FLAT_STORE_BYTE: return FLAT_STORE_BYTE_D16_HI;
    case GLOBAL_STORE_BYTE: return GLOBAL_STORE_BYTE_D16_HI;
    case SCRATCH_STORE_BYTE: return SCRATCH_STORE_BYTE_D16_HI;
    case BUFFER_STORE_SHORT: return BUFFER_STORE_SHORT_D16_HI;
    case DS_WRITE_B16: return DS_WRITE_B16_D16_HI;
    case FLAT_STORE_SHORT: return FLAT_STORE_SHORT_D16_HI;
    case GLOBAL_STORE_SHORT: return GLOBAL_STORE_SHORT_D16_HI;
    case SCRATCH_STORE_SHORT: return SCRATCH_STORE_SHORT_D16_HI;
  }
  return NONE;
}

// Sources alternate: 2 * k is operand k of the lower half, 2 * k + 1 that of the upper one. An
// addition gets low's src 0, high's src 0, low's src 1, high's src 1. JoinOperands relies on this
// order. The caller inserts the result.
SCInst* CreatePackedInst(const SCInst* low, const SCInst* high) {
  Compiler* compiler = low->compiler();
  const uint32_t opcode = compiler->targetInfo->Get32BitOpcode(low->opcode, true);
  SCInst* both = SCInst::CreateWithVectorTemp(compiler, opcode);
  const uint32_t count = low->GetNumSrcOperands();
  for (uint32_t i = 0; i < 2 * count; ++i) {
    const SCInst* from = i % 2 ? high : low;
    const SCSource& source = from->src(i / 2);
    if (source.opnd->IsImm()) both->SetSrcImm16(i, source.opnd->immLow);
    else both->SetSrcFull(i, source.opnd, source.subloc, 2);
    // The packed form of a reversed subtraction is an addition.
    both->SetSrcNeg(i, from->GetSrcNeg(i / 2) != (low->opcode == V_SUBREV_F16 && i < 2));
  }
  // Clamp and modes come from `low` alone, so both instructions must agree in them.
  both->CopyModifiers(low->AsVectorAlu());
  both->origin = low->origin;
  return both;
}

SCInst* SCOpPacking::CreateConversionInst(const SCInst* low, const SCInst* high) {
  SCInst* both = Build(compiler_, V_CVT_PKRTZ_F16_F32, VectorTemp(), SrcOf(low, 0), SrcOf(high, 0));
  both->CopyModifiers(low->AsVectorAlu());
  both->origin = low->origin;
  return both;
}

// The second one writes behind the first, into the same register.
void SCOpPacking::FillHighHalf(SCInst* low, SCInst* high) {
  // Memory instructions have opcodes of their own for the upper half; arithmetic gets there by the
  // destination's byte and width below.
  if (!high->IsVectorAlu()) high->SetOpcode(UpperHalfForm(high));
  // The appended source is the register with the lower half. It keeps `low` alive and says that
  // the write replaces just a part of that value.
  const uint32_t kept = high->IsVectorAlu() ? high->GetNumSrcOperands() : high->GetSrcCount();
  high->dstByte = high->dstWidth = 2;
  high->SetSrc(kept, low->GetDst());
}

// Readers that ReadsHalf refuses stay with `old`; ApplyPairs has CopyHalf serve them. `both` may
// be the result of `old` itself, when it becomes the upper half.
void RedirectUses(SCInst* old, SCOperand* both, bool high) {
  const uint32_t byte = high ? 2 : 0;
  const SCOperand* value = old->GetDst();
  for (uint32_t i = 0; i < value->uses.size();) {
    // A copy, because setting the source changes the list that this entry is in.
    const SCUse use = value->uses[i];
    if (!ReadsHalf(use)) {
      ++i;
      continue;
    }
    if (use.inst->opcode == V_PERM_B32) {
      // Each selector byte that picks from this operand moves up by `byte`. For operand 1 and the
      // upper half, 0x05040100 becomes 0x05040302; the bytes of operand 0 stay.
      const uint32_t first = use.srcIndex ? 0 : 4;
      uint32_t selector = use.inst->GetSrc(2)->immLow;
      for (uint32_t shift = 0; shift < 32; shift += 8)
        if ((selector >> shift & 0xFC) == first) selector += byte << shift;
      use.inst->SetSrcImm(2, selector);
      use.inst->SetSrcFull(use.srcIndex, both, 0, 4);
    } else if (use.inst->IsStore()) {
      // The opcode for upper halves picks the half by itself, so the store is given the whole
      // register from byte 0.
      if (high) use.inst->SetOpcode(UpperHalfForm(use.inst));
      use.inst->SetSrcFull(use.srcIndex, both, 0, high ? 4 : 2);
    } else {
      // Packed and mixed instructions choose a half for each source on their own; others need the
      // source marked as extended to read bytes 2 and 3.
      const bool picks = use.inst->Is<SCInstVectorOp3Packed>() || use.inst->IsMix();
      use.inst->SetSrcFull(use.srcIndex, both, byte, 2, high && !picks);
    }
    // A use that went to another register has left the list, and index i holds a different one. In
    // the same register it is still listed and must be stepped over.
    i += both == value;
  }
}

// Readers of 32 bits go on as before.
void SCOpPacking::CopyHalf(SCInst* old, SCInst* both, bool high) {
  if (!old->HasReaders()) return;
  // The copy writes the old destination, so the remaining readers needn't change. PairOf
  // recognizes exactly this form: a change here has to be made there, too.
  SCInst* copy = Build(compiler_, V_MOV_B32, To(old), Part(both, high ? 2 : 0, 2));
  copy->SetSrcExtend(0, 1);
  both->block->InsertAfter(both, copy);
}

// Two that no instruction can hold go into a register, once.
void SCOpPacking::JoinConstants(SCInst* packed, uint32_t i) {
  // Equal halves that are an inline constant fit into the instruction. Otherwise, 0x3C00 and
  // 0x4000 become one move of 0x40003C00.
  const uint32_t low = packed->GetSrc(i)->immLow & 0xFFFF, high = packed->GetSrc(i + 1)->immLow & 0xFFFF;
  if (low == high && compiler_->targetInfo->IsInlineConstant16(low)) return;
  SCOperand* joined = nullptr;
  // Entries for constants have no `low` operand and hold the 32-bit value in `plan`.
  for (const Join& join : made_)
    if (!join.low && join.plan == (low | high << 16)) joined = join.joined;
  if (!joined) {
    SCInst* move = Build(compiler_, S_MOV_B32, ScalarTemp(), low | high << 16);
    packed->block->InsertBefore(packed, move);
    joined = move->GetDst();
    made_.PushBack({nullptr, nullptr, 0, 0, low | high << 16, joined});
  }
  for (uint32_t half : {0, 1}) packed->SetSrcFull(i + half, joined, 2 * half, 2);
}

// An operand whose halves lie in two registers gets one of its own.
// Later instructions that want the same read that, too.
void SCOpPacking::JoinOperands(SCInst* packed) {
  for (uint32_t i = 0; i < packed->GetSrcCount(); i += 2) {
    // Copies, not references: after JoinConstants they still show the immediates, so that the next
    // check skips this operand.
    const SCSource low = packed->src(i), high = packed->src(i + 1);
    if (low.opnd->IsImm() && high.opnd->IsImm()) JoinConstants(packed, i);
    if (low.opnd->IsImm() || high.opnd->IsImm() || LieTogether(low, high)) continue;
    SCOperand* joined = nullptr;
    for (const Join& join : made_)
      if (join.low == low.opnd && join.high == high.opnd && join.lowByte == low.subloc && join.highByte == high.subloc)
        joined = join.joined;
    if (!joined) {
      SCInst* join;
      if (packed->row().srcType == SCTypeFloat) {
        join = Build(compiler_, V_PACK_B32_F16, VectorTemp(), Part(low), Part(high));
        // What the reader flushes may be flushed before.
        const bool keeps = DenormModeAllows(packed->AsVectorAlu()->denormMode, DenormSourcesKept);
        join->AsVectorAlu()->denormMode = keeps ? DenormKeepAll : DenormAny;
      } else {
        // Operand 1 of the permute gives the lower half, operand 0 the upper one. If `low` lies at
        // byte 6 and `high` at byte 0, the operands are read from bytes 4 and 0, and the selector
        // is 0x05040302.
        const uint32_t selector = (low.subloc & 2 ? 0x0302 : 0x0100) | (high.subloc & 2 ? 0x0706 : 0x0504) << 16;
        join = Build(compiler_, V_PERM_B32, VectorTemp(), Part(high.opnd, high.subloc & ~3u, 4),
                     Part(low.opnd, low.subloc & ~3u, 4), selector);
      }
      join->origin = packed->origin;
      packed->block->InsertBefore(packed, join);
      joined = join->GetDst();
      made_.PushBack({low.opnd, high.opnd, low.subloc, high.subloc, 0, joined});
    }
    for (uint32_t half : {0, 1}) packed->SetSrcFull(i + half, joined, 2 * half, 2);
  }
}

// Packing as floats may also flush denormal halves, so its mode has to agree with keeping them; a
// permute just moves bytes.
bool KeepsHalves(const SCInst* pack) {
  const SCInstVectorAlu* alu = pack->AsVectorAlu();
  return !(alu->srcNeg | alu->srcAbs) && !alu->clamp && !alu->resultExtend && pack->dstWidth == 4 &&
         (pack->opcode != V_PACK_B32_F16 || DenormModeAllows(DenormKeepAll, alu->denormMode));
}

bool RemoveHalfCombiner(SCInst* inst) {
  if (inst->opcode != V_PERM_B32 && inst->opcode != V_PACK_B32_F16) return false;
  const SCSource a = inst->src(0), b = inst->src(1);
  // Everything is checked before the first reader changes, so false leaves the code as it was.
  if (a.opnd != b.opnd || !a.opnd->IsVectorRegister() || a.subloc % 4 || inst->flags & SCFlagKeep) return false;
  if (!KeepsHalves(inst)) return false;
  if (inst->opcode == V_PERM_B32) {
    const SCOperand* selector = inst->GetSrc(2);
    // Both operands are the same register, so bit 2 of a selector byte, which chooses between
    // them, doesn't matter: 0x07060100 counts as 0x03020100, the bytes in their places.
    if (!selector->IsImm() || (selector->immLow & 0xFBFBFBFB) != 0x03020100 || a.size != 4 || b.size != 4 ||
        b.subloc != a.subloc)
      return false;
  } else if (b.subloc != a.subloc + 2) {
    return false;
  }
  SCOperand* old = inst->GetDst();
  if (a.opnd->size != 4)  // phis read whole values
    for (const SCUse& use : old->uses)
      if (use.inst->IsPhi()) return false;
  // Places add up: if the halves lie at byte 4 of a wider register, a reader of byte 2 now reads
  // byte 6. Each change takes a use from the list, until it is empty.
  while (!old->uses.empty()) {
    const SCUse use = old->uses[0];
    const SCSource source = use.inst->src(use.srcIndex);
    use.inst->SetSrcFull(use.srcIndex, a.opnd, a.subloc + source.subloc, source.size,
                         use.inst->GetSrcExtend(use.srcIndex));
  }
  inst->Remove();
  return true;
}

// Expects the two of a pair to be in order already, with `low` in front. First all pairs are
// written, then operands are joined, because only then is it settled which register each half lies
// in.
void SCOpPacking::ApplyPairs(SCInst* first, SCInst* end) {
  for (const Node& node : nodes_) {
    if (node.partner == kNone || node.isHigh) continue;
    SCInst *low = node.inst, *high = nodes_[node.partner].inst;
    if (node.kind == PairKind::HighHalf || node.kind == PairKind::HalfLoad) {
      // The upper half goes first. Readers of `low` that had already moved to this register would
      // otherwise be taken for readers of `high` and sent to the upper half as well.
      RedirectUses(high, high->GetDst(), true);
      RedirectUses(low, high->GetDst(), false);
      FillHighHalf(low, high);
      continue;
    }
    SCInst* both = node.kind == PairKind::Packed ? CreatePackedInst(low, high) : CreateConversionInst(low, high);
    block_->InsertAfter(high, both);
    RedirectUses(low, both->GetDst(), false);
    RedirectUses(high, both->GetDst(), true);
    CopyHalf(high, both, true);
    CopyHalf(low, both, false);
    // `low` is about to go, and the walk below needs a start that still exists.
    if (first == low) first = both;
    low->Remove();
    high->Remove();
  }
  made_.Clear();
  for (SCInst *inst = first, *next; inst != end; inst = next) {
    next = inst->GetNextInst();
    // Combiners that have become needless go first, so packed instructions behind them read the
    // pair directly and may need no join.
    if (!RemoveHalfCombiner(inst) && inst->Is<SCInstVectorOp3Packed>()) JoinOperands(inst);
  }
}

// ---- Phis

namespace {

// The pair of whose result `source` is a copy of one half, as CopyHalf makes it.
const SCOperand* PairOf(const SCSource& source, uint32_t half) {
  const SCInst* copy = source.opnd->GetDefInst();
  if (!copy || copy->opcode != V_MOV_B32 || copy->src(0).subloc != 2 * half || copy->src(0).size != 2) return nullptr;
  // With any other modifier the copy isn't the bare half, and the phi couldn't take the pair in
  // its place.
  if (copy->GetSrcExtend(0) != 1 || copy->GetSrcNeg(0) || copy->GetSrcAbs(0) || copy->AsVectorAlu()->clamp)
    return nullptr;
  const SCInst* both = copy->GetSrcDefInst(0);
  return both && both->Is<SCInstVectorOp3Packed>() ? copy->GetSrc(0) : nullptr;
}

// False leaves both phis untouched. One predecessor that delivers a pair is enough; for the
// others, the halves are put together.
bool TryPairPhis(Compiler* compiler, SCInst* low, SCInst* high) {
  bool hasPair = false;
  for (uint32_t i = 0; i < low->GetSrcCount(); ++i) {
    const SCOperand* pair = PairOf(low->src(i), 0);
    hasPair |= pair && pair == PairOf(high->src(i), 1);
    for (const SCInst* phi : {low, high})
      if (!phi->GetSrc(i)->IsImm() && !phi->GetSrc(i)->IsVectorRegister()) return false;
  }
  // Phis don't count as readers of halves, so a phi that feeds another one, or itself, is refused.
  // Hence no reader is left behind when the two are removed.
  if (!hasPair || !HasOnlyHalfUses(low) || !HasOnlyHalfUses(high)) return false;
  SCInst* both = SCInst::CreateWithVectorTemp(compiler, PHI);
  both->origin = low->origin;
  for (uint32_t i = 0; i < low->GetSrcCount(); ++i) {
    const SCSource &a = low->src(i), &b = high->src(i);
    const SCOperand* pair = PairOf(a, 0);
    if (pair && pair == PairOf(b, 1)) {
      both->SetSrc(i, const_cast<SCOperand*>(pair));
    } else if (a.opnd->IsImm() && b.opnd->IsImm()) {
      both->SetSrcImm(i, (a.opnd->immLow & 0xFFFF) | b.opnd->immLow << 16);
    } else {
      constexpr uint32_t kLowHalves = 0x05040100;
      // The joining belongs at the predecessor's end, since the phi wants the value ready when
      // control arrives. `a` is operand 1 and gives bytes 0 and 1, `b` is operand 0 and gives 4
      // and 5.
      SCInst* join = Build(compiler, V_PERM_B32, VectorTemp(), Part(b), Part(a), kLowHalves);
      low->block->GetPredecessor(i)->InsertBeforeTerminators(join);
      both->SetSrc(i, join->GetDst());
    }
  }
  low->block->InsertBefore(low, both);
  RedirectUses(low, both->GetDst(), false);
  RedirectUses(high, both->GetDst(), true);
  for (SCInst* phi : {low, high}) {
    for (uint32_t i = 0; i < phi->GetSrcCount(); ++i) {
      SCInst* copy = phi->GetSrcDefInst(i);
      // The single use is this phi, which goes next. A copy with further readers stays.
      if (PairOf(phi->src(i), phi == high) && copy->GetDst()->uses.size() == 1) copy->Remove();
    }
    phi->Remove();
  }
  // What joined the two in front of their readers.
  for (uint32_t i = 0; i < both->GetDst()->uses.size();)
    i = RemoveHalfCombiner(both->GetDst()->uses[i].inst) ? 0 : i + 1;
  return true;
}

}  // namespace

void PairPhis(Compiler* compiler) {
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst *low = block->GetFirstInst(), *next; low && low->IsPhi(); low = next) {
      next = low->GetNextInst();
      if (low->GetDst()->kind != kind::VectorTemp || low->GetDst()->size != 4) continue;
      for (uint32_t i = 0; i < low->GetSrcCount(); ++i) {
        const SCOperand* pair = PairOf(low->src(i), 0);
        if (!pair) continue;
        SCInst* high = nullptr;
        // From the pair, look for the copy of its upper half, and from there for a phi of this
        // block that receives it from the same predecessor.
        for (const SCUse& copy : pair->uses)
          if (copy.inst->opcode == V_MOV_B32 && copy.inst->src(0).subloc == 2)
            for (const SCUse& use : copy.inst->GetDst()->uses)
              if (use.inst->IsPhi() && use.inst->block == block && use.srcIndex == i) high = use.inst;
        if (!high || high == low) continue;
        // `high` is removed if the pairing succeeds, so the walk must not continue there. If it
        // fails, `next` is set back and `high` gets its own turn.
        if (high == next) next = high->GetNextInst();
        if (TryPairPhis(compiler, low, high)) break;
        next = low->GetNextInst();
      }
    }
}

}  // namespace sc
