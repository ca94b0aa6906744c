// Offsets of accesses to local memory. An access to one address counts them in bytes; one to two addresses has a byte
// for each, which counts elements, or every 64th element.
#pragma once

#include "sc/core/opcode_table.h"

namespace sc {

// What an opcode's elements measure, as a power of two; 0 also for those that have none.
constexpr uint32_t DsElementSizeLog2(uint32_t opcode) {
  switch (opcode) {
    case op::DS_READ_B32:
    case op::DS_READ2_B32:
    case op::DS_WRITE_B32:
    case op::DS_WRITE2_B32:
    case op::DS_WRXCHG2_RTN_B32: return 2;
    case op::DS_READ_B64:
    case op::DS_READ2_B64:
    case op::DS_WRITE_B64:
    case op::DS_WRITE2_B64:
    case op::DS_WRXCHG2_RTN_B64: return 3;
    case op::DS_READ2ST64_B32:
    case op::DS_WRITE2ST64_B32:
    case op::DS_WRXCHG2ST64_RTN_B32: return 8;
    case op::DS_READ2ST64_B64:
    case op::DS_WRITE2ST64_B64:
    case op::DS_WRXCHG2ST64_RTN_B64: return 9;
    case op::DS_READ_I16:
    case op::DS_READ_U16:
    case op::DS_WRITE_B16: return 1;
  }
  return 0;
}

// Whether two offsets in bytes can be those of an access to two addresses.
constexpr bool DsOffsetsFit(uint32_t a, uint32_t b, uint32_t elementSizeLog2) {
  return !((a | b) & ((1u << elementSizeLog2) - 1)) && (a | b) >> elementSizeLog2 < 256;
}

}  // namespace sc
