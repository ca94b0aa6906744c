// One order of a block's instructions in the making, and what it costs.
//
// A strategy picks one ready instruction after the other. Schedule notes when that one is issued and which registers it
// takes and frees; Release makes its successors ready. So all strategies are counted by the same clock:
//
//     trial.Start();
//     while (SCInstDAGNode* node = …) trial.Schedule(node);
//     trial.length, trial.pressure.peak[Vector] …
#pragma once

#include "sc/analysis/float_modes.h"
#include "sc/analysis/register_liveness.h"
#include "sc/opt/order/dag.h"

namespace sc {

enum RegisterFile : uint32_t { ScalarFile, VectorFile };

// Registers that are alive, counted along an order of a block. A dword is free again behind its last reader.
class SCRegisterPressure {
 public:
  SCRegisterPressure(Compiler* compiler, const SCRegisterLiveness& scalar, const SCRegisterLiveness& vector);

  void BeginBlock(const SCBlockDAGInfo& dag);
  void Reset();                              // to the block's start
  void Issue(const SCInstDAGNode* node);
  uint32_t count[2], peak[2], atStart[2];    // by RegisterFile
  // Who had written the dwords that the last instruction has freed.
  const Vector<SCInstDAGNode*>& consumed() const { return consumed_; }

 private:
  struct Touched {                           // a dword that a node reads or writes
    uint32_t slot;
    RegisterFile file;
  };
  struct Slot {
    uint32_t readers;                        // in the block
    SCInstDAGNode* writer;                   // null: before it
    bool isNeededBehind;
  };
  struct Numbered {
    uint32_t stamp, slot;
  };
  uint32_t SlotOf(RegisterFile file, uint32_t dword);
  void Touch(const SCLiveRange& range, RegisterFile file);

  const SCRegisterLiveness* live_[2];
  const SCBlock* block_ = nullptr;
  uint32_t stamp_ = 0;
  Vector<Numbered> numbers_[2];              // by dword
  Vector<Slot> slots_;
  Vector<uint32_t> left_;                    // by slot: readers that are still to come
  Vector<Touched> touched_;                  // by node: what it reads, then what it writes
  Vector<uint32_t> reads_, writes_;          // by node: where these begin
  Vector<SCInstDAGNode*> consumed_;
};

// When the results of memory accesses are there. One waits for them by counters, and these count in order: whoever
// waits for an access waits for all older ones of its counter. Scalar loads come back in any order: with them, it is a
// wait for all. A counter that is full holds up the next access.
class SCSchedWaitcntModel {
 public:
  explicit SCSchedWaitcntModel(Compiler* compiler);
  void Reset();
  void Issue(SCInstDAGNode* node);                             // in its issueCycle
  uint32_t WaitFor(const SCInstDAGNode* node) const;           // the cycle in which its result may be used
  uint32_t GetFullQueueStall(const SCInstDAGNode* node) const;

 private:
  enum Queue { VectorMemory, ScalarAndLds, Exports, QueueCount };
  static uint32_t QueueOf(const SCInst* inst);                 // QueueCount: none
  Vector<uint32_t> done_[QueueCount];                          // of each access, and all older ones
  uint32_t limits_[QueueCount];
  uint32_t scalarsDone_ = 0;
};

// How the list strategies space loads. Of each kind: how many are issued in a row, and how many dwords may be on their
// way.
struct SCScheduleParams {
  enum Kind { Vmem, Smem, Lds, KindCount };
  int32_t burst[KindCount], budget[KindCount];
  bool overridden = false;                   // by the client
  int32_t vmemGap = 4;                       // instructions between two bursts of vector memory
};

// Ready instructions, the best one last.
class SCSchedReadyList {
 public:
  explicit SCSchedReadyList(Arena* arena) : nodes_(arena) {}
  using Better = bool (*)(const SCInstDAGNode* a, const SCInstDAGNode* b);

  bool empty() const { return nodes_.empty(); }
  uint32_t size() const { return nodes_.size(); }
  SCInstDAGNode* Head() const { return nodes_.empty() ? nullptr : nodes_[nodes_.size() - 1]; }
  SCInstDAGNode* At(uint32_t i) const { return nodes_[nodes_.size() - 1 - i]; }   // 0: the head
  void Clear() { nodes_.Clear(); }
  void Insert(SCInstDAGNode* node, Better better);
  void Remove(SCInstDAGNode* node);

 private:
  Vector<SCInstDAGNode*> nodes_;
};

class SCScheduleTrial {
 public:
  SCScheduleTrial(SCBlockDAGInfo* dag, SCRegisterPressure* pressure);

  void Start();
  void Schedule(SCInstDAGNode* node);
  uint32_t GetIssueCycle(const SCInstDAGNode* node) const;     // if it were the next one

  SCBlockDAGInfo* dag;
  SCRegisterPressure* pressure;
  const FloatModeNeeds* floatModes = nullptr;  // null: nobody asks for another one
  SCSchedWaitcntModel waits;
  SCSchedPauses pauses;
  SCScheduleParams params = {};
  Vector<SCInstDAGNode*> order;
  SCInstDAGNode* current = nullptr;          // the last one
  uint32_t cycle = 0;                        // in which the next one may be issued
  uint32_t stallCycles = 0;                  // in which none was
  uint32_t lastVectorLoad = 0;               // its cycle

  // ---- For strategies: ready instructions by class. Those that don't sort them use list 7 alone.
  static constexpr uint32_t kClasses = 8, kAny = 7;
  SCSchedReadyList ready[kClasses];
  void ReadyAtStart(bool byClass, SCSchedReadyList::Better better);
  void Release(bool byClass, SCSchedReadyList::Better better);   // successors of the last one
  SCInstDAGNode* PickPairedConsumer() const;
  void ListIfReady(SCInstDAGNode* node, bool byClass, SCSchedReadyList::Better better);
  void OpenGroups();                                             // that have waited for the last one
  SCInstDAGNode* NextOfGroup(const SCInstDAGNode* node) const;   // that is ready; or null
  SCInstDAGNode* NextOfClause() const;                           // that must follow the last one; or null
};

// The rows that a block is tried with; false: the strategy has nothing to say about this block.
struct SchedStrategyEntry {
  bool (*run)(SCScheduleTrial* trial);
  int32_t windows[SCScheduleParams::KindCount][2];   // of the list strategies: burst and budget
};
enum SchedStrategy : uint32_t {
  Identical, Group, Latency1, List1, List7 = List1 + 6, Latency2, Iterative, IterativeMin, StrategyCount
};
extern const SchedStrategyEntry kSchedStrategies[StrategyCount];
void ComputeHeights(SCBlockDAGInfo* dag);
void FormGroups(SCBlockDAGInfo* dag);        // by heights
void MergeDefinitions(SCBlock* block);       // before the block has a graph
bool SCSchedSimilarImageLoads(const SCInst* a, const SCInst* b);
void FixClauseMarkersPostRA(SCBlock* block);                                   // before the block has a graph
void FormMarkerGroups(SCBlockDAGInfo* dag);                                    // of these
void MarkClauses(SCBlockDAGInfo* dag, bool byGroups, bool placesDefinitions);  // in the order that the block has now …
void PlaceDefinitions(SCBlockDAGInfo* dag, bool byGroups);                     // … and behind that
bool ScheduleLatencyPostRA(SCScheduleTrial* trial);

// ---- What an order costs
struct SCScheduleStats {
  uint32_t vectorAluCycles, vectorMemCycles, ldsCycles, exportCycles, scalarAluCycles, scalarOtherCycles, branchCycles;
  uint32_t scalarMemSlots, scalarLoadFanout;   // of scalar loads: dwords for each further reader
  uint32_t vgprPeak, sgprPeak;
  uint32_t stallCycles;
  uint32_t vectorCopyDwords, scalarCopyDwords;
  uint32_t imageClauses;
  uint32_t length;                           // cycles

  void AddWeighted(const SCScheduleStats& other, uint32_t weight);
  double Cost(Compiler* compiler, uint32_t waves, uint32_t sgprBudget, uint32_t vgprBudget, bool full) const;
  // Of a whole program, whose waves run at the same time.
  double CostAtWaves(Compiler* compiler, uint32_t waves, uint32_t sgprBudget, uint32_t vgprBudget) const;

 private:
  double FullCost(Compiler* compiler, uint32_t waves, uint32_t sgprBudget, uint32_t vgprBudget, bool ofProgram) const;
};
// Of the order that the trial has made.
SCScheduleStats EvaluateSchedule(const SCScheduleTrial& trial);

}  // namespace sc
