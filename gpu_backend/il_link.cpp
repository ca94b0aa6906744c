// Ties the blocks of a parsed program together: line numbers, kernels, metadata, callees.
//
// Lines are counted as they stand when the program is printed: first the reserved macro, which takes six
// lines, then the main block, then the functions.
#include <charconv>

#include "gpu_backend/il_program.h"

namespace {

constexpr uint32_t kReservedMacroLines = 6;
constexpr std::string_view kPrefix = "__OpenCL_", kSuffix = "_kernel";

bool isKernelName(std::string_view name) {
  return startsWith(name, "__OpenCL") && name.size() >= kSuffix.size() &&
         name.substr(name.size() - kSuffix.size()) == kSuffix;
}

void placeFunction(ILFunction& function, uint32_t line) {
  function.codeStart = line;
  function.isKernel = isKernelName(function.name);
  for (std::string_view statement : function.statements) {
    if (startsWith(statement, ";."))
      function.labels[std::string(statement.substr(0, statement.find(':')))] = line;
    line++;
  }
}

const std::vector<uint32_t>* integerList(const MDBlock& block, std::string_view name) {
  auto* entry = dynamic_cast<const MDIntegerList*>(block.find(name));
  return entry ? &entry->values : nullptr;
}

void attachMetadata(ILFunction& function, const MDBlock& block, const ILProgram& program) {
  function.metadata = &block;
  // The first integer of a list counts the others.
  if (auto* callees = integerList(block, ";function"))
    for (size_t i = 1; i < callees->size(); i++)
      if (auto callee = program.functionMap.find((*callees)[i]); callee != program.functionMap.end())
        function.callees.push_back(callee->second);
  if (auto* intrinsics = integerList(block, ";intrinsic"))
    function.intrinsics.insert(intrinsics->begin() + 1, intrinsics->end());
}

// "16:4:1:2:3:4": offset, count, and the values.
void linkEntry(DataEntry& entry) {
  std::string_view& values = entry.values;
  const size_t first = values.find(':');
  if (first == values.npos) return;
  const size_t second = std::min(values.find(':', first + 1), values.size());
  std::from_chars(values.data(), values.data() + first, entry.offset);
  std::from_chars(values.data() + first + 1, values.data() + second, entry.count);
  values.remove_prefix(std::min(second + 1, values.size()));
}

}  // namespace

const MDBlock* ILProgram::findLostKernel() const {
  std::set<std::string_view> names;
  for (const ILFunction* kernel : kernels) names.insert(kernel->name);
  for (const MDBlock* block : metadataBlocks)
    if (isKernelName(block->name) && !names.count(block->name)) return block;
  return nullptr;
}

void linkProgram(ILProgram& program) {
  uint32_t line = 0;
  if (ILMain* main = program.main.get()) {
    main->codeStart = program.reservedMacro ? kReservedMacroLines : 0;
    line = main->codeStart + main->statements.size();
  }
  for (ILFunction* function : program.functions) {
    placeFunction(*function, line);
    line += function->statements.size();
    if (function->isKernel) program.kernels.push_back(function);
    program.functionMap[function->number] = function;
  }

  std::map<uint32_t, const MDBlock*> blocks;  // the first one of each number
  for (const MDBlock* block : program.metadataBlocks)
    if (auto* id = dynamic_cast<const MDInteger*>(block->find(";uniqueid"))) blocks.emplace(id->value, block);
  for (auto& [number, function] : program.functionMap)
    if (auto block = blocks.find(number); block != blocks.end())
      attachMetadata(*function, *block->second, program);

  for (DataBlock* block : program.dataBlocks)
    for (DataEntry& entry : block->entries) linkEntry(entry);
}

std::string_view kernelNameFromFunctionName(std::string_view name) {
  const size_t decoration = kPrefix.size() + kSuffix.size();
  if (name.size() < decoration || name.find(kPrefix) == name.npos || name.find(kSuffix) == name.npos)
    return name;
  return name.substr(kPrefix.size(), name.size() - decoration);
}
