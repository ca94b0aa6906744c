// Gives every value its hardware registers.
//
//     Prepare         values become virtual registers; where the hardware wants a source and a result in one register,
//                     a copy gives it one that may be overwritten
//     FindLifetimes   which values are alive where blocks begin
//     Assign          one walk over the blocks, in an order in which definitions come before uses: each value takes the
//                     first free registers that suit it, and leaves them behind its last reader
//     LowerCopies     merges and phis become moves between registers
//
// When there are too many values, some go to memory (spill.cpp), and a class is done again.
//
// Functions come one after the other, called ones first (calls.cpp). So a caller knows which registers a call overwrites,
// and where the function wants its parameters.
//
// Code is in single-assignment form, so two values are alive at once only where one of them is defined: what is free
// there is free for its whole life. The walk never has to go back. Scalar and vector registers are two classes, each
// with its own walk. Wide values take registers in a row; lifetimes are known for each dword, so the parts of a
// load that nobody reads any more are free again.
//
// A scalar register belongs to the whole wave. It runs through both sides of an if, one after the other, when its lanes
// disagree: for scalar values, a block's extra edges count, too. Lanes that are off keep what vector registers hold.
#pragma once

#include "sc/core/bitset.h"
#include "sc/core/cfg.h"
#include "sc/regalloc/register_set.h"

namespace sc {

class SCRegisterAllocator {
 public:
  explicit SCRegisterAllocator(Compiler* compiler);
  void Run();

 private:
  static constexpr int16_t kNone = -1;

  struct Function {
    explicit Function(FuncRegion* function, Arena* arena) : region(function), blocks(arena), callees(arena) {}
    FuncRegion* region;
    Vector<SCBlock*> blocks;     // as laid out
    Vector<Function*> callees;
    uint32_t depth = 0;          // calls around it, at most
    BitVector* overwrites[2];    // what a call of it does to registers, by class
    uint32_t spillEnd[2] = {};   // where its spilled values end, and those of all that it calls
  };

  // A virtual register: one dword of a value. The value's operand names its first one while allocation runs.
  struct VirtualRegister {
    SCOperand* value;
    int16_t assigned;  // the hardware register, or kNone
    // In a value's first dword:
    int16_t wanted;     // a register that would save a move, or kNone
    uint16_t offset;    // where the whole value goes …
    bool isInput;       // it has its register when the program starts
    bool crossesCall;   // alive behind a call, and before it
    SCOperand* partOf;  // … in the result of a merge or phi; or null
  };

  struct Class {
    Class(bool isVector, uint32_t registers, Arena* arena);
    bool vector;
    uint32_t budget;  // registers that may be given out: those below
    Vector<VirtualRegister> values;
    struct Range {
      uint32_t first, end;
    };
    Vector<Range> madeIn;                    // by block id: the registers of its own values
    Vector<RegisterList> aliveAtStart;       // by block id
    Vector<uint32_t> always;                 // may be read before they are written: theirs for the whole program
    Vector<uint32_t> kept;                   // needed until the program ends: spilled values are found with them
    BitVector* used;                         // at any time, in the function that has its turn
    BitVector* usedByAll;
    BitVector* overwritten;                  // by the calls of that function
    BitVector* fixed;                        // that the code itself names, but for inputs
  };
  static constexpr uint32_t kMostRegisters = 256;

  // null: not a value that gets registers
  Class* ClassOf(const SCOperand* operand) {
    if (!operand) return nullptr;
    return operand->kind == kind::VectorTemp ? &vector_ : operand->kind == kind::ScalarTemp ? &scalar_ : nullptr;
  }
  static uint32_t Dwords(const SCOperand* operand) { return (operand->size + 3) / 4; }
  static uint32_t Dwords(const SCSource& source) { return (source.subloc % 4 + source.size + 3) / 4; }

  // ---- Before (prepare.cpp)
  void Prepare();
  void PlaceM0();
  void SplitEdgesToPhis();
  void KeepBranchPair();
  void ShareRegister(SCInst* inst);
  Class* ClassOfNamed(const SCOperand* operand);
  bool IsInput(const SCInst* inst) const;
  void Keep(const SCOperand* operand);
  void KeepNamedRegisters(const SCInst* inst);
  void FindInputs();
  void CopyInputs(Class& c);
  void NumberValues(Class& c);

  // ---- Calls (calls.cpp)
  void FindFunctions();
  void ShareValues();
  void Share(SCOperand* value);
  void Enter(Function* function, Class& c);
  void Leave(Function* function, Class& c);
  void PassInMemory(SCInst* call);
  void FindCrossings(Class& c);
  void LowerCall(SCInst* call);
  void DropScratchSetUp();
  [[noreturn]] void Fail();

  // ---- Lifetimes (lifetimes.cpp)
  void FindLifetimes(Class& c);

  // ---- Registers (assign.cpp)
  class Walk;
  bool Assign(Class& c);  // false: there aren't enough
  void Allocate(Class& c);

  // ---- Too many values (spill.cpp)
  class Spiller;
  void Spill(Class& c, uint32_t limit);  // so that no more than `limit` registers are needed
  uint32_t NewSpillPlace(const Class& c) { return spillPlaces_[c.vector]++; }
  SCOperand* LanesForSpills(uint32_t i);
  SCInst* InsertSpillCode(SCBlock* block, SCInst* before, SCInst* inst);
  // Both lack the place.
  SCInst* LoadSpilled(const Class& c, SCBlock* block, SCInst* before);
  SCInst* StoreSpilled(const Class& c, SCBlock* block, SCInst* before, const SCSource& value);
  void SetSpillPlace(SCInst* access, uint32_t place);
  static constexpr uint32_t kSpillCode = 1u << 22;  // of SCInst::flags: keeps its registers

  // ---- Behind (copies.cpp)
  void Commit(Class& c);
  void PlaceKeptRegisters();
  void LowerCopies();
  void Report();
  void LowerMerge(SCInst* merge);
  void LowerPhis(SCBlock* block);
  struct Move {
    SCOperand to;     // one register
    SCOperand* from;  // a register, some special one, or a constant …
    uint32_t dword;   // … and which part of it
    bool done = false;
  };
  void AddMoves(const SCOperand* to, uint32_t dword, const SCSource& source);
  void EmitMoves(SCBlock* block, SCInst* before);
  int32_t FindSpare(const Class& c) const;
  void BreakCycle(SCBlock* block, SCInst* before, Move& first);
  SCInst* Place(SCBlock* block, SCInst* before, SCInst* inst);

  // Released before a class is done again.
  Arena* workArena() const { return compiler_->EnsureArena(Compiler::kAllocationArena); }

  struct Input {
    SCOperand* value;
    int32_t reg;  // where the hardware puts it
  };

  Compiler* compiler_;
  SCCFG* cfg_;
  Class scalar_, vector_;
  Vector<Input> inputs_;
  bool inputsMove_ = false;  // scalar ones have copies
  // Registers that all lanes use, whoever is on: by number, theirs for the whole program.
  Vector<SCOperand*> fixedVectors_;
  Vector<int16_t> fixedNumbers_;  // by number: 0, or 1 + the hardware register
  Vector<SCOperand*> branchPairs_;
  uint32_t instructions_ = 0;  // before anything is spilled
  Vector<Function*> functions_;  // called ones first
  const Vector<SCBlock*>* blocks_ = nullptr;  // of the function that has its turn, as laid out
  bool inMain_ = true;
  uint32_t left_ = 0;  // registers, to its callers
  uint32_t spillPlaces_[2] = {};  // given out: lanes for scalar values, dwords of private memory …
  uint32_t firstSpillDword_;      // … from here on
  uint32_t mostSpillPlaces_ = 0;  // dwords: functions that don't call each other share them
  Vector<SCInst*> spillLanes_;    // the markers of those vector registers
  Vector<SCBlock*> order_;  // post order: definitions stand behind their uses
  Vector<Move> moves_;      // that happen at once
};

void AllocateRegisters(Compiler* compiler);

}  // namespace sc
