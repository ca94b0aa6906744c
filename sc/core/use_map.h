// From a register to the instructions that read it: the direction that operands don't have.
//
// A pass builds the map over the whole graph, keeps it current while it rewrites (RemoveInstUses before and
// AddInstUses after a change), and drops it with the pass arena. Uses come back in the order in which they
// were added.
#pragma once

#include "sc/core/cfg.h"
#include "sc/core/inst_list.h"

namespace sc {

struct SCUse {
  SCInst* inst;
  uint32_t srcIndex;
  bool operator==(const SCUse& other) const { return inst == other.inst && srcIndex == other.srcIndex; }
};

class SCUseMap {
  struct Node {
    SCUse use;
    Node* next;
  };
  struct Uses {
    Node* first;
    Node* last;
    uint32_t count;
  };

 public:
  SCUseMap(Compiler* compiler, Arena* arena) : compiler_(compiler), map_(arena, 64), arena_(arena) {}

  void Rebuild();   // adds the uses of every instruction of the graph, in layout order
  void Clear() { map_.Clear(); }

  // Constants and empty sources are never entered.
  void AddUse(SCOperand* operand, SCUse use);
  void AddUseOf(SCOperand* operand, SCInst* inst, uint32_t srcIndex) { AddUse(operand, {inst, srcIndex}); }
  void RemoveUse(SCOperand* operand, SCUse use);
  void RemoveUseOf(SCOperand* operand, SCInst* inst, uint32_t srcIndex) { RemoveUse(operand, {inst, srcIndex}); }
  void AddInstUses(SCInst* inst);
  void RemoveInstUses(SCInst* inst);

  // for (const SCUse& use : uses.EqualRange(operand)) … as long as the loop leaves that operand's uses alone.
  class Iterator {
   public:
    explicit Iterator(const Node* node) : node_(node) {}
    const SCUse& operator*() const { return node_->use; }
    const SCUse* operator->() const { return &node_->use; }
    Iterator& operator++() { return node_ = node_->next, *this; }
    bool operator!=(const Iterator& other) const { return node_ != other.node_; }
    bool operator==(const Iterator& other) const { return node_ == other.node_; }

   private:
    const Node* node_;
  };
  struct Range {
    const Node* first;
    Iterator begin() const { return Iterator(first); }
    Iterator end() const { return Iterator(nullptr); }
  };
  Range EqualRange(const SCOperand* operand) const {
    const Uses* uses = Find(operand);
    return {uses ? uses->first : nullptr};
  }
  // For loops that change the uses.
  void CopyUses(const SCOperand* operand, Vector<SCUse>& out) const;

  uint32_t CountUses(const SCOperand* operand) const {
    const Uses* uses = Find(operand);
    return uses ? uses->count : 0;
  }
  bool HasMoreUsesThan(const SCOperand* operand, uint32_t n) const { return CountUses(operand) > n; }
  // … uses that read some byte of [offset, offset + length).
  bool HasMoreOverlappingUsesThan(const SCOperand* operand, uint32_t offset, uint32_t length, uint32_t n) const;
  bool HasDstUses(const SCInst* inst) const;

  // For passes that keep the map current: ends the compile when it differs from a fresh one. Only where steps are
  // checked.
  void Verify() const;

 private:
  const Uses* Find(const SCOperand* operand) const { return map_.Lookup(const_cast<SCOperand*>(operand)); }

  Compiler* compiler_;
  HashMap<SCOperand*, Uses*, IdTraits> map_;
  Node* free_ = nullptr;    // nodes of removed uses
  Arena* arena_;
};

}  // namespace sc
