// The IL text of a whole program, taken apart: the map of everything the GPU back end reads from it.
//
//     mdef(16383)_out(1)_in(2) … mend      ILReservedMacro   the division that every program carries
//     il_cs_2_0 … endmain                  ILMain            calls the kernel: ";$$$$$$$$$$" marks the place
//     func 1024 ;__OpenCL_foo_kernel …     ILFunction        a kernel or a function that kernels call
//     mdef(7)_out(1)_in(1) … mend          ILMacro
//     ;DEBUGSTART … ;DEBUGEND              DBGBlock          assembler directives for the DWARF sections
//     ;ARGSTART:foo … ;ARGEND:foo          MDBlock           the metadata of one function, an MDEntry a line
//     ;#DATASTART:8 … ;#DATAEND            DataBlock         constant data
//
// Code is held as lines of text ("statements"): views into the program's text, which the program keeps.
// parseZorilProgram reads the text and links it: functions get their line numbers, metadata and callees.
#pragma once

#include <cstdint>
#include <deque>
#include <iosfwd>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "binary/kernel_metadata_record.h"

class DebugSectionAssembler;
struct BuildOptions;

inline bool startsWith(std::string_view text, std::string_view prefix) {
  return text.substr(0, prefix.size()) == prefix;
}

// ---- Blocks

enum class ILNodeKind : uint8_t {
  MDBlock = 0,
  Function = 2,
  Main = 3,
  Macro = 4,
  ReservedMacro = 5,
  DBGBlock = 6,
  DataBlock = 7
};

struct ILNode {
  explicit ILNode(ILNodeKind kind) : kind(kind) {}
  virtual ~ILNode() = default;
  virtual void dump(std::ostream& out) const = 0;

  const ILNodeKind kind;
  std::string name;
};

struct ILCodeUnit : ILNode {
  using ILNode::ILNode;
  void dump(std::ostream& out) const override;

  std::vector<std::string_view> statements;
  uint32_t codeStart = 0;  // the line of the first statement in the printed program; set by the link
};

struct MDBlock;

struct ILFunction : ILCodeUnit {
  ILFunction() : ILCodeUnit(ILNodeKind::Function) {}

  uint32_t number = 0;  // what "call" names
  // Set by the link.
  bool isKernel = false;  // "__OpenCL…_kernel"
  std::vector<ILFunction*> callees;
  std::set<uint32_t> intrinsics;
  const MDBlock* metadata = nullptr;                    // the block whose ";uniqueid" is the number
  std::map<std::string, uint32_t, std::less<>> labels;  // ";.name" to its line
};

struct ILMain : ILCodeUnit {
  ILMain() : ILCodeUnit(ILNodeKind::Main) {}
};

struct ILMacro : ILCodeUnit {
  explicit ILMacro(ILNodeKind kind = ILNodeKind::Macro) : ILCodeUnit(kind) {}
  void dump(std::ostream& out) const override;

  std::string_view opening, closing;  // "mdef" and "mend" as written; the name stands between
};

struct ILReservedMacro : ILMacro {
  ILReservedMacro() : ILMacro(ILNodeKind::ReservedMacro) {}
};

struct DBGBlock : ILCodeUnit {
  DBGBlock() : ILCodeUnit(ILNodeKind::DBGBlock) {}
  void dump(std::ostream& out) const override;
};

struct DataEntry {
  uint32_t offset = 0, count = 0;  // the first two values, taken by the link
  std::string type;
  std::string_view values;  // "1:0:7": there may be millions
};

struct DataBlock : ILNode {
  DataBlock() : ILNode(ILNodeKind::DataBlock) {}
  void dump(std::ostream& out) const override;

  uint32_t number = 0;  // size in bytes
  std::vector<DataEntry> entries;
};

// ---- Metadata lines

// The fields of a line, in the order in which they are written: one list for the parser, which fills them,
// and the dump, which prints them.
struct MDFields {
  virtual ~MDFields() = default;
  virtual void word(std::string& text) = 0;      // one word
  virtual void compound(std::string& text) = 0;  // words, joined
  virtual void spaced(std::string& text) = 0;    // words, a blank between them
  virtual void rest(std::string& text) = 0;      // all that the line still holds
  virtual void number(uint32_t& value) = 0;
  virtual void numbers(std::vector<uint32_t>& values) = 0;
  virtual bool more() = 0;  // whether optional fields follow
  // The numbers of a printf line and its format, which may hold anything but a line end.
  virtual void printfFormat(std::vector<uint32_t>& values, std::string& format) = 0;
};

struct MDEntry {
  explicit MDEntry(std::string_view keyword) : keyword(keyword), name(keyword) {}
  virtual ~MDEntry() = default;
  virtual void visit(MDFields& fields) = 0;
  virtual void read(KernelMetadata& metadata) const = 0;  // adds what the line says

  const std::string_view keyword;  // ";device"
  std::string name;                // the keyword, unless the entry says otherwise
};

struct MDString : MDEntry {
  using MDEntry::MDEntry;
  void visit(MDFields& fields) override;
  void read(KernelMetadata& metadata) const override;
  std::string value;  // of an error or a warning: "code:message"
};

struct MDInteger : MDEntry {
  using MDEntry::MDEntry;
  void visit(MDFields& fields) override { fields.number(value); }
  void read(KernelMetadata& metadata) const override;
  uint32_t value = 0;
};

struct MDIntegerList : MDEntry {
  using MDEntry::MDEntry;
  void visit(MDFields& fields) override { fields.numbers(values); }
  void read(KernelMetadata& metadata) const override;
  std::vector<uint32_t> values;
};

struct MDMemory : MDEntry {
  using MDEntry::MDEntry;
  void visit(MDFields& fields) override;
  void read(KernelMetadata& metadata) const override;
  std::string memoryKind;
  bool hasSize = true;  // without one the line is a flag
  uint32_t size = 0;
};

struct MDFlag : MDEntry {  // the name is the flag
  using MDEntry::MDEntry;
  void visit(MDFields& fields) override;
  void read(KernelMetadata& metadata) const override;
};

struct MDPrintf : MDEntry {
  using MDEntry::MDEntry;
  void visit(MDFields& fields) override { fields.printfFormat(values, format); }
  void read(KernelMetadata& metadata) const override;
  std::vector<uint32_t> values;  // id, argument count, size of each argument, length of the format
  std::string format;
};

struct MDReflection : MDInteger {  // an argument's index; its type is the name
  using MDInteger::MDInteger;
  void visit(MDFields& fields) override { fields.number(value), fields.rest(name); }
  void read(KernelMetadata& metadata) const override { metadata.reflections[value] = name; }
};

struct MDConstArg : MDInteger {  // an argument's index and name
  using MDInteger::MDInteger;
  void visit(MDFields& fields) override { fields.number(value), fields.compound(name); }
  void read(KernelMetadata& metadata) const override { metadata.constArgs[name] = value; }
};

struct MDGenericArg : MDEntry {
  using MDEntry::MDEntry;
  void read(KernelMetadata& metadata) const override;
  virtual void fill(StoredArgRecord& record) const = 0;  // the kind and its words
  std::string argName;
};

struct MDArgWCB : MDGenericArg {  // an argument that lies in a constant buffer
  using MDGenericArg::MDGenericArg;
  uint32_t cbIndex = 0, cbOffset = 0;
};

struct MDSampler : MDGenericArg {
  using MDGenericArg::MDGenericArg;
  void visit(MDFields& fields) override;
  void fill(StoredArgRecord& record) const override;
  uint32_t id = 0;
  bool isArgument = false;
  uint32_t value = 0;
};

struct MDImage : MDArgWCB {
  using MDArgWCB::MDArgWCB;
  void visit(MDFields& fields) override;
  void fill(StoredArgRecord& record) const override;
  std::string dimension, access;
  uint32_t resourceId = 0;
};

struct MDCounter : MDArgWCB {
  using MDArgWCB::MDArgWCB;
  void visit(MDFields& fields) override;
  void fill(StoredArgRecord& record) const override;
  uint32_t bits = 0, id = 0;
};

struct MDSemaphore : MDArgWCB {
  using MDArgWCB::MDArgWCB;
  void visit(MDFields& fields) override;
  void fill(StoredArgRecord& record) const override;
  uint32_t id = 0;
};

struct MDValue : MDArgWCB {
  using MDArgWCB::MDArgWCB;
  void visit(MDFields& fields) override;
  void fill(StoredArgRecord& record) const override;
  std::string typeName;
  uint32_t count = 0;
};

struct MDPointer : MDValue {
  using MDValue::MDValue;
  void visit(MDFields& fields) override;
  void fill(StoredArgRecord& record) const override;
  std::string addressSpace, access = "RW";
  uint32_t bufferId = 0, alignment = 0, isVolatile = 0, isRestrict = 0, isPipe = 0;
};

struct MDQueue : MDValue {
  using MDValue::MDValue;
  void visit(MDFields& fields) override;
  void fill(StoredArgRecord& record) const override;
  std::string addressSpace;
};

struct MDBlock : ILNode {
  MDBlock() : ILNode(ILNodeKind::MDBlock) {}
  void dump(std::ostream& out) const override;

  // The last entry of that name; null: none.
  const MDEntry* find(std::string_view entryName) const;

  // Adds what the block says to what `metadata` holds: sizes add up, lists grow, single values are replaced.
  void readMetadata(KernelMetadata& metadata) const;

  std::vector<std::unique_ptr<MDEntry>> entries;
};

// ---- The program

struct DataSegment {
  uint32_t id = 0;
  std::string bytes;
};

class ILProgram {
 public:
  explicit ILProgram(std::string text) : text(std::move(text)) {}
  ILProgram(const ILProgram&) = delete;
  ILProgram& operator=(const ILProgram&) = delete;

  // Kernels are numbered in the text's order.
  uint32_t kernelCount() const { return kernels.size(); }
  const std::string& getKernelName(uint32_t i) const { return kernels[i]->name; }  // "__OpenCL_foo_kernel"
  std::string getKernelStr(uint32_t i) const;          // a program with this kernel alone
  // The parts of that text, in order. All but the second are the same for other kernels.
  std::string getOpeningStr() const;
  std::string getMainStr(uint32_t i) const;
  std::string getFunctionStr(uint32_t number) const;   // for each one that it reaches
  std::string getEndingStr() const;
  KernelMetadata getKernelMetadata(uint32_t i) const;  // with that of the functions it calls
  KernelMetadata getFirstBlockMetadata() const;
  const MDBlock* findLostKernel() const;  // metadata of a kernel that damaged text has no function for; null: none
  std::string getProgramText() const;  // the code, without metadata, debug and data blocks
  std::set<uint32_t> reachableFunctions(const ILFunction* from) const;  // numbers, its own included
  std::vector<DataSegment> getDataSegments() const;
  DebugSectionAssembler& getDebugSectionAssembler();  // made on first request
  void dump(std::ostream& out) const;

  const std::string text;
  std::vector<std::unique_ptr<ILNode>> allBlocks;  // in the text's order, without the main block
  std::unique_ptr<ILMain> main;                    // the last one
  ILReservedMacro* reservedMacro = nullptr;        // the last one
  std::vector<ILFunction*> functions;
  std::vector<ILMacro*> macros;
  std::vector<DBGBlock*> debugBlocks;
  std::vector<DataBlock*> dataBlocks;
  std::vector<MDBlock*> metadataBlocks;

  // Set by the link.
  std::vector<ILFunction*> kernels;
  std::map<uint32_t, ILFunction*> functionMap;  // by number; the last one of each

  bool parseError = false;  // blocks before the error are there
  std::string parseErrorMessage;

  // Makes a composed text live as long as the program.
  std::string_view keep(std::string composed) { return composedTexts.emplace_back(std::move(composed)); }

 private:
  std::deque<std::string> composedTexts;
  std::shared_ptr<DebugSectionAssembler> debugSections;
};

// Never null: an unreadable text gives a program with parseError.
std::unique_ptr<ILProgram> parseZorilProgram(std::string text);
void linkProgram(ILProgram& program);

// "foo" for "__OpenCL_foo_kernel"; other names stay as they are.
std::string_view kernelNameFromFunctionName(std::string_view name);

uint32_t argDataTypeCode(std::string_view typeName);  // ArgDataType
uint32_t addressSpaceCode(std::string_view word);     // ArgAddressSpace

// Writes the text to the file when the build options ask for IL dumps.
void dumpIlFile(const std::string& fileName, std::string_view text, const BuildOptions* options);
