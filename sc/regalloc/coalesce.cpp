// Moves that needn't be.
//
// The walk gives a value its register before it knows all that the value will be copied to. Here, both sides of each
// move that is left get one register, if they may:
//
//     v[3] = …                           v[5] = …
//     v[4] = …                           v[6] = …
//     v[5]:8 = MERGE v[3], v[4]    →     v[5]:8 = MERGE v[5], v[6]        needs no code
//
// Values that share registers with what they are copied to already are a group, and change their registers together.
// Whether a group may go somewhere is told by timelines: each register has one, with a bit for each place in the
// program that is set while the register holds a value. Moves in inner loops come first.
//
// Two values that live at the same time may still share a register if one is a copy of the other: code is in
// single-assignment form, so nobody overwrites either. Only the members of two groups are compared for that, never all
// values with each other.
#include <algorithm>

#include "sc/regalloc/allocator.h"
#include "sc/regalloc/constraints.h"
#include "sc/target/target_info.h"

namespace sc {

class SCRegisterAllocator::Coalescer {
 public:
  Coalescer(SCRegisterAllocator* allocator, Class* c)
      : allocator_(allocator),
        c_(*c),
        moves_(arena()),
        values_(arena()),
        origins_(arena()),
        spans_(arena()),
        spansOf_(arena()),
        timelines_(arena()),
        blocked_(BitVector::Create(kMostRegisters, arena())) {}

  void Run() {
    FindMoves();
    const Aim aim = allocator_->AimOf(c_);
    auto isSaved = [this](const Move& move) { return IsSaved(move); };
    if (aim != Aim::FewRegisters && std::all_of(moves_.begin(), moves_.end(), isSaved)) return;
    FindGroups();
    FindLimit();
    DrawTimelines();
    std::stable_sort(moves_.begin(), moves_.end(), [](const Move& a, const Move& b) { return a.depth > b.depth; });
    SaveAll();
    if (aim == Aim::FewMoves) {
      AddTimelines(std::max(limit_, allocator_->WantedRegisters(c_)));
      SaveAll();
    }
    while (aim == Aim::FewRegisters && limit_ > 1 && effort_ < MostEffort() && EmptyLastRegister()) --limit_;
    c_.used->Assign(*c_.fixed);
    for (const VirtualRegister& v : c_.values)
      if (v.assigned != kNone) c_.used->SetBit(v.assigned);
  }

 private:
  static constexpr uint32_t kRounds = 3;
  static constexpr uint32_t kMostPairs = 256;    // of members that are compared
  static constexpr uint32_t kMostMembers = 64;  // of a group that changes its registers

  struct Move {  // values are named by their first virtual register
    uint32_t to, from;
    int32_t shift;  // where `from` begins, when its part is in its place in `to`
    uint32_t depth;  // of loops around
  };
  struct Value {
    uint32_t group;    // its first member
    uint32_t next;     // in the group, or kNoValue
    int32_t offset;    // where it begins, from where the first member does
    // In the first member:
    uint32_t last, count;
    bool stays;
  };
  struct Times {
    const Span *first, *last;
    const Span* begin() const { return first; }
    const Span* end() const { return last; }
  };

  Arena* arena() const { return allocator_->workArena(); }
  int32_t PlaceOf(uint32_t value) const { return c_.values[value].assigned; }
  bool IsSaved(const Move& move) const { return PlaceOf(move.to) + move.shift == PlaceOf(move.from); }
  Times TimesOf(uint32_t reg) const { return {spans_.begin() + spansOf_[reg], spans_.begin() + spansOf_[reg + 1]}; }
  template <class F>
  void ForEachMember(uint32_t group, F visit) const {
    for (uint32_t value = group; value != kNoValue; value = values_[value].next) visit(value);
  }

  // What changes its register may make room for others.
  void SaveAll() {
    bool saves = true;
    for (uint32_t round = 0; round < kRounds && saves; ++round) {
      saves = false;
      for (const Move& move : moves_) saves |= !IsSaved(move) && effort_ < MostEffort() && Save(move);
    }
    effort_ = 0;
  }

  // ---- What there is to do

  void AddMove(const SCOperand* to, uint32_t dword, const SCSource& source, uint32_t depth) {
    if (allocator_->ClassOf(source.opnd) != &c_ || !source.opnd->def || source.opnd->def->opcode == op::UNDEFINED)
      return;
    const Move move = {uint32_t(to->reg), uint32_t(source.opnd->reg), int32_t(dword) - source.subloc / 4, depth};
    if (PlaceOf(move.to) != kNone && PlaceOf(move.from) != kNone) moves_.PushBack(move);
  }

  void FindMoves() {
    for (const SCInst* merge : allocator_->function_->copies) {
      if (merge->opcode != op::MERGE || merge->GetNumDsts() != 1 || allocator_->ClassOf(merge->GetDst()) != &c_)
        continue;
      const uint32_t depth = merge->block->GetLoopValue();
      uint32_t dword = 0;
      for (const SCSource& source : merge->srcs()) {
        AddMove(merge->GetDst(), dword, source, depth);
        dword += Dwords(source);
      }
    }
    for (const SCBlock* join : allocator_->function_->joins)
      for (uint32_t from = 0; from < join->preds.size(); ++from) {
        const uint32_t depth = join->preds[from]->GetLoopValue();
        for (const SCInst* phi : join->insts) {
          if (!phi->IsPhi()) break;
          if (allocator_->ClassOf(phi->GetDst()) == &c_) AddMove(phi->GetDst(), 0, phi->src(from), depth);
        }
      }
  }

  void FindGroups() {
    const uint32_t count = c_.values.size();
    values_.Resize(count);
    for (uint32_t reg = 0; reg < count; ++reg) values_[reg] = {reg, kNoValue, 0, reg, 1, c_.values[reg].isInput};
    allocator_->FindOrigins(c_, &origins_);
    for (const Move& move : moves_)
      if (IsSaved(move)) Join(move.to, move.from);
    for (const Instruction& inst : c_.instructions)
      for (uint32_t i = 0; i < inst.sources && inst.results; ++i)
        if (const Operand& source = c_.SourcesOf(inst)[i]; source.place == Operand::Same)
          if (PlaceOf(source.first) != kNone) Join(c_.ResultsOf(inst)->first, c_.values[source.first].value->reg);
  }

  // Of two values that are where they should be.
  void Join(uint32_t a, uint32_t b) {
    a = values_[a].group, b = values_[b].group;
    if (a == b) return;
    if (values_[a].count < values_[b].count) std::swap(a, b);
    const int32_t shift = PlaceOf(b) - PlaceOf(a);
    Value &first = values_[a], &other = values_[b];
    first.count += other.count;
    first.stays |= other.stays;
    values_[first.last].next = b;
    first.last = other.last;
    ForEachMember(b, [&](uint32_t value) { values_[value].group = a, values_[value].offset += shift; });
  }

  void FindLimit() {
    limit_ = EndOfUsed(c_);
    if (allocator_->functions_.size() == 1) limit_ = allocator_->MostRegisters(c_, limit_);
  }

  // ---- Timelines

  void DrawTimelines() {
    // The spans of a register in a row.
    spansOf_.Resize(c_.values.size() + 2);
    for (const Span& span : c_.spans) ++spansOf_[span.reg + 2];
    for (uint32_t reg = 2; reg < spansOf_.size(); ++reg) spansOf_[reg] += spansOf_[reg - 1];
    spans_.Resize(c_.spans.size());
    for (const Span& span : c_.spans) spans_[spansOf_[span.reg + 1]++] = span;

    AddTimelines(limit_);
    for (const Span& span : spans_) timelines_[PlaceOf(span.reg)]->SetRange(span.begin, span.end - span.begin);
  }

  void AddTimelines(uint32_t end) {
    while (timelines_.size() < end) timelines_.PushBack(BitVector::Create(2 * c_.instructions.size() + 1, arena()));
    limit_ = end;
  }

  void Lift(uint32_t group) {
    ForEachMember(group, [this](uint32_t value) {
      for (uint32_t reg = value; reg < value + c_.values[value].count; ++reg)
        for (const Span& span : TimesOf(reg)) timelines_[PlaceOf(reg)]->ClearRange(span.begin, span.end - span.begin);
    });
  }

  void Put(uint32_t group, int32_t place) {
    ForEachMember(group, [&](uint32_t value) {
      const int32_t first = place + values_[value].offset;
      for (uint32_t d = 0; d < c_.values[value].count; ++d) {
        c_.values[value + d].assigned = first + d;
        for (const Span& span : TimesOf(value + d)) timelines_[first + d]->SetRange(span.begin, span.end - span.begin);
      }
    });
  }

  bool Fits(uint32_t group, int32_t place) {
    for (uint32_t value = group; value != kNoValue; value = values_[value].next) {
      const int32_t first = place + values_[value].offset;
      const uint32_t count = c_.values[value].count;
      if (first < 0 || first + count > limit_ || first % RegisterAlignment(c_.vector, count)) return false;
      if (!c_.fixed->IsRangeClear(first, count) || !blocked_->IsRangeClear(first, count)) return false;
      if (c_.values[value].crossesCall && !c_.overwritten->IsRangeClear(first, count)) return false;
      for (uint32_t d = 0; d < count; ++d)
        for (const Span& span : TimesOf(value + d)) {
          effort_ += 1 + (span.end - span.begin) / 256;
          if (!timelines_[first + d]->IsRangeClear(span.begin, span.end - span.begin)) return false;
        }
    }
    return true;
  }

  // ---- One move

  bool LiveTogether(uint32_t a, uint32_t b) {
    Times left = TimesOf(a), right = TimesOf(b);
    while (left.first != left.last && right.first != right.last) {
      ++effort_;
      if (left.first->end <= right.first->begin) ++left.first;
      else if (right.first->end <= left.first->begin) ++right.first;
      else return true;
    }
    return false;
  }

  // Whether members would overwrite each other where b begins `shift` registers behind a.
  bool Conflict(uint32_t a, uint32_t b, int32_t shift) {
    for (uint32_t v = a; v != kNoValue; v = values_[v].next)
      for (uint32_t w = b; w != kNoValue; w = values_[w].next) {
        const int32_t distance = values_[w].offset + shift - values_[v].offset;
        const int32_t end = std::min<int32_t>(c_.values[v].count, distance + c_.values[w].count);
        for (int32_t d = std::max(0, distance); d < end; ++d)
          if (origins_[v + d] != origins_[w + d - distance] && LiveTogether(v + d, w + d - distance)) return true;
      }
    return false;
  }

  bool Save(const Move& move) {
    uint32_t a = values_[move.to].group, b = values_[move.from].group;
    if (a == b) return false;
    int32_t shift = values_[move.to].offset + move.shift - values_[move.from].offset;
    if (values_[a].count < values_[b].count) std::swap(a, b), shift = -shift;
    const bool aStays = values_[a].stays, bStays = values_[b].stays;
    if (values_[b].count > kMostMembers || (aStays && bStays)) return false;

    const int32_t oldA = PlaceOf(a), oldB = PlaceOf(b);
    int32_t place = kNone;  // of a
    if (values_[a].count * values_[b].count > kMostPairs) {
      if (bStays) return false;
      Lift(b);
      if (Fits(b, oldA + shift)) place = oldA;
      Put(b, place == kNone ? oldB : place + shift);
    } else {
      if (Conflict(a, b, shift)) return false;
      Lift(a), Lift(b);
      auto fits = [&](int32_t at) {
        return (at == oldA || Fits(a, at)) && (at + shift == oldB || Fits(b, at + shift));
      };
      for (int32_t at : {std::min(oldA, oldB - shift), std::max(oldA, oldB - shift)})
        if (place == kNone && (at == oldA ? !bStays : !aStays) && fits(at)) place = at;
      for (int32_t at = 0; at < int32_t(limit_) && place == kNone && !aStays && !bStays; ++at)
        if (fits(at)) place = at;
      Put(a, place == kNone ? oldA : place);
      Put(b, place == kNone ? oldB : place + shift);
    }
    if (place != kNone) Join(a, b);
    return place != kNone;
  }

  // All that it holds goes to lower ones. False: not all of it can.
  bool EmptyLastRegister() {
    const int32_t last = limit_ - 1;
    if (c_.fixed->TestBit(last)) return false;
    for (uint32_t reg = 0; reg < c_.values.size(); ++reg) {
      if (PlaceOf(reg) != last) continue;
      const uint32_t group = values_[c_.values[reg].value->reg].group;
      if (values_[group].stays || values_[group].count > kMostMembers) return false;
      const int32_t old = PlaceOf(group);
      Lift(group);
      int32_t place = 0;
      --limit_;
      while (place < last && !Fits(group, place)) ++place;
      ++limit_;
      Put(group, place < last ? place : old);
      if (place == last) return false;
    }
    return true;
  }

  // A value that thousands are copied from has a long life, and it is looked at for each of them.
  uint32_t MostEffort() const { return 100000 + 32 * c_.instructions.size(); }

  SCRegisterAllocator* allocator_;
  Class& c_;
  Vector<Move> moves_;
  Vector<Value> values_;       // by first virtual register
  Vector<uint32_t> origins_;   // by virtual register: the one that it is a copy of, or itself
  Vector<Span> spans_;
  Vector<uint32_t> spansOf_;   // where those of a virtual register begin
  Vector<BitVector*> timelines_;
  BitVector* blocked_;         // registers that one value has for the whole program
  uint32_t limit_ = 0;
  uint32_t effort_ = 0;
};

void SCRegisterAllocator::SaveMoves(Class& c) { Coalescer(this, &c).Run(); }

}  // namespace sc
