// A quotient comes from a reciprocal in fixed point. The float unit estimates it; multiplied by the dividend it gives
// a quotient that is a little off, and the remainder tells by how much.
//
// What has no result gives the nearest: 7 / 0 is the largest number, -7 / 0 the smallest, and so are their remainders;
// the smallest number divided by -1 is the largest, but for 64 bits, where it stays.
#include "sc/core/switch_list.h"
#include "sc/expand/divisions.h"

#include "sc/expand/steps.h"

namespace sc {

using namespace op;

namespace {

constexpr uint32_t kLargest = 0x7FFFFFFF;

struct Kind {
  uint32_t opcode;
  uint8_t bits;
  bool isSigned, remainder;
};
constexpr Kind kKinds[] = {
    {V_DIV_U16, 16, false, false}, {V_MOD_U16, 16, false, true}, {V_DIV_I16, 16, true, false},
    {V_MOD_I16, 16, true, true},   {V_DIV_U32, 32, false, false}, {V_MOD_U32, 32, false, true},
    {V_DIV_I32, 32, true, false},  {V_MOD_I32, 32, true, true},  {V_DIV_U64, 64, false, false},
    {V_MOD_U64, 64, false, true},  {V_DIV_I64, 64, true, false}, {V_MOD_I64, 64, true, true},
    {S_DIV_U64, 64, false, false}, {S_DIV_I64, 64, true, false}, {S_DIV_U32, 32, false, false},
    {S_MOD_U32, 32, false, true},  {S_DIV_I32, 32, true, false}, {S_MOD_I32, 32, true, true},
};

// What both units have.
struct Unit {
  uint32_t move, add, sub, multiply, bitAnd, bitXor, shiftRight, shiftRightSigned, minUnsigned, maxSigned;
};
constexpr Unit kVector = {V_MOV_B32, V_ADD_U32, V_SUB_U32, V_MUL_LO_U32, V_AND_B32, V_XOR_B32, V_LSHR_B32, V_ASHR_I32,
                          V_MIN_U32, V_MAX_I32};
constexpr Unit kScalar = {S_MOV_B32, S_ADD_U32, S_SUB_U32, S_MUL_I32, S_AND_B32, S_XOR_B32, S_LSHR_B32, S_ASHR_I32,
                          S_MIN_U32, S_MAX_I32};

// 64 bits in two registers.
struct Wide {
  SCInst *low, *high;
};

class Division : public Steps {
 public:
  Division(Expander& expander, SCInst* inst, const Kind& kind)
      : Steps(expander, inst), division_(kind), scalar_(inst->IsScalar() && kind.bits == 32),
        unit_(scalar_ ? kScalar : kVector) {}

  void Run() {
    const SCOperand* y = inst_->GetSrc(1);
    if (y->IsImm() && (division_.bits == 64 ? y->imm : Constant(1)) == 1) return DivideByOne();
    if (division_.bits == 64) return Finish64(division_.isSigned ? Signed64() : Unsigned64(Read64(0), Read64(1)));
    const bool narrow = division_.bits == 16;
    SCInst* result = division_.isSigned ? Signed() : Unsigned(Read(0), ReadDivisor(), narrow ? 0xFFFF : ~0u);
    if (narrow && division_.isSigned) result = Do(V_AND_B32, 0xFFFF, result);   // the upper half is clear
    Finish(result);
  }

 private:
  template <class... Parts>
  SCInst* Do(uint32_t opcode, const Parts&... parts) {
    return e.list.Append(opcode, scalar_ ? ScalarTemp() : VectorTemp(), parts...);
  }
  void DivideByOne() {
    if (division_.bits == 64)
      return Finish64(division_.remainder ? Wide{Do(V_MOV_B32, 0), Do(V_MOV_B32, 0)} : Read64(0));
    Finish(division_.remainder ? Do(unit_.move, 0) : division_.bits == 16 ? Extended(0, 2, false) : Read(0));
  }

  // ---- 16 and 32 bits

  template <class A, class Yes, class No>
  SCInst* Choose(const A& a, SCCondition condition, int32_t b, const Yes& yes, const No& no) {
    return scalar_ ? Do(S_CMPSEL_I32_B32, a, b, yes, no, condition)
                   : Select(Compare(V_CMP_I32, a, condition, b), yes, no);
  }

  // A source that may be read several times: as 32 bits, and no literal.
  SCInst* Read(uint32_t i) {
    return division_.bits == 16 ? Extended(i, 2, division_.isSigned) : Do(unit_.move, SrcOf(inst_, i));
  }
  uint32_t Constant(uint32_t i) const {
    const uint32_t value = inst_->GetSrc(i)->immLow;
    return division_.bits == 32 ? value : division_.isSigned ? uint32_t(int16_t(value)) : uint16_t(value);
  }
  SCInst* Magnitude(SCInst* x) { return Do(unit_.maxSigned, x, Do(unit_.sub, 0, x)); }

  SCInst* ReadDivisor() { return inst_->GetSrc(1)->IsImm() ? nullptr : Read(1); }   // null: a constant

  SCInst* Unsigned(SCInst* x, SCInst* y, uint32_t byZero) {
    if (!y) {
      uint32_t d = Constant(1);
      if (division_.isSigned && int32_t(d) < 0) d = -d;
      return UnsignedByConstant(x, d, byZero);
    }
    SCInst* result = scalar_ ? ScalarLoop(x, y) : UnsignedByVariable(x, y);
    return Choose(y, CondEqual, 0, byZero, result);
  }

  SCInst* UnsignedByConstant(SCInst* x, uint32_t d, uint32_t byZero) {
    if (!d) return Do(unit_.move, byZero);
    if (!(d & (d - 1)))
      return division_.remainder ? Do(unit_.bitAnd, x, d - 1) : d == 1 ? x : Do(unit_.shiftRight, x, __builtin_ctz(d));
    const Reciprocal r(d, division_.bits);
    SCInst* quotient = MultiplyHigh(r.before ? Do(unit_.shiftRight, x, r.before) : x, r.factor);
    uint32_t after = r.after;
    if (r.add) {                                             // the sum might have 33 bits
      SCInst* half = Do(unit_.shiftRight, Do(unit_.sub, x, quotient), 1);
      quotient = Do(unit_.add, quotient, half), --after;
    }
    if (after) quotient = Do(unit_.shiftRight, quotient, after);
    return division_.remainder ? Do(unit_.sub, x, Do(unit_.multiply, quotient, d)) : quotient;
  }

  SCInst* MultiplyHigh(SCInst* x, uint32_t factor) {
    if (!scalar_) return Do(V_MUL_HI_U32, x, factor);
    if (e.target->HasHardwareOpcode(S_MUL_HI_U32, false)) return Do(S_MUL_HI_U32, x, factor);
    // By halves: no sum has more than 32 bits.
    SCInst *low = Do(S_AND_B32, x, 0xFFFF), *high = Do(S_LSHR_B32, x, 16);
    SCInst* middle = Do(S_ADD_U32, Do(S_LSHR_B32, Do(S_MUL_I32, low, factor & 0xFFFF), 16),
                        Do(S_MUL_I32, low, factor >> 16));
    SCInst* other = Do(S_ADD_U32, Do(S_AND_B32, middle, 0xFFFF), Do(S_MUL_I32, high, factor & 0xFFFF));
    SCInst* carries = Do(S_ADD_U32, Do(S_LSHR_B32, middle, 16), Do(S_LSHR_B32, other, 16));
    return Do(S_ADD_U32, Do(S_MUL_I32, high, factor >> 16), carries);
  }

  SCInst* Signed() {
    const uint32_t largest = division_.bits == 16 ? 0x7FFF : kLargest;
    SCInst *x = Read(0), *y = ReadDivisor();
    const int32_t d = y ? 0 : Constant(1);
    if (!division_.remainder && d > 1 && !(d & (d - 1)))     // a shift rounds down: negative numbers are raised before
      return Do(unit_.shiftRightSigned, Choose(x, CondLess, 0, Do(unit_.add, x, d - 1), x), __builtin_ctz(d));
    const bool checks = !scalar_ || !y || division_.remainder || !e.compiler->IsSwitchOn(Switch::NoDivideBoundsCheck);
    SCInst* result = Unsigned(Magnitude(x), y ? Magnitude(y) : nullptr, checks ? largest + 1 : largest);

    // All ones when the result is negative.
    SCInst* sign = division_.remainder || !y ? x : Do(unit_.bitXor, x, y);
    sign = Do(unit_.shiftRightSigned, sign, 31);
    if (!division_.remainder && d < 0) sign = Do(unit_.bitXor, sign, -1);
    // The magnitude may be one more than the largest number, which only a negative result can be.
    const bool fits = division_.remainder ? d != 0 : d > 0 || d < -1;
    if (!fits && checks) result = Do(unit_.minUnsigned, result, Do(unit_.sub, largest, sign));
    return Do(unit_.sub, Do(unit_.bitXor, result, sign), sign);
  }

  // 2^bits / y, a little less. For 32 bits a float's 24 aren't enough: a step of Newton's gives the others.
  SCInst* InverseOf(const SCInst* y) {
    const bool narrow = division_.bits == 16;
    SCInst* estimate = Do(e.compiler->IsSwitchOn(Switch::DivideExceptions) ? V_RCP_INT_F32 : V_RCP_F32,
                          Do(V_CVT_F32_U32, y));
    SCInst* r = Do(V_CVT_U32_F32, Do(V_MUL_F32, narrow ? 0x47800000 : 0x4F7FFFFC, estimate));   // just below 2^32
    return narrow ? r : Do(V_ADD_U32, r, Do(V_MUL_HI_U32, r, Do(V_MUL_LO_U32, Do(V_SUB_U32, 0, y), r)));
  }

  // The quotient is never too large, but may be one less than it should be, of 32 bits two. The remainder then holds the
  // divisor that often; and where it doesn't, the difference is below 0, which is a large number.
  SCInst* UnsignedByVariable(SCInst* x, SCInst* y) {
    SCInst* r = InverseOf(y);
    const uint32_t steps = division_.bits == 16 ? 1 : 2;
    SCInst* quotient = steps == 1 ? Do(V_LSHR_B32, Do(V_MUL_LO_U32, r, x), 16) : Do(V_MUL_HI_U32, r, x);
    SCInst* rest = Do(V_SUB_U32, x, Do(V_MUL_LO_U32, quotient, y));
    for (uint32_t step = 1; step <= steps; ++step) {
      if (!division_.remainder)
        quotient = Do(V_ADDC_CO_U32, quotient, 0, Compare(V_CMP_U32, rest, CondGreaterEqual, y));
      if (division_.remainder || step < steps) rest = Do(V_MIN_U32, rest, Do(V_SUB_U32, rest, y));
    }
    return division_.remainder ? rest : quotient;
  }

  // Bit by bit, from the place where the divisor's first bit stands below the dividend's: the
  // scalar unit has no floats.
  SCInst* ScalarLoop(SCInst* x, SCInst* y) {
    auto zeros = [this](SCInst* value) { return Do(S_MIN_U32, Do(S_FLBIT_I32_B32, value), 32); };
    SCInst* first = Do(S_SUB_I32, zeros(y), zeros(x));
    e.Insert(inst_);
    WhileLoop* loop = e.compiler->cfg->CreateWhileLoop(inst_->block, inst_, false);
    e.changedGraph = true;
    IfWithBreak* done = e.compiler->cfg->CreateIfWithBreak(loop, loop->entry->GetSuccessor(0));

    SCInst *place = Do(PHI, first), *quotient = Do(PHI, 0), *rest = Do(PHI, x);
    e.list.AppendAllToAndClear(loop->entry);
    done->entry->Append(Build(e.compiler, SIF_CMP_I32, place, 0, CondLess));
    SCInst* step = e.list.Append(DIV_STEP, ScalarTemp(), ScalarTemp(), ScalarTemp(), ScalarTemp(),
                                 Do(S_LSHL_B32, quotient, 1), rest, Do(S_LSHL_B32, y, place));
    place->SetSrc(1, Do(S_SUB_I32, place, 1)->GetDst());
    quotient->SetSrc(1, step->GetDst(0));
    rest->SetSrc(1, step->GetDst(1));
    e.list.AppendAllToAndClear(done->exit);
    return division_.remainder ? rest : quotient;
  }

  // ---- 64 bits

  Wide Read64(uint32_t i) {
    const SCSource& source = inst_->src(i);
    return {Do(V_MOV_B32, Part(source.opnd, source.subloc, 4)), Do(V_MOV_B32, Part(source.opnd, source.subloc + 4, 4))};
  }
  SCInst* Joined(const Wide& x) { return Join(x.low, x.high); }
  template <class Low, class High>
  Wide Add(const Wide& a, const Low& low, const High& high) {
    SCInst* sum = e.list.Append(V_ADD_CO_U32, VectorTemp(), MaskTemp(), a.low, low);
    return {sum, e.list.Append(V_ADDC_CO_U32, VectorTemp(), a.high, high, sum->GetDst(1))};
  }
  Wide Add(const Wide& a, const Wide& b) { return Add(a, b.low, b.high); }
  template <class Low, class High>
  Wide Subtract(const Low& low, const High& high, const Wide& b) {
    SCInst* rest = e.list.Append(V_SUB_CO_U32, VectorTemp(), MaskTemp(), low, b.low);
    return {rest, e.list.Append(V_SUBB_CO_U32, VectorTemp(), high, b.high, rest->GetDst(1))};
  }
  Wide Subtract(const Wide& a, const Wide& b) { return Subtract(a.low, a.high, b); }
  using Steps::Select;
  Wide Select(const SCInst* mask, const Wide& yes, const Wide& no) {
    return {Select(mask, yes.low, no.low), Select(mask, yes.high, no.high)};
  }
  // a * b + c. It can't overflow: a product of 32 bits each leaves room for two more numbers of 32 bits.
  Wide MultiplyAdd(SCInst* a, SCInst* b, SCInst* c) {
    if (!e.target->HasHardwareOpcode(V_MAD_U64_U32, false)) {
      const Wide product = {Do(V_MUL_LO_U32, a, b), Do(V_MUL_HI_U32, a, b)};
      return c ? Add(product, c, 0) : product;
    }
    SCInst* sum = c ? e.list.Append(V_MAD_U64_U32, VectorTemp(2), MaskTemp(), a, b, Join(c, Do(V_MOV_B32, 0)))
                    : e.list.Append(V_MAD_U64_U32, VectorTemp(2), MaskTemp(), a, b, uint64_t(0));
    return {Do(V_MOV_B32, Part(sum, 0, 4)), Do(V_MOV_B32, Part(sum, 4, 4))};
  }
  Wide MultiplyLow(const Wide& a, const Wide& b) {
    SCInst* cross = Do(V_ADD_U32, Do(V_MUL_LO_U32, a.low, b.high), Do(V_MUL_LO_U32, a.high, b.low));
    const Wide product = MultiplyAdd(a.low, b.low, nullptr);
    return {product.low, Do(V_ADD_U32, cross, product.high)};
  }
  // The upper half of the product of 128 bits.
  Wide MultiplyHigh(const Wide& a, const Wide& b) {
    const Wide middle = MultiplyAdd(a.low, b.high, Do(V_MUL_HI_U32, a.low, b.low));
    const Wide sum = MultiplyAdd(a.high, b.low, middle.low);
    return Add(MultiplyAdd(a.high, b.high, middle.high), sum.high, 0);
  }

  // 2^64 / y, a little less: a float's 24 bits, then twice as many with each step.
  Wide InverseOf(const Wide& y) {
    SCInst* f = Do(V_MAD_F32, Do(V_CVT_F32_U32, y.high), 0x4F800000, Do(V_CVT_F32_U32, y.low));
    SCInst* r = Do(e.compiler->IsSwitchOn(Switch::DivideExceptions) ? V_RCP_INT_F32 : V_RCP_F32, f);
    r = Do(V_MUL_F32, r, 0x5F7FFFFC);                        // just below 2^64
    SCInst* high = Do(V_TRUNC_F32, Do(V_MUL_F32, r, 0x2F800000));
    Wide result = {Do(V_CVT_U32_F32, Do(V_MAD_F32, high, 0xCF800000, r)), Do(V_CVT_U32_F32, high)};
    const Wide minusY = Subtract(0, 0, y);
    for (uint32_t step = 0; step < 2; ++step)
      result = Add(result, MultiplyHigh(result, MultiplyLow(minusY, result)));
    return result;
  }

  // By zero: all ones.
  Wide Unsigned64(const Wide& x, const Wide& y) {
    if (!division_.isSigned && PowerOfTwo()) return UnsignedByPower(x, PowerOfTwo());
    Wide quotient = MultiplyHigh(x, InverseOf(y));
    Wide rest = Subtract(x, MultiplyLow(quotient, y));
    for (uint32_t step = 0; step < 2; ++step) {              // it may be two less than it should be
      SCInst* low = e.list.Append(V_SUB_CO_U32, VectorTemp(), MaskTemp(), rest.low, y.low);
      SCInst* high = e.list.Append(V_SUBB_CO_U32, VectorTemp(), MaskTemp(), rest.high, y.high, low->GetDst(1));
      SCOperand* isLess = high->GetDst(1);                   // … the remainder than the divisor
      if (!division_.remainder) {                            // minus -1, minus the borrow
        SCInst* sum = e.list.Append(V_SUBB_CO_U32, VectorTemp(), MaskTemp(), quotient.low, -1, isLess);
        quotient = {sum, e.list.Append(V_SUBB_CO_U32, VectorTemp(), quotient.high, -1, sum->GetDst(1))};
      }
      if (division_.remainder || !step)
        rest = {Do(V_CNDMASK_B32, low, rest.low, isLess), Do(V_CNDMASK_B32, high, rest.high, isLess)};
    }
    const Wide result = division_.remainder ? rest : quotient;
    if (division_.isSigned) return result;
    SCInst* byZero = Compare(V_CMP_U64, Joined(y), CondEqual, uint64_t(0));
    return {Select(byZero, -1, result.low), Select(byZero, -1, result.high)};
  }
  uint64_t PowerOfTwo() const {                              // as a constant divisor; 0: it isn't one
    const SCOperand* d = inst_->GetSrc(1);
    return d->IsImm() && !(d->imm & (d->imm - 1)) ? d->imm : 0;
  }
  Wide Shifted(uint32_t opcode, const Wide& x, uint64_t d) {
    SCInst* shifted = e.list.Append(opcode, VectorTemp(2), Joined(x), __builtin_ctzll(d));
    return {Do(V_MOV_B32, Part(shifted, 0, 4)), Do(V_MOV_B32, Part(shifted, 4, 4))};
  }
  Wide UnsignedByPower(const Wide& x, uint64_t d) {
    if (division_.remainder)
      return {Do(V_AND_B32, x.low, uint32_t(d - 1)), Do(V_AND_B32, x.high, uint32_t((d - 1) >> 32))};
    return Shifted(V_LSHR_B64, x, d);
  }

  Wide Signed64() {
    auto negatedWhere = [this](SCInst* mask, const Wide& x) {
      const Wide flipped = {Do(V_XOR_B32, x.low, mask), Do(V_XOR_B32, x.high, mask)};
      return Subtract(flipped, Wide{mask, mask});
    };
    const Wide x = Read64(0), y = Read64(1);
    SCInst* signX = Do(V_ASHR_I32, x.high, 31);
    if (const uint64_t d = PowerOfTwo(); int64_t(d) > 0) {
      const Wide raised = Add(x, Do(V_AND_B32, signX, uint32_t(d - 1)), Do(V_AND_B32, signX, uint32_t((d - 1) >> 32)));
      if (!division_.remainder) return Shifted(V_ASHR_I64, raised, d);
      return Subtract(x, {Do(V_AND_B32, raised.low, uint32_t(-d)), Do(V_AND_B32, raised.high, uint32_t(-d >> 32))});
    }
    SCInst* signY = Do(V_ASHR_I32, y.high, 31);
    const Wide magnitude = Unsigned64(negatedWhere(signX, x), negatedWhere(signY, y));
    const Wide result = negatedWhere(division_.remainder ? signX : Do(V_XOR_B32, signX, signY), magnitude);
    SCInst* byZero = Compare(V_CMP_U64, Joined(y), CondEqual, uint64_t(0));
    return {Select(byZero, Do(V_NOT_B32, signX), result.low), Select(byZero, Do(V_XOR_B32, signX, kLargest), result.high)};
  }

  void Finish64(Wide result) {
    if (inst_->IsScalar())
      for (SCInst** half : {&result.low, &result.high}) *half = e.list.Append(V_READFIRSTLANE_B32, ScalarTemp(), *half);
    e.list.Append(MERGE, To(inst_), result.low, result.high);
    e.Replace(inst_);
  }

  const Kind& division_;
  const bool scalar_;
  const Unit& unit_;
};

}  // namespace

void ExpandDivision(Expander& e, SCInst* inst) {
  for (const Kind& kind : kKinds)
    if (kind.opcode == inst->opcode) return Division(e, inst, kind).Run();
}

Reciprocal::Reciprocal(uint32_t d, uint32_t bits) {
  // The least 2^32 * 2^after / d whose error can't reach the quotient of a number with that many bits.
  auto choose = [this](uint32_t d, uint32_t bits) {
    after = 32 - __builtin_clz(d - 1);
    const uint64_t high = (uint64_t(1) << after) - d, one = uint64_t(1) << 32;
    uint64_t low = one + (high << 32) / d, most = one + ((high << 32) + ((one >> bits) << after)) / d;
    for (; low / 2 < most / 2 && after; --after) low /= 2, most /= 2;
    factor = uint32_t(most);
    return most < one;
  };
  if (choose(d, bits)) return;
  if (d & 1) {
    add = true;
    return;
  }
  before = __builtin_ctz(d);
  choose(d >> before, bits - before);
}

}  // namespace sc
