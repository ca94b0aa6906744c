// Arithmetic on integers that the chip has in another form: shifts whose amount comes first, products and sums of 64
// bits in halves, products of numbers of 16 bits as those of 24.
#include "sc/expand/integers.h"

#include "sc/expand/steps.h"

namespace sc {

using namespace op;

namespace {

// Rewrites one integer instruction at a time into steps that the chip has. Each expansion appends
// its steps to e.list, gives the last one the destination of the old instruction, and ends with
// e.Replace. Most of them first ask the target, or look at the clamp, and leave the instruction
// alone if nothing has to change. Wide values are taken apart with Half, the carry travels from
// the lower step to the upper one as a second destination, and MERGE joins the results.
// JoinProductHalves also changes the block outside the list, and the bit operations are built by a
// class on top of Steps.
struct Row {
  uint32_t opcode, other;
};
constexpr Row kReversedShifts[] = {
    {V_ASHR_I16, V_ASHRREV_I16}, {V_ASHR_I32, V_ASHRREV_I32}, {V_ASHR_I64, V_ASHRREV_I64},
    {V_LSHL_B16, V_LSHLREV_B16}, {V_LSHL_B32, V_LSHLREV_B32}, {V_LSHL_B64, V_LSHLREV_B64},
    {V_LSHR_B16, V_LSHRREV_B16}, {V_LSHR_B32, V_LSHRREV_B32}, {V_LSHR_B64, V_LSHRREV_B64},
};
constexpr Row kProducts[] = {
    {V_MUL_I32_I16, V_MUL_I32_I24}, {V_MUL_U32_U16, V_MUL_U32_U24},
    {V_MAD_I32_I16, V_MAD_I32_I24}, {V_MAD_U32_U16, V_MAD_U32_U24},
};

// Gives Absent for an opcode without a row, and callers append the result unchecked, so a new
// opcode sent to ExpandShift or ExpandNarrowProduct needs its row here as well.
template <size_t count>
uint32_t OtherOf(const Row (&rows)[count], uint32_t opcode) {
  for (const Row& row : rows)
    if (row.opcode == opcode) return row.other;
  return Absent;
}

// Whether the upper half of what it reads is 0, by the instruction that computes it.
bool IsLowHalf(const SCSource& source) {
  const SCInst* def = source.opnd->GetDefInst();
  // Only a read of the whole 32-bit result will do: with an offset or another size, the bits
  // tested below would not be the ones that are read.
  if (!def || source.subloc || source.size != 4 || def->dstWidth != 4) return false;
  // -1 stands for "not a constant". As an unsigned number it is huge, so it fails the upper bounds
  // below, and it fails the lower bounds as a signed one.
  const auto constant = [def](uint32_t i) { return def->GetSrc(i)->IsImm() ? int64_t(def->GetSrc(i)->immLow) : -1; };
  switch (def->opcode) {
    case BUFFER_LOAD_UBYTE: case BUFFER_LOAD_USHORT: return true;
    // One mask of at most 0xFFFF is enough, on either side, since AND can't set a bit that the
    // mask lacks.
    case V_AND_B32: case S_AND_B32: return uint64_t(constant(0)) <= 0xFFFF || uint64_t(constant(1)) <= 0xFFFF;
    case V_BFE_U32: return uint64_t(constant(2)) <= 16;
    // A shift by 16 to 31 leaves at most 16 bits. Amounts from 32 on are refused, because the chip
    // takes them modulo 32: 32 would shift by nothing.
    case V_LSHR_B32: case S_LSHR_B32: return constant(1) >= 16 && constant(1) < 32;
    case V_LSHRREV_B32: return constant(0) >= 16 && constant(0) < 32;
  }
  return false;
}

// Counts in steps of 4 bytes from where the source begins, so wider sources work too:
// ExpandSumClamp passes an index up to 3 for a sum of four dwords.
Part Half(const SCInst* inst, uint32_t i, uint32_t half) {
  const SCSource& source = inst->src(i);
  return Part(source.opnd, source.subloc + 4 * half, 4);
}

}  // namespace

void ExpandShift(Expander& e, SCInst* inst) {
  if (e.target->HasHardwareOpcode(inst->opcode, false)) return;
  // Value and amount change places: source 1 becomes source 0 and the other way round.
  SCInst* shift = e.list.Append(OtherOf(kReversedShifts, inst->opcode), To(inst), SrcOf(inst, 1), SrcOf(inst, 0));
  // A constant amount is written again as a plain 32-bit one, from its lower half.
  if (inst->GetSrc(1)->IsImm()) shift->SetSrcImm(0, inst->GetSrc(1)->immLow);
  e.Replace(inst);
}

// A number of 16 bits keeps its value when it is extended to 24, so the 24-bit product is the same
// as long as both factors arrive properly extended. The rest of the function sees to that
// extension.
void ExpandNarrowProduct(Expander& e, SCInst* inst) {
  if (e.target->HasHardwareOpcode(inst->opcode, false)) return;
  const bool isSigned = inst->row().srcType == SCTypeSigned;
  for (uint32_t i : {0, 1})                                  // 16 bits of a signed byte
    if (!isSigned && inst->src(i).size == 1 && inst->GetSrcExtend(i) == 2)
      inst->SetSrcFull(i, e.list.Append(V_MOV_B32, VectorTemp(), SrcOf(inst, i))->GetDst(), 0, 2);
  SCInst* product = e.list.Append(OtherOf(kProducts, inst->opcode), To(inst), SrcOf(inst, 0), SrcOf(inst, 1),
                                  Set(&SCInstVectorAlu::clamp, inst->AsVectorAlu()->clamp));
  // The addend has 32 bits already and is copied as it is; only the factors are narrowed below.
  if (inst->GetSrcCount() > 2) product->CopySrcFrom(2, 2, inst);
  for (uint32_t i : {0, 1}) {
    // The whole register already equals its zero-extended lower half, so the source can stay a
    // plain 32-bit read. This doesn't hold for signed factors, whose bit 15 must be spread.
    if (!isSigned && IsLowHalf(product->src(i))) continue;
    if (!product->GetSrc(i)->IsImm()) {
      const bool isByte = product->src(i).size == 1;         // it has been extended itself
      if (!isByte) product->SetSrcSize(i, 2);
      // 1 extends with zeros and 2 with the sign. A byte keeps its own kind, even a zero-extended
      // one in a signed product; everything else follows the signedness of the product.
      product->SetSrcExtend(i, isByte && product->GetSrcExtend(i) != 2 ? 1 : isSigned ? 2 : 1);
      continue;
    }
    const uint32_t value = product->GetSrc(i)->immLow;
    // Constants are extended here and now: 0xFFFF becomes 0xFFFFFFFF, that is -1, for a signed
    // product and stays 65535 for an unsigned one.
    product->SetSrcImm(i, isSigned ? uint32_t(int16_t(value)) : uint16_t(value));
  }
  e.Replace(inst);
}

// d = (a op b) op c in two steps.
void ExpandTwoInOne(Expander& e, SCInst* inst) {
  // The first operation takes sources 0 and 1, the second its result and source 2. V_LSHL_ADD_U32
  // of 3, 2 and 5 gives (3 << 2) + 5 = 17. The shifts used here take the value first, which fits
  // this order.
  static constexpr struct {
    uint32_t opcode, first, second;
  } kRows[] = {
      {V_ADD3_U32, V_ADD_U32, V_ADD_U32},     {V_ADD_LSHL_U32, V_ADD_U32, V_LSHL_B32},
      {V_AND_OR_B32, V_AND_B32, V_OR_B32},    {V_LSHL_ADD_U32, V_LSHL_B32, V_ADD_U32},
      {V_LSHL_OR_B32, V_LSHL_B32, V_OR_B32},  {V_OR3_B32, V_OR_B32, V_OR_B32},
      {V_XAD_U32, V_XOR_B32, V_ADD_U32},
  };
  if (e.target->HasHardwareOpcode(inst->opcode, false)) return;
  for (const auto& row : kRows) {
    if (row.opcode != inst->opcode) continue;
    SCInst* first = e.list.Append(row.first, VectorTemp(), SrcOf(inst, 0), SrcOf(inst, 1));
    e.list.Append(row.second, To(inst), first, SrcOf(inst, 2));
  }
  e.Replace(inst);
}

// 32 bits times 32, and 64 added.
void ExpandWideMultiplyAdd(Expander& e, SCInst* inst) {
  if (e.target->HasHardwareOpcode(inst->opcode, false)) return;
  auto make = [&](uint32_t opcode, const auto&... parts) { return e.list.Append(opcode, VectorTemp(), parts...); };
  // The lower 32 bits of a product don't depend on the signs, so one opcode serves both kinds;
  // only the upper half has a signed form.
  SCInst* low = make(V_MUL_LO_U32, SrcOf(inst, 0), SrcOf(inst, 1));
  SCInst* high = make(inst->opcode == V_MAD_I64_I32 ? V_MUL_HI_I32 : V_MUL_HI_U32, SrcOf(inst, 0), SrcOf(inst, 1));
  // The carry out of the lower sum must enter the upper one. 0xFFFFFFFF * 2 + 2: the halves are
  // 0xFFFFFFFE and 1, the lower sum is 0 with a carry, the upper one 1 + 0 + 1 = 2.
  low = e.list.Append(V_ADD_CO_U32, VectorTemp(), MaskTemp(), low, Half(inst, 2, 0));
  high = make(V_ADDC_CO_U32, high, Half(inst, 2, 1), low->GetDst(1));
  // The carry out of all 64 bits is that of the upper sum, so it goes to the second destination if
  // the instruction has one.
  if (inst->GetNumDsts() > 1 && inst->GetDst(1)) high->SetDst(1, inst->GetDst(1));
  e.list.Append(MERGE, To(inst), low, high);
  e.Replace(inst);
}

// Where the lower half of the same product is wanted nearby, one instruction has both.
void JoinProductHalves(Expander& e, SCInst* inst) {
  // The signedness comes from the upper half, which depends on it. A lower half of either kind can
  // join.
  const uint32_t both = inst->opcode == V_MUL_HI_I32 ? V_MAD_I64_I32 : V_MAD_U64_U32;
  if (!e.target->HasHardwareOpcode(both, false)) return;
  // The wide instruction gets none of these modifiers, so a product that clamps, extends its
  // result, reads parts of registers or carries one of the two flags can't be replaced by it.
  auto isPlain = [](SCInst* product) {
    const SCInstVectorAlu* alu = product->AsVectorAlu();
    return !alu->clamp && !alu->resultExtend && product->dstWidth == 4 && product->GetNumDsts() == 1 &&
           product->src(0).size == 4 && product->src(1).size == 4 && !(product->flags & (SCFlagCrossLane | SCFlagMasked));
  };
  auto same = [](const SCSource& a, const SCSource& b) {
    if (a.opnd->IsImm()) return b.opnd->IsImm() && a.opnd->immLow == b.opnd->immLow;
    return a.opnd == b.opnd && a.subloc == b.subloc;
  };
  auto isLower = [&](SCInst* other) {
    if (!other || (other->opcode != V_MUL_LO_U32 && other->opcode != V_MUL_LO_I32) || !isPlain(other)) return false;
    // Factors may stand in either order. If the first ones differ, the other product is compared
    // crosswise.
    const bool turned = !same(inst->src(0), other->src(0));
    return same(inst->src(0), other->src(turned)) && same(inst->src(1), other->src(!turned));
  };
  if (!isPlain(inst)) return;
  constexpr uint32_t kNearby = 24;
  SCInst *before = inst, *after = inst, *low = nullptr;
  // Looks in both directions at once, so the nearest match wins, and the earlier one at equal
  // distance. A side that has run out of instructions stays null, which isLower refuses.
  for (uint32_t n = 0; n < kNearby && !low; ++n) {
    before = before ? before->GetPrevInst() : nullptr, after = after ? after->GetNextInst() : nullptr;
    low = isLower(before) ? before : isLower(after) ? after : nullptr;
  }
  if (!low) return;
  SCInst* product = Build(e.compiler, both, VectorTemp(2), MaskTemp(), SrcOf(inst, 0), SrcOf(inst, 1), uint64_t(0));
  product->origin = inst->origin;
  // The wide product must come before both of its readers, so it goes to the earlier of the two
  // places. Its sources are available there, because the product that stood there read the same
  // ones.
  inst->block->InsertBefore(low == before ? low : inst, product);
  SCInst* lower = Build(e.compiler, V_MOV_B32, To(low), Part(product, 0, 4));
  lower->origin = low->origin;
  // The lower half is written where it was computed before, so its readers still find it in time.
  // Only the upper half goes through e.list.
  low->block->InsertBefore(low, lower);
  low->Remove();
  e.list.Append(V_MOV_B32, To(inst), Part(product, 4, 4));
  e.Replace(inst);
}

void ExpandSum64(Expander& e, SCInst* inst) {
  const bool adds = inst->opcode == V_ADD_CO_U64;
  SCInst* low = e.list.Append(adds ? V_ADD_CO_U32 : V_SUB_CO_U32, VectorTemp(), MaskTemp(), Half(inst, 0, 0),
                              Half(inst, 1, 0));
  // The upper halves take the carry or borrow of the lower ones: in 0x100000000 - 1, the lower
  // half is 0xFFFFFFFF with a borrow, and the upper one 1 - 0 - 1 = 0.
  SCInst* high = e.list.Append(adds ? V_ADDC_CO_U32 : V_SUBB_CO_U32, VectorTemp(), Half(inst, 0, 1),
                               Half(inst, 1, 1), low->GetDst(1));
  if (inst->GetNumDsts() > 1 && inst->GetDst(1)) high->SetDst(1, inst->GetDst(1));
  e.list.Append(MERGE, To(inst), low, high);
  e.Replace(inst);
}

// The lower 64 bits. Of a constant, zeros and powers of two need less.
void ExpandProduct64(Expander& e, SCInst* inst) {
  const bool scalar = inst->IsScalar();
  auto make = [&](uint32_t opcode, const auto& a, const auto& b) {
    return e.list.Append(opcode, scalar ? ScalarTemp() : VectorTemp(), a, b);
  };
  const uint32_t multiply = scalar ? S_MUL_I32 : V_MUL_LO_U32, add = scalar ? S_ADD_U32 : V_ADD_U32;
  const SCOperand* factor = inst->GetSrc(1);
  // True for zero and for powers of two, and only source 1 is looked at. A factor of 8 becomes a
  // shift by 3; zero is kept apart, since __builtin_ctzll has no defined result for it.
  if (factor->IsImm() && !(factor->imm & (factor->imm - 1))) {
    if (factor->imm)
      e.list.Append(scalar ? S_LSHL_B64 : V_LSHL_B64, To(inst), SrcOf(inst, 0), __builtin_ctzll(factor->imm));
    else e.list.Append(scalar ? S_MOV_B64 : V_MOV_B64, To(inst), uint64_t(0));
    return e.Replace(inst);
  }

  SCInst *low, *high;
  if (!scalar && e.target->HasHardwareOpcode(V_MAD_U64_U32, false)) {
    SCInst* both = e.list.Append(V_MAD_U64_U32, VectorTemp(2), MaskTemp(), Half(inst, 0, 0), Half(inst, 1, 0), uint64_t(0));
    low = e.list.Append(V_MOV_B32, VectorTemp(), Part(both, 0, 4));
    high = e.list.Append(V_MOV_B32, VectorTemp(), Part(both, 4, 4));
  } else if (low = make(multiply, Half(inst, 0, 0), Half(inst, 1, 0));
             !scalar || e.target->HasHardwareOpcode(S_MUL_HI_U32, false)) {
    high = make(scalar ? S_MUL_HI_U32 : V_MUL_HI_U32, Half(inst, 0, 0), Half(inst, 1, 0));
  } else {                                                   // by halves of 16 bits: no sum has more than 32
    // Schoolbook multiplication for the upper 32 bits. For 0xFFFFFFFF squared, each partial
    // product is 0xFFFE0001, middle is 0xFFFEFFFF and other 0xFFFF0000. The carries are 0xFFFE +
    // 0xFFFF = 0x1FFFD, and the result is 0xFFFFFFFE. Adding both cross products at once would
    // lose a carry.
    SCInst* part[2][2];
    for (uint32_t i : {0, 1})
      part[i][0] = make(S_AND_B32, Half(inst, i, 0), 0xFFFF), part[i][1] = make(S_LSHR_B32, Half(inst, i, 0), 16);
    auto product = [&](uint32_t a, uint32_t b) { return make(S_MUL_I32, part[0][a], part[1][b]); };
    SCInst* middle = make(S_ADD_U32, make(S_LSHR_B32, product(0, 0), 16), product(0, 1));
    SCInst* other = make(S_ADD_U32, make(S_AND_B32, middle, 0xFFFF), product(1, 0));
    SCInst* carries = make(S_ADD_U32, make(S_LSHR_B32, middle, 16), make(S_LSHR_B32, other, 16));
    high = make(S_ADD_U32, product(1, 1), carries);
  }
  for (uint32_t i : {0, 1}) {                                // the upper half of one times the lower half of the other
    // A constant with an empty upper half adds nothing. 0x100000003 * 5: the lower product is 15,
    // and only 1 * 5 goes to the upper half, giving 0x50000000F. The product of both upper halves
    // lies beyond 64 bits and is left out.
    if (inst->GetSrc(i)->IsImm() && !inst->GetSrc(i)->immHigh) continue;
    high = make(add, high, make(multiply, Half(inst, i, 1), Half(inst, 1 - i, 0)));
  }
  e.list.Append(MERGE, To(inst), low, high);
  e.Replace(inst);
}

void ExpandCarry(Expander& e, SCInst* inst) {
  // Only the mask of carries is used, not the sum. V_CNDMASK_B32 takes its second value where the
  // mask is set, so 2 - 3 gives 1 for the borrow.
  SCInst* sum = e.list.Append(inst->opcode == V_CARRY_U32 ? V_ADD_CO_U32 : V_SUB_CO_U32, VectorTemp(), MaskTemp(),
                              SrcOf(inst, 0), SrcOf(inst, 1));
  e.list.Append(V_CNDMASK_B32, To(inst), 0, 1, sum->GetDst(1));
  e.Replace(inst);
}

// Chips that clamp sums of 32 bits don't clamp these products: the whole one tells whether it fits.
void ExpandWideClamp(Expander& e, SCInst* inst) {
  if (!inst->AsVectorAlu()->clamp || inst->CanClampOnChip()) return;
  const bool isSigned = inst->row().srcType == SCTypeSigned, adds = inst->GetNumSrcOperands() > 2;
  auto make = [&e](uint32_t opcode, const auto&... parts) { return e.list.Append(opcode, VectorTemp(), parts...); };
  SCInst* narrow[2];
  // The moves first apply whatever size and extension the sources have; then the lower 24 bits are
  // extended by the kind of the product, as the replaced instruction reads them.
  for (uint32_t i : {0, 1}) narrow[i] = make(isSigned ? V_BFE_I32 : V_BFE_U32, make(V_MOV_B32, SrcOf(inst, i)), 0, 24);
  SCInst* low = make(V_MUL_LO_U32, narrow[0], narrow[1]);
  SCInst* high = make(isSigned ? V_MUL_HI_I32 : V_MUL_HI_U32, narrow[0], narrow[1]);
  if (adds) {
    SCInst* addend = make(V_MOV_B32, SrcOf(inst, 2));
    // The addend is widened to 64 bits, with copies of its sign or with zeros, so that the sum
    // below is exact.
    SCInst* sign = isSigned ? make(V_ASHR_I32, addend, 31) : make(V_MOV_B32, 0);
    low = e.list.Append(V_ADD_CO_U32, VectorTemp(), MaskTemp(), low, addend);
    high = make(V_ADDC_CO_U32, high, sign, low->GetDst(1));
  }
  // The result fits if the upper half only repeats the sign of the lower one, or is 0 when
  // unsigned. Signed 0x7FFFFF * 0x200 is 0xFFFFFE00 with an upper half of 0: the sign of the lower
  // half disagrees, so it is clamped.
  SCInst* fits =
      e.list.Append(V_CMP_I32, MaskTemp(), high, isSigned ? make(V_ASHR_I32, low, 31) : make(V_MOV_B32, 0), CondEqual);
  // The true sign is in the upper half: 0x7FFFFFFF stays for a positive result and turns into
  // 0x80000000 for a negative one.
  SCInst* nearest = isSigned ? make(V_XOR_B32, 0x7FFFFFFF, make(V_ASHR_I32, high, 31)) : make(V_MOV_B32, -1);
  e.list.Append(V_CNDMASK_B32, To(inst), nearest, low, fits);
  e.Replace(inst);
}

// Sums that only later chips clamp. One that is less than what was added to has wrapped.
void ExpandSumClamp(Expander& e, SCInst* inst) {
  if (!inst->AsVectorAlu()->clamp || inst->CanClampOnChip()) return;
  auto make = [&e](uint32_t opcode, const auto&... parts) { return e.list.Append(opcode, VectorTemp(), parts...); };
  // What is added is smaller than the range of the sum, so it wraps at most once, and then the sum
  // is below the addend. With 16 bits, 0xFFF0 + 0x20 gives 0x10, which is less than 0xFFF0, and
  // 0xFFFF is taken.
  auto held = [&](SCInst* part, SCInst* addend, uint32_t most) {
    return make(V_CNDMASK_B32, part, most, e.list.Append(V_CMP_U32, MaskTemp(), part, addend, CondLess));
  };
  const bool isPacked = inst->opcode == V_QSAD_PK_U16_U8 || inst->opcode == V_MQSAD_PK_U16_U8;
  const uint32_t dwords = inst->row().dstSize / 4;
  // The same operation once more, but without the clamp, so that a wrapped sum can be seen.
  SCInst* sum = e.list.Append(inst->opcode, VectorTemp(dwords), SrcOf(inst, 0), SrcOf(inst, 1), SrcOf(inst, 2));
  SCInst* parts[4];
  for (uint32_t i = 0; i < dwords; ++i) {
    SCInst *part = make(V_MOV_B32, Part(sum, 4 * i, 4)), *addend = make(V_MOV_B32, Half(inst, 2, i));
    if (isPacked) {
      // Two sums share a dword here. Each is compared on its own, as a comparison of whole dwords
      // would only tell about the upper one.
      SCInst* low = held(make(V_AND_B32, part, 0xFFFF), make(V_AND_B32, addend, 0xFFFF), 0xFFFF);
      SCInst* high = held(make(V_LSHR_B32, part, 16), make(V_LSHR_B32, addend, 16), 0xFFFF);
      parts[i] = make(V_OR_B32, low, make(V_LSHL_B32, high, 16));
    } else {
      parts[i] = held(part, addend, ~0u);
    }
  }
  if (dwords == 1) parts[0]->SetDst(0, inst->GetDst());
  else if (dwords == 2) e.list.Append(MERGE, To(inst), parts[0], parts[1]);
  else e.list.Append(MERGE, To(inst), parts[0], parts[1], parts[2], parts[3]);
  e.Replace(inst);
}

// Sums of 64 bits that only later chips clamp.
void ExpandWideSumClamp(Expander& e, SCInst* inst) {
  if (!inst->AsVectorAlu()->clamp || inst->CanClampOnChip()) return;
  auto make = [&e](uint32_t opcode, const auto&... parts) { return e.list.Append(opcode, VectorTemp(), parts...); };
  SCInst* sum =
      e.list.Append(inst->opcode, VectorTemp(2), MaskTemp(), SrcOf(inst, 0), SrcOf(inst, 1), SrcOf(inst, 2));
  SCInst *low = make(V_MOV_B32, Part(sum, 0, 4)), *high = make(V_MOV_B32, Part(sum, 4, 4));
  SCInst *lowest = make(V_MOV_B32, -1), *highest = lowest;
  // For unsigned numbers the carry out is the whole answer, and the limit is all ones in both
  // halves.
  SCOperand* wrapped = sum->GetDst(1);
  if (inst->opcode == V_MAD_I64_I32) {       // product and addend have one sign, and the sum another one
    SCInst* addend = make(V_MOV_B32, Half(inst, 2, 1));
    // Only the top bit counts in these steps: it is set in differs if product and addend have
    // unlike signs, in which case the sum can't overflow. A factor of 0 does no harm: the sum is
    // then the addend and its sign hasn't moved.
    SCInst* differs = make(V_XOR_B32, make(V_XOR_B32, SrcOf(inst, 0), SrcOf(inst, 1)), addend);
    SCInst* moved = make(V_AND_B32, make(V_XOR_B32, high, addend), make(V_NOT_B32, differs));
    wrapped = e.list.Append(V_CMP_I32, MaskTemp(), moved, 0, CondLess)->GetDst();
    // The limit follows the sign of the addend: 0x7FFFFFFFFFFFFFFF if it is positive,
    // 0x8000000000000000 if it is negative.
    lowest = make(V_NOT_B32, make(V_ASHR_I32, addend, 31));
    highest = make(V_XOR_B32, lowest, 0x80000000);
  }
  e.list.Append(MERGE, To(inst), make(V_CNDMASK_B32, low, lowest, wrapped),
                make(V_CNDMASK_B32, high, highest, wrapped));
  e.Replace(inst);
}

// ---- Bits

namespace {

// Each method returns the last step of its sequence, and the callers give that step the
// destination of the old instruction. So it has to be a new instruction whose result no other step
// reads.
class Bits : public Steps {
 public:
  using Steps::Steps;

  SCInst* Count() {
    // V_BCNT_ADD_B32 adds its second source to the count, so the count of the upper half is
    // carried into that of the lower one.
    SCInst* upper = inst_->opcode == V_BCNT_B64 ? Do(V_BCNT_ADD_B32, SourceHalf(1), 0) : nullptr;
    if (upper) return Do(V_BCNT_ADD_B32, SourceHalf(0), upper);
    // 16 bits are extended with zeros first, or whatever lies above them in the register would be
    // counted.
    return Do(V_BCNT_ADD_B32, inst_->opcode == V_BCNT_B16 ? Extended(0, 2, false) : Do(V_MOV_B32, Source(0)), 0);
  }

  SCInst* Reverse() {
    // The reversed 16 bits end up at the top and are shifted down, which also drops what stood
    // above them: 1 becomes 0x80000000, then 0x8000.
    if (inst_->opcode == V_BFREV_B16) return Do(V_LSHR_B32, Do(V_BFREV_B32, Do(V_MOV_B32, Source(0))), 16);
    // The halves change places as well: the reversed upper one becomes the lower one.
    return Join(Do(V_BFREV_B32, SourceHalf(1)), Do(V_BFREV_B32, SourceHalf(0)));
  }

  // From the top for FFBH, from the bottom for FFBL; all ones: there is none. Of a signed number, the first bit that
  // isn't like its sign.
  SCInst* First() {
    switch (inst_->opcode) {
      case V_FFBL_B16: return Do(V_AND_B32, 0xFFFF, Do(V_FFBL_B32, Extended(0, 2, false)));
      // Moved to the top, the 16 bits give the right distance without a correction: 0x0010 becomes
      // 0x00100000, whose first bit is 11 from the top. The mask turns "none" into 0xFFFF.
      case V_FFBH_U16: return Do(V_AND_B32, 0xFFFF, Do(V_FFBH_U32, Do(V_LSHLREV_B32, 16, Source(0))));
      case V_FFBH_I16: {
        // The sign extension puts 16 more copies of the sign in front, which are subtracted again:
        // 27 - 16 = 11 for 0x0010. "None" is negative and must be picked out before that, or it
        // would become -17.
        SCInst* first = Do(V_FFBH_I32, Extended(0, 2, true));
        return Select(Compare(V_CMP_I32, first, CondLess, 0), 0xFFFF, Do(V_ADD_U32, first, -16));
      }
    }
    const bool fromTop = inst_->opcode != V_FFBL_B64;
    // near is the half where the search begins, the upper one from the top and the lower one from
    // the bottom; far counts only if near is 0.
    SCInst *near = Do(V_MOV_B32, SourceHalf(fromTop)), *far = Do(V_MOV_B32, SourceHalf(!fromTop));
    if (inst_->opcode == V_FFBH_I64) {                       // where the sign is set, the others are looked for
      SCInst* sign = Do(V_ASHR_I32, near, 31);
      near = Do(V_XOR_B32, near, sign), far = Do(V_XOR_B32, far, sign);
    }
    const uint32_t find = fromTop ? V_FFBH_U32 : V_FFBL_B32;
    SCInst* none = Compare(V_CMP_I32, near, CondEqual, 0);
    SCInst* beyond = Do(V_ADD_U32, 32, Do(find, far));
    // An empty far half gives -1, and 32 - 1 = 31 would pass for a real position, so -1 is put
    // back.
    beyond = Select(Compare(V_CMP_I32, far, CondEqual, 0), -1, beyond);
    // For V_FFBL_B64 of 0x100000000, near is 0 and far is 1, so the result is 32 + 0 = 32.
    return Select(none, beyond, Do(find, near));
  }
};

}  // namespace

void ExpandBitCount(Expander& e, SCInst* inst) {
  SCInst* last = Bits(e, inst).Count();
  last->SetDst(0, inst->GetDst());
  e.Replace(inst);
}

void ExpandBitReverse(Expander& e, SCInst* inst) {
  SCInst* last = Bits(e, inst).Reverse();
  last->SetDst(0, inst->GetDst());
  e.Replace(inst);
}

void ExpandFirstBit(Expander& e, SCInst* inst) {
  SCInst* last = Bits(e, inst).First();
  last->SetDst(0, inst->GetDst());
  e.Replace(inst);
}

}  // namespace sc
