// Numbers that the old IR, machine-level code and the tables of hardware instructions share.
#pragma once

#include <stdint.h>

namespace sc {

// What an atomic does; 0: what its opcode says.
namespace atomic {
enum : uint8_t { Max = 1, Min, Add, Dec, Inc, RevSub, Sub, Swap, And, Or, Xor };
}

// What S_SENDMSG tells. GroupCounts and GroupRoom: how much a group that rejects triangles hands on, and may need.
namespace msg {
enum : uint8_t { GeometryDone = 1, Emit, Cut, EmitThenCut, Interrupt, OrderedDone, GroupCounts, GroupRoom };
}

}  // namespace sc
