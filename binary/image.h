// Where everything of a program binary lies in its file:
//
//     ELF header | sections in order, each aligned | section headers
//
// The headers and symbols have their 64-bit form here, whatever class the file has.
#pragma once

#include <gelf.h>

#include "binary/binary_container.h"

struct ImageLayout {
  // Numbers the container's sections and places its buffers.
  explicit ImageLayout(BinaryContainer& container);

  GElf_Ehdr header{};
  std::vector<GElf_Shdr> sections;  // the null section first
  std::vector<GElf_Sym> symbols;    // the null entry first
  std::string sectionNames, symbolNames;
  size_t symbolTable;  // its section
  size_t size;         // of the file
};
