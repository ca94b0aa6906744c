// What must come before what in a block, and by how many cycles.
//
//     v1 = load a          v1 → v2    data: 320 cycles later, when the value is there
//     v2 = v1 + 1          load → store    anti: the store must not overtake what reads the memory before it
//     store a, v2          v2 → store      data
//
// An instruction is a node; every edge leads from an earlier instruction to a later one, so any order in which no edge
// leads backwards does the same. Values in single-assignment form give their edges by themselves. What has a place (the
// hardware's registers, memories by their states, EXEC, SCC) is followed through the block: a reader comes behind the
// last writer, a writer behind that one and all readers since.
//
// Two things keep the graph small and the time linear. An instruction that nothing may pass has edges only from those
// that lead nowhere yet. And flags that many instructions overwrite without a reader (SCC, VCC) order only what would
// come between a flag and its reader.
//
// Phis and the markers at a block's start are no nodes, they stay there.
#pragma once

#include "sc/core/cfg.h"
#include "sc/opt/order/scheduler.h"

namespace sc {

enum class SCDAGEdgeKind : uint8_t {
  Data = 1,      // the consumer reads what the producer wrote
  ExecUse = 2,   // it works for the lanes that the producer chose
  Anti = 3,      // it overwrites what the producer reads
  Output = 4,    // … what the producer wrote
  Order = 5,     // exports, messages, fences
  Control = 6,   // all that comes before a branch
};

struct SCInstDAGNode;

struct SCDAGEdge {
  SCInstDAGNode* node;    // at the other end
  uint16_t latency;       // cycles between the issue of both
  SCDAGEdgeKind kind;
};

template <class T>
struct Span {
  T* first = nullptr;
  uint32_t count = 0;
  T* begin() const { return first; }
  T* end() const { return first + count; }
  bool empty() const { return !count; }
};

struct SCInstDAGNode {
  SCInst* inst;
  uint32_t index;                // in the block's order
  uint32_t issueCycles;          // that the vector or scalar unit is busy with it
  Span<SCDAGEdge> preds, succs;
  bool waitsOnVectorMemory;      // for what a load brings
  bool emitsNoCode;
  uint8_t wrote, waits;          // SCSchedPauses: what holds others up, and who is held up
  uint32_t group;                // 1 more than its place among the groups; 0: none
  uint16_t vectorNeed, scalarNeed;  // dwords of registers that it takes to compute it, with what only it reads

  // ---- Of the schedule that is being made
  bool scheduled;
  bool listed;                   // it is ready
  uint32_t open;                 // predecessors that aren't scheduled yet
  uint32_t height;               // cycles from its issue to the block's end, at least
  uint32_t issueCycle;
  uint32_t accessPlace;          // in the queue of its counter: SCSchedWaitcntModel
};

// Instructions that stay together, if a strategy goes by groups: see groups.cpp.
struct SCSchedGroup {
  uint32_t first, count;         // of SCBlockDAGInfo::members
  uint32_t open;                 // edges from outside that it still waits for
  bool isClause;                 // nothing comes between them: see clauses.cpp
};

// What a unit writes takes a while to get to the others. The hardware doesn't always look who reads what: behind some
// writes, all instructions of another unit wait. Vector registers are looked at: only their readers wait, by their edges.
class SCSchedPauses {
 public:
  enum Written : uint8_t { Nothing, ScalarRegister, Lanes, Exported };  // by the vector unit
  enum Unit : uint8_t { Scalar, Branch, Store, Load, Vector, Others };  // Others never wait

  void Reset() { *this = {}; }
  void Issue(const SCInstDAGNode* node);
  uint32_t EndFor(const SCInstDAGNode* node) const { return ends_[node->waits]; }

 private:
  uint32_t ends_[Others + 1] = {};  // the cycle from which they go on
};

class SCBlockDAGInfo {
 public:
  explicit SCBlockDAGInfo(SCScheduler* scheduler);

  // The graph of another block: what was there is gone.
  void BuildDAG(SCBlock* block);

  SCScheduler* scheduler;
  Compiler* compiler;
  SCBlock* block = nullptr;
  Vector<SCInstDAGNode> nodes;            // in the block's order
  Vector<SCSchedGroup> groups;
  Vector<SCInstDAGNode*> members;         // of all groups, each in the block's order

  // Puts the block's instructions into another order of the nodes.
  void ApplyOrder(const Vector<SCInstDAGNode*>& order);

  SCInstDAGNode* NodeOf(const SCInst* inst) {
    const uint32_t i = inst->id < nodeOf_.size() ? nodeOf_[inst->id] : 0;
    return i && i <= nodes.size() && nodes[i - 1].inst == inst ? &nodes[i - 1] : nullptr;
  }

 private:
  struct Access {                // in lists by place
    SCInstDAGNode* node;
    int32_t next;                // -1: the last one
  };
  struct Place {                 // of which one instruction may read what another one wrote
    uint32_t stamp = 0;          // of the block for which the rest holds
    SCInstDAGNode* writer = nullptr;
    int32_t readers = -1;        // since then
    int32_t clobbers = -1;       // of flags: writers without a reader since then
    SCInstDAGNode* gate = nullptr;   // the first of them that came behind readers
  };
  enum : uint32_t {              // the places, by number
    Vgprs = 0, Sgprs = 512, States = 640, Exec = 680, M0, Vcc, Scc, Special, Fixed, Memory, Spilled, Outputs, PlaceCount
  };
  struct NewEdge {
    uint32_t from, to;
    uint16_t latency;
    SCDAGEdgeKind kind;
  };

  Place& At(uint32_t place);
  struct Places {
    uint32_t first = 0, count = 0;
  };
  Places PlacesOf(const SCOperand* operand, uint32_t subloc, uint32_t size) const;
  void AddEdge(SCInstDAGNode* from, SCInstDAGNode* to, uint32_t operandKind, SCDAGEdgeKind kind);
  void AddReader(Place& place, SCInstDAGNode* node);
  void Read(uint32_t place, SCInstDAGNode* node, uint32_t operandKind, SCDAGEdgeKind kind = SCDAGEdgeKind::Data);
  void Write(uint32_t place, SCInstDAGNode* node, uint32_t operandKind);
  void Clobber(uint32_t place, SCInstDAGNode* node, uint32_t operandKind);
  void WriteFlag(uint32_t place, SCInstDAGNode* node, uint32_t operandKind, bool isRead);
  void FindLiveFlags();
  void Kill(SCInstDAGNode* node);
  void Export(SCInstDAGNode* node);
  void Connect(SCInstDAGNode* node);
  void Fix(SCInstDAGNode* node);
  void LinkSuccessors();

  Vector<uint32_t> nodeOf_;      // by instruction: 1 more than its node's index
  Vector<uint8_t> liveFlags_;    // by node: which flags it writes for a reader
  Vector<Place> places_;
  Vector<Access> accesses_;
  Vector<NewEdge> edges_;
  Vector<SCDAGEdge> preds_, succs_;
  Vector<uint32_t> lastTo_;      // by node: 1 more than the node to which its last edge leads, and the kinds …
  Vector<uint8_t> lastKinds_;    // … of the edges to that one
  Vector<uint32_t> ends_;        // nodes since the last fixed one that may lead nowhere yet
  Vector<SCInstDAGNode*> scalarLoads_;   // since VCC was written; only where branches need that
  Vector<SCInstDAGNode*> positions_;     // exports that come before others
  SCInstDAGNode* fixed_ = nullptr;       // the last one that nothing passes
  uint32_t stamp_ = 0;
  bool hasRegisters_;
  bool readsLdsLimit_;
  bool vcczWorkaround_;
};

// Cycles between the issue of two instructions, when the second one reads what the first one wrote to an operand of
// that kind.
uint32_t GetEdgeLatency(const SCInst* from, const SCInst* to, uint32_t operandKind);

}  // namespace sc
