// One rule, matched with the code around an instruction, and applied to it.
//
//     PeepholeMatcher matcher(compiler);
//     PeepholeMatchContext match;
//     if (matcher.Match(&match, pattern, inst)) …      match.benefit: cycles saved
//
// What a rule says behind `when` and `then` gets the match, and so do the functions that it calls. They speak of the
// rule's instructions by their numbers: matched instruction k for sK in rules.txt, replacement k for tK.
#pragma once

#include "sc/core/inst_classes.h"
#include "sc/peephole/rule.h"

namespace sc {

class SCDivergenceAnalysis;

class PeepholeMatchContext {
 public:
  Compiler* compiler = nullptr;
  const SCDivergenceAnalysis* uniformity = nullptr;
  const PeepholePattern* pattern = nullptr;
  int32_t benefit = 0;         // less the latencies of instructions that stay for other readers
  int32_t alternative = -1;    // the position in the lists of opcodes; -1: not chosen yet
  uint8_t denormMode = 0;      // that all instructions share in which the rule leaves it open; 0: there is none
  uint8_t roundMode = 0;       // likewise
  uint8_t halfMode = 0;        // likewise: what becomes of halves that are too large

  SCInst* GetMatchedInst(uint32_t i) const { return matched_[i]; }
  SCInst* GetReplacementInst(uint32_t i) const { return replacements_[i]; }
  // Where that instruction has what the rule calls its source j.
  uint32_t GetMatchedSrcIndex(uint32_t i, uint32_t j) const { return j < 2 && swapped_ >> i & 1 ? 1 - j : j; }
  const SCSource& GetMatchedSrc(uint32_t i, uint32_t j) const { return matched_[i]->src(GetMatchedSrcIndex(i, j)); }
  bool IsReplaced(uint32_t i) const { return replaced_ >> i & 1; }   // a replacement has taken over its result
  uint64_t GetMatchedImm(uint32_t i, uint32_t j) const { return GetMatchedSrc(i, j).opnd->imm; }

 private:
  friend class PeepholeMatcher;
  struct Value {                       // the first place where a variable or a result stood
    SCOperand* operand = nullptr;
    uint16_t subloc = 0, size = 0;
  };
  void Begin(const PeepholePattern& rule, int32_t most);
  uint32_t swapped_ = 0;               // one bit a matched instruction: its sources 0 and 1 have changed places
  uint32_t replaced_ = 0;              // likewise
  SCInst* matched_[kPeepholeMaxSources] = {};
  SCInst* replacements_[kPeepholeMaxTargets] = {};
  Value variables_[kPeepholeMaxVariables], results_[kPeepholeMaxSources][2];
};

// A matched source, as rules name it: by its letter, or s1.0. `a->IsImm()` asks the operand that is read there.
struct PeepholePlace {
  const SCInst* inst;
  uint32_t index;                 // of the instruction's sources
  SCOperand* opnd;                // null: it is missing
  uint32_t subloc = 0, size = 0;  // the bytes that are read

  PeepholePlace(const PeepholeMatchContext& match, uint32_t k, uint32_t j);
  SCOperand* operator->() const { return opnd; }
};

class PeepholeMatcher {
 public:
  PeepholeMatcher(Compiler* compiler, const SCDivergenceAnalysis* uniformity)
      : compiler_(compiler), uniformity_(uniformity) {}

  int32_t BenefitOf(const PeepholePattern& pattern);   // at most

  // Whether the rule applies to the instruction as its root; of several orders of sources, the first one that does.
  bool Match(PeepholeMatchContext* match, const PeepholePattern& pattern, SCInst* root);

  // Puts the replacements in place and completes them. What they replace has lost the results that they took over, but
  // still stands there.
  void Apply(PeepholeMatchContext* match);

 private:
  bool MatchInOrder(PeepholeMatchContext* match, SCInst* root, uint32_t order, uint32_t* commutative);
  bool HasSourcesInPlace(const PeepholeMatchContext& match, uint32_t target) const;
  bool TakesCountedMask(const PeepholeMatchContext& match, uint32_t target) const;
  bool FindSharedModes(PeepholeMatchContext* match) const;
  bool MustBeExact(const PeepholeMatchContext& match) const;
  bool MatchOpcode(PeepholeMatchContext* match, SCInst* inst, uint32_t source);
  bool MatchResults(PeepholeMatchContext* match, uint32_t source);
  bool MatchSources(PeepholeMatchContext* match, uint32_t source, bool swapped);
  bool MatchSource(PeepholeMatchContext* match, const SCInst* inst, uint32_t i, const PeepholeInst& rule, uint32_t r);
  bool Bind(PeepholeMatchContext::Value* value, const SCSource& source, bool exactPart);
  const SCInst* FreshInst(const PeepholeInst& rule, uint32_t alternative = 0);
  void SetTargetSource(PeepholeMatchContext* match, SCInst* inst, uint32_t j, const PeepholeOperand& operand);

  Compiler* compiler_;
  const SCDivergenceAnalysis* uniformity_;
  PeepholeMatchContext another_;         // while there is one match already
  uint8_t stack_[kPeepholeMaxSources];   // matched instructions whose sources are still to be matched
  uint32_t depth_ = 0;
  int16_t* benefits_ = nullptr;          // by rule; kUnknown: not computed yet
  static constexpr int16_t kUnknown = INT16_MIN;
  // By the number of a rule's instruction, and by alternative: one with the fields that it asks for.
  const SCInst*** fresh_ = nullptr;
};

}  // namespace sc
