/*
 * Builds the opcode table as a constant. Each line of opcodes.def becomes a call of MakeRow, whose
 * last argument is a chain of trait words that starts from an empty row. A row's place in the
 * array is its opcode, so the lines must ascend without gaps; SC_NO_OPCODE fills a number that has
 * no opcode. The lookups at the end read this table and change nothing.
 */
#include "sc/core/opcode_table.h"

#include <string.h>

#include "sc/target/hw_tables.h"

namespace sc {
namespace {

constexpr SCDataType X = SCTypeNone, F = SCTypeFloat, U = SCTypeUnsigned, I = SCTypeSigned;

// M stands for a lane mask, as a type and as a size.
struct MaskWord {
  // Both conversions are implicit, so one M fits a type column, where it gives SCTypeMask, and a
  // size column, where it gives 0xFF.
  constexpr operator SCDataType() const { return SCTypeMask; }
  constexpr operator uint8_t() const { return SCOpcodeTable::kMaskSize; }
};
constexpr MaskWord M;

struct Sizes {
  uint8_t bytes[8] = {};
};
template <class... T>
constexpr Sizes s(T... bytes) {
  // Places that aren't given stay 0, which MakeRow takes for the end: s(8, 4) makes two sized
  // sources.
  return {{uint8_t(bytes)...}};
}

using Isa = decltype(isa::Count);
using isa::Deverel, isa::Ilkmar, isa::Orbeck, isa::Galvor1, isa::Hestel;
// The bits of all kinds numbered below this one: kind 3 gives (1 << 3) - 1 = 0b111. The kinds must
// fit into eight bits.
constexpr uint8_t Before(Isa kind) { return (1 << kind) - 1; }
constexpr uint8_t kAllIsas = Before(isa::Count);

// The words of the table's last column.
struct OpcodeTraits {
  SCOpcodeTable::Row row;

  constexpr explicit OpcodeTraits() : row() {
    // Left at 0, the column would name opcode 0 instead of nothing.
    row.scalarEquivalent = op::NONE;
  }
// Each word returns a changed copy, so words chain in a constant expression and the shared
// starting values stay empty. from() and upTo() add to one mask and can bound a range together.
#define TRAIT(signature, effect)   \
  constexpr OpcodeTraits signature const { \
    OpcodeTraits t = *this;        \
    effect;                        \
    return t;                      \
  }
  TRAIT(commutes(), t.row.commutative = true)
  TRAIT(anyOrder(), t.row.anyOrder = true)
  TRAIT(scalar(uint32_t opcode), t.row.scalarEquivalent = opcode)
  TRAIT(operation(uint8_t code, uint8_t group), (t.row.scalarOperation = code, t.row.scalarGroup = group))
  TRAIT(reads(uint8_t bytes), t.row.memReadBytes = bytes)
  TRAIT(writes(uint8_t bytes), t.row.memWriteBytes = bytes)
  TRAIT(denorms(), t.row.usesDenormMode = true)
  TRAIT(rounds(), t.row.usesRoundMode = true)
  TRAIT(minMax(), t.row.usesIeeeMode = true)
  TRAIT(clamps(), t.row.canClamp = true)
  TRAIT(clamps(Isa firstByItself), (t.row.canClamp = true, t.row.clampedOn = kAllIsas & ~Before(firstByItself)))
  TRAIT(subDword(), t.row.subDword = true)
  TRAIT(longOnly(), t.row.longOnly = true)
  TRAIT(writesCarry(), t.row.writesCarry = true)
  TRAIT(readsCarry(), t.row.readsCarry = true)
  TRAIT(setsScc(), t.row.setsScc = true)
  TRAIT(accumulates(), t.row.accumulates = true)
  TRAIT(keepsHalf(), t.row.keepsHalf = true)
  TRAIT(writesExec(), t.row.writesExec = true)
  TRAIT(descriptor(), t.row.descriptor = true)
  TRAIT(packed16(), t.row.packed16 = true)
  TRAIT(packed8(), t.row.packed8 = true)
  // The first and the last kind of machine code that has the opcode.
  TRAIT(from(Isa first), t.row.unavailableOn |= Before(first))
  TRAIT(upTo(Isa last), t.row.unavailableOn |= kAllIsas & ~(Before(last) | 1 << last))
#undef TRAIT
};

constexpr SCOpcodeTable::Row MakeRow(const char* name, SCInstKind kind, uint8_t dstSize, SCDataType dstType,
                                     SCDataType srcType, Sizes sizes, uint16_t latency, uint8_t depClass,
                                     hw::Inst hwInst, OpcodeTraits traits) {
  SCOpcodeTable::Row row = traits.row;
  row.name = name;
  row.kind = kind;
  row.dstSize = dstSize;
  row.dstType = dstType;
  row.srcType = srcType;
  for (int i = 0; i < 8; ++i) row.srcSize[i] = sizes.bytes[i];
  while (row.sizedSources < 8 && sizes.bytes[row.sizedSources]) ++row.sizedSources;
  row.latency = latency;
  row.depClass = depClass;
  row.hwInst = hwInst;
  return row;
}

constexpr OpcodeTraits none, with;

}  // namespace

using namespace op;
constexpr SCOpcodeTable::Row SCOpcodeTable::kRows[kOpcodeCount] = {
#define SC_OPCODE(number, name, kind, dstSize, dstType, srcType, sizes, latency, dep, hwInst, more) \
  MakeRow(#name, SCInstKind::kind, dstSize, dstType, srcType, sizes, latency, dep, hw::hwInst, more),
#define SC_NO_OPCODE(number) MakeRow("", SCInstKind::None, 0, X, X, s(), 0, 0, hw::none, none),
#include "sc/core/opcodes.def"
#undef SC_OPCODE
};

uint32_t SCOpcodeTable::GetElementSize(uint32_t opcode) {
  const Row& row = Get(opcode);
  if (row.dstType != SCTypeFloat) return 0;
  if (opcode == V_CVT_PKRTZ_F16_F32) return 2;               // two of them, from two sources
  // A 4-byte result has elements of 4 / 2 = 2 bytes with packed16 and of 4 / 4 = 1 with packed8.
  return row.dstSize / (row.packed8 ? 4 : row.packed16 ? 2 : 1);
}

uint32_t SCOpcodeTable::GetSrcElementSize(uint32_t opcode) {
  const Row& row = Get(opcode);
  if (row.srcType != SCTypeFloat) return 0;
  if (row.packed16) return 2;
  switch (opcode) {
    case op::V_DOT2_F16: case op::V_DOT3_F16: case op::V_DOT4_F16: return 2;
    case op::V_CUBE_F32: return 4;
  }
  uint8_t size = row.srcSize[0];
  // Any other width, among them 0 for a size that isn't fixed, is no element size and gives 0.
  return size == 2 || size == 4 || size == 8 ? size : 0;
}

// The lengths must agree before bytes are compared, so the name needs no closing zero and the
// beginning of a longer name isn't found.
uint32_t SCOpcodeTable::Find(const char* name, uint32_t length) {
  // Names ascend with the numbers, but not strictly enough to search by halves.
  for (uint32_t i = 0; i < kOpcodeCount; ++i)
    if (strlen(kRows[i].name) == length && memcmp(kRows[i].name, name, length) == 0) return i;
  return op::Absent;
}

}  // namespace sc
