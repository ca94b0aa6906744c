// Reductions and scans over the lanes of a wave.
//
// Lanes that don't run take part with a value that changes nothing: all lanes run for the steps between. Each step joins
// blocks of twice as many lanes. Lanes exchange values in vector instructions where the chip can, else through the data
// share, which knows patterns within 32 lanes.
#include "sc/expand/waves.h"

#include "sc/expand/steps.h"

namespace sc {

using namespace op;

namespace {

enum Operation : uint32_t { Min, Max, Add, Multiply, And, Or, Xor };

struct Kind {
  uint16_t opcode;
  uint8_t bits;
  SCDataType type;
};
constexpr Kind kKinds[] = {
    {V_WAVE_REDUCE_F16, 16, SCTypeFloat},    {V_WAVE_REDUCE_F32, 32, SCTypeFloat},    {V_WAVE_REDUCE_F64, 64, SCTypeFloat},
    {V_WAVE_REDUCE_I8, 8, SCTypeSigned},     {V_WAVE_REDUCE_I16, 16, SCTypeSigned},   {V_WAVE_REDUCE_I32, 32, SCTypeSigned},
    {V_WAVE_REDUCE_I64, 64, SCTypeSigned},   {V_WAVE_REDUCE_U8, 8, SCTypeUnsigned},   {V_WAVE_REDUCE_U16, 16, SCTypeUnsigned},
    {V_WAVE_REDUCE_U32, 32, SCTypeUnsigned}, {V_WAVE_REDUCE_U64, 64, SCTypeUnsigned}, {V_WAVE_SCAN_F16, 16, SCTypeFloat},
    {V_WAVE_SCAN_F32, 32, SCTypeFloat},      {V_WAVE_SCAN_F64, 64, SCTypeFloat},      {V_WAVE_SCAN_I8, 8, SCTypeSigned},
    {V_WAVE_SCAN_I16, 16, SCTypeSigned},     {V_WAVE_SCAN_I32, 32, SCTypeSigned},     {V_WAVE_SCAN_I64, 64, SCTypeSigned},
    {V_WAVE_SCAN_U8, 8, SCTypeUnsigned},     {V_WAVE_SCAN_U16, 16, SCTypeUnsigned},   {V_WAVE_SCAN_U32, 32, SCTypeUnsigned},
    {V_WAVE_SCAN_U64, 64, SCTypeUnsigned},
};

// Of 32 and 64 bits; 64 bits of integers are joined in several steps.
constexpr uint16_t kFloatSteps[][2] = {{V_MIN_F32, V_MIN_F64}, {V_MAX_F32, V_MAX_F64}, {V_ADD_F32, V_ADD_F64}, {V_MUL_F32, V_MUL_F64}};
constexpr uint16_t kSignedSteps[] = {V_MIN_I32, V_MAX_I32, V_ADD_U32, V_MUL_LO_U32, V_AND_B32, V_OR_B32, V_XOR_B32};
constexpr uint16_t kUnsignedSteps[] = {V_MIN_U32, V_MAX_U32, V_ADD_U32, V_MUL_LO_U32, V_AND_B32, V_OR_B32, V_XOR_B32};

struct Value {
  SCInst *low = nullptr, *high = nullptr;      // high: of 64 bits
};

// What stands behind this stage can't make operands legal: constants are in registers but where an instruction has room.
class Wave : public Steps {
 public:
  Wave(Expander& expander, SCInst* inst, const Kind& kind) : Steps(expander, inst), kind_(kind) {
    const SCInstVectorWaveScan* scan = inst->As<SCInstVectorWaveScan>();
    operation_ = Operation(scan ? scan->waveOperation : inst->As<SCInstVectorWaveReduction>()->waveOperation);
    inclusive_ = scan && scan->inclusive;
    moves_ = e.compiler->IsSwitchOn(Switch::DppReductions) && e.target->GetDppFeatures();
  }

  void Run() {
    const Value own = Widened();
    SCInst* running = e.list.Append(S_MOV_B64, MaskTemp(), e.RunningLanes());
    e.list.Append(S_MOV_B64, Exec(), ~uint64_t(0));
    const Value nothing = Neutral();
    const Value x = Select(running, own, nothing);
    const bool scans = inst_->Is<SCInstVectorWaveScan>();
    Value result = scans ? Scan(x, nothing) : Reduce(x);
    if (!scans)
      for (SCInst** half : {&result.low, &result.high})
        if (*half) *half = e.list.Append(V_READFIRSTLANE_B32, ScalarTemp(), *half);
    e.list.Append(S_MOV_B64, Exec(), running);
    Deliver(result);
  }

 private:
  SCInst* Constant(uint32_t value) { return Do(V_MOV_B32, value); }

  // The sign of a float as the source's modifiers want it.
  SCInst* Signed(SCInst* x) {
    const uint32_t sign = kind_.bits == 16 ? 0x8000 : 0x80000000;
    if (inst_->GetSrcAbs(0)) x = Do(V_AND_B32, x, Constant(~sign));
    return inst_->GetSrcNeg(0) ? Do(V_XOR_B32, x, Constant(sign)) : x;
  }

  // 8 and 16 bits are computed in 32.
  Value Widened() {
    if (kind_.bits == 64) return {Do(V_MOV_B32, SourceHalf(0, 0)), Signed(Do(V_MOV_B32, SourceHalf(0, 1)))};
    SCInst* x = Signed(Do(V_MOV_B32, SourceHalf(0, 0)));
    if (kind_.bits == 32) return {x};
    if (kind_.type == SCTypeFloat) return {Do(V_CVT_F32_F16, x, KeepDenorms())};
    return {Do(kind_.type == SCTypeSigned ? V_BFE_I32 : V_BFE_U32, x, 0, kind_.bits)};
  }

  // What leaves every value as it is.
  Value Neutral() {
    const bool isFloat = kind_.type == SCTypeFloat, isSigned = kind_.type == SCTypeSigned;
    uint32_t high = 0, low = 0;                              // for 32 bits: high
    switch (operation_) {
      case Min: high = isFloat ? kind_.bits == 64 ? 0x7FF00000 : 0x7F800000 : isSigned ? 0x7FFFFFFF : ~0u; break;
      case Max: high = isFloat ? kind_.bits == 64 ? 0xFFF00000 : 0xFF800000 : isSigned ? 0x80000000 : 0; break;
      case Multiply: high = isFloat ? kind_.bits == 64 ? 0x3FF00000 : 0x3F800000 : kind_.bits != 64; break;
      case And: high = low = ~0u; break;
      case Add: if (isFloat) high = 0x80000000; break;       // -0
      default: break;
    }
    if (kind_.bits != 64) return {Constant(high)};
    if (operation_ == Min && !isFloat) low = ~0u;
    if (operation_ == Multiply && !isFloat) low = 1;
    return {Constant(low), Constant(high)};
  }

  using Steps::Select;
  Value Select(const SCInst* mask, const Value& yes, const Value& no) {
    return {Select(mask, yes.low, no.low), yes.high ? Select(mask, yes.high, no.high) : nullptr};
  }

  SCInst* Sum(const SCInst* a, const SCInst* b) {
    return Native(V_ADD_U32) ? Do(V_ADD_U32, a, b) : e.list.Append(V_ADD_CO_U32, VectorTemp(), MaskTemp(), a, b);
  }

  Value Combine(const Value& a, const Value& b) {
    if (kind_.type == SCTypeFloat) {
      const uint32_t opcode = kFloatSteps[operation_][kind_.bits == 64];
      if (kind_.bits != 64) return {Do(opcode, a.low, b.low, KeepDenorms())};
      SCInst* result = Do(opcode, Join(a.low, a.high), Join(b.low, b.high), KeepDenorms());
      return {Do(V_MOV_B32, Half(result, 0)), Do(V_MOV_B32, Half(result, 1))};
    }
    const bool isSigned = kind_.type == SCTypeSigned;
    const uint32_t opcode = (isSigned ? kSignedSteps : kUnsignedSteps)[operation_];
    if (kind_.bits != 64) return {operation_ == Add ? Sum(a.low, b.low) : Do(opcode, a.low, b.low)};
    switch (operation_) {
      case Min: case Max: {
        SCInst* first = Compare(isSigned ? V_CMP_I64 : V_CMP_U64, Join(a.low, a.high), operation_ == Min ? CondLess : CondGreater,
                                Join(b.low, b.high));
        return Select(first, a, b);
      }
      case Add: {
        SCInst* low = e.list.Append(V_ADD_CO_U32, VectorTemp(), MaskTemp(), a.low, b.low);
        return {low, e.list.Append(V_ADDC_CO_U32, VectorTemp(), MaskTemp(), a.high, b.high, low->GetDst(1))};
      }
      case Multiply: {
        SCInst* cross = Sum(Do(V_MUL_LO_U32, a.low, b.high), Do(V_MUL_LO_U32, a.high, b.low));
        return {Do(V_MUL_LO_U32, a.low, b.low), Sum(cross, Do(V_MUL_HI_U32, a.low, b.low))};
      }
      default: return {Do(opcode, a.low, b.low), Do(opcode, a.high, b.high)};
    }
  }

  // ---- Between lanes

  template <class Move>
  static Value ForHalves(const Value& x, Move move) { return {move(x.low), x.high ? move(x.high) : nullptr}; }

  // From the lane whose number within 32 is ((own & kept) | set) ^ flipped.
  Value Swizzled(const Value& x, uint32_t kept, uint32_t set, uint32_t flipped) {
    return ForHalves(x, [&](SCInst* half) {
      return e.list.Append(DS_SWIZZLE_B32, VectorTemp(), half, Set(&SCInstDataShare::offset0, kept | set << 5 | flipped << 10));
    });
  }
  Value Moved(const Value& x, uint32_t control, uint32_t direction, uint32_t amount) {
    return ForHalves(x, [&](SCInst* half) {
      return e.list.Append(V_DPP_OP1_B32, VectorTemp(), half, 15, 15, amount, 0, Set(&SCInstVectorAluDPP::aluOpcode, uint32_t(V_MOV_B32)),
                           Set(&SCInstVectorAluDPP::controlKind, control), Set(&SCInstVectorAluDPP::direction, direction));
    });
  }
  // One lane's, in all.
  Value FromLane(const Value& x, uint32_t lane) {
    return ForHalves(x, [&](SCInst* half) { return Do(V_MOV_B32, e.list.Append(V_READLANE_B32, ScalarTemp(), half, lane)); });
  }

  Value Reduce(Value x) {
    if (moves_) {
      enum : uint32_t { Permute = 0, Mirror = 3, HalfMirror = 4 };
      x = Combine(x, Moved(x, Permute, 0, 0xB1)), x = Combine(x, Moved(x, Permute, 0, 0x4E));
      x = Combine(x, Moved(x, HalfMirror, 0, 0)), x = Combine(x, Moved(x, Mirror, 0, 0));
      const Value first = Combine(FromLane(x, 0), FromLane(x, 16)), second = Combine(FromLane(x, 32), FromLane(x, 48));
      return Combine(first, second);
    }
    for (uint32_t size = 1; size < 32; size *= 2) x = Combine(x, Swizzled(x, 31, 0, size));
    return Combine(FromLane(x, 0), FromLane(x, 32));
  }

  // Each lane's block of lanes so far: what those below it give, and that with its own value. The upper half of each pair
  // of blocks takes the last value of the lower one.
  Value Scan(Value with, const Value& nothing) {
    Value below = nothing;
    SCInst* lane = Do(V_MBCNT_LO_B32, -1, 0);
    lane = Do(V_MBCNT_HI_B32, -1, lane);
    for (uint32_t size = 1; size < 64; size *= 2) {
      const Value lower = size < 32 ? Swizzled(with, 31 & ~(2 * size - 1), size - 1, 0) : FromLane(with, 31);
      SCInst* upper = Compare(V_CMP_I32, Do(V_AND_B32, size, lane), CondNotEqual, Constant(0));
      if (!inclusive_) below = Select(upper, Combine(lower, below), below);
      if (inclusive_ || size < 32) with = Select(upper, Combine(lower, with), with);
    }
    return inclusive_ ? with : below;
  }

  void Deliver(const Value& value) {
    const bool vector = inst_->GetDst()->IsVectorRegister();
    if (value.high) {
      SCInst* halves[2] = {value.low, value.high};
      if (vector)
        for (SCInst*& half : halves) half = Do(V_MOV_B32, half);
      e.list.Append(MERGE, To(inst_), halves[0], halves[1]);
    } else if (kind_.bits == 16 && kind_.type == SCTypeFloat) {
      SCInst* narrow = e.list.Append(V_CVT_F16_F32, VectorTemp(), value.low, KeepDenorms());
      if (vector) narrow->SetDst(0, inst_->GetDst());
      else e.list.Append(V_READFIRSTLANE_B32, To(inst_), narrow);
    } else {
      e.list.Append(vector ? V_MOV_B32 : S_MOV_B32, To(inst_), value.low);
    }
    e.Replace(inst_);
  }

  const Kind& kind_;
  Operation operation_;
  bool inclusive_, moves_;
};

}  // namespace

void ExpandWaveOperation(Expander& e, SCInst* inst) {
  for (const Kind& kind : kKinds)
    if (kind.opcode == inst->opcode) return Wave(e, inst, kind).Run();
}

}  // namespace sc
