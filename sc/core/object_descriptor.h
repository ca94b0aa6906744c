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

class ObjectDescriptor {
 public:
  ObjectDescriptor(Arena* arena, uint32_t index) : id(index), children(arena) {}

  enum Kind : uint32_t { Plain = 0, ScratchGlobal = 8 };

  uint32_t id;              // its place in SCCFG::objectDescriptors. Stays first: operands name it
  uint32_t objectKind = Plain;
  uint64_t size = 0;        // bytes
  uint32_t alignment = 4;
  ObjectDescriptor* parent = nullptr;
  uint64_t offset = 0;      // from the parent's start to this one's
  Vector<ObjectDescriptor*> children;     // by where they start

  uint64_t GetAbsoluteOffset() const;       // from the root's start
  void AddChild(ObjectDescriptor* child, uint64_t childOffset);
  void Detach();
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
  enum State : uint32_t { Open, InScalar, InVector, InMemory };
  State state;
  uint32_t firstRegister;   // in registers
  uint32_t size;            // bytes
};

// The calling interface of one function. Calls through a pointer have copies of their own.
class SCCallFrame {
 public:
  SCCallFrame(SCCFG* cfg, uint32_t frameId);

  uint32_t id;              // stays first: operands name it
  Vector<SCCallValue*> parameters;
  Vector<SCCallValue*> results;
  SCCallValue* returnAddress = nullptr;
  struct Sets {
    BitVector* scalar;
    BitVector* vector;
  };
  Sets used;                // registers that a called program changes
};

}  // namespace sc
