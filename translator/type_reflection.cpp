// The stream: "TYPE", then blocks. Each block defines how its records are packed: a number has as many bits as the
// largest one needs, and literals have none.
//
//     8   the number of types
//     10  names of members and enumerators     11  names of types      12  names of kernels
//     14  members and enumerators              15  types               16  for each kernel: the types of its arguments
#include "translator/type_reflection.h"

#include <algorithm>
#include <memory>

#include <llvm/Bitstream/BitstreamReader.h>
#include <llvm/Bitstream/BitstreamWriter.h>
#include <llvm/Support/MathExtras.h>

#include "frontend/base/settings.h"
#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/type.h"
#include "frontend/nesting.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"

using namespace fe;

namespace {

// Collects the types that kernels take as arguments into numbered records, and turns that table
// into an LLVM bitstream, back again, or into text. openKernel and addKernelArgument feed
// reflectType, which numbers a type and lets fillRecord describe it, recursing into elements and
// members. finish then sorts and renumbers the records, corrects the references between them and
// names those still without a name. write puts counts and names ahead of the records that refer to
// them, because read checks references as it goes.
enum : unsigned {
  STRUCT,
  ARRAY,
  POINTER,
  BITFIELD,
  TYPEDEF,
  ENUM,
  UNION,
  VOID = 11,
  CHAR = 17,
  HALF = 25,
  FLOAT,
  DOUBLE
};

// From 28 on: vectors of the last eleven, with 2, 3, 4, 8 and 16 elements.
const char* const kTypeKinds[] = {"struct",    "array",     "pointer",   "bitfield", "typedef",  "enum",   "union",
                                  "image2d_t", "image3d_t", "sampler_t", "event_t",  "void",     "bool",   "size_t",
                                  "ptrdiff_t", "intptr_t",  "uintptr_t", "char",     "uchar",    "short",  "ushort",
                                  "int",       "uint",      "long",      "ulong",    "half",     "float",  "double"};
// 28 rows less 17 leave eleven scalars, char to double. Vector kinds follow in groups of eleven, a
// group for each size: 28 is char2, 39 is char3.
constexpr unsigned kScalars = std::size(kTypeKinds) - CHAR, kVectorSizes[] = {2, 3, 4, 8, 16};

// Undoes the numbering that fillRecord gives to vectors. For 59, 59 - 28 = 31; 31 / 11 = 2 picks
// the size 4 and 31 % 11 = 9 picks row 17 + 9 = 26, hence "float4". Kinds past 82 give "?", so a
// number from a stream can't index outside the tables.
std::string nameOfKind(unsigned kind) {
  if (kind < std::size(kTypeKinds)) return kTypeKinds[kind];
  const unsigned vector = kind - std::size(kTypeKinds);
  if (vector / kScalars >= std::size(kVectorSizes)) return "?";
  return kTypeKinds[CHAR + vector % kScalars] + std::to_string(kVectorSizes[vector / kScalars]);
}

constexpr std::pair<unsigned, const char*> kFlags[] = {{0x1, "P"},    {0x2, "L"},   {0x4, "G"},  {0x8, "C"},
                                                       {0x10, "c"},   {0x20, "m"},  {0x40, "v"}, {0x80, "r"},
                                                       {0x400, "RW"}, {0x800, "RF"}};

// Flags 0x14 give "$G$c", in the order of the rows above; no known flag gives "$D".
std::string flagText(unsigned flags) {
  std::string text;
  for (const auto& [flag, letter] : kFlags)
    if (flags & flag) text += std::string("$") + letter;
  return text.empty() ? "$D" : text;
}

// Decides which records finish moves to the end of the table. A pointer to a structure or a
// typedef of one isn't among them.
bool isComposite(const TypeRecord& record) {
  return record.kind == STRUCT || record.kind == ARRAY || record.kind == ENUM || record.kind == UNION;
}

// What is stored of a record beside what all have.
enum RecordClass : unsigned { PLAIN_VOID, PLAIN, WITH_ELEMENT, WITH_FIELDS };
// write picks the packing by this class, and readTypeRecord demands that a record's code agrees
// with it, so the codes are part of the format.
RecordClass classOf(unsigned kind) {
  switch (kind) {
    case VOID: return PLAIN_VOID;
    case ARRAY: case POINTER: case TYPEDEF: return WITH_ELEMENT;
    case STRUCT: case ENUM: case UNION: return WITH_FIELDS;
    default: return PLAIN;
  }
}

// Serves for the elements of vectors, too. VOID is the answer for whatever has no row, and
// fillRecord takes it as a sign that there is no vector kind.
unsigned scalarKind(const il_type* type) {
  // Several integer kinds share a row: the first two are both char, and the last two repeat long
  // and ulong.
  static const unsigned kIntegers[] = {17, 17, 18, 19, 20, 21, 22, 23, 24, 23, 24};  // by integer_kind
  type = skip_typerefs(type);
  if (type->kind == tk_integer) return type->integer_kind < std::size(kIntegers) ? kIntegers[type->integer_kind] : VOID;
  if (type->kind == tk_float) return type->float_kind == fk_half ? HALF : type->float_kind == fk_float ? FLOAT : DOUBLE;
  return VOID;
}

}  // namespace

// --- Recording

T2lTypeReflection::T2lTypeReflection() : enabled_(opt.type_reflection) {}

// Interning the name is enough to list a kernel: write goes through the names, so one without
// arguments still gets its record.
void T2lTypeReflection::openKernel(const std::string& kernelName) {
  if (enabled_) table_.kernelNames.intern(kernelName);
}

// Call it in the order of the arguments, since the position in the list is all that tells which
// argument a type belongs to.
void T2lTypeReflection::addKernelArgument(const std::string& kernelName, const il_type* type) {
  if (enabled_) table_.kernelArgTypes[table_.kernelNames.intern(kernelName)].push_back(reflectType(type));
}

// Gives the number of a type's record and creates the record at the first meeting. Later meetings
// raise the use count, by which finish sorts.
unsigned T2lTypeReflection::reflectType(const il_type* type) {
  while (type->kind == tk_typeref) {
    const il_type* base = type->referenced_type;
    // Looks through typerefs that are unnamed and unqualified, and through named decltypes of a
    // vector type. The others stop the loop and get a record of their own.
    if (type->name ? !type->is_decltype || !is_vector_type(base) : type->qualifiers != 0) break;
    type = base;
  }
  // The number is entered before the record is filled, so a structure with a pointer to itself
  // finds its own number on the way down instead of recursing without end.
  const auto [known, isNew] = recordOfType_.try_emplace(type, unsigned(table_.records.size()) + 1);
  // Copied out of the map, because fillRecord may add types, and a DenseMap that grows invalidates
  // its iterators.
  const unsigned number = known->second;
  if (!isNew) {
    ++useCounts_[number - 1];
    return number;
  }
  table_.records.emplace_back();
  useCounts_.push_back(1);
  fillRecord(number, type);
  return number;
}

// Returns the field's number, from 1 on. The type starts as 0, and fillRecord sets it later for
// members. A missing name is interned too, so nameId is at least 1, as read demands.
unsigned T2lTypeReflection::addField(const char* name, unsigned value) {
  table_.fields.push_back({table_.fieldNames.intern(name ? name : ""), 0, value});
  return unsigned(table_.fields.size());
}

// Further records may move this one.
void T2lTypeReflection::fillRecord(unsigned number, const il_type* type) {
  nesting_level guard;
  const auto record = [&]() -> TypeRecord& { return table_.records[number - 1]; };
  const char* name = type->has_external_name ? type->alt_name : type->name;
  // Without a usable name nameId stays 0, and typeRecordName builds one at the end.
  if (name && !type->prints_as_unnamed) record().nameId = table_.typeNames.intern(name);
  // Scalars and vectors are named after their kind, which replaces the front end's name.
  const auto setKind = [&](unsigned kind) {
    record().kind = kind;
    record().nameId = table_.typeNames.intern(nameOfKind(kind));
  };
  // The element's number is worked out before the record is looked up: reflecting can enlarge the
  // table and would leave an earlier reference dangling.
  const auto setElement = [&](const il_type* element) {
    const unsigned of = reflectType(element);
    record().element = of;
  };
  // A typedef takes the size and alignment of the type behind it.
  const il_type* object = skip_typerefs(type);
  record().sizeBits = unsigned(object->size * 8);
  record().alignBits = object->alignment * 8u;

  switch (type->kind) {
    case tk_integer:
      if (!type->is_enum) return setKind(scalarKind(type));
      record().kind = ENUM;
      // Enumerators bring in no further types, so their fields lie in a row without a second pass.
      // Values are cut to unsigned: -1 is kept as 4294967295.
      for (const il_constant* e = type->enumerators; e; e = e->next) {
        const unsigned field = addField(e->name, unsigned(e->integer_value));
        if (!record().fieldCount++) record().firstField = field;
      }
      return;
    case tk_float: return setKind(scalarKind(type));
    case tk_void: return setKind(VOID);
    // The kind stays at its default, 11 for void; the name tells the two apart.
    case tk_routine: record().nameId = table_.typeNames.intern("__unsupportedtype"); return;
    case tk_pointer: record().kind = POINTER; return setElement(type->pointed_type);
    case tk_array: record().kind = ARRAY; return setElement(type->element_type);
    case tk_vector: {
      // For four floats count points to place 2, so the kind is 26 + 11 * 3 = 59. A length outside
      // kVectorSizes falls back to the element's kind, while sizeBits stays that of the vector.
      const auto count = std::find(std::begin(kVectorSizes), std::end(kVectorSizes), type->element_count);
      const unsigned scalar = scalarKind(type->element_type);
      const bool isVector = scalar != VOID && count != std::end(kVectorSizes);
      return setKind(isVector ? scalar + kScalars * unsigned(count - kVectorSizes + 1) : scalar);
    }
    case tk_class: case tk_struct: case tk_union: {
      record().kind = type->kind == tk_union ? UNION : STRUCT;
      // Members are entered in one go before their types are reflected, because a nested structure
      // adds its own fields meanwhile. With two members outside and three inside, the outer ones
      // are 1 and 2, the inner ones 3 to 5. In a single loop they would mix, and firstField with
      // fieldCount couldn't describe the range.
      const unsigned first = unsigned(table_.fields.size());
      for (const il_field* f = type->first_field; f; f = f->next) addField(f->name, unsigned(f->offset));
      record().fieldCount = unsigned(table_.fields.size()) - first;
      // An empty structure keeps 0, which readTypeRecord accepts together with a count of 0.
      if (record().fieldCount) record().firstField = first + 1;
      unsigned place = first;
      for (const il_field* f = type->first_field; f; f = f->next) {
        // Typedefs and qualifiers of the member itself are dropped; those behind a pointer remain.
        // The number goes into a local first because reflecting may move table_.fields.
        const unsigned of = reflectType(skip_typerefs(f->type));
        table_.fields[place++].type = of;
      }
      return;
    }
    case tk_typeref: {
      // Codes 1, 2 and 3 give the flags for "$G", "$C" and "$L"; the others give none.
      static const unsigned kSpaces[] = {0, 0x4, 0x8, 0x2, 0, 0, 0, 0};  // by address_space_code
      const type_qualifier_set q = type->qualifiers;
      record().kind = TYPEDEF;
      record().flags = kSpaces[address_space_of(q)] | (q & tq_const ? 0x10 : 0) | (q & tq_volatile ? 0x40 : 0) |
                       (q & tq_restrict ? 0x80 : 0);
      return setElement(type->referenced_type);
    }
    default: return;
  }
}

// --- Order and names

unsigned T2lTypeReflection::typeRecordName(unsigned number) {
  const TypeRecord record = table_.records[number - 1];
  if (record.nameId) return record.nameId;
  std::string name;
  if (record.element) name = table_.typeNames.texts()[typeRecordName(record.element) - 1];
  if (record.kind == ARRAY) name += "[]";
  else if (record.kind == POINTER) name += "*";
  else if (record.kind == TYPEDEF) name += flagText(record.flags);
  else name = "__unnamedtype_" + std::to_string(unnamed_++);
  return table_.records[number - 1].nameId = table_.typeNames.intern(name);
}

// Call it once, after the last argument: it moves the table out, and useCounts_ and recordOfType_
// keep the old numbers.
TypeTable T2lTypeReflection::finish() {
  std::vector<unsigned> order(table_.records.size());    // the old numbers in their new order
  for (unsigned i = 0; i < order.size(); ++i) order[i] = i + 1;
  // A stable sort leaves types with equal counts in the order in which they were met.
  std::stable_sort(order.begin(), order.end(),
                   [&](unsigned a, unsigned b) { return useCounts_[a - 1] > useCounts_[b - 1]; });
  const auto staysInFront = [&](unsigned number) { return !isComposite(table_.records[number - 1]); };
  // Two places move towards each other and swap a composite type in front with another one at the
  // back. From S a b, with S a structure, comes b a S, so a swap also changes the order among the
  // rest.
  for (size_t front = 0, back = order.size();;) {
    while (front < back && staysInFront(order[front])) ++front;
    while (front < back && !staysInFront(order[back - 1])) --back;
    if (front == back) break;
    std::swap(order[front++], order[--back]);
  }

  // Place 0 stays 0, so that "none" survives the renumbering in elements and in the fields of
  // enumerators.
  std::vector<unsigned> numbers(order.size() + 1);       // by the old ones
  std::vector<TypeRecord> records;
  for (unsigned i = 0; i < order.size(); ++i) {
    numbers[order[i]] = i + 1;
    records.push_back(table_.records[order[i] - 1]);
  }
  // Elements, fields and arguments are the places that hold type numbers; a new place would have
  // to be translated here as well.
  for (TypeRecord& record : records) record.element = numbers[record.element];
  for (FieldRecord& field : table_.fields) field.type = numbers[field.type];
  for (auto& [kernel, types] : table_.kernelArgTypes)
    for (unsigned& type : types) type = numbers[type];
  table_.records = std::move(records);
  // Naming comes last because typeRecordName follows the new numbers in table_.records.
  for (unsigned i = 0; i < order.size(); ++i) typeRecordName(i + 1);
  return std::move(table_);
}

// --- The stream

namespace {

// LLVM keeps the block numbers below 8 for itself.
enum Block : unsigned { HEADER = 8, FIELD_NAMES = 10, TYPE_NAMES, KERNEL_NAMES, FIELDS = 14, RECORDS, KERNELS };

using Operand = llvm::BitCodeAbbrevOp;
// A largest number of 4 gives 2 + 1 = 3 bits. For 0 the field has no bits and is read back as 0.
Operand number(size_t largest) { return Operand(Operand::Fixed, largest ? llvm::Log2_64(largest) + 1 : 0); }
// Groups of eight bits, seven of them for the value: 32 fits in one group, 300 takes two.
const Operand kVariable(Operand::VBR, 8);

class StreamWriter {
 public:
  StreamWriter() : writer_(buffer_) {
    for (const char c : {'T', 'Y', 'P', 'E'}) writer_.Emit(c, 8);
  }

  // A block with records that are packed in one way.
  template <class Write> void block(Block id, std::initializer_list<Operand> packing, const Write& write) {
    // Packings are numbered in 4 bits. LLVM uses 0 to 3 itself, so the first one that a block
    // defines is 4, the default of record().
    writer_.EnterSubblock(id, 4);
    if (packing.size()) define(0, packing);
    write();
    writer_.ExitBlock();
  }
  // Holds until the block ends, so call it within block(). The code becomes a literal and takes no
  // bits in a record.
  unsigned define(unsigned code, std::initializer_list<Operand> packing) {
    auto abbreviation = std::make_shared<llvm::BitCodeAbbrev>();
    abbreviation->Add(Operand(code));
    for (const Operand& operand : packing) abbreviation->Add(operand);
    return writer_.EmitAbbrev(std::move(abbreviation));
  }
  void record(unsigned code, const std::vector<unsigned>& operands, unsigned abbreviation = 4) {
    writer_.EmitRecord(code, operands, abbreviation);
  }
  void strings(Block id, const StringTable& table) {
    if (table.texts().empty()) return;
    block(id, {number(table.texts().size()), Operand(Operand::Array), Operand(Operand::Fixed, 8)}, [&] {
      unsigned place = 0;
      for (const std::string& text : table.texts()) {
        std::vector<unsigned> operands{++place};
        // Through uint8_t, because a negative char would widen to a number that doesn't fit in 8
        // bits.
        for (const char c : text) operands.push_back(uint8_t(c));
        record(0, operands);
      }
    });
  }
  std::string text() const { return {buffer_.data(), buffer_.size()}; }

 private:
  // Declared before writer_, which refers to it from its construction on.
  llvm::SmallVector<char, 0> buffer_;
  llvm::BitstreamWriter writer_;
};

}  // namespace

std::string TypeTable::write() const {
  StreamWriter out;
  // The 0 at the end means that the record has no packing. read sizes its records by this count,
  // so the block comes first.
  out.block(HEADER, {}, [&] { out.record(0, {unsigned(records.size())}, 0); });
  out.strings(FIELD_NAMES, fieldNames);
  out.strings(TYPE_NAMES, typeNames);
  out.strings(KERNEL_NAMES, kernelNames);
  const Operand aRecord = number(records.size()), aField = number(fields.size());
  if (!fields.empty())
    out.block(FIELDS, {aField, number(fieldNames.texts().size()), aRecord, kVariable}, [&] {
      unsigned place = 0;
      for (const FieldRecord& f : fields) out.record(0, {++place, f.nameId, f.type, f.value});
    });
  if (!records.empty())
    out.block(RECORDS, {}, [&] {
      const Operand name = number(typeNames.texts().size()), attributes = number(0);
      const Operand &v = kVariable;
      // In the order of RecordClass, which indexes them below.
      const unsigned packings[] = {out.define(PLAIN_VOID, {name, v, v, v, v, attributes}),
                                   out.define(PLAIN, {name, v, v, v, v, attributes}),
                                   out.define(WITH_ELEMENT, {name, v, v, v, v, attributes, aRecord}),
                                   out.define(WITH_FIELDS, {name, v, v, v, v, attributes, aField, v})};
      for (const TypeRecord& r : records) {
        const RecordClass recordClass = classOf(r.kind);
        std::vector<unsigned> operands{r.nameId, r.kind, r.sizeBits, r.alignBits, r.flags, r.attrListId};
        if (recordClass == WITH_ELEMENT) operands.push_back(r.element);
        if (recordClass == WITH_FIELDS) operands.insert(operands.end(), {r.firstField, r.fieldCount});
        out.record(recordClass, operands, packings[recordClass]);
      }
    });
  const size_t kernels = kernelNames.texts().size();
  // 4 types would need 3 bits and get 8; 300 types get 9. The minimum also keeps the width from
  // being 0 when no kernel has arguments, since isSoundPacking refuses array elements without
  // bits.
  const Operand aType(Operand::Fixed, std::max<uint64_t>(8, aRecord.getEncodingData()));
  if (kernels)
    out.block(KERNELS, {number(kernels), Operand(Operand::Array), aType}, [&] {
      // A kernel without arguments is written with its number alone, because read refuses a gap in
      // the numbers.
      for (unsigned k = 1; k <= kernels; ++k) {
        std::vector<unsigned> operands{k};
        const auto types = kernelArgTypes.find(k);
        if (types != kernelArgTypes.end()) operands.insert(operands.end(), types->second.begin(), types->second.end());
        out.record(0, operands);
      }
    });
  return out.text();
}

// --- Reading it

bool TypeTable::readTypeRecord(unsigned recordClass, llvm::ArrayRef<uint64_t> operands, TypeRecord& record) const {
  static const size_t kOperands[] = {6, 6, 7, 8};        // by class
  if (recordClass >= std::size(kOperands) || operands.size() != kOperands[recordClass]) return false;
  record = {unsigned(operands[0]), unsigned(operands[1]), unsigned(operands[2]),
            unsigned(operands[3]), unsigned(operands[4]), unsigned(operands[5])};
  if (operands[0] > typeNames.texts().size() || classOf(record.kind) != recordClass) return false;
  if (recordClass == WITH_ELEMENT) {
    record.element = unsigned(operands[6]);
    // The element may come later in the table: records has had its full size since the header.
    return operands[6] && operands[6] <= records.size();
  }
  if (recordClass == WITH_FIELDS) {
    record.firstField = unsigned(operands[6]);
    record.fieldCount = unsigned(operands[7]);
    if (!operands[6]) return !operands[7];
    // Subtracting avoids a sum that could overflow. With 5 fields and a first one of 4, the count
    // may be at most 5 - 4 + 1 = 2.
    return operands[6] <= fields.size() && operands[7] <= fields.size() - operands[6] + 1;
  }
  return true;
}

// LLVM ends the process when it meets a packing that makes no sense.
static bool isSoundPacking(llvm::BitstreamCursor cursor) {
  // The cursor is a copy, so looking ahead leaves the caller's place alone.
  const auto read = [&](unsigned bits) { return llvm::expectedToOptional(cursor.Read(bits)).getValueOr(0); };
  const auto readVariable = [&](unsigned bits) { return llvm::expectedToOptional(cursor.ReadVBR(bits)).getValueOr(0); };
  const unsigned count = readVariable(5);
  bool isSound = count != 0, isElement = false;
  for (unsigned i = 0; i < count && isSound; ++i) {
    if (cursor.AtEndOfStream()) return false;
    // A literal is accepted in front alone, and one has to be there, as the other branches demand
    // that i isn't 0.
    if (read(1)) {
      isSound = i == 0 && readVariable(8) < 4;           // the record's code
      continue;
    }
    const auto encoding = Operand::Encoding(read(3));
    if (encoding == Operand::Array) {
      // An array is the last operand but one; the packing of its elements follows.
      isSound = i && i + 2 == count;
      isElement = true;
      continue;
    }
    const unsigned width = encoding == Operand::Fixed || encoding == Operand::VBR ? readVariable(5) : ~0u;
    // LLVM takes at most 32 bits here. It turns a width of 0 into a literal 0, which will do for a
    // plain field but not for the elements of an array.
    isSound = i && width <= 32 && width >= isElement;
  }
  return isSound;
}

// On a problem the table keeps what was read up to there, so the caller has to drop it.
std::string TypeTable::read(llvm::StringRef stream) {
  if (!stream.consume_front("TYPE") || stream.size() % 4) return "this is no table of types";
  llvm::BitstreamCursor cursor(stream);
  const auto problem = [](llvm::Error error) { return llvm::toString(std::move(error)); };
  unsigned block = 0, packings = 0;    // 0: between blocks; how many packings the block has defined
  size_t next = 0;                     // the record of the block that comes next
  llvm::SmallVector<uint64_t, 64> operands;
  while (block || !cursor.AtEndOfStream()) {
    // The flag hands definitions of packings to this loop, so that isSoundPacking sees them before
    // LLVM reads them.
    llvm::Expected<llvm::BitstreamEntry> entry = cursor.advance(llvm::BitstreamCursor::AF_DontAutoprocessAbbrevs);
    if (!entry) return problem(entry.takeError());
    if (entry->Kind == llvm::BitstreamEntry::EndBlock && block) {
      block = 0;
      continue;
    }
    // Blocks don't nest: one inside another ends up at "a block is damaged", as does an end
    // without a block.
    if (entry->Kind == llvm::BitstreamEntry::SubBlock && !block) {
      if (llvm::Error error = cursor.EnterSubBlock(entry->ID)) return problem(std::move(error));
      block = entry->ID;
      packings = next = 0;
      continue;
    }
    if (entry->Kind != llvm::BitstreamEntry::Record || !block) return "a block is damaged";
    if (entry->ID == llvm::bitc::DEFINE_ABBREV) {
      if (!isSoundPacking(cursor)) return "records are packed in an unknown way";
      if (llvm::Error error = cursor.ReadAbbrevRecord()) return problem(std::move(error));
      ++packings;
      continue;
    }
    // LLVM would end the process here, too. With two packings 4 and 5 are accepted, as is 3, an
    // unpacked record; 6 is refused.
    if (entry->ID >= llvm::bitc::FIRST_APPLICATION_ABBREV + packings) return "a record is packed in an unknown way";
    operands.clear();
    llvm::Expected<unsigned> code = cursor.readRecord(entry->ID, operands);
    if (!code) return problem(code.takeError());

    ++next;
    const auto text = [&] { return std::string(operands.begin() + 1, operands.end()); };
    // In these two blocks the first operand is the number of types or of a name, not the record's
    // own.
    const bool isNumbered = block != HEADER && block != RECORDS;
    if (operands.empty() || (isNumbered && operands[0] != next)) return "a record is out of order";
    bool isSound = true;
    switch (block) {
      case HEADER:
        isSound = operands[0] <= stream.size();          // each has a byte at least
        if (isSound) records.resize(operands[0]);
        break;
      // A text that occurs twice gives its earlier number instead of next and is refused.
      case FIELD_NAMES: isSound = fieldNames.intern(text()) == next; break;
      case TYPE_NAMES: isSound = typeNames.intern(text()) == next; break;
      case KERNEL_NAMES: isSound = kernelNames.intern(text()) == next; break;
      case FIELDS:
        isSound = operands.size() == 4 && operands[1] && operands[1] <= fieldNames.texts().size() &&
                  operands[2] <= records.size();
        if (isSound) fields.push_back({unsigned(operands[1]), unsigned(operands[2]), unsigned(operands[3])});
        break;
      case RECORDS: isSound = next <= records.size() && readTypeRecord(*code, operands, records[next - 1]); break;
      case KERNELS:
        for (size_t i = 1; i < operands.size(); ++i) isSound &= operands[i] && operands[i] <= records.size();
        isSound &= next <= kernelNames.texts().size();
        // A kernel without arguments gets an empty list, so text() shows it after reading.
        if (isSound) kernelArgTypes[unsigned(next)].assign(operands.begin() + 1, operands.end());
        break;
      default: return "a block is unknown";
    }
    if (!isSound) return "a record of block " + std::to_string(block) + " is damaged";
  }
  return "";
}

// With an int of four bytes, the second type of the header's example comes out as "2 int$G:
// typedef of 3 $G, 32 bits aligned to 32".
std::string TypeTable::text() const {
  std::string out;
  const auto name = [](const StringTable& table, unsigned number) {
    return number ? table.texts()[number - 1] : std::string("<unnamed>");
  };
  for (size_t i = 0; i < records.size(); ++i) {
    const TypeRecord& r = records[i];
    out += std::to_string(i + 1) + " " + name(typeNames, r.nameId) + ": " + nameOfKind(r.kind);
    if (r.element) out += " of " + std::to_string(r.element);
    if (r.flags) out += " " + flagText(r.flags);
    out += ", " + std::to_string(r.sizeBits) + " bits aligned to " + std::to_string(r.alignBits) + "\n";
    for (unsigned f = 0; f < r.fieldCount; ++f) {
      const FieldRecord& field = fields[r.firstField - 1 + f];
      out += "  " + name(fieldNames, field.nameId) + (r.kind == ENUM ? " = " : " at ") + std::to_string(field.value);
      out += field.type ? ": " + std::to_string(field.type) + "\n" : "\n";
    }
  }
  for (const auto& [kernel, types] : kernelArgTypes) {
    out += name(kernelNames, kernel) + ":";
    for (const unsigned type : types) out += " " + std::to_string(type);
    out += "\n";
  }
  return out;
}
