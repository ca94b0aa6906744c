// The rows of inst_fields.def with the place of each field in its class.
#pragma once

#include "sc/core/inst_classes.h"

namespace sc {

struct SCInstField {
  const char* name;
  uint16_t offset;           // in the object
  uint8_t elementSize;       // 1, 2 or 4 bytes
  uint8_t count;             // elements; more than one: an array
  bool isSigned;
  int8_t matchBit;           // -1: never compared
  const bool* ofKind;        // by SCInstKind: whether that class has the field

  bool IsOf(const SCInst* inst) const { return ofKind[uint32_t(inst->kind)]; }
  const void* In(const SCInst* inst) const { return reinterpret_cast<const char*>(inst) + offset; }
  bool Equal(const SCInst* a, const SCInst* b) const {
    const uint32_t size = elementSize * count;
    const char *x = static_cast<const char*>(In(a)), *y = static_cast<const char*>(In(b));
    return *x == *y && (size == 1 || !memcmp(x, y, size));   // most are bytes
  }
  int64_t Get(const SCInst* inst, uint32_t element = 0) const;
  void Set(SCInst* inst, int64_t value, uint32_t element = 0) const;
};

// All rows, in order.
extern const SCInstField kInstFields[];
extern const uint32_t kInstFieldCount;

}  // namespace sc
