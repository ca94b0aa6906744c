/*
 * Converts a kernel's metadata to its stored record and takes stored records apart again.
 * encodeKernelMetadata sizes the record with encodedSize, fills the fixed part and then appends
 * the texts and tables through a Writer. StoredKernelMetadata::read walks the same parts in the
 * same order through a Reader, which checks each step against the bytes left. A change to the
 * order or size of a part therefore has to be made in encodedSize, the encoder and read together.
 */
#include "binary/kernel_metadata_record.h"

#include <cstring>

#include "common/targets.h"

namespace {

// A size or switch counts as set when it isn't 0. In a hardware family below 110, a hwPrivateSize
// of 16 alone gives 0x80 | 0x100 | 0x200 = 0x380.
uint32_t flagsOf(const KernelMetadata& md, uint32_t hwFamily) {
  bool usesMemory = md.hwLocalSize || md.localSize || md.hwRegionSize || md.regionSize || md.hwPrivateSize ||
                    md.privateSize;
  bool oldHardware = hwFamily < 110;
  uint32_t flags = 0;
  auto set = [&](bool condition, KernelFlag flag) {
    if (condition) flags |= flag;
  };
  set(md.compilerWrite, KERNEL_COMPILER_WRITE);
  set(md.dataReqd, KERNEL_DATA_REQD);
  set(md.hasReqdWorkGroupSize, KERNEL_REQD_WORK_GROUP_SIZE);
  set(md.lws, KERNEL_LWS);
  set(md.packedReg, KERNEL_PACKED_REG);
  set(md.otherFlag, KERNEL_OTHER);
  set(!md.printfs.empty(), KERNEL_PRINTF);
  set(oldHardware, KERNEL_OLD_HARDWARE);
  set(usesMemory, KERNEL_USES_MEMORY);
  set(oldHardware && md.hwPrivateSize, KERNEL_OLD_HARDWARE_PRIVATE);
  set(md.gws, KERNEL_GWS);
  set(md.swgws, KERNEL_SWGWS);
  return flags;
}

size_t encodedSize(const KernelMetadata& md) {
  // The 3 is for the NULs of the three texts, and each + 1 for a record of zeros. Names of 10 and
  // 4 characters, no hint, no printf and one argument "a" of type "int*" give 164 + 14 + 3 + 128 +
  // 24 + 7 = 340.
  size_t size = sizeof(KernelMetadataRecord) + md.kernelName.size() + md.deviceName.size() +
                md.vecTypeHint.size() + 3 + sizeof(StoredArgRecord) * (md.args.size() + 1) +
                sizeof(StoredPrintfRecord) * (md.printfs.size() + 1);
  for (const KernelArgMetadata& arg : md.args) size += arg.name.size() + arg.typeName.size() + 2;
  for (const PrintfMetadata& printf : md.printfs)
    size += 4 * printf.argSizes.size() + printf.format.size() + 1;
  return size;
}

// Doesn't check for room: the buffer must hold what encodedSize computed.
struct Writer {
  char* at;

  void bytes(const void* data, size_t size) {
    // An empty vector may give a null pointer, which memcpy must not get even for 0 bytes.
    if (size) memcpy(at, data, size);
    at += size;
  }
  void text(const std::string& text) { bytes(text.c_str(), text.size() + 1); }
  template <class Record>
  void terminator() {
    memset(at, 0, sizeof(Record));
    at += sizeof(Record);
  }
};

struct Reader {
  std::string_view rest;
  // Once false it stays false, so a caller can make several reads and check afterwards.
  bool ok = true;

  std::string_view bytes(size_t size) {
    // A read that is too long returns what is left and never goes past the end.
    if (size > rest.size()) {
      ok = false;
      size = rest.size();
    }
    std::string_view result = rest.substr(0, size);
    rest.remove_prefix(size);
    return result;
  }
  template <class Record>
  Record record() {
    Record result{};
    std::string_view data = bytes(sizeof result);
    // Copied because a record can follow texts of odd length and be unaligned. A failed read
    // returns zeros.
    if (ok) memcpy(&result, data.data(), sizeof result);
    return result;
  }
  std::string_view text(uint32_t length) {
    std::string_view result = bytes(length);
    std::string_view end = bytes(1);
    // end has a character only while ok is true, so ok has to be tested first.
    ok = ok && end[0] == 0;
    return result;
  }
};

}  // namespace

void encodeKernelMetadata(const TargetInfo* target, const KernelMetadata& md, void* buffer, uint32_t* size) {
  *size = encodedSize(md);
  if (!buffer) return;

  // Starts from zeros, so the reserved words, the places of pointers and unset work-group sizes
  // are stored as 0.
  KernelMetadataRecord fixed{};
  fixed.structSize = sizeof fixed;
  fixed.totalSize = *size;
  memcpy(fixed.version, md.version, sizeof fixed.version);
  fixed.flags = flagsOf(md, chipHardwareFamily(*target));
  fixed.uniqueId = md.uniqueId;
  fixed.uavId = md.uavId;
  fixed.privateId = md.privateId;
  fixed.fixedIds[0] = fixed.fixedIds[1] = 1;
  fixed.fixedIds[2] = 2;
  if (md.hasReqdWorkGroupSize) memcpy(fixed.reqdWorkGroupSize, md.reqdWorkGroupSize, 12);
  if (md.hasWorkGroupSizeHint) memcpy(fixed.workGroupSizeHint, md.workGroupSizeHint, 12);
  fixed.kernelNameLength = md.kernelName.size();
  fixed.deviceNameLength = md.deviceName.size();
  fixed.vecTypeHintLength = md.vecTypeHint.size();
  fixed.hwLocalSize = md.hwLocalSize;
  fixed.localSize = md.localSize;
  fixed.hwPrivateSize = md.hwPrivateSize;
  fixed.privateSize = md.privateSize;
  fixed.hwRegionSize = md.hwRegionSize;
  fixed.regionSize = md.regionSize;
  fixed.argCount = md.args.size();
  fixed.printfCount = md.printfs.size();
  fixed.enqueuesKernel = md.enqueuesKernel;
  fixed.kernelIndex = md.kernelIndex;
  fixed.fixedWord = 6;
  fixed.wavesPerSimdHint = md.wavesPerSimdHint;

  Writer out{static_cast<char*>(buffer)};
  out.bytes(&fixed, sizeof fixed);
  out.text(md.kernelName);
  out.text(md.deviceName);
  out.text(md.vecTypeHint);
  // The records form one unbroken array, with their texts after the terminator. Sizes and lengths
  // are filled in on a copy, whatever the caller's record holds there.
  for (const KernelArgMetadata& arg : md.args) {
    StoredArgRecord record = arg.record;
    record.recordSize = sizeof record;
    record.nameLength = arg.name.size();
    record.typeNameLength = arg.typeName.size();
    record.name = record.typeName = 0;
    out.bytes(&record, sizeof record);
  }
  out.terminator<StoredArgRecord>();
  for (const KernelArgMetadata& arg : md.args) {
    out.text(arg.name);
    out.text(arg.typeName);
  }
  for (const PrintfMetadata& printf : md.printfs) {
    StoredPrintfRecord record{};
    record.recordSize = sizeof record;
    record.printfId = printf.printfId;
    record.argSizeCount = printf.argSizes.size();
    record.formatLength = printf.format.size();
    out.bytes(&record, sizeof record);
  }
  out.terminator<StoredPrintfRecord>();
  for (const PrintfMetadata& printf : md.printfs) {
    out.bytes(printf.argSizes.data(), 4 * printf.argSizes.size());
    out.text(printf.format);
  }
}

bool StoredKernelMetadata::read(std::string_view bytes) {
  Reader in{bytes};
  fixed = in.record<KernelMetadataRecord>();
  // The stored total must match the given bytes exactly; both shorter and longer input is refused.
  if (!in.ok || fixed.structSize != sizeof fixed || fixed.totalSize != bytes.size()) return false;
  kernelName = in.text(fixed.kernelNameLength);
  deviceName = in.text(fixed.deviceNameLength);
  vecTypeHint = in.text(fixed.vecTypeHintLength);

  // A count is good only when as many records are there, so the vectors stay in proportion to the bytes.
  std::string_view start = in.rest;
  args.clear();
  for (uint32_t i = 0; i < fixed.argCount && in.ok; i++) {
    args.push_back({in.record<StoredArgRecord>()});
    in.ok = in.ok && args.back().record.recordSize == sizeof(StoredArgRecord);
  }
  // Skips the terminator without looking at its contents.
  in.bytes(sizeof(StoredArgRecord));
  argTexts = in.rest;
  for (Argument& arg : args) {
    arg.name = in.text(arg.record.nameLength);
    arg.typeName = in.text(arg.record.typeNameLength);
  }
  // in.rest only shrinks, so the difference is what was consumed. With 228 bytes at the start, 100
  // after the terminator and 70 after the texts, argPart has 158 bytes and argTexts 30.
  argPart = start.substr(0, start.size() - in.rest.size());
  argTexts.remove_suffix(in.rest.size());

  start = in.rest;
  printfs.clear();
  for (uint32_t i = 0; i < fixed.printfCount && in.ok; i++) {
    printfs.push_back({in.record<StoredPrintfRecord>()});
    in.ok = in.ok && printfs.back().record.recordSize == sizeof(StoredPrintfRecord);
  }
  in.bytes(sizeof(StoredPrintfRecord));
  printfTexts = in.rest;
  for (Printf& printf : printfs) {
    // Must precede the multiplication below, which is done in 32 bits: a count of 0x40000000 would
    // wrap to 0 bytes and seem to fit.
    in.ok = in.ok && printf.record.argSizeCount <= in.rest.size() / 4;
    if (!in.ok) return false;
    printf.argSizes = in.bytes(4 * printf.record.argSizeCount);
    printf.format = in.text(printf.record.formatLength);
  }
  printfPart = start.substr(0, start.size() - in.rest.size());
  printfTexts.remove_suffix(in.rest.size());
  // Bytes left over after the last text also make the record invalid.
  return in.ok && in.rest.empty();
}
