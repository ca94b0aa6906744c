// Writes encoded shader images as older compilers stored them.
#pragma once

#include <elf.h>

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

struct TestEncoding {
  uint32_t machine, type;
  std::vector<std::pair<uint32_t, uint32_t>> keyValues;
  std::string code;
};

// Every encoding: one note segment (keys and values, a float and a boolean constant) and the sections
// ".text", ".data" and ".symtab" (one symbol, "main").
inline std::string makeScImage(const std::vector<TestEncoding>& encodings) {
  auto bytes = [](const auto& record) { return std::string(reinterpret_cast<const char*>(&record), sizeof record); };
  // Names are given by their offset in this string: 1 for .text, 7 for .data, 13 for .symtab and
  // 21 for main. A change here has to be carried to the calls of section and to the symbol.
  const std::string names("\0.text\0.data\0.symtab\0main\0", 27);
  // Leaves room for the header, which can be written only at the end, when the places of the
  // tables are known.
  std::string image(sizeof(Elf32_Ehdr), 0), dictionary;
  const uint32_t namesAt = image.size();
  image += names;
  // The first segment is kept free for the dictionary, whose place and size are known after the
  // last encoding.
  std::vector<Elf32_Phdr> segments(1);
  std::vector<Elf32_Shdr> sections = {{0, SHT_STRTAB, 0, 0, namesAt, uint32_t(names.size())}};
  for (const TestEncoding& encoding : encodings) {
    const uint32_t start = image.size();
    auto note = [&](uint32_t type, const std::string& data) {
      // The name takes eight bytes and the data are whole words, so no padding is needed between
      // notes.
      image += bytes(Elf32_Nhdr{8, uint32_t(data.size()), type}) + std::string("a name.\0", 8) + data;
    };
    auto section = [&](uint32_t name, const std::string& data, uint32_t link = 0) {
      sections.push_back({name, SHT_PROGBITS, 0, 0, uint32_t(image.size()), uint32_t(data.size()), link});
      image += data;
    };
    std::string pairs;
    for (auto& pair : encoding.keyValues) pairs += bytes(pair.first) + bytes(pair.second);
    note(1, pairs);
    // The boolean constant 2 comes before the float constant 1, so that a reader has to sort them.
    note(7, bytes(uint64_t(2)));
    note(5, bytes(uint64_t(1)));
    segments.push_back({PT_NOTE, start, 0, 0, uint32_t(image.size()) - start});
    section(1, encoding.code);
    std::string data((288 + 32) * 16, 0);
    // Each 16-byte slot begins with the low byte of its number. Booleans follow 288 other slots,
    // so boolean 2 is slot 290 and reads 290 - 256 = 34.
    for (uint32_t i = 0; i < data.size() / 16; ++i) data[i * 16] = char(i);
    section(7, data);
    section(13, std::string(16, 0) + bytes(Elf32_Sym{21, 77, 0, 0, 0, 5}), 0);
    dictionary += bytes(encoding.machine) + bytes(encoding.type) + bytes(start) +
                  bytes(uint32_t(image.size()) - start) + bytes(uint32_t(0));
  }
  // The size takes in the three letters behind the records, so it is no multiple of a record's 20
  // bytes.
  segments[0] = {0x70000002, uint32_t(image.size()), 0, 0, uint32_t(dictionary.size()) + 3};
  image += dictionary + "end";

  Elf32_Ehdr header = {{0x7F, 'E', 'L', 'F', 1, 1, 1, 100, 1}, ET_EXEC, 125, 1};
  header.e_phoff = image.size();
  header.e_phnum = segments.size();
  for (const auto& segment : segments) image += bytes(segment);
  header.e_shoff = image.size();
  header.e_shnum = sections.size();
  for (const auto& section : sections) image += bytes(section);
  return image.replace(0, sizeof header, bytes(header));
}
