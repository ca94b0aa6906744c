// Values that registers have no room for.
//
//     v9 = …                          v9 = …
//     …                     →         store v9          right behind its definition
//     … v9                            v10 = load
//                                     … v10             in front of a reader
//
// It is done in two steps. First we go through all blocks with the set of values that are alive, and where it is too
// large, what costs least to load again is spilled: from then on it needs no register anywhere. All others keep theirs.
// A phi that is spilled becomes stores at the ends of the blocks that it gets its values from (spill.cpp).
//
// Then we go through the blocks again, from the first one on. Where registers are left, spilled values stay in them,
// behind their definition or once they are loaded, until others that are read sooner need the room. What a loop reads
// is loaded in front of it, as far as there is room in all of it. What is never loaded isn't stored (reload.cpp).
//
// Who reads the registers of other lanes gets what these have stored: all lanes load it, into registers that are kept
// for that alone.
//
// Vector values go to private memory. Scalar ones go to lanes of vector registers that nothing else uses; those lanes
// are written and read whichever lanes run. Values that don't live at the same time share their places. Constants are
// made anew, and descriptors loaded again (scalar_loads.cpp).
#pragma once

#include "sc/regalloc/allocator.h"

namespace sc {

class SCRegisterAllocator::Spiller {
 public:
  Spiller(SCRegisterAllocator* allocator, Class* c, uint32_t limit);
  void Run();

 private:
  // By a value's first virtual register.
  struct Value {
    float cost;       // of loading it in front of each reader
    uint32_t usedAt;  // the last instruction that we met as one that has it as an operand
    bool stays;       // in its registers
    bool isConstant;  // or several
    bool changes;     // a loop's mask, that lanes leave
    bool isLoad;      // can be loaded again from where it came from …
    bool isBase;      // … which such loads find by this one
  };

  Arena* arena() const { return allocator_->workArena(); }
  uint32_t PlaceOf(const SCBlock* block) const { return allocator_->PlaceOf(block); }
  Value& ValueOf(const SCOperand* operand) { return values_[operand->reg]; }
  // What was made here has no number yet.
  bool IsValue(const SCOperand* operand) const {
    return allocator_->ClassOf(operand) == &c_ && operand->def && operand->def->id < firstNew_;
  }
  bool IsSpilled(const SCOperand* operand) const { return IsValue(operand) && spilled_.Contains(operand->reg); }
  // Spilled scalars go on to vector registers one after the other: to such a phi's, or to a function's parameters.
  bool PassesOn(const SCInst* inst) const {
    if (c_.vector) return false;
    if (inst->opcode == op::CALL) return !CallsClient(inst);
    return inst->IsPhi() && allocator_->ClassOf(inst->GetDst()) == &allocator_->vector_;
  }
  template <class F>
  void ForEachRegister(const SCSource& source, F visit) const {
    if (!IsValue(source.opnd)) return;
    for (uint32_t reg = source.opnd->reg + source.subloc / 4, end = reg + Dwords(source); reg < end; ++reg) visit(reg);
  }

  // ---- Who goes (spill.cpp)
  void CountCosts();
  void SpillValue(const SCOperand* value);
  void Add(uint32_t reg);
  void Drop(uint32_t reg);
  void MakeRoom(uint32_t more);
  void VisitBackward(const SCBlock* block);

  // ---- Scalars that are loaded again (scalar_loads.cpp)
  bool MayLoadAgain(const SCInst* inst);
  void FindLoads();
  SCSource LoadAgain(const SCSource& source, SCBlock* block, SCInst* before);
  SCSource LoadBase(const SCSource& base, SCBlock* block, SCInst* before);
  void DropLoads();

  // ---- What is left for spilled values (reload.cpp)
  static constexpr uint32_t kNever = ~0u;
  static constexpr uint32_t kLeavesLoop = 1u << 17;  // more distance to reads behind a loop's end
  enum class Lanes : uint8_t { Same, Fewer, OfTheBlock, All };
  struct Step {                 // an instruction, or a block's end
    const SCInst* inst;         // null: the end
    int32_t room = 0;           // for copies that it doesn't read itself …
    int32_t roomBehind = 0;     // … and for all that are there behind it
    int32_t sources = 0;        // spilled dwords that it reads
    Lanes lanes = Lanes::Same;  // that run behind it
  };
  // Positions count instructions in the order in which we rewrite them, and each block's end, where phis are read.
  struct Reads {  // of a spilled dword: a part of readsAt_
    uint32_t first, next, end;
  };
  struct Loop {
    uint32_t begin, end;
    int32_t room;    // everywhere in it
    int32_t forAll;  // … if whatever it reads is among what stays
  };
  void FindReads();
  void MeasureLoops();
  uint32_t NextInOrder(uint32_t reg);
  uint32_t NextRead(uint32_t reg);

  // ---- The program (reload.cpp)
  struct Copy {  // a dword of a spilled value that is in a register
    SCOperand* value;
    const WhileLoop* loop;  // it stays until that one's end; or null
    uint32_t reg;
    uint32_t nextRead;
    uint32_t usedAt;
    uint16_t subloc;
    bool lacksLanes;  // when it was loaded, lanes of the block were off
  };
  using CopyList = Vector<Copy>;
  CopyList* NewList();
  Copy* Find(uint32_t reg);
  void Keep(uint32_t reg, SCOperand* value, uint32_t subloc, uint32_t nextRead);
  void Forget(uint32_t reg);
  void MakeRoomForCopies(int32_t room, bool usedOnesToo);
  void Enter(const SCBlock* block);
  void Rewrite(SCBlock* block);
  void RewriteInstruction(SCInst* inst);
  void MarkUses(const SCSource& source);
  SCSource Fetch(const SCSource& source, SCBlock* block, SCInst* before);
  SCSource PassOn(const SCSource& source, SCBlock* block, SCInst* before);
  SCSource LoadForAllLanes(const SCSource& source, SCInst* before, uint32_t* taken);
  static Lanes LanesBehind(const SCInst* inst);
  void FindLanes();
  void FollowLanes(Lanes lanes);
  void ChangeMask(SCInst* jump, uint32_t reg);
  void LoadForLoop(SCBlock* block);
  void LeaveInMemory(SCInst* inst, SCCallFrame* frame);
  void LeaveTo(SCBlock* to, SCBlock* from);
  void StoreSpilledValues();

  struct Transfer {  // to a spilled phi's place
    uint32_t to;
    int32_t from;  // what is there; or -1: the source itself
    SCSource source;
    bool done;
  };
  void TransferFrom(uint32_t i, SCBlock* from);

  SCSource ConstantIn(uint32_t reg) const;
  SCOperand* Move(SCBlock* block, SCInst* before, const SCSource& value);
  SCOperand* Load(SCBlock* block, SCInst* before, uint32_t reg);
  void Store(SCBlock* block, SCInst* before, uint32_t reg, const SCSource& value);
  void ChoosePlaces();

  SCRegisterAllocator* allocator_;
  Class& c_;
  SCCFG* cfg_;
  Compiler* compiler_;
  int32_t limit_;
  uint32_t firstNew_;  // instruction
  Vector<Value> values_;
  Vector<SCSource> bases_;  // by a value's first virtual register, too: what its load finds the memory by
  RegisterSet spilled_;
  RegisterSet pressed_;  // that were alive among too many
  RegisterSet alive_;    // at the place that we look at, without spilled ones
  uint32_t count_ = 0;   // of those
  uint32_t now_ = 0;
  uint32_t overwritten_;  // registers, by calls

  bool measures_ = false;  // room, instead of making it
  int32_t room_ = 0;
  Vector<Step> steps_;  // of a block, the last one first

  struct Span {
    uint32_t begin, end;
  };
  Vector<Span> blocks_;       // by place
  Vector<Loop> loops_;        // by the header's place
  Vector<uint32_t> readsAt_;  // positions
  Vector<Reads> readsOf_;     // by virtual register

  const SCBlock* block_ = nullptr;  // that we rewrite
  uint32_t position_ = 0;
  RegisterSet behind_;              // alive at its end, spilled ones, too
  CopyList* copies_ = nullptr;      // that there are
  Vector<uint32_t> copyOf_;         // by virtual register: where it may stand among them
  int32_t used_ = 0;                // of them, by the instruction
  int32_t roomHere_ = 0;            // for those that it doesn't use
  Vector<uint32_t> read_;           // spilled registers, by it
  bool lacksLanes_;                 // lanes of the block are off
  Vector<CopyList*> copiesBehind_;  // blocks, by place
  Vector<uint32_t> waysOut_;        // of them that haven't been taken yet
  Vector<CopyList*> spareLists_;
  struct Ahead {
    uint32_t reg, readAt;
  };
  Vector<Ahead> ahead_;  // what a loop may want in front of it

  Vector<uint8_t> isLoaded_;  // by virtual register: from its place
  struct Access {
    SCInst* inst;
    uint32_t reg;
  };
  Vector<Access> accesses_;
  Vector<Span> lives_;       // by virtual register, in half positions: in front of an instruction, and behind it
  Vector<uint32_t> places_;  // 1 + a dword of private memory, or a lane; 0: none yet
  Vector<Transfer> transfers_;     // that happen at once
  Vector<uint32_t> transferTo_;    // by virtual register: where it may stand among them
  Vector<uint32_t> awaited_;       // … and how many of them still read its place
  Vector<SCOperand*> parameters_;  // that callers leave in memory
};

}  // namespace sc
