// Where user data lies, and the code that reads it.
//
// The driver fills a few scalar registers before the program starts. An element lies there itself, or in a table that a
// register pair points to:
//
//     s[0:3]  constant buffer 1            one buffer: its descriptor
//     s[4:5]  ─▶ table of UAVs: 0, 1, 2 …  forty buffers: the address of the table, and a load for each use
//
// A client can give the layout itself. Then it is followed, and an element that it lacks is an error, if the finished
// code reads it: what a compile told of its layout leaves out what only dead code asks for.
#include <algorithm>

#include "sc/core/build.h"
#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/target/shader_interface.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// The client's classes of user data.
struct ElementClass {
  // Several classes share a kind and differ in code: Resource comes with 1 (itself), 12 (behind a
  // pointer), 30 (behind two) and 43. Kind says where an element is filed, code how it is read.
  SCElementKind kind;    // Count: not for us
  uint32_t code;
};
// The client's number is the position in the table: class 0 gives {Resource, 1}, class 17 gives
// {Resource, 12}. Numbers from 40 on get kind Count, like the gaps, and Import skips them.
constexpr ElementClass ClassOf(uint32_t dataClass) {
  using K = SCElementKind;
  // The order is the client's numbering, so a gap has to stay as a row of its own; taking one out
  // would shift what follows to wrong classes.
  constexpr ElementClass kClasses[40] = {
      {K::Resource, 1},      {K::Sampler, 2},      {K::ConstBuffer, 3},       {K::VertexBuffer, 4},
      {K::Uav, 5},           {K::ConstBuffer, 6},  {K::BoolConst, 7},         {K::GdsCounterRange, 8},
      {K::GdsMemoryRange, 9}, {K::GwsBase, 10},    {K::Count, 0},             {K::Count, 0},
      {K::Count, 0},         {K::Count, 0},        {K::Count, 0},             {K::Count, 0},
      {K::FetchShader, 11},  {K::Resource, 12},    {K::InternalResource, 13}, {K::Sampler, 14},
      {K::ConstBuffer, 15},  {K::VertexBuffer, 16}, {K::StreamOutBuffer, 17}, {K::Uav, 18},
      {K::InternalGlobalTable, 19}, {K::ExtendedUserData, 29}, {K::Resource, 30}, {K::InternalResource, 31},
      {K::Uav, 32},          {K::Count, 0},        {K::LdsEsGsSize, 33},      {K::Count, 0},
      {K::GenericUserData, 35}, {K::PsoInternalTable, 36}, {K::InputControlPointCount, 37}, {K::Resource, 43},
      {K::IndexBufferBase, 44}, {K::IndexBufferFirst, 45}, {K::IndexBufferLog2Size, 46}, {K::Count, 0}};
  return dataClass < 40 ? kClasses[dataClass] : ElementClass{K::Count, 0};
}

// Codes of elements whose value is an address to load through. ExtendedUserData, code 29, is among
// them, though Import files it by id and not as the table of a kind.
constexpr bool IsPointerCode(uint32_t code) {
  return (code >= 11 && code <= 19) || (code >= 29 && code <= 32) || code == 36;
}
// Pointers have up to 64 bits, or are a descriptor; and descriptors are whole, or an address.
constexpr bool HasPossibleSize(const ElementClass& element, uint32_t dwords) {
  // Codes 1 to 5 are the descriptors themselves. Two dwords are an address, four a buffer or
  // sampler, seven or more an image or several descriptors in a row; 1, 3, 5 and 6 are refused.
  const bool isDescriptor = element.code >= 1 && element.code <= 5;
  return IsPointerCode(element.code) ? dwords <= 4 : !isDescriptor || dwords == 2 || dwords == 4 || dwords >= 7;
}
// A subset of the pointer codes: what is loaded through such a pointer is itself the way to the
// table, so TableOf loads once more.
constexpr bool IsIndirectCode(uint32_t code) { return code >= 30 && code <= 32; }

const SCElementKindRow& RowOf(SCElementKind kind) { return kElementKinds[uint32_t(kind)]; }

// Where both codes are equal, or there is no table code, the kind has one form only: its elements
// are placed as they are and can't be moved behind a pointer to make room.
bool HasTable(const SCElementKindRow& row) { return row.tableCode && row.tableCode != row.immediateCode; }

// Null counts as 0 dwords. MoveLargestToTable relies on it for its first comparison, and so passes
// over kinds that take no room.
uint32_t DwordsOf(const SCInterfaceKindDescriptor* kind) {
  uint32_t dwords = 0;
  if (kind)
    for (const SCInterfaceIdDescriptor* id : kind->ids) dwords += id->size;
  return dwords;
}

}  // namespace

// Either flag means that the layout is imported. Only the second one also brings ranges of
// descriptors, see HasRanges.
bool SCInterface::HasLayoutOfClient() const {
  return compiler->description()->launchModeFlags & (SCLaunchExternalInterface | SCLaunchExternalLogicalBinding);
}

bool SCInterface::HasRanges() const {
  return compiler->description()->launchModeFlags & SCLaunchExternalLogicalBinding;
}

// Of one element in its table.
uint32_t SCInterface::ElementDwords(SCElementKind kind) const {
  // With seven-dword images the distance between table entries shrinks too: entry 3 starts at byte
  // 84 instead of 96. Other sizes are left alone.
  const uint32_t dwords = RowOf(kind).dwords;
  const bool sevenDwords = compiler->description()->launchModeFlags & SCLaunchSevenDwordImageSrd;
  return dwords == 8 && sevenDwords ? 7 : dwords;
}

// The client may want tables of some kinds behind another pointer.
bool SCInterface::IsIndirect(SCElementKind kind) const {
  // ChooseForms forces a table for these kinds whatever room there is, as the extra pointer has
  // nothing else to lead to.
  const uint32_t flags = compiler->description()->launchModeFlags;
  switch (kind) {
    case SCElementKind::Resource: return flags & SCLaunchIndirectResource;
    case SCElementKind::InternalResource: return flags & SCLaunchIndirectIntResource;
    case SCElementKind::Uav: return flags & SCLaunchIndirectUav;
    default: return false;
  }
}

uint32_t SCInterface::PointerDwords(SCElementKind kind) const {
  // The flag makes pointers one dword, which AsAddress later completes to 64 bits. The fetch
  // shader's address keeps the size in its row.
  const bool narrow = compiler->description()->launchModeFlags & SCLaunchUserDataDwordPtr;
  return narrow && kind != SCElementKind::FetchShader ? 1 : RowOf(kind).pointerDwords;
}

// ---- What the program needs

void SCInterface::Need(SCElementKind kind, uint32_t id, uint32_t dwords) {
  // Ids come from the program, so they are bounded before a descriptor is created for one; 65535
  // is the last that passes.
  constexpr uint32_t kMostIds = 1 << 16;
  if (id >= kMostIds) compiler->FatalError(SCFatalProgram);
  SCInterfaceIdDescriptor* element = GetOrCreateIdDescriptor(kind, id);
  // Several uses of one element add up to the widest. Once it is laid out its size is fixed,
  // because registers or table space were given out for just that size. A size still 0 later
  // becomes that of a whole element in ChooseForms.
  if (!element->laidOut) element->size = std::max(element->size, dwords);
}

// Works for a kind without a single known id too: ChooseForms and Place then give room to its
// pointer alone.
void SCInterface::NeedTable(SCElementKind kind) { GetOrCreateKindDescriptor(kind)->forcedTable = true; }

// ---- The client's layout

void SCInterface::Import(const UserDataElement& element) {
  const ElementClass known = ClassOf(element.dataClass);
  // Classes that mean nothing here, and elements of no dwords, leave no trace. Past this line the
  // count is at least 1, which the division further down needs.
  if (known.kind == SCElementKind::Count || !element.count()) return;
  constexpr uint32_t kMostTableDwords = 1 << 16;
  const uint32_t room = element.table() ? kMostTableDwords : compiler->targetInfo->GetUserDataLimit();
  // The count is compared first, so that the subtraction can't wrap and a huge start can't
  // overflow a sum. With room 16 and count 4, start 12 passes and 13 fails.
  if (element.count() > room || element.start > room - element.count()) compiler->FatalError(SCFatalUserDataLayout);
  // For registers this is the absolute number, with those before a merged stage's user data
  // counted in. For tables it is the dword within the table.
  const uint32_t location = element.start + (element.table() ? 0 : compiler->targetInfo->GetMergedStageOffset());
  // Single constants are filed one by one, so that LoadConstant finds a dword without searching.
  // Id 0x200005 with count 3 is buffer 2, dwords 5, 6 and 7, in three successive locations.
  if (known.code == FloatConstantCode) {
    const uint32_t buffer = element.id >> 20, first = element.id & 0xFFFFF;
    for (uint32_t i = 0; i < element.count(); ++i) {
      SCInterfaceOffsetDescriptor* constant = GetOrCreateOffsetDescriptor(known.kind, buffer, first + i);
      constant->elementCode = known.code;
      constant->typed = constant->laidOut = true;
      constant->size = 1;
      constant->location = location + i;
      constant->parent = element.table();
    }
    return;
  }
  // Extended tables are told apart by their number, which TableWith looks up as an id. Filed as
  // the table of a kind, a second one would replace the first.
  const bool table = IsPointerCode(known.code) && known.kind != SCElementKind::ExtendedUserData;
  // A range of descriptors has a number of its own.
  const bool isWords = known.code == ConstantResourceCode;      // of a buffer: named as single constants are
  // Bits 0 to 23 are the slot, bits 24 to 30 the stride in dwords less one, with 0 for no stride.
  // Id 0x03000010 is slot 16 with a stride of 4; with count 12 that makes three descriptors, for
  // slots 16 to 18.
  const uint32_t slot = element.id & 0xFFFFFF, stride = element.id >> 24 & 127 ? (element.id >> 24 & 127) + 1 : 0;
  const bool isRange = stride && !table && !isWords && HasRanges();
  // The smaller of the two, so that a range shorter than its stride still holds one element:
  // stride 8 and count 7 give one image of seven dwords, where a plain division would give none.
  const uint32_t dwords = isRange ? std::min(stride, element.count()) : element.count();
  if (!HasPossibleSize(known, dwords)) compiler->FatalError(SCFatalUserDataLayout);
  const uint32_t id = isRange ? element.rangeId : isWords ? element.id >> 20 : slot;
  // A table belongs to the kind as a whole, anything else to one id of it. TableOf and
  // GetIdDescriptor look in these two places, so the choice here decides which loads find the
  // element.
  SCInterfaceBase* place = GetOrCreateKindDescriptor(known.kind);
  if (!table) place = GetOrCreateIdDescriptor(known.kind, id);
  place->elementCode = known.code;
  place->typed = place->laidOut = true;
  place->size = dwords;
  place->count = element.count() / place->size;
  // Numbers used by the program count from the slots, not from the range's start; LoadFrom
  // subtracts this one again. For constants given in words it is the first dword of the buffer
  // that exists.
  place->first = isRange ? slot : isWords ? element.id & 0xFFFFF : 0;
  // Bit 31 tells what the first pointer leads to: a descriptor of four dwords, or an address of
  // two. Direct pointers ignore the bit.
  place->holdsDescriptor = IsIndirectCode(known.code) && element.id >> 31;
  place->location = location;
  // 0 stands for the registers; another number is the id of the extended table that holds the
  // element.
  place->parent = element.table();
}

// A vertex program that the kernel calls has its user data from the kernel. Both leave them in their registers, all but
// the address of the code that fetches vertices, which calls replace by their own.
void SCInterface::ShareWithCalledProgram() {
  // One bit for each scalar register. Define looks at the bit of an element's first register and,
  // where it is set, marks the input value with SCFlagKeep.
  if (compiler->shaderInfo->GetBatchSize()) sharedRegisters_ = ~uint64_t(0);
  if (compiler->stage() != SCStageCS || !compiler->IsSwitchOn(Switch::BatchOfVertices)) return;
  const SCTransformShaderDesc& program = compiler->description()->transform;
  for (uint32_t i = 0; i < program.userElementCount; ++i) {
    const UserDataElement& element = program.userElements.ptr[i];
    // What lies in a table takes no register, so there is nothing to share.
    if (element.table()) continue;
    // Importing marks the element as laid out. Need then leaves its size alone, Place passes it
    // by, and PlaceInRegisters counts its registers as taken.
    Import(element);
    if (element.dataClass != kFetchShaderClass) sharedRegisters_ |= uint64_t(1) << element.start;
  }
}

// ---- Our own layout

// The first ones belong to the client, or to the second half of a merged stage.
uint32_t SCInterface::KeptRegisters() const {
  // The client's count includes the registers before the merged stage's user data, the result
  // doesn't. With a count of 12 and an offset of 8, 4 are kept; if the second half uses 6, it is
  // 6.
  const uint32_t own = compiler->description()->userDataCount, first = compiler->targetInfo->GetMergedStageOffset();
  return std::max(compiler->GetSecondHalfUserSgprs(), own > first ? own - first : 0);
}

// The client's list is one for both halves of a merged stage.
uint32_t SCInterface::MostElements() const {
  const SCShaderOutput* second = compiler->GetSecondHalf();
  const uint32_t most = compiler->description()->userElementCapacity;
  // What the second half has written to the list is gone. The subtraction stops at 0 instead of
  // wrapping to a huge number that would let everything through.
  return most - std::min(most, uint32_t(second ? second->userElementCount : 0));
}

void SCInterface::FailForRoom() const {
  // The flag is what ChooseForms reads as makesRoom: a hull or geometry stage then puts kinds that
  // can have a table behind pointers, which leaves more registers to the other half.
  if (compiler->GetSecondHalf()) compiler->retry->SetFlagAndRestart(CompileRetryState::SecondHalfHasTables, true);
  compiler->FatalError(SCFatalUserDataLayout);
}

// Beside the registers, the client may have a table for what finds no room there.
bool SCInterface::MayExtend() const {
  // One of the two flags is not enough: the list to record the elements in, its length and the
  // size of the table must be given as well, since LayOut writes there and Place checks against
  // the size.
  const SCShaderDescription* stage = compiler->description();
  return stage->launchModeFlags & (SCLaunchImmediateSupportExt | SCLaunchSrdTableSupportExt) &&
         stage->extUserElementCount && stage->extUserElements && stage->extUserDataSize;
}

// Descriptors lie there themselves if the client allows it. When they are too many, the kind that takes the most room
// gets a table of its own instead, and so on.
void SCInterface::ChooseForms() {
  // Works on sums alone and sets forcedTable; Place finds the actual registers afterwards and may
  // have to move further kinds, when the sum fits but the gaps don't.
  const SCShaderDescription* stage = compiler->description();
  // Only the flag for descriptors counts here. If just pointers may go to the extended table, its
  // size is of no help to descriptors and is left out of the room.
  const bool extends = MayExtend() && stage->launchModeFlags & SCLaunchImmediateSupportExt;
  const bool makesRoom = compiler->retry->Has(CompileRetryState::SecondHalfHasTables) &&
                         (compiler->stage() == SCStageHS || compiler->stage() == SCStageGS);
  const bool immediates = !makesRoom && (extends || stage->launchModeFlags & SCLaunchImmediateSupport);
  // The size of the extended table is given in bytes, the room is counted in dwords. Elements are
  // limited on their own, as the client's list has a fixed length.
  const uint32_t room = compiler->targetInfo->GetUserDataLimit() + (extends ? stage->extUserDataSize / 4 : 0),
                 most = MostElements() + (extends ? stage->extUserElementCount : 0);
  uint32_t needed = KeptRegisters(), elements = 0;
  for (SCInterfaceKindDescriptor* kind : kinds) {
    if (!kind) continue;
    const SCElementKind number = SCElementKind(kind->key);
    const SCElementKindRow& row = RowOf(number);
    // Has to come before DwordsOf, which would count an element without a size as nothing.
    for (SCInterfaceIdDescriptor* id : kind->ids) id->size = id->size ? id->size : ElementDwords(number);
    kind->forcedTable |= IsIndirect(number);
    // Kinds that have no table lie there themselves whatever the flags say. The others do so if
    // descriptors are allowed, no table is forced, and there is at least one id; otherwise one
    // pointer stands for the kind.
    if (!HasTable(row) || (immediates && row.immediateCode && !kind->forcedTable && !kind->ids.empty())) {
      needed += DwordsOf(kind);
      elements += kind->ids.size();
    } else {
      kind->forcedTable = true;
      needed += PointerDwords(number);
      ++elements;
    }
  }
  // Each round forces one more table, so the loop ends. If nothing is left to move it stops with
  // the sum still too high, and Place then finds that it doesn't fit.
  while (needed > room || elements > most) {
    const SCInterfaceKindDescriptor* moved = MoveLargestToTable();
    if (!moved) break;
    // The differences may be negative and wrap, but the unsigned sums come out right: three images
    // of 8 dwords behind a pointer of 2 change needed by 2 - 24 and elements by 1 - 3.
    needed += PointerDwords(SCElementKind(moved->key)) - DwordsOf(moved);
    elements += 1 - moved->ids.size();
  }
}

// Marks the kind and returns it, or null if no kind is left that has both a table to go to and
// room to give back. Of equal ones the first in kinds is taken.
const SCInterfaceKindDescriptor* SCInterface::MoveLargestToTable() {
  SCInterfaceKindDescriptor* largest = nullptr;
  for (SCInterfaceKindDescriptor* kind : kinds)
    if (kind && !kind->forcedTable && HasTable(RowOf(SCElementKind(kind->key))) && DwordsOf(kind) > DwordsOf(largest))
      largest = kind;
  if (largest) largest->forcedTable = true;
  return largest;
}

void SCInterface::Place() {
  const SCShaderDescription* stage = compiler->description();
  Vector<Placed> elements(compiler->passArena());
  auto add = [&](SCInterfaceBase* element, SCElementKind kind, bool isPointer) {
    const uint32_t flags = stage->launchModeFlags;
    // Kinds without a table have nowhere else to go and need no permission. For the rest the
    // client's flags decide, separately for pointers and for descriptors.
    const bool mayLieInRegisters = !HasTable(RowOf(kind)) || kind == SCElementKind::InternalGlobalTable ||
                                   flags & (isPointer ? SCLaunchSrdTableSupport : SCLaunchImmediateSupport);
    const bool mayExtend = flags & (isPointer ? SCLaunchSrdTableSupportExt : SCLaunchImmediateSupportExt);
    // Fixed kinds are kept out of the extended table even if the client allows it.
    elements.PushBack({element, mayLieInRegisters, mayExtend && !RowOf(kind).fixed});
  };
  for (SCInterfaceKindDescriptor* kind : kinds) {
    if (!kind) continue;
    const SCElementKind number = SCElementKind(kind->key);
    if (kind->forcedTable) {
      // Already placed by the called program's list; a second place would contradict it.
      if (kind->laidOut) continue;
      kind->elementCode = IsIndirect(number) ? RowOf(number).indirectCode : RowOf(number).tableCode;
      kind->size = PointerDwords(number);
      add(kind, number, IsPointerCode(RowOf(number).tableCode));
    } else {
      for (SCInterfaceIdDescriptor* id : kind->ids) {
        if (id->laidOut) continue;
        id->elementCode = RowOf(number).immediateCode;
        add(id, number, false);
      }
    }
  }
  // The first attempt does without the extended table, whose pointer would cost registers too.
  if (PlaceInRegisters(elements, false)) return;
  // A failed attempt has changed no location, so starting over with one more forced table is
  // enough. The recursion ends when MoveLargestToTable has nothing left.
  if (!MayExtend()) return MoveLargestToTable() ? Place() : FailForRoom();     // there is room, but in pieces
  SCInterfaceIdDescriptor* table = GetOrCreateIdDescriptor(SCElementKind::ExtendedUserData, kExtendedTable);
  table->elementCode = RowOf(SCElementKind::ExtendedUserData).immediateCode;
  table->size = PointerDwords(SCElementKind::ExtendedUserData);
  // The pointer to the extended table must itself lie in registers, since nothing else leads to
  // the table. It is therefore not allowed to extend.
  elements.PushBack({table, true, false});
  if (!PlaceInRegisters(elements, true)) FailForRoom();
  uint32_t end = 0;
  // What got no register is packed into the table in list order, without gaps. Here the location
  // is a dword of the table, and the parent tells LoadValue to go through it.
  for (const Placed& placed : elements) {
    SCInterfaceBase* element = placed.element;
    if (element->laidOut) continue;
    element->location = end;
    element->parent = kExtendedTable;
    element->typed = element->laidOut = true;
    end += element->size;
  }
  // The size is in bytes, the end in dwords: a table of 64 bytes has room for 16.
  if (end > stage->extUserDataSize / 4) compiler->FatalError(SCFatalUserDataLayout);
}

// The largest first, each aligned to its size; small ones fill the gaps. False: they don't fit, and nothing has a place.
// With a table beside the registers, what can lie there comes last, and only as far as there is room.
bool SCInterface::PlaceInRegisters(const Vector<Placed>& elements, bool extends) {
  const uint32_t limit = compiler->targetInfo->GetUserDataLimit();
  const uint32_t first = compiler->targetInfo->GetMergedStageOffset();
  Vector<uint8_t> taken(compiler->passArena());
  taken.Resize(limit);
  // Registers are numbered from the first one of user data here, so KeptRegisters needs no offset.
  // It can exceed the limit, hence the minimum.
  std::fill_n(taken.begin(), std::min(KeptRegisters(), limit), 1);
  auto take = [&](const SCInterfaceBase* element) {      // the called program's
    if (element->laidOut) std::fill_n(&taken[element->location], element->size * element->count, 1);
  };
  for (const SCInterfaceKindDescriptor* kind : kinds) {
    if (!kind) continue;
    take(kind);
    for (const SCInterfaceIdDescriptor* id : kind->ids) {
      take(id);
      for (const SCInterfaceOffsetDescriptor* constant : id->offsets) take(constant);
    }
  }
  constexpr uint32_t kNowhere = ~0u;
  Vector<uint32_t> places(compiler->passArena());
  places.Resize(elements.size());
  std::fill(places.begin(), places.end(), kNowhere);
  uint32_t count = 0;
  // The first pass places what must have a register, the second what could also go to the table.
  // Without an extended table, everything belongs to the first.
  for (bool mayExtend : {false, true})
    for (uint32_t alignment = 4; alignment; alignment /= 2)
      for (uint32_t i = 0; i < elements.size(); ++i) {
        const uint32_t size = elements[i].element->size;
        // Sizes of 4 and more go in the round of 4, sizes 2 and 3 in that of 2, single dwords
        // last. With one register kept, sizes 1, 2 and 4 end up at 1, 2 to 3 and 4 to 7, with no
        // gap left.
        if (places[i] != kNowhere || std::min(size, 4u) < alignment) continue;
        if ((extends && elements[i].mayExtend) != mayExtend) continue;
        uint32_t start = 0;
        auto isFree = [&] {
          return std::none_of(taken.begin() + start, taken.begin() + start + size, [](bool t) { return t; });
        };
        while (start + size <= limit && !isFree()) start += alignment;
        const bool fits = elements[i].mayLieInRegisters && start + size <= limit &&
                          count < MostElements();
        // An element with no alternative ends the attempt at once. Up to here only the local lists
        // have changed, which is what lets Place try again.
        if (!fits && !mayExtend) return false;
        if (!fits) continue;
        std::fill_n(&taken[start], size, 1);
        places[i] = first + start;
        ++count;
      }
  // Locations are written only after the whole attempt has succeeded.
  for (uint32_t i = 0; i < elements.size(); ++i) {
    if (places[i] == kNowhere) continue;
    elements[i].element->location = places[i];
    elements[i].element->typed = elements[i].element->laidOut = true;
  }
  return true;
}

void SCInterface::Define(SCInterfaceBase* element, uint32_t id, SCBlock* entry) {
  // The register spans the whole range, so a range of three descriptors of 4 dwords is one value
  // of 48 bytes. LoadFrom cuts single descriptors out of it.
  element->value = Build(compiler, op::INPUT_VALUE,
                         Register{kind::Sgpr, int32_t(4 * element->size * element->count), int32_t(element->location)},
                         Set(&SCInstInternalOp0::markerKind, element->elementCode),
                         Set(&SCInstInternalOp0::markerValue, id));
  if (sharedRegisters_ >> element->location & 1) element->value->flags |= SCFlagKeep;
  entry->Append(element->value);
}

uint32_t SCInterface::LayOut(SCBlock* entry) {
  const SCShaderDescription* stage = compiler->description();
  SCWellKnownValues& known = compiler->cfg->known;
  required = HasLayoutOfClient();
  // Must come before our own layout, which has to find the called program's registers already
  // taken.
  ShareWithCalledProgram();
  if (required) {
    // A length without a list is refused before the loops below read from it.
    if ((stage->userElementCapacity && !stage->userElements) || (stage->extUserElementCount && !stage->extUserElements))
      compiler->FatalError(SCFatalUserDataLayout);
    for (uint32_t i = 0; i < stage->userElementCapacity; ++i) Import(stage->userElements.ptr[i]);
    for (uint32_t i = 0; i < stage->extUserElementCount; ++i) Import(stage->extUserElements.ptr[i]);
    known.userElementCount = stage->userElementCapacity;
    known.extUserElementCount = stage->extUserElementCount;
    compiler->cfg->userDataIsRecorded = true;
  } else {
    // The order matters: ChooseForms fills in the missing sizes and decides between tables and
    // descriptors, and Place reads both.
    ChooseForms();
    Place();
  }
  // An absolute register number, one past the last in use. Registers that are merely kept count as
  // well in our own layout, even if nothing is placed behind them.
  uint32_t end = compiler->targetInfo->GetMergedStageOffset() + (required ? 0 : KeptRegisters());
  auto define = [&](SCInterfaceBase* element, uint32_t id) {
    // The client learns here what our layout has put into the extended table, so that it can fill
    // it. With its own layout it knows already.
    if (element->laidOut && element->parent && !required) {
      // Tested before the write, as the list has just the length that the client gave.
      if (known.extUserElementCount == stage->extUserElementCount) compiler->FatalError(SCFatalUserDataLayout);
      stage->extUserElements.ptr[known.extUserElementCount++] = {uint32_t(UserDataClass(element->elementCode)), id,
                                                                 element->location,
                                                                 element->size | element->parent << 24, 0};
    }
    // Elements in tables get no input value; LoadValue loads them where they are used.
    if (!element->laidOut || element->parent) return;
    Define(element, id, entry);
    end = std::max(end, element->location + element->size * element->count);
  };
  for (SCInterfaceKindDescriptor* kind : kinds) {
    if (!kind) continue;
    define(kind, 0);
    for (SCInterfaceIdDescriptor* id : kind->ids) {
      define(id, id->key);
      // Buffer and dword are packed as Import unpacks them: dword 5 of buffer 2 is 0x200005.
      for (SCInterfaceOffsetDescriptor* constant : id->offsets) define(constant, id->key << 20 | constant->key);
    }
  }
  // Checked for both kinds of layout, and against the number of registers, without those before a
  // merged stage's user data.
  if (end - compiler->targetInfo->GetMergedStageOffset() > compiler->targetInfo->GetMostUserSgprs())
    compiler->FatalError(SCFatalUserDataLayout);
  return end;
}

// ---- Values

// From a table, of which there is an address or, if the client likes, a descriptor.
SCInst* SCInterface::LoadAt(SCInst* table, uint32_t dwords, uint32_t offset) {
  // 16 bytes are a buffer descriptor, which needs another load than an address does. The offset is
  // in bytes. The load is not yet in a block: callers append it, some after replacing its offset
  // by a register.
  const bool isDescriptor = table->GetDst()->size == 16;
  return Build(compiler, isDescriptor ? op::S_BUFFER_LOAD_DWORD : op::S_LOAD_DWORD, ScalarTemp(dwords), table, offset, 0);
}

// Pointers of 32 bits lie in one region of 4 GB. The client tells which, or it is that of the code.
SCInst* SCInterface::AsAddress(SCInst* pointer, SCBlock* block) {
  // An address of 8 bytes is complete, and a descriptor of 16 passes through unchanged for LoadAt
  // to recognise.
  if (pointer->GetDst()->size >= 8) return pointer;
  SCInst* address = Build(compiler, op::MERGE, ScalarTemp(2), pointer, compiler->description()->word(62));
  if (compiler->IsSwitchOn(Switch::AddressByGetpc)) {
    // Built once and put into the entry block, so that it comes before whatever block asks for an
    // address, and later calls can share it.
    if (!codeAddress_) {
      codeAddress_ = Build(compiler, op::S_GETPC_B64, ScalarTemp(2));
      compiler->cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(codeAddress_);
    }
    // Replaces the upper half from the description by the upper half of the program counter; the
    // lower one is still the pointer.
    address->SetSrcSubloc(1, codeAddress_->GetDst(), 4, 4, 0);
  }
  block->Append(address);
  return address;
}

// Stands for what the layout lacks. The encoder ends the compile if it gets there.
SCInst* SCInterface::Missing(uint32_t dwords) {
  SCInst* value = Build(compiler, op::INPUT_VALUE, ScalarTemp(dwords),
                        Set(&SCInstInternalOp0::markerKind, SCInstInternalOp0::Missing));
  // Placed in the entry block, so the value is defined ahead of its use in any block.
  compiler->cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(value);
  return value;
}

SCInst* SCInterface::TableWith(const SCInterfaceBase* element, SCBlock* block) {
  const SCInterfaceIdDescriptor* table = GetIdDescriptor(SCElementKind::ExtendedUserData, element->parent);
  // A table's own pointer may lie in another table, but only in one with a smaller number.
  // LoadValue and this method call each other, and the falling numbers end that: table 2 may lie
  // in table 1, and that in registers. A table that names itself gives Missing.
  const bool isThere = table && table->laidOut && table->parent < element->parent;
  return isThere ? AsAddress(LoadValue(table, block), block) : Missing(2);
}

SCInst* SCInterface::LoadValue(const SCInterfaceBase* element, SCBlock* block) {
  // In registers the value is the one that Define made, so nothing is added to the block.
  if (!element->parent) return element->value;
  SCInst* load = LoadAt(TableWith(element, block), element->size, 4 * element->location);
  block->Append(load);
  return load;
}

SCInst* SCInterface::TableOf(SCElementKind kind, SCBlock* block) {
  const SCInterfaceKindDescriptor* table = GetKindDescriptor(kind);
  // Two dwords, as callers use the result for an address.
  if (!table || !table->laidOut) return Missing(2);
  SCInst* address = AsAddress(LoadValue(table, block), block);
  if (!IsIndirectCode(table->elementCode)) return address;
  // Behind an indirect pointer stands the real address of the table or, with holdsDescriptor, a
  // buffer descriptor for it, and LoadAt then picks the matching load.
  address = LoadAt(address, table->holdsDescriptor ? 4 : 2, 0);
  block->Append(address);
  return address;
}

SCInst* SCInterface::Load(SCElementKind kind, uint32_t id, uint32_t dwords, SCBlock* block, uint32_t stride) {
  const SCInterfaceIdDescriptor* element = GetIdDescriptor(kind, id);
  // An element with its own place is read there; passing its first number makes it entry 0 of
  // itself. Otherwise the id is the position in the table of its kind.
  if (element && element->laidOut) return LoadFrom(element, {nullptr, element->first}, 0, dwords, stride, block);
  return LoadFromTable(kind, {nullptr, id}, dwords, block);
}

// The descriptor of dwords without a format, or of rows of four.
SCInst* SCInterface::BufferAt(SCInst* address, uint32_t records, SCBlock* block, uint32_t stride, bool hasRows) {
  // The second word of a buffer descriptor has the upper 16 bits of the address below and the
  // stride from bit 16 on. Masking keeps address bits out of the stride.
  SCInst* high = Build(compiler, op::S_AND_B32, ScalarTemp(), Part(address, 4, 4), 0xFFFF);
  block->Append(high);
  if (stride) {
    high = Build(compiler, op::S_OR_B32, ScalarTemp(), high, stride << 16);
    block->Append(high);
  }
  SCInst* buffer = Build(compiler, op::MERGE, ScalarTemp(4), Part(address, 0, 4), high, records,
                         SCTargetInfo::GetRawBufferFormatWord(hasRows));
  block->Append(buffer);
  return buffer;
}

SCInst* SCInterface::LoadConstant(uint32_t buffer, uint32_t dword, SCBlock* block) {
  const SCInterfaceOffsetDescriptor* constant = GetOffsetDescriptor(SCElementKind::ConstBuffer, buffer, dword);
  // Null tells the caller that the layout doesn't name this dword on its own.
  return constant ? LoadValue(constant, block) : nullptr;
}

const SCInterfaceIdDescriptor* SCInterface::ConstantsOf(uint32_t resource) const {
  const SCInterfaceIdDescriptor* element = GetIdDescriptor(SCElementKind::Resource, resource);
  // Other resources give null, and LoadFrom in turn refuses these, as their words are constants
  // and no descriptor.
  return element && element->laidOut && element->elementCode == ConstantResourceCode ? element : nullptr;
}

// Of an element in a table, or of so many dwords before it.
SCInst* SCInterface::AddressOf(const SCInterfaceBase* element, SCBlock* block, uint32_t before) {
  SCInst* table = TableWith(element, block);
  if (table->GetDst()->size == 16) {                 // a descriptor: the address has 48 bits
    SCInst* high = Build(compiler, op::S_AND_B32, ScalarTemp(), Part(table, 4, 4), 0xFFFF);
    block->Append(high);
    table = Build(compiler, op::MERGE, ScalarTemp(2), Part(table, 0, 4), high);
    block->Append(table);
  }
  // Computed in 64 bits because the result can be negative: location 4 with 16 dwords before it
  // adds -48 bytes.
  SCInst* address = Build(compiler, op::S_ADD_U64, ScalarTemp(2), table,
                          4 * (uint64_t(element->location) - before));
  block->Append(address);
  return address;
}

SCInst* SCInterface::LoadConstants(const SCInterfaceIdDescriptor* constants, SCBlock* block) {
  // The buffer starts earlier than the data, so that the program's offsets hold unchanged. With
  // first 16 and size 8 it begins 16 dwords before the element and ends after 96 bytes; dword 16
  // is then the first given one. In registers the value starts at first instead.
  const uint32_t first = constants->first;           // those before it aren't there
  return constants->parent ? BufferAt(AddressOf(constants, block, first), 4 * (first + constants->size), block)
                           : constants->value;
}

const SCInterfaceIdDescriptor* SCInterface::RowOfConstants(uint32_t buffer) const {
  const SCInterfaceIdDescriptor* id = GetIdDescriptor(SCElementKind::ConstBuffer, buffer);
  // Single constants can be indexed only as one unbroken piece that starts at a row of four
  // dwords.
  if (!compiler->IsSwitchOn(Switch::DynamicConstantBuffers) || !id || id->offsets.empty() || id->offsets[0]->key % 4)
    return nullptr;
  for (uint32_t i = 1; i < id->offsets.size(); ++i) {
    const SCInterfaceOffsetDescriptor *last = id->offsets[i - 1], *next = id->offsets[i];
    // Neighbours must follow each other both in the buffer and where they lie, and in the same
    // table or all in registers. LoadRowOfConstants relies on it and asks only the first one for
    // its place.
    if (next->key != last->key + 1 || next->location != last->location + 1 || next->parent != last->parent)
      return nullptr;
  }
  return id;
}

SCInst* SCInterface::LoadRowOfConstants(const SCInterfaceIdDescriptor* row, SCBlock* block) {
  const uint32_t dwords = row->offsets.size();
  if (row->offsets[0]->parent) return BufferAt(AddressOf(row->offsets[0], block), 4 * dwords, block);
  // Dword 0 of the result is the first constant of the row, whatever its number in the buffer.
  SCInst* all = Build(compiler, op::MERGE, ScalarTemp(dwords));
  for (uint32_t i = 0; i < dwords; ++i) all->SetSrc(i, row->offsets[i]->value->GetDst());
  block->Append(all);
  return all;
}

// ---- Ranges of descriptors, one of which is chosen

SCInst* SCInterface::LoadIndexed(SCElementKind kind, uint32_t range, const Choice& which, uint32_t dwords,
                                 SCBlock* block, uint32_t stride) {
  const bool isRange = HasRanges() && range != kNoRange;
  const SCInterfaceIdDescriptor* own = isRange ? GetIdDescriptor(kind, range) : nullptr;
  // A range that the client has placed comes first. Without one, a fixed number may still have an
  // element of its own, which Load looks for; a register can only index the table of the kind.
  if (own && own->laidOut) return LoadFrom(own, which, 0, dwords, stride, block);
  if (!which.reg && !isRange) return Load(kind, which.number, dwords, block, stride);
  return LoadFromTable(kind, which, dwords, block);
}

SCInst* SCInterface::LoadFromTable(SCElementKind kind, const Choice& which, uint32_t dwords, SCBlock* block) {
  // The distance between entries is that of whole elements, however few dwords are asked for:
  // entry 3 of eight-dword images is at byte 96, also if just four are loaded.
  const uint32_t bytes = 4 * ElementDwords(kind);
  SCInst* load = LoadAt(TableOf(kind, block), dwords, bytes * which.number);
  if (which.reg) {
    SCInst* offset = Build(compiler, op::S_MUL_I32, ScalarTemp(), which.reg, bytes);
    block->Append(offset);
    // The product takes the place of the fixed offset, so the number in which doesn't count when
    // there is a register. The load is appended after the multiplication that it reads.
    load->SetSrc(1, offset->GetDst());
  }
  block->Append(load);
  return load;
}

// Its descriptor follows the UAV's, if there is room for both.
SCInst* SCInterface::LoadCounter(uint32_t range, const Choice* which, SCBlock* block) {
  const SCInterfaceIdDescriptor* own = GetIdDescriptor(SCElementKind::Uav, range);
  if (!own || !own->laidOut) return Missing(4);
  // With eight dwords or more the counter's four start at dword 4, otherwise at 0. Without a
  // choice the first of the range is meant.
  return LoadFrom(own, which ? *which : Choice{nullptr, own->first}, own->size >= 8 ? 4 : 0, 4, 0, block);
}

// What the client knows of a range: all its descriptors, whole ones also where the range has addresses alone.
const uint32_t* SCInterface::FindKnown(const SCInterfaceIdDescriptor* range) const {
  const SCShaderDescription* stage = compiler->description();
  for (uint32_t i = 0; HasRanges() && i < stage->staticDescriptorCount; ++i) {
    const SCStaticDescriptor& known = stage->staticDescriptors.ptr[i];
    const ElementClass held = ClassOf(known.descriptorClass);
    // The id alone is not enough, since ranges of different classes can have the same one; kind
    // and code must agree too.
    if (known.id == range->key && held.kind == SCElementKind(range->kind->key) && held.code == range->elementCode)
      return known.words;
  }
  return nullptr;
}

// So many dwords of one element, from `first` on. Of an image's eight, the last one may not be there.
SCInst* SCInterface::LoadFrom(const SCInterfaceIdDescriptor* range, const Choice& which, uint32_t first,
                              uint32_t dwords, uint32_t stride, SCBlock* block) {
  auto add = [&](SCInst* inst) { return block->Append(inst), inst; };
  if (range->elementCode == ConstantResourceCode) return Missing(dwords);
  // A number below the range's first wraps to a huge place, so the one comparison with count
  // catches both ends.
  const uint32_t size = range->size, place = which.reg ? 0 : which.number - range->first;
  // Two dwords for a kind whose descriptors have at least four: just the address is there, and
  // BufferOf has to make the rest.
  const bool isAddress = size == 2 && RowOf(SCElementKind(range->kind->key)).dwords >= 4;
  const uint32_t* known = !which.reg && place < range->count ? FindKnown(range) : nullptr;
  // Known words are whole descriptors of four dwords even if the range holds addresses. The
  // minimum keeps the read within one element.
  const uint32_t whole = known && isAddress ? 4 : size, count = std::min(dwords, whole - first);
  SCInst* value;
  if (known) {
    value = Build(compiler, op::MERGE, ScalarTemp(count));
    // Known descriptors become constants and need no load. With four dwords each, place 2 uses
    // words 8 to 11.
    for (uint32_t i = 0; i < count; ++i) value->SetSrcImm(i, known[whole * place + first + i]);
    add(value);
  } else if (range->parent) {
    SCInst* table = TableWith(range, block);
    // Starts where slot 0 would lie, so that the slot number can be multiplied directly. With
    // location 10, size 4, first slot 16 and number 18, this is -216, and adding 288 gives byte
    // 72, which is dword 18. The wrapping cancels out.
    const uint32_t offset = 4 * (range->location + first - size * range->first);
    // Scalar loads have no form for seven dwords, so eight are loaded.
    value = LoadAt(table, count == 7 ? 8 : count, offset + 4 * size * which.number);
    if (which.reg) {
      SCInst* element = add(Build(compiler, op::S_MUL_I32, ScalarTemp(), which.reg, 4 * size));
      value->SetSrc(1, add(Build(compiler, op::S_ADD_U32, ScalarTemp(), element, offset))->GetDst());
    }
    add(value);
  } else if (which.reg && range->count > 1) {
    value = ChooseFromRegisters(range, which.reg, first, count, block);
  } else if (count == size && range->count == 1) {
    value = range->value;
  } else {
    // A number outside the range falls back to its first descriptor, so that the part stays within
    // the value.
    const uint32_t at = place < range->count ? size * place + first : first;
    value = add(Build(compiler, op::MERGE, ScalarTemp(count), Part(range->value, 4 * at, 4 * count)));
  }
  // Seven dwords from registers or known words are filled up to eight with a zero. Those from a
  // table have eight by now.
  if (value->GetDst()->size == 28) value = add(Build(compiler, op::MERGE, ScalarTemp(8), Part(value, 0, 4 * count), 0));
  return isAddress && !known ? BufferOf(range, value, stride, block) : value;
}

// The descriptor of what the client gives by its address. Constants come in rows.
SCInst* SCInterface::BufferOf(const SCInterfaceIdDescriptor* range, SCInst* address, uint32_t stride, SCBlock* block) {
  constexpr uint32_t kRows = 0x1000, kRowBytes = 16;
  if (SCElementKind(range->kind->key) != SCElementKind::ConstBuffer) return BufferAt(address, ~0u, block, stride);
  // The limit is 4096 rows, 64 KB. Chips differ in whether the descriptor counts bytes or rows of
  // 16: 65536 or 4096.
  const uint32_t records = compiler->targetInfo->UsesByteRecordCount() ? kRows * kRowBytes : kRows;
  return BufferAt(address, records, block, kRowBytes, true);
}

// Scalar registers are picked by comparing instead of indexing. Each dword starts as that of
// descriptor 0 and is replaced where the index equals a later number, so an index that matches
// none gets the first. Three descriptors of four dwords take 24 instructions and the merge.
SCInst* SCInterface::ChooseFromRegisters(const SCInterfaceIdDescriptor* range, SCOperand* index, uint32_t first,
                                         uint32_t dwords, SCBlock* block) {
  auto add = [&](SCInst* inst) { return block->Append(inst), inst; };
  SCInst* chosen = Build(compiler, op::MERGE, ScalarTemp(dwords));
  for (uint32_t d = 0; d < dwords; ++d) {
    SCInst* dword = add(Build(compiler, op::V_MOV_B32, VectorTemp(), Part(range->value, 4 * (first + d), 4)));
    for (uint32_t i = 1; i < range->count; ++i) {
      SCInst* isIt = add(Build(compiler, op::V_CMP_U32, MaskTemp(), range->first + i, index, CondEqual));
      dword = add(Build(compiler, op::V_CNDMASK_B32, VectorTemp(), dword,
                        Part(range->value, 4 * (range->size * i + first + d), 4), isIt));
    }
    // The selection ran in vector registers, but a descriptor must be scalar: the first active
    // lane decides for the others.
    chosen->SetSrc(d, add(Build(compiler, op::V_READFIRSTLANE_B32, ScalarTemp(), dword))->GetDst());
  }
  return add(chosen);
}

SCInst* SCInterface::LoadOwn(SCElementKind table, uint32_t dword, SCBlock* block) {
  // Offsets in the table are counted in dwords by the caller and in bytes by the load. If the
  // layout lacks the table, TableOf supplies the Missing value.
  SCInst* load = LoadAt(TableOf(table, block), 4, 4 * dword);
  block->Append(load);
  return load;
}

}  // namespace sc
