// A debugger's own kernel arguments: one more argument in a kernel's stored metadata, and out again.
//
// The record is edited as bytes, since all of it but one argument stays as it is:
//
//     fixed part, strings | arg 0 | arg 1 | zeros | names of 0 | names of 1 | printf part
//                                         ^ record               ^ "_debug_NAME", ""
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "api/slots.h"
#include "binary/kernel_metadata_record.h"
#include "binary/kinds.h"
#include "common/targets.h"

namespace {

constexpr std::string_view kPrefix = "_debug_";
constexpr uint32_t kSlotSize = 16;  // arguments start at multiples of it

struct StoredRecord {
  CompilerHandle* compiler;
  BinaryHandle* binary;
  std::string symbol;
  std::string bytes;
  StoredKernelMetadata parts;  // views into bytes

  VtcError read(const char* kernel) {
    if (!isZorilTarget(binary->target)) return VTC_UNSUPPORTED;
    symbol = symbolName(VTC_SYM_KERNEL_METADATA, kernel);
    size_t size = 0;
    VtcError error = VTC_SUCCESS;
    const void* data =
        compiler->clLoader.extractSymbol(compiler, binary, &size, VTC_SEC_RODATA, symbol.c_str(), &error);
    if (error) return error;
    if (!data || !size) return VTC_ELF_ERROR;
    bytes.assign(static_cast<const char*>(data), size);
    return parts.read(bytes) ? VTC_SUCCESS : VTC_ELF_ERROR;
  }

  size_t offsetOf(std::string_view part) const { return part.data() - bytes.data(); }
  size_t recordOffset(size_t argument) const {
    return offsetOf(parts.argPart) + argument * sizeof(StoredArgRecord);
  }

  // Inserting replaces the old record.
  VtcError store(uint32_t argCount) {
    const uint32_t totalSize = bytes.size();
    memcpy(&bytes[offsetof(KernelMetadataRecord, totalSize)], &totalSize, 4);
    memcpy(&bytes[offsetof(KernelMetadataRecord, argCount)], &argCount, 4);
    return compiler->clLoader.insertSymbol(compiler, binary, bytes.data(), bytes.size(), VTC_SEC_RODATA,
                                           symbol.c_str());
  }
};

// Where the argument lies in the constant buffer; null for a sampler, which isn't there.
uint32_t* offsetWord(StoredArgRecord& arg) {
  switch (arg.argKind) {
    case VTC_ARG_IMAGE: return &arg.as.image.cbOffset;
    case VTC_ARG_COUNTER: return &arg.as.counter.cbOffset;
    case VTC_ARG_VALUE: return &arg.as.value.cbOffset;
    case VTC_ARG_POINTER: return &arg.as.pointer.cbOffset;
    case VTC_ARG_SEMAPHORE: return &arg.as.semaphore.cbOffset;
    case VTC_ARG_QUEUE: return &arg.as.queue.cbOffset;
    default: return nullptr;
  }
}

uint32_t slotSize(const StoredArgRecord& arg) {
  if (arg.argKind != VTC_ARG_VALUE) return kSlotSize;
  uint32_t elementSize = 4;
  switch (arg.as.value.dataType) {
    case VTC_DATA_I64:
    case VTC_DATA_U64:
    case VTC_DATA_DOUBLE: elementSize = 8; break;
    case 13:
    case 14: elementSize = 16; break;
  }
  const uint32_t slots = (uint64_t(elementSize) * arg.as.value.count + kSlotSize - 1) / kSlotSize;
  return std::max(1u, slots) * kSlotSize;
}

uint32_t nextFreeOffset(StoredKernelMetadata& metadata) {
  uint32_t end = 0;
  for (auto& arg : metadata.args)
    if (const uint32_t* offset = offsetWord(arg.record); offset && *offset >= end)
      end = *offset + slotSize(arg.record);
  return end;
}

}  // namespace

namespace builtin {

VtcError dbgAddArgument(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel, const char* name,
                        uint8_t flag) {
  StoredRecord stored{compiler, binary};
  if (VtcError error = stored.read(kernel)) return error;

  const std::string fullName = std::string(kPrefix) + name;
  StoredArgRecord arg{};
  arg.recordSize = sizeof arg;
  arg.nameLength = fullName.size();
  const uint32_t offset = nextFreeOffset(stored.parts);
  if (flag) {
    arg.argKind = VTC_ARG_VALUE;
    arg.as.value = {4, 2, offset, VTC_DATA_U32};
  } else {
    arg.argKind = VTC_ARG_POINTER;
    arg.as.pointer = {
        1, 2, offset, stored.parts.fixed.uavId, 4, VTC_DATA_U32, VTC_SPACE_GLOBAL, VTC_ACCESS_READ_WRITE,
        0, 0, 0, 0};
  }
  const uint32_t count = stored.parts.args.size();
  const size_t recordAt = stored.recordOffset(count), namesAt = stored.offsetOf(stored.parts.printfPart);
  stored.bytes.insert(namesAt, fullName + std::string(2, '\0'));  // the later place first
  stored.bytes.insert(recordAt, reinterpret_cast<const char*>(&arg), sizeof arg);
  return stored.store(count + 1);
}

VtcError dbgRemoveArgument(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel,
                           const char* name) {
  StoredRecord stored{compiler, binary};
  if (VtcError error = stored.read(kernel)) return error;

  auto& args = stored.parts.args;
  const std::string fullName = std::string(kPrefix) + name;
  auto removed = std::find_if(args.begin(), args.end(), [&](auto& arg) { return arg.name == fullName; });
  if (removed == args.end()) return VTC_INVALID_ARG;

  // Arguments behind it move up in the constant buffer.
  const uint32_t freed = removed->record.as.words[2];
  for (size_t i = 0; i < args.size(); i++) {
    uint32_t* offset = offsetWord(args[i].record);
    if (!offset || *offset < freed) continue;
    *offset -= kSlotSize;
    memcpy(&stored.bytes[stored.recordOffset(i)], &args[i].record, sizeof(StoredArgRecord));
  }
  const uint32_t count = args.size();
  const size_t recordAt = stored.recordOffset(removed - args.begin()),
               namesAt = stored.offsetOf(removed->name);
  stored.bytes.erase(namesAt, removed->name.size() + removed->typeName.size() + 2);
  stored.bytes.erase(recordAt, sizeof(StoredArgRecord));
  return stored.store(count - 1);
}

}  // namespace builtin
