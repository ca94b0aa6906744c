/*
 * Describes the machine code of all chip families in tables that the compiler builds from .def
 * files, and answers questions from them. Rows for formats, fields, instructions and names come
 * first; indexes derived from them then lead from an opcode to its instructions, from a number to
 * an instruction, and from the top bits of a word to a format. Selection uses the first of these,
 * decoding the other two. Index 0 is the empty instruction throughout, so a zero in an index means
 * that nothing is there. Later tables read earlier ones while being built, so their order matters.
 */
#include "sc/target/hw_tables.h"

namespace sc {
namespace {

constexpr int x = -1;   // in all tables: not there

}  // namespace

// ---- Formats and fields

constexpr HwFormatRow kHwFormats[uint32_t(HwFormat::Count)] = {
#define SC_HW_FORMAT(name, from, bytesOld, bytesNew, matchOld, matchNew, maskOld, maskNew) \
  {#name, isa::from, {bytesOld, bytesNew}, {matchOld, matchNew}, {maskOld, maskNew}},
#define SC_HW_FIELD(...)
#include "sc/target/hw_fields.def"
#undef SC_HW_FORMAT
#undef SC_HW_FIELD
};

namespace {

// Sorts three pairs of first bit and width into one array of firsts and one of widths. An absent
// part, x, is stored as 0; cast directly to uint8_t, -1 would become 255.
constexpr HwFieldRow MakeField(HwFieldKind kind, int firstA, int widthA, int firstB, int widthB, int firstC,
                               int widthC) {
  auto some = [](int n) { return uint8_t(n < 0 ? 0 : n); };
  return {kind, {some(firstA), some(firstB), some(firstC)}, {some(widthA), some(widthB), some(widthC)}};
}

}  // namespace

constexpr HwFieldRow kHwFields[fld::Count] = {
#define SC_HW_FORMAT(...)
#define SC_HW_FIELD(format, name, place, kind, ...) MakeField(HwFieldKind::kind, __VA_ARGS__),
#include "sc/target/hw_fields.def"
#undef SC_HW_FORMAT
#undef SC_HW_FIELD
};

namespace {

// The field in each place of each format. The words that only follow others come behind the formats; nobody asks
// for their places.
struct PlaceTable {
  // The formats are numbered by their order in the .def file. HwFieldAt indexes with a HwFormat,
  // so both enumerations must count alike, and the words that are no formats have to stay behind
  // them.
  enum Word : uint8_t {
#define SC_HW_FORMAT(name, ...) name,
#define SC_HW_FIELD(...)
#include "sc/target/hw_fields.def"
#undef SC_HW_FORMAT
    SDWA, DPP, WAITS, MESSAGE, HWREG, Words
  };
  fld::Field at[Words][HwPlaces + 1] = {};

  constexpr PlaceTable() {
    // The column behind the real places. Fields that have no place of their own are written there,
    // and it does not matter that they overwrite each other.
    constexpr uint32_t _ = HwPlaces;
    // Count marks an empty place. Without this, the zeros of the initializer would read as the
    // first field.
    for (auto& places : at)
      for (fld::Field& field : places) field = fld::Count;
#undef SC_HW_FIELD
#define SC_HW_FORMAT(...)
#define SC_HW_FIELD(word, name, place, ...) at[word][place] = fld::word##_##name;
#include "sc/target/hw_fields.def"
#undef SC_HW_FORMAT
#undef SC_HW_FIELD
    // These two formats share the opcode field of FLAT.
    at[GLOBAL][Op] = at[SCRATCH][Op] = fld::FLAT_op;
  }
};
constexpr PlaceTable kPlaces;

}  // namespace

// Gives fld::Count where the format has no field in that place, so callers must test for it before
// they read bits.
fld::Field HwFieldAt(HwFormat format, HwPlace place) { return kPlaces.at[uint32_t(format)][place]; }

// ---- Instructions

namespace {

// What most instructions do: the one opcode that names them.
struct OpcodesOfInsts {
  uint16_t of[hw::Count] = {};

  // If several opcodes name the same instruction, the last row of the .def file wins.
  constexpr OpcodesOfInsts() {
    for (uint16_t& opcode : of) opcode = op::NONE;
#define SC_OPCODE(number, name, kind, dstSize, dstType, srcType, sizes, latency, dep, hwInst, more) of[hw::hwInst] = number;
#include "sc/core/opcodes.def"
#undef SC_OPCODE
    // Opcodes without an instruction have all written to this slot, so it is cleared again at the
    // end.
    of[hw::none] = op::NONE;
  }
};
constexpr OpcodesOfInsts kOpcodes;

struct Sources {
  uint8_t at[3] = {};
};
// Sources that are not given stay 0.
template <class... T>
constexpr Sources s(T... sources) {
  return {{uint8_t(sources)...}};
}

// The words of the table's last column.
struct HwTraits {
  // Each word returns a changed copy, so words can be chained in a constant expression and the
  // starting value stays empty.
  HwInstRow row;

  constexpr HwTraits() : row() { row.opcode = op::NONE; }
#define TRAIT(name)                 \
  constexpr HwTraits name() const { \
    HwTraits t = *this;             \
    t.row.name = true;              \
    return t;                       \
  }
  TRAIT(branch) TRAIT(endsWalk) TRAIT(controlFlow) TRAIT(move) TRAIT(immediateFirst) TRAIT(twoOffsets) TRAIT(gdsOnly)
  TRAIT(carryIn) TRAIT(carryOut) TRAIT(interpolation) TRAIT(noLongForm) TRAIT(noData) TRAIT(store) TRAIT(atomic)
  TRAIT(hidden) TRAIT(signedData) TRAIT(floatData) TRAIT(upperHalf) TRAIT(keepsHalf) TRAIT(formatted) TRAIT(far)
  TRAIT(compareSwap) TRAIT(maskOr) TRAIT(wraps)
#undef TRAIT
  constexpr HwTraits part(uint8_t bytes) const {
    HwTraits t = *this;
    t.row.part = bytes;
    return t;
  }
  // Ties a row to an opcode and form of its own. MakeInst then leaves the opcode alone instead of
  // looking it up in kOpcodes, which is how several instructions can belong to one opcode.
  constexpr HwTraits of(uint32_t opcode, uint32_t form) const {
    HwTraits t = *this;
    t.row.opcode = opcode;
    t.row.form = form;
    return t;
  }
};

static_assert(isa::Count == 5, "hw_insts.def needs a column for each kind of machine code");
constexpr HwInstRow MakeInst(hw::Inst inst, const char* name, HwFormat format, int a, int b, int c, int d, int e,
                             uint8_t result, Sources sources, const HwTraits& traits) {
  HwInstRow row = traits.row;
  row.name = name;
  row.format = format;
  const int numbers[] = {a, b, c, d, e};
  // A negative number stays in the row and means that this kind of machine code lacks the
  // instruction.
  for (int i = 0; i < isa::Count; ++i) row.numbers[i] = numbers[i];
  row.result = result;
  for (int i = 0; i < 3; ++i) row.sources[i] = sources.at[i];
  if (row.opcode == op::NONE) row.opcode = kOpcodes.of[inst];
  return row;
}

// Both are the same empty set of words: one stands alone, the other begins a chain.
constexpr HwTraits none, with;
constexpr uint8_t lit = HwLiteral, k4 = HwConstant4, k16 = HwConstant16, hwreg = HwRegisterPart, label = HwLabel,
                  waits = HwWaits, message = HwMessage, attr = HwAttribute, param = HwParameter, lane = HwScalar,
                  sgpr = HwScalar, mask = HwLaneMask;

using namespace op;
using namespace form;

}  // namespace

constexpr HwInstRow kHwInsts[hw::Count] = {
    MakeInst(hw::none, "", HwFormat::SOPP, x, x, x, x, x, 0, s(), none),
#define SC_HW_INST(name, format, ...) MakeInst(hw::name, #name, HwFormat::format, __VA_ARGS__),
#include "sc/target/hw_insts.def"
#undef SC_HW_INST
};

namespace {

// The instructions that an opcode can become: its first, and after each the next.
struct InstsOfOpcodes {
  // Lists threaded through arrays: first holds the head for each opcode, next the follower of each
  // instruction, and 0 ends a list. The constructor walks down from the last instruction to 1 and
  // puts each at the head, so a list runs in table order and the earliest row is found first.
  uint16_t first[kOpcodeCount] = {}, next[hw::Count] = {};

  constexpr InstsOfOpcodes() {
    for (uint32_t i = hw::Count; i-- > 1;)
      if (uint32_t opcode = kHwInsts[i].opcode; opcode != op::NONE) next[i] = first[opcode], first[opcode] = i;
  }
};
constexpr InstsOfOpcodes kInsts;

// Instructions by format and number, for each kind of machine code. Vector instructions share the numbers of the long
// form; the interpolations, which early kinds have in the short form alone, lie beyond them there.
constexpr uint32_t LongNumber(bool isLate, HwFormat format, uint32_t number) {
  // VOP1 number 1 becomes 321 on late formats and 385 on early ones; VOP2 number 3 becomes 259 on
  // both. VOP2 numbers from 64 up are taken as long numbers already. VOPC and VOP3 need no change.
  switch (format) {
    case HwFormat::VOP1: return number + (isLate ? 320 : 384);
    case HwFormat::VOP2: return number < 64 ? number + 256 : number;
    case HwFormat::VINTRP: return number + (isLate ? 624 : 1024);
    default: return number;
  }
}

constexpr bool IsVector(HwFormat format) {
  return format == HwFormat::VOP1 || format == HwFormat::VOP2 || format == HwFormat::VOPC ||
         format == HwFormat::VOP3 || format == HwFormat::VINTRP;
}

// The vector table has 1028 slots because early interpolations start at 1024, which leaves room
// for four. The other formats are kept apart, since each counts its numbers from its own zero.
struct NumberIndex {
  uint16_t vector[isa::Count][1028] = {};
  uint16_t other[isa::Count][uint32_t(HwFormat::Count)][256] = {};

  constexpr NumberIndex() {
    for (uint32_t kind = 0; kind < isa::Count; ++kind)
      for (uint32_t i = 1; i < hw::Count; ++i) {
        const HwInstRow& row = kHwInsts[i];
        int32_t number = row.numbers[kind];
        if (number < 0) continue;
        uint16_t& slot = IsVector(row.format)
                             ? vector[kind][LongNumber(kHwColumns[kind].hasLateFormats, row.format, number)]
                             : other[kind][uint32_t(row.format)][number];
        // The table is built at compile time, where reaching a throw is an error, so a clash of
        // numbers in hw_insts.def stops the build.
        if (slot) throw "two instructions have the same number";
        slot = i;
      }
  }
};
constexpr NumberIndex kNumbers;

}  // namespace

// Looks for an instruction with exactly this form, then retries with a related opcode whose
// instruction does the same work. Each retry moves towards the unsigned type and none leads back,
// so the recursion ends. The result is hw::none if nothing fits.
hw::Inst SelectHwInst(uint32_t opcode, uint32_t itsForm) {
  for (uint32_t i = kInsts.first[opcode]; i; i = kInsts.next[i])
    if (kHwInsts[i].form == itsForm) return hw::Inst(i);
  switch (opcode) {                              // of images, the channels tell how wide a value is
    // A 64-bit image atomic is looked up as its 32-bit sibling, whatever the form, so this must
    // come before the test of the form below. An I64 addition goes to I32 and, if that has no row,
    // on to U32.
    case IMAGE_ATOMIC_I64: return SelectHwInst(IMAGE_ATOMIC_I32, itsForm);
    case IMAGE_ATOMIC_U64: return SelectHwInst(IMAGE_ATOMIC_U32, itsForm);
    case IMAGE_ATOMIC_F64: return SelectHwInst(IMAGE_ATOMIC_F32, itsForm);
  }
  // Only maximum and minimum depend on the type.
  uint32_t atomic = itsForm & ~form::Returns;
  // Forms outside this range stop here, so that one missing for its own type is not quietly
  // replaced by the unsigned one.
  if (atomic < form::Add || atomic > form::Xor) return hw::none;
  switch (opcode) {
    case BUFFER_ATOMIC_I32: case BUFFER_ATOMIC_F32: return SelectHwInst(BUFFER_ATOMIC_U32, itsForm);
    case BUFFER_ATOMIC_I64: case BUFFER_ATOMIC_F64: return SelectHwInst(BUFFER_ATOMIC_U64, itsForm);
    case FLAT_ATOMIC_I32: case FLAT_ATOMIC_F32: return SelectHwInst(FLAT_ATOMIC_U32, itsForm);
    case FLAT_ATOMIC_I64: case FLAT_ATOMIC_F64: return SelectHwInst(FLAT_ATOMIC_U64, itsForm);
    case GLOBAL_ATOMIC_I32: case GLOBAL_ATOMIC_F32: return SelectHwInst(GLOBAL_ATOMIC_U32, itsForm);
    case GLOBAL_ATOMIC_I64: case GLOBAL_ATOMIC_F64: return SelectHwInst(GLOBAL_ATOMIC_U64, itsForm);
    case IMAGE_ATOMIC_I32: case IMAGE_ATOMIC_F32: return SelectHwInst(IMAGE_ATOMIC_U32, itsForm);
    case S_BUFFER_ATOMIC_I32: return SelectHwInst(S_BUFFER_ATOMIC_U32, itsForm);
    case S_BUFFER_ATOMIC_I64: return SelectHwInst(S_BUFFER_ATOMIC_U64, itsForm);
    case DS_ATOMIC_I32: case DS_ATOMIC_F32: return SelectHwInst(DS_ATOMIC_U32, itsForm);
    case DS_ATOMIC_I64: case DS_ATOMIC_F64: return SelectHwInst(DS_ATOMIC_U64, itsForm);
    // An exchange whose old value nobody wants is a write.
    case DS_ATOMIC_U32:
      return atomic != form::Swap ? hw::none : itsForm & form::Returns ? hw::ds_wrxchg_rtn_b32 : hw::ds_write_b32;
    case DS_ATOMIC_U64:
      return atomic != form::Swap ? hw::none : itsForm & form::Returns ? hw::ds_wrxchg_rtn_b64 : hw::ds_write_b64;
    case DS_ATOMIC_SRC2_I32: case DS_ATOMIC_SRC2_F32: return SelectHwInst(DS_ATOMIC_SRC2_U32, itsForm);
    case DS_ATOMIC_SRC2_I64: case DS_ATOMIC_SRC2_F64: return SelectHwInst(DS_ATOMIC_SRC2_U64, itsForm);
  }
  return hw::none;
}

uint32_t HwLongNumber(uint32_t family, HwFormat format, uint32_t number) {
  return LongNumber(HasLateFormats(family), format, number);
}

// Tells whether the long number falls into 256 to 319, where the long forms of the short VOP2
// instructions lie. A row listed as VOP3 counts as well if its number is there: 259 passes, 384
// does not.
bool HasShortVop2(uint32_t family, hw::Inst inst) {
  const HwInstRow& row = kHwInsts[inst];
  int32_t number = row.Number(family);
  if (number < 0 || (row.format != HwFormat::VOP2 && row.format != HwFormat::VOP3)) return false;
  uint32_t longNumber = HwLongNumber(family, row.format, number);
  return longNumber >= 256 && longNumber < 320;
}

namespace {

// The first format that a word can have by its highest 9 bits, where nearly all formats differ.
struct FormatIndex {
  // Leaves the highest 9 of 32 bits, hence 512 entries for each kind.
  static constexpr uint32_t kShift = 23;
  uint8_t first[isa::Count][512] = {};

  constexpr FormatIndex() {
    for (uint32_t kind = 0; kind < isa::Count; ++kind)
      for (uint32_t top = 0; top < 512; ++top) {
        uint8_t& format = first[kind][top];
        const bool isLate = kHwColumns[kind].hasLateFormats;
        // Stops at the first format that these bits do not rule out; bits of the mask below them
        // are ignored. The entry is therefore only a place to start from, and Count if no format
        // is possible.
        for (; format < uint32_t(HwFormat::Count); ++format) {
          const HwFormatRow& row = kHwFormats[format];
          if (kind >= row.firstIsa && !(((top << kShift ^ row.match[isLate]) & row.mask[isLate]) >> kShift)) break;
        }
      }
  }
};
constexpr FormatIndex kFormats;

}  // namespace

// Needs only the first word of an instruction. It finds the format, then the number and the
// instruction, and last how many words the whole takes. A word that fits no format comes back with
// format Count.
HwDecoded DecodeHwInst(uint32_t family, uint32_t word) {
  HwDecoded code;
  const uint32_t kind = IsaOf(family);
  const bool isLate = HasLateFormats(family);
  // From the candidate on, the full mask decides. The first match wins, so a format with a loose
  // mask must stand in the table behind the stricter ones that it covers.
  for (uint32_t i = kFormats.first[kind][word >> FormatIndex::kShift]; i < uint32_t(HwFormat::Count); ++i) {
    const HwFormatRow& row = kHwFormats[i];
    if (kind < row.firstIsa || (word & row.mask[isLate]) != row.match[isLate]) continue;
    code.format = code.ownFormat = HwFormat(i);
    break;
  }
  if (code.format == HwFormat::Count) return code;

  if (fld::Field number = HwFieldAt(code.format, Op); number != fld::Count) code.number = HwGet(family, number, word);
  // The opcode of an image instruction is split, and its upper part goes in from bit 7.
  if (code.format == HwFormat::MIMG) code.number |= HwGet(family, fld::MIMG_op_hi, word) << 7;
  // The long form holds instructions of several short formats. ownFormat and number are set back
  // to those of the short one: on late formats 321 is VOP1 number 1, on early ones it stays VOP3.
  if (code.format == HwFormat::VOP3) {
    const uint32_t number = code.number, firstVop1 = LongNumber(isLate, HwFormat::VOP1, 0),
                   endVop1 = firstVop1 + 128;
    auto is = [&](HwFormat format, uint32_t first) { code.ownFormat = format, code.number = number - first; };
    if (number < 256) is(HwFormat::VOPC, 0);
    else if (number < 320) is(HwFormat::VOP2, 256);
    else if (number >= firstVop1 && number < endVop1) is(HwFormat::VOP1, firstVop1);
    else if (isLate && number >= 624 && number < 628) is(HwFormat::VINTRP, 624);
  }
  // The number is turned into a long one again, so a vector instruction is found in the same slot
  // whether it was written short or long. An empty slot gives 0, hw::none.
  code.inst = hw::Inst(IsVector(code.ownFormat)
                           ? kNumbers.vector[kind][HwLongNumber(family, code.ownFormat, code.number)]
                           : kNumbers.other[kind][uint32_t(code.format)][code.number]);
  // Numbers from 128 on would mean instructions of the long form alone.
  if (code.format == HwFormat::VOP1 && code.number >= 128) code.inst = hw::none;

  // A literal, or a word that says more of the operands, follows some of the short instructions.
  code.words = HwBytes(family, code.format) / 4;
  // What follows only looks for a second word behind formats of one word.
  if (code.words == 2) return code;
  for (uint32_t place = S0; place <= S1; ++place) {
    fld::Field field = HwFieldAt(code.format, HwPlace(place));
    if (field == fld::Count) continue;
    uint32_t source = HwGet(family, field, word);
    HwFieldKind kind = kHwFields[field].kind;
    if ((kind == HwFieldKind::ssrc || kind == HwFieldKind::src) && source == HwLiteralFollows) code.words = 2;
    // These two codes announce the additional word only in sources of kind src and on late
    // formats, so neither a scalar source nor an early chip may be tested for them.
    if (kind == HwFieldKind::src && isLate && (source == 249 || source == 250)) code.words = 2;
  }
  // If the offset is not an immediate, 255 in its field means that a literal follows.
  if (code.format == HwFormat::SMEM && !HwGet(family, fld::SMEM_imm, word) &&
      HwGet(family, fld::SMEM_offset, word) == 255)
    code.words = 2;
  // Some instructions have a literal by definition. No field of the word shows it, only the table
  // row does.
  for (uint8_t source : kHwInsts[code.inst].sources)
    if (source == HwLiteral) code.words = 2;
  return code;
}

// ---- Names

namespace {

struct NameRow {
  HwNameKind kind;
  uint16_t code;
  const char* name;
  uint8_t first, last;         // kinds of machine code
};
constexpr NameRow kNames[] = {
#define SC_HW_NAME(kind, code, name, first, last) {HwNameKind::kind, code, name, isa::first, isa::last},
#include "sc/target/hw_names.def"
#undef SC_HW_NAME
};

// A listing asks for several names an instruction: rows by machine code, kind and code, counted from 1.
struct NameIndex {
  static constexpr uint32_t kKinds = uint32_t(HwNameKind::Count), kCodes = 256;
  uint8_t row[isa::Count][kKinds][kCodes] = {};

  // A name is entered for each kind of machine code from first to last, both included. If two rows
  // claim the same entry, the later one stays.
  constexpr NameIndex() {
    // Rows are stored plus 1 in a byte, with 0 for no name, so the highest row number must not
    // pass 255.
    static_assert(sizeof kNames / sizeof kNames[0] < 256);
    for (uint32_t i = 0; i < sizeof kNames / sizeof kNames[0]; ++i)
      for (uint32_t isa = kNames[i].first; isa <= kNames[i].last; ++isa)
        row[isa][uint32_t(kNames[i].kind)][kNames[i].code] = i + 1;
  }
};
constexpr NameIndex kNameIndex;

}  // namespace

// Returns null for a code without a name on this family, and for codes from 256 up, which the
// index does not cover.
const char* HwName(uint32_t family, HwNameKind kind, uint32_t code) {
  const uint32_t row = code < NameIndex::kCodes ? kNameIndex.row[IsaOf(family)][uint32_t(kind)][code] : 0;
  return row ? kNames[row - 1].name : nullptr;
}

}  // namespace sc
