// What the loop steps know of loops, and how they copy their bodies.
//
// FindInductionVariables leaves a record for each loop whose rounds are counted; UnrollLoops reads it:
//
//     for (i = 0; i < 8; ++i) x = 3 * x + 1;              the test holds 8 times, then it fails: rounds 8
//
// Steps in between keep the instructions' numbers, not the instructions themselves.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

// A value that a loop's header takes over from round to round, and what a round adds to it.
struct SCIDVPhiAttr {
  int64_t step = 0;
  uint32_t elementSize = 0;  // bytes; 0: it isn't a counter
};
bool GivesOnly(const SCInst* inst, const SCOperand* value);         // carries that nobody reads don't matter
SCIDVPhiAttr FindStep(const SCInst* phi, const SCSource& back);  // by what it takes over from the latch

// A loop that is left in one place only, behind a test that all lanes make in each round.
struct SCIDVLoopAttr {
  WhileLoop* loop;
  SCInst* exitBranch;      // the test, at the end of the block that heads an if with a break
  uint32_t exitSuccessor;  // of that block: the way out
  int32_t rounds;          // how often the test lets the loop go on
  bool testsFirst;         // most of a round's work stands behind the test
  int32_t instCount = 0;       // in the loop's blocks
  int32_t vectorAluCount = 0;  // among them
  int32_t alignFactor = -1;    // so many copies suit addresses and pairs of halves; -1: any
  int32_t ivBranches = 0;      // branches and compares that depend on a counter, beside the exit's
  bool zeroStride = false;     // so does a load or an indexed operation, which suits no number of copies

  // How often a round's work is done.
  int32_t TripCount() const { return testsFirst ? rounds : rounds + 1; }
};

struct SCLoopFacts {
  explicit SCLoopFacts(Arena* arena) : loops(arena) {}
  Vector<SCIDVLoopAttr*> loops;  // outer ones first
};

// Puts copies of a loop's body in a row.
//
//     before:  entry → header … test … latch → header            with 3 copies:
//                                 ↓
//                                exit            entry → first → body' → body → body'' → last → first
//                                                                          ↓
//                                                                         exit
//
// Only one copy keeps the test, the one that a round comes to when the loop ends: so it doesn't matter whether the
// number of copies divides that of the rounds. It is the original: what others read behind the loop stays where it is.
class SCUnroller {
 public:
  explicit SCUnroller(SCCFG* cfg) : cfg_(cfg), compiler_(cfg->compiler), oneWay_(cfg->compiler->passArena()) {}

  // The loop does `copies` rounds in one, and counts them in a scalar register.
  void Unroll(const SCIDVLoopAttr& attr, uint32_t copies);
  // Nothing but copies is left. The graph's loops must get their depths anew.
  void UnrollFully(const SCIDVLoopAttr& attr);
  // Ifs that go the same way in each round of the copy that they are in. Comes last, for the whole graph.
  void CutOneWayIfs();

 private:
  struct Counter {  // in front of the first copy
    SCOperand* value;
    uint32_t start;
    int64_t step;
    uint32_t rounds;  // in which it grows
  };
  struct OneWay {
    SCBlock* block;
    int32_t way;  // the successor
  };
  struct Body {  // of the loop at hand
    WhileLoop* loop;
    SCBlock *header, *latch, *test;
    CFRegion* leaving;         // the if around the test
    SCBlock* first;            // new, in front of the header
    Vector<SCBlock*> blocks;   // without those on the way out
    Vector<SCSource> carried;  // by phi of the header: what the next copy takes over
    Vector<SCSource> next;     // likewise, what the original hands on
  };

  Body Open(const SCIDVLoopAttr& attr, bool copies);       // takes the way back out of it
  SCBlock* Copy(Body& body, SCBlock* at, uint32_t count);  // behind `at`; the last copy's last block
  void Continue(Body& body);                               // the original takes its turn
  void RemoveDead(const Body& body);
  void FoldCounters(SCBlock* first, const SCBlock* end, const Vector<Counter>& counters);

  SCCFG* cfg_;
  Compiler* compiler_;
  Vector<OneWay> oneWay_;
};

}  // namespace sc
