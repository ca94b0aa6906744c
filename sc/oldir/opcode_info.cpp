/*
 * Turns the opcode rows into one constant table at compile time and answers questions about
 * opcodes from it. Descriptors are made from the rows when first asked for, one per opcode and
 * compile, and copy the columns that are asked most. Making an instruction goes through its
 * descriptor, which fills in flags, source count and defaults and may itself gain a flag by that.
 * The later questions about operands, compares and results combine the row with the instruction,
 * the opcode's number, the machine opcode's table and the compile's switches.
 */
#include "sc/oldir/opcode_info.h"

#include <string.h>

#include "sc/core/opcode_table.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/oldir/ircfg.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// ---- The words of the tables

struct IrFlags {
  uint32_t set = 0, clear = 0;

  // Works on a copy, so that calls can be chained in a constant row: is(a, b).isNot(c) sets two
  // bits and clears a third.
  constexpr IrFlags isNot(irflag::Bit flag) const {
    IrFlags flags = *this;
    flags.clear |= 1u << flag;
    return flags;
  }
};
template <class... Bits>
constexpr IrFlags is(Bits... bits) {
  IrFlags flags;
  for (irflag::Bit flag : {bits...}) flags.set |= 1u << flag;
  return flags;
}
constexpr IrFlags isNot(irflag::Bit flag) { return IrFlags().isNot(flag); }
constexpr IrFlags none;

// What a new instruction has: bits of IRInst::flags, and one that isn't among them.
enum : uint32_t {
  // InitInst takes this bit out before the rest goes to IRInst::flags, and sets IrResultWrites in
  // the result flags instead.
  Writes = 1 << 30,                                  // a destination
  Kept = IrFlagKeep,
  Root = IrFlagRoot,
  Pinned = IrFlagPinned | IrFlagKeep,
  Jump = 1 << 16,
  Value = 1 << 15 | 1 << 16,
  Control = Pinned | Value,
  Exports = IrFlagNoValue | IrFlagKeep,
};

enum : uint8_t {
  Scalar = IrHwScalar,
  Reduces = IrHwReduces,
  Integer = IrHwInteger,
  IntegerResult = IrHwIntegerResult,
  NeverScales = IrHwNeverScales,
  ScalesByMode = IrHwScalesByMode,
  DataShare = IrHwDataShare,
  PrefersAlternate = IrHwPrefersAlternate,
};

}  // namespace

// MakeTable fills the members by position, so their order must stay that of the initializer there.
struct OpcodeInfo::Row {
  const char* name;                                  // null: no such opcode
  IrBase base;
  uint32_t newFlags;
  uint8_t newSources;
  int8_t sources;
  uint8_t category;
  uint8_t detail;
  uint8_t hwAttributes;
  IrWork work;
  uint16_t machineOpcode, alternateOpcode;
  IrFlags flags;
};

namespace {

using namespace irflag;

constexpr IrFlags kBaseFlags[] = {
#define IR_BASE(name, flags) flags,
#include "sc/oldir/opcode_bases.def"
#undef IR_BASE
};

// A function can't return a bare array, so the rows are wrapped.
struct Table {
  OpcodeInfo::Row rows[kIrOpcodeCount];
};

// Each row lands at its own number, whatever its place in the list. Numbers that no row has stay
// zeroed, and their null name marks them as no opcode.
constexpr Table MakeTable() {
  using namespace op;
  Table table = {};
#define IR_OPCODE(number, name, base, newFlags, newSources, sources, category, detail, hw, work, machine, other, \
                  flags)                                                                                         \
  table.rows[number] = {#name,  IrBase::base, newFlags,     newSources, sources, category,                       \
                        detail, hw,           IrWork::work, machine,    other,   flags};
#include "sc/oldir/opcodes.def"
#undef IR_OPCODE
  return table;
}
constexpr Table kTable = MakeTable();

}  // namespace

OpcodeInfo::OpcodeInfo(uint32_t number, Compiler* owner)
    : row(&kTable.rows[number]), compiler(owner), opcode(number), category(row->category), work_(row->work),
      hwAttributes_(row->hwAttributes), machineOpcode_(row->machineOpcode) {
  const IrFlags& common = kBaseFlags[uint32_t(row->base)];
  // Clearing comes last, so a row can take back what its base sets. With base bits 0110, row bits
  // 1000 and cleared bits 0010 the result is 1100. Of the base only the set bits count.
  flags_ = (common.set | row->flags.set) & ~row->flags.clear;
}

// The number must be below kIrOpcodeCount, as it indexes both arrays directly. A gap in the
// numbering gives null and is looked up again the next time.
OpcodeInfo* GetOpcodeInfo(Compiler* compiler, uint32_t opcode) {
  OpcodeInfo*& info = compiler->oldIr->opcodeInfos[opcode];
  if (!info && kTable.rows[opcode].name) {
    info = new (OldIrArena(compiler)) OpcodeInfo(opcode, compiler);
  }
  return info;
}

int32_t FindIrOpcode(const char* name) {
  // Gaps have a null name, which strcmp must not get.
  for (uint32_t i = 0; i < kIrOpcodeCount; ++i)
    if (kTable.rows[i].name && !strcmp(kTable.rows[i].name, name)) return i;
  return -1;
}

const char* OpcodeInfo::name() const { return row->name; }
IrBase OpcodeInfo::base() const { return row->base; }
uint32_t OpcodeInfo::alternateOpcode() const { return row->alternateOpcode; }
uint32_t OpcodeInfo::ChosenOpcode() const {
  const bool preferred = HasHw(IrHwPrefersAlternate) && compiler->targetInfo->IsOpcodeAvailable(alternateOpcode());
  return preferred ? alternateOpcode() : machineOpcode();
}
uint32_t OpcodeInfo::waveOperation() const { return row->detail; }

// ---- New instructions

void OpcodeInfo::InitInst(IRInst* inst) {
  inst->flags |= row->newFlags & ~Writes;
  if (row->newFlags & Writes) inst->resultFlags |= IrResultWrites;
  inst->srcCount = row->newSources;
  if (row->newSources) inst->operand(row->newSources);
  if (HasHw(IrHwScalar))
    for (uint32_t i = 1; i <= row->newSources; ++i) inst->SetSrcSwizzle(i, i == 1 ? kSwizzleW : kSwizzleX);

  switch (row->base) {
    case IrBase::Texture:
    case IrBase::Gradient:
      inst->image() = inst->countsTexels() = -1;
      inst->sampler = OldIrArena(compiler)->MallocArray<uint32_t>(6);
      inst->sampler[0] = inst->sampler[1] = 1;
      if (opcode == IrFetchTextureMapKill) inst->flags |= IrFlagPinned;
      break;
    // This changes the shared descriptor, not the instruction: from here on the flag holds for the
    // opcode in this whole compile.
    case IrBase::Derivative: Set(irflag::usesImplicitDerivatives); break;
    case IrBase::Export: inst->SetDstMask(kWriteNone); break;
    default: break;
  }
  if (opcode == IrScratchStore && compiler->description()->stageFlags & SCStageFlagDebugMarkers)
    inst->flags |= IrFlagKeep | IrFlagRoot;
}

// ---- Operands

uint32_t OpcodeInfo::NumSrcOperands(const IRInst* inst) const {
  if (isUavStore() || isUavLoad()) return inst->memFlags() & IrUavIndexed ? 3 : 2;   // the resource comes from a register
  // The last source isn't counted unless it is the only one: 3 sources give 2, while 1 gives 1.
  if (opcode == IrExportRing) return inst->srcCount > 1 ? inst->srcCount - 1 : inst->srcCount;
  // A negative number in the row means that the count varies, so the instruction's own is taken.
  return row->sources < 0 ? inst->srcCount : row->sources;
}

int32_t OpcodeInfo::ResourceOperandIndex(const IRInst* inst) const {
  const int32_t count = NumSrcOperands(inst);
  if (isUavStore() || isUavLoad()) return inst->memFlags() & IrUavIndexed ? count : -1;
  // Counted from the end: with 4 sources, an extended texture operation has its resource in source
  // 3 and its sampler in source 4.
  return isExtTextureOp() ? count - 1 : isFetchExt() ? count : -1;
}

int32_t OpcodeInfo::SamplerOperandIndex(const IRInst* inst) const {
  return isExtTextureOp() ? int32_t(NumSrcOperands(inst)) : -1;
}

// ---- Compares

bool OpcodeInfo::IsIntCompare() const {
  // The ranges here and below rest on the numbering: an opcode that is put between two ends counts
  // as such a compare.
  return (opcode >= IrSetE_Dx10 && opcode <= IrSetNE_Dx10) || (opcode >= IrSetEInt && opcode <= IrSetNEInt) ||
         opcode == IrClass || opcode == IrClass64;
}

bool OpcodeInfo::IsFloatCompare() const {
  return (opcode >= IrSetEFloat && opcode <= IrSetNEFloat) || (opcode >= IrSetE && opcode <= IrSetNE);
}

uint32_t OpcodeInfo::CompareResult(bool holds) const {
  // 0x3F800000 is 1.0 as a float. The other compares, also those of floats from IrSetE to IrSetNE,
  // give all ones.
  const uint32_t yes = opcode >= IrSetEFloat && opcode <= IrSetNEFloat ? 0x3F800000 : ~0u;
  return holds ? yes : 0;
}

// ---- Results

bool OpcodeInfo::GivesInteger() const {
  if (HasHw(IrHwInteger | IrHwIntegerResult)) return true;
  // Numbers from kOpcodeCount upwards have no entry in the machine table, so nothing is known of
  // their type and they don't count as integer.
  const SCDataType type = machineOpcode() < kOpcodeCount ? SCOpcodeTable::Get(machineOpcode()).dstType : SCTypeNone;
  return type == SCTypeSigned || type == SCTypeUnsigned;
}

bool OpcodeInfo::CanScaleResult(int32_t shift) const {
  // Halves are multiplied instead: chips scale none.
  if (opcode == IrMov16) return false;
  if (machineOpcode() < kOpcodeCount && SCOpcodeTable::GetElementSize(machineOpcode()) == 2) return false;
  if (HasHw(IrHwScalesByMode)) {
    // The switch must fit the width of the result. IrFlt64To32 reads 64 bits but gives 32, so it
    // goes by the one for F32.
    const bool isDouble = work() == IrWork::Wide && opcode != IrFlt64To32;
    const bool toHalf = opcode == IrFlt32ToFlt16 || opcode == IrFlt32ToFlt16Near || opcode == IrFlt32ToFlt16NegInf ||
                        opcode == IrFlt32ToFlt16PlusInf;
    if (compiler->IsSwitchOn(isDouble ? Switch::KeepF64Denorms
                             : toHalf ? Switch::KeepF16Denorms
                                      : Switch::KeepF32Denorms))
      return false;
  }
  if (opcode == IrFMA || opcode == IrFREXP64) return false;
  if (compiler->IsSwitchOn(Switch::FmaForMad) && (opcode == IrMulAddFloat || opcode == IrMulAddIEEE)) return false;
  if (HasHw(IrHwNeverScales) || GivesInteger()) return false;
  return shift >= HwLimits::minResultScaleShift && shift <= HwLimits::maxResultScaleShift;
}

}  // namespace sc
