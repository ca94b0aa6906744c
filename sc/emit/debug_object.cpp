/*
 * Packs rows of code address and line into a small 32-bit ELF object with a DWARF line table,
 * built in memory. WriteDebugObject feeds the differences between rows to DWARFDebugLine, closes
 * the table, then adds the abbreviation and unit sections through which a debugger finds it. Each
 * section grows in its own StreamBuffer in the caller's arena, since headers need sizes that are
 * known late. The section table is computed from those sizes, so no section may change between
 * that and the final appending.
 */
#include "sc/emit/debug_object.h"

#include <initializer_list>

namespace sc {
namespace {

// Little-endian, whatever the host is.
class StreamBuffer {
 public:
  explicit StreamBuffer(Arena* arena) : bytes(arena) {}
  void Put(uint64_t value, uint32_t size) {
    for (uint32_t i = 0; i < size; ++i) bytes.PushBack(uint8_t(value >> 8 * i));
  }
  void Overwrite(uint32_t at, uint32_t value) {
    for (uint32_t i = 0; i < 4; ++i) bytes[at + i] = uint8_t(value >> 8 * i);
  }
  void PutUnsigned(uint64_t value) {   // LEB128: seven bits a byte, the lowest first
    for (; value >= 0x80; value >>= 7) bytes.PushBack(uint8_t(value) | 0x80);
    bytes.PushBack(uint8_t(value));
  }
  // Bit 6 of the last byte is the sign, so the loop stops at -64 to 63, not at 127: 64 becomes C0
  // 00, and -65 becomes BF 7F.
  void PutSigned(int64_t value) {
    for (; value < -64 || value > 63; value >>= 7) bytes.PushBack(uint8_t(value) | 0x80);
    bytes.PushBack(value & 0x7F);
  }
  // The closing null is written too; readers find the end of a name by it.
  void PutText(const char* text) {
    do bytes.PushBack(*text);
    while (*text++);
  }
  void Append(const Vector<uint8_t>& other) {
    for (uint8_t byte : other) bytes.PushBack(byte);
  }
  uint32_t size() const { return bytes.size(); }
  Vector<uint8_t> bytes;
};

// ---- The line table: a program for a machine that knows an address and a line
class DWARFDebugLine {
 public:
  explicit DWARFDebugLine(Arena* arena) : stream(arena) {
    stream.Put(0, 4);              // length, written at the end; so the header's
    stream.Put(2, 2);
    stream.Put(0, 4);
    // Put keeps the lowest byte, so -5 goes out as FB, which readers take as signed.
    for (uint32_t value : {1u, 1u, uint32_t(kLineBase), kLineRange, kOpcodeBase}) stream.Put(value, 1);
    // One operand count for each opcode below kOpcodeBase, hence twelve: the two must change
    // together.
    for (uint32_t operands : {0, 1, 1, 1, 1, 0, 0, 0, 1, 0, 0, 1}) stream.Put(operands, 1);
    stream.PutText("<no directory>");
    stream.Put(0, 1);
    stream.PutText("<shader>");
    for (uint32_t value : {1, 0, 0}) stream.PutUnsigned(value);   // directory, time, length
    stream.Put(0, 1);
    headerEnd_ = stream.size();
  }

  // Another row, by the differences to the last one. One byte does for small ones.
  void AddRow(int64_t line, uint64_t address) {
    // A step of -5 to 8 lines gives 0 to 13. Anything lower wraps to a huge number, so one
    // comparison catches both ends.
    uint64_t t = uint64_t(line - kLineBase);
    const bool isFar = t >= kLineRange;
    if (isFar) {
      stream.Put(AdvanceLine, 1);
      stream.PutSigned(line);
      // AdvanceLine has moved the line already; what is left is a step of 0 lines.
      line = 0, t = -kLineBase;
    }
    if (!line && !address) return stream.Put(Copy, 1);
    // From here on, t is the one-byte opcode for this line step with no address step; each byte of
    // address adds kLineRange. 4 lines and 8 bytes: 9 + 13 + 14 * 8 = 134.
    t += kOpcodeBase;
    // The bound keeps the products below from wrapping for huge addresses.
    if (address <= kMostAddress + 255) {
      if (t + kLineRange * address <= 255) return stream.Put(t + kLineRange * address, 1);
      if (address >= kMostAddress && t + kLineRange * (address - kMostAddress) <= 255) {
        // Adds 17 to the address without making a row. 0 lines and 20 bytes: 18 + 14 * 20 is too
        // much for a byte, but 18 + 14 * 3 = 60 fits behind this opcode.
        stream.Put(AdvanceByMost, 1);
        return stream.Put(t + kLineRange * (address - kMostAddress), 1);
      }
    }
    stream.Put(AdvanceAddress, 1);
    stream.PutUnsigned(address);
    stream.Put(isFar ? uint64_t(Copy) : t, 1);
  }

  // To be called once, after the last row: it ends the sequence behind the code and fills in both
  // lengths.
  void End(uint64_t address) {
    if (address == kMostAddress) {
      stream.Put(AdvanceByMost, 1);
    } else {
      stream.Put(AdvanceAddress, 1);
      stream.PutUnsigned(address);
    }
    for (uint32_t byte : {0, 1, 1}) stream.Put(byte, 1);
    stream.Overwrite(0, stream.size() - 4);
    // The header's length stands at byte 6 and counts from behind itself, from byte 10.
    stream.Overwrite(6, headerEnd_ - 10);
  }

  StreamBuffer stream;

 private:
  enum Opcode { Copy = 1, AdvanceAddress = 2, AdvanceLine = 3, AdvanceByMost = 8 };
  static constexpr int32_t kLineBase = -5;
  static constexpr uint32_t kLineRange = 14, kOpcodeBase = 13, kMostAddress = (255 - kOpcodeBase) / kLineRange;
  uint32_t headerEnd_;
};

}  // namespace

Vector<uint8_t> WriteDebugObject(Arena* arena, const Vector<SCDebugRow>& rows, uint32_t codeBytes) {
  DWARFDebugLine lines(arena);
  SCDebugRow last = {0, 1};
  for (const SCDebugRow& row : rows) {
    lines.AddRow(int64_t(row.line) - last.line, row.address - last.address);
    last = row;
  }
  lines.End(codeBytes - last.address);

  StreamBuffer abbreviations(arena), unit(arena);
  // One kind of entry: a unit without children, whose line table is an offset of four bytes.
  for (uint32_t byte : {1, 0x11, 0, 0x10, 6, 0, 0, 0}) abbreviations.Put(byte, 1);
  // 2 + 4 + 1 + 1 + 4: version, abbreviation offset, address size, entry code, line table offset.
  unit.Put(12, 4);                 // bytes that follow
  unit.Put(2, 2);
  unit.Put(0, 4);
  unit.Put(8, 1);                  // bytes of an address
  unit.Put(1, 1);
  unit.Put(0, 4);

  constexpr uint32_t kHeader = 52, kSectionHeader = 40, kData = 1, kStrings = 3;
  StreamBuffer names(arena), table(arena), object(arena);
  struct {
    const char* name;
    uint32_t type;
    const StreamBuffer* data;
  } const sections[] = {{"", 0, nullptr},
                        {".debug_abbrev", kData, &abbreviations},
                        {".debug_info", kData, &unit},
                        {".debug_line", kData, &lines.stream},
                        {".shstrtab", kStrings, &names}};
  constexpr uint32_t kSections = sizeof sections / sizeof *sections;
  uint32_t nameOffsets[kSections];
  // A loop of its own, because the names are a section too: their size must be final before the
  // next loop reads it.
  for (uint32_t i = 0; i < kSections; ++i) nameOffsets[i] = names.size(), names.PutText(sections[i].name);
  uint32_t offset = kHeader;
  for (uint32_t i = 0; i < kSections; ++i) {
    const uint32_t size = sections[i].data ? sections[i].data->size() : 0;
    // Ten fields of four bytes make up kSectionHeader. Offsets assume that the data follows the
    // header without gaps, in the order of this list.
    for (uint32_t field : {nameOffsets[i], sections[i].type, 0u, 0u, offset, size, 0u, 0u, 0u, 0u}) table.Put(field, 4);
    offset += size;
  }
  // The + 0 makes the letters ints; a braced list in a loop needs a single type.
  for (uint32_t byte : {0x7F, 'E' + 0, 'L' + 0, 'F' + 0, 1, 1, 1}) object.Put(byte, 1);
  object.Put(0, 8), object.Put(0, 1);
  object.Put(1, 2);                // to be linked
  object.Put(0x3FD, 2);
  object.Put(1, 4);
  object.Put(0, 8);
  // Where the section table will start, rounded up to four bytes: data that ends at 301 puts it at
  // 304. The padding before the table is appended must arrive at the same place.
  object.Put((offset + 3) & ~3u, 4);
  object.Put(0, 4);
  // The last field is the index of the section with the names, which therefore has to stay last in
  // the list.
  for (uint32_t field : {kHeader, 0u, 0u, kSectionHeader, kSections, kSections - 1}) object.Put(field, 2);
  for (const auto& section : sections)
    if (section.data) object.Append(section.data->bytes);
  while (object.size() % 4) object.Put(0xAB, 1);
  object.Append(table.bytes);
  return object.bytes;
}

}  // namespace sc
