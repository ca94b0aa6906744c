/*
 * Compiles IL for a GPU family, packs the result into an image as the library would, and runs it
 * on the host that it inherits from. The constructor from text ends in the one from words, which
 * fills the image, the compiler's output record and the register places. For a program without
 * metadata, run makes up argument records and constants at each call; with isModule set, it leaves
 * those that the kernel already has. A run must come before sharedCycles, which divides by the
 * waves counted there.
 */
#include "tools/gpu_kernel.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "common/build_options.h"
#include "gpu_backend/sc_options.h"
#include "sc/compile_il.h"
#include "sc/families.h"
#include "sc/il_translation.h"
#include "sc/target/target_info.h"
#include "tools/code_listing.h"

namespace {

// User data that kernels in OpenCL C never ask for.
enum : uint32_t { BoolConst = 6, GenericUserData = 32 };

constexpr uint32_t kDriverBuffer = 18;     // sizes of grid and group
// Constants that IL programs leave to the client. b1, b3, … are true; in is (n, 10 · n, 2, 0), cn (n, n + 0.5, 0, 1).
constexpr uint32_t kFloatConstants = 20, kIntConstants = 21, kMostConstants = 32;
// Each table number is one word, from byte 64 of the buffer on: interface 3 finds its 1 at byte
// 76.
constexpr uint32_t kInterfaces = 17, kInterfacesStart = 64;  // interface n uses the table of functions n % 2

// Bits 16 to 23 of the second word hold the program's type, and only a kernel may pass. The size
// is checked first, so that a translation of fewer than two words isn't indexed.
std::vector<uint32_t> wordsOf(const std::string& ilText) {
  IlTranslation il(ilText);
  if (!il.good) throw std::runtime_error(il.messages);
  constexpr uint32_t kKernel = 3;
  if (il.words.size() < 2 || (il.words[1] >> 16 & 0xFF) != kKernel) throw std::runtime_error("this is no kernel");
  // A member of a local object isn't moved on return by itself; without this the words would be
  // copied.
  return std::move(il.words);
}

}  // namespace

// The position in the list plus one, which leaves 0 free for a chip that isn't there.
uint32_t GpuKernel::familyOf(const std::string& chip) {
  const auto found = std::find(kFamilies.begin(), kFamilies.end(), chip);
  return found == kFamilies.end() ? 0 : found - kFamilies.begin() + 1;
}

GpuKernel::GpuKernel(uint32_t family, const std::string& ilText, const std::string& options,
                     const sctest::NamedSwitches& switches, const sc::PipelineStep* pipeline, uint32_t spillDwords)
    : GpuKernel(family, wordsOf(ilText), options, switches, pipeline, spillDwords) {}

GpuKernel::GpuKernel(uint32_t family, const std::vector<uint32_t>& il, const std::string& options,
                     const sctest::NamedSwitches& switches, const sc::PipelineStep* pipeline, uint32_t spillDwords)
    : GpuHost(family) {
  ParsedOptions parsed;
  if (!parseBuildOptions(options.c_str(), parsed, false)) throw std::runtime_error(parsed.messages);
  const OptionValues& values = parsed.values;
  uint32_t level = 2;
  sctest::IlCompile compile;
  compile.named = switches;
  compile.pipeline = pipeline;
  compile.description[0].ldsSpillDwords = spillDwords;
  constexpr uint32_t kUsual = 4;
  // The usual strategy reaches the compiler as 0, other numbers as they are.
  compile.description[0].regAllocStrategy = values.scras == kUsual ? 0 : values.scras;
  if (values.limitVectorRegisters) compile.description[0].numVGPRsAvailable = values.limitVectorRegisters;
  if (values.limitScalarRegisters) compile.description[0].numSGPRsAvailable = values.limitScalarRegisters;
  for (const auto& list : {scOptionsOf(values), qelScOptionsOf(values)})
    for (const ScOptionValue& row : list) {
      if (!row.value) continue;
      // Rows up to SCOption_C1 also choose the level for Run. The last one that is switched on
      // wins; without one it stays 2.
      if (row.option <= SCOption_C1) level = row.option;
      compile.SetOption(row.option);
    }
  const uint32_t error = compile.Run(family, il, level);
  std::string& printed = compile.client.printed;
  // Text goes to stderr after a good compile, or whenever steps were to be printed. In that second
  // case it is then dropped, so that neither the exception nor messages repeats it.
  if (!compile.steps.printAfter.empty() || !error) fputs(printed.c_str(), stderr);
  if (!compile.steps.printAfter.empty()) printed.clear();
  if (error)
    throw std::runtime_error(printed + "the program doesn't compile: internal error " + std::to_string(error) +
                             " in \"" + compile.step + "\"");
  messages = std::move(printed);
  code_ = std::move(compile.client.code);
  output_ = compile.output;
  restarts_ = compile.restarts;
  registers_ = std::move(compile.steps.registers);

  // The image, as the library puts it together.
  static_assert(sizeof output_ % 4 == 0 && sizeof(UserDataElement) % 4 == 0);
  // The image holds the record, then the user data elements, then the code. With a record of 100
  // words and 12 words of elements, the offsets below become 400 and 448 bytes.
  const size_t recordWords = sizeof output_ / 4, elementWords = compile.elements.size() * sizeof(UserDataElement) / 4;
  kernel.image.resize(recordWords + elementWords);
  memcpy(kernel.image.data(), &output_, sizeof output_);
  // Without elements, recordWords is one past the last word and must not be used as an index.
  if (elementWords) memcpy(&kernel.image[recordWords], compile.elements.data(), 4 * elementWords);
  kernel.image.insert(kernel.image.end(), code_.begin(), code_.end());
  // Taken only after the insert, which may move the words elsewhere.
  VtcGpuKernel& record = *reinterpret_cast<VtcGpuKernel*>(kernel.image.data());
  record.userDataOffset = 4 * recordWords;
  record.codeOffset = 4 * (recordWords + elementWords);
  kernel.localBytes = output_.LDSByteSize;
}

// A row for each.
std::vector<KernelArgRecord> GpuKernel::recordsOf(const std::vector<Argument>& arguments) const {
  std::vector<KernelArgRecord> records;
  for (const Argument& a : arguments) {
    KernelArgRecord record = {};
    record.name = "";
    // An argument's row follows from its position: the third one lies at byte 32.
    const uint32_t offset = 16 * records.size();
    if (a.kind == Argument::Number) {
      record.argKind = VTC_ARG_VALUE;
      record.as.value = {uint32_t(a.size), 1, offset, VTC_DATA_STRUCT};
    } else if (a.kind == Argument::Image) {
      const auto image = layout.images.find(records.size());
      if (image == layout.images.end()) throw std::runtime_error("the kernel wants no image there");
      record.argKind = VTC_ARG_IMAGE;
      record.as.image.resourceId = image->second.id;
      record.as.image.cbIndex = 1, record.as.image.cbOffset = offset;
      record.as.image.access = image->second.isWritten ? VTC_ACCESS_WRITE : VTC_ACCESS_READ;
    } else {
      record.argKind = VTC_ARG_POINTER;
      record.as.pointer.cbIndex = 1, record.as.pointer.cbOffset = offset;
      record.as.pointer.addressSpace = a.kind == Argument::Local ? VTC_SPACE_HW_LOCAL : VTC_SPACE_UAV;
    }
    records.push_back(record);
  }
  // Samplers are no arguments of the caller. Their records come last, so that the others keep the
  // positions of their arguments.
  for (const auto& [id, value] : layout.samplers) {
    KernelArgRecord record = {};
    record.argKind = VTC_ARG_SAMPLER;
    record.as.sampler = {id, 0, value};
    records.push_back(record);
  }
  return records;
}

void GpuKernel::prepare(sctest::Executor& executor) const {
  if (isModule) GpuHost::prepare(executor);
  if (layout.readsUnwritten) executor.GiveZeros();
  executor.watch = watch;
}

// Hides the base class's run, which isn't virtual: called through a GpuHost, a program without
// metadata would get neither records nor constants.
void GpuKernel::run(std::vector<Argument>& arguments, const Sizes& global, const Sizes& local, const Sizes& offset) {
  if (!isModule) {
    garbage_ = 0;
    kernel.arguments = recordsOf(arguments);
    // Groups are rounded up, so 100 work-items in groups of 64 count as 2. The fourth word of both
    // rows is 0.
    const uint32_t sizes[2][4] = {{(global[0] + local[0] - 1) / local[0], (global[1] + local[1] - 1) / local[1],
                                   (global[2] + local[2] - 1) / local[2]},
                                  {local[0], local[1], local[2]}};
    setConstants(kDriverBuffer, 0, sizes, sizeof sizes);
    for (uint32_t n = 0; n < kMostConstants; ++n) {
      const float floats[4] = {float(n), n + 0.5f, 0, 1};
      const uint32_t integers[4] = {n, 10 * n, 2}, table = n % 2;
      setConstants(kFloatConstants, 16 * n, floats, 16);
      setConstants(kIntConstants, 16 * n, integers, 16);
      setConstants(kInterfaces, kInterfacesStart + 4 * n, &table, 4);
    }
  }
  GpuHost::run(arguments, global, local, offset);
  // From here on wavesAtOnce reckons with the local memory of this run's groups, not with the
  // compiler's figure.
  output_.LDSByteSize = localBytes_;
}

std::string GpuKernel::listing() const { return listCode(family_, code_, "main", registers_); }

uint32_t GpuKernel::wavesAtOnce() const {
  const sc::SCTargetConstants chip(family_);
  // What a wave owns is rounded up to whole steps: with 10 registers in steps of 4 it takes 12,
  // and a file of 256 has room for 21 waves. A wave that owns none still counts as one step, which
  // also keeps the divisor from being 0.
  const auto share = [](uint32_t all, uint32_t own, uint32_t step) {
    return all / std::max((own + step - 1) / step * step, step);
  };
  uint32_t most = std::min<uint32_t>(chip.GetMaxWavesPerSimd(), share(chip.GetVgprFileSize(), output_.NumVgprs, 4));
  most = std::min(most, share(chip.GetSgprFileSize(), output_.NumSgprs, 8));
  if (!output_.LDSByteSize) return most;
  const uint32_t groups = chip.GetLdsBytesPerCU() / output_.LDSByteSize, units = chip.GetSimdsPerCU();
  // The waves of all groups that fit into local memory are spread over the vector units, rounded
  // up: 5 groups of 2 waves on 4 units make 3 for each. If not even one group fits, the answer is
  // still 1.
  return std::max(std::min(most, (groups * wavesOfGroup_ + units - 1) / units), 1u);
}

// The counts are sums over all waves, hence the division at the end. With 1000 cycles alone, 10
// waves at once, 150 issued and 5 waves run, the greater of 100 and 150 counts, which gives 30.
double GpuKernel::sharedCycles() const {
  return std::max(double(counts.alone) / wavesAtOnce(), double(counts.issued)) / waves;
}

std::vector<uint32_t> GpuKernel::otherUserData(uint32_t kind, uint32_t number) const {
  switch (kind) {
    case BoolConst: return {number % 2};
    // The values tell which word was read: 203 is the last word of number 2.
    case GenericUserData: return {100 * number, 100 * number + 1, 100 * number + 2, 100 * number + 3};
    default: return GpuHost::otherUserData(kind, number);
  }
}
