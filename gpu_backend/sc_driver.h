// What the GPU back end asks of the shader compiler, for one chip.
//
//     IL text ─ translateIlText ─▶ IL tokens ─ expandMacros ─▶ ─ compile ─▶ the output record
//     output record ─ isaBinary ─▶ ISA image, as stored          ─ loadIsa ─▶ output record
//                   ─ isaText   ─▶ listing
//
// The shader compiler itself is a table of functions (sc/interface/export_table.h), the built-in one's or
// that of an external library. A driver holds the records that it reads and fills and gives it memory; it
// compiles any number of kernels, one after the other, and its results are those of the last one.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "common/phase.h"
#include "sc/interface/export_table.h"

using IlTokens = std::vector<uint32_t>;

#define SC_OUTPUT_WORD(field) (offsetof(SCShaderOutput, field) / 4)

class ScDriver {
 public:
  virtual ~ScDriver();
  ScDriver(const ScDriver&) = delete;
  ScDriver& operator=(const ScDriver&) = delete;

  // False: failed.
  bool ilBinaryToText(const IlTokens& il, std::string& text);
  bool expandMacros(IlTokens& il);
  virtual bool compile(const IlTokens& il);
  std::string problem;  // of the last compile, a line; empty: none is known

  virtual std::string isaText();
  std::string isaBinary() const;
  virtual bool loadIsa(std::string_view image);  // false: not an image of this chip's generation
  // The options of the compile, one bit an SCOption.
  std::string_view isaMetadata() const {
    return {reinterpret_cast<const char*>(source.u32SCOptions), sizeof source.u32SCOptions};
  }

 protected:
  // A part of the output record that lies in a block of its own: behind the record in an ISA image.
  struct Block {
    unsigned addressWord;  // of the record
    unsigned countWord;    // 0: one unit
    uint32_t unit;         // bytes
    uint32_t capacity;     // bytes that there is always room for; 0: as many as there are
  };

  ScDriver(const CompilerPhase& phase, uint32_t outputSize, const std::vector<Block>& blocks);

  // With all options and records ready. Keeps a null handle: the compile then says why.
  void createCompiler();
  void setOption(SCOption option, bool value) { sc.SCSetOptionBit(source.u32SCOptions, option, value); }
  void* allocateZeroed(uint32_t size);  // null: there is no memory
  void* allocateOrFail(uint32_t size);
  // The output record's addresses have places of two words, whatever the word size.
  void* addressAt(unsigned word) const {
    return reinterpret_cast<const SCWidePointer<void>*>(&outputWords[word])->ptr;
  }
  void setAddress(unsigned word, void* address) {
    *reinterpret_cast<SCWidePointer<void>*>(&outputWords[word]) = address;
  }

  CompilerHandle* const compiler;
  const OptionValues& values;
  const ChipInfo& chip;
  const SCExportTable& sc;
  const bool clearsItself;  // the built-in shader compiler; an external one counts on clear memory
  const char* chipTag = "c";  // names the chip's generation in listings
  SC_SRCSHADER source{};
  std::vector<uint32_t> description;  // the shader description; its layout goes by generation
  std::vector<uint32_t> outputWords;
  SCShaderOutput& output;
  std::string printedText;

 private:
  struct Callbacks;
  void dropAddresses(std::vector<uint32_t>& record) const;
  void releaseResults();
  void* allocate(uint32_t size);                   // null: there is no memory
  void* keep(void* block, VtcFreeFunc freeBlock);  // null stays null
  void release(void* block);
  void* takePiece();
  void giveBack(void* block, VtcFreeFunc freeBlock);
  void freePieces();

  const std::vector<Block>& blocks;
  std::unordered_map<void*, VtcFreeFunc> memory;  // all that the shader compiler has, and what frees it; null: a piece
  static constexpr uint32_t kPiece = 16 << 10;    // bytes
  struct Piece {
    Piece* next;
  };
  Piece* pieces = nullptr;   // that wait to be asked for again
  std::vector<void*> pages;  // of which pieces are parts …
  size_t pageRest = 0;       // … and what is left of the last one
  void* handle = nullptr;
};

// False: the text has an error. Always by the built-in translator: an external shader compiler has none.
bool translateIlText(const std::string& text, IlTokens& il);

// Null: no driver for the phase's chip can be made with this shader compiler.
std::unique_ptr<ScDriver> createScDriver(const CompilerPhase& phase);
