/*
 * Makes a GpuKernel from one kernel of a program that the library printed as IL text. kernelOf
 * parses the text, picks the kernel, translates it to words, expands its macros and compiles it;
 * only then does it add what the metadata says, since the records belong to the finished object.
 */
#include "tools/gpu_module.h"

#include <string.h>

#include <stdexcept>

#include "sc/il_translation.h"
#include "sc/interface/chip_ids.h"

// Of each row in chips.def only the name is kept. A family whose name isn't among them gets
// galvor04.
const char* chipOf(uint32_t family) {
  static constexpr const char* kChips[] = {
#define VTC_ZORIL_CHIP(row, chipFamily, name, ...) name,
#include "common/chips.def"
  };
  const char* name = sc::kChipFamilies[family].name;
  for (const char* chip : kChips)
    if (!strcmp(chip, name)) return name;
  return "galvor04";
}

bool isGpuModule(const std::string& text) { return text.find(";ARGSTART:") != text.npos; }

GpuKernel kernelOf(uint32_t family, const std::string& text, const std::string& name, const std::string& options,
                   const sctest::NamedSwitches& switches, const sc::PipelineStep* pipeline,
                   std::vector<PrintfMetadata>* formats) {
  const auto program = parseZorilProgram(text);
  if (program->parseError) throw std::runtime_error(program->parseErrorMessage);
  uint32_t i = 0;
  const auto matches = [&] { return kernelNameFromFunctionName(program->getKernelName(i)) == name; };
  while (i < program->kernelCount() && !name.empty() && !matches()) ++i;
  // An empty name leaves i at 0, which will do only if no second kernel follows. A name that no
  // kernel has takes i to the end.
  if (i == program->kernelCount() || (name.empty() && i + 1 < program->kernelCount()))
    throw std::runtime_error("name the kernel with -k");

  const KernelMetadata metadata = program->getKernelMetadata(i);
  // Throws the first error, if there is one.
  for (const std::string& error : metadata.errors) throw std::runtime_error(error);
  const IlTranslation translation(program->getKernelStr(i));
  if (!translation.good) throw std::runtime_error(translation.messages);
  SCExportTable shaderCompiler;
  SCGetExportFunctions(&shaderCompiler);
  SCExpandResult expanded = {};
  const auto allocate = [](void*, uint32_t size) { return calloc(1, size); };
  shaderCompiler.SCExpandIlMacros(nullptr, translation.words.data(), translation.words.size(), allocate, 0, &expanded);
  if (expanded.status) throw std::runtime_error("the kernel's macros can't be expanded");
  // The size is in bytes, hence the division by 4. The vector copies the words, so the block from
  // calloc can be freed afterwards.
  GpuKernel kernel(family, std::vector<uint32_t>(expanded.il, expanded.il + expanded.size / 4), options, switches,
                   pipeline);
  free(expanded.il);

  // What the library's queries answer.
  kernel.isModule = true;
  // The records point into these strings. If the vector grew, short strings would move along with
  // their characters, and earlier records would point to freed memory.
  kernel.names.reserve(metadata.args.size());
  for (const KernelArgMetadata& argument : metadata.args) {
    kernel.names.push_back(argument.name);
    KernelArgRecord record = {};
    record.name = kernel.names.back().c_str();
    record.as = argument.record.as;
    record.argKind = argument.record.argKind;
    kernel.kernel.arguments.push_back(record);
  }
  for (const DataSegment& segment : program->getDataSegments()) kernel.kernel.constants[segment.id] = segment.bytes;
  // Replaces the local size that the constructor took from the compile.
  kernel.kernel.localBytes = metadata.hwLocalSize, kernel.kernel.regionBytes = metadata.hwRegionSize;
  if (formats) *formats = metadata.printfs;
  kernel.kernel.hasWidePointers = text.find(";memory:64bitABI") != text.npos;
  return kernel;
}
