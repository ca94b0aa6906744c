// Gives every value its hardware registers.
//
//     Prepare         values become virtual registers; where the hardware wants a source and a result in one register,
//                     a copy gives it one that may be overwritten
//     ReadCode        one walk through the program writes down, in short form, what all others ask of it
//     FindLifetimes   which values are alive where blocks begin
//     Assign          one walk over the blocks, in an order in which definitions come before uses: each value takes the
//                     first free registers that suit it, and leaves them behind its last reader
//     SaveMoves       where merges and phis would still need moves, values go to other registers, if that saves some
//     LowerCopies     merges and phis become moves between registers
//
// When there are too many values, some go to memory (spill.cpp), and a class is done again. A client can have vector
// registers chosen by costs, in place of the walk (solve.cpp).
//
// Functions come one after the other, called ones first (calls.cpp). So a caller knows which registers a call
// overwrites, and where the function wants its parameters.
//
// Code is in single-assignment form, so two values are alive at once only where one of them is defined: what is free
// there is free for its whole life. The walk never has to go back. Scalar and vector registers are two classes, each
// with its own walk. Wide values take registers in a row; lifetimes are known for each dword, so the parts of a
// load that nobody reads any more are free again.
//
// A scalar register belongs to the whole wave. It runs through both sides of an if, one after the other, when its lanes
// disagree: for scalar values, a block's extra edges count, too. Lanes that are off keep what vector registers hold.
// What is read there, too, stays alive until all lanes are together again.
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
    explicit Function(FuncRegion* function, Arena* arena)
        : region(function),
          blocks(arena),
          order(arena),
          calls(arena),
          copies(arena),
          joins(arena),
          callees(arena) {}
    FuncRegion* region;
    Vector<SCBlock*> blocks;
    Vector<SCBlock*> order;      // those that run, in post order: definitions stand behind their uses
    Vector<SCInst*> calls;       // that it makes
    Vector<SCInst*> copies;      // merges and calls
    Vector<SCBlock*> joins;      // blocks with phis
    Vector<Function*> callees;
    uint32_t depth = 0;          // calls around it, at most
    BitVector* overwrites[2];    // what a call of it does to registers, by class
    uint32_t spillEnd[2] = {};   // where its spilled values end, and those of all that it calls
  };

  // A virtual register: one dword of a value. The value's operand names its first one while allocation runs.
  struct VirtualRegister {
    SCOperand* value;
    uint16_t count;            // of the value's dwords
    int16_t assigned = kNone;  // the hardware register …
    uint32_t heldSince = 0;    // … while the walk is at its value
    // In a value's first dword:
    int16_t wanted = kNone;      // a register that would save a move
    uint16_t offset = 0;         // where the whole value goes …
    uint32_t partOf = kNoValue;  // … in the result of a merge or phi
    bool isInput = false;        // it has its register when the program starts
    bool crossesCall = false;    // alive behind a call, and before it
  };
  static constexpr uint32_t kNoValue = ~0u;

  // ---- The program, as a class of registers sees it (code.cpp)
  struct Operand {  // virtual registers in a row, that an instruction writes or reads
    uint32_t first;
    uint16_t count;
    int16_t place;  // of a source: where it stands in the result, which may replace it; or one of these:
    enum : int16_t {
      Apart = -1,
      Same = -2,  // the result must replace it
      Held = -3,  // results are written before it is read
    };
  };
  struct Instruction {
    SCInst* inst;
    uint32_t operands;  // its results, then its sources. A phi has one for each way into its block
    uint16_t sources, results;
  };
  struct Block {
    uint32_t phis, code, end;     // its instructions
    uint32_t firstMade, endMade;  // the registers of its own values
  };
  struct Edge {
    uint32_t to;    // a block's id
    uint32_t from;  // which way into it
  };
  struct Ways {  // out of a block: its edges
    uint32_t first, extra, end;
    uint32_t place;  // of the block in its function: those that run come first, in the order of the walk
    SCBlock* block;
  };
  static constexpr uint32_t kNoPlace = ~0u;

  // A value's time in its register. Places in the program are counted in halves: instruction i reads at 2 * i and
  // writes at 2 * i + 1. Blocks lie in the order of the walk.
  struct Span {
    uint32_t reg;  // the virtual one
    uint32_t begin, end;
  };

  struct Class {
    Class(bool isVector, uint32_t registers, Arena* arena);
    bool vector;
    bool followsClauses;  // of memory accesses: what they read stays until the last one is done
    uint32_t budget;      // registers that may be given out: those below
    struct {              // about so many there will be: to let large arrays grow takes long
      uint32_t values, instructions, operands;
    } expected = {};
    Vector<VirtualRegister> values;
    Vector<Block> blocks;              // by id
    Vector<Instruction> instructions;  // that have operands of the class
    Vector<Operand> operands;          // theirs
    const Operand* ResultsOf(const Instruction& inst) const { return operands.begin() + inst.operands; }
    const Operand* SourcesOf(const Instruction& inst) const { return ResultsOf(inst) + inst.results; }
    Vector<RegisterList> aliveAtStart;  // by block id
    Vector<Span> spans;                 // of all values, those that end first in front
    Vector<uint32_t> kept;              // needed until the program ends: spilled values are found with them
    BitVector* used;                    // at any time, in the function that has its turn
    BitVector* usedByAll;
    int32_t spare = -1;      // a register that moves in a circle pass through
    BitVector* overwritten;  // by the calls of that function
    BitVector* fixed;        // that the code itself names, but for inputs
  };
  static constexpr uint32_t kMostRegisters = 256;

  // null: not a value that gets registers
  Class* ClassOf(const SCOperand* operand) {
    if (!operand) return nullptr;
    return operand->kind == kind::VectorTemp ? &vector_ : operand->kind == kind::ScalarTemp ? &scalar_ : nullptr;
  }
  static uint32_t Dwords(const SCOperand* operand) { return operand->Dwords(); }
  static uint32_t Dwords(const SCSource& source) { return source.RegistersRead(); }

  // ---- Before (prepare.cpp)
  void Prepare();
  void NameParts();
  void PlaceM0();
  void AddBlock(SCBlock* block);
  void KeepBranchPair(const Vector<SCInst*>& branches);
  void KeepRegistersForAllLanes();
  void ShareRegister(SCInst* inst);
  void KeepForAllLanes(const SCInst* inst);
  Class* ClassOfNamed(const SCOperand* operand);
  bool IsInput(const SCInst* inst) const;
  void Keep(const SCOperand* operand);
  void KeepNamedRegisters(const SCInst* inst);
  void FindInputs();
  void CopyInputs(Class& c);
  void CopyEarlyValues();

  // ---- What the walks below go through (code.cpp)
  void CountOperands(const SCInst* inst);
  void ReadCode();
  void ReadBlock(SCBlock* block);
  void ReadInstruction(SCInst* inst);
  void ReadPhi(SCInst* phi);
  struct Phi {
    const SCInst* inst;
    Class* c;
    uint32_t sources;  // among the class's operands
  };
  bool ReadSources(const Phi& phi);
  void AddResult(Class& c, SCOperand* value);
  // Whether the walk has come by the value's definition.
  static bool IsRead(const Class& c, const SCOperand* value) {
    return uint32_t(value->reg) < c.values.size() && c.values[value->reg].value == value;
  }
  void NotePart(Class& c, const SCSource& source, const SCOperand* whole, uint32_t offset);

  // Where a block ends: each block behind it, and each operand that a phi there gets on this way.
  template <class Leave, class Read>
  void ForEachWay(const Class& c, uint32_t block, Leave leave, Read read) const {
    const Ways& ways = ways_[block];
    for (uint32_t i = ways.first; i < ways.extra; ++i) {
      const Block& to = c.blocks[edges_[i].to];
      leave(edges_[i].to);
      for (uint32_t phi = to.phis; phi < to.code; ++phi) read(c.SourcesOf(c.instructions[phi])[edges_[i].from]);
    }
    for (uint32_t i = ways.extra; i < ways.end && !c.vector; ++i) leave(edges_[i].to);
  }

  // ---- Better places than private memory (spill_places.cpp)
  bool MaySpill() const;
  void SetUpScratchFirst();
  void PlaceSpillAddress();
  void MoveSpills();
  void DropSpillAddress();
  void ForgetSpillAddress(SCInst* address);
  void ForgetThreadIds();
  struct SpillPlace {
    uint32_t number;
    uint32_t loads = 0;             // of it: five times as many in each loop
    int32_t reg = -1, offset = -1;  // where it goes: a vector register, or bytes of local memory
  };
  void ChooseLocalPlaces(SpillPlace** next, SpillPlace** end);
  void MoveAccess(SCInst* access, const SpillPlace& place);
  struct SpillAccess {
    SCInst* inst;
    uint32_t place;
    bool isForAllLanes;  // also for those that never ran
  };

  // ---- Calls (calls.cpp)
  void FindFunctions();
  void FindOrder(Function* function);
  // For tables of a function's own blocks: with many functions, tables of all blocks would take too long for each.
  uint32_t PlaceOf(const SCBlock* block) const { return ways_[block->id].place; }
  void ShareValues();
  void Share(SCOperand* value);
  void Enter(Function* function, Class& c);
  void Leave(Function* function, Class& c);
  void PassInMemory(SCInst* call);
  void FindCrossings(Class& c);
  static bool CallsClient(const SCInst* inst) {  // a program that is no part of this one
    return inst->opcode == op::CALL && inst->GetSrc(0)->kind != kind::Block;
  }
  void LowerCall(SCInst* call);
  void LowerReturn(SCInst* inst);
  void DropScratchSetUp();
  [[noreturn]] void Fail();

  // ---- Lifetimes (lifetimes.cpp)
  void FindLifetimes(Class& c);

  // ---- Registers (assign.cpp)
  class Walk;
  bool Assign(Class& c);  // false: there aren't enough
  // What the client wants most: by default, as few moves as go without a loss of waves.
  enum class Aim { Usual, FewRegisters, FewMoves };
  Aim AimOf(const Class& c) const;
  static uint32_t EndOfUsed(const Class& c);
  uint32_t WantedRegisters(const Class& c) const;  // by the client, at most
  // So many registers may be used when a walk took `used`.
  uint32_t MostRegisters(const Class& c, uint32_t used) const;
  bool SpreadsLoads(const Class& c) const;
  void Allocate(Class& c);

  // ---- Vector registers by costs (solve.cpp)
  class Solver;
  bool Solve(Class& c);  // false: the walk has to

  // ---- Parts of wide values (parts.cpp)
  void FindOrigins(const Class& c, Vector<uint32_t>* origins);
  bool ReadWhereMade(Class& c);  // whether any was read elsewhere

  // ---- Moves that needn't be (coalesce.cpp)
  class Coalescer;
  void SaveMoves(Class& c);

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
  void LowerPhis(SCBlock* join);
  struct Move {
    SCOperand to;     // one register
    SCOperand* from;  // a register, some special one, or a constant …
    uint32_t dword;   // … and which part of it
    bool done = false;
  };
  void AddMoves(const SCOperand* to, uint32_t dword, const SCSource& source);
  void EmitMoves(SCBlock* block, SCInst* before);
  int32_t TakeSpare(Class& c, bool atAnyCost);
  bool NeedsLaneForCycles() const;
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
  SCInst* const offsetInput_;  // of the wave in private memory; the graph's known value is a copy
  bool inputsMove_ = false;  // scalar ones have copies
  bool earlyMove_ = false;   // so have vector values from before private memory is set up
  bool savesMoves_;          // behind the walk
  // Registers that all lanes use, whoever is on: by number, theirs for the whole program. They lie in a row.
  Vector<SCOperand*> fixedVectors_;
  uint32_t fixedCount_ = 0;
  // Into the first ones of them, from `first` on, spilled values are loaded for who reads all lanes. The lanes that run
  // are in a pair of scalars meanwhile.
  struct {
    uint32_t first, dwords;
  } forAllLanes_ = {};
  Vector<SCOperand*> lanePairs_;
  Vector<SCOperand*> branchPairs_;
  uint32_t instructions_ = 0;     // before anything is spilled
  Vector<SCBlock*> blocks_;       // of the program
  Vector<SCInst*> calls_;         // likewise
  Vector<Function*> functions_;   // called ones first
  Function* function_ = nullptr;  // that has its turn
  bool inMain_ = true;
  uint32_t left_ = 0;  // registers, to its callers
  bool callsClient_ = false;
  uint32_t spillPlaces_[2] = {};  // given out: lanes for scalar values, dwords of private memory …
  uint32_t firstSpillDword_;      // … from here on
  uint32_t mostSpillPlaces_ = 0;  // dwords: functions that don't call each other share them
  Vector<SCInst*> spillLanes_;    // the markers of those vector registers
  Vector<SpillAccess> spillAccesses_;  // to private memory
  SCInst* spillAddress_ = nullptr;     // where a thread's part of local memory begins, if spilled values may go there
  Vector<Ways> ways_;             // by block id
  Vector<Edge> edges_;
  bool codeIsRead_ = false;       // that function's, and it hasn't changed since
  Vector<uint32_t> order_;        // its blocks by id, definitions before uses. Those that never run are missing
  Vector<Phi> phis_;              // some of whose sources are still to be read
  Vector<Move> moves_;            // that happen at once
  Vector<SCInst*> unreadPhis_;    // have no registers, and so no moves
};

void AllocateRegisters(Compiler* compiler);

}  // namespace sc
