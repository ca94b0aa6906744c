// The exported functions that make, read, write and end program binaries. They need no compiler.
#include "api/binaries.h"

#include <cstring>
#include <iostream>

#include "api/container_versions.h"
#include "api/guard.h"
#include "binary/binary_container.h"
#include "binary/dump.h"
#include "common/build_options.h"
#include "common/targets.h"
#include "platform/host.h"

namespace {

constexpr uint32_t kFullOptions = sizeof(BinaryOptions),
                   kShortOptions = kSizeWithoutCallbacks<BinaryOptions>;
constexpr size_t kElfClassByte = 4, kByteOrderByte = 5;  // in an ELF image

bool wantsElf64(const TargetInfo* target) { return target && isWideTarget(*target); }

// Both fields take only the ELF codes 1 and 2. Class 2, the 64-bit form, also needs a wide target,
// so elfClass 2 with a null target is refused; class 1 passes for every target.
bool soundOptions(const BinaryOptions& options, const TargetInfo* target) {
  auto oneOrTwo = [](uint32_t value) { return value == 1 || value == 2; };
  return oneOrTwo(options.byteOrder) && oneOrTwo(options.elfClass) &&
         (options.elfClass == 1 || wantsElf64(target));
}

}  // namespace

BinaryHandle* createBinaryHandle(uint32_t structSize, const TargetInfo* target,
                                 const BinaryOptions* options) {
  if (structSize != kFullBinaryHandle && structSize != kShortBinaryHandle) return nullptr;
  const bool full = structSize == kFullBinaryHandle;
  // The callbacks are read only when the options' own structSize says they are there, as a short
  // struct ends before them. The handle must be full as well, since a short one isn't given them
  // to keep for the later free.
  const bool callbacks = full && options && options->structSize == kFullOptions;
  VtcAllocFunc alloc = callbacks && options->allocFunc ? options->allocFunc : malloc;
  VtcFreeFunc free = callbacks && options->freeFunc ? options->freeFunc : ::free;

  auto* binary = static_cast<BinaryHandle*>(alloc(structSize));
  if (!binary) return nullptr;
  // Zeroing leaves container null, so destroyBinaryHandle can end a handle that never got one:
  // destroyContainer skips null.
  memset(static_cast<void*>(binary), 0, structSize);
  binary->structSize = structSize;
  if (target) binary->target = *target;
  binary->options.structSize = full ? kFullOptions : kShortOptions;
  // Without options the class follows the target: 2 for a wide one, 1 for a narrow one or none.
  // Byte order 1 is ELF's little-endian.
  binary->options.elfClass = options ? options->elfClass : wantsElf64(target) ? 2 : 1;
  binary->options.byteOrder = options ? options->byteOrder : 1;
  binary->options.label = options ? options->label : "";
  binary->options.optionWord = options ? options->optionWord : 4;
  if (full) {
    binary->options.allocFunc = alloc;
    binary->options.freeFunc = free;
  }
  flagsOf(binary).structSize = sizeof(BifFlags);
  for (unsigned bit : {VTC_BIF_KEEP_SOURCE, VTC_BIF_KEEP_LLVMIR, VTC_BIF_KEEP_CG, VTC_BIF_KEEP_EXE})
    setFlag(binary, bit, true);
  return binary;
}

BinaryContainer* createContainer(const BinaryHandle& binary) {
  VtcAllocFunc alloc = allocFuncOf(&binary);
  VtcFreeFunc free = freeFuncOf(&binary);
  void* memory = alloc(sizeof(BinaryContainer));
  if (!memory) throw std::bad_alloc();
  // Until the constructor has finished, nothing else knows this memory, so a throw from it must
  // free the block here.
  try {
    return new (memory) BinaryContainer(binary.options.elfClass, binary.options.byteOrder, alloc, free);
  } catch (...) {
    free(memory);
    throw;
  }
}

void destroyContainer(const BinaryHandle& binary, BinaryContainer* container) {
  if (!container) return;
  // The container was built with placement new in the handle's memory, so it ends in two steps;
  // delete would bypass the handle's free function.
  container->~BinaryContainer();
  freeFuncOf(&binary)(container);
}

void destroyBinaryHandle(BinaryHandle* binary) {
  // The handle's own memory goes last, because releasing the container still takes the free
  // function from the handle.
  destroyContainer(*binary, binary->container);
  freeBuildOptions(binary);
  freeFuncOf(binary)(binary);
}

BinaryHandle* vtcBinaryInit(uint32_t structSize, const TargetInfo* target, const BinaryOptions* options,
                            VtcError* err) {
  setError(err, VTC_SUCCESS);
  if (options && !soundOptions(*options, target)) {
    setError(err, VTC_INVALID_ARG);
    return nullptr;
  }
  return guarded(err, [&] {
    // OwnedBinary ends the half-built handle if a later step throws; release() hands it over once
    // all is in place.
    OwnedBinary binary(createBinaryHandle(structSize, target, options));
    if (!binary) throw std::bad_alloc();
    binary->container = createContainer(*binary);
    if (target) binary->container->setTarget(*target);
    buildOptionsOf(binary.get());
    return binary.release();
  });
}

VtcError vtcBinaryFini(BinaryHandle* binary) {
  if (!binary) return VTC_SUCCESS;
  if (binary->structSize != kFullBinaryHandle && binary->structSize != kShortBinaryHandle)
    return VTC_INVALID_ARG;
  return guarded([&]() -> VtcError {
    destroyBinaryHandle(binary);
    return VTC_SUCCESS;
  });
}

uint32_t vtcBinaryVersion(const BinaryHandle* binary) {
  return binary && binary->container ? binary->container->version() : 0;
}

// A null path gives VTC_INVALID_FILE, an unreadable file VTC_SYS_ERROR. A zero-byte image is left
// to vtcReadFromMem, which answers VTC_INVALID_ARG.
BinaryHandle* vtcReadFromFile(const char* path, VtcError* err) {
  return guarded(err, [&]() -> BinaryHandle* {
    std::string image;
    if (path && host::readFile(path, image)) return vtcReadFromMem(image.data(), image.size(), err);
    setError(err, path ? VTC_SYS_ERROR : VTC_INVALID_FILE);
    return nullptr;
  });
}

BinaryHandle* vtcReadFromMem(const void* image, size_t size, VtcError* err) {
  setError(err, VTC_SUCCESS);
  if (!image || !size) {
    setError(err, VTC_INVALID_ARG);
    return nullptr;
  }
  return guarded(err, [&]() -> BinaryHandle* {
    OwnedBinary binary(createBinaryHandle(kFullBinaryHandle, nullptr, nullptr));
    if (!binary) throw std::bad_alloc();
    const auto* bytes = static_cast<const uint8_t*>(image);
    // The image's class and byte order must replace the defaults before createContainer passes
    // them to the constructor. An image of 5 bytes sets the class but leaves the byte order at 1.
    if (size > kElfClassByte) binary->options.elfClass = bytes[kElfClassByte];
    if (size > kByteOrderByte) binary->options.byteOrder = bytes[kByteOrderByte];
    binary->container = createContainer(*binary);
    if (!binary->container->readImage(image, size)) {
      setError(err, VTC_OUT_OF_MEM);  // what callers know a refused image by
      return nullptr;
    }
    // Older containers are raised to version 3 at once. The handle's target is copied only
    // afterwards, because the upgrade may store a different one in the container.
    if (binary->container->version() < 3) upgradeContainer(*binary->container, 3);
    binary->target = binary->container->target();
    return binary.release();
  });
}

VtcError vtcWriteToMem(BinaryHandle* binary, void** image, size_t* size) {
  if (image) *image = nullptr;
  if (size) *size = 0;
  if (!binary || !binary->container || !image || !size) return VTC_INVALID_ARG;
  return guarded([&]() -> VtcError {
    *image = binary->container->writeImage(*size);
    return *image ? VTC_SUCCESS : VTC_ELF_ERROR;
  });
}

VtcError vtcWriteToFile(BinaryHandle* binary, const char* path) {
  if (!path) return VTC_INVALID_ARG;
  void* image;
  size_t size;
  if (VtcError error = vtcWriteToMem(binary, &image, &size)) return error;
  VtcError error =
      guarded([&]() -> VtcError { return host::replaceFile(path, image, size) ? VTC_SUCCESS : VTC_SYS_ERROR; });
  // The image goes back through the handle's free function whether or not the file was written, so
  // the error is held until then.
  freeFuncOf(binary)(image);
  return error;
}

BinaryHandle* vtcCreateFromBinary(BinaryHandle* source, uint32_t version) {
  // Version 0 is refused here, and createFromBinary refuses those above 4. With no error argument,
  // null is the only sign of failure.
  if (!source || !version) return nullptr;
  return guarded(nullptr, [&] { return createFromBinary(source, version); });
}

void vtcDumpBinary(BinaryHandle* binary) {
  if (!binary || !binary->container) return;
  guarded([&]() -> VtcError {
    dumpBinary(*binary->container, std::cout);
    return VTC_SUCCESS;
  });
}
