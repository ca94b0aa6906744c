#include "tools/gpu_kernel.h"

#include <cstring>
#include <stdexcept>
#include <utility>

#include "common/build_options.h"
#include "gpu_backend/sc_options.h"
#include "sc/compile_il.h"
#include "sc/families.h"
#include "sc/il_translation.h"
#include "sc/image_model.h"
#include "sc/isa_asm/tk4.h"
#include "sc/target/target_info.h"

namespace {

// Where things lie. A pointer of 32 bits is an offset from kMemory, where all UAVs begin; one of 64 bits is an address.
constexpr uint64_t kMemory = uint64_t(1) << 32, kConstants = uint64_t(2) << 32, kTables = uint64_t(3) << 32,
                   kPrivate = uint64_t(4) << 32, kCode = uint64_t(5) << 32;
constexpr uint32_t kConstantRoom = 0x10000, kTableRoom = 0x10000;
constexpr uint32_t kDriverBuffer = 18;     // sizes of grid and group
constexpr uint32_t kPointers = 0x100;      // in the driver's own table: to those of UAVs and resources
constexpr uint32_t kDescriptorDwords = 8;  // of a UAV in its table

enum DataClass : uint32_t {
  Resource = 0,
  Sampler = 1,
  ConstBuffer = 2,
  Uav = 4,
  BoolConst = 6,
  GdsCounterRange = 7,
  GdsMemoryRange = 8,
  ResourceTable = 17,
  SamplerTable = 19,
  ConstBufferTable = 20,
  UavTable = 23,
  GlobalTable = 24,
  IndirectResource = 26,
  IndirectUav = 28,
  GenericUserData = 32
};
// Constants that IL programs leave to the client. b1, b3, … are true; in is (n, 10 · n, 2, 0), cn (n, n + 0.5, 0, 1).
constexpr uint32_t kFloatConstants = 20, kIntConstants = 21, kMostConstants = 32;
constexpr uint32_t kInterfaces = 17, kInterfacesStart = 64;  // interface n uses the table of functions n % 2
// In the memory of all groups: where the program's part begins, and its size.
constexpr uint32_t kGdsMemory = 0x1000 << 16 | 0x2000, kGdsCounters = 0x8000u << 16 | 0x100;

std::vector<uint32_t> wordsOf(const std::string& ilText) {
  IlTranslation il(ilText);
  if (!il.good) throw std::runtime_error(il.messages);
  return std::move(il.words);
}

}  // namespace

uint32_t GpuKernel::familyOf(const std::string& chip) {
  for (uint32_t i = 0; i < std::size(kFamilies); ++i)
    if (chip == kFamilies[i]) return i + 1;
  return 0;
}

GpuKernel::GpuKernel(uint32_t family, const std::string& ilText, const std::string& options,
                     const sctest::NamedSwitches& switches, const sc::PipelineStep* pipeline, uint32_t spillDwords)
    : GpuKernel(family, wordsOf(ilText), options, switches, pipeline, spillDwords) {}

GpuKernel::GpuKernel(uint32_t family, const std::vector<uint32_t>& il, const std::string& options,
                     const sctest::NamedSwitches& switches, const sc::PipelineStep* pipeline, uint32_t spillDwords)
    : family_(family) {
  ParsedOptions parsed;
  if (!parseBuildOptions(options.c_str(), parsed, false)) throw std::runtime_error(parsed.messages);
  const OptionValues& values = parsed.values;
  uint32_t level = 2;
  sctest::IlCompile compile;
  compile.named = switches;
  compile.pipeline = pipeline;
  compile.description[0].ldsSpillDwords = spillDwords;
  constexpr uint32_t kUsual = 4;
  compile.description[0].regAllocStrategy = values.scras == kUsual ? 0 : values.scras;
  if (values.limitVectorRegisters) compile.description[0].numVGPRsAvailable = values.limitVectorRegisters;
  if (values.limitScalarRegisters) compile.description[0].numSGPRsAvailable = values.limitScalarRegisters;
  for (const auto& list : {scOptionsOf(values), qelScOptionsOf(values)})
    for (const ScOptionValue& row : list) {
      if (!row.value) continue;
      if (row.option <= SCOption_C1) level = row.option;
      compile.SetOption(row.option);
    }
  const uint32_t error = compile.Run(family, il, level);
  std::string& printed = compile.client.printed;
  if (!compile.steps.printAfter.empty() || !error) fputs(printed.c_str(), stderr);
  if (!compile.steps.printAfter.empty()) printed.clear();
  if (error)
    throw std::runtime_error(printed + "the program doesn't compile: internal error " + std::to_string(error) +
                             " in \"" + compile.step + "\"");
  code_ = std::move(compile.client.code);
  elements_ = std::move(compile.elements);
  output_ = compile.output;
  restarts_ = compile.restarts;
}

std::string GpuKernel::listing() const {
  const sc::tk4_code code = {code_.data(), uint32_t(code_.size()), 0};
  return sc::tk4_disasm(sc::tk4_context(family_), code, "main", sc::tk4_no_type, nullptr,
                        sc::tk4_no_header | sc::tk4_no_words | sc::tk4_linear_sweep);
}

uint32_t GpuKernel::wavesAtOnce() const {
  const sc::SCTargetConstants chip(family_);
  const auto share = [](uint32_t all, uint32_t own, uint32_t step) {
    return all / std::max((own + step - 1) / step * step, step);
  };
  uint32_t most = std::min<uint32_t>(chip.GetMaxWavesPerSimd(), share(chip.GetVgprFileSize(), output_.NumVgprs, 4));
  most = std::min(most, share(chip.GetSgprFileSize(), output_.NumSgprs, 8));
  if (!output_.LDSByteSize) return most;
  const uint32_t groups = chip.GetLdsBytesPerCU() / output_.LDSByteSize, units = chip.GetSimdsPerCU();
  return std::max(std::min(most, (groups * wavesOfGroup_ + units - 1) / units), 1u);
}

double GpuKernel::sharedCycles() const {
  return std::max(double(counts.alone) / wavesAtOnce(), double(counts.issued)) / waves;
}

std::array<uint32_t, 4> GpuKernel::descriptor(uint64_t address, uint32_t records, uint32_t stride) const {
  constexpr uint32_t kFormat = 0x24FAC;
  return {uint32_t(address), uint32_t(address >> 32) | stride << 16, records, kFormat};
}

// What the driver puts into the registers that the program asks for.
std::vector<uint32_t> GpuKernel::userData(const UserDataElement& element) const {
  const auto buffer = [](const std::array<uint32_t, 4>& d) { return std::vector<uint32_t>(d.begin(), d.end()); };
  const auto pointer = [](uint64_t address) {
    return std::vector<uint32_t>{uint32_t(address), uint32_t(address >> 32)};
  };
  switch (element.dataClass) {
    case ConstBuffer: {
      const bool bytes = sc::SCTargetConstants(family_).UsesByteRecordCount();
      return buffer(
          descriptor(kConstants + element.id * kConstantRoom, bytes ? kConstantRoom : kConstantRoom / 16, 16));
    }
    case Resource:
    case Uav:
      if (const auto image = images_.find({element.dataClass == Uav, element.id}); image != images_.end())
        return image->second;
      return buffer(descriptor(layout.widePointers ? 0 : kMemory, ~0u, 0));
    case Sampler: {
      const auto sampler = samplers_.find(element.id);
      return {sampler == samplers_.end() ? 0 : sampler->second, 0, 0, 0};
    }
    case ResourceTable: return pointer(kTables + 3 * kTableRoom);
    case SamplerTable: return pointer(kTables + 4 * kTableRoom);
    case ConstBufferTable: return pointer(kTables);
    case UavTable: return pointer(kTables + kTableRoom);
    case IndirectUav: return pointer(kTables + 2 * kTableRoom + kPointers);
    case IndirectResource: return pointer(kTables + 2 * kTableRoom + kPointers + 8);
    case GlobalTable: return pointer(kTables + 2 * kTableRoom);
    case BoolConst: return {element.id % 2};
    case GenericUserData: return {100 * element.id, 100 * element.id + 1, 100 * element.id + 2, 100 * element.id + 3};
    case GdsCounterRange: return {kGdsCounters};
    case GdsMemoryRange: return {kGdsMemory};
  }
  throw std::runtime_error("the program wants user data of class " + std::to_string(element.dataClass));
}

void GpuKernel::setConstants(uint32_t id, uint32_t offset, const void* data, size_t size) {
  const uint64_t buffer = kConstants + id * kConstantRoom;
  if (!memory_.At(buffer, 1)) memory_.Map(buffer, kConstantRoom);
  if (offset > kConstantRoom || size > kConstantRoom - offset)
    throw std::runtime_error("a constant buffer is too small");
  if (size) memcpy(memory_.At(buffer + offset, size), data, size);
}

// Returns the address. What a kernel asks about an image stands in two rows of constants.
uint32_t GpuKernel::placeImage(size_t argument, const Argument& a, uint32_t address,
                               const GpuProgramLayout::Place& at) {
  const auto image = layout.images.find(argument);
  if (image == layout.images.end()) throw std::runtime_error("the kernel wants no image there");
  const uint32_t width = a.extent[0], height = a.extent[1], depth = a.extent[2];
  const Row rows[] = {{width, height, a.isArray ? 1 : depth, a.channelType}, {a.order, a.isArray ? depth : 1}};
  setConstants(at.buffer, at.offset, rows, sizeof rows);
  const uint64_t place = kMemory + address;
  std::vector<uint32_t>& words = images_[image->second];
  if (a.axes == 0) {
    if (a.texelNumbers * a.width != 16) throw std::runtime_error("image buffers have four channels of 32 bits here");
    const std::array<uint32_t, 4> buffer =
        descriptor(place, sc::SCTargetConstants(family_).UsesByteRecordCount() ? 16 * width : width, 16);
    words.assign(buffer.begin(), buffer.end());
    words.resize(kDescriptorDwords);
  } else {
    words = {uint32_t(place), uint32_t(place >> 32),   width,   height | sctest::ImageModel::kIsImage,
             depth,           a.axes + 8u * a.isArray, a.order, a.channelType};
  }
  return address;
}

void GpuKernel::run(std::vector<Argument>& arguments, const std::array<uint32_t, 3>& global,
                    const std::array<uint32_t, 3>& local) {
  memory_.Map(0, 4 * code_.size());  // constants stand behind the code
  memcpy(memory_.At(0, 4 * code_.size()), code_.data(), 4 * code_.size());
  // Between buffers there is nothing, so that no one reaches another's.
  uint32_t next = 0x1000;
  const uint32_t high = layout.widePointers ? kMemory >> 32 : 0;
  const auto place = [&](const void* data, size_t size) {
    const uint32_t address = next;
    memory_.Map(kMemory + address, size);
    if (size) memcpy(memory_.At(kMemory + address, size), data, size);
    next += (size / 0x1000 + 2) * 0x1000;
    return address;
  };
  std::vector<uint32_t> addresses;
  uint32_t localEnd = (layout.localBytes.value_or(output_.LDSByteSize) + 15) / 16 * 16;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const Argument& a = arguments[i];
    const GpuProgramLayout::Place at =
        i < layout.arguments.size() ? layout.arguments[i] : GpuProgramLayout::Place{1, uint32_t(16 * i)};
    Row row = {};
    if (a.kind == Argument::Local) {
      row[0] = localEnd;  // behind the kernel's own arrays
      localEnd += (a.size + 15) / 16 * 16;
      output_.LDSByteSize = std::max(output_.LDSByteSize, localEnd);
    } else if (a.kind == Argument::Buffer) {
      row = {place(a.data.get(), a.size), high};
      for (uint32_t at = 0; at + 4 <= a.size && a.isLate; at += 4) {
        uint32_t& word = memory_.Word(kMemory + row[0] + at);
        lateWords_.push_back({kMemory + row[0] + at, std::exchange(word, 0)});
      }
    } else if (a.kind == Argument::Image) {
      row[0] = placeImage(i, a, place(a.data.get(), a.size), at);
    }
    addresses.push_back(row[0]);
    // Of vectors of bytes and shorts, four lanes lie in a row.
    const size_t step =
        a.kind == Argument::Number && a.width < 4 && (a.lanes == 8 || a.lanes == 16) ? 4 * a.width : a.size;
    for (size_t from = 0; a.kind == Argument::Number && from < a.size; from += step)
      setConstants(at.buffer, at.offset + from / step * 16, a.data.get() + from, step);
    if (a.kind != Argument::Number && a.kind != Argument::Image)
      setConstants(at.buffer, at.offset, row.data(), layout.widePointers ? 8 : 4);
  }
  for (const auto& [id, sampler] : layout.samplers)
    samplers_[id] = sampler.argument ? arguments.at(*sampler.argument).bits() : sampler.value;

  std::array<uint32_t, 3> groups;
  for (uint32_t i = 0; i < 3; ++i) groups[i] = (global[i] + local[i] - 1) / local[i];
  uint32_t dimensions = 3;
  while (dimensions > 1 && global[dimensions - 1] == 1) --dimensions;
  Row driver[13] = {{global[0], global[1], global[2], dimensions}, {local[0], local[1], local[2]},
                    {groups[0], groups[1], groups[2]}};
  uint32_t constants = 0;
  for (const auto& [buffer, data] : layout.constantData) {
    if (buffer) setConstants(buffer, 0, data.data(), data.size());
    else constants = place(data.data(), data.size());
  }
  printfBuffer.assign(size_t(kPrintfBytes) * global[0] * global[1] * global[2], '\0');
  const uint32_t printed = place(printfBuffer.data(), printfBuffer.size());
  if (layout.widePointers) driver[8] = {constants, high, printed, high}, driver[9] = {kPrintfBytes};
  else driver[8] = {constants, printed, kPrintfBytes};
  driver[10] = {global[0], global[1], global[2]};      // all groups are one region
  driver[11] = {1, 1, 1};
  driver[12] = {groups[0], groups[1], groups[2]};
  setConstants(0, 0, driver, sizeof driver);
  const Row sizes[] = {driver[2], driver[1]};
  setConstants(kDriverBuffer, 0, sizes, sizeof sizes);

  for (uint32_t n = 0; n < kMostConstants; ++n) {
    const float floats[4] = {float(n), n + 0.5f, 0, 1};
    const Row integers = {n, 10 * n, 2};
    setConstants(kFloatConstants, 16 * n, floats, 16);
    setConstants(kIntConstants, 16 * n, integers.data(), 16);
    const uint32_t table = n % 2;
    setConstants(kInterfaces, kInterfacesStart + 4 * n, &table, 4);
  }

  memory_.Map(kCode, 4 * code_.size());                // constants stand behind it
  memcpy(memory_.At(kCode, 4 * code_.size()), code_.data(), 4 * code_.size());
  for (uint32_t id = 0; id < 5; ++id) memory_.Map(kTables + id * kTableRoom, kTableRoom);
  const struct {
    uint32_t dataClass, dwords;
  } tables[] = {{ConstBuffer, 4}, {Uav, kDescriptorDwords}, {0, 0}, {Resource, kDescriptorDwords}, {Sampler, 4}};
  for (uint32_t table = 0; table < std::size(tables); ++table)
    for (uint32_t id = 0; id < 256 && tables[table].dwords; ++id) {
      const std::vector<uint32_t> dwords = userData({tables[table].dataClass, id, 0, tables[table].dwords, 0});
      const uint64_t row = kTables + table * kTableRoom + 4 * tables[table].dwords * id;
      memcpy(memory_.At(row, 4 * dwords.size()), dwords.data(), 4 * dwords.size());
    }
  const uint64_t pointers[2] = {kTables + kTableRoom, kTables + 3 * kTableRoom};
  memcpy(memory_.At(kTables + 2 * kTableRoom + kPointers, sizeof pointers), pointers, sizeof pointers);
  const std::array<uint32_t, 4> scratch = descriptor(kPrivate, ~0u, 0);
  memcpy(memory_.At(kTables + 2 * kTableRoom + 16, 16), scratch.data(), 16);   // from dword 4 on

  // One group after the other. What uses memory of all groups and doesn't end soon may wait for others, so it pauses.
  std::vector<std::unique_ptr<Group>> paused;
  for (uint32_t z = 0; z < groups[2]; ++z)
    for (uint32_t y = 0; y < groups[1]; ++y)
      for (uint32_t x = 0; x < groups[0]; ++x) {
        auto group = startGroup({x, y, z}, local);
        if (!runGroup(*group)) paused.push_back(std::move(group));
      }
  for (uint32_t turn = 0; !paused.empty(); ++turn) {
    if (turn == 1000) throw std::runtime_error("groups wait for each other for ever");
    paused.erase(std::remove_if(paused.begin(), paused.end(), [&](auto& group) { return runGroup(*group); }),
                 paused.end());
  }
  for (const auto& [place, value] : lateWords_) memory_.Word(place) = value;
  lateWords_.clear();
  memcpy(printfBuffer.data(), memory_.At(kMemory + printed, printfBuffer.size()), printfBuffer.size());
  for (size_t i = 0; i < arguments.size(); ++i)
    if ((arguments[i].kind == Argument::Buffer || arguments[i].kind == Argument::Image) && arguments[i].size)
      memcpy(arguments[i].data.get(), memory_.At(kMemory + addresses[i], arguments[i].size), arguments[i].size);
}

std::unique_ptr<GpuKernel::Group> GpuKernel::startGroup(const std::array<uint32_t, 3>& group,
                                                        const std::array<uint32_t, 3>& local) {
  constexpr uint32_t kLanes = sctest::Executor::kLanes, kExec = 126;
  const uint32_t threads = local[0] * local[1] * local[2], resources = output_.COMPUTE_PGM_RSRC2;
  const uint32_t waveBytes = output_.ScratchSize * 4 * kLanes, waves = (threads + kLanes - 1) / kLanes;
  std::unique_ptr<Group> started(new Group{{family_, code_, waves}, waveBytes * waves, {}});
  sctest::Executor& executor = started->executor;
  executor.HaveFlaws();
  executor.codeAddress = kCode;
  executor.lds.assign(output_.LDSByteSize, 0xCD);
  if (layout.localBytes) executor.AllowUnwrittenLocalMemory();
  if (waveBytes) executor.privateMemory = kPrivate;
  for (uint32_t w = 0; w < waves; ++w) {
    sctest::Executor::Wave& wave = executor.waves[w];
    wave.mode = output_.FloatMode | output_.clampMode << 8 | output_.IeeeMode << 9;
    for (const UserDataElement& element : elements_) {
      const std::vector<uint32_t> data = userData(element);
      for (uint32_t i = 0; i < element.count(); ++i) wave.scalar[element.start + i] = i < data.size() ? data[i] : 0;
    }
    uint32_t next = resources >> 1 & 31;           // behind the user data
    for (uint32_t i = 0; i < 3; ++i)
      if (resources >> (7 + i) & 1) wave.scalar[next++] = group[i];
    if (resources >> 10 & 1) ++next;
    if (resources & 1) wave.scalar[next++] = w * waveBytes;
    uint64_t lanes = 0;
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
      const uint32_t thread = w * kLanes + lane;
      const uint32_t id[3] = {thread % local[0], thread / local[0] % local[1], thread / local[0] / local[1]};
      if (thread >= threads) continue;
      lanes |= uint64_t(1) << lane;
      for (uint32_t i = 0; i <= (resources >> 11 & 3) && i < 3; ++i) wave.vector[i][lane] = id[i];
    }
    wave.scalar[kExec] = uint32_t(lanes);
    wave.scalar[kExec + 1] = uint32_t(lanes >> 32);
  }
  if (layout.readsUnwritten) executor.GiveZeros();
  return started;
}

// True: it has ended.
bool GpuKernel::runGroup(Group& group) {
  constexpr uint32_t kTurn = 20000, kMost = 100000000;
  sctest::Executor& executor = group.executor;
  if (group.privateBytes) memory_.Map(kPrivate, group.privateBytes);
  if (!group.privateMemory.empty())
    memcpy(memory_.At(kPrivate, group.privateBytes), group.privateMemory.data(), group.privateBytes);
  executor.memory = std::move(memory_);
  executor.gds.swap(gds_);
  executor.lateWords.swap(lateWords_);
  const std::string problem = executor.Run(kMost, kTurn);
  memory_ = std::move(executor.memory);
  gds_.swap(executor.gds);
  lateWords_.swap(executor.lateWords);
  if (!problem.empty()) throw std::runtime_error(problem);
  if (!executor.HasEnded()) {
    const uint8_t* place = memory_.At(kPrivate, group.privateBytes);
    if (group.privateBytes) group.privateMemory.assign(place, place + group.privateBytes);
    return false;
  }
  counts += executor.Total();
  waves += executor.waves.size();
  wavesOfGroup_ = executor.waves.size();
  return true;
}
