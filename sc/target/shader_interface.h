// What a program needs from user data: registers that the driver fills, and tables that they point to.
//
// The translation asks for elements by kind and id, and for constants by offset in their buffer; the layout
// then says where each lies, and the loaders define its value (interface_layout.cpp). Three levels, each sorted by its
// key:
//
//     SCInterface ─ kind (constant buffers) ─ id (buffer 3) ─ offset (dword 4)
#pragma once

#include "sc/core/compiler.h"

namespace sc {

class SCInst;

enum class SCElementKind : uint32_t {
#define SC_INTERFACE_KIND(number, name, ...) name = number,
#include "sc/target/interface_kinds.def"
#undef SC_INTERFACE_KIND
  Count
};

struct SCElementKindRow {
  uint8_t immediateCode, tableCode, indirectCode;
  uint8_t dwords;
  uint8_t pointerDwords;
  uint8_t fixed;
};
extern const SCElementKindRow kElementKinds[uint32_t(SCElementKind::Count)];

class SCInterfaceBase {
 public:
  uint32_t key;                  // kind number, id or dword offset
  SCInst* value = nullptr;       // its definition, once loaded
  uint32_t elementCode = 0;
  uint32_t alignment = 0;        // dwords
  uint32_t size = 0;             // dwords of one element; 0: the kind's
  uint32_t count = 1;            // consecutive elements
  uint32_t first = 0;            // the number that registers choose the first of them by
  uint32_t location = 0;         // first user register; or dword offset in the parent table
  uint32_t parent = 0;           // 0: in registers; else the id of the table in ExtendedUserData
  bool laidOut = false;          // location and parent are final
  bool typed = false;            // elementCode is final
  bool holdsDescriptor = false;  // of a pointer to a pointer: the latter is the table's descriptor

 protected:
  explicit SCInterfaceBase(uint32_t k) : key(k) {}
};

class SCInterfaceIdDescriptor;

// One constant of a buffer that lies in user data itself.
class SCInterfaceOffsetDescriptor : public SCInterfaceBase {
 public:
  SCInterfaceOffsetDescriptor(SCInterfaceIdDescriptor* owner, uint32_t offset) : SCInterfaceBase(offset), id(owner) {
    size = alignment = 4;
  }
  SCInterfaceIdDescriptor* id;
};

class SCInterfaceKindDescriptor : public SCInterfaceBase {
 public:
  SCInterfaceKindDescriptor(Arena* arena, SCElementKind kind) : SCInterfaceBase(uint32_t(kind)), ids(arena) {}
  Vector<SCInterfaceIdDescriptor*> ids;
  bool forcedTable = false;      // the layout had no room for its elements in registers
};

class SCInterfaceIdDescriptor : public SCInterfaceBase {
 public:
  SCInterfaceIdDescriptor(Arena* arena, SCInterfaceKindDescriptor* owner, uint32_t id)
      : SCInterfaceBase(id), kind(owner), offsets(arena) {}
  SCInterfaceKindDescriptor* kind;
  Vector<SCInterfaceOffsetDescriptor*> offsets;
};

// What an input of the program is, when user data give it: an element itself, or a pointer to a table of its kind.
enum SCElementCode : uint32_t {
#define SC_INTERFACE_KIND(number, name, immediate, table, ...) name##Code = immediate, name##TableCode = table,
#include "sc/target/interface_kinds.def"
#undef SC_INTERFACE_KIND
  FloatConstantCode = 6,         // one constant of a buffer
  ConstantResourceCode = 43,     // a buffer's words, in place of its descriptor
};

// The client's number for what an elementCode names; -1: that is no user data, -2: nothing.
int32_t UserDataClass(uint32_t elementCode);
constexpr uint32_t kFetchShaderClass = 16;

class SCInterface {
 public:
  explicit SCInterface(Compiler* owner) : compiler(owner) {}

  // Null when absent; GetOrCreate makes what is missing, from the kind down.
  SCInterfaceKindDescriptor* GetKindDescriptor(SCElementKind kind) const { return kinds[uint32_t(kind)]; }
  SCInterfaceKindDescriptor* GetOrCreateKindDescriptor(SCElementKind kind);
  SCInterfaceIdDescriptor* GetIdDescriptor(SCElementKind kind, uint32_t id) const;
  SCInterfaceIdDescriptor* GetOrCreateIdDescriptor(SCElementKind kind, uint32_t id);
  SCInterfaceOffsetDescriptor* GetOffsetDescriptor(SCElementKind kind, uint32_t id, uint32_t offset) const;
  SCInterfaceOffsetDescriptor* GetOrCreateOffsetDescriptor(SCElementKind kind, uint32_t id, uint32_t offset);

  // ---- What the program needs, before anything has its place
  void Need(SCElementKind kind, uint32_t id, uint32_t dwords);   // one element
  void NeedTable(SCElementKind kind);                            // all of them: an index picks one at run time

  // ---- Where it lies: as the client says, or else in registers as long as they suffice. The registers' definitions go
  // to the end of the block, the program's first one. Answers the register behind the last one.
  uint32_t LayOut(SCBlock* entry);

  // ---- Values. What loads them goes to the end of the block. What the client's layout lacks ends the compile if the
  // finished code reads it.
  // `stride`: bytes of a structure, where the client may give the buffer's address alone.
  SCInst* Load(SCElementKind kind, uint32_t id, uint32_t dwords, SCBlock* block, uint32_t stride = 0);
  // One of several. A client's layout may have ranges of descriptors; the other elements of a kind share a table.
  static constexpr uint32_t kNoRange = ~0u;
  struct Choice {
    SCOperand* reg;              // scalar; null: the number is known
    uint32_t number;
  };
  SCInst* LoadIndexed(SCElementKind kind, uint32_t range, const Choice& which, uint32_t dwords, SCBlock* block,
                      uint32_t stride = 0);
  SCInst* LoadCounter(uint32_t range, const Choice* which, SCBlock* block);   // of a UAV there; null: the first one
  SCInst* LoadConstant(uint32_t buffer, uint32_t dword, SCBlock* block);   // null: it lies in the buffer only
  // A client can put a buffer's words there, in place of its descriptor. Null: it hasn't.
  const SCInterfaceIdDescriptor* ConstantsOf(uint32_t resource) const;
  SCInst* LoadConstants(const SCInterfaceIdDescriptor* constants, SCBlock* block);   // in a table: a descriptor for them
  // Single constants of a buffer, when a register can choose among them: the client wants it, and they lie in a row.
  const SCInterfaceIdDescriptor* RowOfConstants(uint32_t buffer) const;
  SCInst* LoadRowOfConstants(const SCInterfaceIdDescriptor* row, SCBlock* block);   // likewise
  // Of the driver's own tables: four dwords from there on.
  SCInst* LoadGlobalDescriptor(uint32_t dword, SCBlock* block) {
    return LoadOwn(SCElementKind::InternalGlobalTable, dword, block);
  }
  SCInst* LoadOwn(SCElementKind table, uint32_t dword, SCBlock* block);

  Compiler* compiler;
  SCInterfaceKindDescriptor* kinds[uint32_t(SCElementKind::Count)] = {};
  bool required = false;         // the client gave the layout: what it lacks, nobody may read

 private:
  bool HasLayoutOfClient() const;
  bool HasRanges() const;
  uint32_t ElementDwords(SCElementKind kind) const;
  uint32_t PointerDwords(SCElementKind kind) const;
  bool IsIndirect(SCElementKind kind) const;
  void Import(const UserDataElement& element);
  void ShareWithCalledProgram();
  uint32_t KeptRegisters() const;
  uint32_t MostElements() const;
  void FailForRoom() const;
  const SCInterfaceKindDescriptor* MoveLargestToTable();
  void ChooseForms();
  struct Placed {
    SCInterfaceBase* element;
    bool mayLieInRegisters, mayExtend;   // the latter: it may lie in the extended table
  };
  static constexpr uint32_t kExtendedTable = 1;
  bool MayExtend() const;
  void Place();
  bool PlaceInRegisters(const Vector<Placed>& elements, bool extends);
  void Define(SCInterfaceBase* element, uint32_t id, SCBlock* entry);
  SCInst* AsAddress(SCInst* pointer, SCBlock* block);
  SCInst* LoadAt(SCInst* table, uint32_t dwords, uint32_t offset);
  SCInst* Missing(uint32_t dwords);
  SCInst* TableWith(const SCInterfaceBase* element, SCBlock* block);   // its address
  SCInst* LoadValue(const SCInterfaceBase* element, SCBlock* block);
  SCInst* AddressOf(const SCInterfaceBase* element, SCBlock* block, uint32_t before = 0);
  SCInst* TableOf(SCElementKind kind, SCBlock* block);
  SCInst* LoadFromTable(SCElementKind kind, const Choice& which, uint32_t dwords, SCBlock* block);
  const uint32_t* FindKnown(const SCInterfaceIdDescriptor* range) const;
  SCInst* LoadFrom(const SCInterfaceIdDescriptor* range, const Choice& which, uint32_t first, uint32_t dwords,
                   uint32_t stride, SCBlock* block);
  SCInst* BufferOf(const SCInterfaceIdDescriptor* range, SCInst* address, uint32_t stride, SCBlock* block);
  SCInst* ChooseFromRegisters(const SCInterfaceIdDescriptor* range, SCOperand* index, uint32_t first, uint32_t dwords,
                              SCBlock* block);
  SCInst* BufferAt(SCInst* address, uint32_t records, SCBlock* block, uint32_t stride = 0, bool hasRows = false);
  SCInst* codeAddress_ = nullptr;    // where pointers of 32 bits need it
  uint64_t sharedRegisters_ = 0;     // by an element's first one
};

}  // namespace sc
