// Clauses: loads of images that the hardware may run as one, since they read the same image close by.
//
//     v4 = sample image, a          NOTE 8                     they stay together from here on, whatever moves later;
//     v5 = sample image, b    →     v4 = sample image, a       between two clauses in a row, the assembler puts a pause
//     v6 = sample other, c          v5 = sample image, b
//                                   NOTE 9
//                                   NOTE 8
//                                   v6 = sample other, c
//                                   NOTE 9
//
// Register allocation puts copies between them, so the second run of the scheduler first looks what is left of a
// clause. There it is a group that nothing parts.
//
// The order that a strategy has found for a block counts wide values as free. So they may stand far from their readers;
// here each comes in front of the first one, and never inside of a clause that doesn't compute its parts. Those with
// constants stay: moves that make these fill the time that others wait.
#include "sc/core/build.h"
#include "sc/core/inst_fields.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/opt/order/trial.h"

namespace sc {
namespace {

SCInst* Note(const SCBlockDAGInfo& dag, uint32_t kind) {
  SCInst* note = SCInst::Create(dag.compiler, op::NOTE);
  note->As<SCInstInternalNote>()->noteKind = kind;
  return note;
}

uint32_t NoteKindOf(const SCInst* inst) {
  const SCInstInternalNote* note = inst->As<SCInstInternalNote>();
  return note ? note->noteKind : 0;
}

// Several read it, and nobody reads its parts: these are computed to their places.
bool IsWideVectorBuild(const SCInstDAGNode* node) {
  const SCInst* inst = node->inst;
  if (inst->compiler()->shaderInfo->GetMinVgprStrategyBit(SCSaveMergedDefinitions) || node->succs.count < 2 || inst->GetNumDsts() != 1)
    return false;
  if (inst->GetDst()->kind != kind::VectorTemp || inst->GetDst()->size < 12) return false;
  for (const SCDAGEdge& edge : node->preds)
    if (edge.node->succs.count > 1) return false;
  return true;
}

// Whether it goes to its first reader.
bool IsPlaced(SCBlockDAGInfo* dag, const SCInst* inst, bool byGroups) {
  if (inst->opcode != op::MERGE) return false;
  for (const SCSource& part : inst->srcs())
    if (!part.opnd || part.opnd->IsConstant()) return false;
  const SCInstDAGNode* node = dag->NodeOf(inst);
  return !IsWideVectorBuild(node) && !(byGroups && node->group);
}

// Some parts and operands may be missing.
bool IsSame(const SCOperand* a, const SCOperand* b) {
  return a == b || (a && b && a->IsImm() && b->IsImm() && a->imm == b->imm);
}

// Through copies that only an operand's encoding needed.
bool SCSchedSameSourceValue(const SCSource& a, const SCSource& b) {
  auto valueOf = [](SCSource source) {
    while (const SCInst* copy = source.opnd ? source.opnd->GetDefInst() : nullptr) {
      if (!(copy->flags & SCFlagLegaliserCopy) || source.subloc || source.size != copy->src(0).size) break;
      source = copy->src(0);
    }
    return source;
  };
  const SCSource x = valueOf(a), y = valueOf(b);
  if (x.size != y.size || x.subloc != y.subloc) return false;
  return IsSame(x.opnd, y.opnd);
}

}  // namespace

// Of the same image, read in the same way, at places that differ in one coordinate at most.
bool SCSchedSimilarImageLoads(const SCInst* a, const SCInst* b) {
  if (!a->IsImage() || !a->IsLoad() || a->opcode != b->opcode || a->GetSrcCount() != b->GetSrcCount()) return false;
  for (uint32_t f = 0; f < kInstFieldCount; ++f)
    if (const SCInstField& field = kInstFields[f]; field.matchBit >= 0 && field.IsOf(a) && !field.Equal(a, b))
      return false;
  for (uint32_t i = 1; i < a->GetSrcCount(); ++i)
    if (!IsSame(a->GetSrc(i), b->GetSrc(i))) return false;
  const SCInst *place = a->GetSrcDefInst(0), *other = b->GetSrcDefInst(0);
  if (!place || !other || place->opcode != op::MERGE || other->opcode != op::MERGE) return false;
  if (place->GetDst()->size != other->GetDst()->size || place->GetSrcCount() != other->GetSrcCount()) return false;
  if (a->compiler()->IsSwitchOn(Switch::ClauseByResource)) return true;
  uint32_t differences = 0;
  for (uint32_t i = 0; i < place->GetSrcCount(); ++i)
    differences += !SCSchedSameSourceValue(place->src(i), other->src(i));
  return differences <= 1;
}

// Each load of an image gets into a clause, if need be into one of its own. Wide values that will go in front of it
// don't end one.
void MarkClauses(SCBlockDAGInfo* dag, bool byGroups, bool placesDefinitions) {
  constexpr uint32_t kLook = 16;  // loads back
  SCBlock* block = dag->block;
  const SCInst* members[kLook];
  uint32_t count = 0;
  SCInst* last = nullptr;
  auto belongs = [&](const SCInst* load) {
    if (byGroups) return dag->NodeOf(last)->group && dag->NodeOf(last)->group == dag->NodeOf(load)->group;
    for (uint32_t i = count; i-- > (count > kLook ? count - kLook : 0);)
      if (SCSchedSimilarImageLoads(members[i % kLook], load)) return true;
    return false;
  };
  auto readsClause = [&](const SCInst* inst) {
    for (const SCSource& source : inst->srcs())
      for (uint32_t i = 0; i < std::min(count, kLook); ++i)
        if (source.opnd && source.opnd->GetDefInst() == members[i]) return true;
    return false;
  };
  for (SCInst* inst : block->insts) {
    const bool isLoad = inst->IsImage() && inst->IsLoad();
    if (last && placesDefinitions && IsPlaced(dag, inst, byGroups) && !readsClause(inst)) continue;
    if (last && !(isLoad && belongs(inst))) {
      block->InsertAfter(last, Note(*dag, NoteLoadsEnd));
      last = nullptr;
    }
    if (!isLoad) continue;
    if (!last) block->InsertBefore(inst, Note(*dag, NoteLoads)), count = 0;
    members[count++ % kLook] = last = inst;
  }
  if (last) block->InsertAfter(last, Note(*dag, NoteLoadsEnd));
}

// ---- Clauses behind register allocation

// Copies before and behind the loads leave the clause; one between them ends it.
void FixClauseMarkersPostRA(SCBlock* block) {
  SCInst *begin = nullptr, *first = nullptr, *last = nullptr;
  bool isSplit = false, hasOthers = false;  // since the last load there was something else
  for (SCInst* inst : block->insts) {
    const uint32_t kind = NoteKindOf(inst);
    if (kind == NoteLoadsEnd && first && !isSplit) {
      if (begin->GetNextInst() != first) begin->MoveBefore(first);
      if (inst->GetPrevInst() != last) inst->MoveAfter(last);
      begin = first = nullptr;
    } else if (kind == NoteLoads || kind == NoteLoadsEnd) {
      if (begin) begin->Remove();
      begin = first = nullptr;
      if (kind == NoteLoads) begin = inst, isSplit = hasOthers = false;
      else inst->Remove();
    } else if (begin && inst->IsVectorMemory()) {
      isSplit |= first && hasOthers;
      hasOthers = false;
      if (!first) first = inst;
      last = inst;
    } else {
      hasOthers = true;
    }
  }
  if (begin) begin->Remove();
}

void FormMarkerGroups(SCBlockDAGInfo* dag) {
  dag->groups.Clear();
  dag->members.Clear();
  bool isOpen = false;
  for (SCInstDAGNode& node : dag->nodes) {
    const uint32_t kind = NoteKindOf(node.inst);
    if (kind == NoteLoads) dag->groups.PushBack({dag->members.size(), 0, 0, true}), isOpen = true;
    node.group = isOpen ? dag->groups.size() : 0;
    if (isOpen) dag->members.PushBack(&node), ++dag->groups.back().count;
    if (kind == NoteLoadsEnd) isOpen = false;
  }
}

// ---- Wide values in front of their readers

namespace {

class DefinitionPlacer {
 public:
  explicit DefinitionPlacer(SCBlockDAGInfo* dag)
      : dag_(*dag), clauseOf_(dag->nodes.arena()), deferred_(dag->nodes.arena()) {}

  void Run(bool byGroups) {
    clauseOf_.Resize(dag_.nodes.size());
    for (SCInstDAGNode& node : dag_.nodes) node.scheduled = node.listed = false;
    for (SCInst* inst : dag_.block->insts) {
      SCInstDAGNode* node = dag_.NodeOf(inst);
      if (!node) {
        if (NoteKindOf(inst) == NoteLoads) begin_ = inst, ++clause_;
        if (NoteKindOf(inst) == NoteLoadsEnd) begin_ = nullptr;
        continue;
      }
      if (IsPlaced(&dag_, inst, byGroups)) {
        inst->Unlink();
        node->listed = true;  // it waits
        deferred_.PushBack(node);
        continue;
      }
      PlaceSources(node, inst);
      Placed(node, begin_);
    }
    for (SCInstDAGNode* node : deferred_)
      if (node->listed) PlaceSources(node, nullptr), Place(node, nullptr);
  }

 private:
  void Placed(SCInstDAGNode* node, bool inClause) {
    node->scheduled = true;
    clauseOf_[node->index] = inClause ? clause_ : 0;
  }

  void Place(SCInstDAGNode* node, SCInst* reader) {
    bool isFree = begin_;
    for (const SCDAGEdge& edge : node->preds) isFree = isFree && clauseOf_[edge.node->index] != clause_;
    if (isFree) dag_.block->InsertBefore(begin_, node->inst);
    else if (reader) dag_.block->InsertBefore(reader, node->inst);
    else dag_.block->Append(node->inst);
    node->listed = false;
    Placed(node, begin_ && !isFree);
  }

  // Those that wait and that it needs, with what these need first.
  void PlaceSources(SCInstDAGNode* node, SCInst* reader) {
    for (const SCDAGEdge& edge : node->preds)
      if (edge.node->listed) {
        PlaceSources(edge.node, reader);
        if (edge.node->listed) Place(edge.node, reader);
      }
  }

  SCBlockDAGInfo& dag_;
  Vector<uint32_t> clauseOf_;  // by node; 0: none
  Vector<SCInstDAGNode*> deferred_;
  SCInst* begin_ = nullptr;  // of the clause at hand
  uint32_t clause_ = 0;
};

}  // namespace

void PlaceDefinitions(SCBlockDAGInfo* dag, bool byGroups) { DefinitionPlacer(dag).Run(byGroups); }

}  // namespace sc
