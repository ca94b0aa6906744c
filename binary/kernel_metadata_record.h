// What a program binary says about each of its kernels, in memory and as stored.
//
// The back end reads a kernel's metadata from the IL text into a KernelMetadata, encodes it, and stores
// the bytes as the symbol "__OpenCL_foo_metadata". One stored record, without padding between its parts:
//
//     KernelMetadataRecord                         164 bytes
//     kernel name, device name, vector-type hint   each with its NUL
//     StoredArgRecord for each argument            64 bytes each, one more of zeros
//     name and type name of each argument          each with its NUL
//     StoredPrintfRecord for each printf           24 bytes each, one more of zeros
//     argument sizes and format of each printf     u32 each; the text with its NUL
//
// A stored record has words of 4 bytes where the public one has pointers, so files don't depend on the word
// size. They are 0; whoever hands records to a caller points the public ones at the texts.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "vtc.h"

// KernelArgRecord and PrintfRecord as stored.
struct StoredArgRecord {
  uint32_t recordSize;  // 64
  uint32_t nameLength, typeNameLength;
  uint32_t name, typeName;  // places of pointers
  decltype(KernelArgRecord::as) as;
  KernelArgKind argKind;
  uint8_t isConst;
  uint8_t reserved[3];
};
static_assert(sizeof(StoredArgRecord) == 64);

struct StoredPrintfRecord {
  uint32_t recordSize;  // 24
  uint32_t printfId;
  uint32_t argSizeCount, formatLength;
  uint32_t argSizes, format;  // places of pointers
};
static_assert(sizeof(StoredPrintfRecord) == 24);

struct KernelArgMetadata {
  std::string name;
  std::string typeName;
  StoredArgRecord record{};  // the kind, its words and isConst; the encoder fills the rest
};

struct PrintfMetadata {
  uint32_t printfId;
  std::vector<uint32_t> argSizes;
  std::string format;
};

struct KernelMetadata {
  std::string kernelName;  // the IL function's: "__OpenCL_foo_kernel"
  uint32_t version[3] = {};
  std::string deviceName;
  std::vector<std::string> errors, warnings;  // "code:message"
  // Bytes of memory.
  uint32_t localSize = 0, privateSize = 0, regionSize = 0;
  uint32_t hwLocalSize = 0, hwPrivateSize = 0, hwRegionSize = 0;
  // Flags: 0 or 1.
  uint32_t compilerWrite = 0, dataReqd = 0, packedReg = 0, otherFlag = 0, gws = 0, swgws = 0;
  uint32_t lws = 0;
  uint32_t uniqueId = 0;  // the IL function's number
  uint32_t uavId = 0, privateId = 0, printfId = 0, cbId = 0;
  std::vector<KernelArgMetadata> args;
  std::map<uint32_t, std::string> reflections;  // argument index to type name
  std::map<std::string, uint32_t> constArgs;    // names of const arguments
  std::vector<PrintfMetadata> printfs;
  bool hasReqdWorkGroupSize = false, hasWorkGroupSizeHint = false;
  uint32_t reqdWorkGroupSize[3] = {}, workGroupSizeHint[3] = {};
  bool enqueuesKernel = false;
  uint32_t kernelIndex = 0;
  uint32_t memBound = 0;
  uint32_t wavesPerSimdHint = ~0u;
  std::string vecTypeHint;
};

enum KernelFlag : uint32_t {
  KERNEL_COMPILER_WRITE = 0x1,
  KERNEL_DATA_REQD = 0x2,
  KERNEL_REQD_WORK_GROUP_SIZE = 0x4,
  KERNEL_LWS = 0x8,
  KERNEL_PACKED_REG = 0x10,
  KERNEL_OTHER = 0x20,
  KERNEL_PRINTF = 0x40,
  KERNEL_OLD_HARDWARE = 0x80,  // hardware families below 110
  KERNEL_USES_MEMORY = 0x100,
  KERNEL_OLD_HARDWARE_PRIVATE = 0x200,
  KERNEL_GWS = 0x800,
  KERNEL_SWGWS = 0x1000,
};

struct KernelMetadataRecord {
  uint32_t structSize;  // 164
  uint32_t totalSize;   // with everything that follows
  uint32_t version[3];
  uint32_t flags;  // KernelFlag
  uint32_t uniqueId, uavId, privateId;
  uint32_t fixedIds[3];  // always 1, 1, 2
  uint32_t reqdWorkGroupSize[3], reservedSize[3];
  uint32_t kernelNameLength, deviceNameLength;
  uint32_t hwLocalSize, localSize, hwPrivateSize, privateSize, hwRegionSize, regionSize;
  uint32_t argCount, printfCount;
  uint32_t args, printfs, kernelName, deviceName;  // room for a reader's pointers
  uint8_t enqueuesKernel;
  uint8_t padding[3];
  uint32_t kernelIndex;
  uint32_t fixedWord;  // always 6
  uint32_t wavesPerSimdHint;
  uint32_t workGroupSizeHint[3];
  uint32_t vecTypeHintLength, vecTypeHint;
};
static_assert(sizeof(KernelMetadataRecord) == 164);

// Always stores the record's size. With a buffer, which must hold that many bytes, also writes the record.
void encodeKernelMetadata(const TargetInfo* target, const KernelMetadata& md, void* buffer, uint32_t* size);

// A stored record taken apart, as views into its bytes.
struct StoredKernelMetadata {
  struct Argument {
    StoredArgRecord record;
    std::string_view name, typeName;
  };
  struct Printf {
    StoredPrintfRecord record;
    std::string_view argSizes, format;  // argSizes: the bytes of its u32s
  };

  KernelMetadataRecord fixed;
  std::string_view kernelName, deviceName, vecTypeHint;
  std::string_view argPart, printfPart;    // records, terminator and their texts
  std::string_view argTexts, printfTexts;  // the texts alone
  std::vector<Argument> args;
  std::vector<Printf> printfs;

  // Stored bytes may come from anywhere: false unless every size and count in them fits.
  bool read(std::string_view bytes);
};
