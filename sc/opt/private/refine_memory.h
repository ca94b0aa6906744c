// What is known of private arrays and of the accesses to them, while elements of known place become registers.
#pragma once

#include "sc/core/cfg.h"
#include "sc/core/hash_table.h"
#include "sc/core/ssa.h"

namespace sc {

// A load or store of 1, 2 or 4 bytes inside of a dword. Those of a constant address reach one element and nothing else.
struct SCRefineMemoryAccess {
  SCInst* inst = nullptr;
  SCOperand* base = nullptr;  // of the address; null: it is a constant
  uint32_t offset = 0;        // from there, or from the start of the lane's memory
  uint32_t size = 0;          // bytes
  bool isSigned = false;
  uint32_t loop = 0;  // the innermost one around
  int32_t next = -1;  // in the array's list: another one to the same element

  // What the instruction accesses. False: not in this form.
  bool Read(SCInst* from);
};

inline const SCOperand* StateRead(const SCInst* inst) {  // by a load or store of private memory; else null
  const SCOperand* last = inst->GetSrcCount() ? inst->GetSrc(inst->GetSrcCount() - 1) : nullptr;
  return last && last->kind == kind::ScratchGlobalState ? last : nullptr;
}

struct SCPrivateArray {    // by its place in SCCFG::scratchGlobals
  Vector<SCInst*>* users;  // all that name a state of it; null: none
  Vector<SCRefineMemoryAccess>* accesses;
  struct Other {             // an access to a place that isn't known
    uint32_t loop;
    bool reads;              // and nothing else
  };
  Vector<Other>* others;
  uint32_t firstElement, endElement;
  bool isChanged;
};

// Gives a function's values of what nobody has written one register, or none where that will do.
void ShareUndefined(FuncRegion* function);

class SCRefineMemory {
 public:
  explicit SCRefineMemory(SCCFG* cfg)
      : cfg_(cfg),
        compiler_(cfg->compiler),
        arena_(compiler_->passArena()),
        loops_(arena_),
        loopNumbers_(arena_, 16),
        arrays_(arena_),
        elements_(arena_),
        variables_(compiler_) {}

  bool Run();  // whether something has changed

 private:
  struct Loop {  // or a function
    const CFRegion* region;
    uint32_t parent;   // 0: none
    uint32_t mark;     // where the array at hand has accesses to places that aren't known: mark_ if all of them read
    uint32_t element;  // 1 more than the last one that was seen to be changed here
    uint32_t counted;  // 1 more than the last one that is in one of the next two numbers
    uint32_t changes;  // elements that are changed here and could be registers
    uint32_t reads;    // … that are only read
    uint32_t memory;   // 1 more than the last one that stays in memory
    uint32_t holds;    // 1 more than the element that is a register here …
    SCOperand* value;  // … the variable
    bool isStored;     // … and it goes back to memory
  };
  struct Element {
    uint32_t offset, size;  // bytes
    int32_t accesses;       // the first one's place in the array's list; -1: none
  };

  uint32_t LoopOf(const SCBlock* block);
  void Collect();
  void Note(const SCOperand* state, SCInst* inst, uint32_t loop);
  void FindElements(SCPrivateArray& array);
  void MarkLoops(uint32_t array);
  void CountElements(uint32_t array);
  void MarkChanges(const SCPrivateArray& array, uint32_t e);
  void MarkMemory(const SCPrivateArray& array, uint32_t e);
  bool StaysInMemory(const SCPrivateArray& array, const Loop& loop, uint32_t e) const;
  void Promote(uint32_t array);

  SCOperand* NewVariable();
  void Define(SCInst* inst, SCOperand* variable);
  void ReplaceLoad(const SCRefineMemoryAccess& access, const Element& element, SCOperand* variable);
  void ReplaceStore(const SCRefineMemoryAccess& access, const Element& element, SCOperand* variable);
  static void Address(SCInst* access, uint32_t offset);
  void LoadBefore(const Loop& loop, uint32_t array, const Element& element);
  void StoreBehind(const Loop& loop, uint32_t array, const Element& element);
  SCOperand* StateOf(uint32_t array);
  void NameStates(uint32_t array);

  SCCFG* cfg_;
  Compiler* compiler_;
  Arena* arena_;
  Vector<Loop> loops_;  // outer ones first; the first entry is none
  HashMap<const CFRegion*, uint32_t, IdTraits> loopNumbers_;
  uint32_t mark_ = 0;
  Vector<SCPrivateArray> arrays_;
  Vector<Element> elements_;  // of all arrays
  SCSymbolTable variables_;   // registers for elements, and the arrays' states
};

}  // namespace sc
