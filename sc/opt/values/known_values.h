// What a program's values can be, whatever it reads: constants, and ranges of 32-bit numbers.
//
//     i = PHI 0, n                   0 to 0xFFFFFFFF: it may have gone round
//     c = BUFFER_LOAD_UBYTE …        0 to 255
//     d = V_MUL_LO_U32 c, 3          0 to 765
//     e = V_CMP_U32 d, 1000 (<)      holds in all lanes
//     n = V_ADD_U32 i, 1
//
// At first nothing is known to run but the entries. Whatever runs gives values and opens ways to further blocks. So a
// loop's values are taken for what they begin with until a round brings something else; the tests that it leads to are
// tried again then. A value that keeps growing soon counts as any number: each is computed a few times only.
#pragma once

#include "sc/core/cfg.h"
#include "sc/core/shader_info.h"
#include "sc/eval/constant_evaluator.h"

namespace sc {

// The smallest mask with all bits that a number up to this one can have.
inline uint32_t BitsUpTo(uint32_t most) { return most ? ~0u >> __builtin_clz(most) : 0; }

struct SC_CurrentValue {
  enum State : uint8_t { NotYet, Constant, Range, Anything } state = NotYet;
  uint8_t changes = 0;
  uint32_t low = 0, high = ~0u;        // of an unsigned number, both possible; a constant's, too
  uint32_t words[4] = {};              // of a constant

  static SC_CurrentValue Number(uint32_t low, uint32_t high) {
    SC_CurrentValue value;
    value.state = low == high ? Constant : low || ~high ? Range : Anything;
    value.low = low, value.high = high, value.words[0] = low;
    return value;
  }
  static SC_CurrentValue Any() { return Number(0, ~0u); }
  bool operator==(const SC_CurrentValue& other) const {
    return state == other.state && low == other.low && high == other.high && !memcmp(words, other.words, sizeof words);
  }
};

class SCValueFacts : public SCKnownValues {
 public:
  explicit SCValueFacts(SCCFG* cfg);
  void Compute();

  bool IsReachable(const SCBlock* block) const { return reachable_[block->id]; }
  const SC_CurrentValue& ValueOf(const SCInst* inst) const { return inst->id < values_.size() ? values_[inst->id] : any_; }
  bool GetValue(const SCOperand* operand, uint32_t (&words)[4]) const override;

  // What the source of an integer operation can be. Everything, when it reads only a part or changes it.
  SC_CurrentValue RangeOf(const SCInst* inst, uint32_t i) const;
  // What a branch asks of two numbers: a compare, or the branch itself. Successor 0 is taken when it holds.
  struct Test {
    const SCInst* inst = nullptr;        // that has the numbers as its first sources; null: it asks something else
    uint32_t condition = 0;
    bool isSigned = false;
  };
  static Test TestOf(const SCBlock* block);
  // The successor that all lanes take, or -1.
  int32_t WayOf(const SCBlock* block) const;

  // Whether a compare holds for all numbers that both can be: 1 yes, 0 no, -1 it depends.
  static int32_t Decide(uint32_t condition, bool isSigned, const SC_CurrentValue& a, const SC_CurrentValue& b);

  // Where a test has told more of a value: the caller takes it back. Instructions that were made since, and of which
  // nobody has told anything, can be whatever they like.
  void SetValue(const SCInst* inst, const SC_CurrentValue& value) {
    while (values_.size() <= inst->id) values_.PushBack(any_);
    values_[inst->id] = value;
  }
  // From the sources as they are known now.
  SC_CurrentValue Evaluate(const SCInst* inst) const;

 private:
  SC_CurrentValue RangeOfPart(const SCOperand* operand, uint32_t first) const;
  bool IsSureOfFloats(const SCInst* inst, const SCValue& result) const;
  SC_CurrentValue EvaluatePhi(const SCInst* phi) const;
  SC_CurrentValue EvaluateMerge(const SCInst* merge) const;
  SC_CurrentValue EvaluateRange(const SCInst* inst) const;
  void Visit(SCInst* inst);
  void List(SCInst* inst);
  void OpenWays(SCBlock* block);
  void Reach(SCBlock* block);

  SCCFG* cfg_;
  uint32_t mostThreads_;               // of a group
  SC_CurrentValue any_ = SC_CurrentValue::Any();
  Vector<SC_CurrentValue> values_;     // by instruction: of its first destination
  Vector<uint8_t> reachable_;          // by block
  Vector<uint32_t> ways_;              // by block: one bit a successor that some lane takes; the last one is for all others
  Vector<SCBlock*> open_;              // blocks to be read
  Vector<SCInst*> changed_;            // instructions whose readers must be looked at …
  Vector<uint8_t> isListed_;           // … by instruction: it stands there
};

}  // namespace sc
