// The search for pairs. What it is after, op_packing.h tells.
#include <algorithm>

#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/opt/halves/op_packing.h"
#include "sc/opt/halves/passes.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

// Looks for pairs of operations in a block that one instruction on both halves of a register can
// do, or, in the mode Demotes, only marks the operations that would pair as halves. PairBlock goes
// through a block window by window: Describe lists the instructions and the order they must keep,
// FindPairs tries plans, and Commit makes those that save instructions. A plan starts with one
// pair and grows through its operands. EvaluatePlan leaves it in shared members, so Commit must
// directly follow the evaluation of the plan it makes. In the mode Packs the window is then
// reordered and given to ApplyPairs.
constexpr uint32_t kJoins = 1024, kMade = UINT32_MAX;

bool IsImm(const SCInst* inst, uint32_t i) { return inst->GetSrc(i) && inst->GetSrc(i)->IsImm(); }

// Of the result's two halves, which are bytes 0 and 1 of source 1, or 4 and 5 of source 0.
constexpr uint32_t kLowOfBoth[2] = {0x05040100, 0x01000504};

// In the form that has no room for it when it picks an upper half.
bool HasLiteral(const SCInst* inst) {
  if (!inst->HasNoVop3OnlyFlag()) return false;
  for (uint32_t i = 0; i < inst->GetNumSrcOperands(); ++i)
    if (inst->TestSrcOperand(i)) return true;
  return false;
}

// The phi that takes the result, if all others want no more than a half.
const SCInst* OnlyPhiOf(const SCInst* inst) {
  // Null comes back both when no reader wants more than a half and when two such uses exist, even
  // two of the same phi. WillBePaired takes null as a no.
  const SCInst* phi = nullptr;
  for (const SCUse& use : inst->GetDst()->uses) {
    if (ReadsHalf(use)) continue;
    if (phi || !use.inst->IsPhi()) return nullptr;
    phi = use.inst;
  }
  return phi;
}

// What only stands where it does because of others.
enum class Order : uint8_t { Free, Scalar, Load, Store, Fence };
Order OrderOf(const SCInst* inst) {
  const auto isPlace = [](const SCOperand* operand) {
    return operand && (operand->kind == kind::M0 || operand->kind == kind::Exec || operand->kind == kind::Vcc ||
                       operand->kind == kind::Scc || operand->kind == kind::FixedVector);
  };
  // The order of these tests matters: a vector or scalar operation that touches a hardware
  // register must become a fence before the tests below could call it free.
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
    const SCOperand* dst = inst->GetDst(i);
    if (dst && dst->IsHardwareRegKind()) return Order::Fence;
  }
  for (const SCSource& source : inst->srcs())
    if (isPlace(source.opnd)) return Order::Fence;
  if (inst->opcode == MERGE || inst->opcode == MEMORY_MERGE) return Order::Free;
  // What reads other lanes is ordered like a load: it may pass others of its sort, but no store
  // that follows may come before it.
  if (inst->IsVectorAlu()) return inst->flags & SCFlagCrossLane || inst->IsDpp() ? Order::Load : Order::Free;
  if (inst->IsScalarAlu()) return Order::Scalar;
  if (inst->MustStay() && !inst->IsStore()) return Order::Fence;
  if (inst->IsLoad()) return Order::Load;
  return inst->IsStore() ? Order::Store : Order::Fence;
}

}  // namespace

SCOpPacking::SCOpPacking(Compiler* compiler, Mode mode, const Vector<uint8_t>* allowed)
    : compiler_(compiler),
      mode_(mode),
      allowed_(allowed),
      nodes_(compiler->passArena()),
      nodeOf_(compiler->passArena()),
      selected_(compiler->passArena()),
      plan_(compiler->passArena()),
      candidates_(compiler->passArena()),
      joins_(compiler->passArena()),
      joinsOfPlan_(compiler->passArena()),
      made_(compiler->passArena()),
      usesHighLoads_(compiler->targetInfo->HasSubDwordFeature(SubDwordHalves) && !compiler->IsSwitchOn(Switch::NoD16Hi)) {
  // A push beyond the reserved room could move the nodes, and then IndexOf and pointers held
  // across calls would be wrong. Describe therefore stops at kWindow.
  nodes_.Reserve(kWindow);  // they are referred to by address
  nodeOf_.Resize(compiler->nextInstId);
  if (mode == Demotes) selected_.Resize(compiler->nextInstId);
  joins_.Resize(kJoins);
}

// ---- What a window holds

uint64_t SCOpPacking::KeyOf(const SCInst* inst) const {
  // The key is equal for two operations exactly if opcode, the modes, clamp and precise are equal,
  // since one packed instruction has a single setting for both halves. Zero means that the
  // operation can't be packed with another of its kind; it may still take part in a HighHalf pair.
  const SCInstVectorAlu* alu = CanGain(inst) ? inst->AsVectorAlu() : nullptr;
  if (!alu || alu->IsDpp() || inst->flags & (SCFlagCrossLane | SCFlagKeep) || inst->GetNumDsts() != 1) return 0;
  const SCOperand* dst = inst->GetDst();
  if (dst->kind != kind::VectorTemp || dst->size != 4 || alu->outputModifier || alu->resultExtend) return 0;
  const uint32_t count = inst->GetNumSrcOperands();
  uint32_t opcode = inst->opcode;
  if (mode_ == Demotes) opcode = GetHalfForm(opcode);
  // Demotes asks about the half form of the operation, Packs about the operation itself; without a
  // packed form on this target there is nothing to pair.
  if (opcode == Absent || compiler_->targetInfo->Get32BitOpcode(opcode, true) == Absent) return 0;
  if (inst->dstWidth < 4) {  // what is kept of the result's register must be clear
    const SCOperand* kept = inst->GetSrc(count);
    // The kept value is the source behind the ordinary operands. Only a write to the lower half
    // with a constant zero kept above it passes.
    if (inst->dstByte || inst->dstWidth != 2 || !kept || !kept->IsImm() || kept->immLow) return 0;
  }
  for (uint32_t i = 0; i < count; ++i) {
    const SCSource& source = inst->src(i);
    if (!source.opnd || source.size > 4 || inst->GetSrcAbs(i)) return 0;  // packed ones take no absolute value
    if (source.opnd->IsImm()) continue;
    if (!source.opnd->IsVectorRegister() && !source.opnd->IsScalarRegister()) return 0;
    // A packed operation picks whole halves, so a source may start at byte 0 or 2 but not at 1 or
    // 3. In Demotes the source is still a full 32-bit value.
    if (source.size < (mode_ == Packs ? 2 : 4) || source.subloc % 2) return 0;
  }
  return opcode | uint64_t(alu->denormMode) << 16 | uint64_t(alu->roundMode) << 24 | uint64_t(alu->ieeeMode) << 32 |
         uint64_t(alu->highHalfMode) << 40 | uint64_t(alu->clamp) << 48 | uint64_t(alu->precise) << 56;
}

SCOpPacking::Node* SCOpPacking::NodeOf(const SCInst* def) {
  // Entries hold the index plus one, so that zero can mean none. Instructions made after the
  // constructor ran may have ids beyond the table.
  const uint32_t place = def && def->block == block_ && def->id < nodeOf_.size() ? nodeOf_[def->id] : 0;
  if (!place || place > nodes_.size()) return nullptr;
  return nodes_[place - 1].inst == def ? &nodes_[place - 1] : nullptr;  // else it stood in an earlier window
}

void SCOpPacking::Describe(SCInst* first) {
  nodes_.Clear();
  for (SCInst* inst = first; inst && nodes_.size() < kWindow && !inst->IsTerminatorLike(); inst = inst->GetNextInst()) {
    Node node = {};
    node.inst = inst;
    node.next = node.partner = node.planned = kNone;
    node.key = KeyOf(inst);
    const SCOperand* dst = inst->GetNumDsts() == 1 ? inst->GetDst() : nullptr;
    if (dst && dst->kind == kind::VectorTemp && dst->size == 4) {
      // True only for a result that has readers, all of which take a half. The first reader that
      // wants more turns it off and asks for a copy instead.
      node.halfUses = !dst->uses.empty();
      constexpr uint32_t kMostUses = 16;
      for (const SCUse& use : dst->uses) {
        if (!ReadsHalf(use)) {
          node.halfUses = false, node.needsCopy = true;
          break;
        }
        // With more than 16 uses literals aren't looked for, which bounds the work;
        // CountEscapingUses then charges nothing for them.
        node.hasLiteralReader |= dst->uses.size() <= kMostUses && HasLiteral(use.inst);
      }
      const bool isPlain = !(inst->flags & (SCFlagMasked | SCFlagKeep | SCFlagMaySkip | SCFlagCrossLane)) &&
                           (inst->dstWidth == 4 || node.key) && !inst->IsDpp() && !inst->IsInterp() && !inst->IsMix();
      if (const SCInstVectorAlu* alu = inst->AsVectorAlu())
        node.fillsHalf = isPlain && !alu->resultExtend && inst->IsPackingCandidate();
      else if (inst->IsLoad() && UpperHalfForm(inst) != NONE) {
        const SCInstUbufLoad* buffer = inst->As<SCInstUbufLoad>();
        node.fillsHalf = isPlain && usesHighLoads_ && !(buffer && (buffer->lds || buffer->tfe));
      }
    }
    nodes_.PushBack(node);
    nodeOf_[inst->id] = nodes_.size();
  }

  constexpr uint32_t kBuckets = 64;
  uint16_t latest[kBuckets];
  std::fill(latest, latest + kBuckets, kNone);
  // Going backwards makes each chain run from earlier to later instructions. Keys that differ can
  // fall into one bucket, so whoever follows a chain must still compare keys.
  for (uint32_t i = nodes_.size(); i--;) {
    if (!nodes_[i].key) continue;
    uint16_t& bucket = latest[nodes_[i].key % kBuckets];
    nodes_[i].next = bucket;
    bucket = i;
  }
  FindOrder();
}

// Sources come first; memory keeps its order, but that loads wait for no other state than theirs; and so do scalar
// operations, which share a condition bit.
void SCOpPacking::FindOrder() {
  // Each set collects what a later instruction of that sort must wait for. The needs of a node are
  // transitively closed: with 3 needing 2 and 2 needing 1, node 3 has both 1 and 2. Later tests
  // for dependence thus are a single lookup.
  Set accesses = {}, stores = {}, scalars = {}, fence = {};
  for (uint32_t i = 0; i < nodes_.size(); ++i) {
    Node& node = nodes_[i];
    node.needs = fence;
    for (const SCSource& source : node.inst->srcs()) {
      const Node* def = source.opnd ? NodeOf(source.opnd->GetDefInst()) : nullptr;
      if (!def) continue;
      // Definitions in the window stand before their readers, so their needs are already complete
      // here.
      node.needs.Add(def->needs);
      node.needs.Add(IndexOf(def));
    }
    const auto putBehind = [&](Set& others) {
      node.needs.Add(others);
      // Replacing the set loses nothing, because the node's needs have just taken it in.
      others = node.needs;
      others.Add(i);
    };
    switch (OrderOf(node.inst)) {
      case Order::Free: break;
      case Order::Scalar: putBehind(scalars); break;
      case Order::Load:
        accesses.Add(node.needs);
        accesses.Add(i);
        break;
      case Order::Store:
        // A store waits for the loads seen before it, and through putBehind for the earlier
        // stores.
        node.needs.Add(accesses);
        putBehind(stores);
        break;
      case Order::Fence:
        // A fence waits for everything before it, and since every later node starts out with this
        // set, nothing crosses it in either direction.
        for (uint32_t k = 0; k < i; ++k) fence.Add(k);
        node.needs = fence;
        fence.Add(i);
        break;
    }
  }
}

// An instruction that does nothing but put the lower halves of two results into one register.
bool SCOpPacking::FindCombined(const SCInst* inst, uint16_t* low, uint16_t* high) {
  uint32_t lowSource = 0;
  if (inst->opcode == V_PERM_B32) {
    if (!IsImm(inst, 2)) return false;
    const uint32_t selector = inst->GetSrc(2)->immLow;
    if (selector != kLowOfBoth[0] && selector != kLowOfBoth[1]) return false;
    // Selector 0x05040100 has bytes 0 and 1 at the bottom, which belong to source 1, so source 1
    // is the lower half. With 0x01000504, and with V_PACK_B32_F16, it is source 0.
    lowSource = selector == kLowOfBoth[0];
  } else if (inst->opcode != V_PACK_B32_F16) {
    return false;
  }
  for (uint32_t i : {0, 1}) {
    if (!inst->GetSrc(i) || inst->GetSrc(i)->IsConstant() || inst->src(i).subloc) return false;
    // Both halves must be computed in this window, and by different instructions; a result
    // combined with itself is no pair.
    const Node* node = NodeOf(inst->GetSrcDefInst(i));
    if (!node) return false;
    (i == lowSource ? *low : *high) = IndexOf(node);
  }
  return KeepsHalves(inst) && *low != *high;
}

// ---- Which pairs pay

PairKind SCOpPacking::ClassifyPair(const Node& low, const Node& high) const {
  // Two instructions can only become one, or stand side by side, if neither waits for the other,
  // be it directly or through others.
  if (&low == &high || low.needs.Has(IndexOf(&high)) || high.needs.Has(IndexOf(&low))) return PairKind::None;
  if (low.key && low.key == high.key) return mode_ == Demotes ? PairKind::Demotable : PairKind::Packed;
  if (mode_ == Demotes || !low.halfUses || !high.halfUses) return PairKind::None;
  const SCInst *a = low.inst, *b = high.inst;
  // This conversion takes two floats, but here each uses only its first source and has a constant
  // as the second. One instruction can then convert both.
  if (a->opcode == V_CVT_PKRTZ_F16_F32 && b->opcode == V_CVT_PKRTZ_F16_F32) {
    const SCInstVectorAlu *x = a->AsVectorAlu(), *y = b->AsVectorAlu();
    const bool areSingle = IsImm(a, 1) && IsImm(b, 1) && a->dstWidth == 4 && b->dstWidth == 4;
    if (areSingle && x->denormMode == y->denormMode && x->clamp == y->clamp) return PairKind::Conversion;
  }
  // From here on both instructions stay: the second writes into the upper half of the first one's
  // register. If the first writes only a part itself, it must have a key, which vouches for a
  // cleared upper half.
  if (!high.fillsHalf || (a->dstWidth < 4 && !low.key)) return PairKind::None;
  if (b->IsVectorAlu()) return a->IsVectorAlu() ? PairKind::HighHalf : PairKind::None;
  return low.fillsHalf && a->kind == b->kind ? PairKind::HalfLoad : PairKind::None;
}

// Unless it would have to stand in front of a pair that must stand in front of it.
bool SCOpPacking::AddPair(uint16_t low, uint16_t high, PairKind kind) {
  if (plan_.size() == kLongestPlan) return false;
  Node &a = nodes_[low], &b = nodes_[high];
  // A conflict needs both directions, so the pairs are gone through only if the plan waits for one
  // of the two and one of the two waits for the plan.
  const bool isNeeded = membersNeed_.Has(low) || membersNeed_.Has(high);
  if (isNeeded && (a.needs.Meets(members_) || b.needs.Meets(members_)))
    for (const PackPair& pair : plan_) {
      const Node &p = nodes_[pair.low], &q = nodes_[pair.high];
      const auto needs = [](const Node& one, const Node& other, uint32_t x, uint32_t y) {
        return one.needs.Has(x) || one.needs.Has(y) || other.needs.Has(x) || other.needs.Has(y);
      };
      // Say the plan has the pair 1 and 5, and 2 and 4 are to be added. If 2 needs 1 and 5 needs
      // 4, each pair would have to come first, so the new one is refused.
      if (needs(a, b, pair.low, pair.high) && needs(p, q, low, high)) return false;
    }
  // These marks count only while the plan number matches, so a dropped plan needn't be cleaned up.
  a.plan = b.plan = planNumber_;
  a.planned = high, b.planned = low;
  for (uint32_t i : {low, high}) members_.Add(i), membersNeed_.Add(nodes_[i].needs);
  plan_.PushBack({low, high, kind});
  return true;
}

// What an instruction costs that puts the two into one register, unless the plan or an older one has it already.
int32_t SCOpPacking::JoinCost(const SCSource& low, const SCSource& high) {
  const uint32_t hash = uint32_t(low.opnd->reg) * 0x9E3779B1 ^ uint32_t(high.opnd->reg) * 0x85EBCA77 ^
                        (low.subloc * 64 + high.subloc) * 0xC2B2AE3D;
  const uint32_t place = (hash ^ hash >> 15) % kJoins;
  Join& join = joins_[place];
  if ((join.plan == planNumber_ || join.plan == kMade) && join.low == low.opnd && join.high == high.opnd &&
      join.lowByte == low.subloc && join.highByte == high.subloc)
    return 0;
  // A join that is really made keeps its place in the table. Another one that hashes there isn't
  // remembered and may be counted again, which only makes a plan look dearer.
  if (join.plan != kMade) {
    join = {low.opnd, high.opnd, low.subloc, high.subloc, planNumber_};
    joinsOfPlan_.PushBack(place);
  }
  if (mode_ == Packs) return low.opnd->IsVectorRegister() || high.opnd->IsVectorRegister() ? 1 : 2;
  const SCInst *a = low.opnd->GetDefInst(), *b = high.opnd->GetDefInst();  // floats are rounded to halves first
  const auto isHalf = [this](const SCInst* def) {
    const Node* node = NodeOf(def);
    return (node && node->partner != kNone) || (def && def->opcode == V_CVT_F32_F16);
  };
  if (!isHalf(a) || !isHalf(b)) return 2;
  // Costs 1, or nothing where both values were widened from halves whose sources lie together.
  return a->opcode != V_CVT_F32_F16 || b->opcode != V_CVT_F32_F16 || !LieTogether(a->src(0), b->src(0));
}

// One constant for both halves needs a register, unless it is short and they are equal. Alone, each needs one in
// operations of three sources, unless it is short.
int32_t SCOpPacking::ConstantPairCost(const SCInst* low, const SCInst* high, uint32_t i) const {
  if (mode_ == Demotes) return 0;
  const uint32_t a = low->GetSrc(i)->immLow & 0xFFFF, b = high->GetSrc(i)->immLow & 0xFFFF;
  const bool isShort = compiler_->targetInfo->IsInlineConstant16(a);
  if (a == b && isShort) return 0;
  if (low->GetNumSrcOperands() < 3) return 1;
  // For three sources, two different long constants give 1 - 1 - 1 = -1: one register replaces
  // two. A single long one gives 0, two different short ones give 1.
  return 1 - !isShort - (a != b && !compiler_->targetInfo->IsInlineConstant16(b));
}

int32_t SCOpPacking::OperandPairCost(const SCInst* lowInst, const SCInst* highInst, uint32_t i) {
  const SCSource &low = lowInst->src(i), &high = highInst->src(i);
  if (low.opnd->IsImm() && high.opnd->IsImm()) return ConstantPairCost(lowInst, highInst, i);
  if (low.opnd->IsImm() || high.opnd->IsImm()) return 2;
  if (mode_ == Packs ? LieTogether(low, high) : low.opnd == high.opnd && low.subloc == high.subloc) return 0;
  if (mode_ == Packs && WillBePaired(low.opnd->GetDefInst(), high.opnd->GetDefInst())) return 0;
  Node *a = NodeOf(low.opnd->GetDefInst()), *b = NodeOf(high.opnd->GetDefInst());
  if (!a || !b || low.subloc || high.subloc) return JoinCost(low, high);
  const uint16_t lowIndex = IndexOf(a), highIndex = IndexOf(b);
  // Asked before the next test, which would charge for a join. Partners point at each other, so a
  // committed pair is found in either order; a planned one likewise.
  if (a->partner == highIndex || (a->plan == planNumber_ && a->planned == highIndex)) return 0;
  if (a->partner != kNone || b->partner != kNone || a->plan == planNumber_ || b->plan == planNumber_)
    return JoinCost(low, high);
  // Here the plan grows: the two definitions become a pair of their own, and EvaluatePlan reaches
  // their operands later in its loop. Fusing them saves one instruction, hence -1; the kinds that
  // keep both save none.
  const PairKind kind = ClassifyPair(*a, *b);
  if (kind == PairKind::None || !AddPair(lowIndex, highIndex, kind)) return JoinCost(low, high);
  return kind == PairKind::HighHalf || kind == PairKind::HalfLoad ? 0 : -1;
}

// Phis of which a pair gives the values of some way in.
bool SCOpPacking::WillBePaired(const SCInst* low, const SCInst* high) {
  if (!low || !high || !low->IsPhi() || !high->IsPhi() || low == high || low->block != high->block) return false;
  bool hasPair = false;
  for (uint32_t i = 0; i < low->GetSrcCount() && !hasPair; ++i) {
    const Node *a = NodeOf(low->GetSrcDefInst(i)), *b = NodeOf(high->GetSrcDefInst(i));
    // One way in with a pair is enough. The phis themselves may have only readers of halves.
    hasPair = a && b && (a->partner == IndexOf(b) || (a->plan == planNumber_ && a->planned == IndexOf(b)));
  }
  return hasPair && HasOnlyHalfUses(low) && HasOnlyHalfUses(high);
}

// Whoever reads the results in 32 bits gets copies.
int32_t SCOpPacking::CountEscapingUses(const PackPair& pair) {
  const Node &low = nodes_[pair.low], &high = nodes_[pair.high];
  int32_t cost = 0;
  if (mode_ == Packs) {
    // A reader with a literal costs one instruction, unless it is paired itself, now or by this
    // plan.
    if (high.hasLiteralReader)
      for (const SCUse& use : high.inst->GetDst()->uses) {
        const Node* reader = NodeOf(use.inst);
        cost += HasLiteral(use.inst) && !(reader && (reader->partner != kNone || reader->plan == planNumber_));
      }
    // Each result with a full reader needs a copy of its own. Only if both go to phis that will be
    // paired as well do the two copies fall away.
    if (!low.needsCopy || !high.needsCopy) return cost + low.needsCopy + high.needsCopy;
    return cost + (WillBePaired(OnlyPhiOf(low.inst), OnlyPhiOf(high.inst)) ? 0 : 2);
  }
  const auto escapes = [this](const SCUses& uses) {
    constexpr uint32_t kMostUses = 16;
    if (uses.size() > kMostUses) return true;
    for (const SCUse& use : uses) {
      const Node* reader = NodeOf(use.inst);
      const bool wantsHalf = use.inst->opcode == V_CVT_PKRTZ_F16_F32;
      // A reader that stays in 32 bits makes its value escape. Each value is charged once, however
      // many such readers it has.
      if (!wantsHalf && (!reader || (reader->partner == kNone && reader->plan != planNumber_))) return true;
    }
    return false;
  };
  return escapes(low.inst->GetDst()->uses) + escapes(high.inst->GetDst()->uses);
}

// The instructions by which a plan makes the code longer: what it has more than it saves.
int32_t SCOpPacking::EvaluatePlan(uint16_t low, uint16_t high, int32_t base) {
  ++planNumber_;
  plan_.Clear();
  joinsOfPlan_.Clear();
  members_ = membersNeed_ = {};
  const PairKind kind = ClassifyPair(nodes_[low], nodes_[high]);
  // A positive result means no gain, so callers needn't tell a plan that is impossible from one
  // that doesn't pay.
  if (kind == PairKind::None || !AddPair(low, high, kind)) return 1;
  int32_t cost = base - (kind != PairKind::HighHalf && kind != PairKind::HalfLoad);
  for (uint32_t i = 0; i < plan_.size(); ++i) {
    // Taken by value, since OperandPairCost may append to the plan while this pair is in use. For
    // the same reason the loop asks for the size anew each time.
    const PackPair pair = plan_[i];
    const SCInst *a = nodes_[pair.low].inst, *b = nodes_[pair.high].inst;
    // Other kinds leave their sources where they are, so their operands need no joining.
    if (pair.kind == PairKind::Packed || pair.kind == PairKind::Demotable)
      for (uint32_t s = 0; s < a->GetNumSrcOperands(); ++s) cost += OperandPairCost(a, b, s);
  }
  // Only now is it known which readers belong to the plan, so this can't be part of the loop
  // above.
  for (const PackPair& pair : plan_) cost += CountEscapingUses(pair);
  visits_ += plan_.size();
  return cost;
}

void SCOpPacking::Consider(uint16_t low, uint16_t high, int32_t base) {
  const int32_t cost = EvaluatePlan(low, high, base);
  if (cost < best_.cost) best_ = {low, high, int16_t(base), int16_t(cost)};
}

// Plans are found from the window's end on: there they begin. The best one is made first, the others if they still pay.
// Whatever lies beside the new pairs is judged again. False: no plan pays.
bool SCOpPacking::FindPairs() {
  candidates_.Clear();
  ++round_;
  for (uint32_t i = nodes_.size(); i-- && visits_ < kVisits * kWindow;) {
    Node& node = nodes_[i];
    // A node is judged once and then left alone until Commit, or a plan that no longer pays,
    // clears the mark.
    if (node.judged) continue;
    node.judged = true;
    best_ = {};
    uint16_t low, high;
    if (mode_ == Packs && FindCombined(node.inst, &low, &high)) {
      // The base of -1 stands for the combining instruction, which the pair makes needless. If
      // fusing saves another and the operands cost nothing, the plan comes to -2.
      if (nodes_[low].partner == kNone && nodes_[high].partner == kNone) Consider(low, high, -1);
    } else if (node.key && node.partner == kNone && node.covered != round_) {
      uint32_t tried = 0;
      // The limit counts steps along the chain, including nodes of other keys.
      for (uint16_t k = node.next; k != kNone && tried < kPartners; k = nodes_[k].next, ++tried)
        if (nodes_[k].key == node.key && nodes_[k].partner == kNone) Consider(i, k, 0);
    }
    if (!best_.cost) continue;
    candidates_.PushBack(best_);
    // The shared plan is that of the last partner tried, not of the best one, so it is built
    // again. Its members then start no plans of their own in this round.
    EvaluatePlan(best_.low, best_.high, best_.base);
    for (const PackPair& pair : plan_) nodes_[pair.low].covered = nodes_[pair.high].covered = round_;
  }
  std::stable_sort(candidates_.begin(), candidates_.end(),
                   [](const Candidate& a, const Candidate& b) { return a.cost < b.cost; });
  bool found = false;
  for (const Candidate& c : candidates_) {
    if (nodes_[c.low].partner != kNone || nodes_[c.high].partner != kNone) continue;
    // Plans committed just before may have taken members or changed costs, so the old cost can't
    // be relied on. If it no longer pays, both are open to judgement again.
    if (EvaluatePlan(c.low, c.high, c.base) < 0) Commit(), found = true;
    else nodes_[c.low].judged = nodes_[c.high].judged = false;
  }
  return found;
}

void SCOpPacking::Commit() {
  for (uint16_t place : joinsOfPlan_) joins_[place].plan = kMade;
  for (const PackPair& pair : plan_) {
    Node &a = nodes_[pair.low], &b = nodes_[pair.high];
    // AddPair compares pairs two at a time; a circle through three or more shows up only here,
    // once earlier pairs have passed on their needs.
    if (a.needs.Has(pair.high) || b.needs.Has(pair.low)) continue;  // by way of other pairs
    a.partner = pair.high, b.partner = pair.low;
    a.kind = b.kind = pair.kind, b.isHigh = true;
    if (mode_ == Demotes) selected_[a.inst->id] = selected_[b.inst->id] = true;
    // The pair now stands in one spot, so each member waits for what either needs, and whoever
    // waits for one waits for both. This keeps the needs closed, on which Place and ClassifyPair
    // rely.
    Set both = a.needs;
    both.Add(b.needs);
    a.needs = b.needs = both;
    both.Add(pair.low);
    both.Add(pair.high);
    for (Node& node : nodes_)
      if (&node != &a && &node != &b && (node.needs.Has(pair.low) || node.needs.Has(pair.high))) node.needs.Add(both);
    for (const Node* member : {&a, &b}) {
      for (const SCUse& use : member->inst->GetDst()->uses)
        if (Node* reader = NodeOf(use.inst)) reader->judged = false;
      for (const SCSource& source : member->inst->srcs())
        if (Node* def = source.opnd ? NodeOf(source.opnd->GetDefInst()) : nullptr) def->judged = false;
    }
  }
}

// ---- The order in which pairs stand side by side

void SCOpPacking::Place(uint32_t i, SCInst** at, Set* placed) {
  if (placed->Has(i)) return;
  const Node& node = nodes_[i];
  uint32_t members[2] = {i, node.partner};
  // The lower one comes first, because the other may write into the register that it leaves.
  if (node.isHigh) std::swap(members[0], members[1]);
  const uint32_t count = node.partner == kNone ? 1 : 2;
  // Marked before the recursion, so that neither member is placed a second time from within.
  for (uint32_t k = 0; k < count; ++k) placed->Add(members[k]);
  // Looking at one member's needs is enough, for Commit made them equal. What is missing is
  // computed anew after each call, since that may have placed several.
  for (uint32_t w = 0; w < kWindow / 64; ++w)
    while (const uint64_t missing = node.needs.words[w] & ~placed->words[w])
      Place(64 * w + __builtin_ctzll(missing), at, placed);
  for (uint32_t k = 0; k < count; ++k) {
    SCInst* inst = nodes_[members[k]].inst;
    // Everything in front of this position is placed already. An instruction that stands right
    // there stays, and the position moves on past it.
    if (inst == *at) *at = inst->GetNextInst();
    else inst->MoveBefore(*at);
  }
}

// Whether it could ever be one of a pair that gains something.
bool SCOpPacking::CanGain(const SCInst* inst) const {
  if (mode_ == Demotes) return (*allowed_)[inst->id];
  return inst->IsVectorAlu() && (inst->row().dstSize == 2 || inst->opcode == V_CVT_PKRTZ_F16_F32);
}

bool SCOpPacking::PairBlock(SCBlock* block) {
  uint32_t count = 0;
  for (const SCInst* inst : block->insts) count += CanGain(inst);
  // A pair takes two that can gain.
  if (count < 2) return false;
  block_ = block;
  bool foundAny = false;
  SCInst* first = block->GetFirstInst();
  while (first && first->IsPhiOrMarker()) first = first->GetNextInst();
  while (first) {
    Describe(first);
    if (nodes_.empty()) break;
    // The first instruction may be moved, so the window's start is remembered by the one before
    // it, which stays; null means the start of the block.
    SCInst* before = first->GetPrevInst();
    SCInst* next = nodes_.back().inst->GetNextInst();
    visits_ = 0;
    // Joins made in an earlier window aren't counted as present in this one.
    for (Join& join : joins_) join.plan = 0;
    bool found = false;
    while (FindPairs()) found = true;
    foundAny |= found;
    if (found && mode_ == Packs) {
      SCInst* at = first;
      Set placed = {};
      for (uint32_t i = 0; i < nodes_.size(); ++i) Place(i, &at, &placed);
      ApplyPairs(before ? before->GetNextInst() : block->GetFirstInst(), next);
    }
    first = next;
  }
  return foundAny;
}

// Where nobody reads the upper half of a result, it needn't be cleared.
static void FreeUpperHalf(SCInst* inst) {
  if (inst->dstWidth != 2 || inst->dstByte || !inst->IsVectorAlu() || !inst->row().keepsHalf) return;
  const uint32_t kept = inst->GetTiedSrcIndex();
  if (!IsImm(inst, kept) || inst->GetNumDsts() != 1 || !HasOnlyHalfUses(inst)) return;
  // Without the kept source, and with a width of 4, the instruction counts as writing the whole
  // register, and what lands in the upper half is of no concern to its readers.
  inst->RemoveSrc(kept);
  inst->dstWidth = 4;
}

void PackHalves(Compiler* compiler) {
  SCOpPacking packing(compiler, SCOpPacking::Packs);
  bool found = false;
  for (SCBlock* block : compiler->cfg->blocks) {
    for (SCInst* inst : block->insts) RemoveHalfCombiner(inst);
    found |= packing.PairBlock(block);
  }
  if (found) PairPhis(compiler);
  // Comes after all pairing, so that the readers are judged as the pairs have left them.
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) FreeUpperHalf(inst);
}

}  // namespace sc
