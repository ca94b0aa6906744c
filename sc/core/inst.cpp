/*
 * Builds, links, edits and questions the compiler's instructions. The opcode's table row gives the
 * kind, and the kind picks the class to create, the source count and the traits. An operand knows
 * its defining instruction and the list of its readers; PutSrc, EndUse and BeginUse keep that list
 * in step, but only while the instruction counts as a reader, which StandIn starts and TakeOut or
 * Remove ends. The questions about encoding, sizes and special sources combine kind, opcode row
 * and target, and largely build on GetNumSrcOperands, GetSrcSizeLimit and GetCarryDstIndex. At the
 * end, a table of class fields lets MatchAttributes compare an instruction with a rule.
 */
#include "sc/core/inst.h"

#include "sc/core/cfg.h"
#include "sc/core/dbg_map.h"
#include "sc/core/inst_classes.h"
#include "sc/core/inst_fields.h"
#include "sc/core/inst_visitor.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/switch_list.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"

#include <iterator>

namespace sc {

// ---- The classes as tables, by kind -------------------------------------------------------------------

#define SC_INST_KIND(number, name, sources, traits) \
  static_assert(uint32_t(SCInstKind::name) == number, "rows stand in order");
#include "sc/core/inst_kinds.def"
#undef SC_INST_KIND

// The leading 0 fills index 0, so the rows of the .def file begin at index 1. kSourceCounts and
// kClasses are laid out the same way, and the number of a kind indexes them directly.
const uint32_t SCTrait::ofKind[] = {
    0,
#define SC_INST_KIND(number, name, sources, traits) traits,
#include "sc/core/inst_kinds.def"
#undef SC_INST_KIND
};

namespace {

constexpr int kAll = -1, kByOp = -2, kSized = -3;
constexpr int8_t kSourceCounts[] = {
    0,
#define SC_INST_KIND(number, name, sources, traits) sources,
#include "sc/core/inst_kinds.def"
#undef SC_INST_KIND
};

// What is needed to handle a class knowing just its kind: create makes an object, and size tells
// Clone how many bytes to copy.
struct ClassRow {
  uint32_t size;
  SCInst* (*create)(Arena* arena, uint32_t opcode, uint32_t id);
};
template <class T>
constexpr ClassRow RowOf() {
  // The lambda captures nothing, so it converts to a plain function pointer and the table can be
  // constant.
  return {sizeof(T), [](Arena* arena, uint32_t opcode, uint32_t id) -> SCInst* {
            return new (arena) T(arena, opcode, id);
          }};
}
// Index 0 has no class; its null create makes CreateWithId return null.
constexpr ClassRow kClasses[] = {
    {0, nullptr},
#define SC_INST_KIND(number, name, ...) RowOf<SCInst##name>(),
#include "sc/core/inst_kinds.def"
#undef SC_INST_KIND
};

constexpr uint32_t kLaneMaskBytes = RegisterKindSize(kind::MaskTemp);

// A table size is either a number of bytes or the marker kMaskSize, which stands for the size of a
// lane mask. Sizes from the opcode rows have to pass through here before they are compared with
// byte counts.
uint32_t BytesOf(uint8_t tableSize) {
  return tableSize == SCOpcodeTable::kMaskSize ? kLaneMaskBytes : tableSize;
}

}  // namespace

// ---- Creation -----------------------------------------------------------------------------------------

SCInst::SCInst(Arena* a, uint32_t op, uint32_t instId)
    : arena(a), id(instId), opcode(op), kind(SCOpcodeTable::Get(op).kind) {}

// Returns null for an opcode whose kind has no class. The id is taken as given, so the caller
// answers for its being unique.
SCInst* SCInst::CreateWithId(Arena* arena, uint32_t opcode, uint32_t id) {
  const ClassRow& row = kClasses[uint32_t(SCOpcodeTable::Get(opcode).kind)];
  arena->owner()->isClean = false;
  return row.create ? row.create(arena, opcode, id) : nullptr;
}

// Takes the next id from the compiler that owns the arena. The id is used up even if no
// instruction comes of it.
SCInst* SCInst::Create(Arena* arena, uint32_t opcode) {
  return CreateWithId(arena, opcode, arena->owner()->nextInstId++);
}

SCInst* SCInst::Create(Compiler* compiler, uint32_t opcode) {
  return Create(compiler->compileArena(), opcode);
}

// The result is used without a test for null, so the opcode must belong to a class. Destination 0
// becomes a new vector register of 4 bytes.
SCInst* SCInst::CreateWithVectorTemp(Compiler* compiler, uint32_t opcode) {
  SCInst* inst = Create(compiler, opcode);
  inst->SetDstRegSized(0, kind::VectorTemp, compiler->NewRegister(kind::VectorTemp), 4);
  return inst;
}

// Copies the flags, the written part and the fields of the class, but no operands, origin or
// block; the copy has an id of its own. CloneWithNewRegisters and CloneSameRegisters add
// destinations and sources.
SCInst* SCInst::Clone(Arena* a) const {
  SCInst* copy = Create(a, opcode);
  assert(copy->kind == kind);
  copy->flags = flags;
  copy->dstByte = dstByte;
  copy->dstWidth = dstWidth;
  // Class fields lie behind SCInst's own, the first ones perhaps in the bytes that fill up its size.
  const char* fields = reinterpret_cast<const char*>(&srcs_ + 1);
  // Copies from the end of srcs_ to the end of the class: if srcs_ ended at byte 92 of a class of
  // 112 bytes, 20 bytes would be copied. This needs srcs_ to stay the last member of SCInst, since
  // a member behind it would be copied as raw bytes too. Pointers among the class fields end up
  // shared.
  memcpy(static_cast<void*>(&copy->srcs_ + 1), fields,
         kClasses[uint32_t(kind)].size - (fields - reinterpret_cast<const char*>(this)));
  return copy;
}

// Copies sources, origin and debug entries, not destinations. If this instruction has more sources
// than the other, the surplus ones stay.
void SCInst::CopyOperandsFrom(const SCInst* other) {
  for (uint32_t i = 0; i < other->srcs_.size(); ++i) {
    SetSrc(i, other->srcs_[i].opnd);
    // SetSrc takes the size from the operand, so the part that the other instruction reads has to
    // be put back afterwards.
    srcs_[i].size = other->srcs_[i].size;
    srcs_[i].subloc = other->srcs_[i].subloc;
  }
  origin = other->origin;
  if (DbgMap* map = compiler()->debugMap) map->CopyEntries(other->id, id, false);
}

// Makes a copy that can stand beside the original without writing the same temporaries: its
// sources are the same, its temporary destinations get new registers.
SCInst* SCInst::CloneWithNewRegisters(Arena* a) const {
  SCInst* copy = Clone(a);
  for (uint32_t i = 0; i < dsts_.size(); ++i) {
    const SCOperand* dst = dsts_[i];
    if (!dst) continue;
    // A range test, so the temporary kinds must stay numbered together from VectorTemp to M0Temp.
    // Destinations of other kinds name fixed places and keep their register.
    bool temporary = dst->kind >= kind::VectorTemp && dst->kind <= kind::M0Temp;
    copy->SetDstRegSized(i, dst->kind, temporary ? compiler()->NewRegister(dst->kind) : dst->reg, dst->size);
  }
  copy->CopyOperandsFrom(this);
  return copy;
}

// The destinations are new operands that name the old registers. Readers of the original still
// point to the original's operands, so they don't follow the copy.
SCInst* SCInst::CloneSameRegisters(Arena* a) const {
  SCInst* copy = Clone(a);
  for (uint32_t i = 0; i < dsts_.size(); ++i)
    if (const SCOperand* dst = dsts_[i]) copy->SetDstRegSized(i, dst->kind, dst->reg, dst->size);
  copy->CopyOperandsFrom(this);
  return copy;
}

// ---- Place --------------------------------------------------------------------------------------------

SCInst* SCInst::GetPrevNonPhiInCfg() const {
  // Starts with the instruction before this one, so the instruction itself is not a candidate.
  const SCInst* inst = GetPrevInst();
  // Goes back through the block and then through the blocks before it in list order, not along
  // control-flow edges. Blocks without a last instruction are passed over. Without a block the
  // search ends at the start of the instruction's own list, and it returns null when nothing is
  // found.
  for (const SCBlock* b = block;;) {
    for (; inst; inst = inst->GetPrevInst())
      if (!inst->IsPhi()) return const_cast<SCInst*>(inst);
    b = b ? PrevInList(b) : nullptr;
    if (!b) return nullptr;
    inst = b->GetLastInst();
  }
}

// Goes from the special cases to the general one: flags and calls, then destinations, then single
// opcodes, and the class trait Effect last. Each early return overrides the trait, so a new
// exception has to stand before the default case.
bool SCInst::MustStay() const {
  if (flags & SCFlagKeep || opcode == op::CALL || opcode == op::FUNCTION_ENTRY) return true;
  for (const SCOperand* dst : dsts_) {
    if (!dst) continue;
    if (dst->kind == kind::Exec) return true;
    if (dst->kind == kind::ScratchGlobalState) return false;   // a store that nobody reads
  }
  // For these loads the lds field alone decides, and the switch below is not reached.
  if (const SCInstUbufLoad* load = As<SCInstUbufLoad>()) return load->lds;
  switch (opcode) {
    case op::S_MEMTIME: case op::S_MEMREALTIME: case op::INDEXED_READ_DIVERGENT: case op::INDEXED_WRITE_DIVERGENT:
    case op::DS_SWIZZLE_B32: case op::DS_PERMUTE_B32: case op::DS_BPERMUTE_B32:
      return false;                  // values, whatever their class does else
    case op::CALLEE_SAVE: case op::CALLEE_RESTORE: case op::FUNCTION_EXIT:
    case op::KEEP_ALIVE: case op::LABEL: case op::LITERAL_WORD: case op::S_SETREG_B32: case op::S_SETREG_IMM32_B32:
    case op::S_SETVSKIP: return true;
    default: return Has(SCTrait::Effect);
  }
}

// Makes the instruction a reader in the given block. Linking it into the block's list is not done
// here.
void SCInst::StandIn(SCBlock* in) {
  // Asked before flags and block change, because the answer may depend on them. An instruction
  // that already is a reader must not begin its uses again, or its entries would stand twice in
  // the operands' lists.
  const bool isNew = !IsReader();
  flags &= ~SCFlagRemoved;
  block = in;
  if (isNew) BeginUses();
}

// Takes the instruction out so that it can be placed again: it is not marked as removed. It must
// be a reader, as EndUses runs without a test and expects the entries to be there.
void SCInst::TakeOut() {
  EndUses();
  block = nullptr;
  Unlink();
}

// Unlike TakeOut, this also accepts an instruction that is no reader. It sets the removed flag,
// which StandIn would clear, and leaves block as it was.
void SCInst::Remove() {
  if (IsReader()) EndUses();
  flags |= SCFlagRemoved;
  Unlink();
  compiler()->isClean = false;
}

// Doesn't end the uses: an entry in a use list names the instruction and the source index, not a
// place in the block. The same goes for MoveBefore.
void SCInst::MoveAfter(SCInst* anchor) {
  Unlink();
  LinkAfter(anchor);
}

void SCInst::MoveBefore(SCInst* anchor) {
  Unlink();
  LinkBefore(anchor);
}

// ---- Destinations -------------------------------------------------------------------------------------

SCOperand*& SCInst::DstSlot(uint32_t i) {
  // Slots skipped by growing are null, which is why loops over dsts_ test for it. The returned
  // reference points into the list and is valid until the list grows again.
  if (i >= dsts_.size()) dsts_.Resize(i + 1, arena);
  return dsts_[i];
}

// Moves an operand, with its readers, from the instruction that defined it to this one. An operand
// has one definer, so the old slot is emptied before the new one is filled. In the other order,
// moving an operand within the same instruction would wipe the slot just written.
void SCInst::SetDst(uint32_t i, SCOperand* operand) {
  compiler()->isClean = false;
  if (SCInst* before = operand->def) {
    // An instruction without a source position of its own inherits that of the one it replaces.
    if (origin.il < 0) origin = before->origin;
    DbgMap* map = compiler()->debugMap;
    // Debug entries follow the first destination only. The test has to run before the loop below
    // empties the old slot.
    if (map && !i && operand == before->GetDst()) map->CopyEntries(before->id, id, true);
    InlineVector<SCOperand*, 1>& old = before->dsts_;
    for (SCOperand*& dst : old)
      if (dst == operand) dst = nullptr;
    // A lone empty slot is dropped, so that the old instruction has no destinations at all. Longer
    // lists keep their empty slots, since the index of a destination has a meaning, such as 1 for
    // the carry.
    if (old.size() == 1 && !old[0]) old.Resize(0, arena);
  }
  DstSlot(i) = operand;
  operand->def = this;
}

// Changes the operand in the slot in place if there is one, so instructions that already read it
// see the new kind, register and size. A new operand is made for an empty slot only.
SCOperand* SCInst::SetDstRegSized(uint32_t i, uint32_t k, int32_t reg, uint32_t size) {
  SCOperand*& dst = DstSlot(i);
  if (!dst) dst = new (arena) SCOperand();
  dst->kind = k;
  dst->reg = reg;
  dst->size = size;
  dst->def = this;
  return dst;
}

// Takes the size from the opcode's table but at least 4 bytes: a result of 2 bytes gets a register
// of 4, one of 8 stays at 8.
SCOperand* SCInst::SetDstReg(uint32_t i, uint32_t k, int32_t reg) {
  uint32_t size = GetDstSize(i);
  return SetDstRegSized(i, k, reg, size > 4 ? size : 4);
}

uint32_t SCInst::GetDstSize(uint32_t i) const {
  int32_t carry = GetCarryDstIndex();
  // GetCarryDstIndex needs two destinations, so it gives -1 while the carry is still to be added.
  // Here the opcode row tells that slot 1 will be the carry, which lets SetDstReg ask for its size
  // in advance.
  if (carry == -1 && row().writesCarry && i == 1) return RegisterKindSize(kind::Vcc);
  // What is left below is the carry itself or an opcode whose results are lane masks.
  if (int32_t(i) != carry && row().dstType != SCTypeMask) return BytesOf(row().dstSize);
  return kLaneMaskBytes;
}

// ---- Uses ---------------------------------------------------------------------------------------------

void SCUses::Grow(Arena* arena) {
  // The first list has room for 4 uses, the following ones for 8, 16 and so on.
  const uint32_t now = logCapacity_ ? logCapacity_ + 1 : 2;
  assert(now < 27);
  SCUse* list = arena->MallocArray<SCUse>(1u << now, false);
  // The old uses are copied while many_ and logCapacity_ still describe the old storage, which
  // begin() has to find.
  memcpy(static_cast<void*>(list), begin(), count_ * sizeof(SCUse));
  many_ = list;
  logCapacity_ = now;
}

// Enters this source in its operand's use list. Constants keep no list. The place of the entry is
// remembered in the source, so that EndUse needs no search.
void SCInst::BeginUse(uint32_t i) {
  SCSource& source = srcs_[i];
  if (source.opnd && !source.opnd->IsConstant())
    source.place = source.opnd->uses.Add({this, i}, compiler()->compileArena());
}

// Removes an entry by moving the last one into its place. With uses A, B, C, ending A leaves C, B,
// and the source behind C learns that its place is now 0. If the entry is itself the last, it is
// written back onto itself beyond the new count, which does no harm. The order of a list can
// therefore change whenever a use ends, which matters to loops that edit sources while walking it.
void SCInst::EndUse(uint32_t i) {
  const SCSource& source = srcs_[i];
  if (!source.opnd || source.opnd->IsConstant()) return;
  SCUses& uses = source.opnd->uses;
  assert((uses[source.place] == SCUse{this, i}));
  const SCUse last = uses.data()[--uses.count_];
  uses.data()[source.place] = last;
  last.inst->srcs_[last.srcIndex].place = source.place;
}

// Counts uses that read a byte of the range from offset up to, not including, offset + length, and
// stops once there are more than n. A source of 4 bytes at 4 doesn't overlap offset 0, length 4,
// as 4 < 4 fails; with offset 2 it does, as 4 < 6 and 2 < 8.
bool SCOperand::HasMoreOverlappingUsesThan(uint32_t offset, uint32_t length, uint32_t n) const {
  uint32_t count = 0;
  for (const SCUse& use : uses) {
    const SCSource& source = use.inst->src(use.srcIndex);
    count += source.subloc < offset + length && offset < uint32_t(source.subloc) + source.size;
    if (count > n) return true;
  }
  return false;
}

// Use lists hold entries of instructions that count as readers, so one that has a source set but
// has not been placed yet doesn't show up here.
bool SCInst::HasReaders() const {
  for (const SCOperand* dst : dsts_)
    if (dst && !dst->uses.empty()) return true;
  return false;
}

// ---- Sources ------------------------------------------------------------------------------------------

void SCInst::PutSrc(uint32_t i, SCOperand* operand, uint32_t size, uint32_t subloc) {
  // SetSrc, SwapSrcs and the setters for constants, blocks and objects end up here. The source
  // modifiers are not touched.
  compiler()->isClean = false;
  // Growing can move the list, so the reference below is taken afterwards.
  if (i >= srcs_.size()) srcs_.Resize(i + 1, arena);
  SCSource& source = srcs_[i];
  // With the same operand the use entry stays valid, and just the part that is read changes.
  if (source.opnd != operand) {
    const bool isReader = IsReader();
    // Must come before the assignment, because EndUse finds the list through the old operand. A
    // slot that was just added holds null, and EndUse returns at once.
    if (isReader) EndUse(i);
    source.opnd = operand;
    if (isReader) BeginUse(i);
  }
  source.size = size;
  source.subloc = subloc;
}

SCOperand* SCInst::PutOwnedSrc(uint32_t i, uint32_t k, int32_t reg, uint32_t size) {
  // An immediate or block operand belongs to a single source, so it may be overwritten in place.
  // Another operand can have further readers or a definer and is replaced by a new one instead.
  SCOperand* operand = GetSrc(i);
  if (!operand || (operand->kind != kind::Imm && operand->kind != kind::Block)) operand = new (arena) SCOperand();
  operand->kind = k;
  operand->reg = reg;
  operand->size = size;
  PutSrc(i, operand, size);
  return operand;
}

// Immediates and blocks are copied, not shared, which is what lets PutOwnedSrc change them in
// place. Just imm is carried over, for blocks too, so the block pointer has to share its bytes
// with imm.
void SCInst::SetSrc(uint32_t i, SCOperand* operand) {
  if (operand && (operand->kind == kind::Imm || operand->kind == kind::Block)) {
    const uint64_t value = operand->imm;
    PutOwnedSrc(i, operand->kind, operand->reg, operand->size)->imm = value;
  } else {
    PutSrc(i, operand, operand ? operand->size : 0);
  }
}

// Cuts size bytes out of a word and widens them to 32 bits: extend 1 fills with zeros, 2 with the
// sign, and 0 returns the word as it is, unshifted. With value 0xFF80, subloc 1 and size 1, the
// shift leaves 0xFF, which becomes 0xFF for extend 1 and 0xFFFFFFFF for 2.
uint32_t NarrowImmediate(uint32_t value, uint32_t extend, uint32_t subloc, uint32_t size) {
  if (!extend) return value;
  value >>= 8 * (subloc % 4);
  if (size == 1) return extend == 2 ? int32_t(int8_t(value)) : uint8_t(value);
  if (size == 2) return extend == 2 ? int32_t(int16_t(value)) : uint16_t(value);
  return value;
}

// Sets a source that reads size bytes from byte subloc on. A partial read of a wider immediate is
// worked out now and stored as a new immediate; for other operands the part is noted in the
// source.
void SCInst::SetSrcSubloc(uint32_t i, SCOperand* operand, uint32_t subloc, uint32_t size, uint32_t extend) {
  if (operand && operand->IsImm() && operand->size > size && (operand->size == 4 || operand->size == 8)) {
    // The bytes that the source would read, as a word.
    uint32_t word = subloc < 4 ? operand->immLow : operand->immHigh;
    // NarrowImmediate does its own shift. Without extension the bits above the part stay in the
    // word: size 2 at 0 of 0x12345678 keeps the whole value. At 6 of an 8-byte immediate, the high
    // word is shifted by 16.
    word = extend ? NarrowImmediate(word, extend, subloc, size) : word >> 8 * (subloc % 4);
    if (size == 2 && MixesFloats()) SetSrcImm16(i, word);
    else SetSrcImm(i, word);
    return;
  }
  // The size and subloc go in after SetSrc, which writes the size of the whole operand.
  SetSrc(i, operand);
  srcs_[i].size = size;
  srcs_[i].subloc = subloc;
}

// An immediate gets mode 0, because SetSrcSubloc has already worked the extension into a narrowed
// value and it must not be applied twice. Outside the vector ALU there is no place to keep a mode.
void SCInst::SetSrcFull(uint32_t i, SCOperand* operand, uint32_t subloc, uint32_t size, uint32_t extend) {
  SetSrcSubloc(i, operand, subloc, size, extend);
  if (IsVectorAlu()) SetSrcExtend(i, operand && operand->IsImm() ? 0 : extend);
}

// Source j of the other instruction becomes source i here. Source and modifiers are read before
// anything is written, so other may be this same instruction. Modifiers are carried over if both
// sides are vector ALU.
void SCInst::CopySrcFrom(uint32_t i, uint32_t j, const SCInst* other) {
  SCSource src = other->srcs_[j];
  bool modifiers = IsVectorAlu() && other->IsVectorAlu();
  bool neg = other->GetSrcNeg(j), abs = other->GetSrcAbs(j);
  SetSrcFull(i, src.opnd, src.subloc, src.size, modifiers ? other->GetSrcExtend(j) : 0);
  if (!modifiers) return;
  SetSrcNeg(i, neg);
  SetSrcAbs(i, abs);
}

// Swaps the operand but keeps the part that is read. Whether that part must be widened is worked
// out anew, as an immediate follows other rules than a register.
void SCInst::ReplaceSrcOperand(uint32_t i, SCOperand* operand) {
  SCSource src = srcs_[i];
  bool immediate = operand && operand->IsImm();
  // Outside the counted vector sources, a narrow read of a 4-byte immediate is zero-extended, so
  // that the stored constant holds just the bytes read: size 2 at 0 of 0xABCD1234 gives 0x1234.
  uint32_t extend = IsVectorAlu() && i < GetNumSrcOperands()
                        ? SrcNeedsExtensionWith(i, immediate, src.size)
                        : immediate && operand->size == 4 && src.size < 4;
  SetSrcFull(i, operand, src.subloc, src.size, extend);
}

// Later sources move down by one, and with them their modifier bits and the indices in their use
// entries. An index past the end is ignored.
void SCInst::RemoveSrc(uint32_t i) {
  if (i >= srcs_.size()) return;
  if (SCInstVectorAlu* alu = AsVectorAlu()) {
    // The bits below i stay and those above it move down. For i = 1 and mask 1101 in binary, bit 0
    // stays and 110 from the shifted mask is added, giving 0111. From source 8 on there are no
    // modifier bits, so the mask stays whole.
    uint32_t below = i < 8 ? (1u << i) - 1 : 0xFF;
    for (uint8_t* mask : {&alu->srcNeg, &alu->srcAbs, &alu->srcSignExtend, &alu->srcZeroExtend})
      *mask = (*mask & below) | (*mask >> 1 & ~below);
  }
  if (IsReader()) {
    EndUse(i);
    // The entries of later sources stay at their places in the use lists but must name the lowered
    // index. This runs after EndUse, which can move one of these entries and update its place.
    for (uint32_t k = i + 1; k < srcs_.size(); ++k)
      if (srcs_[k].opnd && !srcs_[k].opnd->IsConstant()) --srcs_[k].opnd->uses.data()[srcs_[k].place].srcIndex;
  }
  // Comes last, since the steps above address the sources by their old indices. The remembered
  // places move along with the sources.
  srcs_.RemoveAt(i);
  compiler()->isClean = false;
}

// Needs two sources. It works on copies and through PutSrc, not SetSrc: SetSrc would overwrite an
// immediate in slot 0 in place, and its old value would be lost before it reached slot 1.
void SCInst::SwapSrcs() {
  const SCSource first = srcs_[0], second = srcs_[1];
  PutSrc(0, second.opnd, second.size, second.subloc);
  PutSrc(1, first.opnd, first.size, first.subloc);
  // Where bits 0 and 1 of a mask differ, flipping both exchanges them: 101 in binary becomes 110.
  // Equal bits need no change.
  if (SCInstVectorAlu* alu = AsVectorAlu())
    for (uint8_t* mask : {&alu->srcNeg, &alu->srcAbs, &alu->srcSignExtend, &alu->srcZeroExtend})
      if ((*mask ^ *mask >> 1) & 1) *mask ^= 3;
}

void SCInst::SetSrcImmSized(uint32_t i, uint64_t value, uint32_t size) {
  PutOwnedSrc(i, kind::Imm, 0, size)->imm = value;
}

// The target may be null and then has the id -1. imm is cleared before block is set, as the other
// order could wipe the pointer.
void SCInst::SetSrcBlock(uint32_t i, SCBlock* target) {
  SCOperand* operand = PutOwnedSrc(i, kind::Block, target ? int32_t(target->id) : -1, 4);
  operand->imm = 0;
  operand->block = target;
}

// The object must begin with an int32_t, which is read as its number; null gives -1. The operand
// is new on each call, so an earlier one is not changed under other holders.
void SCInst::SetSrcObject(uint32_t i, void* object) {
  SCOperand* operand = new (arena) SCOperand();
  operand->kind = kind::Object;
  operand->reg = object ? *static_cast<const int32_t*>(object) : -1;
  operand->size = 4;
  operand->data = object;
  PutSrc(i, operand, 4);
}

// 0 is also the answer if the source has no defining instruction, so a caller that cares has to
// ask GetSrcDefInst first.
uint32_t SCInst::GetSrcDefDstIndex(uint32_t i) const {
  const SCInst* def = GetSrcDefInst(i);
  for (uint32_t d = 0; def && d < def->dsts_.size(); ++d)
    if (def->dsts_[d] == srcs_[i].opnd) return d;
  return 0;
}

// ---- Source modifiers ---------------------------------------------------------------------------------

namespace {
// The masks have 8 bits. Sources from 8 on read as unmodified, and PutModifier ignores them.
bool TestModifier(uint8_t mask, uint32_t i) { return i < 8 && (mask >> i & 1); }
void PutModifier(uint8_t& mask, uint32_t i, bool on) {
  if (i < 8) mask = (mask & ~(1u << i)) | uint32_t(on) << i;
}
}  // namespace

bool SCInst::GetSrcNeg(uint32_t i) const {
  const SCInstVectorAlu* alu = AsVectorAlu();
  return alu && TestModifier(alu->srcNeg, i);
}
bool SCInst::GetSrcAbs(uint32_t i) const {
  const SCInstVectorAlu* alu = AsVectorAlu();
  return alu && TestModifier(alu->srcAbs, i);
}
// Gives 2 for sign extension, 1 for zero extension and 0 for none, the same codes that
// NarrowImmediate and SetSrcExtend take.
uint32_t SCInst::GetSrcExtend(uint32_t i) const {
  const SCInstVectorAlu* alu = AsVectorAlu();
  if (!alu) return 0;
  return TestModifier(alu->srcSignExtend, i) ? 2 : TestModifier(alu->srcZeroExtend, i);
}
void SCInst::SetSrcNeg(uint32_t i, bool on) {
  if (SCInstVectorAlu* alu = AsVectorAlu()) PutModifier(alu->srcNeg, i, on);
}
void SCInst::SetSrcAbs(uint32_t i, bool on) {
  if (SCInstVectorAlu* alu = AsVectorAlu()) PutModifier(alu->srcAbs, i, on);
}
// Writes both masks, so that the two extensions exclude each other. A mode above 2 changes
// nothing.
void SCInst::SetSrcExtend(uint32_t i, uint32_t mode) {
  SCInstVectorAlu* alu = AsVectorAlu();
  if (!alu || mode > 2) return;
  PutModifier(alu->srcSignExtend, i, mode == 2);
  PutModifier(alu->srcZeroExtend, i, mode == 1);
}

// ---- What the opcode does with its sources ------------------------------------------------------------

uint32_t SCInst::GetNumSrcOperands() const {
  // Counts the operands that the operation itself works on. Extra sources, such as a lane mask or
  // the old value of a partly written register, can stand behind them. The count mostly comes from
  // tables, not from the list, so code that indexes srcs_ with it must also check the list's size.
  int count = kSourceCounts[uint32_t(kind)];
  if (count >= 0) return count;
  if (count == kAll) return srcs_.size();
  if (count == kSized) return row().sizedSources;
  switch (kind) {
    case SCInstKind::InternalCF:
      switch (opcode) {
        case op::IF_FALSE: case op::IF_TRUE: case op::SIF_TRUE: case op::SIF_FALSE: case op::RETURN:
        case op::JUMP_TABLE: return 1;
        default: return 2;
      }
    case SCInstKind::ScalarOpc: return MayReuseCompare() ? 4 : 2;
    case SCInstKind::ScalarOpk: return row().srcSize[0] != 0;   // the second is a constant
    default: assert(!"a class without a source count"); return 0;
  }
}

void SCInst::SetLaneMaskSrc(SCOperand* mask) {
  // The lane mask is the last source. With 3 sources and no mask it goes to index 3; a second call
  // finds 4 sources and the flag set, and replaces index 3. The place is therefore worked out
  // before the flag is set, and a source appended later would be taken for the mask.
  uint32_t place = flags & SCFlagMasked ? srcs_.size() - 1 : srcs_.size();
  flags |= SCFlagMasked;
  SetSrc(place, mask);
}

int32_t SCInst::GetTiedSrcIndex() const {
  // A result narrower than 4 bytes leaves the rest of its register as it was, so the old value is
  // a source too. -1 means that the full register is written.
  if (dstWidth >= 4) return -1;
  switch (kind) {
    case SCInstKind::DataShareLoad: case SCInstKind::FlatLoad: case SCInstKind::GlobalLoad:
    case SCInstKind::ScratchLoad: case SCInstKind::UbufLoad: case SCInstKind::TbufLoad:
      // In these loads it is the last source, or the one before the lane mask: with 5 sources and
      // a mask, 5 - 2 = 3. In other kinds it follows the counted operands.
      return int32_t(srcs_.size()) - (flags & SCFlagMasked ? 2 : 1);
    default: return GetNumSrcOperands();
  }
}

bool SCInst::IsSrcLaneMask(uint32_t i) const {
  switch (kind) {
    case SCInstKind::ScalarOp1:
    case SCInstKind::ScalarOp2:
      // The mask type covers all the sources of the opcode, the size one at a time. A plain table
      // size equal to kLaneMaskBytes counts as a mask as well.
      return row().srcType == SCTypeMask || (i < 2 && BytesOf(row().srcSize[i]) == kLaneMaskBytes);
    case SCInstKind::VectorOp2CarryIn: return i == 2;
    case SCInstKind::VectorOp3ReadsVcc:
    case SCInstKind::VectorOp3ReceiveLane: return i == 3;
    case SCInstKind::VectorOp2Cndmask: return opcode == op::V_CNDMASK_B32 && i == 2;
    case SCInstKind::InternalMisc: return IsKill() && i == 0;
    case SCInstKind::ScalarOppMisc: {
      uint32_t mode = As<SCInstScalarOppMisc>()->mode;
      return i == 2 && opcode == op::S_SENDMSG && (mode == msg::Emit || mode == msg::EmitThenCut);
    }
    default: return i < GetNumSrcOperands() && row().srcType == SCTypeMask;
  }
}

uint32_t SCInst::GetSrcSizeLimit(uint32_t i) const {
  // Gives the bytes that the operation takes from a source, or 0 where no size is fixed. The
  // special sources come first, because the table row describes just the ordinary operands.
  int32_t index = i;
  if (index == GetTiedSrcIndex()) return 4;
  if (index == GetResourceSrcIndex() || index == GetSamplerSrcIndex() || opcode == op::MERGE) return 0;
  // A phi passes its value on unchanged, so its sources are as wide as its result.
  if (IsPhi()) return GetDst() ? GetDst()->size : 0;
  if (IsSrcLaneMask(i)) return kLaneMaskBytes;
  if (i == 0)
    if (const SCInstMemBuf* buffer = As<SCInstMemBuf>())
      return buffer->addr64 ? 8 : 4 * (uint32_t(buffer->offen != 0) + uint32_t(buffer->idxen != 0));
  // The size table has no entries from source 8 on.
  if (i >= 8) return 4;
  if (row().srcSize[i]) return BytesOf(row().srcSize[i]);
  // The row gives no size, so the kind of the operand has to tell.
  const SCOperand* operand = GetSrc(i);
  if (!operand) return 0;
  switch (operand->kind) {
    case kind::FixedVector: return 4;
    case kind::MaskTemp: return 8;
    case kind::Imm: return row().srcType == SCTypeMask ? 8 : 0;
    default: return 0;
  }
}

uint32_t SCInst::SrcNeedsExtension(uint32_t i) const {
  // Tells which extension the source needs to read correctly, in the codes of GetSrcExtend.
  if (i >= 8 || i >= srcs_.size()) return 0;
  const uint32_t size = srcs_[i].size;
  const bool isSigned = GetSrcExtend(i) == 2, unaligned = srcs_[i].subloc % 4 != 0;
  if (size >= 4 && !isSigned) return 0;                    // nearly always
  const uint32_t limit = GetSrcSizeLimit(i);
  if (isSigned) return unaligned || size < limit ? 2 : 0;
  // For a limit of 4, a part of 2 bytes needs zeros above it. For a limit of 2, the same part fits
  // at byte 0 but not at byte 2, since the instruction would read the low half. Limits above 4
  // bytes are left alone.
  return limit <= 4 && (size < limit || (limit < 4 && unaligned));
}

uint32_t SCInst::SrcNeedsExtensionWith(uint32_t i, bool immediate, uint32_t size) const {
  // The same question for an operand that is yet to be put in, asked by ReplaceSrcOperand. A sign
  // extension already set is kept whatever the size.
  if (GetSrcExtend(i) == 2) return 2;
  if (size >= 4) return 0;
  const uint32_t limit = GetSrcSizeLimit(i);
  if (limit > 4) return 0;
  if (size < limit) return 1;
  // Where the limit is below 4, an immediate is extended even if it is aligned, so that
  // SetSrcSubloc stores just the bytes that count.
  return limit < 4 && (immediate || srcs_[i].subloc % 4 != 0);
}

bool SCInst::TestSrcOperand(uint32_t i) const {
  // True for an immediate that the target can't encode as an inline constant. Registers and empty
  // sources give false.
  const SCOperand* operand = GetSrc(i);
  if (!operand || !operand->IsImm()) return false;
  const SCTargetInfo* target = compiler()->targetInfo;
  uint32_t size = srcs_[i].size;
  if (size == 8) return !target->IsInlineConstant64(operand->immLow, operand->immHigh);
  // The 16-bit test is for floats; integers of 2 bytes are tested as 32-bit values.
  if (size == 2 && row().srcType == SCTypeFloat) return !target->IsInlineConstant16(operand->immLow);
  return !target->IsInlineConstant32(operand->immLow);
}

int32_t SCInst::GetCarryDstIndex() const {
  // The carry is the second of exactly two destinations. With one destination the answer is -1
  // even for opcodes that write a carry, and WritesVcc and GetDstSize build on that.
  if (dsts_.size() != 2) return -1;
  switch (kind) {
    case SCInstKind::VectorOp2:
    case SCInstKind::VectorOp3WithTwoOperands: return row().writesCarry ? 1 : -1;
    case SCInstKind::VectorOp2CarryIn:
    case SCInstKind::VectorOp3WritesBool: return 1;
    case SCInstKind::VectorAluDPP: return opcode == op::V_DPP_OP2_B32 || opcode == op::V_DPP_OP2_F32 ? 1 : -1;
    default: return -1;
  }
}

int32_t SCInst::GetResourceSrcIndex() const {
  switch (kind) {
    case SCInstKind::ImageSample: case SCInstKind::ImageGather4: case SCInstKind::ImageGather8:
      // Descriptors stand behind the addresses. With 3 addresses the resource is source 5, the
      // sampler 6, the resource table 7 and the sampler table 8; the three functions below count
      // on from this index.
      return As<SCInstImage>()->addressCount + 2;
    case SCInstKind::ImageLoad:
    case SCInstKind::ImageMisc:
    case SCInstKind::TbufLoad:
    case SCInstKind::UbufLoad: return 2;
    case SCInstKind::ImageStore: case SCInstKind::ImageAtomic: case SCInstKind::TbufStore:
    case SCInstKind::UbufStore: case SCInstKind::UbufAtomic: return 3;
    case SCInstKind::DescriptorInfo: return 0;
    default: return row().descriptor ? 0 : -1;
  }
}

int32_t SCInst::GetSamplerSrcIndex() const {
  return IsSample() || IsGather4() || IsGather8() ? GetResourceSrcIndex() + 1 : -1;
}

int32_t SCInst::GetResourceTableSrcIndex() const {
  // Samples and gathers have the sampler between the resource and its table, hence 2 instead of 1.
  if (IsSample() || IsGather4() || IsGather8()) return GetResourceSrcIndex() + 2;
  if (IsScalar() && kind != SCInstKind::DescriptorInfo) return -1;
  return GetResourceSrcIndex() < 0 ? -1 : GetResourceSrcIndex() + 1;
}

int32_t SCInst::GetSamplerTableSrcIndex() const {
  return IsSample() || IsGather4() || IsGather8() ? GetResourceSrcIndex() + 3 : -1;
}

bool SCInst::WritesVcc() const {
  // A DPP instruction can wrap another ALU opcode, and then the wrapped one decides.
  const SCInstVectorAluDPP* dpp = As<SCInstVectorAluDPP>();
  uint32_t tested = dpp && dpp->aluOpcode < kOpcodeCount ? dpp->aluOpcode : opcode;
  // An opcode that writes a carry without listing it as a destination writes it to VCC.
  if (SCOpcodeTable::Get(tested).writesCarry && GetCarryDstIndex() == -1) return true;
  for (const SCOperand* dst : dsts_)
    if (dst && dst->kind == kind::Vcc) return true;
  return false;
}

bool SCInst::ReadsVcc() const {
  // Looks at listed sources only, whereas WritesVcc also counts a carry that is not listed.
  for (const SCSource& src : srcs_)
    if (src.opnd && src.opnd->kind == kind::Vcc) return true;
  return false;
}

bool SCInst::ReadsScc() const {
  // These opcodes read SCC without listing it as a source; for others the source list decides.
  switch (opcode) {
    case op::S_ADDC_U32: case op::S_SUBB_U32: case op::S_CBRANCH_SCC0: case op::S_CBRANCH_SCC1: case op::S_CMOV_B32:
    case op::S_CMOV_B64: case op::S_CSELECT_B32: case op::S_CSELECT_B64: return true;
  }
  for (const SCSource& src : srcs_)
    if (src.opnd && src.opnd->kind == kind::Scc) return true;
  return false;
}

// ---- What kind of instruction it is -------------------------------------------------------------------

bool SCInst::IsScalar() const {
  if (Has(SCTrait::Scalar)) return true;
  // Kinds with ScalarByDst follow their first destination, so the answer can change when that is
  // set or replaced, and without one it is false.
  return Has(SCTrait::ScalarByDst) && opcode != op::LANE_ACTIVE && GetDst() && GetDst()->IsScalarRegister();
}

bool SCInst::IsBranch() const {
  // In the two kinds with exceptions, the opcodes that are not branches are listed, so an opcode
  // added to them counts as a branch until it is named here.
  switch (kind) {
    case SCInstKind::ScalarOppCBranch: return true;
    case SCInstKind::ScalarOpp: return opcode != op::S_BARRIER && opcode != op::S_ENDPGM;
    case SCInstKind::InternalCF:
      switch (opcode) {
        case op::CALL: case op::HALT: case op::INDEXED_READ_DIVERGENT: case op::RETURN: case op::JUMP_TABLE:
        case op::INDEXED_WRITE_DIVERGENT: return false;
        default: return true;
      }
    default: return false;
  }
}

bool SCInst::EmitsNoCode() const {
  switch (opcode) {
    case op::INPUT_REGISTER: case op::INPUT_VALUE: case op::FUNCTION_ENTRY: case op::RETURN_ADDRESS:
    case op::MEMORY_MERGE: case op::UNDEFINED: case op::KEEP_ALIVE: case op::NOTE: return true;
    // Before registers are assigned, phis and merges still stand for work to be done.
    case op::PHI: case op::MERGE: return compiler()->hasRegisters;   // moves do what they say
    default: return flags & SCFlagSelfMove;
  }
}

bool SCInst::IsWorkGroupBarrier() const {
  const SCInstInternalMisc* misc = As<SCInstInternalMisc>();
  return misc && misc->waits;
}

bool SCInst::GetLaneFlag() const {
  if (const SCInstDataShareAtomic* atomic = As<SCInstDataShareAtomic>()) return atomic->laneFlag;
  const SCInstVectorAluDPP* dpp = As<SCInstVectorAluDPP>();
  return dpp && dpp->laneFlag;
}

bool SCInst::IsLaneSpecial() const {
  if (IsGather4()) return opcode == op::IMAGE_GATHER4;
  if (IsSample()) return opcode == op::IMAGE_GET_LOD || opcode == op::IMAGE_SAMPLE;
  return GetLaneFlag();
}

bool SCInst::IsListedFloatOpcode() const {
  switch (opcode) {
    case op::V_COS_F32: case op::V_CUBEID_F32: case op::V_CUBEMA_F32: case op::V_CUBESC_F32: case op::V_CUBETC_F32:
    case op::V_EXP_F32: case op::V_EXP_LEGACY_F32: case op::V_LOG_CLAMP_F32: case op::V_LOG_F32:
    case op::V_LOG_LEGACY_F32: case op::V_MAD_F16: case op::V_MAD_F32: case op::V_MAD_LEGACY_F32:
    case op::V_RCP_CLAMP_F32: case op::V_RCP_F32: case op::V_RCP_INT_F32: case op::V_RCP_LEGACY_F32:
    case op::V_RSQ_CLAMP_F32: case op::V_RSQ_F32: case op::V_RSQ_LEGACY_F32: case op::V_SQRT_F32: return true;
    default: return false;
  }
}

bool SCInst::HasNoVop3OnlyFlag() const {
  // True for kinds listed here unless the opcode's row is marked longOnly.
  switch (kind) {
    case SCInstKind::VectorOp1: case SCInstKind::VectorOp2: case SCInstKind::VectorOp2MadXk:
    case SCInstKind::VectorOp2Readlane: case SCInstKind::VectorOp2Writelane: case SCInstKind::VectorOpc:
      return !row().longOnly;
    default: return false;
  }
}

uint32_t SCInst::GetCondition() const {
  if (const SCInstVectorOpc* compare = As<SCInstVectorOpc>()) return compare->condition;
  if (const SCInstScalarOpc* compare = As<SCInstScalarOpc>()) return compare->condition;
  const SCInstInternalCF* branch = As<SCInstInternalCF>();
  return branch ? branch->condition : 0;
}

// Float comparisons need their own table because of NaN: both a < b and a >= b are then false, so
// the opposite of "less" is "not less", not "greater or equal". The table is indexed by the
// condition, so its order must follow the numbering, and values beyond it come back unchanged.
uint32_t InvertCompareCondition(const SCInst* compare) {
  const uint32_t condition = compare->GetCondition();
  constexpr uint8_t kFloat[] = {CondNone,    CondNotEqual,     CondEqual,          CondNotGreater, CondNotGreaterEqual,
                                CondNotLess, CondNotLessEqual, CondNotLessGreater, CondGreater,    CondGreaterEqual,
                                CondLess,    CondLessEqual,    CondLessGreater};
  if (compare->row().srcType == SCTypeFloat) return condition < std::size(kFloat) ? kFloat[condition] : condition;
  return InvertCondition(condition);
}

uint32_t SCInst::GetLatency() const {
  // The narrower groups are asked first, since IsMemory could also hold for them.
  if (IsDataShare()) return 20;
  if (IsVectorMemory()) return 400;
  if (IsMemory()) return 200;
  if (opcode == op::S_MOV_B32 || opcode == op::S_MOV_B64) return 0;
  if (opcode == op::MERGE && dsts_.size() == 1 && srcs_.size() == 1) return 0;
  if (kind == SCInstKind::VectorMove || opcode == op::V_MOV_B32) {
    // A move that scales or clamps its result does real work and gets the latency from the table.
    const SCInstVectorAlu* move = AsVectorAlu();
    if (!move->outputModifier && !move->clamp) return 0;
  }
  return row().latency;
}

bool SCInst::IsPackingCandidate() const {
  auto target = compiler()->targetInfo;
  // Half loads qualify if the target has the form that writes the high half of a register and no
  // switch forbids it.
  auto halfLoad = [this, target](uint32_t highHalfOpcode) {
    return row().subDword && !compiler()->IsSwitchOn(Switch::NoD16Hi) &&
           target->HasHardwareOpcode(highHalfOpcode, false);
  };
  // Passes if each source that is set has at most 4 bytes and is not an immediate that needs a
  // literal.
  auto shortSources = [this] {
    for (uint32_t i = 0; i < srcs_.size(); ++i)
      if (srcs_[i].opnd && (srcs_[i].size > 4 || (!srcs_[i].opnd->IsVectorRegister() && TestSrcOperand(i))))
        return false;
    return true;
  };
  switch (kind) {
    case SCInstKind::DataShareLoad: return halfLoad(op::DS_READ_U16_D16_HI);
    case SCInstKind::FlatLoad: return halfLoad(op::FLAT_LOAD_SHORT_D16_HI);
    case SCInstKind::GlobalLoad: return halfLoad(op::GLOBAL_LOAD_SHORT_D16_HI);
    case SCInstKind::ScratchLoad: return halfLoad(op::SCRATCH_LOAD_SHORT_D16_HI);
    case SCInstKind::UbufLoad: return halfLoad(op::BUFFER_LOAD_SHORT_D16_HI);
    case SCInstKind::VectorOp1:
      return !target->Lacks16BitSupport() && shortSources() && target->HasSubDwordFeature(SubDwordVectors);
    case SCInstKind::VectorOp2:
    case SCInstKind::VectorOp2Cndmask:
      return !target->Lacks16BitSupport() && shortSources() &&
             target->HasSubDwordFeature(SubDwordVectors | SubDwordScalars);
    case SCInstKind::VectorOp3: case SCInstKind::VectorMove: case SCInstKind::VectorOp3Mix:
    case SCInstKind::VectorInterp: case SCInstKind::VectorOp3WithTwoOperands:
      return target->HasSubDwordFeature(SubDwordHalves) && GetDstSize(0) == 2;
    default: return false;
  }
}

// ---- Vector ALU ---------------------------------------------------------------------------------------

bool SCInst::CanExtendResult() const {
  return row().dstType != SCTypeFloat && compiler()->targetInfo->HasSubDwordFeature(SubDwordVectors);
}

// Old chips interpolate in a short form, which changes nothing on the way. What joins lanes ends with moves.
static bool DeliversUnchanged(const SCInst* inst) {
  return inst->IsWaveScan() || inst->IsWaveReduction() ||
         (inst->kind == SCInstKind::VectorInterp && !inst->compiler()->targetInfo->HasLongInterpolation());
}

bool SCInst::CanScaleResult() const {
  // Results handed on unchanged never go through the output stage that would scale them, so the
  // scale can't be attached here.
  if (DeliversUnchanged(this) || IsDpp() || kind == SCInstKind::VectorOp3Mix) return false;
  uint32_t size = SCOpcodeTable::GetElementSize(opcode);
  return size == 4 || size == 8 || opcode == op::V_MOV_B32;
}

bool SCInst::CanClampResult() const {
  if (opcode == op::V_CVT_PKRTZ_F16_F32 || DeliversUnchanged(this) || IsDpp()) return false;
  return row().dstType == SCTypeFloat || opcode == op::V_MOV_B32 || row().canClamp;
}

// Unlike CanClampResult, this doesn't turn down DPP or instructions that deliver their input
// unchanged, and it asks the target instead of the row's canClamp.
bool SCInst::CanClampOnChip() const {
  if (opcode == op::V_CVT_PKRTZ_F16_F32) return false;
  return row().dstType == SCTypeFloat || opcode == op::V_MOV_B32 || compiler()->targetInfo->HonoursClamp(opcode);
}

// The three questions behind the choice of encoding. A source that must be widened, or a result of which only
// a part is written, can't take the long form at all.
bool SCInst::NeedsVop3() const {
  const SCInstVectorAlu* alu = AsVectorAlu();
  // True if a source must be widened or just part of the result register is written or extended.
  auto partial = [this, alu] {
    for (uint32_t i = 0; i < GetNumSrcOperands() && i < srcs_.size(); ++i)
      if (SrcNeedsExtension(i)) return true;
    return alu->resultExtend != 0 || dstWidth < 4;
  };
  // The argument is a mask of sources whose neg and abs bits count: 1 for source 0, 3 for sources
  // 0 and 1, 0xFF for all eight.
  auto modified = [alu](uint32_t sources) {
    return alu->outputModifier || alu->clamp || ((alu->srcNeg | alu->srcAbs) & sources);
  };
  switch (kind) {
    case SCInstKind::VectorOp1: return !partial() && modified(1);
    case SCInstKind::VectorOp2: case SCInstKind::VectorOp2CarryIn: case SCInstKind::VectorOp2MadXk:
    case SCInstKind::VectorOp2Readlane: case SCInstKind::VectorOp2Writelane:
    case SCInstKind::VectorOp3WithTwoOperands: return !partial() && modified(3);
    case SCInstKind::VectorOp2Cndmask:
      if (!partial()) return modified(3);
      // Here a partial access doesn't rule the long form out: clamp or scale still asks for it on
      // targets whose sub-dword form lacks them.
      return (alu->clamp && !compiler()->targetInfo->HasSubDwordFeature(SubDwordClamp)) ||
             (alu->outputModifier && !compiler()->targetInfo->HasSubDwordFeature(SubDwordScale));
    // Clamp and output modifier are left out for comparisons, which deliver a mask.
    case SCInstKind::VectorOpc: return !partial() && ((alu->srcNeg | alu->srcAbs) & 3);
    case SCInstKind::VectorInterp: return opcode != op::V_PK_INTERP_P2_F16 && modified(0xFF);
    default: return IsVectorOp3();
  }
}

bool SCInst::CarryNotVcc() const {
  // A missing operand counts as VCC, as the short encodings use VCC without naming it.
  auto elsewhere = [](const SCOperand* operand) { return operand && operand->kind != kind::Vcc; };
  bool carry = GetCarryDstIndex() >= 0 && elsewhere(GetDst(GetCarryDstIndex()));
  switch (kind) {
    case SCInstKind::VectorOp2: case SCInstKind::VectorOp3WithTwoOperands: return carry;
    case SCInstKind::VectorOp2CarryIn: return carry || elsewhere(GetSrc(2));
    case SCInstKind::VectorOp2Cndmask: return elsewhere(GetSrc(2));
    case SCInstKind::VectorOpc:
      // Such targets can name another scalar destination in the sub-dword form, for first sources
      // of up to 4 bytes.
      if (compiler()->targetInfo->HasSubDwordFeature(SubDwordScalars) && srcs_[0].size <= 4) return false;
      return elsewhere(GetDst());
    default: return false;
  }
}

bool SCInst::Src1NotVectorReg() const {
  // The short encodings take their second source from a vector register only. The kinds counted
  // here are those that end up in one.
  auto isVector = [this](uint32_t i) {
    const SCOperand* source = GetSrc(i);
    return source &&
           (source->IsVectorRegister() || source->kind == kind::FixedVector || source->kind == kind::WaveState);
  };
  const bool vector1 = isVector(1);
  switch (kind) {
    case SCInstKind::VectorOp2: case SCInstKind::VectorOp2CarryIn: case SCInstKind::VectorOp2MadXk:
    case SCInstKind::VectorOp2Readlane: case SCInstKind::VectorOp2Writelane: return !vector1;
    case SCInstKind::VectorOp2Cndmask: return !vector1 || (GetSrc(0) && GetSrc(0)->IsScalarRegister());
    case SCInstKind::VectorOpc: {
      if (vector1) return false;
      // With no vector register on either side, exchanging the sources gains nothing.
      if (!isVector(0)) return true;
      const SCTargetInfo* target = compiler()->targetInfo;   // exchanging the sources would help
      // Source 0 is a vector register and source 1 is not. The answer is false if the comparison
      // has a counterpart for exchanged sources; 0xFFFF marks that there is none.
      int32_t compare = target->GetCompareOpcode(opcode, GetCondition());
      return compare < 0 || target->GetCompareEntry(compare)->swappedOpcode == 0xFFFF;
    }
    default: return false;
  }
}

// ---- Memory instructions ------------------------------------------------------------------------------

void SCInst::SetImmediateOffset(int32_t offset) {
  // Instructions of other classes are passed over silently, so callers should ask CanEncodeOffset
  // first, which gives false for them.
  if (SCInstMemBuf* buffer = As<SCInstMemBuf>()) buffer->immOffset = offset;
  else if (SCInstFlatBase* flat = As<SCInstFlatBase>()) flat->immOffset = offset;
}

bool SCInst::CanEncodeOffset(int32_t offset) const {
  const SCTargetInfo* target = compiler()->targetInfo;
  // Global and scratch accesses are tested before the general flat case because they have limits
  // of their own.
  if (IsBuffer()) return target->IsLegalBufferOffset(offset);
  if (IsGlobal()) return target->IsLegalGlobalOffset(offset);
  if (IsScratch()) return target->IsLegalScratchOffset(offset);
  return IsFlatBase() && target->IsLegalFlatOffset(offset);
}

bool SCInst::HasTwoOffsets() const {
  if (const SCInstUbufLoad* load = As<SCInstUbufLoad>()) return load->lds;
  if (const SCInstInternalMisc* misc = As<SCInstInternalMisc>()) return misc->secondWait;
  return kHwInsts[row().hwInst].twoOffsets || opcode == op::DS_ORDERED_COUNT;
}

// ---- Vector ALU: modes --------------------------------------------------------------------------------

SCInstVectorAlu::SCInstVectorAlu(Arena* a, uint32_t op, uint32_t instId) : SCInst(a, op, instId) {
  const Compiler* c = a->owner();
  // A family of 0 is treated as family 1, here and in UsesF16Mode.
  SCTargetConstants target(c->family ? c->family : 1);
  // 0 denormals are kept, 1 flushed, 2 the chip has no such setting.
  auto setting = [c, &target](uint32_t size) {
    switch (size) {
      case 2: return !target.HasF16DenormControl() ? 2 : c->IsSwitchOn(Switch::KeepF16Denorms) ? 0 : 1;
      case 4: return c->IsSwitchOn(Switch::KeepF32Denorms) ? 0 : 1;
      case 8: return c->IsSwitchOn(Switch::KeepF64Denorms) ? 0 : 1;
      default: return 1;
    }
  };
  // Indexed by the setting for sources plus 3 times the setting for the result. Kept sources (0)
  // and a flushed result (1) give index 3, DenormFlushResult; without a setting on both sides, 2 +
  // 3 * 2 = 8 gives DenormAny.
  constexpr uint8_t kModes[] = {DenormKeepAll,     DenormFlushSources,   DenormResultKept,
                                DenormFlushResult, DenormFlushAll,       DenormResultFlushed,
                                DenormSourcesKept, DenormSourcesFlushed, DenormAny};
  denormMode =
      kModes[setting(SCOpcodeTable::GetSrcElementSize(op)) + 3 * setting(SCOpcodeTable::GetElementSize(op))];

  highHalfMode = !UsesF16Mode() ? 0 : c->IsSwitchOn(Switch::ClampF16Overflow) ? 1 : 2;
}

bool SCInst::UsesF16Mode() const {
  // V_MOV_B16 is let through by name; otherwise the element size has to be 2 bytes.
  if (opcode != op::V_MOV_B16 && SCOpcodeTable::GetElementSize(opcode) != 2) return false;
  const uint32_t family = compiler()->family;
  return SCTargetConstants(family ? family : 1).Has16BitDataPath();
}

namespace {
// A denormal mode as the set of plain modes, 1 to 4, that it stands for; 0 stands for itself.
template <class... Modes>
constexpr uint8_t SetOf(Modes... modes) { return ((1 << modes) | ...); }
// Indexed by the mode itself, so the rows must follow the numbering of the modes.
constexpr uint8_t kModeSets[] = {SetOf(DenormNone),
                                 SetOf(DenormFlushAll),
                                 SetOf(DenormFlushResult),
                                 SetOf(DenormFlushSources),
                                 SetOf(DenormKeepAll),
                                 SetOf(DenormFlushAll, DenormFlushResult, DenormFlushSources, DenormKeepAll),
                                 SetOf(DenormFlushAll, DenormFlushResult),
                                 SetOf(DenormFlushSources, DenormKeepAll),
                                 SetOf(DenormFlushAll, DenormFlushSources),
                                 SetOf(DenormFlushResult, DenormKeepAll)};
}  // namespace

// True if each plain mode in wanted is also in actual. Flush-all against the pair of flush-all and
// flush-result passes; the other way round, flush-result is left over and it fails. The order of
// the arguments therefore matters.
bool DenormModeAllows(uint32_t wanted, uint32_t actual) {
  return (kModeSets[wanted] & ~kModeSets[actual]) == 0;
}

void SCInst::CopyModifiers(const SCInstVectorAlu* other) {
  // Both instructions must be vector ALU. Modes are copied only where this opcode has them; source
  // modifiers and the output modifier are left to the caller.
  SCInstVectorAlu* alu = AsVectorAlu();
  if (row().usesRoundMode) alu->roundMode = other->roundMode;
  if (row().usesIeeeMode) alu->ieeeMode = other->ieeeMode;
  if (compiler()->targetInfo->IsSpecialFlagOpcode(opcode)) alu->denormMode = other->denormMode;
  alu->clamp = other->clamp;
  alu->precise = other->precise;
  alu->highHalfMode = other->highHalfMode;
}

// ---- Fields as data -----------------------------------------------------------------------------------

#define SC_INST_FIELD(class_, field, bit)                                             \
  {#field,                                                                            \
   uint16_t(offsetof(SCInst##class_, field)),                                         \
   uint8_t(sizeof(std::remove_all_extents_t<decltype(SCInst##class_::field)>)),       \
   uint8_t(sizeof(SCInst##class_::field) /                                            \
           sizeof(std::remove_all_extents_t<decltype(SCInst##class_::field)>)),       \
   std::is_signed<std::remove_all_extents_t<decltype(SCInst##class_::field)>>::value, \
   bit,                                                                               \
   detail::kKindTable<SCInst##class_>.is},
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"   // single inheritance without virtual functions
// The order of the rows matters: MatchAttributes takes the first eight for the bytes that lie
// together at the front of the vector ALU class.
constexpr SCInstField kInstFields[] = {
#include "sc/core/inst_fields.def"
};
#pragma GCC diagnostic pop
#undef SC_INST_FIELD
const uint32_t kInstFieldCount = sizeof kInstFields / sizeof kInstFields[0];

// By which fields instructions of each kind match, as rules ask all the time.
struct MatchedFields {
  static constexpr uint32_t kKinds = uint32_t(SCInstKind::Count);
  // Row numbers and counts are kept in single bytes, which bounds the length of kInstFields.
  uint8_t count[kKinds] = {}, rows[kKinds][std::size(kInstFields)] = {};
  constexpr MatchedFields() {
    // Keeps the order of kInstFields within a kind, so the shared vector fields come first in its
    // list, as MatchAttributes needs.
    for (uint32_t kind = 0; kind < kKinds; ++kind)
      for (uint32_t i = 0; i < std::size(kInstFields); ++i)
        if (kInstFields[i].matchBit >= 0 && kInstFields[i].ofKind[kind]) rows[kind][count[kind]++] = i;
  }
};
static constexpr MatchedFields kMatchedFields;

int64_t SCInstField::Get(const SCInst* inst, uint32_t element) const {
  const char* p = static_cast<const char*>(In(inst)) + element * elementSize;
  // Widens the element by its sign or with zeros. Sizes other than 1 and 2 are read as 4 bytes.
  switch (elementSize) {
    case 1:
      return isSigned ? int64_t(*reinterpret_cast<const int8_t*>(p)) : *reinterpret_cast<const uint8_t*>(p);
    case 2:
      return isSigned ? int64_t(*reinterpret_cast<const int16_t*>(p)) : *reinterpret_cast<const uint16_t*>(p);
    default:
      return isSigned ? int64_t(*reinterpret_cast<const int32_t*>(p)) : *reinterpret_cast<const uint32_t*>(p);
  }
}

void SCInstField::Set(SCInst* inst, int64_t value, uint32_t element) const {
  // Stores the low bytes of the value, which takes a little-endian host: 0x1234 written to a
  // 1-byte field leaves 0x34. Higher bits are dropped without notice.
  memcpy(const_cast<char*>(static_cast<const char*>(In(inst))) + element * elementSize, &value, elementSize);
}

// Tells whether this instruction has the flags and fields that the rule asks for. A bit set in
// masks means that a difference there is ignored.
bool SCInst::MatchAttributes(const SCInst* rule, const SCMatchMasks& masks) const {
  uint32_t different = (flags ^ rule->flags) & ~masks.flags;
  if (different & SCFlagSetUp) return false;
  // This flag counts for float results only, and differences in flags other than these two are not
  // looked at.
  if ((different & SCFlagReplacement) && row().dstType == SCTypeFloat) return false;

  // What all vector operations have lies together in front, and is nearly always the same.
  constexpr uint32_t kShared = 8;
  static_assert(kInstFields[kShared - 1].offset + 1 - kInstFields[0].offset == kShared);
  // If the opcode and all eight bytes agree, the first eight fields are skipped. The opcode must
  // agree as well, since it decides which modes count. This relies on those fields coming first in
  // the list of each vector kind.
  const bool isSame = opcode == rule->opcode && IsVectorAlu() &&
                      !memcmp(&AsVectorAlu()->clamp, &rule->AsVectorAlu()->clamp, kShared);
  for (uint32_t i = isSame ? kShared : 0; i < kMatchedFields.count[uint32_t(kind)]; ++i) {
    const SCInstField& field = kInstFields[kMatchedFields.rows[uint32_t(kind)][i]];
    // The rule may be of another class; fields that it lacks can't be compared.
    if (!field.IsOf(rule)) continue;
    uint32_t bit = field.matchBit;
    if (IsVectorAlu()) {
      // Modes count only where the opcode has them.
      if (bit == 6 && !row().usesRoundMode) continue;
      if (bit == 58 && !row().usesIeeeMode) continue;
      if (bit == 5 && field.count == 1) {
        if (masks.fields >> bit & 1) continue;
        // Denormal modes are sets, so they need not be equal: the instruction's mode has to cover
        // the rule's. If just one of the two opcodes uses the mode, there is no match.
        const SCTargetInfo* target = compiler()->targetInfo;
        bool uses = target->IsSpecialFlagOpcode(opcode);
        if (uses != target->IsSpecialFlagOpcode(rule->opcode)) return false;
        if (uses && !DenormModeAllows(rule->AsVectorAlu()->denormMode, AsVectorAlu()->denormMode))
          return false;
        continue;
      }
    }
    // With two offsets, the field of bit 12 goes by mask bit 13 instead, and the field of bit 14
    // is compared in that form only.
    if (IsDataShare() && bit == 12 && HasTwoOffsets()) bit = 13;
    if (IsDataShare() && bit == 14 && !HasTwoOffsets()) continue;
    if (!(masks.fields >> bit & 1) && !field.Equal(this, rule)) return false;
  }
  return true;
}

// ---- Visitor ------------------------------------------------------------------------------------------

void SCInst::Accept(SCInstVisitor* visitor) {
  // The classes have no virtual functions, so a switch over the kind finds the visitor's method.
  // The casts hold because CreateWithId picks the class by the same kind. A kind without a class
  // is passed over.
  switch (kind) {
#define SC_INST_KIND(number, name, ...) \
  case SCInstKind::name: return visitor->Visit##name(static_cast<SCInst##name*>(this));
#include "sc/core/inst_kinds.def"
#undef SC_INST_KIND
    default: break;
  }
}

}  // namespace sc
