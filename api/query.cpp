// Questions about a program binary: what it holds, and what the metadata of a kernel says.
//
// Every answer is first made as bytes, so that one place follows the size protocol: without a buffer the
// caller learns the size; a buffer that is too small gets nothing.
#include <cstddef>
#include <cstring>

#include "api/guard.h"
#include "api/slots.h"
#include "binary/binary_container.h"
#include "binary/kernel_metadata_record.h"

namespace {

VtcError answer(std::string_view data, void* out, size_t* size) {
  if (!out) {
    *size = data.size();
    return VTC_SUCCESS;
  }
  if (*size < data.size()) return VTC_ERROR;
  if (!data.empty()) memcpy(out, data.data(), data.size());
  return VTC_SUCCESS;
}

template <class Record>
std::string_view bytesOf(const Record& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

// "__OpenCL_foo_metadata" is kernel foo, and so is "__OpenCL___OpenCL_foo_kernel_metadata". Empty: neither.
std::string_view kernelOfMetadata(std::string_view symbol) {
  constexpr std::string_view prefix = "__OpenCL_", metadata = "_metadata", kernel = "_kernel";
  auto dropSuffix = [](std::string_view& name, std::string_view suffix) {
    if (name.size() < suffix.size() || name.substr(name.size() - suffix.size()) != suffix) return false;
    name.remove_suffix(suffix.size());
    return true;
  };
  const size_t first = symbol.find(prefix);
  if (first == symbol.npos || !dropSuffix(symbol, metadata)) return {};
  if (symbol.size() < first + prefix.size()) return {};
  std::string_view name = symbol.substr(first + prefix.size());
  const size_t second = name.find(prefix);
  if (second == name.npos) return name;
  name.remove_prefix(second + prefix.size());
  return dropSuffix(name, kernel) ? name : std::string_view();
}

VtcError queryKernelNames(const BinaryContainer& container, void* out, size_t* size) {
  std::string names;
  for (const std::string& symbol : container.listSymbolNames(VTC_SEC_RODATA))
    if (std::string_view kernel = kernelOfMetadata(symbol); !kernel.empty()) names.append(kernel) += ' ';
  if (names.empty()) return out ? VtcError(VTC_ERROR) : answer({}, out, size);
  return answer({names.c_str(), names.size() + 1}, out, size);
}

// The caller's records, one of zeros behind them, and their texts. `makeRecord(i, texts)` makes record i,
// which points into the copy of the texts at `texts`.
template <class Record, class Make>
VtcError queryRecords(size_t count, std::string_view texts, void* out, size_t* size, Make makeRecord) {
  const size_t recordsSize = (count + 1) * sizeof(Record);
  if (!out) {
    *size = recordsSize + texts.size();
    return VTC_SUCCESS;
  }
  if (*size < recordsSize + texts.size()) return VTC_ERROR;
  char* to = static_cast<char*>(out);
  memset(to, 0, recordsSize);
  if (!texts.empty()) memcpy(to + recordsSize, texts.data(), texts.size());
  for (size_t i = 0; i < count; i++) {
    const Record record = makeRecord(i, to + recordsSize);
    memcpy(to + i * sizeof record, &record, sizeof record);
  }
  return VTC_SUCCESS;
}

VtcError queryArguments(const StoredKernelMetadata& kernel, void* out, size_t* size) {
  return queryRecords<KernelArgRecord>(
      kernel.args.size(), kernel.argTexts, out, size, [&](size_t i, const char* texts) {
        const StoredKernelMetadata::Argument& arg = kernel.args[i];
        KernelArgRecord record{};
        record.recordSize = sizeof record;
        record.nameLength = arg.record.nameLength;
        record.typeNameLength = arg.record.typeNameLength;
        record.name = texts + (arg.name.data() - kernel.argTexts.data());
        record.typeName = texts + (arg.typeName.data() - kernel.argTexts.data());
        record.as = arg.record.as;
        record.argKind = arg.record.argKind;
        record.isConst = arg.record.isConst;
        return record;
      });
}

VtcError queryPrintfs(const StoredKernelMetadata& kernel, void* out, size_t* size) {
  return queryRecords<PrintfRecord>(
      kernel.printfs.size(), kernel.printfTexts, out, size, [&](size_t i, const char* texts) {
        const StoredKernelMetadata::Printf& printf = kernel.printfs[i];
        PrintfRecord record{};
        record.recordSize = sizeof record;
        record.printfId = printf.record.printfId;
        record.argSizeCount = printf.record.argSizeCount;
        record.formatLength = printf.record.formatLength;
        record.argSizes =
            reinterpret_cast<const uint32_t*>(texts + (printf.argSizes.data() - kernel.printfTexts.data()));
        record.format = texts + (printf.format.data() - kernel.printfTexts.data());
        return record;
      });
}

VtcError queryKernel(const StoredKernelMetadata& kernel, VtcQueryType query, void* out, size_t* size) {
  const KernelMetadataRecord& r = kernel.fixed;
  auto field = [&](const auto& value) { return answer(bytesOf(value), out, size); };
  auto fields = [&](const auto& first, size_t bytes) {
    return answer({bytesOf(first).data(), bytes}, out, size);
  };
  switch (query) {
    case VTC_QUERY_METADATA_VERSION: return field(r.version);
    case VTC_QUERY_DEVICE_NAME: return answer(kernel.deviceName, out, size);
    case VTC_QUERY_MEMORY_SIZES: return fields(r.hwLocalSize, 24);
    case VTC_QUERY_KERNEL_FLAGS: return field(r.flags);
    case VTC_QUERY_UNIQUE_ID: return field(r.uniqueId);
    case VTC_QUERY_RESOURCE_IDS: return fields(r.uavId, 20);
    case VTC_QUERY_REQD_WORK_GROUP_SIZE: return field(r.reqdWorkGroupSize);
    case VTC_QUERY_RESERVED_SIZE: return field(r.reservedSize);
    case VTC_QUERY_ARGUMENTS: return queryArguments(kernel, out, size);
    case VTC_QUERY_PRINTF_INFO: return queryPrintfs(kernel, out, size);
    case VTC_QUERY_EMPTY: return out ? VtcError(VTC_ERROR) : answer({}, out, size);
    case VTC_QUERY_ENQUEUES_KERNEL: return field(r.enqueuesKernel);
    case VTC_QUERY_KERNEL_INDEX: return field(r.kernelIndex);
    case VTC_QUERY_KERNEL_NAME: return answer(kernel.kernelName, out, size);
    case VTC_QUERY_FIXED_WORD: return field(r.fixedWord);
    case VTC_QUERY_WAVES_PER_SIMD_HINT: return field(r.wavesPerSimdHint);
    case VTC_QUERY_WORK_GROUP_SIZE_HINT: return field(r.workGroupSizeHint);
    case VTC_QUERY_VEC_TYPE_HINT: return answer(kernel.vecTypeHint, out, size);
    default: return VTC_INVALID_QUERY;
  }
}

}  // namespace

namespace builtin {

VtcError queryInfo(CompilerHandle* compiler, BinaryHandle* binary, VtcQueryType query, const char* kernel,
                   void* out, size_t* size) {
  if (!size) return VTC_ERROR;
  if (!binary->container) return VTC_ELF_ERROR;
  const BinaryContainer& container = *binary->container;
  auto yesNo = [&](bool yes) { return answer({yes ? "\1" : "\0", 1}, out, size); };
  switch (query) {
    case VTC_QUERY_KERNEL_NAMES: return queryKernelNames(container, out, size);
    case VTC_QUERY_HAS_LLVMIR: return yesNo(container.hasSection(VTC_SEC_LLVMIR));
    case VTC_QUERY_HAS_VERSION: return yesNo(container.hasSection(VTC_SEC_COMMENT));
    case VTC_QUERY_HAS_BRIG: return yesNo(container.hasSection(VTC_SEC_BRIG));
    case VTC_QUERY_HAS_ISA: return yesNo(container.hasSection(VTC_SEC_ISA));
    case VTC_QUERY_HAS_SPIR: return yesNo(container.hasSection(VTC_SEC_SPIR));
    case VTC_QUERY_HAS_SPIRV: return yesNo(container.hasSection(VTC_SEC_SPIRV));
    case VTC_QUERY_HAS_HSAIL_TEXT:
      return yesNo(container.hasSymbol(VTC_SEC_CG, symbolName(VTC_SYM_HSAIL_TEXT, "main")));
    case VTC_QUERY_HAS_LOADER_MAP:
      return yesNo(container.hasSymbol(VTC_SEC_CG, symbolName(VTC_SYM_LOADER_MAP)));
  }

  if (!kernel) return VTC_INVALID_ARG;
  // x86 kernels have no such ids.
  if (binary->target.arch == VTC_ARCH_X86 && query >= VTC_QUERY_KERNEL_FLAGS &&
      query <= VTC_QUERY_RESOURCE_IDS)
    return VTC_ERROR;
  size_t recordSize = 0;
  VtcError error = VTC_SUCCESS;
  const void* record =
      compiler->clLoader.extractSymbol(compiler, binary, &recordSize, VTC_SEC_RODATA,
                                       symbolName(VTC_SYM_KERNEL_METADATA, kernel).c_str(), &error);
  if (error) return error;
  StoredKernelMetadata metadata;
  if (!record || !metadata.read({static_cast<const char*>(record), recordSize})) return VTC_ELF_ERROR;
  return queryKernel(metadata, query, out, size);
}

VtcError disassemble(CompilerHandle* compiler, BinaryHandle* binary, const char* kernel, VtcLogFunc log) {
  VtcError error = VTC_SUCCESS;
  const BackEndLoader& backEnd = compiler->backEndLoader;
  void* phase = backEnd.create(compiler, binary, log, &error);
  if (!error) {
    size_t size = 0;
    const void* isa = compiler->clLoader.getDeviceBinary(compiler, binary, kernel, &size, &error);
    if (!error) error = backEnd.disassemble(phase, kernel, isa, size);
  }
  const VtcError destroyed = phase ? backEnd.destroy(phase) : VtcError(VTC_SUCCESS);
  return error ? reportError(compiler, error, log) : destroyed;
}

}  // namespace builtin
