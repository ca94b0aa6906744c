// The registers of the old IR: temporaries, constants, inputs, and memories, which count as one register each.
//
// A register is found by type, number and index. Its kind follows from the type (reg_types.def); some kinds bring their
// value into the function when they are first named: a thread id is computed in the entry block,
// a constant loaded there.
#pragma once

#include "sc/core/arena.h"
#include "sc/core/hash_table.h"

namespace sc {

class Compiler;
class IRCFG;
class IRInst;

namespace regtype {
enum Type : uint32_t {
#define IR_REG_TYPE(number, name, ...) name = number,
#include "sc/oldir/reg_types.def"
#undef IR_REG_TYPE
  Count
};
}  // namespace regtype

enum class VRegKind : uint8_t {
  None, TempValue, FixedValue, ExportValue, ExportSlot, Resource, Interpolator, StandardIndex, PrimitiveIndex, Physical,
  VertexRegister, ImmedConstBuffer, ThreadOrBlockInfo, DomainLocation, OutputCPID, GsInstanceId, LoopRegister,
  AddrIndexedSet, LoopIndexedConstSet, LoopIndexedTempSet, LoopIndexedInputSet, LoopIndexedOutputSet,
};

// What holds for all registers of a type.
struct ILRegTypeTable {
  const char* name;
  VRegKind kind;
  uint16_t flags;                    // Flag; reg_types.def tells the others
  uint16_t extra;                    // how such registers are indexed

  enum Flag : uint16_t { IsValue = 1 << 0 };
  static inline const ILRegTypeTable& Get(uint32_t type);
  // Of an IL token's register type in a stage's program; -1: it has no such registers.
  static int32_t FromILType(uint32_t ilType, uint32_t stage);
};

inline constexpr ILRegTypeTable kRegTypes[] = {
#define IR_REG_TYPE(number, name, kind, flags, extra) {#name, VRegKind::kind, flags, extra},
#include "sc/oldir/reg_types.def"
#undef IR_REG_TYPE
};
const ILRegTypeTable& ILRegTypeTable::Get(uint32_t type) { return assert(type < regtype::Count), kRegTypes[type]; }

class VRegInfo {
 public:
  VRegInfo(Arena* arena, uint32_t type, int32_t number)
      : regType(type), regNum(number), kind(ILRegTypeTable::Get(type).kind), defs(arena) {}

  uint32_t regType;
  int32_t regNum;
  VRegKind kind;
  bool isRead = false;
  uint8_t readMask = 0;              // one bit for each channel that some source selects
  uint32_t serial = 0;               // its place in VRegTable::all
  int32_t tempNum = -1;              // of temporaries: from 1 on, in order
  uint32_t indexBase = 0;            // of indexed sets
  Vector<IRInst*> defs;              // while sources name registers

  bool IsTempValue() const;
  bool IsIndexedSet() const { return kind >= VRegKind::AddrIndexedSet; }
  // Memories and the like: each write makes a new state of the whole.
  bool IsState() const;
  IRInst* GetFirstDef() const { return defs.empty() ? nullptr : defs[0]; }
  void AddUse(uint32_t i, const IRInst* inst);   // source i reads it
  void RemoveDef(IRInst* inst);
};

class VRegTable {
 public:
  explicit VRegTable(IRCFG* cfg);

  static constexpr int32_t kMostOwn = 1 << 30;   // numbers below are the program's again
  VRegInfo* Find(uint32_t type, int32_t number, uint32_t index = 0) const;   // null: there is none
  // A new one, with whatever brings its value into the function.
  VRegInfo* Create(uint32_t type, int32_t number, uint32_t index = 0);
  VRegInfo* FindOrCreate(uint32_t type, int32_t number, uint32_t index = 0);
  const Vector<VRegInfo*>& all() const { return all_; }   // in order of creation

 private:
  static bool IsOwn(uint32_t type, int32_t number) { return type == regtype::R && number < 0 && number >= -kMostOwn; }
  struct Key {
    uint32_t type;
    int32_t number;
    uint32_t index;
  };
  struct KeyTraits {
    static uint32_t Hash(const Key& key) { return HashInt(key.type * 31 + key.number) + key.index; }
    static bool Equal(const Key& a, const Key& b) {
      return a.type == b.type && a.number == b.number && a.index == b.index;
    }
  };

  IRCFG* cfg_;
  Vector<VRegInfo*> all_;
  HashMap<Key, VRegInfo*, KeyTraits> byKey_;
  Vector<VRegInfo*> own_;            // the compiler's temporaries, numbered from -1 down: most registers are
};

}  // namespace sc
