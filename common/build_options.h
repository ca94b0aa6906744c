// Build options: the table of all options (options.def), the record that a parse fills, and the parser.
//
// A compile parses its option text into the binary's BuildOptions; every phase then reads plain fields:
//
//     if (options.values.dumpFlags & DUMP_IL) write(options.dumpFileName(".il"), text);
//     if (options.isGiven(Option::unrollThreshold)) ...
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "vtc.h"

enum class OptionType : uint8_t { Bool, Int, Uint, String, Char };

enum OptionFlag : uint32_t {
  OPT_VALUE = 0x40,           // needs a value
  OPT_NOVALUE = 0x80,         // takes none; with neither bit the value is optional
  OPT_F_FORM = 0x100,         // spelled -fNAME, or -fno-NAME for the value 0
  OPT_M_FORM = 0x200,         // spelled -mNAME, or -mno-NAME for the value 0
  OPT_STORED = 0x400,         // the value lands in OptionValues
  OPT_TO_FRONTEND = 0x800,    // the option's text is handed on to the front end
  OPT_LINK = 0x1000,          // accepted by a link
  OPT_LIBRARY_LINK = 0x2000,  // accepted by a link that creates a library
  OPT_JOINED = 0x4000,        // the value may follow the name directly
  OPT_EQUALS = 0x8000,        // ... an equals sign
  OPT_SPACED = 0x10000,       // ... blanks
  OPT_INTERNAL = 0x20000,     // accepted, not listed by the help
  OPT_RETIRED = 0x40000,      // without INTERNAL: refused
  OPT_ALIAS = 0x80000,        // sets other options
};

// One enumerator a row: its place in the table and its bit in BuildOptions::givenOptions.
enum class Option : uint8_t {
#define VTC_OPTION(field, ...) field,
#define VTC_IGNORED(field, ...) ignored_##field,
#include "common/options.def"
  count
};

constexpr uint32_t kNoField = ~0u;

struct OptionDescriptor {
  const char* name;
  const char* alternate;
  OptionType type;
  uint32_t flags;
  int64_t defaultValue, minimum, maximum;
  const char* defaultText;
  const char* help;
  uint32_t valueOffset;  // of its field in OptionValues; kNoField when it has none
};

extern const OptionDescriptor kOptions[unsigned(Option::count)];

// One field a row. Text values live in BuildOptions::ownedBuffers or in the table.
struct OptionValues {
  using bool_ = bool;
  using int_ = int32_t;
  using uint_ = uint32_t;
  using string_ = const char*;
  using char_ = char;
#define VTC_OPTION(field, name, alternate, type, ...) type##_ field{};
#include "common/options.def"
#undef VTC_OPTION
};

enum DumpFlag : uint32_t {
  DUMP_SOURCE = 0x1,        // ".cl", the source behind a header with its options
  DUMP_PREPROCESSED = 0x2,  // ".i"
  DUMP_ASSEMBLY = 0x4,      // ".s"
  DUMP_OBJECT = 0x8,        // ".o", and ".elf" for loaded images
  DUMP_DLL = 0x10,          // ".dll"
  DUMP_IL = 0x20,           // "_KERNEL.il"
  DUMP_ISA = 0x40,          // "_KERNEL.isa"
  DUMP_CODEGEN = 0x800,     // ".il"
  DUMP_DEBUGIL = 0x1000,    // ".debugil", with line numbers
};

// What one parse fills; the next one starts from a fresh record.
struct ParsedOptions {
  std::string optionText;
  OptionValues values;
  std::string frontEndOptions;            // for the front end's command line; each piece after a blank
  std::vector<std::string> frontEndArgs;  // the same in the words of the build options
  std::string llvmOptions;                // the values of -Wb, , each after a blank
  std::vector<const char*> llvmArgv;      // "llvmOptCodegen" and the words of llvmOptions; empty when none
  uint32_t workGroupSize[3] = {~0u, ~0u, ~0u};  // -wgs; all ones until given
  uint32_t givenOptions[(unsigned(Option::count) + 31) / 32] = {};
  std::string messages;                               // why the parse failed, or the help text
  std::vector<std::unique_ptr<char[]>> ownedBuffers;  // the texts that values and llvmArgv point to

  bool isGiven(Option option) const {
    return givenOptions[unsigned(option) / 32] >> unsigned(option) % 32 & 1;
  }
  void setGiven(Option option);
};

// The options of one binary: see buildOptionsOf.
struct BuildOptions : ParsedOptions {
  static constexpr uint32_t maxPathLength = 260;  // the longest name of a dump file

  uint32_t buildId = 0;
  uint32_t binaryOptionWord = 0;  // BinaryOptions::optionWord of the binary
  uint32_t targetFamilyId = 0;    // of the binary's chip
  bool madeTargetText = false;    // the back end's input is new, made by this very compile
  bool readsSpir = false;         // what this compile starts from, as its type says
  const char* spirForm = nullptr; // what it ends with, as the front end calls it: "spir" or "spirbc"
  bool storesIlBinary = false;    // it ends with the kernels' IL tokens, beside their machine code
  std::string dumpDirectory;      // with its final separator, or empty
  std::string dumpBaseName;
  std::string debugSourcePath;  // source kept on disk for x86 debugging

  // dump-prefix, the build id and the target's name, joined by underscores.
  void setDumpBase(const char* targetName);
  std::string dumpFileName(const char* suffix) const;
};

// The record of a binary. When there is none yet, one is made with the binary's callbacks, a fresh build id
// and the values of an empty text. Throws std::bad_alloc.
BuildOptions& buildOptionsOf(BinaryHandle* binary);
void freeBuildOptions(BinaryHandle* binary);

// False: the reason is in options.messages.
bool parseBuildOptions(const char* text, ParsedOptions& options, bool linkMode);
std::string optionHelp();
