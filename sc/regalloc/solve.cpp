// Vector registers by costs: in place of the walk, when the client asks for it.
//
// Each value is a node, and its colours are the first registers that it may have. Where values are alive together, some
// distances between those are forbidden; a value that is copied to another would like to be where the copy is. Source
// and result of an instruction that overwrites its source are one node. Large programs, those that need most registers
// anyway and those with calls are left to the walk, and so is one for which no solution is found.
#include <algorithm>

#include "sc/regalloc/allocator.h"
#include "sc/regalloc/constraints.h"
#include "sc/regalloc/cost_graph.h"

namespace sc {

class SCRegisterAllocator::Solver {
 public:
  Solver(SCRegisterAllocator* allocator, Class* c)
      : allocator_(allocator), c_(*c), nodes_(arena()), unread_(arena()), alive_(arena()), always_(arena()) {
    alive_.SetUniverse(count());
    always_.SetUniverse(count());
    for (uint32_t reg = 0; reg < count(); ++reg)
      if (c_.values[reg].isInput) always_.Insert(reg);
  }

  bool Run() {
    constexpr uint32_t kMostValues = 46340, kMostAlive = 140, kMoreColours = 16;
    if (allocator_->functions_.size() > 1 || allocator_->callsClient_ || c_.followsClauses) return false;
    if (count() > kMostValues) return false;
    if (!FindNodes()) return false;
    VisitDefinitions([this](const Operand&, const Instruction&) { most_ = std::max(most_, count_); });
    if (most_ > kMostAlive || most_ > c_.budget) return false;
    const uint32_t taken = c_.fixed->Count();
    const uint32_t colours = std::min(most_ + taken + kMoreColours, c_.budget);

    graph_ = new (arena()) CostGraph(arena(), count(), colours);
    ForbidColours(colours);
    VisitDefinitions([this](const Operand& result, const Instruction& inst) { KeepApart(result, inst); });
    if (graph_->BytesOfWishes() > kMostWishes) return false;
    PreferCopies();
    graph_->Connect();
    return graph_->Reduce() && DecideInOrder() && graph_->Finish() && (TakeColours(), true);
  }

 private:
  static constexpr uint32_t kMostWishes = 64 << 20;  // bytes

  Arena* arena() const { return allocator_->workArena(); }
  uint32_t count() const { return c_.values.size(); }
  uint32_t First(uint32_t reg) const { return c_.values[reg].value->reg; }
  uint32_t NodeOf(uint32_t reg) const { return nodes_[First(reg)]; }

  bool FindNodes() {
    nodes_.Resize(count());
    for (uint32_t reg = 0; reg < count(); ++reg) {
      nodes_[reg] = reg;
      if (c_.values[reg].count > CostGraph::kMostDistance) return false;
    }
    for (uint32_t block : allocator_->order_)
      for (uint32_t i = c_.blocks[block].code; i < c_.blocks[block].end; ++i) {
        const Instruction& inst = c_.instructions[i];
        if (inst.inst->opcode == op::V_WRITELANE_B32) return false;  // lanes of a value are written one by one
        for (uint32_t s = 0; s < inst.sources && inst.results; ++s)
          if (const Operand& source = c_.SourcesOf(inst)[s]; source.place == Operand::Same) {
            if (source.first != First(source.first)) return false;
            nodes_[c_.ResultsOf(inst)->first] = nodes_[source.first];
          }
      }
    return true;
  }

  // ---- Who is alive where a value is defined

  void Insert(uint32_t reg) { count_ += !alive_.Contains(reg), alive_.Insert(reg); }
  void Remove(uint32_t reg) { count_ -= alive_.Contains(reg), alive_.Remove(reg); }
  void InsertAll(const Operand& operand) {
    for (uint32_t reg = operand.first; reg < operand.first + operand.count; ++reg) Insert(reg);
  }
  // From the last instruction to the first. `alive_` holds the results, too.
  template <class F>
  void VisitDefinitions(F visit) {
    unread_.Clear();
    for (uint32_t block : allocator_->order_) {
      const Block& own = c_.blocks[block];
      alive_.Clear();
      count_ = 0;
      auto leave = [this](uint32_t to) { c_.aliveAtStart[to].ForEach([this](uint32_t reg) { Insert(reg); }); };
      allocator_->ForEachWay(c_, block, leave, [this](const Operand& read) { InsertAll(read); });
      for (uint32_t reg : c_.kept) Insert(reg);
      for (uint32_t i = own.end; i-- > own.code;) {
        const Instruction& inst = c_.instructions[i];
        const Operand *results = c_.ResultsOf(inst), *sources = c_.SourcesOf(inst);
        for (uint32_t r = 0; r < inst.results; ++r) InsertAll(results[r]);
        for (uint32_t s = 0; s < inst.sources; ++s)
          if (sources[s].place == Operand::Held) InsertAll(sources[s]);
        for (uint32_t r = 0; r < inst.results; ++r) visit(results[r], inst);
        for (uint32_t r = 0; r < inst.results; ++r)
          for (uint32_t reg = results[r].first; reg < results[r].first + results[r].count; ++reg)
            if (!always_.Contains(reg)) Remove(reg);
        for (uint32_t s = 0; s < inst.sources; ++s) InsertAll(sources[s]);
      }
      for (uint32_t i = own.phis; i < own.code; ++i) {
        const Instruction& phi = c_.instructions[i];
        if (!phi.results) continue;
        const Operand& result = *c_.ResultsOf(phi);
        if (alive_.CountIn(result.first, result.first + result.count)) visit(result, phi);
        else unread_.PushBack(phi.inst);
      }
    }
  }

  // ---- Costs

  void ForbidColours(uint32_t colours) {
    for (uint32_t reg = 0; reg < count(); ++reg) {
      const VirtualRegister& v = c_.values[reg];
      if (First(reg) != reg) continue;
      for (uint32_t colour = 0; colour < colours; ++colour)
        if (v.isInput ? colour != uint32_t(v.assigned)
                      : colour + v.count > colours || !c_.fixed->IsRangeClear(colour, v.count))
          graph_->Forbid(nodes_[reg], colour);
    }
  }

  // A copy may share the register of what it is a copy of.
  bool IsCopyOf(uint32_t to, const Operand& result, uint32_t from, const Instruction& inst) const {
    if (inst.inst->opcode != op::MERGE) return false;
    for (uint32_t s = 0; s < inst.sources; ++s) {
      const Operand& source = c_.SourcesOf(inst)[s];
      if (from >= source.first && from < source.first + source.count && inst.results == 1 &&
          to - result.first == source.place + from - source.first)
        return true;
    }
    return false;
  }

  void KeepApart(const Operand& result, const Instruction& inst) {
    if (graph_->BytesOfWishes() > kMostWishes) return;
    alive_.ForEach([&](uint32_t other) {
      if (other >= result.first && other < result.first + result.count) return;
      const int32_t place = other - First(other);
      for (uint32_t d = 0; d < result.count; ++d)
        if (!IsCopyOf(result.first + d, result, other, inst))
          graph_->KeepApart(nodes_[result.first], NodeOf(other), int32_t(d) - place);
    });
  }

  void PreferCopies() {
    constexpr uint16_t kMove = 5;
    for (const Instruction& inst : c_.instructions) {
      if (!inst.results) continue;
      const Operand& result = *c_.ResultsOf(inst);
      for (uint32_t s = 0; s < inst.sources; ++s) {
        const Operand& source = c_.SourcesOf(inst)[s];
        if (source.place < 0 || !source.count) continue;
        const int32_t part = source.first - First(source.first);
        graph_->Prefer(nodes_[result.first], NodeOf(source.first), source.place - part, kMove);
      }
    }
  }

  // Copies first, then wide values, then all.
  bool DecideInOrder() {
    for (uint32_t pass = 0; pass < 3; ++pass)
      for (uint32_t i = c_.instructions.size(); i-- > 0;) {
        const Instruction& inst = c_.instructions[i];
        const bool copies = inst.inst->opcode == op::MERGE || inst.inst->IsPhi() || inst.inst->opcode == op::V_MOV_B32;
        for (uint32_t r = 0; r < inst.results; ++r) {
          const Operand& result = c_.ResultsOf(inst)[r];
          if ((pass == 2 || (pass == 1 ? result.count > 1 : copies)) && !graph_->Decide(nodes_[result.first]))
            return false;
        }
      }
    return true;
  }

  void TakeColours() {
    c_.used->Assign(*c_.fixed);
    for (uint32_t reg = 0; reg < count(); ++reg) {
      VirtualRegister& v = c_.values[reg];
      if (!v.isInput) v.assigned = graph_->ColourOf(NodeOf(reg)) + reg - First(reg);
      c_.used->SetBit(v.assigned);
    }
    for (SCInst* phi : unread_) allocator_->unreadPhis_.PushBack(phi);
  }

  SCRegisterAllocator* allocator_;
  Class& c_;
  CostGraph* graph_ = nullptr;
  Vector<uint32_t> nodes_;    // by a value's first register: its node, named by the first value in it
  Vector<SCInst*> unread_;    // phis
  RegisterSet alive_;
  RegisterSet always_;        // that have their registers from the start on, whichever instruction defines them
  uint32_t count_ = 0, most_ = 0;
};

bool SCRegisterAllocator::Solve(Class& c) { return Solver(this, &c).Run(); }

}  // namespace sc
