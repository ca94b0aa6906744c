// Which opcodes a chip has, and the opcodes that stand for each other.
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

using namespace op;

// A set of opcodes with one bit each, filled while compiling, so that a lookup costs one shift
// instead of a chain of comparisons. An opcode must lie below kOpcodeCount, since no index is
// checked.
class OpcodeSet {
 public:
  template <class... T>
  explicit constexpr OpcodeSet(T... opcodes) {
    // Opcode 70 sets bit 6 of word 2. At least one opcode has to be given, because a loop over
    // empty braces does not compile.
    for (uint32_t opcode : {uint32_t(opcodes)...}) words_[opcode / 32] |= 1u << opcode % 32;
  }
  constexpr bool Has(uint32_t opcode) const { return words_[opcode / 32] >> opcode % 32 & 1; }

 private:
  uint32_t words_[(kOpcodeCount + 31) / 32] = {};
};

// ---- Compares

// The outcomes that make a condition true: form::Less, …; -1: there is no such compare.
int32_t OutcomesOf(uint32_t condition, bool isFloat) {
  //                                   eq  ne  gt  ge  lt  le  lg ngt nge nlt nle nlg
  constexpr int8_t kFloat[13] =   {-1, 2, 13,  4,  6,  1,  3,  5, 11,  9, 14, 12, 10};
  // An outcome is a sum of bits: 1 less, 2 equal, 4 greater, 8 unordered. Integers are never
  // unordered, so "not equal" is 1 + 4 = 5 here, but 13 for floats, where a NaN also makes it
  // true.
  constexpr int8_t kInteger[7] =  {-1, 2,  5,  4,  6,  1,  3};
  // The bound keeps the index inside the table, so both tables must follow the order of the
  // condition enum.
  if (isFloat) return condition <= CondNotLessGreater ? kFloat[condition] : -1;
  // The conditions behind CondLessEqual differ from the earlier ones only in how they treat NaN,
  // so integers get -1 for them.
  return condition <= CondLessEqual ? kInteger[condition] : -1;
}

// The opcode that compares alone what this one compares and uses at once.
uint32_t PlainCompareOf(uint32_t opcode) {
  // An opcode that is not listed, a plain compare included, comes back unchanged, so callers need
  // not ask first.
  switch (opcode) {
    case S_CMPSEL_I32_B32: case S_CMPSEL_I32_B64: return S_CMP_I32;
    case S_CMPSEL_U32_B32: case S_CMPSEL_U32_B64: case V_SCMP_MAD_U32: return S_CMP_U32;
    case S_CMPSEL_U64_B32: case S_CMPSEL_U64_B64: return S_CMP_U64;
  }
  return opcode;
}

// ---- Buffer accesses, and what they become with a 64-bit address instead of a descriptor
struct AddressForms {
  uint16_t buffer, flat, global;
};
// Read from the first column to the others only: typed and untyped accesses share their address
// forms, so the way back is ambiguous. The address forms of the TBUFFER rows move plain dwords and
// convert no format.
constexpr AddressForms kAddressForms[] = {
    {BUFFER_ATOMIC_CMPSWAP,     FLAT_ATOMIC_CMPSWAP,    GLOBAL_ATOMIC_CMPSWAP},
    {BUFFER_ATOMIC_CMPSWAP_X2,  FLAT_ATOMIC_CMPSWAP_X2, GLOBAL_ATOMIC_CMPSWAP_X2},
    {BUFFER_ATOMIC_F32,         FLAT_ATOMIC_F32,        GLOBAL_ATOMIC_F32},
    {BUFFER_ATOMIC_F64,         FLAT_ATOMIC_F64,        GLOBAL_ATOMIC_F64},
    {BUFFER_ATOMIC_I32,         FLAT_ATOMIC_I32,        GLOBAL_ATOMIC_I32},
    {BUFFER_ATOMIC_I64,         FLAT_ATOMIC_I64,        GLOBAL_ATOMIC_I64},
    {BUFFER_ATOMIC_U32,         FLAT_ATOMIC_U32,        GLOBAL_ATOMIC_U32},
    {BUFFER_ATOMIC_U64,         FLAT_ATOMIC_U64,        GLOBAL_ATOMIC_U64},
    {BUFFER_LOAD_DWORD,         FLAT_LOAD_DWORD,        GLOBAL_LOAD_DWORD},
    {BUFFER_LOAD_DWORDX2,       FLAT_LOAD_DWORDX2,      GLOBAL_LOAD_DWORDX2},
    {BUFFER_LOAD_DWORDX3,       FLAT_LOAD_DWORDX3,      GLOBAL_LOAD_DWORDX3},
    {BUFFER_LOAD_DWORDX4,       FLAT_LOAD_DWORDX4,      GLOBAL_LOAD_DWORDX4},
    {BUFFER_LOAD_SBYTE,         FLAT_LOAD_SBYTE,        GLOBAL_LOAD_SBYTE},
    {BUFFER_LOAD_SSHORT,        FLAT_LOAD_SSHORT,       GLOBAL_LOAD_SSHORT},
    {BUFFER_LOAD_UBYTE,         FLAT_LOAD_UBYTE,        GLOBAL_LOAD_UBYTE},
    {BUFFER_LOAD_USHORT,        FLAT_LOAD_USHORT,       GLOBAL_LOAD_USHORT},
    {BUFFER_STORE_BYTE,         FLAT_STORE_BYTE,        GLOBAL_STORE_BYTE},
    {BUFFER_STORE_DWORD,        FLAT_STORE_DWORD,       GLOBAL_STORE_DWORD},
    {BUFFER_STORE_DWORDX2,      FLAT_STORE_DWORDX2,     GLOBAL_STORE_DWORDX2},
    {BUFFER_STORE_DWORDX3,      FLAT_STORE_DWORDX3,     GLOBAL_STORE_DWORDX3},
    {BUFFER_STORE_DWORDX4,      FLAT_STORE_DWORDX4,     GLOBAL_STORE_DWORDX4},
    {BUFFER_STORE_SHORT,        FLAT_STORE_SHORT,       GLOBAL_STORE_SHORT},
    {TBUFFER_LOAD_FORMAT_X,     FLAT_LOAD_DWORD,        GLOBAL_LOAD_DWORD},
    {TBUFFER_LOAD_FORMAT_XY,    FLAT_LOAD_DWORDX2,      GLOBAL_LOAD_DWORDX2},
    {TBUFFER_LOAD_FORMAT_XYZ,   FLAT_LOAD_DWORDX3,      GLOBAL_LOAD_DWORDX3},
    {TBUFFER_LOAD_FORMAT_XYZW,  FLAT_LOAD_DWORDX4,      GLOBAL_LOAD_DWORDX4},
    {TBUFFER_STORE_FORMAT_X,    FLAT_STORE_DWORD,       GLOBAL_STORE_DWORD},
    {TBUFFER_STORE_FORMAT_XY,   FLAT_STORE_DWORDX2,     GLOBAL_STORE_DWORDX2},
    {TBUFFER_STORE_FORMAT_XYZ,  FLAT_STORE_DWORDX3,     GLOBAL_STORE_DWORDX3},
    {TBUFFER_STORE_FORMAT_XYZW, FLAT_STORE_DWORDX4,     GLOBAL_STORE_DWORDX4},
};

// ---- 16-bit opcodes, and the opcode that does the same to both halves of a register. A reversed subtraction
// becomes an addition: whoever packs negates its first source.
struct PackedForm {
  // Several single opcodes may share a packed one. Exactly one row of each packed opcode must then
  // leave twin false, or the way back in Get16BitOpcode() finds none or depends on the order of
  // rows.
  uint16_t single, packed;
  bool twin = false;   // another opcode is the packed one's 16-bit form
};
constexpr PackedForm kPackedForms[] = {
    {V_ADD_F16, V_PK_ADD_F16}, {V_SUBREV_F16, V_PK_ADD_F16, true}, {V_ADD_I16, V_PK_ADD_I16},
    {V_ADD_U16, V_PK_ADD_U16}, {V_ASHRREV_I16, V_PK_ASHRREV_I16}, {V_FMA_F16, V_PK_FMA_F16, true},
    {V_FMA_LEGACY_F16, V_PK_FMA_F16}, {V_LSHLREV_B16, V_PK_LSHLREV_B16}, {V_LSHRREV_B16, V_PK_LSHRREV_B16},
    {V_MAD_F16, V_PK_MAD_F16, true}, {V_MAD_LEGACY_F16, V_PK_MAD_F16}, {V_MAD_I16, V_PK_MAD_I16, true},
    {V_MAD_LEGACY_I16, V_PK_MAD_I16}, {V_MAD_LEGACY_U16, V_PK_MAD_U16}, {V_MAD_U16, V_PK_MAD_U16, true},
    {V_MAX_F16, V_PK_MAX_F16}, {V_MAX_I16, V_PK_MAX_I16}, {V_MAX_U16, V_PK_MAX_U16}, {V_MIN_F16, V_PK_MIN_F16},
    {V_MIN_I16, V_PK_MIN_I16}, {V_MIN_U16, V_PK_MIN_U16}, {V_MUL_F16, V_PK_MUL_F16}, {V_MUL_LO_U16, V_PK_MUL_LO_U16},
    {V_SUB_I16, V_PK_SUB_I16}, {V_SUB_U16, V_PK_SUB_U16},
};

}  // namespace

bool SCTargetInfo::HasHardwareOpcode(uint32_t opcode, bool longForm) const {
  // The number is the instruction's encoding on this chip family; a negative one means that the
  // family lacks it.
  int32_t number = kHwInsts[SCOpcodeTable::Get(opcode).hwInst].Number(family());
  if (number < 0 || !longForm) return number >= 0;
  // Numbers of the long encoding alone. Below 448, or 512, lie the forms of instructions that have a short one.
  return HasLateFormats(family()) ? number >= 448 : number >= 512 || (number >= 320 && number < 384);
}

// Vector instructions with one source have a flag in their opcode row, those of class
// SCInstVectorOpc always qualify, and for the rest the selected hardware instruction decides.
bool SCTargetInfo::HasShortForm(const SCInst* inst) const {
  if (inst->Is<SCInstVectorOp1>()) return !inst->row().longOnly;
  return inst->Is<SCInstVectorOpc>() || HasShortVop2(family(), SelectHwInst(inst->opcode));
}

// Whether the instruction can read or write bytes and halves of registers in place. Each test
// below rules out something that the chip's sub-dword encoding cannot express; the features differ
// between chips.
bool SCTargetInfo::CanSelectParts(const SCInstVectorAlu* inst) const {
  if (!HasSubDwordFeature(SubDwordVectors) || inst->row().accumulates) return false;
  // V_MOV_B16 is let through although it has no short form by the test above.
  if (!HasShortForm(inst) && inst->opcode != V_MOV_B16) return false;
  if ((inst->clamp && !HasSubDwordFeature(SubDwordClamp)) || (inst->outputModifier && !HasSubDwordFeature(SubDwordScale))) return false;
  // A compare is exempt, as its destination is a mask and not a value of 8 bytes.
  if (inst->row().dstSize == 8 && !inst->IsCompare()) return false;
  // Only the first two sources are tested for width, and fewer if the instruction has fewer.
  for (uint32_t i = 0; i < 2 && i < inst->GetNumSrcOperands() && i < inst->GetSrcCount(); ++i)
    if (inst->src(i).size > 4) return false;
  // Without the scalar feature a compare must write VCC; one without a destination fails here.
  if (inst->IsCompare()) return HasSubDwordFeature(SubDwordScalars) || (inst->GetDst() && inst->GetDst()->kind == kind::Vcc);
  // A carry outside VCC rules the instruction out, except for a conditional move while the
  // MasksInVcc switch is on.
  return !inst->CarryNotVcc() || (inst->Is<SCInstVectorOp2Cndmask>() && compiler_->IsSwitchOn(Switch::MasksInVcc));
}

// Finds the hardware compare in three steps: reduce the opcode to its plain compare, turn the
// condition into outcome bits, and select the instruction of that form. S_CMPSEL_I32_B32 with
// "less" becomes S_CMP_I32 with outcome 1.
hw::Inst SCTargetInfo::GetCompareInst(uint32_t opcode, uint32_t condition) {
  opcode = PlainCompareOf(opcode);
  int32_t outcomes = OutcomesOf(condition, SCOpcodeTable::Get(opcode).srcType == SCTypeFloat);
  switch (opcode) {
    // Class tests have no order to compare by, so their form replaces whatever the condition gave,
    // even -1.
    case V_CMP_CLASS_F16: case V_CMP_CLASS_F32: case V_CMP_CLASS_F64:
    case V_CMPX_CLASS_F16: case V_CMPX_CLASS_F32: case V_CMPX_CLASS_F64: outcomes = form::Class;
  }
  hw::Inst inst = outcomes < 0 ? hw::none : SelectHwInst(opcode, outcomes);
  HwFormat format = kHwInsts[inst].format;
  // An opcode that is no compare can still select an instruction; its format gives it away.
  // hw::none is looked up too, so the table needs a row for it.
  return format == HwFormat::VOPC || format == HwFormat::SOPC ? inst : hw::none;
}

int32_t SCTargetInfo::GetCompareOpcode(uint32_t opcode, uint32_t condition) const {
  return kHwInsts[GetCompareInst(opcode, condition)].Number(family());
}

// Exchanging the sources exchanges less and greater.
static uint32_t SwappedForm(uint32_t itsForm) {
  // Greater or equal, 4 + 2, becomes 2 + 1, less or equal, as a >= b means b <= a. Equal and
  // unordered do not depend on the order and stay.
  return (itsForm & (form::Equal | form::Unordered)) | (itsForm & form::Less ? form::Greater : 0) |
         (itsForm & form::Greater ? form::Less : 0);
}

// Relies on FillCompareTable() having run: an entry with 0xFFFF as its swapped opcode has no
// partner, and the answer is hw::none.
hw::Inst SCTargetInfo::GetSwappedCompare(hw::Inst compare) const {
  const HwInstRow& row = kHwInsts[compare];
  int32_t number = row.Number(family());
  if (row.format != HwFormat::VOPC || number < 0 || compares_[number].swappedOpcode == 0xFFFF) return hw::none;
  return SelectHwInst(row.opcode, SwappedForm(row.form));
}

// Integers of 16 bits have no entries.
void SCTargetInfo::FillCompareTable() {
  // The VOPC rows must stand together, starting with v_cmp_class_f16, because the loop ends at the
  // first row of another format.
  for (uint32_t i = hw::v_cmp_class_f16; kHwInsts[i].format == HwFormat::VOPC; ++i) {
    const HwInstRow& row = kHwInsts[i];
    int32_t number = row.Number(family());
    // The second source of a class test is a mask of classes, so its sources cannot change places.
    if (number < 0 || row.form == form::Class) continue;
    if (row.opcode == V_CMP_I16 || row.opcode == V_CMP_U16 || row.opcode == V_CMPX_I16 || row.opcode == V_CMPX_U16)
      continue;
    // The forms of one compare are numbered in a row, at a base plus the outcome bits. A "less"
    // numbered 65 has base 64, and its swapped partner is 65 - 1 + 4 = 68.
    compares_[number] = {uint16_t(number), uint16_t(number - row.form + SwappedForm(row.form)), row.name};
  }
}

SCTargetInfo::Signature SCTargetInfo::GetOpcodeSignature(uint32_t opcode) {
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
  return {row.scalarOperation, row.scalarGroup, row.dstSize, row.dstType};
}

void SCTargetInfo::BuildSignatureMap() {
  for (uint32_t opcode = 0; opcode < kOpcodeCount; ++opcode) {
    Signature s = GetOpcodeSignature(opcode);
    // Opcodes with a zero in any field are left out. Where several share a signature, the lowest
    // opcode wins, as the loop counts upwards.
    if (s.operation && s.group && s.size && s.type && !signatures_.Contains(s)) signatures_.InsertPair(s, opcode);
  }
}

// Finds only what BuildSignatureMap() has entered before; otherwise the answer is op::NONE.
uint32_t SCTargetInfo::FindOpcodeBySignature(const Signature& signature) const {
  return signatures_.Contains(signature) ? signatures_.Lookup(signature) : uint32_t(op::NONE);
}

// Looks for the same operation in group 1 with an unsigned result as wide as a mask. Only opcodes
// of group 2 have such a variant; the size and type of their own result are not carried over.
uint32_t SCTargetInfo::FindSignatureVariant(uint32_t opcode) const {
  Signature s = GetOpcodeSignature(opcode);
  if (!s.operation || !s.size || !s.type || s.group != 2) return op::NONE;
  return FindOpcodeBySignature({s.operation, 1, GetTypeSize(kind::MaskTemp), SCTypeUnsigned});
}

uint32_t SCTargetInfo::GetVariantOpcode(uint32_t opcode) const {
  if (HwFits(family(), fld::MUBUF_addr64, 1)) return op::Absent;   // buffers take such addresses themselves
  // The global form is preferred where the chip has it. The flat form is the fallback and is
  // returned without a test for availability.
  for (const AddressForms& forms : kAddressForms)
    if (forms.buffer == opcode) return IsOpcodeAvailable(forms.global) ? forms.global : forms.flat;
  return op::Absent;
}

// Twins count in this direction, so V_ADD_F16 and V_SUBREV_F16 both give V_PK_ADD_F16. Without
// check, the answer may be an opcode that the chip lacks.
uint32_t SCTargetInfo::Get32BitOpcode(uint32_t opcode, bool check) const {
  if (!Lacks16BitSupport())
    for (const PackedForm& form : kPackedForms)
      if (form.single == opcode && (!check || HasHardwareOpcode(form.packed, false))) return form.packed;
  return op::Absent;
}

// Not a full inverse of Get32BitOpcode(): twins are passed over, so V_FMA_F16 goes to V_PK_FMA_F16
// and comes back as V_FMA_LEGACY_F16.
uint32_t SCTargetInfo::Get16BitOpcode(uint32_t opcode) const {
  if (!Lacks16BitSupport())
    for (const PackedForm& form : kPackedForms)
      if (form.packed == opcode && !form.twin) return form.single;
  return op::Absent;
}

bool SCTargetInfo::IsSpecialFlagOpcode(uint32_t opcode) const {
  if (SCOpcodeTable::Get(opcode).usesDenormMode) return true;
  // These conversions depend on the mode only on some chips, which a flag in the opcode table
  // cannot say.
  return HasF16DenormControl() && (opcode == V_CVT_F16_F32 || opcode == V_CVT_F32_F16 ||
                                   opcode == V_CVT_PKRTZ_F16_F32);
}

bool SCTargetInfo::FractRoundsTowardZero() const { return compiler_->IsSwitchOn(Switch::FractRoundsTowardZero); }

bool SCTargetInfo::HonoursDenormMode(uint32_t opcode) const {
  constexpr OpcodeSet kMinMax(V_MAX3_F16, V_MAX3_F32, V_MAX_F16, V_MAX_F32, V_MAX_F64, V_MED3_F16, V_MED3_F32,
                              V_MIN3_F16, V_MIN3_F32, V_MIN_F16, V_MIN_F32, V_MIN_F64);
  // For minimum, maximum and median the chip alone decides, and the flag in the opcode table is
  // not consulted.
  return kMinMax.Has(opcode) ? MinMaxHonoursDenormalMode() : IsSpecialFlagOpcode(opcode);
}

bool SCTargetInfo::HonoursClamp(uint32_t opcode) const {
  // clampedOn holds one bit per instruction set: with IsaOf() giving 2, bit 2 decides.
  return SCOpcodeTable::Get(opcode).clampedOn >> IsaOf(family()) & 1;
}

// Returns the class of the sources first, then that of the result. A conversion from 32 to 64 bits
// gives {1, 2}.
SCTargetInfo::FloatModeClasses SCTargetInfo::GetFloatModeClasses(uint32_t opcode) const {
  auto classOf = [this](uint32_t size) -> uint32_t {
    switch (size) {
      // The hardware's float mode has one setting for 32 bits and another that 16 and 64 bits
      // share. Chips without 16-bit support put 16-bit values in the class of 32 bits.
      case 2: return Lacks16BitSupport() ? 1 : 2;
      case 4: return 1;
      case 8: return 2;
    }
    // Elements of other sizes belong to no class.
    return 0;
  };
  return {classOf(SCOpcodeTable::GetSrcElementSize(opcode)), classOf(SCOpcodeTable::GetElementSize(opcode))};
}

}  // namespace sc
