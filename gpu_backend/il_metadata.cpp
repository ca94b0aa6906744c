// What the lines of a metadata block hold, and what they mean for a kernel.
//
//     ;pointer:out:float:1:1:0:uav:11:4:RW:0:0:0
//
// `visit` lists a line's fields in order; `read` adds the line to a KernelMetadata, and for an argument
// `fill` gives the words that the stored record has for its kind.
#include <algorithm>
#include <iterator>

#include "gpu_backend/il_program.h"

namespace {

template <class Row, size_t size>
const Row* findByPrefix(const Row (&rows)[size], std::string_view text) {
  auto row =
      std::find_if(std::begin(rows), std::end(rows), [&](const Row& r) { return startsWith(text, r.word); });
  return row == std::end(rows) ? nullptr : row;
}

// Where single values and flags go. A later row is only for words that no earlier one begins.
struct Destination {
  std::string_view word;
  uint32_t KernelMetadata::*field;
};

constexpr Destination kIntegers[] = {
    {";uavid", &KernelMetadata::uavId},
    {";privateid", &KernelMetadata::privateId},
    {";printfid", &KernelMetadata::printfId},
    {";cbid", &KernelMetadata::cbId},
    {";lws", &KernelMetadata::lws},
    {";kernel_index", &KernelMetadata::kernelIndex},
    {";WavesPerSimdHint", &KernelMetadata::wavesPerSimdHint},
    {";membound", &KernelMetadata::memBound},
};

constexpr Destination kMemorySizes[] = {
    {"local", &KernelMetadata::localSize},
    {"region", &KernelMetadata::regionSize},
    {"private", &KernelMetadata::privateSize},
    {"hwprivate", &KernelMetadata::hwPrivateSize},
    {"uavprivate", &KernelMetadata::hwPrivateSize},
    {"hwregion", &KernelMetadata::hwRegionSize},
    {"", &KernelMetadata::hwLocalSize},
};

constexpr Destination kFlags[] = {
    {"compilerwrite", &KernelMetadata::compilerWrite},
    {"datareqd", &KernelMetadata::dataReqd},
    {"packedreg", &KernelMetadata::packedReg},
    {"gws", &KernelMetadata::gws},
    {"swgws", &KernelMetadata::swgws},
    {"", &KernelMetadata::otherFlag},
};

struct Code {
  std::string_view word;
  uint32_t code;
};

constexpr Code kDataTypes[] = {
    {"i8", VTC_DATA_I8},       {"i16", VTC_DATA_I16},       {"i32", VTC_DATA_I32},
    {"i64", VTC_DATA_I64},     {"u8", VTC_DATA_U8},         {"u16", VTC_DATA_U16},
    {"u32", VTC_DATA_U32},     {"u64", VTC_DATA_U64},       {"half", VTC_DATA_HALF},
    {"float", VTC_DATA_FLOAT}, {"double", VTC_DATA_DOUBLE}, {"struct", VTC_DATA_STRUCT},
    {"union", VTC_DATA_UNION}, {"event", VTC_DATA_EVENT},   {"", VTC_DATA_OPAQUE},
};

constexpr Code kAddressSpaces[] = {
    {"g", VTC_SPACE_GLOBAL},     {"p", VTC_SPACE_PRIVATE},      {"l", VTC_SPACE_LOCAL},
    {"uav", VTC_SPACE_UAV},      {"c", VTC_SPACE_CONSTANT},     {"r", VTC_SPACE_REGION},
    {"hl", VTC_SPACE_HW_LOCAL},  {"hp", VTC_SPACE_HW_PRIVATE},  {"hc", VTC_SPACE_HW_CONSTANT},
    {"hr", VTC_SPACE_HW_REGION}, {"up", VTC_SPACE_UAV_PRIVATE}, {"uc", VTC_SPACE_UAV_CONSTANT},
};

ArgAccess accessCode(std::string_view word) {
  return word == "RO" ? VTC_ACCESS_READ : word == "WO" ? VTC_ACCESS_WRITE : VTC_ACCESS_READ_WRITE;
}

// A shorter list leaves zeros.
void readThree(const std::vector<uint32_t>& values, uint32_t (&three)[3]) {
  std::fill(std::begin(three), std::end(three), 0);
  std::copy_n(values.begin(), std::min<size_t>(values.size(), 3), three);
}

}  // namespace

uint32_t argDataTypeCode(std::string_view typeName) {
  return typeName == "i1" ? uint32_t(VTC_DATA_I1) : findByPrefix(kDataTypes, typeName)->code;
}

uint32_t addressSpaceCode(std::string_view word) {
  for (const Code& space : kAddressSpaces)
    if (word == space.word) return space.code;
  return VTC_SPACE_OTHER;
}

// ---- Lines about the kernel

void MDString::visit(MDFields& fields) {
  if (keyword != ";error" && keyword != ";warning") return fields.compound(value);
  const size_t colon = std::min(value.find(':'), value.size());
  std::string code = value.substr(0, colon), message = value.substr(std::min(colon + 1, value.size()));
  fields.compound(code);
  fields.spaced(message);
  value = code + ":" + message;
}

void MDString::read(KernelMetadata& md) const {
  if (keyword == ";device")
    md.deviceName = value;
  else if (keyword == ";vth")
    md.vecTypeHint = value;
  else if (auto& messages = keyword == ";error" ? md.errors : md.warnings;   // each function of a kernel may have it
           std::find(messages.begin(), messages.end(), value) == messages.end())
    messages.push_back(value);
}

void MDInteger::read(KernelMetadata& md) const {
  if (keyword == ";uniqueid") {
    if (!md.uniqueId) md.uniqueId = value;
  } else if (keyword == ";enqueue_kernel") {
    md.enqueuesKernel = value;
  } else {
    md.*findByPrefix(kIntegers, keyword)->field = value;
  }
}

void MDIntegerList::read(KernelMetadata& md) const {
  if (keyword == ";version") {
    readThree(values, md.version);
  } else if (keyword == ";cws") {
    md.hasReqdWorkGroupSize = true;
    readThree(values, md.reqdWorkGroupSize);
  } else if (keyword == ";wsh") {
    md.hasWorkGroupSizeHint = true;
    readThree(values, md.workGroupSizeHint);
  }  // ";function" and ";intrinsic" are for the link
}

void MDMemory::visit(MDFields& fields) {
  fields.word(memoryKind);
  hasSize = fields.more();
  if (hasSize) fields.number(size);
}

void MDMemory::read(KernelMetadata& md) const { md.*findByPrefix(kMemorySizes, memoryKind)->field += size; }

void MDFlag::visit(MDFields& fields) {
  if (keyword == ";memory") fields.word(name);
}

void MDFlag::read(KernelMetadata& md) const { md.*findByPrefix(kFlags, name)->field = 1; }

void MDPrintf::read(KernelMetadata& md) const {
  PrintfMetadata printf{values[0], {}, format};
  if (values.size() > 2) printf.argSizes.assign(values.begin() + 2, values.end());
  md.printfs.push_back(std::move(printf));
}

// ---- Arguments

void MDGenericArg::read(KernelMetadata& md) const {
  KernelArgMetadata arg{argName};
  fill(arg.record);
  md.args.push_back(std::move(arg));
}

void MDSampler::visit(MDFields& fields) {
  fields.compound(argName);
  fields.number(id);
  uint32_t isKnown = !isArgument;
  fields.number(isKnown);
  isArgument = !isKnown;
  fields.number(value);
}

void MDSampler::fill(StoredArgRecord& record) const {
  record.argKind = VTC_ARG_SAMPLER;
  record.as.sampler = {id, isArgument, value};
}

void MDImage::visit(MDFields& fields) {
  fields.compound(argName);
  fields.compound(dimension);
  fields.word(access);
  fields.number(resourceId);
  fields.number(cbIndex);
  fields.number(cbOffset);
}

void MDImage::fill(StoredArgRecord& record) const {
  const bool isArray = dimension == "1DA" || dimension == "2DA", isBuffer = dimension == "1DB";
  record.argKind = VTC_ARG_IMAGE;
  record.as.image = {
      resourceId,        cbIndex, cbOffset, accessCode(access), dimension == "2D" || isArray || isBuffer,
      dimension == "1D", isArray, isBuffer};
}

void MDCounter::visit(MDFields& fields) {
  fields.compound(argName);
  fields.number(bits);
  fields.number(id);
  fields.number(cbIndex);
  fields.number(cbOffset);
}

void MDCounter::fill(StoredArgRecord& record) const {
  record.argKind = VTC_ARG_COUNTER;
  record.as.counter = {bits == 32, id, cbIndex, cbOffset};
}

void MDSemaphore::visit(MDFields& fields) {
  fields.compound(argName);
  fields.number(id);
  fields.number(cbIndex);
  fields.number(cbOffset);
}

void MDSemaphore::fill(StoredArgRecord& record) const {
  record.argKind = VTC_ARG_SEMAPHORE;
  record.as.semaphore = {id, cbIndex, cbOffset};
}

void MDValue::visit(MDFields& fields) {
  fields.compound(argName);
  fields.compound(typeName);
  fields.number(count);
  fields.number(cbIndex);
  fields.number(cbOffset);
}

void MDValue::fill(StoredArgRecord& record) const {
  record.argKind = VTC_ARG_VALUE;
  record.as.value = {count, cbIndex, cbOffset, argDataTypeCode(typeName)};
}

void MDPointer::visit(MDFields& fields) {
  MDValue::visit(fields);
  fields.word(addressSpace);
  fields.number(bufferId);
  fields.number(alignment);
  if (!fields.more()) return;
  fields.word(access);
  if (!fields.more()) return;
  fields.number(isVolatile);
  fields.number(isRestrict);
  if (fields.more()) fields.number(isPipe);
}

void MDPointer::fill(StoredArgRecord& record) const {
  record.argKind = VTC_ARG_POINTER;
  record.as.pointer = {1,
                       cbIndex,
                       cbOffset,
                       bufferId,
                       alignment,
                       argDataTypeCode(typeName),
                       addressSpaceCode(addressSpace),
                       accessCode(access),
                       isVolatile != 0,
                       isRestrict != 0,
                       isPipe != 0,
                       0};
}

void MDQueue::visit(MDFields& fields) {
  MDValue::visit(fields);
  fields.word(addressSpace);
}

void MDQueue::fill(StoredArgRecord& record) const {
  record.argKind = VTC_ARG_QUEUE;
  record.as.queue = {1, cbIndex, cbOffset, argDataTypeCode(typeName), addressSpaceCode(addressSpace)};
}

// ---- Blocks

const MDEntry* MDBlock::find(std::string_view entryName) const {
  auto entry = std::find_if(entries.rbegin(), entries.rend(), [&](auto& e) { return e->name == entryName; });
  return entry == entries.rend() ? nullptr : entry->get();
}

void MDBlock::readMetadata(KernelMetadata& md) const {
  for (const auto& entry : entries) entry->read(md);
  // What lines say about arguments may stand before or behind them, and in another function's block.
  for (KernelArgMetadata& arg : md.args)
    if (md.constArgs.count(arg.name)) arg.record.isConst = 1;
  for (const auto& [index, typeName] : md.reflections)
    if (index < md.args.size()) md.args[index].typeName = typeName;
}
