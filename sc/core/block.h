// A basic block: instructions, edges, and its places in the region tree and in two dominator trees.
//
// Order in the edge lists carries meaning. Source i of a phi belongs to predecessor i; of a block that ends in
// a conditional branch, successor 0 is where the condition holds. So an edit replaces an edge in its place,
// and who adds or removes a predecessor adds or removes the phis' sources.
#pragma once

#include "sc/core/block_list.h"
#include "sc/core/hash_table.h"
#include "sc/core/inst.h"

namespace sc {

class CFRegion;
class FuncRegion;
class SCCFG;
class WhileLoop;

// What stands for what after cloning. Not to be walked.
using SCBlockMap = HashMap<SCBlock*, SCBlock*, IdTraits>;
using SCOperandMap = HashMap<SCOperand*, SCOperand*, IdTraits>;

// Bits of SCBlock::flags. Others belong to the passes that use them.
enum SCBlockFlag : uint32_t {
  SCBlockDerivatives = 1u << 0,      // lanes of a quad read each other here; kept apart from other blocks
  SCBlockMark = 1u << 2,
  SCBlockDominatesExit = 1u << 3,
  SCBlockLostAttribute = 1u << 4,    // on the main entry: pixel inputs were removed, the rest can be renumbered
  SCBlockKeepOrder = 1u << 8,        // the scheduler leaves it as it is
};

class SCBlock : public DListNode {   // in the graph's layout
 public:
  explicit SCBlock(SCCFG* cfg);      // SCCFG::NewBlock and its like also place it

  // A place in one of the two dominator trees (sc/core/dominators.h). Children stand in the order in which they were
  // added.
  enum Tree : uint8_t { Dom, PostDom };
  struct TreeLinks {
    SCBlock* parent = nullptr;       // the immediate dominator
    SCBlock* child = nullptr;        // the first one
    SCBlock* sibling = nullptr;      // the next one
  };

  SCCFG* cfg;
  uint32_t id;                       // unique in the graph, never reused
  uint32_t flags = 0;                // SCBlockFlag
  DList<SCInst> insts;               // phis first
  BlockList<SCBlock> succs, preds;
  // Further edges, for walks in the order in which waves run the blocks.
  BlockList<SCBlock> extraSuccs, extraPreds;
  CFRegion* region = nullptr;        // the innermost one that contains the block
  FuncRegion* callee = nullptr;      // the function that the block calls
  SCOrigin origin;
  TreeLinks dom;                     // valid after its computation, until an edit that doesn't keep it
  TreeLinks* postDom = nullptr;      // likewise; null until it is computed
  int32_t visitStamp = -1;           // visited in the current walk when it equals the graph's

  Compiler* compiler() const;
  Arena* arena() const;
  TreeLinks& Links(Tree tree);

  // ---- Placing an instruction. It becomes live, and this block's.
  void Append(SCInst* inst);
  void Prepend(SCInst* inst);
  void InsertAfter(SCInst* after, SCInst* inst);
  void InsertBefore(SCInst* before, SCInst* inst);
  void InsertAfterPhis(SCInst* inst);
  void InsertAfterPhisAndMarkers(SCInst* inst);
  void InsertBeforeTerminators(SCInst* inst);   // in front of those at the end that are like control flow
  void InsertBeforeBranch(SCInst* inst);        // before the last instruction when it is control flow

  SCInst* GetFirstInst() const { return insts.First(); }
  SCInst* GetLastInst() const { return insts.Last(); }
  bool HasInsts() const { return !insts.IsEmpty(); }
  bool HasOneInst() const { return insts.HasExactlyOne(); }
  SCInst* GetBranchInst() const;                // the last instruction when it is control flow, else null
  SCInst* GetFirstNonPhi() const;

  // ---- Edges. Out of range gives null, an absent block -1.
  SCBlock* GetSuccessor(int32_t i) const { return At(succs, i); }
  SCBlock* GetPredecessor(int32_t i) const { return At(preds, i); }
  int32_t GetPredIndex(const SCBlock* block) const { return preds.IndexOf(block); }
  int32_t GetSuccIndex(const SCBlock* block) const { return succs.IndexOf(block); }
  int32_t GetExtraPredIndex(const SCBlock* block) const { return extraPreds.IndexOf(block); }
  int32_t GetExtraSuccIndex(const SCBlock* block) const { return extraSuccs.IndexOf(block); }
  static bool HasEdge(const SCBlock* from, const SCBlock* to) { return to->GetPredIndex(from) >= 0; }
  static bool HasExtraEdge(const SCBlock* from, const SCBlock* to) { return to->GetExtraPredIndex(from) >= 0; }

  // These keep both ends of an edge alike; phis and dominators are the caller's.
  void AddEdge(SCBlock* to);                    // unless it is there
  void AddExtraEdge(SCBlock* to);
  void RemoveEdge(SCBlock* to);
  void RemoveExtraEdge(SCBlock* to);
  void RemoveAllEdges();               // and what phis behind it read
  void ReplacePred(SCBlock* old, SCBlock* now);        // one end only, in place
  void ReplaceSucc(SCBlock* old, SCBlock* now);
  void ReplaceExtraPred(SCBlock* old, SCBlock* now);
  void SwapFirstPreds();
  // The first two ways in change places, with the phis' sources and the two blocks that are given; unless x
  // is behind `dom`.
  void SwapPredsUnlessDominated(const SCBlock* dom, SCBlock*& x, SCBlock*& y);
  // A new block on the edge, laid out right after `from` or right before `to`. Keeps two dominator trees.
  static SCBlock* SplitEdge(SCBlock* from, SCBlock* to, bool afterFrom);

  // ---- Dominators. The parent may be null; then only the child's link is cleared.
  static void AddDomChild(SCBlock* parent, SCBlock* child);
  void RemoveDomChild(SCBlock* child);
  bool Dominates(const SCBlock* other) const;          // itself, too
  SCBlock* GetControlHeader() const;   // the block whose branch decides whether this one runs, or null

  // ---- Regions. A role is one in the block's own region; a block without a region has none.
  bool IsInRegion(const CFRegion* r) const;
  FuncRegion* GetFuncRegion() const;                   // the innermost one around, or null; likewise
  WhileLoop* GetInnermostLoop() const;
  // Whether it lies behind a loop that the other block is in. Lanes may come here with results of different rounds.
  bool IsBehindLoopOf(const SCBlock* other) const;
  uint32_t GetLoopValue() const;                       // how many loops are around
  bool IsIfHeader() const;
  bool IsIfJoin() const;
  bool IsLoopHeader() const;
  bool IsLoopLatch() const;
  bool IsLoopExit() const;
  bool IsLoopExitingBlock() const;
  bool BranchesToLoopLatch() const;
  bool IsFuncEntry() const;
  bool IsFuncExit() const;
  bool IsMainEntry() const;
  bool IsMainExit() const;

  // ---- Calls. A function's calling blocks are its entry's predecessors, as its phis count them.
  void SetCalleeRegion(FuncRegion* function, int32_t index);   // index -1: a new one
  void ClearCalleeRegion();            // with the sources that the function's phis have for the call

  // A copy with new registers, not yet in the layout. Adds to the maps.
  SCBlock* Clone(SCBlockMap& blockMap, SCOperandMap& operandMap) const;
  void RenameSources(const SCOperandMap& operandMap);
  void RemovePhiSources(int32_t i);    // of the edge from predecessor i, which goes

  SCBlock* GetNextBlock() const { return NextInList(this); }   // in the layout
  bool MergeNextBlock();               // it becomes part of this one, if nothing is in between

 private:
  static SCBlock* At(const BlockList<SCBlock>& list, int32_t i) {
    return uint32_t(i) < list.size() ? list[i] : nullptr;
  }
};

}  // namespace sc
