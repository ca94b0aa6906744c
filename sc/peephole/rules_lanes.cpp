// Rules by which lanes read each other's values in patterns that chips have instructions for.
//
// The matched instructions compute from a lane's number which lane it reads. So they are run for each of the 64 lanes,
// and what comes out is looked for among the patterns.
#include "sc/analysis/uniformity.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

constexpr uint32_t kLanes = 64, kNoLane = 255;

// What the matched instructions in front of the last one compute in one lane.
class OneLane : public SCKnownValues {
 public:
  explicit OneLane(const Match& match) : match_(match) {}

  bool Run(uint32_t lane) {
    for (count_ = 0; count_ + 1 < match_.pattern->sourceCount; ++count_) {
      const SCInst* inst = match_.GetMatchedInst(count_);
      SCValue& value = values_[count_];
      if (inst->opcode == LANE_ID) {
        value = {lane};
      } else if (inst->opcode == V_CNDMASK_B32) {
        const SCValue* condition = Find(inst->GetSrc(2));
        uint32_t words[4];
        if (!condition || !Read(inst->GetSrc(condition->cond), words)) return false;
        value = {words[0]};
      } else if (!EvaluateConstant(inst, &value, this)) {
        return false;
      }
    }
    return true;
  }
  bool Read(const SCOperand* operand, uint32_t (&words)[4]) const {
    if (!operand->IsImm()) return GetValue(operand, words);
    words[0] = operand->immLow;
    return true;
  }
  const SCValue* Find(const SCOperand* operand) const {
    for (uint32_t k = 0; k < count_; ++k)
      if (match_.GetMatchedInst(k)->GetDst() == operand) return &values_[k];
    return nullptr;
  }
  bool GetValue(const SCOperand* operand, uint32_t (&words)[4]) const override {
    const SCValue* value = Find(operand);
    if (value) words[0] = value->bits, words[1] = value->bits >> 32;
    return value;
  }

 private:
  const Match& match_;
  uint32_t count_ = 0;
  SCValue values_[kPeepholeMaxSources];
};

// For each lane the one that it reads, or kNoLane where it keeps another value.
bool FindLanes(const Match& match, uint8_t (&from)[kLanes]) {
  const SCInst* receive = match.GetMatchedInst(match.pattern->sourceCount - 1);
  OneLane one(match);
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    uint32_t words[4];
    if (!one.Run(lane) || !one.Read(receive->GetSrc(1), words) || words[0] >= kLanes) return false;
    const SCValue* keeps = one.Find(receive->GetSrc(3));
    from[lane] = keeps && keeps->cond ? kNoLane : words[0];
  }
  return true;
}

// The pattern of a swizzle through local memory: bits of the lane's number within 32 are kept, set and flipped, or each
// of four lanes names another one of them. Newer chips also count so many lanes up or down, in some of the bits.
int32_t FindSwizzle(const Match& match) {
  uint8_t from[kLanes];
  if (!FindLanes(match, from)) return -1;
  uint32_t kept = 0, set = 0, flipped = 0;
  for (uint32_t bit = 1; bit < 32; bit *= 2) {
    const bool ofZero = from[0] & bit, ofOne = from[bit] & bit;
    if (ofZero != ofOne) kept |= bit;
    else if (ofOne) set |= bit;
    if (ofZero && !ofOne) flipped |= bit;
  }
  const uint32_t four = from[0] % 4 | from[1] % 4 << 2 | from[2] % 4 << 4 | from[3] % 4 << 6;
  bool isMask = true, isFour = true;
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    isMask &= from[lane] == ((((lane & kept) | set) ^ flipped) & 31) + (lane & 32);
    isFour &= from[lane] == (lane & ~3u) + (four >> 2 * (lane % 4) & 3);
  }
  // The vector unit does what four lanes do among themselves (PatternDsSwizzletoDppQP).
  if (isFour && (!isMask || match.compiler->targetInfo->HasDppFeature(DppWithinFour))) return 0x8000 | four;
  if (isMask) return kept | set << 5 | flipped << 10;
  if (!match.compiler->targetInfo->HasDsSwizzleFeature(DsSwizzleRotates)) return -1;
  uint32_t moved = 0;
  for (uint32_t lane = 0; lane < kLanes; ++lane) moved |= from[lane] ^ lane;
  const bool isDown = match.GetMatchedInst(1)->opcode == V_SUB_U32;
  for (uint32_t count = 1; count < 32 && moved < 32; ++count) {
    const auto fits = [&](uint32_t lane) {
      return from[lane] == ((lane & ~moved) | ((isDown ? lane - count : lane + count) & moved));
    };
    uint32_t lane = 0;
    while (lane < kLanes && fits(lane)) ++lane;
    if (lane == kLanes) return 0xC000 | isDown << 10 | count << 5 | (~moved & 31);
  }
  return -1;
}

// Patterns of the vector unit: SCInstVectorAluDPP.
struct Exchange {
  uint32_t control = 0, direction = 0, amount = 0;
  uint32_t LaneFor(uint32_t lane) const {
    const uint32_t row = lane & ~15u, at = lane % 16;
    const auto within = [](uint32_t number, uint32_t count) { return number < count; };
    switch (control) {
      case 1:
        return direction == 0   ? (lane < 63 ? lane + 1 : kNoLane)
               : direction == 1 ? (lane ? lane - 1 : kNoLane)
                                : (direction == 2 ? lane + 1 : lane - 1) % kLanes;
      case 2:
        return direction == 0   ? (within(at + amount, 16) ? lane + amount : kNoLane)
               : direction == 1 ? (at >= amount ? lane - amount : kNoLane)
                                : row + (at - amount) % 16;
      case 3: return row + 15 - at;
      case 4: return (lane & ~7u) + 7 - lane % 8;
      case 5: return lane >= 16 ? row - 1 : lane;   // the others keep their own value
      default: return lane >= 32 ? 31 : lane;
    }
  }
};

// The rule says what kind of exchange it is; otherwise it is a mirror, or, where lanes may keep a value, what one lane
// has.
bool FindExchange(const Match& match, Exchange* exchange) {
  uint8_t from[kLanes];
  const PeepholeInst& target = match.pattern->target(0);
  const SCTargetInfo* chip = match.compiler->targetInfo;
  const bool isMirror = target.fieldCount == 1, isBroadcast = target.fieldCount == 2;
  if (!isMirror && !isBroadcast) {
    exchange->control = kPeepholeFields[target.fields].value;
    exchange->direction = kPeepholeFields[target.fields + 1].value;
  }
  if (!chip->GetDppFeatures() || (isMirror && !chip->HasDppFeature(DppMirrors)) ||
      (isBroadcast && !chip->HasDppFeature(DppBroadcasts)))
    return false;
  if (exchange->control == 1 && !chip->HasDppFeature(DppWholeWave)) return false;
  if (!FindLanes(match, from)) return false;
  for (uint32_t choice = 0; choice < 16; ++choice) {
    if (isMirror || isBroadcast) exchange->control = (isMirror ? 3 : 5) + choice % 2;
    else exchange->amount = choice;
    bool isRight = true;
    for (uint32_t lane = 0; lane < kLanes && isRight; ++lane) isRight = from[lane] == exchange->LaneFor(lane);
    if (isRight) return true;
  }
  return false;
}

// Lanes as bits, where a mask compares their numbers, or some bits of these, with a constant.
bool FindMask(const SCOperand* mask, uint64_t* lanes) {
  const SCInst* compare = mask->GetDefInst();
  if (!compare || (compare->opcode != V_CMP_I32 && compare->opcode != V_CMP_U32) || !compare->GetSrc(1)->IsImm())
    return false;
  const SCInst* number = compare->GetSrcDefInst(0);
  uint32_t bits = kLanes - 1;
  if (number && number->opcode == V_AND_B32)
    for (uint32_t i = 0; i < 2; ++i)
      if (const SCOperand* some = number->GetSrc(i); some->IsImm()) {
        bits &= some->immLow, number = number->GetSrcDefInst(1 - i);
        break;
      }
  if (!number || number->opcode != LANE_ID) return false;
  *lanes = 0;
  for (uint32_t lane = 0; lane < kLanes; ++lane)
    *lanes |= uint64_t(EvalCompare(compare, lane & bits, compare->GetSrc(1)->immLow)) << lane;
  return true;
}

// The matched instruction that exchanges, and what it does.
const SCInstVectorAluDPP* Exchanging(const Match& match) {
  for (uint32_t k = 0;; ++k)
    if (const SCInstVectorAluDPP* move = match.GetMatchedInst(k)->As<SCInstVectorAluDPP>()) return move;
}
// Which lanes run is the same where the last instruction stands.
bool IsNear(const Match& match) {
  return Exchanging(match)->block == match.GetMatchedInst(match.pattern->sourceCount - 1)->block;
}

// Where a select takes the exchanged value.
uint64_t TakenLanes(const Match& match) {
  constexpr uint64_t kUpperHalf = ~uint64_t(0) << 32;
  return match.pattern->sourceCount == 5 ? kUpperHalf : match.GetMatchedImm(2, 1) | match.GetMatchedImm(3, 1) << 32;
}

}  // namespace

namespace check {

// ---- What follows an exchange is done by the same instruction

bool ComputesWithExchanged(const Match& match) {
  const SCInst* inst = match.GetMatchedInst(1);
  const SCSource& other = match.GetMatchedSrc(1, 1);
  return IsNear(match) && other.opnd->IsVectorRegister() && other.size == 4 &&
         other.opnd != match.GetMatchedInst(0)->GetDst() &&
         match.compiler->targetInfo->HasHardwareOpcode(inst->opcode, false);
}
// A select that puts something where no lane is read.
bool KeepsMissingLanes(const Match& match) {
  const SCInstVectorAluDPP* move = Exchanging(match);
  constexpr uint32_t kWave = 1, kRow = 2, kRotateLeft = 2;
  uint64_t lanes, missing = 0;
  if ((move->controlKind != kWave && move->controlKind != kRow) || move->direction >= kRotateLeft || !IsNear(match) ||
      !FindMask(match.GetMatchedSrc(1, 2).opnd, &lanes))
    return false;
  const Exchange exchange = {move->controlKind, move->direction, move->GetSrc(3)->immLow};
  for (uint32_t lane = 0; lane < kLanes; ++lane) missing |= uint64_t(exchange.LaneFor(lane) == kNoLane) << lane;
  return lanes == missing;
}
// … or only takes some banks and rows of lanes.
bool TakesBanksAndRows(const Match& match) { return IsNear(match) && ComputeBankRowMask(TakenLanes(match)).isValid; }

// Chips give 0 for lanes that are off. Some programs want these lanes' values.
static bool FindsValues(const Match& match) {
  const SCInst* receive = match.GetMatchedInst(match.pattern->sourceCount - 1);
  return !receive->As<SCInstVectorOp3ReceiveLane>()->noLaneTest || match.uniformity->HasAllLanes(receive->block);
}
bool SwizzlesLanes(const Match& match) { return FindsValues(match) && FindSwizzle(match) >= 0; }
bool ExchangesLanes(const Match& match) {
  Exchange exchange;
  return FindsValues(match) && FindExchange(match, &exchange);
}

// Where four lanes read each other, the vector unit does it faster.
bool PatternDsSwizzletoDppQP(const Match& match) {
  const SCInst* swizzle = match.GetMatchedInst(0);
  return swizzle->As<SCInstDataShare>()->offset0 >> 8 == 0x80 &&
         match.compiler->targetInfo->HasDppFeature(DppWithinFour) && swizzle->GetSrc(0)->IsVectorRegister();
}

}  // namespace check

namespace fix {

void SwizzleLanes(const Match& match) {
  match.GetReplacementInst(0)->As<SCInstDataShare>()->offset0 = FindSwizzle(match);
}
void ExchangeLanes(const Match& match) {
  Exchange exchange;
  FindExchange(match, &exchange);
  SCInst* move = match.GetReplacementInst(0);
  move->As<SCInstVectorAluDPP>()->controlKind = exchange.control;
  move->SetSrcImm(3, exchange.amount);
}
// What is exchanged how.
static SCInstVectorAluDPP* CopyExchange(const Match& match) {
  const SCInstVectorAluDPP* from = Exchanging(match);
  SCInstVectorAluDPP* to = match.GetReplacementInst(0)->As<SCInstVectorAluDPP>();
  to->aluOpcode = from->aluOpcode, to->controlKind = from->controlKind, to->direction = from->direction;
  to->keepOld = from->keepOld;
  to->CopyModifiers(from);
  return to;
}
void ComputeWithExchanged(const Match& match) {
  SCInstVectorAluDPP* both = CopyExchange(match);
  both->aluOpcode = match.GetMatchedInst(1)->opcode;
  both->CopyModifiers(match.GetMatchedInst(1)->AsVectorAlu());
}
void KeepMissingLanes(const Match& match) { CopyExchange(match)->keepOld = 1; }
void TakeBanksAndRows(const Match& match) {
  const BankRowMask mask = ComputeBankRowMask(TakenLanes(match));
  SCInst* move = CopyExchange(match);
  move->SetSrcImm(1, mask.banks), move->SetSrcImm(2, mask.rows);
}

}  // namespace fix

}  // namespace sc
