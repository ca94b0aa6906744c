// Which instructions of a block compute two halves at once, and what that gains.
//
//     v3 = V_MUL_F16 v1, v0                       both halves of one register, multiplied by the same value: a pair
//     v4 = V_MUL_F16 v1[2:2], v0
//     v5 = V_ADD_F16 v3, v2[0:2]                  … and what adds to them is another one: two instructions for four
//     v6 = V_ADD_F16 v4, v2[2:2]
//
// A pair needs each of its operands in one register. They are there, or another pair puts them there, or an instruction
// must join them. So pairs are judged as a plan: from the last one back to where values come from. It is made when it
// takes fewer instructions than before.
//
// A window of a block's instructions is looked at at a time, so that the sets that tell what needs what stay small. A
// pair that needs itself is none. When all plans are made, the window is brought into an order in which the two
// instructions of a pair stand side by side, with all that they need in front of them.
//
// The same search finds floats that are worth computing as halves: there, a pair is one of 32-bit operations.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

enum class PairKind : uint8_t {
  None,
  Packed,       // the same operation of 16 bits: one instruction
  Conversion,   // two floats are rounded to halves by one instruction
  HighHalf,     // the second one writes its result into the upper half of the first one's register
  HalfLoad,     // likewise, from memory
  Demotable,    // operations on floats that are pairs as soon as they work on halves
};

// Of an instruction that moves 16 bits or less between memory and a register: the opcode that does so with the upper half
// and, when it loads, keeps the lower one. Or op::NONE, as for the memory of all groups.
uint32_t UpperHalfForm(const SCInst* inst);

// The opcode that does on halves what this one does on floats, or op::Absent.
uint32_t GetHalfForm(uint32_t opcode);

// Whether a reader takes the lower 16 bits of a result, and would take them from an upper half just as well.
bool ReadsHalf(const SCUse& use);

bool HasOnlyHalfUses(const SCInst* inst);

// Phis whose values a pair gives, and of which only halves are read, become one. So halves stay together in a loop.
void PairPhis(Compiler* compiler);
// An instruction that puts together what lies together already goes: false, if it isn't one.
bool RemoveHalfCombiner(SCInst* inst);
bool KeepsHalves(const SCInst* pack);   // nothing but their places changes
SCInst* CreatePackedInst(const SCInst* low, const SCInst* high);  // does what both do
void RedirectUses(SCInst* old, SCOperand* both, bool high);   // of the readers that take a half

// In one register, in whichever order: arithmetic on both halves reads them where they are.
inline bool LieTogether(const SCSource& a, const SCSource& b) {
  return a.opnd == b.opnd && a.subloc / 4 == b.subloc / 4;
}

class SCOpPacking {
 public:
  enum Mode { Packs, Demotes };
  // Demotes: only instructions that are set in `allowed`, by number.
  SCOpPacking(Compiler* compiler, Mode mode, const Vector<uint8_t>* allowed = nullptr);

  bool PairBlock(SCBlock* block);           // whether there was a pair. Packs: it is code now
  bool IsSelected(const SCInst* inst) const { return selected_[inst->id]; }   // Demotes: of a plan that pays

 private:
  static constexpr uint32_t kWindow = 256;        // instructions
  static constexpr uint32_t kPartners = 12;       // that an instruction is tried with
  static constexpr uint32_t kLongestPlan = 128;   // pairs
  static constexpr uint32_t kVisits = 64;         // pairs that are looked at for each instruction, on average at most
  static constexpr uint16_t kNone = 0xFFFF;

  struct Set {                              // of the window's instructions
    uint64_t words[kWindow / 64];
    bool Has(uint32_t i) const { return words[i / 64] >> i % 64 & 1; }
    void Add(uint32_t i) { words[i / 64] |= uint64_t(1) << i % 64; }
    void Add(const Set& other) {
      for (uint32_t w = 0; w < kWindow / 64; ++w) words[w] |= other.words[w];
    }
    bool Meets(const Set& other) const {
      uint64_t both = 0;
      for (uint32_t w = 0; w < kWindow / 64; ++w) both |= words[w] & other.words[w];
      return both;
    }
  };

  struct Node {
    SCInst* inst;
    uint64_t key;                           // the same for instructions that are a pair; 0: there is none
    Set needs;                              // all that must stand in front of it
    uint16_t next;                          // a later one, perhaps of the same key
    uint16_t partner;                       // of a pair that is made
    uint16_t planned;                       // … that the plan of number `plan` has
    PairKind kind;                          // of the pair that is made
    bool isHigh;                            // it has the upper half of the result
    bool halfUses;                          // readers take 16 bits of it, from whichever half
    bool fillsHalf;                         // it can write an upper half
    bool hasLiteralReader;                  // that would want a register for its constant then
    bool needsCopy;                         // some reader wants the value in a register of its own
    bool judged;                            // its plan is known, and nothing around it has changed
    uint32_t covered;                       // the round in which a plan that pays had it
    uint32_t plan;
  };
  struct PackPair {
    uint16_t low, high;                     // nodes
    PairKind kind;
  };
  struct Candidate {                        // a plan's first pair
    uint16_t low = kNone, high = kNone;
    int16_t base = 0, cost = 0;             // it pays when that is negative
  };
  struct Join {                             // two values that an instruction must put into one register
    const SCOperand *low, *high;
    uint16_t lowByte, highByte;
    uint32_t plan;
    SCOperand* joined;                      // once it is written
  };

  // ---- What a window holds
  void Describe(SCInst* first);             // up to kWindow instructions
  bool CanGain(const SCInst* inst) const;
  uint64_t KeyOf(const SCInst* inst) const;
  void FindOrder();
  Node* NodeOf(const SCInst* inst);         // null: it stands elsewhere
  uint16_t IndexOf(const Node* node) const { return node - nodes_.begin(); }
  bool FindCombined(const SCInst* inst, uint16_t* low, uint16_t* high);

  // ---- Which pairs pay
  bool FindPairs();
  void Consider(uint16_t low, uint16_t high, int32_t base);
  PairKind ClassifyPair(const Node& low, const Node& high) const;
  int32_t EvaluatePlan(uint16_t low, uint16_t high, int32_t base);
  bool AddPair(uint16_t low, uint16_t high, PairKind kind);
  int32_t OperandPairCost(const SCInst* low, const SCInst* high, uint32_t i);
  int32_t ConstantPairCost(const SCInst* low, const SCInst* high, uint32_t i) const;
  int32_t JoinCost(const SCSource& low, const SCSource& high);
  bool WillBePaired(const SCInst* low, const SCInst* high);
  int32_t CountEscapingUses(const PackPair& pair);
  void Commit();

  // ---- How they become code
  void Place(uint32_t i, SCInst** at, Set* placed);
  void ApplyPairs(SCInst* first, SCInst* end);
  SCInst* CreateConversionInst(const SCInst* low, const SCInst* high);
  void FillHighHalf(SCInst* low, SCInst* high);
  void CopyHalf(SCInst* old, SCInst* both, bool high);
  void JoinOperands(SCInst* packed);
  void JoinConstants(SCInst* packed, uint32_t i);

  Compiler* compiler_;
  const Mode mode_;
  const Vector<uint8_t>* allowed_;
  SCBlock* block_ = nullptr;
  Vector<Node> nodes_;
  Vector<uint16_t> nodeOf_;                 // by instruction, + 1
  Vector<uint8_t> selected_;
  Vector<PackPair> plan_;
  Vector<Candidate> candidates_;
  Vector<Join> joins_;                      // by hash: what one plan has counted needn't be counted again
  Vector<uint16_t> joinsOfPlan_;
  Set members_, membersNeed_;               // of the plan
  Candidate best_;
  Vector<Join> made_;                       // in the window, by instructions of their own
  uint32_t planNumber_ = 0, round_ = 0, visits_ = 0;
  bool usesHighLoads_;
};

}  // namespace sc
