// Private memory of a program, object by object, and the calling interface of its functions.
//
// An object lies inside a parent at an offset, and an address is known only when the whole tree is laid out.
// The root of the program's scratch memory is SCCFG::scratch.
#pragma once

#include "sc/core/bitset.h"
#include "sc/core/hash_table.h"

namespace sc {

class SCCFG;
class ObjectDescriptor;

using ObjectMap = HashMap<const ObjectDescriptor*, ObjectDescriptor*, IdTraits>;   // copies; not to be walked

class ObjectDescriptor {
 public:
  ObjectDescriptor(Arena* arena, uint32_t index) : id(index), children(arena) {}

  enum Kind : uint32_t {
    Plain = 0,
    Locals = 1,             // of a function; Outgoing: what it passes to the functions that it calls;
    Outgoing = 2,           // Passed: parameters and results in memory
    Passed = 3,
    PointerSlot = 5,        // inside a ByReference object
    ByReference = 7,
    ScratchGlobal = 8,
  };

  uint32_t id;              // its place in SCCFG::objectDescriptors. Stays first: operands name it
  uint32_t objectKind = Plain;
  uint64_t size = 0;        // bytes
  uint32_t alignment = 4;
  ObjectDescriptor* parent = nullptr;
  uint64_t offset = 0;      // from the parent's start to this one's …
  bool fromEnd = false;     // … or from the parent's end to this one's
  ObjectDescriptor* paired = nullptr;     // of a pointer slot: the object that it points to
  Vector<ObjectDescriptor*> children;     // by where they start

  uint64_t GetOffsetInParent() const {
    return !parent ? 0 : fromEnd ? parent->size - offset - size : offset;
  }
  uint64_t GetAbsoluteOffset() const;       // from the root's start
  uint64_t GetEndDistanceFromRoot() const;  // from the root's end to this one's
  void AddChild(ObjectDescriptor* child, uint64_t childOffset);
  void Detach();
  // Places objects one after another and lets the parent grow around them.
  static void LayOutFromStart(const Vector<ObjectDescriptor*>& list, uint64_t start, ObjectDescriptor* parent);
  static void LayOutFromEnd(const Vector<ObjectDescriptor*>& list, uint64_t start, ObjectDescriptor* parent);
  // With everything inside, at the same place of a new parent or as a root. Scratch globals aren't copied: the
  // program's arrays are shared, others leave null.
  ObjectDescriptor* Clone(SCCFG* cfg, ObjectDescriptor* newParent, ObjectMap& copies);

 private:
  void Insert(ObjectDescriptor* child);     // by its start
};

class ScratchGlobalObjectDescriptor : public ObjectDescriptor {
 public:
  ScratchGlobalObjectDescriptor(Arena* arena, uint32_t index) : ObjectDescriptor(arena, index) {
    objectKind = ScratchGlobal;
  }
  bool isGlobal = false;    // an array of the program; shared, never copied
  uint32_t index = 0;       // in SCCFG::scratchGlobals
  uint32_t stride = 0;      // dwords of an element
};

// A parameter, a result or the return address.
struct SCCallValue {
  enum State : uint32_t { Open = 1, WantsVector, WantsScalar, InScalar, InVector, InMemory };
  uint32_t tag;
  State state;
  uint32_t firstRegister;   // in registers
  uint32_t size;            // bytes
  ObjectDescriptor* memory; // in memory

  // Takes free registers for a value that wants registers of that state's kind. False: there are none.
  bool AssignRegisters(State target, BitVector* taken);
};

// The calling interface of one function. Calls through a pointer have copies of their own.
class SCCallFrame {
 public:
  SCCallFrame(SCCFG* cfg, uint32_t frameId);   // with its three objects
  SCCallFrame* Clone(SCCFG* cfg) const;

  // InScalar or InVector: the return address and parameters, then results, which may lie in the parameters'
  // registers. False: some value got none.
  bool AssignRegisters(SCCallValue::State target, BitVector* parameterSet, BitVector* resultSet);
  // The interface keeps at least that many registers for itself; all others are preserved.
  void CompleteRegisterUsage(uint32_t minScalar, uint32_t minVector);
  // What a call takes from the stack, in bytes of a lane.
  uint64_t GetStackSize(uint32_t stackAlignment, uint32_t waveSize) const;

  uint32_t id;
  uint32_t state = 0;       // 3: leave the register sets alone; 4: called through a pointer; 5: the main function
  Vector<SCCallValue*> parameters;
  Vector<SCCallValue*> results;
  SCCallValue* returnAddress = nullptr;
  bool assigned = false;    // values have their registers
  bool completed = false;   // the second sets hold what the first ones lack
  bool flag3 = false;
  struct Sets {
    BitVector* scalar;
    BitVector* vector;
  };
  Sets used;                // registers of the interface
  Sets preserved;           // … and all others
  Sets third;
  uint32_t spillTop = 0, spillBase = 0;           // dwords of a lane that registers were spilled to: from, to
  uint32_t spillTopBytes = 0, spillBaseBytes = 0; // … of the wave's scalars
  ObjectDescriptor* argsInMemory;
  ObjectDescriptor* outgoing;
  ObjectDescriptor* locals;
};

}  // namespace sc
