// The structured shape of a program, kept beside its graph.
//
// Every block names the innermost region that contains it, and regions name their parents. Regions know their
// entry and exit, which belong to them:
//
//     h: if (c)          IfThenElse: entry h, exit j           w: loop header    WhileLoop: entry w, exit x,
//       t: …                                                     b: …                       latch l
//     else                                                       l: back to w
//       e: …                                                   x: after the loop
//     j: …
#pragma once

#include "sc/core/block.h"

namespace sc {

class SCCallFrame;

class CFRegion : public DListNode {   // the links serve functions only
 public:
  enum Kind : uint8_t { Plain, If, IfBreak, While, Func };

  const Kind regionKind;
  SCBlock* entry;
  SCBlock* exit;                      // an if's join; where a loop's breaks go
  CFRegion* parent = nullptr;         // null: a function, or a region still to be placed
  int32_t visitStamp = -1;            // visited in the current walk when it equals the graph's
  uint8_t flag = 0;                   // of an if, the passes' own
  uint8_t keepBranch = 0;             // of an if: not to be flattened

  bool IsSESE() const { return regionKind != IfBreak; }   // one way in, one way out
  bool IsIfWithBreak() const { return regionKind == IfBreak; }
  bool IsIfThenElse() const { return regionKind == If; }
  bool IsWhileLoop() const { return regionKind == While; }
  bool IsFunc() const { return regionKind == Func; }
  bool IsIf() const { return regionKind == If || regionKind == IfBreak; }
  uint32_t GetLoopValue() const;   // depth of the innermost loop around
  bool IsAncestorOf(const CFRegion* r) const;                         // r is this region or lies around it

  // The region of the copied blocks; null for a function.
  CFRegion* Clone(const SCBlockMap& blockMap) const;
  CFRegion* GetMappedRegion(const SCBlockMap& blockMap) const;   // the copy's, by its entry; or null

  // The function-entry and -exit markers of its entry and exit blocks; null when absent.
  struct Markers {
    SCInst* entry;                    // op::FUNCTION_ENTRY
    SCInst* exit;                     // op::FUNCTION_EXIT
    SCInst* returnAddress;            // op::RETURN_ADDRESS
  };
  Markers FindMarkers() const;

 protected:
  CFRegion(Kind k, SCBlock* entryBlock, SCBlock* exitBlock) : regionKind(k), entry(entryBlock), exit(exitBlock) {}
};

class SESERegion : public CFRegion {
 public:
  SESERegion(SCBlock* entryBlock, SCBlock* exitBlock, Kind k = Plain) : CFRegion(k, entryBlock, exitBlock) {}
};

class IfThenElse : public SESERegion {
 public:
  IfThenElse(SCBlock* header, SCBlock* join) : SESERegion(header, join, If) {}
};

// An if whose then side leaves the loop around it.
class IfWithBreak : public CFRegion {
 public:
  IfWithBreak(SCBlock* header, SCBlock* join) : CFRegion(IfBreak, header, join) {}
};

class WhileLoop : public SESERegion {
 public:
  WhileLoop(SCBlock* header, SCBlock* exitBlock, SCBlock* latchBlock)
      : SESERegion(header, exitBlock, While), latch(latchBlock) {}
  SCBlock* latch;                     // its edge goes back to the header
  uint32_t depth = 0;                 // 1: no loop around
  int32_t unrollSetting = -1;         // the factor that is asked for; 1: not to be unrolled; 0 and -1: none
};

WhileLoop* InnermostLoop(const CFRegion* region);   // the region itself, or one around it; null: there is none

class FuncRegion : public SESERegion {
 public:
  FuncRegion(SCCFG* cfg, SCBlock* entryBlock, SCBlock* exitBlock);
  Vector<SCBlock*> callingBlocks;     // what the entry's phis count in place of predecessors
  SCCallFrame* frame = nullptr;       // parameters, results, private memory
  int32_t functionNumber = -1;        // of a translated subroutine
  bool isMain = false;

  void SetCallingBlock(uint32_t index, SCBlock* block) { callingBlocks.At(index) = block; }
  int32_t GetCallingBlockIndex(SCBlock* block) const { return callingBlocks.IndexOf(block); }
};

}  // namespace sc
