// What the back end takes out of a linked program: a kernel's own IL text and metadata, the constant data,
// and the dumps.
#include "gpu_backend/il_program.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <iostream>

#include "common/build_options.h"
#include "platform/host.h"

namespace {

constexpr std::string_view kCallPlace = ";$$$$$$$$$$";  // in the main block: the call of the kernel
constexpr std::string_view kSoftware = "Software";      // a data block without a hardware buffer

void printLine(std::string& out, std::string_view line) { out.append(line) += '\n'; }

void printStatements(std::string& out, const ILCodeUnit& unit) {
  for (std::string_view statement : unit.statements) printLine(out, statement);
}

// The opening and the name form one line again, for example "mdef" and "(16383)_out(1)".
void printMacro(std::string& out, const ILMacro& macro) {
  out += macro.opening;
  printLine(out, macro.name);
  printStatements(out, macro);
  printLine(out, macro.closing);
}

// Yields 0 for text without leading digits and for numbers beyond 64 bits, since std::from_chars
// then leaves the value alone.
uint64_t decimal(std::string_view text) {
  uint64_t value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

// The half-precision number that a single-precision one stands for; exact, as it was a half before.
uint16_t halfOf(uint32_t single) {
  const uint32_t sign = single >> 16 & 0x8000, fraction = single & 0x7fffff;
  // The exponent biases are 127 and 15, hence 112. For 1.0, 0x3f800000, this gives 127 - 112 = 15,
  // and 15 << 10 is 0x3c00.
  const int exponent = int(single >> 23 & 0xff) - 112;
  // Infinity and NaN: the exponent is all ones, and the upper fraction bits are kept.
  if (exponent >= 31) return sign | 0x7c00 | fraction >> 13;
  if (exponent > 0) return sign | exponent << 10 | fraction >> 13;
  // Subnormal halves: the hidden bit becomes explicit and moves down. For 2^-24 the exponent is
  // -9, and 0x800000 >> 23 gives 1. Below -10 only the sign is left, which also keeps the shift at
  // 24 or less.
  return exponent < -10 ? sign : sign | (fraction | 0x800000) >> (14 - exponent);
}

// Bytes that a value of a data line takes. Structures, and what has no type, are written byte by byte.
size_t valueSize(uint32_t dataType) {
  switch (dataType) {
    case VTC_DATA_I16:
    case VTC_DATA_U16:
    case VTC_DATA_HALF: return 2;
    case VTC_DATA_I32:
    case VTC_DATA_U32:
    case VTC_DATA_FLOAT: return 4;
    case VTC_DATA_I64:
    case VTC_DATA_U64:
    case VTC_DATA_DOUBLE: return 8;
    default: return 1;
  }
}

// Writes a metadata line's fields behind its keyword.
class FieldPrinter final : public MDFields {
 public:
  explicit FieldPrinter(std::ostream& out) : out(out) {}
  void word(std::string& text) override { out << ':' << text; }
  void compound(std::string& text) override { out << ':' << text; }
  void spaced(std::string& text) override { out << ':' << text; }
  void rest(std::string& text) override { out << ':' << text; }
  void number(uint32_t& value) override { out << ':' << value; }
  void numbers(std::vector<uint32_t>& values) override {
    for (uint32_t value : values) out << ':' << value;
  }
  // There is no text to look ahead in, so the answer is a plain yes.
  bool more() override { return true; }
  void printfFormat(std::vector<uint32_t>& values, std::string& format) override {
    numbers(values);
    out << ':' << format;
  }

 private:
  std::ostream& out;
};

}  // namespace

// ---- Code

std::set<uint32_t> ILProgram::reachableFunctions(const ILFunction* from) const {
  // A number is queued only when it is new to the set, so recursive calls end. The result includes
  // the start and is in ascending order.
  std::set<uint32_t> reached{from->number};
  std::vector<const ILFunction*> work{from};
  while (!work.empty()) {
    const ILFunction* function = work.back();
    work.pop_back();
    for (const ILFunction* callee : function->callees)
      if (reached.insert(callee->number).second) work.push_back(callee);
  }
  return reached;
}

std::string ILProgram::getOpeningStr() const {
  std::string out;
  if (reservedMacro) printMacro(out, *reservedMacro);
  return out;
}

std::string ILProgram::getMainStr(uint32_t i) const {
  std::string out;
  // `i` must be a valid index into kernels. For a kernel numbered 1024 the placeholder becomes
  // "call 1024".
  const std::string call = "call " + std::to_string(kernels[i]->number);
  if (main)
    for (std::string_view statement : main->statements)
      printLine(out, statement == kCallPlace ? call : statement);
  return out;
}

std::string ILProgram::getFunctionStr(uint32_t number) const {
  std::string out;
  // `at` throws for a number that the map doesn't hold.
  printStatements(out, *functionMap.at(number));
  return out;
}

std::string ILProgram::getEndingStr() const {
  std::string out;
  // The reserved macro isn't in this list; getOpeningStr puts it at the front.
  for (const ILMacro* macro : macros) printMacro(out, *macro);
  printLine(out, "end");
  return out;
}

std::string ILProgram::getKernelStr(uint32_t i) const {
  std::string out = getOpeningStr() + getMainStr(i);
  for (uint32_t number : reachableFunctions(kernels[i])) out += getFunctionStr(number);
  out += getEndingStr();
  // Setting the variable is enough; its value isn't looked at.
  if (getenv("ZOR_DUMP_IL"))
    std::cout << "[getKernelStr]" << i << ' ' << kernels[i]->name << '\n' << out << std::endl;
  return out;
}

std::string ILProgram::getProgramText() const {
  std::string out;
  out.reserve(text.size());
  if (reservedMacro) printMacro(out, *reservedMacro);
  // The main block isn't in allBlocks, so it is printed separately, with the call's placeholder
  // unchanged.
  if (main) printStatements(out, *main);
  for (const auto& block : allBlocks) {
    if (block->kind == ILNodeKind::Function) printStatements(out, static_cast<const ILFunction&>(*block));
    // A reserved macro has a kind of its own and so isn't printed a second time here.
    if (block->kind == ILNodeKind::Macro) printMacro(out, static_cast<const ILMacro&>(*block));
  }
  printLine(out, "end");
  return out;
}

// ---- Metadata and data

KernelMetadata ILProgram::getKernelMetadata(uint32_t i) const {
  KernelMetadata metadata;
  metadata.kernelName = kernels[i]->name;
  // One metadata object collects the blocks of the kernel and of everything it calls, in ascending
  // order of function numbers.
  for (uint32_t number : reachableFunctions(kernels[i]))
    if (const MDBlock* block = functionMap.at(number)->metadata) block->readMetadata(metadata);
  // Functions may have formats in common.
  std::set<uint32_t> ids;
  auto& printfs = metadata.printfs;
  // insert fails for an id that was seen before, so one format per id remains. The set is captured
  // by reference because remove_if may copy the predicate.
  printfs.erase(std::remove_if(printfs.begin(), printfs.end(),
                               [&](const PrintfMetadata& printf) { return !ids.insert(printf.printfId).second; }),
                printfs.end());
  return metadata;
}

KernelMetadata ILProgram::getFirstBlockMetadata() const {
  KernelMetadata metadata;
  if (metadataBlocks.empty()) return metadata;
  // The name comes from the block, not from a kernel, and metadata of called functions isn't
  // added.
  metadata.kernelName = metadataBlocks[0]->name;
  metadataBlocks[0]->readMetadata(metadata);
  return metadata;
}

std::vector<DataSegment> ILProgram::getDataSegments() const {
  std::vector<DataSegment> segments;
  segments.reserve(dataBlocks.size());
  for (const DataBlock* block : dataBlocks) {
    // The buffer starts as zeros, so bytes that no entry covers stay 0. "Software" becomes index
    // 0, and a name such as "3" becomes 3.
    DataSegment segment{block->name == kSoftware ? 0 : uint32_t(decimal(block->name)),
                        std::string(block->number, '\0')};
    for (const DataEntry& entry : block->entries) {
      const uint32_t type = argDataTypeCode(entry.type);
      const size_t size = valueSize(type);
      size_t at = entry.offset;
      for (std::string_view rest = entry.values; !rest.empty();) {
        const size_t length = std::min(rest.find(':'), rest.size());
        uint64_t value = decimal(rest.substr(0, length));
        // Steps over the colon too; the minimum covers the last value, which has none behind it.
        rest.remove_prefix(std::min(length + 1, rest.size()));
        // 1065353216 is 0x3f800000, that is 1.0, and becomes 0x3c00.
        if (type == VTC_DATA_HALF) value = halfOf(value);  // written as single precision
        // Low byte first: 258 as a 32-bit value is written as 2, 1, 0, 0. Values beyond the end of
        // the buffer are dropped.
        for (size_t i = 0; i < size && at < segment.bytes.size();
             i++, value >>= 8)  // the announced size holds
          segment.bytes[at++] = char(value);
      }
    }
    segments.push_back(std::move(segment));
  }
  return segments;
}

// ---- Dumps

void ILCodeUnit::dump(std::ostream& out) const {
  for (std::string_view statement : statements) out << statement << '\n';
}

void ILMacro::dump(std::ostream& out) const {
  std::string text;
  printMacro(text, *this);
  out << text;
}

void DBGBlock::dump(std::ostream& out) const {
  out << ";DEBUGSTART\n";
  // The qualified call picks the base version; a plain dump would call this function again.
  ILCodeUnit::dump(out);
  out << ";DEBUGEND\n";
}

void DataBlock::dump(std::ostream& out) const {
  // Writes the same two forms that parseData tells apart: ";#DATASTART:3:1024" with a name,
  // ";#DATASTART:1024" without.
  const bool named = name != kSoftware;
  out << ";#DATASTART:" << (named ? name + ":" : "") << number << '\n';
  for (const DataEntry& entry : entries) {
    if (entry.values.empty()) continue;
    out << ";#" << entry.type << ':' << entry.offset << ':' << entry.count << ':' << entry.values << '\n';
  }
  out << ";#DATAEND" << (named ? ":" + name : "") << '\n';
}

void MDBlock::dump(std::ostream& out) const {
  out << "MD Block: " << name << '\n';
  FieldPrinter fields(out);
  for (const auto& entry : entries) {
    out << entry->keyword;
    // The same visit that fills an entry while parsing prints it here, so both see the fields in
    // one order.
    entry->visit(fields);
    out << '\n';
  }
}

void ILProgram::dump(std::ostream& out) const {
  if (main) main->dump(out);
  for (const auto& block : allBlocks) block->dump(out);
}

void dumpIlFile(const std::string& fileName, std::string_view text, const BuildOptions* options) {
  // Does nothing without a file name, without options, or when the DUMP_IL bit isn't set.
  if (fileName.empty() || !options || !(options->values.dumpFlags & DUMP_IL)) return;
  std::string content = options->values.scDevFormat ? "Shader: " + fileName + "\n" : "";
  content += text;
  host::writeFile(fileName, content.data(), content.size());
}
