/*
 * Takes apart an ELF image and fills one record for each encoding that its dictionary lists.
 * scImageParse puts the image behind a checked reader; readEncodings then checks the file header,
 * collects the dictionary's entries, and gives each encoding the note segments and sections that
 * start in its range. Notes are read before sections, because they name the constants whose values
 * ".data" holds. A range outside the image, or too much reading in all, throws Damaged, which
 * scImageParse catches, and then no encoding is kept.
 */
#include "gpu_backend/sc_image.h"

#include <elf.h>

#include <algorithm>
#include <cstring>

namespace {

// Compared with the first 9 bytes of the file; the rest of the identification isn't looked at.
constexpr unsigned char kIdentification[] = {0x7F,        'E',        'L', 'F', ELFCLASS32,
                                             ELFDATA2LSB, EV_CURRENT, 100, 1};
constexpr uint16_t kMachine = 125;
constexpr uint32_t kDictionarySegment = 0x70000002;

struct DictionaryEntry {
  uint32_t machine, type, offset, size, flags;
};

struct Damaged {};

// Checked access to the image. A damaged one can name the same bytes again and again, so there is also an
// end to how much is read.
class Image {
 public:
  // Each byte can be read 64 times on average before the budget ends; range and string both draw
  // on it.
  explicit Image(std::string_view bytes) : bytes(bytes), budget(uint64_t(bytes.size()) * 64) {}

  std::string_view range(uint32_t offset, uint32_t size) {
    // Subtracting instead of adding leaves no sum that could overflow: in an image of 100 bytes,
    // offset 90 with size 20 fails, as 20 > 10.
    if (offset > bytes.size() || size > bytes.size() - offset || size > budget) throw Damaged();
    budget -= size;
    return bytes.substr(offset, size);
  }
  template <class Record>
  Record record(uint32_t offset) {
    Record record;
    memcpy(&record, range(offset, sizeof record).data(), sizeof record);
    return record;
  }
  // An offset behind the table gives an empty name, and a string without its zero byte ends with
  // the table.
  std::string_view string(std::string_view table, uint32_t offset) {
    if (offset >= table.size()) return {};
    table.remove_prefix(offset);
    table = table.substr(0, table.find('\0'));
    if (table.size() > budget) throw Damaged();
    budget -= table.size();
    return table;
  }

 private:
  const std::string_view bytes;
  uint64_t budget;
};

// The records of a table; bytes after the last whole one don't count.
template <class Record>
std::vector<Record> recordsOf(std::string_view table) {
  std::vector<Record> records(table.size() / sizeof(Record));
  if (!records.empty()) memcpy(records.data(), table.data(), records.size() * sizeof(Record));
  return records;
}

// Which notes list constants, in the order of the constants, and where the values of each lie in ".data".
struct ConstantKind {
  uint32_t note, kind;
  uint32_t registers, firstSlot, words;
};
// Slots have 16 bytes: floats start at slot 0, integers at 256 and booleans at 288, so integer 2
// lies at byte (256 + 2) × 16 = 4128.
constexpr ConstantKind kConstantKinds[] = {{5, 3, 256, 0, 4}, {6, 2, 32, 256, 4}, {7, 1, 32, 288, 1}};
constexpr size_t kSlotSize = 16, kMostValues = 256;

void readNotes(ScImageEncoding& encoding, std::string_view segment) {
  std::string_view found[kScImageNoteTypes];
  while (segment.size() >= sizeof(Elf32_Nhdr)) {
    Elf32_Nhdr note;
    memcpy(&note, segment.data(), sizeof note);
    segment.remove_prefix(sizeof note);
    if (note.n_namesz > segment.size() || note.n_descsz > segment.size() - note.n_namesz) throw Damaged();
    // A type that comes twice in a segment keeps the last note; types from 18 on are passed over.
    if (note.n_type < kScImageNoteTypes) found[note.n_type] = segment.substr(note.n_namesz, note.n_descsz);
    segment.remove_prefix(note.n_namesz + note.n_descsz);
  }
  // Types missing here keep what an earlier segment gave. The test is for a null view, so a note
  // that is there but empty still replaces the older one.
  for (unsigned type = 1; type < kScImageNoteTypes; ++type)
    if (found[type].data()) encoding.notes[type] = found[type];
  // Each segment replaces the constants, also by none.
  encoding.constants.clear();
  for (const ConstantKind& row : kConstantKinds)
    for (const auto& element : recordsOf<ScImageEncoding::KeyValue>(found[row.note]))
      encoding.constants.push_back({element.key, row.kind, {}});
}

// Fills in at most the first 256 constants. An index past its kind's registers leaves the zeros,
// as does the part of a boolean behind its one word. A ".data" too short for a value rejects the
// whole image.
void readConstantValues(ScImageEncoding& encoding, std::string_view data) {
  const size_t count = std::min(encoding.constants.size(), kMostValues);
  for (size_t i = 0; i < count; ++i) {
    ScImageConstant& constant = encoding.constants[i];
    for (const ConstantKind& row : kConstantKinds) {
      if (row.kind != constant.kind || constant.index >= row.registers) continue;
      const size_t at = (row.firstSlot + constant.index) * kSlotSize, size = row.words * sizeof(uint32_t);
      if (at + size > data.size()) throw Damaged();
      memcpy(constant.values, data.data() + at, size);
    }
  }
}

void readEncodings(std::vector<ScImageEncoding>& encodings, Image& image) {
  const Elf32_Ehdr header = image.record<Elf32_Ehdr>(0);
  if (memcmp(header.e_ident, kIdentification, sizeof kIdentification) || header.e_type != ET_EXEC ||
      header.e_machine != kMachine || !header.e_phoff || !header.e_shoff)
    return;
  const auto segments =
      recordsOf<Elf32_Phdr>(image.range(header.e_phoff, header.e_phnum * sizeof(Elf32_Phdr)));
  const auto sections =
      recordsOf<Elf32_Shdr>(image.range(header.e_shoff, header.e_shnum * sizeof(Elf32_Shdr)));
  auto bytesOf = [&](uint32_t section) {
    return section < sections.size() ? image.range(sections[section].sh_offset, sections[section].sh_size)
                                     : std::string_view();
  };
  const std::string_view names = bytesOf(header.e_shstrndx);

  for (const Elf32_Phdr& segment : segments) {
    if (segment.p_type != kDictionarySegment) continue;
    for (const DictionaryEntry& entry :
         recordsOf<DictionaryEntry>(image.range(segment.p_offset, segment.p_filesz)))
      encodings.push_back({entry.machine, entry.type, entry.offset, entry.size});
  }

  for (ScImageEncoding& encoding : encodings) {
    auto holds = [&](uint32_t offset) {
      return offset >= encoding.rangeOffset && offset - encoding.rangeOffset < encoding.rangeSize;
    };
    // The results aren't used: the two calls only charge the budget, so that many encodings times
    // many headers end in Damaged rather than in endless work.
    image.range(header.e_phoff, header.e_phnum * sizeof(Elf32_Phdr));  // each encoding looks at all headers
    image.range(header.e_shoff, header.e_shnum * sizeof(Elf32_Shdr));
    for (const Elf32_Phdr& segment : segments)
      if (segment.p_type == PT_NOTE && holds(segment.p_offset))
        readNotes(encoding, image.range(segment.p_offset, segment.p_filesz));
    for (const Elf32_Shdr& section : sections) {
      if (!holds(section.sh_offset)) continue;
      const std::string_view name = image.string(names, section.sh_name);
      if (name == ".text") {
        encoding.code = image.range(section.sh_offset, section.sh_size);
      } else if (name == ".data") {
        readConstantValues(encoding, image.range(section.sh_offset, section.sh_size));
      } else if (name == ".symtab") {
        const std::string_view symbolNames = bytesOf(section.sh_link);
        encoding.symbols.clear();
        for (const Elf32_Sym& symbol : recordsOf<Elf32_Sym>(image.range(section.sh_offset, section.sh_size)))
          encoding.symbols.push_back(
              {image.string(symbolNames, symbol.st_name), symbol.st_value, symbol.st_shndx});
        // After this, encoding.symbols[i] is entry i + 1 of the ELF table.
        if (!encoding.symbols.empty()) encoding.symbols.erase(encoding.symbols.begin());  // the null symbol
      }
    }
  }
}

}  // namespace

std::vector<ScImageEncoding::KeyValue> ScImageEncoding::keyValues() const {
  return recordsOf<KeyValue>(notes[1]);
}

bool scImageParse(ScImageReader& reader, std::string_view image) {
  reader.encodings.clear();
  try {
    Image checked(image);
    readEncodings(reader.encodings, checked);
  } catch (const Damaged&) {
    // Encodings read before the damage showed are dropped too.
    reader.encodings.clear();
  }
  return !reader.encodings.empty();
}
