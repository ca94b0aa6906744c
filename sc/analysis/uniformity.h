// Which values are the same in all lanes that read them.
//
//     SCDivergenceAnalysis uniform(compiler);
//     uniform.Compute();
//     if (uniform.IsUniform(load)) …                      one lane's result does for all
//
// What differs by its nature (a lane's number, an atomic's result) is marked, and then all that is computed from it.
// Where lanes part at a branch and meet again, they come with different values: the phis there are marked, too.
//
//     for (i = 0; i < lane; ++i) sum += x[i];             i is the same in all lanes that are still in the loop,
//     y[lane] = i;                                        and another one in each lane behind it
//
// A lane that reads another one's register may find what that one had when it ran last.
//
// So a value has several answers: inside of a loop that lanes leave in different rounds, and behind it. IsUniform asks
// for all of its readers; who wants to know of one of them asks IsSrcUniform.
//
// This holds for code that branches as a single thread does, before lanes are controlled by masks. Steps that follow
// an edit with Update get answers for new instructions; new edges need a new analysis.
#pragma once

#include "sc/core/bitset.h"
#include "sc/core/cfg.h"

namespace sc {

class SCDivergenceAnalysis {
 public:
  // The instructions in `exempt`, by id, count as uniform whatever they read.
  explicit SCDivergenceAnalysis(Compiler* compiler, const BitVector* exempt = nullptr);
  void Compute();

  bool IsUniform(const SCInst* inst) const { return !differs_[inst->id]; }
  // Constants, and what IsUniform says of the definition.
  bool IsOperandUniform(const SCOperand* operand) const {
    if (operand->IsConstant()) return true;
    return operand->def ? IsUniform(operand->def) : !IsTrackedDstKind(operand->kind);
  }
  // Whether all lanes with which the program began come to the block, each time that the wave does. Elsewhere there may
  // be none.
  bool HasAllLanes(const SCBlock* block) const;
  // Whether all lanes that run the instruction read the same.
  bool IsSrcUniform(const SCInst* inst, uint32_t i) const;

  // For an instruction that stands in its block since Compute. One that was marked stays so.
  void UpdateInst(const SCInst* inst);
  // For an instruction that reads another value there than before.
  void UpdateSource(const SCInst* reader, uint32_t i);

 private:
  enum : uint8_t { InLoop = 1, BehindLoop = 2, OtherLanes = 4 };   // who sees different values

  struct Leaving {      // someone behind a loop reads a value from inside
    const SCInst *reader, *definition;
    Leaving* next;
  };
  struct Loop {
    const WhileLoop* region;
    uint32_t parent, depth;
    bool isLeftApart;   // lanes leave it in different rounds
    Leaving* leaving;
  };

  static bool IsTrackedDstKind(uint32_t k);
  bool Qualifies(const SCInst* inst) const;
  bool IsInherentlyDivergent(const SCInst* inst) const;
  bool IsDivergentInst(const SCInst* inst) const;
  void Mark(const SCInst* inst);
  void PropagateBranch(const SCBlock* block);
  void MarkJoin(SCBlock* join, const SCBlock* end);
  void MarkLoops(uint32_t inner, uint32_t around);
  void FindPartedBlocks();

  uint32_t LoopOf(const SCBlock* block) const;     // the innermost one around: its place in loops_; 0: none
  uint32_t CommonLoop(uint32_t a, uint32_t b) const;
  bool ReadsBehindLoop(const SCInst* reader, const SCInst* definition) const;
  void CollectLoops();
  void NoteLeaving(const SCInst* reader);
  void NoteOtherLanes(const SCInst* reader);

  Compiler* compiler_;
  SCCFG* cfg_;
  const BitVector* exempt_;
  Vector<uint8_t> differs_;                        // by instruction
  Vector<const SCInst*> open_;                     // marked, and their readers aren't yet
  Vector<Vector<SCBlock*>*> frontiers_;            // by block
  Vector<uint32_t> isJoin_;                        // by block: 0, or lanes meet there; for which branch's end
  Vector<const SCBlock*> partings_;                // blocks with a branch at which lanes part
  Vector<uint8_t> lacksLanes_;                     // by block
  Vector<SCBlock*> sides_;                         // of the branch at hand: blocks whose frontier is to be marked
  Vector<Loop> loops_;                             // outer ones first; the first one is none
  Vector<uint32_t> loopOf_;                        // by block; 1 more, so 0: not known
};

}  // namespace sc
