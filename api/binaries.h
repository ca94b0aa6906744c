// Making and ending program-binary handles, for the exported functions and the container conversions.
#pragma once

#include <memory>

#include "vtc.h"

// A handle without container and build options: 76 bytes, or 68 for the form without callbacks. The
// options' callbacks also give the handle's own memory. Null: another size, or no memory.
BinaryHandle* createBinaryHandle(uint32_t structSize, const TargetInfo* target, const BinaryOptions* options);

// An empty container of the handle's class and byte order; the caller stores it. Throws std::bad_alloc.
BinaryContainer* createContainer(const BinaryHandle& binary);
void destroyContainer(const BinaryHandle& binary, BinaryContainer* container);

// Frees the handle with all that it owns.
void destroyBinaryHandle(BinaryHandle* binary);

struct DestroyBinary {
  void operator()(BinaryHandle* binary) const { destroyBinaryHandle(binary); }
};
using OwnedBinary = std::unique_ptr<BinaryHandle, DestroyBinary>;
