// Reader of encoded shader images: the form in which older program binaries hold a kernel's machine code.
//
// It is a small ELF file with one encoding a chip, each a range of the file:
//
//     ELF header | program headers | encoding A: notes, .text, .data, .symtab | encoding B: … | names
//
// A dictionary among the program headers lists the encodings; a note segment or section belongs to the
// encoding whose range holds its first byte. Notes are typed: 1 holds the registers to set, {key, value}.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

struct ScImageConstant {
  uint32_t index;
  uint32_t kind;  // 3: float, 2: integer, 1: boolean
  uint32_t values[4];
};

struct ScImageSymbol {
  std::string_view name;
  uint32_t value;
  uint32_t section;
};

constexpr unsigned kScImageNoteTypes = 18;

// Views point into the image, which its owner keeps.
struct ScImageEncoding {
  uint32_t machine, type;  // type 4: a compute shader
  uint32_t rangeOffset, rangeSize;
  std::string_view notes[kScImageNoteTypes];  // by type, from 1; empty: there is none
  std::string_view code;
  std::vector<ScImageConstant> constants;
  std::vector<ScImageSymbol> symbols;

  struct KeyValue {
    uint32_t key, value;
  };
  std::vector<KeyValue> keyValues() const;
};

struct ScImageReader {
  std::vector<ScImageEncoding> encodings;
};

// Replaces what the reader held. False, and no encodings: not such an image, or a damaged one.
bool scImageParse(ScImageReader& reader, std::string_view image);
